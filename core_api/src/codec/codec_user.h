// Sounds without a file: the host states their format and writes the samples in its own callback, so this codec has
// nothing to read.
#pragma once
#include "codec/codec.h"

class CodecUser final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int, unsigned int, ZIRK_TIMEUNIT) { return ZIRK_OK; }
};
