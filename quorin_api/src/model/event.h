// An event: a timeline with its tracks, parameters and instruments, which the host starts by name.
#pragma once
#include "model/bus.h"
#include "model/parameter.h"

template <class Value> struct UserProperty
{
    String name;
    Value value = {};

    void serialize(BankStream &s) { s.values(name, value); }
};

struct EventState
{
    Owned<class EventModelAPIData> mAPIData; // while it is registered
};

class EventModel final : public PropertyOwner, public Kept<EventState>
{
public:
    enum Flag : uint32_t
    {
        TopLevel = 0x1,           // the host may start it; else only other events play it
        DoesNotEnd = 0x2,         // by itself, when its timeline is over: snapshots
        NoPreload = 0x4,          // its instances don't load sample data ahead, nor do events that contain it
        PreloadWithBank = 0x8,    // its sample data load together with those of its bank
        StopsByConditions = 0x10, // a stop with fade-out lets its conditions end it, instead of releasing modulators
        Is3D = 0x20,
        Is3DValid = 0x40, // the author's tool knew the answer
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

    // Whether its sound goes to the event that contains it, not to the mixer.
    bool isNested(const ModelRegistry &models) const;
    // When what it starts is heard, and whether its timeline is laid out some way ahead or, to follow the game without
    // delay, only as far as it must.
    enum ScheduleMode : uint32_t
    {
        AtOnce,
        OnTheSample, // some blocks late
        Streaming,   // as late as streams need
        OnTheSampleWithoutLookahead,
        AtOnceWithoutLookahead
    };
    uint32_t scheduleDelayMode() const; // a ScheduleMode

    Ref<class TimelineModel> mTimeline;
    Ref<InputBusModel> mInputBus;            // where it leaves for the mixer; null for snapshots
    Ref<MasterBusModel> mMasterTrack;        // in which its tracks come together
    Ref<class SnapshotModel> mSnapshot;      // that it holds while it plays, or null
    DynamicArray<Ref<BusModel>> mTrackBuses; // its other tracks, in the order of their IDs
    DynamicArray<Ref<ParameterLayoutModel>> mParameterLayouts;
    DynamicArray<ParameterModel::PublicID> mParameterIds;  // of these layouts' parameters, in their order
    DynamicArray<Ref<class InstrumentModel>> mInstruments; // that start with the event
    DynamicArray<UserProperty<float>> mFloatUserProperties;
    DynamicArray<UserProperty<String>> mStringUserProperties;

    int32_t mMaxInstances = 32;
    uint32_t mStealingMode = StealingMode_Virtualize;
    uint32_t mChannelPriority = 128; // 0 is the most important, 256 the least
    uint32_t mSchedulingMode = 0;    // as scheduleDelayMode, but for what streams
    float mCooldown = 0;             // seconds until it starts again
    float mDopplerScale = 0;         // percent
    float mMinimumDistance = 0;      // between which its effects fade it
    float mMaximumDistance = 0;
    uint32_t mFlags = 0;

private:
    float *findValue(uint32_t index) override;
    void serializeBody(BankStream &s, const char *id);
};
