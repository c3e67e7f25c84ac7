// The timeline is scheduled ahead, so its visits to the clips of instruments (TriggerState::Visit) may lie in the
// future.
#include "instrument/triggers.h"
#include "instrument/timeline.h"
#include "model/event.h"
#include "model/registry.h"
#include "playback/parameter.h"
#include "runtime/firstfailure.h"

int TriggerState::countPlaying() const
{
    int count = 0;
    for (const InstrumentInstance *instance : instances)
        count += instance->state() < InstrumentInstance::State::Cut;
    return count;
}

Triggers::Triggers(PlaybackCore &core, EventContext &event, Triggers *outer)
    : mCore(core), mEvent(event), mOuter(outer), mManagers{{core, event}, {core, event}}
{
    if (outer)
        outer->mNested.pushBack(this);
}

Triggers::~Triggers()
{
    clear();
    while (TriggerState *trigger = mTriggers.first())
        PoolDelete()(trigger);
}

ZIRK_RESULT Triggers::getOrCreate(const ZIRK_GUID &instrument, TriggerState **trigger)
{
    *trigger = find(instrument);
    if (*trigger)
        return ZIRK_OK;
    const InstrumentModel *model = mCore.mLookup->get(Ref<InstrumentModel>(instrument));
    ZIRK_ASSERT_TEXT(model, "instrument", ZIRK_ERR_INTERNAL_FAULT);
    Owned<TriggerState> created = make<TriggerState>(*model);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    created->hasConditions = !model->mConditions.isEmpty();
    ZIRK_TRY(mTriggersByInstrument.insert(instrument, created.get()));
    ZIRK_TRY(mTriggers.pushBack(created.get()));
    *trigger = created.release();
    return ZIRK_OK;
}

// --- All instruments.

ZIRK_RESULT Triggers::update(ClockTime now, ClockTime horizon)
{
    FirstFailure result;
    for (InstrumentInstanceManager &instruments : mManagers)
        result.note(instruments.update(now, horizon));
    return result;
}

ZIRK_RESULT Triggers::fadeOut(bool exceptReleasing)
{
    FirstFailure result;
    for (InstrumentInstanceManager &instruments : mManagers)
        result.note(instruments.fadeOut(exceptReleasing));
    return result;
}

void Triggers::clear()
{
    for (InstrumentInstanceManager &instruments : mManagers)
        instruments.clear();
}

// --- The event is created, starts and stops.

ZIRK_RESULT Triggers::addClips(const TimelineModel &timeline)
{
    const auto addAll = [this](const DynamicArray<TriggerRecord> &clips, bool isTimeLocked, bool isInTransition)
    {
        for (const TriggerRecord &clip : clips)
        {
            const bool isNew = !find(clip.instrument);
            TriggerState *trigger;
            ZIRK_TRY(getOrCreate(clip.instrument, &trigger));
            if (isNew && trigger->hasConditions && mEvent.isTimelineActive()) // this happens only in a live update
                trigger->areConditionsMet = trigger->model->mConditions.evaluateParameters(mEvent);
            trigger->isOnTimeline = true;
            if (!trigger->isActive())
                trigger->isTimeLocked = isTimeLocked;
            trigger->isOnTransitionTimeline = isInTransition;
        }
        return ZIRK_OK;
    };
    ZIRK_TRY(addAll(timeline.triggered(), /*isTimeLocked*/ false, /*isInTransition*/ false));
    ZIRK_TRY(addAll(timeline.timeLocked(), true, false));
    for (const TransitionRegion &region : timeline.mTransitionRegions)
    {
        ZIRK_TRY(addAll(region.mTimeline.timeLocked(), true, true));
        ZIRK_TRY(addAll(region.mTimeline.triggered(), false, true));
    }
    return ZIRK_OK;
}

ZIRK_RESULT Triggers::prepareStart()
{
    for (TriggerState *trigger : mTriggers)
        if (trigger->isOnTimeline && trigger->hasConditions)
            trigger->areConditionsMet = trigger->model->mConditions.evaluateParameters(mEvent);
    for (const Ref<InstrumentModel> &id : mEvent.eventModel().mInstruments)
    {
        TriggerState *trigger;
        ZIRK_TRY(getOrCreate(id, &trigger));
        trigger->startsWithEvent = true;
    }
    return ZIRK_OK;
}

ZIRK_RESULT Triggers::start()
{
    FirstFailure result; // if an instrument can't start, the event plays without that instrument
    for (const Ref<InstrumentModel> &id : mEvent.eventModel().mInstruments)
        if (TriggerState &trigger = *find(id); trigger.hasConditions) // a parameter may have started it already
            result.note(reevaluate(trigger, /*clock*/ 0));
        else
            result.note(mEvent.timeline().scheduler().schedule(trigger, kMainSlot)); // no transition plays now
    return result;
}

void Triggers::reset()
{
    for (TriggerState *trigger : mTriggers)
    {
        trigger->startsWithEvent = false;
        trigger->areConditionsMet = false;
        trigger->conditionsMetFrom = 0;
        trigger->slots[kMainSlot] = trigger->slots[kSourceSlot] = {};
    }
}

// --- The timeline enters the clip of an instrument, and leaves it.

ZIRK_RESULT Triggers::enterClip(const ZIRK_GUID &instrument, const Scheduler &scheduler, bool isTimeLocked,
                                TimelineSlot slot)
{
    if (!mEvent.isScheduling()) // this may happen in a live update
        return ZIRK_OK;
    // The trigger exists already, unless the host seeks in a callback before a live update has reached the event.
    TriggerState *trigger;
    ZIRK_TRY(getOrCreate(instrument, &trigger));
    TriggerState::Slot &slotState = trigger->slots[slot];
    if (slotState.isActive())
        return ZIRK_OK;
    trigger->isTimeLocked = isTimeLocked;
    const ClockTime entryClock = scheduler.mAnchor.clockAt(scheduler.mStartPosition, mCore.mRate);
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
    if (trigger->hasConditions)
        trigger->conditionsMetFrom =
            trigger->areConditionsMet ? std::min(trigger->conditionsMetFrom, entryClock) : entryClock;
    trigger->areConditionsMet = true; // so that the change of the parameter doesn't start the instrument a second time
    if (isAtOrAfterHalt && slotState.previous.wasOverAtHalt)
        return ZIRK_OK;
    Scheduler schedulerForVisit = scheduler;
    schedulerForVisit.mContinuesAfterHalt = isAtOrAfterHalt && slotState.previous.wasPlayingAtHalt;
    schedulerForVisit.mRemainingDelay = slotState.previous.remainingDelay;
    return schedulerForVisit.schedule(*trigger, slot);
}

ZIRK_RESULT Triggers::continueSoundsAfterEnd()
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
    for (const TriggerRecord &clip : mEvent.timeline().timelineModel().triggered())
    {
        Scheduler scheduler = mEvent.timeline().scheduler();
        TriggerState *trigger = find(clip.instrument);
        if (!mEvent.isScheduling() || !trigger || !trigger->mayPlay() || !outlastsClip(*trigger->model) ||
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
ZIRK_RESULT Triggers::stopInstruments(TriggerState &trigger, ClockTime clock, TimelineSlot slot, bool forceCancel)
{
    return managerOf(trigger).stopInstrument(
        trigger, slot,
        {.clock = clock, .cutsOff = trigger.isTimeLocked, .mayRelease = true, .forceCancel = forceCancel});
}

ZIRK_RESULT Triggers::leaveClip(const ZIRK_GUID &instrument, ClockTime clock, bool isTimeLocked, TimelineSlot slot)
{
    TriggerState *trigger = find(instrument);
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
ZIRK_RESULT Triggers::stopTimeLocked(ClockTime clock, bool isHalt)
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
        if (TriggerState::Slot &slotState = trigger->slots[kMainSlot]; trigger->isTimeLocked && slotState.isActive())
        {
            // An instrument that plays now may continue after the halt. But a command that has been carried out must
            // not be repeated.
            const bool wasCommandExecuted = trigger->model->mType == ModelType::CommandInstrument &&
                                            timeLocked().countActiveAt(clock, trigger) == 0;
            const bool isOverAtHalt = trigger->mayPlay() && (trigger->countPlaying() == 0 || wasCommandExecuted);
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

void Triggers::cancelHalt(ClockTime clock)
{
    if (clock <= mEvent.clock() + mEvent.scheduleDelay(Change::Seek) + kFadeClocks)
        return; // too late: the mixer may have reached the halt already
    for (TriggerState *trigger : mTriggers)
        if (TriggerState::Slot &slotState = trigger->slots[kMainSlot];
            trigger->isTimeLocked && slotState.visit.end == clock &&
            timeLocked().cancelHalt(*trigger, kMainSlot, clock))
            slotState.visit.end = TriggerState::Visit::kEndUnknown;
}

ZIRK_RESULT Triggers::truncateAt(ClockTime clock)
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
    {
        if (!trigger->isOnTimeline)
            continue;
        // The conditions may only be met at a later position, which the timeline doesn't reach any more.
        const bool areMetLater = trigger->areConditionsMet && trigger->conditionsMetFrom > mEvent.clock();
        trigger->areConditionsMet &= !areMetLater;
        for (const TimelineSlot slot : {kMainSlot, kSourceSlot})
        {
            bool wasCancelled = areMetLater;
            if (areMetLater)
                managerOf(*trigger).cancelPendingInstruments(*trigger, slot, trigger->conditionsMetFrom);
            result.note(managerOf(*trigger).truncateScheduleAt(*trigger, slot, clock, &wasCancelled));
            TriggerState::Slot &slotState = trigger->slots[slot];
            if (wasCancelled || !slotState.isActive() || slotState.visit.begin >= clock)
                slotState = {}; // the instrument may begin again
        }
    }
    return result;
}

ZIRK_RESULT Triggers::cancelPlannedEnds(ClockTime clock)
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
        const bool hasPlayedToEnd = trigger->countPlaying() == 0 && visit.begin < clock && clock < visit.end;
        // In a short loop, several visits may have been scheduled to begin after `clock`. The instrument then begins
        // again there, so the instance that plays now must still end.
        const bool continuesToPlay =
            visit.begin < clock && trigger->mayPlay() && managerOf(*trigger).cancelStops(*trigger, kMainSlot, clock);
        if (continuesToPlay || hasPlayedToEnd)
            visit.end = TriggerState::Visit::kEndUnknown;
    }
    return result;
}

ZIRK_RESULT Triggers::moveToNewGrid()
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
        if (trigger->model->mQuantization && !trigger->isOnTimeline)
            result.note(mEvent.timeline().schedulerForNow().reschedule(*trigger));
    for (Triggers *nested : mNested)
        result.note(nested->moveToNewGrid());
    return result;
}

bool Triggers::isInClip(const ZIRK_GUID &instrument) const
{
    const TriggerState *trigger = find(instrument);
    return trigger && trigger->slots[kMainSlot].isActive();
}

void Triggers::enterTransition(ClockTime clock)
{
    for (TriggerState *trigger : mTriggers)
        if (trigger->slots[kMainSlot].isActive())
        {
            trigger->slots[kSourceSlot] = std::exchange(trigger->slots[kMainSlot], {});
            trigger->slots[kSourceSlot].movedToSourceAt = clock;
            if (!trigger->isTimeLocked)
                triggered().enterTransition(*trigger, clock);
        }
    timeLocked().enterTransitionAll(clock);
}

// --- Conditions.

bool Triggers::mayStart() const
{
    return mEvent.isScheduling() && (!mOuter || mOuter->mayStart());
}

// Whether the conditions are met now. If the visit lies ahead, evaluates them for its first moment, because a curve on
// the timeline may change a parameter exactly there.
bool Triggers::areConditionsMetIn(const TriggerState::Visit &visit, const TriggerState &trigger) const
{
    const TimelinePoint point = mEvent.timeline().getContextAtTime(std::max(visit.begin, mEvent.clock()));
    return trigger.model->mConditions.evaluateParameters(ParametersAhead(mEvent, point));
}

ZIRK_RESULT Triggers::reevaluate(const ZIRK_GUID &instrument, ClockTime clock)
{
    TriggerState *trigger;
    ZIRK_TRY(getOrCreate(instrument, &trigger));
    return reevaluate(*trigger, clock);
}

ZIRK_RESULT Triggers::reevaluateAll(ClockTime clock)
{
    for (TriggerState *trigger : mTriggers)
        ZIRK_TRY(reevaluate(*trigger, clock));
    return ZIRK_OK;
}

ZIRK_RESULT Triggers::reevaluate(TriggerState &trigger, ClockTime clock)
{
    if (!trigger.hasConditions)
        return ZIRK_OK;
    const ClockTime changeClock = std::max(clock, mEvent.clock());
    TriggerState::Visit firstVisit; // the present or next visit
    for (const TriggerState::Slot &slot : trigger.slots)
        for (const TriggerState::Visit &visit : {slot.previous, slot.visit})
            if (visit.end > mEvent.clock() && (firstVisit.end == 0 || visit.begin < firstVisit.begin))
                firstVisit = visit;
    const bool areConditionsMetNow = areConditionsMetIn(firstVisit, trigger);
    const bool hasNoClip = !trigger.isOnTimeline; // only the conditions decide when the instrument plays
    if (areConditionsMetNow && trigger.areConditionsMet && mayStart() && trigger.conditionsMetFrom > changeClock &&
        firstVisit.begin < trigger.conditionsMetFrom)
    {
        // The instrument was to start with the next visit, but now it already plays in the present one.
        for (const TimelineSlot slot : {kMainSlot, kSourceSlot})
            managerOf(trigger).cancelPendingInstruments(trigger, slot, trigger.conditionsMetFrom);
        trigger.areConditionsMet = false;
    }
    const bool wereConditionsMet = trigger.areConditionsMet;
    if (!wereConditionsMet && !mayStart())
        return ZIRK_OK;
    trigger.areConditionsMet = areConditionsMetNow;
    if (wereConditionsMet == areConditionsMetNow)
        return ZIRK_OK;
    trigger.conditionsMetFrom = 0;
    if (!areConditionsMetNow)
    {
        for (const TimelineSlot slot : {kMainSlot, kSourceSlot})
        {
            // The timeline is scheduled ahead. So the end of the instrument may be scheduled already, and also its
            // start, or several repetitions of a short loop.
            if (bool wasCancelled; trigger.slots[slot].lastsBeyond(changeClock))
                ZIRK_TRY(managerOf(trigger).truncateScheduleAt(trigger, slot, changeClock, &wasCancelled));
            if (trigger.slots[slot].isActive() || (slot == kMainSlot && hasNoClip))
            {
                ZIRK_TRY(stopInstruments(trigger, clock, slot, /*forceCancel*/ true));
                trigger.slots[slot].wasStoppedByConditions = trigger.slots[slot].isActive();
            }
        }
        // If the timeline enters the clip again soon, the conditions may be met there.
        const TriggerState::Visit nextVisit = trigger.slots[kMainSlot].visit;
        trigger.areConditionsMet = nextVisit.begin > changeClock && areConditionsMetIn(nextVisit, trigger);
        trigger.conditionsMetFrom = nextVisit.begin;
        return trigger.areConditionsMet ? startDuringVisit(trigger, kMainSlot, nextVisit, clock) : ZIRK_OK;
    }
    if (hasNoClip)
        return startDuringVisit(trigger, kMainSlot, {.end = TriggerState::Visit::kEndUnknown}, clock);
    for (const TimelineSlot slot : {kSourceSlot, kMainSlot}) // the source of a transition plays first
        for (const TriggerState::Visit &visit : {trigger.slots[slot].previous, trigger.slots[slot].visit})
            if (visit.end > changeClock && areConditionsMetIn(visit, trigger))
                ZIRK_TRY(startDuringVisit(trigger, slot, visit, clock));
    return ZIRK_OK;
}

// Starts an instrument whose conditions are met only now. The timeline is already in the instrument's clip, or will
// enter this clip later.
ZIRK_RESULT Triggers::startDuringVisit(TriggerState &trigger, TimelineSlot slot, const TriggerState::Visit &visit,
                                       ClockTime clock)
{
    Scheduler scheduler = mEvent.timeline().schedulerForNow();
    ClockTime &earliestStart = scheduler.mAnchor.clock;
    earliestStart = std::max({earliestStart, mEvent.clock(), visit.begin});
    // The instrument must not start before the stop, which may be planned ahead in a nested event.
    if (mEvent.isStopping())
        earliestStart = std::max(earliestStart, clock - std::min(clock, kFadeClocks));
    scheduler.mClipStartClock = visit.clipStartClock;
    ZIRK_TRY(scheduler.schedule(trigger, slot));
    return visit.end == TriggerState::Visit::kEndUnknown
               ? ZIRK_OK
               : stopInstruments(trigger, visit.end, slot, /*forceCancel*/ false);
}
