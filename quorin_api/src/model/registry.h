// All models that loaded banks have brought, by class and ID. A model that several banks bring exists once and goes
// with the last of them.
//
//     TimelineModel *timeline = models.find(event->mTimeline); // a Ref knows what it names
//     BusModel *bus = models.find<BusModel>(id);               // a bus of any class
//
// Only the update thread changes the registry, so it may search and walk it freely. Others hold mLock as long as they
// use what they have found, or the runtime's API lock, under which nothing goes that a host can reach.
#pragma once
#include "container/map.h"
#include "model/hotswaplookup.h"
#include "runtime/lock.h"

// In this order the models of a bank go: first what plays, and buses before the effects on them. They come the other
// way round: an event when all that it names is there.
inline constexpr ModelType kLeavingOrder[] = {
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

// What one bank holds: a list for each class, in the order of the IDs. It owns those that no registry has taken.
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
    // For models whose class stands in the file: `next` makes and reads one.
    void readList(BankStream &s, const char *id, ModelType type, Owned<ModelBase> (*next)(BankStream &));

    template <class Model> ModelList<Model> all() const { return ModelList<Model>(mLists[int(Model::kTypes.first())]); }
    // By halves.
    ModelBase *find(TypeSet types, const ZIRK_GUID &id) const;
    template <class Kind> Kind *find(const Ref<Kind> &id) const { return static_cast<Kind *>(find(Kind::kTypes, id)); }

    // One that is registered, in its place. It counts once.
    ZIRK_RESULT hold(ModelBase &model);
    bool has(const ModelBase &model) const { return find({model.mType}, model.mID) == &model; }
    // Lets those go that no registry has taken.
    void dropRest();

    DynamicArray<ModelBase *> mLists[kModelTypes];
    bool mIsLive = false;    // it collects what live updates bring
    bool mOwnsModels = true; // until a registry has removed them: what is left belongs to other banks
};

class ModelRegistry
{
public:
    // Whoever runs the registry takes part in what happens to a model. A failure ends the load of the bank.
    class Owner
    {
    public:
        // Its first bank has come.
        virtual ZIRK_RESULT onRegistered(ModelBase &model, RuntimeBankModel &bank) = 0;
        // One more bank has it. The twin that this bank has brought goes after the call.
        virtual ZIRK_RESULT onTwin(ModelBase &model, ModelBase &twin, RuntimeBankModel &bank) = 0;
        // Its last bank goes, and then the model. Whatever plays it lets go. An event that a live update holds stays,
        // but it ends, too.
        virtual void onLeaving(ModelBase &model) = 0;
        // And now it is gone. What the host may still reach has to be locked from the one call to the other.
        virtual void onLeft() {}
        // Another bank that has the model, or null.
        virtual BankModels *findOtherBank(const ModelBase &, const BankModels &) { return nullptr; }

    protected:
        ~Owner() = default;
    };

    ZIRK_RESULT init(Owner *owner);

    // Null when there is none.
    template <class Kind> Kind *find(const Ref<Kind> &id) const { return static_cast<Kind *>(find(Kind::kTypes, id)); }
    ModelBase *find(TypeSet types, const ZIRK_GUID &id) const;
    // For one that should be there: the log says when it isn't.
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

    // Of what another bank has brought too, the new bank gets that one. After a failure `remove` takes back what was
    // added.
    ZIRK_RESULT add(BankModels &models, RuntimeBankModel &bank);
    // Before a bank goes: what another bank holds, too, stays and may play. So that one gets what it names, if it has
    // not brought that itself.
    ZIRK_RESULT handOn(const BankModels &leaving);
    // What other banks hold stays in these lists, everything else goes.
    void remove(BankModels &models);
    // A live update: models that have changed get their new content, and new ones come. `live`, which belongs to a bank
    // of its own, then has them, too, and all that they name: so they stay when their banks go and come again.
    ZIRK_RESULT replace(BankModels &incoming, BankModels &live, RuntimeBankModel &liveBank, HotSwapLookup &lookup);
    void removeLive(BankModels &live);
    // Of no bank any more. The first tells the owner; whoever still plays it after that plays on.
    void destroy(ModelBase *model);
    void forget(ModelBase &model);

    // Models that no bank has brought: those that mend old banks. They count as one bank more.
    ZIRK_RESULT add(Owned<ModelBase> model);
    void remove(ModelBase &model) { release(&model); }

    // A number for a walk from model to model, which writes it into the mWalk of each that it has visited, so that
    // rings end. The API lock is held as long as it lasts.
    uint32_t beginWalk() const { return ++mWalks; }

    OwnedCrit mLock;

private:
    static void reportMissing(const char *name, const ZIRK_GUID &id);
    ZIRK_RESULT replaceOne(ModelBase *&model, BankModels &live, RuntimeBankModel &liveBank, HotSwapLookup &lookup,
                           ModelComparison &comparison);
    template <class Condition> ZIRK_RESULT holdWhatItNames(ModelBase &model, BankModels &bank, Condition mayHold) const;
    bool release(ModelBase *model);

    Owner *mOwner = nullptr;
    mutable uint32_t mWalks = 0;
    Map<ZIRK_GUID, ModelBase *> mModels[kModelTypes];
};
