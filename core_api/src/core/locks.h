// The locks of one engine system: what each guards, in which order they nest, and which threads may not wait for them.
#pragma once
#include "runtime/os.h"
#include "runtime/thread.h"
#include "zirk_common.h"

#include <atomic>

// The numbers of the locks, for SystemLocks::enterCrit and leaveCrit. The locks are recursive: a thread that holds a
// lock may enter it again.
//
// Order: API first, before anything else. Then DSP_USER, DSP_PREMIX, SOUND, STREAM_UPDATE, STREAM_CHANNEL, DSP_QUEUE,
// DSP_GRAPH, DSP_RELEASE: a thread that holds one of them never enters an earlier one. The mixer holds DSP_USER and
// DSP_GRAPH while it renders a block, so code that runs inside a block must not enter the API lock. Such code must not
// post a command either, because posting enters DSP_QUEUE, which comes before DSP_GRAPH.
//
// System::update takes PENDING_PARAMETERS, METERING, RECORD, DSP_RELEASE and SOUNDGROUP one at a time.
//
// A host's callback that holds the API lock may wait for the mixer or for a background thread. If that thread waited
// for the API lock in order to call the host, both would wait for ever. So the mixer and the background threads call
// the host without the API lock.
//
// CLOCKS, RANDOM and SETTINGS may be entered while any other lock is held.
//
// Builds for debugging and with sanitizers abort as soon as a thread breaks this order (locks.cpp).
enum Crit : int
{
    CRIT_DSP_USER = 0,           // System::lockDSP: keeps the mixer from starting its next block
    CRIT_DSP_QUEUE = 1,          // the mixer's command queue (core/dspqueue.h) and the pool of connections
    CRIT_DSP_PREMIX = 2,         // executing commands and preparing the job list, at the start of a block
    CRIT_DSP_GRAPH = 3,          // the DSP graph, while the mixer runs it or executes commands that change it
    CRIT_DSP_CODECPOOL = 4,      // the creation of codec pools
    CRIT_FADEPOINTS = 5,         // the fade points of all faders, and their pool
    CRIT_PENDING_PARAMETERS = 6, // parameter changes that the next System::update applies to the units
    CRIT_METERING = 7,           // the level meters of all units
    CRIT_STREAM_CHANNEL = 8,     // the voices that play streams
    CRIT_STREAM_UPDATE = 9,      // the codecs of samples that hosts read with Sound::readData. Each stream has a
                                 // lock of its own with the same place in the order: see StreamCrit.
    CRIT_STREAM_LIST = 10,       // the lists of playing streams and their voices
    CRIT_NET_METADATA = 11,      // tags that arrive in network streams
    CRIT_SOUND = 12,             // the sound lock: while a thread holds it, the handles of sounds stay valid
    CRIT_API = 13,               // the API lock
    CRIT_CLOCKS = 14,            // pointers to units: getDSPClock reads the clocks of these units
    CRIT_RANDOM = 15,            // the generator of random seeds
    CRIT_RECORD = 16,            // record drivers and active recordings
    CRIT_OBJECT3D = 17,          // 3D voices that the output positions by itself
    CRIT_SAMPLEBANK = 18,        // data that all sounds of one sample bank share
    CRIT_FFT = 19,               // the cache of FFT objects, one for each length
    CRIT_DSP_RELEASE = 20,       // the units that wait to be freed
    CRIT_INTERNAL_CALLBACK = 21, // the callback to the event runtime
    CRIT_PORTS = 22,             // the list of output ports
    CRIT_SOUNDGROUP = 23,        // the sounds of each sound group
    CRIT_STREAM_CALLBACK = 24,   // makes host callbacks for stream data run one at a time; entered after STREAM_UPDATE
    CRIT_SETTINGS = 25,          // groups of settings that must change together
    CRIT_MAX = 26
};

// What the internal callback tells the event runtime. The comments list the data that the callback gets.
enum InternalCallbackType : uint32_t
{
    INTERNAL_MIXBLOCK = 0x100001,          // the mixer begins a block; no data
    INTERNAL_ENTERUSERCALLBACK = 0x100002, // thread id, mustNotWait (see enterUserCallback)
    INTERNAL_LEAVEUSERCALLBACK = 0x100004, // thread id
    INTERNAL_SOUNDCREATED = 0x100008,      // sound
    INTERNAL_DSPINITIALISED = 0x100010     // unit
};

// The locks of a system. Also records which threads mix, open or close the system, or run a callback of the host: such
// a thread could wait for a lock for ever. SystemCore derives from this class.
class SystemLocks : public ThreadOwner
{
public:
    SystemLocks(const SystemLocks &) = delete;
    SystemLocks &operator=(const SystemLocks &) = delete;

    ZIRK_RESULT enterCrit(int crit);
    ZIRK_RESULT leaveCrit(int crit);
    // Enters the API lock (in these names: "main update lock"). Returns ZIRK_ERR_NOT_INITIALISED while another thread
    // closes the system.
    ZIRK_RESULT enterMainUpdateLock();
    // Enters the API lock or the lock of the event runtime, for a call of the host. Inside a file callback, returns
    // ZIRK_ERR_WRONG_THREAD when the lock isn't free after 200 ms, because the thread that holds the lock may be
    // waiting for that callback.
    ZIRK_RESULT enterHostLock(ZIRK_OS_CRITICALSECTION *lock) const;
    ZIRK_RESULT leaveMainUpdateLock();
    // Must be called before and after each callback of the host. If `mustNotWait` is false, this thread holds the API
    // lock during the callback. If `mustNotWait` is true, other threads may be waiting for this thread. So this thread
    // doesn't hold the API lock, and calls inside the callback that need that lock fail.
    ZIRK_RESULT enterUserCallback(bool mustNotWait);
    ZIRK_RESULT leaveUserCallback();
    bool isInUserCallback() const; // true if the calling thread is inside a callback of the host
    // Whether the calling thread is inside a call of the API or inside a callback. Such a thread must not close the
    // system.
    bool isInsideCall() const;
    bool holdsAPILock() const; // true if the calling thread holds the API lock
    // Whether the calling thread holds one of the locks for rendering. Such a thread is either the mixer's thread, or
    // has stopped the mixer with lockDSP.
    bool isInMixerThread() const;
    // Marks the calling thread as one that mixes for an output of `system`, and returns the previous mark. Null removes
    // the mark. A call that stops the output holds the API lock and waits for all such threads. If a callback on a
    // marked thread needs the API lock meanwhile, or tries to stop the output, the engine returns
    // ZIRK_ERR_WRONG_THREAD.
    static const SystemLocks *markMixing(const SystemLocks *system);
    bool isMixing() const; // true if markMixing() has marked the calling thread for this system
    // Locks the DSP graph, so that the mixer can't run or change it.
    ZIRK_RESULT lockDSPGraph();
    ZIRK_RESULT unlockDSPGraph();
    // For the host: keeps the mixer from starting its next block.
    ZIRK_RESULT lockDSP();
    ZIRK_RESULT unlockDSP();

    // The internal callback informs the event runtime: see InternalCallbackType. `index` must be 0.
    ZIRK_RESULT setInternalCallback(int index, ZIRK_SYSTEM_CALLBACK callback, void *userdata);
    ZIRK_RESULT callInternalCallback(uint32_t type, void *data1, void *data2);
    // Whether an event runtime plays on this system. In that case the host must not close the system, because the
    // events would become silent.
    bool belongsToRuntime() const { return mInternalCallback; }

    // The id of the thread that is opening or closing the system or changing its output; 0 when there is none. Host
    // callbacks on this thread can't enter the API lock, because the system is not complete.
    std::atomic<uint64_t> mReconfigureThread = 0;
    std::atomic<bool> mStopsOutput = false; // a call is stopping the output, and is waiting for the threads that mix
    std::atomic<bool> mIsClosing = false;   // the system is closing and refuses calls; set under the API lock
    std::atomic<int> mUnlockedUseCount = 0; // number of threads inside an UnlockedUseScope
    // The time in ms at which a file callback began to wait in enterHostLock(); 0 when none is waiting.
    // leaveMainUpdateLock() then lets this callback enter the lock.
    mutable std::atomic<uint32_t> mFileCallbackWaitsSinceMs = 0;
    static constexpr uint32_t kFileCallbackPauseMs = 2;

protected:
    SystemLocks() = default;
    ~SystemLocks();
    // Creates all locks. They exist as long as the system object, because a thread may be waiting for a lock while
    // another thread closes the system.
    ZIRK_RESULT createLocks();

private:
    // Ends what enterUserCallback() has begun: clears this thread's mark, and leaves the API lock if it was entered.
    ZIRK_RESULT clearUserCallback();
    // Tells the event runtime that this thread enters or leaves a callback of the host.
    ZIRK_RESULT notifyRuntimeOfCallback(uint32_t type, void *mustNotWait);
    bool isReconfigureThread() const; // true if the calling thread is mReconfigureThread
    // Logs that this thread can't get the API lock, and returns ZIRK_ERR_WRONG_THREAD.
    ZIRK_RESULT reportRefusedLock() const;
    ZIRK_RESULT enterMainUpdateLockWhileMixing(); // enterMainUpdateLock() for a thread that mixes

    ZIRK_OS_CRITICALSECTION *mCrit[CRIT_MAX] = {};
    // The thread that holds one of the locks for rendering (CRIT_DSP_USER, CRIT_DSP_PREMIX, CRIT_DSP_GRAPH), and how
    // many times it has entered the lock.
    struct LockOwner
    {
        std::atomic<uint64_t> mThread = 0;
        uint32_t mDepth = 0;

        bool isThisThread() const;
    } mLockOwner[CRIT_DSP_GRAPH + 1];
    bool mDSPLockHasAPI = false;                      // true if lockDSP has also entered the API lock; CRIT_DSP_USER
    ZIRK_SYSTEM_CALLBACK mInternalCallback = nullptr; // CRIT_INTERNAL_CALLBACK
    void *mInternalUserData = nullptr;
};

// Must exist while a thread opens or closes the system or changes its output: see SystemLocks::mReconfigureThread.
class ReconfigureScope
{
public:
    explicit ReconfigureScope(SystemLocks *system) : mSystem(system), mOuterThread(system->mReconfigureThread)
    {
        uint64_t thread = 0;
        ZIRK_OS_Thread_GetCurrentID(&thread);
        mSystem->mReconfigureThread = thread;
    }
    ~ReconfigureScope() { mSystem->mReconfigureThread = mOuterThread; }
    ReconfigureScope(const ReconfigureScope &) = delete;
    ReconfigureScope &operator=(const ReconfigureScope &) = delete;

private:
    SystemLocks *const mSystem;
    const uint64_t mOuterThread;
};

// Must exist while close() runs. The thread must hold the API lock when the scope begins. After that, close() may
// release the lock: until the scope ends, other threads that try to enter the lock get an error.
class ClosingScope
{
public:
    explicit ClosingScope(SystemLocks *system) : mReconfigure(system), mSystem(system) { mSystem->mIsClosing = true; }
    ~ClosingScope() { mSystem->mIsClosing = false; }

private:
    const ReconfigureScope mReconfigure;
    SystemLocks *const mSystem;
};

// Must exist while a thread uses the system without the API lock, for example to open a sound, which may take long.
// close() waits until all these scopes have ended. A scope that begins while the system is closing is refused: the
// thread must not use the system.
class UnlockedUseScope
{
public:
    explicit UnlockedUseScope(SystemLocks *system);
    ~UnlockedUseScope();
    UnlockedUseScope(const UnlockedUseScope &) = delete;
    UnlockedUseScope &operator=(const UnlockedUseScope &) = delete;

    bool isRefused() const { return mIsRefused; }
    static bool isInside(const SystemLocks *system); // true if the calling thread has such a scope

private:
    SystemLocks *const mSystem;
    bool mIsRefused;
};

// Must exist during each call of a host's file callback. A thread that holds a lock may be waiting for the file's data.
// So calls of the API inside the callback must not wait for a lock for ever: see SystemLocks::enterHostLock.
class FileCallbackScope
{
public:
    explicit FileCallbackScope(const SystemLocks *system); // pass null for a file that belongs to no system
    ~FileCallbackScope();
    FileCallbackScope(const FileCallbackScope &) = delete;

    static bool isInside(const SystemLocks *system); // true if the calling thread has such a scope

private:
    const SystemLocks *const mSystem;
};

// Holds one of a system's locks until the end of a scope. Without `enterNow`, the lock is only held after enter().
class SystemCrit
{
public:
    SystemCrit(SystemLocks *system, int crit, bool enterNow = true) : mSystem(system), mCrit(crit)
    {
        if (enterNow)
            enter();
    }
    ~SystemCrit() { leave(); }
    SystemCrit(const SystemCrit &) = delete;
    SystemCrit &operator=(const SystemCrit &) = delete;

    void enter() { mIsHeld = mIsHeld || mSystem->enterCrit(mCrit) == ZIRK_OK; }
    void leave()
    {
        if (mIsHeld)
            mSystem->leaveCrit(mCrit);
        mIsHeld = false;
    }

private:
    SystemLocks *mSystem;
    int mCrit;
    bool mIsHeld = false;
};

// Holds the lock of one stream until the end of a scope. Threads that refill streams use tryEnter(), and skip a stream
// that another thread has locked.
class StreamCrit
{
public:
    StreamCrit(SystemLocks *system, ZIRK_OS_CRITICALSECTION *stream, bool enterNow = true)
        : mSystem(system), mCrit(stream)
    {
        if (enterNow)
            enter();
    }
    ~StreamCrit() { leave(); }
    StreamCrit(const StreamCrit &) = delete;
    StreamCrit &operator=(const StreamCrit &) = delete;

    void enter();
    bool tryEnter();
    void leave();

private:
    SystemLocks *mSystem;
    ZIRK_OS_CRITICALSECTION *mCrit; // null: nothing is locked
    bool mIsHeld = false;
};
