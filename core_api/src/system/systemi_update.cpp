// The work of System::update, and the refills of streams.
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

constexpr uint32_t kStreamPauseMs = 10; // longest sleep of the stream thread between two rounds

ZIRK_RESULT SystemI::update()
{
    return updateInternal(!mMixerSuspended && !isMixing());
}

// A step that fails (an output to a file may find the disk full) does not stop the others. The first failure is
// returned.
ZIRK_RESULT SystemI::updateInternal(bool updateDevices)
{
    ZIRK_REQUIRE(mInitialized, ZIRK_ERR_NOT_INITIALISED);
    FirstFailure result;
    callSystemCallback(ZIRK_SYSTEM_CALLBACK_PREUPDATE);
    mUpdateMeter.stampIn();
    ++mUpdateCount;

    const int elapsedMs = elapsedSinceLastUpdate();
    mGeometryChanged |= mGeometryEdited.exchange(false); // edits during this update are for the next one
    mDeferredEndCallbacks->invokeAll();
    result.note(update3DReverbs());
    result.note(updateGroups(elapsedMs)); // before the channels, which depend on the levels of their groups
    result.note(updateChannels(elapsedMs));

    // All objects have followed the listeners by now. Changes from here on, as by a new driver, are for the next
    // update.
    for (Listener &listener : std::span(mListener, mNumListeners))
        listener.mMoved = listener.mRotated = false;
    mGeometryChanged = false;

    const auto outputIsDue = [this]
    { return mOutput && !mMixerSuspended && !isMixing() && !(mMixesInUpdate && mWaitingCalls > 0); };
    mUpdateMeter.setPaused(true);
    if (mMixesInUpdate && outputIsDue())
        waitForSeeks();
    if (outputIsDue())
        result.note(mOutput->update());
    mUpdateMeter.setPaused(false);
    if (updateDevices && !mMixerSuspended) // a callback may have suspended the mixer meanwhile
        result.note(updateDriver(true));
    result.note(finishRecordings(updateDevices));

    if (mInitFlags & ZIRK_INIT_STREAM_FROM_UPDATE)
        measureStreams();
    else if (mMixesInUpdate)
        refillStreams(true); // this output mixes in the update, and may run ahead of the stream thread
    updateMetering();
    result.note(flushDSPReleaseList());
    updatePendingParameters();
    if (mProfile)
        mProfile->update();

    mUpdateMeter.stampOut(kMeterSmoothing);
    callSystemCallback(ZIRK_SYSTEM_CALLBACK_POSTUPDATE);
    return result;
}

// Returns milliseconds. If the mixer runs in the updates, no device sets the pace: then time is counted in mixed
// blocks.
int SystemI::elapsedSinceLastUpdate()
{
    const uint32_t now =
        mMixesInUpdate ? uint32_t(uint64_t(mMixerClock) * mDSPBlockSize * 1000 / mDSPSampleRate) : nowMs();
    const uint32_t last = std::exchange(mLastUpdateMs, now);
    return last ? int(now - last) : 0; // right even when the clock wraps, after 49 days
}

// Callbacks may release any group. So the groups still to be updated are in a list of their own, which a released group
// leaves by itself.
ZIRK_RESULT SystemI::updateGroups(int elapsedMs)
{
    IntrusiveList<ChannelGroupI, InGroupUpdate> waiting;
    const auto move = [](auto &from, auto &to)
    {
        ChannelGroupI *group = from.first();
        from.unlink(group);
        to.pushBack(group);
        return group;
    };
    while (!mGroupUpdateList.isEmpty())
        move(mGroupUpdateList, waiting);
    ZIRK_RESULT result = ZIRK_OK;
    while (!waiting.isEmpty())
    {
        ChannelGroupI *group = move(waiting, mGroupUpdateList);
        if (result == ZIRK_OK)
            result = group->update(elapsedMs, false);
    }
    return result;
}

// Updates the channels, then decides which of them get real voices. Callbacks may stop and start channels, so each pass
// runs over a copy of the list.
ZIRK_RESULT SystemI::updateChannels(int elapsedMs)
{
    uint16_t chosen[MAX_CHANNELS];
    const auto choose = [&](auto isChosen)
    {
        int count = 0;
        for (const int index : mPlaying)
            if (isChosen(index))
                chosen[count++] = uint16_t(index);
        return std::span(chosen, count);
    };

    mRestingVoices->takeAwake([](DSPEmulated &voice) { voice.mOwner->queueForUpdate(); });
    const bool all = mPlaying.takeAllQueued() || mGeometryChanged;
    const bool moved = anyListenerMoved(*this);
    const std::span visited = choose([&](int channel) { return all || moved || mPlaying.isQueued(channel); });
    for (size_t i = 0; i < visited.size(); ++i)
    {
        constexpr int ahead = 4;
        if (i + ahead < visited.size())
            prefetch(&mChannel[visited[i + ahead]], sizeof(ChannelControlI));
        const int index = visited[i];
        ChannelI &channel = mChannel[index];
        if (!all && !mPlaying.isQueued(index))
        {
            channel.updateForListeners();
            continue;
        }
        bool isPlaying = false;
        channel.isPlaying(isPlaying);
        if (isPlaying)
        {
            if (all)
                channel.mFlags |= kControlAudibilityChanged;
            channel.update(elapsedMs, false);
            channel.isPlaying(isPlaying);
        }
        if (isPlaying)
            mPlaying.setQueued(index, !channel.canSkipUpdates());
        else if (channel.mRealChannel)
            channel.stopEx(STOP_ALL);
    }

    // Before the voices are given out, as this may unmute channels, which then need voices.
    const ZIRK_RESULT result = updateSoundGroups(elapsedMs);
    mPlaying.sort();
    mPlaying.setOutdated(false);
    VoiceUse use;
    const bool hasRoomForAll = mPlaying.count() <= mSoftwareChannels;
    const auto giveVoices = [&](std::span<const uint16_t> channels)
    {
        for (const uint16_t index : channels)
        {
            if (hasRoomForAll && mPlaying.keepsVoice(index)) // a short cut that most channels take
                continue;
            const bool staysVirtual = use.mVoices >= mSoftwareChannels || mPlaying.isInaudible(index);
            if ((!staysVirtual || mPlaying.isQueued(index)) && mChannel[index].mRealChannel)
                mChannel[index].updateVirtualState(use);
        }
    };
    giveVoices(choose([this](int channel) { return !mPlaying.isSilent(channel); }));
    // Silent channels get the voices that are left, and those that have one come first: in a pause all channels are
    // silent, and should keep their voices.
    if (mPlaying.isAnySilent())
        for (const bool hasVoice : {true, false})
            giveVoices(choose([=, this](int channel)
                              { return mPlaying.isSilent(channel) && mPlaying.hasVoice(channel) == hasVoice; }));
    return result;
}

// Some sound groups mute the channels above their limit. This fades their channels in or out, so that the most
// important ones are heard.
ZIRK_RESULT SystemI::updateSoundGroups(int elapsedMs)
{
    SystemCrit lock(this, CRIT_SOUNDGROUP);
    for (auto next = mSoundGroupFadeList.begin(); next != mSoundGroupFadeList.end();)
    {
        SoundGroupI *group = *next;
        ++next;
        int numPlaying = 0;
        if (group->mBehavior == ZIRK_SOUNDGROUP_BEHAVIOR_MUTE)
            group->getNumPlaying(numPlaying);
        if (numPlaying == 0)
        {
            mSoundGroupFadeList.unlink(group);
            continue;
        }

        const float step = group->mutesWithoutFade() ? 1.0f : float(elapsedMs) * (0.001f / group->mMuteFadeSpeed);
        if (group->mMaxAudible >= 0)
            group->mChannels.sort([](const SoundGroupChannel &a, const SoundGroupChannel &b)
                                  { return a.mAudibilityKey < b.mAudibilityKey; });
        int audible = 0;
        for (SoundGroupChannel *channel : group->mChannels)
        {
            if (channel->mAudibilityKey == SoundGroupChannel::kNotStarted)
                continue;
            const bool isHeard = group->mMaxAudible < 0 || audible < group->mMaxAudible;
            audible += channel->countsForLimit();
            const float target = isHeard ? 1.0f : 0.0f;
            const float gain = channel->mSoundGroupGain;
            if (gain == target)
                continue;
            channel->mSoundGroupGain = std::clamp(target, gain - step, gain + step);
            channel->applyVolume();
            channel->updateSortKey();
        }
    }
    return ZIRK_OK;
}

void SystemI::updateMetering()
{
    if (!mOutput || mMeteringCount <= 0)
        return;
    SystemCrit lock(this, CRIT_METERING);
    for (DSPMeteringContext *context : mMeteringList)
        for (DSPMeter *meter : {&context->mInput, &context->mOutput})
            if (meter->mEnabled)
                DSPI::cacheAndResetMeteringInfo(*meter, mMixerClock);
}

// Calls the units that compute parameters on this thread. The lock is not held during these calls, as the mixer may
// wait for it.
void SystemI::updatePendingParameters()
{
    const auto take = [this]() -> DSPI *
    {
        SystemCrit lock(this, CRIT_PENDING_PARAMETERS);
        DSPI *unit = mPendingParameterList.first();
        if (unit)
            mPendingParameterList.unlink(unit);
        return unit;
    };
    int left;
    {
        SystemCrit lock(this, CRIT_PENDING_PARAMETERS);
        left = mPendingParameterList.count(); // units added meanwhile wait for the next update
    }
    for (; left > 0; --left)
    {
        DSPI *unit = take();
        if (!unit)
            return;
        const DSPRegistration &description = unit->mDescription;
        if (description.mEvent && (description.mEventMask & DSP_EVENT_PARAMETERS) && !unit->mJob.is(DSP_RELEASING))
            description.mEvent(&unit->mState, DSP_EVENT_PARAMETERS, nullptr, nullptr);
    }
}

// ------------------------------------------------------------------------------------------------ streams

ZIRK_RESULT SystemI::streamThread(void *system)
{
    SystemI *const self = static_cast<SystemI *>(system);
    self->mHasStreams.wait(false);
    const ZIRK_RESULT result = self->measureStreams();
    self->mBlockMixed.wait(kStreamPauseMs);
    return result;
}

ZIRK_RESULT SystemI::measureStreams()
{
    mStreamMeter.stampIn();
    refillStreams(mInitFlags & ZIRK_INIT_STREAM_FROM_UPDATE);
    return mStreamMeter.stampOut(kMeterSmoothing);
}

// If the mixer runs in the updates, an update first waits for the seeks of streams, so that each stream is heard from
// the right block on. For a seek, the background thread may call the host's file callbacks, and these may wait for the
// API lock, which this thread holds: see waitForReader.
void SystemI::waitForSeeks()
{
    constexpr uint32_t kPatienceMs = 1000;
    const auto isAnyWaiting = [this]
    {
        const SystemCrit list(this, CRIT_STREAM_LIST);
        for (const ChannelStream *voice : mStreamVoiceList)
            if (voice->isWaitingForSeek())
                return true;
        return false;
    };
    for (const uint32_t start = nowMs(); isAnyWaiting() && nowMs() - start < kPatienceMs;)
        waitForReader();
}

// Sleeps for a moment while another thread reads a file. If a file callback waits for the API lock, this thread
// releases the lock meanwhile.
void SystemI::waitForReader()
{
    const DiskLoan loan;
    std::optional<APILockPause> pause;
    if (mFileWaitsSince)
        pause.emplace(this);
    ZIRK_OS_Time_Sleep(pause ? kLetInMs : 0);
}

// Refills streams when the mixer signals that they run low, as the stream thread may be waiting for a slow file.
// Several threads do this. When the system closes, each of them wakes the next one.
ZIRK_RESULT SystemI::streamHelper(void *system)
{
    SystemI *const self = static_cast<SystemI *>(system);
    self->mStreamsRunLow.wait(UINT32_MAX);
    if (!self->mIsClosing)
        return self->refillStreams(false);
    self->mStreamsRunLow.signal();
    return ZIRK_OK;
}

// Each voice moves to the end of the list when its turn comes, as others may be added and removed while it is refilled.
// Without `waits`, voices that another thread is refilling are skipped. With `waits`, mLastRound marks the voices that
// are done, as other threads may change the order of the list.
ZIRK_RESULT SystemI::refillStreams(bool waits)
{
    bool hasShortRings = false;
    SystemCrit list(this, CRIT_STREAM_LIST);
    const uint32_t round = waits ? ++mRefillRound : 0;
    for (int left = mStreamVoiceList.count(); waits || left > 0;)
    {
        auto next = mStreamVoiceList.begin();
        while (waits && next != mStreamVoiceList.end() && (*next)->mLastRound == round)
            ++next;
        if (next == mStreamVoiceList.end())
            break;
        ChannelStream *const voice = *next;
        StreamCrit update(this, voice->mUpdateCrit.get(), false);
        const bool isFree = update.tryEnter();
        if (!isFree && waits)
        {
            list.leave();
            waitForReader();
            list.enter();
            continue;
        }
        IntrusiveList<ChannelStream>::unlink(voice);
        mStreamVoiceList.pushBack(voice);
        if (waits)
            voice->mLastRound = round;
        --left;
        if (!isFree)
            hasShortRings |= mHasShortRings;
        else if (!voice->mFinished)
        {
            list.leave();
            hasShortRings |= voice->hasShortRing();
            voice->updateStream();
            update.leave();
            list.enter();
        }
    }
    mHasShortRings = hasShortRings;
    markFinishedStreams();
    mHasStreams = mStreamSoundList.first() || mIsClosing;
    return ZIRK_OK;
}

// Marks the ended streams on which no thread works any more. The caller holds CRIT_STREAM_LIST.
void SystemI::markFinishedStreams()
{
    for (SoundI *sound : mStreamSoundList)
    {
        StreamVoice *const voice = static_cast<Stream *>(sound)->mVoice;
        if (!voice || !voice->mFinished || voice->mIsIdle)
            continue;
        StreamCrit update(this, voice->mUpdateCrit.get(), false);
        if (update.tryEnter())
            voice->mIsIdle = true;
    }
}
