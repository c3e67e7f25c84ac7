// Checks the 3D positions and directions that hosts pass.
#pragma once
#include "zirk_common.h"

// ZIRK_ERR_BAD_ARGUMENT for infinite values or NaN, and for direction vectors of length 0. Unlikely values are only
// logged.
ZIRK_RESULT checkAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
ZIRK_RESULT checkAttenuationPosition(const ZIRK_VECTOR &position);
