// Checks the 3D positions and directions that hosts pass.
#pragma once
#include "zirk_common.h"

// These functions return ZIRK_ERR_BAD_ARGUMENT for infinite values, NaN, and direction vectors of length 0. They accept
// other suspicious values, such as a direction that is not a unit vector, but log a warning.
ZIRK_RESULT checkAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
ZIRK_RESULT checkAttenuationPosition(const ZIRK_VECTOR &position);
