// A sound designer changes a random project while a game plays it, and the game receives the changed banks as live
// updates. At the end, the game must sound like a game that has loaded only the last bank.
#include "live_update.h"
#include "support/event_runtime.h"
#include "support/stress.h"

#include <array>
#include <optional>
#include <random>

namespace
{
// kVolumeProperty is the index of the volume among a bus's properties. kParameterOffset is the difference between the
// model numbers of an event and of its parameter.
constexpr uint32_t kVolumeProperty = 0, kBusCount = 4, kEventCount = 3, kInstrumentCount = 3, kSnapshotCount = 2,
                   kParameterOffset = 900;

// All volumes are in dB.
struct Instrument
{
    float volume;
    uint32_t start;                      // where its clip begins on the timeline, in samples
    bool exists, hasTrack, hasCondition; // `hasTrack`: plays on a second track of the event, not on the master track
};
struct Event
{
    uint32_t bus; // index of the bus into which the event plays
    float volume;
    bool hasCurve; // whether a parameter changes the volume
    Instrument instruments[kInstrumentCount];
};
struct Bus
{
    uint32_t output; // index of the bus into which this one plays; its own index: master bus
    float volume;
};
struct Snapshot
{
    uint32_t priority;
    std::array<float, kBusCount> levels; // the volumes to which the snapshot sets the buses
};

// The content of the banks that the sound designer makes. All its settings are random.
struct Project
{
    explicit Project(std::mt19937 &generator) : random(generator)
    {
        for (uint32_t i = 0; i < kBusCount; ++i)
            buses[i] = {randomBelow(i + 1), randomVolume()};
        for (Event &event : events)
        {
            event = {randomBelow(kBusCount), randomVolume(), randomBelow(2) == 0, {}};
            for (Instrument &each : event.instruments)
                each = {randomVolume(), 512 * randomBelow(60), randomBelow(4) > 0, randomBelow(2) == 0,
                        randomBelow(3) == 0};
        }
        for (Snapshot &snapshot : snapshots)
            snapshot = {randomBelow(3), {randomVolume(), randomVolume(), randomVolume(), randomVolume()}};
    }
    uint32_t randomBelow(uint32_t end) { return uint32_t(random() % end); }
    float randomVolume() { return -float(randomBelow(12)); }

    // Replaces a random part of this project by the same part of another random project.
    void change()
    {
        const Project other(random);
        const uint32_t i = randomBelow(kEventCount), bus = randomBelow(kBusCount), kind = randomBelow(5);
        if (kind == 0)
            buses[bus] = other.buses[bus];
        else if (kind == 1)
            snapshots[i % kSnapshotCount].levels = other.snapshots[i % kSnapshotCount].levels;
        else if (kind == 2)
            events[i].bus = other.events[i].bus;
        else if (kind == 3)
            events[i].instruments[randomBelow(kInstrumentCount)].volume = randomVolume();
        else
            events[i] = other.events[i];
    }

    // Model numbers: buses from 500, input buses from 600, events from 1000, events that start a snapshot from 2000.
    EventBank makeBank() const
    {
        EventBank bank;
        const uint32_t wave = bank.waveform(constant(0.02f, 4800));
        for (uint32_t i = 0; i < kBusCount; ++i)
        {
            bank.groupBus("bus:/" + std::to_string(i),
                          {.output = buses[i].output == i ? EventBank::kMasterBus : 500 + buses[i].output,
                           .volume = buses[i].volume,
                           .properties = {{.index = kVolumeProperty, .type = 1}},
                           .number = 500 + i});
            bank.inputBus(600 + i, 500 + i);
        }
        for (uint32_t i = 0; i < kEventCount; ++i)
            addEvent(bank, 1000 + 100 * i, events[i], wave);
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
        {
            SnapshotItem item{.entries = {}, .priority = snapshots[i].priority};
            for (uint32_t bus = 0; bus < kBusCount; ++bus)
                item.entries.push_back({500 + bus, kVolumeProperty, snapshots[i].levels[bus]});
            bank.section("snapshot " + std::to_string(i));
            EventItem event{.number = 2000 + 100 * i, .flags = 3, .inputBus = 0, .snapshot = bank.snapshot(item)};
            event.sustainPoints = {0};
            bank.add(event);
        }
        return bank;
    }

private:
    static void addEvent(EventBank &bank, uint32_t number, const Event &event, uint32_t wave)
    {
        bank.section("event " + std::to_string(number));
        EventItem item{.number = number, .trackVolume = event.volume, .inputBus = 600 + event.bus};
        std::vector<uint32_t> curves = {bank.curve(item.masterTrack(), kVolumeProperty, {{0, event.volume}, {1, -20}})};
        if (!event.hasCurve)
            curves.clear();
        item.trackProperties = {{.index = kVolumeProperty, .curves = curves}};
        const uint32_t track = bank.track(item, {.volume = -3, .number = number + 10});
        std::vector<uint32_t> conditional; // instruments that depend on the parameter
        for (uint32_t i = 0; i < kInstrumentCount; ++i)
        {
            const Instrument &each = event.instruments[i];
            if (!each.exists)
                continue;
            InstrumentItem sound{.volume = each.volume, .loopCount = -1, .number = number + 20 + i};
            sound.track = each.hasTrack ? track : 0;
            if (each.hasCondition)
            {
                sound.conditions = EventBank::within(number + kParameterOffset, 0.5f, 1);
                conditional.push_back(sound.number);
            }
            item.triggered.push_back({bank.instrument(wave, item, sound), each.start, 4'800'000});
        }
        item.parameters = {
            bank.parameter({.name = "Power", .value = 0, .number = number + kParameterOffset}, curves, conditional)};
        bank.add(item);
    }

    std::mt19937 &random;
    Bus buses[kBusCount];
    Event events[kEventCount];
    Snapshot snapshots[kSnapshotCount];
};

// What the host does in one frame.
struct Step
{
    // `call`: 0 starts the instance, 1 sets its parameter, 2 sets its volume. `instance` is an index: first all events,
    // then all snapshots. For a snapshot, each call is a start.
    uint32_t call, instance;
    float value;                         // for the parameter or the volume
    int blocks;                          // how many blocks are mixed after the call
    std::optional<EventBank> updateBank; // a changed bank that arrives in this frame
};

// Loads `bank`, performs all steps, and returns the level at the end. Without `withUpdates`, no changed bank arrives.
float play(const EventBank &bank, const std::vector<Step> &steps, bool withUpdates)
{
    EventRuntime runtime;
    runtime.load(bank);
    std::vector<ZIRK::Quorin::EventInstance *> instances;
    for (uint32_t i = 0; i < kEventCount + kSnapshotCount; ++i)
        instances.push_back(runtime.create(i < kEventCount ? 1000 + 100 * i : 2000 + 100 * (i - kEventCount)));
    for (const Step &step : steps)
    {
        ZIRK::Quorin::EventInstance *const instance = instances[step.instance];
        if (step.call == 0 || step.instance >= kEventCount)
            EXPECT_EQ(instance->start(), ZIRK_OK);
        else if (step.call == 1)
            EXPECT_EQ(instance->setParameterByName("Power", step.value), ZIRK_OK);
        else
            EXPECT_EQ(instance->setVolume(step.value), ZIRK_OK);
        if (withUpdates && step.updateBank)
            sendLiveUpdate(runtime, *step.updateBank);
        runtime.renderBlocks(step.blocks);
    }
    return runtime.renderBlocks(80).left().back();
}
} // namespace

TEST(RandomUpdates, EndWithTheSoundOfTheLastBank)
{
    for (const int seed : Seeds(40))
    {
        std::mt19937 random{uint32_t(seed)};
        Project project(random);
        const EventBank firstBank = project.makeBank();
        std::vector<Step> steps;
        for (int i = 0; i < 12; ++i)
        {
            steps.push_back({project.randomBelow(3),
                             project.randomBelow(kEventCount + kSnapshotCount),
                             float(project.randomBelow(11)) / 10,
                             int(project.randomBelow(12)),
                             {}});
            if (project.randomBelow(3))
                continue;
            project.change();
            steps.back().updateBank = project.makeBank();
        }
        EXPECT_NEAR(play(firstBank, steps, true), play(project.makeBank(), steps, false), 2e-4f) << "seed " << seed;
    }
}
