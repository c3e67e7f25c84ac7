#include "music/it_compression.h"

#include "codec/bytes.h"
#include "runtime/debug.h"

#include <algorithm>

namespace
{
// Reads single bits of a block, from the lowest bit of each byte to the highest. Bits after the end of the block are 0.
class BitReader
{
public:
    explicit BitReader(std::span<const uint8_t> bytes) : mBytes(bytes) {}

    uint32_t get(int bitCount)
    {
        while (mBitCount < bitCount)
        {
            mBits |= uint32_t(mNextByte < mBytes.size() ? mBytes[mNextByte] : 0) << mBitCount;
            mNextByte++;
            mBitCount += 8;
        }
        const uint32_t bits = mBits & ((1u << bitCount) - 1);
        mBits >>= bitCount;
        mBitCount -= bitCount;
        return bits;
    }
    bool isPastEnd() const { return mNextByte > mBytes.size(); }

private:
    std::span<const uint8_t> mBytes;
    size_t mNextByte = 0;
    uint32_t mBits = 0; // bits that were read from the block, but not returned yet
    int mBitCount = 0;  // number of bits in mBits
};

// kBlockFrames: the number of frames in a full block. kNewWidthBits: the number of bits in which a new width is stored.
template <class Sample> struct Coding;
template <> struct Coding<int8_t>
{
    static constexpr uint32_t kBlockFrames = 32768;
    static constexpr int kNewWidthBits = 3;
};
template <> struct Coding<int16_t>
{
    static constexpr uint32_t kBlockFrames = 16384;
    static constexpr int kNewWidthBits = 4;
};
} // namespace

// Returns the data of the next block. A block begins with the size of this data (2 bytes).
static std::span<const uint8_t> readCompressedBlock(std::span<const uint8_t> *packed)
{
    if (packed->size() < sizeof(uint16_t))
        return *packed = {};
    const size_t sizeInFile = load<uint16_t>(packed->data());
    const std::span<const uint8_t> afterSize = packed->subspan(sizeof(uint16_t));
    const std::span<const uint8_t> block = afterSize.first(std::min(sizeInFile, afterSize.size()));
    *packed = afterSize.subspan(block.size());
    return block;
}

// Decodes a block. Each code is either a difference, or sets the width (the number of bits) of the following codes. The
// current width decides which codes set a new one. With `isDoubleDelta`, a code is a difference between two successive
// differences.
//
//     1 to 6 bits                      a single code, followed by the new width
//     7 bits to the bits of a sample   a range of codes
//     one bit more than a sample       all codes whose highest bit is set
template <class Sample>
static ZIRK_RESULT decodeBlock(std::span<const uint8_t> block, Sample *out, uint32_t frames, bool isDoubleDelta,
                               int stride)
{
    constexpr int kSampleBits = 8 * sizeof(Sample), kFullWidth = kSampleBits + 1, kMinRangeWidth = 7;
    constexpr uint32_t kWidthCodes = kSampleBits; // the size of the range of values that sets the width
    BitReader bits(block);
    int width = kFullWidth;
    Sample deltaSum = 0, doubleDeltaSum = 0;
    while (frames)
    {
        const uint32_t code = bits.get(width);
        if (bits.isPastEnd())
            return ZIRK_OK;

        int newWidth = 0; // 0: the code is a difference
        if (width == kFullWidth)
        {
            if (code >> kSampleBits)
            {
                width = uint8_t(code + 1);
                ZIRK_REQUIRE(width <= kFullWidth, ZIRK_ERR_FORMAT);
                continue;
            }
        }
        else if (width >= kMinRangeWidth)
        {
            const uint32_t lastBeforeRange = (((1u << kSampleBits) - 1) >> (kFullWidth - width)) - kWidthCodes / 2;
            if (code > lastBeforeRange && code <= lastBeforeRange + kWidthCodes)
                newWidth = int(code - lastBeforeRange);
        }
        else if (width && code == 1u << (width - 1))
            newWidth = int(bits.get(Coding<Sample>::kNewWidthBits)) + 1;
        if (newWidth)
        {
            width = newWidth < width ? newWidth : newWidth + 1; // the file numbers all widths except the current one
            continue;
        }

        const int unusedBits = 32 - std::min(width, kSampleBits);
        const int difference = width ? int(code << unusedBits) >> unusedBits : 0;
        deltaSum = Sample(deltaSum + difference);
        doubleDeltaSum = Sample(doubleDeltaSum + deltaSum);
        *out = isDoubleDelta ? doubleDeltaSum : deltaSum;
        out += stride;
        frames--;
    }
    return ZIRK_OK;
}

// Implements decompress() for both sizes of samples.
template <class Sample>
static ZIRK_RESULT decodeBlocks(std::span<const uint8_t> *packed, Sample *out, uint32_t frames, bool isDoubleDelta,
                                int stride)
{
    ZIRK_REQUIRE(packed && out, ZIRK_ERR_BAD_ARGUMENT);
    while (frames && !packed->empty())
    {
        const uint32_t blockFrames = std::min(frames, Coding<Sample>::kBlockFrames);
        ZIRK_REQUIRE(decodeBlock(readCompressedBlock(packed), out, blockFrames, isDoubleDelta, stride) == ZIRK_OK,
                     ZIRK_ERR_FORMAT);
        out += size_t(blockFrames) * stride;
        frames -= blockFrames;
    }
    return ZIRK_OK;
}

ZIRK_RESULT ITCompression::decompress(std::span<const uint8_t> *packed, int8_t *out, uint32_t frames,
                                      bool isDoubleDelta, int stride)
{
    return decodeBlocks(packed, out, frames, isDoubleDelta, stride);
}

ZIRK_RESULT ITCompression::decompress(std::span<const uint8_t> *packed, int16_t *out, uint32_t frames,
                                      bool isDoubleDelta, int stride)
{
    return decodeBlocks(packed, out, frames, isDoubleDelta, stride);
}
