// The host starts snapshots directly, and also events ("scenes") that play a snapshot on their timeline. The scenes may
// loop, start paused, and be stopped. At any time, the volume must be the one that results from all active snapshots. A
// snapshot may start or end a few blocks late.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kDrone = 100, kScenes = 200, kSnapshots = 500, kCount = 3;
constexpr long kForever = 1 << 20, kMaxDelay = 8; // in blocks
constexpr float kBusVolume = -6;

struct Player // a snapshot or a scene
{
    uint32_t snapshot;
    long begin = 0, length = kForever;   // when the scene plays its snapshot, in blocks from its start
    long from = kForever, to = kForever; // blocks in which the snapshot is active
    bool isPlaying = false, isPaused = false;
    ZIRK::Quorin::EventInstance *instance = nullptr;
};

struct Mix
{
    std::mt19937 random;
    std::vector<SnapshotItem> snapshots;
    std::vector<Player> players;
    EventRuntime runtime;

    uint32_t below(uint32_t end) { return uint32_t(random() % end); }
    float decibels() { return -float(below(200)) / 10; }

    explicit Mix(uint32_t seed) : random(seed)
    {
        EventBank bank;
        const uint32_t music =
            bank.groupBus("bus:/Music", {.volume = kBusVolume, .properties = {{.index = 0, .type = 1}}});
        bank.inputBus(10, music);
        EventItem drone{.number = kDrone, .inputBus = 10};
        drone.instruments = {bank.instrument(bank.waveform(constant(0.5f, 4800)), drone, {.loopCount = -1})};
        bank.add(drone);
        // Each has a priority of its own, so that the order in which they begin doesn't matter.
        for (uint32_t i = 0; i < kCount; ++i)
        {
            snapshots.push_back({.entries = {{music, 0, decibels()}},
                                 .priority = i,
                                 .scalesVolumes = below(2) == 0,
                                 .intensity = float(20 + below(81))});
            bank.add({.number = kSnapshots + i * 10,
                      .flags = 3,
                      .inputBus = 0,
                      .snapshot = bank.snapshot(snapshots.back())});
            players.push_back({i});
        }
        for (uint32_t i = 0; i < kCount; ++i)
        {
            EventItem scene{.number = kScenes + i * 10};
            Player player{.snapshot = below(kCount), .begin = long(below(30)), .length = 12 + long(below(40))};
            if (below(2)) // the scene loops
            {
                player.begin = 0;
                scene.markers = {{scene.number + 3, 0, ""}};
                scene.transitions = {{scene.number + 4, scene.number + 3, uint32_t(player.length) * 512 - 100,
                                      uint32_t(player.length) * 512 - 100}};
            }
            scene.timeLocked = {{bank.nested(kSnapshots + player.snapshot * 10, scene), uint32_t(player.begin) * 512,
                                 uint32_t(player.length) * 512}};
            player.length = scene.markers.empty() ? player.length : kForever;
            scene.sustainPoints = {480000};
            bank.add(scene);
            players.push_back(player);
        }
        runtime.load(bank);
        EXPECT_EQ(runtime.create(kDrone)->start(), ZIRK_OK);
        for (uint32_t i = 0; i < 2 * kCount; ++i)
            players[i].instance = runtime.create(i < kCount ? kSnapshots + i * 10 : kScenes + (i - kCount) * 10);
    }

    // The gain of the bus while the players in the bit mask `active` apply their snapshots. At half intensity, a
    // snapshot moves the gain half of the way to its own value. If it scales volumes, its own value is multiplied by
    // the gain so far.
    float gainWith(uint32_t active) const
    {
        const auto gain = [](float decibels) { return std::pow(10.0f, decibels / 20); };
        float level = gain(kBusVolume);
        for (uint32_t each = 0; each < kCount; ++each)
            for (uint32_t i = 0; i < players.size(); ++i)
                if (players[i].snapshot == each && active >> i & 1)
                {
                    const SnapshotItem &item = snapshots[each];
                    const float target = gain(item.entries[0].value) * (item.scalesVolumes ? level : 1);
                    level += (target - level) * item.intensity / 100;
                }
        return level;
    }
    // Some players may or may not be active in this block. Tries all combinations, and expects a level between the
    // lowest and the highest result.
    void expectLevel(long block, const Samples &heard) const
    {
        float least = 10, most = 0;
        for (uint32_t active = 0; active < 1u << players.size(); ++active)
        {
            bool isPossible = true;
            for (uint32_t i = 0; i < players.size(); ++i)
            {
                const Player &each = players[i];
                const bool mayBeActive = block >= each.from && block < each.to + kMaxDelay;
                const bool mustBeActive = block >= each.from + kMaxDelay && block < each.to;
                isPossible &= active >> i & 1 ? mayBeActive : !mustBeActive;
            }
            if (isPossible)
                least = std::min(least, gainWith(active)), most = std::max(most, gainWith(active));
        }
        for (const float sample : heard)
        {
            ASSERT_GT(sample / (0.5f * std::sqrt(0.5f)), least - 2e-3f) << "block " << block;
            ASSERT_LT(sample / (0.5f * std::sqrt(0.5f)), most + 2e-3f) << "block " << block;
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
            Player &player = mix.players[mix.below(2 * kCount)];
            if (player.isPlaying && player.isPaused)
            {
                EXPECT_EQ(player.instance->setPaused(player.isPaused = false), ZIRK_OK);
                player.from = block + player.begin;
                player.to = player.from + player.length;
            }
            else if (player.isPlaying)
            {
                EXPECT_EQ(player.instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
                player.isPlaying = false;
                player.to = std::min(player.to, block);
            }
            else if (block > player.to + kMaxDelay || player.to == kForever)
            {
                EXPECT_EQ(player.instance->setPaused(player.isPaused = mix.below(3) == 0), ZIRK_OK);
                EXPECT_EQ(player.instance->start(), ZIRK_OK);
                player.isPlaying = true;
                player.from = player.isPaused ? kForever : block + player.begin;
                player.to = player.from + player.length;
            }
            for (long last = block + 1 + long(mix.below(20)); block < last; ++block)
                ASSERT_NO_FATAL_FAILURE(mix.expectLevel(block, mix.runtime.renderBlocks(1).left()));
        }
    }
}
