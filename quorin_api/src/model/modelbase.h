// The base class of all models. A model is the data of one object that a sound designer (the author) has made: a bus,
// an event, a curve. A bank is a file with many models. The ModelRegistry finds loaded models by ID. Instances, the
// objects that play, read the data of these models.
#pragma once
#include "container/sharedptr.h"
#include "model/bankstream.h"

#include <bit>

// These numbers are stored in bank files and sent by live updates, so they must not change. 26 and 27 are not used.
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
    LooseWaveformResource, // a sound in an audio file of its own
    BankWaveformResource,  // a sound in a bank
    Controller,
    Modulator,
    Event,
    Snapshot,
    Parameter,
    ParameterLayout,
    Curve,
    Mapping,
    CommandInstrument = 28,
    SilenceInstrument,
    OutputPort,
    SpectralSideChainEffect,
    Count
};
constexpr int kModelTypes = int(ModelType::Count);

// A set of model types. Each model class has a set with the name kTypes: its own type, or for a base class the types of
// all derived classes. The registry uses this set to find models by class. kName is the name of the class in the log.
struct TypeSet
{
    uint32_t bits = 0;

    constexpr TypeSet(std::initializer_list<ModelType> types)
    {
        for (ModelType type : types)
            bits |= 1u << uint32_t(type);
    }
    constexpr bool has(ModelType type) const { return bits >> uint32_t(type) & 1; }
    constexpr ModelType first() const { return ModelType(std::countr_zero(bits)); } // the type with the lowest number
};

// The ID of a model to which another model refers. All bytes are 0 if there is no such model. `Kind` is the class of
// the model with this ID, or one of its base classes.
template <class Kind> struct Ref : ZIRK_GUID
{
    Ref(const ZIRK_GUID &id = {}) : ZIRK_GUID(id) {}
    explicit operator bool() const { return *this != ZIRK_GUID{}; }
};

// Compares the bytes of two IDs. Banks store their models in this order.
inline bool isBefore(const ZIRK_GUID &a, const ZIRK_GUID &b)
{
    return std::memcmp(&a, &b, sizeof(a)) < 0;
}

class ModelRegistry;

// A model is reference-counted. When the last bank that contains the model is unloaded, the registry no longer finds
// the model. But instances that still play the model keep it in memory with a ModelReference.
class ModelBase : public RefCounted
{
public:
    explicit ModelBase(ModelType type) : mType(type) {}
    virtual ~ModelBase() = default;
    ModelBase(const ModelBase &) = delete;
    // Moves the authored data of another model of the same class into this one. The ID and the reference count don't
    // change.
    ModelBase &operator=(ModelBase &&) noexcept { return *this; }

    // Reads or writes the model's chunks in a bank file.
    virtual void serialize(BankStream &s) = 0;

    bool isA(TypeSet types) const { return types.has(mType); }

    ZIRK_GUID mID = {};
    uint32_t mLastWalk = 0; // number of the last search that visited this model, see ModelRegistry::beginWalk
    const ModelType mType;
    uint32_t mBankCount = 0; // number of loaded banks that contain the model
    // The hotswap bank contains the model, because a live update has added or changed it; see
    // BankModels::mIsHotswapBank. This bank doesn't count in mBankCount.
    bool mIsInHotswapBank = false;
};

// Base class for the runtime state of a model. The state survives when a live update assigns new data to the model.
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

// The copy of a model's state that the host's threads read; see "Shadow..." in the README. It is created when the host
// first gets a handle to the model, and deleted with the model. ModelShadow must be the first base class of each class
// that derives from it, because the memory is freed through a ModelShadow pointer.
class ModelShadow
{
public:
    virtual ~ModelShadow() = default;
    // Called after a live update has changed models, so that the shadow can adapt to their new data.
    virtual void hotswapModels() {}
};
