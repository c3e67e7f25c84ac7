#include "playback/eventposition.h"
#include "model/event.h"
#include "playback/effect.h"
#include "playback/playbackcore.h"
#include "zirk.hpp"

#include <cfloat>
#include <cmath>

EventPosition::EventPosition(const PlaybackCore &core, const EventModel &event)
    : mAuthoredRange{event.mMinimumDistance, event.mMaximumDistance}, mCore(core)
{
}

void EventPosition::setAttributes(const ZIRK_3D_ATTRIBUTES &attributes)
{
    mState.attributes = sanitizeAttributes(attributes, mState.attributes.up);
    mState.hasChanged = true;
}

void EventPosition::setListenerMask(uint32_t mask)
{
    mState.listenerMask = mask;
    mState.hasChanged = true;
}

bool EventPosition::hasChanged() const
{
    return mState.hasChanged || mCore.mListeners.haveChanged();
}

bool EventPosition::mayDistanceHaveChanged()
{
    return mState.hasChanged || (mCore.mListeners.haveChanged() && listenerDistance() != mLastListenerDistance);
}

float EventPosition::listenerDistance()
{
    if (mListenerDistance < 0 || hasChanged())
        mListenerDistance = mCore.mListeners.calculateListenerDistance(mState);
    return mListenerDistance;
}

ZIRK_RESULT EventPosition::update()
{
    if (!mEffects.isEmpty())
        ZIRK_TRY(tellEffects({mEffects.begin(), mEffects.end()}));
    ZIRK_TRY(updateDoppler());
    mListenerDistance = -1;
    mState.hasChanged = false;
    mLastListenerDistance = listenerDistance();
    return ZIRK_OK;
}

// --- The range of distances.

float EventPosition::maximumDistance() const
{
    return mHostRange.maximum >= 0 ? mHostRange.maximum : mAuthoredRange.maximum;
}

float EventPosition::minimumDistance() const
{
    return std::min(mHostRange.minimum >= 0 ? mHostRange.minimum : mAuthoredRange.minimum, maximumDistance());
}

ZIRK_RESULT EventPosition::setRangeLimit(float &limit, float value)
{
    // The next update recalculates the event's distance parameters, which depend on this range.
    mState.hasChanged |= std::exchange(limit, value) != value;
    for (EffectInstance *effect : mEffects)
        ZIRK_TRY(effect->setAttenuationRange(minimumDistance(), maximumDistance()));
    return ZIRK_OK;
}

// --- Effects.

ZIRK_RESULT EventPosition::addEffect(EffectInstance &effect, bool tellsNow)
{
    ZIRK_TRY(mEffects.pushBack(&effect));
    if (!tellsNow)
        return ZIRK_OK;
    ZIRK_TRY(effect.setAttenuationRange(minimumDistance(), maximumDistance()));
    EffectInstance *const added = &effect;
    return tellEffects({&added, 1});
}

ZIRK_RESULT EventPosition::startPanners()
{
    for (EffectInstance *effect : mEffects)
        ZIRK_TRY(effect->notifyPanStart());
    return ZIRK_OK;
}

// Tells the effects where the event is, as seen from each listener that hears the event.
ZIRK_RESULT EventPosition::tellEffects(std::span<EffectInstance *const> effects) const
{
    const Listeners &listeners = mCore.mListeners;
    const ZIRK_3D_ATTRIBUTES &attributes = mState.attributes;
    ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI forAllListeners = {};
    forAllListeners.absolute = attributes;
    float closestDistanceSquared = FLT_MAX;
    bool isHeard = false;
    for (int i = 0; i < listeners.count(); ++i)
        if (mState.listenerMask >> i & 1)
        {
            ZIRK_3D_ATTRIBUTES &relative = forAllListeners.relative[forAllListeners.numlisteners];
            relative = calculateListenerRelativeAttributes(listeners[i], attributes, mCore.mRightHanded);
            forAllListeners.weight[forAllListeners.numlisteners++] = listeners[i].weight;
            // A listener with the weight 0 hears nothing. If there is only one listener, its weight doesn't matter.
            if (listeners[i].weight <= 0 && listeners.count() > 1)
                continue;
            closestDistanceSquared = std::min(closestDistanceSquared, dot(relative.position, relative.position));
            isHeard = true;
        }
    if (!isHeard)
        forAllListeners.numlisteners = 0;
    if (forAllListeners.numlisteners == 0)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "EventInstance", "update3DAttributes",
                 "Event has a listener mask with no active listeners.\n");
    // If there are several listeners, a unit that supports only one gets a position straight ahead, at the distance of
    // the closest listener.
    ZIRK_DSP_PARAMETER_3DATTRIBUTES forOneListener = {forAllListeners.relative[0], attributes};
    if (forAllListeners.numlisteners != 1)
    {
        const float ahead = mCore.mRightHanded ? -1.0f : 1.0f;
        forOneListener.relative = {
            {0, 0, ahead * std::sqrt(closestDistanceSquared)}, {0, 0, 0}, {0, 0, ahead}, {0, 1, 0}};
    }
    for (EffectInstance *effect : effects)
        ZIRK_TRY(effect->handleEventPositionChange(forOneListener, forAllListeners));
    return ZIRK_OK;
}

// --- The Doppler effect.

ZIRK_RESULT EventPosition::setDopplerStrength(float strength)
{
    mDopplerStrength = strength;
    return updateDoppler();
}

// The pitch rises by at most two octaves, and is never 0: an event that stands still would never end. Both matter when
// an event approaches at the speed of sound or faster, like a bullet, or when the host has moved it to another place.
ZIRK_RESULT EventPosition::updateDoppler()
{
    float factor = 1;
    if (mDopplerStrength != 0)
    {
        constexpr float kMaxShift = 4; // factor of the pitch: two octaves
        float dopplerScale, distanceFactor;
        ZIRK_TRY(mCore.mSystem->get3DSettings(&dopplerScale, &distanceFactor, nullptr));
        const float velocityScale = dopplerScale / distanceFactor * mDopplerStrength;
        const Listeners &listeners = mCore.mListeners;
        // The closest listener has the greatest influence. Listeners that are far away can have the weight 0.
        const ListenerWeights listenerWeights = listeners.getClosestListenerInfo(mState);
        float sumOfWeights = 0, sumOfWeightedShifts = 0;
        for (int i = 0; i < listeners.count(); ++i)
        {
            const ZIRK_VECTOR fromListener = mState.attributes.position - listeners[i].distancePosition();
            const float distance = length(fromListener);
            const ZIRK_VECTOR directionFromListener = distance > 0 ? fromListener * (1 / distance) : ZIRK_VECTOR{};
            const auto relativeSpeedOfSound = [&](const ZIRK_VECTOR &velocity) {
                return std::max(kSpeedOfSound + dot(directionFromListener, velocity) * velocityScale,
                                kSpeedOfSound / kMaxShift);
            };
            const float relativeToEvent = relativeSpeedOfSound(mState.attributes.velocity);
            const float relativeToListener = relativeSpeedOfSound(listeners[i].attributes.velocity);
            const float shift = std::min(relativeToListener / relativeToEvent, kMaxShift);
            sumOfWeights += listenerWeights.weights[i];
            sumOfWeightedShifts += listenerWeights.weights[i] * shift;
        }
        // An event that no listener hears keeps its pitch. With the pitch 0, it would never end.
        if (sumOfWeights > 0)
            factor = sumOfWeightedShifts / sumOfWeights;
    }
    mDopplerFactor = factor;
    return ZIRK_OK;
}
