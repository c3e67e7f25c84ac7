// Decides which instruments of an event play. The timeline is scheduled ahead, so its visits to the clips of
// instruments (TriggerState::Visit) may lie in the future. EventContext explains the functions that the timeline calls.
#include "event/eventinstance.h"
#include "event/playbacksystem.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

// --- Lookups.

TriggerState *EventInstance::findTrigger(const ZIRK_GUID &instrument)
{
    return mTriggersByInstrument.get(instrument);
}

ZIRK_RESULT EventInstance::getOrCreateTrigger(const ZIRK_GUID &instrument, TriggerState **trigger)
{
    *trigger = findTrigger(instrument);
    if (*trigger)
        return ZIRK_OK;
    const InstrumentModel *model = mSystem.mLookup->get(Ref<InstrumentModel>(instrument));
    ZIRK_ASSERT_TEXT(model, "instrument", ZIRK_ERR_INTERNAL_FAULT);
    Owned<TriggerState> created = make<TriggerState>(*model);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    created->hasConditions = !model->mConditions.isEmpty();
    ZIRK_TRY(mTriggersByInstrument.insert(instrument, created.get()));
    ZIRK_TRY(mTriggers.pushBack(created.get()));
    *trigger = created.release();
    return ZIRK_OK;
}

// The event has two lists of playing instruments: those that end with their clip, and those that play to their own end.
InstrumentInstanceManager &EventInstance::managerOf(const TriggerState &trigger)
{
    return trigger.isTimeLocked ? mTimeLockedInstruments : mTriggeredInstruments;
}

ParameterInstance *EventInstance::findOwnParameter(const ZIRK_GUID &model)
{
    for (ParameterInstance *parameter : mParameters)
        if (parameter->parameterModel().mID == model)
            return parameter;
    return nullptr;
}

ParameterInstance *EventInstance::findParameterByModel(const ZIRK_GUID &model)
{
    for (ParameterLayoutInstance *layout : mLayouts)
        if (ParameterInstance *parameter = layout->parameter(); parameter && parameter->parameterModel().mID == model)
            return parameter;
    return nullptr;
}

bool EventInstance::getParameterValue(const Ref<ParameterModel> &parameter, float &value) const
{
    const ParameterInstance *found = const_cast<EventInstance *>(this)->findParameterByModel(parameter);
    if (found)
        value = found->effectiveValue();
    return found;
}

ZIRK_RESULT EventInstance::getTrack(const ZIRK_GUID &track, BusInstance **instance)
{
    *instance = mMasterTrack->findTrack(track);
    if (*instance)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "EventInstance", "getTrack", "Event %s is missing track %s\n",
             IDText(mModel.mID).text, IDText(track).text);
    return ZIRK_ERR_INTERNAL_FAULT;
}

// --- The timeline enters the clip of an instrument, and leaves it.

ZIRK_RESULT EventInstance::activateTriggerForTimeline(const ZIRK_GUID &instrument, const Scheduler &scheduler,
                                                      bool isTimeLocked, TimelineSlot slot)
{
    if (!isScheduling()) // this may happen in a live update
        return ZIRK_OK;
    // The trigger exists already, unless the host seeks in a callback before a live update has reached the event.
    TriggerState *trigger;
    ZIRK_TRY(getOrCreateTrigger(instrument, &trigger));
    TriggerState::Slot &slotState = trigger->slots[slot];
    if (slotState.isActive())
        return ZIRK_OK;
    trigger->isTimeLocked = isTimeLocked;
    const ClockTime entryClock = scheduler.mAnchor.clockAt(scheduler.mStartPosition, mSystem.mRate);
    // An instrument that had ended when the timeline halted doesn't play again after the halt. But a jump may lead back
    // to a position where the instrument is heard.
    constexpr int64_t kRounding = 1; // samples
    // If the timeline has halted in the clip, the last visit ended at the halt.
    const int64_t clocksIntoClip = int64_t(entryClock) - scheduler.mClipStartClock;
    const bool isAtOrAfterHalt =
        clocksIntoClip + kRounding >= int64_t(slotState.visit.end) - slotState.visit.clipStartClock;
    // The visit that was the latest one until now becomes the previous one.
    slotState = {{entryClock, TriggerState::Visit::kEndUnknown, scheduler.mClipStartClock}, slotState.visit};
    if (!areConditionsMetIn(slotState.visit, *trigger))
        return ZIRK_OK;
    trigger->areConditionsMet = true; // so that the change of the parameter doesn't start the instrument a second time
    if (isAtOrAfterHalt && slotState.previous.wasOverAtHalt)
        return ZIRK_OK;
    Scheduler schedulerForVisit = scheduler;
    schedulerForVisit.mContinuesAfterHalt = isAtOrAfterHalt && slotState.previous.wasPlayingAtHalt;
    schedulerForVisit.mRemainingDelay = slotState.previous.remainingDelay;
    return schedulerForVisit.schedule(*trigger, slot);
}

ZIRK_RESULT EventInstance::continueSoundsAfterEnd()
{
    // Endless loops and further entries of playlists end with their clip.
    const auto outlastsClip = [](const InstrumentModel &model)
    {
        switch (model.mType)
        {
        case ModelType::WaveformInstrument:
        case ModelType::ProgrammerInstrument:
        case ModelType::EventInstrument:
            return model.mLoopCount != InstrumentModel::kEndless;
        case ModelType::MultiInstrument:
            return model.mLoopCount == 0;
        default:
            return false;
        }
    };
    FirstFailure result;
    for (const TriggerRecord &clip : mTimeline.timelineModel().triggered())
    {
        Scheduler scheduler = mTimeline.scheduler();
        TriggerState *trigger = findTrigger(clip.instrument);
        if (!isScheduling() || !trigger || !trigger->mayPlay() || !outlastsClip(*trigger->model) ||
            clip.start >= scheduler.mStartPosition)
            continue;
        scheduler.mSkippedTicks = scheduler.mStartPosition - clip.start;
        result.note(scheduler.schedule(*trigger, kMainSlot));
    }
    return result;
}

// Stops the instances of an instrument. Time-locked instances play their release, or are cut off if they have none.
// Triggered instances play to their own end. `forceCancel`: even triggered instances are cancelled if they have not
// begun by `clock`.
ZIRK_RESULT EventInstance::stopInstruments(TriggerState &trigger, ClockTime clock, TimelineSlot slot, bool forceCancel)
{
    return managerOf(trigger).stopInstrument(
        trigger, slot,
        {.clock = clock, .cutsOff = trigger.isTimeLocked, .mayRelease = true, .forceCancel = forceCancel});
}

ZIRK_RESULT EventInstance::deactivateTriggerForTimeline(const ZIRK_GUID &instrument, ClockTime clock, bool isTimeLocked,
                                                        TimelineSlot slot)
{
    TriggerState *trigger = findTrigger(instrument);
    if (!trigger)
        return ZIRK_OK; // no trigger yet during a live update: nothing to stop
    TriggerState::Slot &slotState = trigger->slots[slot];
    if (!slotState.isActive())
        return ZIRK_OK;
    slotState.visit.end = clock;
    const bool wasStoppedByConditions = std::exchange(slotState.wasStoppedByConditions, false);
    if (trigger->mayPlay() || isTimeLocked)
        return stopInstruments(*trigger, clock, slot, /*forceCancel*/ false);
    if (wasStoppedByConditions) // instances that are scheduled for later must not begin, either
        managerOf(*trigger).cancelPendingInstruments(*trigger, slot, clock);
    return ZIRK_OK;
}

// At a halt, stores what is needed to continue the instruments afterwards.
ZIRK_RESULT EventInstance::deactivateTimeLockedTriggers(ClockTime clock, bool isHalt)
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
        if (TriggerState::Slot &slotState = trigger->slots[kMainSlot]; trigger->isTimeLocked && slotState.isActive())
        {
            // An instrument that plays now may continue after the halt. But a command that has been carried out must
            // not be repeated.
            const bool wasCommandExecuted = trigger->model->mType == ModelType::CommandInstrument &&
                                            mTimeLockedInstruments.countActiveAt(clock, trigger) == 0;
            const bool isOverAtHalt = trigger->mayPlay() && (trigger->instanceCount == 0 || wasCommandExecuted);
            bool isPlayingAtHalt = false;
            for (const InstrumentInstance *instance : trigger->instances)
                isPlayingAtHalt |= instance->isActive();
            const ClockTime remainingDelay = trigger->unquantizedStart - std::min(clock, trigger->unquantizedStart);
            slotState = isHalt ? TriggerState::Slot{{slotState.visit.begin, clock, slotState.visit.clipStartClock,
                                                     isOverAtHalt, isPlayingAtHalt, remainingDelay}}
                               : TriggerState::Slot{};
            // If an instrument begins in the last tick before the halt, its start and the halt may be rounded to the
            // same sample. The instrument must still begin, so it is stopped one sample after the halt.
            result.note(stopInstruments(*trigger, clock + (isHalt && slotState.visit.begin == clock), kMainSlot,
                                        /*forceCancel*/ true));
        }
    return result;
}

void EventInstance::cancelHalt(ClockTime clock)
{
    if (clock <= this->clock() + scheduleDelay(Change::Seek) + kFadeClocks)
        return; // too late: the mixer may have reached the halt already
    for (TriggerState *trigger : mTriggers)
        if (TriggerState::Slot &slotState = trigger->slots[kMainSlot];
            trigger->isTimeLocked && slotState.visit.end == clock &&
            mTimeLockedInstruments.cancelHalt(*trigger, kMainSlot, clock))
            slotState.visit.end = TriggerState::Visit::kEndUnknown;
}

ZIRK_RESULT EventInstance::truncateTriggers(ClockTime clock)
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
        if (trigger->isOnTimeline)
            for (const TimelineSlot slot : {kMainSlot, kSourceSlot})
            {
                bool wasCancelled = false;
                result.note(managerOf(*trigger).truncateScheduleAt(*trigger, slot, clock, &wasCancelled));
                TriggerState::Slot &slotState = trigger->slots[slot];
                if (wasCancelled || !slotState.isActive() || slotState.visit.begin >= clock)
                    slotState = {}; // the instrument may begin again
            }
    return result;
}

ZIRK_RESULT EventInstance::cancelPlannedEnds(ClockTime clock)
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
    {
        TriggerState::Slot &mainSlot = trigger->slots[kMainSlot], &sourceSlot = trigger->slots[kSourceSlot];
        TriggerState::Visit &visit = mainSlot.visit;
        // The following was scheduled, but won't happen any more: a transition that moves the instrument to
        // kSourceSlot, or a second visit of the timeline to the clip.
        const bool isMoveCancelled = sourceSlot.movedToSourceAt && sourceSlot.movedToSourceAt >= clock;
        const bool isReturnCancelled = visit.begin >= clock && mainSlot.previous.end > clock;
        if (isMoveCancelled || isReturnCancelled)
        {
            managerOf(*trigger).cancelPendingInstruments(*trigger, kMainSlot, clock);
            mainSlot = {isMoveCancelled ? std::exchange(sourceSlot, {}).visit : mainSlot.previous};
        }
        for (InstrumentInstance *instance : trigger->instances)
            result.note(instance->cancelPlannedTransition(clock));
        if (!trigger->isOnTimeline || mainSlot.isActive())
            continue;
        const bool hasPlayedToEnd = trigger->instanceCount == 0 && visit.begin < clock && clock < visit.end;
        // In a short loop, several visits may have been scheduled to begin after `clock`. The instrument then begins
        // again there, so the instance that plays now must still end.
        const bool continuesToPlay =
            visit.begin < clock && trigger->mayPlay() && managerOf(*trigger).cancelStops(*trigger, kMainSlot, clock);
        if (continuesToPlay || hasPlayedToEnd)
            visit.end = TriggerState::Visit::kEndUnknown;
    }
    return result;
}

ZIRK_RESULT EventInstance::rescheduleWaitingTriggers()
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
        if (const Quantization &grid = trigger->model->mQuantization; grid && !trigger->isOnTimeline)
            result.note(mTimeline.scheduler(grid).reschedule(*trigger));
    for (EventInstance *nested : mNestedEvents)
        result.note(nested->rescheduleWaitingTriggers());
    return result;
}

bool EventInstance::isTriggerActiveOnTimeline(const ZIRK_GUID &instrument)
{
    const TriggerState *trigger = findTrigger(instrument);
    return trigger && trigger->slots[kMainSlot].isActive();
}

ZIRK_RESULT EventInstance::moveTriggersToTransition(ClockTime clock)
{
    for (TriggerState *trigger : mTriggers)
        if (trigger->slots[kMainSlot].isActive())
        {
            trigger->slots[kSourceSlot] = std::exchange(trigger->slots[kMainSlot], {});
            trigger->slots[kSourceSlot].movedToSourceAt = clock;
            if (!trigger->isTimeLocked)
                mTriggeredInstruments.enterTransition(*trigger, clock);
        }
    mTimeLockedInstruments.enterTransitionAll(clock);
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::notifyInstrumentStopped(InstrumentInstance &instrument)
{
    TriggerState *trigger = findTrigger(instrument.instrumentModel().mID);
    if (trigger && trigger->instanceCount > 0)
        --trigger->instanceCount;
    return ZIRK_OK;
}

// --- Conditions.

bool EventInstance::mayStartInstruments() const
{
    return isScheduling() && (!mParent || mParent->mayStartInstruments());
}

// Whether the conditions are met now. If the visit lies ahead, evaluates them for its first moment, because a curve on
// the timeline may change a parameter exactly there.
bool EventInstance::areConditionsMetIn(const TriggerState::Visit &visit, const TriggerState &trigger)
{
    const TimelinePoint point = mTimeline.getContextAtTime(std::max(visit.begin, clock()));
    return trigger.model->mConditions.evaluateParameters(ParametersAhead(*this, point));
}

ZIRK_RESULT EventInstance::reevaluateParameters(const ZIRK_GUID &instrument, ClockTime clock)
{
    // An instrument that begins may end events through a limit, maybe even this event.
    const DeferHostCallsScope deferHostCalls(*this);
    TriggerState *trigger;
    ZIRK_TRY(getOrCreateTrigger(instrument, &trigger));
    if (!trigger->hasConditions)
        return ZIRK_OK;
    const bool wereConditionsMet = trigger->areConditionsMet;
    TriggerState::Visit firstVisit; // the present or next visit
    for (const TriggerState::Slot &slot : trigger->slots)
        for (const TriggerState::Visit &visit : {slot.previous, slot.visit})
            if (visit.end > this->clock() && (firstVisit.end == 0 || visit.begin < firstVisit.begin))
                firstVisit = visit;
    const bool areConditionsMetNow = areConditionsMetIn(firstVisit, *trigger);
    const bool hasNoClip = !trigger->isOnTimeline; // only the conditions decide when the instrument plays
    if (!wereConditionsMet && !mayStartInstruments())
        return ZIRK_OK;
    trigger->areConditionsMet = areConditionsMetNow;
    if (wereConditionsMet == areConditionsMetNow)
        return ZIRK_OK;
    const ClockTime changeClock = std::max(clock, this->clock());
    if (!areConditionsMetNow)
    {
        for (const TimelineSlot slot : {kMainSlot, kSourceSlot})
        {
            // The timeline is scheduled ahead. So the end of the instrument may be scheduled already, and also its
            // start, or several repetitions of a short loop.
            if (bool wasCancelled; trigger->slots[slot].lastsBeyond(changeClock))
                ZIRK_TRY(managerOf(*trigger).truncateScheduleAt(*trigger, slot, changeClock, &wasCancelled));
            if (trigger->slots[slot].isActive() || (slot == kMainSlot && hasNoClip))
            {
                ZIRK_TRY(stopInstruments(*trigger, clock, slot, /*forceCancel*/ true));
                trigger->slots[slot].wasStoppedByConditions = trigger->slots[slot].isActive();
            }
        }
        // If the timeline enters the clip again soon, the conditions may be met there.
        const TriggerState::Visit nextVisit = trigger->slots[kMainSlot].visit;
        trigger->areConditionsMet = nextVisit.begin > changeClock && areConditionsMetIn(nextVisit, *trigger);
        return trigger->areConditionsMet ? startDuringVisit(*trigger, kMainSlot, nextVisit, clock) : ZIRK_OK;
    }
    if (hasNoClip)
        return startDuringVisit(*trigger, kMainSlot, {.end = TriggerState::Visit::kEndUnknown}, clock);
    for (const TimelineSlot slot : {kSourceSlot, kMainSlot}) // the source of a transition plays first
        for (const TriggerState::Visit &visit : {trigger->slots[slot].previous, trigger->slots[slot].visit})
            if (visit.end > changeClock && areConditionsMetIn(visit, *trigger))
                ZIRK_TRY(startDuringVisit(*trigger, slot, visit, clock));
    return ZIRK_OK;
}

// Starts an instrument whose conditions are met only now. The timeline is already in the instrument's clip, or will
// enter this clip later.
ZIRK_RESULT EventInstance::startDuringVisit(TriggerState &trigger, TimelineSlot slot, const TriggerState::Visit &visit,
                                            ClockTime clock)
{
    Scheduler scheduler = mTimeline.scheduler(trigger.model->mQuantization);
    ClockTime &earliestStart = scheduler.mAnchor.clock;
    earliestStart = std::max({earliestStart, this->clock(), visit.begin});
    // The instrument must not start before the stop, which may be planned ahead in a nested event.
    if (mIsStoppingByConditions)
        earliestStart = std::max(earliestStart, clock - std::min(clock, kFadeClocks));
    scheduler.mClipStartClock = visit.clipStartClock;
    ZIRK_TRY(scheduler.schedule(trigger, slot));
    return visit.end == TriggerState::Visit::kEndUnknown
               ? ZIRK_OK
               : stopInstruments(trigger, visit.end, slot, /*forceCancel*/ false);
}
