#include "music/codec_dls.h"

const ZIRK_CODEC_DESCRIPTION_EX *CodecDLS::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = []
    {
        ZIRK_CODEC_DESCRIPTION_EX d = describeCodec<CodecDLS>("ZIRK DLS Codec", ZIRK_SOUND_TYPE_DLS, ZIRK_TIMEUNIT_PCM);
        d.open = codecCallback<&CodecDLS::openInternal>;
        return d;
    }();
    return &description;
}

ZIRK_RESULT CodecDLS::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    return ZIRK_ERR_FORMAT;
}
