// A connection of the DSP graph: mixes the output of one unit into the buffer of another, with a level and an optional
// matrix of gains. Faders and panners use the same class to apply their gains: each of them owns a connection that
// connects no units.
//
// Changes never click: level and matrix ramp linearly to their new values. The connection inside a fader also applies
// the fader's volume envelope, with a ramp of its own. The words chain, tree, above and below are explained in dspi.h.
#pragma once
#include "container/intrusivelist.h"
#include "dsp/dspi.h"
#include "dsp/mixmatrix.h"
#include "runtime/live_objects.h"

// Bits of DSPConnectionI::mFlags.
enum DSPConnectionFlag : uint32_t
{
    CONNECTION_SIDECHAIN = 0x1,    // feeds the sidechain of its output unit
    CONNECTION_SEND = 0x4,         // a send: the mixer does not run a source that only feeds sends
    CONNECTION_PREALLOCATED = 0x8, // created by the host before use; in no graph yet
    CONNECTION_TREE = 0x10,        // made by the engine for channels and groups: see DSPI::addInputInTree
    CONNECTION_REVERB = 0x20       // the send of a channel or group to one of the system's reverbs
};

// A ramp to silence that a host thread has posted is finished after this number of mixer blocks.
constexpr uint32_t kFadeOutBlocks = 2;

// How setMix() applies a new level.
struct MixChange
{
    uint32_t ramp = kRampSamples; // length in samples; 0: jumps to the level
    // true: posts the change to the mixer, which applies it before its next block. false: applies it immediately; only
    // for the mixer itself, and for connections outside the graph.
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
    // getInput() and getOutput() return ZIRK_ERR_NOT_YET_READY while the connection is in no graph.
    ZIRK_RESULT getInput(DSPI *&input);
    ZIRK_RESULT getOutput(DSPI *&output);
    ZIRK_RESULT setMix(float volume, const MixChange &change);
    ZIRK_RESULT setMix(float volume);
    ZIRK_RESULT getMix(float &volume);
    // Sets the gain from each input channel to each output channel. `rowStride` is the distance between two rows of the
    // matrix; 0: inchannels. A null matrix restores the default gains. `ramp` and `queued`: as in MixChange.
    ZIRK_RESULT setMixMatrix(const float *matrix, int outchannels, int inchannels, int rowStride, uint32_t ramp,
                             bool queued);
    ZIRK_RESULT setMixMatrix(float *matrix, int outchannels, int inchannels, int rowStride)
    {
        return setMixMatrix(matrix, outchannels, inchannels, rowStride, kRampSamples, true);
    }
    ZIRK_RESULT getMixMatrix(float *matrix, int *outchannels, int *inchannels, int rowStride);
    ZIRK_RESULT getType(ZIRK_DSPCONNECTION_TYPE &type);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void *&userdata);

    // --- The mixer, or the owner while the connection is in no graph.
    // Clears flags, ramp and envelope. If `levelAndMatrices` is set, also restores level 1 and the default gains. If
    // `getterValues` is set as well, also clears the values that getters return.
    void reset(bool levelAndMatrices, bool getterValues);
    // Disconnects both units and frees the matrices.
    ZIRK_RESULT release();
    // Disconnects both units but keeps level and matrix, so that the connection can be used again.
    void unlink();
    void setType(ZIRK_DSPCONNECTION_TYPE type);
    ZIRK_DSPCONNECTION_TYPE type() const;
    // Is the connection neither a sidechain nor a send?
    bool isStandard() const { return !(mFlags & (CONNECTION_SIDECHAIN | CONNECTION_SEND)); }
    // Has the engine made this connection for its channels and groups? If the host has made it, the result is false.
    bool isInTree() const { return mFlags & CONNECTION_TREE; }
    // Whether the connection lies inside a chain, not between two chains.
    bool isInChain() const { return isInTree() && isStandard() && !mOutputUnit->mJob.is(DSP_BUS); }

    // Sets the level without a command for the mixer. `ramp` and `fromSilence`: as in MixChange.
    void setMixInternal(uint32_t ramp, bool fromSilence, float volume);
    // Executes a command that sets the matrix.
    void setMatrixInternal(const SetMatrixCmd &command);
    // Restores the default gains and sets the level to `volume`, with a ramp of `ramp` samples; 0: without a ramp.
    void removeMatrixInternal(float volume, uint32_t ramp);
    // Ends the ramp: level and matrix jump to their new values.
    void snapToTarget();
    // If no sound has passed since clearSoundHistory(), ends the ramp: the next sound starts at the target level.
    void snapIfUnheard()
    {
        if (mLastSoundTick == kNever && !mFromSilence)
            snapToTarget();
    }
    // Would a sound that starts now start at level 0, without a ramp?
    bool startsAtZero()
    {
        snapIfUnheard();
        return mVolumePrevious == 0 && !mRampCount;
    }
    // Call this before a block is mixed through the connection. `unit` is the clock of the input unit, or of the
    // fader that owns the connection. If a new sound starts in this block, the function ends the ramp, which would
    // soften the start of the sound. A sound counts as new if none was mixed through this connection in the
    // unit's previous block, or if `isAfterSilence` is set.
    void beginBlock(uint32_t tick, const DSPClock &unit, bool isAfterSilence = false);
    // Whether this is the unit's first block after its clock was stopped, and its sound was mixed through this
    // connection in the last block before the stop.
    bool continuesAfterClockStop(const DSPClock &unit) const
    {
        return unit.isResuming() && mLastSoundTick == unit.mPreviousTick;
    }
    // Was a sound mixed through this connection in the block `tick`?
    bool wasMixedIn(uint32_t tick) const { return mLastSoundTick == tick; }
    // Makes the next sound count as new: see beginBlock().
    void clearSoundHistory() { mLastSoundTick = kNever; }
    // Do all channels keep one gain for the whole block?
    bool isSteady() const
    {
        return !mMixMatrix.mData && mVolume == mVolumePrevious && !mPendingRamp && !mRampCount &&
               mEnvelopeVolume == mEnvelopeTarget;
    }
    float steadyGain() const { return mVolume * mEnvelopeVolume; }
    // Does the signal pass unchanged?
    bool isUnity() const { return isSteady() && mVolume == 1.0f && mEnvelopeVolume == 1.0f; }
    // The natural number of output channels for an input with `channels` channels: the number of rows of the matrix, or
    // `channels` if there is no matrix. A caller of mix() may want another number.
    int outChannels(int channels) const
    {
        const MixMatrix &matrix = mMixMatrix.mData || !mIsBetweenMatrices ? mMixMatrix : mMixMatrixBefore;
        return matrix.mData ? matrix.numout() : channels;
    }
    // Is a ramp between two matrices, or between a matrix and the default gains, running or about to start?
    bool isBetweenMatrices() const { return mIsBetweenMatrices; }
    bool hasMatrix() const { return mMixMatrix.mData; }
    // Returns the last frames of the source with the connection's gains applied. The result has `channels` channels; 0:
    // outChannels().
    LastFrames applyGains(const LastFrames &sourceFrames, int channels = 0) const;
    // Is the level 0, without a ramp from another level?
    bool isSilent() const { return mVolume == 0.0f && mVolumePrevious == 0.0f && !mPendingRamp && !mRampCount; }
    // Sets the envelope, a gain in addition to the level. It ramps from `volume` to `target` within `ramp` samples.
    void setEnvelope(float volume, float target, uint32_t ramp);
    void resetEnvelope() { setEnvelope(1.0f, 1.0f, 0); }

    // Mixes interleaved frames; `overwrite` sets the output instead of adding to it. If `isRaw` is set and there is no
    // matrix, channel n goes to channel n.
    ZIRK_RESULT mix(float *outbuffer, const float *inbuffer, bool isRaw, int outchannels, int inchannels,
                    uint32_t length, bool overwrite);
    ZIRK_RESULT mix(float *outbuffer, const float *inbuffer, int outchannels, int inchannels, uint32_t length,
                    bool overwrite)
    {
        return mix(outbuffer, inbuffer, false, outchannels, inchannels, length, overwrite);
    }

    SystemCore *mSystem;
    DSPI *mInputUnit = nullptr;  // the unit whose output is mixed
    DSPI *mOutputUnit = nullptr; // the unit into whose buffer it is mixed; null inside a fader or panner
    // DSPConnectionFlag; atomic, because host threads read the flags while the mixer may reset a fader.
    std::atomic<uint32_t> mFlags = 0;

    float mVolume = 1.0f;         // target level
    float mVolumePrevious = 1.0f; // current level, at which the ramp starts or continues
    uint32_t mPendingRamp = 0;    // length in samples of a ramp that has not started yet; 0: none
    uint32_t mRampCount = 0;      // remaining samples of the running ramp; 0: none
    static constexpr uint32_t kNever = UINT32_MAX - 1;
    uint32_t mLastSoundTick = kNever; // number of the last mixer block in which a sound was mixed
    uint32_t mMutedFrames = 0;        // number of silent frames before a sound fades in: see startSound()
    bool mFromSilence = false;        // the next ramp starts at 0
    bool mIsBetweenMatrices = false;  // a ramp leads from mMixMatrixBefore to mMixMatrix
    int16_t mMixedOutputChannels = 0; // number of output channels in the last mix; 0 when unknown
    float mEnvelopeVolume = 1.0f;     // current value of the envelope: see setEnvelope()
    float mEnvelopeTarget = 1.0f;     // value of the envelope at the end of its ramp
    uint32_t mEnvelopeRampCount = 0;  // remaining samples of the envelope's ramp
    MixMatrix mMixMatrix;             // target gains, without the level; empty: the default gains
    MixMatrix mMixMatrixBefore; // while mIsBetweenMatrices is set: the gains at which the ramp starts or continues

    // The values that the host has set last, for the getters. Guarded by the API lock.
    float mVolumeUser = 1.0f;
    uint32_t mRampUser = 0; // length in samples of the ramp to mVolumeUser
    MixMatrix mMixMatrixUser;
    void *mUserData = nullptr;

    const uint64_t mSerial = ++gLastSerial; // identifies the object: see WeakRef

private:
    // Calls `use` while the mixer can't execute commands.
    template <class Use> ZIRK_RESULT withQueueLocked(Use use);
    ZIRK_RESULT getUnitAt(DSPI *DSPConnectionI::*end, DSPI *&unit); // `end`: mInputUnit or mOutputUnit
    // Sets the matrix with a command, which the mixer executes before its next block.
    ZIRK_RESULT postMatrix(const float *matrix, int outchannels, int inchannels, int rowStride, uint32_t ramp);
    // Sets the matrix immediately, without a command for the mixer: see MixChange::isQueued.
    ZIRK_RESULT setMatrixNow(const float *matrix, int outchannels, int inchannels, int rowStride, uint32_t ramp);
    // The next ramp starts at the current matrix, or at `gains`.
    void storeMatrixAsRampStart();
    void storeGainsAsRampStart(const float *gains, int outchannels, int inchannels);
    bool isRampAudible() const;
    void mixAndRamp(float *outbuffer, const float *inbuffer, bool isRaw, int outchannels, int inchannels,
                    uint32_t length, bool overwrite);
    // Fills the kernel matrix `gains` with `matrix` times `level`. If `matrix` is empty, uses the default gains.
    void fillGains(float *gains, const MixMatrix &matrix, float level, bool isRaw, int outchannels,
                   int inchannels) const;
    // Does the same with the gains that a running ramp has reached.
    void fillCurrentGains(float *gains, bool isRaw, int outchannels, int inchannels) const;
    int chooseKernel(const float *kernelMatrix, int outchannels, int inchannels) const;
};

// Returns the unit that `unit` feeds in the tree; null at the top.
const DSPI *unitAboveInTree(const DSPI *unit);
// Returns the connection between `unit` and unitAboveInTree(unit); null at the top.
const DSPConnectionI *outputInTree(const DSPI *unit);

// Walks from a unit up to the top of its tree. Hosts may connect units in a circle: the walk detects the circle and
// ends.
class TreeWalk
{
public:
    explicit TreeWalk(const DSPI *unit) : mUnit(unit), mMarkedUnit(unit) {}
    const DSPI *operator->() const { return mUnit; }
    const DSPI &operator*() const { return *mUnit; }
    bool moveUp(); // moves one unit up; false at the top

private:
    const DSPI *mUnit;
    // To detect circles: a unit that the walk has visited before. If the walk meets this unit again, the walk ends.
    // After 1, 2, 4 ... steps, the current unit is marked instead.
    const DSPI *mMarkedUnit;
    uint32_t mSteps = 0; // number of steps since mMarkedUnit was set
    uint32_t mStepsToNextMark = 1;
};

// Returns the unit below in the tree; null if there is none. At the lower end of a group's chain, this is a unit of a
// channel or group that feeds the group.
DSPI *unitBelowInTree(const DSPI *unit);
// Like unitBelowInTree(), but stays in the chain: returns null at the lower end of the chain.
DSPI *unitBelowInChain(const DSPI *unit);
