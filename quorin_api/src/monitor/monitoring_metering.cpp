// Tools get one record for each bus, and one for each event. The record of a bus also contains the values of its
// effects.
//
// An effect measures its levels while it has users that need them. EffectInstance::setMetering(user, user) adds a user,
// and setMetering(user, 0) removes it. The tools are the user EffectInstance::Monitoring.
#include "monitor/monitoring_metering.h"
#include "dsp/decibels.h"
#include "manager/manager.h"
#include "monitor/monitoring_builder.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "zirk_units.h"

#include <cmath>

using namespace Monitoring;

constexpr uint32_t kMetersVersion = 3; // version of the packet's content
constexpr float kMaxLevel = 4;         // highest level that a packet can contain, as a linear gain
constexpr float kMaxBinDb = 10;        // highest level of a frequency that a packet can contain

enum RecordFlag : uint16_t // which optional values a record contains
{
    HasEventInstance = 0x1,
    HasMixerTime = 0x2,
    HasInputLevels = 0x4,
    HasOutputLevels = 0x8,
    HasEffects = 0x10,
    HasLoudness = 0x20,
    HasUpdateTime = 0x40,
    HasEvent = 0x80,
    HasMemory = 0x100,
    HasSpectra = 0x200,
    HasBandGains = 0x400
};

void MeteringBuilder::build(Manager &manager, PacketStream &payload)
{
    mManager = &manager;
    PlaybackSystem &playback = *manager.mPlayback;
    mMeterRecords.clear();
    for (BusInstance *bus : playback.mGlobalBuses) // the buses of the mixer; addEvent() adds the input buses
        addBus(*bus, {});
    for (BusInstance *bus : playback.mEventBuses) // the tracks of events
        if (!bus->event()->isStopped())
            addBus(*bus, bus->event()->eventModel().mID);
    playback.mActiveContainers.each([this](EventContainer *container) { addEvent(*container); });
    payload.put(kMetersVersion, playback.mRate.toTicks(playback.mMasterClock));
    mMeterRecords.appendTo(payload);
}

template <class Step> static void eachBus(const PlaybackSystem &playback, Step step)
{
    for (const auto *buses : {&playback.mGlobalBuses, &playback.mInputBuses, &playback.mEventBuses})
        for (BusInstance *bus : *buses)
            step(*bus);
}

void MeteringBuilder::switchOffMeters(Manager &manager)
{
    eachBus(*manager.mPlayback,
            [](BusInstance &bus)
            {
                bus.setMeteringEnabled(false);
                bus.eachEffect([](EffectInstance &effect) { effect.setMetering(EffectInstance::Monitoring, 0); });
            });
}

void MeteringBuilder::stopMeteringEffect(Manager &manager, const ZIRK_GUID &effectID)
{
    const auto stop = [&](EffectInstance &each)
    {
        if (each.effectModel().mID == effectID)
            each.setMetering(EffectInstance::Monitoring, 0);
    };
    eachBus(*manager.mPlayback, [&](BusInstance &bus) { bus.eachEffect(stop); });
}

// --- Buses

void MeteringBuilder::addBus(BusInstance &bus, const ZIRK_GUID &eventID)
{
    MemoryUsage &memory = bus.memoryUsage();
    MeterRecord record;
    record.bus = bus.busModel().mID;
    record.event = eventID;
    record.busType = uint32_t(bus.busModel().mType);
    record.preFaderEffects = uint32_t(bus.preFaderEffects().count());
    record.instanceHandle = bus.event() ? handleForTools(*static_cast<EventInstance *>(bus.event())) : 0;
    record.updateInclusive = bus.timeUsage().updateInclusive;
    record.updateExclusive = bus.timeUsage().update;
    record.memory = {int(memory.exclusive), int(memory.inclusive), int(memory.samples.bytes())};
    bus.getMixerTime(&record.mixerExclusive, &record.mixerInclusive);
    if (!bus.event() || !static_cast<EventInstance *>(bus.event())->isVirtual())
    {
        bus.setMeteringEnabled(true);
        bus.getMeteringInfo(&record.input, &record.output);
    }
    bus.eachEffect([&](EffectInstance &effect) { addEffect(effect, mEffects.count); });
    writeRecord(record);
}

// --- Effects. The levels of an effect are measured only if a tool has requested them.

// Writes the number of channels, and the peak and RMS level of each channel: 65535 stands for kMaxLevel.
static void putLevels(PacketStream &stream, const ZIRK_DSP_METERING_INFO &levels)
{
    const auto put = [&](float level)
    { stream.put(saturate<uint16_t>(std::clamp(level / kMaxLevel, 0.0f, 1.0f) * 65535)); };
    stream.put(uint8_t(levels.numchannels));
    for (int channel = 0; channel < levels.numchannels; ++channel)
    {
        put(levels.peaklevel[channel]);
        put(levels.rmslevel[channel]);
    }
}

void MeteringBuilder::addEffect(EffectInstance &effect, uint32_t effectIndex)
{
    ZIRK_DSP_METERING_INFO levels = {};
    ZIRK_DSP_TYPE type = ZIRK_DSP_TYPE_UNKNOWN;
    unsigned int mixerMicroseconds = 0;
    effect.dsp()->getType(&type);
    effect.dsp()->getCPUUsage(&mixerMicroseconds, nullptr);
    if (mManager->mPlayback->mMeteredEffects.contains(effect.effectModel().mID))
    {
        effect.setMetering(EffectInstance::Monitoring, EffectInstance::Monitoring);
        effect.getEffectMeteringInfo(&levels);
        if (type == ZIRK_DSP_TYPE_LOUDNESS_METER)
            addLoudness(effect, effectIndex);
        else if (type == ZIRK_DSP_TYPE_FFT)
            addSpectrum(effect, effectIndex);
        else if (type == ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS)
            addBandGains(effect, effectIndex);
    }
    PacketStream &record = mEffects.records;
    ++mEffects.count;
    record.put(effect.effectModel().mID, uint8_t(levels.numchannels != 0));
    if (levels.numchannels)
        putLevels(record, levels);
    record.putCompact(mixerMicroseconds);
    record.putVarint(uint32_t(type));
}

// Returns the value of a data parameter, or null if the unit has no such parameter of this type.
template <class Data> static const Data *dataOf(EffectInstance &effect, int parameter)
{
    void *data = nullptr;
    unsigned int size = 0;
    const ZIRK_RESULT result = effect.dsp()->getParameterData(parameter, &data, &size, nullptr, 0);
    return result == ZIRK_OK && size == sizeof(Data) ? static_cast<const Data *>(data) : nullptr;
}

void MeteringBuilder::addLoudness(EffectInstance &effect, uint32_t effectIndex)
{
    const auto *const loudness = dataOf<ZIRK_DSP_LOUDNESS_METER_INFO_TYPE>(effect, ZIRK_DSP_LOUDNESS_METER_LOUDNESS);
    if (!loudness)
        return;
    mLoudness.records.putVarint(effectIndex);
    // Sends the fields of the structure up to maxtruepeak, without the last one.
    mLoudness.records.putBytes(loudness, offsetof(ZIRK_DSP_LOUDNESS_METER_INFO_TYPE, maxmomentaryloudness));
    ++mLoudness.count;
}

void MeteringBuilder::addSpectrum(EffectInstance &effect, uint32_t effectIndex)
{
    const auto *const fft = dataOf<ZIRK_DSP_PARAMETER_FFT>(effect, ZIRK_DSP_FFT_SPECTRUM_DATA);
    if (!fft || fft->numchannels > ZIRK_MAX_CHANNEL_WIDTH)
        return;
    const int bins = std::max(fft->length / 2, 0);
    float rms = 0, centroid = 0;
    effect.dsp()->getParameterFloat(ZIRK_DSP_FFT_RMS, &rms, nullptr, 0);
    effect.dsp()->getParameterFloat(ZIRK_DSP_FFT_CENTROID, &centroid, nullptr, 0);
    PacketStream &record = mSpectra.records;
    ++mSpectra.count;
    record.putVarint(effectIndex);
    record.putCount(uint32_t(fft->numchannels));
    // Writes the distance between two bins in Hz, the RMS level in dB, and the spectral centroid in Hz.
    record.put(bins ? float(mManager->mPlayback->mRate.hz) / float(fft->length) : 0, bins ? linearToDecibels(rms) : 0,
               centroid);
    for (int channel = 0; channel < fft->numchannels; ++channel)
    {
        record.put(uint32_t(bins));
        for (int bin = 0; bin < bins; ++bin)
        {
            const float normalised =
                (linearToDecibels(fft->spectrum[channel][bin]) - kSilenceDb) / (kMaxBinDb - kSilenceDb);
            record.put(saturate<uint8_t>(std::clamp(normalised, 0.0f, 1.0f) * 255));
        }
    }
}

void MeteringBuilder::addBandGains(EffectInstance &effect, uint32_t effectIndex)
{
    // For each band, the square of the gain that the compressor applies at the moment, as the mean of all channels.
    float meanSquares[3] = {};
    int channels = 0;
    for (int band = 0; band < 3; ++band)
    {
        constexpr int kParametersPerBand = ZIRK_DSP_MULTIBAND_DYNAMICS_B_MODE - ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE;
        const auto *const gains = dataOf<ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE>(
            effect, ZIRK_DSP_MULTIBAND_DYNAMICS_A_RESPONSE + band * kParametersPerBand);
        if (!gains)
            return;
        if (band == 0)
            channels = std::clamp(gains->numchannels, 0, ZIRK_MAX_CHANNEL_WIDTH);
        for (int channel = 0; channel < channels; ++channel)
            meanSquares[band] += gains->rms[channel] * gains->rms[channel] / float(channels);
    }
    mBandGains.records.putVarint(effectIndex);
    mBandGains.records.put(std::sqrt(meanSquares[0]), std::sqrt(meanSquares[1]), std::sqrt(meanSquares[2]));
    ++mBandGains.count;
}

// --- Events. Usually all instances of an event play into the same input bus, and the level of this bus is the event's
// level. But the levels of the instances are added up if an instance has no input bus, or if an effect on the event's
// master track measures the level.

void MeteringBuilder::addEvent(EventContainer &container)
{
    const EventModel &model = container.eventModel();
    const MasterBusModel *const masterTrack = mManager->mModels.get(model.mMasterTrack);
    const InputBusModel *const inputBus = model.mInputBus ? mManager->mModels.get(model.mInputBus) : nullptr;
    if (!masterTrack || !inputBus)
        return;
    bool mustSumInstances = masterTrack->mMeteringEffect != -1;
    container.mPlaying.each([&](const EventInstance *instance) { mustSumInstances |= !instance->inputBus(); });
    if (!mustSumInstances)
    {
        if (BusInstance *bus = mManager->mPlayback->findSharedBus(inputBus->mID))
            addBus(*bus, model.mID);
        return;
    }
    if (container.mPlaying.isEmpty())
        return;
    MeterRecord sum;
    sum.bus = inputBus->mID;
    sum.event = model.mID;
    sum.output = {};
    container.mPlaying.each([&](EventInstance *instance) { addInstanceToSum(*instance, sum); });
    for (float &level : sum.output.rmslevel)
        level = std::sqrt(level);
    writeRecord(sum);
}

// Adds the values of one instance to `sum`. Of the RMS levels, the squares are added, because the powers of sounds that
// play together add up.
void MeteringBuilder::addInstanceToSum(EventInstance &instance, MeterRecord &sum)
{
    sum.mixerInclusive += instance.mMixerTimeInclusive;
    sum.mixerExclusive += instance.mTimeUsage.mixer;
    sum.updateInclusive += instance.mTimeUsage.updateInclusive;
    sum.updateExclusive += instance.mTimeUsage.update;
    sum.memory.exclusive += int(instance.mMemoryUsage.exclusive);
    sum.memory.inclusive += int(instance.mMemoryUsage.inclusive);
    if (!sum.memory.sampledata) // all instances use the same data
        sum.memory.sampledata = int(instance.mMemoryUsage.samples.bytes());
    if (instance.isVirtual())
        return;

    BusInstance &track = *instance.masterTrack();
    ZIRK_DSP_METERING_INFO levels = {};
    int effectsToSkip = track.busModel().mMeteringEffect; // the number of effects before the one that is measured
    if (effectsToSkip == -1)
    {
        track.setMeteringEnabled(true);
        track.getMeteringInfo(nullptr, &levels);
    }
    else
        track.eachEffect(
            [&](EffectInstance &effect)
            {
                if (effectsToSkip-- != 0)
                    return;
                effect.setMetering(EffectInstance::Monitoring, EffectInstance::Monitoring);
                effect.getEffectMeteringInfo(&levels);
            });
    sum.output.numchannels = std::max(sum.output.numchannels, levels.numchannels);
    for (int channel = 0; channel < levels.numchannels; ++channel)
    {
        sum.output.peaklevel[channel] = std::max(sum.output.peaklevel[channel], levels.peaklevel[channel]);
        sum.output.rmslevel[channel] += levels.rmslevel[channel] * levels.rmslevel[channel];
    }
}

// --- Output

void MeteringBuilder::writeRecord(const MeterRecord &record)
{
    const ZIRK_QUORIN_MEMORY_USAGE &memory = record.memory;
    uint16_t flags = 0;
    const auto setFlag = [&](RecordFlag bit, bool isSet)
    {
        flags |= isSet ? bit : 0;
        return isSet;
    };
    setFlag(HasEventInstance, record.instanceHandle);
    setFlag(HasMixerTime, record.mixerInclusive || record.mixerExclusive);
    setFlag(HasInputLevels, record.input.numchannels);
    setFlag(HasOutputLevels, record.output.numchannels);
    setFlag(HasEffects, mEffects.count);
    setFlag(HasLoudness, mLoudness.count);
    setFlag(HasUpdateTime, record.updateInclusive || record.updateExclusive);
    setFlag(HasEvent, !(record.event == ZIRK_GUID{}));
    setFlag(HasMemory, memory.inclusive || memory.exclusive || memory.sampledata);
    setFlag(HasSpectra, mSpectra.count);
    setFlag(HasBandGains, mBandGains.count);

    PacketStream &stream = mMeterRecords.records;
    ++mMeterRecords.count;
    stream.put(record.bus, record.busType, flags);
    stream.putVarint(record.preFaderEffects);
    if (flags & HasEventInstance)
        stream.put(record.instanceHandle);
    if (flags & HasMixerTime)
    {
        stream.putCompact(record.mixerInclusive);
        stream.putCompact(record.mixerExclusive);
    }
    if (flags & HasInputLevels)
        putLevels(stream, record.input);
    if (flags & HasOutputLevels)
        putLevels(stream, record.output);
    for (PacketArray *array : {&mEffects, &mLoudness, &mSpectra, &mBandGains})
        if (array->count)
        {
            array->appendTo(stream);
            array->clear(); // so that the next bus starts with an empty array
        }
    if (flags & HasUpdateTime)
    {
        stream.putCompact(record.updateInclusive);
        stream.putCompact(record.updateExclusive);
    }
    if (flags & HasEvent)
        stream.put(record.event);
    if (flags & HasMemory)
        for (const int bytes : {memory.inclusive, memory.exclusive, memory.sampledata})
            stream.putCompactSigned(bytes);
}
