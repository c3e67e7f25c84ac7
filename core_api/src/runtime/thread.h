// A named thread. It calls its function once or repeatedly: after each wakeupThread(), at fixed intervals, or both.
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
    // `function` is null: once, or repeatedly if `looping`. With `waitsForWakeup` each call waits for wakeupThread();
    // after each call, the thread sleeps for `sleepMs`. The host can set priority, affinity and stack size for each
    // `type`; type -1 has fixed ones.
    ZIRK_RESULT initThread(const char *name, Function function, void *argument, ZIRK_THREAD_TYPE type,
                           bool waitsForWakeup, uint32_t sleepMs, ThreadOwner *owner, bool looping);
    // Waits until the thread has ended. A looping thread ends after its current call.
    ZIRK_RESULT closeThread();
    // Makes a thread that was started with `waitsForWakeup` call its function once more.
    ZIRK_RESULT wakeupThread();

    // The thread's id; 0 before initThread() and after closeThread().
    uint64_t id() const { return mId.load(std::memory_order_relaxed); }
    // False before initThread() and after closeThread(), and in a looping thread as soon as closeThread() asks it to
    // end.
    bool isRunning() const { return mRunning.load(std::memory_order_acquire); }

protected:
    // What the thread does, if initThread() got no function.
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

// Whether the calling thread is one of the engine's own threads, and not a thread of the host.
bool isInternalThread(const ThreadOwner &owner);
