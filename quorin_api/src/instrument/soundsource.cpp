#include "instrument/soundsource.h"
#include "core/speakers.h"
#include "instrument/timeline.h"
#include "model/event.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "runtime/formatarg.h"
#include "zirk_quorin_common.h"

#include <cmath>

constexpr int32_t kEndless = InstrumentModel::kEndless;

// --- Where it is.

SoundTiming SoundTiming::from(const ResourceInfo &info, uint64_t offset, int32_t loopCount)
{
    if (info.length == 0)
        return {0, 0};
    const uint64_t last = info.length - 1;
    if (offset <= info.loopStart || loopCount == 0)
        return {uint32_t(std::min(offset, last)), loopCount};
    const uint64_t loop = info.loopLength(), inside = offset - info.loopStart;
    if (loopCount != kEndless && inside >= (uint64_t(loopCount) + 1) * loop) // beyond all returns
        return {uint32_t(std::min(inside - (uint64_t(loopCount) + 1) * loop + info.loopEnd + 1, last)), 0};
    return {uint32_t(info.loopStart + inside % loop),
            loopCount == kEndless ? kEndless : loopCount - int32_t(inside / loop)};
}

uint64_t SoundTiming::samplesLeft(const ResourceInfo &info) const
{
    const uint64_t returns = loopCount > 0 ? uint64_t(loopCount) : 0;
    return (info.length > position ? info.length - position : 0) + returns * info.loopLength();
}

double SoundSourceInstrumentInstance::clocksPerSample() const
{
    const double rate = double(mInfo.defaultFrequency) * getPitch();
    return rate > 0 ? mCore.mRate.hz / rate : 0;
}

SoundTiming SoundSourceInstrumentInstance::timing()
{
    unsigned int position = 0;
    int loops = 0;
    if (!mChannel || mChannel->getPosition(&position, ZIRK_TIMEUNIT_PCM) != ZIRK_OK)
        return {mInfo.length, 0}; // nothing is left of it
    mChannel->getLoopCount(&loops);
    return {position, loops};
}

ZIRK_RESULT SoundSourceInstrumentInstance::updateClocks()
{
    if (mPlace.playlist)
        return mPlace.group->getDSPClock(&mNow, nullptr);
    mNow = mPlace.track->clock();
    return ZIRK_OK;
}

// --- Beginning.

ZIRK_RESULT SoundSourceInstrumentInstance::startHook(const InstrumentStart &start)
{
    ZIRK_ASSERT_TEXT(mSourceState == SourceState::Stopped, "mSoundSourceState == Stopped", ZIRK_ERR_INTERNAL_FAULT);
    mStop = mRequestedStop = start.stop;
    mStartOffset = start.offset;
    mStartPercent = start.percent;
    mLoopCount = start.loopCount;
    mKeepsTime = start.keepsTime;
    mSourceState = SourceState::Loading;
    ZIRK_TRY(mResource->beginLoad(start.offset, mStage.rootStage().bankTag()));
    if (mCore.mIsOffline)
        mResource->waitUntilOpen();
    return startChannelIfReady();
}

ZIRK_RESULT SoundSourceInstrumentInstance::startChannelIfReady()
{
    bool ready = false;
    if (const ZIRK_RESULT result = mResource->isReady(&ready))
    {
        if (mLoopCount == kEndless && mResource->mayComeLater())
        {
            waitToReturn();
            return ZIRK_OK;
        }
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SoundSourceInstrumentInstance", "startChannelIfReady",
                 "Resource type %d for instrument %s has returned %d and will now stop.\n", int(mResource->mType),
                 IDText(mModel.mID).text, int(result));
        mSourceState = SourceState::Stopped;
        return ZIRK_OK;
    }
    if (!ready)
        return ZIRK_OK;
    ZIRK_TRY(mResource->getInfo(&mInfo));
    if (mStart && mNow > mStart && !goInLate())
    {
        mSourceState = SourceState::Stopped;
        return ZIRK_OK;
    }
    ZIRK_TRY(createChannel());
    ZIRK_TRY(placeChannel());
    ZIRK_TRY(applyStartOffset());
    mSourceState = SourceState::Playing;
    mIsPlaying = true;
    ZIRK_TRY(setDelaysIfReady());
    ZIRK_TRY(applyVolume());
    ZIRK_TRY(applyPitch());
    return unlessGone(mChannel->setPaused(false));
}

ZIRK_RESULT SoundSourceInstrumentInstance::createChannel()
{
    if (mInfo.sound)
    {
        mIsHostTold = true;
        ZIRK_TRY(tellHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED));
    }
    return mResource->play(*mCore.mSystem, mPlace.group, int(mStage.channelPriority()), &mChannel);
}

ZIRK_RESULT SoundSourceInstrumentInstance::placeChannel()
{
    if (mIsPositioned)
    {
        ZIRK_TRY(unlessGone(mChannel->setMode(ZIRK_3D | ZIRK_3D_IGNOREGEOMETRY)));
        ZIRK_TRY(unlessGone(mChannel->set3DAttributes(&mPosition3D, nullptr)));
        ZIRK_TRY(unlessGone(mChannel->set3DDopplerLevel(0)));
    }
    else
        ZIRK_TRY(setupChannelFormat());
    for (int i = 0; i < kReverbInstances; ++i) // its event sends for all that it plays
        ZIRK_TRY(unlessGone(mChannel->setReverbProperties(i, 0)));
    return ZIRK_OK;
}

ZIRK_RESULT SoundSourceInstrumentInstance::applyStartOffset()
{
    const uint64_t percent = saturate<uint64_t>(double(mInfo.length) * mStartPercent * 0.01);
    const uint64_t offset = uint64_t(mStartOffset) * toUInt32(mInfo.defaultFrequency) / kTicksPerSecond + percent;
    if (offset == 0)
        return unlessGone(mChannel->setLoopCount(mLoopCount));
    const SoundTiming start = SoundTiming::from(mInfo, offset, mLoopCount);
    ZIRK_TRY(unlessGone(mChannel->setLoopCount(start.loopCount)));
    return start.position ? unlessGone(mChannel->setPosition(start.position, ZIRK_TIMEUNIT_PCM)) : ZIRK_OK;
}

// --- Late, or lost. Layers of music must stay together: what belongs to others goes in where it would be by then. An
// endless loop plays as long as its event; when it has lost its channel, or finds no memory, it comes back in that way.

// With another sound on the timeline, that is.
bool SoundSourceInstrumentInstance::startsWithOthers() const
{
    if (mIsPlaylistChild)
        return false;
    for (const InstrumentInstanceManager *manager : {&mStage.triggeredInstruments(), &mStage.timeLockedInstruments()})
        for (const InstrumentInstance *other : manager->instances())
            if (other != this && other->mEventStart == mEventStart && other->track())
                return true;
    return false;
}

// Finds its new start. False when it would be over by then.
bool SoundSourceInstrumentInstance::goInLate()
{
    const ClockTime delay = mStage.scheduleDelay();
    if (delay && !mReturnClock)
        ZIRK_LOG(
            ZIRK_DEBUG_LEVEL_WARNING, "SoundSourceInstrumentInstance", "startChannelIfReady",
            "Loading delay exceeded. Instrument %s started %.2fms later than expected, sound may play at incorrect "
            "time. SCHEDULE_DELAY: %.2fms.\n",
            IDText(mModel.mID).text, double(mCore.mRate.seconds(mNow - mStart)) * 1000,
            double(mCore.mRate.seconds(delay)) * 1000);
    const bool isStream = mResource->mType == PlayedResource::Type::Stream;
    if (!mKeepsTime && !mReturnClock && !(isStream && startsWithOthers()))
    {
        mStart = mNow; // a shot, or a line of dialogue, keeps its beginning
        return true;
    }
    const ClockTime start = mNow + mStage.scheduleDelay(true); // when it can be heard for certain
    const auto passed = saturate<uint64_t>(double(start - mStart) * getPitch() + 0.5);
    mStartOffset = addTicks(mStartOffset, TimelineAnchor{}.positionAt(passed, mCore.mRate));
    mStart = start;
    const uint64_t place = mStartOffset * toUInt32(mInfo.defaultFrequency) / kTicksPerSecond;
    return mLoopCount == kEndless || mInfo.length == 0 || place < SoundTiming{0, mLoopCount}.samplesLeft(mInfo);
}

bool SoundSourceInstrumentInstance::isEndless() const
{
    return mSourceState == SourceState::Playing && mLoopCount == kEndless && !mStop && mState <= State::Playing &&
           mResource->mType != PlayedResource::Type::Effect && mResource->isDataAvailable();
}

void SoundSourceInstrumentInstance::waitToReturn()
{
    // Loops that are all heard, but have too few channels, take them from each other: less and less often.
    const ClockTime second = mCore.mRate.hz, now = mCore.mMasterClock;
    const bool hasPlayedOn = now > mReturnClock + 2 * mReturnPause;
    mReturnPause = hasPlayedOn ? second : std::min(2 * mReturnPause, 64 * second);
    mReturnClock = now + mReturnPause;
    mSourceState = SourceState::Waiting;
    mChannel = nullptr;
    mIsEndKnown = false;
}

// Where nobody hears it, it leaves the channels to others, and comes back as soon as somebody does.
ZIRK_RESULT SoundSourceInstrumentInstance::returnIfHeard()
{
    float audibility = 0;
    if (mStop && mNow >= mStop)
        cancel();
    else if (mPlace.group->getAudibility(&audibility) != ZIRK_OK || audibility <= 0)
        mReturnClock = 1;
    else if (mCore.mMasterClock >= mReturnClock)
    {
        mSourceState = SourceState::Loading;
        if (bool ready; mResource->isReady(&ready) != ZIRK_OK)
            ZIRK_TRY(mResource->beginLoad(mStartOffset, mStage.rootStage().bankTag()));
        return startChannelIfReady();
    }
    return ZIRK_OK;
}

// --- Going on.

ZIRK_RESULT SoundSourceInstrumentInstance::updateHook(ClockTime now, ClockTime)
{
    mNow = std::max(mNow, now);
    mIsPlaying = false;
    const bool isGone = !mChannel || mChannel->isPlaying(&mIsPlaying) != ZIRK_OK;
    if (isGone && std::exchange(mIsHostTold, false))
        ZIRK_TRY(tellHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED));
    if (isGone && isEndless()) // its channel went to another sound
    {
        ++mCore.mLostLoops;
        waitToReturn();
    }
    if (mSourceState == SourceState::Waiting)
        ZIRK_TRY(returnIfHeard());
    else if (mSourceState == SourceState::Loading)
        ZIRK_TRY(startChannelIfReady());
    else if (mSourceState == SourceState::Playing && !mResource->isDataAvailable())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SoundSourceInstrumentInstance", "updateHook",
                 "Cancelling instrument %s in event %s due to force unload of resource %s\n", IDText(mModel.mID).text,
                 IDText(mStage.eventModel().mID).text, IDText(mResource->id()).text);
        mInfo.sound = nullptr;
        cancel();
    }
    else if (mSourceState == SourceState::Playing && mState == State::Stopping && !(mStop && mNow >= mStop))
    {
        if (mNow >= mRequestedStop && mResource->hasEnded())
            cancel();
        else
            ZIRK_TRY(playOut());
    }
    return ZIRK_OK;
}

bool SoundSourceInstrumentInstance::isPlaying()
{
    return mIsPlaying || mSourceState == SourceState::Loading || mSourceState == SourceState::Waiting;
}

ZIRK_RESULT SoundSourceInstrumentInstance::tellHost(uint32_t callback)
{
    return mStage.fireCallback(callback, mInfo.sound);
}

ZIRK_RESULT SoundSourceInstrumentInstance::applyPitch()
{
    mIsEndKnown &= getPitch() == mEndPitch;
    return mChannel ? unlessGone(mChannel->setPitch(getPitch())) : ZIRK_OK;
}

ZIRK_RESULT SoundSourceInstrumentInstance::applyVolume()
{
    const float now = volume();
    if (!mChannel || mSourceState != SourceState::Playing)
    {
        // Of what has passed by then only the last one counts.
        while (mPendingVolumes.count() > 1 && mPendingVolumes[1].clock < mNow)
            mPendingVolumes.removeAt(0);
        if (!mPendingVolumes.isEmpty() && mPendingVolumes.last().clock == mVolumeTime)
        {
            mPendingVolumes.last().volume = now;
            return ZIRK_OK;
        }
        return mPendingVolumes.pushBack({mVolumeTime, now});
    }
    for (const VolumePoint &point : mPendingVolumes)
        ZIRK_TRY(addVolumePoint(*mChannel, point.clock, point.volume));
    mPendingVolumes.removeAll();
    ZIRK_TRY(addVolumePoint(*mChannel, mVolumeTime, now));
    return mNeedsFadeOut ? unlessGone(mChannel->setFadePointRamp(mStop, 0)) : ZIRK_OK;
}

ZIRK_RESULT SoundSourceInstrumentInstance::onOwnPropertyChanged(uint32_t, ClockTime, float)
{
    ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
}

ZIRK_RESULT SoundSourceInstrumentInstance::set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes)
{
    if (!mIsPositioned)
        return ZIRK_OK;
    mPosition3D = attributes.position;
    if (!mChannel)
        return ZIRK_OK;
    ZIRK_TRY(unlessGone(mChannel->setMode(ZIRK_3D | ZIRK_3D_IGNOREGEOMETRY)));
    return unlessGone(mChannel->set3DAttributes(&mPosition3D, nullptr));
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
    if (!mChannel || mIsPositioned)
        return ZIRK_OK;
    return unlessGone(mChannel->setMixMatrix(matrix, outChannels, inChannels, inChannels));
}

// --- Ending. Cut sounds end on the exact sample; all others play out, from the loop that they are in to their end.
// Effects that don't say that they have one are always cut.

// At a time that is known.
bool SoundSourceInstrumentInstance::endsByItself() const
{
    return mResource->mType != PlayedResource::Type::Effect && mLoopCount != kEndless;
}

// Where it ends when an endless loop doesn't return any more. Positions are whole samples, so the first answer, from
// its start, is the exact one; it holds as long as the pitch.
double SoundSourceInstrumentInstance::naturalEnd()
{
    if (!mIsEndKnown)
    {
        mEnd = double(std::max(mNow, mStart)) + double(timing().samplesLeft(mInfo)) * clocksPerSample();
        mEndPitch = getPitch();
        mIsEndKnown = true;
    }
    return mEnd;
}

// Once it has been asked to stop.
ZIRK_RESULT SoundSourceInstrumentInstance::playOut()
{
    if (mLoopCount == kEndless && mNow >= mRequestedStop)
    {
        mLoopCount = 0; // the last pass has begun
        mIsEndKnown = false;
        ZIRK_TRY(unlessGone(mChannel->setLoopCount(0)));
    }
    return mIsEndKnown ? ZIRK_OK : setDelaysIfReady();
}

constexpr double kNothing = 1e-3; // of a sample

// The first clock behind the last sound.
static ClockTime behind(double end)
{
    return saturate<uint64_t>(std::ceil(end - kNothing));
}

ZIRK_RESULT SoundSourceInstrumentInstance::setStopTime(ClockTime clock, bool immediate)
{
    const bool cut = immediate || mModel.mFlags & InstrumentModel::Cut || !mResource->isFinite();
    if (mStop && mStop <= clock && cut == mIsCut)
        return ZIRK_OK;
    mStop = mRequestedStop = clock;
    mIsCut = cut;
    ZIRK_TRY(setDelaysIfReady());
    if (!cut && clock)
        mState = State::Stopping;
    return ZIRK_OK;
}

ZIRK_RESULT SoundSourceInstrumentInstance::overlapSuccessor()
{
    if (!mChannel || !mNeedsFadeOut || !mStop)
        return ZIRK_OK;
    ZIRK_TRY(unlessGone(mChannel->removeFadePoints(mStop - std::min(mStop, kFadeClocks), mStop)));
    mStop += kFadeClocks;
    return setDelaysIfReady();
}

ZIRK_RESULT SoundSourceInstrumentInstance::fadeOut(bool sparesReleases)
{
    if (sparesReleases && isReleasing())
        return ZIRK_OK;
    if (std::exchange(mIsHostTold, false))
        ZIRK_TRY(tellHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED));
    if (mChannel)
        return unlessGone(mChannel->setMute(true));
    cancel();
    return ZIRK_OK;
}

// The stop moves to where the sound ends by itself.
void SoundSourceInstrumentInstance::extendToNaturalEnd()
{
    double end = naturalEnd();
    if (mInfo.length == 0 || clocksPerSample() == 0)
    {
        mStop = 0; // nobody knows how long it is
        return;
    }
    if (mLoopCount == kEndless)
    {
        // The pass that plays at the requested stop is the last one.
        const double pass = mInfo.loopLength() * clocksPerSample();
        const double loopEnd = end - (double(mInfo.length) - mInfo.loopEnd - 1) * clocksPerSample();
        end += std::max(std::ceil((double(mRequestedStop) - 1 - loopEnd) / pass), 0.0) * pass;
    }
    mStop = std::max(mRequestedStop, behind(end));
}

ZIRK_RESULT SoundSourceInstrumentInstance::setDelaysIfReady()
{
    if (mSourceState != SourceState::Playing)
        return ZIRK_OK;
    const ClockTime natural = behind(naturalEnd()); // asked in any case: from the start it is exact
    if (mStop && mStop < mStart)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SoundSourceInstrumentInstance", "setDelaysIfReady",
                 "Invalid delays: startDelay = %llu, endDelay = %llu\n", (unsigned long long)mStart,
                 (unsigned long long)mStop);
        mStop = mStart;
    }
    else if (mStop && mIsCut)
        mNeedsFadeOut = !endsByItself() || natural > mStop + 1;
    else if (mRequestedStop)
        extendToNaturalEnd();
    ZIRK_TRY(unlessGone(mChannel->setDelay(mStart, mStop, true)));
    return mNeedsFadeOut ? unlessGone(mChannel->setFadePointRamp(mStop, 0)) : ZIRK_OK;
}

EndTime SoundSourceInstrumentInstance::getEndTime()
{
    if (!mChannel)
        return {EndTime::Unknown, 0};
    if (!endsByItself() && !mStop)
        return {mLoopCount != kEndless && mResource->isFinite() ? EndTime::Unknown : EndTime::Never, 0};
    if (endsByItself() && !(getPitch() > 0)) // it stands still
        return {EndTime::Unknown, 0};
    const ClockTime natural = saturate<uint64_t>(naturalEnd() + kNothing);
    return {EndTime::Known, mStop && (mIsCut || !endsByItself()) ? mStop : natural};
}

// It may end in the midst of a sample, which belongs to the next sound.
ZIRK_RESULT SoundSourceInstrumentInstance::makeWay(ClockTime clock)
{
    if (!mChannel || !endsByItself() || (mStop && mStop <= clock))
        return ZIRK_OK;
    return unlessGone(mChannel->setDelay(mStart, clock, true));
}

void SoundSourceInstrumentInstance::stopNow()
{
    if (mChannel)
        mChannel->stop();
    mIsPlaying = false;
    mStop = mRequestedStop = 0;
    mSourceState = SourceState::Stopped;
}

SoundSourceInstrumentInstance::~SoundSourceInstrumentInstance()
{
    if (mIsHostTold)
        tellHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED);
    stopNow();
}
