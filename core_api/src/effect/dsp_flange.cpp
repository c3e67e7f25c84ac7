// Flange: mixes the signal with a copy whose short delay is modulated. All channels have the same delay.
#include "effect/swept_delay.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_FLANGE_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_FLANGE_MIX, "Mix", "%", 0, 100, 50,
                   "Percentage of wet signal in mix.  0.0 to 100.0. Default = 50.0."),
    floatParameter(ZIRK_DSP_FLANGE_DEPTH, "Depth", "", 0.01f, 1, 1, "Flange depth.  0.01 to 1.0.  Default = 1.0."),
    floatParameter(ZIRK_DSP_FLANGE_RATE, "Rate", "Hz", 0, 20, 0.1f,
                   "Flange speed in Hz.  0.0 to 20.0.  Default = 0.1."));

class DSPFlange final : public SweptEffect<DSPFlange, kParameters, 20 /* ms */>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Flange", ZIRK_DSP_TYPE_FLANGE};

    const char *floatFormat(int index) const { return index == ZIRK_DSP_FLANGE_MIX ? "%.1f" : "%.02f"; }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        ZIRK_TRY(beginBlock(channels));
        mMix.rampTo(value<float>(ZIRK_DSP_FLANGE_MIX) * 0.01f);

        mDelay.process(in, frames,
                       [&](uint32_t frame)
                       {
                           mDelay.approachTargetDepth(1.0f / 64); // by at most 1/64 frame
                           const float tapPosition = mDelay.tapPosition(0), wet = mMix.next(), dry = 1 - wet;
                           for (int channel = 0; channel < channels; ++channel)
                           {
                               const uint32_t index = frame * channels + channel;
                               out[index] = in[index] * dry + mDelay.readTap(tapPosition, channel) * wet;
                           }
                       });
        return ZIRK_OK;
    }

    void applyParameters()
    {
        const float depth = value<float>(ZIRK_DSP_FLANGE_DEPTH), sampleRate = float(mSystem->mDSPSampleRate);
        mDelay.mTargetDepth = std::max(kMinDepth, sampleRate * depth * 0.04f * (depth * 0.5f));
        mDelay.mPhaseStep = value<float>(ZIRK_DSP_FLANGE_RATE) / sampleRate;
    }

private:
    static constexpr float kMinDepth = 4; // frames
};

constinit const BuiltInUnit kFlangeUnit = effectUnit<DSPFlange>();
