// IT Lowpass: the two-pole resonant filter that tracker instruments use, with its resonance from 1 to 127.
#include "effect/filter.h"
#include "effect/units.h"

enum
{
    CUTOFF,
    RESONANCE
};

static constexpr auto kParameters = parameterTable(
    floatParameter("Cutoff freq", "hz", 1, 22000, 5000,
                   "Lowpass cutoff frequency in hz.  1.0 to 22000.0.  Default = 5000.0"),
    floatParameter("Resonance", "", 1, 127, 1, "Lowpass resonance Q value. 0.0 to 127.0.  Default = 1.0"));

class DSPLowpass2 final : public Effect<DSPLowpass2, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK IT Lowpass", ZIRK_DSP_TYPE_ITLOWPASS};

    ZIRK_RESULT start()
    {
        updateCoefficients();
        return ZIRK_OK;
    }
    void clear() { std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, History{}); }
    void forget() { clear(); }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (mCutoff != value<float>(CUTOFF) || mResonance != value<float>(RESONANCE))
            updateCoefficients();

        if (mGain == 0) // lets nothing through
        {
            std::fill_n(out, frames * channels, 0.0f);
            std::fill_n(mHistory, channels, History{});
            return ZIRK_OK;
        }
        filterFrames(in, out, frames, channels, mGuard,
                     [this](int channel, float x)
                     {
                         History &history = mHistory[channel];
                         const float y = mGain * x + mFeedback1 * history.y1 + mFeedback2 * history.y2;
                         history.y2 = history.y1;
                         return history.y1 = y;
                     });
        return ZIRK_OK;
    }

private:
    struct History
    {
        float y1 = 0, y2 = 0; // the last two outputs
    };

    void updateCoefficients()
    {
        // What was a gentle slope to a high cutoff is an enormous one to a low one.
        const float cutoff = value<float>(CUTOFF);
        if (cutoff < mCutoff)
            for (History &history : mHistory)
                history.y2 = history.y1 - (history.y1 - history.y2) * (cutoff / mCutoff);
        mCutoff = cutoff;
        mResonance = value<float>(RESONANCE);

        const float w = kTwoPi / mSystem->mDSPSampleRate * mCutoff;
        const float damping = std::pow(10.0f, mResonance * -0.009375f);
        const float d = (2 * damping - std::min((1 - 2 * damping) * w, 2.0f)) / w;
        const float e = 1 / (w * w);
        const float gain = 1 / (1 + d + e);
        mFeedback1 = (e + d + e) * gain;
        mFeedback2 = -(gain * e);
        mGain = gain < 0.00001f ? 0 : gain;
    }

    float mCutoff = 0; // what the coefficients were made for
    float mResonance = 0;
    float mGain = 0;
    float mFeedback1 = 0;
    float mFeedback2 = 0;
    History mHistory[ZIRK_MAX_CHANNEL_WIDTH];
    DenormalGuard mGuard;
};

constinit const BuiltInUnit kLowpassITUnit = effectUnit<DSPLowpass2>();
