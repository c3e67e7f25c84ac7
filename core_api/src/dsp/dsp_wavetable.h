// Plays a sample straight from its memory: no copy and no buffer. A sound's voice is one of these, from the pool of
// type 0.
#pragma once
#include "dsp/dsp_source.h"

class DSPWaveTable final : public DSPSource
{
public:
    static const DSPRegistration *getDescription();
    // What the pool of type 0 is built from: neither codec nor buffer.
    static const ZIRK_CODEC_DESCRIPTION_EX *getCodecDescription();

    ZIRK_RESULT perform(float *out, uint32_t frames);
    ZIRK_RESULT query(uint32_t length, ZIRK_DSP_BUFFER_ARRAY *out);
};
