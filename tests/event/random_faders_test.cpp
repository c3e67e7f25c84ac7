// A constant signal passes through buses, return buses, sends and a VCA. Meanwhile the host changes volumes, mutes and
// pauses buses, and starts and stops snapshots. Each sample must lie between the old and the new level, and levels must
// change in ramps.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kVolume = 0, kSnapshots = 500;
constexpr int kBuses = 5, kFirstReturn = 1, kSecondReturn = 4, kSnapshotCount = 2;
constexpr int kOutputs[kBuses] = {-1, -1, 0, 2, -1}; // index of the bus into which each bus plays; -1: the master bus
constexpr long kDelayBlocks = 3; // each send delays the sound by one block, and one return bus sends to the other
constexpr float kTone = 0.25f;
// Allowed for 64 samples after a pause, from a sound that ended during the pause.
constexpr float kResidualLevel = 0.02f;

float gainOf(float decibels)
{
    return std::pow(10.0f, decibels / 20);
}

struct Snapshot
{
    float volumes[kBuses] = {}; // in decibels; 0: the snapshot does not change this bus
    bool isActive = false;
};

// What the host has set.
struct State
{
    struct BusState
    {
        float volume = 1;
        bool isMuted = false, isPaused = false;
    } buses[kBuses];
    Snapshot snapshots[kSnapshotCount];
    float vca = 1;
    long firstBlock = 0; // block in which this state was set
};

// The lowest and the highest level that is allowed.
struct Range
{
    float least = 1e9f, most = 0;
    void add(float value) { least = std::min(least, value), most = std::max(most, value); }
    friend Range operator*(Range a, Range b) { return {a.least * b.least, a.most * b.most}; }
    friend Range operator+(Range a, Range b) { return {a.least + b.least, a.most + b.most}; }
};

struct Mixer
{
    std::mt19937 random;
    float levels[kBuses] = {}, sendLevels[kBuses] = {};
    State current;
    std::vector<State> states; // the current state, and earlier ones that may still be heard
    EventRuntime runtime;
    ZIRK::Quorin::Bus *buses[kBuses] = {};
    ZIRK::Quorin::EventInstance *snapshots[kSnapshotCount] = {};
    ZIRK::Quorin::VCA *vca = nullptr;

    uint32_t below(uint32_t end) { return uint32_t(random() % end); }
    float decibels() { return -float(1 + below(150)) / 10; }

    explicit Mixer(uint32_t seed) : random(seed)
    {
        EventBank bank;
        const uint32_t vcaOfBus3 = bank.vca("vca:/All");
        uint32_t numbers[kBuses];
        for (int i = 0; i < kBuses; ++i)
        {
            BusItem item{.properties = {{.index = kVolume, .type = 1}}};
            item.volume = levels[i] = decibels();
            if (kOutputs[i] >= 0)
                item.output = numbers[kOutputs[i]];
            if (i > kFirstReturn)
                item.effects = {bank.send(numbers[kFirstReturn], sendLevels[i] = decibels())};
            if (i == 3)
                item.vcas = {vcaOfBus3};
            const std::string path = "bus:/" + std::to_string(i);
            numbers[i] =
                i == kFirstReturn || i == kSecondReturn ? bank.returnBus(path, item) : bank.groupBus(path, item);
        }
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
        {
            SnapshotItem item{.priority = i};
            for (int bus = 0; bus < kBuses; ++bus)
                if (below(2))
                    item.entries.push_back({numbers[bus], kVolume, current.snapshots[i].volumes[bus] = decibels()});
            bank.add({.number = kSnapshots + i, .flags = 3, .inputBus = 0, .snapshot = bank.snapshot(item)});
        }
        EventItem drone{.number = 100, .inputBus = 10};
        bank.inputBus(10, numbers[3]);
        drone.effects = {bank.send(numbers[kSecondReturn], 0)};
        drone.triggered = {{bank.instrument(bank.waveform(constant(kTone, 4800)), drone, {.loopCount = -1})}};
        drone.sustainPoints = {480}; // the timeline waits here
        bank.add(drone);
        runtime.load(bank);
        for (int i = 0; i < kBuses; ++i)
            EXPECT_EQ(runtime->getBus(("bus:/" + std::to_string(i)).c_str(), &buses[i]), ZIRK_OK);
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
            snapshots[i] = runtime.create(kSnapshots + i);
        EXPECT_EQ(runtime->getVCA("vca:/All", &vca), ZIRK_OK);
        EXPECT_EQ(runtime.create(drone.number)->start(), ZIRK_OK);
        runtime.renderBlocks(8);
        states = {current};
    }

    void change()
    {
        const uint32_t what = below(6), bus = below(kBuses), which = below(kSnapshotCount);
        const float value = float(below(5)) / 4;
        const bool isOn = below(3) == 0;
        if (what == 0)
            EXPECT_EQ(buses[bus]->setVolume(current.buses[bus].volume = value), ZIRK_OK);
        else if (what == 1)
            EXPECT_EQ(buses[bus]->setMute(current.buses[bus].isMuted = isOn), ZIRK_OK);
        else if (what == 2 && kOutputs[bus] < 0) // no bus in another one, so that one pause never hides another
            EXPECT_EQ(buses[bus]->setPaused(current.buses[bus].isPaused = isOn), ZIRK_OK);
        else if (what <= 3)
            EXPECT_EQ(vca->setVolume(current.vca = value), ZIRK_OK);
        else if (std::exchange(current.snapshots[which].isActive, !current.snapshots[which].isActive))
            EXPECT_EQ(snapshots[which]->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        else
            EXPECT_EQ(snapshots[which]->start(), ZIRK_OK);
    }

    template <class Value> Range rangeOf(Value value) const
    {
        Range range;
        for (const State &state : states)
            range.add(value(state));
        return range;
    }
    Range fader(int bus) const
    {
        return rangeOf(
            [&](const State &state)
            {
                float level = gainOf(levels[bus]);
                for (const Snapshot &snapshot : state.snapshots)
                    if (snapshot.isActive && snapshot.volumes[bus] < 0)
                        level = gainOf(snapshot.volumes[bus]);
                return level * state.buses[bus].volume * (bus == 3 ? state.vca : 1);
            });
    }
    // 0 while the bus, or a bus into which it plays, is muted or paused.
    Range gate(int bus) const
    {
        return rangeOf(
            [&](const State &state)
            {
                for (int at = bus; at >= 0; at = kOutputs[at])
                    if (state.buses[at].isMuted || state.buses[at].isPaused)
                        return 0.0f;
                return 1.0f;
            });
    }
    Range gainThrough(int bus) const
    {
        if (bus < 0)
            return {1, 1};
        const float sent = gainOf(sendLevels[bus]);
        const Range toReturn = bus > kFirstReturn ? Range{sent, sent} * gainThrough(kFirstReturn) : Range{0, 0};
        return gate(bus) * (toReturn + fader(bus) * gainThrough(kOutputs[bus]));
    }
};
} // namespace

TEST(RandomFaders, MoveInRampsToTheirNewLevels)
{
    for (const int seed : Seeds(60))
    {
        SCOPED_TRACE(seed);
        Mixer mixer{uint32_t(seed)};
        float last = -1;
        for (long block = 1; block < 600;)
        {
            for (uint32_t calls = 1 + mixer.below(3); calls > 0; --calls)
                mixer.change();
            mixer.current.firstBlock = block;
            mixer.states.push_back(mixer.current);
            for (const long end = block + 1 + long(mixer.below(8)); block < end; ++block)
            {
                while (mixer.states.size() > 1 && mixer.states[1].firstBlock + kDelayBlocks < block)
                    mixer.states.erase(mixer.states.begin());
                const Range range = mixer.gate(3) * (mixer.gainThrough(3) + mixer.gainThrough(kSecondReturn));
                // Several faders may move at the same time.
                const float steepest = (range.most - range.least) * 6 / 64 + kResidualLevel;
                for (const float sample : mixer.runtime.renderBlocks(1).left())
                {
                    const float level = sample / (kTone * std::sqrt(0.5f));
                    ASSERT_GT(level, range.least * 0.999f - kResidualLevel) << "block " << block;
                    ASSERT_LT(level, range.most * 1.001f + kResidualLevel) << "block " << block;
                    ASSERT_LT(std::fabs(level - (last < 0 ? level : last)), steepest) << "block " << block;
                    last = level;
                }
            }
        }
    }
}
