#include "runtime/timestamp.h"
#include "runtime/debug.h"
#include "runtime/os.h"

static uint32_t nowUs()
{
    uint32_t us;
    ZIRK_OS_Time_GetUs(&us);
    return us;
}

ZIRK_RESULT TimeStamp::stampIn()
{
    mIn = nowUs();
    mActive = true;
    return ZIRK_OK;
}

ZIRK_RESULT TimeStamp::setPaused(bool paused)
{
    if (!mActive)
        return ZIRK_OK;
    if (paused)
    {
        if (mPauseDepth++ == 0)
            mPauseStart = nowUs();
    }
    else if (mPauseDepth > 0 && --mPauseDepth == 0)
        mPausedTotal += nowUs() - mPauseStart;
    return ZIRK_OK;
}

// The interval between measurements and the share of it that was busy are both moving averages, whose past weighs
// `percent`. Times wrap, so only differences of them count.
ZIRK_RESULT TimeStamp::stampOut(int percent)
{
    const float past = float(percent) * 0.01f;
    const uint32_t now = nowUs();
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
