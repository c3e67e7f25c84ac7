#include "music/codec_s3m.h"

const ZIRK_CODEC_DESCRIPTION_EX *CodecS3M::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = describe<CodecS3M>("ZIRK S3M Codec", ZIRK_SOUND_TYPE_S3M);
    return &description;
}

ZIRK_RESULT CodecS3M::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    return ZIRK_ERR_FORMAT;
}

void CodecS3M::updateRow(bool) {}

void CodecS3M::updateEffects() {}
