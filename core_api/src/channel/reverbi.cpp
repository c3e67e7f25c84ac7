// 3D reverb zones, and the blend of several reverbs: each property of the blend is a weighted mean.
#include "channel/reverbi.h"

#include "core/systemobjects.h"
#include "core/threadsafe.h"
#include "core/vector.h"
#include "runtime/give.h"

#include <algorithm>

namespace
{
// The scale on which ReverbBlend averages a property.
enum Scale
{
    LINEAR,
    FREQUENCY, // the logarithm of the frequency
    LEVEL      // a level in dB becomes a value that doubles every 3.5 dB, which is approximately its power
};

// A property with its range.
struct Property
{
    float ZIRK_REVERB_PROPERTIES::*value;
    float min;
    float max;
    Scale scale;
};

// clampReverb() and ReverbBlend::result() fill an uninitialized record through this table, so a
// field without a row here would hold garbage. The minimum of each FREQUENCY row is above 0,
// because ReverbBlend::add() takes its logarithm.
constexpr Property kProperties[] = {
    {&ZIRK_REVERB_PROPERTIES::DecayTime, 100, 20000, LINEAR},
    {&ZIRK_REVERB_PROPERTIES::EarlyDelay, 0, 300, LINEAR},
    {&ZIRK_REVERB_PROPERTIES::LateDelay, 0, 100, LINEAR},
    {&ZIRK_REVERB_PROPERTIES::HFReference, 20, 20000, FREQUENCY},
    {&ZIRK_REVERB_PROPERTIES::HFDecayRatio, 10, 100, LINEAR},
    {&ZIRK_REVERB_PROPERTIES::Diffusion, 0, 100, LINEAR},
    {&ZIRK_REVERB_PROPERTIES::Density, 0, 100, LINEAR},
    {&ZIRK_REVERB_PROPERTIES::LowShelfFrequency, 20, 1000, FREQUENCY},
    {&ZIRK_REVERB_PROPERTIES::LowShelfGain, -36, 12, LEVEL},
    {&ZIRK_REVERB_PROPERTIES::HighCut, 20, 20000, FREQUENCY},
    {&ZIRK_REVERB_PROPERTIES::EarlyLateMix, 0, 100, LINEAR},
    {&ZIRK_REVERB_PROPERTIES::WetLevel, -80, 20, LEVEL},
};

constexpr float kSilentLevel = -80; // dB
} // namespace

// The wet level at the bottom of its range makes it silent. The other values are ordinary ones and
// still count in a blend.
const ZIRK_REVERB_PROPERTIES kSilentReverb = {1000, 7, 11, 5000, 100, 100, 100, 250, 0, 20, 96, kSilentLevel};

ZIRK_REVERB_PROPERTIES clampReverb(const ZIRK_REVERB_PROPERTIES &properties)
{
    ZIRK_REVERB_PROPERTIES result;
    // The order of the arguments matters: comparisons with NaN are false, so std::min returns its
    // first argument, the NaN, and std::max then returns its first, the minimum.
    for (const Property &property : kProperties)
        result.*property.value =
            std::max(property.min, std::min(properties.*property.value, property.max)); // NaN becomes the minimum
    return result;
}

// Expects clamped properties, because a frequency of 0 has no finite logarithm. The weights
// needn't add up to 1: result() divides by their total.
void ReverbBlend::add(const ZIRK_REVERB_PROPERTIES &properties, float weight)
{
    mTotalWeight += weight;
    for (const Property &property : kProperties)
    {
        const float value = properties.*property.value;
        const float scaledValue = property.scale == LINEAR  ? value
                                  : property.scale == LEVEL ? std::exp(value * 0.2f)
                                                            : std::log(value);
        mSum.*property.value += weight * scaledValue;
    }
}

// Needs a total weight above 0, otherwise the means are 0 / 0. With equal weights, 100 Hz and
// 10000 Hz give 1000 Hz, while 0 dB and -80 dB give about -3.5 dB: the mean of 1 and almost 0 is
// 0.5, and 5 * log(0.5) is -3.47.
ZIRK_REVERB_PROPERTIES ReverbBlend::result() const
{
    ZIRK_REVERB_PROPERTIES result;
    for (const Property &property : kProperties)
    {
        const float mean = mSum.*property.value / mTotalWeight;
        result.*property.value = property.scale == LINEAR      ? mean
                                 : property.scale == FREQUENCY ? std::exp(mean)
                                 : mean > 0                    ? 5 * std::log(mean)
                                                               : kSilentLevel;
    }
    return result;
}

ZIRK_RESULT ReverbI::validate(const void *handle, ReverbI **reverb, SystemLockScope *scope)
{
    return findObjectOf(handle, reverb, scope);
}

ZIRK_RESULT ReverbI::release()
{
    // Copied first, because the last step needs the system after this object is gone.
    SystemCore *const system = mSystem;
    // The registry and the list must drop the zone before its memory is freed.
    gSystemObjects<ReverbI>.remove(this, system);
    system->mReverb3DList.unlink(this);
    PoolDelete()(this);
    return system->update3DReverbs(); // so that the zone is no longer heard
}

ZIRK_RESULT ReverbI::set3DAttributes(const ZIRK_VECTOR *position, float minDistance, float maxDistance)
{
    const SystemCrit lock(mSystem, CRIT_SETTINGS);
    if (position)
        mPosition = *position;
    // Keeps the minimum at or below the maximum, as weightAt() requires: 10 and 5 are stored as 5
    // and 5.
    mMinDistance = std::min(minDistance, maxDistance);
    mMaxDistance = maxDistance;
    return ZIRK_OK;
}

ZIRK_RESULT ReverbI::get3DAttributes(ZIRK_VECTOR *position, float *minDistance, float *maxDistance)
{
    const SystemCrit lock(mSystem, CRIT_SETTINGS);
    give(position, mPosition);
    give(minDistance, mMinDistance);
    give(maxDistance, mMaxDistance);
    return ZIRK_OK;
}

ZIRK_RESULT ReverbI::setProperties(const ZIRK_REVERB_PROPERTIES &properties)
{
    const SystemCrit lock(mSystem, CRIT_SETTINGS);
    // Clamped here, so getProperties() may return other values than the host has set.
    mProperties = clampReverb(properties);
    return ZIRK_OK;
}

ZIRK_RESULT ReverbI::getProperties(ZIRK_REVERB_PROPERTIES &properties)
{
    const SystemCrit lock(mSystem, CRIT_SETTINGS);
    properties = mProperties;
    return ZIRK_OK;
}

float ReverbI::weightAt(const ZIRK_VECTOR &listener) const
{
    const SystemCrit lock(mSystem, CRIT_SETTINGS);
    const float distance = length(listener - mPosition);
    if (distance <= mMinDistance)
        return 1;
    if (distance >= mMaxDistance)
        return 0;
    // Equal distances have already returned above, so the divisor isn't 0. With distances of 10
    // and 30, a listener at 15 gets 1 - 5 / 20 = 0.75.
    return 1 - (distance - mMinDistance) / (mMaxDistance - mMinDistance);
}
