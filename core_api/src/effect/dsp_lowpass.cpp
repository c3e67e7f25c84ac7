// Lowpass: fourth order, two resonant sections one after the other. Changes glide from frame to frame.
#include "effect/filter.h"
#include "effect/units.h"

#include <numbers>

static constexpr auto kParameters = parameterTable(
    floatParameter("Cutoff freq", "hz", 10, 22000, 5000,
                   "Lowpass cutoff frequency in hz.   1.0 to output 22000.0.  Default = 5000.0."),
    floatParameter("Resonance", "", 1, 10, 1, "Lowpass resonance Q value. 1.0 to 10.0.  Default = 1.0."));

class DSPLowpass final : public GlidingFilter<DSPLowpass, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Lowpass", ZIRK_DSP_TYPE_LOWPASS};

    void clear() { std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, History{}); }
    void forget() { clear(); }

    void renderAtTop(const float *in, float *out, uint32_t frames, int channels)
    {
        std::copy_n(in, frames * channels, out);
    }

    // Each section is 1 / (s^2 + damping s + 1) at the cutoff, brought to samples by the bilinear transform.
    void updateCoefficients()
    {
        static constexpr double kDamping[2] = {0.765367, 1.847759}; // the two factors of a Butterworth filter

        const double rate = mSystem->mDSPSampleRate;
        const double w = 2 * rate * std::tan(std::numbers::pi * mCutoff / rate);
        const double square = 4 * rate * rate / (w * w);
        mGain = 1;
        for (int i = 0; i < 2; ++i)
        {
            const double damping = 2 * kDamping[i] / mResonance * rate / w;
            const double denominator = 1 + damping + square;
            mSection[i].p1 = (2 - 2 * square) / denominator;
            mSection[i].p2 = (1 - damping + square) / denominator;

            // What a section remembers is scaled by its gain.
            const double gain = 1 / denominator;
            if (mSectionGain[i] != 0)
                for (History &history : mHistory)
                    history.h[i] *= gain / mSectionGain[i];
            mSectionGain[i] = gain;
            mGain *= gain;
        }
    }

    void filter(const float *in, float *out, uint32_t frames, int channels)
    {
        const Section first = mSection[0], second = mSection[1];
        filterFrames(in, out, frames, channels, mGuard,
                     [&](int channel, float x)
                     {
                         double(&h)[4] = mHistory[channel].h;
                         const double w1 = mGain * x - first.p1 * h[0] - first.p2 * h[1];
                         const double y1 = w1 + 2 * h[0] + h[1];
                         const double w2 = y1 - second.p1 * h[2] - second.p2 * h[3];
                         const double y2 = w2 + 2 * h[2] + h[3];
                         h[1] = h[0];
                         h[0] = w1;
                         h[3] = h[2];
                         h[2] = w2;
                         return float(y2);
                     });
    }

private:
    // Doubles: a low cutoff at a high rate lies in the last digits of the coefficients.
    struct History
    {
        double h[4] = {}; // the first section's last two states, then the second's
    };
    struct Section
    {
        double p1, p2;
    };

    History mHistory[ZIRK_MAX_CHANNEL_WIDTH];
    Section mSection[2] = {};
    double mSectionGain[2] = {1, 1};
    double mGain = 1;
    DenormalGuard mGuard;
};

constinit const BuiltInUnit kLowpassUnit = effectUnit<DSPLowpass>();
