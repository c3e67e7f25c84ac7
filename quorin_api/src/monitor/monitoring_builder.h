// Describes to tools what plays in a runtime: events with their instances and parameters, and the properties that
// curves, modulators or snapshots are changing. Records refer to each other by their indices in arrays, which are sent
// one after the other.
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
    // Writes the state of this pass. The memory is kept for the next one.
    void build(Manager &manager, PacketStream &payload);

private:
    struct PropertyRange // in mProperties
    {
        int32_t start;
        int32_t count;
    };

    void addEvent(EventContainer &event);
    void addInstance(EventInstance &instance);
    void addBus(const BusInstance &bus);
    PropertyRange addProperties(const PlaybackPropertyOwner &owner);

    Manager *mManager = nullptr;
    PacketArray mEvents, mInstances, mParameterIDs, mParameterValues, mBuses, mProperties;
    PacketArray mEffects;                // of one bus
    DynamicArray<ZIRK_GUID> mParameters; // of one event
};
} // namespace Monitoring
