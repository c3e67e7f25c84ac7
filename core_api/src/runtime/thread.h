// A named thread with the attributes of its type: started and stopped by its owner, woken by a semaphore or by time.
#pragma once
#include "runtime/os.h"

#include <atomic>

// The part of an engine system that its threads use; SystemI is derived from it.
struct ThreadOwner
{
    ZIRK_SYSTEM *mHandle = nullptr; // passed to the host's callback
    uint32_t mSystemIndex = 0;      // index in gGlobal.mSystem
};

class Thread
{
public:
    using Entry = ZIRK_RESULT (*)(void *argument);

    Thread() = default;
    virtual ~Thread() = default;
    Thread(const Thread &) = delete;
    Thread &operator=(const Thread &) = delete;

    // Starts the thread, and returns when the thread is running. The thread calls `entry`, or threadFunction() when
    // `entry` is null. With `type` -1 the thread gets fixed attributes, which the host can't change.
    ZIRK_RESULT initThread(const char *name, Entry entry, void *argument, ZIRK_THREAD_TYPE type, bool semaphore,
                           uint32_t sleepMs, ThreadOwner *owner, bool looping);
    // Waits until the thread has ended. A looping thread stops after its present call; a thread that isn't looping
    // finishes its only call.
    ZIRK_RESULT closeThread();
    // Makes a thread with a semaphore call its function once more.
    ZIRK_RESULT wakeupThread();

    uint64_t id() const { return mId.load(std::memory_order_relaxed); }
    bool running() const { return mRunning.load(std::memory_order_acquire); }

protected:
    virtual ZIRK_RESULT threadFunction() { return ZIRK_OK; }

private:
    static ZIRK_RESULT callback(void *thread);
    void run();
    void notifyHost(ZIRK_SYSTEM_CALLBACK_TYPE type);

    char mName[256] = {};
    ZIRK_OS_THREAD *mHandle = nullptr;
    std::atomic<uint64_t> mId = 0;
    std::atomic<bool> mRunning = false;
    bool mLooping = false;
    uint32_t mSleepMs = 0;
    void *mArgument = nullptr;
    ZIRK_OS_SEMAPHORE *mWake = nullptr;
    ThreadOwner *mOwner = nullptr;
    ZIRK_THREAD_TYPE mType = ZIRK_THREAD_TYPE_MAX;
    Entry mEntry = nullptr;
};

// True when the calling thread is one of the engine's own.
bool isInternalThread(const ThreadOwner &owner);
