// Keeps an output without a device in step with the clock: it says when the next block is due, and sleeps when none is.
#pragma once
#include "zirk_common.h"

class Pacer
{
public:
    void init(int rate, uint32_t blockLength);
    // From now on.
    void start();
    // One pass of the output's thread; `function` names it in the log. Time that was lost in a stall is not made up.
    bool waitForBlock(const char *function);

private:
    int mRate = 0;
    uint32_t mBlockLength = 0; // frames
    uint32_t mSleepMs = 0;
    uint32_t mLastMs = 0;
    uint32_t mFramesMixed = 0; // totals that wrap
    uint32_t mFramesDue = 0;
};
