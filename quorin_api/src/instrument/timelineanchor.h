// Converts between positions on a timeline, in ticks, and clocks, in samples. An anchor says at which clock one
// position is heard. All other positions up to the next jump follow from that. The exact time can be a fraction of a
// sample later than the anchor's clock. The anchor stores this fraction, too. So rounding errors don't add up, however
// often a timeline jumps. The fraction is counted in parts. One part is 1 / kTicksPerSecond of a sample.
#pragma once
#include "playback/clock.h"

struct TimelineAnchor
{
    ClockTime clock = 0; // clock at which `position` is heard
    Ticks position = 0;
    uint32_t clockFraction = 0; // how much later than `clock` the exact time is, in parts

    // The clock at which another position is heard, if the timeline doesn't jump in between. The result is below 0 if
    // the position lies so far before the anchor that it belongs to a time before clock 0.
    int64_t signedClockAt(Ticks targetPosition, MixerRate rate) const
    {
        const int64_t parts = partsTo(targetPosition, rate);
        return int64_t(clock) + parts / kParts - (parts % kParts < 0);
    }
    // Like signedClockAt, but never below 0.
    ClockTime clockAt(Ticks targetPosition, MixerRate rate) const
    {
        return ClockTime(std::max<int64_t>(signedClockAt(targetPosition, rate), 0));
    }
    // The first position, from this anchor on, that is heard at the given clock or later.
    Ticks positionAt(ClockTime targetClock, MixerRate rate) const
    {
        if (targetClock <= clock)
            return position;
        return addTicks(position, ((targetClock - clock) * kParts - clockFraction + rate.hz - 1) / rate.hz);
    }

    // The anchor for a later position, which the timeline reaches without a jump.
    TimelineAnchor movedTo(Ticks targetPosition, MixerRate rate) const
    {
        const uint64_t parts = uint64_t(std::max<int64_t>(partsTo(targetPosition, rate), 0));
        return {clock + parts / kParts, targetPosition, uint32_t(parts % kParts)};
    }
    // The anchor after a jump: the same moment, another position.
    TimelineAnchor jumpedTo(Ticks targetPosition) const { return {clock, targetPosition, clockFraction}; }

private:
    static constexpr int64_t kParts = kTicksPerSecond; // number of parts in one sample
    // The time from `clock` until the target position is heard, in parts.
    int64_t partsTo(Ticks targetPosition, MixerRate rate) const
    {
        return clockFraction + (int64_t(std::min(targetPosition, kMaxTicks)) - int64_t(position)) * rate.hz;
    }
};

// A part of a timeline. `end` is the first tick after it.
struct TickWindow
{
    Ticks start = 0;
    Ticks end = 0;
    bool contains(Ticks position) const { return start <= position && position < end; }
};
