// How much of the time a repeating piece of work takes, as a smoothed percentage.
#pragma once
#include "zirk_common.h"

class TimeStamp
{
public:
    ZIRK_RESULT stampIn();
    // `percent` is the weight of the past.
    ZIRK_RESULT stampOut(int percent);
    // Leaves a stretch out of the measurement. Calls nest.
    ZIRK_RESULT setPaused(bool paused);
    ZIRK_RESULT getCPUUsage(float *usage) const;

private:
    uint32_t mIn = 0;
    uint32_t mOut = 0;
    uint32_t mBusy = 0;
    uint32_t mPauseStart = 0;
    uint32_t mPreviousOut = 0;
    uint32_t mPausedTotal = 0;
    uint32_t mPauseDepth = 0;
    float mUsageSum = 0;
    float mInterval = 0;
    float mUsage = 0; // read by other threads
    bool mActive = false;
};
