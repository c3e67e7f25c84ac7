// Buses and VCAs: what an author's mixer is made of.
#pragma once
#include "model/propertyowner.h"

// What happens when an event or a bus has as many instances as it may.
enum StealingMode : uint32_t
{
    StealingMode_None,       // the new one doesn't start
    StealingMode_Virtualize, // the least audible ones go on without sound. A bus has no limit then
    StealingMode_Oldest,     // the oldest stops
    StealingMode_Quietest,
    StealingMode_Furthest // from the listeners
};

constexpr int32_t kUnlimited = INT32_MAX;

// A speaker mode of the engine; 0 stands for the one of the mixer. Banks before version 59 know three channel formats
// instead.
struct SpeakerMode
{
    uint32_t mode = 0;
    operator uint32_t() const { return mode; }
    void serialize(BankStream &s);
};

// Where a bus or an instrument leads.
struct OutputRouting
{
    Ref<class BusModel> bus;
    SpeakerMode speakerMode;
    int32_t word = -1; // nobody reads it

    void serialize(BankStream &s);
};

// Set by the host's calls on the update thread; what plays follows them.
struct MixerStripState
{
    float mAPIVolume = 1;
    Owned<ModelShadow> mShadow;            // null until the host asks for it. Guarded by the API lock
    ModelShadow *mPlayingShadow = nullptr; // the same, once the update thread knows of it
};

class MixerStripModel : public PropertyOwner, public Kept<MixerStripState>
{
public:
    using PropertyOwner::PropertyOwner;
    static constexpr TypeSet kTypes = {ModelType::InputBus,  ModelType::GroupBus,   ModelType::ReturnBus,
                                       ModelType::MasterBus, ModelType::OutputPort, ModelType::VCA};
    static constexpr const char *kName = "MixerStripModel";

    float mVolume = 0;                       // dB
    float mPitch = 0;                        // semitones; a VCA's is not heard
    DynamicArray<Ref<class VCAModel>> mVCAs; // that control it

protected:
    float *findValue(uint32_t index) override;
    void serializeLevels(BankStream &s);
};

enum class BusType : uint32_t
{
    Input,
    Group,
    Return,
    Master,
    Port
};

// As MixerStripState.
struct BusState
{
    bool mAPIPaused = false;
    bool mAPIMute = false;
    uint64_t mPortIndex = UINT64_MAX; // none
};

class BusModel : public MixerStripModel, public Kept<BusState>
{
public:
    enum Flag : uint32_t
    {
        Global = 1 // part of the mixer; else each event instance has one of its own
    };

    explicit BusModel(ModelType type, bool isGlobal = false) : MixerStripModel(type), mFlags(isGlobal * Global) {}
    static constexpr TypeSet kTypes = {ModelType::InputBus, ModelType::GroupBus, ModelType::ReturnBus,
                                       ModelType::MasterBus, ModelType::OutputPort};
    static constexpr const char *kName = "BusModel";

    BusType getBusType() const { return mType == ModelType::OutputPort ? BusType::Port : BusType(mType); }
    bool isGlobal() const { return mFlags & Global; }
    void serialize(BankStream &s) override;

    OutputRouting mOutput;    // no bus: this one leads nowhere, or to the mixer's end
    SpeakerMode mSpeakerMode; // of its own group of channels
    uint32_t mFlags;
    DynamicArray<Ref<class EffectModel>> mPreFaderEffects, mPostFaderEffects;
    DynamicArray<uint32_t> mPreFaderModes, mPostFaderModes; // the speaker mode behind each of these effects
    int32_t mMeteringEffect = -1;                           // its index; nobody reads it
    int32_t mMaxPolyphony = kUnlimited;                     // event instances at once
    uint32_t mStealingMode = StealingMode_None;
    uint32_t mPortType = 0; // a ZIRK_PORT_TYPE, for output ports
};

class InputBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::InputBus};
    static constexpr const char *kName = "InputBusModel";
    InputBusModel() : BusModel(ModelType::InputBus, true) {}
};
class GroupBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::GroupBus};
    static constexpr const char *kName = "GroupBusModel";
    GroupBusModel() : BusModel(ModelType::GroupBus) {}
};
class ReturnBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::ReturnBus};
    static constexpr const char *kName = "ReturnBusModel";
    ReturnBusModel() : BusModel(ModelType::ReturnBus) {}
};
// The end of the mixer when it is global, else the track in which all of an event comes together.
class MasterBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::MasterBus};
    static constexpr const char *kName = "MasterBusModel";
    MasterBusModel() : BusModel(ModelType::MasterBus) {}
};
// Leads to a port of the output device: a controller's speaker, for one.
class OutputPortModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::OutputPort};
    static constexpr const char *kName = "OutputPortModel";
    OutputPortModel() : BusModel(ModelType::OutputPort) {}
};
