// An instrument ends by itself when all that it plays is over. It ends earlier if its event ends (see instrument.h), or
// if it is stopped:
//
//     the timeline leaves its clip    a time-locked instrument plays its release. If it has none, it is cut off.
//                                     A triggered instrument plays its release, or else to its own end
//     its playlist is stopped         the instrument is cut off if the playlist is. Otherwise it plays to its own end,
//                                     but a nested event plays its release
//     too many instruments play       the oldest one is cut off
//
// If the stop begins a release, the instrument ends when this release is over. All other stops are kept as a
// PlannedStop.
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
    // The clock for which the stop was requested. The next instrument, its successor, begins there. Normally, this is
    // the same as `clock`. But if the request came too late for a fade-out, or if the successor continues the same
    // sound, `clock` is moved to a later time, so that the fade-out begins only when the successor has begun.
    ClockTime requestedClock = 0;
    bool skipsFade = false; // the successor repeats a loop at the same level, so neither of the two fades

    ClockTime cutClock() const { return isCut ? clock : 0; } // 0: no cut is planned
    // Whether the instrument can ignore a new stop. It must not ignore a cut that comes after a stop without a cut.
    bool makesRedundant(const PlannedStop &newStop) const
    {
        return clock && clock <= newStop.clock && (isCut || !newStop.isCut);
    }
};
