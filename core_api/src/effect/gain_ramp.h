// Levels of an effect that the host changes while it plays: they reach the new value in a short straight line, frame by
// frame. The first one counts at once.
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
    // The next value to come counts at once.
    void restart()
    {
        mAtOnce = true;
        mLeft = 0;
    }

    bool isMoving() const { return mLeft > 0; }
    float now() const { return mNow; }
    // Of the next frame.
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
    uint32_t mLeft = 0; // frames
    bool mAtOnce = true;
};

// A gain that follows from how loud the sound is, by a curve that the host changes. The gains of the old one fade into
// those of the new one: a threshold, for one, may go far without any of them moving much. A Curve has at(level).
template <class Curve> class CurveRamp
{
public:
    // Before each block.
    void moveTo(const Curve &curve)
    {
        if (!mAtOnce && (mLeft > 0 || curve == mCurve)) // the last change comes first
            return;
        mBefore = std::exchange(mCurve, curve);
        mLeft = std::exchange(mAtOnce, false) ? 0 : kRampSamples;
    }
    // The next curve to come counts at once.
    void restart()
    {
        mAtOnce = true;
        mLeft = 0;
    }

    // A float, or a vector of several signals' levels.
    template <class T> T at(T level) const
    {
        const T gain = mCurve.at(level);
        return mLeft > 0 ? gain + (mBefore.at(level) - gain) * (mLeft * (1.0f / kRampSamples)) : gain;
    }
    void advance() { mLeft -= mLeft > 0; }

private:
    Curve mCurve = {}, mBefore = {};
    uint32_t mLeft = 0; // frames
    bool mAtOnce = true;
};
