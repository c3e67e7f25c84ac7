// Live update: an author changes banks while their events play.
#include "manager/manager.h"
#include "support/event_runtime.h"
#include "support/log_capture.h"
#include "support/wait_until.h"
#include "support/wav_file.h"

#include <cmath>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>

namespace
{
const float kSide = std::sqrt(0.5f); // gain of a mono sound in each stereo speaker
constexpr float kTone = 0.125f;

struct Tones
{
    EventBank bank;
    EventItem event{.number = 100};
    uint32_t wave = bank.waveform(constant(kTone, 480000));
    uint32_t group = 0;
    TriggerItem first = {bank.instrument(wave, event), 0, 480000};
};

// A bank with one tone on a group bus, which `change` edits as an author does.
using Edit = std::function<void(Tones &)>;
EventBank tones(const Edit &change = {})
{
    Tones tones;
    tones.bank.section("changes"); // items added by a change must not renumber the others
    if (change)
        change(tones);
    tones.event.triggered.insert(tones.event.triggered.begin(), tones.first);
    tones.bank.add(tones.event);
    return tones.bank;
}

Manager &managerOf(const EventRuntime &runtime)
{
    return *findObject<Manager>(uint32_t(reinterpret_cast<uintptr_t>(runtime.system())));
}

template <class Bank> void push(EventRuntime &runtime, const Bank &bank)
{
    const std::string path = testing::TempDir() + "update.bank";
    std::ofstream(path, std::ios::binary) << bank.bytes();
    EXPECT_EQ(managerOf(runtime).receiveLiveUpdateBank(path.c_str()), ZIRK_OK);
    while (managerOf(runtime).isReceivingLiveUpdate())
        std::this_thread::yield();
}

float levelOf(const Signal &signal)
{
    return signal.left().back();
}
} // namespace

TEST(LiveUpdate, PlayingEventsFollowEachEditWithoutAGap)
{
    const float half = -6.0206f;
    const auto sendTo = [](bool isConnected)
    {
        return [=](Tones &t)
        {
            const uint32_t back = t.bank.returnBus("bus:/return", {});
            t.event.effects = {t.bank.send(isConnected ? back : 0, 0), t.bank.send(back, -80)};
        };
    };
    const struct
    {
        const char *name;
        Edit before, after;
        float expected; // level in tones
    } cases[] = {
        {"a track's volume", {}, [&](Tones &t) { t.event.trackVolume = half; }, 0.5f},
        {"an instrument's volume",
         {},
         [&](Tones &t)
         {
             t.bank.lists["WAIS"].clear();
             t.bank.instrument(t.wave, t.event, {.volume = half, .number = t.first.instrument});
         },
         0.5f},
        {"an instrument more",
         {},
         [](Tones &t) {
             t.event.triggered = {{t.bank.instrument(t.wave, t.event), 0, 480000}};
         },
         2},
        {"an instrument more on a track of its own",
         {},
         [&](Tones &t)
         {
             const uint32_t track = t.bank.track(t.event, {.volume = half});
             t.event.triggered = {{t.bank.instrument(t.wave, t.event, {.track = track}), 0, 480000}};
         },
         1.5f},
        {"a track less",
         [](Tones &t)
         {
             const uint32_t track = t.bank.track(t.event, {});
             t.event.triggered = {{t.bank.instrument(t.wave, t.event, {.track = track}), 0, 480000}};
         },
         {},
         1},
        {"an instrument that starts with the event",
         {},
         [](Tones &t) { t.event.instruments = {t.bank.instrument(t.wave, t.event)}; },
         2},
        {"a curve on the track's volume",
         {},
         [&](Tones &t)
         {
             const uint32_t curve = t.bank.curve(t.event.masterTrack(), 0, {{0, half}, {1, half}});
             t.event.parameters = {t.bank.parameter({.name = "bend"}, {curve})};
             t.event.trackProperties = {{.index = 0, .curves = {curve}, .type = 1}};
         },
         0.5f},
        {"the volume of the mixer", {}, [&](Tones &t) { t.bank.masterBus({.output = 0, .volume = half}); }, 0.5f},
        {"a send without its return", sendTo(true), sendTo(false), 1},
        {"another way through the mixer",
         {},
         [&](Tones &t)
         {
             const uint32_t group = t.bank.groupBus("bus:/quiet", EventBank::kMasterBus, half);
             t.bank.lists["IBSS"].clear();
             t.bank.inputBus(EventBank::kInputBus, group);
         },
         0.5f},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.name);
        EventRuntime runtime;
        runtime.load(tones(each.before));
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const float before = levelOf(runtime.renderBlocks(20));
        push(runtime, tones(each.after));
        const Signal out = runtime.renderBlocks(20);
        const float after = each.expected * kTone * kSide;
        // Lower while one path fades out and another one fades in.
        const float least = std::min(before, after) * 63 / 64;
        EXPECT_NEAR(levelOf(out), after, 1e-4f);
        for (float sample : out.left())
            ASSERT_TRUE(sample > least - 1e-4f && sample < std::max(before, after) + 1e-4f) << sample;
        ZIRK_QUORIN_PLAYBACK_STATE state;
        EXPECT_EQ(instance->getPlaybackState(&state), ZIRK_OK);
        EXPECT_EQ(state, ZIRK_QUORIN_PLAYBACK_PLAYING);
        // The old bank must bring the old level back.
        push(runtime, tones(each.before));
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), before, 1e-4f);
    }
}

// When the scatterer changes to a grid, the time that it still had to wait must not count as missed entries.
TEST(LiveUpdate, AScattererMovesFromIntervalsToAGrid)
{
    constexpr uint32_t kEighths = 2;
    const auto scattered = [](const ScattererItem &spawn)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t entry = bank.instrument(bank.waveform(constant(kTone, 480)), event, {.isEntry = true});
        event.triggered = {{bank.scatterer({entry}, spawn, event), 0, 480000}};
        bank.add(event);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(scattered({.minimumInterval = 5, .maximumInterval = 5}));
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(10);
    push(runtime, scattered({.minimumInterval = 5, .maximumInterval = 5, .gridUnit = kEighths, .gridCount = 1}));
    EXPECT_NEAR(peak(runtime.renderBlocks(50).left()), kTone * kSide, 1e-4f);
}

// Banks that a tool pushes contain no samples. A changed sound comes as a file of its own.
TEST(LiveUpdate, ChangedSoundsPlayFromTheirOwnFiles)
{
    EventRuntime runtime;
    runtime.load(tones());
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    float last = levelOf(runtime.renderBlocks(20));
    constexpr uint32_t kDecoded = 1, kStream = 2;
    for (const auto &[level, mode] : {std::pair(0.5f, kDecoded), {0.25f, kDecoded}, {0.5f, kStream}, {0.25f, kStream}})
    {
        const std::string path = testing::TempDir() + "sound" + std::to_string(level) + ".wav";
        std::ofstream(path, std::ios::binary) << makeWav(mono(constant(level * kTone, 480000)), 48000);
        push(runtime, tones(
                          [&](Tones &t)
                          {
                              t.bank.lists["WAIS"].clear();
                              const uint32_t sound = t.bank.looseWaveform(path, mode);
                              t.bank.instrument(sound, t.event, {.number = t.first.instrument});
                          }));
        const float expected = level * kTone * kSide;
        const auto isThere = [&]
        {
            for (const float sample : runtime.renderBlocks(1).left())
            {
                EXPECT_LT(std::fabs(sample - last), 1.1f * kTone * kSide / 64);
                last = sample;
            }
            return std::fabs(last - expected) < 1e-4f;
        };
        EXPECT_TRUE(waitUntil(isThere)) << level;
    }
}

// Each event reports its new instrument while other events still have the old model. The host then seeks one of those.
TEST(LiveUpdate, AHostMaySeekEventsThatAreNotUpdatedYet)
{
    static ZIRK::Quorin::EventInstance *instances[2];
    static int moved;
    moved = 0;
    EventRuntime runtime;
    runtime.load(tones());
    for (ZIRK::Quorin::EventInstance *&instance : instances)
    {
        instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
    }
    runtime.renderBlocks(20);
    const auto moveOther = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        ZIRK::Quorin::EventInstance *const other = instances[instance == instances[0]];
        if (moved++ > 0)
            return ZIRK_OK;
        EXPECT_EQ(other->setTimelinePosition(1000), ZIRK_OK);
        return ZIRK_OK;
    };
    for (ZIRK::Quorin::EventInstance *instance : instances)
        EXPECT_EQ(instance->setCallback(moveOther, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
    const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    push(runtime, tones([](Tones &t) { t.event.triggered = {{t.bank.instrument(t.wave, t.event), 0, 480000}}; }));
    EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), 4 * kTone * kSide, 1e-4f);
    EXPECT_GT(moved, 0);
    EXPECT_EQ(log.text(), "");
}

TEST(LiveUpdate, RemovedContentFadesOut)
{
    const auto nest = [](uint32_t inner)
    {
        return [=](Tones &t)
        {
            EventItem tone{.number = 200}, silence{.number = 300};
            tone.triggered = {{t.bank.instrument(t.wave, tone), 0, 480000}};
            t.bank.add(tone);
            t.bank.add(silence);
            t.event.triggered = {{t.bank.nested(inner, t.event), 0, 480000}};
        };
    };
    const struct
    {
        const char *name;
        Edit before, after;
    } cases[] = {
        {"a triggered instrument",
         [](Tones &t) {
             t.event.triggered = {{t.bank.instrument(t.wave, t.event), 0, 480000}};
         }},
        {"a time-locked one",
         [](Tones &t) {
             t.event.timeLocked = {{t.bank.instrument(t.wave, t.event), 0, 480000}};
         }},
        {"one that starts with the event",
         [](Tones &t) { t.event.instruments = {t.bank.instrument(t.wave, t.event)}; }},
        {"a track",
         [](Tones &t)
         {
             const uint32_t track = t.bank.track(t.event, {});
             t.event.triggered = {{t.bank.instrument(t.wave, t.event, {.track = track}), 0, 480000}};
         }},
        {"an inner event, for another one", nest(200), nest(300)},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.name);
        EventRuntime runtime;
        runtime.load(tones(each.before));
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        float last = levelOf(runtime.renderBlocks(20));
        EXPECT_NEAR(last, 2 * kTone * kSide, 1e-4f);
        push(runtime, tones(each.after));
        for (const float sample : runtime.renderBlocks(20).left())
        {
            EXPECT_LT(std::fabs(sample - last), 1.6f * kTone * kSide / 64);
            last = sample;
        }
        EXPECT_NEAR(last, kTone * kSide, 1e-4f);
    }
}

// The move to another bus and the restart there must be short fades.
TEST(LiveUpdate, MovesAnEventToAnotherBusWithoutAClick)
{
    Samples rise(480000, kTone);
    for (size_t i = 0; i < 4800; ++i)
        rise[i] = kTone * float(i) / 4800;
    const auto on = [&](uint32_t bus)
    {
        EventBank bank;
        bank.inputBus(10, EventBank::kMasterBus);
        bank.inputBus(11, bank.groupBus("bus:/Half", EventBank::kMasterBus, 20 * std::log10(0.5f)));
        EventItem event{.number = 100, .inputBus = bus};
        event.triggered = {{bank.instrument(bank.waveform(rise), event), 0, 480000}};
        bank.add(event);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(on(10));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    Samples out;
    const auto hear = [&](int blocks, float level)
    {
        const Samples some = runtime.renderBlocks(blocks).left();
        out.insert(out.end(), some.begin(), some.end());
        EXPECT_NEAR(out.back(), level * kTone * kSide, 1e-4f);
    };
    hear(20, 1);
    push(runtime, on(11));
    hear(5, 0.5f);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    hear(20, 0.5f);
    for (size_t i = 1; i < out.size(); ++i)
        EXPECT_LT(std::fabs(out[i] - out[i - 1]), 1.1f * kTone * kSide / 64) << i;
}

// The event waits before its start, so that its own clock differs from the mixer's.
TEST(LiveUpdate, AnEventMovedToAnotherBusAsItStartsKeepsItsTiming)
{
    constexpr uint32_t kSecond = 24000;
    const auto on = [](uint32_t bus)
    {
        EventBank bank;
        bank.inputBus(10, EventBank::kMasterBus);
        bank.inputBus(11, EventBank::kMasterBus);
        EventItem event{.number = 100, .inputBus = bus};
        const uint32_t tone = bank.waveform(constant(kTone, 480000));
        event.triggered = {{bank.instrument(tone, event), 0, 480000}, {bank.instrument(tone, event), kSecond, 480000}};
        bank.add(event);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(on(10));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    runtime.renderBlocks(30);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    push(runtime, on(11));
    const Samples out = runtime.renderBlocks(70).left();
    const auto reaches = [&](float level)
    { return std::find_if(out.begin(), out.end(), [=](float sample) { return sample > level * kTone * kSide; }); };
    EXPECT_EQ(reaches(1.5f) - reaches(0.5f), kSecond);
}

// Snapshots must control the send's level, also while the send exists twice for a moment.
TEST(LiveUpdate, ASendMovedAcrossTheFaderOrToAnotherBusKeepsItsLevel)
{
    const float kHalf = 20 * std::log10(0.5f);
    struct Place
    {
        uint32_t bus;
        bool isBeforeFader;
        float heard; // level of a tone on each bus, and of the send
    };
    const Place places[] = {{500, true, 1.5f}, {500, false, 1.25f}, {501, true, 1.5f}};
    const auto at = [&](const Place &place)
    {
        EventBank bank;
        bank.returnBus("bus:/Return", {.number = 600});
        const uint32_t send = bank.send(600, kHalf, {.properties = {{.index = 0, .type = 1}}, .number = 601});
        const uint32_t wave = bank.waveform(constant(kTone, 480000));
        for (const uint32_t number : {500u, 501u})
        {
            BusItem bus{.volume = kHalf, .number = number};
            if (number == place.bus)
                (place.isBeforeFader ? bus.effects : bus.postEffects) = {send};
            bank.groupBus("bus:/" + std::to_string(number), bus);
            bank.inputBus(number + 10, number);
            EventItem event{.number = number * 10, .inputBus = number + 10};
            event.triggered = {{bank.instrument(wave, event), 0, 480000}};
            bank.add(event);
        }
        return bank;
    };
    for (const Place &from : places)
        for (const Place &to : places)
        {
            EventRuntime runtime;
            runtime.load(at(from));
            for (const uint32_t event : {5000u, 5010u})
                EXPECT_EQ(runtime.create(event)->start(), ZIRK_OK);
            EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), from.heard * kTone * kSide, 1e-4f);
            push(runtime, at(to));
            EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), to.heard * kTone * kSide, 1e-4f);
        }
}

TEST(LiveUpdate, AnInstrumentThatIsTriggeredInAnotherWayPlaysOnce)
{
    enum Way
    {
        Triggered,
        TimeLocked,
        WithEvent
    };
    const auto with = [](Way way)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t tone = bank.instrument(bank.waveform(constant(kTone, 4800)), event, {.loopCount = -1});
        if (way == WithEvent)
            event.instruments = {tone};
        else
            (way == TimeLocked ? event.timeLocked : event.triggered) = {{tone, 0, 480000}};
        event.sustainPoints = {480000};
        bank.add(event);
        return bank;
    };
    for (const Way from : {Triggered, TimeLocked, WithEvent})
        for (const Way to : {Triggered, TimeLocked, WithEvent})
        {
            EventRuntime runtime;
            runtime.load(with(from));
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            runtime.renderBlocks(20);
            push(runtime, with(to));
            EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), kTone * kSide, 1e-4f) << from << " to " << to;
        }
}

TEST(LiveUpdate, AnInnerEventMovedToAnotherTrackStillStops)
{
    const auto on = [](bool isOnTrack)
    {
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        inner.triggered = {{bank.instrument(bank.waveform(constant(kTone, 480000)), inner), 0, 480000}};
        bank.add(inner);
        const uint32_t half = bank.track(outer, {.volume = 20 * std::log10(0.5f), .number = 110});
        outer.triggered = {{bank.nested(200, outer, {.track = isOnTrack ? half : 0, .number = 120}), 0, 480000}};
        bank.add(outer);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(on(false));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    push(runtime, on(true));
    EXPECT_NEAR(levelOf(runtime.renderBlocks(5)), kTone * kSide / 2, 1e-4f);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    EXPECT_EQ(levelOf(runtime.renderBlocks(5)), 0);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

// The stopped event would never end.
TEST(LiveUpdate, AnEventThatFadesOutStartsNoNewInstruments)
{
    const auto with = [](bool hasMore, bool isOnTimeline)
    {
        EventBank bank;
        EventItem event{.number = 100}, inner{.number = 200};
        const uint32_t wave = bank.waveform(constant(kTone, 4800));
        event.instruments = {bank.instrument(wave, event, {.loopCount = -1})};
        inner.instruments = {bank.instrument(wave, inner, {.loopCount = -1})};
        inner.sustainPoints = {4800};
        bank.add(inner);
        const uint32_t more = bank.nested(200, event);
        if (hasMore && isOnTimeline)
            event.triggered = {{more, 0, 480000}};
        else if (hasMore)
            event.instruments.push_back(more);
        event.sustainPoints = {480000};
        bank.add(event);
        return bank;
    };
    for (const bool isOnTimeline : {false, true})
    {
        EventRuntime runtime;
        runtime.load(with(false, isOnTimeline));
        ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(20);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        push(runtime, with(true, isOnTimeline));
        runtime.renderBlocks(10);
        EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED) << isOnTimeline;
    }
}

// The objects that refer to the deleted one haven't changed.
TEST(LiveUpdate, ADeletedBusOrVCAWorksAgainWhenItIsRestored)
{
    const float kHalf = 20 * std::log10(0.5f);
    EventBank bank;
    const uint32_t vca = bank.vca("vca:/Tones"), effects = bank.returnBus("bus:/Return", {});
    const uint32_t group =
        bank.groupBus("bus:/Group", {.volume = kHalf, .effects = {bank.send(effects, 0)}, .vcas = {vca}});
    bank.inputBus(10, group);
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{bank.instrument(bank.waveform(constant(kTone, 480000)), event), 0, 480000}};
    bank.add(event);
    struct Part
    {
        const char *list;
        uint32_t type, number;
        float heardWithout;
    };
    for (const Part &part : {Part{"GBSS", 1, group, 1}, Part{"RBSS", 2, effects, 0.5f}, Part{"VCAS", 8, vca, 1.5f}})
    {
        SCOPED_TRACE(part.list);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), 1.5f * kTone * kSide, 1e-4f);
        BankBytes without = bank.complete();
        without.lists[part.list].clear();
        without.flags = BankBytes::kHasLiveUpdate;
        without.deleted = array({::bytes(id(part.number), part.type)});
        push(runtime, without);
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), part.heardWithout * kTone * kSide, 1e-4f);
        push(runtime, bank);
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), 1.5f * kTone * kSide, 1e-4f);
        ZIRK::Quorin::VCA *tones = nullptr;
        EXPECT_EQ(runtime.system()->getVCA("vca:/Tones", &tones), ZIRK_OK);
        EXPECT_EQ(tones->setVolume(0.5f), ZIRK_OK);
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), 1.25f * kTone * kSide, 1e-4f);
    }
}

TEST(LiveUpdate, AnInnerEventThatIsReplacedJustBeforeItsEndStops)
{
    constexpr int kBlocks = 20, kBlock = 512;
    const auto with = [](uint32_t inner, bool isRemoved)
    {
        EventBank bank;
        const uint32_t wave = bank.waveform(constant(kTone, 4800));
        for (const uint32_t number : {200u, 300u})
        {
            EventItem loop{.number = number};
            loop.instruments = {bank.instrument(wave, loop, {.loopCount = -1})};
            loop.sustainPoints = {4800};
            bank.add(loop);
        }
        EventItem outer{.number = 100};
        const uint32_t nested = bank.nested(inner, outer);
        if (!isRemoved)
            outer.timeLocked = {{nested, 0, (kBlocks + 1) * kBlock}};
        outer.sustainPoints = {480000};
        bank.add(outer);
        return bank;
    };
    for (const bool isRemoved : {false, true})
    {
        EventRuntime runtime;
        runtime.load(with(200, false));
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(levelOf(runtime.renderBlocks(kBlocks)), kTone * kSide, 1e-4f);
        push(runtime, with(200, isRemoved));
        push(runtime, with(300, isRemoved));
        EXPECT_EQ(levelOf(runtime.renderBlocks(20)), 0) << isRemoved;
    }
}

// Events with streams start later. An event that has lost its streams must start at once.
TEST(LiveUpdate, AnEventThatNoLongerStreamsStartsWithoutDelay)
{
    constexpr uint32_t kDecoded = 1, kStream = 2;
    const auto playing = [](uint32_t mode)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t sounds[] = {0, bank.waveform(constant(kTone, 48000), kDecoded),
                                   bank.waveform(constant(kTone, 48000), kStream)};
        event.triggered = {{bank.instrument(sounds[mode], event), 0, 48000}};
        bank.add(event);
        return bank;
    };
    const auto silenceBefore = [&](uint32_t first, uint32_t last)
    {
        EventRuntime runtime;
        runtime.load(playing(first));
        ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
        runtime.renderBlocks(4);
        if (first != last)
            push(runtime, playing(last));
        runtime.renderBlocks(4);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(40).left();
        return std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; }) - out.begin();
    };
    EXPECT_EQ(silenceBefore(kStream, kDecoded), silenceBefore(kDecoded, kDecoded));
    EXPECT_EQ(silenceBefore(kDecoded, kStream), silenceBefore(kStream, kStream));
}

// Of two snapshots with the same priority the later one counts, as in a game that has loaded this bank from the start.
TEST(LiveUpdate, SnapshotsThatGetEqualPrioritiesKeepTheirOrder)
{
    const auto mixed = [](uint32_t firstPriority)
    {
        return tones(
            [=](Tones &t)
            {
                constexpr uint32_t kVolume = 0, kToVolume = 1;
                t.bank.masterBus({.output = 0, .properties = {{.index = kVolume, .type = kToVolume}}});
                for (const auto &[number, level, priority] : {std::tuple(200u, 0.5f, firstPriority), {300u, 0.25f, 1u}})
                {
                    EventItem scene{.number = number, .flags = 3, .inputBus = 0};
                    scene.snapshot = t.bank.snapshot(
                        {.entries = {{EventBank::kMasterBus, kVolume, 20 * std::log10(level)}}, .priority = priority});
                    scene.sustainPoints = {0};
                    t.bank.add(scene);
                }
            });
    };
    EventRuntime runtime;
    runtime.load(mixed(0));
    for (const uint32_t event : {100, 200, 300})
        EXPECT_EQ(runtime.create(event)->start(), ZIRK_OK);
    for (const auto &[priority, level] : {std::pair(0u, 0.25f), {1u, 0.25f}, {2u, 0.5f}})
    {
        push(runtime, mixed(priority));
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), level * kTone * kSide, 1e-4f) << priority;
    }
}
