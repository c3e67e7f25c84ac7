// Builds the packet that shows tools the levels of buses, events and effects, and how much processor time and memory
// they take.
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
    // Writes the current values into `payload`. The first call switches the level meters on, so the first packet
    // contains no levels yet. Reuses the memory of the last call.
    void build(Manager &manager, PacketStream &payload);
    // Switches all meters off. Call this when no tool requests levels any more.
    static void switchOffMeters(Manager &manager);
    static void stopMeteringEffect(Manager &manager, const ZIRK_GUID &effectID); // switches the effect's meter off

private:
    // The values of one bus, or the sums for one event.
    struct MeterRecord
    {
        ZIRK_GUID bus = {};           // ID of the bus
        ZIRK_GUID event = {};         // ID of the event to which the bus belongs; zero for a bus of the mixer
        uint32_t busType = 0;         // ModelType
        uint32_t preFaderEffects = 0; // the number of effects before the fader
        uint32_t instanceHandle = 0;  // of the event instance to which the bus belongs, or 0
        // Processor time of the last mixer block and of the last update pass, in microseconds. Inclusive times also
        // count everything that plays into the bus.
        uint32_t mixerInclusive = 0;
        uint32_t mixerExclusive = 0;
        uint32_t updateInclusive = 0;
        uint32_t updateExclusive = 0;
        ZIRK_QUORIN_MEMORY_USAGE memory = {};
        ZIRK_DSP_METERING_INFO input, output; // levels at both ends of the DSP chain; 0 channels: unknown

        MeterRecord() { input.numchannels = output.numchannels = 0; }
    };

    void addBus(BusInstance &bus, const ZIRK_GUID &eventID);
    void addEvent(EventContainer &container);
    static void addInstanceToSum(EventInstance &instance, MeterRecord &sum);
    // The next four functions add the values of an effect. `effectIndex`: the position of this effect among all effects
    // of the bus.
    void addEffect(EffectInstance &effect, uint32_t effectIndex);
    void addLoudness(EffectInstance &effect, uint32_t effectIndex);  // of a loudness meter
    void addSpectrum(EffectInstance &effect, uint32_t effectIndex);  // of a spectrum analyser
    void addBandGains(EffectInstance &effect, uint32_t effectIndex); // of the bands of a multiband compressor
    // Writes a record, and the values of all effects that were added since the last record.
    void writeRecord(const MeterRecord &record);

    Manager *mManager = nullptr;
    PacketArray mMeterRecords;                             // of all buses and events
    PacketArray mEffects, mLoudness, mSpectra, mBandGains; // values of effects on the bus that is being written
};
} // namespace Monitoring
