// The C functions of the engine.
#include "system/api/flat.h"

// clang-format off

C_FUNCTION(System, Init, init, (int maxchannels, ZIRK_INITFLAGS flags, void *extradriverdata), maxchannels, flags,
    extradriverdata)
C_FUNCTION(System, Close, close, ())
// Unlike C_FUNCTION, passes a null handle to the method, which traces and reports it.
ZIRK_RESULT ZIRK_System_Release(ZIRK_SYSTEM *system) { return system->release(); }
C_ALIAS(System_Release, ZIRK_SYSTEM *system)

C_FUNCTION(System, Update, update, ())
C_FUNCTION(System, GetVersion, getVersion, (unsigned int *version, unsigned int *buildnumber), version, buildnumber)
C_FUNCTION(System, MixerSuspend, mixerSuspend, ())
C_FUNCTION(System, MixerResume, mixerResume, ())
C_FUNCTION(System, LockDSP, lockDSP, ())
C_FUNCTION(System, UnlockDSP, unlockDSP, ())

C_FUNCTION(System, SetOutput, setOutput, (ZIRK_OUTPUTTYPE output), output)
C_FUNCTION(System, GetOutput, getOutput, (ZIRK_OUTPUTTYPE *output), output)
C_FUNCTION(System, SetOutputByPlugin, setOutputByPlugin, (unsigned int handle), handle)
C_FUNCTION(System, GetOutputByPlugin, getOutputByPlugin, (unsigned int *handle), handle)
C_FUNCTION(System, GetOutputHandle, getOutputHandle, (void **handle), handle)
C_FUNCTION(System, GetNumDrivers, getNumDrivers, (int *numdrivers), numdrivers)
C_FUNCTION(System, GetDriverInfo, getDriverInfo, (int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
    ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels), id, name, namelen, guid, systemrate, speakermode,
    speakermodechannels)
C_FUNCTION(System, SetDriver, setDriver, (int driver), driver)
C_FUNCTION(System, GetDriver, getDriver, (int *driver), driver)

C_FUNCTION(System, SetSoftwareChannels, setSoftwareChannels, (int numsoftwarechannels), numsoftwarechannels)
C_FUNCTION(System, GetSoftwareChannels, getSoftwareChannels, (int *numsoftwarechannels), numsoftwarechannels)
C_FUNCTION(System, SetSoftwareFormat, setSoftwareFormat, (int samplerate, ZIRK_SPEAKERMODE speakermode, int numrawspeakers),
    samplerate, speakermode, numrawspeakers)
C_FUNCTION(System, GetSoftwareFormat, getSoftwareFormat, (int *samplerate, ZIRK_SPEAKERMODE *speakermode,
    int *numrawspeakers), samplerate, speakermode, numrawspeakers)
C_FUNCTION(System, SetDSPBufferSize, setDSPBufferSize, (unsigned int bufferlength, int numbuffers), bufferlength, numbuffers)
C_FUNCTION(System, GetDSPBufferSize, getDSPBufferSize, (unsigned int *bufferlength, int *numbuffers), bufferlength,
    numbuffers)
C_FUNCTION(System, SetStreamBufferSize, setStreamBufferSize, (unsigned int filebuffersize, ZIRK_TIMEUNIT filebuffersizetype),
    filebuffersize, filebuffersizetype)
C_FUNCTION(System, GetStreamBufferSize, getStreamBufferSize, (unsigned int *filebuffersize,
    ZIRK_TIMEUNIT *filebuffersizetype), filebuffersize, filebuffersizetype)
C_FUNCTION(System, SetAdvancedSettings, setAdvancedSettings, (ZIRK_ADVANCEDSETTINGS *settings), settings)
C_FUNCTION(System, GetAdvancedSettings, getAdvancedSettings, (ZIRK_ADVANCEDSETTINGS *settings), settings)
C_FUNCTION(System, SetFileSystem, setFileSystem, (ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
    ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek, ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread,
    ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel, int blockalign), useropen, userclose, userread, userseek,
    userasyncread, userasynccancel, blockalign)
C_FUNCTION(System, AttachFileSystem, attachFileSystem, (ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
    ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek), useropen, userclose, userread, userseek)
C_FUNCTION(System, SetNetworkProxy, setNetworkProxy, (const char *proxy), proxy)
C_FUNCTION(System, GetNetworkProxy, getNetworkProxy, (char *proxy, int proxylen), proxy, proxylen)
C_FUNCTION(System, SetNetworkTimeout, setNetworkTimeout, (int timeoutms), timeoutms)
C_FUNCTION(System, GetNetworkTimeout, getNetworkTimeout, (int *timeoutms), timeoutms)
C_FUNCTION(System, SetCallback, setCallback, (ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE callbackmask),
    callback, callbackmask)
C_FUNCTION(System, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(System, GetUserData, getUserData, (void **userdata), userdata)

C_FUNCTION(System, GetCPUUsage, getCPUUsage, (ZIRK_CPU_USAGE *usage), usage)
C_FUNCTION(System, GetFileUsage, getFileUsage, (int64_t *samplebytesread, int64_t *streambytesread, int64_t *otherbytesread),
    samplebytesread, streambytesread, otherbytesread)
C_FUNCTION(System, GetChannelsPlaying, getChannelsPlaying, (int *channels, int *realchannels), channels, realchannels)

C_FUNCTION(System, SetPluginPath, setPluginPath, (const char *path), path)
C_FUNCTION(System, LoadPlugin, loadPlugin, (const char *filename, unsigned int *handle, unsigned int priority), filename,
    handle, priority)
C_FUNCTION(System, UnloadPlugin, unloadPlugin, (unsigned int handle), handle)
C_FUNCTION(System, GetNumNestedPlugins, getNumNestedPlugins, (unsigned int handle, int *count), handle, count)
C_FUNCTION(System, GetNestedPlugin, getNestedPlugin, (unsigned int handle, int index, unsigned int *nestedhandle), handle,
    index, nestedhandle)
C_FUNCTION(System, GetNumPlugins, getNumPlugins, (ZIRK_PLUGINTYPE plugintype, int *numplugins), plugintype, numplugins)
C_FUNCTION(System, GetPluginHandle, getPluginHandle, (ZIRK_PLUGINTYPE plugintype, int index, unsigned int *handle),
    plugintype, index, handle)
C_FUNCTION(System, GetPluginInfo, getPluginInfo, (unsigned int handle, ZIRK_PLUGINTYPE *plugintype, char *name, int namelen,
    unsigned int *version), handle, plugintype, name, namelen, version)
C_FUNCTION(System, RegisterCodec, registerCodec, (ZIRK_CODEC_DESCRIPTION *description, unsigned int *handle,
    unsigned int priority), description, handle, priority)
C_FUNCTION(System, RegisterDSP, registerDSP, (const ZIRK_DSP_DESCRIPTION *description, unsigned int *handle), description,
    handle)
C_FUNCTION(System, RegisterOutput, registerOutput, (const ZIRK_OUTPUT_DESCRIPTION *description, unsigned int *handle),
    description, handle)
C_FUNCTION(System, GetDSPInfoByPlugin, getDSPInfoByPlugin, (unsigned int handle, const ZIRK_DSP_DESCRIPTION **description),
    handle, description)
C_FUNCTION(System, CreateDSPByPlugin, createDSPByPlugin, (unsigned int handle, ZIRK_DSP **dsp), handle, dsp)

C_FUNCTION(System, CreateSound, createSound, (const char *name_or_data, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo,
    ZIRK_SOUND **sound), name_or_data, mode, exinfo, sound)
C_FUNCTION(System, CreateStream, createStream, (const char *name_or_data, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo,
    ZIRK_SOUND **sound), name_or_data, mode, exinfo, sound)
C_FUNCTION(System, CreateDSP, createDSP, (const ZIRK_DSP_DESCRIPTION *description, ZIRK_DSP **dsp), description, dsp)
C_FUNCTION(System, CreateDSPByType, createDSPByType, (ZIRK_DSP_TYPE type, ZIRK_DSP **dsp), type, dsp)
C_FUNCTION(System, GetDSPInfoByType, getDSPInfoByType, (ZIRK_DSP_TYPE type, const ZIRK_DSP_DESCRIPTION **description), type,
    description)
C_FUNCTION(System, CreateDSPConnection, createDSPConnection, (ZIRK_DSPCONNECTION_TYPE type, ZIRK_DSPCONNECTION **connection),
    type, connection)
C_FUNCTION(System, CreateChannelGroup, createChannelGroup, (const char *name, ZIRK_CHANNELGROUP **channelgroup), name,
    channelgroup)
C_FUNCTION(System, CreateSoundGroup, createSoundGroup, (const char *name, ZIRK_SOUNDGROUP **soundgroup), name, soundgroup)
C_FUNCTION(System, CreateReverb3D, createReverb3D, (ZIRK_REVERB3D **reverb), reverb)
C_FUNCTION(System, CreateGeometry, createGeometry, (int maxpolygons, int maxvertices, ZIRK_GEOMETRY **geometry), maxpolygons,
    maxvertices, geometry)
C_FUNCTION(System, LoadGeometry, loadGeometry, (const void *data, int datasize, ZIRK_GEOMETRY **geometry), data, datasize,
    geometry)

C_FUNCTION(System, PlaySound, playSound, (ZIRK_SOUND *sound, ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL paused,
    ZIRK_CHANNEL **channel), sound, channelgroup, paused, channel)
C_FUNCTION(System, PlayDSP, playDSP, (ZIRK_DSP *dsp, ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL paused,
    ZIRK_CHANNEL **channel), dsp, channelgroup, paused, channel)
C_FUNCTION(System, GetChannel, getChannel, (int channelid, ZIRK_CHANNEL **channel), channelid, channel)
C_FUNCTION(System, GetMasterChannelGroup, getMasterChannelGroup, (ZIRK_CHANNELGROUP **channelgroup), channelgroup)
C_FUNCTION(System, GetMasterSoundGroup, getMasterSoundGroup, (ZIRK_SOUNDGROUP **soundgroup), soundgroup)
C_FUNCTION(System, AttachChannelGroupToPort, attachChannelGroupToPort, (ZIRK_PORT_TYPE porttype, uint64_t portindex,
    ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL passthru), porttype, portindex, channelgroup, passthru)
C_FUNCTION(System, DetachChannelGroupFromPort, detachChannelGroupFromPort, (ZIRK_CHANNELGROUP *channelgroup), channelgroup)

C_FUNCTION(System, Set3DSettings, set3DSettings, (float dopplerscale, float distancefactor, float rolloffscale), dopplerscale,
    distancefactor, rolloffscale)
C_FUNCTION(System, Get3DSettings, get3DSettings, (float *dopplerscale, float *distancefactor, float *rolloffscale),
    dopplerscale, distancefactor, rolloffscale)
C_FUNCTION(System, Set3DNumListeners, set3DNumListeners, (int numlisteners), numlisteners)
C_FUNCTION(System, Get3DNumListeners, get3DNumListeners, (int *numlisteners), numlisteners)
C_FUNCTION(System, Set3DListenerAttributes, set3DListenerAttributes, (int listener, const ZIRK_VECTOR *pos,
    const ZIRK_VECTOR *vel, const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up), listener, pos, vel, forward, up)
C_FUNCTION(System, Get3DListenerAttributes, get3DListenerAttributes, (int listener, ZIRK_VECTOR *pos, ZIRK_VECTOR *vel,
    ZIRK_VECTOR *forward, ZIRK_VECTOR *up), listener, pos, vel, forward, up)
C_FUNCTION(System, Set3DRolloffCallback, set3DRolloffCallback, (ZIRK_3D_ROLLOFF_CALLBACK callback), callback)
C_FUNCTION(System, SetReverbProperties, setReverbProperties, (int instance, const ZIRK_REVERB_PROPERTIES *prop), instance,
    prop)
C_FUNCTION(System, GetReverbProperties, getReverbProperties, (int instance, ZIRK_REVERB_PROPERTIES *prop), instance, prop)
C_FUNCTION(System, SetGeometrySettings, setGeometrySettings, (float maxworldsize), maxworldsize)
C_FUNCTION(System, GetGeometrySettings, getGeometrySettings, (float *maxworldsize), maxworldsize)
C_FUNCTION(System, GetGeometryOcclusion, getGeometryOcclusion, (const ZIRK_VECTOR *listener, const ZIRK_VECTOR *source,
    float *direct, float *reverb), listener, source, direct, reverb)

C_FUNCTION(System, SetSpeakerPosition, setSpeakerPosition, (ZIRK_SPEAKER speaker, float x, float y, ZIRK_BOOL active),
    speaker, x, y, active)
C_FUNCTION(System, GetSpeakerPosition, getSpeakerPosition, (ZIRK_SPEAKER speaker, float *x, float *y, ZIRK_BOOL *active),
    speaker, x, y, active)
C_FUNCTION(System, GetSpeakerModeChannels, getSpeakerModeChannels, (ZIRK_SPEAKERMODE mode, int *channels), mode, channels)
C_FUNCTION(System, GetDefaultMixMatrix, getDefaultMixMatrix, (ZIRK_SPEAKERMODE sourcespeakermode,
    ZIRK_SPEAKERMODE targetspeakermode, float *matrix, int matrixhop), sourcespeakermode, targetspeakermode, matrix,
    matrixhop)

C_FUNCTION(System, GetRecordNumDrivers, getRecordNumDrivers, (int *numdrivers, int *numconnected), numdrivers, numconnected)
C_FUNCTION(System, GetRecordDriverInfo, getRecordDriverInfo, (int id, char *name, int namelen, ZIRK_GUID *guid,
    int *systemrate, ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, unsigned int *state), id, name, namelen,
    guid, systemrate, speakermode, speakermodechannels, state)
C_FUNCTION(System, GetRecordPosition, getRecordPosition, (int id, unsigned int *position), id, position)
C_FUNCTION(System, RecordStart, recordStart, (int id, ZIRK_SOUND *sound, ZIRK_BOOL loop), id, sound, loop)
C_FUNCTION(System, RecordStop, recordStop, (int id), id)
C_FUNCTION(System, IsRecording, isRecording, (int id, ZIRK_BOOL *recording), id, recording)

C_FUNCTION(Sound, Release, release, ())
C_FUNCTION(Sound, GetSystemObject, getSystemObject, (ZIRK_SYSTEM **system), system)
C_FUNCTION(Sound, Lock, lock, (unsigned int offset, unsigned int length, void **ptr1, void **ptr2, unsigned int *len1,
    unsigned int *len2), offset, length, ptr1, ptr2, len1, len2)
C_FUNCTION(Sound, Unlock, unlock, (void *ptr1, void *ptr2, unsigned int len1, unsigned int len2), ptr1, ptr2, len1, len2)

C_FUNCTION(Sound, SetDefaults, setDefaults, (float frequency, int priority), frequency, priority)
C_FUNCTION(Sound, GetDefaults, getDefaults, (float *frequency, int *priority), frequency, priority)
C_FUNCTION(Sound, Set3DMinMaxDistance, set3DMinMaxDistance, (float min, float max), min, max)
C_FUNCTION(Sound, Get3DMinMaxDistance, get3DMinMaxDistance, (float *min, float *max), min, max)
C_FUNCTION(Sound, Set3DConeSettings, set3DConeSettings, (float insideconeangle, float outsideconeangle, float outsidevolume),
    insideconeangle, outsideconeangle, outsidevolume)
C_FUNCTION(Sound, Get3DConeSettings, get3DConeSettings, (float *insideconeangle, float *outsideconeangle,
    float *outsidevolume), insideconeangle, outsideconeangle, outsidevolume)
C_FUNCTION(Sound, Set3DCustomRolloff, set3DCustomRolloff, (ZIRK_VECTOR *points, int numpoints), points, numpoints)
C_FUNCTION(Sound, Get3DCustomRolloff, get3DCustomRolloff, (ZIRK_VECTOR **points, int *numpoints), points, numpoints)

C_FUNCTION(Sound, GetSubSound, getSubSound, (int index, ZIRK_SOUND **subsound), index, subsound)
C_FUNCTION(Sound, GetSubSoundParent, getSubSoundParent, (ZIRK_SOUND **parentsound), parentsound)
C_FUNCTION(Sound, GetNumSubSounds, getNumSubSounds, (int *numsubsounds), numsubsounds)

C_FUNCTION(Sound, GetName, getName, (char *name, int namelen), name, namelen)
C_FUNCTION(Sound, GetLength, getLength, (unsigned int *length, ZIRK_TIMEUNIT lengthtype), length, lengthtype)
C_FUNCTION(Sound, GetFormat, getFormat, (ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format, int *channels, int *bits), type,
    format, channels, bits)
C_FUNCTION(Sound, GetNumTags, getNumTags, (int *numtags, int *numtagsupdated), numtags, numtagsupdated)
C_FUNCTION(Sound, GetTag, getTag, (const char *name, int index, ZIRK_TAG *tag), name, index, tag)
C_FUNCTION(Sound, GetOpenState, getOpenState, (ZIRK_OPENSTATE *openstate, unsigned int *percentbuffered, ZIRK_BOOL *starving,
    ZIRK_BOOL *diskbusy), openstate, percentbuffered, starving, diskbusy)
C_FUNCTION(Sound, ReadData, readData, (void *buffer, unsigned int length, unsigned int *read), buffer, length, read)
C_FUNCTION(Sound, SeekData, seekData, (unsigned int pcm), pcm)

C_FUNCTION(Sound, SetSoundGroup, setSoundGroup, (ZIRK_SOUNDGROUP *soundgroup), soundgroup)
C_FUNCTION(Sound, GetSoundGroup, getSoundGroup, (ZIRK_SOUNDGROUP **soundgroup), soundgroup)

C_FUNCTION(Sound, GetNumSyncPoints, getNumSyncPoints, (int *numsyncpoints), numsyncpoints)
C_FUNCTION(Sound, GetSyncPoint, getSyncPoint, (int index, ZIRK_SYNCPOINT **point), index, point)
C_FUNCTION(Sound, GetSyncPointInfo, getSyncPointInfo, (ZIRK_SYNCPOINT *point, char *name, int namelen, unsigned int *offset,
    ZIRK_TIMEUNIT offsettype), point, name, namelen, offset, offsettype)
C_FUNCTION(Sound, AddSyncPoint, addSyncPoint, (unsigned int offset, ZIRK_TIMEUNIT offsettype, const char *name,
    ZIRK_SYNCPOINT **point), offset, offsettype, name, point)
C_FUNCTION(Sound, DeleteSyncPoint, deleteSyncPoint, (ZIRK_SYNCPOINT *point), point)

C_FUNCTION(Sound, SetMode, setMode, (ZIRK_MODE mode), mode)
C_FUNCTION(Sound, GetMode, getMode, (ZIRK_MODE *mode), mode)
C_FUNCTION(Sound, SetLoopCount, setLoopCount, (int loopcount), loopcount)
C_FUNCTION(Sound, GetLoopCount, getLoopCount, (int *loopcount), loopcount)
C_FUNCTION(Sound, SetLoopPoints, setLoopPoints, (unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
    ZIRK_TIMEUNIT loopendtype), loopstart, loopstarttype, loopend, loopendtype)
C_FUNCTION(Sound, GetLoopPoints, getLoopPoints, (unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
    ZIRK_TIMEUNIT loopendtype), loopstart, loopstarttype, loopend, loopendtype)

C_FUNCTION(Sound, GetMusicNumChannels, getMusicNumChannels, (int *numchannels), numchannels)
C_FUNCTION(Sound, SetMusicChannelVolume, setMusicChannelVolume, (int channel, float volume), channel, volume)
C_FUNCTION(Sound, GetMusicChannelVolume, getMusicChannelVolume, (int channel, float *volume), channel, volume)
C_FUNCTION(Sound, SetMusicSpeed, setMusicSpeed, (float speed), speed)
C_FUNCTION(Sound, GetMusicSpeed, getMusicSpeed, (float *speed), speed)
C_FUNCTION(Sound, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(Sound, GetUserData, getUserData, (void **userdata), userdata)

C_CONTROL_FUNCTION(GetSystemObject, getSystemObject, (ZIRK_SYSTEM **system), system)

C_CONTROL_FUNCTION(Stop, stop, ())
C_CONTROL_FUNCTION(SetPaused, setPaused, (ZIRK_BOOL paused), paused)
C_CONTROL_FUNCTION(GetPaused, getPaused, (ZIRK_BOOL *paused), paused)
C_CONTROL_FUNCTION(SetVolume, setVolume, (float volume), volume)
C_CONTROL_FUNCTION(GetVolume, getVolume, (float *volume), volume)
C_CONTROL_FUNCTION(SetVolumeRamp, setVolumeRamp, (ZIRK_BOOL ramp), ramp)
C_CONTROL_FUNCTION(GetVolumeRamp, getVolumeRamp, (ZIRK_BOOL *ramp), ramp)
C_CONTROL_FUNCTION(GetAudibility, getAudibility, (float *audibility), audibility)
C_CONTROL_FUNCTION(SetPitch, setPitch, (float pitch), pitch)
C_CONTROL_FUNCTION(GetPitch, getPitch, (float *pitch), pitch)
C_CONTROL_FUNCTION(SetMute, setMute, (ZIRK_BOOL mute), mute)
C_CONTROL_FUNCTION(GetMute, getMute, (ZIRK_BOOL *mute), mute)
C_CONTROL_FUNCTION(SetReverbProperties, setReverbProperties, (int instance, float wet), instance, wet)
C_CONTROL_FUNCTION(GetReverbProperties, getReverbProperties, (int instance, float *wet), instance, wet)
C_CONTROL_FUNCTION(SetLowPassGain, setLowPassGain, (float gain), gain)
C_CONTROL_FUNCTION(GetLowPassGain, getLowPassGain, (float *gain), gain)
C_CONTROL_FUNCTION(SetMode, setMode, (ZIRK_MODE mode), mode)
C_CONTROL_FUNCTION(GetMode, getMode, (ZIRK_MODE *mode), mode)
C_CONTROL_FUNCTION(SetCallback, setCallback, (ZIRK_CHANNELCONTROL_CALLBACK callback), callback)
C_CONTROL_FUNCTION(IsPlaying, isPlaying, (ZIRK_BOOL *isplaying), isplaying)

C_CONTROL_FUNCTION(SetPan, setPan, (float pan), pan)
C_CONTROL_FUNCTION(SetMixLevelsOutput, setMixLevelsOutput, (float frontleft, float frontright, float center, float lfe,
    float surroundleft, float surroundright, float backleft, float backright), frontleft, frontright, center, lfe,
    surroundleft, surroundright, backleft, backright)
C_CONTROL_FUNCTION(SetMixLevelsInput, setMixLevelsInput, (float *levels, int numlevels), levels, numlevels)
C_CONTROL_FUNCTION(SetMixMatrix, setMixMatrix, (float *matrix, int outchannels, int inchannels, int inchannel_hop), matrix,
    outchannels, inchannels, inchannel_hop)
C_CONTROL_FUNCTION(GetMixMatrix, getMixMatrix, (float *matrix, int *outchannels, int *inchannels, int inchannel_hop), matrix,
    outchannels, inchannels, inchannel_hop)

C_CONTROL_FUNCTION(GetDSPClock, getDSPClock, (uint64_t *dspclock, uint64_t *parentclock), dspclock, parentclock)
C_CONTROL_FUNCTION(SetDelay, setDelay, (uint64_t dspclock_start, uint64_t dspclock_end, ZIRK_BOOL stopchannels),
    dspclock_start, dspclock_end, stopchannels)
C_CONTROL_FUNCTION(GetDelay, getDelay, (uint64_t *dspclock_start, uint64_t *dspclock_end, ZIRK_BOOL *stopchannels),
    dspclock_start, dspclock_end, stopchannels)
C_CONTROL_FUNCTION(AddFadePoint, addFadePoint, (uint64_t dspclock, float volume), dspclock, volume)
C_CONTROL_FUNCTION(SetFadePointRamp, setFadePointRamp, (uint64_t dspclock, float volume), dspclock, volume)
C_CONTROL_FUNCTION(RemoveFadePoints, removeFadePoints, (uint64_t dspclock_start, uint64_t dspclock_end), dspclock_start,
    dspclock_end)
C_CONTROL_FUNCTION(GetFadePoints, getFadePoints, (unsigned int *numpoints, uint64_t *point_dspclock, float *point_volume),
    numpoints, point_dspclock, point_volume)

C_CONTROL_FUNCTION(AddDSP, addDSP, (int index, ZIRK_DSP *dsp), index, dsp)
C_CONTROL_FUNCTION(RemoveDSP, removeDSP, (ZIRK_DSP *dsp), dsp)
C_CONTROL_FUNCTION(GetDSP, getDSP, (int index, ZIRK_DSP **dsp), index, dsp)
C_CONTROL_FUNCTION(GetNumDSPs, getNumDSPs, (int *numdsps), numdsps)
C_CONTROL_FUNCTION(SetDSPIndex, setDSPIndex, (ZIRK_DSP *dsp, int index), dsp, index)
C_CONTROL_FUNCTION(GetDSPIndex, getDSPIndex, (ZIRK_DSP *dsp, int *index), dsp, index)

C_CONTROL_FUNCTION(Set3DAttributes, set3DAttributes, (const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel), pos, vel)
C_CONTROL_FUNCTION(Get3DAttributes, get3DAttributes, (ZIRK_VECTOR *pos, ZIRK_VECTOR *vel), pos, vel)
C_CONTROL_FUNCTION(Set3DMinMaxDistance, set3DMinMaxDistance, (float mindistance, float maxdistance), mindistance, maxdistance)
C_CONTROL_FUNCTION(Get3DMinMaxDistance, get3DMinMaxDistance, (float *mindistance, float *maxdistance), mindistance,
    maxdistance)
C_CONTROL_FUNCTION(Set3DConeSettings, set3DConeSettings, (float insideconeangle, float outsideconeangle, float outsidevolume),
    insideconeangle, outsideconeangle, outsidevolume)
C_CONTROL_FUNCTION(Get3DConeSettings, get3DConeSettings, (float *insideconeangle, float *outsideconeangle,
    float *outsidevolume), insideconeangle, outsideconeangle, outsidevolume)
C_CONTROL_FUNCTION(Set3DConeOrientation, set3DConeOrientation, (ZIRK_VECTOR *orientation), orientation)
C_CONTROL_FUNCTION(Get3DConeOrientation, get3DConeOrientation, (ZIRK_VECTOR *orientation), orientation)
C_CONTROL_FUNCTION(Set3DCustomRolloff, set3DCustomRolloff, (ZIRK_VECTOR *points, int numpoints), points, numpoints)
C_CONTROL_FUNCTION(Get3DCustomRolloff, get3DCustomRolloff, (ZIRK_VECTOR **points, int *numpoints), points, numpoints)
C_CONTROL_FUNCTION(Set3DOcclusion, set3DOcclusion, (float directocclusion, float reverbocclusion), directocclusion,
    reverbocclusion)
C_CONTROL_FUNCTION(Get3DOcclusion, get3DOcclusion, (float *directocclusion, float *reverbocclusion), directocclusion,
    reverbocclusion)
C_CONTROL_FUNCTION(Set3DSpread, set3DSpread, (float angle), angle)
C_CONTROL_FUNCTION(Get3DSpread, get3DSpread, (float *angle), angle)
C_CONTROL_FUNCTION(Set3DLevel, set3DLevel, (float level), level)
C_CONTROL_FUNCTION(Get3DLevel, get3DLevel, (float *level), level)
C_CONTROL_FUNCTION(Set3DDopplerLevel, set3DDopplerLevel, (float level), level)
C_CONTROL_FUNCTION(Get3DDopplerLevel, get3DDopplerLevel, (float *level), level)
C_CONTROL_FUNCTION(Set3DDistanceFilter, set3DDistanceFilter, (ZIRK_BOOL custom, float customlevel, float centerfreq), custom,
    customlevel, centerfreq)
C_CONTROL_FUNCTION(Get3DDistanceFilter, get3DDistanceFilter, (ZIRK_BOOL *custom, float *customlevel, float *centerfreq),
    custom, customlevel, centerfreq)
C_CONTROL_FUNCTION(SetUserData, setUserData, (void *userdata), userdata)
C_CONTROL_FUNCTION(GetUserData, getUserData, (void **userdata), userdata)

C_FUNCTION(Channel, SetFrequency, setFrequency, (float frequency), frequency)
C_FUNCTION(Channel, GetFrequency, getFrequency, (float *frequency), frequency)
C_FUNCTION(Channel, SetPriority, setPriority, (int priority), priority)
C_FUNCTION(Channel, GetPriority, getPriority, (int *priority), priority)
C_FUNCTION(Channel, SetPosition, setPosition, (unsigned int position, ZIRK_TIMEUNIT postype), position, postype)
C_FUNCTION(Channel, GetPosition, getPosition, (unsigned int *position, ZIRK_TIMEUNIT postype), position, postype)
C_FUNCTION(Channel, SetChannelGroup, setChannelGroup, (ZIRK_CHANNELGROUP *channelgroup), channelgroup)
C_FUNCTION(Channel, GetChannelGroup, getChannelGroup, (ZIRK_CHANNELGROUP **channelgroup), channelgroup)
C_FUNCTION(Channel, SetLoopCount, setLoopCount, (int loopcount), loopcount)
C_FUNCTION(Channel, GetLoopCount, getLoopCount, (int *loopcount), loopcount)
C_FUNCTION(Channel, SetLoopPoints, setLoopPoints, (unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
    ZIRK_TIMEUNIT loopendtype), loopstart, loopstarttype, loopend, loopendtype)
C_FUNCTION(Channel, GetLoopPoints, getLoopPoints, (unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype,
    unsigned int *loopend, ZIRK_TIMEUNIT loopendtype), loopstart, loopstarttype, loopend, loopendtype)
C_FUNCTION(Channel, IsVirtual, isVirtual, (ZIRK_BOOL *isvirtual), isvirtual)
C_FUNCTION(Channel, GetCurrentSound, getCurrentSound, (ZIRK_SOUND **sound), sound)
C_FUNCTION(Channel, GetIndex, getIndex, (int *index), index)

C_FUNCTION(ChannelGroup, Release, release, ())
C_FUNCTION(ChannelGroup, AddGroup, addGroup, (ZIRK_CHANNELGROUP *group, ZIRK_BOOL propagatedspclock,
    ZIRK_DSPCONNECTION **connection), group, propagatedspclock, connection)
C_FUNCTION(ChannelGroup, GetNumGroups, getNumGroups, (int *numgroups), numgroups)
C_FUNCTION(ChannelGroup, GetGroup, getGroup, (int index, ZIRK_CHANNELGROUP **group), index, group)
C_FUNCTION(ChannelGroup, GetParentGroup, getParentGroup, (ZIRK_CHANNELGROUP **group), group)
C_FUNCTION(ChannelGroup, GetName, getName, (char *name, int namelen), name, namelen)
C_FUNCTION(ChannelGroup, GetNumChannels, getNumChannels, (int *numchannels), numchannels)
C_FUNCTION(ChannelGroup, GetChannel, getChannel, (int index, ZIRK_CHANNEL **channel), index, channel)

C_FUNCTION(SoundGroup, Release, release, ())
C_FUNCTION(SoundGroup, GetSystemObject, getSystemObject, (ZIRK_SYSTEM **system), system)
C_FUNCTION(SoundGroup, SetMaxAudible, setMaxAudible, (int maxaudible), maxaudible)
C_FUNCTION(SoundGroup, GetMaxAudible, getMaxAudible, (int *maxaudible), maxaudible)
C_FUNCTION(SoundGroup, SetMaxAudibleBehavior, setMaxAudibleBehavior, (ZIRK_SOUNDGROUP_BEHAVIOR behavior), behavior)
C_FUNCTION(SoundGroup, GetMaxAudibleBehavior, getMaxAudibleBehavior, (ZIRK_SOUNDGROUP_BEHAVIOR *behavior), behavior)
C_FUNCTION(SoundGroup, SetMuteFadeSpeed, setMuteFadeSpeed, (float speed), speed)
C_FUNCTION(SoundGroup, GetMuteFadeSpeed, getMuteFadeSpeed, (float *speed), speed)
C_FUNCTION(SoundGroup, SetVolume, setVolume, (float volume), volume)
C_FUNCTION(SoundGroup, GetVolume, getVolume, (float *volume), volume)
C_FUNCTION(SoundGroup, Stop, stop, ())
C_FUNCTION(SoundGroup, GetName, getName, (char *name, int namelen), name, namelen)
C_FUNCTION(SoundGroup, GetNumSounds, getNumSounds, (int *numsounds), numsounds)
C_FUNCTION(SoundGroup, GetSound, getSound, (int index, ZIRK_SOUND **sound), index, sound)
C_FUNCTION(SoundGroup, GetNumPlaying, getNumPlaying, (int *numplaying), numplaying)
C_FUNCTION(SoundGroup, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(SoundGroup, GetUserData, getUserData, (void **userdata), userdata)

C_FUNCTION(DSP, Release, release, ())
C_FUNCTION(DSP, GetSystemObject, getSystemObject, (ZIRK_SYSTEM **system), system)

C_FUNCTION(DSP, AddInput, addInput, (ZIRK_DSP *input, ZIRK_DSPCONNECTION **connection, ZIRK_DSPCONNECTION_TYPE type), input,
    connection, type)
C_FUNCTION(DSP, AddInputPreallocated, addInput, (ZIRK_DSP *input, ZIRK_DSPCONNECTION **connection), input, connection,
    ZIRK_DSPCONNECTION_TYPE_PREALLOCATED)
C_FUNCTION(DSP, DisconnectFrom, disconnectFrom, (ZIRK_DSP *target, ZIRK_DSPCONNECTION *connection), target, connection)
C_FUNCTION(DSP, DisconnectAll, disconnectAll, (ZIRK_BOOL inputs, ZIRK_BOOL outputs), inputs, outputs)
C_FUNCTION(DSP, GetNumInputs, getNumInputs, (int *numinputs), numinputs)
C_FUNCTION(DSP, GetNumOutputs, getNumOutputs, (int *numoutputs), numoutputs)
C_FUNCTION(DSP, GetInput, getInput, (int index, ZIRK_DSP **input, ZIRK_DSPCONNECTION **inputconnection), index, input,
    inputconnection)
C_FUNCTION(DSP, GetOutput, getOutput, (int index, ZIRK_DSP **output, ZIRK_DSPCONNECTION **outputconnection), index, output,
    outputconnection)

C_FUNCTION(DSP, SetActive, setActive, (ZIRK_BOOL active), active)
C_FUNCTION(DSP, GetActive, getActive, (ZIRK_BOOL *active), active)
C_FUNCTION(DSP, SetBypass, setBypass, (ZIRK_BOOL bypass), bypass)
C_FUNCTION(DSP, GetBypass, getBypass, (ZIRK_BOOL *bypass), bypass)
C_FUNCTION(DSP, SetWetDryMix, setWetDryMix, (float prewet, float postwet, float dry), prewet, postwet, dry)
C_FUNCTION(DSP, GetWetDryMix, getWetDryMix, (float *prewet, float *postwet, float *dry), prewet, postwet, dry)
C_FUNCTION(DSP, SetChannelFormat, setChannelFormat, (unsigned int channelmask, int numchannels,
    ZIRK_SPEAKERMODE source_speakermode), channelmask, numchannels, source_speakermode)
C_FUNCTION(DSP, GetChannelFormat, getChannelFormat, (unsigned int *channelmask, int *numchannels,
    ZIRK_SPEAKERMODE *source_speakermode), channelmask, numchannels, source_speakermode)
C_FUNCTION(DSP, GetOutputChannelFormat, getOutputChannelFormat, (unsigned int inmask, int inchannels,
    ZIRK_SPEAKERMODE inspeakermode, unsigned int *outmask, int *outchannels, ZIRK_SPEAKERMODE *outspeakermode), inmask,
    inchannels, inspeakermode, outmask, outchannels, outspeakermode)
C_FUNCTION(DSP, Reset, reset, ())
C_FUNCTION(DSP, SetCallback, setCallback, (ZIRK_DSP_CALLBACK callback), callback)

C_FUNCTION(DSP, SetParameterFloat, setParameterFloat, (int index, float value), index, value)
C_FUNCTION(DSP, SetParameterInt, setParameterInt, (int index, int value), index, value)
C_FUNCTION(DSP, SetParameterBool, setParameterBool, (int index, ZIRK_BOOL value), index, value)
C_FUNCTION(DSP, SetParameterData, setParameterData, (int index, void *data, unsigned int length), index, data, length)
C_FUNCTION(DSP, GetParameterFloat, getParameterFloat, (int index, float *value, char *valuestr, int valuestrlen), index,
    value, valuestr, valuestrlen)
C_FUNCTION(DSP, GetParameterInt, getParameterInt, (int index, int *value, char *valuestr, int valuestrlen), index, value,
    valuestr, valuestrlen)
C_FUNCTION(DSP, GetParameterBool, getParameterBool, (int index, ZIRK_BOOL *value, char *valuestr, int valuestrlen), index,
    value, valuestr, valuestrlen)
C_FUNCTION(DSP, GetParameterData, getParameterData, (int index, void **data, unsigned int *length, char *valuestr,
    int valuestrlen), index, data, length, valuestr, valuestrlen)
C_FUNCTION(DSP, GetNumParameters, getNumParameters, (int *numparams), numparams)
C_FUNCTION(DSP, GetParameterInfo, getParameterInfo, (int index, ZIRK_DSP_PARAMETER_DESC **desc), index, desc)
C_FUNCTION(DSP, GetDataParameterIndex, getDataParameterIndex, (int datatype, int *index), datatype, index)
C_FUNCTION(DSP, ShowConfigDialog, showConfigDialog, (void *hwnd, ZIRK_BOOL printTo), hwnd, printTo)

C_FUNCTION(DSP, GetInfo, getInfo, (char *name, unsigned int *version, int *channels, int *configwidth, int *configheight),
    name, version, channels, configwidth, configheight)
C_FUNCTION(DSP, GetType, getType, (ZIRK_DSP_TYPE *type), type)
C_FUNCTION(DSP, GetIdle, getIdle, (ZIRK_BOOL *idle), idle)
C_FUNCTION(DSP, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(DSP, GetUserData, getUserData, (void **userdata), userdata)
C_FUNCTION(DSP, SetMeteringEnabled, setMeteringEnabled, (ZIRK_BOOL inputenabled, ZIRK_BOOL outputenabled), inputenabled,
    outputenabled)
C_FUNCTION(DSP, GetMeteringEnabled, getMeteringEnabled, (ZIRK_BOOL *inputenabled, ZIRK_BOOL *outputenabled), inputenabled,
    outputenabled)
C_FUNCTION(DSP, GetMeteringInfo, getMeteringInfo, (ZIRK_DSP_METERING_INFO *inputinfo, ZIRK_DSP_METERING_INFO *outputinfo),
    inputinfo, outputinfo)
C_FUNCTION(DSP, GetCPUUsage, getCPUUsage, (unsigned int *exclusive, unsigned int *inclusive), exclusive, inclusive)

C_FUNCTION(DSPConnection, GetInput, getInput, (ZIRK_DSP **input), input)
C_FUNCTION(DSPConnection, GetOutput, getOutput, (ZIRK_DSP **output), output)
C_FUNCTION(DSPConnection, SetMix, setMix, (float volume), volume)
C_FUNCTION(DSPConnection, GetMix, getMix, (float *volume), volume)
C_FUNCTION(DSPConnection, SetMixMatrix, setMixMatrix, (float *matrix, int outchannels, int inchannels, int inchannel_hop),
    matrix, outchannels, inchannels, inchannel_hop)
C_FUNCTION(DSPConnection, GetMixMatrix, getMixMatrix, (float *matrix, int *outchannels, int *inchannels, int inchannel_hop),
    matrix, outchannels, inchannels, inchannel_hop)
C_FUNCTION(DSPConnection, GetType, getType, (ZIRK_DSPCONNECTION_TYPE *type), type)
C_FUNCTION(DSPConnection, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(DSPConnection, GetUserData, getUserData, (void **userdata), userdata)

C_FUNCTION(Geometry, Release, release, ())

C_FUNCTION(Geometry, AddPolygon, addPolygon, (float directocclusion, float reverbocclusion, ZIRK_BOOL doublesided,
    int numvertices, const ZIRK_VECTOR *vertices, int *polygonindex), directocclusion, reverbocclusion, doublesided,
    numvertices, vertices, polygonindex)
C_FUNCTION(Geometry, GetNumPolygons, getNumPolygons, (int *numpolygons), numpolygons)
C_FUNCTION(Geometry, GetMaxPolygons, getMaxPolygons, (int *maxpolygons, int *maxvertices), maxpolygons, maxvertices)
C_FUNCTION(Geometry, GetPolygonNumVertices, getPolygonNumVertices, (int index, int *numvertices), index, numvertices)
C_FUNCTION(Geometry, SetPolygonVertex, setPolygonVertex, (int index, int vertexindex, const ZIRK_VECTOR *vertex), index,
    vertexindex, vertex)
C_FUNCTION(Geometry, GetPolygonVertex, getPolygonVertex, (int index, int vertexindex, ZIRK_VECTOR *vertex), index,
    vertexindex, vertex)
C_FUNCTION(Geometry, SetPolygonAttributes, setPolygonAttributes, (int index, float directocclusion, float reverbocclusion,
    ZIRK_BOOL doublesided), index, directocclusion, reverbocclusion, doublesided)
C_FUNCTION(Geometry, GetPolygonAttributes, getPolygonAttributes, (int index, float *directocclusion, float *reverbocclusion,
    ZIRK_BOOL *doublesided), index, directocclusion, reverbocclusion, doublesided)

C_FUNCTION(Geometry, SetActive, setActive, (ZIRK_BOOL active), active)
C_FUNCTION(Geometry, GetActive, getActive, (ZIRK_BOOL *active), active)
C_FUNCTION(Geometry, SetRotation, setRotation, (const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up), forward, up)
C_FUNCTION(Geometry, GetRotation, getRotation, (ZIRK_VECTOR *forward, ZIRK_VECTOR *up), forward, up)
C_FUNCTION(Geometry, SetPosition, setPosition, (const ZIRK_VECTOR *position), position)
C_FUNCTION(Geometry, GetPosition, getPosition, (ZIRK_VECTOR *position), position)
C_FUNCTION(Geometry, SetScale, setScale, (const ZIRK_VECTOR *scale), scale)
C_FUNCTION(Geometry, GetScale, getScale, (ZIRK_VECTOR *scale), scale)
C_FUNCTION(Geometry, Save, save, (void *data, int *datasize), data, datasize)
C_FUNCTION(Geometry, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(Geometry, GetUserData, getUserData, (void **userdata), userdata)

C_FUNCTION(Reverb3D, Release, release, ())
C_FUNCTION(Reverb3D, Set3DAttributes, set3DAttributes, (const ZIRK_VECTOR *position, float mindistance, float maxdistance),
    position, mindistance, maxdistance)
C_FUNCTION(Reverb3D, Get3DAttributes, get3DAttributes, (ZIRK_VECTOR *position, float *mindistance, float *maxdistance),
    position, mindistance, maxdistance)
C_FUNCTION(Reverb3D, SetProperties, setProperties, (const ZIRK_REVERB_PROPERTIES *properties), properties)
C_FUNCTION(Reverb3D, GetProperties, getProperties, (ZIRK_REVERB_PROPERTIES *properties), properties)
C_FUNCTION(Reverb3D, SetActive, setActive, (ZIRK_BOOL active), active)
C_FUNCTION(Reverb3D, GetActive, getActive, (ZIRK_BOOL *active), active)
C_FUNCTION(Reverb3D, SetUserData, setUserData, (void *userdata), userdata)
C_FUNCTION(Reverb3D, GetUserData, getUserData, (void **userdata), userdata)
