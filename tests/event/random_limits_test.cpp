// Limits on events and buses, with releases, pauses and cooldowns. A separate model says which events play and which
// are heard.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr int kEvents = 3, kInstancesPerEvent = 5,
              kFrameBlocks = 12; // blocks; a release of 150 ms is over in the second frame
constexpr uint32_t kRefuse = 0, kVirtual = 1, kOldest = 2, kQuietest = 3;

struct Limit
{
    int most;
    uint32_t mode;
};

struct Event
{
    Limit limit;
    bool hasRelease;
    int cooldown;         // frames
    int lastStart = -100; // frame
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
    int order = 0, frames = 0; // place in the order of starts; frames since the release began
    float volume = 1;

    float level() const { return frames > 0 ? volume / 1000 : volume; }
    bool outranks(uint32_t mode, const Player &other) const
    {
        const bool isByLevel = mode == kQuietest || mode == kVirtual;
        return isByLevel && level() != other.level() ? level() > other.level() : order > other.order;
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
        bank.inputBus(10, bank.groupBus("bus:/Game", {.maxPolyphony = bus.most, .stealingMode = bus.mode}));
        for (uint32_t number = 100; Event & event : events)
        {
            event = {limit({kRefuse, kVirtual, kOldest, kQuietest}), below(2) == 0, below(3)};
            EventItem item{.number = number, .maxInstances = event.limit.most, .stealingMode = event.limit.mode};
            item.cooldown = event.cooldown > 0 ? float(event.cooldown * kFrameBlocks - 6) * 512 / 48000 : 0;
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

    // Finds the player that has to stop for the new one, or null. Returns false if the new one may not begin.
    template <class Counts> bool admits(const Player &starting, const Limit &limit, Player *&stolen, Counts counts)
    {
        int count = 0;
        for (Player &each : players)
            if (&each != &starting && counts(each) && ++count && (!stolen || stolen->outranks(limit.mode, each)))
                stolen = &each;
        if (count < limit.most)
            stolen = nullptr;
        return !stolen || (limit.mode != kRefuse && starting.outranks(limit.mode, *stolen));
    }
    void start(Player &player)
    {
        Event &event = *player.event;
        if (frame - event.lastStart < event.cooldown)
            return; // an instance that plays already continues
        player.state = Player::Stopped;
        player.frames = 0;
        player.hasBegun = false;
        player.order = ++starts;
        Player *ofEvent = nullptr, *ofBus = nullptr;
        const auto isSame = [&](const Player &each) { return each.event == &event && each.state != Player::Stopped; };
        const auto isOnBus = [&](const Player &each) { return each.state == Player::Playing && &each != ofEvent; };
        if ((event.limit.mode != kVirtual && !admits(player, event.limit, ofEvent, isSame)) ||
            !admits(player, bus, ofBus, isOnBus))
            return;
        for (Player *each : {ofEvent, ofBus})
            if (each)
                each->state = Player::Stopped;
        player.state = Player::Playing;
        event.lastStart = frame;
    }
    bool isUnheard(const Player &player) const
    {
        const auto isBefore = [&](const Player &each)
        {
            return each.event == player.event && each.state != Player::Stopped && &each != &player &&
                   each.outranks(kVirtual, player);
        };
        return player.event->limit.mode == kVirtual && player.state != Player::Stopped &&
               std::ranges::count_if(players, isBefore) >= player.event->limit.most;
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
            if (each.state == Player::Releasing && ++each.frames == 2)
                each.state = Player::Stopped;
        }
    }
};
} // namespace

TEST(RandomLimits, KeepTheEventsThatTheModelKeeps)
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
                EXPECT_EQ(isVirtual, game.isUnheard(player))
                    << &player - &game.players[0] << " in frame " << game.frame;
            }
        }
    }
}
