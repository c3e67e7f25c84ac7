// Computes where a 3D source is, as seen from a listener, and how wide it sounds. The pan unit and the object panner
// need this.
#pragma once
#include "core/systemcore.h"
#include "core/vector.h"
#include "dsp/pan.h"
#include "runtime/debug.h"
#include "zirk_dsp.h"

#include <algorithm>
#include <cmath>
#include <span>

// Returns the horizontal direction of a vector as an angle in degrees. 0 is straight ahead, positive angles are to the
// right. Returns 0 for a vector that has no horizontal direction.
inline float azimuthOf(const ZIRK_VECTOR &vector)
{
    return vector.x == 0 && vector.z == 0 ? 0 : std::atan2(vector.x, vector.z) * kDegreesPerRadian;
}
inline float horizontalLengthOf(const ZIRK_VECTOR &vector)
{
    return std::sqrt(vector.x * vector.x + vector.z * vector.z);
}

enum ExtentMode
{
    EXTENT_AUTO, // the source is twice as wide as its minimum distance
    EXTENT_USER, // the source is as wide as the host says
    EXTENT_OFF   // the source is a point
};

// Returns the angle in degrees that a source covers, as seen from a listener. It is 360 if the listener is at the
// centre of the source, and 0 if the distance is at least five times the size of the source.
inline float extentAt(float horizontalDistance, int mode, float minDistance, float soundSize, float minExtent)
{
    if (mode == EXTENT_OFF)
        return 0;
    const float size = mode == EXTENT_AUTO ? 2 * minDistance : soundSize;
    const float ratio = size > 0 ? horizontalDistance / size : 5;
    const float extent = ratio < 5 ? 360 / (1 + 4 * ratio * ratio) : 0;
    return mode == EXTENT_USER ? std::max(extent, minExtent) : extent;
}

// The source as one listener hears it.
struct HeardSource
{
    float weight;         // weight of the listener, 0 to 1: see weightedGain()
    float azimuth;        // direction from the listener to the source, in degrees
    float forwardAzimuth; // direction in which the source points, in degrees
    float distance;
    float horizontalDistance;
    bool operator==(const HeardSource &) const = default;
};

// Computes how each listener hears the source, and returns the number of elements in `heard`. The nearest listener
// comes first. Listeners with a weight of 0 are left out. A single listener always has a weight of 1.
inline int locateSource(const ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &attributes,
                        HeardSource (&heard)[ZIRK_MAX_LISTENERS])
{
    int count = 0;
    for (int i = 0; i < attributes.numlisteners; ++i)
    {
        const ZIRK_3D_ATTRIBUTES &source = attributes.relative[i];
        const HeardSource candidate = {attributes.numlisteners == 1 ? 1 : attributes.weight[i],
                                       azimuthOf(source.position), azimuthOf(source.forward), length(source.position),
                                       horizontalLengthOf(source.position)};
        if (!(candidate.weight > 0)) // also leaves out NaN
            continue;
        int index = count++;
        for (; index > 0 && heard[index - 1].distance > candidate.distance; --index)
            heard[index] = heard[index - 1];
        heard[index] = candidate;
    }
    return count;
}

// The distance gain of the source: the weighted sum of the gains for all listeners. gainAt(heardSource) returns the
// gain for one listener. The nearest listeners come first. Once their weights add up to 1, all listeners that are
// further away are ignored.
template <class GainAt> float weightedGain(std::span<const HeardSource> heard, GainAt gainAt)
{
    float gain = 0;
    float remainingWeight = 1;
    for (const HeardSource &each : heard)
    {
        const float share = std::min(remainingWeight, each.weight);
        gain += gainAt(each) * share;
        remainingWeight -= share;
    }
    return gain;
}

// The speakers of a layout that may play panned sounds: all except those that the host has switched off.
class ActiveSpeakers
{
public:
    bool areUpToDate(const SystemCore &system) const { return mSwitchedOff == system.mSpeakers.switchedOffMask(); }
    // Call this when the layout has changed, or when areUpToDate() returns false.
    ZIRK_RESULT update(const SystemCore &system, const Pan &layout, ZIRK_SPEAKERMODE mode)
    {
        mSwitchedOff = system.mSpeakers.switchedOffMask();
        const uint32_t allChannels = (1u << layout.channels()) - 1;
        const uint32_t active = speakerMaskToChannelMask(~mSwitchedOff, mode) & allChannels;
        mLayout = active == allChannels ? &layout : &mActiveLayout;
        return active == allChannels ? ZIRK_OK : mActiveLayout.initFromActive(layout, active);
    }
    const Pan &operator*() const { return *mLayout; }
    const Pan *operator->() const { return mLayout; }

private:
    uint32_t mSwitchedOff = 0;    // mask of the speakers that were switched off at the last update()
    const Pan *mLayout = nullptr; // the whole layout if all its speakers are active, otherwise &mActiveLayout
    Pan mActiveLayout;
};

// The two distances between which the source gets quieter.
struct AttenuationRange
{
    float min;
    float max;
    bool operator==(const AttenuationRange &) const = default;
};
// Returns the range that applies: the one that is set on the unit if the host has overridden the range, otherwise the
// range of the event that plays the source.
inline AttenuationRange effectiveRange(bool isOverridden, const AttenuationRange &unitRange,
                                       const AttenuationRange &eventRange)
{
    return isOverridden ? AttenuationRange{std::min(unitRange.min, unitRange.max), unitRange.max} : eventRange;
}

// The two checkRecord() functions return an error if a data parameter from a host contains NaN or infinity. Such values
// would be heard, and would stay in the filters of the units that follow.
inline ZIRK_RESULT checkRecord(const ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &attributes)
{
    ZIRK_REQUIRE(attributes.numlisteners <= ZIRK_MAX_LISTENERS, ZIRK_ERR_BAD_ARGUMENT);
    const bool areFinite = std::all_of(attributes.relative, attributes.relative + std::max(attributes.numlisteners, 0),
                                       [](const ZIRK_3D_ATTRIBUTES &source) { return isFinite(source.position); });
    return areFinite ? ZIRK_OK : ZIRK_ERR_BAD_FLOAT;
}
inline ZIRK_RESULT checkRecord(const ZIRK_DSP_PARAMETER_ATTENUATION_RANGE &range)
{
    return std::isfinite(range.min) && std::isfinite(range.max) ? ZIRK_OK : ZIRK_ERR_BAD_FLOAT;
}

// Checks a data parameter that a host sets: returns an error for a wrong size or invalid numbers.
#define REQUIRE_RECORD(className, parameter, Record, data, length)                                                     \
    do                                                                                                                 \
    {                                                                                                                  \
        if ((length) != sizeof(Record))                                                                                \
        {                                                                                                              \
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, className, "setParameterDataInternal",                                    \
                     "Trying to set " #parameter " with an invalid size = %d. Must be set to sizeof(" #Record ").\n",  \
                     int(length));                                                                                     \
            return ZIRK_ERR_BAD_ARGUMENT;                                                                              \
        }                                                                                                              \
        ZIRK_REQUIRE_OK(checkRecord(*static_cast<const Record *>(data)));                                              \
    } while (0)
