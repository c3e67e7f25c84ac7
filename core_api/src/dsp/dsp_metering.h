// How loud a unit's input and output are. The mixer adds up each block; the update pass turns the sums into levels that
// the host reads. CRIT_METERING guards all of it.
#pragma once
#include "container/intrusivelist.h"
#include "zirk_dsp.h"

// Sum and peak of the squared samples of one channel. The update pass takes the roots, which would cost the mixer time.
struct SquaredLevel
{
    float sum;
    float peak;
};

// What the mixer changes in each block lies together at the front.
struct DSPMeter
{
    bool mEnabled = false;
    int16_t mChannels = 0;
    uint32_t mTick = 0;   // the last block that was metered
    int64_t mSamples = 0; // frames since the last update
    SquaredLevel mLevels[ZIRK_MAX_CHANNEL_WIDTH] = {};
    ZIRK_DSP_METERING_INFO mInfo = {}; // what the host reads, as of the last update
};

// What one block adds to a meter.
struct BlockLevels
{
    int channels; // number of valid entries in `levels`
    SquaredLevel levels[ZIRK_MAX_CHANNEL_WIDTH];

    void measure(const float *samples, int numChannels, uint32_t frames);
};

// The meters of one unit. They are in the system's list while at least one of the two is on.
struct DSPMeteringContext : ListNode<DSPMeteringContext>
{
    DSPMeter mInput;
    DSPMeter mOutput;
};
