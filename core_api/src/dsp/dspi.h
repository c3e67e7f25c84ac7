// A unit: one node of the graph that makes the sound, such as a source, a fader or an effect. The outputs of the units
// that feed it are mixed into its buffer. The unit processes this buffer, and the graph mixes the result into the
// buffers of the units that it feeds. A description defines what a unit does, for built-in units and plugins alike.
// Built-in units derive from DSPI to keep their state.
//
// While a unit is in the running graph, a host thread changes only the copies that getters read, whose names end with
// "User", and posts a command, which the mixer executes before its next block. Outside the graph, changes apply
// immediately.
//
// This file lists what other files use. The functions are in dspi.cpp (creation, reset and settings), dspi_graph.cpp
// (connections), dsp_joblist.cpp (clocks, and the order in which units run), dspi_run.cpp (mixing of a block),
// dspi_parameter.cpp and dsp_metering.cpp. dspi_declick.h explains why changes of the graph don't click.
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
#include "dsp/wetdry.h"
#include "runtime/live_objects.h"
#include "runtime/memory_tracking.h"
#include "runtime/relaxed.h"
#include "zirk_dsp.h"

#include <optional>

class ChannelControlI;
class SystemLockScope;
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
    ZIRK_RESULT disconnectAll(bool inputs, bool outputs);
    // Like disconnectAll(), but without a fade-out, for a sound that must stop on an exact sample.
    ZIRK_RESULT disconnectWithoutFade(bool inputs, bool outputs);
    ZIRK_RESULT disconnectAllInternal(bool inputs, bool outputs, bool withFadeOut);

    // Inserts `count` units, from `unit` downwards, into the chain whose head is `this`, or moves them within this
    // chain. The head has index 0; the indices grow towards the sources. `oldIndex` is -1 for units that are not in the
    // chain yet.
    ZIRK_RESULT addInputChainAt(DSPI *unit, int oldIndex, int newIndex, int count = 1);
    ZIRK_RESULT addInputChainAtInternal(DSPI *unit, int oldIndex, int newIndex, int count);
    // Removes the units from `this` down to `bottom` from their chain, and connects the units above and below them.
    ZIRK_RESULT removeToInclusive(DSPI *bottom);
    ZIRK_RESULT removeToInclusiveInternal(DSPI *bottom);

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
    // Runs all units of the job list. `output` gets the head's output, converted to `channels` channels. `ended` is set
    // when a source has reached the end of its sound.
    static ZIRK_RESULT read(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, int channels,
                            uint32_t tick, DSPBufferHandle *output, bool *ended = nullptr);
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
    bool inGraph() const { return !mJob.is(DSP_OUTSIDE_GRAPH); }
    // Is this the built-in fader of a channel or group? It never leaves its chain.
    bool isChannelOrGroupFader() const
    {
        return mRegistration.mType == ZIRK_DSP_TYPE_FADER && mJob.is(DSP_SYSTEM_OWNED);
    }
    // Does the unit create its signal without an input?
    bool isGenerator() const { return mRegistration.mDescription && mRegistration.mDescription->numinputbuffers == 0; }
    // Makes the mixer build the job list again. If the unit belongs to a sleeping voice, also wakes this voice. Call
    // this before any change that affects which units run, or when.
    void wakeAndMarkGraphChanged();

    // Logs the failure of a callback, and reports it to the host's error callback.
    void reportFailure(ZIRK_RESULT result, const char *function);
    // While the returned object exists, this thread's allocations are counted as the unit's, if memory tracking is on.
    std::optional<MemoryTracking::ThreadOwnerScope> setMemoryOwner() const
    {
        if (!MemoryTracking::isEnabled())
            return std::nullopt;
        return std::optional<MemoryTracking::ThreadOwnerScope>(std::in_place, mMemory ? mMemory : this);
    }
    // The host gets back all data that it has set as parameters.
    ZIRK_RESULT returnParameterData();

    // --- Formats of signals.
    struct Format
    {
        int channels = 0; // 0: not fixed
        ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
        bool operator==(const Format &) const = default;
    };
    // Atomic, since the host may set the mode while the mixer reads it.
    std::atomic_ref<ZIRK_SPEAKERMODE> speakerMode() const
    {
        return std::atomic_ref(const_cast<ZIRK_SPEAKERMODE &>(mState.speakermode));
    }
    // The format that the host has set. It may change at any time: code that needs it twice in a block keeps a copy.
    Format ownFormat() const { return {mChannels, speakerMode().load(std::memory_order_relaxed)}; }
    Format findGroup3DFormat() const; // the format of the nearest 3D group that contains the unit
    // The format of the buffer into which `inputs` units are mixed; `incoming` is the format of one of them.
    Format inputFormat(int inputs, ZIRK_SPEAKERMODE speakermode, Format incoming) const;
    // Asks the unit whether it will process this block, and in which format its output will be.
    ZIRK_RESULT queryOutput(Format input, uint32_t length, bool inputsIdle, bool isBypassed, Format *output);
    // Is the unit's output equal to its input?
    bool isPassThrough() const { return mWetDry.isBypassSettled() || (!mProcess && mWetDry.isAllWet()); }
    // Asks the mixer for an output in the format of the bus above, or of an effect on the way to the bus if this effect
    // has a format of its own: writes it to `out`.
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
        const bool canDefer =
            mNumOutputs == 1 && (isSteady || !mMeters.load(std::memory_order_relaxed)) && mWetDry.isAllWet();
        mDeferredLevels = canDefer ? levels : nullptr;
        return canDefer;
    }

    // --- What has happened in earlier blocks.
    // The last block before `tick` in which the unit ran. If the unit has not run since a reset, or does not run in
    // `tick`, returns `tick` - 1.
    uint32_t previousTick(uint32_t tick) const { return mHasRun && mJob.mTick == tick ? mJob.mPreviousTick : tick - 1; }
    // Did the unit run in the mixer's last block?
    bool ranInLastBlock() const { return mHasRun && uint32_t(mSystem->mMixerBlockNumber) - mJob.mTick <= 1; }
    // Did the unit have an output in the last block in which it ran?
    bool hadOutput() const { return mLastOutput.mNumChannels && mLastOutput.mTick == mJob.mTick; }
    // Was the unit audible at the end of the last block in which it ran? Unlike hadOutput(), false for a unit that
    // outputs silence, as a host's unit may do all the time.
    bool endedAudibly() const { return hadOutput() && !mLastOutput.isSilent(); }
    // Was the unit audible at the end of its last block before `tick`?
    bool endedAudiblyBefore(uint32_t tick) const
    {
        return mLastOutput.mNumChannels && mLastOutput.mTick == previousTick(tick) && !mLastOutput.isSilent();
    }
    // Call this between two sounds: the next sound then starts without a crossfade from the last output.
    void clearSoundHistory()
    {
        mLastOutput.mTick = LastFrames::kNever;
        mHasDeclickFrames = mMustCrossfadeOutput = false;
    }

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

    bool mHasRun = false;              // the unit has run since it was reset
    bool mHasDeclickFrames = false;    // mDeclickFrames must be added to the input of the next block
    bool mMustCrossfadeOutput = false; // the next output does not continue the last one: the two must be crossfaded
    std::atomic<uint8_t> mMeters = 0;  // METERS_* bits of the meters that are on; written under CRIT_METERING
    uint32_t mIdleTail = 0;     // number of frames that the unit still has to process, now that its input has ended
    uint32_t mSilentFrames = 0; // number of silent frames that the unit has output in a row, without an input
    uint32_t mInputTick = LastFrames::kNever; // the last block in which the unit had an input
    int mInputChannels = 0;                   // number of channels of that input
    Relaxed<int> mLastOutputChannels;         // number of channels; 0 before the first output
    WetDryMix mWetDry;
    // The gains that the graph has to apply when it mixes the output: see deferLevels(); null: none.
    DSPConnectionI *mDeferredLevels = nullptr;
    Format mGroup3DFormat;        // for a bus: the result of findGroup3DFormat() when the job list was last built
    float mLevelBeforeMove = 0;   // how loud the unit was in the mix when its connection to a group was cut
    uint32_t mTickBeforeMove = 0; // the last block in which the unit was heard through that connection

    Relaxed<uint64_t> mPendingPosition; // the target of the last seek: see DSP_POSITION_QUEUED
    Relaxed<uint32_t> mCPUExclusive;    // microseconds that the unit took for its last block; only while profiling
    Relaxed<uint32_t> mCPUInclusive;    // microseconds for the unit and all units below
    uint32_t mCPUTick = 0;              // the block in which these two times were measured
    uint32_t mSnapshotNumber = 0;       // number of the last profiler snapshot that contains the unit; mixer only
    Relaxed<void *> mUserData;
    Relaxed<ZIRK_DSP_CALLBACK> mCallback;
    struct ParameterData; // data that the host has set as a parameter, and gets back when the unit is released
    std::atomic<ParameterData *> mParameterDataList = nullptr;
    DSPMeteringContext *mMetering = nullptr; // guarded by CRIT_METERING
    Relaxed<ChannelControlI *> mOwner;       // the channel or group whose chain the unit is in; set under the API lock
    // Index of the parameter with the overall gain of the unit, which decides whether the channel is audible; -1: none.
    int mGainParameter = -1;

    // These two large members come last, because most blocks read little of them. So the members above lie in fewer
    // cache lines.
    LastFrames mLastOutput; // the last frames of the unit's last block with an output
    // Added to the start of the unit's next input, where they fade out: see dspi_declick.h.
    LastFrames mDeclickFrames;
};
