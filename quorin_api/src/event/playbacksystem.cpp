// The update pass over everything that plays, and the objects that all events share.
#include "event/playbacksystem.h"
#include "core/systemcore.h"
#include "instrument/playlistorder.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "playback/vca.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"
#include "runtime/give.h"
#include "zirk_quorin_common.h"

ZIRK_RESULT PlaybackSystem::init(const PlaybackSettings &settings)
{
    mSystem = settings.system;
    mEngine = settings.core;
    mLookup = settings.models;
    ZIRK_ADVANCEDSETTINGS engineSettings = {.cbSize = sizeof(engineSettings)};
    ZIRK_TRY(mSystem->getAdvancedSettings(&engineSettings));
    mRandom = Random(engineSettings.randomSeed ^ 0xF55EED01);

    int rate;
    ZIRK_TRY(mSystem->getSoftwareFormat(&rate, nullptr, nullptr));
    mRate.hz = uint32_t(rate);
    ZIRK_TRY(mSystem->getDSPBufferSize(&mDSPBufferLength, nullptr));
    ZIRK::ChannelGroup *master;
    ZIRK_TRY(mSystem->getMasterChannelGroup(&master));
    ZIRK_TRY(master->getDSPClock(&mLastUpdateClock, nullptr));
    mMasterClock = mLastUpdateClock;

    // Without an update thread, the lookahead is at least 4800 ticks (100 ms). It must reach the end of the next block,
    // which may be long at a low sample rate, and the end of a fade that begins in that block.
    const Ticks synchronousLookahead = std::max<Ticks>(4800, mRate.toTicks(mDSPBufferLength + kFadeClocks) + 1);
    mAsynchronous = !(settings.runtimeFlags & ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE);
    mMemoryTracking = settings.runtimeFlags & ZIRK_QUORIN_INIT_MEMORY_TRACKING;
    mRightHanded = settings.core->mInitFlags & ZIRK_INIT_3D_RIGHTHANDED;
    mMeterAll = settings.core->mInitFlags & ZIRK_INIT_METER_ALL;
    mLookahead = mMinLookahead = mAsynchronous ? settings.lookahead : synchronousLookahead;
    mStreamingScheduleDelay = settings.streamingScheduleDelay;

    mModulators = make<ModulatorManager>(mRate.hz, nullptr);
    mInstanceFactory = make<InstanceFactory>(*this, nullptr);
    mSnapshotManager = make<SnapshotManager>();
    mSoundLoader = make<SoundLoader>();
    mResourceLoader = make<ResourceLoader>();
    ZIRK_ASSERT_TEXT(mModulators && mInstanceFactory && mSnapshotManager && mSoundLoader && mResourceLoader, "_memory",
                     ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mSoundLoader->init(mSystem));
    ZIRK_TRY(mResourceLoader->init(mSystem, mSoundLoader.get(), int(settings.idleSampleDataPoolSize),
                                   !(settings.runtimeFlags & ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE)));
    return mModulators->start(mLastUpdateClock, /*appliesFirstValues*/ false);
}

PlaybackSystem::~PlaybackSystem()
{
    destroyAllEvents();
    while (ParameterLayoutInstance *layout = mGlobalLayouts.first())
        PoolDelete()(layout);
    relinquishMasterBus();
    for (auto *list : {&mGlobalBuses, &mInputBuses, &mEventBuses})
        while (BusInstance *bus = list->first())
            destroyBusInstance(bus);
    while (ParameterInstance *parameter = mGlobalParameters.first())
        destroyGlobalParameter(parameter);
    eachContainer([](EventContainer &container) { PoolDelete()(&container); });
    mContainers.removeAll();
    if (mResourceLoader)
        ZIRK_CHECK(mResourceLoader->close() == ZIRK_OK);
    if (mSoundLoader)
        mSoundLoader->close();
}

// --- The update pass.

ZIRK_RESULT PlaybackSystem::cacheMasterClock()
{
    // With the mixer locked between two blocks, all clocks belong to the same moment. An update thread doesn't lock the
    // mixer, because its passes usually begin right after a block.
    if (!mAsynchronous)
        ZIRK_TRY(mSystem->lockDSP());
    ZIRK::ChannelGroup *master;
    FirstFailure result;
    result.note(mSystem->getMasterChannelGroup(&master));
    if (result == ZIRK_OK)
        result.note(master->getDSPClock(&mMasterClock, nullptr));
    mActiveContainers.each(
        [&](EventContainer *container)
        { container->mPlaying.each([&](EventInstance *event) { result.note(event->cacheClocks()); }); });
    if (!mAsynchronous)
        ZIRK_TRY(mSystem->unlockDSP());
    return result;
}

ZIRK_RESULT PlaybackSystem::applyDeferredCalls()
{
    FirstFailure result;
    mPhase = Starting;
    while (EventInstance *event = mDeferredTimelineCalls.first())
    {
        DeferredTimelineCalls::unlink(event);
        result.note(event->applyDeferredTimelineCalls());
    }
    result.note(applyPauses()); // pauses that the host has set or ended
    result.note(startDeferredEvents());
    result.note(applyPauses()); // events are paused at their start, and now all begin in the same mixer block
    mPhase = HostCalls;
    return result;
}

ZIRK_RESULT PlaybackSystem::update(TimeStamp *timer)
{
    FirstFailure result;
    mPhase = Updating;
    ++mUpdateCounter;
    if (std::exchange(mHasSkippedInstruments, false))
        ZIRK_LOG(
            ZIRK_DEBUG_LEVEL_WARNING, "PlaybackSystem", "update",
            "Instruments were not played: there are %d, an event wanted to start more than %d at once, or too many "
            "events and playlists contain each other.\n",
            mInstrumentCount, kMaxStarts);
    mTimelineJumps = 0;
    mPassWork = 0;
    reportLostLoops();
    mElapsedSeconds = mRate.toSeconds(clocksBetween(mLastUpdateClock, mMasterClock));
    if (mAsynchronous)
        adaptLookahead(mRate.toTicks(clocksBetween(mLastUpdateClock, mMasterClock)));
    mLastUpdateClock = mMasterClock;

    for (ParameterInstance *parameter : mGlobalParameters)
    {
        result.note(parameter->updateFromListener());
        result.note(parameter->update(mElapsedSeconds));
    }
    // The clock of mModulators must advance before the events are updated, because modulators of events and instruments
    // may use this clock.
    mModulators->advance(mMasterClock);
    result.note(finishStopsAfterFade());
    mProgrammerSounds.each([&](ProgrammerSounds *sounds) { result.note(sounds->returnUnused()); });
    mActiveContainers.each(
        [&](EventContainer *container)
        {
            container->mPlaying.each([&](EventInstance *event) { result.note(event->update()); });
            result.note(container->refreshVirtualEvents());
        });
    mPhase = StartingDeferred;
    if (!mDeferredStarts.isEmpty()) // the host has started events in callbacks, while others were updated
    {
        result.note(startDeferredEvents());
        mActiveContainers.each([&](EventContainer *container) { result.note(container->refreshVirtualEvents()); });
    }
    result.note(applyPauses()); // events that have started in this update all begin in the same mixer block
    mListeners.clearChanges();
    result.note(updateModulatedProperties());
    destroyIdleBuses();
    destroyReleasedEvents();
    result.note(mSnapshotManager->update());
    if (mEngine->isProfiled())
        sumTimeUsage();
    if (mMemoryTracking)
        result.note(sumMemoryUsage());
    mPhase = HostCalls;

    if (timer) // measures only the event runtime, not the engine's own update
        timer->setPaused(true);
    result.note(mSystem->update());
    if (timer)
        timer->setPaused(false);
    return result;
}

// Adapts the lookahead to the time between two passes. Some devices request many mixer blocks in a row. There is no
// time for an update pass between these blocks, so each pass has to schedule events for all of them.
void PlaybackSystem::adaptLookahead(Ticks ticksSinceLastPass)
{
    constexpr Ticks kMaxGap = kTicksPerSecond; // a longer time between two passes means that the game has hung
    constexpr Ticks kShrinkDivisor = 64; // in each pass, the lookahead shrinks by 1 / kShrinkDivisor of its length
    mLookahead = std::max(
        {mMinLookahead, 2 * std::min(ticksSinceLastPass, kMaxGap / 2), mLookahead - mLookahead / kShrinkDivisor});
}

// Logs at most one warning a second.
void PlaybackSystem::reportLostLoops()
{
    if (mLostLoops == 0 || mMasterClock < mNextLostLoopReport)
        return;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "PlaybackSystem", "update",
             "%d endless loops have lost their channels to other sounds, and are silent until some are free. More of "
             "them play than maxchannels of System::initialize allows.\n",
             std::exchange(mLostLoops, 0));
    mNextLostLoopReport = mMasterClock + mRate.hz;
}

ZIRK_RESULT PlaybackSystem::startDeferredEvents()
{
    FirstFailure result;
    bool isAnyVirtual = false;
    // Starts only the events that wait now. Those that are deferred during this loop wait for the next call.
    for (int startsLeft = mDeferredStarts.count(); startsLeft > 0 && !mDeferredStarts.isEmpty(); --startsLeft)
    {
        EventInstance *event = mDeferredStarts.first();
        DeferredStarts::unlink(event);
        result.note(event->start());
        isAnyVirtual |= event->isVirtual();
    }
    // An event that was virtual when it last stopped still is. If there is room for it now, it must be heard from its
    // first sample on.
    if (isAnyVirtual)
        mActiveContainers.each([&](EventContainer *container) { result.note(container->refreshVirtualEvents()); });
    return result;
}

ZIRK_RESULT PlaybackSystem::finishStopsAfterFade()
{
    FirstFailure result;
    while (EventInstance *event = mFadingEvents.first())
    {
        if (!event->hasFadedOut(mMasterClock)) // the events that follow in the list have stopped later
            break;
        result.note(event->finishStop());
    }
    return result;
}

ZIRK_RESULT PlaybackSystem::updateModulatedProperties()
{
    FirstFailure result;
    // The list may change in the loop, because a modulated parameter may start and end events.
    mModulatedProperties.each(
        [&](PlaybackProperty *property)
        {
            bool isStillActive = false;
            result.note(property->applyModulators(/*changeClock*/ 0, &isStillActive));
            if (!isStillActive)
                IntrusiveList<PlaybackProperty, InModulatedProperties>::unlink(property);
        });
    return result;
}

// --- CPU time and memory.

void PlaybackSystem::sumTimeUsage()
{
    eachRootEvent([](EventInstance &event) { event.sumTimeUsage(); });
    if (mMasterBus)
        mMasterBus->sumTimeUsage();
}

ZIRK_RESULT PlaybackSystem::sumMemoryUsage()
{
    FirstFailure result;
    eachRootEvent([&](EventInstance &event) { result.note(event.sumMemoryUsage()); });
    if (mMasterBus)
        result.note(mMasterBus->sumMemoryUsage());
    mMixerBytes = mMasterBus ? mMasterBus->memoryUsage().inclusive : 0;
    mSampleBytes = mResourceLoader->usedBytes();
    return result;
}

// --- Events.

ZIRK_RESULT PlaybackSystem::getOrCreateContainer(const EventModel &model, EventContainer **container)
{
    *container = findContainer(model.mID);
    if (*container)
        return ZIRK_OK;
    Owned<EventContainer> created = make<EventContainer>(*this, model);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mContainers.insert(model.mID, created.get()));
    *container = created.release();
    return ZIRK_OK;
}

ZIRK_RESULT PlaybackSystem::createEventInstance(const Ref<EventModel> &id, EventInstance **instance)
{
    EventModel *model = mLookup->get(id);
    ZIRK_ASSERT(model, ZIRK_ERR_NOT_FOUND);
    Owned<EventInstance> created;
    ZIRK_TRY(EventInstance::create(*this, *model, nullptr, &created));
    *instance = created.release(); // the container owns the instance
    return ZIRK_OK;
}

void PlaybackSystem::destroyReleasedEvents()
{
    // Events that the host releases in callbacks of this loop wait until the next pass.
    mReleasedEvents.each(
        [](EventInstance *event)
        {
            if (DeferredStarts::isLinked(event)) // the event is about to play once more
                return;
            if (event->isFadingAfterStop()) // a later pass destroys the event, when the fade is over
                event->detachFromHost();
            else if (event->state() == EventInstance::State::Stopped)
                PoolDelete()(event);
        });
}

// Needs no memory, so that the runtime can also end when memory is short.
void PlaybackSystem::destroyAllEvents()
{
    for (auto container = mContainers.begin(); container.isValid(); container.advance())
        for (EventInstance *event = container->value->mInstances.first(); event;)
        {
            const bool isNested = event->parentEvent(); // the instrument that plays the event will destroy it
            EventInstance *next = container->value->mInstances.next(event);
            if (!isNested)
                PoolDelete()(event);
            // Other events in the list may have been destroyed together with the event.
            event = isNested ? next : container->value->mInstances.first();
        }
}

void PlaybackSystem::releaseAllEvents()
{
    eachRootEvent(
        [](EventInstance &event)
        {
            event.release();
            event.stop(StopMode_Immediate);
        });
}

ZIRK_RESULT PlaybackSystem::listEventsThrough(const BusInstance &bus, DynamicArray<EventInstance *> &events)
{
    FirstFailure result;
    eachEventThrough(bus, [&](EventInstance &event) { result.note(events.pushBack(&event)); });
    for (EventInstance *event : mDeferredStarts)
        if (event->state() == EventInstance::State::Stopped && event->isRoutedThrough(bus))
            result.note(events.pushBack(event));
    return result;
}

void PlaybackSystem::onInputBusDestroy(BusInstance &bus)
{
    eachEvent(
        [&](EventInstance &event)
        {
            if (event.inputBus() == &bus)
                event.detachInputBus();
        });
}

// --- The master bus.

ZIRK_RESULT PlaybackSystem::acquireMasterBus(const MasterBusModel &model)
{
    ZIRK_CHECK_TEXT(!mMasterBus, "mMasterBus == nullptr");
    ZIRK_TRY(acquireBusInstance(model.mID, nullptr, &mMasterBus));
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE(uint32_t(model.mSpeakerMode));
    if (mode == ZIRK_SPEAKERMODE_DEFAULT)
        ZIRK_TRY(mSystem->getSoftwareFormat(nullptr, &mode, nullptr));
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "PlaybackSystem", "acquireMasterBus", "Setting master channel group format to %d\n",
             int(mode));
    ZIRK::ChannelGroup *master;
    ZIRK::DSP *inputUnit;
    ZIRK_TRY(mSystem->getMasterChannelGroup(&master));
    ZIRK_TRY(master->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &inputUnit));
    return inputUnit->setChannelFormat(0, 0, mode);
}

void PlaybackSystem::relinquishMasterBus()
{
    if (BusInstance *bus = std::exchange(mMasterBus, nullptr))
        relinquishBusInstance(bus);
}

// --- Global parameters.

ZIRK_RESULT PlaybackSystem::ensureGlobalParameter(const ParameterModel &model, ParameterInstance **parameter)
{
    ParameterInstance *found = findGlobalParameter(model.mID);
    if (found && found->parameterModel().mID != model.mID) // the index finds parameters by their public IDs
    {
        const ParameterModel::PublicID id = model.calculatePublicID();
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "GlobalParameterShadowCollection", "addParameter",
                 "New parameter %s has the same id { %08x, %08x } as existing parameter %s\n", IDText(model.mID).text,
                 id.data1, id.data2, IDText(found->parameterModel().mID).text);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    if (!found)
    {
        Owned<ParameterInstance> created;
        ZIRK_TRY(mInstanceFactory->createParameterInstance(model, &created));
        ZIRK_TRY(mParameterIndex.add(*created));
        found = created.release();
        ZIRK_TRY(mGlobalParameters.pushBack(found));
    }
    give(parameter, found); // `parameter` may be null
    return ZIRK_OK;
}

void PlaybackSystem::destroyGlobalParameter(ParameterInstance *parameter)
{
    mParameterIndex.remove(*parameter);
    PoolDelete()(parameter);
}

ZIRK_RESULT PlaybackSystem::ensureGlobalParameterLayout(const ParameterLayoutModel &model)
{
    for (const ParameterLayoutInstance *layout : mGlobalLayouts)
        if (&layout->layoutModel() == &model)
            return ZIRK_OK;
    const ParameterModel *parameterModel = mLookup->get(model.mParameter);
    ZIRK_ASSERT_TEXT(parameterModel, "parameter", ZIRK_ERR_INTERNAL_FAULT);
    ParameterInstance *parameter;
    ZIRK_TRY(ensureGlobalParameter(*parameterModel, &parameter));
    Owned<ParameterLayoutInstance> layout;
    ZIRK_TRY(mInstanceFactory->createParameterLayoutInstance(model, *parameter, &layout));
    ZIRK_TRY(layout->startControllers());
    return mGlobalLayouts.pushBack(layout.release());
}

// --- Unloading of models.

void PlaybackSystem::destroyInstances(EventContainer &container)
{
    container.mIsUnloading = true;
    while (EventInstance *event = container.mInstances.first())
    {
        if (event->shadow() && !event->isReleasedByOwner())
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "PlaybackSystem", "onDestroyEvent",
                     "Destroying event instance '%x' due to event description %s unload\n", event->shadow()->handle(),
                     IDText(container.eventModel().mID).text);
        event->stop(StopMode_Immediate); // so that the host gets the STOPPED callback
        PoolDelete()(event);
    }
}

void PlaybackSystem::onBankUnload(const RuntimeBankModel &bank)
{
    // An event that is also in another loaded bank continues to play.
    for (const EventModel *event : bank.mModels.all<EventModel>())
        if (EventContainer *container = event->mBankCount == 1 ? findContainer(event->mID) : nullptr)
            destroyInstances(*container);
    if (const void *memory = bank.mFile.source().memory)
        eachRootEvent([&](EventInstance &event) { ZIRK_CHECK(event.returnProgrammerSoundsFrom(memory) == ZIRK_OK); });
}

ZIRK_RESULT PlaybackSystem::onBankLoaded()
{
    FirstFailure result;
    result.note(connectMissingParts());
    eachRootEvent([&](EventInstance &event) { result.note(event.connectMissingParts()); });
    for (ParameterLayoutInstance *layout : mGlobalLayouts)
        if (reconnectParameter(*layout))
            result.note(layout->startControllers());
    return result;
}

bool PlaybackSystem::reconnectParameter(ParameterLayoutInstance &layout)
{
    const ParameterModel *model = layout.parameter() ? nullptr : mLookup->find(layout.layoutModel().mParameter);
    ParameterInstance *parameter;
    if (!model || !model->isGlobal() || ensureGlobalParameter(*model, &parameter) != ZIRK_OK)
        return false;
    layout.attachParameter(*parameter);
    return true;
}

void PlaybackSystem::onModelUnload(ModelBase &model)
{
    if (const BusModel *bus = modelAs<BusModel>(&model))
        onBusUnload(*bus);
    else if (const EffectModel *effect = modelAs<EffectModel>(&model))
        onEffectUnload(*effect);
    else if (const VCAModel *vca = modelAs<VCAModel>(&model))
        onVCAUnload(*vca);
    else if (modelAs<EventModel>(&model))
    {
        EventContainer *container = findContainer(model.mID);
        if (!container)
            return;
        destroyInstances(*container);
        mContainers.find(model.mID).removeAndAdvance();
        PoolDelete()(container);
    }
    else if (const SnapshotModel *snapshot = modelAs<SnapshotModel>(&model))
        eachEvent(
            [&](EventInstance &event)
            {
                if (event.mSnapshot && &event.mSnapshot->snapshotModel() == snapshot)
                    event.mSnapshot.reset(); // the event continues without the snapshot
            });
    else if (modelAs<PlaylistInstrumentModel>(&model))
        mPlaylistOrders.remove(model.mID);
    else if (auto *parameterModel = modelAs<ParameterModel>(&model))
    {
        parameterModel->mAPIValue = ParameterModel::kNoValue; // a live update may keep the model for its next bank
        ParameterInstance *parameter = findGlobalParameter(model.mID);
        if (parameter && &parameter->parameterModel() == &model)
            destroyGlobalParameter(parameter);
    }
    else if (modelAs<ParameterLayoutModel>(&model))
        for (ParameterLayoutInstance *layout = mGlobalLayouts.first(); layout;)
        {
            ParameterLayoutInstance *next = mGlobalLayouts.next(layout);
            if (&layout->layoutModel() == &model)
                PoolDelete()(layout);
            layout = next;
        }
}
