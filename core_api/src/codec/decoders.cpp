#include "codec/decoders.h"
#include "codec/codec_mpeg.h"
#include "codec/codec_qpkvorbis.h"
#include "codec/codec_raw.h"
#include "codec/codec_wav.h"
#include "codec/codec_zadpcm.h"

#include <algorithm>

constexpr uint32_t kSkipBlockFrames = 64; // block length for codecs that need a staging buffer only to skip frames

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
    Codec *decoder = &codec;
    uint32_t blockLength = widest->pcmblocksize;
    // A plugin decodes its subsounds itself, so it needs no decoder.
    const bool isContainer = codec.numsubsounds && codec.mDescription.mObjectFunctions;
    if (isContainer)
    {
        ZIRK_TRY(Codec::create(*getDecoderDescription(codec.mDescription.mKind), codec.mSystem, &codec.mDecoder));
        decoder = codec.mDecoder;
        decoder->mWaveFormat = *widest;
        decoder->waveformat = &decoder->mWaveFormat;
        decoder->mType = codec.mType;
        decoder->mFile = codec.mFile;
        decoder->mFlags = codec.mFlags;
        codec.mSubSoundIndex = -1; // no subsound yet: the first seek binds the decoder to one
    }
    for (int i = 0; i < codec.numsubsounds; ++i)
    {
        ZIRK_CODEC_WAVEFORMAT subsoundFormat;
        ZIRK_TRY(codec.getWaveFormat(i, &subsoundFormat));
        widest->channels = std::max(widest->channels, subsoundFormat.channels);
        widest->frequency = std::max(widest->frequency, subsoundFormat.frequency);
        if (bytesPerSample(subsoundFormat.format) > bytesPerSample(widest->format))
            widest->format = subsoundFormat.format;
        blockLength = std::max(blockLength, subsoundFormat.pcmblocksize);
    }
    if (decoder->mDescription.getcontextinfo)
    {
        CodecContextInfo info;
        ZIRK_TRY(decoder->mDescription.getcontextinfo(decoder, widest->channels, &info));
        ZIRK_TRY(decoder->allocateContext(info.size));
    }
    constexpr ZIRK_TIMEUNIT kExactUnits = ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_PCMBYTES;
    const ZIRK_TIMEUNIT units = decoder->mDescription.timeunits;
    // A codec that can only seek to whole milliseconds needs a staging buffer too: Codec::setPosition uses the buffer
    // to skip the frames up to the target.
    if (blockLength < 2 && units & ZIRK_TIMEUNIT_MS && !(units & kExactUnits))
        blockLength = kSkipBlockFrames;
    if (blockLength >= 2 && !decoder->decodesInBlocks())
        ZIRK_TRY(decoder->allocateStaging(blockLength, widest->channels, widest->format));
    return isContainer ? ZIRK_OK : codec.bind(&codec, widest->channels, widest->frequency, 0);
}
