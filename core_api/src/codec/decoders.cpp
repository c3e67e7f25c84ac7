#include "codec/decoders.h"
#include "codec/codec_mpeg.h"
#include "codec/codec_qpkvorbis.h"
#include "codec/codec_raw.h"
#include "codec/codec_wav.h"
#include "codec/codec_zadpcm.h"

#include <algorithm>

constexpr uint32_t kSkippedBlock = 64; // frames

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

ZIRK_RESULT prepareDecoding(Codec &codec, ZIRK_CODEC_WAVEFORMAT *widest)
{
    Codec *decoding = &codec;
    uint32_t blockLength = widest->pcmblocksize;
    const bool isContainer =
        codec.numsubsounds && codec.mDescription.mObjectFunctions; // a plugin decodes its own subsounds
    if (isContainer)
    {
        ZIRK_TRY(Codec::create(*getDecoderDescription(codec.mDescription.mKind), codec.mSystem, &codec.mDecoder));
        decoding = codec.mDecoder;
        decoding->mWaveFormat = *widest;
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
        widest->channels = std::max(widest->channels, each.channels);
        widest->frequency = std::max(widest->frequency, each.frequency);
        if (bytesPerSample(each.format) > bytesPerSample(widest->format))
            widest->format = each.format;
        blockLength = std::max(blockLength, each.pcmblocksize);
    }
    if (decoding->mDescription.getcontextinfo)
    {
        CodecContextInfo info;
        ZIRK_TRY(decoding->mDescription.getcontextinfo(decoding, widest->channels, &info));
        ZIRK_TRY(decoding->allocateContext(info.size));
    }
    constexpr ZIRK_TIMEUNIT kExact = ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_PCMBYTES;
    const ZIRK_TIMEUNIT units = decoding->mDescription.timeunits;
    if (blockLength < 2 && units & ZIRK_TIMEUNIT_MS && !(units & kExact))
        blockLength = kSkippedBlock; // a seek goes to a whole ms and skips the frames up to its target
    if (blockLength >= 2 && !decoding->decodesInBlocks())
        ZIRK_TRY(decoding->allocateStaging(blockLength, widest->channels, widest->format));
    return isContainer ? ZIRK_OK : codec.bind(&codec, widest->channels, widest->frequency, 0);
}
