// The C functions of the event runtime. Each calls the C++ method of the same name. C and C++ use the same handles and
// arguments, except for booleans: these are integers in C. After a failure, a boolean result is 0.
#include "api/guidtext.h"
#include "runtime/debug.h"
#include "zirk_quorin.h"
#include "zirk_quorin.hpp"

#include <utility>

namespace Quorin = ZIRK::Quorin;

// Converts an argument of the C function to the type that the C++ method expects.
template <class Parameter, class C> Parameter convertFromC(C value)
{
    // The test runs at compile time, so the branch that isn't taken is not instantiated for that
    // type. This matters for an argument such as a struct passed by value, which may have no
    // comparison with 0. A nonzero integer becomes true, whatever its value: a host that passes 2
    // or -1 gets the same as with 1. Other arguments rely on implicit conversion without a cast,
    // so a C parameter that points to an unrelated type stops the build instead of reaching the
    // method. The caller must name Parameter, since it can't be deduced from value.
    if constexpr (std::is_same_v<Parameter, bool>)
        return value != 0;
    else
        return value;
}

// P comes from the method's signature and Args from the values that the C function passes, so the
// two lists can differ in type but must have the same length. Class is deduced twice, from the
// method and from self, and both must give the same class. The method must also be non-const,
// return ZIRK_RESULT and have no second overload that fits, or the C function doesn't compile.
// When a method with a single bool * parameter gets a ZIRK_BOOL *, the overload below fits as well
// and wins, because it is more specialized.
template <class Class, class... P, class... Args>
static ZIRK_RESULT callMethod(ZIRK_RESULT (Class::*method)(P...), Class *self, Args... args)
{
    // The two packs expand in step: the first parameter type converts the first argument, and so
    // on. For SetParameterByID, an ignoreseekspeed of 5 becomes true, while id and value pass
    // through as they are. Without arguments, as for Release, the call is simply
    // (self->*method)(). Pointers, null ones included, are handed on without being read, so it is
    // the method that decides what null means for an output such as count or retrieved. Its result
    // code goes back to the host unchanged.
    return (self->*method)(convertFromC<P>(args)...);
}
// This overload is for methods that write a boolean to an address. In C, the host's `answer` is an integer.
template <class Class>
static ZIRK_RESULT callMethod(ZIRK_RESULT (Class::*method)(bool *), Class *self, ZIRK_BOOL *answer)
{
    // The null check has to be here, because the method gets the address of the local variable
    // below and so can't notice that the host passed null. Without it, the write to the host's
    // variable after the call would go through a null pointer. The method isn't called in this
    // case, so a null answer gives ZIRK_ERR_BAD_ARGUMENT even if the method would have failed with
    // another code, for example because of its handle.
    if (!answer)
        return ZIRK_ERR_BAD_ARGUMENT;
    // The method needs a real bool to write to, because the host's integer can be larger. Suppose
    // that the integer has four bytes, is little-endian and holds 256. If the method wrote false
    // straight to its address, just the lowest byte would be cleared, and the host would still
    // read 256, which counts as true. The initial false matters too: a method that fails before it
    // writes leaves it in place, so the host gets 0 and no uninitialized value is read.
    bool value = false;
    // The result is kept instead of being returned at once, because the copy to the host's
    // variable must also happen after a failure. If a failure returned early, the host would keep
    // whatever its variable held before, perhaps a 1 from an earlier call. The copy turns true
    // into 1 and false into 0. The 0 after a failure relies on the method not setting the value to
    // true before it fails. The address is that of a local variable, so the method may use it
    // during the call but must not keep it.
    const ZIRK_RESULT result = (self->*method)(&value);
    *answer = value;
    // The code is the method's own, whether the call succeeded or not. A host has to look at it
    // before it trusts the answer, since 0 has two meanings: if GetPaused returns ZIRK_OK and
    // writes 0, the object isn't paused, but if it returns an error, the 0 says nothing about the
    // object.
    return result;
}

// Writes the parameters after a comma, or nothing if there are none.
#define C_PARAMETERS(...) __VA_OPT__(, ) __VA_ARGS__
// Defines the C function for a method. `parameters` are the function's parameters in parentheses, and the last
// arguments of the macro are the names of these parameters.
#define C_FUNCTION(Class, Name, method, parameters, ...)                                                               \
    ZIRK_RESULT ZIRK_Quorin_##Class##_##Name(Quorin::Class *self C_PARAMETERS parameters)                              \
    {                                                                                                                  \
        return callMethod(&Quorin::Class::method, self __VA_OPT__(, ) __VA_ARGS__);                                    \
    }
// isValid needs its own macro because it returns its answer directly, while callMethod accepts
// methods that return ZIRK_RESULT. There is therefore no error code: the host gets just 0 or 1.
// C_IS_VALID(Bus), for example, defines ZIRK_Quorin_Bus_IsValid with a Quorin::Bus * parameter.
// Class is pasted into the function's name, so it must be a plain identifier without a namespace,
// which the macro adds itself. Use the macro once for a class, as a second use would define the
// same function again. It ends with the closing brace, so its uses need no semicolon.
#define C_IS_VALID(Class)                                                                                              \
    ZIRK_BOOL ZIRK_Quorin_##Class##_IsValid(Quorin::Class *self)                                                       \
    {                                                                                                                  \
        return self->isValid();                                                                                        \
    }

// This function is written out by hand because C_FUNCTION always adds a self parameter, and there
// is no object here. As elsewhere in this file, the definition doesn't say extern "C", so C
// linkage has to come from an earlier declaration in a header. The parameter types must therefore
// match that declaration exactly. With a different type, C++ would treat the definition as a new
// overload with a C++ name: the file could still compile, but a C host would fail to link.
ZIRK_RESULT ZIRK_Quorin_ParseID(const char *idstring, ZIRK_GUID *id)
{
    // The work is done on the text alone: no System is passed, unlike in LookupID, which takes a
    // path and is called on a System. Both pointers go on as the host gave them, so the handling
    // of null or malformed text is up to parseGUID, and its result code is how the host learns of
    // a failure. Neither argument is a boolean, so nothing needs converting and callMethod isn't
    // involved.
    return parseGUID(idstring, id);
}

// There is no self here, because this call produces the handle that the other System functions
// then take as self. It is thus the one System function in this file that a host can call without
// having a System. The C_FUNCTION macro can't define it for the same reason. C has no default
// arguments, so the host must state headerversion itself. Don't replace it with a constant here:
// that would come from the headers that this file was built with, not from those of the host.
ZIRK_RESULT ZIRK_Quorin_System_Create(ZIRK_QUORIN_SYSTEM **system, unsigned int headerversion)
{
    // What is tested is the address of the host's variable, not the handle stored in it. The host
    // may leave that variable uninitialized, since its old content isn't read here. The test
    // stands before the call so that the address is looked at before create receives it. The
    // second argument is the error code that belongs to a null address, the same one that the
    // boolean overload of callMethod uses for a null answer.
    ZIRK_ASSERT(system, ZIRK_ERR_BAD_ARGUMENT);
    // create is called on the class and not on an object, so it needs no existing System. The
    // host's pointer is passed without a cast, which compiles only while the C handle type and the
    // type that create expects agree. A C handle is therefore the C++ object pointer itself, not
    // an index or a wrapper, and this is what lets the functions below take a Quorin pointer as
    // self. After a failure, the content of the host's variable is whatever create left there, so
    // the host should check the result first.
    return Quorin::System::create(system, headerversion);
}

// clang-format off

// --- System

C_IS_VALID(System)
C_FUNCTION(System, Initialize, initialize, (int maxchannels, ZIRK_QUORIN_INITFLAGS quorinflags, ZIRK_INITFLAGS flags,
    void *extradriverdata), maxchannels, quorinflags, flags, extradriverdata)
C_FUNCTION(System, Release, release, ())
C_FUNCTION(System, Update, update, ())
C_FUNCTION(System, FlushCommands, flushCommands, ())
C_FUNCTION(System, FlushSampleLoading, flushSampleLoading, ())
C_FUNCTION(System, GetCoreSystem, getCoreSystem, (ZIRK_SYSTEM **coresystem), coresystem)
C_FUNCTION(System, SetAdvancedSettings, setAdvancedSettings, (ZIRK_QUORIN_ADVANCEDSETTINGS *settings), settings)
C_FUNCTION(System, GetAdvancedSettings, getAdvancedSettings, (ZIRK_QUORIN_ADVANCEDSETTINGS *settings), settings)
C_FUNCTION(System, SetCallback, setCallback, (ZIRK_QUORIN_SYSTEM_CALLBACK callback,
    ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE callbackmask), callback, callbackmask)
C_FUNCTION(System, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(System, GetUserData, getUserData, (void **userdata), userdata)
C_FUNCTION(System, LoadBankFile, loadBankFile, (const char *filename, ZIRK_QUORIN_LOAD_BANK_FLAGS flags,
    ZIRK_QUORIN_BANK **bank), filename, flags, bank)
C_FUNCTION(System, LoadBankMemory, loadBankMemory, (const char *buffer, int length, ZIRK_QUORIN_LOAD_MEMORY_MODE mode,
    ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank), buffer, length, mode, flags, bank)
C_FUNCTION(System, LoadBankCustom, loadBankCustom, (const ZIRK_QUORIN_BANK_INFO *info,
    ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank), info, flags, bank)
C_FUNCTION(System, UnloadAll, unloadAll, ())
C_FUNCTION(System, GetBankCount, getBankCount, (int *count), count)
C_FUNCTION(System, GetBankList, getBankList, (ZIRK_QUORIN_BANK **array, int capacity, int *count), array, capacity,
    count)
C_FUNCTION(System, GetEvent, getEvent, (const char *path, ZIRK_QUORIN_EVENTDESCRIPTION **event), path, event)
C_FUNCTION(System, GetBus, getBus, (const char *path, ZIRK_QUORIN_BUS **bus), path, bus)
C_FUNCTION(System, GetVCA, getVCA, (const char *path, ZIRK_QUORIN_VCA **vca), path, vca)
C_FUNCTION(System, GetBank, getBank, (const char *path, ZIRK_QUORIN_BANK **bank), path, bank)
C_FUNCTION(System, GetEventByID, getEventByID, (const ZIRK_GUID *id, ZIRK_QUORIN_EVENTDESCRIPTION **event), id, event)
C_FUNCTION(System, GetBusByID, getBusByID, (const ZIRK_GUID *id, ZIRK_QUORIN_BUS **bus), id, bus)
C_FUNCTION(System, GetVCAByID, getVCAByID, (const ZIRK_GUID *id, ZIRK_QUORIN_VCA **vca), id, vca)
C_FUNCTION(System, GetBankByID, getBankByID, (const ZIRK_GUID *id, ZIRK_QUORIN_BANK **bank), id, bank)
C_FUNCTION(System, LookupID, lookupID, (const char *path, ZIRK_GUID *id), path, id)
C_FUNCTION(System, LookupPath, lookupPath, (const ZIRK_GUID *id, char *path, int size, int *retrieved), id, path, size,
    retrieved)
C_FUNCTION(System, GetSoundInfo, getSoundInfo, (const char *key, ZIRK_QUORIN_SOUND_INFO *info), key, info)
C_FUNCTION(System, GetParameterByID, getParameterByID, (ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue),
    id, value, finalvalue)
C_FUNCTION(System, SetParameterByID, setParameterByID, (ZIRK_QUORIN_PARAMETER_ID id, float value,
    ZIRK_BOOL ignoreseekspeed), id, value, ignoreseekspeed)
C_FUNCTION(System, SetParameterByIDWithLabel, setParameterByIDWithLabel, (ZIRK_QUORIN_PARAMETER_ID id,
    const char *label, ZIRK_BOOL ignoreseekspeed), id, label, ignoreseekspeed)
C_FUNCTION(System, SetParametersByIDs, setParametersByIDs, (const ZIRK_QUORIN_PARAMETER_ID *ids, float *values,
    int count, ZIRK_BOOL ignoreseekspeed), ids, values, count, ignoreseekspeed)
C_FUNCTION(System, GetParameterByName, getParameterByName, (const char *name, float *value, float *finalvalue), name,
    value, finalvalue)
C_FUNCTION(System, SetParameterByName, setParameterByName, (const char *name, float value, ZIRK_BOOL ignoreseekspeed),
    name, value, ignoreseekspeed)
C_FUNCTION(System, SetParameterByNameWithLabel, setParameterByNameWithLabel, (const char *name, const char *label,
    ZIRK_BOOL ignoreseekspeed), name, label, ignoreseekspeed)
C_FUNCTION(System, GetParameterDescriptionByName, getParameterDescriptionByName, (const char *name,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), name, parameter)
C_FUNCTION(System, GetParameterDescriptionByID, getParameterDescriptionByID, (ZIRK_QUORIN_PARAMETER_ID id,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), id, parameter)
C_FUNCTION(System, GetParameterDescriptionCount, getParameterDescriptionCount, (int *count), count)
C_FUNCTION(System, GetParameterDescriptionList, getParameterDescriptionList, (ZIRK_QUORIN_PARAMETER_DESCRIPTION *array,
    int capacity, int *count), array, capacity, count)
C_FUNCTION(System, GetParameterLabelByName, getParameterLabelByName, (const char *name, int labelindex, char *label,
    int size, int *retrieved), name, labelindex, label, size, retrieved)
C_FUNCTION(System, GetParameterLabelByID, getParameterLabelByID, (ZIRK_QUORIN_PARAMETER_ID id, int labelindex,
    char *label, int size, int *retrieved), id, labelindex, label, size, retrieved)
C_FUNCTION(System, SetNumListeners, setNumListeners, (int numlisteners), numlisteners)
C_FUNCTION(System, GetNumListeners, getNumListeners, (int *numlisteners), numlisteners)
C_FUNCTION(System, SetListenerAttributes, setListenerAttributes, (int index, const ZIRK_3D_ATTRIBUTES *attributes,
    const ZIRK_VECTOR *attenuationposition), index, attributes, attenuationposition)
C_FUNCTION(System, GetListenerAttributes, getListenerAttributes, (int index, ZIRK_3D_ATTRIBUTES *attributes,
    ZIRK_VECTOR *attenuationposition), index, attributes, attenuationposition)
C_FUNCTION(System, SetListenerWeight, setListenerWeight, (int index, float weight), index, weight)
C_FUNCTION(System, GetListenerWeight, getListenerWeight, (int index, float *weight), index, weight)
C_FUNCTION(System, GetCPUUsage, getCPUUsage, (ZIRK_QUORIN_CPU_USAGE *usage, ZIRK_CPU_USAGE *coreusage), usage,
    coreusage)
C_FUNCTION(System, GetBufferUsage, getBufferUsage, (ZIRK_QUORIN_BUFFER_USAGE *usage), usage)
C_FUNCTION(System, ResetBufferUsage, resetBufferUsage, ())
C_FUNCTION(System, GetMemoryUsage, getMemoryUsage, (ZIRK_QUORIN_MEMORY_USAGE *memoryusage), memoryusage)
C_FUNCTION(System, RegisterPlugin, registerPlugin, (const ZIRK_DSP_DESCRIPTION *description), description)
C_FUNCTION(System, UnregisterPlugin, unregisterPlugin, (const char *name), name)
C_FUNCTION(System, StartCommandCapture, startCommandCapture, (const char *filename, ZIRK_QUORIN_CAPTURE_FLAGS flags),
    filename, flags)
C_FUNCTION(System, StopCommandCapture, stopCommandCapture, ())
C_FUNCTION(System, LoadCommandReplay, loadCommandReplay, (const char *filename, ZIRK_QUORIN_REPLAY_FLAGS flags,
    ZIRK_QUORIN_COMMANDREPLAY **replay), filename, flags, replay)

// --- EventDescription

C_IS_VALID(EventDescription)
C_FUNCTION(EventDescription, GetID, getID, (ZIRK_GUID *id), id)
C_FUNCTION(EventDescription, GetPath, getPath, (char *path, int size, int *retrieved), path, size, retrieved)
C_FUNCTION(EventDescription, CreateInstance, createInstance, (ZIRK_QUORIN_EVENTINSTANCE **instance), instance)
C_FUNCTION(EventDescription, GetInstanceCount, getInstanceCount, (int *count), count)
C_FUNCTION(EventDescription, GetInstanceList, getInstanceList, (ZIRK_QUORIN_EVENTINSTANCE **array, int capacity,
    int *count), array, capacity, count)
C_FUNCTION(EventDescription, ReleaseAllInstances, releaseAllInstances, ())
C_FUNCTION(EventDescription, LoadSampleData, loadSampleData, ())
C_FUNCTION(EventDescription, UnloadSampleData, unloadSampleData, ())
C_FUNCTION(EventDescription, GetSampleLoadingState, getSampleLoadingState, (ZIRK_QUORIN_LOADING_STATE *state), state)
C_FUNCTION(EventDescription, GetLength, getLength, (int *length), length)
C_FUNCTION(EventDescription, GetMinMaxDistance, getMinMaxDistance, (float *min, float *max), min, max)
C_FUNCTION(EventDescription, GetSoundSize, getSoundSize, (float *size), size)
C_FUNCTION(EventDescription, IsSnapshot, isSnapshot, (ZIRK_BOOL *snapshot), snapshot)
C_FUNCTION(EventDescription, IsOneshot, isOneshot, (ZIRK_BOOL *oneshot), oneshot)
C_FUNCTION(EventDescription, IsStream, isStream, (ZIRK_BOOL *isstream), isstream)
C_FUNCTION(EventDescription, Is3D, is3D, (ZIRK_BOOL *is3d), is3d)
C_FUNCTION(EventDescription, IsDopplerEnabled, isDopplerEnabled, (ZIRK_BOOL *doppler), doppler)
C_FUNCTION(EventDescription, HasSustainPoint, hasSustainPoint, (ZIRK_BOOL *sustainpoint), sustainpoint)
C_FUNCTION(EventDescription, GetParameterDescriptionCount, getParameterDescriptionCount, (int *count), count)
C_FUNCTION(EventDescription, GetParameterDescriptionByIndex, getParameterDescriptionByIndex, (int index,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), index, parameter)
C_FUNCTION(EventDescription, GetParameterDescriptionByName, getParameterDescriptionByName, (const char *name,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), name, parameter)
C_FUNCTION(EventDescription, GetParameterDescriptionByID, getParameterDescriptionByID, (ZIRK_QUORIN_PARAMETER_ID id,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter), id, parameter)
C_FUNCTION(EventDescription, GetParameterLabelByIndex, getParameterLabelByIndex, (int index, int labelindex,
    char *label, int size, int *retrieved), index, labelindex, label, size, retrieved)
C_FUNCTION(EventDescription, GetParameterLabelByName, getParameterLabelByName, (const char *name, int labelindex,
    char *label, int size, int *retrieved), name, labelindex, label, size, retrieved)
C_FUNCTION(EventDescription, GetParameterLabelByID, getParameterLabelByID, (ZIRK_QUORIN_PARAMETER_ID id, int labelindex,
    char *label, int size, int *retrieved), id, labelindex, label, size, retrieved)
C_FUNCTION(EventDescription, GetUserPropertyCount, getUserPropertyCount, (int *count), count)
C_FUNCTION(EventDescription, GetUserPropertyByIndex, getUserPropertyByIndex, (int index,
    ZIRK_QUORIN_USER_PROPERTY *property), index, property)
C_FUNCTION(EventDescription, GetUserProperty, getUserProperty, (const char *name, ZIRK_QUORIN_USER_PROPERTY *property),
    name, property)
C_FUNCTION(EventDescription, SetCallback, setCallback, (ZIRK_QUORIN_EVENT_CALLBACK callback,
    ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask), callback, callbackmask)
C_FUNCTION(EventDescription, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(EventDescription, GetUserData, getUserData, (void **userdata), userdata)

// --- EventInstance

C_IS_VALID(EventInstance)
C_FUNCTION(EventInstance, GetDescription, getDescription, (ZIRK_QUORIN_EVENTDESCRIPTION **description), description)
C_FUNCTION(EventInstance, GetSystem, getSystem, (ZIRK_QUORIN_SYSTEM **system), system)
C_FUNCTION(EventInstance, Start, start, ())
C_FUNCTION(EventInstance, Stop, stop, (ZIRK_QUORIN_STOP_MODE mode), mode)
C_FUNCTION(EventInstance, Release, release, ())
C_FUNCTION(EventInstance, GetPlaybackState, getPlaybackState, (ZIRK_QUORIN_PLAYBACK_STATE *state), state)
C_FUNCTION(EventInstance, SetPaused, setPaused, (ZIRK_BOOL paused), paused)
C_FUNCTION(EventInstance, GetPaused, getPaused, (ZIRK_BOOL *paused), paused)
C_FUNCTION(EventInstance, KeyOff, keyOff, ())
C_FUNCTION(EventInstance, SetTimelinePosition, setTimelinePosition, (int position), position)
C_FUNCTION(EventInstance, GetTimelinePosition, getTimelinePosition, (int *position), position)
C_FUNCTION(EventInstance, IsVirtual, isVirtual, (ZIRK_BOOL *virtualstate), virtualstate)
C_FUNCTION(EventInstance, SetVolume, setVolume, (float volume), volume)
C_FUNCTION(EventInstance, GetVolume, getVolume, (float *volume, float *finalvolume), volume, finalvolume)
C_FUNCTION(EventInstance, SetPitch, setPitch, (float pitch), pitch)
C_FUNCTION(EventInstance, GetPitch, getPitch, (float *pitch, float *finalpitch), pitch, finalpitch)
C_FUNCTION(EventInstance, SetReverbLevel, setReverbLevel, (int index, float level), index, level)
C_FUNCTION(EventInstance, GetReverbLevel, getReverbLevel, (int index, float *level), index, level)
C_FUNCTION(EventInstance, SetProperty, setProperty, (ZIRK_QUORIN_EVENT_PROPERTY index, float value), index, value)
C_FUNCTION(EventInstance, GetProperty, getProperty, (ZIRK_QUORIN_EVENT_PROPERTY index, float *value), index, value)
C_FUNCTION(EventInstance, GetChannelGroup, getChannelGroup, (ZIRK_CHANNELGROUP **group), group)
C_FUNCTION(EventInstance, Set3DAttributes, set3DAttributes, (const ZIRK_3D_ATTRIBUTES *attributes), attributes)
C_FUNCTION(EventInstance, Get3DAttributes, get3DAttributes, (ZIRK_3D_ATTRIBUTES *attributes), attributes)
C_FUNCTION(EventInstance, SetListenerMask, setListenerMask, (unsigned int mask), mask)
C_FUNCTION(EventInstance, GetListenerMask, getListenerMask, (unsigned int *mask), mask)
C_FUNCTION(EventInstance, GetMinMaxDistance, getMinMaxDistance, (float *min, float *max), min, max)
C_FUNCTION(EventInstance, GetParameterByID, getParameterByID, (ZIRK_QUORIN_PARAMETER_ID id, float *value,
    float *finalvalue), id, value, finalvalue)
C_FUNCTION(EventInstance, SetParameterByID, setParameterByID, (ZIRK_QUORIN_PARAMETER_ID id, float value,
    ZIRK_BOOL ignoreseekspeed), id, value, ignoreseekspeed)
C_FUNCTION(EventInstance, SetParameterByIDWithLabel, setParameterByIDWithLabel, (ZIRK_QUORIN_PARAMETER_ID id,
    const char *label, ZIRK_BOOL ignoreseekspeed), id, label, ignoreseekspeed)
C_FUNCTION(EventInstance, SetParametersByIDs, setParametersByIDs, (const ZIRK_QUORIN_PARAMETER_ID *ids, float *values,
    int count, ZIRK_BOOL ignoreseekspeed), ids, values, count, ignoreseekspeed)
C_FUNCTION(EventInstance, GetParameterByName, getParameterByName, (const char *name, float *value, float *finalvalue),
    name, value, finalvalue)
C_FUNCTION(EventInstance, SetParameterByName, setParameterByName, (const char *name, float value,
    ZIRK_BOOL ignoreseekspeed), name, value, ignoreseekspeed)
C_FUNCTION(EventInstance, SetParameterByNameWithLabel, setParameterByNameWithLabel, (const char *name,
    const char *label, ZIRK_BOOL ignoreseekspeed), name, label, ignoreseekspeed)
C_FUNCTION(EventInstance, GetCPUUsage, getCPUUsage, (unsigned int *exclusive, unsigned int *inclusive), exclusive,
    inclusive)
C_FUNCTION(EventInstance, GetMemoryUsage, getMemoryUsage, (ZIRK_QUORIN_MEMORY_USAGE *memoryusage), memoryusage)
C_FUNCTION(EventInstance, SetCallback, setCallback, (ZIRK_QUORIN_EVENT_CALLBACK callback,
    ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask), callback, callbackmask)
C_FUNCTION(EventInstance, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(EventInstance, GetUserData, getUserData, (void **userdata), userdata)

// --- Bus

C_IS_VALID(Bus)
C_FUNCTION(Bus, GetID, getID, (ZIRK_GUID *id), id)
C_FUNCTION(Bus, GetPath, getPath, (char *path, int size, int *retrieved), path, size, retrieved)
C_FUNCTION(Bus, SetVolume, setVolume, (float volume), volume)
C_FUNCTION(Bus, GetVolume, getVolume, (float *volume, float *finalvolume), volume, finalvolume)
C_FUNCTION(Bus, SetPaused, setPaused, (ZIRK_BOOL paused), paused)
C_FUNCTION(Bus, GetPaused, getPaused, (ZIRK_BOOL *paused), paused)
C_FUNCTION(Bus, SetMute, setMute, (ZIRK_BOOL mute), mute)
C_FUNCTION(Bus, GetMute, getMute, (ZIRK_BOOL *mute), mute)
C_FUNCTION(Bus, StopAllEvents, stopAllEvents, (ZIRK_QUORIN_STOP_MODE mode), mode)
C_FUNCTION(Bus, SetPortIndex, setPortIndex, (uint64_t index), index)
C_FUNCTION(Bus, GetPortIndex, getPortIndex, (uint64_t *index), index)
C_FUNCTION(Bus, LockChannelGroup, lockChannelGroup, ())
C_FUNCTION(Bus, UnlockChannelGroup, unlockChannelGroup, ())
C_FUNCTION(Bus, GetChannelGroup, getChannelGroup, (ZIRK_CHANNELGROUP **group), group)
C_FUNCTION(Bus, GetCPUUsage, getCPUUsage, (unsigned int *exclusive, unsigned int *inclusive), exclusive, inclusive)
C_FUNCTION(Bus, GetMemoryUsage, getMemoryUsage, (ZIRK_QUORIN_MEMORY_USAGE *memoryusage), memoryusage)

// --- VCA

C_IS_VALID(VCA)
C_FUNCTION(VCA, GetID, getID, (ZIRK_GUID *id), id)
C_FUNCTION(VCA, GetPath, getPath, (char *path, int size, int *retrieved), path, size, retrieved)
C_FUNCTION(VCA, SetVolume, setVolume, (float volume), volume)
C_FUNCTION(VCA, GetVolume, getVolume, (float *volume, float *finalvolume), volume, finalvolume)

// --- Bank

C_IS_VALID(Bank)
C_FUNCTION(Bank, GetID, getID, (ZIRK_GUID *id), id)
C_FUNCTION(Bank, GetPath, getPath, (char *path, int size, int *retrieved), path, size, retrieved)
C_FUNCTION(Bank, Unload, unload, ())
C_FUNCTION(Bank, GetLoadingState, getLoadingState, (ZIRK_QUORIN_LOADING_STATE *state), state)
C_FUNCTION(Bank, LoadSampleData, loadSampleData, ())
C_FUNCTION(Bank, UnloadSampleData, unloadSampleData, ())
C_FUNCTION(Bank, GetSampleLoadingState, getSampleLoadingState, (ZIRK_QUORIN_LOADING_STATE *state), state)
C_FUNCTION(Bank, GetEventCount, getEventCount, (int *count), count)
C_FUNCTION(Bank, GetEventList, getEventList, (ZIRK_QUORIN_EVENTDESCRIPTION **array, int capacity, int *count), array,
    capacity, count)
C_FUNCTION(Bank, GetBusCount, getBusCount, (int *count), count)
C_FUNCTION(Bank, GetBusList, getBusList, (ZIRK_QUORIN_BUS **array, int capacity, int *count), array, capacity, count)
C_FUNCTION(Bank, GetVCACount, getVCACount, (int *count), count)
C_FUNCTION(Bank, GetVCAList, getVCAList, (ZIRK_QUORIN_VCA **array, int capacity, int *count), array, capacity, count)
C_FUNCTION(Bank, GetStringCount, getStringCount, (int *count), count)
C_FUNCTION(Bank, GetStringInfo, getStringInfo, (int index, ZIRK_GUID *id, char *path, int size, int *retrieved), index,
    id, path, size, retrieved)
C_FUNCTION(Bank, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(Bank, GetUserData, getUserData, (void **userdata), userdata)

// --- CommandReplay

C_IS_VALID(CommandReplay)
C_FUNCTION(CommandReplay, GetSystem, getSystem, (ZIRK_QUORIN_SYSTEM **system), system)
C_FUNCTION(CommandReplay, GetLength, getLength, (float *length), length)
C_FUNCTION(CommandReplay, GetCommandCount, getCommandCount, (int *count), count)
C_FUNCTION(CommandReplay, GetCommandInfo, getCommandInfo, (int commandindex, ZIRK_QUORIN_COMMAND_INFO *info),
    commandindex, info)
C_FUNCTION(CommandReplay, GetCommandString, getCommandString, (int commandindex, char *buffer, int length),
    commandindex, buffer, length)
C_FUNCTION(CommandReplay, GetCommandAtTime, getCommandAtTime, (float time, int *commandindex), time, commandindex)
C_FUNCTION(CommandReplay, SetBankPath, setBankPath, (const char *bankpath), bankpath)
C_FUNCTION(CommandReplay, Start, start, ())
C_FUNCTION(CommandReplay, Stop, stop, ())
C_FUNCTION(CommandReplay, SeekToTime, seekToTime, (float time), time)
C_FUNCTION(CommandReplay, SeekToCommand, seekToCommand, (int commandindex), commandindex)
C_FUNCTION(CommandReplay, SetPaused, setPaused, (ZIRK_BOOL paused), paused)
C_FUNCTION(CommandReplay, GetPaused, getPaused, (ZIRK_BOOL *paused), paused)
C_FUNCTION(CommandReplay, GetPlaybackState, getPlaybackState, (ZIRK_QUORIN_PLAYBACK_STATE *state), state)
C_FUNCTION(CommandReplay, GetCurrentCommand, getCurrentCommand, (int *commandindex, float *currenttime), commandindex,
    currenttime)
C_FUNCTION(CommandReplay, Release, release, ())
C_FUNCTION(CommandReplay, SetFrameCallback, setFrameCallback, (ZIRK_QUORIN_REPLAY_FRAME_CALLBACK callback), callback)
C_FUNCTION(CommandReplay, SetLoadBankCallback, setLoadBankCallback, (ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK callback),
    callback)
C_FUNCTION(CommandReplay, SetCreateInstanceCallback, setCreateInstanceCallback,
    (ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK callback), callback)
C_FUNCTION(CommandReplay, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(CommandReplay, GetUserData, getUserData, (void **userdata), userdata)
