// How an event stops: its releases, its fade, what its effects still have, and the way back to the start. One update
// may carry it through several of these states.
#include "event/eventcontainer.h"
#include "event/eventinstance.h"
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "instrument/playlist.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

bool EventInstance::isInnerHeard() const
{
    for (const EventInstance *inner : mNestedEvents)
        if (inner->isTimelineActive())
            return true;
    return false;
}

ZIRK_RESULT EventInstance::updateStopping()
{
    if (mState == State::Releasing && isReleaseOver())
        ZIRK_TRY(endRelease());
    if (mState == State::FadingOut && mSystem.mMasterClock > mFadedOutClock && !isInnerHeard())
        setState(isPausing() || isStill() ? State::Finishing : State::WaitingForIdle); // no effect would ring out
    if (mState == State::WaitingForIdle)
    {
        mTimeLockedInstruments.clear();
        mTriggeredInstruments.clear();
        bool idle = true;
        mMasterTrack->isIdle(&idle);
        const float waited = mSystem.mRate.seconds(clocksBetween(mFadedOutClock, mSystem.mMasterClock));
        if (idle || mMasterTrack->getFinalVolume() == 0)
            setState(State::Finishing);
        else if (waited >= 12 && !std::exchange(mIsIdleReported, true)) // units that are silent count as idle by then
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "update",
                     "Event %s has waited %.1f seconds for DSP graph to go idle - check for plugins that may be "
                     "keeping it active\n",
                     IDText(mModel.mID).text, double(waited));
    }
    if (mState == State::Finishing && mReleaseQueue.isEmpty())
        ZIRK_TRY(resetToStopped(false));
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::stop(StopMode mode)
{
    if (mSystem.forgetMove(*this))
        ZIRK_TRY(moveLate());
    mSystem.forgetStart(*this);
    const bool owesAnswer = std::exchange(mOwesAnswer, false);
    return owesAnswer && mState == State::Stopped ? refuseStart() : stopPlaying(mode);
}

ZIRK_RESULT EventInstance::stopPlaying(StopMode mode)
{
    if (mState == State::Stopped)
        return ZIRK_OK;
    if (mode != StopMode_AtNextUpdate)
    {
        // What is not heard can't fade: an event that has not begun, or stands still. Behind a pause nothing comes back
        // of what was stopped meanwhile.
        if (!hasBegun() || isStill())
            mode = StopMode_Immediate;
        else if (isPausing() && mode == StopMode_AllowFadeOut)
            mode = StopMode_Quick;
    }
    if (mBusy > 0 && mode == StopMode_Immediate) // its own instruments are on the way
        mode = StopMode_AtNextUpdate;
    const BusyScope busy(*this);
    switch (mode)
    {
    case StopMode_AllowFadeOut:
        if (mState != State::Playing)
            return ZIRK_OK;
        return mModel.mFlags & EventModel::StopsByConditions ? beginStopping(clock() + scheduleDelay() + kFadeClocks)
                                                             : stopWithRelease();
    case StopMode_Quick:
        return fadeOut();
    case StopMode_Immediate:
        return resetToStopped(false);
    default:
        setState(State::StopPending);
        return ZIRK_OK;
    }
}

ZIRK_RESULT EventInstance::stopWithRelease()
{
    ZIRK_TRY(cacheClocks());
    ZIRK_TRY(mModulators.stop(clock()));
    setState(State::Releasing); // first: what ends may lead a host to stop it at once
    ZIRK_TRY(mTimeLockedInstruments.release());
    ZIRK_TRY(mTriggeredInstruments.release());
    return mState == State::Releasing && isReleaseOver() ? endRelease() : ZIRK_OK;
}

// A nested one without a release of its own sounds on through the one around it.
bool EventInstance::isReleaseOver() const
{
    return mModulators.allModulatorsFinished() &&
           (!mInstrument || mModulators.anyModulatorHasRelease() || mInstrument->isReleaseOver());
}

bool EventInstance::hasRelease() const
{
    return mModulators.anyModulatorHasRelease() || mTimeLockedInstruments.hasRelease() ||
           mTriggeredInstruments.hasRelease();
}

// What has no release of its own ends with that of the event.
ZIRK_RESULT EventInstance::endRelease()
{
    if (!mTimeLockedInstruments.isReleasing() && !mTriggeredInstruments.isReleasing())
        return fadeOut();
    ZIRK_TRY(mTimeLockedInstruments.fadeOut(true));
    return mTriggeredInstruments.fadeOut(true);
}

// Silent within a block. The mixer's clock counts: that of the event may run slowly, or stand still meanwhile.
ZIRK_RESULT EventInstance::fadeOut()
{
    ZIRK::ChannelGroup *master;
    ZIRK_TRY(mSystem.mSystem->getMasterChannelGroup(&master));
    ZIRK_TRY(master->getDSPClock(&mFadedOutClock, nullptr));
    mFadedOutClock += mSystem.mDSPBufferLength;
    setState(State::FadingOut); // first: what ends may lead a host to change a parameter
    ZIRK_TRY(mTimeLockedInstruments.fadeOut(false));
    return mTriggeredInstruments.fadeOut(false);
}

// --- An event that is stopped at once is over for everybody, but its last sound still fades out. What can't wait, as
// the host wants his sound back, or the event starts again or goes, is cut off, and the mixer fades it out.
//
// The mixer could not do it for all of them: it fades what goes into the input bus and into returns. What leaves the
// event on other ways, as a spatial object or through a transceiver, ends there with a step unless the instruments
// themselves fade out while the event is still connected.

bool EventInstance::mayFadeBehindEnd() const
{
    return !mParent && mIsConnected && mLentSounds == 0 && mState != State::Finishing && hasBegun() && !isStill();
}

bool EventInstance::isFadingBehindEnd() const
{
    return IntrusiveList<EventInstance, InFading>::isLinked(this);
}

ZIRK_RESULT EventInstance::fadeBehindEnd()
{
    ZIRK_TRY(fadeOut());
    if (mOutput)
        mOutput->setMix(0); // with all that its effects still have
    return mSystem.mFadingEvents.pushBack(this);
}

ZIRK_RESULT EventInstance::endSound()
{
    IntrusiveList<EventInstance, InFading>::unlink(this);
    ZIRK_TRY(connectOutput(false));
    mTimeLockedInstruments.clear();
    mTriggeredInstruments.clear();
    ZIRK_TRY(mMasterTrack->resetDSPs());
    ZIRK_TRY(mMasterTrack->holdNow(mIsPaused));
    ZIRK_TRY(mMasterTrack->setVirtualMute(mIsVirtual));
    return refreshOutputRouting();
}

// Conditions that ask for it bring it to its end.
ZIRK_RESULT EventInstance::beginStopping(ClockTime clock)
{
    if (std::exchange(mIsStopping, true))
        return ZIRK_OK;
    for (TriggerState *trigger = mTriggers.first(); trigger;)
    {
        TriggerState *next = mTriggers.next(trigger);
        ZIRK_TRY(reevaluateParameters(trigger->model->mID, clock));
        trigger = next;
    }
    ZIRK_TRY(mModulators.triggerRelease(clock));
    setState(mState);
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::instrumentStopped(ClockTime clock)
{
    return mModel.mFlags & EventModel::StopsByConditions ? beginStopping(clock) : mModulators.stop(clock);
}

// The one way back to the start.
ZIRK_RESULT EventInstance::resetToStopped(bool isRestarting)
{
    const bool fades = !isRestarting && mayFadeBehindEnd() && fadeBehindEnd() == ZIRK_OK;
    mIsStarted = false;
    mState = State::FadingOut; // nothing begins any more while it ends
    if (!fades)
    {
        connectOutput(false); // while all of it still sounds
        mTimeLockedInstruments.clear();
        mTriggeredInstruments.clear();
    }
    for (TriggerState *trigger : mTriggers)
    {
        trigger->instanceCount = 0;
        trigger->startsWithEvent = false;
        trigger->areConditionsMet = false;
        trigger->slots[kMainSlot] = trigger->slots[kLeavingSlot] = {};
    }
    mModulators.stop(clock());
    for (ParameterLayoutInstance *layout : mLayouts)
        layout->stop();
    FirstFailure result;
    for (ParameterInstance *parameter : mParameters)
        result.note(parameter->setState(ParameterInstance::State::Inactive));
    mTimeline.reset();
    for (const Owned<SequentialPlaylistOrder> &order : mPlaylistOrders)
        order->onEventStopped();
    if (mSnapshot)
        result.note(mSnapshot->setActive(false));
    mIsStopping = mWasFadedOut = false;
    mLateSeek.reset();
    mLateKeyOffs = 0;
    mFadeStopClock = mStopDelayClock = mHandoverClock = 0;
    if (!isRestarting)
        mIsVirtual = false; // the next start tells the host anew
    setState(State::Stopped);
    if (!fades)
        result.note(endSound());
    if (mContainer)
        mContainer->onStopped(*this);
    if (!isRestarting)
        result.note(fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STOPPED, nullptr));
    return result;
}
