// Plays songs of time-locked layers, which are nested in each other: sounds, playlists and inner events, with loops and
// pitches. When playback starts in the middle of the timeline, each layer must begin at the position that it would have
// reached from the start. After a jump, a new instance of an inner event follows the old one. An instance limit of 1
// must not refuse the new instance.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kSong = 100, kSampleAccurateStart = 1; // `kSampleAccurateStart` is a scheduling mode
constexpr int kPlayedBlocks = 160;

// Makes and plays a random song.
struct SongBuilder
{
    EventBank bank;
    std::mt19937 random;
    bool allowsOneInstance = false; // each inner event allows only one instance
    uint32_t lastEventNumber = 1000;

    uint32_t randomBelow(uint32_t end) { return uint32_t(random() % end); }
    float randomPitch() { return randomBelow(3) ? 0 : float(randomBelow(24)) - 12; }
    // Adds an instrument with random content to `event`. `depth`: how many events and playlists there are around the
    // instrument.
    uint32_t addRandomLayer(EventItem &event, int depth, bool isEntry = false)
    {
        InstrumentItem item{.pitch = randomPitch(), .loopCount = int(randomBelow(3)), .isEntry = isEntry};
        if (!isEntry && randomBelow(2))
            item.track = bank.track(event, {.pitch = randomPitch()});
        const uint32_t kind = depth > 2 ? 0 : randomBelow(3);
        if (kind == 0)
            return bank.instrument(
                bank.waveform(sine(60 + float(randomBelow(300)), 48000, 3000 + int(randomBelow(30000)), 0.1f)), event,
                item);
        item.loopCount = kind == 1 ? -1 : 0;
        return kind == 1 ? bank.multi({addRandomLayer(event, depth + 1, true)}, event, 0, item)
                         : bank.nested(addRandomEvent(depth + 1), event, item);
    }
    uint32_t addRandomEvent(int depth)
    {
        EventItem event{
            .number = lastEventNumber += 100, .trackPitch = randomPitch(), .schedulingMode = kSampleAccurateStart};
        event.maxInstances = allowsOneInstance ? 1 : 32;
        event.stealingMode = randomBelow(5);
        const uint32_t length = 20000 + randomBelow(60000);
        event.timeLocked = {{addRandomLayer(event, depth), randomBelow(2) * randomBelow(10000), length}};
        if (randomBelow(3) == 0)
        {
            const uint32_t end = 5000 + randomBelow(15000);
            event.markers = {{event.number + 10, randomBelow(end - 2000), ""}};
            event.transitions = {{event.number + 11, event.number + 10, end, end}};
        }
        bank.add(event);
        return event.number;
    }
    // Plays a random song from `startMs` on. If `end` is not 0, the song jumps from the position `end` to the position
    // `destination`, both in ticks.
    Samples play(uint32_t seed, int startMs, uint32_t end = 0, uint32_t destination = 0)
    {
        random.seed(seed);
        EventItem song{.number = kSong, .schedulingMode = kSampleAccurateStart};
        song.timeLocked = {{bank.nested(addRandomEvent(1), song), 0, 480000}};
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
        return runtime.renderBlocks(kPlayedBlocks).left();
    }
};

// Counts the samples of `heard` that differ from all samples of `expected` near the same position. `heard` begins at
// the index `offset` of `expected`. Exact positions can't be compared: with a pitch, sounds end between two samples,
// and one sample of a slow event lasts for several mixer samples.
long countDifferences(const Samples &heard, const Samples &expected, size_t offset)
{
    constexpr float kTolerance = 4e-3f;
    // The first samples are not compared, because the sounds start late and fade in.
    constexpr size_t kFirstCompared = 1300, kMaxDistance = 16;
    long differences = 0;
    for (size_t i = kFirstCompared; i + offset + kMaxDistance < expected.size() && i < heard.size(); ++i)
    {
        bool isFound = false;
        for (size_t expectedIndex = i + offset - kMaxDistance; expectedIndex <= i + offset + kMaxDistance && !isFound;
             ++expectedIndex)
            isFound = std::fabs(heard[i] - expected[expectedIndex]) < kTolerance;
        differences += !isFound;
    }
    return differences;
}
} // namespace

TEST(RandomLayers, StartAtTheRightPositionWhenPlaybackBeginsInTheMiddle)
{
    constexpr long kAllowedDifferences = 2000; // samples near the start or end of a sound may differ
    for (const int seed : Seeds(40))
    {
        const Samples wholeSong = SongBuilder().play(uint32_t(seed), 0);
        for (const int startMs : {150, 700})
            EXPECT_LT(countDifferences(SongBuilder().play(uint32_t(seed), startMs), wholeSong, size_t(startMs) * 48),
                      kAllowedDifferences)
                << "seed " << seed << " from " << startMs << " ms";
    }
}

TEST(RandomLayers, AnInstanceLimitOf1DoesNotRefuseInnerEventsAfterAJump)
{
    for (const int seed : Seeds(40))
    {
        const uint32_t end = 20000 + uint32_t(seed) * 977 % 9000, destination = uint32_t(seed) * 1511 % 20000;
        SongBuilder limited;
        limited.allowsOneInstance = true;
        const Samples heard = limited.play(uint32_t(seed), 0, end, destination);
        EXPECT_LT(difference(heard, SongBuilder().play(uint32_t(seed), 0, end, destination)), 1e-3f) << "seed " << seed;
    }
}
