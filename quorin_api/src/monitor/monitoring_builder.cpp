// Numbers in the packet take as few bytes as they need: putCompact, putCount and putVarint (packetstream.h) are three
// ways to write them.
#include "monitor/monitoring_builder.h"
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "core/threadsafe.h"
#include "manager/manager.h"
#include "playback/bus.h"

using namespace Monitoring;

constexpr uint32_t kInstancesVersion = 6; // version of the packet's content

// The state of an event instance, as tools get it.
enum InstanceFlag : uint32_t
{
    NotStopped = 0x1,
    Stopping = 0x2,
    Paused = 0x4,
    Starting = 0x8,     // the host has called start, but the event isn't playing yet
    Audible = 0x10,     // the mixer processes a sound or a tail on the master track
    HasPosition = 0x20, // the host has set 3D attributes, which follow in the record
    Virtual = 0x40,
    IsSnapshot = 0x80,
    Nested = 0x100,         // another event plays the instance
    HasMeterEffect = 0x200, // the level is measured at an effect of the master track, not at the end of the track
    JustStarted = 0x400     // started or restarted since the previous update pass
};

uint32_t Monitoring::handleForTools(const EventInstance &instance)
{
    // An inner event has no handle, so tools get its serial number. In a handle, some of the upper 11 bits are set.
    constexpr uint32_t kNoHandle = 0x1FFFFF;
    return instance.shadow() ? instance.shadow()->handle() : instance.serial() & kNoHandle;
}

void Builder::build(Manager &manager, uint32_t reportedStarts, PacketStream &payload)
{
    mManager = &manager;
    mReportedStarts = reportedStarts;
    PlaybackSystem &playback = *manager.mPlayback;
    PacketArray *const arrays[] = {&mEvents, &mInstances, &mParameterIDs, &mParameterValues, &mBuses, &mProperties};
    for (PacketArray *array : arrays)
        array->clear();

    for (const ParameterInstance *parameter : playback.mGlobalParameters)
    {
        mParameterIDs.records.put(parameter->parameterModel().mID);
        mParameterValues.records.put(parameter->value());
        ++mParameterValues.count;
    }
    const uint32_t globalParameterCount = mParameterIDs.count = mParameterValues.count;
    playback.eachContainer([this](EventContainer &container) { addEvent(container); });
    for (const BusInstance *bus : playback.mGlobalBuses)
        addBus(*bus);

    payload.put(kInstancesVersion, playback.mRate.toTicks(playback.mMasterClock));
    for (const PacketArray *array : {&mEvents, &mInstances, &mParameterIDs, &mParameterValues})
        array->appendTo(payload);
    payload.put(uint32_t(0)); // number of instruments: the packet lists none
    mBuses.appendTo(payload);
    mProperties.appendTo(payload);
    payload.put(globalParameterCount);
}

void Builder::addEvent(EventContainer &container)
{
    const EventModel &model = container.eventModel();
    const uint32_t playingInstanceCount = uint32_t(container.mPlaying.count());
    PacketStream &record = mEvents.records;
    ++mEvents.count;
    record.put(model.mID);
    record.putCompact(model.mSnapshot ? 1 : 0);
    record.putCount(uint32_t(container.mInstances.count()));
    record.putCount(playingInstanceCount);
    if (!playingInstanceCount)
        return;

    mEventParameterIDs.removeAll();
    for (const Ref<ParameterLayoutModel> &id : model.mParameterLayouts)
        if (const ParameterLayoutModel *layout = mManager->mModels.get(id))
            mEventParameterIDs.pushBack(layout->mParameter);
    record.putCount(mInstances.count); // index of the event's first instance
    record.putCount(uint32_t(mEventParameterIDs.count()));
    record.putCount(mParameterIDs.count); // index of the first parameter's ID
    mParameterIDs.records.putBytes(mEventParameterIDs.data(), uint32_t(mEventParameterIDs.count() * sizeof(ZIRK_GUID)));
    mParameterIDs.count += uint32_t(mEventParameterIDs.count());
    container.mPlaying.each([this](EventInstance *instance) { addInstance(*instance); });
}

namespace
{
// Counts the channels that play into a group, directly or through other groups.
struct ChannelCount
{
    uint32_t real = 0; // channels that aren't virtual
    uint32_t total = 0;

    void add(const ChannelGroupI &group)
    {
        for (ChannelI *channel : group.mChannels)
        {
            bool isVirtual;
            if (channel->isVirtual(isVirtual) != ZIRK_OK)
                continue;
            ++total;
            real += !isVirtual;
        }
        for (const ChannelGroupI *child : group.mGroups)
            add(*child);
    }
};
} // namespace

static bool hasPosition(const ZIRK_3D_ATTRIBUTES &attributes)
{
    return memcmp(&attributes, &kDefaultPosition, sizeof attributes) != 0;
}

void Builder::addInstance(EventInstance &instance)
{
    const BusInstance &track = *instance.masterTrack();
    const uint32_t playbackState = instance.getPlaybackState();
    const ZIRK_3D_ATTRIBUTES &attributes = instance.position().state().attributes;
    const auto *const parent = static_cast<EventInstance *>(instance.parentEvent());
    const bool isStarting = instance.state() == EventInstance::State::PreparingToStart ||
                            instance.state() == EventInstance::State::DelayedForSampleData;
    bool isIdle = true;
    track.isIdle(&isIdle);
    uint32_t flags = 0;
    const auto setFlag = [&](InstanceFlag bit, bool isSet) { flags |= isSet ? uint32_t(bit) : 0; };
    setFlag(NotStopped, playbackState != ZIRK_QUORIN_PLAYBACK_STOPPED);
    setFlag(Stopping, playbackState == ZIRK_QUORIN_PLAYBACK_STOPPING);
    setFlag(Paused, instance.isPaused());
    setFlag(Starting, isStarting);
    setFlag(Audible, !isIdle);
    setFlag(HasPosition, hasPosition(attributes));
    setFlag(Virtual, instance.isVirtual());
    setFlag(IsSnapshot, instance.mSnapshot.get());
    setFlag(Nested, parent);
    setFlag(HasMeterEffect, track.busModel().mMeteringEffect != -1);
    setFlag(JustStarted, int32_t(instance.startCounter() - mReportedStarts) > 0);

    PacketStream &record = mInstances.records;
    ++mInstances.count;
    record.put(handleForTools(instance));
    record.putCompact(flags);
    if (flags & HasPosition)
        record.put(attributes);
    record.putCount(instance.timelinePosition() / kTicksPerMs);

    ChannelCount channels;
    ChannelGroupI *group;
    SystemLockScope scope;
    if (ChannelGroupI::validate(track.channelGroup(), &group, &scope) == ZIRK_OK)
        channels.add(*group);
    scope.unlock();
    record.putCount(channels.real);
    record.putCount(channels.total);

    record.putCount(mEventParameterIDs.isEmpty() ? 0 : mParameterValues.count); // index of the first parameter's value
    for (const ZIRK_GUID &id : mEventParameterIDs)
    {
        const ParameterInstance *const parameter = instance.findParameterByModel(id);
        mParameterValues.records.put(parameter ? parameter->value() : 0.0f);
    }
    mParameterValues.count += uint32_t(mEventParameterIDs.count());
    if (parent)
        record.put(handleForTools(*parent), parent->eventModel().mID);

    // CPU time of the mixer in microseconds: for the master track alone, and with all that plays into this track.
    uint32_t mixerExclusive = 0, mixerInclusive = 0;
    if (!instance.isVirtual() && playbackState != ZIRK_QUORIN_PLAYBACK_STOPPED)
        const_cast<BusInstance &>(track).getMixerTime(&mixerExclusive, &mixerInclusive);
    record.putCompact(mixerInclusive);
    record.putCompact(mixerExclusive);

    PropertyRange properties = addProperties(instance);
    // Tools always get the intensity of a snapshot, even if nothing changes it.
    const SnapshotInstance *const snapshot = instance.mSnapshot.get();
    const PlaybackProperty *const intensity = instance.findProperty(PropertyIndex::Intensity);
    if (snapshot && !(intensity && intensity->isModified()))
    {
        mProperties.records.put(PropertyIndex::Intensity, snapshot->effectiveIntensity());
        ++mProperties.count;
        ++properties.count;
    }
    record.putCompactSigned(properties.firstProperty);
    record.putCompactSigned(properties.count);
}

void Builder::addBus(const BusInstance &bus)
{
    mEffects.clear();
    uint32_t effectIndex = 0;
    bus.eachEffect(
        [&](const EffectInstance &effect)
        {
            const PropertyRange effectProperties = addProperties(effect);
            if (effectProperties.count)
            {
                mEffects.records.put(effect.effectModel().mID);
                mEffects.records.putCount(effectIndex);
                mEffects.records.putCompactSigned(effectProperties.firstProperty);
                mEffects.records.putCompactSigned(effectProperties.count);
                ++mEffects.count;
            }
            ++effectIndex;
        });
    const PropertyRange busProperties = addProperties(bus);
    if (!busProperties.count && !mEffects.count)
        return;
    PacketStream &record = mBuses.records;
    ++mBuses.count;
    record.put(bus.busModel().mID);
    record.putCount(bus.eventSerial()); // number of the event instance to which the bus belongs, or "none"
    record.putVarint(uint32_t(bus.preFaderEffects().count()));
    record.putCompactSigned(busProperties.firstProperty);
    record.putCompactSigned(busProperties.count);
    mEffects.appendTo(record);
}

Builder::PropertyRange Builder::addProperties(const PlaybackPropertyOwner &owner)
{
    const uint32_t firstProperty = mProperties.count;
    for (const Owned<PlaybackProperty> &property : owner.mProperties)
        if (property->isModified())
        {
            mProperties.records.put(property->propertyModel().mIndex, property->value());
            ++mProperties.count;
        }
    return {int32_t(firstProperty), int32_t(mProperties.count - firstProperty)};
}
