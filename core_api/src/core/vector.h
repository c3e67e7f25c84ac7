// Arithmetic with points and directions.
#pragma once
#include "zirk_common.h"

#include <cmath>

constexpr float kRadiansPerDegree = 0.017453292f;
constexpr float kDegreesPerRadian = 57.295776f;
constexpr float kMaxDistance = 1e18f; // distances are limited to this, so that their squares fit into a float
constexpr float kSpeedOfSound = 340;  // metres a second

constexpr ZIRK_VECTOR operator+(const ZIRK_VECTOR &a, const ZIRK_VECTOR &b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr ZIRK_VECTOR operator-(const ZIRK_VECTOR &a, const ZIRK_VECTOR &b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr ZIRK_VECTOR operator*(const ZIRK_VECTOR &a, float s)
{
    return {a.x * s, a.y * s, a.z * s};
}
constexpr bool operator==(const ZIRK_VECTOR &a, const ZIRK_VECTOR &b)
{
    return a.x == b.x && a.y == b.y && a.z == b.z;
}

constexpr float dot(const ZIRK_VECTOR &a, const ZIRK_VECTOR &b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr ZIRK_VECTOR cross(const ZIRK_VECTOR &a, const ZIRK_VECTOR &b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline float length(const ZIRK_VECTOR &a)
{
    return std::sqrt(dot(a, a));
}
inline bool isFinite(const ZIRK_VECTOR &a)
{
    return std::isfinite(a.x) && std::isfinite(a.y) && std::isfinite(a.z);
}

// Returns ZIRK_OK if both vectors have a length of 1 and are perpendicular. Allows small errors: 5 % of the length, and
// half a degree.
inline ZIRK_RESULT checkOrientation(const ZIRK_VECTOR &forward, const ZIRK_VECTOR &up)
{
    const auto isUnit = [](const ZIRK_VECTOR &a) { return dot(a, a) >= 0.9f && dot(a, a) <= 1.1f; };
    if (!isFinite(forward) || !isFinite(up))
        return ZIRK_ERR_BAD_FLOAT;
    return isUnit(forward) && isUnit(up) && std::fabs(dot(forward, up)) <= 0.01f ? ZIRK_OK : ZIRK_ERR_BAD_VECTORS;
}
