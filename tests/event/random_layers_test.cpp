// Time-locked layers of music, nested in each other: sounds, playlists and inner events, which loop and have pitches.
// When playback starts in the middle of the timeline, each layer must begin at the position that it would have reached
// from the start. When an inner event is followed by a new instance of itself, its instance limit must not refuse the
// new one.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kSong = 100, kSampleAccurate = 1;
constexpr int kBlocks = 160;

// Makes and plays a random song.
struct SongBuilder
{
    EventBank bank;
    std::mt19937 random;
    bool isLimited = false; // each inner event allows only one instance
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
    // Plays the song from `startMs` on. Unless `end` is 0, the song jumps from there to `destination`.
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

// Counts the samples of `heard` that differ from all samples of `expected` near the same position. Exact positions
// can't be compared: with a pitch, sounds end between two samples, and one sample of a slow event lasts for several
// mixer samples.
long countDifferences(const Samples &heard, const Samples &expected, size_t offset)
{
    constexpr float kTolerance = 4e-3f;
    constexpr size_t kBegin = 1300, kNear = 16;
    long differences = 0;
    for (size_t i = kBegin; i + offset + kNear < expected.size() && i < heard.size(); ++i)
    {
        bool isFound = false;
        for (size_t other = i + offset - kNear; other <= i + offset + kNear && !isFound; ++other)
            isFound = std::fabs(heard[i] - expected[other]) < kTolerance;
        differences += !isFound;
    }
    return differences;
}
} // namespace

TEST(RandomLayers, StartAtTheRightPositionInTheMiddleOfTheTimeline)
{
    constexpr long kAllowedDifferences = 2000; // where sounds begin and end
    for (const int seed : Seeds(40))
    {
        const Samples whole = SongBuilder().play(uint32_t(seed), 0);
        for (const int start : {150, 700})
            EXPECT_LT(countDifferences(SongBuilder().play(uint32_t(seed), start), whole, size_t(start) * 48),
                      kAllowedDifferences)
                << "seed " << seed << " from " << start << " ms";
    }
}

TEST(RandomLayers, AnInstanceLimitOf1DoesNotRefuseTheNextPass)
{
    for (const int seed : Seeds(40))
    {
        const uint32_t end = 20000 + uint32_t(seed) * 977 % 9000, destination = uint32_t(seed) * 1511 % 20000;
        SongBuilder limited;
        limited.isLimited = true;
        const Samples heard = limited.play(uint32_t(seed), 0, end, destination);
        EXPECT_LT(difference(heard, SongBuilder().play(uint32_t(seed), 0, end, destination)), 1e-3f) << "seed " << seed;
    }
}
