#include "runtime/timestamp.h"
#include "runtime/debug.h"
#include "runtime/os.h"

uint32_t TimeStamp::clock()
{
    uint32_t us;
    ZIRK_OS_Time_GetUs(&us);
    return us;
}

ZIRK_RESULT TimeStamp::stampIn(uint32_t now)
{
    mTaskStart = now;
    mIsTaskRunning = true;
    return ZIRK_OK;
}

ZIRK_RESULT TimeStamp::setPaused(bool paused, uint32_t now)
{
    if (!mIsTaskRunning)
        return ZIRK_OK;
    if (paused)
    {
        if (mPauseDepth++ == 0)
            mPauseStart = now;
    }
    else if (mPauseDepth > 0 && --mPauseDepth == 0)
        mPausedTime += now - mPauseStart;
    return ZIRK_OK;
}

// mUsageSum and mIntervalSum are decaying sums of the usage in each interval and of the intervals, which are the times
// between two calls. Each call multiplies the old sums by `percent`. The first interval begins at time 0, so the usage
// is too low at first.
ZIRK_RESULT TimeStamp::stampOut(int percent, uint32_t now)
{
    const float weight = float(percent) * 0.01f;
    mIntervalSum = mIntervalSum * weight + (now >= mPreviousEnd ? float(now - mPreviousEnd) : 0);
    mUsageSum *= weight;
    if (now > mTaskStart && mIntervalSum > 0)
        mUsageSum += float(now - mPausedTime - mTaskStart) * 100 / (mIntervalSum * (1 - weight));
    mUsage.store((1 - weight) * mUsageSum, std::memory_order_relaxed);
    mPreviousEnd = now;
    mPausedTime = 0;
    mPauseDepth = 0;
    mIsTaskRunning = false;
    return ZIRK_OK;
}

ZIRK_RESULT TimeStamp::getCPUUsage(float *usage) const
{
    ZIRK_REQUIRE(usage, ZIRK_ERR_BAD_ARGUMENT);
    *usage = mUsage.load(std::memory_order_relaxed);
    return ZIRK_OK;
}
