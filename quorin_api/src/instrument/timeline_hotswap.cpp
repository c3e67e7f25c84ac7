// Live update: a sound designer changes the timeline while it plays. The cursor stays where it is. Instruments that are
// scheduled but not heard yet are corrected here. Everything after these instruments is scheduled from the new model,
// in the next updates.
#include "instrument/timeline.h"
#include "instrument/triggers.h"
#include "model/registry.h"
#include "playback/instancefactory.h"
#include "runtime/firstfailure.h"

ZIRK_RESULT TimelineInstance::hotswapModels(const HotSwapLookup &lookup, ClockTime horizon)
{
    FirstFailure result;
    if (const TimelineModel *oldModel = lookup.oldVersion(mModel))
    {
        refreshLength();
        mTempoMarkerIndex = -1;
        for (auto failed = mRegionsWithFailedRoll.begin(); failed.isValid();)
            if (mModel.findTimelineRecord(failed->key))
                failed.advance();
            else
                failed.removeAndAdvance();
        if (mEvent.isTimelineActive())
        {
            result.note(hotswapHalt(horizon));
            result.note(hotswapTransition(horizon));
        }
        // The records point to regions of the old model. Lets them point to the same regions of the new model, or to
        // null if the region was removed.
        const auto updateRegion = [&](CursorRecord &record)
        {
            if (record.region)
                record.region = mModel.findTimelineRecord(record.region->mID);
        };
        updateRegion(mCurrentRecord);
        for (CursorRecord &record : mRecords)
            updateRegion(record);
        if (mEvent.isTimelineActive())
        {
            result.note(hotswapInstruments(oldModel->timeLocked(), mModel.timeLocked()));
            result.note(hotswapInstruments(oldModel->triggered(), mModel.triggered()));
            result.note(hotswapRegions(*oldModel, horizon));
        }
    }
    result.note(hotswapControllers(lookup));
    return result;
}

ZIRK_RESULT TimelineInstance::hotswapHalt(ClockTime horizon)
{
    if (latestRecord().kind != CursorRecord::Sustain)
        return ZIRK_OK;
    for (const SustainPoint &point : mModel.mSustainPoints)
        if (point.position == latestRecord().position && areConditionsMet(point))
            return ZIRK_OK;
    return cancelSustain(horizon);
}

// A transition continues if the new model still allows it:
// - The region and its destination marker still exist.
// - While the source still plays, the region contains the position where the transition began.
// - The part that is already scheduled fits into the transition's new timeline.
// Otherwise, the timeline seeks back to where the transition began.
ZIRK_RESULT TimelineInstance::hotswapTransition(ClockTime horizon)
{
    if (!mTransitionPlan.region)
        return ZIRK_OK;
    CursorRecord &record = mRecords.isEmpty() ? mCurrentRecord : mRecords.last();
    const TransitionRegion *region = mModel.findTimelineRecord(mTransitionPlan.region->mID);
    const NamedMarker *marker = region ? mModel.findMarker(region->mDestination) : nullptr;
    if (marker)
    {
        const TransitionTimeline &timeline = region->mTimeline;
        const bool isInside = region->mStart <= record.position && record.position <= region->mEnd;
        const bool isDestinationPending = mTransitionPlan.destination.state == Lead::Pending;
        if ((mTransitionPlan.source.state == Lead::Ended || isInside) &&
            mTransitionPlan.scheduledUpTo < timeline.mLength &&
            (!isDestinationPending || mTransitionPlan.scheduledUpTo <= timeline.leadOutStart()))
        {
            mTransitionPlan.region = record.region = region;
            if (isDestinationPending)
                mTransitionPlan.destination.start = record.destination = marker->position;
            return ZIRK_OK;
        }
    }
    return seekTo(record.position, horizon);
}

ZIRK_RESULT TimelineInstance::hotswapRegions(const TimelineModel &oldModel, ClockTime horizon)
{
    for (const TransitionRegion &region : mModel.mTransitionRegions)
    {
        const TransitionRegion *old = oldModel.findTimelineRecord(region.mID);
        if (!old || old->mEnd <= mLastSchedulePoint || region.mEnd >= mLastSchedulePoint || region.mEnd == 0)
            continue;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "TimelineInstance", "hotswapModels",
                 "Moving cursor back due to region move (%u to %u)\n", old->mEnd, region.mEnd);
        return seekTo(region.mEnd - 1, horizon);
    }
    return ZIRK_OK;
}

// --- Instruments

// The window begins a little after the cursor, because a change is heard only after scheduleDelay().
TickWindow TimelineInstance::unheardWindow() const
{
    const CursorRecord &record = latestRecord();
    if (record.kind != CursorRecord::Play)
        return {record.position, record.position};
    Ticks transitionPosition;
    const Ticks start = cursorAt(record, mLastUpdateClock + scheduleDelay(), &transitionPosition);
    return {start, std::max(mLastSchedulePoint, start)};
}

ZIRK_RESULT TimelineInstance::hotswapInstruments(const DynamicArray<TriggerRecord> &oldClips,
                                                 const DynamicArray<TriggerRecord> &clips)
{
    FirstFailure result;
    for (const TriggerRecord &clip : clips)
    {
        const auto isSameInstrument = [&](const TriggerRecord &oldClip)
        { return oldClip.instrument == clip.instrument; };
        const auto old = std::find_if(oldClips.begin(), oldClips.end(), isSameInstrument);
        const TriggerRecord noClip = {clip.instrument, UINT32_MAX, 0}; // for an instrument that was added
        const TriggerRecord &oldClip = old == oldClips.end() ? noClip : *old;
        if (oldClip.start != clip.start || oldClip.length != clip.length)
            result.note(clip.isTimeLocked ? moveTimeLockedClip(oldClip, clip) : moveTriggeredClip(oldClip, clip));
    }
    return result;
}

ZIRK_RESULT TimelineInstance::enterClip(const TriggerRecord &clip, Ticks position)
{
    const Scheduler scheduler = schedulerFor(clip, position, latestRecord(), unheardWindow());
    ZIRK_TRY(mTriggers.enterClip(clip, scheduler, kMainSlot));
    if (!scheduler.mWindow.contains(clip.end()))
        return ZIRK_OK;
    return mTriggers.leaveClip(clip, scheduler.mAnchor.clockAt(clip.end(), mCore.mRate), kMainSlot);
}

// A time-locked sound always plays the part that belongs to the timeline's position. If a live update has moved the
// start of the sound, the sound starts again, maybe from its middle.
ZIRK_RESULT TimelineInstance::moveTimeLockedClip(const TriggerRecord &oldClip, const TriggerRecord &clip)
{
    if (latestRecord().kind == CursorRecord::Sustain)
        return ZIRK_OK;
    const TickWindow window = unheardWindow();
    const ClockTime end = latestRecord().clockAt(clip.end(), mCore.mRate);
    const bool isActive = mTriggers.isInClip(clip);
    if (oldClip.start == clip.start && isActive)
    {
        if (clip.end() <= window.start)
            return mTriggers.leaveClip(clip, end, kMainSlot);
        if (window.contains(clip.end()))
            for (InstrumentInstance *instance : mTriggers.timeLocked().instances())
                if (instance->instrumentModel().mID == clip.instrument && instance->isActive())
                    ZIRK_TRY(instance->setStopTime(end, true));
        return ZIRK_OK;
    }
    if (isActive)
        ZIRK_TRY(mTriggers.leaveClip(clip, mLastUpdateClock + scheduleDelay(), kMainSlot));
    if (window.contains(clip.start))
        return enterClip(clip, clip.start);
    // A sound that is shorter than a fade would only be a click. So the instrument starts only if more than that is
    // left of its clip.
    const uint64_t shortest = mCore.mRate.toTicks(kFadeClocks);
    if (clip.start < window.start && window.start + shortest < clip.end())
        return enterClip(clip, window.start);
    return ZIRK_OK;
}

// A triggered instrument continues to play if the timeline is still in its clip.
ZIRK_RESULT TimelineInstance::moveTriggeredClip(const TriggerRecord &oldClip, const TriggerRecord &clip)
{
    const TickWindow window = unheardWindow();
    const bool isOldClipPlaying = oldClip.start < window.end && oldClip.end() >= window.end;
    const bool isInNewClip = window.contains(clip.start) || (clip.start <= window.start && window.start < clip.end());
    if (isOldClipPlaying && !isInNewClip)
    {
        const ClockTime clock = mLastUpdateClock + scheduleDelay();
        ZIRK_TRY(mTriggers.leaveClip(clip, clock, kMainSlot));
        return mTriggers.triggered().cutInstrumentsForModel(clip.instrument);
    }
    if (!isOldClipPlaying && isInNewClip)
        return enterClip(clip, std::max<Ticks>(clip.start, window.start));
    if (!window.contains(clip.end()))
        return ZIRK_OK;
    return mTriggers.leaveClip(clip, latestRecord().clockAt(clip.end(), mCore.mRate), kMainSlot);
}

// --- Curves

ZIRK_RESULT TimelineInstance::hotswapControllers(const HotSwapLookup &lookup)
{
    FirstFailure result;
    for (ControllerInstance *controller = mControllers.first(); controller;)
    {
        ControllerInstance *next = mControllers.next(controller);
        if (mModel.mControllers.contains(controller->controllerModel().mID))
            result.note(controller->hotswapModels(lookup, mEvent.instanceFactory(), &mModel));
        else
            PoolDelete()(controller);
        controller = next;
    }
    for (const Ref<ControllerModel> &id : mModel.mControllers)
    {
        if (findController(mControllers, id))
            continue;
        result.note(addController(id));
        if (mEvent.isTimelineActive() && !mControllers.isEmpty())
            result.note(mControllers.last()->setActive(true));
    }
    if (mEvent.isTimelineActive())
        result.note(refreshControllers());
    return result;
}
