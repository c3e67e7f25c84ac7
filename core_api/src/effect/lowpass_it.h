// The two-pole resonant lowpass of tracker instruments, for a cutoff in Hz and a resonance from 0 to 127. The unit IT
// Lowpass and the player of IT songs use it.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

// The coefficients of the filter.
struct ITLowpass
{
    float gain = 0;      // gain of the input; 0 silences the output
    float feedback1 = 0; // gain of the last output
    float feedback2 = 0; // gain of the output before the last one

    ITLowpass() = default;
    ITLowpass(float cutoff, float resonance, float rate)
    {
        const float w = 6.2831855f / rate * cutoff;
        const float damping = std::pow(10.0f, resonance * -0.009375f);
        const float d = (2 * damping - std::min((1 - 2 * damping) * w, 2.0f)) / w;
        const float e = 1 / (w * w);
        gain = 1 / (1 + d + e);
        feedback1 = (e + d + e) * gain;
        feedback2 = -(gain * e);
        if (gain < 0.00001f)
            gain = 0;
    }
};

// The state of the filter for one channel.
struct ITLowpassHistory
{
    float y1 = 0, y2 = 0; // the last two outputs

    float next(const ITLowpass &filter, float x)
    {
        // The term with y1 is added last. So the processor can compute the rest while it still computes y1 itself.
        const float y = filter.gain * x + filter.feedback2 * y2 + filter.feedback1 * y1;
        y2 = y1;
        return y1 = y;
    }
    // Filters in place; `stride` is the distance between two samples of the channel.
    void run(const ITLowpass &filter, float *samples, uint32_t count, int stride)
    {
        constexpr float kNoDenormals = 1e-20f;
        // The coefficients are copied, so that the compiler knows that writing the samples doesn't change them.
        const ITLowpass coefficients = filter;
        ITLowpassHistory history = *this;
        for (uint32_t i = 0; i < count; ++i, samples += stride)
            *samples = history.next(coefficients, *samples + kNoDenormals);
        *this = history;
    }
    // Adapts the state to a new cutoff. If the cutoff falls, the difference between the last two outputs is scaled
    // down: a difference that is normal at a high cutoff would cause a burst at a low one.
    void adaptToCutoff(float oldCutoff, float newCutoff)
    {
        if (newCutoff < oldCutoff)
            y2 = y1 - (y1 - y2) * (newCutoff / oldCutoff);
    }
};
