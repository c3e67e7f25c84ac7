// Banks for tests whose hosts make random calls.
#pragma once
#include "bank_writer/event_bank.h"

#include <random>

constexpr uint32_t kPower = 91, kSeason = 92, kNight = 93; // model numbers of the parameters

// Makes the bank with this number. All these banks contain the same events, and each bank has one more event of its
// own. The events use every kind of instrument, except for the kinds that old bank versions lack. With a seed other
// than 0, the function makes a live update of the bank: levels, clips and settings have changed at random, some items
// are deleted, and a bus may be muted.
inline BankBytes someBank(uint32_t number, uint32_t seed = 0, uint32_t version = kNewestVersion)
{
    std::mt19937 random(seed);
    // Returns at random whether the live update must change something: on average, true in one of `oneIn` calls. If the
    // seed is 0, always returns false.
    const auto mustChange = [&](int oneIn = 3) { return seed && random() % uint32_t(oneIn) == 0; };
    const auto randomLevel = [&] { return mustChange() ? -float(random() % 20) : 0.0f; }; // in decibels
    // Removes some of the items, and may reverse the order of the others.
    const auto removeSome = [&](auto items)
    {
        std::erase_if(items, [&](const auto &) { return mustChange(6); });
        if (mustChange())
            std::reverse(items.begin(), items.end());
        return items;
    };
    // Gives some of the clips another position and length, and removes some.
    const auto moveSome = [&](std::vector<TriggerItem> clips)
    {
        for (TriggerItem &clip : clips)
            if (mustChange())
                clip = {clip.instrument, uint32_t(random() % 24000), uint32_t(random() % 24000)};
        return removeSome(clips);
    };

    EventBank bank(version);
    const bool isOld = version < 130; // without silence and command instruments, and without transitions
    bank.bankID = number;
    const uint32_t allVCA = bank.vca("vca:/All"), someVCA = bank.vca("vca:/Some");
    const uint32_t echoBus = bank.returnBus("bus:/Echo", {});
    // Effect types, as banks number them: 3 is a low-pass filter, 6 an echo, 17 the echo of IT music modules.
    const std::vector<uint32_t> effects = {bank.send(echoBus, randomLevel() - 10), bank.effect(3, {}),
                                           bank.effect(6, {}), bank.effect(17, {})};
    const uint32_t otherBus =
        bank.groupBus("bus:/Other", EventBank::kMasterBus, randomLevel(), removeSome(effects), {someVCA});
    const uint32_t groupBus = bank.groupBus("bus:/Group", {.output = mustChange() ? otherBus : EventBank::kMasterBus,
                                                           .volume = randomLevel(),
                                                           .vcas = removeSome(std::vector{allVCA, someVCA}),
                                                           .maxPolyphony = mustChange() ? 1 : 6,
                                                           .stealingMode = mustChange() ? 3u : 2u,
                                                           .properties = {{.index = 0, .type = 1}}});
    bank.inputBus(10, mustChange() ? otherBus : groupBus);
    EventItem loopEvent{.number = 200, .trackVolume = randomLevel(), .inputBus = 10};
    const uint32_t volumeCurve = bank.curve(loopEvent.masterTrack(), 0, {{0, -20 + randomLevel()}, {1, 0}});
    const uint32_t volumeEnvelope =
        bank.envelope(loopEvent.masterTrack(), 0, -80, 0, -6 + randomLevel(), 20, 0, 20, 60, -80);
    const uint32_t volumeOscillator = bank.oscillator(loopEvent.masterTrack(), 0, 0, 3, 6);
    loopEvent.trackProperties = {{.index = 0,
                                  .curves = removeSome(std::vector{volumeCurve}),
                                  .modulators = removeSome(std::vector{volumeEnvelope, volumeOscillator})}};
    loopEvent.parameters = removeSome(std::vector{
        bank.parameter({.name = "Power", .number = kPower}, {volumeCurve}),
        bank.parameter({.name = "Season", .flags = 0x28, .labels = {"Summer", "Winter"}, .number = kSeason}),
        bank.parameter({.name = "Night", .flags = 1, .number = kNight})});
    const uint32_t tone = bank.waveform(sine(440, 48000, 4800, 0.1f)),
                   stream = bank.waveform(sine(220, 48000, 48000, 0.1f), 2);
    loopEvent.effects = removeSome(std::vector{bank.effect(3, {}), bank.effect(17, {})});
    const uint32_t track = bank.track(loopEvent, {.volume = randomLevel()});
    loopEvent.triggered =
        moveSome({{bank.instrument(tone, loopEvent, {.volume = randomLevel(), .loopCount = -1}), 0, 48000},
                  {bank.instrument(tone, loopEvent, {.loopCount = -1, .track = mustChange() ? 0 : track}), 0, 48000}});
    if (mustChange())
        loopEvent.tracks.clear();
    loopEvent.sustainPoints = removeSome(std::vector<SustainItem>{9600});
    loopEvent.maxInstances = mustChange() ? 1 : 3;
    loopEvent.stealingMode = mustChange() ? 2 : 1;
    bank.add(loopEvent);

    EventItem mixEvent{.number = 300, .inputBus = 10};
    const InstrumentItem playlistEntry{.isEntry = true};
    // Banks of old versions also contain the silence and the command, but do not play them. Without these two, the
    // models after them would have other numbers than in new banks.
    const uint32_t toneEntry = bank.instrument(tone, mixEvent, playlistEntry),
                   silenceEntry = bank.silence(20, mixEvent, playlistEntry),
                   startCommand = bank.command(4, 200, 0, mixEvent); // starts event 200
    mixEvent.triggered =
        moveSome({{bank.multi(removeSome(std::vector{toneEntry, isOld ? toneEntry : silenceEntry,
                                                     bank.instrument(tone, mixEvent, playlistEntry)}),
                              mixEvent, 2, {.loopCount = 3}),
                   0, 9600},
                  {bank.scatterer({bank.instrument(tone, mixEvent, playlistEntry)}, 0.03f, 5, mixEvent), 2400, 9600},
                  {bank.nested(mustChange() ? 1000 + number : 200, mixEvent), 4800, 9600},
                  {bank.programmer("line", mixEvent), 4800, 4800}, // plays a sound that the host chooses
                  {isOld ? bank.instrument(tone, mixEvent) : startCommand, 7200, 480},
                  {bank.instrument(mustChange() ? tone : stream, mixEvent), 9600, 4800}});
    mixEvent.timeLocked = moveSome({{bank.instrument(tone, mixEvent), 0, 4800}});
    mixEvent.markers = removeSome(std::vector<MarkerItem>{{50, 12000, "mark"}, {52, 2400, "back"}});
    if (!isOld)
        mixEvent.transitions = removeSome(std::vector<TransitionItem>{
            {51, 52, 14400, 14400, ::bytes(0u), 0, 0, 0, 50, {.length = 4800, .leadIn = 2400, .leadOut = 1200}}});
    mixEvent.tempos = {{0}};
    bank.add(mixEvent);

    EventItem snapshotEvent{.number = 400, .flags = 3, .inputBus = 0};
    snapshotEvent.snapshot = bank.snapshot({.entries = {{groupBus, 0, -18 + randomLevel()}}});
    bank.add(snapshotEvent);
    bank.names["event:/Loop"] = 200;
    bank.names["event:/Mix"] = 300;

    // The models from here on get numbers that no other bank uses.
    bank.section("only in " + std::to_string(number));
    EventItem ownEvent{.number = 1000 + number};
    ownEvent.triggered = {{bank.instrument(tone, ownEvent), 0, 480}};
    bank.add(ownEvent);
    if (!seed)
        return bank.complete();
    // types of models in the list of deleted models
    constexpr uint32_t kGroupBus = 1, kVCA = 8, kEvent = 20;
    bank.flags = BankBytes::kHasLiveUpdate;
    // Two lists: the muted buses, and the unmuted ones.
    bank.muted = array(mustChange() ? std::vector{id(groupBus)} : std::vector<std::string>()) + array({id(otherBus)});
    const std::vector<std::string> deleted = {::bytes(id(track), kGroupBus), ::bytes(id(otherBus), kGroupBus),
                                              ::bytes(id(someVCA), kVCA), ::bytes(id(1000 + number), kEvent)};
    bank.deleted = array(mustChange(2) ? removeSome(deleted) : std::vector<std::string>());
    // If a live update contains a model, the runtime adds this model, even if it is also in the list of deleted models.
    // So the update deletes only models that it does not contain. For this, some updates leave out the last track,
    // event or VCA.
    BankBytes update = bank.complete();
    for (const char *list : {"GBSS", "EVTS", "VCAS"})
        if (mustChange() && !update.lists[list].empty())
            update.lists[list].pop_back();
    return update;
}
