// A unit: one node of the graph that makes the sound, such as a source, a fader or an effect. The outputs of the units
// that feed it are mixed into its buffer. The unit processes this buffer, and the graph mixes the result into the
// buffers of the units that it feeds. A description defines what a unit does, for built-in units and plugins alike.
// Built-in units derive from DSPI to keep their state.
//
// While a unit is in the running graph, a host thread changes only the copies that getters read (mWetDryUser and the
// like) and posts a command, which the mixer executes before its next block. Outside the graph, changes apply
// immediately.
//
// Words used in this folder:
//     chain        the units of one channel or group, connected one after the other
//     head         the unit of a chain that feeds the next group; of a graph: the unit whose output is the mix
//     bus          the unit in a group's chain that all channels and groups of that group feed
//     tree         all chains, and the connections that the engine makes inside and between them; connections that the
//                  host has added are not in the tree
//     above/below  towards the head of the graph / towards the sources
#pragma once
#include "container/intrusivelist.h"
#include "core/dspqueue.h"
#include "core/systemcore.h"
#include "dsp/dsp_bufferhandle.h"
#include "dsp/dsp_joblist.h"
#include "dsp/dsp_registration.h"
#include "dsp/lastframes.h"
#include "runtime/live_objects.h"
#include "runtime/memory_tracking.h"
#include "runtime/relaxed.h"
#include "zirk_dsp.h"

#include <algorithm>
#include <optional>

class ChannelControlI;
class SystemLockScope;
struct BlockLevels;
struct DSPMeter;

struct OutputConnections; // list of a unit's outputs

// A unit. The ListNode bases let a unit be in several lists at the same time. Except for UnitsWithLostInput, these
// lists belong to SystemCore.
class DSPI : public ListNode<DSPI, HostUnits>,
             public ListNode<DSPI, ReleaseList>,
             public ListNode<DSPI, PendingParameters>,
             public ListNode<DSPI, UnitsWithLostInput>
{
public:
    DSPI() = default;
    virtual ~DSPI();

    // Returns the unit to which the state in a plugin callback belongs.
    static DSPI *from(const ZIRK_DSP_STATE *state) { return static_cast<DSPI *>(state->instance); }
    // Gets the unit of a host's handle. `scope` then locks the unit's system; null: no lock.
    static ZIRK_RESULT validate(const void *handle, DSPI **unit, SystemLockScope *scope);

    // Functions whose names end with "Internal" change the unit immediately. They are called by the mixer, or while the
    // unit is outside the graph. The functions without this ending post a command to the mixer if necessary.

    // Set mSystem before this call.
    ZIRK_RESULT init(const DSPRegistration *registration);
    virtual ZIRK_RESULT release();
    void addToHostUnits(); // marks the unit as created by the host
    // Releases a unit that the host has created. Fails for the engine's own units, which the host can find with
    // getInput() and getOutput().
    ZIRK_RESULT releaseByHost();
    // Frees the unit. No other object may refer to the unit any more.
    ZIRK_RESULT releaseInternal();

    // The play position in frames, as 32.32 fixed point. A plugin's callback gets whole frames.
    virtual ZIRK_RESULT setPositionInternal(uint64_t position);
    virtual ZIRK_RESULT getPositionInternal(uint64_t *position);
    ZIRK_RESULT setPosition(uint64_t position);
    ZIRK_RESULT getPosition(uint64_t *position);

    // Clears all state between two sounds, so that the tail of the first sound is not heard in the second.
    ZIRK_RESULT reset();
    // Clears the state while a sound may be playing. The old output crossfades to the output after the reset.
    ZIRK_RESULT resetByHost();
    ZIRK_RESULT resetInternal(bool byHost = false); // `byHost`: like resetByHost(), otherwise like reset()
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT setActiveInternal(bool active);
    // For the head of a group: stops the clocks of this unit and of all units below, with a short fade, or lets them
    // run again. setActive() does the same without a fade.
    ZIRK_RESULT setClockStopped(bool stopped);
    void setClockStoppedInternal(bool stopped);
    ZIRK_RESULT setBypass(bool bypass);
    template <DSPFlag flag> ZIRK_RESULT getFlag(bool &isSet)
    {
        isSet = mJob.is(flag);
        return ZIRK_OK;
    }
    // Is the unit's output also used by something else than the next unit above?
    bool isSignalUsedElsewhere() const { return mHasExtraOutputs || mJob.is(DSP_MONITORED); }
    void setMonitored(bool monitored);
    // Sets the gains of the unit's input, of its output, and of the unprocessed signal that is added to the output.
    ZIRK_RESULT setWetDryMix(float prewet, float postwet, float dry);
    void setWetDryMixInternal(float prewet, float postwet, float dry);
    ZIRK_RESULT getWetDryMix(float *prewet, float *postwet, float *dry);
    // Sets the speed of the unit's clock. It also applies to the clocks of all units below. 1 is normal, 0 stops the
    // clocks. `queued`: the caller is a host thread, so the change is posted to the mixer if the unit is in the graph.
    ZIRK_RESULT setPitch(float pitch, bool queued = true);

    // 0 channels: the unit works in the format of its input. The mask is ignored.
    ZIRK_RESULT setChannelFormat(uint32_t channelmask, int numchannels, ZIRK_SPEAKERMODE speakermode);
    ZIRK_RESULT getChannelFormat(uint32_t *channelmask, int *numchannels, ZIRK_SPEAKERMODE *speakermode);
    // Returns the output format that the unit would have for an input in the given format.
    ZIRK_RESULT getOutputChannelFormat(uint32_t inmask, int inchannels, ZIRK_SPEAKERMODE inspeakermode,
                                       uint32_t *outmask, int *outchannels, ZIRK_SPEAKERMODE *outspeakermode);
    // The same, but returns the failure if the unit's process callback fails.
    ZIRK_RESULT queryOutputFormat(int inchannels, ZIRK_SPEAKERMODE inspeakermode, int *outchannels,
                                  ZIRK_SPEAKERMODE *outspeakermode);

    ZIRK_RESULT getInfo(char *name, uint32_t *version, int *channels, int *configwidth, int *configheight);
    ZIRK_RESULT getType(ZIRK_DSP_TYPE &type);
    ZIRK_RESULT getCPUUsage(uint32_t *exclusive, uint32_t *inclusive); // microseconds, for the last block
    ZIRK_RESULT showConfigDialog(void *window, bool show);
    const char *name() const; // never null

    // --- Parameters. Any thread, without a lock.
    ZIRK_RESULT getNumParameters(int &count);
    ZIRK_RESULT getParameterInfo(int index, ZIRK_DSP_PARAMETER_DESC *&description);
    // Finds the first data parameter of the type `datatype`. If there is none, returns ZIRK_ERR_BAD_ARGUMENT and sets
    // the index to -1.
    ZIRK_RESULT getDataParameterIndex(int datatype, int *index);
    ZIRK_RESULT setParameterFloat(int index, float value);
    ZIRK_RESULT setParameterInt(int index, int value);
    ZIRK_RESULT setParameterBool(int index, bool value);
    // The host may set this bit in the index that it passes to setParameterData(), which ignores the bit. But the
    // callback that later gives the data back to the host gets the index with this bit.
    static constexpr int kDataByReference = INT32_MIN; // the top bit
    ZIRK_RESULT setParameterData(int index, void *data, uint32_t length);
    ZIRK_RESULT getParameterFloat(int index, float *value, char *valuestr = nullptr, int valuestrlen = 0);
    ZIRK_RESULT getParameterInt(int index, int *value, char *valuestr = nullptr, int valuestrlen = 0);
    ZIRK_RESULT getParameterBool(int index, bool *value, char *valuestr = nullptr, int valuestrlen = 0);
    ZIRK_RESULT getParameterData(int index, void **data, uint32_t *length = nullptr, char *valuestr = nullptr,
                                 int valuestrlen = 0);

    // --- The graph. `this` is the unit that receives the input.
    ZIRK_RESULT addInput(DSPI *input, DSPConnectionI **connection = nullptr,
                         ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD);
    // `reuse`: an unused connection, which then connects the two units; null: allocates one.
    ZIRK_RESULT addInputInternal(DSPI *input, DSPConnectionI **connection = nullptr,
                                 ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD,
                                 DSPConnectionI *reuse = nullptr);
    // Like addInput(), for connections that the engine makes inside and between chains. When a chain gets a new first
    // or last unit, such a connection moves to that unit, while a connection of the host stays between its two units.
    // A unit runs on the clock of the unit that it feeds in the tree, unless that connection is a send.
    ZIRK_RESULT addInputInTree(DSPI *input, DSPConnectionI **connection = nullptr,
                               ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD);
    // Connects a unit to one of the system's reverbs.
    ZIRK_RESULT addReverbSend(DSPI *input, DSPConnectionI **connection);
    // If `input` is null, disconnects the unit from all its inputs and outputs. If `connection` is null, cuts the first
    // connection between the two units.
    ZIRK_RESULT disconnectFrom(DSPI *input, DSPConnectionI *connection = nullptr,
                               ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_MAX);
    ZIRK_RESULT disconnectFromInternal(DSPI *input, DSPConnectionI *connection, bool freesConnection,
                                       ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_MAX);
    ZIRK_RESULT disconnectAll(bool inputs, bool outputs) { return postDisconnectAll(inputs, outputs, true); }
    // Like disconnectAll(), but without a fade-out, for a sound that must stop on an exact sample.
    ZIRK_RESULT disconnectWithoutFade(bool inputs, bool outputs) { return postDisconnectAll(inputs, outputs, false); }
    ZIRK_RESULT disconnectAllInternal(bool inputs, bool outputs, bool withFadeOut);

    // Inserts `count` units, from `unit` downwards, into the chain whose head is `this`, or moves them within this
    // chain. The head has index 0; the indices grow towards the sources. `oldIndex` is -1 for units that are not in the
    // chain yet.
    ZIRK_RESULT addInputChainAt(DSPI *unit, int oldIndex, int newIndex, int count = 1);
    ZIRK_RESULT addInputChainAtInternal(DSPI *unit, int oldIndex, int newIndex, int count);
    // Removes the units from `this` down to `bottom` from their chain, and connects the units above and below them.
    ZIRK_RESULT removeToInclusive(DSPI *bottom);
    ZIRK_RESULT removeToInclusiveInternal(DSPI *bottom);

    // Adds the connection to this unit's inputs or outputs (`change` is 1), or removes it from them (-1). The caller
    // must then do the same with the unit at the other end.
    void addOrRemoveInput(DSPConnectionI *connection, int change);
    void addOrRemoveOutput(DSPConnectionI *connection, int change);
    // Fades out the sound that this unit got through the connection in the block `lastTick`, by default the unit's last
    // block. Called when the connection is cut, or when its source does not run in this block.
    void fadeOutInput(DSPConnectionI &connection) { fadeOutInput(connection, mJob.mTick); }
    void fadeOutInput(DSPConnectionI &connection, uint32_t lastTick);
    // Like fadeOutInput(), but the source of the connection may continue to play in another place of the graph. So its
    // level in the mix is stored, for the case that it was softer here than it will be there.
    void fadeOutInputThatMayMove(DSPConnectionI &connection);
    // Was the unit inaudible at the end of its last block, because a fader above it was at 0?
    bool wasMutedByFader() const;

    // The following four functions first wait until all queued changes of the graph have been applied. `treeOnly`: only
    // connections of the tree count, not sends, sidechains or the host's own connections.
    ZIRK_RESULT getNumInputs(int &count);
    ZIRK_RESULT getNumOutputs(int &count);
    ZIRK_RESULT getInput(int index, DSPI **input, DSPConnectionI **connection = nullptr, bool treeOnly = false);
    ZIRK_RESULT getOutput(int index, DSPI **output, DSPConnectionI **connection = nullptr, bool treeOnly = false);

    // Lets the unit be heard only from `start` to `end`. These times are on the clock of the unit that it feeds; 0: no
    // limit. `stopAtEnd`: the channel stops at `end`.
    ZIRK_RESULT setDelay(uint64_t start, uint64_t end, bool stopAtEnd);
    ZIRK_RESULT setDelayInternal(uint64_t start, uint64_t end, bool stopAtEnd);
    ZIRK_RESULT getDelay(uint64_t *start, uint64_t *end, bool *stopAtEnd);

    // --- Metering.
    ZIRK_RESULT setMeteringEnabled(bool input, bool output);
    ZIRK_RESULT getMeteringEnabled(bool *input, bool *output);
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output);
    // The output levels themselves, not a copy; null when the output is not metered. The caller holds CRIT_METERING.
    const ZIRK_DSP_METERING_INFO *outputLevels() const;
    // Calculates the levels that getMeteringInfo() returns from what the meter has measured since the last update, and
    // starts a new measurement. Called by each update for each meter that is on. The caller holds CRIT_METERING.
    static void cacheAndResetMeteringInfo(DSPMeter &meter, uint32_t tick);

    // --- Running the graph, on the thread that mixes.
    // Lists the units that the head needs for this block, inputs first, and advances their clocks.
    static void runJobList(DSPJobList &jobs, DSPI *head, uint32_t length, uint32_t tick);
    // Advances the clocks of the listed units by one block.
    static void runClockList(DSPJobList &jobs, uint32_t length, uint32_t tick);
    // Called for each unit that has lost an input, when the job list is ready. If the unit does not run in this block,
    // it can't fade the input out. Then the first unit above that runs in this block fades it out.
    ZIRK_RESULT moveDeclickFramesUp(uint32_t tick);
    // Runs all units of the job list. `output` gets the head's output, converted to `channels` channels. `ended` is set
    // when a source has reached the end of its sound.
    static ZIRK_RESULT read(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, int channels,
                            uint32_t tick, DSPBufferHandle *output, bool *ended = nullptr);
    // Runs one unit for a block and mixes its output into the units that it feeds. For the head of the graph,
    // `headOutput` gets the output, too; for all other units it is null. Fails only when the pool has no buffer left;
    // `processResult` gets the result of the unit's own callback.
    ZIRK_RESULT runJob(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                       DSPBufferHandle *headOutput, ZIRK_RESULT *processResult);
    // Did the unit have an output in the last block in which it ran?
    bool hadOutput() const { return mLastOutput.mNumChannels && mLastOutput.mTick == mJob.mTick; }
    // Was the unit audible at the end of the last block in which it ran? Unlike hadOutput(), false for a unit that
    // outputs silence, as a host's unit may do all the time.
    bool endedAudibly() const { return hadOutput() && !mLastOutput.isSilent(); }
    bool isResuming() const { return mJob.isResuming(); }
    // Did the unit run in the mixer's last block?
    bool ranInLastBlock() const { return mHasRun && uint32_t(mSystem->mMixerBlockNumber) - mJob.mTick <= 1; }
    // The caller holds the graph lock, which guards all buffers.
    void releaseBuffers();

    // Convert between one buffer for each channel and one buffer with interleaved frames.
    static ZIRK_RESULT interleave(const float *const *inbuffers, float *outbuffer, int channels, uint32_t length);
    // If the channel counts differ, converts with the default gains.
    static ZIRK_RESULT deinterleave(const float *inbuffer, float *const *outbuffers, int inchannels, int outchannels,
                                    uint32_t length);

    // Builds the matrix that plays `inchannels` channels on the speakers of `outmode` with the given level for each
    // speaker. `columns` gets the number of columns of the matrix, which is `inchannels`, or 0 when the mode has no
    // speakers.
    static ZIRK_RESULT calculateDefaultMixMatrix(ZIRK_SPEAKERMODE outmode, int inchannels, int channelorder,
                                                 float *matrix, int *columns, float frontLeft, float frontRight,
                                                 float center, float lfe, float surroundLeft, float surroundRight,
                                                 float backLeft, float backRight);

    // --- The unit's description and its callbacks.
    // Calls the unit's event callback, if its mask has this event.
    ZIRK_RESULT callEvent(DSPEvent event, void *data1 = nullptr, void *data2 = nullptr);
    // Is this the built-in fader of a channel or group? It never leaves its chain.
    bool isChannelOrGroupFader() const
    {
        return mRegistration.mType == ZIRK_DSP_TYPE_FADER && mJob.is(DSP_SYSTEM_OWNED);
    }
    // Does the unit create its signal without an input?
    bool isGenerator() const { return mRegistration.mDescription && mRegistration.mDescription->numinputbuffers == 0; }
    // The `processquery` callback of most effects: they run for one more block after their input has ended.
    static ZIRK_RESULT defaultProcessQuery(ZIRK_DSP_STATE *state, bool inputsidle, uint32_t length, uint32_t inmask,
                                           int inchannels, ZIRK_SPEAKERMODE speakermode);

    // Makes the mixer build the job list again. If the unit belongs to a sleeping voice, also wakes this voice. Call
    // this before any change that affects which units run, or when.
    void wakeAndMarkGraphChanged();

    DSPJob mJob; // the unit's clock, flags (DSPFlag) and inputs
    SystemCore *mSystem = nullptr;
    ZIRK_DSP_STATE mState = {};
    DSPRegistration mRegistration = {}; // copy of the registration from which the unit was created
    Relaxed<int> mChannels; // channel count that the host has set for input and output; 0: as many as the input has
    ZIRK_DSP_PROCESS_CALLBACK mProcess = nullptr; // null: the output is the input
    void *mMemory = nullptr;                      // the allocated memory that contains the unit; null: the unit itself
    const uint64_t mSerial = ++gLastSerial;       // identifies the object: see WeakRef

    // At the start of a block, this contains the mixed inputs; after the unit has run, its output.
    DSPBufferHandle mOutputBuffer;
    DSPBufferHandle mSidechainBuffer;

    // A unit may feed several graphs: the mixer's graph, and those that resamplers run for units that a host plays. In
    // each mixer block, the first graph that needs the unit runs it, and the other graphs get this copy of its output.
    struct
    {
        DSPBufferHandle mOutput;
        uint64_t mBlock = 0;                     // mixer block in which the unit ran
        const DSPJobList *mLastReader = nullptr; // the last graph that got the output
    } mForOtherGraphs;

    IntrusiveList<DSPConnectionI, OutputConnections> mOutputs;
    int mNumInputs = 0; // includes sends and sidechains
    int mNumOutputs = 0;
    int mNumSidechainInputs = 0;
    int mNumSidechainOutputs = 0;
    int mNumReverbOutputs = 0;      // number of sends to the system's reverbs
    Relaxed<bool> mHasExtraOutputs; // the unit feeds a sidechain, or more than one unit; sends to reverbs do not count

    uint32_t mIdleTail = 0; // number of frames that the unit still has to process, now that its input has ended
    Relaxed<uint64_t> mPendingPosition; // the target of the last seek: see DSP_POSITION_QUEUED
    Relaxed<int> mLastOutputChannels;   // number of channels; 0 before the first output

    struct WetDry
    {
        float mPreWet = 1.0f;  // gain of the input, before the unit processes it
        float mPostWet = 1.0f; // gain of the processed output
        float mDry = 0.0f;     // gain of the unprocessed input, which is added to the output
        bool operator==(const WetDry &) const = default;
    };
    WetDry mWetDry; // the mixer's copy of mWetDryUser
    // The levels at the start of the next block. They ramp to mWetDry, or to the levels of a bypassed unit.
    WetDry mWetDryCurrent;
    uint32_t mWetDryRamp = 0; // number of frames until the ramp ends; 0: no ramp
    bool mIsBypassed = false; // the mixer's copy of DSP_BYPASS; the crossfade may still be running
    // The unit was inserted, or its bypass has ended, while a sound was playing, and the unit has not processed a block
    // since.
    bool mStartsMidSound = false;
    bool mHasRun = false;           // the unit has run since it was reset
    bool mHasDeclickFrames = false; // mDeclickFrames must be added to the input of the next block
    uint32_t mSilentFrames = 0;     // number of silent frames that the unit has output in a row, without an input
    uint32_t mInputTick = LastFrames::kNever; // the last block in which the unit had an input
    int mInputChannels = 0;                   // number of channels of that input
    WetDry mWetDryUser;                       // as the host last set it; guarded by the API lock

    Relaxed<uint32_t> mCPUExclusive; // microseconds that the unit took for its last block; only while profiling
    Relaxed<uint32_t> mCPUInclusive; // microseconds for the unit and all units below
    uint32_t mCPUTick = 0;           // the block in which these two times were measured
    Relaxed<void *> mUserData;
    Relaxed<ZIRK_DSP_CALLBACK> mCallback;

    Relaxed<ChannelControlI *> mOwner; // the channel or group whose chain the unit is in; set under the API lock
    uint32_t mSnapshotNumber = 0;      // number of the last profiler snapshot that contains the unit; mixer only
    // Index of the parameter with the overall gain of the unit, which decides whether the channel is audible; -1: none.
    int mGainParameter = -1;

    // While the returned object exists, this thread's allocations are counted as the unit's, if memory tracking is on.
    std::optional<MemoryTracking::ThreadOwnerScope> setMemoryOwner() const
    {
        if (!MemoryTracking::isEnabled())
            return std::nullopt;
        return std::optional<MemoryTracking::ThreadOwnerScope>(std::in_place, mMemory ? mMemory : this);
    }

    // Returns how many frames at the start of this block meters and analysers must ignore. These are the frames in
    // which old fade-outs and ramps finish unheard, in the first block after the unit's clock was stopped. In all other
    // blocks, the result is 0.
    uint32_t settlingFrames(uint32_t length) const;

protected:
    bool mMustCrossfadeOutput = false; // the next output does not continue the last one: the two must be crossfaded

    // Call this between two sounds: the next sound then starts without a crossfade from the last output.
    void clearSoundHistory()
    {
        mLastOutput.mTick = LastFrames::kNever;
        mHasDeclickFrames = mMustCrossfadeOutput = false;
    }

    // Asks the mixer for an output in the format busFormat(): writes it to `out`.
    void requestBusFormat(ZIRK_DSP_BUFFER_ARRAY *out) const;
    // The speaker mode of a signal after a mix matrix. It is RAW if both the mixer and the bus above are raw. Otherwise
    // it is DEFAULT: the speaker mode then follows from the number of channels.
    ZIRK_SPEAKERMODE modeAfterMatrix() const;

    // For units that only apply gains to their input. The unit calls this function when the mixer asks whether the unit
    // will process. `isSteady`: the gains don't change in this block. If the result is true, the unit answers
    // ZIRK_ERR_DSP_DONTPROCESS, and the graph applies the gains of `levels` while it mixes the input into the next
    // unit, which saves a buffer. If the result is false, the unit must process.
    bool deferLevels(DSPConnectionI *levels, bool isSteady)
    {
        const bool canDefer = mNumOutputs == 1 && (isSteady || !mMeters.load(std::memory_order_relaxed)) &&
                              mWetDry == WetDry{} && mWetDryCurrent == WetDry{} && !mWetDryRamp;
        mDeferredLevels = canDefer ? levels : nullptr;
        return canDefer;
    }

private:
    // Private functions whose names don't tell everything are explained where they are defined: see the top of
    // dspi.cpp.

    struct ParameterData; // data that the host has set as a parameter, and gets back when the unit is released
    struct Format
    {
        int channels = 0; // 0: not fixed
        ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
        bool operator==(const Format &) const = default;
    };

    bool inGraph() const { return !mJob.is(DSP_OUTSIDE_GRAPH); }
    // The last block before `tick` in which the unit ran. If the unit has not run since a reset, or does not run in
    // `tick`, returns `tick` - 1.
    uint32_t previousTick(uint32_t tick) const { return mHasRun && mJob.mTick == tick ? mJob.mPreviousTick : tick - 1; }
    // Wakes all sleeping voices that feed the unit, so that mInputs is complete, and returns mInputs. For code that
    // changes the inputs.
    IntrusiveList<DSPConnectionI, InputConnections> &wakeInputs();

    // Atomic, since the host may set the mode while the mixer reads it.
    std::atomic_ref<ZIRK_SPEAKERMODE> speakerMode() const
    {
        return std::atomic_ref(const_cast<ZIRK_SPEAKERMODE &>(mState.speakermode));
    }

    // The format that the host has set. It may change at any time: code that needs it twice in a block keeps a copy.
    Format ownFormat() const { return {mChannels, speakerMode().load(std::memory_order_relaxed)}; }

    // Topology.
    // The common part of addInput(), addInputInTree() and addReverbSend().
    ZIRK_RESULT connect(DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type, uint32_t flags);
    ZIRK_RESULT checkConnectable(const DSPI *input, const char *function) const;
    void removeConnection(DSPConnectionI *connection, bool freesConnection);
    void fadeOutAndRemove(DSPConnectionI *connection);
    ZIRK_RESULT postDisconnectAll(bool inputs, bool outputs, bool withFadeOut);
    void removeConnections(bool inputs, bool outputs, bool withFadeOut);
    // Insert the units from `unit` down to `bottom` above or below this unit, without a break in the sound.
    ZIRK_RESULT insertAbove(DSPI *unit, DSPI *bottom, DSPConnectionI *newConnection);
    ZIRK_RESULT insertBelow(DSPI *unit, DSPI *bottom, DSPConnectionI *newConnection);
    // Prepare the units from this one down to `bottom`, which were just inserted, for their first block in the chain.
    ZIRK_RESULT startInChain(const DSPI &head, DSPI &bottom, bool isNew);
    void takeOverClock(const DSPClock &clock, const DSPI &bottom);
    // Remove the units from this one down to `bottom`. The connections at the lower or the upper end survive.
    ZIRK_RESULT removeUnitsKeepingInputs(DSPI *bottom);
    void removeUnitsKeepingOutputs(DSPI *bottom);
    template <class Read> ZIRK_RESULT readGraph(Read read);

    // Parameters.
    bool hasParameter(int index) const;
    ZIRK_RESULT findParameter(int index, ZIRK_DSP_PARAMETER_TYPE type, const ZIRK_DSP_PARAMETER_DESC **parameter) const;
    template <class Value, class Callback>
    ZIRK_RESULT writeValue(int index, ZIRK_DSP_PARAMETER_TYPE type, Callback ZIRK_DSP_DESCRIPTION::*callback,
                           Value value);
    template <class Get>
    ZIRK_RESULT readParameter(int index, ZIRK_DSP_PARAMETER_TYPE type, bool isSupported, char *valuestr,
                              int valuestrlen, Get get);
    template <class Value, class Callback>
    ZIRK_RESULT readValue(int index, ZIRK_DSP_PARAMETER_TYPE type, Callback ZIRK_DSP_DESCRIPTION::*callback,
                          Value *value, char *valuestr, int valuestrlen);
    // The host gets back the data that it has set as parameters: one parameter, or all of them.
    ZIRK_RESULT returnDataToHost(ZIRK_DSP_DATA_PARAMETER_INFO info);
    ZIRK_RESULT returnParameterData();
    static ZIRK_RESULT processByRead(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                                     ZIRK_DSP_BUFFER_ARRAY *out, bool inputsidle, ZIRK_DSP_PROCESS_OPERATION operation);

    // --- Prevents clicks when the graph changes: see dspi_declick.cpp.
    // How the unit's sound starts in one of its output connections, at the beginning of a block.
    struct SoundStart
    {
        enum Kind : uint8_t
        {
            DIRECT,    // unchanged: the connection carried the sound in the last block, too, or the sound starts now
            CROSSFADE, // the sound was heard through another connection in the last block, and fades out there
            CROSSFADE_AND_RISE, // like CROSSFADE, but the sound was softer there: its level also ramps up
            FADE_IN             // ramps up from silence, since the sound does not fade out anywhere else
        };
        bool isCrossfade() const { return kind == CROSSFADE || kind == CROSSFADE_AND_RISE; }
        void startRamp(DSPConnectionI &connection, uint32_t tick) const; // sets the connection's level and its ramp

        Kind kind = DIRECT;
        float levelRatio = 1;      // for CROSSFADE_AND_RISE: the level in the last block, divided by the new level
        uint32_t silentFrames = 0; // for FADE_IN: number of silent frames before the ramp
    };
    SoundStart chooseSoundStart(const DSPConnectionI &connection, uint32_t length, uint32_t tick) const;
    // Is the unit's sound already playing, but new in this connection?
    bool entersMidSound(const DSPConnectionI &connection, uint32_t tick) const;
    bool endedAudiblyBefore(uint32_t tick) const; // was the unit audible at the end of its last block before `tick`?
    bool hasFadedOutAtClockStop(const DSPI &receiver, uint32_t tick) const;
    bool hasReturnInChain() const;
    bool hadOnlyEffectTail(uint32_t lastTick) const;
    // How loud are `frames` in the mix if this unit gets them as its input?
    float levelInMix(LastFrames frames) const;
    // If `source` has moved to this unit from a place where it was softer: its old level divided by the new one.
    // Else 1.
    float levelRatioBeforeMove(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const;
    bool wasSofterBeforeMove(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const
    {
        return levelRatioBeforeMove(connection, source, tick) < 1;
    }

    // Must declick frames that continue the block `lastTick` still fade out in this unit?
    bool hasDeclickFramesAfter(uint32_t lastTick) const
    {
        return mHasDeclickFrames && mDeclickFrames.mTick == lastTick;
    }
    ZIRK_RESULT addDeclickFrames(const LastFrames &frames, uint32_t lastTick, float sign = 1);
    ZIRK_RESULT fadeInInput(const DSPConnectionI &connection, const DSPI &source, uint32_t tick, int channels = 0);
    // Missing inputs are still connected, but do not run in this block.
    ZIRK_RESULT fadeOutMissingInputs(uint32_t tick);
    ZIRK_RESULT cancelFadeOutOfMissingInput(const DSPConnectionI &connection, uint32_t tick);
    ZIRK_RESULT applyDeclickFrames(uint32_t length, uint32_t tick);
    ZIRK_RESULT cancelFadeOutOfEndedSound(uint32_t tick);
    ZIRK_RESULT resetMidSound();
    void clearChainHistory(); // calls clearSoundHistory() for this unit and the units above it in its chain
    ZIRK_RESULT inheritLastOutput(uint32_t lastTick); // sets mLastOutput to the sum of the inputs' last outputs

    // --- Prevents clicks when a sound continues with another number of channels.
    // Does a sound continue with `channels` channels instead of `lastChannels`? If a source changes this number, it
    // starts another sound.
    bool continuesWithOtherChannels(int lastChannels, int channels, uint32_t tick) const
    {
        return lastChannels != channels && channels && endedAudiblyBefore(tick) && !isGenerator();
    }
    ZIRK_RESULT crossfadeOutput(uint32_t length, uint32_t tick, LastFrames *headDeclickFrames);

    // Clocks.
    static void runClock(DSPJob &unit, DSPJob &parent, DSPJobList &jobs); // advances the unit's clock by one block
    void runClockEvent();                                                 // sends DSP_EVENT_CLOCK to the unit
    void reportFailure(ZIRK_RESULT result, const char *function);
    // The part of a block in which the unit has an output. For effects, this is the whole block. A source has no output
    // outside its delay window (from the start to the end that setDelay sets).
    struct Window
    {
        uint32_t offset, frames;
    };
    Window soundWindow(uint32_t length) const
    {
        if (!isGenerator())
            return {0, length};
        return {mJob.mBlockOffset, std::min(mJob.mBlockLength, length - mJob.mBlockOffset)};
    }

    // Formats.
    Format findGroup3DFormat() const; // the format of the nearest 3D group that contains the unit
    Format fixedFormat() const;       // the format in which the unit works, whatever its input is
    // The format of the bus above, or of an effect on the way to the bus if this effect has a format of its own.
    Format busFormat() const;
    // The format of the buffer into which `inputs` units are mixed; `incoming` is the format of one of them.
    Format inputFormat(int inputs, ZIRK_SPEAKERMODE speakermode, Format incoming) const;
    Format inputFormatAt(const DSPConnectionI &connection, const DSPBufferHandle &output,
                         ZIRK_SPEAKERMODE speakermode) const;
    // Asks the unit whether it will process this block, and in which format its output will be.
    ZIRK_RESULT queryOutput(Format input, uint32_t length, bool inputsIdle, bool isBypassed, Format *output);

    // Bypass, wet and dry.
    void updateBypass();  // applies the bypass that the host has set, with a crossfade
    void startMidSound(); // crossfades from the unit's input to its output
    // Is the unit's output equal to its input?
    bool isPassThrough() const
    {
        return (!mProcess || mIsBypassed) && !mWetDryRamp && (mIsBypassed || mWetDryCurrent == WetDry{});
    }
    WetDry targetLevels() const; // the levels at the end of the ramp
    void snapLevelsToTarget();   // ends the ramp immediately
    struct LevelRamp;
    LevelRamp advanceLevels(uint32_t frames);

    // The steps in which a unit processes a block, in their order.
    ZIRK_RESULT runUnit(uint32_t length, uint32_t tick, ZIRK_RESULT *processResult);
    ZIRK_RESULT smoothGraphChanges(uint32_t length, uint32_t tick);
    ZIRK_RESULT process(uint32_t length, uint32_t tick, Format format, ZIRK_RESULT *processResult);
    ZIRK_RESULT prepareSidechain(int channels, uint32_t length, uint32_t tick);
    ZIRK_RESULT callProcess(uint32_t frames, uint32_t tick, int inputChannels, Format format, bool isOutputNeeded,
                            DSPBufferHandle *output, ZIRK_RESULT *processResult);
    void applyWindowAndWetLevel(const LevelRamp &levels, Window window, DSPBufferHandle &output);
    ZIRK_RESULT mixDry(const DSPBufferHandle &input, const LevelRamp &levels, uint32_t frames, DSPBufferHandle *output);
    void dropLongSilence(uint32_t length, bool inputsIdle); // releases an output that has been silent for 10 seconds
    // Replaces process() when the unit does not process this block.
    ZIRK_RESULT passThrough(uint32_t length, bool silent, bool *isUnchanged);
    ZIRK_RESULT clearOutsideWindow(uint32_t length); // silences the output before the unit's start and after its end

    // The last step of a block: mixes the output into the units that this one feeds.
    ZIRK_RESULT mixIntoOutputs(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                               DSPBufferHandle *headOutput);
    // Two ways to apply the gains from deferLevels(): in a new buffer, or directly in the input of the next unit.
    ZIRK_RESULT applyDeferredLevels(DSPConnectionI &levels, uint32_t length, uint32_t tick);
    bool canMixWithDeferredLevels(const DSPConnectionI &levels, uint32_t tick) const;
    ZIRK_RESULT mixWithDeferredLevels(DSPConnectionI &levels, uint32_t length, uint32_t tick);
    void keepForOtherGraphs(const DSPI &receiver, const DSPBufferHandle &output); // see mForOtherGraphs
    // Mixes the output into one of the units that this one feeds.
    ZIRK_RESULT mixThrough(DSPConnectionI &connection, const DSPBufferHandle &output, uint32_t length,
                           ZIRK_SPEAKERMODE speakermode);
    enum class MixMode : uint8_t;
    ZIRK_RESULT prepareInput(const DSPConnectionI &connection, const DSPBufferHandle &output,
                             ZIRK_SPEAKERMODE speakermode, bool isWholeBlock, DSPBufferHandle *input, MixMode *mixMode);

    // Metering.
    void measure(uint32_t frames, BlockLevels *levels) const;
    void meterInput(uint32_t frames, int meters, BlockLevels *input);
    void meterOutput(uint32_t frames, int meters, const BlockLevels &input, bool isUnchanged);
    void resetMetering();

    std::atomic<ParameterData *> mParameterDataList = nullptr;
    enum : uint8_t
    {
        METERS_INPUT = 1,
        METERS_OUTPUT = 2
    };
    // For a bus: the result of findGroup3DFormat() when the job list was last built.
    Format mGroup3DFormat;
    std::atomic<uint8_t> mMeters = 0;        // METERS_* bits of the meters that are on; written under CRIT_METERING
    DSPMeteringContext *mMetering = nullptr; // guarded by CRIT_METERING
    // The gains that mixIntoOutputs() has to apply: see deferLevels(); null: none.
    DSPConnectionI *mDeferredLevels = nullptr;
    float mLevelBeforeMove = 0;   // how loud the unit was in the mix when its connection to a group was cut
    uint32_t mTickBeforeMove = 0; // the last block in which the unit was heard through that connection

public:
    // These two large members come last, because most blocks read little of them. So the members above lie in fewer
    // cache lines.
    LastFrames mLastOutput; // the last frames of the unit's last block with an output
    // Added to the start of the unit's next input, where they fade out: see dspi_declick.cpp.
    LastFrames mDeclickFrames;
};
