// Whatever cuts off a sound, the sound ends with a short fade-out and not with a click.
#include "event/hang.h"
#include "support/event_runtime.h"
#include "support/make_sound.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
using Instance = ZIRK::Quorin::EventInstance;
constexpr float kLevel = 0.25f; // value of the samples of most test sounds
// Numbers of the events that PlayingEvent can play.
constexpr uint32_t kBankSoundEvent = 100, kHostSoundEvent = 101;
constexpr uint32_t kSendingEvent = 102; // its sound also reaches a return bus, so it is heard twice
constexpr uint32_t kObjectEvent = 103, kTransmittingEvent = 104; // their sounds do not pass through the buses

// Returns a sound that rises slowly to a constant level. So every sudden step in the output is a fault of the runtime.
Samples slowlyRisingTone()
{
    Samples samples(48000, kLevel);
    for (size_t i = 0; i < 4800; ++i)
        samples[i] = kLevel * float(i) / 4800;
    return samples;
}

// A runtime with the five events above, and an instance of one of them. The test starts the instance.
struct PlayingEvent
{
    EventRuntime runtime;
    ZIRK::Quorin::Bank *eventBank = nullptr;
    Instance *instance = nullptr;
    static inline ZIRK::Sound *sHostSound = nullptr;
    static inline int sReturnedSounds = 0; // how many sounds the runtime has given back to the host

    explicit PlayingEvent(uint32_t eventNumber)
    {
        EventBank mixer, bank; // two banks, so that the buses stay when the events are unloaded
        mixer.bankID = 9;
        EventItem bankSoundEvent{.number = kBankSoundEvent}, hostSoundEvent{.number = kHostSoundEvent};
        const uint32_t track = bank.track(bankSoundEvent, {});
        bankSoundEvent.triggered = {
            {bank.instrument(bank.waveform({slowlyRisingTone(), 1}), bankSoundEvent, {.track = track}), 0, 48000}};
        hostSoundEvent.triggered = {{bank.programmer("line", hostSoundEvent), 0, 48000}};
        EventItem sendingEvent{.number = kSendingEvent};
        sendingEvent.effects = {bank.send(mixer.returnBus("bus:/Hall", {.number = 500}), 1)};
        sendingEvent.triggered = {{bank.instrument(bank.waveform({slowlyRisingTone(), 1}), sendingEvent), 0, 48000}};
        bank.add(sendingEvent);
        constexpr uint32_t kObjectPanEffect = 35, kTransceiverEffect = 34; // numbers of the effects in bank files
        EventItem objectEvent{.number = kObjectEvent}, transmittingEvent{.number = kTransmittingEvent};
        objectEvent.effects = {bank.effect(kObjectPanEffect, {})};
        transmittingEvent.effects = {bank.effect(kTransceiverEffect, {bytes(2u, true)})}; // true: transmits
        for (EventItem *each : {&objectEvent, &transmittingEvent})
        {
            each->triggered = {{bank.instrument(bank.waveform({slowlyRisingTone(), 1}), *each), 0, 48000}};
            bank.add(*each);
        }
        bank.add(bankSoundEvent);
        bank.add(hostSoundEvent);
        runtime.load(mixer);
        eventBank = runtime.load(bank);
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        ZIRK::DSP *receiver = nullptr; // released with the engine
        ZIRK::ChannelGroup *master = nullptr;
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_TRANSCEIVER, &receiver), ZIRK_OK);
        EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
        EXPECT_EQ(master->addDSP(0, receiver), ZIRK_OK);
        sHostSound = makeSound(engine, mono(slowlyRisingTone()), ZIRK_DEFAULT);
        sReturnedSounds = 0;
        instance = runtime.create(eventNumber);
        EXPECT_EQ(instance->setCallback(provideSound,
                                        ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND | ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND),
                  ZIRK_OK);
    }
    // An event callback. Gives the host's sound to the instrument that asks for it, and counts the sounds that the
    // runtime returns.
    static ZIRK_RESULT provideSound(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
    {
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND)
            static_cast<ZIRK_QUORIN_HOST_SOUND *>(parameters)->sound = sHostSound;
        else
            ++sReturnedSounds;
        return ZIRK_OK;
    }
};

// Something that cuts off the sound of an event.
struct Cut
{
    const char *name;
    std::function<ZIRK_RESULT(PlayingEvent &)> cutOff;
    bool endsSound; // false if the event starts again and is heard at the end
};
const Cut kStop = {"stop", [](PlayingEvent &playing) { return playing.instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE); },
                   true};

// Plays an event and cuts it off. Checks that the output has no step that is larger than in a short fade.
void expectShortFade(uint32_t eventNumber, const Cut &cut)
{
    // A fade lasts 64 frames, so a linear fade changes the level by 1/64 in each frame. The limit is twice as high,
    // because some fades are curved, and two sounds may fade at the same time.
    SCOPED_TRACE(cut.name + (" " + std::to_string(eventNumber)));
    PlayingEvent playing(eventNumber);
    ASSERT_EQ(playing.instance->start(), ZIRK_OK);
    Samples out = playing.runtime.renderBlocks(20).left();
    const float level = out.back();
    ASSERT_GT(level, (eventNumber == kSendingEvent ? 1.9f : 0.9f) * kLevel * kSpeakerGain);
    ASSERT_EQ(cut.cutOff(playing), ZIRK_OK);
    const Samples after = playing.runtime.renderBlocks(cut.endsSound ? 4 : 20).left();
    out.insert(out.end(), after.begin(), after.end());
    EXPECT_LT(largestStep(out), 2.1f * kLevel * kSpeakerGain / 64);
    EXPECT_NEAR(out.back(), cut.endsSound ? 0 : level, 1e-4f);
}
} // namespace

TEST(Cuts, TheSoundFadesOutBrieflyAtARestartStopOrUnload)
{
    const Cut cuts[] = {
        {"start again", [](PlayingEvent &playing) { return playing.instance->start(); }, false},
        {"stop and start again",
         [](PlayingEvent &playing)
         {
             EXPECT_EQ(kStop.cutOff(playing), ZIRK_OK);
             return playing.instance->start();
         },
         false},
        {"start again and set the pitch to 0",
         [](PlayingEvent &playing)
         {
             EXPECT_EQ(playing.instance->start(), ZIRK_OK);
             return playing.instance->setPitch(0);
         },
         true},
        kStop,
        {"unload", [](PlayingEvent &playing) { return playing.eventBank->unload(); }, true},
    };
    for (const uint32_t eventNumber : {kBankSoundEvent, kHostSoundEvent, kSendingEvent})
        for (const Cut &cut : cuts)
            expectShortFade(eventNumber, cut);
}

TEST(Cuts, ASoundOfAnUnloadedBankFadesOutAtTheVolumeOfItsBus)
{
    EventBank mixer, gameLevel;
    gameLevel.section("level");
    gameLevel.bankID = 2;
    gameLevel.inputBus(10, mixer.groupBus("bus:/Game", {.volume = -20}));
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{gameLevel.instrument(gameLevel.waveform(constant(0.5f, 48000)), event), 0, 48000}};
    gameLevel.add(event);
    EventRuntime runtime;
    runtime.load(mixer);
    ZIRK::Quorin::Bank *loadedBank = runtime.load(gameLevel);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const float valueBeforeUnload = runtime.renderBlocks(20).left().back();
    EXPECT_NEAR(valueBeforeUnload, 0.05f * kSpeakerGain, 1e-4f);
    EXPECT_EQ(loadedBank->unload(), ZIRK_OK);
    const Samples afterUnload = runtime.renderBlocks(4).left();
    EXPECT_LE(*std::max_element(afterUnload.begin(), afterUnload.end()), valueBeforeUnload);
}

TEST(Cuts, TheReverbOfAnUnloadedBusFadesOut)
{
    EventBank bank;
    constexpr uint32_t kReverbEffect = 19; // number of the effect in bank files
    const uint32_t reverb = bank.effect(kReverbEffect, {bytes(0u, 3000.0f)}, {.wetLevel = 0});
    bank.inputBus(10, bank.groupBus("bus:/Game", {.effects = {reverb}}));
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{bank.instrument(bank.waveform(sine(400, 48000, 4800, 0.5f)), event), 0, 4800}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(47);
    Samples out = runtime.renderBlocks(1).left();
    const float largestStepBeforeUnload = largestStep(out);
    const size_t unloadFrame = out.size();
    EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
    const Samples afterUnload = runtime.renderBlocks(1).left();
    out.insert(out.end(), afterUnload.begin(), afterUnload.end());
    EXPECT_GT(largestStepBeforeUnload, 0);
    for (size_t i = unloadFrame; i < out.size(); ++i)
        ASSERT_LT(std::abs(out[i] - out[i - 1]), 1.5f * largestStepBeforeUnload) << i - unloadFrame;
}

// The inner event has no end of its own. The runtime cuts the inner event off at the end of its clip.
TEST(Cuts, AnInnerEventEndsInAShortFadeAtTheEndOfItsClip)
{
    struct
    {
        const char *what;
        bool hasSend = false;      // the inner event also sends to a return bus, before its fader
        int hangBlocks = 0;        // length of a hang of the game
        bool isInPlaylist = false; // the inner event is in a playlist whose volume changes all the time
        float delayMs = 0;         // if not 0, a sound replaces the inner event, and its delay is longer than its clip
        bool hasRelease = false;   // the inner event's sound has a release, which still lasts when the clip ends
    } const cases[] = {{.what = "with a send", .hasSend = true},
                       {.what = "during a hang", .hangBlocks = 40},
                       {.what = "in a playlist", .isInPlaylist = true},
                       {.what = "with a delayed start during a hang", .hangBlocks = 40, .delayMs = 100},
                       {.what = "during its release", .hasRelease = true}};
    for (const auto &[what, hasSend, hangBlocks, isInPlaylist, delayMs, hasRelease] : cases)
    {
        SCOPED_TRACE(what);
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        if (hasSend)
            inner.effects = {bank.send(bank.returnBus("bus:/Hall", {}), 0)};
        InstrumentItem item{.loopCount = -1, .number = bank.next()};
        if (hasRelease)
            item.properties = {{.index = 0, .modulators = {bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, 500, 0)}}};
        const uint32_t tone = bank.instrument(bank.waveform(constant(kLevel, 9600)), inner, item);
        if (hasRelease)
            inner.timeLocked = {{tone, 0, 20000}};
        else
            inner.instruments = {tone};
        bank.add(inner);
        uint32_t instrument = bank.nested(200, outer, {.isEntry = isInPlaylist});
        if (isInPlaylist)
        {
            InstrumentItem playlist{.number = bank.next()};
            playlist.properties = {{.index = 0, .modulators = {bank.oscillator(playlist.number, 0, 0, 3, 6)}}};
            instrument = bank.multi({instrument}, outer, 0, playlist);
        }
        if (delayMs)
            instrument = bank.instrument(bank.waveform(constant(kLevel, 9600)), outer,
                                         {.loopCount = -1, .minimumDelay = delayMs, .maximumDelay = delayMs});
        outer.timeLocked = {{bank.silence(-1, outer), 0, 96000}}; // so that the outer event continues
        const uint32_t start = delayMs ? 20000 : 0, end = 24100;
        (isInPlaylist ? outer.triggered : outer.timeLocked).push_back({instrument, start, end - start});
        bank.add(outer);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(34);
        simulateHang(runtime, hangBlocks);
        const Samples out = runtime.renderBlocks(40).left();
        EXPECT_GT(out.front(), 0.4f * kLevel);
        EXPECT_EQ(out.back(), 0);
        EXPECT_LT(largestStep(out), 2.1f * kLevel / 64);
    }
}

// If a playlist has a low pitch, its clock runs slower than the event's clock. So until the playlist is cut off, its
// own clock advances by fewer samples than the event's clock.
TEST(Cuts, APlaylistEndsInAShortFadeAtAnyPitch)
{
    for (const float pitch : {0.0f, -3.0f, -24.0f})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t onLayout = bank.parameter({.name = "On", .value = 1});
        const uint32_t entry =
            bank.instrument(bank.waveform(constant(kLevel, 9600)), event, {.loopCount = -1, .isEntry = true});
        const uint32_t playlist = bank.multi(
            {entry}, event, 0,
            {.pitch = pitch, .flags = 1, .conditions = EventBank::within(bank.parameterOf(onLayout), 0.5f, 1)});
        event.parameters = {bank.use(bank.parameterOf(onLayout), {}, {playlist})};
        event.sustainPoints = {480}; // the event stays here
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(instance->setParameterByName("On", 0), ZIRK_OK);
        const Samples out = runtime.renderBlocks(10).left();
        EXPECT_NEAR(out.front(), kLevel * kSpeakerGain, 1e-4f);
        EXPECT_EQ(out.back(), 0);
        EXPECT_LT(largestStep(out), 1.1f * kLevel * kSpeakerGain / 64) << pitch;
    }
}

// Each new volume takes effect at the start of a block. A block may start in the middle of the fade-out.
TEST(Cuts, ASoundEndsInAShortFadeWhileItsVolumeFalls)
{
    constexpr uint32_t kGainProperty = 4, kMultiplyCurves = 4, kFallTicks = 240; // the volume falls to 0 in this time
    for (const uint32_t framesIntoBlock : {8, 32, 56}) // where the sound ends, counted from the start of a block
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t instrument = bank.next(), end = 40 * 512 + framesIntoBlock;
        event.curves = {bank.curve(instrument, kGainProperty, {{float(end - kFallTicks), 1}, {float(end), 0}}, true)};
        bank.instrument(bank.waveform(constant(kLevel, 48000)), event,
                        {.flags = 1,
                         .properties = {{.index = kGainProperty, .curves = event.curves, .method = kMultiplyCurves}},
                         .number = instrument});
        event.triggered = {{instrument, 0, end}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        const Samples out = runtime.renderBlocks(40).left();
        EXPECT_EQ(out.back(), 0);
        EXPECT_LT(largestStep(out), 2.1f * kLevel * kSpeakerGain / 64) << framesIntoBlock;
    }
}

// The sound is like that of a motor that is switched off: its release only lowers the pitch. So the sound still has its
// full level when the release ends.
TEST(Cuts, ASoundEndsInAShortFadeAfterItsRelease)
{
    constexpr uint32_t kPitchProperty = 1;
    EventBank bank;
    EventItem event{.number = 100};
    InstrumentItem item{.loopCount = -1, .number = bank.next()};
    item.properties = {{.index = kPitchProperty,
                        .modulators = {bank.envelope(item.number, kPitchProperty, 0, 0, 0, 0, 0, 0, 100, -12)}}};
    event.triggered = {{bank.instrument(bank.waveform(constant(kLevel, 9600)), event, item), 0, 20000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(80).left();
    EXPECT_NEAR(out[20000 + 4000], kLevel * kSpeakerGain, 1e-4f);
    EXPECT_EQ(out.back(), 0);
    EXPECT_LT(largestStep({out.begin() + 1, out.end()}), 2.1f * kLevel * kSpeakerGain / 64);
}

// An oscillator changes the pitch of the playlist, and with it the speed of the playlist's clock. So when the runtime
// schedules the end of the playlist, this clock runs at another speed than when the end is heard.
TEST(Cuts, APlaylistEndsInAShortFadeWhileItsPitchChanges)
{
    for (uint32_t length = 12000; length < 36000; length += 2000)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t playlist = bank.next(), pitchOscillator = bank.oscillator(playlist, 1, 0, 2, 3);
        const uint32_t entry = bank.instrument(bank.waveform(constant(kLevel, 48000)), event, {.isEntry = true});
        bank.multi({entry}, event, 0,
                   {.properties = {{.index = 1, .modulators = {pitchOscillator}}}, .number = playlist});
        event.timeLocked = {{playlist, 0, length}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        const Samples out = runtime.renderBlocks(70).left();
        EXPECT_NEAR(out.front(), kLevel * kSpeakerGain, 1e-4f);
        // The fade ends with the clip.
        const auto lastSound = std::find_if(out.rbegin(), out.rend(), [](float sample) { return sample != 0; });
        EXPECT_EQ(out.rend() - lastSound, length - 10 * 512);
        EXPECT_LT(largestStep(out), 1.1f * kLevel * kSpeakerGain / 64) << length;
    }
}

// At its first pitch, the inner event ends shortly before its clip, so it needs no fade-out there. Then its pitch
// falls, and the event would last longer than the clip.
TEST(Cuts, AnInnerEventEndsInAShortFadeIfItsPitchFallsBeforeTheEndOfItsClip)
{
    constexpr uint32_t kLength = 16100, kFade = 500;
    Samples tone = constant(kLevel, kLength);
    for (uint32_t i = 0; i < kFade; ++i)
        tone[i] = tone[kLength - 1 - i] = kLevel * float(i) / kFade;
    for (const int blocksBeforeEnd : {2, 4, 7})
    {
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        inner.timeLocked = {{bank.instrument(bank.waveform(tone), inner), 0, kLength}};
        bank.add(inner);
        const uint32_t nested = bank.next(), curve = bank.curve(nested, 1, {{0, -12}, {1, 0}});
        bank.nested(200, outer, {.properties = {{.index = 1, .curves = {curve}}}, .number = nested});
        outer.timeLocked = {{nested, 0, kLength + 38}};
        outer.parameters = {bank.parameter({.name = "Speed", .value = 1}, {curve})};
        bank.add(outer);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(32 - blocksBeforeEnd);
        EXPECT_EQ(instance->setParameterByName("Speed", 0), ZIRK_OK);
        const Samples out = runtime.renderBlocks(20).left();
        EXPECT_NEAR(out.front(), kLevel * kSpeakerGain, 1e-3f);
        EXPECT_EQ(out.back(), 0);
        EXPECT_LT(largestStep(out), 1.1f * kLevel * kSpeakerGain / 64) << blocksBeforeEnd;
    }
}

// The next entry is scheduled for the time at which the current entry would end at its old pitch. The waveform itself
// begins and ends with a fade, so a click can only come from an entry that is cut off or starts late.
TEST(Cuts, TheNextPlaylistEntryStartsWithoutAClickWhileThePitchChanges)
{
    for (int length = 9000; length < 17000; length += 1000)
    {
        Samples sound = constant(kLevel, length);
        constexpr int kFade = 200;
        for (int i = 0; i < kFade; ++i)
            sound[size_t(i)] = sound[size_t(length - 1 - i)] = kLevel * float(i) / kFade;
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t entry = bank.next(), pitchOscillator = bank.oscillator(entry, 1, 0, 2, 3);
        bank.instrument(
            bank.waveform(sound), event,
            {.isEntry = true, .properties = {{.index = 1, .modulators = {pitchOscillator}}}, .number = entry});
        event.triggered = {{bank.multi({entry}, event, 0, {.loopCount = 3}), 0, 48000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_LT(largestStep(runtime.renderBlocks(150).left()), 1.1f * kLevel * kSpeakerGain / 64) << length;
    }
}

// The start of the next entry is scheduled already when the pitch of the first one falls by an octave. The first entry
// is then still heard when the next one begins. It may be a playlist itself.
TEST(Cuts, APlaylistEntryEndsInAShortFadeIfItsPitchFallsBeforeTheNextEntry)
{
    constexpr int kLength = 16000, kFade = 500;
    Samples tone = constant(kLevel, kLength);
    for (int i = 0; i < kFade; ++i)
        tone[size_t(i)] = tone[size_t(kLength - 1 - i)] = kLevel * float(i) / kFade;
    for (const bool isPlaylist : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t waveform = bank.waveform(tone), entry = bank.next(),
                       curve = bank.curve(entry, 1, {{0, -13}, {1, -1}});
        const InstrumentItem item = {.isEntry = true, .properties = {{.index = 1, .curves = {curve}}}, .number = entry};
        if (isPlaylist)
            bank.multi({bank.instrument(waveform, event, {.isEntry = true})}, event, 0, item);
        else
            bank.instrument(waveform, event, item);
        event.triggered = {{bank.multi({entry}, event, 0, {.loopCount = 1}), 0, 96000}};
        event.parameters = {bank.parameter({.name = "Speed", .value = 1}, {curve})};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(31);
        EXPECT_EQ(instance->setParameterByName("Speed", 0), ZIRK_OK);
        const Samples out = runtime.renderBlocks(20).left();
        EXPECT_NEAR(out.front(), kLevel * kSpeakerGain, 1e-3f);
        EXPECT_LT(largestStep(out), 1.1f * kLevel * kSpeakerGain / 64) << isPlaylist;
    }
}

// When the playlist starts, it is known already that it will be stopped during the first repetition of its endless
// loop. Then the pitch rises, so this repetition ends earlier.
TEST(Cuts, ALoopInAStoppedPlaylistPlaysToItsEndAfterAChangeOfPitch)
{
    constexpr uint32_t kStreaming = 2;
    constexpr int kLength = 4800, kFade = 500;
    Samples tone = constant(kLevel, kLength);
    for (int i = 0; i < kFade; ++i)
        tone[size_t(i)] = tone[size_t(kLength - 1 - i)] = kLevel * float(i) / kFade;
    EventBank bank;
    EventItem event{.number = 100, .schedulingMode = kStreaming};
    const uint32_t loop = bank.next(), curve = bank.curve(loop, 1, {{0, 0}, {1, 7}});
    bank.instrument(
        bank.waveform(tone), event,
        {.loopCount = -1, .isEntry = true, .properties = {{.index = 1, .curves = {curve}}}, .number = loop});
    event.triggered = {{bank.multi({loop}, event, 0, {.loopCount = -1}), 0, 2400}};
    event.parameters = {bank.parameter({.name = "Speed", .value = 0}, {curve})};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(instance->setParameterByName("Speed", 1), ZIRK_OK);
    const Samples out = runtime.renderBlocks(60).left();
    EXPECT_NEAR(*std::max_element(out.begin(), out.end()), kLevel * kSpeakerGain, 1e-3f);
    EXPECT_LT(largestStep(out), 1.1f * kLevel * kSpeakerGain / 64);
}

// The loop in the inner event plays its release while the next entry begins. It must also end: while it plays, the
// outer event doesn't stop.
TEST(Cuts, TheReleaseOfAPlaylistEntryIsHeardToItsEndAtAnyPitch)
{
    for (const float pitch : {0.0f, -3.0f, 3.0f})
    {
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        const uint32_t loop = bank.next();
        bank.instrument(
            bank.waveform(constant(kLevel, 4800)), inner,
            {.loopCount = -1,
             .properties = {{.index = 0, .modulators = {bank.envelope(loop, 0, 0, 0, 0, 0, 0, 0, 200, -80)}}},
             .number = loop});
        inner.timeLocked = {{loop, 0, 9600}};
        bank.add(inner);
        const uint32_t entry =
            bank.multi({bank.nested(200, outer, {.isEntry = true})}, outer, 0, {.pitch = pitch, .isEntry = true});
        outer.triggered = {{bank.multi({entry}, outer, 0, {.loopCount = 1}), 0, 48000}};
        bank.add(outer);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        const Samples out = runtime.renderBlocks(120).left();
        float largestDrop = 0; // the sounds begin at their full level, so only drops are faults
        for (size_t i = 1; i < out.size(); ++i)
            largestDrop = std::max(largestDrop, out[i - 1] - out[i]);
        EXPECT_LT(largestDrop, 1.1f * kLevel * kSpeakerGain / 64) << pitch;
        ZIRK_QUORIN_PLAYBACK_STATE state;
        EXPECT_EQ(instance->getPlaybackState(&state), ZIRK_OK);
        EXPECT_EQ(state, ZIRK_QUORIN_PLAYBACK_STOPPED) << pitch;
    }
}

// The playlist is heard again at the new position while the old one fades out. A playlist in it has a clock of its own,
// which runs at half speed.
TEST(Cuts, APlaylistFadesOutInTimeAtASeekWhenItsEntryHasALowPitch)
{
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t sound =
        bank.instrument(bank.waveform(constant(kLevel, 96000)), event, {.loopCount = -1, .isEntry = true});
    const uint32_t entry = bank.multi({sound}, event, 0, {.pitch = -12, .isEntry = true});
    event.timeLocked = {{bank.multi({entry}, event), 0, 96000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(30);
    EXPECT_EQ(instance->setTimelinePosition(1000), ZIRK_OK);
    const Samples out = runtime.renderBlocks(30).left();
    EXPECT_NEAR(out.back(), kLevel * kSpeakerGain, 1e-3f);
    // The playlist and its entry fade out at the same time, so the steps are up to twice as large as in one fade.
    EXPECT_LT(largestStep(out), 2.1f * kLevel * kSpeakerGain / 64);
}

// The end of a short sound is scheduled together with its start. Two of the sounds are shorter than a fade-out, which
// lasts 64 frames.
TEST(Cuts, AShortSoundKeepsItsVolumeUntilItsFade)
{
    for (const int length : {4000, 60, 16})
    {
        EventBank bank;
        EventItem event{.number = 100};
        event.triggered = {{bank.instrument(bank.waveform(constant(kLevel, 9600)), event, {.volume = -12, .flags = 1}),
                            0, uint32_t(length)}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(9).left();
        const float level = kLevel * kSpeakerGain * std::pow(10.0f, -12.0f / 20);
        for (int i = 0; i < length; ++i)
            ASSERT_NEAR(out[size_t(i)], level * std::min(float(length - i) / 64, 1.0f), 1e-4f) << length << ", " << i;
        EXPECT_EQ(out[size_t(length)], 0);
    }
}

TEST(Cuts, ASoundIsNotHeardIfItsWholeClipPassesDuringAHang)
{
    for (const bool isPlaylist : {false, true})
    {
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        const uint32_t waveform = bank.waveform(constant(kLevel, 9600));
        inner.instruments = {bank.instrument(waveform, inner, {.loopCount = -1})};
        bank.add(inner);
        const uint32_t entry = bank.instrument(waveform, outer, {.loopCount = -1, .isEntry = true});
        outer.timeLocked = {{bank.silence(-1, outer), 0, 96000},
                            {isPlaylist ? bank.multi({entry}, outer) : bank.nested(200, outer), 14000, 2000}};
        bank.add(outer);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(15);
        simulateHang(runtime, 40);
        EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0) << isPlaylist;
    }
}

// The end of the loop's clip passes while the game hangs. The waveform is silent only at its start and its end. So the
// current repetition must play to its end, without a cut.
TEST(Cuts, ALoopWhoseClipEndsDuringAHangPlaysItsLastRepetitionToTheEnd)
{
    constexpr int kLoopFrames = 9000;
    Samples swell(kLoopFrames);
    for (int i = 0; i < kLoopFrames; ++i)
        swell[size_t(i)] = kLevel * std::sin(3.14159f * float(i) / kLoopFrames);
    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(bank.waveform(swell), event, {.loopCount = -1}), 0, 12000}};
    event.timeLocked = {{bank.silence(-1, event), 0, 96000}};
    bank.add(event);
    for (const int hangBlocks : {30, 41})
    {
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        simulateHang(runtime, hangBlocks);
        const Samples out = runtime.renderBlocks(40).left();
        EXPECT_GT(peak(out), 0.1f * kLevel);
        EXPECT_EQ(out.back(), 0);
        EXPECT_LT(largestStep(out), 4 * kLevel / kLoopFrames) << hangBlocks;
    }
}

TEST(Cuts, AnInnerEventOfAFadedOutPlaylistStaysSilent)
{
    EventBank bank;
    EventItem inner{.number = 200}, outer{.number = 100};
    inner.instruments = {bank.instrument(bank.waveform(constant(kLevel, 9600)), inner, {.loopCount = -1})};
    bank.add(inner);
    InstrumentItem playlist{.loopCount = -1, .number = bank.next()};
    constexpr float kReleaseMs = 100;
    playlist.properties = {
        {.index = 0, .modulators = {bank.envelope(playlist.number, 0, 0, 0, 0, 0, 0, 0, kReleaseMs, -80)}}};
    outer.triggered = {{bank.multi({bank.nested(200, outer, {.isEntry = true})}, outer, 0, playlist), 0, 9600}};
    outer.timeLocked = {{bank.silence(-1, outer), 0, 96000}};
    bank.add(outer);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_GT(runtime.renderBlocks(20).left().back(), 0.4f * kLevel);
    runtime.renderBlocks(9);
    const Samples after = runtime.renderBlocks(20).left();
    EXPECT_LT(*std::max_element(after.begin(), after.end()), 0.001f);
}

// The mixer fades out a sound that is disconnected from a bus. The sounds of these two events do not pass through the
// buses, so the instruments themselves must fade out their sounds.
TEST(Cuts, ObjectsAndTransmittedSoundsEndInAShortFade)
{
    for (const uint32_t eventNumber : {kObjectEvent, kTransmittingEvent})
        expectShortFade(eventNumber, kStop);
}
