#include "command/handle.h"

#include "runtime/debug.h"
#include "runtime/memory.h"

#include <algorithm>

std::atomic<HandlePage *> gHandlePages[kMaxRuntimes * kHandlePages];

const char *kindName(Kind kind)
{
    constexpr const char *kNames[] = {"",    "System", "EventDescription", "EventInstance", "ParameterInstance", "Bus",
                                      "VCA", "Bank",   "CommandReplay"};
    return kNames[int(kind)];
}

// The free entries are a linked list. A free entry has the kind None. In place of an address, it stores the number of
// the next free entry plus one. It already has the generation that its next handle will get.
constexpr int kGenerationShift = 53; // an entry stores its generation in the bits from this one on
constexpr int kSpareHandles = 1024;  // minimum number of free entries, so that a freed entry is not reused soon
constexpr uint64_t kMaxGeneration = 2047;

// For each index of a runtime: the generation with which the handles of the next runtime with this index will begin.
// The last runtime with this index has never used that generation, so its old handles stay invalid.
static uint64_t gNextGenerations[kMaxRuntimes] = {1, 1, 1, 1, 1, 1, 1, 1};

static uint64_t nextGeneration(uint64_t generation)
{
    return generation % kMaxGeneration + 1;
}

ZIRK_RESULT HandleTable::open(int runtimeIndex, int initialBytes)
{
    mRuntimeIndex = uint32_t(runtimeIndex);
    mFirstGeneration = gNextGenerations[runtimeIndex];
    mMaxReuseCount = 0;
    mPageCount = mLiveCount = mPeakCount = 0;
    mFirstFree = mLastFree = 0;
    do
        ZIRK_TRY(addPage());
    while ((initialBytes -= int(sizeof(HandlePage))) > 0);
    return ZIRK_OK;
}

void HandleTable::close()
{
    if (mPageCount > 0)
        gNextGenerations[mRuntimeIndex] = nextGeneration(mFirstGeneration + mMaxReuseCount);
    while (mPageCount > 0)
        MemPool::global().free(page(uint32_t(--mPageCount)).exchange(nullptr));
}

ZIRK_RESULT HandleTable::addPage()
{
    ZIRK_ASSERT_TEXT(mPageCount < kHandlePages, "data->mPagesAllocated < WEAKHANDLE_MAX_PAGES", ZIRK_ERR_NO_MEMORY);
    void *memory = MemPool::global().alloc(sizeof(HandlePage));
    ZIRK_ASSERT_TEXT(memory, "s_weakSystemPages[newPageManagerIdx]", ZIRK_ERR_NO_MEMORY);
    page(uint32_t(mPageCount)) = new (memory) HandlePage();
    for (int i = 0; i < kPageEntries; ++i)
        addFreeEntry(uint32_t(mPageCount * kPageEntries + i), mFirstGeneration);
    ++mPageCount;
    return ZIRK_OK;
}

void HandleTable::addFreeEntry(uint32_t entryNumber, uint64_t generation)
{
    entry(entryNumber) = generation << kGenerationShift;
    if (entryNumber != mLastFree) // false only for the first entry of the table
        entry(mLastFree) |= entryNumber + 1;
    mLastFree = entryNumber;
}

ZIRK_RESULT HandleTable::add(HandleTarget &object, Kind kind)
{
    ZIRK_ASSERT_TEXT(object.mHandle == 0, "inst->mHandleBits == 0", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(mPageCount > 0, "data->mPagesAllocated > 0", ZIRK_ERR_INTERNAL_FAULT);
    if (mLiveCount + kSpareHandles >= mPageCount * kPageEntries)
        ZIRK_TRY(addPage());
    const uint32_t entryNumber = mFirstFree;
    // The entry has the next free entry in its low bits, and the generation for the new handle in its high bits.
    const uint64_t freeEntry = entry(entryNumber), generation = freeEntry >> kGenerationShift;
    mFirstFree = uint32_t(freeEntry) - 1;
    mPeakCount = std::max(mPeakCount, ++mLiveCount);
    object.mHandle =
        uint32_t(generation << 21) | entryNumber % kPageEntries << 8 | mRuntimeIndex << 5 | entryNumber / kPageEntries;
    entry(entryNumber) = (generation << 5 | uint64_t(kind)) << 48 | uintptr_t(&object);
    return ZIRK_OK;
}

// Returns the entry's number in the whole table: a handle contains the page, and the entry's number in this page.
static uint32_t entryNumberOf(uint32_t handle)
{
    return (handle & 31) * kPageEntries + (handle >> 8 & (kPageEntries - 1));
}

void HandleTable::move(HandleTarget &oldObject, HandleTarget &newObject)
{
    if (!oldObject.mHandle || mPageCount == 0)
        return;
    std::atomic<uint64_t> &tableEntry = entry(entryNumberOf(oldObject.mHandle));
    tableEntry = tableEntry >> 48 << 48 | uintptr_t(&newObject); // keeps the generation and kind, replaces the address
    newObject.mHandle = std::exchange(oldObject.mHandle, 0);
}

void HandleTable::remove(HandleTarget &object)
{
    if (!object.mHandle || mPageCount == 0)
        return;
    const uint32_t entryNumber = entryNumberOf(object.mHandle);
    const uint64_t newGeneration = nextGeneration(object.mHandle >> 21);
    mMaxReuseCount = std::max(mMaxReuseCount, (newGeneration + kMaxGeneration - mFirstGeneration) % kMaxGeneration);
    addFreeEntry(entryNumber, newGeneration);
    object.mHandle = 0;
    --mLiveCount;
}
