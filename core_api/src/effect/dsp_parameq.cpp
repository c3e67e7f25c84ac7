// ParamEQ: lifts or lowers a band around one frequency. The band changes by twice the gain parameter's decibels, which
// stored settings rely on.
#include "effect/filter.h"
#include "effect/units.h"

enum
{
    CENTER,
    BANDWIDTH,
    GAIN
};

static constexpr auto kParameters = parameterTable(
    floatParameter("Center freq", "Hz", 20, 22000, 8000, "Frequency center.  20.0 to 22000.0.  Default = 8000.0."),
    floatParameter("Octave range", "Octaves", 0.2f, 5, 1,
                   "Octave range around the center frequency to filter.  0.2 to 5.0.  Default = 1.0."),
    floatParameter("Frequency gain", "dB", -30, 30, 0, "Frequency Gain.  -30.0 to 30.0.  Default = 1.0."));

class DSPParamEQ final : public Effect<DSPParamEQ, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK ParamEQ", ZIRK_DSP_TYPE_PARAMEQ};

    float limit(int index, float value) const
    {
        return index == CENTER ? std::min(value, mSystem->mDSPSampleRate * 0.5f - 100) : value;
    }
    ZIRK_RESULT start()
    {
        updateCoefficients();
        return ZIRK_OK;
    }
    void clear() { std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, StateHistory{}); }
    void forget() { clear(); }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (mCenter != value<float>(CENTER) || mBandwidth != value<float>(BANDWIDTH) || mGain != value<float>(GAIN))
            updateCoefficients();

        const StateFilter filter = mFilter;
        filterFrames(in, out, frames, channels,
                     [&](int channel, float x) { return mHistory[channel].next(filter, x); });
        return ZIRK_OK;
    }

private:
    void updateCoefficients()
    {
        mCenter = value<float>(CENTER);
        mBandwidth = value<float>(BANDWIDTH);
        mGain = value<float>(GAIN);

        // (s^2 + bandwidth gain s + 1) / (s^2 + bandwidth / gain s + 1)
        const float gain = std::pow(10.0f, mGain * 0.05f), damping = mBandwidth / gain;
        mFilter = StateFilter(mCenter * kTwoPi / mSystem->mDSPSampleRate, damping, mBandwidth * gain - damping, 0);
    }

    float mCenter = 0; // what the coefficients were made for
    float mBandwidth = 0;
    float mGain = 0;
    StateFilter mFilter;
    StateHistory mHistory[ZIRK_MAX_CHANNEL_WIDTH];
};

constinit const BuiltInUnit kParamEQUnit = effectUnit<DSPParamEQ>();
