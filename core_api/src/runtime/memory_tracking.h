// Counts how much memory each object owns. While tracking is on, each allocation of a tracked pool is charged to an
// owner: the object or the engine system that the allocating thread has named before. When an object is freed, what it
// still owns passes to the owner that the freeing thread works for.
//
// The code is in container/memory_tracking.cpp, because it needs containers.
#pragma once
#include "zirk_os.h"

#include <atomic>

struct ThreadOwner;

namespace MemoryTracking
{
// The address of an object or a system; kNobody for neither.
using Owner = uint64_t;
constexpr Owner kNobody = ~Owner(0);

// The owner to whom a thread's allocations are charged.
struct ThreadState
{
    Owner owner = 0; // 0: the system is charged
    Owner system = kNobody;
    bool inherit = false; // charge the owner of the object `owner`, not the object itself
};

// createLock() is called for the first system of the process, release() after the last. init() turns tracking on.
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

// Returns the previous state, which must be restored afterwards: ThreadOwnerScope does that.
ThreadState swapThreadOwner(Owner owner, bool inherit);
Owner setThreadSystem(const ThreadOwner *system);
Owner getCurrentOwner();

// Holds the lock of memory tracking. Must begin before the lock of any pool is taken.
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

// Until the end of a scope, charges the calling thread's allocations to `owner`.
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

// Until the end of a scope, states for which engine system the calling thread works.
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

// Until the end of a scope, charges the calling thread's allocations to nobody. For memory that the whole process
// shares, whichever system needs it first.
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
