// How events start, and how other calls in the same game frame affect the start.
#include "event/hang.h"
#include "support/event_runtime.h"

#include <gtest/gtest.h>

namespace Quorin = ZIRK::Quorin;

namespace
{
int gStoppedCallbacks, gRefusedCallbacks; // how many callbacks of these types the host got

ZIRK_RESULT countStoppedAndRefused(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
{
    gStoppedCallbacks += type == ZIRK_QUORIN_EVENT_CALLBACK_STOPPED;
    gRefusedCallbacks += type == ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED;
    return ZIRK_OK;
}

// Returns an event with an endless tone, of which at most two instances may play. `cooldown`: for so many seconds after
// a start, the event refuses another start.
EventItem makeEndlessEvent(EventBank &bank, uint32_t stealingMode, float cooldown = 0)
{
    EventItem event{.number = 100, .maxInstances = 2, .stealingMode = stealingMode, .cooldown = cooldown};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.1f, 4800)), event, {.loopCount = -1}), 0, 48000}};
    event.sustainPoints = {4800};
    return event;
}
} // namespace

// In one game frame, the host starts an instance and then stops all events. The new instance must end, too, and the
// host must get exactly one callback about its end: stopped or refused.
TEST(Starts, StopAllEventsAlsoStopsAnEventStartedInTheSameGameFrame)
{
    for (uint32_t stealingMode = 0; stealingMode <= 4; ++stealingMode)
        for (const int otherInstances : {0, 2})
        {
            EventBank bank;
            bank.add(makeEndlessEvent(bank, stealingMode));
            EventRuntime runtime;
            runtime.load(bank);
            for (int i = 0; i < otherInstances; ++i)
                EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            runtime.renderBlocks(4);
            Quorin::EventInstance *lastInstance = runtime.create(100);
            Quorin::Bus *master = nullptr;
            gStoppedCallbacks = gRefusedCallbacks = 0;
            EXPECT_EQ(lastInstance->setCallback(countStoppedAndRefused), ZIRK_OK);
            EXPECT_EQ(lastInstance->start(), ZIRK_OK);
            EXPECT_EQ(runtime->getBus("bus:/", &master), ZIRK_OK);
            EXPECT_EQ(master->stopAllEvents(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
            runtime.renderBlocks(4);
            EXPECT_EQ(peak(runtime.renderBlocks(4).left()), 0) << stealingMode << ", " << otherInstances;
            EXPECT_EQ(gStoppedCallbacks + gRefusedCallbacks, 1) << stealingMode << ", " << otherInstances;
            EXPECT_EQ(stateOf(lastInstance), ZIRK_QUORIN_PLAYBACK_STOPPED);
        }
}

TEST(Starts, AReleasedEventCanNotBeStartedAgainAfterItsEnd)
{
    for (const bool isPlaying : {true, false})
    {
        EventBank bank;
        bank.add(makeEndlessEvent(bank, 1));
        EventRuntime runtime;
        runtime.load(bank);
        Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(isPlaying ? instance->start() : ZIRK_OK, ZIRK_OK);
        runtime.renderBlocks(4);
        EXPECT_EQ(instance->release(), ZIRK_OK);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK); // the update refuses the call
        runtime.renderBlocks(4);
        EXPECT_FALSE(instance->isValid());
        EXPECT_EQ(peak(runtime.renderBlocks(4).left()), 0);
    }
}

// The host starts two events in the same game frame, and the mixer mixes a block between the two starts. The two sounds
// must still begin in the same block. So the first sample that is not silent must already contain both sounds.
TEST(Starts, EventsStartedInOneGameFrameBeginInTheSameBlock)
{
    for (const bool loadsSamplesBefore : {true, false})
    {
        EventBank bank;
        bank.add(makeEndlessEvent(bank, 1));
        EventRuntime runtime;
        Quorin::Bank *loadedBank = runtime.load(bank);
        EXPECT_EQ(loadsSamplesBefore ? loadedBank->loadSampleData() : ZIRK_OK, ZIRK_OK);
        EXPECT_EQ(loadsSamplesBefore ? runtime->flushSampleLoading() : ZIRK_OK, ZIRK_OK);
        for (int i = 0; i < 2; ++i)
        {
            Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->setCallback(mixOneBlock, ZIRK_QUORIN_EVENT_CALLBACK_STARTED), ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
        }
        const Samples out = runtime.renderBlocks(8).left();
        const auto begin = std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; });
        ASSERT_NE(begin, out.end()) << loadsSamplesBefore;
        EXPECT_EQ(*begin, out.back()) << loadsSamplesBefore;
    }
}

// A sound must begin on the exact sample, even if an envelope, a curve, the Doppler effect or the host in a callback
// already changes the pitch of its event at the start. The first start of an instance and a restart must both be exact.
TEST(Starts, SoundsBeginOnTimeWhateverChangesThePitch)
{
    constexpr uint32_t kSampleAccurate = 1, kPitch = 1; // a scheduling mode, and a property
    const std::string envelope = "an envelope", attack = "the attack of an envelope", curve = "a curve",
                      doppler = "the Doppler effect", host = "the host";
    for (const std::string &changedBy : {envelope, attack, curve, doppler, host})
        for (const float semitones : {-12.0f, 0.0f, 12.0f})
        {
            EventBank bank;
            EventItem event{.number = 100, .schedulingMode = kSampleAccurate};
            event.dopplerScale = changedBy == doppler ? 100 : 0;
            PropertyItem pitch{.index = kPitch};
            if (changedBy == envelope || changedBy == attack)
                pitch.modulators = {bank.envelope(event.masterTrack(), kPitch, 0, semitones, semitones,
                                                  changedBy == attack ? 50 : 0, 0, 0, 0, semitones)};
            else if (changedBy == curve)
                pitch.curves = event.curves = {
                    bank.curve(event.masterTrack(), kPitch, {{0, semitones}, {48000, semitones}}, true)};
            else if (changedBy == host)
            {
                pitch.curves = {bank.curve(event.masterTrack(), kPitch, {{0, 0}, {1, semitones}})};
                event.parameters = {bank.parameter({.name = "Speed"}, pitch.curves)};
            }
            event.trackProperties = {pitch};
            event.triggered = {{bank.instrument(bank.waveform(constant(0.1f, 24000)), event), 0, 24000}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            Quorin::EventInstance *instance = runtime.create(100);
            if (changedBy == host)
                instance->setCallback([](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, Quorin::EventInstance *starting, void *)
                                      { return starting->setParameterByName("Speed", 1); },
                                      ZIRK_QUORIN_EVENT_CALLBACK_STARTING);
            constexpr float kSpeedOfSound = 340;
            const float speedAway = kSpeedOfSound * (std::exp2(-semitones / 12) - 1); // shifts the pitch by `semitones`
            const ZIRK_3D_ATTRIBUTES attributes = {{1, 0, 0}, {speedAway, 0, 0}, {0, 0, 1}, {0, 1, 0}};
            EXPECT_EQ(instance->set3DAttributes(&attributes), ZIRK_OK);
            for (const bool isFirstStart : {true, false})
            {
                EXPECT_EQ(changedBy == host ? instance->setParameterByName("Speed", 0) : ZIRK_OK, ZIRK_OK);
                EXPECT_EQ(instance->start(), ZIRK_OK);
                const Samples out = runtime.renderBlocks(8).left();
                const auto begin = std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; });
                // Events are scheduled two blocks ahead, so a sound begins two blocks after the start of its event.
                EXPECT_EQ(begin - out.begin(), 2 * 512) << changedBy << ", " << semitones << ", " << isFirstStart;
                EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
                runtime.renderBlocks(4);
            }
        }
}

// The cooldown ends with the first update pass after its time. So the second start is refused, although the game has
// hung for longer than the cooldown. The third one succeeds, also if the event plays streams, which are heard later
// than other sounds.
TEST(Starts, TheCooldownEndsWithAnUpdate)
{
    constexpr uint32_t kImmediately = 0, kStreaming = 2;
    for (const uint32_t schedulingMode : {kImmediately, kStreaming})
    {
        EventBank bank;
        EventItem event = makeEndlessEvent(bank, 1, 0.5f);
        event.schedulingMode = schedulingMode;
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        Quorin::EventInstance *instance = runtime.create(100);
        for (const int blocksBeforeStart : {0, 60, 1}) // before each start; the cooldown lasts 47 blocks
        {
            gRefusedCallbacks = 0;
            EXPECT_EQ(instance->setCallback(countStoppedAndRefused), ZIRK_OK);
            simulateHang(runtime, blocksBeforeStart);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(1);
            EXPECT_EQ(gRefusedCallbacks, blocksBeforeStart == 60) << schedulingMode << ", " << blocksBeforeStart;
        }
    }
}

// After each bar, the music jumps back to its start, where it plays an inner event. The runtime schedules music ahead
// of time. The cooldown of the inner event must begin when this event is heard, not when the runtime schedules it.
TEST(Starts, TheCooldownOfInnerEventsBeginsWhenTheyAreHeard)
{
    constexpr int kBarTicks = 12000, kBarCount = 8;
    EventBank bank;
    EventItem innerEvent{.number = 200, .cooldown = 0.24f}, musicEvent{.number = 100};
    Samples click(64);
    click[0] = 0.5f;
    innerEvent.triggered = {{bank.instrument(bank.waveform(click), innerEvent), 0, 100}};
    bank.add(innerEvent);
    musicEvent.triggered = {{bank.nested(200, musicEvent), 0, 100}};
    musicEvent.markers = {{50, 0, "again"}};
    // Jumps back to the start after 0.25 s, which is just longer than the cooldown.
    musicEvent.transitions = {{51, 50, kBarTicks, kBarTicks}};
    bank.add(musicEvent);
    EventRuntime runtime;
    runtime.load(bank);
    ASSERT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(kBarCount * kBarTicks / 512).left();
    EXPECT_EQ(std::count_if(out.begin(), out.end(), [](float sample) { return sample > 0.1f; }), kBarCount);
}

// The runtime loads the samples of one bank in each update. So the event must wait until the samples of two other banks
// are loaded. What the host sets during this time must already apply to the event's first sample.
TEST(Starts, ValuesSetWhileSamplesLoadApplyFromTheFirstSample)
{
    constexpr uint32_t kPowerNumber = 91, kSampleAccurate = 1, kSchedulingDelay = 2 * 512;
    const ZIRK_3D_ATTRIBUTES here = {{}, {}, {0, 0, 1}, {0, 1, 0}}, far = {{100, 0, 0}, {}, {0, 0, 1}, {0, 1, 0}};
    constexpr uint32_t kOscillatorNumber = 92, kPhase = 11, kLFO = 3, kSine = 0;
    const char *const allSettings[] = {"the listener", "the event", "the pitch", "the phase", "a parameter"};
    for (const char *lateSetting : allSettings)
    {
        EventBank banks[3];
        for (uint32_t i = 0; i < 3; ++i)
        {
            banks[i].bankID = i + 1;
            banks[i].section(std::to_string(i));
            EventItem event{.number = 100 * (i + 1), .schedulingMode = kSampleAccurate};
            const uint32_t curve = banks[i].curve(event.masterTrack(), 0, {{0, -80}, {1, 0}});
            // While the event plays, the parameter only moves by 0.1 in a second. So the event would stay silent in
            // this test if it began with the old value.
            const uint32_t seekModulator = banks[i].seek(kPowerNumber, 0.1f, 0.1f);
            // At a rate of 0, the oscillator keeps its first phase. At 270 degrees, it lowers the volume by 80 dB.
            const uint32_t phaseCurve = banks[i].curve(kOscillatorNumber, kPhase, {{0, 270}, {1, 0}});
            banks[i].modulator(
                event.masterTrack(), 0, kLFO, bytes(kSine, 0u, 0.0f, 160.0f, 0.0f, 0.0f),
                {.properties = {{.index = kPhase, .curves = {phaseCurve}}}, .number = kOscillatorNumber});
            event.trackProperties = {{.index = 0, .curves = {curve}, .modulators = {kOscillatorNumber}}};
            event.parameters = {
                banks[i].parameter({.name = "Power", .properties = {{2, {}, {seekModulator}}}, .number = kPowerNumber},
                                   {curve}),
                banks[i].parameter({.name = "Phase"}, {phaseCurve})};
            event.effects = {banks[i].panner()};
            event.triggered = {
                {banks[i].instrument(banks[i].waveform(constant(0.5f, 4800)), event, {.loopCount = -1}), 0, 480000}};
            banks[i].add(event);
        }
        EventRuntime runtime;
        Quorin::Bank *const otherBanks[] = {runtime.load(banks[0]), runtime.load(banks[1])};
        runtime.load(banks[2]);
        for (Quorin::Bank *otherBank : otherBanks)
            EXPECT_EQ(otherBank->loadSampleData(), ZIRK_OK);
        Quorin::EventInstance *instance = runtime.create(300);
        // Sets one value. If `isHeard` is true, the event plays as it should; otherwise it is silent or too high.
        const auto applySetting = [&](const std::string &settingName, bool isHeard)
        {
            if (settingName == "the listener")
                EXPECT_EQ(runtime->setListenerAttributes(0, isHeard ? &here : &far), ZIRK_OK);
            else if (settingName == "the event")
                EXPECT_EQ(instance->set3DAttributes(isHeard ? &here : &far), ZIRK_OK);
            else if (settingName == "the pitch")
                EXPECT_EQ(instance->setPitch(isHeard ? 1 : 2), ZIRK_OK);
            else if (settingName == "the phase")
                EXPECT_EQ(instance->setParameterByName("Phase", isHeard), ZIRK_OK);
            else
                EXPECT_EQ(instance->setParameterByName("Power", isHeard), ZIRK_OK);
        };
        // Before the start, one value is wrong. It is corrected while the samples load.
        for (const char *setting : allSettings)
            applySetting(setting, setting != lateSetting);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(1);
        applySetting(lateSetting, true);
        runtime.renderBlocks(1);
        EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STARTING) << lateSetting;
        const Samples heard = runtime.renderBlocks(10).left();
        EXPECT_GT(heard.back(), 0.2f) << lateSetting;
        EXPECT_EQ(heard[kSchedulingDelay - 1], 0) << lateSetting;
        EXPECT_NEAR(heard[kSchedulingDelay], heard.back(), 1e-3f) << lateSetting;
    }
}

// After a runtime was released, the host can still have pointers to its instances. These must not become valid in a
// later runtime.
TEST(Starts, HandlesOfAnEarlierRuntimeStayInvalid)
{
    EventBank bank;
    bank.add(makeEndlessEvent(bank, 1));
    std::vector<Quorin::EventInstance *> earlierInstances;
    for (int runtimeNumber = 0; runtimeNumber < 20; ++runtimeNumber)
    {
        EventRuntime runtime;
        runtime.load(bank);
        Quorin::EventInstance *instance = runtime.create(100);
        for (const Quorin::EventInstance *earlierInstance : earlierInstances)
            EXPECT_FALSE(earlierInstance->isValid()) << runtimeNumber;
        earlierInstances.push_back(instance);
    }
}

// The host sets an end time in the past for the channel group of a bus, which silences the group. Later the host
// removes the end time.
TEST(Starts, ALoopIsHeardAfterTheEndTimeOfItsBusIsRemoved)
{
    EventBank bank;
    bank.inputBus(10, bank.groupBus("bus:/Music"));
    EventItem item = makeEndlessEvent(bank, 1);
    item.inputBus = 10;
    bank.add(item);
    EventRuntime runtime;
    runtime.load(bank);
    Quorin::Bus *bus = nullptr;
    EXPECT_EQ(runtime->getBus("bus:/Music", &bus), ZIRK_OK);
    EXPECT_EQ(bus->lockChannelGroup(), ZIRK_OK);
    runtime.renderBlocks(2);
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(bus->getChannelGroup(&group), ZIRK_OK);
    EXPECT_EQ(group->setDelay(0, 1, true), ZIRK_OK);
    runtime.renderBlocks(2);
    Quorin::EventInstance *instance = runtime.create(100);
    int soundsPlayed = 0;
    EXPECT_EQ(instance->setUserData(&soundsPlayed), ZIRK_OK);
    const auto countPlayedSounds = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *event, void *)
    {
        void *soundsPlayed = nullptr;
        reinterpret_cast<Quorin::EventInstance *>(event)->getUserData(&soundsPlayed);
        ++*static_cast<int *>(soundsPlayed);
        return ZIRK_OK;
    };
    EXPECT_EQ(instance->setCallback(countPlayedSounds, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0);
    EXPECT_LE(soundsPlayed, 1); // the runtime must not start the sound again in each update
    EXPECT_EQ(group->setDelay(0, 0), ZIRK_OK);
    EXPECT_GT(runtime.renderBlocks(20).left().back(), 0.05f);
}
