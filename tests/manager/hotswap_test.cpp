// What is heard when a live update changes a bank whose events play.
#include "live_update.h"
#include "support/event_runtime.h"
#include "support/log_capture.h"
#include "support/wait_until.h"
#include "support/wav_file.h"

#include <cmath>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr float kTone = 0.125f; // level of one tone, before it is panned
const float kHalfInDb = 20 * std::log10(0.5f);

// A bank that is being built, with an event that plays one tone.
struct BankDraft
{
    EventBank bank;
    EventItem event{.number = 100};
    uint32_t toneWaveform = bank.waveform(constant(kTone, 480000));
    // the clip of the tone; makeBank() puts it before the event's other triggered instruments
    TriggerItem toneClip = {bank.instrument(toneWaveform, event), 0, 480000};
};

// Changes a bank as a sound designer would.
using Edit = std::function<void(BankDraft &)>;
// Makes a bank with an event that plays one tone, after `change` has edited the bank and the event.
EventBank makeBank(const Edit &change = {})
{
    BankDraft draft;
    draft.bank.section("changes"); // items that a change adds must not renumber the others
    if (change)
        change(draft);
    draft.event.triggered.insert(draft.event.triggered.begin(), draft.toneClip);
    draft.bank.add(draft.event);
    return draft.bank;
}

// Returns the last sample of the left channel. All fades have ended by then.
float finalLevelOf(const Signal &signal)
{
    return signal.left().back();
}
} // namespace

TEST(LiveUpdate, PlayingEventsApplyEachEditWithoutAGap)
{
    // The event has two sends. The first one loses its return bus if `isConnected` is false. The second one is
    // inaudible.
    const auto addSends = [](bool isConnected)
    {
        return [=](BankDraft &draft)
        {
            const uint32_t returnBusNumber = draft.bank.returnBus("bus:/return", {});
            draft.event.effects = {draft.bank.send(isConnected ? returnBusNumber : 0, 0),
                                   draft.bank.send(returnBusNumber, -80)};
        };
    };
    // The event also plays an oscillator: a square wave of 1 Hz, which has a constant level for the first second.
    const auto addOscillator = [](float levelInDb)
    {
        return [=](BankDraft &draft)
        {
            constexpr uint32_t kOscillator = 2, kUsesWetLevel = 2;
            const uint32_t oscillator = draft.bank.effect(kOscillator, {bytes(1u, 1), bytes(0u, 1.0f)},
                                                          {.flags = kUsesWetLevel, .wetLevel = levelInDb});
            draft.event.triggered = {{draft.bank.effectInstrument(oscillator, draft.event), 0, 480000}};
        };
    };
    const struct
    {
        const char *name;
        Edit before, after;
        float expected; // level after the edit; 1 is one tone
    } cases[] = {
        {"a track's volume", {}, [&](BankDraft &draft) { draft.event.trackVolume = kHalfInDb; }, 0.5f},
        {"an instrument's volume",
         {},
         [&](BankDraft &draft)
         {
             draft.bank.lists["WAIS"].clear();
             draft.bank.instrument(draft.toneWaveform, draft.event,
                                   {.volume = kHalfInDb, .number = draft.toneClip.instrument});
         },
         0.5f},
        {"an added instrument",
         {},
         [](BankDraft &draft) {
             draft.event.triggered = {{draft.bank.instrument(draft.toneWaveform, draft.event), 0, 480000}};
         },
         2},
        {"an added instrument on a track of its own",
         {},
         [&](BankDraft &draft)
         {
             const uint32_t track = draft.bank.track(draft.event, {.volume = kHalfInDb});
             draft.event.triggered = {
                 {draft.bank.instrument(draft.toneWaveform, draft.event, {.track = track}), 0, 480000}};
         },
         1.5f},
        {"a removed track",
         [](BankDraft &draft)
         {
             const uint32_t track = draft.bank.track(draft.event, {});
             draft.event.triggered = {
                 {draft.bank.instrument(draft.toneWaveform, draft.event, {.track = track}), 0, 480000}};
         },
         {},
         1},
        {"an added instrument that starts with the event",
         {},
         [](BankDraft &draft) { draft.event.instruments = {draft.bank.instrument(draft.toneWaveform, draft.event)}; },
         2},
        {"a curve on the track's volume",
         {},
         [&](BankDraft &draft)
         {
             const uint32_t curve = draft.bank.curve(draft.event.masterTrack(), 0, {{0, kHalfInDb}, {1, kHalfInDb}});
             draft.event.parameters = {draft.bank.parameter({.name = "bend"}, {curve})};
             draft.event.trackProperties = {{.index = 0, .curves = {curve}, .type = 1}};
         },
         0.5f},
        {"the volume of the master bus",
         {},
         [&](BankDraft &draft) { draft.bank.masterBus({.output = 0, .volume = kHalfInDb}); },
         0.5f},
        {"a send that loses its return bus", addSends(true), addSends(false), 1},
        {"an effect that an instrument plays", addOscillator(0), addOscillator(kHalfInDb), 1 + 0.5f / kTone},
        {"another bus for the event",
         {},
         [&](BankDraft &draft)
         {
             const uint32_t group = draft.bank.groupBus("bus:/quiet", EventBank::kMasterBus, kHalfInDb);
             draft.bank.lists["IBSS"].clear();
             draft.bank.inputBus(EventBank::kInputBus, group);
         },
         0.5f},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.name);
        EventRuntime runtime;
        runtime.load(makeBank(each.before));
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const float before = finalLevelOf(runtime.renderBlocks(20));
        sendLiveUpdate(runtime, makeBank(each.after));
        const Signal out = runtime.renderBlocks(20);
        const float after = each.expected * kTone * kSpeakerGain;
        // While one path fades out and another one fades in, the level may be slightly lower.
        const float lowestLevel = std::min(before, after) * 63 / 64;
        EXPECT_NEAR(finalLevelOf(out), after, 1e-4f);
        for (float sample : out.left())
            ASSERT_TRUE(sample > lowestLevel - 1e-4f && sample < std::max(before, after) + 1e-4f) << sample;
        EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_PLAYING);
        // Sending the old bank must restore the old level.
        sendLiveUpdate(runtime, makeBank(each.before));
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), before, 1e-4f);
    }
}

// A scatterer is waiting for its next sound when a live update changes it from intervals to a grid. The grid points
// that have passed during this wait must not start any sounds.
TEST(LiveUpdate, AScattererChangesFromIntervalsToAGridWithoutExtraSounds)
{
    constexpr uint32_t kEighths = 2;
    const auto makeBankWithScatterer = [](const ScattererItem &scatterer)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t entry = bank.instrument(bank.waveform(constant(kTone, 480)), event, {.isEntry = true});
        event.triggered = {{bank.scatterer({entry}, scatterer, event), 0, 480000}};
        bank.add(event);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(makeBankWithScatterer({.minimumInterval = 5, .maximumInterval = 5}));
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(10);
    sendLiveUpdate(runtime, makeBankWithScatterer(
                                {.minimumInterval = 5, .maximumInterval = 5, .gridUnit = kEighths, .gridCount = 1}));
    // If the passed grid points started sounds, these would start together and be louder than one tone.
    EXPECT_NEAR(peak(runtime.renderBlocks(50).left()), kTone * kSpeakerGain, 1e-4f);
}

// Banks of a live update contain no samples. For a changed sound, the authoring tool sends a separate file.
TEST(LiveUpdate, ChangedSoundsPlayFromTheirOwnFiles)
{
    EventRuntime runtime;
    runtime.load(makeBank());
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    float lastSample = finalLevelOf(runtime.renderBlocks(20));
    constexpr uint32_t kDecoded = 1, kStream = 2;
    for (const auto &[level, mode] : {std::pair(0.5f, kDecoded), {0.25f, kDecoded}, {0.5f, kStream}, {0.25f, kStream}})
    {
        const std::string path = testing::TempDir() + "sound" + std::to_string(level) + ".wav";
        std::ofstream(path, std::ios::binary) << makeWav(mono(constant(level * kTone, 480000)), 48000);
        sendLiveUpdate(runtime, makeBank(
                                    [&, mode = mode](BankDraft &draft)
                                    {
                                        draft.bank.lists["WAIS"].clear();
                                        const uint32_t sound = draft.bank.looseWaveform(path, mode);
                                        draft.bank.instrument(sound, draft.event,
                                                              {.number = draft.toneClip.instrument});
                                    }));
        const float expected = level * kTone * kSpeakerGain;
        const auto hasNewLevel = [&]
        {
            for (const float sample : runtime.renderBlocks(1).left())
            {
                // The level must change over at least 64 samples.
                EXPECT_LT(std::fabs(sample - lastSample), 1.1f * kTone * kSpeakerGain / 64);
                lastSample = sample;
            }
            return std::fabs(lastSample - expected) < 1e-4f;
        };
        EXPECT_TRUE(waitUntil(hasNewLevel)) << level;
    }
}

// A live update adds an instrument to an event with two instances. The first instance starts the new instrument while
// the second one still has the old model. In the callback that reports this start, the host seeks in the second
// instance.
TEST(LiveUpdate, TheHostCanSeekAnInstanceThatStillHasTheOldModel)
{
    static ZIRK::Quorin::EventInstance *instances[2];
    static int callbackCount;
    callbackCount = 0;
    EventRuntime runtime;
    runtime.load(makeBank());
    for (ZIRK::Quorin::EventInstance *&instance : instances)
    {
        instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
    }
    runtime.renderBlocks(20);
    const auto seekOtherInstance = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        ZIRK::Quorin::EventInstance *const otherInstance = instances[instance == instances[0]];
        if (callbackCount++ > 0)
            return ZIRK_OK;
        EXPECT_EQ(otherInstance->setTimelinePosition(1000), ZIRK_OK);
        return ZIRK_OK;
    };
    for (ZIRK::Quorin::EventInstance *instance : instances)
        EXPECT_EQ(instance->setCallback(seekOtherInstance, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
    const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    sendLiveUpdate(
        runtime, makeBank(
                     [](BankDraft &draft) {
                         draft.event.triggered = {{draft.bank.instrument(draft.toneWaveform, draft.event), 0, 480000}};
                     }));
    // two instances, each with the old and the new instrument
    EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), 4 * kTone * kSpeakerGain, 1e-4f);
    EXPECT_GT(callbackCount, 0);
    EXPECT_EQ(log.text(), "");
}

TEST(LiveUpdate, RemovedContentFadesOut)
{
    // The outer event plays the inner event with this number: 200 is a tone, 300 is silent.
    const auto playInnerEvent = [](uint32_t innerNumber)
    {
        return [=](BankDraft &draft)
        {
            EventItem toneEvent{.number = 200}, silentEvent{.number = 300};
            toneEvent.triggered = {{draft.bank.instrument(draft.toneWaveform, toneEvent), 0, 480000}};
            draft.bank.add(toneEvent);
            draft.bank.add(silentEvent);
            draft.event.triggered = {{draft.bank.nested(innerNumber, draft.event), 0, 480000}};
        };
    };
    const struct
    {
        const char *name;
        // `after` is empty in most cases: the update only removes what `before` has added.
        Edit before, after;
    } cases[] = {
        {"a triggered instrument",
         [](BankDraft &draft) {
             draft.event.triggered = {{draft.bank.instrument(draft.toneWaveform, draft.event), 0, 480000}};
         }},
        {"a time-locked instrument",
         [](BankDraft &draft) {
             draft.event.timeLocked = {{draft.bank.instrument(draft.toneWaveform, draft.event), 0, 480000}};
         }},
        {"an instrument that starts with the event",
         [](BankDraft &draft) { draft.event.instruments = {draft.bank.instrument(draft.toneWaveform, draft.event)}; }},
        {"a track",
         [](BankDraft &draft)
         {
             const uint32_t track = draft.bank.track(draft.event, {});
             draft.event.triggered = {
                 {draft.bank.instrument(draft.toneWaveform, draft.event, {.track = track}), 0, 480000}};
         }},
        {"an inner event, replaced by another one", playInnerEvent(200), playInnerEvent(300)},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.name);
        EventRuntime runtime;
        runtime.load(makeBank(each.before));
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        float lastSample = finalLevelOf(runtime.renderBlocks(20));
        EXPECT_NEAR(lastSample, 2 * kTone * kSpeakerGain, 1e-4f);
        sendLiveUpdate(runtime, makeBank(each.after));
        for (const float sample : runtime.renderBlocks(20).left())
        {
            // The content must fade out over many samples.
            EXPECT_LT(std::fabs(sample - lastSample), 1.6f * kTone * kSpeakerGain / 64);
            lastSample = sample;
        }
        EXPECT_NEAR(lastSample, kTone * kSpeakerGain, 1e-4f);
    }
}

// Neither the move to another bus nor the restart on the new bus may click.
TEST(LiveUpdate, MovesAnEventToAnotherBusWithoutAClick)
{
    Samples toneWithFadeIn(480000, kTone);
    for (size_t i = 0; i < 4800; ++i)
        toneWithFadeIn[i] = kTone * float(i) / 4800;
    const auto makeBankWithEventOn = [&](uint32_t bus)
    {
        EventBank bank;
        bank.inputBus(10, EventBank::kMasterBus);
        bank.inputBus(11, bank.groupBus("bus:/Half", EventBank::kMasterBus, kHalfInDb));
        EventItem event{.number = 100, .inputBus = bus};
        event.triggered = {{bank.instrument(bank.waveform(toneWithFadeIn), event), 0, 480000}};
        bank.add(event);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(makeBankWithEventOn(10));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    Samples out;
    const auto renderAndCheck = [&](int blocks, float level)
    {
        const Samples newSamples = runtime.renderBlocks(blocks).left();
        out.insert(out.end(), newSamples.begin(), newSamples.end());
        EXPECT_NEAR(out.back(), level * kTone * kSpeakerGain, 1e-4f);
    };
    renderAndCheck(20, 1);
    sendLiveUpdate(runtime, makeBankWithEventOn(11));
    renderAndCheck(5, 0.5f);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    renderAndCheck(20, 0.5f);
    for (size_t i = 1; i < out.size(); ++i)
        EXPECT_LT(std::fabs(out[i] - out[i - 1]), 1.1f * kTone * kSpeakerGain / 64) << i;
}

// The instance is created long before its start, so that its clock differs from the mixer's clock.
TEST(LiveUpdate, AnEventThatMovesToAnotherBusWhileItStartsKeepsItsTiming)
{
    constexpr uint32_t kSecondToneStart = 24000; // in frames after the start of the event
    const auto makeBankWithEventOn = [](uint32_t bus)
    {
        EventBank bank;
        bank.inputBus(10, EventBank::kMasterBus);
        bank.inputBus(11, EventBank::kMasterBus);
        EventItem event{.number = 100, .inputBus = bus};
        const uint32_t tone = bank.waveform(constant(kTone, 480000));
        event.triggered = {{bank.instrument(tone, event), 0, 480000},
                           {bank.instrument(tone, event), kSecondToneStart, 480000}};
        bank.add(event);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(makeBankWithEventOn(10));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    runtime.renderBlocks(30);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    sendLiveUpdate(runtime, makeBankWithEventOn(11));
    const Samples out = runtime.renderBlocks(70).left();
    const auto findLevel = [&](float level) {
        return std::find_if(out.begin(), out.end(),
                            [=](float sample) { return sample > level * kTone * kSpeakerGain; });
    };
    EXPECT_EQ(findLevel(1.5f) - findLevel(0.5f), kSecondToneStart);
}

// During the change, the send exists twice for a moment: at its old and at its new position.
TEST(LiveUpdate, ASendMovedAcrossTheFaderOrToAnotherBusKeepsItsLevel)
{
    struct Position
    {
        uint32_t bus;
        bool isBeforeFader;
        float level; // sum of the tones on both buses and on the return bus; 1 is one tone at its full level
    };
    const Position positions[] = {{500, true, 1.5f}, {500, false, 1.25f}, {501, true, 1.5f}};
    const auto makeBankWithSendAt = [&](const Position &position)
    {
        EventBank bank;
        bank.returnBus("bus:/Return", {.number = 600});
        const uint32_t send = bank.send(600, kHalfInDb, {.properties = {{.index = 0, .type = 1}}, .number = 601});
        const uint32_t wave = bank.waveform(constant(kTone, 480000));
        for (const uint32_t number : {500u, 501u})
        {
            BusItem bus{.volume = kHalfInDb, .number = number};
            if (number == position.bus)
                (position.isBeforeFader ? bus.effects : bus.postEffects) = {send};
            bank.groupBus("bus:/" + std::to_string(number), bus);
            bank.inputBus(number + 10, number);
            EventItem event{.number = number * 10, .inputBus = number + 10};
            event.triggered = {{bank.instrument(wave, event), 0, 480000}};
            bank.add(event);
        }
        return bank;
    };
    for (const Position &from : positions)
        for (const Position &to : positions)
        {
            EventRuntime runtime;
            runtime.load(makeBankWithSendAt(from));
            for (const uint32_t event : {5000u, 5010u})
                EXPECT_EQ(runtime.create(event)->start(), ZIRK_OK);
            EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), from.level * kTone * kSpeakerGain, 1e-4f);
            sendLiveUpdate(runtime, makeBankWithSendAt(to));
            EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), to.level * kTone * kSpeakerGain, 1e-4f);
        }
}

// The update comes between the sound and its echo.
TEST(LiveUpdate, AnEffectMovedAcrossTheFaderKeepsItsTail)
{
    const auto makeBankWithEcho = [](bool isBeforeFader)
    {
        constexpr uint32_t kEcho = 6;
        const auto floatParameter = [](float value) { return bytes(0u, value); };
        EventBank bank;
        const uint32_t echo = bank.effect(
            kEcho, {floatParameter(400), floatParameter(0), floatParameter(0), floatParameter(0)}); // 400 ms, once
        BusItem bus{.number = 500};
        (isBeforeFader ? bus.effects : bus.postEffects) = {echo};
        bank.inputBus(10, bank.groupBus("bus:/Music", bus));
        EventItem event{.number = 100, .inputBus = 10};
        event.triggered = {{bank.instrument(bank.waveform(constant(kTone, 4800)), event)}};
        bank.add(event);
        return bank;
    };
    for (const bool isBeforeFader : {true, false})
    {
        EventRuntime runtime;
        runtime.load(makeBankWithEcho(isBeforeFader));
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(20);
        sendLiveUpdate(runtime, makeBankWithEcho(!isBeforeFader));
        EXPECT_NEAR(peak(runtime.renderBlocks(40).left()), kTone * kSpeakerGain, 1e-3f) << isBeforeFader;
    }
}

// The levels themselves stay the same. Snapshots can change them, as the effect's properties show.
TEST(LiveUpdate, AnEffectSwitchesBetweenItsMixAndItsWetAndDryLevels)
{
    constexpr uint32_t kGain = 33, kSeparateLevels = 2;
    const auto makeBankWithGain = [](uint32_t flags)
    {
        EventBank bank;
        const EffectItem item{.flags = flags,
                              .wetLevel = kHalfInDb,
                              .dryLevel = 0,
                              .properties = {{.index = 37}, {.index = 38}, {.index = 39}}, // mix, wet and dry level
                              .number = 601};
        const uint32_t halfGain = bank.effect(kGain, {bytes(1u, 0), bytes(0u, kHalfInDb)}, item);
        bank.inputBus(10, bank.groupBus("bus:/Music", {.effects = {halfGain}, .number = 500}));
        EventItem event{.number = 100, .inputBus = 10};
        event.triggered = {{bank.instrument(bank.waveform(constant(kTone, 480000)), event), 0, 480000}};
        bank.add(event);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(makeBankWithGain(0));
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    const std::pair<uint32_t, float> updates[] = {
        {kSeparateLevels, 0.5f * 0.5f + 1}, {0, 0.5f}, {kSeparateLevels, 1.25f}};
    for (const auto &[flags, level] : updates)
    {
        sendLiveUpdate(runtime, makeBankWithGain(flags));
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), level * kTone * kSpeakerGain, 1e-4f);
    }
}

// The playing event keeps its unit until it is created again. All other changes apply immediately.
TEST(LiveUpdate, APluginReplacedByAnotherOnePlaysOn)
{
    const auto makeBankWithPlugin = [](const char *plugin, float volume)
    {
        return makeBank(
            [=](BankDraft &draft)
            {
                draft.event.effects = {draft.bank.plugin(plugin, {})};
                draft.event.trackVolume = volume;
            });
    };
    EventRuntime runtime;
    for (const char *name : {"Halve", "Silence"})
    {
        ZIRK_DSP_DESCRIPTION plugin = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = {}};
        std::strcpy(plugin.name, name);
        plugin.numinputbuffers = plugin.numoutputbuffers = 1;
        plugin.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int frames, int channels, int *)
        {
            std::transform(in, in + frames * unsigned(channels), out, [](float sample) { return sample / 2; });
            return ZIRK_OK;
        };
        if (*name == 'S')
            plugin.read = [](ZIRK_DSP_STATE *, float *, float *out, unsigned int frames, int channels, int *)
            {
                std::fill_n(out, frames * unsigned(channels), 0.0f);
                return ZIRK_OK;
            };
        EXPECT_EQ(runtime->registerPlugin(&plugin), ZIRK_OK);
        runtime.renderBlocks(1);
    }
    runtime.load(makeBankWithPlugin("Halve", 0));
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const float level = finalLevelOf(runtime.renderBlocks(20));
    EXPECT_GT(level, 0);
    sendLiveUpdate(runtime, makeBankWithPlugin("Silence", kHalfInDb));
    EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), level / 2, 1e-4f);
}

TEST(LiveUpdate, AfterAChangeTheLimitChoosesTheVirtualInstancesAgain)
{
    const auto makeBankWithLimit = [](uint32_t priority)
    {
        return makeBank(
            [=](BankDraft &draft)
            {
                draft.event.maxInstances = 1;
                draft.event.stealingMode = 1;
                draft.event.priority = priority;
            });
    };
    EventRuntime runtime;
    runtime.load(makeBankWithLimit(1));
    static std::vector<uint32_t> changes;
    changes.clear();
    for (int i = 0; i < 2; ++i)
    {
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        const auto noteChange = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
        { return changes.push_back(type), ZIRK_OK; };
        EXPECT_EQ(
            instance->setCallback(noteChange, ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL | ZIRK_QUORIN_EVENT_CALLBACK_TOREAL),
            ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
    }
    runtime.renderBlocks(10);
    sendLiveUpdate(runtime, makeBankWithLimit(2));
    runtime.renderBlocks(10);
    EXPECT_EQ(changes, (std::vector<uint32_t>{ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL, ZIRK_QUORIN_EVENT_CALLBACK_TOREAL,
                                              ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL}));
    // A live update can also ask for this without a change of the event.
    constexpr uint32_t kEventType = 20;
    BankBytes refresh = makeBankWithLimit(2).complete();
    refresh.flags = BankBytes::kHasLiveUpdate;
    refresh.refreshed = array({::bytes(id(100), kEventType)});
    changes.clear();
    sendLiveUpdate(runtime, refresh);
    runtime.renderBlocks(10);
    EXPECT_EQ(changes,
              (std::vector<uint32_t>{ZIRK_QUORIN_EVENT_CALLBACK_TOREAL, ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL}));
}

TEST(LiveUpdate, AnInstrumentPlaysOnceAfterAnUpdateChangedHowItStarts)
{
    // How the event starts its instrument: at a clip on its timeline (Triggered, TimeLocked) or in a transition that
    // begins after the update, together with the event, or when its condition becomes true.
    enum StartMode
    {
        Triggered,
        TimeLocked,
        InTransition,
        WithEvent,
        ByCondition
    };
    const auto makeBankWithInstrument = [](StartMode startMode, uint32_t clipLength = 480000)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t danger = bank.parameterOf(bank.parameter({.name = "Danger"}));
        const uint32_t tone = bank.instrument(bank.waveform(constant(kTone, 4800)), event,
                                              {.loopCount = -1, .conditions = EventBank::within(danger, 0, 1)});
        event.parameters = {bank.use(danger, {}, {tone})};
        if (startMode == WithEvent)
            event.instruments = {tone};
        else if (startMode == InTransition)
        {
            event.markers = {{50, 240000, "end"}};
            event.transitions = {{51, 50, 15000, 15000}};
            event.transitions[0].timeline = {.length = 240000, .timeLocked = {{tone, 0, 240000}}};
        }
        else if (startMode != ByCondition)
            (startMode == TimeLocked ? event.timeLocked : event.triggered) = {{tone, 0, clipLength}};
        event.sustainPoints = {480000};
        bank.add(event);
        return bank;
    };
    const auto playAndUpdate = [](const EventBank &before, const EventBank &after)
    {
        EventRuntime runtime;
        runtime.load(before);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(20);
        sendLiveUpdate(runtime, after);
        return finalLevelOf(runtime.renderBlocks(20));
    };
    for (const StartMode from : {Triggered, TimeLocked, InTransition, WithEvent, ByCondition})
    {
        for (const StartMode to : {Triggered, TimeLocked, InTransition, WithEvent, ByCondition})
            EXPECT_NEAR(playAndUpdate(makeBankWithInstrument(from), makeBankWithInstrument(to)), kTone * kSpeakerGain,
                        1e-4f)
                << from << " to " << to;
        constexpr uint32_t kPassedClip = 2400; // the timeline has left this clip before the update
        EXPECT_NEAR(playAndUpdate(makeBankWithInstrument(from, kPassedClip), makeBankWithInstrument(ByCondition)),
                    kTone * kSpeakerGain, 1e-4f)
            << from;
    }
}

// A loop sounds in its clips, whatever the pitch of its track. A time-locked loop sounds nowhere else, but a triggered
// one finishes its last repetition. When the update comes, the timeline is at sample 51200, and scheduled some 5000
// samples ahead. The change is heard two blocks later.
TEST(LiveUpdate, ALoopFollowsItsChangedClips)
{
    using Clips = std::vector<std::pair<uint32_t, uint32_t>>; // start and end of each clip
    const auto makeBankWithLoop = [](const Clips &clips, float pitch, bool isTimeLocked)
    {
        EventBank bank;
        EventItem event{.number = 100, .sustainPoints = {200000}};
        const uint32_t track = bank.track(event, {.pitch = pitch});
        const uint32_t loop =
            bank.instrument(bank.waveform(constant(kTone, 4800)), event, {.loopCount = -1, .track = track});
        for (const auto &[clipStart, clipEnd] : clips)
            (isTimeLocked ? event.timeLocked : event.triggered).push_back({loop, clipStart, clipEnd - clipStart});
        bank.add(event);
        return bank;
    };
    const struct
    {
        const char *change;
        Clips before, after;
    } cases[] = {
        {"shortened to an end that is already scheduled", {{0, 90000}}, {{0, 54000}}},
        {"lengthened just before its end", {{0, 54000}}, {{0, 80000}}},
        {"lengthened after its end", {{0, 40000}}, {{0, 80000}}},
        {"moved away", {{0, 90000}}, {{70000, 90000}}},
        {"moved, but still around the playhead", {{0, 90000}}, {{30000, 70000}}},
        {"joined by a second clip", {{0, 60000}}, {{0, 60000}, {70000, 90000}}},
        {"shortened before a second clip", {{0, 60000}, {70000, 90000}}, {{0, 54000}, {70000, 90000}}},
        {"unchanged, but the second clip moves", {{0, 60000}, {70000, 90000}}, {{0, 60000}, {80000, 90000}}},
        {"removed, but not the second clip", {{0, 60000}, {70000, 90000}}, {{70000, 90000}}},
    };
    for (const auto &[pitch, isTimeLocked] : {std::pair{-12.0f, true}, {0.0f, true}, {12.0f, true}, {0.0f, false}})
        for (const auto &[change, before, after] : cases)
        {
            EventRuntime runtime;
            runtime.load(makeBankWithLoop(before, pitch, isTimeLocked));
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            const size_t updatePosition = runtime.renderBlocks(100).left().size();
            sendLiveUpdate(runtime, makeBankWithLoop(after, pitch, isTimeLocked));
            const Samples heard = runtime.renderBlocks(100).left();
            for (uint32_t position = 52500; position < 100000;
                 position += 1000) // never in a fade at the edge of a clip
            {
                const bool isInClip =
                    std::any_of(after.begin(), after.end(),
                                [&](const auto &clip) { return clip.first <= position && position < clip.second; });
                if (!isInClip && !isTimeLocked)
                    continue;
                ASSERT_NEAR(heard[position - updatePosition], isInClip ? kTone * kSpeakerGain : 0, 1e-4f)
                    << change << ", at " << position << ", pitch " << pitch << ", time-locked: " << isTimeLocked;
            }
        }
}

// The event has left the clip of a loop by a transition, whose lead-in still plays the loop, or has ended already. If
// the clip gets longer now, the loop must not start again.
TEST(LiveUpdate, AClipLengthenedDuringATransitionDoesNotStartAgain)
{
    const auto makeBankWithTransition = [](uint32_t leadIn, uint32_t clipLength)
    {
        EventBank bank;
        EventItem event{.number = 100, .sustainPoints = {200000}};
        const uint32_t loop = bank.instrument(bank.waveform(constant(kTone, 4800)), event, {.loopCount = -1});
        event.timeLocked = {{loop, 0, clipLength}};
        event.markers = {{50, 150000, "destination"}};
        event.transitions = {{51, 50, 4800, 4800}};
        event.transitions[0].timeline = {.length = 48000, .leadIn = leadIn};
        bank.add(event);
        return bank;
    };
    for (const uint32_t leadIn : {0, 24000})
    {
        EventRuntime runtime;
        runtime.load(makeBankWithTransition(leadIn, 24000));
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const float level = finalLevelOf(runtime.renderBlocks(20));
        EXPECT_NEAR(level, leadIn ? kTone * kSpeakerGain : 0, 1e-4f);
        sendLiveUpdate(runtime, makeBankWithTransition(leadIn, 36000));
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(10)), level, 1e-4f) << leadIn;
        EXPECT_EQ(finalLevelOf(runtime.renderBlocks(40)), 0) << leadIn;
    }
}

TEST(LiveUpdate, AnInnerEventMovedToAnotherTrackStillStops)
{
    const auto makeBankWithInnerEvent = [](bool isOnQuietTrack)
    {
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        inner.triggered = {{bank.instrument(bank.waveform(constant(kTone, 480000)), inner), 0, 480000}};
        bank.add(inner);
        const uint32_t quietTrack = bank.track(outer, {.volume = kHalfInDb, .number = 110});
        outer.triggered = {
            {bank.nested(200, outer, {.track = isOnQuietTrack ? quietTrack : 0, .number = 120}), 0, 480000}};
        bank.add(outer);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(makeBankWithInnerEvent(false));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    sendLiveUpdate(runtime, makeBankWithInnerEvent(true));
    EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(5)), kTone * kSpeakerGain / 2, 1e-4f);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    EXPECT_EQ(finalLevelOf(runtime.renderBlocks(5)), 0);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

// The update adds an endless instrument to an event that is fading out. If this instrument started, the event would
// never end.
TEST(LiveUpdate, AnEventThatFadesOutStartsNoNewInstruments)
{
    const auto makeBankWithLoops = [](bool hasAddedInstrument, bool isAddedToTimeline)
    {
        EventBank bank;
        EventItem event{.number = 100}, inner{.number = 200};
        const uint32_t wave = bank.waveform(constant(kTone, 4800));
        event.instruments = {bank.instrument(wave, event, {.loopCount = -1})};
        inner.instruments = {bank.instrument(wave, inner, {.loopCount = -1})};
        inner.sustainPoints = {4800};
        bank.add(inner);
        const uint32_t addedInstrument = bank.nested(200, event);
        if (hasAddedInstrument && isAddedToTimeline)
            event.triggered = {{addedInstrument, 0, 480000}};
        else if (hasAddedInstrument)
            event.instruments.push_back(addedInstrument);
        event.sustainPoints = {480000};
        bank.add(event);
        return bank;
    };
    for (const bool isAddedToTimeline : {false, true})
    {
        EventRuntime runtime;
        runtime.load(makeBankWithLoops(false, isAddedToTimeline));
        ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(20);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        sendLiveUpdate(runtime, makeBankWithLoops(true, isAddedToTimeline));
        runtime.renderBlocks(10);
        EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED) << isAddedToTimeline;
    }
}

// One live update deletes a bus or a VCA, and the next one restores it. The objects that refer to the restored object
// must use it again, although they have not changed themselves.
TEST(LiveUpdate, ADeletedBusOrVCAWorksAgainWhenItIsRestored)
{
    EventBank bank;
    const uint32_t vca = bank.vca("vca:/Tones"), returnBus = bank.returnBus("bus:/Return", {});
    const uint32_t group =
        bank.groupBus("bus:/Group", {.volume = kHalfInDb, .effects = {bank.send(returnBus, 0)}, .vcas = {vca}});
    bank.inputBus(10, group);
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{bank.instrument(bank.waveform(constant(kTone, 480000)), event), 0, 480000}};
    bank.add(event);
    // A model that the live update deletes: the list that contains it in the bank, and its type and number in the list
    // of deleted models.
    struct DeletedModel
    {
        const char *list;
        uint32_t type, number;
        float levelWithout; // level of the event without this model; 1 is one tone
    };
    for (const DeletedModel &model : {DeletedModel{"GBSS", 1, group, 1}, DeletedModel{"RBSS", 2, returnBus, 0.5f},
                                      DeletedModel{"VCAS", 8, vca, 1.5f}})
    {
        SCOPED_TRACE(model.list);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), 1.5f * kTone * kSpeakerGain, 1e-4f);
        BankBytes bankWithoutModel = bank.complete();
        bankWithoutModel.lists[model.list].clear();
        bankWithoutModel.flags = BankBytes::kHasLiveUpdate;
        bankWithoutModel.deleted = array({::bytes(id(model.number), model.type)});
        sendLiveUpdate(runtime, bankWithoutModel);
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), model.levelWithout * kTone * kSpeakerGain, 1e-4f);
        sendLiveUpdate(runtime, bank);
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), 1.5f * kTone * kSpeakerGain, 1e-4f);
        ZIRK::Quorin::VCA *restoredVCA = nullptr;
        EXPECT_EQ(runtime.system()->getVCA("vca:/Tones", &restoredVCA), ZIRK_OK);
        EXPECT_EQ(restoredVCA->setVolume(0.5f), ZIRK_OK);
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), 1.25f * kTone * kSpeakerGain, 1e-4f);
    }
}

// The clip of the inner event ends one block after the two updates. The first update leaves the clip as it is or
// removes it, and the second one replaces the inner event.
TEST(LiveUpdate, AnInnerEventThatIsReplacedJustBeforeItsEndStops)
{
    constexpr int kBlocksBeforeUpdates = 20, kBlockFrames = 512;
    const auto makeBankWithInnerEvent = [](uint32_t innerNumber, bool isClipRemoved)
    {
        EventBank bank;
        const uint32_t wave = bank.waveform(constant(kTone, 4800));
        for (const uint32_t number : {200u, 300u})
        {
            EventItem loop{.number = number};
            loop.instruments = {bank.instrument(wave, loop, {.loopCount = -1})};
            loop.sustainPoints = {4800};
            bank.add(loop);
        }
        EventItem outer{.number = 100};
        const uint32_t nested = bank.nested(innerNumber, outer);
        if (!isClipRemoved)
            outer.timeLocked = {{nested, 0, (kBlocksBeforeUpdates + 1) * kBlockFrames}};
        outer.sustainPoints = {480000};
        bank.add(outer);
        return bank;
    };
    for (const bool isClipRemoved : {false, true})
    {
        EventRuntime runtime;
        runtime.load(makeBankWithInnerEvent(200, false));
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(kBlocksBeforeUpdates)), kTone * kSpeakerGain, 1e-4f);
        sendLiveUpdate(runtime, makeBankWithInnerEvent(200, isClipRemoved));
        sendLiveUpdate(runtime, makeBankWithInnerEvent(300, isClipRemoved));
        EXPECT_EQ(finalLevelOf(runtime.renderBlocks(20)), 0) << isClipRemoved;
    }
}

// Events with streams start with a delay. An event whose streams were removed by a live update must start without this
// delay.
TEST(LiveUpdate, AnEventThatNoLongerStreamsStartsWithoutDelay)
{
    constexpr uint32_t kDecoded = 1, kStream = 2;
    const auto makeBankWithSound = [](uint32_t mode)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t sounds[] = {0, bank.waveform(constant(kTone, 48000), kDecoded),
                                   bank.waveform(constant(kTone, 48000), kStream)};
        event.triggered = {{bank.instrument(sounds[mode], event), 0, 48000}};
        bank.add(event);
        return bank;
    };
    const auto countSilentFrames = [&](uint32_t oldMode, uint32_t newMode)
    {
        EventRuntime runtime;
        runtime.load(makeBankWithSound(oldMode));
        ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
        runtime.renderBlocks(4);
        if (oldMode != newMode)
            sendLiveUpdate(runtime, makeBankWithSound(newMode));
        runtime.renderBlocks(4);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(40).left();
        return std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; }) - out.begin();
    };
    EXPECT_EQ(countSilentFrames(kStream, kDecoded), countSilentFrames(kDecoded, kDecoded));
    EXPECT_EQ(countSilentFrames(kDecoded, kStream), countSilentFrames(kStream, kStream));
}

// Of two snapshots with the same priority, the one that was started later is applied. This rule must also hold after a
// live update has made the priorities equal.
TEST(LiveUpdate, SnapshotsThatGetEqualPrioritiesKeepTheirOrder)
{
    const auto makeBankWithSnapshots = [](uint32_t firstPriority)
    {
        return makeBank(
            [=](BankDraft &draft)
            {
                constexpr uint32_t kVolumeIndex = 0, kVolumeType = 1;
                draft.bank.masterBus({.output = 0, .properties = {{.index = kVolumeIndex, .type = kVolumeType}}});
                for (const auto &[number, level, priority] : {std::tuple(200u, 0.5f, firstPriority), {300u, 0.25f, 1u}})
                {
                    EventItem snapshotEvent{.number = number, .flags = 3, .inputBus = 0};
                    snapshotEvent.snapshot =
                        draft.bank.snapshot({.entries = {{EventBank::kMasterBus, kVolumeIndex, 20 * std::log10(level)}},
                                             .priority = priority});
                    snapshotEvent.sustainPoints = {0};
                    draft.bank.add(snapshotEvent);
                }
            });
    };
    EventRuntime runtime;
    runtime.load(makeBankWithSnapshots(0));
    for (const uint32_t event : {100, 200, 300})
        EXPECT_EQ(runtime.create(event)->start(), ZIRK_OK);
    for (const auto &[priority, level] : {std::pair(0u, 0.25f), {1u, 0.25f}, {2u, 0.5f}})
    {
        sendLiveUpdate(runtime, makeBankWithSnapshots(priority));
        EXPECT_NEAR(finalLevelOf(runtime.renderBlocks(20)), level * kTone * kSpeakerGain, 1e-4f) << priority;
    }
}
