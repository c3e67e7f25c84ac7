// Parts that several filter units share: one-pole coefficients, an offset against denormals, a loop over all channels,
// and second-order filters whose parameters glide. A parameter that glides moves to a new value in small steps, so that
// the change doesn't click.
#pragma once
#include "effect/effect.h"
#include "effect/state_filter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

constexpr float kTwoPi = 6.2831855f;

// An inaudible offset for the input of a filter. While the filter's tail decays, the offset keeps the state from
// becoming denormal, because calculating with denormal numbers is slow. The sign changes with each frame, so that no DC
// builds up.
class DenormalGuard
{
public:
    float next() { return mOffset = -mOffset; }

private:
    float mOffset = 1e-20f;
};

// Moves a value towards its target by `step`, but never past the target.
inline float approach(float current, float target, float step)
{
    return current < target ? std::min(current + step, target) : std::max(current - step, target);
}

// The coefficient of a one-pole highpass: y[n] = factor * (y[n - 1] + x[n] - x[n - 1]). The matching lowpass moves
// towards its input by 1 - factor in each frame. The usual formula never reaches 0. So for cutoffs above rate / pi,
// where this formula gives 1/3, the factor falls in a straight line to 0 at 22 kHz.
inline float onePoleHighpassFactor(float cutoff, float rate)
{
    constexpr float kHighestCutoff = 22000;
    const float kneeFrequency = rate / (kTwoPi / 2);
    if (cutoff >= kHighestCutoff)
        return 0;
    if (cutoff > kneeFrequency)
        return (kHighestCutoff - cutoff) / (kHighestCutoff - kneeFrequency) / 3;
    const float timeConstantSeconds = 1 / (kTwoPi * cutoff);
    return timeConstantSeconds / (timeConstantSeconds + 1 / rate);
}

// The most by which the factor of onePoleHighpassFactor() may change per frame while the cutoff glides.
inline float onePoleMaxStep(int rate)
{
    constexpr float kSeconds = 0.01f; // time for a glide from 0 to 1
    return 1 / (kSeconds * float(rate));
}

// Calls next(channel, sample) for every sample of interleaved frames, and writes the results to `out`.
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

// Like the function above, but adds the denormal guard's offset to each input sample.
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

// Second-order filters in series. The first parameter must be the frequency of the filter.
//
// The unit defines:
//     design(settings, sections)        computes the filters for the given parameter values
//     next(section, history, x)         filters a sample with one section, and returns its output
//     kGlides                           true if the parameters are a cutoff and a resonance that glide to new values:
//                                       the coefficients are then recomputed for each frame. Otherwise, new values
//                                       apply from the next block on
//     kKeepsHighOutput                  true if `input - damping * band - low` must not jump when the parameters
//                                       change, false if `low` must not jump
//     kMarginBelowNyquist               the highest frequency of the unit lies this many Hz below half the sample rate
//     kGainAtHighestFrequency           optional: at the highest frequency, the unit doesn't filter, but only applies
//                                       this gain, which is 0 or 1
template <class Unit, const auto &kTable, int kSections = 1, class Number = float>
class GlidingFilter : public Effect<Unit, kTable>
{
public:
    using Settings = std::array<float, kTable.size()>;
    using Sections = std::array<StateFilter<Number>, kSections>;

    ZIRK_RESULT prepare()
    {
        mRate = float(this->mSystem->mDSPSampleRate);
        return ZIRK_OK;
    }
    float limitValue(int index, float value) const { return index == 0 ? std::min(value, highestFrequency()) : value; }

    void onSoundStart()
    {
        mSettings = parameterValues();
        unit().design(mSettings, mSections);
        mHistory = {};
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        for (const Settings target = parameterValues(); frames > 0 && mSettings != target;
             --frames, in += channels, out += channels)
        {
            approachSettings(target, in, channels);
            filter(in, out, 1, channels);
        }
        if constexpr (requires { Unit::kGainAtHighestFrequency; })
            if (frames > 0 && mSettings[0] >= highestFrequency())
            {
                bypassFilters(in, out, frames, channels);
                return ZIRK_OK;
            }
        filter(in, out, frames, channels);
        return ZIRK_OK;
    }

protected:
    // StateFilter::g for a cutoff in Hz.
    Number tangent(float frequency) const { return std::tan(std::numbers::pi_v<Number> * frequency / mRate); }

    float mRate = 0;

private:
    // Several neighbouring channels are filtered at the same time, each in its own lane of a vector.
    static constexpr int kLanes = sizeof(Float4) / sizeof(Number);
    using Channels = Lanes<Number, kLanes>;
    using History = std::array<StateHistory<Channels>, kSections>;

    Unit &unit() { return *static_cast<Unit *>(this); }
    float highestFrequency() const { return mRate * 0.5f - Unit::kMarginBelowNyquist; }
    Settings parameterValues() const
    {
        Settings settings;
        for (size_t i = 0; i < settings.size(); ++i)
            settings[i] = this->template value<float>(int(i));
        return settings;
    }

    // Moves the settings towards `target`, by the step for one frame, and updates the filters. `in` is that frame.
    void approachSettings(const Settings &target, const float *in, int channels)
    {
        if constexpr (Unit::kGlides)
        {
            // A frequency moves by 1 % per frame, and by 10 Hz more, so that low frequencies don't take too long.
            mSettings[0] = approach(mSettings[0], target[0], mSettings[0] * 0.01f + 10);
            mSettings[1] = approach(mSettings[1], target[1], 1);
        }
        else
            mSettings = target;
        const Sections oldSections = mSections;
        unit().design(mSettings, mSections);
        for (int channel = 0; channel < channels; ++channel)
            for (int i = 0; i < kSections; ++i)
            {
                StateHistory<Channels> &history = mHistory[channel / kLanes][i];
                const int lane = channel % kLanes;
                if (lane == 0)
                    history.adaptToCutoff(oldSections[i], mSections[i]);
                if constexpr (Unit::kKeepsHighOutput)
                {
                    const Number lowStep = (mSections[i].inputGain - oldSections[i].inputGain) * in[channel] +
                                           (oldSections[i].damping - mSections[i].damping) * history.band()[lane];
                    history.low1[lane] += lowStep;
                    history.low2[lane] += lowStep;
                }
            }
    }

    // Filters all channels with the current filters.
    void filter(const float *in, float *out, uint32_t frames, int channels)
    {
        for (int firstChannel = 0; firstChannel < channels; firstChannel += kLanes)
        {
            History &history = mHistory[firstChannel / kLanes];
            const int groupChannels = std::min(channels - firstChannel, kLanes);
            if (groupChannels == 1)
                filterChannels<1>(history, in + firstChannel, out + firstChannel, frames, channels);
            else if (groupChannels == 2)
                filterChannels<2>(history, in + firstChannel, out + firstChannel, frames, channels);
            else if constexpr (kLanes > 2)
                groupChannels == 3
                    ? filterChannels<3>(history, in + firstChannel, out + firstChannel, frames, channels)
                    : filterChannels<4>(history, in + firstChannel, out + firstChannel, frames, channels);
        }
    }
    // Filters `kCount` neighbouring channels, which share the vectors of `storedHistory`.
    template <int kCount>
    void filterChannels(History &storedHistory, const float *in, float *out, uint32_t frames, int channels) const
    {
        const Sections sections = mSections; // copies: the compiler knows that writing `out` does not change them
        History history = storedHistory;
        DenormalGuard guard;
        for (uint32_t frame = 0; frame < frames; ++frame, in += channels, out += channels)
        {
            const float offset = guard.next();
            Channels x = {};
            for (int i = 0; i < kCount; ++i)
                x[i] = in[i] + offset;
            for (int i = 0; i < kSections; ++i)
                x = Unit::next(sections[i], history[i], x);
            for (int i = 0; i < kCount; ++i)
                out[i] = float(x[i]);
        }
        storedHistory = history;
    }

    // Applies the gain kGainAtHighestFrequency instead of filtering. The filters get the state that they would have if
    // the last frame had been their input for a long time, so that filtering can continue without a click.
    void bypassFilters(const float *in, float *out, uint32_t frames, int channels)
    {
        for (int channel = 0; channel < channels; ++channel)
            for (StateHistory<Channels> &history : mHistory[channel / kLanes])
            {
                const int lane = channel % kLanes;
                history.band1[lane] = history.band2[lane] = 0;
                history.low1[lane] = history.low2[lane] = in[(frames - 1) * channels + channel];
            }
        std::transform(in, in + frames * channels, out,
                       [](float sample) { return sample * Unit::kGainAtHighestFrequency; });
    }

    Settings mSettings = {}; // the values in use, which glide towards the parameters
    Sections mSections;      // the filters for mSettings
    // The state of the filters, for each group of kLanes channels.
    std::array<History, ZIRK_MAX_CHANNEL_WIDTH / kLanes> mHistory = {};
};
