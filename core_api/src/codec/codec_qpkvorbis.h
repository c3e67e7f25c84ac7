// Vorbis in sample banks: a sequence of packets, each after its length (u16). A Vorbis stream would begin with three
// header packets; here a sound only names its setup by a hash, and the setups themselves are built in
// (PackedCodecSetup).
//
//     codec data of a sound: u32 hash, u32 unused, then for each whole second after the first one
//                            u32 position B in samples, u32 offset of a packet; decoding from there gives samples from
//                            B on
#pragma once
#include "codec/codec.h"
#include "codec/vorbis_decoder.h"

class CodecVorbis final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *) { return ZIRK_ERR_FORMAT; }
    ZIRK_RESULT readInternal(void *buffer, unsigned int frames, unsigned int *framesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info);
    ZIRK_RESULT bindInternal(int channels, int frequency, int subsound, void *memory, Codec *container);

    // A bank adds the setup of each of its sounds when it is opened, and releases them when it is closed. Setups are
    // counted and shared by all systems. ZIRK_ERR_FILE_VERSION when the setup is not built in.
    static ZIRK_RESULT addCodecSetup(int channels, int frequency, uint32_t hash);
    static ZIRK_RESULT releaseCodecSetup(uint32_t hash);

private:
    struct SeekEntry
    {
        uint32_t position; // samples
        uint32_t offset;   // bytes, from the sound's first packet
    };

    ZIRK_RESULT readPacket();
    ZIRK_RESULT seekToPacket(uint32_t position, uint32_t *reached);

    VorbisDecoder mVorbis = {};
    const VorbisSetup *mSetup = nullptr; // kept alive by the bank, see addCodecSetup()
    uint32_t mFrequency = 0;
    const uint8_t *mSeekTable = nullptr; // records of the type SeekEntry, at any alignment
    uint32_t mNumSeekEntries = 0;
};
