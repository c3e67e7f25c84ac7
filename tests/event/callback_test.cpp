// Event callbacks: when the runtime calls them, and what the host may call in them.
#include "support/event_runtime.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
// Runs `action` once, in the first callback of type `type`.
struct Reaction
{
    ZIRK_QUORIN_EVENT_CALLBACK_TYPE type;
    std::function<void(ZIRK::Quorin::EventInstance *)> action;
    bool isDone = false;

    void listenTo(ZIRK::Quorin::EventInstance *instance)
    {
        EXPECT_EQ(instance->setUserData(this), ZIRK_OK);
        EXPECT_EQ(instance->setCallback(react, type), ZIRK_OK);
    }
    static ZIRK_RESULT react(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *handle, void *)
    {
        auto *instance = reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle);
        void *self = nullptr;
        instance->getUserData(&self);
        if (Reaction &reaction = *static_cast<Reaction *>(self); !std::exchange(reaction.isDone, true))
            reaction.action(instance);
        return ZIRK_OK;
    }
};

// Event 100 is a tone that plays until the host stops it, together with a sound that the host supplies. The event's bus
// lets only one instance play: a new instance stops the oldest one.
EventBank makeDroneBank()
{
    EventBank bank;
    const uint32_t group = bank.groupBus("bus:/Group", {.maxPolyphony = 1, .stealingMode = 2});
    bank.inputBus(10, group);
    EventItem drone{.number = 100, .inputBus = 10};
    const uint32_t tone = bank.waveform(constant(0.5f, 4800));
    drone.triggered = {{bank.instrument(tone, drone, {.loopCount = -1}), 0, 48000}, {bank.programmer("line", drone)}};
    drone.sustainPoints = {4800};
    bank.add(drone);
    return bank;
}
} // namespace

TEST(Callback, MayStopTheEventWhileItStarts)
{
    constexpr ZIRK_QUORIN_EVENT_CALLBACK_TYPE kCallbacksWhileStarting[] = {
        ZIRK_QUORIN_EVENT_CALLBACK_STARTING, ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND, ZIRK_QUORIN_EVENT_CALLBACK_STARTED,
        ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED};
    for (const auto callback : kCallbacksWhileStarting)
        for (const auto mode : {ZIRK_QUORIN_STOP_IMMEDIATE, ZIRK_QUORIN_STOP_ALLOWFADEOUT})
        {
            SCOPED_TRACE(std::to_string(callback) + ", mode " + std::to_string(mode));
            EventRuntime runtime;
            runtime.load(makeDroneBank());
            ZIRK::Quorin::EventInstance *drone = runtime.create(100);
            Reaction stop{callback, [&](auto *instance) { EXPECT_EQ(instance->stop(mode), ZIRK_OK); }};
            stop.listenTo(drone);
            EXPECT_EQ(drone->start(), ZIRK_OK);
            runtime.renderBlocks(4);
            EXPECT_TRUE(stop.isDone);
            EXPECT_EQ(stateOf(drone), ZIRK_QUORIN_PLAYBACK_STOPPED);
            EXPECT_EQ(peak(runtime.renderBlocks(4).left()), 0);
            EXPECT_EQ(drone->start(), ZIRK_OK); // a stopped instance can start again
            EXPECT_GT(peak(runtime.renderBlocks(4).left()), 0.3f);
        }
}

// In the STOPPED callback, the state of the instance must already be STOPPED, also when the host has stopped the
// instance twice. Hosts that reuse stopped instances read the state in this callback.
TEST(Callback, TheStateIsStoppedInTheStoppedCallback)
{
    for (const auto mode : {ZIRK_QUORIN_STOP_IMMEDIATE, ZIRK_QUORIN_STOP_ALLOWFADEOUT})
    {
        EventRuntime runtime;
        runtime.load(makeDroneBank());
        ZIRK::Quorin::EventInstance *drone = runtime.create(100);
        ZIRK_QUORIN_PLAYBACK_STATE state = ZIRK_QUORIN_PLAYBACK_PLAYING;
        Reaction readState{ZIRK_QUORIN_EVENT_CALLBACK_STOPPED, [&](auto *instance) { state = stateOf(instance); }};
        readState.listenTo(drone);
        EXPECT_EQ(drone->start(), ZIRK_OK);
        runtime.renderBlocks(4);
        EXPECT_EQ(drone->stop(mode), ZIRK_OK);
        EXPECT_EQ(drone->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        EXPECT_EQ(stateOf(drone), ZIRK_QUORIN_PLAYBACK_STOPPING);
        runtime.renderBlocks(4);
        EXPECT_EQ(state, ZIRK_QUORIN_PLAYBACK_STOPPED) << mode;
        EXPECT_EQ(drone->start(), ZIRK_OK);
        EXPECT_EQ(drone->stop(mode), ZIRK_OK);
        // The state stays STOPPING until the next update has carried out the start and the stop.
        EXPECT_EQ(stateOf(drone), ZIRK_QUORIN_PLAYBACK_STOPPING);
        runtime.renderBlocks(1);
        EXPECT_EQ(stateOf(drone), ZIRK_QUORIN_PLAYBACK_STOPPED);
    }
}

// The start of `drone` steals the paused instance `stolen`, which ends immediately. In the STOPPED callback of
// `stolen`, the host stops `drone`, whose start is not complete yet. The runtime must then refuse this start.
TEST(Callback, AStartCancelledWhileItStealsAnInstanceIsRefused)
{
    EventRuntime runtime;
    runtime.load(makeDroneBank());
    ZIRK::Quorin::EventInstance *stolen = runtime.create(100), *drone = runtime.create(100);
    EXPECT_EQ(stolen->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stolen->setPaused(true), ZIRK_OK);
    runtime.renderBlocks(4);
    Reaction cancelStart{ZIRK_QUORIN_EVENT_CALLBACK_STOPPED,
                         [&](auto *) { EXPECT_EQ(drone->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK); }};
    cancelStart.listenTo(stolen);
    Reaction checkState{ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED,
                        [](auto *instance) { EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED); }};
    checkState.listenTo(drone);
    EXPECT_EQ(drone->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_TRUE(cancelStart.isDone);
    EXPECT_TRUE(checkState.isDone);
}

TEST(Callback, MayStopItsEventWithoutAClick)
{
    EventRuntime runtime;
    EventBank bank;
    EventItem drone{.number = 100, .markers = {{50, 9600, "here"}}};
    drone.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), drone, {.loopCount = -1}), 0, 480000}};
    bank.add(drone);
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    Reaction stop{ZIRK_QUORIN_EVENT_CALLBACK_MARKER,
                  [](auto *event) { EXPECT_EQ(event->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK); }};
    stop.listenTo(instance);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    Samples heard = runtime.renderBlocks(40).left();
    EXPECT_TRUE(stop.isDone);
    EXPECT_EQ(heard.back(), 0);
    heard.erase(heard.begin(), std::find_if(heard.begin(), heard.end(), [](float sample) { return sample > 0; }));
    for (size_t i = 1; i < heard.size(); ++i)
        ASSERT_NEAR(heard[i], heard[i - 1], 0.02f) << i;
}

TEST(Callback, OfAStolenEventMayStopTheEventThatStealsIt)
{
    EventRuntime runtime;
    runtime.load(makeDroneBank());
    ZIRK::Quorin::EventInstance *stolen = runtime.create(100), *thief = runtime.create(100);
    Reaction stop{ZIRK_QUORIN_EVENT_CALLBACK_STOPPED, [&](auto *) { thief->stop(ZIRK_QUORIN_STOP_IMMEDIATE); }};
    stop.listenTo(stolen);
    Reaction failIfStopped{ZIRK_QUORIN_EVENT_CALLBACK_STOPPED,
                           [](auto *) { ADD_FAILURE() << "stopped before it began"; }};
    failIfStopped.listenTo(thief);
    EXPECT_EQ(stolen->start(), ZIRK_OK);
    EXPECT_EQ(stolen->setPaused(true), ZIRK_OK); // a paused instance ends without a fade-out
    runtime.renderBlocks(4);
    EXPECT_EQ(thief->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_TRUE(stop.isDone);
    EXPECT_EQ(stateOf(thief), ZIRK_QUORIN_PLAYBACK_STOPPED);
    EXPECT_EQ(thief->release(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stolen->start(), ZIRK_OK); // the bus must have forgotten the stopped instances
    EXPECT_EQ(stolen->setPaused(false), ZIRK_OK);
    EXPECT_GT(peak(runtime.renderBlocks(4).left()), 0.3f);
}

// The bus already plays two events, its maximum, when `guards[2]` starts. So the bus looks for the quietest event, to
// steal it. Meanwhile a host sound starts in `guards[0]`, because this event has just come near the listener. In the
// callback for this sound, the host stops `guards[1]`. Now `guards[2]` can play, and the bus must not steal
// `guards[0]`.
TEST(Callback, MayStopAnEventWhileALimitComparesIt)
{
    EventBank bank;
    bank.inputBus(10, bank.groupBus("bus:/Guards", {.maxPolyphony = 2, .stealingMode = 3}));
    EventItem guard{.number = 100, .inputBus = 10};
    const uint32_t distance = bank.next();
    const uint32_t shout = bank.programmer("shout", guard, {.conditions = bank.within(distance, 0, 5)});
    guard.parameters = {bank.parameter(
        {.name = "Distance", .maximum = 100, .kind = ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE, .number = distance}, {},
        {shout})};
    guard.effects = {bank.panner(1, 100)};
    guard.sustainPoints = {0};
    bank.add(guard);
    EventRuntime runtime;
    runtime.load(bank);
    const auto moveTo = [](ZIRK::Quorin::EventInstance *instance, float x)
    {
        const ZIRK_3D_ATTRIBUTES attributes{{x, 0, 0}, {0, 0, 0}, {0, 0, 1}, {0, 1, 0}};
        EXPECT_EQ(instance->set3DAttributes(&attributes), ZIRK_OK);
    };
    ZIRK::Quorin::EventInstance *guards[3];
    for (ZIRK::Quorin::EventInstance *&each : guards)
        each = runtime.create(100);
    Reaction stop{ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND,
                  [&](auto *) { EXPECT_EQ(guards[1]->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK); }};
    stop.listenTo(guards[0]);
    moveTo(guards[0], 60);
    moveTo(guards[1], 20);
    EXPECT_EQ(guards[0]->start(), ZIRK_OK);
    EXPECT_EQ(guards[1]->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    moveTo(guards[0], 2);
    moveTo(guards[2], 40);
    EXPECT_EQ(guards[2]->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_TRUE(stop.isDone);
    EXPECT_EQ(stateOf(guards[0]), ZIRK_QUORIN_PLAYBACK_SUSTAINING);
    EXPECT_EQ(stateOf(guards[1]), ZIRK_QUORIN_PLAYBACK_STOPPED);
    EXPECT_EQ(stateOf(guards[2]), ZIRK_QUORIN_PLAYBACK_SUSTAINING);
}

// The event `patrol` is about to start its inner event `guard`. The instance limit of `guard` counts the instances that
// will play at the time of this start. To find these instances, the runtime schedules all other events up to the same
// time. So a host sound starts in `otherCamp`. In the callback for this sound, the host restarts `restartedCamp`, which
// also contains a `guard`.
TEST(Callback, MayRestartAnEventWhileALimitCountsItsInnerEvents)
{
    constexpr float kLevel = 0.125f;
    // These positions lie around the time up to which the runtime schedules events.
    for (uint32_t position = 24000; position < 24512; position += 40)
    {
        EventBank bank;
        EventItem guard{.number = 200, .maxInstances = 2, .stealingMode = 2}, camp{.number = 100},
            patrol{.number = 110};
        const uint32_t tone = bank.waveform(constant(kLevel, 4800));
        guard.triggered = {{bank.instrument(tone, guard, {.loopCount = -1}), 0, 480000},
                           {bank.programmer("shout", guard), position, 4800}};
        camp.triggered = {{bank.nested(200, camp), 0, 480000}};
        patrol.triggered = {{bank.nested(200, patrol), position + 20, 480000}};
        for (EventItem *event : {&guard, &camp, &patrol})
        {
            event->sustainPoints = {470000};
            bank.add(*event);
        }
        EventRuntime runtime;
        runtime.load(bank);
        runtime.renderBlocks(3);
        ZIRK::Quorin::EventInstance *const restartedCamp = runtime.create(100), *const otherCamp = runtime.create(100);
        Reaction restart{ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND,
                         [&](auto *) { EXPECT_EQ(restartedCamp->start(), ZIRK_OK); }};
        restart.listenTo(otherCamp);
        for (ZIRK::Quorin::EventInstance *each : {runtime.create(110), restartedCamp, otherCamp})
            EXPECT_EQ(each->start(), ZIRK_OK);
        const Samples heard = runtime.renderBlocks(80).left();
        EXPECT_TRUE(restart.isDone);
        // The limit lets two guards play.
        EXPECT_NEAR(heard.back() / (kLevel * std::sqrt(0.5f)), 2, 0.01f) << position;
    }
}

// The host seeks to the third tone before the timeline reaches its transition. Afterwards, neither the first two tones
// nor the transition may be heard.
TEST(Callback, MaySeekOnTheTimelineOfItsEvent)
{
    EventBank bank;
    EventItem event{.number = 100};
    const auto tone = [&](float level)
    { return bank.instrument(bank.waveform(constant(level, 4800)), event, {.loopCount = -1}); };
    event.timeLocked = {{tone(0.25f), 0, 9600}, {tone(0.125f), 0, 9600}, {tone(0.5f), 48000, 48000}};
    event.markers = {{50, 480, "from"}, {52, 9600, "back"}};
    event.transitions = {{51, 52, 960, 4800, ::bytes(0u), 0, 0, 0, 100, {.length = 4800, .leadIn = 2400}}};
    bank.add(event);
    for (const ZIRK_QUORIN_EVENT_CALLBACK_TYPE type :
         {ZIRK_QUORIN_EVENT_CALLBACK_STARTING, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED})
    {
        EventRuntime runtime;
        EXPECT_EQ(runtime.load(bank)->loadSampleData(), ZIRK_OK);
        EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        Reaction seek{type, [](auto *each)
                      { EXPECT_EQ(each->setTimelinePosition(1100), ZIRK_OK); }}; // in ms: in the third tone
        seek.listenTo(instance);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(8);
        EXPECT_TRUE(seek.isDone);
        for (const float sample : runtime.renderBlocks(16).left())
            ASSERT_NEAR(sample, 0.5f * std::sqrt(0.5f), 1e-4f) << type;
    }
}

// The EVENTSTARTED callback comes before the new event starts, so that the host can still stop this event.
TEST(Callback, ReportsAnEventThatACommandStarts)
{
    for (const bool hostStopsEvent : {false, true})
    {
        constexpr int kStartEvent = 4;
        EventBank bank;
        EventItem shot{.number = 100}, starter{.number = 200};
        shot.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), shot), 0, 4800}};
        starter.triggered = {{bank.command(kStartEvent, 100, 0, starter), 480, 480}};
        bank.add(shot);
        bank.add(starter);
        EventRuntime runtime;
        runtime.load(bank);
        static std::vector<ZIRK_QUORIN_EVENT_CALLBACK_TYPE> callbacks;
        callbacks.clear();
        EXPECT_EQ(runtime.event(100)->setCallback(
                      [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
                      {
                          callbacks.push_back(type);
                          return ZIRK_OK;
                      }),
                  ZIRK_OK);
        ZIRK::Quorin::EventInstance *instance = runtime.create(200);
        if (hostStopsEvent)
        {
            EXPECT_EQ(
                instance->setCallback(
                    [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *started)
                    { return static_cast<ZIRK::Quorin::EventInstance *>(started)->stop(ZIRK_QUORIN_STOP_IMMEDIATE); },
                    ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED),
                ZIRK_OK);
        }
        EXPECT_EQ(instance->start(), ZIRK_OK);
        EXPECT_EQ(peak(runtime.renderBlocks(40).left()) > 0, !hostStopsEvent);
        std::vector<ZIRK_QUORIN_EVENT_CALLBACK_TYPE> expected = {
            ZIRK_QUORIN_EVENT_CALLBACK_CREATED,      ZIRK_QUORIN_EVENT_CALLBACK_STARTING,
            ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED,  ZIRK_QUORIN_EVENT_CALLBACK_STARTED,
            ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED, ZIRK_QUORIN_EVENT_CALLBACK_STOPPED,
            ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED};
        if (hostStopsEvent)
            expected = {ZIRK_QUORIN_EVENT_CALLBACK_CREATED, ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED};
        EXPECT_EQ(callbacks, expected);
    }
}

TEST(Callback, GetsTheWholeMarkerNameAlsoWhenDeferred)
{
    static const std::string name(270, 'x');
    for (const ZIRK_QUORIN_INITFLAGS flags : {ZIRK_QUORIN_INIT_NORMAL, ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS})
    {
        EventBank bank;
        EventItem event{.number = 100};
        event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event), 0, 4800}};
        event.markers = {{50, 480, name}};
        bank.add(event);
        EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE | flags);
        runtime.load(bank);
        static int callbackCount;
        callbackCount = 0;
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setCallback(
                      [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *marker)
                      {
                          EXPECT_EQ(static_cast<ZIRK_QUORIN_MARKER *>(marker)->name, name);
                          ++callbackCount;
                          return ZIRK_OK;
                      },
                      ZIRK_QUORIN_EVENT_CALLBACK_MARKER),
                  ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(callbackCount, 1);
    }
}

// Hosts show subtitles at markers, and remove them in the STOPPED callback. So no marker callback may follow the
// STOPPED callback, even while the sound still fades out.
TEST(Callback, GetsNoMarkerOfAnInnerEventAfterStopped)
{
    EventBank bank;
    EventItem inner{.number = 200}, outer{.number = 100};
    inner.timeLocked = {{bank.instrument(bank.waveform(constant(0.5f, 48000)), inner), 0, 48000}};
    for (uint32_t position = 0; position < 48000; position += 240)
        inner.markers.push_back({bank.next(), position, "line"});
    inner.tempos = {{0, 960, 4, 16}};
    outer.triggered = {{bank.nested(200, outer), 0, 48000}};
    bank.add(inner);
    bank.add(outer);
    EventRuntime runtime;
    runtime.load(bank);
    static int callbacksBefore, callbacksAfter;
    static bool isStopped;
    callbacksBefore = callbacksAfter = isStopped = 0;
    const auto countCallback = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
    {
        isStopped |= type == ZIRK_QUORIN_EVENT_CALLBACK_STOPPED;
        ++(isStopped ? callbacksAfter : callbacksBefore);
        return ZIRK_OK;
    };
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setCallback(countCallback, ZIRK_QUORIN_EVENT_CALLBACK_MARKER |
                                                       ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT |
                                                       ZIRK_QUORIN_EVENT_CALLBACK_STOPPED),
              ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    runtime.renderBlocks(10);
    EXPECT_GT(callbacksBefore, 20);
    EXPECT_EQ(callbacksAfter, 1); // the STOPPED callback itself
}

// A host that tracks single sounds, for example for lip sync, must get a callback at the end of each sound.
TEST(Callback, ReportsTheEndOfEachSound)
{
    EventBank bank;
    const uint32_t tone = bank.waveform(constant(0.1f, 24000));
    EventItem plain{.number = 100}, multi{.number = 101}, scatterer{.number = 102}, outer{.number = 103};
    const InstrumentItem entry = {.isEntry = true};
    plain.triggered = {{bank.instrument(tone, plain), 0, 48000}};
    multi.triggered = {{bank.multi({bank.instrument(tone, multi, entry)}, multi, 0, {.loopCount = 9}), 0, 48000}};
    scatterer.triggered = {{bank.scatterer({bank.instrument(tone, scatterer, entry)}, 0.05f, 33, scatterer), 0, 48000}};
    outer.triggered = {{bank.nested(101, outer), 0, 48000}};
    for (const EventItem &event : {plain, multi, scatterer, outer})
        bank.add(event);
    for (uint32_t event = 100; event < 104; ++event)
        for (const ZIRK_QUORIN_STOP_MODE mode : {ZIRK_QUORIN_STOP_ALLOWFADEOUT, ZIRK_QUORIN_STOP_IMMEDIATE})
        {
            SCOPED_TRACE(testing::Message() << "event " << event << ", mode " << mode);
            EventRuntime runtime;
            runtime.load(bank);
            static int startedSounds, endedSounds;
            startedSounds = endedSounds = 0;
            const auto countCallback = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
            {
                ++(type == ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED ? startedSounds : endedSounds);
                return ZIRK_OK;
            };
            ZIRK::Quorin::EventInstance *instance = runtime.create(event);
            EXPECT_EQ(instance->setCallback(countCallback, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED |
                                                               ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED),
                      ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(60);
            EXPECT_EQ(instance->stop(mode), ZIRK_OK);
            runtime.renderBlocks(10);
            EXPECT_GT(startedSounds, 0);
            EXPECT_EQ(endedSounds, startedSounds);
        }
}
