// What all built-in unit types share: the record that the plugin factory registers, the construction of a unit's
// object, and the end of its tail.
#pragma once
#include "dsp/dspi.h"

#include <algorithm>
#include <new>

using BuiltInUnit = DSPRegistration; // the registration of a built-in unit type

// Constructs a unit of the type Unit in `memory`: see DSPRegistration::mConstruct.
template <class Unit> DSPI *constructUnit(void *memory)
{
    return new (memory) Unit;
}

// Is `unit` a built-in unit of the class Unit? Its type doesn't tell, because a plugin library can replace a built-in
// type by a unit of its own.
template <class Unit> bool isBuiltIn(const DSPI &unit)
{
    return unit.mRegistration.mConstruct == constructUnit<Unit>;
}

// Decides for the mixer, before each block of `frames` frames, whether a unit with a tail must run. When `tailFrames`
// frames have passed after the end of its input, returns ZIRK_ERR_DSP_SILENCE: the mixer skips the unit.
inline ZIRK_RESULT runUntilTailEnds(DSPI &unit, bool inputsIdle, uint32_t frames, uint32_t tailFrames)
{
    if (!inputsIdle)
        unit.mIdleTail = tailFrames;
    else if (unit.mIdleTail == 0)
        return ZIRK_ERR_DSP_SILENCE;
    else
        unit.mIdleTail -= std::min(unit.mIdleTail, frames);
    return ZIRK_OK;
}
