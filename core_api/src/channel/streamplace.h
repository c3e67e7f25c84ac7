// A play position of a stream: the place in its ring buffer, the frame in the stream, and the loop that follows.
#pragma once
#include "core/loop.h"

struct StreamPlace
{
    uint64_t inRing = 0; // in frames; never wraps, but counts on from turn to turn
    uint32_t frame = 0;
    Loop loop; // with the count of loops still to play

    // The position itself, or, if it lies behind the end of a new loop, the one inside this loop where playback
    // continues. Samples do the same.
    StreamPlace insideLoop() const;
    // The position when playback has reached `place` in the ring. `length` is that of the stream.
    StreamPlace at(uint64_t place, uint32_t length) const;
};
