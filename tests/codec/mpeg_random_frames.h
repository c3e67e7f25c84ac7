// Makes random layer III frames, for features that no available encoder uses: intensity stereo, mixed blocks, every
// Huffman table. Any bits are valid Huffman codes. So the data of a frame begin with random bits and end with bits that
// are all 1. Each of these last bits is the code for four spectral values of 0.
#pragma once
#include <random>
#include <string>

class RandomFrames
{
public:
    // What all frames of a file have in common.
    struct Kind
    {
        int version;         // as in the header; 3: MPEG-1, 2: MPEG-2, 0: MPEG-2.5
        int rate;            // index of the sample rate, as in the header
        int modeExtension;   // 1: intensity, 2: mid/side; -1: a mono frame
        int blockType;       // as in the header; 0: long, 1: start, 2: short, 3: stop
        bool hasMixedBlocks; // the lowest bands have long blocks, the others short ones
    };

    // Returns `count` frames, one after the other.
    static std::string make(const Kind &kind, int count, uint32_t seed)
    {
        RandomFrames frames(kind, seed);
        for (int i = 0; i < count; ++i)
            frames.addFrame();
        return frames.mBytes;
    }

private:
    RandomFrames(const Kind &kind, uint32_t seed) : mKind(kind), mRandom(seed) {}

    uint32_t randomBelow(uint32_t limit) { return mRandom() % limit; }
    // Adds the lowest `bitCount` bits of `value` to the current frame.
    void putBits(uint32_t value, int bitCount)
    {
        while (bitCount-- > 0)
            mBits += char('0' + (value >> bitCount & 1));
    }

    void addFrame()
    {
        const bool isLowRate = mKind.version != 3;
        const int channels = mKind.modeExtension < 0 ? 1 : 2;
        const int granules = isLowRate ? 1 : 2;
        const int kSampleRates[4][3] = {{11025, 12000, 8000}, {}, {22050, 24000, 16000}, {44100, 48000, 32000}};
        const int sampleRate = kSampleRates[mKind.version][mKind.rate];
        // The highest bit rates are 160 and 320 kbit/s.
        const size_t frameBytes = size_t(isLowRate ? 72000 * 160 : 144000 * 320) / size_t(sampleRate);
        mBits.clear();
        putBits(0x7FF, 11);
        putBits(uint32_t(mKind.version), 2);
        putBits(1, 2);  // layer III
        putBits(1, 1);  // no CRC
        putBits(14, 4); // the highest bit rate
        putBits(uint32_t(mKind.rate), 2);
        putBits(0, 2);                     // no padding, private bit
        putBits(channels == 1 ? 3 : 1, 2); // mono or joint stereo
        putBits(channels == 1 ? 0 : uint32_t(mKind.modeExtension), 2);
        putBits(0, 4); // copyright, original, emphasis

        putBits(0, isLowRate ? 8 : 9);                            // the main data begin in this frame
        putBits(0, isLowRate ? channels : channels == 1 ? 5 : 3); // private bits
        for (int i = 0; i < channels && !isLowRate; ++i)
            putBits(mKind.blockType == 2 ? 0 : randomBelow(16), 4); // scale factors that both granules share
        const size_t sideInfoBytes = isLowRate ? (channels == 1 ? 9 : 17) : (channels == 1 ? 17 : 32);
        // Bits of main data for each channel of a granule.
        const int granuleBits = std::min(4095, int(8 * (frameBytes - 4 - sideInfoBytes)) / (channels * granules));
        std::string mainData;
        for (int i = 0; i < granules * channels; ++i)
        {
            // Intensity stereo begins above the last value of the right channel that isn't 0. So the right channel gets
            // only a few values.
            const bool hasFewValues = i % channels == 1 && mKind.modeExtension & 1;
            // The scale factors need less than 260 bits, and each pair of values at most 47 bits.
            const int pairs = int(randomBelow(hasFewValues ? 12 : uint32_t(granuleBits - 260) / 47));
            putGranule(granuleBits, pairs, isLowRate);
            int randomBits = 260 + 47 * pairs;
            if (!hasFewValues)
                randomBits += int(randomBelow(uint32_t(granuleBits - randomBits)));
            // The bits after the pairs are codes for groups of four values. So random bits there would add values to
            // the right channel, which must have only a few.
            for (int bit = 0; bit < granuleBits; ++bit)
                mainData += bit < randomBits && !(hasFewValues && bit > 260) ? char('0' + randomBelow(2)) : '1';
        }
        mBits += mainData;
        mBits.resize(8 * frameBytes, '0');
        for (size_t i = 0; i < mBits.size(); i += 8)
            mBytes += char(std::stoi(mBits.substr(i, 8), nullptr, 2));
    }

    // Writes the side information of one granule of one channel. `pairs`: number of pairs of spectral values in the
    // main data.
    void putGranule(int granuleBits, int pairs, bool isLowRate)
    {
        // Huffman tables that add at most four extra bits to a large value.
        constexpr uint32_t kTables[] = {1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15, 16, 17, 18, 24, 0};
        const auto putTables = [&](int count)
        {
            for (int i = 0; i < count; ++i)
                putBits(kTables[randomBelow(std::size(kTables))], 5);
        };
        putBits(uint32_t(granuleBits), 12);
        putBits(uint32_t(pairs), 9);
        putBits(172 + randomBelow(12), 8); // the gain
        // The number of bits of the scale factors. For intensity stereo, the scale factors of the right channel are
        // positions between the speakers, with at most three bits.
        putBits(randomBelow(isLowRate ? 512 : mKind.modeExtension & 1 ? 14 : 16), isLowRate ? 9 : 4);
        putBits(mKind.blockType || mKind.hasMixedBlocks, 1);
        if (mKind.blockType || mKind.hasMixedBlocks)
        {
            putBits(uint32_t(mKind.blockType), 2);
            putBits(mKind.hasMixedBlocks, 1);
            putTables(2);
            for (int i = 0; i < 3; ++i)
                putBits(randomBelow(2), 3); // gain of each of the three short blocks
        }
        else
        {
            putTables(3);
            putBits(randomBelow(16), 4); // where the second table begins
            putBits(randomBelow(8), 3);  // where the third table begins
        }
        if (!isLowRate)
            putBits(randomBelow(2), 1); // whether the high bands are amplified
        putBits(0, 1);                  // small steps of the scale factors
        putBits(0, 1);                  // the first of the two tables for groups of four values
    }

    const Kind mKind;
    std::mt19937 mRandom;
    std::string mBits;  // of the current frame, as the characters '0' and '1'
    std::string mBytes; // of all frames
};
