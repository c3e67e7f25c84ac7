// Banks for tests whose hosts make random calls.
#pragma once
#include "bank_writer/event_bank.h"

#include <random>

constexpr uint32_t kPower = 91, kSeason = 92, kNight = 93;

// Makes the bank with this number. All these banks contain the same events, and each has one more of its own. They use
// every kind of instrument, except for the kinds that old bank versions lack. A seed other than 0 makes a live update
// of the bank: it contains random changes that a sound designer has made, who has also deleted some items and muted a
// bus.
inline EventBank someBank(uint32_t number, uint32_t seed = 0, uint32_t version = kNewestVersion)
{
    std::mt19937 random(seed);
    const auto isChanged = [&](int oneIn = 3) { return seed && random() % uint32_t(oneIn) == 0; };
    const auto level = [&] { return isChanged() ? -float(random() % 20) : 0.0f; };
    const auto keepSome = [&](auto items)
    {
        std::erase_if(items, [&](const auto &) { return isChanged(6); });
        if (isChanged())
            std::reverse(items.begin(), items.end());
        return items;
    };
    const auto move = [&](std::vector<TriggerItem> items)
    {
        for (TriggerItem &item : items)
            if (isChanged())
                item = {item.instrument, uint32_t(random() % 24000), uint32_t(random() % 24000)};
        return keepSome(items);
    };

    EventBank bank(version);
    const bool isOld = version < 130; // without silence and command instruments, and without transitions
    bank.bankID = number;
    const uint32_t all = bank.vca("vca:/All"), music = bank.vca("vca:/Some");
    const uint32_t echo = bank.returnBus("bus:/Echo", {});
    const std::vector<uint32_t> effects = {bank.send(echo, level() - 10), bank.effect(3, {}), bank.effect(6, {}),
                                           bank.effect(17, {})};
    const uint32_t other = bank.groupBus("bus:/Other", EventBank::kMasterBus, level(), keepSome(effects), {music});
    const uint32_t group = bank.groupBus("bus:/Group", {.output = isChanged() ? other : EventBank::kMasterBus,
                                                        .volume = level(),
                                                        .vcas = keepSome(std::vector{all, music}),
                                                        .maxPolyphony = isChanged() ? 1 : 6,
                                                        .stealingMode = isChanged() ? 3u : 2u,
                                                        .properties = {{.index = 0, .type = 1}}});
    bank.inputBus(10, isChanged() ? other : group);
    EventItem loop{.number = 200, .trackVolume = level(), .inputBus = 10};
    const uint32_t curve = bank.curve(loop.masterTrack(), 0, {{0, -20 + level()}, {1, 0}});
    const uint32_t envelope = bank.envelope(loop.masterTrack(), 0, -80, 0, -6 + level(), 20, 0, 20, 60, -80);
    const uint32_t wave = bank.oscillator(loop.masterTrack(), 0, 0, 3, 6);
    loop.trackProperties = {
        {.index = 0, .curves = keepSome(std::vector{curve}), .modulators = keepSome(std::vector{envelope, wave})}};
    loop.parameters = keepSome(std::vector{
        bank.parameter({.name = "Power", .number = kPower}, {curve}),
        bank.parameter({.name = "Season", .flags = 0x28, .labels = {"Summer", "Winter"}, .number = kSeason}),
        bank.parameter({.name = "Night", .flags = 1, .number = kNight})});
    const uint32_t tone = bank.waveform(sine(440, 48000, 4800, 0.1f)),
                   stream = bank.waveform(sine(220, 48000, 48000, 0.1f), 2);
    loop.effects = keepSome(std::vector{bank.effect(3, {}), bank.effect(17, {})});
    const uint32_t track = bank.track(loop, {.volume = level()});
    loop.triggered =
        move({{bank.instrument(tone, loop, {.volume = level(), .loopCount = -1}), 0, 48000},
              {bank.instrument(tone, loop, {.loopCount = -1, .track = isChanged() ? 0 : track}), 0, 48000}});
    if (isChanged())
        loop.tracks.clear();
    loop.sustainPoints = keepSome(std::vector<SustainItem>{9600});
    loop.maxInstances = isChanged() ? 1 : 3;
    loop.stealingMode = isChanged() ? 2 : 1;
    bank.add(loop);

    EventItem mix{.number = 300, .inputBus = 10};
    const InstrumentItem entry{.isEntry = true};
    // Banks of old versions create these instruments, too, but do not play them, so that all items have the same
    // numbers in all banks.
    const uint32_t beat = bank.instrument(tone, mix, entry), rest = bank.silence(20, mix, entry),
                   start = bank.command(4, 200, 0, mix); // starts event 200
    mix.triggered =
        move({{bank.multi(keepSome(std::vector{beat, isOld ? beat : rest, bank.instrument(tone, mix, entry)}), mix, 2,
                          {.loopCount = 3}),
               0, 9600},
              {bank.scatterer({bank.instrument(tone, mix, entry)}, 0.03f, 5, mix), 2400, 9600},
              {bank.nested(isChanged() ? 1000 + number : 200, mix), 4800, 9600},
              {bank.programmer("line", mix), 4800, 4800},
              {isOld ? bank.instrument(tone, mix) : start, 7200, 480},
              {bank.instrument(isChanged() ? tone : stream, mix), 9600, 4800}});
    mix.timeLocked = move({{bank.instrument(tone, mix), 0, 4800}});
    mix.markers = keepSome(std::vector<MarkerItem>{{50, 12000, "mark"}, {52, 2400, "back"}});
    if (!isOld)
        mix.transitions = keepSome(std::vector<TransitionItem>{
            {51, 52, 14400, 14400, ::bytes(0u), 0, 0, 0, 50, {.length = 4800, .leadIn = 2400, .leadOut = 1200}}});
    mix.tempos = {{0}};
    bank.add(mix);

    EventItem calm{.number = 400, .flags = 3, .inputBus = 0};
    calm.snapshot = bank.snapshot({.entries = {{group, 0, -18 + level()}}});
    bank.add(calm);
    bank.names["event:/Loop"] = 200;
    bank.names["event:/Mix"] = 300;

    bank.section("only in " + std::to_string(number));
    EventItem own{.number = 1000 + number};
    own.triggered = {{bank.instrument(tone, own), 0, 480}};
    bank.add(own);
    if (!seed)
        return bank;
    constexpr uint32_t kGroupBus = 1, kVCA = 8, kEvent = 20;
    bank.flags = BankBytes::kHasLiveUpdate;
    bank.muted = array(isChanged() ? std::vector{id(group)} : std::vector<std::string>()) + array({id(other)});
    const std::vector<std::string> deleted = {::bytes(id(track), kGroupBus), ::bytes(id(other), kGroupBus),
                                              ::bytes(id(music), kVCA), ::bytes(id(1000 + number), kEvent)};
    bank.deleted = array(isChanged(2) ? keepSome(deleted) : std::vector<std::string>());
    for (const char *list :
         {"GBSS", "EVTS", "VCAS"}) // a bank that still contained the deleted items would add them again
        if (isChanged() && !bank.lists[list].empty())
            bank.lists[list].pop_back();
    return bank;
}
