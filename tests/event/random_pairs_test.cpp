// Plays each random event in two setups that must sound the same, for example alone and as an inner event. Other tests
// check what the events play.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kSong = 100, kOuter = 200, kInner = 300, kInput = 10;
constexpr uint32_t kEighth = 12000;             // at 120 beats a minute
constexpr int kFrames = 40, kBlocksInFrame = 6; // the host acts between frames

struct Variant
{
    const char *name;
    int idleBlocks = 0;       // how long the runtime is idle before the event starts
    bool isNested = false;    // the song plays as an inner event
    bool isRestarted = false; // the event is started twice in the same frame
    bool hasExtraBus = false;
    // The host does not make the song jump, because a jump would come too late for what is already scheduled.
    bool hasNoJumps = false;
    float lookahead = -1; // in samples; below 0: the default
    uint32_t version = kNewestVersion;
    float tolerance = 2e-3f;
};

EventBank build(uint32_t seed, const Variant &variant)
{
    std::mt19937 random(seed);
    const auto below = [&](uint32_t end) { return uint32_t(random() % end); };
    EventBank bank(variant.version);
    const uint32_t bus = bank.groupBus("bus:/All", BusItem{.volume = -float(below(6))});
    bank.inputBus(kInput, variant.hasExtraBus ? bank.groupBus("bus:/More", BusItem{.output = bus}) : bus);
    const auto tone = [&]
    { return bank.waveform(sine(100 + float(below(400)), 48000, 4000 + int(below(20000)), 0.1f)); };

    EventItem inner{.number = kInner, .inputBus = kInput}, song{.number = kSong, .inputBus = kInput};
    inner.triggered = {{bank.instrument(tone(), inner), 0, 9600}, {bank.instrument(tone(), inner), 12000, 9600}};
    bank.add(inner);
    song.triggered = {{bank.instrument(tone(), song), 0, 9600}};
    const uint32_t middle = kEighth * (1 + below(4)), end = 2 * middle; // ends of the first and second part
    const uint32_t lastStart = variant.hasNoJumps ? middle : end;       // where the last sound may begin
    const uint32_t tracks[] = {0, bank.track(song, {.volume = -3})};
    const uint32_t power = bank.parameter({.name = "Power", .flags = 1});
    std::vector<uint32_t> powered;
    for (uint32_t left = 1 + below(4); left > 0; --left)
    {
        InstrumentItem item{.volume = -float(below(12)), .track = tracks[below(2)], .number = bank.next()};
        item.loopCount = int(below(3));
        item.pitch = below(3) ? 0 : float(below(24)) - 12;
        if (below(4) == 0)
            item.properties = {{.index = 0, .modulators = {bank.oscillator(item.number, 0, below(4), 3, 6)}}};
        if (below(4) == 0)
            item.maxPolyphony = 1;
        const bool isPowered = below(4) == 0;
        if (isPowered)
            item.conditions = EventBank::within(bank.parameterOf(power), 0.5f, 1);
        const uint32_t kind = below(6);
        uint32_t instrument;
        if (kind == 0)
            instrument = bank.nested(kInner, song, item);
        else if (kind == 1)
        {
            const InstrumentItem entry{.loopCount = std::exchange(item.loopCount, 0), .isEntry = true};
            instrument = bank.multi({bank.instrument(tone(), song, entry)}, song, 1, item);
        }
        else
            instrument = bank.instrument(tone(), song, item);
        if (isPowered)
            powered.push_back(instrument);
        (below(2) ? song.triggered : song.timeLocked)
            .push_back({instrument, below(lastStart), 2000 + below(lastStart)});
    }

    // The song has two parts, which both loop. With a parameter, the host makes the song jump from one part to the
    // other.
    const uint32_t danger = bank.parameter({.name = "Danger", .flags = 1}), first = bank.next(), second = bank.next();
    const auto isIn = [&](float from, float to) { return EventBank::within(bank.parameterOf(danger), from, to); };
    song.tempos = {{0, 120}};
    song.markers = {{first, 0, "calm"}, {second, middle, "danger"}};
    song.transitions = {{bank.next(), second, 0, middle, isIn(0.5f, 1), 0, 2, 1},
                        {bank.next(), first, middle, end, isIn(0, 0.4f), 0, 2, 1},
                        {bank.next(), first, middle, middle},
                        {bank.next(), second, end, end}};
    const uint32_t louder = bank.curve(song.masterTrack(), 0, {{0, -9}, {1, 0}});
    song.trackProperties = {{.index = 0, .curves = {louder}}};
    song.parameters = {bank.use(bank.parameterOf(danger), {louder}, {}),
                       bank.use(bank.parameterOf(power), {}, powered)};
    bank.add(song);
    EventItem outer{.number = kOuter, .inputBus = kInput};
    outer.triggered = {{bank.nested(kSong, outer), 0, 4800000}};
    bank.add(outer);
    return bank;
}

// Returns the output from the first sound on.
Samples play(uint32_t seed, const Variant &variant)
{
    EventRuntime runtime;
    runtime.load(build(seed, variant));
    runtime.renderBlocks(1 + variant.idleBlocks);
    ZIRK::Quorin::EventInstance *instance = runtime.create(variant.isNested ? kOuter : kSong);
    EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULELOOKAHEAD, variant.lookahead), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(variant.isRestarted ? instance->start() : ZIRK_OK, ZIRK_OK);
    Samples heard;
    std::mt19937 random(seed);
    for (int frame = 0; frame < kFrames; ++frame)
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
        const Samples more = runtime.renderBlocks(kBlocksInFrame).left();
        heard.insert(heard.end(), more.begin(), more.end());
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
        // A change of pitch comes too late for what is already scheduled, so sounds may begin some samples earlier or
        // later.
        {.name = "scheduled far ahead", .hasNoJumps = true, .lookahead = 9600, .tolerance = 0.03f},
        {.name = "from an older bank", .version = 139}};
    for (const int seed : Seeds(60))
    {
        for (const Variant &variant : variants)
        {
            const Samples plain = play(
                uint32_t(seed), {.hasNoJumps = variant.hasNoJumps, .lookahead = variant.hasNoJumps ? 1200.0f : -1});
            if (plain.empty()) // the song stays in a part without sounds
                continue;
            Samples other = play(uint32_t(seed), variant);
            const size_t length = std::min(plain.size(), other.size());
            EXPECT_LT(std::max(plain.size(), other.size()) - length, 64u) << variant.name << ", seed " << seed;
            other.resize(length);
            EXPECT_LT(difference(other, Samples(plain.begin(), plain.begin() + long(length))), variant.tolerance)
                << variant.name << ", seed " << seed;
        }
    }
}
