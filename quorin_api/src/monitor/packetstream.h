// Builds the payload of a packet: everything after its header. Numbers are little-endian, without padding between them.
// clear() keeps the memory for the next payload.
#pragma once
#include "profile/profile_client.h"

class PacketStream
{
public:
    template <class... T> void put(const T &...values) { (putBytes(&values, sizeof values), ...); }
    void putBytes(const void *data, uint32_t size);
    void append(const PacketStream &other)
    {
        putBytes(other.mBytes.get(), other.mSize);
        mHasAllBytes = mHasAllBytes && other.mHasAllBytes;
    }
    // Writes a number below 2^31 in two bytes if it is below 2^15, otherwise in four. Bank files use the same format.
    void putCompact(uint32_t value) { putTwoOrFourBytes(value, value < 0x8000); }
    // The same for a signed number: two bytes from -0x4000 to 0x3FFF, otherwise four.
    void putCompactSigned(int32_t value) { putTwoOrFourBytes(uint32_t(value), value >= -0x4000 && value < 0x4000); }
    // Writes seven bits in each byte, the lowest bits first. The top bit of a byte means that more bytes follow.
    void putVarint(uint32_t value);
    // Writes a count or an index. UINT32_MAX means "none". The value is stored plus 1, so that "none" takes one byte.
    void putCount(uint32_t value) { putVarint(value + 1); }

    void clear();
    uint32_t size() const { return mSize; }
    // Returns null if there was not enough memory for the payload.
    OwnedPacket toPacket(uint8_t type, uint8_t subtype, uint8_t version) const;

private:
    void putTwoOrFourBytes(uint32_t value, bool isShort);

    OwnedArray<uint8_t> mBytes;
    uint32_t mSize = 0;
    uint32_t mCapacity = 0;
    bool mHasAllBytes = true; // false if there was no memory for some bytes
};

// An array of records. appendTo() writes the number of records, then the records.
struct PacketArray
{
    PacketStream records;
    uint32_t count = 0;

    void clear()
    {
        records.clear();
        count = 0;
    }
    void appendTo(PacketStream &stream) const
    {
        stream.put(count);
        stream.append(records);
    }
};
