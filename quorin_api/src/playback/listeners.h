// The 3D listeners of the event runtime, and the positions of events relative to them. The engine has listeners of its
// own, with the same positions, for its 3D channels.
#pragma once
#include "core/vector.h"
#include "zirk_common.h"

constexpr int kMaxListeners = 8;

// The attributes of a listener or event that the host hasn't placed: at the origin, at rest, facing the positive z
// axis.
constexpr ZIRK_3D_ATTRIBUTES kDefaultPosition = {{0, 0, 0}, {0, 0, 0}, {0, 0, 1}, {0, 1, 0}};

// A listener as the host has set it.
struct PlaybackListener
{
    ZIRK_3D_ATTRIBUTES attributes = kDefaultPosition;
    ZIRK_VECTOR attenuationPosition = {};
    // If true, distances are measured from attenuationPosition, while directions are still seen from the listener.
    bool hasAttenuationPosition = false;
    float weight = 1;        // 0 to 1: how much the listener counts if there are several listeners
    bool hasChanged = false; // the listener has changed since the last update pass
    // Whether the host has set `attributes`. Until then, the positive x axis always points to the listener's right,
    // even if the host's coordinates are right-handed. (With them, kDefaultPosition alone would give the left side.)
    bool isPlaced = false;

    // The position from which the distances of events are measured.
    const ZIRK_VECTOR &distancePosition() const
    {
        return hasAttenuationPosition ? attenuationPosition : attributes.position;
    }
};

// The event's position, and which listeners hear it.
struct Event3DState
{
    ZIRK_3D_ATTRIBUTES attributes = kDefaultPosition;
    uint32_t listenerMask = UINT32_MAX; // a bit for each listener that hears the event
    bool hasChanged = false;            // instruments, effects and parameters don't know this state yet
};

// How much each listener counts for one event.
struct ListenerWeights
{
    // 0 to 1 for each listener. Normally, the sum is 1. The sum can be lower if the weights that the host has set are
    // low, or if the event's mask excludes listeners.
    float weights[kMaxListeners] = {};
    float squaredDistances[kMaxListeners] = {}; // squares of the distances from the event
};

// All listeners of the event runtime.
class Listeners
{
public:
    ZIRK_RESULT setCount(int count);
    int count() const { return mCount; }
    PlaybackListener &operator[](int index) { return mListeners[index]; }
    const PlaybackListener &operator[](int index) const { return mListeners[index]; }

    bool haveChanged() const;
    void clearChanges();

    // Returns the weights of all listeners for this event. The closest listener gets its weight first, then the next
    // one, until the sum is 1. Listeners that are further away get the weight 0. If the sum stays below 1, each call
    // logs a warning.
    ListenerWeights getClosestListenerInfo(const Event3DState &event) const;
    // Returns the sum of the listeners' distances, each multiplied by its weight from getClosestListenerInfo.
    float calculateListenerDistance(const Event3DState &event) const;

private:
    int mCount = 1;
    PlaybackListener mListeners[kMaxListeners];
};

// Makes the host's values safe for calculations: directions get length 1, `up` becomes perpendicular to `forward`, and
// positions and velocities are limited so that distances don't overflow. If `up` is parallel to `forward`, `lastUp`
// replaces it.
ZIRK_3D_ATTRIBUTES sanitizeAttributes(const ZIRK_3D_ATTRIBUTES &hostAttributes, const ZIRK_VECTOR &lastUp);
ZIRK_VECTOR sanitizePosition(const ZIRK_VECTOR &position); // limits each coordinate to +/- kMaxDistance

// Returns the position of `point` relative to a listener or an event at `origin`: x to the right, y up, and z ahead or,
// if `rightHanded` is true, backwards. `rightHanded`: whether the host's coordinates are right-handed.
ZIRK_VECTOR calculateRelativePosition(const ZIRK_3D_ATTRIBUTES &origin, const ZIRK_VECTOR &point, bool rightHanded);
// Returns the position, velocity and directions of `source` relative to a listener, in the same coordinates.
ZIRK_3D_ATTRIBUTES calculateRelativeAttributes(const PlaybackListener &listener, const ZIRK_3D_ATTRIBUTES &source,
                                               bool rightHanded);
// Like calculateRelativeAttributes, but for attenuation: the direction is still that from the listener, while the
// distance is measured from the listener's attenuation position, if it has one.
ZIRK_3D_ATTRIBUTES calculateListenerRelativeAttributes(const PlaybackListener &listener,
                                                       const ZIRK_3D_ATTRIBUTES &source, bool rightHanded);
// The inverse of calculateRelativePosition: converts a relative position to world coordinates.
ZIRK_VECTOR transformPoint(const ZIRK_3D_ATTRIBUTES &origin, const ZIRK_VECTOR &relative, bool rightHanded);
