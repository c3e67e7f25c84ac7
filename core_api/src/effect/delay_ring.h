// The last frames of an interleaved signal. Frames are known by a count that only grows, so that a ring can be made
// larger without losing what it holds.
#pragma once
#include "dsp/decibels.h"
#include "runtime/convert.h"
#include "runtime/debug.h"
#include "runtime/memory.h"

#include <algorithm>
#include <bit>

template <class Sample> class DelayRing
{
public:
    // Room for at least so many frames. With `keep` the history stays, as far as it goes.
    ZIRK_RESULT allocate(uint32_t frames, int channels, bool keep)
    {
        const uint32_t length = std::bit_ceil(frames);
        OwnedArray<Sample> memory = makeArray<Sample>(uint64_t(length) * channels);
        ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
        if (keep && mMemory && channels == mChannels)
            for (uint32_t age = 1; age <= std::min(mLength, length); ++age)
                std::copy_n(frame(mNow - age), channels, &memory[size_t((mNow - age) & (length - 1)) * channels]);
        mMemory = std::move(memory);
        mLength = length;
        mChannels = channels;
        return ZIRK_OK;
    }
    void clear()
    {
        if (mMemory)
            std::fill_n(mMemory.get(), size_t(mLength) * mChannels, Sample());
    }

    bool isEmpty() const { return !mMemory; }
    uint32_t length() const { return mLength; }
    int channels() const { return mChannels; }

    Sample *frame(uint32_t number) { return &mMemory[size_t(number & (mLength - 1)) * mChannels]; }
    // The frame that is written now, and those written before it.
    Sample *now() { return frame(mNow); }
    Sample *ago(uint32_t frames) { return frame(mNow - frames); }
    void advance() { mNow++; }

private:
    OwnedArray<Sample> mMemory;
    uint32_t mLength = 0; // frames, a power of two
    int mChannels = 0;
    uint32_t mNow = 0;
};

// For how many samples echoes are heard: until they have fallen to -100 dB. The first has this level, and each next one
// is quieter by the factor `feedback`, which is less than 1.
inline uint32_t echoTail(float levelDb, float feedback, float delayMs, int sampleRate)
{
    const float fallDb = -linearToDecibels(feedback); // with each echo
    return toUInt32((1 + (levelDb + 100) / fallDb) * delayMs * 0.001f * sampleRate);
}
