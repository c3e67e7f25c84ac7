// The one way from a place on a timeline to the mixer's clock, and back. A tick seldom ends where a sample does: an
// anchor knows how much of a sample is left over, so that nothing adds up, however often a timeline jumps.
#pragma once
#include "playback/clock.h"

struct TimelineAnchor
{
    ClockTime clock = 0; // at which its position is heard
    Ticks position = 0;
    uint32_t rest = 0; // and so much later, in samples / kTicksPerSecond

    // The clock of another place, if the timeline goes on evenly between them. Negative where that lies further back
    // than the mixer has run.
    int64_t signedClockAt(Ticks other, MixerRate rate) const
    {
        const int64_t parts = partsTo(other, rate);
        return int64_t(clock) + parts / kParts - (parts % kParts < 0);
    }
    ClockTime clockAt(Ticks other, MixerRate rate) const
    {
        return ClockTime(std::max<int64_t>(signedClockAt(other, rate), 0));
    }
    // The first place from here on that is not heard before that clock.
    Ticks positionAt(ClockTime other, MixerRate rate) const
    {
        if (other <= clock)
            return position;
        return addTicks(position, ((other - clock) * kParts - rest + rate.hz - 1) / rate.hz);
    }

    // Later on, at another place.
    TimelineAnchor movedTo(Ticks other, MixerRate rate) const
    {
        const uint64_t parts = uint64_t(std::max<int64_t>(partsTo(other, rate), 0));
        return {clock + parts / kParts, other, uint32_t(parts % kParts)};
    }
    // At the same moment, somewhere else.
    TimelineAnchor jumpedTo(Ticks other) const { return {clock, other, rest}; }

private:
    static constexpr int64_t kParts = kTicksPerSecond; // of a sample
    int64_t partsTo(Ticks other, MixerRate rate) const
    {
        return rest + (int64_t(std::min(other, kLastTick)) - int64_t(position)) * rate.hz;
    }
};

struct TickWindow // the end is outside
{
    Ticks start = 0;
    Ticks end = 0;
    bool contains(Ticks position) const { return start <= position && position < end; }
};
