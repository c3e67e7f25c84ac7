/*
 * Advances a stream's play position by the distance covered in the ring buffer, then takes off the
 * loop repeats passed on the way and limits the frame to the stream's length.
 */
#include "channel/streamplace.h"

#include "file/file.h"

#include <algorithm>

StreamPlace StreamPlace::wrappedIntoLoop() const
{
    StreamPlace inside = *this;
    if (!loop.wrapsAt(frame))
        return inside;
    inside.frame = uint32_t(loop.points.wrap(frame));
    inside.loop.count -= loop.count > 0;
    return inside;
}

StreamPlace StreamPlace::movedTo(uint64_t place, uint32_t length) const
{
    if (place == ringPlace)
        return *this;
    StreamPlace next = wrappedIntoLoop();
    uint64_t position = next.frame + (place - ringPlace);
    if (next.loop.wrapsAt(position))
    {
        // With a loop of 50 frames from 100, position 260 is 3 repeats on and becomes 110. If only
        // 2 repeats are left, it becomes 160, after the loop.
        uint64_t repeats = (position - loop.points.start) / loop.points.length;
        if (next.loop.count > 0)
        {
            repeats = std::min(repeats, uint64_t(next.loop.count));
            next.loop.count -= int(repeats);
        }
        position -= repeats * loop.points.length;
    }
    if (length == kUnknownLength)
        position %= kUnknownLength; // Stream::mPosition also wraps there
    next.frame = uint32_t(std::min<uint64_t>(position, length));
    next.ringPlace = place;
    return next;
}
