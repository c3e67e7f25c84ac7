// Entering and leaving a system's locks, and keeping track of which threads render or are inside a callback of the
// host.
#include "core/systemcore.h"
#include "runtime/disk.h"
#include "runtime/global.h"
#include "runtime/os.h"

#include <algorithm>
#include <utility>

// How many file callbacks the calling thread is inside of, for each system. Every call from the host reads this, so
// access must be fast.
[[gnu::tls_model("initial-exec")]] static constinit thread_local uint8_t gFileCallbacks[ZIRK_SYSTEMI_MAX] = {};

// Follows which locks each thread holds and stops at the first one that breaks the order of core/locks.h, before a
// second thread can turn it into a deadlock. Only in builds for debugging and with sanitizers.
#if !defined(__OPTIMIZE__) || defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#include <cstdlib>

static thread_local uint8_t gHeld[ZIRK_SYSTEMI_MAX][CRIT_MAX];

static void checkOrder(uint32_t system, int crit)
{
    static constexpr int kOrder[] = {CRIT_API,       CRIT_DSP_USER,      CRIT_DSP_PREMIX,
                                     CRIT_SOUND,     CRIT_STREAM_UPDATE, CRIT_STREAM_CHANNEL,
                                     CRIT_DSP_QUEUE, CRIT_DSP_GRAPH,     CRIT_DSP_RELEASE};
    uint8_t *held = gHeld[system];
    if (held[crit]++)
        return;
    // A file callback holds the lock of its stream. It may still enter the API lock, since it gives up if that takes
    // too long.
    if (crit == CRIT_API && gFileCallbacks[system])
        return;
    bool later = false;
    for (int other : kOrder)
    {
        if (later && held[other])
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemCore", "enterCrit", "Lock %d is entered while lock %d is held.\n",
                     crit, other);
            abort();
        }
        later |= other == crit;
    }
}
static void forgetHeld(uint32_t system, int crit)
{
    --gHeld[system][crit];
}
#else
static void checkOrder(uint32_t, int) {}
static void forgetHeld(uint32_t, int) {}
#endif

// Which kind of callback the calling thread is inside of, for each system.
enum UserCallback : uint8_t
{
    NO_CALLBACK,
    MAY_WAIT,
    MUST_NOT_WAIT
};
[[gnu::tls_model("initial-exec")]] static constinit thread_local UserCallback gUserCallback[ZIRK_SYSTEMI_MAX] = {};

// For the mixer's own locks, the system records which thread holds them. Other threads may read that without a lock.
static bool isMixerLock(int crit)
{
    return crit == CRIT_DSP_USER || crit == CRIT_DSP_PREMIX || crit == CRIT_DSP_GRAPH;
}

ZIRK_RESULT SystemCore::createLocks()
{
    for (ZIRK_OS_CRITICALSECTION *&crit : mCrit)
        ZIRK_TRY(ZIRK_OS_CriticalSection_Create(&crit, false));
    ZIRK_TRY(mBlockMixed.init());
    return mStreamsRunLow.init();
}

void SystemCore::freeLocks()
{
    for (ZIRK_OS_CRITICALSECTION *&crit : mCrit)
        if (crit)
            ZIRK_OS_CriticalSection_Free(std::exchange(crit, nullptr), false);
}

static ZIRK_RESULT enter(ZIRK_OS_CRITICALSECTION *lock)
{
    if (gGlobal.mDiskBusy) [[unlikely]]
    {
        bool entered = false;
        ZIRK_TRY(ZIRK_OS_CriticalSection_TryEnter(lock, &entered));
        if (entered)
            return ZIRK_OK;
        const DiskLoan loan; // the lock's owner may be waiting for the disk that this thread keeps from others
        return ZIRK_OS_CriticalSection_Enter(lock);
    }
    return ZIRK_OS_CriticalSection_Enter(lock);
}

ZIRK_RESULT SystemCore::enterCrit(int crit)
{
    ZIRK_OS_CRITICALSECTION *lock = mCrit[crit];
    ZIRK_ASSERT_TEXT(lock, "mCrit[crit]", ZIRK_ERR_INTERNAL_FAULT);
    checkOrder(mSystemIndex, crit);
    ZIRK_TRY(enter(lock));
    if (isMixerLock(crit) && mLockOwner[crit].mDepth++ == 0)
    {
        uint64_t thread = 0;
        ZIRK_OS_Thread_GetCurrentID(&thread);
        mLockOwner[crit].mThread.store(thread, std::memory_order_relaxed);
    }
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::leaveCrit(int crit)
{
    ZIRK_OS_CRITICALSECTION *lock = mCrit[crit];
    ZIRK_ASSERT_TEXT(lock, "mCrit[crit]", ZIRK_ERR_INTERNAL_FAULT);
    if (isMixerLock(crit) && --mLockOwner[crit].mDepth == 0)
        mLockOwner[crit].mThread.store(0, std::memory_order_relaxed);
    forgetHeld(mSystemIndex, crit);
    return ZIRK_OS_CriticalSection_Leave(lock);
}

void StreamCrit::enter()
{
    if (!mCrit || mHeld)
        return;
    checkOrder(mSystem->mSystemIndex, CRIT_STREAM_UPDATE);
    mHeld = ::enter(mCrit) == ZIRK_OK;
}

bool StreamCrit::tryEnter()
{
    ZIRK_OS_CriticalSection_TryEnter(mCrit, &mHeld);
    if (mHeld)
        checkOrder(mSystem->mSystemIndex, CRIT_STREAM_UPDATE);
    return mHeld;
}

void StreamCrit::leave()
{
    if (!mHeld)
        return;
    mHeld = false;
    forgetHeld(mSystem->mSystemIndex, CRIT_STREAM_UPDATE);
    ZIRK_OS_CriticalSection_Leave(mCrit);
}

ZIRK_RESULT SystemCore::enterMainUpdateLock()
{
    if (gUserCallback[mSystemIndex] == MUST_NOT_WAIT || isRebuilding())
        return refuseLock();
    if (isMixing())
        return enterMainUpdateLockWhileMixing();
    const bool isInFile = FileCallbackScope::isInside(this);
    if (isInFile) [[unlikely]]
        ZIRK_REQUIRE_OK(enterHostLock(mCrit[CRIT_API]));
    ZIRK_TRY(enterCrit(CRIT_API));
    if (isInFile)
        ZIRK_OS_CriticalSection_Leave(mCrit[CRIT_API]); // entered twice: by enterHostLock() and enterCrit()
    if (!mIsClosing)
        return ZIRK_OK;
    leaveCrit(CRIT_API);
    return ZIRK_ERR_NOT_INITIALISED;
}

ZIRK_RESULT SystemCore::refuseLock() const
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemI", "enterMainUpdateLock",
             "Cannot call blocking API commands from the callback on this thread.\n");
    return ZIRK_ERR_WRONG_THREAD;
}

// The lock's owner may be waiting for what a file callback reads, perhaps through a third thread. So the callback gives
// up after a while: else both would wait for ever.
ZIRK_RESULT SystemCore::enterHostLock(ZIRK_OS_CRITICALSECTION *lock) const
{
    constexpr uint32_t kFilePatienceMs = 200;
    if (!FileCallbackScope::isInside(this)) [[likely]]
        return ZIRK_OS_CriticalSection_Enter(lock);
    ZIRK_RESULT result = ZIRK_OK;
    bool entered = false;
    for (const uint32_t start = nowMs();; ZIRK_OS_Time_Sleep(1))
    {
        result = ZIRK_OS_CriticalSection_TryEnter(lock, &entered);
        if (result == ZIRK_OK && !entered && nowMs() - start > kFilePatienceMs)
            result = refuseLock();
        if (result != ZIRK_OK || entered)
            break;
        uint32_t nobody = 0;
        mFileWaitsSince.compare_exchange_strong(nobody, std::max(start, 1u));
    }
    mFileWaitsSince = 0; // other file callbacks that still wait set it again
    return result;
}

// For a thread that mixes: waits for the API lock, but gives up when the lock's owner stops the output, and so waits
// for this thread.
ZIRK_RESULT SystemCore::enterMainUpdateLockWhileMixing()
{
    for (;; ZIRK_OS_Time_Sleep(1))
    {
        bool entered = false;
        ZIRK_TRY(ZIRK_OS_CriticalSection_TryEnter(mCrit[CRIT_API], &entered));
        if (entered)
        {
            const ZIRK_RESULT result = mRebuildThread ? ZIRK_ERR_WRONG_THREAD : enterCrit(CRIT_API);
            ZIRK_OS_CriticalSection_Leave(mCrit[CRIT_API]);
            if (result == ZIRK_OK)
                return ZIRK_OK;
        }
        if (mStopsOutput)
            return refuseLock();
        ZIRK_REQUIRE(!mIsClosing, ZIRK_ERR_NOT_INITIALISED);
    }
}

ZIRK_RESULT SystemCore::leaveMainUpdateLock()
{
    ZIRK_TRY(leaveCrit(CRIT_API));
    // If the host makes one call after the other, a file callback that waits would never get the lock. So this thread
    // pauses.
    constexpr uint32_t kFrameMs = 20;
    if (const uint32_t since = mFileWaitsSince; since && nowMs() - since > kFrameMs && !isMixing()) [[unlikely]]
        ZIRK_OS_Time_Sleep(kLetInMs);
    return ZIRK_OK;
}

// A callback that may call anything gets the API lock first: if its calls took the lock later, that would break the
// order of locks. With `refuseBlocking`, the callback comes from a thread that others may wait for, so it must not wait
// for another thread's callback either.
ZIRK_RESULT SystemCore::enterUserCallback(bool refuseBlocking)
{
    UserCallback &callback = gUserCallback[mSystemIndex];
    ZIRK_ASSERT_TEXT(callback == NO_CALLBACK, "mUserCallbackThreadId == 0", ZIRK_ERR_INTERNAL_FAULT);
    if (!refuseBlocking)
        ZIRK_TRY(enterMainUpdateLock());
    callback = refuseBlocking ? MUST_NOT_WAIT : MAY_WAIT;
    const ZIRK_RESULT result =
        reportUserCallback(INTERNAL_ENTERUSERCALLBACK, reinterpret_cast<void *>(uintptr_t(refuseBlocking)));
    if (result != ZIRK_OK)
        endUserCallback();
    return result;
}

ZIRK_RESULT SystemCore::leaveUserCallback()
{
    ZIRK_ASSERT_TEXT(isInUserCallback(), "mUserCallbackThreadId != 0", ZIRK_ERR_INTERNAL_FAULT);
    const ZIRK_RESULT result = reportUserCallback(INTERNAL_LEAVEUSERCALLBACK, nullptr);
    ZIRK_TRY(endUserCallback());
    return result;
}

ZIRK_RESULT SystemCore::endUserCallback()
{
    const UserCallback ended = std::exchange(gUserCallback[mSystemIndex], NO_CALLBACK);
    return ended == MAY_WAIT ? leaveMainUpdateLock() : ZIRK_OK;
}

ZIRK_RESULT SystemCore::reportUserCallback(uint32_t type, void *refuseBlocking)
{
    uint64_t thread = 0;
    ZIRK_TRY(ZIRK_OS_Thread_GetCurrentID(&thread));
    return callInternalCallback(type, reinterpret_cast<void *>(thread), refuseBlocking);
}

bool SystemCore::isInUserCallback() const
{
    return gUserCallback[mSystemIndex] != NO_CALLBACK;
}

bool SystemCore::holdsAPILock() const
{
    bool holds = false;
    ZIRK_OS_CriticalSection_IsLocked(mCrit[CRIT_API], &holds);
    return holds;
}

bool SystemCore::isInsideCall() const
{
    return holdsAPILock() || isInUserCallback() || isInMixerThread() || isMixing() || isRebuilding() ||
           OpeningScope::isInside(this) || FileCallbackScope::isInside(this);
}

static constinit thread_local uint8_t gOpening[ZIRK_SYSTEMI_MAX] = {}; // nested scopes of this thread, by system

OpeningScope::OpeningScope(SystemCore *system) : mSystem(system)
{
    // Counted before mIsClosing is read. close() sets mIsClosing first, then reads mOpening. So at least one of the two
    // threads sees the other.
    ++mSystem->mOpening;
    const bool isInner = gOpening[mSystem->mSystemIndex]++;
    mRefused = !isInner && mSystem->mIsClosing;
}

OpeningScope::~OpeningScope()
{
    --gOpening[mSystem->mSystemIndex];
    --mSystem->mOpening;
}

bool OpeningScope::isInside(const SystemCore *system)
{
    return gOpening[system->mSystemIndex];
}

FileCallbackScope::FileCallbackScope(const SystemCore *system) : mSystem(system)
{
    if (mSystem)
        ++gFileCallbacks[mSystem->mSystemIndex];
}

FileCallbackScope::~FileCallbackScope()
{
    if (mSystem)
        --gFileCallbacks[mSystem->mSystemIndex];
}

bool FileCallbackScope::isInside(const SystemCore *system)
{
    return gFileCallbacks[system->mSystemIndex];
}

static constinit thread_local const SystemCore *gMixingSystem = nullptr;

const SystemCore *SystemCore::markMixing(const SystemCore *system)
{
    return std::exchange(gMixingSystem, system);
}

bool SystemCore::isMixing() const
{
    return gMixingSystem == this;
}

bool SystemCore::isRebuilding() const
{
    const uint64_t rebuilds = mRebuildThread;
    uint64_t thread = 0;
    return rebuilds && ZIRK_OS_Thread_GetCurrentID(&thread) == ZIRK_OK && thread == rebuilds;
}

bool SystemCore::LockOwner::isThisThread() const
{
    uint64_t thread = 0;
    ZIRK_OS_Thread_GetCurrentID(&thread);
    return mThread.load(std::memory_order_relaxed) == thread;
}

bool SystemCore::isInMixerThread() const
{
    for (int crit : {CRIT_DSP_GRAPH, CRIT_DSP_PREMIX, CRIT_DSP_USER})
        if (mLockOwner[crit].isThisThread())
            return true;
    return false;
}

ZIRK_RESULT SystemCore::lockDSPGraph()
{
    enterCrit(CRIT_DSP_QUEUE);
    enterCrit(CRIT_DSP_GRAPH);
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::unlockDSPGraph()
{
    leaveCrit(CRIT_DSP_GRAPH);
    leaveCrit(CRIT_DSP_QUEUE);
    return ZIRK_OK;
}

// A thread that has stopped the mixer goes on to make other calls, and a thread inside a call may want to stop the
// mixer. So the API lock is taken first. Only callbacks on the mixer's thread, which may come here too, do without it.
ZIRK_RESULT SystemCore::lockDSP()
{
    const bool withAPI = !isInMixerThread() && enterMainUpdateLock() == ZIRK_OK;
    if (enterCrit(CRIT_DSP_USER) == ZIRK_OK)
        mDSPLockHasAPI |= withAPI;
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::unlockDSP()
{
    const LockOwner &owner = mLockOwner[CRIT_DSP_USER];
    if (!owner.isThisThread())
        return ZIRK_OK;
    const bool withAPI = owner.mDepth == 1 && std::exchange(mDSPLockHasAPI, false);
    leaveCrit(CRIT_DSP_USER);
    return withAPI ? leaveMainUpdateLock() : ZIRK_OK;
}
