// Creation, init and close of an engine system. ZIRK_System_Create creates the object, and registers it.
//
// Three ideas are needed to read this file:
// - Most calls of the host hold the API lock (CRIT_API). Slow calls, such as those that open sounds, don't hold it:
//   mUnlockedUseCount is the number of threads in such calls, and close() waits for them.
// - While a ReconfigureScope or ClosingScope exists, the system is not complete. If the host gets a callback on this
//   thread meanwhile, it can't call functions that need the API lock.
// - The mixer changes the DSP graph. Other threads post commands for it, which flushDSPQueueCmd() executes immediately.
//   flushDSPReleaseList() frees the units that the mixer no longer uses.
#include "system/systemi.h"

#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "channel/deferredendcallbacks.h"
#include "channel/reverbi.h"
#include "codec/decoders.h"
#include "dsp/connectionpool.h"
#include "dsp/dsp_emulated.h"
#include "dsp/dsp_joblist.h"
#include "dsp/object3d.h"
#include "output/output.h"
#include "profile/profile.h"
#include "profile/profile_dsp.h"
#include "profile/profile_remotefile.h"
#include "profile/profile_stats.h"
#include "runtime/give.h"
#include "runtime/global.h"
#include "runtime/live_objects.h"
#include "runtime/memory_tracking.h"
#include "sound/asyncthread.h"
#include "sound/soundgroupi.h"
#include "sound/soundi.h"
#include "system/pluginfactory.h"

#include <cstring>

constexpr int kPooledDecoderChannels = 2; // the decoders of pooled source units have memory for this channel count
// The job list contains the units that the mixer runs in each block. This is its initial capacity, and the number of
// units by which a full list grows.
constexpr int kJobListCapacity = 1024;
constexpr int kInitialConnections = 1024;     // connections for which init allocates memory
constexpr int kAdditionalConnections = 512;   // connections for which memory is added when none is free
constexpr uint32_t kLevelsPoolBytes = 262144; // initial size of mDSPLevelsPool: sample buffers and mix matrices
constexpr uint32_t kCachePoolBytes = 8192;    // initial size of mDSPCachePool: memory for a short time

SystemI::SystemI()
{
    gLiveObjects<SystemCore>.add(this);
    mHandle = reinterpret_cast<ZIRK_SYSTEM *>(this);
    mAdvancedSettings.defaultDecodeBufferSize = 400;
    mAdvancedSettings.distanceFilterCenterFreq = 1500;
    mAdvancedSettings.DSPBufferPoolSize = 8;
    mAdvancedSettings.resamplerMethod = 2;
    mAdvancedSettings.maxConvolutionThreads = 3;
    memset(&mSelectedDriverGuid, 0xFF, sizeof mSelectedDriverGuid); // no device has this GUID
    mOutputListVersion = mHandledListVersion = gGlobal.mDeviceListVersion;
}

SystemI::~SystemI()
{
    gLiveObjects<SystemCore>.remove(this);
}

ZIRK_RESULT SystemI::validate(const void *handle, SystemI **system, SystemLockScope *scope)
{
    ZIRK_ASSERT_TEXT(system, "systemi", ZIRK_ERR_BAD_ARGUMENT);
    *system = nullptr;
    ZIRK_REQUIRE(handle, ZIRK_ERR_BAD_HANDLE);
    for (const std::atomic<SystemI *> &slot : gGlobal.mSystem)
    {
        SystemI *registered = slot;
        if (registered != handle)
            continue;
        if (scope)
            ZIRK_TRY(scope->lockSystem(registered));
        *system = registered;
        return ZIRK_OK;
    }
    return ZIRK_ERR_BAD_HANDLE;
}

ZIRK_RESULT SystemCore::getInstance(uint32_t index, SystemCore **system)
{
    ZIRK_REQUIRE(system, ZIRK_ERR_BAD_ARGUMENT);
    *system = index < ZIRK_SYSTEMI_MAX ? gGlobal.mSystem[index].load() : nullptr;
    return *system ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
}

int SystemCore::getNumOutputChannels() const
{
    return mOutput ? mOutput->mChannels : 0;
}

// ------------------------------------------------------------------------------------------------- init

ZIRK_RESULT SystemI::prepare(uint32_t slot)
{
    mSystemIndex = slot;
    return createLocks();
}

ZIRK_RESULT SystemI::init(int maxchannels, unsigned int flags, void *extradriverdata)
{
    ZIRK_REQUIRE(maxchannels >= 0 && maxchannels <= MAX_CHANNELS, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(!mInitialized, ZIRK_ERR_AFTER_INIT);
    ZIRK_REQUIRE(!isInsideCall(), ZIRK_ERR_WRONG_THREAD);
    SystemCrit lock(this, CRIT_API); // waits for calls that began before the last close()
    ZIRK_REQUIRE(!mInitialized, ZIRK_ERR_AFTER_INIT);
    const ReconfigureScope reconfigure(this);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "init", "Initialize version=%X (%d), maxchannels=%d, flags=0x%08X\n",
             ZIRK_VERSION, ZIRK_BUILD_NUMBER, maxchannels, flags);

    if (flags & ZIRK_INIT_MEMORY_TRACKING)
        ZIRK_TRY(MemoryTracking::init());
    const MemoryTracking::ThreadOwnerScope owner(this);

    mHostSpeakerMode = mSpeakerMode;
    mHostSpeakerModeChannels = mSpeakerModeChannels;
    mInitFlags = flags | (flags & ZIRK_INIT_METER_ALL ? ZIRK_INIT_PROFILE_ENABLE : 0);
    const ZIRK_RESULT result = initInternal(maxchannels, extradriverdata);
    if (result != ZIRK_OK)
    {
        trace(result, __FILE__, __LINE__);
        lock.leave();
        closeInternal(true);
    }
    return result;
}

ZIRK_RESULT SystemI::initInternal(int maxchannels, void *extradriverdata)
{
    mRandom = Random(mAdvancedSettings.randomSeed ^ 0xF30D5EED);
    for (auto &bytes : mFileBytesRead)
        bytes = 0;
    for (ZIRK_REVERB_PROPERTIES &properties : mReverbProperties)
        properties = kSilentReverb;
    std::fill(std::begin(mReverbIsOff), std::end(mReverbIsOff), false);

    ZIRK_TRY(setOutputInternal(mOutputType, mOutputHandle));
    mDSPJobList = make<DSPJobList>().release();
    ZIRK_REQUIRE(mDSPJobList, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mDSPJobList->init(this, kJobListCapacity, kJobListCapacity));
    mSleepingVoices = make<SleepingVoices>().release();
    ZIRK_REQUIRE(mSleepingVoices, ZIRK_ERR_NO_MEMORY);
    mConnectionPool = make<ConnectionPool>().release();
    ZIRK_REQUIRE(mConnectionPool, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mConnectionPool->init(this, kInitialConnections, kAdditionalConnections));
    ZIRK_TRY(mDSPLevelsPool.init(nullptr, kLevelsPoolBytes, ZIRK_MEMPOOL_SUBPOOL, 0));
    ZIRK_TRY(mDSPCachePool.init(nullptr, kCachePoolBytes, ZIRK_MEMPOOL_SUBPOOL, 0));
    ZIRK_TRY(initSpeakerLayouts());

    ZIRK_TRY(initOutput(extradriverdata));
    ZIRK_TRY(createChannelGroupInternal("ZIRK master", &mMasterChannelGroup));
    ZIRK_TRY(createSoundGroup("ZIRK master", mMasterSoundGroup));
    mDSPBufferChannels = std::max(2, mSpeakerModeChannels);
    ZIRK_TRY(mDSPBufferPool.init(mDSPLevelsPool, uint64_t(mDSPBlockSize) * uint32_t(mDSPBufferChannels),
                                 mAdvancedSettings.DSPBufferPoolSize));
    ZIRK_TRY(initChannels(maxchannels));
    if (!(mInitFlags & ZIRK_INIT_STREAM_FROM_UPDATE))
    {
        const auto startStreamThread = [this](Thread &thread, Thread::Function function) {
            return thread.initThread("ZIRK stream thread", function, this, ZIRK_THREAD_TYPE_STREAM, false, 0, this,
                                     true);
        };
        ZIRK_TRY(startStreamThread(mStreamThread, streamThread));
        for (Thread &helper : mStreamHelper)
            ZIRK_TRY(startStreamThread(helper, streamHelper));
    }
    ZIRK_TRY(initCodecPools());
    if (mInitFlags & ZIRK_INIT_PROFILE_ENABLE)
        ZIRK_TRY(startProfilerLink());
    ZIRK_TRY(mOutput->start());
    mInitialized = true;
    return ZIRK_OK;
}

// Opens the output, or the silent output if there is no device, and connects it to the mixer.
ZIRK_RESULT SystemI::initOutput(void *extradriverdata)
{
    ensureSelectedDriverExists();
    ZIRK_RESULT result = mOutput->init(mSelectedDriver, extradriverdata);
    if (result == ZIRK_ERR_NO_DEVICE)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SystemI", "init",
                 "No output sound devices found - switching output mode to ZIRK_OUTPUTTYPE_NOSOUND\n");
        ZIRK_TRY(mOutput->close());
        ZIRK_TRY(setOutputInternal(ZIRK_OUTPUTTYPE_NOSOUND, 0));
        ensureSelectedDriverExists();
        result = mOutput->init(mSelectedDriver, nullptr);
    }
    ZIRK_TRY(result);
    return connectOutput();
}

// Adds the channels to the list of free channels. The first sound will play on the channel with the highest index.
ZIRK_RESULT SystemI::initChannels(int maxchannels)
{
    mDeferredEndCallbacks = make<DeferredEndCallbacks>().release();
    ZIRK_REQUIRE(mDeferredEndCallbacks, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mDeferredEndCallbacks->init(this));
    if (maxchannels <= 0)
        return ZIRK_OK;
    ZIRK_TRY(mPlaying.init(maxchannels));
    ZIRK_TRY(mSleepingVoices->init(maxchannels));
    void *memory = MemPool::global().calloc(uint64_t(maxchannels) * sizeof(ChannelI));
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
    mChannel = static_cast<ChannelI *>(memory);
    while (mNumChannels < maxchannels)
    {
        ChannelI *channel = new (mChannel + mNumChannels) ChannelI;
        ZIRK_TRY(channel->init(mNumChannels++, this));
        ZIRK_TRY(mFreeList.pushFront(channel));
    }
    return ZIRK_OK;
}

// Creates the source units for uncompressed samples. Also creates those for compressed formats, such as Vorbis, if the
// host has set their number in its advanced settings. Otherwise the first sound of a format creates them.
ZIRK_RESULT SystemI::initCodecPools()
{
    const std::pair<CodecKind, int> configuredCodecs[] = {{CODEC_KIND_ADPCM, mAdvancedSettings.maxADPCMCodecs},
                                                          {CODEC_KIND_MPEG, mAdvancedSettings.maxMPEGCodecs},
                                                          {CODEC_KIND_VORBIS, mAdvancedSettings.maxVorbisCodecs},
                                                          {CODEC_KIND_ZADPCM, mAdvancedSettings.maxZADPCMCodecs}};
    for (const auto &[kind, count] : configuredCodecs)
        if (count > 0)
            ZIRK_TRY(DSPCodecPoolRegister(kind, getDecoderDescription(kind), count, kPooledDecoderChannels));
    return DSPCodecPoolRegister(CODEC_KIND_PCM, nullptr, mSoftwareChannels, kPooledDecoderChannels);
}

// Lets profiler tools connect, and registers the data that they can read.
ZIRK_RESULT SystemI::startProfilerLink()
{
    ZIRK_TRY(
        Profile::create(&mProfile, true, mAdvancedSettings.profilePort, mInitFlags & ZIRK_INIT_PROFILE_ALL_ADDRESSES));
    ZIRK_TRY(ProfileRemoteFile::create(mProfile));
    ZIRK_TRY(ProfileDsp::create(mProfile, this, &mProfileDsp));
    return ProfileStats::create(mProfile, this);
}

ZIRK_RESULT SystemI::createClientProfile()
{
    ZIRK_ASSERT(mProfile == nullptr, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(Profile::create(&mProfile, false, 0));
    return ProfileRemoteFile::create(mProfile);
}

// ------------------------------------------------------------------------------------------------ close

ZIRK_RESULT SystemI::close()
{
    ZIRK_REQUIRE(!isInsideCall(), ZIRK_ERR_WRONG_THREAD);
    ZIRK_REQUIRE(!belongsToRuntime(), ZIRK_ERR_NOT_SUPPORTED);
    ZIRK_TRY(refuseCloseWhileSuspended("close"));
    if (!mInitialized)
        return ZIRK_OK;
    ZIRK_TRY(closeInternal(false));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::refuseCloseWhileSuspended(const char *function)
{
    if (!mMixerSuspended)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SystemI", function, "Cannot close System while suspended.\n");
    return ZIRK_ERR_INTERNAL_FAULT;
}

// Releases everything that init has created. The order makes sure that nothing is used after its release. If a step
// fails, the rest is not released.
ZIRK_RESULT SystemI::closeInternal(bool hasInitFailed)
{
    SystemCrit lock(this, CRIT_API);
    // Background threads may be waiting for a file from a profiler tool. stop() ends this wait. If another thread is
    // already closing the system, mProfile must not be used here, because that thread may be freeing it.
    if (!mIsClosing && mProfile)
        mProfile->stop();
    lock.leave();
    AsyncThread::endWorkFor(this);

    lock.enter();
    if (mIsClosing || !(mInitialized || hasInitFailed))
        return ZIRK_OK; // another thread is closing the system, or has already closed it
    mSearch.endThread();
    updateInternal(false);
    ZIRK_TRY(closeRecordings());
    // ChannelI::close() releases units, and each release searches the playing channels for the unit. So all channels
    // are stopped before the first one is closed.
    for (const int playing : mPlaying)
        mChannel[playing].stopEx(STOP_CLOSE | STOP_FADES);
    for (int i = 0; i < mNumChannels; ++i)
        mChannel[i].close();
    if (mDeferredEndCallbacks)
        mDeferredEndCallbacks->close();
    mMixerSuspended = false; // the host may have suspended the mixer in a callback

    // While this scope exists, calls of other threads are refused. An object that such a call created now would never
    // be released.
    const ClosingScope closing(this);
    lock.leave();
    AsyncThread::endWorkFor(this);
    while (mUnlockedUseCount)
        ZIRK_OS_Time_Sleep(1);
    // A call that had released the API lock, for example to open a device, may have taken the lock again. Waits until
    // that call has returned.
    lock.enter();
    lock.leave();
    flushDSPQueueCmd(true);
    updateInternal(false);
    // The stream thread and its helpers may be sleeping. They must wake up to end.
    {
        SystemCrit listLock(this, CRIT_STREAM_LIST);
        wakeStreamThread();
    }
    mStreamThread.closeThread();
    mStreamsRunLow.signal();
    for (Thread &helper : mStreamHelper)
        helper.closeThread();
    if (mOutput)
        mOutput->stop();
    mProfileDsp = nullptr; // mProfile frees this object
    if (mProfile)
        std::exchange(mProfile, nullptr)->release();
    // Restores the host's setting, because the next init may find a device with other speakers.
    mSpeakerMode = mHostSpeakerMode;
    mSpeakerModeChannels = mHostSpeakerModeChannels;

    // The mixer has stopped, so from here on everything can be freed without waiting for it.
    ZIRK_TRY(releaseReverbsAndGeometry());
    if (mMasterChannelGroup)
        ZIRK_TRY(mMasterChannelGroup->releaseInternal(true));
    mMasterChannelGroup = nullptr;
    if (mMasterSoundGroup)
        ZIRK_TRY(mMasterSoundGroup->releaseInternal());
    mMasterSoundGroup = nullptr;
    if (!hasInitFailed)
        ZIRK_TRY(releaseHostUnits());
    ZIRK_TRY(disconnectOutput());
    releaseOutputRingBuffer();
    if (mOutput && hasInitFailed)
        mOutput->close();
    else if (mOutput)
        releaseOutput();
    for (int type = 0; type < ZIRK_DSPCODECPOOL_MAX; ++type)
        ZIRK_TRY(releaseDSPCodecPool(type));
    freeChannels();
    ZIRK_TRY(flushDSPQueueCmd(true));
    ZIRK_TRY(flushDSPReleaseList());
    while (Object3DVoice *voice = mObject3DList.first())
        Owned<Object3DVoice>{voice};
    if (!hasInitFailed && mPluginFactory) // keeps the plugin of the output, because the next init may need it
        ZIRK_TRY(mPluginFactory->releaseHostPlugins(mOutputHandle));

    ZIRK_TRY(closePools());
    releaseFFTs();
    mInitialized = false;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "closeInternal", "Closed.\n");
    return ZIRK_OK;
}

// Releases the units that the host has not released. This must happen before close() frees the pools, connections and
// plugins that these units use.
ZIRK_RESULT SystemI::releaseHostUnits()
{
    while (DSPI *unit = mHostUnits.first())
    {
        mHostUnits.unlink(unit);
        if (!unit->mJob.is(DSP_RELEASING))
            ZIRK_TRY(unit->release());
    }
    return ZIRK_OK;
}

void SystemI::freeChannels()
{
    for (int i = 0; i < mNumChannels; ++i)
    {
        mChannel[i].saveHandleNumber(); // so that the next system doesn't use the same handles again
        mChannel[i].~ChannelI();
    }
    MemPool::global().free(mChannel);
    mChannel = nullptr;
    Owned<DeferredEndCallbacks>(std::exchange(mDeferredEndCallbacks, nullptr));
    mNumChannels = 0;
    mNumChannelsPlaying = 0;
}

ZIRK_RESULT SystemI::closePools()
{
    Owned<DSPJobList>(std::exchange(mDSPJobList, nullptr));
    Owned<SleepingVoices>(std::exchange(mSleepingVoices, nullptr));
    mDSPBufferPool.close();
    if (mConnectionPool)
    {
        int connectionsRemaining = 0;
        mConnectionPool->getUsedCount(&connectionsRemaining);
        ZIRK_CHECK(connectionsRemaining == 0);
        Owned<ConnectionPool>(std::exchange(mConnectionPool, nullptr));
    }
    mFadePointPool.close();
    ZIRK_TRY(closePool(mDSPCachePool, "mDSPCachePool"));
    ZIRK_TRY(closePool(mDSPLevelsPool, "mDSPLevelsPool"));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::closePool(MemPool &pool, const char *name)
{
    if (const uint32_t remaining = pool.currentBytes())
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SystemI", "closeInternal",
                 "%s not cleaned up properly!. %u bytes remaining.\n", name, remaining);
    return pool.close();
}

ZIRK_RESULT SystemI::releasePlugins()
{
    if (mPluginFactory)
        ZIRK_TRY(mPluginFactory->release(true));
    mPluginFactory = nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::release()
{
    ZIRK_REQUIRE(!isInsideCall(), ZIRK_ERR_WRONG_THREAD);
    ZIRK_REQUIRE(!belongsToRuntime(), ZIRK_ERR_NOT_SUPPORTED);
    ZIRK_TRY(refuseCloseWhileSuspended("release"));
    if (mInitialized)
        ZIRK_TRY(closeInternal(false));
    // Background threads may still be loading sounds with this system. The release of a sound waits for the thread that
    // loads this sound. So the sounds are released before everything else.
    while (SoundI *remaining = mSounds.first())
    {
        while (remaining->mSubSoundParent)
            remaining = remaining->mSubSoundParent;
        ZIRK_TRY(remaining->release());
    }
    while (SoundGroupI *remaining = mSoundGroups.first())
        ZIRK_TRY(remaining->releaseInternal());
    // The following objects may exist even if init was never called.
    ZIRK_TRY(releaseHostUnits());
    ZIRK_TRY(releaseReverbsAndGeometry());
    releaseOutput();
    ZIRK_TRY(releasePlugins());
    ZIRK_TRY(gGlobal.decRef());
    gGlobal.mHostCallbacks.remove(mSystemIndex);
    gGlobal.mSystem[mSystemIndex] = nullptr; // from here on, no other thread can begin to use the system
    const uint32_t slot = mSystemIndex;
    while (gGlobal.mSystemUsers[slot])
        ZIRK_OS_Time_Sleep(1);
    PoolDelete()(this);
    gGlobal.mIsTaken[slot] = false;
    return ZIRK_OK;
}

// ------------------------------------------------------------------------------------------- other calls

ZIRK_RESULT SystemI::getVersion(unsigned int *version, unsigned int *buildnumber)
{
    give(version, ZIRK_VERSION);
    give(buildnumber, ZIRK_BUILD_NUMBER);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::createSoundGroup(const char *name, SoundGroupI *&soundgroup)
{
    soundgroup = nullptr;
    Owned<SoundGroupI> group = make<SoundGroupI>(this);
    ZIRK_REQUIRE(group, ZIRK_ERR_NO_MEMORY);
    if (name)
        ZIRK_TRY(group->setName(name));
    soundgroup = group.release();
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getMasterSoundGroup(SoundGroupI *&soundgroup)
{
    soundgroup = mMasterSoundGroup;
    return soundgroup ? ZIRK_OK : ZIRK_ERR_NOT_INITIALISED;
}

ZIRK_RESULT SystemI::mixerSuspend()
{
    if (!mInitialized || mMixerSuspended)
        return ZIRK_OK;
    // A thread that is mixing can't stop the mixer: it would wait for its own end.
    ZIRK_REQUIRE(!isMixing() && !isInMixerThread(), ZIRK_ERR_WRONG_THREAD);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "mixerSuspend", "Suspending output.\n");
    const OutputDescription &output = mOutput->mDescription;
    mSearch.cancel();
    ZIRK_TRY(setRecordingsSuspended(true));
    if (output.mixersuspend)
        ZIRK_TRY(output.mixersuspend(mOutput->state(), true));
    if (output.restartOnSuspend)
        ZIRK_TRY(stopDriver());
    else
    {
        // The host may get a callback when the threads of the output end. While this scope exists, the host can't
        // restart the output in that callback.
        const ReconfigureScope reconfigure(this);
        ZIRK_TRY(mOutput->stop());
    }
    mMixerSuspended = true;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::mixerResume()
{
    if (!mInitialized || !mMixerSuspended)
        return ZIRK_OK;
    // A thread that is mixing can't start a device.
    ZIRK_REQUIRE(!isMixing() && !isInMixerThread(), ZIRK_ERR_WRONG_THREAD);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "mixerResume", "Resuming output.\n");
    mMixerSuspended = false;
    bool isStarted = false;
    if (mOutput->mInitialized) // otherwise mixerSuspend has closed the output
    {
        const ReconfigureScope reconfigure(this);
        isStarted = mOutput->start() == ZIRK_OK;
    }
    if (!isStarted) // the device is missing: searches for it, as if it had failed during playback
        ZIRK_TRY(mOutput->mDescription.searchdevices ? waitForDevice() : restartDriver());
    if (mOutput->mDescription.mixersuspend)
        ZIRK_TRY(mOutput->mDescription.mixersuspend(mOutput->state(), false));
    ZIRK_TRY(setRecordingsSuspended(false));
    return ZIRK_OK;
}
