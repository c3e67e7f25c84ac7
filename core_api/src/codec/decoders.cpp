#include "codec/decoders.h"
#include "codec/codec_mpeg.h"
#include "codec/codec_qpkvorbis.h"
#include "codec/codec_raw.h"
#include "codec/codec_wav.h"
#include "codec/codec_zadpcm.h"

#include <algorithm>

constexpr uint32_t kSkippedBlock = 64; // samples

const ZIRK_CODEC_DESCRIPTION_EX *getDecoderDescription(CodecKind kind)
{
    switch (kind)
    {
    case CODEC_KIND_ADPCM:
        return CodecWav::getDescription();
    case CODEC_KIND_MPEG:
        return CodecMPEG::getDescription();
    case CODEC_KIND_VORBIS:
        return CodecVorbis::getDescription();
    case CODEC_KIND_ZADPCM:
        return CodecZADPCM::getDescription();
    default:
        return CodecRaw::getDescription();
    }
}

ZIRK_RESULT prepareDecoding(Codec &codec, const ZIRK_CODEC_WAVEFORMAT &format, int *channels, int *frequency)
{
    Codec *decoding = &codec;
    uint32_t blockLength = format.pcmblocksize;
    const bool isContainer = codec.numsubsounds && codec.mDescription.mObject; // a plugin's decodes by itself
    if (isContainer)
    {
        ZIRK_TRY(Codec::create(*getDecoderDescription(codec.mDescription.mKind), codec.mSystem, &codec.mDecoder));
        decoding = codec.mDecoder;
        decoding->mWaveFormat = format;
        decoding->waveformat = &decoding->mWaveFormat;
        decoding->mType = codec.mType;
        decoding->mFile = codec.mFile;
        decoding->mFlags = codec.mFlags;
        codec.mSubSoundIndex = -1; // the first seek binds the decoder
    }
    for (int i = 0; i < codec.numsubsounds; ++i)
    {
        ZIRK_CODEC_WAVEFORMAT each;
        ZIRK_TRY(codec.getWaveFormat(i, &each));
        *channels = std::max(*channels, each.channels);
        *frequency = std::max(*frequency, each.frequency);
        blockLength = std::max(blockLength, each.pcmblocksize);
    }
    if (decoding->mDescription.getcontextinfo)
    {
        CodecContextInfo info;
        ZIRK_TRY(decoding->mDescription.getcontextinfo(decoding, *channels, &info));
        ZIRK_TRY(decoding->allocateContext(info.size));
    }
    constexpr ZIRK_TIMEUNIT kExact = ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_PCMBYTES;
    const ZIRK_TIMEUNIT units = decoding->mDescription.timeunits;
    if (blockLength < 2 && units & ZIRK_TIMEUNIT_MS && !(units & kExact))
        blockLength = kSkippedBlock; // a seek reads on from the last ms before its target
    if (blockLength >= 2 && !decoding->isStaged())
        ZIRK_TRY(decoding->allocateStaging(blockLength, *channels, format.format));
    return isContainer ? ZIRK_OK : codec.bind(&codec, *channels, *frequency, 0);
}
