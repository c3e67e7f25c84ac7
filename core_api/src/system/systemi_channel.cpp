// Channel groups, and the listeners of 3D sound.
#include "channel/channelgroupi.h"
#include "core/vector.h"
#include "dsp/dsp_fader.h"
#include "runtime/give.h"
#include "system/systemi.h"

#include <cmath>

// ---------------------------------------------------------------------------------------------------- groups

ZIRK_RESULT SystemI::createChannelGroup(const char *name, ChannelGroupI *&channelgroup)
{
    channelgroup = nullptr;
    ZIRK_REQUIRE(mInitialized, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_TRY(createChannelGroupInternal(name, &channelgroup));
    return ZIRK_OK;
}

// Creates a group with one unit, its fader. The fader of the master group has no output buffer, because the mixer reads
// the mix directly from this unit.
ZIRK_RESULT SystemI::createChannelGroupInternal(const char *name, ChannelGroupI **channelgroup)
{
    const bool isMaster = channelgroup == &mMasterChannelGroup;
    Owned<ChannelGroupI> group = make<ChannelGroupI>();
    ZIRK_REQUIRE(group, ZIRK_ERR_NO_MEMORY);
    group->mSystem = this;

    DSPRegistration registration = *DSPFader::getDescription();
    registration.mName = "ChanGroup Fader";
    ZIRK_DSP_DESCRIPTION description = *registration.mDescription;
    description.numoutputbuffers = 0;
    DSPI *fader = nullptr;
    ZIRK_TRY(createDSP(&registration, isMaster ? &description : nullptr, &fader));
    ZIRK_TRY(group->init(static_cast<DSPFader *>(fader), name));
    if (!isMaster)
        ZIRK_TRY(mMasterChannelGroup->addGroup(group.get(), true, nullptr));
    *channelgroup = group.release();
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getMasterChannelGroup(ChannelGroupI *&channelgroup)
{
    channelgroup = mMasterChannelGroup;
    return channelgroup ? ZIRK_OK : ZIRK_ERR_NOT_INITIALISED;
}

ZIRK_RESULT SystemI::getHeadUnit(DSPI **unit)
{
    *unit = mMasterChannelGroup ? mMasterChannelGroup->mDSPHead : nullptr;
    return *unit ? ZIRK_OK : ZIRK_ERR_NOT_INITIALISED;
}

// ------------------------------------------------------------------------------------------------- listeners

static ZIRK_RESULT checkFinite(const ZIRK_VECTOR &v)
{
    if (!isFinite(v))
        ZIRK_TRY(ZIRK_ERR_BAD_FLOAT);
    return ZIRK_OK;
}

// Stores `value`. Sets `changed` if `value` differs from the last value or from the one before. So after a change, two
// calls set `changed`: the call with the new value, and the next call.
static void storeVector(ZIRK_VECTOR &current, ZIRK_VECTOR &previous, const ZIRK_VECTOR &value, bool &changed)
{
    changed |= !(value == previous && value == current);
    previous = current;
    current = value;
}

// Stores a direction of a listener, which must have a length of about 1. If `value` is null, the direction stays as it
// is.
static ZIRK_RESULT setDirection(ZIRK_VECTOR &current, ZIRK_VECTOR &previous, const ZIRK_VECTOR *value, bool &changed)
{
    if (!value)
        return ZIRK_OK;
    ZIRK_TRY(checkFinite(*value));
    const float squaredLength = dot(*value, *value);
    ZIRK_REQUIRE(squaredLength >= 0.9f && squaredLength <= 1.1f, ZIRK_ERR_BAD_VECTORS);
    storeVector(current, previous, *value, changed);
    return ZIRK_OK;
}

// Stores `forward`, `up`, `pos` and `vel` in this order. If one of them is invalid, the earlier ones stay stored.
ZIRK_RESULT SystemI::set3DListenerAttributes(int listener, const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel,
                                             const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up)
{
    ZIRK_REQUIRE(listener >= 0 && listener < ZIRK_MAX_LISTENERS, ZIRK_ERR_BAD_ARGUMENT);
    Listener &l = mListener[listener];
    if (const ZIRK_RESULT result = setDirection(l.mForward, l.mPreviousForward, forward, l.mRotated); result != ZIRK_OK)
        return result;
    if (const ZIRK_RESULT result = setDirection(l.mUp, l.mPreviousUp, up, l.mRotated); result != ZIRK_OK)
        return result;
    if (pos)
    {
        ZIRK_TRY(checkFinite(*pos));
        l.mMoved |= !(*pos == l.mPreviousPosition);
        l.mPosition = l.mPreviousPosition = *pos;
    }
    if (vel)
    {
        ZIRK_TRY(checkFinite(*vel));
        storeVector(l.mVelocity, l.mPreviousVelocity, *vel, l.mMoved);
    }

    ZIRK_VECTOR upAxis = l.mUp;
    ZIRK_VECTOR forwardAxis = l.mForward;
    if (mInitFlags & ZIRK_INIT_3D_RIGHTHANDED)
    {
        upAxis.z = -upAxis.z;
        forwardAxis.z = -forwardAxis.z;
    }
    const float cosine = dot(upAxis, forwardAxis);
    ZIRK_REQUIRE(cosine >= -0.01f && cosine <= 0.01f, ZIRK_ERR_BAD_VECTORS);
    // Until the host sets a direction, mRight stays on the x axis, for left-handed and right-handed coordinates.
    const ZIRK_VECTOR unset = {};
    if (!(l.mPreviousForward == unset && l.mPreviousUp == unset))
        l.mRight = cross(upAxis, forwardAxis);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::set3DNumListeners(int numlisteners)
{
    ZIRK_REQUIRE(numlisteners >= 1 && numlisteners <= ZIRK_MAX_LISTENERS, ZIRK_ERR_BAD_ARGUMENT);
    mNumListeners = numlisteners;
    mListener[0].mMoved = true; // so that the next update computes all 3D sounds again
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::set3DSettings(float dopplerscale, float distancefactor, float rolloffscale)
{
    for (float value : {dopplerscale, distancefactor, rolloffscale})
        if (!std::isfinite(value))
            ZIRK_TRY(ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(dopplerscale >= 0 && distancefactor > 0 && rolloffscale >= 0, ZIRK_ERR_BAD_ARGUMENT);
    mDopplerScale = dopplerscale;
    mDistanceFactor = distancefactor;
    mRolloffScale = rolloffscale;
    mListener[0].mMoved = true;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::get3DSettings(float *dopplerscale, float *distancefactor, float *rolloffscale)
{
    give(dopplerscale, mDopplerScale);
    give(distancefactor, mDistanceFactor);
    give(rolloffscale, mRolloffScale);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::set3DRolloffCallback(ZIRK_3D_ROLLOFF_CALLBACK callback)
{
    m3DRolloffCallback = callback;
    mListener[0].mMoved = true;
    return ZIRK_OK;
}
