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
    virtual ZIRK_RESULT update(TimeStamp *timer) = 0; // `timer` leaves the engine's own work out
    virtual ZIRK_RESULT executeSystemCallback(uint32_t type, void *commandData) = 0;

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

// The one that any handle belongs to, or null.
inline Runtime *runtimeOf(uint32_t handle)
{
    return handle ? gRuntimes[runtimeIndexOf(handle)].load(std::memory_order_acquire) : nullptr;
}
