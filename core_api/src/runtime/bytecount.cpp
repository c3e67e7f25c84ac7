#include "runtime/bytecount.h"

constinit ByteCount::ThreadCounter ByteCount::sCounters[kCounters] = {};
constinit thread_local ByteCount::ThreadCounter *ByteCount::sThreadCounter = nullptr;
constinit thread_local bool ByteCount::sThreadEnded = false;

// Releases the counter when its thread ends. The next thread that claims the counter continues with its values.
struct ByteCount::ThreadEnd
{
    ~ThreadEnd()
    {
        sThreadCounter->isClaimed.store(false, std::memory_order_release);
        sThreadCounter = nullptr;
        sThreadEnded = true;
    }
};

ByteCount::ThreadCounter *ByteCount::claimCounter()
{
    if (sThreadEnded)
        return nullptr;
    for (ThreadCounter &counter : sCounters)
    {
        if (get(counter.isClaimed) || counter.isClaimed.exchange(true, std::memory_order_acquire))
            continue;
        sThreadCounter = &counter;
        static thread_local ThreadEnd end;
        return &counter;
    }
    return nullptr;
}

// Sets `peak` to the higher of both values.
static void raiseTo(std::atomic<uint32_t> &peak, uint32_t to)
{
    uint32_t before = peak.load(std::memory_order_relaxed);
    while (before < to && !peak.compare_exchange_weak(before, to, std::memory_order_relaxed))
    {
    }
}

uint32_t ByteCount::current() const
{
    uint32_t total = get(mCurrent);
    if (mByThread)
        for (const ThreadCounter &counter : sCounters)
            total += get(counter.bytes);
    return total;
}

// Estimates the total of all threads at the moment when this thread had the most bytes. Assumes that the other threads
// had as many bytes then as now.
uint32_t ByteCount::totalAtMaxGrowth(const ThreadCounter &counter, uint32_t total)
{
    return total - (get(counter.bytes) - get(counter.bytesAtPeakUpdate)) + uint32_t(get(counter.maxGrowth));
}

uint32_t ByteCount::peak() const
{
    const uint32_t total = current();
    raiseTo(mPeak, total);
    if (mByThread)
        for (const ThreadCounter &counter : sCounters)
            if (get(counter.maxGrowth) > 0)
                raiseTo(mPeak, totalAtMaxGrowth(counter, total));
    return get(mPeak);
}

void ByteCount::addUnclaimed(uint32_t bytes)
{
    mCurrent.fetch_add(bytes, std::memory_order_relaxed);
    raiseTo(mPeak, current());
}

void ByteCount::updatePeak(ThreadCounter &counter)
{
    raiseTo(mPeak, totalAtMaxGrowth(counter, current()));
    set(counter.bytesAtPeakUpdate, get(counter.bytes));
    set(counter.maxGrowth, 0);
}

void ByteCount::clearCurrent()
{
    mCurrent.fetch_sub(current(), std::memory_order_relaxed);
}

void ByteCount::clearPeak()
{
    if (mByThread)
        for (ThreadCounter &counter : sCounters)
        {
            set(counter.bytesAtPeakUpdate, get(counter.bytes));
            set(counter.maxGrowth, 0);
        }
    set(mPeak, 0u);
}
