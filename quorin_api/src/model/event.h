// An event is what the host starts by name: a timeline with instruments that play sounds on the event's tracks, and
// parameters that change what is heard.
#pragma once
#include "model/bus.h"
#include "model/parameter.h"

// A value that the author has stored in the event for the host.
template <class Value> struct UserProperty
{
    String name;
    Value value = {};

    void serialize(BankStream &s) { s.serialize(name, value); }
};

// Runtime state of an event. A live update of the model does not change it.
struct EventState
{
    // The loaded sample data, and the host's event description. Null until the registry contains the event.
    Owned<class EventModelAPIData> mAPIData;
};

class EventModel final : public PropertyOwner, public KeptOnLiveUpdate<EventState>
{
public:
    enum Flag : uint32_t
    {
        TopLevel = 0x1,   // the host may start the event; without this flag, only other events play it
        DoesNotEnd = 0x2, // the event continues after the end of its timeline until it is stopped; used for snapshots
        // Instances of the event don't load its sample data. The host must load them
        // (EventDescription::loadSampleData). Otherwise, none of the event's sounds are heard, not even streams.
        NoPreload = 0x4,
        PreloadWithBank = 0x8, // sample data are loaded together with the bank
        // A stop with fade-out starts the release of the envelopes, and ends those instruments whose conditions ask
        // whether the event is stopping. All other instruments continue.
        StopsByConditions = 0x10,
        // Facts that the authoring tool has computed. A fact with a Valid flag counts only if this flag is set;
        // otherwise the runtime computes the fact itself.
        Is3D = 0x20,
        Is3DValid = 0x40,
        Doppler = 0x100, // the Doppler effect changes the event's pitch
        IsStream = 0x200,
        IsStreamValid = 0x400,
        IsOneshot = 0x800,
        IsOneshotValid = 0x1000
    };

    EventModel();
    ~EventModel() override;
    EventModel &operator=(EventModel &&) noexcept;
    static constexpr TypeSet kTypes = {ModelType::Event};
    static constexpr const char *kName = "EventModel";

    void serialize(BankStream &s) override;

    // Returns whether the event plays into the event that contains it, not into a bus of the mixer.
    bool isNested(const ModelRegistry &models) const;
    // How long after its trigger an instrument starts, and whether the timeline is scheduled ahead of what is heard
    // (lookahead). Without lookahead, the event reacts to the host sooner, but sounds may start late.
    enum ScheduleMode : uint32_t
    {
        Immediately, // with the next block that the mixer renders
        OnTheSample, // one or two mixer blocks later, on the exact sample
        // After the streamingscheduledelay of ZIRK_QUORIN_ADVANCEDSETTINGS, so that streams can fill their buffers.
        Streaming,
        OnTheSampleWithoutLookahead,
        ImmediatelyWithoutLookahead
    };
    uint32_t scheduleDelayMode() const; // returns a ScheduleMode

    Ref<class TimelineModel> mTimeline;
    // The bus through which the event's sound reaches the mixer; null for snapshots.
    Ref<InputBusModel> mInputBus;
    Ref<MasterBusModel> mMasterTrack;        // the track into which all other tracks play
    Ref<class SnapshotModel> mSnapshot;      // the snapshot that is active while the event plays, or null
    DynamicArray<Ref<BusModel>> mTrackBuses; // all other tracks, sorted by ID
    DynamicArray<Ref<ParameterLayoutModel>> mParameterLayouts;
    // The IDs of the parameters of mParameterLayouts, in the same order.
    DynamicArray<ParameterModel::PublicID> mParameterIds;
    // Instruments that are not on the timeline, and start together with the event.
    DynamicArray<Ref<class InstrumentModel>> mInstruments;
    DynamicArray<UserProperty<float>> mFloatUserProperties;
    DynamicArray<UserProperty<String>> mStringUserProperties;

    int32_t mMaxInstances = 32;                       // how many instances of the event may play at the same time
    uint32_t mStealingMode = StealingMode_Virtualize; // a StealingMode: what happens if there would be more
    uint32_t mChannelPriority = 128;                  // 0 is the most important, 256 the least
    // A ScheduleMode; events that play streams use at least Streaming, see scheduleDelayMode.
    uint32_t mSchedulingMode = 0;
    float mCooldown = 0;     // minimum time between two starts, in seconds
    float mDopplerScale = 0; // percent
    // A spatial panner attenuates the event from the minimum distance to the maximum distance.
    float mMinimumDistance = 0;
    float mMaximumDistance = 0;
    uint32_t mFlags = 0;

private:
    float *findPropertyField(uint32_t index) override;
    void serializeBody(BankStream &s, const char *id);
};
