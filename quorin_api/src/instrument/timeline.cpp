#include "instrument/timeline.h"
#include "instrument/instrument.h"
#include "model/event.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "runtime/firstfailure.h"

TimelineInstance::TimelineInstance(PlaybackCore &core, Stage &stage, const TimelineModel &model)
    : mCore(core), mStage(stage), mModel(model), mLength(model.getLength())
{
}

TimelineInstance::~TimelineInstance()
{
    while (ControllerInstance *controller = mControllers.first())
        PoolDelete()(controller);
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
    mLeadOutJumps.removeAll();
    ZIRK_TRY(clearTransition(clock));
    // A nested event starts where its instrument starts.
    mBase = {clock + (mStage.parentStage() ? 0 : scheduleDelay(false)), mCursor};
    setState(State::Started);
    return refreshControllers();
}

ZIRK_RESULT TimelineInstance::update(ClockTime clock, ClockTime horizon)
{
    if (!mStage.isTimelineActive())
        return ZIRK_OK;
    FirstFailure first;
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
    mTransition = nullptr;
    mTransitionScheduled = 0;
    mHasTransitionBegun = mHasLeadInEnded = mHasLeadOutBegun = mIsLeadInPreset = false;
    mRecords.removeAll();
    mMarkers.removeAll();
    mLeadOutJumps.removeAll();
    mBase = mPendingSeek = {};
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

ZIRK_RESULT TimelineInstance::addSeekRecord(ClockTime clock, Ticks position)
{
    if (!mRecords.isEmpty() && mRecords.last().clock == clock)
    {
        mRecords.last() = {clock, position};
        return ZIRK_OK;
    }
    return addRecord({clock, position});
}

void TimelineInstance::clearRecordsAfter(ClockTime clock)
{
    while (!mRecords.isEmpty() && mRecords.last().clock > clock)
        mRecords.removeAt(mRecords.count() - 1);
    while (!mMarkers.isEmpty() && mMarkers.last().clock > clock)
        mMarkers.removeAt(mMarkers.count() - 1);
}

Ticks TimelineInstance::cursorAt(const CursorRecord &record, ClockTime clock, Ticks *transitionPosition) const
{
    const uint64_t passed = mCore.mRate.ticks(clocksBetween(record.clock, clock));
    *transitionPosition = 0;
    if (record.isMoving())
        return addTicks(record.position, passed);
    if (record.kind != CursorRecord::Transition || !record.region)
        return record.position;

    // The source holds until the destination begins to play along.
    const TransitionTimeline &timeline = record.region->mTimeline;
    const Ticks at = *transitionPosition = addTicks(0, passed);
    Ticks from = timeline.leadOutStart();
    if (at < from)
        return record.position;
    Ticks destination = record.destination;
    for (const LeadOutJump &jump : mLeadOutJumps)
        if (jump.transitionClock == record.clock && jump.from <= at)
        {
            from = jump.from;
            destination = jump.destination;
        }
    return addTicks(destination, at - from);
}

ZIRK_RESULT TimelineInstance::updateCursorPositions(ClockTime clock)
{
    FirstFailure first;
    // The host may seek or stop in the callback: each record is gone before it hears of it.
    while (!mMarkers.isEmpty() && mMarkers.first().clock <= clock)
    {
        const MarkerRecord marker = mMarkers.first();
        mMarkers.removeAt(0);
        first.note(fireMarker(marker));
    }
    while (!mRecords.isEmpty() && mRecords.first().clock <= clock)
    {
        const CursorRecord next = mRecords.first();
        if (mBase.kind == CursorRecord::Transition)
            first.note(leaveTransition(mBase, next.clock));
        mBase = next;
        mRecords.removeAt(0);
    }
    if (mPendingSeek.clock <= clock)
        mPendingSeek = {};
    mCursor = cursorAt(mBase, clock, &mTransitionCursor);
    showPosition();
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
    const TimelinePoint point =
        mPendingSeek.clock ? TimelinePoint{.position = mCursor} : pointFor(mBase, mCursor, mTransitionCursor);
    for (ControllerInstance *controller : mControllers)
        ZIRK_TRY(controller->setTimelineInput(point));
    return ZIRK_OK;
}

// --- Questions.

bool TimelineInstance::isStopPending() const
{
    return mRecords.isEmpty() && !mTransition && mCursor > mLength;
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

ClockTime TimelineInstance::scheduleDelay(bool forSeek) const
{
    Stage &root = mStage.rootStage();
    const int32_t chosen = root.timeline().mScheduleDelayOverride;
    if (chosen >= 0)
        return ClockTime(chosen);
    const uint32_t mode = root.eventModel().scheduleDelayMode();
    const bool isAtOnce = mode == EventModel::AtOnce || mode == EventModel::AtOnceWithoutLookahead;
    if (isAtOnce && !forSeek) // a seek has to come after what is being mixed
        return 0;
    if (mode == EventModel::Streaming)
        return mCore.mStreamingScheduleDelay;
    float pitch = 1;
    if (const BusInstance *track = root.masterTrack())
        track->channelGroup()->getPitch(&pitch);
    const float blocks = mCore.mAsynchronous ? 1 : 2;
    return ClockTime(std::max(blocks * pitch * float(mCore.mDSPBufferLength), 0.0f));
}

ClockTime TimelineInstance::quantizeTime(ClockTime clock, const Quantization &grid) const
{
    const TimelineAnchor anchor = latestRecord().anchor();
    const Ticks position = addTicks(anchor.position, mCore.mRate.ticks(clocksBetween(anchor.clock, clock)));
    uint64_t quantized = position;
    if (mModel.quantize(position, grid, &quantized) != ZIRK_OK || quantized <= position)
        return clock;
    return anchor.clockAt(Ticks(std::min<uint64_t>(quantized, kLastTick)), mCore.mRate);
}

Scheduler TimelineInstance::scheduler() const
{
    Scheduler scheduler(mStage);
    scheduler.mStart = mCursor;
    scheduler.mAnchor = latestRecord().anchor();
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
