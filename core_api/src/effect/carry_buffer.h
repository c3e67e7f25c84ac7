// A double buffer that carries sound from one place of the graph to another, as from a send to its return: what is
// written in one block is read in the next, whichever side the mixer runs first. A "turn" is a block in which at least
// one side runs; blocks in which both sides are paused are not counted. After layOut(), only the mixer uses the buffer.
#pragma once
#include "container/intrusivelist.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/lastframe.h"
#include "runtime/memory.h"

#include <algorithm>
#include <utility>

class CarryBuffer;

// The writing end of a CarryBuffer, as in a send unit: mixes the unit's signal into the buffer at a level. When the
// signal is cut off, because of a pause or a bypass, or because the unit is removed or gets another target, the carrier
// adds a fade-out that continues its last frames. When the signal starts in the middle of a sound, the level ramps up
// from 0.
class CarryWriter : public ListNode<CarryWriter>
{
public:
    ZIRK_RESULT prepare(SystemCore *system);

    // --- Called by the mixer. `to` is null for a unit without a target.
    // Call this before each block of the unit, with 0 frames if the block is silent. Returns whether there is anything
    // to mix().
    bool beginBlock(CarryBuffer *to, const DSPClock &unit, float level, uint32_t frames);
    ZIRK_RESULT mix(CarryBuffer &to, const DSPClock &unit, const float *in, int channels, uint32_t frames);
    // Both end the sound with a fade-out: leave() within a block, after the buffer's turn(); clear() between two
    // blocks.
    void endSoundInBlock(CarryBuffer *from);
    void endSoundBetweenBlocks(CarryBuffer *to);
    // Has the unit written to the buffer in this turn, or in the turn before?
    bool hasRecentlyWritten(uint32_t turn) const { return mLastFrame.mTick + 1 >= turn; }
    void addFadeOut(CarryBuffer *to); // adds a fade-out after the last frame, unless that turn has already been read
    void resetToSilence();            // forgets the last frame: the next sound ramps up from 0

    DSPConnectionI &levelConnection() { return *mLevel; } // moves to a new level in a ramp

private:
    void fadeOutWithin(float *samples, uint32_t frames);

    LastFrame mLastFrame; // the last frames written; its mTick is the buffer's turn then, or 0 after the sound's end
    Owned<DSPConnectionI> mLevel;
};

class CarryBuffer
{
public:
    ZIRK_RESULT allocate(uint32_t frames, int channels)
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
        while (CarryWriter *writer = mRecentWriters.first())
            writer->resetToSilence();
    }
    int channels() const { return mChannels; }

    // Returns the turn of a mixer block. The first call in a new block swaps the halves, even if only one side runs:
    // otherwise its sound would pile up. Between two blocks, pass the number of the next block, and false for `runs`.
    uint32_t updateTurn(uint32_t block, bool runs = true)
    {
        if (block != mBlock && std::exchange(mHasRunInTurn, false))
        {
            ++mTurn;
            mLastTurnHadSound = mRead.hasData;
            std::swap(mRead, mWrite);
            mWrite.hasData = false;
        }
        mBlock = block;
        mHasRunInTurn |= runs;
        return mTurn;
    }
    uint32_t turn() const { return mTurn; }
    // Takes over the writers and the turn of the buffer that this one replaces.
    void takeOverFrom(CarryBuffer &oldBuffer)
    {
        while (CarryWriter *writer = oldBuffer.mRecentWriters.first())
        {
            IntrusiveList<CarryWriter>::unlink(writer);
            mRecentWriters.pushBack(writer);
        }
        mTurn = oldBuffer.mTurn;
        mBlock = oldBuffer.mBlock;
        mHasRunInTurn = oldBuffer.mHasRunInTurn;
    }

    // The samples that were written in the previous turn; null for silence.
    const float *read(uint32_t block)
    {
        const uint32_t currentTurn = updateTurn(block);
        for (auto writer = mRecentWriters.begin(); writer.isValid();)
            if (writer->hasRecentlyWritten(currentTurn))
                writer.advance();
            else
                writer.removeAndAdvance()->addFadeOut(this);
        return mRead.hasData ? mRead.samples : nullptr;
    }
    // Is there sound to read that was already playing in the previous turn? False if it begins now.
    bool continuesSound() const { return mLastTurnHadSound && mRead.hasData; }
    // The samples that were written in the turn `gathered`, so that a late fade-out can be added to them. Null if that
    // turn is older than the previous one: its samples have been read.
    float *samplesOfTurn(uint32_t writtenTurn)
    {
        Half *const half = writtenTurn == mTurn ? &mWrite : writtenTurn + 1 == mTurn ? &mRead : nullptr;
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
        updateTurn(block);
        *overwrite = !std::exchange(mWrite.hasData, true);
        return mWrite.samples;
    }

private:
    friend CarryWriter;

    struct Half
    {
        float *samples = nullptr;
        bool hasData = false;
    };
    IntrusiveList<CarryWriter> mRecentWriters; // writers that have written in this turn or the previous one
    OwnedArray<float> mMemory;
    Half mRead;
    Half mWrite;
    uint32_t mFrames = 0;
    int mChannels = 0;
    uint32_t mTurn = 2; // starts at 2, so that turn 0 is long ago
    uint32_t mBlock = 0;
    bool mHasRunInTurn = false;     // at least one side has run in this turn
    bool mLastTurnHadSound = false; // there was something to read in the previous turn
};
