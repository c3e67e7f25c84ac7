// Carries the host's commands to the update pass. The host's threads queue commands, and the pass executes them: on its
// own thread, which the mixer wakes, or inside the host's System::update.
//
// Locks, in the order in which a thread may take them: mUpdateLock, mPassLock, the engine's API lock, the runtime's API
// lock (mLock), the registry's lock. A thread that calls the host or the engine while it holds the runtime's API lock
// must have taken the engine's API lock before (HostScope).
#pragma once
#include "command/commandqueue.h"
#include "command/runtime.h"
#include "container/array.h"
#include "core/threadsafe.h"
#include "runtime/lock.h"
#include "runtime/os.h"
#include "runtime/thread.h"

#include <optional>

// The host's view of an event instance. Receives the callbacks that were deferred to the host's next System::update.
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
        ZIRK_QUORIN_MARKER marker; // marker.name points into `name`
        ZIRK_QUORIN_BEAT beat;
        ZIRK_QUORIN_NESTED_BEAT nestedBeat;
    };
    OwnedArray<char> name;
};

// Receives each command before it is executed, for example to write a capture. A frame is the part of a pass that reads
// the queue; commands from event callbacks come after it, between two frames. The functions return nothing: even if a
// printer fails, the commands must be executed.
class CommandPrinter
{
public:
    virtual ~CommandPrinter() = default;
    virtual void startFrame(bool hasCommands) = 0;
    virtual void print(const QueuedCommand &command) = 0;
    virtual void finishFrame() = 0;
};

// Issues commands in each pass, as a host would from a callback. A replay is such a source.
class CommandSource
{
public:
    virtual ~CommandSource() = default;
    virtual ZIRK_RESULT update() = 0;
    virtual ZIRK_RESULT finishUpdate() = 0; // called after each phase of the events' update
    virtual bool isReleased() const = 0;    // if true, deleted after update()
};

class AsyncManager
{
public:
    explicit AsyncManager(Runtime &runtime) : mRuntime(runtime) {}
    ~AsyncManager();
    ZIRK_RESULT init(bool asynchronous, float updatePeriodSeconds, uint32_t queueSize);
    void stop(); // when it returns, no pass runs any more

    // --- The API lock. ZIRK_ERR_WRONG_THREAD on a thread that must not block.
    ZIRK_RESULT enterLock();
    void leaveLock() { ZIRK_OS_CriticalSection_Leave(mLock.get()); }

    // --- For the host. ZIRK_ERR_WRONG_THREAD where the caller must not block (mayWait).
    ZIRK_RESULT update();
    // Returns when all queued commands are executed and all banks, and on request all samples, are loaded. The result
    // is the first error of any pass until then.
    ZIRK_RESULT flush(bool waitForSamples);
    // Runs updates until isDone() returns true.
    template <class Condition> void updateUntil(Condition isDone)
    {
        update();
        for (const TimeStop stop(*this); !isDone(); update())
        {
            wakeUpdateThread();
            ZIRK_OS_Time_Sleep(1);
        }
    }
    // False in a pass and in every callback, file callbacks included. If the caller waited there, this could be a
    // deadlock: the thread that would have to do the work may itself be waiting for the caller.
    bool mayWait() const;

    // --- Commands, under the API lock. In a pass they are executed at once: a host callback can't wait for the next
    // pass.
    bool isInPass() const;
    ZIRK_RESULT makeRoom(uint32_t size);
    void add(const QueuedCommand &command) { mQueue.add(command); }
    void execute(QueuedCommand &command);
    // Passes a failure to the host's error callback.
    static void report(const QueuedCommand &command, ZIRK_RESULT result);

    // --- Captures and replays. Add and remove them only in a pass, or inside a PassScope.
    bool isCaptured() const { return !mPrinters.isEmpty(); }
    ZIRK_RESULT addPrinter(Owned<CommandPrinter> printer);
    Owned<CommandPrinter> removePrinter(const CommandPrinter *printer); // null if it isn't registered
    CommandPrinter *mPrimaryPrinter = nullptr; // the capture that the host has started, or null
    ZIRK_RESULT addSource(Owned<CommandSource> source);
    ZIRK_RESULT finishSources();
    void removeSources();

    // --- The pass.
    ZIRK_RESULT defer(Owned<DeferredCallback> callback);
    // True in a host callback that the pass made, directly or through the engine.
    bool isInHostCallback() const;
    // In seconds, rounded to whole mixer blocks; 0 without an update thread.
    float updatePeriod() const { return mUpdatePeriod; }
    ZIRK_RESULT getCPUUsage(float *usage) const { return mTimer.getCPUUsage(usage); }

    // Holds the API locks of the engine and of the runtime. Needed around each host callback that the pass makes, and
    // around changes to what the host's threads can see.
    class HostScope
    {
    public:
        explicit HostScope(AsyncManager &manager);
        ~HostScope();
        HostScope(const HostScope &) = delete;
        ZIRK_RESULT result() const { return mResult; }

    private:
        AsyncManager &mManager;
        SystemLockScope mEngineLock;
        ZIRK_RESULT mResult;
    };

    // Waits for a running pass to end and keeps the next one from starting. Holds the API locks, too.
    // ZIRK_ERR_WRONG_THREAD where the caller must not block.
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
    // Stops an offline mixer, which renders in System::update, while a call waits. flush and updateUntil repeat updates
    // until they are done; without this stop, the length of the rendered sound would depend on how long that takes.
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
    void wakeUpdateThread();
    ZIRK_RESULT runPass();
    ZIRK_RESULT processCommands();
    ZIRK_RESULT updateSources();
    void deliverCallbacks();

    Runtime &mRuntime;
    OwnedCrit mLock;       // the API lock
    OwnedCrit mUpdateLock; // lets only one host thread update at a time
    OwnedCrit mPassLock;
    CommandQueue mQueue;

    bool mIsAsynchronous = false;
    Thread mThread;
    ZIRK_OS_SEMAPHORE *mWork = nullptr;
    std::atomic<bool> mWantsStop = false;
    std::atomic<bool> mIsWaiting = false; // the update thread waits for mWork
    // Time in ms at which the last block was mixed, or a host's update last woke the thread.
    std::atomic<uint32_t> mLastWake = 0;
    int mBlockCount = 0; // blocks mixed since the thread was last woken
    int mBlocksPerUpdate = 1;
    float mUpdatePeriod = 0;

    std::atomic<uint32_t> mPasses = 0;
    std::atomic<ZIRK_RESULT> mLastResult = ZIRK_OK;
    TimeStamp mTimer;

    DynamicArray<Owned<CommandPrinter>> mPrinters;
    DynamicArray<Owned<CommandSource>> mSources;

    OwnedCrit mCallbackLock; // guards mCallbacks
    DynamicArray<Owned<DeferredCallback>> mCallbacks;
};

// The API lock for the length of a host's call.
class APILockScope
{
public:
    APILockScope() = default;
    ~APILockScope() { leaveLock(); }
    APILockScope(const APILockScope &) = delete;

    // Does nothing for a runtime that isn't initialised, as that has no lock yet.
    ZIRK_RESULT enterLock(Runtime &runtime);
    void leaveLock()
    {
        if (AsyncManager *manager = std::exchange(mManager, nullptr))
            manager->leaveLock();
    }

private:
    SystemLockScope mEngineLock;
    AsyncManager *mManager = nullptr;
};
