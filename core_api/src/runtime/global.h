// The state that the whole process shares: settings of log, memory and threads, and the engine systems.
#pragma once
#include "runtime/hostcallbacks.h"
#include "runtime/os.h"

#include <atomic>

class MemPool;
class SystemI;

constexpr int kOpeningThreads = 5;                 // number of threads that open sounds in the background
constexpr int kAsyncThreads = 2 * kOpeningThreads; // each of them has a second thread, which seeks in streams
constexpr int kFileThreads = 8;                    // number of threads that read files ahead for streams

struct Global
{
    // Must be called when an engine system is created and released. The first call of incRef() creates the shared locks
    // and initialises the OS layer; the last call of decRef() frees them.
    ZIRK_RESULT incRef();
    ZIRK_RESULT decRef();

    std::atomic<int32_t> gSystemInitCount = 0; // calls of incRef() without their decRef()
    // 1 while a host thread has reserved the disk, and so holds mDiskCrit: see disk.h.
    std::atomic<uint32_t> mDiskBusy = 0;

    HostCallbacks mHostCallbacks;
    std::atomic<uint32_t> mErrorCallbackDepth = 0; // 1 while the host's callback for failed calls is running

    std::atomic<uint32_t> mMemoryTypeMask = 0xFFFFFFFF; // the memory types that the host wants to see in its callbacks
    // The IDs of the running background threads; 0 for threads that don't run.
    std::atomic<uint64_t> mFileThreadId[kFileThreads] = {};
    std::atomic<uint64_t> mAsyncThreadId[kAsyncThreads] = {};

    // Attributes for each type of thread. A thread reads them when it starts.
    std::atomic<ZIRK_THREAD_AFFINITY> mThreadAffinity[ZIRK_THREAD_TYPE_MAX] = {};
    std::atomic<ZIRK_THREAD_PRIORITY> mThreadPriority[ZIRK_THREAD_TYPE_MAX] = {};
    std::atomic<ZIRK_THREAD_STACK_SIZE> mThreadStackSize[ZIRK_THREAD_TYPE_MAX] = {};

    ZIRK_OS_CRITICALSECTION *mDiskCrit = nullptr; // locked by the host thread that has reserved the disk
    // Guards the lists of the background threads, the network settings and the shared Vorbis setups.
    ZIRK_OS_CRITICALSECTION *mAsyncCrit = nullptr;
    char mWatermark[256] = {}; // identifies the build in a memory dump
    // Whether all systems measure the CPU usage of their units. Set by the first event runtime with live update.
    std::atomic<bool> mProfilingForced = false;

    // The log reads these settings without a lock. So mDebugMode must be written last, when the callback or the file is
    // ready.
    std::atomic<ZIRK_DEBUG_FLAGS> mDebugFlags = 0x7;
    std::atomic<int> mDebugMode = ZIRK_DEBUG_MODE_TTY;
    std::atomic<ZIRK_DEBUG_CALLBACK> mDebugCallback = nullptr;
    char mDebugFileName[256] = {};
    std::atomic<int32_t> mDebugIndent = 0;    // number of spaces before each message
    std::atomic<uint32_t> mDebugLastTime = 0; // time of the last line in milliseconds; 0 before the first one

    std::atomic<SystemI *> mSystem[ZIRK_SYSTEMI_MAX] = {}; // the engine systems; null where none exists
    // Whether this index of mSystem is in use, also while its system is being created or freed.
    std::atomic<bool> mIsTaken[ZIRK_SYSTEMI_MAX] = {};
    std::atomic<int> mSystemUsers[ZIRK_SYSTEMI_MAX] = {}; // number of threads inside a SystemUseScope
    MemPool *mMemPool = nullptr;                          // the memory of all systems
    // Counts the changes of the operating system's list of audio devices. The operating system reports each change only
    // once, but each engine system must handle it.
    std::atomic<uint32_t> mDeviceListVersion = 0;
};

extern Global gGlobal;

// Keeps a system from being freed until the end of a scope, for code that uses the system while the host may be
// releasing it. The scope must begin before the code reads mSystem[systemIndex].
class SystemUseScope
{
public:
    explicit SystemUseScope(uint32_t systemIndex) : mSystemUsers(gGlobal.mSystemUsers[systemIndex]) { ++mSystemUsers; }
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
