// A playback position of a stream: the place in the ring buffer, the frame in the stream, and the loop.
#pragma once
#include "core/loop.h"

struct StreamPosition
{
    uint64_t ringPlace = 0; // frame number that doesn't restart at 0 when playback returns to the ring's start
    uint32_t frame = 0;     // index of the frame in the stream
    Loop loop;              // `loop.count` is the number of repeats that are still to come; -1: infinite

    // Returns this position, or, if it is after the loop's end, the corresponding position inside the loop. A position
    // can be after the end when the host has just set another loop. A sound in memory continues at the corresponding
    // position, too.
    StreamPosition wrappedIntoLoop() const;
    // Returns the position that playback will have when it reaches `newRingPlace`. `streamLength` is in frames.
    StreamPosition movedTo(uint64_t newRingPlace, uint32_t streamLength) const;
};
