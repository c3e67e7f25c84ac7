// A host starts, stops and pauses instances of events at random, and seeks in them. Callbacks and getters must report
// the same states. No more instances may play than the limits allow.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <map>
#include <random>

namespace
{
constexpr int kEventCount = 4, kInstanceCount = 8;
constexpr uint32_t kFirstEvent = 100, kVirtualize = 1;

std::mt19937 gRandom;
int randomBelow(int end)
{
    return int(gRandom() % unsigned(end));
}

// How many instances of an event or on a bus may play, and what happens when there are more.
struct Limit
{
    int maxInstances = 1 + randomBelow(5);
    uint32_t stealingMode = uint32_t(randomBelow(5));
    int updatesOverLimit = 0; // how many updates there were in a row with too many instances

    // Expects that not more instances play than allowed. For a few updates, there may be more: an instance that has
    // just ended does not count for the limit any more, but getters still report that it plays.
    void expectRespected(int playingCount)
    {
        updatesOverLimit = playingCount > maxInstances && stealingMode != kVirtualize ? updatesOverLimit + 1 : 0;
        EXPECT_LT(updatesOverLimit, 4) << playingCount << " play, of " << maxInstances << " in mode " << stealingMode;
    }
};

// What callbacks have reported about an instance. `isPaused` is what the host has set.
struct ReportedState
{
    int eventIndex = 0;
    bool isStarting = false, isPlaying = false, isVirtual = false, isPaused = false;

    // An instance that is still loading its samples (`isStarting`) counts as active, too.
    bool isActive() const { return isStarting || isPlaying; }
};

struct Game
{
    Limit busLimit, eventLimits[kEventCount];
    std::map<ZIRK::Quorin::EventInstance *, ReportedState> reportedStates;
    ZIRK::Quorin::EventInstance *instances[kInstanceCount] = {};
    // The last member is destroyed first. This must be the runtime, because its destructor still makes callbacks, which
    // use the other members.
    EventRuntime runtime;

    Game()
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Game", {.maxPolyphony = busLimit.maxInstances,
                                                      .stealingMode = busLimit.stealingMode}));
        for (int i = 0; i < kEventCount; ++i)
            addEvent(bank, kFirstEvent + uint32_t(i), eventLimits[i]);
        runtime.load(bank);
        for (auto &instance : instances)
            createRandomInstance(instance);
    }

    static void addEvent(EventBank &bank, uint32_t number, const Limit &limit)
    {
        EventItem event{
            .number = number, .maxInstances = limit.maxInstances, .stealingMode = limit.stealingMode, .inputBus = 10};
        const uint32_t tone = bank.waveform(constant(0.1f, size_t(4800 + randomBelow(20000))));
        if (randomBelow(3))
            event.triggered = {{bank.instrument(tone, event), uint32_t(randomBelow(2) * 3000), 9600}};
        else
            event.instruments = {bank.instrument(tone, event, {.loopCount = -1})};
        const float release = float(randomBelow(300));
        if (randomBelow(2))
            event.trackProperties = {
                {.index = 0, .modulators = {bank.envelope(event.masterTrack(), 0, 0, 0, 0, 0, 0, 0, release, -80)}}};
        bank.add(event);
    }

    // Replaces `instance` by a new instance of a random event.
    void createRandomInstance(ZIRK::Quorin::EventInstance *&instance)
    {
        const int eventIndex = randomBelow(kEventCount);
        instance = runtime.create(kFirstEvent + uint32_t(eventIndex));
        reportedStates[instance] = {eventIndex};
        EXPECT_EQ(instance->setUserData(this), ZIRK_OK);
        EXPECT_EQ(instance->setCallback(onCallback), ZIRK_OK);
    }

    static ZIRK_RESULT onCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *handle, void *)
    {
        auto *instance = reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle);
        void *game = nullptr;
        instance->getUserData(&game);
        static_cast<Game *>(game)->checkCallback(type, instance);
        return ZIRK_OK;
    }
    void checkCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK::Quorin::EventInstance *instance)
    {
        ReportedState &reported = reportedStates[instance];
        const auto expectChange = [](bool &state, bool newState)
        {
            EXPECT_NE(state, newState);
            state = newState;
        };
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_STARTING)
            expectChange(reported.isStarting, true);
        else if (type == ZIRK_QUORIN_EVENT_CALLBACK_STARTED)
        {
            expectChange(reported.isStarting, false);
            expectChange(reported.isPlaying, true);
        }
        else if (type == ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL || type == ZIRK_QUORIN_EVENT_CALLBACK_TOREAL)
            expectChange(reported.isVirtual, type == ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL);
        else if (type == ZIRK_QUORIN_EVENT_CALLBACK_STOPPED || type == ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED)
        {
            // The host may start the instance again in this callback, so the instance must already be stopped.
            EXPECT_NE(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPING) << type;
            EXPECT_TRUE(reported.isActive() || type == ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED);
            reported.isStarting = reported.isPlaying = false;
        }
        else if (type == ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED)
        {
            EXPECT_FALSE(reported.isActive());
            reportedStates.erase(instance);
        }
    }

    void makeRandomCall()
    {
        ZIRK::Quorin::EventInstance *&instance = instances[randomBelow(kInstanceCount)];
        const int callKind = randomBelow(12);
        if (callKind < 5)
            instance->start();
        else if (callKind < 7)
            instance->stop(randomBelow(2) ? ZIRK_QUORIN_STOP_IMMEDIATE : ZIRK_QUORIN_STOP_ALLOWFADEOUT);
        else if (callKind == 7)
            instance->setPaused(reportedStates[instance].isPaused = randomBelow(3) == 0);
        else if (callKind == 8)
            instance->setTimelinePosition(randomBelow(400));
        else if (callKind == 9)
            instance->setVolume(float(randomBelow(10)) / 10);
        else if (callKind == 10)
        {
            instance->release();
            createRandomInstance(instance);
        }
    }

    // Compares the states from getters with those from callbacks, and checks the limits.
    void checkStates()
    {
        int playingOnBus = 0, playingCounts[kEventCount] = {};
        for (const auto &[instance, reported] : reportedStates)
        {
            const ZIRK_QUORIN_PLAYBACK_STATE state = stateOf(instance);
            bool isVirtual = false;
            EXPECT_EQ(instance->isVirtual(&isVirtual), ZIRK_OK);
            EXPECT_EQ(isVirtual, reported.isVirtual);
            EXPECT_EQ(state != ZIRK_QUORIN_PLAYBACK_STOPPED, reported.isActive());
            const bool isCounted = state == ZIRK_QUORIN_PLAYBACK_PLAYING && !reported.isPaused;
            playingOnBus += isCounted;
            playingCounts[reported.eventIndex] += isCounted;
        }
        busLimit.expectRespected(playingOnBus);
        for (int i = 0; i < kEventCount; ++i)
            eventLimits[i].expectRespected(playingCounts[i]);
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
            for (int calls = randomBelow(5); calls > 0; --calls)
                game.makeRandomCall();
            game.runtime.renderBlocks(1);
            game.checkStates();
        }
    }
}
