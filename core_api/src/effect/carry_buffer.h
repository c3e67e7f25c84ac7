// A double buffer that carries sound from one place of the graph to another, as from a send to its return: what is
// written in one block is read in the next, whichever side the mixer runs first. Blocks in which neither side runs,
// because both are paused, don't count; the others are called turns. Once it is laid out, only the mixer uses it.
#pragma once
#include "container/intrusivelist.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/lastframe.h"
#include "runtime/memory.h"

#include <algorithm>
#include <utility>

class CarryBuffer;

// The writing end of a CarryBuffer, as in a send unit: mixes the unit's signal into the buffer at a level. Where the
// signal breaks off, because of a pause or a bypass, or because the unit is removed or gets another target, its last
// frames fade out. Where it starts in the middle of a sound, the level ramps up from 0.
class Carrier : public ListNode<Carrier>
{
public:
    ZIRK_RESULT prepare(SystemCore *system);

    // --- Called by the mixer. `to` is null for a unit without a target.
    // Call this before each block of the unit, with 0 frames for a silent one. Returns whether there is anything to
    // mix().
    bool begin(CarryBuffer *to, const DSPClock &unit, float level, uint32_t frames);
    ZIRK_RESULT mix(CarryBuffer &to, const DSPClock &unit, const float *in, int channels, uint32_t frames);
    void leave(CarryBuffer *from); // the sound fades out, within a block whose turn() has begun
    void clear(CarryBuffer *to);   // the same between two blocks
    // Has the unit written in this turn of the buffer, or in the one before it?
    bool hasWritten(uint32_t turn) const { return mLastFrame.mTick + 1 >= turn; }
    void fadeOut(CarryBuffer *to); // fades out from the last frame, if the turn after it has not been read yet
    void forget();                 // forgets the last frame: the next sound ramps up from 0

    DSPConnectionI &level() { return *mLevel; } // moves to a new level in a ramp

private:
    void endWithin(float *samples, uint32_t frames);

    LastFrame mLastFrame; // the last frame written; mTick is the buffer's turn, or 0 once the sound has ended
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
        while (Carrier *carrier = mRecentWriters.first())
            carrier->forget();
    }
    int channels() const { return mChannels; }

    // The turn of a mixer block. The first call in a new block swaps the halves, so that nothing piles up while only
    // one side runs. A call between two blocks passes the next block, and false for `runs`.
    uint32_t turn(uint32_t block, bool runs = true)
    {
        if (block != mBlock && std::exchange(mHasRun, false))
        {
            ++mTurn;
            mLastTurnHadSound = mRead.hasData;
            std::swap(mRead, mWrite);
            mWrite.hasData = false;
        }
        mBlock = block;
        mHasRun |= runs;
        return mTurn;
    }
    uint32_t turn() const { return mTurn; }
    // Takes over the writers and the turn of the buffer that this one replaces.
    void continueFrom(CarryBuffer &before)
    {
        while (Carrier *carrier = before.mRecentWriters.first())
        {
            IntrusiveList<Carrier>::unlink(carrier);
            mRecentWriters.pushBack(carrier);
        }
        mTurn = before.mTurn;
        mBlock = before.mBlock;
        mHasRun = before.mHasRun;
    }

    // The samples written in the last turn; null for silence.
    const float *read(uint32_t block)
    {
        const uint32_t now = turn(block);
        for (auto carrier = mRecentWriters.begin(); carrier.isValid();)
            if (carrier->hasWritten(now))
                carrier.advance();
            else
                carrier.removeAndAdvance()->fadeOut(this);
        return mRead.hasData ? mRead.samples : nullptr;
    }
    // Was there sound in the turn before, too, so that this one is not its beginning?
    bool continuesSound() const { return mLastTurnHadSound && mRead.hasData; }
    // The samples that were written in a turn, this one or the one before it, for a late fade-out to be added; null
    // when they have been read.
    float *samplesOfTurn(uint32_t gathered)
    {
        Half *const half = gathered == mTurn ? &mWrite : gathered + 1 == mTurn ? &mRead : nullptr;
        if (half && !std::exchange(half->hasData, true))
            std::fill_n(half->samples, uint64_t(mFrames) * mChannels, 0.0f);
        return half ? half->samples : nullptr;
    }
    // Where to write the samples of this block; null if they don't fit. `overwrite` is set for the first writer of the
    // block: the buffer still holds old samples.
    float *beginWrite(uint32_t block, uint32_t frames, bool *overwrite)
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
    IntrusiveList<Carrier> mRecentWriters; // writers that have written in this turn or the last
    OwnedArray<float> mMemory;
    Half mRead;
    Half mWrite;
    uint32_t mFrames = 0;
    int mChannels = 0;
    uint32_t mTurn = 2; // starts at 2, so that turn 0 is long ago
    uint32_t mBlock = 0;
    bool mHasRun = false;           // one of the sides has run in this turn
    bool mLastTurnHadSound = false; // there was something to read in the last turn
};
