// mTarget in the instrument's model is the ID of the event or parameter that the command changes.
#include "event/commandinstrument.h"
#include "event/eventcontainer.h"
#include "event/playbacksystem.h"
#include "model/registry.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

#include <cmath>

// An event with this many instances isn't started again. An event that starts itself would otherwise fill the memory.
constexpr int kMaxInstances = 100;

CommandInstrumentInstance::CommandInstrumentInstance(PlaybackSystem &system, EventInstance &event,
                                                     const CommandInstrumentModel &model)
    : InstrumentInstance(system, event, model), mSystem(system), mEventInstance(event)
{
}

// Called when the value that the command sets, or adds to the parameter, has changed.
ZIRK_RESULT CommandInstrumentInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    if (index != PropertyIndex::Value)
        return ZIRK_OK;
    mValue = value;
    const bool isSetCommand = commandModel().mCommand == CommandInstrumentModel::SetParameter;
    if (!isSetCommand && commandModel().mCommand != CommandInstrumentModel::IncrementParameter)
        return ZIRK_OK;
    const ParameterInstance *parameter = mEventInstance.findParameterByModel(commandModel().mTarget);
    if (!parameter || !(parameter->parameterModel().mFlags & ParameterModel::Discrete))
        return ZIRK_OK;
    // Rounds the value to a whole number, so that each whole number gets an equal part of the range from `lowest` to
    // `highest`. For an increment, this is the range of possible changes.
    const float minimum = parameter->parameterModel().mMinimum, maximum = parameter->parameterModel().mMaximum;
    const float lowest = isSetCommand ? minimum : minimum - maximum,
                highest = isSetCommand ? maximum : maximum - minimum;
    const float fraction = highest > lowest ? (value - lowest) / (highest - lowest) : 0;
    mValue = std::min(highest, std::floor(lowest + fraction * (highest - lowest + 1)));
    return ZIRK_OK;
}

// Called in each pass. Executes the command once, when its time has come.
ZIRK_RESULT CommandInstrumentInstance::updateHook(ClockTime now, ClockTime)
{
    // Before a playlist begins, its clock may already have the value mStart. So the event's clock is checked, too.
    if (mHasExecuted || now < mStart || mStartOnEventClock >= mEventInstance.timeline().playedUpTo())
        return ZIRK_OK;
    mHasExecuted = true;
    return execute();
}

ZIRK_RESULT CommandInstrumentInstance::execute()
{
    ParameterInstance *parameter = mEventInstance.findParameterByModel(commandModel().mTarget);
    switch (commandModel().mCommand)
    {
    case CommandInstrumentModel::StopEvent:
        return stopEvents(StopMode_AllowFadeOut);
    case CommandInstrumentModel::StopEventImmediately:
        return stopEvents(StopMode_AtNextUpdate);
    case CommandInstrumentModel::SetParameter:
        return parameter ? parameter->setValue(/*ignoreSeekSpeed*/ false, mValue) : ZIRK_OK;
    case CommandInstrumentModel::IncrementParameter:
        return parameter ? parameter->setValue(/*ignoreSeekSpeed*/ false, parameter->value() + mValue) : ZIRK_OK;
    default:
        return startEvent();
    }
}

// Stops all instances of the target event, except nested ones.
ZIRK_RESULT CommandInstrumentInstance::stopEvents(StopMode mode)
{
    EventContainer *container = mSystem.findContainer(commandModel().mTarget);
    LocalArray<EventInstance *, 64> eventsToStop; // copied, because the host may start other events in callbacks
    if (container)
        for (EventInstance *event : container->mInstances)
            if (!event->isStopped() && !event->parentEvent()) // nested events are stopped by their parent's instrument
                ZIRK_TRY(eventsToStop.pushBack(event));
    FirstFailure result;
    for (EventInstance *event : eventsToStop)
        result.note(event->stop(mode));
    return result;
}

// Starts a new instance of the target event, at the position of the event that contains this instrument.
ZIRK_RESULT CommandInstrumentInstance::startEvent()
{
    const EventContainer *container = mSystem.findContainer(commandModel().mTarget);
    if (container && container->mInstances.count() >= kMaxInstances)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "CommandInstrumentInstance", "updateHook",
                 "%d instances of event already playing; ignoring Start Event command instrument\n", kMaxInstances);
        return ZIRK_OK;
    }
    EventModel *model = mSystem.mLookup->find(Ref<EventModel>(commandModel().mTarget));
    if (!model)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstanceFactory", "createCommand",
                 "Start command event model %s not found. Make sure a bank containing the event has been loaded.\n",
                 IDText(commandModel().mTarget).text);
        return ZIRK_OK;
    }
    EventInstance *newEvent;
    ZIRK_TRY(mSystem.createEventInstance(commandModel().mTarget, &newEvent));
    newEvent->release(); // the event plays to its end without an owner
    newEvent->position().setAttributes(mEventInstance.position().state().attributes);
    newEvent->position().setListenerMask(mEventInstance.position().state().listenerMask);
    // Before the event starts, callbacks tell the host about the event. If the host stops the event in such a callback,
    // the event is removed from this list, and doesn't start.
    mSystem.mDeferredStarts.pushBack(newEvent);
    if (mSystem.mObserver)
        ZIRK_TRY(mSystem.mObserver->onEventStarted(*newEvent, mEventInstance));
    if (!(model->mFlags & EventModel::NoPreload))
        ZIRK_TRY(newEvent->preloadSoundData());
    return DeferredStarts::unlink(newEvent) ? newEvent->start() : ZIRK_OK;
}
