// An instrument ends by itself when all that it plays is over. It ends earlier if its event ends (see instrument.h), or
// if it is stopped. It is stopped when the timeline leaves its clip, when the playlist that it belongs to is stopped,
// or when it is the oldest of too many instruments.
//
// If envelopes of the instrument have a release, a stop begins this release, and the instrument ends when the release
// is over. All other instruments, and those that are one too many, get a planned stop.
#pragma once
#include "playback/clock.h"

// The planned stop of an instrument. Clocks are those of the channel group that the instrument plays in.
struct PlannedStop
{
    PlannedStop() = default;
    PlannedStop(ClockTime stopClock, bool cutsOff)
        : clock(stopClock), isCut(stopClock && cutsOff), requestedClock(stopClock)
    {
    }

    ClockTime clock = 0; // 0: no stop is planned
    // If true, the instrument fades out in the last kFadeClocks before `clock`, and is silent from `clock` on. If
    // false, it plays to its own end after `clock`: an endless loop ends with its present repetition, and a playlist
    // begins no further entry.
    bool isCut = false;
    // The clock for which the stop was requested. The next instrument, its successor, begins there. `clock` is later if
    // the request came too late for a fade-out, or if the successor continues the same sound. The two then crossfade.
    ClockTime requestedClock = 0;
    bool skipsFade = false; // the successor repeats a loop at the same level, so neither of the two fades

    ClockTime cutClock() const { return isCut ? clock : 0; } // 0: no cut is planned
    // A cut also replaces an earlier stop that isn't a cut.
    bool makesRedundant(const PlannedStop &other) const
    {
        return clock && clock <= other.clock && (isCut || !other.isCut);
    }
};
