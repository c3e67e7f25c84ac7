// A unit: one node of the graph that makes the sound, such as a source, a fader or an effect. Its inputs are mixed into
// its buffer, the unit turns them into its output, and the graph mixes that into the buffers of the units that it
// feeds. What a unit does is defined by a description, for built-in units and plugins alike; a built-in unit derives
// from DSPI to keep its state.
//
// While a unit is in the running graph, a host thread changes only the copies that getters answer from (mWetDryUser and
// the like) and posts a command, which the mixer applies before its next block. Outside the graph, changes apply at
// once.
#pragma once
#include "container/intrusivelist.h"
#include "core/dspqueue.h"
#include "core/systemcore.h"
#include "dsp/dsp_bufferhandle.h"
#include "dsp/dsp_joblist.h"
#include "dsp/lastframe.h"
#include "runtime/live_objects.h"
#include "runtime/memory_tracking.h"
#include "runtime/relaxed.h"
#include "zirk_dsp.h"

#include <algorithm>
#include <optional>

class ChannelControlI;
class DSPConnectionI;
class DSPEmulated;
class DSPI;
class SystemLockScope;
struct BlockLevels;
struct DSPMeter;

struct LeftBySound;       // units that have lost an input in mid-sound since the last block
struct InputConnections;  // a unit's inputs
struct OutputConnections; // a unit's outputs

// Bits of DSPClock::mFlags.
enum DSPFlag : uint32_t
{
    DSP_BYPASS = 0x1,               // passes its input on
    DSP_OWNS_DESCRIPTION = 0x2,     // the description is a copy, which is freed with the unit
    DSP_FROM_PLUGIN = 0x4,          // made by a plugin, which can't be unloaded before its last unit is freed
    DSP_READS_SIDECHAIN = 0x8,      // has a sidechain parameter
    DSP_SYSTEM_OWNED = 0x20,        // the host may not release it
    DSP_IN_CHAIN = 0x40,            // in the chain of a channel or group: must be removed there before its release
    DSP_ACTIVE_USER = 0x80,         // DSP_ACTIVE as the host last set it
    DSP_OUTSIDE_GRAPH = 0x100,      // in no running graph: changes apply at once
    DSP_OWNER_FREES = 0x200,        // its memory belongs to a pool or port
    DSP_RELEASING = 0x400,          // released by the host: its handle is invalid, but the mixer may still use the unit
    DSP_POSITION_QUEUED = 0x800,    // a seek is queued: getPosition answers with its target
    DSP_DISCONNECT_QUEUED = 0x1000, // a command to disconnect the unit is queued
    DSP_REPLACE_QUEUED = 0x2000,    // a command to replace another source with this one is queued
    DSP_ACTIVE = 0x4000,            // the mixer runs only active units
    DSP_IDLE = 0x8000,              // had no output in the last block
    DSP_FROM_HOST = 0x10000,        // the host made it, and may release it
    DSP_READS_INPUT = 0x20000,      // set while a resampler runs the units that feed it: it may itself be one of them
    DSP_BUS = 0x40000,              // last unit of a group's chain: mixes the sounds of the group in a fixed format
    DSP_IN_TREE = 0x80000,          // feeds another unit in the tree of channels and groups
    DSP_FOLLOWED = 0x100000,        // its level or spectrum is being read, so its input counts as heard
    DSP_KEEPS_TIME = 0x200000       // its clock counts from the planned start, even if that lies between two samples
};

// Types of internal units, which a host cannot create, in addition to ZIRK_DSP_TYPE.
enum InternalDSPType : int32_t
{
    DSP_TYPE_WAVETABLE = 1000,
    DSP_TYPE_RESAMPLER = 1001,
    DSP_TYPE_EMULATED = 1002,
    DSP_TYPE_CODEC = 1010
};

// Events of a unit's event callback. The unit gets those in its mEventMask.
enum DSPEvent : uint32_t
{
    DSP_EVENT_CLOCK = 1,           // before each block, once the unit's window is known
    DSP_EVENT_COMMAND = 2,         // the unit's own command has reached the mixer: data1 points to it
    DSP_EVENT_DIALOG = 8,          // data1 is the window, data2 whether to show it
    DSP_EVENT_DISCONNECTED = 16,   // all inputs or all outputs of the unit were disconnected
    DSP_EVENT_CONFIG_SIZE = 32,    // data1 and data2 point to the dialog's width and height, two ints
    DSP_EVENT_PARAMETERS = 64,     // in each update while the unit is on the list of pending parameters
    DSP_EVENT_MIXER_RELEASE = 128, // the mixer has let go of the released unit, and the next update frees it
    DSP_EVENT_LEVEL = 256 // data1 points to a float: the product of all fader levels between the unit and the mix
};
using DSPEventCallback = ZIRK_RESULT (*)(ZIRK_DSP_STATE *state, uint32_t event, void *data1, void *data2);

// What a unit is created from. Each built-in type has a registration, and a plugin may bring its own. Every unit keeps
// a copy.
struct DSPRegistration
{
    const ZIRK_DSP_DESCRIPTION *mDescription;
    const char *mName;     // null for the name in the description
    int32_t mInstanceSize; // bytes of the unit's object
    uint32_t mHandle;      // of the plugin
    int32_t mType;         // ZIRK_DSP_TYPE, 0 for plugins
    const void *mSetup;    // DSPResamplerSetup of a resampler
    void *mLibrary;
    uint16_t mChannels;  // initial number of channels; 0 follows the input
    uint16_t mEventMask; // DSPEvent
    DSPEventCallback mEvent;

    // Constructs the unit's object in mInstanceSize bytes; null for a plain DSPI. The registrations that plugin
    // libraries bring end before this field.
    DSPI *(*mConstruct)(void *memory);
};
// Plugins with this `sdkversion` or a later one get 3D attributes in left-handed axes. Older plugins get them in the
// host's axes.
constexpr uint32_t kFirstLeftHandedVersion = 109;
static_assert(offsetof(DSPRegistration, mSetup) == 32 && offsetof(DSPRegistration, mChannels) == 48 &&
              offsetof(DSPRegistration, mEvent) == 56 && offsetof(DSPRegistration, mConstruct) == 64);

// When a unit is heard: its clock, its window in the current block, and its place in the mixer's job list. Clocks count
// samples of the unit's own time, as fixed point with 20 fractional bits.
//
// Unless a comment says otherwise, fields belong to the mixer, or to the caller while the unit is outside the graph.
struct DSPClock
{
    static constexpr int kFraction = 20;                // bits
    static constexpr uint32_t kUnity = 1u << kFraction; // one sample

    bool is(uint32_t flags) const { return mFlags.load(std::memory_order_relaxed) & flags; }
    // The mixer and host threads each change their own flags. Writes only on a change. A thread that reads the change
    // with acquire also sees everything that was written before it.
    void set(uint32_t flags, bool on = true)
    {
        const uint32_t now = mFlags.load(std::memory_order_relaxed);
        if (on && ~now & flags)
            mFlags.fetch_or(flags, std::memory_order_release);
        else if (!on && now & flags)
            mFlags.fetch_and(~flags, std::memory_order_release);
    }

    Relaxed<uint64_t> mClock;     // at the start of the current block; any thread may read it
    Relaxed<uint64_t> mClockNext; // at the end of the current block; any thread may read it
    Relaxed<DSPClock *> mParent;  // of the unit that this one feeds; any thread may read it
    uint64_t mDelayStart = 0;     // parent's clock at which the unit starts to be heard; 0 for no start
    uint64_t mDelayEnd = 0;       // parent's clock at which it ends; 0 for no end
    uint32_t mRate = kUnity;      // pitch of this unit alone, as fixed point
    // Advance of the clock per output sample. It includes the pitches of all units above, those that this one feeds.
    // Any thread may read it.
    Relaxed<uint32_t> mClockIncrement = kUnity;
    // Set if a delay ends the sound in this block, or less than one sample after it: the clock increment of the unit
    // whose clock measures that delay. Otherwise 0.
    uint32_t mLastIncrement = 0;
    uint32_t mBlockOffset = 0; // first frame of the current block in which the unit is heard
    uint32_t mBlockLength = 0; // frames from there; 0 for none
    Relaxed<uint32_t> mTick;   // the last mixer block in which the unit ran
    // The last block before mTick in which the unit ran, usually mTick - 1. While a group is held, or a unit has pitch
    // 0, everything that feeds it stands still, effects included, and later resumes as if no time had passed. Then the
    // gap may be longer. While the unit stands still, this equals mTick.
    uint32_t mTickBefore = UINT32_MAX;
    std::atomic<uint32_t> mFlags = 0; // DSPFlag; any thread
    // Set in the block in which the unit starts, if the planned start lies between two samples: the time from there to
    // the first sample, by the unit's own clock. Otherwise 0.
    uint32_t mLate = 0;
    bool mStopAtEnd = false; // stop the channel at mDelayEnd
    bool mEnded = false;     // mDelayEnd of this unit, or of one above, has been reached and stops the channel

    bool mIsHeld = false; // head of a group that is held: see DSPI::hold
    // Set if an input that was heard in the last block, or joins now, perhaps doesn't run in this block.
    bool mMayMissInput = false;
    bool mLeads = false; // the unit was the head of its chain when the job list was last built

    // Scratch space of DSPI::runJobList, which walks the graph depth first.
    uint32_t mListedBy = 0;               // DSPJobList::mBuild of the list that contains the unit
    uint32_t mSentBy = 0;                 // DSPJobList::mBuild of the list that has reached the unit through a send
    bool mBySend = false;                 // the current walk has reached the unit only through a send
    DSPClock *mWalkedFrom = nullptr;      // where the walk returns to
    DSPConnectionI *mNextInput = nullptr; // where the walk continues

    void standStill() { mTickBefore = mTick; }
    bool standsStill() const { return mTickBefore == mTick; }
    // Does the unit run again in this block, after it stood still?
    bool goesOn() const { return mTickBefore + 1 != mTick; }
    void reach(uint32_t tick, bool resumes)
    {
        mTickBefore = resumes ? uint32_t(mTick) : tick - 1;
        mTick = tick;
    }
    // The clock increment of a unit that feeds this one and has the pitch `rate`.
    uint32_t incrementBelow(uint32_t rate) const
    {
        return uint32_t(std::min<uint64_t>(uint64_t(rate) * mClockIncrement >> 20, UINT32_MAX));
    }

    DSPI *mUnit = nullptr;
    IntrusiveList<DSPConnectionI, InputConnections> mInputs;
    // Inputs from virtual voices at rest, which the mixer need not visit.
    IntrusiveList<DSPConnectionI, InputConnections> mRestingInputs;
    // The source of the virtual voice that the unit belongs to, while that voice rests. Any thread may read it.
    std::atomic<DSPEmulated *> mRestsWith = nullptr;

    // The delay as the host last set it. Guarded by the API lock.
    uint64_t mDelayStartUser = 0;
    uint64_t mDelayEndUser = 0;
    bool mStopAtEndUser = false;
};

class DSPI : public ListNode<DSPI, HostUnits>,
             public ListNode<DSPI, ReleaseList>,
             public ListNode<DSPI, PendingParameters>,
             public ListNode<DSPI, LeftBySound>
{
public:
    DSPI() = default;
    virtual ~DSPI();

    // The unit that belongs to the state of a plugin callback.
    static DSPI *from(const ZIRK_DSP_STATE *state) { return static_cast<DSPI *>(state->instance); }
    static ZIRK_RESULT validate(const void *handle, DSPI **unit, SystemLockScope *scope);

    // Call after mSystem is set.
    ZIRK_RESULT init(const DSPRegistration *registration);
    virtual ZIRK_RESULT release();
    void giveToHost();
    // Refuses the engine's own units, which a host can reach through the graph.
    ZIRK_RESULT releaseByHost();
    // Frees the unit, once nothing refers to it any more.
    ZIRK_RESULT releaseInternal();

    // Seeking, in frames as 32.32 fixed point. A plugin's callback gets whole frames.
    virtual ZIRK_RESULT setPositionInternal(uint64_t position);
    virtual ZIRK_RESULT getPositionInternal(uint64_t *position);
    ZIRK_RESULT setPosition(uint64_t position);
    ZIRK_RESULT getPosition(uint64_t *position);

    // Clears all state between two sounds, so that no tail of the first is heard in the second.
    ZIRK_RESULT reset();
    // Clears the state while a sound may be playing: the sound crossfades to what the unit makes of it after the reset.
    ZIRK_RESULT resetByHost();
    ZIRK_RESULT resetInternal(bool byHost = false);
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT setActiveInternal(bool active);
    // Stops or resumes time for the head of a group and all that feeds it, with a short fade. setActive() does so
    // without a fade.
    ZIRK_RESULT hold(bool held);
    void holdInternal(bool held);
    ZIRK_RESULT setBypass(bool bypass);
    template <DSPFlag flag> ZIRK_RESULT getFlag(bool &isSet)
    {
        isSet = mJob.is(flag);
        return ZIRK_OK;
    }
    // Is the unit's output used by anything but the next unit of its chain?
    bool hasListeners() const { return mIsHeardBeside || mJob.is(DSP_FOLLOWED); }
    void setFollowed(bool followed);
    // Gains of the unit's input, of its output, and of the unprocessed signal that is added to it.
    ZIRK_RESULT setWetDryMix(float prewet, float postwet, float dry);
    void setWetDryMixInternal(float prewet, float postwet, float dry);
    ZIRK_RESULT getWetDryMix(float *prewet, float *postwet, float *dry);
    // The speed of the unit's clock, and so of everything that feeds the unit. 1 is normal, 0 stops it.
    ZIRK_RESULT setPitch(float pitch, bool queued = true);

    // With 0 channels, the unit follows its input. The mask is ignored.
    ZIRK_RESULT setChannelFormat(uint32_t channelmask, int numchannels, ZIRK_SPEAKERMODE speakermode);
    ZIRK_RESULT getChannelFormat(uint32_t *channelmask, int *numchannels, ZIRK_SPEAKERMODE *speakermode);
    // The output format that the unit would have for such an input.
    ZIRK_RESULT getOutputChannelFormat(uint32_t inmask, int inchannels, ZIRK_SPEAKERMODE inspeakermode,
                                       uint32_t *outmask, int *outchannels, ZIRK_SPEAKERMODE *outspeakermode);

    ZIRK_RESULT getInfo(char *name, uint32_t *version, int *channels, int *configwidth, int *configheight);
    ZIRK_RESULT getType(ZIRK_DSP_TYPE &type);
    ZIRK_RESULT getCPUUsage(uint32_t *exclusive, uint32_t *inclusive); // microseconds of the last block
    ZIRK_RESULT showConfigDialog(void *window, bool show);
    // Never null.
    const char *name() const;

    // --- Parameters. Any thread, without a lock.
    ZIRK_RESULT getNumParameters(int &count);
    ZIRK_RESULT getParameterInfo(int index, ZIRK_DSP_PARAMETER_DESC *&description);
    // Finds the first data parameter of that kind; -1 and ZIRK_ERR_BAD_ARGUMENT when there is none.
    ZIRK_RESULT getDataParameterIndex(int datatype, int *index);
    ZIRK_RESULT setParameterFloat(int index, float value);
    ZIRK_RESULT setParameterInt(int index, int value);
    ZIRK_RESULT setParameterBool(int index, bool value);
    // The index may have the bit kDataByReference set. The callback that returns the data to its owner gets the same
    // index, with this bit.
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
    ZIRK_RESULT addInputInternal(DSPI *input, DSPConnectionI **connection = nullptr,
                                 ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD,
                                 DSPConnectionI *reuse = nullptr);
    // Connects units in the tree of channels and groups. Such a branch moves along when its chain gets another head or
    // bottom unit; a host's connection stays between the two units that the host named. A unit runs on the clock of the
    // unit that its branch feeds, unless the branch is a send.
    ZIRK_RESULT addBranch(DSPI *input, DSPConnectionI **connection = nullptr,
                          ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD);
    // Connects a unit to one of the system's reverbs.
    ZIRK_RESULT addReverbSend(DSPI *input, DSPConnectionI **connection);
    // A null input disconnects the unit from everything. A null connection means the first one between the two units.
    ZIRK_RESULT disconnectFrom(DSPI *input, DSPConnectionI *connection = nullptr,
                               ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_MAX);
    ZIRK_RESULT disconnectFromInternal(DSPI *input, DSPConnectionI *connection, bool free,
                                       ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_MAX);
    ZIRK_RESULT disconnectAll(bool inputs, bool outputs) { return detach(inputs, outputs, true); }
    // Disconnects like disconnectAll(), but without a fade-out, for a sound that must stop on an exact sample.
    ZIRK_RESULT cutOff(bool inputs, bool outputs) { return detach(inputs, outputs, false); }
    ZIRK_RESULT disconnectAllInternal(bool inputs, bool outputs, bool fades);

    // Inserts `count` units, starting with `unit`, into the chain whose head is `this`, or moves them within it. The
    // head has index 0, and each next unit is the one at the first input branch. `oldIndex` is -1 for units that are
    // not in the chain yet.
    ZIRK_RESULT addInputChainAt(DSPI *unit, int oldIndex, int newIndex, int count = 1);
    ZIRK_RESULT addInputChainAtInternal(DSPI *unit, int oldIndex, int newIndex, int count);
    // Removes the units from `this` down to `bottom` from their chain, and connects their neighbours to close the gap.
    ZIRK_RESULT removeToInclusive(DSPI *bottom);
    ZIRK_RESULT removeToInclusiveInternal(DSPI *bottom);

    // Adds (`change` is 1) or removes (-1) the connection at one of its ends.
    void attachInput(DSPConnectionI *connection, int change);
    void attachOutput(DSPConnectionI *connection, int change);
    // Fades out what this unit last heard through the connection. Called when the connection is cut, or its source does
    // not run in this block.
    void fadeOutInput(DSPConnectionI &connection) { fadeOutInput(connection, mJob.mTick); }
    void fadeOutInput(DSPConnectionI &connection, uint32_t last);
    // Like fadeOutInput(), for a connection that is cut while its source may continue in another place of the graph.
    void fadeOutMovingInput(DSPConnectionI &connection);
    bool wasShutOff() const;

    // These wait until all queued changes of the graph have been applied.
    ZIRK_RESULT getNumInputs(int &count);
    ZIRK_RESULT getNumOutputs(int &count);
    ZIRK_RESULT getInput(int index, DSPI **input, DSPConnectionI **connection = nullptr, bool treeOnly = false);
    ZIRK_RESULT getOutput(int index, DSPI **output, DSPConnectionI **connection = nullptr, bool treeOnly = false);

    // The unit is heard from `start` to `end`, in clocks of the unit that it feeds; 0 for no limit.
    ZIRK_RESULT setDelay(uint64_t start, uint64_t end, bool stopAtEnd);
    ZIRK_RESULT setDelayInternal(uint64_t start, uint64_t end, bool stopAtEnd);
    ZIRK_RESULT getDelay(uint64_t *start, uint64_t *end, bool *stopAtEnd);

    // --- Metering.
    ZIRK_RESULT setMeteringEnabled(bool input, bool output);
    ZIRK_RESULT getMeteringEnabled(bool *input, bool *output);
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output);
    // The output levels themselves, not a copy; null when the output is not metered. The caller holds CRIT_METERING.
    const ZIRK_DSP_METERING_INFO *outputLevels() const;
    // Called by each update for each meter that is on. The caller holds CRIT_METERING.
    static void cacheAndResetMeteringInfo(DSPMeter &meter, uint32_t tick);

    // --- Running the graph, on the thread that mixes.
    // Lists the units that the head needs for this block, inputs first, and moves their clocks on.
    static void runJobList(DSPJobList &jobs, DSPI *head, uint32_t length, uint32_t tick);
    // Moves the clocks of the listed units on by one block.
    static void runClockList(DSPJobList &jobs, uint32_t length, uint32_t tick);
    // Call once the job list is ready, for each unit that has lost an input. If that unit does not run in this block,
    // it can't fade the input out: the first running unit above it does so instead.
    ZIRK_RESULT passSeamOn(uint32_t tick);
    // Runs the prepared jobs. `output` gets the head's output, converted to `channels` channels. `ended` is set when a
    // unit has reached the end of what it plays.
    static ZIRK_RESULT read(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, int channels,
                            uint32_t tick, DSPBufferHandle *output, bool *ended = nullptr);
    // Runs one unit for a block and mixes its output into the units that it feeds. For the head of the graph, `head`
    // gets the output, too; for all other units it is null. Fails only when the pool has no buffer left; `processed`
    // gets the result of the unit's own callback.
    ZIRK_RESULT runJob(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                       DSPBufferHandle *head, ZIRK_RESULT *processed);
    // Did the unit have an output in the last block in which it ran?
    bool hasSounded() const { return mLastOutput.mNumChannels && mLastOutput.mTick == mJob.mTick; }
    // Did the unit have such an output, and was its end audible? A host's unit may output silence all the time.
    bool isInSound() const { return hasSounded() && !mLastOutput.isSilent(); }
    // Does the unit run again in this block, after it stood still?
    bool resumes() const { return mJob.goesOn(); }
    // Did the unit run in the mixer's last block?
    bool hasJustRun() const { return mHasRun && uint32_t(mSystem->mMixerClock) - mJob.mTick <= 1; }
    // The caller holds the graph lock, which guards all buffers.
    void releaseBuffers();

    static ZIRK_RESULT interleave(const float *const *inbuffers, float *outbuffer, int channels, uint32_t length);
    // Different channel counts are mixed by the default matrix.
    static ZIRK_RESULT deinterleave(const float *inbuffer, float *const *outbuffers, int inchannels, int outchannels,
                                    uint32_t length);

    // Turns the levels of eight speakers into a matrix from `inchannels` to the speakers of a mode. `count` gets its
    // number of output channels, or 0 when the mode has no speakers.
    static ZIRK_RESULT calculateDefaultMixMatrix(ZIRK_SPEAKERMODE outmode, int inchannels, int channelorder,
                                                 float *matrix, int *count, float frontLeft, float frontRight,
                                                 float center, float lfe, float surroundLeft, float surroundRight,
                                                 float backLeft, float backRight);

    // --- For descriptions.
    // Calls the unit's event callback, if its mask has this event.
    ZIRK_RESULT callEvent(DSPEvent event, void *data1 = nullptr, void *data2 = nullptr);
    // Is this the fader of a channel or group, which never leaves its chain?
    bool isOwnersFader() const { return mDescription.mType == ZIRK_DSP_TYPE_FADER && mJob.is(DSP_SYSTEM_OWNED); }
    // Does the unit have no input, and create its signal itself?
    bool isGenerator() const { return mDescription.mDescription && mDescription.mDescription->numinputbuffers == 0; }
    // The `processquery` of most effects: they are silent one block after their input.
    static ZIRK_RESULT defaultProcessQuery(ZIRK_DSP_STATE *state, bool inputsidle, uint32_t length, uint32_t inmask,
                                           int inchannels, ZIRK_SPEAKERMODE speakermode);

    // Call before any change that decides which units the mixer runs, or when they run: it has the job list built
    // again.
    void markGraphChanged();

    DSPClock mJob;
    SystemCore *mSystem = nullptr;
    ZIRK_DSP_STATE mState = {};
    DSPRegistration mDescription = {};
    Relaxed<int> mChannels;                       // of input and output, as set by the host; 0 follows the input
    ZIRK_DSP_PROCESS_CALLBACK mProcess = nullptr; // null passes the input on
    void *mMemory = nullptr;                      // the block that holds the unit
    const uint64_t mSerial = ++gLastSerial;

    // During a block: the mixed inputs, then the output.
    DSPBufferHandle mOutputBuffer;
    DSPBufferHandle mSidechainBuffer;

    // A unit may feed several graphs: the mixer's, and those that resamplers run for units that a host plays. The first
    // graph that needs it in a mixer block runs the unit, the others get this copy of its output.
    struct
    {
        DSPBufferHandle mOutput;
        uint64_t mBlock = 0;                // mixer block in which the unit ran
        const DSPJobList *mTaker = nullptr; // the graph that last got the output
    } mForOtherGraphs;

    IntrusiveList<DSPConnectionI, OutputConnections> mOutputs;
    int mNumInputs = 0; // of any type
    int mNumOutputs = 0;
    int mNumSidechainInputs = 0;
    int mNumSidechainOutputs = 0;
    int mNumReverbOutputs = 0;
    Relaxed<bool> mIsHeardBeside; // it feeds a sidechain, or more than one unit; reverbs do not count

    uint32_t mIdleTail = 0; // frames that the unit still processes after its input went idle
    Relaxed<uint64_t> mPendingPosition;
    Relaxed<int> mLastOutputChannels; // 0 before the first output

    struct WetDry
    {
        float mPreWet = 1.0f;
        float mPostWet = 1.0f;
        float mDry = 0.0f;
        bool operator==(const WetDry &) const = default;
    };
    WetDry mWetDry;           // as set by the host
    WetDry mWetDryCurrent;    // at the start of the next block: on a ramp to mWetDry, or to the levels of a bypass
    uint32_t mWetDryRamp = 0; // frames left of that ramp
    bool mIsBypassed = false; // the mixer's copy of DSP_BYPASS; the fade to or from it may still run
    // The unit was inserted, or its bypass has ended, while a sound plays, and it has not processed a block since.
    bool mStartsMidSound = false;
    bool mHasRun = false;                      // since it was reset
    bool mHasSeam = false;                     // mSeam is to fade out in the next block
    bool mInputEndedSilent = false;            // a host's unit: its last input ended in silence
    uint32_t mSilence = 0;                     // frames of silence that the unit has output without an input
    uint32_t mInputTick = LastFrame::kLongAgo; // last block with an input
    WetDry mWetDryUser;                        // as the host last set it; guarded by the API lock

    Relaxed<uint32_t> mCPUExclusive; // microseconds of the unit's last block; only while profiling
    Relaxed<uint32_t> mCPUInclusive; // the same, for the unit and everything that feeds it
    uint32_t mCPUTick = 0;           // the block in which they were measured
    Relaxed<void *> mUserData;
    Relaxed<ZIRK_DSP_CALLBACK> mCallback;

    Relaxed<ChannelControlI *> mOwner; // the channel or group whose chain the unit is in; set under the API lock
    uint32_t mShownIn = 0;             // number of the last profiler snapshot that contains the unit; mixer only
    int mGainParameter = -1;           // index of the overall gain parameter, which counts for audibility; -1 for none

    // While the result lives, and memory tracking is on, this thread's allocations count as the unit's.
    std::optional<MemoryTracking::ThreadOwnerScope> chargeMemory() const
    {
        if (!MemoryTracking::isEnabled())
            return std::nullopt;
        return std::optional<MemoryTracking::ThreadOwnerScope>(std::in_place, mMemory ? mMemory : this);
    }

    // The number of frames at the start of this block in which a unit that resumes finishes its fade-outs and ramps,
    // unheard. Meters and analysers ignore them.
    uint32_t settlingFrames(uint32_t length) const;

protected:
    bool mBeginsAnew = false; // the next output does not continue the last one, so the two are crossfaded

    // Forgets the last output, so that the next sound starts without a crossfade from it.
    void forgetSound()
    {
        mLastOutput.mTick = LastFrame::kLongAgo;
        mHasSeam = mBeginsAnew = false;
    }

    // Sets the format of `out` to that of the bus that the unit's chain feeds.
    void askForBusFormat(ZIRK_DSP_BUFFER_ARRAY *out) const;
    int busChannels() const { return busFormat().channels; }
    // The speaker mode of a signal that has passed through a mix matrix. It is RAW if both the mixer and the bus that
    // the unit's chain feeds are raw, else DEFAULT: then the number of rows tells the mode.
    ZIRK_SPEAKERMODE modeBehindMatrix() const;
    bool feedsBus() const;

    // For units that only scale their input, and so answer a query with ZIRK_ERR_DSP_DONTPROCESS: the graph applies
    // these gains as it mixes the input into the next unit, which saves a buffer. Returns false if that is impossible,
    // so that the unit must process. One reason: meters of the output can only follow a steady gain.
    bool deferLevels(DSPConnectionI *levels, bool isSteady)
    {
        const bool possible = mNumOutputs == 1 && (isSteady || !mMeters.load(std::memory_order_relaxed)) &&
                              mWetDry == WetDry{} && mWetDryCurrent == WetDry{} && !mWetDryRamp;
        mDeferredLevels = possible ? levels : nullptr;
        return possible;
    }

private:
    struct ParameterData;
    struct Format
    {
        int channels = 0; // 0 for any
        ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
        bool operator==(const Format &) const = default;
    };

    bool inGraph() const { return !mJob.is(DSP_OUTSIDE_GRAPH); }
    // The last block before `tick` in which the unit ran: after a hold, that is the last one before the hold. If the
    // unit was reset, or does not run in `tick`, just the block before.
    uint32_t blockBefore(uint32_t tick) const { return mHasRun && mJob.mTick == tick ? mJob.mTickBefore : tick - 1; }
    // Wakes the resting voices among the inputs, so that the list holds all inputs, and returns it. For code that
    // changes the inputs.
    IntrusiveList<DSPConnectionI, InputConnections> &wakeInputs();

    // The host may set the mode while the mixer reads it.
    std::atomic_ref<ZIRK_SPEAKERMODE> speakerMode() const
    {
        return std::atomic_ref(const_cast<ZIRK_SPEAKERMODE &>(mState.speakermode));
    }

    // The format that the host has set. It may change at any time: code that needs it twice in a block keeps a copy.
    Format ownFormat() const { return {mChannels, speakerMode().load(std::memory_order_relaxed)}; }

    // Topology.
    ZIRK_RESULT connect(DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type, uint32_t flags);
    ZIRK_RESULT checkConnectable(const DSPI *input, const char *function) const;
    void remove(DSPConnectionI *connection, bool free);
    void cut(DSPConnectionI *connection);
    ZIRK_RESULT detach(bool inputs, bool outputs, bool fades);
    void removeConnections(bool inputs, bool outputs, bool fades);
    ZIRK_RESULT insertAbove(DSPI *unit, DSPI *bottom, DSPConnectionI *joint);
    ZIRK_RESULT insertBelow(DSPI *unit, DSPI *bottom, DSPConnectionI *joint);
    ZIRK_RESULT startInChain(const DSPI &head, DSPI &bottom, bool isNew);
    void takeOverClock(const DSPClock &clock, const DSPI &bottom);
    ZIRK_RESULT passInputsOn(DSPI *bottom);
    void passOutputsOn(DSPI *bottom);
    template <class Read> ZIRK_RESULT query(Read read);

    // Parameters.
    bool hasParameter(int index) const;
    ZIRK_RESULT findParameter(int index, ZIRK_DSP_PARAMETER_TYPE type, const ZIRK_DSP_PARAMETER_DESC **parameter) const;
    template <class Value, class Callback>
    ZIRK_RESULT writeValue(int index, ZIRK_DSP_PARAMETER_TYPE type, Callback ZIRK_DSP_DESCRIPTION::*callback,
                           Value value);
    template <class Get>
    ZIRK_RESULT readParameter(int index, ZIRK_DSP_PARAMETER_TYPE type, bool supported, char *valuestr, int valuestrlen,
                              Get get);
    template <class Value, class Callback>
    ZIRK_RESULT readValue(int index, ZIRK_DSP_PARAMETER_TYPE type, Callback ZIRK_DSP_DESCRIPTION::*callback,
                          Value *value, char *valuestr, int valuestrlen);
    ZIRK_RESULT returnToHost(ZIRK_DSP_DATA_PARAMETER_INFO info);
    ZIRK_RESULT returnParameterData();
    static ZIRK_RESULT processByRead(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                                     ZIRK_DSP_BUFFER_ARRAY *out, bool inputsidle, ZIRK_DSP_PROCESS_OPERATION operation);

    // Smooth changes of the graph: see dspi_seams.cpp.
    // How the unit's sound enters a connection at the start of a block.
    struct Entry
    {
        enum Kind : uint8_t
        {
            DIRECT,             // as it is: the connection carried it in the last block too, or it starts now
            CROSSFADE,          // it was heard elsewhere in the last block, and fades out there
            CROSSFADE_AND_RISE, // like CROSSFADE, but it was softer there: its level ramps up
            FADE_IN             // from silence, since it does not fade out anywhere else
        };
        bool isCrossfade() const { return kind == CROSSFADE || kind == CROSSFADE_AND_RISE; }
        void startRamp(DSPConnectionI &connection, uint32_t tick) const;

        Kind kind = DIRECT;
        float share = 1;    // CROSSFADE_AND_RISE: the level at which it was heard, relative to the level here
        uint32_t delay = 0; // FADE_IN: frames of silence before it
    };
    Entry entryInto(const DSPConnectionI &connection, uint32_t length, uint32_t tick) const;
    bool joins(const DSPConnectionI &connection, uint32_t tick) const;
    bool soundedBefore(uint32_t tick) const;
    bool hasFadedOutBefore(const DSPI &unit, uint32_t tick) const;
    bool followsReturn() const;
    bool isOnlyTail(uint32_t last) const;
    float levelAtTop(LastFrame frame) const;
    float shareBeforeMove(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const;
    bool wasSofterBeforeMove(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const
    {
        return shareBeforeMove(connection, source, tick) < 1;
    }

    bool hasSeam(uint32_t last) const { return mHasSeam && mSeam.mTick == last; }
    ZIRK_RESULT addToSeam(const LastFrame &frame, uint32_t last, float sign = 1);
    ZIRK_RESULT fadeInInput(const DSPConnectionI &connection, const DSPI &source, uint32_t tick, int channels = 0);
    ZIRK_RESULT fadeOutMissingInputs(uint32_t tick);
    ZIRK_RESULT cancelFadeOut(const DSPConnectionI &connection, uint32_t tick);
    ZIRK_RESULT fadeOutSeam(uint32_t length, uint32_t tick);
    ZIRK_RESULT widenForSeam(int channels, uint32_t length, uint32_t tick);
    ZIRK_RESULT endOnSample(uint32_t tick);
    ZIRK_RESULT resetMidSound();
    void forgetChain();
    ZIRK_RESULT inheritLastOutput(uint32_t last);

    // Smooth changes where a sound continues with another number of channels.
    bool changesLayout(int channels, uint32_t tick) const;
    bool continuesInOtherChannels(uint32_t tick) const;
    ZIRK_RESULT blendLayouts(DSPBufferHandle &buffer, int from, int to, uint32_t length) const;
    ZIRK_RESULT crossfadeLayouts(const DSPConnectionI &connection, const DSPBufferHandle &output, int channelsBefore,
                                 uint32_t length);
    ZIRK_RESULT crossfadeOutput(uint32_t length, uint32_t tick, LastFrame *listSeam);

    // Clocks.
    static void runClock(DSPClock &unit, DSPClock &parent, DSPJobList &jobs);
    void runClockEvent();
    void reportFailure(ZIRK_RESULT result, const char *function);
    // The frames of a block in which the unit has an output: a source has none outside its delay.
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
    Format formatAround() const;
    Format fixedFormat() const;
    Format busFormat() const;
    Format inputFormat(int inputs, ZIRK_SPEAKERMODE speakermode, Format incoming) const;
    Format formatBehind(const DSPConnectionI &connection, const DSPBufferHandle &output,
                        ZIRK_SPEAKERMODE speakermode) const;
    ZIRK_RESULT queryOutput(Format input, uint32_t length, bool inputsIdle, bool isBypassed, Format *output);

    // Bypass, wet and dry.
    void followBypass();
    void startMidSound();
    // Does the unit start in mid-sound, with another number of channels than the last output that it has inherited?
    bool startsInOtherChannels(int channels) const
    {
        return mStartsMidSound && mLastOutput.mNumChannels && channels && mLastOutput.mNumChannels != channels;
    }
    // Does the unit pass its input on unchanged?
    bool passesOn() const
    {
        return (!mProcess || mIsBypassed) && !mWetDryRamp && (mIsBypassed || mWetDryCurrent == WetDry{});
    }
    WetDry levelsToReach() const;
    void settleLevels();
    struct LevelRamp;
    LevelRamp moveLevels(uint32_t frames);

    // A block of the unit, in the order of its steps.
    ZIRK_RESULT runUnit(uint32_t length, uint32_t tick, ZIRK_RESULT *processed);
    ZIRK_RESULT followChanges(uint32_t length, uint32_t tick);
    ZIRK_RESULT process(uint32_t length, uint32_t tick, Format format, ZIRK_RESULT *processed);
    ZIRK_RESULT prepareSidechain(int channels, uint32_t length, uint32_t tick);
    ZIRK_RESULT followInputLayout(int channels, Format format, uint32_t length, uint32_t tick, int *channelsBefore);
    ZIRK_RESULT perform(uint32_t frames, uint32_t tick, int inputChannels, Format format, bool isNeeded,
                        DSPBufferHandle *output, ZIRK_RESULT *processed);
    ZIRK_RESULT followOutputLayout(int channelsBefore, uint32_t length, DSPBufferHandle *output);
    void finishWetSound(const LevelRamp &levels, Window window, DSPBufferHandle &output);
    ZIRK_RESULT mixDry(const DSPBufferHandle &input, const LevelRamp &levels, uint32_t frames, DSPBufferHandle *output);
    void dropLongSilence(uint32_t length, bool inputsIdle);
    ZIRK_RESULT passThrough(uint32_t length, bool silent, bool *isSame); // instead of process
    ZIRK_RESULT clearOutsideWindow(uint32_t length);

    // The last step: mixes the output into the units that this one feeds.
    ZIRK_RESULT push(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                     DSPBufferHandle *head);
    ZIRK_RESULT applyDeferredLevels(DSPConnectionI &levels, uint32_t length, uint32_t tick);
    bool addsToMix(const DSPConnectionI &levels, uint32_t tick) const;
    ZIRK_RESULT addToMix(DSPConnectionI &levels, uint32_t length, uint32_t tick);
    void keepForOtherGraphs(const DSPI &unit, const DSPBufferHandle &output);
    ZIRK_RESULT mixThrough(DSPConnectionI &connection, const DSPBufferHandle &output, uint32_t length,
                           ZIRK_SPEAKERMODE speakermode);
    enum class MixMode : uint8_t;
    ZIRK_RESULT prepareInput(const DSPConnectionI &connection, const DSPBufferHandle &output,
                             ZIRK_SPEAKERMODE speakermode, bool isWholeBlock, DSPBufferHandle *input, MixMode *mode);

    // Metering.
    void measure(uint32_t frames, BlockLevels *levels) const;
    void meterInput(uint32_t frames, int meters, BlockLevels *input);
    void meterOutput(uint32_t frames, int meters, const BlockLevels &input, bool isSame);
    void resetMetering();

    std::atomic<ParameterData *> mParameterDataList = nullptr; // data of the host, returned at the release
    enum : uint8_t
    {
        METERS_INPUT = 1,
        METERS_OUTPUT = 2
    };
    static constexpr uint8_t kMostSilentBlocks = 4;
    // For a bus: the format of the nearest 3D group that contains it, as of the last change of the graph. 0 channels if
    // there is none.
    Format mFormatAround;
    uint8_t mSilentBlocks = 0;                 // in a row, while the unit is metered; mixer only
    std::atomic<uint8_t> mMeters = 0;          // METERS_* bits of the meters that are on; written under CRIT_METERING
    DSPMeteringContext *mMetering = nullptr;   // guarded by CRIT_METERING
    DSPConnectionI *mDeferredLevels = nullptr; // the gains that deferLevels() has left to push(); null for none
    ZIRK_RESULT mLoggedFailure = ZIRK_OK;      // the last one of a callback, so that it is logged once; mixer only
    float mLevelBeforeMove = 0;   // how loud the unit was at the top of the tree when a connection from it was cut
    uint32_t mTickBeforeMove = 0; // the last block in which it was heard through that connection

public:
    // These stand last in the object, since most blocks read little of them.
    LastFrame mLastOutput; // at the end of the unit's last block with an output
    // The step that the unit's next input would start with: see dspi_seams.cpp.
    LastFrame mSeam;
};
