// Finds the models of all loaded banks by class and ID. If several banks contain the same model, it exists only once,
// and is removed when the last of these banks is unloaded.
//
//     TimelineModel *timeline = models.find(event->mTimeline); // a Ref knows the class of the model
//     BusModel *bus = models.find<BusModel>(id);               // a bus of any class
//
// Only the update thread changes the registry, so it needs no lock to search. Other threads must hold mLock while they
// search and use the model. For models to which the host can have a handle, the API lock is enough, because these
// models are only removed while the API lock is held.
#pragma once
#include "container/map.h"
#include "model/hotswaplookup.h"
#include "runtime/lock.h"

// The order in which the models of a bank are removed: a model comes before those that it refers to, for example a bus
// before its effects. Models are added in the reverse order.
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

// A view of all models of one class in a bank.
template <class Model> class ModelList
{
public:
    struct Iterator
    {
        ModelBase *const *position;
        Model *operator*() const { return static_cast<Model *>(*position); }
        Iterator &operator++() { return ++position, *this; }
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

// The models of one bank: a list for each class, sorted by ID. This object owns the models until they are added to the
// registry.
class BankModels
{
public:
    ~BankModels();

    // Reads the next list of a bank file: read<GroupBusModel>(s, "GBSS"). Fails if two models have the same ID.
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
    // Like `read`, for models of several classes that share a ModelType: the modulators. `readNext` creates the next
    // model and reads it.
    void readList(BankStream &s, const char *id, ModelType type, Owned<ModelBase> (*readNext)(BankStream &));

    template <class Model> ModelList<Model> all() const { return ModelList<Model>(mLists[int(Model::kTypes.first())]); }
    // Finds a model by binary search. Returns null if the bank doesn't contain the model.
    ModelBase *find(TypeSet types, const ZIRK_GUID &id) const;
    template <class Kind> Kind *find(const Ref<Kind> &id) const { return static_cast<Kind *>(find(Kind::kTypes, id)); }

    // Adds a registered model to this bank, and counts the bank in the model's mBankCount. The hotswap bank sets the
    // model's mIsInHotswapBank instead. Does nothing if this bank already contains the model.
    ZIRK_RESULT addRegistered(ModelBase &model);
    bool has(const ModelBase &model) const { return find({model.mType}, model.mID) == &model; }
    // Deletes all models that are not in the registry.
    void deleteUnregistered();

    DynamicArray<ModelBase *> mLists[kModelTypes]; // one list for each ModelType
    // Whether this is the hotswap bank, which has no file, and contains the models that live updates have added or
    // changed.
    bool mIsHotswapBank = false;
    // Whether the destructor deletes the models that are not in the registry. False after ModelRegistry::remove: then
    // only models of other banks are still in the lists.
    bool mOwnsModels = true;
};

// The models of all loaded banks.
class ModelRegistry
{
public:
    // The runtime that owns the registry. It is notified when models are added and removed. If onRegistered or
    // onDuplicateModel fails, the bank isn't loaded.
    class Owner
    {
    public:
        // Called when the first bank with this model is loaded.
        virtual ZIRK_RESULT onRegistered(ModelBase &model, RuntimeBankModel &bank) = 0;
        // Called when another bank with the same model is loaded. `duplicate` is the copy from that bank; it is deleted
        // after the call.
        virtual ZIRK_RESULT onDuplicateModel(ModelBase &model, ModelBase &duplicate, RuntimeBankModel &bank) = 0;
        // Called when the last bank with this model is unloaded, before the model is removed. Instances that play the
        // model must end, or keep a reference to it. If a live update has changed the model, the model stays in the
        // registry after this call, but its instances must end, too.
        virtual void onModelUnload(ModelBase &model) = 0;
        // Called after the model was removed. If the host can have a handle to the model, the API lock must be held
        // from onModelUnload to the end of this call.
        virtual void afterModelUnload() {}
        // Returns a bank that contains `model`, but not the bank `excluded`. Null if no other bank contains the model.
        virtual BankModels *findOtherBank(const ModelBase & /*model*/, const BankModels & /*excluded*/)
        {
            return nullptr;
        }

    protected:
        ~Owner() = default;
    };

    ZIRK_RESULT init(Owner *owner);

    // Returns null if no loaded bank contains the model.
    template <class Kind> Kind *find(const Ref<Kind> &id) const { return static_cast<Kind *>(find(Kind::kTypes, id)); }
    ModelBase *find(TypeSet types, const ZIRK_GUID &id) const;
    // Like `find`, but logs a warning if the model is missing.
    template <class Kind> Kind *get(const Ref<Kind> &id) const
    {
        Kind *model = find(id);
        if (!model)
            reportMissing(Kind::kName, id);
        return model;
    }
    // Logs that no loaded bank contains the model. `name`: its class.
    static void reportMissing(const char *name, const ZIRK_GUID &id);
    // Calls `visit` with each model of the class `Kind`, from all loaded banks.
    template <class Kind, class Visit> void each(Visit visit)
    {
        for (int type = 0; type < kModelTypes; ++type)
            if (Kind::kTypes.has(ModelType(type)))
                for (auto model = mModels[type].begin(); model.isValid(); model.advance())
                    visit(*static_cast<Kind *>(model->value));
    }

    // Adds `models`, the models of the new bank `bank`. If the registry already has a model with the same ID, the
    // registered model replaces the copy in `models`, and the copy is deleted. After a failure, call `remove`.
    ZIRK_RESULT add(BankModels &models, RuntimeBankModel &bank);
    // Call this before `bankToUnload` is unloaded. Those of its models that other banks contain, too, stay in the
    // registry. If such a shared model refers to a model that only `bankToUnload` contains, this function adds the
    // referenced model to one of the other banks, so that it isn't removed.
    ZIRK_RESULT keepModelsStillNeeded(const BankModels &bankToUnload);
    // Removes the models of a bank. Models that other banks contain, too, stay in the registry and in `models`.
    void remove(BankModels &models);
    // Applies a live update: `received` are the models that the authoring tool has sent. Adds new models, and moves the
    // new data of changed models into the registered ones. `lookup` gets the old data. All new and changed models, and
    // those to which they refer, are also added to the hotswap bank. So the changes are not lost when the models' own
    // banks are unloaded and loaded again.
    ZIRK_RESULT replace(BankModels &received, BankModels &hotswapBank, RuntimeBankModel &hotswapBankModel,
                        HotSwapLookup &lookup);
    // Removes the models that only the hotswap bank contains.
    void removeHotswapBank(BankModels &hotswapBank);
    // Removes a model even if loaded banks contain it. Notifies the owner, which ends the instances that play the
    // model.
    void destroy(ModelBase *model);
    // Like `destroy`, but doesn't notify the owner. So the instances that play the model continue.
    void removeWithoutStopping(ModelBase &model);

    // Adds a model that the runtime has created to convert an old bank. The model's mBankCount becomes 1.
    ZIRK_RESULT add(Owned<ModelBase> model);
    void remove(ModelBase &model) { removeIfInNoOtherBank(&model); }

    // Starts a search from model to model, and returns its number. The search stores this number in the mLastWalk of
    // each model that it visits, and skips models that already have this number. So the search ends even if models
    // refer to each other in a circle. Hold the API lock until the search is over.
    uint32_t beginWalk() const { return ++mWalkCount; }

    OwnedCrit mLock; // see the top of this file

private:
    // Applies a live update to one model. `model` is what the tool has sent; afterwards, it is the registered model.
    ZIRK_RESULT replaceModel(ModelBase *&model, BankModels &hotswapBank, RuntimeBankModel &hotswapBankModel,
                             HotSwapLookup &lookup, ModelComparison &comparison);
    // Adds the models to which `model` refers, directly or through other models, to `bank`. `mayAdd(referenced)`
    // returns false for a model that must not be added.
    template <class Condition>
    ZIRK_RESULT addReferencedModels(ModelBase &model, BankModels &bank, Condition mayAdd) const;
    // Removes the model if no other bank contains it; returns whether it was removed. Otherwise, only lowers
    // mBankCount.
    bool removeIfInNoOtherBank(ModelBase *model);
    void removeFromTable(const ModelBase &model);

    Owner *mOwner = nullptr;
    mutable uint32_t mWalkCount = 0;                  // number of searches that beginWalk has started
    Map<ZIRK_GUID, ModelBase *> mModels[kModelTypes]; // for each ModelType, the models by ID
};
