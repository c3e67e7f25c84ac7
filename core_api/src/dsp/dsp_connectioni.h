// An edge of the graph: carries the output of one unit into another, at a level and through an optional matrix of
// gains. Units that mix channels themselves, such as faders and panners, each own a connection for that.
//
// Changes never click: the mixer moves level and matrix in a straight line to their new values. The volume envelope of
// a fader is applied as well, with a ramp of its own.
#pragma once
#include "container/intrusivelist.h"
#include "dsp/dspi.h"
#include "dsp/mixmatrix.h"

// Bits of DSPConnectionI::mFlags.
enum DSPConnectionFlag : uint32_t
{
    CONNECTION_SIDECHAIN = 0x1,    // into the sidechain buffer
    CONNECTION_SEND = 0x4,         // a send: does not make its source run
    CONNECTION_PREALLOCATED = 0x8, // created by the host in advance; in no graph yet
    CONNECTION_TREE = 0x10,        // of the tree of channels and groups: see DSPI::addBranch
    CONNECTION_REVERB = 0x20       // the send of a channel or group to one of the system's reverbs
};

constexpr uint32_t kRampSamples = 64;  // length of the ramp when the host changes a level
constexpr uint32_t kFadeOutBlocks = 2; // mixer blocks until a posted ramp to silence has surely ended

// How a new level is applied.
struct MixChange
{
    uint32_t ramp = kRampSamples; // samples; 0 jumps to the level
    // True posts the change to the mixer, which applies it before its next block. False applies it at once: for the
    // mixer itself, or for a connection outside the graph.
    bool isQueued = true;
    bool isFromSilence = false; // the ramp starts at 0, not at the current level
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
    // A null matrix restores the default gains for the channel counts.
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
    // Clears flags, ramp and envelope. `levelAndMatrices` also restores level 1 and the default gains; together with
    // it, `user` clears the values that getters return.
    void reset(bool levelAndMatrices, bool user);
    // Disconnects both units and frees the matrices.
    ZIRK_RESULT release();
    // Disconnects both units but keeps level and matrix, so that the connection can be used again.
    void unlink();
    void setType(ZIRK_DSPCONNECTION_TYPE type);
    ZIRK_DSPCONNECTION_TYPE type() const;
    bool isStandard() const { return !(mFlags & (CONNECTION_SIDECHAIN | CONNECTION_SEND)); }
    bool isBranch() const { return mFlags & CONNECTION_TREE; }
    // Whether it connects two neighbours of the same chain of effects.
    bool isInChain() const { return isBranch() && isStandard() && !mOutputUnit->mJob.is(DSP_BUS); }

    void setMixInternal(uint32_t ramp, bool fromSilence, float volume);
    void setMatrixInternal(const SetMatrixCmd &command);
    // Goes back to the default gains and sets the level to `volume`: over `ramp` samples, or at once when that is 0.
    void removeMatrixInternal(float volume, uint32_t ramp);
    // Ends the ramp at its target.
    void snapToTarget();
    // Ends the ramp if no sound has passed since forgetSound(): the next sound then starts at the target level.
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
    // Called before the graph mixes a block through this connection. `unit` is the clock of the unit whose output is
    // carried, or of the fader that owns the connection. A sound that was not heard in the previous block (after a
    // pause: in the last block before the pause) needs no ramp and starts at the target level. The same holds with
    // `isAfterSilence`: there is silence right before the sound of this block.
    void beginBlock(uint32_t tick, const DSPClock &unit, bool isAfterSilence = false);
    // Whether the unit resumes in this block after a pause, and was heard through this connection right before it.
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
    // Does the signal pass unchanged?
    bool isUnity() const { return isSteady() && mVolume == 1.0f && mEnvelopeVolume == 1.0f; }
    // The number of output channels, unless the caller of mix() wants another: the rows of the matrix, or `channels` if
    // there is no matrix.
    int outChannels(int channels) const
    {
        const MixMatrix &matrix = mMixMatrix.mData || !mHasNewMatrix ? mMixMatrix : mMixMatrixBefore;
        return matrix.mData ? matrix.numout() : channels;
    }
    // Is a ramp due or running from one matrix to another, or between a matrix and the default gains?
    bool isBetweenMatrices() const { return mHasNewMatrix; }
    bool hasMatrix() const { return mMixMatrix.mData; }
    // The source's last frames with this connection's gains applied, as the output unit hears them. `channels` is the
    // channel count of that unit's input; 0 stands for outChannels().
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
    DSPI *mInputUnit = nullptr;       // the unit whose output is carried
    DSPI *mOutputUnit = nullptr;      // the unit that receives the signal
    std::atomic<uint32_t> mFlags = 0; // DSPConnectionFlag; read by host threads while the mixer resets a fader

    float mVolume = 1.0f;         // target
    float mVolumePrevious = 1.0f; // current level: where the ramp, or the rest of it, starts
    uint32_t mPendingRamp = 0;    // samples of a ramp that has not started yet; 0 for none
    uint32_t mRampCount = 0;      // samples left of the running ramp; 0 for none
    static constexpr uint32_t kNever = UINT32_MAX - 1;
    uint32_t mMixTick = kNever; // the last block in which the graph mixed through here
    uint32_t mUnheard = 0;      // samples that are still left out of the mix after a pause
    bool mFromSilence = false;  // the next ramp starts at 0
    bool mHasNewMatrix = false; // the ramp leads from mMixMatrixBefore to mMixMatrix
    int16_t mMixedInputs = 0;   // channel counts of the last mix; 0 when unknown
    int16_t mMixedOutputs = 0;
    float mEnvelopeVolume = 1.0f;
    float mEnvelopeTarget = 1.0f;
    uint32_t mEnvelopeRampCount = 0;
    MixMatrix mMixMatrix;       // target, without the level; empty for the default gains
    MixMatrix mMixMatrixBefore; // start of the ramp, or of its rest, while mHasNewMatrix is set

    // The values that the host has set last. Guarded by the API lock.
    float mVolumeUser = 1.0f;
    uint32_t mRampUser = 0;
    MixMatrix mMixMatrixUser;
    void *mUserData = nullptr;

private:
    template <class Use> ZIRK_RESULT hold(Use use);
    ZIRK_RESULT getEnd(DSPI *DSPConnectionI::*end, DSPI *&unit);
    ZIRK_RESULT postMatrix(const float *matrix, int outchannels, int inchannels, int hop, uint32_t ramp);
    ZIRK_RESULT setMatrixNow(const float *matrix, int outchannels, int inchannels, int hop, uint32_t ramp);
    void leaveMatrix();
    void startRampAt(const float *gains, int outchannels, int inchannels);
    void mixAndRamp(float *outbuffer, const float *inbuffer, bool raw, int outchannels, int inchannels, uint32_t length,
                    bool overwrite);
    // Fills a kernel matrix with `matrix` times `level`, or with the default gains when `matrix` is empty.
    void fillGains(float *gains, const MixMatrix &matrix, float level, bool raw, int outchannels, int inchannels) const;
    void fillGainsInForce(float *gains, bool raw, int outchannels, int inchannels) const;
    int chooseKernel(const float *kernelMatrix, int outchannels, int inchannels) const;
};

// The unit that `unit` feeds in the tree of channels and groups; null at the top.
const DSPI *nextInTree(const DSPI *unit);
// The connection between `unit` and nextInTree(unit); null at the top.
const DSPConnectionI *outputInTree(const DSPI *unit);

// Walks from a unit to the top of its tree. Hosts may connect units in a circle: the walk notices that and ends.
class WayUp
{
public:
    explicit WayUp(const DSPI *unit) : mUnit(unit), mPassed(unit) {}
    const DSPI *operator->() const { return mUnit; }
    const DSPI &operator*() const { return *mUnit; }
    bool goOn(); // moves one unit up; false when there is none

private:
    const DSPI *mUnit;
    // To find circles: a unit passed earlier. Meeting it again ends the walk. It is replaced after 1, 2, 4 ... steps.
    const DSPI *mPassed;
    uint32_t mSteps = 0; // steps since mPassed was set
    uint32_t mNextLook = 1;
};

// The next unit of a chain, towards its sources; null at its end.
DSPI *nextInChain(const DSPI *unit);
// Like nextInChain(), but null at the end of a group's chain. There, nextInChain() returns a unit of a channel or group
// that feeds the group.
DSPI *nextInOwnChain(const DSPI *unit);
