// The current number of bytes is the sum of all counters. The peak is only updated when the bytes of a thread have
// changed much, or when the peak is read.
#include "runtime/bytecount.h"

constinit ByteCount::ThreadCounter ByteCount::sCounters[kMaxThreadCounters] = {};
constinit thread_local ByteCount::ThreadCounter *ByteCount::sThreadCounter = nullptr;
constinit thread_local bool ByteCount::sHasThreadEnded = false;

// Releases the counter when its thread ends. The next thread that claims the counter continues with its values.
struct ByteCount::ThreadEnd
{
    ~ThreadEnd()
    {
        sThreadCounter->isClaimed.store(false, std::memory_order_release);
        sThreadCounter = nullptr;
        sHasThreadEnded = true;
    }
};

// Gives the calling thread a counter. Returns null if other threads use all counters, or if the thread is ending.
ByteCount::ThreadCounter *ByteCount::claimCounter()
{
    if (sHasThreadEnded)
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

// Sets `peak` to `newPeak` if that is higher.
static void raisePeak(std::atomic<uint32_t> &peak, uint32_t newPeak)
{
    uint32_t oldPeak = peak.load(std::memory_order_relaxed);
    while (oldPeak < newPeak && !peak.compare_exchange_weak(oldPeak, newPeak, std::memory_order_relaxed))
    {
    }
}

uint32_t ByteCount::current() const
{
    uint32_t total = get(mSharedBytes);
    if (mUsesThreadCounters)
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
    raisePeak(mPeak, total);
    if (mUsesThreadCounters)
        for (const ThreadCounter &counter : sCounters)
            if (get(counter.maxGrowth) > 0)
                raisePeak(mPeak, totalAtMaxGrowth(counter, total));
    return get(mPeak);
}

void ByteCount::addWithoutCounter(uint32_t bytes)
{
    mSharedBytes.fetch_add(bytes, std::memory_order_relaxed);
    raisePeak(mPeak, current());
}

void ByteCount::updatePeak(ThreadCounter &counter)
{
    raisePeak(mPeak, totalAtMaxGrowth(counter, current()));
    set(counter.bytesAtPeakUpdate, get(counter.bytes));
    set(counter.maxGrowth, 0);
}

void ByteCount::clearCurrent()
{
    mSharedBytes.fetch_sub(current(), std::memory_order_relaxed);
}

void ByteCount::clearPeak()
{
    if (mUsesThreadCounters)
        for (ThreadCounter &counter : sCounters)
        {
            set(counter.bytesAtPeakUpdate, get(counter.bytes));
            set(counter.maxGrowth, 0);
        }
    set(mPeak, 0u);
}
