// Random layer III frames, for features that no available encoder uses: intensity stereo, mixed blocks, every Huffman
// table. Any bits are valid Huffman codes, so the main data are random bits up to some point. From there on each bit is
// a 1, the code for four lines of 0.
#pragma once
#include <random>
#include <string>

class RandomFrames
{
public:
    struct Kind
    {
        int version;       // as in the header; 3: MPEG-1, 2: MPEG-2, 0: MPEG-2.5
        int rate;          // as in the header
        int modeExtension; // 1: intensity, 2: mid/side; -1: a mono frame
        int blockType;
        bool hasMixedBlocks;
    };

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
        const size_t frameBytes = size_t(isLowRate ? 72000 * 160 : 144000 * 320) / size_t(sampleRate);
        mBits.clear();
        putBits(0x7FF, 11);
        putBits(uint32_t(mKind.version), 2);
        putBits(1, 2);  // layer III
        putBits(1, 1);  // no CRC
        putBits(14, 4); // the highest bit rate
        putBits(uint32_t(mKind.rate), 2);
        putBits(0, 2);
        putBits(channels == 1 ? 3 : 1, 2); // mono or joint stereo
        putBits(channels == 1 ? 0 : uint32_t(mKind.modeExtension), 2);
        putBits(0, 4);

        putBits(0, isLowRate ? 8 : 9); // the main data begin in this frame
        putBits(0, isLowRate ? channels : channels == 1 ? 5 : 3);
        for (int i = 0; i < channels && !isLowRate; ++i)
            putBits(mKind.blockType == 2 ? 0 : randomBelow(16), 4);
        const size_t sideInfoBytes = isLowRate ? (channels == 1 ? 9 : 17) : (channels == 1 ? 17 : 32);
        const int granuleBits = std::min(4095, int(8 * (frameBytes - 4 - sideInfoBytes)) / (channels * granules));
        std::string mainData;
        for (int i = 0; i < granules * channels; ++i)
        {
            // Intensity stereo works above the highest line of the right channel, so the right channel gets only a few
            // lines.
            const bool hasFewValues = i % channels == 1 && mKind.modeExtension & 1;
            const int pairs = int(randomBelow(hasFewValues ? 12 : uint32_t(granuleBits - 260) / 47));
            putGranule(granuleBits, pairs, isLowRate);
            int randomBits = 260 + 47 * pairs;
            if (!hasFewValues)
                randomBits += int(randomBelow(uint32_t(granuleBits - randomBits)));
            // A 1 is the code for four lines of 0. If the pairs need fewer granuleBits than planned, the remaining
            // randomBelow granuleBits would be decoded as lines, too.
            for (int bit = 0; bit < granuleBits; ++bit)
                mainData += bit < randomBits && !(hasFewValues && bit > 260) ? char('0' + randomBelow(2)) : '1';
        }
        mBits += mainData;
        mBits.resize(8 * frameBytes, '0');
        for (size_t i = 0; i < mBits.size(); i += 8)
            mBytes += char(std::stoi(mBits.substr(i, 8), nullptr, 2));
    }

    void putGranule(int granuleBits, int pairs, bool isLowRate)
    {
        // Tables with at most three extra granuleBits for large values.
        constexpr uint32_t kTables[] = {1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15, 16, 17, 18, 24, 0};
        const auto putTables = [&](int count)
        {
            for (int i = 0; i < count; ++i)
                putBits(kTables[randomBelow(std::size(kTables))], 5);
        };
        putBits(uint32_t(granuleBits), 12);
        putBits(uint32_t(pairs), 9);
        putBits(172 + randomBelow(12), 8); // the gain
        // The lengths of the scale factors. For intensity stereo the positions have at most three bits.
        putBits(randomBelow(isLowRate ? 512 : mKind.modeExtension & 1 ? 14 : 16), isLowRate ? 9 : 4);
        putBits(mKind.blockType || mKind.hasMixedBlocks, 1);
        if (mKind.blockType || mKind.hasMixedBlocks)
        {
            putBits(uint32_t(mKind.blockType), 2);
            putBits(mKind.hasMixedBlocks, 1);
            putTables(2);
            for (int i = 0; i < 3; ++i)
                putBits(randomBelow(2), 3);
        }
        else
        {
            putTables(3);
            putBits(randomBelow(16), 4);
            putBits(randomBelow(8), 3);
        }
        if (!isLowRate)
            putBits(randomBelow(2), 1);
        putBits(0, 1); // small steps of the scale factors
        putBits(0, 1); // the first of the two tables for groups of four values
    }

    const Kind mKind;
    std::mt19937 mRandom;
    std::string mBits;
    std::string mBytes;
};
