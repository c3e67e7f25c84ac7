// The part of an engine system that all folders of the engine use: the mixer's format, pools and lists, settings,
// listeners, and the locks (SystemLocks). The whole system is SystemI, in the top folder, which derives from
// SystemCore. Classes in lower folders have a member `SystemCore *mSystem`.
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
class QPK5CacheEntry;
class SleepingVoices;
class ReverbI;
class SoundGroupI;
class SoundI;
class SystemCore;
struct DSPJobList;
struct DSPMeteringContext;
struct DSPRegistration;
struct OutputPort;
struct ZIRK_DSP_DESCRIPTION;

// Tags for elements that can be in several lists at the same time: see IntrusiveList.
struct InGroupUpdate;
struct InStreams;
struct InSystem;
struct PendingParameters;
struct HostUnits;
struct ReleaseList;

constexpr int ZIRK_REVERB_MAXINSTANCES = 4;
constexpr int ZIRK_DSPCODECPOOL_MAX = 9;  // greater than each CodecKind
constexpr int ZIRK_FILE_CATEGORY_MAX = 3; // samples, streams, other

// A 3D listener. Guarded by the API lock.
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
    bool mMoved = false;   // true if the listener has moved since the last System::update
    bool mRotated = false; // true if the listener has turned since the last System::update
};

class SystemCore : public SystemLocks
{
public:
    virtual ~SystemCore() = default;

    // Gets one of the up to eight systems of the process, by `index` from 0 to 7. Returns ZIRK_ERR_BAD_ARGUMENT when
    // there is none at this index.
    static ZIRK_RESULT getInstance(uint32_t index, SystemCore **system);

    // --- Callbacks.
    // Calls the host's system callback, if the host has set one for this type.
    void callSystemCallback(uint32_t type, void *data1 = nullptr, void *data2 = nullptr);
    bool isSystemCallbackWanted(uint32_t type) const;

    // --- Commands for the mixer: see core/dspqueue.h.
    template <class Command> ZIRK_RESULT post(const Command &command)
    {
        static_assert(std::is_trivially_copyable_v<Command> && alignof(Command) <= 8 && sizeof(Command) <= 1024);
        return postDSPQueueCmd(Command::kId, &command, sizeof command);
    }
    // Executes all posted commands now. `takeGraphLock` is false if the caller, such as the mixer, already holds
    // CRIT_DSP_GRAPH.
    ZIRK_RESULT flushDSPQueueCmd(bool takeGraphLock);
    // Frees the units that the host has released and the mixer no longer uses.
    ZIRK_RESULT flushDSPReleaseList();

    // --- Pools of the mixer.
    // Gets the pool of source units for one type of codec. `type` is a CodecKind.
    ZIRK_RESULT getDSPCodecPool(int type, DSPCodecPool **pool);

    // --- Format and statistics.
    // Gets the mixer's block length in frames and the number of blocks in its buffer. Either pointer may be null.
    ZIRK_RESULT getDSPBufferSize(uint32_t *blockLength, int *blockCount);
    int getNumOutputChannels() const; // number of channels of the output device
    // Gets the number of channels of a mode. ZIRK_SPEAKERMODE_DEFAULT means the mixer's mode.
    ZIRK_RESULT getSpeakerModeChannels(ZIRK_SPEAKERMODE mode, int *channels);
    // Returns `order`, a ZIRK_CHANNELORDER. In raw mode, where channels don't belong to speakers, returns 0: channels
    // are not reordered.
    uint32_t channelOrder(uint32_t order) const;
    // Adds to the host's statistics of files. `category` is a FileCategory.
    ZIRK_RESULT addFileBytesRead(int category, uint64_t bytes);
    // The host's settings for files. Any thread may call this.
    HostFileSystem hostFileSystem();
    // Whether the CPU usage of units and events must be measured, for the host or a profiler.
    bool isProfiled() const;
    // Returns a seed for a random generator. Any thread may call this.
    uint32_t drawRandom();

    // --- Metering. Add or remove the level meters of a unit. The caller holds CRIT_METERING.
    ZIRK_RESULT addDSPMeteringContext(DSPMeteringContext *context);
    ZIRK_RESULT removeDSPMeteringContext(DSPMeteringContext *context);

    // --- 3D.
    ZIRK_RESULT get3DListenerAttributes(int listener, ZIRK_VECTOR *position, ZIRK_VECTOR *velocity,
                                        ZIRK_VECTOR *forward, ZIRK_VECTOR *up);

    // --- Functions that need classes of higher folders. SystemI implements them.
    // Gets the speaker layout of a mode, for panning. ZIRK_SPEAKERMODE_DEFAULT means the mixer's mode. The layout stays
    // valid and unchanged until the system closes.
    virtual ZIRK_RESULT getChannelLayout(ZIRK_SPEAKERMODE mode, const Pan **layout) = 0;
    // Creates a unit of a registered type. `description`, if not null, replaces the registered description. If
    // `allocates` is false, `*unit` already points to a constructed unit, which is only initialised.
    virtual ZIRK_RESULT createDSP(const DSPRegistration *registration, const ZIRK_DSP_DESCRIPTION *description,
                                  DSPI **unit, bool allocates = true) = 0;
    virtual ZIRK_RESULT createDSPByType(ZIRK_DSP_TYPE type, DSPI **unit) = 0;
    virtual ZIRK_RESULT stopDSP(DSPI *unit) = 0; // stops all channels that play the unit
    // Must be called after a unit of a plugin has been freed. `handle` is the handle of the plugin, which may be
    // unloaded when it has no units left.
    virtual void onPluginDSPFreed(uint32_t handle) = 0;
    // Stops all channels that play the sound, and all recordings into it.
    virtual ZIRK_RESULT stopSound(SoundI *sound) = 0;
    virtual ZIRK_RESULT getChannelsPlaying(int *channels, int *realchannels) = 0;
    // Opens a sound. If `*sound` isn't null, initialises that object instead of creating one. `exinfo` may be null.
    virtual ZIRK_RESULT createSoundInternal(const char *nameOrData, uint32_t mode, uint32_t streamBufferSize,
                                            uint32_t streamBufferUnit, ZIRK_CREATESOUNDEXINFO *exinfo,
                                            SoundI **sound) = 0;
    // Creates the file object for a file name or URL from System::createSound. The caller owns the object and opens it.
    // `isNetwork` gets whether it is a URL.
    virtual ZIRK_RESULT createDiskFile(const char *name, const ZIRK_CREATESOUNDEXINFO *info, File **file,
                                       bool *isNetwork) = 0;
    virtual ZIRK_RESULT update() = 0; // does the work of System::update
    // Blends the properties of all 3D reverb zones for the first listener's position, and applies them to the reverb
    // unit.
    virtual ZIRK_RESULT update3DReverbs() = 0;
    // Copies new samples from the record devices. The mixer calls this in each block.
    virtual ZIRK_RESULT updateRecordings() = 0;
    virtual ZIRK_RESULT detachChannelGroupFromPort(ChannelGroupI *group) = 0;
    // Gets the FFT object for signals of `length` samples. All units share these objects.
    virtual ZIRK_RESULT getFFT(int length, FFT **fft) = 0;
    // Gets the unit whose output is the final mix: the head of the master group's DSP chain. A thread that changes this
    // chain must hold CRIT_DSP_QUEUE, and so must the mixer's thread when it calls this function.
    virtual ZIRK_RESULT getHeadUnit(DSPI **unit) = 0;
    // Calls the mix-stage callback of all registered DSP types that have one. `stage` is a ZIRK_DSP_MIXSTAGE_*: the
    // point in the block that the mixer has reached.
    virtual ZIRK_RESULT notifyMixStage(int stage) = 0;
    // Called after each block, while the mixer still holds the graph lock, so that a profiler can read the graph.
    virtual void passGraphToProfiler(DSPI *head) = 0;

    // --- State. Members that don't change between init and close need no lock. The comments at the others name their
    // lock.
    std::atomic<bool> mInitialized = false;
    ZIRK_INITFLAGS mInitFlags = 0;
    ZIRK_ADVANCEDSETTINGS mAdvancedSettings = {};

    // The mixer's format.
    int mDSPSampleRate = 48000;
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    int mSpeakerModeChannels = 0;                // number of channels of the mix
    uint32_t mDSPBlockSize = 512;                // frames
    uint32_t mDSPBufferLength = 2048;            // frames: block size x number of blocks
    uint32_t mBlocksAhead = 4;                   // the most blocks that the mixer may be ahead of the device
    int mDSPBufferChannels = 2;                  // number of channels for which each buffer of mDSPBufferPool has room
    std::atomic<uint64_t> mMixerBlockNumber = 1; // number of the current block; its lower 32 bits are the graph's tick

    // The output, and the stages between the mixer and the output.
    Output *mOutput = nullptr;
    OutputRingBuffer *mOutputRingBuffer = nullptr; // mixed blocks for the device; null if the output needs no buffer
    // True if neither a device nor a thread of the output asks for blocks. In that case update() mixes, and may wait
    // for other threads.
    Relaxed<bool> mMixesInUpdate;
    // Number of calls that are waiting for the event runtime. If mMixesInUpdate is true, update() mixes nothing until
    // these calls return.
    std::atomic<int> mWaitingCalls = 0;
    DSPResampler *mOutputResampler = nullptr; // null if the device has the mixer's sample rate
    DownMix *mDownMix = nullptr;              // null if the device has the mixer's number of channels
    IntrusiveList<OutputPort> mPortList;      // CRIT_PORTS
    // True while a port is being opened. The port's device may ask for its signal before the port is in mPortList.
    Relaxed<bool> mIsOpeningPort;

    // The mixer's pools and lists.
    DSPQueue mDSPQueue;                               // CRIT_DSP_QUEUE
    DSPBufferPool mDSPBufferPool;                     // only for the mixer
    FadePointPool mFadePointPool;                     // CRIT_FADEPOINTS
    ConnectionPool *mConnectionPool = nullptr;        // CRIT_DSP_QUEUE
    MemPool mDSPCachePool;                            // not a cache: memory that is only needed for a short time
    MemPool mDSPLevelsPool;                           // not only levels: sample buffers and matrices
    DSPJobList *mDSPJobList = nullptr;                // the units that the mixer runs in each block
    SleepingVoices *mSleepingVoices = nullptr;        // virtual voices whose units the mixer doesn't run, to save time
    IntrusiveList<DSPI, HostUnits> mHostUnits;        // CRIT_DSP_RELEASE; units that the host has created
    IntrusiveList<DSPI, ReleaseList> mDSPReleaseList; // CRIT_DSP_RELEASE; units that wait to be freed
    // CRIT_PENDING_PARAMETERS; units whose new parameters the next System::update passes to the mixer
    IntrusiveList<DSPI, PendingParameters> mPendingParameterList;
    IntrusiveList<DSPMeteringContext> mMeteringList; // CRIT_METERING; the level meters of all units
    std::atomic<int> mMeteringCount = 0;             // number of units whose level is metered
    IntrusiveList<DSPReturn> mReturnList;            // units that receive from sends; only for the mixer
    std::atomic<uint32_t> mNextReturnId = 0;         // the ID of the next unit that is created for mReturnList

    // Channels and groups: API lock.
    ChannelI *mChannel = nullptr; // an array of mNumChannels; null before init
    int mNumChannels = 0;
    int mSoftwareChannels = 64; // highest number of real voices
    PlayingChannels mPlaying;
    ChannelI *mEndingChannel = nullptr;                    // the channel whose end callback is running
    DeferredEndCallbacks *mDeferredEndCallbacks = nullptr; // null before init
    IntrusiveList<ChannelI> mFreeList;                     // channels that play nothing
    std::atomic<int> mNumChannelsPlaying = 0;              // any thread may read it
    std::atomic<uint32_t> mUpdateCount = 0;                // number of calls of System::update
    ChannelGroupI *mMasterChannelGroup = nullptr;
    IntrusiveList<ChannelGroupI, InGroupUpdate> mGroupUpdateList; // groups that the next System::update must update

    // Sounds.
    SoundGroupI *mMasterSoundGroup = nullptr;
    IntrusiveList<SoundGroupI, InSystem> mSoundGroups; // API lock
    IntrusiveList<SoundI, InSystem> mSounds;           // CRIT_SOUNDGROUP
    IntrusiveList<SoundGroupI> mSoundGroupFadeList;    // CRIT_SOUNDGROUP; groups that mute channels with a fade
    IntrusiveList<ChannelStream> mStreamVoiceList;     // CRIT_STREAM_LIST; voices that play streams
    IntrusiveList<SoundI, InStreams> mStreamSoundList; // CRIT_STREAM_LIST; all open streams
    AudioEvent mBlockMixed; // wakes the stream thread after each block, while mHasShortStreamRings is set
    std::atomic<bool> mHasShortStreamRings = false; // a stream with a short ring buffer is playing
    AudioEvent mStreamsRunLow; // wakes a second thread to refill streams when the stream thread is late
    IntrusiveList<QPK5CacheEntry> mQPK5CacheList; // CRIT_SAMPLEBANK; the headers of open banks, newest first
    IntrusiveList<DLSBank> mDLSBanks;             // CRIT_SAMPLEBANK
    uint32_t mStreamBufferSize = 16384;
    ZIRK_TIMEUNIT mStreamBufferUnit = ZIRK_TIMEUNIT_RAWBYTES;

    // 3D: API lock.
    Listener mListener[ZIRK_MAX_LISTENERS];
    int mNumListeners = 1;
    Relaxed<float> mDistanceFactor = 1; // also read by threads that open sounds
    Relaxed<float> mRolloffScale = 1;   // also read by the mixer's panning units
    float mDopplerScale = 1;
    ZIRK_3D_ROLLOFF_CALLBACK m3DRolloffCallback = nullptr;
    SpeakerPositions mSpeakers;
    GeometryMgr *mGeometryMgr = nullptr;       // null until the host creates a geometry object
    std::atomic<bool> mHasGeometry = false;    // a geometry object exists
    std::atomic<bool> mGeometryEdited = false; // set by any thread that edits a geometry
    // True during System::update if a geometry was edited before this update. Each update copies mGeometryEdited to
    // this flag, and clears mGeometryEdited.
    bool mGeometryChanged = false;
    DSPI *mReverb[ZIRK_REVERB_MAXINSTANCES] = {}; // the reverb units that every channel can send to
    IntrusiveList<ReverbI> mReverb3DList;         // the 3D reverb zones

    // Spatial objects: CRIT_OBJECT3D.
    IntrusiveList<Object3DVoice> mObject3DList; // voices that the output positions by itself
    uint32_t mObject3DWriteSlot = 0;            // number of the Object3DSlot for the block that is being mixed

    // CPU usage of the engine's tasks.
    TimeStamp mMixerMeter;
    TimeStamp mStreamMeter;
    TimeStamp mGeometryMeter;
    TimeStamp mUpdateMeter;
    TimeStamp mConvolutionMeter[2]; // one for each convolution thread

protected:
    // Creates all locks, and the events by which threads wake each other.
    ZIRK_RESULT createLocks();

    HostFileSystem mHostFileSystem; // CRIT_SETTINGS
    std::atomic<uint64_t> mFileBytesRead[ZIRK_FILE_CATEGORY_MAX] = {};
    // The source units of samples, for each CodecKind; null until they are needed.
    std::atomic<DSPCodecPool *> mDSPCodecPool[ZIRK_DSPCODECPOOL_MAX] = {};
    Random mRandom{0xDEF5EED1}; // CRIT_RANDOM

private:
    ZIRK_RESULT postDSPQueueCmd(DSPCommand id, const void *payload, uint32_t size);
};
