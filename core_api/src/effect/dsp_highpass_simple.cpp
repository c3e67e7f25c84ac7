// Highpass Simple: one pole, 6 dB per octave. It needs little processor time. With ZIRK_INIT_CHANNEL_DISTANCEFILTER,
// each channel has such a unit, which removes bass from distant sounds.
#include "effect/filter.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_HIGHPASS_SIMPLE_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_HIGHPASS_SIMPLE_CUTOFF_FREQ, "Cutoff freq", "hz", 10, 22000, 1000,
                   "Highpass cutoff frequency in hz.  10.0 to 22000.0.  Default = 1000.0"));

class DSPHighpassSimple final : public Effect<DSPHighpassSimple, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Highpass Simple", ZIRK_DSP_TYPE_HIGHPASS_SIMPLE};

    void onSoundStart()
    {
        std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, History{});
        updateCoefficient();
        mAlpha = mTargetAlpha;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (mCutoff != value<float>(ZIRK_DSP_HIGHPASS_SIMPLE_CUTOFF_FREQ))
            updateCoefficient();

        // If the host has created this unit, a new cutoff applies immediately. In a channel's distance filter, the
        // cutoff glides, because it changes all the time with the distance.
        if (mJob.is(DSP_FROM_HOST))
            mAlpha = mTargetAlpha;
        const float maxAlphaStep = onePoleMaxStep(mSystem->mDSPSampleRate);
        if (mAlpha == 0 && mTargetAlpha == 0) // no frequency passes the filter
        {
            std::fill_n(out, frames * channels, 0.0f);
            std::fill_n(mHistory, channels, History{});
            return ZIRK_OK;
        }
        forChannels(channels,
                    [&](auto count)
                    {
                        for (uint32_t frame = 0; frame < frames; ++frame, in += count, out += count)
                        {
                            const float denormalOffset = mDenormalGuard.next();
                            mAlpha = approach(mAlpha, mTargetAlpha, maxAlphaStep);
                            for (int channel = 0; channel < count; ++channel)
                            {
                                History &history = mHistory[channel];
                                history.y = mAlpha * (history.y + in[channel] + denormalOffset - history.x);
                                history.x = in[channel];
                                out[channel] = history.y;
                            }
                        }
                    });
        return ZIRK_OK;
    }

private:
    struct History
    {
        float x = 0, y = 0; // the last input and output
    };

    void updateCoefficient()
    {
        mCutoff = value<float>(ZIRK_DSP_HIGHPASS_SIMPLE_CUTOFF_FREQ);
        mTargetAlpha = onePoleHighpassFactor(mCutoff, float(mSystem->mDSPSampleRate));
    }

    float mCutoff = 0;      // the cutoff for which mTargetAlpha was computed
    float mAlpha = 0;       // the coefficient in use, see onePoleHighpassFactor(); 0 silences the output
    float mTargetAlpha = 0; // the coefficient for mCutoff
    History mHistory[ZIRK_MAX_CHANNEL_WIDTH];
    DenormalGuard mDenormalGuard;
};

constinit const BuiltInUnit kHighpassSimpleUnit = effectUnit<DSPHighpassSimple>();
