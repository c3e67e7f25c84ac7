// Measures the CPU usage of a repeated task, such as mixing a block: the share of time that the task runs, as a
// smoothed percentage.
#pragma once
#include "zirk_common.h"

#include <atomic>

constexpr int kMeterSmoothing = 95; // the `percent` for TimeStamp::stampOut() when the host reads the CPU usage

class TimeStamp
{
public:
    // The current time in microseconds; may wrap, like all times in this class.
    static uint32_t clock();

    // stampIn() must be called when the task begins, and stampOut() when the task ends.
    ZIRK_RESULT stampIn(uint32_t now = clock());
    // `percent` is the weight of earlier measurements: higher values smooth more.
    ZIRK_RESULT stampOut(int percent, uint32_t now = clock());
    // The time between a call with true and the matching call with false doesn't count as busy. Calls may be nested.
    ZIRK_RESULT setPaused(bool paused, uint32_t now = clock());
    ZIRK_RESULT getCPUUsage(float *usage) const;

private:
    // All times are in microseconds.
    uint32_t mTaskStart = 0;
    uint32_t mPreviousEnd = 0; // time of the previous stampOut()
    uint32_t mPauseStart = 0;
    uint32_t mPausedTime = 0;      // sum of all pauses since mTaskStart
    uint32_t mPauseDepth = 0;      // number of nested pauses
    float mUsageSum = 0;           // usage of all intervals in percent; earlier intervals count less
    float mIntervalSum = 0;        // length of all intervals, weighted in the same way
    std::atomic<float> mUsage = 0; // percent; read by other threads
    bool mIsTaskRunning = false;
};
