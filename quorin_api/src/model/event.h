// An event: a timeline with its tracks, parameters and instruments, which the host starts by name.
#pragma once
#include "model/bus.h"
#include "model/parameter.h"

template <class Value> struct UserProperty
{
    String name;
    Value value = {};

    void serialize(BankStream &s) { s.serialize(name, value); }
};

struct EventState
{
    Owned<class EventModelAPIData> mAPIData; // null unless the event is registered
};

class EventModel final : public PropertyOwner, public KeptOnLiveUpdate<EventState>
{
public:
    enum Flag : uint32_t
    {
        TopLevel = 0x1,        // the host may start it; other events are only played by events
        DoesNotEnd = 0x2,      // keeps playing at the end of its timeline, as snapshots do
        NoPreload = 0x4,       // no sample data are loaded ahead for its instances, nor for this event inside others
        PreloadWithBank = 0x8, // its sample data are loaded together with its bank
        // A stop with fade-out doesn't release the instruments: it starts the envelopes' release, and conditions that
        // ask for it end them.
        StopsByConditions = 0x10,
        // Facts that the author's tool has found out. Without its Valid flag, the runtime finds out a fact itself.
        Is3D = 0x20,
        Is3DValid = 0x40,
        Doppler = 0x100,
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

    // True if its sound goes to the event that contains it, not to the mixer.
    bool isNested(const ModelRegistry &models) const;
    // Selects how long after its trigger an instrument is heard, and whether the timeline is planned ahead. Without
    // lookahead, the event reacts to the game sooner, but sounds may start late.
    enum ScheduleMode : uint32_t
    {
        AtOnce,
        OnTheSample, // one or two mixer blocks later
        Streaming,   // after streamingscheduledelay, so that streams can prebuffer
        OnTheSampleWithoutLookahead,
        AtOnceWithoutLookahead
    };
    uint32_t scheduleDelayMode() const; // a ScheduleMode

    Ref<class TimelineModel> mTimeline;
    Ref<InputBusModel> mInputBus;            // through which its sound reaches the mixer; null for snapshots
    Ref<MasterBusModel> mMasterTrack;        // to which its tracks lead
    Ref<class SnapshotModel> mSnapshot;      // applied while the event plays, or null
    DynamicArray<Ref<BusModel>> mTrackBuses; // its other tracks, in the order of their IDs
    DynamicArray<Ref<ParameterLayoutModel>> mParameterLayouts;
    DynamicArray<ParameterModel::PublicID> mParameterIds;  // IDs of these layouts' parameters, in the same order
    DynamicArray<Ref<class InstrumentModel>> mInstruments; // that start with the event, wherever the timeline is
    DynamicArray<UserProperty<float>> mFloatUserProperties;
    DynamicArray<UserProperty<String>> mStringUserProperties;

    int32_t mMaxInstances = 32;
    uint32_t mStealingMode = StealingMode_Virtualize;
    uint32_t mChannelPriority = 128; // 0 is the most important, 256 the least
    uint32_t mSchedulingMode = 0;    // a ScheduleMode for events without streams; see scheduleDelayMode
    float mCooldown = 0;             // minimum time between two starts, in seconds
    float mDopplerScale = 0;         // percent
    float mMinimumDistance = 0;      // the event's panners attenuate it between these two distances
    float mMaximumDistance = 0;
    uint32_t mFlags = 0;

private:
    float *findValue(uint32_t index) override;
    void serializeBody(BankStream &s, const char *id);
};
