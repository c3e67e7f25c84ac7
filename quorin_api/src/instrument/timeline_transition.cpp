// While a transition plays, the timeline holds, and three stretches are laid out side by side: the source, as long as
// the lead-in lasts; the transition itself; and the destination, as soon as the lead-out begins.
#include "instrument/instrument.h"
#include "instrument/timeline_pass.h"
#include "model/registry.h"
#include "runtime/firstfailure.h"

ZIRK_RESULT TimelineInstance::beginTransition(Pass &pass, const Jump &jump, Ticks destination)
{
    const TransitionRegion &region = *jump.region;
    const ClockTime clock = pass.anchor.clock;
    mTransition = &region;
    mTransitionScheduled = 0;
    mHasTransitionBegun = mHasLeadInEnded = mHasLeadOutBegun = false;
    ZIRK_TRY(addRecord({clock, jump.position, CursorRecord::Transition, &region, destination}));
    if (!jump.second)
        return ZIRK_OK;
    // Meanwhile the source goes on somewhere else.
    if (const NamedMarker *marker = mModel.findMarker(jump.second->mDestination))
    {
        mLeadIn.base = marker->position;
        mIsLeadInPreset = true;
    }
    return stopForJump(clock, destination, kMainSlot);
}

ZIRK_RESULT TimelineInstance::scheduleTransition(Pass &pass)
{
    const CursorRecord record = latestRecord();
    if (record.kind != CursorRecord::Transition)
        mTransition = nullptr;
    ZIRK_ASSERT_TEXT(record.kind == CursorRecord::Transition, "latestRecord.isTransitionTimeline()",
                     ZIRK_ERR_INTERNAL_FAULT);
    const TransitionTimeline &timeline = mTransition->mTimeline;
    if (mTransitionScheduled >= timeline.mLeadIn && !mHasLeadInEnded)
        ZIRK_TRY(stopLeadIn(record.clock));
    if (!mHasLeadInEnded && !mHasTransitionBegun)
    {
        ZIRK_TRY(mStage.moveTriggersToTransition(record.clock));
        mLeadIn = {mIsLeadInPreset ? mLeadIn.base : record.position, 0, false};
        mIsLeadInPreset = false;
    }

    const TransitionStretch stretch = nextTransitionStretch(pass, record);
    if (stretch.leadInJump || stretch.leadOutJump)
        pass.countJump(false);
    const ZIRK_RESULT result = stretch.length > 0 ? scheduleTransitionStretch(stretch) : ZIRK_OK;
    pass.left -= stretch.length;
    setState(State::Continuous);
    if (mTransitionScheduled >= timeline.mLength)
        ZIRK_TRY(endTransition(pass, record));
    return result;
}

// It ends where any of the three changes.
TimelineInstance::TransitionStretch TimelineInstance::nextTransitionStretch(const Pass &pass,
                                                                            const CursorRecord &record)
{
    const TransitionTimeline &timeline = mTransition->mTimeline;
    const Ticks at = mTransitionScheduled, leadOutStart = timeline.leadOutStart();
    const bool mayJump = !pass.hasTooManyJumps();
    TransitionStretch next = {std::min(timeline.mLength - at, pass.left)};
    if (!mHasLeadInEnded)
    {
        next.length = std::min(next.length, timeline.mLeadIn - at);
        const Ticks from = mLeadIn.position();
        const Jump jump = getNextTransition({from, addTicks(from, next.length)}, {.inTransition = true});
        if (mayJump && jump.isFound() && jump.position - from < next.length)
            next = {jump.position - from, jump.region};
    }
    if (at < leadOutStart)
    {
        if (next.length > leadOutStart - at)
            next = {leadOutStart - at};
        return next;
    }
    if (!mHasLeadOutBegun)
        mLeadOut = {record.destination, 0, false};
    const Ticks from = mLeadOut.position();
    const Jump jump =
        getNextTransition({from, addTicks(from, next.length)}, {.inTransition = true, .remembersRolls = false});
    if (mayJump && jump.isFound() && jump.position - from <= next.length)
    {
        if (jump.position - from < next.length)
            next = {jump.position - from};
        next.leadOutJump = jump.region;
    }
    return next;
}

// The timeline goes on where the lead-out has come to.
ZIRK_RESULT TimelineInstance::endTransition(Pass &pass, const CursorRecord &record)
{
    const ClockTime end = record.clock + mCore.mRate.clocks(mTransition->mTimeline.mLength);
    if (!mHasLeadInEnded)
        ZIRK_TRY(stopLeadIn(record.clock));
    const Ticks destination = mHasLeadOutBegun ? mLeadOut.position() : record.destination;
    setState(mHasLeadOutBegun ? State::Continuous : State::Jumped);
    mLastSchedulePoint = pass.start = destination;
    mTempoMarker = -1;
    pass.anchor = {end, destination};
    ZIRK_TRY(addSeekRecord(end, destination));
    return clearTransition(end);
}

ZIRK_RESULT TimelineInstance::scheduleTransitionStretch(const TransitionStretch &stretch)
{
    const TransitionTimeline &timeline = mTransition->mTimeline;
    const ClockTime start = latestRecord().clock;
    const ClockTime clock = start + mCore.mRate.clocks(mTransitionScheduled);
    FirstFailure first;

    if (!mHasLeadInEnded)
    {
        const bool spanning = mState != State::Continuous || mLeadIn.hasJumped;
        first.note(scheduleLead(mLeadIn, clock, stretch.length, stretch.leadInJump, kLeavingSlot, spanning));
    }
    if (mTransitionScheduled >= timeline.leadOutStart())
    {
        const bool spanning = !mHasLeadOutBegun || mLeadOut.hasJumped;
        first.note(scheduleLead(mLeadOut, clock, stretch.length, stretch.leadOutJump, kMainSlot, spanning));
        if (stretch.leadOutJump)
            first.note(mLeadOutJumps.pushBack({start, addTicks(mTransitionScheduled, stretch.length), mLeadOut.base}));
        mHasLeadOutBegun = true;
    }

    const TickWindow window = {mTransitionScheduled, addTicks(mTransitionScheduled, stretch.length)};
    const TimelineAnchor anchor = {start, 0};
    const bool isFirst = !mHasTransitionBegun;
    first.note(scheduleInstruments(anchor, window, timeline.timeLocked(), true, isFirst, kMainSlot));
    first.note(scheduleInstruments(anchor, window, timeline.triggered(), false, isFirst, kMainSlot));
    mHasTransitionBegun = true;
    mTransitionScheduled = window.end;
    return first;
}

ZIRK_RESULT TimelineInstance::scheduleLead(LeadSection &lead, ClockTime clock, Ticks length,
                                           const TransitionRegion *jump, TimelineSlot slot, bool spanning)
{
    const TimelineAnchor anchor = {clock, lead.position()};
    const TickWindow window = {anchor.position, addTicks(anchor.position, length)};
    const ZIRK_RESULT result = scheduleBoth(anchor, window, spanning, slot);
    scheduleMarkerCallbacks(window, anchor);
    lead.offset = addTicks(lead.offset, length);
    lead.hasJumped = jump;
    if (!jump)
        return result;
    const NamedMarker *marker = mModel.findMarker(jump->mDestination);
    ZIRK_ASSERT(marker, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(stopForJump(anchor.clockAt(window.end, mCore.mRate), marker->position, slot));
    lead.base = marker->position;
    lead.offset = 0;
    return result;
}

ZIRK_RESULT TimelineInstance::stopLeadIn(ClockTime clock)
{
    mHasLeadInEnded = true;
    const ClockTime end = clock + mCore.mRate.clocks(mTransition->mTimeline.mLeadIn);
    const TimelineSlot slot = mHasTransitionBegun ? kLeavingSlot : kMainSlot;
    ZIRK_TRY(stopInstruments(mModel.triggered(), end, false, slot));
    return stopInstruments(mModel.timeLocked(), end, true, slot);
}

ZIRK_RESULT TimelineInstance::clearTransition(ClockTime clock)
{
    const TransitionRegion *region = std::exchange(mTransition, nullptr);
    mHasTransitionBegun = mHasLeadInEnded = mHasLeadOutBegun = false;
    mTransitionScheduled = 0;
    if (!region)
        return ZIRK_OK;
    ZIRK_TRY(stopInstruments(mModel.triggered(), clock, false, kLeavingSlot));
    ZIRK_TRY(stopInstruments(mModel.timeLocked(), clock, true, kLeavingSlot));
    ZIRK_TRY(stopInstruments(region->mTimeline.triggered(), clock, false, kMainSlot));
    return stopInstruments(region->mTimeline.timeLocked(), clock, true, kMainSlot);
}

// --- Fades: what the transition found playing follows one set of curves, what starts in it another.

template <class Step> static ZIRK_RESULT eachInstrument(Stage &stage, Step step)
{
    for (InstrumentInstanceManager *manager : {&stage.timeLockedInstruments(), &stage.triggeredInstruments()})
        for (InstrumentInstance *instrument : manager->instances())
            ZIRK_TRY(step(*instrument));
    return ZIRK_OK;
}

ZIRK_RESULT TimelineInstance::leaveTransition(const CursorRecord &record, ClockTime clock)
{
    for (int i = mLeadOutJumps.count() - 1; i >= 0; --i)
        if (mLeadOutJumps[i].transitionClock == record.clock)
            mLeadOutJumps.removeAt(i);
    for (ControllerInstance *controller : mControllers)
        ZIRK_TRY(controller->resetTransition());
    return eachInstrument(mStage,
                          [&](InstrumentInstance &instrument)
                          {
                              if (instrument.isTransitionInWindow(record.clock, clock))
                                  return instrument.setFadeVolume(0);
                              return instrument.isStartInWindow(record.clock, clock) ? instrument.setFadeVolume(1)
                                                                                     : ZIRK_OK;
                          });
}

ZIRK_RESULT TimelineInstance::refreshAllFades()
{
    ClockTime until = UINT64_MAX;
    for (int i = mRecords.count() - 1; i >= 0; --i)
    {
        if (mRecords[i].region)
            ZIRK_TRY(refreshFades(mRecords[i], 0, until));
        until = mRecords[i].clock;
    }
    return mBase.region ? refreshFades(mBase, mTransitionCursor, until) : ZIRK_OK;
}

ZIRK_RESULT TimelineInstance::refreshFades(const CursorRecord &record, Ticks position, ClockTime until)
{
    const TransitionTimeline &timeline = record.region->mTimeline;
    if (timeline.mFadeIn.isEmpty() && timeline.mFadeOut.isEmpty())
        return ZIRK_OK;
    const MappingModel *mapping = timeline.mFadeMapping ? mCore.mLookup->get(timeline.mFadeMapping) : nullptr;
    const auto levelOf = [&](const DynamicArray<FadeCurve> &fades, const InstrumentInstance &instrument)
    {
        for (const FadeCurve &fade : fades)
            if (fade.track == instrument.instrumentModel().mOutput.bus)
                if (const CurveModel *curve = mCore.mLookup->find(fade.curve))
                    return mapping ? mapping->transform(curve->transform(position)) : curve->transform(position);
        return 1.0f;
    };
    return eachInstrument(mStage,
                          [&](InstrumentInstance &instrument)
                          {
                              if (instrument.isTransitionInWindow(record.clock, until))
                                  return instrument.setFadeVolume(levelOf(timeline.mFadeOut, instrument));
                              if (instrument.isStartInWindow(record.clock, until))
                                  return instrument.setFadeVolume(levelOf(timeline.mFadeIn, instrument));
                              return ZIRK_OK;
                          });
}
