// Counts the allocated bytes and their peak. Each thread has its own counter, in its own cache line, because a counter
// that all threads change would cost more time than the allocation. The current number is exact. The peak is only exact
// if one thread allocates; otherwise the error is at most kPeakStepBytes for each thread.
#pragma once
#include <atomic>
#include <cstdint>

class ByteCount
{
public:
    // With `usesThreadCounters`, each thread has its own counter. Only one object of the process may use this, because
    // the counters are static.
    constexpr explicit ByteCount(bool usesThreadCounters = false) : mUsesThreadCounters(usesThreadCounters) {}

    void add(uint32_t bytes)
    {
        ThreadCounter *counter = mUsesThreadCounters ? threadCounter() : nullptr;
        if (!counter) [[unlikely]]
            return addWithoutCounter(bytes);
        const uint32_t newBytes = get(counter->bytes) + bytes;
        set(counter->bytes, newBytes);
        const int32_t growth = int32_t(newBytes - get(counter->bytesAtPeakUpdate));
        if (growth <= get(counter->maxGrowth))
            return;
        set(counter->maxGrowth, growth);
        if (growth > kPeakStepBytes)
            updatePeak(*counter);
    }
    void subtract(uint32_t bytes)
    {
        ThreadCounter *counter = mUsesThreadCounters ? threadCounter() : nullptr;
        if (!counter) [[unlikely]]
        {
            mSharedBytes.fetch_sub(bytes, std::memory_order_relaxed);
            return;
        }
        const uint32_t newBytes = get(counter->bytes) - bytes;
        set(counter->bytes, newBytes);
        if (int32_t(newBytes - get(counter->bytesAtPeakUpdate)) < -kPeakStepBytes)
            updatePeak(*counter);
    }

    uint32_t current() const;
    uint32_t peak() const;
    // These functions set the current number or the peak to 0. No thread may allocate memory during the calls.
    void clearCurrent();
    void clearPeak();

private:
    static constexpr int32_t kPeakStepBytes = 16384;
    static constexpr int kMaxThreadCounters = 64; // further threads count their bytes in mSharedBytes

    // The counter of one thread. Only that thread writes to it; all threads read it.
    struct alignas(128) ThreadCounter
    {
        // Bytes that the thread has allocated, minus bytes that it has freed. Wraps below 0 if the thread frees the
        // blocks of other threads.
        std::atomic<uint32_t> bytes;
        std::atomic<uint32_t> bytesAtPeakUpdate; // value of `bytes` when mPeak was last updated
        std::atomic<int32_t> maxGrowth;          // largest growth of `bytes` since that update
        std::atomic<bool> isClaimed;
    };
    struct ThreadEnd; // releases the counter when its thread ends

    template <class T> static T get(const std::atomic<T> &value) { return value.load(std::memory_order_relaxed); }
    template <class T> static void set(std::atomic<T> &value, T to) { value.store(to, std::memory_order_relaxed); }

    // The calling thread's counter; null when other threads use all counters.
    static ThreadCounter *threadCounter() { return sThreadCounter ? sThreadCounter : claimCounter(); }
    static ThreadCounter *claimCounter();
    // Counts bytes of a thread that has no counter.
    void addWithoutCounter(uint32_t bytes);
    // Called when the bytes of a thread have changed by more than kPeakStepBytes since the last update.
    void updatePeak(ThreadCounter &counter);
    static uint32_t totalAtMaxGrowth(const ThreadCounter &counter, uint32_t total);

    static ThreadCounter sCounters[kMaxThreadCounters];
    [[gnu::tls_model("initial-exec")]] static constinit thread_local ThreadCounter *sThreadCounter;
    // Set when a thread that ends has released its counter. The thread may still free memory after that, which is then
    // counted in mSharedBytes.
    static constinit thread_local bool sHasThreadEnded;

    std::atomic<uint32_t> mSharedBytes = 0; // bytes of all threads that have no ThreadCounter
    mutable std::atomic<uint32_t> mPeak = 0;
    const bool mUsesThreadCounters;
};
