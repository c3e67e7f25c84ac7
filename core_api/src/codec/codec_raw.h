// Files that contain only samples, without a header: the host specifies the format. This codec also reads the
// uncompressed samples of containers.
#pragma once
#include "codec/codec.h"

class CodecRaw final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION_EX.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int frames, unsigned int *framesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT canPointInternal();
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info);
};
