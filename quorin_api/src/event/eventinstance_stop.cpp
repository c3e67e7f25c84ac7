// How an event stops: it passes through the states after State::Playing, and skips those that it doesn't need. An event
// may pass through several of these states in one update.
#include "event/eventcontainer.h"
#include "event/eventinstance.h"
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

bool EventInstance::isNestedEventPlaying() const
{
    for (const EventInstance *nested : mNestedEvents)
        if (nested->isTimelineActive())
            return true;
    return false;
}

// Called in each pass while the event is stopping. Changes to the next state when the present one is over.
ZIRK_RESULT EventInstance::updateStopping()
{
    if (mState == State::Releasing && isReleaseOver())
        ZIRK_TRY(endRelease());
    if (mState == State::FadingOut && mSystem.mMasterClock > mFadedOutClock && !isNestedEventPlaying())
        // While the event's clock is stopped, its effects play no tails, so there is nothing to wait for.
        setState(isPausedAfterPass() || isClockStopped() ? State::Finishing : State::WaitingForIdle);
    if (mState == State::WaitingForIdle)
    {
        mTriggers.clear();
        bool isIdle = true;
        mMasterTrack->isIdle(&isIdle);
        const float secondsSinceFadeOut = mSystem.mRate.toSeconds(clocksBetween(mFadedOutClock, mSystem.mMasterClock));
        if (isIdle || mMasterTrack->getFinalVolume() == 0)
            setState(State::Finishing);
        else if (secondsSinceFadeOut >= 10 && !std::exchange(mHasReportedLongTail, true))
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "update",
                     "Event %s has waited %.1f seconds for DSP graph to go idle - check for plugins that may be "
                     "keeping it active\n",
                     IDText(mModel.mID).text, double(secondsSinceFadeOut));
    }
    if (mState == State::Finishing && !mProgrammerSounds.areWaiting())
        ZIRK_TRY(resetToStopped(/*skipsCallback*/ false));
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::stop(StopMode mode)
{
    FirstFailure result; // the event also stops if an instrument can't play at the position of a seek
    if (DeferredTimelineCalls::unlink(this))
        result.note(applyDeferredTimelineCalls());
    DeferredStarts::unlink(this);
    // If the host has called start and the event has not started yet, the start is refused.
    const bool wasHostStartPending = std::exchange(mIsHostStartPending, false);
    result.note(wasHostStartPending && mState == State::Stopped ? refuseStart() : stopPlaying(mode));
    return result;
}

// Where necessary, replaces the stop mode by one that is possible now.
ZIRK_RESULT EventInstance::stopPlaying(StopMode mode)
{
    if (mState == State::Stopped)
        return ZIRK_OK;
    if (mode != StopMode_AtNextUpdate)
    {
        // An event that has not begun, or whose clock is stopped, is inaudible, so it needs no fade. An event that is
        // stopped during a pause must not be heard again after the pause, so it has no release.
        if (!hasClockMoved() || isClockStopped())
            mode = StopMode_Immediate;
        else if (isPausedAfterPass() && mode == StopMode_AllowFadeOut)
            mode = StopMode_Quick;
    }
    // If the host calls this in a callback, a function of the event is using its instruments now.
    if (mode == StopMode_Immediate && mCallbacks.mustHostCallsWait())
        mode = StopMode_AtNextUpdate;
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
    switch (mode)
    {
    case StopMode_AllowFadeOut:
        if (mState != State::Playing)
            return ZIRK_OK;
        return mModel.mFlags & EventModel::StopsByConditions ? stopByConditions(earliestStop()) : stopWithRelease();
    case StopMode_Quick:
        return fadeOut();
    case StopMode_Immediate:
        return resetToStopped(/*skipsCallback*/ false);
    default: // StopMode_AtNextUpdate
        setState(State::StopPending);
        return ZIRK_OK;
    }
}

// Starts the release envelopes of the event and its instruments. If there is none to wait for, the event fades out now.
ZIRK_RESULT EventInstance::stopWithRelease()
{
    ZIRK_TRY(cacheClocks());
    ZIRK_TRY(mModulators.stop(clock()));
    // The state is set first, because an instrument that ends may call the host, and the host may then stop the event.
    setState(State::Releasing);
    for (InstrumentInstanceManager &instruments : mTriggers.managers())
        ZIRK_TRY(instruments.releaseAllAtEnd());
    return mState == State::Releasing && isReleaseOver() ? endRelease() : ZIRK_OK;
}

// A nested event without release envelopes of its own continues until the release of its parent event is over.
bool EventInstance::isReleaseOver() const
{
    return mModulators.allModulatorsFinished() &&
           (!mInstrument || mModulators.anyModulatorHasRelease() || mInstrument->isOuterReleaseOver());
}

bool EventInstance::hasRelease() const
{
    return mModulators.anyModulatorHasRelease() || mTriggers.timeLocked().hasRelease() ||
           mTriggers.triggered().hasRelease();
}

// Instruments that still play their release continue until its end. All others fade out.
ZIRK_RESULT EventInstance::endRelease()
{
    const bool isReleasing = mTriggers.timeLocked().isReleasing() || mTriggers.triggered().isReleasing();
    return isReleasing ? mTriggers.fadeOut(/*exceptReleasing*/ true) : fadeOut();
}

// Fades the event out within a block. The end of the fade is stored on the mixer's clock, because the event's own clock
// may be slow or stopped.
ZIRK_RESULT EventInstance::fadeOut()
{
    ZIRK::ChannelGroup *master;
    ZIRK_TRY(mSystem.mSystem->getMasterChannelGroup(&master));
    ZIRK_TRY(master->getDSPClock(&mFadedOutClock, nullptr));
    mFadedOutClock += mSystem.mDSPBufferLength;
    // The state is set first, because an instrument that ends may call the host, and the host may then change a
    // parameter.
    setState(State::FadingOut);
    return mTriggers.fadeOut(/*exceptReleasing*/ false);
}

// --- Immediate stops. The event counts as stopped immediately, but stays connected for a block, in which its
// instruments fade out. Some events can't wait for this fade-out: those that restart or are destroyed, and those that
// must give a programmer sound back. They are disconnected immediately, and the mixer fades out what they played.
//
// When an event is disconnected, the mixer fades out only the sound that goes into the input bus and into returns. An
// event can also send sound to the output as a spatial object, or through a transceiver. That sound would end with a
// click. So where possible, the instruments themselves fade out while the event is still connected.

bool EventInstance::isFadingAfterStop() const
{
    return IntrusiveList<EventInstance, InFading>::isLinked(this);
}

// Lets the event's instruments fade out while the event stays connected for one more block. PlaybackSystem calls
// finishStop when the fade is over. Returns false if the event can't stay connected.
bool EventInstance::fadeAfterStop()
{
    if (mParent || !mIsConnected || mProgrammerSounds.areInUse() || mState == State::Finishing || !hasClockMoved() ||
        isClockStopped() || fadeOut() != ZIRK_OK)
        return false;
    if (mOutputConnection)
        mOutputConnection->setMix(0); // this silences the tails of the event's effects, too
    return mSystem.mFadingEvents.pushBack(this) == ZIRK_OK;
}

ZIRK_RESULT EventInstance::finishStop()
{
    IntrusiveList<EventInstance, InFading>::unlink(this);
    ZIRK_TRY(connectOutput(/*connected*/ false));
    mTriggers.clear();
    ZIRK_TRY(mMasterTrack->resetDSPs());
    ZIRK_TRY(mMasterTrack->pauseNow(mIsPaused));
    return refreshOutputRouting();
}

// Ends an event whose instruments have conditions on whether the event is stopping. These instruments begin or end now,
// and release envelopes start. The event ends when no instrument plays any more.
ZIRK_RESULT EventInstance::stopByConditions(ClockTime clock)
{
    if (std::exchange(mIsStoppingByConditions, true))
        return ZIRK_OK;
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks); // as in reevaluateInstrument
    ZIRK_TRY(mTriggers.reevaluateAll(clock));
    ZIRK_TRY(mModulators.triggerRelease(clock));
    publishState();
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::instrumentStopped(ClockTime clock)
{
    return mModel.mFlags & EventModel::StopsByConditions ? stopByConditions(clock) : mModulators.stop(clock);
}

// Resets the event to State::Stopped, whatever the event does now. Each stop of an event that has started ends with
// this function. `skipsCallback`: the event restarts now, or its start is refused. The host then gets no STOPPED
// callback, and nothing fades out after the stop.
ZIRK_RESULT EventInstance::resetToStopped(bool skipsCallback)
{
    const bool isFading = !skipsCallback && fadeAfterStop();
    mIsStarted = false;
    mState = State::FadingOut; // no instrument may begin while the others end
    if (!isFading)
    {
        // The event is disconnected before its instruments are destroyed, so that the mixer can fade them out.
        connectOutput(/*connected*/ false);
        mTriggers.clear();
    }
    mTriggers.reset();
    mModulators.stop(clock());
    for (ParameterLayoutInstance *layout : mLayouts)
        layout->stop();
    FirstFailure result;
    for (ParameterInstance *parameter : mParameters)
        result.note(parameter->setState(ParameterInstance::State::Inactive));
    mTimeline.reset();
    mPlaylistOrders.onEventStopped();
    if (mSnapshot)
        result.note(mSnapshot->setActive(false));
    mIsStoppingByConditions = mWasFadedOut = false;
    mDeferredSeek.reset();
    mDeferredKeyOffs = 0;
    setState(State::Stopped);
    if (!isFading)
        result.note(finishStop());
    if (mContainer)
        mContainer->onStopped(*this);
    if (!skipsCallback)
        result.note(fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STOPPED, nullptr));
    return result;
}
