// Creates and releases a runtime.
#include "manager/manager.h"

#include "playback/resource.h"
#include "runtime/errorcallback.h"
#include "runtime/firstfailure.h"
#include "runtime/global.h"
#include "runtime/memory_tracking.h"
#include "system/systemi.h"
#include "zirk.h"

// --- Creation and release

ZIRK_RESULT Manager::create(Manager **result)
{
    ZIRK::System *system;
    ZIRK_TRY(ZIRK_System_Create(&system, ZIRK_VERSION));
    Owned<Manager> manager = make<Manager>();
    if (manager)
        manager->mPlayback = make<PlaybackSystem>();
    const ZIRK_RESULT createResult =
        manager && manager->mPlayback ? SystemI::validate(system, &manager->mEngine, nullptr) : ZIRK_ERR_NO_MEMORY;
    if (createResult != ZIRK_OK)
    {
        system->release();
        return createResult;
    }
    manager->mSystem = system; // the engine as the host sees it; mEngine is its implementation
    manager->applySettingsDefaults();

    // The indices are used in turn, so that the index of a released runtime stays free for as long as possible. Until
    // that index is reused, handles of the released runtime can't be mistaken for handles of another runtime.
    static std::atomic<int> nextIndex = 0;
    const int startIndex = nextIndex;
    for (int i = 0; i < kMaxRuntimes; ++i)
    {
        Runtime *noRuntime = nullptr;
        manager->mIndex = (startIndex + i) % kMaxRuntimes;
        if (!gRuntimes[manager->mIndex].compare_exchange_strong(noRuntime, manager.get()))
            continue;
        nextIndex = (manager->mIndex + 1) % kMaxRuntimes;
        RuntimeScope::open(manager->mIndex); // from now on, the host can call the runtime
        *result = manager.release();
        return ZIRK_OK;
    }
    system->release();
    return ZIRK_ERR_NO_MEMORY;
}

ZIRK_RESULT Manager::init(int maxChannels, uint32_t flags, uint32_t engineFlags, void *extraDriverData)
{
    ZIRK_REQUIRE(!mAsyncManager, ZIRK_ERR_AFTER_INIT);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Manager", "init",
             "maxchannels = %d quorinflags = %08x flags %08x extradriverdata %p.\n", maxChannels, flags, engineFlags,
             extraDriverData);
    engineFlags |= ZIRK_INIT_VOL0_VIRTUAL;
    if (flags & ZIRK_QUORIN_INIT_MEMORY_TRACKING)
        engineFlags |= ZIRK_INIT_MEMORY_TRACKING;
    if (flags & ZIRK_QUORIN_INIT_LIVE_UPDATE)
    {
        engineFlags |= ZIRK_INIT_PROFILE_ENABLE;
        gGlobal.mProfilingForced = true;
    }
    // If this fails, the host may choose another output and try again, because nothing else was initialised yet.
    ZIRK_TRY(mSystem->init(maxChannels, engineFlags, extraDriverData));
    if (mEngine->mMixesInUpdate && !(flags & ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Manager", "init",
                 "WARNING : _NRT output mode being used, forcing ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE.\n");
        flags |= ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE;
    }
    mMaxChannels = maxChannels;
    mFlags = flags;

    // Memory tracking counts what is allocated below as memory of the engine, not of a single object.
    const MemoryTracking::ThreadSystemScope system(mEngine);
    const MemoryTracking::ThreadOwnerScope owner(nullptr);
    ZIRK_RESULT result = mHandles.open(mIndex, int(mSettings.handleinitialsize));
    if (result == ZIRK_OK)
        result = mModels.init(this);
    if (result == ZIRK_OK)
        result = initServices();
    if (result != ZIRK_OK)
    {
        close();
        return result;
    }
    mIsInitialized.store(true, std::memory_order_release);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Manager", "init", "done.\n");
    return ZIRK_OK;
}

ZIRK_RESULT Manager::initServices()
{
    const bool isAsynchronous = !(mFlags & ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE);
    mAsyncManager = make<AsyncManager>(*this);
    ZIRK_ASSERT_TEXT(mAsyncManager, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(
        mAsyncManager->init(isAsynchronous, float(mSettings.quorinupdateperiod) * 0.001f, mSettings.commandqueuesize));
    // Each pass must schedule all sounds that start before the next pass has scheduled its own.
    constexpr float kPassesAhead = 2;
    const float lookaheadSeconds = std::max(mAsyncManager->updatePeriod(), 0.0f) * kPassesAhead;
    ZIRK_TRY(mPlayback->init({.system = mSystem,
                              .models = &mModels,
                              .runtimeFlags = mFlags,
                              .core = mEngine,
                              .lookahead = Ticks(lookaheadSeconds * float(kTicksPerSecond)),
                              .streamingScheduleDelay = mSettings.streamingscheduledelay,
                              .idleSampleDataPoolSize = uint32_t(std::max(mSettings.idlesampledatapoolsize, 0))}));
    ZIRK_TRY(adoptEngineListener());
    ZIRK_TRY(mBankLoader.init(mSystem, !(mFlags & ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE)));
    return createRuntimeTools(*this, &mTools);
}

// The host may have placed the engine's listener already. All listeners of the runtime then begin at that place.
ZIRK_RESULT Manager::adoptEngineListener()
{
    ZIRK_3D_ATTRIBUTES placed;
    ZIRK_TRY(mSystem->get3DListenerAttributes(0, &placed.position, &placed.velocity, &placed.forward, &placed.up));
    if (std::memcmp(&placed, &kDefaultPosition, sizeof(placed)) == 0)
        return ZIRK_OK;
    for (int i = 0; i < kMaxListeners; ++i)
    {
        mListeners[i].attributes = placed;
        mListeners[i].attenuationPosition = placed.position;
        PlaybackListener &listener = mPlayback->mListeners[i];
        listener.attributes = placed;
        listener.isPlaced = true;
    }
    return ZIRK_OK;
}

void Manager::close()
{
    const RuntimeWorkScope work;
    mIsInitialized = false;
    if (mAsyncManager)
        mAsyncManager->stop();
    mTools.reset();
    ZIRK_CHECK(mBankLoader.release() == ZIRK_OK);
    ZIRK_CHECK(mLiveUpdateLoader.release(/*mayWait*/ false) == ZIRK_OK);
    // Deletes the banks of live updates that were received but not applied.
    for (BankLoadEntry entry; mLiveUpdateLoader.popResult(&entry) == ZIRK_OK;)
        PoolDelete()(entry.bank);
    if (mPlayback && mPlayback->mSystem)
        mPlayback->releaseAllEvents();
    while (ShadowBank *shadow = mBanks.first())
        unloadBankNow(*shadow);
    releaseHotswapBank();
    mPlayback.reset();
    mAsyncManager.reset();
    mHandles.close();
    if (std::exchange(mEngine, nullptr))
    {
        mSystem->mixerResume(); // a suspended engine can't be released
        ZIRK_CHECK(mSystem->release() == ZIRK_OK);
    }
    mBanksOfHostSounds.clear();
}

void Manager::refuseNewBanks()
{
    const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
    mIsReleasing = true;
}

ZIRK_RESULT Manager::release()
{
    // The engine can't be released from one of its own calls or callbacks.
    ZIRK_REQUIRE(!mEngine || !mEngine->isInsideCall(), ZIRK_ERR_WRONG_THREAD);
    // Waits for the calls of other threads. Fails if another thread is already releasing the runtime.
    ZIRK_REQUIRE(RuntimeScope::close(mIndex), ZIRK_ERR_BAD_HANDLE);
    if (isInitialized()) // executes the last commands of other threads, because some own memory
        mAsyncManager->flush(/*waitForSamples*/ false);
    close();
    gRuntimes[mIndex] = nullptr;
    PoolDelete()(this);
    return ZIRK_OK;
}

// --- The update pass

ZIRK_RESULT Manager::update(TimeStamp *timer)
{
    FirstFailure result;
    result.note(updateBanks());
    result.note(mPlayback->mSoundLoader->update());
    result.note(mPlayback->mResourceLoader->update());
    result.note(mPlayback->update(timer));
    if (mTools)
        mTools->update();
    return result;
}

// --- EventServices

std::optional<AsyncManager::EngineAndApiLockScope> Manager::enterLock()
{
    return std::optional<AsyncManager::EngineAndApiLockScope>(std::in_place, *mAsyncManager);
}

ZIRK_RESULT Manager::loadSampleData(WaveformResourceModel &waveform, BankTag bank, SampleReference **sample)
{
    return ::loadSampleData(*mPlayback, waveform, bank, sample);
}

ZIRK_RESULT Manager::addBankDependentEvent(EventModel &event, BankTag tag)
{
    RuntimeBankModel *bank = findBank(tag);
    return bank ? bank->mDependentEvents.pushBack(&event) : ZIRK_OK;
}

void Manager::removeBankDependentEvent(EventModel &event, BankTag tag)
{
    if (RuntimeBankModel *bank = findBank(tag))
        bank->mDependentEvents.remove(&event);
}
