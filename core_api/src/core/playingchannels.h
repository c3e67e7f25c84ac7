// The channels that play, known by their index in the system's pool: the most important first, as the last update has
// sorted them, then those that have started since. Also records which channels the next update must visit: thousands
// may be virtual, and nothing happens to most of them.
//
// Guarded by the API lock.
#pragma once
#include "runtime/memory.h"

class PlayingChannels
{
    static constexpr uint16_t kNone = UINT16_MAX; // the place of a channel that has been removed

public:
    // The key of a channel that has ended or only just started, which ranks it behind all others.
    static constexpr int kKeyBits = 22;
    static constexpr uint32_t kLastKey = (1 << kKeyBits) - 1;

    ZIRK_RESULT init(int numChannels);
    void add(int channel);
    void remove(int channel);
    // The channel that ranks last by the current keys; -1 when nothing plays.
    int leastImportant() const;

    // The smaller the key, the more important the channel.
    void setKey(int channel, uint32_t key)
    {
        mSorted = mSorted && mChannels[channel].mKey == key;
        mChannels[channel].mKey = key;
    }
    // By key; channels with equal keys keep their order.
    void sort();
    int count() const { return mCount; } // exact only after sort()

    // A silent channel needs no real voice, and ranks behind all that are heard. Every channel starts as silent.
    void setSilent(int channel, bool silent)
    {
        mNumSilent += silent - mChannels[channel].mSilent;
        mChannels[channel].mSilent = silent;
    }
    bool isSilent(int channel) const { return mChannels[channel].mSilent; }
    bool isAnySilent() const { return mNumSilent > 0; }
    // Visits the channels that are heard and at least as important as `channel`. `visit` gets the number of the pool
    // from which the visited channel has its source unit, and returns false to stop. The walk starts at the neighbours
    // of `channel`, which have mostly started last, and usually ends soon.
    template <class Visit> void visitRivals(int channel, Visit visit) const
    {
        const Channel &own = mChannels[channel];
        const auto visitPlace = [&](int place)
        {
            if (place < 0 || place >= mCount || mOrder[place] == kNone)
                return true;
            const Channel &its = mChannels[mOrder[place]];
            return its.mKey > own.mKey || its.mSilent || visit(int(its.mPool));
        };
        for (int away = 1; away < mCount; ++away)
            if (!visitPlace(own.mPlace - away) || !visitPlace(own.mPlace + away))
                return;
    }
    void setPool(int channel, int pool) { mChannels[channel].mPool = uint8_t(pool); }

    // Whether a level has changed since the keys were set. Each update sets all keys anew. If a channel starts before
    // the next update, the keys of its competitors must be set first.
    void setOutdated(bool outdated) { mOutdated = outdated; }
    bool isOutdated() const { return mOutdated; }

    // Queued channels are visited by the next update.
    void setQueued(int channel, bool queued) { mChannels[channel].mQueued = queued; }
    bool isQueued(int channel) const { return mChannels[channel].mQueued; }
    // Any thread: something has changed that may concern every channel, so the next update visits all.
    void queueAll() { mAllQueued = true; }
    bool takeAllQueued() { return mAllQueued.exchange(false); }

    // Whether the channel is silent, and the host's settings say that it gets no real voice even when one is free.
    void setInaudible(int channel, bool inaudible) { mChannels[channel].mInaudible = inaudible; }
    bool isInaudible(int channel) const { return mChannels[channel].mInaudible; }

    // Whether the channel had a real voice when an update last visited it.
    void setHasVoice(int channel, bool hasVoice) { mChannels[channel].mHasVoice = hasVoice; }
    bool hasVoice(int channel) const { return mChannels[channel].mHasVoice; }

    // Whether the channel plays an uncompressed sample: it then keeps its real voice as long as there are enough for
    // all.
    void setKeepsVoice(int channel, bool keeps) { mChannels[channel].mKeepsVoice = keeps; }
    bool keepsVoice(int channel) const { return mChannels[channel].mKeepsVoice && !mChannels[channel].mInaudible; }

    // Channels may be removed during a walk. If others may start during it, walk over a copy.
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
        uint16_t mPlace; // index in mOrder
        uint8_t mPool : 4;
        bool mQueued : 1;
        bool mInaudible : 1;
        bool mSilent : 1;
        bool mHasVoice : 1;
        bool mKeepsVoice : 1;
    };

    void closeGaps();

    OwnedArray<Channel> mChannels;
    OwnedArray<uint16_t> mOrder, mScratch; // twice as long as there are channels: gaps may stay for a while
    int mCapacity = 0;
    int mCount = 0; // entries of mOrder, gaps included
    int mNumSilent = 0;
    bool mSorted = false; // mOrder is sorted and has no gaps
    bool mOutdated = false;
    std::atomic<bool> mAllQueued = false;
};
