#include "playback/listeners.h"
#include "runtime/debug.h"

#include <algorithm>
#include <utility>

ZIRK_RESULT Listeners::setCount(int count)
{
    ZIRK_ASSERT_TEXT(count >= 1 && count <= kMaxListeners, "numlisteners >= 1 && numlisteners <= 8",
                     ZIRK_ERR_BAD_ARGUMENT);
    if (std::exchange(mCount, count) != count)
        mListeners[0].hasChanged = true; // events are heard from other places now
    return ZIRK_OK;
}

bool Listeners::haveChanged() const
{
    return std::any_of(mListeners, mListeners + mCount, [](const PlaybackListener &each) { return each.hasChanged; });
}

void Listeners::clearChanges()
{
    for (int i = 0; i < mCount; ++i)
        mListeners[i].hasChanged = false;
}

ListenerWeights Listeners::getClosestListenerInfo(const Event3DState &event) const
{
    ListenerWeights shares;
    int byDistance[kMaxListeners];
    for (int i = 0; i < mCount; ++i)
    {
        const ZIRK_VECTOR way = event.attributes.position - mListeners[i].distancePosition();
        // The square of a very large distance may be no number, which must not upset the order.
        const float squared = dot(way, way);
        shares.squaredDistances[i] = squared < 3.4e38f ? squared : 3.4e38f;
        int place = i;
        for (; place > 0 && shares.squaredDistances[byDistance[place - 1]] > shares.squaredDistances[i]; --place)
            byDistance[place] = byDistance[place - 1];
        byDistance[place] = i;
    }
    if (mCount == 1)
    {
        shares.weights[0] = 1;
        return shares;
    }

    float sum = 0;
    for (int i = 0; i < mCount && sum < 1; ++i)
    {
        const int closest = byDistance[i];
        if (mListeners[closest].weight > 0 && event.listenerMask >> closest & 1)
            sum += shares.weights[closest] = std::min(1 - sum, mListeners[closest].weight);
    }
    if (sum < 0.99f)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "PlaybackSystem", "getClosestListenerInfo",
                 "Detected incorrect listener weight/mask values. Combined weight is %0.2f (should be >= 1.0).\n", sum);
    return shares;
}

float Listeners::calculateListenerDistance(const Event3DState &event) const
{
    const ListenerWeights shares = getClosestListenerInfo(event);
    float distance = 0;
    for (int i = 0; i < mCount; ++i)
        distance += std::sqrt(shares.squaredDistances[i]) * shares.weights[i];
    return distance;
}

ZIRK_VECTOR sanitizePosition(const ZIRK_VECTOR &place)
{
    return {std::clamp(place.x, -kFar, kFar), std::clamp(place.y, -kFar, kFar), std::clamp(place.z, -kFar, kFar)};
}

// The same direction, with a length of 1.
static ZIRK_VECTOR directionOf(const ZIRK_VECTOR &v)
{
    const float largest = std::max({std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)});
    const ZIRK_VECTOR scaled = {v.x / largest, v.y / largest, v.z / largest};
    return scaled * (1 / length(scaled));
}

ZIRK_3D_ATTRIBUTES sanitizeAttributes(const ZIRK_3D_ATTRIBUTES &given, const ZIRK_VECTOR &lastUp)
{
    ZIRK_3D_ATTRIBUTES usable = {sanitizePosition(given.position), sanitizePosition(given.velocity),
                                 directionOf(given.forward), directionOf(given.up)};
    const ZIRK_VECTOR &forward = usable.forward;
    for (const ZIRK_VECTOR &up : {usable.up, lastUp, ZIRK_VECTOR{0, 0, 1}, ZIRK_VECTOR{0, 1, 0}})
        if (const ZIRK_VECTOR across = up - forward * dot(up, forward); dot(across, across) > 1e-6f)
        {
            usable.up = directionOf(across);
            break;
        }
    return usable;
}

namespace
{
// The axes of somebody who looks along `forward`.
struct Frame
{
    Frame(const ZIRK_3D_ATTRIBUTES &at, bool rightHanded)
        : forward(rightHanded ? at.forward * -1 : at.forward), up(at.up), right(cross(up, forward))
    {
    }
    Frame(const PlaybackListener &listener, bool rightHanded) : Frame(listener.attributes, rightHanded)
    {
        if (!listener.isPlaced)
            right = {1, 0, 0};
    }
    // Multiplies before it subtracts, so that two equal positions are exactly 0 apart.
    ZIRK_VECTOR toLocal(const ZIRK_VECTOR &v) const { return {dot(right, v), dot(up, v), dot(forward, v)}; }

    ZIRK_VECTOR forward, up, right;
};
} // namespace

ZIRK_VECTOR calculateRelativePosition(const ZIRK_3D_ATTRIBUTES &frame, const ZIRK_VECTOR &point, bool rightHanded)
{
    const Frame axes(frame, rightHanded);
    return axes.toLocal(point) - axes.toLocal(frame.position);
}

ZIRK_VECTOR transformPoint(const ZIRK_3D_ATTRIBUTES &frame, const ZIRK_VECTOR &point, bool rightHanded)
{
    const Frame axes(frame, rightHanded);
    return frame.position + axes.right * point.x + axes.up * point.y + axes.forward * point.z;
}

ZIRK_3D_ATTRIBUTES calculateRelativeAttributes(const PlaybackListener &listener, const ZIRK_3D_ATTRIBUTES &source,
                                               bool rightHanded)
{
    const Frame axes(listener, rightHanded);
    const ZIRK_3D_ATTRIBUTES &at = listener.attributes;
    return {axes.toLocal(source.position) - axes.toLocal(at.position),
            axes.toLocal(source.velocity) - axes.toLocal(at.velocity), axes.toLocal(source.forward),
            axes.toLocal(source.up)};
}

ZIRK_3D_ATTRIBUTES calculateListenerRelativeAttributes(const PlaybackListener &listener,
                                                       const ZIRK_3D_ATTRIBUTES &source, bool rightHanded)
{
    ZIRK_3D_ATTRIBUTES moved = source;
    if (listener.hasAttenuationPosition)
    {
        const ZIRK_VECTOR way = source.position - listener.attributes.position;
        const float seen = length(way);
        const ZIRK_VECTOR direction = seen > 0 ? way * (1 / seen) : listener.attributes.forward;
        moved.position =
            listener.attributes.position + direction * length(source.position - listener.attenuationPosition);
    }
    return calculateRelativeAttributes(listener, moved, rightHanded);
}
