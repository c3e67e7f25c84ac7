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
constexpr int kEvents = 4;
constexpr int kInstruments = 8; // of each event
constexpr int kMarkers = 4;
constexpr uint32_t kParameters[] = {50, 51};

// Writes such a bank, with random content.
struct BankWriter
{
    explicit BankWriter(uint32_t seed) : random(seed) { extremeInterval = 2 + below(8); }

    uint32_t below(uint32_t limit) { return random() % limit; }
    bool wantsExtreme() { return below(extremeInterval) == 0; }
    template <class T, size_t size> T oneOf(const T (&values)[size]) { return values[below(size)]; }

    float number(float most)
    {
        constexpr float kInfinity = INFINITY;
        if (wantsExtreme())
            return oneOf({0.0f, -0.0f, 1e-30f, 1e-5f, -1e-5f, 1e10f, -1e10f, FLT_MAX, -FLT_MAX, kInfinity, -kInfinity,
                          NAN, -most});
        return most * float(below(1001)) / 1000;
    }
    int count(int most)
    {
        return wantsExtreme() ? oneOf({0, -1, -2, 1, 33, 1000000, INT_MAX, INT_MIN}) : int(below(uint32_t(most) + 1));
    }
    uint32_t ticks()
    {
        return wantsExtreme() ? oneOf({0u, 1u, 2u, 31u, 1u << 31, UINT32_MAX - 1, UINT32_MAX}) : below(400) * 120;
    }
    uint32_t choice(uint32_t choices) { return wantsExtreme() ? uint32_t(random()) : below(choices); }

    // --- Numbers of items. An item may not have been written yet, so that items can refer to each other.
    uint32_t event() { return 1000 * (1 + below(kEvents)); }
    uint32_t instrumentOf(uint32_t event) { return event + 100 + below(kInstruments); }
    uint32_t markerOf(uint32_t event) { return event + 200 + below(wantsExtreme() ? kMarkers + 1 : kMarkers); }

    std::string condition()
    {
        return below(3) ? bytes(0u) : EventBank::within(oneOf(kParameters), number(1), number(1) + 0.5f);
    }
    std::vector<PropertyItem> propertiesOf(uint32_t owner, std::initializer_list<uint32_t> indices)
    {
        std::vector<PropertyItem> all;
        for (const uint32_t index : indices)
        {
            if (below(4))
                continue;
            PropertyItem item = {.index = index, .method = below(6), .type = index == 0};
            if (below(3) == 0)
                item.mapping = bank.mapping({{number(1), number(100)}, {number(100), number(100)}});
            if (below(2))
                curves.push_back(item.curves.emplace_back(bank.curve(owner, index, points(false))));
            else if (below(2))
                timelineCurves.push_back(item.curves.emplace_back(bank.curve(owner, index, points(true), true)));
            if (below(2))
                item.modulators.push_back(modulator(owner, index));
            all.push_back(item);
        }
        return all;
    }
    std::vector<CurvePointItem> points(bool isTimeline)
    {
        std::vector<CurvePointItem> all(below(4));
        for (CurvePointItem &point : all)
            point = {isTimeline ? float(below(48000)) : number(1), number(10), number(2) - 1, choice(4)};
        return all;
    }
    uint32_t modulator(uint32_t target, uint32_t property)
    {
        switch (below(5))
        {
        case 0:
            return bank.envelope(target, property, number(10), number(10), number(10), number(100), number(100),
                                 number(100), number(100), number(10));
        case 1:
            return bank.random(target, property, number(10));
        case 2:
            return bank.follower(target, property, number(10), -number(80), number(10), number(100), number(100));
        case 3:
            return bank.oscillator(target, property, choice(7), number(20), number(10), number(360), number(100),
                                   below(2));
        default:
            return bank.seek(target, number(10), number(10));
        }
    }

    InstrumentItem instrumentItem(uint32_t number_, bool isEntry)
    {
        InstrumentItem item = {.volume = -number(20), .pitch = number(24) - 12, .loopCount = below(2) ? count(2) : -1};
        item.flags = choice(2);
        item.probability = below(3) ? 100 : number(100);
        item.startOffset = below(3) ? 0 : ticks();
        item.isEntry = isEntry;
        item.conditions = condition();
        item.weight = number(3);
        item.distance = below(4) ? 0 : number(1);
        if (below(3) == 0)
        {
            item.minimumDelay = number(100);
            item.maximumDelay = number(100);
            item.quantizationUnit = below(3);
            item.quantizationCount = count(4);
            item.startOffsetMs = number(100);
            item.startOffsetPercent = number(100);
            item.maxPolyphony = count(3);
            item.stealingMode = choice(3);
            item.pitchParameter = oneOf(kParameters);
            item.pitchReference = number(1);
            item.pitchAtMinimum = number(2);
        }
        item.properties = propertiesOf(number_, {0, 1, 8, 9, 11});
        item.number = number_;
        return item;
    }
    void addInstrument(const EventItem &event, uint32_t number_, bool isEntry)
    {
        const InstrumentItem item = instrumentItem(number_, isEntry);
        std::vector<uint32_t> entries(below(4));
        for (uint32_t &entry : entries) // the second half of an event's instruments are entries
            entry = event.number + 100 + kInstruments / 2 + below(kInstruments / 2);
        switch (below(10))
        {
        case 0:
            bank.multi(entries, event, below(5), item);
            break;
        case 1:
            bank.scatterer(entries,
                           {.minimumInterval = number(0.1f),
                            .maximumInterval = number(0.2f),
                            .count = count(33),
                            .maxPolyphony = count(8),
                            .stealingMode = choice(3),
                            .rate = number(200),
                            .gridUnit = below(3),
                            .gridCount = count(4),
                            .playMode = below(5)},
                           event, item);
            break;
        case 2:
            bank.nested(this->event(), event, item, number(100));
            break;
        case 3:
            bank.silence(number(100), event, item);
            break;
        case 4:
            bank.command(choice(5), below(2) ? this->event() : oneOf(kParameters), number(1), event, item);
            break;
        case 5:
            bank.effectInstrument(oscillator, event, item);
            break;
        default:
            bank.instrument(waveforms[below(3)], event, item);
        }
    }

    std::vector<TriggerItem> clips(uint32_t event)
    {
        std::vector<TriggerItem> all(below(4));
        for (TriggerItem &clip : all)
            clip = {event + 100 + below(kInstruments / 2), ticks(), ticks()};
        return all;
    }
    TransitionTimelineItem transitionTimeline(const EventItem &event)
    {
        if (below(2))
            return {};
        TransitionTimelineItem item = {.length = ticks(), .leadIn = ticks(), .leadOut = ticks()};
        item.triggered = clips(event.number);
        item.timeLocked = clips(event.number);
        if (below(2))
            item.fadeOut = {{event.masterTrack(), bank.shape(points(true), true)}};
        if (below(2))
            item.fadeIn = {{event.masterTrack(), bank.shape(points(true), true)}};
        return item;
    }
    void addEvent(uint32_t number_)
    {
        EventItem event{.number = number_};
        for (uint32_t i = 0; i < kInstruments; ++i)
            addInstrument(event, number_ + 100 + i, i >= kInstruments / 2);
        event.triggered = clips(number_);
        event.timeLocked = clips(number_);
        for (uint32_t i = below(3); i; --i)
            event.sustainPoints.push_back({ticks(), condition()});
        for (uint32_t i = 0; i < kMarkers; ++i)
            event.markers.push_back({number_ + 200 + i, ticks(), "marker", ticks()});
        for (uint32_t i = below(6); i; --i)
            event.transitions.push_back({.number = bank.next(),
                                         .destination = markerOf(number_),
                                         .start = ticks(),
                                         .end = ticks(),
                                         .conditions = condition(),
                                         .flags = choice(32),
                                         .quantizationUnit = below(3),
                                         .quantizationCount = count(4),
                                         .probability = below(2) ? 100 : number(100),
                                         .timeline = transitionTimeline(event)});
        for (uint32_t i = below(4); i; --i)
            event.tempos.push_back({ticks(), number(300), choice(8), wantsExtreme() ? below(20) : 4});
        event.trackProperties = propertiesOf(event.masterTrack(), {0, 1});
        event.trackVolume = number(10);
        event.flags = below(4) ? 1 : 0x11;
        event.schedulingMode = below(5);
        event.maxInstances = 1 + int(below(8));
        event.stealingMode = below(4);
        event.parameters = {bank.use(kParameters[0], curves, {instrumentOf(number_), instrumentOf(number_)}),
                            bank.use(kParameters[1], {}, {instrumentOf(number_)})};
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
        for (const uint32_t parameter : kParameters)
            bank.parameter({.name = parameter == kParameters[0] ? "First" : "Second",
                            .minimum = number(1),
                            .maximum = number(2),
                            .value = number(1),
                            .flags = below(4) ? 0 : 8u,
                            .velocity = below(2) ? 0 : number(10),
                            .number = parameter});
        for (uint32_t i = 1; i <= kEvents; ++i)
            addEvent(1000 * i);
    }

    EventBank bank;
    std::mt19937 random;
    uint32_t extremeInterval = 4;
    uint32_t oscillator = 0, waveforms[3] = {};
    std::vector<uint32_t> curves, timelineCurves; // of the event that is being written
};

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
    double longest = 0;
    for (int frame = 0; frame < 300; ++frame)
    {
        ZIRK::Quorin::EventInstance *&instance = instances[writer.below(std::size(instances))];
        switch (frame < 6 ? 0 : writer.below(40))
        {
        case 0:
            instance->release();
            instance = runtime.create(writer.event());
            instance->setCallback([](auto, auto, void *) { return ZIRK_OK; });
            instance->start();
            break;
        case 1:
            instance->setTimelinePosition(writer.count(1000));
            break;
        case 2:
            instance->setParameterByName("First", writer.number(1));
            break;
        case 3:
            instance->setParameterByName("Second", writer.number(1));
            break;
        case 4:
            instance->keyOff();
            break;
        case 5:
            instance->setPaused(writer.below(2));
            break;
        case 6:
            instance->setPitch(writer.number(4));
            break;
        case 7:
            instance->stop(ZIRK_QUORIN_STOP_MODE(writer.below(2)));
            break;
        }
        const double before = threadCpuSeconds();
        runtime->update(); // fails if something can't play, but the rest continues
        longest = std::max(longest, threadCpuSeconds() - before);
    }
    for (const float sample : runtime.rendered())
        ASSERT_TRUE(std::isfinite(sample));
    EXPECT_LT(longest, 0.5);
}
INSTANTIATE_TEST_SUITE_P(Seeds, HostileBanks, testing::Range(0u, 50u));
