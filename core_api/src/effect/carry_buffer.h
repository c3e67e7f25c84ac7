// A carry buffer takes sound from one mixer block into the next, and from one place of the DSP graph to another: for
// example from a send to its return. Samples that are written in one block are read in the next block, so the mixer may
// run the writer and the reader in any order. The buffer has two halves, one to write and one to read. The two halves
// swap once per "turn", which is a mixer block in which the writer or the reader runs. Blocks in which neither runs do
// not count. After allocate(), only the mixer uses the buffer.
#pragma once
#include "container/intrusivelist.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/lastframes.h"
#include "runtime/memory.h"

#include <algorithm>
#include <utility>

class CarryBuffer;

// Writes the sound of one unit, such as a send, into a CarryBuffer. If the sound is cut off, the writer adds a
// fade-out: after a pause or a bypass, and when the unit is removed or gets another target. If the unit starts to write
// in the middle of a sound, the level ramps up from 0.
class CarryWriter : public ListNode<CarryWriter>
{
public:
    ZIRK_RESULT prepare(SystemCore *system); // allocates memory; must succeed before any other call

    // --- Called by the mixer. `buffer` is null for a unit without a target.
    // Call this before each block of the unit, with 0 frames if the block is silent. Returns whether mix() must be
    // called.
    bool beginBlock(CarryBuffer *buffer, const DSPI &unit, float level, uint32_t frames);
    // Adds the unit's sound of this block to the buffer.
    ZIRK_RESULT mix(CarryBuffer &buffer, const DSPI &unit, const float *in, int channels, uint32_t frames);
    // Two functions that end the sound with a fade-out. Call endSoundInBlock() within a block, after the buffer's
    // updateTurn(), and endSoundBetweenBlocks() between two blocks.
    void endSoundInBlock(CarryBuffer *buffer);
    void endSoundBetweenBlocks(CarryBuffer *buffer);
    // Whether the unit has written to the buffer in the buffer's current turn or in the one before.
    bool hasRecentlyWritten(uint32_t currentTurn) const { return mLastFrames.mTick + 1 >= currentTurn; }
    // Adds a fade-out after the last frame that was written, unless the frames after it have already been read.
    void addFadeOut(CarryBuffer *buffer);
    void resetToSilence(); // the next sound ramps up from 0

    DSPConnectionI &levelConnection() { return *mLevelConnection; } // applies the level, and ramps to a new one

private:
    void fadeOutInRemainingFrames(float *samples, uint32_t frames);

    // The last frames written; its mTick is the buffer's turn at that time, or 0 after the end of the sound.
    LastFrames mLastFrames;
    Owned<DSPConnectionI> mLevelConnection;
};

class CarryBuffer
{
public:
    // Allocates two halves of `frames` frames each.
    ZIRK_RESULT allocate(uint32_t frames, int channels)
    {
        const uint64_t halfLength = uint64_t(frames) * channels;
        mMemory = makeArray<float>(2 * halfLength);
        ZIRK_REQUIRE(mMemory, ZIRK_ERR_NO_MEMORY);
        mReadHalf = {&mMemory[0], false};
        mWriteHalf = {&mMemory[halfLength], false};
        mFrames = frames;
        mChannels = channels;
        return ZIRK_OK;
    }
    void clear()
    {
        mReadHalf.hasData = mWriteHalf.hasData = false;
        while (CarryWriter *writer = mRecentWriters.first())
            writer->resetToSilence();
    }
    int channels() const { return mChannels; }

    // Returns the turn to which the mixer block `block` belongs. The writers and the reader call this in each block in
    // which they run. The first of these calls in a block begins a new turn and swaps the halves. If writers run
    // without a reader, they need the swap too: otherwise they would add each block to the one before. Between two
    // blocks, pass the number of the next block, and false for `unitRuns`.
    uint32_t updateTurn(uint32_t block, bool unitRuns = true)
    {
        if (block != mBlock && std::exchange(mHasRunInTurn, false))
        {
            ++mTurn;
            mHadSoundInLastTurn = mReadHalf.hasData;
            std::swap(mReadHalf, mWriteHalf);
            mWriteHalf.hasData = false;
        }
        mBlock = block;
        mHasRunInTurn |= unitRuns;
        return mTurn;
    }
    uint32_t turn() const { return mTurn; }
    // Takes over the recent writers and the current turn of the buffer that this one replaces.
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

    // Returns the samples that were written in the previous turn, or null for silence. If a writer has stopped, its
    // sound fades out in these samples.
    const float *read(uint32_t block)
    {
        const uint32_t currentTurn = updateTurn(block);
        for (auto writer = mRecentWriters.begin(); writer.isValid();)
            if (writer->hasRecentlyWritten(currentTurn))
                writer.advance();
            else
                writer.removeAndAdvance()->addFadeOut(this);
        return mReadHalf.hasData ? mReadHalf.samples : nullptr;
    }
    // Whether the sound to read was already playing in the previous turn. False if it starts now.
    bool continuesSound() const { return mHadSoundInLastTurn && mReadHalf.hasData; }
    // Returns the samples that were written in `writtenTurn`, so that a late fade-out can be added to them, or null if
    // they have already been read.
    float *samplesOfTurn(uint32_t writtenTurn)
    {
        Half *const half = writtenTurn == mTurn ? &mWriteHalf : writtenTurn + 1 == mTurn ? &mReadHalf : nullptr;
        if (half && !std::exchange(half->hasData, true))
            std::fill_n(half->samples, uint64_t(mFrames) * mChannels, 0.0f);
        return half ? half->samples : nullptr;
    }
    // Returns where to write the samples of this block, or null if they don't fit. `overwrite` is set for the first
    // writer in the block, because the buffer still contains old samples.
    float *beginWrite(uint32_t block, uint32_t frames, bool *overwrite)
    {
        if (frames > mFrames || mChannels == 0)
            return nullptr;
        updateTurn(block);
        *overwrite = !std::exchange(mWriteHalf.hasData, true);
        return mWriteHalf.samples;
    }

private:
    friend CarryWriter;

    struct Half
    {
        float *samples = nullptr;
        bool hasData = false;
    };
    IntrusiveList<CarryWriter> mRecentWriters; // the writers that have written in this turn or the previous one
    OwnedArray<float> mMemory;
    Half mReadHalf;
    Half mWriteHalf;
    uint32_t mFrames = 0; // length of each half
    int mChannels = 0;
    uint32_t mTurn = 2;               // starts at 2, because a writer with the turn 0 must not count as recent
    uint32_t mBlock = 0;              // the mixer block of the last updateTurn()
    bool mHasRunInTurn = false;       // the writer or the reader has run in this turn
    bool mHadSoundInLastTurn = false; // the reader had sound to read in the previous turn
};
