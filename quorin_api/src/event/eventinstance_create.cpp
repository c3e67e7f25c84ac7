// How an event is created and destroyed with all that it owns, and how its instruments are created.
#include "event/commandinstrument.h"
#include "event/eventcontainer.h"
#include "event/eventinstance.h"
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "instrument/playlist.h"
#include "instrument/silence.h"
#include "instrument/soundsource.h"
#include "model/eventapidata.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "runtime/formatarg.h"

EventInstance::EventInstance(PlaybackSystem &system, EventModel &model, const TimelineModel &timeline,
                             EventInstance *parent)
    : mSystem(system),
      mModel(model),
      mParent(parent),
      mSerial(++system.mInstanceSerial),
      mHostCalls(system, parent ? &parent->mHostCalls : nullptr),
      mProgrammerSounds(system, mHostCalls),
      mPosition(system, model, parent ? &parent->mPosition : nullptr),
      mFactory(system, this),
      mModulators(system.mRate.hz, system.mModulators.get()),
      mTriggers(system, *this, parent ? &parent->mTriggers : nullptr),
      mTimeline(system, *this, mTriggers, timeline)
{
}

ZIRK_RESULT EventInstance::create(PlaybackSystem &system, EventModel &model, EventInstance *parent,
                                  Owned<EventInstance> *instance)
{
    const TimelineModel *timeline = system.mLookup->get(model.mTimeline);
    ZIRK_ASSERT_TEXT(timeline, "timelineModel", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(model.mMasterTrack, "model->masterTrack().isValid()", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT_TEXT(parent || model.mSnapshot || model.mInputBus, "model->inputBus().isValid()",
                     ZIRK_ERR_BAD_ARGUMENT);
    const EventContainer *container = system.findContainer(model.mID);
    ZIRK_REQUIRE(!container || !container->mIsUnloading, ZIRK_ERR_NOT_FOUND);
    Owned<EventInstance> created = make<EventInstance>(system, model, *timeline, parent);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    const MemoryTracking::ThreadOwnerScope owner(created.get());
    ZIRK_TRY(created->init());
    *instance = std::move(created);
    return ZIRK_OK;
}

// Creates the tracks, parameters and triggers of the event, and connects the event to its input bus.
ZIRK_RESULT EventInstance::init()
{
    ZIRK_TRY(mSystem.getOrCreateContainer(mModel, &mContainer));
    ZIRK_TRY(mContainer->mInstances.pushBack(this));
    ++mContainer->mInstanceCount;
    ZIRK_TRY(mFactory.createPropertyInstances(*this));
    // Creates one of the event's tracks. A damaged bank may name a bus of the mixer as a track. Such a bus could be
    // destroyed before the event, so the event isn't created.
    const auto acquireTrack = [this](const Ref<BusModel> &id, BusInstance **track)
    {
        BusInstance *bus;
        ZIRK_TRY(mSystem.acquireBusInstance(id, this, &bus));
        const bool isOwnTrack = bus->event() == this;
        if (!isOwnTrack)
            mSystem.relinquishBusInstance(bus);
        ZIRK_ASSERT_TEXT(isOwnTrack, "bus->event() == this", ZIRK_ERR_INTERNAL_FAULT);
        *track = bus;
        return ZIRK_OK;
    };
    for (const Ref<BusModel> &track : mModel.mTrackBuses)
    {
        BusInstance *bus;
        ZIRK_TRY(acquireTrack(track, &bus));
    }
    ZIRK_TRY(acquireTrack(mModel.mMasterTrack, &mMasterTrack));
    for (const Ref<ParameterLayoutModel> &layout : mModel.mParameterLayouts)
        ZIRK_TRY(addParameterLayout(layout));
    for (const Ref<ControllerModel> &controller : mTimeline.timelineModel().mControllers)
        ZIRK_TRY(mTimeline.addController(controller));
    ZIRK_TRY(mTriggers.addClips(mTimeline.timelineModel()));
    if (mModel.mSnapshot)
    {
        const SnapshotModel *snapshot = mSystem.mLookup->get(mModel.mSnapshot);
        ZIRK_ASSERT_TEXT(snapshot, "snapshot != 0", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(mSystem.mSnapshotManager->createSnapshotInstance(*snapshot, *this, &mSnapshot));
    }
    else if (!mParent)
    {
        ZIRK_TRY(mSystem.acquireBusInstance(mModel.mInputBus, nullptr, &mInputBus));
        ZIRK_TRY(mInputBus->channelGroup()->addGroup(mMasterTrack->channelGroup()));
    }
    return mParent ? ZIRK_OK : refreshOutputRouting();
}

// Creates what a parameter changes in this event, and also the parameter itself, if it doesn't exist yet.
ZIRK_RESULT EventInstance::addParameterLayout(const Ref<ParameterLayoutModel> &id)
{
    const ParameterLayoutModel *model = mSystem.mLookup->get(id);
    if (!model)
        return ZIRK_OK;
    const ParameterModel *parameterModel = mSystem.mLookup->get(model->mParameter);
    ZIRK_ASSERT_TEXT(parameterModel, "parameter", ZIRK_ERR_INTERNAL_FAULT);
    ParameterInstance *parameter = nullptr;
    if (parameterModel->isGlobal())
        ZIRK_TRY(mSystem.ensureGlobalParameter(*parameterModel, &parameter));
    else if (!(parameter = findOwnParameter(parameterModel->mID)))
    {
        Owned<ParameterInstance> created;
        ZIRK_TRY(mFactory.createParameterInstance(*parameterModel, &created));
        ZIRK_TRY(mParameters.pushBack(created.get()));
        parameter = created.release();
    }
    Owned<ParameterLayoutInstance> layout;
    ZIRK_TRY(mFactory.createParameterLayoutInstance(*model, *parameter, &layout));
    return mLayouts.pushBack(layout.release());
}

ParameterInstance *EventInstance::findOwnParameter(const ZIRK_GUID &model)
{
    for (ParameterInstance *parameter : mParameters)
        if (parameter->parameterModel().mID == model)
            return parameter;
    return nullptr;
}

ParameterInstance *EventInstance::findParameterByModel(const ZIRK_GUID &model)
{
    for (ParameterLayoutInstance *layout : mLayouts)
        if (ParameterInstance *parameter = layout->parameter(); parameter && parameter->parameterModel().mID == model)
            return parameter;
    return nullptr;
}

bool EventInstance::getParameterValue(const Ref<ParameterModel> &parameter, float &value) const
{
    const ParameterInstance *found = const_cast<EventInstance *>(this)->findParameterByModel(parameter);
    if (found)
        value = found->effectiveValue();
    return found;
}

ZIRK_RESULT EventInstance::getTrack(const ZIRK_GUID &track, BusInstance **instance)
{
    *instance = mMasterTrack->findTrack(track);
    if (*instance)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "EventInstance", "getTrack", "Event %s is missing track %s\n",
             IDText(mModel.mID).text, IDText(track).text);
    return ZIRK_ERR_INTERNAL_FAULT;
}

void EventInstance::countAsHostEvent()
{
    mIsHostEvent = true;
    ++mSystem.mHostEventCount; // raises the limit on the number of instruments
}

void EventInstance::assignShadow(EventShadow *shadow)
{
    mHostCalls.mOwner = mShadow = shadow;
    if (mShadow)
        mShadow->setPlaybackState(getPlaybackState());
    publishValues();
}

EventInstance::~EventInstance()
{
    // The destructor makes callbacks, in which the host may call anything. Calls that would destroy this event or its
    // parents wait until the destructor returns.
    const HostCalls::DeferScope deferHostCalls(mHostCalls);
    mSystem.mHostEventCount -= mIsHostEvent;
    if (mShadow)
        mShadow->unlink();
    mSystem.removeDeferredStart(*this);
    if (mContainer)
    {
        mContainer->onStopped(*this);
        if (IntrusiveList<EventInstance>::isLinked(this))
            --mContainer->mInstanceCount;
        IntrusiveList<EventInstance>::unlink(this);
    }
    if (mMasterTrack)
        connectOutput(/*connected*/ false);
    mTriggers.clear();
    // Normally, this list is empty by now, because instruments destroy the events that they play.
    while (EventInstance *nested = mNestedEvents.first())
    {
        IntrusiveList<EventInstance, InParent>::unlink(nested);
        nested->assignOwner(nullptr);
    }
    detachFromHost();
    if (mInstrument)
        mInstrument->onEventDestroyed();

    mSnapshot.reset();
    mModulators.stop(0);
    while (ParameterLayoutInstance *layout = mLayouts.first())
        PoolDelete()(layout);
    while (ParameterInstance *parameter = mParameters.first())
        PoolDelete()(parameter);
    releaseProperties();
    // Tracks play into other tracks. A track can only be destroyed when no other track plays into it.
    for (BusInstance *bus = mOwnBuses.first(); bus;)
    {
        const bool hasInputs = !bus->inputs().isEmpty();
        BusInstance *next = mOwnBuses.next(bus);
        if (!hasInputs)
            mSystem.destroyBusInstance(bus);
        bus = hasInputs ? next : mOwnBuses.first();
    }
    if (mInputBus)
        mSystem.relinquishBusInstance(mInputBus);
    if (mRetainsSampleData)
        ZIRK_CHECK(mModel.mAPIData->decrementInstanceCount() == ZIRK_OK);
}

ZIRK_RESULT EventInstance::preloadSoundData()
{
    return std::exchange(mRetainsSampleData, true) ? ZIRK_OK : mModel.mAPIData->incrementInstanceCount();
}

// --- The event's instruments.

ZIRK_RESULT EventInstance::getOrCreateSequentialPlaylistOrder(const PlaylistInstrumentModel &model,
                                                              SequentialPlaylistOrder **order)
{
    if (SequentialPlaylistOrder::isShared(model))
        return mSystem.getOrCreateSharedPlaylistOrder(model, order);
    for (const Owned<SequentialPlaylistOrder> &existing : mPlaylistOrders)
        if (&existing->playlist() == &model)
        {
            *order = existing.get();
            return ZIRK_OK;
        }
    Owned<SequentialPlaylistOrder> created = make<SequentialPlaylistOrder>(mSystem, model);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(created->init());
    ZIRK_TRY(mPlaylistOrders.pushBack());
    *order = created.get();
    mPlaylistOrders.last() = std::move(created);
    return ZIRK_OK;
}

namespace
{
// Creates an instance of the kind that an instrument's model needs. The instance stays null if the instrument can't
// play.
class InstrumentMaker
{
public:
    InstrumentMaker(PlaybackSystem &system, EventInstance &event, const InstrumentParent &parent)
        : mSystem(system), mEvent(event), mParent(parent)
    {
    }

    ZIRK_RESULT create(const InstrumentModel &model, Owned<InstrumentInstance> *instance)
    {
        switch (model.mType)
        {
        case ModelType::WaveformInstrument:
            return createWaveform(static_cast<const WaveformInstrumentModel &>(model), instance);
        case ModelType::ProgrammerInstrument: // plays a sound that the host supplies
        {
            Owned<PlayedResource> resource;
            ZIRK_TRY(
                createProgrammerResource(static_cast<const ProgrammerInstrumentModel &>(model), mEvent, &resource));
            return resource ? createSoundSource(model, std::move(resource), instance) : ZIRK_OK;
        }
        case ModelType::EffectInstrument: // plays an effect that makes its own sound
            return createEffect(static_cast<const EffectInstrumentModel &>(model), instance);
        case ModelType::MultiInstrument: // plays its entries one after the other
            return createPlaylist<MultiInstrumentInstance>(static_cast<const PlaylistInstrumentModel &>(model),
                                                           instance);
        case ModelType::ScattererInstrument: // starts its entries at random times
            return createPlaylist<ScattererInstrumentInstance>(static_cast<const PlaylistInstrumentModel &>(model),
                                                               instance);
        case ModelType::EventInstrument: // plays a nested event
            return EventInstrumentInstance::create(mSystem, mEvent, static_cast<const EventInstrumentModel &>(model),
                                                   mParent, instance);
        case ModelType::CommandInstrument:
            if (static_cast<const CommandInstrumentModel &>(model).mCommand > CommandInstrumentModel::StartEvent)
                return ZIRK_OK; // unknown commands do nothing
            return finishCreation(
                make<CommandInstrumentInstance>(mSystem, mEvent, static_cast<const CommandInstrumentModel &>(model)),
                instance);
        default:
            return finishCreation(make<SilenceInstrumentInstance>(mSystem, mEvent, model, mParent), instance);
        }
    }

private:
    template <class Instance> ZIRK_RESULT finishCreation(Owned<Instance> created, Owned<InstrumentInstance> *instance)
    {
        ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
        if constexpr (std::is_base_of_v<SoundInstrumentInstance, Instance>)
            ZIRK_TRY(created->attachAutoPitchParameter());
        *instance = std::move(created);
        return ZIRK_OK;
    }

    ZIRK_RESULT createSoundSource(const InstrumentModel &model, Owned<PlayedResource> resource,
                                  Owned<InstrumentInstance> *instance)
    {
        return finishCreation(make<SoundSourceInstrumentInstance>(mSystem, mEvent, model, mParent, std::move(resource)),
                              instance);
    }

    ZIRK_RESULT createWaveform(const WaveformInstrumentModel &model, Owned<InstrumentInstance> *instance)
    {
        if (!model.mWaveform)
            return ZIRK_OK;
        Owned<PlayedResource> resource;
        const ZIRK_RESULT result = createWaveformResource(mSystem, model.mWaveform, &resource);
        if (result == ZIRK_ERR_NOT_FOUND)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "InstrumentInstanceCreationVisitor", "visitWaveformInstrumentModel",
                     "Instrument %s has missing waveform resource!\n", IDText(model.mID).text);
            return ZIRK_OK;
        }
        ZIRK_TRY(result);
        const EventModel &event = mEvent.eventModel();
        // The samples of an event with the flag NoPreload are only loaded when the host asks for them. Without its
        // samples, the instrument can't play.
        if (event.mFlags & EventModel::NoPreload && event.mAPIData->sampleLoadReferenceCount() == 0 &&
            resource->mType != PlayedResource::Type::Stream)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "InstrumentInstanceCreationVisitor", "visitWaveformInstrumentModel",
                     "No samples loaded for event %s; instrument %s will not play\n", IDText(event.mID).text,
                     IDText(model.mID).text);
            return ZIRK_OK;
        }
        return createSoundSource(model, std::move(resource), instance);
    }

    ZIRK_RESULT createEffect(const EffectInstrumentModel &model, Owned<InstrumentInstance> *instance);

    template <class Instance>
    ZIRK_RESULT createPlaylist(const PlaylistInstrumentModel &model, Owned<InstrumentInstance> *instance)
    {
        if (model.mEntries.isEmpty())
            return ZIRK_OK;
        SequentialPlaylistOrder *order;
        ZIRK_TRY(mEvent.getOrCreateSequentialPlaylistOrder(model, &order));
        ZIRK::ChannelGroup *group;
        ZIRK_TRY(mSystem.mSystem->createChannelGroup("PlaylistInstrument", &group));
        Owned<Instance> created = make<Instance>(mSystem, mEvent, model, mParent, group, *order);
        if (!created)
            group->release();
        ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(addGroupWithSubsampleStart(*mParent.group, *group));
        ZIRK_TRY(group->setPaused(true));
        ZIRK_TRY(created->init());
        return finishCreation(std::move(created), instance);
    }

    PlaybackSystem &mSystem;
    EventInstance &mEvent;
    const InstrumentParent &mParent;
};

// Creates the instrument first, and then its effect, because the effect uses the instrument's modulators.
ZIRK_RESULT InstrumentMaker::createEffect(const EffectInstrumentModel &model, Owned<InstrumentInstance> *instance)
{
    auto created = make<SoundSourceInstrumentInstance>(mSystem, mEvent, model, mParent, nullptr);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    Owned<EffectInstance> effect;
    if (const ZIRK_RESULT result = EffectInstance::create(
            mSystem, model.mEffect, {&mEvent, created.get(), /*isGlobal*/ false, /*speakerMode*/ 0}, &effect))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "InstrumentInstanceCreationVisitor", "visitEffectInstrumentModel",
                 "Received error code %d when attempting to instantiate effect instrument, substituting an empty "
                 "instrument instance.\n",
                 int(result));
        return ZIRK_OK;
    }
    effect->reportPluginToHost(/*isCreated*/ true);
    Owned<PlayedResource> resource = createEffectResource(std::move(effect));
    ZIRK_ASSERT_TEXT(resource, "_memory", ZIRK_ERR_NO_MEMORY);
    created->setResource(std::move(resource));
    return finishCreation(std::move(created), instance);
}
} // namespace

int EventInstance::nestingDepth() const
{
    return mInstrument ? mInstrument->nestingDepth() + 1 : 0;
}

ZIRK_RESULT EventInstance::createInstrument(const InstrumentModel &model, const InstrumentParent &parent,
                                            Owned<InstrumentInstance> *instance)
{
    constexpr int kMaxNestingDepth = 32; // a limit, because events and playlists may contain themselves
    const bool hasRoom = parent.depth < kMaxNestingDepth && mSystem.hasRoomForInstrument();
    ++mSystem.mStartBudget.instrumentStarts;
    if (hasRoom)
        ZIRK_TRY(InstrumentMaker(mSystem, *this, parent).create(model, instance));
    else
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "createInstrument",
                 "Instrument %s is not played: it contains itself, or there are too many.\n", IDText(model.mID).text);
    if (!*instance)
        *instance = make<EmptyInstrumentInstance>(mSystem, *this, model);
    ZIRK_ASSERT_TEXT(*instance, "_memory", ZIRK_ERR_NO_MEMORY);
    return hasRoom ? mFactory.createPropertyInstances(**instance) : ZIRK_OK;
}
