// The code that runs when the library is loaded or unloaded, when the first engine system is created, and when the last
// one is released.
#include "runtime/startup.h"
#include "runtime/debug.h"
#include "runtime/global.h"
#include "runtime/memory.h"
#include "runtime/memory_tracking.h"
#include "runtime/strings.h"
#include "zirk.h"

// Identifies the version and the build of the library in a memory dump.
constexpr char kBuildMarker[] = "ZIRK WATERMARK VERSION:0x00020312 BUILD:160365";

constinit Global gGlobal;
constinit GlobalPool gGlobalPool;

ZIRK_RESULT ZIRK::getGlobals(Global **global)
{
    *global = &gGlobal;
    return ZIRK_OK;
}

namespace
{
// Constructed before all other static objects of the library, so that their constructors can already use the memory
// pool and the log.
struct Startup
{
    Startup()
    {
        selectMixKernels();
        selectResampleKernels();
        ZIRK_strcpy_safe(gGlobal.mWatermark, kBuildMarker, sizeof gGlobal.mWatermark);
        gGlobal.mMemPool = &MemPool::global();
        for (ZIRK_THREAD_TYPE type = 0; type < ZIRK_THREAD_TYPE_MAX; ++type)
            ZIRK_Thread_SetAttributes(type, ZIRK_THREAD_AFFINITY_DEFAULT, ZIRK_THREAD_PRIORITY_DEFAULT,
                                      ZIRK_THREAD_STACK_SIZE_DEFAULT);
        MemPool::global().addFlags(ZIRK_MEMPOOL_TRACKED);
    }

    ~Startup()
    {
        ZIRK_CHECK_TEXT(gGlobal.gSystemInitCount == 0, "gSystemInitCount == 0");
        ZIRK_OS_LogFile_Close();
    }
};
[[gnu::init_priority(101)]] Startup gStartup;
} // namespace

// Frees a lock if it exists, and sets the pointer to null.
static ZIRK_RESULT freeLock(ZIRK_OS_CRITICALSECTION *&lock)
{
    if (lock)
        ZIRK_TRY(ZIRK_OS_CriticalSection_Free(lock, false));
    lock = nullptr;
    return ZIRK_OK;
}

// Creates the locks that all systems share, and initialises the OS layer.
static ZIRK_RESULT initSharedState(Global &global)
{
    ZIRK_TRY(ZIRK_OS_CriticalSection_Create(&global.mDiskCrit, false));
    ZIRK_TRY(ZIRK_OS_CriticalSection_Create(&global.mAsyncCrit, false));
    ZIRK_TRY(MemoryTracking::createLock());
    return ZIRK_OS_Init();
}

// Guards incRef() and decRef(), because several threads can create and release systems at the same time. A normal lock
// can't be used: the first incRef() creates the locks.
class StartStopLock
{
public:
    StartStopLock()
    {
        while (sIsTaken.exchange(true))
            sIsTaken.wait(true);
    }
    ~StartStopLock()
    {
        sIsTaken = false;
        sIsTaken.notify_one();
    }
    StartStopLock(const StartStopLock &) = delete;

private:
    static constinit inline std::atomic<bool> sIsTaken = false;
};

ZIRK_RESULT Global::incRef()
{
    const StartStopLock lock;
    ZIRK_CHECK(gSystemInitCount >= 0);
    if (gSystemInitCount == 0)
        if (const ZIRK_RESULT result = initSharedState(*this); result != ZIRK_OK)
        {
            MemoryTracking::release();
            freeLock(mAsyncCrit);
            freeLock(mDiskCrit);
            return result;
        }
    ++gSystemInitCount;
    return ZIRK_OK;
}

ZIRK_RESULT Global::decRef()
{
    const StartStopLock lock;
    ZIRK_CHECK(gSystemInitCount > 0);
    if (--gSystemInitCount != 0)
        return ZIRK_OK;
    ZIRK_TRY(shutDownAsyncThreads());
    ZIRK_TRY(shutDownFileThreads());
    MemoryTracking::release();
    ZIRK_TRY(ZIRK_OS_Release());
    ZIRK_TRY(freeLock(mAsyncCrit));
    mDiskBusy = 0; // the host may have reserved the disk without releasing it: see disk.h
    return freeLock(mDiskCrit);
}
