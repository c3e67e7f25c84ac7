// Seeks and key-offs of an event while it plays, and when it begins and ends.
#include "event/eventinstance.h"
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"

#include <limits>

// --- Seeks and key-offs.

// A callback may come from the midst of the timeline, which must come to its end first.
ZIRK_RESULT EventInstance::keyOff()
{
    if ((mBusy > 0 && isTimelineActive()) || mSystem.isToStart(*this))
    {
        ++mLateKeyOffs;
        return ZIRK_OK;
    }
    mKeyOffPass = mSystem.mUpdateCounter;
    if (isTimelineActive() && !goesOn())
        return ZIRK_OK;
    const BusyScope busy(*this);
    return mTimeline.keyOff(horizon());
}

ZIRK_RESULT EventInstance::seekTo(Ticks position)
{
    mLastSeek = {mSystem.mUpdateCounter, position};
    if (mBusy > 0 && isTimelineActive())
    {
        mLateSeek = position;
        publishFigures();
        return ZIRK_OK;
    }
    if (isTimelineActive() && !goesOn())
    {
        mLastSeek->isForNextStart = true;
        return ZIRK_OK;
    }
    const BusyScope busy(*this);
    const ZIRK_RESULT result = mTimeline.seekTo(position, horizon());
    publishFigures();
    return result;
}

// The parameters of a frame may say where the timeline goes on from there, whatever the order of the calls.
bool EventInstance::movesWithFrame()
{
    if (mSystem.mPhase != PlaybackCore::HostCalls || mBusy > 0 || !isTimelineActive() || mSystem.isToStart(*this))
        return false;
    mSystem.moveLater(*this);
    return true;
}

ZIRK_RESULT EventInstance::keyOffForHost()
{
    if (!movesWithFrame())
        return keyOff();
    ++mLateKeyOffs;
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::seekForHost(Ticks position)
{
    if (mLateKeyOffs > 0 && mSystem.forgetMove(*this)) // they were meant for where it is
        ZIRK_TRY(moveLate());
    if (!movesWithFrame())
        return seekTo(position);
    mLastSeek = {mSystem.mUpdateCounter, position};
    mLateSeek = position;
    publishFigures();
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::moveLate()
{
    FirstFailure result;
    if (const std::optional<Ticks> position = std::exchange(mLateSeek, std::nullopt))
        result.note(seekTo(*position));
    for (int left = std::exchange(mLateKeyOffs, 0); left > 0; --left)
        result.note(keyOff());
    return result;
}

// --- Its begin and its end.

EndTime EventInstance::getEndTime()
{
    if (mState >= State::FadingOut)
        return {EndTime::Known, clock()};
    const ClockTime length = mTimeline.lengthClock(), scheduled = mTimeline.lastSchedulePointClock();
    if (length >= scheduled || mModulators.anyModulatorHasRelease())
        return {EndTime::Unknown, 0};
    EndTime end = mTriggeredInstruments.getEndTime();
    if (end.state != EndTime::Known)
        return end;
    if (end.clock <= length)
        end = {EndTime::Known, length, mTimeline.lengthRest()};
    return end.clock < scheduled ? end : EndTime{EndTime::Unknown, 0};
}

bool EventInstance::hasPlayedOut()
{
    if (mState != State::Playing || mModel.mFlags & EventModel::DoesNotEnd)
        return false;
    const EndTime end = getEndTime();
    return end.state == EndTime::Known && end.clock <= clock();
}

bool EventInstance::isLeaving() const
{
    return mHandoverClock || (mFadeStopClock && mParentClock + kFadeClocks >= mFadeStopClock) ||
           (mParent && mParent->isLeaving());
}

bool EventInstance::hasLeft() const
{
    const ClockTime overlap = isStill() ? 0 : mOverlap; // in a pause nothing follows
    return (mFadeStopClock && mParentClock + overlap >= mFadeStopClock) || (overlap && hasBeenFollowed()) ||
           (mParent && mParent->hasLeft());
}

// What was cut late may last longer than the turn behind it, which is left out then: the one after that begins before.
bool EventInstance::hasBeenFollowed() const
{
    bool isLater = false;
    for (const EventInstance *each : mParent->mNestedEvents)
    {
        if (isLater && each->mInstrument && mInstrument && each->mState >= State::Playing &&
            each->samplesToStart() <= 0 && &each->mInstrument->instrumentModel() == &mInstrument->instrumentModel())
            return true;
        isLater = isLater || each == this;
    }
    return false;
}

// The clock of the group around one, on which that is planned. Any group further out may still wait for its own start.
struct ClockAround
{
    explicit ClockAround(ZIRK::ChannelGroup *group)
    {
        ClockTime parentStart = 0;
        ZIRK::ChannelGroup *parent = nullptr;
        group->getDSPClock(nullptr, &now);
        if (group->getParentGroup(&parent) != ZIRK_OK || !parent)
            return;
        for (ZIRK::ChannelGroup *above = parent; above;)
        {
            float pitch = 1;
            above->getPitch(&pitch);
            speed *= pitch;
            if (above->getParentGroup(&above) != ZIRK_OK)
                break;
        }
        parent->getDelay(&parentStart, nullptr);
        waits = ClockAround(parent).samplesUntil(parentStart);
    }
    double samplesUntil(ClockTime clock) const { return clock > now ? waits + double(clock - now) / speed : waits; }
    ClockTime after(double samples) const
    {
        return now + saturate<uint32_t>(std::max(samples - waits, 0.0) * speed + 0.5);
    }

    ClockTime now = 0;
    double waits = 0; // samples of the mixer
    double speed = 1; // against the mixer
};

double EventInstance::samplesToStart() const
{
    if (!mInstrument) // with a stream nothing is heard for some time
    {
        const bool starts = mState == State::PreparingToStart || mState == State::Playing;
        const ClockTime first = starts ? mStartClock + scheduleDelay() : 0;
        return first > clock() && mMasterTrack->speed() > 0 ? double(first - clock()) / mMasterTrack->speed() : 0;
    }
    ClockTime start = 0;
    if (hasBegun() || mMasterTrack->channelGroup()->getDelay(&start, nullptr) != ZIRK_OK)
        return 0;
    return ClockAround(mMasterTrack->channelGroup()).samplesUntil(start);
}

// Its own, or that of an event around it. What is cut fades there, maybe under the one that goes on in its place.
double EventInstance::samplesToEnd()
{
    constexpr ClockTime kLast = kFadeClocks + 8; // as clocks are rounded on the way
    double left = mParent ? mParent->samplesToEnd() : std::numeric_limits<double>::infinity();
    if (const EndTime end = mInstrument ? mInstrument->getEndTime() : EndTime{EndTime::Unknown};
        end.state == EndTime::Known)
        left = std::min(left,
                        ClockAround(mMasterTrack->channelGroup()).samplesUntil(end.clock - std::min(end.clock, kLast)));
    return left;
}

ZIRK_RESULT EventInstance::planFor(double samples)
{
    return mInstrument ? planUpTo(ClockAround(mMasterTrack->channelGroup()).after(samples)) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::giveWay(double samples)
{
    if (samples <= samplesToStart() || isStill())
        return stopPlaying(StopMode_Quick);
    if (mInstrument)
        return mInstrument->setStopTime(ClockAround(mMasterTrack->channelGroup()).after(samples), true);
    mHandoverClock = mSystem.mMasterClock + saturate<uint32_t>(samples);
    return ZIRK_OK;
}
