// A lock-free ring buffer with the blocks that the mixer renders ahead of the device. One thread writes whole blocks,
// another thread reads any number of frames. After an underrun the writer renders one more block ahead, as long as the
// buffer has room.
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

    // The writer renders `numBlocks` blocks ahead, and up to `additionalBlocks` more after underruns. A new buffer is
    // full of silence.
    ZIRK_RESULT init(uint32_t blockSize, uint32_t numBlocks, uint32_t bytesPerSample, uint32_t additionalBlocks);
    ZIRK_RESULT freeBuffer();
    bool isInit() const { return mBuffer != nullptr; }
    // Whether init() would create the same buffer with these arguments. Then an output that restarts keeps the buffer,
    // and plays the blocks that were mixed ahead.
    bool canReuse(uint32_t blockSize, uint32_t maxBlockCount, uint32_t bytesPerSample) const
    {
        return mBuffer && mBlockSize == blockSize && mRingFrames == blockSize * maxBlockCount &&
               mBytesPerSample == bytesPerSample;
    }
    void reset();

    // Fills all of `ptr`, with silence where data is missing. Returns the number of bytes that are data. If `advance`
    // is false, the next call reads the same frames again, until advanceRead() is called.
    uint32_t read(void *ptr, uint32_t bytes, bool advance);
    void advanceRead(uint32_t frames);

    // writePtr() returns the next block to write. writeAdvance() then makes this block available to the reader.
    void *writePtr();
    void writeAdvance();
    // Whether as many blocks are buffered as the writer should render ahead.
    bool isFilled() const;

    // Set the position and the number of frames read or written to those of `other`, a ring buffer of the same length.
    void syncReadPosition(const OutputRingBuffer &other);
    void syncWritePosition(const OutputRingBuffer &other);
    bool hasSameWritePosition(const OutputRingBuffer &other) const
    {
        return mFramesWritten.load() == other.mFramesWritten.load();
    }

    uint32_t bytesPerSample() const { return mBytesPerSample; } // one sample of each channel together: one frame
    uint32_t blockSizeBytes() const { return mBlockSize * mBytesPerSample; }
    uint32_t blockCount() const { return mBlockCount.load(std::memory_order_relaxed); }
    uint32_t maxBlockCount() const { return mRingFrames / mBlockSize; }
    uint32_t bufferedFrames() const;

private:
    char *mBuffer = nullptr;
    uint32_t mBlockSize = 0;               // frames
    uint32_t mRingFrames = 0;              // frames
    uint32_t mBytesPerSample = 0;          // size of one frame, with all channels
    uint32_t mWritePos = 0;                // frames; used by the writer
    uint32_t mReadPos = 0;                 // frames; used by the reader
    std::atomic<uint32_t> mBlockCount = 0; // number of blocks that the writer renders ahead
    // Like mFramesWritten, a total that wraps around; the difference is the number of buffered frames.
    std::atomic<uint32_t> mFramesRead = 0;
    std::atomic<uint32_t> mFramesWritten = 0;
};
