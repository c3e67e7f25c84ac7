// The functions of an event instance that a host can call. The exported methods at the end of this file run the
// commands and getters above them, see api/call.h.
//
// startForHost(), keyOffForHost() and seekForHost() take effect only when all calls of the same frame are executed. So
// the order in which the host sets parameters and starts an event doesn't matter.
#include "api/attributes.h"
#include "api/initialstate.h"
#include "api/parametercommands.h"
#include "capture/asynccommandplayback.h"
#include "model/timeline.h"
#include "playback/bus.h"

#include <cfloat>
#include <cmath>

using Shadow = ShadowEventInstance;

namespace
{
// --- Playing

// A start or stop is pending until an update pass has executed the command. Meanwhile, getPlaybackState() returns the
// state to which the pending commands will lead.
struct Start : Command<"EventInstance::start">
{
    static constexpr ReplayRole kRole = ReplayRole::Start;
    ZIRK_RESULT onCall(Shadow &shadow)
    {
        shadow.mWasLastCallStart = true;
        ++shadow.mPendingStartsAndStops.count;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Shadow &shadow);
};

struct Stop : Command<"EventInstance::stop">
{
    uint32_t mode; // a ZIRK_QUORIN_STOP_MODE

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        shadow.mWasLastCallStart = false;
        ++shadow.mPendingStartsAndStops.count;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Shadow &shadow);
};

// Executes a pending call of the host: calls `step` with the playing instance. Afterwards, the call no longer counts as
// pending. If `step` leads to a callback of the host, `executing` makes the getters return the new state in this
// callback.
template <class Step> ZIRK_RESULT executePending(Shadow &shadow, Step step)
{
    Manager &manager = shadow.description().manager();
    const uint32_t handle = shadow.mHandle; // a copy, because `shadow` may be deleted in a callback
    ++shadow.mPendingStartsAndStops.executing;
    const ZIRK_RESULT result = shadow.playingInstance() ? step(*shadow.playingInstance()) : ZIRK_ERR_BAD_HANDLE;
    const AsyncManager::EngineAndApiLockScope lock(*manager.mAsyncManager);
    if (Shadow *remaining = findObject<Shadow>(handle))
    {
        --remaining->mPendingStartsAndStops.executing;
        --remaining->mPendingStartsAndStops.count;
    }
    return result;
}

ZIRK_RESULT Start::onUpdate(Shadow &shadow)
{
    return executePending(shadow, [](EventInstance &event) { return event.startForHost(); });
}

ZIRK_RESULT Stop::onUpdate(Shadow &shadow)
{
    const StopMode stopMode = mode == ZIRK_QUORIN_STOP_ALLOWFADEOUT ? StopMode_AllowFadeOut : StopMode_Immediate;
    return executePending(shadow, [stopMode](EventInstance &event) { return event.stop(stopMode); });
}

struct Release : Command<"EventInstance::release">
{
    static constexpr ReplayRole kRole = ReplayRole::Release;
    ZIRK_RESULT onCall(Shadow &) { return ZIRK_OK; } // only refuses an invalid handle
    ZIRK_RESULT onUpdate(EventInstance &event)
    {
        event.release();
        return ZIRK_OK;
    }
};

// Lets the timeline continue after a sustain point.
struct KeyOff : Command<"EventInstance::keyOff">
{
    ZIRK_RESULT onCall(Shadow &shadow)
    {
        const TimelineModel *timeline = shadow.description().timeline();
        ZIRK_ASSERT_TEXT(timeline, "timeline != 0", ZIRK_ERR_INTERNAL_FAULT);
        return timeline->mSustainPoints.isEmpty() ? ZIRK_ERR_NOT_FOUND : ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(EventInstance &event) { return event.keyOffForHost(); }
};

struct SetPaused : Command<"EventInstance::setPaused">
{
    bool paused;

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        shadow.mIsPaused = paused;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(EventInstance &event) { return event.setPaused(paused); }
};

struct SetTimelinePosition : Command<"EventInstance::setTimelinePosition">
{
    int position; // in ms

    ZIRK_RESULT onCall(Shadow &) { return ZIRK_OK; } // only refuses an invalid handle
    ZIRK_RESULT onUpdate(EventInstance &event) { return event.seekForHost(Ticks(std::max(position, 0)) * kTicksPerMs); }
};

// --- Sound

struct SetVolume : Command<"EventInstance::setVolume">
{
    float volume;

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        ZIRK_REQUIRE(std::isfinite(volume), ZIRK_ERR_BAD_FLOAT);
        shadow.mVolume = volume;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(EventInstance &event) { return event.setVolume(volume); }
};

struct SetPitch : Command<"EventInstance::setPitch">
{
    float pitch;

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        ZIRK_REQUIRE(std::isfinite(pitch), ZIRK_ERR_BAD_FLOAT);
        ZIRK_ASSERT_TEXT(pitch >= 0 && pitch < FLT_MAX, "pitch >= 0.0f && pitch < 3.402823466e+38F",
                         ZIRK_ERR_BAD_ARGUMENT);
        shadow.mPitch = pitch;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(EventInstance &event) { return event.setAPIPitch(pitch); }
};

struct SetReverbLevel : Command<"EventInstance::setReverbLevel">
{
    int index;   // of a reverb of the engine, 0 to 3
    float level; // linear gain

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        ZIRK_ASSERT(index >= 0 && index < 4, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_REQUIRE(std::isfinite(level), ZIRK_ERR_BAD_FLOAT);
        shadow.mReverbLevels[index] = level;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(EventInstance &event) { return event.setReverbLevel(index, level); }
};

struct SetProperty : Command<"EventInstance::setProperty">
{
    int index;   // a ZIRK_QUORIN_EVENT_PROPERTY
    float value; // -1 for the event's own value

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        ZIRK_REQUIRE(std::isfinite(value), ZIRK_ERR_BAD_FLOAT);
        ZIRK_ASSERT(0 <= index && index < ZIRK_QUORIN_EVENT_PROPERTY_MAX, ZIRK_ERR_BAD_ARGUMENT);
        if (index == ZIRK_QUORIN_EVENT_PROPERTY_CHANNELPRIORITY)
            ZIRK_ASSERT_TEXT((0 <= value && value <= 256) || int(value) == -1,
                             "(0 <= value && value <= 256) || (int)value == "
                             "ZIRK::EventInstance::CHANNEL_PRIORITY_USE_MODEL",
                             ZIRK_ERR_BAD_ARGUMENT);
        else
            ZIRK_ASSERT(value >= 0.0f || value == -1.0f, ZIRK_ERR_BAD_ARGUMENT);
        shadow.mProperties[index] = value;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(EventInstance &event) { return event.setProperty(index, value); }
};

// --- 3D

struct Set3DAttributes : Command<"EventInstance::set3DAttributes">
{
    ZIRK_3D_ATTRIBUTES attributes;

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        ZIRK_TRY(checkAttributes(attributes));
        shadow.m3DAttributes = attributes;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(EventInstance &event)
    {
        event.position().setAttributes(attributes);
        return ZIRK_OK;
    }
};

struct SetListenerMask : Command<"EventInstance::setListenerMask">
{
    uint32_t mask; // one bit for each listener that can hear the event

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        ZIRK_ASSERT(mask != 0, ZIRK_ERR_BAD_ARGUMENT);
        shadow.mListenerMask = mask;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(EventInstance &event)
    {
        event.position().setListenerMask(mask);
        return ZIRK_OK;
    }
};

// --- Parameters

// What the commands of parametercommands.h need to know of the parameters of an event instance.
struct EventParameters
{
    using Owner = Shadow;
    using ID = ZIRK_QUORIN_PARAMETER_ID;

    static uint32_t handleOf(const Shadow &shadow) { return shadow.mHandle; }
    static ZIRK_RESULT findID(Shadow &shadow, const char *name, ID *id)
    {
        const int index = shadow.description().findParameter(name);
        ZIRK_REQUIRE(index >= 0, ZIRK_ERR_NOT_FOUND);
        *id = shadow.description().parameterID(index);
        return ZIRK_OK;
    }
    // Gets the value that a label stands for, which is the index of the label.
    static ZIRK_RESULT getLabelValue(Shadow &shadow, ID id, const char *label, float *value)
    {
        const int index = shadow.description().findParameter(id);
        return index < 0 ? ZIRK_ERR_NOT_FOUND : shadow.mParameters[index].model->getLabelIndex(label, value);
    }
    static ZIRK_RESULT checkValue(Shadow &shadow, ID id, float value, const char *commandName)
    {
        return shadow.checkParameterChange(shadow.description().findParameter(id), value, commandName);
    }
    static ZIRK_RESULT storeValue(Shadow &shadow, ID id, float &value, const char *commandName)
    {
        return shadow.storeParameter(shadow.description().findParameter(id), value, commandName);
    }
    static ZIRK_RESULT applyInUpdatePass(Shadow &shadow, ID id, float value, bool ignoreSeekSpeed)
    {
        ZIRK_REQUIRE(shadow.playingInstance(), ZIRK_ERR_BAD_HANDLE);
        const int index = shadow.description().findParameter(id);
        ParameterInstance *parameter =
            index < 0 ? nullptr : shadow.playingInstance()->findParameterByModel(shadow.mParameters[index].model->mID);
        return parameter ? parameter->setValue(ignoreSeekSpeed, value) : ZIRK_OK;
    }
};
using SetByID = SetParameterByID<"EventInstance::setParameterByID", EventParameters>;
using SetByIDWithLabel = SetParameterByIDWithLabel<"EventInstance::setParameterByIDWithLabel", EventParameters>;
using SetByIDs = SetParametersByIDs<"EventInstance::setParametersByIDs", EventParameters>;
using SetByName = SetParameterByName<"EventInstance::setParameterByName", EventParameters>;
using SetByNameWithLabel = SetParameterByNameWithLabel<"EventInstance::setParameterByNameWithLabel", EventParameters>;

// --- Commands that only older captures contain. They set parameters by their index in the event, or by handles that
// belonged to the parameters.

// Returns the handle of a parameter. Creates the handle when a replay first asks for it.
ZIRK_RESULT getParameterHandle(Shadow &shadow, int index, uint32_t *handle)
{
    ShadowParameter &parameter = shadow.mParameters[index];
    if (!parameter.mHandle)
        ZIRK_TRY(shadow.description().manager().mHandles.add(parameter));
    *handle = parameter.mHandle;
    return ZIRK_OK;
}

// Fails if the event has no parameter with this index.
ZIRK_RESULT checkIndex(const Shadow &shadow, int index)
{
    ZIRK_ASSERT_TEXT(index >= 0 && index < shadow.mParameters.count(),
                     "index >= 0 && index < shadowInstance->getParameterCount()", ZIRK_ERR_BAD_ARGUMENT);
    return ZIRK_OK;
}

// Sets the parameter's value in the playing instance.
ZIRK_RESULT setPlayingParameter(const ShadowParameter &parameter, float value)
{
    EventInstance *event = parameter.instance->playingInstance();
    ZIRK_REQUIRE(event, ZIRK_ERR_BAD_HANDLE);
    ParameterInstance *playingParameter = event->findParameterByModel(parameter.model->mID);
    return playingParameter ? playingParameter->setValue(false, value) : ZIRK_OK; // false: uses the seek speed
}

struct GetParameter : Command<"EventInstance::getParameter", Kind::ParameterInstance>
{
    uint32_t parameter; // its handle
    Text<128> name;

    auto arguments() { return std::tie(name, parameter); }
    ZIRK_RESULT onCall(Shadow &shadow)
    {
        const int index = shadow.description().findParameter(name);
        return index < 0 ? ZIRK_ERR_NOT_FOUND : getParameterHandle(shadow, index, &parameter);
    }
};

struct GetParameterByIndex : Command<"EventInstance::getParameterByIndex", Kind::ParameterInstance>
{
    int index;
    uint32_t parameter; // its handle

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        ZIRK_TRY(checkIndex(shadow, index));
        return getParameterHandle(shadow, index, &parameter);
    }
};

struct SetParameterValue : Command<"ParameterInstance::setValue">
{
    float value;

    ZIRK_RESULT onCall(ShadowParameter &parameter)
    {
        ZIRK_REQUIRE(std::isfinite(value), ZIRK_ERR_BAD_FLOAT);
        const ParameterModel &model = *parameter.model;
        if (model.isReadOnly(/*includeGlobal*/ true))
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, CommandLogName(kName).text, "executeShadow",
                     "Parameter '%s' is Global or readonly\n", model.mName.text());
            return ZIRK_ERR_BAD_ARGUMENT;
        }
        parameter.value = value = model.clampValue(value);
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowParameter &parameter) { return setPlayingParameter(parameter, value); }
};

struct SetParameterValueByIndex : Command<"EventInstance::setParameterValueByIndex">
{
    int index;
    float value;

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        ZIRK_TRY(checkIndex(shadow, index));
        return shadow.storeParameter(index, value, kName);
    }
    ZIRK_RESULT onUpdate(Shadow &shadow) { return setPlayingParameter(shadow.mParameters[index], value); }
};

struct SetParameterValuesByIndices : Command<"EventInstance::setParameterValuesByIndices">
{
    ParameterList<int32_t> parameters;

    ZIRK_RESULT onCall(Shadow &shadow)
    {
        // These calls may also set global and read-only parameters. Otherwise one of them would cost all others their
        // values.
        for (const auto &[index, value] : parameters)
            if (index != -1) // -1 means: skip this value
            {
                ZIRK_REQUIRE(std::isfinite(value), ZIRK_ERR_BAD_FLOAT);
                ZIRK_TRY(checkIndex(shadow, index));
            }
        for (auto &[index, value] : parameters)
            if (index != -1)
                shadow.mParameters[index].value = value = shadow.mParameters[index].model->clampValue(value);
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Shadow &shadow)
    {
        for (const auto &[index, value] : parameters)
            if (index != -1)
                ZIRK_TRY(setPlayingParameter(shadow.mParameters[index], value));
        return ZIRK_OK;
    }
};

// --- Getters

// These two commands only record the call of a getter in a capture.
struct GetDescription : Command<"EventInstance::getDescription">
{
    uint32_t description; // its handle
};
struct GetChannelGroup : Command<"EventInstance::getChannelGroup">
{
    const void *group;
};

ZIRK_RESULT getDescription(Shadow &shadow, Quorin::EventDescription *&description)
{
    const uint32_t handle = shadow.description().mHandle;
    description = hostPointerOf<Quorin::EventDescription>(handle);
    return addToCaptures<GetDescription>(shadow.mHandle, handle);
}

ZIRK_RESULT getChannelGroup(Shadow &shadow, ZIRK::ChannelGroup *&group)
{
    ZIRK_REQUIRE(shadow.playingInstance(), ZIRK_ERR_RESOURCE_NOT_LOADED);
    group = shadow.playingInstance()->masterTrack()->channelGroup();
    return addToCaptures<GetChannelGroup>(shadow.mHandle, group);
}
} // namespace

// Replays find a command only if Queued<> is instantiated for it. The exported methods do this for the commands that
// they use, but none of them uses these old commands.
template struct Queued<GetParameter>;
template struct Queued<GetParameterByIndex>;
template struct Queued<SetParameterValue>;
template struct Queued<SetParameterValueByIndex>;
template struct Queued<SetParameterValuesByIndices>;

void printState(CommandPrinter &printer, const Shadow &instance)
{
    const uint32_t handle = instance.mHandle;
    // isReadOnly(true) is also true for global parameters, which printGlobalParameters() writes. The last argument of
    // SetByName is `ignoreSeekSpeed`.
    for (const ShadowParameter &parameter : instance.mParameters)
        if (!parameter.model->isReadOnly(true) && parameter.value != parameter.model->defaultValue())
            print<SetByName>(printer, handle, parameter.model->mName.text(), parameter.value, false);
    // Also needed if the event is not 3D: limits may depend on its distance.
    if (std::memcmp(&instance.m3DAttributes, &kDefaultPosition, sizeof(kDefaultPosition)) != 0)
        print<Set3DAttributes>(printer, handle, instance.m3DAttributes);
    if (instance.mListenerMask != UINT32_MAX)
        print<SetListenerMask>(printer, handle, instance.mListenerMask);
    if (instance.mVolume != 1)
        print<SetVolume>(printer, handle, instance.mVolume);
    if (instance.mPitch != 1)
        print<SetPitch>(printer, handle, instance.mPitch);
    for (int i = 0; i < kReverbInstances; ++i)
        if (instance.mReverbLevels[i] != 0)
            print<SetReverbLevel>(printer, handle, i, instance.mReverbLevels[i]);
    for (int i = 0; i < ZIRK_QUORIN_EVENT_PROPERTY_MAX; ++i)
        if (instance.mProperties[i] != -1)
            print<SetProperty>(printer, handle, i, instance.mProperties[i]);

    const EventInstance &event = *instance.playingInstance();
    // If the host has just restarted the event, it will begin at position 0, and its current position doesn't matter.
    const bool willRestart =
        !event.isStopped() && instance.mWasLastCallStart && instance.mPendingStartsAndStops.count > 0;
    const int position = int(event.timelinePosition() / kTicksPerMs);
    if (position > 0 && !willRestart)
        print<SetTimelinePosition>(printer, handle, position);
    if (event.isPaused())
        print<SetPaused>(printer, handle, true);
}

void printStart(CommandPrinter &printer, const Shadow &instance)
{
    const uint32_t handle = instance.mHandle;
    EventInstance &event = *instance.playingInstance();
    if (!event.isStopped())
    {
        // In a replay, all these events start together, so the event's own cooldown would refuse some of them.
        if (event.eventModel().mCooldown > 0 && instance.mProperties[ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN] == -1)
            print<SetProperty>(printer, handle, ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN, 0.0f);
        print<Start>(printer, handle);
    }
    // A key-off before the first start counts for this start. A later start ignores it.
    const int keyOffs = event.isStopped() && event.startCounter() > 0
                            ? 0
                            : event.timeline().keyOffsAfter(event.timelinePosition() / kTicksPerMs * kTicksPerMs);
    for (int i = 0; i < keyOffs; ++i)
        print<KeyOff>(printer, handle);
    // getPlaybackState() can't tell whether the event is stopping: at a sustain point, it always returns "sustaining".
    if (event.isStoppingByConditions() || event.state() > EventInstance::State::Playing)
        print<Stop>(printer, handle, ZIRK_QUORIN_STOP_ALLOWFADEOUT);
    if (event.isReleasedByOwner())
        print<Release>(printer, handle);
}

void resetState(const Shadow &instance)
{
    const uint32_t handle = instance.mHandle; // a copy, because the stop may delete the instance
    run<Stop>(handle, ZIRK_QUORIN_STOP_IMMEDIATE);
    run<Release>(handle);
}

void seekOneshot(uint32_t eventInstance, int position)
{
    const Shadow *instance = findObject<Shadow>(eventInstance);
    bool isOneshot = false;
    if (instance && instance->description().isOneshot(isOneshot) == ZIRK_OK && isOneshot)
        run<SetTimelinePosition>(eventInstance, position);
}

bool Quorin::EventInstance::isValid() const
{
    return isValidHandle<Shadow>(this);
}
ZIRK_RESULT Quorin::EventInstance::getDescription(EventDescription **description)
{
    return CALL(::getDescription, description);
}
ZIRK_RESULT Quorin::EventInstance::getSystem(System **system)
{
    return CALL(getSystemOf<Shadow>, system);
}
ZIRK_RESULT Quorin::EventInstance::start()
{
    return CALL(Start);
}
ZIRK_RESULT Quorin::EventInstance::stop(ZIRK_QUORIN_STOP_MODE mode)
{
    return CALL(Stop, mode);
}
ZIRK_RESULT Quorin::EventInstance::release()
{
    return CALL(Release);
}
ZIRK_RESULT Quorin::EventInstance::getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE *state)
{
    return setIfFailed(CALL(&Shadow::getPlaybackState, state), state, ZIRK_QUORIN_PLAYBACK_STOPPED);
}
ZIRK_RESULT Quorin::EventInstance::setPaused(bool paused)
{
    return CALL(SetPaused, paused);
}
ZIRK_RESULT Quorin::EventInstance::getPaused(bool *paused)
{
    return CALL(getMember<&Shadow::mIsPaused>, paused);
}
ZIRK_RESULT Quorin::EventInstance::keyOff()
{
    return CALL(KeyOff);
}
ZIRK_RESULT Quorin::EventInstance::setTimelinePosition(int position)
{
    return CALL(SetTimelinePosition, position);
}
ZIRK_RESULT Quorin::EventInstance::getTimelinePosition(int *position)
{
    return CALL(&Shadow::getTimelinePosition, position);
}
ZIRK_RESULT Quorin::EventInstance::isVirtual(bool *virtualstate)
{
    return CALL(&Shadow::isVirtual, virtualstate);
}
ZIRK_RESULT Quorin::EventInstance::setVolume(float volume)
{
    return CALL(SetVolume, volume);
}
ZIRK_RESULT Quorin::EventInstance::getVolume(float *volume, float *finalvolume)
{
    return CALL(&Shadow::getVolume, volume, finalvolume);
}
ZIRK_RESULT Quorin::EventInstance::setPitch(float pitch)
{
    return CALL(SetPitch, pitch);
}
ZIRK_RESULT Quorin::EventInstance::getPitch(float *pitch, float *finalpitch)
{
    return CALL(&Shadow::getPitch, pitch, finalpitch);
}
ZIRK_RESULT Quorin::EventInstance::setReverbLevel(int index, float level)
{
    return CALL(SetReverbLevel, index, level);
}
ZIRK_RESULT Quorin::EventInstance::getReverbLevel(int index, float *level)
{
    return CALL(&Shadow::getReverbLevel, index, level);
}
ZIRK_RESULT Quorin::EventInstance::setProperty(ZIRK_QUORIN_EVENT_PROPERTY index, float value)
{
    return CALL(SetProperty, index, value);
}
ZIRK_RESULT Quorin::EventInstance::getProperty(ZIRK_QUORIN_EVENT_PROPERTY index, float *value)
{
    return CALL(&Shadow::getProperty, index, value);
}
ZIRK_RESULT Quorin::EventInstance::getChannelGroup(ZIRK::ChannelGroup **group)
{
    return CALL(::getChannelGroup, group);
}
ZIRK_RESULT Quorin::EventInstance::set3DAttributes(const ZIRK_3D_ATTRIBUTES *attributes)
{
    return CALL(Set3DAttributes, attributes);
}
ZIRK_RESULT Quorin::EventInstance::get3DAttributes(ZIRK_3D_ATTRIBUTES *attributes)
{
    return CALL(getMember<&Shadow::m3DAttributes>, attributes);
}
ZIRK_RESULT Quorin::EventInstance::setListenerMask(unsigned int mask)
{
    return CALL(SetListenerMask, mask);
}
ZIRK_RESULT Quorin::EventInstance::getListenerMask(unsigned int *mask)
{
    return CALL(getMember<&Shadow::mListenerMask>, mask);
}
ZIRK_RESULT Quorin::EventInstance::getMinMaxDistance(float *min, float *max)
{
    return CALL(&Shadow::getMinMaxDistance, min, max);
}
ZIRK_RESULT Quorin::EventInstance::getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue)
{
    return CALL(&Shadow::getParameterByID, id, value, finalvalue);
}
ZIRK_RESULT Quorin::EventInstance::setParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float value, bool ignoreseekspeed)
{
    return CALL(SetByID, id, value, ignoreseekspeed);
}
ZIRK_RESULT Quorin::EventInstance::setParameterByIDWithLabel(ZIRK_QUORIN_PARAMETER_ID id, const char *label,
                                                             bool ignoreseekspeed)
{
    return CALL(SetByIDWithLabel, id, label, ignoreseekspeed);
}
ZIRK_RESULT Quorin::EventInstance::setParametersByIDs(const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
                                                      bool ignoreseekspeed)
{
    const float *constValues = values; // without `const`, the call would treat `values` as a result and clear it
    return call<SetByIDs::set>(HOST_CALL(ids, values, count, ignoreseekspeed), ids, constValues, count,
                               ignoreseekspeed);
}
ZIRK_RESULT Quorin::EventInstance::getParameterByName(const char *name, float *value, float *finalvalue)
{
    return CALL(&Shadow::getParameterByName, name, value, finalvalue);
}
ZIRK_RESULT Quorin::EventInstance::setParameterByName(const char *name, float value, bool ignoreseekspeed)
{
    return CALL(SetByName, name, value, ignoreseekspeed);
}
ZIRK_RESULT Quorin::EventInstance::setParameterByNameWithLabel(const char *name, const char *label,
                                                               bool ignoreseekspeed)
{
    return CALL(SetByNameWithLabel, name, label, ignoreseekspeed);
}
ZIRK_RESULT Quorin::EventInstance::getCPUUsage(unsigned int *exclusive, unsigned int *inclusive)
{
    return CALL(&Shadow::getCPUUsage, exclusive, inclusive);
}
ZIRK_RESULT Quorin::EventInstance::getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *usage)
{
    return CALL(&Shadow::getMemoryUsage, usage);
}
ZIRK_RESULT Quorin::EventInstance::setCallback(ZIRK_QUORIN_EVENT_CALLBACK callback,
                                               ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask)
{
    return CALL(::setCallback<Shadow>, callback, callbackmask);
}
ZIRK_RESULT Quorin::EventInstance::setUserData(void *userdata)
{
    return CALL(setMember<&Shadow::mUserData>, userdata);
}
ZIRK_RESULT Quorin::EventInstance::getUserData(void **data)
{
    return CALL(getMember<&Shadow::mUserData>, data);
}
