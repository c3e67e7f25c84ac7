#include "runtime/os.h"
#include "runtime/timestamp.h"

#include <gtest/gtest.h>

static void spin(uint32_t us)
{
    uint32_t start, now;
    ZIRK_OS_Time_GetUs(&start);
    do
        ZIRK_OS_Time_GetUs(&now);
    while (now - start < us);
}

// The meter's figure after equal rounds of work and 400 us of rest. The first interval, since the machine's start, must
// have faded. A busy machine disturbs many runs: one undisturbed run is enough.
static bool settlesAt(float expected, void (*work)(TimeStamp &))
{
    float usage = -1;
    unsigned int begin = 0, now = 0;
    ZIRK_OS_Time_GetMs(&begin);
    while (now < begin + 20000)
    {
        ZIRK_OS_Time_GetMs(&now);
        TimeStamp meter;
        for (int i = 0; i < 50; ++i)
        {
            meter.stampIn();
            work(meter);
            meter.stampOut(50);
            spin(400);
        }
        EXPECT_EQ(meter.getCPUUsage(&usage), ZIRK_OK);
        if (usage > expected - 1 && usage < expected + 1)
            return true;
    }
    ADD_FAILURE() << usage << " % in place of " << expected;
    return false;
}

TEST(CpuMeter, SettlesAtTheShareOfTimeThatIsBusy)
{
    float usage = -1;
    TimeStamp fresh;
    EXPECT_EQ(fresh.getCPUUsage(&usage), ZIRK_OK);
    EXPECT_EQ(usage, 0);
    EXPECT_EQ(fresh.getCPUUsage(nullptr), ZIRK_ERR_BAD_ARGUMENT);

    EXPECT_TRUE(settlesAt(20, [](TimeStamp &) { spin(100); }));
}

TEST(CpuMeter, LeavesPausesOutAlsoNestedOnes)
{
    EXPECT_TRUE(settlesAt(10,
                          [](TimeStamp &meter)
                          {
                              spin(100);
                              meter.setPaused(true);
                              meter.setPaused(true);
                              spin(100);
                              meter.setPaused(false);
                              spin(400);
                              meter.setPaused(false);
                              meter.setPaused(false); // one too many does no harm
                          }));
}
