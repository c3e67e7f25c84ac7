// The pointers that a host gets from the event runtime are not addresses. They are handles: each selects an entry in a
// table, which stores the object's address. The 32 bits of a handle:
//
//     bits 0-4 page of the table | 5-7 runtime | 8-20 entry in the page | 21-31 generation, 1 to 2047
//
// Each time an entry is reused for another object, its generation changes, which makes the old handles invalid. An
// entry has 64 bits: the object's address in the lower 48, its generation and kind in the upper 16. So one comparison
// rejects a handle of a released object or of an object of another kind, without a lock and without touching the
// object.
#pragma once
#include "zirk_common.h"

#include <atomic>

// What a handle belongs to. Hosts get these numbers too, as ZIRK_QUORIN_INSTANCETYPE.
enum class Kind : uint32_t
{
    None,
    System,
    EventDescription,
    EventInstance,
    ParameterInstance,
    Bus,
    VCA,
    Bank,
    CommandReplay
};
const char *kindName(Kind kind);

// The base of each class of objects with handles: class ShadowBank : public Handled<Kind::Bank>.
struct HandleTarget
{
    uint32_t mHandle = 0; // 0 while the object has no handle
};
template <Kind K> struct Handled : HandleTarget
{
    static constexpr Kind kKind = K;
};

constexpr int kMaxRuntimes = 8;
constexpr int kHandlePages = 32;   // highest number of pages for each runtime
constexpr int kPageEntries = 8192; // number of entries in each page

struct HandlePage
{
    std::atomic<uint64_t> entries[kPageEntries];
};
extern std::atomic<HandlePage *> gHandlePages[kMaxRuntimes * kHandlePages]; // indexed by the low byte of a handle

constexpr int runtimeIndexOf(uint32_t handle)
{
    return handle >> 5 & 7;
}

// The pointers of the public headers contain a handle instead of an address. These two functions convert between them.
inline uint32_t handleOf(const void *object)
{
    return uint32_t(uintptr_t(object));
}
template <class T> T *hostPointerOf(uint32_t handle)
{
    return reinterpret_cast<T *>(uintptr_t(handle));
}

// Returns null unless the handle belongs to an existing object of that kind.
inline HandleTarget *findTarget(uint32_t handle, Kind kind)
{
    const HandlePage *page = gHandlePages[handle & 255].load(std::memory_order_acquire);
    const uint64_t entry = page ? page->entries[handle >> 8 & (kPageEntries - 1)].load(std::memory_order_acquire) : 0;
    if (entry >> 48 != (uint64_t(handle) >> 21 << 5 | uint32_t(kind)))
        return nullptr;
    return reinterpret_cast<HandleTarget *>(entry << 16 >> 16);
}
// Returns the object of a handle; null if the handle is invalid or belongs to an object of another kind. The object
// can't be deleted while the caller holds the API lock or runs in the update pass.
template <class Object> Object *findObject(uint32_t handle)
{
    return static_cast<Object *>(findTarget(handle, Object::kKind));
}

// The handles of one runtime, changed under its API lock. Freed entries are reused in the order in which they were
// freed.
class HandleTable
{
public:
    ~HandleTable() { close(); }
    ZIRK_RESULT open(int runtimeIndex, int initialBytes); // `initialBytes`: initial size of the table
    void close();                                         // makes all handles invalid

    // Gives the object a new handle, and stores the handle in the object.
    template <class Object> ZIRK_RESULT add(Object &object) { return add(object, Object::kKind); }
    void remove(HandleTarget &object);                           // makes the object's handle invalid
    void move(HandleTarget &oldObject, HandleTarget &newObject); // the handle then belongs to the new object

    // Size of the entries in use, the highest such size since resetPeak(), and size of the whole table; in bytes.
    int currentUsage() const { return mLiveCount * int(sizeof(uint64_t)); }
    int peakUsage() const { return mPeakCount * int(sizeof(uint64_t)); }
    int capacity() const { return mPageCount * int(sizeof(HandlePage)); }
    void resetPeak() { mPeakCount = mLiveCount; }

private:
    ZIRK_RESULT add(HandleTarget &object, Kind kind);
    ZIRK_RESULT addPage();
    void addFreeEntry(uint32_t entryNumber, uint64_t generation); // `generation`: of the entry's next handle
    std::atomic<HandlePage *> &page(uint32_t index) const { return gHandlePages[mRuntimeIndex << 5 | index]; }
    // `entryNumber` counts the entries of all pages.
    std::atomic<uint64_t> &entry(uint32_t entryNumber) const
    {
        return page(entryNumber / kPageEntries).load()->entries[entryNumber % kPageEntries];
    }

    uint32_t mRuntimeIndex = 0; // in gRuntimes
    int mPageCount = 0;
    int mLiveCount = 0;            // how many objects have a handle
    int mPeakCount = 0;            // the highest mLiveCount since resetPeak()
    uint64_t mFirstGeneration = 1; // the generation with which all entries began
    uint64_t mMaxReuseCount = 0;   // how often the most used entry has been freed
    uint32_t mFirstFree = 0;       // number of the first entry in the list of free entries, which is reused next
    uint32_t mLastFree = 0;        // number of the last entry in that list
};
