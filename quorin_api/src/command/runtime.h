// The part of an event runtime that the calls of the host and the update pass need. The class Manager, in manager/, is
// the whole runtime.
#pragma once
#include "command/handle.h"
#include "runtime/memory.h"
#include "runtime/timestamp.h"
#include "zirk_quorin_common.h"

class AsyncManager;
class SystemI;
namespace ZIRK
{
class System;
}

class Runtime
{
public:
    static constexpr Kind kKind = Kind::System;

    // --- The steps of the update pass, in this order.
    virtual ZIRK_RESULT cacheClocks() = 0;        // reads the mixer's clocks, which the whole pass then uses
    virtual ZIRK_RESULT applyDeferredCalls() = 0; // executes the starts and seeks that wait for all queued commands
    // Updates banks and all that plays, and then the engine. `timer` measures the time that the event runtime needs, so
    // it is paused during the engine's update.
    virtual ZIRK_RESULT update(TimeStamp *timer) = 0;

    // Calls the host's system callback, if the host wants this type of callback (ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE): in
    // each pass before and after the three steps, and when banks are unloaded. The callback receives `commandData`.
    virtual ZIRK_RESULT executeSystemCallback(uint32_t type, void *commandData = nullptr) = 0;

    // --- AsyncManager::flush waits until these return false. Any thread may call them.
    virtual bool isLoadingBanks() const = 0;
    virtual bool isLoadingSamples() const = 0;

    bool isInitialized() const { return mIsInitialized.load(std::memory_order_acquire); }
    // The runtime's own handle has no entry in the handle table. Only its bits with the runtime's index matter.
    uint32_t handle() const { return 0x1FFF1F | uint32_t(mIndex) << 5; }

    int mIndex = -1; // in gRuntimes; -1 until the runtime is listed there
    std::atomic<bool> mIsInitialized = false;
    uint32_t mFlags = 0; // ZIRK_QUORIN_INITFLAGS
    ZIRK::System *mSystem = nullptr;
    SystemI *mEngine = nullptr; // the implementation of mSystem
    HandleTable mHandles;
    Owned<AsyncManager> mAsyncManager;
    ZIRK_QUORIN_BUFFER_USAGE mBufferUsage = {}; // guarded by the API lock

protected:
    ~Runtime() = default;
};

extern std::atomic<Runtime *> gRuntimes[kMaxRuntimes]; // all existing runtimes; null for a free index

// Returns the runtime that a handle belongs to, or null. The runtime can't be deleted while the caller is in a
// RuntimeScope or in an update pass.
inline Runtime *runtimeOf(uint32_t handle)
{
    return handle ? gRuntimes[runtimeIndexOf(handle)].load(std::memory_order_acquire) : nullptr;
}

// Reports a failed call to the host's error callback. `object` is the handle of the object, `arguments` is a text.
void reportFailure(ZIRK_RESULT result, Kind kind, uint32_t object, const char *method, const char *arguments);

// Each call of a host runs inside a RuntimeScope, so that one thread can release the runtime while other threads call
// it: close() waits until their calls have ended, and later calls are refused.
class RuntimeScope
{
public:
    explicit RuntimeScope(uint32_t handle) : mGate(gGates[runtimeIndexOf(handle)])
    {
        if (mGate.isClosed.load(std::memory_order_relaxed))
            return;
        // This thread first counts its call, and then reads isClosed. close() first sets isClosed, and then reads the
        // count. So at least one of the two threads sees the other.
        ++mGate.calls;
        mIsInside = !mGate.isClosed;
        if (!mIsInside)
            --mGate.calls;
    }
    ~RuntimeScope()
    {
        if (mIsInside)
            --mGate.calls;
    }
    RuntimeScope(const RuntimeScope &) = delete;
    bool isInside() const { return mIsInside; } // if false, the runtime is released, and the call must fail

    // Called by the thread that releases the runtime, from inside a scope of its own. Waits until all other calls have
    // ended. Returns false if another thread is already releasing the runtime.
    static bool close(int runtimeIndex);
    static void open(int runtimeIndex) { gGates[runtimeIndex].isClosed = false; }

private:
    // Counts the calls of one runtime.
    struct alignas(64) Gate
    {
        std::atomic<int> calls = 0; // how many scopes exist now
        std::atomic<bool> isClosed = false;
    };
    static Gate gGates[kMaxRuntimes];

    Gate &mGate;
    bool mIsInside = false;
};
