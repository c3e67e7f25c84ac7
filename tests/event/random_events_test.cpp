// A host that does anything in any order, also inside callbacks: nothing breaks, and nothing stays behind.
#include "manager/manager.h"
#include "support/event_runtime.h"
#include "support/host_bank.h"
#include "support/stress.h"

#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <thread>

namespace Quorin = ZIRK::Quorin;

namespace
{
// Banks that share their events but for one each; every kind of instrument is in them. With a seed, an author has
// changed this and that, deleted some of it, and muted a bus.
EventBank someBank(uint32_t number, uint32_t seed = 0, uint32_t version = 146)
{
    std::mt19937 random(seed);
    const auto changes = [&](int often = 3) { return seed && random() % uint32_t(often) == 0; };
    const auto level = [&] { return changes() ? -float(random() % 20) : 0.0f; };
    const auto keepSome = [&](auto items)
    {
        std::erase_if(items, [&](const auto &) { return changes(6); });
        if (changes())
            std::reverse(items.begin(), items.end());
        return items;
    };
    const auto move = [&](std::vector<TriggerItem> items)
    {
        for (TriggerItem &item : items)
            if (changes())
                item = {item.instrument, uint32_t(random() % 24000), uint32_t(random() % 24000)};
        return keepSome(items);
    };

    EventBank bank(version);
    bank.bankID = number;
    const uint32_t all = bank.vca("vca:/All"), some = bank.vca("vca:/Some");
    const uint32_t echo = bank.returnBus("bus:/Echo", {});
    const std::vector<uint32_t> effects = {bank.send(echo, level() - 10), bank.effect(3, {}), bank.effect(6, {}),
                                           bank.effect(17, {})};
    const uint32_t other = bank.groupBus("bus:/Other", EventBank::kMasterBus, level(), keepSome(effects), {some});
    const uint32_t group = bank.groupBus("bus:/Group", changes() ? other : EventBank::kMasterBus, level(), {},
                                         keepSome(std::vector{all, some}));
    bank.inputBus(10, changes() ? other : group);
    EventItem loop{.number = 200, .trackVolume = level(), .inputBus = 10};
    const uint32_t curve = bank.curve(loop.masterTrack(), 0, {{0, -20 + level()}, {1, 0}});
    const uint32_t envelope = bank.envelope(loop.masterTrack(), 0, -80, 0, -6 + level(), 20, 0, 20, 60, -80);
    const uint32_t wave = bank.oscillator(loop.masterTrack(), 0, 0, 3, 6);
    loop.trackProperties = {
        {.index = 0, .curves = keepSome(std::vector{curve}), .modulators = keepSome(std::vector{envelope, wave})}};
    loop.parameters = keepSome(
        std::vector{bank.parameter({.name = "Power"}, {curve}), bank.parameter({.name = "Night", .flags = 1}, {})});
    const uint32_t tone = bank.waveform(sine(440, 48000, 4800, 0.1f)),
                   stream = bank.waveform(sine(220, 48000, 48000, 0.1f), 2);
    loop.effects = keepSome(std::vector{bank.effect(3, {}), bank.effect(17, {})});
    const uint32_t track = bank.track(loop, {.volume = level()});
    loop.triggered = move({{bank.instrument(tone, loop, {.volume = level(), .loopCount = -1}), 0, 48000},
                           {bank.instrument(tone, loop, {.loopCount = -1, .track = changes() ? 0 : track}), 0, 48000}});
    if (changes())
        loop.tracks.clear();
    loop.sustainPoints = keepSome(std::vector<SustainItem>{9600});
    loop.maxInstances = changes() ? 1 : 3;
    loop.stealingMode = changes() ? 2 : 1;
    bank.add(loop);

    EventItem mix{.number = 300, .inputBus = 10};
    const InstrumentItem entry{.isEntry = true};
    const uint32_t beat = bank.instrument(tone, mix, entry), rest = bank.silence(20, mix, entry),
                   start = bank.command(4, 200, 0, mix); // starts an event
    const bool isOld = version < 130;                    // and has neither rests nor commands nor transitions
    mix.triggered =
        move({{bank.multi(keepSome(std::vector{beat, isOld ? beat : rest, bank.instrument(tone, mix, entry)}), mix, 2,
                          {.loopCount = 3}),
               0, 9600},
              {bank.scatterer({bank.instrument(tone, mix, entry)}, 0.03f, 5, mix), 2400, 9600},
              {bank.nested(changes() ? 1000 + number : 200, mix), 4800, 9600},
              {bank.programmer("line", mix), 4800, 4800},
              {isOld ? bank.instrument(tone, mix) : start, 7200, 480},
              {bank.instrument(changes() ? tone : stream, mix), 9600, 4800}});
    mix.timeLocked = move({{bank.instrument(tone, mix), 0, 4800}});
    mix.markers = keepSome(std::vector<MarkerItem>{{50, 12000, "mark"}, {52, 2400, "back"}});
    if (!isOld)
        mix.transitions = keepSome(std::vector<TransitionItem>{
            {51, 52, 14400, 14400, ::bytes(0u), 0, 0, 0, 50, {.length = 4800, .leadIn = 2400, .leadOut = 1200}}});
    mix.tempos = {{0}};
    bank.add(mix);

    bank.section("only in " + std::to_string(number));
    EventItem own{.number = 1000 + number};
    own.triggered = {{bank.instrument(tone, own), 0, 480}};
    bank.add(own);
    if (!seed)
        return bank;
    constexpr uint32_t kGroupBus = 1, kVCA = 8, kEvent = 20;
    bank.flags = BankBytes::kHasLiveUpdate;
    bank.muted = array(changes() ? std::vector{id(group)} : std::vector<std::string>()) + array({id(other)});
    const std::vector<std::string> deleted = {::bytes(id(track), kGroupBus), ::bytes(id(other), kGroupBus),
                                              ::bytes(id(some), kVCA), ::bytes(id(1000 + number), kEvent)};
    bank.deleted = array(changes(2) ? keepSome(deleted) : std::vector<std::string>());
    for (const char *list : {"GBSS", "EVTS", "VCAS"}) // else they are there again
        if (changes() && !bank.lists[list].empty())
            bank.lists[list].pop_back();
    return bank;
}

constexpr uint32_t kBanks = 3;
std::span<const HostBank> someBanks()
{
    static const HostBank banks[kBanks] = {HostBank(someBank(1).bytes()), HostBank(someBank(2).bytes()),
                                           HostBank(someBank(3, 0, 100).bytes())}; // an old one
    return banks;
}

class Host
{
public:
    Host(Quorin::System *system, uint32_t seed, std::span<const HostBank> banks)
        : mSystem(system), mRandom(seed), mBanks(banks)
    {
    }

    ~Host() { sHost = nullptr; } // the end of the runtime calls back, too

    void act()
    {
        Quorin::EventInstance *&instance = mInstances[below(kInstances)];
        switch (below(mUpdates.empty() ? 22 : 23))
        {
        case 0:
        case 1:
            load();
            break;
        case 2:
            mLoaded[below(kBanks)]->unload(); // or a handle that has gone
            break;
        case 3:
        case 4:
        case 5:
        case 6:
            create(&instance);
            break;
        case 7:
        case 8:
            instance->start();
            break;
        case 9:
            instance->stop(ZIRK_QUORIN_STOP_MODE(below(2)));
            break;
        case 10:
            instance->release();
            break;
        case 11:
            instance->setPaused(below(2));
            break;
        case 12:
            instance->setParameterByName("Power", float(below(100)) / 100);
            break;
        case 13:
            instance->setTimelinePosition(int(below(400)));
            break;
        case 14:
            instance->keyOff();
            break;
        case 15:
            instance->setPitch(0.5f + float(below(20)) / 10);
            break;
        case 16:
            mSystem->setParameterByName("Night", float(below(2)));
            break;
        case 17:
            changeBus();
            break;
        case 18:
            ask(instance);
            break;
        case 19:
            if (below(20) == 0)
                mSystem->unloadAll();
            break;
        case 20:
            mLoaded[below(kBanks)]->loadSampleData();
            mLoaded[below(kBanks)]->unloadSampleData();
            break;
        case 21:
            instance->setCallback(onEvent);
            break;
        case 22:
            if (Manager *manager = findObject<Manager>(uint32_t(reinterpret_cast<uintptr_t>(mSystem))))
                manager->receiveLiveUpdateBank(mUpdates[below(uint32_t(mUpdates.size()))].c_str());
            break;
        }
    }
    uint32_t below(uint32_t limit) { return mRandom() % limit; }
    std::vector<std::string> mUpdates; // files that a tool sends now and then
    static inline thread_local Host *sHost = nullptr;

private:
    static constexpr int kInstances = 12;

    void load()
    {
        const uint32_t which = below(kBanks);
        Quorin::Bank *bank = nullptr;
        if (mBanks[which].load(mSystem, below(HostBank::kWays), ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &bank) == ZIRK_OK)
        {
            mLoaded[which]->unload(); // the one before, or the new one is refused and stays in its state
            mLoaded[which] = bank;
        }
    }
    void create(Quorin::EventInstance **instance)
    {
        const ZIRK_GUID ids[] = {guid(200), guid(300), guid(1001), guid(1002), guid(1003)};
        Quorin::EventDescription *event = nullptr;
        if (mSystem->getEventByID(&ids[below(5)], &event) != ZIRK_OK)
            return;
        (*instance)->release();
        event->createInstance(instance);
        (*instance)->setCallback(onEvent);
        if (below(2))
            (*instance)->start();
    }
    void changeBus()
    {
        Quorin::Bus *bus = nullptr;
        Quorin::VCA *vca = nullptr;
        if (mSystem->getBus("bus:/Group", &bus) != ZIRK_OK || mSystem->getVCA("vca:/All", &vca) != ZIRK_OK)
            return;
        bus->setVolume(float(below(10)) / 10);
        vca->setVolume(1);
        bus->setPaused(below(4) == 0);
        bus->setMute(below(4) == 0);
        if (below(4) == 0)
            bus->stopAllEvents(ZIRK_QUORIN_STOP_MODE(below(2)));
        below(2) ? bus->lockChannelGroup() : bus->unlockChannelGroup();
    }
    void ask(Quorin::EventInstance *instance)
    {
        ZIRK_QUORIN_PLAYBACK_STATE state;
        int number = 0;
        float volume = 0, heard = 0;
        Quorin::EventDescription *event = nullptr;
        Quorin::EventInstance *all[8];
        instance->getPlaybackState(&state);
        instance->getTimelinePosition(&number);
        instance->getVolume(&volume, &heard);
        instance->getParameterByName("Power", &volume, &heard);
        if (instance->getDescription(&event) == ZIRK_OK)
        {
            bool answer = false;
            event->getInstanceList(all, 8, &number);
            event->is3D(&answer);
            event->isOneshot(&answer);
            event->isStream(&answer);
        }
    }

    // Callbacks do what hosts do there.
    static ZIRK_RESULT onEvent(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        Host *host = sHost;
        if (!host || type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND || host->mDepth > 1 || host->below(4))
            return ZIRK_OK;
        ++host->mDepth;
        if (host->below(3) == 0)
            instance->release();
        host->act();
        --host->mDepth;
        return ZIRK_OK;
    }

    Quorin::System *mSystem;
    std::mt19937 mRandom;
    std::span<const HostBank> mBanks;
    Quorin::Bank *mLoaded[kBanks] = {};
    Quorin::EventInstance *mInstances[kInstances] = {};
    int mDepth = 0;
};

// Banks and sounds load in updates, or on threads of their own.
ZIRK_QUORIN_INITFLAGS modeOf(int seed)
{
    return ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | (seed % 2 ? ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE : 0);
}
} // namespace

TEST(RandomEvents, NothingBreaksInOneThread)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    HostFile::failing = 100;
    for (const int seed : Seeds(30))
    {
        SCOPED_TRACE(seed);
        EventRuntime runtime(modeOf(seed));
        Host host(runtime.system(), uint32_t(seed), someBanks());
        Host::sHost = &host;
        for (int frame = 0; frame < 400; ++frame)
        {
            for (uint32_t i = host.below(4); i > 0; --i)
                host.act();
            runtime.renderBlocks(1);
        }
    }
}

TEST(RandomEvents, NothingBreaksWhileAnAuthorChangesThem)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    HostFile::failing = 100;
    std::vector<std::string> updates;
    for (uint32_t seed = 1; seed <= 40; ++seed)
    {
        updates.push_back(testing::TempDir() + "update" + std::to_string(seed));
        std::ofstream(updates.back(), std::ios::binary) << someBank(1 + seed % 2, seed).bytes();
    }
    for (const int seed : Seeds(30))
    {
        SCOPED_TRACE(seed);
        EventRuntime runtime(modeOf(seed));
        Host host(runtime.system(), seed, someBanks());
        host.mUpdates = updates;
        Host::sHost = &host;
        for (int frame = 0; frame < 400; ++frame)
        {
            for (uint32_t i = host.below(4); i > 0; --i)
                host.act();
            runtime->update(); // what an author has broken fails, and the rest goes on
        }
    }
}

TEST(RandomEvents, NothingBreaksBetweenThreads)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    HostFile::failing = 100;
    for (const int seed : Seeds(1))
    {
        SCOPED_TRACE(seed);
        EventRuntime runtime(ZIRK_QUORIN_INIT_NORMAL);
        std::atomic<bool> ends = false;
        std::vector<std::thread> hosts;
        for (int i = 0; i < 4; ++i)
            hosts.emplace_back(
                [&, i]
                {
                    Host host(runtime.system(), uint32_t(seed * 4 + i), someBanks());
                    while (!ends)
                        host.act();
                });
        for (int frame = 0; frame < 100; ++frame)
        {
            runtime->update();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        ends = true;
        for (std::thread &host : hosts)
            host.join();
    }
}
