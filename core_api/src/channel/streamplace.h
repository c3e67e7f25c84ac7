// A play position of a stream: the place in its ring buffer, the frame in the stream, and the loop that follows.
#pragma once
#include "core/loop.h"

struct StreamPlace
{
    uint64_t inRing = 0; // in frames; never wraps, but keeps counting up when playback returns to the ring's start
    uint32_t frame = 0;
    Loop loop; // with the count of loops still to play

    // Returns this position. But if it lies after the end of a new loop, returns the position inside the loop from
    // which playback continues. Sounds in memory do the same.
    StreamPlace wrappedIntoLoop() const;
    // The position when playback has reached `place` in the ring. `length` is the length of the stream.
    StreamPlace movedTo(uint64_t place, uint32_t length) const;
};
