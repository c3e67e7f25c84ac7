/*
 * Keeps audio blocks in a ring, using positions that wrap at the ring length and running totals
 * that wrap at 32 bits. The writer fills the memory from writePtr() and then calls writeAdvance();
 * the reader copies with read() and gives the space back through advanceRead(). Each position
 * belongs to one side, and the two sides see each other's progress through the atomic totals. The
 * release additions pair with the acquire loads in bufferedFrames(), so a block's samples are
 * visible before its frames are counted.
 */
#include "output/outputringbuffer.h"
#include "runtime/debug.h"
#include "runtime/memory.h"

#include <algorithm>
#include <cstring>

ZIRK_RESULT OutputRingBuffer::init(uint32_t blockSize, uint32_t numBlocks, uint32_t bytesPerFrame,
                                   uint32_t additionalBlocks)
{
    const uint64_t frames = (uint64_t(numBlocks) + additionalBlocks) * blockSize;
    // The frame count is checked first, so the product with the frame size can't overflow 64 bits.
    // read() relies on this limit, because it calculates the ring size in bytes with 32 bits.
    const bool fitsIn32Bits = frames <= UINT32_MAX && frames * bytesPerFrame <= UINT32_MAX;
    mBuffer = fitsIn32Bits ? static_cast<char *>(MemPool::global().calloc(frames * bytesPerFrame)) : nullptr;
    ZIRK_REQUIRE(mBuffer, ZIRK_ERR_NO_MEMORY);
    mBlockSize = blockSize;
    mRingFrames = uint32_t(frames);
    mBytesPerSample = bytesPerFrame;
    mBlockCount = numBlocks;
    // Must come before the next line, because it sets both totals to 0. With 4 + 2 blocks of 512
    // frames, 3072 frames then count as buffered, and isFilled() stays true until 1536 or fewer
    // are left.
    reset();
    mFramesWritten = mRingFrames; // a new buffer is full of silence
    return ZIRK_OK;
}

ZIRK_RESULT OutputRingBuffer::freeBuffer()
{
    MemPool::global().free(mBuffer);
    mBuffer = nullptr;
    return ZIRK_OK;
}

void OutputRingBuffer::reset()
{
    mWritePos = 0;
    mReadPos = 0;
    mFramesRead = 0;
    mFramesWritten = 0;
}

uint32_t OutputRingBuffer::bufferedFrames() const
{
    // Unsigned subtraction stays correct when a total wraps: 100 written and 4294967196 read give
    // 200 frames.
    return mFramesWritten.load(std::memory_order_acquire) - mFramesRead.load(std::memory_order_acquire);
}

uint32_t OutputRingBuffer::read(void *ptr, uint32_t bytes, bool advance)
{
    ZIRK_ASSERT(ptr, 0);
    ZIRK_ASSERT(bytes > 0, 0);
    ZIRK_ASSERT(mBuffer, 0);
    ZIRK_ASSERT(bytes % mBytesPerSample == 0, 0);

    const uint32_t ringBytes = mRingFrames * mBytesPerSample;
    // A request larger than the whole ring gets only silence. It consumes no frames and doesn't
    // raise the block count.
    if (bytes > ringBytes)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "OutputRingBuffer", __func__,
                 "Insufficient buffer size detected, requested %d bytes, buffer size is %d bytes.\n", int(bytes),
                 int(ringBytes));
        memset(ptr, 0, bytes);
        return 0;
    }

    const uint32_t availableBytes = bufferedFrames() * mBytesPerSample;
    if (bytes > availableBytes)
    {
        logStarvation(bytes, availableBytes);
        memset(static_cast<char *>(ptr) + availableBytes, 0, bytes - availableBytes);
        bytes = availableBytes;
        // The ring length limits the growth, so the writer is not asked to render further ahead
        // than there is room.
        if (blockCount() < maxBlockCount())
        {
            const uint32_t newBlockCount = ++mBlockCount;
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "OutputRingBuffer", __func__, "Increasing block count to %d.\n",
                     int(newBlockCount));
        }
    }

    // Splits the copy where the ring ends. With a ring of 4096 bytes, a read of 2048 at byte 3072
    // takes 1024 from the end and 1024 from the start. Without a wrap, the second copy has length
    // 0.
    const uint32_t bytesToEnd = std::min(bytes, ringBytes - mReadPos * mBytesPerSample);
    memcpy(ptr, mBuffer + size_t(mReadPos) * mBytesPerSample, bytesToEnd);
    memcpy(static_cast<char *>(ptr) + bytesToEnd, mBuffer, bytes - bytesToEnd);
    if (advance)
        advanceRead(bytes / mBytesPerSample);
    return bytes;
}

void OutputRingBuffer::logStarvation(uint32_t bytes, uint32_t availableBytes) const
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "OutputRingBuffer", "read",
             "Buffer starvation detected, requested %d bytes, %d / %d bytes available.\n", int(bytes),
             int(availableBytes), int(mRingFrames * mBytesPerSample));
}

// Makes the space of the frames that were read available to the writer.
void OutputRingBuffer::advanceRead(uint32_t frames)
{
    mReadPos = uint32_t((uint64_t(mReadPos) + frames) % mRingFrames);
    mFramesRead.fetch_add(frames, std::memory_order_release);
}

void *OutputRingBuffer::writePtr()
{
    ZIRK_ASSERT(mBuffer, nullptr);
    // The ring holds a whole number of blocks, so a block that starts at a multiple of the block
    // size is contiguous.
    ZIRK_ASSERT(mWritePos % mBlockSize == 0, nullptr);
    return mBuffer + size_t(mWritePos) * mBytesPerSample;
}

void OutputRingBuffer::writeAdvance()
{
    mWritePos = uint32_t((uint64_t(mWritePos) + mBlockSize) % mRingFrames);
    mFramesWritten.fetch_add(mBlockSize, std::memory_order_release);
}

// A block that the reader has partly read still counts as a buffered block.
bool OutputRingBuffer::isFilled() const
{
    return bufferedFrames() > (blockCount() - 1) * mBlockSize;
}

void OutputRingBuffer::syncReadPosition(const OutputRingBuffer &other)
{
    mReadPos = other.mReadPos;
    mFramesRead = other.mFramesRead.load();
}

// Also clears the buffer: after the jump, the old blocks would be heard at the wrong time.
void OutputRingBuffer::syncWritePosition(const OutputRingBuffer &other)
{
    memset(mBuffer, 0, size_t(mRingFrames) * mBytesPerSample);
    mWritePos = other.mWritePos;
    mFramesWritten = other.mFramesWritten.load();
}
