// Where the voice of a stream is: in the ring, whose places count on from turn to turn, and in the stream; and how it
// goes round from there.
#pragma once
#include "core/loop.h"

struct StreamPlace
{
    uint64_t inRing = 0;
    uint32_t frame = 0;
    Loop loop; // its count: what is left

    // From behind a loop that was set meanwhile it goes on inside that, as a sample does.
    StreamPlace insideLoop() const;
    // When it has come so far in the ring. `length` is the stream's.
    StreamPlace at(uint64_t place, uint32_t length) const;
};
