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

// A second-order filter that remembers its own band and low output, which are about as large as the signal at any
// frequency. So it may jump from one to another; the last two outputs of a direct form would be an enormous slope to a
// much lower filter.
//
// With s = i tan(w / 2) / tan(w0 / 2), band = s / (s^2 + damping s + 1), low = 1 / (the same).
struct StateFilter
{
    float g1 = 1, g2 = 0, g3 = 0;
    float band = 0, low = 0; // of which this much is added to the input

    StateFilter() = default;
    StateFilter(float w0, float damping, float band, float low) : band(band), low(low)
    {
        const float g = std::tan(w0 * 0.5f);
        g1 = 1 / (1 + g * (g + damping));
        g2 = g * g1;
        g3 = g * g2;
    }
};

// One channel's memory of it.
struct StateHistory
{
    float s1 = 0, s2 = 0;

    float next(const StateFilter &c, float x)
    {
        const float rest = x - s2, band = c.g1 * s1 + c.g2 * rest, low = s2 + c.g2 * s1 + c.g3 * rest;
        s1 = 2 * band - s1;
        s2 = 2 * low - s2;
        return x + c.band * band + c.low * low;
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
// The unit has updateCoefficients() for the current settings, filter(in, out, frames, channels), and renderAtTop(the
// same) for the highest cutoff, which lets everything through or nothing.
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
        unit().updateCoefficients();
        return ZIRK_OK;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        const uint32_t done = glide(in, out, frames, channels);
        in += done * channels;
        out += done * channels;
        if (mCutoff >= mMaxCutoff)
            unit().renderAtTop(in, out, frames - done, channels);
        else
            unit().filter(in, out, frames - done, channels);
        return ZIRK_OK;
    }

protected:
    float mMaxCutoff = 0; // a little below half the sample rate
    float mCutoff = 0;    // where the filter is on its way to the parameters
    float mResonance = 0;

private:
    Unit &unit() { return *static_cast<Unit *>(this); }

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
            unit().updateCoefficients();
            unit().filter(in + frame * channels, out + frame * channels, 1, channels);
        }
        return frame;
    }
};
