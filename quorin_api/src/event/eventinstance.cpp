// An event while it plays: how it starts, how it is updated, and how it is connected to the mixer.
#include "event/eventinstance.h"
#include "channel/channelgroupi.h"
#include "core/systemcore.h"
#include "core/threadsafe.h"
#include "dsp/dspi.h"
#include "event/eventcontainer.h"
#include "event/playbacksystem.h"
#include "model/eventapidata.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"
#include "runtime/os.h"

// Units of a channel group: the one from which its output comes, and the one that receives its input. The sound enters
// at the tail of the group's chain, and leaves at the head.
constexpr int kOutputUnit = ZIRK_CHANNELCONTROL_DSP_HEAD;
constexpr int kInputUnit = ZIRK_CHANNELCONTROL_DSP_TAIL;

// --- State.

uint32_t EventInstance::getPlaybackState() const
{
    if (mState != State::Stopped && mTimeline.isSustaining())
        return ZIRK_QUORIN_PLAYBACK_SUSTAINING;
    if (mIsStoppingByConditions)
        return ZIRK_QUORIN_PLAYBACK_STOPPING;
    switch (mState)
    {
    case State::Stopped:
        return ZIRK_QUORIN_PLAYBACK_STOPPED;
    case State::PreparingToStart:
    case State::DelayedForSampleData:
        return ZIRK_QUORIN_PLAYBACK_STARTING;
    case State::Playing:
        return ZIRK_QUORIN_PLAYBACK_PLAYING;
    default:
        return ZIRK_QUORIN_PLAYBACK_STOPPING;
    }
}

// Changes the state, and everything that depends on whether the event plays: the list of its input bus, and the state
// that the host sees.
void EventInstance::setState(State state)
{
    const bool hasBegunOrEnded = (state == State::Stopped) != (mState == State::Stopped);
    mState = state;
    if (hasBegunOrEnded)
        updateInputBusList();
    publishState();
}

void EventInstance::publishState()
{
    if (!mShadow)
        return;
    const bool isStartDeferred = mState == State::Stopped && DeferredStarts::isLinked(this);
    mShadow->setPlaybackState(isStartDeferred ? uint32_t(ZIRK_QUORIN_PLAYBACK_STARTING) : getPlaybackState());
}

ClockTime EventInstance::clock() const
{
    return mMasterTrack ? mMasterTrack->clock() : 0;
}

ClockTime EventInstance::horizon()
{
    if (!isTimelineActive())
        return 0;
    // An instrument that starts now is heard after the schedule delay. The lookahead is added to this delay.
    uint64_t lookahead = mTimeline.lookahead();
    const float speed = mMasterTrack->speed();
    if (speed != 1)
        lookahead = saturate<uint32_t>(double(lookahead) * speed);
    const ClockTime horizonClock = clock() + mTimeline.scheduleDelay() + mSystem.mRate.toClocks(lookahead);
    if (!hasPlannedCut() || !(speed > 0))
        return horizonClock;
    // Sounds after the cut are not scheduled: they would never be heard, but could take the place of other sounds.
    const double clocksToCut = (samplesUntilEnd() - samplesUntilStart()) * speed;
    return std::min(horizonClock, saturate<ClockTime>(double(clock()) + clocksToCut));
}

ZIRK_RESULT EventInstance::cacheClocks()
{
    if (isStopped() || !mMasterTrack)
        return ZIRK_OK;
    ZIRK_TRY(mMasterTrack->cacheClocks());
    for (InstrumentInstanceManager &instruments : mTriggers.managers())
    {
        instruments.setClock(clock());
        ZIRK_TRY(instruments.cacheClocks());
    }
    return ZIRK_OK;
}

// --- Whether the event is heard.

// Whether the event's clock has moved since the start, so that the event may have been heard.
bool EventInstance::hasClockMoved() const
{
    return mState >= State::Playing && clock() != mStartClock;
}

bool EventInstance::isClockStopped() const
{
    return mMasterTrack->isClockStopped() || (mInputBus && mInputBus->isClockStopped()) ||
           (mParent && mParent->isClockStopped());
}

bool EventInstance::isClockStoppedInPass() const
{
    return isClockStopped() || mMasterTrack->isPausedByMixer();
}

// Whether the event, or an event or bus around it, is paused, or will be at the end of this pass, when pauses reach the
// mixer.
bool EventInstance::isPausedAfterPass() const
{
    return mIsPaused || (mInputBus && mInputBus->isPaused()) || (mParent && mParent->isPausedAfterPass());
}

// Adds up the CPU time of all starts and updates of the event in the same pass, if SystemCore::isProfiled() is true.
class EventInstance::CPUTimer
{
public:
    explicit CPUTimer(EventInstance &event)
        : mEvent(event), mBegin(event.mSystem.mEngine->isProfiled() ? TimeStamp::clock() : 0)
    {
    }
    ~CPUTimer()
    {
        if (!mBegin)
            return;
        const uint32_t pass = mEvent.mSystem.mUpdateCounter;
        const uint32_t earlierTime = std::exchange(mEvent.mCPUTimePass, pass) == pass ? mEvent.mTimeUsage.update : 0;
        mEvent.mTimeUsage.update = mEvent.mState == State::Stopped ? 0 : earlierTime + TimeStamp::clock() - mBegin;
    }

private:
    EventInstance &mEvent;
    const uint32_t mBegin; // microseconds; 0: the time isn't measured
};

// --- Starting. startOrRefuse goes through the steps of a start: endPreviousPlay ends what the event plays from an
// earlier start, prepareToStart sets the event's parameters and levels, mayStart checks the limits, and acceptStart
// stops events that must make room. Then startPlaying starts the timeline and the instruments. While sample data are
// loading, each update calls startPlaying again.

// In one frame, the game may call start before or after functions that change the event or other events. The start
// waits until all calls of the frame are known. So the order of the calls doesn't matter, neither for the settings with
// which the event begins, nor for the limits on how many events play. If the host calls start in a callback
// during a later phase of the pass, the start only waits while an EventCallbacks::DeferScope exists.
ZIRK_RESULT EventInstance::startForHost()
{
    // A released event ends as soon as it is stopped, even if the host has made both calls in this frame.
    ZIRK_REQUIRE(!mIsReleasedByOwner || mIsHostStartPending || mState != State::Stopped, ZIRK_ERR_BAD_HANDLE);
    if (mSystem.mPhase != PlaybackCore::HostCalls && !mCallbacks.mustHostCallsWait())
        return start();
    // Seeks and key-offs that still wait are carried out now: the host made them before this start, so they must not
    // affect the restarted event.
    if (DeferredTimelineCalls::unlink(this))
        ZIRK_TRY(applyDeferredTimelineCalls());
    mIsHostStartPending = true;
    DeferredStarts::unlink(this); // if the host calls start several times, the last call counts
    mSystem.mDeferredStarts.pushBack(this);
    publishState();
    return ZIRK_OK;
}

// Starts the event now. Seeks and key-offs that the host makes in a callback of this start are carried out afterwards.
ZIRK_RESULT EventInstance::start()
{
    mIsHostStartPending = false;
    FirstFailure result;
    {
        const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
        result.note(startOrRefuse());
    }
    result.note(applyDeferredTimelineCalls());
    return result;
}

// Starts or restarts the event, or refuses the start because of a cooldown or a limit.
ZIRK_RESULT EventInstance::startOrRefuse()
{
    const CPUTimer timer(*this);
    const MemoryTracking::ThreadOwnerScope owner(this);
    DeferredStarts::unlink(this);
    if (isCoolingDown())
    {
        mLastSeek.reset();
        if (mState == State::Stopped)
            return refuseStart();
        return fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED, nullptr); // the event continues to play
    }
    const bool isRestart = mState >= State::Playing;
    ZIRK_TRY(endPreviousPlay());
    if (const ZIRK_RESULT result = prepareToStart())
    {
        refuseStart();
        return result;
    }
    FullBus fullBus; // the first full bus between the event and the output, if there is one
    return mayStart(fullBus) ? acceptStart(isRestart, fullBus) : refuseStart();
}

// Ends what the event still plays from its previous start. Of the seeks and key-offs that the host has made, only those
// for the new start are kept. To tell them apart, they are stored with the number of their update pass
// (mUpdateCounter).
ZIRK_RESULT EventInstance::endPreviousPlay()
{
    const std::optional<SeekInPass> lastSeek = std::exchange(mLastSeek, std::nullopt);
    bool isSeekForThisStart = lastSeek && lastSeek->isForNextStart;
    if (isFadingAfterStop())
        ZIRK_TRY(finishStop());
    if (mState != State::Stopped)
    {
        const int keyOffs = mDeferredKeyOffs; // key-offs that the host has made since it called start
        ZIRK_TRY(resetToStopped(/*skipsCallback*/ true));
        mDeferredKeyOffs = keyOffs;
        isSeekForThisStart |= lastSeek && lastSeek->pass == mSystem.mUpdateCounter; // made in the present pass
    }
    if (isSeekForThisStart) // the seek was meant for this start, not for the previous one
        ZIRK_TRY(mTimeline.seekTo(lastSeek->position, 0));
    if (mStartPass && mKeyOffPass != mSystem.mUpdateCounter) // earlier key-offs were meant for the previous start
        mTimeline.clearKeyOffs();
    if (!mParent)
        for (ParameterInstance *parameter : mParameters)
            ZIRK_TRY(parameter->restoreLastSetValue());
    return ZIRK_OK;
}

// Sets the levels, parameters and modulators with which the event will begin. The event stays paused. The limits
// compare events by their levels, so these levels must be known before the limits decide.
ZIRK_RESULT EventInstance::prepareToStart()
{
    setState(State::PreparingToStart);
    ZIRK::ChannelGroup *group = mMasterTrack->channelGroup();
    if (!mInstrument) // the fade points of a nested event belong to its instrument
        ZIRK_TRY(group->removeFadePoints(0, UINT64_MAX));
    ZIRK_TRY(recalculate3DProperties());
    ZIRK_TRY(update3DAttributes());
    ZIRK_TRY(cacheClocks());
    mStartClock = clock();
    ZIRK_TRY(mMasterTrack->pauseNow(true)); // until startPlaying has started the instruments
    for (ParameterLayoutInstance *layout : mLayouts)
        ZIRK_TRY(layout->startControllers());
    if (PlaybackProperty *volume = mMasterTrack->findProperty(PropertyIndex::Volume))
        ZIRK_TRY(volume->deliverUnmodulated()); // modulators may have faded the event out when it last played
    refreshEstimatedAudibility();               // after the parameters have set the levels, but before a fade-in begins
    return startModulators();
}

ZIRK_RESULT EventInstance::startModulators()
{
    ZIRK_TRY(mTimeline.startControllers());     // a curve may set the phase with which an oscillator starts
    ZIRK_TRY(mModulators.start(clock(), true)); // also applies their first values
    for (ParameterInstance *parameter : mParameters)
        ZIRK_TRY(parameter->setState(ParameterInstance::State::Starting));
    return ZIRK_OK;
}

// The cooldown is the minimum time between two starts of the same event.
bool EventInstance::isCoolingDown() const
{
    if (mContainer->mLastStartClock == EventContainer::kNeverStarted)
        return false;
    const float cooldownSeconds = mCooldownOverride >= 0 ? mCooldownOverride : mModel.mCooldown;
    return clocksBetween(mContainer->mLastStartClock, nextStartClock()) <
           saturate<uint64_t>(double(cooldownSeconds) * mSystem.mRate.hz);
}

// Only nested events are scheduled ahead. The schedule delay of a root event doesn't count for the cooldown.
ClockTime EventInstance::nextStartClock() const
{
    return mSystem.mLastUpdateClock + (mInstrument ? saturate<uint32_t>(samplesUntilStart() + 0.5) : 0);
}

bool EventInstance::mayStart(FullBus &fullBus)
{
    // Becomes true if another instance, which plays through the same bus, has to stop so that this one can start.
    bool makesRoomOnBus = false;
    if (!mContainer->mayStart(*this, &makesRoomOnBus))
        return false;
    const bool mayStart = makesRoomOnBus || mayStartOnBuses(fullBus);
    // If another instance stops before this one starts, fewer events play through the buses. So `fullBus` is cleared,
    // and makeRoomOnBuses counts the events again.
    if (mContainer->isFull())
        fullBus = {};
    return mayStart;
}

// Called when the limits let the event start: stops other events that must make room, and starts to play. `fullBus` is
// the result of mayStart. `isRestart`: the event was playing until now.
ZIRK_RESULT EventInstance::acceptStart(bool isRestart, const FullBus &fullBus)
{
    mStartCounter = ++mSystem.mStartCounter;
    mStartPass = mSystem.mUpdateCounter;
    mContainer->mLastStartClock = nextStartClock();
    ZIRK_RESULT result = mContainer->onStarted(*this); // may stop other instances of the event
    if (result == ZIRK_OK)
        result = makeRoomOnBuses(fullBus);
    bool isStartReported = isRestart; // whether the host has been told that the event is starting or playing
    if (result == ZIRK_OK && !isRestart && mState != State::StopPending)
    {
        isStartReported = true;
        fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STARTING, nullptr);
    }
    if (mState == State::StopPending) // the host has stopped the event in a callback of this start
        return isStartReported ? resetToStopped(/*skipsCallback*/ false) : refuseStart();
    if (result == ZIRK_OK)
        result = startPlaying(isRestart);
    if (result != ZIRK_OK) // an event that has started only in part would never end
        refuseStart();
    return result;
}

ZIRK_RESULT EventInstance::refuseStart()
{
    if (mState != State::Stopped)
        resetToStopped(/*skipsCallback*/ true); // the host gets STARTREFUSED instead of STOPPED
    mTimeline.reset();                          // seeks and key-offs that the host has made were meant for this start
    mDeferredKeyOffs = 0;
    publishState();
    return fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED, nullptr);
}

bool EventInstance::isWaitingForSampleData()
{
    if (mParent || !mCallbacks.mReceiver) // only root events with a handle for the host wait
        return false;
    if (mState == State::PreparingToStart)
        mModel.mAPIData->retryFailedSamples();
    if (mModel.mAPIData->getSampleLoadingState() == LoadingState::Loading)
    {
        if (mState == State::PreparingToStart)
        {
            mSampleDataWaitStart = nowMs();
            setState(State::DelayedForSampleData);
        }
        return true;
    }
    const uint32_t waitedMs = nowMs() - mSampleDataWaitStart;
    if (mState == State::DelayedForSampleData && waitedMs >= 50)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "updateForStart",
                 "Event %s waited %d milliseconds for sample data to load.  Preload sample data to avoid this delay.\n",
                 IDText(mModel.mID).text, int(waitedMs));
    return false;
}

// The last step of a start: starts the timeline and the instruments, unless the event must wait for its sample data.
// `isRestart`: the event was playing until now, so the host gets the callback RESTARTED instead of STARTED.
ZIRK_RESULT EventInstance::startPlaying(bool isRestart)
{
    if (isWaitingForSampleData())
        return ZIRK_OK;
    if (mState == State::DelayedForSampleData) // the host may have changed parameters or the position meanwhile
        ZIRK_TRY(startModulators());
    // The timeline starts only now, because the host may have changed the position or the pitch since it called start.
    ZIRK_TRY(mTimeline.start(clock()));
    mModulators.postponeStart(mTimeline.startClock());
    setState(State::Playing);
    // From now on, parameters move at their seek speed. Until now, new values applied immediately.
    for (ParameterInstance *parameter : mParameters)
        ZIRK_TRY(parameter->setState(ParameterInstance::State::Active));
    ZIRK_TRY(refreshOutputRouting());
    for (ParameterLayoutInstance *layout : mLayouts)
        ZIRK_TRY(layout->start(/*startsInstruments*/ true));

    FirstFailure result; // if an instrument can't start, the event plays without that instrument
    result.note(mTriggers.start());
    result.note(mTimeline.scheduleFromStart(horizon())); // schedules the instruments that have clips
    ZIRK_TRY(mPosition.startPanners());
    ZIRK_TRY(mMasterTrack->resetDSPs()); // removes the effect tails of the event's last play
    if (mParent && mSystem.mPhase != PlaybackCore::Starting)
        ZIRK_TRY(mMasterTrack->pauseNow(mIsPaused));
    else
        mMasterTrack->pauseAtEndOfPass(mIsPaused); // so that all events of this pass begin in the same block
    mIsStarted = true;
    publishState(); // a callback may have stopped the event
    fireCallback(isRestart ? ZIRK_QUORIN_EVENT_CALLBACK_RESTARTED : ZIRK_QUORIN_EVENT_CALLBACK_STARTED, nullptr);
    if (result != ZIRK_OK)
        trace(result, __FILE__, __LINE__);
    return ZIRK_OK;
}

// --- Playing.

ZIRK_RESULT EventInstance::update()
{
    if (mState == State::Stopped)
        return ZIRK_OK;
    const CPUTimer timer(*this);
    const MemoryTracking::ThreadOwnerScope owner(this);
    FirstFailure result;
    {
        const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
        // Positions change even while the event waits for its sample data.
        if (mPosition.hasChanged())
            result.note(update3DAttributes());
        if (mState < State::Playing)
            result.note(startPlaying(/*isRestart*/ false));
        if (mState >= State::Playing)
            result.note(updatePlaying());
    }
    result.note(applyDeferredTimelineCalls());
    publishState();
    publishValues();
    return result;
}

void EventInstance::publishValues()
{
    if (!mShadow)
        return;
    EventShadow::PublishedValues &values = mShadow->mPublishedValues;
    values.position = int(std::min<Ticks>(timelinePosition() / kTicksPerMs, INT32_MAX));
    values.finalVolume = mMasterTrack->getFinalVolume();
    values.finalPitch = mMasterTrack->getFinalPitch();
    values.isVirtual = mIsVirtual;
    values.minimumDistance = mPosition.minimumDistance();
    values.maximumDistance = mPosition.maximumDistance();
}

ZIRK_RESULT EventInstance::updatePaused()
{
    if (mIsReleasedByOwner && mState > State::Playing) // the host can't resume a released event
        return resetToStopped(/*skipsCallback*/ false);
    FirstFailure result;
    result.note(mTimeline.repeatSeekIfEarlier(clock(), horizon()));
    result.note(mTimeline.updateCursorPositions(clock()));
    if (mModel.scheduleDelayMode() == EventModel::Streaming) // its streams open during the pause
        result.note(mTriggers.update(clock(), horizon()));
    return result;
}

// Updates the timeline and the instruments, and then checks whether the event ends.
ZIRK_RESULT EventInstance::updatePlaying()
{
    const bool isFadingOut = mState == State::FadingOut || mState == State::Finishing;
    if (mIsPaused && mState != State::StopPending && !isFadingOut)
        return updatePaused();

    FirstFailure result;
    const ClockTime now = clock(), horizonClock = horizon();
    if (!isPausedAfterPass())
        for (ParameterInstance *parameter : mParameters)
            if (parameter->isActive() && parameter->parameterModel().mVelocity != 0)
                result.note(parameter->update(mSystem.mElapsedSeconds));
    if (isScheduling())
        result.note(mTimeline.update(now, horizonClock));
    else
        result.note(mTimeline.updateCursorPositions(now));
    result.note(mTriggers.update(now, horizonClock));
    mModulators.advance(now);
    if (mHasOldTracks)
        removeOldTracks();

    if (mState == State::StopPending)
    {
        result.note(resetToStopped(/*skipsCallback*/ false));
        return result;
    }
    if (const ClockTime cut = plannedStop().cutClock())
    {
        bool isStillHeard = mMasterTrack->outputClock() < cut;
        // The parent's clock may stop a little before the cut. So the event's group is asked whether it still plays.
        if (isStillHeard && isAboutToEnd() && !mSnapshot && !isClockStopped())
            mMasterTrack->channelGroup()->isPlaying(&isStillHeard);
        if (!isStillHeard && std::exchange(mWasFadedOut, true)) // the event ends one pass after the end of its fade
        {
            result.note(resetToStopped(/*skipsCallback*/ false));
            return result;
        }
    }
    if (mState == State::Playing && hasEnded())
        result.note(stopWithRelease());
    if (mState > State::Playing)
        result.note(updateStopping());
    // Only now is it known whether the snapshot ends in this pass. Otherwise it would still apply for one pass together
    // with the snapshot that follows it. A nested snapshot doesn't begin while the clock of its parent event is
    // stopped.
    if (mSnapshot && (mSnapshot->isActive() || !mParent || !mParent->isClockStopped()))
    {
        const bool isPlaying = mState == State::Playing || mState == State::Releasing; // it has no sound to fade out
        result.note(mSnapshot->setActive(isPlaying && !hasBeenCut() && (!mInstrument || samplesUntilStart() <= 0)));
    }
    return result;
}

bool EventInstance::isScheduling() const
{
    return mState == State::Playing || (mState == State::Releasing && !isReleaseOver());
}

// The timeline's isStopPending means that the timeline has played past its end.
bool EventInstance::hasEnded() const
{
    const ClockTime stopClock = plannedStop().clock;
    const bool mayEnd = !(mModel.mFlags & EventModel::DoesNotEnd) || mIsStoppingByConditions ||
                        (stopClock && mMasterTrack->outputClock() >= stopClock);
    return mayEnd && mTriggers.triggered().instances().isEmpty() && !mTriggers.timeLocked().isReleasing() &&
           !mTriggers.timeLocked().hasStoppingInstrument() && mTimeline.isStopPending();
}

void EventInstance::release()
{
    if (!std::exchange(mIsReleasedByOwner, true) && !mParent) // nested events are destroyed by their instrument
        mSystem.mReleasedEvents.pushBack(this);
}

// --- Callbacks to the host.

ZIRK_RESULT EventInstance::fireCallback(uint32_t type, void *parameter)
{
    publishValues(); // the host may read the values in the callback
    return mCallbacks.callReceiver([&](CallbackReceiver &receiver)
                                   { return receiver.onEventCallback(type, parameter); });
}

// Receives the callbacks of nested events, and passes some types on to the host: those that tell the host something
// that no getter returns.
ZIRK_RESULT EventInstance::onEventCallback(uint32_t type, void *parameter)
{
    constexpr uint32_t kForwardedTypes =
        ZIRK_QUORIN_EVENT_CALLBACK_MARKER | ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED |
        ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED | ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED |
        ZIRK_QUORIN_EVENT_CALLBACK_PLUGINCREATED | ZIRK_QUORIN_EVENT_CALLBACK_PLUGINDESTROYED |
        ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT;
    constexpr uint32_t kTimelineTypes = ZIRK_QUORIN_EVENT_CALLBACK_MARKER | ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT;
    if (type & kTimelineTypes && isFadingAfterStop()) // the host has been told already that the event is over
        return ZIRK_OK;
    return type & kForwardedTypes ? fireCallback(type, parameter) : ZIRK_OK;
}

// --- Buses and output.

// Whether the event plays into the bus, directly or through other buses.
bool EventInstance::isRoutedThrough(const BusInstance &bus) const
{
    const BusInstance *output = mInputBus;
    while (output && output != &bus)
        output = output->output();
    return output;
}

void EventInstance::updateInputBusList()
{
    IntrusiveList<PlayingEvent, InInputBus>::unlink(this);
    if (mState == State::Stopped)
        return;
    if (mInputBus)
        mInputBus->mPlayingEvents.pushBack(this);
    updateMuteOfSends();
}

bool EventInstance::isOutputMuted() const
{
    if (mParent)
        return mParent->mMasterTrack->isMuted() || mParent->isOutputMuted();
    return mInputBus && mInputBus->isMuted();
}

ZIRK_RESULT EventInstance::updateMuteOfSends()
{
    FirstFailure result;
    result.note(mMasterTrack->applyMute());
    for (EventInstance *nested : mNestedEvents)
        result.note(nested->updateMuteOfSends());
    return result;
}

void EventInstance::detachInputBus()
{
    mInputBus = nullptr;
    updateInputBusList();
    ZIRK::ChannelGroup *master;
    if (mSystem.mSystem->getMasterChannelGroup(&master) == ZIRK_OK)
        ZIRK_CHECK(moveToGroup(*master) == ZIRK_OK);
}

ZIRK_RESULT EventInstance::connectMissingParts()
{
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks); // so that no callback destroys a nested event
    FirstFailure result;
    for (ParameterLayoutInstance *layout : mLayouts)
        if (mSystem.reconnectParameter(*layout) && mState != State::Stopped)
        {
            result.note(layout->startControllers());
            result.note(layout->start(isActive()));
        }
    const bool hadInputBus = mInputBus;
    result.note(connectInputBus());
    if (!hadInputBus && countsOnBuses())
        result.note(makeRoomOnBuses({}));
    for (EventInstance *nested : mNestedEvents)
        result.note(nested->connectMissingParts());
    return result;
}

// Connects the event to the input bus of its model, if this bus was missing until now, or if a live update has chosen
// another bus.
ZIRK_RESULT EventInstance::connectInputBus()
{
    if (mParent || mSnapshot || (mInputBus && mInputBus->busModel().mID == mModel.mInputBus) ||
        !mSystem.mLookup->find(mModel.mInputBus))
        return ZIRK_OK;
    BusInstance *bus;
    ZIRK_TRY(mSystem.acquireBusInstance(mModel.mInputBus, nullptr, &bus));
    BusInstance *const oldBus = std::exchange(mInputBus, bus);
    updateInputBusList();
    const ZIRK_RESULT result = moveToGroup(*bus->channelGroup());
    // The old bus is released last, because the destruction of a group changes the clocks of the groups in it.
    if (oldBus)
        mSystem.relinquishBusInstance(oldBus);
    return result;
}

ZIRK_RESULT EventInstance::returnProgrammerSoundsFrom(const void *memory)
{
    const EventCallbacks::DeferScope deferHostCalls(mCallbacks); // so that no callback destroys a nested event
    for (InstrumentInstanceManager &instruments : mTriggers.managers())
        instruments.destroyInstrumentsReadingFrom(memory);
    FirstFailure result;
    for (EventInstance *nested : mNestedEvents)
        result.note(nested->returnProgrammerSoundsFrom(memory));
    result.note(mProgrammerSounds.returnAll());
    return result;
}

// Connects the output of the event's group to the input of its parent group, in the same way as ChannelGroup::addGroup:
// the signal also passes through units that the host has added to the group, and the group keeps its own clock.
static ZIRK_RESULT connectGroupToParent(ZIRK::DSP *parentInput, ZIRK::DSP *groupOutput,
                                        ZIRK::DSPConnection **connection)
{
    SystemLockScope scope;
    DSPI *parentUnit, *groupUnit;
    ZIRK_TRY(DSPI::validate(parentInput, &parentUnit, &scope));
    ZIRK_TRY(DSPI::validate(groupOutput, &groupUnit, nullptr));
    return parentUnit->addInputInTree(groupUnit, reinterpret_cast<DSPConnectionI **>(connection));
}

ZIRK_RESULT EventInstance::refreshOutputRouting()
{
    const bool isHeard = mState >= State::Playing;
    ZIRK_TRY(connectOutput(isHeard));
    for (int i = 0; i < kReverbInstances; ++i)
        ZIRK_TRY(mMasterTrack->channelGroup()->setReverbProperties(i, isHeard ? mReverbLevels[i] : 0));
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::moveToGroup(ZIRK::ChannelGroup &group)
{
    ZIRK_TRY(group.addGroup(mMasterTrack->channelGroup(), /*propagatedspclock*/ false, &mOutputConnection));
    mIsConnected = true;
    return refreshOutputRouting();
}

// The mixer fades out what is still heard when the event is disconnected.
ZIRK_RESULT EventInstance::connectOutput(bool connected)
{
    if (mIsConnected == connected)
        return ZIRK_OK;
    ZIRK::ChannelGroup *group = mMasterTrack->channelGroup(), *parent;
    ZIRK::DSP *groupOutput, *parentInput;
    ZIRK_TRY(group->getDSP(kOutputUnit, &groupOutput));
    ZIRK_TRY(group->getParentGroup(&parent));
    ZIRK_TRY(parent->getDSP(kInputUnit, &parentInput));
    ZIRK_TRY(connected ? connectGroupToParent(parentInput, groupOutput, &mOutputConnection)
                       : parentInput->disconnectFrom(groupOutput, mOutputConnection));
    mOutputConnection = connected ? mOutputConnection : nullptr;
    mIsConnected = connected;
    return group->setMode(connected ? ZIRK_DEFAULT : kModeInaudible);
}
