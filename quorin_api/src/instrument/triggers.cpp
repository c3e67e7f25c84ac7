#include "instrument/triggers.h"
#include "instrument/timeline.h"
#include "model/event.h"
#include "model/registry.h"
#include "playback/parameter.h"
#include "runtime/firstfailure.h"

Visit *TriggerState::openVisit(TimelineSlot slot, bool isTimeLocked)
{
    for (Visit &visit : visits)
        if (visit.slot == slot && visit.isTimeLocked == isTimeLocked && visit.end == Visit::kEndUnknown)
            return &visit;
    return nullptr;
}

int TriggerState::countPlaying() const
{
    int count = 0;
    for (const InstrumentInstance *instance : instances)
        count += instance->state() < InstrumentInstance::State::Cut;
    return count;
}

Triggers::Triggers(PlaybackCore &core, EventContext &event)
    : mCore(core), mEvent(event), mManagers{{core, event}, {core, event}}
{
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
    const auto addAll = [this](const auto &timelineWithClips)
    {
        for (const auto *clips : {&timelineWithClips.triggered(), &timelineWithClips.timeLocked()})
            for (const TriggerRecord &clip : *clips)
            {
                TriggerState *trigger;
                ZIRK_TRY(getOrCreate(clip.instrument, &trigger));
                trigger->hasClip = true;
            }
        return ZIRK_OK;
    };
    ZIRK_TRY(addAll(timeline));
    for (const TransitionRegion &region : timeline.mTransitionRegions)
        ZIRK_TRY(addAll(region.mTimeline));
    return ZIRK_OK;
}

ZIRK_RESULT Triggers::start()
{
    FirstFailure result; // if an instrument can't start, the event plays without that instrument
    for (const Ref<InstrumentModel> &id : mEvent.eventModel().mInstruments)
        result.note(startWithEvent(id));
    return result;
}

ZIRK_RESULT Triggers::startWithEvent(const ZIRK_GUID &instrument)
{
    TriggerState *trigger;
    ZIRK_TRY(getOrCreate(instrument, &trigger));
    if (trigger->hasConditions()) // a parameter may have started the instrument already
        return reevaluate(*trigger, /*clock*/ 0);
    Visit visit = {.areConditionsMet = true};
    if (!trigger->hasClip) // otherwise, the instrument starts again at its clip, so this start belongs to no visit
        ZIRK_TRY(addVisit(*trigger, visit));
    return mEvent.timeline().scheduler().schedule(*trigger, visit);
}

void Triggers::reset()
{
    for (TriggerState *trigger : mTriggers)
    {
        trigger->visits.removeAll();
        trigger->halt = {};
    }
    mNextConditionalVisit = UINT64_MAX;
}

// --- The timeline enters the clip of an instrument, and leaves it.

ZIRK_RESULT Triggers::addVisit(TriggerState &trigger, Visit &visit)
{
    while (!trigger.visits.isEmpty() && trigger.visits.first().end <= mEvent.clock())
        trigger.visits.removeAt(0);
    visit.number = ++trigger.visitCount;
    return trigger.visits.pushBack(visit);
}

ZIRK_RESULT Triggers::enterClip(const TriggerRecord &clip, Scheduler scheduler, TimelineSlot slot)
{
    if (!mEvent.isScheduling()) // this may happen in a live update
        return ZIRK_OK;
    // The trigger exists already, unless the host seeks in a callback before a live update has reached the event.
    TriggerState *trigger;
    ZIRK_TRY(getOrCreate(clip.instrument, &trigger));
    if (trigger->openVisit(slot, clip.isTimeLocked))
        return ZIRK_OK;
    const ClockTime entryClock = scheduler.mAnchor.clockAt(scheduler.mStartPosition, mCore.mRate);
    Visit visit = {.begin = entryClock,
                   .clipStartClock = scheduler.mAnchor.signedClockAt(clip.start, mCore.mRate),
                   .isTimeLocked = clip.isTimeLocked,
                   .slot = slot,
                   .areConditionsMet = areConditionsMet(*trigger, entryClock)};
    ZIRK_TRY(addVisit(*trigger, visit));
    if (trigger->hasConditions())
        mNextConditionalVisit = std::min(mNextConditionalVisit, entryClock);
    // After a halt, a jump may lead back to a position where the instrument is heard, even if it had ended at the halt.
    constexpr int64_t kRounding = 1; // samples
    const TriggerState::Halt halt = std::exchange(trigger->halt, {});
    const bool isAtOrAfterHalt = int64_t(entryClock) - visit.clipStartClock + kRounding >= halt.clocksIntoClip;
    if (!visit.areConditionsMet || (isAtOrAfterHalt && halt.wasOver))
        return ZIRK_OK;
    scheduler.mContinuesAfterHalt = isAtOrAfterHalt && halt.wasPlaying;
    scheduler.mRemainingDelay = halt.remainingDelay;
    return startInVisit(*trigger, visit, scheduler);
}

ZIRK_RESULT Triggers::leaveClip(const TriggerRecord &clip, ClockTime clock, TimelineSlot slot)
{
    TriggerState *trigger = find(clip.instrument);
    // During a live update, there may be no trigger yet, and nothing to stop.
    Visit *visit = trigger ? trigger->openVisit(slot, clip.isTimeLocked) : nullptr;
    if (!visit)
        return ZIRK_OK;
    visit->end = clock;
    return stopInstances(*trigger, *visit, clock, /*cancelsStarts*/ false);
}

bool Triggers::hasEnded(const TriggerRecord &clip, TimelineSlot slot) const
{
    TriggerState *trigger = find(clip.instrument);
    const Visit *visit = trigger ? trigger->openVisit(slot, clip.isTimeLocked) : nullptr;
    if (!visit || trigger->latestStartedVisit != visit->number)
        return false;
    for (const InstrumentInstance *instance : trigger->instances)
        if (instance->mVisit == visit->number && instance->isActive())
            return false;
    return true;
}

void Triggers::cancelLeave(const TriggerRecord &clip, ClockTime clock)
{
    if (TriggerState *trigger = find(clip.instrument))
        for (Visit &visit : trigger->visits)
            if (visit.slot == kMainSlot && visit.isTimeLocked == clip.isTimeLocked && visit.end == clock &&
                (!visit.areConditionsMet || resumeInstances(*trigger, visit, clock)))
                visit.end = Visit::kEndUnknown;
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
        if (!mEvent.isScheduling() || !trigger || !areConditionsMet(*trigger) || !outlastsClip(*trigger->model) ||
            clip.start >= scheduler.mStartPosition)
            continue;
        scheduler.mSkippedTicks = scheduler.mStartPosition - clip.start;
        result.note(scheduler.schedule(*trigger, Visit{}));
    }
    return result;
}

ZIRK_RESULT Triggers::stopInstances(TriggerState &trigger, Visit visit, ClockTime clock, bool cancelsStarts)
{
    FirstFailure result;
    // Goes from the newest instance to the oldest, because playlists can only undo their latest selection of entries.
    for (InstrumentInstance *instance = trigger.instances.last(); instance;
         instance = trigger.instances.previous(instance))
        if (instance->mVisit == visit.number && !(cancelsStarts && instance->cancelStartFrom(clock)))
            result.note(managerOf(visit).stopInstance(
                *instance, clock, visit.isTimeLocked ? AtStop::ReleaseOrCut : AtStop::ReleaseOrPlayToEnd));
    return result;
}

bool Triggers::resumeInstances(TriggerState &trigger, const Visit &visit, ClockTime clock)
{
    bool anyContinues = false;
    for (InstrumentInstance *instance : trigger.instances)
        if (instance->mVisit == visit.number)
        {
            const ClockTime end = instance->trackClock().fromOuter(clock);
            anyContinues |= instance->cancelStop(end - std::min(end, kClockTolerance));
        }
    return anyContinues;
}

// --- Transitions, halts and seeks.

void Triggers::enterTransition(ClockTime clock)
{
    for (TriggerState *trigger : mTriggers)
        for (Visit &visit : trigger->visits)
            if (trigger->hasClip && visit.slot == kMainSlot && visit.end == Visit::kEndUnknown)
            {
                visit.slot = kSourceSlot;
                visit.movedToSourceAt = clock;
                if (!visit.isTimeLocked)
                    for (InstrumentInstance *instance : trigger->instances)
                        instance->enterTransition(clock);
            }
    // Instruments that end before the transition, or exactly when it begins, are not a part of it.
    for (InstrumentInstance *instance : timeLocked().instances())
        if (const ClockTime stop = instance->getStopTime(); !stop || stop > instance->trackClock().fromOuter(clock))
            instance->enterTransition(clock);
}

ZIRK_RESULT Triggers::halt(ClockTime clock)
{
    FirstFailure result;
    for (TriggerState *trigger : mTriggers)
        if (Visit *visit = trigger->openVisit(kMainSlot, /*isTimeLocked*/ true))
        {
            // A command that will have been carried out by then is over, so that the halt doesn't repeat the command.
            const bool isCommand = trigger->model->mType == ModelType::CommandInstrument;
            bool isPlaying = false;
            for (InstrumentInstance *instance : trigger->instances)
                if (instance->mVisit == visit->number)
                    isPlaying |= isCommand ? instance->isActiveAt(clock) : instance->isActive();
            trigger->halt = {.clocksIntoClip = int64_t(clock) - visit->clipStartClock,
                             .wasOver = visit->areConditionsMet && !isPlaying,
                             .wasPlaying = isPlaying,
                             .remainingDelay = clocksBetween(clock, trigger->unquantizedStart)};
            visit->end = clock;
            visit->endsAtHalt = true;
            // If an instrument begins in the last tick before the halt, its start and the halt may be rounded to the
            // same sample. The instrument must still begin, so it is stopped one sample after the halt.
            result.note(stopInstances(*trigger, *visit, clock + (visit->begin == clock), /*cancelsStarts*/ true));
        }
    return result;
}

void Triggers::cancelHalt(ClockTime clock)
{
    if (clock <= mEvent.clock() + mEvent.scheduleDelay(Change::Seek) + kFadeClocks)
        return; // too late: the mixer may have reached the halt already
    for (TriggerState *trigger : mTriggers)
        for (Visit &visit : trigger->visits)
            if (visit.endsAtHalt && visit.end == clock &&
                (!visit.areConditionsMet || resumeInstances(*trigger, visit, clock)))
            {
                visit.end = Visit::kEndUnknown;
                visit.endsAtHalt = false;
                trigger->halt = {};
            }
}

ZIRK_RESULT Triggers::seek(Ticks position, ClockTime clock)
{
    FirstFailure result;
    const DynamicArray<TriggerRecord> &clips = mEvent.timeline().timelineModel().triggered();
    for (TriggerState *trigger : mTriggers)
    {
        if (!trigger->hasClip)
            continue;
        const auto isInClip = [&](const TriggerRecord &clip)
        { return clip.instrument == trigger->model->mID && clip.start <= position && position < clip.end(); };
        result.note(endAtSeek(*trigger, clock, std::any_of(clips.begin(), clips.end(), isInClip)));
    }
    return result;
}

// `isInTriggeredClip`: a clip in which the instrument is triggered contains the new position.
ZIRK_RESULT Triggers::endAtSeek(TriggerState &trigger, ClockTime clock, bool isInTriggeredClip)
{
    FirstFailure result;
    trigger.halt = {};
    // If the conditions aren't met now, they may be met only where the timeline would have entered the clip. So the
    // instrument must not begin there.
    const ClockTime firstCancelled = areConditionsMet(trigger) ? clock : mEvent.clock() + 1;
    for (InstrumentInstance *instance = trigger.instances.last(); instance;
         instance = trigger.instances.previous(instance))
        instance->cancelStartFrom(firstCancelled);
    for (int i = trigger.visits.count() - 1; i >= 0; --i)
    {
        Visit &visit = trigger.visits[i];
        if (visit.end <= clock)
            continue;
        const bool mayContinue =
            isInTriggeredClip && !visit.isTimeLocked && (visit.slot != kSourceSlot || visit.movedToSourceAt >= clock);
        if (visit.begin >= firstCancelled || !visit.areConditionsMet)
            trigger.visits.removeAt(i);
        else if (mayContinue && continueAfterSeek(trigger, visit, clock, firstCancelled))
        {
            visit.end = Visit::kEndUnknown;
            visit.slot = kMainSlot; // if a transition was to begin later, it won't
        }
        else
        {
            visit.end = clock;
            visit.endsAtHalt = false;
            result.note(stopInstances(trigger, visit, clock, /*cancelsStarts*/ true));
        }
    }
    for (InstrumentInstance *instance : trigger.instances)
    {
        result.note(instance->cancelPlannedTransition(clock));
        // This instance was to play until a later one replaces it. That one won't begin, so this one ends at the seek.
        if (instance->state() == InstrumentInstance::State::Cut)
            result.note(timeLocked().stopInstance(*instance, clock, AtStop::Cut));
    }
    return result;
}

// Lets the instrument of a visit continue after a seek to a position in its clip. Returns false if it can't: it then
// ends at the seek, and starts again. A sound that has played to its own end counts as continuing, so it doesn't start
// again.
bool Triggers::continueAfterSeek(TriggerState &trigger, const Visit &visit, ClockTime clock, ClockTime firstCancelled)
{
    bool isPlaying = false;
    for (const InstrumentInstance *instance : trigger.instances)
        if (instance->mVisit == visit.number)
        {
            if (instance->mStartOnEventClock >= firstCancelled)
                return false;
            isPlaying |= instance->state() < InstrumentInstance::State::Cut;
        }
    return visit.end == Visit::kEndUnknown || resumeInstances(trigger, visit, clock + 1) || !isPlaying;
}

// --- Conditions.

bool Triggers::mayStart() const
{
    for (EventContext *event = &mEvent; event; event = event->parentEvent())
        if (!event->isScheduling())
            return false;
    return true;
}

// For a visit that lies ahead, the conditions are evaluated where it begins, because a curve on the timeline may change
// a parameter exactly there.
bool Triggers::areConditionsMet(const TriggerState &trigger, ClockTime clock) const
{
    if (!trigger.hasConditions())
        return true;
    const TimelinePoint point = mEvent.timeline().getContextAtTime(std::max(clock, mEvent.clock()));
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

// In a pause, the change applies now, so that instances that are to begin after the pause can still be cancelled. But a
// nested event is told ahead that it will stop, maybe before its clock runs. Then the change applies at the stop.
ClockTime Triggers::changeClockFor(ClockTime clock) const
{
    const bool appliesNow = mEvent.isClockStoppedInPass() && !mEvent.isStoppingByConditions();
    return appliesNow ? mEvent.clock() : std::max(clock, mEvent.clock());
}

ZIRK_RESULT Triggers::reevaluate(TriggerState &trigger, ClockTime clock)
{
    if (Visit visit; !trigger.hasClip && trigger.visits.isEmpty() && trigger.hasConditions())
        ZIRK_TRY(addVisit(trigger, visit));
    const ClockTime changeClock = changeClockFor(clock);
    const bool canStart = mayStart();
    const auto hasChanged = [&](const Visit &visit)
    {
        return visit.end > changeClock && (visit.areConditionsMet || canStart) &&
               areConditionsMet(trigger, visit.begin) != visit.areConditionsMet;
    };
    const auto firstChanged =
        int(std::find_if(trigger.visits.begin(), trigger.visits.end(), hasChanged) - trigger.visits.begin());
    // Stops the instrument where its conditions are no longer met. Also takes back all starts after the first change,
    // and plans them again below, because limits and playlists depend on the order of the starts.
    for (int i = trigger.visits.count() - 1; i >= firstChanged; --i)
        if (Visit &visit = trigger.visits[i];
            visit.areConditionsMet && (hasChanged(visit) || (canStart && visit.begin > changeClock)))
        {
            // The stopped instances may still play their release. With a new number, the visit can't resume them.
            const Visit stopped = visit;
            visit.areConditionsMet = false;
            visit.number = ++trigger.visitCount;
            ZIRK_TRY(stopInstances(trigger, stopped, std::max(changeClock, stopped.begin), /*cancelsStarts*/ true));
        }
    for (int i = firstChanged; i < trigger.visits.count(); ++i)
        if (Visit &visit = trigger.visits[i]; !visit.areConditionsMet && hasChanged(visit))
        {
            visit.areConditionsMet = true;
            ZIRK_TRY(startDuringVisit(trigger, visit, clock));
        }
    return ZIRK_OK;
}

// Called when the timeline has entered the clip of an instrument that has conditions. These conditions were evaluated
// for the first moment of the clip. Since then, a curve on the timeline may have changed a parameter back to the value
// that it had in the last update pass. The parameter then reports no change, so the conditions must be evaluated here.
ZIRK_RESULT Triggers::reevaluateBegunVisits(ClockTime now)
{
    FirstFailure result;
    mNextConditionalVisit = UINT64_MAX;
    for (TriggerState *trigger : mTriggers)
    {
        if (!trigger->hasClip || !trigger->hasConditions())
            continue;
        result.note(reevaluate(*trigger, mEvent.earliestStop()));
        for (const Visit &visit : trigger->visits)
            if (visit.begin > now)
                mNextConditionalVisit = std::min(mNextConditionalVisit, visit.begin);
    }
    return result;
}

// Starts an instrument whose conditions are met only now. The timeline is already in the instrument's clip, or will
// enter this clip later.
ZIRK_RESULT Triggers::startDuringVisit(TriggerState &trigger, const Visit &visit, ClockTime clock)
{
    Scheduler scheduler = mEvent.timeline().schedulerForNow();
    ClockTime &earliestStart = scheduler.mAnchor.clock;
    earliestStart = std::max({earliestStart, mEvent.clock(), visit.begin});
    // The instrument must not start before the stop, which may be planned ahead in a nested event.
    if (mEvent.isStoppingByConditions())
        earliestStart = std::max(earliestStart, clock - std::min(clock, kFadeClocks));
    return startInVisit(trigger, visit, scheduler);
}

// In a callback of the start, the host may change a parameter so that the conditions are no longer met, or start
// another event whose limit needs to know when this event ends. The timeline is then scheduled further ahead, maybe up
// to the end of the visit.
ZIRK_RESULT Triggers::startInVisit(TriggerState &trigger, Visit visit, const Scheduler &scheduler)
{
    ZIRK_TRY(scheduler.schedule(trigger, visit));
    for (const Visit &present : trigger.visits)
        if (present.number == visit.number)
            return present.end == Visit::kEndUnknown
                       ? ZIRK_OK
                       : stopInstances(trigger, visit, present.end, /*cancelsStarts*/ false);
    // The visit has a new number, because `reevaluate` has stopped its other instances.
    const ClockTime clock = std::max(changeClockFor(mEvent.earliestStop()), visit.begin);
    return stopInstances(trigger, visit, clock, /*cancelsStarts*/ true);
}
