// A constant passes through buses, returns, sends and a VCA while the game moves, mutes and pauses all of them, and
// snapshots come and go. Each sample must lie between the old and the new level, and levels must move in ramps.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kVolume = 0, kSnapshots = 500;
constexpr int kStrips = 5, kReturn = 1, kRoom = 4, kSnapshotCount = 2; // kRoom is a return, too
constexpr int kOutputs[kStrips] = {-1, -1, 0, 2, -1};
constexpr long kDelayBlocks = 3; // a return is heard one block after the send, and one return sends on to the other
constexpr float kTone = 0.25f;
constexpr float kResidualLevel = 0.02f; // what may be left, for 64 samples after a pause, of a sound that ended in it

float gainOf(float decibels)
{
    return std::pow(10.0f, decibels / 20);
}

struct Snapshot
{
    float volumes[kStrips] = {}; // in decibels; 0: the snapshot leaves that strip alone
    bool isActive = false;
};

struct State
{
    struct Strip
    {
        float volume = 1;
        bool isMuted = false, isPaused = false;
    } strips[kStrips];
    Snapshot snapshots[kSnapshotCount];
    float vca = 1;
    long firstBlock = 0; // block from which on this state holds
};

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
    float levels[kStrips] = {}, sendLevels[kStrips] = {};
    State now;
    std::vector<State> states; // those that may still be heard
    EventRuntime runtime;
    ZIRK::Quorin::Bus *buses[kStrips] = {};
    ZIRK::Quorin::EventInstance *snapshots[kSnapshotCount] = {};
    ZIRK::Quorin::VCA *vca = nullptr;

    uint32_t below(uint32_t end) { return uint32_t(random() % end); }
    float decibels() { return -float(1 + below(150)) / 10; }

    explicit Mixer(uint32_t seed) : random(seed)
    {
        EventBank bank;
        const uint32_t all = bank.vca("vca:/All");
        uint32_t numbers[kStrips];
        for (int i = 0; i < kStrips; ++i)
        {
            BusItem item{.properties = {{.index = kVolume, .type = 1}}};
            item.volume = levels[i] = decibels();
            if (kOutputs[i] >= 0)
                item.output = numbers[kOutputs[i]];
            if (i > kReturn)
                item.effects = {bank.send(numbers[kReturn], sendLevels[i] = decibels())};
            if (i == 3)
                item.vcas = {all};
            const std::string path = "bus:/" + std::to_string(i);
            numbers[i] = i == kReturn || i == kRoom ? bank.returnBus(path, item) : bank.groupBus(path, item);
        }
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
        {
            SnapshotItem item{.priority = i};
            for (int strip = 0; strip < kStrips; ++strip)
                if (below(2))
                    item.entries.push_back({numbers[strip], kVolume, now.snapshots[i].volumes[strip] = decibels()});
            bank.add({.number = kSnapshots + i, .flags = 3, .inputBus = 0, .snapshot = bank.snapshot(item)});
        }
        EventItem drone{.number = 100, .inputBus = 10};
        bank.inputBus(10, numbers[3]);
        drone.effects = {bank.send(numbers[kRoom], 0)};
        drone.triggered = {{bank.instrument(bank.waveform(constant(kTone, 4800)), drone, {.loopCount = -1})}};
        drone.sustainPoints = {480}; // the timeline halts here
        bank.add(drone);
        runtime.load(bank);
        for (int i = 0; i < kStrips; ++i)
            EXPECT_EQ(runtime->getBus(("bus:/" + std::to_string(i)).c_str(), &buses[i]), ZIRK_OK);
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
            snapshots[i] = runtime.create(kSnapshots + i);
        EXPECT_EQ(runtime->getVCA("vca:/All", &vca), ZIRK_OK);
        EXPECT_EQ(runtime.create(drone.number)->start(), ZIRK_OK);
        runtime.renderBlocks(8);
        states = {now};
    }

    void change()
    {
        const uint32_t what = below(6), strip = below(kStrips), which = below(kSnapshotCount);
        const float value = float(below(5)) / 4;
        const bool isOn = below(3) == 0;
        if (what == 0)
            EXPECT_EQ(buses[strip]->setVolume(now.strips[strip].volume = value), ZIRK_OK);
        else if (what == 1)
            EXPECT_EQ(buses[strip]->setMute(now.strips[strip].isMuted = isOn), ZIRK_OK);
        else if (what == 2 && kOutputs[strip] < 0) // one pause at a time
            EXPECT_EQ(buses[strip]->setPaused(now.strips[strip].isPaused = isOn), ZIRK_OK);
        else if (what <= 3)
            EXPECT_EQ(vca->setVolume(now.vca = value), ZIRK_OK);
        else if (std::exchange(now.snapshots[which].isActive, !now.snapshots[which].isActive))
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
    Range fader(int strip) const
    {
        return rangeOf(
            [&](const State &state)
            {
                float level = gainOf(levels[strip]);
                for (const Snapshot &snapshot : state.snapshots)
                    if (snapshot.isActive && snapshot.volumes[strip] < 0)
                        level = gainOf(snapshot.volumes[strip]);
                return level * state.strips[strip].volume * (strip == 3 ? state.vca : 1);
            });
    }
    Range gate(int strip) const
    {
        return rangeOf(
            [&](const State &state)
            {
                for (int at = strip; at >= 0; at = kOutputs[at])
                    if (state.strips[at].isMuted || state.strips[at].isPaused)
                        return 0.0f;
                return 1.0f;
            });
    }
    Range gainThrough(int strip) const
    {
        if (strip < 0)
            return {1, 1};
        const float sent = gainOf(sendLevels[strip]);
        const Range toReturn = strip > kReturn ? Range{sent, sent} * gainThrough(kReturn) : Range{0, 0};
        return gate(strip) * (toReturn + fader(strip) * gainThrough(kOutputs[strip]));
    }
};
} // namespace

TEST(RandomFaders, MoveInRampsToWhereTheyAreSet)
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
            mixer.now.firstBlock = block;
            mixer.states.push_back(mixer.now);
            for (const long end = block + 1 + long(mixer.below(8)); block < end; ++block)
            {
                while (mixer.states.size() > 1 && mixer.states[1].firstBlock + kDelayBlocks < block)
                    mixer.states.erase(mixer.states.begin());
                const Range range = mixer.gate(3) * (mixer.gainThrough(3) + mixer.gainThrough(kRoom));
                const float steepest =
                    (range.most - range.least) * 6 / 64 + kResidualLevel; // several faders may move at once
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
