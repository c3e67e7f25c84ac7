// Converts gains from dB to linear factors and back. -80 dB and less count as silence, and so does NaN.
#pragma once
#include <cmath>

constexpr float kSilenceDb = -80;

inline float decibelsToLinear(float decibels)
{
    return decibels > kSilenceDb ? std::pow(10.0f, decibels * 0.05f) : 0;
}
inline float linearToDecibels(float level)
{
    return level > 0 ? 20 * std::log10(level) : kSilenceDb;
}
