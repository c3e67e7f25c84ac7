// Events and buses limit how many instances may play at the same time. The host starts, stops and pauses instances at
// random. A simple model in the test computes which instances must play, and which of them are virtual (not heard,
// because others are more important).
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
constexpr int kEventCount = 3, kInstancesPerEvent = 5;
constexpr int kBlocksPerFrame = 12; // length of a frame of the game; a release of 150 ms ends in the second frame
// Stealing modes: what happens when an instance starts, but the limit is reached. kRefuse refuses the new instance.
// kVirtual lets only the loudest instances be heard. The other modes stop the oldest or the quietest instance.
constexpr uint32_t kRefuse = 0, kVirtual = 1, kOldest = 2, kQuietest = 3;

struct Limit
{
    int maxInstances;
    uint32_t stealingMode;
};

struct EventModel
{
    Limit limit;
    bool hasRelease;
    int cooldownFrames;
    int lastStartFrame = -100; // a frame of the game; at first long ago
};

// An instance, and the state that the model expects of it.
struct InstanceModel
{
    enum State
    {
        Stopped,
        Playing,
        Releasing
    };
    ZIRK::Quorin::EventInstance *instance;
    EventModel *event;
    State state = Stopped;
    bool isPaused = false, hasBegun = false;
    int startNumber = 0;   // higher for instances that started later
    int releaseFrames = 0; // since the release began
    float volume = 1;

    // The level that counts when instances are compared. One frame after its stop, a releasing instance is almost
    // silent.
    float audibleLevel() const { return releaseFrames > 0 ? volume / 1000 : volume; }
    // Returns whether `other`, and not this instance, must stop or become virtual at a limit.
    bool isMoreImportantThan(uint32_t stealingMode, const InstanceModel &other) const
    {
        const bool comparesLevels = stealingMode == kQuietest || stealingMode == kVirtual;
        return comparesLevels && audibleLevel() != other.audibleLevel() ? audibleLevel() > other.audibleLevel()
                                                                        : startNumber > other.startNumber;
    }
};

struct Game
{
    std::mt19937 random;
    Limit busLimit = randomLimit({kRefuse, kOldest, kQuietest});
    EventModel events[kEventCount];
    std::vector<InstanceModel> instances;
    int startCount = 0, frame = 0;
    EventRuntime runtime;

    explicit Game(int seed) : random(uint32_t(seed))
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Game", {.maxPolyphony = busLimit.maxInstances,
                                                      .stealingMode = busLimit.stealingMode}));
        for (uint32_t number = 100; EventModel & event : events)
        {
            event = {randomLimit({kRefuse, kVirtual, kOldest, kQuietest}), randomBelow(2) == 0, randomBelow(3)};
            EventItem item{
                .number = number, .maxInstances = event.limit.maxInstances, .stealingMode = event.limit.stealingMode};
            item.cooldown =
                event.cooldownFrames > 0 ? float(event.cooldownFrames * kBlocksPerFrame - 6) * 512 / 48000 : 0;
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
        for (int i = 0; i < kEventCount * kInstancesPerEvent; ++i)
            instances.push_back(
                {runtime.create(uint32_t(100 + 10 * (i / kInstancesPerEvent))), &events[i / kInstancesPerEvent]});
    }
    int randomBelow(int end) { return int(random() % uint32_t(end)); }
    Limit randomLimit(const std::vector<uint32_t> &stealingModes)
    {
        return {1 + randomBelow(4), stealingModes[size_t(randomBelow(int(stealingModes.size())))]};
    }

    // Returns whether a new instance may start. Sets `stolen` to the instance that has to stop for the new one, or to
    // null.
    template <class Counts>
    bool mayStart(const InstanceModel &starting, const Limit &limit, InstanceModel *&stolen, Counts isCounted)
    {
        int count = 0;
        for (InstanceModel &other : instances)
            if (&other != &starting && isCounted(other) && ++count &&
                (!stolen || stolen->isMoreImportantThan(limit.stealingMode, other)))
                stolen = &other;
        if (count < limit.maxInstances)
            stolen = nullptr;
        return !stolen || (limit.stealingMode != kRefuse && starting.isMoreImportantThan(limit.stealingMode, *stolen));
    }
    // Computes what happens when an instance is started, and which instances are stopped for it.
    void applyStart(InstanceModel &model)
    {
        EventModel &event = *model.event;
        if (frame - event.lastStartFrame < event.cooldownFrames)
            return; // refused by the cooldown; an instance that is already playing continues
        model.state = InstanceModel::Stopped;
        model.releaseFrames = 0;
        model.hasBegun = false;
        model.startNumber = ++startCount;
        InstanceModel *stolenFromEvent = nullptr, *stolenFromBus = nullptr;
        const auto isOfSameEvent = [&](const InstanceModel &other)
        { return other.event == &event && other.state != InstanceModel::Stopped; };
        const auto isOnBus = [&](const InstanceModel &other)
        { return other.state == InstanceModel::Playing && &other != stolenFromEvent; };
        if (event.limit.stealingMode != kVirtual && !mayStart(model, event.limit, stolenFromEvent, isOfSameEvent))
            return;
        // An instance that replaces another one of its event starts even if the bus is full.
        if (!mayStart(model, busLimit, stolenFromBus, isOnBus) && !stolenFromEvent)
            return;
        if (busLimit.stealingMode == kRefuse)
            stolenFromBus = nullptr;
        for (InstanceModel *stolen : {stolenFromEvent, stolenFromBus})
            if (stolen)
                stolen->state = InstanceModel::Stopped;
        model.state = InstanceModel::Playing;
        event.lastStartFrame = frame;
    }
    bool isVirtual(const InstanceModel &model) const
    {
        const auto isMoreImportant = [&](const InstanceModel &other)
        {
            return other.event == model.event && other.state != InstanceModel::Stopped && &other != &model &&
                   other.isMoreImportantThan(kVirtual, model);
        };
        return model.event->limit.stealingMode == kVirtual && model.state != InstanceModel::Stopped &&
               std::ranges::count_if(instances, isMoreImportant) >= model.event->limit.maxInstances;
    }

    // Makes random calls, applies them to the model, and renders one frame of the game.
    void playFrame()
    {
        ++frame;
        std::vector<InstanceModel *> startedInstances;
        for (int calls = 1 + randomBelow(4); calls > 0; --calls)
        {
            InstanceModel &model = instances[size_t(randomBelow(int(instances.size())))];
            const int callKind = randomBelow(8);
            if (callKind < 4 && !std::ranges::count(startedInstances, &model))
            {
                EXPECT_EQ(model.instance->start(), ZIRK_OK);
                startedInstances.push_back(&model);
            }
            else if (callKind == 4)
                EXPECT_EQ(model.instance->setVolume(model.volume = 0.1f + float(randomBelow(900)) / 1000), ZIRK_OK);
            else if (callKind == 5 && model.state != InstanceModel::Releasing)
                EXPECT_EQ(model.instance->setPaused(model.isPaused = !model.isPaused), ZIRK_OK);
            else if (callKind > 5 && model.state == InstanceModel::Playing && model.hasBegun && !model.isPaused)
            {
                EXPECT_EQ(model.instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
                model.state = model.event->hasRelease ? InstanceModel::Releasing : InstanceModel::Stopped;
                std::erase(startedInstances, &model);
            }
        }
        for (InstanceModel *model : startedInstances)
            applyStart(*model);
        runtime.renderBlocks(kBlocksPerFrame);
        for (InstanceModel &model : instances)
        {
            model.hasBegun |= !model.isPaused;
            if (model.state == InstanceModel::Releasing && ++model.releaseFrames == 2)
                model.state = InstanceModel::Stopped;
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
            game.playFrame();
            for (const InstanceModel &model : game.instances)
            {
                constexpr ZIRK_QUORIN_PLAYBACK_STATE kStates[] = {
                    ZIRK_QUORIN_PLAYBACK_STOPPED, ZIRK_QUORIN_PLAYBACK_PLAYING, ZIRK_QUORIN_PLAYBACK_STOPPING};
                bool isVirtual = false;
                EXPECT_EQ(model.instance->isVirtual(&isVirtual), ZIRK_OK);
                EXPECT_EQ(stateOf(model.instance), kStates[model.state])
                    << &model - &game.instances[0] << " in frame " << game.frame;
                EXPECT_TRUE(isVirtual == game.isVirtual(model) || model.state == InstanceModel::Stopped)
                    << &model - &game.instances[0] << " in frame " << game.frame;
            }
        }
    }
}
