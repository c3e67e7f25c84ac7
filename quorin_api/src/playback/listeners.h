// The 3D listeners of the event runtime, and where events are as seen from them. The engine has listeners of its own,
// with the same positions, for its 3D channels.
#pragma once
#include "core/vector.h"
#include "zirk_common.h"

constexpr int kMaxListeners = 8;

constexpr ZIRK_3D_ATTRIBUTES kDefaultPosition = {{0, 0, 0}, {0, 0, 0}, {0, 0, 1}, {0, 1, 0}};

struct PlaybackListener
{
    ZIRK_3D_ATTRIBUTES attributes = kDefaultPosition;
    ZIRK_VECTOR attenuationPosition = {};
    // If true, distances are measured from attenuationPosition, while directions are still seen from the listener.
    bool hasAttenuationPosition = false;
    float weight = 1;
    bool hasChanged = false; // the listener has changed since the last update pass
    // Whether the host has set the position. Until then, the positive x axis is to the right, in left-handed and in
    // right-handed coordinates.
    bool isPlaced = false;

    const ZIRK_VECTOR &distancePosition() const
    {
        return hasAttenuationPosition ? attenuationPosition : attributes.position;
    }
};

// The event's position, and which listeners hear it.
struct Event3DState
{
    ZIRK_3D_ATTRIBUTES attributes = kDefaultPosition;
    uint32_t listenerMask = UINT32_MAX; // a bit for each listener that hears it
    bool hasChanged = false;
};

// How much each listener counts for one event.
struct ListenerWeights
{
    // 0 to 1. Their sum is 1, unless the host has set listener weights whose sum is below 1, or the event has a mask.
    float weights[kMaxListeners] = {};
    float squaredDistances[kMaxListeners] = {};
};

class Listeners
{
public:
    ZIRK_RESULT setCount(int count);
    int count() const { return mCount; }
    PlaybackListener &operator[](int index) { return mListeners[index]; }
    const PlaybackListener &operator[](int index) const { return mListeners[index]; }

    bool haveChanged() const;
    void clearChanges();

    // Adds listeners in the order of their distance to the event, each with its weight, until the sum of the weights is
    // 1. Listeners that are further away don't count for this event.
    ListenerWeights getClosestListenerInfo(const Event3DState &event) const;
    // Returns the mean of the listeners' distances, weighted with the result of getClosestListenerInfo.
    float calculateListenerDistance(const Event3DState &event) const;

private:
    int mCount = 1;
    PlaybackListener mListeners[kMaxListeners];
};

// Makes the host's values safe for calculations: directions get length 1, `up` becomes perpendicular to `forward`, and
// positions are limited so that distances don't overflow. If `up` is parallel to `forward`, `lastUp` is used instead.
ZIRK_3D_ATTRIBUTES sanitizeAttributes(const ZIRK_3D_ATTRIBUTES &hostAttributes, const ZIRK_VECTOR &lastUp);
ZIRK_VECTOR sanitizePosition(const ZIRK_VECTOR &position);

// Returns the position of `point` relative to a listener or an event at `origin`: x to the right, y up, z ahead.
// `rightHanded`: the host's coordinates are right-handed, so z points backwards.
ZIRK_VECTOR calculateRelativePosition(const ZIRK_3D_ATTRIBUTES &origin, const ZIRK_VECTOR &point, bool rightHanded);
// Returns the position, velocity and directions of `source` relative to a listener, in the same coordinates.
ZIRK_3D_ATTRIBUTES calculateRelativeAttributes(const PlaybackListener &listener, const ZIRK_3D_ATTRIBUTES &source,
                                               bool rightHanded);
// Like calculateRelativeAttributes, but the distance is that from the listener's attenuation position.
ZIRK_3D_ATTRIBUTES calculateListenerRelativeAttributes(const PlaybackListener &listener,
                                                       const ZIRK_3D_ATTRIBUTES &source, bool rightHanded);
// The inverse of calculateRelativePosition: converts a relative position to world coordinates.
ZIRK_VECTOR transformPoint(const ZIRK_3D_ATTRIBUTES &origin, const ZIRK_VECTOR &point, bool rightHanded);
