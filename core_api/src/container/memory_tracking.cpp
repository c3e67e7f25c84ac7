// The implementation of runtime/memory_tracking.h. Each allocation has a record. A map finds the record by the
// allocation's address, and each owner has a list of records.
#include "runtime/memory_tracking.h"

#include "container/freelist.h"
#include "container/intrusivelist.h"
#include "container/map.h"
#include "runtime/lock.h"

namespace MemoryTracking
{
constinit std::atomic<bool> gEnabled = false;

namespace
{
struct AllocationList;

// One allocation that has not been freed.
struct AllocationRecord : ListNode<AllocationRecord>
{
    AllocationRecord(uint64_t allocationAddress, uint32_t size) : address(allocationAddress), bytes(size) {}

    AllocationList *list = nullptr; // the list of its owner; null if there was no memory for that list
    uint64_t address;
    uint32_t bytes;
};

// All allocations of one owner. When the last record is removed, the list is freed.
struct AllocationList
{
    explicit AllocationList(Owner ownerAddress) : owner(ownerAddress) {}

    Owner owner;
    int32_t mSize = 0; // sum of the allocations in `records`, in bytes
    IntrusiveList<AllocationRecord> records;
};

// All records and lists, guarded by gLock. A thread that needs gLock and the lock of a memory pool must enter gLock
// first.
struct Tables
{
    // Runs when the program exits. If the host has not released its systems, the engine may still allocate memory
    // afterwards. That memory must not be recorded, because the tables no longer exist.
    ~Tables() { gEnabled = false; }

    Map<uint64_t, AllocationRecord *, false> allocations; // key: the address of the allocation
    Map<uint64_t, AllocationList *, false> owners;        // key: the Owner
    FreeList<AllocationRecord> recordMemory;              // the memory of all AllocationRecords
    FreeList<AllocationList> listMemory;                  // the memory of all AllocationLists
} gTables;

constinit ZIRK_OS_CRITICALSECTION *gLock = nullptr; // null before createLock()
constinit thread_local ThreadState gThreadState;    // the owner to whom this thread's allocations are charged

// Returns the list of an owner. If the owner has no list, creates one if `create` is true, and otherwise returns null.
// Also returns null when there is no memory for a new list.
AllocationList *getAllocationList(Owner owner, bool create)
{
    AllocationList *list = gTables.owners.get(owner);
    if (list || !create)
        return list;
    list = gTables.listMemory.alloc(owner);
    if (list && gTables.owners.insert(owner, list) != ZIRK_OK)
    {
        gTables.listMemory.free(list);
        list = nullptr;
    }
    ZIRK_CHECK_TEXT(list, "result == ZIRK_OK");
    return list;
}

// Adds an allocation to the list of its owner.
void link(AllocationRecord *record, AllocationList *list)
{
    record->list = list;
    list->mSize += int32_t(record->bytes);
    list->records.pushBack(record);
}

// Removes an allocation from the list of its owner. If the list is then empty, frees the list.
void unlink(AllocationRecord *record)
{
    AllocationList *const list = record->list;
    if (!list)
        return;
    ZIRK_CHECK(list->mSize >= int32_t(record->bytes));
    list->mSize -= int32_t(record->bytes);
    list->records.unlink(record);
    record->list = nullptr;
    if (!list->records.isEmpty())
        return;
    gTables.owners.remove(list->owner);
    gTables.listMemory.free(list);
}
} // namespace

ZIRK_RESULT createLock()
{
    if (!gLock)
        ZIRK_TRY(ZIRK_OS_CriticalSection_Create(&gLock, false));
    return ZIRK_OK;
}

ZIRK_RESULT init()
{
    CritScope lock(gLock);
    if (isEnabled())
        return ZIRK_OK;
    ZIRK_TRY(gTables.recordMemory.init(512, 64));
    ZIRK_TRY(gTables.listMemory.init(128, 16));
    gEnabled = true;
    return ZIRK_OK;
}

void release()
{
    gEnabled = false;
    gTables.allocations.clear();
    gTables.owners.clear();
    gTables.recordMemory.releaseAll();
    gTables.listMemory.releaseAll();
    if (gLock)
        ZIRK_OS_CriticalSection_Free(gLock, false);
    gLock = nullptr;
}

void logAllocation(const void *address, uint32_t bytes)
{
    if (!isEnabled())
        return;
    CritScope lock(gLock);
    AllocationRecord *record = gTables.recordMemory.alloc(uint64_t(uintptr_t(address)), bytes);
    if (!ZIRK_CHECK_TEXT(record, "result == ZIRK_OK"))
        return; // no memory: this allocation is not recorded
    AllocationList *allocationList = getAllocationList(getCurrentOwner(), true);
    if (!allocationList)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "MemoryTracking", __func__, "Failed to create allocation list.\n");
        ZIRK_CHECK(allocationList);
        gTables.recordMemory.free(record);
        return;
    }
    link(record, allocationList);
    const ZIRK_RESULT result = gTables.allocations.insert(record->address, record);
    if (ZIRK_CHECK(result == ZIRK_OK))
        return;
    unlink(record);
    gTables.recordMemory.free(record);
}

void logFree(const void *address, uint32_t bytes)
{
    if (!isEnabled())
        return;
    CritScope lock(gLock);
    const uint64_t key = uintptr_t(address);
    if (AllocationRecord *record = gTables.allocations.get(key); record && record->bytes == bytes)
    {
        unlink(record);
        gTables.allocations.remove(key);
        gTables.recordMemory.free(record);
    }

    // The freed object may have been an owner itself. In that case, the allocations that were charged to this object
    // are charged to the current owner from now on.
    AllocationList *remainingAllocations = getAllocationList(key, false);
    if (!remainingAllocations)
        return;
    const Owner current = getCurrentOwner();
    AllocationList *newOwnerList = getAllocationList(current == key ? kNobody : current, true);
    if (!newOwnerList)
        return;
    for (bool isLast = false; !isLast;) // isLast is set before unlink(), which frees the list with the last record
    {
        AllocationRecord *record = remainingAllocations->records.first();
        isLast = record == remainingAllocations->records.last();
        unlink(record);
        link(record, newOwnerList);
    }
}

void setAllocationOwner(const void *address, Owner owner)
{
    if (!isEnabled())
        return;
    CritScope lock(gLock);
    AllocationRecord *record = gTables.allocations.get(uintptr_t(address));
    if (!record)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "MemoryTracking", __func__, "Allocation %p was not tracked.\n", address);
        assertionFailed("record", __FILE__, __LINE__, __func__);
        return;
    }
    unlink(record);
    AllocationList *list = getAllocationList(owner, true);
    if (list)
        return link(record, list);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "MemoryTracking", __func__, "Failed to create allocation list.\n");
    ZIRK_CHECK(list);
}

uint32_t getOwnerBytes(Owner owner)
{
    if (!isEnabled())
        return 0;
    CritScope lock(gLock);
    const AllocationList *list = getAllocationList(owner, false);
    return list ? uint32_t(list->mSize) : 0;
}

ThreadState swapThreadOwner(Owner owner, bool inherit)
{
    const ThreadState previousState = gThreadState;
    gThreadState.owner = owner;
    gThreadState.inherit = inherit;
    return previousState;
}

Owner setThreadSystem(const ThreadOwner *system)
{
    return std::exchange(gThreadState.system, system ? Owner(uintptr_t(system)) : kNobody);
}

Owner getCurrentOwner()
{
    Owner owner = gThreadState.owner;
    if (gThreadState.inherit)
    {
        AllocationRecord *record = nullptr;
        if (isEnabled())
        {
            CritScope lock(gLock);
            record = gTables.allocations.get(owner);
            owner = record && record->list ? record->list->owner : 0;
        }
        else
            owner = 0;
    }
    return owner ? owner : gThreadState.system;
}

bool LockScope::enter()
{
    return isEnabled() && ZIRK_OS_CriticalSection_Enter(gLock) == ZIRK_OK;
}

void LockScope::leave()
{
    if (mLocked)
        ZIRK_OS_CriticalSection_Leave(gLock);
    mLocked = false;
}
} // namespace MemoryTracking
