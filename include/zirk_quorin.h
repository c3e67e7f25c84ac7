/* The event runtime as plain functions, for C and for all languages that can call C. A program that plays an event:

       ZIRK_QUORIN_SYSTEM *system;
       ZIRK_Quorin_System_Create(&system, ZIRK_QUORIN_VERSION);
       ZIRK_Quorin_System_Initialize(system, 512, ZIRK_QUORIN_INIT_NORMAL, ZIRK_INIT_NORMAL, NULL);

       ZIRK_QUORIN_BANK *bank;
       ZIRK_Quorin_System_LoadBankFile(system, "master.bank", ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank);

       ZIRK_QUORIN_EVENTDESCRIPTION *door;
       ZIRK_QUORIN_EVENTINSTANCE *instance;
       ZIRK_Quorin_System_GetEvent(system, "event:/door", &door);
       ZIRK_Quorin_EventDescription_CreateInstance(door, &instance);
       ZIRK_Quorin_EventInstance_Start(instance);
       ZIRK_Quorin_EventInstance_Release(instance); // the instance still plays to its end
       while (running)
           ZIRK_Quorin_System_Update(system);
       ZIRK_Quorin_System_Release(system);

   Each function does the same as the C++ method with the corresponding name: ZIRK_Quorin_Bus_SetVolume is
   ZIRK::Quorin::Bus::setVolume. zirk_quorin.hpp describes the methods. The comment at the top of that file applies to
   all functions here, too. A handle from a C function also works in C++, and the other way round.
   ZIRK_BOOL is an int: 0 is false, everything else is true; the functions return 0 or 1. The IsValid functions return a
   ZIRK_BOOL, all others a ZIRK_RESULT. */
#ifndef ZIRK_QUORIN_H
#define ZIRK_QUORIN_H

#include "zirk.h"
#include "zirk_quorin_common.h"

/* Converts a text such as "{01234567-89ab-cdef-0123-456789abcdef}" to an ID. Fails with ZIRK_ERR_BAD_ARGUMENT if the
   text has another form. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_ParseID(const char *idstring, ZIRK_GUID *id);

/* --- ZIRK::Quorin::System --- */

/* ZIRK::Quorin::System, start, update and end: see zirk_quorin.hpp */

ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_Create(ZIRK_QUORIN_SYSTEM **system, unsigned int headerversion);
/* The two flag arguments are for different layers: `quorinflags` for the event runtime, `flags`
   for the engine below it. Keep their order when you change a call. The example at the top passes
   512 for `maxchannels`, the normal flags of each layer, and NULL for `extradriverdata`. In the
   example this call comes directly after Create and before the first bank is loaded. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_Initialize(ZIRK_QUORIN_SYSTEM *system, int maxchannels,
                                                   ZIRK_QUORIN_INITFLAGS quorinflags, ZIRK_INITFLAGS flags,
                                                   void *extradriverdata);
/* The last call of the example, after the loop has ended. The example has no separate calls to
   unload its bank or to release the event description before it. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_Release(ZIRK_QUORIN_SYSTEM *system);
/* The example calls this again and again for as long as the program runs, also after it has
   released its handle to the instance. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_Update(ZIRK_QUORIN_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_FlushCommands(ZIRK_QUORIN_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_FlushSampleLoading(ZIRK_QUORIN_SYSTEM *system);
/* The handle that arrives in `coresystem` has a type of the engine, not of the event runtime. Use
   it with the functions of zirk.h, which this header includes for such types. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetCoreSystem(ZIRK_QUORIN_SYSTEM *system, ZIRK_SYSTEM **coresystem);
/* The result is a ZIRK_BOOL, so test it directly, as in if (ZIRK_Quorin_System_IsValid(system)).
   Don't pass it to code that checks a ZIRK_RESULT: 1 means yes here, and is not an error code. */
ZIRK_API ZIRK_BOOL ZIRK_Quorin_System_IsValid(ZIRK_QUORIN_SYSTEM *system);
/* `settings` is not const, although this is the setter. C code that holds its settings in a const
   structure has to pass a copy that can be changed. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetAdvancedSettings(ZIRK_QUORIN_SYSTEM *system,
                                                            ZIRK_QUORIN_ADVANCEDSETTINGS *settings);
/* Takes the same structure as SetAdvancedSettings, in memory of the caller. This allows you to
   read the settings, change one field and pass the structure back. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetAdvancedSettings(ZIRK_QUORIN_SYSTEM *system,
                                                            ZIRK_QUORIN_ADVANCEDSETTINGS *settings);
/* `callbackmask` has the type of a single callback type, but it is a mask: combine several types
   with the operator |. C++ doesn't convert the resulting number back to an enumeration by itself,
   so if the type is an enumeration there, the combination needs a cast. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetCallback(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_SYSTEM_CALLBACK callback,
                                                    ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE callbackmask);
/* SetCallback has no argument for data of your own; this separate function takes the pointer. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetUserData(ZIRK_QUORIN_SYSTEM *system, void *userdata);
/* Pass the address of a pointer variable. C converts any object pointer to void * by itself, but
   not the address of such a pointer to void **. The simplest way is to read into a void * variable
   and assign this to your own type afterwards. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetUserData(ZIRK_QUORIN_SYSTEM *system, void **userdata);

/* ZIRK::Quorin::System, banks: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_LoadBankFile(ZIRK_QUORIN_SYSTEM *system, const char *filename,
                                                     ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank);
/* `length` is needed because `buffer` is plain memory, in which a zero byte doesn't mark the end
   as it does in a text. It is an int, so the largest size that can be passed is 2147483647 bytes
   where an int has 32 bits. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_LoadBankMemory(ZIRK_QUORIN_SYSTEM *system, const char *buffer, int length,
                                                       ZIRK_QUORIN_LOAD_MEMORY_MODE mode,
                                                       ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank);
/* Takes a description of the bank in `info` in place of a file name or a block of memory. The
   flags and the resulting handle have the same types as in LoadBankFile, so the code that uses the
   bank afterwards doesn't depend on how it was loaded. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_LoadBankCustom(ZIRK_QUORIN_SYSTEM *system, const ZIRK_QUORIN_BANK_INFO *info,
                                                       ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank);
/* Works on the system as a whole and takes no bank. To unload a single bank, pass its handle to
   ZIRK_Quorin_Bank_Unload. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_UnloadAll(ZIRK_QUORIN_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetBankCount(ZIRK_QUORIN_SYSTEM *system, int *count);
/* `array` is an array of handles here, although it has the same type as `bank` in LoadBankFile,
   which points to a single handle. The caller provides the memory. For ZIRK_QUORIN_BANK
   *banks[16], pass banks and 16: `capacity` counts handles, not bytes. GetBankCount tells how many
   there are, so that you can allocate the array first. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetBankList(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_BANK **array, int capacity,
                                                    int *count);

/* ZIRK::Quorin::System, finding objects by path or ID: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetEvent(ZIRK_QUORIN_SYSTEM *system, const char *path,
                                                 ZIRK_QUORIN_EVENTDESCRIPTION **event);
/* A bus, a VCA and a bank have handles of different types, so each kind of object has its own
   function, even though all of them search with a path. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetBus(ZIRK_QUORIN_SYSTEM *system, const char *path, ZIRK_QUORIN_BUS **bus);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetVCA(ZIRK_QUORIN_SYSTEM *system, const char *path, ZIRK_QUORIN_VCA **vca);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetBank(ZIRK_QUORIN_SYSTEM *system, const char *path, ZIRK_QUORIN_BANK **bank);
/* The counterpart of GetEvent for an ID. If you have the ID as text, convert it first:
   ZIRK_Quorin_ParseID fills a ZIRK_GUID from "{01234567-89ab-cdef-0123-456789abcdef}", and the
   address of this ZIRK_GUID goes here. The handle has the same type as the one from GetEvent, so
   all functions for event descriptions accept it. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetEventByID(ZIRK_QUORIN_SYSTEM *system, const ZIRK_GUID *id,
                                                     ZIRK_QUORIN_EVENTDESCRIPTION **event);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetBusByID(ZIRK_QUORIN_SYSTEM *system, const ZIRK_GUID *id,
                                                   ZIRK_QUORIN_BUS **bus);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetVCAByID(ZIRK_QUORIN_SYSTEM *system, const ZIRK_GUID *id,
                                                   ZIRK_QUORIN_VCA **vca);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetBankByID(ZIRK_QUORIN_SYSTEM *system, const ZIRK_GUID *id,
                                                    ZIRK_QUORIN_BANK **bank);
/* Gives the ID that belongs to a path, without a handle to the object. The ID can then be used
   with the ByID functions above, and LookupPath goes the opposite way. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_LookupID(ZIRK_QUORIN_SYSTEM *system, const char *path, ZIRK_GUID *id);
/* The caller provides the memory for the text: `path` points to it and `size` says how much room
   it has. For char path[256], pass path and sizeof(path). If `path` is a pointer to allocated
   memory, sizeof would give the size of the pointer, so pass the allocated size instead. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_LookupPath(ZIRK_QUORIN_SYSTEM *system, const ZIRK_GUID *id, char *path,
                                                   int size, int *retrieved);
/* Searches with a key, not with a path or an ID as the functions above do. The result is a
   structure that the caller provides, not a handle. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetSoundInfo(ZIRK_QUORIN_SYSTEM *system, const char *key,
                                                     ZIRK_QUORIN_SOUND_INFO *info);

/* ZIRK::Quorin::System, global parameters: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetParameterByID(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_PARAMETER_ID id,
                                                         float *value, float *finalvalue);
/* The parameter ID is passed by value, unlike a ZIRK_GUID, which the functions above take by
   pointer. The two are different types: an ID from LookupID can't be used here. For
   `ignoreseekspeed`, 0 is false and any other number is true. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetParameterByID(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_PARAMETER_ID id,
                                                         float value, ZIRK_BOOL ignoreseekspeed);
/* Chooses the value by the text of a label, where SetParameterByID takes a number. The functions
   GetParameterLabelByName and GetParameterLabelByID read such labels. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetParameterByIDWithLabel(ZIRK_QUORIN_SYSTEM *system,
                                                                  ZIRK_QUORIN_PARAMETER_ID id, const char *label,
                                                                  ZIRK_BOOL ignoreseekspeed);
/* The two arrays run in parallel: values[i] belongs to ids[i], and `count` is the number of
   entries in each of them. With a `count` of 3, both need the entries 0, 1 and 2. If one array is
   shorter, the function reads past its end, because it can't see the real length.
   `ignoreseekspeed` is a single argument for the whole batch. `values` is not const, so a const
   array doesn't fit without a cast. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetParametersByIDs(ZIRK_QUORIN_SYSTEM *system,
                                                           const ZIRK_QUORIN_PARAMETER_ID *ids, float *values,
                                                           int count, ZIRK_BOOL ignoreseekspeed);
/* There are two results in two variables, `value` and `finalvalue`. They have the same type, so
   the compiler doesn't notice if they are swapped. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetParameterByName(ZIRK_QUORIN_SYSTEM *system, const char *name, float *value,
                                                           float *finalvalue);
/* Does with a name what SetParameterByID does with an ID. These parameters belong to the system as
   a whole; for a parameter of one playing event, use the function for event instances with the
   same ending. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetParameterByName(ZIRK_QUORIN_SYSTEM *system, const char *name, float value,
                                                           ZIRK_BOOL ignoreseekspeed);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetParameterByNameWithLabel(ZIRK_QUORIN_SYSTEM *system, const char *name,
                                                                    const char *label, ZIRK_BOOL ignoreseekspeed);
/* Fills a structure of the caller. The descriptions can also be read all together with
   GetParameterDescriptionList. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetParameterDescriptionByName(ZIRK_QUORIN_SYSTEM *system, const char *name,
                                                                      ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetParameterDescriptionByID(ZIRK_QUORIN_SYSTEM *system,
                                                                    ZIRK_QUORIN_PARAMETER_ID id,
                                                                    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetParameterDescriptionCount(ZIRK_QUORIN_SYSTEM *system, int *count);
/* `array` has one star here, while the lists of handles have two: the elements are whole
   structures, not pointers. With a `capacity` of 8 the caller needs room for 8 times
   sizeof(ZIRK_QUORIN_PARAMETER_DESCRIPTION) bytes. GetParameterDescriptionCount gives the number
   to allocate for. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetParameterDescriptionList(ZIRK_QUORIN_SYSTEM *system,
                                                                    ZIRK_QUORIN_PARAMETER_DESCRIPTION *array,
                                                                    int capacity, int *count);
/* `labelindex` selects one of the labels of the parameter, and `size` is the room in `label`. The
   two are ints on either side of a pointer, so take care not to mix them up. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetParameterLabelByName(ZIRK_QUORIN_SYSTEM *system, const char *name,
                                                                int labelindex, char *label, int size, int *retrieved);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetParameterLabelByID(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_PARAMETER_ID id,
                                                              int labelindex, char *label, int size, int *retrieved);

/* ZIRK::Quorin::System, listeners: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetNumListeners(ZIRK_QUORIN_SYSTEM *system, int numlisteners);
/* The result goes to the variable behind `numlisteners`; the returned value is a ZIRK_RESULT, not
   the number. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetNumListeners(ZIRK_QUORIN_SYSTEM *system, int *numlisteners);
/* `index` selects the listener, and SetNumListeners sets how many there are. The position for the
   attenuation is an argument of its own, separate from the position in `attributes`. Both
   structures are const, so the function doesn't change them. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetListenerAttributes(ZIRK_QUORIN_SYSTEM *system, int index,
                                                              const ZIRK_3D_ATTRIBUTES *attributes,
                                                              const ZIRK_VECTOR *attenuationposition);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetListenerAttributes(ZIRK_QUORIN_SYSTEM *system, int index,
                                                              ZIRK_3D_ATTRIBUTES *attributes,
                                                              ZIRK_VECTOR *attenuationposition);
/* The weight belongs to one listener, the one that `index` selects. A program with several
   listeners therefore needs one call for each weight that it wants to change. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_SetListenerWeight(ZIRK_QUORIN_SYSTEM *system, int index, float weight);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetListenerWeight(ZIRK_QUORIN_SYSTEM *system, int index, float *weight);

/* ZIRK::Quorin::System, statistics: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetCPUUsage(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_CPU_USAGE *usage,
                                                    ZIRK_CPU_USAGE *coreusage);
/* Fills the structure with the use of the buffers. ResetBufferUsage is the function that starts
   these statistics anew. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetBufferUsage(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_BUFFER_USAGE *usage);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_ResetBufferUsage(ZIRK_QUORIN_SYSTEM *system);
/* The structure has the same type as in the GetMemoryUsage functions for event instances and
   buses, so one routine can display all three. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_GetMemoryUsage(ZIRK_QUORIN_SYSTEM *system,
                                                       ZIRK_QUORIN_MEMORY_USAGE *memoryusage);

/* ZIRK::Quorin::System, DSP units of your own, which events use as effects: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_RegisterPlugin(ZIRK_QUORIN_SYSTEM *system,
                                                       const ZIRK_DSP_DESCRIPTION *description);
/* Identifies the unit by its name, not by the description that RegisterPlugin was given. Keep the
   name if you want to unregister the unit later. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_UnregisterPlugin(ZIRK_QUORIN_SYSTEM *system, const char *name);

/* ZIRK::Quorin::System, capture and replay: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_StartCommandCapture(ZIRK_QUORIN_SYSTEM *system, const char *filename,
                                                            ZIRK_QUORIN_CAPTURE_FLAGS flags);
/* Ends what StartCommandCapture has begun. The file can then be opened with LoadCommandReplay,
   under the name that was passed to StartCommandCapture. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_StopCommandCapture(ZIRK_QUORIN_SYSTEM *system);
/* Returns a handle for the functions of ZIRK::Quorin::CommandReplay at the end of this header.
   Loading and playing are separate steps: ZIRK_Quorin_CommandReplay_Start plays the replay, and
   ZIRK_Quorin_CommandReplay_Release gives the handle back. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_System_LoadCommandReplay(ZIRK_QUORIN_SYSTEM *system, const char *filename,
                                                          ZIRK_QUORIN_REPLAY_FLAGS flags,
                                                          ZIRK_QUORIN_COMMANDREPLAY **replay);

/* --- ZIRK::Quorin::EventDescription: see zirk_quorin.hpp --- */

ZIRK_API ZIRK_BOOL ZIRK_Quorin_EventDescription_IsValid(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription);
/* Writes the ID to a ZIRK_GUID of the caller. An ID can be kept and used with
   ZIRK_Quorin_System_GetEventByID to find the description again. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetID(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, ZIRK_GUID *id);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetPath(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, char *path,
                                                          int size, int *retrieved);

/* ZIRK::Quorin::EventDescription, instances: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_CreateInstance(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                 ZIRK_QUORIN_EVENTINSTANCE **instance);
/* Counts the instances of this one description. Use the number to allocate the array for
   GetInstanceList. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetInstanceCount(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                   int *count);
/* The caller provides `array`, with room for `capacity` handles. Code that runs between
   GetInstanceCount and this call can create or release instances, so work with the `count` from
   this call, not with the earlier number. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetInstanceList(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                  ZIRK_QUORIN_EVENTINSTANCE **array, int capacity,
                                                                  int *count);
/* Applies to the instances of this description, whoever has created them. Other parts of the
   program may still hold handles to them; ZIRK_Quorin_EventInstance_IsValid is the function to
   test such a handle. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_ReleaseAllInstances(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription);

/* ZIRK::Quorin::EventDescription, sample data: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_LoadSampleData(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription);
/* The counterpart of LoadSampleData above. A bank has its own pair of functions with the same
   endings, which work on the bank and not on one event. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_UnloadSampleData(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription);
/* The state arrives in `state`; the returned ZIRK_RESULT only says whether the query itself has
   worked. Check both when you wait for the data. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetSampleLoadingState(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                        ZIRK_QUORIN_LOADING_STATE *state);

/* ZIRK::Quorin::EventDescription, properties that the sound designer has set: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetLength(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                            int *length);
/* Both distances come back from one call. An event instance has a function with the same ending,
   for the distances of that instance. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetMinMaxDistance(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                    float *min, float *max);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetSoundSize(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                               float *size);
/* The answer is in `snapshot`, not in the returned value. Declare the variable as ZIRK_BOOL: the
   function writes a whole int, and a C++ bool usually has room for one byte. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_IsSnapshot(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                             ZIRK_BOOL *snapshot);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_IsOneshot(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                            ZIRK_BOOL *oneshot);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_IsStream(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                           ZIRK_BOOL *isstream);
/* Tells whether the event is 3D. This can be asked before there is an instance, while the position
   itself is set for each instance with ZIRK_Quorin_EventInstance_Set3DAttributes. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_Is3D(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, ZIRK_BOOL *is3d);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_IsDopplerEnabled(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                   ZIRK_BOOL *doppler);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_HasSustainPoint(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                  ZIRK_BOOL *sustainpoint);

/* ZIRK::Quorin::EventDescription, parameters: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT
ZIRK_Quorin_EventDescription_GetParameterDescriptionCount(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, int *count);
/* Descriptions of the parameters of an event are read one at a time by `index`; there is no list
   function as for the system. Take the number of steps for the loop from
   GetParameterDescriptionCount. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetParameterDescriptionByIndex(
    ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, int index, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetParameterDescriptionByName(
    ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, const char *name, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
/* The ID is of the type ZIRK_QUORIN_PARAMETER_ID and is passed by value. It is not the `index` of
   the function GetParameterDescriptionByIndex. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetParameterDescriptionByID(
    ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, ZIRK_QUORIN_PARAMETER_ID id,
    ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
/* There are two indices: `index` selects the parameter, and `labelindex` selects one of its
   labels. Both are ints, so the compiler accepts them in the wrong order, too. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetParameterLabelByIndex(
    ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, int index, int labelindex, char *label, int size, int *retrieved);
ZIRK_API ZIRK_RESULT
ZIRK_Quorin_EventDescription_GetParameterLabelByName(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription, const char *name,
                                                     int labelindex, char *label, int size, int *retrieved);
/* An event instance has no functions of its own for labels. If you have only the instance, get its
   description with ZIRK_Quorin_EventInstance_GetDescription and ask here. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetParameterLabelByID(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                        ZIRK_QUORIN_PARAMETER_ID id, int labelindex,
                                                                        char *label, int size, int *retrieved);

/* ZIRK::Quorin::EventDescription, user properties: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetUserPropertyCount(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                       int *count);
/* For a loop over all user properties, with the number from GetUserPropertyCount. If you know the
   name, GetUserProperty finds the property without a loop. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetUserPropertyByIndex(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                         int index,
                                                                         ZIRK_QUORIN_USER_PROPERTY *property);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetUserProperty(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                  const char *name,
                                                                  ZIRK_QUORIN_USER_PROPERTY *property);

/* ZIRK::Quorin::EventDescription, callback and user data of new instances: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_SetCallback(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                              ZIRK_QUORIN_EVENT_CALLBACK callback,
                                                              ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask);
/* Like the callback, this pointer is for new instances. Set it before CreateInstance if the
   instance is to have it; ZIRK_Quorin_EventInstance_SetUserData sets the pointer of one instance
   that exists already. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_SetUserData(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                              void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventDescription_GetUserData(ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                              void **userdata);

/* --- ZIRK::Quorin::EventInstance: see zirk_quorin.hpp --- */

ZIRK_API ZIRK_BOOL ZIRK_Quorin_EventInstance_IsValid(ZIRK_QUORIN_EVENTINSTANCE *eventinstance);
/* The way back from an instance to its description, for example in code that receives nothing but
   the instance. The properties that the sound designer has set, the labels and the user properties
   are read from there. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetDescription(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                              ZIRK_QUORIN_EVENTDESCRIPTION **description);
/* Instances and command replays have such a function. Descriptions, buses, VCAs and banks have
   none, so code that works with them has to keep the handle of the system itself. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetSystem(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                         ZIRK_QUORIN_SYSTEM **system);

/* ZIRK::Quorin::EventInstance, playing: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_Start(ZIRK_QUORIN_EVENTINSTANCE *eventinstance);
/* `mode` selects how the instance stops. ZIRK_Quorin_Bus_StopAllEvents takes the same type, for
   the events of a whole bus. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_Stop(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                    ZIRK_QUORIN_STOP_MODE mode);
/* Gives the instance back, but doesn't stop it: the example calls this directly after Start, and
   the event still plays to its end. An instance that you want to stop or change later should be
   released later, when you no longer need the handle. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_Release(ZIRK_QUORIN_EVENTINSTANCE *eventinstance);
/* The type of `state` is the same as for a command replay, so the same code can evaluate both. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetPlaybackState(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                ZIRK_QUORIN_PLAYBACK_STATE *state);
/* Any number except 0 pauses, so the result of a test such as flags & 4 can be passed as it is.
   GetPaused returns 0 or 1, which is why its result may differ from the number that was passed
   here. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetPaused(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, ZIRK_BOOL paused);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetPaused(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, ZIRK_BOOL *paused);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_KeyOff(ZIRK_QUORIN_EVENTINSTANCE *eventinstance);
/* `position` is an int here, while the times of a command replay are floats. Don't share a
   variable between the two. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetTimelinePosition(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                   int position);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetTimelinePosition(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                   int *position);
/* The parameter can't be named virtual, because this is a keyword in C++ and C++ programs include
   this header, too. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_IsVirtual(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                         ZIRK_BOOL *virtualstate);

/* ZIRK::Quorin::EventInstance, sound: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetVolume(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, float volume);
/* The two results have the same type; `volume` comes first and `finalvolume` second, in the same
   order as for buses and VCAs. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetVolume(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, float *volume,
                                                         float *finalvolume);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetPitch(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, float pitch);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetPitch(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, float *pitch,
                                                        float *finalpitch);
/* `index` selects which reverb the level is for. Each call sets one level, so an instance with
   several reverbs needs several calls. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetReverbLevel(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, int index,
                                                              float level);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetReverbLevel(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, int index,
                                                              float *level);
/* One function for all properties: `index` selects the property, and `value` is a float for each
   of them. GetProperty needs the same `index` to read the value back. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetProperty(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                           ZIRK_QUORIN_EVENT_PROPERTY index, float value);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetProperty(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                           ZIRK_QUORIN_EVENT_PROPERTY index, float *value);
/* Returns a group of the engine. Its type comes from zirk.h, and the functions there work with it. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetChannelGroup(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                               ZIRK_CHANNELGROUP **group);

/* ZIRK::Quorin::EventInstance, position in the 3D world: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_Set3DAttributes(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                               const ZIRK_3D_ATTRIBUTES *attributes);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_Get3DAttributes(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                               ZIRK_3D_ATTRIBUTES *attributes);
/* Restricts the instance to certain listeners. The mask holds bits, not the number of a listener
   and not a count: to change one bit and keep the others, read the mask with GetListenerMask
   first. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetListenerMask(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                               unsigned int mask);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetListenerMask(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                               unsigned int *mask);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetMinMaxDistance(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, float *min,
                                                                 float *max);

/* ZIRK::Quorin::EventInstance, parameters: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetParameterByID(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                ZIRK_QUORIN_PARAMETER_ID id, float *value,
                                                                float *finalvalue);
/* Sets the parameter for this instance, while the function of the system with the same ending sets
   a global one. The ID has the same type in both cases, so the compiler doesn't notice if you call
   the wrong one. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetParameterByID(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                ZIRK_QUORIN_PARAMETER_ID id, float value,
                                                                ZIRK_BOOL ignoreseekspeed);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetParameterByIDWithLabel(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                         ZIRK_QUORIN_PARAMETER_ID id, const char *label,
                                                                         ZIRK_BOOL ignoreseekspeed);
/* As for the system, ids[i] and values[i] belong together, and both arrays must have at least
   `count` entries. With ids {a, b} and values {0.5, 1}, a `count` of 2 sets a to 0.5 and b to 1. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetParametersByIDs(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                  const ZIRK_QUORIN_PARAMETER_ID *ids, float *values,
                                                                  int count, ZIRK_BOOL ignoreseekspeed);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetParameterByName(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                  const char *name, float *value, float *finalvalue);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetParameterByName(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                  const char *name, float value,
                                                                  ZIRK_BOOL ignoreseekspeed);
/* Both arguments are texts: first the name of the parameter, then the label to choose. Swapped
   texts compile without a warning. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetParameterByNameWithLabel(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                                           const char *name, const char *label,
                                                                           ZIRK_BOOL ignoreseekspeed);

/* ZIRK::Quorin::EventInstance, statistics, callback and user data: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetCPUUsage(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                           unsigned int *exclusive, unsigned int *inclusive);
/* The returned value tells whether the call has worked, and the numbers are in the structure. It
   is the same structure as for the system and for a bus. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetMemoryUsage(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                              ZIRK_QUORIN_MEMORY_USAGE *memoryusage);
/* The callback has the same type as that of the event description, so one C function can serve
   both. Set it here if one instance needs a callback that the others don't have. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetCallback(ZIRK_QUORIN_EVENTINSTANCE *eventinstance,
                                                           ZIRK_QUORIN_EVENT_CALLBACK callback,
                                                           ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_SetUserData(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_EventInstance_GetUserData(ZIRK_QUORIN_EVENTINSTANCE *eventinstance, void **userdata);

/* --- ZIRK::Quorin::Bus: see zirk_quorin.hpp --- */

ZIRK_API ZIRK_BOOL ZIRK_Quorin_Bus_IsValid(ZIRK_QUORIN_BUS *bus);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetID(ZIRK_QUORIN_BUS *bus, ZIRK_GUID *id);
/* Reads the path from a bus that you already have. If you have only an ID, use
   ZIRK_Quorin_System_LookupPath, which takes the memory for the text in the same way. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetPath(ZIRK_QUORIN_BUS *bus, char *path, int size, int *retrieved);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_SetVolume(ZIRK_QUORIN_BUS *bus, float volume);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetVolume(ZIRK_QUORIN_BUS *bus, float *volume, float *finalvolume);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_SetPaused(ZIRK_QUORIN_BUS *bus, ZIRK_BOOL paused);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetPaused(ZIRK_QUORIN_BUS *bus, ZIRK_BOOL *paused);
/* Mute and pause are separate settings with separate getters, so a program that sets both must
   also undo both. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_SetMute(ZIRK_QUORIN_BUS *bus, ZIRK_BOOL mute);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetMute(ZIRK_QUORIN_BUS *bus, ZIRK_BOOL *mute);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_StopAllEvents(ZIRK_QUORIN_BUS *bus, ZIRK_QUORIN_STOP_MODE mode);
/* The index has 64 bits, as `portindex` has in the openport callback of an output. Don't keep it
   in an int, which would cut off the upper half. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_SetPortIndex(ZIRK_QUORIN_BUS *bus, uint64_t index);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetPortIndex(ZIRK_QUORIN_BUS *bus, uint64_t *index);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_LockChannelGroup(ZIRK_QUORIN_BUS *bus);
/* Belongs to LockChannelGroup. Write the two calls as a pair, so that the paths that leave early,
   such as after an error, unlock the group as well. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_UnlockChannelGroup(ZIRK_QUORIN_BUS *bus);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetChannelGroup(ZIRK_QUORIN_BUS *bus, ZIRK_CHANNELGROUP **group);
/* Two plain numbers, `exclusive` and `inclusive`, as for an event instance. The function of the
   system is different: it fills two structures, one for the event runtime and one for the engine. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetCPUUsage(ZIRK_QUORIN_BUS *bus, unsigned int *exclusive,
                                                 unsigned int *inclusive);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bus_GetMemoryUsage(ZIRK_QUORIN_BUS *bus, ZIRK_QUORIN_MEMORY_USAGE *memoryusage);

/* --- ZIRK::Quorin::VCA: see zirk_quorin.hpp --- */

ZIRK_API ZIRK_BOOL ZIRK_Quorin_VCA_IsValid(ZIRK_QUORIN_VCA *vca);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_VCA_GetID(ZIRK_QUORIN_VCA *vca, ZIRK_GUID *id);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_VCA_GetPath(ZIRK_QUORIN_VCA *vca, char *path, int size, int *retrieved);
/* The volume is what a program can change on a VCA. Pause, mute and stopping of events exist for
   buses, not here. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_VCA_SetVolume(ZIRK_QUORIN_VCA *vca, float volume);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_VCA_GetVolume(ZIRK_QUORIN_VCA *vca, float *volume, float *finalvolume);

/* --- ZIRK::Quorin::Bank: see zirk_quorin.hpp --- */

ZIRK_API ZIRK_BOOL ZIRK_Quorin_Bank_IsValid(ZIRK_QUORIN_BANK *bank);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetID(ZIRK_QUORIN_BANK *bank, ZIRK_GUID *id);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetPath(ZIRK_QUORIN_BANK *bank, char *path, int size, int *retrieved);
/* Takes the handle by value, so the variable of the caller keeps its old content. Set it to NULL
   yourself if other code tests it afterwards. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_Unload(ZIRK_QUORIN_BANK *bank);
/* The state of the bank itself. The sample data has a state of its own, which
   GetSampleLoadingState returns in a variable of the same type, so check that you ask for the one
   you wait for. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetLoadingState(ZIRK_QUORIN_BANK *bank, ZIRK_QUORIN_LOADING_STATE *state);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_LoadSampleData(ZIRK_QUORIN_BANK *bank);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_UnloadSampleData(ZIRK_QUORIN_BANK *bank);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetSampleLoadingState(ZIRK_QUORIN_BANK *bank, ZIRK_QUORIN_LOADING_STATE *state);

/* ZIRK::Quorin::Bank, content of the bank: see zirk_quorin.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetEventCount(ZIRK_QUORIN_BANK *bank, int *count);
/* Fills an array of the caller with handles of event descriptions, not of instances. To play one,
   pass it to ZIRK_Quorin_EventDescription_CreateInstance. GetEventCount gives the number to
   allocate for. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetEventList(ZIRK_QUORIN_BANK *bank, ZIRK_QUORIN_EVENTDESCRIPTION **array,
                                                   int capacity, int *count);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetBusCount(ZIRK_QUORIN_BANK *bank, int *count);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetBusList(ZIRK_QUORIN_BANK *bank, ZIRK_QUORIN_BUS **array, int capacity,
                                                 int *count);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetVCACount(ZIRK_QUORIN_BANK *bank, int *count);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetVCAList(ZIRK_QUORIN_BANK *bank, ZIRK_QUORIN_VCA **array, int capacity,
                                                 int *count);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetStringCount(ZIRK_QUORIN_BANK *bank, int *count);
/* One call returns both an ID and the path that belongs to it. `index` selects the entry, and
   GetStringCount gives the number of entries for a loop. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetStringInfo(ZIRK_QUORIN_BANK *bank, int index, ZIRK_GUID *id, char *path,
                                                    int size, int *retrieved);
/* The pointer belongs to this one bank. The system, event descriptions, event instances and
   command replays have their own functions for such a pointer. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_SetUserData(ZIRK_QUORIN_BANK *bank, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_Bank_GetUserData(ZIRK_QUORIN_BANK *bank, void **userdata);

/* --- ZIRK::Quorin::CommandReplay: see zirk_quorin.hpp --- */

ZIRK_API ZIRK_BOOL ZIRK_Quorin_CommandReplay_IsValid(ZIRK_QUORIN_COMMANDREPLAY *commandreplay);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetSystem(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                         ZIRK_QUORIN_SYSTEM **system);
/* The length is a float, like the times in GetCommandAtTime, SeekToTime and GetCurrentCommand,
   while the length of an event description is an int. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetLength(ZIRK_QUORIN_COMMANDREPLAY *commandreplay, float *length);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetCommandCount(ZIRK_QUORIN_COMMANDREPLAY *commandreplay, int *count);
/* `commandindex` selects the command; GetCommandCount gives the number of commands for a loop. The
   result is a structure, and GetCommandString gives the same command as text. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetCommandInfo(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                              int commandindex, ZIRK_QUORIN_COMMAND_INFO *info);
/* `length` is the room in `buffer`. Unlike the functions that return a path, this one has no
   `retrieved` argument, so it can't tell the caller how long the text is. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetCommandString(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                                int commandindex, char *buffer, int length);
/* Converts a time to the index of a command, which GetCommandInfo, GetCommandString and
   SeekToCommand take. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetCommandAtTime(ZIRK_QUORIN_COMMANDREPLAY *commandreplay, float time,
                                                                int *commandindex);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_SetBankPath(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                           const char *bankpath);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_Start(ZIRK_QUORIN_COMMANDREPLAY *commandreplay);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_Stop(ZIRK_QUORIN_COMMANDREPLAY *commandreplay);
/* Moves by time, where SeekToCommand moves by the index of a command. In C, a number of the wrong
   kind is converted without an error: 2.7 passed to SeekToCommand becomes 2. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_SeekToTime(ZIRK_QUORIN_COMMANDREPLAY *commandreplay, float time);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_SeekToCommand(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                             int commandindex);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_SetPaused(ZIRK_QUORIN_COMMANDREPLAY *commandreplay, ZIRK_BOOL paused);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetPaused(ZIRK_QUORIN_COMMANDREPLAY *commandreplay, ZIRK_BOOL *paused);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetPlaybackState(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                                ZIRK_QUORIN_PLAYBACK_STATE *state);
/* Returns the position in both forms at once: the index of the command and the time. They fit
   SeekToCommand and SeekToTime, so you can keep either one to return there later. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetCurrentCommand(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                                 int *commandindex, float *currenttime);
/* Gives back the handle from ZIRK_Quorin_System_LoadCommandReplay. Stop takes the same handle but
   is a separate call, so a replay that was stopped still has to be released. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_Release(ZIRK_QUORIN_COMMANDREPLAY *commandreplay);
/* There is no mask here as for the callbacks of events: a replay has three kinds of callbacks, and
   each has a function and a type of its own. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_SetFrameCallback(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                                ZIRK_QUORIN_REPLAY_FRAME_CALLBACK callback);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_SetLoadBankCallback(ZIRK_QUORIN_COMMANDREPLAY *commandreplay,
                                                                   ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK callback);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_SetCreateInstanceCallback(
    ZIRK_QUORIN_COMMANDREPLAY *commandreplay, ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK callback);
/* One pointer for the whole replay. The functions that set the three callbacks take no data of
   their own, so put what all of them need into one structure. */
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_SetUserData(ZIRK_QUORIN_COMMANDREPLAY *commandreplay, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_Quorin_CommandReplay_GetUserData(ZIRK_QUORIN_COMMANDREPLAY *commandreplay, void **userdata);

#endif
