#include "music/codec_it.h"

const ZIRK_CODEC_DESCRIPTION_EX *CodecIT::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = describe<CodecIT>("ZIRK IT Codec", ZIRK_SOUND_TYPE_IT);
    return &description;
}

ZIRK_RESULT CodecIT::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    return ZIRK_ERR_FORMAT;
}

void CodecIT::updateRow(bool) {}

void CodecIT::updateEffects() {}
