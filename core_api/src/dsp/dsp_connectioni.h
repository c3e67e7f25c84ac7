// An edge of the graph: carries the output of one unit into another, at a level and through an optional matrix of
// gains. Units that mix channels themselves (faders, panners) own one of their own.
//
// Changes never click: the mixer moves level and matrix in a straight line to what was asked for. On top of that lies
// the volume envelope of a fader, with a ramp of its own.
#pragma once
#include "container/intrusivelist.h"
#include "dsp/dspi.h"
#include "dsp/mixmatrix.h"

// Bits of DSPConnectionI::mFlags.
enum DSPConnectionFlag : uint32_t
{
    CONNECTION_SIDECHAIN = 0x1,    // into the sidechain buffer
    CONNECTION_SEND = 0x4,         // does not keep its source running
    CONNECTION_PREALLOCATED = 0x8, // the host's, and not in a graph yet
    CONNECTION_TREE = 0x10,        // of the tree of channels and groups: see DSPI::addBranch
    CONNECTION_REVERB = 0x20       // of a channel or group into a reverb of the system
};

constexpr uint32_t kRampSamples = 64;  // of a change that the host asks for
constexpr uint32_t kFadeOutBlocks = 2; // after which such a ramp to silence has been mixed

// How a level comes into force.
struct MixChange
{
    uint32_t ramp = kRampSamples;
    bool isQueued = true; // for the next block; else now: by the mixer, or outside a graph
    bool isFromSilence = false;
};

class DSPConnectionI : public ListNode<DSPConnectionI, InputConnections>,
                       public ListNode<DSPConnectionI, OutputConnections>
{
public:
    explicit DSPConnectionI(SystemCore *system) : mSystem(system) {}
    ~DSPConnectionI() { release(); }

    static ZIRK_RESULT validate(const void *handle, DSPConnectionI **connection, SystemLockScope *scope);

    // --- Host threads, under the API lock.
    // ZIRK_ERR_NOT_YET_READY while the connection is in no graph.
    ZIRK_RESULT getInput(DSPI *&input);
    ZIRK_RESULT getOutput(DSPI *&output);
    ZIRK_RESULT setMix(float volume, const MixChange &how);
    ZIRK_RESULT setMix(float volume);
    ZIRK_RESULT getMix(float &volume);
    // Null goes back to the default gains of the channel counts.
    ZIRK_RESULT setMixMatrix(const float *matrix, int outchannels, int inchannels, int hop, uint32_t ramp, bool queued);
    ZIRK_RESULT setMixMatrix(float *matrix, int outchannels, int inchannels, int hop)
    {
        return setMixMatrix(matrix, outchannels, inchannels, hop, kRampSamples, true);
    }
    ZIRK_RESULT getMixMatrix(float *matrix, int *outchannels, int *inchannels, int hop);
    ZIRK_RESULT getType(ZIRK_DSPCONNECTION_TYPE &type);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void *&userdata);

    // --- The mixer, or the owner while the connection is in no graph.
    // Level 1 and no ramp; the matrices go with `levelAndMatrices`, the copies for the host with `user`.
    void reset(bool levelAndMatrices, bool user);
    // Leaves both units and gives the matrices back.
    ZIRK_RESULT release();
    // Leaves both units and keeps its levels for the next ones.
    void unlink();
    void setType(ZIRK_DSPCONNECTION_TYPE type);
    ZIRK_DSPCONNECTION_TYPE type() const;
    bool isStandard() const { return !(mFlags & (CONNECTION_SIDECHAIN | CONNECTION_SEND)); }
    bool isBranch() const { return mFlags & CONNECTION_TREE; }
    // From unit to unit of one chain.
    bool isInChain() const { return isBranch() && isStandard() && !mOutputUnit->mJob.is(DSP_BUS); }

    void setMixInternal(uint32_t ramp, bool fromSilence, float volume);
    void setMatrixInternal(const SetMatrixCmd &command);
    // At once, or (`ramp`) when the gains have moved to the default ones.
    void removeMatrixInternal(float volume, uint32_t ramp);
    // Ends the ramp at its target.
    void snapToTarget();
    // The same, where the next sound begins: it will not hear the way there.
    void settleUnheard()
    {
        if (mMixTick == kNever && !mFromSilence)
            snapToTarget();
    }
    bool startsAtZero()
    {
        settleUnheard();
        return mVolumePrevious == 0 && !mRampCount;
    }
    // Before each block of a graph, with the clock of the unit whose output is carried, or that owns the connection.
    // Where nothing was heard in the block before, or before the unit was held, there is nothing to smooth: the sound
    // starts at the level that is set. `isAfterSilence`: nothing is heard at the beginning of this block.
    void beginBlock(uint32_t tick, const DSPClock &unit, bool isAfterSilence = false);
    // Does the unit go on in this block, after it was held, with what was heard before?
    bool goesOn(const DSPClock &unit) const { return unit.goesOn() && mMixTick == unit.mTickBefore; }
    bool wasHeardIn(uint32_t tick) const { return mMixTick == tick; }
    void forgetSound() { mMixTick = kNever; }
    // Do all channels keep one gain for the whole block?
    bool isSteady() const
    {
        return !mMixMatrix.mData && mVolume == mVolumePrevious && !mPendingRamp && !mRampCount &&
               mEnvelopeVolume == mEnvelopeTarget;
    }
    float steadyGain() const { return mVolume * mEnvelopeVolume; }
    // Does the signal pass as it is?
    bool isUnity() const { return isSteady() && mVolume == 1.0f && mEnvelopeVolume == 1.0f; }
    // How many channels come out when there is no wish for another number.
    int outChannels(int channels) const
    {
        const MixMatrix &matrix = mMixMatrix.mData || !mHasNewMatrix ? mMixMatrix : mMixMatrixBefore;
        return matrix.mData ? matrix.numout() : channels;
    }
    // Are the gains on their way from one matrix to another, or to the default ones?
    bool isBetweenMatrices() const { return mHasNewMatrix; }
    bool hasMatrix() const { return mMixMatrix.mData; }
    // What its source gave last, as it is heard at the other end, in so many channels if that is known.
    LastFrame heard(const LastFrame &given, int channels = 0) const;
    bool isSilent() const { return mVolume == 0.0f && mVolumePrevious == 0.0f && !mPendingRamp && !mRampCount; }
    void setEnvelope(float volume, float target, uint32_t ramp);
    void resetEnvelope() { setEnvelope(1.0f, 1.0f, 0); }

    // Mixes interleaved frames; `overwrite` sets the output instead of adding to it. `raw` maps channel n to channel n.
    ZIRK_RESULT mix(float *outbuffer, const float *inbuffer, bool raw, int outchannels, int inchannels, uint32_t length,
                    bool overwrite);
    ZIRK_RESULT mix(float *outbuffer, const float *inbuffer, int outchannels, int inchannels, uint32_t length,
                    bool overwrite)
    {
        return mix(outbuffer, inbuffer, false, outchannels, inchannels, length, overwrite);
    }

    SystemCore *mSystem;
    DSPI *mInputUnit = nullptr;       // whose output is carried
    DSPI *mOutputUnit = nullptr;      // that receives it
    std::atomic<uint32_t> mFlags = 0; // DSPConnectionFlag; read by host threads while the mixer resets a fader

    float mVolume = 1.0f;         // target
    float mVolumePrevious = 1.0f; // where the ramp starts
    uint32_t mPendingRamp = 0;    // samples; asked for and not begun
    uint32_t mRampLength = 0;     // samples of the one that runs
    uint32_t mRampCount = 0;      // left of it
    static constexpr uint32_t kNever = UINT32_MAX - 1;
    uint32_t mMixTick = kNever; // the last block in which the graph mixed through here
    uint32_t mUnheard = 0;      // samples still to pass, after a standstill, before anything is mixed
    bool mFromSilence = false;  // the next ramp starts at 0
    bool mHasNewMatrix = false; // the ramp starts at the matrix before
    int16_t mMixedInputs = 0;   // channels, when it mixed last
    int16_t mMixedOutputs = 0;
    float mEnvelopeVolume = 1.0f;
    float mEnvelopeTarget = 1.0f;
    uint32_t mEnvelopeRampCount = 0;
    MixMatrix mMixMatrix; // target, without the level; empty for the default gains
    MixMatrix mMixMatrixBefore;

    // As last asked for: API lock.
    float mVolumeUser = 1.0f;
    uint32_t mRampUser = 0;
    MixMatrix mMixMatrixUser;
    void *mUserData = nullptr;

private:
    template <class Use> ZIRK_RESULT hold(Use use);
    ZIRK_RESULT getEnd(DSPI *DSPConnectionI::*end, DSPI *&unit);
    ZIRK_RESULT postMatrix(const float *matrix, int outchannels, int inchannels, int hop, uint32_t ramp);
    ZIRK_RESULT setMatrixNow(const float *matrix, int outchannels, int inchannels, int hop, uint32_t ramp);
    void leaveRamp();
    void leaveMatrix();
    void mixAndRamp(float *outbuffer, const float *inbuffer, bool raw, int outchannels, int inchannels, uint32_t length,
                    bool overwrite);
    // As the kernels read them.
    void fillGains(float *gains, const MixMatrix &matrix, float level, bool raw, int outchannels, int inchannels) const;
    void fillGainsInForce(float *gains, bool raw, int outchannels, int inchannels) const;
    int chooseKernel(const float *kernelMatrix, int outchannels, int inchannels) const;
};

// The unit that this one feeds in the tree of channels and groups; null at the top.
const DSPI *nextInTree(const DSPI *unit);
const DSPConnectionI *outputInTree(const DSPI *unit); // which leads there

// From a unit to the top of its tree. Hosts may close a circle there: then the way ends in it.
class WayUp
{
public:
    explicit WayUp(const DSPI *unit) : mUnit(unit), mPassed(unit) {}
    const DSPI *operator->() const { return mUnit; }
    const DSPI &operator*() const { return *mUnit; }
    bool goOn(); // false when there is no further unit

private:
    const DSPI *mUnit;
    const DSPI *mPassed; // some time ago, and longer and longer
    uint32_t mSteps = 0;
    uint32_t mNextLook = 1;
};

// The next unit of a chain, towards its sources; null at its end.
DSPI *nextInChain(const DSPI *unit);
// The same, but from a group's chain never into those that feed it.
DSPI *nextInOwnChain(const DSPI *unit);
