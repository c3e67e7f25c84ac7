// Tells a metering unit whether its last measurement is out of date. While a channel group is paused, the mixer does
// not run the group's units. Without this class, a meter in the group would still show the level from before the pause.
#pragma once
#include "dsp/dspi.h"

class RunTracker
{
public:
    // The mixer calls this in each block in which the unit runs. Returns how many blocks have been mixed without the
    // unit since the last call.
    uint32_t countMissedBlocks(const DSPI &unit)
    {
        const uint32_t tick = unit.mJob.mTick, lastTick = std::exchange(mLastTick, tick);
        const bool isFirst = mLastRunBlock == 0;
        mLastRunBlock = unit.mSystem->mMixerBlockNumber.load(std::memory_order_relaxed);
        return isFirst || tick == lastTick ? 0 : tick - lastTick - 1;
    }
    // Returns whether the unit last ran more than `frames` frames ago. Any thread may call this.
    bool hasNotRunFor(const DSPI &unit, uint32_t frames) const
    {
        const uint64_t blocks = unit.mSystem->mMixerBlockNumber.load(std::memory_order_relaxed) - mLastRunBlock;
        return blocks * unit.mSystem->mDSPBlockSize > frames;
    }

private:
    uint32_t mLastTick = 0;          // DSPClock::mTick of the unit's last block
    Relaxed<uint64_t> mLastRunBlock; // SystemCore::mMixerBlockNumber in the unit's last block; 0 before the first
};
