// The sample compression of IT modules. The test has its own packer, which follows the format's rules and changes the
// bit width often and at random.
#include "music/it_compression.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace
{
// Writes numbers of any bit width, lowest bit first.
class BitWriter
{
public:
    // Adds the lowest `bitCount` bits of `value`.
    void put(uint32_t value, int bitCount)
    {
        for (int i = 0; i < bitCount; ++i, ++mBitCount)
        {
            if (mBitCount % 8 == 0)
                mBytes.push_back(0);
            mBytes.back() |= (value >> i & 1) << mBitCount % 8;
        }
    }
    // Returns a block as it is in the file: its size, then the bits.
    std::vector<uint8_t> block() const
    {
        std::vector<uint8_t> block = {uint8_t(mBytes.size()), uint8_t(mBytes.size() >> 8)};
        block.insert(block.end(), mBytes.begin(), mBytes.end());
        return block;
    }

private:
    std::vector<uint8_t> mBytes;
    int mBitCount = 0;
};

// Writes codes of `width` bits, and codes that change the width.
template <class Sample> struct Packer
{
    static constexpr int kBits = 8 * sizeof(Sample), kFullWidth = kBits + 1;
    BitWriter out;
    int width = kFullWidth;

    // Returns whether `value` fits into `bits` bits in two's complement, and isn't one of the codes that change the
    // width.
    bool fits(int value, int bits) const
    {
        if (bits == kFullWidth)
            return true;
        const int limit = 1 << (bits - 1);
        if (value < -limit || value >= limit)
            return false;
        const uint32_t code = uint32_t(value) & ((1u << bits) - 1);
        const int lastCodeBelowWidthCodes = (((1 << kBits) - 1) >> (kFullWidth - bits)) - kBits / 2;
        return bits < 7 ? code != 1u << (bits - 1)
                        : int(code) <= lastCodeBelowWidthCodes || int(code) > lastCodeBelowWidthCodes + kBits;
    }
    // Writes the code that changes the width. The form of this code depends on the current width: the full width, a
    // width below 7, or a width between them.
    void changeWidth(int newWidth)
    {
        // The current width has no number, so larger widths have a number that is lower by 1.
        const int number = newWidth < width ? newWidth : newWidth - 1;
        if (width == kFullWidth)
            out.put(uint32_t(1 << kBits) | uint32_t(newWidth - 1), kFullWidth);
        else if (width < 7)
        {
            out.put(1u << (width - 1), width);
            out.put(uint32_t(number - 1), kBits == 16 ? 4 : 3);
        }
        else
            out.put(uint32_t((((1 << kBits) - 1) >> (kFullWidth - width)) - kBits / 2 + number), width);
        width = newWidth;
    }
};

// Compresses samples, in blocks of `blockLength` samples. Stores the differences between neighbouring samples, or with
// `usesSecondDifferences` the differences between these differences.
template <class Sample>
std::vector<uint8_t> pack(const std::vector<Sample> &samples, size_t blockLength, bool usesSecondDifferences,
                          std::mt19937 &random)
{
    using SamplePacker = Packer<Sample>;
    std::vector<uint8_t> packed;
    for (size_t begin = 0; begin < samples.size(); begin += blockLength)
    {
        SamplePacker packer;
        Sample lastSample = 0, lastDifference = 0;
        for (size_t i = begin; i < std::min(samples.size(), begin + blockLength); ++i)
        {
            Sample value = Sample(samples[i] - lastSample);
            lastSample = samples[i];
            if (usesSecondDifferences)
                value = Sample(value - std::exchange(lastDifference, value));
            const int wantedWidth = int(random() % SamplePacker::kFullWidth) + 1;
            if (wantedWidth != packer.width && packer.fits(value, wantedWidth))
                packer.changeWidth(wantedWidth);
            else if (!packer.fits(value, packer.width))
                packer.changeWidth(SamplePacker::kFullWidth);
            packer.out.put(uint32_t(value) & ((1u << SamplePacker::kBits) - 1) & ((1u << packer.width) - 1),
                           packer.width);
        }
        const std::vector<uint8_t> block = packer.out.block();
        packed.insert(packed.end(), block.begin(), block.end());
    }
    return packed;
}

// Compresses two channels of random samples, decompresses them, and expects the same samples.
template <class Sample> void expectRoundTrip(size_t blockLength, bool usesSecondDifferences)
{
    std::mt19937 random(7);
    std::vector<Sample> channels[2];
    for (std::vector<Sample> &channel : channels)
        for (size_t i = 0; i < blockLength + 100; ++i)
            channel.push_back(Sample(i % 50 ? channel.back() + int(random() % 9) - 4 : int(random())));
    std::vector<uint8_t> packed = pack(channels[0], blockLength, usesSecondDifferences, random);
    const std::vector<uint8_t> packedSecondChannel = pack(channels[1], blockLength, usesSecondDifferences, random);
    packed.insert(packed.end(), packedSecondChannel.begin(), packedSecondChannel.end());

    std::vector<Sample> out(2 * channels[0].size());
    std::span<const uint8_t> remainingData = packed; // the data that isn't decompressed yet
    for (int channel = 0; channel < 2; ++channel)
        ASSERT_EQ(ITCompression::decompress(&remainingData, out.data() + channel, uint32_t(channels[0].size()),
                                            usesSecondDifferences, 2),
                  ZIRK_OK);
    EXPECT_TRUE(remainingData.empty());
    for (size_t i = 0; i < out.size(); ++i)
        ASSERT_EQ(out[i], channels[i % 2][i / 2]) << i;
}
} // namespace

TEST(ITCompression, ReturnsThePackedSamples)
{
    for (const bool usesSecondDifferences : {false, true})
    {
        expectRoundTrip<int8_t>(32768, usesSecondDifferences);
        expectRoundTrip<int16_t>(16384, usesSecondDifferences);
    }
}

TEST(ITCompression, RefusesImpossibleWidthsAndStopsWhereTheDataEnds)
{
    int16_t out[100];
    std::fill_n(out, 100, int16_t(-1));
    BitWriter writer;
    writer.put(5, 17);
    std::vector<uint8_t> truncatedBlock = writer.block();
    truncatedBlock[0] = 200; // the header claims more bytes than there are
    std::span<const uint8_t> packed = truncatedBlock;
    EXPECT_EQ(ITCompression::decompress(&packed, out, 100, false, 1), ZIRK_OK);
    EXPECT_EQ(out[0], 5);
    EXPECT_EQ(out[1], -1); // unchanged

    writer.put(0x10000 | 17, 17); // asks for a width of 18 bits, which doesn't exist
    const std::vector<uint8_t> invalidBlock = writer.block();
    packed = invalidBlock;
    EXPECT_EQ(ITCompression::decompress(&packed, out, 100, false, 1), ZIRK_ERR_FORMAT);
    EXPECT_EQ(ITCompression::decompress(&packed, static_cast<int8_t *>(nullptr), 1, false, 1), ZIRK_ERR_BAD_ARGUMENT);
}
