// Buses and VCAs, the parts of the mixer that sound designers build. A bus mixes sounds and other buses. A VCA is a
// fader that scales the volume of several buses.
#pragma once
#include "model/propertyowner.h"

// What happens if a new instance would exceed the maximum number of instances of an event or a bus.
enum StealingMode : uint32_t
{
    StealingMode_None, // the new instance doesn't start
    // The least audible instances become virtual: they continue without being heard. Only for events: a bus with this
    // mode has no limit.
    StealingMode_Virtualize,
    StealingMode_Oldest, // the oldest instance stops
    StealingMode_Quietest,
    StealingMode_Furthest // the instance that is furthest from the listeners stops
};

constexpr int32_t kUnlimited = INT32_MAX; // as a maximum number of instances: there is no maximum

// A ZIRK_SPEAKERMODE; 0 (ZIRK_SPEAKERMODE_DEFAULT) stands for the speaker mode of the mixer. Banks before version 59
// store one of three channel formats instead.
struct SpeakerMode
{
    uint32_t mode = 0;
    operator uint32_t() const { return mode; }
    void serialize(BankStream &s);
};

// Where a bus or an instrument sends its sound.
struct OutputRouting
{
    Ref<class BusModel> bus;
    SpeakerMode speakerMode; // of the sound that is sent
    int32_t word = -1;       // unused, but stored in banks

    void serialize(BankStream &s);
};

// What the host has set for a bus or VCA. The host's commands write it on the update thread; BusInstance and
// VCAInstance read it.
struct MixerStripState
{
    float mAPIVolume = 1;                  // linear factor
    Owned<ModelShadow> mShadow;            // null until the host gets a handle. Guarded by the API lock
    ModelShadow *mPlayingShadow = nullptr; // the same object; the update thread reads this pointer without a lock
};

// A mixer strip is a fader in the authoring tool's mixer: a bus or a VCA.
class MixerStripModel : public PropertyOwner, public KeptOnLiveUpdate<MixerStripState>
{
public:
    using PropertyOwner::PropertyOwner;
    static constexpr TypeSet kTypes = {ModelType::InputBus,  ModelType::GroupBus,   ModelType::ReturnBus,
                                       ModelType::MasterBus, ModelType::OutputPort, ModelType::VCA};
    static constexpr const char *kName = "MixerStripModel";

    float mVolume = 0;                       // dB
    float mPitch = 0;                        // semitones; unused by VCAs
    DynamicArray<Ref<class VCAModel>> mVCAs; // the VCAs that control this bus or VCA

protected:
    float *findPropertyField(uint32_t index) override;
    void serializeLevels(BankStream &s); // volume, pitch, and the VCAs that control this strip
};

enum class BusType : uint32_t
{
    Input,
    Group,
    Return,
    Master,
    Port
};

// What the host has set for a bus; see MixerStripState.
struct BusState
{
    bool mAPIPaused = false;
    bool mAPIMute = false; // only the host's own mute; BusInstance::setVirtualMute silences virtual events
    // For output ports: which device to play on, such as the second game controller; UINT64_MAX: none.
    uint64_t mPortIndex = UINT64_MAX;
};

// A bus of the mixer, or a track of an event.
class BusModel : public MixerStripModel, public KeptOnLiveUpdate<BusState>
{
public:
    enum Flag : uint32_t
    {
        // A bus of the mixer, which exists once. Without this flag the bus is a track: each event instance has its own.
        Global = 1
    };

    explicit BusModel(ModelType type, bool isGlobal = false) : MixerStripModel(type), mFlags(isGlobal * Global) {}
    static constexpr TypeSet kTypes = {ModelType::InputBus, ModelType::GroupBus, ModelType::ReturnBus,
                                       ModelType::MasterBus, ModelType::OutputPort};
    static constexpr const char *kName = "BusModel";

    BusType getBusType() const { return mType == ModelType::OutputPort ? BusType::Port : BusType(mType); }
    bool isGlobal() const { return mFlags & Global; }
    void serialize(BankStream &s) override;

    // `mOutput.bus` is null if the bus plays into no other bus, like the master bus and the input buses of nested
    // events.
    OutputRouting mOutput;
    SpeakerMode mSpeakerMode; // speaker mode of the bus's channel group
    uint32_t mFlags;
    DynamicArray<Ref<class EffectModel>> mPreFaderEffects, mPostFaderEffects;
    DynamicArray<uint32_t> mPreFaderSpeakerModes, mPostFaderSpeakerModes; // the speaker mode of each effect's output
    // For master tracks: index of the effect at which the event's level is measured; -1: at the end of the track.
    int32_t mMeteringEffect = -1;
    int32_t mMaxPolyphony = kUnlimited; // maximum number of event instances that play into the bus at the same time
    uint32_t mStealingMode = StealingMode_None;
    uint32_t mPortType = 0; // a ZIRK_PORT_TYPE; only used for output ports
};

// The bus through which the sound of an event reaches the mixer.
class InputBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::InputBus};
    static constexpr const char *kName = "InputBusModel";
    InputBusModel() : BusModel(ModelType::InputBus, true) {}
};
// Mixes the buses or instruments that play into it.
class GroupBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::GroupBus};
    static constexpr const char *kName = "GroupBusModel";
    GroupBusModel() : BusModel(ModelType::GroupBus) {}
};
// Gets its sound from the sends of other buses, see SendEffectModel.
class ReturnBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::ReturnBus};
    static constexpr const char *kName = "ReturnBusModel";
    ReturnBusModel() : BusModel(ModelType::ReturnBus) {}
};
// If the bus is global: the master bus, into which all buses of the mixer play. Otherwise the master track of an event,
// into which all tracks of the event play.
class MasterBusModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::MasterBus};
    static constexpr const char *kName = "MasterBusModel";
    MasterBusModel() : BusModel(ModelType::MasterBus) {}
};
// A bus that plays on a port of the output device, such as the speaker in a game controller.
class OutputPortModel final : public BusModel
{
public:
    static constexpr TypeSet kTypes = {ModelType::OutputPort};
    static constexpr const char *kName = "OutputPortModel";
    OutputPortModel() : BusModel(ModelType::OutputPort) {}
};
