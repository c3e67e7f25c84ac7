// The list of playing channels, sorted by importance. System::update sorts the list. Until the next update, channels
// that start are added at the end. The list also records which channels the next update must visit, because there may
// be thousands of virtual channels, and most of them need no work. `channel` is always an index in the system's array
// of channels.
//
// Guarded by the API lock.
#pragma once
#include "runtime/memory.h"

class PlayingChannels
{
    static constexpr uint16_t kRemoved = UINT16_MAX; // in mOrder: the place of a removed channel

public:
    // The key is the importance of a channel as a number of kKeyBits bits; 0 is the most important. Channels that have
    // ended or just started have kLastKey.
    static constexpr int kKeyBits = 22;
    static constexpr uint32_t kLastKey = (1 << kKeyBits) - 1;

    ZIRK_RESULT init(int numChannels);
    void add(int channel);
    void remove(int channel);
    // Returns the least important channel by the current keys; -1 when nothing plays.
    int leastImportant() const;

    void setKey(int channel, uint32_t key)
    {
        mSorted = mSorted && mChannels[channel].mKey == key;
        mChannels[channel].mKey = key;
    }
    // Sorts the channels by key. Channels with equal keys keep their order.
    void sort();
    int count() const { return mCount; } // may include removed channels; exact after sort()

    // A silent channel needs no real voice, and is less important than all audible channels. Channels are silent until
    // the first call of setSilent().
    void setSilent(int channel, bool silent)
    {
        mNumSilent += silent - mChannels[channel].mSilent;
        mChannels[channel].mSilent = silent;
    }
    bool isSilent(int channel) const { return mChannels[channel].mSilent; }
    bool isAnySilent() const { return mNumSilent > 0; }
    // Calls `visit` with each audible channel that is at least as important as `channel`, until `visit` returns false.
    // Starts with the neighbours before `channel` in the list, because in this order few calls are usually enough.
    template <class Visit> void visitMoreImportant(int channel, Visit visit) const
    {
        const Channel start = mChannels[channel];
        const auto visitAt = [&](int orderIndex)
        {
            if (mOrder[orderIndex] == kRemoved)
                return true;
            const Channel &other = mChannels[mOrder[orderIndex]];
            return other.mKey > start.mKey || other.mSilent || visit(int(mOrder[orderIndex]));
        };
        for (int i = start.mOrderIndex - 1; i >= 0; --i)
            if (!visitAt(i))
                return;
        for (int i = start.mOrderIndex + 1; i < mCount; ++i)
            if (!visitAt(i))
                return;
    }

    // Whether volumes have changed since the last System::update, which computes the keys. If a channel starts while
    // this is true, the keys of the other channels must be updated first, because the new channel is compared with
    // them.
    void setSortKeysOutdated(bool outdated) { mSortKeysOutdated = outdated; }
    bool areSortKeysOutdated() const { return mSortKeysOutdated; }

    // Whether the next System::update must visit the channel.
    void setQueued(int channel, bool queued) { mChannels[channel].mQueued = queued; }
    bool isQueued(int channel) const { return mChannels[channel].mQueued; }
    // Makes the next System::update visit all channels. Any thread may call this.
    void queueAllChannels() { mAllQueued = true; }
    // Returns whether queueAllChannels() was called since the last call of this function.
    bool takeQueueAllRequest() { return mAllQueued.exchange(false); }

    // Whether the channel is so soft that it must not get a real voice, even when one is free. The host sets the limit
    // (`vol0virtualvol` in ZIRK_ADVANCEDSETTINGS).
    void setInaudible(int channel, bool inaudible) { mChannels[channel].mInaudible = inaudible; }
    bool isInaudible(int channel) const { return mChannels[channel].mInaudible; }

    // Whether the channel had a real voice after the last System::update that visited the channel.
    void setHasRealVoice(int channel, bool hasVoice) { mChannels[channel].mHasRealVoice = hasVoice; }
    bool hasRealVoice(int channel) const { return mChannels[channel].mHasRealVoice; }

    // Whether the channel plays an uncompressed sample with a real voice. Such a channel keeps its voice, even when it
    // is silent, as long as there are enough voices for all channels.
    void setKeepsVoice(int channel, bool keeps) { mChannels[channel].mKeepsVoice = keeps; }
    bool keepsVoice(int channel) const { return mChannels[channel].mKeepsVoice && !mChannels[channel].mInaudible; }

    // Iterates over the playing channels. Channels may be removed meanwhile. If channels may be added, iterate over a
    // copy.
    class Iterator
    {
    public:
        Iterator(const uint16_t *position, const uint16_t *end) : mPosition(position), mEnd(end) { skipRemoved(); }
        int operator*() const { return *mPosition; }
        Iterator &operator++()
        {
            ++mPosition;
            skipRemoved();
            return *this;
        }
        bool operator!=(const Iterator &other) const { return mPosition != other.mPosition; }

    private:
        void skipRemoved()
        {
            while (mPosition != mEnd && *mPosition == kRemoved)
                ++mPosition;
        }
        const uint16_t *mPosition, *mEnd;
    };
    Iterator begin() const { return {mOrder.get(), mOrder.get() + mCount}; }
    Iterator end() const { return {mOrder.get() + mCount, mOrder.get() + mCount}; }

private:
    // What this list knows about a channel. The functions above explain the flags.
    struct Channel
    {
        uint32_t mKey;
        uint16_t mOrderIndex; // index of the channel in mOrder
        bool mQueued : 1;
        bool mInaudible : 1;
        bool mSilent : 1;
        bool mHasRealVoice : 1;
        bool mKeepsVoice : 1;
    };

    void closeGaps(); // removes the places of removed channels from mOrder

    OwnedArray<Channel> mChannels;
    // mOrder: the playing channels in the order of the list. mScratch: memory for sort(). Both have room for mCapacity
    // entries, twice the number of channels, because the places of removed channels stay until the next closeGaps().
    OwnedArray<uint16_t> mOrder, mScratch;
    int mCapacity = 0;
    int mCount = 0; // number of entries in mOrder, with those of removed channels
    int mNumSilent = 0;
    bool mSorted = false; // mOrder is sorted and contains no removed channels
    bool mSortKeysOutdated = false;
    std::atomic<bool> mAllQueued = false;
};
