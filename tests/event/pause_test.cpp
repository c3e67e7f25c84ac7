// Starts, stops and pauses in any order, in one frame or over several, in slow motion and at pitch 0. A paused event is
// silent, one that was stopped in its pause does not return, and one that was started in a pause begins after it.
#include "support/event_runtime.h"

#include <functional>
#include <gtest/gtest.h>
#include <numeric>

namespace
{
using Instance = ZIRK::Quorin::EventInstance;

constexpr uint32_t kEcho = 6, kReverb = 19; // effect types, as banks number them

// Adds an event that loops a sound for ever on input bus 10, and returns its number.
uint32_t addEndless(EventBank &bank, const Samples &sound)
{
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{bank.instrument(bank.waveform(sound), event, {.loopCount = -1}), 0, 48000}};
    event.sustainPoints = {24000};
    bank.add(event);
    return event.number;
}

// An endless tone on a bus, heard as 1.
struct Stage
{
    EventRuntime runtime;
    Instance *tone = nullptr;
    ZIRK::Quorin::Bus *bus = nullptr;

    Stage()
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Group"));
        begin(bank, addEndless(bank, constant(0.5f, 4800)));
    }
    Stage(const EventBank &bank, uint32_t event) { begin(bank, event); }
    void begin(const EventBank &bank, uint32_t event)
    {
        runtime.load(bank);
        EXPECT_EQ(runtime->getBus("bus:/Group", &bus), ZIRK_OK);
        tone = runtime.create(event);
        runtime.renderBlocks(2);
    }
};

struct Step
{
    std::function<ZIRK_RESULT(Stage &)> act;
    int blocks;    // to render before the next step
    float loudest; // highest level in these blocks
};

const auto kStart = [](Stage &s) { return s.tone->start(); };
const auto kStop = [](Stage &s) { return s.tone->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); };
const auto kCut = [](Stage &s) { return s.tone->stop(ZIRK_QUORIN_STOP_IMMEDIATE); };
const auto kPause = [](Stage &s) { return s.tone->setPaused(true); };
const auto kResume = [](Stage &s) { return s.tone->setPaused(false); };
const auto kPauseBus = [](Stage &s) { return s.bus->setPaused(true); };
const auto kResumeBus = [](Stage &s) { return s.bus->setPaused(false); };
const auto kMuteBus = [](Stage &s) { return s.bus->setMute(true); };
const auto kUnmuteBus = [](Stage &s) { return s.bus->setMute(false); };
const auto kSeek = [](Stage &s) { return s.tone->setTimelinePosition(500); };
const auto kWait = [](Stage &) { return ZIRK_OK; };
auto pitch(float value)
{
    return [=](Stage &s) { return s.tone->setPitch(value); };
}
} // namespace

// Eight samples are one period of the tone: their mean is near 0, also during a fade-out. If the pause held the last
// sample, the mean would be up to 0.5.
TEST(Pause, PausingABrightToneLeavesNoThump)
{
    for (const auto &pause : std::vector<std::function<ZIRK_RESULT(Stage &)>>{kPause, kPauseBus})
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Group"));
        // Not whole periods, so that the pause may come at any phase.
        Stage stage(bank, addEndless(bank, sine(6000, 48000, 4803, 0.5f)));
        EXPECT_EQ(stage.tone->start(), ZIRK_OK);
        stage.runtime.renderBlocks(8);
        EXPECT_EQ(pause(stage), ZIRK_OK);
        const Samples heard = stage.runtime.renderBlocks(4).left();
        for (size_t i = 8; i <= heard.size(); ++i)
            ASSERT_NEAR(std::accumulate(heard.data() + i - 8, heard.data() + i, 0.0f) / 8, 0, 0.1f) << i;
    }
}

TEST(Pause, AStartedEventWaitsAndAStoppedOneDoesNotReturn)
{
    const struct
    {
        const char *what;
        std::vector<Step> steps;
        ZIRK_QUORIN_PLAYBACK_STATE state;
    } cases[] = {
        {"started and paused in one frame",
         {{kStart, 0, 0}, {kPause, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"started and stopped in one frame", {{kStart, 0, 0}, {kStop, 8, 0}}, ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"started while its bus fades out into a pause",
         {{kPauseBus, 0, 0}, {kStart, 8, 0}, {kResumeBus, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"started just before its bus is paused",
         {{kStart, 0, 0}, {kPauseBus, 8, 0}, {kResumeBus, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"started where its bus is paused and resumed in that frame",
         {{kPauseBus, 0, 0}, {kStart, 0, 0}, {kResumeBus, 1, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"started again on its way into a pause",
         {{kStart, 8, 1}, {kPause, 1, 1}, {kStart, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"resumed and started again in one frame",
         {{kStart, 8, 1}, {kPause, 8, 1}, {kResume, 0, 0}, {kStart, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"resumed in the frame in which its bus is paused",
         {{kStart, 8, 1}, {kPause, 8, 1}, {kResume, 0, 0}, {kPauseBus, 8, 0}, {kResumeBus, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"paused and cut in one frame, and started later",
         {{kStart, 8, 1}, {kPause, 0, 0}, {kCut, 8, 1}, {kStart, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"stopped during its pause",
         {{kStart, 8, 1}, {kPause, 8, 1}, {kStop, 1, 0}, {kResume, 8, 0}},
         ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"stopped on its way into a pause",
         {{kStart, 8, 1}, {kPause, 0, 0}, {kStop, 8, 1}, {kResume, 8, 0}},
         ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"stopped while its bus is paused",
         {{kStart, 8, 1}, {kPauseBus, 8, 1}, {kStop, 1, 0}, {kResumeBus, 8, 0}},
         ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"paused while its bus is paused",
         {{kStart, 8, 1}, {kPauseBus, 8, 1}, {kPause, 8, 0}, {kResumeBus, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"paused in the frame in which its bus is unmuted",
         {{kStart, 8, 1}, {kMuteBus, 8, 1}, {kUnmuteBus, 0, 0}, {kPause, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"on a bus that is unmuted and paused in one frame",
         {{kStart, 8, 1}, {kMuteBus, 8, 1}, {kUnmuteBus, 0, 0}, {kPauseBus, 8, 0}, {kResumeBus, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"on a bus that is paused and unmuted in one frame",
         {{kStart, 8, 1}, {kMuteBus, 8, 1}, {kPauseBus, 0, 0}, {kUnmuteBus, 8, 0}, {kResumeBus, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"paused in the frame in which its pitch leaves 0",
         {{kStart, 8, 1}, {pitch(0), 8, 1}, {pitch(1), 0, 0}, {kPause, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"at pitch 0, which it leaves in the frame in which its bus is paused",
         {{kStart, 8, 1}, {pitch(0), 8, 1}, {pitch(1), 0, 0}, {kPauseBus, 8, 0}, {kResumeBus, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"stopped at pitch 0",
         {{kStart, 8, 1}, {pitch(0), 8, 1}, {kStop, 1, 0}, {pitch(1), 8, 0}},
         ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"stopped in slow motion",
         {{kStart, 8, 1}, {pitch(0.05f), 8, 1}, {kStop, 1, 1}, {kWait, 8, 0}},
         ZIRK_QUORIN_PLAYBACK_STOPPED},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.what);
        Stage stage;
        for (size_t i = 0; i < c.steps.size(); ++i)
        {
            EXPECT_EQ(c.steps[i].act(stage), ZIRK_OK);
            EXPECT_NEAR(peak(stage.runtime.renderBlocks(c.steps[i].blocks).left()) / (0.5f * std::sqrt(0.5f)),
                        c.steps[i].loudest, c.steps[i].loudest > 0 ? 1.0f / 64 : 1e-4f) // a fade may begin at once
                << "in step " << i + 1;
        }
        EXPECT_EQ(stateOf(stage.tone), c.state);
    }
}

// Neither the start nor the end of a pause may click, also where a reverb or a return continues meanwhile.
TEST(Pause, BeginsAndEndsWithoutAClick)
{
    enum Where
    {
        Nowhere,
        OnEvent,
        OnBus,
        BehindFader,
        InEngine
    };
    const struct
    {
        const char *what;
        bool isSend;
        Where where;
    } places[] = {
        {"plain", false, Nowhere},
        {"a reverb on the event", false, OnEvent},
        {"a reverb on its bus", false, OnBus},
        {"a reverb behind the bus's fader", false, BehindFader},
        {"the engine's own reverb", false, InEngine},
        {"a send on the event", true, OnEvent},
        {"a send on its bus", true, OnBus},
        {"a send behind the bus's fader", true, BehindFader},
    };
    for (const auto &[what, isSend, where] : places)
        for (const char *paused : {"event", "bus:/Group", "bus:/"})
        {
            SCOPED_TRACE(std::string(what) + ", a pause of " + paused);
            EventBank bank;
            const auto at = [&](Where place) -> std::vector<uint32_t>
            {
                if (place != where)
                    return {};
                return {isSend ? bank.send(bank.returnBus("bus:/Return", {}), 0)
                               : bank.effect(kReverb, {bytes(0u, 1500.0f)}, {.dryLevel = 0})};
            };
            bank.inputBus(10, bank.groupBus("bus:/Group", {.effects = at(OnBus), .postEffects = at(BehindFader)}));
            EventItem event{.number = 100, .effects = at(OnEvent), .inputBus = 10};
            const uint32_t tone = bank.waveform(constant(0.5f, 4800));
            event.triggered = {{bank.instrument(tone, event, {.loopCount = -1}), 0, 48000}};
            event.sustainPoints = {24000};
            bank.add(event);
            EventRuntime runtime;
            if (where == InEngine)
            {
                const ZIRK_REVERB_PROPERTIES hall = {1500, 7, 11, 5000, 83, 100, 100, 250, 0, 5650, 80, -2};
                ZIRK::System *engine = nullptr;
                EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
                EXPECT_EQ(engine->setReverbProperties(0, &hall), ZIRK_OK);
            }
            runtime.load(bank);
            Instance *const instance = runtime.create(100);
            ZIRK::Quorin::Bus *bus = nullptr;
            EXPECT_EQ(instance->start(), ZIRK_OK);
            EXPECT_EQ(runtime->getBus(paused, &bus), paused[0] == 'b' ? ZIRK_OK : ZIRK_ERR_NOT_FOUND);
            float last = runtime.renderBlocks(300).left().back();
            EXPECT_GT(std::fabs(last), 0.3f);
            for (const bool isPaused : {true, false, true, false})
            {
                EXPECT_EQ(bus ? bus->setPaused(isPaused) : instance->setPaused(isPaused), ZIRK_OK);
                float step = 0;
                for (const float sample : runtime.renderBlocks(isPaused ? 300 : 2).left())
                    step = std::max(step, std::fabs(sample - std::exchange(last, sample)));
                // The steepest step of a fade from 1, over 64 samples.
                EXPECT_LT(step, 1.6f / 64) << (isPaused ? "paused" : "resumed");
            }
        }
}

TEST(Pause, EndsSoftlyWhenABusAndTheMasterBusWerePaused)
{
    Stage stage;
    ZIRK::Quorin::Bus *all = nullptr;
    EXPECT_EQ(stage.runtime->getBus("bus:/", &all), ZIRK_OK);
    EXPECT_EQ(stage.tone->start(), ZIRK_OK);
    stage.runtime.renderBlocks(4);
    for (ZIRK::Quorin::Bus *bus : {stage.bus, all})
    {
        EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
        stage.runtime.renderBlocks(4);
    }
    for (ZIRK::Quorin::Bus *bus : {stage.bus, all})
        EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
    const Samples heard = stage.runtime.renderBlocks(2).left();
    EXPECT_GT(heard.back(), 0.3f);
    float last = 0;
    for (const float sample : heard)
        EXPECT_NEAR(sample, std::exchange(last, sample), 0.02f);
}

// Each sample tells its position in the sound, which is bound to the timeline. While the event or its bus is paused,
// nothing is mixed: a seek takes effect at once, and the old position must not be heard again.
TEST(Pause, PlaybackResumesAtAPositionSoughtMeanwhile)
{
    const struct
    {
        const char *what;
        std::vector<Step> steps;
        uint32_t schedulingMode = 0;
        float place = 24200;
    } cases[] = {
        {"event", {{kPause, 4, 0}, {kSeek, 4, 0}, {kResume, 0, 0}}},
        {"bus", {{kPauseBus, 4, 0}, {kSeek, 4, 0}, {kResumeBus, 0, 0}}},
        {"event, sought in the frame of the pause", {{kPause, 0, 0}, {kSeek, 4, 0}, {kResume, 0, 0}}},
        {"event, sought before it", {{kSeek, 0, 0}, {kPause, 4, 0}, {kResume, 0, 0}}},
        {"a stream, which takes its time", {{kPause, 4, 0}, {kSeek, 4, 0}, {kResume, 0, 0}}, 2, 0},
        {"a stream, sought before it", {{kSeek, 0, 0}, {kPause, 4, 0}, {kResume, 0, 0}}, 2, 0},
        {"bus, sought in the frame of the pause", {{kPauseBus, 0, 0}, {kSeek, 4, 0}, {kResumeBus, 0, 0}}},
        {"bus, sought in the frame of the resume", {{kPauseBus, 4, 0}, {kResumeBus, 0, 0}, {kSeek, 0, 0}}},
    };
    for (const auto &[what, steps, schedulingMode, place] : cases)
    {
        SCOPED_TRACE(what);
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Group"));
        EventItem event{.number = 200, .inputBus = 10, .schedulingMode = schedulingMode};
        event.timeLocked = {{bank.instrument(bank.waveform(mono(count(96000))), event), 0, 96000}};
        bank.add(event);
        Stage stage(bank, event.number);
        ASSERT_EQ(stage.tone->start(), ZIRK_OK);
        stage.runtime.renderBlocks(20);
        for (const Step &step : steps)
        {
            ASSERT_EQ(step.act(stage), ZIRK_OK);
            if (step.blocks > 0)
                stage.runtime.renderBlocks(step.blocks);
        }
        const Samples heard = stage.runtime.renderBlocks(1).left();
        // After the fade-in. 16-bit samples tell every eighth frame.
        EXPECT_NEAR(heard.at(200) * std::sqrt(2.0f) * 262144, place, 8);
    }
}

// An echo on the outer bus would repeat any edge in its input. After the pause the sound must continue from its last
// level, or fade out.
TEST(Pause, LeavesNoEdgeForAnEchoToRepeat)
{
    enum Where
    {
        OnBus,
        BehindFader,
        OnReturn
    };
    const struct
    {
        const char *what;
        std::function<ZIRK_RESULT(Instance &, ZIRK::Quorin::Bus &)> meanwhile;
    } cases[] = {
        {"nothing", [](auto &, auto &) { return ZIRK_OK; }},
        {"a pause of the event", [](auto &event, auto &) { return event.setPaused(true); }},
        {"a pause of its bus", [](auto &, auto &bus) { return bus.setPaused(true); }},
        {"the event's volume", [](auto &event, auto &) { return event.setVolume(0); }},
        {"its bus's volume", [](auto &, auto &bus) { return bus.setVolume(0); }},
        {"a mute", [](auto &, auto &bus) { return bus.setMute(true); }},
        {"a stop", [](auto &event, auto &) { return event.stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); }},
        {"a stop of all", [](auto &, auto &bus) { return bus.stopAllEvents(ZIRK_QUORIN_STOP_IMMEDIATE); }},
    };
    constexpr int kRate = 48000, kRise = 4800;
    Samples swell(2 * kRate, 0.5f); // without an edge of its own
    for (int i = 0; i < kRise; ++i)
        swell[i] = swell[swell.size() - 1 - i] = 0.5f * float(i) / kRise;
    for (const unsigned int block : {64, 512})
        for (const Where where : {OnBus, BehindFader, OnReturn})
            for (const auto &[what, meanwhile] : cases)
            {
                SCOPED_TRACE(std::string(what) + ", echo " + std::to_string(where) + ", block " +
                             std::to_string(block));
                EventBank bank;
                const std::vector<uint32_t> echo = {
                    bank.effect(kEcho, {bytes(0u, 100.0f), bytes(0u, 0.0f)}, {.dryLevel = 0})};
                const auto at = [&](Where place) { return place == where ? echo : std::vector<uint32_t>{}; };
                std::vector<uint32_t> sends;
                if (where == OnReturn)
                    sends = {bank.send(bank.returnBus("bus:/Return", {.effects = echo}), 0)};
                const uint32_t outer =
                    bank.groupBus("bus:/Outer", {.effects = at(OnBus), .postEffects = at(BehindFader)});
                bank.inputBus(10, bank.groupBus("bus:/Inner", {.output = outer, .effects = sends}));
                const uint32_t endless = addEndless(bank, swell);
                EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                     {.blockLength = block});
                runtime.load(bank);
                Instance *const instance = runtime.create(endless);
                ZIRK::Quorin::Bus *all = nullptr, *inner = nullptr;
                EXPECT_EQ(instance->start(), ZIRK_OK);
                EXPECT_EQ(runtime->getBus("bus:/", &all), ZIRK_OK);
                EXPECT_EQ(runtime->getBus("bus:/Inner", &inner), ZIRK_OK);
                EXPECT_GT(runtime.renderBlocks(kRate / 2 / int(block)).left().back(), 0.3f);
                EXPECT_EQ(all->setPaused(true), ZIRK_OK);
                runtime.renderBlocks(4);
                EXPECT_EQ(meanwhile(*instance, *inner), ZIRK_OK);
                runtime.renderBlocks(4);
                EXPECT_EQ(all->setPaused(false), ZIRK_OK);
                float last = 0, step = 0;
                for (const float sample : runtime.renderBlocks(kRate / 4 / int(block)).left())
                    step = std::max(step, std::fabs(sample - std::exchange(last, sample)));
                EXPECT_LT(step, 0.03f);
            }
}

// What was sent to the return just before the pause is heard after it. By then the sender may be paused, muted or
// stopped, and must not be heard any more.
TEST(Pause, AReturnStaysSilentIfItsSenderHasEndedMeanwhile)
{
    const struct
    {
        const char *what;
        std::function<ZIRK_RESULT(Instance &, ZIRK::Quorin::Bus &)> meanwhile;
        float after;
    } cases[] = {
        {"nothing", [](auto &, auto &) { return ZIRK_OK; }, 1},
        {"a pause of the event", [](auto &event, auto &) { return event.setPaused(true); }, 0},
        {"a mute", [](auto &, auto &bus) { return bus.setMute(true); }, 0},
        {"a stop", [](auto &event, auto &) { return event.stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); }, 0},
    };
    for (const unsigned int block : {64, 512})
        for (const char *outer : {"bus:/", "bus:/Outer"})
            for (const auto &[what, meanwhile, after] : cases)
            {
                SCOPED_TRACE(std::string(what) + " on " + outer + ", block " + std::to_string(block));
                EventBank bank;
                const uint32_t all = bank.groupBus("bus:/Outer");
                const uint32_t send = bank.send(bank.returnBus("bus:/Return", {}), 0);
                bank.inputBus(10, bank.groupBus("bus:/Group", {.output = all, .postEffects = {send}}));
                const uint32_t endless = addEndless(bank, constant(0.5f, 4800));
                EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                     {.blockLength = block});
                runtime.load(bank);
                Instance *const instance = runtime.create(endless);
                ZIRK::Quorin::Bus *paused = nullptr, *bus = nullptr;
                EXPECT_EQ(instance->start(), ZIRK_OK);
                EXPECT_EQ(runtime->getBus(outer, &paused), ZIRK_OK);
                EXPECT_EQ(runtime->getBus("bus:/Group", &bus), ZIRK_OK);
                const float before = runtime.renderBlocks(8).left().back();
                EXPECT_EQ(paused->setPaused(true), ZIRK_OK);
                runtime.renderBlocks(4);
                EXPECT_EQ(meanwhile(*instance, *bus), ZIRK_OK);
                runtime.renderBlocks(4);
                EXPECT_EQ(paused->setPaused(false), ZIRK_OK);
                EXPECT_NEAR(peak(runtime.renderBlocks(8).left()), after * before, 1e-4f);
            }
}

// The event keeps sending while the return is paused, so that the return resumes in the middle of a sound.
TEST(Pause, EndsSoftlyOnAReturn)
{
    for (const bool isHeardBefore : {false, true})
    {
        EventBank bank;
        const uint32_t hall = bank.returnBus("bus:/Return", {});
        EventItem event{.number = 100, .effects = {bank.send(hall, 0)}};
        event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1}), 0, 48000}};
        event.sustainPoints = {24000};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        Instance *const instance = runtime.create(100);
        ZIRK::Quorin::Bus *bus = nullptr;
        EXPECT_EQ(isHeardBefore ? instance->start() : ZIRK_OK, ZIRK_OK);
        runtime.renderBlocks(8);
        EXPECT_EQ(runtime->getBus("bus:/Return", &bus), ZIRK_OK);
        EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
        runtime.renderBlocks(4);
        EXPECT_EQ(isHeardBefore ? ZIRK_OK : instance->start(), ZIRK_OK);
        float last = runtime.renderBlocks(8).left().back();
        const float alone = last;
        EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
        for (const float sample : runtime.renderBlocks(4).left())
            EXPECT_NEAR(sample, std::exchange(last, sample), 0.02f);
        EXPECT_NEAR(last, 2 * alone, 0.01f);
    }
}
