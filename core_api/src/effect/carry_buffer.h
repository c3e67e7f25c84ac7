// Carries sound from one place of the graph to another, in whatever order the graph runs them: what is gathered in one
// block comes out in the next. The mixer alone uses it once it is laid out.
#pragma once
#include "runtime/debug.h"
#include "runtime/memory.h"

#include <algorithm>
#include <utility>

class CarryBuffer
{
public:
    ZIRK_RESULT layOut(uint32_t frames, int channels)
    {
        const uint64_t half = uint64_t(frames) * channels;
        mMemory = makeArray<float>(2 * half);
        ZIRK_REQUIRE(mMemory, ZIRK_ERR_NO_MEMORY);
        mRead = {&mMemory[0], false};
        mWrite = {&mMemory[half], false};
        mFrames = frames;
        mChannels = channels;
        return ZIRK_OK;
    }
    void clear() { mRead.hasData = mWrite.hasData = false; }
    int channels() const { return mChannels; }

    // What was gathered in the last block; null for silence. `block` is the mixer's count: whoever comes first in a
    // block exchanges the halves, so that nothing piles up while one side does not run.
    const float *read(uint32_t block)
    {
        exchange(block);
        return mRead.hasData ? mRead.samples : nullptr;
    }
    // What is gathered in a block, this one or the one before it, to add to; null when it has been heard.
    float *late(uint32_t gathered, uint32_t block)
    {
        exchange(block);
        Half *const half = gathered == block ? &mWrite : gathered + 1 == block ? &mRead : nullptr;
        if (half && !std::exchange(half->hasData, true))
            std::fill_n(half->samples, uint64_t(mFrames) * mChannels, 0.0f);
        return half ? half->samples : nullptr;
    }
    // Where this block's sound belongs. `overwrite` says that nobody has brought anything yet. Null when there is no
    // room.
    float *gather(uint32_t block, uint32_t frames, bool *overwrite)
    {
        if (frames > mFrames || mChannels == 0)
            return nullptr;
        exchange(block);
        *overwrite = !std::exchange(mWrite.hasData, true);
        return mWrite.samples;
    }

private:
    void exchange(uint32_t block)
    {
        if (block == mBlock)
            return;
        // What is older than a block is not heard any more.
        mWrite.hasData &= block == mBlock + 1;
        mBlock = block;
        std::swap(mRead, mWrite);
        mWrite.hasData = false;
    }

    struct Half
    {
        float *samples = nullptr;
        bool hasData = false;
    };
    OwnedArray<float> mMemory;
    Half mRead;
    Half mWrite;
    uint32_t mFrames = 0;
    int mChannels = 0;
    uint32_t mBlock = 0; // when the halves were exchanged
};
