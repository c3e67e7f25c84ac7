// Measures how much of the time a repeated task takes, such as mixing a block, as a smoothed percentage.
#pragma once
#include "zirk_common.h"

#include <atomic>

constexpr int kMeterSmoothing = 95; // percent, for values that a host sees

class TimeStamp
{
public:
    // All times are in microseconds and may wrap.
    static uint32_t clock();

    ZIRK_RESULT stampIn(uint32_t now = clock());
    // `percent` is the weight of the earlier measurements.
    ZIRK_RESULT stampOut(int percent, uint32_t now = clock());
    // Leaves out the time between a call with true and the matching call with false. Calls nest.
    ZIRK_RESULT setPaused(bool paused, uint32_t now = clock());
    ZIRK_RESULT getCPUUsage(float *usage) const;

private:
    uint32_t mIn = 0;
    uint32_t mPreviousOut = 0;
    uint32_t mPauseStart = 0;
    uint32_t mPausedTotal = 0;
    uint32_t mPauseDepth = 0;
    float mBusy = 0;
    float mPassed = 0;
    std::atomic<float> mUsage = 0; // other threads read it
    bool mActive = false;
    bool mHasPrevious = false;
};
