// Delay: delays each channel by a time of its own. A new delay applies immediately, without a fade.
#include "effect/delay_ring.h"
#include "effect/effect.h"
#include "effect/units.h"

// The number of channels that have a parameter for their delay. These parameters have the indices from 0, and the
// maximum delay has the next index.
constexpr int kDelayChannels = ZIRK_DSP_DELAY_MAX_DELAY;

#define CHANNEL(number)                                                                                                \
    floatParameter(ZIRK_DSP_DELAY_DELAY_CH0 + number, "Delay ch" #number, "ms", 0, 10000, 0,                           \
                   "Channel #" #number " delay in ms.  0  to 10000.  Default = 0.")

static constexpr auto kParameters = parameterTable<ZIRK_DSP_DELAY_NUM_PARAMETERS>(
    CHANNEL(0), CHANNEL(1), CHANNEL(2), CHANNEL(3), CHANNEL(4), CHANNEL(5), CHANNEL(6), CHANNEL(7), CHANNEL(8),
    CHANNEL(9), CHANNEL(10), CHANNEL(11), CHANNEL(12), CHANNEL(13), CHANNEL(14), CHANNEL(15),
    floatParameter(ZIRK_DSP_DELAY_MAX_DELAY, "Max delay", "ms", 1, 10000, 10,
                   "Maximum delay in ms.  1  to 10000.  Default = 10."));

#undef CHANNEL

class DSPDelay final : public Effect<DSPDelay, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Delay", ZIRK_DSP_TYPE_DELAY};

    ZIRK_RESULT allocateFor(int index, float value)
    {
        return index == ZIRK_DSP_DELAY_MAX_DELAY ? mRing.reserve(delayFrames(value) + 1, usualChannels()) : ZIRK_OK;
    }
    void onSoundStart() { mRing.clear(); }
    // Keeps the unit running until the delay line is empty.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        return runUntilTailEnds(*this, inputsIdle, frames, delayFrames(value<float>(ZIRK_DSP_DELAY_MAX_DELAY)));
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        bool wasCleared = false;
        ZIRK_TRY(mRing.beginBlock(channels, &wasCleared));
        const float maxDelay = value<float>(ZIRK_DSP_DELAY_MAX_DELAY);
        if (std::exchange(mPreviousMaxDelayMs, maxDelay) != maxDelay)
        {
            mRing.clear(/*isInMidSound*/ true);
            wasCleared = true;
        }
        uint32_t delay[ZIRK_MAX_CHANNEL_WIDTH] = {}; // in frames; channels without a parameter are not delayed
        for (int channel = 0; channel < std::min(channels, kDelayChannels); ++channel)
            delay[channel] = delayFrames(limitDelay(channel, maxDelay));
        if (wasCleared && std::any_of(delay, delay + channels, [](uint32_t frames) { return frames > 0; }))
            smoothJump();

        forChannels(channels,
                    [&](auto count)
                    {
                        for (uint32_t frame = 0; frame < frames; ++frame, in += count, out += count, mRing.advance())
                        {
                            std::copy_n(in, int(count), mRing.currentFrame());
                            for (int channel = 0; channel < count; ++channel)
                                out[channel] = mRing.frameAgo(delay[channel])[channel];
                        }
                    });
        return ZIRK_OK;
    }

private:
    // Returns the delay of a channel in ms. If the host has set a delay above the maximum, the maximum replaces this
    // parameter, unless the host sets another delay or maximum at the same time: the next block then applies these.
    float limitDelay(int channel, float maxDelay)
    {
        const float delay = value<float>(channel);
        if (delay <= maxDelay)
            return delay;
        if (value<float>(ZIRK_DSP_DELAY_MAX_DELAY) == maxDelay)
            replaceValue(channel, delay, maxDelay);
        return maxDelay;
    }
    uint32_t delayFrames(float ms) const { return toUInt32(ms * mSystem->mDSPSampleRate * 0.001f + 0.5f); }

    DelayRing<float> mRing;
    float mPreviousMaxDelayMs = 0; // the maximum delay in the previous block
};

constinit const BuiltInUnit kDelayUnit = effectUnit<DSPDelay>();
