// Starts, runs and ends the threads of the engine. The type of a thread selects its priority, its stack size and the
// processors on which it runs (affinity).
#include "runtime/thread.h"
#include "runtime/debug.h"
#include "runtime/disk.h"
#include "runtime/global.h"
#include "runtime/memory_tracking.h"
#include "runtime/strings.h"
#include "zirk.h"

namespace
{
struct Attributes
{
    ZIRK_THREAD_AFFINITY affinity;
    ZIRK_THREAD_PRIORITY priority;
    ZIRK_THREAD_STACK_SIZE stackSize;
};
} // namespace

// Default affinities. The mixer thread, the event runtime's update thread, and all other threads have a group number
// each. Platforms can map each group to certain processor cores.
constexpr ZIRK_THREAD_AFFINITY kMixerGroup = ZIRK_THREAD_AFFINITY_DEFAULT + 1;
constexpr ZIRK_THREAD_AFFINITY kUpdateGroup = ZIRK_THREAD_AFFINITY_DEFAULT + 2;
constexpr ZIRK_THREAD_AFFINITY kOtherGroup = ZIRK_THREAD_AFFINITY_DEFAULT + 3;

// One entry for each ZIRK_THREAD_TYPE.
constexpr Attributes kDefaultAttributes[ZIRK_THREAD_TYPE_MAX] = {
    {kMixerGroup, ZIRK_THREAD_PRIORITY_EXTREME, 0x14000},   // mixer
    {kOtherGroup, ZIRK_THREAD_PRIORITY_CRITICAL, 0x4000},   // feeder: passes mixed blocks to the device
    {kOtherGroup, ZIRK_THREAD_PRIORITY_VERY_HIGH, 0x18000}, // stream
    {kOtherGroup, ZIRK_THREAD_PRIORITY_HIGH, 0x10000},      // file
    {kOtherGroup, ZIRK_THREAD_PRIORITY_HIGH, 0x1C000},      // non-blocking open
    {kOtherGroup, ZIRK_THREAD_PRIORITY_HIGH, 0x4000},       // record
    {kOtherGroup, ZIRK_THREAD_PRIORITY_LOW, 0xC000},        // geometry
    {kOtherGroup, ZIRK_THREAD_PRIORITY_MEDIUM, 0x20000},    // profiler
    {kUpdateGroup, ZIRK_THREAD_PRIORITY_MEDIUM, 0x18000},   // event runtime: update
    {kOtherGroup, ZIRK_THREAD_PRIORITY_MEDIUM, 0x18000},    // event runtime: bank load
    {kOtherGroup, ZIRK_THREAD_PRIORITY_MEDIUM, 0x18000},    // event runtime: sample load
    {kOtherGroup, ZIRK_THREAD_PRIORITY_VERY_HIGH, 0x4000},  // convolution
    {kOtherGroup, ZIRK_THREAD_PRIORITY_VERY_HIGH, 0x4000},  // convolution, second thread
};
// For threads of type -1.
constexpr Attributes kAttributesWithoutType = {0, ZIRK_THREAD_PRIORITY_MEDIUM, 0x20000};

ZIRK_RESULT ZIRK_Thread_SetAttributes(ZIRK_THREAD_TYPE type, ZIRK_THREAD_AFFINITY affinity,
                                      ZIRK_THREAD_PRIORITY priority, ZIRK_THREAD_STACK_SIZE stacksize)
{
    ZIRK_ASSERT(type < ZIRK_THREAD_TYPE_MAX, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(type >= 0, ZIRK_ERR_BAD_ARGUMENT);
    const Attributes &defaults = kDefaultAttributes[type];
    gGlobal.mThreadAffinity[type] = affinity == ZIRK_THREAD_AFFINITY_DEFAULT ? defaults.affinity : affinity;
    gGlobal.mThreadPriority[type] = priority == ZIRK_THREAD_PRIORITY_DEFAULT ? defaults.priority : priority;
    gGlobal.mThreadStackSize[type] = stacksize == ZIRK_THREAD_STACK_SIZE_DEFAULT ? defaults.stackSize : stacksize;
    return ZIRK_OK;
}

// The same function under a second name: see "ZIRK5_" in zirk.h.
ZIRK_API ZIRK_RESULT ZIRK5_Thread_SetAttributes(ZIRK_THREAD_TYPE, ZIRK_THREAD_AFFINITY, ZIRK_THREAD_PRIORITY,
                                                ZIRK_THREAD_STACK_SIZE)
    __attribute__((alias("ZIRK_Thread_SetAttributes")));

ZIRK_RESULT Thread::initThread(const char *name, Function function, void *argument, ZIRK_THREAD_TYPE type,
                               bool waitsForWakeup, uint32_t sleepMs, ThreadOwner *owner, bool looping)
{
    ZIRK_ASSERT(name, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(type < ZIRK_THREAD_TYPE_MAX, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(type >= -1, ZIRK_ERR_BAD_ARGUMENT);
    const Attributes attributes = type < 0 ? kAttributesWithoutType
                                           : Attributes{gGlobal.mThreadAffinity[type], gGlobal.mThreadPriority[type],
                                                        gGlobal.mThreadStackSize[type]};
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Thread", __func__,
             "Init %s. Affinity: 0x%llX, Priority: 0x%X, Stack Size: %d, Semaphore: %s, Sleep Time: %d, Looping: %s.\n",
             name, static_cast<unsigned long long>(attributes.affinity), uint32_t(attributes.priority),
             int(attributes.stackSize), waitsForWakeup ? "Yes" : "No", int(sleepMs), looping ? "Yes" : "No");

    ZIRK_strcpy_safe(mName, name, sizeof mName);
    mFunction = function;
    mArgument = argument;
    mType = type;
    mSleepMs = sleepMs;
    mOwner = owner;
    mLooping = looping;
    mRunning = false;
    if (waitsForWakeup)
        ZIRK_TRY(ZIRK_OS_Semaphore_Create(&mWakeupSemaphore));
    const ZIRK_RESULT result = ZIRK_OS_Thread_Create(mName, runThread, this, attributes.affinity, attributes.priority,
                                                     attributes.stackSize, &mHandle);
    if (result != ZIRK_OK && mWakeupSemaphore)
    {
        ZIRK_OS_Semaphore_Free(mWakeupSemaphore);
        mWakeupSemaphore = nullptr;
    }
    ZIRK_TRY(result);
    mRunning.wait(false);
    notifyHost(ZIRK_SYSTEM_CALLBACK_THREADCREATED);
    return ZIRK_OK;
}

ZIRK_RESULT Thread::runThread(void *thread)
{
    static_cast<Thread *>(thread)->run();
    return ZIRK_OK;
}

// The system to which the calling thread belongs; null in host threads, and in threads that count as host threads.
[[gnu::tls_model("initial-exec")]] static constinit thread_local const ThreadOwner *gInternalThreadOwner = nullptr;

// Runs in the new thread: calls its function once, or repeatedly until closeThread().
void Thread::run()
{
    uint64_t id;
    ZIRK_OS_Thread_GetCurrentID(&id);
    mId = id;
    MemoryTracking::setThreadSystem(mOwner);
    // Internal threads (see isInternalThread()) sometimes wait for files. The update thread of the event runtime must
    // not wait, so it counts as a host thread. Threads of type -1 only search for devices. They never read files, so
    // either choice would be right for them.
    const bool countsAsHostThread = mType < 0 || mType == ZIRK_THREAD_TYPE_QUORIN_UPDATE;
    gInternalThreadOwner = countsAsHostThread ? nullptr : mOwner;
    mRunning = true;
    mRunning.notify_one();

    do
    {
        if (mWakeupSemaphore)
            ZIRK_OS_Semaphore_Wait(mWakeupSemaphore);
        if (!mRunning)
            break;
        if (mFunction)
            mFunction(mArgument);
        else
            threadFunction();
        if (mSleepMs)
            ZIRK_OS_Time_Sleep(mSleepMs);
    } while (mLooping && mRunning);

    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Thread", "callback", "%s finished.\n", mName);
}

ZIRK_RESULT Thread::closeThread()
{
    if (!mRunning)
        return ZIRK_OK;
    if (mLooping)
        mRunning = false;
    if (mWakeupSemaphore)
        ZIRK_TRY(ZIRK_OS_Semaphore_Signal(mWakeupSemaphore));
    {
        const DiskLoan loan; // if the caller has reserved the disk, the ending thread may still finish its reads
        ZIRK_TRY(ZIRK_OS_Thread_Join(mHandle));
    }
    mRunning = false;
    if (mWakeupSemaphore)
        ZIRK_TRY(ZIRK_OS_Semaphore_Free(mWakeupSemaphore));
    mWakeupSemaphore = nullptr;
    notifyHost(ZIRK_SYSTEM_CALLBACK_THREADDESTROYED);
    mHandle = nullptr;
    mId = 0;
    return ZIRK_OK;
}

ZIRK_RESULT Thread::wakeupThread()
{
    return mWakeupSemaphore ? ZIRK_OS_Semaphore_Signal(mWakeupSemaphore) : ZIRK_OK;
}

// Calls the system callback of the owner. If all systems share this thread, mOwner is null, and the system callback
// that was set last is called.
void Thread::notifyHost(ZIRK_SYSTEM_CALLBACK_TYPE type)
{
    if (mOwner)
        gGlobal.mHostCallbacks.call(mOwner->mSystemIndex, mOwner->mHandle, type, mHandle, mName);
    else
        gGlobal.mHostCallbacks.call(type, mHandle, mName);
}

bool isInternalThread(const ThreadOwner &owner)
{
    if (gInternalThreadOwner == &owner)
        return true;
    uint64_t current;
    ZIRK_OS_Thread_GetCurrentID(&current);
    for (const auto &id : gGlobal.mAsyncThreadId)
        if (id == current)
            return true;
    for (const auto &id : gGlobal.mFileThreadId)
        if (id == current)
            return true;
    return false;
}
