// Ramps for gains that the host changes while an effect plays. The gain moves to the new value in a short straight
// line, so that the change doesn't click. The first value applies immediately.
#pragma once
#include "dsp/dsp_connectioni.h"

#include <utility>

class GainRamp
{
public:
    // Starts a ramp to `target`, or does nothing if `target` has not changed.
    void rampTo(float target)
    {
        if (mSkipsNextRamp)
            mCurrent = target;
        else if (target != mTarget)
        {
            mFramesLeft = kRampSamples;
            mStep = (target - mCurrent) / kRampSamples;
        }
        mTarget = target;
        mSkipsNextRamp = false;
    }
    // The next target applies immediately, without a ramp.
    void skipNextRamp()
    {
        mSkipsNextRamp = true;
        mFramesLeft = 0;
    }

    bool isMoving() const { return mFramesLeft > 0; }
    float current() const { return mCurrent; }
    // Advances the ramp by one frame, and returns the gain for that frame.
    float next()
    {
        if (mFramesLeft > 0)
            mCurrent = --mFramesLeft > 0 ? mCurrent + mStep : mTarget;
        return mCurrent;
    }

private:
    float mCurrent = 0;
    float mTarget = 0;
    float mStep = 0;          // change of the gain per frame
    uint32_t mFramesLeft = 0; // remaining frames of the ramp; 0 when the gain has reached its target
    bool mSkipsNextRamp = true;
};

// The gain curve of a dynamics unit: Curve::gainAt(level) is the gain for a signal level. When the host changes the
// curve, the gains of the old and the new curve are crossfaded. That is smoother than a ramp of the curve's parameters:
// a threshold may move far while the gain hardly changes.
template <class Curve> class CurveRamp
{
public:
    // Call this before each block. Starts a crossfade if the curve has changed. During a crossfade, a new curve has to
    // wait until the crossfade has ended.
    void rampTo(const Curve &curve)
    {
        if (!mSkipsNextRamp && (mFramesLeft > 0 || curve == mCurve))
            return;
        mOldCurve = std::exchange(mCurve, curve);
        mFramesLeft = std::exchange(mSkipsNextRamp, false) ? 0 : kRampSamples;
    }
    // The next curve applies immediately, without a crossfade.
    void skipNextRamp()
    {
        mSkipsNextRamp = true;
        mFramesLeft = 0;
    }

    // The gain for a level, or for a vector with the levels of several signals.
    template <class T> T gainAt(T level) const
    {
        const T gain = mCurve.gainAt(level);
        return mFramesLeft > 0 ? gain + (mOldCurve.gainAt(level) - gain) * (mFramesLeft * (1.0f / kRampSamples)) : gain;
    }
    // Advances the crossfade by one frame.
    void advance() { mFramesLeft -= mFramesLeft > 0; }

private:
    Curve mCurve = {}, mOldCurve = {}; // the crossfade goes from mOldCurve to mCurve
    uint32_t mFramesLeft = 0;          // remaining frames of the crossfade; 0 when only the new curve applies
    bool mSkipsNextRamp = true;
};
