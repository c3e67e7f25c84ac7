// The event runtime as plain C functions. A handle is the same number in both forms, so each function only passes on
// its arguments. Booleans are an int here, and are 0 after a failure.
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

#define FLAT_PARAMETERS(...) __VA_OPT__(, ) __VA_ARGS__
#define FLAT(Class, Name, method, parameters, ...)                                                                     \
    ZIRK_RESULT ZIRK_Quorin_##Class##_##Name(Quorin::Class *self FLAT_PARAMETERS parameters)                           \
    {                                                                                                                  \
        return flat(&Quorin::Class::method, self __VA_OPT__(, ) __VA_ARGS__);                                          \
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

// clang-format off

// --- System

FLAT_VALID(System)
FLAT(System, Initialize, initialize, (int maxchannels, ZIRK_QUORIN_INITFLAGS quorinflags, ZIRK_INITFLAGS flags,
    void *extradriverdata), maxchannels, quorinflags, flags, extradriverdata)
FLAT(System, Release, release, ())
FLAT(System, Update, update, ())
FLAT(System, FlushCommands, flushCommands, ())
FLAT(System, FlushSampleLoading, flushSampleLoading, ())
FLAT(System, GetCoreSystem, getCoreSystem, (ZIRK_SYSTEM **coresystem), coresystem)
FLAT(System, SetAdvancedSettings, setAdvancedSettings, (ZIRK_QUORIN_ADVANCEDSETTINGS *settings), settings)
FLAT(System, GetAdvancedSettings, getAdvancedSettings, (ZIRK_QUORIN_ADVANCEDSETTINGS *settings), settings)
FLAT(System, SetCallback, setCallback, (ZIRK_QUORIN_SYSTEM_CALLBACK callback,
    ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE callbackmask), callback, callbackmask)
FLAT(System, SetUserData, setUserData, (void *userdata), userdata)
FLAT(System, GetUserData, getUserData, (void **userdata), userdata)
FLAT(System, LoadBankFile, loadBankFile, (const char *filename, ZIRK_QUORIN_LOAD_BANK_FLAGS flags,
    ZIRK_QUORIN_BANK **bank), filename, flags, bank)
FLAT(System, LoadBankMemory, loadBankMemory, (const char *buffer, int length, ZIRK_QUORIN_LOAD_MEMORY_MODE mode,
    ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank), buffer, length, mode, flags, bank)
FLAT(System, LoadBankCustom, loadBankCustom, (const ZIRK_QUORIN_BANK_INFO *info, ZIRK_QUORIN_LOAD_BANK_FLAGS flags,
    ZIRK_QUORIN_BANK **bank), info, flags, bank)
FLAT(System, UnloadAll, unloadAll, ())
FLAT(System, GetBankCount, getBankCount, (int *count), count)
FLAT(System, GetBankList, getBankList, (ZIRK_QUORIN_BANK **array, int capacity, int *count), array, capacity, count)
FLAT(System, GetEvent, getEvent, (const char *path, ZIRK_QUORIN_EVENTDESCRIPTION **event), path, event)
FLAT(System, GetBus, getBus, (const char *path, ZIRK_QUORIN_BUS **bus), path, bus)
FLAT(System, GetVCA, getVCA, (const char *path, ZIRK_QUORIN_VCA **vca), path, vca)
FLAT(System, GetBank, getBank, (const char *path, ZIRK_QUORIN_BANK **bank), path, bank)
FLAT(System, GetEventByID, getEventByID, (const ZIRK_GUID *id, ZIRK_QUORIN_EVENTDESCRIPTION **event), id, event)
FLAT(System, GetBusByID, getBusByID, (const ZIRK_GUID *id, ZIRK_QUORIN_BUS **bus), id, bus)
FLAT(System, GetVCAByID, getVCAByID, (const ZIRK_GUID *id, ZIRK_QUORIN_VCA **vca), id, vca)
FLAT(System, GetBankByID, getBankByID, (const ZIRK_GUID *id, ZIRK_QUORIN_BANK **bank), id, bank)
FLAT(System, LookupID, lookupID, (const char *path, ZIRK_GUID *id), path, id)
FLAT(System, LookupPath, lookupPath, (const ZIRK_GUID *id, char *path, int size, int *retrieved), id, path, size,
    retrieved)
FLAT(System, GetSoundInfo, getSoundInfo, (const char *key, ZIRK_QUORIN_SOUND_INFO *info), key, info)
FLAT(System, GetParameterByID, getParameterByID, (ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue), id,
    value, finalvalue)
FLAT(System, SetParameterByID, setParameterByID, (ZIRK_QUORIN_PARAMETER_ID id, float value, ZIRK_BOOL ignoreseekspeed),
    id, value, ignoreseekspeed)
FLAT(System, SetParameterByIDWithLabel, setParameterByIDWithLabel, (ZIRK_QUORIN_PARAMETER_ID id, const char *label,
    ZIRK_BOOL ignoreseekspeed), id, label, ignoreseekspeed)
FLAT(System, SetParametersByIDs, setParametersByIDs, (const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
    ZIRK_BOOL ignoreseekspeed), ids, values, count, ignoreseekspeed)
FLAT(System, GetParameterByName, getParameterByName, (const char *name, float *value, float *finalvalue), name, value,
    finalvalue)
FLAT(System, SetParameterByName, setParameterByName, (const char *name, float value, ZIRK_BOOL ignoreseekspeed), name,
    value, ignoreseekspeed)
FLAT(System, SetParameterByNameWithLabel, setParameterByNameWithLabel, (const char *name, const char *label,
    ZIRK_BOOL ignoreseekspeed), name, label, ignoreseekspeed)
FLAT(System, GetParameterDescriptionByName, getParameterDescriptionByName, (const char *name,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), name, parameter)
FLAT(System, GetParameterDescriptionByID, getParameterDescriptionByID, (ZIRK_QUORIN_PARAMETER_ID id,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), id, parameter)
FLAT(System, GetParameterDescriptionCount, getParameterDescriptionCount, (int *count), count)
FLAT(System, GetParameterDescriptionList, getParameterDescriptionList, (ZIRK_QUORIN_PARAMETER_DESCRIPTION *array,
    int capacity, int *count), array, capacity, count)
FLAT(System, GetParameterLabelByName, getParameterLabelByName, (const char *name, int labelindex, char *label, int size,
    int *retrieved), name, labelindex, label, size, retrieved)
FLAT(System, GetParameterLabelByID, getParameterLabelByID, (ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label,
    int size, int *retrieved), id, labelindex, label, size, retrieved)
FLAT(System, SetNumListeners, setNumListeners, (int numlisteners), numlisteners)
FLAT(System, GetNumListeners, getNumListeners, (int *numlisteners), numlisteners)
FLAT(System, SetListenerAttributes, setListenerAttributes, (int index, const ZIRK_3D_ATTRIBUTES *attributes,
    const ZIRK_VECTOR *attenuationposition), index, attributes, attenuationposition)
FLAT(System, GetListenerAttributes, getListenerAttributes, (int index, ZIRK_3D_ATTRIBUTES *attributes,
    ZIRK_VECTOR *attenuationposition), index, attributes, attenuationposition)
FLAT(System, SetListenerWeight, setListenerWeight, (int index, float weight), index, weight)
FLAT(System, GetListenerWeight, getListenerWeight, (int index, float *weight), index, weight)
FLAT(System, GetCPUUsage, getCPUUsage, (ZIRK_QUORIN_CPU_USAGE *usage, ZIRK_CPU_USAGE *coreusage), usage, coreusage)
FLAT(System, GetBufferUsage, getBufferUsage, (ZIRK_QUORIN_BUFFER_USAGE *usage), usage)
FLAT(System, ResetBufferUsage, resetBufferUsage, ())
FLAT(System, GetMemoryUsage, getMemoryUsage, (ZIRK_QUORIN_MEMORY_USAGE *memoryusage), memoryusage)
FLAT(System, RegisterPlugin, registerPlugin, (const ZIRK_DSP_DESCRIPTION *description), description)
FLAT(System, UnregisterPlugin, unregisterPlugin, (const char *name), name)
FLAT(System, StartCommandCapture, startCommandCapture, (const char *filename, ZIRK_QUORIN_CAPTURE_FLAGS flags),
    filename, flags)
FLAT(System, StopCommandCapture, stopCommandCapture, ())
FLAT(System, LoadCommandReplay, loadCommandReplay, (const char *filename, ZIRK_QUORIN_REPLAY_FLAGS flags,
    ZIRK_QUORIN_COMMANDREPLAY **replay), filename, flags, replay)

// --- EventDescription

FLAT_VALID(EventDescription)
FLAT(EventDescription, GetID, getID, (ZIRK_GUID *id), id)
FLAT(EventDescription, GetPath, getPath, (char *path, int size, int *retrieved), path, size, retrieved)
FLAT(EventDescription, CreateInstance, createInstance, (ZIRK_QUORIN_EVENTINSTANCE **instance), instance)
FLAT(EventDescription, GetInstanceCount, getInstanceCount, (int *count), count)
FLAT(EventDescription, GetInstanceList, getInstanceList, (ZIRK_QUORIN_EVENTINSTANCE **array, int capacity, int *count),
    array, capacity, count)
FLAT(EventDescription, ReleaseAllInstances, releaseAllInstances, ())
FLAT(EventDescription, LoadSampleData, loadSampleData, ())
FLAT(EventDescription, UnloadSampleData, unloadSampleData, ())
FLAT(EventDescription, GetSampleLoadingState, getSampleLoadingState, (ZIRK_QUORIN_LOADING_STATE *state), state)
FLAT(EventDescription, GetLength, getLength, (int *length), length)
FLAT(EventDescription, GetMinMaxDistance, getMinMaxDistance, (float *min, float *max), min, max)
FLAT(EventDescription, GetSoundSize, getSoundSize, (float *size), size)
FLAT(EventDescription, IsSnapshot, isSnapshot, (ZIRK_BOOL *snapshot), snapshot)
FLAT(EventDescription, IsOneshot, isOneshot, (ZIRK_BOOL *oneshot), oneshot)
FLAT(EventDescription, IsStream, isStream, (ZIRK_BOOL *isstream), isstream)
FLAT(EventDescription, Is3D, is3D, (ZIRK_BOOL *is3d), is3d)
FLAT(EventDescription, IsDopplerEnabled, isDopplerEnabled, (ZIRK_BOOL *doppler), doppler)
FLAT(EventDescription, HasSustainPoint, hasSustainPoint, (ZIRK_BOOL *sustainpoint), sustainpoint)
FLAT(EventDescription, GetParameterDescriptionCount, getParameterDescriptionCount, (int *count), count)
FLAT(EventDescription, GetParameterDescriptionByIndex, getParameterDescriptionByIndex, (int index,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), index, parameter)
FLAT(EventDescription, GetParameterDescriptionByName, getParameterDescriptionByName, (const char *name,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), name, parameter)
FLAT(EventDescription, GetParameterDescriptionByID, getParameterDescriptionByID, (ZIRK_QUORIN_PARAMETER_ID id,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), id, parameter)
FLAT(EventDescription, GetParameterLabelByIndex, getParameterLabelByIndex, (int index, int labelindex, char *label,
    int size, int *retrieved), index, labelindex, label, size, retrieved)
FLAT(EventDescription, GetParameterLabelByName, getParameterLabelByName, (const char *name, int labelindex, char *label,
    int size, int *retrieved), name, labelindex, label, size, retrieved)
FLAT(EventDescription, GetParameterLabelByID, getParameterLabelByID, (ZIRK_QUORIN_PARAMETER_ID id, int labelindex,
    char *label, int size, int *retrieved), id, labelindex, label, size, retrieved)
FLAT(EventDescription, GetUserPropertyCount, getUserPropertyCount, (int *count), count)
FLAT(EventDescription, GetUserPropertyByIndex, getUserPropertyByIndex, (int index, ZIRK_QUORIN_USER_PROPERTY *property),
    index, property)
FLAT(EventDescription, GetUserProperty, getUserProperty, (const char *name, ZIRK_QUORIN_USER_PROPERTY *property), name,
    property)
FLAT(EventDescription, SetCallback, setCallback, (ZIRK_QUORIN_EVENT_CALLBACK callback,
    ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask), callback, callbackmask)
FLAT(EventDescription, SetUserData, setUserData, (void *userdata), userdata)
FLAT(EventDescription, GetUserData, getUserData, (void **userdata), userdata)

// --- EventInstance

FLAT_VALID(EventInstance)
FLAT(EventInstance, GetDescription, getDescription, (ZIRK_QUORIN_EVENTDESCRIPTION **description), description)
FLAT(EventInstance, GetSystem, getSystem, (ZIRK_QUORIN_SYSTEM **system), system)
FLAT(EventInstance, Start, start, ())
FLAT(EventInstance, Stop, stop, (ZIRK_QUORIN_STOP_MODE mode), mode)
FLAT(EventInstance, Release, release, ())
FLAT(EventInstance, GetPlaybackState, getPlaybackState, (ZIRK_QUORIN_PLAYBACK_STATE *state), state)
FLAT(EventInstance, SetPaused, setPaused, (ZIRK_BOOL paused), paused)
FLAT(EventInstance, GetPaused, getPaused, (ZIRK_BOOL *paused), paused)
FLAT(EventInstance, KeyOff, keyOff, ())
FLAT(EventInstance, SetTimelinePosition, setTimelinePosition, (int position), position)
FLAT(EventInstance, GetTimelinePosition, getTimelinePosition, (int *position), position)
FLAT(EventInstance, IsVirtual, isVirtual, (ZIRK_BOOL *virtualstate), virtualstate)
FLAT(EventInstance, SetVolume, setVolume, (float volume), volume)
FLAT(EventInstance, GetVolume, getVolume, (float *volume, float *finalvolume), volume, finalvolume)
FLAT(EventInstance, SetPitch, setPitch, (float pitch), pitch)
FLAT(EventInstance, GetPitch, getPitch, (float *pitch, float *finalpitch), pitch, finalpitch)
FLAT(EventInstance, SetReverbLevel, setReverbLevel, (int index, float level), index, level)
FLAT(EventInstance, GetReverbLevel, getReverbLevel, (int index, float *level), index, level)
FLAT(EventInstance, SetProperty, setProperty, (ZIRK_QUORIN_EVENT_PROPERTY index, float value), index, value)
FLAT(EventInstance, GetProperty, getProperty, (ZIRK_QUORIN_EVENT_PROPERTY index, float *value), index, value)
FLAT(EventInstance, GetChannelGroup, getChannelGroup, (ZIRK_CHANNELGROUP **group), group)
FLAT(EventInstance, Set3DAttributes, set3DAttributes, (const ZIRK_3D_ATTRIBUTES *attributes), attributes)
FLAT(EventInstance, Get3DAttributes, get3DAttributes, (ZIRK_3D_ATTRIBUTES *attributes), attributes)
FLAT(EventInstance, SetListenerMask, setListenerMask, (unsigned int mask), mask)
FLAT(EventInstance, GetListenerMask, getListenerMask, (unsigned int *mask), mask)
FLAT(EventInstance, GetMinMaxDistance, getMinMaxDistance, (float *min, float *max), min, max)
FLAT(EventInstance, GetParameterByID, getParameterByID, (ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue),
    id, value, finalvalue)
FLAT(EventInstance, SetParameterByID, setParameterByID, (ZIRK_QUORIN_PARAMETER_ID id, float value,
    ZIRK_BOOL ignoreseekspeed), id, value, ignoreseekspeed)
FLAT(EventInstance, SetParameterByIDWithLabel, setParameterByIDWithLabel, (ZIRK_QUORIN_PARAMETER_ID id,
    const char *label, ZIRK_BOOL ignoreseekspeed), id, label, ignoreseekspeed)
FLAT(EventInstance, SetParametersByIDs, setParametersByIDs, (const ZIRK_QUORIN_PARAMETER_ID *ids, float *values,
    int count, ZIRK_BOOL ignoreseekspeed), ids, values, count, ignoreseekspeed)
FLAT(EventInstance, GetParameterByName, getParameterByName, (const char *name, float *value, float *finalvalue), name,
    value, finalvalue)
FLAT(EventInstance, SetParameterByName, setParameterByName, (const char *name, float value, ZIRK_BOOL ignoreseekspeed),
    name, value, ignoreseekspeed)
FLAT(EventInstance, SetParameterByNameWithLabel, setParameterByNameWithLabel, (const char *name, const char *label,
    ZIRK_BOOL ignoreseekspeed), name, label, ignoreseekspeed)
FLAT(EventInstance, GetCPUUsage, getCPUUsage, (unsigned int *exclusive, unsigned int *inclusive), exclusive, inclusive)
FLAT(EventInstance, GetMemoryUsage, getMemoryUsage, (ZIRK_QUORIN_MEMORY_USAGE *memoryusage), memoryusage)
FLAT(EventInstance, SetCallback, setCallback, (ZIRK_QUORIN_EVENT_CALLBACK callback,
    ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask), callback, callbackmask)
FLAT(EventInstance, SetUserData, setUserData, (void *userdata), userdata)
FLAT(EventInstance, GetUserData, getUserData, (void **userdata), userdata)

// --- Bus

FLAT_VALID(Bus)
FLAT(Bus, GetID, getID, (ZIRK_GUID *id), id)
FLAT(Bus, GetPath, getPath, (char *path, int size, int *retrieved), path, size, retrieved)
FLAT(Bus, SetVolume, setVolume, (float volume), volume)
FLAT(Bus, GetVolume, getVolume, (float *volume, float *finalvolume), volume, finalvolume)
FLAT(Bus, SetPaused, setPaused, (ZIRK_BOOL paused), paused)
FLAT(Bus, GetPaused, getPaused, (ZIRK_BOOL *paused), paused)
FLAT(Bus, SetMute, setMute, (ZIRK_BOOL mute), mute)
FLAT(Bus, GetMute, getMute, (ZIRK_BOOL *mute), mute)
FLAT(Bus, StopAllEvents, stopAllEvents, (ZIRK_QUORIN_STOP_MODE mode), mode)
FLAT(Bus, SetPortIndex, setPortIndex, (uint64_t index), index)
FLAT(Bus, GetPortIndex, getPortIndex, (uint64_t *index), index)
FLAT(Bus, LockChannelGroup, lockChannelGroup, ())
FLAT(Bus, UnlockChannelGroup, unlockChannelGroup, ())
FLAT(Bus, GetChannelGroup, getChannelGroup, (ZIRK_CHANNELGROUP **group), group)
FLAT(Bus, GetCPUUsage, getCPUUsage, (unsigned int *exclusive, unsigned int *inclusive), exclusive, inclusive)
FLAT(Bus, GetMemoryUsage, getMemoryUsage, (ZIRK_QUORIN_MEMORY_USAGE *memoryusage), memoryusage)

// --- VCA

FLAT_VALID(VCA)
FLAT(VCA, GetID, getID, (ZIRK_GUID *id), id)
FLAT(VCA, GetPath, getPath, (char *path, int size, int *retrieved), path, size, retrieved)
FLAT(VCA, SetVolume, setVolume, (float volume), volume)
FLAT(VCA, GetVolume, getVolume, (float *volume, float *finalvolume), volume, finalvolume)

// --- Bank

FLAT_VALID(Bank)
FLAT(Bank, GetID, getID, (ZIRK_GUID *id), id)
FLAT(Bank, GetPath, getPath, (char *path, int size, int *retrieved), path, size, retrieved)
FLAT(Bank, Unload, unload, ())
FLAT(Bank, GetLoadingState, getLoadingState, (ZIRK_QUORIN_LOADING_STATE *state), state)
FLAT(Bank, LoadSampleData, loadSampleData, ())
FLAT(Bank, UnloadSampleData, unloadSampleData, ())
FLAT(Bank, GetSampleLoadingState, getSampleLoadingState, (ZIRK_QUORIN_LOADING_STATE *state), state)
FLAT(Bank, GetEventCount, getEventCount, (int *count), count)
FLAT(Bank, GetEventList, getEventList, (ZIRK_QUORIN_EVENTDESCRIPTION **array, int capacity, int *count), array,
    capacity, count)
FLAT(Bank, GetBusCount, getBusCount, (int *count), count)
FLAT(Bank, GetBusList, getBusList, (ZIRK_QUORIN_BUS **array, int capacity, int *count), array, capacity, count)
FLAT(Bank, GetVCACount, getVCACount, (int *count), count)
FLAT(Bank, GetVCAList, getVCAList, (ZIRK_QUORIN_VCA **array, int capacity, int *count), array, capacity, count)
FLAT(Bank, GetStringCount, getStringCount, (int *count), count)
FLAT(Bank, GetStringInfo, getStringInfo, (int index, ZIRK_GUID *id, char *path, int size, int *retrieved), index, id,
    path, size, retrieved)
FLAT(Bank, SetUserData, setUserData, (void *userdata), userdata)
FLAT(Bank, GetUserData, getUserData, (void **userdata), userdata)

// --- CommandReplay

FLAT_VALID(CommandReplay)
FLAT(CommandReplay, GetSystem, getSystem, (ZIRK_QUORIN_SYSTEM **system), system)
FLAT(CommandReplay, GetLength, getLength, (float *length), length)
FLAT(CommandReplay, GetCommandCount, getCommandCount, (int *count), count)
FLAT(CommandReplay, GetCommandInfo, getCommandInfo, (int commandindex, ZIRK_QUORIN_COMMAND_INFO *info), commandindex,
    info)
FLAT(CommandReplay, GetCommandString, getCommandString, (int commandindex, char *buffer, int length), commandindex,
    buffer, length)
FLAT(CommandReplay, GetCommandAtTime, getCommandAtTime, (float time, int *commandindex), time, commandindex)
FLAT(CommandReplay, SetBankPath, setBankPath, (const char *bankpath), bankpath)
FLAT(CommandReplay, Start, start, ())
FLAT(CommandReplay, Stop, stop, ())
FLAT(CommandReplay, SeekToTime, seekToTime, (float time), time)
FLAT(CommandReplay, SeekToCommand, seekToCommand, (int commandindex), commandindex)
FLAT(CommandReplay, SetPaused, setPaused, (ZIRK_BOOL paused), paused)
FLAT(CommandReplay, GetPaused, getPaused, (ZIRK_BOOL *paused), paused)
FLAT(CommandReplay, GetPlaybackState, getPlaybackState, (ZIRK_QUORIN_PLAYBACK_STATE *state), state)
FLAT(CommandReplay, GetCurrentCommand, getCurrentCommand, (int *commandindex, float *currenttime), commandindex,
    currenttime)
FLAT(CommandReplay, Release, release, ())
FLAT(CommandReplay, SetFrameCallback, setFrameCallback, (ZIRK_QUORIN_REPLAY_FRAME_CALLBACK callback), callback)
FLAT(CommandReplay, SetLoadBankCallback, setLoadBankCallback, (ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK callback), callback)
FLAT(CommandReplay, SetCreateInstanceCallback, setCreateInstanceCallback,
    (ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK callback), callback)
FLAT(CommandReplay, SetUserData, setUserData, (void *userdata), userdata)
FLAT(CommandReplay, GetUserData, getUserData, (void **userdata), userdata)
