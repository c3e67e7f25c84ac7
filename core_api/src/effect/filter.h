// What the filter units share: second-order coefficients, the loop over channels, and how settings are followed.
#pragma once
#include "effect/effect.h"

#include <algorithm>
#include <cmath>

constexpr float kTwoPi = 6.2831855f;

// Too quiet to hear, but it keeps a filter that rings out from numbers that processors are slow with. The sign changes
// with each frame, so that nothing adds up.
class DenormalGuard
{
public:
    float next() { return mOffset = -mOffset; }

private:
    float mOffset = 1e-20f;
};

// Moves a setting towards its target, never past it.
inline float approach(float current, float target, float step)
{
    return current < target ? std::min(current + step, target) : std::max(current - step, target);
}

// y = (b0 x + b1 x1 + b2 x2 - a1 y1 - a2 y2) / a0, with w0 in radians for each sample.
struct Biquad
{
    float a0 = 1, a1 = 0, a2 = 0;
    float b0 = 1, b1 = 0, b2 = 0;

    static Biquad highpass(float w0, float alpha)
    {
        const float cosine = std::cos(w0);
        return {1 + alpha, -2 * cosine, 1 - alpha, (1 + cosine) * 0.5f, -1 - cosine, (1 + cosine) * 0.5f};
    }
    static Biquad peaking(float w0, float alpha, float gain)
    {
        const float cosine = std::cos(w0);
        return {1 + alpha / gain, -2 * cosine, 1 - alpha / gain, 1 + alpha * gain, -2 * cosine, 1 - alpha * gain};
    }
};

// One channel's memory of a biquad in its first direct form.
struct BiquadHistory
{
    float x1 = 0, x2 = 0; // the last two inputs
    float y1 = 0, y2 = 0; // and outputs

    float next(const Biquad &c, float overA0, float x)
    {
        const float y = (c.b0 * x + c.b1 * x1 + c.b2 * x2 - c.a1 * y1 - c.a2 * y2) * overA0;
        x2 = x1;
        x1 = x;
        y2 = y1;
        y1 = y;
        return y;
    }
};

// How much of its last output a one-pole highpass keeps; a lowpass moves by the rest. Falls to 0 at 22 kHz, in a
// straight line from where the formula would not get there.
inline float onePoleHighpassFactor(float cutoff, float rate)
{
    constexpr float kTop = 22000;
    const float bend = rate / (kTwoPi / 2);
    if (cutoff >= kTop)
        return 0;
    if (cutoff > bend)
        return (kTop - cutoff) / (kTop - bend) / 3;
    const float time = 1 / (kTwoPi * cutoff);
    return time / (time + 1 / rate);
}

// Calls next(channel, sample) for every sample of interleaved frames.
template <class Next> void filterFrames(const float *in, float *out, uint32_t frames, int channels, Next next)
{
    forChannels(channels,
                [&](auto count)
                {
                    for (uint32_t frame = 0; frame < frames; ++frame, in += count, out += count)
                        for (int channel = 0; channel < count; ++channel)
                            out[channel] = next(channel, in[channel]);
                });
}

// The same with the guard added to what enters the filter.
template <class Next>
void filterFrames(const float *in, float *out, uint32_t frames, int channels, DenormalGuard &guard, Next next)
{
    forChannels(channels,
                [&](auto count)
                {
                    for (uint32_t frame = 0; frame < frames; ++frame, in += count, out += count)
                    {
                        const float offset = guard.next();
                        for (int channel = 0; channel < count; ++channel)
                            out[channel] = next(channel, in[channel] + offset);
                    }
                });
}

// Filters whose cutoff and resonance glide: while a setting is on its way, each frame has coefficients of its own.
//
// The unit has updateCoefficients() for the current settings and filter(in, out, frames, channels).
template <class Unit, const auto &kTable> class GlidingFilter : public Effect<Unit, kTable>
{
public:
    enum
    {
        CUTOFF,
        RESONANCE
    };

    ZIRK_RESULT prepare()
    {
        mMaxCutoff = this->mSystem->mDSPSampleRate * 0.5f - 10;
        return ZIRK_OK;
    }
    float limit(int index, float value) const { return index == CUTOFF ? std::min(value, mMaxCutoff) : value; }

    ZIRK_RESULT start()
    {
        mCutoff = this->template value<float>(CUTOFF);
        mResonance = this->template value<float>(RESONANCE);
        static_cast<Unit *>(this)->updateCoefficients();
        return ZIRK_OK;
    }

protected:
    // The number of frames that were filtered on the way.
    uint32_t glide(const float *in, float *out, uint32_t frames, int channels)
    {
        const float cutoff = this->template value<float>(CUTOFF);
        const float resonance = this->template value<float>(RESONANCE);
        uint32_t frame = 0;
        for (; frame < frames && (mCutoff != cutoff || mResonance != resonance); ++frame)
        {
            mResonance = approach(mResonance, resonance, 1.0f);
            mCutoff = approach(mCutoff, cutoff, mCutoff * 0.01f + 10);
            static_cast<Unit *>(this)->updateCoefficients();
            static_cast<Unit *>(this)->filter(in + frame * channels, out + frame * channels, 1, channels);
        }
        return frame;
    }

    float mMaxCutoff = 0; // a little below half the sample rate
    float mCutoff = 0;    // where the filter is on its way to the parameters
    float mResonance = 0;
};
