// Analysers show what is heard now. In a group that is paused the mixer passes them by, and they would go on showing
// the last sound.
#pragma once
#include "dsp/dspi.h"

class Presence
{
public:
    // The mixer, once in each block: how many it has left out since the last one.
    uint32_t note(const DSPI &unit)
    {
        const uint32_t tick = unit.mJob.mTick, last = std::exchange(mTick, tick);
        const bool isFirst = mSeen == 0;
        mSeen = unit.mSystem->mMixerClock.load(std::memory_order_relaxed);
        return isFirst || tick == last ? 0 : tick - last - 1;
    }
    // Any thread: has the last sound gone by, which shows for so long?
    bool isOver(const DSPI &unit, uint32_t frames) const
    {
        const uint64_t blocks = unit.mSystem->mMixerClock.load(std::memory_order_relaxed) - mSeen;
        return blocks * unit.mSystem->mDSPBlockSize > frames;
    }

private:
    uint32_t mTick = 0;      // of the unit's graph
    Relaxed<uint64_t> mSeen; // the mixer's block; 0 before the first
};
