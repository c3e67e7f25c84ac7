// Halts at sustain points, key-offs and seeks. After a halt, the timeline continues as after a seek to its present
// position.
#include "instrument/instrument.h"
#include "instrument/timeline_pass.h"
#include "playback/bus.h"

// The first active sustain point in the window that has no key-off left to release it.
const SustainPoint *TimelineInstance::nextSustainPoint(const TickWindow &window) const
{
    int keyOffs = mKeyOffs;
    for (const SustainPoint &point : mModel.mSustainPoints)
        if (window.contains(point.position) && point.conditions.evaluateParameters(mStage) && keyOffs-- <= 0)
            return &point;
    return nullptr;
}

void TimelineInstance::updateKeyOffCounter(const TickWindow &window)
{
    for (const SustainPoint &point : mModel.mSustainPoints)
        if (mKeyOffs > 0 && window.contains(point.position) && point.conditions.evaluateParameters(mStage))
            --mKeyOffs;
}

ZIRK_RESULT TimelineInstance::sustainAt(const SustainPoint &point, const TimelineAnchor &anchor)
{
    const TimelineAnchor halt = anchor.movedTo(point.position, mCore.mRate);
    const InstrumentInstanceManager &manager = mStage.timeLockedInstruments();
    for (InstrumentInstance *instrument : manager.instances())
    {
        const ClockTime clock = manager.clockFor(*instrument, halt.clock), stop = instrument->getStopTime();
        if (!stop || stop >= clock) // if not, a jump cuts the instrument off before the halt
            instrument->savePlaylistPlaces(clock, mSustainedPlaylists);
    }
    ZIRK_TRY(mStage.deactivateTimeLockedTriggers(halt.clock, true));
    return addRecord({halt, CursorRecord::Sustain});
}

ZIRK_RESULT TimelineInstance::keyOff(ClockTime horizon)
{
    ++mKeyOffs;
    return latestRecord().kind == CursorRecord::Sustain ? cancelSustain(horizon) : ZIRK_OK;
}

// Leaves the halt. The next scheduling then passes the sustain point, and uses up a key-off if there is one.
ZIRK_RESULT TimelineInstance::cancelSustain(ClockTime horizon)
{
    return seekToImpl(latestRecord().position, horizon, true);
}

ZIRK_RESULT TimelineInstance::seekTo(Ticks position, ClockTime horizon)
{
    return seekToImpl(position, horizon, false);
}

ZIRK_RESULT TimelineInstance::seekToImpl(Ticks position, ClockTime horizon, bool fromSustain)
{
    const ClockTime now = mStage.clock();
    if (!mStage.isTimelineActive())
    {
        mCursor = position;
        publishPosition();
        return ZIRK_OK;
    }
    const bool isClockStopped = mStage.isClockStoppedInPass();
    ClockTime when = now + scheduleDelay(Change::Seek);
    ClockTime stop = isClockStopped ? now : when; // a paused event isn't heard at its old position again
    if (fromSustain)
    {
        stop = when = std::max(when, latestRecord().clock); // the halt may lie ahead
        mStage.cancelHalt(when);
    }
    else
    {
        ZIRK_TRY(planAhead(stop)); // until then the old position is heard
        mStage.cancelPlannedEnds(stop);
        ZIRK_TRY(mStage.truncateTriggers(stop));
        ZIRK_TRY(mStage.deactivateTimeLockedTriggers(stop, false));
    }
    if (fromSustain || !isClockStopped)
        ZIRK_TRY(crossfadeInto(position, when));
    for (const TriggerRecord &place : mModel.triggered())
        if (position < place.start || position >= place.end())
            ZIRK_TRY(mStage.deactivateTriggerForTimeline(place.instrument, stop, false, kMainSlot));
    // A transition may be planned to its end, but still be heard.
    for (const TransitionRegion &region : mModel.mTransitionRegions)
        ZIRK_TRY(stopInstruments(region.mTimeline.triggered(), stop, false, kMainSlot));
    clearRecordsAfter(stop);
    ZIRK_TRY(clearTransition(stop));
    if (!fromSustain)
    {
        mPendingSeek = {when, position};
        mSeekHeardClock = stop;
    }
    mTempoMarker = -1;
    ZIRK_TRY(addSeekRecord({std::max(when, latestRecord().clock), position}));
    const ZIRK_RESULT result = performScheduling(fromSustain ? State::Released : State::Sought, horizon);
    mLastUpdateClock = now;
    publishPosition();
    ZIRK_TRY(refreshControllers());
    return result;
}
