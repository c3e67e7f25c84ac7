// Measures for tools how loud buses, events and effects are, and how much time and memory they take.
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
    // Writes the levels and costs of this pass. The memory is kept for the next one. Levels are valid from the second
    // call on, as the first one switches the meters on.
    void build(Manager &manager, PacketStream &payload);
    // Switches all meters off. Call this when no tool requests levels any more.
    static void switchOff(Manager &manager);
    static void stopMeteringEffect(Manager &manager, const ZIRK_GUID &effect); // switches off its detailed metering

private:
    struct MeterRecord
    {
        ZIRK_GUID bus = {};
        ZIRK_GUID event = {}; // the event that has the bus; zero for the mixer's buses
        uint32_t busType = 0;
        uint32_t preFaderEffects = 0;
        uint32_t owner = 0;          // the handle of the event instance that has the bus
        uint32_t mixerInclusive = 0; // microseconds
        uint32_t mixerExclusive = 0;
        uint32_t updateInclusive = 0;
        uint32_t updateExclusive = 0;
        ZIRK_QUORIN_MEMORY_USAGE memory = {};
        ZIRK_DSP_METERING_INFO input, output; // without channels: not measured

        MeterRecord() { input.numchannels = output.numchannels = 0; }
    };

    void addBus(BusInstance &bus, const ZIRK_GUID &event);
    void addEvent(EventContainer &event);
    static void accumulate(EventInstance &instance, MeterRecord &sum);
    void addEffect(EffectInstance &effect, uint32_t index);
    void addLoudness(EffectInstance &effect, uint32_t index);
    void addSpectrum(EffectInstance &effect, uint32_t index);
    void addResponse(EffectInstance &effect, uint32_t index);
    void write(const MeterRecord &record);

    Manager *mManager = nullptr;
    PacketArray mRecords;
    PacketArray mEffects, mLoudness, mSpectra, mResponses; // of one bus
};
} // namespace Monitoring
