/*
 * Keeps one shared copy of each model for the banks that contain it, and decides when that copy
 * goes. Models are read into the lists of a BankModels, which owns them until `add` puts them into
 * the registry's tables; a copy whose ID is already there gives way to the registered model.
 * mBankCount and mIsInHotswapBank record who still contains a model, and one with neither counts
 * as unregistered. To unload a bank, call keepModelsStillNeeded first, then `remove`. Live updates
 * go through `replace`, which records new and changed models in the hotswap bank.
 */
#include "model/registry.h"

#include "model/bus.h"
#include "runtime/debug.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

// The order of the models in each list of a bank: by ID.
static bool isModelBefore(const ModelBase *a, const ModelBase *b)
{
    return isBefore(a->mID, b->mID);
}

BankModels::~BankModels()
{
    // After ModelRegistry::remove, the lists may hold models that other banks have deleted since,
    // so even reading their mBankCount could touch freed memory.
    if (!mOwnsModels)
        return;
    deleteUnregistered();
}

void BankModels::deleteUnregistered()
{
    for (DynamicArray<ModelBase *> &models : mLists)
    {
        // Compacts the list in place. keptCount can't overtake the read position, and the order by
        // ID survives, which the binary searches need.
        int keptCount = 0;
        for (ModelBase *model : models)
            if (model->mBankCount || model->mIsInHotswapBank) // the model is in the registry
                models[keptCount++] = model;
            else
                PoolDelete()(model);
        models.resize(keptCount);
    }
}

ZIRK_RESULT BankModels::addRegistered(ModelBase &model)
{
    DynamicArray<ModelBase *> &models = mLists[int(model.mType)];
    const auto position = std::lower_bound(models.begin(), models.end(), &model, isModelBefore);
    if (position != models.end() && *position == &model)
        return ZIRK_OK;
    // The insertion comes before the count is raised, so a failure leaves no count for a bank that
    // doesn't list the model.
    ZIRK_TRY(models.insertAt(int(position - models.begin()), &model));
    mIsHotswapBank ? void(model.mIsInHotswapBank = true) : void(++model.mBankCount);
    return ZIRK_OK;
}

void BankModels::readList(BankStream &s, const char *id, ModelType type, Owned<ModelBase> (*readNext)(BankStream &))
{
    const BankScope list{s, "LIST", id};
    DynamicArray<ModelBase *> &models = mLists[int(type)];
    uint32_t remainingCount = 0;
    s.serializeCount(remainingCount);
    // Reserves memory for `remainingCount` models, unless the file is too short to contain so many.
    constexpr uint64_t kMinimumModelSize = 24; // bytes in the file
    // The constant makes the product 64 bits wide, so a huge count can't wrap round to a small
    // size: 4,294,967,295 models ask for about 103 GB.
    s.require(s.mayHaveBytesLeft(remainingCount * kMinimumModelSize), ZIRK_ERR_FILE_MISSING);
    if (s.mResult == ZIRK_OK)
        s.require(models.reserve(int(remainingCount)) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
    while (remainingCount-- && s.mResult == ZIRK_OK)
    {
        Owned<ModelBase> model = readNext(s);
        s.check(model || s.mResult != ZIRK_OK, "_memory", ZIRK_ERR_NO_MEMORY);
        if (model && s.mResult == ZIRK_OK)
            s.require(models.pushBack(model.get()) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
        // Until the list has the model, `model` owns it. If reading or pushBack has failed, it is
        // deleted at the end of this pass.
        if (s.mResult == ZIRK_OK)
            model.release();
    }
    if (!std::is_sorted(models.begin(), models.end(), isModelBefore))
        std::sort(models.begin(), models.end(), isModelBefore);
    // In a sorted list, equal IDs are neighbours. For the IDs 2, 5, 5, 9, the search stops at the
    // pair 5, 5, because the left model isn't before the right one.
    const auto duplicate = std::adjacent_find(models.begin(), models.end(),
                                              [](const auto &a, const auto &b) { return !isModelBefore(a, b); });
    s.require(duplicate == models.end(), ZIRK_ERR_INTERNAL_FAULT);
}

ModelBase *BankModels::find(TypeSet types, const ZIRK_GUID &id) const
{
    const auto isBeforeID = [](const ModelBase *model, const ZIRK_GUID &other) { return isBefore(model->mID, other); };
    for (int type = 0; type < kModelTypes; ++type)
    {
        const DynamicArray<ModelBase *> &models = mLists[type];
        if (!types.has(ModelType(type)) || models.isEmpty())
            continue;
        const auto found = std::lower_bound(models.begin(), models.end(), id, isBeforeID);
        if (found != models.end() && (*found)->mID == id)
            return *found;
    }
    return nullptr;
}

ZIRK_RESULT ModelRegistry::init(Owner *owner)
{
    mOwner = owner;
    ZIRK_TRY(mLock.create());
    return ZIRK_OK;
}

ModelBase *ModelRegistry::find(TypeSet types, const ZIRK_GUID &id) const
{
    // Visits the set bits from the lowest up: for binary 10100, it searches table 2, clears that
    // bit, searches table 4, and stops at 0.
    for (uint32_t remainingTypes = types.bits; remainingTypes; remainingTypes &= remainingTypes - 1)
        if (ModelBase *model = mModels[std::countr_zero(remainingTypes)].get(id))
            return model;
    return nullptr;
}

void ModelRegistry::reportMissing(const char *name, const ZIRK_GUID &id)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ObjectLookup", "get", "Lookup failed for %s: %s\n", name, IDText(id).text);
}

ZIRK_RESULT ModelRegistry::add(BankModels &models, RuntimeBankModel &bank)
{
    // Adds each model after the models to which it refers.
    for (int i = int(std::size(kRemovalOrder)) - 1; i >= 0; --i)
    {
        const int type = int(kRemovalOrder[i]);
        for (ModelBase *&model : models.mLists[type])
        {
            ModelBase *registered = nullptr;
            {
                const CritScope lock(mLock);
                ZIRK_TRY(mModels[type].findOrInsert(model->mID, model, &registered));
            }
            if (!registered)
            {
                // The count is set before the owner is asked. If onRegistered fails, `remove` then
                // sees a registered model and takes it out of the table. Models not yet reached
                // still have a count of 0 and are deleted without notifying the owner.
                model->mBankCount = 1;
                ZIRK_TRY(mOwner->onRegistered(*model, bank));
                continue;
            }
            ++registered->mBankCount;
            // The list entry now points to the registered model; the copy lives until the end of
            // this pass, after the owner's call.
            const Owned<ModelBase> duplicate(std::exchange(model, registered));
            ZIRK_TRY(mOwner->onDuplicateModel(*registered, *duplicate, bank));
        }
    }
    return ZIRK_OK;
}

void ModelRegistry::remove(BankModels &models)
{
    models.mOwnsModels = false;
    for (ModelType type : kRemovalOrder)
    {
        DynamicArray<ModelBase *> &modelsOfType = models.mLists[int(type)];
        int keptCount = 0;
        for (ModelBase *model : modelsOfType)
            if (!removeIfInNoOtherBank(model))
                modelsOfType[keptCount++] = model;
        modelsOfType.resize(keptCount);
    }
}

// keepModelsStillNeeded doesn't add models of these types to another bank. An instrument that plays an event looks for
// the event each time, and can do without it. Sample data can't move to another file.
static constexpr TypeSet kTypesBoundToBank = {ModelType::Event, ModelType::BankWaveformResource};

// Collects the IDs of all models that `model` refers to: those that are written when the model is serialised.
static ZIRK_RESULT listReferences(ModelBase &model, DynamicArray<ZIRK_GUID> &ids)
{
    ZIRK_TRY(ids.removeAll());
    BankStream s({});
    s.mWrittenIDs = &ids;
    model.serialize(s);
    return s.mResult;
}

// Works through a list of models still to be searched, taking the last one each time. The search
// ends only if mayAdd refuses models that `bank` already contains, as the conditions of both
// callers do. If A and B refer to each other, A is in the bank from the start, and B is refused
// once it has been added.
template <class Condition>
ZIRK_RESULT ModelRegistry::addReferencedModels(ModelBase &model, BankModels &bank, Condition mayAdd) const
{
    FirstFailure result;
    LocalArray<ModelBase *, 64> modelsToSearch;
    LocalArray<ZIRK_GUID, 64> referencedIDs;
    ZIRK_TRY(modelsToSearch.pushBack(&model));
    while (!modelsToSearch.isEmpty())
    {
        result.note(listReferences(*modelsToSearch.last(), referencedIDs));
        modelsToSearch.removeAt(modelsToSearch.count() - 1);
        for (const ZIRK_GUID &id : referencedIDs)
            for (ModelType type : kRemovalOrder)
            {
                ModelBase *referenced = kTypesBoundToBank.has(type) ? nullptr : mModels[int(type)].get(id);
                if (!referenced || !mayAdd(*referenced))
                    continue;
                ZIRK_TRY(bank.addRegistered(*referenced));
                ZIRK_TRY(modelsToSearch.pushBack(referenced));
            }
    }
    return result;
}

ZIRK_RESULT ModelRegistry::keepModelsStillNeeded(const BankModels &bankToUnload)
{
    const auto isInSeveralBanks = [](const ModelBase &model) { return model.mBankCount + model.mIsInHotswapBank > 1; };
    // Returns whether a model of `bankToUnload` would be unloaded with the bank, but may be added to another bank.
    const auto canMoveToOtherBank = [&](const ModelBase &model)
    {
        // Asks about banks with files. mBankCount includes bankToUnload if that has a file, so
        // another file needs a count of 2. The hotswap bank isn't counted, so a count of 1 is
        // enough then: 1 + 1 > 1.
        const bool isInOtherFile = model.mBankCount + bankToUnload.mIsHotswapBank > 1;
        // Buses of the mixer are always removed with their bank, even if tracks or other buses still play into them.
        const BusModel *bus = modelAs<const BusModel>(&model);
        return !isInOtherFile && !model.isA(kTypesBoundToBank) && !(bus && bus->isGlobal());
    };
    // The models of `bankToUnload` that stay in the registry. The models to which these refer must stay, too.
    DynamicArray<ModelBase *> sharedModels;
    for (const DynamicArray<ModelBase *> &models : bankToUnload.mLists)
        for (ModelBase *model : models)
            if (isInSeveralBanks(*model))
                ZIRK_TRY(sharedModels.pushBack(model));
    if (sharedModels.isEmpty())
        return ZIRK_OK;
    Map<ZIRK_GUID, bool> movableIDs; // a set; the values have no meaning
    for (const DynamicArray<ModelBase *> &models : bankToUnload.mLists)
        for (const ModelBase *model : models)
            if (canMoveToOtherBank(*model))
                ZIRK_TRY(movableIDs.forceInsert(model->mID, true));

    FirstFailure result;
    LocalArray<ZIRK_GUID, 64> referencedIDs;
    for (ModelBase *model : sharedModels)
    {
        result.note(listReferences(*model, referencedIDs));
        if (std::none_of(referencedIDs.begin(), referencedIDs.end(),
                         [&](const ZIRK_GUID &id) { return movableIDs.contains(id); }))
            continue;
        // Example: a shared model refers to M, which only bankToUnload contains. If the other bank
        // has a file, adding M raises its count from 1 to 2. So canMoveToOtherBank refuses M from
        // then on, and `remove` later lowers the count to 1 instead of destroying M.
        if (BankModels *otherBank = mOwner->findOtherBank(*model, bankToUnload))
            result.note(addReferencedModels(*model, *otherBank,
                                            [&](const ModelBase &referenced) {
                                                return canMoveToOtherBank(referenced) && bankToUnload.has(referenced) &&
                                                       !otherBank->has(referenced);
                                            }));
    }
    return result;
}

ZIRK_RESULT ModelRegistry::add(Owned<ModelBase> model)
{
    const CritScope lock(mLock);
    ZIRK_TRY(mModels[int(model->mType)].insert(model->mID, model.get()));
    model.release()->mBankCount = 1;
    return ZIRK_OK;
}

// A count of 3 becomes 2, and the model stays. At 1, the model is destroyed unless the hotswap
// bank contains it, too. A count of 0 without the hotswap flag means that `add` didn't register
// the model; `destroy` then deletes it without notifying the owner.
bool ModelRegistry::removeIfInNoOtherBank(ModelBase *model)
{
    if (model->mBankCount > 1)
    {
        --model->mBankCount;
        return false;
    }
    // The hotswap bank still contains the model. But what plays the model ends with its last bank that has a file.
    if (model->mBankCount && model->mIsInHotswapBank)
    {
        model->mBankCount = 0;
        mOwner->onModelUnload(*model);
        mOwner->afterModelUnload();
        return false;
    }
    destroy(model);
    return true;
}

void ModelRegistry::removeFromTable(const ModelBase &model)
{
    const CritScope lock(mLock);
    mModels[int(model.mType)].remove(model.mID);
    mModels[int(model.mType)].shrink(); // frees the memory with the last model of a class
}

void ModelRegistry::destroy(ModelBase *model)
{
    // Read in advance, because deleteWhenUnused may delete the model, and the owner must still get
    // the second call afterwards.
    const bool isRegistered = model->mBankCount || model->mIsInHotswapBank;
    if (isRegistered)
    {
        mOwner->onModelUnload(*model);
        removeFromTable(*model);
    }
    deleteWhenUnused(model);
    if (isRegistered)
        mOwner->afterModelUnload();
}

// --- Live updates

ZIRK_RESULT ModelRegistry::replace(BankModels &received, BankModels &hotswapBank, RuntimeBankModel &hotswapBankModel,
                                   HotSwapLookup &lookup)
{
    FirstFailure result; // a failure doesn't stop the update of the other models
    ModelComparison comparison;
    for (int i = int(std::size(kRemovalOrder)) - 1; i >= 0; --i)
        if (kRemovalOrder[i] != ModelType::BankWaveformResource) // sample data can't be updated
            for (ModelBase *&model : received.mLists[int(kRemovalOrder[i])])
                result.note(replaceModel(model, hotswapBank, hotswapBankModel, lookup, comparison));
    // This also deletes received sample data, which the loop above skips. The lists then hold
    // registered models, which `received` must not delete.
    received.deleteUnregistered(); // new models that could not be added
    received.mOwnsModels = false;
    const auto isNotInHotswapBank = [](const ModelBase &model) { return !model.mIsInHotswapBank; };
    for (const DynamicArray<ModelBase *> &models : received.mLists)
        for (ModelBase *model : models)
            if (lookup.contains(*model))
                result.note(addReferencedModels(*model, hotswapBank, isNotInHotswapBank));
    return result;
}

ZIRK_RESULT ModelRegistry::replaceModel(ModelBase *&model, BankModels &hotswapBank, RuntimeBankModel &hotswapBankModel,
                                        HotSwapLookup &lookup, ModelComparison &comparison)
{
    // Held to the end, because lookup.replace changes a registered model that other threads may
    // use while they hold this lock.
    const CritScope lock(mLock);
    ModelBase *registered = mModels[int(model->mType)].get(model->mID);
    if (!registered)
    {
        DynamicArray<ModelBase *> &modelsOfType = hotswapBank.mLists[int(model->mType)];
        // Makes room before the model is registered, so that addRegistered at the end needs no
        // more memory and the model isn't left in the table without a bank that lists it.
        ZIRK_TRY(modelsOfType.ensureCapacity(modelsOfType.count() + 1));
        ZIRK_TRY(lookup.addNew(*model));
        ZIRK_TRY(mModels[int(model->mType)].insert(model->mID, model));
        // The flag stays false if the owner refuses the model. The table entry is then removed,
        // and `replace` deletes the model as unregistered.
        model->mIsInHotswapBank = mOwner->onRegistered(*model, hotswapBankModel) == ZIRK_OK;
        if (!model->mIsInHotswapBank)
            mModels[int(model->mType)].remove(model->mID);
        ZIRK_REQUIRE(model->mIsInHotswapBank, ZIRK_ERR_NO_MEMORY);
        return hotswapBank.addRegistered(*model);
    }
    Owned<ModelBase> newVersion(std::exchange(model, registered));
    // An unchanged model ends here: newVersion is deleted, and the model gets into neither the
    // hotswap bank nor `lookup`.
    if (comparison.areEqual(*registered, *newVersion))
        return ZIRK_OK;
    // Comes before the exchange of data, so that after a failure the registered model still has
    // its old data.
    ZIRK_TRY(hotswapBank.addRegistered(*registered));
    return lookup.replace(*registered, std::move(newVersion));
}

void ModelRegistry::removeHotswapBank(BankModels &hotswapBank)
{
    // A model with a count still belongs to a bank with a file, and just loses the flag. For the
    // others the flag stays set, so that `destroy` treats them as registered, notifies the owner
    // and clears their table entries.
    for (ModelType type : kRemovalOrder)
        for (ModelBase *model : hotswapBank.mLists[int(type)])
            if (model->mBankCount)
                model->mIsInHotswapBank = false;
            else
                destroy(model);
    for (DynamicArray<ModelBase *> &models : hotswapBank.mLists)
        models.clear();
}

void ModelRegistry::removeWithoutStopping(ModelBase &model)
{
    removeFromTable(model);
    // Both fields are reset before deleteWhenUnused, because `model` may no longer exist after
    // that call.
    model.mBankCount = 0;
    model.mIsInHotswapBank = false;
    deleteWhenUnused(&model);
}
