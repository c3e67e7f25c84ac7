// The state that the whole process shares: settings of log, memory and threads, and the engine systems.
#pragma once
#include "runtime/hostcallbacks.h"
#include "runtime/os.h"

#include <atomic>

class MemPool;
class SystemI;

constexpr int kOpeningThreads = 5;                 // threads that open sounds in the background
constexpr int kAsyncThreads = 2 * kOpeningThreads; // each of them has a partner, which seeks in streams
constexpr int kFileThreads = 8; // threads that read ahead for streams of local files; one is nearly always enough

struct Global
{
    // Called when an engine system is created and released. The first system creates the shared locks and starts the OS
    // layer; the last one ends both.
    ZIRK_RESULT incRef();
    ZIRK_RESULT decRef();

    std::atomic<int32_t> gSystemInitCount = 0;
    std::atomic<uint32_t> mDiskBusy = 0; // 1 while a host thread has reserved the disk and holds mDiskCrit: see disk.h

    HostCallbacks mHostCallbacks;
    std::atomic<uint32_t> mErrorCallbackDepth = 0;

    std::atomic<uint32_t> mMemoryTypeMask = 0xFFFFFFFF;
    std::atomic<uint64_t> mFileThreadId[kFileThreads] = {};
    std::atomic<uint64_t> mAsyncThreadId[kAsyncThreads] = {};

    // By thread type. A thread reads its attributes when it starts.
    std::atomic<ZIRK_THREAD_AFFINITY> mThreadAffinity[ZIRK_THREAD_TYPE_MAX] = {};
    std::atomic<ZIRK_THREAD_PRIORITY> mThreadPriority[ZIRK_THREAD_TYPE_MAX] = {};
    std::atomic<ZIRK_THREAD_STACK_SIZE> mThreadStackSize[ZIRK_THREAD_TYPE_MAX] = {};

    ZIRK_OS_CRITICALSECTION *mDiskCrit = nullptr;
    // Guards the background threads, the network settings and the shared Vorbis setups.
    ZIRK_OS_CRITICALSECTION *mAsyncCrit = nullptr;
    char mWatermark[256] = {}; // identifies the build in a memory dump

    // The log reads these without a lock. So the mode is written last, when the callback or the file is ready.
    std::atomic<ZIRK_DEBUG_FLAGS> mDebugFlags = 0x7;
    std::atomic<int> mDebugMode = ZIRK_DEBUG_MODE_TTY;
    std::atomic<ZIRK_DEBUG_CALLBACK> mDebugCallback = nullptr;
    char mDebugFileName[256] = {};
    std::atomic<int32_t> mDebugIndent = 0; // characters; raised by 4 around nested work
    std::atomic<uint32_t> mDebugLastTime = 0;

    std::atomic<SystemI *> mSystem[ZIRK_SYSTEMI_MAX] = {};
    std::atomic<bool> mIsTaken[ZIRK_SYSTEMI_MAX] = {}; // true from before a system is created until after it is freed
    std::atomic<int> mSystemUsers[ZIRK_SYSTEMI_MAX] = {}; // threads inside a SystemUseScope
    MemPool *mMemPool = nullptr;
};

extern Global gGlobal;

// Keeps a system alive until the end of a scope, for code that uses the system while the host may be releasing it. The
// scope must begin before the code reads mSystem[slot].
class SystemUseScope
{
public:
    explicit SystemUseScope(uint32_t slot) : mSystemUsers(gGlobal.mSystemUsers[slot]) { ++mSystemUsers; }
    ~SystemUseScope() { --mSystemUsers; }
    SystemUseScope(const SystemUseScope &) = delete;
    SystemUseScope &operator=(const SystemUseScope &) = delete;

private:
    std::atomic<int> &mSystemUsers;
};

namespace ZIRK
{
ZIRK_EXPORT ZIRK_RESULT getGlobals(Global **global);
}
