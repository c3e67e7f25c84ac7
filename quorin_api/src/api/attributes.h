// Checks the 3D positions and directions that hosts pass.
#pragma once
#include "zirk_common.h"

// Return ZIRK_ERR_BAD_ARGUMENT for infinite values, NaN, and direction vectors of length 0. Other suspicious values,
// such as directions that are no unit vectors, are accepted with a warning in the log.
ZIRK_RESULT checkAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
ZIRK_RESULT checkAttenuationPosition(const ZIRK_VECTOR &position);
