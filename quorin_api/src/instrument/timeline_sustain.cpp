// Halts, key-offs and seeks. After a halt, the timeline continues like after a seek to its present position. Both must
// take back what is scheduled but not heard yet.
#include "instrument/timeline_pass.h"
#include "instrument/triggers.h"
#include "playback/bus.h"
#include "playback/parameter.h"

bool TimelineInstance::areConditionsMet(const SustainPoint &point) const
{
    return point.conditions.evaluateParameters(ParametersAhead(mEvent, {.position = point.position}));
}

// Returns the first sustain point in the window at which the timeline halts. Each unused key-off lets the timeline pass
// one sustain point.
const SustainPoint *TimelineInstance::nextSustainPoint(const TickWindow &window) const
{
    int keyOffs = mUnusedKeyOffs;
    for (const SustainPoint &point : mModel.mSustainPoints)
        if (window.contains(point.position) && areConditionsMet(point) && keyOffs-- <= 0)
            return &point;
    return nullptr;
}

void TimelineInstance::updateKeyOffCounter(const TickWindow &window)
{
    for (const SustainPoint &point : mModel.mSustainPoints)
        if (mUnusedKeyOffs > 0 && window.contains(point.position) && areConditionsMet(point))
            --mUnusedKeyOffs;
}

int TimelineInstance::keyOffsAfter(Ticks position) const
{
    const bool isHaltAhead = !mRecords.isEmpty() && latestRecord().kind == CursorRecord::Sustain;
    const int jumpsAhead = mRecords.count() - (isHaltAhead ? 1 : 0);
    if (jumpsAhead > 0) // the cursor won't reach mLastSchedulePoint from here
        return mUnusedKeyOffs;
    // The timeline is scheduled ahead, and has already used up key-offs for the sustain points up to there.
    const auto hasUsedKeyOff = [&](const SustainPoint &point)
    {
        return TickWindow{position, mLastSchedulePoint}.contains(point.position) &&
               point.conditions.evaluateParameters(mEvent);
    };
    return mUnusedKeyOffs +
           int(std::count_if(mModel.mSustainPoints.begin(), mModel.mSustainPoints.end(), hasUsedKeyOff));
}

ZIRK_RESULT TimelineInstance::haltAt(const SustainPoint &point, const TimelineAnchor &anchor)
{
    const TimelineAnchor halt = anchor.movedTo(point.position, mCore.mRate);
    for (InstrumentInstance *instrument : mTriggers.timeLocked().instances())
    {
        const ClockTime haltClock = instrument->trackClock().fromOuter(halt.clock),
                        stopClock = instrument->getStopTime();
        if (!stopClock || stopClock >= haltClock) // otherwise, a jump cuts the instrument off earlier
            instrument->savePlaylistPositions(haltClock, mPlaylistsAtHalt);
    }
    ZIRK_TRY(mTriggers.halt(halt.clock));
    return addRecord({halt, CursorRecord::Sustain});
}

ZIRK_RESULT TimelineInstance::keyOff(ClockTime horizon)
{
    ++mUnusedKeyOffs;
    return latestRecord().kind == CursorRecord::Sustain ? cancelSustain(horizon) : ZIRK_OK;
}

// Leaves the halt. The next scheduling then passes the sustain point, and uses up a key-off if there is one.
ZIRK_RESULT TimelineInstance::cancelSustain(ClockTime horizon)
{
    const CursorRecord halt = latestRecord();
    const ClockTime clock =
        std::max(mEvent.clock() + scheduleDelay(Change::Seek), halt.clock); // the halt can lie ahead
    mTriggers.cancelHalt(clock);
    ZIRK_TRY(crossfadeInto(halt.position, clock));
    clearRecordsAfter(clock);
    return continueAt({clock, halt.position}, Arrival::HaltEnd, horizon);
}

ZIRK_RESULT TimelineInstance::seekTo(Ticks position, ClockTime horizon)
{
    if (!mEvent.isTimelineActive())
    {
        mCursor = position;
        publishPosition();
        return ZIRK_OK;
    }
    const ClockTime now = mEvent.clock();
    const bool isClockStopped = mEvent.isClockStoppedInPass();
    const ClockTime seekClock = now + scheduleDelay(Change::Seek); // when the new position is heard
    // When the old position is no longer heard. If the event is paused, nothing more of the old position is played.
    const ClockTime stopClock = isClockStopped ? now : seekClock;
    ZIRK_TRY(scheduleAhead(stopClock)); // the old section plays until then
    ZIRK_TRY(mTriggers.seek(position, stopClock));
    if (!isClockStopped)
        ZIRK_TRY(crossfadeInto(position, seekClock));
    clearRecordsAfter(stopClock);
    mPendingSeek = {seekClock, position}; // getters return the new position already before this clock
    mOldPositionHeardUntil = stopClock;
    return continueAt({std::max(seekClock, latestRecord().clock), position}, Arrival::Seek, horizon);
}

ZIRK_RESULT TimelineInstance::continueAt(const TimelineAnchor &anchor, Arrival arrival, ClockTime horizon)
{
    mTransitionPlan = {};
    mTempoMarkerIndex = -1;
    ZIRK_TRY(addSeekRecord(anchor));
    const ZIRK_RESULT result = performScheduling(arrival, horizon);
    mLastUpdateClock = mEvent.clock();
    publishPosition();
    ZIRK_TRY(refreshControllers());
    return result;
}
