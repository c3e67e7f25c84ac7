// Banks of old versions: how they sound, and what the getters return for them.
#include "support/event_runtime.h"
#include "zirk_units.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
namespace Quorin = ZIRK::Quorin;
const float kSide = std::sqrt(0.5f); // gain of a mono sound in each stereo speaker
constexpr float kTone = 0.5f;
constexpr uint32_t kEvent = 100;

// A runtime and a bank of an old version with one event.
struct OldBankRig
{
    explicit OldBankRig(uint32_t version) : bank(version) {}

    void load()
    {
        bank.add(event);
        loaded = runtime.load(bank);
    }
    // Plays the event, and returns the gain of the tone after some frames.
    float gainAt(int frames)
    {
        load();
        EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
        return runtime.renderBlocks(frames / 512 + 3).left()[size_t(frames)] / (kTone * kSide);
    }

    EventBank bank;
    EventItem event{.number = kEvent};
    EventRuntime runtime;
    Quorin::Bank *loaded = nullptr;
};

unsigned parameterFlags(OldBankRig &old, const ParameterItem &parameter)
{
    old.event.parameters = {old.bank.parameter(parameter)};
    old.load();
    ZIRK_QUORIN_PARAMETER_DESCRIPTION description = {};
    EXPECT_EQ(old.runtime.event(kEvent)->getParameterDescriptionByIndex(0, &description), ZIRK_OK);
    return description.flags;
}

bool isBypassed(ZIRK::ChannelGroup *track, ZIRK_DSP_TYPE searchedType)
{
    int count = 0;
    EXPECT_EQ(track->getNumDSPs(&count), ZIRK_OK);
    for (int i = 0; i < count; ++i)
    {
        ZIRK::DSP *unit = nullptr;
        ZIRK_DSP_TYPE type;
        bool bypass = false;
        if (track->getDSP(i, &unit) == ZIRK_OK && unit->getType(&type) == ZIRK_OK && type == searchedType)
            return unit->getBypass(&bypass) == ZIRK_OK && bypass;
    }
    ADD_FAILURE() << "no such unit";
    return false;
}
} // namespace

TEST(OldBanks, ATonePlaysTheSameFromEveryVersion)
{
    for (uint32_t version = 69; version <= kNewestVersion; ++version)
    {
        OldBankRig old(version);
        old.event.triggered = {{old.bank.instrument(old.bank.waveform(constant(kTone, 48000)), old.event)}};
        EXPECT_NEAR(old.gainAt(10000), 1, 1e-3f) << version;
    }
}

// Some settings are only stored in later versions. When an older bank loads, the runtime must set them so that the bank
// sounds as it did.
TEST(OldBanks, MissingSettingsAreDerivedFromOlderOnes)
{
    const struct
    {
        const char *name;
        uint32_t since; // the first version that stores the setting
        std::function<float(OldBankRig &)> measure;
        float before, after; // expected from a bank of the last version before `since`, and from one of version `since`
    } cases[] = {
        {"whether a waveform streams was set in its instruments", 70,
         [](OldBankRig &old)
         {
             old.event.triggered = {{old.bank.instrument(old.bank.waveform(constant(kTone, 48000), 2), old.event)}};
             old.load();
             bool isStream = false;
             EXPECT_EQ(old.runtime.event(kEvent)->isStream(&isStream), ZIRK_OK);
             return float(isStream);
         },
         1, 1},
        {"the pitch at the minimum of a parameter was minimum / reference", 80,
         [](OldBankRig &old)
         {
             Samples ramp(48000);
             for (size_t i = 0; i < ramp.size(); ++i)
                 ramp[i] = float(i) / float(ramp.size());
             const uint32_t speed = old.bank.parameter({.name = "Speed", .minimum = 2, .maximum = 8});
             old.event.parameters = {speed};
             old.event.triggered = {{old.bank.instrument(
                 old.bank.waveform(ramp), old.event,
                 {.pitchParameter = old.bank.parameterOf(speed), .pitchReference = 8, .pitchAtMinimum = 0.5f})}};
             return old.gainAt(24000) * kTone * 2;
         },
         0.25f, 0.5f},
        {"time-locked instruments repeated to the end of their clip", 84,
         [](OldBankRig &old)
         {
             old.event.timeLocked = {{old.bank.instrument(old.bank.waveform(constant(kTone, 4800)), old.event)}};
             return old.gainAt(30000);
         },
         1, 0},
        {"triggered instruments played once, as they do now", 84,
         [](OldBankRig &old)
         {
             old.event.triggered = {{old.bank.instrument(old.bank.waveform(constant(kTone, 4800)), old.event)}};
             return old.gainAt(30000);
         },
         0, 0},
        {"envelopes had straight segments", 87,
         [](OldBankRig &old)
         {
             const float seconds = 0.512f, steep = 1;
             const uint32_t envelope =
                 old.bank.modulator(old.event.masterTrack(), 0, 0,
                                    bytes(-20.0f, 0.0f, 0.0f, seconds, 0.0f, 0.0f, 0.0f, steep, 0.0f, 0.0f));
             old.event.trackProperties = {{.index = 0, .modulators = {envelope}}};
             old.event.triggered = {{old.bank.instrument(old.bank.waveform(constant(kTone, 48000)), old.event)}};
             return 20 * std::log10(old.gainAt(12288 + 512)); // half of the attack, as set by the last update pass
         },
         -10, -20 + 20 / (1 + 32.333336f)},
        {"endless playlists were cut off at the end of their clip", 88,
         [](OldBankRig &old)
         {
             const uint32_t entry = old.bank.instrument(old.bank.waveform(constant(kTone, 4800)), old.event,
                                                        {.loopCount = -1, .isEntry = true});
             old.event.triggered = {{old.bank.multi({entry}, old.event), 0, 12000}};
             return old.gainAt(14000);
         },
         0, 1},
        {"loudness meters were bypassed", 89,
         [](OldBankRig &old)
         {
             constexpr uint32_t kMeter = 30;
             old.event.effects = {old.bank.effect(kMeter, {})};
             old.load();
             Quorin::EventInstance *instance = old.runtime.create(kEvent);
             EXPECT_EQ(instance->start(), ZIRK_OK);
             old.runtime.renderBlocks(2);
             ZIRK::ChannelGroup *track = nullptr;
             EXPECT_EQ(instance->getChannelGroup(&track), ZIRK_OK);
             return float(isBypassed(track, ZIRK_DSP_TYPE_LOUDNESS_METER));
         },
         1, 0},
        {"the bus told whether the host sees an event", 97,
         [](OldBankRig &old)
         {
             old.bank.inputBus(20, 0);
             EventItem inner{.number = 200, .flags = 0, .inputBus = 20};
             old.bank.add(inner);
             old.event.flags = 0;
             old.load();
             int count = 0;
             EXPECT_EQ(old.loaded->getEventCount(&count), ZIRK_OK);
             return float(count);
         },
         1, 0},
        {"snapshots did not end by themselves", 100,
         [](OldBankRig &old)
         {
             old.event.inputBus = 0;
             old.event.snapshot = old.bank.snapshot({});
             old.load();
             Quorin::EventInstance *instance = old.runtime.create(kEvent);
             EXPECT_EQ(instance->start(), ZIRK_OK);
             old.runtime.renderBlocks(10);
             ZIRK_QUORIN_PLAYBACK_STATE state;
             EXPECT_EQ(instance->getPlaybackState(&state), ZIRK_OK);
             return float(state);
         },
         ZIRK_QUORIN_PLAYBACK_PLAYING, ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"a parameter told whether a compressor uses its side chain", 110,
         [](OldBankRig &old)
         {
             constexpr uint32_t kCompressor = 18, kSpeech = 200;
             const auto number = [](float value) { return bytes(0u, value); };
             const std::string usesSideChain = bytes(3u, uint16_t(sizeof(int)), 1);
             const uint32_t compressor = old.bank.effect(
                 kCompressor, {number(-60), number(50), number(1), number(10), number(0), usesSideChain});
             const uint32_t sideChain = old.bank.sideChain({compressor}, {});
             old.bank.inputBus(10, old.bank.groupBus("bus:/Music", BusItem{.effects = {compressor}}));
             old.bank.inputBus(20, old.bank.groupBus("bus:/Speech", BusItem{.effects = {sideChain}}));
             const uint32_t tone = old.bank.waveform(constant(kTone, 48000));
             EventItem speech{.number = kSpeech, .inputBus = 20};
             speech.triggered = {{old.bank.instrument(tone, speech)}};
             old.bank.add(speech);
             old.event.inputBus = 10;
             old.event.triggered = {{old.bank.instrument(tone, old.event)}};
             old.load();
             EXPECT_EQ(old.runtime.create(kSpeech)->start(), ZIRK_OK);
             EXPECT_EQ(old.runtime.create(kEvent)->start(), ZIRK_OK);
             return std::round(old.runtime.renderBlocks(40).left().back() / (kTone * kSide));
         },
         1, 2}, // the speech alone, as it ducks the music; or both
        {"built-in parameters were always read-only", 114,
         [](OldBankRig &old)
         { return float(parameterFlags(old, {.name = "Distance", .kind = 1}) & ZIRK_QUORIN_PARAMETER_READONLY); },
         1, 0},
        {"whether a parameter has labels followed from its labels", 141,
         [](OldBankRig &old) {
             return float(parameterFlags(old, {.name = "Night", .labels = {"No", "Yes"}}) &
                          ZIRK_QUORIN_PARAMETER_LABELED);
         },
         ZIRK_QUORIN_PARAMETER_LABELED, 0},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.name);
        for (const auto &[version, expected] : {std::pair{each.since - 1, each.before}, {each.since, each.after}})
        {
            OldBankRig old(version);
            EXPECT_NEAR(each.measure(old), expected, 1e-3f) << version;
        }
    }
}

TEST(OldBanks, WaveformsOfAnotherBankPlayInAnyLoadOrder)
{
    EventBank sounds(69), events(69);
    sounds.bankID = 2;
    sounds.section("sounds");
    EventItem event{.number = kEvent};
    event.triggered = {{events.instrument(sounds.waveform(constant(kTone, 48000)), event)}};
    events.add(event);
    for (const auto &[first, second] : {std::pair{&sounds, &events}, {&events, &sounds}})
    {
        EventRuntime runtime;
        runtime.load(*first);
        runtime.load(*second);
        EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSide, 1e-3f);
    }
}

// In old versions, an effect in the bank of the music measured the level of the speech. Now a modulator does this.
// Either bank may load first, and its event may already play when the other bank loads.
TEST(OldBanks, SpeechDucksMusicInAnyLoadOrder)
{
    constexpr uint32_t kFollower = 50, kMusicBus = 60, kSpeech = 200, kVersion = 82;
    const auto number = [](float value) { return bytes(0u, value); };
    EventBank speech(kVersion), music(kVersion);
    speech.inputBus(20, speech.groupBus("bus:/Speech", BusItem{.effects = {speech.sideChain({kFollower}, {})}}));
    music.bankID = 2;
    music.section("music");
    music.effect(0, {number(10), number(10)}, {.number = kFollower});
    const uint32_t duck = music.modulator(kMusicBus, 0, 2, bytes(0u, -12.0f, -60.0f, -50.0f, id(kFollower)));
    music.inputBus(10, music.groupBus("bus:/Music", BusItem{.properties = {{.index = 0, .modulators = {duck}}},
                                                            .number = kMusicBus}));
    EventItem talk{.number = kSpeech, .inputBus = 20}, song{.number = kEvent, .inputBus = 10};
    talk.triggered = {{speech.instrument(speech.waveform(constant(0.01f, 480000)), talk)}};
    song.triggered = {{music.instrument(music.waveform(constant(kTone, 480000)), song)}};
    speech.add(talk);
    music.add(song);
    for (const auto &[first, firstEvent, second, secondEvent] :
         {std::tuple{&speech, kSpeech, &music, kEvent}, {&music, kEvent, &speech, kSpeech}})
    {
        EventRuntime runtime;
        runtime.load(*first);
        EXPECT_EQ(runtime.create(firstEvent)->start(), ZIRK_OK);
        runtime.renderBlocks(20);
        runtime.load(*second);
        EXPECT_EQ(runtime.create(secondEvent)->start(), ZIRK_OK);
        const float level = (runtime.renderBlocks(40).left().back() / kSide - 0.01f) / kTone;
        EXPECT_NEAR(20 * std::log10(level), -12, 0.1f) << firstEvent;
    }
}
