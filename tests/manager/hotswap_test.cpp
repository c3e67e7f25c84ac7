// Live update: a sound designer changes banks while their events play. The authoring tool sends the changed banks.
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

// A bank that is being built, with an event that plays one tone.
struct BankInProgress
{
    EventBank bank;
    EventItem event{.number = 100};
    uint32_t wave = bank.waveform(constant(kTone, 480000));
    uint32_t group = 0;
    TriggerItem first = {bank.instrument(wave, event), 0, 480000};
};

// Makes a bank with an event that plays one tone. `change` edits the bank as a sound designer would.
using Edit = std::function<void(BankInProgress &)>;
EventBank makeBank(const Edit &change = {})
{
    BankInProgress t;
    t.bank.section("changes"); // items that a change adds must not renumber the others
    if (change)
        change(t);
    t.event.triggered.insert(t.event.triggered.begin(), t.first);
    t.bank.add(t.event);
    return t.bank;
}

Manager &managerOf(const EventRuntime &runtime)
{
    return *findObject<Manager>(uint32_t(reinterpret_cast<uintptr_t>(runtime.system())));
}

template <class Bank> void sendLiveUpdate(EventRuntime &runtime, const Bank &bank)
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

TEST(LiveUpdate, PlayingEventsApplyEachEditWithoutAGap)
{
    const float half = -6.0206f;
    const auto sendTo = [](bool isConnected)
    {
        return [=](BankInProgress &t)
        {
            const uint32_t back = t.bank.returnBus("bus:/return", {});
            t.event.effects = {t.bank.send(isConnected ? back : 0, 0), t.bank.send(back, -80)};
        };
    };
    const struct
    {
        const char *name;
        Edit before, after;
        float expected; // level after the edit; 1 is one tone
    } cases[] = {
        {"a track's volume", {}, [&](BankInProgress &t) { t.event.trackVolume = half; }, 0.5f},
        {"an instrument's volume",
         {},
         [&](BankInProgress &t)
         {
             t.bank.lists["WAIS"].clear();
             t.bank.instrument(t.wave, t.event, {.volume = half, .number = t.first.instrument});
         },
         0.5f},
        {"an added instrument",
         {},
         [](BankInProgress &t) {
             t.event.triggered = {{t.bank.instrument(t.wave, t.event), 0, 480000}};
         },
         2},
        {"an added instrument on a track of its own",
         {},
         [&](BankInProgress &t)
         {
             const uint32_t track = t.bank.track(t.event, {.volume = half});
             t.event.triggered = {{t.bank.instrument(t.wave, t.event, {.track = track}), 0, 480000}};
         },
         1.5f},
        {"a removed track",
         [](BankInProgress &t)
         {
             const uint32_t track = t.bank.track(t.event, {});
             t.event.triggered = {{t.bank.instrument(t.wave, t.event, {.track = track}), 0, 480000}};
         },
         {},
         1},
        {"an added instrument that starts with the event",
         {},
         [](BankInProgress &t) { t.event.instruments = {t.bank.instrument(t.wave, t.event)}; },
         2},
        {"a curve on the track's volume",
         {},
         [&](BankInProgress &t)
         {
             const uint32_t curve = t.bank.curve(t.event.masterTrack(), 0, {{0, half}, {1, half}});
             t.event.parameters = {t.bank.parameter({.name = "bend"}, {curve})};
             t.event.trackProperties = {{.index = 0, .curves = {curve}, .type = 1}};
         },
         0.5f},
        {"the volume of the mixer",
         {},
         [&](BankInProgress &t) { t.bank.masterBus({.output = 0, .volume = half}); },
         0.5f},
        {"a send that loses its return bus", sendTo(true), sendTo(false), 1},
        {"another bus for the event",
         {},
         [&](BankInProgress &t)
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
        runtime.load(makeBank(each.before));
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const float before = levelOf(runtime.renderBlocks(20));
        sendLiveUpdate(runtime, makeBank(each.after));
        const Signal out = runtime.renderBlocks(20);
        const float after = each.expected * kTone * kSide;
        // While one path fades out and another one fades in, the level may be slightly lower.
        const float least = std::min(before, after) * 63 / 64;
        EXPECT_NEAR(levelOf(out), after, 1e-4f);
        for (float sample : out.left())
            ASSERT_TRUE(sample > least - 1e-4f && sample < std::max(before, after) + 1e-4f) << sample;
        ZIRK_QUORIN_PLAYBACK_STATE state;
        EXPECT_EQ(instance->getPlaybackState(&state), ZIRK_OK);
        EXPECT_EQ(state, ZIRK_QUORIN_PLAYBACK_PLAYING);
        // Sending the old bank must restore the old level.
        sendLiveUpdate(runtime, makeBank(each.before));
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), before, 1e-4f);
    }
}

// The scatterer is waiting for its next interval when it changes to a grid. The grid points of this waiting time must
// not be played as missed sounds.
TEST(LiveUpdate, AScattererChangesFromIntervalsToAGridWithoutExtraSounds)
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
    sendLiveUpdate(runtime,
                   scattered({.minimumInterval = 5, .maximumInterval = 5, .gridUnit = kEighths, .gridCount = 1}));
    EXPECT_NEAR(peak(runtime.renderBlocks(50).left()), kTone * kSide, 1e-4f);
}

// Banks of a live update contain no samples. For a changed sound, the authoring tool sends a separate file.
TEST(LiveUpdate, ChangedSoundsPlayFromTheirOwnFiles)
{
    EventRuntime runtime;
    runtime.load(makeBank());
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    float last = levelOf(runtime.renderBlocks(20));
    constexpr uint32_t kDecoded = 1, kStream = 2;
    for (const auto &[level, mode] : {std::pair(0.5f, kDecoded), {0.25f, kDecoded}, {0.5f, kStream}, {0.25f, kStream}})
    {
        const std::string path = testing::TempDir() + "sound" + std::to_string(level) + ".wav";
        std::ofstream(path, std::ios::binary) << makeWav(mono(constant(level * kTone, 480000)), 48000);
        sendLiveUpdate(runtime, makeBank(
                                    [&](BankInProgress &t)
                                    {
                                        t.bank.lists["WAIS"].clear();
                                        const uint32_t sound = t.bank.looseWaveform(path, mode);
                                        t.bank.instrument(sound, t.event, {.number = t.first.instrument});
                                    }));
        const float expected = level * kTone * kSide;
        const auto hasNewLevel = [&]
        {
            for (const float sample : runtime.renderBlocks(1).left())
            {
                EXPECT_LT(std::fabs(sample - last), 1.1f * kTone * kSide / 64);
                last = sample;
            }
            return std::fabs(last - expected) < 1e-4f;
        };
        EXPECT_TRUE(waitUntil(hasNewLevel)) << level;
    }
}

// A live update adds an instrument to an event with two instances. The first instance starts the instrument while the
// second one still has the old model. In this callback, the host seeks in the second instance.
TEST(LiveUpdate, AHostMaySeekEventsThatAreNotUpdatedYet)
{
    static ZIRK::Quorin::EventInstance *instances[2];
    static int callbacks;
    callbacks = 0;
    EventRuntime runtime;
    runtime.load(makeBank());
    for (ZIRK::Quorin::EventInstance *&instance : instances)
    {
        instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
    }
    runtime.renderBlocks(20);
    const auto seekOther = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        ZIRK::Quorin::EventInstance *const other = instances[instance == instances[0]];
        if (callbacks++ > 0)
            return ZIRK_OK;
        EXPECT_EQ(other->setTimelinePosition(1000), ZIRK_OK);
        return ZIRK_OK;
    };
    for (ZIRK::Quorin::EventInstance *instance : instances)
        EXPECT_EQ(instance->setCallback(seekOther, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
    const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    sendLiveUpdate(runtime, makeBank(
                                [](BankInProgress &t) {
                                    t.event.triggered = {{t.bank.instrument(t.wave, t.event), 0, 480000}};
                                }));
    EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), 4 * kTone * kSide, 1e-4f);
    EXPECT_GT(callbacks, 0);
    EXPECT_EQ(log.text(), "");
}

TEST(LiveUpdate, RemovedContentFadesOut)
{
    const auto nest = [](uint32_t inner)
    {
        return [=](BankInProgress &t)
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
         [](BankInProgress &t) {
             t.event.triggered = {{t.bank.instrument(t.wave, t.event), 0, 480000}};
         }},
        {"a time-locked instrument",
         [](BankInProgress &t) {
             t.event.timeLocked = {{t.bank.instrument(t.wave, t.event), 0, 480000}};
         }},
        {"an instrument that starts with the event",
         [](BankInProgress &t) { t.event.instruments = {t.bank.instrument(t.wave, t.event)}; }},
        {"a track",
         [](BankInProgress &t)
         {
             const uint32_t track = t.bank.track(t.event, {});
             t.event.triggered = {{t.bank.instrument(t.wave, t.event, {.track = track}), 0, 480000}};
         }},
        {"an inner event, replaced by another one", nest(200), nest(300)},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.name);
        EventRuntime runtime;
        runtime.load(makeBank(each.before));
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        float last = levelOf(runtime.renderBlocks(20));
        EXPECT_NEAR(last, 2 * kTone * kSide, 1e-4f);
        sendLiveUpdate(runtime, makeBank(each.after));
        for (const float sample : runtime.renderBlocks(20).left())
        {
            EXPECT_LT(std::fabs(sample - last), 1.6f * kTone * kSide / 64);
            last = sample;
        }
        EXPECT_NEAR(last, kTone * kSide, 1e-4f);
    }
}

// Neither the move to another bus nor the restart there may click.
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
    const auto renderAndCheck = [&](int blocks, float level)
    {
        const Samples some = runtime.renderBlocks(blocks).left();
        out.insert(out.end(), some.begin(), some.end());
        EXPECT_NEAR(out.back(), level * kTone * kSide, 1e-4f);
    };
    renderAndCheck(20, 1);
    sendLiveUpdate(runtime, on(11));
    renderAndCheck(5, 0.5f);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    renderAndCheck(20, 0.5f);
    for (size_t i = 1; i < out.size(); ++i)
        EXPECT_LT(std::fabs(out[i] - out[i - 1]), 1.1f * kTone * kSide / 64) << i;
}

// The instance is created long before its start, so that its clock differs from the mixer's clock.
TEST(LiveUpdate, AnEventMovedToAnotherBusAsItStartsKeepsItsTiming)
{
    constexpr uint32_t kSecondTone = 24000;
    const auto on = [](uint32_t bus)
    {
        EventBank bank;
        bank.inputBus(10, EventBank::kMasterBus);
        bank.inputBus(11, EventBank::kMasterBus);
        EventItem event{.number = 100, .inputBus = bus};
        const uint32_t tone = bank.waveform(constant(kTone, 480000));
        event.triggered = {{bank.instrument(tone, event), 0, 480000},
                           {bank.instrument(tone, event), kSecondTone, 480000}};
        bank.add(event);
        return bank;
    };
    EventRuntime runtime;
    runtime.load(on(10));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    runtime.renderBlocks(30);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    sendLiveUpdate(runtime, on(11));
    const Samples out = runtime.renderBlocks(70).left();
    const auto findLevel = [&](float level)
    { return std::find_if(out.begin(), out.end(), [=](float sample) { return sample > level * kTone * kSide; }); };
    EXPECT_EQ(findLevel(1.5f) - findLevel(0.5f), kSecondTone);
}

// During the change, the send exists twice for a moment: at its old and at its new position.
TEST(LiveUpdate, ASendMovedAcrossTheFaderOrToAnotherBusKeepsItsLevel)
{
    const float kHalf = 20 * std::log10(0.5f);
    struct Position
    {
        uint32_t bus;
        bool isBeforeFader;
        float level; // of the tones on the two buses, and of the send, together
    };
    const Position positions[] = {{500, true, 1.5f}, {500, false, 1.25f}, {501, true, 1.5f}};
    const auto withSendAt = [&](const Position &position)
    {
        EventBank bank;
        bank.returnBus("bus:/Return", {.number = 600});
        const uint32_t send = bank.send(600, kHalf, {.properties = {{.index = 0, .type = 1}}, .number = 601});
        const uint32_t wave = bank.waveform(constant(kTone, 480000));
        for (const uint32_t number : {500u, 501u})
        {
            BusItem bus{.volume = kHalf, .number = number};
            if (number == position.bus)
                (position.isBeforeFader ? bus.effects : bus.postEffects) = {send};
            bank.groupBus("bus:/" + std::to_string(number), bus);
            bank.inputBus(number + 10, number);
            EventItem event{.number = number * 10, .inputBus = number + 10};
            event.triggered = {{bank.instrument(wave, event), 0, 480000}};
            bank.add(event);
        }
        return bank;
    };
    for (const Position &from : positions)
        for (const Position &to : positions)
        {
            EventRuntime runtime;
            runtime.load(withSendAt(from));
            for (const uint32_t event : {5000u, 5010u})
                EXPECT_EQ(runtime.create(event)->start(), ZIRK_OK);
            EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), from.level * kTone * kSide, 1e-4f);
            sendLiveUpdate(runtime, withSendAt(to));
            EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), to.level * kTone * kSide, 1e-4f);
        }
}

TEST(LiveUpdate, AnInstrumentThatStartsInAnotherWayStillPlaysOnce)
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
            sendLiveUpdate(runtime, with(to));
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
    sendLiveUpdate(runtime, on(true));
    EXPECT_NEAR(levelOf(runtime.renderBlocks(5)), kTone * kSide / 2, 1e-4f);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    EXPECT_EQ(levelOf(runtime.renderBlocks(5)), 0);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

// The update adds an endless instrument to an event that is fading out. If this instrument started, the event would
// never end.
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
        sendLiveUpdate(runtime, with(true, isOnTimeline));
        runtime.renderBlocks(10);
        EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED) << isOnTimeline;
    }
}

// The last update restores the deleted object. Other objects refer to it, but have not changed themselves.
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
        float levelWithout;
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
        sendLiveUpdate(runtime, without);
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), part.levelWithout * kTone * kSide, 1e-4f);
        sendLiveUpdate(runtime, bank);
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), 1.5f * kTone * kSide, 1e-4f);
        ZIRK::Quorin::VCA *restoredVCA = nullptr;
        EXPECT_EQ(runtime.system()->getVCA("vca:/Tones", &restoredVCA), ZIRK_OK);
        EXPECT_EQ(restoredVCA->setVolume(0.5f), ZIRK_OK);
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
        sendLiveUpdate(runtime, with(200, isRemoved));
        sendLiveUpdate(runtime, with(300, isRemoved));
        EXPECT_EQ(levelOf(runtime.renderBlocks(20)), 0) << isRemoved;
    }
}

// Events with streams start with a delay. An event whose streams were removed by a live update must start without this
// delay.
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
    const auto countSilentFrames = [&](uint32_t first, uint32_t last)
    {
        EventRuntime runtime;
        runtime.load(playing(first));
        ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
        runtime.renderBlocks(4);
        if (first != last)
            sendLiveUpdate(runtime, playing(last));
        runtime.renderBlocks(4);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(40).left();
        return std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; }) - out.begin();
    };
    EXPECT_EQ(countSilentFrames(kStream, kDecoded), countSilentFrames(kDecoded, kDecoded));
    EXPECT_EQ(countSilentFrames(kDecoded, kStream), countSilentFrames(kStream, kStream));
}

// Of two snapshots with the same priority, the one that was started later is applied. This must also hold after a live
// update has made the priorities equal.
TEST(LiveUpdate, SnapshotsThatGetEqualPrioritiesKeepTheirOrder)
{
    const auto mixed = [](uint32_t firstPriority)
    {
        return makeBank(
            [=](BankInProgress &t)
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
        sendLiveUpdate(runtime, mixed(priority));
        EXPECT_NEAR(levelOf(runtime.renderBlocks(20)), level * kTone * kSide, 1e-4f) << priority;
    }
}
