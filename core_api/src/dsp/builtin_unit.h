// What built-in unit types share: the record that the plugin factory registers, how a unit's object is made, and how
// its tail ends.
#pragma once
#include "dsp/dspi.h"

#include <algorithm>
#include <new>

using BuiltInUnit = DSPRegistration;

template <class Unit> DSPI *constructUnit(void *memory)
{
    return new (memory) Unit;
}

// The answer to the mixer's query before each block, for a unit that has a tail: it runs for `tail` samples after its
// input has gone silent.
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
