// One walk along the way that lies between what has been laid out and the horizon.
#pragma once
#include "instrument/timeline.h"

struct TimelineInstance::Pass
{
    TimelineAnchor anchor; // of the stretch that it is on
    Ticks start = 0;       // where it stands
    Ticks left = 0;        // to the horizon
    // So that no timeline, however it is made, can keep the runtime busy; nor can thousands of them.
    int &allJumps;        // of all timelines
    int instantJumps = 0; // that took no time
    int jumps = 0;
    static constexpr int kMostOfAll = 4096;
    static constexpr int kMostInstantJumps = 101;
    static constexpr int kMostJumps = 31;
    void countJump(bool isInstant)
    {
        ++(isInstant ? instantJumps : jumps);
        ++allJumps;
    }
    bool hasTooManyJumps() const
    {
        return instantJumps >= kMostInstantJumps || jumps >= kMostJumps || allJumps >= kMostOfAll;
    }

    TickWindow window() const { return {start, addTicks(start, left)}; }
};
