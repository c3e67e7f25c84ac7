// The models that a live update has changed. Instances that play a model point to it, so the model keeps its address
// and gets the content of the new one. Its old content is kept here until all instances have followed.
//
//     if (const BusModel *before = lookup.oldVersion(mModel)) // null if the model is unchanged
//         if (before->mOutput.bus != mModel.mOutput.bus) ...
#pragma once
#include "container/map.h"
#include "model/modelbase.h"

class HotSwapLookup
{
public:
    HotSwapLookup() = default;
    ~HotSwapLookup();
    HotSwapLookup(const HotSwapLookup &) = delete;

    // Replaces the content of `model` by that of another model of its class.
    ZIRK_RESULT replace(ModelBase &model, Owned<ModelBase> incoming);
    ZIRK_RESULT addNew(const ModelBase &model) { return mBefore.insert(key(model), nullptr); }

    // True if the model is new or has changed.
    bool contains(const ModelBase &model) const { return mBefore.contains(key(model)); }
    // The model's old content. Null if the model is new or has not changed.
    template <class Model> const Model *oldVersion(const Model &model) const
    {
        return static_cast<const Model *>(mBefore.get(key(model)));
    }

private:
    static uint64_t key(const ModelBase &model) { return uint64_t(reinterpret_cast<uintptr_t>(&model)) / 16; }

    Map<uint64_t, ModelBase *> mBefore; // owned
};

// Compares two models by the bytes that a bank file would hold of them.
class ModelComparison
{
public:
    bool areEqual(ModelBase &a, ModelBase &b);

private:
    DynamicArray<uint8_t> mBytes[2];
};
