// Ogg Vorbis files, also inside a WAV file. libvorbisfile decodes them. A file can be a chain of several streams,
// called links, with different sample rates.
#pragma once
#include "codec/codec.h"
#include "codec/rate_converter.h"
#include "codec/riff_wave.h"

#define OV_EXCLUDE_STATIC_CALLBACKS
#include <vorbis/vorbisfile.h>

class VorbisFloorProbe;

class CodecOggVorbis final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT closeInternal();
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT soundCreateInternal(int subsound, ZIRK_SOUND *sound);

private:
    struct Callbacks; // the callbacks of libvorbisfile

    ZIRK_RESULT openWrapper();
    ZIRK_RESULT openStream();
    bool canDecode();
    ZIRK_RESULT findLength();
    ZIRK_RESULT addComments(bool opening);
    ZIRK_RESULT decode(uint32_t samples, uint32_t *decoded, float ***in);
    // Converts a number of frames of a link to the sample rate of the sound, which is that of the first link.
    uint64_t atSoundRate(int link, uint64_t frames);
    int seekToSample(uint64_t position);

    RiffWave mWave;
    RateConverter mConverter; // for links whose sample rate differs from that of the sound
    OggVorbis_File mVorbis = {};
    uint32_t mStart = 0;                // where the Ogg pages begin in the file
    uint32_t mEnd = 0;                  // where they end; kUnknownLength for an endless stream
    VorbisFloorProbe *mProbe = nullptr; // only set while the headers are read
    bool mIsBroken = false;             // an unseekable stream has reached a link that can't be decoded
};
