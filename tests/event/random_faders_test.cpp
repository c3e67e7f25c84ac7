// A constant signal passes through buses, return buses, sends and a VCA. Meanwhile the host changes volumes, mutes and
// pauses buses, and starts and stops snapshots. Each sample must lie between the old and the new level, and levels must
// change in ramps.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
// `kVolume` is the index of the volume property. The snapshots are events, which are numbered from
// `kFirstSnapshotEvent` on.
constexpr uint32_t kVolume = 0, kFirstSnapshotEvent = 500;
// Buses are numbered from 0. Two of them are return buses.
constexpr int kBusCount = 5, kFirstReturn = 1, kSecondReturn = 4, kSnapshotCount = 2;
// Index of the bus into which each bus plays; -1: the master bus.
constexpr int kOutputs[kBusCount] = {-1, -1, 0, 2, -1};
// How many blocks a change may take until it is heard everywhere. Each send delays the sound by one block, and one
// return bus sends to the other.
constexpr long kDelayBlocks = 3;
constexpr float kToneLevel = 0.25f;
// Tolerance of the levels. If a sound ends during a pause, its last level may fade out for 64 samples after the pause.
constexpr float kResidualLevel = 0.02f;

float gainOf(float decibels)
{
    return std::pow(10.0f, decibels / 20);
}

struct Snapshot
{
    float volumes[kBusCount] = {}; // in decibels; 0: the snapshot does not change this bus
    bool isActive = false;
};

// What the host has set. The volumes of buses and of the VCA are factors.
struct HostSettings
{
    struct BusState
    {
        float volume = 1;
        bool isMuted = false, isPaused = false;
    } buses[kBusCount];
    Snapshot snapshots[kSnapshotCount];
    float vca = 1;
    long firstBlock = 0; // the first block with these settings
};

// The lowest and the highest level that is allowed.
struct Range
{
    float lowest = 1e9f, highest = 0;
    void add(float value) { lowest = std::min(lowest, value), highest = std::max(highest, value); }
    friend Range operator*(Range a, Range b) { return {a.lowest * b.lowest, a.highest * b.highest}; }
    friend Range operator+(Range a, Range b) { return {a.lowest + b.lowest, a.highest + b.highest}; }
};

// Plays a tone through buses with random levels, and calculates between which levels the tone may be heard.
struct Mixer
{
    std::mt19937 random;
    float levels[kBusCount] = {}, sendLevels[kBusCount] = {}; // as stored in the bank, in decibels
    HostSettings settings;
    std::vector<HostSettings> audibleSettings; // the current settings, and earlier ones that may still be heard
    EventRuntime runtime;
    ZIRK::Quorin::Bus *buses[kBusCount] = {};
    ZIRK::Quorin::EventInstance *snapshots[kSnapshotCount] = {};
    ZIRK::Quorin::VCA *vca = nullptr;

    uint32_t randomBelow(uint32_t end) { return uint32_t(random() % end); }
    float randomDecibels() { return -float(1 + randomBelow(150)) / 10; }

    explicit Mixer(uint32_t seed) : random(seed)
    {
        EventBank bank;
        const uint32_t vcaOfBus3 = bank.vca("vca:/All");
        uint32_t numbers[kBusCount];
        for (int i = 0; i < kBusCount; ++i)
        {
            BusItem item{.properties = {{.index = kVolume, .type = 1}}};
            item.volume = levels[i] = randomDecibels();
            if (kOutputs[i] >= 0)
                item.output = numbers[kOutputs[i]];
            if (i > kFirstReturn)
                item.effects = {bank.send(numbers[kFirstReturn], sendLevels[i] = randomDecibels())};
            if (i == 3)
                item.vcas = {vcaOfBus3};
            const std::string path = "bus:/" + std::to_string(i);
            numbers[i] =
                i == kFirstReturn || i == kSecondReturn ? bank.returnBus(path, item) : bank.groupBus(path, item);
        }
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
        {
            SnapshotItem item{.priority = i};
            for (int bus = 0; bus < kBusCount; ++bus)
                if (randomBelow(2))
                    item.entries.push_back(
                        {numbers[bus], kVolume, settings.snapshots[i].volumes[bus] = randomDecibels()});
            bank.add({.number = kFirstSnapshotEvent + i, .flags = 3, .inputBus = 0, .snapshot = bank.snapshot(item)});
        }
        EventItem toneEvent{.number = 100, .inputBus = 10};
        bank.inputBus(10, numbers[3]);
        toneEvent.effects = {bank.send(numbers[kSecondReturn], 0)};
        toneEvent.triggered = {
            {bank.instrument(bank.waveform(constant(kToneLevel, 4800)), toneEvent, {.loopCount = -1})}};
        toneEvent.sustainPoints = {480}; // the timeline stops at this sustain point, and the tone continues
        bank.add(toneEvent);
        runtime.load(bank);
        for (int i = 0; i < kBusCount; ++i)
            EXPECT_EQ(runtime->getBus(("bus:/" + std::to_string(i)).c_str(), &buses[i]), ZIRK_OK);
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
            snapshots[i] = runtime.create(kFirstSnapshotEvent + i);
        EXPECT_EQ(runtime->getVCA("vca:/All", &vca), ZIRK_OK);
        EXPECT_EQ(runtime.create(toneEvent.number)->start(), ZIRK_OK);
        runtime.renderBlocks(8);
        audibleSettings = {settings};
    }

    void changeRandomSetting()
    {
        const uint32_t kind = randomBelow(6), busIndex = randomBelow(kBusCount),
                       snapshotIndex = randomBelow(kSnapshotCount);
        const float value = float(randomBelow(5)) / 4;
        const bool isOn = randomBelow(3) == 0;
        if (kind == 0)
            EXPECT_EQ(buses[busIndex]->setVolume(settings.buses[busIndex].volume = value), ZIRK_OK);
        else if (kind == 1)
            EXPECT_EQ(buses[busIndex]->setMute(settings.buses[busIndex].isMuted = isOn), ZIRK_OK);
        else if (kind == 2 && kOutputs[busIndex] < 0) // so that no paused bus plays into another paused bus
            EXPECT_EQ(buses[busIndex]->setPaused(settings.buses[busIndex].isPaused = isOn), ZIRK_OK);
        else if (kind <= 3)
            EXPECT_EQ(vca->setVolume(settings.vca = value), ZIRK_OK);
        else if (std::exchange(settings.snapshots[snapshotIndex].isActive, !settings.snapshots[snapshotIndex].isActive))
            EXPECT_EQ(snapshots[snapshotIndex]->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        else
            EXPECT_EQ(snapshots[snapshotIndex]->start(), ZIRK_OK);
    }

    // Returns the range of a value in all settings that may still be heard.
    template <class Value> Range findRange(Value value) const
    {
        Range range;
        for (const HostSettings &candidate : audibleSettings)
            range.add(value(candidate));
        return range;
    }
    // The gain of the fader of a bus.
    Range faderRange(int bus) const
    {
        return findRange(
            [&](const HostSettings &candidate)
            {
                float level = gainOf(levels[bus]);
                for (const Snapshot &snapshot : candidate.snapshots)
                    if (snapshot.isActive && snapshot.volumes[bus] < 0)
                        level = gainOf(snapshot.volumes[bus]);
                return level * candidate.buses[bus].volume * (bus == 3 ? candidate.vca : 1);
            });
    }
    // Returns 0 if the bus, or a bus into which it plays, is muted or paused, otherwise 1. The result contains both 0
    // and 1 if one of these buses was muted, unmuted, paused or resumed a short time ago.
    Range gateRange(int bus) const
    {
        return findRange(
            [&](const HostSettings &candidate)
            {
                for (int busAbove = bus; busAbove >= 0; busAbove = kOutputs[busAbove])
                    if (candidate.buses[busAbove].isMuted || candidate.buses[busAbove].isPaused)
                        return 0.0f;
                return 1.0f;
            });
    }
    // The gain from the input of a bus to the output, directly and through its send.
    Range totalGainRange(int bus) const
    {
        if (bus < 0)
            return {1, 1};
        const float sent = gainOf(sendLevels[bus]);
        const Range toReturn = bus > kFirstReturn ? Range{sent, sent} * totalGainRange(kFirstReturn) : Range{0, 0};
        return gateRange(bus) * (toReturn + faderRange(bus) * totalGainRange(kOutputs[bus]));
    }
};
} // namespace

TEST(RandomFaders, MoveInRampsToTheirNewLevels)
{
    for (const int seed : Seeds(60))
    {
        SCOPED_TRACE(seed);
        Mixer mixer{uint32_t(seed)};
        float lastLevel = -1;
        for (long block = 1; block < 600;)
        {
            for (uint32_t calls = 1 + mixer.randomBelow(3); calls > 0; --calls)
                mixer.changeRandomSetting();
            mixer.settings.firstBlock = block;
            mixer.audibleSettings.push_back(mixer.settings);
            for (const long end = block + 1 + long(mixer.randomBelow(8)); block < end; ++block)
            {
                while (mixer.audibleSettings.size() > 1 && mixer.audibleSettings[1].firstBlock + kDelayBlocks < block)
                    mixer.audibleSettings.erase(mixer.audibleSettings.begin());
                const Range range =
                    mixer.gateRange(3) * (mixer.totalGainRange(3) + mixer.totalGainRange(kSecondReturn));
                // A fade lasts 64 samples. Several faders may move at the same time, so the level may change faster
                // than in one fade.
                const float largestStep = (range.highest - range.lowest) * 6 / 64 + kResidualLevel;
                for (const float sample : mixer.runtime.renderBlocks(1).left())
                {
                    const float level = sample / (kToneLevel * std::sqrt(0.5f));
                    ASSERT_GT(level, range.lowest * 0.999f - kResidualLevel) << "block " << block;
                    ASSERT_LT(level, range.highest * 1.001f + kResidualLevel) << "block " << block;
                    ASSERT_LT(std::fabs(level - (lastLevel < 0 ? level : lastLevel)), largestStep) << "block " << block;
                    lastLevel = level;
                }
            }
        }
    }
}
