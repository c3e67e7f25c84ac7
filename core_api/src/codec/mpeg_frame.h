// Reads the header of an MPEG audio frame, and the bits after the header. The header has 32 bits. Its fields, with
// their numbers of bits:
//
//     sync (11), version (2), layer (2), no CRC (1), bit rate (4), sampling rate (2), padding (1), private (1),
//     mode (2), mode extension (2), copyright (1), original (1), emphasis (2)
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>

// The fields of a frame's header. The body of a frame is everything after its header.
struct MPEGHeader
{
    static constexpr uint32_t kBytes = 4; // size of a header
    static constexpr uint32_t kMinBodyBytes = 16;
    static constexpr uint32_t kMaxBodyBytes = 1792;
    enum Mode : uint8_t
    {
        STEREO,
        JOINT_STEREO, // the two channels share a part of their data: see `modeExtension`
        DUAL,         // two independent mono signals, for example two languages
        MONO
    };

    // Reads the fields from 4 bytes. Returns false if the bytes are no frame header, or if the frame has layer I or
    // free format, which the decoder doesn't support. The standard forbids some combinations of bit rate and channels
    // in layer II. They are only accepted if `isBankData` is true, because sample banks contain them.
    bool read(const uint8_t *bytes, bool isBankData);

    bool isLowSampleRate() const { return rateIndex > 2; } // MPEG-2 and 2.5
    // The number of samples that the frame has for each channel.
    uint32_t samples() const { return layer == 3 && isLowSampleRate() ? 576 : 1152; }
    uint32_t frameBytes() const { return kBytes + bodyBytes; }
    // In layer III, the body begins with the CRC and the side information, which describes the coded samples. The coded
    // samples follow: they are called the main data. Returns how many bytes are before the main data.
    uint32_t sideBytes() const
    {
        const uint32_t side = isLowSampleRate() ? (channels == 1 ? 9 : 17) : (channels == 1 ? 17 : 32);
        return std::min(side + (hasCRC ? 2 : 0), bodyBytes);
    }
    // Returns how many bytes `count` successive frames have together at this bit rate. A single frame can be one byte
    // longer, because each frame has a whole number of bytes.
    uint64_t bytesOfFrames(uint64_t count) const
    {
        return count * uint32_t(kbps) * (samples() * 125) / uint32_t(frequency);
    }

    uint8_t layer = 0;     // 2 or 3
    uint8_t rateIndex = 0; // 0 to 8: 44100, 48000, 32000 Hz, their halves and their quarters
    uint8_t channels = 0;
    Mode mode = STEREO;
    // For joint stereo. In layer II, selects the first subband that both channels share. In layer III, bit 0 means
    // intensity stereo, and bit 1 means mid/side stereo.
    uint8_t modeExtension = 0;
    bool hasCRC = false;
    int kbps = 0;      // bit rate
    int frequency = 0; // sampling rate in Hz
    uint32_t bodyBytes = 0;
};

// Reads bits, the highest bit of each byte first. After the data, kSlack more bytes must be readable, because the
// reader always loads several bytes together.
class BitReader
{
public:
    static constexpr uint32_t kSlack = 16;

    BitReader(const uint8_t *data, uint32_t bytes) : mData(data), mEnd(bytes * 8) {}

    // Returns at least the next 57 bits. The first of them is the highest bit of the result. Bits after the end of the
    // data have no defined value.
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
    uint32_t end() const { return mEnd; }           // in bits
    const uint8_t *data() const { return mData; }

private:
    const uint8_t *mData;
    uint32_t mEnd;          // in bits
    uint32_t mPosition = 0; // in bits; can be after the end
};

// Reads the Huffman codes of layer III. It is faster than a BitReader, because it loads the bits of several codes
// together. The caller must not read a code that begins after the end of the data.
class CodeReader
{
public:
    // Begins at the position of `from`.
    explicit CodeReader(const BitReader &from) : mData(from.data()), mNext(mData + from.position() / 8)
    {
        refill();
        skip(from.position() % 8);
    }
    // Loads more bits, so that at least the next 56 bits are in mWord.
    void refill()
    {
        uint64_t word;
        std::memcpy(&word, mNext, sizeof(word));
        mWord |= __builtin_bswap64(word) >> mCount;
        mNext += (63 - mCount) / 8;
        mCount |= 56;
    }
    // Returns the next bits. The first of them is the highest bit of the result.
    uint64_t peek() const { return mWord; }
    void skip(uint32_t count)
    {
        mWord <<= count;
        mCount -= count;
    }
    uint32_t position() const { return uint32_t(mNext - mData) * 8 - mCount; } // in bits

private:
    const uint8_t *mData;
    const uint8_t *mNext; // the first byte whose bits mCount doesn't count
    uint64_t mWord = 0;
    // How many bits of mWord count as loaded. The bits after these can already contain a part of the byte at mNext.
    // refill() then writes the same bits there again, so this does no harm.
    uint32_t mCount = 0;
};
