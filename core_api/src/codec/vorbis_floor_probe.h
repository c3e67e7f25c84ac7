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

    // Adds the next bytes of the file. Call this until the headers were read.
    void feed(const void *bytes, size_t size);
    bool isFloor0() const { return mIsFloor0; }

private:
    void checkPacket(const ogg_packet &packet);

    ogg_sync_state mSync;
    ogg_stream_state mStream;
    bool mIsVorbis = false;
    bool mIsDone = false;
    bool mIsFloor0 = false;
};
