// What a live update has changed. Whoever plays a model points to it, so the model stays where it is and gets the
// content of the one that has come. What it was before is kept here until all that plays has followed.
//
//     if (const BusModel *before = lookup.before(mModel)) // else it is as it was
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

    // Gives `model` the content of another one of its class.
    ZIRK_RESULT replace(ModelBase &model, Owned<ModelBase> incoming);
    ZIRK_RESULT addNew(const ModelBase &model) { return mBefore.insert(key(model), nullptr); }

    // Whether it is new or has changed.
    bool contains(const ModelBase &model) const { return mBefore.contains(key(model)); }
    // Null for one that has not changed, or is new.
    template <class Model> const Model *before(const Model &model) const
    {
        return static_cast<const Model *>(mBefore.get(key(model)));
    }

private:
    static uint64_t key(const ModelBase &model) { return uint64_t(reinterpret_cast<uintptr_t>(&model)) / 16; }

    Map<uint64_t, ModelBase *> mBefore; // owned
};

// Whether an author has made the same of both: compares what a bank file would hold of them.
class ModelComparison
{
public:
    bool areEqual(ModelBase &a, ModelBase &b);

private:
    DynamicArray<uint8_t> mBytes[2];
};
