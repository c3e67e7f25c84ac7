// Writes a bank with events.
//
//     EventBank bank;
//     EventItem bell{.number = 100};
//     bell.triggered = {{bank.instrument(bank.waveform(sine(880, 48000, 9600)), bell), 24000}};
//     bank.add(bell);
//     bank.names["event:/Bell"] = bell.number;
//
// Functions refer to models by numbers: a model's number is the first field of its ID. Most functions add a model and
// return its number. items.h explains the settings of each model. bytes.h explains the functions that build the parts
// of the file: chunk(), list(), array(), element() and text().
//
// A bank can have an older version of the format. since(70, x) writes the field x only from version 70 on, and
// before(70, x) only before version 70.
#pragma once
#include "bank_writer/bank.h"
#include "bank_writer/items.h"

#include <algorithm>

struct EventBank : BankBytes
{
    static constexpr uint32_t kMasterBus = 2, kInputBus = 3; // the numbers of two buses that each EventBank contains

    // `fileVersion` is 69 or later. Transitions need version 130 or later.
    explicit EventBank(uint32_t fileVersion = kNewestVersion)
    {
        version = fileVersion;
        masterBus({.output = 0});
        inputBus(kInputBus, kMasterBus);
        sampleBanks = {""};
        names["bus:/"] = kMasterBus;
    }

    // Starts a new range of numbers for the models that are added from now on. Each name has its own range. Two banks
    // share a model if the model has the same number in both banks. So call section() with the same name in both banks,
    // and then add the shared models in the same order. Before you add other models, call section() with a name that no
    // other bank uses.
    void section(const std::string &name) { mNextNumber = (1 + uint32_t(keyOf(name) % 0xFFFE)) << 16; }

    // --- Sounds.
    // Adds a sound for instrument(). `mode`: 0 loads the compressed sound into memory, 1 decodes the whole sound when
    // it is loaded, 2 streams the sound from the file. A loop repeats the first `loopFrames` frames; 0: the whole
    // sound.
    uint32_t waveform(const Signal &signal, uint32_t mode = 1, int rate = 48000, uint32_t loopFrames = 0)
    {
        const uint32_t number = next();
        mLoadingModes[number] = mode;
        lists["WAVS"].push_back(
            chunk("WAV ", id(number), element(0u, addSound(signal, rate, loopFrames), since(70, mode))));
        return number;
    }
    uint32_t waveform(const Samples &samples, uint32_t mode = 1) { return waveform(mono(samples), mode); }
    // Adds a waveform whose sound is in a file of its own, not in the bank.
    uint32_t looseWaveform(const std::string &path, uint32_t mode = 1)
    {
        const uint32_t number = next();
        mLoadingModes[number] = mode;
        lists["LWVS"].push_back(chunk("LWAV", id(number), text(path), mode, 0u));
        return number;
    }
    // Adds a sound for the host, without a waveform. The host finds the sound by `key`, and can play it in an
    // instrument that was added with programmer().
    void sound(const std::string &key, const Signal &signal, int rate = 48000)
    {
        mSoundsByKey[keyOf(key)] = addSound(signal, rate);
    }

    // --- Instruments. Each function adds an instrument to an event, and returns the instrument's number. Something
    // must start the instrument: use this number in a clip (TriggerItem), a playlist, a parameter or
    // EventItem::instruments.
    //
    // Plays a sound. `waveform` is a result of waveform() or looseWaveform().
    uint32_t instrument(uint32_t waveform, const EventItem &event, const InstrumentItem &item = {})
    {
        return add(
            "WAIS", "WAIT",
            [&](uint32_t number)
            { return chunk("WAIB", id(number), before(70, mLoadingModes[waveform]), id(waveform)); },
            event, item);
    }
    // A multi instrument: plays the entries of a playlist one after the other. An entry is an instrument with
    // InstrumentItem::isEntry. `playMode`: see items.h.
    uint32_t multi(const std::vector<uint32_t> &entries, const EventItem &event, uint32_t playMode = 0,
                   const InstrumentItem &item = {})
    {
        return add(
            "MUIS", "MUIT", [&](uint32_t number) { return chunk("MUIB", id(number)) + playlist(entries, playMode); },
            event, item);
    }
    // Starts entries of a playlist at random times.
    uint32_t scatterer(const std::vector<uint32_t> &entries, const ScattererItem &settings, const EventItem &event,
                       const InstrumentItem &item = {})
    {
        return add(
            "SPIS", "SPIT",
            [&](uint32_t number)
            {
                return chunk("SPIB", id(number), settings.maxPolyphony, settings.count, settings.minimumInterval,
                             settings.maximumInterval, before(104, 0u, 0u), settings.stealingMode,
                             since(94, settings.rate), settings.gridUnit, settings.gridCount) +
                       playlist(entries, settings.playMode);
            },
            event, item);
    }
    // Starts `count` sounds, one every `interval` seconds.
    uint32_t scatterer(const std::vector<uint32_t> &entries, float interval, int count, const EventItem &event,
                       const InstrumentItem &item = {})
    {
        return scatterer(entries, ScattererItem{interval, interval, count}, event, item);
    }
    // A programmer instrument: when it starts, a callback of the host gets `name` and returns the sound to play.
    uint32_t programmer(const std::string &name, const EventItem &event, const InstrumentItem &item = {})
    {
        return add(
            "PRIS", "PRIT", [&](uint32_t number) { return chunk("PRIB", id(number), text(name)); }, event, item);
    }
    // Plays another event, `innerEvent`. `intensity` is in percent, and only used if the inner event is a snapshot.
    // `parameterValues` sets parameters of the inner event. Curves and modulators can change these values: for them,
    // value n is property 1000 + n of the instrument.
    uint32_t nested(uint32_t innerEvent, const EventItem &event, const InstrumentItem &item = {}, float intensity = 100,
                    const std::vector<std::pair<uint32_t, float>> &parameterValues = {})
    {
        std::vector<std::string> storedValues;
        for (const auto &[parameter, value] : parameterValues)
            storedValues.push_back(::bytes(uint32_t(1000 + storedValues.size()), id(parameter), value));
        return add(
            "EVIS", "EVIT",
            [&](uint32_t number) { return chunk("EVIB", id(number), id(innerEvent), intensity, array(storedValues)); },
            event, item);
    }
    // Plays an effect that makes its own sound. `effect` is a result of effect() or plugin().
    uint32_t effectInstrument(uint32_t effect, const EventItem &event, const InstrumentItem &item = {})
    {
        return add(
            "EFIS", "EFIT", [&](uint32_t number) { return chunk("EFIB", id(number), id(effect)); }, event, item);
    }
    // Plays nothing for this time: a pause between other entries of a playlist.
    uint32_t silence(float milliseconds, const EventItem &event, const InstrumentItem &item = {})
    {
        return add(
            "SLNS", "SLNI", [&](uint32_t number) { return chunk("SLNB", id(number), milliseconds); }, event, item);
    }
    // Makes no sound, but gives a command. `target` is the number of an event or of a parameter. `action`: 0 stops all
    // instances of the event with a fade-out, 1 stops them immediately, 2 sets the parameter to `value`, 3 adds `value`
    // to the parameter, 4 starts the event.
    uint32_t command(uint32_t action, uint32_t target, float value, const EventItem &event,
                     const InstrumentItem &item = {})
    {
        return add(
            "CMDS", "CMDI", [&](uint32_t number) { return chunk("CMDB", id(number), action, id(target), value); },
            event, item);
    }

    // --- Values.
    // Adds a parameter, and a parameter layout, which lists what the parameter changes in one event. Returns the number
    // of the layout, for EventItem::parameters. `controllers` are results of curve(). `instruments` are the instruments
    // whose conditions depend on the parameter. Files before version 130 have no such conditions: there, these
    // instruments play while the parameter is in `range`.
    uint32_t parameter(const ParameterItem &item, const std::vector<uint32_t> &controllers = {},
                       const std::vector<uint32_t> &instruments = {}, const RangeItem &range = {})
    {
        constexpr uint32_t kGlobal = 1, kLockedWhileActive = 2, kSeparateSpeeds = 4; // see ParameterModel::Flag
        const uint32_t number = numberOf(item);
        std::vector<std::string> labels;
        for (const std::string &label : item.labels)
            labels.push_back(text(label));
        lists["PRMS"].push_back(
            list("PARM",
                 chunk("PRMB", id(number), before(112, bool(item.flags & kGlobal)), since(112, item.flags), item.kind,
                       text(item.name), item.minimum, item.maximum, item.value, item.velocity,
                       before(143, item.seekSpeed), before(112, bool(item.flags & kLockedWhileActive)),
                       before(96, array({})), version >= 82 ? before(143, item.seekSpeedDown) : "",
                       version >= 82 ? before(112, bool(item.flags & kSeparateSpeeds)) : "", array(labels, false)),
                 properties(item.properties)));
        return use(number, controllers, instruments, range);
    }
    // Lets an existing parameter also control another event. Returns the number of the parameter layout for that event.
    uint32_t use(uint32_t parameter, const std::vector<uint32_t> &controllers, const std::vector<uint32_t> &instruments,
                 const RangeItem &range = {})
    {
        std::vector<std::string> storedInstruments = ids(instruments);
        for (std::string &instrument : storedInstruments)
            instrument += version < 106 ? ::bytes(range.start, range.end - range.start)
                                        : before(130, range.start, range.end, true);
        return parameterLayout(parameter, controllers, storedInstruments, /*flags*/ 0);
    }
    // Lets an existing global parameter control buses of the mixer, which belong to no event. Its curves for an event
    // still need a layout of that event.
    void useInMixer(uint32_t parameter, const std::vector<uint32_t> &controllers)
    {
        parameterLayout(parameter, controllers, {}, /*flags*/ 1);
    }
    // Returns the number of the parameter to which a layout belongs. `layout` is a result of parameter() or use().
    uint32_t parameterOf(uint32_t layout) const { return mParametersByLayout.at(layout); }
    // Returns a condition that is true while the parameter is between `minimum` and `maximum`.
    static std::string within(uint32_t parameter, float minimum, float maximum)
    {
        constexpr uint32_t kParameter = 0x11, kInRange = 0x5020;
        const std::string program = ::bytes(kParameter, id(parameter), kInRange, minimum, maximum);
        return ::bytes(uint32_t(program.size()), program);
    }

    // Adds a curve by which a parameter, or the timeline if `isTimeline` is true, controls a property of the model
    // `target`. Also adds a controller, which connects the curve to the property, and returns the controller's number.
    uint32_t curve(uint32_t target, uint32_t property, const std::vector<CurvePointItem> &points,
                   bool isTimeline = false)
    {
        const uint32_t curveNumber = shape(points, isTimeline), controller = next();
        lists["CTRS"].push_back(
            chunk("CTRL", id(controller), id(target), before(90, id(0)), id(curveNumber), property));
        return controller;
    }
    // Adds a curve without a controller, for the fades and automations of a TransitionTimelineItem.
    uint32_t shape(const std::vector<CurvePointItem> &points, bool isTimeline = false)
    {
        std::vector<std::string> storedPoints;
        for (const CurvePointItem &point : points)
            storedPoints.push_back((isTimeline ? ::bytes(uint32_t(point.position)) : ::bytes(point.position)) +
                                   ::bytes(point.value, point.shape, point.kind));
        const uint32_t number = next();
        lists["CRVS"].push_back(chunk("CURV", id(number), id(0), array(storedPoints)));
        return number;
    }
    // Adds a mapping. Each point is the position of a slider and the value of the property at this position.
    uint32_t mapping(const std::vector<std::pair<float, float>> &points)
    {
        std::vector<std::string> storedPoints;
        for (const auto &[sliderPosition, value] : points)
            storedPoints.push_back(::bytes(sliderPosition, value));
        const uint32_t number = next();
        lists["MPGS"].push_back(chunk("MAP ", id(number), array(storedPoints)));
        return number;
    }

    // Adds a modulator, which changes a property of the model `target` while this model plays. The functions after this
    // one add one kind of modulator each. Amounts and levels are in the unit of the property. If the property has a
    // mapping, they are positions of its slider instead. Times are in milliseconds, before version 117 in seconds.
    //
    // `kind` is a ModulatorModel::Kind. `kindFields` contains the fields that only this kind of modulator has, in the
    // layout of the file's version.
    uint32_t modulator(uint32_t target, uint32_t property, uint32_t kind, const std::string &kindFields,
                       const ModulatorItem &item = {})
    {
        const uint32_t number = numberOf(item);
        const std::string commonFields = ::bytes(id(number), id(target), property, kind);
        lists["MODS"].push_back(version < 85 ? chunk("MODU", commonFields, element(kindFields))
                                             : list("MODU", chunk("MODB", element(commonFields, 0u, 0u), kindFields),
                                                    properties(item.properties)));
        return number;
    }
    // Adds an envelope. It starts at the level `initial`, rises or falls to `peak`, then to `sustain`, and after the
    // release to `final`.
    uint32_t envelope(uint32_t target, uint32_t property, float initial, float peak, float sustain, float attack,
                      float hold, float decay, float release, float final)
    {
        return modulator(target, property, 0,
                         ::bytes(initial, peak, sustain, attack, hold, decay, release, 0.0f, 0.0f, 0.0f, final));
    }
    // Changes the property by a random value, which is chosen each time the target starts. `amount` is the difference
    // between the highest and the lowest possible value.
    uint32_t random(uint32_t target, uint32_t property, float amount)
    {
        return modulator(target, property, 1, ::bytes(amount));
    }
    // Changes the property by up to `amount`, depending on the level of a sidechain. The modulator has no effect at
    // `minimum` dB, and its full effect at `maximum` dB.
    uint32_t follower(uint32_t target, uint32_t property, float amount, float minimum, float maximum, float attack,
                      float release, bool usesRMS = false)
    {
        return modulator(target, property, 2, ::bytes(amount, minimum, maximum, attack, release, usesRMS));
    }
    // Adds a low-frequency oscillator. `shape`: 0 sine, 1 square, 2 triangle, 3 rising saw, 4 falling saw, 5 noise, 6
    // smooth noise. `rate` is in Hz; if `flags` is 1, `rate` is the length of a cycle in beats. `phase` is in degrees.
    // `offset` is in percent: at -100 the oscillator swings below the value of the property, at 0 around this value, at
    // 100 above this value.
    uint32_t oscillator(uint32_t target, uint32_t property, uint32_t shape, float rate, float amount, float phase = 0,
                        float offset = 0, uint32_t flags = 0)
    {
        return modulator(target, property, 3, ::bytes(shape, flags, rate, amount, phase, offset));
    }
    // Limits how fast the value of a parameter rises (`speedUp`) and falls (`speedDown`). Both are changes per second.
    uint32_t seek(uint32_t parameter, float speedUp, float speedDown)
    {
        constexpr uint32_t kValue = 2, kSeparateSpeeds = 1;
        return modulator(parameter, kValue, 4, ::bytes(kSeparateSpeeds, speedUp, speedDown));
    }
    // Like follower(), but for a spectral sidechain. `analysis`: 0 follows the level, with `minimum` and `maximum` in
    // dB; 1 follows the spectral centroid, with `minimum` and `maximum` in Hz. `mapping` is the scale of the measured
    // values, or 0.
    uint32_t spectralFollower(uint32_t target, uint32_t property, float amount, uint32_t analysis, float minimum,
                              float maximum, float attack, float release, uint32_t mapping = 0)
    {
        return modulator(target, property, 5,
                         ::bytes(amount, analysis, minimum, maximum, attack, release, id(mapping)));
    }

    // --- The mixer.
    // Sets the master bus of the mixer. A second call replaces the first.
    void masterBus(const BusItem &item)
    {
        const std::string bus = busItem("MBUS", "MBSB", kMasterBus, item, true);
        if (lists["MBSS"].empty())
            lists["MBSS"].push_back(bus);
        lists["MBSS"][0] = bus;
    }
    // Adds a bus through which the sound of events reaches the mixer: see EventItem::inputBus.
    void inputBus(uint32_t number, uint32_t output)
    {
        lists["IBSS"].push_back(busItem("IBUS", "IBSB", number, {.output = output}, true));
    }
    // Adds a bus that mixes other buses.
    uint32_t groupBus(const std::string &path, const BusItem &item)
    {
        const uint32_t number = names[path] = numberOf(item);
        lists["GBSS"].push_back(busItem("GBUS", "GBSB", number, item, true));
        return number;
    }
    uint32_t groupBus(const std::string &path, uint32_t output = kMasterBus, float volume = 0,
                      const std::vector<uint32_t> &effects = {}, const std::vector<uint32_t> &vcas = {})
    {
        return groupBus(path, BusItem{.output = output, .volume = volume, .effects = effects, .vcas = vcas});
    }
    // Adds a return bus, which mixes the signals that send() effects of other buses send to it.
    uint32_t returnBus(const std::string &path, const BusItem &item)
    {
        const uint32_t number = names[path] = numberOf(item);
        lists["RBSS"].push_back(busItem("RBUS", "RBSB", number, item, true));
        return number;
    }
    // Adds a bus that plays on a port of the output device, such as the speaker in a game controller. `type` is a
    // ZIRK_PORT_TYPE.
    uint32_t outputPort(const std::string &path, uint32_t type, const BusItem &item = {.output = 0})
    {
        const uint32_t number = names[path] = numberOf(item);
        lists["PRTS"].push_back(busItem("PORT", "PRTB", number, item, true, type));
        return number;
    }
    // Adds a track to an event. The track plays into the event's master track.
    uint32_t track(EventItem &event, BusItem item)
    {
        const uint32_t number = numberOf(item);
        item.output = event.masterTrack();
        lists["GBSS"].push_back(busItem("GBUS", "GBSB", number, item, false));
        event.tracks.push_back(number);
        return number;
    }
    // Adds a VCA: a fader that controls buses and other VCAs. `controlledBy` are VCAs that control the new VCA, and
    // must exist already. Add the buses that the new VCA controls afterwards, with its number in BusItem::vcas.
    uint32_t vca(const std::string &path, const std::vector<uint32_t> &controlledBy = {})
    {
        const uint32_t number = next();
        mControlledStrips[number]; // creates an empty list
        for (uint32_t vca : controlledBy)
            mControlledStrips[vca].push_back(number);
        mControllingVcas[number] = controlledBy;
        names[path] = number;
        return number;
    }

    // --- Effects. Each function adds an effect and returns its number. The effect runs on the bus or event whose
    // `effects` contain this number.
    //
    // Adds a built-in effect. `type` is the number that bank files use for its unit, not a ZIRK_DSP_TYPE: see
    // kUnitTypes in model/effect.cpp. Each parameter consists of its ZIRK_DSP_PARAMETER_TYPE and its value, such as
    // bytes(0u, 0.5f) for a float. Parameters that are missing at the end keep the unit's defaults.
    uint32_t effect(uint32_t type, const std::vector<std::string> &parameters, const EffectItem &item = {})
    {
        const uint32_t number = numberOf(item);
        mEffectSpeakerModes[number] = item.speakerMode;
        lists["BEFX"].push_back(
            list("BEFF", chunk("BEFB", id(number), before(91, 0u), type, before(146, bool(item.flags & kBypassed))),
                 unitParameters(parameters, item), effectEnd(item)));
        return number;
    }
    // Adds a panner, which places an event in the 3D world. The panner must be in EventItem::effects. It receives the
    // sound of the event in mono. Up to the distance `minimum`, the event has its full volume; from the distance
    // `maximum` on, the event is silent.
    uint32_t panner(float minimum = 1, float maximum = 20, const EffectItem &item = {.speakerMode = 2})
    {
        constexpr uint32_t kType = 27;
        const auto floatValue = [](float value) { return ::bytes(0u, value); };
        const auto intValue = [](int value) { return ::bytes(1u, value); };
        const std::string noPosition = ::bytes(3u, uint16_t(0)); // no 3D position: the runtime sets it
        constexpr int kSurround = 2, kTwoPoints = 1, kAllSpeakers = 0xFFF, kLinearSquared = 0;
        // The parameters in the order of ZIRK_DSP_PAN_PANNING_MODE and those after it.
        return effect(kType,
                      {intValue(kSurround), floatValue(0), floatValue(0), floatValue(360), floatValue(0), floatValue(0),
                       intValue(kTwoPoints), floatValue(60), floatValue(0), intValue(kAllSpeakers), noPosition,
                       intValue(kLinearSquared), floatValue(minimum), floatValue(maximum), intValue(0), floatValue(0),
                       floatValue(0), floatValue(1)},
                      item);
    }
    // Adds an effect of a plugin. `name` is the name with which the host has registered the plugin.
    uint32_t plugin(const std::string &name, const std::vector<std::string> &parameters, const EffectItem &item = {})
    {
        const uint32_t number = numberOf(item);
        mEffectSpeakerModes[number] = item.speakerMode;
        lists["PEFX"].push_back(list(
            "PEFF",
            chunk("PEFB", id(number), before(91, 0u), text(name), text(""), before(146, bool(item.flags & kBypassed))),
            unitParameters(parameters, item), effectEnd(item)));
        return number;
    }
    // Sends a copy of the bus's signal to a return bus. `level` is in dB.
    uint32_t send(uint32_t returnBus, float level, const EffectItem &item = {})
    {
        const uint32_t number = numberOf(item);
        mEffectSpeakerModes[number] = item.speakerMode;
        lists["SEFX"].push_back(list(
            "SEFF",
            chunk("SEFB", id(number), before(91, 0u), id(returnBus), level, before(146, bool(item.flags & kBypassed))),
            effectEnd(item)));
        return number;
    }
    // Sends a copy of the bus's signal to the sidechain inputs of other effects, and to modulators. `level` is in dB.
    uint32_t sideChain(const std::vector<uint32_t> &effects, const std::vector<uint32_t> &modulators, float level = 0,
                       const EffectItem &item = {})
    {
        const uint32_t number = numberOf(item);
        mEffectSpeakerModes[number] = item.speakerMode;
        const std::string body = chunk("SCEF", id(number), true, array(ids(effects)),
                                       version >= 74 ? before(91, 0u) : "", since(83, array(ids(modulators))), level);
        lists["SCFX"].push_back(version < 136 ? body : list("SCFF", body, effectEnd(item)));
        return number;
    }
    // Analyses the spectrum of the bus's signal between `minimumHz` and `maximumHz`, for modulators. `settings` is the
    // number of the signal's channel to analyse, or 0x100 for a mono mix of all channels.
    uint32_t spectralSideChain(const std::vector<uint32_t> &modulators, float minimumHz, float maximumHz,
                               uint32_t settings, float level = 0, const EffectItem &item = {})
    {
        const uint32_t number = numberOf(item);
        lists["SSFX"].push_back(list(
            "SSFF", chunk("SSEF", id(number), level, minimumHz, maximumHz, settings, 0u, 0u, array(ids(modulators))),
            effectEnd(item)));
        return number;
    }

    // Adds a snapshot, which changes properties of other models. A snapshot can change a property only if the model's
    // `properties` contain a PropertyItem for this property. The PropertyItem needs no curves or modulators: for the
    // volume of a bus, {.index = 0, .type = 1} is enough. A snapshot needs an event. If the event has these settings,
    // the snapshot is active while the event plays:
    //
    //     {.flags = 3, .inputBus = 0, .snapshot = bank.snapshot(...)}
    uint32_t snapshot(const SnapshotItem &item)
    {
        const uint32_t number = next();
        std::vector<std::string> entries;
        for (const SnapshotItem::Entry &entry : item.entries)
            entries.push_back(::bytes(uint32_t(1000 + entries.size()), id(entry.target), entry.property, entry.value));
        lists["SNAS"].push_back(list("SNAP",
                                     chunk("SNAB", id(number), item.priority, array(entries), item.scalesVolumes,
                                           item.blendMethod, item.intensity),
                                     properties(item.properties)));
        return number;
    }

    // Adds an event with its master track and its timeline. Add the event's instruments and parameters first.
    void add(const EventItem &event)
    {
        std::vector<std::string> layouts, publicIds, numbers, texts;
        for (uint32_t layout : event.parameters)
        {
            layouts.push_back(id(layout));
            publicIds.push_back(publicId(parameterOf(layout)));
        }
        for (const auto &[name, value] : event.userNumbers)
            numbers.push_back(text(name) + ::bytes(value));
        for (const auto &[name, value] : event.userTexts)
            texts.push_back(text(name) + text(value));
        std::vector<std::string> tracks = ids(event.tracks);
        std::sort(tracks.begin(), tracks.end());
        lists["EVTS"].push_back(
            list("EVNT",
                 chunk("EVTB", id(event.number), id(event.snapshot), id(event.timeline()), id(event.inputBus),
                       id(event.masterTrack()), event.maxInstances, event.priority, false, event.schedulingMode,
                       array(layouts), array(numbers, false), array(texts, false), event.dopplerScale,
                       event.stealingMode, event.cooldown, event.flags, array(tracks), array(publicIds),
                       array(ids(event.instruments)), event.minimumDistance, event.maximumDistance),
                 properties(event.properties)));
        lists["MBSS"].push_back(busItem("MBUS", "MBSB", event.masterTrack(),
                                        {.output = 0,
                                         .volume = event.trackVolume,
                                         .pitch = event.trackPitch,
                                         .effects = event.effects,
                                         .properties = event.trackProperties},
                                        false));
        addTimeline(event);
    }

    // Returns a copy of the bank that also contains the VCAs and the table of sounds with keys. A VCA lists the buses
    // that it controls. So VCAs can only be written when all buses have been added.
    BankBytes complete() const
    {
        BankBytes bank = *this;
        for (const auto &[number, strips] : mControlledStrips)
            bank.lists["VCAS"].push_back(list("VCA ",
                                              chunk("VCAB", id(number), array(ids(strips)), element(0.0f, 0.0f),
                                                    array(ids(mControllingVcas.at(number)))),
                                              kNoProperties));
        if (!mSoundsByKey.empty())
            bank.soundTable = keyTable();
        return bank;
    }
    std::string bytes() const { return complete().bytes(); } // returns the bank file

    // Returns a number for a new model.
    uint32_t next() { return mNextNumber++; }
    // Returns the ID that hosts use for the parameter with this number, as bytes.
    static std::string publicId(uint32_t number);

private:
    static constexpr uint32_t kBypassed = 1; // flag of EffectItem

    // since() returns the bytes of fields that files have from version `firstVersion` on, before() those of fields that
    // only older files have.
    template <class... T> std::string since(uint32_t firstVersion, const T &...each) const
    {
        return version >= firstVersion ? ::bytes(each...) : "";
    }
    template <class... T> std::string before(uint32_t firstVersion, const T &...each) const
    {
        return version < firstVersion ? ::bytes(each...) : "";
    }

    // Returns the hash of a text.
    static uint64_t keyOf(const std::string &text);
    // Returns the table of the sounds that the host finds by a key.
    std::string keyTable() const
    {
        constexpr uint32_t kDecodedWhenLoaded = 2; // a SoundTable::Mode; waveform() has other numbers for its `mode`
        std::string keys, soundIndices;
        for (const auto &[key, soundIndex] : mSoundsByKey)
        {
            keys += ::bytes(key);
            soundIndices += ::bytes(soundIndex).substr(0, 3);
        }
        const uint16_t count = uint16_t(mSoundsByKey.size());
        return ::bytes(1u, 0u, count, keys, count, soundIndices, kDecodedWhenLoaded);
    }
    // Adds a sound to the sample bank, and returns its index there.
    uint32_t addSound(const Signal &signal, int rate, uint32_t loopFrames = 0)
    {
        constexpr int kLoopChunk = 3;
        mSampleBank.sounds.push_back(pcmBankSound(signal, rate));
        if (loopFrames)
            mSampleBank.sounds.back().chunks = {{kLoopChunk, bytesOf(0u) + bytesOf(loopFrames - 1)}};
        sampleBanks[0] = mSampleBank.bytes();
        return uint32_t(mSampleBank.sounds.size() - 1);
    }

    uint32_t parameterLayout(uint32_t parameter, const std::vector<uint32_t> &controllers,
                             const std::vector<std::string> &storedInstruments, uint32_t flags)
    {
        const uint32_t layout = next();
        mParametersByLayout[layout] = parameter;
        lists["PMLS"].push_back(
            list("PMLO", chunk("PMLB", id(layout), id(parameter), before(109, id(0)), array(storedInstruments), flags),
                 chunk("CTRO", array(ids(controllers)))));
        return layout;
    }

    template <class Item> uint32_t numberOf(const Item &item) { return item.number ? item.number : next(); }
    // Returns the bytes that say where a model sends its sound: the bus, the speaker mode (0: the mixer's), and an
    // unused number.
    static std::string routing(uint32_t bus) { return element(id(bus), 0u, -1); }
    static std::vector<std::string> ids(const std::vector<uint32_t> &numbers)
    {
        std::vector<std::string> all;
        for (uint32_t number : numbers)
            all.push_back(id(number));
        return all;
    }
    // Returns the bytes of a bus or track. `isGlobal` is true for a bus of the mixer, and false for a track of an
    // event.
    std::string busItem(const char *listName, const char *bodyName, uint32_t number, const BusItem &item, bool isGlobal,
                        uint32_t portType = 0)
    {
        for (uint32_t vca : item.vcas)
            mControlledStrips[vca].push_back(number);
        const auto speakerModesOf = [this](const std::vector<uint32_t> &effects)
        {
            std::vector<std::string> modes;
            for (const uint32_t effect : effects)
                modes.push_back(::bytes(mEffectSpeakerModes.contains(effect) ? mEffectSpeakerModes.at(effect) : 0u));
            return array(modes);
        };
        return list(listName, chunk(bodyName, id(number), routing(item.output)),
                    chunk("BUS ", before(140, isGlobal), since(140, uint32_t(isGlobal)), item.speakerMode,
                          array(ids(item.effects)), array(ids(item.postEffects)), element(item.volume, item.pitch),
                          since(108, array(ids(item.vcas))), item.maxPolyphony, item.stealingMode,
                          speakerModesOf(item.effects), speakerModesOf(item.postEffects), -1, portType),
                    properties(item.properties));
    }
    // Returns the chunk with the parameters of an effect's unit.
    static std::string unitParameters(const std::vector<std::string> &parameters, const EffectItem &item)
    {
        std::string all;
        for (const std::string &parameter : parameters)
            all += parameter;
        return chunk("PMEF", uint32_t(parameters.size()), all, item.hasSideChain);
    }
    // Returns the chunks that all kinds of effects have at their end.
    std::string effectEnd(const EffectItem &item) const
    {
        return since(146, chunk("EFFB", item.flags, item.mix, item.wetLevel, item.dryLevel, item.inputLevel)) +
               properties(item.properties);
    }
    // Returns the list with which each model ends: the properties that curves or modulators change.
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
    std::string playlist(const std::vector<uint32_t> &entries, uint32_t playMode) const
    {
        constexpr uint32_t kEveryTrigger = 1; // the playlist chooses an entry each time it is triggered
        std::vector<std::string> storedEntries;
        for (uint32_t entry : entries) // an instrument that has not been added yet gets the weight 1
            storedEntries.push_back(::bytes(id(entry), mWeights.contains(entry) ? mWeights.at(entry) : 1.0f));
        return chunk("PLST", playMode, kEveryTrigger, array(storedEntries), version > 100 ? before(104, false) : "");
    }

    // Adds an instrument to the list `listName`. `makeOwnChunks` returns the chunks that only this kind of instrument
    // has.
    template <class MakeOwnChunks>
    uint32_t add(const char *listName, const char *itemName, MakeOwnChunks makeOwnChunks, const EventItem &event,
                 const InstrumentItem &item)
    {
        const uint32_t number = numberOf(item);
        const uint32_t track = item.track ? item.track : event.masterTrack();
        mWeights[number] = item.weight;
        lists[listName].push_back(list(
            itemName, makeOwnChunks(number),
            chunk("INST", id(event.timeline()), item.volume, item.pitch, item.loopCount, before(130, bool(item.flags)),
                  since(130, item.flags), item.distance, item.probability, item.minimumDelay, item.maximumDelay,
                  item.quantizationUnit, item.quantizationCount, id(item.pitchParameter), item.pitchReference,
                  item.startOffsetMs, item.maxPolyphony, routing(item.isEntry ? 0 : track), item.stealingMode,
                  item.startOffset, item.startOffsetPercent, item.pitchAtMinimum, item.conditions),
            properties(item.properties)));
        return number;
    }

    // Returns the clips of a timeline, as an array.
    static std::string clips(const std::vector<TriggerItem> &items)
    {
        std::vector<std::string> all;
        for (const TriggerItem &item : items)
            all.push_back(::bytes(id(item.instrument), item.position, item.length));
        return array(all);
    }
    static std::string transitionTimeline(const TransitionTimelineItem &item)
    {
        if (item.length == 0)
            return chunk("TRTL");
        const auto packPairs = [](const TransitionTimelineItem::Pairs &numbers)
        {
            std::vector<std::string> all;
            for (const auto &[first, second] : numbers)
                all.push_back(id(first) + id(second));
            return array(all);
        };
        return chunk("TRTL", item.length, packPairs(item.automations), clips(item.timeLocked), clips(item.triggered),
                     item.leadIn, item.leadOut, packPairs(item.fadeOut), packPairs(item.fadeIn), id(item.fadeMapping),
                     packPairs(item.absoluteAutomations));
    }
    void addTimeline(const EventItem &event)
    {
        std::vector<std::string> sustains, markers, tempos;
        for (const SustainItem &point : event.sustainPoints)
            sustains.push_back(::bytes(point.position, since(132, point.conditions)));
        for (const MarkerItem &marker : event.markers)
            markers.push_back(::bytes(id(marker.number), marker.position, text(marker.name), marker.length));
        for (const TempoItem &tempo : event.tempos)
            tempos.push_back(::bytes(id(next()), tempo.upper, tempo.lower, tempo.position, tempo.tempo));
        std::string transitions = event.transitions.empty() ? "" : chunk("LCNT", uint32_t(event.transitions.size()));
        for (const TransitionItem &item : event.transitions)
            transitions +=
                list("TRAN",
                     chunk("TRNB", id(item.number), id(item.destination), item.start, item.end, item.conditions,
                           item.quantizationUnit, item.quantizationCount, item.probability, item.flags),
                     transitionTimeline(item.timeline));
        lists["TLNS"].push_back(
            list("TMLN",
                 chunk("TLNB", id(event.timeline()), before(109, id(0)), clips(event.triggered),
                       clips(event.timeLocked), array(sustains, false), array(markers, false), array(tempos)),
                 list("TRNS", transitions), chunk("CTRO", array(ids(event.curves)))));
    }

    SampleBank mSampleBank{SampleBank::PCM16};
    std::map<uint64_t, uint32_t> mSoundsByKey; // for the hash of each key: the index of the sound in mSampleBank
    std::map<uint32_t, std::vector<uint32_t>> mControlledStrips; // the buses and VCAs that each VCA controls
    std::map<uint32_t, std::vector<uint32_t>> mControllingVcas;  // the VCAs that control each VCA
    std::map<uint32_t, uint32_t> mParametersByLayout;            // the parameter of each parameter layout
    std::map<uint32_t, uint32_t> mEffectSpeakerModes;            // the speaker mode in which each effect works
    std::map<uint32_t, float> mWeights;                          // the weights of instruments in playlists
    std::map<uint32_t, uint32_t> mLoadingModes;                  // the loading mode of each waveform: see waveform()
    uint32_t mNextNumber = 10000;
};
