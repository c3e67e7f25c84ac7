// A picture of what plays in a runtime, for tools: events with their instances and parameters, and the properties that
// something moves. Records refer to each other by their places in arrays, which go out one after the other.
#pragma once
#include "container/array.h"
#include "monitor/packetstream.h"

class BusInstance;
class EventContainer;
class EventInstance;
class Manager;
class PlaybackPropertyOwner;

namespace Monitoring
{
class Builder
{
public:
    // One for each pass; the memory stays.
    void build(Manager &manager, PacketStream &payload);

private:
    struct Range // in mProperties
    {
        int32_t start;
        int32_t count;
    };

    void addEvent(EventContainer &event);
    void addInstance(EventInstance &instance);
    void addBus(const BusInstance &bus);
    Range addProperties(const PlaybackPropertyOwner &owner);

    Manager *mManager = nullptr;
    PacketArray mEvents, mInstances, mParameterIDs, mParameterValues, mBuses, mProperties;
    PacketArray mEffects;                // of one bus
    DynamicArray<ZIRK_GUID> mParameters; // of one event
};
} // namespace Monitoring
