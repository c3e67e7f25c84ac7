// What calls and commands need of the runtime that they are for. The manager, several rooms above, is one.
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

    // --- The pass.
    virtual ZIRK_RESULT cacheClocks() = 0;
    virtual ZIRK_RESULT finishCalls() = 0;            // all that the host has asked for in this pass is done
    virtual ZIRK_RESULT update(TimeStamp *timer) = 0; // `timer` leaves the engine's own work out
    virtual ZIRK_RESULT executeSystemCallback(uint32_t type, void *commandData = nullptr) = 0;

    // --- What a flush waits for. Any thread.
    virtual bool isLoadingBanks() const = 0;
    virtual bool isLoadingSamples() const = 0;

    bool isInitialized() const { return mIsInitialized.load(std::memory_order_acquire); }
    // Its own handle resolves to no object: only the bits that name the runtime count.
    uint32_t handle() const { return 0x1FFF1F | uint32_t(mIndex) << 5; }

    int mIndex = -1;
    std::atomic<bool> mIsInitialized = false;
    uint32_t mFlags = 0; // ZIRK_QUORIN_INITFLAGS
    ZIRK::System *mSystem = nullptr;
    SystemI *mCore = nullptr; // the same engine
    HandleTable mHandles;
    Owned<AsyncManager> mAsyncManager;
    ZIRK_QUORIN_BUFFER_USAGE mBufferUsage = {}; // guarded by the API lock

protected:
    ~Runtime() = default;
};

extern std::atomic<Runtime *> gRuntimes[kMaxRuntimes];

// The one that any handle belongs to, or null. It stays as long as the caller is in a RuntimeScope, or in a pass.
inline Runtime *runtimeOf(uint32_t handle)
{
    return handle ? gRuntimes[runtimeIndexOf(handle)].load(std::memory_order_acquire) : nullptr;
}

// A failed call, to the error callback of the host.
void reportFailure(ZIRK_RESULT result, Kind kind, uint32_t object, const char *method, const char *arguments);

// Around each call of a host, so that a runtime can end while other threads call: it waits until they have left, and
// whoever comes later is refused.
class RuntimeScope
{
public:
    explicit RuntimeScope(uint32_t handle) : mGate(gGates[runtimeIndexOf(handle)])
    {
        if (mGate.isClosed.load(std::memory_order_relaxed))
            return;
        ++mGate.calls; // before the question: whoever closes asks the other way round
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
    bool isInside() const { return mIsInside; }

    // For the one call that ends the runtime. False when another one does that already.
    static bool close(int runtime);
    static void open(int runtime) { gGates[runtime].isClosed = false; }

private:
    struct alignas(64) Gate
    {
        std::atomic<int> calls = 0;
        std::atomic<bool> isClosed = false;
    };
    static Gate gGates[kMaxRuntimes];

    Gate &mGate;
    bool mIsInside = false;
};
