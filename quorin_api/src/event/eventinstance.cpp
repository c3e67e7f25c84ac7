#include "event/eventinstance.h"
#include "event/eventcontainer.h"
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "instrument/playlist.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"
#include "runtime/os.h"
#include "zirk_quorin_common.h"

#include <limits>

constexpr int kHead = ZIRK_CHANNELCONTROL_DSP_HEAD;
constexpr int kTail = ZIRK_CHANNELCONTROL_DSP_TAIL;

// --- State.

uint32_t EventInstance::getPlaybackState() const
{
    if (mState != State::Stopped && mTimeline.isSustaining())
        return ZIRK_QUORIN_PLAYBACK_SUSTAINING;
    if (mIsStopping)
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

void EventInstance::setState(State state)
{
    mState = state;
    if (mShadow)
        mShadow->setPlaybackState(getPlaybackState());
}

ClockTime EventInstance::clock() const
{
    return mMasterTrack ? mMasterTrack->clock() : 0;
}

// What begins before it is scheduled now.
ClockTime EventInstance::horizon()
{
    if (!isTimelineActive())
        return 0;
    uint64_t ahead = mTimeline.lookahead();
    if (const float pitch = mMasterTrack->getFinalPitch(); pitch != 1)
        ahead = saturate<uint32_t>(double(ahead) * pitch);
    return clock() + mTimeline.scheduleDelay(false) + mSystem.mRate.clocks(ahead);
}

ZIRK_RESULT EventInstance::cacheClocks()
{
    if (isStopped() || !mMasterTrack)
        return ZIRK_OK;
    ZIRK_TRY(mMasterTrack->cacheClocks(&mParentClock));
    mTimeLockedInstruments.setClock(clock());
    mTriggeredInstruments.setClock(clock());
    ZIRK_TRY(mTimeLockedInstruments.cacheClocks());
    return mTriggeredInstruments.cacheClocks();
}

// --- Starting.

ZIRK_RESULT EventInstance::start()
{
    if (mBusy > 0) // in a callback of its own
        return mSystem.startLater(*this);
    const BusyScope busy(*this);
    return startNow();
}

ZIRK_RESULT EventInstance::startNow()
{
    const WorkTimer timer(*this);
    const MemoryTracking::ThreadOwnerScope owner(this);
    if (!mParent)
        mSystem.countStartsAnew();
    bool isRestart = false;
    if (mState != State::Stopped)
    {
        isRestart = mState >= State::Playing;
        leaveLimits();
        ZIRK_TRY(resetToStopped(true));
    }
    if (mShadow)
        ZIRK_TRY(mShadow->applyParameters());
    if (const ZIRK_RESULT result = prepareToStart())
    {
        refuseStart();
        return result;
    }
    if (!mayStart())
        return refuseStart();

    mStartCounter = ++mSystem.mStartCounter;
    mStartPass = mSystem.mUpdateCounter;
    mContainer->mLastStartClock = mSystem.mLastUpdateClock;
    ZIRK_RESULT result = mContainer->onStarted(*this);
    if (result == ZIRK_OK)
        result = joinLimits();
    if (result == ZIRK_OK && !isRestart && mState != State::StopPending)
        fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STARTING, nullptr);
    if (mState == State::StopPending) // by the host, in one of these callbacks
        return resetToStopped(false);
    if (result == ZIRK_OK)
        result = updateForStart(isRestart);
    if (result != ZIRK_OK) // half of it would hang on for ever
    {
        leaveLimits();
        resetToStopped(true);
        fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED, nullptr);
    }
    return result;
}

ZIRK_RESULT EventInstance::prepareToStart()
{
    setState(State::PreparingToStart);
    ZIRK::ChannelGroup *group = mMasterTrack->channelGroup();
    ZIRK_TRY(group->removeFadePoints(0, UINT64_MAX));
    ZIRK_TRY(resetProperty(PropertyIndex::MinimumDistance));
    ZIRK_TRY(resetProperty(PropertyIndex::MaximumDistance));
    ZIRK_TRY(update3DAttributes());
    refreshEstimatedAudibility();
    ZIRK_TRY(cacheClocks());
    ZIRK_TRY(mMasterTrack->pauseAndRemember(&mIsPausedAtStart));
    for (ParameterLayoutInstance *layout : mLayouts)
        ZIRK_TRY(layout->refreshControllers());
    ZIRK_TRY(mTimeline.start(clock()));
    ZIRK_TRY(mModulators.start(clock(), true));
    ZIRK_TRY(resetProperty(PropertyIndex::DopplerScale));
    for (ParameterInstance *parameter : mParameters)
        ZIRK_TRY(parameter->setState(ParameterInstance::State::Starting));
    for (ParameterLayoutInstance *layout : mLayouts)
        ZIRK_TRY(layout->updateControllers());
    for (ParameterInstance *parameter : mParameters)
        ZIRK_TRY(parameter->setState(ParameterInstance::State::Active));
    return ZIRK_OK;
}

bool EventInstance::mayStart()
{
    if (mContainer->mLastStartClock != EventContainer::kNeverStarted)
    {
        const float cooldown = mCooldownOverride >= 0 ? mCooldownOverride : mModel.mCooldown;
        if (clocksBetween(mContainer->mLastStartClock, mSystem.mLastUpdateClock) <
            saturate<uint64_t>(double(cooldown) * mSystem.mRate.hz))
            return false;
    }
    bool makesRoomOnBus = false;
    if (!mContainer->mayStart(*this, &makesRoomOnBus))
        return false;
    return !mInputBus || makesRoomOnBus || mInputBus->canStartEvent(*this);
}

ZIRK_RESULT EventInstance::refuseStart()
{
    mMasterTrack->channelGroup()->setPaused(mIsPausedAtStart);
    mIsPausedAtStart = false;
    for (ParameterLayoutInstance *layout : mLayouts)
        layout->detachParameter();
    for (ParameterInstance *parameter : mParameters)
        parameter->setState(ParameterInstance::State::Inactive);
    mTimeline.reset();
    setState(State::Stopped);
    return fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED, nullptr);
}

bool EventInstance::isWaitingForSampleData()
{
    if (mParent || !mOwner)
        return false;
    if (mSystem.getSampleLoadingState(mModel) == LoadingState::Loading)
    {
        if (mState == State::PreparingToStart)
        {
            mSampleDataWaitStart = nowMs();
            setState(State::DelayedForSampleData);
        }
        return true;
    }
    const uint32_t waited = nowMs() - mSampleDataWaitStart;
    if (mState == State::DelayedForSampleData && waited >= 50)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "updateForStart",
                 "Event %s waited %d milliseconds for sample data to load.  Preload sample data to avoid this delay.\n",
                 IDText(mModel.mID).text, int(waited));
    return false;
}

ZIRK_RESULT EventInstance::updateForStart(bool isRestart)
{
    if (isWaitingForSampleData())
        return ZIRK_OK;
    setState(State::Playing);
    ZIRK_TRY(refreshOutputRouting());
    for (ParameterLayoutInstance *layout : mLayouts)
        ZIRK_TRY(layout->updateControllers());
    for (ParameterLayoutInstance *layout : mLayouts)
        ZIRK_TRY(layout->start(true));
    ZIRK_TRY(
        resetProperties({PropertyIndex::DopplerScale, PropertyIndex::MinimumDistance, PropertyIndex::MaximumDistance}));

    if (mModel.mFlags & EventModel::StopsByConditions)
        for (TriggerState *trigger : mTriggers)
            if (trigger->isOnTimeline && trigger->hasConditions)
                trigger->areConditionsMet = trigger->model->mConditions.evaluateParameters(*this);
    FirstFailure result; // an instrument that fails is missing; the event plays
    for (const Ref<InstrumentModel> &id : mModel.mInstruments)
    {
        TriggerState *trigger;
        ZIRK_TRY(getOrCreateTrigger(id, &trigger));
        trigger->startsWithEvent = true;
        if (trigger->mayPlay())
            result.note(mTimeline.scheduler().schedule(*trigger, true, false));
    }
    result.note(mTimeline.scheduleImmediate(horizon()));
    for (EffectInstance *effect : mPositionDependentEffects)
        ZIRK_TRY(effect->notifyPanStart());
    ZIRK_TRY(mMasterTrack->resetAndSetPaused(mIsPausedAtStart));
    mIsPaused = std::exchange(mIsPausedAtStart, false);
    mIsStarted = true;
    setState(mState); // a callback may have stopped it
    fireCallback(isRestart ? ZIRK_QUORIN_EVENT_CALLBACK_RESTARTED : ZIRK_QUORIN_EVENT_CALLBACK_STARTED, nullptr);
    if (result != ZIRK_OK)
        trace(result, __FILE__, __LINE__);
    return ZIRK_OK;
}

// --- Playing.

ZIRK_RESULT EventInstance::update(float elapsedSeconds)
{
    if (mState == State::Stopped)
        return ZIRK_OK;
    const WorkTimer timer(*this);
    const MemoryTracking::ThreadOwnerScope owner(this);
    if (!mParent)
        mSystem.countStartsAnew();
    ZIRK_RESULT result = ZIRK_OK;
    {
        const BusyScope busy(*this);
        if (mState < State::Playing)
            result = updateForStart(false);
        if (mState >= State::Playing)
            result = updatePlaying(elapsedSeconds);
    }
    const ZIRK_RESULT late = moveLate();
    if (mState != State::Stopped)
        setState(mState);
    publishFigures();
    return result == ZIRK_OK ? late : result;
}

void EventInstance::publishFigures()
{
    if (!mShadow)
        return;
    EventShadow::Figures &figures = mShadow->mFigures;
    figures.position = int(timelinePosition() / kTicksPerMs);
    figures.volume = mMasterTrack->getFinalVolume();
    figures.pitch = mMasterTrack->getFinalPitch();
    figures.isVirtual = mIsVirtual;
    figures.minimumDistance = getMinimumDistance();
    figures.maximumDistance = getMaximumDistance();
}

ZIRK_RESULT EventInstance::updatePlaying(float elapsedSeconds)
{
    FirstFailure result;
    result.note(processReleaseQueue(false));
    if (mState3D.hasChanged || mSystem.mListeners.haveChanged())
        result.note(update3DAttributes());

    const bool isBeingReleased = mIsReleased && mState != State::Playing;
    if (mIsPaused && mState != State::StopPending && !isBeingReleased)
    {
        ClockTime end = 0;
        ZIRK::ChannelGroup *group = mMasterTrack->channelGroup();
        result.note(group->getDelay(nullptr, &end));
        if (end < mParentClock)
            result.note(group->setPaused(true)); // faded out by now
        else
            result.note(mTimeline.updateCursorPositions(clock()));
        return result;
    }

    const ClockTime now = clock(), until = horizon();
    for (ParameterInstance *parameter : mParameters)
        if (parameter->isActive() && parameter->parameterModel().mVelocity != 0)
            result.note(parameter->update(elapsedSeconds));
    result.note(mTimeline.update(now, until));
    result.note(mTimeLockedInstruments.update(now, until));
    result.note(mTriggeredInstruments.update(now, until));
    mModulators.advance(now);

    if (mState == State::StopPending || (mIsPaused && isBeingReleased))
    {
        leaveLimits();
        result.note(resetToStopped(false));
        return result;
    }
    if (mSnapshot)
    {
        ClockTime start = 0;
        result.note(mMasterTrack->channelGroup()->getDelay(&start, nullptr));
        result.note(mSnapshot->setActive(start <= mParentClock));
    }
    if (mFadeStopClock)
    {
        bool isHeard = mParentClock < mFadeStopClock;
        if (isHeard && !mSnapshot)
            mMasterTrack->channelGroup()->isPlaying(&isHeard);
        if (!isHeard && std::exchange(mWasFadedOut, true))
        {
            leaveLimits();
            result.note(resetToStopped(false));
            return result;
        }
    }
    if (mState == State::Playing && hasEnded())
    {
        leaveLimits();
        result.note(stopWithRelease());
    }
    if (mState > State::Playing)
        result.note(updateStopping());
    return result;
}

bool EventInstance::hasEnded() const
{
    const bool mayEnd = !(mModel.mFlags & EventModel::DoesNotEnd) || mIsStopping ||
                        (mStopDelayClock && mParentClock >= mStopDelayClock);
    return mayEnd && mTriggeredInstruments.instances().isEmpty() && mTimeline.isStopPending();
}

void EventInstance::release()
{
    if (!std::exchange(mIsReleased, true) && !mParent) // nested ones go with their instrument
        mSystem.mReleasedEvents.pushBack(this);
}

// --- Stopping. One update may carry it through several of these states.

ZIRK_RESULT EventInstance::updateStopping()
{
    if (mState == State::Releasing && mModulators.allModulatorsFinished())
        ZIRK_TRY(stopAtClock());
    if (mState == State::StopScheduled)
    {
        ZIRK_TRY(mTimeLockedInstruments.stopAllAt(mStopClock));
        ZIRK_TRY(mTriggeredInstruments.stopAllAt(mStopClock));
        if (clock() > mStopClock)
            setState(State::WaitingForIdle);
    }
    if (mState == State::WaitingForIdle)
    {
        mTimeLockedInstruments.clear();
        mTriggeredInstruments.clear();
        bool idle = true;
        mMasterTrack->isIdle(&idle);
        const float waited = mSystem.mRate.seconds(clocksBetween(mStopClock, clock()));
        if (idle || mMasterTrack->getFinalVolume() == 0)
            setState(State::Finishing);
        else if (waited >= 10 && !std::exchange(mIsIdleReported, true))
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "update",
                     "Event %s has waited %.1f seconds for DSP graph to go idle - check for plugins that may be "
                     "keeping it active\n",
                     IDText(mModel.mID).text, double(waited));
    }
    if (mState == State::Finishing && mReleaseQueue.isEmpty())
    {
        leaveLimits();
        ZIRK_TRY(resetToStopped(false));
    }
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::stop(StopMode mode)
{
    mSystem.forgetStart(*this);
    if (mState == State::Stopped)
        return ZIRK_OK;
    leaveLimits();
    // Nothing is heard of it that could fade; and a paused event that the host has released would never go on.
    const bool isSilent = mState < State::Playing || (mIsPaused && (mode == StopMode_Quick || mIsReleased));
    if (isSilent && mode != StopMode_AtNextUpdate)
        mode = StopMode_Immediate;
    if (mBusy > 0 && mode == StopMode_Immediate) // its own instruments are on the way
        mode = StopMode_AtNextUpdate;
    const BusyScope busy(*this);
    switch (mode)
    {
    case StopMode_AllowFadeOut:
        if (mState != State::Playing)
            return ZIRK_OK;
        return mModel.mFlags & EventModel::StopsByConditions ? beginStopping(clock()) : stopWithRelease();
    case StopMode_Quick:
        return stopAtClock();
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
    setState(State::Releasing);
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::stopAtClock()
{
    ZIRK_TRY(cacheClocks());
    mStopClock = clock() + mSystem.mDSPBufferLength;
    ZIRK_TRY(mTimeLockedInstruments.stopAllAt(mStopClock));
    ZIRK_TRY(mTriggeredInstruments.stopAllAt(mStopClock));
    setState(State::StopScheduled);
    return ZIRK_OK;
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
    const bool wasStarting = !std::exchange(mIsStarted, false);
    mTimeLockedInstruments.clear();
    mTriggeredInstruments.clear();
    for (TriggerState *trigger : mTriggers)
    {
        trigger->instanceCount = 0;
        trigger->startsWithEvent = false;
        trigger->areConditionsMet = false;
        trigger->slots[kMainSlot] = trigger->slots[kLeavingSlot] = {};
    }
    mModulators.stop(clock());
    for (ParameterLayoutInstance *layout : mLayouts)
        layout->detachParameter();
    FirstFailure result;
    for (ParameterInstance *parameter : mParameters)
        result.note(parameter->setState(ParameterInstance::State::Inactive));
    mTimeline.reset();
    for (const Owned<SequentialPlaylistOrder> &order : mPlaylistOrders)
        order->onEventStopped();
    result.note(mMasterTrack->resetDSPs());
    if (mSnapshot)
        result.note(mSnapshot->setActive(false));
    if (wasStarting)
        result.note(mMasterTrack->channelGroup()->setPaused(mIsPausedAtStart));
    mIsStopping = mWasFadedOut = false;
    mLateSeek.reset();
    mLateKeyOffs = 0;
    mFadeStopClock = mStopDelayClock = 0;
    setState(State::Stopped);
    result.note(refreshOutputRouting());
    if (mContainer)
        mContainer->onStopped(*this);
    if (!isRestarting)
        result.note(fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_STOPPED, nullptr));
    return result;
}

// Those that make room call their host, who may stop this one.
ZIRK_RESULT EventInstance::joinLimits()
{
    if (!mInputBus)
        return ZIRK_OK;
    mIsInLimits = true;
    const ZIRK_RESULT result = mInputBus->addPlayingEvent(*this);
    if (!mIsInLimits && mInputBus)
        mInputBus->removePlayingEvent(*this);
    return result;
}

void EventInstance::leaveLimits()
{
    if (std::exchange(mIsInLimits, false) && mInputBus)
        mInputBus->removePlayingEvent(*this);
}

bool EventInstance::leadsThrough(const BusInstance &bus) const
{
    const BusInstance *each = mInputBus;
    while (each && each != &bus)
        each = each->output();
    return each;
}

void EventInstance::forgetInputBus()
{
    leaveLimits();
    mInputBus = nullptr;
}

void EventInstance::forgetSnapshot(const SnapshotModel &model)
{
    if (mSnapshot && &mSnapshot->snapshotModel() == &model)
        mSnapshot.reset();
}

// Between its events the mixer has nothing of them.
ZIRK_RESULT EventInstance::refreshOutputRouting()
{
    ZIRK::ChannelGroup *group = mMasterTrack->channelGroup(), *parent;
    const bool isHeard = mState >= State::Playing;
    if (isHeard != mIsConnected)
    {
        ZIRK::DSP *head, *tail;
        ZIRK_TRY(group->getDSP(kHead, &head));
        ZIRK_TRY(group->getParentGroup(&parent));
        ZIRK_TRY(parent->getDSP(kTail, &tail));
        ZIRK_TRY(isHeard ? tail->addInput(head) : tail->disconnectFrom(head));
        mIsConnected = isHeard;
    }
    for (int i = 0; i < kReverbInstances; ++i)
        ZIRK_TRY(group->setReverbProperties(i, isHeard ? mReverbLevels[i] : 0));
    return ZIRK_OK;
}

// A callback may come from the midst of the timeline, which must come to its end first.
ZIRK_RESULT EventInstance::keyOff()
{
    if (mBusy > 0 && isTimelineActive())
    {
        ++mLateKeyOffs;
        return ZIRK_OK;
    }
    const BusyScope busy(*this);
    return mTimeline.keyOff(horizon());
}

ZIRK_RESULT EventInstance::seekTo(Ticks position)
{
    if (mBusy > 0 && isTimelineActive())
    {
        mLateSeek = position;
        return ZIRK_OK;
    }
    const BusyScope busy(*this);
    ZIRK_TRY(cacheClocks());
    return mTimeline.seekTo(position, horizon());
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

EndTime EventInstance::getEndTime()
{
    const ClockTime length = mTimeline.lengthClock(), scheduled = mTimeline.lastSchedulePointClock();
    if (length >= scheduled || (mState < State::StopScheduled && mModulators.anyModulatorHasRelease()))
        return {EndTime::Unknown, 0};
    EndTime end = mTriggeredInstruments.getEndTime();
    if (end.state != EndTime::Known)
        return end;
    end.clock = std::max(end.clock, length);
    return end.clock < scheduled ? end : EndTime{EndTime::Unknown, 0};
}

// Until the clock on which a group is planned has come so far.
static double samplesUntil(ZIRK::ChannelGroup *group, ClockTime clock)
{
    ClockTime now = 0, parentStart = 0, parentNow = 0;
    ZIRK::ChannelGroup *parent = nullptr;
    group->getDSPClock(nullptr, &now);
    if (group->getParentGroup(&parent) != ZIRK_OK || !parent)
        return 0;
    double speed = 1;
    for (ZIRK::ChannelGroup *above = parent; above;)
    {
        float pitch = 1;
        above->getPitch(&pitch);
        speed *= pitch;
        if (above->getParentGroup(&above) != ZIRK_OK)
            break;
    }
    parent->getDelay(&parentStart, nullptr);
    parent->getDSPClock(nullptr, &parentNow);
    const double waits = parentStart > parentNow ? samplesUntil(parent, parentStart) : 0;
    return clock > now ? waits + double(clock - now) / speed : waits;
}

double EventInstance::samplesToStart() const
{
    ClockTime start = 0;
    if (!mInstrument || mMasterTrack->channelGroup()->getDelay(&start, nullptr) != ZIRK_OK)
        return 0;
    return samplesUntil(mMasterTrack->channelGroup(), start);
}

double EventInstance::samplesToEnd()
{
    const EndTime end = mInstrument ? mInstrument->getEndTime() : EndTime{EndTime::Unknown, 0};
    return end.state == EndTime::Known ? samplesUntil(mMasterTrack->channelGroup(), end.clock)
                                       : std::numeric_limits<double>::infinity();
}

// --- The host's sounds.

ZIRK_RESULT EventInstance::createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                                 int *subsound)
{
    if (!mOwner)
        return ZIRK_OK;
    ZIRK_TRY(mOwner->createProgrammerSound(instrument, name, sound, subsound));
    if (!*sound)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "createProgrammerSoundImpl",
                 "Programmer sound callback for instrument '%s' returned no sound.\n", name);
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                                  int subsound)
{
    ReleaseEntry entry = {instrument, "", sound, subsound, 0};
    std::strncpy(entry.name, name, sizeof(entry.name) - 1);
    if (canReleaseSound(entry, mSystem.mMasterClock))
        return mOwner ? mOwner->destroyProgrammerSound(instrument, name, sound, subsound) : ZIRK_OK;
    entry.clock = mSystem.mMasterClock + 2 * ClockTime(mSystem.mDSPBufferLength);
    return mReleaseQueue.pushBack(entry);
}

// A stream must have come to rest; of a sample the mixer must have finished its block.
bool EventInstance::canReleaseSound(const ReleaseEntry &entry, ClockTime now) const
{
    ZIRK_MODE mode = 0;
    const ZIRK_RESULT result = entry.sound->getMode(&mode);
    if (result != ZIRK_OK && result != ZIRK_ERR_NOT_YET_READY)
        return true;
    if (result == ZIRK_OK && !(mode & ZIRK_CREATESTREAM))
        return entry.clock && now >= entry.clock;
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
    entry.sound->getOpenState(&state, nullptr, nullptr, nullptr);
    return state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_ERROR;
}

ZIRK_RESULT EventInstance::processReleaseQueue(bool flush)
{
    FirstFailure result;
    for (int i = 0; i < mReleaseQueue.count();)
    {
        const ReleaseEntry entry = mReleaseQueue[i];
        if (!flush && !canReleaseSound(entry, mSystem.mMasterClock))
        {
            ++i;
            continue;
        }
        mReleaseQueue.removeAt(i);
        if (mOwner)
            result.note(mOwner->destroyProgrammerSound(entry.instrument, entry.name, entry.sound, entry.subsound));
    }
    return result;
}

// --- Callbacks.

ZIRK_RESULT EventInstance::fireCallback(uint32_t type, void *parameter)
{
    return mOwner ? mOwner->onEventCallback(type, parameter) : ZIRK_OK;
}

// Of what nested events tell, the host hears what it could not know otherwise.
ZIRK_RESULT EventInstance::onEventCallback(uint32_t type, void *parameter)
{
    constexpr uint32_t kPassedOn = ZIRK_QUORIN_EVENT_CALLBACK_MARKER | ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED |
                                   ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED | ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED |
                                   ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT;
    return type & kPassedOn ? fireCallback(type, parameter) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::pluginDSPCreated(const char *name, ZIRK::DSP *dsp)
{
    return mOwner ? mOwner->pluginDSPCreated(name, dsp) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp)
{
    return mOwner ? mOwner->pluginDSPDestroyed(name, dsp) : ZIRK_OK;
}

static void tellOfPlugins(BusInstance &bus, bool created)
{
    bus.eachEffect([&](EffectInstance &effect) { effect.fireCreatedCallback(created); });
    for (BusInstance *input : bus.inputs())
        tellOfPlugins(*input, created);
}

ZIRK_RESULT EventInstance::fireCreatedCallback()
{
    const BusyScope busy(*this);
    ZIRK_TRY(fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_CREATED, nullptr));
    tellOfPlugins(*mMasterTrack, true);
    return ZIRK_OK;
}

void EventInstance::fireDestroyedCallback()
{
    const BusyScope busy(*this);
    if (mMasterTrack)
        tellOfPlugins(*mMasterTrack, false);
    fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED, nullptr);
}
