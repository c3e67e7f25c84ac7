// Computes the position in a stream from the place in its ring buffer.
#include "channel/streamposition.h"

#include "file/file.h"

#include <algorithm>

StreamPosition StreamPosition::wrappedIntoLoop() const
{
    StreamPosition inside = *this;
    if (!loop.wrapsAt(frame))
        return inside;
    inside.frame = uint32_t(loop.points.wrap(frame));
    inside.loop.count -= loop.count > 0;
    return inside;
}

StreamPosition StreamPosition::movedTo(uint64_t newRingPlace, uint32_t streamLength) const
{
    if (newRingPlace == ringPlace)
        return *this;
    StreamPosition next = wrappedIntoLoop();
    uint64_t position = next.frame + (newRingPlace - ringPlace);
    if (next.loop.wrapsAt(position))
    {
        uint64_t repeats = (position - loop.points.start) / loop.points.length;
        if (next.loop.count > 0)
        {
            repeats = std::min(repeats, uint64_t(next.loop.count));
            next.loop.count -= int(repeats);
        }
        position -= repeats * loop.points.length;
    }
    if (streamLength == kUnknownLength)
        position %= kUnknownLength; // in a stream without a known length, Stream::mPosition also restarts at 0 there
    next.frame = uint32_t(std::min<uint64_t>(position, streamLength));
    next.ringPlace = newRingPlace;
    return next;
}
