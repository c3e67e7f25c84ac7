// Converts floats to integers, with the same result on every processor. A value out of range becomes the smallest or
// largest integer; NaN becomes 0.
#pragma once
#include <cstdint>
#include <limits>

template <class Integer> inline Integer saturate(double value)
{
    // `end` is the largest integer + 1, a power of two. The largest integer itself may not be exact as a double.
    constexpr double lowest = double(std::numeric_limits<Integer>::min());
    constexpr double end = double(std::numeric_limits<Integer>::max() / 2 + 1) * 2.0;
    if (value != value)
        return 0;
    if (value <= lowest)
        return std::numeric_limits<Integer>::min();
    if (value >= end)
        return std::numeric_limits<Integer>::max();
    return static_cast<Integer>(value);
}

inline int32_t toInt32(float value)
{
    return saturate<int32_t>(value);
}
inline uint32_t toUInt32(float value)
{
    return saturate<uint32_t>(value);
}
inline int16_t toInt16(float value)
{
    return saturate<int16_t>(value);
}
