// Carries sound from one place of the graph to another, in whatever order the graph runs them: what is gathered in one
// block comes out in the next. Only blocks in which one of the two sides runs count, as turns: where a pause holds
// both, they go on as if nothing had been between. The mixer alone uses it once it is laid out.
#pragma once
#include "container/intrusivelist.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/lastframe.h"
#include "runtime/memory.h"

#include <algorithm>
#include <utility>

class CarryBuffer;

// How a unit brings its sound there, at a level. Where the sound breaks off, by a pause, a bypass, or as the unit is
// removed or goes elsewhere, it fades out, and where it comes in while it passes it rises from silence.
class Carrier : public ListNode<Carrier>
{
public:
    ZIRK_RESULT prepare(SystemCore *system);

    // --- The mixer. `to` may be null: nowhere.
    // Before each block of the unit, silent ones too (`frames` is 0). Is there anything to bring?
    bool begin(CarryBuffer *to, const DSPClock &unit, float level, uint32_t frames);
    ZIRK_RESULT mix(CarryBuffer &to, const DSPClock &unit, const float *in, int channels, uint32_t frames);
    void leave(CarryBuffer *from); // within a block that has begun there
    void clear(CarryBuffer *to);   // between two
    // In this turn of the buffer or the one before it.
    bool hasBrought(uint32_t turn) const { return mLastFrame.mTick + 1 >= turn; }
    void breakOff(CarryBuffer *to); // the last frame fades out, while the turn behind it is still to be heard
    void forget();                  // that it has brought something

    DSPConnectionI &level() { return *mLevel; } // brings changes in as ramps

private:
    void endWithin(float *samples, uint32_t frames);

    LastFrame mLastFrame; // that it has brought, with the buffer's turn; 0 where its sound has ended
    Owned<DSPConnectionI> mLevel;
};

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
    void clear()
    {
        mRead.hasData = mWrite.hasData = false;
        while (Carrier *carrier = mSounding.first())
            carrier->forget();
    }
    int channels() const { return mChannels; }

    // Of a block, by the mixer's count: the one that runs, or (`runs` false) the next one, for who comes between two.
    // Whoever comes first in a block exchanges the halves, so that nothing piles up while one side does not run.
    uint32_t turn(uint32_t block, bool runs = true)
    {
        if (block != mBlock && std::exchange(mHasRun, false))
        {
            ++mTurn;
            mGoesOn = mRead.hasData;
            std::swap(mRead, mWrite);
            mWrite.hasData = false;
        }
        mBlock = block;
        mHasRun |= runs;
        return mTurn;
    }
    uint32_t turn() const { return mTurn; }
    void follow(CarryBuffer &before)
    {
        while (Carrier *carrier = before.mSounding.first())
        {
            IntrusiveList<Carrier>::unlink(carrier);
            mSounding.pushBack(carrier);
        }
        mTurn = before.mTurn;
        mBlock = before.mBlock;
        mHasRun = before.mHasRun;
    }

    // What was gathered in the last turn; null for silence.
    const float *read(uint32_t block)
    {
        const uint32_t now = turn(block);
        for (auto carrier = mSounding.begin(); carrier.isValid();)
            if (carrier->hasBrought(now))
                carrier.advance();
            else
                carrier.removeAndAdvance()->breakOff(this);
        return mRead.hasData ? mRead.samples : nullptr;
    }
    // Did what is read in this turn begin before it?
    bool goesOn() const { return mGoesOn && mRead.hasData; }
    // What is gathered in a turn, this one or the one before it, to add to; null when it has been heard.
    float *late(uint32_t gathered)
    {
        Half *const half = gathered == mTurn ? &mWrite : gathered + 1 == mTurn ? &mRead : nullptr;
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
        turn(block);
        *overwrite = !std::exchange(mWrite.hasData, true);
        return mWrite.samples;
    }

private:
    friend Carrier;

    struct Half
    {
        float *samples = nullptr;
        bool hasData = false;
    };
    IntrusiveList<Carrier> mSounding; // those that have brought something in the last turns
    OwnedArray<float> mMemory;
    Half mRead;
    Half mWrite;
    uint32_t mFrames = 0;
    int mChannels = 0;
    uint32_t mTurn = 2; // so that 0 is long ago
    uint32_t mBlock = 0;
    bool mHasRun = false; // one of the sides, in this turn
    bool mGoesOn = false; // there was something to read in the last turn
};
