// Enters and leaves a system's locks, and records which threads render or are inside a callback of the host.
#include "core/locks.h"
#include "runtime/debug.h"
#include "runtime/disk.h"
#include "runtime/global.h"
#include "runtime/os.h"

#include <algorithm>
#include <utility>

// Nesting depth of the host's file callbacks on this thread, for each system. Each call of the API reads this, so
// access must be fast.
[[gnu::tls_model("initial-exec")]] static constinit thread_local uint8_t gFileCallbackDepth[ZIRK_SYSTEMI_MAX] = {};

// Builds for debugging and with sanitizers record which locks each thread holds. If a thread breaks the order of
// core/locks.h, the program aborts, even when no second thread has caused a deadlock yet.
#if !defined(__OPTIMIZE__) || defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#include <cstdlib>

// How many times this thread has entered each lock of each system, and not left it yet.
static thread_local uint8_t gLocksHeld[ZIRK_SYSTEMI_MAX][CRIT_MAX];

// Called when a thread enters the lock `crit`. Aborts if the thread holds a lock that must be entered later.
static void checkLockOrder(uint32_t system, int crit)
{
    static constexpr int kOrder[] = {CRIT_API,       CRIT_DSP_USER,      CRIT_DSP_PREMIX,
                                     CRIT_SOUND,     CRIT_STREAM_UPDATE, CRIT_STREAM_CHANNEL,
                                     CRIT_DSP_QUEUE, CRIT_DSP_GRAPH,     CRIT_DSP_RELEASE};
    uint8_t *lockCounts = gLocksHeld[system];
    if (lockCounts[crit]++)
        return;
    // A thread inside a file callback holds the lock of its stream. Such a thread is still allowed to enter the API
    // lock, because it only waits for a limited time: see enterHostLock().
    if (crit == CRIT_API && gFileCallbackDepth[system])
        return;
    bool isAfterNewLock = false;
    for (int other : kOrder)
    {
        if (isAfterNewLock && lockCounts[other])
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemLocks", "enterCrit", "Lock %d is entered while lock %d is held.\n",
                     crit, other);
            abort();
        }
        isAfterNewLock |= other == crit;
    }
}
// Called when a thread leaves a lock.
static void recordLeave(uint32_t system, int crit)
{
    --gLocksHeld[system][crit];
}
#else
static void checkLockOrder(uint32_t, int) {}
static void recordLeave(uint32_t, int) {}
#endif

// The kind of host callback that this thread is executing, for each system. MAY_WAIT: the callback can call the whole
// API. MUST_NOT_WAIT: calls that need the API lock fail.
enum UserCallback : uint8_t
{
    NO_CALLBACK,
    MAY_WAIT,
    MUST_NOT_WAIT
};
[[gnu::tls_model("initial-exec")]] static constinit thread_local UserCallback gUserCallback[ZIRK_SYSTEMI_MAX] = {};

// Whether `crit` is one of the locks for rendering. SystemLocks::mLockOwner records which thread holds such a lock.
static bool isMixerLock(int crit)
{
    return crit == CRIT_DSP_USER || crit == CRIT_DSP_PREMIX || crit == CRIT_DSP_GRAPH;
}

ZIRK_RESULT SystemLocks::createLocks()
{
    for (ZIRK_OS_CRITICALSECTION *&crit : mCrit)
        ZIRK_TRY(ZIRK_OS_CriticalSection_Create(&crit, false));
    return ZIRK_OK;
}

SystemLocks::~SystemLocks()
{
    for (ZIRK_OS_CRITICALSECTION *crit : mCrit)
        if (crit)
            ZIRK_OS_CriticalSection_Free(crit, false);
}

// Enters a lock. If a host thread that has reserved the disk must wait for the lock, other threads may read from the
// disk meanwhile.
static ZIRK_RESULT enterAndLendDisk(ZIRK_OS_CRITICALSECTION *lock)
{
    if (gGlobal.mDiskBusy) [[unlikely]]
    {
        bool entered = false;
        ZIRK_TRY(ZIRK_OS_CriticalSection_TryEnter(lock, &entered));
        if (entered)
            return ZIRK_OK;
        const DiskLoan loan; // the thread that holds the lock may be waiting to read from the disk
        return ZIRK_OS_CriticalSection_Enter(lock);
    }
    return ZIRK_OS_CriticalSection_Enter(lock);
}

ZIRK_RESULT SystemLocks::enterCrit(int crit)
{
    ZIRK_OS_CRITICALSECTION *lock = mCrit[crit];
    ZIRK_ASSERT_TEXT(lock, "mCrit[crit]", ZIRK_ERR_INTERNAL_FAULT);
    checkLockOrder(mSystemIndex, crit);
    ZIRK_TRY(enterAndLendDisk(lock));
    if (isMixerLock(crit) && mLockOwner[crit].mDepth++ == 0)
    {
        uint64_t thread = 0;
        ZIRK_OS_Thread_GetCurrentID(&thread);
        mLockOwner[crit].mThread.store(thread, std::memory_order_relaxed);
    }
    return ZIRK_OK;
}

ZIRK_RESULT SystemLocks::leaveCrit(int crit)
{
    ZIRK_OS_CRITICALSECTION *lock = mCrit[crit];
    ZIRK_ASSERT_TEXT(lock, "mCrit[crit]", ZIRK_ERR_INTERNAL_FAULT);
    if (isMixerLock(crit) && --mLockOwner[crit].mDepth == 0)
        mLockOwner[crit].mThread.store(0, std::memory_order_relaxed);
    recordLeave(mSystemIndex, crit);
    return ZIRK_OS_CriticalSection_Leave(lock);
}

void StreamCrit::enter()
{
    if (!mCrit || mIsHeld)
        return;
    checkLockOrder(mSystem->mSystemIndex, CRIT_STREAM_UPDATE);
    mIsHeld = ::enterAndLendDisk(mCrit) == ZIRK_OK;
}

// Like enter(), but returns false instead of waiting if another thread holds the lock.
bool StreamCrit::tryEnter()
{
    ZIRK_OS_CriticalSection_TryEnter(mCrit, &mIsHeld);
    if (mIsHeld)
        checkLockOrder(mSystem->mSystemIndex, CRIT_STREAM_UPDATE);
    return mIsHeld;
}

void StreamCrit::leave()
{
    if (!mIsHeld)
        return;
    mIsHeld = false;
    recordLeave(mSystem->mSystemIndex, CRIT_STREAM_UPDATE);
    ZIRK_OS_CriticalSection_Leave(mCrit);
}

ZIRK_RESULT SystemLocks::enterMainUpdateLock()
{
    if (gUserCallback[mSystemIndex] == MUST_NOT_WAIT || isReconfigureThread())
        return reportRefusedLock();
    if (isMixing())
        return enterMainUpdateLockWhileMixing();
    const bool isInFileCallback = FileCallbackScope::isInside(this);
    if (isInFileCallback) [[unlikely]]
        ZIRK_REQUIRE_OK(enterHostLock(mCrit[CRIT_API]));
    ZIRK_TRY(enterCrit(CRIT_API));
    if (isInFileCallback)
        ZIRK_OS_CriticalSection_Leave(mCrit[CRIT_API]); // entered by enterHostLock()
    if (!mIsClosing)
        return ZIRK_OK;
    leaveCrit(CRIT_API);
    return ZIRK_ERR_NOT_INITIALISED;
}

ZIRK_RESULT SystemLocks::reportRefusedLock() const
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemI", "enterMainUpdateLock",
             "Cannot call blocking API commands from the callback on this thread.\n");
    return ZIRK_ERR_WRONG_THREAD;
}

ZIRK_RESULT SystemLocks::enterHostLock(ZIRK_OS_CRITICALSECTION *lock) const
{
    constexpr uint32_t kFileCallbackTimeoutMs = 200;
    if (!FileCallbackScope::isInside(this)) [[likely]]
        return ZIRK_OS_CriticalSection_Enter(lock);
    ZIRK_RESULT result = ZIRK_OK;
    bool entered = false;
    for (const uint32_t start = nowMs();; ZIRK_OS_Time_Sleep(1))
    {
        result = ZIRK_OS_CriticalSection_TryEnter(lock, &entered);
        if (result == ZIRK_OK && !entered && nowMs() - start > kFileCallbackTimeoutMs)
            result = reportRefusedLock();
        if (result != ZIRK_OK || entered)
            break;
        uint32_t none = 0;
        mFileCallbackWaitsSinceMs.compare_exchange_strong(none, std::max(start, 1u));
    }
    mFileCallbackWaitsSinceMs = 0; // other file callbacks that still wait set this time again
    return result;
}

// Enters the API lock on a thread that mixes. The thread that holds the lock may be stopping the output, and waits
// until the mixing thread has finished its block. In that case, this function stops waiting, and returns an error.
ZIRK_RESULT SystemLocks::enterMainUpdateLockWhileMixing()
{
    for (;; ZIRK_OS_Time_Sleep(1))
    {
        bool entered = false;
        ZIRK_TRY(ZIRK_OS_CriticalSection_TryEnter(mCrit[CRIT_API], &entered));
        if (entered)
        {
            const ZIRK_RESULT result = mReconfigureThread ? ZIRK_ERR_WRONG_THREAD : enterCrit(CRIT_API);
            ZIRK_OS_CriticalSection_Leave(mCrit[CRIT_API]);
            if (result == ZIRK_OK)
                return ZIRK_OK;
        }
        if (mStopsOutput)
            return reportRefusedLock();
        ZIRK_REQUIRE(!mIsClosing, ZIRK_ERR_NOT_INITIALISED);
    }
}

ZIRK_RESULT SystemLocks::leaveMainUpdateLock()
{
    ZIRK_TRY(leaveCrit(CRIT_API));
    // Sleeps briefly if a file callback has waited for this lock for some time. Otherwise the callback might never get
    // the lock while the host makes one call after the other.
    constexpr uint32_t kMinWaitMs = 20;
    if (const uint32_t waitsSinceMs = mFileCallbackWaitsSinceMs;
        waitsSinceMs && nowMs() - waitsSinceMs > kMinWaitMs && !isMixing()) [[unlikely]]
        ZIRK_OS_Time_Sleep(kFileCallbackPauseMs);
    return ZIRK_OK;
}

// If `mustNotWait` is false, the callback may call the API, which needs the API lock. This lock must be entered before
// all others, but the callback may hold other locks when it makes the call. So this function enters the API lock before
// the callback begins.
ZIRK_RESULT SystemLocks::enterUserCallback(bool mustNotWait)
{
    UserCallback &callback = gUserCallback[mSystemIndex];
    ZIRK_ASSERT_TEXT(callback == NO_CALLBACK, "mUserCallbackThreadId == 0", ZIRK_ERR_INTERNAL_FAULT);
    if (!mustNotWait)
        ZIRK_TRY(enterMainUpdateLock());
    callback = mustNotWait ? MUST_NOT_WAIT : MAY_WAIT;
    const ZIRK_RESULT result =
        notifyRuntimeOfCallback(INTERNAL_ENTERUSERCALLBACK, reinterpret_cast<void *>(uintptr_t(mustNotWait)));
    if (result != ZIRK_OK)
        clearUserCallback();
    return result;
}

ZIRK_RESULT SystemLocks::leaveUserCallback()
{
    ZIRK_ASSERT_TEXT(isInUserCallback(), "mUserCallbackThreadId != 0", ZIRK_ERR_INTERNAL_FAULT);
    const ZIRK_RESULT result = notifyRuntimeOfCallback(INTERNAL_LEAVEUSERCALLBACK, nullptr);
    ZIRK_TRY(clearUserCallback());
    return result;
}

ZIRK_RESULT SystemLocks::clearUserCallback()
{
    const UserCallback endedCallback = std::exchange(gUserCallback[mSystemIndex], NO_CALLBACK);
    return endedCallback == MAY_WAIT ? leaveMainUpdateLock() : ZIRK_OK;
}

ZIRK_RESULT SystemLocks::setInternalCallback(int index, ZIRK_SYSTEM_CALLBACK callback, void *userdata)
{
    ZIRK_REQUIRE(index == 0, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit lock(this, CRIT_INTERNAL_CALLBACK);
    mInternalCallback = callback;
    mInternalUserData = userdata;
    return ZIRK_OK;
}

ZIRK_RESULT SystemLocks::callInternalCallback(uint32_t type, void *data1, void *data2)
{
    SystemCrit lock(this, CRIT_INTERNAL_CALLBACK);
    if (mInternalCallback)
        ZIRK_TRY(mInternalCallback(mHandle, type, data1, data2, mInternalUserData));
    return ZIRK_OK;
}

ZIRK_RESULT SystemLocks::notifyRuntimeOfCallback(uint32_t type, void *mustNotWait)
{
    uint64_t thread = 0;
    ZIRK_TRY(ZIRK_OS_Thread_GetCurrentID(&thread));
    return callInternalCallback(type, reinterpret_cast<void *>(thread), mustNotWait);
}

bool SystemLocks::isInUserCallback() const
{
    return gUserCallback[mSystemIndex] != NO_CALLBACK;
}

bool SystemLocks::holdsAPILock() const
{
    bool holds = false;
    ZIRK_OS_CriticalSection_IsLocked(mCrit[CRIT_API], &holds);
    return holds;
}

bool SystemLocks::isInsideCall() const
{
    return holdsAPILock() || isInUserCallback() || isInMixerThread() || isMixing() || isReconfigureThread() ||
           UnlockedUseScope::isInside(this) || FileCallbackScope::isInside(this);
}

static constinit thread_local uint8_t gUnlockedUseDepth[ZIRK_SYSTEMI_MAX] = {}; // nesting depth of this thread's scopes

UnlockedUseScope::UnlockedUseScope(SystemLocks *system) : mSystem(system)
{
    // This thread must raise mUnlockedUseCount before it reads mIsClosing, because close() sets mIsClosing before it
    // reads mUnlockedUseCount. So either this thread sees that the system is closing, or close() sees the raised count
    // and waits.
    ++mSystem->mUnlockedUseCount;
    const bool isInner = gUnlockedUseDepth[mSystem->mSystemIndex]++;
    mIsRefused = !isInner && mSystem->mIsClosing;
}

UnlockedUseScope::~UnlockedUseScope()
{
    --gUnlockedUseDepth[mSystem->mSystemIndex];
    --mSystem->mUnlockedUseCount;
}

bool UnlockedUseScope::isInside(const SystemLocks *system)
{
    return gUnlockedUseDepth[system->mSystemIndex];
}

FileCallbackScope::FileCallbackScope(const SystemLocks *system) : mSystem(system)
{
    if (mSystem)
        ++gFileCallbackDepth[mSystem->mSystemIndex];
}

FileCallbackScope::~FileCallbackScope()
{
    if (mSystem)
        --gFileCallbackDepth[mSystem->mSystemIndex];
}

bool FileCallbackScope::isInside(const SystemLocks *system)
{
    return gFileCallbackDepth[system->mSystemIndex];
}

// The system for which this thread mixes: see markMixing().
static constinit thread_local const SystemLocks *gMixingSystem = nullptr;

const SystemLocks *SystemLocks::markMixing(const SystemLocks *system)
{
    return std::exchange(gMixingSystem, system);
}

bool SystemLocks::isMixing() const
{
    return gMixingSystem == this;
}

bool SystemLocks::isReconfigureThread() const
{
    const uint64_t reconfigureThread = mReconfigureThread;
    uint64_t thread = 0;
    return reconfigureThread && ZIRK_OS_Thread_GetCurrentID(&thread) == ZIRK_OK && thread == reconfigureThread;
}

bool SystemLocks::LockOwner::isThisThread() const
{
    uint64_t thread = 0;
    ZIRK_OS_Thread_GetCurrentID(&thread);
    return mThread.load(std::memory_order_relaxed) == thread;
}

bool SystemLocks::isInMixerThread() const
{
    for (int crit : {CRIT_DSP_GRAPH, CRIT_DSP_PREMIX, CRIT_DSP_USER})
        if (mLockOwner[crit].isThisThread())
            return true;
    return false;
}

ZIRK_RESULT SystemLocks::lockDSPGraph()
{
    enterCrit(CRIT_DSP_QUEUE);
    enterCrit(CRIT_DSP_GRAPH);
    return ZIRK_OK;
}

ZIRK_RESULT SystemLocks::unlockDSPGraph()
{
    leaveCrit(CRIT_DSP_GRAPH);
    leaveCrit(CRIT_DSP_QUEUE);
    return ZIRK_OK;
}

// Enters the API lock, and then CRIT_DSP_USER. The host's calls between lockDSP and unlockDSP need the API lock, which
// must be entered before all other locks. A callback on the mixer's thread only enters CRIT_DSP_USER, because it must
// not wait for the API lock.
ZIRK_RESULT SystemLocks::lockDSP()
{
    const bool hasAPILock = !isInMixerThread() && enterMainUpdateLock() == ZIRK_OK;
    if (enterCrit(CRIT_DSP_USER) == ZIRK_OK)
        mDSPLockHasAPI |= hasAPILock;
    return ZIRK_OK;
}

ZIRK_RESULT SystemLocks::unlockDSP()
{
    const LockOwner &owner = mLockOwner[CRIT_DSP_USER];
    if (!owner.isThisThread())
        return ZIRK_OK;
    const bool hasAPILock = owner.mDepth == 1 && std::exchange(mDSPLockHasAPI, false);
    leaveCrit(CRIT_DSP_USER);
    return hasAPILock ? leaveMainUpdateLock() : ZIRK_OK;
}
