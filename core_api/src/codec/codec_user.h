// Sounds without a file: the host specifies their format and writes the samples in its own callback. So this codec
// reads nothing.
#pragma once
#include "codec/codec.h"

class CodecUser final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int, unsigned int, ZIRK_TIMEUNIT) { return ZIRK_OK; }
};
