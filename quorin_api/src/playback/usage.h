// CPU time and memory of events and buses. Both are measured in each update pass, but only while the host or a tool
// needs the values. Events add their usage to the buses into which they play, and then each bus adds up the usage of
// its inputs. "Exclusive" counts only the object itself, "inclusive" also everything that plays into it.
#pragma once
#include "container/map.h"
#include "runtime/memory_tracking.h"
#include "runtime/relaxed.h"
#include "runtime/timestamp.h"
#include "zirk_quorin_common.h"

// CPU time in microseconds. `update` is the time of the last update pass, `mixer` the time of the last mixer block.
struct TimeUsage
{
    uint32_t update = 0;
    uint32_t updateInclusive = 0;
    uint32_t mixer = 0;

    void add(const TimeUsage &other)
    {
        update += other.update;
        updateInclusive += other.updateInclusive;
        mixer += other.mixer;
    }
};

// The sample data that an event or bus uses. Data that several instruments share are counted once.
class SampleDataSet
{
public:
    // `owner`: the key under which memory tracking counts the data, see PlayedResource::memoryOwner.
    ZIRK_RESULT add(const void *owner) { return mOwners.forceInsert(uint64_t(uintptr_t(owner)), true); }
    ZIRK_RESULT addAll(SampleDataSet &other)
    {
        for (auto each = other.mOwners.begin(); each.isValid(); each.advance())
            ZIRK_TRY(mOwners.forceInsert(each->key, true));
        return ZIRK_OK;
    }
    void clear() { mOwners.removeAll(); }
    uint32_t bytes()
    {
        uint32_t sum = 0;
        for (auto each = mOwners.begin(); each.isValid(); each.advance())
            sum += MemoryTracking::getOwnerBytes(each->key);
        return sum;
    }

private:
    Map<uint64_t, bool> mOwners; // a map that is used as a set of keys: all its values are true
};

// Memory in bytes. `exclusive` and `inclusive` don't contain sample data, which `samples` counts separately.
struct MemoryUsage
{
    uint32_t exclusive = 0;
    uint32_t inclusive = 0;
    SampleDataSet samples;

    ZIRK_RESULT add(MemoryUsage &other)
    {
        exclusive += other.exclusive;
        inclusive += other.inclusive;
        return samples.addAll(other.samples);
    }
};

// A copy of TimeUsage and MemoryUsage that the host's threads can read at any time.
struct PublishedUsage
{
    Relaxed<uint32_t> update = 0u, updateInclusive = 0u;
    Relaxed<uint32_t> exclusive = 0u, inclusive = 0u, sampleData = 0u;

    ZIRK_QUORIN_MEMORY_USAGE memory() const { return {int(exclusive), int(inclusive), int(sampleData)}; }
    void publish(const TimeUsage &time)
    {
        update = time.update;
        updateInclusive = time.updateInclusive;
    }
    void publish(MemoryUsage &memory)
    {
        exclusive = memory.exclusive;
        inclusive = memory.inclusive;
        sampleData = memory.samples.bytes();
    }
};
