// Normalize: amplifies quiet passages towards full scale. The gain is 1 / peak. The peak jumps up to each louder
// sample, and then falls in a straight line.
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "effect/units.h"

#include <algorithm>
#include <cmath>

static constexpr auto kParameters = parameterTable<ZIRK_DSP_NORMALIZE_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_NORMALIZE_FADE_IN_TIME, "Fade in time", "seconds", 0, 20000, 5000,
                   "Time to ramp the signal to full gain in ms.  0.0 to 20000.0. Default = 5000.0."),
    floatParameter(ZIRK_DSP_NORMALIZE_THRESHOLD, "Threshold", "", 0, 1, 0.1f,
                   "Lower volume range threshold to ignore.  0.0 to 1.0.  Default = 0.1.  Raise higher to stop "
                   "amplification of very quiet signals."),
    floatParameter(ZIRK_DSP_NORMALIZE_MAXIMUM_AMP, "Maximum amp", "x", 0, 100000, 20,
                   "Maximum amplification allowed.  1.0 to 100000.0.  Default = 20.0.  1.0 = no amplifaction, higher "
                   "values allow more boost."));

class DSPNormalize final : public Effect<DSPNormalize, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Normalize", ZIRK_DSP_TYPE_NORMALIZE};

    void onSoundStart()
    {
        mThreshold.skipNextRamp();
        mCurveRamp.skipNextRamp();
    }
    void onReset() { mPeak = 1; }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        const float fadeMs = value<float>(ZIRK_DSP_NORMALIZE_FADE_IN_TIME);
        mThreshold.rampTo(value<float>(ZIRK_DSP_NORMALIZE_THRESHOLD));
        mCurveRamp.rampTo({value<float>(ZIRK_DSP_NORMALIZE_MAXIMUM_AMP)});
        // By how much the peak falls in each frame.
        const float peakDecrease = fadeMs == 0 ? 1 : 1000 / (mSystem->mDSPSampleRate * fadeMs);
        for (uint32_t frame = 0; frame < frames; ++frame, in += channels, out += channels)
        {
            mPeak = std::max(mPeak - peakDecrease, mThreshold.next());
            for (int channel = 0; channel < channels; ++channel)
                mPeak = std::max(mPeak, std::fabs(in[channel]));
            const float gain = mCurveRamp.gainAt(mPeak);
            mCurveRamp.advance();
            for (int channel = 0; channel < channels; ++channel)
                out[channel] = in[channel] * gain;
        }
        return ZIRK_OK;
    }

private:
    // The gain for each value of the peak.
    struct Curve
    {
        float maxGain = 0;

        float gainAt(float peak) const { return std::min(1 / peak, maxGain); }
        bool operator==(const Curve &) const = default;
    };

    float mPeak = 1;     // at first, full scale: the sound starts with a gain of 1
    GainRamp mThreshold; // the lowest value of mPeak
    CurveRamp<Curve> mCurveRamp;
};

constinit const BuiltInUnit kNormalizeUnit = effectUnit<DSPNormalize>();
