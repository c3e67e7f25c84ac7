// Quantization delays a start to the next point of a musical grid. The grid always belongs to the timeline of the root
// event, which is the outermost event if events are nested.
#include "instrument/scheduler.h"
#include "instrument/timeline.h"
#include "instrument/triggers.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "runtime/convert.h"
#include "runtime/formatarg.h"

static bool isSameGridPoint(const InstrumentInstance &instance, ClockTime start)
{
    const auto [earlier, later] = std::minmax(start, instance.mStartOnEventClock);
    return instance.isActive() && later - earlier <= kClockTolerance;
}

ZIRK_RESULT Scheduler::schedule(TriggerState &trigger, Visit visit) const
{
    const InstrumentModel &model = *trigger.model;
    bool plays = mCore.hasRoomForInstrument(mEvent.nestingDepth());
    if (plays && !mContinuesAfterHalt)
        ZIRK_TRY(applyTriggerProbability(model, &plays));
    if (!plays)
        return ZIRK_OK;
    ClockTime start = trigger.unquantizedStart = chooseStartClock(model);
    ZIRK_TRY(quantizeStart(model, visit, &start));
    // The timeline may have entered the instrument's clip twice before this grid point. Only one instance may start
    // there.
    if (model.mQuantization)
        for (InstrumentInstance *instance : trigger.instances)
            if (instance->isInTransitionSource() == (visit.slot == kSourceSlot) && isSameGridPoint(*instance, start))
                instance->cancel();

    InstrumentInstanceManager &manager = mEvent.triggers().managerOf(visit);
    if (trigger.countPlaying() >= model.mMaxPolyphony) // some of them may be over when this instance begins
    {
        if (model.mStealingMode == StealingMode_None && manager.countActiveAt(start, &trigger) >= model.mMaxPolyphony)
            return ZIRK_OK;
        if (model.mStealingMode == StealingMode_Oldest)
            ZIRK_TRY(manager.stopOldestInstrument(&trigger, start, model.mMaxPolyphony));
    }
    InstrumentInstance *instance;
    ZIRK_TRY(manager.scheduleInstrument(model, makeStart(visit, start), &instance));
    ZIRK_TRY(trigger.instances.pushBack(instance));
    // The transition also fades out what the old section starts now. The transition may still lie ahead.
    if (visit.slot == kSourceSlot)
        instance->enterTransition(std::max(instance->mStartOnEventClock, visit.movedToSourceAt));
    instance->mVisit = trigger.latestStartedVisit = visit.number;
    instance->mIsOnTransitionTimeline = visit.slot == kTransitionSlot;
    return ZIRK_OK;
}

ZIRK_RESULT Scheduler::applyTriggerProbability(const InstrumentModel &model, bool *plays) const
{
    const TimelineInstance &timeline = mEvent.timeline();
    // Curves are evaluated where the clip begins, because the timeline is scheduled ahead of its cursor.
    const TimelinePoint start = timeline.getContextAtTime(mAnchor.clockAt(mStartPosition, mCore.mRate));
    float probability;
    ZIRK_TRY(mEvent.instanceFactory().calculateAutomationForProperty(model, PropertyIndex::TriggerProbability, start,
                                                                     &probability));
    *plays = !(probability < 100 && mCore.random(0, 100) > probability);
    return ZIRK_OK;
}

ClockTime Scheduler::chooseStartClock(const InstrumentModel &model) const
{
    if (mContinuesAfterHalt)
        return mAnchor.clockAt(mStartPosition, mCore.mRate) + mRemainingDelay;
    Ticks delay = 0;
    if (model.mMaximumDelayMs > 0)
        delay = toUInt32(mCore.random(model.mMinimumDelayMs, model.mMaximumDelayMs) * kTicksPerMs);
    return mAnchor.clockAt(addTicks(mStartPosition, delay), mCore.mRate);
}

// Moves `clock` to the next point of the root event's grid, if the instrument has a grid. If not, `clock` only changes
// for an instrument that starts now: it then becomes the earliest clock at which a sound can begin.
ZIRK_RESULT Scheduler::quantizeStart(const InstrumentModel &model, const Visit &visit, ClockTime *clock) const
{
    const Quantization &grid = model.mQuantization;
    if (!grid && !mStartsNow)
        return ZIRK_OK;
    EventContext &root = mEvent.rootEvent();
    const GroupClock eventClock = mEvent.clockInRootEvent();
    // The earliest clock at which a sound can still begin on the exact sample. Can be below 0 in a nested event that
    // has not begun yet, because its clock doesn't run until then.
    const double earliest = eventClock.fromOuter(double(root.clock() + root.scheduleDelay()));
    const ClockTime now = mEvent.clock(), unquantizedClock = *clock;
    const double unquantizedStart = std::max(double(unquantizedClock), earliest);
    constexpr double kTooLate = 48000.0 * 60 * 10; // ten minutes, in clocks
    ZIRK_ASSERT_TEXT(unquantizedStart - earliest < kTooLate, "startDelta < 48000 * 60 * 10", ZIRK_ERR_INTERNAL_FAULT);
    double start = unquantizedStart;
    if (grid && eventClock.speed > 0)
    {
        const ClockTime rootStart = GroupClock::round(eventClock.toOuter(start));
        const bool isOnRootTimeline = &root == &mEvent && !mStartsNow && visit.slot != kTransitionSlot;
        // mAnchor tells which section of the root's timeline decides where the grid lies.
        const ClockTime gridPoint = isOnRootTimeline ? root.timeline().quantizeTime(rootStart, grid, mAnchor)
                                                     : root.timeline().quantizeTime(rootStart, grid);
        start = eventClock.fromOuter(double(gridPoint));
    }
    *clock = GroupClock::round(start);
    if (*clock < now)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Scheduler", "calculateStartPosition",
                 "Scheduling time in the past.  Time values = (%u,%u,%u,%llu,%f,%f,%llu,%f,%f,%d,%llu,%llu).  "
                 "Instrument = %s.\n",
                 unsigned(mStartPosition), unsigned(mAnchor.positionAt(unquantizedClock, mCore.mRate)),
                 unsigned(mEndPosition), (unsigned long long)(unquantizedClock), eventClock.speed,
                 double(now + mEvent.scheduleDelay()) - earliest, (unsigned long long)(saturate<ClockTime>(earliest)),
                 unquantizedStart - earliest, start - earliest, int(grid.unit), (unsigned long long)(*clock),
                 (unsigned long long)(now), IDText(model.mID).text);
    }
    return ZIRK_OK;
}

InstrumentStart Scheduler::makeStart(const Visit &visit, ClockTime clock) const
{
    InstrumentStart start = {.startClock = clock};
    if (visit.isTimeLocked)
    {
        // A time-locked sound always plays the part that belongs to the timeline's position. So if the cursor enters
        // the clip in its middle, the sound starts in its middle, too.
        start.startClock = ClockTime(std::max(int64_t(clock), visit.clipStartClock));
        const ClockTime clocksIntoClip = ClockTime(int64_t(start.startClock) - visit.clipStartClock);
        // An empty anchor only converts clocks to ticks. Unlike toTicks, it rounds up.
        start.offset = TimelineAnchor{}.positionAt(clocksIntoClip, mCore.mRate);
        start.staysInSync = true;
    }
    else if (mSkippedTicks > 0)
    {
        start.offset = mSkippedTicks;
        start.staysInSync = true;
        start.samplesAfterStart =
            double(mCore.mRate.toClocks(mSkippedTicks)) - mCore.mRate.toExactClocks(double(mSkippedTicks));
    }
    const TimelineAnchor exactStart = mAnchor.movedTo(mStartPosition, mCore.mRate);
    if (exactStart.clock == start.startClock && start.offset == 0)
        start.startFraction = exactStart.clockFraction;
    // If the end of the clip lies after the window, the stop is scheduled later, when the timeline reaches this end.
    if (mEndPosition != 0 && mWindow.contains(mEndPosition))
        start.stopClock =
            std::max(clock + mAnchor.clockAt(mEndPosition, mCore.mRate) - mAnchor.clockAt(mStartPosition, mCore.mRate),
                     start.startClock + 1);
    return start;
}
