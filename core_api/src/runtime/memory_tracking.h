// Who holds how much memory: while tracking is on, each allocation of a tracked pool is charged to an owner, an object
// or an engine system, which the allocating thread has named before. What an object owned when it is freed goes to the
// owner that the freeing thread works for.
//
// The containers that this needs lie above, and so does its code: container/memory_tracking.cpp.
#pragma once
#include "zirk_os.h"

#include <atomic>

struct ThreadOwner;

namespace MemoryTracking
{
// An address, that of an object or a system; all bits set for neither.
using Owner = uint64_t;
constexpr Owner kNobody = ~Owner(0);

// What the calling thread works for.
struct ThreadState
{
    Owner owner = 0; // 0: the system
    Owner system = kNobody;
    bool inherit = false; // `owner` is an object: whoever it is charged to pays
};

// With the first system of the process, and after the last.
ZIRK_RESULT createLock();
ZIRK_RESULT init();
void release();

extern std::atomic<bool> gEnabled;
inline bool isEnabled()
{
    return gEnabled.load(std::memory_order_relaxed);
}

void logAllocation(const void *address, uint32_t bytes);
void logFree(const void *address, uint32_t bytes);
void setAllocationOwner(const void *address, Owner owner);
uint32_t getOwnerBytes(Owner owner);

// Returns what was there before, to be set again afterwards: ThreadOwnerScope does that.
ThreadState swapThreadOwner(Owner owner, bool inherit);
Owner setThreadSystem(const ThreadOwner *system);
Owner getCurrentOwner();

// Taken before any pool's lock.
class LockScope
{
public:
    explicit LockScope(bool tracked) : mLocked(tracked && enter()) {}
    ~LockScope()
    {
        if (mLocked)
            leave();
    }
    LockScope(const LockScope &) = delete;
    LockScope &operator=(const LockScope &) = delete;

private:
    static bool enter();
    static void leave();

    const bool mLocked;
};

// Charges what the calling thread allocates to an owner, for the length of a scope.
class ThreadOwnerScope
{
public:
    explicit ThreadOwnerScope(const void *owner, bool inherit = false)
        : mBefore(swapThreadOwner(uint64_t(uintptr_t(owner)), inherit))
    {
    }
    ~ThreadOwnerScope() { swapThreadOwner(mBefore.owner, mBefore.inherit); }
    ThreadOwnerScope(const ThreadOwnerScope &) = delete;
    ThreadOwnerScope &operator=(const ThreadOwnerScope &) = delete;

private:
    const ThreadState mBefore;
};

// Names the engine that the calling thread works for, for the length of a scope.
class ThreadSystemScope
{
public:
    explicit ThreadSystemScope(const ThreadOwner *system) : mBefore(setThreadSystem(system)) {}
    ~ThreadSystemScope()
    {
        setThreadSystem(mBefore == kNobody ? nullptr : reinterpret_cast<const ThreadOwner *>(mBefore));
    }
    ThreadSystemScope(const ThreadSystemScope &) = delete;
    ThreadSystemScope &operator=(const ThreadSystemScope &) = delete;

private:
    const Owner mBefore;
};

// Charges nobody: for what the whole process shares, whichever system needed it first.
class SharedScope
{
public:
    SharedScope() = default;
    SharedScope(const SharedScope &) = delete;
    SharedScope &operator=(const SharedScope &) = delete;

private:
    const ThreadOwnerScope mOwner{nullptr};
    const ThreadSystemScope mSystem{nullptr};
};
} // namespace MemoryTracking
