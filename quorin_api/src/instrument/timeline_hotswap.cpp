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

// During a transition, nothing is corrected: the source ends soon, and the destination is scheduled from the new model.
ZIRK_RESULT TimelineInstance::hotswapInstruments(const DynamicArray<TriggerRecord> &oldClips,
                                                 const DynamicArray<TriggerRecord> &clips)
{
    const CursorRecord record = latestRecord();
    const bool isHalted = record.kind == CursorRecord::Sustain;
    if (record.kind != CursorRecord::Play && !isHalted)
        return ZIRK_OK;
    // The window is the part of the timeline that is scheduled, but can still be changed before it is heard.
    const ClockTime changeClock = std::max(mEvent.clock() + scheduleDelay(Change::Seek), record.clock);
    const Ticks start = isHalted ? record.position : record.positionAt(changeClock, mCore.mRate);
    const TickWindow window = {start, std::max(mLastSchedulePoint, start)};
    const auto isInClip = [&](const TriggerRecord &clip)
    { return window.contains(clip.start) || (clip.start <= start && start < clip.end()); };

    FirstFailure result;
    for (const TriggerRecord &oldClip : oldClips)
    {
        if (clips.contains(oldClip))
            continue;
        // A triggered instrument continues in any clip. But a time-locked sound always plays the part that belongs to
        // the timeline's position. So if the start of its clip has moved, the sound starts again, maybe from its
        // middle.
        const auto continuesIn = [&](const TriggerRecord &clip)
        {
            return clip.instrument == oldClip.instrument && isInClip(clip) &&
                   (!clip.isTimeLocked || clip.start == oldClip.start);
        };
        const bool continues = std::any_of(clips.begin(), clips.end(), continuesIn);
        if (continues && window.contains(oldClip.end())) // the end is scheduled already
            mTriggers.cancelLeave(oldClip, record.clockAt(oldClip.end(), mCore.mRate));
        else if (!continues && oldClip.start < window.end && oldClip.end() >= window.end)
        {
            result.note(mTriggers.leaveClip(oldClip, changeClock, kMainSlot));
            result.note(oldClip.isTimeLocked ? crossfadeInto(start, changeClock)
                                             : mTriggers.triggered().cutInstrumentsForModel(oldClip.instrument));
        }
    }
    for (const TriggerRecord &clip : clips)
    {
        if (oldClips.contains(clip) || (isHalted && clip.isTimeLocked))
            continue;
        // In the middle of a clip, an instrument starts only if more than a fade is left: less would only be a click.
        const bool entersMidClip = start + mCore.mRate.toTicks(kFadeClocks) < clip.end();
        result.note(scheduleClip(clip, record, window, entersMidClip, kMainSlot));
    }
    return result;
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
