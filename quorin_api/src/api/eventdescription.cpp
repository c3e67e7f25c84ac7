// The functions of an event (not of its instances) that a host can call. The exported methods at the end of this file
// run the commands and getters above them, see api/call.h.
#include "api/initialstate.h"
#include "api/listcommands.h"

namespace
{
struct CreateInstance : Command<"EventDescription::createInstance", Kind::EventInstance>
{
    static constexpr ReplayRole kRole = ReplayRole::CreateInstance;
    uint32_t instance; // handle of the new instance

    ZIRK_RESULT onCall(ShadowEventDescription &shadow) { return shadow.addInstanceShadow(&instance); }
    ZIRK_RESULT onUpdate(ShadowEventDescription &shadow) { return shadow.createPlayingInstance(instance); }
};

struct ReleaseAllInstances : Command<"EventDescription::releaseAllInstances">
{
    ZIRK_RESULT onCall(ShadowEventDescription &) { return ZIRK_OK; } // only refuses an invalid handle
    ZIRK_RESULT onUpdate(ShadowEventDescription &shadow)
    {
        const AsyncManager::EngineAndApiLockScope lock(
            *shadow.manager().mAsyncManager); // the host may be creating instances
        for (ShadowEventInstance *instance : shadow.mInstances)
            if (instance->playingInstance())
                instance->playingInstance()->release();
        return ZIRK_OK;
    }
};

// The host's loads are counted twice: immediately, for getters (incrementEventLoadCountShadow), and again in the next
// update pass, which then loads or unloads the data (incrementEventLoadCount).
struct LoadSampleData : Command<"EventDescription::loadSampleData">
{
    ZIRK_RESULT onCall(ShadowEventDescription &shadow)
    {
        shadow.model().mAPIData->incrementEventLoadCountShadow();
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowEventDescription &shadow) { return shadow.model().mAPIData->incrementEventLoadCount(); }
};

struct UnloadSampleData : Command<"EventDescription::unloadSampleData">
{
    ZIRK_RESULT onCall(ShadowEventDescription &shadow)
    {
        return shadow.model().mAPIData->decrementEventLoadCountShadow();
    }
    ZIRK_RESULT onUpdate(ShadowEventDescription &shadow) { return shadow.model().mAPIData->decrementEventLoadCount(); }
};

// --- Getters

using GetInstanceCount = CountCommand<"EventDescription::getInstanceCount">;
using GetInstanceList = ListCommand<"EventDescription::getInstanceList">;
using GetInstanceListItem = ListItemCommand<"EventDescription::getInstanceListItem">;
// Only records the call of the getter in a capture.
struct GetSampleLoadingState : Command<"EventDescription::getSampleLoadingState">
{
    int state;
};

using Shadow = ShadowEventDescription;

ZIRK_RESULT getInstanceCount(Shadow &shadow, int &count)
{
    count = shadow.mInstanceCount;
    return addToCaptures<GetInstanceCount>(shadow.mHandle, count);
}

ZIRK_RESULT getInstanceList(Shadow &shadow, Quorin::EventInstance **array, int capacity, int *count)
{
    const auto eachInstance = [&](auto step)
    {
        for (const ShadowEventInstance *instance : shadow.mInstances)
            step(*instance);
    };
    return giveList<GetInstanceList, GetInstanceListItem>(shadow.mHandle, array, capacity, count, eachInstance);
}

ZIRK_RESULT getSampleLoadingState(Shadow &shadow, ZIRK_QUORIN_LOADING_STATE &state)
{
    ZIRK_TRY(shadow.getSampleLoadingState(state));
    return addToCaptures<GetSampleLoadingState>(shadow.mHandle, int(state));
}
} // namespace

void printState(CommandPrinter &printer, const Shadow &shadow)
{
    for (int i = 0; i < shadow.model().mAPIData->eventLoadCount(); ++i)
        print<LoadSampleData>(printer, shadow.mHandle);
}

void resetState(const Shadow &shadow)
{
    while (run<UnloadSampleData>(shadow.mHandle) == ZIRK_OK) // fails when all loads are undone
        ;
}

void printCreation(CommandPrinter &printer, const ShadowEventInstance &instance)
{
    print<CreateInstance>(printer, instance.description().mHandle, instance.mHandle);
}

bool Quorin::EventDescription::isValid() const
{
    return isValidHandle<Shadow>(this);
}

ZIRK_RESULT Quorin::EventDescription::getID(ZIRK_GUID *id)
{
    return CALL(&Shadow::getID, id);
}
ZIRK_RESULT Quorin::EventDescription::getPath(char *path, int size, int *retrieved)
{
    return CALL(&Shadow::getPath, path, size, retrieved);
}
ZIRK_RESULT Quorin::EventDescription::createInstance(EventInstance **instance)
{
    return CALL(CreateInstance, instance);
}
ZIRK_RESULT Quorin::EventDescription::getInstanceCount(int *count)
{
    return CALL(::getInstanceCount, count);
}
ZIRK_RESULT Quorin::EventDescription::getInstanceList(EventInstance **array, int capacity, int *count)
{
    return CALL(::getInstanceList, array, capacity, count);
}
ZIRK_RESULT Quorin::EventDescription::releaseAllInstances()
{
    return CALL(ReleaseAllInstances);
}
ZIRK_RESULT Quorin::EventDescription::loadSampleData()
{
    return CALL(LoadSampleData);
}
ZIRK_RESULT Quorin::EventDescription::unloadSampleData()
{
    return CALL(UnloadSampleData);
}
ZIRK_RESULT Quorin::EventDescription::getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE *state)
{
    const ZIRK_RESULT result = CALL(::getSampleLoadingState, state);
    return setUnloadedIfFailed(result, state);
}
ZIRK_RESULT Quorin::EventDescription::getLength(int *length)
{
    return CALL(&Shadow::getLength, length);
}
ZIRK_RESULT Quorin::EventDescription::getMinMaxDistance(float *min, float *max)
{
    return CALL(&Shadow::getMinMaxDistance, min, max);
}
ZIRK_RESULT Quorin::EventDescription::isSnapshot(bool *snapshot)
{
    return CALL(&Shadow::isSnapshot, snapshot);
}
ZIRK_RESULT Quorin::EventDescription::isDopplerEnabled(bool *doppler)
{
    return CALL(&Shadow::isDopplerEnabled, doppler);
}
ZIRK_RESULT Quorin::EventDescription::is3D(bool *is3d)
{
    return CALL(&Shadow::is3D, is3d);
}
ZIRK_RESULT Quorin::EventDescription::isOneshot(bool *oneshot)
{
    return CALL(&Shadow::isOneshot, oneshot);
}
ZIRK_RESULT Quorin::EventDescription::isStream(bool *isstream)
{
    return CALL(&Shadow::isStream, isstream);
}
ZIRK_RESULT Quorin::EventDescription::getSoundSize(float *size)
{
    return CALL(&Shadow::getSoundSize, size);
}
ZIRK_RESULT Quorin::EventDescription::hasSustainPoint(bool *sustainPoint)
{
    return CALL(&Shadow::hasSustainPoint, sustainPoint);
}
ZIRK_RESULT Quorin::EventDescription::getParameterDescriptionCount(int *count)
{
    return CALL(&Shadow::getParameterDescriptionCount, count);
}
ZIRK_RESULT Quorin::EventDescription::getParameterDescriptionByIndex(int index,
                                                                     ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter)
{
    return CALL(&Shadow::getParameterDescriptionByIndex, index, parameter);
}
ZIRK_RESULT Quorin::EventDescription::getParameterDescriptionByName(const char *name,
                                                                    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter)
{
    return CALL(&Shadow::getParameterDescriptionByName, name, parameter);
}
ZIRK_RESULT Quorin::EventDescription::getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id,
                                                                  ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter)
{
    return CALL(&Shadow::getParameterDescriptionByID, id, parameter);
}
ZIRK_RESULT Quorin::EventDescription::getParameterLabelByIndex(int index, int labelindex, char *label, int size,
                                                               int *retrieved)
{
    return CALL(&Shadow::getParameterLabelByIndex, index, labelindex, label, size, retrieved);
}
ZIRK_RESULT Quorin::EventDescription::getParameterLabelByName(const char *name, int labelindex, char *label, int size,
                                                              int *retrieved)
{
    return CALL(&Shadow::getParameterLabelByName, name, labelindex, label, size, retrieved);
}
ZIRK_RESULT Quorin::EventDescription::getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label,
                                                            int size, int *retrieved)
{
    return CALL(&Shadow::getParameterLabelByID, id, labelindex, label, size, retrieved);
}
ZIRK_RESULT Quorin::EventDescription::getUserPropertyCount(int *count)
{
    return CALL(&Shadow::getUserPropertyCount, count);
}
ZIRK_RESULT Quorin::EventDescription::getUserPropertyByIndex(int index, ZIRK_QUORIN_USER_PROPERTY *property)
{
    return CALL(&Shadow::getUserPropertyByIndex, index, property);
}
ZIRK_RESULT Quorin::EventDescription::getUserProperty(const char *name, ZIRK_QUORIN_USER_PROPERTY *property)
{
    return CALL(&Shadow::getUserProperty, name, property);
}
ZIRK_RESULT Quorin::EventDescription::setCallback(ZIRK_QUORIN_EVENT_CALLBACK callback,
                                                  ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask)
{
    return CALL(::setCallback<Shadow>, callback, callbackmask);
}
ZIRK_RESULT Quorin::EventDescription::setUserData(void *userdata)
{
    return CALL(setMember<&Shadow::mUserData>, userdata);
}
ZIRK_RESULT Quorin::EventDescription::getUserData(void **userdata)
{
    return CALL(getMember<&Shadow::mUserData>, userdata);
}
