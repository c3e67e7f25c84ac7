// Ogg Vorbis files, also inside a WAV file. libvorbisfile decodes them. A file can be a chain of several streams,
// called links. The sound has the sample rate and the number of channels of the first link. Later links are converted
// to them.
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

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT closeInternal();
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT soundCreateInternal(int subsound, ZIRK_SOUND *sound);

private:
    struct Callbacks; // the callbacks of libvorbisfile

    ZIRK_RESULT findDataInWave();
    ZIRK_RESULT openStream();
    bool canDecode();
    ZIRK_RESULT findLength();
    ZIRK_RESULT addComments(bool isOpening);
    // Decodes up to `samples` frames of the present link. `decoded` gets their number, and `linkSamples` an array of
    // samples for each channel of the link.
    ZIRK_RESULT decodeLink(uint32_t samples, uint32_t *decoded, float ***linkSamples);
    // Converts a number of frames from the sample rate of a link to the rate of the sound, which is the rate of the
    // first link.
    uint64_t toSoundRate(int link, uint64_t frames);
    // Seeks to a frame of the sound. Returns 0, or an error of libvorbisfile.
    int seekToFrame(uint64_t position);

    RiffWave mWave;           // the chunks of a RIFF/WAVE file; empty if the Ogg pages are not inside one
    RateConverter mConverter; // converts links whose sample rate differs from that of the sound
    OggVorbis_File mVorbis = {};
    uint32_t mOggStart = 0; // position in the file where the Ogg pages begin
    uint32_t mOggEnd = 0;   // position where the Ogg pages end; kUnknownLength for an endless stream
    // Detects an old format that can't be decoded. Only set while the headers are read.
    VorbisFloorProbe *mFloorProbe = nullptr;
    bool mIsBroken = false; // an unseekable stream has reached a link that can't be decoded
};
