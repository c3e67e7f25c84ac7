// What the mixer measures and hosts read: each record whole, and neither side waits. The mixer fills one copy while the
// last one waits and a host reads the one that it got before.
#pragma once
#include <atomic>
#include <cstdint>

template <class T> class Published
{
public:
    // The mixer: the copy to fill, with anything in it, and the word that it is complete.
    T &next() { return mCopies[mNext]; }
    void publish() { mNext = mWaiting.exchange(mNext | kIsNew, std::memory_order_acq_rel) & kCopy; }

    // Hosts, one at a time: the newest record, which stays as it is until the next call.
    T &newest()
    {
        if (mWaiting.load(std::memory_order_relaxed) & kIsNew)
            mShown = mWaiting.exchange(mShown, std::memory_order_acq_rel) & kCopy;
        return mCopies[mShown];
    }

    // While nobody else has it.
    T (&copies())[3] { return mCopies; }

private:
    static constexpr uint8_t kCopy = 3, kIsNew = 4;

    T mCopies[3] = {};
    uint8_t mNext = 0;
    std::atomic<uint8_t> mWaiting = 1;
    uint8_t mShown = 2;
};
