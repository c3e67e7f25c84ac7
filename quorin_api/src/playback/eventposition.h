// Where an event is, as its listeners hear it: its distance, the Doppler effect of its movement, and the effects that
// must know its position, such as panners.
#pragma once
#include "container/array.h"
#include "playback/listeners.h"

#include <span>

class EffectInstance;
class EventModel;
class PlaybackCore;

class EventPosition
{
public:
    EventPosition(const PlaybackCore &core, const EventModel &event);

    const Event3DState &state() const { return mState; }
    void setAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
    void setListenerMask(uint32_t mask); // bit i: listener i hears the event
    void markChanged() { mState.hasChanged = true; }
    bool hasChanged() const;       // since the last update, also if only the listeners have moved
    bool mayDistanceHaveChanged(); // since the last update
    // The distance to the listeners. With several listeners, this is a mean in which the closest ones count most.
    float listenerDistance();
    // Passes the position on to the effects, and calculates the Doppler effect.
    ZIRK_RESULT update();

    // --- The event becomes softer between these two distances.
    float minimumDistance() const;
    float maximumDistance() const;
    struct Range
    {
        float minimum, maximum;
    };
    Range mAuthoredRange;
    Range mHostRange = {-1, -1};                          // replaces mAuthoredRange; below 0: not set
    ZIRK_RESULT setRangeLimit(float &limit, float value); // `limit`: in one of the two ranges

    // --- The Doppler effect.
    ZIRK_RESULT setDopplerStrength(float strength);        // as authored; 0: off
    float dopplerFactor() const { return mDopplerFactor; } // factor of the event's pitch

    // --- Effects. `tellsNow`: the effect needs the position now, because the event plays already.
    ZIRK_RESULT addEffect(EffectInstance &effect, bool tellsNow);
    void removeEffect(EffectInstance &effect) { mEffects.remove(&effect); }
    ZIRK_RESULT startPanners(); // they jump to their new position instead of moving there

private:
    ZIRK_RESULT tellEffects(std::span<EffectInstance *const> effects) const;
    ZIRK_RESULT updateDoppler();

    const PlaybackCore &mCore;
    Event3DState mState;
    float mListenerDistance = -1;     // below 0: not known
    float mLastListenerDistance = -1; // at the last update
    float mDopplerStrength = 0, mDopplerFactor = 1;
    DynamicArray<EffectInstance *> mEffects;
};
