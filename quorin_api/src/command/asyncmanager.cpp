// mRuntime.mSystem and mRuntime.mEngine are the same engine: the first is its public class, the second the
// implementation.
#include "command/asyncmanager.h"

#include "command/command.h"
#include "runtime/errorcallback.h"
#include "runtime/firstfailure.h"
#include "runtime/memory_tracking.h"
#include "system/systemi.h"
#include "zirk.hpp"

// The manager whose update pass the calling thread is running, or null.
static constinit thread_local const AsyncManager *gPassManager = nullptr;
// One bit for each event runtime (there can be several). It is set while the calling thread runs a callback in which
// the host must not wait for the API lock of that runtime.
static constinit thread_local uint32_t gMustNotWaitFor = 0;

// Usually the mixer wakes the update thread. If the mixer hasn't finished a block for this many milliseconds, the
// host's System::update wakes the thread.
constexpr uint32_t kMixerIdleMs = 50;

// --- Creation and release

ZIRK_RESULT AsyncManager::init(bool asynchronous, float updatePeriodSeconds, uint32_t queueSize)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "AsyncManager", "init", "manager %p isAsync %d updatePeriod %.02f\n",
             static_cast<void *>(&mRuntime), int(asynchronous), double(updatePeriodSeconds));
    ZIRK_TRY(mLock.create());
    ZIRK_TRY(mUpdateLock.create());
    ZIRK_TRY(mPassLock.create());
    ZIRK_TRY(mCallbackLock.create());
    ZIRK_TRY(mQueue.init(queueSize));
    if (asynchronous)
    {
        unsigned int blockSize = 0;
        int rate = 0;
        ZIRK_TRY(mRuntime.mSystem->getDSPBufferSize(&blockSize, nullptr));
        ZIRK_TRY(mRuntime.mSystem->getSoftwareFormat(&rate, nullptr, nullptr));
        ZIRK_ASSERT_TEXT(blockSize > 0, "sysi->mDSPBlockSize > 0", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT_TEXT(rate > 0, "sysi->mDSPSampleRate > 0", ZIRK_ERR_INTERNAL_FAULT);
        const float blockSeconds = float(blockSize) / float(rate);
        mBlocksPerUpdate = std::max(1, int(updatePeriodSeconds / blockSeconds + 0.5f));
        mUpdatePeriod = float(mBlocksPerUpdate) * blockSeconds;
        ZIRK_TRY(ZIRK_OS_Semaphore_Create(&mWakeSignal));
        mIsAsynchronous = true;
        ZIRK_TRY(mThread.initThread("ZIRK Quorin update thread", threadLoop, this, ZIRK_THREAD_TYPE_QUORIN_UPDATE,
                                    /*waitsForWakeup*/ false, /*sleepMs*/ 0, mRuntime.mEngine, /*looping*/ false));
    }
    ZIRK_TRY(mRuntime.mEngine->setInternalCallback(0, systemCallback, this));
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "AsyncManager", "init", "done\n");
    return ZIRK_OK;
}

void AsyncManager::stop()
{
    mIsStopping = true;
    mRuntime.mEngine->setInternalCallback(0, nullptr, nullptr);
    if (std::exchange(mIsAsynchronous, false))
    {
        ZIRK_OS_Semaphore_Signal(mWakeSignal);
        mThread.closeThread();
    }
}

AsyncManager::~AsyncManager()
{
    stop();
    if (mWakeSignal)
        ZIRK_OS_Semaphore_Free(mWakeSignal);
}

// --- The API lock

ZIRK_RESULT AsyncManager::enterLock()
{
    // In these cases, the thread that holds the lock may be waiting for the calling thread.
    const bool mustNotWait =
        gMustNotWaitFor >> mRuntime.mIndex & 1 || mRuntime.mEngine->isMixing() || mRuntime.mEngine->isInMixerThread();
    if (mustNotWait)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "AsyncManager", "enterCommandQueueLock",
                 "Cannot call blocking Quorin commands from the callback on this thread.\n");
        return ZIRK_ERR_WRONG_THREAD;
    }
    return mRuntime.mEngine->enterHostLock(mLock.get());
}

bool AsyncManager::isInPass() const
{
    return gPassManager == this;
}

bool AsyncManager::mayWait() const
{
    return !isInPass() && !mRuntime.mEngine->isInsideCall(); // isInsideCall: in a call or a callback of the engine
}

bool AsyncManager::isInHostCallback() const
{
    return isInPass() && mRuntime.mEngine->isInsideCall();
}

AsyncManager::EngineAndApiLockScope::EngineAndApiLockScope(AsyncManager &manager) : mManager(manager)
{
    mResult = mEngineLock.lockSystem(manager.mRuntime.mEngine);
    if (mResult == ZIRK_OK)
        mResult = manager.enterLock();
}

AsyncManager::EngineAndApiLockScope::~EngineAndApiLockScope()
{
    if (mResult == ZIRK_OK)
        mManager.leaveLock();
}

ZIRK_RESULT APILockScope::enterLock(Runtime &runtime)
{
    AsyncManager *manager = runtime.mAsyncManager.get();
    if (!manager)
        return ZIRK_OK;
    if (manager->isInPass()) // commands from a callback are executed immediately, and may call the engine
        ZIRK_TRY(mEngineLock.lockSystem(runtime.mEngine));
    ZIRK_TRY(manager->enterLock());
    mManager = manager;
    return ZIRK_OK;
}

// --- The mixer wakes the update thread

ZIRK_RESULT AsyncManager::systemCallback(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *mustNotWait,
                                         void *manager)
{
    AsyncManager *self = static_cast<AsyncManager *>(manager);
    const uint32_t runtimeBit = 1u << self->mRuntime.mIndex;
    switch (type)
    {
    case INTERNAL_MIXBLOCK:
        self->onBlockMixed();
        break;
    case INTERNAL_ENTERUSERCALLBACK:
        gMustNotWaitFor |= mustNotWait ? runtimeBit : 0;
        break;
    case INTERNAL_LEAVEUSERCALLBACK:
        gMustNotWaitFor &= ~runtimeBit;
        break;
    }
    return ZIRK_OK;
}

void AsyncManager::onBlockMixed()
{
    if (!mIsAsynchronous)
        return;
    mLastWakeMs = nowMs();
    if (++mBlockCount >= mBlocksPerUpdate && mIsThreadWaiting.exchange(false))
    {
        mBlockCount = 0;
        ZIRK_OS_Semaphore_Signal(mWakeSignal);
    }
}

void AsyncManager::wakeIfMixerIsIdle()
{
    const uint32_t now = nowMs();
    if (now - mLastWakeMs <= kMixerIdleMs)
        return;
    mLastWakeMs = now;
    ZIRK_OS_Semaphore_Signal(mWakeSignal);
}

void AsyncManager::wakeUpdateThread()
{
    if (mIsAsynchronous && mIsThreadWaiting.exchange(false))
        ZIRK_OS_Semaphore_Signal(mWakeSignal);
}

ZIRK_RESULT AsyncManager::threadLoop(void *manager)
{
    AsyncManager *self = static_cast<AsyncManager *>(manager);
    // gPassManager is set between the passes, too, because reportFailure below may call the host. The commands that the
    // host gives in this callback are then executed immediately.
    gPassManager = self;
    while (!self->mRuntime.isInitialized() && !self->mIsStopping)
        ZIRK_OS_Time_Sleep(5);
    while (!self->mIsStopping)
    {
        self->mIsThreadWaiting = true;
        ZIRK_OS_Semaphore_Wait(self->mWakeSignal);
        if (self->mIsStopping)
            break;
        const ZIRK_RESULT result = self->runPass();
        self->mLastPassResult = result;
        if (result == ZIRK_OK)
            continue;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "AsyncManager", "asyncThreadLoop", "System::update returned error %d.\n",
                 int(result));
        reportFailure(result, Kind::System, 0, "System::Update", "");
    }
    return ZIRK_OK;
}

// --- The host's side

ZIRK_RESULT AsyncManager::update()
{
    ZIRK_REQUIRE(mayWait(), ZIRK_ERR_WRONG_THREAD);
    const CritScope updateLock(mUpdateLock);
    ZIRK_TRY(enterLock());
    mQueue.commit();
    leaveLock();
    if (mIsAsynchronous)
        wakeIfMixerIsIdle();
    else
        mLastPassResult = runPass();
    executeDeferredCallbacks();
    return mLastPassResult;
}

AsyncManager::OfflineMixerPause::OfflineMixerPause(AsyncManager &manager) : mManager(manager)
{
    ++mManager.mRuntime.mEngine->mWaitingCalls; // an offline mixer renders nothing until this is 0 again
}

AsyncManager::OfflineMixerPause::~OfflineMixerPause()
{
    --mManager.mRuntime.mEngine->mWaitingCalls;
}

ZIRK_RESULT AsyncManager::flush(bool waitForSamples)
{
    ZIRK_REQUIRE(mayWait(), ZIRK_ERR_WRONG_THREAD);
    FirstFailure result;
    mLastPassResult = ZIRK_OK; // errors from before this flush don't count
    result.note(update());
    const OfflineMixerPause pause(*this);
    // A pass that is running now may have started before update() committed the commands, so wait for two passes.
    for (const uint32_t passCountBefore = mPassCount; mIsAsynchronous && mPassCount - passCountBefore < 2;
         ZIRK_OS_Time_Sleep(1))
        wakeUpdateThread();
    result.note(mLastPassResult);
    while (mRuntime.isLoadingBanks() || (waitForSamples && mRuntime.isLoadingSamples()))
    {
        wakeUpdateThread();
        ZIRK_OS_Time_Sleep(1);
        result.note(update());
    }
    return result;
}

void AsyncManager::executeDeferredCallbacks()
{
    for (;;)
    {
        Owned<DeferredCallback> callback;
        {
            const CritScope lock(mCallbackLock);
            if (mDeferredCallbacks.isEmpty())
                return;
            callback = std::move(mDeferredCallbacks.first());
            mDeferredCallbacks.removeAt(0);
        }
        const EngineAndApiLockScope scope(*this);
        CallbackTarget *target = scope.result() == ZIRK_OK ? findObject<CallbackTarget>(callback->instance) : nullptr;
        // `target` is null if the instance was released meanwhile. The callback's marker, beat and nested beat share
        // one address, because they are members of a union.
        if (target)
            target->executeCallback(callback->type, &callback->marker);
    }
}

ZIRK_RESULT AsyncManager::deferCallback(Owned<DeferredCallback> callback)
{
    const CritScope lock(mCallbackLock);
    ZIRK_TRY(mDeferredCallbacks.pushBack());
    mDeferredCallbacks.last() = std::move(callback);
    return ZIRK_OK;
}

// --- The pass

// If a step fails, the next steps run nevertheless. Returns the first error.
ZIRK_RESULT AsyncManager::runPass()
{
    const CritScope pass(mPassLock);
    const RuntimeWorkScope work;
    // Memory tracking adds what the pass allocates to the memory of this engine. The memory belongs to no event or bus,
    // unless a function that the pass calls sets an owner.
    const MemoryTracking::ThreadSystemScope system(mRuntime.mEngine);
    const MemoryTracking::ThreadOwnerScope owner(nullptr);
    const AsyncManager *previousManager = std::exchange(gPassManager, this);
    FirstFailure result;
    mTimer.stampIn(); // starts a measurement of the CPU usage, which stampOut ends
    result.note(mRuntime.executeSystemCallback(ZIRK_QUORIN_SYSTEM_CALLBACK_PREUPDATE));
    result.note(mRuntime.cacheClocks()); // reads the mixer's clocks, which the whole pass uses
    result.note(processCommands());
    result.note(mRuntime.update(&mTimer));
    result.note(mRuntime.executeSystemCallback(ZIRK_QUORIN_SYSTEM_CALLBACK_POSTUPDATE));
    mTimer.stampOut(kMeterSmoothing);
    gPassManager = previousManager;
    ++mPassCount;
    return result;
}

ZIRK_RESULT AsyncManager::processCommands()
{
    ZIRK_OS_CriticalSection_Enter(mLock.get());
    const uint32_t queuedBytes = mQueue.beginRead();
    ZIRK_QUORIN_BUFFER_INFO &usage = mRuntime.mBufferUsage.commandqueue;
    usage.currentusage = int(0.9f * float(queuedBytes) + 0.1f * float(usage.currentusage)); // slightly smoothed
    usage.peakusage = std::max(usage.peakusage, int(queuedBytes));
    usage.capacity = int(mQueue.capacity());
    leaveLock();
    for (int i = 0; i < mPrinters.count(); ++i) // by index: a callback may add a printer
        mPrinters[i]->startFrame(/*hasCommands*/ queuedBytes > 0);
    if (queuedBytes > 0)
    {
        while (QueuedCommand *command = mQueue.next())
            execute(*command);
        ZIRK_OS_CriticalSection_Enter(mLock.get());
        mQueue.endRead();
        leaveLock();
    }
    FirstFailure result;
    result.note(mCommandSources.isEmpty() ? ZIRK_OK : updateCommandSources());
    for (int i = 0; i < mPrinters.count(); ++i)
        mPrinters[i]->finishFrame();
    result.note(mRuntime.applyDeferredCalls()); // starts and seeks that have waited for all other commands
    return result;
}

ZIRK_RESULT AsyncManager::updateCommandSources()
{
    const EngineAndApiLockScope lock(*this);
    ZIRK_TRY(lock.result());
    FirstFailure result;
    for (int i = 0; i < mCommandSources.count(); ++i)
        result.note(mCommandSources[i]->update());
    for (int i = mCommandSources.count() - 1; i >= 0; --i)
        if (mCommandSources[i]->isReleased())
            mCommandSources.removeAt(i);
    return result;
}

bool AsyncManager::executesImmediately(uint32_t object) const
{
    const CallbackTarget *event = findObject<CallbackTarget>(object); // null if the object isn't an event instance
    return isInPass() && (!event || event->mIsCreated);
}

ZIRK_RESULT AsyncManager::makeRoom(uint32_t size)
{
    return mQueue.makeRoom(size, &mRuntime.mBufferUsage.commandqueue);
}

void AsyncManager::execute(QueuedCommand &command)
{
    for (int i = 0; command.type->isCaptured && i < mPrinters.count(); ++i)
        mPrinters[i]->print(command);
    if (const ZIRK_RESULT result = command.type->onUpdate(command))
        reportFailedCommand(command, result);
}

void AsyncManager::reportFailedCommand(const QueuedCommand &command, ZIRK_RESULT result)
{
    if (!isErrorReportWanted())
        return;
    ArgumentText text;
    command.type->formatArguments(command, text);
    reportFailure(result, command.type->kind, command.object, command.type->name, text.text());
}

ZIRK_RESULT runCommand(QueuedCommand &command)
{
    AsyncManager &manager = *runtimeOf(command.object)->mAsyncManager;
    // A query only reads something, so it is queued only for a capture.
    const bool isQueued = !command.type->isQuery || manager.isCapturing();
    const bool isImmediate = manager.executesImmediately(command.object); // the host calls in a callback of the pass
    if (isQueued && !isImmediate)
        ZIRK_TRY(manager.makeRoom(command.size)); // fails before onCall has changed anything
    const ZIRK_RESULT result = command.type->onCall(command);
    // kSkipUpdate means that onCall has succeeded, and that onUpdate would have nothing to do.
    if (result != ZIRK_OK || !isQueued)
        return result == kSkipUpdate ? ZIRK_OK : result;
    if (isImmediate)
        manager.execute(command);
    else
        manager.add(command);
    return ZIRK_OK;
}

// --- Captures and replays

ZIRK_RESULT AsyncManager::addPrinter(Owned<CommandPrinter> printer)
{
    ZIRK_TRY(mPrinters.pushBack());
    mPrinters.last() = std::move(printer);
    return ZIRK_OK;
}

Owned<CommandPrinter> AsyncManager::removePrinter(const CommandPrinter *printer)
{
    const EngineAndApiLockScope lock(*this); // the host's threads read the list in isCapturing
    Owned<CommandPrinter> removed;
    for (int i = 0; i < mPrinters.count() && !removed; ++i)
        if (mPrinters[i].get() == printer)
        {
            removed = std::move(mPrinters[i]);
            mPrinters.removeAt(i);
        }
    return removed;
}

ZIRK_RESULT AsyncManager::addCommandSource(Owned<CommandSource> source)
{
    ZIRK_TRY(mCommandSources.pushBack());
    mCommandSources.last() = std::move(source);
    return ZIRK_OK;
}

void AsyncManager::removeCommandSources()
{
    const PassLockScope lock(*this);
    mCommandSources.clear();
}
