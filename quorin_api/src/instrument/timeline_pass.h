// The state of one scheduling pass. A pass continues at the position where the previous pass has ended, and schedules
// the timeline up to the horizon. The horizon is the clock up to which everything must be scheduled now.
#pragma once
#include "instrument/timeline.h"

struct TimelineInstance::Pass
{
    TimelineAnchor anchor; // converts positions to clocks, up to the next jump
    Ticks position = 0;    // the timeline is scheduled up to here
    Ticks ticksLeft = 0;   // distance from `position` to the horizon
    // Jumps are counted and limited, so that neither one badly made timeline nor thousands of timelines together can
    // block the update thread.
    int &jumpsOfAllTimelines; // number of jumps of all timelines in this update
    int instantJumps = 0;     // jumps of this pass that began exactly where the previous jump had led
    int jumps = 0;            // all other jumps of this pass
    static constexpr int kMaxJumpsOfAllTimelines = 4096;
    static constexpr int kMaxInstantJumps = 101;
    static constexpr int kMaxJumps = 31;
    void countJump(bool isInstant)
    {
        ++(isInstant ? instantJumps : jumps);
        ++jumpsOfAllTimelines;
    }
    bool hasTooManyJumps() const
    {
        return instantJumps >= kMaxInstantJumps || jumps >= kMaxJumps || jumpsOfAllTimelines >= kMaxJumpsOfAllTimelines;
    }

    TickWindow window() const { return {position, addTicks(position, ticksLeft)}; }
};
