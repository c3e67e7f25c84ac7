// Times are on the clock of the parent's channel group, unless stated otherwise. This clock counts samples, and
// durations are numbers of such samples, called clocks.
//
// setDelaysIfReady tells the channel in advance when to start and to stop (see ChannelControl::setDelay).
// scheduleDelay() returns how many clocks before such a change the channel must be told. For Change::Cut, this is only
// the time that the mixer needs to react. For Change::Start and Change::Seek, it may include time to load a stream, or
// the host may have set it. A sound that isn't loaded in time starts late.
#include "instrument/soundsource.h"
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "core/speakers.h"
#include "core/systemcore.h"
#include "core/threadsafe.h"
#include "instrument/timeline.h"
#include "instrument/triggers.h"
#include "model/event.h"
#include "model/eventapidata.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "runtime/formatarg.h"
#include "zirk_quorin_common.h"

#include <cmath>

constexpr int32_t kEndless = InstrumentModel::kEndless;

// --- Position.

double SoundSourceInstrumentInstance::clocksPerSample() const
{
    const double rate = double(mInfo.defaultFrequency) * getPitch();
    return rate > 0 ? mCore.mRate.hz / rate : 0;
}

uint64_t SoundSourceInstrumentInstance::sampleAt(Ticks offset) const
{
    return uint64_t(offset) * toUInt32(mInfo.defaultFrequency) / kTicksPerSecond;
}

SoundPosition SoundSourceInstrumentInstance::channelPosition()
{
    unsigned int position = 0;
    int loopsLeft = 0;
    if (!mChannel || mChannel->getPosition(&position, ZIRK_TIMEUNIT_PCM) != ZIRK_OK)
        return {mInfo.length, 0}; // the channel has ended
    mChannel->getLoopCount(&loopsLeft);
    return {position, loopsLeft};
}

ZIRK_RESULT SoundSourceInstrumentInstance::cacheClocks()
{
    const ClockTime previousClock = mParentClock;
    if (mParent.playlist)
        ZIRK_TRY(mParent.group->getDSPClock(&mParentClock, nullptr));
    else
        mParentClock = mParent.track->clock();
    mHasClockMovedSinceRequest |= mParentClock > previousClock;
    return ZIRK_OK;
}

// --- Start.

ZIRK_RESULT SoundSourceInstrumentInstance::startHook(const InstrumentStart &start)
{
    ZIRK_ASSERT_TEXT(mSourceState == SourceState::Stopped, "mSoundSourceState == Stopped", ZIRK_ERR_INTERNAL_FAULT);
    mStartSettings = start;
    mStop = {start.stopClock, isCutAtStop()};
    return loadAndStart();
}

ZIRK_RESULT SoundSourceInstrumentInstance::loadAndStart()
{
    mSourceState = SourceState::Loading;
    // If several banks contain the sound, it is loaded from the bank of the event that the host has started.
    ZIRK_TRY(mResource->beginLoad(mStartSettings.offset, mEvent.rootEvent().eventModel().mAPIData->ownerBank()));
    waitIfOffline();
    return startChannelIfReady();
}

// If no audio device drives the mixer, the mixer runs in the update. The update then waits for sounds that are being
// opened or that are seeking, so that they don't start late.
void SoundSourceInstrumentInstance::waitIfOffline()
{
    if (mCore.mEngine->mMixesInUpdate)
        mResource->waitUntilReady();
}

ZIRK_RESULT SoundSourceInstrumentInstance::startChannelIfReady()
{
    bool isReady = false;
    if (const ZIRK_RESULT result = mResource->isReady(&isReady))
    {
        if (mStartSettings.loopCount == kEndless && mResource->canRetryLoad())
        {
            retryLoopLater();
            return ZIRK_OK;
        }
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SoundSourceInstrumentInstance", "startChannelIfReady",
                 "Resource type %d for instrument %s has returned %d and will now stop.\n", int(mResource->mType),
                 IDText(mModel.mID).text, int(result));
        mSourceState = SourceState::Stopped;
        return ZIRK_OK;
    }
    if (!isReady)
        return ZIRK_OK;
    ZIRK_TRY(mResource->getInfo(&mInfo));
    if (isLate() && !chooseLateStart())
    {
        stopNow(); // this also stops the channel, which may still be seeking
        // A playlist still needs getEndTime, to start its next entry. The entry may be this sound, or its event.
        if (mParent.playlist || requestedStart().staysInSync)
            mSourceState = SourceState::Missed;
        return ZIRK_OK;
    }
    if (!mSeekRequestClock)
    {
        if (!mChannel || mChannel->isPlaying(&mIsPlaying) != ZIRK_OK)
        {
            ZIRK_TRY(createChannel());
            waitIfOffline(); // a stream that has played before seeks back to its start first
        }
        const ZIRK_RESULT seekResult = applyStartOffset();
        if (seekResult == ZIRK_ERR_NOT_YET_READY)
            return ZIRK_OK;
        ZIRK_TRY(seekResult);
        // 0 would mean that the channel hasn't been told to seek.
        mSeekRequestClock = std::max<ClockTime>(mParentClock, 1);
        waitIfOffline();
        if (!mCore.mEngine->mMixesInUpdate && mResource->isReady(&isReady) == ZIRK_OK && !isReady)
            return ZIRK_OK; // the stream still seeks in the background: a later update starts the channel
    }
    mSourceState = SourceState::Playing;
    mIsPlaying = true;
    ZIRK_TRY(setDelaysIfReady());
    ZIRK_TRY(applyVolume());
    ZIRK_TRY(applyPitch());
    return ignoreIfEnded(mChannel->setPaused(false));
}

ZIRK_RESULT SoundSourceInstrumentInstance::createChannel()
{
    if (mInfo.sound && !std::exchange(mHasReportedSoundPlayed, true))
        ZIRK_TRY(notifyHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED));
    ZIRK_TRY(mResource->play(*mCore.mSystem, mParent.group, int(mEvent.channelPriority()), &mChannel));
    if (mIs3D)
    {
        ZIRK_TRY(ignoreIfEnded(mChannel->setMode(ZIRK_3D | ZIRK_3D_IGNOREGEOMETRY)));
        ZIRK_TRY(ignoreIfEnded(mChannel->set3DAttributes(&mPosition3D, nullptr)));
        ZIRK_TRY(ignoreIfEnded(mChannel->set3DDopplerLevel(0)));
    }
    else
        ZIRK_TRY(setupChannelFormat());
    for (int i = 0; i < kReverbInstances; ++i) // the event sends to the reverbs, its single sounds don't
        ZIRK_TRY(ignoreIfEnded(mChannel->setReverbProperties(i, 0)));
    return ZIRK_OK;
}

// Returns by how many clocks the sound starts after its own end, or 0 if a part of it is heard. A sound that is over
// before it starts isn't heard, and its successor skips this number of clocks.
//
// The sound has missed the offset that the timeline or playlist has requested (requestedStart().offset), and the time
// by which it starts late. The offsets that the instrument itself adds at each start are not missed time: they make the
// sound shorter.
double SoundSourceInstrumentInstance::clocksPastEnd() const
{
    if (mInfo.length == 0 || mStartSettings.loopCount == kEndless || !(clocksPerSample() > 0))
        return 0;
    const double ownOffset = double(sampleAt(ownStartOffset())) +
                             std::floor(double(mInfo.length) * mStartSettings.offsetPercent * 0.01),
                 samples = double(SoundPosition{0, mStartSettings.loopCount}.samplesLeft(mInfo)) - ownOffset;
    const ClockTime lateness = mStartSettings.staysInSync ? clocksBetween(requestedStart().startClock, mStart) : 0;
    const double missedClocks =
        double(mCore.mRate.toClocks(requestedStart().offset) + lateness) - requestedStart().samplesAfterStart;
    const double clocksPastEnd = missedClocks - std::max(samples, 0.0) * clocksPerSample();
    constexpr double kNegligible = 1e-3; // a sound that starts exactly at its end is over, too
    return missedClocks > 0 && clocksPastEnd > -kNegligible ? std::max(clocksPastEnd, kNegligible) : 0;
}

ZIRK_RESULT SoundSourceInstrumentInstance::applyStartOffset()
{
    const uint64_t percentOffset = saturate<uint64_t>(double(mInfo.length) * mStartSettings.offsetPercent * 0.01);
    const uint64_t offset = sampleAt(mStartSettings.offset) + percentOffset;
    if (offset == 0)
        return ignoreIfEnded(mChannel->setLoopCount(mStartSettings.loopCount));
    mClocksPastEnd = clocksPastEnd();
    const SoundPosition start = SoundPosition::atOffset(mInfo, offset, mStartSettings.loopCount);
    ZIRK_TRY(ignoreIfEnded(mChannel->setLoopCount(start.loopsLeft)));
    // A stream that has played before may still be seeking back to its start. It would refuse another seek now, and the
    // host's error callback would report that.
    bool isReady = false;
    ZIRK_REQUIRE(mResource->isReady(&isReady) == ZIRK_OK && isReady, ZIRK_ERR_NOT_YET_READY);
    return ignoreIfEnded(mChannel->setPosition(start.sample, ZIRK_TIMEUNIT_PCM));
}

// --- Late sounds and lost channels. Layers of music must stay in sync. So if a sound starts late, and belongs to the
// same music as other sounds, it starts at the position that it would have reached by then. An endless loop plays as
// long as its event. If the loop loses its channel or its bank, or if there is no memory, it starts again later, also
// at the position that it would have reached.

// Whether another sound of the event starts on the same clock. Commands don't count: they have no track.
bool SoundSourceInstrumentInstance::startsTogetherWithOthers() const
{
    if (mParent.playlist)
        return false;
    for (const InstrumentInstanceManager &manager : mEvent.triggers().managers())
        for (const InstrumentInstance *other : manager.instances())
            if (other != this && other->mStartOnEventClock == mStartOnEventClock && other->track())
                return true;
    return false;
}

// Whether a late sound would overlap the next sounds on the timeline if it started from its beginning. For example, a
// section of music may start late because the disk was busy for a long time.
bool SoundSourceInstrumentInstance::wouldOverlapNextSounds() const
{
    const TimelineModel &timeline = mEvent.timeline().timelineModel();
    const Ticks lateness = mCore.mRate.toTicks(clocksBetween(mStart, mParentClock)),
                allowedOverlap = kTicksPerSecond / 2;
    const auto isOwnClip = [&](const TriggerRecord &clip) { return clip.instrument == mModel.mID; };
    const auto ownClip = std::find_if(timeline.triggered().begin(), timeline.triggered().end(), isOwnClip);
    if (mParent.playlist || lateness <= allowedOverlap || ownClip == timeline.triggered().end())
        return false;
    const uint64_t lateEnd = ownClip->end() + lateness - allowedOverlap;
    const auto anyClipBeginsBetween = [&](uint64_t from, uint64_t to)
    {
        const auto beginsBetween = [&](const TriggerRecord &clip) { return from <= clip.start && clip.start < to; };
        return std::any_of(timeline.triggered().begin(), timeline.triggered().end(), beginsBetween);
    };
    // Whether the timeline will jump, for example at the end of a loop, to a sound that begins before this late sound
    // has ended. A transition with a timeline of its own (a length) doesn't count, because this timeline plays before
    // the next sound.
    const auto jumpsToNextSound = [&](const TransitionRegion &region)
    {
        const uint64_t jumpPosition = std::max<uint64_t>(region.mStart, ownClip->end());
        const NamedMarker *const marker = timeline.findMarker(region.mDestination);
        return jumpPosition <= region.mEnd && jumpPosition < lateEnd && marker && region.mTimeline.mLength == 0 &&
               region.mProbability >= 100 && region.mConditions.evaluateParameters(mEvent) &&
               anyClipBeginsBetween(marker->position, marker->position + lateEnd - jumpPosition);
    };
    return anyClipBeginsBetween(ownClip->end(), lateEnd) ||
           std::any_of(timeline.mTransitionRegions.begin(), timeline.mTransitionRegions.end(), jumpsToNextSound);
}

// Returns how many clocks the mixer may still play before the commands of this pass reach it. For a sound whose start
// was requested in this pass, returns 0, so that isLate() only compares the start with the present clock.
ClockTime SoundSourceInstrumentInstance::clocksUntilMixerReacts() const
{
    // Nothing is cut here. But the delay of a cut is the time that the mixer needs to react, without time for loading.
    return mHasClockMovedSinceRequest && !mCore.mEngine->mMixesInUpdate ? mEvent.scheduleDelay(Change::Cut) : 0;
}

// Whether the mixer may pass the sound's start before the commands of this pass reach it.
bool SoundSourceInstrumentInstance::isLate() const
{
    return mStart && mParentClock + clocksUntilMixerReacts() > mStart;
}

// Chooses a new start for a late sound. Returns false if the sound would have ended before this start.
bool SoundSourceInstrumentInstance::chooseLateStart()
{
    const ClockTime delay = mEvent.scheduleDelay();
    if (delay && !mRetryClock && mParentClock > mStart)
        ZIRK_LOG(
            ZIRK_DEBUG_LEVEL_WARNING, "SoundSourceInstrumentInstance", "startChannelIfReady",
            "Loading delay exceeded. Instrument %s started %.2fms later than expected, sound may play at incorrect "
            "time. SCHEDULE_DELAY: %.2fms.\n",
            IDText(mModel.mID).text, double(mCore.mRate.toSeconds(mParentClock - mStart)) * 1000,
            double(mCore.mRate.toSeconds(delay)) * 1000);
    const bool isStream = mResource->mType == PlayedResource::Type::Stream;
    if (!mStartSettings.staysInSync && !mRetryClock &&
        !(isStream && (startsTogetherWithOthers() || wouldOverlapNextSounds())))
    {
        // The sound plays from its beginning. This is right for a gunshot or a line of dialogue.
        mStart = std::max(mStart, mParentClock);
        return true;
    }
    mStartSettings.staysInSync = true; // also for later attempts, because the other sounds may be over by then
    const ClockTime seekClock = std::exchange(mSeekRequestClock, 0),
                    seekDuration = seekClock ? clocksBetween(seekClock, mParentClock) : 0;
    const ClockTime startDelay = std::max(mEvent.scheduleDelay(Change::Seek), clocksUntilMixerReacts());
    // The new start must leave enough time for two things. The channel must seek again, which may take as long as the
    // last time. And the commands of this pass must reach the mixer, even if the host has set a short schedule delay.
    const ClockTime start = mParentClock + seekDuration + startDelay;
    const auto missedClocks = saturate<uint64_t>(double(start - mStart) * getPitch() + 0.5);
    // Converts the clocks to ticks, and rounds up. (MixerRate::toTicks rounds down.)
    mStartSettings.offset = addTicks(mStartSettings.offset, TimelineAnchor{}.positionAt(missedClocks, mCore.mRate));
    mStart = start;
    mClocksPastEnd = clocksPastEnd();
    const bool isStoppedBefore = mStartSettings.loopCount == kEndless && mStop.clock && mStart >= mStop.clock;
    return mClocksPastEnd == 0 && !isStoppedBefore;
}

// If the channel of an unfinished loop doesn't play any more, the channel was lost, and the loop must start again.
bool SoundSourceInstrumentInstance::isUnfinishedLoop() const
{
    return mSourceState == SourceState::Playing && mStartSettings.loopCount == kEndless && !mStop.clock &&
           mState <= State::Playing && mResource->mType != PlayedResource::Type::Effect &&
           (mResource->isDataAvailable() || mResource->canRetryLoad());
}

void SoundSourceInstrumentInstance::retryLoopLater()
{
    // The next pass starts this loop again if it is audible. But if there are more audible loops than channels, the
    // loops steal channels from each other. So the time between two attempts grows. These times are on the clock of the
    // engine's master channel group.
    const ClockTime clocksPerSecond = mCore.mRate.hz, now = mCore.mMasterClock;
    const bool hasPlayedForAWhile =
        !mRetryClock || now > mRetryClock + std::max(2 * mRetryInterval, clocksPerSecond / 4);
    mRetryInterval = hasPlayedForAWhile ? 0 : std::clamp(2 * mRetryInterval, clocksPerSecond, 64 * clocksPerSecond);
    mRetryClock = now + mRetryInterval + 1;
    mSourceState = SourceState::Waiting;
    cutChannel(); // if only its group has ended, the channel would play on when the group is released
    mChannel = nullptr;
    mSeekRequestClock = 0;
    mEnd.invalidate();
}

// Whether a group, or one that contains it, has reached its planned end, at which it stops its channels. Inner events
// end like this. The group would also stop new channels immediately. `scope` locks the engine for the caller.
static bool hasEnded(ZIRK::ChannelGroup *parent, SystemLockScope &scope)
{
    ChannelGroupI *group;
    ZIRK_CHECK(ChannelGroupI::validate(parent, &group, &scope) == ZIRK_OK);
    for (const ChannelControlI *ancestor = group; ancestor; ancestor = ancestor->mChannelGroupParent)
        if (ancestor->hasPlannedEndPassed())
            return true;
    return false;
}

// Whether there is a channel for a loop that has lost its own. The loop may take a free channel immediately if its
// sample data are still loaded, otherwise only from mRetryClock on. The loop may steal the channel of another sound
// only from mRetryClock on, and not if that sound has a higher priority.
bool SoundSourceInstrumentInstance::canGetChannel() const
{
    const SystemCore &engine = *mCore.mEngine;
    SystemLockScope scope;
    if (hasEnded(mParent.group, scope))
        return false;
    const bool isRetryTime = mCore.mMasterClock >= mRetryClock;
    if (!engine.mFreeList.isEmpty())
        return isRetryTime || mResource->isDataAvailable();
    const int victimIndex = engine.mPlaying.leastImportant();
    return isRetryTime && victimIndex >= 0 && engine.mChannel[victimIndex].mPriority >= int(mEvent.channelPriority());
}

// Called in each pass for a loop that has lost its channel. An inaudible loop gets no channel, so that other sounds can
// play. The loop starts again as soon as it is audible.
ZIRK_RESULT SoundSourceInstrumentInstance::resumeIfAudible()
{
    float audibility = 0;
    if (mStop.clock && mParentClock >= mStop.clock)
        cancel();
    else if (mEvent.isClockStopped() || mParent.group->getAudibility(&audibility) != ZIRK_OK || audibility <= 0)
        mRetryClock = 1; // the next pass tries again. 0 would mean that the loop has never stopped
    else if (canGetChannel())
    {
        if (bool isReady; mResource->isReady(&isReady) != ZIRK_OK)
            return loadAndStart();
        mSourceState = SourceState::Loading;
        return startChannelIfReady();
    }
    return ZIRK_OK;
}

// --- Playing.

ZIRK_RESULT SoundSourceInstrumentInstance::updateHook(ClockTime now, ClockTime)
{
    mParentClock = std::max(mParentClock, now);
    mIsPlaying = false;
    const bool isChannelGone = !mChannel || mChannel->isPlaying(&mIsPlaying) != ZIRK_OK;
    if (isChannelGone && std::exchange(mHasReportedSoundPlayed, false))
        ZIRK_TRY(notifyHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED));
    // An entry of a playlist can get its stop together with its start. Its state then stays Playing until the playlist
    // itself is stopped.
    const bool isStopPlanned = mState == State::Stopping || (mState <= State::Playing && mStop.clock && !mStop.isCut);
    // Either the loop's channel was stolen, or its bank was unloaded while another bank still has the same sample data.
    if (!mIsPlaying && isUnfinishedLoop())
    {
        SystemLockScope scope;
        if (mResource->isDataAvailable() && !hasEnded(mParent.group, scope))
            ++mCore.mLostLoops; // the log reports how many loops have lost their channel
        retryLoopLater();
    }
    if (mSourceState == SourceState::Playing)
        ZIRK_TRY(scheduleTimelineFade());
    if (mSourceState == SourceState::Waiting)
        ZIRK_TRY(resumeIfAudible());
    else if (mSourceState == SourceState::Loading)
        ZIRK_TRY(startChannelIfReady());
    else if (mSourceState == SourceState::Playing && !mResource->isDataAvailable())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SoundSourceInstrumentInstance", "updateHook",
                 "Cancelling instrument %s in event %s due to force unload of resource %s\n", IDText(mModel.mID).text,
                 IDText(mEvent.eventModel().mID).text, IDText(mResource->id()).text);
        mInfo.sound = nullptr;
        cancel();
    }
    else if (mSourceState == SourceState::Playing && isStopPlanned &&
             !(mEnd.actualStop() && mParentClock >= mEnd.actualStop()))
    {
        // An effect that never falls silent is ended at the stop, any other effect when it has fallen silent.
        if (mParentClock >= mStop.clock && mResource->canEndEffectNow())
            cancel();
        else
            ZIRK_TRY(playToOwnEnd());
    }
    return ZIRK_OK;
}

bool SoundSourceInstrumentInstance::isPlaying()
{
    return mIsPlaying || mSourceState == SourceState::Loading || mSourceState == SourceState::Waiting ||
           (mSourceState == SourceState::Missed && mParentClock < mStart);
}

ZIRK_RESULT SoundSourceInstrumentInstance::notifyHost(uint32_t callbackType)
{
    return mEvent.fireCallback(callbackType, mInfo.sound);
}

ZIRK_RESULT SoundSourceInstrumentInstance::applyPitch()
{
    mEnd.onPitchChanged(clocksPerSample());
    if (!mChannel)
        return ZIRK_OK;
    if (!mEnd.isCalculated())
        ZIRK_TRY(updateEndAfterPitchChange());
    return ignoreIfEnded(mChannel->setPitch(getPitch()));
}

// At the new pitch, the sound may last until a planned cut, and then needs a fade-out there.
ZIRK_RESULT SoundSourceInstrumentInstance::updateEndAfterPitchChange()
{
    planCutAfterSuccessorStart();
    const bool hasTimeToFade = mStop.clock > mParentClock + kFadeClocks;
    return mStop.isCut && hasTimeToFade ? setDelaysIfReady() : ZIRK_OK;
}

ZIRK_RESULT SoundSourceInstrumentInstance::applyVolume()
{
    if (!mChannel || mSourceState != SourceState::Playing)
    {
        // The channel gets these volumes when it starts. Of all volumes whose clock has passed, only the last one is
        // needed.
        while (mPendingVolumes.count() > 1 && mPendingVolumes[1].clock < mParentClock)
            mPendingVolumes.removeAt(0);
        if (!mPendingVolumes.isEmpty() && mPendingVolumes.last().clock == mVolumeClock)
        {
            mPendingVolumes.last().volume = volume();
            return ZIRK_OK;
        }
        return mPendingVolumes.pushBack({mVolumeClock, volume()});
    }
    for (const VolumePoint &point : mPendingVolumes)
        ZIRK_TRY(addVolumePoint(*mChannel, point.clock, point.volume));
    mPendingVolumes.removeAll();
    ZIRK_TRY(applyVolumeTo(*mChannel));
    return fadeOutAtStop();
}

ZIRK_RESULT SoundSourceInstrumentInstance::onOwnPropertyChanged(uint32_t, ClockTime, float)
{
    ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
}

ZIRK_RESULT SoundSourceInstrumentInstance::set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes)
{
    mPosition3D = attributes.position; // also needed if setPositioned(true) is called later
    if (!mIs3D || !mChannel)
        return ZIRK_OK;
    ZIRK_TRY(ignoreIfEnded(mChannel->setMode(ZIRK_3D | ZIRK_3D_IGNOREGEOMETRY)));
    return ignoreIfEnded(mChannel->set3DAttributes(&mPosition3D, nullptr));
}

ZIRK_SPEAKERMODE SoundSourceInstrumentInstance::sourceSpeakerMode()
{
    int channels = 0;
    if (!mChannel || !mInfo.sound || mInfo.sound->getFormat(nullptr, nullptr, &channels, nullptr) != ZIRK_OK)
        return ZIRK_SPEAKERMODE(uint32_t(mModel.mOutput.speakerMode));
    return speakerModeFromChannels(channels);
}

ZIRK_RESULT SoundSourceInstrumentInstance::setMixMatrix(float *matrix, int outChannels, int inChannels)
{
    if (!mChannel || mIs3D)
        return ZIRK_OK;
    return ignoreIfEnded(mChannel->setMixMatrix(matrix, outChannels, inChannels, inChannels));
}

// --- The end of the sound.

bool SoundSourceInstrumentInstance::isCutAtStop() const
{
    return SoundInstrumentInstance::isCutAtStop() || !mResource->isFinite(); // some effects never fall silent
}

// Calculates when the sound ends by itself. The exact start may lie between two clocks: `samplesAfterStart` is the time
// from mStart to the exact start.
void SoundSourceInstrumentInstance::calculateEnd()
{
    if (!mEnd.isCalculated())
        mEnd.calculate(mParentClock > mStart ? double(mParentClock) : double(mStart) + mStartSettings.samplesAfterStart,
                       channelPosition(), mInfo, clocksPerSample());
}

// Called in each pass after a stop that isn't a cut, until the sound has ended by itself. An endless loop finishes its
// present repetition.
ZIRK_RESULT SoundSourceInstrumentInstance::playToOwnEnd()
{
    if (!mEnd.isCalculated())
        ZIRK_TRY(setDelaysIfReady());
    if (mStartSettings.loopCount != kEndless || mParentClock < mEnd.lastRepetitionStart())
        return ZIRK_OK;
    ZIRK_TRY(setEndlessLoop(false));
    return setDelaysIfReady();
}

ZIRK_RESULT SoundSourceInstrumentInstance::setEndlessLoop(bool isEndless)
{
    mStartSettings.loopCount = isEndless ? kEndless : 0;
    mEnd.invalidate();
    return mChannel ? ignoreIfEnded(mChannel->setLoopCount(mStartSettings.loopCount)) : ZIRK_OK;
}

// The mixer may already have begun the next repetition of an endless loop. Then this repetition is the last one, so a
// stop that isn't a cut is moved to a clock that isn't mixed yet.
ClockTime SoundSourceInstrumentInstance::earliestStop(ClockTime clock, bool isCut) const
{
    if (isCut || mStartSettings.loopCount != kEndless || !hasBeenHeard())
        return SoundInstrumentInstance::earliestStop(clock, isCut);
    return std::max(clock, mParentClock + (mCore.mEngine->mMixesInUpdate ? 0 : mEvent.scheduleDelay(Change::Seek)));
}

ZIRK_RESULT SoundSourceInstrumentInstance::applyStop()
{
    ZIRK_TRY(setDelaysIfReady());
    if (!mStop.isCut && mStop.clock)
        mState = State::Stopping;
    return ZIRK_OK;
}

ZIRK_RESULT SoundSourceInstrumentInstance::undoStop(ClockTime)
{
    if (mModel.mLoopCount == kEndless && mStartSettings.loopCount == 0) // playToOwnEnd() has ended the loop
        ZIRK_TRY(setEndlessLoop(true));
    ZIRK_TRY(setDelaysIfReady());
    return applyVolume(); // the new volume points remove the fade-out that was planned for the old end
}

// Called when this sound is cut off, and its successor continues the same sound. There are three cases:
// - The successor begins in the middle of the sound. This sound then plays a little longer, and fades out while the
//   successor fades in.
// - This sound is a loop that is cut off exactly at its end, and the successor repeats the loop at the same level. Then
//   neither of them fades.
// - Otherwise, the successor plays the sound from its beginning, and this sound fades out before the cut, as usual.
ZIRK_RESULT SoundSourceInstrumentInstance::crossfadeIntoSuccessor(const InstrumentModel *successor,
                                                                  Ticks successorOffset)
{
    if (!mChannel || !mEnd.isCutBeforeNaturalEnd())
        return ZIRK_OK;
    const uint64_t successorSample = sampleAt(saturate<Ticks>(double(successorOffset) * playbackSpeed()));
    const bool needsNoFade = mEnd.isStopAtLoopEnd() &&
                             SoundPosition::atOffset(mInfo, successorSample, kEndless).sample == 0 && successor &&
                             startsAtSameLevel(*successor);
    if (successorOffset == 0 && !needsNoFade)
        return ZIRK_OK;
    // Removes the fade-out that was to end at the stop.
    ZIRK_TRY(ignoreIfEnded(mChannel->removeFadePoints(mStop.clock - std::min(mStop.clock, kFadeClocks), mStop.clock)));
    if (needsNoFade)
        mStop.skipsFade = true;
    else
        mStop.clock += kFadeClocks;
    return setDelaysIfReady();
}

ZIRK_RESULT SoundSourceInstrumentInstance::fadeOut(bool exceptReleasing)
{
    if (exceptReleasing && isReleasing())
        return ZIRK_OK;
    if (std::exchange(mHasReportedSoundPlayed, false))
        ZIRK_TRY(notifyHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED));
    if (mChannel)
        return ignoreIfEnded(mChannel->setMute(true)); // the mixer fades to silence within a block
    cancel();
    return ZIRK_OK;
}

ZIRK_RESULT SoundSourceInstrumentInstance::setDelaysIfReady()
{
    if (mSourceState != SourceState::Playing)
        return ZIRK_OK;
    // The first call comes when the channel starts. The end must be calculated then: later, the position of the sound
    // is only known in whole samples.
    calculateEnd();
    if (mStop.isCut && mStop.clock < mStart)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SoundSourceInstrumentInstance", "setDelaysIfReady",
                 "Invalid delays: startDelay = %llu, endDelay = %llu\n", (unsigned long long)mStart,
                 (unsigned long long)mStop.clock);
        mStop = {mStart, true};
    }
    ZIRK_TRY(ignoreIfEnded(mChannel->setDelay(mStart, channelStop(), true)));
    return fadeOutAtStop();
}

// Returns the clock at which the mixer stops the channel. Returns 0 for a sound that ends by itself, because the sound
// ends later than calculated if it has begun later than planned.
ClockTime SoundSourceInstrumentInstance::channelStop() const
{
    const bool endsByItself = !mStop.isCut && mStartSettings.loopCount != kEndless && !mEnd.endsNaturallyAtStop();
    const ClockTime stop = endsByItself ? 0 : mEnd.actualStop();
    return mSuccessorStart && (!stop || mSuccessorStart < stop) ? mSuccessorStart : stop;
}

ZIRK_RESULT SoundSourceInstrumentInstance::fadeOutAtStop()
{
    return mEnd.needsFade() ? ignoreIfEnded(mChannel->setFadePointRamp(mStop.clock, 0)) : ZIRK_OK;
}

EndTime SoundSourceInstrumentInstance::getEndTime()
{
    if (mClocksPastEnd > 0 || mSourceState == SourceState::Missed) // the sound is over before it can start
        return {EndTime::Known, mStart, -mClocksPastEnd};
    if (!mChannel || mSourceState == SourceState::Loading)
        return {EndTime::Unknown, 0};
    calculateEnd();
    if (!mStop.clock && (mStartSettings.loopCount == kEndless || !mResource->isFinite()))
        return {EndTime::Never, 0};
    return mEnd.endTime();
}

// The sound may end between two samples of the mixer. The second of these samples then belongs to the successor, so the
// channel stops before this sample. But a sound that ends later than its successor begins continues to play: some
// playlists start their entries at random times, so that the entries overlap.
ZIRK_RESULT SoundSourceInstrumentInstance::endWhereSuccessorBegins(ClockTime clock)
{
    if (!getEndTime().isNoLaterThan(clock))
        return ZIRK_OK;
    mSuccessorStart = clock;
    return ignoreIfEnded(mChannel->setDelay(mStart, channelStop(), true));
}

// Stops the channel immediately. To prevent a click, the mixer calculates how the waveform would continue after the
// last samples, and fades this out (see dspi_declick.h). The mixer doesn't need the sample data for this, so they may
// be freed as soon as this function returns.
void SoundSourceInstrumentInstance::cutChannel()
{
    callLocked(&ChannelI::stopEx, mChannel, STOP_ALL | STOP_FADES);
}

void SoundSourceInstrumentInstance::stopNow()
{
    cutChannel();
    mIsPlaying = false;
    mStop = {};
    mEnd.invalidate();
    mSourceState = SourceState::Stopped;
}

SoundSourceInstrumentInstance::~SoundSourceInstrumentInstance()
{
    if (mHasReportedSoundPlayed)
        notifyHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED);
    if (mChannel)
        mChannel->stop(); // without a fade, because a sound that has just ended must end on its exact sample
}
