// The listeners of a runtime, and the geometry between them and events. The engine has its own copy for its 3D sounds.
#pragma once
#include "core/vector.h"
#include "zirk_common.h"

constexpr int kMaxListeners = 8;

constexpr ZIRK_3D_ATTRIBUTES kDefaultPosition = {{0, 0, 0}, {0, 0, 0}, {0, 0, 1}, {0, 1, 0}};

struct PlaybackListener
{
    ZIRK_3D_ATTRIBUTES attributes = kDefaultPosition;
    ZIRK_VECTOR attenuationPosition = {};
    // Whether attenuationPosition is set. Distances are then measured from there, and directions from the listener.
    bool hasAttenuationPosition = false;
    float weight = 1;
    bool hasChanged = false; // since the last pass
    // False until the host has placed the listener: until then x points right, whichever way z points.
    bool isPlaced = false;

    const ZIRK_VECTOR &distancePosition() const
    {
        return hasAttenuationPosition ? attenuationPosition : attributes.position;
    }
};

// Where an event is.
struct Event3DState
{
    ZIRK_3D_ATTRIBUTES attributes = kDefaultPosition;
    uint32_t listenerMask = UINT32_MAX; // a bit for each listener that hears it
    bool hasChanged = false;
};

struct ListenerWeights
{
    float weights[kMaxListeners] = {}; // their sum is 1, unless weights or masks leave a gap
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

    // How much each listener counts for an event. The closest listeners count first, until the sum of their weights is
    // 1.
    ListenerWeights getClosestListenerInfo(const Event3DState &event) const;
    // The distance to the listeners: a mean of their distances, weighted by these shares.
    float calculateListenerDistance(const Event3DState &event) const;

private:
    int mCount = 1;
    PlaybackListener mListeners[kMaxListeners];
};

// Makes the host's values safe for calculations: directions get length 1, `up` gets a right angle to `forward`, and
// positions are limited so that distances don't overflow. `lastUp` replaces an `up` that points along `forward`.
ZIRK_3D_ATTRIBUTES sanitizeAttributes(const ZIRK_3D_ATTRIBUTES &given, const ZIRK_VECTOR &lastUp);
ZIRK_VECTOR sanitizePosition(const ZIRK_VECTOR &place);

// The position of `point` as seen from `frame`: x to the right, y up, z ahead. `rightHanded` systems count z backwards.
ZIRK_VECTOR calculateRelativePosition(const ZIRK_3D_ATTRIBUTES &frame, const ZIRK_VECTOR &point, bool rightHanded);
// The same for the position, velocity and directions of `source`, relative to a listener.
ZIRK_3D_ATTRIBUTES calculateRelativeAttributes(const PlaybackListener &listener, const ZIRK_3D_ATTRIBUTES &source,
                                               bool rightHanded);
// Like calculateRelativeAttributes, but the distance is that from the listener's attenuation position.
ZIRK_3D_ATTRIBUTES calculateListenerRelativeAttributes(const PlaybackListener &listener,
                                                       const ZIRK_3D_ATTRIBUTES &source, bool rightHanded);
// The inverse of calculateRelativePosition: converts coordinates relative to `frame` to world coordinates.
ZIRK_VECTOR transformPoint(const ZIRK_3D_ATTRIBUTES &frame, const ZIRK_VECTOR &point, bool rightHanded);
