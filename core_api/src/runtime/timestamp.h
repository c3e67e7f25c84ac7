// How much of the time a repeating piece of work takes, as a smoothed percentage.
#pragma once
#include "zirk_common.h"

#include <atomic>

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
    uint32_t mIn = 0; // all times in microseconds
    uint32_t mPreviousOut = 0;
    uint32_t mPauseStart = 0;
    uint32_t mPausedTotal = 0;
    uint32_t mPauseDepth = 0;
    float mUsageSum = 0;
    float mInterval = 0;
    std::atomic<float> mUsage = 0; // other threads read it
    bool mActive = false;
};
