// Plays each random event in two setups that must sound the same, for example alone and as an inner event. Other tests
// check what the events play.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kSongEvent = 100, kOuterEvent = 200, kInnerEvent = 300, kInputBus = 10;
constexpr uint32_t kEighth = 12000;                  // in ticks, at 120 beats a minute
constexpr int kGameFrames = 40, kBlocksPerFrame = 6; // frames of the game; the host makes calls before each of them

// A setup in which the song must sound as in the plain setup, whose fields have the default values.
struct Variant
{
    const char *name;
    int idleBlocks = 0;       // how long the runtime is idle before the event starts
    bool isNested = false;    // the song plays as an inner event
    bool isRestarted = false; // the event is started twice in the same game frame
    bool hasExtraBus = false;
    // The host does not make the song jump. This is necessary with a large lookahead, because a jump would come too
    // late for the sounds that are already scheduled.
    bool hasNoJumps = false;
    float lookahead = -1; // in samples; below 0: the default
    uint32_t version = kNewestVersion;
    float tolerance = 2e-3f;
};

// Returns a bank with a random song. With the same seed, all variants get the same song.
EventBank makeRandomBank(uint32_t seed, const Variant &variant)
{
    std::mt19937 random(seed);
    const auto randomBelow = [&](uint32_t end) { return uint32_t(random() % end); };
    EventBank bank(variant.version);
    const uint32_t allBus = bank.groupBus("bus:/All", BusItem{.volume = -float(randomBelow(6))});
    bank.inputBus(kInputBus, variant.hasExtraBus ? bank.groupBus("bus:/More", BusItem{.output = allBus}) : allBus);
    const auto addRandomTone = [&]
    { return bank.waveform(sine(100 + float(randomBelow(400)), 48000, 4000 + int(randomBelow(20000)), 0.1f)); };

    EventItem innerEvent{.number = kInnerEvent, .inputBus = kInputBus},
        songEvent{.number = kSongEvent, .inputBus = kInputBus};
    innerEvent.triggered = {{bank.instrument(addRandomTone(), innerEvent), 0, 9600},
                            {bank.instrument(addRandomTone(), innerEvent), 12000, 9600}};
    bank.add(innerEvent);
    songEvent.triggered = {{bank.instrument(addRandomTone(), songEvent), 0, 9600}};
    const uint32_t firstPartEnd = kEighth * (1 + randomBelow(4)), secondPartEnd = 2 * firstPartEnd;
    const uint32_t lastStart = variant.hasNoJumps ? firstPartEnd : secondPartEnd; // all sounds begin before it
    const uint32_t trackNumbers[] = {0, bank.track(songEvent, {.volume = -3})};
    const uint32_t powerLayout = bank.parameter({.name = "Power", .flags = 1});
    std::vector<uint32_t> poweredInstruments;
    for (uint32_t left = 1 + randomBelow(4); left > 0; --left)
    {
        InstrumentItem item{
            .volume = -float(randomBelow(12)), .track = trackNumbers[randomBelow(2)], .number = bank.next()};
        item.loopCount = int(randomBelow(3));
        item.pitch = randomBelow(3) ? 0 : float(randomBelow(24)) - 12;
        if (randomBelow(4) == 0)
            item.properties = {{.index = 0, .modulators = {bank.oscillator(item.number, 0, randomBelow(4), 3, 6)}}};
        if (randomBelow(4) == 0)
            item.maxPolyphony = 1;
        const bool needsPower = randomBelow(4) == 0;
        if (needsPower)
            item.conditions = EventBank::within(bank.parameterOf(powerLayout), 0.5f, 1);
        const uint32_t kind = randomBelow(6);
        uint32_t instrument;
        if (kind == 0)
            instrument = bank.nested(kInnerEvent, songEvent, item);
        else if (kind == 1)
        {
            const InstrumentItem entry{.loopCount = std::exchange(item.loopCount, 0), .isEntry = true};
            instrument = bank.multi({bank.instrument(addRandomTone(), songEvent, entry)}, songEvent, 1, item);
        }
        else
            instrument = bank.instrument(addRandomTone(), songEvent, item);
        if (needsPower)
            poweredInstruments.push_back(instrument);
        (randomBelow(2) ? songEvent.triggered : songEvent.timeLocked)
            .push_back({instrument, randomBelow(lastStart), 2000 + randomBelow(lastStart)});
    }

    // The song has two parts, and each of them loops. With the parameter "Danger", the host makes the song jump from
    // one part to the other, on the next eighth note.
    const uint32_t dangerLayout = bank.parameter({.name = "Danger", .flags = 1}), firstMarker = bank.next(),
                   secondMarker = bank.next();
    const auto isDangerIn = [&](float minimum, float maximum)
    { return EventBank::within(bank.parameterOf(dangerLayout), minimum, maximum); };
    songEvent.tempos = {{0, 120}};
    songEvent.markers = {{firstMarker, 0, "calm"}, {secondMarker, firstPartEnd, "danger"}};
    songEvent.transitions = {{bank.next(), secondMarker, 0, firstPartEnd, isDangerIn(0.5f, 1), 0, 2, 1},
                             {bank.next(), firstMarker, firstPartEnd, secondPartEnd, isDangerIn(0, 0.4f), 0, 2, 1},
                             {bank.next(), firstMarker, firstPartEnd, firstPartEnd},
                             {bank.next(), secondMarker, secondPartEnd, secondPartEnd}};
    const uint32_t volumeCurve = bank.curve(songEvent.masterTrack(), 0, {{0, -9}, {1, 0}});
    songEvent.trackProperties = {{.index = 0, .curves = {volumeCurve}}};
    songEvent.parameters = {bank.use(bank.parameterOf(dangerLayout), {volumeCurve}, {}),
                            bank.use(bank.parameterOf(powerLayout), {}, poweredInstruments)};
    bank.add(songEvent);
    EventItem outerEvent{.number = kOuterEvent, .inputBus = kInputBus};
    outerEvent.triggered = {{bank.nested(kSongEvent, outerEvent), 0, 4800000}};
    bank.add(outerEvent);
    return bank;
}

// Plays the song while the host makes random calls. Returns the output from the first sound on.
Samples play(uint32_t seed, const Variant &variant)
{
    EventRuntime runtime;
    runtime.load(makeRandomBank(seed, variant));
    runtime.renderBlocks(1 + variant.idleBlocks);
    ZIRK::Quorin::EventInstance *instance = runtime.create(variant.isNested ? kOuterEvent : kSongEvent);
    EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULELOOKAHEAD, variant.lookahead), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(variant.isRestarted ? instance->start() : ZIRK_OK, ZIRK_OK);
    Samples heard;
    std::mt19937 random(seed);
    for (int gameFrame = 0; gameFrame < kGameFrames; ++gameFrame)
    {
        const float value = float(random() % 100) / 100;
        switch (random() % 12)
        {
        case 0:
            EXPECT_EQ(instance->setVolume(0.1f + value), ZIRK_OK);
            break;
        case 1:
            EXPECT_EQ(instance->setPitch(0.5f + value), ZIRK_OK);
            break;
        case 2:
            EXPECT_EQ(variant.hasNoJumps ? ZIRK_OK : runtime->setParameterByName("Danger", value), ZIRK_OK);
            break;
        case 3:
        case 4:
            EXPECT_EQ(runtime->setParameterByName("Power", value), ZIRK_OK);
            break;
        }
        const Samples newSamples = runtime.renderBlocks(kBlocksPerFrame).left();
        heard.insert(heard.end(), newSamples.begin(), newSamples.end());
    }
    heard.erase(heard.begin(), std::find_if(heard.begin(), heard.end(), [](float sample) { return sample != 0; }));
    return heard;
}
} // namespace

TEST(RandomPairs, SoundTheSameInEquivalentSetups)
{
    const Variant variants[] = {
        {.name = "started later", .idleBlocks = 5},
        {.name = "nested", .isNested = true},
        {.name = "restarted", .isRestarted = true},
        {.name = "through more buses", .hasExtraBus = true},
        // A change of pitch comes too late for sounds that are already scheduled. These may begin some samples too
        // early or too late.
        {.name = "scheduled far ahead", .hasNoJumps = true, .lookahead = 9600, .tolerance = 0.03f},
        {.name = "from an older bank", .version = 139}};
    for (const int seed : Seeds(60))
    {
        for (const Variant &variant : variants)
        {
            const Samples plainOutput = play(
                uint32_t(seed), {.hasNoJumps = variant.hasNoJumps, .lookahead = variant.hasNoJumps ? 1200.0f : -1});
            if (plainOutput.empty()) // the song stays in a part without sounds
                continue;
            Samples variantOutput = play(uint32_t(seed), variant);
            const size_t length = std::min(plainOutput.size(), variantOutput.size());
            EXPECT_LT(std::max(plainOutput.size(), variantOutput.size()) - length, 64u)
                << variant.name << ", seed " << seed;
            variantOutput.resize(length);
            EXPECT_LT(difference(variantOutput, Samples(plainOutput.begin(), plainOutput.begin() + long(length))),
                      variant.tolerance)
                << variant.name << ", seed " << seed;
        }
    }
}
