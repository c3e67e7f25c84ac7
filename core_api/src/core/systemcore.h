// The part of an engine system that all folders of the engine use: locks, the mixer's format, pools and lists,
// settings, listeners. SystemI, which stands above all of them, derives from it. The classes below hold a `SystemCore
// *mSystem`.
#pragma once
#include "audiodevice.h"
#include "container/array.h"
#include "container/intrusivelist.h"
#include "core/dspbufferpool.h"
#include "core/dspqueue.h"
#include "core/fadepoint.h"
#include "core/filecallbacks.h"
#include "core/locks.h"
#include "core/playingchannels.h"
#include "core/speakers.h"
#include "runtime/memory.h"
#include "runtime/random.h"
#include "runtime/relaxed.h"
#include "runtime/thread.h"
#include "runtime/timestamp.h"
#include "zirk_common.h"

class ChannelGroupI;
class ChannelI;
class ChannelStream;
class DLSBank;
class DSPCodecPool;
class DSPI;
class DSPReturn;
class DSPResampler;
class DownMix;
class ConnectionPool;
class FFT;
class File;
class GeometryI;
class GeometryMgr;
class DeferredEndCallbacks;
class Object3DVoice;
class Output;
class OutputRingBuffer;
class Pan;
class PluginFactory;
class QPK5CacheEntry;
class RestingVoices;
class ReverbI;
class SoundGroupI;
class SoundI;
class SystemCore;
struct DSPJobList;
struct DSPMeteringContext;
struct DSPRegistration;
struct OutputPort;
struct ZIRK_DSP_DESCRIPTION;
struct ZIRK_DSP_STATE_FUNCTIONS;

// Tags of IntrusiveList, for elements that can be in several lists.
struct InGroupUpdate;
struct InStreams;
struct InSystem;
struct PendingParameters;
struct HostUnits;
struct ReleaseList;

constexpr int ZIRK_REVERB_MAXINSTANCES = 4;
constexpr int ZIRK_DSPCODECPOOL_MAX = 9;  // by CodecKind
constexpr int ZIRK_FILE_CATEGORY_MAX = 3; // samples, streams, other

// What the event runtime is told through the internal callback.
enum InternalCallbackType : uint32_t
{
    INTERNAL_MIXBLOCK = 0x100001,
    INTERNAL_ENTERUSERCALLBACK = 0x100002, // thread id, refuses blocking
    INTERNAL_LEAVEUSERCALLBACK = 0x100004, // thread id
    INTERNAL_SOUNDCREATED = 0x100008,      // sound
    INTERNAL_DSPINITIALISED = 0x100010     // unit
};

// Guarded by the API lock.
struct Listener
{
    ZIRK_VECTOR mPosition = {};
    ZIRK_VECTOR mPreviousPosition = {};
    ZIRK_VECTOR mVelocity = {};
    ZIRK_VECTOR mPreviousVelocity = {};
    ZIRK_VECTOR mUp = {0, 1, 0};
    ZIRK_VECTOR mPreviousUp = {};
    ZIRK_VECTOR mForward = {0, 0, 1};
    ZIRK_VECTOR mPreviousForward = {};
    ZIRK_VECTOR mRight = {1, 0, 0};
    bool mMoved = false; // since the last update
    bool mRotated = false;
};

class SystemCore : public ThreadOwner
{
public:
    virtual ~SystemCore() { freeLocks(); }
    SystemCore(const SystemCore &) = delete;
    SystemCore &operator=(const SystemCore &) = delete;

    // The system in slot 0 to 7 of the process; ZIRK_ERR_BAD_ARGUMENT when it is empty.
    static ZIRK_RESULT getInstance(uint32_t index, SystemCore **system);

    // --- Locks: core/locks.h says what each one guards and in which order they nest.
    ZIRK_RESULT enterCrit(int crit);
    ZIRK_RESULT leaveCrit(int crit);
    // The API lock. ZIRK_ERR_NOT_INITIALISED while another thread takes the system down.
    ZIRK_RESULT enterMainUpdateLock();
    // Enters the API lock, or that of the event runtime, for a call of the host. Inside a file callback, the call gives
    // up after a while with ZIRK_ERR_WRONG_THREAD, since the thread that holds the lock may be waiting for that
    // callback.
    ZIRK_RESULT enterHostLock(ZIRK_OS_CRITICALSECTION *lock) const;
    ZIRK_RESULT leaveMainUpdateLock();
    // Called before and after each callback of the host. During the callback this thread holds the API lock. With
    // `refuseBlocking` it does not hold the lock, and calls that need it fail on this thread.
    ZIRK_RESULT enterUserCallback(bool refuseBlocking);
    ZIRK_RESULT leaveUserCallback();
    bool isInUserCallback() const; // the calling thread
    // Whether the calling thread is inside a call of the engine, as every callback is.
    bool isInsideCall() const;
    bool holdsAPILock() const; // the calling thread
    // Whether the calling thread holds a lock that keeps other threads from rendering, as the mixer does.
    bool isInMixerThread() const;
    // Marks the calling thread as one that mixes for an output, and returns the previous mark. Null removes the mark. A
    // call that stops the output holds the API lock and waits for all such threads. So callbacks on these threads must
    // not wait for the API lock meanwhile, and must not stop the output themselves.
    static const SystemCore *markMixing(const SystemCore *system);
    bool isMixing() const;
    // Keeps the mixer out of the graph.
    ZIRK_RESULT lockDSPGraph();
    ZIRK_RESULT unlockDSPGraph();
    ZIRK_RESULT lockDSP();
    ZIRK_RESULT unlockDSP();

    // --- Callbacks.
    // Calls the host's system callback, if it has asked for this type.
    void callSystemCallback(uint32_t type, void *data1 = nullptr, void *data2 = nullptr);
    bool isHostAskingFor(uint32_t type) const;
    ZIRK_RESULT setInternalCallback(int index, ZIRK_SYSTEM_CALLBACK callback, void *userdata);
    ZIRK_RESULT callInternalCallback(uint32_t type, void *data1, void *data2);
    // Whether an event runtime plays on this system. Then the host must not close the system: its events would continue
    // in silence.
    bool belongsToRuntime() const { return mInternalCallback; }

    // --- Commands for the mixer (core/dspqueue.h).
    template <class Command> ZIRK_RESULT post(const Command &command)
    {
        static_assert(std::is_trivially_copyable_v<Command> && alignof(Command) <= 8 && sizeof(Command) <= 1024);
        return postDSPQueueCmd(Command::kId, &command, sizeof command);
    }
    // Executes all posted commands now. The mixer, which takes CRIT_DSP_GRAPH itself, passes false.
    ZIRK_RESULT flushDSPQueueCmd(bool takeGraphLock);
    ZIRK_RESULT flushDSPReleaseList();

    // --- Pools of the mixer.
    ZIRK_RESULT getDSPCodecPool(int type, DSPCodecPool **pool);

    // --- Format and figures.
    // Either may be null.
    ZIRK_RESULT getDSPBufferSize(uint32_t *blockLength, int *blockCount);
    int getNumOutputChannels() const;
    ZIRK_RESULT getSpeakerModeChannels(ZIRK_SPEAKERMODE mode, int *channels);
    // The channel order to convert from or to. 0, for no conversion, if the mixer is in raw mode: its channels stand
    // for no speakers.
    uint32_t channelOrder(uint32_t order) const;
    ZIRK_RESULT addFileBytesRead(int category, uint64_t bytes);
    // Any thread may ask.
    HostFileSystem hostFileSystem();
    // Does the host, or a profiler, want to know the CPU usage of units and events?
    bool isProfiled() const { return mInitFlags & ZIRK_INIT_PROFILE_ENABLE; }
    // A seed for a random generator. Any thread may call this.
    uint32_t drawRandom();

    // --- Metering: the caller holds CRIT_METERING.
    ZIRK_RESULT addDSPMeteringContext(DSPMeteringContext *context);
    ZIRK_RESULT removeDSPMeteringContext(DSPMeteringContext *context);

    // --- 3D.
    ZIRK_RESULT get3DSettings(float *dopplerscale, float *distancefactor, float *rolloffscale);
    ZIRK_RESULT get3DListenerAttributes(int listener, ZIRK_VECTOR *position, ZIRK_VECTOR *velocity,
                                        ZIRK_VECTOR *forward, ZIRK_VECTOR *up);
    ZIRK_RESULT getReverbProperties(int instance, ZIRK_REVERB_PROPERTIES &properties);

    // --- Work that needs classes above this one, in SystemI.
    // The layout of a mode; ZIRK_SPEAKERMODE_DEFAULT means the mixer's own. The layout stays valid and unchanged until
    // close.
    virtual ZIRK_RESULT getChannelLayout(ZIRK_SPEAKERMODE mode, const Pan **layout) = 0;
    // Creates a unit from a registration; `description`, if given, replaces the registration's own. Without `clear`,
    // `*unit` already points to a constructed unit.
    virtual ZIRK_RESULT createDSP(const DSPRegistration *registration, const ZIRK_DSP_DESCRIPTION *description,
                                  DSPI **unit, bool clear = true) = 0;
    virtual ZIRK_RESULT createDSPByType(ZIRK_DSP_TYPE type, DSPI **unit) = 0;
    virtual ZIRK_RESULT stopDSP(DSPI *unit) = 0;
    // Call after a unit of that plugin has been freed. The plugin may be unloaded when it has no units left.
    virtual void forgetPluginDSP(uint32_t handle) = 0;
    virtual ZIRK_RESULT stopSound(SoundI *sound) = 0;
    virtual ZIRK_RESULT getChannelsPlaying(int *channels, int *realchannels) = 0;
    // The whole work of opening a sound; `*sound` may hold the object to be filled. `exinfo` may be null.
    virtual ZIRK_RESULT createSoundInternal(const char *nameOrData, uint32_t mode, uint32_t streamBufferSize,
                                            uint32_t streamBufferUnit, ZIRK_CREATESOUNDEXINFO *exinfo,
                                            SoundI **sound) = 0;
    // Makes the file object for a name or URL, as hosts give them to createSound. The caller owns it and opens it.
    virtual ZIRK_RESULT createDiskFile(const char *name, const ZIRK_CREATESOUNDEXINFO *info, File **file,
                                       bool *network) = 0;
    virtual ZIRK_RESULT update() = 0;
    virtual ZIRK_RESULT update3DReverbs() = 0;
    virtual ZIRK_RESULT updateRecordings() = 0;
    virtual ZIRK_RESULT detachChannelGroupFromPort(ChannelGroupI *group) = 0;
    virtual ZIRK_RESULT getFFT(int length, FFT **fft) = 0;
    // The unit whose output is the mix: the head of the master group's chain. CRIT_DSP_QUEUE must be held to change
    // that chain, or to ask for its head on the mixer's thread.
    virtual ZIRK_RESULT getHeadUnit(DSPI **unit) = 0;
    // Tells the registered units that want to know where in a block the mixer is: ZIRK_DSP_MIXSTAGE_*.
    virtual ZIRK_RESULT notifyMixStage(int stage) = 0;
    // Called after each block, while the mixer holds the graph, so that a profiler can read it.
    virtual void showGraph(DSPI *head) = 0;

    // --- State. Members that don't change between init and close need no lock. The comments at the others name their
    // lock.
    std::atomic<bool> mInitialized = false;
    // The thread that opens or closes the system or changes its output. Callbacks on this thread find the system half
    // built, and are refused the API lock. 0 when there is none.
    std::atomic<uint64_t> mRebuildThread = 0;
    std::atomic<bool> mStopsOutput = false; // a call is stopping the output, and waits for the threads that mix
    std::atomic<bool> mIsClosing = false;   // the system is closing and refuses calls; set under the API lock
    std::atomic<int> mOpening = 0;          // threads inside an OpeningScope
    // The time in ms at which a file callback began to wait in enterHostLock(); 0 when none waits. A thread that holds
    // the API lock while it waits for the disk then releases the lock for kLetInMs.
    mutable std::atomic<uint32_t> mFileWaitsSince = 0;
    static constexpr uint32_t kLetInMs = 2;
    ZIRK_INITFLAGS mInitFlags = 0;
    ZIRK_ADVANCEDSETTINGS mAdvancedSettings = {};

    // The mixer's format.
    int mDSPSampleRate = 48000;
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    int mSpeakerModeChannels = 0;
    uint32_t mDSPBlockSize = 512;          // frames
    uint32_t mDSPBufferLength = 2048;      // frames: block length x block count
    uint32_t mBlocksAhead = 4;             // how far the mixer may be ahead of the device at most
    int mDSPBufferChannels = 2;            // the number for which each pooled buffer has room
    std::atomic<uint64_t> mMixerClock = 1; // counts the mixer's blocks; the lower 32 bits are the graph's tick

    // The output, and what lies between it and the mixer.
    Output *mOutput = nullptr;
    OutputRingBuffer *mOutputRingBuffer = nullptr;
    Relaxed<bool> mMixesInUpdate; // update() mixes, with no device to set the pace: it may wait for other threads
    // Calls that wait for the event runtime: update() mixes nothing until they return.
    std::atomic<int> mWaitingCalls = 0;
    DSPResampler *mOutputResampler = nullptr;
    DownMix *mDownMix = nullptr;
    IntrusiveList<OutputPort> mPortList; // CRIT_PORTS
    Relaxed<bool> mIsOpeningPort;        // a port is being opened: the device may know it before mPortList does
    OwnedArray<char> mMixFileName;       // for outputs that write files, as the host gave it; null for the default
    int mMixFiles = 0;                   // number of files begun so far; none of them may be overwritten
    PluginFactory *mPluginFactory = nullptr;

    // The mixer's pools and lists.
    DSPQueue mDSPQueue;                        // CRIT_DSP_QUEUE
    DSPBufferPool mDSPBufferPool;              // the mixer
    FadePointPool mFadePointPool;              // CRIT_FADEPOINTS
    ConnectionPool *mConnectionPool = nullptr; // CRIT_DSP_QUEUE
    MemPool mDSPCachePool;                     // short-lived memory
    MemPool mDSPLevelsPool;                    // sample buffers and matrices
    std::atomic<DSPCodecPool *> mDSPCodecPool[ZIRK_DSPCODECPOOL_MAX] = {};
    DSPJobList *mDSPJobList = nullptr;                            // the units that the mixer runs in each block
    RestingVoices *mRestingVoices = nullptr;                      // virtual voices that the mixer need not run
    IntrusiveList<DSPI, HostUnits> mHostUnits;                    // CRIT_DSP_RELEASE; those that hosts have made
    IntrusiveList<DSPI, ReleaseList> mDSPReleaseList;             // CRIT_DSP_RELEASE
    IntrusiveList<DSPI, PendingParameters> mPendingParameterList; // CRIT_PENDING_PARAMETERS
    IntrusiveList<DSPMeteringContext> mMeteringList;              // CRIT_METERING
    std::atomic<int> mMeteringCount = 0;                          // units that are metered
    IntrusiveList<DSPReturn> mReturnList;                         // units that sends can reach; for the mixer alone
    std::atomic<uint32_t> mNextReturnId = 0;
    const ZIRK_DSP_STATE_FUNCTIONS *mDSPStateFunctions = nullptr; // what units may call

    // Channels and groups: API lock.
    ChannelI *mChannel = nullptr; // mNumChannels of them; null before init
    int mNumChannels = 0;
    int mSoftwareChannels = 64; // real voices
    PlayingChannels mPlaying;
    ChannelI *mEndingChannel = nullptr;                    // has ended, and its end callback is being called
    DeferredEndCallbacks *mDeferredEndCallbacks = nullptr; // as long as there are channels
    IntrusiveList<ChannelI> mFreeList;
    std::atomic<int> mNumChannelsPlaying = 0;
    std::atomic<uint32_t> mUpdateCount = 0; // passes of the update
    ChannelGroupI *mMasterChannelGroup = nullptr;
    IntrusiveList<ChannelGroupI, InGroupUpdate> mGroupUpdateList; // those that the next update visits

    // Sounds.
    SoundGroupI *mMasterSoundGroup = nullptr;
    IntrusiveList<SoundGroupI, InSystem> mSoundGroups; // API lock
    IntrusiveList<SoundI, InSystem> mSounds;           // CRIT_SOUNDGROUP
    IntrusiveList<SoundGroupI> mSoundGroupFadeList;    // CRIT_SOUNDGROUP; the last one played stands first
    IntrusiveList<ChannelStream> mStreamVoiceList;     // CRIT_STREAM_LIST
    IntrusiveList<SoundI, InStreams> mStreamSoundList; // CRIT_STREAM_LIST
    AudioEvent mBlockMixed;                   // wakes the stream thread after each block, while mHasShortRings is set
    std::atomic<bool> mHasShortRings = false; // a stream with a short ring buffer is playing
    AudioEvent mStreamsRunLow;                // wakes a second thread to refill streams when the stream thread is late
    IntrusiveList<QPK5CacheEntry> mQPK5CacheList; // CRIT_SAMPLEBANK; the newest first
    IntrusiveList<DLSBank> mDLSBanks;             // CRIT_SAMPLEBANK
    HostFileSystem mHostFileSystem;               // CRIT_SETTINGS: ask hostFileSystem
    uint32_t mStreamBufferSize = 16384;
    ZIRK_TIMEUNIT mStreamBufferUnit = ZIRK_TIMEUNIT_RAWBYTES;
    std::atomic<uint64_t> mFileBytesRead[ZIRK_FILE_CATEGORY_MAX] = {};

    // 3D: API lock.
    Listener mListener[ZIRK_MAX_LISTENERS];
    int mNumListeners = 1;
    Relaxed<float> mDistanceFactor = 1; // read by threads that open sounds
    Relaxed<float> mRolloffScale = 1;   // by units that pan, in the mixer
    float mDopplerScale = 1;
    ZIRK_3D_ROLLOFF_CALLBACK m3DRolloffCallback = nullptr;
    SpeakerPositions mSpeakers;
    GeometryMgr *mGeometryMgr = nullptr; // null until there is a geometry object
    std::atomic<bool> mHasGeometry = false;
    std::atomic<bool> mGeometryEdited = false;    // set by any thread; the next update takes it over
    bool mGeometryChanged = false;                // as taken over by the running update
    DSPI *mReverb[ZIRK_REVERB_MAXINSTANCES] = {}; // the units that every channel can send to
    ZIRK_REVERB_PROPERTIES mReverbProperties[ZIRK_REVERB_MAXINSTANCES] = {};
    bool mReverbIsOff[ZIRK_REVERB_MAXINSTANCES] = {}; // the host has switched it off: only reverb zones are heard
    IntrusiveList<ReverbI> mReverb3DList;

    // Spatial objects: CRIT_OBJECT3D.
    IntrusiveList<Object3DVoice> mObject3DList;
    uint32_t mObject3DWriteSlot = 0; // slot of the block that is being mixed

    Random mRandom{0xDEF5EED1}; // CRIT_RANDOM: ask drawRandom

    // Where the time goes.
    TimeStamp mMixerMeter;
    TimeStamp mStreamMeter;
    TimeStamp mGeometryMeter;
    TimeStamp mUpdateMeter;
    TimeStamp mConvolutionMeter[2];

protected:
    SystemCore() = default;

    // Creates all locks. They live as long as the system object, so that a thread may wait for a lock while another
    // thread closes the system.
    ZIRK_RESULT createLocks();

    ZIRK_OS_CRITICALSECTION *mCrit[CRIT_MAX] = {};

private:
    void freeLocks();
    ZIRK_RESULT postDSPQueueCmd(DSPCommand id, const void *payload, uint32_t size);
    ZIRK_RESULT endUserCallback();
    ZIRK_RESULT reportUserCallback(uint32_t type, void *refuseBlocking);
    bool isRebuilding() const; // the calling thread
    ZIRK_RESULT refuseLock() const;
    ZIRK_RESULT enterMainUpdateLockWhileMixing();

    // Which threads hold CRIT_DSP_USER, CRIT_DSP_PREMIX and CRIT_DSP_GRAPH, the locks for rendering, and how often they
    // have entered each.
    struct LockOwner
    {
        std::atomic<uint64_t> mThread = 0;
        uint32_t mDepth = 0;

        bool isThisThread() const;
    } mLockOwner[CRIT_DSP_GRAPH + 1];
    bool mDSPLockHasAPI = false;                      // lockDSP took the API lock too; CRIT_DSP_USER
    ZIRK_SYSTEM_CALLBACK mInternalCallback = nullptr; // CRIT_INTERNAL_CALLBACK
    void *mInternalUserData = nullptr;
};

// See SystemCore::mRebuildThread.
class RebuildScope
{
public:
    explicit RebuildScope(SystemCore *system) : mSystem(system), mOuter(system->mRebuildThread)
    {
        uint64_t thread = 0;
        ZIRK_OS_Thread_GetCurrentID(&thread);
        mSystem->mRebuildThread = thread;
    }
    ~RebuildScope() { mSystem->mRebuildThread = mOuter; }
    RebuildScope(const RebuildScope &) = delete;
    RebuildScope &operator=(const RebuildScope &) = delete;

private:
    SystemCore *const mSystem;
    const uint64_t mOuter;
};

// Lasts while close() takes the system down. It must begin under the API lock, but need not keep it to the end: other
// threads that ask for the lock meanwhile are refused.
class ClosingScope
{
public:
    explicit ClosingScope(SystemCore *system) : mRebuild(system), mSystem(system) { mSystem->mIsClosing = true; }
    ~ClosingScope() { mSystem->mIsClosing = false; }

private:
    const RebuildScope mRebuild;
    SystemCore *const mSystem;
};

// Lasts while a thread opens a sound, which may take long and so is done without the API lock. close() waits for all
// threads inside such a scope, and refuses new ones.
class OpeningScope
{
public:
    explicit OpeningScope(SystemCore *system);
    ~OpeningScope();
    OpeningScope(const OpeningScope &) = delete;
    OpeningScope &operator=(const OpeningScope &) = delete;

    bool isRefused() const { return mRefused; }
    static bool isInside(const SystemCore *system); // the calling thread

private:
    SystemCore *const mSystem;
    bool mRefused;
};

// Lasts during each call of the host's file callbacks. Other threads may be waiting for the data, perhaps with a lock,
// so the callback must not wait for a lock for ever: see SystemCore::enterHostLock.
class FileCallbackScope
{
public:
    explicit FileCallbackScope(const SystemCore *system); // pass null for a file that belongs to no system
    ~FileCallbackScope();
    FileCallbackScope(const FileCallbackScope &) = delete;

    static bool isInside(const SystemCore *system); // the calling thread

private:
    const SystemCore *const mSystem;
};

// Holds one of a system's locks until the end of a scope.
class SystemCrit
{
public:
    SystemCrit(SystemCore *system, int crit, bool now = true) : mSystem(system), mCrit(crit)
    {
        if (now)
            enter();
    }
    ~SystemCrit() { leave(); }
    SystemCrit(const SystemCrit &) = delete;
    SystemCrit &operator=(const SystemCrit &) = delete;

    void enter() { mHeld = mHeld || mSystem->enterCrit(mCrit) == ZIRK_OK; }
    void leave()
    {
        if (mHeld)
            mSystem->leaveCrit(mCrit);
        mHeld = false;
    }

private:
    SystemCore *mSystem;
    int mCrit;
    bool mHeld = false;
};

// Holds the lock of one stream. Threads that refill streams use tryEnter(), and skip a stream that another thread has
// locked.
class StreamCrit
{
public:
    StreamCrit(SystemCore *system, ZIRK_OS_CRITICALSECTION *stream, bool now = true) : mSystem(system), mCrit(stream)
    {
        if (now)
            enter();
    }
    ~StreamCrit() { leave(); }
    StreamCrit(const StreamCrit &) = delete;
    StreamCrit &operator=(const StreamCrit &) = delete;

    void enter();
    bool tryEnter();
    void leave();

private:
    SystemCore *mSystem;
    ZIRK_OS_CRITICALSECTION *mCrit; // null: nothing is locked
    bool mHeld = false;
};
