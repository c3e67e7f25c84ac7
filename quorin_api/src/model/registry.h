// All models that loaded banks have brought, by class and ID. A model that several banks contain exists once, and is
// removed with the last of these banks.
//
//     TimelineModel *timeline = models.find(event->mTimeline); // a Ref knows what it names
//     BusModel *bus = models.find<BusModel>(id);               // a bus of any class
//
// Only the update thread changes the registry, so it may search without a lock. Other threads must hold mLock as long
// as they use a model that they have found. The runtime's API lock will do, too, for models that a host can reach:
// these are only removed under that lock.
#pragma once
#include "container/map.h"
#include "model/hotswaplookup.h"
#include "runtime/lock.h"

// The order in which the models of a bank are removed: first events, and buses before the effects on them. They are
// added in the reverse order, so that an event comes after everything that it refers to.
inline constexpr ModelType kRemovalOrder[] = {
    ModelType::Event,
    ModelType::Parameter,
    ModelType::ParameterLayout,
    ModelType::InputBus,
    ModelType::GroupBus,
    ModelType::ReturnBus,
    ModelType::MasterBus,
    ModelType::OutputPort,
    ModelType::BuiltInEffect,
    ModelType::PluginEffect,
    ModelType::SendEffect,
    ModelType::SideChainEffect,
    ModelType::SpectralSideChainEffect,
    ModelType::VCA,
    ModelType::Timeline,
    ModelType::EventInstrument,
    ModelType::WaveformInstrument,
    ModelType::EffectInstrument,
    ModelType::CommandInstrument,
    ModelType::SilenceInstrument,
    ModelType::LooseWaveformResource,
    ModelType::BankWaveformResource,
    ModelType::MultiInstrument,
    ModelType::ScattererInstrument,
    ModelType::ProgrammerInstrument,
    ModelType::Controller,
    ModelType::Modulator,
    ModelType::Curve,
    ModelType::Mapping,
    ModelType::Snapshot,
};

// The models of one class that a bank has, by index or one after the other.
template <class Model> class ModelList
{
public:
    struct Iterator
    {
        ModelBase *const *at;
        Model *operator*() const { return static_cast<Model *>(*at); }
        Iterator &operator++() { return ++at, *this; }
        bool operator==(const Iterator &) const = default;
    };

    explicit ModelList(const DynamicArray<ModelBase *> &models) : mModels(models) {}
    Iterator begin() const { return {mModels.begin()}; }
    Iterator end() const { return {mModels.end()}; }
    int size() const { return mModels.count(); }
    Model *operator[](int index) const { return static_cast<Model *>(mModels[index]); }

private:
    const DynamicArray<ModelBase *> &mModels;
};

// The models of one bank: a list for each class, sorted by ID. Owns the models that the registry hasn't taken over.
class BankModels
{
public:
    ~BankModels();

    // The next list of a bank file: read<GroupBusModel>(s, "GBSS"). Two models of one ID are refused.
    template <class Model> void read(BankStream &s, const char *id)
    {
        readList(s, id, Model::kTypes.first(),
                 [](BankStream &stream) -> Owned<ModelBase>
                 {
                     Owned<Model> model = make<Model>();
                     if (model)
                         model->serialize(stream);
                     return model;
                 });
    }
    // For models whose class is only known from the file: `next` creates and reads one.
    void readList(BankStream &s, const char *id, ModelType type, Owned<ModelBase> (*next)(BankStream &));

    template <class Model> ModelList<Model> all() const { return ModelList<Model>(mLists[int(Model::kTypes.first())]); }
    // By binary search.
    ModelBase *find(TypeSet types, const ZIRK_GUID &id) const;
    template <class Kind> Kind *find(const Ref<Kind> &id) const { return static_cast<Kind *>(find(Kind::kTypes, id)); }

    // Adds a registered model at its place in the sorted list. The model then counts one more bank that contains it,
    // unless the list had it already.
    ZIRK_RESULT addRegistered(ModelBase &model);
    bool has(const ModelBase &model) const { return find({model.mType}, model.mID) == &model; }
    // Deletes the models that the registry hasn't taken over.
    void deleteUnregistered();

    DynamicArray<ModelBase *> mLists[kModelTypes];
    bool mIsHotswapBank = false; // this is the list of models that live updates have brought
    bool mOwnsModels = true;     // false once the registry has removed them: the rest belongs to other banks
};

class ModelRegistry
{
public:
    // The runtime that owns the registry, which is told when models come and go. A failure ends the load of the bank.
    class Owner
    {
    public:
        // The first bank that contains the model was loaded.
        virtual ZIRK_RESULT onRegistered(ModelBase &model, RuntimeBankModel &bank) = 0;
        // Another bank that contains the model was loaded. `twin`, the model's copy from that bank, is deleted after
        // the call.
        virtual ZIRK_RESULT onDuplicateModel(ModelBase &model, ModelBase &twin, RuntimeBankModel &bank) = 0;
        // The last bank that contains the model is unloaded, and the model is removed after the call. Instances that
        // play it must end, or hold a reference. An event that a live update holds stays registered, but its instances
        // end, too.
        virtual void onModelUnload(ModelBase &model) = 0;
        // The model is removed. What the host can reach must stay locked from onModelUnload to the end of this call.
        virtual void afterModelUnload() {}
        // Returns another bank that contains the model, or null.
        virtual BankModels *findOtherBank(const ModelBase &, const BankModels &) { return nullptr; }

    protected:
        ~Owner() = default;
    };

    ZIRK_RESULT init(Owner *owner);

    // Null when there is none.
    template <class Kind> Kind *find(const Ref<Kind> &id) const { return static_cast<Kind *>(find(Kind::kTypes, id)); }
    ModelBase *find(TypeSet types, const ZIRK_GUID &id) const;
    // As `find`, for a model that should exist: logs if it is missing.
    template <class Kind> Kind *get(const Ref<Kind> &id) const
    {
        Kind *model = find(id);
        if (!model)
            reportMissing(Kind::kName, id);
        return model;
    }
    template <class Kind, class Step> void each(Step step)
    {
        for (int type = 0; type < kModelTypes; ++type)
            if (Kind::kTypes.has(ModelType(type)))
                for (auto model = mModels[type].begin(); model.isValid(); model.advance())
                    step(*static_cast<Kind *>(model->value));
    }

    // Registers the models of a new bank. If another bank has already brought a model, `models` gets the registered one
    // in place of its own copy. After a failure, `remove` undoes what was done.
    ZIRK_RESULT add(BankModels &models, RuntimeBankModel &bank);
    // Call this before a bank is unloaded. Models that other banks contain, too, stay and may be playing. So everything
    // that they refer to is handed on to one of those banks, unless that bank has brought it itself.
    ZIRK_RESULT keepModelsStillNeeded(const BankModels &unloading);
    // Removes the models of a bank. Those that other banks contain stay registered, and in these lists.
    void remove(BankModels &models);
    // Applies a live update: changed models get their new content, and new ones are added. `live`, the list of a bank
    // of its own, then contains them and all that they refer to, so that they stay when their banks are unloaded and
    // loaded again.
    ZIRK_RESULT replace(BankModels &incoming, BankModels &live, RuntimeBankModel &liveBank, HotSwapLookup &lookup);
    void removeLive(BankModels &live);
    // Both remove a model that no bank contains any more. `destroy` tells the owner, which ends the instances that play
    // it; after `forget`, these instances play on.
    void destroy(ModelBase *model);
    void removeWithoutStopping(ModelBase &model);

    // For models that no bank has brought, but that are created to convert old banks. They count as contained in one
    // bank.
    ZIRK_RESULT add(Owned<ModelBase> model);
    void remove(ModelBase &model) { release(&model); }

    // Starts a walk from model to model. The walk writes the returned number into the mLastWalk of each model that it
    // has visited, so that cycles end. The API lock must be held until the walk is over.
    uint32_t beginWalk() const { return ++mWalks; }

    OwnedCrit mLock;

private:
    static void reportMissing(const char *name, const ZIRK_GUID &id);
    ZIRK_RESULT replaceOne(ModelBase *&model, BankModels &live, RuntimeBankModel &liveBank, HotSwapLookup &lookup,
                           ModelComparison &comparison);
    template <class Condition>
    ZIRK_RESULT addReferencedModels(ModelBase &model, BankModels &bank, Condition mayAdd) const;
    bool release(ModelBase *model);

    Owner *mOwner = nullptr;
    mutable uint32_t mWalks = 0;
    Map<ZIRK_GUID, ModelBase *> mModels[kModelTypes];
};
