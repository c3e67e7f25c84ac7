// Four filters side by side in the lanes of a vector, for several bands or channels at once, and numbers that glide.
#pragma once
#include "runtime/lanes.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

// The coefficients of one second-order stage of all four.
struct LaneFilter
{
    Float4 b0, b1, b2, a1, a2;

    // One side of a crossover.
    void set(int lane, bool lowpass, float rate, float frequency, float q)
    {
        const float w = std::clamp(frequency, 10.0f, 0.49f * rate) * 6.2831855f / rate;
        const float alpha = std::sin(w) * (0.5f / q), cosine = std::cos(w), k = 1 / (1 + alpha);
        b1[lane] = (lowpass ? 1 - cosine : -1 - cosine) * k;
        b0[lane] = b2[lane] = b1[lane] * (lowpass ? 0.5f : -0.5f);
        a1[lane] = -2 * cosine * k;
        a2[lane] = (1 - alpha) * k;
    }
    // 1 lets all through, 0 nothing.
    void set(int lane, float gain)
    {
        b0[lane] = gain;
        b1[lane] = b2[lane] = a1[lane] = a2[lane] = 0;
    }
};

// Halfway along a straight line between the coefficients of a low and of a high frequency lies a filter that rings
// hard. So moves of more than an octave go by way of stops half an octave apart; this is the number of legs.
inline int legsBetween(float from, float to)
{
    const float octaves = std::abs(std::log2(to / from));
    return octaves > 1 ? int(std::ceil(octaves * 2)) : 1;
}
inline float frequencyBetween(float from, float to, float along)
{
    return along == 1 ? to : from * std::pow(to / from, along);
}

// What one stage remembers: sums that are as large as the signal, so that coefficients may glide under a deep tone.
// (Two memories before the zeros in place of behind them hold such a tone many times as large, and it would burst out.)
struct LaneMemory
{
    Float4 s0 = {}, s1 = {};

    Float4 next(const LaneFilter &stage, Float4 signal)
    {
        const Float4 out = stage.b0 * signal + s0;
        s0 = stage.b1 * signal - stage.a1 * out + s1;
        s1 = stage.b2 * signal - stage.a2 * out;
        return out;
    }
};

// Numbers that move to their targets in a straight line, a step for each frame. `Values` consists of vectors alone.
// Each frame is worked out from the target: tiny steps that add up in a coefficient near 2 lose most of themselves, and
// a low filter becomes unstable.
template <class Values> struct Glide
{
    static constexpr int kCount = sizeof(Values) / sizeof(Float4);

    Values now = {}, target = {}, step = {};
    uint32_t left = 0;

    void start(uint32_t frames)
    {
        left = frames;
        if (frames == 0)
            now = target;
        for (int i = 0; i < kCount && frames; ++i)
            lanes(step)[i] = (lanes(target)[i] - lanes(now)[i]) * (1.0f / frames);
    }
    void advance()
    {
        if (left == 0)
            return;
        --left;
        for (int i = 0; i < kCount; ++i)
            lanes(now)[i] = lanes(target)[i] - lanes(step)[i] * float(left);
    }

private:
    static Float4 *lanes(Values &values) { return reinterpret_cast<Float4 *>(&values); }
};
