// Counts how much memory each object uses. While tracking is on, each allocation from a tracked memory pool is charged
// to an owner: an object or an engine system. Each thread sets the owner of its own allocations. When an owner is
// freed, its remaining allocations are charged to the current owner of the thread that frees this owner.
//
// The code needs containers, so it is in container/memory_tracking.cpp.
#pragma once
#include "zirk_os.h"

#include <atomic>

struct ThreadOwner;

namespace MemoryTracking
{
// The address of an object or an engine system, or kNobody.
using Owner = uint64_t;
constexpr Owner kNobody = ~Owner(0);

// Tells to whom a thread's allocations are charged.
struct ThreadState
{
    Owner owner = 0; // an object; 0: charge `system`
    Owner system = kNobody;
    // If true, `owner` is the address of an allocation, and the owner of that allocation is charged.
    bool inherit = false;
};

// createLock() is called when the first system of the process is created, release() when the last one is released.
// init() turns tracking on.
ZIRK_RESULT createLock();
ZIRK_RESULT init();
void release();

extern std::atomic<bool> gEnabled;
inline bool isEnabled()
{
    return gEnabled.load(std::memory_order_relaxed);
}

// The memory pools call these two functions for each block that they allocate or free.
void logAllocation(const void *address, uint32_t bytes);
void logFree(const void *address, uint32_t bytes);
// Charges an existing allocation to another owner.
void setAllocationOwner(const void *address, Owner owner);
// Returns the total size, in bytes, of all allocations that are charged to `owner`.
uint32_t getOwnerBytes(Owner owner);

// Sets `owner` and `inherit` in the ThreadState of the calling thread. Returns the previous state. Normally called by
// ThreadOwnerScope, which restores the previous state at the end of a scope.
ThreadState swapThreadOwner(Owner owner, bool inherit);
// Sets the engine system that is charged while the calling thread has no other owner. If `system` is null, nobody is
// charged. Returns the previous system, or kNobody.
Owner setThreadSystem(const ThreadOwner *system);
// Returns the owner to whom the calling thread's next allocation is charged.
Owner getCurrentOwner();

// Holds the lock of memory tracking until the end of a scope. Does nothing if `isNeeded` is false or tracking is off. A
// thread that already holds the lock of a memory pool must not enter this lock.
class LockScope
{
public:
    explicit LockScope(bool isNeeded) : mLocked(isNeeded && enter()) {}
    ~LockScope() { leave(); }
    LockScope(const LockScope &) = delete;
    LockScope &operator=(const LockScope &) = delete;

    // Leaves the lock before the end of the scope.
    void leave();

private:
    static bool enter();

    bool mLocked;
};

// Charges the calling thread's allocations to `owner` until the end of a scope. For `inherit`, see ThreadState.
class ThreadOwnerScope
{
public:
    explicit ThreadOwnerScope(const void *owner, bool inherit = false)
        : mPrevious(swapThreadOwner(uint64_t(uintptr_t(owner)), inherit))
    {
    }
    ~ThreadOwnerScope() { swapThreadOwner(mPrevious.owner, mPrevious.inherit); }
    ThreadOwnerScope(const ThreadOwnerScope &) = delete;
    ThreadOwnerScope &operator=(const ThreadOwnerScope &) = delete;

private:
    const ThreadState mPrevious;
};

// Charges the calling thread's allocations to `system` until the end of a scope. If a ThreadOwnerScope has set an
// owner, the allocations are charged to that owner instead.
class ThreadSystemScope
{
public:
    explicit ThreadSystemScope(const ThreadOwner *system) : mPrevious(setThreadSystem(system)) {}
    ~ThreadSystemScope()
    {
        setThreadSystem(mPrevious == kNobody ? nullptr : reinterpret_cast<const ThreadOwner *>(mPrevious));
    }
    ThreadSystemScope(const ThreadSystemScope &) = delete;
    ThreadSystemScope &operator=(const ThreadSystemScope &) = delete;

private:
    const Owner mPrevious;
};

// Charges the calling thread's allocations to nobody until the end of a scope. Used for memory that all systems of the
// process share.
class UnownedMemoryScope
{
public:
    UnownedMemoryScope() = default;
    UnownedMemoryScope(const UnownedMemoryScope &) = delete;
    UnownedMemoryScope &operator=(const UnownedMemoryScope &) = delete;

private:
    const ThreadOwnerScope mOwner{nullptr};
    const ThreadSystemScope mSystem{nullptr};
};
} // namespace MemoryTracking
