// Tells analysers whether their last measurement is still current. While a group is paused the mixer does not run its
// units, and an analyser there would go on showing the last sound.
#pragma once
#include "dsp/dspi.h"

class RunTracker
{
public:
    // Called by the mixer in each block in which the unit runs. Returns how many blocks the unit has missed since the
    // last call.
    uint32_t countMissedBlocks(const DSPI &unit)
    {
        const uint32_t tick = unit.mJob.mTick, last = std::exchange(mTick, tick);
        const bool isFirst = mLastRunClock == 0;
        mLastRunClock = unit.mSystem->mMixerClock.load(std::memory_order_relaxed);
        return isFirst || tick == last ? 0 : tick - last - 1;
    }
    // Any thread: did the unit last run more than `frames` frames ago?
    bool hasNotRunFor(const DSPI &unit, uint32_t frames) const
    {
        const uint64_t blocks = unit.mSystem->mMixerClock.load(std::memory_order_relaxed) - mLastRunClock;
        return blocks * unit.mSystem->mDSPBlockSize > frames;
    }

private:
    uint32_t mTick = 0;              // DSPClock::mTick of the unit's last block
    Relaxed<uint64_t> mLastRunClock; // SystemCore::mMixerClock in the unit's last block; 0 before the first
};
