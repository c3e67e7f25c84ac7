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
    mIn = now;
    mActive = true;
    return ZIRK_OK;
}

ZIRK_RESULT TimeStamp::setPaused(bool paused, uint32_t now)
{
    if (!mActive)
        return ZIRK_OK;
    if (paused)
    {
        if (mPauseDepth++ == 0)
            mPauseStart = now;
    }
    else if (mPauseDepth > 0 && --mPauseDepth == 0)
        mPausedTotal += now - mPauseStart;
    return ZIRK_OK;
}

// The interval between measurements and the share of it that was busy are both moving averages, whose past weighs
// `percent`.
ZIRK_RESULT TimeStamp::stampOut(int percent, uint32_t now)
{
    const float past = float(percent) * 0.01f;
    const uint32_t interval = now - mPreviousOut;
    mInterval = mInterval * past + float(interval);
    mUsageSum *= past;
    const float span = mInterval * (1 - past);
    if (mActive && span > 0)
        mUsageSum += float(now - mIn - mPausedTotal) * 100 / span;
    mPreviousOut = now;
    mPausedTotal = 0;
    mPauseDepth = 0;
    mActive = false;
    mUsage.store((1 - past) * mUsageSum, std::memory_order_relaxed);
    return ZIRK_OK;
}

ZIRK_RESULT TimeStamp::getCPUUsage(float *usage) const
{
    ZIRK_REQUIRE(usage, ZIRK_ERR_BAD_ARGUMENT);
    *usage = mUsage.load(std::memory_order_relaxed);
    return ZIRK_OK;
}
