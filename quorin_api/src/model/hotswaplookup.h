// The models that a live update has changed. Instances point to the models that they play. So a changed model stays at
// its address and gets the new data, and this class keeps the old data. Instances compare both versions to find out
// what they have to adapt.
//
//     if (const BusModel *oldModel = lookup.oldVersion(mModel)) // null if the model hasn't changed
//         if (oldModel->mOutput.bus != mModel.mOutput.bus) ...
#pragma once
#include "container/map.h"
#include "model/modelbase.h"

class HotSwapLookup
{
public:
    HotSwapLookup() = default;
    ~HotSwapLookup();
    HotSwapLookup(const HotSwapLookup &) = delete;

    // Swaps the data of `model` with those of `newVersion`, a new version of the same model, and keeps the old data.
    ZIRK_RESULT replace(ModelBase &model, Owned<ModelBase> newVersion);
    // Notes that the live update has added the model, or that it updates the objects that play the model.
    ZIRK_RESULT addNew(const ModelBase &model) { return mOldVersions.insert(key(model), nullptr); }

    // Returns whether the live update has added or changed the model, or updates the objects that play it.
    bool contains(const ModelBase &model) const { return mOldVersions.contains(key(model)); }
    // Returns the model's old data. Null if the model is new or hasn't changed.
    template <class Model> const Model *oldVersion(const Model &model) const
    {
        return static_cast<const Model *>(mOldVersions.get(key(model)));
    }

private:
    // Converts the model's address to a key of mOldVersions. The address is divided by 16, because all addresses end
    // with the same bits, and such keys would make the hash map slow. Models are larger than 16 bytes, so each model
    // still has its own key.
    static uint64_t key(const ModelBase &model) { return uint64_t(reinterpret_cast<uintptr_t>(&model)) / 16; }

    // The old version of each changed model, by the address of the registered model. Null for models that addNew() has
    // noted. Owned.
    Map<uint64_t, ModelBase *> mOldVersions;
};

// Compares two models by the bytes that a bank file would contain.
class ModelComparison
{
public:
    bool areEqual(ModelBase &a, ModelBase &b);

private:
    DynamicArray<uint8_t> mBytes[2]; // the two models as a bank would contain them; kept for the next comparison
};
