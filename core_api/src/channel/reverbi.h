// A 3D reverb zone: a sphere in the world with its own reverb. In each update, the system blends the zones that the
// listener is in, and sets one of its reverb instances to the result.
//
// The system's list of zones is guarded by the API lock, and the settings of a zone by CRIT_SETTINGS: a host can change
// and read them without waiting for a call of another thread.
#pragma once
#include "core/systemcore.h"

class SystemLockScope;

// Clamps each value to its range.
ZIRK_REVERB_PROPERTIES clampReverb(const ZIRK_REVERB_PROPERTIES &properties);
// A reverb without any output: reverb instances and zones start with it.
extern const ZIRK_REVERB_PROPERTIES kSilentReverb;

// The weighted mean of several reverbs. Times and percentages are averaged directly, frequencies by their logarithm,
// and levels approximately by their power.
class ReverbBlend
{
public:
    void add(const ZIRK_REVERB_PROPERTIES &properties, float weight);
    float totalWeight() const { return mTotalWeight; }
    ZIRK_REVERB_PROPERTIES result() const;

private:
    ZIRK_REVERB_PROPERTIES mSum = {}; // weighted sums, on the scale on which each property is averaged
    float mTotalWeight = 0;
};

class ReverbI : public ListNode<ReverbI>
{
public:
    explicit ReverbI(SystemCore *system) : mSystem(system) {}
    // Finds the zone of a host's handle, and locks its system if `scope` isn't null.
    static ZIRK_RESULT validate(const void *handle, ReverbI **reverb, SystemLockScope *scope);
    ZIRK_RESULT release();

    // The reverb has its full strength up to the minimum distance from `position`, and none from the maximum distance
    // on.
    ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *position, float minDistance, float maxDistance);
    ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *position, float *minDistance, float *maxDistance);
    ZIRK_RESULT setProperties(const ZIRK_REVERB_PROPERTIES &properties);
    ZIRK_RESULT getProperties(ZIRK_REVERB_PROPERTIES &properties);

    // How much of the zone a listener hears, from 0 to 1, without occlusion.
    float weightAt(const ZIRK_VECTOR &listener) const;

    Relaxed<bool> mActive = true;
    Relaxed<void *> mUserData;

private:
    SystemCore *const mSystem;
    ZIRK_REVERB_PROPERTIES mProperties = kSilentReverb;
    ZIRK_VECTOR mPosition = {};
    float mMinDistance = 0;
    float mMaxDistance = 0;
};
