/* The engine as plain functions, for C and for all languages that can call C functions. A program that plays a sound:

       ZIRK_SYSTEM *system;
       ZIRK_System_Create(&system, ZIRK_VERSION);
       ZIRK_System_Init(system, 512, ZIRK_INIT_NORMAL, NULL);

       ZIRK_SOUND *sound;
       ZIRK_System_CreateSound(system, "drum.wav", ZIRK_DEFAULT, NULL, &sound);
       ZIRK_System_PlaySound(system, sound, NULL, 0, NULL);
       while (running)
           ZIRK_System_Update(system);

       ZIRK_Sound_Release(sound);
       ZIRK_System_Release(system);

   Each function does what the method of the same name does: zirk.hpp describes them all. For example,
   ZIRK_Channel_SetVolume is ZIRK::ChannelControl::setVolume. There are three differences:

   - A null handle fails with ZIRK_ERR_BAD_ARGUMENT.
   - Booleans are of type int: 0 is false, and returned values are 0 or 1.
   - A call that fails leaves returned booleans unchanged. ZIRK_Channel_IsPlaying fails as soon as the channel has
   ended. So set the variable to 0 before each call. Otherwise a loop that waits for the end may never finish.

   The library exports every function a second time, with ZIRK5_ instead of ZIRK_, for bindings that look functions up
   by name. These names stay the same as long as the interface does. The 5 is the number of the interface, not of the
   version. */
#ifndef ZIRK_H
#define ZIRK_H

#include "zirk_codec.h"
#include "zirk_common.h"
#include "zirk_dsp.h"
#include "zirk_output.h"
#include "zirk_units.h"

/* --- The library itself --- */

/* Creates a system. `headerversion`: pass ZIRK_VERSION. Create and release all systems on one thread. Fails with
   ZIRK_ERR_VERSION_MISMATCH if these headers do not fit the library, and with ZIRK_ERR_NO_MEMORY if there are 8 systems
   already. */
ZIRK_API ZIRK_RESULT ZIRK_System_Create(ZIRK_SYSTEM **system, unsigned int headerversion);

/* Sets what the log contains and where it is written. `flags`: ZIRK_DEBUG_* values, combined with |. `callback` is for
   ZIRK_DEBUG_MODE_CALLBACK, `filename` for ZIRK_DEBUG_MODE_FILE. By default errors, warnings and notes are written to
   standard error. Fails with ZIRK_ERR_FILE_MISSING if the file can't be created.
   Note: another thread may still run the previous callback when this function returns. Keep the data that this callback
   uses. */
ZIRK_API ZIRK_RESULT ZIRK_Debug_Initialize(ZIRK_DEBUG_FLAGS flags, ZIRK_DEBUG_MODE mode, ZIRK_DEBUG_CALLBACK callback,
                                           const char *filename);

/* Sets where the engine gets its memory. Fails with ZIRK_ERR_AFTER_INIT while a system exists. There are three ways:
   - one block of memory: `poolmemory`, of `poolsize` bytes, a multiple of 256;
   - your own functions: `useralloc` and `userfree`, and `userrealloc`, which may be null;
   - the C heap, which is the default: everything is null.
   `memorytypeflags`: which bits of `type` your functions receive (see ZIRK_MEMORY_TYPE); the others are 0.
   Note: the table of valid handles, about 100 KB, always comes from the C heap. ZIRK_Memory_GetStats does not count
   it. */
ZIRK_API ZIRK_RESULT ZIRK_Memory_Initialize(void *poolmemory, int poolsize, ZIRK_MEMORY_ALLOC_CALLBACK useralloc,
                                            ZIRK_MEMORY_REALLOC_CALLBACK userrealloc,
                                            ZIRK_MEMORY_FREE_CALLBACK userfree, ZIRK_MEMORY_TYPE memorytypeflags);
/* Returns how many bytes the engine uses now, and how many it used at most. `blocking`: whether to first free the
   objects that you have released and that still wait for the mixer or the next update. */
ZIRK_API ZIRK_RESULT ZIRK_Memory_GetStats(int *currentallocated, int *maxallocated, ZIRK_BOOL blocking);

/* Sets the processors, the priority and the stack size of one type of the engine's threads, for threads that start from
   now on. If the user's account does not allow the priority, the thread gets the highest one that is allowed.
   Processors that the machine does not have are ignored; if none is left, the thread can run on all. */
ZIRK_API ZIRK_RESULT ZIRK_Thread_SetAttributes(ZIRK_THREAD_TYPE type, ZIRK_THREAD_AFFINITY affinity,
                                               ZIRK_THREAD_PRIORITY priority, ZIRK_THREAD_STACK_SIZE stacksize);

/* Reserves the disk for you: while `busy` is 1, the engine's background threads do not read from it, unless the thread
   that called this function waits for them. Call it with 1 and later with 0, on the same thread. */
ZIRK_API ZIRK_RESULT ZIRK_File_SetDiskBusy(int busy);
/* Returns 1 while the disk is reserved with ZIRK_File_SetDiskBusy, or while the engine's background threads read from
   it; otherwise 0. */
ZIRK_API ZIRK_RESULT ZIRK_File_GetDiskBusy(int *busy);

/* --- ZIRK::System --- */

/* ZIRK::System, start, update and end: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_Init(ZIRK_SYSTEM *system, int maxchannels, ZIRK_INITFLAGS flags,
                                      void *extradriverdata);
ZIRK_API ZIRK_RESULT ZIRK_System_Close(ZIRK_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_System_Release(ZIRK_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_System_Update(ZIRK_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_System_GetVersion(ZIRK_SYSTEM *system, unsigned int *version, unsigned int *buildnumber);
ZIRK_API ZIRK_RESULT ZIRK_System_MixerSuspend(ZIRK_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_System_MixerResume(ZIRK_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_System_LockDSP(ZIRK_SYSTEM *system);
ZIRK_API ZIRK_RESULT ZIRK_System_UnlockDSP(ZIRK_SYSTEM *system);

/* ZIRK::System, output and driver (device): see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_SetOutput(ZIRK_SYSTEM *system, ZIRK_OUTPUTTYPE output);
ZIRK_API ZIRK_RESULT ZIRK_System_GetOutput(ZIRK_SYSTEM *system, ZIRK_OUTPUTTYPE *output);
ZIRK_API ZIRK_RESULT ZIRK_System_SetOutputByPlugin(ZIRK_SYSTEM *system, unsigned int handle);
ZIRK_API ZIRK_RESULT ZIRK_System_GetOutputByPlugin(ZIRK_SYSTEM *system, unsigned int *handle);
ZIRK_API ZIRK_RESULT ZIRK_System_GetOutputHandle(ZIRK_SYSTEM *system, void **handle);
ZIRK_API ZIRK_RESULT ZIRK_System_GetNumDrivers(ZIRK_SYSTEM *system, int *numdrivers);
ZIRK_API ZIRK_RESULT ZIRK_System_GetDriverInfo(ZIRK_SYSTEM *system, int id, char *name, int namelen, ZIRK_GUID *guid,
                                               int *systemrate, ZIRK_SPEAKERMODE *speakermode,
                                               int *speakermodechannels);
ZIRK_API ZIRK_RESULT ZIRK_System_SetDriver(ZIRK_SYSTEM *system, int driver);
ZIRK_API ZIRK_RESULT ZIRK_System_GetDriver(ZIRK_SYSTEM *system, int *driver);

/* ZIRK::System, settings: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_SetSoftwareChannels(ZIRK_SYSTEM *system, int numsoftwarechannels);
ZIRK_API ZIRK_RESULT ZIRK_System_GetSoftwareChannels(ZIRK_SYSTEM *system, int *numsoftwarechannels);
ZIRK_API ZIRK_RESULT ZIRK_System_SetSoftwareFormat(ZIRK_SYSTEM *system, int samplerate, ZIRK_SPEAKERMODE speakermode,
                                                   int numrawspeakers);
ZIRK_API ZIRK_RESULT ZIRK_System_GetSoftwareFormat(ZIRK_SYSTEM *system, int *samplerate, ZIRK_SPEAKERMODE *speakermode,
                                                   int *numrawspeakers);
ZIRK_API ZIRK_RESULT ZIRK_System_SetDSPBufferSize(ZIRK_SYSTEM *system, unsigned int bufferlength, int numbuffers);
ZIRK_API ZIRK_RESULT ZIRK_System_GetDSPBufferSize(ZIRK_SYSTEM *system, unsigned int *bufferlength, int *numbuffers);
ZIRK_API ZIRK_RESULT ZIRK_System_SetStreamBufferSize(ZIRK_SYSTEM *system, unsigned int filebuffersize,
                                                     ZIRK_TIMEUNIT filebuffersizetype);
ZIRK_API ZIRK_RESULT ZIRK_System_GetStreamBufferSize(ZIRK_SYSTEM *system, unsigned int *filebuffersize,
                                                     ZIRK_TIMEUNIT *filebuffersizetype);
ZIRK_API ZIRK_RESULT ZIRK_System_SetAdvancedSettings(ZIRK_SYSTEM *system, ZIRK_ADVANCEDSETTINGS *settings);
ZIRK_API ZIRK_RESULT ZIRK_System_GetAdvancedSettings(ZIRK_SYSTEM *system, ZIRK_ADVANCEDSETTINGS *settings);
ZIRK_API ZIRK_RESULT ZIRK_System_SetFileSystem(ZIRK_SYSTEM *system, ZIRK_FILE_OPEN_CALLBACK useropen,
                                               ZIRK_FILE_CLOSE_CALLBACK userclose, ZIRK_FILE_READ_CALLBACK userread,
                                               ZIRK_FILE_SEEK_CALLBACK userseek,
                                               ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread,
                                               ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel, int blockalign);
ZIRK_API ZIRK_RESULT ZIRK_System_AttachFileSystem(ZIRK_SYSTEM *system, ZIRK_FILE_OPEN_CALLBACK useropen,
                                                  ZIRK_FILE_CLOSE_CALLBACK userclose, ZIRK_FILE_READ_CALLBACK userread,
                                                  ZIRK_FILE_SEEK_CALLBACK userseek);
ZIRK_API ZIRK_RESULT ZIRK_System_SetNetworkProxy(ZIRK_SYSTEM *system, const char *proxy);
ZIRK_API ZIRK_RESULT ZIRK_System_GetNetworkProxy(ZIRK_SYSTEM *system, char *proxy, int proxylen);
ZIRK_API ZIRK_RESULT ZIRK_System_SetNetworkTimeout(ZIRK_SYSTEM *system, int timeoutms);
ZIRK_API ZIRK_RESULT ZIRK_System_GetNetworkTimeout(ZIRK_SYSTEM *system, int *timeoutms);
ZIRK_API ZIRK_RESULT ZIRK_System_SetCallback(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK callback,
                                             ZIRK_SYSTEM_CALLBACK_TYPE callbackmask);
ZIRK_API ZIRK_RESULT ZIRK_System_SetUserData(ZIRK_SYSTEM *system, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_System_GetUserData(ZIRK_SYSTEM *system, void **userdata);

/* ZIRK::System, statistics: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_GetCPUUsage(ZIRK_SYSTEM *system, ZIRK_CPU_USAGE *usage);
ZIRK_API ZIRK_RESULT ZIRK_System_GetFileUsage(ZIRK_SYSTEM *system, int64_t *samplebytesread, int64_t *streambytesread,
                                              int64_t *otherbytesread);
ZIRK_API ZIRK_RESULT ZIRK_System_GetChannelsPlaying(ZIRK_SYSTEM *system, int *channels, int *realchannels);

/* ZIRK::System, plugins (codecs, DSP units and outputs): see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_SetPluginPath(ZIRK_SYSTEM *system, const char *path);
ZIRK_API ZIRK_RESULT ZIRK_System_LoadPlugin(ZIRK_SYSTEM *system, const char *filename, unsigned int *handle,
                                            unsigned int priority);
ZIRK_API ZIRK_RESULT ZIRK_System_UnloadPlugin(ZIRK_SYSTEM *system, unsigned int handle);
ZIRK_API ZIRK_RESULT ZIRK_System_GetNumNestedPlugins(ZIRK_SYSTEM *system, unsigned int handle, int *count);
ZIRK_API ZIRK_RESULT ZIRK_System_GetNestedPlugin(ZIRK_SYSTEM *system, unsigned int handle, int index,
                                                 unsigned int *nestedhandle);
ZIRK_API ZIRK_RESULT ZIRK_System_GetNumPlugins(ZIRK_SYSTEM *system, ZIRK_PLUGINTYPE plugintype, int *numplugins);
ZIRK_API ZIRK_RESULT ZIRK_System_GetPluginHandle(ZIRK_SYSTEM *system, ZIRK_PLUGINTYPE plugintype, int index,
                                                 unsigned int *handle);
ZIRK_API ZIRK_RESULT ZIRK_System_GetPluginInfo(ZIRK_SYSTEM *system, unsigned int handle, ZIRK_PLUGINTYPE *plugintype,
                                               char *name, int namelen, unsigned int *version);
ZIRK_API ZIRK_RESULT ZIRK_System_RegisterCodec(ZIRK_SYSTEM *system, ZIRK_CODEC_DESCRIPTION *description,
                                               unsigned int *handle, unsigned int priority);
ZIRK_API ZIRK_RESULT ZIRK_System_RegisterDSP(ZIRK_SYSTEM *system, const ZIRK_DSP_DESCRIPTION *description,
                                             unsigned int *handle);
ZIRK_API ZIRK_RESULT ZIRK_System_RegisterOutput(ZIRK_SYSTEM *system, const ZIRK_OUTPUT_DESCRIPTION *description,
                                                unsigned int *handle);
ZIRK_API ZIRK_RESULT ZIRK_System_GetDSPInfoByPlugin(ZIRK_SYSTEM *system, unsigned int handle,
                                                    const ZIRK_DSP_DESCRIPTION **description);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateDSPByPlugin(ZIRK_SYSTEM *system, unsigned int handle, ZIRK_DSP **dsp);

/* ZIRK::System, creating objects: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_CreateSound(ZIRK_SYSTEM *system, const char *name_or_data, ZIRK_MODE mode,
                                             ZIRK_CREATESOUNDEXINFO *exinfo, ZIRK_SOUND **sound);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateStream(ZIRK_SYSTEM *system, const char *name_or_data, ZIRK_MODE mode,
                                              ZIRK_CREATESOUNDEXINFO *exinfo, ZIRK_SOUND **sound);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateDSP(ZIRK_SYSTEM *system, const ZIRK_DSP_DESCRIPTION *description,
                                           ZIRK_DSP **dsp);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateDSPByType(ZIRK_SYSTEM *system, ZIRK_DSP_TYPE type, ZIRK_DSP **dsp);
ZIRK_API ZIRK_RESULT ZIRK_System_GetDSPInfoByType(ZIRK_SYSTEM *system, ZIRK_DSP_TYPE type,
                                                  const ZIRK_DSP_DESCRIPTION **description);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateDSPConnection(ZIRK_SYSTEM *system, ZIRK_DSPCONNECTION_TYPE type,
                                                     ZIRK_DSPCONNECTION **connection);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateChannelGroup(ZIRK_SYSTEM *system, const char *name,
                                                    ZIRK_CHANNELGROUP **channelgroup);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateSoundGroup(ZIRK_SYSTEM *system, const char *name, ZIRK_SOUNDGROUP **soundgroup);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateReverb3D(ZIRK_SYSTEM *system, ZIRK_REVERB3D **reverb);
ZIRK_API ZIRK_RESULT ZIRK_System_CreateGeometry(ZIRK_SYSTEM *system, int maxpolygons, int maxvertices,
                                                ZIRK_GEOMETRY **geometry);
ZIRK_API ZIRK_RESULT ZIRK_System_LoadGeometry(ZIRK_SYSTEM *system, const void *data, int datasize,
                                              ZIRK_GEOMETRY **geometry);

/* ZIRK::System, playing: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_PlaySound(ZIRK_SYSTEM *system, ZIRK_SOUND *sound, ZIRK_CHANNELGROUP *channelgroup,
                                           ZIRK_BOOL paused, ZIRK_CHANNEL **channel);
ZIRK_API ZIRK_RESULT ZIRK_System_PlayDSP(ZIRK_SYSTEM *system, ZIRK_DSP *dsp, ZIRK_CHANNELGROUP *channelgroup,
                                         ZIRK_BOOL paused, ZIRK_CHANNEL **channel);
ZIRK_API ZIRK_RESULT ZIRK_System_GetChannel(ZIRK_SYSTEM *system, int channelid, ZIRK_CHANNEL **channel);
ZIRK_API ZIRK_RESULT ZIRK_System_GetMasterChannelGroup(ZIRK_SYSTEM *system, ZIRK_CHANNELGROUP **channelgroup);
ZIRK_API ZIRK_RESULT ZIRK_System_GetMasterSoundGroup(ZIRK_SYSTEM *system, ZIRK_SOUNDGROUP **soundgroup);
ZIRK_API ZIRK_RESULT ZIRK_System_AttachChannelGroupToPort(ZIRK_SYSTEM *system, ZIRK_PORT_TYPE porttype,
                                                          uint64_t portindex, ZIRK_CHANNELGROUP *channelgroup,
                                                          ZIRK_BOOL passthru);
ZIRK_API ZIRK_RESULT ZIRK_System_DetachChannelGroupFromPort(ZIRK_SYSTEM *system, ZIRK_CHANNELGROUP *channelgroup);

/* ZIRK::System, the 3D world: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_Set3DSettings(ZIRK_SYSTEM *system, float dopplerscale, float distancefactor,
                                               float rolloffscale);
ZIRK_API ZIRK_RESULT ZIRK_System_Get3DSettings(ZIRK_SYSTEM *system, float *dopplerscale, float *distancefactor,
                                               float *rolloffscale);
ZIRK_API ZIRK_RESULT ZIRK_System_Set3DNumListeners(ZIRK_SYSTEM *system, int numlisteners);
ZIRK_API ZIRK_RESULT ZIRK_System_Get3DNumListeners(ZIRK_SYSTEM *system, int *numlisteners);
ZIRK_API ZIRK_RESULT ZIRK_System_Set3DListenerAttributes(ZIRK_SYSTEM *system, int listener, const ZIRK_VECTOR *pos,
                                                         const ZIRK_VECTOR *vel, const ZIRK_VECTOR *forward,
                                                         const ZIRK_VECTOR *up);
ZIRK_API ZIRK_RESULT ZIRK_System_Get3DListenerAttributes(ZIRK_SYSTEM *system, int listener, ZIRK_VECTOR *pos,
                                                         ZIRK_VECTOR *vel, ZIRK_VECTOR *forward, ZIRK_VECTOR *up);
ZIRK_API ZIRK_RESULT ZIRK_System_Set3DRolloffCallback(ZIRK_SYSTEM *system, ZIRK_3D_ROLLOFF_CALLBACK callback);
ZIRK_API ZIRK_RESULT ZIRK_System_SetReverbProperties(ZIRK_SYSTEM *system, int instance,
                                                     const ZIRK_REVERB_PROPERTIES *prop);
ZIRK_API ZIRK_RESULT ZIRK_System_GetReverbProperties(ZIRK_SYSTEM *system, int instance, ZIRK_REVERB_PROPERTIES *prop);
ZIRK_API ZIRK_RESULT ZIRK_System_SetGeometrySettings(ZIRK_SYSTEM *system, float maxworldsize);
ZIRK_API ZIRK_RESULT ZIRK_System_GetGeometrySettings(ZIRK_SYSTEM *system, float *maxworldsize);
ZIRK_API ZIRK_RESULT ZIRK_System_GetGeometryOcclusion(ZIRK_SYSTEM *system, const ZIRK_VECTOR *listener,
                                                      const ZIRK_VECTOR *source, float *direct, float *reverb);

/* ZIRK::System, speakers: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_SetSpeakerPosition(ZIRK_SYSTEM *system, ZIRK_SPEAKER speaker, float x, float y,
                                                    ZIRK_BOOL active);
ZIRK_API ZIRK_RESULT ZIRK_System_GetSpeakerPosition(ZIRK_SYSTEM *system, ZIRK_SPEAKER speaker, float *x, float *y,
                                                    ZIRK_BOOL *active);
ZIRK_API ZIRK_RESULT ZIRK_System_GetSpeakerModeChannels(ZIRK_SYSTEM *system, ZIRK_SPEAKERMODE mode, int *channels);
ZIRK_API ZIRK_RESULT ZIRK_System_GetDefaultMixMatrix(ZIRK_SYSTEM *system, ZIRK_SPEAKERMODE sourcespeakermode,
                                                     ZIRK_SPEAKERMODE targetspeakermode, float *matrix, int matrixhop);

/* ZIRK::System, recording: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_System_GetRecordNumDrivers(ZIRK_SYSTEM *system, int *numdrivers, int *numconnected);
ZIRK_API ZIRK_RESULT ZIRK_System_GetRecordDriverInfo(ZIRK_SYSTEM *system, int id, char *name, int namelen,
                                                     ZIRK_GUID *guid, int *systemrate, ZIRK_SPEAKERMODE *speakermode,
                                                     int *speakermodechannels, unsigned int *state);
ZIRK_API ZIRK_RESULT ZIRK_System_GetRecordPosition(ZIRK_SYSTEM *system, int id, unsigned int *position);
ZIRK_API ZIRK_RESULT ZIRK_System_RecordStart(ZIRK_SYSTEM *system, int id, ZIRK_SOUND *sound, ZIRK_BOOL loop);
ZIRK_API ZIRK_RESULT ZIRK_System_RecordStop(ZIRK_SYSTEM *system, int id);
ZIRK_API ZIRK_RESULT ZIRK_System_IsRecording(ZIRK_SYSTEM *system, int id, ZIRK_BOOL *recording);

/* --- ZIRK::Sound: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_Sound_Release(ZIRK_SOUND *sound);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetSystemObject(ZIRK_SOUND *sound, ZIRK_SYSTEM **system);
ZIRK_API ZIRK_RESULT ZIRK_Sound_Lock(ZIRK_SOUND *sound, unsigned int offset, unsigned int length, void **ptr1,
                                     void **ptr2, unsigned int *len1, unsigned int *len2);
ZIRK_API ZIRK_RESULT ZIRK_Sound_Unlock(ZIRK_SOUND *sound, void *ptr1, void *ptr2, unsigned int len1, unsigned int len2);

/* ZIRK::Sound, what channels start with: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Sound_SetDefaults(ZIRK_SOUND *sound, float frequency, int priority);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetDefaults(ZIRK_SOUND *sound, float *frequency, int *priority);
ZIRK_API ZIRK_RESULT ZIRK_Sound_Set3DMinMaxDistance(ZIRK_SOUND *sound, float min, float max);
ZIRK_API ZIRK_RESULT ZIRK_Sound_Get3DMinMaxDistance(ZIRK_SOUND *sound, float *min, float *max);
ZIRK_API ZIRK_RESULT ZIRK_Sound_Set3DConeSettings(ZIRK_SOUND *sound, float insideconeangle, float outsideconeangle,
                                                  float outsidevolume);
ZIRK_API ZIRK_RESULT ZIRK_Sound_Get3DConeSettings(ZIRK_SOUND *sound, float *insideconeangle, float *outsideconeangle,
                                                  float *outsidevolume);
ZIRK_API ZIRK_RESULT ZIRK_Sound_Set3DCustomRolloff(ZIRK_SOUND *sound, ZIRK_VECTOR *points, int numpoints);
ZIRK_API ZIRK_RESULT ZIRK_Sound_Get3DCustomRolloff(ZIRK_SOUND *sound, ZIRK_VECTOR **points, int *numpoints);

/* ZIRK::Sound, subsounds: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetSubSound(ZIRK_SOUND *sound, int index, ZIRK_SOUND **subsound);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetSubSoundParent(ZIRK_SOUND *sound, ZIRK_SOUND **parentsound);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetNumSubSounds(ZIRK_SOUND *sound, int *numsubsounds);

/* ZIRK::Sound, properties: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetName(ZIRK_SOUND *sound, char *name, int namelen);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetLength(ZIRK_SOUND *sound, unsigned int *length, ZIRK_TIMEUNIT lengthtype);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetFormat(ZIRK_SOUND *sound, ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format,
                                          int *channels, int *bits);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetNumTags(ZIRK_SOUND *sound, int *numtags, int *numtagsupdated);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetTag(ZIRK_SOUND *sound, const char *name, int index, ZIRK_TAG *tag);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetOpenState(ZIRK_SOUND *sound, ZIRK_OPENSTATE *openstate,
                                             unsigned int *percentbuffered, ZIRK_BOOL *starving, ZIRK_BOOL *diskbusy);
ZIRK_API ZIRK_RESULT ZIRK_Sound_ReadData(ZIRK_SOUND *sound, void *buffer, unsigned int length, unsigned int *read);
ZIRK_API ZIRK_RESULT ZIRK_Sound_SeekData(ZIRK_SOUND *sound, unsigned int pcm);

/* ZIRK::Sound, groups: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Sound_SetSoundGroup(ZIRK_SOUND *sound, ZIRK_SOUNDGROUP *soundgroup);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetSoundGroup(ZIRK_SOUND *sound, ZIRK_SOUNDGROUP **soundgroup);

/* ZIRK::Sound, sync points (marks in the sound): see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetNumSyncPoints(ZIRK_SOUND *sound, int *numsyncpoints);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetSyncPoint(ZIRK_SOUND *sound, int index, ZIRK_SYNCPOINT **point);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetSyncPointInfo(ZIRK_SOUND *sound, ZIRK_SYNCPOINT *point, char *name, int namelen,
                                                 unsigned int *offset, ZIRK_TIMEUNIT offsettype);
ZIRK_API ZIRK_RESULT ZIRK_Sound_AddSyncPoint(ZIRK_SOUND *sound, unsigned int offset, ZIRK_TIMEUNIT offsettype,
                                             const char *name, ZIRK_SYNCPOINT **point);
ZIRK_API ZIRK_RESULT ZIRK_Sound_DeleteSyncPoint(ZIRK_SOUND *sound, ZIRK_SYNCPOINT *point);

/* ZIRK::Sound, mode and loop: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Sound_SetMode(ZIRK_SOUND *sound, ZIRK_MODE mode);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetMode(ZIRK_SOUND *sound, ZIRK_MODE *mode);
ZIRK_API ZIRK_RESULT ZIRK_Sound_SetLoopCount(ZIRK_SOUND *sound, int loopcount);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetLoopCount(ZIRK_SOUND *sound, int *loopcount);
ZIRK_API ZIRK_RESULT ZIRK_Sound_SetLoopPoints(ZIRK_SOUND *sound, unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype,
                                              unsigned int loopend, ZIRK_TIMEUNIT loopendtype);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetLoopPoints(ZIRK_SOUND *sound, unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype,
                                              unsigned int *loopend, ZIRK_TIMEUNIT loopendtype);

/* ZIRK::Sound, music modules and MIDI files: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetMusicNumChannels(ZIRK_SOUND *sound, int *numchannels);
ZIRK_API ZIRK_RESULT ZIRK_Sound_SetMusicChannelVolume(ZIRK_SOUND *sound, int channel, float volume);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetMusicChannelVolume(ZIRK_SOUND *sound, int channel, float *volume);
ZIRK_API ZIRK_RESULT ZIRK_Sound_SetMusicSpeed(ZIRK_SOUND *sound, float speed);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetMusicSpeed(ZIRK_SOUND *sound, float *speed);
ZIRK_API ZIRK_RESULT ZIRK_Sound_SetUserData(ZIRK_SOUND *sound, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_Sound_GetUserData(ZIRK_SOUND *sound, void **userdata);

/* --- ZIRK::ChannelControl, for channels and for channel groups: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetSystemObject(ZIRK_CHANNEL *channel, ZIRK_SYSTEM **system);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetSystemObject(ZIRK_CHANNELGROUP *channelgroup, ZIRK_SYSTEM **system);

/* ZIRK::ChannelControl, playing: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Channel_Stop(ZIRK_CHANNEL *channel);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Stop(ZIRK_CHANNELGROUP *channelgroup);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetPaused(ZIRK_CHANNEL *channel, ZIRK_BOOL paused);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetPaused(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL paused);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetPaused(ZIRK_CHANNEL *channel, ZIRK_BOOL *paused);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetPaused(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL *paused);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetVolume(ZIRK_CHANNEL *channel, float volume);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetVolume(ZIRK_CHANNELGROUP *channelgroup, float volume);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetVolume(ZIRK_CHANNEL *channel, float *volume);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetVolume(ZIRK_CHANNELGROUP *channelgroup, float *volume);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetVolumeRamp(ZIRK_CHANNEL *channel, ZIRK_BOOL ramp);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetVolumeRamp(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL ramp);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetVolumeRamp(ZIRK_CHANNEL *channel, ZIRK_BOOL *ramp);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetVolumeRamp(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL *ramp);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetAudibility(ZIRK_CHANNEL *channel, float *audibility);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetAudibility(ZIRK_CHANNELGROUP *channelgroup, float *audibility);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetPitch(ZIRK_CHANNEL *channel, float pitch);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetPitch(ZIRK_CHANNELGROUP *channelgroup, float pitch);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetPitch(ZIRK_CHANNEL *channel, float *pitch);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetPitch(ZIRK_CHANNELGROUP *channelgroup, float *pitch);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetMute(ZIRK_CHANNEL *channel, ZIRK_BOOL mute);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetMute(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL mute);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetMute(ZIRK_CHANNEL *channel, ZIRK_BOOL *mute);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetMute(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL *mute);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetReverbProperties(ZIRK_CHANNEL *channel, int instance, float wet);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetReverbProperties(ZIRK_CHANNELGROUP *channelgroup, int instance, float wet);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetReverbProperties(ZIRK_CHANNEL *channel, int instance, float *wet);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetReverbProperties(ZIRK_CHANNELGROUP *channelgroup, int instance, float *wet);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetLowPassGain(ZIRK_CHANNEL *channel, float gain);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetLowPassGain(ZIRK_CHANNELGROUP *channelgroup, float gain);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetLowPassGain(ZIRK_CHANNEL *channel, float *gain);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetLowPassGain(ZIRK_CHANNELGROUP *channelgroup, float *gain);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetMode(ZIRK_CHANNEL *channel, ZIRK_MODE mode);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetMode(ZIRK_CHANNELGROUP *channelgroup, ZIRK_MODE mode);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetMode(ZIRK_CHANNEL *channel, ZIRK_MODE *mode);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetMode(ZIRK_CHANNELGROUP *channelgroup, ZIRK_MODE *mode);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetCallback(ZIRK_CHANNEL *channel, ZIRK_CHANNELCONTROL_CALLBACK callback);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetCallback(ZIRK_CHANNELGROUP *channelgroup,
                                                   ZIRK_CHANNELCONTROL_CALLBACK callback);
ZIRK_API ZIRK_RESULT ZIRK_Channel_IsPlaying(ZIRK_CHANNEL *channel, ZIRK_BOOL *isplaying);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_IsPlaying(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL *isplaying);

/* ZIRK::ChannelControl, speakers: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetPan(ZIRK_CHANNEL *channel, float pan);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetPan(ZIRK_CHANNELGROUP *channelgroup, float pan);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetMixLevelsOutput(ZIRK_CHANNEL *channel, float frontleft, float frontright,
                                                     float center, float lfe, float surroundleft, float surroundright,
                                                     float backleft, float backright);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetMixLevelsOutput(ZIRK_CHANNELGROUP *channelgroup, float frontleft,
                                                          float frontright, float center, float lfe, float surroundleft,
                                                          float surroundright, float backleft, float backright);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetMixLevelsInput(ZIRK_CHANNEL *channel, float *levels, int numlevels);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetMixLevelsInput(ZIRK_CHANNELGROUP *channelgroup, float *levels, int numlevels);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetMixMatrix(ZIRK_CHANNEL *channel, float *matrix, int outchannels, int inchannels,
                                               int inchannel_hop);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetMixMatrix(ZIRK_CHANNELGROUP *channelgroup, float *matrix, int outchannels,
                                                    int inchannels, int inchannel_hop);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetMixMatrix(ZIRK_CHANNEL *channel, float *matrix, int *outchannels, int *inchannels,
                                               int inchannel_hop);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetMixMatrix(ZIRK_CHANNELGROUP *channelgroup, float *matrix, int *outchannels,
                                                    int *inchannels, int inchannel_hop);

/* ZIRK::ChannelControl, timing by the mixer's clock: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetDSPClock(ZIRK_CHANNEL *channel, uint64_t *dspclock, uint64_t *parentclock);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetDSPClock(ZIRK_CHANNELGROUP *channelgroup, uint64_t *dspclock,
                                                   uint64_t *parentclock);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetDelay(ZIRK_CHANNEL *channel, uint64_t dspclock_start, uint64_t dspclock_end,
                                           ZIRK_BOOL stopchannels);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetDelay(ZIRK_CHANNELGROUP *channelgroup, uint64_t dspclock_start,
                                                uint64_t dspclock_end, ZIRK_BOOL stopchannels);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetDelay(ZIRK_CHANNEL *channel, uint64_t *dspclock_start, uint64_t *dspclock_end,
                                           ZIRK_BOOL *stopchannels);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetDelay(ZIRK_CHANNELGROUP *channelgroup, uint64_t *dspclock_start,
                                                uint64_t *dspclock_end, ZIRK_BOOL *stopchannels);
ZIRK_API ZIRK_RESULT ZIRK_Channel_AddFadePoint(ZIRK_CHANNEL *channel, uint64_t dspclock, float volume);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_AddFadePoint(ZIRK_CHANNELGROUP *channelgroup, uint64_t dspclock, float volume);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetFadePointRamp(ZIRK_CHANNEL *channel, uint64_t dspclock, float volume);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetFadePointRamp(ZIRK_CHANNELGROUP *channelgroup, uint64_t dspclock,
                                                        float volume);
ZIRK_API ZIRK_RESULT ZIRK_Channel_RemoveFadePoints(ZIRK_CHANNEL *channel, uint64_t dspclock_start,
                                                   uint64_t dspclock_end);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_RemoveFadePoints(ZIRK_CHANNELGROUP *channelgroup, uint64_t dspclock_start,
                                                        uint64_t dspclock_end);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetFadePoints(ZIRK_CHANNEL *channel, unsigned int *numpoints,
                                                uint64_t *point_dspclock, float *point_volume);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetFadePoints(ZIRK_CHANNELGROUP *channelgroup, unsigned int *numpoints,
                                                     uint64_t *point_dspclock, float *point_volume);

/* ZIRK::ChannelControl, the chain of DSP units that the sound passes through: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Channel_AddDSP(ZIRK_CHANNEL *channel, int index, ZIRK_DSP *dsp);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_AddDSP(ZIRK_CHANNELGROUP *channelgroup, int index, ZIRK_DSP *dsp);
ZIRK_API ZIRK_RESULT ZIRK_Channel_RemoveDSP(ZIRK_CHANNEL *channel, ZIRK_DSP *dsp);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_RemoveDSP(ZIRK_CHANNELGROUP *channelgroup, ZIRK_DSP *dsp);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetDSP(ZIRK_CHANNEL *channel, int index, ZIRK_DSP **dsp);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetDSP(ZIRK_CHANNELGROUP *channelgroup, int index, ZIRK_DSP **dsp);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetNumDSPs(ZIRK_CHANNEL *channel, int *numdsps);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetNumDSPs(ZIRK_CHANNELGROUP *channelgroup, int *numdsps);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetDSPIndex(ZIRK_CHANNEL *channel, ZIRK_DSP *dsp, int index);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetDSPIndex(ZIRK_CHANNELGROUP *channelgroup, ZIRK_DSP *dsp, int index);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetDSPIndex(ZIRK_CHANNEL *channel, ZIRK_DSP *dsp, int *index);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetDSPIndex(ZIRK_CHANNELGROUP *channelgroup, ZIRK_DSP *dsp, int *index);

/* ZIRK::ChannelControl, 3D: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DAttributes(ZIRK_CHANNEL *channel, const ZIRK_VECTOR *pos,
                                                  const ZIRK_VECTOR *vel);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DAttributes(ZIRK_CHANNELGROUP *channelgroup, const ZIRK_VECTOR *pos,
                                                       const ZIRK_VECTOR *vel);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DAttributes(ZIRK_CHANNEL *channel, ZIRK_VECTOR *pos, ZIRK_VECTOR *vel);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DAttributes(ZIRK_CHANNELGROUP *channelgroup, ZIRK_VECTOR *pos,
                                                       ZIRK_VECTOR *vel);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DMinMaxDistance(ZIRK_CHANNEL *channel, float mindistance, float maxdistance);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DMinMaxDistance(ZIRK_CHANNELGROUP *channelgroup, float mindistance,
                                                           float maxdistance);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DMinMaxDistance(ZIRK_CHANNEL *channel, float *mindistance, float *maxdistance);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DMinMaxDistance(ZIRK_CHANNELGROUP *channelgroup, float *mindistance,
                                                           float *maxdistance);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DConeSettings(ZIRK_CHANNEL *channel, float insideconeangle,
                                                    float outsideconeangle, float outsidevolume);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DConeSettings(ZIRK_CHANNELGROUP *channelgroup, float insideconeangle,
                                                         float outsideconeangle, float outsidevolume);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DConeSettings(ZIRK_CHANNEL *channel, float *insideconeangle,
                                                    float *outsideconeangle, float *outsidevolume);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DConeSettings(ZIRK_CHANNELGROUP *channelgroup, float *insideconeangle,
                                                         float *outsideconeangle, float *outsidevolume);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DConeOrientation(ZIRK_CHANNEL *channel, ZIRK_VECTOR *orientation);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DConeOrientation(ZIRK_CHANNELGROUP *channelgroup, ZIRK_VECTOR *orientation);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DConeOrientation(ZIRK_CHANNEL *channel, ZIRK_VECTOR *orientation);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DConeOrientation(ZIRK_CHANNELGROUP *channelgroup, ZIRK_VECTOR *orientation);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DCustomRolloff(ZIRK_CHANNEL *channel, ZIRK_VECTOR *points, int numpoints);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DCustomRolloff(ZIRK_CHANNELGROUP *channelgroup, ZIRK_VECTOR *points,
                                                          int numpoints);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DCustomRolloff(ZIRK_CHANNEL *channel, ZIRK_VECTOR **points, int *numpoints);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DCustomRolloff(ZIRK_CHANNELGROUP *channelgroup, ZIRK_VECTOR **points,
                                                          int *numpoints);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DOcclusion(ZIRK_CHANNEL *channel, float directocclusion, float reverbocclusion);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DOcclusion(ZIRK_CHANNELGROUP *channelgroup, float directocclusion,
                                                      float reverbocclusion);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DOcclusion(ZIRK_CHANNEL *channel, float *directocclusion, float *reverbocclusion);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DOcclusion(ZIRK_CHANNELGROUP *channelgroup, float *directocclusion,
                                                      float *reverbocclusion);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DSpread(ZIRK_CHANNEL *channel, float angle);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DSpread(ZIRK_CHANNELGROUP *channelgroup, float angle);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DSpread(ZIRK_CHANNEL *channel, float *angle);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DSpread(ZIRK_CHANNELGROUP *channelgroup, float *angle);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DLevel(ZIRK_CHANNEL *channel, float level);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DLevel(ZIRK_CHANNELGROUP *channelgroup, float level);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DLevel(ZIRK_CHANNEL *channel, float *level);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DLevel(ZIRK_CHANNELGROUP *channelgroup, float *level);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DDopplerLevel(ZIRK_CHANNEL *channel, float level);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DDopplerLevel(ZIRK_CHANNELGROUP *channelgroup, float level);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DDopplerLevel(ZIRK_CHANNEL *channel, float *level);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DDopplerLevel(ZIRK_CHANNELGROUP *channelgroup, float *level);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Set3DDistanceFilter(ZIRK_CHANNEL *channel, ZIRK_BOOL custom, float customlevel,
                                                      float centerfreq);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Set3DDistanceFilter(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL custom,
                                                           float customlevel, float centerfreq);
ZIRK_API ZIRK_RESULT ZIRK_Channel_Get3DDistanceFilter(ZIRK_CHANNEL *channel, ZIRK_BOOL *custom, float *customlevel,
                                                      float *centerfreq);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Get3DDistanceFilter(ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL *custom,
                                                           float *customlevel, float *centerfreq);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetUserData(ZIRK_CHANNEL *channel, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_SetUserData(ZIRK_CHANNELGROUP *channelgroup, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetUserData(ZIRK_CHANNEL *channel, void **userdata);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetUserData(ZIRK_CHANNELGROUP *channelgroup, void **userdata);

/* --- ZIRK::Channel: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetFrequency(ZIRK_CHANNEL *channel, float frequency);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetFrequency(ZIRK_CHANNEL *channel, float *frequency);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetPriority(ZIRK_CHANNEL *channel, int priority);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetPriority(ZIRK_CHANNEL *channel, int *priority);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetPosition(ZIRK_CHANNEL *channel, unsigned int position, ZIRK_TIMEUNIT postype);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetPosition(ZIRK_CHANNEL *channel, unsigned int *position, ZIRK_TIMEUNIT postype);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetChannelGroup(ZIRK_CHANNEL *channel, ZIRK_CHANNELGROUP *channelgroup);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetChannelGroup(ZIRK_CHANNEL *channel, ZIRK_CHANNELGROUP **channelgroup);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetLoopCount(ZIRK_CHANNEL *channel, int loopcount);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetLoopCount(ZIRK_CHANNEL *channel, int *loopcount);
ZIRK_API ZIRK_RESULT ZIRK_Channel_SetLoopPoints(ZIRK_CHANNEL *channel, unsigned int loopstart,
                                                ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
                                                ZIRK_TIMEUNIT loopendtype);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetLoopPoints(ZIRK_CHANNEL *channel, unsigned int *loopstart,
                                                ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
                                                ZIRK_TIMEUNIT loopendtype);
ZIRK_API ZIRK_RESULT ZIRK_Channel_IsVirtual(ZIRK_CHANNEL *channel, ZIRK_BOOL *isvirtual);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetCurrentSound(ZIRK_CHANNEL *channel, ZIRK_SOUND **sound);
ZIRK_API ZIRK_RESULT ZIRK_Channel_GetIndex(ZIRK_CHANNEL *channel, int *index);

/* --- ZIRK::ChannelGroup: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_Release(ZIRK_CHANNELGROUP *channelgroup);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_AddGroup(ZIRK_CHANNELGROUP *channelgroup, ZIRK_CHANNELGROUP *group,
                                                ZIRK_BOOL propagatedspclock, ZIRK_DSPCONNECTION **connection);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetNumGroups(ZIRK_CHANNELGROUP *channelgroup, int *numgroups);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetGroup(ZIRK_CHANNELGROUP *channelgroup, int index, ZIRK_CHANNELGROUP **group);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetParentGroup(ZIRK_CHANNELGROUP *channelgroup, ZIRK_CHANNELGROUP **group);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetName(ZIRK_CHANNELGROUP *channelgroup, char *name, int namelen);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetNumChannels(ZIRK_CHANNELGROUP *channelgroup, int *numchannels);
ZIRK_API ZIRK_RESULT ZIRK_ChannelGroup_GetChannel(ZIRK_CHANNELGROUP *channelgroup, int index, ZIRK_CHANNEL **channel);

/* --- ZIRK::SoundGroup: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_Release(ZIRK_SOUNDGROUP *soundgroup);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetSystemObject(ZIRK_SOUNDGROUP *soundgroup, ZIRK_SYSTEM **system);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_SetMaxAudible(ZIRK_SOUNDGROUP *soundgroup, int maxaudible);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetMaxAudible(ZIRK_SOUNDGROUP *soundgroup, int *maxaudible);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_SetMaxAudibleBehavior(ZIRK_SOUNDGROUP *soundgroup,
                                                           ZIRK_SOUNDGROUP_BEHAVIOR behavior);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetMaxAudibleBehavior(ZIRK_SOUNDGROUP *soundgroup,
                                                           ZIRK_SOUNDGROUP_BEHAVIOR *behavior);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_SetMuteFadeSpeed(ZIRK_SOUNDGROUP *soundgroup, float speed);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetMuteFadeSpeed(ZIRK_SOUNDGROUP *soundgroup, float *speed);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_SetVolume(ZIRK_SOUNDGROUP *soundgroup, float volume);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetVolume(ZIRK_SOUNDGROUP *soundgroup, float *volume);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_Stop(ZIRK_SOUNDGROUP *soundgroup);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetName(ZIRK_SOUNDGROUP *soundgroup, char *name, int namelen);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetNumSounds(ZIRK_SOUNDGROUP *soundgroup, int *numsounds);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetSound(ZIRK_SOUNDGROUP *soundgroup, int index, ZIRK_SOUND **sound);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetNumPlaying(ZIRK_SOUNDGROUP *soundgroup, int *numplaying);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_SetUserData(ZIRK_SOUNDGROUP *soundgroup, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_SoundGroup_GetUserData(ZIRK_SOUNDGROUP *soundgroup, void **userdata);

/* --- ZIRK::DSP: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_DSP_Release(ZIRK_DSP *dsp);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetSystemObject(ZIRK_DSP *dsp, ZIRK_SYSTEM **system);

/* ZIRK::DSP, connections in the graph: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_DSP_AddInput(ZIRK_DSP *dsp, ZIRK_DSP *input, ZIRK_DSPCONNECTION **connection,
                                       ZIRK_DSPCONNECTION_TYPE type);
ZIRK_API ZIRK_RESULT ZIRK_DSP_AddInputPreallocated(ZIRK_DSP *dsp, ZIRK_DSP *input, ZIRK_DSPCONNECTION **connection);
ZIRK_API ZIRK_RESULT ZIRK_DSP_DisconnectFrom(ZIRK_DSP *dsp, ZIRK_DSP *target, ZIRK_DSPCONNECTION *connection);
ZIRK_API ZIRK_RESULT ZIRK_DSP_DisconnectAll(ZIRK_DSP *dsp, ZIRK_BOOL inputs, ZIRK_BOOL outputs);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetNumInputs(ZIRK_DSP *dsp, int *numinputs);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetNumOutputs(ZIRK_DSP *dsp, int *numoutputs);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetInput(ZIRK_DSP *dsp, int index, ZIRK_DSP **input,
                                       ZIRK_DSPCONNECTION **inputconnection);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetOutput(ZIRK_DSP *dsp, int index, ZIRK_DSP **output,
                                        ZIRK_DSPCONNECTION **outputconnection);

/* ZIRK::DSP, processing: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetActive(ZIRK_DSP *dsp, ZIRK_BOOL active);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetActive(ZIRK_DSP *dsp, ZIRK_BOOL *active);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetBypass(ZIRK_DSP *dsp, ZIRK_BOOL bypass);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetBypass(ZIRK_DSP *dsp, ZIRK_BOOL *bypass);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetWetDryMix(ZIRK_DSP *dsp, float prewet, float postwet, float dry);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetWetDryMix(ZIRK_DSP *dsp, float *prewet, float *postwet, float *dry);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetChannelFormat(ZIRK_DSP *dsp, unsigned int channelmask, int numchannels,
                                               ZIRK_SPEAKERMODE source_speakermode);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetChannelFormat(ZIRK_DSP *dsp, unsigned int *channelmask, int *numchannels,
                                               ZIRK_SPEAKERMODE *source_speakermode);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetOutputChannelFormat(ZIRK_DSP *dsp, unsigned int inmask, int inchannels,
                                                     ZIRK_SPEAKERMODE inspeakermode, unsigned int *outmask,
                                                     int *outchannels, ZIRK_SPEAKERMODE *outspeakermode);
ZIRK_API ZIRK_RESULT ZIRK_DSP_Reset(ZIRK_DSP *dsp);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetCallback(ZIRK_DSP *dsp, ZIRK_DSP_CALLBACK callback);

/* ZIRK::DSP, parameters: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetParameterFloat(ZIRK_DSP *dsp, int index, float value);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetParameterInt(ZIRK_DSP *dsp, int index, int value);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetParameterBool(ZIRK_DSP *dsp, int index, ZIRK_BOOL value);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetParameterData(ZIRK_DSP *dsp, int index, void *data, unsigned int length);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetParameterFloat(ZIRK_DSP *dsp, int index, float *value, char *valuestr,
                                                int valuestrlen);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetParameterInt(ZIRK_DSP *dsp, int index, int *value, char *valuestr, int valuestrlen);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetParameterBool(ZIRK_DSP *dsp, int index, ZIRK_BOOL *value, char *valuestr,
                                               int valuestrlen);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetParameterData(ZIRK_DSP *dsp, int index, void **data, unsigned int *length,
                                               char *valuestr, int valuestrlen);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetNumParameters(ZIRK_DSP *dsp, int *numparams);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetParameterInfo(ZIRK_DSP *dsp, int index, ZIRK_DSP_PARAMETER_DESC **desc);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetDataParameterIndex(ZIRK_DSP *dsp, int datatype, int *index);
ZIRK_API ZIRK_RESULT ZIRK_DSP_ShowConfigDialog(ZIRK_DSP *dsp, void *hwnd, ZIRK_BOOL show);

/* ZIRK::DSP, statistics: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetInfo(ZIRK_DSP *dsp, char *name, unsigned int *version, int *channels, int *configwidth,
                                      int *configheight);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetType(ZIRK_DSP *dsp, ZIRK_DSP_TYPE *type);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetIdle(ZIRK_DSP *dsp, ZIRK_BOOL *idle);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetUserData(ZIRK_DSP *dsp, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetUserData(ZIRK_DSP *dsp, void **userdata);
ZIRK_API ZIRK_RESULT ZIRK_DSP_SetMeteringEnabled(ZIRK_DSP *dsp, ZIRK_BOOL inputenabled, ZIRK_BOOL outputenabled);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetMeteringEnabled(ZIRK_DSP *dsp, ZIRK_BOOL *inputenabled, ZIRK_BOOL *outputenabled);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetMeteringInfo(ZIRK_DSP *dsp, ZIRK_DSP_METERING_INFO *inputinfo,
                                              ZIRK_DSP_METERING_INFO *outputinfo);
ZIRK_API ZIRK_RESULT ZIRK_DSP_GetCPUUsage(ZIRK_DSP *dsp, unsigned int *exclusive, unsigned int *inclusive);

/* --- ZIRK::DSPConnection: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_GetInput(ZIRK_DSPCONNECTION *dspconnection, ZIRK_DSP **input);
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_GetOutput(ZIRK_DSPCONNECTION *dspconnection, ZIRK_DSP **output);
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_SetMix(ZIRK_DSPCONNECTION *dspconnection, float volume);
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_GetMix(ZIRK_DSPCONNECTION *dspconnection, float *volume);
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_SetMixMatrix(ZIRK_DSPCONNECTION *dspconnection, float *matrix, int outchannels,
                                                     int inchannels, int inchannel_hop);
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_GetMixMatrix(ZIRK_DSPCONNECTION *dspconnection, float *matrix, int *outchannels,
                                                     int *inchannels, int inchannel_hop);
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_GetType(ZIRK_DSPCONNECTION *dspconnection, ZIRK_DSPCONNECTION_TYPE *type);
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_SetUserData(ZIRK_DSPCONNECTION *dspconnection, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_DSPConnection_GetUserData(ZIRK_DSPCONNECTION *dspconnection, void **userdata);

/* --- ZIRK::Geometry: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_Geometry_Release(ZIRK_GEOMETRY *geometry);

/* ZIRK::Geometry, polygons: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Geometry_AddPolygon(ZIRK_GEOMETRY *geometry, float directocclusion, float reverbocclusion,
                                              ZIRK_BOOL doublesided, int numvertices, const ZIRK_VECTOR *vertices,
                                              int *polygonindex);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetNumPolygons(ZIRK_GEOMETRY *geometry, int *numpolygons);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetMaxPolygons(ZIRK_GEOMETRY *geometry, int *maxpolygons, int *maxvertices);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetPolygonNumVertices(ZIRK_GEOMETRY *geometry, int index, int *numvertices);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_SetPolygonVertex(ZIRK_GEOMETRY *geometry, int index, int vertexindex,
                                                    const ZIRK_VECTOR *vertex);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetPolygonVertex(ZIRK_GEOMETRY *geometry, int index, int vertexindex,
                                                    ZIRK_VECTOR *vertex);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_SetPolygonAttributes(ZIRK_GEOMETRY *geometry, int index, float directocclusion,
                                                        float reverbocclusion, ZIRK_BOOL doublesided);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetPolygonAttributes(ZIRK_GEOMETRY *geometry, int index, float *directocclusion,
                                                        float *reverbocclusion, ZIRK_BOOL *doublesided);

/* ZIRK::Geometry, the whole object: see zirk.hpp */
ZIRK_API ZIRK_RESULT ZIRK_Geometry_SetActive(ZIRK_GEOMETRY *geometry, ZIRK_BOOL active);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetActive(ZIRK_GEOMETRY *geometry, ZIRK_BOOL *active);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_SetRotation(ZIRK_GEOMETRY *geometry, const ZIRK_VECTOR *forward,
                                               const ZIRK_VECTOR *up);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetRotation(ZIRK_GEOMETRY *geometry, ZIRK_VECTOR *forward, ZIRK_VECTOR *up);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_SetPosition(ZIRK_GEOMETRY *geometry, const ZIRK_VECTOR *position);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetPosition(ZIRK_GEOMETRY *geometry, ZIRK_VECTOR *position);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_SetScale(ZIRK_GEOMETRY *geometry, const ZIRK_VECTOR *scale);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetScale(ZIRK_GEOMETRY *geometry, ZIRK_VECTOR *scale);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_Save(ZIRK_GEOMETRY *geometry, void *data, int *datasize);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_SetUserData(ZIRK_GEOMETRY *geometry, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_Geometry_GetUserData(ZIRK_GEOMETRY *geometry, void **userdata);

/* --- ZIRK::Reverb3D: see zirk.hpp --- */
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_Release(ZIRK_REVERB3D *reverb3d);
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_Set3DAttributes(ZIRK_REVERB3D *reverb3d, const ZIRK_VECTOR *position,
                                                   float mindistance, float maxdistance);
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_Get3DAttributes(ZIRK_REVERB3D *reverb3d, ZIRK_VECTOR *position, float *mindistance,
                                                   float *maxdistance);
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_SetProperties(ZIRK_REVERB3D *reverb3d, const ZIRK_REVERB_PROPERTIES *properties);
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_GetProperties(ZIRK_REVERB3D *reverb3d, ZIRK_REVERB_PROPERTIES *properties);
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_SetActive(ZIRK_REVERB3D *reverb3d, ZIRK_BOOL active);
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_GetActive(ZIRK_REVERB3D *reverb3d, ZIRK_BOOL *active);
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_SetUserData(ZIRK_REVERB3D *reverb3d, void *userdata);
ZIRK_API ZIRK_RESULT ZIRK_Reverb3D_GetUserData(ZIRK_REVERB3D *reverb3d, void **userdata);

#endif
