// Callbacks, levels, fades and delays of channels and groups.
//
// Each channel and group has a fader (mFader), which applies the volume, the mix matrix and the fade points. Each also
// has its own clock. But the times of fade points and delays refer to the clock of the parent, which is the group
// above. setDelay sets the delay window, in which a channel or group is heard.
#include "channel/channelcontroli.h"

#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "channel/deferredendcallbacks.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"
#include "runtime/give.h"

#include <algorithm>

ZIRK_RESULT ChannelControlI::validate(const void *handle, ChannelControlI **control, SystemLockScope *scope)
{
    if (uintptr_t(handle) & 1)
    {
        ChannelI *channel = nullptr;
        const ZIRK_RESULT result = ChannelI::validate(handle, &channel, scope);
        *control = channel;
        return result;
    }
    ChannelGroupI *group = nullptr;
    const ZIRK_RESULT result = ChannelGroupI::validate(handle, &group, scope);
    *control = group;
    return result;
}

ZIRK_RESULT ChannelControlI::invokeCallback(ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *data1, void *data2)
{
    SystemCore *const system = mSystem;
    // false: this thread holds the API lock during the callback.
    if (system->enterUserCallback(false) != ZIRK_OK)
        return ZIRK_OK; // callbacks are never nested: this one is dropped, because another one is running
    const ZIRK_RESULT result =
        mCallback(reinterpret_cast<ZIRK_CHANNELCONTROL *>(uintptr_t(mHandle)), controlType(), type, data1, data2);
    ZIRK_TRY(system->leaveUserCallback());
    system->mDeferredEndCallbacks->invokeAll();
    return result;
}

ZIRK_RESULT ChannelControlI::getPaused(bool &paused)
{
    paused = mFlags & kControlPaused;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::setCallback(ZIRK_CHANNELCONTROL_CALLBACK callback)
{
    mCallback = callback;
    return ZIRK_OK;
}

// --- Levels.

ZIRK_RESULT ChannelControlI::setVolumeRamp(bool ramp)
{
    setFlag(kControlNoRamp, !ramp);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::getVolumeRamp(bool *ramp)
{
    ZIRK_ASSERT(ramp, ZIRK_ERR_BAD_ARGUMENT);
    *ramp = !(mFlags & kControlNoRamp);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::setMute(bool mute)
{
    if (mute == bool(mFlags & kControlMuted))
        return ZIRK_OK;
    setFlag(kControlMuted, mute);
    markChanged(kControlAudibilityChanged);
    return setVolume(true, mVolume);
}

ZIRK_RESULT ChannelControlI::getMute(bool &mute)
{
    mute = mFlags & kControlMuted;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::setPitchInternal(float pitch)
{
    ZIRK_REQUIRE(!std::isnan(pitch), ZIRK_ERR_BAD_FLOAT);
    mPitch = std::max(pitch, 0.0f);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::setReverbPropertiesInternal(int instance, float wet)
{
    ZIRK_REQUIRE(areFinite(wet), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(unsigned(instance) < ZIRK_REVERB_MAXINSTANCES, ZIRK_ERR_REVERB_BAD_INSTANCE);
    mReverbWet[instance] = wet;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::setReverbWet(int instance, float wet)
{
    DSPI *const reverb = mSystem->mReverb[instance];
    DSPConnectionI *send = mReverbConnection[instance].get();
    if (!reverb || wet == 0)
    {
        mReverbConnection[instance] = {};
        return reverb && send ? mSystem->post(DisconnectConnectionCmd{send}) : ZIRK_OK;
    }
    const SystemCrit lock(mSystem, CRIT_DSP_QUEUE); // no block is mixed before the level is set
    if (!send)
    {
        ZIRK_TRY(reverb->addReverbSend(mFader, &send));
        mReverbConnection[instance] = WeakRef(send);
        ZIRK_TRY(send->setMix(0, {.ramp = 0})); // if the sound already plays, the send fades in from silence
    }
    return updateReverbLevel(instance, *send);
}

ZIRK_RESULT ChannelControlI::updateReverbLevels()
{
    for (int i = 0; i < ZIRK_REVERB_MAXINSTANCES; ++i)
        if (DSPConnectionI *const send = mReverbConnection[i].get())
            ZIRK_TRY(updateReverbLevel(i, *send));
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::getReverbProperties(int instance, float &wet)
{
    ZIRK_REQUIRE(unsigned(instance) < ZIRK_REVERB_MAXINSTANCES, ZIRK_ERR_REVERB_BAD_INSTANCE);
    wet = mReverbWet[instance];
    return ZIRK_OK;
}

// The following three functions do nothing for a group, because a group has no low-pass filter, and no levels for
// single input channels. ChannelI overrides these functions.
ZIRK_RESULT ChannelControlI::setLowPassGain(float gain)
{
    return areFinite(gain) ? ZIRK_OK : ZIRK_ERR_BAD_FLOAT;
}

ZIRK_RESULT ChannelControlI::getLowPassGain(float *)
{
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::setMixLevelsInput(float *, int)
{
    return ZIRK_OK;
}

// Pans the signal between left and right. A signal with more than two channels is first mixed down to stereo, so that
// no channel is lost.
ZIRK_RESULT ChannelControlI::setPan(float pan)
{
    ZIRK_REQUIRE(areFinite(pan), ZIRK_ERR_BAD_FLOAT);
    // Equal-power panning: the squares of both gains sum to 1.
    const float rightPower = std::clamp((pan + 1) * 0.5f, 0.0f, 1.0f);
    const float sideGains[] = {std::sqrt(1 - rightPower), std::sqrt(rightPower)};
    int inputChannels = 0;
    ZIRK_TRY(getPanInputs(&inputChannels));
    if (inputChannels <= 2)
        return setMixLevelsOutput(sideGains[0], sideGains[1], 0, 0, 0, 0, 0, 0);
    if (mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_RAW) // the engine doesn't know where the speakers are
        return ZIRK_OK;
    float matrix[kKernelSize] = {}; // one row of kKernelStride gains for each output
    ZIRK_TRY(buildDefaultMixMatrix(matrix, false, 2, inputChannels, 1));
    for (int side = 0; side < 2; ++side)
        for (int in = 0; in < inputChannels; ++in)
            matrix[side * kKernelStride + in] *= sideGains[side];
    return setMixMatrix(matrix, std::max(mSystem->mSpeakerModeChannels, 2), inputChannels, kKernelStride, true);
}

ZIRK_RESULT ChannelControlI::setMixMatrixInternal(float *matrix, int outChannels, int inChannels, int rowStride,
                                                  bool store)
{
    mPannedInputs = 0; // makes updatePanning() compute the panning matrix again
    if (!store)
        return ZIRK_OK;
    if (!matrix)
        return mMixMatrix.release(MemPool::global());

    const auto isChannelCount = [](int n) { return n > 0 && n <= ZIRK_MAX_CHANNEL_WIDTH; };
    ZIRK_REQUIRE(isChannelCount(outChannels) && isChannelCount(inChannels) && rowStride >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(hasFiniteGains(matrix, outChannels, inChannels, rowStride), ZIRK_ERR_BAD_FLOAT);

    // The stored matrix has a row for each output, and at least as many columns as rows. Columns without an input are
    // 0.
    if (!mMixMatrix.mData || inChannels > mMixMatrix.numin() || outChannels != mMixMatrix.numout())
        ZIRK_TRY(mMixMatrix.alloc(MemPool::global(), outChannels, std::max(inChannels, outChannels)));
    return mMixMatrix.set(matrix, outChannels, inChannels, rowStride);
}

ZIRK_RESULT ChannelControlI::getMixMatrix(float *matrix, int *outChannels, int *inChannels, int rowStride)
{
    return mMixMatrix.get(matrix, outChannels, inChannels, rowStride);
}

ZIRK_RESULT ChannelControlI::applyStoredMatrix()
{
    return setMixMatrix(mMixMatrix.mData, mMixMatrix.numout(), mMixMatrix.numin(), 0, false);
}

// --- Fades and delays.

ZIRK_RESULT ChannelControlI::addFadePoint(uint64_t clock, float volume)
{
    ZIRK_REQUIRE(areFinite(volume), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(mFader, ZIRK_ERR_DSP_UNIT_MISSING);
    ZIRK_TRY(mFader->addFadePoint(clock, volume));
    return queueForUpdate();
}

ZIRK_RESULT ChannelControlI::setFadePointRamp(uint64_t clock, float volume)
{
    ZIRK_REQUIRE(areFinite(volume), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(mFader, ZIRK_ERR_DSP_UNIT_MISSING);
    // Before the start of the delay window nothing has been mixed yet, so the ramp may begin at any clock.
    const uint64_t now = parentClock(), mixedUntil = mDelayStart < now ? now : 0;
    ZIRK_TRY(mFader->setFadePointRamp(clock, volume, mixedUntil));
    return queueForUpdate();
}

ZIRK_RESULT ChannelControlI::removeFadePoints(uint64_t start, uint64_t end)
{
    if (mFader)
        ZIRK_TRY(mFader->removeFadePoints(start, end, parentClock()));
    return queueForUpdate();
}

ZIRK_RESULT ChannelControlI::getFadePoints(unsigned int *count, uint64_t *clocks, float *volumes)
{
    ZIRK_REQUIRE(mFader, ZIRK_ERR_DSP_UNIT_MISSING);
    return mFader->getFadePoints(count, clocks, volumes);
}

ZIRK_RESULT ChannelControlI::setDelay(uint64_t start, uint64_t end, bool stopChannels)
{
    // A delay window whose start is after its end is stored for getDelay, but mDSPHead refuses it. If the host sets the
    // same wrong window again, the call must fail again, so this function must not return early.
    const bool isValidWindow = !start || !end || start <= end;
    if (isValidWindow && start == mDelayStart && end == mDelayEnd && stopChannels == mDelayStopChannels)
        return ZIRK_OK;
    mDelayStart = start;
    mDelayEnd = end;
    mDelayStopChannels = stopChannels;
    ZIRK_REQUIRE(mDSPHead, ZIRK_ERR_DSP_UNIT_MISSING);
    ZIRK_TRY(mDSPHead->setDelay(start, end, stopChannels));
    return queueForUpdate();
}

// The master group has no parent, and returns its own clock.
uint64_t ChannelControlI::parentClock() const
{
    const ChannelControlI *const clockOwner = mChannelGroupParent ? mChannelGroupParent : this;
    return clockOwner->mDSPTail ? uint64_t(clockOwner->mDSPTail->mJob.mClockNext) : 0;
}

// A channel with a delayed start gets its voice this long before the start. Hosts call System::update more often than
// that, so no start is late.
constexpr uint32_t kVoiceLeadMs = 100;

bool ChannelControlI::isOutsideDelayWindow() const
{
    if ((!mDelayStart && !mDelayEnd) || !mChannelGroupParent)
        return false;
    const uint64_t now = parentClock();
    const uint32_t clockPerSample = mChannelGroupParent->mDSPTail->mJob.mClockIncrement;
    const uint64_t leadClocks = uint64_t(clockPerSample) * uint32_t(mSystem->mDSPSampleRate) / 1000 * kVoiceLeadMs;
    return mDelayStart > now + leadClocks || (mDelayEnd && mDelayEnd <= now);
}

bool ChannelControlI::hasPlannedEndPassed() const
{
    return mDelayStopChannels && mDelayEnd && mDelayEnd <= parentClock();
}

bool ChannelControlI::hasPendingDelay() const
{
    return std::max(mDelayStart, mDelayEnd) > parentClock();
}

ZIRK_RESULT ChannelControlI::getDelay(uint64_t *start, uint64_t *end, bool *stopChannels)
{
    give(start, mDelayStart);
    give(end, mDelayEnd);
    give(stopChannels, mDelayStopChannels);
    return ZIRK_OK;
}
