// Limiter: no output sample is above the ceiling. Quiet sound can be amplified, up to the ceiling. The gain depends on
// an envelope of the input, which jumps to each peak and decays after it. Each channel has its own envelope, or all
// channels share one.
#include "dsp/decibels.h"
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "effect/units.h"

#include <algorithm>

static constexpr auto kParameters = parameterTable<ZIRK_DSP_LIMITER_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_LIMITER_RELEASE_TIME, "Release Time", "ms", 1, 1000, 10,
                   "Time to return the gain reduction to full in ms.  0.0 to 1000.0. Default = 10.0."),
    floatParameter(ZIRK_DSP_LIMITER_CEILING, "Ceiling", "dB", -12, 0, 0,
                   "Maximum level of the output signal in dB.  -12.0 to 0.0.  Default = 0.0."),
    floatParameter(ZIRK_DSP_LIMITER_MAXIMIZER_GAIN, "Maximizer Gain", "dB", 0, 12, 0,
                   "Maximum amplification allowed in dB.  0.0 to 12.0.  Default = 0.0. 0.0 = no amplifaction, higher "
                   "values allow more boost."),
    boolParameter(ZIRK_DSP_LIMITER_LINKED_MODE, "Linked mode", "", false,
                  "Input signal channels [TRUE = summed together, FALSE = use each channel separately].  Default = "
                  "FALSE."));

class DSPLimiter final : public Effect<DSPLimiter, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Limiter", ZIRK_DSP_TYPE_LIMITER};

    const char *boolText(int, bool value) const { return value ? "Linked" : "Independent"; }

    ZIRK_RESULT prepare()
    {
        onReset();
        return ZIRK_OK;
    }

    // Lets the envelope decay as far as it would have decayed if the unit had not been idle.
    void onSoundStart()
    {
        const float decayFactor = std::pow(decayPerFrame(), idleFrames());
        for (float &peak : mPeakEnvelope)
            peak *= decayFactor;
        mCurveRamp.skipNextRamp();
    }
    void onReset() { std::fill_n(mPeakEnvelope, ZIRK_MAX_CHANNEL_WIDTH, 1.0f); }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        const float decayFactor = decayPerFrame();
        mCurveRamp.rampTo({decibelsToLinear(value<float>(ZIRK_DSP_LIMITER_CEILING)),
                           decibelsToLinear(value<float>(ZIRK_DSP_LIMITER_MAXIMIZER_GAIN))});
        const bool isLinked = value<bool>(ZIRK_DSP_LIMITER_LINKED_MODE);

        forChannels(channels,
                    [&](auto count)
                    {
                        for (uint32_t frame = 0; frame < frames; ++frame, in += count, out += count)
                        {
                            for (int channel = 0; channel < (isLinked ? 1 : count); ++channel)
                                mPeakEnvelope[channel] *= decayFactor;
                            for (int channel = 0; channel < count; ++channel)
                            {
                                float &peak = mPeakEnvelope[isLinked ? 0 : channel];
                                peak = std::max(peak, std::fabs(in[channel]));
                                out[channel] = in[channel] * mCurveRamp.gainAt(peak);
                            }
                            mCurveRamp.advance();
                        }
                    });
        if (isLinked) // so that the envelopes continue if the channels are unlinked later
            std::fill_n(mPeakEnvelope + 1, channels - 1, mPeakEnvelope[0]);
        return ZIRK_OK;
    }

private:
    // The gain for each value of the envelope.
    struct Curve
    {
        float ceiling = 0, maxGain = 0;

        float gainAt(float peak) const { return std::min(ceiling / peak, maxGain); }
        bool operator==(const Curve &) const = default;
    };
    // The factor by which the envelope decays in each frame.
    float decayPerFrame() const
    {
        const float releaseSeconds = value<float>(ZIRK_DSP_LIMITER_RELEASE_TIME) * 0.001f;
        return releaseSeconds / (1.0f / mSystem->mDSPSampleRate + releaseSeconds);
    }

    // Starts at full scale, so the gain rises slowly at first. Only the first envelope is in use while the channels are
    // linked.
    float mPeakEnvelope[ZIRK_MAX_CHANNEL_WIDTH];
    CurveRamp<Curve> mCurveRamp;
};

constinit const BuiltInUnit kLimiterUnit = effectUnit<DSPLimiter>();
