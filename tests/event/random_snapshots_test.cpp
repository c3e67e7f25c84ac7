// The host starts snapshots. It also starts "scenes": events that play a snapshot on their timeline. Snapshots and
// scenes may start paused, and scenes may loop. At any time, the volume of a bus must be the one that results from all
// active snapshots.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kToneEvent = 100, kFirstScene = 200, kFirstSnapshotEvent = 500, kSnapshotCount = 3;
// In blocks. A snapshot may start or end `kMaxDelay` blocks late.
constexpr long kForever = 1 << 20, kMaxDelay = 8;
constexpr float kBusVolume = -6;

// A snapshot that the host starts, or a scene.
struct SnapshotPlayer
{
    uint32_t snapshot;                                  // index of the snapshot that it plays
    long snapshotStart = 0, snapshotLength = kForever;  // on the timeline of the scene, in blocks
    long activeFrom = kForever, activeUntil = kForever; // numbers of the first active block and the one after the last
    bool isPlaying = false, isPaused = false;
    ZIRK::Quorin::EventInstance *instance = nullptr;
};

// Owns the runtime, the snapshots and the scenes, and computes the expected volume.
struct Mix
{
    std::mt19937 random;
    std::vector<SnapshotItem> snapshots;
    std::vector<SnapshotPlayer> players;
    EventRuntime runtime;

    uint32_t randomBelow(uint32_t end) { return uint32_t(random() % end); }
    float randomDecibels() { return -float(randomBelow(200)) / 10; }

    explicit Mix(uint32_t seed) : random(seed)
    {
        EventBank bank;
        const uint32_t musicBus =
            bank.groupBus("bus:/Music", {.volume = kBusVolume, .properties = {{.index = 0, .type = 1}}});
        bank.inputBus(10, musicBus);
        EventItem toneEvent{.number = kToneEvent, .inputBus = 10};
        toneEvent.instruments = {bank.instrument(bank.waveform(constant(0.5f, 4800)), toneEvent, {.loopCount = -1})};
        bank.add(toneEvent);
        // Each snapshot has a different priority. So the order in which the snapshots begin does not change the result.
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
        {
            snapshots.push_back({.entries = {{musicBus, 0, randomDecibels()}},
                                 .priority = i,
                                 .scalesVolumes = randomBelow(2) == 0,
                                 .intensity = float(20 + randomBelow(81))});
            bank.add({.number = kFirstSnapshotEvent + i * 10,
                      .flags = 3,
                      .inputBus = 0,
                      .snapshot = bank.snapshot(snapshots.back())});
            players.push_back({i});
        }
        for (uint32_t i = 0; i < kSnapshotCount; ++i)
        {
            EventItem scene{.number = kFirstScene + i * 10};
            SnapshotPlayer player{.snapshot = randomBelow(kSnapshotCount),
                                  .snapshotStart = long(randomBelow(30)),
                                  .snapshotLength = 12 + long(randomBelow(40))};
            if (randomBelow(2)) // the scene loops
            {
                player.snapshotStart = 0;
                scene.markers = {{scene.number + 3, 0, ""}};
                scene.transitions = {{scene.number + 4, scene.number + 3, uint32_t(player.snapshotLength) * 512 - 100,
                                      uint32_t(player.snapshotLength) * 512 - 100}};
            }
            scene.timeLocked = {{bank.nested(kFirstSnapshotEvent + player.snapshot * 10, scene),
                                 uint32_t(player.snapshotStart) * 512, uint32_t(player.snapshotLength) * 512}};
            player.snapshotLength = scene.markers.empty() ? player.snapshotLength : kForever;
            scene.sustainPoints = {480000};
            bank.add(scene);
            players.push_back(player);
        }
        runtime.load(bank);
        EXPECT_EQ(runtime.create(kToneEvent)->start(), ZIRK_OK);
        for (uint32_t i = 0; i < 2 * kSnapshotCount; ++i)
            players[i].instance = runtime.create(i < kSnapshotCount ? kFirstSnapshotEvent + i * 10
                                                                    : kFirstScene + (i - kSnapshotCount) * 10);
    }

    // Returns the gain of the bus while some players apply their snapshots. `activePlayers` has one bit for each
    // player. A snapshot with an intensity of 50 % moves the gain half of the way to the gain that the snapshot sets.
    // A snapshot that scales volumes multiplies the previous gain by its own value.
    float gainWith(uint32_t activePlayers) const
    {
        const auto gain = [](float decibels) { return std::pow(10.0f, decibels / 20); };
        float level = gain(kBusVolume);
        for (uint32_t snapshotIndex = 0; snapshotIndex < kSnapshotCount; ++snapshotIndex)
            for (uint32_t playerIndex = 0; playerIndex < players.size(); ++playerIndex)
                if (players[playerIndex].snapshot == snapshotIndex && activePlayers >> playerIndex & 1)
                {
                    const SnapshotItem &item = snapshots[snapshotIndex];
                    const float target = gain(item.entries[0].value) * (item.scalesVolumes ? level : 1);
                    level += (target - level) * item.intensity / 100;
                }
        return level;
    }
    // Expects that the bus has the right level in this block. A player that starts or ends near this block may be
    // active or not. So the function tries all combinations of active players, and expects a level between the lowest
    // and the highest result.
    void expectLevel(long block, const Samples &heard) const
    {
        float lowest = 10, highest = 0;
        for (uint32_t activePlayers = 0; activePlayers < 1u << players.size(); ++activePlayers)
        {
            bool isPossible = true;
            for (uint32_t i = 0; i < players.size(); ++i)
            {
                const SnapshotPlayer &player = players[i];
                const bool mayBeActive = block >= player.activeFrom && block < player.activeUntil + kMaxDelay;
                const bool mustBeActive = block >= player.activeFrom + kMaxDelay && block < player.activeUntil;
                isPossible &= activePlayers >> i & 1 ? mayBeActive : !mustBeActive;
            }
            if (isPossible)
                lowest = std::min(lowest, gainWith(activePlayers)),
                highest = std::max(highest, gainWith(activePlayers));
        }
        for (const float sample : heard)
        {
            ASSERT_GT(sample / (0.5f * std::sqrt(0.5f)), lowest - 2e-3f) << "block " << block;
            ASSERT_LT(sample / (0.5f * std::sqrt(0.5f)), highest + 2e-3f) << "block " << block;
        }
    }
};
} // namespace

TEST(RandomSnapshots, TheVolumeIsThatOfAllActiveSnapshotsTogether)
{
    for (const int seed : Seeds(40))
    {
        SCOPED_TRACE(seed);
        Mix mix{uint32_t(seed)};
        mix.runtime.renderBlocks(kMaxDelay);
        for (long block = 0; block < 400 && !testing::Test::HasFatalFailure();)
        {
            SnapshotPlayer &player = mix.players[mix.randomBelow(2 * kSnapshotCount)];
            if (player.isPlaying && player.isPaused)
            {
                EXPECT_EQ(player.instance->setPaused(player.isPaused = false), ZIRK_OK);
                player.activeFrom = block + player.snapshotStart;
                player.activeUntil = player.activeFrom + player.snapshotLength;
            }
            else if (player.isPlaying)
            {
                EXPECT_EQ(player.instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
                player.isPlaying = false;
                player.activeUntil = std::min(player.activeUntil, block);
            }
            else if (block > player.activeUntil + kMaxDelay || player.activeUntil == kForever)
            {
                EXPECT_EQ(player.instance->setPaused(player.isPaused = mix.randomBelow(3) == 0), ZIRK_OK);
                EXPECT_EQ(player.instance->start(), ZIRK_OK);
                player.isPlaying = true;
                player.activeFrom = player.isPaused ? kForever : block + player.snapshotStart;
                player.activeUntil = player.activeFrom + player.snapshotLength;
            }
            for (long end = block + 1 + long(mix.randomBelow(20)); block < end; ++block)
                ASSERT_NO_FATAL_FAILURE(mix.expectLevel(block, mix.runtime.renderBlocks(1).left()));
        }
    }
}
