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
    if (mNextConditionalVisit <= now)
        result.note(reevaluateBegunVisits(now));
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
            TriggerState *trigger;
            ZIRK_TRY(getOrCreate(clip.instrument, &trigger));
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
        trigger->slots[kMainSlot] = trigger->slots[kSourceSlot] = {};
    }
    mNextConditionalVisit = UINT64_MAX;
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
    slotState.visit.areConditionsMet = areConditionsMetIn(slotState.visit, *trigger);
    if (trigger->hasConditions)
        mNextConditionalVisit = std::min(mNextConditionalVisit, entryClock);
    if (!slotState.visit.areConditionsMet)
        return ZIRK_OK;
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
        if (!mEvent.isScheduling() || !trigger || !areConditionsMetIn({}, *trigger) || !outlastsClip(*trigger->model) ||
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
    if (trigger->mayPlayIn(slotState.visit) || isTimeLocked)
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
            const TriggerState::Visit visit = slotState.visit;
            const bool isOverAtHalt = trigger->mayPlayIn(visit) && (trigger->countPlaying() == 0 || wasCommandExecuted);
            bool isPlayingAtHalt = false;
            for (const InstrumentInstance *instance : trigger->instances)
                isPlayingAtHalt |= instance->isActive();
            const ClockTime remainingDelay = trigger->unquantizedStart - std::min(clock, trigger->unquantizedStart);
            slotState = isHalt ? TriggerState::Slot{{visit.begin, clock, visit.clipStartClock, visit.areConditionsMet,
                                                     isOverAtHalt, isPlayingAtHalt, remainingDelay},
                                                    slotState.previous}
                               : TriggerState::Slot{};
            // If an instrument begins in the last tick before the halt, its start and the halt may be rounded to the
            // same sample. The instrument must still begin, so it is stopped one sample after the halt.
            result.note(stopInstruments(*trigger, clock + (isHalt && visit.begin == clock), kMainSlot,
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
            (!trigger->mayPlayIn(slotState.visit) || timeLocked().cancelHalt(*trigger, kMainSlot, clock)))
            slotState.visit.end = TriggerState::Visit::kEndUnknown;
}

ZIRK_RESULT Triggers::truncateAt(ClockTime clock)
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
    {
        if (!trigger->isOnTimeline)
            continue;
        // If the conditions aren't met now, they may be met only where the timeline would have entered the clip. So the
        // instrument must not begin there.
        const ClockTime firstCancelled = areConditionsMetIn({}, *trigger) ? clock : mEvent.clock() + 1;
        for (const TimelineSlot slot : {kMainSlot, kSourceSlot})
        {
            const bool wasCancelled = managerOf(*trigger).cancelStartsFrom(*trigger, slot, firstCancelled);
            result.note(managerOf(*trigger).advancePlannedEnds(*trigger, slot, clock));
            TriggerState::Slot &slotState = trigger->slots[slot];
            if (wasCancelled && slotState.isActive()) // another instance may be playing
                result.note(stopInstruments(*trigger, clock, slot, /*forceCancel*/ false));
            if (wasCancelled || !slotState.isActive() || slotState.visit.begin >= clock ||
                !trigger->mayPlayIn(slotState.visit))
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
        // kSourceSlot, or a second visit of the timeline to the clip. The transition may begin in this second visit.
        if (sourceSlot.movedToSourceAt && sourceSlot.movedToSourceAt >= clock)
        {
            managerOf(*trigger).cancelPendingInstruments(*trigger, kMainSlot, std::max(visit.begin, clock));
            mainSlot = {sourceSlot.visit, sourceSlot.previous};
            sourceSlot = {};
        }
        else if (sourceSlot.visit.begin >= clock) // the instrument was to begin in the transition's lead-in
            managerOf(*trigger).cancelPendingInstruments(*trigger, kSourceSlot, clock);
        for (InstrumentInstance *instance : trigger->instances)
            result.note(instance->cancelPlannedTransition(clock));
        if (visit.begin >= clock && mainSlot.previous.end > clock)
        {
            managerOf(*trigger).cancelPendingInstruments(*trigger, kMainSlot, visit.begin);
            mainSlot = {mainSlot.previous};
        }
        if (!trigger->isOnTimeline || mainSlot.isActive())
            continue;
        const bool hasPlayedToEnd = trigger->countPlaying() == 0 && visit.begin < clock && clock < visit.end;
        // In a short loop, several visits may have been scheduled to begin after `clock`. The instrument then begins
        // again there, so the instance that plays now must still end.
        const bool continuesToPlay = visit.begin < clock && trigger->mayPlayIn(visit) &&
                                     managerOf(*trigger).cancelStops(*trigger, kMainSlot, clock);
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
    if (trigger.model->mConditions.isEmpty())
        return true;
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
    if (trigger.isOnTimeline)
    {
        ZIRK_TRY(reevaluateVisits(trigger, kSourceSlot, clock)); // the source of a transition plays first
        return reevaluateVisits(trigger, kMainSlot, clock);
    }
    // Only the conditions decide when the instrument plays.
    const bool areConditionsMet = areConditionsMetIn({}, trigger);
    if (areConditionsMet == trigger.areConditionsMet || (areConditionsMet && !mayStart()))
        return ZIRK_OK;
    trigger.areConditionsMet = areConditionsMet;
    return areConditionsMet ? startDuringVisit(trigger, kMainSlot, {.end = TriggerState::Visit::kEndUnknown}, clock)
                            : stopInstruments(trigger, clock, kMainSlot, /*forceCancel*/ true);
}

// From the first visit on whose conditions have changed, the instrument is scheduled anew.
ZIRK_RESULT Triggers::reevaluateVisits(TriggerState &trigger, TimelineSlot slot, ClockTime clock)
{
    const ClockTime changeClock = std::max(clock, mEvent.clock());
    InstrumentInstanceManager &instruments = managerOf(trigger);
    TriggerState::Slot &slotState = trigger.slots[slot];
    bool hasChanged = false;
    for (TriggerState::Visit *visit : {&slotState.previous, &slotState.visit})
    {
        if (visit->end <= changeClock)
            continue;
        const bool wereMet = visit->areConditionsMet;
        const bool areMet = areConditionsMetIn(*visit, trigger) && (wereMet || mayStart());
        hasChanged |= areMet != wereMet;
        if (!hasChanged)
            continue;
        visit->areConditionsMet = areMet;
        // In a short loop, more than two visits may be scheduled. The others lie before `previous`.
        const bool mayHaveBegun = visit == &slotState.previous || visit->begin <= changeClock;
        if (wereMet)
            instruments.cancelStartsFrom(trigger, slot, mayHaveBegun ? changeClock : visit->begin);
        if (wereMet && mayHaveBegun)
        {
            ZIRK_TRY(instruments.advancePlannedEnds(trigger, slot, changeClock));
            slotState.wasStoppedByConditions = slotState.isActive();
            if (slotState.isActive())
                ZIRK_TRY(stopInstruments(trigger, clock, slot, /*forceCancel*/ true));
        }
        if (areMet)
            ZIRK_TRY(startDuringVisit(trigger, slot, *visit, clock));
    }
    return ZIRK_OK;
}

// Called when the timeline has entered the clips of instruments that have conditions. These conditions were evaluated
// for the first moment of the clip. A curve may have changed a parameter since then, without a change from one update
// pass to the next.
ZIRK_RESULT Triggers::reevaluateBegunVisits(ClockTime now)
{
    FirstFailure result;
    mNextConditionalVisit = UINT64_MAX;
    for (TriggerState *trigger : mTriggers)
    {
        if (!trigger->isOnTimeline || !trigger->hasConditions)
            continue;
        result.note(reevaluate(*trigger, mEvent.earliestStop()));
        for (const TriggerState::Slot &slot : trigger->slots)
            for (const TriggerState::Visit &visit : {slot.previous, slot.visit})
                if (visit.begin > now)
                    mNextConditionalVisit = std::min(mNextConditionalVisit, visit.begin);
    }
    return result;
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
