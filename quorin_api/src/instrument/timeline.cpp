// The cursor of a timeline (its playhead), and getters of the timeline.
#include "instrument/timeline.h"
#include "instrument/triggers.h"
#include "model/event.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "runtime/firstfailure.h"

TimelineInstance::TimelineInstance(PlaybackCore &core, EventContext &event, Triggers &triggers,
                                   const TimelineModel &model)
    : mCore(core), mEvent(event), mTriggers(triggers), mModel(model)
{
    refreshLength();
}

TimelineInstance::~TimelineInstance()
{
    while (ControllerInstance *controller = mControllers.first())
        PoolDelete()(controller);
}

void TimelineInstance::refreshLength()
{
    const uint32_t length = mModel.getLength();
    mLength = length == UINT32_MAX ? kMaxTicks : length;
}

ZIRK_RESULT TimelineInstance::addController(const Ref<ControllerModel> &id)
{
    Owned<ControllerInstance> controller;
    ZIRK_TRY(mEvent.instanceFactory().createControllerInstance(id, &controller));
    if (controller)
        ZIRK_TRY(mControllers.pushBack(controller.release()));
    return ZIRK_OK;
}

// --- Start and update.

ZIRK_RESULT TimelineInstance::startControllers()
{
    for (ControllerInstance *controller : mControllers)
    {
        ZIRK_TRY(controller->resetTransition());
        ZIRK_TRY(controller->setActive(true));
    }
    return refreshControllers();
}

ZIRK_RESULT TimelineInstance::start(ClockTime clock)
{
    mLastUpdateClock = clock;
    mRecords.removeAll();
    mMarkerRecords.removeAll();
    mSections.removeAll();
    mTransitionPlan = {};
    mCurrentRecord = {{clock, mCursor, mStartFraction}}; // a nested event may start between two samples
    // Call this before scheduleDelay(), which depends on the pitch: curves may change the pitch.
    ZIRK_TRY(startControllers());
    // Only a root event starts after a schedule delay. A nested event starts exactly where its instrument starts.
    if (!mEvent.parentEvent())
        mCurrentRecord.clock += scheduleDelay();
    ZIRK_TRY(addSection(mCurrentRecord));
    setArrival(Arrival::Start);
    return ZIRK_OK;
}

ZIRK_RESULT TimelineInstance::update(ClockTime clock, ClockTime horizon)
{
    if (!mEvent.isTimelineActive())
        return ZIRK_OK;
    FirstFailure failure;
    failure.note(repeatSeekIfEarlier(clock, horizon));
    if (latestRecord().kind == CursorRecord::Sustain)
    {
        const Ticks position = latestRecord().position;
        const auto isHere = [&](const SustainPoint &point) { return point.position == position; };
        const auto point = std::find_if(mModel.mSustainPoints.begin(), mModel.mSustainPoints.end(), isHere);
        ZIRK_ASSERT_TEXT(point != mModel.mSustainPoints.end(), "it.isValid()", ZIRK_ERR_INTERNAL_FAULT);
        if (!areConditionsMet(*point)) // the timeline halts only while these conditions are met
            failure.note(cancelSustain(horizon));
    }
    else
        failure.note(performScheduling(mArrival, horizon));

    failure.note(updateCursorPositions(clock));
    mLastUpdateClock = clock;
    failure.note(refreshControllers());
    failure.note(refreshAllFades());
    return failure;
}

// The delay of a seek is a fixed real time. If the event's clock runs more slowly than before, or stands still, fewer
// clocks pass during this time.
ZIRK_RESULT TimelineInstance::repeatSeekIfEarlier(ClockTime clock, ClockTime horizon)
{
    const ClockTime earliest = mEvent.isClockStoppedInPass() ? clock : clock + scheduleDelay(Change::Seek);
    return mPendingSeek.clock && mOldPositionHeardUntil > earliest ? seekTo(mPendingSeek.position, horizon) : ZIRK_OK;
}

void TimelineInstance::setArrival(Arrival arrival)
{
    mArrival = arrival;
    if (arrival != Arrival::HaltEnd) // only after a halt do playlists continue where they were
        mPlaylistsAtHalt.removeAll();
}

void TimelineInstance::reset()
{
    for (ControllerInstance *controller : mControllers)
        controller->clearInput();
    mCursor = mPositionInTransition = 0;
    mTempoMarkerIndex = -1;
    mUnusedKeyOffs = 0;
    mTransitionPlan = {};
    mRecords.removeAll();
    mMarkerRecords.removeAll();
    mSections.removeAll();
    mCurrentRecord = {};
    mPendingSeek = {};
    mEventCutClock = kNeverCut;
    mRegionsWithFailedRoll.removeAll();
    mPlaylistsAtHalt.removeAll();
    publishPosition();
}

// --- The cursor.

ZIRK_RESULT TimelineInstance::addRecord(const CursorRecord &record)
{
    ZIRK_ASSERT_TEXT(record.clock >= latestRecord().clock, "clockGreaterEqual(time, latestRecord.time())",
                     ZIRK_ERR_INTERNAL_FAULT);
    return mRecords.pushBack(record);
}

ZIRK_RESULT TimelineInstance::addSeekRecord(const TimelineAnchor &anchor)
{
    ZIRK_TRY(addSection(anchor));
    if (!mRecords.isEmpty() && mRecords.last().clock == anchor.clock)
    {
        mRecords.last() = {anchor};
        return ZIRK_OK;
    }
    return addRecord({anchor});
}

ZIRK_RESULT TimelineInstance::addSection(const TimelineAnchor &anchor)
{
    while (!mSections.isEmpty() && mSections.last().clock >= anchor.clock)
        mSections.removeAt(mSections.count() - 1);
    return mSections.pushBack(anchor);
}

int TimelineInstance::sectionAt(ClockTime clock) const
{
    int section = 0;
    while (section + 1 < mSections.count() && mSections[section + 1].clock <= clock)
        ++section;
    return section;
}

void TimelineInstance::clearRecordsAfter(ClockTime clock)
{
    while (mSections.count() > 1 && mSections.last().clock > clock)
        mSections.removeAt(mSections.count() - 1);
    while (!mRecords.isEmpty() && mRecords.last().clock > clock)
        mRecords.removeAt(mRecords.count() - 1);
    while (!mMarkerRecords.isEmpty() && mMarkerRecords.last().clock >= clock)
        mMarkerRecords.removeAt(mMarkerRecords.count() - 1);
}

Ticks TimelineInstance::cursorAt(const CursorRecord &record, ClockTime clock, Ticks *transitionPosition) const
{
    *transitionPosition = 0;
    if (record.isMoving())
        return record.positionAt(clock, mCore.mRate);
    if (record.kind != CursorRecord::Transition || !record.region)
        return record.position;

    // The transition's own timeline plays from position 0. The cursor stays at the source until the lead-out begins.
    *transitionPosition = record.jumpedTo(0).positionAt(clock, mCore.mRate);
    if (*transitionPosition < record.region->mTimeline.leadOutStart())
        return record.position;
    return mSections[sectionAt(clock)].positionAt(clock, mCore.mRate);
}

ZIRK_RESULT TimelineInstance::updateCursorPositions(ClockTime clock)
{
    FirstFailure failure;
    while (!mRecords.isEmpty() && mRecords.first().clock <= clock)
    {
        const CursorRecord next = mRecords.first();
        if (mCurrentRecord.kind == CursorRecord::Transition)
            failure.note(endTransitionFades(mCurrentRecord, next.clock));
        mCurrentRecord = next;
        mRecords.removeAt(0);
    }
    while (sectionAt(clock) > 0)
        mSections.removeAt(0);
    if (mPendingSeek.clock <= clock)
        mPendingSeek = {};
    mCursor = cursorAt(mCurrentRecord, clock, &mPositionInTransition);
    publishPosition();
    // In the callback, the host may ask for the position, seek or stop the event. So the cursor was moved first, and
    // each record is removed before its callback.
    const ClockTime end = playedUpTo();
    while (!mMarkerRecords.isEmpty() && mMarkerRecords.first().clock < end)
    {
        const MarkerRecord marker = mMarkerRecords.first();
        mMarkerRecords.removeAt(0);
        failure.note(reportMarkerToHost(marker));
    }
    return failure;
}

// Returns the point for which curves are evaluated. During a transition, the values of curves move from those at the
// source to those at the destination. So the point has both positions until the transition ends, even if the cursor
// already moves in the destination.
static TimelinePoint pointFor(const CursorRecord &record, Ticks cursor, Ticks transitionCursor)
{
    if (record.kind != CursorRecord::Transition || !record.region)
        return {.position = cursor};
    const Ticks destination = addTicks(record.destination, record.region->mTimeline.mLeadOut);
    return {record.region, transitionCursor, destination, record.position};
}

// If `clock` lies ahead, jumps that are already scheduled are considered.
TimelinePoint TimelineInstance::getContextAtTime(ClockTime clock) const
{
    const CursorRecord *record = &mCurrentRecord;
    for (const CursorRecord &planned : mRecords)
        if (planned.clock <= clock)
            record = &planned;
    Ticks transitionCursor;
    const Ticks cursor = cursorAt(*record, clock, &transitionCursor);
    return pointFor(*record, cursor, transitionCursor);
}

ZIRK_RESULT TimelineInstance::refreshControllers()
{
    if (mControllers.isEmpty())
        return ZIRK_OK;
    // A seek in a pause ends a transition immediately, although mCurrentRecord remains the transition's record until
    // the event's clock reaches the clock of the seek.
    const TimelinePoint point = mPendingSeek.clock && mEvent.isPaused()
                                    ? TimelinePoint{.position = mCursor}
                                    : pointFor(mCurrentRecord, mCursor, mPositionInTransition);
    for (ControllerInstance *controller : mControllers)
        ZIRK_TRY(controller->setTimelineInput(point));
    return ZIRK_OK;
}

// --- Queries.

bool TimelineInstance::isStopPending() const
{
    // If the host hasn't called update for a long time, the cursor can be ahead of the scheduling. Both must be past
    // the end.
    return mRecords.isEmpty() && !mTransitionPlan.region && std::min(mCursor, mLastSchedulePoint) > mLength;
}

float TimelineInstance::currentTempo() const
{
    float tempo = 120;
    for (const TempoMarker &marker : mModel.mTempoMarkers)
        if (marker.position <= mCursor)
            tempo = marker.tempo;
    return tempo;
}

Ticks TimelineInstance::lookahead() const
{
    const int32_t hostLookahead = mEvent.rootEvent().timeline().mLookaheadOverride;
    if (hostLookahead >= 0)
        return Ticks(hostLookahead);
    const uint32_t delayMode = mEvent.eventModel().scheduleDelayMode();
    if (delayMode <= EventModel::Streaming)
        return mCore.mLookahead;
    // An immediate start has no delay, so the cursor is already at the first position. A lookahead of 1 tick is needed
    // to schedule the instruments that begin exactly there.
    return delayMode == EventModel::OnTheSampleWithoutLookahead ? 0 : 1;
}

// Returns the event's clock plus 1, because an instrument that begins with the next sample counts as reached. If the
// clock stands still during this update pass, no next sample is played, so returns the clock itself.
ClockTime TimelineInstance::playedUpTo() const
{
    const bool standsStill = mEvent.isClockStoppedInPass() || mEvent.isWaitingToStart();
    return std::min(mEvent.clock() + (standsStill ? 0 : 1), mEventCutClock);
}

ClockTime TimelineInstance::scheduleDelay(Change change) const
{
    if (mEvent.parentEvent()) // the root event's delay, converted to this event's clock
        return ClockTime(double(mEvent.rootEvent().scheduleDelay(change)) * mEvent.clockInRootEvent().speed);
    const uint32_t delayMode = mEvent.eventModel().scheduleDelayMode();
    // While the event's clock stands still, changes are immediate, unless a file must be loaded first.
    const bool mustLoad = delayMode == EventModel::Streaming && change != Change::Cut;
    if (change != Change::Start && !mustLoad && mEvent.isClockStoppedInPass())
        return 0;
    if (mScheduleDelayOverride >= 0 && change != Change::Cut) // the delay of a cut depends only on the mixer
        return ClockTime(mScheduleDelayOverride);
    const bool startsImmediately =
        delayMode == EventModel::Immediately || delayMode == EventModel::ImmediatelyWithoutLookahead;
    if (startsImmediately && change == Change::Start) // all other changes need a delay
        return 0;
    if (mustLoad)
        return mCore.mStreamingScheduleDelay;
    // The mixer wakes the update thread directly after a block. Without an update thread, an update pass may begin at
    // any time. One more block may then be mixed before the changes of that pass reach the mixer.
    const float blocks = mCore.mAsynchronous ? 1 : 2, speed = mEvent.masterTrack() ? mEvent.masterTrack()->speed() : 1;
    return ClockTime(std::max(blocks * speed * float(mCore.mDSPBufferLength), 0.0f));
}

// If a section ends before its next grid point, the timeline never reaches this point. In this case, the grid of the
// next section is used.
ClockTime TimelineInstance::quantizeTime(ClockTime clock, const Quantization &grid) const
{
    ClockTime gridPoint = clock;
    for (int i = sectionAt(clock); i < mSections.count(); ++i)
    {
        gridPoint = quantizeTime(clock, grid, mSections[i]);
        if (i + 1 == mSections.count() || gridPoint < mSections[i + 1].clock)
            break;
    }
    return gridPoint;
}

ClockTime TimelineInstance::quantizeTime(ClockTime clock, const Quantization &grid, const TimelineAnchor &section) const
{
    uint64_t gridPoint;
    if (mModel.quantize(section.positionAt(clock, mCore.mRate), grid, &gridPoint) != ZIRK_OK)
        return clock;
    return std::max(clock, section.clockAt(gridPoint, mCore.mRate));
}

Scheduler TimelineInstance::scheduler() const
{
    Scheduler scheduler(mCore, mEvent);
    scheduler.mStartPosition = mCursor;
    scheduler.mAnchor = latestRecord();
    return scheduler;
}

Scheduler TimelineInstance::schedulerForNow() const
{
    Scheduler scheduler(mCore, mEvent);
    scheduler.mStartPosition = mCursor;
    scheduler.mAnchor = {mLastUpdateClock, mCursor};
    scheduler.mStartsNow = true;
    return scheduler;
}
