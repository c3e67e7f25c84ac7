// Blocks that the mixer has rendered ahead of the device. One thread writes whole blocks, one reads any number of
// frames; neither waits. After a starved read the writer keeps one more block ahead, as far as the memory goes.
#pragma once
#include "zirk_common.h"

#include <atomic>

class OutputRingBuffer
{
public:
    OutputRingBuffer() = default;
    ~OutputRingBuffer() { freeBuffer(); }
    OutputRingBuffer(const OutputRingBuffer &) = delete;
    OutputRingBuffer &operator=(const OutputRingBuffer &) = delete;

    // A new ring counts as full of silence. `additionalBlocks` is the room to grow.
    ZIRK_RESULT init(uint32_t blockSize, uint32_t numBlocks, uint32_t bytesPerSample, uint32_t additionalBlocks);
    ZIRK_RESULT freeBuffer();
    bool isInit() const { return mBuffer != nullptr; }
    // Is it as `init` would make it with these? Then an output that starts anew goes on with what was mixed ahead.
    bool fits(uint32_t blockSize, uint32_t largestBlockCount, uint32_t bytesPerSample) const
    {
        return mBuffer && mBlockSize == blockSize && mLength == blockSize * largestBlockCount &&
               mBytesPerSample == bytesPerSample;
    }
    void reset();

    // Fills all of `ptr`, with silence where data is missing, and returns the bytes that are data.
    uint32_t read(void *ptr, uint32_t bytes, bool advance);
    void advanceRead(uint32_t frames);

    // The next block to write, and the step that hands it to the reader.
    void *writePtr();
    void writeAdvance();
    // Has the writer got as far ahead as it should be?
    bool isFilled() const;

    void syncReadPosition(const OutputRingBuffer &other);
    void syncWritePosition(const OutputRingBuffer &other);
    bool isInStep(const OutputRingBuffer &other) const { return mFramesWritten.load() == other.mFramesWritten.load(); }

    uint32_t bytesPerSample() const { return mBytesPerSample; }
    uint32_t blockSizeBytes() const { return mBlockSize * mBytesPerSample; }
    uint32_t blockCount() const { return mBlockCount.load(std::memory_order_relaxed); }
    uint32_t largestBlockCount() const { return mLength / mBlockSize; }
    uint32_t bufferedFrames() const;

private:
    char *mBuffer = nullptr;
    uint32_t mBlockSize = 0;               // frames
    uint32_t mLength = 0;                  // frames
    uint32_t mBytesPerSample = 0;          // of one frame of all channels
    uint32_t mWritePos = 0;                // frames; the writer's
    uint32_t mReadPos = 0;                 // frames; the reader's
    std::atomic<uint32_t> mBlockCount = 0; // what the writer fills up to
    std::atomic<uint32_t> mFramesRead = 0; // totals that wrap: their difference is what is buffered
    std::atomic<uint32_t> mFramesWritten = 0;
};
