#include "music/codec_mod.h"

const ZIRK_CODEC_DESCRIPTION_EX *CodecMOD::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = describe<CodecMOD>("ZIRK MOD Codec", ZIRK_SOUND_TYPE_MOD);
    return &description;
}

ZIRK_RESULT CodecMOD::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    return ZIRK_ERR_FORMAT;
}

void CodecMOD::updateRow(bool) {}

void CodecMOD::updateEffects() {}
