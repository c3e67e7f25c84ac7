// Lowpass Simple: two one-pole sections, 12 dB per octave, no resonance. It needs little processor time. With
// ZIRK_INIT_CHANNEL_LOWPASS or ZIRK_INIT_CHANNEL_DISTANCEFILTER, each channel has such a unit, which muffles occluded
// or distant sounds.
#include "effect/filter.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_LOWPASS_SIMPLE_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ, "Cutoff freq", "hz", 10, 22000, 5000,
                   "Lowpass cutoff frequency in hz.  1.0 to 22000.0.  Default = 5000.0"));

class DSPLowpassSimple final : public Effect<DSPLowpassSimple, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Lowpass Simple", ZIRK_DSP_TYPE_LOWPASS_SIMPLE};

    void onSoundStart()
    {
        std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, History{});
        mAlpha = mTargetAlpha;
    }

    // While a channel's filter is fully open, the mixer need not run it.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        if (mCutoff != value<float>(ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ))
            updateCoefficient();
        if (!belongsToChannel() || mAlpha != 1 || mTargetAlpha != 1)
            return queryWithShortTail(inputsIdle, frames);
        if (inputsIdle)
            return ZIRK_ERR_DSP_SILENCE;
        startSoundIfIdle();
        return ZIRK_ERR_DSP_DONTPROCESS;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (!belongsToChannel())
            mAlpha = mTargetAlpha;
        if (mAlpha != mTargetAlpha)
        {
            filterWithGlidingCutoff(in, out, frames, channels);
            return ZIRK_OK;
        }
        if (mAlpha == 1)
        {
            // Keeps the state up to date, so that the filter can close without a click.
            for (int channel = 0; channel < channels; ++channel)
                mHistory[channel] = {in[(frames - 1) * channels + channel], in[(frames - 1) * channels + channel]};
            std::copy_n(in, frames * channels, out);
            return ZIRK_OK;
        }
        filterFrames(in, out, frames, channels, mDenormalGuard,
                     [this](int channel, float sample) { return mHistory[channel].next(sample, mAlpha); });
        return ZIRK_OK;
    }

private:
    struct History
    {
        float firstOutput = 0, secondOutput = 0; // the last output of each section

        float next(float sample, float alpha)
        {
            firstOutput += alpha * (sample - firstOutput);
            return secondOutput += alpha * (firstOutput - secondOutput);
        }
    };

    bool belongsToChannel() const { return !mJob.is(DSP_FROM_HOST); }

    // Filters while the coefficient glides to its target. Without the glide, there would be a click whenever occlusion
    // or distance changes the cutoff of a channel's filter.
    void filterWithGlidingCutoff(const float *in, float *out, uint32_t frames, int channels)
    {
        const float maxAlphaStep = onePoleMaxStep(mSystem->mDSPSampleRate);
        if (mAlpha == 1) // the filter was fully open, so its state is out of date
            for (int channel = 0; channel < channels; ++channel)
                mHistory[channel] = {in[channel], in[channel]};
        for (uint32_t frame = 0; frame < frames; ++frame)
        {
            mAlpha = approach(mAlpha, mTargetAlpha, maxAlphaStep);
            const float denormalOffset = mDenormalGuard.next();
            for (int channel = 0; channel < channels; ++channel)
                *out++ = mHistory[channel].next(*in++ + denormalOffset, mAlpha);
        }
    }

    void updateCoefficient()
    {
        mCutoff = value<float>(ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ);
        mTargetAlpha = 1 - onePoleHighpassFactor(mCutoff, float(mSystem->mDSPSampleRate));
    }

    float mCutoff = 0;      // the cutoff for which mTargetAlpha was computed
    float mAlpha = 1;       // the coefficient in use; 1 passes the input through unchanged
    float mTargetAlpha = 1; // the coefficient for mCutoff
    History mHistory[ZIRK_MAX_CHANNEL_WIDTH];
    DenormalGuard mDenormalGuard;
};

constinit const BuiltInUnit kLowpassSimpleUnit = effectUnit<DSPLowpassSimple>();
