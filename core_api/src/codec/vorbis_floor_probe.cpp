#include "codec/vorbis_floor_probe.h"
#include "codec/vorbis_setup.h"

#include <cstring>

// Types of header packets: the first and the last one.
constexpr uint8_t kIdentification = 1;
constexpr uint8_t kSetup = 5;

VorbisFloorProbe::VorbisFloorProbe()
{
    ogg_sync_init(&mSync);
    ogg_stream_init(&mStream, 0);
}

VorbisFloorProbe::~VorbisFloorProbe()
{
    ogg_stream_clear(&mStream);
    ogg_sync_clear(&mSync);
}

void VorbisFloorProbe::feed(const void *bytes, size_t size)
{
    char *const buffer = mIsDone || !size ? nullptr : ogg_sync_buffer(&mSync, long(size));
    if (!buffer)
        return;
    std::memcpy(buffer, bytes, size);
    ogg_sync_wrote(&mSync, long(size));

    ogg_page page;
    for (int pageResult; !mIsDone && (pageResult = ogg_sync_pageout(&mSync, &page)) != 0;)
    {
        if (pageResult < 0)
            continue; // ogg_sync_pageout() has skipped bytes that belong to no page
        if (ogg_page_bos(&page) && !mIsVorbis)
            ogg_stream_reset_serialno(&mStream, ogg_page_serialno(&page));
        ogg_stream_pagein(&mStream, &page); // ignores pages of other streams
        ogg_packet packet;
        while (!mIsDone && ogg_stream_packetout(&mStream, &packet) == 1)
            checkPacket(packet);
    }
}

// Skips a codebook in the setup header. Returns false if the codebook is damaged.
static bool skipCodebook(oggpack_buffer &bits)
{
    if (oggpack_read(&bits, 24) != kVorbisCodebookSync)
        return false;
    const long dimensions = oggpack_read(&bits, 16), entries = oggpack_read(&bits, 24);
    if (dimensions < 1 || entries < 1 || vorbisBitWidth(uint32_t(dimensions)) + vorbisBitWidth(uint32_t(entries)) > 24)
        return false;
    const bool isOrdered = oggpack_read(&bits, 1);
    const bool isSparse = !isOrdered && oggpack_read(&bits, 1);
    if (isOrdered)
        oggpack_read(&bits, 5);
    for (long i = 0; i < entries;)
    {
        long count = 1;
        if (isOrdered)
            count = oggpack_read(&bits, int(vorbisBitWidth(uint32_t(entries - i))));
        else if (!isSparse || oggpack_read(&bits, 1))
            count = oggpack_read(&bits, 5) < 0 ? -1 : 1;
        if (count < 0)
            return false; // the packet has ended
        i += count;
    }

    const long lookupType = oggpack_read(&bits, 4);
    if (lookupType == 0)
        return true;
    oggpack_read(&bits, 32);
    oggpack_read(&bits, 32);
    const long valueBits = oggpack_read(&bits, 4) + 1;
    oggpack_read(&bits, 1);
    const long values =
        lookupType == 1 ? vorbisValuesPerDimension(uint32_t(entries), uint32_t(dimensions)) : entries * dimensions;
    for (long i = 0; i < values; ++i)
        if (oggpack_read(&bits, int(valueBits)) < 0)
            return false;
    return true;
}

// Returns whether the first floor in the setup header has type 0. The other floors have the same type, because no
// encoder mixes the two types. Skips the codebooks and time transforms, which are stored before the floors.
static bool usesFloor0(const ogg_packet &setup)
{
    oggpack_buffer bits;
    oggpack_readinit(&bits, setup.packet + kVorbisPrefixBytes, int(setup.bytes - kVorbisPrefixBytes));
    for (long codebooks = oggpack_read(&bits, 8) + 1; codebooks > 0; --codebooks)
        if (!skipCodebook(bits))
            return false;
    for (long transforms = oggpack_read(&bits, 6) + 1; transforms > 0; --transforms)
        oggpack_read(&bits, 16);
    oggpack_read(&bits, 6); // the number of floors
    return oggpack_read(&bits, 16) == 0;
}

void VorbisFloorProbe::checkPacket(const ogg_packet &packet)
{
    if (packet.bytes <= kVorbisPrefixBytes || std::memcmp(packet.packet + 1, "vorbis", 6))
        return;
    mIsVorbis = mIsVorbis || packet.packet[0] == kIdentification;
    mIsDone = packet.packet[0] == kSetup;
    mIsFloor0 = mIsDone && usesFloor0(packet);
}
