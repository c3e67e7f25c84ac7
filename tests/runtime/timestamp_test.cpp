// The meter of the engine's processor time.
#include "runtime/timestamp.h"

#include <gtest/gtest.h>

// Most tests tell the meter the time. Only ReadsTheClockByItself uses the real clock.
struct CpuMeter : testing::Test
{
    // Calls `work` often, lets 400 microseconds pass after each call, and returns the usage in percent.
    template <class Work> float usageAfterRounds(Work work)
    {
        for (int i = 0; i < 100; ++i)
        {
            meter.stampIn(now);
            work();
            meter.stampOut(50, now);
            now += 400;
        }
        return usage();
    }
    float usage() const
    {
        float percent = -1;
        EXPECT_EQ(meter.getCPUUsage(&percent), ZIRK_OK);
        return percent;
    }

    TimeStamp meter;
    uint32_t now = UINT32_MAX - 1200; // in microseconds; wraps around to 0 during the tests
};

TEST_F(CpuMeter, SettlesAtTheShareOfTimeThatIsBusy)
{
    EXPECT_EQ(usage(), 0);
    EXPECT_EQ(meter.getCPUUsage(nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_NEAR(usageAfterRounds([&] { now += 100; }), 20, 0.01f);
}

TEST_F(CpuMeter, IgnoresPausesEvenNestedOnes)
{
    const auto work = [&]
    {
        now += 100;
        meter.setPaused(true, now);
        meter.setPaused(true, now += 50);
        meter.setPaused(false, now += 50);
        meter.setPaused(false, now += 400);
        meter.setPaused(false, now); // this call has no matching call with true, so it has no effect
    };
    EXPECT_NEAR(usageAfterRounds(work), 10, 0.01f);
}

TEST_F(CpuMeter, ReadsTheClockByItself)
{
    meter.stampIn();
    meter.stampOut(0);
    meter.stampIn();
    for (const uint32_t start = TimeStamp::clock(); TimeStamp::clock() - start < 1000;)
        ;
    meter.stampOut(0);
    EXPECT_GT(usage(), 0);
    EXPECT_LE(usage(), 100);
}
