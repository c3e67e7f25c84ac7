// Quantization delays a start to the next point of a musical grid. The grid always belongs to the timeline of the root
// event, which is the outermost event if events are nested.
#include "instrument/scheduler.h"
#include "instrument/timeline.h"
#include "instrument/triggers.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "runtime/convert.h"
#include "runtime/formatarg.h"

#include <cmath>

constexpr ClockTime kMaxRoundingError = 8; // largest rounding error between the clocks of nested events, in samples

static bool isSameGridPoint(const InstrumentInstance &instance, ClockTime start)
{
    const auto [earlier, later] = std::minmax(start, instance.mStartOnEventClock);
    return instance.isActive() && later - earlier <= kMaxRoundingError;
}

// Whether the maximum number of instances will already be playing at the clock `start`, so that no other may start.
bool Scheduler::isRefusedByLimit(const TriggerState &trigger, ClockTime start) const
{
    const InstrumentModel &model = *trigger.model;
    return model.mStealingMode == StealingMode_None && trigger.countPlaying() >= model.mMaxPolyphony &&
           mTriggers.timeLocked().countActiveAt(start, &trigger) >= model.mMaxPolyphony;
}

ZIRK_RESULT Scheduler::schedule(TriggerState &trigger, Visit visit) const
{
    if (!mCore.hasRoomForInstrument(mEvent.nestingDepth()))
        return ZIRK_OK;
    bool plays = true;
    if (!mContinuesAfterHalt)
        ZIRK_TRY(applyTriggerProbability(*trigger.model, &plays));
    if (!plays)
        return ZIRK_OK;
    ClockTime start = trigger.unquantizedStart = chooseStartClock(*trigger.model), stop = 0;
    ZIRK_TRY(quantizeStart(*trigger.model, visit, &start));
    // If the end of the clip lies after the window, the stop is scheduled later, when the timeline reaches this end.
    if (mEndPosition != 0 && mWindow.contains(mEndPosition))
        stop =
            start + std::max<ClockTime>(
                        mAnchor.clockAt(mEndPosition, mCore.mRate) - mAnchor.clockAt(mStartPosition, mCore.mRate), 1);
    // The timeline may have entered the instrument's clip twice before this grid point. Only one instance may start
    // there.
    if (trigger.model->mQuantization)
        for (InstrumentInstance *instance : trigger.instances)
            if (instance->isInTransitionSource() == (visit.slot == kSourceSlot) && isSameGridPoint(*instance, start))
                instance->cancel();
    return isRefusedByLimit(trigger, start) ? ZIRK_OK : startInstrument(trigger, visit, start, stop);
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

ZIRK_RESULT Scheduler::compareClockWithRootEvent(float *relativeSpeed, float *clocksUntilEventStart) const
{
    *relativeSpeed = 1;
    *clocksUntilEventStart = 0;
    ZIRK::ChannelGroup *group = mEvent.masterTrack()->channelGroup();
    ZIRK::ChannelGroup *const rootGroup = mEvent.rootEvent().masterTrack()->channelGroup();
    while (group && group != rootGroup)
    {
        ClockTime parentClock, groupStart;
        float groupPitch;
        ZIRK_TRY(group->getDSPClock(nullptr, &parentClock));
        ZIRK_TRY(group->getDelay(&groupStart, nullptr));
        ZIRK_TRY(group->getPitch(&groupPitch));
        if (groupStart > parentClock)
            *clocksUntilEventStart += *relativeSpeed * float(groupStart - parentClock);
        *relativeSpeed *= groupPitch;
        ZIRK_TRY(group->getParentGroup(&group));
    }
    return ZIRK_OK;
}

// Moves `clock` to the next point of the root event's grid, if the instrument has a grid. If not, `clock` only changes
// for an instrument that starts now: it then becomes the earliest clock at which a sound can begin.
ZIRK_RESULT Scheduler::quantizeStart(const InstrumentModel &model, const Visit &visit, ClockTime *clock) const
{
    const Quantization &grid = model.mQuantization;
    if (!grid && !mStartsNow)
        return ZIRK_OK;
    float relativeSpeed, clocksUntilEventStart;
    ZIRK_TRY(compareClockWithRootEvent(&relativeSpeed, &clocksUntilEventStart));

    // The earliest clock at which a sound can still begin on the exact sample. Can be below 0 in a nested event that
    // has not begun yet, because its clock doesn't run until then. If the start of the nested event is not known yet,
    // `clocksUntilEventStart` is huge, and the assertion below refuses the instrument.
    const ClockTime now = mEvent.clock();
    const double earliest = double(now + mEvent.scheduleDelay()) - std::floor(double(clocksUntilEventStart) + 0.5);
    const ClockTime unquantizedClock = *clock;
    const double unquantizedDelta = std::max(double(unquantizedClock) - earliest, 0.0);
    double clocksAfterEarliest = unquantizedDelta;
    constexpr double kTooLate = 48000.0 * 60 * 10; // ten minutes, in clocks
    ZIRK_ASSERT_TEXT(clocksAfterEarliest < kTooLate, "startDelta < 48000 * 60 * 10", ZIRK_ERR_INTERNAL_FAULT);
    if (grid && relativeSpeed > 0)
    {
        EventContext &root = mEvent.rootEvent();
        const ClockTime rootEarliest = root.clock() + root.scheduleDelay();
        const ClockTime rootStart = rootEarliest + ClockTime(clocksAfterEarliest / relativeSpeed + 0.5);
        const bool isOnRootTimeline = &root == &mEvent && !mStartsNow && visit.slot != kTransitionSlot;
        // mAnchor tells which section of the root's timeline decides where the grid lies.
        const ClockTime gridPoint = isOnRootTimeline ? root.timeline().quantizeTime(rootStart, grid, mAnchor)
                                                     : root.timeline().quantizeTime(rootStart, grid);
        clocksAfterEarliest = double(gridPoint - rootEarliest) * relativeSpeed;
    }
    *clock = saturate<ClockTime>(earliest + std::floor(clocksAfterEarliest + 0.5));
    if (*clock < now)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Scheduler", "calculateStartPosition",
                 "Scheduling time in the past.  Time values = (%u,%u,%u,%llu,%f,%f,%llu,%f,%f,%d,%llu,%llu).  "
                 "Instrument = %s.\n",
                 unsigned(mStartPosition), unsigned(mAnchor.positionAt(unquantizedClock, mCore.mRate)),
                 unsigned(mEndPosition), (unsigned long long)(unquantizedClock), double(relativeSpeed),
                 double(clocksUntilEventStart), (unsigned long long)(saturate<ClockTime>(earliest)), unquantizedDelta,
                 clocksAfterEarliest, int(grid.unit), (unsigned long long)(*clock), (unsigned long long)(now),
                 IDText(model.mID).text);
    }
    return ZIRK_OK;
}

ZIRK_RESULT Scheduler::startInstrument(TriggerState &trigger, const Visit &visit, ClockTime start, ClockTime stop) const
{
    const InstrumentModel &model = *trigger.model;
    InstrumentInstanceManager &manager = mTriggers.managerOf(visit);
    InstrumentStart request = {.startClock = start, .stopClock = stop};
    if (visit.isTimeLocked)
    {
        // A time-locked sound always plays the part that belongs to the timeline's position. So if the cursor enters
        // the clip in its middle, the sound starts in its middle, too.
        request.startClock = ClockTime(std::max(int64_t(start), visit.clipStartClock));
        const ClockTime clocksIntoClip = ClockTime(int64_t(request.startClock) - visit.clipStartClock);
        // An empty anchor only converts clocks to ticks. Unlike toTicks, it rounds up.
        request.offset = TimelineAnchor{}.positionAt(clocksIntoClip, mCore.mRate);
        request.staysInSync = true;
    }
    else if (mSkippedTicks > 0)
    {
        request.offset = mSkippedTicks;
        request.staysInSync = true;
        request.samplesAfterStart =
            double(mCore.mRate.toClocks(mSkippedTicks)) - mCore.mRate.toExactClocks(double(mSkippedTicks));
    }
    if (const TimelineAnchor exactStart = mAnchor.movedTo(mStartPosition, mCore.mRate);
        exactStart.clock == request.startClock && request.offset == 0)
        request.startFraction = exactStart.clockFraction;
    if (request.stopClock && request.stopClock <= request.startClock)
        request.stopClock = request.startClock + 1;
    if (trigger.countPlaying() >= model.mMaxPolyphony && model.mStealingMode == StealingMode_Oldest)
        ZIRK_TRY(manager.stopOldestInstrument(&trigger, request.startClock, model.mMaxPolyphony));
    InstrumentInstance *instance;
    ZIRK_TRY(manager.scheduleInstrument(model, request, &instance));
    ZIRK_TRY(trigger.instances.pushBack(instance));
    // The transition also fades out what the old section starts now. The transition may still lie ahead.
    if (visit.slot == kSourceSlot)
        instance->enterTransition(std::max(request.startClock, visit.movedToSourceAt));
    instance->mVisit = visit.number;
    instance->mIsOnTransitionTimeline = visit.slot == kTransitionSlot;
    return ZIRK_OK;
}
