// The channels that play, known by their index in the system's pool: the most important first, as the last update has
// sorted them, then those that have started since. And which of them the next update must visit: thousands may play on
// virtually, and nothing happens to most of them.
//
// API lock.
#pragma once
#include "runtime/memory.h"

class PlayingChannels
{
    static constexpr uint16_t kNone = UINT16_MAX; // where one has left

public:
    // Of a channel that has ended or only just started: after all others.
    static constexpr int kKeyBits = 22;
    static constexpr uint32_t kLastKey = (1 << kKeyBits) - 1;

    ZIRK_RESULT init(int numChannels);
    void add(int channel);
    void remove(int channel);
    // The least important; -1 when nothing plays.
    int last() const { return mCount ? mOrder[mCount - 1] : -1; }

    // The smaller, the more important.
    void setKey(int channel, uint32_t key)
    {
        mSorted = mSorted && mChannels[channel].mKey == key;
        mChannels[channel].mKey = key;
    }
    // Equal ones keep their order.
    void sort();

    // One that is paused needs no voice: it comes after all that play. Each starts so.
    void setPaused(int channel, bool paused)
    {
        mNumPaused += paused - mChannels[channel].mPaused;
        mChannels[channel].mPaused = paused;
    }
    bool isPaused(int channel) const { return mChannels[channel].mPaused; }
    bool isAnyPaused() const { return mNumPaused > 0; }
    // Is there a place left for it when those that are as important choose first? Only those count that `counts` names.
    template <class Counts> bool isAmongFirst(int places, int channel, Counts counts) const
    {
        for (const int other : *this)
        {
            if (places <= 0)
                break;
            const Channel &its = mChannels[other];
            places -= its.mKey <= mChannels[channel].mKey && !its.mPaused && other != channel && counts(other);
        }
        return places > 0;
    }

    // For the next update.
    void setQueued(int channel, bool queued) { mChannels[channel].mQueued = queued; }
    bool isQueued(int channel) const { return mChannels[channel].mQueued; }
    // Any thread: something has changed that matters to any of them.
    void queueAll() { mAllQueued = true; }
    bool takeAllQueued() { return mAllQueued.exchange(false); }

    // Too soft for a real voice, as the host wants it.
    void setInaudible(int channel, bool inaudible) { mChannels[channel].mInaudible = inaudible; }
    bool isInaudible(int channel) const { return mChannels[channel].mInaudible; }

    // A channel may leave while one walks over them; who lets others start walks over a copy.
    class Iterator
    {
    public:
        Iterator(const uint16_t *at, const uint16_t *end) : mAt(at), mEnd(end) { skip(); }
        int operator*() const { return *mAt; }
        Iterator &operator++()
        {
            ++mAt;
            skip();
            return *this;
        }
        bool operator!=(const Iterator &other) const { return mAt != other.mAt; }

    private:
        void skip()
        {
            while (mAt != mEnd && *mAt == kNone)
                ++mAt;
        }
        const uint16_t *mAt, *mEnd;
    };
    Iterator begin() const { return {mOrder.get(), mOrder.get() + mCount}; }
    Iterator end() const { return {mOrder.get() + mCount, mOrder.get() + mCount}; }

private:
    struct Channel
    {
        uint32_t mKey;
        uint16_t mPlace; // in mOrder
        bool mQueued;
        bool mInaudible : 1;
        bool mPaused : 1;
    };

    void closeGaps();

    OwnedArray<Channel> mChannels;
    OwnedArray<uint16_t> mOrder, mScratch; // twice as long as there are channels: gaps may stay for a while
    int mCapacity = 0;
    int mCount = 0; // with gaps
    int mNumPaused = 0;
    bool mSorted = false; // and without any
    std::atomic<bool> mAllQueued = false;
};
