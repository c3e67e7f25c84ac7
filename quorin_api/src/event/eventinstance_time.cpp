// Seeks and key-offs of an event while it plays, and the times at which the event begins and ends.
//
// Seeks and key-offs together are called timeline calls. They are often deferred: they wait until the other calls of
// the host are known, or until a running update ends.
#include "event/eventinstance.h"
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"

#include <limits>

// --- Seeks and key-offs.

// If the host calls keyOff or seekTo in a callback, the timeline may be in the middle of an update. The key-off or seek
// then waits until this update is done; see applyDeferredTimelineCalls.
ZIRK_RESULT EventInstance::keyOff()
{
    if ((mCallbacks.mustHostCallsWait() && isTimelineActive()) || DeferredStarts::isLinked(this))
    {
        ++mDeferredKeyOffs;
        return ZIRK_OK;
    }
    mKeyOffPass = mSystem.mUpdateCounter; // a start in the same pass keeps this key-off
    if (isTimelineActive() && !isScheduling())
        return ZIRK_OK;
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
    return mTimeline.keyOff(horizon());
}

// Seeks now. If the timeline is in the middle of an update, or if the event is about to end, the seek is stored for
// later.
ZIRK_RESULT EventInstance::seekTo(Ticks position)
{
    mLastSeek = {mSystem.mUpdateCounter, position};
    if (mCallbacks.mustHostCallsWait() && isTimelineActive())
    {
        mDeferredSeek = position;
        publishValues();
        return ZIRK_OK;
    }
    if (isTimelineActive() && !isScheduling())
    {
        mLastSeek->isForNextStart = true;
        return ZIRK_OK;
    }
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
    const ZIRK_RESULT result = mTimeline.seekTo(position, horizon());
    publishValues();
    return result;
}

bool EventInstance::tryDeferTimelineCalls()
{
    if (mSystem.mPhase != PlaybackCore::HostCalls || mCallbacks.mustHostCallsWait() || !isTimelineActive() ||
        DeferredStarts::isLinked(this))
        return false;
    return DeferredTimelineCalls::isLinked(this) || mSystem.mDeferredTimelineCalls.pushBack(this) == ZIRK_OK;
}

ZIRK_RESULT EventInstance::keyOffForHost()
{
    if (!tryDeferTimelineCalls())
        return keyOff();
    ++mDeferredKeyOffs;
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::seekForHost(Ticks position)
{
    // Key-offs that the host made before the seek apply to the old position, so they are carried out first.
    if (mDeferredKeyOffs > 0 && DeferredTimelineCalls::unlink(this))
        ZIRK_TRY(applyDeferredTimelineCalls());
    if (!tryDeferTimelineCalls())
        return seekTo(position);
    mLastSeek = {mSystem.mUpdateCounter, position};
    mDeferredSeek = position;
    publishValues();
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::applyDeferredTimelineCalls()
{
    FirstFailure result;
    if (const std::optional<Ticks> position = std::exchange(mDeferredSeek, std::nullopt))
        result.note(seekTo(*position));
    for (int keyOffs = std::exchange(mDeferredKeyOffs, 0); keyOffs > 0; --keyOffs)
        result.note(keyOff());
    return result;
}

// --- Start and end.

EndTime EventInstance::getEndTime()
{
    if (mState >= State::FadingOut)
        return {EndTime::Known, clock()};
    const ClockTime timelineEnd = mTimeline.lengthClock(), scheduledUpTo = mTimeline.lastSchedulePointClock();
    // The end is unknown until the timeline is scheduled beyond its length, because the timeline may still jump back.
    if (timelineEnd >= scheduledUpTo || mModulators.anyModulatorHasRelease())
        return {EndTime::Unknown, 0};
    EndTime end = mTriggers.triggered().getEndTime();
    if (end.state != EndTime::Known)
        return end;
    if (end.clock <= timelineEnd)
        end = {EndTime::Known, timelineEnd, mTimeline.samplesAfterLengthClock()};
    return end.clock < scheduledUpTo ? end : EndTime{EndTime::Unknown, 0};
}

ZIRK_RESULT EventInstance::scheduleUpTo(ClockTime clock)
{
    if (!isTimelineActive())
        return ZIRK_OK;
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
    if (!mSystem.mayScheduleAhead(nestingDepth()))
        return ZIRK_OK;
    ZIRK_TRY(mTimeline.scheduleAhead(std::max(horizon(), clock)));
    // The event ends only after its triggered instruments, so their ends must be known, too.
    for (InstrumentInstance *instrument : mTriggers.triggered().instances())
        ZIRK_TRY(instrument->scheduleUpTo(instrument->trackClock().fromOuter(clock)));
    return ZIRK_OK;
}

bool EventInstance::countsForLimit()
{
    if (mState == State::Stopped || mState > State::Releasing || isAboutToEnd())
        return false;
    if (mState != State::Playing || mModel.mFlags & EventModel::DoesNotEnd)
        return true;
    const EndTime end = getEndTime(); // if all content has been heard, one of the next passes ends the event
    return end.state != EndTime::Known || end.clock > clock();
}

PlannedStop EventInstance::plannedStop() const
{
    return mInstrument ? mInstrument->plannedStop() : PlannedStop();
}

bool EventInstance::isAboutToEnd() const
{
    const ClockTime cut = plannedStop().cutClock();
    return (cut && mMasterTrack->outputClock() + kFadeClocks >= cut) || (mParent && mParent->isAboutToEnd());
}

bool EventInstance::hasBeenCut() const
{
    const ClockTime cut = plannedStop().cutClock();
    return (cut && (mMasterTrack->outputClock() >= cut || hasSuccessorBegun())) || (mParent && mParent->hasBeenCut());
}

// The successor can begin before the cut; see PlannedStop::requestedClock.
bool EventInstance::hasSuccessorBegun() const
{
    const SoundInstrumentInstance &instrument = mInstrument->onTimeline();
    const PlannedStop stop = instrument.plannedStop();
    if (stop.requestedClock == stop.clock || isClockStopped())
        return false;
    for (const EventInstance *nested : mParent->mNestedEvents)
        if (nested != this && nested->mInstrument && nested->mState >= State::Playing)
            if (const SoundInstrumentInstance &other = nested->mInstrument->onTimeline();
                &other.instrumentModel() == &instrument.instrumentModel() &&
                other.startClock() >= stop.requestedClock && nested->samplesUntilStart() <= 0)
                return true;
    return false;
}

GroupClock EventInstance::clockInRootEvent() const
{
    return mInstrument ? mInstrument->innerClock().within(mInstrument->parentClockInRootEvent()) : GroupClock();
}

// The start and the end of a nested event are on the clock of its parent group. Relates this clock to the mixer's
// samples, counted from now.
GroupClock EventInstance::parentClockInMixer() const
{
    EventContext &root = mParent->rootEvent();
    return mInstrument->parentClockInRootEvent().within({double(root.clock()), 0, root.masterTrack()->speed()});
}

double EventInstance::samplesUntil(ClockTime parentClock) const
{
    const GroupClock parent = parentClockInMixer();
    const double clocksLeft = double(parentClock) - parent.now;
    return parent.outerNow + (clocksLeft > 0 ? clocksLeft / parent.speed : 0);
}

ClockTime EventInstance::parentClockAfter(double samples) const
{
    const GroupClock parent = parentClockInMixer();
    return ClockTime(parent.now) + saturate<uint32_t>(std::max(samples - parent.outerNow, 0.0) * parent.speed + 0.5);
}

// Returns the time until the event is first heard, in mixer samples; 0 if it is heard already.
double EventInstance::samplesUntilStart() const
{
    if (!mInstrument) // a root event is heard after its schedule delay, which is long for streams
    {
        const bool isStartKnown = mState == State::PreparingToStart || mState == State::Playing;
        const ClockTime startClock = isStartKnown ? mStartClock + scheduleDelay() : 0;
        return startClock > clock() && mMasterTrack->speed() > 0 ? double(startClock - clock()) / mMasterTrack->speed()
                                                                 : 0;
    }
    return hasClockMoved() ? 0 : samplesUntil(mInstrument->startClock());
}

// Returns the time until this event or one of its parents ends, whichever ends first. The final fade-out of an event
// that is cut off doesn't count, because its successor may already play during this fade-out.
double EventInstance::samplesUntilEnd()
{
    constexpr ClockTime kFinalFadeClocks = kFadeClocks + kClockTolerance;
    mSystem.countPassWork(mInstrument ? 1 : 0);
    double samplesLeft = mParent ? mParent->samplesUntilEnd() : std::numeric_limits<double>::infinity();
    if (const EndTime end = mInstrument ? mInstrument->getEndTime() : EndTime{EndTime::Unknown};
        end.state == EndTime::Known)
        samplesLeft = std::min(samplesLeft, samplesUntil(end.clock - std::min(end.clock, kFinalFadeClocks)));
    return samplesLeft;
}

ZIRK_RESULT EventInstance::scheduleAheadBySamples(double samples)
{
    return mInstrument ? mInstrument->scheduleUpTo(parentClockAfter(samples)) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::stopForOtherEvent(double samplesUntilHeard)
{
    if (!mInstrument || samplesUntilHeard <= samplesUntilStart() || isClockStopped())
        return stopPlaying(StopMode_Quick);
    return mInstrument->setStopTime(parentClockAfter(samplesUntilHeard), /*cutsOff*/ true);
}
