// Time-locked layers of music, nested in each other: sounds, playlists and inner events, which loop and have pitches.
// Wherever the timeline is entered, each layer must be where it would be had it played from the start. An inner event
// that follows itself must not fail at its own instance limit.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kSong = 100, kSampleAccurate = 1;
constexpr int kBlocks = 160;

struct Author
{
    EventBank bank;
    std::mt19937 random;
    bool isLimited = false; // of each inner event only one instance may play
    uint32_t lastEvent = 1000;

    uint32_t below(uint32_t end) { return uint32_t(random() % end); }
    float pitch() { return below(3) ? 0 : float(below(24)) - 12; }
    uint32_t layer(EventItem &event, int depth, bool isEntry = false)
    {
        InstrumentItem item{.pitch = pitch(), .loopCount = int(below(3)), .isEntry = isEntry};
        if (!isEntry && below(2))
            item.track = bank.track(event, {.pitch = pitch()});
        const uint32_t kind = depth > 2 ? 0 : below(3);
        if (kind == 0)
            return bank.instrument(bank.waveform(sine(60 + float(below(300)), 48000, 3000 + int(below(30000)), 0.1f)),
                                   event, item);
        item.loopCount = kind == 1 ? -1 : 0;
        return kind == 1 ? bank.multi({layer(event, depth + 1, true)}, event, 0, item)
                         : bank.nested(addEvent(depth + 1), event, item);
    }
    uint32_t addEvent(int depth)
    {
        EventItem event{.number = lastEvent += 100, .trackPitch = pitch(), .schedulingMode = kSampleAccurate};
        event.maxInstances = isLimited ? 1 : 32;
        event.stealingMode = below(5);
        const uint32_t length = 20000 + below(60000);
        event.timeLocked = {{layer(event, depth), below(2) * below(10000), length}};
        if (below(3) == 0)
        {
            const uint32_t end = 5000 + below(15000);
            event.markers = {{event.number + 10, below(end - 2000), ""}};
            event.transitions = {{event.number + 11, event.number + 10, end, end}};
        }
        bank.add(event);
        return event.number;
    }
    // Plays the song from `startMs` on. With an `end` it jumps from there to `destination`.
    Samples play(uint32_t seed, int startMs, uint32_t end = 0, uint32_t destination = 0)
    {
        random.seed(seed);
        EventItem song{.number = kSong, .schedulingMode = kSampleAccurate};
        song.timeLocked = {{bank.nested(addEvent(1), song), 0, 480000}};
        if (end)
        {
            song.markers = {{50, destination, ""}};
            song.transitions = {{51, 50, end, end}};
        }
        bank.add(song);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(kSong);
        EXPECT_EQ(instance->setTimelinePosition(startMs), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        return runtime.renderBlocks(kBlocks).left();
    }
};

// Counts the samples that are not heard near their place in `wanted`. With a pitch, sounds end between two samples, and
// one sample of a slow event lasts several of the mixer.
long countOthers(const Samples &heard, const Samples &wanted, size_t shift)
{
    constexpr float kTolerance = 4e-3f;
    constexpr size_t kBegin = 1300, kNear = 16;
    long others = 0;
    for (size_t i = kBegin; i + shift + kNear < wanted.size() && i < heard.size(); ++i)
    {
        bool isThere = false;
        for (size_t other = i + shift - kNear; other <= i + shift + kNear && !isThere; ++other)
            isThere = std::fabs(heard[i] - wanted[other]) < kTolerance;
        others += !isThere;
    }
    return others;
}
} // namespace

TEST(RandomLayers, StartWhereTheyWouldBeHoweverLateTheyAreEntered)
{
    constexpr long kBorders = 2000;
    for (const int seed : Seeds(40))
    {
        const Samples whole = Author().play(uint32_t(seed), 0);
        for (const int start : {150, 700})
            EXPECT_LT(countOthers(Author().play(uint32_t(seed), start), whole, size_t(start) * 48), kBorders)
                << "seed " << seed << " from " << start << " ms";
    }
}

TEST(RandomLayers, DoNotFailAtTheirOwnInstanceLimit)
{
    for (const int seed : Seeds(40))
    {
        const uint32_t end = 20000 + uint32_t(seed) * 977 % 9000, destination = uint32_t(seed) * 1511 % 20000;
        Author limited;
        limited.isLimited = true;
        const Samples heard = limited.play(uint32_t(seed), 0, end, destination);
        EXPECT_LT(difference(heard, Author().play(uint32_t(seed), 0, end, destination)), 1e-3f) << "seed " << seed;
    }
}
