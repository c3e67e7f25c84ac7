// Instruments with a probability play as often as the sound designer has set. An instrument that has begun plays to its
// end.
#include "support/event_runtime.h"

#include <gtest/gtest.h>

#include <bit>

namespace
{
constexpr uint32_t kLoopTicks = 4800, kLoopStartLevel = 8; // length of the loop; level of the sound at the loop's start

// Makes an instrument that plays a constant sound. `level` is in sixteenths. The sounds of a test have the levels 1, 2,
// 4 and so on, so that the bits of their sum tell which of them play.
uint32_t sound(EventBank &bank, EventItem &event, uint32_t level, uint32_t length, float percent = 100,
               int loopCount = 0)
{
    return bank.instrument(bank.waveform(constant(float(level) / 16, length)), event,
                           {.loopCount = loopCount, .probability = percent});
}
// Returns the sum of the levels that are heard. A mono sound has the gain sqrt(1/2) in each stereo speaker.
uint32_t levelSum(float sample)
{
    return uint32_t(std::lround(sample * std::sqrt(2.0f) * 16));
}
} // namespace

TEST(Probability, IsAppliedInEachPassOfALoop)
{
    constexpr float kPercents[] = {10, 50, 75};
    for (const bool isTimeLocked : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100, .transitions = {{901, 900, kLoopTicks, kLoopTicks}}, .markers = {{900, 0, ""}}};
        event.triggered = {{sound(bank, event, kLoopStartLevel, 600), 0, 600}};
        for (uint32_t i = 0; i < 3; ++i)
            (isTimeLocked ? event.timeLocked : event.triggered)
                .push_back({sound(bank, event, 1 << i, 2400, kPercents[i]), 1200, 2400});
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(6000).left();
        const size_t firstAudibleFrame =
            size_t(std::find_if(out.begin(), out.end(), [](float x) { return x != 0; }) - out.begin());
        int passes = 0, timesHeard[3] = {}, timesBothWereHeard = 0; // both: the sounds with 50 and 75 percent
        for (size_t frame = firstAudibleFrame + 2400; frame < out.size(); frame += kLoopTicks, ++passes)
        {
            const uint32_t levels = levelSum(out[frame]);
            for (int i = 0; i < 3; ++i)
                timesHeard[i] += levels >> i & 1;
            timesBothWereHeard += (levels & 6) == 6;
        }
        for (int i = 0; i < 3; ++i) // tolerance: five standard deviations
            EXPECT_NEAR(float(timesHeard[i]) / float(passes), kPercents[i] / 100, 2.5f / std::sqrt(float(passes)));
        // The runtime decides for each sound separately, so both sounds play in 50 percent of 75 percent of the passes.
        EXPECT_NEAR(float(timesBothWereHeard) / float(passes), 0.375f, 2.5f / std::sqrt(float(passes)));
    }
}

// The timeline never leaves a clip that fills its loop. So an endless sound there either plays on, or stays silent.
TEST(Probability, IsAppliedOnceToAnEndlessSoundThatFillsTheLoop)
{
    EventBank bank;
    EventItem event{.number = 100, .transitions = {{901, 900, kLoopTicks, kLoopTicks}}, .markers = {{900, 0, ""}}};
    for (uint32_t i = 0; i < 4; ++i)
        event.triggered.push_back({sound(bank, event, 1 << i, kLoopTicks, 50, /*loopCount*/ -1), 0, kLoopTicks});
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
    for (int i = 0; i < 5; ++i)
    {
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const uint32_t levelsInFirstRound = levelSum(runtime.renderBlocks(6).left().back());
        EXPECT_EQ(levelSum(runtime.renderBlocks(60).left().back()), levelsInFirstRound);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        runtime.renderBlocks(10);
    }
}

// One sound begins where its probability rises from 0 to 100 percent, and another where its probability falls to 0.
TEST(Probability, IsTheOneThatTheTimelineSetsWhereTheClipBegins)
{
    constexpr uint32_t kProbability = 8, kClipStart = 9600;
    EventBank bank;
    EventItem event{.number = 100};
    for (const uint32_t level : {1, 2})
    {
        const uint32_t instrument = bank.next();
        const float before = level == 1 ? 0 : 100, after = 100 - before;
        const uint32_t curve =
            bank.curve(instrument, kProbability, {{kClipStart, before}, {kClipStart, after}}, /*isTimeline*/ true);
        event.curves.push_back(curve);
        bank.instrument(bank.waveform(constant(float(level) / 16, 48000)), event,
                        {.properties = {{.index = kProbability, .curves = {curve}}}, .number = instrument});
        event.triggered.push_back({instrument, kClipStart, 48000});
    }
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_EQ(levelSum(runtime.renderBlocks(30).left().back()), 1u);
}

// An instrument has two clips. It plays in the first one, but not in the second one, where its probability is 0. At the
// sustain point, only the release of the first clip is still heard. So nothing must start after the key-off.
TEST(Probability, SilencesAnInstrumentAlsoAfterASustainPointInItsRelease)
{
    constexpr uint32_t kProbability = 8, kVolume = 0, kConstant = 3;
    EventBank bank;
    EventItem event{.number = 100, .sustainPoints = {28800}};
    const uint32_t tone = bank.next();
    event.curves = {bank.curve(tone, kProbability, {{0, 100, 0, kConstant}, {9600, 0, 0, kConstant}, {14400, 100}},
                               /*isTimeline*/ true)};
    const uint32_t release = bank.envelope(tone, kVolume, 0, 0, 0, 0, 0, 0, /*release*/ 600, -80);
    bank.instrument(
        bank.waveform(constant(0.25f, 4800)), event,
        {.loopCount = -1,
         .properties = {{.index = kProbability, .curves = event.curves}, {.index = kVolume, .modulators = {release}}},
         .number = tone});
    event.timeLocked = {{tone, 0, 9600}, {tone, 9600, 96000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_GT(runtime.renderBlocks(60).left().back(), 0); // the timeline waits at the sustain point
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    runtime.renderBlocks(20);
    EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0);
}

// After the key-off, the same sounds as before must continue to play.
TEST(Probability, IsNotAppliedAgainAfterASustainPoint)
{
    EventBank bank;
    EventItem event{.number = 100, .sustainPoints = {4800}};
    for (uint32_t i = 0; i < 4; ++i)
        event.timeLocked.push_back({sound(bank, event, 1 << i, 48000, 50), 0, 48000});
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
    for (int round = 0; round < 20; ++round)
    {
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const uint32_t levelsBeforeKeyOff = levelSum(runtime.renderBlocks(6).left().back());
        runtime.renderBlocks(10);
        EXPECT_EQ(instance->keyOff(), ZIRK_OK);
        EXPECT_EQ(levelSum(runtime.renderBlocks(6).left().back()), levelsBeforeKeyOff);
    }
}

// The runtime decides only once whether a sound plays, even if the timeline stops at a sustain point meanwhile. Here
// the sounds have a delay, which is not over yet when the timeline stops.
TEST(Probability, IsAppliedOnceToASoundDelayedPastASustainPoint)
{
    EventBank bank;
    EventItem event{.number = 100, .sustainPoints = {4800}};
    for (uint32_t i = 0; i < 4; ++i)
    {
        const uint32_t waveform = bank.waveform(constant(float(1 << i) / 16, 48000));
        const InstrumentItem item{.probability = 50, .minimumDelay = 60, .maximumDelay = 70};
        event.timeLocked.push_back({bank.instrument(waveform, event, item), 2400, 40000});
    }
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
    constexpr int kRounds = 100;
    int timesHeard = 0;
    for (int round = 0; round < kRounds; ++round)
    {
        EXPECT_EQ(instance->start(), ZIRK_OK);
        EXPECT_EQ(levelSum(runtime.renderBlocks(16).left().back()), 0u);
        EXPECT_EQ(instance->keyOff(), ZIRK_OK);
        timesHeard += std::popcount(levelSum(runtime.renderBlocks(12).left().back()));
    }
    EXPECT_NEAR(float(timesHeard) / (4 * kRounds), 0.5f, 0.125f); // tolerance: five standard deviations
}
