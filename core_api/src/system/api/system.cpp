// The exported methods of System. system/api/call.h explains call<>, and arguments that are wrapped in a struct, such
// as SoundSource, NewUnit and hidden().
#include "runtime/strings.h"
#include "system/api/call.h"

// The source of a new sound: a name or URL, or the address of its data. Error reports show URLs without passwords.
struct SoundSource
{
    const char *name;
    ZIRK_MODE mode;

    const char *methodArgument() const { return name; }
    void printTo(ArgumentText &text) const
    {
        char shownName[256];
        if (!name || mode & (ZIRK_OPENMEMORY | ZIRK_OPENMEMORY_POINT | ZIRK_OPENUSER))
            text.add(static_cast<const void *>(name));
        else
            text.add(static_cast<const char *>(ZIRK_hideCredentials(shownName, name, sizeof shownName)));
    }
};

// The output argument of a call that creates a unit. After the call has succeeded, the unit belongs to the host.
struct NewUnit
{
    ZIRK::DSP **unit;

    ZIRK::DSP **methodArgument() const { return unit; }
    void printTo(ArgumentText &text) const { text.add(static_cast<const void *>(unit)); }
    void afterSuccess() const { reinterpret_cast<DSPI *>(*unit)->addToHostUnits(); }
};

// Waits until calls on other threads have released the API lock. Then calls the method without this lock, because the
// method may destroy the lock. `site` contains the system's handle.
template <auto Method> static ZIRK_RESULT callAfterOtherCalls(CallSite site)
{
    SystemI *system = nullptr;
    ZIRK_RESULT result;
    {
        SystemLockScope scope;
        result = SystemI::validate(site.handle, &system, &scope);
    }
    if (result == ZIRK_OK)
        result = (system->*Method)();
    return result == ZIRK_OK ? ZIRK_OK : reportFailure<SystemI>(result, site);
}

using namespace ZIRK;

// clang-format off
ZIRK_RESULT System::init(int maxchannels, ZIRK_INITFLAGS flags, void *extradriverdata)
{ return callUnlocked<&SystemI::init>(this, maxchannels, flags, extradriverdata); }
ZIRK_RESULT System::close() { return callAfterOtherCalls<&SystemI::close>(this); }
ZIRK_RESULT System::release() { return callAfterOtherCalls<&SystemI::release>(this); }
ZIRK_RESULT System::update() { return call<&SystemI::update>(this); }
ZIRK_RESULT System::getVersion(unsigned int *version, unsigned int *buildnumber)
{ return callUnlocked<&SystemI::getVersion>(this, version, hidden(buildnumber)); }
ZIRK_RESULT System::mixerSuspend() { return call<&SystemI::mixerSuspend>(this); }
ZIRK_RESULT System::mixerResume() { return call<&SystemI::mixerResume>(this); }
ZIRK_RESULT System::lockDSP() { return callUnlocked<&SystemI::lockDSP>(this); }
ZIRK_RESULT System::unlockDSP() { return callUnlocked<&SystemI::unlockDSP>(this); }

ZIRK_RESULT System::setOutput(ZIRK_OUTPUTTYPE output) { return call<&SystemI::setOutput>(this, output); }
ZIRK_RESULT System::getOutput(ZIRK_OUTPUTTYPE *output) { return call<&SystemI::getOutput>(this, output); }
ZIRK_RESULT System::setOutputByPlugin(unsigned int handle) { return call<&SystemI::setOutputByPlugin>(this, handle); }
ZIRK_RESULT System::getOutputByPlugin(unsigned int *handle)
{ return call<getMember<&SystemI::mOutputHandle>>(this, handle); }
ZIRK_RESULT System::getOutputHandle(void **handle) { return call<&SystemI::getOutputHandle>(this, handle); }
ZIRK_RESULT System::getNumDrivers(int *numdrivers) { return call<&SystemI::getNumDrivers>(this, numdrivers); }
ZIRK_RESULT System::getDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                                  ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels)
{ return call<&SystemI::getDriverInfo>(this, id, name, namelen, guid, systemrate, speakermode, speakermodechannels); }
ZIRK_RESULT System::setDriver(int driver) { return call<&SystemI::setDriver>(this, driver); }
ZIRK_RESULT System::getDriver(int *driver) { return call<&SystemI::getDriver>(this, driver); }

ZIRK_RESULT System::setSoftwareChannels(int numsoftwarechannels)
{ return call<&SystemI::setSoftwareChannels>(this, numsoftwarechannels); }
ZIRK_RESULT System::getSoftwareChannels(int *numsoftwarechannels)
{ return call<getMember<&SystemI::mSoftwareChannels>>(this, numsoftwarechannels); }
ZIRK_RESULT System::setSoftwareFormat(int samplerate, ZIRK_SPEAKERMODE speakermode, int numrawspeakers)
{ return callUnlocked<&SystemI::setSoftwareFormat>(this, samplerate, speakermode, numrawspeakers); }
ZIRK_RESULT System::getSoftwareFormat(int *samplerate, ZIRK_SPEAKERMODE *speakermode, int *numrawspeakers)
{ return callUnlocked<&SystemI::getSoftwareFormat>(this, samplerate, speakermode, numrawspeakers); }
ZIRK_RESULT System::setDSPBufferSize(unsigned int bufferlength, int numbuffers)
{ return callUnlocked<&SystemI::setDSPBufferSize>(this, bufferlength, numbuffers); }
ZIRK_RESULT System::getDSPBufferSize(unsigned int *bufferlength, int *numbuffers)
{ return callUnlocked<&SystemI::getDSPBufferSize>(this, bufferlength, numbuffers); }
ZIRK_RESULT System::setStreamBufferSize(unsigned int filebuffersize, ZIRK_TIMEUNIT filebuffersizetype)
{ return call<&SystemI::setStreamBufferSize>(this, filebuffersize, filebuffersizetype); }
ZIRK_RESULT System::getStreamBufferSize(unsigned int *filebuffersize, ZIRK_TIMEUNIT *filebuffersizetype)
{ return call<&SystemI::getStreamBufferSize>(this, filebuffersize, filebuffersizetype); }
ZIRK_RESULT System::setAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings)
{ return call<&SystemI::setAdvancedSettings>(this, settings); }
ZIRK_RESULT System::getAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings)
{ return call<&SystemI::getAdvancedSettings>(this, settings); }
ZIRK_RESULT System::setFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                                  ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek,
                                  ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread,
                                  ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel, int blockalign)
{ return call<&SystemI::setFileSystem>(this, useropen, userclose, userread, userseek, userasyncread, userasynccancel,
                                       blockalign); }
ZIRK_RESULT System::attachFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                                     ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek)
{ return call<&SystemI::attachFileSystem>(this, useropen, userclose, userread, userseek); }
ZIRK_RESULT System::setNetworkProxy(const char *proxy) { return call<&SystemI::setNetworkProxy>(this, hidden(proxy)); }
ZIRK_RESULT System::getNetworkProxy(char *proxy, int proxylen)
{ return call<&SystemI::getNetworkProxy>(this, hidden(proxy), proxylen); }
ZIRK_RESULT System::setNetworkTimeout(int timeoutms) { return call<&SystemI::setNetworkTimeout>(this, timeoutms); }
ZIRK_RESULT System::getNetworkTimeout(int *timeoutms) { return call<&SystemI::getNetworkTimeout>(this, timeoutms); }
ZIRK_RESULT System::setCallback(ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE callbackmask)
{ return callUnlocked<&SystemI::setCallback>(this, callback, callbackmask); }
ZIRK_RESULT System::setUserData(void *userdata) { return callUnlocked<&SystemI::setUserData>(this, userdata); }
ZIRK_RESULT System::getUserData(void **userdata) { return callUnlocked<&SystemI::getUserData>(this, userdata); }

ZIRK_RESULT System::getCPUUsage(ZIRK_CPU_USAGE *usage) { return callUnlocked<&SystemI::getCPUUsage>(this, usage); }
ZIRK_RESULT System::getFileUsage(int64_t *samplebytesread, int64_t *streambytesread, int64_t *otherbytesread)
{ return callUnlocked<&SystemI::getFileUsage>(this, samplebytesread, streambytesread, otherbytesread); }

// Counting the real channels needs the API lock. The number of all playing channels is known without counting.
ZIRK_RESULT System::getChannelsPlaying(int *channels, int *realchannels)
{
    return realchannels ? call<&SystemI::getChannelsPlaying>(this, channels, realchannels)
                        : callUnlocked<&SystemI::getChannelsPlaying>(this, channels, realchannels);
}

ZIRK_RESULT System::setPluginPath(const char *path) { return call<&SystemI::setPluginPath>(this, path); }
ZIRK_RESULT System::loadPlugin(const char *filename, unsigned int *handle, unsigned int priority)
{ return call<&SystemI::loadPlugin>(this, filename, handle, priority); }
ZIRK_RESULT System::unloadPlugin(unsigned int handle) { return call<&SystemI::unloadPlugin>(this, handle); }
ZIRK_RESULT System::getNumNestedPlugins(unsigned int handle, int *count)
{ return call<&SystemI::getNumNestedPlugins>(this, handle, count); }
ZIRK_RESULT System::getNestedPlugin(unsigned int handle, int index, unsigned int *nestedhandle)
{ return call<&SystemI::getNestedPlugin>(this, handle, index, nestedhandle); }
ZIRK_RESULT System::getNumPlugins(ZIRK_PLUGINTYPE plugintype, int *numplugins)
{ return call<&SystemI::getNumPlugins>(this, plugintype, numplugins); }
ZIRK_RESULT System::getPluginHandle(ZIRK_PLUGINTYPE plugintype, int index, unsigned int *handle)
{ return call<&SystemI::getPluginHandle>(this, plugintype, index, handle); }
ZIRK_RESULT System::getPluginInfo(unsigned int handle, ZIRK_PLUGINTYPE *plugintype, char *name, int namelen,
                                  unsigned int *version)
{ return call<&SystemI::getPluginInfo>(this, handle, plugintype, name, namelen, version); }
ZIRK_RESULT System::registerCodec(ZIRK_CODEC_DESCRIPTION *description, unsigned int *handle, unsigned int priority)
{ return call<&SystemI::registerCodec>(this, description, handle, priority); }
ZIRK_RESULT System::registerDSP(const ZIRK_DSP_DESCRIPTION *description, unsigned int *handle)
{ return call<&SystemI::registerDSP>(this, description, handle); }
ZIRK_RESULT System::registerOutput(const ZIRK_OUTPUT_DESCRIPTION *description, unsigned int *handle)
{ return call<&SystemI::registerOutput>(this, description, handle); }
ZIRK_RESULT System::getDSPInfoByPlugin(unsigned int handle, const ZIRK_DSP_DESCRIPTION **description)
{ return call<&SystemI::getDSPInfoByPlugin>(this, handle, description); }
ZIRK_RESULT System::createDSPByPlugin(unsigned int handle, DSP **dsp)
{ return call<&SystemI::createDSPByPlugin>(this, handle, NewUnit{dsp}); }

ZIRK_RESULT System::createSound(const char *name_or_data, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo, Sound **sound)
{ return callUnlocked<&SystemI::createSound>(this, SoundSource{name_or_data, mode}, mode, exinfo, sound); }
ZIRK_RESULT System::createStream(const char *name_or_data, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo,
                                 Sound **sound)
{ return callUnlocked<&SystemI::createStream>(this, SoundSource{name_or_data, mode}, mode, exinfo, sound); }
ZIRK_RESULT System::createDSP(const ZIRK_DSP_DESCRIPTION *description, DSP **dsp)
{ return call<overload<ZIRK_RESULT(const ZIRK_DSP_DESCRIPTION *, DSPI **)>(&SystemI::createDSP)>(this, description,
                                   NewUnit{dsp}); }
ZIRK_RESULT System::createDSPByType(ZIRK_DSP_TYPE type, DSP **dsp)
{ return call<&SystemI::createDSPByType>(this, type, NewUnit{dsp}); }
ZIRK_RESULT System::getDSPInfoByType(ZIRK_DSP_TYPE type, const ZIRK_DSP_DESCRIPTION **description)
{ return call<&SystemI::getDSPInfoByType>(this, type, description); }
ZIRK_RESULT System::createDSPConnection(ZIRK_DSPCONNECTION_TYPE type, DSPConnection **connection)
{ return call<&SystemI::createDSPConnection>(this, type, connection); }
ZIRK_RESULT System::createChannelGroup(const char *name, ChannelGroup **channelgroup)
{ return call<&SystemI::createChannelGroup>(this, name, channelgroup); }
ZIRK_RESULT System::createSoundGroup(const char *name, SoundGroup **soundgroup)
{ return call<&SystemI::createSoundGroup>(this, name, soundgroup); }
ZIRK_RESULT System::createReverb3D(Reverb3D **reverb) { return call<&SystemI::createReverb3D>(this, reverb); }
ZIRK_RESULT System::createGeometry(int maxpolygons, int maxvertices, Geometry **geometry)
{ return call<&SystemI::createGeometry>(this, maxpolygons, maxvertices, geometry); }
ZIRK_RESULT System::loadGeometry(const void *data, int datasize, Geometry **geometry)
{ return call<&SystemI::loadGeometry>(this, data, datasize, geometry); }

ZIRK_RESULT System::playSound(Sound *sound, ChannelGroup *channelgroup, bool paused, Channel **channel)
{ return call<&SystemI::playSound>(this, sound, channelgroup, paused, channel); }
ZIRK_RESULT System::playDSP(DSP *dsp, ChannelGroup *channelgroup, bool paused, Channel **channel)
{ return call<&SystemI::playDSP>(this, dsp, channelgroup, paused, channel); }
ZIRK_RESULT System::getChannel(int channelid, Channel **channel)
{ return call<&SystemI::getChannel>(this, channelid, channel); }
ZIRK_RESULT System::getMasterChannelGroup(ChannelGroup **channelgroup)
{ return callUnlocked<&SystemI::getMasterChannelGroup>(this, channelgroup); }
ZIRK_RESULT System::getMasterSoundGroup(SoundGroup **soundgroup)
{ return call<&SystemI::getMasterSoundGroup>(this, soundgroup); }
ZIRK_RESULT System::attachChannelGroupToPort(ZIRK_PORT_TYPE porttype, uint64_t portindex, ChannelGroup *channelgroup,
                                             bool passthru)
{ return call<&SystemI::attachChannelGroupToPort>(this, porttype, portindex, channelgroup, hidden(passthru)); }
ZIRK_RESULT System::detachChannelGroupFromPort(ChannelGroup *channelgroup)
{ return call<&SystemI::detachChannelGroupFromPort>(this, channelgroup); }

ZIRK_RESULT System::set3DSettings(float dopplerscale, float distancefactor, float rolloffscale)
{ return call<&SystemI::set3DSettings>(this, dopplerscale, distancefactor, rolloffscale); }
ZIRK_RESULT System::get3DSettings(float *dopplerscale, float *distancefactor, float *rolloffscale)
{ return call<&SystemI::get3DSettings>(this, dopplerscale, distancefactor, rolloffscale); }
ZIRK_RESULT System::set3DNumListeners(int numlisteners)
{ return call<&SystemI::set3DNumListeners>(this, numlisteners); }
ZIRK_RESULT System::get3DNumListeners(int *numlisteners)
{ return call<getMember<&SystemI::mNumListeners>>(this, numlisteners); }
ZIRK_RESULT System::set3DListenerAttributes(int listener, const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel,
                                            const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up)
{ return call<&SystemI::set3DListenerAttributes>(this, listener, pos, vel, forward, up); }
ZIRK_RESULT System::get3DListenerAttributes(int listener, ZIRK_VECTOR *pos, ZIRK_VECTOR *vel, ZIRK_VECTOR *forward,
                                            ZIRK_VECTOR *up)
{ return call<&SystemI::get3DListenerAttributes>(this, listener, pos, vel, forward, up); }
ZIRK_RESULT System::set3DRolloffCallback(ZIRK_3D_ROLLOFF_CALLBACK callback)
{ return call<&SystemI::set3DRolloffCallback>(this, callback); }
ZIRK_RESULT System::setReverbProperties(int instance, const ZIRK_REVERB_PROPERTIES *prop)
{ return call<&SystemI::setReverbProperties>(this, instance, prop); }
ZIRK_RESULT System::getReverbProperties(int instance, ZIRK_REVERB_PROPERTIES *prop)
{ return call<&SystemI::getReverbProperties>(this, instance, prop); }
ZIRK_RESULT System::setGeometrySettings(float maxworldsize)
{ return call<&SystemI::setGeometrySettings>(this, maxworldsize); }
ZIRK_RESULT System::getGeometrySettings(float *maxworldsize)
{ return call<&SystemI::getGeometrySettings>(this, maxworldsize); }
ZIRK_RESULT System::getGeometryOcclusion(const ZIRK_VECTOR *listener, const ZIRK_VECTOR *source, float *direct,
                                         float *reverb)
{ return call<&SystemI::getGeometryOcclusion>(this, listener, source, direct, reverb); }

ZIRK_RESULT System::setSpeakerPosition(ZIRK_SPEAKER speaker, float x, float y, bool active)
{ return call<&SystemI::setSpeakerPosition>(this, speaker, x, y, active); }
ZIRK_RESULT System::getSpeakerPosition(ZIRK_SPEAKER speaker, float *x, float *y, bool *active)
{ return call<&SystemI::getSpeakerPosition>(this, speaker, x, y, active); }
ZIRK_RESULT System::getSpeakerModeChannels(ZIRK_SPEAKERMODE mode, int *channels)
{ return call<&SystemI::getSpeakerModeChannels>(this, hidden(mode), hidden(channels)); }
ZIRK_RESULT System::getDefaultMixMatrix(ZIRK_SPEAKERMODE sourcespeakermode, ZIRK_SPEAKERMODE targetspeakermode,
                                        float *matrix, int matrixhop)
{ return call<&SystemI::getDefaultMixMatrix>(this, hidden(sourcespeakermode), hidden(targetspeakermode), hidden(matrix),
                                             hidden(matrixhop)); }

ZIRK_RESULT System::getRecordNumDrivers(int *numdrivers, int *numconnected)
{ return call<&SystemI::getRecordNumDrivers>(this, numdrivers, numconnected); }
ZIRK_RESULT System::getRecordDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                                        ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, unsigned int *state)
{ return call<&SystemI::getRecordDriverInfo>(this, id, name, namelen, guid, systemrate, speakermode,
                                             speakermodechannels, state); }
ZIRK_RESULT System::getRecordPosition(int id, unsigned int *position)
{ return call<&SystemI::getRecordPosition>(this, id, position); }
ZIRK_RESULT System::recordStart(int id, Sound *sound, bool loop)
{ return call<&SystemI::recordStart>(this, id, sound, hidden(0u), loop, hidden(0.0f)); }
ZIRK_RESULT System::recordStop(int id) { return call<&SystemI::recordStop>(this, id); }
ZIRK_RESULT System::isRecording(int id, bool *recording) { return call<&SystemI::isRecording>(this, id, recording); }
