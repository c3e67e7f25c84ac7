// Entering and leaving a system's locks, and the marks of who renders and who is inside a host's callback.
#include "core/systemcore.h"

// Follows which locks each thread holds and stops at the first one that breaks the order of core/locks.h, before a
// second thread can turn it into a deadlock. Only in builds for debugging and with sanitizers.
#if !defined(__OPTIMIZE__) || defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#include "runtime/global.h"

#include <cstdlib>

static thread_local uint8_t gHeld[ZIRK_SYSTEMI_MAX][CRIT_MAX];

static void checkOrder(uint32_t system, int crit)
{
    static constexpr int kOrder[] = {CRIT_API,           CRIT_DSP_USER,       CRIT_DSP_PREMIX,
                                     CRIT_STREAM_UPDATE, CRIT_STREAM_CHANNEL, CRIT_DSP_QUEUE,
                                     CRIT_DSP_GRAPH,     CRIT_DSP_RELEASE};
    uint8_t *held = gHeld[system];
    if (held[crit]++)
        return;
    bool later = false;
    for (int other : kOrder)
    {
        // A host that called System::lockDSP may go on with any other call.
        if (later && held[other] && !(crit == CRIT_API && other == CRIT_DSP_USER))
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

// The mixer's own locks remember who holds them, which others may ask without a lock.
static bool isMixerLock(int crit)
{
    return crit == CRIT_DSP_USER || crit == CRIT_DSP_PREMIX || crit == CRIT_DSP_GRAPH;
}

ZIRK_RESULT SystemCore::createLocks()
{
    for (auto &crit : mCrit)
    {
        ZIRK_OS_CRITICALSECTION *made = nullptr;
        ZIRK_TRY(ZIRK_OS_CriticalSection_Create(&made, false));
        crit = made;
    }
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::freeLocks(int first, int last)
{
    for (int i = first; i <= last; ++i)
        if (ZIRK_OS_CRITICALSECTION *crit = mCrit[i].exchange(nullptr))
            ZIRK_TRY(ZIRK_OS_CriticalSection_Free(crit, false));
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::enterCrit(int crit)
{
    ZIRK_OS_CRITICALSECTION *lock = mCrit[crit];
    ZIRK_ASSERT_TEXT(lock, "mCrit[crit]", ZIRK_ERR_INTERNAL_FAULT);
    checkOrder(mSystemIndex, crit);
    ZIRK_TRY(ZIRK_OS_CriticalSection_Enter(lock));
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

ZIRK_RESULT SystemCore::enterMainUpdateLock()
{
    ZIRK_REQUIRE(mCrit[CRIT_API], ZIRK_OK);
    if (mUserCallbackRefusesBlocking && isInUserCallback())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemI", "enterMainUpdateLock",
                 "Cannot call blocking API commands from the callback on this thread.\n");
        return ZIRK_ERR_WRONG_THREAD;
    }
    ZIRK_TRY(enterCrit(CRIT_API));
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::leaveMainUpdateLock()
{
    ZIRK_REQUIRE(mCrit[CRIT_API], ZIRK_OK);
    ZIRK_TRY(leaveCrit(CRIT_API));
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::enterUserCallback(bool refuseBlocking)
{
    ZIRK_REQUIRE(mCrit[CRIT_USER_CALLBACK], ZIRK_OK);
    ZIRK_TRY(enterCrit(CRIT_USER_CALLBACK));
    const ZIRK_RESULT result = markUserCallback(refuseBlocking);
    if (result != ZIRK_OK)
        leaveCrit(CRIT_USER_CALLBACK);
    return result;
}

ZIRK_RESULT SystemCore::markUserCallback(bool refuseBlocking)
{
    ZIRK_ASSERT(mUserCallbackThreadId == 0, ZIRK_ERR_INTERNAL_FAULT);
    uint64_t thread = 0;
    ZIRK_TRY(ZIRK_OS_Thread_GetCurrentID(&thread));
    ZIRK_ASSERT_TEXT(thread != 0, "mUserCallbackThreadId != 0", ZIRK_ERR_INTERNAL_FAULT);
    mUserCallbackRefusesBlocking = refuseBlocking;
    mUserCallbackThreadId = thread;
    const ZIRK_RESULT result = callInternalCallback(INTERNAL_ENTERUSERCALLBACK, reinterpret_cast<void *>(thread),
                                                    reinterpret_cast<void *>(uintptr_t(refuseBlocking)));
    if (result != ZIRK_OK)
        mUserCallbackThreadId = 0;
    return result;
}

ZIRK_RESULT SystemCore::leaveUserCallback()
{
    ZIRK_REQUIRE(mCrit[CRIT_USER_CALLBACK], ZIRK_OK);
    ZIRK_ASSERT(mUserCallbackThreadId != 0, ZIRK_ERR_INTERNAL_FAULT);
    const uint64_t thread = mUserCallbackThreadId.exchange(0);
    mUserCallbackRefusesBlocking = false;
    const ZIRK_RESULT result =
        callInternalCallback(INTERNAL_LEAVEUSERCALLBACK, reinterpret_cast<void *>(thread), nullptr);
    ZIRK_TRY(leaveCrit(CRIT_USER_CALLBACK));
    return result;
}

bool SystemCore::isInUserCallback() const
{
    const uint64_t inCallback = mUserCallbackThreadId;
    uint64_t thread = 0;
    return inCallback && ZIRK_OS_Thread_GetCurrentID(&thread) == ZIRK_OK && thread == inCallback;
}

bool SystemCore::isInsideCall() const
{
    bool holdsAPI = false;
    if (ZIRK_OS_CRITICALSECTION *lock = mCrit[CRIT_API])
        ZIRK_OS_CriticalSection_IsLocked(lock, &holdsAPI);
    return holdsAPI || isInUserCallback() || isInMixerThread();
}

bool SystemCore::isInMixerThread() const
{
    uint64_t thread = 0;
    ZIRK_OS_Thread_GetCurrentID(&thread);
    for (int crit : {CRIT_DSP_GRAPH, CRIT_DSP_PREMIX, CRIT_DSP_USER})
        if (mLockOwner[crit].mThread.load(std::memory_order_relaxed) == thread)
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

// An update that mixes wants the lock while it holds the API lock, so who keeps it needs both.
ZIRK_RESULT SystemCore::lockDSP()
{
    const bool withAPI = mMixesInUpdate && enterMainUpdateLock() == ZIRK_OK;
    enterCrit(CRIT_DSP_USER);
    mDSPLocksWithAPI += withAPI;
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::unlockDSP()
{
    const bool withAPI = isInMixerThread() && mDSPLocksWithAPI;
    mDSPLocksWithAPI -= withAPI;
    leaveCrit(CRIT_DSP_USER);
    if (withAPI)
        leaveMainUpdateLock();
    return ZIRK_OK;
}
