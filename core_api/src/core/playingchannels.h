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
    // As the keys are now; -1 when nothing plays.
    int leastImportant() const;

    // The smaller, the more important.
    void setKey(int channel, uint32_t key)
    {
        mSorted = mSorted && mChannels[channel].mKey == key;
        mChannels[channel].mKey = key;
    }
    // Equal ones keep their order.
    void sort();
    int count() const { return mCount; } // when they are sorted

    // One that nobody hears needs no voice: it comes after all that are heard. Each starts so.
    void setSilent(int channel, bool silent)
    {
        mNumSilent += silent - mChannels[channel].mSilent;
        mChannels[channel].mSilent = silent;
    }
    bool isSilent(int channel) const { return mChannels[channel].mSilent; }
    bool isAnySilent() const { return mNumSilent > 0; }
    // Those that are heard and matter as much. `visit` gets the pool that the source of each comes from, and says false
    // when it has seen enough: soon, as those that went on just before the channel stand beside it.
    template <class Visit> void visitRivals(int channel, Visit visit) const
    {
        const Channel &own = mChannels[channel];
        const auto goesOn = [&](int place)
        {
            if (place < 0 || place >= mCount || mOrder[place] == kNone)
                return true;
            const Channel &its = mChannels[mOrder[place]];
            return its.mKey > own.mKey || its.mSilent || visit(int(its.mPool));
        };
        for (int away = 1; away < mCount; ++away)
            if (!goesOn(own.mPlace - away) || !goesOn(own.mPlace + away))
                return;
    }
    void setPool(int channel, int pool) { mChannels[channel].mPool = uint8_t(pool); }

    // Has a level changed since the keys were set? Each update sets all of them, who starts before it those he needs.
    void setOutdated(bool outdated) { mOutdated = outdated; }
    bool isOutdated() const { return mOutdated; }

    // For the next update.
    void setQueued(int channel, bool queued) { mChannels[channel].mQueued = queued; }
    bool isQueued(int channel) const { return mChannels[channel].mQueued; }
    // Any thread: something has changed that matters to any of them.
    void queueAll() { mAllQueued = true; }
    bool takeAllQueued() { return mAllQueued.exchange(false); }

    // Silent, and the host wants no voice for it even when one is left.
    void setInaudible(int channel, bool inaudible) { mChannels[channel].mInaudible = inaudible; }
    bool isInaudible(int channel) const { return mChannels[channel].mInaudible; }

    // As of the last update that looked at it.
    void setVoice(int channel, bool hasVoice) { mChannels[channel].mHasVoice = hasVoice; }
    bool hasVoice(int channel) const { return mChannels[channel].mHasVoice; }

    // It plays a sample, and keeps its voice as long as there are enough for all.
    void setSettled(int channel, bool settled) { mChannels[channel].mSettled = settled; }
    bool isSettled(int channel) const { return mChannels[channel].mSettled && !mChannels[channel].mInaudible; }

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
        uint8_t mPool : 4;
        bool mQueued : 1;
        bool mInaudible : 1;
        bool mSilent : 1;
        bool mHasVoice : 1;
        bool mSettled : 1;
    };

    void closeGaps();

    OwnedArray<Channel> mChannels;
    OwnedArray<uint16_t> mOrder, mScratch; // twice as long as there are channels: gaps may stay for a while
    int mCapacity = 0;
    int mCount = 0; // with gaps
    int mNumSilent = 0;
    bool mSorted = false; // and without any
    bool mOutdated = false;
    std::atomic<bool> mAllQueued = false;
};
