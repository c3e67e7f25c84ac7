// Finds out whether an Ogg Vorbis file uses "floor 0", the old form of the spectral envelope, which only the first
// encoders wrote. To do so, the probe reads the same header pages as libvorbisfile.
#pragma once
#include <cstddef>
#include <ogg/ogg.h>

class VorbisFloorProbe
{
public:
    VorbisFloorProbe();
    ~VorbisFloorProbe();
    VorbisFloorProbe(const VorbisFloorProbe &) = delete;
    VorbisFloorProbe &operator=(const VorbisFloorProbe &) = delete;

    // Adds the next bytes of the file, from its start on. Ignores all bytes after the header packets.
    void feed(const void *bytes, size_t size);
    // False as long as the header packets are not complete.
    bool isFloor0() const { return mIsFloor0; }

private:
    void checkPacket(const ogg_packet &packet);

    ogg_sync_state mSync;
    ogg_stream_state mStream;
    bool mIsVorbis = false; // the first Vorbis header was found: mStream now reads its stream
    bool mIsDone = false;   // the last header, which describes the floors, was read
    bool mIsFloor0 = false;
};
