#include "instrument/timeline.h"
#include "instrument/instrument.h"
#include "model/event.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "runtime/firstfailure.h"

TimelineInstance::TimelineInstance(PlaybackCore &core, Stage &stage, const TimelineModel &model)
    : mCore(core), mStage(stage), mModel(model)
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
    mLength = length == UINT32_MAX ? kLastTick : length;
}

ZIRK_RESULT TimelineInstance::addController(const Ref<ControllerModel> &id)
{
    Owned<ControllerInstance> controller;
    ZIRK_TRY(mStage.eventInstanceFactory().createControllerInstance(id, &controller));
    if (controller)
        ZIRK_TRY(mControllers.pushBack(controller.release()));
    return ZIRK_OK;
}

// --- Life.

ZIRK_RESULT TimelineInstance::start(ClockTime clock)
{
    for (ControllerInstance *controller : mControllers)
    {
        ZIRK_TRY(controller->resetTransition());
        ZIRK_TRY(controller->setActive(true));
    }
    mLastUpdateClock = clock;
    mRecords.removeAll();
    mMarkers.removeAll();
    mSections.removeAll();
    ZIRK_TRY(clearTransition(clock));
    mBase = {{clock, mCursor, mStartRest}};
    ZIRK_TRY(refreshControllers()); // they may move the pitch, by which the delay counts
    // A nested event starts where its instrument starts.
    if (!mStage.parentStage())
        mBase.clock += scheduleDelay();
    ZIRK_TRY(beginSection(mBase));
    mHasNewGrid = false; // nothing waits yet
    setState(State::Started);
    return ZIRK_OK;
}

ZIRK_RESULT TimelineInstance::update(ClockTime clock, ClockTime horizon)
{
    if (!mStage.isTimelineActive())
        return ZIRK_OK;
    FirstFailure first;
    first.note(hastenSeek(clock, horizon));
    if (latestRecord().kind == CursorRecord::Sustain)
    {
        const Ticks position = latestRecord().position;
        const auto isHere = [&](const SustainPoint &point) { return point.position == position; };
        const auto point = std::find_if(mModel.mSustainPoints.begin(), mModel.mSustainPoints.end(), isHere);
        ZIRK_ASSERT_TEXT(point != mModel.mSustainPoints.end(), "it.isValid()", ZIRK_ERR_INTERNAL_FAULT);
        if (!point->conditions.evaluateParameters(mStage))
            first.note(cancelSustain(horizon));
    }
    else
        first.note(performScheduling(mState, horizon));

    first.note(updateCursorPositions(clock));
    mLastUpdateClock = clock;
    first.note(refreshControllers());
    first.note(refreshAllFades());
    return first;
}

// Time runs more slowly than when it was planned, or stands still.
ZIRK_RESULT TimelineInstance::hastenSeek(ClockTime clock, ClockTime horizon)
{
    const ClockTime earliest = mStage.isStillInPass() ? clock : clock + scheduleDelay(Change::Seek);
    return mPendingSeek.clock && mSeekStop > earliest ? seekTo(mPendingSeek.position, horizon) : ZIRK_OK;
}

void TimelineInstance::setState(State state)
{
    mState = state;
    if (state != State::Released)
        mSustainedPlaylists.removeAll();
}

void TimelineInstance::reset()
{
    for (ControllerInstance *controller : mControllers)
        controller->clearInput();
    mCursor = mTransitionCursor = 0;
    mTempoMarker = -1;
    mKeyOffs = 0;
    mPlan = {};
    mRecords.removeAll();
    mMarkers.removeAll();
    mSections.removeAll();
    mBase = {};
    mPendingSeek = {};
    mCut = kNeverCut;
    mFailedRolls.removeAll();
    mSustainedPlaylists.removeAll();
    showPosition();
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
    ZIRK_TRY(beginSection(anchor));
    if (!mRecords.isEmpty() && mRecords.last().clock == anchor.clock)
    {
        mRecords.last() = {anchor};
        return ZIRK_OK;
    }
    return addRecord({anchor});
}

ZIRK_RESULT TimelineInstance::beginSection(const TimelineAnchor &anchor)
{
    while (!mSections.isEmpty() && mSections.last().clock >= anchor.clock)
        mSections.removeAt(mSections.count() - 1);
    mHasNewGrid = true;
    return mSections.pushBack(anchor);
}

// The last one that has begun by then.
int TimelineInstance::sectionAt(ClockTime clock) const
{
    int found = 0;
    while (found + 1 < mSections.count() && mSections[found + 1].clock <= clock)
        ++found;
    return found;
}

void TimelineInstance::clearRecordsAfter(ClockTime clock)
{
    while (mSections.count() > 1 && mSections.last().clock > clock)
        mSections.removeAt(mSections.count() - 1);
    while (!mRecords.isEmpty() && mRecords.last().clock > clock)
        mRecords.removeAt(mRecords.count() - 1);
    while (!mMarkers.isEmpty() && mMarkers.last().clock >= clock)
        mMarkers.removeAt(mMarkers.count() - 1);
}

Ticks TimelineInstance::cursorAt(const CursorRecord &record, ClockTime clock, Ticks *transitionPosition) const
{
    *transitionPosition = 0;
    if (record.isMoving())
        return record.positionAt(clock, mCore.mRate);
    if (record.kind != CursorRecord::Transition || !record.region)
        return record.position;

    // The source holds until the destination begins to play along.
    *transitionPosition = record.jumpedTo(0).positionAt(clock, mCore.mRate);
    if (*transitionPosition < record.region->mTimeline.leadOutStart())
        return record.position;
    return mSections[sectionAt(clock)].positionAt(clock, mCore.mRate);
}

ZIRK_RESULT TimelineInstance::updateCursorPositions(ClockTime clock)
{
    FirstFailure first;
    while (!mRecords.isEmpty() && mRecords.first().clock <= clock)
    {
        const CursorRecord next = mRecords.first();
        if (mBase.kind == CursorRecord::Transition)
            first.note(leaveTransition(mBase, next.clock));
        mBase = next;
        mRecords.removeAt(0);
    }
    while (sectionAt(clock) > 0)
        mSections.removeAt(0);
    if (mPendingSeek.clock <= clock)
        mPendingSeek = {};
    mCursor = cursorAt(mBase, clock, &mTransitionCursor);
    showPosition();
    // The host may ask where it is in the callback, and seek or stop: each record is gone before it hears of it.
    const ClockTime end = comeTo();
    while (!mMarkers.isEmpty() && mMarkers.first().clock < end)
    {
        const MarkerRecord marker = mMarkers.first();
        mMarkers.removeAt(0);
        first.note(fireMarker(marker));
    }
    return first;
}

// During a transition the source holds, and curves lead from there to the destination.
static TimelinePoint pointFor(const CursorRecord &record, Ticks cursor, Ticks transitionCursor)
{
    if (record.kind != CursorRecord::Transition || !record.region)
        return {.position = cursor};
    const Ticks destination = addTicks(record.destination, record.region->mTimeline.mLeadOut);
    return {record.region, transitionCursor, destination, record.position};
}

TimelinePoint TimelineInstance::getContextAtTime(ClockTime clock) const
{
    const CursorRecord *record = &mBase;
    for (const CursorRecord &each : mRecords)
        if (each.clock <= clock)
            record = &each;
    Ticks transitionCursor;
    const Ticks cursor = cursorAt(*record, clock, &transitionCursor);
    return pointFor(*record, cursor, transitionCursor);
}

ZIRK_RESULT TimelineInstance::refreshControllers()
{
    if (mControllers.isEmpty())
        return ZIRK_OK;
    const TimelinePoint point = mPendingSeek.clock && mStage.isPaused() ? TimelinePoint{.position = mCursor}
                                                                        : pointFor(mBase, mCursor, mTransitionCursor);
    for (ControllerInstance *controller : mControllers)
        ZIRK_TRY(controller->setTimelineInput(point));
    return ZIRK_OK;
}

// --- Questions.

bool TimelineInstance::isStopPending() const
{
    return mRecords.isEmpty() && !mPlan.region &&
           std::min(mCursor, mLastSchedulePoint) > mLength; // a hang may part them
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
    const int32_t chosen = mStage.rootStage().timeline().mLookaheadOverride;
    if (chosen >= 0)
        return Ticks(chosen);
    const uint32_t mode = mStage.eventModel().scheduleDelayMode();
    if (mode <= EventModel::Streaming)
        return mCore.mLookahead;
    return mode == EventModel::OnTheSampleWithoutLookahead ? 0 : 1;
}

// Where time stands still, what is to come with the next sample waits too.
ClockTime TimelineInstance::comeTo() const
{
    return std::min(mStage.clock() + !(mStage.isStillInPass() || mStage.isWaiting()), mCut);
}

ClockTime TimelineInstance::scheduleDelay(Change change) const
{
    const auto speedOf = [](Stage &stage) { return stage.masterTrack() ? stage.masterTrack()->speed() : 1; };
    if (Stage *parent = mStage.parentStage()) // the same moment, as this clock counts
    {
        const ClockTime delay = parent->scheduleDelay(change);
        const float above = delay ? speedOf(*parent) : 0;
        return above > 0 ? ClockTime(float(delay) * speedOf(mStage) / above) : 0;
    }
    const uint32_t mode = mStage.eventModel().scheduleDelayMode();
    const bool mustLoad =
        mode == EventModel::Streaming && change != Change::Cut; // which takes its time in a pause, too
    if (change != Change::Start && !mustLoad && mStage.isStillInPass())
        return 0;
    if (mScheduleDelayOverride >= 0 && change != Change::Cut) // the mixer is no further than ever
        return ClockTime(mScheduleDelayOverride);
    const bool isAtOnce = mode == EventModel::AtOnce || mode == EventModel::AtOnceWithoutLookahead;
    if (isAtOnce && change == Change::Start) // all else has to come after what is being mixed
        return 0;
    const float speed = speedOf(mStage);
    if (mustLoad) // no longer in slow motion
        return ClockTime(float(mCore.mStreamingScheduleDelay) * std::clamp(speed, 0.0f, 1.0f));
    const float blocks = mCore.mAsynchronous ? 1 : 2;
    return ClockTime(std::max(blocks * speed * float(mCore.mDSPBufferLength), 0.0f));
}

// What a section has behind its end never comes; the next one follows.
ClockTime TimelineInstance::quantizeTime(ClockTime clock, const Quantization &grid) const
{
    ClockTime point = clock;
    for (int i = sectionAt(clock); i < mSections.count(); ++i)
    {
        point = quantizeTime(clock, grid, mSections[i]);
        if (i + 1 == mSections.count() || point < mSections[i + 1].clock)
            break;
    }
    return point;
}

ClockTime TimelineInstance::quantizeTime(ClockTime clock, const Quantization &grid, const TimelineAnchor &stretch) const
{
    uint64_t point;
    if (mModel.quantize(stretch.positionAt(clock, mCore.mRate), grid, &point) != ZIRK_OK)
        return clock;
    return std::max(clock, stretch.clockAt(point, mCore.mRate));
}

Scheduler TimelineInstance::scheduler() const
{
    Scheduler scheduler(mStage);
    scheduler.mStart = mCursor;
    scheduler.mAnchor = latestRecord();
    return scheduler;
}

Scheduler TimelineInstance::scheduler(const Quantization &quantization) const
{
    Scheduler scheduler(mStage);
    scheduler.mStart = mCursor;
    scheduler.mAnchor = {mLastUpdateClock, mCursor};
    scheduler.setQuantizationOverride(quantization);
    return scheduler;
}
