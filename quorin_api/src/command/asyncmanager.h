// The two sides of a runtime. The host's threads queue commands, the update pass carries them out: on a thread of its
// own that the mixer wakes, or in the host's System::update.
//
// Locks, in the order in which a thread may take them: those of an update and of the pass, the engine's API lock, the
// runtime's API lock, that of the registry. Whoever calls the host or the engine while he holds the runtime's takes the
// engine's first (HostScope).
#pragma once
#include "command/commandqueue.h"
#include "command/runtime.h"
#include "container/array.h"
#include "core/threadsafe.h"
#include "runtime/lock.h"
#include "runtime/os.h"
#include "runtime/thread.h"

#include <optional>

// An event instance as the host knows it, for callbacks that wait until the host's next update.
class CallbackTarget : public Handled<Kind::EventInstance>
{
public:
    virtual ZIRK_RESULT executeCallback(uint32_t type, void *parameters) = 0;

protected:
    ~CallbackTarget() = default;
};

struct DeferredCallback
{
    uint32_t instance;
    uint32_t type;
    union
    {
        ZIRK_QUORIN_MARKER marker; // its name is the copy
        ZIRK_QUORIN_BEAT beat;
        ZIRK_QUORIN_NESTED_BEAT nestedBeat;
    };
    OwnedArray<char> name;
};

// Sees each command before it is carried out, also between the frames, which are the passes. What fails is its own
// affair: the commands go on.
class CommandPrinter
{
public:
    virtual ~CommandPrinter() = default;
    virtual void startFrame(bool hasCommands) = 0;
    virtual void print(const QueuedCommand &command) = 0;
    virtual void finishFrame() = 0;
};

// Gives commands in each pass, as a host would in a callback.
class CommandSource
{
public:
    virtual ~CommandSource() = default;
    virtual ZIRK_RESULT update() = 0;
    virtual ZIRK_RESULT finishUpdate() = 0; // the events have moved on
    virtual bool isReleased() const = 0;    // it goes after the update
};

class AsyncManager
{
public:
    explicit AsyncManager(Runtime &runtime) : mRuntime(runtime) {}
    ~AsyncManager();
    ZIRK_RESULT init(bool asynchronous, float updatePeriodSeconds, uint32_t queueSize);
    void stop(); // no pass runs any more

    // --- The API lock. ZIRK_ERR_WRONG_THREAD on a thread that must not wait.
    ZIRK_RESULT enterLock();
    void leaveLock() { ZIRK_OS_CriticalSection_Leave(mLock.get()); }

    // --- The host's side. ZIRK_ERR_WRONG_THREAD where nobody may wait.
    ZIRK_RESULT update();
    // Returns when all that was asked for is done, with the first error of a pass.
    ZIRK_RESULT flush(bool waitForSamples);
    // Passes follow each other until that is so.
    template <class Condition> void updateUntil(Condition isDone)
    {
        update();
        for (const TimeStop stop(*this); !isDone(); update())
        {
            hurry();
            ZIRK_OS_Time_Sleep(1);
        }
    }
    // A pass waits for nobody, nor does a callback, be it one that reads a file.
    bool mayWait() const;

    // --- Commands, under the API lock. In a pass they are carried out at once: a callback can't wait for the next one.
    bool isInPass() const;
    ZIRK_RESULT makeRoom(uint32_t size);
    void add(const QueuedCommand &command) { mQueue.add(command); }
    void execute(QueuedCommand &command);
    static void report(const QueuedCommand &command, ZIRK_RESULT result); // a failure, to the host

    // --- Captures and replays. They change while no pass runs, or in one: inside a PassScope.
    bool isCaptured() const { return !mPrinters.isEmpty(); }
    ZIRK_RESULT addPrinter(Owned<CommandPrinter> printer);
    Owned<CommandPrinter> removePrinter(const CommandPrinter *printer); // null when it isn't there
    CommandPrinter *mPrimaryPrinter = nullptr;                          // the host's own capture, if there is one
    ZIRK_RESULT addSource(Owned<CommandSource> source);
    ZIRK_RESULT finishSources();
    void removeSources();

    // --- The pass.
    ZIRK_RESULT defer(Owned<DeferredCallback> callback);
    bool isInHostCallback() const; // of the pass, be it one of the engine: the thread has the engine's lock
    float updatePeriod() const { return mUpdatePeriod; }              // seconds, in whole blocks of the mixer
    ZIRK_RESULT getCPUUsage(float *usage) const { return mTimer.getCPUUsage(usage); }

    // Around every call of the host from the pass, or from what belongs to it.
    class HostScope
    {
    public:
        explicit HostScope(AsyncManager &manager);
        ~HostScope();
        HostScope(const HostScope &) = delete;
        ZIRK_RESULT result() const { return mResult; }

    private:
        AsyncManager &mManager;
        SystemLockScope mEngine;
        ZIRK_RESULT mResult;
    };

    // Waits for the end of a pass that runs, and takes the other locks, too. ZIRK_ERR_WRONG_THREAD where nobody may
    // wait.
    class PassScope
    {
    public:
        explicit PassScope(AsyncManager &manager)
        {
            if (!manager.isInPass())
            {
                if (!manager.mayWait())
                    return;
                mUpdate.emplace(manager.mUpdateLock);
            }
            mPass.emplace(manager.mPassLock);
            mHost.emplace(manager);
        }
        ZIRK_RESULT result() const { return mHost ? mHost->result() : ZIRK_ERR_WRONG_THREAD; }

    private:
        std::optional<CritScope> mUpdate, mPass;
        std::optional<HostScope> mHost;
    };

private:
    // A call is an update, and then it waits. Meanwhile a mixer that works in updates stands still: how long the wait
    // takes is nothing that an offline render should tell.
    class TimeStop
    {
    public:
        explicit TimeStop(AsyncManager &manager);
        ~TimeStop();
        TimeStop(const TimeStop &) = delete;

    private:
        AsyncManager &mManager;
    };

    static ZIRK_RESULT systemCallback(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *thread, void *mustNotWait,
                                      void *manager);
    static ZIRK_RESULT threadLoop(void *manager);
    void onBlockMixed();
    void wakeIfIdle();
    void hurry();
    ZIRK_RESULT runPass();
    ZIRK_RESULT processCommands();
    ZIRK_RESULT updateSources();
    void deliverCallbacks();

    Runtime &mRuntime;
    OwnedCrit mLock;       // the API lock
    OwnedCrit mUpdateLock; // one host thread updates at a time
    OwnedCrit mPassLock;
    CommandQueue mQueue;

    bool mIsAsynchronous = false;
    Thread mThread;
    ZIRK_OS_SEMAPHORE *mWork = nullptr;
    std::atomic<bool> mWantsStop = false;
    std::atomic<bool> mIsWaiting = false; // the thread, for work
    std::atomic<uint32_t> mLastWake = 0;  // ms: the last block, or the last time that a host helped out
    int mBlockCount = 0;                  // the mixer's
    int mBlocksPerUpdate = 1;
    float mUpdatePeriod = 0;

    std::atomic<uint32_t> mPasses = 0;
    std::atomic<ZIRK_RESULT> mLastResult = ZIRK_OK;
    TimeStamp mTimer;

    DynamicArray<Owned<CommandPrinter>> mPrinters;
    DynamicArray<Owned<CommandSource>> mSources;

    OwnedCrit mCallbackLock; // guards the list
    DynamicArray<Owned<DeferredCallback>> mCallbacks;
};

// The API lock for the length of a host's call.
class APILockScope
{
public:
    APILockScope() = default;
    ~APILockScope() { leaveLock(); }
    APILockScope(const APILockScope &) = delete;

    // A runtime that isn't initialised has no lock.
    ZIRK_RESULT enterLock(Runtime &runtime);
    void leaveLock()
    {
        if (AsyncManager *manager = std::exchange(mManager, nullptr))
            manager->leaveLock();
    }

private:
    SystemLockScope mEngine;
    AsyncManager *mManager = nullptr;
};
