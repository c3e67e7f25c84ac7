// The source of a virtual channel: it makes no sound but moves through the sound as the real source would, with pitch,
// loops and end, so that the channel can be heard again at the right place.
#pragma once
#include "dsp/dsp_source.h"

class DSPEmulated final : public DSPSource
{
public:
    static const ZIRK_DSP_DESCRIPTION_EX *getDescription();
};
