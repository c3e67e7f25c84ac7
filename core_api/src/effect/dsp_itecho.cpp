// IT Echo: the echo of tracker music, with separate delays for the left and the right channel. Other channels pass
// through unchanged.
#include "dsp/decibels.h"
#include "effect/delay_ring.h"
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_ITECHO_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_ITECHO_WET_DRY_MIX, "WetDryMix", "", 0, 100, 50,
                   "Ratio of wet (processed) signal to dry (unprocessed) signal. Must be in the range from 0.0 through "
                   "100.0 (all wet). The default value is 50."),
    floatParameter(
        ZIRK_DSP_ITECHO_FEEDBACK, "Feedback", "%", 0, 100, 50,
        "Percentage of output fed back into input, in the range from 0.0 through 100.0. The default value is "
        "50."),
    floatParameter(
        ZIRK_DSP_ITECHO_LEFT_DELAY, "LeftDelay", "ms", 1, 2000, 500,
        "Delay for left channel, in milliseconds, in the range from 1.0 through 2000.0. The default value is "
        "500 ms."),
    floatParameter(ZIRK_DSP_ITECHO_RIGHT_DELAY, "RightDelay", "ms", 1, 2000, 500,
                   "Delay for right channel, in milliseconds, in the range from 1.0 through 2000.0. The default value "
                   "is 500 ms."),
    floatParameter(ZIRK_DSP_ITECHO_PAN_DELAY, "PanDelay", "", 0, 1, 0,
                   "Value that specifies whether to swap left and right delays with each successive echo. The default "
                   "value is zero, meaning no swap. Possible values are defined as 0.0 (equivalent to FALSE) and 1.0 "
                   "(equivalent to TRUE)."));

class DSPITEcho final : public Effect<DSPITEcho, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK IT Echo", ZIRK_DSP_TYPE_ITECHO};

    const char *floatFormat(int index) const
    {
        if (index == ZIRK_DSP_ITECHO_PAN_DELAY)
            return value<float>(ZIRK_DSP_ITECHO_PAN_DELAY) != 0 ? "on" : "off";
        return index == ZIRK_DSP_ITECHO_LEFT_DELAY || index == ZIRK_DSP_ITECHO_RIGHT_DELAY ? "%.02f" : "%.1f";
    }
    // PanDelay has no effect on the sound. It exists because tracker modules set it, and is stored as 0 or 1.
    float limitValue(int index, float value) const
    {
        return index == ZIRK_DSP_ITECHO_PAN_DELAY ? value >= 0.5f : value;
    }

    ZIRK_RESULT allocateFor(int index, float value)
    {
        if (index != ZIRK_DSP_ITECHO_LEFT_DELAY && index != ZIRK_DSP_ITECHO_RIGHT_DELAY)
            return ZIRK_OK;
        return mDelayLine[index - ZIRK_DSP_ITECHO_LEFT_DELAY].reserve(
            toUInt32(value * mSystem->mDSPSampleRate * 0.001f) + 1, 1);
    }

    void onSoundStart()
    {
        for (int line = 0; line < 2; ++line)
        {
            mWet[line].skipNextRamp();
            mFeedback[line].skipNextRamp();
        }
        applyDelays(/*isInMidSound*/ false);
    }
    void onReset() { mTail.clear(); }

    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        const float delayMs =
            std::max(value<float>(ZIRK_DSP_ITECHO_LEFT_DELAY), value<float>(ZIRK_DSP_ITECHO_RIGHT_DELAY));
        return mTail.processQuery(
            inputsIdle, frames, linearToDecibels(value<float>(ZIRK_DSP_ITECHO_WET_DRY_MIX) * 0.01f),
            value<float>(ZIRK_DSP_ITECHO_FEEDBACK) * 0.01f, delayMs * 0.001f * mSystem->mDSPSampleRate);
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (value<float>(ZIRK_DSP_ITECHO_LEFT_DELAY) != mDelayMs[0] ||
            value<float>(ZIRK_DSP_ITECHO_RIGHT_DELAY) != mDelayMs[1])
        {
            applyDelays(/*isInMidSound*/ true);
            smoothJump(); // the old echoes fade out
        }
        if (channels > 2)
            std::copy_n(in, frames * channels, out);

        for (int channel = 0; channel < std::min(channels, 2); ++channel)
        {
            DelayRing<float> &line = mDelayLine[channel];
            bool wasCleared = false;
            ZIRK_TRY(line.beginBlock(1, &wasCleared));
            mWet[channel].rampTo(value<float>(ZIRK_DSP_ITECHO_WET_DRY_MIX) * 0.01f);
            mFeedback[channel].rampTo(value<float>(ZIRK_DSP_ITECHO_FEEDBACK) * 0.01f);
            const auto delayFrames = uint32_t(mDelayMs[channel] * mSystem->mDSPSampleRate) / 1000;
            for (uint32_t i = channel; i < frames * channels; i += channels, line.advance())
            {
                const float input = in[i], wet = mWet[channel].next(), delayed = *line.frameAgo(delayFrames);
                *line.currentFrame() = mFeedback[channel].next() * delayed + input;
                out[i] = wet * delayed + (1 - wet) * input;
            }
        }
        return ZIRK_OK;
    }

private:
    // Clears both delay lines, and applies the delays that the host has set.
    void applyDelays(bool isInMidSound)
    {
        for (int line = 0; line < 2; ++line)
        {
            mDelayMs[line] = value<float>(ZIRK_DSP_ITECHO_LEFT_DELAY + line);
            mDelayLine[line].clear(isInMidSound);
        }
    }

    DelayRing<float> mDelayLine[2];
    GainRamp mWet[2], mFeedback[2];
    float mDelayMs[2] = {};
    EchoTail mTail;
};

constinit const BuiltInUnit kITEchoUnit = effectUnit<DSPITEcho>();
