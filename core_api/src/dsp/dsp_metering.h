// Measures how loud a unit's input and output are. The mixer adds the values of each block. System::update converts the
// sums to the levels that the host reads. CRIT_METERING guards all members.
#pragma once
#include "container/intrusivelist.h"
#include "zirk_dsp.h"

class DSPI;

// Sum and peak of the squared samples of one channel. System::update calculates the square roots, to save time in the
// mixer.
struct SquaredLevel
{
    float sum;
    float peak;
};

// One meter. The members that the mixer changes in each block come first, to share cache lines.
struct DSPMeter
{
    bool mEnabled = false;
    int16_t mChannels = 0;                             // number of channels in the last metered block
    uint32_t mTick = 0;                                // number of the last mixer block that was metered
    int64_t mSamples = 0;                              // number of frames since the last System::update
    SquaredLevel mLevels[ZIRK_MAX_CHANNEL_WIDTH] = {}; // of each channel since the last System::update
    ZIRK_DSP_METERING_INFO mInfo = {};                 // the levels that the host reads; set by each System::update
};

// The levels of one block.
struct BlockLevels
{
    int channels; // number of valid entries in `levels`
    SquaredLevel levels[ZIRK_MAX_CHANNEL_WIDTH];

    // Measures interleaved samples. `samples` is null for silence.
    void measure(const float *samples, int numChannels, uint32_t frames);
};

// Bits of DSPI::mMeters.
enum : uint8_t
{
    METERS_INPUT = 1,
    METERS_OUTPUT = 2
};

// The meters of one unit. This context is in the system's list while at least one of its two meters is on.
struct DSPMeteringContext : ListNode<DSPMeteringContext>
{
    DSPMeter mInput;
    DSPMeter mOutput;
};

// Called by the mixer for a unit whose `meters` (METERS_* bits) are on: meterInput() before the unit processes the
// block, and meterOutput() afterwards, with the levels from meterInput(). `isUnchanged`: the output equals the input,
// apart from the gains that the graph applies later (DSPI::mDeferredLevels).
void meterInput(const DSPI &unit, uint32_t frames, int meters, BlockLevels *input);
void meterOutput(const DSPI &unit, uint32_t frames, int meters, const BlockLevels &input, bool isUnchanged);
void resetMeters(DSPI &unit); // clears the levels of both meters
