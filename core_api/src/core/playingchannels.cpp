// The list of playing channels, with the most important one first. remove() only marks the entry of a channel as a gap,
// because removing the entry would move all later ones. closeGaps() removes all gaps together.
#include "core/playingchannels.h"

#include <algorithm>
#include <numeric>
#include <utility>

ZIRK_RESULT PlayingChannels::init(int numChannels)
{
    mCount = 0;
    mNumSilent = 0;
    mCapacity = 2 * numChannels;
    mChannels = makeArray<Channel>(numChannels);
    mOrder = makeArray<uint16_t>(mCapacity);
    mScratch = makeArray<uint16_t>(mCapacity);
    return mChannels && mOrder && mScratch ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

// Adds a channel at the end, and lets the next update visit it.
void PlayingChannels::add(int channel)
{
    if (mCount == mCapacity)
        closeGaps();
    mChannels[channel] = {.mKey = kLastKey,
                          .mOrderIndex = uint16_t(mCount),
                          .mQueued = true,
                          .mInaudible = false,
                          .mSilent = true,
                          .mHasRealVoice = false,
                          .mKeepsVoice = false};
    ++mNumSilent;
    mOrder[mCount++] = uint16_t(channel);
    mSorted = false;
}

void PlayingChannels::remove(int channel)
{
    mOrder[mChannels[channel].mOrderIndex] = kRemoved;
    mNumSilent -= mChannels[channel].mSilent;
    mSorted = false;
    while (mCount && mOrder[mCount - 1] == kRemoved)
        --mCount;
}

int PlayingChannels::leastImportant() const
{
    int least = -1;
    // The less important a channel is, the higher is its rank. Of two channels with the same key, a silent one has the
    // higher rank.
    const auto rank = [this](int channel) { return 2 * mChannels[channel].mKey + mChannels[channel].mSilent; };
    for (const int channel : *this)
        if (least < 0 || rank(channel) >= rank(least))
            least = channel;
    return least;
}

void PlayingChannels::closeGaps()
{
    uint16_t *const order = mOrder.get();
    mCount = int(std::remove(order, order + mCount, kRemoved) - order);
    for (int i = 0; i < mCount; ++i)
        mChannels[order[i]].mOrderIndex = uint16_t(i);
}

// A radix sort in two stable passes: first by the lower half of the key's bits, then by the upper half.
void PlayingChannels::sort()
{
    if (std::exchange(mSorted, true))
        return;
    closeGaps();
    const auto keyOf = [this](uint16_t channel) { return mChannels[channel].mKey; };
    if (std::ranges::is_sorted(mOrder.get(), mOrder.get() + mCount, {}, keyOf))
        return;
    constexpr int kDigitBits = kKeyBits / 2;
    uint16_t *from = mOrder.get(), *to = mScratch.get();
    for (const int shift : {0, kDigitBits})
    {
        const auto digitOf = [&](uint16_t channel) { return keyOf(channel) >> shift & ((1 << kDigitBits) - 1); };
        // For each digit: first the number of channels with this digit, later the index in `to` for the next such
        // channel.
        uint16_t offsets[1 << kDigitBits] = {};
        for (int i = 0; i < mCount; ++i)
            ++offsets[digitOf(from[i])];
        std::exclusive_scan(std::begin(offsets), std::end(offsets), std::begin(offsets), uint16_t(0));
        for (int i = 0; i < mCount; ++i)
            to[offsets[digitOf(from[i])]++] = from[i];
        std::swap(from, to);
    }
    for (int i = 0; i < mCount; ++i)
        mChannels[mOrder[i]].mOrderIndex = uint16_t(i);
}
