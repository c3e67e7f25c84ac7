// Echo: repeats the signal after a delay, again and again, quieter each time. The delay line has 16-bit samples. When
// the delay changes, the unit crossfades, glides or jumps to the new one.
#include "dsp/decibels.h"
#include "effect/delay_ring.h"
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "effect/units.h"

enum ChangeMode
{
    FADE,
    LERP,
    NONE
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

    const char *format(int index) const { return index == ZIRK_DSP_ECHO_DELAY ? "%.02f" : "%.1f"; }

    ZIRK_RESULT makeRoom(int index, float value)
    {
        constexpr uint32_t kSpareFrames = 128;
        return index == ZIRK_DSP_ECHO_DELAY ? mRing.reserve(samples(value) + kSpareFrames, usualChannels()) : ZIRK_OK;
    }

    void begin()
    {
        mRing.clear();
        mRestart = true;
        mDry.restart();
        mWet.restart();
        mFeedback.restart();
    }
    void clear() { mTail.end(); }

    // Keeps the unit running until the echoes have fallen to -100 dB; at full feedback, for ever.
    ZIRK_RESULT query(bool inputsIdle, uint32_t frames)
    {
        return mTail.query(inputsIdle, frames, value<float>(ZIRK_DSP_ECHO_WET_LEVEL),
                           value<float>(ZIRK_DSP_ECHO_FEEDBACK) * 0.01f,
                           value<float>(ZIRK_DSP_ECHO_DELAY) * 0.001f * mSystem->mDSPSampleRate);
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        bool fresh = false;
        ZIRK_TRY(mRing.begin(channels, &fresh));
        mRestart |= fresh;
        followDelay();
        mDry.moveTo(decibelsToLinear(value<float>(ZIRK_DSP_ECHO_DRY_LEVEL)));
        mWet.moveTo(decibelsToLinear(value<float>(ZIRK_DSP_ECHO_WET_LEVEL)));
        mFeedback.moveTo(value<float>(ZIRK_DSP_ECHO_FEEDBACK) * 0.01f);
        const auto echo = [&](auto sampleAgo)
        {
            const float dry = mDry.next(), wet = mWet.next(), feedback = mFeedback.next();
            for (int channel = 0; channel < channels; ++channel)
            {
                const float delayed = sampleAgo(channel) * (1 / kScale);
                const float x = in[channel];
                out[channel] = x * dry + delayed * wet;
                mRing.now()[channel] = toInt16((delayed * feedback + x) * kScale);
            }
        };

        for (uint32_t frame = 0; frame < frames; ++frame, in += channels, out += channels, mRing.advance())
        {
            if (mFadeLeft > 0)
            {
                const float old = mFadeLeft-- * (1.0f / kFadeFrames);
                echo([&](int channel) { return mRing.ago(mDelay)[channel] * (1 - old) + agoByGlide(channel) * old; });
            }
            else if (mGlideStep != 0)
            {
                echo([&](int channel) { return agoByGlide(channel); });
                mGlide += mGlideStep;
                if (mGlideStep > 0 ? mGlide >= mDelay : mGlide <= mDelay)
                    mGlideStep = 0;
            }
            else
            {
                const int16_t *const delayed = mRing.ago(mDelay);
                echo([&](int channel) { return float(delayed[channel]); });
            }
        }
        return ZIRK_OK;
    }

private:
    static constexpr float kScale = 32767;
    static constexpr uint32_t kFadeFrames = 2048;
    static constexpr uint32_t kGlideFrames = 20000;

    // In samples, rounded up to a multiple of 8.
    uint32_t samples(float ms) const { return (toUInt32(ms * 0.001f * mSystem->mDSPSampleRate + 0.5f) + 7) & ~7u; }

    float agoByGlide(int channel)
    {
        const auto whole = uint32_t(mGlide);
        const float between = mGlide - whole;
        return mRing.ago(whole)[channel] * (1 - between) + mRing.ago(whole + 1)[channel] * between;
    }

    void followDelay()
    {
        const uint32_t wanted = samples(value<float>(ZIRK_DSP_ECHO_DELAY));
        if (std::exchange(mRestart, false))
        {
            mDelay = wanted;
            mFadeLeft = 0;
            mGlideStep = 0;
            return;
        }
        const int mode = value<int>(ZIRK_DSP_ECHO_DELAY_CHANGE_MODE);
        if (mode != FADE)
            mFadeLeft = 0;
        if (wanted == mDelay || mFadeLeft > 0)
            return;

        if (mGlideStep == 0)
            mGlide = mDelay;
        mDelay = wanted;
        mFadeLeft = mode == FADE ? kFadeFrames : 0;
        mGlideStep = mode == LERP ? (float(wanted) - mGlide) / kGlideFrames : 0;
    }

    DelayRing<int16_t> mRing;
    uint32_t mDelay = 0;    // frames
    uint32_t mFadeLeft = 0; // frames until the old delay has faded out
    float mGlide = 0;       // the delay while it glides, or the old one while it fades out
    float mGlideStep = 0;   // per frame; 0 while the delay stays the same
    bool mRestart = true;   // the next block uses the new delay at once, without a fade
    GainRamp mDry, mWet, mFeedback;
    EchoTail mTail;
};

constinit const BuiltInUnit kEchoUnit = effectUnit<DSPEcho>();
