// Limits on events and buses, with releases, pauses and cooldowns. The test computes in a simple way of its own which
// instances must play, and which of them are heard.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr int kEvents = 3, kInstancesPerEvent = 5;
constexpr int kFrameBlocks = 12; // long frames: a release of 150 ms ends in the second one
constexpr uint32_t kRefuse = 0, kVirtual = 1, kOldest = 2, kQuietest = 3;

struct Limit
{
    int maxInstances;
    uint32_t mode;
};

struct Event
{
    Limit limit;
    bool hasRelease;
    int cooldownFrames;
    int lastStartFrame = -100;
};

struct Player
{
    enum State
    {
        Stopped,
        Playing,
        Releasing
    };
    ZIRK::Quorin::EventInstance *instance;
    Event *event;
    State state = Stopped;
    bool isPaused = false, hasBegun = false;
    int startNumber = 0;   // higher for instances that started later
    int releaseFrames = 0; // since the release began
    float volume = 1;

    float level() const { return releaseFrames > 0 ? volume / 1000 : volume; }
    bool outranks(uint32_t mode, const Player &other) const
    {
        const bool isByLevel = mode == kQuietest || mode == kVirtual;
        return isByLevel && level() != other.level() ? level() > other.level() : startNumber > other.startNumber;
    }
};

struct Game
{
    std::mt19937 random;
    Limit bus = limit({kRefuse, kOldest, kQuietest});
    Event events[kEvents];
    std::vector<Player> players;
    int starts = 0, frame = 0;
    EventRuntime runtime;

    explicit Game(int seed) : random(uint32_t(seed))
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Game", {.maxPolyphony = bus.maxInstances, .stealingMode = bus.mode}));
        for (uint32_t number = 100; Event & event : events)
        {
            event = {limit({kRefuse, kVirtual, kOldest, kQuietest}), below(2) == 0, below(3)};
            EventItem item{
                .number = number, .maxInstances = event.limit.maxInstances, .stealingMode = event.limit.mode};
            item.cooldown = event.cooldownFrames > 0 ? float(event.cooldownFrames * kFrameBlocks - 6) * 512 / 48000 : 0;
            item.inputBus = 10;
            item.instruments = {bank.instrument(bank.waveform(constant(0.01f, 4800)), item, {.loopCount = -1})};
            const uint32_t release = bank.envelope(item.masterTrack(), 0, 0, 0, 0, 0, 0, 0, 150, -80);
            item.trackProperties = {{.index = 0, .modulators = {release}}};
            if (!event.hasRelease)
                item.trackProperties.clear();
            bank.add(item);
            number += 10;
        }
        runtime.load(bank)->loadSampleData();
        runtime.renderBlocks(2);
        for (int i = 0; i < kEvents * kInstancesPerEvent; ++i)
            players.push_back(
                {runtime.create(uint32_t(100 + 10 * (i / kInstancesPerEvent))), &events[i / kInstancesPerEvent]});
    }
    int below(int end) { return int(random() % uint32_t(end)); }
    Limit limit(const std::vector<uint32_t> &modes) { return {1 + below(4), modes[size_t(below(int(modes.size())))]}; }

    // Returns whether a new instance may start. Sets `stolen` to the instance that has to stop for the new one, or to
    // null.
    template <class Counts> bool admits(const Player &starting, const Limit &limit, Player *&stolen, Counts counts)
    {
        int count = 0;
        for (Player &each : players)
            if (&each != &starting && counts(each) && ++count && (!stolen || stolen->outranks(limit.mode, each)))
                stolen = &each;
        if (count < limit.maxInstances)
            stolen = nullptr;
        return !stolen || (limit.mode != kRefuse && starting.outranks(limit.mode, *stolen));
    }
    void start(Player &player)
    {
        Event &event = *player.event;
        if (frame - event.lastStartFrame < event.cooldownFrames)
            return; // an instance that is already playing continues
        player.state = Player::Stopped;
        player.releaseFrames = 0;
        player.hasBegun = false;
        player.startNumber = ++starts;
        Player *stolenFromEvent = nullptr, *stolenFromBus = nullptr;
        const auto isSame = [&](const Player &each) { return each.event == &event && each.state != Player::Stopped; };
        const auto isOnBus = [&](const Player &each)
        { return each.state == Player::Playing && &each != stolenFromEvent; };
        if ((event.limit.mode != kVirtual && !admits(player, event.limit, stolenFromEvent, isSame)) ||
            !admits(player, bus, stolenFromBus, isOnBus))
            return;
        for (Player *each : {stolenFromEvent, stolenFromBus})
            if (each)
                each->state = Player::Stopped;
        player.state = Player::Playing;
        event.lastStartFrame = frame;
    }
    bool isVirtual(const Player &player) const
    {
        const auto isMoreImportant = [&](const Player &each)
        {
            return each.event == player.event && each.state != Player::Stopped && &each != &player &&
                   each.outranks(kVirtual, player);
        };
        return player.event->limit.mode == kVirtual && player.state != Player::Stopped &&
               std::ranges::count_if(players, isMoreImportant) >= player.event->limit.maxInstances;
    }

    void play()
    {
        ++frame;
        std::vector<Player *> starting;
        for (int calls = 1 + below(4); calls > 0; --calls)
        {
            Player &player = players[size_t(below(int(players.size())))];
            const int what = below(8);
            if (what < 4 && !std::ranges::count(starting, &player))
            {
                EXPECT_EQ(player.instance->start(), ZIRK_OK);
                starting.push_back(&player);
            }
            else if (what == 4)
                EXPECT_EQ(player.instance->setVolume(player.volume = 0.1f + float(below(900)) / 1000), ZIRK_OK);
            else if (what == 5 && player.state != Player::Releasing)
                EXPECT_EQ(player.instance->setPaused(player.isPaused = !player.isPaused), ZIRK_OK);
            else if (what > 5 && player.state == Player::Playing && player.hasBegun && !player.isPaused)
            {
                EXPECT_EQ(player.instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
                player.state = player.event->hasRelease ? Player::Releasing : Player::Stopped;
                std::erase(starting, &player);
            }
        }
        for (Player *each : starting)
            start(*each);
        runtime.renderBlocks(kFrameBlocks);
        for (Player &each : players)
        {
            each.hasBegun |= !each.isPaused;
            if (each.state == Player::Releasing && ++each.releaseFrames == 2)
                each.state = Player::Stopped;
        }
    }
};
} // namespace

TEST(RandomLimits, LetTheExpectedInstancesPlay)
{
    for (const int seed : Seeds(40))
    {
        SCOPED_TRACE(seed);
        Game game(seed);
        while (game.frame < 40 && !testing::Test::HasFailure())
        {
            game.play();
            for (const Player &player : game.players)
            {
                constexpr ZIRK_QUORIN_PLAYBACK_STATE kStates[] = {
                    ZIRK_QUORIN_PLAYBACK_STOPPED, ZIRK_QUORIN_PLAYBACK_PLAYING, ZIRK_QUORIN_PLAYBACK_STOPPING};
                bool isVirtual = false;
                EXPECT_EQ(player.instance->isVirtual(&isVirtual), ZIRK_OK);
                EXPECT_EQ(stateOf(player.instance), kStates[player.state])
                    << &player - &game.players[0] << " in frame " << game.frame;
                EXPECT_EQ(isVirtual, game.isVirtual(player))
                    << &player - &game.players[0] << " in frame " << game.frame;
            }
        }
    }
}
