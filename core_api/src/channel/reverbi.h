// A 3D reverb zone: a sphere in the world with its own reverb. In each update the system blends the zones around the
// listener into one of its reverb instances.
// Guarded by the API lock.
#pragma once
#include "core/systemcore.h"

class SystemLockScope;

// Clamps each value to its range.
ZIRK_REVERB_PROPERTIES clampReverb(const ZIRK_REVERB_PROPERTIES &properties);
// A reverb without any output: reverb instances and zones start with it.
extern const ZIRK_REVERB_PROPERTIES kSilentReverb;

// A weighted mean of reverbs: linear for times and percentages, logarithmic for frequencies, by loudness for levels. A
// silent reverb only lowers the level of the mean; its other properties don't count.
class ReverbBlend
{
public:
    void add(const ZIRK_REVERB_PROPERTIES &properties, float weight);
    float weight() const { return mWeight; }
    ZIRK_REVERB_PROPERTIES result() const;

private:
    ZIRK_REVERB_PROPERTIES mSum = {};
    float mWeight = 0;
    float mHeardWeight = 0;
};

class ReverbI : public ListNode<ReverbI>
{
public:
    explicit ReverbI(SystemCore *system) : mSystem(system) {}
    static ZIRK_RESULT validate(const void *handle, ReverbI **reverb, SystemLockScope *scope);
    ZIRK_RESULT release();

    // Full strength inside the minimum distance, none from the maximum on.
    ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *position, float minDistance, float maxDistance);
    ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *position, float *minDistance, float *maxDistance);
    ZIRK_RESULT setProperties(const ZIRK_REVERB_PROPERTIES &properties);

    // How much of the zone a listener hears, from 0 to 1, without occlusion.
    float weightAt(const ZIRK_VECTOR &listener) const;
    const ZIRK_VECTOR &position() const { return mPosition; }

    ZIRK_REVERB_PROPERTIES mProperties = kSilentReverb;
    bool mActive = true;
    void *mUserData = nullptr;

private:
    SystemCore *const mSystem;
    ZIRK_VECTOR mPosition = {};
    float mMinDistance = 0;
    float mMaxDistance = 0;
};
