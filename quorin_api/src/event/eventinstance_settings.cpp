// What a host sets on an event while it plays, and the event's position in the world.
#include "event/eventinstance.h"
#include "event/playbacksystem.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "zirk_quorin_common.h"

#include <cmath>

// --- Levels.

ZIRK_RESULT EventInstance::setVolume(float volume)
{
    ZIRK_TRY(mMasterTrack->setVolume(volume));
    // The host reads the volume from the published values. Update passes only publish these values for events that
    // play, so this function publishes them, too.
    publishValues();
    return ZIRK_OK;
}

// Passes the product of the host's pitch and the Doppler effect to the master track.
ZIRK_RESULT EventInstance::applyPitch()
{
    return mMasterTrack ? mMasterTrack->setPitch(std::clamp(mAPIPitch * mPosition.dopplerFactor(), 0.0f, 100.0f))
                        : ZIRK_OK;
}

// Sets the pitch that the host wants. "API" means that this is not the pitch which curves and modulators control.
ZIRK_RESULT EventInstance::setAPIPitch(float pitch)
{
    if (std::exchange(mAPIPitch, pitch) == pitch)
        return ZIRK_OK;
    ZIRK_TRY(applyPitch());
    publishValues();
    return ZIRK_OK;
}

// A stopped event gets the level at its next start.
ZIRK_RESULT EventInstance::setReverbLevel(int instance, float level)
{
    mReverbLevels[instance] = level;
    return mState >= State::Playing ? mMasterTrack->channelGroup()->setReverbProperties(instance, level) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::setVirtual(bool isVirtual)
{
    if (std::exchange(mIsVirtual, isVirtual) == isVirtual)
        return ZIRK_OK;
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
    ZIRK_TRY(mMasterTrack->setVirtualMute(isVirtual));
    for (EventInstance *nested : mNestedEvents)
        ZIRK_TRY(nested->updateMuteOfSends());
    return fireCallback(isVirtual ? ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL : ZIRK_QUORIN_EVENT_CALLBACK_TOREAL, nullptr);
}

// Estimates how loud the event is after its master track, from the gains of its fader and its effects. The sound that a
// send takes from the chain is also heard, so the level of the send is added. Effects before the send change the direct
// sound and the sent sound, but effects after the send only change the direct sound. So the estimate begins with the
// last effect.
float EventInstance::estimateAudibility(bool followsSideChains) const
{
    float level = 1;
    const auto applyEffectGains = [&](const DynamicArray<Owned<EffectInstance>> &effects)
    {
        for (int i = effects.count() - 1; i >= 0; --i)
            effects[i]->accumulateOverallGain(level, followsSideChains);
    };
    applyEffectGains(mMasterTrack->postFaderEffects());
    level *= followsSideChains ? mMasterTrack->getFinalVolume() : mMasterTrack->finalVolumeWithoutSideChains();
    applyEffectGains(mMasterTrack->preFaderEffects());
    return std::isfinite(level) ? level : 0;
}

void EventInstance::refreshEstimatedAudibility()
{
    mIsAudibilityKnown = true;
    mAudibility = estimateAudibility(/*followsSideChains*/ true);
    mAudibilityWithoutSideChains =
        mSideChainEffects.isEmpty() ? mAudibility : estimateAudibility(/*followsSideChains*/ false);
}

// Limits on the number of events compare the estimated levels. The level that was estimated before the start stays
// valid for the rest of this update pass: a new estimate would be too low if the event fades in.
ZIRK_RESULT EventInstance::updateAudibility()
{
    if (mStartPass == mSystem.mUpdateCounter || (mIsAudibilityKnown && !mPosition.mayDistanceHaveChanged()))
        return ZIRK_OK;
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
    if (mPosition.mayDistanceHaveChanged())
        ZIRK_TRY(update3DAttributes());
    if (!mIsAudibilityKnown)
        refreshEstimatedAudibility();
    return ZIRK_OK;
}

// --- Pause.

// The pause takes effect at the end of the pass, when all host calls of the frame are known.
ZIRK_RESULT EventInstance::setPaused(bool paused)
{
    mIsPaused = paused;
    // If the event is about to start, the start applies mIsPaused to the group.
    const bool isStarting = mState != State::Stopped && mState < State::Playing;
    if (isStarting || isFadingAfterStop())
        return ZIRK_OK;
    if (mMasterTrack->isPausedItself() && !paused)
        ZIRK_TRY(mPosition.startPanners());
    mMasterTrack->pauseAtEndOfPass(paused);
    return ZIRK_OK;
}

// --- Properties.

ZIRK_RESULT EventInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    switch (index)
    {
    case PropertyIndex::DopplerScale:
        ZIRK_TRY(mPosition.setDopplerStrength(value * 0.01f));
        return applyPitch();
    case PropertyIndex::MinimumDistance:
        return mPosition.setRangeLimit(mPosition.mAuthoredRange.minimum, value);
    case PropertyIndex::MaximumDistance:
        return mPosition.setRangeLimit(mPosition.mAuthoredRange.maximum, value);
    }
    ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
}

ZIRK_RESULT EventInstance::setProperty(int index, float value)
{
    switch (index)
    {
    case ZIRK_QUORIN_EVENT_PROPERTY_CHANNELPRIORITY:
        return setChannelPriority(toInt32(value));
    case ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULEDELAY:
        mTimeline.mScheduleDelayOverride = toInt32(value);
        return ZIRK_OK;
    case ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULELOOKAHEAD:
        mTimeline.mLookaheadOverride = toInt32(value);
        return ZIRK_OK;
    case ZIRK_QUORIN_EVENT_PROPERTY_MINIMUMDISTANCE:
    case ZIRK_QUORIN_EVENT_PROPERTY_MAXIMUMDISTANCE:
    {
        const bool isMinimum = index == ZIRK_QUORIN_EVENT_PROPERTY_MINIMUMDISTANCE;
        EventPosition::Range &range = mPosition.mHostRange;
        ZIRK_TRY(mPosition.setRangeLimit(isMinimum ? range.minimum : range.maximum, value));
        publishValues(); // also while the event doesn't play, as in setVolume
        return ZIRK_OK;
    }
    case ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN:
        mCooldownOverride = value;
        return ZIRK_OK;
    }
    return ZIRK_ERR_BAD_ARGUMENT;
}

uint32_t EventInstance::channelPriority() const
{
    return mChannelPriorityOverride >= 0 ? uint32_t(mChannelPriorityOverride) : mModel.mChannelPriority;
}

static ZIRK_RESULT setPriorityOfChannels(ZIRK::ChannelGroup *group, int priority)
{
    int count;
    ZIRK_TRY(group->getNumGroups(&count));
    for (int i = 0; i < count; ++i)
    {
        ZIRK::ChannelGroup *nested;
        ZIRK_TRY(group->getGroup(i, &nested));
        ZIRK_TRY(setPriorityOfChannels(nested, priority));
    }
    ZIRK_TRY(group->getNumChannels(&count));
    for (int i = 0; i < count; ++i)
    {
        ZIRK::Channel *channel;
        if (group->getChannel(i, &channel) == ZIRK_OK) // the channel may have ended
            channel->setPriority(priority);
    }
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::setChannelPriority(int32_t priority)
{
    if (std::exchange(mChannelPriorityOverride, priority) == priority)
        return ZIRK_OK;
    return setPriorityOfChannels(mMasterTrack->channelGroup(), int(channelPriority()));
}

// --- Position.

// Calculates three properties again, from their values in the bank, their curves and their modulators.
ZIRK_RESULT EventInstance::recalculate3DProperties()
{
    return resetProperties(
        {PropertyIndex::DopplerScale, PropertyIndex::MinimumDistance, PropertyIndex::MaximumDistance});
}

// Passes the event's position on to everything that depends on it: effects, pitch, parameters and instruments.
ZIRK_RESULT EventInstance::update3DAttributes()
{
    const float oldDopplerFactor = mPosition.dopplerFactor();
    ZIRK_TRY(mPosition.update());
    if (mPosition.dopplerFactor() != oldDopplerFactor)
        ZIRK_TRY(applyPitch());
    for (ParameterInstance *parameter : mParameters)
        ZIRK_TRY(
            parameter->updateBuiltInValue(mPosition.state(), mPosition.minimumDistance(), mPosition.maximumDistance()));
    for (InstrumentInstanceManager &instruments : mTriggers.managers())
        ZIRK_TRY(instruments.set3DAttributes(mPosition.state().attributes));
    return ZIRK_OK;
}
