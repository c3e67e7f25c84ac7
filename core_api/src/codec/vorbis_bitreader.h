// Reads the bits of a Vorbis packet, the lowest bit of each byte first. Bits beyond the end of the packet are read as
// 0. After such a read, isPastEnd() is true.
#pragma once
#include <cstdint>
#include <cstring>

class VorbisBitReader
{
public:
    VorbisBitReader(const void *data, uint32_t bytes) : mData(static_cast<const uint8_t *>(data)), mBytes(bytes) {}

    // Returns the next 32 bits, but does not skip them.
    uint32_t peek() const
    {
        const uint32_t byte = mPosition >> 3;
        uint64_t word = 0;
        if (byte + 8 <= mBytes) [[likely]]
            std::memcpy(&word, mData + byte, 8);
        else if (byte < mBytes)
            std::memcpy(&word, mData + byte, mBytes - byte);
        return uint32_t(word >> (mPosition & 7));
    }
    void skip(uint32_t bits) { mPosition += bits; }
    // Reads a number of at most 32 bits.
    uint32_t read(uint32_t bits)
    {
        const uint32_t value = uint32_t(peek() & ((uint64_t(1) << bits) - 1));
        skip(bits);
        return value;
    }
    bool isPastEnd() const { return mPosition > uint64_t(mBytes) * 8; }

private:
    const uint8_t *mData;
    uint32_t mBytes;
    uint32_t mPosition = 0; // bits
};
