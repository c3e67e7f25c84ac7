#include "instrument/scheduler.h"
#include "instrument/instrument.h"
#include "instrument/timeline.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "runtime/convert.h"
#include "runtime/formatarg.h"

#include <cmath>

ZIRK_RESULT Scheduler::schedule(TriggerState &trigger, bool onMainSlot, bool onLeavingSlot) const
{
    const InstrumentModel &model = *trigger.model;
    const bool steals = model.mStealingMode == StealingMode_Oldest;
    const auto isRefused = [&]
    { return trigger.instanceCount >= model.mMaxPolyphony && model.mStealingMode == StealingMode_None; };
    if (isRefused() || !mStage.timeline().core().hasRoomForInstrument())
        return ZIRK_OK;
    ClockTime start;
    bool isScheduled;
    ZIRK_TRY(calculateStart(model, &start, &isScheduled));
    if (!isScheduled)
        return ZIRK_OK;
    ClockTime stop = 0;
    const MixerRate rate = mStage.timeline().core().mRate;
    if (mEnd != 0 && mWindow.contains(mEnd)) // else its end is scheduled when the way has come there
        stop = start + std::max<ClockTime>(mAnchor.clockAt(mEnd, rate) - mAnchor.clockAt(mStart, rate), 1);
    for (const TimelineSlot slot : {kMainSlot, kLeavingSlot})
        if ((slot == kMainSlot ? onMainSlot : onLeavingSlot) && !isRefused())
            ZIRK_TRY(
                startInstrument(trigger, slot, start, stop, steals && trigger.instanceCount >= model.mMaxPolyphony));
    return ZIRK_OK;
}

ZIRK_RESULT Scheduler::calculateStart(const InstrumentModel &model, ClockTime *clock, bool *isScheduled) const
{
    *isScheduled = false;
    PlaybackCore &core = mStage.timeline().core();
    float probability;
    ZIRK_TRY(mStage.eventInstanceFactory().calculateAutomationForProperty(model, PropertyIndex::TriggerProbability,
                                                                          &probability));
    if (probability < 100 && core.random(0, 100) > probability)
        return ZIRK_OK;
    Ticks position = mStart;
    if (model.mMaximumDelayMs > 0)
        position =
            addTicks(position, toUInt32(core.random(model.mMinimumDelayMs, model.mMaximumDelayMs) * kTicksPerMs));
    *clock = mAnchor.clockAt(position, core.mRate);
    const Quantization &grid = mHasOverride ? mQuantization : model.mQuantization;
    if (grid || mHasOverride)
        ZIRK_TRY(quantizeStart(model, grid, clock));
    *isScheduled = true;
    return ZIRK_OK;
}

// The grid is that of the outermost event, whose clock may run at another speed and with a lead.
ZIRK_RESULT Scheduler::quantizeStart(const InstrumentModel &model, const Quantization &grid, ClockTime *clock) const
{
    float pitch = 1, delay = 0;
    ZIRK::ChannelGroup *group = mStage.masterTrack()->channelGroup();
    ZIRK::ChannelGroup *const root = mStage.rootStage().masterTrack()->channelGroup();
    while (group && group != root)
    {
        ClockTime parent, waits;
        float own;
        ZIRK_TRY(group->getDSPClock(nullptr, &parent));
        ZIRK_TRY(group->getDelay(&waits, nullptr));
        ZIRK_TRY(group->getPitch(&own));
        if (waits > parent)
            delay += pitch * float(waits - parent);
        pitch *= own;
        ZIRK_TRY(group->getParentGroup(&group));
    }

    // The earliest moment at which something new can still begin on the exact sample.
    const ClockTime now = mStage.clock();
    const ClockTime earliest = now + mStage.scheduleDelay() - std::min<ClockTime>(now, saturate<uint64_t>(delay + 0.5));
    double lead = double(clocksBetween(earliest, *clock));
    constexpr double kTooFar = 48000.0 * 60 * 10;
    ZIRK_ASSERT_TEXT(lead < kTooFar, "startDelta < 48000 * 60 * 10", ZIRK_ERR_INTERNAL_FAULT);
    if (grid && pitch > 0)
    {
        Stage &outermost = mStage.rootStage();
        const ClockTime base = outermost.clock() + outermost.scheduleDelay();
        const ClockTime wanted = base + ClockTime(lead / pitch + 0.5);
        lead = double(outermost.timeline().quantizeTime(wanted, grid) - base) * pitch;
    }
    *clock = earliest + ClockTime(lead + 0.5);
    if (*clock < now)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Scheduler", "calculateStartPosition",
                 "Scheduling time in the past.  Time values = (%u,%u,%llu,%f,%f,%llu).  Instrument = %s.\n", mStart,
                 mEnd, (unsigned long long)(*clock), double(pitch), double(delay), (unsigned long long)(now),
                 IDText(model.mID).text);
    }
    return ZIRK_OK;
}

ZIRK_RESULT Scheduler::startInstrument(TriggerState &trigger, TimelineSlot slot, ClockTime start, ClockTime stop,
                                       bool stealOldest) const
{
    const InstrumentModel &model = *trigger.model;
    InstrumentInstanceManager &manager =
        trigger.isTimeLocked ? mStage.timeLockedInstruments() : mStage.triggeredInstruments();
    InstrumentStart all = {.start = start, .stop = stop};
    if (trigger.isTimeLocked)
    {
        // Wherever the cursor came in, the sound is where it would be had it played from its place on.
        const int64_t placed = trigger.slots[slot].timeLockedStart;
        all.start = ClockTime(std::max(int64_t(start), placed));
        all.offset = addTicks(0, mStage.timeline().core().mRate.ticks(ClockTime(int64_t(all.start) - placed)));
    }
    if (all.stop && all.stop <= all.start)
        all.stop = all.start + 1;
    if (stealOldest)
        ZIRK_TRY(manager.stopOldestInstrument(&model, all.start, model.mMaxPolyphony));
    InstrumentInstance *instance;
    ZIRK_TRY(manager.scheduleInstrument(model, all, &instance));
    ++trigger.instanceCount;
    if (slot == kLeavingSlot)
        instance->enterTransition(all.start);
    instance->mIsInTransitionTimeline = trigger.isInTransition;
    return ZIRK_OK;
}
