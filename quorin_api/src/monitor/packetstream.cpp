// Builds the content of a packet for tools.
#include "monitor/packetstream.h"

#include <algorithm>
#include <cstring>

void PacketStream::putBytes(const void *data, uint32_t size)
{
    if (size > mCapacity - mSize)
    {
        const uint32_t capacity = std::max(mCapacity + mCapacity / 2, mSize + size + 256);
        void *const grown = MemPool::global().realloc(mBytes.get(), capacity);
        if (!grown)
        {
            mHasAllBytes = false;
            return;
        }
        static_cast<void>(mBytes.release());
        mBytes.reset(static_cast<uint8_t *>(grown));
        mCapacity = capacity;
    }
    if (size)
        memcpy(mBytes.get() + mSize, data, size);
    mSize += size;
}

// Writes a number as one word of 16 bits if `isShort` is set, otherwise as two. The top bit of the first word means
// that a second one follows.
void PacketStream::putTwoOrFourBytes(uint32_t value, bool isShort)
{
    if (isShort)
        put(uint16_t(value & 0x7FFF));
    else
        put(uint16_t(value | 0x8000), uint16_t(value >> 15));
}

void PacketStream::putVarint(uint32_t value)
{
    for (; value >= 0x80; value >>= 7)
        put(uint8_t(value | 0x80));
    put(uint8_t(value));
}

void PacketStream::clear()
{
    mSize = 0;
    mHasAllBytes = true;
}

OwnedPacket PacketStream::toPacket(uint8_t type, uint8_t subtype, uint8_t version) const
{
    const uint32_t packetSize = uint32_t(sizeof(ProfilePacketHeader)) + mSize;
    OwnedPacket packet = mHasAllBytes ? allocatePacket(packetSize) : nullptr;
    if (!packet)
        return packet;
    packet->mPacket = {.size = packetSize, .type = type, .subtype = subtype, .version = version};
    if (mSize)
        memcpy(&packet->mPacket + 1, mBytes.get(), mSize);
    return packet;
}
