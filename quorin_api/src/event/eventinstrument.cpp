// The inner and the outer event have clocks of their own. The instrument's start and stop are on the clock of the
// channel group into which the inner event plays.
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "instrument/playlist.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

ZIRK_RESULT EventInstrumentInstance::create(PlaybackSystem &system, EventInstance &event,
                                            const EventInstrumentModel &model, const InstrumentParent &parent,
                                            Owned<InstrumentInstance> *instance)
{
    auto instrument = make<EventInstrumentInstance>(system, event, model, parent);
    ZIRK_ASSERT_TEXT(instrument, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_ASSERT_TEXT(model.mEvent, "instrument->event().isValid()", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(instrument->createInnerEvent());
    if (!instrument->mInnerEvent)
        return ZIRK_OK;
    ZIRK_TRY(instrument->attachAutoPitchParameter());
    *instance = std::move(instrument);
    return ZIRK_OK;
}

EventInstrumentInstance::EventInstrumentInstance(PlaybackSystem &system, EventInstance &event,
                                                 const EventInstrumentModel &model, const InstrumentParent &parent)
    : SoundInstrumentInstance(system, event, model, parent), mSystem(system), mOuterEvent(event)
{
}

EventInstrumentInstance::~EventInstrumentInstance()
{
    destroyInnerEvent();
}

ZIRK_RESULT EventInstrumentInstance::createInnerEvent()
{
    EventModel *innerModel = mSystem.mLookup->find(eventInstrumentModel().mEvent);
    if (!eventInstrumentModel().canInstantiate(innerModel))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstanceFactory", "createNested",
                 "Nested event model %s not found. Make sure a bank containing the event has been loaded.\n",
                 IDText(eventInstrumentModel().mEvent).text);
        return ZIRK_OK;
    }
    ZIRK_TRY(EventInstance::create(mSystem, *innerModel, &mOuterEvent, &mInnerEvent));
    mInnerEvent->mInstrument = this;
    ZIRK_TRY(innerEventGroup()->setPaused(true));
    ZIRK_TRY(addGroupWithSubsampleStart(*mParent.group, *innerEventGroup()));
    ZIRK_TRY(mInnerEvent->refreshOutputRouting());
    mInnerEvent->callbacks().mReceiver = &mOuterEvent;
    ZIRK_TRY(mOuterEvent.mNestedEvents.pushBack(mInnerEvent.get()));
    ZIRK_TRY(mInnerEvent->fireCreatedCallback());
    ZIRK_TRY(linkParameters());
    return setupChannelFormat();
}

void EventInstrumentInstance::destroyInnerEvent()
{
    if (!mInnerEvent)
        return;
    mInnerEvent->mInstrument = nullptr;
    mInnerEvent->stop(StopMode_Immediate);
    mInnerEvent.reset();
}

// Parameters that the instrument itself automates don't follow the outer event.
ZIRK_RESULT EventInstrumentInstance::linkParameters()
{
    for (const EventInstrumentModel::ParameterValue &parameterValue : eventInstrumentModel().mParameterValues)
    {
        ParameterInstance *outer = mOuterEvent.findOwnParameter(parameterValue.parameter);
        ParameterInstance *inner = mInnerEvent->findOwnParameter(parameterValue.parameter);
        if (outer && inner && !inner->isLinked() && !mModel.hasCurvesOrModulators(parameterValue.index))
            ZIRK_TRY(inner->setLinkedParent(*outer));
    }
    return ZIRK_OK;
}

ZIRK::ChannelGroup *EventInstrumentInstance::innerEventGroup() const
{
    return mInnerEvent->masterTrack()->channelGroup();
}

// --- Start and stop. The base class calls startHook when the instrument starts.

ZIRK_RESULT EventInstrumentInstance::startHook(const InstrumentStart &requested)
{
    const InstrumentStart start = adjustLateStart(requested); // may start later, and further into the event
    ZIRK_TRY(cacheClocks());
    ZIRK_TRY(applyVolume());
    mStop = {start.stopClock, /*cutsOff*/ false};
    ZIRK_TRY(applyStop());
    ZIRK_TRY(resetProperty(PropertyIndex::Intensity));
    for (const EventInstrumentModel::ParameterValue &parameterValue : eventInstrumentModel().mParameterValues)
        ZIRK_TRY(resetProperty(parameterValue.index));
    ZIRK_TRY(innerEventGroup()->setPaused(false));
    const Ticks length = mInnerEvent->timeline().timelineModel().getLength();
    const Ticks startOffset =
        start.staysInSync ? mInnerEvent->timeline().positionAfterPlaying(start.offset) : start.offset;
    const Ticks position = addTicks(startOffset, saturate<uint64_t>(double(length) * start.offsetPercent * 0.01));
    // If the start offset lies after the end of the inner event's timeline, only sounds that last longer than the
    // timeline are heard. If there are none, mClocksPastEnd tells getEndTime how much too late the offset is.
    if (position > length && playbackSpeed() > 0)
    {
        const MixerRate rate = mCore.mRate;
        const ClockTime lateness = clocksBetween(requestedStart().startClock, start.startClock);
        mClocksPastEnd = std::min(rate.toExactClocks(double(position - length) / playbackSpeed()),
                                  rate.toExactClocks(double(requestedStart().offset)) + double(lateness)) +
                         missedFraction();
    }
    ZIRK_TRY(mInnerEvent->seekTo(position));
    // The requested start may be a fraction of a sample later than startClock. The timeline only gets this fraction if
    // the start was not moved, and at normal speed.
    if (start.startClock == requested.startClock && playbackSpeed() == 1)
        mInnerEvent->timeline().mStartFraction =
            start.startFraction + saturate<uint32_t>(start.samplesAfterStart * kTicksPerSecond + 0.5);
    ZIRK_TRY(mInnerEvent->start());
    mInnerStart = mInnerEvent->timeline().startClock();
    // Only the time that was missed counts for sounds that have begun by then. An offset of the instrument itself
    // leaves out the beginning of the event.
    const bool isMissedTime = start.staysInSync && position > 0 && position == start.offset && ownStartOffset() == 0 &&
                              start.offsetPercent == 0;
    if (isMissedTime && position >= length)
        ZIRK_TRY(mInnerEvent->triggers().continueSoundsAfterEnd());
    updateClocksPastEnd();
    return ZIRK_OK;
}

double EventInstrumentInstance::missedFraction() const
{
    const InstrumentStart &start = requestedStart();
    return double(mCore.mRate.toClocks(start.offset)) - start.samplesAfterStart -
           mCore.mRate.toExactClocks(double(start.offset) - lostOffsetFraction() / playbackSpeed());
}

// How fast the inner event's clock runs, relative to the clock of the group into which the event plays.
float EventInstrumentInstance::playbackSpeed() const
{
    return mInnerEvent ? mInnerEvent->masterTrack()->getFinalPitch() : getPitch();
}

bool EventInstrumentInstance::isPlaying()
{
    return mInnerEvent && mInnerEvent->isTimelineActive();
}

void EventInstrumentInstance::stopNow()
{
    if (mInnerEvent)
        mInnerEvent->stop(StopMode_AllowFadeOut);
}

ZIRK_RESULT EventInstrumentInstance::cacheClocks()
{
    updateClocksPastEnd();
    return mInnerEvent ? innerEventGroup()->getDSPClock(&mInnerClock, &mParentClock) : ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::scheduleUpTo(ClockTime clock)
{
    // A little later, so that an end at exactly that clock is found.
    return mInnerEvent ? mInnerEvent->scheduleUpTo(innerClock().fromOuter(clock) + kClockTolerance) : ZIRK_OK;
}

// If the stop isn't a cut, the inner event plays to its own end. From the stop on, it may end by itself even if its
// model says that it never ends.
ZIRK_RESULT EventInstrumentInstance::applyStop()
{
    if (!mInnerEvent)
        return ZIRK_OK;
    const ClockTime cut = innerClock().fromOuter(mStop.requestedClock);
    mInnerEvent->timeline().mEventCutClock =
        mStop.isCut ? cut - std::min(cut, kClockTolerance) : TimelineInstance::kNeverCut;
    ZIRK_TRY(scheduleFadeBeforeCut());
    return innerEventGroup()->setDelay(mStart, mStop.cutClock(), /*stopchannels*/ true);
}

ZIRK_RESULT EventInstrumentInstance::undoStop(ClockTime)
{
    ZIRK_TRY(applyStop());
    return applyVolume(); // removes the fade-out before the cut
}

// An event that ends by itself before the cut needs no fade-out. A release may follow its end.
ZIRK_RESULT EventInstrumentInstance::scheduleFadeBeforeCut()
{
    const ClockTime cut = mStop.cutClock();
    if (!cut)
        return ZIRK_OK;
    if (mInnerEvent->isTimelineActive() && scheduleUpTo(cut) == ZIRK_OK &&
        !mInnerEvent->triggers().timeLocked().hasRelease())
        if (const EndTime end = mInnerEvent->getEndTime();
            end.state == EndTime::Known && end.clock <= innerClock().fromOuter(cut))
            return ZIRK_OK;
    return innerEventGroup()->setFadePointRamp(cut, /*volume*/ 0);
}

// The successor continues the same sound, unless it starts the inner event from its beginning (at offset 0). Moves the
// fade-out, which would end at the cut, so that it begins there. The event then fades out while the successor fades in.
ZIRK_RESULT EventInstrumentInstance::crossfadeIntoSuccessor(const InstrumentModel *, Ticks successorOffset)
{
    const ClockTime cut = mStop.cutClock();
    if (!mInnerEvent || !cut || successorOffset == 0)
        return ZIRK_OK;
    ZIRK_TRY(innerEventGroup()->removeFadePoints(cut - std::min(cut, kFadeClocks), cut));
    mStop.clock += kFadeClocks;
    ZIRK_TRY(applyStop());
    // Instruments that begin after the cut are played by the successor.
    for (InstrumentInstanceManager &instruments : mInnerEvent->triggers().managers())
        instruments.cancelStartsFrom(innerClock().fromOuter(cut));
    return ZIRK_OK;
}

// Sounds that last longer than the inner event's timeline may not be over yet; see Triggers::continueSoundsAfterEnd.
void EventInstrumentInstance::updateClocksPastEnd()
{
    if (!mInnerEvent || mClocksPastEnd <= 0 || mInnerEvent->triggers().triggered().instances().isEmpty())
        return;
    const EndTime soundsEnd = mInnerEvent->triggers().triggered().getEndTime();
    const double clocksPastEnd = double(mInnerStart) - soundsEnd.exactClock();
    if (soundsEnd.state == EndTime::Known && clocksPastEnd > 0) // all of them are over, too
        mClocksPastEnd = std::min(mClocksPastEnd, missedFraction() + clocksPastEnd / playbackSpeed());
    else if (soundsEnd.state != EndTime::Unknown)
        mClocksPastEnd = 0;
}

// Returns when the inner event ends, whether it is cut off or ends by itself.
EndTime EventInstrumentInstance::getEndTime()
{
    if (!mInnerEvent)
        return {EndTime::Known, mParentClock};
    if (mStop.isCut)
        return {EndTime::Known, mStop.clock};
    EndTime end = mInnerEvent->getEndTime();
    if (end.state != EndTime::Known)
        return end;
    const GroupClock inner = innerClock();
    if (mClocksPastEnd > 0 && (double(end.clock) <= inner.now || inner.speed <= 0))
        return {EndTime::Known, mStart, -mClocksPastEnd}; // the start offset lies after the inner event's end
    // `samplesAfterClock` is below 0 if the last sound was loaded only after its end.
    const double missedClocks = inner.speed == 1 ? end.samplesAfterClock : std::min(end.samplesAfterClock, 0.0);
    const double endClock = inner.toOuter(std::max(double(end.clock), inner.now) + missedClocks);
    return inner.speed == 1 ? EndTime::at(endClock) : EndTime{EndTime::Known, GroupClock::round(endClock)};
}

// --- Releases. After a stop, modulators or conditions of the inner event decide when the inner event ends.

bool EventInstrumentInstance::hasNestedEventRelease() const
{
    return mInnerEvent && mInnerEvent->modulatorManager().anyModulatorHasRelease();
}

bool EventInstrumentInstance::stopsByConditions() const
{
    return mInnerEvent && mInnerEvent->eventModel().mFlags & EventModel::StopsByConditions;
}

// Called when the instrument is stopped at `clock`. Modulators or conditions of the inner event then end that event.
ZIRK_RESULT EventInstrumentInstance::releaseNestedEvent(ClockTime clock)
{
    if (!mInnerEvent)
        return ZIRK_OK;
    return mInnerEvent->instrumentStopped(std::max(mInnerEvent->clock(), innerClock().fromOuter(clock)));
}

bool EventInstrumentInstance::cancelNestedEventRelease(ClockTime clock)
{
    return !mInnerEvent || mInnerEvent->modulatorManager().cancelStop(innerClock().fromOuter(clock));
}

bool EventInstrumentInstance::isReleaseFinished() const
{
    return !mInnerEvent || (mInnerEvent->modulatorManager().allModulatorsFinished() && !isInnerReleasing());
}

// --- The outer event ends.

bool EventInstrumentInstance::isOuterReleaseOver() const
{
    // The innermost part that was stopped decides: this instrument, a playlist around it, or the outer event.
    for (const SoundInstrumentInstance *instrument = this; instrument; instrument = instrument->parentPlaylist())
        if (instrument->state() == State::Releasing || instrument->state() == State::Idle)
            return instrument->state() == State::Idle || instrument->haveModulatorsFinished();
    return mOuterEvent.state() != EventInstance::State::Releasing || mOuterEvent.isReleaseOver();
}

bool EventInstrumentInstance::isInnerReleasing() const
{
    return mInnerEvent && mInnerEvent->state() == EventInstance::State::Releasing;
}

bool EventInstrumentInstance::hasReleaseAtEnd() const
{
    return SoundInstrumentInstance::hasReleaseAtEnd() || (mInnerEvent && mInnerEvent->hasRelease());
}

ZIRK_RESULT EventInstrumentInstance::releaseAtEnd()
{
    ZIRK_TRY(SoundInstrumentInstance::releaseAtEnd());
    return mInnerEvent && mInnerEvent->hasRelease() ? mInnerEvent->stop(StopMode_AllowFadeOut) : ZIRK_OK;
}

bool EventInstrumentInstance::isReleasing() const
{
    return SoundInstrumentInstance::isReleasing() || isInnerReleasing();
}

ZIRK_RESULT EventInstrumentInstance::fadeOut(bool exceptReleasing)
{
    if (!mInnerEvent || (exceptReleasing && isReleasing()))
        return ZIRK_OK;
    return mInnerEvent->stop(StopMode_Quick); // the event's effect tails are still heard, like those of the outer event
}

// --- Settings.

ZIRK_RESULT EventInstrumentInstance::applyPitch()
{
    if (!mInnerEvent)
        return ZIRK_OK;
    ZIRK_TRY(mInnerEvent->masterTrack()->setInstrumentPitch(getPitch()));
    // At the new pitch, the inner event may no longer end before a planned cut. It then needs a fade-out.
    return mStop.cutClock() > mParentClock + kFadeClocks ? applyStop() : ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::applyVolume()
{
    if (!mInnerEvent)
        return ZIRK_OK;
    ZIRK_TRY(mInnerEvent->masterTrack()->setInstrumentVolume(volume()));
    ZIRK_TRY(applyVolumeTo(*innerEventGroup()));
    return scheduleFadeBeforeCut();
}

ZIRK_RESULT EventInstrumentInstance::set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes)
{
    if (!mInnerEvent)
        return ZIRK_OK;
    mInnerEvent->position().setAttributes(attributes);
    mInnerEvent->position().setListenerMask(mOuterEvent.position().state().listenerMask);
    return ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::setMixMatrix(float *matrix, int outChannels, int inChannels)
{
    return mInnerEvent ? innerEventGroup()->setMixMatrix(matrix, outChannels, inChannels, inChannels) : ZIRK_OK;
}

// Called when a property has changed that only instruments of this kind have: the intensity of a snapshot, or the value
// that the instrument gives to a parameter of the inner event.
ZIRK_RESULT EventInstrumentInstance::onOwnPropertyChanged(uint32_t index, ClockTime, float value)
{
    if (!mInnerEvent)
        return ZIRK_OK;
    if (index == PropertyIndex::Intensity)
        return mInnerEvent->mSnapshot ? mInnerEvent->mSnapshot->setIntensity(value) : ZIRK_OK;
    for (const EventInstrumentModel::ParameterValue &parameterValue : eventInstrumentModel().mParameterValues)
        if (parameterValue.index == index)
        {
            ParameterInstance *parameter = mInnerEvent->findOwnParameter(parameterValue.parameter);
            return parameter && !parameter->isLinked() ? parameter->setValue(/*ignoreSeekSpeed*/ false, value)
                                                       : ZIRK_OK;
        }
    ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
}

// --- Live update

ZIRK_RESULT EventInstrumentInstance::moveToGroup(ZIRK::ChannelGroup &group)
{
    return mInnerEvent ? mInnerEvent->moveToGroup(group) : ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(SoundInstrumentInstance::hotswapModels(lookup));
    const EventInstrumentModel *oldModel = lookup.oldVersion(eventInstrumentModel());
    if (oldModel && oldModel->mEvent != eventInstrumentModel().mEvent)
        result.note(replaceInnerEvent());
    else if (mInnerEvent)
        result.note(mInnerEvent->hotswapModels(lookup));
    if (!oldModel || !mInnerEvent)
        return result;
    result.note(resetProperty(PropertyIndex::Intensity));
    for (const EventInstrumentModel::ParameterValue &parameterValue : eventInstrumentModel().mParameterValues)
    {
        ParameterInstance *inner = mInnerEvent->findOwnParameter(parameterValue.parameter);
        if (inner && mModel.hasCurvesOrModulators(parameterValue.index))
            inner->clearLinkedParent();
        if (!inner || !inner->isLinked())
            result.note(reapplyProperty(parameterValue.index));
    }
    result.note(linkParameters());
    return result;
}

// The new event begins where the old one is cut off, and ends where the old one was to end.
ZIRK_RESULT EventInstrumentInstance::replaceInnerEvent()
{
    destroyInnerEvent();
    if (eventInstrumentModel().mEvent)
        ZIRK_TRY(createInnerEvent());
    if (!mInnerEvent)
        return ZIRK_OK;
    ZIRK_TRY(applyPitch());
    const PlannedStop stop = mStop;
    mStart = std::max(mStart, mParentClock);
    ZIRK_TRY(startHook({.startClock = mStart}));
    mStop = stop;
    return applyStop();
}
