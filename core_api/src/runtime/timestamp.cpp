#include "runtime/timestamp.h"
#include "runtime/debug.h"
#include "runtime/os.h"

#include <utility>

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

// mBusySum and mTotalSum are decaying sums of the task's running time and of the total time. Each call multiplies the
// old sums by `percent` and adds the time since the previous call. The first call only sets mPreviousEnd.
ZIRK_RESULT TimeStamp::stampOut(int percent, uint32_t now)
{
    if (std::exchange(mHasPreviousEnd, true))
    {
        const float weight = float(percent) * 0.01f;
        mBusySum = mBusySum * weight + (mIsTaskRunning ? float(now - mTaskStart - mPausedTime) : 0);
        mTotalSum = mTotalSum * weight + float(now - mPreviousEnd);
        mUsage.store(mTotalSum > 0 ? mBusySum * 100 / mTotalSum : 0, std::memory_order_relaxed);
    }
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
