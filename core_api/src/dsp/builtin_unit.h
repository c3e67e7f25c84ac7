// A unit type of the engine's own: what the plugin factory registers, and how it makes the object.
#pragma once
#include "dsp/dspi.h"

#include <new>

struct BuiltInUnit
{
    DSPRegistration mRegistration;
    DSPI *(*mConstruct)(void *memory); // `memory` has mInstanceSize bytes
};

template <class Unit> DSPI *constructUnit(void *memory)
{
    return new (memory) Unit;
}
