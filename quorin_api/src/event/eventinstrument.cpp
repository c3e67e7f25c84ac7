#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

#include <cmath>

ZIRK_RESULT EventInstrumentInstance::createInner(PlaybackSystem &system, EventInstance &event,
                                                 const EventInstrumentModel &model, ZIRK::ChannelGroup &parent,
                                                 Owned<EventInstance> *result)
{
    ZIRK_ASSERT_TEXT(model.mEvent, "instrument->event().isValid()", ZIRK_ERR_INTERNAL_FAULT);
    EventModel *inner = system.mLookup->find(model.mEvent);
    if (!model.canInstantiate(inner))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstanceFactory", "createNested",
                 "Nested event model %s not found. Make sure a bank containing the event has been loaded.\n",
                 IDText(model.mEvent).text);
        return ZIRK_OK;
    }
    Owned<EventInstance> made;
    ZIRK_TRY(EventInstance::create(system, *inner, &event, &made));
    ZIRK::ChannelGroup *group = made->masterTrack()->channelGroup();
    ZIRK_TRY(group->setPaused(true));
    ZIRK_TRY(addGroupWithSubsampleStart(parent, *group));
    ZIRK_TRY(made->refreshOutputRouting());
    made->assignOwner(&event);
    ZIRK_TRY(event.mNestedEvents.pushBack(made.get()));
    ZIRK_TRY(made->fireCreatedCallback());
    *result = std::move(made);
    return ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::create(PlaybackSystem &system, EventInstance &event,
                                            const EventInstrumentModel &model, const InstrumentPlace &place,
                                            Owned<InstrumentInstance> *instance)
{
    Owned<EventInstance> made;
    ZIRK_TRY(createInner(system, event, model, *place.group, &made));
    if (!made)
        return ZIRK_OK;
    auto instrument = make<EventInstrumentInstance>(system, event, model, place, std::move(made));
    ZIRK_ASSERT_TEXT(instrument, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(instrument->linkParameters());
    ZIRK_TRY(instrument->attachAutoPitchParameter());
    ZIRK_TRY(instrument->setupChannelFormat());
    *instance = std::move(instrument);
    return ZIRK_OK;
}

EventInstrumentInstance::EventInstrumentInstance(PlaybackSystem &system, EventInstance &event,
                                                 const EventInstrumentModel &model, const InstrumentPlace &place,
                                                 Owned<EventInstance> inner)
    : SoundInstrumentInstance(system, event, model, place), mSystem(system), mEvent(event), mInner(std::move(inner))
{
    mInner->mInstrument = this;
}

EventInstrumentInstance::~EventInstrumentInstance()
{
    if (!mInner)
        return;
    mInner->mInstrument = nullptr;
    mInner->stop(StopMode_Immediate);
}

// The inner event's parameters follow those of the outer one, unless the instrument automates them itself.
ZIRK_RESULT EventInstrumentInstance::linkParameters()
{
    for (const EventInstrumentModel::ParameterValue &each : eventInstrument().mParameterValues)
    {
        ParameterInstance *outer = mEvent.findParameter(each.parameter);
        ParameterInstance *inner = mInner->findParameter(each.parameter);
        if (outer && inner && !inner->isLinked() && !mModel.hasInputs(each.index))
            ZIRK_TRY(inner->setLinkedParent(*outer));
    }
    return ZIRK_OK;
}

ZIRK::ChannelGroup *EventInstrumentInstance::innerGroup() const
{
    return mInner->masterTrack()->channelGroup();
}

// --- Start and stop.

ZIRK_RESULT EventInstrumentInstance::startHook(const InstrumentStart &wanted)
{
    if (!mInner)
        return ZIRK_OK;
    const InstrumentStart start = catchUp(wanted);
    ZIRK_TRY(updateClocks());
    ZIRK_TRY(applyVolume());
    ZIRK_TRY(mInner->setDelay(start.start, start.stop, false));
    ZIRK_TRY(resetProperty(PropertyIndex::Intensity));
    for (const EventInstrumentModel::ParameterValue &each : eventInstrument().mParameterValues)
        ZIRK_TRY(resetProperty(each.index));
    ZIRK_TRY(innerGroup()->setPaused(false));
    const Ticks length = mInner->timeline().timelineModel().getLength();
    const Ticks passed = start.keepsTime ? mInner->timeline().positionAfter(start.offset) : start.offset;
    const Ticks place = addTicks(passed, saturate<uint64_t>(double(length) * start.percent * 0.01));
    if (place > length && pace() > 0)
        mClocksPastEnd =
            double(mCore.mRate.toClocks(std::min(Ticks(double(place - length) / pace()), wantedStart().offset)));
    ZIRK_TRY(mInner->seekTo(place));
    if (start.start == wanted.start && pace() == 1)
        mInner->timeline().mStartRemainder = start.placeRemainder + uint32_t(start.remainder * kTicksPerSecond + 0.5);
    return mInner->start();
}

float EventInstrumentInstance::pace() const
{
    return mInner ? mInner->masterTrack()->getFinalPitch() : getPitch();
}

bool EventInstrumentInstance::isPlaying()
{
    return mInner && mInner->isTimelineActive();
}

void EventInstrumentInstance::stopNow()
{
    if (mInner)
        mInner->stop(StopMode_AllowFadeOut);
}

ZIRK_RESULT EventInstrumentInstance::updateClocks()
{
    return mInner ? innerGroup()->getDSPClock(&mInnerClock, &mNow) : ZIRK_OK;
}

ClockTime EventInstrumentInstance::getStopTime() const
{
    ClockTime end = 0;
    if (mInner)
        innerGroup()->getDelay(nullptr, &end);
    return end;
}

ZIRK_RESULT EventInstrumentInstance::setStopTime(ClockTime clock, bool immediate)
{
    if (!mInner)
        return ZIRK_OK;
    ClockTime start, end;
    ZIRK_TRY(innerGroup()->getDelay(&start, &end));
    if (end && end <= clock)
        return ZIRK_OK;
    const bool cut = immediate || mModel.mFlags & InstrumentModel::Cut;
    const ClockTime stop = cut ? feasibleCutClock(clock) : clock; // a late cut fades out while the successor plays
    return mInner->setDelay(start, std::max(stop, start + 1), cut, stop > clock ? kFadeClocks : 0);
}

bool EventInstrumentInstance::cancelStop(ClockTime clock)
{
    if (!mInner || !mInner->cancelStop(clock))
        return false;
    mState = State::Playing;
    return applyVolume() == ZIRK_OK;
}

EndTime EventInstrumentInstance::getEndTime()
{
    if (!mInner)
        return {EndTime::Known, mNow};
    if (const ClockTime stop = getStopTime())
        return {EndTime::Known, stop};
    EndTime end = mInner->getEndTime();
    if (end.state != EndTime::Known)
        return end;
    const double left = pace() > 0 ? double(clocksBetween(mInnerClock, end.clock)) / pace() : 0;
    if (left == 0 && mClocksPastEnd > 0)
        return {EndTime::Known, mStart, -mClocksPastEnd};
    const double time = double(std::max(mStart, mNow)) + left;
    return pace() == 1 ? EndTime::at(time + end.remainder) : EndTime{EndTime::Known, saturate<uint64_t>(time + 0.5)};
}

// --- Releases. Modulators or conditions of the inner event bring it to its end.

bool EventInstrumentInstance::hasOwnRelease() const
{
    return mInner && mInner->eventModulators().anyModulatorHasRelease();
}

bool EventInstrumentInstance::needsOwnRelease() const
{
    return mInner && mInner->eventModel().mFlags & EventModel::StopsByConditions;
}

ZIRK_RESULT EventInstrumentInstance::release(ClockTime clock)
{
    if (!mInner)
        return ZIRK_OK;
    return mInner->instrumentStopped(std::max(mInner->clock(), saturate<ClockTime>(mInner->clockAt(clock) + 0.5)));
}

// A stop by conditions can't be cancelled.
bool EventInstrumentInstance::cancelOwnRelease(ClockTime clock)
{
    return !mInner ||
           (!needsOwnRelease() && mInner->eventModulators().cancelStop(saturate<ClockTime>(mInner->clockAt(clock))));
}

bool EventInstrumentInstance::isReleaseFinished() const
{
    return !mInner || (mInner->eventModulators().allModulatorsFinished() && !isInnerReleasing());
}

// --- The outer event ends.

bool EventInstrumentInstance::isReleaseOver() const
{
    for (const SoundInstrumentInstance *each = this; each; each = each->playlistAround())
        if (each->state() == State::Releasing || each->state() == State::Idle)
            return each->state() == State::Idle || each->haveModulatorsFinished();
    return mEvent.state() != EventInstance::State::Releasing || mEvent.isReleaseOver();
}

bool EventInstrumentInstance::isInnerReleasing() const
{
    return mInner && mInner->state() == EventInstance::State::Releasing;
}

bool EventInstrumentInstance::hasReleaseAtEnd() const
{
    return SoundInstrumentInstance::hasReleaseAtEnd() || (mInner && mInner->hasRelease());
}

ZIRK_RESULT EventInstrumentInstance::releaseAtEnd()
{
    ZIRK_TRY(SoundInstrumentInstance::releaseAtEnd());
    return mInner && mInner->hasRelease() ? mInner->stop(StopMode_AllowFadeOut) : ZIRK_OK;
}

bool EventInstrumentInstance::isReleasing() const
{
    return SoundInstrumentInstance::isReleasing() || isInnerReleasing();
}

ZIRK_RESULT EventInstrumentInstance::fadeOut(bool sparesReleases)
{
    if (!mInner || (sparesReleases && isReleasing()))
        return ZIRK_OK;
    return mInner->stop(StopMode_Quick); // the event's effect tails are still heard, like those of the outer event
}

// --- Settings.

ZIRK_RESULT EventInstrumentInstance::applyPitch()
{
    return mInner ? mInner->masterTrack()->setAutomationPitchFromEvent(getPitch()) : ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::applyVolume()
{
    if (!mInner)
        return ZIRK_OK;
    ZIRK_TRY(mInner->masterTrack()->setAutomationVolumeFromEvent(volume()));
    ZIRK_TRY(addVolumePoint(*innerGroup(), mVolumeTime, volume()));
    return mInner->fadeOutAtStop();
}

ZIRK_RESULT EventInstrumentInstance::set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes)
{
    if (!mInner)
        return ZIRK_OK;
    mInner->set3DAttributes(attributes);
    mInner->setListenerMask(mEvent.state3D().listenerMask);
    return ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::setMixMatrix(float *matrix, int outChannels, int inChannels)
{
    return mInner ? innerGroup()->setMixMatrix(matrix, outChannels, inChannels, inChannels) : ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::onOwnPropertyChanged(uint32_t index, ClockTime, float value)
{
    if (!mInner)
        return ZIRK_OK;
    if (index == PropertyIndex::Intensity)
        return mInner->setSnapshotIntensity(value);
    for (const EventInstrumentModel::ParameterValue &each : eventInstrument().mParameterValues)
        if (each.index == index)
        {
            ParameterInstance *parameter = mInner->findParameter(each.parameter);
            return parameter && !parameter->isLinked() ? parameter->setValue(false, value) : ZIRK_OK;
        }
    ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
}

// --- Live update

ZIRK_RESULT EventInstrumentInstance::moveTo(ZIRK::ChannelGroup &group)
{
    return mInner ? mInner->moveTo(group) : ZIRK_OK;
}

ZIRK_RESULT EventInstrumentInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(SoundInstrumentInstance::hotswapModels(lookup));
    const EventInstrumentModel *before = lookup.oldVersion(eventInstrument());
    if (before && before->mEvent != eventInstrument().mEvent)
        result.note(replaceInner());
    else if (mInner)
        result.note(mInner->hotswapModels(lookup));
    if (!before || !mInner)
        return result;
    result.note(resetProperty(PropertyIndex::Intensity));
    for (const EventInstrumentModel::ParameterValue &each : eventInstrument().mParameterValues)
    {
        ParameterInstance *inner = mInner->findParameter(each.parameter);
        if (inner && mModel.hasInputs(each.index))
            inner->clearLinkedParent();
        if (!inner || !inner->isLinked())
            result.note(reapplyProperty(each.index));
    }
    result.note(linkParameters());
    return result;
}

// The new event begins where the old one is cut off, and ends where the old one was to end.
ZIRK_RESULT EventInstrumentInstance::replaceInner()
{
    const ClockTime cut = getStopTime(), stop = mInner ? mInner->stopDelayClock() : 0;
    if (mInner)
    {
        mInner->mInstrument = nullptr;
        mInner->stop(StopMode_Immediate);
        mInner.reset();
    }
    if (eventInstrument().mEvent)
        ZIRK_TRY(createInner(mSystem, mEvent, eventInstrument(), *mPlace.group, &mInner));
    if (!mInner)
        return ZIRK_OK;
    mInner->mInstrument = this;
    ZIRK_TRY(linkParameters());
    ZIRK_TRY(setupChannelFormat());
    ZIRK_TRY(applyPitch());
    ZIRK_TRY(startHook({.start = std::max(mStart, mNow), .stop = stop}));
    return cut ? setStopTime(cut, true) : ZIRK_OK;
}
