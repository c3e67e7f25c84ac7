// Buses and VCAs: what an author's mixer is made of.
#pragma once
#include "model/propertyowner.h"

// What happens when an event or a bus has reached its maximum number of instances.
enum StealingMode : uint32_t
{
    StealingMode_None,       // the new instance doesn't start
    StealingMode_Virtualize, // the least audible instances become virtual. For a bus this means no limit
    StealingMode_Oldest,     // the oldest instance stops
    StealingMode_Quietest,
    StealingMode_Furthest // the instance that is furthest from the listeners stops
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

// The output of a bus or an instrument.
struct OutputRouting
{
    Ref<class BusModel> bus;
    SpeakerMode speakerMode;
    int32_t word = -1; // unused, but kept in banks

    void serialize(BankStream &s);
};

// Set by the host's calls, on the update thread. The playing buses and VCAs follow it.
struct MixerStripState
{
    float mAPIVolume = 1;
    Owned<ModelShadow> mShadow;            // null until the host asks for the bus or VCA. Guarded by the API lock
    ModelShadow *mPlayingShadow = nullptr; // the same object, for use on the update thread
};

class MixerStripModel : public PropertyOwner, public KeptOnLiveUpdate<MixerStripState>
{
public:
    using PropertyOwner::PropertyOwner;
    static constexpr TypeSet kTypes = {ModelType::InputBus,  ModelType::GroupBus,   ModelType::ReturnBus,
                                       ModelType::MasterBus, ModelType::OutputPort, ModelType::VCA};
    static constexpr const char *kName = "MixerStripModel";

    float mVolume = 0;                       // dB
    float mPitch = 0;                        // semitones; has no effect on a VCA
    DynamicArray<Ref<class VCAModel>> mVCAs; // the VCAs that control this strip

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

// Also set by the host's calls; see MixerStripState.
struct BusState
{
    bool mAPIPaused = false;
    bool mAPIMute = false;            // of the bus; single events are muted by BusInstance::setVirtualMute
    uint64_t mPortIndex = UINT64_MAX; // none
};

class BusModel : public MixerStripModel, public KeptOnLiveUpdate<BusState>
{
public:
    enum Flag : uint32_t
    {
        Global = 1 // a bus of the mixer; otherwise a track, which each event instance has for itself
    };

    explicit BusModel(ModelType type, bool isGlobal = false) : MixerStripModel(type), mFlags(isGlobal * Global) {}
    static constexpr TypeSet kTypes = {ModelType::InputBus, ModelType::GroupBus, ModelType::ReturnBus,
                                       ModelType::MasterBus, ModelType::OutputPort};
    static constexpr const char *kName = "BusModel";

    BusType getBusType() const { return mType == ModelType::OutputPort ? BusType::Port : BusType(mType); }
    bool isGlobal() const { return mFlags & Global; }
    void serialize(BankStream &s) override;

    OutputRouting mOutput;    // if `mOutput.bus` is null, this bus is the end of the mixer, or has no output
    SpeakerMode mSpeakerMode; // of the bus's own channel group
    uint32_t mFlags;
    DynamicArray<Ref<class EffectModel>> mPreFaderEffects, mPostFaderEffects;
    DynamicArray<uint32_t> mPreFaderModes, mPostFaderModes; // the speaker mode after each of these effects
    int32_t mMeteringEffect = -1;       // index of the effect on which an event's level is measured; -1: on the track
    int32_t mMaxPolyphony = kUnlimited; // maximum number of event instances at once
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
// The end of the mixer if it is global; otherwise an event's master track, to which all its tracks lead.
class MasterBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::MasterBus};
    static constexpr const char *kName = "MasterBusModel";
    MasterBusModel() : BusModel(ModelType::MasterBus) {}
};
// Plays on a port of the output device, such as a controller's speaker.
class OutputPortModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::OutputPort};
    static constexpr const char *kName = "OutputPortModel";
    OutputPortModel() : BusModel(ModelType::OutputPort) {}
};
