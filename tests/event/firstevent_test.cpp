// Plays one simple event, from its bank to the output.
#include "support/event_runtime.h"

#include <gtest/gtest.h>

namespace
{
// The frames of a signal from the first to the last one that is not 0; `end` is the frame after the last. `first` and
// `end` are -1 if all frames are 0.
struct AudibleRange
{
    int first = -1, end = -1;
    bool operator==(const AudibleRange &) const = default;
};
AudibleRange findAudibleRange(const Samples &samples)
{
    AudibleRange range;
    for (int i = 0; i < int(samples.size()); ++i)
        if (samples[i] != 0)
            range = {range.first < 0 ? i : range.first, i + 1};
    return range;
}
std::ostream &operator<<(std::ostream &out, const AudibleRange &range)
{
    return out << range.first << " to " << range.end;
}

// Makes a bank with one event. Half a second after the event has started, it plays a tone of 4800 frames.
EventBank bankWithTone(uint32_t number = 100)
{
    EventBank bank;
    EventItem event{number};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event), 24000, 4800}};
    bank.add(event);
    return bank;
}
} // namespace

TEST(FirstEvent, PlaysOnTheExactSampleAndIsReleasedAtItsEnd)
{
    EventRuntime runtime;
    runtime.load(bankWithTone());
    for (int repeat = 0; repeat < 2; ++repeat)
    {
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        EXPECT_EQ(instance->release(), ZIRK_OK);
        const Signal out = runtime.renderBlocks(80);
        EXPECT_EQ(findAudibleRange(out.left()), (AudibleRange{24000, 28800}));
        EXPECT_EQ(out.left(), out.right());
        EXPECT_FALSE(instance->isValid());
    }
}

TEST(FirstEvent, CanBeStoppedByTheHost)
{
    EventRuntime runtime;
    runtime.load(bankWithTone());
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STARTING);
    runtime.renderBlocks(50); // the tone begins in block 46
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_PLAYING);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(peak(runtime.renderBlocks(10).left()), 0);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
    EXPECT_EQ(instance->release(), ZIRK_OK);
    runtime.renderBlocks(1);
    EXPECT_FALSE(instance->isValid());
}

TEST(FirstEvent, DoesNotLeakMemory)
{
    EventRuntime runtime;
    int steadyMemory = 0;
    for (int repeat = 0; repeat < 100; ++repeat)
    {
        ZIRK::Quorin::Bank *bank = runtime.load(bankWithTone());
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(3);
        EXPECT_EQ(bank->unload(), ZIRK_OK); // while the event plays
        runtime.renderBlocks(2);
        EXPECT_FALSE(instance->isValid());
        EXPECT_FALSE(bank->isValid());
        if (repeat == 50) // the memory pools have reached their final size by then
            steadyMemory = memoryInUse();
    }
    EXPECT_EQ(memoryInUse(), steadyMemory);
}

TEST(FirstEvent, StartsAndUnloadsWithTheRuntimesOwnThreads)
{
    EventRuntime runtime(ZIRK_QUORIN_INIT_NORMAL, {.isRealTime = true});
    ZIRK::Quorin::Bank *bank = runtime.load(bankWithTone());
    ASSERT_TRUE(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    EXPECT_FALSE(instance->isValid());
}
