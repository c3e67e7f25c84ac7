// Loads and unloads banks, and registers their models.
//
// A bank has two objects: the ShadowBank, to which the host has a handle, and the RuntimeBankModel with the models and
// the file. In names, the readers of a bank are other threads that still read its sound data while the bank is
// unloaded.
#include "channel/channelgroupi.h"
#include "command/markers.h"
#include "manager/bankfixups.h"
#include "manager/manager.h"
#include "model/effect.h"
#include "playback/bus.h"
#include "runtime/disk.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"
#include "system/systemi.h"

RuntimeBankModel *Manager::findBank(BankTag tag) const
{
    if (mHotswapBank && mHotswapBank->mBankTag == tag)
        return mHotswapBank.get();
    for (const ShadowBank *shadow : mBanks)
        if (shadow->mBank && shadow->mBank->mBankTag == tag)
            return shadow->mBank.get();
    return nullptr;
}

bool Manager::isLoaded(const ZIRK_GUID &id) const
{
    const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
    return findBank(id);
}

// --- Loading

ZIRK_RESULT Manager::addBank(uint32_t *handle)
{
    if (mIsReleasing)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Manager", "close",
                 "Bank was loaded after Quorin::System::release unloaded all banks. This may indicate a race between "
                 "user threads releasing the Quorin system and loading banks.\n");
        return ZIRK_ERR_BAD_HANDLE;
    }
    Owned<ShadowBank> shadow = make<ShadowBank>();
    ZIRK_ASSERT_TEXT(shadow, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mHandles.add(*shadow));
    *handle = shadow->mHandle;
    return mBanks.pushBack(shadow.release());
}

// Runs in the next update pass: passes the bank to the loader.
ZIRK_RESULT Manager::startLoadBank(ShadowBank &shadow, const BankSource &source, uint32_t loadFlags)
{
    loadFlags &= ~RuntimeBankModel::LiveUpdate; // this flag is only for banks that tools send
    if (mFlags & ZIRK_QUORIN_INIT_LIVE_UPDATE)
        loadFlags |= RuntimeBankModel::KeepHashes;
    const bool isEncrypted = !mEncryptionKey.isEmpty() && !(loadFlags & RuntimeBankModel::NotEncrypted);
    Owned<RuntimeBankModel> bank = make<RuntimeBankModel>(++mLastBankTag, loadFlags);
    ZIRK_RESULT result = ZIRK_ERR_NO_MEMORY;
    if (bank)
        result = bank->mFile.setSource(source, isEncrypted ? mEncryptionKey.text() : nullptr);
    else // otherwise, the bank frees the copies of the host's data
        BankSource(source).freeCopies();
    if (result == ZIRK_OK)
    {
        bank->mShadow = &shadow;
        shadow.mIsLoading = true;
        RuntimeBankModel *model = bank.get();
        {
            const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
            shadow.mBank = std::move(bank);
        }
        result = mBankLoader.queueBank({BankLoadEntry::Load, model});
    }
    if (result != ZIRK_OK)
        finishLoadBankShadow(shadow, result);
    return result;
}

ZIRK_RESULT Manager::updateBanks()
{
    FirstFailure result;
    mBankLoader.update();
    // A request counts as pending until its result is handled. The host's calls that wait for banks rely on this.
    for (BankLoadEntry entry; mBankLoader.popResult(&entry) == ZIRK_OK; mBankLoader.decrementPendingCount())
    {
        ShadowBank &shadow = *entry.bank->mShadow;
        if (entry.kind == BankLoadEntry::Load)
            finishLoadBankShadow(shadow, entry.result == ZIRK_OK ? finishLoadBank(*entry.bank) : entry.result);
        else
            result.note(unloadBankNow(shadow));
    }
    for (BankLoadEntry entry; mLiveUpdateLoader.popResult(&entry) == ZIRK_OK; mLiveUpdateLoader.decrementPendingCount())
        finishLiveUpdateBank(Owned<RuntimeBankModel>(entry.bank), entry.result);
    // An offline mixer is paused while a call of the host waits for the unload. A fade-out would then never end, so the
    // sounds are released without one.
    if (mBanksWaitingForReaders > 0 && mEngine->mMixesInUpdate && mEngine->mWaitingCalls > 0)
        result.note(mPlayback->mSoundLoader->releasePendingSounds(/*force*/ true));
    while (ShadowBank *shadow = findBankWithoutReaders())
        result.note(finishUnload(*shadow));
    return result;
}

ZIRK_RESULT Manager::finishLoadBank(RuntimeBankModel &bank)
{
    ZIRK_ASSERT_TEXT(bank.mID != ZIRK_GUID{}, "runtimeBank->id().isValid()", ZIRK_ERR_INTERNAL_FAULT);
    if (isLoaded(bank.mID))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Manager", "finishLoadBank", "Bank with guid %s has already been loaded\n",
                 IDText(bank.mID).text);
        return ZIRK_ERR_BANK_LOADED;
    }
    ZIRK_TRY(initEffects(bank));
    const ZIRK_RESULT result = registerBank(bank);
    if (result != ZIRK_OK) // removes the models that were registered before the failure
    {
        {
            const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
            setRegistered(bank, false);
        }
        releaseBankModels(bank);
        return result;
    }
    // Events from other banks may need sample data that only this bank contains. They load this data now.
    mModels.each<EventModel>(
        [](EventModel &event)
        {
            if (event.mAPIData->sampleLoadReferenceCount() > 0)
                if (const ZIRK_RESULT loadResult = event.mAPIData->onBankLoaded())
                    trace(loadResult, __FILE__, __LINE__);
        });
    return ZIRK_OK;
}

ZIRK_RESULT Manager::registerBank(RuntimeBankModel &bank)
{
    // Locked, so that the host finds all models of the bank or none.
    const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
    const bool hadMasterBus = mMasterBus;
    excludeDeletedModels(bank);
    ZIRK_TRY(mModels.add(bank.mModels, bank));
    ZIRK_TRY(convertToNewestVersion(bank));
    for (const EventModel *event : bank.mModels.all<EventModel>())
        ZIRK_TRY(checkEventParameterIDs(*event));
    ZIRK_TRY(setRegistered(bank, true));
    if (mMasterBus && !mPlayback->mMasterBus)
        ZIRK_TRY(mPlayback->acquireMasterBus(*mMasterBus));
    ZIRK_CHECK(mPlayback->onBankLoaded() == ZIRK_OK); // a failure in playing instances doesn't make the load fail
    if (!mMasterBus)
        return ZIRK_OK;
    if (hadMasterBus)
        return instantiateGlobalParameters(bank);
    // Global parameters need the master bus. So the global parameters of banks that were loaded before the master bus
    // are created now.
    FirstFailure result;
    eachBank(
        [&](const ShadowBank &shadow)
        {
            if (shadow.mBank->mIsRegistered)
                result.note(instantiateGlobalParameters(*shadow.mBank));
        });
    return result;
}

ZIRK_RESULT Manager::setRegistered(RuntimeBankModel &bank, bool registered)
{
    if (std::exchange(bank.mIsRegistered, registered) == registered)
        return ZIRK_OK;
    return registered ? mRegisteredBanks.insert(bank.mID, &bank) : mRegisteredBanks.remove(bank.mID);
}

ZIRK_RESULT Manager::convertToNewestVersion(RuntimeBankModel &bank, const HotSwapLookup *liveUpdate)
{
    if (mMasterBus)
        ZIRK_TRY(fixUpSpeakerModes(bank, mModels, *mMasterBus));
    // The speaker modes depend on the master bus. So the modes of banks that were loaded before the master bus are set
    // now. If this fails, the load of the present bank still succeeds.
    if (mMasterBus && bank.mHasGlobalMasterBus)
        eachBank(
            [&](const ShadowBank &shadow)
            {
                if (shadow.mBank->mIsRegistered)
                    ZIRK_CHECK(fixUpSpeakerModes(*shadow.mBank, mModels, *mMasterBus) == ZIRK_OK);
            });
    return fixUpBank(bank, mModels, liveUpdate);
}

// Connects the effects of the bank with the DSP units that they use. Fails if a plugin is missing, unless the host
// allows this.
ZIRK_RESULT Manager::initEffects(RuntimeBankModel &bank)
{
    const bool allowsMissingPlugins = mFlags & ZIRK_QUORIN_INIT_ALLOW_MISSING_PLUGINS;
    for (BuiltInEffectModel *effect : bank.mModels.all<BuiltInEffectModel>())
        ZIRK_TRY(effect->init(mSystem));
    for (PluginEffectModel *effect : bank.mModels.all<PluginEffectModel>())
    {
        const ZIRK_RESULT result = effect->init(mSystem, allowsMissingPlugins);
        if (result != ZIRK_ERR_PLUGIN_OTHER && result != ZIRK_ERR_PLUGIN_UNAVAILABLE)
        {
            ZIRK_TRY(result);
            continue;
        }
        if (!allowsMissingPlugins)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "PostLoad", "initPluginEffects",
                     "DSP plugin returned an error, bank will not load properly.\n");
            return result;
        }
        ZIRK_LOG(result == ZIRK_ERR_PLUGIN_OTHER ? ZIRK_DEBUG_LEVEL_WARNING : ZIRK_DEBUG_LEVEL_LOG, "PostLoad",
                 "initPluginEffects", "Creating stub DSP plugin model and continuing.\n");
    }
    return ZIRK_OK;
}

ZIRK_RESULT Manager::checkEventParameterIDs(const EventModel &event)
{
    const DynamicArray<ParameterModel::PublicID> &ids = event.mParameterIds;
    for (int i = 0; i < ids.count(); ++i)
        for (int j = i + 1; j < ids.count(); ++j)
            if (ids[i] == ids[j])
            {
                ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "PostLoad", "checkEventParameterIDs",
                         "Event %s has a duplicate parameter id { %08x, %08x } at indices %d and %d\n",
                         IDText(event.mID).text, ids[i].data1, ids[i].data2, i, j);
                return ZIRK_ERR_INTERNAL_FAULT;
            }
    return ZIRK_OK;
}

ZIRK_RESULT Manager::instantiateGlobalParameters(const RuntimeBankModel &bank)
{
    for (const ParameterModel *parameter : bank.mModels.all<ParameterModel>())
        if (parameter->isGlobal())
            ZIRK_TRY(mPlayback->ensureGlobalParameter(*parameter));
    for (const ParameterLayoutModel *layout : bank.mModels.all<ParameterLayoutModel>())
        if (layout->mFlags & ParameterLayoutModel::Global)
            ZIRK_TRY(mPlayback->ensureGlobalParameterLayout(*layout));
    return ZIRK_OK;
}

// Ends a load, also one that has failed: passes the result to the host and to running captures.
void Manager::finishLoadBankShadow(ShadowBank &shadow, ZIRK_RESULT result)
{
    const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
    const ZIRK_GUID id = result == ZIRK_OK ? shadow.mBank->mID : ZIRK_GUID{};
    ZIRK_CHECK(addToCaptures<BankLoadedMarker>(handle(), id, shadow.mHandle, result) == ZIRK_OK);
    if (result == ZIRK_OK)
        shadow.retainPreloadedData(); // loads the samples of events that need them as soon as the bank is loaded
    shadow.mLoadResult = result;
    if (shadow.mState != ZIRK_QUORIN_LOADING_STATE_UNLOADING && !shadow.mIsUnloading)
        shadow.mState = result == ZIRK_OK ? ZIRK_QUORIN_LOADING_STATE_LOADED : ZIRK_QUORIN_LOADING_STATE_ERROR;
    shadow.mIsLoading = false;
}

// --- Models. The registry (mModels) calls these functions when it adds or removes a model.

ZIRK_RESULT Manager::onRegistered(ModelBase &model, RuntimeBankModel &bank)
{
    if (EventModel *event = modelAs<EventModel>(&model))
    {
        event->mAPIData = make<EventModelAPIData>(*event, *this);
        ZIRK_ASSERT_TEXT(event->mAPIData, "_memory", ZIRK_ERR_NO_MEMORY);
        return event->mAPIData->addOwnerBank(bank.mBankTag); // notes that this bank contains the event
    }
    if (MasterBusModel *bus = modelAs<MasterBusModel>(&model); bus && bus->isGlobal())
    {
        // All banks must belong to the same mixer. The load of a bank with another master bus fails.
        ZIRK_ASSERT_TEXT(!mMasterBus, "!mManager->masterBus()", ZIRK_ERR_INTERNAL_FAULT);
        mMasterBus = bus;
    }
    return ZIRK_OK;
}

ZIRK_RESULT Manager::onDuplicateModel(ModelBase &model, ModelBase &duplicate, RuntimeBankModel &bank)
{
    if (EventModel *event = modelAs<EventModel>(&model))
        return event->mAPIData->addOwnerBank(bank.mBankTag);
    if (MasterBusModel *bus = modelAs<MasterBusModel>(&model); bus && bus->isGlobal() && !mMasterBus)
        mMasterBus = bus; // until now, only the hotswap bank contained this bus
    if (BankWaveformResourceModel *waveform = modelAs<BankWaveformResourceModel>(&model))
        return waveform->addBankSource(static_cast<const BankWaveformResourceModel &>(duplicate));
    return ZIRK_OK;
}

void Manager::onModelUnload(ModelBase &model)
{
    // This lock is held until afterModelUnload.
    mModelRemovalLock.emplace(*mAsyncManager);
    if (&model == mMasterBus)
        mMasterBus = nullptr;
    if (mPlayback->mMasterBus && &mPlayback->mMasterBus->busModel() == &model)
        mPlayback->relinquishMasterBus(); // removes the reference to the playing master bus
    mPlayback->onModelUnload(model);
    // The waveform's loaded data refers to the model, which is about to be deleted.
    if (auto *waveform = modelAs<WaveformResourceModel>(&model); waveform && waveform->mInstance)
        ZIRK_CHECK(waveform->mInstance->waveformSourceDestroyed() == ZIRK_OK);
}

void Manager::afterModelUnload()
{
    mModelRemovalLock.reset();
}

BankModels *Manager::findOtherBank(const ModelBase &model, const BankModels &excluded)
{
    for (const ShadowBank *shadow : mBanks)
        if (shadow->mBank && shadow->mBank->mIsRegistered && &shadow->mBank->mModels != &excluded &&
            shadow->mBank->mModels.has(model))
            return &shadow->mBank->mModels;
    return model.mIsInHotswapBank && &mHotswapBank->mModels != &excluded ? &mHotswapBank->mModels : nullptr;
}

// --- Unloading

ZIRK_RESULT Manager::unloadBank(ShadowBank &shadow)
{
    if (shadow.mIsUnloading)
        return ZIRK_OK;
    // The unload must wait as long as the loader reads the bank, and as long as playing events or a callback may be
    // using the bank. (While mPhase is HostCalls, no event is being updated.) A queued unload is done in a later update
    // pass, and makes the loader stop reading the bank. The unload goes to the front of the queue, unless the bank is
    // still loading.
    if (shadow.mBank &&
        (shadow.mIsLoading || mPlayback->mPhase != PlaybackCore::HostCalls || mAsyncManager->isInHostCallback()))
    {
        const ZIRK_RESULT result =
            mBankLoader.queueBank({BankLoadEntry::Unload, shadow.mBank.get()}, /*atFront*/ !shadow.mIsLoading);
        shadow.mIsUnloading = result == ZIRK_OK; // after a failure, the host may try again
        return result;
    }
    return unloadBankNow(shadow);
}

// Stops what plays from the bank, and removes the bank's models. After that, threads that load sounds may still be
// reading the bank's data, and the game must not wait for these threads. If the bank is a file, the unload ends now,
// and the RuntimeBankModel is deleted when no thread reads the file any more.
//
// If the bank's data belongs to the host (memory, or user data of callbacks), the host may free the data as soon as it
// is told that the bank is unloaded. So the unload ends in a later pass, when no thread reads the data any more.
//
// Continues after a failure, and returns the first failure.
ZIRK_RESULT Manager::unloadBankNow(ShadowBank &shadow)
{
    FirstFailure result;
    shadow.mIsUnloading = true; // set first, because a callback may request the unload again
    if (shadow.mBank)
    {
        {
            const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
            shadow.releasePreloadedData();
            shadow.releaseSampleData();
            shadow.mSampleLoadCount = 0;
            shadow.mLoadResult = ZIRK_ERR_NOT_YET_READY;
            setRegistered(*shadow.mBank, false);
        }
        mPlayback->onBankUnload(*shadow.mBank); // ends the events that only this bank contains
        result.note(mPlayback->mResourceLoader->cancelBank(*shadow.mBank));
        result.note(releaseBankModels(*shadow.mBank));
        // Again, because callbacks may have requested more samples of the bank meanwhile.
        result.note(mPlayback->mResourceLoader->cancelBank(*shadow.mBank));
        result.note(mPlayback->mSoundLoader->update()); // releases sounds that no thread reads any more
        if (!mIsReleasing && isHostDataInUse(*shadow.mBank))
        {
            mBanksWaitingForReaders += !std::exchange(shadow.mIsWaitingForReaders, true);
            return result;
        }
        const DiskLoan loan; // lets other threads read from the disk while this thread waits for them
        for (; isHostDataInUse(*shadow.mBank); ZIRK_OS_Time_Sleep(1))
            result.note(mPlayback->mSoundLoader->releasePendingSounds(/*force*/ true));
    }
    result.note(finishUnload(shadow));
    return result;
}

ShadowBank *Manager::findBankWithoutReaders() const
{
    if (mBanksWaitingForReaders == 0)
        return nullptr;
    const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
    for (ShadowBank *shadow : mBanks)
        if (shadow->mIsWaitingForReaders && !isHostDataInUse(*shadow->mBank))
            return shadow;
    return nullptr;
}

ZIRK_RESULT Manager::finishUnload(ShadowBank &shadow)
{
    if (shadow.mBank)
    {
        RuntimeBankModel *unloadedBank; // deleted after the lock is released, because its memory may be large
        {
            const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
            unloadedBank = shadow.mBank.release();
        }
        if (mIsReleasing)
            ZIRK_CHECK(mBanksOfHostSounds.pushBack(unloadedBank) == ZIRK_OK);
        deleteWhenUnused(unloadedBank);
    }
    const ZIRK_RESULT result =
        executeSystemCallback(ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED, hostPointerOf<void>(shadow.mHandle));
    // isLoadingBanks must return true until the shadow is deleted, so the counter changes last.
    const bool wasWaitingForReaders = shadow.mIsWaitingForReaders;
    destroyShadow(shadow);
    mBanksWaitingForReaders -= wasWaitingForReaders;
    return result;
}

bool Manager::isHostDataInUse(const RuntimeBankModel &bank) const
{
    return bank.mFile.location() != BankSource::File &&
           (bank.isInUse() || mEngine->isOpeningFrom(bank.mFile.hostData())); // the latter: the host's own sounds
}

// The models that other banks also contain stay, and use the sample data of those banks from now on.
ZIRK_RESULT Manager::releaseBankModels(RuntimeBankModel &bank)
{
    FirstFailure result;
    {
        const AsyncManager::EngineAndApiLockScope lock(
            *mAsyncManager); // the host may be listing the models of other banks
        result.note(mModels.keepModelsStillNeeded(bank.mModels));
    }
    mModels.remove(bank.mModels);
    // Only the update pass uses the waveforms' lists of banks, so this needs no lock. The API lock must not even be
    // held here: removeBankSource may wait for a read through the host's file callbacks, and these may need the lock.
    for (BankWaveformResourceModel *waveform : bank.mModels.all<BankWaveformResourceModel>())
        result.note(waveform->removeBankSource(bank));
    const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
    for (EventModel *event : bank.mModels.all<EventModel>())
        result.note(event->mAPIData->removeOwnerBank(bank.mBankTag));
    // Events of other banks that use sample data of this bank now look for the data in other banks.
    while (!bank.mDependentEvents.isEmpty())
    {
        EventModel *event = bank.mDependentEvents.last();
        bank.mDependentEvents.removeAt(bank.mDependentEvents.count() - 1);
        result.note(event->mAPIData->removeDependentBank(bank.mBankTag));
    }
    // If the load has failed, this function is called again when the host unloads the bank. For the second call, the
    // lists must be empty.
    for (DynamicArray<ModelBase *> &models : bank.mModels.mLists)
        models.clear();
    return result;
}

void Manager::destroyShadow(ShadowBank &shadow)
{
    const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
    mHandles.remove(shadow);
    IntrusiveList<ShadowBank>::unlink(&shadow);
    PoolDelete()(&shadow);
}

ZIRK_RESULT Manager::fadeOutEngine()
{
    ZIRK::ChannelGroup *master;
    ZIRK_TRY(mSystem->getMasterChannelGroup(&master));
    return callLocked(&ChannelGroupI::fadeOut, master);
}

ZIRK_RESULT Manager::unloadAll()
{
    FirstFailure result;
    // A release also stops the sounds that the host has started itself, because their data may be in one of the banks.
    // Between the fade-out and the end of the events there must be no update pass: it would start endless loops again.
    if (mIsReleasing)
        result.note(fadeOutEngine());
    mPlayback->releaseAllEvents();
    DynamicArray<uint32_t> handles; // not pointers: a callback may unload banks, too
    {
        const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
        for (const ShadowBank *shadow : mBanks)
            if (shadow->hasLoadBegun()) // the host has requested the other banks after its call of unloadAll
                ZIRK_TRY(handles.pushBack(shadow->mHandle));
    }
    for (uint32_t handle : handles)
        if (ShadowBank *shadow = findObject<ShadowBank>(handle))
            result.note(unloadBank(*shadow));
    return result;
}
