// A play position of a stream: the frame in the ring buffer, the frame in the stream, and the loop.
#pragma once
#include "core/loop.h"

struct StreamPlace
{
    uint64_t ringPlace = 0; // the place in the ring: a frame number that counts on when playback wraps in the ring
    uint32_t frame = 0;     // in the stream
    Loop loop;              // its count is how often the loop will still be repeated

    // Returns this position, moved into the loop if it is after the loop's end. This can happen when the host sets
    // another loop. Sounds in memory continue at the same position.
    StreamPlace wrappedIntoLoop() const;
    // Returns the position that playback has when it reaches `place` in the ring. `length` is the length of the stream.
    StreamPlace movedTo(uint64_t place, uint32_t length) const;
};
