// Chorus: adds to each channel a copy of itself with a slowly modulated delay. The copies come from three voices, whose
// modulations are a quarter of a cycle apart. Neighbouring channels use different voices. The Mix parameter fades in
// one voice after another.
#include "effect/swept_delay.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_CHORUS_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_CHORUS_MIX, "Mix", "%", 0, 100, 100,
                   "Volume of original signal to pass to output.  0.0 to 100.0. Default = 100."),
    floatParameter(ZIRK_DSP_CHORUS_RATE, "Rate", "Hz", 0, 20, 0.8f,
                   "Chorus modulation rate in Hz.  0.0 to 20.0.  Default = 0.8 Hz."),
    floatParameter(ZIRK_DSP_CHORUS_DEPTH, "Depth", "%", 0, 100, 3,
                   "Chorus modulation depth.  0.0 to 100.0.  Default = 3.0."));

class DSPChorus final : public SweptEffect<DSPChorus, kParameters, 100 /* ms */>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Chorus", ZIRK_DSP_TYPE_CHORUS};

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        ZIRK_TRY(beginBlock(channels));
        mMix.rampTo(value<float>(ZIRK_DSP_CHORUS_MIX));
        updateGains(mMix.next());

        mDelay.process(in, frames,
                       [&](uint32_t frame)
                       {
                           if (mMix.isMoving())
                               updateGains(mMix.next());
                           mDelay.approachTargetDepth(1.0f / 32); // by at most 1/32 frame
                           float tapPosition[kVoices];
                           for (int voice = 0; voice < std::min(channels, kVoices); ++voice)
                               tapPosition[voice] = mDelay.tapPosition(kVoicePhase[voice]);
                           for (int channel = 0; channel < channels; ++channel)
                           {
                               const int voice = channel % kVoices;
                               const uint32_t index = frame * channels + channel;
                               out[index] = in[index] * mDryGain +
                                            mDelay.readTap(tapPosition[voice], channel) * mVoiceGain[voice];
                           }
                       });
        return ZIRK_OK;
    }

    void applyParameters()
    {
        const float depth = value<float>(ZIRK_DSP_CHORUS_DEPTH), sampleRate = float(mSystem->mDSPSampleRate);
        mDelay.mTargetDepth = sampleRate * depth * (depth * 1e-5f); // in frames; a tenth of a second at most
        mDelay.mPhaseStep = value<float>(ZIRK_DSP_CHORUS_RATE) / sampleRate;
    }

private:
    static constexpr int kVoices = 3;
    static constexpr float kVoicePhase[kVoices] = {0, 0.25f, 0.5f}; // cycles

    // `mix` is in percent. The first voice reaches its full level at 50 %, the second at 75 %, the third at 100 %. The
    // dry signal gets quieter meanwhile, and mDryGain also scales the voices.
    void updateGains(float mix)
    {
        mDryGain = 200 / (mix + 200);
        mVoiceGain[0] = std::clamp(2 * mix, 0.0f, 100.0f) * 0.01f * mDryGain;
        mVoiceGain[1] = std::clamp(4 * mix - 200, 0.0f, 100.0f) * 0.01f * mDryGain;
        mVoiceGain[2] = std::clamp(4 * mix - 300, 0.0f, 100.0f) * 0.01f * mDryGain;
    }

    float mDryGain = 1;
    float mVoiceGain[kVoices] = {};
};

constinit const BuiltInUnit kChorusUnit = effectUnit<DSPChorus>();
