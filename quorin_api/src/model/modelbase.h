// What all models share. A model is one thing that an author has made: a bus, an event, a curve. Banks bring them, the
// registry keeps them, and what plays reads them.
#pragma once
#include "container/held.h"
#include "model/bankstream.h"

#include <bit>

// The numbers are those of bank files and of live update. 26 is not used.
enum class ModelType : uint32_t
{
    InputBus,
    GroupBus,
    ReturnBus,
    MasterBus,
    BuiltInEffect,
    PluginEffect,
    SendEffect,
    SideChainEffect,
    VCA,
    Timeline,
    ProgrammerInstrument,
    EffectInstrument,
    MultiInstrument,
    ScattererInstrument,
    EventInstrument,
    WaveformInstrument,
    LooseWaveformResource,
    BankWaveformResource,
    Controller,
    Modulator,
    Event,
    Snapshot,
    Parameter,
    ParameterLayout,
    Curve,
    Mapping,
    RuntimeBank = 27,
    CommandInstrument,
    SilenceInstrument,
    OutputPort,
    SpectralSideChainEffect,
    Count
};
constexpr int kModelTypes = int(ModelType::Count);

// The types that a class stands for: its own, or those of all classes that extend it. Every class names them as kTypes,
// and by them the registry finds it.
struct TypeSet
{
    uint32_t bits = 0;

    constexpr TypeSet(std::initializer_list<ModelType> types)
    {
        for (ModelType type : types)
            bits |= 1u << uint32_t(type);
    }
    constexpr bool has(ModelType type) const { return bits >> uint32_t(type) & 1; }
    constexpr ModelType first() const { return ModelType(std::countr_zero(bits)); }
};

// The ID of another model, null for none. `Kind` is its class, or one that this extends.
template <class Kind> struct Ref : ZIRK_GUID
{
    Ref(const ZIRK_GUID &id = {}) : ZIRK_GUID(id) {}
    explicit operator bool() const { return *this != ZIRK_GUID{}; }
};

// The order in which banks and searches have models: by the bytes of their IDs.
inline bool isBefore(const ZIRK_GUID &a, const ZIRK_GUID &b)
{
    return std::memcmp(&a, &b, sizeof(a)) < 0;
}

class ModelRegistry;

// When the last bank that has a model goes, nobody finds it any more. What plays it holds it, and plays on with it.
class ModelBase : public Holdable
{
public:
    explicit ModelBase(ModelType type) : mType(type) {}
    virtual ~ModelBase() = default;
    ModelBase(const ModelBase &) = delete;
    // Takes over what an author has made of another model of its class. Who it is, and who holds it, stays.
    ModelBase &operator=(ModelBase &&) noexcept { return *this; }

    // Its chunks in a bank file: reads or writes them.
    virtual void serialize(BankStream &s) = 0;

    bool isA(TypeSet types) const { return types.has(mType); }

    ZIRK_GUID mID = {};
    uint32_t mWalk = 0; // the last walk that came by, see ModelRegistry::beginWalk
    const ModelType mType;
    uint32_t mBanks = 0;  // so many loaded banks hold it. 0: not registered
    bool mIsLive = false; // the bank that collects live updates holds it, too
};

// What the runtime keeps in a model stays there, too.
template <class State> struct Kept : State
{
    Kept() = default;
    Kept &operator=(Kept &&) noexcept { return *this; }
};

using HeldModel = Held<const ModelBase>;

// The model as the class that the caller expects, or null. There is no other way to ask.
template <class Kind, class Model> Kind *modelAs(Model *model)
{
    return model && model->isA(Kind::kTypes) ? static_cast<Kind *>(model) : nullptr;
}

// What the game's side keeps of a bus or VCA that the host holds a handle to. It belongs to the model and goes with it;
// a class that implements this names it as its first base.
class ModelShadow
{
public:
    virtual ~ModelShadow() = default;
    virtual void hotswapModels() {} // a live update has changed them
};
