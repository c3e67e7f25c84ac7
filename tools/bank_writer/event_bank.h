// A bank with events.
//
//     EventBank bank;
//     EventItem bell{.number = 100};
//     bell.triggered = {{bank.instrument(bank.waveform(sine(880, 48000, 9600)), bell), 24000}};
//     bank.add(bell);
//     bank.names["event:/Bell"] = bell.number;
//
// A model's number is the first field of its ID. Positions and lengths are ticks of 48 kHz.
#pragma once
#include "bank_writer/bank.h"

// What moves a property: curves and modulators by their numbers.
struct PropertyItem
{
    uint32_t index;
    std::vector<uint32_t> curves = {}, modulators = {};
    uint32_t method = 2; // they add up
    uint32_t type = 0;
    uint32_t mapping = 0;
};

struct TriggerItem
{
    uint32_t instrument;
    uint32_t position = 0;
    uint32_t length = 48000;
};

struct TransitionItem
{
    uint32_t number;
    uint32_t destination; // a marker
    uint32_t start, end;
    std::string conditions = ::bytes(0u);
    uint32_t flags = 0;
    uint32_t quantizationUnit = 0;
    int quantizationCount = 0;
};

struct MarkerItem
{
    uint32_t number, position;
    std::string name;
};

struct TempoItem
{
    uint32_t position;
    float tempo = 120;
    uint32_t upper = 4, lower = 4;
};

// Its timeline and its master track have the next two numbers.
struct EventItem
{
    uint32_t number;
    std::vector<TriggerItem> triggered = {}, timeLocked = {};
    std::vector<uint32_t> sustainPoints = {};
    std::vector<TransitionItem> transitions = {};
    std::vector<MarkerItem> markers = {};
    std::vector<TempoItem> tempos = {};
    std::vector<uint32_t> curves = {};     // that follow the timeline
    std::vector<uint32_t> parameters = {}; // see EventBank::parameter
    std::vector<PropertyItem> trackProperties = {};
    float trackVolume = 0; // dB
    std::vector<uint32_t> effects = {};
    int maxInstances = 32;
    uint32_t stealingMode = 1; // virtual ones
    uint32_t flags = 1;        // the host may start it
    float cooldown = 0;
    uint32_t inputBus = 3;
    uint32_t snapshot = 0;

    uint32_t timeline() const { return number + 1; }
    uint32_t masterTrack() const { return number + 2; }
};

struct InstrumentItem
{
    float volume = 0; // dB
    float pitch = 0;  // semitones
    int loopCount = 0;
    uint32_t flags = 0;
    float probability = 100;
    uint32_t startOffset = 0;
    bool isEntry = false; // of a playlist, whose track it shares
    std::string conditions = ::bytes(0u);
    std::vector<PropertyItem> properties = {};
};

struct ParameterItem
{
    std::string name;
    float minimum = 0, maximum = 1;
    float value = 3.4028235e38f; // the minimum
    uint32_t kind = 0;
    uint32_t flags = 0;
    std::vector<std::string> labels = {};
    std::vector<PropertyItem> properties = {};
};

struct CurvePointItem
{
    float position; // of a parameter; a timeline's is whole ticks
    float value;
    float shape = 0;
    uint32_t kind = 0;
};

struct EventBank : BankBytes
{
    static constexpr uint32_t kMasterBus = 2, kInputBus = 3;

    EventBank()
    {
        lists["MBSS"] = {list("MBUS", chunk("MBSB", id(kMasterBus), routing(0)), busBody(true), kNoProperties)};
        inputBus(kInputBus, kMasterBus);
        sampleBanks = {""};
        names["bus:/"] = kMasterBus;
    }

    // --- Sounds.
    uint32_t waveform(const Samples &samples, uint32_t mode = 1)
    {
        const uint32_t number = next();
        lists["WAVS"].push_back(chunk("WAV ", id(number), element(0u, uint32_t(mSounds.sounds.size()), mode)));
        mSounds.sounds.push_back(pcmBankSound(mono(samples), 48000));
        sampleBanks[0] = mSounds.bytes();
        return number;
    }

    // --- Instruments.
    uint32_t instrument(uint32_t waveform, const EventItem &event, const InstrumentItem &item = {})
    {
        return add(
            "WAIS", "WAIT", [&](uint32_t number) { return chunk("WAIB", id(number), id(waveform)); }, event, item);
    }
    uint32_t multi(const std::vector<uint32_t> &entries, const EventItem &event, uint32_t playMode = 0,
                   const InstrumentItem &item = {})
    {
        return add(
            "MUIS", "MUIT", [&](uint32_t number) { return chunk("MUIB", id(number)) + playlist(entries, playMode); },
            event, item);
    }
    uint32_t programmer(const std::string &name, const EventItem &event, const InstrumentItem &item = {})
    {
        return add(
            "PRIS", "PRIT", [&](uint32_t number) { return chunk("PRIB", id(number), text(name)); }, event, item);
    }
    uint32_t nested(uint32_t inner, const EventItem &event, const InstrumentItem &item = {})
    {
        return add(
            "EVIS", "EVIT", [&](uint32_t number) { return chunk("EVIB", id(number), id(inner), 100.0f, array({})); },
            event, item);
    }
    uint32_t silence(float milliseconds, const EventItem &event, const InstrumentItem &item = {})
    {
        return add(
            "SLNS", "SLNI", [&](uint32_t number) { return chunk("SLNB", id(number), milliseconds); }, event, item);
    }
    uint32_t command(uint32_t what, uint32_t target, float value, const EventItem &event,
                     const InstrumentItem &item = {})
    {
        return add(
            "CMDS", "CMDI", [&](uint32_t number) { return chunk("CMDB", id(number), what, id(target), value); }, event,
            item);
    }
    uint32_t scatterer(const std::vector<uint32_t> &entries, float seconds, int count, const EventItem &event,
                       const InstrumentItem &item = {})
    {
        return add(
            "SPIS", "SPIT",
            [&](uint32_t number) {
                return chunk("SPIB", id(number), INT32_MAX, count, seconds, seconds, 0u, 100.0f, 0u, 0) +
                       playlist(entries, 0);
            },
            event, item);
    }

    // --- Values.
    // With the use of it in one event, whose number it returns.
    uint32_t parameter(const ParameterItem &item, const std::vector<uint32_t> &curves = {},
                       const std::vector<uint32_t> &instruments = {})
    {
        const uint32_t number = next();
        std::vector<std::string> labels;
        for (const std::string &label : item.labels)
            labels.push_back(text(label));
        lists["PRMS"].push_back(list("PARM",
                                     chunk("PRMB", id(number), item.flags, item.kind, text(item.name), item.minimum,
                                           item.maximum, item.value, 0.0f, array(labels, false)),
                                     properties(item.properties)));
        return use(number, curves, instruments);
    }
    // Another event's use of a parameter that is there.
    uint32_t use(uint32_t parameter, const std::vector<uint32_t> &curves, const std::vector<uint32_t> &instruments)
    {
        const uint32_t layout = next();
        lists["PMLS"].push_back(list("PMLO", chunk("PMLB", id(layout), id(parameter), array(ids(instruments)), 0u),
                                     chunk("CTRO", array(ids(curves)))));
        return layout;
    }
    static uint32_t parameterOf(uint32_t layout) { return layout - 1; } // as `parameter` has made them

    // From a parameter or timeline to a property of some model. Returns the number of the controller.
    uint32_t curve(uint32_t target, uint32_t property, const std::vector<CurvePointItem> &points,
                   bool isTimeline = false)
    {
        std::vector<std::string> stored;
        for (const CurvePointItem &point : points)
            stored.push_back((isTimeline ? ::bytes(uint32_t(point.position)) : ::bytes(point.position)) +
                             ::bytes(point.value, point.shape, point.kind));
        const uint32_t curve = next(), controller = next();
        lists["CRVS"].push_back(chunk("CURV", id(curve), id(0), array(stored)));
        lists["CTRS"].push_back(chunk("CTRL", id(controller), id(target), id(curve), property));
        return controller;
    }
    uint32_t modulator(uint32_t target, uint32_t property, uint32_t kind, const std::string &own)
    {
        const uint32_t number = next();
        lists["MODS"].push_back(
            list("MODU", chunk("MODB", element(id(number), id(target), property, kind, 0u, 0u), own), kNoProperties));
        return number;
    }
    // Milliseconds; levels in units of the property.
    uint32_t envelope(uint32_t target, uint32_t property, float initial, float peak, float sustain, float attack,
                      float hold, float decay, float release, float final)
    {
        return modulator(target, property, 0,
                         ::bytes(initial, peak, sustain, attack, hold, decay, release, 0.0f, 0.0f, 0.0f, final));
    }

    // --- The mixer.
    void inputBus(uint32_t number, uint32_t output)
    {
        lists["IBSS"].push_back(list("IBUS", chunk("IBSB", id(number), routing(output)), busBody(true), kNoProperties));
    }
    uint32_t groupBus(const std::string &path, uint32_t output = kMasterBus, float volume = 0,
                      const std::vector<uint32_t> &effects = {}, const std::vector<uint32_t> &vcas = {})
    {
        const uint32_t number = next();
        for (uint32_t vca : vcas)
            mStrips[vca].push_back(number);
        lists["GBSS"].push_back(list("GBUS", chunk("GBSB", id(number), routing(output)),
                                     busBody(true, volume, effects, vcas), kNoProperties));
        names[path] = number;
        return number;
    }
    // Before the buses that name it.
    uint32_t vca(const std::string &path)
    {
        const uint32_t number = next();
        mStrips[number]; // none yet
        names[path] = number;
        return number;
    }
    // `type` as banks number them; each parameter is its kind and its value: bytes(0u, 0.5f).
    uint32_t effect(uint32_t type, const std::vector<std::string> &parameters,
                    const std::vector<PropertyItem> &moved = {})
    {
        const uint32_t number = next();
        std::string all;
        for (const std::string &parameter : parameters)
            all += parameter;
        lists["BEFX"].push_back(list("BEFF", chunk("BEFB", id(number), type),
                                     chunk("PMEF", uint32_t(parameters.size()), all, false),
                                     chunk("EFFB", 0u, 100.0f, 0.0f, -80.0f, 0.0f), properties(moved)));
        return number;
    }

    void add(const EventItem &event)
    {
        std::vector<std::string> layouts, publicIds;
        for (uint32_t layout : event.parameters)
        {
            layouts.push_back(id(layout));
            publicIds.push_back(publicId(parameterOf(layout)));
        }
        lists["EVTS"].push_back(
            list("EVNT",
                 chunk("EVTB", id(event.number), id(event.snapshot), id(event.timeline()), id(event.inputBus),
                       id(event.masterTrack()), event.maxInstances, 128u, false, 0u, array(layouts), array({}),
                       array({}), 0.0f, event.stealingMode, event.cooldown, event.flags, array({}), array(publicIds),
                       array({}), 1.0f, 20.0f),
                 kNoProperties));
        lists["MBSS"].push_back(list("MBUS", chunk("MBSB", id(event.masterTrack()), routing(0)),
                                     busBody(false, event.trackVolume, event.effects),
                                     properties(event.trackProperties)));
        addTimeline(event);
    }

    // The file, with the VCAs that know by now what they control.
    std::string bytes() const
    {
        BankBytes bank = *this;
        for (const auto &[number, strips] : mStrips)
            bank.lists["VCAS"].push_back(list(
                "VCA ", chunk("VCAB", id(number), array(ids(strips)), element(0.0f, 0.0f), array({})), kNoProperties));
        return bank.bytes();
    }

    uint32_t next() { return mNext++; }
    static std::string publicId(uint32_t number);

private:
    static std::string routing(uint32_t bus) { return element(id(bus), 0u, -1); }
    static std::vector<std::string> ids(const std::vector<uint32_t> &numbers)
    {
        std::vector<std::string> all;
        for (uint32_t number : numbers)
            all.push_back(id(number));
        return all;
    }
    static std::string busBody(bool isGlobal, float volume = 0, const std::vector<uint32_t> &effects = {},
                               const std::vector<uint32_t> &vcas = {})
    {
        const std::vector<std::string> modes(effects.size(), ::bytes(0u));
        return chunk("BUS ", uint32_t(isGlobal), 0u, array(ids(effects)), array({}), element(volume, 0.0f),
                     array(ids(vcas)), INT32_MAX, 0u, array(modes), array({}), -1, 0u);
    }
    static std::string properties(const std::vector<PropertyItem> &items)
    {
        if (items.empty())
            return kNoProperties;
        std::string all = chunk("LCNT", uint32_t(items.size()));
        for (const PropertyItem &item : items)
            all += chunk("PROP", item.index, uint16_t(item.method), uint16_t(item.type), id(item.mapping),
                         array(ids(item.curves)), array(ids(item.modulators)));
        return list("PRPS", all);
    }
    static std::string playlist(const std::vector<uint32_t> &entries, uint32_t playMode)
    {
        std::vector<std::string> stored;
        for (uint32_t entry : entries)
            stored.push_back(::bytes(id(entry), 1.0f));
        return chunk("PLST", playMode, 1u, array(stored));
    }

    template <class Own>
    uint32_t add(const char *where, const char *name, Own own, const EventItem &event, const InstrumentItem &item)
    {
        const uint32_t number = next();
        lists[where].push_back(list(name, own(number),
                                    chunk("INST", id(event.timeline()), item.volume, item.pitch, item.loopCount,
                                          item.flags, 0.0f, item.probability, 0.0f, 0.0f, 0u, 0, id(0), 1.0f, 0.0f,
                                          INT32_MAX, routing(item.isEntry ? 0 : event.masterTrack()), 0u,
                                          item.startOffset, 0.0f, 0.0f, item.conditions),
                                    properties(item.properties)));
        return number;
    }

    void addTimeline(const EventItem &event)
    {
        const auto places = [](const std::vector<TriggerItem> &items)
        {
            std::vector<std::string> all;
            for (const TriggerItem &item : items)
                all.push_back(::bytes(id(item.instrument), item.position, item.length));
            return array(all);
        };
        std::vector<std::string> sustains, markers, tempos;
        for (uint32_t position : event.sustainPoints)
            sustains.push_back(::bytes(position, 0u));
        for (const MarkerItem &marker : event.markers)
            markers.push_back(::bytes(id(marker.number), marker.position, text(marker.name), 0u));
        for (const TempoItem &tempo : event.tempos)
            tempos.push_back(::bytes(id(next()), tempo.upper, tempo.lower, tempo.position, tempo.tempo));
        std::string transitions = event.transitions.empty() ? "" : chunk("LCNT", uint32_t(event.transitions.size()));
        for (const TransitionItem &item : event.transitions)
            transitions += list(
                "TRAN",
                chunk("TRNB", id(item.number), id(item.destination), item.start, item.end, item.conditions,
                      item.quantizationUnit, item.quantizationCount, 100.0f, item.flags),
                chunk("TRTL", 0u, array({}), array({}), array({}), 0u, 0u, array({}), array({}), id(0), array({})));
        lists["TLNS"].push_back(
            list("TMLN",
                 chunk("TLNB", id(event.timeline()), places(event.triggered), places(event.timeLocked),
                       array(sustains, false), array(markers, false), array(tempos)),
                 list("TRNS", transitions), chunk("CTRO", array(ids(event.curves)))));
    }

    SampleBank mSounds{SampleBank::PCM16};
    std::map<uint32_t, std::vector<uint32_t>> mStrips; // of each VCA
    uint32_t mNext = 10000;
};
