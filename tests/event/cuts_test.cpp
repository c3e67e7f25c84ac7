// Sounds that are cut off, in whatever way, end with a short fade and never with a click.
#include "event/hang.h"
#include "support/event_runtime.h"
#include "support/make_sound.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
using Instance = ZIRK::Quorin::EventInstance;
constexpr float kLevel = 0.25f;
constexpr uint32_t kBankSound = 100, kHostSound = 101;
constexpr uint32_t kSentSound = 102;                  // also sent to a return bus, so it is heard twice
constexpr uint32_t kObject = 103, kTransmitted = 104; // do not pass through the buses
const float kSide = std::sqrt(0.5f);                  // gain of a mono sound in each stereo speaker

// Rises slowly to a constant level, so that every sudden step in the output is a fault of the runtime.
Samples slowRise()
{
    Samples samples(48000, kLevel);
    for (size_t i = 0; i < 4800; ++i)
        samples[i] = kLevel * float(i) / 4800;
    return samples;
}

// A runtime with all these events, and an instance of one of them.
struct PlayingEvent
{
    EventRuntime runtime;
    ZIRK::Quorin::Bank *eventBank = nullptr;
    Instance *instance = nullptr;
    static inline ZIRK::Sound *sHostsSound = nullptr;
    static inline int sReturned = 0;

    explicit PlayingEvent(uint32_t event)
    {
        EventBank mixer, bank; // two banks, so that the buses stay when the events are unloaded
        mixer.bankID = 9;
        EventItem fromBank{.number = kBankSound}, fromHost{.number = kHostSound};
        const uint32_t track = bank.track(fromBank, {});
        fromBank.triggered = {{bank.instrument(bank.waveform({slowRise(), 1}), fromBank, {.track = track}), 0, 48000}};
        fromHost.triggered = {{bank.programmer("line", fromHost), 0, 48000}};
        EventItem sent{.number = kSentSound};
        sent.effects = {bank.send(mixer.returnBus("bus:/Hall", {.number = 500}), 1)};
        sent.triggered = {{bank.instrument(bank.waveform({slowRise(), 1}), sent), 0, 48000}};
        bank.add(sent);
        constexpr uint32_t kObjectPan = 35, kTransceiver = 34;
        EventItem object{.number = kObject}, transmitted{.number = kTransmitted};
        object.effects = {bank.effect(kObjectPan, {})};
        transmitted.effects = {bank.effect(kTransceiver, {bytes(2u, true)})};
        for (EventItem *each : {&object, &transmitted})
        {
            each->triggered = {{bank.instrument(bank.waveform({slowRise(), 1}), *each), 0, 48000}};
            bank.add(*each);
        }
        bank.add(fromBank);
        bank.add(fromHost);
        runtime.load(mixer);
        eventBank = runtime.load(bank);
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        ZIRK::DSP *receiver = nullptr; // released with the engine
        ZIRK::ChannelGroup *master = nullptr;
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_TRANSCEIVER, &receiver), ZIRK_OK);
        EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
        EXPECT_EQ(master->addDSP(0, receiver), ZIRK_OK);
        sHostsSound = makeSound(engine, mono(slowRise()), ZIRK_DEFAULT);
        sReturned = 0;
        instance = runtime.create(event);
        EXPECT_EQ(instance->setCallback(provideSound,
                                        ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND | ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND),
                  ZIRK_OK);
    }
    static ZIRK_RESULT provideSound(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
    {
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND)
            static_cast<ZIRK_QUORIN_HOST_SOUND *>(parameters)->sound = sHostsSound;
        else
            ++sReturned;
        return ZIRK_OK;
    }
};

// Something that cuts off the sound of an event.
struct Cut
{
    const char *what;
    std::function<ZIRK_RESULT(PlayingEvent &)> act;
    bool endsSound;
};
const Cut kStop = {"stop", [](PlayingEvent &playing) { return playing.instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE); },
                   true};

void expectShortFade(uint32_t event, const Cut &cut)
{
    SCOPED_TRACE(cut.what + (" " + std::to_string(event)));
    PlayingEvent playing(event);
    ASSERT_EQ(playing.instance->start(), ZIRK_OK);
    Samples out = playing.runtime.renderBlocks(20).left();
    const float level = out.back();
    ASSERT_GT(level, (event == kSentSound ? 1.9f : 0.9f) * kLevel * kSide); // the return bus doubles the level
    ASSERT_EQ(cut.act(playing), ZIRK_OK);
    const Samples after = playing.runtime.renderBlocks(cut.endsSound ? 4 : 20).left();
    out.insert(out.end(), after.begin(), after.end());
    float largest = 0;
    for (size_t i = 1; i < out.size(); ++i)
        largest = std::max(largest, std::abs(out[i] - out[i - 1]));
    EXPECT_LT(largest, 2.1f * kLevel * kSide / 64);
    EXPECT_NEAR(out.back(), cut.endsSound ? 0 : level, 1e-4f);
}
} // namespace

TEST(Cuts, ARestartStopOrUnloadEndsInAShortFade)
{
    const Cut cuts[] = {
        {"start again", [](PlayingEvent &playing) { return playing.instance->start(); }, false},
        {"stop and start again",
         [](PlayingEvent &playing)
         {
             EXPECT_EQ(kStop.act(playing), ZIRK_OK);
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
    for (const uint32_t event : {kBankSound, kHostSound, kSentSound})
        for (const Cut &cut : cuts)
            expectShortFade(event, cut);
}

TEST(Cuts, ASoundOfAnUnloadedBankFadesOutAtTheVolumeOfItsBus)
{
    EventBank mixer, level;
    level.section("level");
    level.bankID = 2;
    level.inputBus(10, mixer.groupBus("bus:/Game", {.volume = -20}));
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{level.instrument(level.waveform(constant(0.5f, 48000)), event), 0, 48000}};
    level.add(event);
    EventRuntime runtime;
    runtime.load(mixer);
    ZIRK::Quorin::Bank *loaded = runtime.load(level);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const float before = runtime.renderBlocks(20).left().back();
    EXPECT_NEAR(before, 0.05f * kSide, 1e-4f);
    EXPECT_EQ(loaded->unload(), ZIRK_OK);
    const Samples after = runtime.renderBlocks(4).left();
    EXPECT_LE(*std::max_element(after.begin(), after.end()), before);
}

TEST(Cuts, TheReverbOfAnUnloadedBusFadesOut)
{
    EventBank bank;
    constexpr uint32_t kReverb = 19;
    const uint32_t hall = bank.effect(kReverb, {bytes(0u, 3000.0f)}, {.wetLevel = 0});
    bank.inputBus(10, bank.groupBus("bus:/Game", {.effects = {hall}}));
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{bank.instrument(bank.waveform(sine(400, 48000, 4800, 0.5f)), event), 0, 4800}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(47);
    Samples out = runtime.renderBlocks(1).left();
    const size_t end = out.size();
    EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
    const Samples after = runtime.renderBlocks(1).left();
    out.insert(out.end(), after.begin(), after.end());
    float largestStepBefore = 0;
    for (size_t i = 1; i < end; ++i)
        largestStepBefore = std::max(largestStepBefore, std::abs(out[i] - out[i - 1]));
    EXPECT_GT(largestStepBefore, 0);
    for (size_t i = end; i < out.size(); ++i)
        ASSERT_LT(std::abs(out[i] - out[i - 1]), 1.5f * largestStepBefore) << i - end;
}

// The inner event has no end of its own. It is cut off at the end of its clip, the span of the outer timeline in which
// it plays.
TEST(Cuts, AnInnerEventEndsInAShortFadeAtTheEndOfItsClip)
{
    struct
    {
        const char *what;
        bool sends = false;      // the inner event also sends to a return bus, before its fader
        int hang = 0;            // length of a hang of the game, in blocks
        bool moves = false;      // the inner event is in a playlist whose volume moves
        float delay = 0;         // the start is delayed by this many ms, beyond the end of the clip
        bool hasRelease = false; // the sound has a release that lasts longer than the inner event's timeline
    } const cases[] = {{.what = "with a send", .sends = true},
                       {.what = "during a hang", .hang = 40},
                       {.what = "in a playlist", .moves = true},
                       {.what = "with a delayed start during a hang", .hang = 40, .delay = 100},
                       {.what = "during its release", .hasRelease = true}};
    for (const auto &[what, sends, hang, moves, delay, hasRelease] : cases)
    {
        SCOPED_TRACE(what);
        EventBank bank;
        EventItem drone{.number = 200}, scene{.number = 100};
        if (sends)
            drone.effects = {bank.send(bank.returnBus("bus:/Hall", {}), 0)};
        InstrumentItem item{.loopCount = -1, .number = bank.next()};
        if (hasRelease)
            item.properties = {{.index = 0, .modulators = {bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, 500, 0)}}};
        const uint32_t tone = bank.instrument(bank.waveform(constant(kLevel, 9600)), drone, item);
        if (hasRelease)
            drone.timeLocked = {{tone, 0, 20000}};
        else
            drone.instruments = {tone};
        bank.add(drone);
        uint32_t clip = bank.nested(200, scene, {.isEntry = moves});
        if (moves)
        {
            InstrumentItem playlist{.number = bank.next()};
            playlist.properties = {{.index = 0, .modulators = {bank.oscillator(playlist.number, 0, 0, 3, 6)}}};
            clip = bank.multi({clip}, scene, 0, playlist);
        }
        if (delay)
            clip = bank.instrument(bank.waveform(constant(kLevel, 9600)), scene,
                                   {.loopCount = -1, .minimumDelay = delay, .maximumDelay = delay});
        scene.timeLocked = {{bank.silence(-1, scene), 0, 96000}};
        const uint32_t start = delay ? 20000 : 0, end = 24100;
        (moves ? scene.triggered : scene.timeLocked).push_back({clip, start, end - start});
        bank.add(scene);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(34);
        simulateHang(runtime, hang);
        const Samples out = runtime.renderBlocks(40).left();
        EXPECT_GT(out.front(), 0.4f * kLevel);
        EXPECT_EQ(out.back(), 0);
        float largest = 0;
        for (size_t i = 1; i < out.size(); ++i)
            largest = std::max(largest, std::abs(out[i] - out[i - 1]));
        EXPECT_LT(largest, 2.1f * kLevel / 64);
    }
}

// The clock of a slow playlist runs slower than the clock of its event, so the time until the cut is shorter on it.
TEST(Cuts, APlaylistEndsInAShortFadeAtAnyPitch)
{
    for (const float pitch : {0.0f, -3.0f, -24.0f})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t isOn = bank.parameter({.name = "On", .value = 1});
        const uint32_t drone =
            bank.instrument(bank.waveform(constant(kLevel, 9600)), event, {.loopCount = -1, .isEntry = true});
        const uint32_t playlist =
            bank.multi({drone}, event, 0,
                       {.pitch = pitch, .flags = 1, .conditions = EventBank::within(bank.parameterOf(isOn), 0.5f, 1)});
        event.parameters = {bank.use(bank.parameterOf(isOn), {}, {playlist})};
        event.sustainPoints = {480};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(instance->setParameterByName("On", 0), ZIRK_OK);
        const Samples out = runtime.renderBlocks(10).left();
        EXPECT_NEAR(out.front(), kLevel * kSide, 1e-4f);
        EXPECT_EQ(out.back(), 0);
        EXPECT_LT(largestStep(out), 1.1f * kLevel * kSide / 64) << pitch;
    }
}

// A new volume takes effect at the start of a block, which may lie in the middle of the fade-out.
TEST(Cuts, ASoundEndsInAShortFadeWhileItsVolumeFalls)
{
    constexpr uint32_t kGain = 4, kProduct = 4, kFall = 240;
    for (const uint32_t framesIntoBlock : {8, 32, 56}) // the sound ends this far from the start of a block
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t number = bank.next(), end = 40 * 512 + framesIntoBlock;
        event.curves = {bank.curve(number, kGain, {{float(end - kFall), 1}, {float(end), 0}}, true)};
        bank.instrument(bank.waveform(constant(kLevel, 48000)), event,
                        {.flags = 1,
                         .properties = {{.index = kGain, .curves = event.curves, .method = kProduct}},
                         .number = number});
        event.triggered = {{number, 0, end}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        const Samples out = runtime.renderBlocks(40).left();
        EXPECT_EQ(out.back(), 0);
        EXPECT_LT(largestStep(out), 2.1f * kLevel * kSide / 64) << framesIntoBlock;
    }
}

// The sound is that of an engine: its release only lowers the pitch. So the sound still has its full level when the
// release ends.
TEST(Cuts, ASoundEndsInAShortFadeAfterItsRelease)
{
    constexpr uint32_t kPitch = 1;
    EventBank bank;
    EventItem event{.number = 100};
    InstrumentItem item{.loopCount = -1, .number = bank.next()};
    item.properties = {
        {.index = kPitch, .modulators = {bank.envelope(item.number, kPitch, 0, 0, 0, 0, 0, 0, 100, -12)}}};
    event.triggered = {{bank.instrument(bank.waveform(constant(kLevel, 9600)), event, item), 0, 20000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(80).left();
    EXPECT_NEAR(out[20000 + 4000], kLevel * kSide, 1e-4f);
    EXPECT_EQ(out.back(), 0);
    EXPECT_LT(largestStep({out.begin() + 1, out.end()}), 2.1f * kLevel * kSide / 64);
}

// The end of the playlist's clip is scheduled while the playlist's clock still runs at another speed.
TEST(Cuts, APlaylistEndsInAShortFadeWhileItsPitchChanges)
{
    for (uint32_t length = 12000; length < 36000; length += 2000)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t playlist = bank.next(), wave = bank.oscillator(playlist, 1, 0, 2, 3);
        const uint32_t entry = bank.instrument(bank.waveform(constant(kLevel, 48000)), event, {.isEntry = true});
        bank.multi({entry}, event, 0, {.properties = {{.index = 1, .modulators = {wave}}}, .number = playlist});
        event.timeLocked = {{playlist, 0, length}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        const Samples out = runtime.renderBlocks(70).left();
        EXPECT_NEAR(out.front(), kLevel * kSide, 1e-4f);
        EXPECT_EQ(out.back(), 0);
        // The playlist and its entry fade out together.
        EXPECT_LT(largestStep(out), 2.1f * kLevel * kSide / 64) << length;
    }
}

// The next entry is scheduled for the time at which the current entry would end at its old pitch. Both entries fade in
// and out by themselves.
TEST(Cuts, APlaylistEntryWithAChangingPitchIsFollowedWithoutAClick)
{
    for (int length = 9000; length < 17000; length += 1000)
    {
        Samples sound = constant(kLevel, length);
        constexpr int kFade = 200;
        for (int i = 0; i < kFade; ++i)
            sound[size_t(i)] = sound[size_t(length - 1 - i)] = kLevel * float(i) / kFade;
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t entry = bank.next(), wave = bank.oscillator(entry, 1, 0, 2, 3);
        bank.instrument(bank.waveform(sound), event,
                        {.isEntry = true, .properties = {{.index = 1, .modulators = {wave}}}, .number = entry});
        event.triggered = {{bank.multi({entry}, event, 0, {.loopCount = 3}), 0, 48000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_LT(largestStep(runtime.renderBlocks(150).left()), 1.1f * kLevel * kSide / 64) << length;
    }
}

// The end of a short sound is scheduled together with its start. The shortest sounds are shorter than a fade-out.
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
        const float level = kLevel * kSide * std::pow(10.0f, -12.0f / 20);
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
        EventItem drone{.number = 200}, scene{.number = 100};
        const uint32_t waveform = bank.waveform(constant(kLevel, 9600));
        drone.instruments = {bank.instrument(waveform, drone, {.loopCount = -1})};
        bank.add(drone);
        const uint32_t entry = bank.instrument(waveform, scene, {.loopCount = -1, .isEntry = true});
        scene.timeLocked = {{bank.silence(-1, scene), 0, 96000},
                            {isPlaylist ? bank.multi({entry}, scene) : bank.nested(200, scene), 14000, 2000}};
        bank.add(scene);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(15);
        simulateHang(runtime, 40);
        EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0) << isPlaylist;
    }
}

// The end of the loop's clip passes while the game hangs. The loop is silent only at its own start and end, so it must
// play on to the end of the current pass.
TEST(Cuts, ALoopWhoseClipEndsDuringAHangFinishesItsPass)
{
    constexpr int kPass = 9000;
    Samples swell(kPass);
    for (int i = 0; i < kPass; ++i)
        swell[size_t(i)] = kLevel * std::sin(3.14159f * float(i) / kPass);
    EventBank bank;
    EventItem scene{.number = 100};
    scene.triggered = {{bank.instrument(bank.waveform(swell), scene, {.loopCount = -1}), 0, 12000}};
    scene.timeLocked = {{bank.silence(-1, scene), 0, 96000}};
    bank.add(scene);
    for (const int hang : {30, 41})
    {
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        simulateHang(runtime, hang);
        const Samples out = runtime.renderBlocks(40).left();
        EXPECT_GT(peak(out), 0.1f * kLevel);
        EXPECT_EQ(out.back(), 0);
        EXPECT_LT(largestStep(out), 4 * kLevel / kPass) << hang;
    }
}

TEST(Cuts, AnInnerEventOfAFadedOutPlaylistStaysSilent)
{
    EventBank bank;
    EventItem drone{.number = 200}, scene{.number = 100};
    drone.instruments = {bank.instrument(bank.waveform(constant(kLevel, 9600)), drone, {.loopCount = -1})};
    bank.add(drone);
    InstrumentItem playlist{.loopCount = -1, .number = bank.next()};
    constexpr float kReleaseMs = 100;
    playlist.properties = {
        {.index = 0, .modulators = {bank.envelope(playlist.number, 0, 0, 0, 0, 0, 0, 0, kReleaseMs, -80)}}};
    scene.triggered = {{bank.multi({bank.nested(200, scene, {.isEntry = true})}, scene, 0, playlist), 0, 9600}};
    scene.timeLocked = {{bank.silence(-1, scene), 0, 96000}};
    bank.add(scene);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_GT(runtime.renderBlocks(20).left().back(), 0.4f * kLevel);
    runtime.renderBlocks(9);
    const Samples after = runtime.renderBlocks(20).left();
    EXPECT_LT(*std::max_element(after.begin(), after.end()), 0.001f);
}

// When a sound leaves a bus, the mixer fades it out. These sounds do not pass through the buses, so their instruments
// must fade them out.
TEST(Cuts, ObjectsAndTransmittedSoundsEndInAShortFade)
{
    for (const uint32_t event : {kObject, kTransmitted})
        expectShortFade(event, kStop);
}
