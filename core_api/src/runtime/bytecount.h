// Counts the allocated bytes and their peak. Each thread has its own counter, in its own cache line, because a counter
// that all threads change would cost more time than the allocation. The current number is exact. The peak is only exact
// if one thread allocates; otherwise the error is at most kPeakStep for each thread.
#pragma once
#include <atomic>
#include <cstdint>

class ByteCount
{
public:
    // With `byThread`, each thread has its own counter. Only one object of the process may use this, because the
    // counters are static.
    constexpr explicit ByteCount(bool byThread = false) : mByThread(byThread) {}

    void add(uint32_t bytes)
    {
        Line *line = mByThread ? threadLine() : nullptr;
        if (!line) [[unlikely]]
            return addShared(bytes);
        const uint32_t now = get(line->bytes) + bytes;
        set(line->bytes, now);
        const int32_t grown = int32_t(now - get(line->settled));
        if (grown <= get(line->highest))
            return;
        set(line->highest, grown);
        if (grown > kStep)
            settle(*line);
    }
    void subtract(uint32_t bytes)
    {
        Line *line = mByThread ? threadLine() : nullptr;
        if (!line) [[unlikely]]
        {
            mCurrent.fetch_sub(bytes, std::memory_order_relaxed);
            return;
        }
        const uint32_t now = get(line->bytes) - bytes;
        set(line->bytes, now);
        if (int32_t(now - get(line->settled)) < -kStep)
            settle(*line);
    }

    uint32_t current() const;
    uint32_t peak() const;
    // No thread may allocate memory during these calls.
    void clearCurrent();
    void clearPeak();

private:
    static constexpr int32_t kStep = 16384;
    static constexpr int kLines = 64;

    // The counter of one thread. Only that thread writes to it; all threads read it.
    struct alignas(128) Line
    {
        // Bytes that the thread has allocated, minus bytes that it has freed. Wraps below 0 if the thread frees the
        // blocks of other threads.
        std::atomic<uint32_t> bytes;
        std::atomic<uint32_t> settled; // value of `bytes` when mPeak was last updated
        std::atomic<int32_t> highest;  // largest growth of `bytes` since that update
        std::atomic<bool> taken;
    };
    struct ThreadEnd;

    template <class T> static T get(const std::atomic<T> &value) { return value.load(std::memory_order_relaxed); }
    template <class T> static void set(std::atomic<T> &value, T to) { value.store(to, std::memory_order_relaxed); }

    // The calling thread's counter; null when other threads use all counters.
    static Line *threadLine() { return sThreadLine ? sThreadLine : takeLine(); }
    static Line *takeLine();
    void addShared(uint32_t bytes);
    void settle(Line &line);
    static uint32_t atHighest(const Line &line, uint32_t total);

    static Line sLines[kLines];
    [[gnu::tls_model("initial-exec")]] static constinit thread_local Line *sThreadLine;
    static constinit thread_local bool sThreadEnded;

    std::atomic<uint32_t> mCurrent = 0; // bytes that were counted without a ThreadCounter
    mutable std::atomic<uint32_t> mPeak = 0;
    const bool mByThread;
};
