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

    // The writer renders `numBlocks` blocks ahead, and up to `additionalBlocks` more after underruns. `blockSize` is
    // the length of a block in frames, `bytesPerFrame` the size of one frame with all its channels. A new buffer is
    // full of silence.
    ZIRK_RESULT init(uint32_t blockSize, uint32_t numBlocks, uint32_t bytesPerFrame, uint32_t additionalBlocks);
    ZIRK_RESULT freeBuffer();
    bool isInit() const { return mBuffer != nullptr; }
    // Whether init() would create the same buffer with these arguments. Then an output that restarts keeps the buffer,
    // and plays the blocks that were mixed ahead.
    bool canReuse(uint32_t blockSize, uint32_t maxBlockCount, uint32_t bytesPerFrame) const
    {
        return mBuffer && mBlockSize == blockSize && mRingFrames == blockSize * maxBlockCount &&
               mBytesPerSample == bytesPerFrame;
    }
    // Empties the buffer.
    void reset();

    // Fills all of `ptr`, with silence where data is missing. Returns how many of the bytes came from the buffer. If
    // `advance` is false, the next call reads the same frames again, until advanceRead() is called.
    uint32_t read(void *ptr, uint32_t bytes, bool advance);
    void advanceRead(uint32_t frames);
    // Warns that a reader has requested `bytes` bytes, but gets silence after the first `availableBytes`.
    void logStarvation(uint32_t bytes, uint32_t availableBytes) const;

    // writePtr() returns the next block to write. writeAdvance() then makes this block available to the reader.
    void *writePtr();
    void writeAdvance();
    // Whether as many blocks are buffered as the writer should render ahead.
    bool isFilled() const;

    // These functions move the reader or the writer to the position that it has in `other`, a ring buffer of the same
    // length. syncWritePosition() also clears the buffer.
    void syncReadPosition(const OutputRingBuffer &other);
    void syncWritePosition(const OutputRingBuffer &other);
    bool hasSameWritePosition(const OutputRingBuffer &other) const
    {
        return mFramesWritten.load() == other.mFramesWritten.load();
    }

    uint32_t bytesPerFrame() const { return mBytesPerSample; }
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
    // Totals of the frames that were read and written; both wrap around. Their difference is the number of buffered
    // frames.
    std::atomic<uint32_t> mFramesRead = 0;
    std::atomic<uint32_t> mFramesWritten = 0;
};
