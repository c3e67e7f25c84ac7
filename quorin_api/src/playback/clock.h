// Time, as what plays counts it: the mixer in samples of its output, banks and timelines in ticks of 48 kHz.
#pragma once
#include <algorithm>
#include <cstdint>

using ClockTime = uint64_t; // samples; 0 means "not set", or "at once" where a change takes effect
using Ticks = uint64_t;     // banks have 32 bits for theirs, but nothing says how long an event plays

constexpr Ticks kLastTick = Ticks(1) << 44; // after eleven years, where sums stop. Times any rate it still fits
constexpr uint32_t kTicksPerSecond = 48000;
constexpr uint32_t kTicksPerMs = 48;

// The shortest change of a level that makes no click.
constexpr ClockTime kFadeClocks = 64;

inline Ticks addTicks(Ticks start, Ticks length)
{
    return std::min(std::min(start, kLastTick) + std::min(length, kLastTick), kLastTick);
}

// Two counts of one clock; a clock that has been passed gives 0.
inline ClockTime clocksBetween(ClockTime from, ClockTime to)
{
    return to > from ? to - from : 0;
}

struct MixerRate
{
    uint32_t hz = kTicksPerSecond;

    ClockTime clocks(uint64_t ticks) const { return hz == kTicksPerSecond ? ticks : ticks * hz / kTicksPerSecond; }
    uint64_t ticks(ClockTime clocks) const { return hz == kTicksPerSecond ? clocks : clocks * kTicksPerSecond / hz; }
    float seconds(ClockTime clocks) const { return float(clocks) / float(hz); }
};
