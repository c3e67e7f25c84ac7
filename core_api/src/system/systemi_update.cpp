// The work of System::update, and the refills of streams.
//
// Three ideas are needed to read this file:
// - There may be thousands of channels, and most of them need no work. So an update only visits the queued ones, whose
//   settings have changed or which must be checked regularly. If a listener has moved, it also visits the others.
// - The number of real voices is limited. Each update gives them to the most important channels. The other channels are
//   virtual: they play without being heard.
// - Some outputs mix inside System::update (mMixesInUpdate), for example to write a file. The update then waits for
//   slow streams, so that no block is mixed without their data.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "channel/channelstream.h"
#include "channel/deferredendcallbacks.h"
#include "core/apilockpause.h"
#include "dsp/dsp_metering.h"
#include "dsp/dspi.h"
#include "output/output.h"
#include "profile/profile.h"
#include "runtime/disk.h"
#include "runtime/firstfailure.h"
#include "sound/soundgroupi.h"
#include "sound/stream.h"
#include "system/systemi.h"

#include <algorithm>
#include <optional>

constexpr uint32_t kMaxStreamPauseMs = 10; // longest pause of the stream thread between two refills

ZIRK_RESULT SystemI::update()
{
    return updateInternal(!mMixerSuspended && !isMixing());
}

// If a step fails, the others still run: for example, the channels must be updated even if the disk is full, and the
// output can't write its file. The first failure is returned.
ZIRK_RESULT SystemI::updateInternal(bool updateDevices)
{
    ZIRK_REQUIRE(mInitialized, ZIRK_ERR_NOT_INITIALISED);
    FirstFailure result;
    callSystemCallback(ZIRK_SYSTEM_CALLBACK_PREUPDATE);
    mUpdateMeter.stampIn(); // measures the CPU usage of the update, until stampOut()
    ++mUpdateCount;

    const int elapsedMs = elapsedMsSinceLastUpdate();
    mGeometryChanged |= mGeometryEdited.exchange(false); // edits during this update are handled by the next one
    mDeferredEndCallbacks->invokeAll();
    result.note(update3DReverbs());
    result.note(updateGroups(elapsedMs)); // before the channels, because their levels depend on the groups
    result.note(updateChannels(elapsedMs));

    // All objects have been updated for the listeners. Changes from here on, for example by a new driver, are handled
    // by the next update.
    for (Listener &listener : std::span(mListener, mNumListeners))
        listener.mMoved = listener.mRotated = false;
    mGeometryChanged = false;

    // While calls wait for the event runtime, an output that mixes in the update must not mix: see mWaitingCalls.
    const auto canUpdateOutput = [this]
    { return mOutput && !mMixerSuspended && !isMixing() && !(mMixesInUpdate && mWaitingCalls > 0); };
    mUpdateMeter.setPaused(true); // the time for mixing counts in mMixerMeter instead
    if (mMixesInUpdate && canUpdateOutput())
        waitForStreamSeeks();
    if (canUpdateOutput())
        result.note(mOutput->update());
    mUpdateMeter.setPaused(false);
    if (updateDevices && !mMixerSuspended) // the host may have suspended the mixer in a callback
        result.note(updateDriver(true));
    result.note(finishRecordings(updateDevices));

    if (mInitFlags & ZIRK_INIT_STREAM_FROM_UPDATE)
        refillStreamsAndMeasureTime();
    else if (mMixesInUpdate)
        refillStreams(true); // an output that mixes in the update may be faster than the stream thread
    updateMetering();
    result.note(flushDSPReleaseList());
    passPendingParametersToMixer();
    if (mProfile)
        result.note(mProfile->update());

    mUpdateMeter.stampOut(kMeterSmoothing);
    callSystemCallback(ZIRK_SYSTEM_CALLBACK_POSTUPDATE);
    return result;
}

// Returns the time since the last update in milliseconds. If the mixer runs in the update, the host decides how fast
// time passes, so time is counted in mixed blocks. The clock starts again at 0 after 49 days: the first update after
// that gets the time since then.
int SystemI::elapsedMsSinceLastUpdate()
{
    const uint32_t now =
        mMixesInUpdate ? uint32_t(uint64_t(mMixerBlockNumber) * mDSPBlockSize * 1000 / mDSPSampleRate) : nowMs();
    const uint32_t last = std::exchange(mLastUpdateMs, now);
    return !last ? 0 : int(now < last ? now : now - last);
}

// Updates the groups in mGroupUpdateList. Callbacks may release any group during the loop. So `pendingGroups` contains
// the groups that have not been updated yet: a group that is released removes itself from this list.
ZIRK_RESULT SystemI::updateGroups(int elapsedMs)
{
    IntrusiveList<ChannelGroupI, InGroupUpdate> pendingGroups;
    const auto moveFirstGroup = [](auto &from, auto &to)
    {
        ChannelGroupI *group = from.first();
        from.unlink(group);
        to.pushBack(group);
        return group;
    };
    while (!mGroupUpdateList.isEmpty())
        moveFirstGroup(mGroupUpdateList, pendingGroups);
    ZIRK_RESULT result = ZIRK_OK;
    while (!pendingGroups.isEmpty())
    {
        ChannelGroupI *group = moveFirstGroup(pendingGroups, mGroupUpdateList);
        if (result == ZIRK_OK)
            result = group->update(elapsedMs, false);
    }
    return result;
}

// Updates the channels, then decides which of them get real voices. Callbacks may stop and start channels, so each loop
// runs over a copy of the list.
ZIRK_RESULT SystemI::updateChannels(int elapsedMs)
{
    uint16_t selectedChannels[MAX_CHANNELS];
    const auto selectChannels = [&](auto isSelected)
    {
        int count = 0;
        for (const int index : mPlaying)
            if (isSelected(index))
                selectedChannels[count++] = uint16_t(index);
        return std::span(selectedChannels, count);
    };

    // The mixer has woken some virtual voices, and the sounds of others have ended. The channels of both need an
    // update.
    mSleepingVoices->takeWokenVoices([](DSPEmulated &voice) { voice.mOwner->queueForUpdate(); });
    const bool updatesAll = mPlaying.takeQueueAllRequest() || mGeometryChanged;
    const bool hasListenerMoved = anyListenerMoved(*this);
    const std::span channelsToUpdate =
        selectChannels([&](int channel) { return updatesAll || hasListenerMoved || mPlaying.isQueued(channel); });
    for (size_t i = 0; i < channelsToUpdate.size(); ++i)
    {
        constexpr int kPrefetchDistance = 4;
        if (i + kPrefetchDistance < channelsToUpdate.size())
            prefetch(&mChannel[channelsToUpdate[i + kPrefetchDistance]], sizeof(ChannelControlI));
        const int index = channelsToUpdate[i];
        ChannelI &channel = mChannel[index];
        if (!updatesAll && !mPlaying.isQueued(index))
        {
            channel.updateForListeners();
            continue;
        }
        bool isPlaying = false;
        channel.isPlaying(isPlaying);
        if (isPlaying)
        {
            if (updatesAll)
                channel.mFlags |= kControlAudibilityChanged;
            channel.update(elapsedMs, false);
            channel.isPlaying(isPlaying);
        }
        if (isPlaying)
            mPlaying.setQueued(index, !channel.canSkipUpdates());
        else if (channel.mRealChannel) // the sound has ended
            channel.stopEx(STOP_ALL);
    }

    // Sound groups may unmute channels, which then need voices. So the sound groups are updated before the voices are
    // assigned.
    const ZIRK_RESULT result = updateSoundGroups(elapsedMs);
    mPlaying.sort();
    mPlaying.setSortKeysOutdated(false);
    VoiceUse voiceUse; // the voices that more important channels have already taken
    const bool hasVoiceForAll = mPlaying.count() <= mSoftwareChannels;
    const auto assignVoices = [&](std::span<const uint16_t> channels)
    {
        for (const uint16_t index : channels)
        {
            if (hasVoiceForAll && mPlaying.keepsVoice(index)) // most channels keep their voices, so this saves time
                continue;
            // An inaudible channel is below the volume limit of the host (vol0virtualvol), and never gets a voice.
            const bool mustStayVirtual = voiceUse.mVoices >= mSoftwareChannels || mPlaying.isInaudible(index);
            if ((!mustStayVirtual || mPlaying.isQueued(index)) && mChannel[index].mRealChannel)
                mChannel[index].updateVirtualState(voiceUse);
        }
    };
    assignVoices(selectChannels([this](int channel) { return !mPlaying.isSilent(channel); }));
    // Silent channels get the remaining voices. Those that already have a voice come first: while the whole game is
    // paused, all channels are silent, and should keep their voices.
    if (mPlaying.isAnySilent())
    {
        int count = 0;
        for (const bool hasVoice : {true, false})
            for (const int index : mPlaying)
                if (mPlaying.isSilent(index) && mPlaying.hasRealVoice(index) == hasVoice)
                    selectedChannels[count++] = uint16_t(index);
        assignVoices(std::span<const uint16_t>(selectedChannels, size_t(count)));
    }
    return result;
}

// Some sound groups mute the channels above their limit. This function fades the channels of such groups in or out, so
// that the most important ones are heard.
ZIRK_RESULT SystemI::updateSoundGroups(int elapsedMs)
{
    SystemCrit lock(this, CRIT_SOUNDGROUP);
    for (auto nextGroup = mSoundGroupFadeList.begin(); nextGroup != mSoundGroupFadeList.end();)
    {
        SoundGroupI *group = *nextGroup;
        ++nextGroup;
        int numPlaying = 0;
        if (group->mBehavior == ZIRK_SOUNDGROUP_BEHAVIOR_MUTE)
            group->getNumPlaying(numPlaying);
        if (numPlaying == 0)
        {
            mSoundGroupFadeList.unlink(group);
            continue;
        }

        // mMuteFadeSpeed is the length of a full fade in seconds.
        const float maxGainChange =
            group->mutesWithoutFade() ? 1.0f : float(elapsedMs) * (0.001f / group->mMuteFadeSpeed);
        if (group->mMaxAudible >= 0)
            group->mChannels.sort([](const SoundGroupChannel &a, const SoundGroupChannel &b)
                                  { return a.mAudibilityKey < b.mAudibilityKey; });
        int audibleCount = 0;
        for (SoundGroupChannel *channel : group->mChannels)
        {
            if (channel->mAudibilityKey == SoundGroupChannel::kNotStarted)
                continue;
            const bool mustBeHeard = group->mMaxAudible < 0 || audibleCount < group->mMaxAudible;
            audibleCount += channel->countsForLimit();
            const float targetGain = mustBeHeard ? 1.0f : 0.0f;
            const float gain = channel->mSoundGroupGain;
            if (gain == targetGain)
                continue;
            channel->mSoundGroupGain = std::clamp(targetGain, gain - maxGainChange, gain + maxGainChange);
            channel->applyVolume();
            channel->updateSortKey();
        }
    }
    return ZIRK_OK;
}

// Reads the level meters of all units, for the host.
void SystemI::updateMetering()
{
    if (!mOutput || mMeteringCount <= 0)
        return;
    SystemCrit lock(this, CRIT_METERING);
    for (DSPMeteringContext *context : mMeteringList)
        for (DSPMeter *meter : {&context->mInput, &context->mOutput})
            if (meter->mEnabled)
                DSPI::cacheAndResetMeteringInfo(*meter, mMixerBlockNumber);
}

// Makes units such as the panner pass their changed parameters to the mixer, which they only do in the update. This
// function doesn't hold CRIT_PENDING_PARAMETERS while it calls a unit: the unit may have to wait for the mixer, and the
// mixer may be waiting for this lock.
void SystemI::passPendingParametersToMixer()
{
    const auto takeFirstUnit = [this]() -> DSPI *
    {
        SystemCrit lock(this, CRIT_PENDING_PARAMETERS);
        DSPI *unit = mPendingParameterList.first();
        if (unit)
            mPendingParameterList.unlink(unit);
        return unit;
    };
    int remaining;
    {
        SystemCrit lock(this, CRIT_PENDING_PARAMETERS);
        remaining = mPendingParameterList.count(); // units that are added meanwhile wait for the next update
    }
    for (; remaining > 0; --remaining)
    {
        DSPI *unit = takeFirstUnit();
        if (!unit)
            return;
        const DSPRegistration &registration = unit->mRegistration;
        if (registration.mEvent && (registration.mEventMask & DSP_EVENT_PARAMETERS) && !unit->mJob.is(DSP_RELEASING))
            registration.mEvent(&unit->mState, DSP_EVENT_PARAMETERS, nullptr, nullptr);
    }
}

// ------------------------------------------------------------------------------------------------ streams

// The stream thread calls this function again and again. Each call refills all streams once, and then sleeps until the
// next refill is due.
ZIRK_RESULT SystemI::streamThread(void *system)
{
    SystemI *const self = static_cast<SystemI *>(system);
    self->mHasStreams.wait(false);
    const ZIRK_RESULT result = self->refillStreamsAndMeasureTime();
    // While a stream with a short ring buffer plays, the mixer wakes this thread after each block.
    self->mBlockMixed.wait(kMaxStreamPauseMs);
    return result;
}

ZIRK_RESULT SystemI::refillStreamsAndMeasureTime()
{
    mStreamMeter.stampIn();
    refillStreams(mInitFlags & ZIRK_INIT_STREAM_FROM_UPDATE);
    return mStreamMeter.stampOut(kMeterSmoothing);
}

// Waits until no stream is seeking, so that each stream starts in the right block. Only called if the mixer runs in the
// update. To seek, the background thread may call the host's file callbacks. These may wait for the API lock, which
// this thread holds: see waitForFileRead().
void SystemI::waitForStreamSeeks()
{
    constexpr uint32_t kMaxWaitMs = 1000;
    const auto isAnyStreamSeeking = [this]
    {
        const SystemCrit listLock(this, CRIT_STREAM_LIST);
        for (const ChannelStream *voice : mStreamVoiceList)
            if (voice->isWaitingForSeek())
                return true;
        return false;
    };
    for (const uint32_t start = nowMs(); isAnyStreamSeeking() && nowMs() - start < kMaxWaitMs;)
        waitForFileRead();
}

// Sleeps for a moment while another thread reads a file. If a file callback is waiting for the API lock, this thread
// releases the lock meanwhile.
void SystemI::waitForFileRead()
{
    const DiskLoan loan; // lets the other thread read, even if this thread has reserved the disk
    std::optional<APILockPause> pause;
    if (mFileCallbackWaitsSinceMs)
        pause.emplace(this);
    ZIRK_OS_Time_Sleep(pause ? kFileCallbackPauseMs : 0);
}

// Refills streams when the mixer signals that their ring buffers are almost empty, because the stream thread may be
// waiting for a slow file. Several threads run this function. When the system closes, each of them wakes the next one.
ZIRK_RESULT SystemI::streamHelper(void *system)
{
    SystemI *const self = static_cast<SystemI *>(system);
    self->mStreamsRunLow.wait(UINT32_MAX);
    if (!self->mIsClosing)
        return self->refillStreams(false);
    self->mStreamsRunLow.signal();
    return ZIRK_OK;
}

// Refills each voice of the list once. Before a voice is refilled, it moves to the end of the list. So the next voice
// is always the first one, even if other threads add and remove voices during a refill. While this function waits for
// another thread, the order of the list may change, so mLastRound marks the voices that are done.
ZIRK_RESULT SystemI::refillStreams(bool waitsForBusyStreams)
{
    bool hasShortRings = false;
    SystemCrit listLock(this, CRIT_STREAM_LIST);
    const uint32_t round = waitsForBusyStreams ? ++mRefillRound : 0;
    for (int remaining = mStreamVoiceList.count(); waitsForBusyStreams || remaining > 0;)
    {
        auto nextVoice = mStreamVoiceList.begin();
        while (waitsForBusyStreams && nextVoice != mStreamVoiceList.end() && (*nextVoice)->mLastRound == round)
            ++nextVoice;
        if (nextVoice == mStreamVoiceList.end())
            break;
        ChannelStream *const voice = *nextVoice;
        StreamCrit voiceLock(this, voice->mUpdateCrit.get(), false);
        const bool hasVoiceLock = voiceLock.tryEnter();
        if (!hasVoiceLock && waitsForBusyStreams)
        {
            listLock.leave();
            waitForFileRead();
            listLock.enter();
            continue;
        }
        IntrusiveList<ChannelStream>::unlink(voice);
        mStreamVoiceList.pushBack(voice);
        if (waitsForBusyStreams)
            voice->mLastRound = round;
        --remaining;
        if (!hasVoiceLock)
            hasShortRings |= mHasShortStreamRings; // another thread uses this voice, so keep the last result
        else if (!voice->mIsStopped)
        {
            listLock.leave();
            hasShortRings |= voice->hasShortRing();
            voice->updateStream();
            voiceLock.leave();
            listLock.enter();
        }
    }
    mHasShortStreamRings = hasShortRings;
    markFinishedStreams();
    mHasStreams = mStreamSoundList.first() || mIsClosing;
    return ZIRK_OK;
}

// Marks the streams that have ended, and that no thread uses any more. The caller holds CRIT_STREAM_LIST.
void SystemI::markFinishedStreams()
{
    for (SoundI *sound : mStreamSoundList)
    {
        StreamVoice *const voice = static_cast<Stream *>(sound)->mVoice;
        if (!voice || !voice->mIsStopped || voice->mIsIdle)
            continue;
        StreamCrit voiceLock(this, voice->mUpdateCrit.get(), false);
        if (voiceLock.tryEnter())
            voice->mIsIdle = true;
    }
}
