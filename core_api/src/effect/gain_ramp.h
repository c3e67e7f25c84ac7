// Ramps for gains that the host changes while an effect plays: the gain moves to the new value in a short straight
// line, frame by frame. The first value applies at once.
#pragma once
#include "dsp/dsp_connectioni.h"

#include <utility>

class GainRamp
{
public:
    void moveTo(float target)
    {
        if (mAtOnce)
            mNow = target;
        else if (target != mTarget)
        {
            mLeft = kRampSamples;
            mStep = (target - mNow) / kRampSamples;
        }
        mTarget = target;
        mAtOnce = false;
    }
    // The next target applies at once, without a ramp.
    void restart()
    {
        mAtOnce = true;
        mLeft = 0;
    }

    bool isMoving() const { return mLeft > 0; }
    float now() const { return mNow; }
    // Moves on by one frame, and returns the gain for that frame.
    float next()
    {
        if (mLeft > 0)
            mNow = --mLeft > 0 ? mNow + mStep : mTarget;
        return mNow;
    }

private:
    float mNow = 0;
    float mTarget = 0;
    float mStep = 0;
    uint32_t mLeft = 0; // frames until the ramp ends
    bool mAtOnce = true;
};

// The gain curve of a dynamics unit: Curve::at(level) is the gain for a signal level. When the host changes the curve,
// the gains of the old and the new one are crossfaded. That is smoother than a ramp of the settings: a threshold may
// move far while the gains hardly change.
template <class Curve> class CurveRamp
{
public:
    // Call this before each block. A change during a crossfade waits until that has ended.
    void moveTo(const Curve &curve)
    {
        if (!mAtOnce && (mLeft > 0 || curve == mCurve))
            return;
        mBefore = std::exchange(mCurve, curve);
        mLeft = std::exchange(mAtOnce, false) ? 0 : kRampSamples;
    }
    // The next curve applies at once, without a crossfade.
    void restart()
    {
        mAtOnce = true;
        mLeft = 0;
    }

    // The gain for a level, or for a vector with the levels of several signals.
    template <class T> T at(T level) const
    {
        const T gain = mCurve.at(level);
        return mLeft > 0 ? gain + (mBefore.at(level) - gain) * (mLeft * (1.0f / kRampSamples)) : gain;
    }
    void advance() { mLeft -= mLeft > 0; }

private:
    Curve mCurve = {}, mBefore = {};
    uint32_t mLeft = 0; // frames until the crossfade ends
    bool mAtOnce = true;
};
