// Gets the same first pages of an Ogg file as libvorbisfile, and finds out whether the Vorbis stream uses "floor 0",
// the old form of the spectral envelope. Only the first encoders wrote it.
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

    void feed(const void *bytes, size_t size);
    bool isFloor0() const { return mIsFloor0; }

private:
    void takePacket(const ogg_packet &packet);

    ogg_sync_state mSync;
    ogg_stream_state mStream;
    bool mIsVorbis = false;
    bool mIsDone = false;
    bool mIsFloor0 = false;
};
