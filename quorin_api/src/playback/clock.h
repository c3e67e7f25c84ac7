// Units of time. The mixer counts samples of its output; banks and timelines count ticks of 48 kHz.
#pragma once
#include <algorithm>
#include <cstdint>

using ClockTime = uint64_t; // samples; 0 means "not set", or "at once" for the time of a change
using Ticks = uint64_t;     // banks store 32 bits, but an event may play for longer than that

// About eleven years. Sums of ticks are limited to this value, so that they can still be multiplied by any sample rate.
constexpr Ticks kMaxTicks = Ticks(1) << 44;
constexpr uint32_t kTicksPerSecond = 48000;
constexpr uint32_t kTicksPerMs = 48;

// The length of the shortest fade that makes no click.
constexpr ClockTime kFadeClocks = 64;

inline Ticks addTicks(Ticks start, Ticks length)
{
    return std::min(std::min(start, kMaxTicks) + std::min(length, kMaxTicks), kMaxTicks);
}

// `from` and `to` are on the same clock. Returns 0 if `to` lies before `from`.
inline ClockTime clocksBetween(ClockTime from, ClockTime to)
{
    return to > from ? to - from : 0;
}

struct MixerRate
{
    uint32_t hz = kTicksPerSecond;

    ClockTime toClocks(uint64_t ticks) const { return hz == kTicksPerSecond ? ticks : ticks * hz / kTicksPerSecond; }
    uint64_t toTicks(ClockTime clocks) const { return hz == kTicksPerSecond ? clocks : clocks * kTicksPerSecond / hz; }
    float toSeconds(ClockTime clocks) const { return float(clocks) / float(hz); }
};
