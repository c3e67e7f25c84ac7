// Lowpass Simple: two one-pole sections, 12 dB for each octave, no resonance. The cheap filter of channels.
#include "effect/filter.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable(floatParameter(
    "Cutoff freq", "hz", 10, 22000, 5000, "Lowpass cutoff frequency in hz.  1.0 to 22000.0.  Default = 5000.0"));

class DSPLowpassSimple final : public Effect<DSPLowpassSimple, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Lowpass Simple", ZIRK_DSP_TYPE_LOWPASS_SIMPLE};

    ZIRK_RESULT start()
    {
        updateCoefficient();
        return ZIRK_OK;
    }
    void clear() { std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, History{}); }
    void forget() { clear(); }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (mCutoff != value<float>(0))
            updateCoefficient();

        if (mAlpha == 1) // lets everything through
        {
            std::copy_n(in, frames * channels, out);
            return ZIRK_OK;
        }
        filterFrames(in, out, frames, channels, mGuard,
                     [this](int channel, float x)
                     {
                         History &history = mHistory[channel];
                         history.first += mAlpha * (x - history.first);
                         return history.second += mAlpha * (history.first - history.second);
                     });
        return ZIRK_OK;
    }

private:
    struct History
    {
        float first = 0, second = 0; // the sections' last outputs
    };

    void updateCoefficient()
    {
        mCutoff = value<float>(0);
        mAlpha = 1 - onePoleHighpassFactor(mCutoff, float(mSystem->mDSPSampleRate));
    }

    float mCutoff = 0; // what alpha was made for
    float mAlpha = 1;
    History mHistory[ZIRK_MAX_CHANNEL_WIDTH];
    DenormalGuard mGuard;
};

constinit const BuiltInUnit kLowpassSimpleUnit = effectUnit<DSPLowpassSimple>();
