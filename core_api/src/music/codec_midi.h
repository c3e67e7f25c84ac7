// MIDI files.
#pragma once
#include "codec/codec.h"

class CodecMIDI final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

private:
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
};
