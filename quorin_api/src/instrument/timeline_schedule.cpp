// Scheduling. Each update pass continues where the previous pass has ended, and schedules everything up to the horizon,
// a clock in the near future: first the instruments up to the next jump or halt, then those after the jump, and so on.
#include "instrument/timeline_pass.h"
#include "instrument/triggers.h"
#include "playback/parameter.h"
#include "runtime/firstfailure.h"

#include <cmath>

// The longest part of the timeline that one pass schedules. The next pass schedules the rest.
constexpr Ticks kLongestPass = 2 * kTicksPerSecond;

ZIRK_RESULT TimelineInstance::performScheduling(Arrival arrival, ClockTime horizon)
{
    if (latestRecord().kind == CursorRecord::Sustain)
        return ZIRK_OK;
    setArrival(arrival);
    const CursorRecord latest = latestRecord();
    // Whether the timeline has just arrived at this position by a start, a seek or the end of a halt.
    const bool hasJustArrived = arrival == Arrival::Start || arrival == Arrival::Seek || arrival == Arrival::HaltEnd;
    Pass pass = {.anchor = latest, .position = latest.position, .jumpsOfAllTimelines = mCore.mTimelineJumps};
    Ticks end = latest.positionAt(horizon, mCore.mRate);
    if (hasJustArrived) // instruments at the start position begin whatever the horizon is
        end = std::max(end, addTicks(pass.position, 1));
    else if (mTransitionPlan.region)
        pass.position = addTicks(pass.position, mTransitionPlan.scheduledUpTo);
    else
        pass.position = mLastSchedulePoint;
    if (end <= pass.position)
        return ZIRK_OK;
    pass.ticksLeft = std::min(end - pass.position, kLongestPass);
    if (latest.kind == CursorRecord::ResumeAfterWait) // the previous pass has jumped here, but started no instruments
        mArrival = Arrival::Jump;

    FirstFailure failure;
    const bool wasScheduling = std::exchange(mIsScheduling, true);
    while (pass.ticksLeft > 0)
    {
        const Ticks ticksBefore = pass.ticksLeft;
        const ZIRK_RESULT result = mTransitionPlan.region ? scheduleTransition(pass) : scheduleToNextJump(pass);
        failure.note(result);
        // A failed instrument doesn't end the pass. But if the failed call has scheduled no part of the timeline, the
        // timeline itself has failed, and another try would fail, too.
        if (result != ZIRK_OK && pass.ticksLeft == ticksBefore)
            break;
    }
    mIsScheduling = wasScheduling;
    return failure;
}

// Schedules up to the next jump or halt, or to the horizon.
ZIRK_RESULT TimelineInstance::scheduleToNextJump(Pass &pass)
{
    TickWindow window = pass.window();
    // A region that only fires where it begins may begin exactly at the end of the window. The window gets one tick
    // longer, so that other regions that begin there are considered together with that region.
    if (hasMomentaryRegionAt(window.end))
        window.end = addTicks(window.end, 1);
    // After a halt or a lead-out, a region at the very start of the window may still fire.
    const JumpOrHalt next = findNextJumpOrHalt(window, mArrival == Arrival::HaltEnd || mArrival == Arrival::LeadOut);
    const Ticks end = std::min(window.end, next.position);
    scheduleMarkerCallbacks({pass.position, end}, pass.anchor);
    // The timeline also passes a sustain point that lies exactly at the jump.
    updateKeyOffCounter({pass.position, next.isFound() ? addTicks(end, 1) : end});

    const bool isInstant = next.region && end == pass.position; // no time passes before the jump
    ZIRK_RESULT result = ZIRK_OK;
    if (!isInstant)
    {
        result = scheduleAllInstruments(pass.anchor, {pass.position, end}, !hasArrivedWithoutJump(), kMainSlot);
        mLastSchedulePoint = end;
        pass.ticksLeft -= next.region ? std::min(end - pass.position, pass.ticksLeft) : pass.ticksLeft;
        pass.position = end;
    }
    if (!next.region)
    {
        setArrival(Arrival::Continuous);
        return next.sustain ? haltAt(*next.sustain, pass.anchor) : result;
    }
    pass.countJump(isInstant && next.region->mTimeline.mLength == 0);
    const ZIRK_RESULT jumpResult = scheduleJump(pass, next);
    return jumpResult != ZIRK_OK ? jumpResult : result;
}

ZIRK_RESULT TimelineInstance::scheduleJump(Pass &pass, const JumpOrHalt &jump)
{
    pass.anchor = pass.anchor.movedTo(jump.position, mCore.mRate);
    setArrival(Arrival::Jump);
    const TransitionRegion &region = *jump.region;
    const NamedMarker *marker = mModel.findMarker(region.mDestination);
    if (!marker)
        pass.ticksLeft = 0;
    ZIRK_ASSERT(marker, ZIRK_ERR_INTERNAL_FAULT);
    const Ticks destination = destinationOf(region, jump.position);
    if (region.mTimeline.mLength > 0 && !pass.hasTooManyJumps())
        return beginTransition(pass, jump, destination);

    ZIRK_TRY(stopForJump(pass.anchor, destination, kMainSlot));
    pass.anchor = pass.anchor.jumpedTo(destination);
    mLastSchedulePoint = pass.position = destination;
    mTempoMarkerIndex = -1;
    if (pass.hasTooManyJumps())
        return waitForNextPass(pass, marker->name.text());
    return addSeekRecord(pass.anchor);
}

ZIRK_RESULT TimelineInstance::waitForNextPass(Pass &pass, const char *destinationName)
{
    if (pass.instantJumps >= Pass::kMaxInstantJumps)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "TimelineInstance", "performScheduling",
                 "%d instantaneous transitions encountered; bailing out to avoid scheduler hang (last transition was "
                 "to '%s')\n",
                 pass.instantJumps, destinationName);
    else
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "TimelineInstance", "performScheduling",
                 "%d non-instantaneous transitions encountered in a single update; bailing out to avoid scheduler "
                 "overload (last transition was to '%s')\n",
                 pass.jumps, destinationName);
    const TimelineAnchor waiting = pass.anchor;
    const TimelineAnchor resumed =
        waiting.movedTo(addTicks(waiting.position, pass.ticksLeft), mCore.mRate).jumpedTo(waiting.position);
    pass.ticksLeft = 0;
    ZIRK_TRY(addRecord({waiting, CursorRecord::WaitForNextPass}));
    ZIRK_TRY(addSection(resumed));
    return addRecord({resumed, CursorRecord::ResumeAfterWait});
}

// --- The next jump or halt.

TimelineInstance::JumpOrHalt TimelineInstance::findNextJumpOrHalt(const TickWindow &window, bool includesStart)
{
    JumpOrHalt next = findNextJump(window, {.includesStart = includesStart});
    if (next.isFound() && !mRegionsWithFailedRoll.isEmpty())
    {
        // A region whose roll has failed isn't tried again while the cursor stays in the region. A jump between two
        // positions in the region doesn't count as leaving the region.
        const Ticks destination = destinationOf(*next.region, next.position);
        for (const TransitionRegion &region : mModel.mTransitionRegions)
        {
            const auto isInside = [&](Ticks position) { return region.mStart <= position && position <= region.mEnd; };
            if (auto failed = mRegionsWithFailedRoll.find(region.mID);
                failed.isValid() && !(isInside(next.position) && isInside(destination)))
                failed.removeAndAdvance();
        }
    }
    // If a sustain point and a jump are at the same position, the timeline halts there first.
    const Ticks end = next.isFound() ? addTicks(next.position, 1) : window.end;
    if (const SustainPoint *point = nextSustainPoint({window.start, end}))
        return {point->position, point};
    return next;
}

Ticks TimelineInstance::positionAfterPlaying(Ticks ticksToPlay)
{
    constexpr int kMaxJumps = 100; // a limit, so that this search can't take too long
    Ticks position = 0, ticksToPlayAtLastJump = 0;
    const TransitionRegion *lastRegion = nullptr;
    for (int i = 0; i < kMaxJumps && ticksToPlay > 0; ++i)
    {
        const JumpOrHalt next = findNextJumpOrHalt({position, addTicks(position, ticksToPlay)}, false);
        if (next.sustain)
            return next.position;
        if (!next.region)
            break;
        const TransitionTimeline &transition = next.region->mTimeline;
        ticksToPlay -= std::min(ticksToPlay, next.position - position + transition.mLength);
        position = addTicks(destinationOf(*next.region, next.position), transition.mLeadOut);
        // If the same region fires twice in a row, this is a loop. All repetitions of a loop take the same time, so
        // they are skipped in one step.
        if (std::exchange(lastRegion, next.region) == next.region && ticksToPlayAtLastJump > ticksToPlay)
            ticksToPlay %= ticksToPlayAtLastJump - ticksToPlay;
        ticksToPlayAtLastJump = ticksToPlay;
    }
    return addTicks(position, ticksToPlay);
}

bool TimelineInstance::hasMomentaryRegionAt(Ticks position) const
{
    const auto isThere = [&](const TransitionRegion &region) {
        return region.mStart == position && (region.mEnd == position || region.mFlags & TransitionRegion::MarkerExtent);
    };
    return std::any_of(mModel.mTransitionRegions.begin(), mModel.mTransitionRegions.end(), isThere);
}

bool TimelineInstance::mayFire(const TransitionRegion &region, Ticks position) const
{
    return region.mDestination != ZIRK_GUID{} &&
           region.mConditions.evaluateParameters(ParametersAhead(mEvent, {.position = position}));
}

// A region with the flag MarkerExtent doesn't fire inside its destination marker, so there may be a part before and a
// part after the marker.
int TimelineInstance::findFiringWindows(const TransitionRegion &region, const TickWindow &window, bool includesStart,
                                        TickWindow (&firingWindows)[2]) const
{
    if (region.mFlags & TransitionRegion::MarkerExtent)
    {
        const NamedMarker *marker = mModel.findMarker(region.mDestination);
        const Ticks start = std::max<Ticks>(region.mStart, window.start);
        if (!marker || start >= window.end)
            return 0;
        const Ticks markerStart = marker->position, markerEnd = addTicks(markerStart, marker->length);
        int windowCount = 0;
        // A region that begins together with the marker fires when the timeline arrives there.
        if (window.start < markerStart && start <= markerStart)
            firingWindows[windowCount++] = {start, std::min(markerStart, window.end)};
        if (markerEnd < window.end)
            firingWindows[windowCount++] = {std::max(start, markerEnd), window.end};
        return windowCount;
    }
    firingWindows[0] = window;
    if (region.mStart != region.mEnd)
        return region.mStart < window.end && window.start < region.mEnd;
    // A region without a length may fire if it lies in the window, or exactly at the window's end. If the region lies
    // at the window's start, it was already tried at the end of the previous window. It is tried again only if the
    // caller or the region's flag asks for that.
    if (region.mStart == window.start)
        return includesStart || region.mFlags & TransitionRegion::AtSegmentStart;
    return window.start < region.mStart && region.mStart <= window.end;
}

TimelineInstance::JumpOrHalt TimelineInstance::findNextJump(const TickWindow &window, const JumpSearch &search)
{
    JumpOrHalt next;
    for (const TransitionRegion &region : mModel.mTransitionRegions)
    {
        bool hasFailedBefore = false;
        if (auto failed = mRegionsWithFailedRoll.find(region.mID); search.remembersFailedRegions && failed.isValid())
        {
            hasFailedBefore = true;
            failed.removeAndAdvance();
        }
        if (search.inTransition && !(region.mFlags & TransitionRegion::InTransition))
            continue;
        TickWindow firingWindows[2];
        const int windowCount = findFiringWindows(region, window, search.includesStart, firingWindows);

        Ticks position = 0;
        Roll roll = Roll::NotInThisWindow;
        for (int i = 0; i < windowCount && roll == Roll::NotInThisWindow; ++i)
            roll = rollProbability(region, firingWindows[i], hasFailedBefore, &position);
        if (roll == Roll::Failed && search.remembersFailedRegions)
            mRegionsWithFailedRoll.insert(region.mID, true);
        if (roll != Roll::Fires)
            continue;
        // At the first position of a lead-in or lead-out, no region fires. If a part of the lead-in or lead-out is
        // already scheduled, the window begins later. At the start of such a window, a region fires only if the region
        // begins there or fires on a musical grid. All other regions were already tried in the previous window.
        const bool mayFireAtStart =
            region.mQuantization || (region.mStart == window.start && region.mStart != region.mEnd);
        if (search.inTransition && position <= window.start && !(search.isPartlyScheduled && mayFireAtStart))
            continue;
        if (position < next.position)
            next = {position, nullptr, &region};
        else if (next.region && position == next.position && !next.sourceJump &&
                 region.mFlags & TransitionRegion::InTransition && next.region->mTimeline.mLeadIn > 0)
            next.sourceJump = &region; // during the lead-in, the source continues at this region's destination
    }
    return next;
}

TimelineInstance::Roll TimelineInstance::rollProbability(const TransitionRegion &region, const TickWindow &window,
                                                         bool hasFailedBefore, Ticks *position)
{
    const float probability = region.mProbability;
    const auto succeeds = [&] { return probability >= 100 || mCore.random(0, 100) < probability; };
    if (!(probability > 0))
        return Roll::NotInThisWindow;
    const bool firesOutsideMarker = region.mFlags & TransitionRegion::MarkerExtent;
    *position = std::max<Ticks>(region.mStart, window.start);
    if (!region.mQuantization)
    {
        if (!mayFire(region, *position))
            return Roll::NotInThisWindow;
        if (!hasFailedBefore && succeeds())
            return Roll::Fires;
        return region.mStart == region.mEnd && !firesOutsideMarker ? Roll::NotInThisWindow : Roll::Failed;
    }

    // At each point of the grid, a new random roll decides whether the region fires.
    const Ticks searchEnd = firesOutsideMarker ? window.end : std::min<Ticks>(window.end, region.mEnd);
    for (uint64_t searchStart = *position; searchStart < searchEnd;)
    {
        uint64_t gridPoint = searchStart;
        if (mModel.quantize(searchStart, region.mQuantization, &gridPoint) != ZIRK_OK || gridPoint < searchStart ||
            gridPoint >= searchEnd)
            break;
        *position = Ticks(gridPoint);
        if (mayFire(region, *position) && succeeds())
            return Roll::Fires;
        searchStart = gridPoint + 1;
        mCore.countPassWork(1);
        if (mCore.mPassWork >= PlaybackCore::kMaxPassWork) // the searches on a tiny grid would take too long
            break;
    }
    return Roll::NotInThisWindow;
}

const NamedMarker *TimelineInstance::findMarkerContaining(Ticks position) const
{
    for (const NamedMarker &marker : mModel.mMarkers)
        if (marker.position <= position && position < addTicks(marker.position, marker.length))
            return &marker;
    return nullptr;
}

Ticks TimelineInstance::destinationOf(const TransitionRegion &region, Ticks jumpPosition) const
{
    const NamedMarker *marker = mModel.findMarker(region.mDestination);
    if (!marker)
        return jumpPosition;
    return addTicks(marker->position,
                    region.relativeOffset() ? calculateDestinationOffset(region, *marker, jumpPosition) : 0);
}

// A relative jump keeps its distance: the cursor arrives as far after the destination marker as it was after the start
// of the region. The distance is measured in bars if there is a tempo, else in ticks. If the destination marker has a
// length, the flag ReverseOffset measures the distance back from the marker's end.
Ticks TimelineInstance::calculateDestinationOffset(const TransitionRegion &region, const NamedMarker &destination,
                                                   Ticks jumpPosition) const
{
    Ticks sourceStart = region.mStart;
    if (region.mFlags & TransitionRegion::MarkerExtent)
    {
        const NamedMarker *startMarker = findMarkerContaining(jumpPosition);
        if (!startMarker)
            return 0;
        sourceStart = startMarker->position;
    }
    const bool isReversed = region.mFlags & TransitionRegion::ReverseOffset;
    const Ticks distance = jumpPosition > sourceStart ? jumpPosition - sourceStart : 0;
    const Ticks destinationLength = destination.length;
    if (mModel.mTempoMarkers.isEmpty())
    {
        if (destinationLength == 0)
            return distance;
        if (const Ticks remainder = distance % destinationLength)
            return isReversed ? destinationLength - remainder : remainder;
        // The cursor arrives exactly at one end of the destination marker's span: at the first or at the last tick.
        return isReversed == (distance == 0) ? destinationLength - 1 : 0;
    }

    // The positions before the jump and at the destination are rounded to whole ticks. So a jump that should arrive on
    // a beat, or at an end of the destination marker's span, may miss it by 1 or 2 ticks. Such a jump is moved there.
    constexpr Ticks kRoundingTicks = 2;
    double bars = 0, barsInDestination = 0;
    uint32_t destinationOffset = 0;
    if (mModel.timeToBars(sourceStart, distance, &bars) != ZIRK_OK)
        return 0;
    if (destinationLength != 0 &&
        mModel.timeToBars(destination.position, destinationLength, &barsInDestination) == ZIRK_OK &&
        barsInDestination > 0)
    {
        const double roundingBars = barsInDestination * double(kRoundingTicks) / double(destinationLength);
        const double wholeRepeats = std::trunc((bars + roundingBars) / barsInDestination);
        const double remainder = bars - wholeRepeats * barsInDestination;
        bars = remainder < roundingBars && wholeRepeats > 0 ? barsInDestination : remainder;
        if (isReversed)
            bars = barsInDestination - bars;
    }
    if (mModel.barsToTime(destination.position, &destinationOffset, bars) != ZIRK_OK)
        return 0;
    const Ticks destinationPosition = Ticks(destination.position) + destinationOffset;
    uint64_t beat;
    if (destinationOffset > kRoundingTicks &&
        mModel.quantize(destinationPosition - kRoundingTicks, {Quantization::Unit::Eighth, 1}, &beat) == ZIRK_OK &&
        beat <= destinationPosition + kRoundingTicks)
        destinationOffset = uint32_t(beat - destination.position);
    return destinationLength != 0 ? std::min<Ticks>(destinationOffset, destinationLength - 1) : destinationOffset;
}

// --- Instruments.

// Returns the clock at which the instrument of a clip must stop, if its stop lies at the position `end`. If the clip
// begins in the last tick before `end`, start and stop can fall on the same sample. The instrument must begin
// nevertheless, so it stops one sample later.
static ClockTime clockOfEnd(const TriggerRecord &clip, Ticks end, const TimelineAnchor &anchor, MixerRate rate)
{
    const ClockTime clock = anchor.clockAt(end, rate);
    return clock + (clip.start < end && anchor.clockAt(clip.start, rate) == clock);
}

ZIRK_RESULT TimelineInstance::scheduleClip(const TriggerRecord &clip, const TimelineAnchor &anchor,
                                           const TickWindow &window, bool entersMidClip, TimelineSlot slot)
{
    FirstFailure failure;
    const Ticks clipEnd = clip.end();
    const bool beginsInWindow = window.contains(clip.start);
    // A relative jump may lead to the last tick of a loop. A triggered instrument isn't started for this one tick,
    // because the loop's jump back starts the instrument again.
    const Ticks ignoredTicks = clip.isTimeLocked ? 0 : 1;
    if (beginsInWindow || (entersMidClip && clip.start <= window.start && window.start + ignoredTicks < clipEnd))
    {
        Scheduler scheduler(mCore, mEvent);
        scheduler.mStartPosition = beginsInWindow ? clip.start : window.start;
        scheduler.mEndPosition = clipEnd;
        scheduler.mAnchor = anchor;
        scheduler.mWindow = window;
        failure.note(mTriggers.enterClip(clip, scheduler, slot));
    }
    if (window.contains(clipEnd))
        failure.note(mTriggers.leaveClip(clip, clockOfEnd(clip, clipEnd, anchor, mCore.mRate), slot));
    return failure;
}

ZIRK_RESULT TimelineInstance::scheduleInstruments(const TimelineAnchor &anchor, const TickWindow &window,
                                                  const DynamicArray<TriggerRecord> &clips, bool entersMidClip,
                                                  TimelineSlot slot)
{
    FirstFailure failure;
    for (const TriggerRecord &clip : clips)
        failure.note(scheduleClip(clip, anchor, window, entersMidClip, slot));
    return failure;
}

ZIRK_RESULT TimelineInstance::scheduleAllInstruments(const TimelineAnchor &anchor, const TickWindow &window,
                                                     bool entersMidClip, TimelineSlot slot)
{
    const ZIRK_RESULT lockedResult = scheduleInstruments(anchor, window, mModel.timeLocked(), entersMidClip, slot);
    const ZIRK_RESULT triggeredResult = scheduleInstruments(anchor, window, mModel.triggered(), entersMidClip, slot);
    // An instrument that starts here may continue the sound of another instrument that ends here.
    DynamicArray<Splice> splices;
    for (const TriggerRecord &clip : mModel.timeLocked())
        if (window.contains(clip.start) && clip.start > 0)
            ZIRK_TRY(addSplice(clip.instrument, anchor.clockAt(clip.start, mCore.mRate), 0, splices));
    ZIRK_TRY(crossfadeSplices(splices));
    return lockedResult != ZIRK_OK ? lockedResult : triggeredResult;
}

// Returns the ID of the sound or nested event that an instrument plays, or else the instrument's own ID. Two
// instruments can have the same content.
static ZIRK_GUID contentOf(const InstrumentModel &model)
{
    if (const auto *waveform = modelAs<const WaveformInstrumentModel>(&model))
        return waveform->mWaveform;
    if (const auto *event = modelAs<const EventInstrumentModel>(&model))
        return event->mEvent;
    return model.mID;
}

ZIRK_RESULT TimelineInstance::addSplice(const Ref<InstrumentModel> &nextInstrument, ClockTime clock, Ticks offset,
                                        DynamicArray<Splice> &splices)
{
    const InstrumentModel *model = mCore.mLookup->find(nextInstrument);
    return model ? splices.pushBack({contentOf(*model), clock, addTicks(offset, model->mStartOffset), model}) : ZIRK_OK;
}

ZIRK_RESULT TimelineInstance::crossfadeSplices(DynamicArray<Splice> &splices)
{
    if (splices.isEmpty())
        return ZIRK_OK;
    const auto isContentBefore = [](const Splice &a, const Splice &b) { return isBefore(a.content, b.content); };
    const auto isEarlier = [&](const Splice &a, const Splice &b)
    {
        return a.content == b.content ? std::pair(a.clock, a.offset) < std::pair(b.clock, b.offset)
                                      : isContentBefore(a, b);
    };
    std::sort(splices.begin(), splices.end(), isEarlier);
    ZIRK_TRY(splices.resize(int(std::unique(splices.begin(), splices.end()) - splices.begin())));
    // If the transition fades the next instrument in, the two instruments may have different levels.
    // `crossfadeIntoSuccessor` is told so by a null pointer.
    const bool isFadedByTransition = mTransitionPlan.region && !mTransitionPlan.region->mTimeline.mFadeIn.isEmpty();
    for (InstrumentInstance *instance : mTriggers.timeLocked().instances())
    {
        const ClockTime stopClock = instance->getStopTime();
        if (!stopClock)
            continue;
        const Splice sameContent = {contentOf(instance->instrumentModel()), 0, 0, nullptr};
        const auto [firstMatch, lastMatch] =
            std::equal_range(splices.begin(), splices.end(), sameContent, isContentBefore);
        const auto startsAtStop = [&](const Splice &splice)
        { return instance->trackClock().fromOuter(splice.clock) == stopClock; };
        if (const Splice *splice = std::find_if(firstMatch, lastMatch, startsAtStop); splice != lastMatch)
            ZIRK_TRY(instance->crossfadeIntoSuccessor(isFadedByTransition ? nullptr : splice->nextInstrument,
                                                      splice->offset));
    }
    return ZIRK_OK;
}

ZIRK_RESULT TimelineInstance::crossfadeInto(Ticks destination, ClockTime clock)
{
    DynamicArray<Splice> splices;
    for (const TriggerRecord &clip : mModel.timeLocked())
        if (clip.start <= destination && destination < clip.end())
            ZIRK_TRY(addSplice(clip.instrument, clock, destination - clip.start, splices));
    return crossfadeSplices(splices);
}

ZIRK_RESULT TimelineInstance::stopInstruments(const DynamicArray<TriggerRecord> &clips, ClockTime clock,
                                              TimelineSlot slot)
{
    FirstFailure failure;
    for (const TriggerRecord &clip : clips)
        failure.note(mTriggers.leaveClip(clip, clock, slot));
    return failure;
}

// Returns whether the instrument plays until something stops it, whatever the values of the parameters are. A playlist
// does so if all its entries do, and a nested event if its timeline loops or halts, or if it starts such an instrument.
// `instrument` is null if it isn't loaded. `searchesLeft` limits the search, because playlists and events may contain
// themselves.
static bool isEndless(const ModelRegistry &models, const InstrumentModel *instrument, int &searchesLeft)
{
    if (!instrument || searchesLeft-- <= 0)
        return false;
    if (instrument->isEndless())
        return true;
    if (const auto *playlist = modelAs<const PlaylistInstrumentModel>(instrument))
        return !playlist->mEntries.isEmpty() &&
               std::all_of(playlist->mEntries.begin(), playlist->mEntries.end(),
                           [&](const PlaylistEntry &entry)
                           { return isEndless(models, models.find(entry.instrument), searchesLeft); });
    const auto *nested = modelAs<const EventInstrumentModel>(instrument);
    const EventModel *event = nested ? models.find(nested->mEvent) : nullptr;
    if (!event)
        return false;
    const auto startsEndless = [&](const Ref<InstrumentModel> &id)
    {
        const InstrumentModel *inner = models.find(id);
        return inner && inner->mConditions.isEmpty() && isEndless(models, inner, searchesLeft);
    };
    const TimelineModel *timeline = models.find(event->mTimeline);
    return event->mFlags & EventModel::DoesNotEnd || (timeline && timeline->isEndless()) ||
           std::any_of(event->mInstruments.begin(), event->mInstruments.end(), startsEndless);
}

// Triggered instruments whose clip contains both the jump and its destination continue to play. If a clip ends at the
// jump, as in a loop of the same length, only an endless instrument continues. All others start again, and so does a
// nested event that has left its loop and ended. A loop continues even if it is silent: its probability decides only
// once, and if its conditions are met just before the jump, it begins only once.
ZIRK_RESULT TimelineInstance::stopForJump(const TimelineAnchor &jumpAnchor, Ticks destination, TimelineSlot slot)
{
    FirstFailure failure;
    const auto stop = [&](const TriggerRecord &clip)
    {
        const ClockTime clock = clockOfEnd(clip, jumpAnchor.position, jumpAnchor, mCore.mRate);
        failure.note(mTriggers.leaveClip(clip, clock, slot));
    };
    for (const TriggerRecord &clip : mModel.timeLocked())
        stop(clip);
    failure.note(crossfadeInto(destination, jumpAnchor.clock));
    const auto continuesIntoNextRound = [&](const TriggerRecord &clip)
    {
        const InstrumentModel *instrument = mCore.mLookup->find(clip.instrument);
        int searchesLeft = 256;
        return isEndless(*mCore.mLookup, instrument, searchesLeft) &&
               (instrument->isEndless() || !mTriggers.hasEnded(clip, slot));
    };
    for (const TriggerRecord &clip : mModel.triggered())
        if (destination < clip.start || destination >= clip.end() ||
            (clip.end() <= jumpAnchor.position && !continuesIntoNextRound(clip)))
            stop(clip);
    return failure;
}
