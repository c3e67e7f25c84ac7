// A unit type of the engine's own: what the plugin factory registers, how it makes the object, and when it goes silent.
#pragma once
#include "dsp/dspi.h"

#include <algorithm>
#include <new>

using BuiltInUnit = DSPRegistration;

template <class Unit> DSPI *constructUnit(void *memory)
{
    return new (memory) Unit;
}

// The answer of a unit that rings on for `tail` samples after its input: the mixer asks before each block.
inline ZIRK_RESULT ringOn(DSPI &unit, bool inputsIdle, uint32_t frames, uint32_t tail)
{
    if (!inputsIdle)
        unit.mIdleTail = tail;
    else if (unit.mIdleTail == 0)
        return ZIRK_ERR_DSP_SILENCE;
    else
        unit.mIdleTail -= std::min(unit.mIdleTail, frames);
    return ZIRK_OK;
}
