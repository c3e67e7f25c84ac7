// Vorbis as sample banks store it: a sequence of packets, each with its length (u16) before it. The header packets of a
// normal Vorbis stream are missing. Instead, each sound has the hash of a codec setup, and the setups are built into
// the engine (PackedCodecSetup).
//
//     codec data of a sound: u32 hash, u32 unused, then the seek table, with an entry for each whole second except 0:
//                            u32 position in samples, u32 offset of a packet. A decoder that starts at this packet
//                            returns the samples from this position on
#pragma once
#include "codec/codec.h"
#include "codec/vorbis_decoder.h"

class CodecVorbis final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION_EX.
    ZIRK_RESULT openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *) { return ZIRK_ERR_FORMAT; }
    ZIRK_RESULT readInternal(void *buffer, unsigned int frames, unsigned int *framesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info);
    ZIRK_RESULT bindInternal(int channels, int frequency, int subsound, void *memory, Codec *source);

    // When a bank is opened, it calls addCodecSetup() for each of its sounds, and when it is closed,
    // releaseCodecSetup(). All sounds with the same hash share one setup, even if they belong to different System
    // objects. The last release frees the setup. addCodecSetup() returns ZIRK_ERR_FILE_VERSION when the engine has no
    // setup with this hash.
    static ZIRK_RESULT addCodecSetup(int channels, int frequency, uint32_t hash);
    static ZIRK_RESULT releaseCodecSetup(uint32_t hash);

private:
    // An entry of the seek table: see the top of this file.
    struct SeekEntry
    {
        uint32_t position; // samples
        uint32_t offset;   // bytes, from the sound's first packet
    };

    // Reads the next packet and decodes it.
    ZIRK_RESULT readPacket();
    ZIRK_RESULT seekToPacket(uint32_t position, uint32_t *firstSample);

    VorbisDecoder mVorbis = {};
    const VorbisSetup *mSetup = nullptr; // not freed before the bank is closed: see addCodecSetup()
    uint32_t mFrequency = 0;             // Hz
    const uint8_t *mSeekTable = nullptr; // records of the type SeekEntry, possibly not aligned
    uint32_t mNumSeekEntries = 0;
};
