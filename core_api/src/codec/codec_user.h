// Sounds without a file: the host specifies their format and writes the samples in its own callback. So this codec only
// reports the format, and reads no data.
#pragma once
#include "codec/codec.h"

class CodecUser final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int frames, unsigned int *framesRead);
    ZIRK_RESULT setPositionInternal(int, unsigned int, ZIRK_TIMEUNIT) { return ZIRK_OK; }
};
