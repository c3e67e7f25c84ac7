// A host starts, stops, pauses and moves events at random. Callbacks and getters must report the same states, and no
// more events may play than the limits allow.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <map>
#include <random>

namespace
{
constexpr int kEvents = 4, kInstances = 8;
constexpr uint32_t kFirstEvent = 100, kVirtualize = 1;

std::mt19937 gRandom;
int below(int end)
{
    return int(gRandom() % unsigned(end));
}

struct Limit
{
    int maxInstances = 1 + below(5);
    uint32_t mode = uint32_t(below(5));
    int updatesOverLimit = 0; // number of updates in a row with too many events

    // An event that has just ended does not count for the limit any more, but the host still sees it playing for a few
    // updates.
    void check(int playing)
    {
        updatesOverLimit = playing > maxInstances && mode != kVirtualize ? updatesOverLimit + 1 : 0;
        EXPECT_LT(updatesOverLimit, 4) << playing << " play, of " << maxInstances << " in mode " << mode;
    }
};

struct Player
{
    int event = 0;
    bool isStarting = false, isPlaying = false, isVirtual = false, isPaused = false;

    bool isActive() const { return isStarting || isPlaying; } // an event may also end while its samples load
};

struct Game
{
    Limit bus, events[kEvents];
    std::map<ZIRK::Quorin::EventInstance *, Player> players;
    ZIRK::Quorin::EventInstance *instances[kInstances] = {};
    EventRuntime runtime; // the last member, because it is destroyed first and still makes callbacks then

    Game()
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Game", {.maxPolyphony = bus.maxInstances, .stealingMode = bus.mode}));
        for (int i = 0; i < kEvents; ++i)
            addEvent(bank, kFirstEvent + uint32_t(i), events[i]);
        runtime.load(bank);
        for (auto &instance : instances)
            create(instance);
    }

    static void addEvent(EventBank &bank, uint32_t number, const Limit &limit)
    {
        EventItem event{
            .number = number, .maxInstances = limit.maxInstances, .stealingMode = limit.mode, .inputBus = 10};
        const uint32_t tone = bank.waveform(constant(0.1f, size_t(4800 + below(20000))));
        if (below(3))
            event.triggered = {{bank.instrument(tone, event), uint32_t(below(2) * 3000), 9600}};
        else
            event.instruments = {bank.instrument(tone, event, {.loopCount = -1})};
        const float release = float(below(300));
        if (below(2))
            event.trackProperties = {
                {.index = 0, .modulators = {bank.envelope(event.masterTrack(), 0, 0, 0, 0, 0, 0, 0, release, -80)}}};
        bank.add(event);
    }

    void create(ZIRK::Quorin::EventInstance *&instance)
    {
        const int event = below(kEvents);
        instance = runtime.create(kFirstEvent + uint32_t(event));
        players[instance] = {event};
        EXPECT_EQ(instance->setUserData(this), ZIRK_OK);
        EXPECT_EQ(instance->setCallback(onCallback), ZIRK_OK);
    }

    static ZIRK_RESULT onCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *handle, void *)
    {
        auto *instance = reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle);
        void *self = nullptr;
        instance->getUserData(&self);
        static_cast<Game *>(self)->checkCallback(type, instance);
        return ZIRK_OK;
    }
    void checkCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK::Quorin::EventInstance *instance)
    {
        Player &player = players[instance];
        const auto expectChange = [](bool &state, bool newState)
        {
            EXPECT_NE(state, newState);
            state = newState;
        };
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_STARTING)
            expectChange(player.isStarting, true);
        else if (type == ZIRK_QUORIN_EVENT_CALLBACK_STARTED)
        {
            expectChange(player.isStarting, false);
            expectChange(player.isPlaying, true);
        }
        else if (type == ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL || type == ZIRK_QUORIN_EVENT_CALLBACK_TOREAL)
            expectChange(player.isVirtual, type == ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL);
        else if (type == ZIRK_QUORIN_EVENT_CALLBACK_STOPPED || type == ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED)
        {
            // In this callback, the host may want to start the instance again.
            EXPECT_NE(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPING) << type;
            EXPECT_TRUE(player.isActive() || type == ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED);
            player.isStarting = player.isPlaying = player.isVirtual = false;
        }
        else if (type == ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED)
        {
            EXPECT_FALSE(player.isActive());
            players.erase(instance);
        }
    }

    void act()
    {
        ZIRK::Quorin::EventInstance *&instance = instances[below(kInstances)];
        const int what = below(12);
        if (what < 5)
            instance->start();
        else if (what < 7)
            instance->stop(below(2) ? ZIRK_QUORIN_STOP_IMMEDIATE : ZIRK_QUORIN_STOP_ALLOWFADEOUT);
        else if (what == 7)
            instance->setPaused(players[instance].isPaused = below(3) == 0);
        else if (what == 8)
            instance->setTimelinePosition(below(400));
        else if (what == 9)
            instance->setVolume(float(below(10)) / 10);
        else if (what == 10)
        {
            instance->release();
            create(instance);
        }
    }

    void check()
    {
        int playingOnBus = 0, playing[kEvents] = {};
        for (const auto &[instance, player] : players)
        {
            const ZIRK_QUORIN_PLAYBACK_STATE state = stateOf(instance);
            bool isVirtual = false;
            EXPECT_EQ(instance->isVirtual(&isVirtual), ZIRK_OK);
            EXPECT_EQ(isVirtual, player.isVirtual);
            EXPECT_EQ(state != ZIRK_QUORIN_PLAYBACK_STOPPED, player.isActive());
            const bool isCounted = state == ZIRK_QUORIN_PLAYBACK_PLAYING && !player.isPaused;
            playingOnBus += isCounted;
            playing[player.event] += isCounted;
        }
        bus.check(playingOnBus);
        for (int i = 0; i < kEvents; ++i)
            events[i].check(playing[i]);
    }
};
} // namespace

TEST(RandomStates, AgreeWithTheCallbacksAndTheLimits)
{
    for (const int seed : Seeds(50))
    {
        SCOPED_TRACE(seed);
        gRandom.seed(uint32_t(seed));
        Game game;
        for (int block = 0; block < 200 && !testing::Test::HasFailure(); ++block)
        {
            for (int calls = below(5); calls > 0; --calls)
                game.act();
            game.runtime.renderBlocks(1);
            game.check();
        }
    }
}
