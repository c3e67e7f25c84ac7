// A playback position of a stream: the place in the ring buffer, the frame in the stream, and the loop.
#pragma once
#include "core/loop.h"

struct StreamPosition
{
    uint64_t ringPlace = 0; // a frame number that doesn't wrap: it counts on when playback returns to the ring's start
    uint32_t frame = 0;     // in the stream
    Loop loop;              // `count` says how often the loop will still be repeated

    // Returns this position. If it is after the loop's end, as can happen when the host sets another loop, moves it
    // into the loop. Sounds in memory continue at the same position then.
    StreamPosition wrappedIntoLoop() const;
    // Returns the position that playback will have when it reaches `newRingPlace`. `streamLength` is in frames.
    StreamPosition movedTo(uint64_t newRingPlace, uint32_t streamLength) const;
};
