// After a halt, the timeline continues as after a seek to its present position. A seek must take back what is scheduled
// but not heard yet.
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
    int keyOffs = mUnusedKeyOffs;
    // The timeline is scheduled ahead, and has already used up key-offs for the sustain points up to there.
    const bool isHaltAhead = !mRecords.isEmpty() && latestRecord().kind == CursorRecord::Sustain;
    if (mRecords.count() == isHaltAhead) // otherwise, the timeline jumps before it reaches mLastSchedulePoint
        for (const SustainPoint &point : mModel.mSustainPoints)
            keyOffs += TickWindow{position, mLastSchedulePoint}.contains(point.position) &&
                       point.conditions.evaluateParameters(mEvent);
    return keyOffs;
}

ZIRK_RESULT TimelineInstance::haltAt(const SustainPoint &point, const TimelineAnchor &anchor)
{
    const TimelineAnchor halt = anchor.movedTo(point.position, mCore.mRate);
    const InstrumentInstanceManager &manager = mTriggers.timeLocked();
    for (InstrumentInstance *instrument : manager.instances())
    {
        const ClockTime haltClock = manager.toInstrumentClock(*instrument, halt.clock),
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
    return seekToImpl(latestRecord().position, horizon, true);
}

ZIRK_RESULT TimelineInstance::seekTo(Ticks position, ClockTime horizon)
{
    return seekToImpl(position, horizon, false);
}

ZIRK_RESULT TimelineInstance::seekToImpl(Ticks position, ClockTime horizon, bool leavesHalt)
{
    const ClockTime now = mEvent.clock();
    if (!mEvent.isTimelineActive())
    {
        mCursor = position;
        publishPosition();
        return ZIRK_OK;
    }
    const bool isClockStopped = mEvent.isClockStoppedInPass();
    ClockTime seekClock = now + scheduleDelay(Change::Seek); // when the new position is heard
    // When the old position is no longer heard. If the event is paused, nothing more of the old position is played.
    ClockTime stopClock = isClockStopped ? now : seekClock;
    if (leavesHalt)
    {
        stopClock = seekClock = std::max(seekClock, latestRecord().clock); // the halt can still lie ahead
        mTriggers.cancelHalt(seekClock);
    }
    else
    {
        ZIRK_TRY(scheduleAhead(stopClock)); // the old section plays until then
        ZIRK_TRY(mTriggers.seek(position, stopClock));
    }
    if (leavesHalt || !isClockStopped)
        ZIRK_TRY(crossfadeInto(position, seekClock));
    clearRecordsAfter(stopClock);
    mTransitionPlan = {};
    if (!leavesHalt)
    {
        mPendingSeek = {seekClock, position}; // getters return the new position already before this clock
        mOldPositionHeardUntil = stopClock;
    }
    mTempoMarkerIndex = -1;
    ZIRK_TRY(addSeekRecord({std::max(seekClock, latestRecord().clock), position}));
    const ZIRK_RESULT result = performScheduling(leavesHalt ? Arrival::HaltEnd : Arrival::Seek, horizon);
    mLastUpdateClock = now;
    publishPosition();
    ZIRK_TRY(refreshControllers());
    return result;
}
