// A level of an effect that the host changes while it plays: it reaches the new value in a short straight line, frame
// by frame. The first one counts at once.
#pragma once
#include "dsp/dsp_connectioni.h"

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
