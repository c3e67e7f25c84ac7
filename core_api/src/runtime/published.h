// A triple buffer for records that the mixer writes and host threads read. Neither side waits, and readers only see
// complete records: the mixer fills one copy, the last complete record is in another, and a host thread reads the
// third.
#pragma once
#include <atomic>
#include <cstdint>

template <class T> class Published
{
public:
    // For the mixer: next() returns the copy to fill, which still has old contents; publish() makes this copy the
    // newest record.
    T &next() { return mCopies[mWriterIndex]; }
    void publish()
    {
        mWriterIndex = mSharedIndex.exchange(mWriterIndex | kIsNew, std::memory_order_acq_rel) & kCopyMask;
    }

    // Returns the newest record. This record doesn't change until newest() is called again. Only one host thread may
    // call newest() at a time.
    T &newest()
    {
        if (mSharedIndex.load(std::memory_order_relaxed) & kIsNew)
            mReaderIndex = mSharedIndex.exchange(mReaderIndex, std::memory_order_acq_rel) & kCopyMask;
        return mCopies[mReaderIndex];
    }

    // All three copies, to initialise them before other threads use the object.
    T (&copies())[3] { return mCopies; }

private:
    static constexpr uint8_t kCopyMask = 3, kIsNew = 4;

    // The three indices into mCopies are always different.
    T mCopies[3] = {};
    uint8_t mWriterIndex = 0; // the copy that the mixer fills
    // The copy that neither side uses. The bit kIsNew is set while the copy is a new record that the host thread
    // has not read yet.
    std::atomic<uint8_t> mSharedIndex = 1;
    uint8_t mReaderIndex = 2; // the copy that the host thread reads
};
