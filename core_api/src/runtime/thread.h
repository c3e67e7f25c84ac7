// A named thread with the attributes of its type: started and stopped by its owner, woken by a semaphore or by time.
#pragma once
#include "runtime/os.h"

#include <atomic>

// What a thread uses of the engine system that it works for: SystemI is one.
struct ThreadOwner
{
    ZIRK_SYSTEM *mHandle = nullptr; // what the callback gets
    uint32_t mSystemIndex = 0;      // the slot in the process's table
};

class Thread
{
public:
    using Entry = ZIRK_RESULT (*)(void *argument);

    Thread() = default;
    virtual ~Thread() = default;
    Thread(const Thread &) = delete;
    Thread &operator=(const Thread &) = delete;

    // Returns when the thread runs. Without an entry it calls threadFunction. `type` -1 has fixed attributes.
    ZIRK_RESULT initThread(const char *name, Entry entry, void *argument, ZIRK_THREAD_TYPE type, bool semaphore,
                           uint32_t sleepMs, ThreadOwner *owner, bool looping);
    // Returns when the body has ended. A looping thread is asked to stop, a one-shot thread finishes its one call.
    ZIRK_RESULT closeThread();
    // Lets a thread with a semaphore call its body once more.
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

// Is the calling thread one of the engine's own?
bool isInternalThread(const ThreadOwner &owner);
