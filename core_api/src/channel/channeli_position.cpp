// The play position of a channel, its loops, the sync points that it passes, and its part of the system's update.
//
// A position with 64 bits is a frame number with a fraction, as 32.32 fixed point: see positionOf() and frameOf() in
// core/position.h.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "dsp/dsp_fader.h"
#include "runtime/convert.h"
#include "runtime/give.h"
#include "sound/soundi.h"

// Converts between the time units of the host and samples of the sound or unit that the voice plays.
struct ChannelI::TimeConverter
{
    double frequency; // samples per second
    uint32_t bytesPerFrame;

    static bool canConvert(ZIRK_TIMEUNIT unit)
    {
        return unit == ZIRK_TIMEUNIT_MS || unit == ZIRK_TIMEUNIT_PCM || unit == ZIRK_TIMEUNIT_PCMBYTES;
    }
    uint32_t toSamples(uint32_t position, ZIRK_TIMEUNIT unit) const
    {
        if (unit == ZIRK_TIMEUNIT_MS)
            return saturate<uint32_t>(position * 0.001 * frequency + 0.5);
        return unit == ZIRK_TIMEUNIT_PCMBYTES ? position / bytesPerFrame : position;
    }
    uint32_t fromSamples(uint32_t samples, ZIRK_TIMEUNIT unit) const
    {
        if (unit == ZIRK_TIMEUNIT_MS)
            return frequency > 0 ? saturate<uint32_t>(samples / frequency * 1000 + 0.5) : 0;
        if (unit == ZIRK_TIMEUNIT_PCMBYTES)
            return uint32_t(std::min<uint64_t>(uint64_t(samples) * bytesPerFrame, UINT32_MAX));
        return samples;
    }
};

ChannelI::TimeConverter ChannelI::timeConverter() const
{
    if (const SoundI *sound = mRealChannel->mSound)
        return {std::abs(sound->mDefaultFrequency), std::max(sound->bytesPerFrame(), 1u)};
    return {double(mSystem->mDSPSampleRate), uint32_t(sizeof(float)) * uint32_t(mOwnVoice.resamplerChannels())};
}

ZIRK_RESULT ChannelI::setPosition(unsigned int position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    if (unit == ZIRK_TIMEUNIT_ROW || unit == ZIRK_TIMEUNIT_PATTERN)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ChannelI", "setPosition", "This timeunit type is for query, not setting.\n");
        return ZIRK_ERR_NOT_SUPPORTED;
    }
    if (SoundI *sound = mRealChannel->mSound; sound && !(unit & ZIRK_TIMEUNIT_PCMFRACTION))
    {
        uint32_t length = 0;
        ZIRK_TRY(sound->getLength(length, unit));
        ZIRK_REQUIRE(position < length || !position, ZIRK_ERR_BAD_POSITION);
    }
    const uint32_t playNumber = mPlayCount;
    ZIRK_TRY(updateSyncPoints(false)); // reports the points passed before the jump
    if (hasPlayEnded(playNumber))
        return ZIRK_OK;
    if (TimeConverter::canConvert(unit))
        ZIRK_TRY(mRealChannel->setPosition(positionOf(timeConverter().toSamples(position, unit))));
    else
        ZIRK_TRY(mRealChannel->setPosition(position, unit));
    return updateSyncPoints(true);
}

ZIRK_RESULT ChannelI::getPosition(unsigned int &position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    if (!TimeConverter::canConvert(unit))
        return mRealChannel->getPosition(&position, unit);
    uint64_t currentPosition = 0;
    ZIRK_TRY(mRealChannel->getPosition(&currentPosition));
    position = timeConverter().fromSamples(frameOf(currentPosition), unit);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::setLoopPoints(unsigned int start, ZIRK_TIMEUNIT startUnit, unsigned int end,
                                    ZIRK_TIMEUNIT endUnit)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    ZIRK_REQUIRE(TimeConverter::canConvert(startUnit) && TimeConverter::canConvert(endUnit), ZIRK_ERR_FORMAT);
    ZIRK_REQUIRE(mRealChannel->mSound, ZIRK_ERR_BAD_ARGUMENT);
    const uint32_t firstSample = timeConverter().toSamples(start, startUnit);
    uint32_t lastSample = timeConverter().toSamples(end, endUnit);
    const uint32_t lastSampleOfSound = mRealChannel->mSound->mLength - 1;
    // The end that getLoopPoints returned in milliseconds is rounded, and may be a little too large.
    if (lastSample > lastSampleOfSound && end == timeConverter().fromSamples(lastSampleOfSound, endUnit))
        lastSample = lastSampleOfSound;
    ZIRK_REQUIRE(firstSample < lastSample, ZIRK_ERR_BAD_ARGUMENT);
    const uint32_t playNumber = mPlayCount;
    ZIRK_TRY(updateSyncPoints(false)); // report the points passed in the old loop
    if (hasPlayEnded(playNumber))
        return ZIRK_OK;
    ZIRK_TRY(mRealChannel->setLoopPoints({firstSample, lastSample - firstSample + 1}));
    return updateSyncPoints(true);
}

ZIRK_RESULT ChannelI::getLoopPoints(unsigned int *start, ZIRK_TIMEUNIT startUnit, unsigned int *end,
                                    ZIRK_TIMEUNIT endUnit)
{
    ZIRK_REQUIRE(start || end, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    ZIRK_REQUIRE(TimeConverter::canConvert(startUnit) && TimeConverter::canConvert(endUnit), ZIRK_ERR_FORMAT);
    const LoopPoints loop = mRealChannel->mLoopPoints;
    give(start, timeConverter().fromSamples(loop.start, startUnit));
    give(end, timeConverter().fromSamples(loop.last(), endUnit));
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::setLoopCount(int count)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    ZIRK_REQUIRE(count >= -1, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(mRealChannel->setLoopCount(count));
    mReportedPlayhead.loopsLeft = count;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::getLoopCount(int &count)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    count = mRealChannel->getLoopCount();
    return ZIRK_OK;
}

// Follows playback from `from` to `to`, from one end of the loop to the next. The caller holds CRIT_SOUND.
void ChannelI::findSyncPoints(const Playhead &from, const Playhead &to, DynamicArray<int> &passed) const
{
    const SoundI &sound = *mRealChannel->mSound;
    // Adds the points from `firstSample` up to, but not including, `end`. If `backwards` is true, the last comes first.
    const auto addPoints = [&](int64_t firstSample, int64_t end, bool backwards)
    {
        const int count = sound.mSyncPoints.count();
        for (int i = 0; i < count; ++i)
        {
            const ZIRK_SYNCPOINT &point = *sound.mSyncPoints[backwards ? count - 1 - i : i];
            if (point.mOffset >= firstSample && point.mOffset < end && point.mSubSound == sound.mSubSoundIndex)
                passed.pushBack(point.mIndex);
        }
    };
    const uint32_t mode = mRealChannel->mMode;
    const bool isBidirectional = mode & ZIRK_LOOP_BIDIRECTIONAL;
    const LoopPoints loop = mRealChannel->mLoopPoints;
    const int64_t loopStart = loop.start, loopEnd = int64_t(loop.end());
    // A bidirectional loop that has just turned at the end of the sound has not ended.
    const bool hasEnded = to.sample >= sound.mLength && !(isBidirectional && to.loopsLeft);
    const int64_t destination = hasEnded && to.backwards ? -1 : to.sample; // backwards, a sound ends before frame 0
    double distance = double(to.distancePlayed - from.distancePlayed) / kOneFrame; // in frames

    // Limits how often playback can reach an end of the loop, and so the time that a loop of a few samples takes here.
    int endsLeft = mode & (ZIRK_LOOP_NORMAL | ZIRK_LOOP_BIDIRECTIONAL) && loop.length ? 2000 : 0;
    if (hasEnded && mRealChannel->isStream()) // `distance` can be too long
        endsLeft = std::clamp(from.loopsLeft, 0, endsLeft);
    int64_t sample = from.sample;
    bool backwards = from.backwards;
    for (; endsLeft > 0; --endsLeft)
    {
        if (isBidirectional && backwards && sample == loopEnd) // has just turned, and plays the last frame once more
        {
            --sample;
            --distance;
        }
        // If playback reaches the end of the loop before `destination`, `distance` is at least one round longer than
        // the direct way. Half a round is tolerated: the mixer stores the distance of a block before its position.
        const int64_t directWay = backwards ? sample - destination : destination - sample;
        if (backwards == to.backwards && distance - double(directWay) < loop.length * (isBidirectional ? 1.0 : 0.5))
            break;
        // Backwards, a sound that has not reached its loop yet continues there after frame 0.
        const int64_t end = !backwards ? std::max(sample, loopEnd) : sample < loopStart ? -1 : loopStart - 1;
        backwards ? addPoints(end + 1, sample + 1, true) : addPoints(sample, end, false);
        distance -= double(std::abs(end - sample));
        sample = continueInLoop(end, loopStart, loopEnd, isBidirectional, backwards);
    }
    to.backwards ? addPoints(destination + 1, sample + 1, true) : addPoints(sample, destination, false);
}

ZIRK_RESULT ChannelI::updateSyncPoints(bool hasJumped)
{
    const SoundI *const sound = mRealChannel->mSound;
    if (!sound)
        return ZIRK_OK;
    const int loopsLeft = mRealChannel->getLoopCount(); // read before the position: the mixer may loop in between
    uint64_t position = 0;
    ZIRK_TRY(mRealChannel->getPosition(&position));
    const Playhead newPlayhead = {frameOf(position), mOwnVoice.isBackwards(), mOwnVoice.getDistancePlayed(), loopsLeft};
    const Playhead oldPlayhead = std::exchange(mReportedPlayhead, newPlayhead);
    if (mRealChannel->has(kVoicePositionRestored)) // a seek has failed, so the old position is back
    {
        mRealChannel->set(kVoicePositionRestored, false);
        hasJumped = true;
    }
    if (hasJumped || newPlayhead == oldPlayhead || !mCallback || !sound->hasFlag(SOUND_HAS_SYNCPOINTS))
        return ZIRK_OK;
    if (!mSystem->mPlaying.isQueued(int(mIndex))) // updates have skipped the channel: `oldPlayhead` is too old
        return ZIRK_OK;

    // Find all sync points first, and invoke the callbacks afterwards, because a callback may delete sync points.
    LocalArray<int, 32> passed;
    {
        SystemCrit lock(mSystem, CRIT_SOUND);
        findSyncPoints(oldPlayhead, newPlayhead, passed);
    }
    const uint32_t playNumber = mPlayCount;
    for (const int index : passed)
    {
        invokeCallback(ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT, reinterpret_cast<void *>(uintptr_t(index)), nullptr);
        if (hasPlayEnded(playNumber) || !mCallback)
            break;
    }
    return ZIRK_OK;
}

bool ChannelI::canSkipUpdates() const
{
    // A real voice needs updates. Check this first: after the voice has become real, mVirtualDSP stays asleep until the
    // mixer has replaced it.
    if (!mOwnVoice.has(kVoiceVirtual))
        return false;
    if (!mVirtualDSP.isAsleep() || mVirtualDSP.hasEnded() || mFlags & (kControlAudibilityChanged | kControl3DChanged))
        return false;
    if (!mFader->mFadePointData.mSettled) // a fade is planned or in progress
        return false;
    const uint32_t mode = mRealChannel->mMode;
    const bool needsOcclusionUpdate = mode & ZIRK_3D && !(mode & ZIRK_3D_IGNOREGEOMETRY) &&
                                      (mSystem->mHasGeometry || !(mGeometryOcclusion == mGeometryOcclusionTarget));
    return !needsOcclusionUpdate && !(mCallback && mRealChannel->mSound->hasFlag(SOUND_HAS_SYNCPOINTS));
}

ZIRK_RESULT ChannelI::update(int elapsedMs, bool force)
{
    ZIRK_TRY(updateOverallGain(false));
    if (mFlags & kChannelStarting)
        return ZIRK_OK;
    const uint32_t playNumber = mPlayCount;
    if (!(mRealChannel->mMode & ZIRK_2D)) // the occlusion of a paused channel jumps, because the channel isn't heard
        ZIRK_TRY(update3D(elapsedMs, force || (mRealChannel->has(kVoicePaused) && mRealChannel->has(kVoicePlaying))));
    if (hasPlayEnded(playNumber))
        return ZIRK_OK;
    mFlags &= ~kChannelIsNew;
    ZIRK_TRY(applyGroupLevels());
    ZIRK_TRY(updateSyncPoints(false));
    if (hasPlayEnded(playNumber))
        return ZIRK_OK;
    if (isOutsideDelayWindow() != bool(mFlags & kChannelOutsideDelayWindow))
        mFlags |= kControlAudibilityChanged;
    return updateSortKeyIfChanged();
}

ZIRK_RESULT ChannelI::applyGroupLevels()
{
    const float sendLevel = mChannelGroupParent->sendLevel();
    if (mGroupAudibility == mChannelGroupParent->mAudibility && mGroupSendLevel == sendLevel)
        return ZIRK_OK;
    mGroupAudibility = mChannelGroupParent->mAudibility;
    mGroupSendLevel = sendLevel;
    mFlags |= kControlAudibilityChanged;
    return setVolume(false, mVolume); // sets the reverb sends, whose level depends on the group
}

ZIRK_RESULT ChannelI::updateForListeners()
{
    if (!mRealChannel || mRealChannel->mMode & ZIRK_2D)
        return ZIRK_OK;
    const uint32_t playNumber = mPlayCount;
    ZIRK_TRY(update3D(0, false));
    return hasPlayEnded(playNumber) ? ZIRK_OK : updateSortKeyIfChanged();
}

ZIRK_RESULT ChannelI::updateSortKeyIfChanged()
{
    constexpr uint32_t kChangeFlags = kControlAudibilityChanged | kControl3DChanged;
    const bool changed = mFlags & kChangeFlags;
    mFlags &= ~kChangeFlags;
    return changed ? updateSortKey() : ZIRK_OK;
}
