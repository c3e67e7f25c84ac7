// A unit type of the engine's own: what the plugin factory registers, and how it makes the object.
#pragma once
#include "dsp/dspi.h"

#include <new>

using BuiltInUnit = DSPRegistration;

template <class Unit> DSPI *constructUnit(void *memory)
{
    return new (memory) Unit;
}
