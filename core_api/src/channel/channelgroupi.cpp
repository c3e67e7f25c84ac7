// The tree of channel groups, and what a group does to all channels and groups below: stop, pause, levels and 3D.
// Channels below a group with kGroupPaused or kGroupSuspended need no voices.
#include "channel/channelgroupi.h"

#include "channel/channeli.h"
#include "core/systemobjects.h"
#include "core/threadsafe.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"
#include "effect/dsp_return.h"
#include "runtime/give.h"
#include "runtime/strings.h"

#include <algorithm>

constexpr char kReturnBusPrefix[] = "ReturnBus"; // the event runtime gives such names to groups with return units

ChannelGroupI::ChannelGroupI()
{
    mHandle = uintptr_t(this);
}

ChannelGroupI::~ChannelGroupI()
{
    gSystemObjects<ChannelGroupI>.remove(this, mSystem);
    releaseFader();
}

ZIRK_RESULT ChannelGroupI::init(DSPFader *fader, const char *name)
{
    mDSPHead = mDSPTail = mFader = fader;
    fader->mOwner = this;
    ZIRK_REQUIRE(gSystemObjects<ChannelGroupI>.add(this, mSystem), ZIRK_ERR_NO_MEMORY);
    fader->mJob.set(DSP_SYSTEM_OWNED | DSP_IN_CHAIN | DSP_BUS);
    ZIRK_TRY(fader->setActive(true));
    if (!name)
        return ZIRK_OK;
    if (ZIRK_strncmp(name, kReturnBusPrefix, sizeof kReturnBusPrefix - 1) == 0)
        mFlags |= kGroupAlwaysUpdate;
    mName.reset(ZIRK_strdup(name));
    return mName ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

ZIRK_RESULT ChannelGroupI::releaseFader()
{
    if (!mFader)
        return ZIRK_OK;
    mFader->mJob.set(DSP_SYSTEM_OWNED | DSP_IN_CHAIN, false);
    DSPFader *fader = std::exchange(mFader, nullptr);
    {
        SystemCrit lock(mSystem, CRIT_CLOCKS);
        mDSPHead = mDSPTail = nullptr;
    }
    return fader->release();
}

ZIRK_RESULT ChannelGroupI::validate(const void *handle, ChannelGroupI **group, SystemLockScope *scope)
{
    return findObjectOf(handle, group, scope);
}

// --- The tree.

ZIRK_RESULT ChannelGroupI::addGroup(ChannelGroupI *child, bool propagateClock, DSPConnectionI **connection)
{
    ZIRK_REQUIRE(child, ZIRK_ERR_BAD_ARGUMENT);
    for (const ChannelGroupI *above = this; above; above = above->mChannelGroupParent)
        ZIRK_REQUIRE(above != child, ZIRK_ERR_BAD_ARGUMENT); // a group can't be below itself
    if (child->mChannelGroupParent == this)
    {
        if (connection)
            child->mDSPHead->getOutput(0, nullptr, connection, true);
        return ZIRK_OK;
    }
    {
        SystemCrit premixLock(mSystem, CRIT_DSP_PREMIX); // the mixer advances the clocks of units under this lock
        SystemCrit lock(mSystem, CRIT_DSP_QUEUE);        // no block is mixed while the child is disconnected
        if (ChannelGroupI *oldParent = child->mChannelGroupParent)
        {
            oldParent->mGroups.unlink(child);
            ZIRK_TRY(oldParent->mDSPTail->disconnectFrom(child->mDSPHead, nullptr, ZIRK_DSPCONNECTION_TYPE_STANDARD));
        }
        ZIRK_TRY(mGroups.pushBack(child));
        {
            SystemCrit clocksLock(mSystem, CRIT_CLOCKS);
            child->mChannelGroupParent = this;
        }
        DSPConnectionI *newConnection = nullptr;
        ZIRK_TRY(mDSPTail->addInputInTree(child->mDSPHead, &newConnection));
        if (child->mPort && !child->mPortPassThrough)
            ZIRK_TRY(newConnection->setMix(0.0f)); // the child is only heard on its output port
        if (connection)
            *connection = newConnection;
        if (propagateClock)
            child->setClock(mDSPTail->mJob);
    }
    child->updatePausedFlag(mFlags & kGroupPaused);
    child->updateSuspendedFlag(mFlags & kGroupSuspended);
    ZIRK_TRY(child->updateOcclusionGains());
    ZIRK_TRY(child->updateEffectiveVolume());
    return child->applyPauseToChannels();
}

void ChannelGroupI::setClock(const DSPClock &clock)
{
    for (int i = 0; i < mNumDSPs; ++i)
    {
        unitAt(i)->mJob.mClock = clock.mClock;
        unitAt(i)->mJob.mClockNext = clock.mClockNext;
    }
    // The mixer skips sleeping voices, and assumes that they have started. On the new clock, this may be wrong: the
    // start that setDelay has planned may still be in the future. So wake all voices.
    for (ChannelI *channel : mChannels)
        if (channel->mVirtualDSP.isAsleep())
            mSystem->post(WakeCmd{&channel->mVirtualDSP});
    for (ChannelGroupI *child : mGroups)
        child->setClock(clock);
}

ZIRK_RESULT ChannelGroupI::release()
{
    ZIRK_REQUIRE(this != mSystem->mMasterChannelGroup, ZIRK_ERR_BAD_HANDLE);
    return releaseInternal(false);
}

ZIRK_RESULT ChannelGroupI::releaseInternal(bool recursive)
{
    const InUse inUse(this);
    gSystemObjects<ChannelGroupI>.remove(this, mSystem); // so that callbacks can't add anything to the group any more
    const ZIRK_RESULT result = dissolve(recursive);
    if (result == ZIRK_OK)
    {
        mReleased = true;
        mHandle = 0; // update3D() compares the handle, to notice that a callback has released the group
    }
    else
        gSystemObjects<ChannelGroupI>.add(this, mSystem);
    return result;
}

ZIRK_RESULT ChannelGroupI::dissolve(bool recursive)
{
    ChannelGroupI *master = mSystem->mMasterChannelGroup;
    while (recursive && !mGroups.isEmpty())
        ZIRK_TRY(mGroups.first()->releaseInternal(true));
    if (this != master && master)
    {
        // If the group's channels should stop at the end of its delay window, and this end has passed, the mixer would
        // stop them in its next block. But the channels leave the group now, so they must be stopped here.
        if (hasPlannedEndPassed())
            ZIRK_TRY(stop());
        // Unpauses the whole group before its channels are moved. If they were unpaused one by one, they would steal
        // voices from each other.
        if (mChannelGroupParent && mChannelGroupParent->mFlags & kGroupPaused)
            ZIRK_TRY(master->addGroup(this, false, nullptr));
        ZIRK_TRY(setPaused(false));
        while (ChannelI *channel = mChannels.first())
            ZIRK_TRY(channel->setChannelGroup(nullptr));
        while (ChannelGroupI *child = mGroups.first())
            ZIRK_TRY(master->addGroup(child, true, nullptr));
    }
    if (mPort)
        ZIRK_TRY(mSystem->detachChannelGroupFromPort(this));
    if (mDSPHead)
        ZIRK_TRY(removeDSP(nullptr)); // the host still owns its units, and may use them elsewhere
    cancelOcclusion();
    ZIRK_TRY(releaseFader());
    mMixMatrix.release(MemPool::global());
    IntrusiveList<ChannelGroupI, InParent>::unlink(this);
    IntrusiveList<ChannelGroupI, InGroupUpdate>::unlink(this);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::getChannel(int index, ZIRK_CHANNEL *&channel)
{
    channel = nullptr;
    ZIRK_REQUIRE(index >= 0 && index < mNumChannels, ZIRK_ERR_BAD_ARGUMENT);
    auto channelAtIndex = mChannels.begin();
    for (; index > 0; --index)
        ++channelAtIndex;
    channel = reinterpret_cast<ZIRK_CHANNEL *>(uintptr_t(channelAtIndex->mHandle));
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::getNumGroups(int &count)
{
    count = mGroups.count();
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::getGroup(int index, ChannelGroupI *&group)
{
    group = nullptr;
    ZIRK_REQUIRE(index >= 0, ZIRK_ERR_BAD_ARGUMENT);
    for (ChannelGroupI *child : mGroups)
        if (index-- == 0)
        {
            group = child;
            return ZIRK_OK;
        }
    return ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT ChannelGroupI::getParentGroup(ChannelGroupI *&group)
{
    group = mChannelGroupParent;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::getName(char *name, int length)
{
    ZIRK_REQUIRE(name && length > 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_strcpy_safe(name, mName ? mName.get() : "(null)", std::min(length, 256));
    return ZIRK_OK;
}

// --- Calls to all channels of the group and of the groups below. Each call may invoke callbacks, in which the host may
// stop or release other channels and groups. So the handles are collected first, and each is checked before its channel
// is called.

ZIRK_RESULT ChannelGroupI::collectChannelHandles(DynamicArray<uint64_t> &handles) const
{
    for (const ChannelI *channel : mChannels)
        ZIRK_TRY(handles.pushBack(channel->mHandle));
    for (const ChannelGroupI *child : mGroups)
        ZIRK_TRY(child->collectChannelHandles(handles));
    return ZIRK_OK;
}

template <class Action> ZIRK_RESULT ChannelGroupI::forEachChannelBelow(Action action) const
{
    LocalArray<uint64_t, 64> handles;
    ZIRK_TRY(collectChannelHandles(handles));
    for (const uint64_t handle : handles)
    {
        ChannelI *channel = nullptr;
        if (ChannelI::validate(reinterpret_cast<void *>(handle), &channel, nullptr) == ZIRK_OK && channel->mRealChannel)
            ZIRK_TRY(action(*channel));
    }
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::stop()
{
    return forEachChannelBelow([](ChannelI &channel) { return channel.stop(); });
}

ZIRK_RESULT ChannelGroupI::fadeOut()
{
    return forEachChannelBelow([](ChannelI &channel) { return channel.stopEx(STOP_ALL | STOP_FADES); });
}

ZIRK_RESULT ChannelGroupI::isPlaying(bool &playing)
{
    playing = false;
    for (ChannelI *channel : mChannels)
        if (channel->isPlaying(playing) == ZIRK_OK && playing)
            return ZIRK_OK;
    for (ChannelGroupI *child : mGroups)
    {
        ZIRK_TRY(child->isPlaying(playing));
        if (playing)
            return ZIRK_OK;
    }
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::setPaused(bool paused)
{
    if (paused == bool(mFlags & kControlPaused))
        return ZIRK_OK;
    const InUse inUse(this);
    setFlag(kControlPaused, paused);
    updatePausedFlag(mChannelGroupParent && mChannelGroupParent->mFlags & kGroupPaused);
    if (!paused) // before the channels are unpaused: their importance depends on the group's new level
        ZIRK_TRY(updateEffectiveVolume());
    ZIRK_TRY(applyPauseToChannels());
    if (mReleased) // the host has released the group in a callback
        return ZIRK_OK;
    if (!paused && mMode & ZIRK_3D)
    {
        mFlags |= kControlFirst3DUpdate; // levels jump instead of ramping
        const ZIRK_RESULT result = update(0, false);
        mFlags &= ~kControlFirst3DUpdate;
        ZIRK_TRY(result);
    }
    return mDSPHead ? mDSPHead->setActive(!paused) : ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::setClockStopped(bool stopped)
{
    if (stopped == bool(mFlags & kGroupClockStopped))
        return ZIRK_OK;
    setFlag(kGroupClockStopped, stopped);
    // The next update calls updateSuspendedFlag(), which frees the voices of all channels below.
    ZIRK_TRY(queueForUpdate());
    return mDSPHead ? mDSPHead->setClockStopped(stopped) : ZIRK_OK;
}

void ChannelGroupI::enableSubsampleStart()
{
    if (mDSPHead)
        mDSPHead->mJob.set(DSP_SUBSAMPLE_START);
}

ZIRK_RESULT ChannelGroupI::applyPauseToChannels() const
{
    // Each channel that is unpaused gets a voice only if it is important enough. So update the importance of all first.
    if (!(mFlags & kGroupPaused))
        ZIRK_TRY(forEachChannelBelow([](ChannelI &channel) { return channel.updateImportance(); }));
    return forEachChannelBelow([](ChannelI &channel) { return channel.setPaused(channel.mFlags & kControlPaused); });
}

void ChannelGroupI::updatePausedFlag(bool parentPaused)
{
    const bool paused = parentPaused || mFlags & kControlPaused;
    if (paused && !(mFlags & kGroupPaused))
        mPausedAtBlock = mSystem->mMixerBlockNumber;
    setFlag(kGroupPaused, paused);
    markChanged(kControlAudibilityChanged);
    for (ChannelGroupI *child : mGroups)
        child->updatePausedFlag(paused);
}

void ChannelGroupI::updateSuspendedFlag(bool parentSuspended)
{
    const bool suspended = parentSuspended || mFlags & kGroupClockStopped || isOutsideDelayWindow();
    if (suspended == bool(mFlags & kGroupSuspended))
        return;
    setFlag(kGroupSuspended, suspended);
    for (ChannelI *channel : mChannels)
        channel->markChanged(kControlAudibilityChanged);
    for (ChannelGroupI *child : mGroups)
        child->updateSuspendedFlag(suspended);
}

// --- Levels.

ZIRK_RESULT ChannelGroupI::setVolume(bool force, float volume)
{
    ZIRK_REQUIRE(areFinite(volume), ZIRK_ERR_BAD_FLOAT);
    const bool changed = volume != mVolume;
    mVolume = volume;
    if (mFader)
    {
        const bool mustJump = mFlags & (kControlFirst3DUpdate | kControlNoRamp) || isPausedInMixer();
        const float gain = volume * directGain() * blend3D(mRolloffGain) * blend3D(mConeGain);
        ZIRK_TRY(mFader->setMix(mFlags & kControlMuted ? 0 : gain, {.ramp = mustJump ? 0 : kRampSamples}));
    }
    if (!changed && !force)
        return ZIRK_OK;
    const bool wasSilent = mAudibility == 0;
    ZIRK_TRY(updateOverallGain(force));
    // If the group was silent and still is, the channels below get no new level, and the next update would skip them.
    // But after this change, a sidechain may use their signal again, and they would need voices. So the next update
    // must visit them.
    if (wasSilent && mAudibility == 0)
        mSystem->mPlaying.queueAllChannels();
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::getAudibility(float *audibility)
{
    ZIRK_ASSERT(audibility, ZIRK_ERR_BAD_ARGUMENT);
    *audibility = mAudibility;
    return ZIRK_OK;
}

// Multiplies the group's levels with those of the groups above. If a product has changed, updates all groups and
// channels below.
ZIRK_RESULT ChannelGroupI::updateEffectiveVolume()
{
    const ChannelGroupI *parent = mChannelGroupParent;
    float volume = 0;
    float audibility = 0;
    float sendLevel = 0;
    if (!(mFlags & (kControlMuted | kGroupPaused)))
    {
        const double spatialGain = mMode & ZIRK_3D ? gain3D() : hostOcclusion().directGain();
        const double audibilityAfterFader = mPostFaderSendGain + mOverallGain * (parent ? parent->mAudibility : 1);
        volume = finiteLevel(double(mVolume) * (parent ? parent->mEffectiveVolume : 1));
        audibility = finiteLevel(audibilityAfterFader * spatialGain + mPreFaderSendGain);
    }
    // A pause doesn't change the send levels. Otherwise, the sends would fade in after the pause.
    if (!(mFlags & kControlMuted))
    {
        // Without occlusion: sendLevel() applies mReverbGainOfGroups instead.
        const double coneAndRolloff = mMode & ZIRK_3D ? double(blend3D(mConeGain)) * blend3D(mRolloffGain) : 1;
        sendLevel = finiteLevel(double(mOverallGain) * (parent ? parent->mSendLevel : 1) * coneAndRolloff * mFadeRatio);
    }
    // The group's own reverb sends only depend on the levels of the groups above.
    ZIRK_TRY(updateReverbLevels());
    if (volume == mEffectiveVolume && audibility == mAudibility && sendLevel == mSendLevel)
        return ZIRK_OK;
    mEffectiveVolume = volume;
    mAudibility = audibility;
    mSendLevel = sendLevel;
    updateReturnGains();
    for (ChannelGroupI *child : mGroups)
        ZIRK_TRY(child->updateEffectiveVolume());
    for (ChannelI *channel : mChannels)
        channel->updateEffectiveVolume();
    return ZIRK_OK;
}

// Passes the group's audibility to the return units in the chain: the signals that they receive are heard at this
// level.
void ChannelGroupI::updateReturnGains()
{
    for (int i = 0; i < mNumDSPs; ++i)
        if (isBuiltIn<DSPReturn>(*unitAt(i)))
            static_cast<DSPReturn *>(unitAt(i))->setGain(mAudibility);
}

ZIRK_RESULT ChannelGroupI::setPitch(float pitch)
{
    ZIRK_TRY(setPitchInternal(pitch));
    return applyPitch();
}

// The pitch sets how fast the clock at the chain's head runs. All channels and groups below follow this clock.
ZIRK_RESULT ChannelGroupI::applyPitch()
{
    mHeadPitch = mPitch * (mMode & ZIRK_3D ? blend3D(mDopplerFactor) : 1);
    return mDSPHead ? mDSPHead->setPitch(mHeadPitch) : ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::applyDoppler()
{
    return mHeadPitch == mPitch * blend3D(mDopplerFactor) ? ZIRK_OK : applyPitch();
}

ZIRK_RESULT ChannelGroupI::setMixLevelsOutput(float frontLeft, float frontRight, float center, float lfe,
                                              float surroundLeft, float surroundRight, float backLeft, float backRight)
{
    ZIRK_REQUIRE(areFinite(frontLeft, frontRight, center, lfe, surroundLeft, surroundRight, backLeft, backRight),
                 ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(mFader, ZIRK_ERR_DSP_UNIT_MISSING);
    const int channels = mSystem->mSpeakerModeChannels;
    float matrix[kKernelSize] = {};
    int columns = 0;
    ZIRK_TRY(DSPI::calculateDefaultMixMatrix(mSystem->mSpeakerMode, channels, 0, matrix, &columns, frontLeft,
                                             frontRight, center, lfe, surroundLeft, surroundRight, backLeft,
                                             backRight));
    if (columns == 0) // in ZIRK_SPEAKERMODE_RAW, the engine doesn't know where the speakers are
        return ZIRK_OK;
    return setMixMatrix(matrix, channels, channels, columns, true);
}

ZIRK_RESULT ChannelGroupI::getPanInputs(int *channels)
{
    ZIRK_REQUIRE(mFader, ZIRK_ERR_DSP_UNIT_MISSING);
    *channels = mSystem->mSpeakerModeChannels;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::setMixMatrix(float *matrix, int outChannels, int inChannels, int rowStride, bool store)
{
    ZIRK_TRY(setMixMatrixInternal(matrix, outChannels, inChannels, rowStride, store));
    if (store)
    {
        const int speakers = mSystem->mSpeakerModeChannels;
        const int oldMatrixInputs = std::exchange(mMatrixInputs, matrix ? inChannels : 0);
        int faderChannels = 0;
        ZIRK_TRY(getSourceChannels(faderChannels));
        // A matrix for the speakers brings their channel format, and takes it away again. The host may have set any
        // other format, so that one stays.
        if (mMatrixInputs == speakers || (oldMatrixInputs == speakers && faderChannels == speakers))
            ZIRK_TRY(applyInputFormat());
    }
    return mFader ? mFader->setMixMatrix(matrix, outChannels, inChannels, rowStride,
                                         mFlags & kControlNoRamp ? 0 : kRampSamples, true)
                  : ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::getSourceChannels(int &channels)
{
    channels = 0;
    if (mFader)
        ZIRK_TRY(mFader->getChannelFormat(nullptr, &channels, nullptr));
    channels = std::max(channels, 1);
    return ZIRK_OK;
}

// A 3D group mixes all its input to mono. If the host's matrix has several inputs, the mono signal goes to the first
// two, left and right, with half the power each.
float ChannelGroupI::hostGain(int out, int in) const
{
    constexpr float kHalfPower = 0.70710678f;
    return mMatrixInputs > 1 ? (mMixMatrix.at(out, 0) + mMixMatrix.at(out, 1)) * kHalfPower : mMixMatrix.at(out, in);
}

ZIRK_RESULT ChannelGroupI::isVirtual(bool &isVirtual)
{
    isVirtual = false;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::getDSPClock(uint64_t *clock, uint64_t *parentClock)
{
    SystemCrit lock(mSystem, CRIT_CLOCKS);
    ZIRK_REQUIRE(mDSPTail, ZIRK_ERR_DSP_UNIT_MISSING);
    const DSPI *parent = mChannelGroupParent ? mChannelGroupParent->mDSPTail : mDSPTail;
    if (clock)
        *clock = mDSPTail->mJob.mClockNext; // the clock at the start of the next block
    if (parentClock)
        *parentClock = parent->mJob.mClockNext;
    return ZIRK_OK;
}

// --- Reverb sends.

ZIRK_RESULT ChannelGroupI::setReverbProperties(int instance, float wet)
{
    if (this == mSystem->mMasterChannelGroup)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ChannelGroupI", "setReverbProperties",
                 "Cannot set reverb properties on the master channel group, it would cause a circular dependency as "
                 "global reverb feeds into it.\n");
        return ZIRK_ERR_DSP_CONNECT;
    }
    float oldWet = 0;
    getReverbProperties(instance, oldWet); // the next call refuses an invalid instance
    ZIRK_TRY(setReverbPropertiesInternal(instance, wet));
    if ((oldWet != 0) != (wet != 0))
        ZIRK_TRY(updateOcclusionGains()); // channels behind a wall may now be heard through the reverb
    return updateReverbConnection(instance);
}

ZIRK_RESULT ChannelGroupI::updateReverbLevel(int instance, DSPConnectionI &send)
{
    ZIRK_ASSERT(mChannelGroupParent, ZIRK_ERR_INTERNAL_FAULT);
    const ZIRK_RESULT result =
        send.setMix(finiteLevel(double(mReverbWet[instance]) * mChannelGroupParent->sendLevel()));
    return result == ZIRK_ERR_BAD_HANDLE ? ZIRK_OK : result; // the mixer may have disconnected the send by now
}

ZIRK_RESULT ChannelGroupI::updateReverbConnectionRecursive(int instance)
{
    ZIRK_TRY(updateReverbConnection(instance));
    for (ChannelGroupI *child : mGroups)
        ZIRK_TRY(child->updateReverbConnectionRecursive(instance));
    return ZIRK_OK;
}

// --- 3D.

ZIRK_RESULT ChannelGroupI::getMode(unsigned int &mode)
{
    mode = mMode & ~kModeInaudible;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::setMode(unsigned int mode)
{
    const uint32_t oldMode = mMode;
    mMode = (mergeMode(mMode, mode) & ~kModeInaudible) | (mode & kModeInaudible);
    if (mode & ZIRK_2D)
    {
        mMode = (mMode & ~ZIRK_3D) | ZIRK_2D;
        reset3DGains();
        ZIRK_TRY(updateOcclusionGains());
        ZIRK_TRY(applyInputFormat());
        ZIRK_TRY(applyStoredMatrix());
        ZIRK_TRY(applyPitch());
        ZIRK_TRY(setVolume(true, mVolume));
    }
    else if (mode & ZIRK_3D)
    {
        mMode = (mMode & ~ZIRK_2D) | ZIRK_3D;
        ZIRK_TRY(updateOcclusionGains());
        ZIRK_TRY(applyInputFormat());
    }
    const uint32_t changedModes = oldMode ^ mMode;
    if (changedModes & mMode & ZIRK_3D_IGNOREGEOMETRY)
        ZIRK_TRY(set3DOcclusionInternal(true, 0, 0));
    if (changedModes & (ZIRK_3D | kRolloffModes | ZIRK_3D_IGNOREGEOMETRY | ZIRK_3D_HEADRELATIVE))
        return markChanged(kControl3DChanged);
    return queueForUpdate();
}

// Sets the channel format of the fader's input. A 3D group mixes its input to mono. If the host's matrix has an input
// for each speaker, as after setPan, the input has the layout of the speakers. Otherwise, the input has the format of
// the signal that arrives.
ZIRK_RESULT ChannelGroupI::applyInputFormat()
{
    if (!mFader)
        return ZIRK_OK;
    if (mMode & ZIRK_3D)
        return mFader->setChannelFormat(0, 1, ZIRK_SPEAKERMODE_MONO);
    const int speakers = mSystem->mSpeakerModeChannels;
    return mMatrixInputs == speakers ? mFader->setChannelFormat(0, speakers, mSystem->mSpeakerMode)
                                     : mFader->setChannelFormat(0, 0, ZIRK_SPEAKERMODE_DEFAULT);
}

ZIRK_RESULT ChannelGroupI::set3DOcclusion(float direct, float reverb)
{
    ZIRK_REQUIRE(areFinite(direct, reverb), ZIRK_ERR_BAD_FLOAT);
    setHostOcclusion(direct, reverb);
    markChanged(kControlAudibilityChanged);
    ZIRK_TRY(updateOcclusionGains());
    return setVolume(false, mVolume);
}

ZIRK_RESULT ChannelGroupI::set3DOcclusionInternal(bool setTarget, float direct, float reverb)
{
    mGeometryOcclusion = {std::clamp(direct, 0.0f, 1.0f), std::clamp(reverb, 0.0f, 1.0f)};
    if (setTarget)
        mGeometryOcclusionTarget = mGeometryOcclusion;
    mFlags |= kControlAudibilityChanged;
    return updateOcclusionGains();
}

ZIRK_RESULT ChannelGroupI::get3DOcclusion(float *direct, float *reverb)
{
    give(direct, mGeometryOcclusion.direct);
    give(reverb, mGeometryOcclusion.reverb);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelGroupI::updateOcclusionGains()
{
    const ChannelGroupI *parent = mChannelGroupParent;
    mDirectGainOfGroups = directGain() * (parent ? parent->mDirectGainOfGroups : 1);
    mReverbGainOfGroups =
        hostOcclusion().reverbGain() * mGeometryOcclusion.reverbGain() * (parent ? parent->mReverbGainOfGroups : 1);
    ZIRK_TRY(updateReverbLevels());
    for (ChannelI *channel : mChannels)
        channel->updateEffectiveVolume();
    for (ChannelGroupI *child : mGroups)
        ZIRK_TRY(child->updateOcclusionGains());
    return ZIRK_OK;
}

bool ChannelGroupI::hasChannelThatIsNew(bool isNew) const
{
    const auto isCounted = [isNew](const ChannelControlI &control)
    { return isNew || !(control.mFlags & kControlPaused); };
    for (const ChannelI *channel : mChannels)
        if (channel->isNew() == isNew && isCounted(*channel))
            return true;
    for (const ChannelGroupI *child : mGroups)
        if (isCounted(*child) && child->hasChannelThatIsNew(isNew))
            return true;
    return false;
}

// --- The group's part of System::update.

ZIRK_RESULT ChannelGroupI::update(int elapsedMs, bool force)
{
    const InUse inUse(this);
    leaveUpdateListIfDone();
    ZIRK_TRY(updateOverallGain(false)); // also keeps the group on the update list during fades
    updateSuspendedFlag(mChannelGroupParent && mChannelGroupParent->mFlags & kGroupSuspended);
    const ZIRK_RESULT result = mMode & ZIRK_3D ? update3D(elapsedMs, force) : ZIRK_OK;
    if (mReleased) // the host has released the group in a callback
        return ZIRK_OK;
    ZIRK_TRY(result);
    updateReturnGains();
    if (!(mFlags & (kControlAudibilityChanged | kControl3DChanged)) && !anyListenerMoved(*mSystem))
        return ZIRK_OK;
    mFlags &= ~(kControlAudibilityChanged | kControl3DChanged);
    return updateEffectiveVolume();
}

ZIRK_RESULT ChannelGroupI::queueForUpdate()
{
    mFlags |= kGroupQueuedAgain;
    if (IntrusiveList<ChannelGroupI, InGroupUpdate>::isLinked(this))
        return ZIRK_OK;
    return mSystem->mGroupUpdateList.pushBack(this);
}

ZIRK_RESULT ChannelGroupI::checkUpdateQueue()
{
    const bool hasFades = mFader && mFader->hasFadePoints();
    if (!(mMode & kModeInaudible) &&
        (mFlags & kGroupAlwaysUpdate || mMode & ZIRK_3D || mNumUnitsWithGain || hasFades || hasPendingDelay()))
        return queueForUpdate();
    return ZIRK_OK;
}

// Takes the group off the update list, unless queueForUpdate() was called since the last update.
void ChannelGroupI::leaveUpdateListIfDone()
{
    if (mFlags & kGroupQueuedAgain)
        mFlags &= ~kGroupQueuedAgain;
    else
        IntrusiveList<ChannelGroupI, InGroupUpdate>::unlink(this);
}
