// Runs the update pass of an event runtime. A pass executes the commands that the host's threads have queued, and then
// updates all playing events. Passes run on a thread of their own (the update thread, which the mixer wakes after every
// few blocks), or, in a synchronous runtime, inside the host's System::update.
//
// Locks, in the order in which a thread may take them: mUpdateLock, mPassLock, the engine's API lock, the runtime's API
// lock (mLock), the lock of the model registry. If a thread calls a host callback or the engine while it holds the
// runtime's API lock, it must have taken the engine's API lock first: EngineAndApiLockScope takes both.
#pragma once
#include "command/commandqueue.h"
#include "command/runtime.h"
#include "container/array.h"
#include "core/threadsafe.h"
#include "runtime/lock.h"
#include "runtime/os.h"
#include "runtime/thread.h"

#include <optional>

// What this file needs of event instances. The shadow of an event instance implements this class.
class CallbackTarget : public Handled<Kind::EventInstance>
{
public:
    // Calls the host's event callback with these arguments, if the host wants callbacks of this type
    // (ZIRK_QUORIN_EVENT_CALLBACK_TYPE). Used for callbacks that were deferred to the host's next System::update.
    virtual ZIRK_RESULT executeCallback(uint32_t type, void *parameters) = 0;

    bool mIsCreated = false; // whether a pass has created the event; until then, its commands wait in the queue

protected:
    ~CallbackTarget() = default;
};

// An event callback that waits for the host's next System::update.
struct DeferredCallback
{
    uint32_t instance; // handle of the event instance
    uint32_t type;     // ZIRK_QUORIN_EVENT_CALLBACK_TYPE
    union
    {
        ZIRK_QUORIN_MARKER marker; // marker.name points into `name`
        ZIRK_QUORIN_BEAT beat;
        ZIRK_QUORIN_NESTED_BEAT nestedBeat;
    };
    OwnedArray<char> name; // copy of the marker's name
};

// Receives each command before it is executed, for example to write a capture. The queued commands of a pass form a
// frame: they come between startFrame and finishFrame. Commands that the host gives in event callbacks come after
// finishFrame. The functions return nothing, because the commands must be executed even if a printer fails.
class CommandPrinter
{
public:
    virtual ~CommandPrinter() = default;
    virtual void startFrame(bool hasCommands) = 0; // `hasCommands`: whether any commands are queued for this pass
    virtual void print(const QueuedCommand &command) = 0;
    virtual void finishFrame() = 0;
};

// Calls the API in each pass, as a host may do from a callback. The replay of a capture is such a source.
class CommandSource
{
public:
    virtual ~CommandSource() = default;
    virtual ZIRK_RESULT update() = 0;
    virtual bool isReleased() const = 0; // if true, the source is deleted after update()
};

class AsyncManager
{
public:
    explicit AsyncManager(Runtime &runtime) : mRuntime(runtime) {}
    ~AsyncManager();
    // `asynchronous`: starts an update thread, which runs a pass every `updatePeriodSeconds`. `queueSize`: the initial
    // size of the command queue in bytes, a power of two.
    ZIRK_RESULT init(bool asynchronous, float updatePeriodSeconds, uint32_t queueSize);
    void stop(); // when it returns, no pass runs any more

    // --- The API lock. enterLock fails with ZIRK_ERR_WRONG_THREAD on a thread that must not block, like the mixer's.
    ZIRK_RESULT enterLock();
    void leaveLock() { ZIRK_OS_CriticalSection_Leave(mLock.get()); }

    // --- For the host. update and flush fail with ZIRK_ERR_WRONG_THREAD if the caller must not block (see mayWait).
    ZIRK_RESULT update(); // implements System::update
    // Waits until all queued commands are executed and all banks are loaded; with `waitForSamples`, also until all
    // sample data is loaded. Returns the first error of the passes that ran meanwhile.
    ZIRK_RESULT flush(bool waitForSamples);
    // Returns whether the caller may block until a pass has run. False in a pass and in every callback, file callbacks
    // included: the thread that must run the pass may itself be waiting for this callback, which would be a deadlock.
    bool mayWait() const;

    // --- Commands. The caller must hold the API lock. Commands that the host gives in a callback from a pass are not
    // queued but executed immediately, unless the command that creates their object is still in the queue.
    bool isInPass() const;                           // whether the calling thread is running a pass of this runtime
    bool executesImmediately(uint32_t object) const; // `object`: the handle of the command's object
    ZIRK_RESULT makeRoom(uint32_t size);             // afterwards, `add` of a command of `size` bytes can't fail
    void add(const QueuedCommand &command) { mQueue.add(command); }
    void execute(QueuedCommand &command); // adds the command to the captures, and calls its onUpdate
    // Passes the failure of a command to the host's error callback.
    static void reportFailedCommand(const QueuedCommand &command, ZIRK_RESULT result);

    // --- Captures (CommandPrinter) and replays (CommandSource). Add and remove them only in a pass, or inside a
    // PassLockScope.
    bool isCapturing() const { return !mPrinters.isEmpty(); }
    ZIRK_RESULT addPrinter(Owned<CommandPrinter> printer);
    Owned<CommandPrinter> removePrinter(const CommandPrinter *printer); // null if it isn't registered
    CommandPrinter *mPrimaryPrinter = nullptr; // the capture that the host has started, or null; tools may add others
    ZIRK_RESULT addCommandSource(Owned<CommandSource> source);
    void removeCommandSources(); // removes all of them

    // --- The pass.
    // Stores an event callback, which the host's next System::update will execute.
    ZIRK_RESULT deferCallback(Owned<DeferredCallback> callback);
    // True if the caller is inside a host callback that the pass, or the engine on behalf of the pass, has called.
    bool isInHostCallback() const;
    // Time between two passes in seconds, rounded to whole mixer blocks; 0 without an update thread.
    float updatePeriod() const { return mUpdatePeriod; }
    ZIRK_RESULT getCPUUsage(float *usage) const { return mTimer.getCPUUsage(usage); } // of the passes, in percent

    // Holds two locks: the engine's API lock, and the API lock of the event runtime. The pass needs both when it calls
    // a host callback, and when it changes data that the host's threads may read. For a call of the host, APILockScope
    // usually takes only the second lock.
    class EngineAndApiLockScope
    {
    public:
        explicit EngineAndApiLockScope(AsyncManager &manager);
        ~EngineAndApiLockScope();
        EngineAndApiLockScope(const EngineAndApiLockScope &) = delete;
        ZIRK_RESULT result() const { return mResult; }

    private:
        AsyncManager &mManager;
        SystemLockScope mEngineLock;
        ZIRK_RESULT mResult;
    };

    // Waits until no pass runs, and lets no pass start as long as this scope exists. Also holds the two locks of
    // EngineAndApiLockScope. result() is ZIRK_ERR_WRONG_THREAD if the caller must not block.
    class PassLockScope
    {
    public:
        explicit PassLockScope(AsyncManager &manager)
        {
            if (!manager.isInPass())
            {
                if (!manager.mayWait())
                    return;
                mUpdateScope.emplace(manager.mUpdateLock);
            }
            mPassScope.emplace(manager.mPassLock);
            mApiLocks.emplace(manager);
        }
        ZIRK_RESULT result() const { return mApiLocks ? mApiLocks->result() : ZIRK_ERR_WRONG_THREAD; }

    private:
        std::optional<CritScope> mUpdateScope, mPassScope;
        std::optional<EngineAndApiLockScope> mApiLocks;
    };

    // An offline mixer renders a block in each System::update. flush calls update until another thread has done its
    // work, which needs a different number of updates each time. While an OfflineMixerPause exists, the offline mixer
    // renders nothing, so that the rendered sound doesn't depend on the number of updates.
    class OfflineMixerPause
    {
    public:
        explicit OfflineMixerPause(AsyncManager &manager);
        ~OfflineMixerPause();
        OfflineMixerPause(const OfflineMixerPause &) = delete;

    private:
        AsyncManager &mManager;
    };

private:
    // The engine calls this function after each mixed block, and before and after each callback of the host. If
    // `mustNotWait` isn't null, the host must not block in that callback.
    static ZIRK_RESULT systemCallback(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *thread, void *mustNotWait,
                                      void *manager);
    static ZIRK_RESULT threadLoop(void *manager);
    void onBlockMixed();
    void wakeIfMixerIsIdle(); // wakes the update thread if the mixer hasn't finished a block for kMixerIdleMs
    void wakeUpdateThread();
    ZIRK_RESULT runPass();
    ZIRK_RESULT processCommands(); // executes the queued commands, and those of the sources
    ZIRK_RESULT updateCommandSources();
    void executeDeferredCallbacks();

    Runtime &mRuntime;
    OwnedCrit mLock;       // the API lock
    OwnedCrit mUpdateLock; // lets only one host thread update at a time
    OwnedCrit mPassLock;   // held while a pass runs
    CommandQueue mQueue;

    bool mIsAsynchronous = false; // whether the update thread exists
    Thread mThread;
    ZIRK_OS_SEMAPHORE *mWakeSignal = nullptr; // the update thread waits for this before each pass
    std::atomic<bool> mIsStopping = false;
    std::atomic<bool> mIsThreadWaiting = false; // the update thread waits for mWakeSignal
    // The time at which the mixer last finished a block, or the host's System::update last woke the update thread.
    std::atomic<uint32_t> mLastWakeMs = 0;
    int mBlockCount = 0;      // blocks mixed since the thread was last woken
    int mBlocksPerUpdate = 1; // the mixer wakes the update thread after this many blocks
    float mUpdatePeriod = 0;  // in seconds; 0 without an update thread

    std::atomic<uint32_t> mPassCount = 0; // may overflow
    std::atomic<ZIRK_RESULT> mLastPassResult = ZIRK_OK;
    TimeStamp mTimer; // measures the processor time of the passes

    DynamicArray<Owned<CommandPrinter>> mPrinters;      // the running captures
    DynamicArray<Owned<CommandSource>> mCommandSources; // the running replays

    OwnedCrit mCallbackLock;                                  // guards mDeferredCallbacks
    DynamicArray<Owned<DeferredCallback>> mDeferredCallbacks; // the oldest first
};

// Holds the API lock of the runtime during a call of the host.
class APILockScope
{
public:
    APILockScope() = default;
    ~APILockScope() { leaveLock(); }
    APILockScope(const APILockScope &) = delete;

    // Does nothing if the runtime isn't initialised: it has no lock yet.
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
