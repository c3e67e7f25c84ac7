// IT Lowpass: the two-pole resonant filter that the instruments of tracker modules use. Its resonance has the scale of
// these modules, from 1 to 127.
#include "effect/filter.h"
#include "effect/lowpass_it.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_ITLOWPASS_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ, "Cutoff freq", "hz", 1, 22000, 5000,
                   "Lowpass cutoff frequency in hz.  1.0 to 22000.0.  Default = 5000.0"),
    floatParameter(ZIRK_DSP_ITLOWPASS_RESONANCE, "Resonance", "", 1, 127, 1,
                   "Lowpass resonance Q value. 0.0 to 127.0.  Default = 1.0"));

// The 2 tells this class apart from DSPLowpass, the lowpass of fourth order.
class DSPLowpass2 final : public Effect<DSPLowpass2, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK IT Lowpass", ZIRK_DSP_TYPE_ITLOWPASS};

    void onSoundStart() { std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, ITLowpassHistory{}); }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (mCutoff != value<float>(ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ) ||
            mResonance != value<float>(ZIRK_DSP_ITLOWPASS_RESONANCE))
            updateCoefficients();

        if (mFilter.gain == 0) // no frequency passes the filter
        {
            std::fill_n(out, frames * channels, 0.0f);
            std::fill_n(mHistory, channels, ITLowpassHistory{});
            return ZIRK_OK;
        }
        filterFrames(in, out, frames, channels, mDenormalGuard,
                     [this](int channel, float input) { return mHistory[channel].next(mFilter, input); });
        return ZIRK_OK;
    }

private:
    void updateCoefficients()
    {
        const float cutoff = value<float>(ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ);
        for (ITLowpassHistory &history : mHistory)
            history.adaptToCutoff(mCutoff, cutoff);
        mCutoff = cutoff;
        mResonance = value<float>(ZIRK_DSP_ITLOWPASS_RESONANCE);
        mFilter = ITLowpass(mCutoff, mResonance, float(mSystem->mDSPSampleRate));
    }

    float mCutoff = 0; // the parameters for which mFilter was computed
    float mResonance = 0;
    ITLowpass mFilter;
    ITLowpassHistory mHistory[ZIRK_MAX_CHANNEL_WIDTH];
    DenormalGuard mDenormalGuard;
};

constinit const BuiltInUnit kLowpassITUnit = effectUnit<DSPLowpass2>();
