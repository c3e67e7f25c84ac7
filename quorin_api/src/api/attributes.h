// Checks of what hosts say about places in the world.
#pragma once
#include "zirk_common.h"

// ZIRK_ERR_BAD_ARGUMENT for numbers that are none and for directions that have none. What is merely odd is logged.
ZIRK_RESULT checkAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
ZIRK_RESULT checkAttenuationPosition(const ZIRK_VECTOR &position);
