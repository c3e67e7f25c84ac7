// One engine: the object behind a host's System handle. It creates all other objects, owns the output, the channels and
// the memory pools of the DSP graph, and updates them when the host calls System::update.
//
// As in the public headers, a driver is one of the devices on which an output can play, and a record driver is one of
// the devices from which it can record. A port is an additional destination of an output, such as a controller's
// speaker.
//
// Each concern has a file of its own: systemi.cpp (creation, init and close), _update, _play (which sound gets a
// channel), _settings, _driver (output and device), _record, _port, _channel (groups and listeners), _world (reverbs
// and geometry), _speaker, _dsp, _fft, _services (functions that units may call), _sound, _plugins.
#pragma once
#include "core/systemcore.h"
#include "core/threadsafe.h"
#include "dsp/pan.h"
#include "effect/fft.h"
#include "output/outputsearch.h"

class DSPConnectionI;
class File;
class PluginFactory;
class Profile;
class ProfileDsp;
struct OutputDescription;
struct RecordInfo;
struct ZIRK_CODEC_DESCRIPTION;
struct ZIRK_CODEC_DESCRIPTION_EX;
struct ZIRK_CREATESOUNDEXINFO;
struct ZIRK_OUTPUT_DESCRIPTION;

constexpr uint32_t ZIRK_BUILD_NUMBER = 160365;
constexpr int MAX_CHANNELS = 4095;

// A recording device. A lost device stays in the list until the system closes, so that the others keep their index.
struct RecordDriver
{
    char mName[256] = {};
    uint32_t mOutputIndex = 0; // index of the device in the output's own device list
    int mSystemRate = 0;
    int mSpeakerModeChannels = 0;
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    uint32_t mState = 0; // ZIRK_RECORD_DRIVER_* flags
    ZIRK_GUID mGuid = {};

    enum RecordingState
    {
        STOPPED,
        STARTING, // the device is being opened; meanwhile, other threads may stop the recording
        RUNNING,
        INTERRUPTED, // the output was stopped; the recording continues when an output plays again
        LOST         // the recording has ended because the device has failed
    };
    bool isRecording() const { return mRecordingState == RUNNING; }
    // Both members are changed by SystemI::setRecording(). In the states STOPPED and LOST, mRecordInfo is null.
    RecordingState mRecordingState = STOPPED;
    RecordInfo *mRecordInfo = nullptr;
};

class SystemI final : public SystemCore
{
public:
    SystemI();
    ~SystemI() override;

    // Checks the handle with which the host has called an exported method. If `scope` is not null, also takes the API
    // lock until the end of this scope.
    static ZIRK_RESULT validate(const void *handle, SystemI **system, SystemLockScope *scope);

    // --- Create, init and close: systemi.cpp
    // Must be called once, before all other functions. `slot` is the index of the system in the process's table of
    // systems.
    ZIRK_RESULT prepare(uint32_t slot);
    ZIRK_RESULT init(int maxchannels, unsigned int flags, void *extradriverdata);
    ZIRK_RESULT close();
    // Frees the object.
    ZIRK_RESULT release();
    ZIRK_RESULT getVersion(unsigned int *version, unsigned int *buildnumber);
    ZIRK_RESULT mixerSuspend();
    ZIRK_RESULT mixerResume();
    ZIRK_RESULT createSoundGroup(const char *name, SoundGroupI *&soundgroup);
    ZIRK_RESULT getMasterSoundGroup(SoundGroupI *&soundgroup);

    // --- The regular work of System::update and of the stream thread: systemi_update.cpp
    ZIRK_RESULT update() override;
    // Does the work of update(). Devices that were added or removed are only handled if `updateDevices` is true.
    ZIRK_RESULT updateInternal(bool updateDevices);
    ZIRK_RESULT update3DReverbs() override;
    // Refills the ring buffers of all streams. `waitsForBusyStreams` says what happens to a stream on which another
    // thread is working: true waits for that thread, false skips the stream.
    ZIRK_RESULT refillStreams(bool waitsForBusyStreams);

    // --- Channels: systemi_play.cpp
    ZIRK_RESULT playSound(SoundI *sound, ChannelGroupI *channelgroup, bool paused, ZIRK_CHANNEL **channel);
    ZIRK_RESULT playDSP(DSPI *dsp, ChannelGroupI *channelgroup, bool paused, ZIRK_CHANNEL **channel);
    ZIRK_RESULT getChannel(int channelid, ZIRK_CHANNEL *&channel);
    // Makes sure that a free channel exists. If the channel `index` is playing, stops it. -1 means any channel: if none
    // is free, the least important one is stopped.
    ZIRK_RESULT ensureFreeChannel(int index);
    // Moves a free channel to the playing ones: the channel `index`, or any if `index` is -1. Call ensureFreeChannel()
    // first.
    ChannelI *getFreeChannel(int index);
    ZIRK_RESULT getChannelsPlaying(int *channels, int *realchannels) override;

    // --- Settings and statistics: systemi_settings.cpp
    ZIRK_RESULT setSoftwareChannels(int numsoftwarechannels);
    ZIRK_RESULT setSoftwareFormat(int samplerate, ZIRK_SPEAKERMODE speakermode, int numrawspeakers);
    ZIRK_RESULT getSoftwareFormat(int *samplerate, ZIRK_SPEAKERMODE *speakermode, int *numrawspeakers);
    ZIRK_RESULT setDSPBufferSize(unsigned int bufferlength, int numbuffers);
    ZIRK_RESULT setStreamBufferSize(unsigned int size, unsigned int unit);
    ZIRK_RESULT getStreamBufferSize(unsigned int *size, unsigned int *unit);
    ZIRK_RESULT setAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings);
    ZIRK_RESULT getAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings);
    ZIRK_RESULT setFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                              ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek,
                              ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread,
                              ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel, int blockalign);
    ZIRK_RESULT attachFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                                 ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek);
    ZIRK_RESULT setNetworkProxy(const char *proxy);
    ZIRK_RESULT getNetworkProxy(char *proxy, int proxylen);
    ZIRK_RESULT setNetworkTimeout(int timeout);
    ZIRK_RESULT getNetworkTimeout(int *timeout);
    ZIRK_RESULT setCallback(ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE callbackmask);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void *&userdata);
    ZIRK_RESULT getCPUUsage(ZIRK_CPU_USAGE &usage);
    ZIRK_RESULT getFileUsage(int64_t *sampleBytesRead, int64_t *streamBytesRead, int64_t *otherBytesRead);

    // --- Ports: systemi_port.cpp
    // `passThru`: whether the group is also heard in the main mix.
    ZIRK_RESULT attachChannelGroupToPort(ZIRK_PORT_TYPE portType, uint64_t portIndex, ChannelGroupI *channelgroup,
                                         bool passThru);
    ZIRK_RESULT detachChannelGroupFromPort(ChannelGroupI *channelgroup) override;

    // --- Output and driver: systemi_driver.cpp
    ZIRK_RESULT setOutput(ZIRK_OUTPUTTYPE output);
    ZIRK_RESULT getOutput(ZIRK_OUTPUTTYPE &output);
    ZIRK_RESULT setOutputByPlugin(unsigned int handle);
    ZIRK_RESULT getOutputHandle(void *&handle);
    ZIRK_RESULT getNumDrivers(int &numdrivers);
    ZIRK_RESULT getDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                              ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels);
    ZIRK_RESULT setDriver(int driver);
    ZIRK_RESULT getDriver(int &driver);

    // --- Recording: systemi_record.cpp
    ZIRK_RESULT getRecordNumDrivers(int *numdrivers, int *numconnected);
    ZIRK_RESULT getRecordDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                                    ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, unsigned int *state);
    ZIRK_RESULT getRecordPosition(int id, unsigned int &position);
    // Starts a recording. `rate` is its sample rate in Hz; 0 means the default frequency of the sound.
    ZIRK_RESULT recordStart(int id, SoundI *sound, unsigned int startPosition, bool loop, float rate);
    ZIRK_RESULT recordStop(int id);
    ZIRK_RESULT isRecording(int id, bool &recording);
    ZIRK_RESULT updateRecordings() override;

    // --- Groups and listeners: systemi_channel.cpp
    ZIRK_RESULT createChannelGroup(const char *name, ChannelGroupI *&channelgroup);
    ZIRK_RESULT getMasterChannelGroup(ChannelGroupI *&channelgroup);
    ZIRK_RESULT getHeadUnit(DSPI **unit) override;
    ZIRK_RESULT set3DSettings(float dopplerscale, float distancefactor, float rolloffscale);
    ZIRK_RESULT get3DSettings(float *dopplerscale, float *distancefactor, float *rolloffscale);
    ZIRK_RESULT set3DNumListeners(int numlisteners);
    ZIRK_RESULT set3DListenerAttributes(int listener, const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel,
                                        const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up);
    ZIRK_RESULT set3DRolloffCallback(ZIRK_3D_ROLLOFF_CALLBACK callback);

    // --- Reverbs and geometry: systemi_world.cpp
    ZIRK_RESULT setReverbProperties(int instance, const ZIRK_REVERB_PROPERTIES *prop);
    ZIRK_RESULT getReverbProperties(int instance, ZIRK_REVERB_PROPERTIES &properties);
    ZIRK_RESULT createReverb3D(ReverbI **reverb);
    ZIRK_RESULT createGeometry(int maxpolygons, int maxvertices, GeometryI *&geometry);
    ZIRK_RESULT loadGeometry(const void *data, int datasize, GeometryI *&geometry);
    ZIRK_RESULT setGeometrySettings(float maxworldsize);
    ZIRK_RESULT getGeometrySettings(float &maxworldsize);
    ZIRK_RESULT getGeometryOcclusion(const ZIRK_VECTOR &listener, const ZIRK_VECTOR &source, float *direct,
                                     float *reverb);
    // Sets the properties of a reverb unit; null removes the unit. `isZoneBlend` is true if the properties are a blend
    // of those of the 3D reverb zones (ReverbI), and false if the host has set them.
    ZIRK_RESULT setReverbPropertiesInternal(int instance, const ZIRK_REVERB_PROPERTIES *properties, bool isZoneBlend);
    // Connects all channels and groups to a reverb unit that was created, or disconnects them from one that was
    // removed.
    ZIRK_RESULT updateReverbConnections(int instance);
    // Starts the fade-out of a reverb unit. freeFadedReverb() frees the unit later.
    ZIRK_RESULT releaseReverb(int instance);
    ZIRK_RESULT freeFadedReverb(int instance);
    ZIRK_RESULT releaseReverbsAndGeometry();

    // --- Speakers: systemi_speaker.cpp
    ZIRK_RESULT setSpeakerMode(ZIRK_SPEAKERMODE speakermode, int rawSpeakers);
    ZIRK_RESULT setSpeakerPosition(ZIRK_SPEAKER speaker, float x, float y, bool active);
    ZIRK_RESULT getSpeakerPosition(ZIRK_SPEAKER speaker, float *x, float *y, bool *active);
    ZIRK_RESULT initSpeakerLayouts();
    ZIRK_RESULT getChannelLayout(ZIRK_SPEAKERMODE mode, const Pan **layout) override;
    // Gets the gains with which a signal of one speaker mode is mixed to another mode. `matrixHop` is the number of
    // floats from one row of the matrix to the next; 0 means the number of source channels.
    ZIRK_RESULT getDefaultMixMatrix(ZIRK_SPEAKERMODE sourceSpeakerMode, ZIRK_SPEAKERMODE targetSpeakerMode,
                                    float *matrix, int matrixHop);

    // Creates a link to a profiler tool (see profile/profile.h), and connects to the tool. The other kind of link,
    // which init() creates, waits until a tool connects. The engine doesn't call this function: it is exported for
    // other libraries that are built with the engine's internal headers.
    ZIRK_EXPORT ZIRK_RESULT createClientProfile();

    // --- Units, connections, codec pools: systemi_dsp.cpp
    ZIRK_RESULT stopDSP(DSPI *unit) override;
    ZIRK_RESULT createDSPConnection(ZIRK_DSPCONNECTION_TYPE type, DSPConnectionI **connection);
    // Creates the pool of source units for a kind of codec, unless the pool exists. `type` is the CodecKind, and
    // `count` the number of units. Their decoders have memory for `maxChannels` channels.
    ZIRK_RESULT DSPCodecPoolRegister(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int count,
                                     int maxChannels);
    ZIRK_RESULT releaseDSPCodecPool(int type);

    // --- Transforms that units share: systemi_fft.cpp
    ZIRK_RESULT getFFT(int length, FFT **fft) override;
    void releaseFFTs();

    // --- Sounds and files: systemi_sound.cpp
    ZIRK_RESULT createSound(const char *nameOrData, unsigned int mode, const ZIRK_CREATESOUNDEXINFO *exinfo,
                            SoundI **sound);
    ZIRK_RESULT createStream(const char *nameOrData, unsigned int mode, const ZIRK_CREATESOUNDEXINFO *exinfo,
                             SoundI **sound);
    ZIRK_RESULT createSoundInternal(const char *nameOrData, uint32_t mode, uint32_t streamBufferSize,
                                    uint32_t streamBufferUnit, ZIRK_CREATESOUNDEXINFO *exinfo, SoundI **sound) override;
    // Creates the file for a name: in the host's file system, on the network or on the disk. `info` may be null. This
    // function and createMemoryFile() are exported, so that other libraries can read files like the engine.
    ZIRK_EXPORT ZIRK_RESULT createDiskFile(const char *name, const ZIRK_CREATESOUNDEXINFO *info, File **file,
                                           bool *isNetwork) override;
    ZIRK_EXPORT ZIRK_RESULT createMemoryFile(File **file);
    ZIRK_RESULT stopSound(SoundI *sound) override;
    // Whether a background thread is opening a sound from this data of the host. See SoundI::mHostData.
    bool isOpeningFrom(const void *hostData);

    // --- Plugins: systemi_plugins.cpp
    // Registers the built-in outputs, codecs and units, once.
    ZIRK_RESULT initPlugins();
    ZIRK_RESULT setPluginPath(const char *path);
    ZIRK_RESULT loadPlugin(const char *filename, unsigned int *handle, unsigned int priority);
    ZIRK_RESULT unloadPlugin(unsigned int handle);
    ZIRK_RESULT getNumNestedPlugins(unsigned int handle, int *count);
    ZIRK_RESULT getNestedPlugin(unsigned int handle, int index, unsigned int *nestedhandle);
    ZIRK_RESULT getNumPlugins(ZIRK_PLUGINTYPE plugintype, int *numplugins);
    ZIRK_RESULT getPluginHandle(ZIRK_PLUGINTYPE plugintype, int index, unsigned int *handle);
    ZIRK_RESULT getPluginInfo(unsigned int handle, ZIRK_PLUGINTYPE *plugintype, char *name, int namelen,
                              unsigned int *version);
    ZIRK_RESULT registerCodec(const ZIRK_CODEC_DESCRIPTION *description, unsigned int *handle, unsigned int priority);
    ZIRK_RESULT registerDSP(const ZIRK_DSP_DESCRIPTION *description, unsigned int *handle);
    ZIRK_RESULT registerOutput(const ZIRK_OUTPUT_DESCRIPTION *description, unsigned int *handle);
    ZIRK_RESULT getDSPInfoByPlugin(unsigned int handle, const ZIRK_DSP_DESCRIPTION **description);
    ZIRK_RESULT getDSPInfoByType(ZIRK_DSP_TYPE type, const ZIRK_DSP_DESCRIPTION **description);
    ZIRK_RESULT createDSPByPlugin(unsigned int handle, DSPI **dsp);
    ZIRK_RESULT createDSPByType(ZIRK_DSP_TYPE type, DSPI **dsp) override;
    ZIRK_RESULT createDSP(const ZIRK_DSP_DESCRIPTION *description, DSPI **dsp);
    ZIRK_RESULT createDSP(const DSPRegistration *registration, const ZIRK_DSP_DESCRIPTION *description, DSPI **unit,
                          bool allocates = true) override;
    void onPluginDSPFreed(uint32_t handle) override;
    ZIRK_RESULT notifyMixStage(int stage) override;
    void passGraphToProfiler(DSPI *head) override;

    int mOutputType = 0;        // the ZIRK_OUTPUTTYPE of mOutput
    uint32_t mOutputHandle = 0; // the plugin handle of mOutput
    PluginFactory *mPluginFactory = nullptr;
    char mPluginPath[256] = {};
    Profile *mProfile = nullptr; // the link to profiler tools; null unless the host has enabled profiling

    // Must be called after a stream was added to the list of streams. The caller must hold CRIT_STREAM_LIST.
    void wakeStreamThread()
    {
        mHasStreams = true;
        mHasStreams.notify_one();
    }

private:
    // --- Private functions. Those that are not explained here are explained in the .cpp files.
    ZIRK_RESULT initInternal(int maxchannels, void *extradriverdata);
    ZIRK_RESULT initOutput(void *extradriverdata);
    ZIRK_RESULT initChannels(int maxchannels);
    ZIRK_RESULT initCodecPools();
    ZIRK_RESULT startProfilerLink();
    // Fails if the mixer is suspended. `function` is the name of the calling function, for the log.
    ZIRK_RESULT refuseCloseWhileSuspended(const char *function);
    ZIRK_RESULT closeInternal(bool hasInitFailed);
    ZIRK_RESULT releaseHostUnits();
    void freeChannels();
    ZIRK_RESULT closePools(); // frees the memory pools and lists of the mixer
    ZIRK_RESULT closePool(MemPool &pool, const char *name);
    ZIRK_RESULT releasePlugins();

    int elapsedMsSinceLastUpdate();
    ZIRK_RESULT updateGroups(int elapsedMs);
    ZIRK_RESULT updateChannels(int elapsedMs);
    ZIRK_RESULT updateSoundGroups(int elapsedMs);
    void updateMetering();
    void passPendingParametersToMixer();
    static ZIRK_RESULT streamThread(void *system);
    static ZIRK_RESULT streamHelper(void *system); // the function of the threads in mStreamHelper
    ZIRK_RESULT refillStreamsAndMeasureTime();     // measures the time with mStreamMeter
    void markFinishedStreams();
    void waitForStreamSeeks();
    void waitForFileRead();

    ZIRK_RESULT applySoundGroupLimit(const SoundI &played, int *channelToReplace, bool *startMuted);

    // When the host chooses an output, setRequestedOutput() stores the choice and calls setOutputInternal(). After
    // init, setOutputInternal() calls switchToOutput(), which opens the new output while the current one still plays.
    // replaceOutput() then closes the current output and starts the new one.
    //
    // `type` is a ZIRK_OUTPUTTYPE, and `handle` the handle of a plugin. If `handle` is not 0, `type` is ignored.
    ZIRK_RESULT setOutputInternal(int type, uint32_t handle);
    ZIRK_RESULT setRequestedOutput(int type, uint32_t handle);
    ZIRK_RESULT refuseOutputChangeWhileSuspended() const;
    ZIRK_RESULT findOutput(int type, uint32_t handle, const OutputDescription **description);
    ZIRK_RESULT switchToSilentOutput(ZIRK_RESULT failure);
    ZIRK_RESULT switchToOutput(Owned<Output> output, int driver, const ZIRK_GUID &guid);
    ZIRK_RESULT openOutput(Output &output, int driver, const ZIRK_GUID &guid);
    ZIRK_RESULT replaceOutput(Owned<Output> output);
    void releaseOutput();
    ZIRK_RESULT connectOutput();
    ZIRK_RESULT disconnectOutput(); // frees what connectOutput() has created between the mixer and the output
    ZIRK_RESULT createOutputRingBuffer(int numBlocks, int additionalBlocks);
    void releaseOutputRingBuffer();

    ZIRK_RESULT startDriver(int driver);
    ZIRK_RESULT startOpenedDriver();
    ZIRK_RESULT stopDriver();
    ZIRK_RESULT restartDriver();
    ZIRK_RESULT setDriverInternal(int driver);
    void ensureSelectedDriverExists();
    ZIRK_RESULT readDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                               ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels);
    static void setMissingFormatValues(int *rate, ZIRK_SPEAKERMODE *mode, int *channels, ZIRK_SPEAKERMODE defaultMode);
    // updateDriver(true) runs in each System::update, and may change the driver. Before the host reads the list of
    // drivers, updateDriverList() calls updateDriver(false), which only refreshes this list.
    ZIRK_RESULT updateDriverList();
    ZIRK_RESULT updateDriver(bool isInUpdate);
    ZIRK_RESULT detectDeviceListChange(bool isInUpdate);
    // Whether a search for devices must start now. An urgent search always starts. Other searches only start while the
    // silent output plays, and at most once in mSearchIntervalMs.
    bool isSearchDue(bool isUrgent);
    ZIRK_RESULT handleDeviceListChange();
    const OutputDescription &requestedOutput();
    ZIRK_RESULT searchDevices(const OutputDescription &requested);
    ZIRK_RESULT applySearchResult();
    ZIRK_RESULT waitForDevice();
    ZIRK_RESULT refreshDeviceList();
    ZIRK_RESULT refreshDevicesWithoutAPILock();

    ZIRK_RESULT openPort(ZIRK_PORT_TYPE type, uint64_t index, OutputPort **port);
    ZIRK_RESULT releasePort(OutputPort *port);
    ZIRK_RESULT createSoundInBackground(const char *nameOrData, uint32_t mode, const ZIRK_CREATESOUNDEXINFO *info,
                                        SoundGroupI *group, SoundI **sound);

    // --- Recording: systemi_record.cpp
    // Updates mRecordDrivers, the list of recording devices, from the output. If `mayWait` is true, the first call
    // waits until the output has found its recording devices.
    ZIRK_RESULT updateRecordCache(bool mayWait);
    ZIRK_RESULT enumerateRecordDrivers(int count);
    // Updates the list of recording devices, and fails if the list has no device `id`. `function` is the name of the
    // calling function, for the log.
    ZIRK_RESULT checkRecordDriver(int id, const char *function);
    RecordInfo *setRecording(RecordDriver &driver, RecordDriver::RecordingState state, RecordInfo *info = nullptr);
    // If `continuesLater` is true, restartRecordings() can continue the recording.
    ZIRK_RESULT stopRecording(RecordDriver &driver, bool continuesLater = false);
    ZIRK_RESULT stopRecordingsInto(const SoundI *sound);
    // Called in each update: stops the recordings whose sound is full or whose device has failed. If `updateDevices` is
    // true, also tells the host of new and lost devices.
    ZIRK_RESULT finishRecordings(bool updateDevices);
    ZIRK_RESULT setRecordingsSuspended(bool suspend); // tells the output to pause or continue all recordings
    // saveRecordings() stops all recordings before the driver is restarted. After the restart, restartRecordings()
    // continues the recordings whose device still exists.
    ZIRK_RESULT saveRecordings();
    void restartRecordings();
    // Stops all recordings and clears the list of devices.
    ZIRK_RESULT closeRecordings();

    ZIRK_RESULT createChannelGroupInternal(const char *name, ChannelGroupI **channelgroup);
    ZIRK_RESULT createReverb(int instance);
    ZIRK_RESULT createGeometryInternal(int maxPolygons, int maxVertices, const void *data, int size,
                                       GeometryI **geometry);

    ProfileDsp *mProfileDsp = nullptr; // gets a snapshot of the graph from the mixer
    std::atomic<bool> mMixerSuspended = false;
    Thread mStreamThread;
    Thread mStreamHelper[2];               // they refill streams while the stream thread waits for a slow file
    std::atomic<bool> mHasStreams = false; // guarded by CRIT_STREAM_LIST; the stream thread sleeps until this is true
    uint32_t mRefillRound = 0;             // guarded by CRIT_STREAM_LIST: number of calls of refillStreams(true)
    uint32_t mLastUpdateMs = 0;            // time of the last update; 0 before the first update with this output

    // The speaker mode that the host set before init; close restores it.
    ZIRK_SPEAKERMODE mHostSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    int mHostSpeakerModeChannels = 0;

    int mSelectedDriver = 0;
    ZIRK_GUID mSelectedDriverGuid; // all bytes are 0xFF while the GUID is not known
    // Type and plugin handle of the output that the host has chosen. While no device exists, the silent output plays
    // instead.
    int mRequestedOutputType = 0;
    uint32_t mRequestedOutputHandle = 0;
    uint32_t mLastDeviceCheckMs = 0;
    OutputSearch mSearch; // searches for devices in a background thread
    uint32_t mLastSearchStartMs = 0;
    uint32_t mSearchIntervalMs = 0;  // time between two searches while the silent output plays
    bool mNeedsRecordSearch = false; // the next update must search for recording devices
    // The values of Global::mDeviceListVersion at three moments.
    uint32_t mOutputListVersion = 0;   // when the output last refreshed its own list of devices
    uint32_t mSearchedListVersion = 0; // when the last search started
    uint32_t mHandledListVersion = 0;  // when an update last reacted to changed devices
    // stopDriver() runs one more update before it closes the output. This flag is true during that update. If a
    // callback in the update calls stopDriver() again, the inner call runs no further update.
    bool mIsStoppingDriver = false;

    float mMaxWorldSize = 1000;
    ZIRK_REVERB_PROPERTIES mReverbProperties[ZIRK_REVERB_MAXINSTANCES] = {}; // set by the host
    // True if the host has removed this reverb. Such a reverb is only heard inside 3D reverb zones (ReverbI).
    bool mReverbIsOff[ZIRK_REVERB_MAXINSTANCES] = {};
    bool mBlendsReverbs = false; // the reverb properties come from the 3D reverb zones (ReverbI), not from the host
    struct FadingReverb
    {
        DSPI *unit = nullptr;
        uint64_t startBlock = 0;               // mixer block in which the fade-out started
    } mFadingReverb[ZIRK_REVERB_MAXINSTANCES]; // reverbs that were switched off, and are still fading out

    Pan mSpeakerLayouts[ZIRK_SPEAKERMODE_MAX]; // the speaker layout of each ZIRK_SPEAKERMODE
    IntrusiveList<FFT> mFFTList;               // guarded by CRIT_FFT; one FFT for each size

    // Guarded by CRIT_RECORD, which the mixer also takes.
    DynamicArray<RecordDriver> mRecordDrivers;
    int mNumRecordDriversConnected = 0;      // the other devices in mRecordDrivers have been removed
    bool mHasRecordListChanged = false;      // the host must be told that recording devices were added or removed
    bool mHasWaitedForRecordDrivers = false; // only the first updateRecordCache(true) waits for the output's search
    uint32_t mLastRecordPollMs = 0;          // time when the devices were last queried; 0: must query them again
};
