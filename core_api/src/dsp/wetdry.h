// How a unit's output (wet) and its unprocessed input (dry) are mixed. A bypassed unit is all dry. All changes ramp, so
// they never click.
#pragma once
#include "dsp/mix_kernels.h"

struct WetDry
{
    float mPreWet = 1.0f;  // gain of the input, before the unit processes it
    float mPostWet = 1.0f; // gain of the processed output
    float mDry = 0.0f;     // gain of the unprocessed input, which is added to the output
    bool operator==(const WetDry &) const = default;
};

// A linear ramp of the three gains in one block. One of them is selected by a pointer to its field, such as
// &WetDry::mDry.
struct WetDryRamp
{
    // Does the ramp add any of the unprocessed signal to the output?
    bool hasDry() const { return start.mDry != 0.0f || end.mDry != 0.0f; }
    // Does this gain stay at 1?
    bool isUnity(float WetDry::*gain) const { return start.*gain == 1.0f && end.*gain == 1.0f; }
    // Multiplies the samples by this gain.
    void apply(float WetDry::*gain, float *samples, int channels, uint32_t length) const
    {
        applyGainRamp(samples, channels, length, start.*gain, end.*gain, frames);
    }

    WetDry start, end; // the gains at the start and at the end of the ramp
    uint32_t frames;   // length of the ramp; it may end in a later block
};

// The gains and the bypass of one unit, as the mixer uses them.
struct WetDryMix
{
    // The gains at the end of the ramp. While the unit is bypassed, its own output is silent, and its input is heard
    // unchanged.
    WetDry target() const { return mIsBypassed ? WetDry{mGains.mPreWet, 0.0f, 1.0f} : mGains; }
    // Is the unit bypassed, and has the crossfade to its input ended?
    bool isBypassSettled() const { return mIsBypassed && !mRampFrames; }
    // Is only the unit's processed output heard, at its full level?
    bool isAllWet() const { return mCurrent == WetDry{} && !mRampFrames; }

    void startRamp() { mRampFrames = kRampSamples; }
    // Ends the ramp: the gains jump to their target. Only called where the jump is not heard.
    void snapToTarget()
    {
        mCurrent = target();
        mRampFrames = 0;
    }
    // Starts the unit while a sound is playing: the dry signal fades out, and the unit's input fades in. If the input
    // started abruptly, an echo would repeat the click.
    void startMidSound()
    {
        mCurrent = {0.0f, mGains.mPostWet, 1.0f};
        startRamp();
        mStartsMidSound = true;
    }
    // Advances the ramp by `frames` frames, and returns the ramp for these frames.
    WetDryRamp advance(uint32_t frames)
    {
        const WetDryRamp ramp = {mCurrent, target(), mRampFrames ? mRampFrames : kRampSamples};
        if (frames >= mRampFrames)
        {
            snapToTarget();
            return ramp;
        }
        for (float WetDry::*gain : {&WetDry::mPreWet, &WetDry::mPostWet, &WetDry::mDry})
            mCurrent.*gain += (ramp.end.*gain - mCurrent.*gain) * float(frames) / float(mRampFrames);
        mRampFrames -= frames;
        return ramp;
    }

    WetDry mGains;            // the mixer's copy of mUser
    WetDry mCurrent;          // at the start of the next block
    uint32_t mRampFrames = 0; // number of frames until the ramp ends; 0: no ramp
    bool mIsBypassed = false; // the mixer's copy of DSP_BYPASS; the crossfade may still be running
    // The unit was inserted, or its bypass has ended, while a sound was playing, and the unit has not processed a block
    // since.
    bool mStartsMidSound = false;
    WetDry mUser; // the gains as the host last set them; guarded by the API lock
};
