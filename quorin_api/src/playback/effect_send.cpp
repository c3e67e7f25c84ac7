// A send isn't connected while no loaded bank contains its return bus.
#include "playback/effect_send.h"
#include "dsp/decibels.h"
#include "playback/bus.h"
#include "playback/playbackcore.h"
#include "zirk_units.h"

#include <cmath>

SendEffectInstance::~SendEffectInstance()
{
    disconnect();
}

void SendEffectInstance::disconnect()
{
    if (!mReturnBus)
        return;
    IntrusiveList<SendEffectInstance, InReturnBus>::unlink(this);
    mCore.relinquishBusInstance(std::exchange(mReturnBus, nullptr));
}

ZIRK_RESULT SendEffectInstance::applyModelChange(const EffectModel &oldModel)
{
    if (static_cast<const SendEffectModel &>(oldModel).mReturnBus == mSendModel.mReturnBus)
        return resetProperty(PropertyIndex::Volume);
    disconnect();
    return connect();
}

ZIRK_RESULT SendEffectInstance::connect()
{
    ZIRK_TRY(resetProperty(PropertyIndex::Volume));
    if (!mSendModel.mReturnBus)
        return mDSP->setParameterInt(ZIRK_DSP_SEND_RETURN_ID, -1); // the unit sends to no return
    BusInstance *bus;
    ZIRK_TRY(mCore.acquireBusInstance(mSendModel.mReturnBus, mContext.event, &bus));
    mReturnBus = bus;
    ZIRK_TRY(bus->mConnectedSends.pushBack(this));
    ZIRK_ASSERT_TEXT(bus->returnDSP(), "type == ZIRK_DSP_TYPE_RETURN", ZIRK_ERR_INTERNAL_FAULT);
    int id;
    ZIRK_TRY(bus->returnDSP()->getParameterInt(ZIRK_DSP_RETURN_ID, &id, nullptr, 0));
    // Sidechains and their modulators need the signal of this send even if nobody hears it. mFeedsSideChain must be
    // cleared before the loop: the return bus can contain a send whose signal comes back to this send, and
    // feedsSideChain() of that other send can depend on mFeedsSideChain.
    mFeedsSideChain = false;
    bus->eachEffect([this](const EffectInstance &effect) { mFeedsSideChain |= effect.feedsSideChain(); });
    ZIRK_TRY(setAlwaysProcessed(mFeedsSideChain));
    return mDSP->setParameterInt(ZIRK_DSP_SEND_RETURN_ID, id);
}

ZIRK_RESULT SendEffectInstance::connectMissingBus()
{
    return !mReturnBus && mCore.mLookup->find(mSendModel.mReturnBus) ? connect() : ZIRK_OK;
}

ZIRK_RESULT SendEffectInstance::onOwnPropertyChanged(uint32_t index, float value)
{
    ZIRK_ASSERT_TEXT(index == PropertyIndex::Volume, "false", ZIRK_ERR_INTERNAL_FAULT);
    mLevel = value;
    return applyLevel();
}

ZIRK_RESULT SendEffectInstance::setMuted(bool muted)
{
    mIsMuted = muted;
    return applyLevel();
}

ZIRK_RESULT SendEffectInstance::applyLevel()
{
    const float gain = mIsMuted ? 0 : decibelsToLinear(mLevel);
    return mDSP->setParameterFloat(ZIRK_DSP_SEND_SEND_LEVEL, gain);
}

// Adds the gain of the signal that reaches the return bus. The gain that the send unit reports can't be used: it is 0
// while the event is virtual, and a new volume of the return bus changes it only after the next block was mixed. The
// volumes of the buses that the return bus plays into don't count, because those of the buses that the event plays into
// don't count either.
void SendEffectInstance::accumulateOverallGain(float &gain, bool followsSideChains) const
{
    if (!mReturnBus || mModel.mFlags & EffectModel::Bypassed)
        return;
    const PlaybackProperty *level = followsSideChains ? nullptr : findProperty(PropertyIndex::Volume);
    gain += decibelsToLinear(level ? level->valueWithoutSideChains() : mLevel) * mReturnBus->getFinalVolume();
}

void SendEffectInstance::onReturnVolumeChanged()
{
    if (mContext.event)
        mContext.event->markAudibilityDirty();
}
