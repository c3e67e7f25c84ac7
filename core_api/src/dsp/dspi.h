// A unit: one node of the graph that makes the sound. Its inputs write into its buffer, the unit turns that into its
// output and pushes it on to whatever it feeds. What a unit does comes from a description, the same for built-in units
// and for plugins; a built-in unit derives from DSPI to keep its state.
//
// While a unit is in the running graph, host threads change only the copies that getters answer from (mWetDryUser and
// the like) and post a command; the mixer applies it before its next block. Outside, changes apply at once.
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

struct LeftBySound;       // units that have lost an input since the last block
struct InputConnections;  // a unit's inputs
struct OutputConnections; // a unit's outputs

// Bits of DSPClock::mFlags.
enum DSPFlag : uint32_t
{
    DSP_BYPASS = 0x1,               // passes its input on
    DSP_OWNS_DESCRIPTION = 0x2,     // the description is a copy that goes with the unit
    DSP_FROM_PLUGIN = 0x4,          // the plugin's entry counts its living units
    DSP_READS_SIDECHAIN = 0x8,      // has a parameter for it
    DSP_SYSTEM_OWNED = 0x20,        // the host may not release it
    DSP_IN_CHAIN = 0x40,            // of a channel or group, which must let it go first
    DSP_ACTIVE_USER = 0x80,         // as last asked for
    DSP_OUTSIDE_GRAPH = 0x100,      // in no running graph: changes apply at once
    DSP_OWNER_FREES = 0x200,        // its memory belongs to a pool or port
    DSP_RELEASING = 0x400,          // gone for the host
    DSP_POSITION_QUEUED = 0x800,    // getPosition answers with the position to come
    DSP_DISCONNECT_QUEUED = 0x1000, // a connection is about to go
    DSP_REPLACE_QUEUED = 0x2000,    // this source unit is about to take another's place
    DSP_ACTIVE = 0x4000,            // the mixer runs active units alone
    DSP_IDLE = 0x8000,              // had no output in the last block
    DSP_FROM_HOST = 0x10000,        // the host made it, and may release it
    DSP_READS_INPUT = 0x20000,      // waits for a unit that it runs itself
    DSP_BUS = 0x40000,              // first of a group's chain: works in the system's speakers, whatever feeds it
    DSP_IN_TREE = 0x80000,          // feeds another unit by a branch
    DSP_FOLLOWED = 0x100000,        // somebody goes by its level or spectrum
    DSP_KEEPS_TIME = 0x200000       // counts from its planned start, also where that lies between two samples
};

// Types that no host can ask for, beside those of ZIRK_DSP_TYPE.
enum InternalDSPType : int32_t
{
    DSP_TYPE_WAVETABLE = 1000,
    DSP_TYPE_RESAMPLER = 1001,
    DSP_TYPE_EMULATED = 1002,
    DSP_TYPE_CODEC = 1010
};

// When a unit's event callback is called, as far as its mask asks for it.
enum DSPEvent : uint32_t
{
    DSP_EVENT_CLOCK = 1,           // before each block: the unit may look at its window
    DSP_EVENT_COMMAND = 2,         // one of its own commands: data1 is the command
    DSP_EVENT_DIALOG = 8,          // data1 is the window, data2 whether to show it
    DSP_EVENT_DISCONNECTED = 16,   // all its inputs or outputs have gone
    DSP_EVENT_CONFIG_SIZE = 32,    // data1 and data2 point to the dialog's width and height, two ints
    DSP_EVENT_PARAMETERS = 64,     // each update while the unit is on the list of pending parameters
    DSP_EVENT_MIXER_RELEASE = 128, // the mixer has let go of the unit
    DSP_EVENT_LEVEL = 256          // data1 is a float: the level of all that lies behind the unit
};
using DSPEventCallback = ZIRK_RESULT (*)(ZIRK_DSP_STATE *state, uint32_t event, void *data1, void *data2);

// What a unit is made from. Built-in units have one each, plugins may bring one; every unit keeps a copy.
struct DSPRegistration
{
    const ZIRK_DSP_DESCRIPTION *mDescription;
    const char *mName;     // null: the description's
    int32_t mInstanceSize; // bytes of the unit's object
    uint32_t mHandle;      // of the plugin
    int32_t mType;         // ZIRK_DSP_TYPE, 0 for plugins
    const void *mSetup;    // DSPResamplerSetup of a resampler
    void *mLibrary;
    uint16_t mChannels;  // that the unit starts with; 0 follows the signal
    uint16_t mEventMask; // DSPEvent
    DSPEventCallback mEvent;

    // The record of a plugin library ends here. Makes the unit's object in mInstanceSize bytes; null for a plain DSPI.
    DSPI *(*mConstruct)(void *memory);
};
// Of a unit's `sdkversion`: older plugins know the host's own axes.
constexpr uint32_t kFirstLeftHandedVersion = 109;
static_assert(offsetof(DSPRegistration, mSetup) == 32 && offsetof(DSPRegistration, mChannels) == 48 &&
              offsetof(DSPRegistration, mEvent) == 56 && offsetof(DSPRegistration, mConstruct) == 64);

// When a unit is heard. Clocks count samples of the unit's own time, with 20 fractional bits.
//
// Fields without a remark belong to the mixer, or to the caller while the unit is outside the graph.
struct DSPClock
{
    static constexpr int kFraction = 20;                // bits
    static constexpr uint32_t kUnity = 1u << kFraction; // one sample

    bool is(uint32_t flags) const { return mFlags.load(std::memory_order_relaxed) & flags; }
    // Both threads change flags, each its own; nothing is written when nothing changes. Who reads a change with acquire
    // sees all that was done before it.
    void set(uint32_t flags, bool on = true)
    {
        const uint32_t now = mFlags.load(std::memory_order_relaxed);
        if (on && ~now & flags)
            mFlags.fetch_or(flags, std::memory_order_release);
        else if (!on && now & flags)
            mFlags.fetch_and(~flags, std::memory_order_release);
    }

    Relaxed<uint64_t> mClock;     // at the start of the current block; any thread may read it
    Relaxed<uint64_t> mClockNext; // at its end, the same
    Relaxed<DSPClock *> mParent;  // of the unit through which this one was last reached; any thread may read it
    uint64_t mDelayStart = 0;     // silent before this clock of the parent; 0 for none
    uint64_t mDelayEnd = 0;       // and after this one
    uint32_t mRate = kUnity;      // pitch
    Relaxed<uint32_t> mClockIncrement = kUnity; // for each sample of output; any thread may read it
    // Of the clock on which it ends in this block, or at the latest one of its samples behind it; else 0.
    uint32_t mLastIncrement = 0;
    uint32_t mBlockOffset = 0; // the window of the current block in which the unit is heard
    uint32_t mBlockLength = 0;
    Relaxed<uint32_t> mTick; // the mixer block that reached the unit last
    // The one before that, as the unit remembers it. A group that is held stands still with all below it, effects as
    // well, and so does what feeds a unit whose pitch is 0: it goes on as if nothing had been between. Until then this
    // is mTick itself.
    uint32_t mTickBefore = UINT32_MAX;
    std::atomic<uint32_t> mFlags = 0; // DSPFlag; any thread
    // So far it is at its first sample, where it has begun between that and the one before.
    uint32_t mLate = 0;
    bool mStopAtEnd = false; // the end of the delay ends the unit
    bool mEnded = false;

    bool mIsHeld = false;       // the head of a group
    bool mMayMissInput = false; // one that was heard in the last block, or would join, may not run in this one
    bool mLeads = false;        // it was the first of its chain when the mixer came by last

    // While a job list is built: which one took the unit in, or reached it through a send, and the way of the walk.
    uint32_t mListedBy = 0;
    uint32_t mSentBy = 0;
    bool mBySend = false;
    DSPClock *mWalkedFrom = nullptr;
    DSPConnectionI *mNextInput = nullptr;

    void standStill() { mTickBefore = mTick; }
    bool standsStill() const { return mTickBefore == mTick; }
    // In this block, after a standstill.
    bool goesOn() const { return mTickBefore + 1 != mTick; }
    void reach(uint32_t tick, bool goesOn)
    {
        mTickBefore = goesOn ? uint32_t(mTick) : tick - 1;
        mTick = tick;
    }
    // How fast time runs in a unit of that pitch below this one.
    uint32_t incrementBelow(uint32_t rate) const
    {
        return uint32_t(std::min<uint64_t>(uint64_t(rate) * mClockIncrement >> 20, UINT32_MAX));
    }

    DSPI *mUnit = nullptr;
    IntrusiveList<DSPConnectionI, InputConnections> mInputs;
    // Those of resting branches, which the mixer need not look at, and the source of the one that this unit is in.
    IntrusiveList<DSPConnectionI, InputConnections> mRestingInputs;
    std::atomic<DSPEmulated *> mRestsWith = nullptr; // any thread may read it

    // As last asked for: API lock.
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

    // The unit behind a plugin callback's state.
    static DSPI *from(const ZIRK_DSP_STATE *state) { return static_cast<DSPI *>(state->instance); }
    static ZIRK_RESULT validate(const void *handle, DSPI **unit, SystemLockScope *scope);

    // The creator sets the system, then calls this.
    ZIRK_RESULT init(const DSPRegistration *registration);
    virtual ZIRK_RESULT release();
    void giveToHost();
    // A host can reach the engine's own units through the graph.
    ZIRK_RESULT releaseByHost();
    // Frees the unit: nothing refers to it any more.
    ZIRK_RESULT releaseInternal();

    // Seeking, in frames as 32.32 fixed point. A plugin's callback gets whole frames.
    virtual ZIRK_RESULT setPositionInternal(uint64_t position);
    virtual ZIRK_RESULT getPositionInternal(uint64_t *position);
    ZIRK_RESULT setPosition(uint64_t position);
    ZIRK_RESULT getPosition(uint64_t *position);

    // Between two sounds: nothing of the last one goes on.
    ZIRK_RESULT reset();
    // Perhaps in the midst of one, which fades over to what a new unit makes of it.
    ZIRK_RESULT resetByHost();
    ZIRK_RESULT resetInternal(bool byHost = false);
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT setActiveInternal(bool active);
    // The head of a group: softly, where setActive cuts.
    ZIRK_RESULT hold(bool held);
    void holdInternal(bool held);
    ZIRK_RESULT setBypass(bool bypass);
    template <DSPFlag flag> ZIRK_RESULT getFlag(bool &isSet)
    {
        isSet = mJob.is(flag);
        return ZIRK_OK;
    }
    // Does the signal matter to anybody but the next unit of its chain?
    bool hasListeners() const { return mIsHeardBeside || mJob.is(DSP_FOLLOWED); }
    void setFollowed(bool followed);
    // How loud the signal enters the unit, leaves it, and passes it by.
    ZIRK_RESULT setWetDryMix(float prewet, float postwet, float dry);
    void setWetDryMixInternal(float prewet, float postwet, float dry);
    ZIRK_RESULT getWetDryMix(float *prewet, float *postwet, float *dry);
    // The speed of the unit's clock and of all that feeds it.
    ZIRK_RESULT setPitch(float pitch, bool queued = true);

    // 0 channels: what comes in. A mask is ignored.
    ZIRK_RESULT setChannelFormat(uint32_t channelmask, int numchannels, ZIRK_SPEAKERMODE speakermode);
    ZIRK_RESULT getChannelFormat(uint32_t *channelmask, int *numchannels, ZIRK_SPEAKERMODE *speakermode);
    // What the unit would make of such an input.
    ZIRK_RESULT getOutputChannelFormat(uint32_t inmask, int inchannels, ZIRK_SPEAKERMODE inspeakermode,
                                       uint32_t *outmask, int *outchannels, ZIRK_SPEAKERMODE *outspeakermode);

    ZIRK_RESULT getInfo(char *name, uint32_t *version, int *channels, int *configwidth, int *configheight);
    ZIRK_RESULT getType(ZIRK_DSP_TYPE &type);
    ZIRK_RESULT getCPUUsage(uint32_t *exclusive, uint32_t *inclusive); // microseconds of the last block
    ZIRK_RESULT showConfigDialog(void *window, bool show);
    // Never null.
    const char *name() const;

    // --- Parameters: no lock, any thread.
    ZIRK_RESULT getNumParameters(int &count);
    ZIRK_RESULT getParameterInfo(int index, ZIRK_DSP_PARAMETER_DESC *&description);
    // The first data parameter of that kind; -1 and ZIRK_ERR_BAD_ARGUMENT when there is none.
    ZIRK_RESULT getDataParameterIndex(int datatype, int *index);
    ZIRK_RESULT setParameterFloat(int index, float value);
    ZIRK_RESULT setParameterInt(int index, int value);
    ZIRK_RESULT setParameterBool(int index, bool value);
    // An index may carry kDataByReference: the callback that hands the data back gets it as it was given.
    static constexpr int kDataByReference = INT32_MIN; // the top bit
    ZIRK_RESULT setParameterData(int index, void *data, uint32_t length);
    ZIRK_RESULT getParameterFloat(int index, float *value, char *valuestr = nullptr, int valuestrlen = 0);
    ZIRK_RESULT getParameterInt(int index, int *value, char *valuestr = nullptr, int valuestrlen = 0);
    ZIRK_RESULT getParameterBool(int index, bool *value, char *valuestr = nullptr, int valuestrlen = 0);
    ZIRK_RESULT getParameterData(int index, void **data, uint32_t *length = nullptr, char *valuestr = nullptr,
                                 int valuestrlen = 0);

    // --- The graph. `this` is the unit that is fed.
    ZIRK_RESULT addInput(DSPI *input, DSPConnectionI **connection = nullptr,
                         ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD);
    ZIRK_RESULT addInputInternal(DSPI *input, DSPConnectionI **connection = nullptr,
                                 ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD,
                                 DSPConnectionI *reuse = nullptr);
    // The same for the tree of channels and groups. Where a chain gets another end, its branches move there;
    // connections of hosts stay between the two units that they named. Who has a branch, but for a send, is on the time
    // of that one.
    ZIRK_RESULT addBranch(DSPI *input, DSPConnectionI **connection = nullptr,
                          ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD);
    // To a reverb of the system.
    ZIRK_RESULT addReverbSend(DSPI *input, DSPConnectionI **connection);
    // Null for the input means everything that the unit is connected to; null for the connection the first that fits.
    ZIRK_RESULT disconnectFrom(DSPI *input, DSPConnectionI *connection = nullptr,
                               ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_MAX);
    ZIRK_RESULT disconnectFromInternal(DSPI *input, DSPConnectionI *connection, bool free,
                                       ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_MAX);
    ZIRK_RESULT disconnectAll(bool inputs, bool outputs) { return detach(inputs, outputs, true); }
    // For a sound that stops on the sample: nothing of it fades out.
    ZIRK_RESULT cutOff(bool inputs, bool outputs) { return detach(inputs, outputs, false); }
    ZIRK_RESULT disconnectAllInternal(bool inputs, bool outputs, bool fades);

    // Chains: each unit's first branch is the next unit. `this` is the head, index 0. Inserts the part that
    // starts at `unit` and is `count` units long, or moves it from `oldIndex`, which is -1 for one that is not in yet.
    ZIRK_RESULT addInputChainAt(DSPI *unit, int oldIndex, int newIndex, int count = 1);
    ZIRK_RESULT addInputChainAtInternal(DSPI *unit, int oldIndex, int newIndex, int count);
    // Takes the part from `this` down to `bottom` out and closes the gap in the tree.
    ZIRK_RESULT removeToInclusive(DSPI *bottom);
    ZIRK_RESULT removeToInclusiveInternal(DSPI *bottom);

    // One end of a connection: `change` is 1 to take it on, -1 to let it go.
    void attachInput(DSPConnectionI *connection, int change);
    void attachOutput(DSPConnectionI *connection, int change);
    // Before it lets go, or without it in a block: what this unit heard last through the connection fades out.
    void leaveLastFrame(DSPConnectionI &connection) { leaveLastFrame(connection, mJob.mTick); }
    void leaveLastFrame(DSPConnectionI &connection, uint32_t last);
    void loseSound(DSPConnectionI &connection);
    bool wasShutOff() const;

    // Queued changes take effect first.
    ZIRK_RESULT getNumInputs(int &count);
    ZIRK_RESULT getNumOutputs(int &count);
    ZIRK_RESULT getInput(int index, DSPI **input, DSPConnectionI **connection = nullptr, bool treeOnly = false);
    ZIRK_RESULT getOutput(int index, DSPI **output, DSPConnectionI **connection = nullptr, bool treeOnly = false);

    // The unit is heard from clock `start` to clock `end` of what it feeds; 0 for no limit.
    ZIRK_RESULT setDelay(uint64_t start, uint64_t end, bool stopAtEnd);
    ZIRK_RESULT setDelayInternal(uint64_t start, uint64_t end, bool stopAtEnd);
    ZIRK_RESULT getDelay(uint64_t *start, uint64_t *end, bool *stopAtEnd);

    // --- Metering.
    ZIRK_RESULT setMeteringEnabled(bool input, bool output);
    ZIRK_RESULT getMeteringEnabled(bool *input, bool *output);
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output);
    // The output's, without a copy; null when it is not metered. The caller holds CRIT_METERING.
    const ZIRK_DSP_METERING_INFO *outputLevels() const;
    // What the update pass does with each meter that is on. The caller holds CRIT_METERING.
    static void cacheAndResetMeteringInfo(DSPMeter &meter, uint32_t tick);

    // --- Running the graph, on the thread that mixes.
    // Finds out which units the head needs for this block, and in which order.
    static void runJobList(DSPJobList &jobs, DSPI *head, uint32_t length, uint32_t tick);
    // The same units as before, one block on.
    static void runClockList(DSPJobList &jobs, uint32_t length, uint32_t tick);
    // Once the list is built: a unit that has lost an input and does not run in this block.
    ZIRK_RESULT passSeamOn(uint32_t tick);
    // Runs the prepared jobs; `output` gets what the head made, in the channels that are asked for. `ended` is set when
    // a unit has come to the end of what it plays.
    static ZIRK_RESULT read(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, int channels,
                            uint32_t tick, DSPBufferHandle *output, bool *ended = nullptr);
    // One unit's block: takes what its inputs wrote and pushes its output on, that of the head into `head`. Fails when
    // there is no buffer to be had; `processed` gets the answer of the unit's own callback.
    ZIRK_RESULT runJob(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                       DSPBufferHandle *head, ZIRK_RESULT *processed);
    // Did it give any sound in the last block in which it ran?
    bool hasSounded() const { return mGave.mNumChannels && mGave.mTick == mJob.mTick; }
    // Is there a sound that can go on? Units of hosts may give silence all the time.
    bool isInSound() const { return hasSounded() && !mGave.isSilent(); }
    // Did it run in the mixer's last block, and with sound?
    bool hasJustRun() const { return mHasRun && uint32_t(mSystem->mMixerClock) - mJob.mTick <= 1; }
    // Only who holds the graph, which owns all buffers.
    void releaseBuffers();

    static ZIRK_RESULT interleave(const float *const *inbuffers, float *outbuffer, int channels, uint32_t length);
    // Different channel counts go through the default matrix.
    static ZIRK_RESULT deinterleave(const float *inbuffer, float *const *outbuffers, int inchannels, int outchannels,
                                    uint32_t length);

    // Eight speaker levels as the matrix from `inchannels` to the speakers of a mode; `count` 0 when there is none.
    static ZIRK_RESULT calculateDefaultMixMatrix(ZIRK_SPEAKERMODE outmode, int inchannels, int channelorder,
                                                 float *matrix, int *count, float frontLeft, float frontRight,
                                                 float center, float lfe, float surroundLeft, float surroundRight,
                                                 float backLeft, float backRight);

    // --- For descriptions.
    // Tells the unit, when it asked for this event.
    ZIRK_RESULT callEvent(DSPEvent event, void *data1 = nullptr, void *data2 = nullptr);
    // That of a channel or group, in whose chain it always is.
    bool isOwnersFader() const { return mDescription.mType == ZIRK_DSP_TYPE_FADER && mJob.is(DSP_SYSTEM_OWNED); }
    // Has no input, but makes its signal itself.
    bool isGenerator() const { return mDescription.mDescription && mDescription.mDescription->numinputbuffers == 0; }
    // An effect goes silent one block after its input: the `processquery` of most of them.
    static ZIRK_RESULT defaultProcessQuery(ZIRK_DSP_STATE *state, bool inputsidle, uint32_t length, uint32_t inmask,
                                           int inchannels, ZIRK_SPEAKERMODE speakermode);

    // Before a change of what the mixer runs, or when.
    void markGraphChanged();

    DSPClock mJob;
    SystemCore *mSystem = nullptr;
    ZIRK_DSP_STATE mState = {};
    DSPRegistration mDescription = {};
    Relaxed<int> mChannels;                       // of input and output as set by the host; 0 follows the signal
    ZIRK_DSP_PROCESS_CALLBACK mProcess = nullptr; // null passes the input on
    void *mMemory = nullptr;                      // the block that holds the unit
    const uint64_t mBirth = ++gBirths;

    // During a block: what the inputs wrote, then the output.
    DSPBufferHandle mOutputBuffer;
    DSPBufferHandle mSidechainBuffer;

    // A unit may feed others in several graphs: the mixer's, and those of units that a host plays. The first one to ask
    // in a mixer block runs it, the others get the same.
    struct
    {
        DSPBufferHandle mOutput;
        uint64_t mBlock = 0; // of the mixer
        const DSPJobList *mTaker = nullptr;
    } mForOthers;

    IntrusiveList<DSPConnectionI, OutputConnections> mOutputs;
    int mNumInputs = 0; // of any type
    int mNumOutputs = 0;
    int mNumSidechainInputs = 0;
    int mNumSidechainOutputs = 0;
    int mNumReverbOutputs = 0;
    Relaxed<bool> mIsHeardBeside; // its output goes elsewhere, too: into a side chain or a send

    uint32_t mIdleTail = 0; // samples to process after the input went idle
    Relaxed<uint64_t> mPendingPosition;
    Relaxed<int> mLastOutputChannels; // 0 before the first output

    struct WetDry
    {
        float mPreWet = 1.0f;
        float mPostWet = 1.0f;
        float mDry = 0.0f;
        bool operator==(const WetDry &) const = default;
    };
    WetDry mWetDry;           // as the host wants it
    WetDry mWetDryCurrent;    // where the next block starts
    uint32_t mWetDryRamp = 0; // samples left on the way
    bool mIsBypassed = false; // or fades there: the mixer's copy of DSP_BYPASS
    bool mIsEntered = false;  // by sound that has played before, in this block
    bool mHasRun = false;     // since it was reset
    bool mHasSeam = false;
    bool mGotSilence = false;                // a unit of the host, at the end of its last block
    uint32_t mSilence = 0;                   // samples that it has made out of nothing
    uint32_t mGotTick = LastFrame::kLongAgo; // its last block with an input
    WetDry mWetDryUser;                      // as last asked for: API lock

    Relaxed<uint32_t> mCPUExclusive; // microseconds, when profiling
    Relaxed<uint32_t> mCPUInclusive;
    uint32_t mCPUTick = 0; // of the block that they tell of
    Relaxed<void *> mUserData;
    Relaxed<ZIRK_DSP_CALLBACK> mCallback;

    Relaxed<ChannelControlI *> mOwner; // the channel or group whose chain the unit is in; set with the API lock
    uint32_t mShownIn = 0;             // the last picture of the graph for tools that has it: the mixer
    int mGainParameter = -1;           // the unit's overall gain, which counts for audibility

    // Charges what the unit allocates to its own memory, while the result lives and tracking is on.
    std::optional<MemoryTracking::ThreadOwnerScope> chargeMemory() const
    {
        if (!MemoryTracking::isEnabled())
            return std::nullopt;
        return std::optional<MemoryTracking::ThreadOwnerScope>(std::in_place, mMemory ? mMemory : this);
    }

    // Nobody hears the unit for so long at the beginning of this block, since it stood still before.
    uint32_t settlingFrames(uint32_t length) const;

protected:
    bool mBeginsAnew = false; // what it gives next is no sequel of what it gave: that fades out beside it

    // What comes next begins, and nothing fades out before it.
    void forgetSound()
    {
        mGave.mTick = LastFrame::kLongAgo;
        mHasSeam = mBeginsAnew = false;
    }

    // The channels in which the bus that the unit's chain feeds mixes.
    void askForBusFormat(ZIRK_DSP_BUFFER_ARRAY *out) const;
    int busChannels() const { return busFormat().channels; }
    // The layout of what comes out of a matrix: its number of rows says it, but on the way to raw speakers no channel
    // has a meaning.
    ZIRK_SPEAKERMODE modeBehindMatrix() const;
    bool feedsBus() const;

    // For a query that answers ZIRK_ERR_DSP_DONTPROCESS: the graph mixes the unit's input through these levels on its
    // way to the next unit, which spares a buffer. False when the unit must process after all: meters of the output
    // can only follow a gain that is steady.
    bool leaveLevels(DSPConnectionI *levels, bool isSteady)
    {
        const bool possible = mNumOutputs == 1 && (isSteady || !mMeters.load(std::memory_order_relaxed)) &&
                              mWetDry == WetDry{} && mWetDryCurrent == WetDry{} && !mWetDryRamp;
        mLevels = possible ? levels : nullptr;
        return possible;
    }

private:
    struct ParameterData;
    struct Format
    {
        int channels = 0; // 0: whatever comes
        ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
        bool operator==(const Format &) const = default;
    };

    bool inGraph() const { return !mJob.is(DSP_OUTSIDE_GRAPH); }
    // The block before this one, as the unit remembers it if it runs in this one; a reset forgets a standstill.
    uint32_t blockBefore(uint32_t tick) const { return mHasRun && mJob.mTick == tick ? mJob.mTickBefore : tick - 1; }
    // For who changes them: none rests.
    IntrusiveList<DSPConnectionI, InputConnections> &wakeInputs();

    // The host may change the mode while the mixer reads it.
    std::atomic_ref<ZIRK_SPEAKERMODE> speakerMode() const
    {
        return std::atomic_ref(const_cast<ZIRK_SPEAKERMODE &>(mState.speakermode));
    }

    // As set by the host, who may change it at any time: a block that needs it twice keeps it.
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
    ZIRK_RESULT enterChain(const DSPI &head, DSPI &bottom, bool isNew);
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

    ZIRK_RESULT beginAnew();
    void forgetChain();

    // The seam: see dspi_seams.cpp.
    bool hasSeam(uint32_t last) const { return mHasSeam && mSeam.mTick == last; }
    ZIRK_RESULT addToSeam(const LastFrame &frame, uint32_t last, float sign = 1);
    ZIRK_RESULT fadeOutSeam(uint32_t length, uint32_t tick);
    float levelAtTop(LastFrame frame) const;
    // How the unit's sound enters a connection at the start of a block.
    struct Entry
    {
        enum Kind : uint8_t
        {
            DIRECT,             // as it is: the connection carried it in the last block too, or it starts now
            CROSSFADE,          // it was heard elsewhere in the last block, and fades out there
            CROSSFADE_AND_RISE, // the same, but it was softer there: its level ramps up
            FADE_IN             // from silence, since it fades out nowhere
        };
        bool isCrossfade() const { return kind == CROSSFADE || kind == CROSSFADE_AND_RISE; }

        Kind kind = DIRECT;
        float share = 1;    // CROSSFADE_AND_RISE: the level at which it was heard, relative to the one here
        uint32_t delay = 0; // FADE_IN: frames of silence before it
    };
    Entry entryInto(const DSPConnectionI &connection, uint32_t length, uint32_t tick) const;
    void beginBlock(DSPConnectionI &connection, const Entry &entry, uint32_t tick) const;
    ZIRK_RESULT crossfadeLayouts(const DSPConnectionI &connection, const DSPBufferHandle &output, int channelsBefore,
                                 uint32_t length);
    ZIRK_RESULT endOnSample(uint32_t tick);
    bool soundedBefore(uint32_t tick) const;
    bool joins(const DSPConnectionI &connection, uint32_t tick) const;
    bool hasFadedWithout(const DSPI &unit, uint32_t tick) const;
    ZIRK_RESULT takeOff(const DSPConnectionI &connection, const DSPI &source, uint32_t tick, int channels = 0);
    float shareBefore(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const;
    bool wasSofter(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const
    {
        return shareBefore(connection, source, tick) < 1;
    }
    ZIRK_RESULT takeOffStopped(const DSPConnectionI &connection, uint32_t tick);
    ZIRK_RESULT takeUpSound(uint32_t last);
    ZIRK_RESULT glide(DSPBufferHandle &buffer, int from, int to, uint32_t length) const;
    // Does it give what it gets?
    bool passesOn() const
    {
        return (!mProcess || mIsBypassed) && !mWetDryRamp && (mIsBypassed || mWetDryCurrent == WetDry{});
    }
    bool onlyRings(uint32_t last) const;
    bool changesFormat(int channels, uint32_t tick) const;
    bool continuesInOtherChannels(uint32_t tick) const;
    ZIRK_RESULT joinInNewFormat(uint32_t length, uint32_t tick, LastFrame *listSeam);
    ZIRK_RESULT followMissingInputs(uint32_t tick);
    bool comesLate() const;
    ZIRK_RESULT makeRoom(int channels, uint32_t length, uint32_t tick);

    // Running.
    static void runClock(DSPClock &unit, DSPClock &parent, DSPJobList &jobs);
    void runClockEvent();
    void reportFailure(ZIRK_RESULT result, const char *function);
    Format formatAround() const;
    Format givenFormat() const;
    Format busFormat() const;
    Format inputFormat(int inputs, ZIRK_SPEAKERMODE speakermode, Format incoming) const;
    ZIRK_RESULT queryOutput(Format input, uint32_t length, bool inputsIdle, bool isBypassed, Format *output);
    void followBypass();
    void enter();
    // Other channels than those of the sound that it is said to have given.
    bool entersIn(int channels) const
    {
        return mIsEntered && mGave.mNumChannels && channels && mGave.mNumChannels != channels;
    }
    WetDry levelsToReach() const;
    void settleLevels();
    struct LevelRamp;
    LevelRamp moveLevels(uint32_t frames);
    ZIRK_RESULT completeInput(uint32_t length, uint32_t tick);
    ZIRK_RESULT runUnit(uint32_t length, uint32_t tick, ZIRK_RESULT *processed);
    ZIRK_RESULT clearOutsideWindow(uint32_t length);
    void dropLongSilence(uint32_t length, bool inputsIdle);
    // The frames of a block in which the unit makes sound.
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
    ZIRK_RESULT process(uint32_t length, uint32_t tick, Format format, ZIRK_RESULT *processed);
    ZIRK_RESULT followInputLayout(int channels, Format format, uint32_t length, uint32_t tick, int *channelsBefore);
    ZIRK_RESULT followOutputLayout(int channelsBefore, uint32_t length, DSPBufferHandle *output);
    void finishWetSound(const LevelRamp &levels, Window window, DSPBufferHandle &output);
    ZIRK_RESULT prepareSidechain(int channels, uint32_t length, uint32_t tick);
    ZIRK_RESULT perform(uint32_t frames, uint32_t tick, int inputChannels, Format format, bool isNeeded,
                        DSPBufferHandle *output, ZIRK_RESULT *processed);
    ZIRK_RESULT mixDry(const DSPBufferHandle &input, const LevelRamp &levels, uint32_t frames, DSPBufferHandle *output);
    ZIRK_RESULT passThrough(uint32_t length, bool silent, bool *isSame);
    ZIRK_RESULT push(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                     DSPBufferHandle *head);
    ZIRK_RESULT applyLevels(DSPConnectionI &levels, uint32_t length, uint32_t tick, bool isHead);
    bool addsPlainly(const DSPConnectionI &connection, uint32_t tick) const;
    bool reaches(const DSPConnectionI &connection, const DSPJobList &jobs, uint32_t tick) const;
    void keepForOthers(const DSPI &unit, const DSPBufferHandle &output);
    ZIRK_RESULT mixInto(DSPConnectionI &connection, const DSPBufferHandle &output, uint32_t length,
                        ZIRK_SPEAKERMODE speakermode);
    enum class MixMode : uint8_t;
    ZIRK_RESULT prepareInput(const DSPConnectionI &connection, const DSPBufferHandle &output,
                             ZIRK_SPEAKERMODE speakermode, bool isWholeBlock, DSPBufferHandle *input, MixMode *mode);
    Format formatBehind(const DSPConnectionI &connection, const DSPBufferHandle &output,
                        ZIRK_SPEAKERMODE speakermode) const;
    void measure(uint32_t frames, BlockLevels *levels) const;
    void meterInput(uint32_t frames, int meters, BlockLevels *input);
    void meterOutput(uint32_t frames, int meters, const BlockLevels &input, bool isSame);
    void resetMetering();

    std::atomic<ParameterData *> mParameterDataList = nullptr; // the host's blocks that it gets back at the end
    enum : uint8_t
    {
        METERS_INPUT = 1,
        METERS_OUTPUT = 2
    };
    static constexpr uint8_t kMostSilentBlocks = 4;
    Format mFormatAround;                    // of a bus in a 3D group, as of the last change of the graph
    uint8_t mSilentBlocks = 0;               // in a row, while it is metered: the mixer
    std::atomic<uint8_t> mMeters = 0;        // which are on; written under CRIT_METERING
    DSPMeteringContext *mMetering = nullptr; // CRIT_METERING
    DSPConnectionI *mLevels = nullptr;       // between the query and the push of one block
    ZIRK_RESULT mLoggedFailure = ZIRK_OK;    // of a callback, the last one: the mixer
    float mLevelLeft = 0;                    // of the last frame that it left where it was cut; see takeOffStopped
    uint32_t mTickLeft = 0;                  // in which that frame was

public:
    // At the end, since little of it is read in most blocks.
    LastFrame mGave; // at the end of its last block with sound
    // What was heard last of inputs that are cut, less that of those which join: it fades out in the next block.
    LastFrame mSeam;
};
