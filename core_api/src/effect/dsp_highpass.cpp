// Highpass: one resonant second-order section. Changes glide from frame to frame.
#include "effect/filter.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable(
    floatParameter("Cutoff freq", "hz", 10, 22000, 5000,
                   "Highpass cutoff frequency in hz.   10.0 to 22000.0.  Default = 5000.0."),
    floatParameter("Resonance", "", 1, 10, 1, "Highpass resonance Q value. 1.0 to 10.0.  Default = 1.0."));

class DSPHighpass final : public GlidingFilter<DSPHighpass, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Highpass", ZIRK_DSP_TYPE_HIGHPASS};

    void clear() { std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, StateHistory{}); }
    void forget() { clear(); }

    void renderAtTop(const float *, float *out, uint32_t frames, int channels)
    {
        std::fill_n(out, frames * channels, 0.0f);
        if (frames)
            std::fill_n(mHistory, channels, StateHistory{});
    }

    void updateCoefficients()
    {
        const float damping = 1 / mResonance;
        mFilter = StateFilter(mCutoff * kTwoPi / mSystem->mDSPSampleRate, damping, -damping, -1);
    }

    void filter(const float *in, float *out, uint32_t frames, int channels)
    {
        const StateFilter filter = mFilter;
        filterFrames(in, out, frames, channels, mGuard,
                     [&](int channel, float x) { return mHistory[channel].next(filter, x); });
    }

private:
    StateFilter mFilter;
    StateHistory mHistory[ZIRK_MAX_CHANNEL_WIDTH];
    DenormalGuard mGuard;
};

constinit const BuiltInUnit kHighpassUnit = effectUnit<DSPHighpass>();
