// Locks and semaphores.
//
// A lock is a 32-bit word that contains the owner's thread id, or 0. So a free lock is taken with a single atomic
// operation. If the lock is taken, the thread first tries again for a moment, because most locks are only held briefly.
//
// After that, the mixer waits in the kernel's queue for this lock (a futex with priority inheritance). While the mixer
// waits there, the owner of the lock runs with the mixer's priority; otherwise a busy machine might not let the owner
// run, and the mixer would be late. Threads that hold another lock also use the queue, because the mixer may be waiting
// for them. The queue is slow, since each waiting thread must be woken up before the next can have the lock. So all
// other threads sleep briefly and try again, and only use the queue when this has failed many times.
#include "linux/os_threadid.h"
#include "runtime/debug.h"
#include "runtime/memory.h"
#include "runtime/os.h"

#include <cerrno>
#include <linux/futex.h>
#include <semaphore.h>
#include <sys/syscall.h>
#include <unistd.h>

constexpr uint32_t kMemoryTypeLock = 0x200000;
constexpr int kSemaphoreMaximum = 65535;
// A flag in `owner`. The kernel sets this flag when threads wait in the kernel's queue for the lock.
constexpr uint32_t kHasWaiters = 0x80000000;
constexpr int kAttemptsWithoutSleep = 3; // attempts to get the lock before the thread sleeps, and after each sleep
// How often a thread sleeps and tries again before it waits in the queue. In tests, 10 was too few: after the threads
// had begun to use the queue, they never stopped using it.
constexpr int kMaxSleeps = 50;
constexpr int kSleepUs = 20;

struct ZIRK_OS_CRITICALSECTION
{
    std::atomic<uint32_t> owner = 0; // the owner's thread id, perhaps with kHasWaiters; 0 if the lock is free
    uint32_t depth = 0;              // how many times the owner has entered the lock
};

// The lock of the memory pool. It is static, because a lock can't be allocated before the pool works.
static constinit ZIRK_OS_CRITICALSECTION gStaticCrit;

static bool isHeldByThisThread(const ZIRK_OS_CRITICALSECTION *crit)
{
    return (crit->owner.load(std::memory_order_relaxed) & ~kHasWaiters) == currentThreadId();
}

// Gives the lock to the thread `owner` if the lock is free.
static bool tryLock(ZIRK_OS_CRITICALSECTION *crit, uint32_t owner)
{
    uint32_t noOwner = 0;
    return crit->owner.compare_exchange_strong(noOwner, owner, std::memory_order_acquire, std::memory_order_relaxed);
}

// Waits about half a microsecond before the thread reads the lock again, because frequent reads slow down the owner:
// each of them moves the lock's cache line from the owner's processor to this one.
static void pauseBriefly()
{
    for (int i = 0; i < 10; ++i)
#if defined(__x86_64__)
        __builtin_ia32_pause();
#else
        __asm__ volatile("yield");
#endif
}

// Tries to take the lock several times within about two microseconds.
static bool tryRepeatedly(ZIRK_OS_CRITICALSECTION *crit)
{
    for (int i = 0; i < kAttemptsWithoutSleep; ++i)
    {
        pauseBriefly();
        if (crit->owner.load(std::memory_order_relaxed) == 0 && tryLock(crit, currentThreadId()))
            return true;
    }
    return false;
}

// Waits in the three ways that are explained at the top of this file.
[[gnu::noinline]] static void waitForLock(ZIRK_OS_CRITICALSECTION *crit)
{
    if (tryRepeatedly(crit))
        return;
    // gUrgentWorkCount is 0 if this thread is not rendering a block, and holds no other lock.
    for (int i = 0; i < kMaxSleeps && gUrgentWorkCount == 0; ++i)
    {
        usleep(kSleepUs);
        if (tryRepeatedly(crit))
            return;
    }
    while (syscall(SYS_futex, &crit->owner, FUTEX_LOCK_PI_PRIVATE, 0, nullptr) != 0)
    {
        usleep(kSleepUs); // an error: the owner's thread has ended or is about to end, or this kernel has no such queue
        if (tryRepeatedly(crit))
            return;
    }
    crit->owner.load(std::memory_order_acquire); // makes everything visible that the last owner wrote
}

// Counts how many times this thread has entered the lock. However often the thread enters the same lock,
// gUrgentWorkCount only counts it once.
static void countLock(ZIRK_OS_CRITICALSECTION *crit)
{
    if (crit->depth++ == 0)
        ++gUrgentWorkCount;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_Create(ZIRK_OS_CRITICALSECTION **crit, bool staticblock)
{
    if (staticblock)
    {
        *crit = &gStaticCrit;
        return ZIRK_OK;
    }
    void *memory = MemPool::global().alloc(sizeof(ZIRK_OS_CRITICALSECTION), kMemoryTypeLock);
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
    *crit = new (memory) ZIRK_OS_CRITICALSECTION;
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_Free(ZIRK_OS_CRITICALSECTION *crit, bool staticblock)
{
    ZIRK_ASSERT(crit, ZIRK_ERR_INTERNAL_FAULT);
    if (staticblock)
        return ZIRK_OK;
    MemPool::global().free(crit);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_Enter(ZIRK_OS_CRITICALSECTION *crit)
{
    ZIRK_ASSERT(crit, ZIRK_ERR_INTERNAL_FAULT);
    if (!tryLock(crit, currentThreadId()) && !isHeldByThisThread(crit))
        waitForLock(crit);
    countLock(crit);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_Leave(ZIRK_OS_CRITICALSECTION *crit)
{
    ZIRK_ASSERT(crit, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT(isHeldByThisThread(crit), ZIRK_ERR_INTERNAL_FAULT);
    if (--crit->depth != 0)
        return ZIRK_OK;
    --gUrgentWorkCount;
    uint32_t owner = currentThreadId();
    if (crit->owner.compare_exchange_strong(owner, 0, std::memory_order_release, std::memory_order_relaxed))
        return ZIRK_OK;
    // kHasWaiters is already set. This call only makes the writes of this thread visible to the next owner.
    crit->owner.fetch_or(kHasWaiters, std::memory_order_release);
    syscall(SYS_futex, &crit->owner, FUTEX_UNLOCK_PI_PRIVATE);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_TryEnter(ZIRK_OS_CRITICALSECTION *crit, bool *entered)
{
    *entered = isHeldByThisThread(crit) || tryLock(crit, currentThreadId());
    if (*entered)
        countLock(crit);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_IsLocked(ZIRK_OS_CRITICALSECTION *crit, bool *locked)
{
    *locked = isHeldByThisThread(crit);
    return ZIRK_OK;
}

struct ZIRK_OS_SEMAPHORE
{
    sem_t semaphore;
};

ZIRK_RESULT ZIRK_OS_Semaphore_Create(ZIRK_OS_SEMAPHORE **semaphore)
{
    Owned<ZIRK_OS_SEMAPHORE> newSemaphore = make<ZIRK_OS_SEMAPHORE>();
    ZIRK_REQUIRE(newSemaphore, ZIRK_ERR_NO_MEMORY);
    if (sem_init(&newSemaphore->semaphore, 0, 0) != 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "CreateSemaphore failed, getLastError = %d.\n", errno);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    *semaphore = newSemaphore.release();
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Semaphore_Free(ZIRK_OS_SEMAPHORE *semaphore)
{
    if (!semaphore || sem_destroy(&semaphore->semaphore) != 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "CloseHandle failed, getLastError = %d.\n",
                 semaphore ? errno : EBADF);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    MemPool::global().free(semaphore);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Semaphore_Signal(ZIRK_OS_SEMAPHORE *semaphore)
{
    int count = 0;
    const bool isAtMaximum = sem_getvalue(&semaphore->semaphore, &count) == 0 && count >= kSemaphoreMaximum;
    if (isAtMaximum || sem_post(&semaphore->semaphore) != 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "ReleaseSemaphore failed, getLastError = %d.\n",
                 isAtMaximum ? EOVERFLOW : errno);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    return ZIRK_OK;
}

// Converts the error number of a wait. A time-out is no error.
static ZIRK_RESULT toWaitResult(int error)
{
    if (error == 0 || error == ETIMEDOUT)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_OS_Semaphore_Wait",
             "WaitForSingleObject failed, getLastError = %d.\n", error);
    return ZIRK_ERR_INTERNAL_FAULT;
}

ZIRK_RESULT ZIRK_OS_Semaphore_Wait(ZIRK_OS_SEMAPHORE *semaphore)
{
    int error = 0;
    do
        error = sem_wait(&semaphore->semaphore) == 0 ? 0 : errno;
    while (error == EINTR);
    return toWaitResult(error);
}

ZIRK_RESULT ZIRK_OS_Semaphore_WaitFor(ZIRK_OS_SEMAPHORE *semaphore, unsigned int ms)
{
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    const int64_t endNs = end.tv_nsec + int64_t(ms) * 1'000'000;
    end.tv_sec += endNs / 1'000'000'000;
    end.tv_nsec = endNs % 1'000'000'000;
    int error = 0;
    do
        error = sem_clockwait(&semaphore->semaphore, CLOCK_MONOTONIC, &end) == 0 ? 0 : errno;
    while (error == EINTR);
    return toWaitResult(error);
}
