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
    if (place == inRing)
        return *this;
    StreamPlace there = wrappedIntoLoop();
    uint64_t position = there.frame + (place - inRing);
    if (there.loop.wrapsAt(position))
    {
        uint64_t rounds = (position - loop.points.start) / loop.points.length;
        if (there.loop.count > 0)
        {
            rounds = std::min(rounds, uint64_t(there.loop.count));
            there.loop.count -= int(rounds);
        }
        position -= rounds * loop.points.length;
    }
    if (length == kUnknownLength)
        position %= kUnknownLength; // the stream's own count wraps there, too
    there.frame = uint32_t(std::min<uint64_t>(position, length));
    there.inRing = place;
    return there;
}
