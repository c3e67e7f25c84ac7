// Snapshots that the host starts, and others that have their place in scenes, which loop, begin paused and are stopped.
// At each moment the mix must be that of all active snapshots. One that comes or goes may be a few blocks late.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr uint32_t kDrone = 100, kScenes = 200, kSnapshots = 500, kCount = 3;
constexpr long kForever = 1 << 20, kLate = 8;
constexpr float kBase = -6;

struct Player // a snapshot by itself, or a scene with one
{
    uint32_t snapshot;
    long begin = 0, length = kForever; // its place, in blocks
    long from = kForever, to = kForever;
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
        const uint32_t music = bank.groupBus("bus:/Music", {.volume = kBase, .properties = {{.index = 0, .type = 1}}});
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

    // At half its intensity a snapshot moves the gain half of the way. One that scales multiplies the gain by its own.
    float gainWith(uint32_t active) const
    {
        const auto gain = [](float decibels) { return std::pow(10.0f, decibels / 20); };
        float level = gain(kBase);
        for (uint32_t each = 0; each < kCount; ++each)
            for (uint32_t i = 0; i < players.size(); ++i)
                if (players[i].snapshot == each && active >> i & 1)
                {
                    const SnapshotItem &item = snapshots[each];
                    const float held = gain(item.entries[0].value) * (item.scalesVolumes ? level : 1);
                    level += (held - level) * item.intensity / 100;
                }
        return level;
    }
    void expectLevel(long block, const Samples &heard) const
    {
        float least = 10, most = 0;
        for (uint32_t active = 0; active < 1u << players.size(); ++active)
        {
            bool isPossible = true;
            for (uint32_t i = 0; i < players.size(); ++i)
            {
                const Player &each = players[i];
                const bool mayBe = block >= each.from && block < each.to + kLate;
                const bool mustBe = block >= each.from + kLate && block < each.to;
                isPossible &= active >> i & 1 ? mayBe : !mustBe;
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

TEST(RandomSnapshots, TheMixIsThatOfAllActiveSnapshots)
{
    for (const int seed : Seeds(40))
    {
        SCOPED_TRACE(seed);
        Mix mix{uint32_t(seed)};
        mix.runtime.renderBlocks(kLate);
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
            else if (block > player.to + kLate || player.to == kForever)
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
