#include "music/codec_xm.h"

const ZIRK_CODEC_DESCRIPTION_EX *CodecXM::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = describe<CodecXM>("ZIRK XM Codec", ZIRK_SOUND_TYPE_XM);
    return &description;
}

ZIRK_RESULT CodecXM::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    return ZIRK_ERR_FORMAT;
}

void CodecXM::updateRow(bool) {}

void CodecXM::updateEffects() {}
