// Banks with a valid format, but with values that no sound designer would choose: transitions that jump to each other,
// grids and sounds of length 0, events and playlists that contain themselves, numbers that are NaN or infinite.
// Whatever the values, each update must return soon, and the output must be finite.
//
// To test more banks: test_event --gtest_filter='*HostileBanks*' --gtest_shuffle --gtest_repeat=1000
#include "support/event_runtime.h"

#include <cfloat>
#include <cmath>
#include <ctime>
#include <gtest/gtest.h>
#include <random>

namespace
{
constexpr int kEventCount = 4;
constexpr int kInstrumentCount = 8; // of each event
constexpr int kMarkerCount = 4;     // of each event
constexpr uint32_t kParameterNumbers[] = {50, 51};

// Writes a bank with random values. Some of these values are extreme, for example infinite or far out of range.
struct BankWriter
{
    explicit BankWriter(uint32_t seed) : random(seed) {}

    uint32_t randomBelow(uint32_t limit) { return random() % limit; }
    bool wantsExtremeValue() { return randomBelow(valuesPerExtremeOne) == 0; }
    template <class T, size_t size> T pickAny(const T (&values)[size]) { return values[randomBelow(size)]; }

    // Returns a number from 0 to `maximum`, or an extreme one.
    float randomNumber(float maximum)
    {
        constexpr float kInfinity = INFINITY;
        if (wantsExtremeValue())
            return pickAny({0.0f, -0.0f, 1e-30f, 1e-5f, -1e-5f, 1e10f, -1e10f, FLT_MAX, -FLT_MAX, kInfinity, -kInfinity,
                            NAN, -maximum});
        return maximum * float(randomBelow(1001)) / 1000;
    }
    int randomCount(int maximum)
    {
        return wantsExtremeValue() ? pickAny({0, -1, -2, 1, 33, 1000000, INT_MAX, INT_MIN})
                                   : int(randomBelow(uint32_t(maximum) + 1));
    }
    uint32_t randomTicks()
    {
        return wantsExtremeValue() ? pickAny({0u, 1u, 2u, 31u, 1u << 31, UINT32_MAX - 1, UINT32_MAX})
                                   : randomBelow(400) * 120;
    }
    // Returns a number below `choices`, such as a mode, or an extreme number.
    uint32_t randomChoice(uint32_t choices) { return wantsExtremeValue() ? uint32_t(random()) : randomBelow(choices); }

    // --- These functions return the number of a random item. Instrument n of an event has the event's number + 100 +
    // n, and marker n has the event's number + 200 + n. So an item can also refer to items that are added to the bank
    // later.
    uint32_t pickEvent() { return 1000 * (1 + randomBelow(kEventCount)); }
    uint32_t pickInstrumentOf(uint32_t eventNumber) { return eventNumber + 100 + randomBelow(kInstrumentCount); }
    // Sometimes returns the number of a marker that does not exist.
    uint32_t pickMarkerOf(uint32_t eventNumber)
    {
        return eventNumber + 200 + randomBelow(wantsExtremeValue() ? kMarkerCount + 1 : kMarkerCount);
    }

    std::string randomCondition()
    {
        return randomBelow(3) ? bytes(0u)
                              : EventBank::within(pickAny(kParameterNumbers), randomNumber(1), randomNumber(1) + 0.5f);
    }
    // Returns random settings for properties of the model `owner`. `indices` are the numbers of the properties. On
    // average, three of four properties get no settings.
    std::vector<PropertyItem> randomPropertiesOf(uint32_t owner, std::initializer_list<uint32_t> indices)
    {
        std::vector<PropertyItem> all;
        for (const uint32_t index : indices)
        {
            if (randomBelow(4))
                continue;
            PropertyItem item = {.index = index, .method = randomBelow(6), .type = index == 0};
            if (randomBelow(3) == 0)
                item.mapping =
                    bank.mapping({{randomNumber(1), randomNumber(100)}, {randomNumber(100), randomNumber(100)}});
            if (randomBelow(2))
                curves.push_back(item.curves.emplace_back(bank.curve(owner, index, randomCurvePoints(false))));
            else if (randomBelow(2))
                timelineCurves.push_back(
                    item.curves.emplace_back(bank.curve(owner, index, randomCurvePoints(true), true)));
            if (randomBelow(2))
                item.modulators.push_back(addModulator(owner, index));
            all.push_back(item);
        }
        return all;
    }
    std::vector<CurvePointItem> randomCurvePoints(bool isTimeline)
    {
        std::vector<CurvePointItem> all(randomBelow(4));
        for (CurvePointItem &point : all)
            point = {isTimeline ? float(randomBelow(48000)) : randomNumber(1), randomNumber(10), randomNumber(2) - 1,
                     randomChoice(4)};
        return all;
    }
    uint32_t addModulator(uint32_t target, uint32_t property)
    {
        switch (randomBelow(5))
        {
        case 0:
            return bank.envelope(target, property, randomNumber(10), randomNumber(10), randomNumber(10),
                                 randomNumber(100), randomNumber(100), randomNumber(100), randomNumber(100),
                                 randomNumber(10));
        case 1:
            return bank.random(target, property, randomNumber(10));
        case 2:
            return bank.follower(target, property, randomNumber(10), -randomNumber(80), randomNumber(10),
                                 randomNumber(100), randomNumber(100));
        case 3:
            return bank.oscillator(target, property, randomChoice(7), randomNumber(20), randomNumber(10),
                                   randomNumber(360), randomNumber(100), randomBelow(2));
        default:
            return bank.seek(target, randomNumber(10), randomNumber(10)); // limits how fast a parameter changes
        }
    }

    InstrumentItem randomInstrumentItem(uint32_t instrumentNumber, bool isEntry)
    {
        InstrumentItem item = {.volume = -randomNumber(20),
                               .pitch = randomNumber(24) - 12,
                               .loopCount = randomBelow(2) ? randomCount(2) : -1};
        item.flags = randomChoice(2);
        item.probability = randomBelow(3) ? 100 : randomNumber(100);
        item.startOffset = randomBelow(3) ? 0 : randomTicks();
        item.isEntry = isEntry;
        item.conditions = randomCondition();
        item.weight = randomNumber(3);
        item.distance = randomBelow(4) ? 0 : randomNumber(1);
        if (randomBelow(3) == 0)
        {
            item.minimumDelay = randomNumber(100);
            item.maximumDelay = randomNumber(100);
            item.quantizationUnit = randomBelow(3);
            item.quantizationCount = randomCount(4);
            item.startOffsetMs = randomNumber(100);
            item.startOffsetPercent = randomNumber(100);
            item.maxPolyphony = randomCount(3);
            item.stealingMode = randomChoice(3);
            item.pitchParameter = pickAny(kParameterNumbers);
            item.pitchReference = randomNumber(1);
            item.pitchAtMinimum = randomNumber(2);
        }
        item.properties = randomPropertiesOf(instrumentNumber, {0, 1, 8, 9, 11});
        item.number = instrumentNumber;
        return item;
    }
    void addInstrument(const EventItem &event, uint32_t instrumentNumber, bool isEntry)
    {
        const InstrumentItem item = randomInstrumentItem(instrumentNumber, isEntry);
        std::vector<uint32_t> entries(randomBelow(4));
        for (uint32_t &entry : entries) // the second half of an event's instruments are entries of playlists
            entry = event.number + 100 + kInstrumentCount / 2 + randomBelow(kInstrumentCount / 2);
        switch (randomBelow(10))
        {
        case 0:
            bank.multi(entries, event, randomBelow(5), item);
            break;
        case 1:
            bank.scatterer(entries,
                           {.minimumInterval = randomNumber(0.1f),
                            .maximumInterval = randomNumber(0.2f),
                            .count = randomCount(33),
                            .maxPolyphony = randomCount(8),
                            .stealingMode = randomChoice(3),
                            .rate = randomNumber(200),
                            .gridUnit = randomBelow(3),
                            .gridCount = randomCount(4),
                            .playMode = randomBelow(5)},
                           event, item);
            break;
        case 2:
            bank.nested(pickEvent(), event, item, randomNumber(100));
            break;
        case 3:
            bank.silence(randomNumber(100), event, item);
            break;
        case 4:
            bank.command(randomChoice(5), randomBelow(2) ? pickEvent() : pickAny(kParameterNumbers), randomNumber(1),
                         event, item);
            break;
        case 5:
            bank.effectInstrument(oscillator, event, item);
            break;
        default:
            bank.instrument(waveforms[randomBelow(3)], event, item);
        }
    }

    std::vector<TriggerItem> randomClips(uint32_t eventNumber)
    {
        std::vector<TriggerItem> all(randomBelow(4));
        for (TriggerItem &clip : all)
            clip = {eventNumber + 100 + randomBelow(kInstrumentCount / 2), randomTicks(), randomTicks()};
        return all;
    }
    TransitionTimelineItem randomTransitionTimeline(const EventItem &event)
    {
        if (randomBelow(2))
            return {};
        TransitionTimelineItem item = {.length = randomTicks(), .leadIn = randomTicks(), .leadOut = randomTicks()};
        item.triggered = randomClips(event.number);
        item.timeLocked = randomClips(event.number);
        if (randomBelow(2))
            item.fadeOut = {{event.masterTrack(), bank.shape(randomCurvePoints(true), true)}};
        if (randomBelow(2))
            item.fadeIn = {{event.masterTrack(), bank.shape(randomCurvePoints(true), true)}};
        return item;
    }
    void addEvent(uint32_t eventNumber)
    {
        EventItem event{.number = eventNumber};
        for (uint32_t i = 0; i < kInstrumentCount; ++i)
            addInstrument(event, eventNumber + 100 + i, i >= kInstrumentCount / 2);
        event.triggered = randomClips(eventNumber);
        event.timeLocked = randomClips(eventNumber);
        for (uint32_t i = randomBelow(3); i; --i)
            event.sustainPoints.push_back({randomTicks(), randomCondition()});
        for (uint32_t i = 0; i < kMarkerCount; ++i)
            event.markers.push_back({eventNumber + 200 + i, randomTicks(), "marker", randomTicks()});
        for (uint32_t i = randomBelow(6); i; --i)
            event.transitions.push_back({.number = bank.next(),
                                         .destination = pickMarkerOf(eventNumber),
                                         .start = randomTicks(),
                                         .end = randomTicks(),
                                         .conditions = randomCondition(),
                                         .flags = randomChoice(32),
                                         .quantizationUnit = randomBelow(3),
                                         .quantizationCount = randomCount(4),
                                         .probability = randomBelow(2) ? 100 : randomNumber(100),
                                         .timeline = randomTransitionTimeline(event)});
        for (uint32_t i = randomBelow(4); i; --i)
            event.tempos.push_back(
                {randomTicks(), randomNumber(300), randomChoice(8), wantsExtremeValue() ? randomBelow(20) : 4});
        event.trackProperties = randomPropertiesOf(event.masterTrack(), {0, 1});
        event.trackVolume = randomNumber(10);
        // 0x10 (EventModel::StopsByConditions): a stop only ends instruments with a condition on whether the event
        // stops.
        event.flags = randomBelow(4) ? 1 : 0x11;
        event.schedulingMode = randomBelow(5);
        event.maxInstances = 1 + int(randomBelow(8));
        event.stealingMode = randomBelow(4);
        event.parameters = {
            bank.use(kParameterNumbers[0], curves, {pickInstrumentOf(eventNumber), pickInstrumentOf(eventNumber)}),
            bank.use(kParameterNumbers[1], {}, {pickInstrumentOf(eventNumber)})};
        event.curves = timelineCurves;
        curves.clear();
        timelineCurves.clear();
        bank.add(event);
    }

    void write()
    {
        oscillator = bank.effect(2, {});
        waveforms[0] = bank.waveform(constant(0.1f, 4800));
        waveforms[1] = bank.waveform(constant(0.1f, 1));
        waveforms[2] = bank.waveform(mono(sine(440, 48000, 100, 0.1f)), 0, 8000);
        for (const uint32_t parameter : kParameterNumbers)
            bank.parameter({.name = parameter == kParameterNumbers[0] ? "First" : "Second",
                            .minimum = randomNumber(1),
                            .maximum = randomNumber(2),
                            .value = randomNumber(1),
                            .flags = randomBelow(4) ? 0 : 8u, // 8: only whole numbers
                            .velocity = randomBelow(2) ? 0 : randomNumber(10),
                            .number = parameter});
        for (uint32_t i = 1; i <= kEventCount; ++i)
            addEvent(1000 * i);
    }

    EventBank bank;
    std::mt19937 random;
    const uint32_t valuesPerExtremeOne = 2 + randomBelow(8); // on average, one of this number of values is extreme
    uint32_t oscillator = 0, waveforms[3] = {};
    std::vector<uint32_t> curves, timelineCurves; // of the event that is being written
};

// How much processor time one update may take. With the address sanitizer, it takes three to four times as long.
#ifdef __SANITIZE_ADDRESS__
constexpr double kMaxUpdateSeconds = 2;
#else
constexpr double kMaxUpdateSeconds = 0.5;
#endif

double threadCpuSeconds()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

class HostileBanks : public testing::TestWithParam<uint32_t>
{
};
} // namespace

TEST_P(HostileBanks, UpdatesReturnSoonAndTheOutputIsFinite)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    const uint32_t seed =
        GetParam() + 1000 * uint32_t(GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed() : 0);
    SCOPED_TRACE(seed);
    BankWriter writer(seed);
    writer.write();
    EventRuntime runtime;
    if (!runtime.load(writer.bank))
        return;
    ZIRK::Quorin::EventInstance *instances[6] = {};
    double longestUpdate = 0; // in seconds of processor time
    for (int gameFrame = 0; gameFrame < 300; ++gameFrame)
    {
        ZIRK::Quorin::EventInstance *&instance = instances[writer.randomBelow(std::size(instances))];
        switch (gameFrame < 6 ? 0 : writer.randomBelow(40))
        {
        case 0:
            instance->release();
            instance = runtime.create(writer.pickEvent());
            instance->setCallback([](auto, auto, void *) { return ZIRK_OK; });
            instance->start();
            break;
        case 1:
            instance->setTimelinePosition(writer.randomCount(1000));
            break;
        case 2:
            instance->setParameterByName("First", writer.randomNumber(1));
            break;
        case 3:
            instance->setParameterByName("Second", writer.randomNumber(1));
            break;
        case 4:
            instance->keyOff();
            break;
        case 5:
            instance->setPaused(writer.randomBelow(2));
            break;
        case 6:
            instance->setPitch(writer.randomNumber(4));
            break;
        case 7:
            instance->stop(ZIRK_QUORIN_STOP_MODE(writer.randomBelow(2)));
            break;
        }
        const double startSeconds = threadCpuSeconds();
        runtime->update(); // returns an error if something can't play, but plays the rest
        longestUpdate = std::max(longestUpdate, threadCpuSeconds() - startSeconds);
    }
    for (const float sample : runtime.rendered())
        ASSERT_TRUE(std::isfinite(sample));
    EXPECT_LT(longestUpdate, kMaxUpdateSeconds);
}
INSTANTIATE_TEST_SUITE_P(Seeds, HostileBanks, testing::Range(0u, 50u));
// With this seed, an event contained itself, and was scheduled again while its transition was being scheduled.
INSTANTIATE_TEST_SUITE_P(SeedThatCrashed, HostileBanks, testing::Values(210u));
// With this seed, thousands of jumps on a tiny grid held one update up for 2 seconds.
INSTANTIATE_TEST_SUITE_P(SeedWithATinyGrid, HostileBanks, testing::Values(1271u));
