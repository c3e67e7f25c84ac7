// Finds out whether an Ogg Vorbis file uses "floor 0", the old form of the spectral envelope, which only the first
// encoders wrote. For this, the codec passes the probe all bytes that libvorbisfile reads to open the file.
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
    // Returns whether the file uses floor 0. Always false before the header packets are complete.
    bool isFloor0() const { return mIsFloor0; }

private:
    void checkPacket(const ogg_packet &packet);

    ogg_sync_state mSync;
    ogg_stream_state mStream;
    bool mIsVorbis = false; // the first Vorbis header was found; from now on, mStream only reads the Vorbis stream
    bool mIsDone = false;   // the last Vorbis header was read, which describes the floors
    bool mIsFloor0 = false;
};
