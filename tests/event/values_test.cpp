// How parameters, modulators, snapshots, buses and VCAs change the sound.
//
// In the test banks, property 0 (`.index = 0`) is the volume of a bus, track or instrument.
#include "playback/modulator.h"
#include "support/event_runtime.h"
#include "support/log_capture.h"

#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 512;
constexpr uint32_t kValue = 2;                         // a property of parameters
constexpr uint32_t kInDecibels = 1;                    // a type of properties
constexpr uint32_t kHostMayStart = 1, kDoesNotEnd = 2; // flags of events

// An event that plays an endless tone (a drone), with its own bank and runtime. Tests add curves and modulators for its
// master track.
struct Drone
{
    EventBank bank;
    EventItem event{.number = 100};
    EventRuntime runtime;
    ZIRK::Quorin::EventInstance *instance = nullptr;

    // Plays the tone, or `instrument` if one is given.
    void start(uint32_t instrument = 0)
    {
        if (!instrument)
            instrument = bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1});
        event.triggered = {{instrument, 0, 48000}};
        event.sustainPoints = {480};
        bank.add(event);
        runtime.load(bank);
        instance = runtime.create(event.number);
        EXPECT_EQ(instance->start(), ZIRK_OK);
    }
    // Renders some blocks, and returns the gain of the tone in the last sample.
    float gain(int blocks = 8) { return runtime.renderBlocks(blocks).left().back() / (0.5f * kSpeakerGain); }
};

float gainOf(float decibels)
{
    return std::pow(10.0f, decibels / 20);
}

// Adds a compressor that follows its sidechain. It works above -60 dB with a ratio of 50, an attack of 1 ms and a
// release of 10 ms.
uint32_t addSideChainCompressor(EventBank &bank)
{
    constexpr uint32_t kCompressor = 18;
    const auto numberParameter = [](float value) { return bytes(0u, value); };
    return bank.effect(kCompressor,
                       {numberParameter(-60), numberParameter(50), numberParameter(1), numberParameter(10),
                        numberParameter(0), bytes(3u, uint16_t(sizeof(int)), 1)},
                       {.hasSideChain = true});
}
} // namespace

TEST(Values, AParameterChangesTheVolumeByItsCurve)
{
    Drone drone;
    const uint32_t curve = drone.bank.curve(drone.event.masterTrack(), 0, {{0, -20}, {10, 0}});
    drone.event.trackProperties = {{.index = 0, .curves = {curve}}};
    drone.event.parameters = {drone.bank.parameter({.name = "Power", .maximum = 10, .value = 1}, {curve})};
    drone.start();
    float value = -1, finalValue = -1;
    EXPECT_EQ(drone.instance->getParameterByName("Power", &value, &finalValue), ZIRK_OK);
    EXPECT_EQ(value, 1);
    EXPECT_EQ(finalValue, 0); // the instance doesn't play yet
    EXPECT_NEAR(drone.gain(), gainOf(-18), 1e-3f);
    EXPECT_EQ(drone.instance->setParameterByName("power", 5), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), gainOf(-10), 1e-3f);
    EXPECT_EQ(drone.instance->setParameterByName("Power", 50), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), 1, 1e-3f);
    EXPECT_EQ(drone.instance->getParameterByName("Power", &value, &finalValue), ZIRK_OK);
    EXPECT_EQ(value, 10);
    EXPECT_EQ(finalValue, 10);
}

TEST(Values, AReadOnlyParameterIsRefusedWithAWarningThatNamesTheCall)
{
    constexpr uint32_t kReadOnly = 0x10, kLabeled = 0x20;
    Drone drone;
    drone.event.parameters = {drone.bank.parameter(
        {.name = "Height", .maximum = 1, .flags = kReadOnly | kLabeled, .labels = {"Low", "High"}})};
    drone.start();
    ZIRK_QUORIN_PARAMETER_DESCRIPTION height;
    ASSERT_EQ(drone.runtime.event(100)->getParameterDescriptionByName("Height", &height), ZIRK_OK);
    ZIRK::Quorin::EventInstance &instance = *drone.instance;
    float value = 1;
    const std::pair<const char *, std::function<ZIRK_RESULT()>> calls[] = {
        {"setParameterByID", [&] { return instance.setParameterByID(height.id, 1); }},
        {"setParameterByIDWithLabel", [&] { return instance.setParameterByIDWithLabel(height.id, "High"); }},
        {"setParameterByName", [&] { return instance.setParameterByName("Height", 1); }},
        {"setParameterByNameWithLabel", [&] { return instance.setParameterByNameWithLabel("Height", "High"); }},
        {"setParametersByIDs", [&] { return instance.setParametersByIDs(&height.id, &value, 1); }},
    };
    for (const auto &[method, call] : calls)
    {
        const LogCapture log(ZIRK_DEBUG_LEVEL_WARNING);
        EXPECT_EQ(call(), ZIRK_ERR_BAD_ARGUMENT);
        EXPECT_TRUE(log.contains("AsyncCommand_eventInstance_" + std::string(method) + "::")) << log.text();
        EXPECT_TRUE(log.contains("Parameter 'Height' is readonly\n")) << log.text();
    }
}

// The clock of a slow track or playlist falls further and further behind the clock of the event. A parameter must still
// take effect immediately.
TEST(Values, AParameterTakesEffectImmediatelyWhateverThePitch)
{
    for (const bool isInPlaylist : {false, true})
    {
        Drone drone;
        const uint32_t instrumentNumber = drone.bank.next(),
                       curve = drone.bank.curve(instrumentNumber, 0, {{0, -20}, {10, 0}});
        const uint32_t tone = drone.bank.waveform(constant(0.5f, 4800));
        InstrumentItem item{
            .loopCount = -1, .properties = {{.index = 0, .curves = {curve}}}, .number = instrumentNumber};
        item.isEntry = isInPlaylist;
        item.track = isInPlaylist ? 0 : drone.bank.track(drone.event, {.pitch = -2});
        uint32_t instrument = drone.bank.instrument(tone, drone.event, item);
        if (isInPlaylist)
            instrument = drone.bank.multi({instrument}, drone.event, 0, {.pitch = -2});
        drone.event.parameters = {drone.bank.parameter({.name = "Power", .maximum = 10}, {curve})};
        drone.start(instrument);
        EXPECT_NEAR(drone.gain(900), gainOf(-20), 1e-3f);
        EXPECT_EQ(drone.instance->setParameterByName("Power", 10), ZIRK_OK);
        EXPECT_NEAR(drone.gain(), 1, 1e-3f) << isInPlaylist;
    }
}

// A global parameter has one value for all events, so no instance can change it.
TEST(Values, GlobalParametersCanOnlyBeSetInTheSystem)
{
    Drone drone;
    constexpr uint32_t kGlobal = 1; // flag of a parameter
    const uint32_t curve = drone.bank.curve(drone.event.masterTrack(), 0, {{0, 0}, {1, -6}});
    drone.event.trackProperties = {{.index = 0, .curves = {curve}}};
    drone.event.parameters = {drone.bank.parameter({.name = "Night", .flags = kGlobal}, {curve})};
    drone.start();
    EXPECT_NEAR(drone.gain(), 1, 1e-3f);
    EXPECT_EQ(drone.instance->setParameterByName("Night", 1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(drone.runtime->setParameterByName("Night", 1), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), gainOf(-6), 1e-3f);
}

TEST(Values, AGlobalParameterCanControlABusOfTheMixer)
{
    Drone drone;
    constexpr uint32_t kGlobal = 1; // flag of a parameter
    const uint32_t bus = drone.bank.next(), curve = drone.bank.curve(bus, 0, {{0, 0}, {1, -6}});
    drone.bank.groupBus("bus:/World", {.properties = {{.index = 0, .curves = {curve}}}, .number = bus});
    drone.bank.inputBus(drone.event.inputBus = 10, bus);
    drone.bank.useInMixer(drone.bank.parameterOf(drone.bank.parameter({.name = "Night", .flags = kGlobal})), {curve});
    drone.start();
    EXPECT_NEAR(drone.gain(), 1, 1e-3f);
    EXPECT_EQ(drone.runtime->setParameterByName("Night", 1), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), gainOf(-6), 1e-3f);
}

TEST(Values, ALabelSetsOnlyValuesThatTheHostMaySet)
{
    constexpr uint32_t kGlobal = 1, kReadOnly = 0x10; // flags of a parameter
    const std::vector<std::string> labels = {"Off", "Low"};
    Drone drone;
    drone.event.parameters = {drone.bank.parameter({.name = "Gear", .minimum = 1, .maximum = 3, .labels = labels}),
                              drone.bank.parameter({.name = "Speed", .flags = kReadOnly, .labels = labels})};
    drone.bank.parameter({.name = "Wind", .minimum = 1, .maximum = 3, .flags = kGlobal, .labels = labels});
    drone.start();
    float value = 0;
    EXPECT_EQ(drone.instance->setParameterByName("Gear", 3), ZIRK_OK);
    EXPECT_EQ(drone.instance->setParameterByNameWithLabel("Gear", "Off"), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(drone.instance->getParameterByName("Gear", &value), ZIRK_OK);
    EXPECT_EQ(value, 3);
    EXPECT_EQ(drone.instance->setParameterByNameWithLabel("Speed", "High"), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(drone.runtime->setParameterByName("Wind", 3), ZIRK_OK);
    EXPECT_EQ(drone.runtime->setParameterByNameWithLabel("Wind", "Off"), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(drone.runtime->getParameterByName("Wind", &value), ZIRK_OK);
    EXPECT_EQ(value, 3);
}

TEST(Values, AnEnvelopePlaysItsAttackSustainAndRelease)
{
    Drone drone;
    // The envelope rises from -80 dB to 0 dB, falls to its sustain level of -6 dB, and to -80 dB after the stop. Each
    // of the three segments lasts 100 ms.
    const uint32_t envelope = drone.bank.envelope(drone.event.masterTrack(), 0, -80, 0, -6, 100, 0, 100, 100, -80);
    drone.event.trackProperties = {{.index = 0, .modulators = {envelope}}};
    drone.start();
    const Samples attack = drone.runtime.renderBlocks(12).left();
    EXPECT_LT(attack[100], 0.01f);
    EXPECT_NEAR(attack[5200] / (0.5f * kSpeakerGain), 1, 0.1f);
    EXPECT_NEAR(drone.gain(20), gainOf(-6), 0.02f); // the sustain level
    EXPECT_EQ(drone.instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    EXPECT_GT(drone.gain(2), 0.05f); // the release has only begun
    drone.runtime.renderBlocks(30);
    EXPECT_EQ(stateOf(drone.instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

// At the end of a clip, the instrument's envelope must play its release. This must also work if the clip is so short
// that its end is scheduled together with its start.
TEST(Values, AnEnvelopeIsReleasedAfterAClipOfAnyLength)
{
    for (const int length : {2400, 24000})
        // A loop, and a long sound that is cut off at the end of its clip.
        for (const InstrumentItem &sound : {InstrumentItem{.loopCount = -1}, InstrumentItem{.flags = 1}})
        {
            EventBank bank;
            EventItem event{.number = 100};
            InstrumentItem item = sound;
            item.number = bank.next();
            // The release lasts 200 ms and goes down to -20 dB.
            item.properties = {{.index = 0, .modulators = {bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, 200, -20)}}};
            const uint32_t tone = bank.waveform(constant(0.5f, sound.flags ? 48000 : 900));
            event.triggered = {{bank.instrument(tone, event, item), 0, uint32_t(length)}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            const Samples out = runtime.renderBlocks(80).left();
            EXPECT_NEAR(out[size_t(length) + 4800] / (0.5f * kSpeakerGain), gainOf(-10), 0.05f) << length;
            EXPECT_EQ(out[size_t(length) + 9600 + 2 * kBlock], 0) << length;
        }
}

TEST(Values, AnOscillatorMovesTheVolumeUpAndDownByHalfItsAmount)
{
    Drone drone;
    const uint32_t kSquare = 1;
    // An oscillator (modulator type 3) with a rate of 5 Hz and an amount of 12 dB.
    const uint32_t oscillator =
        drone.bank.modulator(drone.event.masterTrack(), 0, 3, bytes(kSquare, 0u, 5.0f, 12.0f, 0.0f, 0.0f));
    drone.event.trackProperties = {{.index = 0, .modulators = {oscillator}}};
    drone.start();
    const Samples out = drone.runtime.renderBlocks(100).left();
    float lowestGain = 1, highestGain = 0;
    for (size_t i = 5000; i < out.size(); ++i)
    {
        lowestGain = std::min(lowestGain, out[i] / (0.5f * kSpeakerGain));
        highestGain = std::max(highestGain, out[i] / (0.5f * kSpeakerGain));
    }
    EXPECT_NEAR(highestGain, gainOf(6), 0.02f);
    EXPECT_NEAR(lowestGain, gainOf(-6), 0.02f);
}

TEST(Values, BusesAndVCAsScaleTheEventsThatPlayThroughThem)
{
    Drone drone;
    const uint32_t vcaOfBus = drone.bank.vca("vca:/All");
    const uint32_t group = drone.bank.groupBus("bus:/Music", EventBank::kMasterBus, -6, {}, {vcaOfBus});
    drone.bank.inputBus(10, group);
    drone.event.inputBus = 10;
    drone.start();
    EXPECT_NEAR(drone.gain(), gainOf(-6), 1e-3f);
    ZIRK::Quorin::Bus *bus = nullptr;
    ZIRK::Quorin::VCA *vca = nullptr;
    ASSERT_EQ(drone.runtime->getBus("bus:/music", &bus), ZIRK_OK);
    ASSERT_EQ(drone.runtime->getVCA("vca:/All", &vca), ZIRK_OK);
    EXPECT_EQ(bus->setVolume(0.5f), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), 0.5f * gainOf(-6), 1e-3f);
    EXPECT_EQ(vca->setVolume(0.5f), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), 0.25f * gainOf(-6), 1e-3f);
    float volume = 0, finalVolume = 0; // the final volume includes the VCA and the volume of the bank
    EXPECT_EQ(bus->getVolume(&volume, &finalVolume), ZIRK_OK);
    EXPECT_EQ(volume, 0.5f);
    EXPECT_NEAR(finalVolume, 0.25f * gainOf(-6), 1e-3f);
    EXPECT_EQ(bus->setMute(true), ZIRK_OK);
    EXPECT_EQ(drone.gain(), 0);
    EXPECT_EQ(bus->setMute(false), ZIRK_OK);
    EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
    drone.gain();
    EXPECT_EQ(peak(drone.runtime.renderBlocks(4).left()), 0);
    EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), 0.25f * gainOf(-6), 1e-3f);
    EXPECT_EQ(bus->stopAllEvents(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    drone.runtime.renderBlocks(2);
    EXPECT_EQ(peak(drone.runtime.renderBlocks(4).left()), 0);
    EXPECT_EQ(drone.instance->release(), ZIRK_OK);
    drone.runtime.renderBlocks(1);
    EXPECT_EQ(bus->getVolume(nullptr, &finalVolume), ZIRK_OK);
    EXPECT_EQ(finalVolume, 1); // nothing plays through the bus, so its volume doesn't change any sound
    EXPECT_EQ(vca->getVolume(nullptr, &finalVolume), ZIRK_OK);
    EXPECT_EQ(finalVolume, 1);
}

// The louder the speech is, the more it lowers the volume of the music: from 0 dB for speech at -40 dB to 12 dB for
// speech at full scale.
TEST(Values, ASideChainMakesOneBusDuckAnother)
{
    EventBank bank;
    constexpr uint32_t kVolume = 0;
    const uint32_t duckingModulator = bank.follower(0, kVolume, -12, -40, 0, 100, 200);
    bank.inputBus(10, bank.groupBus("bus:/Speech", BusItem{.effects = {bank.sideChain({}, {duckingModulator})}}));
    bank.inputBus(
        11, bank.groupBus("bus:/Music", BusItem{.properties = {{.index = kVolume, .modulators = {duckingModulator}}}}));
    EventItem speech{.number = 100, .inputBus = 10}, music{.number = 200, .inputBus = 11};
    for (EventItem *event : {&speech, &music})
    {
        const uint32_t tone = bank.waveform(constant(0.5f, 4800));
        event->triggered = {{bank.instrument(tone, *event, {.loopCount = -1}), 0, 48000}};
        event->sustainPoints = {480};
        bank.add(*event);
    }
    EventRuntime runtime;
    runtime.load(bank);
    const float tone = 0.5f * kSpeakerGain;
    const auto level = [&](int blocks) { return runtime.renderBlocks(blocks).left().back() / tone; };
    EXPECT_EQ(runtime.create(music.number)->start(), ZIRK_OK);
    EXPECT_NEAR(level(40), 1, 1e-3f);
    ZIRK::Quorin::EventInstance *speechInstance = runtime.create(speech.number);
    EXPECT_EQ(speechInstance->start(), ZIRK_OK);
    const float duckedGain = gainOf(-12 * (1 + 20 * std::log10(tone) / 40));
    // The speech itself is heard with a gain of 1. The rest of the level is the music.
    EXPECT_GT(level(6) - 1, duckedGain + 0.2f); // the attack has only begun
    EXPECT_NEAR(level(20) - 1, duckedGain, 1e-3f);
    EXPECT_EQ(speechInstance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_LT(level(6), 0.8f);
    EXPECT_NEAR(level(30), 1, 1e-3f);
}

// Even at a volume of 0, the signal of the speech bus reaches two sidechains. The first sidechain leads to a
// compressor of the music. This sidechain is bypassed, so it must have no effect. The second one is on a return bus to
// which the speech is sent, and ducks the music. While the speech bus or the return bus is muted, nothing is ducked.
TEST(Values, SpeechAtVolume0DucksMusicUnlessABusIsMuted)
{
    EventBank bank;
    constexpr uint32_t kVolume = 0, kBypassed = 1;
    const uint32_t duckingModulator = bank.follower(0, kVolume, -12, -40, -20, 10, 10);
    const uint32_t compressor = addSideChainCompressor(bank);
    const uint32_t duckingReturn =
        bank.returnBus("bus:/Hall", {.volume = -80, .effects = {bank.sideChain({}, {duckingModulator})}});
    const uint32_t bypassedSideChain = bank.sideChain({compressor}, {}, 0, {.flags = kBypassed});
    bank.inputBus(10,
                  bank.groupBus("bus:/Speech", BusItem{.effects = {bypassedSideChain, bank.send(duckingReturn, 0)}}));
    bank.inputBus(11,
                  bank.groupBus("bus:/Music", {.effects = {compressor},
                                               .properties = {{.index = kVolume, .modulators = {duckingModulator}}}}));
    EventItem speech{.number = 100, .inputBus = 10}, music{.number = 200, .inputBus = 11};
    for (EventItem *event : {&speech, &music})
    {
        event->triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), *event, {.loopCount = -1})}};
        event->sustainPoints = {480};
        bank.add(*event);
    }
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(speech.number)->start(), ZIRK_OK);
    EXPECT_EQ(runtime.create(music.number)->start(), ZIRK_OK);
    const auto level = [&] { return runtime.renderBlocks(40).left().back() / (0.5f * kSpeakerGain); };
    const float duckedGain = gainOf(-12);
    const struct
    {
        const char *bus;
        bool isMuted;
        float volume;
        float level; // of speech and music together
    } steps[] = {{"bus:/Speech", false, 0, duckedGain}, {"bus:/Speech", false, 1, 1 + duckedGain},
                 {"bus:/Speech", true, 1, 1},           {"bus:/Speech", true, 0, 1},
                 {"bus:/Speech", false, 0, duckedGain}, {"bus:/Hall", true, 1, 1}};
    for (const auto &step : steps)
    {
        ZIRK::Quorin::Bus *bus;
        ASSERT_EQ(runtime->getBus(step.bus, &bus), ZIRK_OK);
        EXPECT_EQ(bus->setMute(step.isMuted), ZIRK_OK);
        EXPECT_EQ(bus->setVolume(step.volume), ZIRK_OK);
        EXPECT_NEAR(level(), step.level, 2e-3f) << "step " << &step - steps;
    }
}

// The speech ducks the music. While the speech bus is paused, the music returns to its full volume, and the host stops
// the speech. When the bus resumes, the music must not be ducked again.
TEST(Values, SpeechStoppedDuringAPauseDucksNothingAfterwards)
{
    constexpr uint32_t kVolume = 0, kMono = 0x100;
    for (const char *duckedBy : {"level", "spectrum", "compressor"})
    {
        SCOPED_TRACE(duckedBy);
        EventBank bank;
        const uint32_t compressor = addSideChainCompressor(bank);
        const uint32_t levelModulator = bank.follower(0, kVolume, -40, -60, -20, 5, 200);
        const uint32_t spectrumModulator =
            bank.spectralFollower(0, kVolume, -40, 0, -60, -20, 5, 200, bank.mapping({{0, -80}, {1, 0}}));
        const bool isLevel = *duckedBy == 'l', isSpectrum = *duckedBy == 's';
        const uint32_t sideChain = isLevel      ? bank.sideChain({}, {levelModulator})
                                   : isSpectrum ? bank.spectralSideChain({spectrumModulator}, 20, 20000, kMono)
                                                : bank.sideChain({compressor}, {});
        bank.inputBus(10, bank.groupBus("bus:/Speech", {.volume = -80, .effects = {sideChain}}));
        BusItem musicBus;
        if (isLevel || isSpectrum)
            musicBus.properties = {{.index = kVolume, .modulators = {isLevel ? levelModulator : spectrumModulator}}};
        else
            musicBus.effects = {compressor};
        bank.inputBus(11, bank.groupBus("bus:/Music", musicBus));
        for (const uint32_t event : {100u, 200u})
        {
            EventItem item{.number = event, .inputBus = event / 100 + 9};
            const Samples sound = event == 100 ? sine(750, 48000, 4800, 0.5f) : constant(0.5f, 4800);
            item.triggered = {{bank.instrument(bank.waveform(sound), item, {.loopCount = -1})}};
            item.sustainPoints = {480};
            bank.add(item);
        }
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::Bus *speechBus;
        ASSERT_EQ(runtime->getBus("bus:/Speech", &speechBus), ZIRK_OK);
        ZIRK::Quorin::EventInstance *speechInstance = runtime.create(100);
        EXPECT_EQ(speechInstance->start(), ZIRK_OK);
        EXPECT_EQ(runtime.create(200)->start(), ZIRK_OK);
        const float fullLevel = 0.5f * kSpeakerGain;
        EXPECT_LT(runtime.renderBlocks(60).left().back(), 0.1f * fullLevel);
        EXPECT_EQ(speechBus->setPaused(true), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(60).left().back(), fullLevel, 1e-3f);
        EXPECT_EQ(speechInstance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        runtime.renderBlocks(2);
        EXPECT_EQ(speechBus->setPaused(false), ZIRK_OK);
        const Samples heard = runtime.renderBlocks(20).left();
        EXPECT_NEAR(*std::min_element(heard.begin(), heard.end()), fullLevel, 1e-3f);
    }
}

// Speech ducks music with an attack of 300 ms. Music that was ducked before a pause, or would have been ducked in the
// pause, must not be too loud afterwards.
TEST(Values, MusicIsStillDuckedAfterAPause)
{
    constexpr uint32_t kVolume = 0;
    EventBank bank;
    const uint32_t duckingModulator = bank.follower(0, kVolume, -20, -60, -20, 300, 100);
    const uint32_t group = bank.groupBus("bus:/Group", BusItem{});
    bank.inputBus(10, bank.groupBus("bus:/Group/Speech", BusItem{.output = group,
                                                                 .volume = -80,
                                                                 .effects = {bank.sideChain({}, {duckingModulator})}}));
    bank.inputBus(11, bank.groupBus("bus:/Group/Music",
                                    BusItem{.output = group,
                                            .properties = {{.index = kVolume, .modulators = {duckingModulator}}}}));
    for (const uint32_t event : {100u, 200u})
    {
        EventItem item{.number = event, .inputBus = event / 100 + 9};
        item.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), item, {.loopCount = -1})}};
        item.sustainPoints = {480};
        bank.add(item);
    }
    for (const bool isSpeechPaused : {true, false})
    {
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *speech = runtime.create(100), *music = runtime.create(200);
        ZIRK::Quorin::Bus *bus;
        ASSERT_EQ(runtime->getBus(isSpeechPaused ? "bus:/Group" : "bus:/Group/Music", &bus), ZIRK_OK);
        EXPECT_EQ(music->start(), ZIRK_OK);
        EXPECT_EQ(isSpeechPaused ? speech->start() : ZIRK_OK, ZIRK_OK);
        runtime.renderBlocks(100);
        EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
        EXPECT_EQ(isSpeechPaused ? ZIRK_OK : speech->start(), ZIRK_OK);
        runtime.renderBlocks(100);
        EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
        EXPECT_NEAR(peak(runtime.renderBlocks(40).left()), gainOf(-20) * 0.5f * kSpeakerGain, 1e-3f) << isSpeechPaused;
    }
}

// The event sends to a return bus, which sends to a second return bus. The first return bus belongs to a group that is
// paused together with the event. When only the group resumes, no sound from before the pause may be heard.
TEST(Values, SoundSentBeforeAPauseIsNotHeardAfterIt)
{
    Drone drone;
    const uint32_t group = drone.bank.groupBus("bus:/Group", BusItem{});
    const uint32_t secondReturn = drone.bank.returnBus("bus:/Hall", {});
    const uint32_t firstReturn =
        drone.bank.returnBus("bus:/Group/Room", {.output = group, .effects = {drone.bank.send(secondReturn, 0)}});
    drone.event.effects = {drone.bank.send(firstReturn, 0)};
    drone.start();
    EXPECT_GT(drone.gain(), 2); // the event itself and both return buses
    ZIRK::Quorin::Bus *bus;
    ASSERT_EQ(drone.runtime->getBus("bus:/Group", &bus), ZIRK_OK);
    EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
    EXPECT_EQ(drone.instance->setPaused(true), ZIRK_OK);
    drone.runtime.renderBlocks(8);
    EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
    EXPECT_EQ(peak(drone.runtime.renderBlocks(8).left()), 0);
}

// The event sends to a return bus, which sends to a second one. The event plays only while the first return bus is
// paused. When that bus resumes, it must not send any sound of the event to the second return bus.
TEST(Values, SoundSentDuringAPauseIsNotHeardAfterIt)
{
    Drone drone;
    const uint32_t secondReturn = drone.bank.returnBus("bus:/Hall", {});
    const uint32_t firstReturn = drone.bank.returnBus("bus:/Room", {.effects = {drone.bank.send(secondReturn, 0)}});
    drone.event.effects = {drone.bank.send(firstReturn, 0)};
    drone.start();
    ZIRK::Quorin::Bus *bus;
    ASSERT_EQ(drone.runtime->getBus("bus:/Room", &bus), ZIRK_OK);
    EXPECT_EQ(drone.instance->setPaused(true), ZIRK_OK);
    drone.runtime.renderBlocks(8);
    EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
    drone.runtime.renderBlocks(8);
    EXPECT_EQ(drone.instance->setPaused(false), ZIRK_OK);
    EXPECT_GT(drone.gain(), 0.9f);
    EXPECT_EQ(drone.instance->setPaused(true), ZIRK_OK);
    drone.runtime.renderBlocks(8);
    EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
    EXPECT_EQ(peak(drone.runtime.renderBlocks(8).left()), 0);
}

TEST(Values, TheHostSetsTheVolumeAndPitchOfAnInstance)
{
    Drone drone;
    drone.start();
    EXPECT_EQ(drone.instance->setVolume(0.25f), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), 0.25f, 1e-3f);
    float volume = 0, finalVolume = 0;
    EXPECT_EQ(drone.instance->getVolume(&volume, &finalVolume), ZIRK_OK);
    EXPECT_EQ(volume, 0.25f);
    EXPECT_NEAR(finalVolume, 0.25f, 1e-6f);
    EXPECT_EQ(drone.instance->setPitch(-1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(drone.instance->setPitch(2), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), 0.25f, 1e-3f);
}

TEST(Values, ASendIsHeardThroughItsReturnBus)
{
    Drone drone;
    const uint32_t hall = drone.bank.returnBus("bus:/Hall", {.volume = -6});
    const uint32_t group = drone.bank.groupBus("bus:/Dry", {.effects = {drone.bank.send(hall, -3)}});
    drone.bank.inputBus(10, group);
    drone.event.inputBus = 10;
    drone.start();
    EXPECT_NEAR(drone.gain(), 1 + gainOf(-9), 1e-3f); // -9 dB: the levels of the send and of the return bus
}

// The first event plays a tone and sends it to a return bus. The second event plays the first one as an inner event.
TEST(Values, AMutedBusAlsoSilencesTheSendsOfItsEvents)
{
    EventBank bank;
    const uint32_t hall = bank.returnBus("bus:/Hall", {});
    bank.inputBus(10, bank.groupBus("bus:/Effects", BusItem{}));
    EventItem drone{.number = 100, .inputBus = 10}, outer{.number = 200, .inputBus = 10};
    drone.effects = {bank.send(hall, -6)};
    drone.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), drone, {.loopCount = -1}), 0, 48000}};
    outer.triggered = {{bank.nested(100, outer), 0, 48000}};
    drone.sustainPoints = outer.sustainPoints = {480};
    bank.add(drone);
    bank.add(outer);
    EventRuntime runtime;
    runtime.load(bank);
    for (const uint32_t event : {100, 200})
    {
        ZIRK::Quorin::EventInstance *const instance = runtime.create(event);
        ZIRK::Quorin::Bus *effectsBus = nullptr;
        ASSERT_EQ(runtime->getBus("bus:/Effects", &effectsBus), ZIRK_OK);
        const auto gain = [&] { return runtime.renderBlocks(8).left().back() / (0.5f * kSpeakerGain); };
        for (const bool isMuted : {true, false, true, false}) // the bus is already muted when the event starts
        {
            EXPECT_EQ(effectsBus->setMute(isMuted), ZIRK_OK);
            if (stateOf(instance) == ZIRK_QUORIN_PLAYBACK_STOPPED)
            {
                EXPECT_EQ(instance->start(), ZIRK_OK);
            }
            EXPECT_NEAR(gain(), isMuted ? 0 : 1 + gainOf(-6), 1e-3f) << event;
        }
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        EXPECT_EQ(instance->release(), ZIRK_OK);
    }
}

TEST(Values, ASnapshotSetsTheVolumeOfABusWhileItPlays)
{
    Drone drone;
    const uint32_t worldBus =
        drone.bank.groupBus("bus:/World", {.volume = -3, .properties = {{.index = 0, .type = kInDecibels}}});
    drone.bank.inputBus(10, worldBus);
    drone.event.inputBus = 10;
    EventItem snapshotEvent{.number = 300, .flags = kHostMayStart | kDoesNotEnd, .inputBus = 0};
    snapshotEvent.snapshot = drone.bank.snapshot({.entries = {{worldBus, 0, -18}}});
    drone.bank.add(snapshotEvent);
    drone.start();
    EXPECT_NEAR(drone.gain(), gainOf(-3), 1e-3f);
    ZIRK::Quorin::EventInstance *snapshotInstance = drone.runtime.create(snapshotEvent.number);
    EXPECT_EQ(snapshotInstance->start(), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), gainOf(-18), 1e-3f);
    EXPECT_EQ(snapshotInstance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_NEAR(drone.gain(), gainOf(-3), 1e-3f);
}

// Each of two snapshots lowers the bus by 12 dB. The host stops one and starts the other in the same game frame. In
// each block, exactly one of them must be applied.
TEST(Values, ASnapshotReplacesAnotherInTheSameGameFrameWithoutAGap)
{
    Drone drone;
    const uint32_t worldBus = drone.bank.groupBus("bus:/World", {.properties = {{.index = 0, .type = kInDecibels}}});
    drone.bank.inputBus(10, worldBus);
    drone.event.inputBus = 10;
    for (const uint32_t number : {300u, 400u})
        drone.bank.add({.number = number,
                        .flags = kHostMayStart | kDoesNotEnd,
                        .inputBus = 0,
                        .snapshot = drone.bank.snapshot({.entries = {{worldBus, 0, -12}}, .scalesVolumes = true})});
    drone.start();
    ZIRK::Quorin::EventInstance *playingSnapshot = drone.runtime.create(300), *nextSnapshot = drone.runtime.create(400);
    EXPECT_EQ(playingSnapshot->start(), ZIRK_OK);
    drone.runtime.renderBlocks(4);
    for (const bool startsNextBeforeStop : {false, true})
    {
        const ZIRK_RESULT startBeforeStop = startsNextBeforeStop ? nextSnapshot->start() : ZIRK_OK;
        EXPECT_EQ(playingSnapshot->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        const ZIRK_RESULT startAfterStop = startsNextBeforeStop ? ZIRK_OK : nextSnapshot->start();
        EXPECT_EQ(startBeforeStop, ZIRK_OK);
        EXPECT_EQ(startAfterStop, ZIRK_OK);
        const Samples heard = drone.runtime.renderBlocks(8).left();
        const auto [lowestLevel, highestLevel] = std::minmax_element(heard.begin(), heard.end());
        EXPECT_NEAR(*lowestLevel / *highestLevel, 1, 1e-3f) << startsNextBeforeStop;
        std::swap(playingSnapshot, nextSnapshot);
    }
}

// Of two snapshots with the same priority, only the one that was started last is applied, even if both start in the
// same game frame.
TEST(Values, OfSnapshotsWithEqualPriorityTheLastStartedOneIsApplied)
{
    Drone drone;
    const uint32_t worldBus = drone.bank.groupBus("bus:/World", {.properties = {{.index = 0, .type = kInDecibels}}});
    drone.bank.inputBus(10, worldBus);
    drone.event.inputBus = 10;
    const std::pair<uint32_t, float> kSnapshots[] = {{300, -6}, {400, -18}};
    for (const auto &[number, level] : kSnapshots)
        drone.bank.add({.number = number,
                        .flags = kHostMayStart | kDoesNotEnd,
                        .inputBus = 0,
                        .snapshot = drone.bank.snapshot({.entries = {{worldBus, 0, level}}})});
    drone.start();
    ZIRK::Quorin::EventInstance *const snapshots[] = {drone.runtime.create(300), drone.runtime.create(400)};
    for (const int lastStarted : {0, 1, 0})
    {
        EXPECT_EQ(snapshots[1 - lastStarted]->start(), ZIRK_OK);
        EXPECT_EQ(snapshots[lastStarted]->start(), ZIRK_OK);
        EXPECT_NEAR(drone.gain(), gainOf(kSnapshots[lastStarted].second), 1e-3f);
    }
}

// Snapshots are applied from the lowest priority to the highest. At half its intensity, a snapshot moves the gain (not
// the decibels) half of the way to its own value.
TEST(Values, SnapshotsBlendByIntensityAndPriority)
{
    // The volumes that the bus has without a snapshot, and that the two snapshots set.
    const float busGain = gainOf(-3), firstSnapshotGain = gainOf(-18), secondSnapshotGain = gainOf(-40);
    const auto interpolate = [](float from, float to, float share) { return from + (to - from) * share; };
    constexpr uint32_t kAverage = 3;
    const struct
    {
        const char *caseName;
        std::vector<SnapshotItem> snapshots;
        float expected;
    } cases[] = {
        {"one at half intensity", {{.intensity = 50}}, interpolate(busGain, firstSnapshotGain, 0.5f)},
        {"one that multiplies the volume", {{.scalesVolumes = true}}, busGain * firstSnapshotGain},
        {"one that multiplies the volume, at half intensity",
         {{.scalesVolumes = true, .intensity = 50}},
         busGain * interpolate(1, firstSnapshotGain, 0.5f)},
        {"two of equal priority: the later one", {{}, {}}, secondSnapshotGain},
        {"the first one has the higher priority", {{.priority = 1}, {.intensity = 50}}, firstSnapshotGain},
        {"the first one has the higher priority, at half intensity",
         {{.priority = 1, .intensity = 50}, {}},
         interpolate(secondSnapshotGain, firstSnapshotGain, 0.5f)},
        {"two that are averaged by their intensities",
         {{.blendMethod = kAverage}, {.blendMethod = kAverage, .intensity = 50}},
         (firstSnapshotGain + secondSnapshotGain / 2) / 1.5f},
        {"two that are averaged: the first one decides whether both multiply the volume, even at intensity 0",
         {{.scalesVolumes = true, .blendMethod = kAverage, .intensity = 0}, {.blendMethod = kAverage}},
         busGain * secondSnapshotGain},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.caseName);
        Drone drone;
        const uint32_t worldBus =
            drone.bank.groupBus("bus:/World", {.volume = -3, .properties = {{.index = 0, .type = kInDecibels}}});
        drone.bank.inputBus(10, worldBus);
        drone.event.inputBus = 10;
        uint32_t nextSnapshotNumber = 300;
        for (SnapshotItem item : c.snapshots)
        {
            item.entries.push_back({worldBus, 0, nextSnapshotNumber == 300 ? -18.0f : -40.0f});
            EventItem event{.number = nextSnapshotNumber, .flags = kHostMayStart | kDoesNotEnd, .inputBus = 0};
            event.snapshot = drone.bank.snapshot(item);
            drone.bank.add(event);
            nextSnapshotNumber += 10;
        }
        drone.start();
        for (uint32_t snapshotNumber = 300; snapshotNumber < nextSnapshotNumber; snapshotNumber += 10)
        {
            EXPECT_EQ(drone.runtime.create(snapshotNumber)->start(), ZIRK_OK);
            drone.gain(1);
        }
        EXPECT_NEAR(drone.gain(), c.expected, 1e-3f);
    }
}

TEST(Values, ASendBeforeTheFaderIgnoresTheVolumeOfItsBus)
{
    for (const bool isAfterFader : {false, true})
    {
        Drone drone;
        const uint32_t hall = drone.bank.returnBus("bus:/Hall", {});
        const std::vector<uint32_t> sends = {drone.bank.send(hall, -6)};
        const uint32_t group =
            drone.bank.groupBus("bus:/Dry", isAfterFader ? BusItem{.volume = -20, .postEffects = sends}
                                                         : BusItem{.volume = -20, .effects = sends});
        drone.bank.inputBus(10, group);
        drone.event.inputBus = 10;
        drone.start();
        EXPECT_NEAR(drone.gain(), gainOf(-20) + gainOf(isAfterFader ? -26 : -6), 1e-3f);
    }
}

TEST(Values, APannerPlacesTheEventLeftAndRightOfTheListener)
{
    Drone drone;
    drone.event.effects = {drone.bank.panner(1, 20)};
    drone.start();
    const auto levelsAt = [&](float x)
    {
        ZIRK_3D_ATTRIBUTES attributes = {};
        attributes.position.x = x;
        attributes.forward.z = attributes.up.y = 1;
        EXPECT_EQ(drone.instance->set3DAttributes(&attributes), ZIRK_OK);
        drone.gain();
        const Signal out = drone.runtime.renderBlocks(2);
        return std::pair{peak(out.left()), peak(out.right())};
    };
    const auto [left, right] = levelsAt(10);
    EXPECT_GT(right, 0.01f);
    EXPECT_LT(left, 0.01f * right);
    const auto [mirroredLeft, mirroredRight] = levelsAt(-10);
    EXPECT_NEAR(mirroredLeft, right, 1e-4f);
    EXPECT_NEAR(mirroredRight, left, 1e-4f);
    EXPECT_EQ(levelsAt(21).second, 0); // beyond the maximum distance
}

// In each update pass, a modulator sets the volume to the value of its formula. The time in the formula begins when the
// sound begins. In the sample-accurate scheduling mode, this is two blocks after the start of the event.
TEST(Values, ModulatorsFollowTheirFormulas)
{
    constexpr double kTwoPi = 6.283185307179586;
    const auto cycle = [](double time) { return std::fmod(time * 2, 1.0); }; // 2 Hz
    using Formula = std::function<double(double)>;
    const struct
    {
        const char *caseName;
        std::function<uint32_t(EventBank &, uint32_t)> addModulator;
        Formula decibelsAt;
    } cases[] = {
        {"sine", [](EventBank &bank, uint32_t track) { return bank.oscillator(track, 0, 0, 2, 12); },
         [](double time) { return 6 * std::sin(kTwoPi * 2 * time); }},
        {"triangle", [](EventBank &bank, uint32_t track) { return bank.oscillator(track, 0, 2, 2, 12); },
         [](double time) { return 6 * std::asin(std::sin(kTwoPi * 2 * time)) * 4 / kTwoPi; }},
        {"saw", [](EventBank &bank, uint32_t track) { return bank.oscillator(track, 0, 3, 2, 12, 90); },
         [&](double time) { return 6 * (2 * cycle(time + 0.125 + 0.25) - 1); }},
        {"envelope",
         [](EventBank &bank, uint32_t track)
         { return bank.envelope(track, 0, -30, 0, -12, 200, 100, 150, 100, -80); }, // linear in decibels
         [](double time) {
             return time < 0.2 ? -30 + 30 * time / 0.2 : time < 0.3 ? 0 : time < 0.45 ? -12 * (time - 0.3) / 0.15 : -12;
         }},
    };
    constexpr uint32_t kImmediately = 0, kSampleAccurate = 1;
    for (const auto &[schedulingMode, silentBlocks] : {std::pair{kImmediately, 0}, {kSampleAccurate, 2}})
        for (const auto &c : cases)
        {
            SCOPED_TRACE(c.caseName);
            Drone drone;
            drone.event.schedulingMode = schedulingMode;
            drone.event.trackProperties = {
                {.index = 0, .modulators = {c.addModulator(drone.bank, drone.event.masterTrack())}}};
            drone.start();
            EXPECT_TRUE(silentBlocks == 0 || drone.gain(silentBlocks) == 0);
            for (int pass = 0; pass < 60; ++pass)
                ASSERT_NEAR(20 * std::log10(drone.gain(1)), c.decibelsAt(pass * kBlock / 48000.0), 0.02) << pass;
        }
}

// At a rate of 0, the oscillator keeps its value. When the rate rises again, the oscillator must continue from this
// value, however long the rate was 0.
TEST(Values, AnOscillatorContinuesWithoutAJumpAfterARateOf0)
{
    Drone drone;
    // The number of the oscillator in the bank, the number of its property, and its shape.
    constexpr uint32_t kOscillator = 600, kRate = 27, kSine = 0;
    const uint32_t rateCurve = drone.bank.curve(kOscillator, kRate, {{0, 0}, {10, 10}});
    drone.bank.modulator(drone.event.masterTrack(), 0, 3, bytes(kSine, 0u, 0.0f, 12.0f, 0.0f, 0.0f),
                         {.properties = {{.index = kRate, .curves = {rateCurve}}}, .number = kOscillator});
    drone.event.trackProperties = {{.index = 0, .modulators = {kOscillator}}};
    drone.event.parameters = {drone.bank.parameter({.name = "Speed", .maximum = 10}, {rateCurve})};
    drone.start();
    EXPECT_NEAR(drone.gain(24), 1, 1e-4f);
    EXPECT_EQ(drone.instance->setParameterByName("Speed", 1), ZIRK_OK);
    float lastGain = 1;
    for (int pass = 0; pass < 24; ++pass)
    {
        const float gain = drone.gain(1);
        // The tolerance is how much the sine changes in one block where it is steepest.
        EXPECT_NEAR(20 * std::log10(gain / lastGain), 0, 6 * 6.2832f * kBlock / 48000 + 0.01f) << pass;
        lastGain = gain;
    }
    EXPECT_GT(lastGain, 1.5f); // after a quarter of a cycle the sine is at its maximum
}

// The oscillator has a rate of 0, so it keeps the phase with which it has started.
TEST(Values, AnOscillatorStartsWithThePhaseThatTheTimelineSets)
{
    Drone drone;
    // The number of the oscillator in the bank, the number of its property, its kind, and its shape.
    constexpr uint32_t kOscillator = 600, kPhase = 11, kLFO = 3, kSine = 0;
    drone.event.curves = {drone.bank.curve(kOscillator, kPhase, {{0, 90}}, /*isTimeline*/ true)};
    drone.bank.modulator(drone.event.masterTrack(), 0, kLFO, bytes(kSine, 0u, 0.0f, 12.0f, 0.0f, 0.0f),
                         {.properties = {{.index = kPhase, .curves = drone.event.curves}}, .number = kOscillator});
    drone.event.trackProperties = {{.index = 0, .modulators = {kOscillator}}};
    drone.start();
    EXPECT_NEAR(drone.gain(), gainOf(6), 1e-3f);
}

// The end of a clip is scheduled ahead of time, but the oscillator must run until the clip ends. During the release of
// the envelope, the oscillator keeps its last value.
TEST(Values, AnOscillatorRunsUntilItsClipEnds)
{
    constexpr uint32_t kTriangle = 2, kEnd = 24000;
    EventBank bank;
    EventItem event{.number = 100};
    InstrumentItem item{.loopCount = -1, .number = bank.next()};
    item.properties = {{.index = 0,
                        .modulators = {bank.oscillator(item.number, 0, kTriangle, 1, 12),
                                       bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, 200, 0)}}};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.1f, 4800)), event, item), 0, kEnd}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ASSERT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(60).left();
    // After a quarter of a cycle, the triangle is at its maximum. After half a cycle, it is at 0 dB.
    EXPECT_NEAR(out[kEnd - 12000 + kBlock] / (0.1f * kSpeakerGain), gainOf(6), 0.05f);
    EXPECT_NEAR(out[kEnd + 4800] / (0.1f * kSpeakerGain), 1, 0.05f);
}

// A tremolo with one cycle for each beat must rise on the beats, wherever its instrument begins.
TEST(Values, ATempoSyncedOscillatorStartsItsCyclesOnTheBeat)
{
    constexpr int kBeatFrames = 24000, kRampFrames = 64;
    constexpr uint32_t kSquare = 1, kTempoSync = 1;
    for (const uint32_t clipStart : {0u, 30000u, 48000u})
    {
        EventBank bank;
        EventItem song{.number = 100, .tempos = {{0, 120}}};
        InstrumentItem item{.loopCount = -1, .number = bank.next()};
        item.properties = {
            {.index = 0, .modulators = {bank.oscillator(item.number, 0, kSquare, 1, 40, 0, 0, kTempoSync)}}};
        song.triggered = {{bank.instrument(bank.waveform(constant(0.1f, 4800)), song, item), clipStart, 480000}};
        bank.add(song);
        EventRuntime runtime;
        runtime.load(bank);
        ASSERT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(8 * kBeatFrames / kBlock).left();
        int largestDelay = 0; // in frames, from a beat until the level rises
        for (int i = int(clipStart) + kBeatFrames; i < int(out.size()); ++i)
            if (out[i - 1] < 0.05f && out[i] >= 0.05f)
                largestDelay = std::max(largestDelay, i % kBeatFrames);
        EXPECT_LE(largestDelay, kBlock + kRampFrames) << clipStart; // the oscillator moves once in each update pass
    }
}

TEST(Values, ASeekModulatorLimitsTheSpeedOfAParameter)
{
    Drone drone;
    constexpr uint32_t kParameterNumber = 500;
    const uint32_t seekModulator = drone.bank.seek(kParameterNumber, 10, 40); // up and down, in units per second
    drone.event.parameters = {drone.bank.parameter({.name = "Power",
                                                    .maximum = 10,
                                                    .properties = {{.index = kValue, .modulators = {seekModulator}}},
                                                    .number = kParameterNumber})};
    drone.start();
    drone.gain(4);
    const auto valueAfter = [&](int blocks)
    {
        float value = 0, finalValue = 0; // the value that the host has set, and the value reached so far
        drone.gain(blocks);
        EXPECT_EQ(drone.instance->getParameterByName("Power", &value, &finalValue), ZIRK_OK);
        return finalValue;
    };
    constexpr float kSecondsOf20Blocks = 20 * kBlock / 48000.0f;
    EXPECT_EQ(drone.instance->setParameterByName("Power", 8), ZIRK_OK);
    const float firstRisingValue = valueAfter(1);
    EXPECT_NEAR(valueAfter(20) - firstRisingValue, 10 * kSecondsOf20Blocks, 1e-3f);
    EXPECT_EQ(valueAfter(100), 8);
    EXPECT_EQ(drone.instance->setParameterByName("Power", 0), ZIRK_OK);
    const float firstFallingValue = valueAfter(1);
    EXPECT_NEAR(valueAfter(10) - firstFallingValue, -40 * kSecondsOf20Blocks / 2, 1e-3f);
}

// The parameter belongs to the outer event and needs five seconds to reach its new value. The inner event starts in the
// meantime. Its volume must follow the parameter.
TEST(Values, AnInnerEventFollowsAMovingParameterOfItsOuterEvent)
{
    constexpr uint32_t kParameterNumber = 500;
    EventBank bank;
    EventItem inner{.number = 200}, outer{.number = 100};
    const uint32_t curve = bank.curve(inner.masterTrack(), 0, {{0, -20}, {10, 0}});
    const std::vector<uint32_t> seekModulators = {bank.seek(kParameterNumber, 2, 2)};
    outer.parameters = {bank.parameter({.name = "Power",
                                        .maximum = 10,
                                        .properties = {{.index = kValue, .modulators = seekModulators}},
                                        .number = kParameterNumber})};
    inner.parameters = {bank.use(kParameterNumber, {curve}, {})}; // the outer event's parameter moves the inner curve
    inner.trackProperties = {{.index = 0, .curves = {curve}}};
    inner.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), inner, {.loopCount = -1}), 0, 48000}};
    bank.add(inner);
    outer.triggered = {{bank.nested(200, outer, {}, 100, {{kParameterNumber, 0.0f}}), 24000, 480000}};
    bank.add(outer);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(instance->setParameterByName("Power", 10), ZIRK_OK);
    runtime.renderBlocks(60);
    for (int i = 0; i < 3; ++i)
    {
        float value = 0, finalValue = 0;
        const float heardGain = runtime.renderBlocks(10).left().back() / (0.5f * kSpeakerGain);
        EXPECT_EQ(instance->getParameterByName("Power", &value, &finalValue), ZIRK_OK);
        EXPECT_NEAR(20 * std::log10(heardGain), -20 + 2 * finalValue, 0.5f);
    }
}

// Parameters control the lengths of the attack and the release. If the host changes a parameter after the attack or the
// release has begun, this attack or release keeps its old length.
TEST(Values, ParametersDoNotChangeTheLengthOfAnEnvelopeSegmentThatHasBegun)
{
    Drone drone;
    // The number of the envelope in the bank, and the numbers of two of its properties.
    constexpr uint32_t kEnvelope = 600, kAttack = 23, kRelease = 26;
    const uint32_t attackCurve = drone.bank.curve(kEnvelope, kAttack, {{0, 100}, {1, 2000}});
    const uint32_t releaseCurve = drone.bank.curve(kEnvelope, kRelease, {{0, 1000}, {1, 4000}});
    drone.bank.modulator(
        drone.event.masterTrack(), 0, 0,
        bytes(-60.0f, 0.0f, 0.0f, 100.0f, 0.0f, 0.0f, 1000.0f, 0.0f, 0.0f, 0.0f, -80.0f),
        {.properties = {{.index = kAttack, .curves = {attackCurve}}, {.index = kRelease, .curves = {releaseCurve}}},
         .number = kEnvelope});
    drone.event.trackProperties = {{.index = 0, .modulators = {kEnvelope}}};
    drone.event.parameters = {drone.bank.parameter({.name = "Size"}, {attackCurve}),
                              drone.bank.parameter({.name = "Tail"}, {releaseCurve})};
    drone.start();
    EXPECT_NEAR(drone.gain(20), 1, 1e-4f);
    EXPECT_EQ(drone.instance->setParameterByName("Size", 1), ZIRK_OK);
    EXPECT_NEAR(drone.gain(2), 1, 1e-4f) << "the attack must not begin again";
    EXPECT_EQ(drone.instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    const float decibelsBefore = 20 * std::log10(drone.gain(30));
    EXPECT_EQ(drone.instance->setParameterByName("Tail", 1), ZIRK_OK);
    EXPECT_NEAR(20 * std::log10(drone.gain(10)) - decibelsBefore, -80 * 10 * kBlock / 48000.0f, 0.05f)
        << "80 dB in a second";
}

// Two points of a curve with the same position are a step.
TEST(Values, AStepInACurveAppliesExactlyFromItsPosition)
{
    Drone drone;
    constexpr uint32_t kDiscrete = 8; // flag of a parameter: only whole numbers
    const uint32_t curve = drone.bank.curve(drone.event.masterTrack(), 0, {{2, -80}, {2, 0}});
    drone.event.trackProperties = {{.index = 0, .curves = {curve}}};
    drone.event.parameters = {drone.bank.parameter({.name = "Gear", .maximum = 3, .flags = kDiscrete}, {curve})};
    drone.start();
    for (const float gear : {0, 1, 2, 3, 0, 3, 2})
    {
        EXPECT_EQ(drone.instance->setParameterByName("Gear", gear), ZIRK_OK);
        EXPECT_NEAR(drone.gain(), gear >= 2, 1e-4f) << gear;
    }
}

// The parameter begins at 64 and moves by 0.001 in five seconds. Its step in one update pass is smaller than the
// resolution of a float near 64, but these small steps must add up.
TEST(Values, ParametersCanMoveVerySlowly)
{
    constexpr uint32_t kParameterNumber = 500;
    constexpr float kSpeed = 2e-4f, kStart = 64; // kSpeed per second
    for (const bool usesSeekModulator : {false, true})
    {
        Drone drone;
        ParameterItem item = {.name = "Slow", .maximum = 100, .value = kStart, .number = kParameterNumber};
        if (usesSeekModulator)
            item.properties = {{.index = kValue, .modulators = {drone.bank.seek(kParameterNumber, kSpeed, kSpeed)}}};
        else
            item.velocity = kSpeed;
        drone.event.parameters = {drone.bank.parameter(item)};
        drone.start();
        drone.gain(2);
        EXPECT_EQ(drone.instance->setParameterByName("Slow", usesSeekModulator ? 100 : kStart), ZIRK_OK);
        drone.gain(1000);
        float value = 0, movedValue = 0;
        EXPECT_EQ(drone.instance->getParameterByName("Slow", &value, &movedValue), ZIRK_OK);
        EXPECT_NEAR(movedValue - kStart, kSpeed * 1000 * kBlock / 48000, 3e-5)
            << (usesSeekModulator ? "seek speed" : "velocity");
    }
}

// A sound installation can use an oscillator with a period of a day to follow the time of day.
TEST(Values, AnOscillatorCanHaveAPeriodOfADay)
{
    constexpr uint32_t kSawUp = 3;
    constexpr float kDay = 24 * 60 * 60, kAmount = 40; // in seconds, and in dB
    Drone drone;
    drone.event.trackProperties = {
        {.index = 0,
         .modulators = {drone.bank.oscillator(drone.event.masterTrack(), 0, kSawUp, 1 / kDay, kAmount, 230)}}};
    drone.start();
    const float gainBefore = drone.gain(10), gainAfter = drone.gain(1000);
    const double expected = kAmount * 1000 * kBlock / 48000 / kDay;
    EXPECT_NEAR(20 * std::log10(double(gainAfter) / gainBefore), expected, expected / 50);
}

// A parameter with a velocity changes by itself: here by 10 in each second, whatever the speed of the event.
TEST(Values, AParameterWithAVelocityStopsWhileItsEventOrBusIsPaused)
{
    Drone drone;
    drone.bank.inputBus(10, drone.bank.groupBus("bus:/Cars"));
    drone.event.inputBus = 10;
    drone.event.parameters = {drone.bank.parameter({.name = "Heat", .maximum = 100, .velocity = 10})};
    drone.start();
    const auto changeInOneSecond = [&]
    {
        float valueBefore = 0, valueAfter = 0;
        EXPECT_EQ(drone.instance->getParameterByName("Heat", nullptr, &valueBefore), ZIRK_OK);
        drone.runtime.renderBlocks(94); // a second
        EXPECT_EQ(drone.instance->getParameterByName("Heat", nullptr, &valueAfter), ZIRK_OK);
        return valueAfter - valueBefore;
    };
    drone.gain();
    EXPECT_NEAR(changeInOneSecond(), 10, 0.2f);
    EXPECT_EQ(drone.instance->setPaused(true), ZIRK_OK);
    EXPECT_EQ(changeInOneSecond(), 0);
    EXPECT_EQ(drone.instance->setPaused(false), ZIRK_OK);
    ZIRK::Quorin::Bus *bus = nullptr;
    ASSERT_EQ(drone.runtime->getBus("bus:/Cars", &bus), ZIRK_OK);
    EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
    EXPECT_NEAR(changeInOneSecond(), 0, 0.5f) << "the pause takes effect a few blocks later";
    EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
    for (const float pitch : {0.25f, 0.0f})
    {
        EXPECT_EQ(drone.instance->setPitch(pitch), ZIRK_OK);
        EXPECT_NEAR(changeInOneSecond(), 10, 0.2f) << "slow motion: " << pitch;
    }
}

TEST(Values, TheModulatorClockStaysPreciseForAMonth)
{
    ModulatorManager manager(48000, nullptr);
    EXPECT_EQ(manager.start(0, false), ZIRK_OK);
    ClockTime now = 0;
    for (const ClockTime days : {0, 3, 30})
    {
        manager.advance(now = days * 86400 * 48000 + 48000);
        const double timeBefore = manager.elapsedTime(false);
        manager.advance(now += kBlock);
        EXPECT_NEAR(manager.elapsedTime(false) - timeBefore, kBlock / 48000.0, 1e-6) << days;
    }
}

// A runtime has a fixed seed, so the test gets the same random numbers each time. With other seeds, each of the two
// limits below would fail once in a hundred times, even if the random numbers were perfect.
TEST(Values, ARandomModulatorPicksANewUniformValueAtEachStart)
{
    Drone drone;
    constexpr int kDraws = 330, kFaces = 11;
    constexpr uint32_t kDice = 500, kDiscrete = 8; // number of the parameter, and its flag: only whole numbers
    const uint32_t volumeModulator = drone.bank.random(drone.event.masterTrack(), 0, 12);
    drone.event.trackProperties = {{.index = 0, .modulators = {volumeModulator}}};
    const uint32_t faceMapping = drone.bank.mapping({{0, 0}, {kFaces - 1, kFaces - 1}});
    const uint32_t diceModulator = drone.bank.random(kDice, kValue, 100); // 100 percent: any face
    drone.event.parameters = {
        drone.bank.parameter({.name = "Dice",
                              .maximum = kFaces - 1,
                              .value = (kFaces - 1) / 2,
                              .flags = kDiscrete,
                              .properties = {{.index = kValue, .modulators = {diceModulator}, .mapping = faceMapping}},
                              .number = kDice})};
    drone.start();
    std::vector<float> volumes; // from 0 for -6 dB to 1 for 6 dB
    int faceCounts[kFaces] = {};
    for (int i = 0; i < kDraws; ++i)
    {
        const float gain = drone.gain(2);
        EXPECT_NEAR(drone.gain(4), gain, 1e-4f) << "the value stays until the next start";
        volumes.push_back((20 * std::log10(gain) + 6) / 12);
        float value = 0, finalValue = -1;
        EXPECT_EQ(drone.instance->getParameterByName("Dice", &value, &finalValue), ZIRK_OK);
        ASSERT_TRUE(finalValue >= 0 && finalValue < kFaces && finalValue == std::floor(finalValue)) << finalValue;
        ++faceCounts[int(finalValue)];
        EXPECT_EQ(drone.instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        drone.runtime.renderBlocks(3);
        EXPECT_EQ(drone.instance->start(), ZIRK_OK);
    }
    std::sort(volumes.begin(), volumes.end());
    for (int i = 0; i < kDraws; ++i)
        // The limit of a Kolmogorov-Smirnov test at 1 percent.
        EXPECT_NEAR(volumes[i], (i + 0.5f) / kDraws, 1.63f / std::sqrt(float(kDraws))) << i;
    float chiSquared = 0; // how far the counts of the faces are from equal counts
    constexpr float kExpected = float(kDraws) / kFaces;
    for (const int count : faceCounts)
        chiSquared += (float(count) - kExpected) * (float(count) - kExpected) / kExpected;
    EXPECT_LT(chiSquared, 23.2f); // the limit of a chi-squared test at 1 percent, for 11 faces
}
