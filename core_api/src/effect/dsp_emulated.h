// The source of a virtual channel: it makes no sound but moves through the sound as the real source would, with pitch,
// loops and end, so that the channel can be heard again at the right place.
#pragma once
#include "dsp/dsp_wavetable.h"

class DSPEmulated final : public DSPWaveTable
{
public:
    static const DSPRegistration *getDescription();

private:
    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);
    void advance(uint32_t frames);
};
