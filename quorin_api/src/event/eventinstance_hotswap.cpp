// Live update: a sound designer changes an event while the event plays. Its tracks, parameters and instruments change
// accordingly.
#include "event/eventinstance.h"
#include "event/playbacksystem.h"
#include "instrument/playlistorder.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "runtime/firstfailure.h"

namespace
{
// What makes an event play an instrument: a clip on the timeline, or the start of the event.
enum class Placement
{
    None,       // neither: the instrument is in a transition or playlist, or only its conditions decide when it plays
    Triggered,  // a clip, and the instrument plays to its own end
    TimeLocked, // a clip, and the instrument is cut off at the end of the clip
    WithEvent   // the instrument starts when the event starts
};

Placement findPlacement(const ZIRK_GUID &instrument, const EventModel &event, const TimelineModel &timeline)
{
    const auto hasClipIn = [&](const DynamicArray<TriggerRecord> &clips)
    {
        return std::any_of(clips.begin(), clips.end(),
                           [&](const TriggerRecord &clip) { return clip.instrument == instrument; });
    };
    if (hasClipIn(timeline.triggered()))
        return Placement::Triggered;
    if (hasClipIn(timeline.timeLocked()))
        return Placement::TimeLocked;
    return event.mInstruments.contains(instrument) ? Placement::WithEvent : Placement::None;
}
} // namespace

// Objects that are new in the model are created first, so that all others can connect to them. Objects that the model
// no longer has are destroyed last.
ZIRK_RESULT EventInstance::hotswapModels(const HotSwapLookup &lookup)
{
    const MemoryTracking::ThreadOwnerScope owner(this);
    const DeferHostCallsScope deferHostCalls(*this);
    const EventModel *oldModel = lookup.oldVersion(mModel);
    FirstFailure result;
    result.note(cacheClocks());
    result.note(mFactory.hotswapProperties(*this, lookup));
    if (oldModel)
    {
        for (const Ref<BusModel> &track : mModel.mTrackBuses)
        {
            BusInstance *bus; // belongs to the event, so there is nothing to release
            result.note(mSystem.acquireBusInstance(track, this, &bus));
        }
        result.note(changeInputBus());
    }
    for (const Owned<SequentialPlaylistOrder> &order : mPlaylistOrders)
        result.note(order->hotswapModels(lookup));
    result.note(hotswapLayouts(lookup));
    if (mSnapshot)
        result.note(mSnapshot->hotswapModels(lookup));
    result.note(mTriggeredInstruments.hotswapModels(lookup));
    result.note(mTimeLockedInstruments.hotswapModels(lookup));

    const TimelineModel &timeline = mTimeline.timelineModel(), *oldTimeline = lookup.oldVersion(timeline);
    for (TriggerState *trigger : mTriggers)
    {
        trigger->isOnTimeline = trigger->isOnTransitionTimeline = false;
        const ZIRK_GUID id = trigger->model->mID;
        const Placement oldPlacement =
            findPlacement(id, oldModel ? *oldModel : mModel, oldTimeline ? *oldTimeline : timeline);
        const Placement placement = findPlacement(id, mModel, timeline);
        if (oldPlacement == placement)
            continue;
        // The instrument starts again in its new placement. Its old instances are cut off, so that it isn't heard
        // twice.
        result.note(mTriggeredInstruments.cutInstrumentsForModel(id));
        result.note(mTimeLockedInstruments.cutInstrumentsForModel(id));
        trigger->slots[kMainSlot] = trigger->slots[kSourceSlot] = {};
        trigger->isTimeLocked = false;
        if (placement == Placement::None)
        {
            // If only conditions decide from now on, hotswapTriggers starts the instrument as soon as they are met.
            trigger->hasConditions = true;
            trigger->areConditionsMet = false;
        }
    }
    result.note(registerTriggers());
    result.note(mTimeline.hotswapModels(lookup, horizon()));
    if (oldModel && isScheduling())
        result.note(startNewInstruments(*oldModel));
    result.note(hotswapTriggers());
    // Destroy the instruments that have ended.
    mTriggeredInstruments.destroyIdle();
    mTimeLockedInstruments.destroyIdle();
    if (oldModel)
    {
        removeOldTracks();
        result.note(recalculate3DProperties());
    }
    mState3D.hasChanged = true; // so the next update tells new effects where the event is
    markAudibilityDirty();
    return result;
}

// --- Buses

ZIRK_RESULT EventInstance::changeInputBus()
{
    if (!mInputBus || mInputBus->busModel().mID == mModel.mInputBus)
        return ZIRK_OK;
    BusInstance *bus;
    ZIRK_TRY(mSystem.acquireBusInstance(mModel.mInputBus, nullptr, &bus));
    BusInstance *const oldBus = std::exchange(mInputBus, bus);
    updateInputBusList();
    const ZIRK_RESULT result = moveToGroup(*mInputBus->channelGroup());
    // The old bus is released last, because the destruction of a group changes the clocks of the groups in it.
    mSystem.relinquishBusInstance(oldBus);
    return result;
}

// Destroys tracks that the model no longer has, once their instruments and effect tails are silent.
void EventInstance::removeOldTracks()
{
    mHasOldTracks = false;
    for (BusInstance *track = mOwnBuses.first(); track;)
    {
        BusInstance *next = mOwnBuses.next(track);
        const bool isOld = track != mMasterTrack && !mModel.mTrackBuses.contains(track->busModel().mID);
        const bool isNeeded = !track->inputs().isEmpty() || mTriggeredInstruments.hasInstrumentOnTrack(*track) ||
                              mTimeLockedInstruments.hasInstrumentOnTrack(*track);
        bool isIdle = false;
        if (isOld)
            track->disconnectSends();
        if (isOld && !isNeeded)
            track->isIdle(&isIdle);
        if (isIdle)
            mSystem.destroyBusInstance(track);
        mHasOldTracks |= isOld && !isIdle;
        track = next;
    }
}

// --- Parameters

// Brings mLayouts into the order of the model. Creates new layouts, and destroys the layouts and parameters that the
// model no longer has.
ZIRK_RESULT EventInstance::hotswapLayouts(const HotSwapLookup &lookup)
{
    FirstFailure result;
    const auto canKeepLayout = [&](const ParameterLayoutInstance &layout)
    {
        const ParameterInstance *parameter = layout.parameter();
        return parameter && parameter->parameterModel().mID == layout.layoutModel().mParameter &&
               parameter->parameterModel().isGlobal() == parameter->isGlobal() &&
               mModel.mParameterLayouts.contains(layout.layoutModel().mID);
    };
    IntrusiveList<ParameterLayoutInstance> keptLayouts;
    while (ParameterLayoutInstance *layout = mLayouts.first())
    {
        IntrusiveList<ParameterLayoutInstance>::unlink(layout);
        if (canKeepLayout(*layout))
            keptLayouts.pushBack(layout);
        else
            PoolDelete()(layout);
    }
    for (const Ref<ParameterLayoutModel> &id : mModel.mParameterLayouts)
    {
        ParameterLayoutInstance *layout = keptLayouts.first();
        while (layout && layout->layoutModel().mID != id)
            layout = keptLayouts.next(layout);
        if (layout)
        {
            IntrusiveList<ParameterLayoutInstance>::unlink(layout);
            result.note(mLayouts.pushBack(layout));
            result.note(layout->hotswapModels(lookup, mFactory));
            continue;
        }
        const int oldLayoutCount = mLayouts.count();
        result.note(addParameterLayout(id));
        if (mLayouts.count() > oldLayoutCount && mState != State::Stopped)
        {
            layout = mLayouts.last();
            if (!layout->parameter()->isGlobal())
                result.note(layout->parameter()->setState(ParameterInstance::State::Active));
            result.note(layout->refreshControllers());
            result.note(layout->start(/*startsInstruments*/ false));
        }
    }
    for (ParameterInstance *parameter = mParameters.first(); parameter;)
    {
        ParameterInstance *next = mParameters.next(parameter);
        if (findParameterByModel(parameter->parameterModel().mID) == parameter)
            result.note(parameter->hotswapModels(lookup));
        else
            PoolDelete()(parameter);
        parameter = next;
    }
    return result;
}

// --- Instruments

ZIRK_RESULT EventInstance::startNewInstruments(const EventModel &oldModel)
{
    FirstFailure result;
    for (const Ref<InstrumentModel> &id : mModel.mInstruments)
    {
        if (oldModel.mInstruments.contains(id))
            continue;
        TriggerState *trigger;
        ZIRK_TRY(getOrCreateTrigger(id, &trigger));
        trigger->startsWithEvent = true;
        if (trigger->mayPlay())
            result.note(mTimeline.scheduler().schedule(*trigger, kMainSlot));
    }
    return result;
}

bool EventInstance::isControlledByParameter(const ZIRK_GUID &instrument) const
{
    for (const ParameterLayoutInstance *layout : mLayouts)
        if (layout->layoutModel().mInstruments.contains(instrument))
            return true;
    return false;
}

// Destroys the triggers of instruments that the event no longer has, and checks the conditions of all other instruments
// again.
ZIRK_RESULT EventInstance::hotswapTriggers()
{
    FirstFailure result;
    // The first clock at which an instrument can end with a short fade.
    const ClockTime changeClock = this->clock() + scheduleDelay() + kFadeClocks;
    for (TriggerState *trigger = mTriggers.first(); trigger;)
    {
        TriggerState *next = mTriggers.next(trigger);
        const InstrumentModel &model = *trigger->model;
        const bool startsWithEvent = mModel.mInstruments.contains(model.mID);
        if (!trigger->isOnTimeline && !startsWithEvent &&
            (trigger->startsWithEvent || !isControlledByParameter(model.mID)))
        {
            result.note(mTriggeredInstruments.cutInstrumentsForModel(model.mID));
            result.note(mTimeLockedInstruments.cutInstrumentsForModel(model.mID));
            mTriggersByInstrument.remove(model.mID);
            PoolDelete()(trigger);
            trigger = next;
            continue;
        }
        if (!trigger->isOnTimeline)
            trigger->slots[kMainSlot] = trigger->slots[kSourceSlot] = {};
        const bool hasConditions = !model.mConditions.isEmpty();
        if (hasConditions && !std::exchange(trigger->hasConditions, true))
            trigger->areConditionsMet = isTimelineActive(); // until now, the instrument has played without conditions
        result.note(reevaluateParameters(model.mID, changeClock));
        trigger->hasConditions = hasConditions; // not earlier: the call ignores triggers without conditions
        trigger = next;
    }
    for (const ParameterLayoutInstance *layout : mLayouts)
        for (const Ref<InstrumentModel> &id : layout->layoutModel().mInstruments)
            result.note(reevaluateParameters(id, changeClock)); // some instruments may be new
    return result;
}
