// A channel from its start to its stop: the handle, the voice, pauses and the group. Also the settings of a channel.
// The words slot and play are explained in channeli.h.
#include "channel/channeli.h"

#include "channel/channelgroupi.h"
#include "channel/channelstream.h"
#include "channel/deferredendcallbacks.h"
#include "core/systemobjects.h"
#include "core/threadsafe.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"
#include "runtime/hostcallbacks.h"
#include "sound/mode.h"
#include "sound/soundgroupi.h"
#include "sound/stream.h"

#include <algorithm>

// The parts of a handle, from the lowest bit on. The first column is the number of bits:
//
//     1   always 1: tells the handle of a channel from that of a group
//     16  generation: changes with each start and each end of a play
//     12  index of the slot
//     3   index of the system in the process
//     32  how often the generation has wrapped. Without this count, a busy slot would repeat its handles within a week
constexpr uint32_t kAnyGeneration = 0xFFFF; // in handles from System::getChannel, which are valid for every play
constexpr uint64_t kNumGenerations = kAnyGeneration - 1; // from 1 to 0xFFFE
constexpr uint32_t kMaxSlotIndex = 0xFFF;

// The handle number of each slot (see handleNumberOf) when its system closed. The first index is that of the system.
// The next system with the same index counts on from these numbers, so that an old handle is never valid for a new
// channel.
static Relaxed<uint64_t> gLastHandleNumber[ZIRK_SYSTEMI_MAX][kMaxSlotIndex + 1];

static uint32_t generationOf(uint64_t handle)
{
    return handle >> 1 & 0xFFFF;
}

// A slot gets a new handle at each start and each end of a play, and its handles are numbered in this order. Returns
// the number of `handle`, which contains it as two values: the generation, and how often the generation has wrapped.
static uint64_t handleNumberOf(uint64_t handle)
{
    return (handle >> 32) * kNumGenerations + generationOf(handle);
}

ZIRK_RESULT ChannelI::validate(const void *handle, ChannelI **channel, SystemLockScope *scope)
{
    ZIRK_REQUIRE(channel, ZIRK_ERR_BAD_ARGUMENT);
    *channel = nullptr;
    const uint64_t handleBits = uintptr_t(handle);
    ZIRK_REQUIRE(generationOf(handleBits), ZIRK_ERR_BAD_HANDLE);
    SystemCore *system = nullptr;
    ZIRK_REQUIRE(SystemCore::getInstance(uint32_t(handleBits) >> 29, &system) == ZIRK_OK, ZIRK_ERR_BAD_HANDLE);
    if (scope)
        ZIRK_TRY(scope->lockSystem(system));
    ZIRK_REQUIRE(system->mChannel, ZIRK_ERR_NOT_INITIALISED);
    const uint32_t index = handleBits >> 17 & kMaxSlotIndex;
    ZIRK_REQUIRE(index < uint32_t(system->mNumChannels), ZIRK_ERR_BAD_HANDLE);

    ChannelI &slot = system->mChannel[index];
    // A valid handle is the slot's present one, or comes from System::getChannel.
    if (handleBits != slot.mHandle && (generationOf(handleBits) != kAnyGeneration || handleBits >> 32))
    {
        // The host may use the handle of an ended channel in its end callback, even if that callback runs later.
        if (ChannelI *const endedChannel = system->mDeferredEndCallbacks->find(handleBits))
        {
            *channel = endedChannel;
            return ZIRK_OK;
        }
        ZIRK_REQUIRE(handleBits >> 32 <= slot.mHandle >> 32, ZIRK_ERR_BAD_HANDLE); // no such handle exists yet
        // The handle is an old one. If the slot has had one new handle since then, the play has ended and the slot is
        // free. If it has had more, another play has used the slot. For a handle from an earlier system, the result is
        // always ZIRK_ERR_BAD_HANDLE.
        const uint64_t handleNumber = handleNumberOf(handleBits);
        return handleNumberOf(slot.mHandle) - handleNumber >= 2 && handleNumber > slot.mNumberBeforeFirstHandle
                   ? ZIRK_ERR_CHANNEL_REUSED
                   : ZIRK_ERR_BAD_HANDLE;
    }
    *channel = &slot;
    return ZIRK_OK;
}

uintptr_t ChannelI::makeHandle(uint64_t generation, uint64_t wraps) const
{
    return uintptr_t(1 | generation << 1 | mIndex << 17 | mSystem->mSystemIndex << 29 | wraps << 32);
}

uintptr_t ChannelI::handleOf(uint64_t handleNumber) const
{
    return makeHandle(1 + (handleNumber - 1) % kNumGenerations, (handleNumber - 1) / kNumGenerations);
}

uintptr_t ChannelI::handleForAnyPlay() const
{
    return makeHandle(kAnyGeneration, 0);
}

ZIRK_RESULT ChannelI::advanceHandle(bool isStart)
{
    mHandle = handleOf(handleNumberOf(isStart ? uint64_t(mHandle) : mHandleAtStart) + 1);
    if (isStart)
        mHandleAtStart = mHandle;
    return ZIRK_OK;
}

// --- Creation and start, stop and release.

ZIRK_RESULT ChannelI::init(int index, SystemCore *system)
{
    mIndex = uint32_t(index);
    mSystem = system;
    mNumberBeforeFirstHandle = gLastHandleNumber[mSystem->mSystemIndex][mIndex] + 1;
    mHandleAtStart = handleOf(mNumberBeforeFirstHandle) - 1; // without the lowest bit, so that it equals no real handle
    mHandle = mHandleAtStart;

    DSPRegistration fader = *DSPFader::getDescription();
    fader.mName = "Channel Fader";
    DSPI *unit = nullptr;
    ZIRK_TRY(system->createDSP(&fader, nullptr, &unit));
    mDSPHead = mDSPTail = mFader = static_cast<DSPFader *>(unit);
    mFader->mJob.set(DSP_SYSTEM_OWNED | DSP_IN_CHAIN);
    mFader->mOwner = this;

    DSPRegistration emulated = *DSPEmulated::getDescription();
    emulated.mName = "Virtual DSP";
    unit = &mVirtualDSP;
    ZIRK_TRY(system->createDSP(&emulated, nullptr, &unit, false));
    mVirtualDSP.markFree();
    mVirtualDSP.mJob.set(DSP_SYSTEM_OWNED | DSP_IN_CHAIN | DSP_OWNER_FREES);
    return mOwnVoice.init(system);
}

void ChannelI::saveHandleNumber() const
{
    gLastHandleNumber[mSystem->mSystemIndex][mIndex] = handleNumberOf(mHandle);
}

ZIRK_RESULT ChannelI::close()
{
    if (mRealChannel)
        ZIRK_TRY(stopEx(STOP_CLOSE));
    ZIRK_TRY(mOwnVoice.close());
    if (mFader)
    {
        mFader->mJob.set(DSP_SYSTEM_OWNED | DSP_IN_CHAIN, false);
        ZIRK_TRY(mFader->release());
        mFader = nullptr;
        mDSPHead = mDSPTail = nullptr;
    }
    mVirtualDSP.mJob.set(DSP_SYSTEM_OWNED | DSP_IN_CHAIN, false);
    return mVirtualDSP.mSystem ? mVirtualDSP.release() : ZIRK_OK;
}

void ChannelI::resetToDefaults()
{
    static_cast<Spatial &>(*this) = {};
    mDistanceFilterCenterFreq = mSystem->mAdvancedSettings.distanceFilterCenterFreq;
    mVolume = 1;
    mPitch = 1;
    std::fill(std::begin(mReverbWet), std::end(mReverbWet), 1.0f);
    mPriority = 128;
    mLowPassGain = 1;
    mSpeakerMode = mSystem->mSpeakerMode;
    mGroupAudibility = 1;
    mGroupSendLevel = 1;
    mDirectGain = 1;
    mUserData = nullptr;
    mCallback = nullptr; // still set if the last play's end callback is starting this play
    mFlags &= ~(kControlPaused | kControlMuted | kControl3DChanged | kControlNoRamp | kControlCustomDistanceFilter |
                kControlAudibilityChanged);
}

void ChannelI::clearChain()
{
    setDelay(0, 0, false);
    removeDSP(nullptr);
    mMixMatrix.release(MemPool::global());
}

// Takes the lock because the stream thread reads the same fields of the voice.
void ChannelI::detachVoice()
{
    clearChain(); // again, because an end callback may have added units or a delay since the stop
    if (!mRealChannel)
        return;
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    mRealChannel->mChannel = nullptr;
    mRealChannel->mSound = nullptr;
    mRealChannel->mDSP = nullptr;
    mRealChannel = nullptr;
}

void ChannelI::onVoiceDestroyed(ChannelReal *voice)
{
    if (mRealChannel == voice)
        mRealChannel = nullptr;
}

// If a later step of the start fails, the caller of playSound() or playDSP() calls stopEx(STOP_FAILED_START).
void ChannelI::attachVoice(ChannelReal *voice)
{
    detachVoice();
    // The voice of a stream may still belong to another channel: a callback has started the stream again after the
    // caller stopped it, or this call comes from the stream's own end callback.
    if (ChannelI *other = voice->mChannel)
    {
        other->stopEx(STOP_ADVANCE_HANDLE | STOP_LEAVE_GROUP);
        other->detachVoice();
    }
    ++mPlayCount;
    mFlags |= kChannelStarting | kChannelIsNew;
    mRealChannel = voice;
    voice->mFlags = 0;
}

ZIRK_RESULT ChannelI::connectTo(ChannelGroupI &group)
{
    DSPConnectionI *output = nullptr;
    ZIRK_TRY(group.mDSPTail->addInputInTree(mDSPHead, &output));
    mOutput = WeakRef(output);
    return output->setMix(mDirectGain, {.ramp = 0});
}

ZIRK_RESULT ChannelI::prepareChain(ChannelGroupI *group)
{
    resetToDefaults();
    if (!group)
        group = mSystem->mMasterChannelGroup;
    ZIRK_REQUIRE(group, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(mDSPHead->setActive(false));
    ZIRK_TRY(mDSPHead->disconnectWithoutFade(true, true));
    ZIRK_TRY(mFader->init());
    setParentGroup(group);
    ZIRK_TRY(connectTo(*group));
    mGroupAudibility = group->mAudibility;
    mGroupSendLevel = group->sendLevel();
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::start(float frequency, uint32_t position, bool startMuted)
{
    for (int i = 0; i < ZIRK_REVERB_MAXINSTANCES; ++i)
        ZIRK_TRY(setReverbWet(i, mReverbWet[i]));
    ZIRK_TRY(setPaused(true));
    mSoundGroupGain = startMuted ? 0.0f : 1.0f; // 0: muted by the sound group, whose limit is reached
    ZIRK_TRY(setFrequency(frequency));
    ZIRK_TRY(setVolume(true, 1)); // forced, because the fader still has the gain of the last play
    ZIRK_TRY(mRealChannel->setPosition(positionOf(position)));
    mReportedPlayhead = {position, mOwnVoice.isBackwards(), mOwnVoice.getDistancePlayed(),
                         mRealChannel->getLoopCount()};
    ZIRK_TRY(mRealChannel->start());
    ZIRK_TRY(updateSortKey());
    return advanceHandle(true); // callbacks that run before playSound returns already get the new handle
}

ZIRK_RESULT ChannelI::playSound(SoundI *sound, ChannelGroupI *group, bool startMuted)
{
    auto *stream = sound && sound->isStream() ? static_cast<Stream *>(sound) : nullptr;
    auto *streamVoice = stream ? static_cast<ChannelStream *>(stream->mVoice) : nullptr;
    attachVoice(streamVoice ? static_cast<ChannelReal *>(streamVoice) : &mOwnVoice);
    ZIRK_REQUIRE(sound && !stream == !streamVoice, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(sound->mNumSubSounds == 0, ZIRK_ERR_SUBSOUND_MISMATCH);
    // If a channel was stopped to make room for this play, its end callback may have played the same stream, and
    // started a seek.
    ZIRK_REQUIRE(sound->openState() == ZIRK_OPENSTATE_READY, ZIRK_ERR_NOT_YET_READY);
    ZIRK_TRY(prepareChain(group));

    float frequency;
    {
        const SystemCrit lock = sound->lockSettings();
        frequency = sound->mDefaultFrequency;
        mPriority = sound->mDefaultPriority;
        mMinDistance = sound->mMinDistance;
        mMaxDistance = sound->mMaxDistance;
        mConeInsideAngle = sound->mConeInsideAngle;
        mConeOutsideAngle = sound->mConeOutsideAngle;
        mConeOutsideVolume = sound->mConeOutsideVolume;
        mRolloffPoints = sound->mRolloffPoints;
        mNumRolloffPoints = sound->mNumRolloffPoints;
    }
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        mRealChannel->mChannel = this;
        mRealChannel->mSound = sound;
        mRealChannel->mMode = sound->mMode;
        mRealChannel->mLoopPoints = sound->mLoopPoints;
        mRealChannel->mLoopCount = sound->mLoopCount;
    }
    ++sound->mNumPlaying;
    ZIRK_TRY(mRealChannel->alloc(sound)); // gets a source unit, and connects it to the chain
    for (SoundI *played = sound; played; played = played->mSubSoundParent)
        played->setFlags(SOUND_PLAYED);

    if (sound->mMode & ZIRK_3D) // the channel is at the listener until the host sets a position
    {
        if (!(sound->mMode & ZIRK_3D_HEADRELATIVE))
            mPosition = mSystem->mListener[0].mPosition;
        mFlags |= kControl3DChanged;
    }
    ZIRK_TRY(mDSPHead->setChannelFormat(0, 0, separateSignalMode()));
    if (sound->mSoundGroup)
        ZIRK_TRY(sound->mSoundGroup->addChannel(this));
    return start(frequency, stream ? stream->startPosition() : 0, startMuted);
}

ZIRK_RESULT ChannelI::playDSP(DSPI *dsp, ChannelGroupI *group, bool startMuted)
{
    attachVoice(&mOwnVoice);
    ZIRK_REQUIRE(dsp, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(prepareChain(group));
    mOwnVoice.mChannel = this;
    mOwnVoice.mDSP = dsp;
    mOwnVoice.mMode = ZIRK_2D;
    mOwnVoice.mLoopPoints = LoopPoints{0, UINT32_MAX};
    mOwnVoice.mLoopCount = -1;
    ZIRK_TRY(mDSPHead->setChannelFormat(0, 0, ZIRK_SPEAKERMODE_DEFAULT));
    ZIRK_TRY(mOwnVoice.alloc(dsp));
    return start(float(mSystem->mDSPSampleRate), 0, startMuted);
}

ZIRK_RESULT ChannelI::stopEx(uint32_t options)
{
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    if (isStopped())
        return ZIRK_OK;
    if (options & STOP_SYNC_POINTS)
    {
        const uint32_t playNumber = mPlayCount;
        updateSyncPoints(false);
        if (hasPlayEnded(playNumber)) // a callback has already stopped the channel
            return ZIRK_OK;
    }

    cancelOcclusion();
    mDSPHead->setActive(false);
    // Disconnect the chain first: otherwise clearChain would fade out the output of the units that it removes.
    const bool fadesOut = options & STOP_FADES;
    fadesOut ? mDSPHead->disconnectAll(false, true) : mDSPHead->disconnectWithoutFade(false, true);
    clearChain();
    for (int i = 0; i < ZIRK_REVERB_MAXINSTANCES; ++i)
        setReverbWet(i, 0);
    mRealChannel->stop();
    mFlags &= ~kChannelStarting;

    if (options & STOP_LEAVE_GROUP)
        setParentGroup(nullptr);
    if (SoundI *sound = mRealChannel->mSound)
        if (--sound->mNumPlaying == 0)
            sound->mLastPlayed = mSystem->mUpdateCount.load();
    {
        SystemCrit lock(mSystem, CRIT_SOUNDGROUP);
        IntrusiveList<SoundGroupChannel>::unlink(this);
    }
    mSystem->mPlaying.remove(int(mIndex));
    mSystem->mFreeList.pushFront(this);
    if (ZIRK_CHECK_TEXT(mSystem->mNumChannelsPlaying > 0, "mSystem->mNumChannelsPlaying > 0"))
        --mSystem->mNumChannelsPlaying;

    // If another callback is running, the end callback is postponed. Otherwise it runs now. The slot is already free,
    // so the end callback may start the next play on it. If it does, nothing is left to do here.
    if (options & STOP_CALLBACK && mCallback && mSystem->isInUserCallback())
        mSystem->mDeferredEndCallbacks->add(*this);
    else if (options & STOP_CALLBACK && mCallback)
    {
        const uint32_t playNumber = mPlayCount;
        invokeEndCallback();
        if (mPlayCount != playNumber)
            return ZIRK_OK;
    }
    detachVoice();
    mCallback = nullptr;
    return options & STOP_ADVANCE_HANDLE ? advanceHandle(false) : ZIRK_OK;
}

void ChannelI::invokeEndCallback()
{
    ChannelI *const previousEndingChannel = std::exchange(mSystem->mEndingChannel, this);
    invokeCallback(ZIRK_CHANNELCONTROL_CALLBACK_END, nullptr, nullptr);
    mSystem->mEndingChannel = previousEndingChannel;
}

ZIRK_RESULT ChannelI::isPlaying(bool &playing)
{
    playing = false;
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    if (isStopped())
        return ZIRK_OK;
    ZIRK_TRY(mRealChannel->isPlaying(&playing));
    // While the group is paused or suspended, the mixer doesn't stop the channel at the end of its delay window. So
    // check the end here, for the channel and for all groups above.
    if (mChannelGroupParent && mChannelGroupParent->mFlags & (kGroupPaused | kGroupSuspended))
        for (const ChannelControlI *control = this; control; control = control->mChannelGroupParent)
            playing = playing && !control->hasPlannedEndPassed();
    if (!playing) // the next update frees the slot; until then, a new play takes this slot before all others
    {
        mSystem->mPlaying.setKey(int(mIndex), PlayingChannels::kLastKey);
        mAudibilityKey = PlayingChannels::kLastKey;
    }
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::setPaused(bool paused)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    setFlag(kControlPaused, paused);
    markChanged(kControlAudibilityChanged);
    const bool isGroupPaused = mChannelGroupParent->mFlags & kGroupPaused;
    paused = paused || isGroupPaused;
    const bool isStarting = !paused && mFlags & kChannelStarting;
    const bool isResuming = !paused && mRealChannel->has(kVoicePaused);
    if (isStarting)
    {
        // This is the first unpause. Compute the 3D levels now, so that they are right from the first sample on.
        if (!(mRealChannel->mMode & ZIRK_2D))
        {
            const uint32_t playNumber = mPlayCount;
            mFlags |= kControlFirst3DUpdate; // levels jump instead of ramping
            const ZIRK_RESULT result = update3D(0, true);
            mFlags &= ~kControlFirst3DUpdate;
            const bool pausedMeanwhile =
                mFlags & kControlPaused || (mChannelGroupParent && mChannelGroupParent->mFlags & kGroupPaused);
            if (hasPlayEnded(playNumber) || pausedMeanwhile) // a callback of the 3D update has stopped or paused it
                return ZIRK_OK;
            ZIRK_TRY(result);
        }
        mFlags &= ~kChannelStarting;
    }
    const bool wasVirtual = mOwnVoice.has(kVoiceVirtual);
    if (isResuming)
    {
        ZIRK_TRY(updateImportance());
        // If the sound group has muted this channel, but its limit now allows one more audible channel, unmute this
        // one.
        if (const SoundI *sound = mRealChannel->mSound;
            mSoundGroupGain == 0 && sound && sound->mSoundGroup && sound->mSoundGroup->mayStartAudible(*this))
        {
            mSoundGroupGain = 1;
            ZIRK_TRY(applyVolume());
            ZIRK_TRY(updateSortKey());
        }
        bool getsRealVoice = !hasRealVoice() && wouldGetRealVoice();
        // If other channels seem to be more important, this may only be because their sort keys are outdated.
        if (!hasRealVoice() && !getsRealVoice && mSystem->mPlaying.areSortKeysOutdated())
        {
            ZIRK_TRY(updateOtherSortKeys());
            getsRealVoice = wouldGetRealVoice();
        }
        if (getsRealVoice)
            ZIRK_TRY(makeVoiceReal());
    }
    else if (paused && !(mFlags & kChannelStarting))
        ZIRK_TRY(updateSortKey()); // now, so that a sound that starts next can take this channel's voice
    ZIRK_TRY(applyPause(paused, isGroupPaused));
    return !isStarting && wasVirtual && !mOwnVoice.has(kVoiceVirtual) ? reportVirtual(false) : ZIRK_OK;
}

ZIRK_RESULT ChannelI::updateImportance()
{
    ZIRK_TRY(updateOverallGain(false));
    ZIRK_TRY(applyGroupLevels());
    return updateSortKey();
}

ZIRK_RESULT ChannelI::applyPause(bool paused, bool isGroupPaused)
{
    SystemCrit voiceLock(mSystem, CRIT_STREAM_CHANNEL, mRealChannel->isStream());
    SystemCrit lock(mSystem, CRIT_DSP_QUEUE); // so that all units start or stop in the same block
    // Below a paused group, the mixer doesn't run the channel's units anyway.
    if (!isGroupPaused && paused)
    {
        ZIRK_TRY(mDSPHead->setActive(false));
        ZIRK_TRY(mFader->setActive(false));
    }
    ZIRK_TRY(mRealChannel->setPaused(paused));
    if (!paused)
    {
        ZIRK_TRY(mFader->setActive(true));
        ZIRK_TRY(mDSPHead->setActive(true));
    }
    return ZIRK_OK;
}

// --- Groups.

void ChannelI::setParentGroup(ChannelGroupI *group)
{
    if (ChannelGroupI *oldGroup = mChannelGroupParent)
    {
        oldGroup->mChannels.unlink(this);
        --oldGroup->mNumChannels;
    }
    {
        SystemCrit lock(mSystem, CRIT_CLOCKS);
        mChannelGroupParent = group;
    }
    if (group)
    {
        group->mChannels.pushFront(this);
        ++group->mNumChannels;
    }
}

ZIRK_RESULT ChannelI::getChannelGroup(ChannelGroupI *&group)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    group = mChannelGroupParent;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::setChannelGroup(ChannelGroupI *group)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    ChannelGroupI *const oldGroup = mChannelGroupParent;
    if (!group)
        group = mSystem->mMasterChannelGroup;
    if (group == oldGroup)
        return ZIRK_OK;
    setParentGroup(group);
    {
        SystemCrit lock(mSystem, CRIT_DSP_QUEUE); // no block is mixed while the channel is disconnected
        ZIRK_TRY(oldGroup->mDSPTail->disconnectFrom(mDSPHead, nullptr, ZIRK_DSPCONNECTION_TYPE_STANDARD));
        ZIRK_TRY(connectTo(*group));
    }
    mGroupAudibility = group->mAudibility;
    mGroupSendLevel = group->sendLevel();
    const uint32_t playNumber = mPlayCount;
    ZIRK_TRY(setPaused(mFlags & kControlPaused)); // applies the pause of the new group; may invoke callbacks
    if (hasPlayEnded(playNumber))
        return ZIRK_OK;
    ZIRK_TRY(setVolume(true, mVolume));
    return mRealChannel->mMode & ZIRK_2D ? applyStoredMatrix() : ZIRK_OK;
}

ZIRK_RESULT ChannelI::setChainEnds(DSPI *head, DSPI *tail)
{
    ZIRK_TRY(ChannelControlI::setChainEnds(head, tail));
    // While a channel is paused, its fader must not run. But the call above has activated the old head, which may be
    // the fader.
    if (head && mFlags & kControlPaused)
        ZIRK_TRY(mFader->setActive(false));
    return ZIRK_OK;
}

// --- Settings.

ZIRK_RESULT ChannelI::setPitch(float pitch)
{
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(setPitchInternal(pitch));
    return applyPitch();
}

// The pitch is the speed of the clock at the chain's head. The source, delays and fades of the channel use this clock.
ZIRK_RESULT ChannelI::applyPitch()
{
    return mDSPHead->setPitch(mPitch);
}

ZIRK_RESULT ChannelI::applyDoppler()
{
    mOwnVoice.setFrequency(mFrequency * blend3D(mDopplerFactor));
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::getFrequency(float &frequency)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    frequency = mFrequency;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::setFrequency(float frequency)
{
    ZIRK_REQUIRE(areFinite(frequency), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    frequency = std::clamp(frequency, mRealChannel->mMinFrequency, mRealChannel->mMaxFrequency);
    const bool isReversed = std::signbit(frequency) != std::signbit(mFrequency);
    const uint32_t playNumber = mPlayCount;
    if (isReversed)
        ZIRK_TRY(updateSyncPoints(false)); // reports the points passed before the direction changes
    if (hasPlayEnded(playNumber))
        return ZIRK_OK;
    mFrequency = frequency;
    ZIRK_TRY(applyDoppler());
    return isReversed ? updateSyncPoints(true) : ZIRK_OK;
}

ZIRK_RESULT ChannelI::setPriority(int priority)
{
    ZIRK_REQUIRE(priority >= 0 && priority <= 256, ZIRK_ERR_BAD_ARGUMENT);
    mPriority = priority;
    return updateSortKey();
}

ZIRK_RESULT ChannelI::getIndex(int &index)
{
    index = int(mIndex);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::getCurrentSound(SoundI *&sound)
{
    sound = nullptr;
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    sound = mRealChannel->mSound;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::setCallback(ZIRK_CHANNELCONTROL_CALLBACK callback)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    mCallback = callback;
    if (mSystem->mPlaying.isQueued(int(mIndex)))
        return ZIRK_OK;
    ZIRK_TRY(updateSyncPoints(true)); // ignores the sync points that were passed while updates skipped the channel
    return queueForUpdate();
}

ZIRK_RESULT ChannelI::getMode(unsigned int &mode)
{
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    mode = mRealChannel->mMode;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::setMode(unsigned int mode)
{
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    if (mode & kLoopModes && !isStopped())
    {
        const uint32_t playNumber = mPlayCount;
        ZIRK_TRY(updateSyncPoints(false)); // report the points passed in the old loop
        if (hasPlayEnded(playNumber))
            return ZIRK_OK;
    }
    const uint32_t oldMode = mRealChannel->mMode;
    if (mode & ZIRK_2D)
        reset3DGains();
    ZIRK_TRY(mRealChannel->setMode(mode));
    // If the new mode has ended a bidirectional loop on its way back, the direction has changed.
    mReportedPlayhead.backwards = mOwnVoice.isBackwards();
    const uint32_t changedModes = oldMode ^ mRealChannel->mMode;
    if (changedModes & ZIRK_3D_IGNOREGEOMETRY && mode & ZIRK_3D_IGNOREGEOMETRY && mRealChannel->mMode & ZIRK_3D)
        ZIRK_TRY(set3DOcclusionInternal(true, 0, 0));
    if (changedModes & (ZIRK_3D | kRolloffModes | ZIRK_3D_IGNOREGEOMETRY | ZIRK_3D_HEADRELATIVE))
        markChanged(kControl3DChanged);
    if (!(changedModes & ZIRK_2D && mode & ZIRK_2D))
        return ZIRK_OK;
    ZIRK_TRY(applyDoppler());
    ZIRK_TRY(applyStoredMatrix());
    return setVolume(true, mVolume);
}

ZIRK_RESULT ChannelI::set3DLevel(float level)
{
    ZIRK_TRY(ChannelControlI::set3DLevel(level));
    // Updates a paused channel now, so that its levels are right when it is unpaused.
    return mRealChannel->has(kVoicePaused) && level < 1 ? update(0, false) : ZIRK_OK;
}

ZIRK_RESULT ChannelI::getDSPClock(uint64_t *clock, uint64_t *parentClock)
{
    SystemCrit lock(mSystem, CRIT_CLOCKS);
    const ChannelGroupI *group = mChannelGroupParent;
    ZIRK_REQUIRE(mDSPTail && group && group->mDSPTail, ZIRK_ERR_DSP_UNIT_MISSING);
    if (clock)
        *clock = ownClock();
    if (parentClock)
        *parentClock = group->mDSPTail->mJob.mClockNext;
    return ZIRK_OK;
}
