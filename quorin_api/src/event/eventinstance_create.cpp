// How an event is created and destroyed with all that it owns.
#include "event/eventcontainer.h"
#include "event/eventinstance.h"
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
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
      mCallbacks(system, parent ? &parent->mCallbacks : nullptr),
      mProgrammerSounds(system, mCallbacks),
      mPosition(system, model),
      mFactory(system, this),
      mModulators(system.mRate.hz, system.mModulators.get()),
      mTriggers(system, *this),
      mTimeline(system, *this, mTriggers, timeline)
{
}

ZIRK_RESULT EventInstance::create(PlaybackSystem &system, EventModel &model, EventInstance *parent,
                                  Owned<EventInstance> *instance)
{
    ZIRK_ASSERT_TEXT(parent || model.mSnapshot || model.mInputBus, "model->inputBus().isValid()",
                     ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT_TEXT(model.mTimeline, "model->timeline().isValid()", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT_TEXT(model.mMasterTrack, "model->masterTrack().isValid()", ZIRK_ERR_BAD_ARGUMENT);
    const TimelineModel *timeline = system.mLookup->get(model.mTimeline);
    ZIRK_ASSERT_TEXT(timeline, "timelineModel", ZIRK_ERR_INTERNAL_FAULT);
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
    mCallbacks.mReceiver = mShadow = shadow;
    publishState();
    publishValues();
}

// Tells the host that the plugin effects of a track, and of all tracks that play into it, were created or will be
// destroyed.
static void reportPlugins(BusInstance &bus, bool isCreated)
{
    bus.eachEffect([&](EffectInstance &effect) { effect.reportPluginToHost(isCreated); });
    for (BusInstance *input : bus.inputs())
        reportPlugins(*input, isCreated);
}

ZIRK_RESULT EventInstance::fireCreatedCallback()
{
    ZIRK_TRY(fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_CREATED, nullptr));
    reportPlugins(*mMasterTrack, /*isCreated*/ true);
    return ZIRK_OK;
}

void EventInstance::reportPluginsDestroyed()
{
    for (InstrumentInstanceManager &instruments : mTriggers.managers())
        instruments.reportPluginsDestroyed();
    if (mMasterTrack)
        reportPlugins(*mMasterTrack, /*isCreated*/ false);
}

void EventInstance::detachFromHost()
{
    if (mShadow)
        mShadow->unlink();
    if (mProgrammerSounds.areWaiting())
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "flushReleaseQueue",
                 "Event instance has programmer sounds pending release, update thread will be blocked until programmer "
                 "sounds are released.\n");
    mProgrammerSounds.returnAll();
    reportPluginsDestroyed(); // also those of instruments that still fade out after an immediate stop
    fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED, nullptr);
    if (mShadow)
        mShadow->onDestroyed();
    mCallbacks.mReceiver = mShadow = nullptr;
}

EventInstance::~EventInstance()
{
    // The destructor makes callbacks, in which the host may call anything. Calls that would destroy this event or its
    // parents wait until the destructor returns.
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
    mSystem.mHostEventCount -= mIsHostEvent;
    if (mShadow)
        mShadow->unlink();
    DeferredStarts::unlink(this);
    if (mContainer)
    {
        mContainer->onStopped(*this);
        IntrusiveList<EventInstance>::unlink(this);
    }
    if (mMasterTrack)
        connectOutput(/*connected*/ false);
    mTriggers.clear();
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
    while (BusInstance *track = mOwnBuses.first())
    {
        while (!track->inputs().isEmpty()) // a track can only be destroyed when no other track plays into it
            track = track->inputs().first();
        mSystem.destroyBusInstance(track);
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
