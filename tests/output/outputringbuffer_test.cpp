// The ring buffer between the mixer and a device that reads at its own speed.
#include "output/outputringbuffer.h"
#include "support/log_capture.h"

#include <gtest/gtest.h>
#include <numeric>
#include <thread>
#include <vector>

namespace
{
constexpr uint32_t kBlockFrames = 4; // a frame is one 32-bit sample
using Frames = std::vector<uint32_t>;

// A ring buffer into which the test writes the numbers 1, 2, 3 and so on, one in each frame.
struct Ring : OutputRingBuffer
{
    // The frame size passed to init() is 4 bytes, so byte counts in the log messages are frames
    // times 4.
    explicit Ring(uint32_t blocks, uint32_t additionalBlocks = 0)
    {
        EXPECT_EQ(init(kBlockFrames, blocks, 4, additionalBlocks), ZIRK_OK);
    }

    // Fills the block in place and hands it over with writeAdvance() only when all its frames are
    // set. It doesn't check for room, so the caller must know that a block is free.
    void writeBlock()
    {
        auto *block = static_cast<uint32_t *>(writePtr());
        for (uint32_t i = 0; i < kBlockFrames; ++i)
            block[i] = ++mWrittenFrames;
        writeAdvance();
    }
    Frames readFrames(uint32_t frames)
    {
        Frames out(frames, 99); // a value that read() must replace
        // With 0 frames, read() isn't called and the result is empty, which the thread test uses
        // to detect that no data is ready.
        mDataFrames = frames ? read(out.data(), frames * 4, true) / 4 : 0;
        return out;
    }

    uint32_t mWrittenFrames = 0;
    uint32_t mDataFrames = 0; // how many frames of the last read were data; the others were silence
};
} // namespace

TEST(OutputRingBuffer, StartsFullOfSilenceAndKeepsTheOrderOfFrames)
{
    Ring ring(3);
    EXPECT_TRUE(ring.isFilled()) << "there is nothing to mix before the device has read";
    EXPECT_EQ(ring.readFrames(10), Frames(10, 0));
    EXPECT_FALSE(ring.isFilled());
    ring.writeBlock();
    ring.writeBlock();
    // Of the 12 frames of silence, 10 are gone, so this read takes the last 2 and then goes on
    // into the first written block.
    EXPECT_EQ(ring.readFrames(5), (Frames{0, 0, 1, 2, 3}));
    ring.writeBlock();
    EXPECT_EQ(ring.readFrames(6), (Frames{4, 5, 6, 7, 8, 9}));
    EXPECT_EQ(ring.mDataFrames, 6u);
}

TEST(OutputRingBuffer, FillsAnUnderrunWithSilenceAndThenBuffersMoreBlocks)
{
    LogCapture log;
    Ring ring(2, 1);
    // The initial silence also covers the additional block: (2 + 1) * 4 = 12 frames. This read
    // empties the buffer without an underrun, so the log below holds only the messages of the next
    // read.
    ring.readFrames(12);
    ring.writeBlock();
    EXPECT_EQ(ring.readFrames(6), (Frames{1, 2, 3, 4, 0, 0}));
    EXPECT_EQ(ring.mDataFrames, 4u);
    EXPECT_EQ(ring.blockCount(), 3u);
    EXPECT_EQ(log.text(),
              "OutputRingBuffer::read: Buffer starvation detected, requested 24 bytes, 16 / 48 bytes available.\n"
              "OutputRingBuffer::read: Increasing block count to 3.\n");
    ring.readFrames(6);
    EXPECT_EQ(ring.blockCount(), 3u) << "there is no more memory to grow into";
}

TEST(OutputRingBuffer, RefusesToReadMoreThanItsSize)
{
    LogCapture log;
    Ring ring(2);
    EXPECT_EQ(ring.readFrames(9), Frames(9, 0));
    EXPECT_EQ(ring.mDataFrames, 0u);
    // The refused read consumed nothing: all 2 * 4 frames are still there.
    EXPECT_EQ(ring.bufferedFrames(), 8u);
    EXPECT_TRUE(log.contains("Insufficient buffer size detected, requested 36 bytes, buffer size is 32 bytes.\n"));
    // 2^30 frames * 4 blocks * 128 bytes is 2^39, which would be 0 in 32 bits.
    EXPECT_EQ(OutputRingBuffer().init(1u << 30, 4, 128, 0), ZIRK_ERR_NO_MEMORY) << "the size must not wrap";
}

TEST(OutputRingBuffer, PassesBlocksFromOneThreadToAnother)
{
    Ring ring(4);
    // Removes the initial silence, so that the first frame the loop below collects is 1.
    ring.readFrames(4 * kBlockFrames);
    constexpr uint32_t kTotalFrames = 40000;
    std::thread writer(
        [&]
        {
            while (ring.mWrittenFrames < kTotalFrames)
                if (!ring.isFilled())
                    ring.writeBlock();
        });
    Frames allFrames;
    while (allFrames.size() < kTotalFrames)
    {
        // Asking for no more than is buffered keeps silence out of the result. Reads of up to 3
        // frames don't line up with the blocks of 4, so some cross from one block into the next.
        const Frames newFrames = ring.readFrames(std::min(ring.bufferedFrames(), 3u));
        if (newFrames.empty())
            std::this_thread::yield();
        allFrames.insert(allFrames.end(), newFrames.begin(), newFrames.end());
    }
    writer.join();
    Frames expected(kTotalFrames);
    std::iota(expected.begin(), expected.end(), 1);
    EXPECT_EQ(allFrames, expected);
}
