// The event runtime as plain C functions. A handle is the same number in both forms, so each function only passes on
// what it gets. Truth values are an int here, and are 0 after a failure.
#include "api/guidtext.h"
#include "runtime/debug.h"
#include "zirk_quorin.h"
#include "zirk_quorin.hpp"

#include <utility>

namespace Quorin = ZIRK::Quorin;

// How an argument of the C form reaches the method.
template <class Parameter, class C> Parameter pass(C value)
{
    if constexpr (std::is_same_v<Parameter, bool>)
        return value != 0;
    else
        return value;
}

template <class Class, class... P, class... Args>
static ZIRK_RESULT flat(ZIRK_RESULT (Class::*method)(P...), Class *self, Args... args)
{
    return (self->*method)(pass<P>(args)...);
}
template <class Class> static ZIRK_RESULT flat(ZIRK_RESULT (Class::*method)(bool *), Class *self, ZIRK_BOOL *answer)
{
    if (!answer)
        return ZIRK_ERR_BAD_ARGUMENT;
    bool value = false;
    const ZIRK_RESULT result = (self->*method)(&value);
    *answer = value;
    return result;
}

#define FLAT(Class, Name, method, parameters, ...)                                                                     \
    ZIRK_RESULT ZIRK_Quorin_##Class##_##Name parameters                                                                \
    {                                                                                                                  \
        return flat(&Quorin::Class::method, __VA_ARGS__);                                                              \
    }
#define FLAT_VALID(Class)                                                                                              \
    ZIRK_BOOL ZIRK_Quorin_##Class##_IsValid(Quorin::Class *self)                                                       \
    {                                                                                                                  \
        return self->isValid();                                                                                        \
    }

ZIRK_RESULT ZIRK_Quorin_ParseID(const char *idstring, ZIRK_GUID *id)
{
    return parseGUID(idstring, id);
}

ZIRK_RESULT ZIRK_Quorin_System_Create(ZIRK_QUORIN_SYSTEM **system, unsigned int headerversion)
{
    ZIRK_ASSERT(system, ZIRK_ERR_BAD_ARGUMENT);
    return Quorin::System::create(system, headerversion);
}

// --- System

FLAT_VALID(System)
FLAT(System, Initialize, initialize,
     (ZIRK_QUORIN_SYSTEM * system, int maxchannels, ZIRK_QUORIN_INITFLAGS quorinflags, ZIRK_INITFLAGS flags,
      void *extradriverdata),
     system, maxchannels, quorinflags, flags, extradriverdata)
FLAT(System, Release, release, (ZIRK_QUORIN_SYSTEM * system), system)
FLAT(System, Update, update, (ZIRK_QUORIN_SYSTEM * system), system)
FLAT(System, FlushCommands, flushCommands, (ZIRK_QUORIN_SYSTEM * system), system)
FLAT(System, FlushSampleLoading, flushSampleLoading, (ZIRK_QUORIN_SYSTEM * system), system)
FLAT(System, GetCoreSystem, getCoreSystem, (ZIRK_QUORIN_SYSTEM * system, ZIRK_SYSTEM **coresystem), system, coresystem)
FLAT(System, SetAdvancedSettings, setAdvancedSettings,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_ADVANCEDSETTINGS *settings), system, settings)
FLAT(System, GetAdvancedSettings, getAdvancedSettings,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_ADVANCEDSETTINGS *settings), system, settings)
FLAT(System, SetCallback, setCallback,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_SYSTEM_CALLBACK callback, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE callbackmask),
     system, callback, callbackmask)
FLAT(System, SetUserData, setUserData, (ZIRK_QUORIN_SYSTEM * system, void *userdata), system, userdata)
FLAT(System, GetUserData, getUserData, (ZIRK_QUORIN_SYSTEM * system, void **userdata), system, userdata)
FLAT(System, LoadBankFile, loadBankFile,
     (ZIRK_QUORIN_SYSTEM * system, const char *filename, ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank),
     system, filename, flags, bank)
FLAT(System, LoadBankMemory, loadBankMemory,
     (ZIRK_QUORIN_SYSTEM * system, const char *buffer, int length, ZIRK_QUORIN_LOAD_MEMORY_MODE mode,
      ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank),
     system, buffer, length, mode, flags, bank)
FLAT(System, LoadBankCustom, loadBankCustom,
     (ZIRK_QUORIN_SYSTEM * system, const ZIRK_QUORIN_BANK_INFO *info, ZIRK_QUORIN_LOAD_BANK_FLAGS flags,
      ZIRK_QUORIN_BANK **bank),
     system, info, flags, bank)
FLAT(System, UnloadAll, unloadAll, (ZIRK_QUORIN_SYSTEM * system), system)
FLAT(System, GetBankCount, getBankCount, (ZIRK_QUORIN_SYSTEM * system, int *count), system, count)
FLAT(System, GetBankList, getBankList,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_BANK **array, int capacity, int *count), system, array, capacity, count)
FLAT(System, GetEvent, getEvent, (ZIRK_QUORIN_SYSTEM * system, const char *path, ZIRK_QUORIN_EVENTDESCRIPTION **event),
     system, path, event)
FLAT(System, GetBus, getBus, (ZIRK_QUORIN_SYSTEM * system, const char *path, ZIRK_QUORIN_BUS **bus), system, path, bus)
FLAT(System, GetVCA, getVCA, (ZIRK_QUORIN_SYSTEM * system, const char *path, ZIRK_QUORIN_VCA **vca), system, path, vca)
FLAT(System, GetBank, getBank, (ZIRK_QUORIN_SYSTEM * system, const char *path, ZIRK_QUORIN_BANK **bank), system, path,
     bank)
FLAT(System, GetEventByID, getEventByID,
     (ZIRK_QUORIN_SYSTEM * system, const ZIRK_GUID *id, ZIRK_QUORIN_EVENTDESCRIPTION **event), system, id, event)
FLAT(System, GetBusByID, getBusByID, (ZIRK_QUORIN_SYSTEM * system, const ZIRK_GUID *id, ZIRK_QUORIN_BUS **bus), system,
     id, bus)
FLAT(System, GetVCAByID, getVCAByID, (ZIRK_QUORIN_SYSTEM * system, const ZIRK_GUID *id, ZIRK_QUORIN_VCA **vca), system,
     id, vca)
FLAT(System, GetBankByID, getBankByID, (ZIRK_QUORIN_SYSTEM * system, const ZIRK_GUID *id, ZIRK_QUORIN_BANK **bank),
     system, id, bank)
FLAT(System, LookupID, lookupID, (ZIRK_QUORIN_SYSTEM * system, const char *path, ZIRK_GUID *id), system, path, id)
FLAT(System, LookupPath, lookupPath,
     (ZIRK_QUORIN_SYSTEM * system, const ZIRK_GUID *id, char *path, int size, int *retrieved), system, id, path, size,
     retrieved)
FLAT(System, GetSoundInfo, getSoundInfo, (ZIRK_QUORIN_SYSTEM * system, const char *key, ZIRK_QUORIN_SOUND_INFO *info),
     system, key, info)
FLAT(System, GetParameterByID, getParameterByID,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue), system, id, value,
     finalvalue)
FLAT(System, SetParameterByID, setParameterByID,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_PARAMETER_ID id, float value, ZIRK_BOOL ignoreseekspeed), system, id,
     value, ignoreseekspeed)
FLAT(System, SetParameterByIDWithLabel, setParameterByIDWithLabel,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_PARAMETER_ID id, const char *label, ZIRK_BOOL ignoreseekspeed), system,
     id, label, ignoreseekspeed)
FLAT(System, SetParametersByIDs, setParametersByIDs,
     (ZIRK_QUORIN_SYSTEM * system, const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
      ZIRK_BOOL ignoreseekspeed),
     system, ids, values, count, ignoreseekspeed)
FLAT(System, GetParameterByName, getParameterByName,
     (ZIRK_QUORIN_SYSTEM * system, const char *name, float *value, float *finalvalue), system, name, value, finalvalue)
FLAT(System, SetParameterByName, setParameterByName,
     (ZIRK_QUORIN_SYSTEM * system, const char *name, float value, ZIRK_BOOL ignoreseekspeed), system, name, value,
     ignoreseekspeed)
FLAT(System, SetParameterByNameWithLabel, setParameterByNameWithLabel,
     (ZIRK_QUORIN_SYSTEM * system, const char *name, const char *label, ZIRK_BOOL ignoreseekspeed), system, name, label,
     ignoreseekspeed)
FLAT(System, GetParameterDescriptionByName, getParameterDescriptionByName,
     (ZIRK_QUORIN_SYSTEM * system, const char *name, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), system, name,
     parameter)
FLAT(System, GetParameterDescriptionByID, getParameterDescriptionByID,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_PARAMETER_ID id, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), system,
     id, parameter)
FLAT(System, GetParameterDescriptionCount, getParameterDescriptionCount, (ZIRK_QUORIN_SYSTEM * system, int *count),
     system, count)
FLAT(System, GetParameterDescriptionList, getParameterDescriptionList,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_PARAMETER_DESCRIPTION *array, int capacity, int *count), system, array,
     capacity, count)
FLAT(System, GetParameterLabelByName, getParameterLabelByName,
     (ZIRK_QUORIN_SYSTEM * system, const char *name, int labelindex, char *label, int size, int *retrieved), system,
     name, labelindex, label, size, retrieved)
FLAT(System, GetParameterLabelByID, getParameterLabelByID,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label, int size, int *retrieved),
     system, id, labelindex, label, size, retrieved)
FLAT(System, SetNumListeners, setNumListeners, (ZIRK_QUORIN_SYSTEM * system, int numlisteners), system, numlisteners)
FLAT(System, GetNumListeners, getNumListeners, (ZIRK_QUORIN_SYSTEM * system, int *numlisteners), system, numlisteners)
FLAT(System, SetListenerAttributes, setListenerAttributes,
     (ZIRK_QUORIN_SYSTEM * system, int index, const ZIRK_3D_ATTRIBUTES *attributes,
      const ZIRK_VECTOR *attenuationposition),
     system, index, attributes, attenuationposition)
FLAT(System, GetListenerAttributes, getListenerAttributes,
     (ZIRK_QUORIN_SYSTEM * system, int index, ZIRK_3D_ATTRIBUTES *attributes, ZIRK_VECTOR *attenuationposition), system,
     index, attributes, attenuationposition)
FLAT(System, SetListenerWeight, setListenerWeight, (ZIRK_QUORIN_SYSTEM * system, int index, float weight), system,
     index, weight)
FLAT(System, GetListenerWeight, getListenerWeight, (ZIRK_QUORIN_SYSTEM * system, int index, float *weight), system,
     index, weight)
FLAT(System, GetCPUUsage, getCPUUsage,
     (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_CPU_USAGE *usage, ZIRK_CPU_USAGE *coreusage), system, usage, coreusage)
FLAT(System, GetBufferUsage, getBufferUsage, (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_BUFFER_USAGE *usage), system,
     usage)
FLAT(System, ResetBufferUsage, resetBufferUsage, (ZIRK_QUORIN_SYSTEM * system), system)
FLAT(System, GetMemoryUsage, getMemoryUsage, (ZIRK_QUORIN_SYSTEM * system, ZIRK_QUORIN_MEMORY_USAGE *memoryusage),
     system, memoryusage)
FLAT(System, RegisterPlugin, registerPlugin, (ZIRK_QUORIN_SYSTEM * system, const ZIRK_DSP_DESCRIPTION *description),
     system, description)
FLAT(System, UnregisterPlugin, unregisterPlugin, (ZIRK_QUORIN_SYSTEM * system, const char *name), system, name)
FLAT(System, StartCommandCapture, startCommandCapture,
     (ZIRK_QUORIN_SYSTEM * system, const char *filename, ZIRK_QUORIN_CAPTURE_FLAGS flags), system, filename, flags)
FLAT(System, StopCommandCapture, stopCommandCapture, (ZIRK_QUORIN_SYSTEM * system), system)
FLAT(System, LoadCommandReplay, loadCommandReplay,
     (ZIRK_QUORIN_SYSTEM * system, const char *filename, ZIRK_QUORIN_REPLAY_FLAGS flags,
      ZIRK_QUORIN_COMMANDREPLAY **replay),
     system, filename, flags, replay)

// --- EventDescription

FLAT_VALID(EventDescription)
FLAT(EventDescription, GetID, getID, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_GUID *id), eventdescription,
     id)
FLAT(EventDescription, GetPath, getPath,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, char *path, int size, int *retrieved), eventdescription, path,
     size, retrieved)
FLAT(EventDescription, CreateInstance, createInstance,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_QUORIN_EVENTINSTANCE **instance), eventdescription,
     instance)
FLAT(EventDescription, GetInstanceCount, getInstanceCount,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, int *count), eventdescription, count)
FLAT(EventDescription, GetInstanceList, getInstanceList,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_QUORIN_EVENTINSTANCE **array, int capacity, int *count),
     eventdescription, array, capacity, count)
FLAT(EventDescription, ReleaseAllInstances, releaseAllInstances, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription),
     eventdescription)
FLAT(EventDescription, LoadSampleData, loadSampleData, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription),
     eventdescription)
FLAT(EventDescription, UnloadSampleData, unloadSampleData, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription),
     eventdescription)
FLAT(EventDescription, GetSampleLoadingState, getSampleLoadingState,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_QUORIN_LOADING_STATE *state), eventdescription, state)
FLAT(EventDescription, GetLength, getLength, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, int *length),
     eventdescription, length)
FLAT(EventDescription, GetMinMaxDistance, getMinMaxDistance,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, float *min, float *max), eventdescription, min, max)
FLAT(EventDescription, GetSoundSize, getSoundSize, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, float *size),
     eventdescription, size)
FLAT(EventDescription, IsSnapshot, isSnapshot, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_BOOL *snapshot),
     eventdescription, snapshot)
FLAT(EventDescription, IsOneshot, isOneshot, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_BOOL *oneshot),
     eventdescription, oneshot)
FLAT(EventDescription, IsStream, isStream, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_BOOL *isstream),
     eventdescription, isstream)
FLAT(EventDescription, Is3D, is3D, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_BOOL *is3d), eventdescription,
     is3d)
FLAT(EventDescription, IsDopplerEnabled, isDopplerEnabled,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_BOOL *doppler), eventdescription, doppler)
FLAT(EventDescription, HasSustainPoint, hasSustainPoint,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_BOOL *sustainpoint), eventdescription, sustainpoint)
FLAT(EventDescription, GetParameterDescriptionCount, getParameterDescriptionCount,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, int *count), eventdescription, count)
FLAT(EventDescription, GetParameterDescriptionByIndex, getParameterDescriptionByIndex,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, int index, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter),
     eventdescription, index, parameter)
FLAT(EventDescription, GetParameterDescriptionByName, getParameterDescriptionByName,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, const char *name, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter),
     eventdescription, name, parameter)
FLAT(EventDescription, GetParameterDescriptionByID, getParameterDescriptionByID,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_QUORIN_PARAMETER_ID id,
      ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter),
     eventdescription, id, parameter)
FLAT(EventDescription, GetParameterLabelByIndex, getParameterLabelByIndex,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, int index, int labelindex, char *label, int size,
      int *retrieved),
     eventdescription, index, labelindex, label, size, retrieved)
FLAT(EventDescription, GetParameterLabelByName, getParameterLabelByName,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, const char *name, int labelindex, char *label, int size,
      int *retrieved),
     eventdescription, name, labelindex, label, size, retrieved)
FLAT(EventDescription, GetParameterLabelByID, getParameterLabelByID,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label,
      int size, int *retrieved),
     eventdescription, id, labelindex, label, size, retrieved)
FLAT(EventDescription, GetUserPropertyCount, getUserPropertyCount,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, int *count), eventdescription, count)
FLAT(EventDescription, GetUserPropertyByIndex, getUserPropertyByIndex,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, int index, ZIRK_QUORIN_USER_PROPERTY *property),
     eventdescription, index, property)
FLAT(EventDescription, GetUserProperty, getUserProperty,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, const char *name, ZIRK_QUORIN_USER_PROPERTY *property),
     eventdescription, name, property)
FLAT(EventDescription, SetCallback, setCallback,
     (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, ZIRK_QUORIN_EVENT_CALLBACK callback,
      ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask),
     eventdescription, callback, callbackmask)
FLAT(EventDescription, SetUserData, setUserData, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, void *userdata),
     eventdescription, userdata)
FLAT(EventDescription, GetUserData, getUserData, (ZIRK_QUORIN_EVENTDESCRIPTION * eventdescription, void **userdata),
     eventdescription, userdata)

// --- EventInstance

FLAT_VALID(EventInstance)
FLAT(EventInstance, GetDescription, getDescription,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_EVENTDESCRIPTION **description), eventinstance,
     description)
FLAT(EventInstance, GetSystem, getSystem, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_SYSTEM **system),
     eventinstance, system)
FLAT(EventInstance, Start, start, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance), eventinstance)
FLAT(EventInstance, Stop, stop, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_STOP_MODE mode), eventinstance,
     mode)
FLAT(EventInstance, Release, release, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance), eventinstance)
FLAT(EventInstance, GetPlaybackState, getPlaybackState,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_PLAYBACK_STATE *state), eventinstance, state)
FLAT(EventInstance, SetPaused, setPaused, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_BOOL paused), eventinstance,
     paused)
FLAT(EventInstance, GetPaused, getPaused, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_BOOL *paused), eventinstance,
     paused)
FLAT(EventInstance, KeyOff, keyOff, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance), eventinstance)
FLAT(EventInstance, SetTimelinePosition, setTimelinePosition, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, int position),
     eventinstance, position)
FLAT(EventInstance, GetTimelinePosition, getTimelinePosition,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, int *position), eventinstance, position)
FLAT(EventInstance, IsVirtual, isVirtual, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_BOOL *virtualstate),
     eventinstance, virtualstate)
FLAT(EventInstance, SetVolume, setVolume, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, float volume), eventinstance,
     volume)
FLAT(EventInstance, GetVolume, getVolume,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, float *volume, float *finalvolume), eventinstance, volume, finalvolume)
FLAT(EventInstance, SetPitch, setPitch, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, float pitch), eventinstance, pitch)
FLAT(EventInstance, GetPitch, getPitch, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, float *pitch, float *finalpitch),
     eventinstance, pitch, finalpitch)
FLAT(EventInstance, SetReverbLevel, setReverbLevel, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, int index, float level),
     eventinstance, index, level)
FLAT(EventInstance, GetReverbLevel, getReverbLevel,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, int index, float *level), eventinstance, index, level)
FLAT(EventInstance, SetProperty, setProperty,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_EVENT_PROPERTY index, float value), eventinstance, index,
     value)
FLAT(EventInstance, GetProperty, getProperty,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_EVENT_PROPERTY index, float *value), eventinstance, index,
     value)
FLAT(EventInstance, GetChannelGroup, getChannelGroup,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_CHANNELGROUP **group), eventinstance, group)
FLAT(EventInstance, Set3DAttributes, set3DAttributes,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, const ZIRK_3D_ATTRIBUTES *attributes), eventinstance, attributes)
FLAT(EventInstance, Get3DAttributes, get3DAttributes,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_3D_ATTRIBUTES *attributes), eventinstance, attributes)
FLAT(EventInstance, SetListenerMask, setListenerMask, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, unsigned int mask),
     eventinstance, mask)
FLAT(EventInstance, GetListenerMask, getListenerMask, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, unsigned int *mask),
     eventinstance, mask)
FLAT(EventInstance, GetMinMaxDistance, getMinMaxDistance,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, float *min, float *max), eventinstance, min, max)
FLAT(EventInstance, GetParameterByID, getParameterByID,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue),
     eventinstance, id, value, finalvalue)
FLAT(EventInstance, SetParameterByID, setParameterByID,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_PARAMETER_ID id, float value, ZIRK_BOOL ignoreseekspeed),
     eventinstance, id, value, ignoreseekspeed)
FLAT(EventInstance, SetParameterByIDWithLabel, setParameterByIDWithLabel,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_PARAMETER_ID id, const char *label,
      ZIRK_BOOL ignoreseekspeed),
     eventinstance, id, label, ignoreseekspeed)
FLAT(EventInstance, SetParametersByIDs, setParametersByIDs,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
      ZIRK_BOOL ignoreseekspeed),
     eventinstance, ids, values, count, ignoreseekspeed)
FLAT(EventInstance, GetParameterByName, getParameterByName,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, const char *name, float *value, float *finalvalue), eventinstance,
     name, value, finalvalue)
FLAT(EventInstance, SetParameterByName, setParameterByName,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, const char *name, float value, ZIRK_BOOL ignoreseekspeed),
     eventinstance, name, value, ignoreseekspeed)
FLAT(EventInstance, SetParameterByNameWithLabel, setParameterByNameWithLabel,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, const char *name, const char *label, ZIRK_BOOL ignoreseekspeed),
     eventinstance, name, label, ignoreseekspeed)
FLAT(EventInstance, GetCPUUsage, getCPUUsage,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, unsigned int *exclusive, unsigned int *inclusive), eventinstance,
     exclusive, inclusive)
FLAT(EventInstance, GetMemoryUsage, getMemoryUsage,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_MEMORY_USAGE *memoryusage), eventinstance, memoryusage)
FLAT(EventInstance, SetCallback, setCallback,
     (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, ZIRK_QUORIN_EVENT_CALLBACK callback,
      ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask),
     eventinstance, callback, callbackmask)
FLAT(EventInstance, SetUserData, setUserData, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, void *userdata),
     eventinstance, userdata)
FLAT(EventInstance, GetUserData, getUserData, (ZIRK_QUORIN_EVENTINSTANCE * eventinstance, void **userdata),
     eventinstance, userdata)

// --- Bus

FLAT_VALID(Bus)
FLAT(Bus, GetID, getID, (ZIRK_QUORIN_BUS * bus, ZIRK_GUID *id), bus, id)
FLAT(Bus, GetPath, getPath, (ZIRK_QUORIN_BUS * bus, char *path, int size, int *retrieved), bus, path, size, retrieved)
FLAT(Bus, SetVolume, setVolume, (ZIRK_QUORIN_BUS * bus, float volume), bus, volume)
FLAT(Bus, GetVolume, getVolume, (ZIRK_QUORIN_BUS * bus, float *volume, float *finalvolume), bus, volume, finalvolume)
FLAT(Bus, SetPaused, setPaused, (ZIRK_QUORIN_BUS * bus, ZIRK_BOOL paused), bus, paused)
FLAT(Bus, GetPaused, getPaused, (ZIRK_QUORIN_BUS * bus, ZIRK_BOOL *paused), bus, paused)
FLAT(Bus, SetMute, setMute, (ZIRK_QUORIN_BUS * bus, ZIRK_BOOL mute), bus, mute)
FLAT(Bus, GetMute, getMute, (ZIRK_QUORIN_BUS * bus, ZIRK_BOOL *mute), bus, mute)
FLAT(Bus, StopAllEvents, stopAllEvents, (ZIRK_QUORIN_BUS * bus, ZIRK_QUORIN_STOP_MODE mode), bus, mode)
FLAT(Bus, SetPortIndex, setPortIndex, (ZIRK_QUORIN_BUS * bus, uint64_t index), bus, index)
FLAT(Bus, GetPortIndex, getPortIndex, (ZIRK_QUORIN_BUS * bus, uint64_t *index), bus, index)
FLAT(Bus, LockChannelGroup, lockChannelGroup, (ZIRK_QUORIN_BUS * bus), bus)
FLAT(Bus, UnlockChannelGroup, unlockChannelGroup, (ZIRK_QUORIN_BUS * bus), bus)
FLAT(Bus, GetChannelGroup, getChannelGroup, (ZIRK_QUORIN_BUS * bus, ZIRK_CHANNELGROUP **group), bus, group)
FLAT(Bus, GetCPUUsage, getCPUUsage, (ZIRK_QUORIN_BUS * bus, unsigned int *exclusive, unsigned int *inclusive), bus,
     exclusive, inclusive)
FLAT(Bus, GetMemoryUsage, getMemoryUsage, (ZIRK_QUORIN_BUS * bus, ZIRK_QUORIN_MEMORY_USAGE *memoryusage), bus,
     memoryusage)

// --- VCA

FLAT_VALID(VCA)
FLAT(VCA, GetID, getID, (ZIRK_QUORIN_VCA * vca, ZIRK_GUID *id), vca, id)
FLAT(VCA, GetPath, getPath, (ZIRK_QUORIN_VCA * vca, char *path, int size, int *retrieved), vca, path, size, retrieved)
FLAT(VCA, SetVolume, setVolume, (ZIRK_QUORIN_VCA * vca, float volume), vca, volume)
FLAT(VCA, GetVolume, getVolume, (ZIRK_QUORIN_VCA * vca, float *volume, float *finalvolume), vca, volume, finalvolume)

// --- Bank

FLAT_VALID(Bank)
FLAT(Bank, GetID, getID, (ZIRK_QUORIN_BANK * bank, ZIRK_GUID *id), bank, id)
FLAT(Bank, GetPath, getPath, (ZIRK_QUORIN_BANK * bank, char *path, int size, int *retrieved), bank, path, size,
     retrieved)
FLAT(Bank, Unload, unload, (ZIRK_QUORIN_BANK * bank), bank)
FLAT(Bank, GetLoadingState, getLoadingState, (ZIRK_QUORIN_BANK * bank, ZIRK_QUORIN_LOADING_STATE *state), bank, state)
FLAT(Bank, LoadSampleData, loadSampleData, (ZIRK_QUORIN_BANK * bank), bank)
FLAT(Bank, UnloadSampleData, unloadSampleData, (ZIRK_QUORIN_BANK * bank), bank)
FLAT(Bank, GetSampleLoadingState, getSampleLoadingState, (ZIRK_QUORIN_BANK * bank, ZIRK_QUORIN_LOADING_STATE *state),
     bank, state)
FLAT(Bank, GetEventCount, getEventCount, (ZIRK_QUORIN_BANK * bank, int *count), bank, count)
FLAT(Bank, GetEventList, getEventList,
     (ZIRK_QUORIN_BANK * bank, ZIRK_QUORIN_EVENTDESCRIPTION **array, int capacity, int *count), bank, array, capacity,
     count)
FLAT(Bank, GetBusCount, getBusCount, (ZIRK_QUORIN_BANK * bank, int *count), bank, count)
FLAT(Bank, GetBusList, getBusList, (ZIRK_QUORIN_BANK * bank, ZIRK_QUORIN_BUS **array, int capacity, int *count), bank,
     array, capacity, count)
FLAT(Bank, GetVCACount, getVCACount, (ZIRK_QUORIN_BANK * bank, int *count), bank, count)
FLAT(Bank, GetVCAList, getVCAList, (ZIRK_QUORIN_BANK * bank, ZIRK_QUORIN_VCA **array, int capacity, int *count), bank,
     array, capacity, count)
FLAT(Bank, GetStringCount, getStringCount, (ZIRK_QUORIN_BANK * bank, int *count), bank, count)
FLAT(Bank, GetStringInfo, getStringInfo,
     (ZIRK_QUORIN_BANK * bank, int index, ZIRK_GUID *id, char *path, int size, int *retrieved), bank, index, id, path,
     size, retrieved)
FLAT(Bank, SetUserData, setUserData, (ZIRK_QUORIN_BANK * bank, void *userdata), bank, userdata)
FLAT(Bank, GetUserData, getUserData, (ZIRK_QUORIN_BANK * bank, void **userdata), bank, userdata)

// --- CommandReplay

FLAT_VALID(CommandReplay)
FLAT(CommandReplay, GetSystem, getSystem, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, ZIRK_QUORIN_SYSTEM **system),
     commandreplay, system)
FLAT(CommandReplay, GetLength, getLength, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, float *length), commandreplay,
     length)
FLAT(CommandReplay, GetCommandCount, getCommandCount, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, int *count),
     commandreplay, count)
FLAT(CommandReplay, GetCommandInfo, getCommandInfo,
     (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, int commandindex, ZIRK_QUORIN_COMMAND_INFO *info), commandreplay,
     commandindex, info)
FLAT(CommandReplay, GetCommandString, getCommandString,
     (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, int commandindex, char *buffer, int length), commandreplay,
     commandindex, buffer, length)
FLAT(CommandReplay, GetCommandAtTime, getCommandAtTime,
     (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, float time, int *commandindex), commandreplay, time, commandindex)
FLAT(CommandReplay, SetBankPath, setBankPath, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, const char *bankpath),
     commandreplay, bankpath)
FLAT(CommandReplay, Start, start, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay), commandreplay)
FLAT(CommandReplay, Stop, stop, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay), commandreplay)
FLAT(CommandReplay, SeekToTime, seekToTime, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, float time), commandreplay,
     time)
FLAT(CommandReplay, SeekToCommand, seekToCommand, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, int commandindex),
     commandreplay, commandindex)
FLAT(CommandReplay, SetPaused, setPaused, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, ZIRK_BOOL paused), commandreplay,
     paused)
FLAT(CommandReplay, GetPaused, getPaused, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, ZIRK_BOOL *paused), commandreplay,
     paused)
FLAT(CommandReplay, GetPlaybackState, getPlaybackState,
     (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, ZIRK_QUORIN_PLAYBACK_STATE *state), commandreplay, state)
FLAT(CommandReplay, GetCurrentCommand, getCurrentCommand,
     (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, int *commandindex, float *currenttime), commandreplay, commandindex,
     currenttime)
FLAT(CommandReplay, Release, release, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay), commandreplay)
FLAT(CommandReplay, SetFrameCallback, setFrameCallback,
     (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, ZIRK_QUORIN_REPLAY_FRAME_CALLBACK callback), commandreplay, callback)
FLAT(CommandReplay, SetLoadBankCallback, setLoadBankCallback,
     (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK callback), commandreplay,
     callback)
FLAT(CommandReplay, SetCreateInstanceCallback, setCreateInstanceCallback,
     (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK callback), commandreplay,
     callback)
FLAT(CommandReplay, SetUserData, setUserData, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, void *userdata),
     commandreplay, userdata)
FLAT(CommandReplay, GetUserData, getUserData, (ZIRK_QUORIN_COMMANDREPLAY * commandreplay, void **userdata),
     commandreplay, userdata)
