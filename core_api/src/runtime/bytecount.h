// How many bytes are taken now, and the most that ever were. Where many threads allocate at once, each counts on a line
// of memory of its own: one shared number would cost more than the allocation. The present sum is exact; the peak is
// exact as long as one thread allocates, and otherwise within kStep for each thread.
#pragma once
#include <atomic>
#include <cstdint>

class ByteCount
{
public:
    // Only one object of the process may count by thread.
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
    // Nobody may allocate meanwhile.
    void clearCurrent();
    void clearPeak();

private:
    static constexpr int32_t kStep = 16384;
    static constexpr int kLines = 64;

    // Written by the thread that has it, read by all.
    struct alignas(128) Line
    {
        std::atomic<uint32_t> bytes;   // taken and not given back, wherever it was taken
        std::atomic<uint32_t> settled; // `bytes` when the peak was last looked at
        std::atomic<int32_t> highest;  // growth since then
        std::atomic<bool> taken;
    };
    struct ThreadEnd;

    template <class T> static T get(const std::atomic<T> &value) { return value.load(std::memory_order_relaxed); }
    template <class T> static void set(std::atomic<T> &value, T to) { value.store(to, std::memory_order_relaxed); }

    // Null while there are more threads than lines.
    static Line *threadLine() { return sThreadLine ? sThreadLine : takeLine(); }
    static Line *takeLine();
    void addShared(uint32_t bytes);
    void settle(Line &line);
    static uint32_t atHighest(const Line &line, uint32_t total);

    static Line sLines[kLines];
    [[gnu::tls_model("initial-exec")]] static constinit thread_local Line *sThreadLine;
    static constinit thread_local bool sThreadEnded;

    std::atomic<uint32_t> mCurrent = 0; // what is not on a line
    mutable std::atomic<uint32_t> mPeak = 0;
    const bool mByThread;
};
