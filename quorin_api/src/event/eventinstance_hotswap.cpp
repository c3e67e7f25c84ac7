// Live update: a sound designer changes an event while the event plays. Its tracks, parameters and instruments change
// accordingly.
#include "event/eventinstance.h"
#include "event/playbacksystem.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "runtime/firstfailure.h"

// Objects that are new in the model are created first, so that all others can connect to them. Objects that the model
// no longer has are destroyed last.
ZIRK_RESULT EventInstance::hotswapModels(const HotSwapLookup &lookup)
{
    const MemoryTracking::ThreadOwnerScope owner(this);
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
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
        result.note(connectInputBus());
    }
    result.note(mPlaylistOrders.hotswapModels(lookup));
    result.note(hotswapLayouts(lookup));
    result.note(hotswapParameters(lookup));
    if (mSnapshot)
        result.note(mSnapshot->hotswapModels(lookup));
    result.note(mTriggers.hotswapModels(lookup));
    result.note(mTimeline.hotswapModels(lookup, horizon()));
    result.note(mTriggers.finishHotswap(oldModel));
    if (oldModel)
    {
        removeOldTracks();
        result.note(recalculate3DProperties());
    }
    mPosition.markChanged(); // so the next update tells new effects where the event is
    markAudibilityDirty();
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
        const bool isNeeded = !track->inputs().isEmpty() || mTriggers.triggered().hasInstrumentOnTrack(*track) ||
                              mTriggers.timeLocked().hasInstrumentOnTrack(*track);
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

// Brings mLayouts into the order of the model. Creates new layouts, and destroys those that the model no longer has.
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
    mLayouts.each(
        [&](ParameterLayoutInstance *layout)
        {
            if (!canKeepLayout(*layout))
                PoolDelete()(layout);
        });
    for (const Ref<ParameterLayoutModel> &id : mModel.mParameterLayouts)
    {
        ParameterLayoutInstance *layout = mLayouts.first();
        while (layout && layout->layoutModel().mID != id)
            layout = mLayouts.next(layout);
        if (layout)
        {
            IntrusiveList<ParameterLayoutInstance>::unlink(layout);
            result.note(mLayouts.pushBack(layout)); // so all layouts end up in the order of the model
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
            result.note(layout->startControllers());
            result.note(layout->start(/*startsInstruments*/ false));
        }
    }
    return result;
}

// Also destroys the parameters that no layout uses any more.
ZIRK_RESULT EventInstance::hotswapParameters(const HotSwapLookup &lookup)
{
    FirstFailure result;
    mParameters.each(
        [&](ParameterInstance *parameter)
        {
            if (findParameterByModel(parameter->parameterModel().mID) == parameter)
                result.note(parameter->hotswapModels(lookup));
            else
                PoolDelete()(parameter);
        });
    return result;
}
