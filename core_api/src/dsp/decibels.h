// Levels as factors and back. -80 dB counts as silence.
#pragma once
#include <cmath>

constexpr float kSilenceDb = -80;

inline float decibelsToLinear(float decibels)
{
    return decibels <= kSilenceDb ? 0 : std::pow(10.0f, decibels * 0.05f);
}
inline float linearToDecibels(float level)
{
    return level <= 0 ? kSilenceDb : 20 * std::log10(level);
}
