// The bits of ZIRK_MODE that exclude each other. Sounds, channels and groups all have a ZIRK_MODE.
#pragma once
#include "zirk_common.h"

constexpr uint32_t kLoopModes = ZIRK_LOOP_OFF | ZIRK_LOOP_NORMAL | ZIRK_LOOP_BIDIRECTIONAL;
constexpr uint32_t kDimensionModes = ZIRK_2D | ZIRK_3D;
constexpr uint32_t kRolloffModes = ZIRK_3D_ROLLOFF_INVERSE | ZIRK_3D_ROLLOFF_LINEAR | ZIRK_3D_ROLLOFF_LINEARSQUARE |
                                   ZIRK_3D_ROLLOFF_INVERSETAPERED | ZIRK_3D_ROLLOFF_CUSTOM;

// Adds the bits of `newMode` to `oldMode`, and removes the old bits that they exclude.
uint32_t mergeMode(uint32_t oldMode, uint32_t newMode);
