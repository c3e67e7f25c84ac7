// The built-in unit types. Each stands in a file of its own; this is the order in which hosts see them as plugins.
#pragma once
#include "dsp/builtin_unit.h"

extern const BuiltInUnit kDistortionUnit;

inline constexpr const BuiltInUnit *kBuiltInUnits[] = {
    &kDistortionUnit,
};
