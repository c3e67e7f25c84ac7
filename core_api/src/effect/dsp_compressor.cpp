// Compressor: above the threshold, the output rises by only 1 / ratio dB for each dB of the input. The unit measures
// the energy of the input or of a sidechain, for all channels together or for each channel by itself.
#include "dsp/decibels.h"
#include "effect/effect.h"
#include "effect/envelope.h"
#include "effect/gain_ramp.h"
#include "effect/sidechain.h"
#include "effect/units.h"

#include <algorithm>

static constexpr auto kParameters = parameterTable<ZIRK_DSP_COMPRESSOR_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_COMPRESSOR_THRESHOLD, "Threshold", "dB", -60, 0, 0,
                   "Compressor threshold [-60dB, 0dB]  Default = 0dB."),
    floatParameter(ZIRK_DSP_COMPRESSOR_RATIO, "Ratio", "", 1, 50, 2.5f, "Compressor ratio. [1,50]  Default = 2.5."),
    floatParameter(ZIRK_DSP_COMPRESSOR_ATTACK, "Attack", "ms", 0.1f, 500, 20,
                   "Compressor attack time. [0.1ms,500ms]  Default = 20ms."),
    floatParameter(ZIRK_DSP_COMPRESSOR_RELEASE, "Release", "ms", 10, 5000, 200,
                   "Compressor release time. [10ms,5000ms]  Default = 200ms."),
    floatParameter(ZIRK_DSP_COMPRESSOR_MAKE_UP_GAIN, "Make up gain", "dB", -30, 30, 0,
                   "Compressor make up gain [-30dB, 30dB]  Default = 0dB."),
    dataParameter(ZIRK_DSP_COMPRESSOR_USE_SIDECHAIN, "Use sidechain", "", ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN,
                  "Analyse the sidechain signal instead of the input signal."),
    boolParameter(ZIRK_DSP_COMPRESSOR_LINKED, "Linked", "", true,
                  "Input signal channels [TRUE = summed together, FALSE = use each channel separately].  Default = "
                  "TRUE."));

class DSPCompressor final : public Effect<DSPCompressor, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Compressor", ZIRK_DSP_TYPE_COMPRESSOR};

    const char *boolText(int, bool value) const { return value ? "TRUE" : "FALSE"; }

    ZIRK_RESULT setData(int, const void *data, uint32_t length) { return mSidechain.set(data, length); }
    ZIRK_RESULT getData(int, void **data, uint32_t *length, char *text) { return mSidechain.get(data, length, text); }

    // Lets the envelopes fall as far as they would have fallen if the unit had not been idle.
    void onSoundStart()
    {
        const float releaseCoefficient =
                        smoothingCoefficient(value<float>(ZIRK_DSP_COMPRESSOR_RELEASE), mSystem->mDSPSampleRate),
                    frames = idleFrames();
        const float decay = std::pow(1 - releaseCoefficient, frames);
        for (Envelope<float> &envelope : mEnvelope)
            envelope.skipSilence(releaseCoefficient, frames, decay);
        mCurveRamp.skipNextRamp();
    }
    void onReset() { std::fill_n(mEnvelope, ZIRK_MAX_CHANNEL_WIDTH, Envelope<float>{}); }

    // The unit is idle as soon as its inputs are.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t) { return inputsIdle ? ZIRK_ERR_DSP_SILENCE : ZIRK_OK; }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        const float attackCoefficient =
            smoothingCoefficient(value<float>(ZIRK_DSP_COMPRESSOR_ATTACK), mSystem->mDSPSampleRate);
        const float releaseCoefficient =
            smoothingCoefficient(value<float>(ZIRK_DSP_COMPRESSOR_RELEASE), mSystem->mDSPSampleRate);
        mCurveRamp.rampTo({std::pow(10.0f, value<float>(ZIRK_DSP_COMPRESSOR_THRESHOLD) * 0.1f),
                           0.5f / value<float>(ZIRK_DSP_COMPRESSOR_RATIO) - 0.5f,
                           decibelsToLinear(value<float>(ZIRK_DSP_COMPRESSOR_MAKE_UP_GAIN))});
        // The signal whose level sets the gain.
        const float *key = mSidechain.isOn() && mState.sidechaindata ? mState.sidechaindata : in;

        // Updates the envelope with the energy of one frame, and returns the gain for this frame.
        const auto nextGain = [&](Envelope<float> &envelope, float energy)
        {
            envelope.update(energy, energy > envelope.twiceSmoothed ? attackCoefficient : releaseCoefficient);
            return mCurveRamp.gainAt(envelope.twiceSmoothed);
        };
        const bool isLinked = value<bool>(ZIRK_DSP_COMPRESSOR_LINKED);
        forChannels(channels,
                    [&](auto count)
                    {
                        for (uint32_t frame = 0; frame < frames; ++frame, in += count, out += count, key += count)
                        {
                            float gain = 0;
                            if (isLinked)
                            {
                                float energy = 0;
                                for (int channel = 0; channel < count; ++channel)
                                    energy += key[channel] * key[channel];
                                gain = nextGain(mEnvelope[0], energy);
                            }
                            for (int channel = 0; channel < count; ++channel)
                                out[channel] =
                                    in[channel] *
                                    (isLinked ? gain : nextGain(mEnvelope[channel], key[channel] * key[channel]));
                            mCurveRamp.advance();
                        }
                    });
        if (isLinked) // if the channels are unlinked later, each one continues with this envelope
            std::fill_n(mEnvelope + 1, channels - 1, mEnvelope[0]);
        return ZIRK_OK;
    }

private:
    // The gain for each level of the signal.
    struct Curve
    {
        // `threshold` is an energy, that is squared amplitude. For an amplitude, the exponent would be 1 / ratio - 1.
        // For an energy, it is half of that.
        float threshold = 1, exponent = 0, makeUp = 1;

        float gainAt(float energy) const
        {
            return energy > threshold ? makeUp * std::pow(energy / threshold, exponent) : makeUp;
        }
        bool operator==(const Curve &) const = default;
    };
    Envelope<float> mEnvelope[ZIRK_MAX_CHANNEL_WIDTH]; // only the first is in use while the channels are linked
    CurveRamp<Curve> mCurveRamp;
    SidechainSwitch mSidechain;
};

constinit const BuiltInUnit kCompressorUnit = effectUnit<DSPCompressor>();
