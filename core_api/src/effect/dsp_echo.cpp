// Echo: repeats the signal again and again after a delay, each time quieter. The delay line has 16-bit samples. When
// the delay parameter changes, the unit crossfades, glides or jumps to the new delay.
#include "dsp/decibels.h"
#include "effect/delay_ring.h"
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "effect/units.h"

enum ChangeMode
{
    FADE, // crossfades
    LERP, // glides
    NONE  // jumps
};

static constexpr auto kParameters = parameterTable<ZIRK_DSP_ECHO_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_ECHO_DELAY, "Delay", "ms", 1, 5000, 500, "Echo delay in ms.  1 to 5000.  Default = 500."),
    floatParameter(ZIRK_DSP_ECHO_FEEDBACK, "Feedback", "%", 0, 100, 50,
                   "Echo decay per delay.  0 to 100.  100.0 = No decay, 0.0 = total decay.  Default = 50.0"),
    floatParameter(ZIRK_DSP_ECHO_DRY_LEVEL, "DryLevel", "dB", -80, 10, 0,
                   "Volume of original signal to pass to output.  -80.0f to 10.0f. Default = 0.0."),
    floatParameter(ZIRK_DSP_ECHO_WET_LEVEL, "WetLevel", "dB", -80, 10, 0,
                   "Volume of echo delay signal to pass to output.  -80.0f to 10.0f. Default = 0.0."),
    intParameter(ZIRK_DSP_ECHO_DELAY_CHANGE_MODE, "DelayChangeMode", "", FADE, 3, FADE,
                 "Method of smoothing delay value changes. Fade = For large delay changes. Lerp = For small delay "
                 "changes. None = No smoothing. Default = Fade"));

class DSPEcho final : public Effect<DSPEcho, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Echo", ZIRK_DSP_TYPE_ECHO};

    const char *floatFormat(int index) const { return index == ZIRK_DSP_ECHO_DELAY ? "%.02f" : "%.1f"; }

    ZIRK_RESULT allocateFor(int index, float value)
    {
        if (index != ZIRK_DSP_ECHO_DELAY)
            return ZIRK_OK;
        constexpr uint32_t kSpareFrames = 128; // a gliding delay also reads the frame after its position
        // Rounds up to half a second, so that the old echoes are still there when the host raises the delay a little.
        const uint32_t halfSecond = uint32_t(mSystem->mDSPSampleRate) / 2;
        const uint32_t neededFrames = delayFrames(value) + kSpareFrames;
        return mRing.reserve((neededFrames + halfSecond - 1) / halfSecond * halfSecond, usualChannels());
    }

    void onSoundStart()
    {
        mRing.clear();
        mMustJumpToDelay = true;
        mDry.skipNextRamp();
        mWet.skipNextRamp();
        mFeedback.skipNextRamp();
    }
    void onReset() { mTail.clear(); }

    // Keeps the unit running until the echoes have fallen to -100 dB; at full feedback, for ever.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        return mTail.processQuery(inputsIdle, frames, value<float>(ZIRK_DSP_ECHO_WET_LEVEL),
                                  value<float>(ZIRK_DSP_ECHO_FEEDBACK) * 0.01f,
                                  value<float>(ZIRK_DSP_ECHO_DELAY) * 0.001f * mSystem->mDSPSampleRate);
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        bool wasCleared = false;
        ZIRK_TRY(mRing.beginBlock(channels, &wasCleared));
        if (wasCleared)
        {
            mMustJumpToDelay = true;
            smoothJump();
        }
        updateDelay();
        mDry.rampTo(decibelsToLinear(value<float>(ZIRK_DSP_ECHO_DRY_LEVEL)));
        mWet.rampTo(decibelsToLinear(value<float>(ZIRK_DSP_ECHO_WET_LEVEL)));
        mFeedback.rampTo(value<float>(ZIRK_DSP_ECHO_FEEDBACK) * 0.01f);
        // Renders one frame. readDelayed(channel) returns the sample of the delay line that is heard now.
        const auto renderFrame = [&](auto readDelayed)
        {
            const float dry = mDry.next(), wet = mWet.next(), feedback = mFeedback.next();
            for (int channel = 0; channel < channels; ++channel)
            {
                const float delayed = readDelayed(channel) * (1 / kInt16Scale);
                const float input = in[channel];
                out[channel] = input * dry + delayed * wet;
                mRing.currentFrame()[channel] = toInt16((delayed * feedback + input) * kInt16Scale);
            }
        };

        for (uint32_t frame = 0; frame < frames; ++frame, in += channels, out += channels, mRing.advance())
        {
            if (mFadeFramesLeft > 0)
            {
                const float oldGain = mFadeFramesLeft-- * (1.0f / kFadeFrames);
                renderFrame(
                    [&](int channel) {
                        return mRing.frameAgo(mDelay)[channel] * (1 - oldGain) + readAtGlidingDelay(channel) * oldGain;
                    });
            }
            else if (mGlideStep != 0)
            {
                renderFrame([&](int channel) { return readAtGlidingDelay(channel); });
                mGlidingDelay += mGlideStep;
                if (mGlideStep > 0 ? mGlidingDelay >= mDelay : mGlidingDelay <= mDelay)
                    mGlideStep = 0;
            }
            else
            {
                const int16_t *const delayed = mRing.frameAgo(mDelay);
                renderFrame([&](int channel) { return float(delayed[channel]); });
            }
        }
        return ZIRK_OK;
    }

private:
    static constexpr float kInt16Scale = 32767; // the value of 1.0 in the delay line
    static constexpr uint32_t kFadeFrames = 2048;
    static constexpr uint32_t kGlideFrames = 20000;

    // The delay in frames, rounded up to a multiple of 8.
    uint32_t delayFrames(float ms) const { return (toUInt32(ms * 0.001f * mSystem->mDSPSampleRate + 0.5f) + 7) & ~7u; }

    // Returns the sample that was written mGlidingDelay frames ago, interpolated between two frames.
    float readAtGlidingDelay(int channel)
    {
        const auto wholeFrames = uint32_t(mGlidingDelay);
        const float fraction = mGlidingDelay - wholeFrames;
        return mRing.frameAgo(wholeFrames)[channel] * (1 - fraction) +
               mRing.frameAgo(wholeFrames + 1)[channel] * fraction;
    }

    // Applies the delay parameter before each block. If a crossfade is running, a newer value only applies after it.
    void updateDelay()
    {
        const uint32_t newDelay = delayFrames(value<float>(ZIRK_DSP_ECHO_DELAY));
        if (std::exchange(mMustJumpToDelay, false))
        {
            mDelay = newDelay;
            mFadeFramesLeft = 0;
            mGlideStep = 0;
            return;
        }
        const int mode = value<int>(ZIRK_DSP_ECHO_DELAY_CHANGE_MODE);
        if (mode != FADE)
            mFadeFramesLeft = 0;
        if (newDelay == mDelay || mFadeFramesLeft > 0)
            return;

        if (mGlideStep == 0)
            mGlidingDelay = mDelay;
        mDelay = newDelay;
        mFadeFramesLeft = mode == FADE ? kFadeFrames : 0;
        mGlideStep = mode == LERP ? (float(newDelay) - mGlidingDelay) / kGlideFrames : 0;
    }

    DelayRing<int16_t> mRing;
    uint32_t mDelay = 0;          // frames
    uint32_t mFadeFramesLeft = 0; // rest of the crossfade from the old delay to the new one; 0 without a crossfade
    float mGlidingDelay = 0;      // the delay while it glides, or the old delay during a crossfade; in frames
    float mGlideStep = 0;         // change of mGlidingDelay per frame; 0 if it does not glide
    bool mMustJumpToDelay = true; // the next block applies the delay parameter without a crossfade or glide
    GainRamp mDry, mWet, mFeedback;
    EchoTail mTail;
};

constinit const BuiltInUnit kEchoUnit = effectUnit<DSPEcho>();
