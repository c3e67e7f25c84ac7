// Two hosts make the same calls for two events. One host also makes calls that must not change the sound: it adds units
// that copy their input, sets values again that are already set, and starts and stops other events. Both hosts must
// hear the same.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <array>
#include <random>

namespace
{
using Instance = ZIRK::Quorin::EventInstance;

// A game with two events that play into the same bus, and with a unit that copies its input.
struct Host
{
    Host()
    {
        EventBank bank;
        const uint32_t group = bank.groupBus("bus:/Group", {.properties = {{.index = 0, .type = 1}}});
        bank.inputBus(10, group);
        for (uint32_t i = 0; i < 2; ++i)
        {
            Samples waveform;
            for (int frame = 0; frame < 9000; ++frame)
                waveform.push_back(0.4f + 0.2f * std::sin(float(frame) * (0.01f + 0.003f * float(i))));
            EventItem event{.number = 100 + i, .inputBus = 10};
            event.triggered = {{bank.instrument(bank.waveform(waveform), event, {.loopCount = -1}), 0, 40000},
                               {bank.instrument(bank.waveform(waveform), event), 7000 + 500 * i, 4000}};
            event.sustainPoints = {30000};
            bank.add(event);
        }
        // The snapshot sets the volume of the bus to the value that the bus already has.
        EventItem snapshotEvent{.number = 200, .flags = 3, .inputBus = 0};
        snapshotEvent.snapshot = bank.snapshot({.entries = {{group, 0, 0}}});
        bank.add(snapshotEvent);
        runtime.load(bank)->loadSampleData();
        EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
        EXPECT_EQ(runtime->getBus("bus:/Group", &bus), ZIRK_OK);
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &copyUnit), ZIRK_OK);
        for (size_t i = 0; i < events.size(); ++i)
            events[i] = runtime.create(100 + uint32_t(i));
        snapshot = runtime.create(200);
        EXPECT_EQ(bus->lockChannelGroup(), ZIRK_OK);
        runtime.renderBlocks(2);
    }
    ~Host()
    {
        removeUnit();
        EXPECT_EQ(copyUnit->release(), ZIRK_OK);
    }
    void removeUnit()
    {
        if (ZIRK::ChannelGroup *group = std::exchange(groupWithUnit, nullptr))
        {
            EXPECT_EQ(group->removeDSP(copyUnit), ZIRK_OK);
        }
    }
    // Moves the unit to the chain of `group`. `index` % 3 chooses one of three places in the chain.
    void addUnit(ZIRK::ChannelGroup *group, unsigned index)
    {
        constexpr int kIndices[] = {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_FADER,
                                    ZIRK_CHANNELCONTROL_DSP_TAIL};
        removeUnit();
        groupWithUnit = group;
        EXPECT_EQ(group->addDSP(kIndices[index % 3], copyUnit), ZIRK_OK);
    }

    EventRuntime runtime;
    std::array<Instance *, 2> events = {}; // an instance of each event
    Instance *snapshot = nullptr;
    ZIRK::Quorin::Bus *bus = nullptr;
    ZIRK::System *engine = nullptr;
    ZIRK::DSP *copyUnit = nullptr;
    ZIRK::ChannelGroup *groupWithUnit = nullptr; // the group to which `copyUnit` is added
};

// A call of the host. `random` is a number from 0 to 4095 from which the call makes its arguments.
struct Call
{
    const char *name;
    void (*execute)(Host &host, Instance &event, unsigned random);
};
constexpr Call kEffectiveCalls[] = {
    {"start", [](Host &, Instance &event, unsigned) { event.start(); }},
    {"stop", [](Host &, Instance &event, unsigned random) { event.stop(ZIRK_QUORIN_STOP_MODE(random % 2)); }},
    {"pause", [](Host &, Instance &event, unsigned random) { event.setPaused(random % 2); }},
    {"volume", [](Host &, Instance &event, unsigned random) { event.setVolume(float(random % 3) / 2); }},
    {"pitch", [](Host &, Instance &event, unsigned random) { event.setPitch(float(random % 4) / 2); }},
    {"seek", [](Host &, Instance &event, unsigned random) { event.setTimelinePosition(int(random % 600)); }},
    {"pause bus", [](Host &host, Instance &, unsigned random) { host.bus->setPaused(random % 2); }},
    {"mute bus", [](Host &host, Instance &, unsigned random) { host.bus->setMute(random % 2); }},
};
constexpr Call kNeedlessCalls[] = {
    {"add unit to event",
     [](Host &host, Instance &event, unsigned random)
     {
         ZIRK::ChannelGroup *group = nullptr;
         EXPECT_EQ(event.getChannelGroup(&group), ZIRK_OK);
         host.addUnit(group, random);
     }},
    {"add unit to bus",
     [](Host &host, Instance &, unsigned random)
     {
         ZIRK::ChannelGroup *group = nullptr;
         EXPECT_EQ(host.bus->getChannelGroup(&group), ZIRK_OK);
         host.addUnit(group, random);
     }},
    {"remove unit", [](Host &host, Instance &, unsigned) { host.removeUnit(); }},
    {"set current values again",
     [](Host &host, Instance &event, unsigned)
     {
         float value = 0;
         bool isPaused = false;
         EXPECT_EQ(event.getVolume(&value), ZIRK_OK);
         EXPECT_EQ(event.setVolume(value), ZIRK_OK);
         EXPECT_EQ(event.getPitch(&value), ZIRK_OK);
         EXPECT_EQ(event.setPitch(value), ZIRK_OK);
         EXPECT_EQ(event.getPaused(&isPaused), ZIRK_OK);
         EXPECT_EQ(event.setPaused(isPaused), ZIRK_OK);
         EXPECT_EQ(host.bus->getVolume(&value), ZIRK_OK);
         EXPECT_EQ(host.bus->setVolume(value), ZIRK_OK);
     }},
    {"create and release another instance",
     [](Host &host, Instance &, unsigned random)
     {
         Instance *other = host.runtime.create(100 + random % 2);
         EXPECT_EQ(other->setPaused(true), ZIRK_OK);
         EXPECT_EQ(other->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
         EXPECT_EQ(other->release(), ZIRK_OK);
     }},
    {"snapshot", [](Host &host, Instance &, unsigned random)
     { random % 2 ? host.snapshot->start() : host.snapshot->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); }},
};
} // namespace

TEST(NeedlessCalls, DoNotChangeTheSoundOfEvents)
{
    struct Step
    {
        const Call *call; // null: render `argument` blocks
        bool isNeedless;
        unsigned argument; // `random` of the call, or a number of blocks
    };
    for (const int seed : Seeds(200))
    {
        std::mt19937 random{unsigned(seed)};
        std::vector<Step> steps;
        std::string stepNames;
        for (int i = 0; i < 60; ++i)
        {
            const unsigned kind = random() % 8, argument = random() % 4096;
            if (kind < 2)
                steps.push_back({&kEffectiveCalls[random() % std::size(kEffectiveCalls)], false, argument});
            else if (kind < 5)
                steps.push_back({&kNeedlessCalls[random() % std::size(kNeedlessCalls)], true, argument});
            else
                steps.push_back({nullptr, false, argument % 4 + 1});
            stepNames += (steps.back().call ? steps.back().call->name : "blocks") + std::string(" ") +
                         std::to_string(steps.back().argument) + ", ";
        }
        const auto render = [&](bool withNeedlessCalls)
        {
            Host host;
            Samples heard;
            for (const auto &[call, isNeedless, argument] : steps)
                if (!call)
                {
                    const Samples newFrames = host.runtime.renderBlocks(int(argument)).samples;
                    heard.insert(heard.end(), newFrames.begin(), newFrames.end());
                }
                else if (withNeedlessCalls || !isNeedless)
                    call->execute(host, *host.events[argument / 64 % 2], argument);
            return heard;
        };
        ASSERT_LT(difference(render(true), render(false)), 1e-4f) << "seed " << seed << ": " << stepNames;
    }
}

// The event restarts and its pitch is set to 0, so the new sound does not begin. The sound from before the restart must
// fade out as usual, also when it passes through an added unit.
TEST(NeedlessCalls, AnEventStillFadesOutAfterAUnitIsAdded)
{
    for (unsigned index = 0; index < 3; ++index)
    {
        Host host;
        Instance &event = *host.events[0];
        ZIRK::ChannelGroup *group = nullptr;
        EXPECT_EQ(event.start(), ZIRK_OK);
        host.runtime.renderBlocks(4);
        EXPECT_EQ(event.getChannelGroup(&group), ZIRK_OK);
        host.addUnit(group, index);
        const float valueBeforeRestart = host.runtime.renderBlocks(6).left().back();
        EXPECT_GT(valueBeforeRestart, 0.1f);
        EXPECT_EQ(event.start(), ZIRK_OK);
        EXPECT_EQ(event.setPitch(0), ZIRK_OK);
        EXPECT_NEAR(host.runtime.renderBlocks(1).left().front(), valueBeforeRestart, 0.01f) << index;
    }
}
