#include "runtime/bytecount.h"

constinit ByteCount::Line ByteCount::sLines[kLines] = {};
constinit thread_local ByteCount::Line *ByteCount::sThreadLine = nullptr;
constinit thread_local bool ByteCount::sThreadEnded = false;

// Releases the counter when its thread ends. The next thread that claims the counter continues with its values.
struct ByteCount::ThreadEnd
{
    ~ThreadEnd()
    {
        sThreadLine->taken.store(false, std::memory_order_release);
        sThreadLine = nullptr;
        sThreadEnded = true;
    }
};

ByteCount::Line *ByteCount::takeLine()
{
    if (sThreadEnded)
        return nullptr;
    for (Line &line : sLines)
    {
        if (get(line.taken) || line.taken.exchange(true, std::memory_order_acquire))
            continue;
        sThreadLine = &line;
        static thread_local ThreadEnd end;
        return &line;
    }
    return nullptr;
}

static void raise(std::atomic<uint32_t> &peak, uint32_t to)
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
        for (const Line &line : sLines)
            total += get(line.bytes);
    return total;
}

// Estimates the total of all threads at the moment when this thread had the most bytes. Assumes that the other threads
// had as many bytes then as now.
uint32_t ByteCount::atHighest(const Line &line, uint32_t total)
{
    return total - (get(line.bytes) - get(line.settled)) + uint32_t(get(line.highest));
}

uint32_t ByteCount::peak() const
{
    const uint32_t total = current();
    raise(mPeak, total);
    if (mByThread)
        for (const Line &line : sLines)
            if (get(line.highest) > 0)
                raise(mPeak, atHighest(line, total));
    return get(mPeak);
}

void ByteCount::addShared(uint32_t bytes)
{
    mCurrent.fetch_add(bytes, std::memory_order_relaxed);
    raise(mPeak, current());
}

void ByteCount::settle(Line &line)
{
    raise(mPeak, atHighest(line, current()));
    set(line.settled, get(line.bytes));
    set(line.highest, 0);
}

void ByteCount::clearCurrent()
{
    mCurrent.fetch_sub(current(), std::memory_order_relaxed);
}

void ByteCount::clearPeak()
{
    if (mByThread)
        for (Line &line : sLines)
        {
            set(line.settled, get(line.bytes));
            set(line.highest, 0);
        }
    set(mPeak, 0u);
}
