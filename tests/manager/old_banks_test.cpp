// Banks of old versions: how they sound, and what the getters return for them.
#include "support/event_runtime.h"
#include "zirk_units.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
namespace Quorin = ZIRK::Quorin;
constexpr float kTone = 0.5f; // level of the tone, before it is panned
constexpr uint32_t kEvent = 100;

// A runtime and a bank of an old version with one event.
struct OldBankRig
{
    // Each rig is for one version and one load. A case first fills in `event` and adds to `bank`,
    // then calls either load() or gainAt(), not both.
    explicit OldBankRig(uint32_t version) : bank(version) {}

    // Adds the event to the bank, and loads the bank.
    void load()
    {
        // The event goes in last, since its lists hold numbers that the bank returned for
        // parameters, instruments and effects. A second call would add the same event number
        // again.
        bank.add(event);
        loaded = runtime.load(bank);
    }
    // Loads the bank, plays the event, and returns the gain of the tone `frames` frames after the start.
    float gainAt(int frames)
    {
        // gainAt() loads the bank itself, so everything the event needs must be set before this
        // call.
        load();
        EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
        // Renders enough blocks of 512 to contain the wanted frame, plus a margin: for frame
        // 10000, 10000 / 512 + 3 = 22 blocks, or 11264 frames. The division removes the level of
        // the tone and of the speaker, so 1 means an unchanged tone and 0 means silence.
        return runtime.renderBlocks(frames / 512 + 3).left()[size_t(frames)] / (kTone * kSpeakerGain);
    }

    EventBank bank;
    EventItem event{.number = kEvent};
    EventRuntime runtime;
    // Null until load() has run. Only cases that ask the bank itself, such as the one that counts
    // events, need it.
    Quorin::Bank *loaded = nullptr;
};

// Loads a bank whose event has this parameter, and returns the flags that the host gets for the parameter.
unsigned parameterFlags(OldBankRig &rig, const ParameterItem &parameter)
{
    // The list is replaced, not extended, so the parameter is the only one of the event and has
    // index 0 below.
    rig.event.parameters = {rig.bank.parameter(parameter)};
    rig.load();
    ZIRK_QUORIN_PARAMETER_DESCRIPTION description = {};
    EXPECT_EQ(rig.runtime.event(kEvent)->getParameterDescriptionByIndex(0, &description), ZIRK_OK);
    return description.flags;
}

// Returns whether the unit of type `unitType` on this track is bypassed.
bool isBypassed(ZIRK::ChannelGroup *track, ZIRK_DSP_TYPE unitType)
{
    // The position of a unit on the track is not fixed here, so the search goes by type and the
    // first match decides. If the bypass state can't be read, the result is false.
    int count = 0;
    EXPECT_EQ(track->getNumDSPs(&count), ZIRK_OK);
    for (int i = 0; i < count; ++i)
    {
        ZIRK::DSP *unit = nullptr;
        ZIRK_DSP_TYPE type;
        bool bypass = false;
        if (track->getDSP(i, &unit) == ZIRK_OK && unit->getType(&type) == ZIRK_OK && type == unitType)
            return unit->getBypass(&bypass) == ZIRK_OK && bypass;
    }
    // Without this failure, a missing unit would look like one that is not bypassed, and a case
    // that expects 0 would pass for the wrong reason.
    ADD_FAILURE() << "no such unit";
    return false;
}
} // namespace

TEST(OldBanks, ATonePlaysTheSameFromEveryVersion)
{
    for (uint32_t version = 69; version <= kNewestVersion; ++version)
    {
        OldBankRig rig(version);
        // The settings stay at the defaults of the test items, so a version whose defaults load
        // differently shows up as a gain other than 1. Frame 10000 is well inside the 48000
        // samples of the waveform.
        rig.event.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(kTone, 48000)), rig.event)}};
        EXPECT_NEAR(rig.gainAt(10000), 1, 1e-3f) << version;
    }
}

// Some settings are only stored in later versions. When an older bank loads, the runtime must choose these settings so
// that the bank sounds as before.
TEST(OldBanks, MissingSettingsAreDerivedFromOlderOnes)
{
    // Every case builds the same content twice, once for version `since` - 1 and once for `since`.
    // Where `before` and `after` differ, the difference comes from the version alone. To cover a
    // new setting, add an entry; the loop at the end needs no change.
    const struct
    {
        // Says what held before `since`, and appears in the failure message.
        const char *name;
        uint32_t since; // the first version that stores the setting
        // Makes and loads a bank, and returns a value that depends on the setting.
        std::function<float(OldBankRig &)> measure;
        float before, after; // expected from a bank of the last version before `since`, and from one of version `since`
    } cases[] = {
        {"whether a waveform streams was set in its instruments", 70,
         [](OldBankRig &rig)
         {
             // Both versions must report a stream: the older bank has to arrive at the same answer
             // without the stored setting.
             rig.event.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(kTone, 48000), 2), rig.event)}};
             rig.load();
             bool isStream = false;
             EXPECT_EQ(rig.runtime.event(kEvent)->isStream(&isStream), ZIRK_OK);
             return float(isStream);
         },
         1, 1},
        {"the pitch at the minimum of a parameter was minimum / reference", 80,
         [](OldBankRig &rig)
         {
             // Sample i has the value i / 48000, so the level that is heard tells how far playback
             // has come, and thereby its speed.
             Samples ramp(48000);
             for (size_t i = 0; i < ramp.size(); ++i)
                 ramp[i] = float(i) / float(ramp.size());
             const uint32_t speedParameter = rig.bank.parameter({.name = "Speed", .minimum = 2, .maximum = 8});
             rig.event.parameters = {speedParameter};
             rig.event.triggered = {{rig.bank.instrument(rig.bank.waveform(ramp), rig.event,
                                                         {.pitchParameter = rig.bank.parameterOf(speedParameter),
                                                          .pitchReference = 8,
                                                          .pitchAtMinimum = 0.5f})}};
             // gainAt() divided by kTone, which the ramp doesn't contain, so this is undone. At
             // normal speed, frame 24000 is sample 24000 with the value 0.5, and doubling gives 1,
             // so the result is the pitch. The old bank must give 2 / 8 = 0.25: sample 6000,
             // 0.125, doubled 0.25. The newer one uses the stored 0.5.
             return rig.gainAt(24000) * kTone * 2;
         },
         0.25f, 0.5f},
        {"time-locked instruments repeated to the end of their clip", 84,
         [](OldBankRig &rig)
         {
             // The waveform has 4800 samples, so at frame 30000 it is heard only if it repeats;
             // that would be its seventh pass.
             rig.event.timeLocked = {{rig.bank.instrument(rig.bank.waveform(constant(kTone, 4800)), rig.event)}};
             return rig.gainAt(30000);
         },
         1, 0},
        {"triggered instruments played once, as they do now", 84,
         [](OldBankRig &rig)
         {
             // Counterpart of the case above: the repetition that is derived for time-locked
             // instruments must not reach triggered ones, so both versions are silent at frame
             // 30000.
             rig.event.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(kTone, 4800)), rig.event)}};
             return rig.gainAt(30000);
         },
         0, 0},
        {"envelopes had straight segments", 87,
         [](OldBankRig &rig)
         {
             // At 48000 samples per second, 0.512 s are 24576 samples, or exactly 48 blocks, so
             // half of the attack falls on a block boundary. A straight rise from -20 dB to 0 is
             // then at -10 dB. With the shape 1, only 20 / 33.33 = 0.6 dB are gained by then,
             // which gives -19.4 dB.
             const float seconds = 0.512f, attackShape = 1;
             const uint32_t envelope =
                 rig.bank.modulator(rig.event.masterTrack(), 0, 0,
                                    bytes(-20.0f, 0.0f, 0.0f, seconds, 0.0f, 0.0f, 0.0f, attackShape, 0.0f, 0.0f));
             rig.event.trackProperties = {{.index = 0, .modulators = {envelope}}};
             rig.event.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(kTone, 48000)), rig.event)}};
             return 20 * std::log10(rig.gainAt(12288 + 512)); // half of the attack, heard one block (512) later
         },
         -10, -20 + 20 / (1 + 32.333336f)},
        {"endless playlists were cut off at the end of their clip", 88,
         [](OldBankRig &rig)
         {
             const uint32_t entry = rig.bank.instrument(rig.bank.waveform(constant(kTone, 4800)), rig.event,
                                                        {.loopCount = -1, .isEntry = true});
             // The clip ends at 12000, in the middle of the third pass of the 4800 samples. At
             // 14000 that pass would still sound, so silence there means that the end of the clip
             // cut the playlist off.
             rig.event.triggered = {{rig.bank.multi({entry}, rig.event), 0, 12000}};
             return rig.gainAt(14000);
         },
         0, 1},
        {"loudness meters were bypassed", 89,
         [](OldBankRig &rig)
         {
             constexpr uint32_t kMeter = 30;
             // The event has no instruments: the case looks at the state of the unit on the track,
             // not at the sound.
             rig.event.effects = {rig.bank.effect(kMeter, {})};
             rig.load();
             Quorin::EventInstance *instance = rig.runtime.create(kEvent);
             EXPECT_EQ(instance->start(), ZIRK_OK);
             rig.runtime.renderBlocks(2);
             ZIRK::ChannelGroup *track = nullptr;
             EXPECT_EQ(instance->getChannelGroup(&track), ZIRK_OK);
             return float(isBypassed(track, ZIRK_DSP_TYPE_LOUDNESS_METER));
         },
         1, 0},
        {"events on a bus without an output were hidden from the host", 97,
         [](OldBankRig &rig)
         {
             // Input bus 20 leads nowhere, as its output is 0. Both events have the flags 0. An
             // old bank must hide only the inner event, which leaves a count of 1; from version 97
             // the stored flags decide for both, which leaves 0.
             rig.bank.inputBus(20, 0);
             EventItem inner{.number = 200, .flags = 0, .inputBus = 20};
             rig.bank.add(inner);
             rig.event.flags = 0;
             rig.load();
             int count = 0;
             EXPECT_EQ(rig.loaded->getEventCount(&count), ZIRK_OK);
             return float(count);
         },
         1, 0},
        {"snapshots did not end by themselves", 100,
         [](OldBankRig &rig)
         {
             rig.event.inputBus = 0;
             rig.event.snapshot = rig.bank.snapshot({});
             rig.load();
             Quorin::EventInstance *instance = rig.runtime.create(kEvent);
             EXPECT_EQ(instance->start(), ZIRK_OK);
             // Ten blocks give the instance time to end. The event contains nothing but its
             // snapshot, so only the rule of the version decides whether it is still playing.
             rig.runtime.renderBlocks(10);
             return float(stateOf(instance));
         },
         ZIRK_QUORIN_PLAYBACK_PLAYING, ZIRK_QUORIN_PLAYBACK_STOPPED},
        {"a parameter of the compressor set whether it uses its sidechain", 110,
         [](OldBankRig &rig)
         {
             constexpr uint32_t kCompressor = 18, kSpeech = 200;
             const auto floatProperty = [](float value) { return bytes(0u, value); };
             // Unlike the float properties, this one carries its size in two bytes before the
             // value, here 4 bytes with the integer 1.
             const std::string usesSideChain = bytes(3u, uint16_t(sizeof(int)), 1);
             const uint32_t compressor =
                 rig.bank.effect(kCompressor, {floatProperty(-60), floatProperty(50), floatProperty(1),
                                               floatProperty(10), floatProperty(0), usesSideChain});
             // The side chain sits on the speech bus but names the compressor on the music bus, so
             // the speech can control the level of the music.
             const uint32_t sideChain = rig.bank.sideChain({compressor}, {});
             rig.bank.inputBus(10, rig.bank.groupBus("bus:/Music", BusItem{.effects = {compressor}}));
             rig.bank.inputBus(20, rig.bank.groupBus("bus:/Speech", BusItem{.effects = {sideChain}}));
             const uint32_t tone = rig.bank.waveform(constant(kTone, 48000));
             EventItem speechEvent{.number = kSpeech, .inputBus = 20};
             speechEvent.triggered = {{rig.bank.instrument(tone, speechEvent)}};
             rig.bank.add(speechEvent);
             rig.event.inputBus = 10;
             rig.event.triggered = {{rig.bank.instrument(tone, rig.event)}};
             rig.load();
             EXPECT_EQ(rig.runtime.create(kSpeech)->start(), ZIRK_OK);
             EXPECT_EQ(rig.runtime.create(kEvent)->start(), ZIRK_OK);
             // Rounding counts the tones that are heard. A ducked tone is quiet but not silent,
             // and its remainder of less than half a tone must not matter.
             return std::round(rig.runtime.renderBlocks(40).left().back() / (kTone * kSpeakerGain));
         },
         1, 2}, // 1: the speech ducks the music, so only the speech is heard; 2: both are heard
        {"built-in parameters were always read-only", 114,
         [](OldBankRig &rig)
         { return float(parameterFlags(rig, {.name = "Distance", .kind = 1}) & ZIRK_QUORIN_PARAMETER_READONLY); },
         1, 0},
        {"whether a parameter has labels followed from its labels", 141,
         [](OldBankRig &rig) {
             // The parameter has labels in both versions, but the item doesn't set the flag. From
             // version 141 the stored flag counts, so the labels alone no longer produce it.
             return float(parameterFlags(rig, {.name = "Night", .labels = {"No", "Yes"}}) &
                          ZIRK_QUORIN_PARAMETER_LABELED);
         },
         ZIRK_QUORIN_PARAMETER_LABELED, 0},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.name);
        for (const auto &[version, expected] : {std::pair{each.since - 1, each.before}, {each.since, each.after}})
        {
            // A new rig for each version, because load() changes the bank and the runtime keeps
            // what it has loaded.
            OldBankRig rig(version);
            EXPECT_NEAR(each.measure(rig), expected, 1e-3f) << version;
        }
    }
}

TEST(OldBanks, WaveformsOfAnotherBankPlayInAnyLoadOrder)
{
    EventBank sounds(69), events(69);
    // The two banks need different IDs, since one runtime holds both.
    sounds.bankID = 2;
    sounds.section("sounds");
    EventItem event{.number = kEvent};
    // The waveform is stored in `sounds`, while the instrument in `events` only refers to it by
    // number. Neither bank can play the event alone.
    event.triggered = {{events.instrument(sounds.waveform(constant(kTone, 48000)), event)}};
    events.add(event);
    for (const auto &[first, second] : {std::pair{&sounds, &events}, {&events, &sounds}})
    {
        EventRuntime runtime;
        runtime.load(*first);
        runtime.load(*second);
        EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSpeakerGain, 1e-3f);
    }
}

// In old versions, an effect in the bank of the music measured the level of the speech. Now a modulator measures this
// level. Either bank may load first, and the event of this first bank may already play when the other bank loads.
TEST(OldBanks, SpeechDucksMusicInAnyLoadOrder)
{
    constexpr uint32_t kLevelFollower = 50, kMusicBus = 60, kSpeech = 200, kVersion = 82;
    const auto floatProperty = [](float value) { return bytes(0u, value); };
    EventBank speechBank(kVersion), musicBank(kVersion);
    // Refers to the effect by a number that belongs to the other bank. If the speech bank loads
    // first, this link has no target until the music bank arrives.
    speechBank.inputBus(
        20, speechBank.groupBus("bus:/Speech", BusItem{.effects = {speechBank.sideChain({kLevelFollower}, {})}}));
    musicBank.bankID = 2;
    musicBank.section("music");
    musicBank.effect(0, {floatProperty(10), floatProperty(10)}, {.number = kLevelFollower});
    // The speech tone of 0.01 is at -40 dB, above both -60 and -50, so the full -12 dB are
    // expected on the music bus.
    const uint32_t duckingModulator =
        musicBank.modulator(kMusicBus, 0, 2, bytes(0u, -12.0f, -60.0f, -50.0f, id(kLevelFollower)));
    musicBank.inputBus(
        10, musicBank.groupBus("bus:/Music", BusItem{.properties = {{.index = 0, .modulators = {duckingModulator}}},
                                                     .number = kMusicBus}));
    EventItem speechEvent{.number = kSpeech, .inputBus = 20}, musicEvent{.number = kEvent, .inputBus = 10};
    speechEvent.triggered = {{speechBank.instrument(speechBank.waveform(constant(0.01f, 480000)), speechEvent)}};
    musicEvent.triggered = {{musicBank.instrument(musicBank.waveform(constant(kTone, 480000)), musicEvent)}};
    speechBank.add(speechEvent);
    musicBank.add(musicEvent);
    for (const auto &[firstBank, firstEvent, secondBank, secondEvent] :
         {std::tuple{&speechBank, kSpeech, &musicBank, kEvent}, {&musicBank, kEvent, &speechBank, kSpeech}})
    {
        EventRuntime runtime;
        runtime.load(*firstBank);
        EXPECT_EQ(runtime.create(firstEvent)->start(), ZIRK_OK);
        // Mixing before the second load makes the first event really play, so the link between the
        // banks must be made while sound is running.
        runtime.renderBlocks(20);
        runtime.load(*secondBank);
        EXPECT_EQ(runtime.create(secondEvent)->start(), ZIRK_OK);
        // Removes the speech from the sum to get the music alone. At -12 dB the music is 0.5 *
        // 0.251 = 0.126; with the speech the sum is 0.136. Subtracting 0.01 and dividing by 0.5
        // gives 0.251 again.
        const float level = (runtime.renderBlocks(40).left().back() / kSpeakerGain - 0.01f) / kTone;
        EXPECT_NEAR(20 * std::log10(level), -12, 0.1f) << firstEvent;
    }
}
