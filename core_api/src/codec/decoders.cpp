#include "codec/decoders.h"
#include "codec/codec_mpeg.h"
#include "codec/codec_qpkvorbis.h"
#include "codec/codec_raw.h"
#include "codec/codec_wav.h"
#include "codec/codec_zadpcm.h"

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
