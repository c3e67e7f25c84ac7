// Builds the packet that shows tools what plays in a runtime: events with their instances and parameters, and the
// properties that curves, modulators or snapshots are changing. The packet consists of arrays. Records refer to records
// in other arrays by index.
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
// Returns the number by which tools know an event instance. For an instance of the host, this is its handle.
uint32_t handleForTools(const EventInstance &instance);

class Builder
{
public:
    // Writes the current state of the runtime into `payload`. `reportedStarts` is how many events had started before
    // the last update pass. Reuses the memory of the last call.
    void build(Manager &manager, uint32_t reportedStarts, PacketStream &payload);

private:
    // The properties of one object: a part of mProperties.
    struct PropertyRange
    {
        int32_t firstProperty;
        int32_t count;
    };

    // These functions add the record of an object to an array of the packet.
    void addEvent(EventContainer &container); // also adds the event's playing instances
    void addInstance(EventInstance &instance);
    // Does nothing if no curve, modulator or snapshot changes the bus or its effects.
    void addBus(const BusInstance &bus);
    PropertyRange addProperties(const PlaybackPropertyOwner &owner); // adds all changed properties of `owner`

    Manager *mManager = nullptr;
    uint32_t mReportedStarts = 0;
    // The arrays of the packet.
    PacketArray mEvents, mInstances, mParameterIDs, mParameterValues, mBuses, mProperties;
    PacketArray mEffects;                       // the changed effects of the bus that is being written
    DynamicArray<ZIRK_GUID> mEventParameterIDs; // IDs of the parameters of the event that is being written
};
} // namespace Monitoring
