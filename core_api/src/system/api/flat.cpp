// The flat C functions.
#include "system/api/flat.h"

// clang-format off

FLAT(System, Init, init, (int maxchannels, ZIRK_INITFLAGS flags, void *extradriverdata), maxchannels, flags,
    extradriverdata)
FLAT(System, Close, close, ())
// A null handle goes to the method, which traces and reports it.
ZIRK_RESULT ZIRK_System_Release(ZIRK_SYSTEM *system) { return system->release(); }
FLAT_TWIN(System_Release, ZIRK_SYSTEM *system)

FLAT(System, Update, update, ())
FLAT(System, GetVersion, getVersion, (unsigned int *version, unsigned int *buildnumber), version, buildnumber)
FLAT(System, MixerSuspend, mixerSuspend, ())
FLAT(System, MixerResume, mixerResume, ())
FLAT(System, LockDSP, lockDSP, ())
FLAT(System, UnlockDSP, unlockDSP, ())

FLAT(System, SetOutput, setOutput, (ZIRK_OUTPUTTYPE output), output)
FLAT(System, GetOutput, getOutput, (ZIRK_OUTPUTTYPE *output), output)
FLAT(System, SetOutputByPlugin, setOutputByPlugin, (unsigned int handle), handle)
FLAT(System, GetOutputByPlugin, getOutputByPlugin, (unsigned int *handle), handle)
FLAT(System, GetOutputHandle, getOutputHandle, (void **handle), handle)
FLAT(System, GetNumDrivers, getNumDrivers, (int *numdrivers), numdrivers)
FLAT(System, GetDriverInfo, getDriverInfo, (int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
    ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels), id, name, namelen, guid, systemrate, speakermode,
    speakermodechannels)
FLAT(System, SetDriver, setDriver, (int driver), driver)
FLAT(System, GetDriver, getDriver, (int *driver), driver)

FLAT(System, SetSoftwareChannels, setSoftwareChannels, (int numsoftwarechannels), numsoftwarechannels)
FLAT(System, GetSoftwareChannels, getSoftwareChannels, (int *numsoftwarechannels), numsoftwarechannels)
FLAT(System, SetSoftwareFormat, setSoftwareFormat, (int samplerate, ZIRK_SPEAKERMODE speakermode, int numrawspeakers),
    samplerate, speakermode, numrawspeakers)
FLAT(System, GetSoftwareFormat, getSoftwareFormat, (int *samplerate, ZIRK_SPEAKERMODE *speakermode,
    int *numrawspeakers), samplerate, speakermode, numrawspeakers)
FLAT(System, SetDSPBufferSize, setDSPBufferSize, (unsigned int bufferlength, int numbuffers), bufferlength, numbuffers)
FLAT(System, GetDSPBufferSize, getDSPBufferSize, (unsigned int *bufferlength, int *numbuffers), bufferlength,
    numbuffers)
FLAT(System, SetStreamBufferSize, setStreamBufferSize, (unsigned int filebuffersize, ZIRK_TIMEUNIT filebuffersizetype),
    filebuffersize, filebuffersizetype)
FLAT(System, GetStreamBufferSize, getStreamBufferSize, (unsigned int *filebuffersize,
    ZIRK_TIMEUNIT *filebuffersizetype), filebuffersize, filebuffersizetype)
FLAT(System, SetAdvancedSettings, setAdvancedSettings, (ZIRK_ADVANCEDSETTINGS *settings), settings)
FLAT(System, GetAdvancedSettings, getAdvancedSettings, (ZIRK_ADVANCEDSETTINGS *settings), settings)
FLAT(System, SetFileSystem, setFileSystem, (ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
    ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek, ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread,
    ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel, int blockalign), useropen, userclose, userread, userseek,
    userasyncread, userasynccancel, blockalign)
FLAT(System, AttachFileSystem, attachFileSystem, (ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
    ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek), useropen, userclose, userread, userseek)
FLAT(System, SetNetworkProxy, setNetworkProxy, (const char *proxy), proxy)
FLAT(System, GetNetworkProxy, getNetworkProxy, (char *proxy, int proxylen), proxy, proxylen)
FLAT(System, SetNetworkTimeout, setNetworkTimeout, (int timeoutms), timeoutms)
FLAT(System, GetNetworkTimeout, getNetworkTimeout, (int *timeoutms), timeoutms)
FLAT(System, SetCallback, setCallback, (ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE callbackmask),
    callback, callbackmask)
FLAT(System, SetUserData, setUserData, (void *userdata), userdata)
FLAT(System, GetUserData, getUserData, (void **userdata), userdata)

FLAT(System, GetCPUUsage, getCPUUsage, (ZIRK_CPU_USAGE *usage), usage)
FLAT(System, GetFileUsage, getFileUsage, (int64_t *samplebytesread, int64_t *streambytesread, int64_t *otherbytesread),
    samplebytesread, streambytesread, otherbytesread)
FLAT(System, GetChannelsPlaying, getChannelsPlaying, (int *channels, int *realchannels), channels, realchannels)

FLAT(System, SetPluginPath, setPluginPath, (const char *path), path)
FLAT(System, LoadPlugin, loadPlugin, (const char *filename, unsigned int *handle, unsigned int priority), filename,
    handle, priority)
FLAT(System, UnloadPlugin, unloadPlugin, (unsigned int handle), handle)
FLAT(System, GetNumNestedPlugins, getNumNestedPlugins, (unsigned int handle, int *count), handle, count)
FLAT(System, GetNestedPlugin, getNestedPlugin, (unsigned int handle, int index, unsigned int *nestedhandle), handle,
    index, nestedhandle)
FLAT(System, GetNumPlugins, getNumPlugins, (ZIRK_PLUGINTYPE plugintype, int *numplugins), plugintype, numplugins)
FLAT(System, GetPluginHandle, getPluginHandle, (ZIRK_PLUGINTYPE plugintype, int index, unsigned int *handle),
    plugintype, index, handle)
FLAT(System, GetPluginInfo, getPluginInfo, (unsigned int handle, ZIRK_PLUGINTYPE *plugintype, char *name, int namelen,
    unsigned int *version), handle, plugintype, name, namelen, version)
FLAT(System, RegisterCodec, registerCodec, (ZIRK_CODEC_DESCRIPTION *description, unsigned int *handle,
    unsigned int priority), description, handle, priority)
FLAT(System, RegisterDSP, registerDSP, (const ZIRK_DSP_DESCRIPTION *description, unsigned int *handle), description,
    handle)
FLAT(System, RegisterOutput, registerOutput, (const ZIRK_OUTPUT_DESCRIPTION *description, unsigned int *handle),
    description, handle)
FLAT(System, GetDSPInfoByPlugin, getDSPInfoByPlugin, (unsigned int handle, const ZIRK_DSP_DESCRIPTION **description),
    handle, description)
FLAT(System, CreateDSPByPlugin, createDSPByPlugin, (unsigned int handle, ZIRK_DSP **dsp), handle, dsp)

FLAT(System, CreateSound, createSound, (const char *name_or_data, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo,
    ZIRK_SOUND **sound), name_or_data, mode, exinfo, sound)
FLAT(System, CreateStream, createStream, (const char *name_or_data, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo,
    ZIRK_SOUND **sound), name_or_data, mode, exinfo, sound)
FLAT(System, CreateDSP, createDSP, (const ZIRK_DSP_DESCRIPTION *description, ZIRK_DSP **dsp), description, dsp)
FLAT(System, CreateDSPByType, createDSPByType, (ZIRK_DSP_TYPE type, ZIRK_DSP **dsp), type, dsp)
FLAT(System, GetDSPInfoByType, getDSPInfoByType, (ZIRK_DSP_TYPE type, const ZIRK_DSP_DESCRIPTION **description), type,
    description)
FLAT(System, CreateDSPConnection, createDSPConnection, (ZIRK_DSPCONNECTION_TYPE type, ZIRK_DSPCONNECTION **connection),
    type, connection)
FLAT(System, CreateChannelGroup, createChannelGroup, (const char *name, ZIRK_CHANNELGROUP **channelgroup), name,
    channelgroup)
FLAT(System, CreateSoundGroup, createSoundGroup, (const char *name, ZIRK_SOUNDGROUP **soundgroup), name, soundgroup)
FLAT(System, CreateReverb3D, createReverb3D, (ZIRK_REVERB3D **reverb), reverb)
FLAT(System, CreateGeometry, createGeometry, (int maxpolygons, int maxvertices, ZIRK_GEOMETRY **geometry), maxpolygons,
    maxvertices, geometry)
FLAT(System, LoadGeometry, loadGeometry, (const void *data, int datasize, ZIRK_GEOMETRY **geometry), data, datasize,
    geometry)

FLAT(System, PlaySound, playSound, (ZIRK_SOUND *sound, ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL paused,
    ZIRK_CHANNEL **channel), sound, channelgroup, paused, channel)
FLAT(System, PlayDSP, playDSP, (ZIRK_DSP *dsp, ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL paused,
    ZIRK_CHANNEL **channel), dsp, channelgroup, paused, channel)
FLAT(System, GetChannel, getChannel, (int channelid, ZIRK_CHANNEL **channel), channelid, channel)
FLAT(System, GetMasterChannelGroup, getMasterChannelGroup, (ZIRK_CHANNELGROUP **channelgroup), channelgroup)
FLAT(System, GetMasterSoundGroup, getMasterSoundGroup, (ZIRK_SOUNDGROUP **soundgroup), soundgroup)
FLAT(System, AttachChannelGroupToPort, attachChannelGroupToPort, (ZIRK_PORT_TYPE porttype, uint64_t portindex,
    ZIRK_CHANNELGROUP *channelgroup, ZIRK_BOOL passthru), porttype, portindex, channelgroup, passthru)
FLAT(System, DetachChannelGroupFromPort, detachChannelGroupFromPort, (ZIRK_CHANNELGROUP *channelgroup), channelgroup)

FLAT(System, Set3DSettings, set3DSettings, (float dopplerscale, float distancefactor, float rolloffscale), dopplerscale,
    distancefactor, rolloffscale)
FLAT(System, Get3DSettings, get3DSettings, (float *dopplerscale, float *distancefactor, float *rolloffscale),
    dopplerscale, distancefactor, rolloffscale)
FLAT(System, Set3DNumListeners, set3DNumListeners, (int numlisteners), numlisteners)
FLAT(System, Get3DNumListeners, get3DNumListeners, (int *numlisteners), numlisteners)
FLAT(System, Set3DListenerAttributes, set3DListenerAttributes, (int listener, const ZIRK_VECTOR *pos,
    const ZIRK_VECTOR *vel, const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up), listener, pos, vel, forward, up)
FLAT(System, Get3DListenerAttributes, get3DListenerAttributes, (int listener, ZIRK_VECTOR *pos, ZIRK_VECTOR *vel,
    ZIRK_VECTOR *forward, ZIRK_VECTOR *up), listener, pos, vel, forward, up)
FLAT(System, Set3DRolloffCallback, set3DRolloffCallback, (ZIRK_3D_ROLLOFF_CALLBACK callback), callback)
FLAT(System, SetReverbProperties, setReverbProperties, (int instance, const ZIRK_REVERB_PROPERTIES *prop), instance,
    prop)
FLAT(System, GetReverbProperties, getReverbProperties, (int instance, ZIRK_REVERB_PROPERTIES *prop), instance, prop)
FLAT(System, SetGeometrySettings, setGeometrySettings, (float maxworldsize), maxworldsize)
FLAT(System, GetGeometrySettings, getGeometrySettings, (float *maxworldsize), maxworldsize)
FLAT(System, GetGeometryOcclusion, getGeometryOcclusion, (const ZIRK_VECTOR *listener, const ZIRK_VECTOR *source,
    float *direct, float *reverb), listener, source, direct, reverb)

FLAT(System, SetSpeakerPosition, setSpeakerPosition, (ZIRK_SPEAKER speaker, float x, float y, ZIRK_BOOL active),
    speaker, x, y, active)
FLAT(System, GetSpeakerPosition, getSpeakerPosition, (ZIRK_SPEAKER speaker, float *x, float *y, ZIRK_BOOL *active),
    speaker, x, y, active)
FLAT(System, GetSpeakerModeChannels, getSpeakerModeChannels, (ZIRK_SPEAKERMODE mode, int *channels), mode, channels)
FLAT(System, GetDefaultMixMatrix, getDefaultMixMatrix, (ZIRK_SPEAKERMODE sourcespeakermode,
    ZIRK_SPEAKERMODE targetspeakermode, float *matrix, int matrixhop), sourcespeakermode, targetspeakermode, matrix,
    matrixhop)

FLAT(System, GetRecordNumDrivers, getRecordNumDrivers, (int *numdrivers, int *numconnected), numdrivers, numconnected)
FLAT(System, GetRecordDriverInfo, getRecordDriverInfo, (int id, char *name, int namelen, ZIRK_GUID *guid,
    int *systemrate, ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, unsigned int *state), id, name, namelen,
    guid, systemrate, speakermode, speakermodechannels, state)
FLAT(System, GetRecordPosition, getRecordPosition, (int id, unsigned int *position), id, position)
FLAT(System, RecordStart, recordStart, (int id, ZIRK_SOUND *sound, ZIRK_BOOL loop), id, sound, loop)
FLAT(System, RecordStop, recordStop, (int id), id)
FLAT(System, IsRecording, isRecording, (int id, ZIRK_BOOL *recording), id, recording)

FLAT(Sound, Release, release, ())
FLAT(Sound, GetSystemObject, getSystemObject, (ZIRK_SYSTEM **system), system)
FLAT(Sound, Lock, lock, (unsigned int offset, unsigned int length, void **ptr1, void **ptr2, unsigned int *len1,
    unsigned int *len2), offset, length, ptr1, ptr2, len1, len2)
FLAT(Sound, Unlock, unlock, (void *ptr1, void *ptr2, unsigned int len1, unsigned int len2), ptr1, ptr2, len1, len2)

FLAT(Sound, SetDefaults, setDefaults, (float frequency, int priority), frequency, priority)
FLAT(Sound, GetDefaults, getDefaults, (float *frequency, int *priority), frequency, priority)
FLAT(Sound, Set3DMinMaxDistance, set3DMinMaxDistance, (float min, float max), min, max)
FLAT(Sound, Get3DMinMaxDistance, get3DMinMaxDistance, (float *min, float *max), min, max)
FLAT(Sound, Set3DConeSettings, set3DConeSettings, (float insideconeangle, float outsideconeangle, float outsidevolume),
    insideconeangle, outsideconeangle, outsidevolume)
FLAT(Sound, Get3DConeSettings, get3DConeSettings, (float *insideconeangle, float *outsideconeangle,
    float *outsidevolume), insideconeangle, outsideconeangle, outsidevolume)
FLAT(Sound, Set3DCustomRolloff, set3DCustomRolloff, (ZIRK_VECTOR *points, int numpoints), points, numpoints)
FLAT(Sound, Get3DCustomRolloff, get3DCustomRolloff, (ZIRK_VECTOR **points, int *numpoints), points, numpoints)

FLAT(Sound, GetSubSound, getSubSound, (int index, ZIRK_SOUND **subsound), index, subsound)
FLAT(Sound, GetSubSoundParent, getSubSoundParent, (ZIRK_SOUND **parentsound), parentsound)
FLAT(Sound, GetNumSubSounds, getNumSubSounds, (int *numsubsounds), numsubsounds)

FLAT(Sound, GetName, getName, (char *name, int namelen), name, namelen)
FLAT(Sound, GetLength, getLength, (unsigned int *length, ZIRK_TIMEUNIT lengthtype), length, lengthtype)
FLAT(Sound, GetFormat, getFormat, (ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format, int *channels, int *bits), type,
    format, channels, bits)
FLAT(Sound, GetNumTags, getNumTags, (int *numtags, int *numtagsupdated), numtags, numtagsupdated)
FLAT(Sound, GetTag, getTag, (const char *name, int index, ZIRK_TAG *tag), name, index, tag)
FLAT(Sound, GetOpenState, getOpenState, (ZIRK_OPENSTATE *openstate, unsigned int *percentbuffered, ZIRK_BOOL *starving,
    ZIRK_BOOL *diskbusy), openstate, percentbuffered, starving, diskbusy)
FLAT(Sound, ReadData, readData, (void *buffer, unsigned int length, unsigned int *read), buffer, length, read)
FLAT(Sound, SeekData, seekData, (unsigned int pcm), pcm)

FLAT(Sound, SetSoundGroup, setSoundGroup, (ZIRK_SOUNDGROUP *soundgroup), soundgroup)
FLAT(Sound, GetSoundGroup, getSoundGroup, (ZIRK_SOUNDGROUP **soundgroup), soundgroup)

FLAT(Sound, GetNumSyncPoints, getNumSyncPoints, (int *numsyncpoints), numsyncpoints)
FLAT(Sound, GetSyncPoint, getSyncPoint, (int index, ZIRK_SYNCPOINT **point), index, point)
FLAT(Sound, GetSyncPointInfo, getSyncPointInfo, (ZIRK_SYNCPOINT *point, char *name, int namelen, unsigned int *offset,
    ZIRK_TIMEUNIT offsettype), point, name, namelen, offset, offsettype)
FLAT(Sound, AddSyncPoint, addSyncPoint, (unsigned int offset, ZIRK_TIMEUNIT offsettype, const char *name,
    ZIRK_SYNCPOINT **point), offset, offsettype, name, point)
FLAT(Sound, DeleteSyncPoint, deleteSyncPoint, (ZIRK_SYNCPOINT *point), point)

FLAT(Sound, SetMode, setMode, (ZIRK_MODE mode), mode)
FLAT(Sound, GetMode, getMode, (ZIRK_MODE *mode), mode)
FLAT(Sound, SetLoopCount, setLoopCount, (int loopcount), loopcount)
FLAT(Sound, GetLoopCount, getLoopCount, (int *loopcount), loopcount)
FLAT(Sound, SetLoopPoints, setLoopPoints, (unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
    ZIRK_TIMEUNIT loopendtype), loopstart, loopstarttype, loopend, loopendtype)
FLAT(Sound, GetLoopPoints, getLoopPoints, (unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
    ZIRK_TIMEUNIT loopendtype), loopstart, loopstarttype, loopend, loopendtype)

FLAT(Sound, GetMusicNumChannels, getMusicNumChannels, (int *numchannels), numchannels)
FLAT(Sound, SetMusicChannelVolume, setMusicChannelVolume, (int channel, float volume), channel, volume)
FLAT(Sound, GetMusicChannelVolume, getMusicChannelVolume, (int channel, float *volume), channel, volume)
FLAT(Sound, SetMusicSpeed, setMusicSpeed, (float speed), speed)
FLAT(Sound, GetMusicSpeed, getMusicSpeed, (float *speed), speed)
FLAT(Sound, SetUserData, setUserData, (void *userdata), userdata)
FLAT(Sound, GetUserData, getUserData, (void **userdata), userdata)

FLAT_CONTROL(GetSystemObject, getSystemObject, (ZIRK_SYSTEM **system), system)

FLAT_CONTROL(Stop, stop, ())
FLAT_CONTROL(SetPaused, setPaused, (ZIRK_BOOL paused), paused)
FLAT_CONTROL(GetPaused, getPaused, (ZIRK_BOOL *paused), paused)
FLAT_CONTROL(SetVolume, setVolume, (float volume), volume)
FLAT_CONTROL(GetVolume, getVolume, (float *volume), volume)
FLAT_CONTROL(SetVolumeRamp, setVolumeRamp, (ZIRK_BOOL ramp), ramp)
FLAT_CONTROL(GetVolumeRamp, getVolumeRamp, (ZIRK_BOOL *ramp), ramp)
FLAT_CONTROL(GetAudibility, getAudibility, (float *audibility), audibility)
FLAT_CONTROL(SetPitch, setPitch, (float pitch), pitch)
FLAT_CONTROL(GetPitch, getPitch, (float *pitch), pitch)
FLAT_CONTROL(SetMute, setMute, (ZIRK_BOOL mute), mute)
FLAT_CONTROL(GetMute, getMute, (ZIRK_BOOL *mute), mute)
FLAT_CONTROL(SetReverbProperties, setReverbProperties, (int instance, float wet), instance, wet)
FLAT_CONTROL(GetReverbProperties, getReverbProperties, (int instance, float *wet), instance, wet)
FLAT_CONTROL(SetLowPassGain, setLowPassGain, (float gain), gain)
FLAT_CONTROL(GetLowPassGain, getLowPassGain, (float *gain), gain)
FLAT_CONTROL(SetMode, setMode, (ZIRK_MODE mode), mode)
FLAT_CONTROL(GetMode, getMode, (ZIRK_MODE *mode), mode)
FLAT_CONTROL(SetCallback, setCallback, (ZIRK_CHANNELCONTROL_CALLBACK callback), callback)
FLAT_CONTROL(IsPlaying, isPlaying, (ZIRK_BOOL *isplaying), isplaying)

FLAT_CONTROL(SetPan, setPan, (float pan), pan)
FLAT_CONTROL(SetMixLevelsOutput, setMixLevelsOutput, (float frontleft, float frontright, float center, float lfe,
    float surroundleft, float surroundright, float backleft, float backright), frontleft, frontright, center, lfe,
    surroundleft, surroundright, backleft, backright)
FLAT_CONTROL(SetMixLevelsInput, setMixLevelsInput, (float *levels, int numlevels), levels, numlevels)
FLAT_CONTROL(SetMixMatrix, setMixMatrix, (float *matrix, int outchannels, int inchannels, int inchannel_hop), matrix,
    outchannels, inchannels, inchannel_hop)
FLAT_CONTROL(GetMixMatrix, getMixMatrix, (float *matrix, int *outchannels, int *inchannels, int inchannel_hop), matrix,
    outchannels, inchannels, inchannel_hop)

FLAT_CONTROL(GetDSPClock, getDSPClock, (uint64_t *dspclock, uint64_t *parentclock), dspclock, parentclock)
FLAT_CONTROL(SetDelay, setDelay, (uint64_t dspclock_start, uint64_t dspclock_end, ZIRK_BOOL stopchannels),
    dspclock_start, dspclock_end, stopchannels)
FLAT_CONTROL(GetDelay, getDelay, (uint64_t *dspclock_start, uint64_t *dspclock_end, ZIRK_BOOL *stopchannels),
    dspclock_start, dspclock_end, stopchannels)
FLAT_CONTROL(AddFadePoint, addFadePoint, (uint64_t dspclock, float volume), dspclock, volume)
FLAT_CONTROL(SetFadePointRamp, setFadePointRamp, (uint64_t dspclock, float volume), dspclock, volume)
FLAT_CONTROL(RemoveFadePoints, removeFadePoints, (uint64_t dspclock_start, uint64_t dspclock_end), dspclock_start,
    dspclock_end)
FLAT_CONTROL(GetFadePoints, getFadePoints, (unsigned int *numpoints, uint64_t *point_dspclock, float *point_volume),
    numpoints, point_dspclock, point_volume)

FLAT_CONTROL(AddDSP, addDSP, (int index, ZIRK_DSP *dsp), index, dsp)
FLAT_CONTROL(RemoveDSP, removeDSP, (ZIRK_DSP *dsp), dsp)
FLAT_CONTROL(GetDSP, getDSP, (int index, ZIRK_DSP **dsp), index, dsp)
FLAT_CONTROL(GetNumDSPs, getNumDSPs, (int *numdsps), numdsps)
FLAT_CONTROL(SetDSPIndex, setDSPIndex, (ZIRK_DSP *dsp, int index), dsp, index)
FLAT_CONTROL(GetDSPIndex, getDSPIndex, (ZIRK_DSP *dsp, int *index), dsp, index)

FLAT_CONTROL(Set3DAttributes, set3DAttributes, (const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel), pos, vel)
FLAT_CONTROL(Get3DAttributes, get3DAttributes, (ZIRK_VECTOR *pos, ZIRK_VECTOR *vel), pos, vel)
FLAT_CONTROL(Set3DMinMaxDistance, set3DMinMaxDistance, (float mindistance, float maxdistance), mindistance, maxdistance)
FLAT_CONTROL(Get3DMinMaxDistance, get3DMinMaxDistance, (float *mindistance, float *maxdistance), mindistance,
    maxdistance)
FLAT_CONTROL(Set3DConeSettings, set3DConeSettings, (float insideconeangle, float outsideconeangle, float outsidevolume),
    insideconeangle, outsideconeangle, outsidevolume)
FLAT_CONTROL(Get3DConeSettings, get3DConeSettings, (float *insideconeangle, float *outsideconeangle,
    float *outsidevolume), insideconeangle, outsideconeangle, outsidevolume)
FLAT_CONTROL(Set3DConeOrientation, set3DConeOrientation, (ZIRK_VECTOR *orientation), orientation)
FLAT_CONTROL(Get3DConeOrientation, get3DConeOrientation, (ZIRK_VECTOR *orientation), orientation)
FLAT_CONTROL(Set3DCustomRolloff, set3DCustomRolloff, (ZIRK_VECTOR *points, int numpoints), points, numpoints)
FLAT_CONTROL(Get3DCustomRolloff, get3DCustomRolloff, (ZIRK_VECTOR **points, int *numpoints), points, numpoints)
FLAT_CONTROL(Set3DOcclusion, set3DOcclusion, (float directocclusion, float reverbocclusion), directocclusion,
    reverbocclusion)
FLAT_CONTROL(Get3DOcclusion, get3DOcclusion, (float *directocclusion, float *reverbocclusion), directocclusion,
    reverbocclusion)
FLAT_CONTROL(Set3DSpread, set3DSpread, (float angle), angle)
FLAT_CONTROL(Get3DSpread, get3DSpread, (float *angle), angle)
FLAT_CONTROL(Set3DLevel, set3DLevel, (float level), level)
FLAT_CONTROL(Get3DLevel, get3DLevel, (float *level), level)
FLAT_CONTROL(Set3DDopplerLevel, set3DDopplerLevel, (float level), level)
FLAT_CONTROL(Get3DDopplerLevel, get3DDopplerLevel, (float *level), level)
FLAT_CONTROL(Set3DDistanceFilter, set3DDistanceFilter, (ZIRK_BOOL custom, float customlevel, float centerfreq), custom,
    customlevel, centerfreq)
FLAT_CONTROL(Get3DDistanceFilter, get3DDistanceFilter, (ZIRK_BOOL *custom, float *customlevel, float *centerfreq),
    custom, customlevel, centerfreq)
FLAT_CONTROL(SetUserData, setUserData, (void *userdata), userdata)
FLAT_CONTROL(GetUserData, getUserData, (void **userdata), userdata)

FLAT(Channel, SetFrequency, setFrequency, (float frequency), frequency)
FLAT(Channel, GetFrequency, getFrequency, (float *frequency), frequency)
FLAT(Channel, SetPriority, setPriority, (int priority), priority)
FLAT(Channel, GetPriority, getPriority, (int *priority), priority)
FLAT(Channel, SetPosition, setPosition, (unsigned int position, ZIRK_TIMEUNIT postype), position, postype)
FLAT(Channel, GetPosition, getPosition, (unsigned int *position, ZIRK_TIMEUNIT postype), position, postype)
FLAT(Channel, SetChannelGroup, setChannelGroup, (ZIRK_CHANNELGROUP *channelgroup), channelgroup)
FLAT(Channel, GetChannelGroup, getChannelGroup, (ZIRK_CHANNELGROUP **channelgroup), channelgroup)
FLAT(Channel, SetLoopCount, setLoopCount, (int loopcount), loopcount)
FLAT(Channel, GetLoopCount, getLoopCount, (int *loopcount), loopcount)
FLAT(Channel, SetLoopPoints, setLoopPoints, (unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
    ZIRK_TIMEUNIT loopendtype), loopstart, loopstarttype, loopend, loopendtype)
FLAT(Channel, GetLoopPoints, getLoopPoints, (unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype,
    unsigned int *loopend, ZIRK_TIMEUNIT loopendtype), loopstart, loopstarttype, loopend, loopendtype)
FLAT(Channel, IsVirtual, isVirtual, (ZIRK_BOOL *isvirtual), isvirtual)
FLAT(Channel, GetCurrentSound, getCurrentSound, (ZIRK_SOUND **sound), sound)
FLAT(Channel, GetIndex, getIndex, (int *index), index)

FLAT(ChannelGroup, Release, release, ())
FLAT(ChannelGroup, AddGroup, addGroup, (ZIRK_CHANNELGROUP *group, ZIRK_BOOL propagatedspclock,
    ZIRK_DSPCONNECTION **connection), group, propagatedspclock, connection)
FLAT(ChannelGroup, GetNumGroups, getNumGroups, (int *numgroups), numgroups)
FLAT(ChannelGroup, GetGroup, getGroup, (int index, ZIRK_CHANNELGROUP **group), index, group)
FLAT(ChannelGroup, GetParentGroup, getParentGroup, (ZIRK_CHANNELGROUP **group), group)
FLAT(ChannelGroup, GetName, getName, (char *name, int namelen), name, namelen)
FLAT(ChannelGroup, GetNumChannels, getNumChannels, (int *numchannels), numchannels)
FLAT(ChannelGroup, GetChannel, getChannel, (int index, ZIRK_CHANNEL **channel), index, channel)

FLAT(SoundGroup, Release, release, ())
FLAT(SoundGroup, GetSystemObject, getSystemObject, (ZIRK_SYSTEM **system), system)
FLAT(SoundGroup, SetMaxAudible, setMaxAudible, (int maxaudible), maxaudible)
FLAT(SoundGroup, GetMaxAudible, getMaxAudible, (int *maxaudible), maxaudible)
FLAT(SoundGroup, SetMaxAudibleBehavior, setMaxAudibleBehavior, (ZIRK_SOUNDGROUP_BEHAVIOR behavior), behavior)
FLAT(SoundGroup, GetMaxAudibleBehavior, getMaxAudibleBehavior, (ZIRK_SOUNDGROUP_BEHAVIOR *behavior), behavior)
FLAT(SoundGroup, SetMuteFadeSpeed, setMuteFadeSpeed, (float speed), speed)
FLAT(SoundGroup, GetMuteFadeSpeed, getMuteFadeSpeed, (float *speed), speed)
FLAT(SoundGroup, SetVolume, setVolume, (float volume), volume)
FLAT(SoundGroup, GetVolume, getVolume, (float *volume), volume)
FLAT(SoundGroup, Stop, stop, ())
FLAT(SoundGroup, GetName, getName, (char *name, int namelen), name, namelen)
FLAT(SoundGroup, GetNumSounds, getNumSounds, (int *numsounds), numsounds)
FLAT(SoundGroup, GetSound, getSound, (int index, ZIRK_SOUND **sound), index, sound)
FLAT(SoundGroup, GetNumPlaying, getNumPlaying, (int *numplaying), numplaying)
FLAT(SoundGroup, SetUserData, setUserData, (void *userdata), userdata)
FLAT(SoundGroup, GetUserData, getUserData, (void **userdata), userdata)

FLAT(DSP, Release, release, ())
FLAT(DSP, GetSystemObject, getSystemObject, (ZIRK_SYSTEM **system), system)

FLAT(DSP, AddInput, addInput, (ZIRK_DSP *input, ZIRK_DSPCONNECTION **connection, ZIRK_DSPCONNECTION_TYPE type), input,
    connection, type)
FLAT(DSP, AddInputPreallocated, addInput, (ZIRK_DSP *input, ZIRK_DSPCONNECTION **connection), input, connection,
    ZIRK_DSPCONNECTION_TYPE_PREALLOCATED)
FLAT(DSP, DisconnectFrom, disconnectFrom, (ZIRK_DSP *target, ZIRK_DSPCONNECTION *connection), target, connection)
FLAT(DSP, DisconnectAll, disconnectAll, (ZIRK_BOOL inputs, ZIRK_BOOL outputs), inputs, outputs)
FLAT(DSP, GetNumInputs, getNumInputs, (int *numinputs), numinputs)
FLAT(DSP, GetNumOutputs, getNumOutputs, (int *numoutputs), numoutputs)
FLAT(DSP, GetInput, getInput, (int index, ZIRK_DSP **input, ZIRK_DSPCONNECTION **inputconnection), index, input,
    inputconnection)
FLAT(DSP, GetOutput, getOutput, (int index, ZIRK_DSP **output, ZIRK_DSPCONNECTION **outputconnection), index, output,
    outputconnection)

FLAT(DSP, SetActive, setActive, (ZIRK_BOOL active), active)
FLAT(DSP, GetActive, getActive, (ZIRK_BOOL *active), active)
FLAT(DSP, SetBypass, setBypass, (ZIRK_BOOL bypass), bypass)
FLAT(DSP, GetBypass, getBypass, (ZIRK_BOOL *bypass), bypass)
FLAT(DSP, SetWetDryMix, setWetDryMix, (float prewet, float postwet, float dry), prewet, postwet, dry)
FLAT(DSP, GetWetDryMix, getWetDryMix, (float *prewet, float *postwet, float *dry), prewet, postwet, dry)
FLAT(DSP, SetChannelFormat, setChannelFormat, (unsigned int channelmask, int numchannels,
    ZIRK_SPEAKERMODE source_speakermode), channelmask, numchannels, source_speakermode)
FLAT(DSP, GetChannelFormat, getChannelFormat, (unsigned int *channelmask, int *numchannels,
    ZIRK_SPEAKERMODE *source_speakermode), channelmask, numchannels, source_speakermode)
FLAT(DSP, GetOutputChannelFormat, getOutputChannelFormat, (unsigned int inmask, int inchannels,
    ZIRK_SPEAKERMODE inspeakermode, unsigned int *outmask, int *outchannels, ZIRK_SPEAKERMODE *outspeakermode), inmask,
    inchannels, inspeakermode, outmask, outchannels, outspeakermode)
FLAT(DSP, Reset, reset, ())
FLAT(DSP, SetCallback, setCallback, (ZIRK_DSP_CALLBACK callback), callback)

FLAT(DSP, SetParameterFloat, setParameterFloat, (int index, float value), index, value)
FLAT(DSP, SetParameterInt, setParameterInt, (int index, int value), index, value)
FLAT(DSP, SetParameterBool, setParameterBool, (int index, ZIRK_BOOL value), index, value)
FLAT(DSP, SetParameterData, setParameterData, (int index, void *data, unsigned int length), index, data, length)
FLAT(DSP, GetParameterFloat, getParameterFloat, (int index, float *value, char *valuestr, int valuestrlen), index,
    value, valuestr, valuestrlen)
FLAT(DSP, GetParameterInt, getParameterInt, (int index, int *value, char *valuestr, int valuestrlen), index, value,
    valuestr, valuestrlen)
FLAT(DSP, GetParameterBool, getParameterBool, (int index, ZIRK_BOOL *value, char *valuestr, int valuestrlen), index,
    value, valuestr, valuestrlen)
FLAT(DSP, GetParameterData, getParameterData, (int index, void **data, unsigned int *length, char *valuestr,
    int valuestrlen), index, data, length, valuestr, valuestrlen)
FLAT(DSP, GetNumParameters, getNumParameters, (int *numparams), numparams)
FLAT(DSP, GetParameterInfo, getParameterInfo, (int index, ZIRK_DSP_PARAMETER_DESC **desc), index, desc)
FLAT(DSP, GetDataParameterIndex, getDataParameterIndex, (int datatype, int *index), datatype, index)
FLAT(DSP, ShowConfigDialog, showConfigDialog, (void *hwnd, ZIRK_BOOL show), hwnd, show)

FLAT(DSP, GetInfo, getInfo, (char *name, unsigned int *version, int *channels, int *configwidth, int *configheight),
    name, version, channels, configwidth, configheight)
FLAT(DSP, GetType, getType, (ZIRK_DSP_TYPE *type), type)
FLAT(DSP, GetIdle, getIdle, (ZIRK_BOOL *idle), idle)
FLAT(DSP, SetUserData, setUserData, (void *userdata), userdata)
FLAT(DSP, GetUserData, getUserData, (void **userdata), userdata)
FLAT(DSP, SetMeteringEnabled, setMeteringEnabled, (ZIRK_BOOL inputenabled, ZIRK_BOOL outputenabled), inputenabled,
    outputenabled)
FLAT(DSP, GetMeteringEnabled, getMeteringEnabled, (ZIRK_BOOL *inputenabled, ZIRK_BOOL *outputenabled), inputenabled,
    outputenabled)
FLAT(DSP, GetMeteringInfo, getMeteringInfo, (ZIRK_DSP_METERING_INFO *inputinfo, ZIRK_DSP_METERING_INFO *outputinfo),
    inputinfo, outputinfo)
FLAT(DSP, GetCPUUsage, getCPUUsage, (unsigned int *exclusive, unsigned int *inclusive), exclusive, inclusive)

FLAT(DSPConnection, GetInput, getInput, (ZIRK_DSP **input), input)
FLAT(DSPConnection, GetOutput, getOutput, (ZIRK_DSP **output), output)
FLAT(DSPConnection, SetMix, setMix, (float volume), volume)
FLAT(DSPConnection, GetMix, getMix, (float *volume), volume)
FLAT(DSPConnection, SetMixMatrix, setMixMatrix, (float *matrix, int outchannels, int inchannels, int inchannel_hop),
    matrix, outchannels, inchannels, inchannel_hop)
FLAT(DSPConnection, GetMixMatrix, getMixMatrix, (float *matrix, int *outchannels, int *inchannels, int inchannel_hop),
    matrix, outchannels, inchannels, inchannel_hop)
FLAT(DSPConnection, GetType, getType, (ZIRK_DSPCONNECTION_TYPE *type), type)
FLAT(DSPConnection, SetUserData, setUserData, (void *userdata), userdata)
FLAT(DSPConnection, GetUserData, getUserData, (void **userdata), userdata)

FLAT(Geometry, Release, release, ())

FLAT(Geometry, AddPolygon, addPolygon, (float directocclusion, float reverbocclusion, ZIRK_BOOL doublesided,
    int numvertices, const ZIRK_VECTOR *vertices, int *polygonindex), directocclusion, reverbocclusion, doublesided,
    numvertices, vertices, polygonindex)
FLAT(Geometry, GetNumPolygons, getNumPolygons, (int *numpolygons), numpolygons)
FLAT(Geometry, GetMaxPolygons, getMaxPolygons, (int *maxpolygons, int *maxvertices), maxpolygons, maxvertices)
FLAT(Geometry, GetPolygonNumVertices, getPolygonNumVertices, (int index, int *numvertices), index, numvertices)
FLAT(Geometry, SetPolygonVertex, setPolygonVertex, (int index, int vertexindex, const ZIRK_VECTOR *vertex), index,
    vertexindex, vertex)
FLAT(Geometry, GetPolygonVertex, getPolygonVertex, (int index, int vertexindex, ZIRK_VECTOR *vertex), index,
    vertexindex, vertex)
FLAT(Geometry, SetPolygonAttributes, setPolygonAttributes, (int index, float directocclusion, float reverbocclusion,
    ZIRK_BOOL doublesided), index, directocclusion, reverbocclusion, doublesided)
FLAT(Geometry, GetPolygonAttributes, getPolygonAttributes, (int index, float *directocclusion, float *reverbocclusion,
    ZIRK_BOOL *doublesided), index, directocclusion, reverbocclusion, doublesided)

FLAT(Geometry, SetActive, setActive, (ZIRK_BOOL active), active)
FLAT(Geometry, GetActive, getActive, (ZIRK_BOOL *active), active)
FLAT(Geometry, SetRotation, setRotation, (const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up), forward, up)
FLAT(Geometry, GetRotation, getRotation, (ZIRK_VECTOR *forward, ZIRK_VECTOR *up), forward, up)
FLAT(Geometry, SetPosition, setPosition, (const ZIRK_VECTOR *position), position)
FLAT(Geometry, GetPosition, getPosition, (ZIRK_VECTOR *position), position)
FLAT(Geometry, SetScale, setScale, (const ZIRK_VECTOR *scale), scale)
FLAT(Geometry, GetScale, getScale, (ZIRK_VECTOR *scale), scale)
FLAT(Geometry, Save, save, (void *data, int *datasize), data, datasize)
FLAT(Geometry, SetUserData, setUserData, (void *userdata), userdata)
FLAT(Geometry, GetUserData, getUserData, (void **userdata), userdata)

FLAT(Reverb3D, Release, release, ())
FLAT(Reverb3D, Set3DAttributes, set3DAttributes, (const ZIRK_VECTOR *position, float mindistance, float maxdistance),
    position, mindistance, maxdistance)
FLAT(Reverb3D, Get3DAttributes, get3DAttributes, (ZIRK_VECTOR *position, float *mindistance, float *maxdistance),
    position, mindistance, maxdistance)
FLAT(Reverb3D, SetProperties, setProperties, (const ZIRK_REVERB_PROPERTIES *properties), properties)
FLAT(Reverb3D, GetProperties, getProperties, (ZIRK_REVERB_PROPERTIES *properties), properties)
FLAT(Reverb3D, SetActive, setActive, (ZIRK_BOOL active), active)
FLAT(Reverb3D, GetActive, getActive, (ZIRK_BOOL *active), active)
FLAT(Reverb3D, SetUserData, setUserData, (void *userdata), userdata)
FLAT(Reverb3D, GetUserData, getUserData, (void **userdata), userdata)
