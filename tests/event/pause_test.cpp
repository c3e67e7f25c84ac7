// The host starts, stops and pauses events in any order, in one frame or over several frames, in slow motion and at
// pitch 0. A paused event is silent. An event that was stopped during its pause stays silent afterwards. An event that
// was started during its pause begins when it is resumed.
#include "support/event_runtime.h"

#include <functional>
#include <gtest/gtest.h>
#include <numeric>

namespace
{
using Instance = ZIRK::Quorin::EventInstance;

constexpr uint32_t kEcho = 6, kReverb = 19; // effect types, as banks number them

// Adds an event that loops a sound for ever on input bus 10. Returns the number of the event.
uint32_t addEndlessEvent(EventBank &bank, const Samples &sound)
{
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{bank.instrument(bank.waveform(sound), event, {.loopCount = -1}), 0, 48000}};
    event.sustainPoints = {24000};
    bank.add(event);
    return event.number;
}

// A runtime with a bus and an instance of an event on this bus. By default, the event plays an endless tone.
struct EventOnBus
{
    EventRuntime runtime;
    Instance *instance = nullptr;
    ZIRK::Quorin::Bus *bus = nullptr;

    EventOnBus()
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Group"));
        load(bank, addEndlessEvent(bank, constant(0.5f, 4800)));
    }
    EventOnBus(const EventBank &bank, uint32_t event) { load(bank, event); }
    void load(const EventBank &bank, uint32_t event)
    {
        runtime.load(bank);
        EXPECT_EQ(runtime->getBus("bus:/Group", &bus), ZIRK_OK);
        instance = runtime.create(event);
        runtime.renderBlocks(2);
    }
};

// A call of the host, and how loud the event must be afterwards.
struct Step
{
    std::function<ZIRK_RESULT(EventOnBus &)> call;
    int blocks;         // how many blocks are rendered after the call
    float expectedPeak; // in these blocks; 1 is the level of the tone
};

const auto kStart = [](EventOnBus &s) { return s.instance->start(); };
const auto kStop = [](EventOnBus &s) { return s.instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); };
const auto kStopImmediately = [](EventOnBus &s) { return s.instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE); };
const auto kPause = [](EventOnBus &s) { return s.instance->setPaused(true); };
const auto kResume = [](EventOnBus &s) { return s.instance->setPaused(false); };
const auto kPauseBus = [](EventOnBus &s) { return s.bus->setPaused(true); };
const auto kResumeBus = [](EventOnBus &s) { return s.bus->setPaused(false); };
const auto kMuteBus = [](EventOnBus &s) { return s.bus->setMute(true); };
const auto kUnmuteBus = [](EventOnBus &s) { return s.bus->setMute(false); };
const auto kSeekTo500Ms = [](EventOnBus &s) { return s.instance->setTimelinePosition(500); };
const auto kWait = [](EventOnBus &) { return ZIRK_OK; };
auto setPitch(float value)
{
    return [=](EventOnBus &s) { return s.instance->setPitch(value); };
}
} // namespace

// The mean of eight samples, one period of the tone, must stay near 0. If the pause faded out by repeating the last
// sample, the mean would be up to 0.5, which is heard as a low thump.
TEST(Pause, PausingAHighToneAddsNoLowThump)
{
    for (const auto &pause : std::vector<std::function<ZIRK_RESULT(EventOnBus &)>>{kPause, kPauseBus})
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Group"));
        // The loop does not last whole periods, so that the pause may begin at any phase of the tone.
        EventOnBus event(bank, addEndlessEvent(bank, sine(6000, 48000, 4803, 0.5f)));
        EXPECT_EQ(event.instance->start(), ZIRK_OK);
        event.runtime.renderBlocks(8);
        EXPECT_EQ(pause(event), ZIRK_OK);
        const Samples heard = event.runtime.renderBlocks(4).left();
        for (size_t i = 8; i <= heard.size(); ++i)
            ASSERT_NEAR(std::accumulate(heard.data() + i - 8, heard.data() + i, 0.0f) / 8, 0, 0.1f) << i;
    }
}

TEST(Pause, AnEventStartedDuringAPauseBeginsWhenResumedAndAStoppedEventStaysSilent)
{
    const struct
    {
        const char *what;
        std::vector<Step> steps;
        ZIRK_QUORIN_PLAYBACK_STATE finalState; // expected after the last step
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
        {"started in the frame in which its bus is paused and resumed",
         {{kPauseBus, 0, 0}, {kStart, 0, 0}, {kResumeBus, 1, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"started again while it fades out into a pause",
         {{kStart, 8, 1}, {kPause, 1, 1}, {kStart, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"resumed and started again in one frame",
         {{kStart, 8, 1}, {kPause, 8, 1}, {kResume, 0, 0}, {kStart, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"resumed in the frame in which its bus is paused",
         {{kStart, 8, 1}, {kPause, 8, 1}, {kResume, 0, 0}, {kPauseBus, 8, 0}, {kResumeBus, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"paused and stopped immediately in one frame, and started later",
         {{kStart, 8, 1}, {kPause, 0, 0}, {kStopImmediately, 8, 1}, {kStart, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"stopped during its pause",
         {{kStart, 8, 1}, {kPause, 8, 1}, {kStop, 1, 0}, {kResume, 8, 0}},
         ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"stopped in the frame in which it is paused",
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
         {{kStart, 8, 1}, {setPitch(0), 8, 1}, {setPitch(1), 0, 0}, {kPause, 8, 0}, {kResume, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"on a bus that is paused in the frame in which the event's pitch leaves 0",
         {{kStart, 8, 1}, {setPitch(0), 8, 1}, {setPitch(1), 0, 0}, {kPauseBus, 8, 0}, {kResumeBus, 8, 1}},
         ZIRK_QUORIN_PLAYBACK_PLAYING},
        {"stopped at pitch 0",
         {{kStart, 8, 1}, {setPitch(0), 8, 1}, {kStop, 1, 0}, {setPitch(1), 8, 0}},
         ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"stopped in slow motion",
         {{kStart, 8, 1}, {setPitch(0.05f), 8, 1}, {kStop, 1, 1}, {kWait, 8, 0}},
         ZIRK_QUORIN_PLAYBACK_STOPPED},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.what);
        EventOnBus event;
        for (size_t i = 0; i < c.steps.size(); ++i)
        {
            EXPECT_EQ(c.steps[i].call(event), ZIRK_OK);
            // The tone has the level 0.5, and the gain sqrt(1/2) in each speaker. If a block begins with a fade, its
            // peak may be a little lower than the tone.
            EXPECT_NEAR(peak(event.runtime.renderBlocks(c.steps[i].blocks).left()) / (0.5f * std::sqrt(0.5f)),
                        c.steps[i].expectedPeak, c.steps[i].expectedPeak > 0 ? 1.0f / 64 : 1e-4f)
                << "in step " << i + 1;
        }
        EXPECT_EQ(stateOf(event.instance), c.finalState);
    }
}

// Neither the start nor the end of a pause may click, even where a reverb or a return bus continues to sound during the
// pause.
TEST(Pause, BeginsAndEndsWithoutAClick)
{
    // Where the reverb or the send is.
    enum EffectPlace
    {
        Nowhere,
        OnEvent,
        OnBus,
        OnBusAfterFader,
        InEngine
    };
    const struct
    {
        const char *what;
        bool isSend;
        EffectPlace effectPlace;
    } cases[] = {
        {"plain", false, Nowhere},
        {"a reverb on the event", false, OnEvent},
        {"a reverb on its bus", false, OnBus},
        {"a reverb after the bus's fader", false, OnBusAfterFader},
        {"the engine's own reverb", false, InEngine},
        {"a send on the event", true, OnEvent},
        {"a send on its bus", true, OnBus},
        {"a send after the bus's fader", true, OnBusAfterFader},
    };
    for (const auto &[what, isSend, effectPlace] : cases)
        for (const char *pausedPath : {"event", "bus:/Group", "bus:/"})
        {
            SCOPED_TRACE(std::string(what) + ", a pause of " + pausedPath);
            EventBank bank;
            const auto effectsAt = [&, isSend = isSend,
                                    effectPlace = effectPlace](EffectPlace place) -> std::vector<uint32_t>
            {
                if (place != effectPlace)
                    return {};
                return {isSend ? bank.send(bank.returnBus("bus:/Return", {}), 0)
                               : bank.effect(kReverb, {bytes(0u, 1500.0f)}, {.dryLevel = 0})};
            };
            bank.inputBus(10, bank.groupBus("bus:/Group",
                                            {.effects = effectsAt(OnBus), .postEffects = effectsAt(OnBusAfterFader)}));
            EventItem event{.number = 100, .effects = effectsAt(OnEvent), .inputBus = 10};
            const uint32_t tone = bank.waveform(constant(0.5f, 4800));
            event.triggered = {{bank.instrument(tone, event, {.loopCount = -1}), 0, 48000}};
            event.sustainPoints = {24000};
            bank.add(event);
            EventRuntime runtime;
            if (effectPlace == InEngine)
            {
                const ZIRK_REVERB_PROPERTIES reverb = {1500, 7, 11, 5000, 83, 100, 100, 250, 0, 5650, 80, -2};
                ZIRK::System *engine = nullptr;
                EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
                EXPECT_EQ(engine->setReverbProperties(0, &reverb), ZIRK_OK);
            }
            runtime.load(bank);
            Instance *const instance = runtime.create(100);
            ZIRK::Quorin::Bus *bus = nullptr;
            EXPECT_EQ(instance->start(), ZIRK_OK);
            // If `pausedPath` is "event", the test pauses the event itself. No bus has this path, so `bus` stays null.
            EXPECT_EQ(runtime->getBus(pausedPath, &bus), pausedPath[0] == 'b' ? ZIRK_OK : ZIRK_ERR_NOT_FOUND);
            float lastSample = runtime.renderBlocks(300).left().back();
            EXPECT_GT(std::fabs(lastSample), 0.3f);
            for (const bool isPaused : {true, false, true, false})
            {
                EXPECT_EQ(bus ? bus->setPaused(isPaused) : instance->setPaused(isPaused), ZIRK_OK);
                float largestStep = 0;
                for (const float sample : runtime.renderBlocks(isPaused ? 300 : 2).left())
                    largestStep = std::max(largestStep, std::fabs(sample - std::exchange(lastSample, sample)));
                // A fade is an S-curve over 64 samples. Its steepest step is 1.5 / 64 of the level, which is at most 1.
                EXPECT_LT(largestStep, 1.6f / 64) << (isPaused ? "paused" : "resumed");
            }
        }
}

TEST(Pause, EndsWithoutAClickWhenABusAndTheMasterBusWerePaused)
{
    EventOnBus event;
    ZIRK::Quorin::Bus *master = nullptr;
    EXPECT_EQ(event.runtime->getBus("bus:/", &master), ZIRK_OK);
    EXPECT_EQ(event.instance->start(), ZIRK_OK);
    event.runtime.renderBlocks(4);
    for (ZIRK::Quorin::Bus *bus : {event.bus, master})
    {
        EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
        event.runtime.renderBlocks(4);
    }
    for (ZIRK::Quorin::Bus *bus : {event.bus, master})
        EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
    const Samples heard = event.runtime.renderBlocks(2).left();
    EXPECT_GT(heard.back(), 0.3f);
    float lastSample = 0;
    for (const float sample : heard)
        EXPECT_NEAR(sample, std::exchange(lastSample, sample), 0.02f);
}

// While the event or its bus is paused, the event is not mixed. So a seek takes effect immediately, and nothing from
// the old position may be heard after the pause.
TEST(Pause, ASeekDuringAPauseSetsWherePlaybackResumes)
{
    const struct
    {
        const char *what;
        std::vector<Step> steps;
        uint32_t schedulingMode = 0; // 2: sounds start later, so that streams can load
        // The position in the sound that must be heard, in frames. The seek goes to 500 ms = 24000 frames, and the test
        // reads frame 200 after the pause.
        float expectedPosition = 24200;
    } cases[] = {
        {"event paused", {{kPause, 4, 0}, {kSeekTo500Ms, 4, 0}, {kResume, 0, 0}}},
        {"bus paused", {{kPauseBus, 4, 0}, {kSeekTo500Ms, 4, 0}, {kResumeBus, 0, 0}}},
        {"event paused, seek in the frame of the pause", {{kPause, 0, 0}, {kSeekTo500Ms, 4, 0}, {kResume, 0, 0}}},
        {"event paused, seek before the pause in the same frame",
         {{kSeekTo500Ms, 0, 0}, {kPause, 4, 0}, {kResume, 0, 0}}},
        {"event paused, and its sounds start later so that streams can load: silent at first",
         {{kPause, 4, 0}, {kSeekTo500Ms, 4, 0}, {kResume, 0, 0}},
         2,
         0},
        {"event paused, and its sounds start later so that streams can load, seek before the pause",
         {{kSeekTo500Ms, 0, 0}, {kPause, 4, 0}, {kResume, 0, 0}},
         2,
         0},
        {"bus paused, seek in the frame of the pause", {{kPauseBus, 0, 0}, {kSeekTo500Ms, 4, 0}, {kResumeBus, 0, 0}}},
        {"bus paused, seek in the frame in which it is resumed",
         {{kPauseBus, 4, 0}, {kResumeBus, 0, 0}, {kSeekTo500Ms, 0, 0}}},
    };
    for (const auto &[what, steps, schedulingMode, expectedPosition] : cases)
    {
        SCOPED_TRACE(what);
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Group"));
        EventItem event{.number = 200, .inputBus = 10, .schedulingMode = schedulingMode};
        event.timeLocked = {{bank.instrument(bank.waveform(mono(count(96000))), event), 0, 96000}};
        bank.add(event);
        EventOnBus eventOnBus(bank, event.number);
        ASSERT_EQ(eventOnBus.instance->start(), ZIRK_OK);
        eventOnBus.runtime.renderBlocks(20);
        for (const Step &step : steps)
        {
            ASSERT_EQ(step.call(eventOnBus), ZIRK_OK);
            if (step.blocks > 0)
                eventOnBus.runtime.renderBlocks(step.blocks);
        }
        const Samples heard = eventOnBus.runtime.renderBlocks(1).left();
        // The fade-in is over by frame 200. The bank stores 16-bit samples, so eight neighbouring frames have the same
        // value.
        EXPECT_NEAR(heard.at(200) * std::sqrt(2.0f) * 262144, expectedPosition, 8);
    }
}

// An echo on the outer bus would repeat any sudden step in its input. After the pause, the sound must continue from its
// last level or fade out.
TEST(Pause, AddsNoClickToTheInputOfAnEcho)
{
    // Where the echo is.
    enum EchoPlace
    {
        OnBus,
        OnBusAfterFader,
        OnReturn
    };
    const struct
    {
        const char *what;
        std::function<ZIRK_RESULT(Instance &, ZIRK::Quorin::Bus &)> changeDuringPause;
    } cases[] = {
        {"nothing", [](auto &, auto &) { return ZIRK_OK; }},
        {"a pause of the event", [](auto &event, auto &) { return event.setPaused(true); }},
        {"a pause of its bus", [](auto &, auto &bus) { return bus.setPaused(true); }},
        {"the event's volume", [](auto &event, auto &) { return event.setVolume(0); }},
        {"its bus's volume", [](auto &, auto &bus) { return bus.setVolume(0); }},
        {"a mute", [](auto &, auto &bus) { return bus.setMute(true); }},
        {"a stop", [](auto &event, auto &) { return event.stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); }},
        {"a stop of all events", [](auto &, auto &bus) { return bus.stopAllEvents(ZIRK_QUORIN_STOP_IMMEDIATE); }},
    };
    constexpr int kRate = 48000, kRiseFrames = 4800;
    Samples swell(2 * kRate, 0.5f); // rises and falls slowly, so that the sound itself has no sudden step
    for (int i = 0; i < kRiseFrames; ++i)
        swell[i] = swell[swell.size() - 1 - i] = 0.5f * float(i) / kRiseFrames;
    for (const unsigned int blockLength : {64, 512})
        for (const EchoPlace echoPlace : {OnBus, OnBusAfterFader, OnReturn})
            for (const auto &[what, changeDuringPause] : cases)
            {
                SCOPED_TRACE(std::string(what) + ", echo " + std::to_string(echoPlace) + ", block " +
                             std::to_string(blockLength));
                EventBank bank;
                const std::vector<uint32_t> echo = {
                    bank.effect(kEcho, {bytes(0u, 100.0f), bytes(0u, 0.0f)}, {.dryLevel = 0})};
                const auto effectsAt = [&](EchoPlace place)
                { return place == echoPlace ? echo : std::vector<uint32_t>{}; };
                std::vector<uint32_t> sends;
                if (echoPlace == OnReturn)
                    sends = {bank.send(bank.returnBus("bus:/Return", {.effects = echo}), 0)};
                const uint32_t outerBus = bank.groupBus(
                    "bus:/Outer", {.effects = effectsAt(OnBus), .postEffects = effectsAt(OnBusAfterFader)});
                bank.inputBus(10, bank.groupBus("bus:/Inner", {.output = outerBus, .effects = sends}));
                const uint32_t eventNumber = addEndlessEvent(bank, swell);
                EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                     {.blockLength = blockLength});
                runtime.load(bank);
                Instance *const instance = runtime.create(eventNumber);
                ZIRK::Quorin::Bus *masterBus = nullptr, *innerBus = nullptr;
                EXPECT_EQ(instance->start(), ZIRK_OK);
                EXPECT_EQ(runtime->getBus("bus:/", &masterBus), ZIRK_OK);
                EXPECT_EQ(runtime->getBus("bus:/Inner", &innerBus), ZIRK_OK);
                EXPECT_GT(runtime.renderBlocks(kRate / 2 / int(blockLength)).left().back(), 0.3f);
                EXPECT_EQ(masterBus->setPaused(true), ZIRK_OK);
                runtime.renderBlocks(4);
                EXPECT_EQ(changeDuringPause(*instance, *innerBus), ZIRK_OK);
                runtime.renderBlocks(4);
                EXPECT_EQ(masterBus->setPaused(false), ZIRK_OK);
                float lastSample = 0, largestStep = 0;
                for (const float sample : runtime.renderBlocks(kRate / 4 / int(blockLength)).left())
                    largestStep = std::max(largestStep, std::fabs(sample - std::exchange(lastSample, sample)));
                EXPECT_LT(largestStep, 0.03f);
            }
}

// A return bus stores the last block that it received before the pause, and plays this block after the pause. But if
// the sending event or bus was paused, muted or stopped in the meantime, the block must not be heard.
TEST(Pause, AReturnBusStaysSilentIfItsSenderWasSilencedDuringThePause)
{
    const struct
    {
        const char *what;
        std::function<ZIRK_RESULT(Instance &, ZIRK::Quorin::Bus &)> changeDuringPause;
        float levelAfter; // relative to the level before the pause
    } cases[] = {
        {"nothing", [](auto &, auto &) { return ZIRK_OK; }, 1},
        {"a pause of the event", [](auto &event, auto &) { return event.setPaused(true); }, 0},
        {"a mute", [](auto &, auto &sendingBus) { return sendingBus.setMute(true); }, 0},
        {"a stop", [](auto &event, auto &) { return event.stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); }, 0},
    };
    for (const unsigned int blockLength : {64, 512})
        for (const char *pausedPath : {"bus:/", "bus:/Outer"})
            for (const auto &[what, changeDuringPause, levelAfter] : cases)
            {
                SCOPED_TRACE(std::string(what) + " on " + pausedPath + ", block " + std::to_string(blockLength));
                EventBank bank;
                const uint32_t outerBus = bank.groupBus("bus:/Outer");
                const uint32_t send = bank.send(bank.returnBus("bus:/Return", {}), 0);
                bank.inputBus(10, bank.groupBus("bus:/Group", {.output = outerBus, .postEffects = {send}}));
                const uint32_t eventNumber = addEndlessEvent(bank, constant(0.5f, 4800));
                EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                     {.blockLength = blockLength});
                runtime.load(bank);
                Instance *const instance = runtime.create(eventNumber);
                ZIRK::Quorin::Bus *pausedBus = nullptr, *sendingBus = nullptr;
                EXPECT_EQ(instance->start(), ZIRK_OK);
                EXPECT_EQ(runtime->getBus(pausedPath, &pausedBus), ZIRK_OK);
                EXPECT_EQ(runtime->getBus("bus:/Group", &sendingBus), ZIRK_OK);
                const float levelBefore = runtime.renderBlocks(8).left().back();
                EXPECT_EQ(pausedBus->setPaused(true), ZIRK_OK);
                runtime.renderBlocks(4);
                EXPECT_EQ(changeDuringPause(*instance, *sendingBus), ZIRK_OK);
                runtime.renderBlocks(4);
                EXPECT_EQ(pausedBus->setPaused(false), ZIRK_OK);
                EXPECT_NEAR(peak(runtime.renderBlocks(8).left()), levelAfter * levelBefore, 1e-4f);
            }
}

// The event continues to send while the return bus is paused, so the return bus resumes in the middle of a sound.
TEST(Pause, EndsWithoutAClickOnAReturnBus)
{
    for (const bool startsBeforePause : {false, true})
    {
        EventBank bank;
        const uint32_t returnNumber = bank.returnBus("bus:/Return", {});
        EventItem event{.number = 100, .effects = {bank.send(returnNumber, 0)}};
        event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1}), 0, 48000}};
        event.sustainPoints = {24000};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        Instance *const instance = runtime.create(100);
        ZIRK::Quorin::Bus *returnBus = nullptr;
        EXPECT_EQ(startsBeforePause ? instance->start() : ZIRK_OK, ZIRK_OK);
        runtime.renderBlocks(8);
        EXPECT_EQ(runtime->getBus("bus:/Return", &returnBus), ZIRK_OK);
        EXPECT_EQ(returnBus->setPaused(true), ZIRK_OK);
        runtime.renderBlocks(4);
        EXPECT_EQ(startsBeforePause ? ZIRK_OK : instance->start(), ZIRK_OK);
        float lastSample = runtime.renderBlocks(8).left().back();
        const float levelWithoutReturn = lastSample;
        EXPECT_EQ(returnBus->setPaused(false), ZIRK_OK);
        for (const float sample : runtime.renderBlocks(4).left())
            EXPECT_NEAR(sample, std::exchange(lastSample, sample), 0.02f);
        EXPECT_NEAR(lastSample, 2 * levelWithoutReturn, 0.01f);
    }
}
