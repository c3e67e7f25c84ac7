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
            frames.add();
        return frames.mBytes;
    }

private:
    RandomFrames(const Kind &kind, uint32_t seed) : mKind(kind), mRandom(seed) {}

    uint32_t random(uint32_t count) { return mRandom() % count; }
    void put(uint32_t value, int count)
    {
        while (count-- > 0)
            mBits += char('0' + (value >> count & 1));
    }

    void add()
    {
        const bool isLowRate = mKind.version != 3;
        const int channels = mKind.modeExtension < 0 ? 1 : 2;
        const int granules = isLowRate ? 1 : 2;
        const int kHz[4][3] = {{11025, 12000, 8000}, {}, {22050, 24000, 16000}, {44100, 48000, 32000}};
        const int frequency = kHz[mKind.version][mKind.rate];
        const size_t frameBytes = size_t(isLowRate ? 72000 * 160 : 144000 * 320) / size_t(frequency);
        mBits.clear();
        put(0x7FF, 11);
        put(uint32_t(mKind.version), 2);
        put(1, 2);  // layer III
        put(1, 1);  // no CRC
        put(14, 4); // the highest bit rate
        put(uint32_t(mKind.rate), 2);
        put(0, 2);
        put(channels == 1 ? 3 : 1, 2); // mono or joint stereo
        put(channels == 1 ? 0 : uint32_t(mKind.modeExtension), 2);
        put(0, 4);

        put(0, isLowRate ? 8 : 9); // the main data begin in this frame
        put(0, isLowRate ? channels : channels == 1 ? 5 : 3);
        for (int i = 0; i < channels && !isLowRate; ++i)
            put(mKind.blockType == 2 ? 0 : random(16), 4);
        const size_t sideBytes = isLowRate ? (channels == 1 ? 9 : 17) : (channels == 1 ? 17 : 32);
        const int bits = std::min(4095, int(8 * (frameBytes - 4 - sideBytes)) / (channels * granules));
        std::string mainData;
        for (int i = 0; i < granules * channels; ++i)
        {
            // Intensity stereo works above the highest line of the right channel, so the right channel gets only a few
            // lines.
            const bool hasFewLines = i % channels == 1 && mKind.modeExtension & 1;
            const int pairs = int(random(hasFewLines ? 12 : uint32_t(bits - 260) / 47));
            putGranule(bits, pairs, isLowRate);
            int randomBits = 260 + 47 * pairs;
            if (!hasFewLines)
                randomBits += int(random(uint32_t(bits - randomBits)));
            // A 1 is the code for four lines of 0. If the pairs need fewer bits than planned, the remaining random bits
            // would be decoded as lines, too.
            for (int bit = 0; bit < bits; ++bit)
                mainData += bit < randomBits && !(hasFewLines && bit > 260) ? char('0' + random(2)) : '1';
        }
        mBits += mainData;
        mBits.resize(8 * frameBytes, '0');
        for (size_t i = 0; i < mBits.size(); i += 8)
            mBytes += char(std::stoi(mBits.substr(i, 8), nullptr, 2));
    }

    void putGranule(int bits, int pairs, bool isLowRate)
    {
        // Tables with at most three extra bits for large values.
        constexpr uint32_t kTables[] = {1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15, 16, 17, 18, 24, 0};
        const auto putTables = [&](int count)
        {
            for (int i = 0; i < count; ++i)
                put(kTables[random(std::size(kTables))], 5);
        };
        put(uint32_t(bits), 12);
        put(uint32_t(pairs), 9);
        put(172 + random(12), 8); // the gain
        // The lengths of the scale factors. For intensity stereo the positions have at most three bits.
        put(random(isLowRate ? 512 : mKind.modeExtension & 1 ? 14 : 16), isLowRate ? 9 : 4);
        put(mKind.blockType || mKind.hasMixedBlocks, 1);
        if (mKind.blockType || mKind.hasMixedBlocks)
        {
            put(uint32_t(mKind.blockType), 2);
            put(mKind.hasMixedBlocks, 1);
            putTables(2);
            for (int i = 0; i < 3; ++i)
                put(random(2), 3);
        }
        else
        {
            putTables(3);
            put(random(16), 4);
            put(random(8), 3);
        }
        if (!isLowRate)
            put(random(2), 1);
        put(0, 1); // small steps of the scale factors
        put(0, 1); // the first of the two tables for groups of four values
    }

    const Kind mKind;
    std::mt19937 mRandom;
    std::string mBits;
    std::string mBytes;
};
