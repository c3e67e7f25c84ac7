#include "api/attributes.h"

#include "core/vector.h"
#include "runtime/debug.h"

#include <cmath>
#include <initializer_list>

static bool isPositionInRange(const ZIRK_VECTOR &v)
{
    return std::abs(v.x) < kMaxDistance && std::abs(v.y) < kMaxDistance && std::abs(v.z) < kMaxDistance;
}

static bool isUnitVector(const ZIRK_VECTOR &v)
{
    return std::abs(dot(v, v) - 1) <= 0.01f;
}

#define WARN(...) ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, "ZIRK_CHECKATTRIBUTES", __VA_ARGS__)
#define COMPONENTS(v) double((v).x), double((v).y), double((v).z)

ZIRK_RESULT checkAttributes(const ZIRK_3D_ATTRIBUTES &attributes)
{
    const ZIRK_VECTOR &forward = attributes.forward, &up = attributes.up;
    for (const ZIRK_VECTOR *vector : {&attributes.position, &attributes.velocity, &forward, &up})
        ZIRK_REQUIRE(isFinite(*vector), ZIRK_ERR_BAD_ARGUMENT);
    for (const ZIRK_VECTOR *direction : {&forward, &up})
        ZIRK_REQUIRE(direction->x != 0 || direction->y != 0 || direction->z != 0, ZIRK_ERR_BAD_ARGUMENT);
    // The other checks only log a warning.
    if (!isPositionInRange(attributes.position))
        WARN("Position vector { %g, %g, %g } is out of range.\n", COMPONENTS(attributes.position));
    if (!isUnitVector(forward))
        WARN("Forward vector { %g, %g, %g } is not a unit vector.\n", COMPONENTS(forward));
    if (!isUnitVector(up))
        WARN("Up vector { %g, %g, %g } is not a unit vector.\n", COMPONENTS(up));
    if (std::abs(dot(forward, up)) > 0.01f)
        WARN("Up vector { %g, %g, %g } is not orthogonal to forward vector { %g, %g, %g }.\n", COMPONENTS(up),
             COMPONENTS(forward));
    return ZIRK_OK;
}

ZIRK_RESULT checkAttenuationPosition(const ZIRK_VECTOR &position)
{
    ZIRK_REQUIRE(isFinite(position), ZIRK_ERR_BAD_ARGUMENT);
    if (!isPositionInRange(position))
        WARN("Attenuation position vector { %g, %g, %g } is out of range.\n", COMPONENTS(position));
    return ZIRK_OK;
}
