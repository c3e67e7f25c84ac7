#include "playback/listeners.h"
#include "runtime/debug.h"

#include <algorithm>
#include <utility>

ZIRK_RESULT Listeners::setCount(int count)
{
    ZIRK_ASSERT_TEXT(count >= 1 && count <= kMaxListeners, "numlisteners >= 1 && numlisteners <= 8",
                     ZIRK_ERR_BAD_ARGUMENT);
    if (std::exchange(mCount, count) != count)
        mListeners[0].hasChanged = true; // all events must be placed again for the new set of listeners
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
    ListenerWeights result;
    int closestFirst[kMaxListeners]; // indices of the listeners, sorted by distance
    for (int i = 0; i < mCount; ++i)
    {
        const ZIRK_VECTOR toEvent = event.attributes.position - mListeners[i].distancePosition();
        // The square of a very large distance may be infinite or NaN. NaN would break the sorting.
        const float squared = dot(toEvent, toEvent);
        result.squaredDistances[i] = squared < 3.4e38f ? squared : 3.4e38f;
        // Inserts the listener into the sorted list, before all listeners that are further away.
        int rank = i;
        for (; rank > 0 && result.squaredDistances[closestFirst[rank - 1]] > result.squaredDistances[i]; --rank)
            closestFirst[rank] = closestFirst[rank - 1];
        closestFirst[rank] = i;
    }
    if (mCount == 1)
    {
        result.weights[0] = 1;
        return result;
    }

    float sum = 0;
    for (int i = 0; i < mCount && sum < 1; ++i)
    {
        const int closest = closestFirst[i];
        if (mListeners[closest].weight > 0 && event.listenerMask >> closest & 1)
            sum += result.weights[closest] = std::min(1 - sum, mListeners[closest].weight);
    }
    if (sum < 0.99f)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "PlaybackSystem", "getClosestListenerInfo",
                 "Detected incorrect listener weight/mask values. Combined weight is %0.2f (should be >= 1.0).\n", sum);
    return result;
}

float Listeners::calculateListenerDistance(const Event3DState &event) const
{
    const ListenerWeights weights = getClosestListenerInfo(event);
    float distance = 0;
    for (int i = 0; i < mCount; ++i)
        distance += std::sqrt(weights.squaredDistances[i]) * weights.weights[i];
    return distance;
}

ZIRK_VECTOR sanitizePosition(const ZIRK_VECTOR &position)
{
    return {std::clamp(position.x, -kMaxDistance, kMaxDistance), std::clamp(position.y, -kMaxDistance, kMaxDistance),
            std::clamp(position.z, -kMaxDistance, kMaxDistance)};
}

// Returns a vector of length 1 with the same direction. `v` is first divided by its largest coordinate, so that the
// squares in length() neither overflow nor become 0.
static ZIRK_VECTOR normalized(const ZIRK_VECTOR &v)
{
    const float largest = std::max({std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)});
    const ZIRK_VECTOR scaled = {v.x / largest, v.y / largest, v.z / largest};
    return scaled * (1 / length(scaled));
}

ZIRK_3D_ATTRIBUTES sanitizeAttributes(const ZIRK_3D_ATTRIBUTES &hostAttributes, const ZIRK_VECTOR &lastUp)
{
    ZIRK_3D_ATTRIBUTES sanitized = {sanitizePosition(hostAttributes.position),
                                    sanitizePosition(hostAttributes.velocity), normalized(hostAttributes.forward),
                                    normalized(hostAttributes.up)};
    // Uses the first `up` that isn't parallel to `forward`.
    const ZIRK_VECTOR &forward = sanitized.forward;
    for (const ZIRK_VECTOR &up : {sanitized.up, lastUp, ZIRK_VECTOR{0, 0, 1}, ZIRK_VECTOR{0, 1, 0}})
        if (const ZIRK_VECTOR perpendicular = up - forward * dot(up, forward);
            dot(perpendicular, perpendicular) > 1e-6f)
        {
            sanitized.up = normalized(perpendicular);
            break;
        }
    return sanitized;
}

namespace
{
// The local axes of a listener or an event, in world coordinates. If the host's coordinates are right-handed, `forward`
// points backwards.
struct LocalAxes
{
    LocalAxes(const ZIRK_3D_ATTRIBUTES &attributes, bool rightHanded)
        : forward(rightHanded ? attributes.forward * -1 : attributes.forward),
          up(attributes.up),
          right(cross(up, forward))
    {
    }
    LocalAxes(const PlaybackListener &listener, bool rightHanded) : LocalAxes(listener.attributes, rightHanded)
    {
        if (!listener.isPlaced) // the host hasn't set the listener's attributes yet
            right = {1, 0, 0};
    }
    // Converts a vector from world coordinates. To get a relative position, callers convert both positions and then
    // subtract them, so that equal positions give exactly 0.
    ZIRK_VECTOR toLocal(const ZIRK_VECTOR &v) const { return {dot(right, v), dot(up, v), dot(forward, v)}; }

    ZIRK_VECTOR forward, up, right;
};
} // namespace

ZIRK_VECTOR calculateRelativePosition(const ZIRK_3D_ATTRIBUTES &origin, const ZIRK_VECTOR &point, bool rightHanded)
{
    const LocalAxes axes(origin, rightHanded);
    return axes.toLocal(point) - axes.toLocal(origin.position);
}

ZIRK_VECTOR transformPoint(const ZIRK_3D_ATTRIBUTES &origin, const ZIRK_VECTOR &relative, bool rightHanded)
{
    const LocalAxes axes(origin, rightHanded);
    return origin.position + axes.right * relative.x + axes.up * relative.y + axes.forward * relative.z;
}

ZIRK_3D_ATTRIBUTES calculateRelativeAttributes(const PlaybackListener &listener, const ZIRK_3D_ATTRIBUTES &source,
                                               bool rightHanded)
{
    const LocalAxes axes(listener, rightHanded);
    const ZIRK_3D_ATTRIBUTES &listenerAttributes = listener.attributes;
    return {axes.toLocal(source.position) - axes.toLocal(listenerAttributes.position),
            axes.toLocal(source.velocity) - axes.toLocal(listenerAttributes.velocity), axes.toLocal(source.forward),
            axes.toLocal(source.up)};
}

ZIRK_3D_ATTRIBUTES calculateListenerRelativeAttributes(const PlaybackListener &listener,
                                                       const ZIRK_3D_ATTRIBUTES &source, bool rightHanded)
{
    // The adjusted source lies in the same direction from the listener, but as far away as the source is from the
    // attenuation position.
    ZIRK_3D_ATTRIBUTES adjustedSource = source;
    if (listener.hasAttenuationPosition)
    {
        const ZIRK_VECTOR toEvent = source.position - listener.attributes.position;
        const float distanceToListener = length(toEvent);
        const ZIRK_VECTOR direction =
            distanceToListener > 0 ? toEvent * (1 / distanceToListener) : listener.attributes.forward;
        adjustedSource.position =
            listener.attributes.position + direction * length(source.position - listener.attenuationPosition);
    }
    return calculateRelativeAttributes(listener, adjustedSource, rightHanded);
}
