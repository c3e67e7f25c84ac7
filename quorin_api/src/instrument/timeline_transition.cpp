// A transition leads from one section of the timeline, the source, to another, the destination. While the transition
// plays, the timeline's cursor (the playhead) stands still, and three parts are scheduled side by side: the source, as
// long as the lead-in lasts; the transition's own timeline; and the destination, as soon as the lead-out begins. A Lead
// stores how much of the source or destination is scheduled.
//
// So an instrument can be active in each of these parts; see TimelineSlot.
//
// A CursorRecord stores a jump or halt of the cursor: its clock and its position. The record of a transition has the
// clock at which the transition begins, and the position where the cursor stands still. At the same clock, the
// transition's own timeline begins at position 0. So record.jumpedTo(0) returns the anchor that converts positions on
// the transition's own timeline to clocks.
#include "instrument/timeline_pass.h"
#include "instrument/triggers.h"
#include "model/registry.h"
#include "runtime/firstfailure.h"

// Calls `step` for each instrument of the event, until a call fails.
template <class Step> static ZIRK_RESULT forEachInstrument(Triggers &triggers, Step step)
{
    for (const InstrumentInstanceManager &manager : triggers.managers())
        for (InstrumentInstance *instrument : manager.instances())
            ZIRK_TRY(step(*instrument));
    return ZIRK_OK;
}

ZIRK_RESULT TimelineInstance::beginTransition(Pass &pass, const JumpOrHalt &jump, Ticks destination)
{
    const TransitionRegion &region = *jump.region;
    // The source continues from the present position, and the destination begins at `destination`.
    mTransitionPlan = {&region, 0, {pass.anchor.position}, {destination}};
    ZIRK_TRY(addRecord({pass.anchor, CursorRecord::Transition, &region, destination}));
    if (!jump.sourceJump)
        return ZIRK_OK;
    // The source jumps when the transition begins, and continues at another marker.
    if (const NamedMarker *marker = mModel.findMarker(jump.sourceJump->mDestination))
    {
        mTransitionPlan.source.start = marker->position;
        ZIRK_TRY(addSection(pass.anchor.jumpedTo(marker->position)));
    }
    return stopForJump(pass.anchor, destination, kMainSlot);
}

ZIRK_RESULT TimelineInstance::scheduleTransition(Pass &pass)
{
    const CursorRecord record = latestRecord();
    if (record.kind != CursorRecord::Transition)
        mTransitionPlan = {};
    ZIRK_ASSERT_TEXT(record.kind == CursorRecord::Transition, "latestRecord.isTransitionTimeline()",
                     ZIRK_ERR_INTERNAL_FAULT);
    const TransitionTimeline &timeline = mTransitionPlan.region->mTimeline;
    if (mTransitionPlan.scheduledUpTo >= timeline.mLeadIn && mTransitionPlan.source.state != Lead::Ended)
        ZIRK_TRY(stopLeadIn(record));
    if (mTransitionPlan.source.state == Lead::Pending)
    {
        mTriggers.enterTransition(record.clock); // moves the source's instruments to kSourceSlot
        mTransitionPlan.source.state = Lead::Begun;
    }

    const TransitionSegment segment = findNextTransitionSegment(pass);
    if (segment.leadInJump || segment.leadOutJump)
        pass.countJump(false); // false: not as an instant jump (no time passes before it), which has its own limit
    const bool hasContent = segment.length > 0 || segment.leadInJump || segment.leadOutJump;
    const ZIRK_RESULT result = hasContent ? scheduleTransitionSegment(segment) : ZIRK_OK;
    pass.ticksLeft -= segment.length;
    setArrival(Arrival::Continuous);
    if (mTransitionPlan.scheduledUpTo >= timeline.mLength)
        ZIRK_TRY(scheduleTransitionEnd(pass, record));
    return result;
}

// Finds the next segment of the transition. The segment ends where the lead-in or the transition ends, where the
// lead-out begins, or where the source or the destination jumps.
TimelineInstance::TransitionSegment TimelineInstance::findNextTransitionSegment(const Pass &pass)
{
    const TransitionTimeline &timeline = mTransitionPlan.region->mTimeline;
    const Lead &source = mTransitionPlan.source, &destination = mTransitionPlan.destination;
    const Ticks scheduled = mTransitionPlan.scheduledUpTo, leadOutStart = timeline.leadOutStart();
    const bool mayJump = !pass.hasTooManyJumps();
    TransitionSegment next = {std::min(timeline.mLength - scheduled, pass.ticksLeft)};
    if (source.state != Lead::Ended)
    {
        next.length = std::min(next.length, timeline.mLeadIn - scheduled);
        const Ticks sourcePosition = source.position();
        const JumpOrHalt jump = findNextJump({sourcePosition, addTicks(sourcePosition, next.length)},
                                             {.inTransition = true, .isPartlyScheduled = source.offset > 0});
        // A jump exactly at the end of this pass is taken now, because the next pass could miss that jump.
        if (const Ticks ticksToJump = jump.position - sourcePosition;
            mayJump && jump.isFound() && ticksToJump <= next.length && ticksToJump < timeline.mLeadIn - scheduled)
            next = {ticksToJump, jump.region};
    }
    if (scheduled < leadOutStart)
    {
        if (next.length > leadOutStart - scheduled)
            next = {leadOutStart - scheduled};
        return next;
    }
    const Ticks destinationPosition = destination.position();
    // It may be decided at random whether a region fires. If the decision is against a region here, that isn't
    // remembered, so the next search may try the region again.
    const JumpOrHalt jump = findNextJump(
        {destinationPosition, addTicks(destinationPosition, next.length)},
        {.inTransition = true, .isPartlyScheduled = destination.offset > 0, .remembersFailedRegions = false});
    if (mayJump && jump.isFound() && jump.position - destinationPosition <= next.length)
    {
        if (jump.position - destinationPosition < next.length)
            next = {jump.position - destinationPosition};
        next.leadOutJump = jump.region;
    }
    return next;
}

ZIRK_RESULT TimelineInstance::scheduleTransitionEnd(Pass &pass, const CursorRecord &record)
{
    const TimelineAnchor end = record.jumpedTo(0).movedTo(mTransitionPlan.region->mTimeline.mLength, mCore.mRate);
    if (mTransitionPlan.source.state != Lead::Ended)
        ZIRK_TRY(stopLeadIn(record));
    const auto endFade = [&](InstrumentInstance &instrument)
    { return instrument.startsBetween(end.clock, UINT64_MAX) ? instrument.setFadeVolume(1) : ZIRK_OK; };
    ZIRK_TRY(forEachInstrument(mTriggers, endFade)); // the transition doesn't fade instruments that start after it
    const Lead &destination = mTransitionPlan.destination;
    if (destination.state == Lead::Pending)
        ZIRK_TRY(crossfadeInto(destination.position(), end.clock));
    setArrival(destination.state == Lead::Begun && !destination.hasJumped ? Arrival::LeadOut : Arrival::Jump);
    mLastSchedulePoint = pass.position = destination.position();
    mTempoMarkerIndex = -1;
    pass.anchor = end.jumpedTo(pass.position);
    ZIRK_TRY(addSeekRecord(pass.anchor));
    const TransitionTimeline &timeline = std::exchange(mTransitionPlan, {}).region->mTimeline;
    ZIRK_TRY(stopInstruments(timeline.triggered(), end.clock, kTransitionSlot));
    return stopInstruments(timeline.timeLocked(), end.clock, kTransitionSlot);
}

ZIRK_RESULT TimelineInstance::scheduleTransitionSegment(const TransitionSegment &segment)
{
    const TransitionTimeline &timeline = mTransitionPlan.region->mTimeline;
    Lead &source = mTransitionPlan.source, &destination = mTransitionPlan.destination;
    const TickWindow window = {mTransitionPlan.scheduledUpTo, addTicks(mTransitionPlan.scheduledUpTo, segment.length)};
    const TimelineAnchor anchor = latestRecord().jumpedTo(0), segmentStart = anchor.movedTo(window.start, mCore.mRate);
    const bool isDestinationHeard = window.start >= timeline.leadOutStart();
    FirstFailure failure;

    if (source.state != Lead::Ended)
    {
        const bool entersMidClip = !hasArrivedWithoutJump() || source.hasJumped;
        failure.note(
            scheduleLead(source, segmentStart, segment.length, segment.leadInJump, kSourceSlot, entersMidClip));
    }
    if (isDestinationHeard)
    {
        const bool beginsLeadOut = std::exchange(destination.state, Lead::Begun) == Lead::Pending;
        const bool entersMidClip = beginsLeadOut || destination.hasJumped;
        if (beginsLeadOut)
        {
            failure.note(addSection(segmentStart.jumpedTo(destination.position())));
            // The lead-in may end on the same clock. Its instruments then crossfade to those of the destination.
            failure.note(crossfadeInto(destination.position(), segmentStart.clock));
        }
        failure.note(
            scheduleLead(destination, segmentStart, segment.length, segment.leadOutJump, kMainSlot, entersMidClip));
    }
    // Before the lead-out, the musical grid is that of the source. From the lead-out on, the grid is that of the
    // destination. If the part that has the grid jumps, a new section begins.
    if (isDestinationHeard ? segment.leadOutJump : segment.leadInJump)
    {
        const Lead &jumpingLead = isDestinationHeard ? destination : source;
        failure.note(addSection(anchor.movedTo(window.end, mCore.mRate).jumpedTo(jumpingLead.start)));
    }

    const bool isTransitionStart = window.start == 0;
    failure.note(scheduleInstruments(anchor, window, timeline.timeLocked(), isTransitionStart, kTransitionSlot));
    failure.note(scheduleInstruments(anchor, window, timeline.triggered(), isTransitionStart, kTransitionSlot));
    mTransitionPlan.scheduledUpTo = window.end;
    return failure;
}

ZIRK_RESULT TimelineInstance::scheduleLead(Lead &lead, const TimelineAnchor &segmentStart, Ticks length,
                                           const TransitionRegion *jump, TimelineSlot slot, bool entersMidClip)
{
    const TimelineAnchor anchor = segmentStart.jumpedTo(lead.position());
    const TickWindow window = {anchor.position, addTicks(anchor.position, length)};
    const ZIRK_RESULT result = length > 0 ? scheduleAllInstruments(anchor, window, entersMidClip, slot) : ZIRK_OK;
    // This function is called for the source and the destination in turn. So the tempo marker must be searched again.
    mTempoMarkerIndex = -1;
    scheduleMarkerCallbacks(window, anchor);
    lead.offset = addTicks(lead.offset, length);
    lead.hasJumped = jump;
    if (!jump)
        return result;
    const NamedMarker *marker = mModel.findMarker(jump->mDestination);
    ZIRK_ASSERT(marker, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(stopForJump(anchor.movedTo(window.end, mCore.mRate), marker->position, slot));
    lead.start = marker->position;
    lead.offset = 0;
    return result;
}

ZIRK_RESULT TimelineInstance::stopLeadIn(const CursorRecord &record)
{
    const ClockTime end = record.jumpedTo(0).clockAt(mTransitionPlan.region->mTimeline.mLeadIn, mCore.mRate);
    const bool hadBegun = std::exchange(mTransitionPlan.source.state, Lead::Ended) == Lead::Begun;
    // scheduleTransition moves the source's instruments to kSourceSlot only when the source begins.
    const TimelineSlot slot = hadBegun ? kSourceSlot : kMainSlot;
    ZIRK_TRY(stopInstruments(mModel.triggered(), end, slot));
    return stopInstruments(mModel.timeLocked(), end, slot);
}

// --- Fades. If the transition has fade curves for a track, the track's instruments that were playing when the
// transition began fade out, and those that start during the transition fade in.

// Finds the curve for the track on which the instrument plays. Returns null if there is none.
static const FadeCurve *findFade(const DynamicArray<FadeCurve> &fades, const InstrumentInstance &instrument)
{
    for (const FadeCurve &fade : fades)
        if (fade.track == instrument.instrumentModel().mOutput.bus)
            return &fade;
    return nullptr;
}

// Instruments that the transition has faded out stay silent. All others that were playing when the transition began
// continue to play.
ZIRK_RESULT TimelineInstance::endTransitionFades(const CursorRecord &record, ClockTime clock)
{
    if (!record.region)
        return ZIRK_OK; // the region was removed in a live update
    for (ControllerInstance *controller : mControllers)
        ZIRK_TRY(controller->leaveTransition(*record.region));
    const DynamicArray<FadeCurve> &fadeOut = record.region->mTimeline.mFadeOut;
    return forEachInstrument(mTriggers,
                             [&](InstrumentInstance &instrument)
                             {
                                 if (instrument.enteredTransitionBetween(record.clock, clock))
                                     return findFade(fadeOut, instrument) ? instrument.setFadeVolume(0) : ZIRK_OK;
                                 return instrument.startsBetween(record.clock, clock) ? instrument.setFadeVolume(1)
                                                                                      : ZIRK_OK;
                             });
}

// Sets the fades of the transition that plays now, and of those that are scheduled.
ZIRK_RESULT TimelineInstance::refreshAllFades()
{
    ClockTime endClock = UINT64_MAX; // when the transition ends: at the clock of the next record
    for (int i = mRecords.count() - 1; i >= 0; --i)
    {
        if (mRecords[i].region)
            ZIRK_TRY(refreshFades(mRecords[i], 0, endClock));
        endClock = mRecords[i].clock;
    }
    return mCurrentRecord.region ? refreshFades(mCurrentRecord, mPositionInTransition, endClock) : ZIRK_OK;
}

ZIRK_RESULT TimelineInstance::refreshFades(const CursorRecord &record, Ticks position, ClockTime endClock)
{
    const TransitionTimeline &timeline = record.region->mTimeline;
    if (timeline.mFadeIn.isEmpty() && timeline.mFadeOut.isEmpty())
        return ZIRK_OK;
    const MappingModel *mapping = timeline.mFadeMapping ? mCore.mLookup->get(timeline.mFadeMapping) : nullptr;
    const auto levelOf = [&](const DynamicArray<FadeCurve> &fades, const InstrumentInstance &instrument)
    {
        const FadeCurve *fade = findFade(fades, instrument);
        const CurveModel *curve = fade ? mCore.mLookup->find(fade->curve) : nullptr;
        if (!curve)
            return 1.0f;
        return mapping ? mapping->transform(curve->transform(position)) : curve->transform(position);
    };
    return forEachInstrument(mTriggers,
                             [&](InstrumentInstance &instrument)
                             {
                                 if (instrument.enteredTransitionBetween(record.clock, endClock))
                                     return instrument.setFadeVolume(levelOf(timeline.mFadeOut, instrument),
                                                                     record.clock);
                                 if (instrument.startsBetween(record.clock, endClock))
                                     return instrument.setFadeVolume(levelOf(timeline.mFadeIn, instrument));
                                 return ZIRK_OK;
                             });
}
