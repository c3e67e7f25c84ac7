// A 3D reverb zone: a sphere in the world with its own reverb. In each update the system blends the zones around the
// listener into one of its reverb instances.
#pragma once
#include "core/systemcore.h"

class ReverbI : public ListNode<ReverbI>
{
public:
    static ZIRK_RESULT validate(const void *handle, ReverbI **reverb);

    ZIRK_RESULT init(SystemCore *system);
    // With `free` the object goes too.
    ZIRK_RESULT release(bool free);

    // Full strength inside the minimum distance, none from the maximum on.
    ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *position, float minDistance, float maxDistance);
    ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *position, float *minDistance, float *maxDistance);
    ZIRK_RESULT setProperties(const ZIRK_REVERB_PROPERTIES *properties);
    ZIRK_RESULT getProperties(ZIRK_REVERB_PROPERTIES *properties);
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool *active);
    ZIRK_RESULT setUserData(void *userData);
    ZIRK_RESULT getUserData(void **userData);

    // False when the listener is out of reach.
    bool calculateDistanceGain(const ZIRK_VECTOR &listener, float *weight) const;
    // Blending: sum the weighted sets up, then scale the sum back to a set.
    static void sumProperties(ZIRK_REVERB_PROPERTIES *sum, const ZIRK_REVERB_PROPERTIES &properties, float weight);
    static void scaleProperties(ZIRK_REVERB_PROPERTIES *properties, const ZIRK_REVERB_PROPERTIES &sum, float scale);

    // The units of the system's reverb instances.
    static ZIRK_RESULT createDSP(ReverbInstance *record, int instance, SystemCore *system);
    static ZIRK_RESULT releaseDSP(ReverbInstance *record);
    static ZIRK_RESULT setDSPProperties(ReverbInstance *record, const ZIRK_REVERB_PROPERTIES &properties);

private:
    SystemCore *mSystem = nullptr;
    ZIRK_REVERB_PROPERTIES mProperties = {};
    ZIRK_VECTOR mPosition = {};
    float mMinDistance = 0;
    float mMaxDistance = 0;
    bool mActive = true;
    void *mUserData = nullptr;
};
