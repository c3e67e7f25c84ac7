// A named thread. It calls its function once or repeatedly. Before each call, the thread can wait for wakeupThread(),
// and after each call, it can sleep for a fixed time.
#pragma once
#include "runtime/os.h"

#include <atomic>

// The part of an engine system that its threads need. SystemCore derives from it.
struct ThreadOwner
{
    ZIRK_SYSTEM *mHandle = nullptr; // the system's handle, which the host's callback gets
    uint32_t mSystemIndex = 0;      // index in gGlobal.mSystem
};

class Thread
{
public:
    using Function = ZIRK_RESULT (*)(void *argument);

    Thread() = default;
    virtual ~Thread() = default;
    Thread(const Thread &) = delete;
    Thread &operator=(const Thread &) = delete;

    // Starts the thread, and returns when it is running. The thread calls `function`, or threadFunction() when
    // `function` is null. If `looping` is true, it repeats this call until closeThread(). If `waitsForWakeup` is true,
    // the thread waits for wakeupThread() before each call. After each call, it sleeps for `sleepMs`. The host can set
    // priority, affinity and stack size for each `type`. Threads of type -1 have fixed values.
    ZIRK_RESULT initThread(const char *name, Function function, void *argument, ZIRK_THREAD_TYPE type,
                           bool waitsForWakeup, uint32_t sleepMs, ThreadOwner *owner, bool looping);
    // Waits until the thread has ended. A looping thread ends after its current call.
    ZIRK_RESULT closeThread();
    // Makes a thread that was started with `waitsForWakeup` call its function once more.
    ZIRK_RESULT wakeupThread();

    // The thread's id; 0 before initThread() and after closeThread().
    uint64_t id() const { return mId.load(std::memory_order_relaxed); }
    // False before initThread() and after closeThread(). For a looping thread, also false while closeThread() waits
    // until the thread has ended.
    bool isRunning() const { return mRunning.load(std::memory_order_acquire); }

protected:
    // The thread calls this function if the `function` that initThread() got is null.
    virtual ZIRK_RESULT threadFunction() { return ZIRK_OK; }

private:
    // The function that the operating system calls in the new thread.
    static ZIRK_RESULT runThread(void *thread);
    void run();
    void notifyHost(ZIRK_SYSTEM_CALLBACK_TYPE type);

    char mName[256] = {};
    ZIRK_OS_THREAD *mHandle = nullptr;
    std::atomic<uint64_t> mId = 0;
    std::atomic<bool> mRunning = false;
    bool mLooping = false;
    uint32_t mSleepMs = 0;
    void *mArgument = nullptr;
    ZIRK_OS_SEMAPHORE *mWakeupSemaphore = nullptr; // null without `waitsForWakeup`
    ThreadOwner *mOwner = nullptr;                 // null if all systems share the thread
    ZIRK_THREAD_TYPE mType = ZIRK_THREAD_TYPE_MAX;
    Function mFunction = nullptr;
};

// Returns whether the calling thread is one of the engine's own threads: a thread of the system `owner`, or one that
// all systems share. The update thread of the event runtime counts as a thread of the host.
bool isInternalThread(const ThreadOwner &owner);
