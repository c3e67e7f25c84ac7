#include "codec/decoders.h"
#include "codec/codec_mpeg.h"
#include "codec/codec_raw.h"
#include "codec/codec_wav.h"

const ZIRK_CODEC_DESCRIPTION_EX *getDecoderDescription(CodecKind kind)
{
    switch (kind)
    {
    case CODEC_KIND_ADPCM:
        return CodecWav::getDescription();
    case CODEC_KIND_MPEG:
        return CodecMPEG::getDescription();
    case CODEC_KIND_VORBIS:
    case CODEC_KIND_ZADPCM:
        return nullptr;
    default:
        return CodecRaw::getDescription();
    }
}
