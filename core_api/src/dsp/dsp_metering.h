// How loud a unit's input and output are. The mixer adds up each block; the update pass turns the sums into levels that
// the host reads. CRIT_METERING guards all of it.
#pragma once
#include "container/intrusivelist.h"
#include "zirk_dsp.h"

struct DSPMeter
{
    float mSumSquares[ZIRK_MAX_CHANNEL_WIDTH] = {};
    float mPeak[ZIRK_MAX_CHANNEL_WIDTH] = {};
    ZIRK_DSP_METERING_INFO mInfo = {}; // of the last update
    uint32_t mTick = 0;                // the last block that was metered
    int64_t mSamples = 0;              // frames since the last update
    int16_t mChannels = 0;
    bool mEnabled = false;
};

// What one block adds to a meter.
struct BlockLevels
{
    int channels; // so many of these are set
    float sumSquares[ZIRK_MAX_CHANNEL_WIDTH];
    float peak[ZIRK_MAX_CHANNEL_WIDTH];

    void measure(const float *samples, int numChannels, uint32_t frames);
};

// In the system's list while at least one of the two is on.
struct DSPMeteringContext : ListNode<DSPMeteringContext>
{
    DSPMeter mInput;
    DSPMeter mOutput;
};
