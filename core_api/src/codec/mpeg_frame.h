// Reads the header of an MPEG audio frame, and the bits after it.
//
//     sync 11, version 2, layer 2, no CRC 1, bit rate 4, sampling rate 2, padding 1, private 1, mode 2, mode extension
//     2, copyright 1, original 1, emphasis 2
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>

struct MPEGHeader
{
    static constexpr uint32_t kBytes = 4;
    static constexpr uint32_t kSmallestBody = 16;
    static constexpr uint32_t kLargestBody = 1792;
    enum Mode : uint8_t
    {
        STEREO,
        JOINT_STEREO,
        DUAL,
        MONO
    };

    // False when the bytes are no frame header, or one that is not supported: layer I or free format. With `bankData`,
    // layer II frames that the standard does not allow are accepted, as sample banks have them.
    bool read(const uint8_t *bytes, bool bankData);

    bool isLowRate() const { return rateIndex > 2; } // MPEG-2 and 2.5
    uint32_t samples() const { return layer == 3 && isLowRate() ? 576 : 1152; }
    uint32_t frameBytes() const { return kBytes + bodyBytes; }
    // Layer III: bytes of the CRC and the side information, which come before the main data.
    uint32_t sideBytes() const
    {
        const uint32_t side = isLowRate() ? (channels == 1 ? 9 : 17) : (channels == 1 ? 17 : 32);
        return std::min(side + (hasCRC ? 2 : 0), bodyBytes);
    }
    // Bytes that `count` frames have together at this bit rate. A single frame may be a byte longer or shorter.
    uint64_t bytesOfFrames(uint64_t count) const
    {
        return count * uint32_t(kbps) * (samples() * 125) / uint32_t(frequency);
    }

    uint8_t layer = 0;     // 2 or 3
    uint8_t rateIndex = 0; // 0 to 8: 44100, 48000, 32000 Hz, their halves and their quarters
    uint8_t channels = 0;
    Mode mode = STEREO;
    uint8_t modeExtension = 0;
    bool hasCRC = false;
    int kbps = 0;
    int frequency = 0;
    uint32_t bodyBytes = 0;
};

// Reads bits, the highest of each byte first. The data must be followed by kSlack readable bytes.
class BitReader
{
public:
    static constexpr uint32_t kSlack = 16;

    BitReader(const uint8_t *data, uint32_t bytes) : mData(data), mEnd(bytes * 8) {}

    // Returns the next bits, at least 57, starting with the highest bit of the result. Bits after the end of the data
    // are meaningless.
    uint64_t peek() const
    {
        uint64_t word;
        std::memcpy(&word, mData + std::min(mPosition, mEnd) / 8, sizeof(word));
        return __builtin_bswap64(word) << (mPosition % 8);
    }
    uint32_t get(int count) // up to 32
    {
        const uint64_t bits = peek() >> 1 >> (63 - count);
        mPosition += uint32_t(count);
        return uint32_t(bits);
    }
    void skip(int count) { mPosition += uint32_t(count); }
    void seek(uint32_t position) { mPosition = position; }
    uint32_t position() const { return mPosition; } // in bits
    uint32_t end() const { return mEnd; }
    const uint8_t *data() const { return mData; }

private:
    const uint8_t *mData;
    uint32_t mEnd;
    uint32_t mPosition = 0;
};

// A faster reader for long rows of short codes: it loads the next bits before they are needed. Don't read codes that
// begin after the end of the data.
class CodeReader
{
public:
    explicit CodeReader(const BitReader &from) : mData(from.data()), mNext(mData + from.position() / 8)
    {
        refill();
        skip(from.position() % 8);
    }
    // Loads more bits, so that mWord holds at least 56.
    void refill()
    {
        uint64_t word;
        std::memcpy(&word, mNext, sizeof(word));
        mWord |= __builtin_bswap64(word) >> mCount;
        mNext += (63 - mCount) / 8;
        mCount |= 56;
    }
    uint64_t peek() const { return mWord; }
    void skip(uint32_t count)
    {
        mWord <<= count;
        mCount -= count;
    }
    uint32_t position() const { return uint32_t(mNext - mData) * 8 - mCount; }

private:
    const uint8_t *mData;
    const uint8_t *mNext;
    uint64_t mWord = 0;
    uint32_t mCount = 0; // bits of mWord that count; the lower bits may already hold the next data
};
