// Live update: an authoring tool sends a bank with the models that an author has changed. Their content replaces the
// content of the loaded models, and playing instances change without a gap. Errors in the bank are only logged, and the
// game continues.
#include "manager/bankfixups.h"
#include "manager/manager.h"
#include "manager/runtimetools.h"
#include "model/effect.h"
#include "model/modulator.h"
#include "runtime/firstfailure.h"

ZIRK_RESULT Manager::receiveLiveUpdateBank(const char *path)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Manager", "receiveLiveUpdateBank", "Received live update bank path: %s\n", path);
    Owned<RuntimeBankModel> bank =
        make<RuntimeBankModel>(++mLastBankTag, RuntimeBankModel::LiveUpdate | RuntimeBankModel::KeepHashes);
    ZIRK_ASSERT_TEXT(bank, "_memory", ZIRK_ERR_NO_MEMORY);
    if (!mLiveUpdateLoader.isInitialized())
        ZIRK_TRY(mLiveUpdateLoader.init(mSystem, true));
    ZIRK_TRY(bank->mFile.setSource({.location = BankSource::File, .path = path}, nullptr));
    ZIRK_TRY(mLiveUpdateLoader.queueBank({BankLoadEntry::Load, bank.get()}));
    bank.release();
    return ZIRK_OK;
}

void Manager::finishLiveUpdateBank(Owned<RuntimeBankModel> bank, ZIRK_RESULT result)
{
    if (result == ZIRK_OK)
        result = checkLiveUpdateBank(*bank);
    if (result == ZIRK_OK)
        result = initEffects(*bank);
    if (result == ZIRK_OK)
        result = hotswapModels(*bank);
    if (result != ZIRK_OK)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "Manager", "finishLoadBank", "Live update failed (error %d)\n", int(result));
}

// --- The models

// Refuses the whole bank if one of its models can't replace the loaded model with the same ID during playback.
ZIRK_RESULT Manager::checkLiveUpdateBank(const RuntimeBankModel &bank)
{
    for (const MasterBusModel *bus : bank.mModels.all<MasterBusModel>())
        if (mMasterBus && bus->isGlobal() && bus->mID != mMasterBus->mID)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Manager", "finishLoadBank",
                     "Hotswap bank global master bus ID does not match runtime global master bus ID.\n");
            if (mTools)
                mTools->ignoreLiveUpdates();
            return ZIRK_ERR_FILE_LOAD;
        }
    for (const BuiltInEffectModel *effect : bank.mModels.all<BuiltInEffectModel>())
        if (const auto *loaded = mModels.find<BuiltInEffectModel>(effect->mID))
            ZIRK_ASSERT_TEXT(effect->mDSPType == loaded->mDSPType, "obj->DSPType() == existing->DSPType()",
                             ZIRK_ERR_INTERNAL_FAULT);
    for (const ModulatorModel *modulator : bank.mModels.all<ModulatorModel>())
        if (const auto *loaded = mModels.find<ModulatorModel>(modulator->mID))
            ZIRK_ASSERT(loaded->mKind == modulator->mKind, ZIRK_ERR_INTERNAL_FAULT);
    for (const EventModel *event : bank.mModels.all<EventModel>())
        ZIRK_TRY(checkEventParameterIDs(*event));
    return ZIRK_OK;
}

// Continues after a failure, because the models would not fit together if only some of them were updated.
ZIRK_RESULT Manager::hotswapModels(RuntimeBankModel &bank)
{
    FirstFailure result;
    const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager); // so that the host sees all changes or none
    if (!mHotswapBank)
        mHotswapBank = make<RuntimeBankModel>(++mLastBankTag, RuntimeBankModel::LiveUpdate);
    ZIRK_ASSERT(mHotswapBank, ZIRK_ERR_NO_MEMORY);
    mHotswapBank->mModels.mIsHotswapBank = true;
    result.note(processModelDeleteInfo(bank));
    removeUnchangedWaveforms(bank);

    HotSwapLookup lookup; // receives the old version of each changed model
    result.note(mModels.replace(bank.mModels, mHotswapBank->mModels, *mHotswapBank, lookup));
    result.note(convertToNewestVersion(bank, &lookup));
    result.note(processModelRefreshInfo(bank, lookup));
    mModels.each<EventModel>([&](EventModel &event) { result.note(event.mAPIData->hotswapModels(lookup)); });
    // Updates the shadows before the playing instances. While an instance is updated, it may call the host, and the
    // host may then read the shadows.
    mModels.each<EventModel>(
        [&](EventModel &event)
        {
            if (event.mAPIData->mShadow)
                event.mAPIData->mShadow->hotswapModels();
        });
    if (mMasterBus && !mPlayback->mMasterBus)
        result.note(mPlayback->acquireMasterBus(*mMasterBus));
    result.note(mPlayback->hotswapModels(lookup));
    result.note(mPlayback->onBankLoaded()); // connects playing objects to models that were missing until now
    if (mMasterBus)
        result.note(instantiateGlobalParameters(bank));
    // If a changed waveform is a separate file, frees the data that was loaded from the old file. This data refers to
    // the old version of the model, which is deleted at the end of this function.
    for (const LooseWaveformResourceModel *waveform : bank.mModels.all<LooseWaveformResourceModel>())
        if (const LooseWaveformResourceModel *oldWaveform = lookup.oldVersion(*waveform);
            oldWaveform && oldWaveform->mInstance)
            result.note(oldWaveform->mInstance->waveformSourceDestroyed());

    // The author has muted or unmuted these buses in the authoring tool. A "marked" bus is muted.
    for (const ZIRK_GUID &bus : bank.mUnmutedBuses)
        result.note(mPlayback->setModelMarked(bus, false));
    for (const ZIRK_GUID &bus : bank.mMutedBuses)
        result.note(mPlayback->setModelMarked(bus, true));
    result.note(removeDeletedModels(bank));
    return result;
}

// A live update may contain waveforms in separate files. Removes those whose sound is the same as in a loaded bank, so
// that instruments continue to play the data in that bank.
void Manager::removeUnchangedWaveforms(RuntimeBankModel &bank) const
{
    DynamicArray<ModelBase *> &waveforms = bank.mModels.mLists[int(ModelType::LooseWaveformResource)];
    for (int i = waveforms.count() - 1; i >= 0; --i)
    {
        const ZIRK_GUID id = waveforms[i]->mID;
        const auto *loaded = mModels.find<BankWaveformResourceModel>(id);
        if (!loaded || !loaded->mSource.mBank || mModels.find<LooseWaveformResourceModel>(id))
            continue;
        const uint32_t *newHash = bank.findModelHash(id), *loadedHash = loaded->mSource.mBank->findModelHash(id);
        if (!newHash || !loadedHash || *newHash != *loadedHash)
            continue;
        PoolDelete()(waveforms[i]);
        waveforms.removeAt(i);
    }
}

ZIRK_RESULT Manager::processModelRefreshInfo(const RuntimeBankModel &bank, HotSwapLookup &lookup) const
{
    constexpr TypeSet kRefreshable = {ModelType::InputBus,
                                      ModelType::GroupBus,
                                      ModelType::ReturnBus,
                                      ModelType::MasterBus,
                                      ModelType::MultiInstrument,
                                      ModelType::Event,
                                      ModelType::VCA,
                                      ModelType::Parameter,
                                      ModelType::ScattererInstrument,
                                      ModelType::ParameterLayout};
    for (const RuntimeBankModel::ModelRecord &record : bank.mRefreshedModels)
    {
        const bool isRefreshable = kRefreshable.has(record.type);
        ZIRK_CHECK_TEXT(isRefreshable, "!\"Model refresh list entry has unsupported model type\"");
        const ModelBase *model = isRefreshable ? mModels.find({record.type}, record.id) : nullptr;
        if (model && !lookup.contains(*model))
            ZIRK_TRY(lookup.addNew(*model));
    }
    return ZIRK_OK;
}

void Manager::releaseHotswapBank()
{
    if (!mHotswapBank)
        return;
    {
        const AsyncManager::EngineAndApiLockScope lock(*mAsyncManager);
        ZIRK_CHECK(mModels.keepModelsStillNeeded(mHotswapBank->mModels) == ZIRK_OK);
    }
    mModels.removeHotswapBank(mHotswapBank->mModels);
    mHotswapBank.reset();
}

// --- Models that an author has deleted

// Models of these classes are removed from the loaded banks, and are also left out of banks that are loaded later.
// Their IDs are stored in mDeletedModelIDs.
static constexpr TypeSet kRememberedDeletions = {
    ModelType::VCA,       ModelType::Event,           ModelType::Snapshot,
    ModelType::InputBus,  ModelType::GroupBus,        ModelType::ReturnBus,
    ModelType::MasterBus, ModelType::EventInstrument, ModelType::ParameterLayout};
// Models of these classes stay in their banks. The live update also contains the buses that no longer use them.
static constexpr TypeSet kIgnoredDeletions = {ModelType::OutputPort, ModelType::SideChainEffect,
                                              ModelType::SpectralSideChainEffect};

ZIRK_RESULT Manager::processModelDeleteInfo(const RuntimeBankModel &bank)
{
    for (const RuntimeBankModel::ModelRecord &record : bank.mDeletedModels)
        if (kRememberedDeletions.has(record.type))
            ZIRK_TRY(mDeletedModelIDs.forceInsert(record.id, record.type));
        else
            ZIRK_CHECK_TEXT(kIgnoredDeletions.has(record.type), "!\"Delete record has unsupported model type\"");
    // If the live update contains a model that was deleted earlier, the author has restored this model.
    for (const DynamicArray<ModelBase *> &models : bank.mModels.mLists)
        for (const ModelBase *model : models)
            if (model->isA(kRememberedDeletions))
                mDeletedModelIDs.remove(model->mID);
    return ZIRK_OK;
}

// Called after a live update: removes the models that the author has deleted. They are removed from all loaded banks.
ZIRK_RESULT Manager::removeDeletedModels(const RuntimeBankModel &bank)
{
    FirstFailure result;
    for (const RuntimeBankModel::ModelRecord &record : bank.mDeletedModels)
    {
        ModelBase *model = kRememberedDeletions.has(record.type) ? mModels.find({record.type}, record.id) : nullptr;
        if (model && !bank.mModels.find({record.type}, record.id))
            result.note(removeDeletedModel(*model));
    }
    return result;
}

ZIRK_RESULT Manager::removeDeletedModel(ModelBase &model)
{
    const int type = int(model.mType);
    eachBank(
        [&](ShadowBank &shadow)
        {
            if (shadow.mBank->mIsRegistered) // the loader may still be reading a bank that isn't registered
                shadow.mBank->mModels.mLists[type].remove(&model);
        });
    mHotswapBank->mModels.mLists[type].remove(&model);
    const BusModel *bus = modelAs<BusModel>(&model);
    if (model.mType == ModelType::Event || model.mType == ModelType::VCA || (bus && bus->isGlobal()))
        mModels.destroy(&model); // also stops the instances that play the model
    else
        mModels.removeWithoutStopping(model); // instances that play the model continue
    return ZIRK_OK;
}

void Manager::excludeDeletedModels(RuntimeBankModel &bank) const
{
    if (mDeletedModelIDs.isEmpty())
        return;
    for (DynamicArray<ModelBase *> &models : bank.mModels.mLists)
        for (int i = models.count() - 1; i >= 0; --i)
            if (mDeletedModelIDs.contains(models[i]->mID) && mDeletedModelIDs.get(models[i]->mID) == models[i]->mType)
            {
                PoolDelete()(models[i]);
                models.removeAt(i);
            }
}
