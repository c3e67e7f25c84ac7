// How loud buses and events are and what they cost, for tools.
#pragma once
#include "monitor/packetstream.h"
#include "zirk_dsp.h"
#include "zirk_quorin_common.h"

class BusInstance;
class EffectInstance;
class EventContainer;
class EventInstance;
class Manager;

namespace Monitoring
{
class MeteringBuilder
{
public:
    // One for each pass; the memory stays. Levels are there from the second one on.
    void build(Manager &manager, PacketStream &payload);
    // Nobody wants levels any more: then nothing is measured for them.
    static void switchOff(Manager &manager);
    static void leaveEffect(Manager &manager, const ZIRK_GUID &effect); // that was measured in detail

private:
    struct Record
    {
        ZIRK_GUID bus = {};
        ZIRK_GUID event = {}; // that has the bus
        uint32_t busType = 0;
        uint32_t preFaderEffects = 0;
        uint32_t owner = 0;          // the handle of the event instance that has the bus
        uint32_t mixerInclusive = 0; // microseconds
        uint32_t mixerExclusive = 0;
        uint32_t updateInclusive = 0;
        uint32_t updateExclusive = 0;
        ZIRK_QUORIN_MEMORY_USAGE memory = {};
        ZIRK_DSP_METERING_INFO input, output; // without channels: not measured

        Record() { input.numchannels = output.numchannels = 0; }
    };

    void addBus(BusInstance &bus, const ZIRK_GUID &event);
    void addEvent(EventContainer &event);
    static void accumulate(EventInstance &instance, Record &sum);
    void addEffect(EffectInstance &effect, uint32_t index);
    void addLoudness(EffectInstance &effect, uint32_t index);
    void addSpectrum(EffectInstance &effect, uint32_t index);
    void addResponse(EffectInstance &effect, uint32_t index);
    void write(const Record &record);

    Manager *mManager = nullptr;
    PacketArray mRecords;
    PacketArray mEffects, mLoudness, mSpectra, mResponses; // of one bus
};
} // namespace Monitoring
