// What a system does in each update of the host, and the pass that keeps streams filled.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "channel/channelstream.h"
#include "channel/lateends.h"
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

constexpr uint32_t kStreamPauseMs = 10; // of the stream thread

ZIRK_RESULT SystemI::update()
{
    return updateInternal(!mMixerSuspended && !isMixing());
}

// What fails, as an output whose disk is full, keeps nothing else from its turn.
ZIRK_RESULT SystemI::updateInternal(bool updateDevices)
{
    ZIRK_REQUIRE(mInitialized, ZIRK_ERR_NOT_INITIALISED);
    FirstFailure result;
    callSystemCallback(ZIRK_SYSTEM_CALLBACK_PREUPDATE);
    mUpdateMeter.stampIn();
    ++mUpdateCount;

    const int elapsedMs = elapsedSinceLastUpdate();
    mGeometryChanged |= mGeometryEdited.exchange(false); // hosts go on editing meanwhile
    mLateEnds->tell();
    result.note(update3DReverbs());
    result.note(updateGroups(elapsedMs)); // channels take over what comes from them
    result.note(updateChannels(elapsedMs));

    // Everything has followed by now. What a new driver changes from here on is for the next update.
    for (Listener &listener : std::span(mListener, mNumListeners))
        listener.mMoved = listener.mRotated = false;
    mGeometryChanged = false;

    const auto outputIsDue = [this]
    { return mOutput && !mMixerSuspended && !isMixing() && !(mMixesInUpdate && mTimeStops > 0); };
    mUpdateMeter.setPaused(true);
    if (mMixesInUpdate && outputIsDue())
        waitForSeeks();
    if (outputIsDue())
        result.note(mOutput->update());
    mUpdateMeter.setPaused(false);
    if (updateDevices && !mMixerSuspended) // a callback may have done that meanwhile
        result.note(updateDriver(true));
    result.note(finishRecordings(updateDevices));

    if (mInitFlags & ZIRK_INIT_STREAM_FROM_UPDATE)
        measureStreams();
    else if (mMixesInUpdate)
        refillStreams(true); // an output that mixes here may be far ahead of the stream thread
    updateMetering();
    result.note(flushDSPReleaseList());
    updatePendingParameters();
    if (mProfile)
        mProfile->update();

    mUpdateMeter.stampOut(kMeterSmoothing);
    callSystemCallback(ZIRK_SYSTEM_CALLBACK_POSTUPDATE);
    return result;
}

// Where no device sets the pace, time passes with what is mixed.
int SystemI::elapsedSinceLastUpdate()
{
    const uint32_t now =
        mMixesInUpdate ? uint32_t(uint64_t(mMixerClock) * mDSPBlockSize * 1000 / mDSPSampleRate) : nowMs();
    const uint32_t last = std::exchange(mLastUpdateMs, now);
    return last ? int(now - last) : 0; // also when the clock wraps, after 49 days
}

// Callbacks may release any group: what is still to come stands in a list of its own, which a released group leaves.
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

// Callbacks may stop any channel and start others, so each pass follows a copy.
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
            channel.followListeners();
            continue;
        }
        bool isPlaying = false;
        channel.isPlaying(isPlaying);
        if (isPlaying)
        {
            if (all)
                channel.mFlags |= kControlAudibility;
            channel.update(elapsedMs, false);
            channel.isPlaying(isPlaying);
        }
        if (isPlaying)
            mPlaying.setQueued(index, !channel.isCalm());
        else if (channel.mRealChannel)
            channel.stopEx(STOP_ALL);
    }

    const ZIRK_RESULT result = updateSoundGroups(elapsedMs); // whom they let be heard needs a voice at once
    mPlaying.sort();
    mPlaying.setOutdated(false);
    VoiceUse use;
    const bool hasRoomForAll = mPlaying.count() <= mSoftwareChannels;
    const auto giveVoices = [&](std::span<const uint16_t> channels)
    {
        for (const uint16_t index : channels)
        {
            if (hasRoomForAll && mPlaying.isSettled(index)) // as most are
                continue;
            const bool staysVirtual = use.mVoices >= mSoftwareChannels || mPlaying.isInaudible(index);
            if ((!staysVirtual || mPlaying.isQueued(index)) && mChannel[index].mRealChannel)
                mChannel[index].updateVirtualState(use);
        }
    };
    giveVoices(choose([this](int channel) { return !mPlaying.isSilent(channel); }));
    if (mPlaying.isAnySilent()) // they keep theirs as long as nobody else needs them: all are silent in a pause
        for (const bool hasVoice : {true, false})
            giveVoices(choose([=, this](int channel)
                              { return mPlaying.isSilent(channel) && mPlaying.hasVoice(channel) == hasVoice; }));
    return result;
}

// Fades the members of groups that mute what exceeds their limit: the most important stay heard.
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

        const float step = group->mutesAtOnce() ? 1.0f : float(elapsedMs) * (0.001f / group->mMuteFadeSpeed);
        if (group->mMaxAudible >= 0)
            group->mChannels.sort([](const SoundGroupChannel &a, const SoundGroupChannel &b)
                                  { return a.mAudibilityKey < b.mAudibilityKey; });
        int audible = 0;
        for (SoundGroupChannel *channel : group->mChannels)
        {
            if (channel->mAudibilityKey == SoundGroupChannel::kNotStarted)
                continue;
            const bool isHeard = group->mMaxAudible < 0 || audible < group->mMaxAudible;
            audible += channel->takesPlace();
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

// Units that work out parameters on this thread. None is called under the lock, which the mixer may wait for.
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
        left = mPendingParameterList.count(); // what comes meanwhile is for the next update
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

// Where no device sets the pace, a stream is heard from the block on in which it should be. Its seek may stand behind
// that of a host's file, which may wait for the calling thread.
void SystemI::waitForSeeks()
{
    constexpr uint32_t kPatienceMs = 1000;
    const auto isAnyHeldUp = [this]
    {
        const SystemCrit list(this, CRIT_STREAM_LIST);
        for (const ChannelStream *voice : mStreamVoiceList)
            if (voice->isHeldUpBySeek())
                return true;
        return false;
    };
    for (const uint32_t start = nowMs(); isAnyHeldUp() && nowMs() - start < kPatienceMs;)
        waitForReader();
}

// A moment, for a thread that may be reading, and whose file callback may want the lock that the calling one has.
void SystemI::waitForReader()
{
    const DiskLoan loan;
    std::optional<APILockPause> pause;
    if (mFileWaitsSince)
        pause.emplace(this);
    ZIRK_OS_Time_Sleep(pause ? kLetInMs : 0);
}

// Waits for the mixer's call, and goes on where the stream thread hangs on a slow file. When the system closes, each
// hands the call on to the next.
ZIRK_RESULT SystemI::streamHelper(void *system)
{
    SystemI *const self = static_cast<SystemI *>(system);
    self->mStreamsRunLow.wait(UINT32_MAX);
    if (!self->mCloses)
        return self->refillStreams(false);
    self->mStreamsRunLow.signal();
    return ZIRK_OK;
}

// Each voice goes to the end of the list when its turn comes: others may come and go while it is refilled. One that
// another thread works on is left to that. Who waits does so for each, and comes to all in any order that the others
// leave.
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
        StreamCrit update(this, voice->mUpdating.get(), false);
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
    mHasStreams = mStreamSoundList.first() || mCloses;
    return ZIRK_OK;
}

// Says that all threads have let go of a stream that ended. The caller holds CRIT_STREAM_LIST.
void SystemI::markFinishedStreams()
{
    for (SoundI *sound : mStreamSoundList)
    {
        StreamVoice *const voice = static_cast<Stream *>(sound)->mVoice;
        if (!voice || !voice->mFinished || voice->mIsLetGo)
            continue;
        StreamCrit update(this, voice->mUpdating.get(), false);
        if (update.tryEnter())
            voice->mIsLetGo = true;
    }
}
