// The shadows of event instances. The playing instance (EventInstance) writes mPublishedValues and mState in each
// update pass.
#include "api/parametercommands.h"
#include "api/shadowevent.h"
#include "system/systemi.h"
#include "zirk_result.h"

#include <cmath>

ShadowEventInstance::~ShadowEventInstance()
{
    mDescription.manager().mHandles.remove(*this);
    for (ShadowParameter &parameter : mParameters)
        mDescription.manager().mHandles.remove(parameter);
    if (IntrusiveList<ShadowEventInstance>::isLinked(this)) // false if createInstanceShadow() has failed
        --mDescription.mInstanceCount;
}

ZIRK_RESULT ShadowEventInstance::init()
{
    mCallback = mDescription.mCallback;
    mCallbackMask = mDescription.mCallbackMask;
    mUserData = mDescription.mUserData;
    return hotswapModels();
}

// Makes a new list of the event's parameters, for a new instance or because a live update has changed the event.
// Parameters that are in the old list, too, keep their values and handles.
ZIRK_RESULT ShadowEventInstance::hotswapModels()
{
    const int count = mDescription.model().mParameterLayouts.count();
    for (int i = 0; i < count; ++i)
        ZIRK_ASSERT_TEXT(mDescription.parameterAt(i), "paramModel", ZIRK_ERR_INTERNAL_FAULT);
    DynamicArray<ShadowParameter> parameters;
    ZIRK_TRY(parameters.resize(count));
    for (int i = 0; i < count; ++i)
    {
        const ParameterModel *model = mDescription.parameterAt(i);
        parameters[i].instance = this;
        parameters[i].model = model;
        parameters[i].value = model->defaultValue();
        for (ShadowParameter &old : mParameters)
            if (old.model == model)
            {
                parameters[i].value = model->clampValue(old.value);
                mDescription.manager().mHandles.move(old, parameters[i]);
            }
    }
    std::swap(mParameters, parameters);
    // `parameters` is the old list now. A handle that is still in it belongs to a parameter that the event has lost.
    for (ShadowParameter &unused : parameters)
        mDescription.manager().mHandles.remove(unused);
    return ZIRK_OK;
}

void ShadowEventInstance::linkPlayingInstance(EventInstance &instance)
{
    const AsyncManager::EngineAndApiLockScope lock(*mDescription.manager().mAsyncManager);
    mPlayingInstance = &instance;
    mIsCreated = true;
    instance.assignShadow(this);
}

// --- Called by the playing instance

// The playing instance is being destroyed: from now on, commands of the host no longer reach it.
void ShadowEventInstance::unlink()
{
    const AsyncManager::EngineAndApiLockScope lock(*mDescription.manager().mAsyncManager);
    mPlayingInstance = nullptr;
}

void ShadowEventInstance::onDestroyed()
{
    const AsyncManager::EngineAndApiLockScope lock(*mDescription.manager().mAsyncManager);
    PoolDelete()(this);
}

ZIRK_RESULT ShadowEventInstance::executeCallback(uint32_t type, void *parameters)
{
    if (!mCallback || !(mCallbackMask & type))
        return ZIRK_OK;
    const ZIRK_QUORIN_EVENT_CALLBACK callback = mCallback;
    // DESTROYED is the last callback of an instance. mCallback is cleared before the call, so that the host gets
    // neither deferred callbacks afterwards nor further callbacks during the call.
    if (type == ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED)
        mCallback = nullptr;
    const ZIRK_RESULT result = callback(type, hostPointerOf<ZIRK_QUORIN_EVENTINSTANCE>(mHandle), parameters);
    if (result != ZIRK_OK)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ShadowEventInstance", "enqueueCallback",
                 "User callback returned error.  ZIRK_RESULT = %2d -- %s\n", int(result), ZIRK_ResultMessage(result));
    return ZIRK_OK;
}

// With ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS, the host's next System::update executes the callbacks for markers and
// beats. All other callbacks are executed now.
ZIRK_RESULT ShadowEventInstance::onEventCallback(uint32_t type, void *parameter)
{
    if (!(mCallbackMask & type))
        return ZIRK_OK;
    constexpr uint32_t kDeferrableTypes =
        ZIRK_QUORIN_EVENT_CALLBACK_MARKER | ZIRK_QUORIN_EVENT_CALLBACK_BEAT | ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT;
    Manager &manager = mDescription.manager();
    if (!(manager.mFlags & ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS) || !(type & kDeferrableTypes))
    {
        const AsyncManager::EngineAndApiLockScope lock(*manager.mAsyncManager);
        return lock.result() == ZIRK_OK ? executeCallback(type, parameter) : lock.result();
    }
    Owned<DeferredCallback> callback = make<DeferredCallback>();
    ZIRK_REQUIRE(callback, ZIRK_ERR_NO_MEMORY);
    callback->instance = mHandle;
    callback->type = type;
    if (type == ZIRK_QUORIN_EVENT_CALLBACK_MARKER)
    {
        const auto &marker = *static_cast<ZIRK_QUORIN_MARKER *>(parameter);
        callback->name.reset(ZIRK_strdup(marker.name));
        ZIRK_REQUIRE(callback->name, ZIRK_ERR_NO_MEMORY);
        callback->marker = {callback->name.get(), marker.position};
    }
    else if (type == ZIRK_QUORIN_EVENT_CALLBACK_BEAT)
        callback->beat = *static_cast<ZIRK_QUORIN_BEAT *>(parameter);
    else
        callback->nestedBeat = *static_cast<ZIRK_QUORIN_NESTED_BEAT *>(parameter);
    return manager.mAsyncManager->deferCallback(std::move(callback));
}

// --- Called by the host

// After a start or stop, the host gets the new state immediately, before an update pass has executed the command. In a
// callback from a pass, the commands that the pass is executing already count as executed.
ZIRK_RESULT ShadowEventInstance::getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE &state)
{
    const bool isInPass = mDescription.manager().mAsyncManager->isInPass();
    // In a pass, mState is up to date. So if the event is already stopped, a pending stop can't change the state.
    if (mPendingStartsAndStops.count > (isInPass ? mPendingStartsAndStops.executing : 0))
        state = mWasLastCallStart                                    ? ZIRK_QUORIN_PLAYBACK_STARTING
                : isInPass && mState == ZIRK_QUORIN_PLAYBACK_STOPPED ? ZIRK_QUORIN_PLAYBACK_STOPPED
                                                                     : ZIRK_QUORIN_PLAYBACK_STOPPING;
    else
        state = ZIRK_QUORIN_PLAYBACK_STATE(uint32_t(mState));
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventInstance::getTimelinePosition(int &position)
{
    position = mPublishedValues.position;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventInstance::isVirtual(bool &virtualState)
{
    virtualState = mPublishedValues.isVirtual;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventInstance::getVolume(float *volume, float *finalVolume)
{
    return writeBothResults(mVolume, mPublishedValues.finalVolume, volume, finalVolume);
}

ZIRK_RESULT ShadowEventInstance::getPitch(float *pitch, float *finalPitch)
{
    return writeBothResults(mPitch, mPublishedValues.finalPitch, pitch, finalPitch);
}

ZIRK_RESULT ShadowEventInstance::getReverbLevel(int index, float &level)
{
    ZIRK_ASSERT(index >= 0 && index < 4, ZIRK_ERR_BAD_ARGUMENT);
    level = mReverbLevels[index];
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventInstance::getProperty(ZIRK_QUORIN_EVENT_PROPERTY index, float &value)
{
    ZIRK_ASSERT(0 <= index && index < ZIRK_QUORIN_EVENT_PROPERTY_MAX, ZIRK_ERR_BAD_ARGUMENT);
    value = mProperties[index];
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventInstance::getMinMaxDistance(float *minimum, float *maximum)
{
    if (mPlayingInstance)
        return writeBothResults(mPublishedValues.minimumDistance, mPublishedValues.maximumDistance, minimum, maximum);
    // Returns the distance that the host has set, or else the authored distance. `setByHost` is -1 if the host has set
    // none.
    const auto hostValueOr = [](float setByHost, float authored) { return setByHost >= 0 ? setByHost : authored; };
    return writeBothResults(
        hostValueOr(mProperties[ZIRK_QUORIN_EVENT_PROPERTY_MINIMUMDISTANCE], mDescription.model().mMinimumDistance),
        hostValueOr(mProperties[ZIRK_QUORIN_EVENT_PROPERTY_MAXIMUMDISTANCE], mDescription.model().mMaximumDistance),
        minimum, maximum);
}

ZIRK_RESULT ShadowEventInstance::readParameter(int index, float *value, float *finalValue) const
{
    ZIRK_REQUIRE(index >= 0 && index < mParameters.count(), ZIRK_ERR_NOT_FOUND);
    const ShadowParameter &parameter = mParameters[index];
    ParameterInstance *playingParameter =
        mPlayingInstance ? mPlayingInstance->findParameterByModel(parameter.model->mID) : nullptr;
    return writeBothResults(parameter.value, playingParameter ? playingParameter->effectiveValue() : 0, value,
                            finalValue);
}

ZIRK_RESULT ShadowEventInstance::getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalValue)
{
    return readParameter(mDescription.findParameter(id), value, finalValue);
}

ZIRK_RESULT ShadowEventInstance::getParameterByName(const char *name, float *value, float *finalValue)
{
    return readParameter(mDescription.findParameter(name), value, finalValue);
}

ZIRK_RESULT ShadowEventInstance::checkParameterChange(int index, float value, const char *commandName) const
{
    ZIRK_REQUIRE(std::isfinite(value), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(index >= 0 && index < mParameters.count(), ZIRK_ERR_NOT_FOUND);
    const ParameterModel &model = *mParameters[index].model;
    if (!model.isReadOnly(/*includeGlobal*/ true))
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, CommandLogName(commandName).text, "executeShadow",
             model.isGlobal() ? "Cannot set Global Parameter '%s' from an EventInstance\n"
                              : "Parameter '%s' is readonly\n",
             model.mName.text());
    return ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT ShadowEventInstance::storeParameter(int index, float &value, const char *commandName)
{
    ZIRK_TRY(checkParameterChange(index, value, commandName));
    mParameters[index].value = value = mParameters[index].model->clampValue(value);
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventInstance::getCPUUsage(unsigned int &exclusive, unsigned int &inclusive)
{
    if (!mPlayingInstance)
        return ZIRK_OK;
    if (!mDescription.manager().mEngine->isProfiled())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "EventInstance", "getCPUUsage",
                 "CPU Profiling not enabled. Use ZIRK_INIT_PROFILE_ENABLE.\n");
        return ZIRK_ERR_WRONG_TYPE;
    }
    exclusive = mUsage.update;
    inclusive = mUsage.updateInclusive;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventInstance::getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE &usage)
{
    usage = mUsage.memory();
    return ZIRK_OK;
}
