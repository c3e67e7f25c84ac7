// The base of all models. A model is one thing that an author has made: a bus, an event, a curve. Banks contain the
// models, the registry holds them, and playing instances read them.
#pragma once
#include "container/sharedptr.h"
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

// The types that a class stands for: its own, or those of all classes that extend it. Every class lists them as kTypes,
// so that the registry can search for models of that class.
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

// The ID of another model, null for none. `Kind` is the class of that model, or a base of that class.
template <class Kind> struct Ref : ZIRK_GUID
{
    Ref(const ZIRK_GUID &id = {}) : ZIRK_GUID(id) {}
    explicit operator bool() const { return *this != ZIRK_GUID{}; }
};

// Models are sorted by the bytes of their IDs, in banks as in searches.
inline bool isBefore(const ZIRK_GUID &a, const ZIRK_GUID &b)
{
    return std::memcmp(&a, &b, sizeof(a)) < 0;
}

class ModelRegistry;

// When the last bank that contains a model is unloaded, the model can't be found any more. Instances that play it hold
// a reference and continue with it.
class ModelBase : public RefCounted
{
public:
    explicit ModelBase(ModelType type) : mType(type) {}
    virtual ~ModelBase() = default;
    ModelBase(const ModelBase &) = delete;
    // Takes over the authored content of another model of the same class. ID and references stay.
    ModelBase &operator=(ModelBase &&) noexcept { return *this; }

    // Reads or writes the model's chunks in a bank file.
    virtual void serialize(BankStream &s) = 0;

    bool isA(TypeSet types) const { return types.has(mType); }

    ZIRK_GUID mID = {};
    uint32_t mLastWalk = 0; // number of the last walk that has visited the model, see ModelRegistry::beginWalk
    const ModelType mType;
    uint32_t mBankCount = 0;       // loaded banks that contain the model; 0: not registered
    bool mIsInHotswapBank = false; // the bank that collects live updates contains it, too
};

// Runtime state of a model, which stays when a live update assigns new content to the model.
template <class State> struct KeptOnLiveUpdate : State
{
    KeptOnLiveUpdate() = default;
    KeptOnLiveUpdate &operator=(KeptOnLiveUpdate &&) noexcept { return *this; }
};

using ModelReference = SharedPtr<const ModelBase>;

// Casts a model to the class that the caller expects; null if it is of another class.
template <class Kind, class Model> Kind *modelAs(Model *model)
{
    return model && model->isA(Kind::kTypes) ? static_cast<Kind *>(model) : nullptr;
}

// The host's view of a model to which it holds a handle. It belongs to the model and is deleted with it. A class that
// implements this must name it as its first base.
class ModelShadow
{
public:
    virtual ~ModelShadow() = default;
    virtual void hotswapModels() {} // called after a live update has changed models
};
