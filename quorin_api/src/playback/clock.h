// Units of time. Clocks count output samples of the mixer, at its sample rate. Banks and timelines count ticks: samples
// at 48 kHz, whatever the rate of the mixer.
#pragma once
#include "runtime/convert.h"

#include <algorithm>
#include <cstdint>

// In output samples of the mixer. 0 often means "not set" or, for the time of a change, "immediately".
using ClockTime = uint64_t;
using Ticks = uint64_t; // 64 bits, because an event may play for longer than the 32 bits of a bank can count

// About eleven years. Sums of ticks are limited to this value, so that a multiplication by the sample rate can't
// overflow.
constexpr Ticks kMaxTicks = Ticks(1) << 44;
constexpr uint32_t kTicksPerSecond = 48000;
constexpr uint32_t kTicksPerMs = 48;

// Length of the shortest fade that prevents a click, in output samples.
constexpr ClockTime kFadeClocks = 64;

// Returns the sum of a position and a length on a timeline, at most kMaxTicks.
inline Ticks addTicks(Ticks start, Ticks length)
{
    return std::min(std::min(start, kMaxTicks) + std::min(length, kMaxTicks), kMaxTicks);
}

// Returns the time between two readings of the same clock, or 0 if `to` lies before `from`.
inline ClockTime clocksBetween(ClockTime from, ClockTime to)
{
    return to > from ? to - from : 0;
}

// The mixer's sample rate. Converts between clocks, ticks and seconds.
struct MixerRate
{
    uint32_t hz = kTicksPerSecond;

    ClockTime toClocks(uint64_t ticks) const { return hz == kTicksPerSecond ? ticks : ticks * hz / kTicksPerSecond; }
    uint64_t toTicks(ClockTime clocks) const { return hz == kTicksPerSecond ? clocks : clocks * kTicksPerSecond / hz; }
    // Not rounded to a whole sample. May be negative.
    double toExactClocks(double ticks) const { return ticks * hz / kTicksPerSecond; }
    float toSeconds(ClockTime clocks) const { return float(clocks) / float(hz); }
};

// Relates the clock of a channel group to that of a group around it, which is called the outer clock. A group's clock
// counts the samples that the group has played. So it runs at the group's pitch, and stands still until the group
// starts. Each conversion exists for exact times, and for clocks, which are rounded to the nearest sample.
struct GroupClock
{
    static ClockTime round(double exactClock) { return saturate<ClockTime>(exactClock + 0.5); }

    // While the group's clock is stopped, all its times belong to the present time of the outer clock.
    double toOuter(double clock) const { return speed > 0 ? outerNow + (clock - now) / speed : outerNow; }
    double fromOuter(double clock) const { return now + (clock - outerNow) * speed; }
    ClockTime toOuter(ClockTime clock) const { return round(toOuter(double(clock))); }
    // 0 stays 0, because it can mean "not set" or "immediately".
    ClockTime fromOuter(ClockTime clock) const { return clock ? round(fromOuter(double(clock))) : 0; }
    // `outer` relates the outer clock to that of a group further out. Returns how this clock relates to the latter.
    GroupClock within(const GroupClock &outer) const { return {now, outer.toOuter(outerNow), speed * outer.speed}; }

    // The same moment on both clocks: the present, or the start of the group if this lies ahead.
    double now = 0, outerNow = 0;
    double speed = 1;
};

// Because conversions round, a moment that was converted in two ways can have slightly different clocks. Clocks that
// are no further apart than this count as the same moment.
constexpr ClockTime kClockTolerance = 8;
