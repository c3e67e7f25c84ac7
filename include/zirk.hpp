/* The engine as C++ classes.

       ZIRK::System *system;
       ZIRK_System_Create(&system, ZIRK_VERSION);
       system->init(512, ZIRK_INIT_NORMAL, nullptr);

       ZIRK::Sound *sound;
       system->createSound("drum.wav", ZIRK_DEFAULT, nullptr, &sound);
       system->playSound(sound, nullptr, false, nullptr);
       while (running)
           system->update();

       sound->release();
       system->release();

   The objects are handles: the engine makes them, and their release() ends them. Forget a handle then: the next object
   may get the same one, and a second release would end that. Only those of channels are never mistaken.

   Every method answers with a ZIRK_RESULT. Beside what is said at a method, any may answer ZIRK_ERR_BAD_HANDLE for an
   object that is gone, ZIRK_ERR_BAD_ARGUMENT for a value out of range or a null pointer that is needed,
   ZIRK_ERR_BAD_FLOAT for a NaN or infinite number, ZIRK_ERR_NO_MEMORY, and ZIRK_ERR_WRONG_THREAD inside a callback that
   must not wait. Pointers that receive a value may be null where a method gives several. Text is UTF-8, and so are the
   names of files: others give ZIRK_ERR_INTERNAL_FAULT, also for a file that has such a name.

   Any thread may call any method. But an object that is being released must not be in use elsewhere, and one thread
   creates and releases all systems. */
#ifndef ZIRK_HPP
#define ZIRK_HPP

#include "zirk.h"
#include "zirk_codec.h"
#include "zirk_common.h"
#include "zirk_dsp.h"
#include "zirk_output.h"
#include "zirk_units.h"

namespace ZIRK
{

/* One engine: an output, a mixer and everything that plays. Most programs need only one; a process can have 8 at a
   time. An object of one system can't be used with another one: ZIRK_ERR_BAD_ARGUMENT. */
class ZIRK_EXPORT System
{
public:
    /* --- Life --- */

    /* Opens the output and starts the mixer. `maxchannels`: how many channels can play at the same time, virtual
       (silent) ones included, up to 4095; setSoftwareChannels limits how many of them are mixed. `flags`: ZIRK_INIT_*
       values, combined with |. `extradriverdata`: the file name for the WAV writers, otherwise null. Without any sound
       device the engine runs in silence. Fails with ZIRK_ERR_AFTER_INIT if the system is already initialised. */
    ZIRK_RESULT init(int maxchannels, ZIRK_INITFLAGS flags, void *extradriverdata);
    /* Stops all sounds and closes the output. The settings stay, and you can call init again. Release the objects that
       you have created first. Outputs that mix in update (ZIRK_OUTPUTTYPE_*_NRT) mix two more blocks. Calls from other
       threads fail with ZIRK_ERR_NOT_INITIALISED in the meantime. Fails with ZIRK_ERR_WRONG_THREAD inside any
       callback. */
    ZIRK_RESULT close();
    /* Closes the system and frees it, together with the sounds and sound groups that still exist. Fails with
       ZIRK_ERR_WRONG_THREAD inside any callback. */
    ZIRK_RESULT release();
    /* Does the engine's regular work: call it once per frame of the game. It moves channels through the 3D world,
       decides which channels are heard, calls your callbacks, and mixes if the output does not run in real time. */
    ZIRK_RESULT update();
    /* Returns the version of the library, in the format of ZIRK_VERSION, and its build number. */
    ZIRK_RESULT getVersion(unsigned int *version, unsigned int *buildnumber = nullptr);
    /* Stops the mixer and the sound device, for example while the application is in the background. mixerResume starts
       both again, and all sounds continue where they were. Sounds that you start in between all begin at mixerResume.
       Note: close, release and setOutput fail while the mixer is suspended. Call mixerResume first, also before you
       quit. */
    ZIRK_RESULT mixerSuspend();
    ZIRK_RESULT mixerResume();
    /* Keeps the mixer from starting its next block until you call unlockDSP, so that all changes in between are heard
       at the same time. Be quick: other threads that call the engine wait. Call unlockDSP on the same thread, once for
       each lockDSP. */
    ZIRK_RESULT lockDSP();
    ZIRK_RESULT unlockDSP();

    /* --- Output and driver: where the sound goes --- */

    /* Chooses where the mixed sound goes. After init, playback moves to the new output. If the new output can't be
       started, the call fails and the old one plays on. Without any device there is silence until one is connected.
       After close, init starts the chosen output again. */
    ZIRK_RESULT setOutput(ZIRK_OUTPUTTYPE output);
    ZIRK_RESULT getOutput(ZIRK_OUTPUTTYPE *output);
    /* Chooses an output by the handle that loadPlugin or registerOutput returned. Everything else works as in
       setOutput. */
    ZIRK_RESULT setOutputByPlugin(unsigned int handle);
    ZIRK_RESULT getOutputByPlugin(unsigned int *handle);
    /* Returns the device object of an output plugin; its type depends on the plugin. Null for the built-in outputs. */
    ZIRK_RESULT getOutputHandle(void **handle);
    /* Returns the number of drivers. Drivers are the devices of the current output; driver 0 is the default device. */
    ZIRK_RESULT getNumDrivers(int *numdrivers);
    /* Returns the properties of a driver (device). `name` receives at most `namelen` bytes of UTF-8, terminator
       included. `guid` is always the same for the same device. `systemrate` is in Hz.
       Note: a sound server does not tell which speakers it has. It is reported as stereo, but plays every speaker mode
       that you choose with setSoftwareFormat. */
    ZIRK_RESULT getDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                              ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels);
    /* Chooses the driver (device) that plays; 0 is the default device. If the device can't be started, the call fails
       and the old one plays on. */
    ZIRK_RESULT setDriver(int driver);
    ZIRK_RESULT getDriver(int *driver);

    /* --- Settings: those that size the engine must come before init (ZIRK_ERR_AFTER_INIT) --- */

    /* Sets how many channels are mixed at the same time, 64 by default. If more can be heard, the most important ones
       are mixed. Paused, silent and not yet started channels don't count. All other channels play on silently, as
       virtual channels. A channel that starts or gets louder is mixed at once if it is now important enough. Fails with
       ZIRK_ERR_AFTER_INIT after init. */
    ZIRK_RESULT setSoftwareChannels(int numsoftwarechannels);
    ZIRK_RESULT getSoftwareChannels(int *numsoftwarechannels);
    /* Sets the format of the mixer. `samplerate`: 8000 to 192000 Hz, 48000 by default; 0 keeps the current rate.
       `speakermode`: by default ZIRK_SPEAKERMODE_DEFAULT, which takes the speakers that the device has at init, at
       least stereo, and keeps them. `numrawspeakers`: the number of channels, up to 32, for ZIRK_SPEAKERMODE_RAW only.
       Fails with ZIRK_ERR_AFTER_INIT after init.
       Note: if a device with more speakers may be connected later, choose its speaker mode here. Devices with fewer
       speakers get a downmix.
       Note: a mono mixer adds up both sides of a stereo sound, each with a gain of 0.71. A sound that is loud on both
       sides clips unless you turn it down. */
    ZIRK_RESULT setSoftwareFormat(int samplerate, ZIRK_SPEAKERMODE speakermode, int numrawspeakers);
    ZIRK_RESULT getSoftwareFormat(int *samplerate, ZIRK_SPEAKERMODE *speakermode, int *numrawspeakers);
    /* Sets the size of the mixer's buffer. `bufferlength`: frames per block, a multiple of 4, 512 by default.
       `numbuffers`: how many blocks the mixer may be ahead of the device, at least 2, 4 by default. Fewer and shorter
       blocks give a lower latency, but make underruns more likely. The convolution reverb needs a block size that is a
       power of two. Fails with ZIRK_ERR_AFTER_INIT after init. */
    ZIRK_RESULT setDSPBufferSize(unsigned int bufferlength, int numbuffers);
    ZIRK_RESULT getDSPBufferSize(unsigned int *bufferlength, int *numbuffers);
    /* Sets how much of its file each stream reads ahead, for streams that are opened from now on; 16384 raw bytes by
       default. `filebuffersizetype`: ZIRK_TIMEUNIT_MS, _PCM, _PCMBYTES or _RAWBYTES. */
    ZIRK_RESULT setStreamBufferSize(unsigned int filebuffersize, ZIRK_TIMEUNIT filebuffersizetype);
    ZIRK_RESULT getStreamBufferSize(unsigned int *filebuffersize, ZIRK_TIMEUNIT *filebuffersizetype);
    /* Changes settings that few games need: see ZIRK_ADVANCEDSETTINGS. Where 0 is not a valid value, it keeps the
       current one, which is then written to `settings`. */
    ZIRK_RESULT setAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings);
    ZIRK_RESULT getAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings);

    /* Makes the engine read files through your callbacks instead of from the disk. You need `useropen` and `userclose`,
       and either `userread` and `userseek` or `userasyncread` and `userasynccancel`; with fewer, the engine reads from
       the disk again. `blockalign`: reads are multiples of this many bytes, 2048 by default; a negative value keeps the
       current one. Files that are already open keep the callbacks that opened them. */
    ZIRK_RESULT setFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                              ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek,
                              ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread,
                              ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel, int blockalign);
    /* Sets callbacks that watch how the engine uses files: all files that it opens from now on, until they are closed.
       Any callback may be null. `useropen` receives a pointer to the `userdata` that the other callbacks get. In
       `userread`, `sizebytes` and `bytesread` are both the number of bytes that were read. */
    ZIRK_RESULT attachFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                                 ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek);
    /* Sets the proxy for network streams: "host:port" or "user:password@host:port"; an empty text for none. All systems
       share this setting. */
    ZIRK_RESULT setNetworkProxy(const char *proxy);
    ZIRK_RESULT getNetworkProxy(char *proxy, int proxylen);
    /* Sets how long a sound waits for a server, in milliseconds, 5000 by default. After that time it fails with
       ZIRK_ERR_NET_SOCKET_FAULT. All systems share this setting. */
    ZIRK_RESULT setNetworkTimeout(int timeoutms);
    ZIRK_RESULT getNetworkTimeout(int *timeoutms);

    /* Sets the callback that tells you what happens in the engine. `callbackmask`: the types that you want,
       ZIRK_SYSTEM_CALLBACK_* combined with |. Events that belong to no particular system, such as failed calls, go to
       one callback only: the one that was set last among all systems' callbacks that ask for them.
       The previous callback is no longer running when this function returns, unless you call it inside a callback. So
       don't hold a lock that the previous callback may wait for. */
    ZIRK_RESULT setCallback(ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE callbackmask = 0xFFFFFFFF);
    /* Sets a pointer of your own. The callback of setCallback receives it too. */
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    /* --- Figures --- */

    /* Returns how much processor time the parts of the engine use. */
    ZIRK_RESULT getCPUUsage(ZIRK_CPU_USAGE *usage);
    /* Returns how many bytes were read from the disk since init: for samples, for streams, and for everything else.
       Files that are read through setFileSystem don't count. */
    ZIRK_RESULT getFileUsage(int64_t *samplebytesread, int64_t *streambytesread, int64_t *otherbytesread);
    /* Returns how many channels play (`channels`), and how many of them are mixed, that is, not virtual
       (`realchannels`). */
    ZIRK_RESULT getChannelsPlaying(int *channels, int *realchannels = nullptr);

    /* --- Plugins: codecs, units and outputs, known by handles --- */

    /* Sets the folder where loadPlugin looks first, at most 255 bytes. */
    ZIRK_RESULT setPluginPath(const char *path);
    /* Loads a plugin library by its file name, with or without the extension (".so" or ".dll"). `priority` only matters
       for codecs: those with a low number are tried first; the built-in ones have 250 to 2600. Fails with
       ZIRK_ERR_FILE_MISSING if the library does not exist, ZIRK_ERR_PLUGIN_NEEDS_RESOURCE if another library that it
       needs is missing (the log names it), ZIRK_ERR_FILE_LOAD if it is not a plugin, and ZIRK_ERR_PLUGIN_SDK if it was
       built for another version. */
    ZIRK_RESULT loadPlugin(const char *filename, unsigned int *handle, unsigned int priority = 0);
    /* Unloads a plugin. Fails with ZIRK_ERR_DSP_STILL_LINKED while a DSP unit of the plugin exists.
       Note: the code of the library stays in the process. To run a new build of a plugin, load it under another file
       name. */
    ZIRK_RESULT unloadPlugin(unsigned int handle);
    /* Returns how many plugins a library contains. `handle` is the one that loadPlugin returned, which is also the
       handle of the first plugin. */
    ZIRK_RESULT getNumNestedPlugins(unsigned int handle, int *count);
    /* Returns the handle of a plugin in a library that contains several. `index`: 0 to getNumNestedPlugins - 1. */
    ZIRK_RESULT getNestedPlugin(unsigned int handle, int index, unsigned int *nestedhandle);
    /* Returns the number of plugins of one type, the built-in ones included. */
    ZIRK_RESULT getNumPlugins(ZIRK_PLUGINTYPE plugintype, int *numplugins);
    /* Returns the handle of a plugin. `index`: 0 to getNumPlugins - 1; the built-in plugins come first. */
    ZIRK_RESULT getPluginHandle(ZIRK_PLUGINTYPE plugintype, int index, unsigned int *handle);
    ZIRK_RESULT getPluginInfo(unsigned int handle, ZIRK_PLUGINTYPE *plugintype, char *name, int namelen,
                              unsigned int *version);
    /* Registers a codec that is part of your program. The engine copies `description`. `priority`: codecs with a low
       number are tried first; the built-in ones have 250 to 2600. */
    ZIRK_RESULT registerCodec(ZIRK_CODEC_DESCRIPTION *description, unsigned int *handle, unsigned int priority = 0);
    /* Registers a type of DSP unit that is part of your program, for createDSPByPlugin. Fails with
       ZIRK_ERR_DSP_STILL_LINKED if there is already a type with that name. */
    ZIRK_RESULT registerDSP(const ZIRK_DSP_DESCRIPTION *description, unsigned int *handle);
    /* Registers an output that is part of your program, for setOutputByPlugin. */
    ZIRK_RESULT registerOutput(const ZIRK_OUTPUT_DESCRIPTION *description, unsigned int *handle);
    /* Returns the description of a registered or loaded type of DSP unit. */
    ZIRK_RESULT getDSPInfoByPlugin(unsigned int handle, const ZIRK_DSP_DESCRIPTION **description);
    /* Creates a DSP unit of a registered or loaded type. */
    ZIRK_RESULT createDSPByPlugin(unsigned int handle, DSP **dsp);

    /* --- Making objects --- */

    /* Opens a sound from a file, a URL or memory, depending on `mode`. `exinfo` may be null for files. With
       ZIRK_NONBLOCKING the call returns at once, and Sound::getOpenState tells when the sound is ready. Fails with
       ZIRK_ERR_FILE_MISSING if the file does not exist, and with ZIRK_ERR_FORMAT if no codec can read it.
       URLs look like "http://user:password@host:port/path". While a radio station plays, its titles arrive as the tags
       ARTIST and TITLE. "https" addresses are fetched without encryption, so the password is never sent to them.
       Music modules and MIDI files become streams unless `mode` says otherwise; with ZIRK_NONBLOCKING alone they become
       samples. Songs of more than 20 minutes and radio stations can't be samples: ZIRK_ERR_NO_MEMORY.
       A playlist can't be played, it only has the tags FILE, TITLE and LENGTH. "zirk:///remote/NAME" opens a file of a
       connected tool. */
    ZIRK_RESULT createSound(const char *name_or_data, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo, Sound **sound);
    /* Opens a sound as a stream, like createSound with ZIRK_CREATESTREAM. A stream is decoded while it plays, and plays
       on one channel at a time. */
    ZIRK_RESULT createStream(const char *name_or_data, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo, Sound **sound);
    /* Creates a DSP unit from your own description. The unit is not heard before you play it with playDSP or add it to
       a chain with ChannelControl::addDSP. */
    ZIRK_RESULT createDSP(const ZIRK_DSP_DESCRIPTION *description, DSP **dsp);
    /* Creates a built-in DSP unit. zirk_units.h lists the parameters of each type. */
    ZIRK_RESULT createDSPByType(ZIRK_DSP_TYPE type, DSP **dsp);
    /* Returns the description of a built-in type of DSP unit. */
    ZIRK_RESULT getDSPInfoByType(ZIRK_DSP_TYPE type, const ZIRK_DSP_DESCRIPTION **description);
    /* Creates a connection for DSP::addInputPreallocated. You can set its levels before any sound passes through it. */
    ZIRK_RESULT createDSPConnection(ZIRK_DSPCONNECTION_TYPE type, DSPConnection **connection);
    /* Creates a channel group (a bus) below the master group. `name` may be null. */
    ZIRK_RESULT createChannelGroup(const char *name, ChannelGroup **channelgroup);
    /* Creates a sound group. `name` may be null. */
    ZIRK_RESULT createSoundGroup(const char *name, SoundGroup **soundgroup);
    /* Creates a zone of the 3D world that has its own reverb. */
    ZIRK_RESULT createReverb3D(Reverb3D **reverb);
    /* Creates an object for walls that occlude sound. It has room for `maxpolygons` polygons with `maxvertices` corners
       in total. */
    ZIRK_RESULT createGeometry(int maxpolygons, int maxvertices, Geometry **geometry);
    /* Creates a geometry object from data that Geometry::save wrote. */
    ZIRK_RESULT loadGeometry(const void *data, int datasize, Geometry **geometry);

    /* --- Playing --- */

    /* Plays a sound on a new channel. `channelgroup`: null is the master group. `paused`: start with true to set the
       channel up before it is heard, then call ChannelControl::setPaused. `channel` may be null. If no channel is free,
       the least important one fades out.
       Fails with ZIRK_ERR_NOT_YET_READY while the sound opens or seeks, ZIRK_ERR_GROUP_FULL if its sound group is full,
       and ZIRK_ERR_SUBSOUND_MISMATCH if the sound only contains subsounds.
       Note: a stream that was opened with ZIRK_NONBLOCKING is heard at once when you play it for the first time. When
       you play it again, it first seeks to its start in the background. Streams that you play again in the same frame
       begin together. */
    ZIRK_RESULT playSound(Sound *sound, ChannelGroup *channelgroup, bool paused, Channel **channel);
    /* Plays a DSP unit that generates sound, on a new channel. A unit plays on one channel at a time: when you play it
       again, the previous channel stops at once. `channelgroup`: null is the master group.
       Note: the output of a `read` callback is taken as one signal per speaker. If yours is mono, say so with
       DSP::setChannelFormat first; otherwise a pan makes it 3 dB softer, and a 3D position 3 dB louder. */
    ZIRK_RESULT playDSP(DSP *dsp, ChannelGroup *channelgroup, bool paused, Channel **channel);
    /* Returns a channel by its number, 0 to `maxchannels` - 1 of init. This handle stands for whatever plays on that
       channel. It differs from the handle that playSound returned; both work. */
    ZIRK_RESULT getChannel(int channelid, Channel **channel);
    /* Returns the group at the top, through which everything that is heard passes. To process or record the whole mix,
       add a DSP unit at the head of this group. */
    ZIRK_RESULT getMasterChannelGroup(ChannelGroup **channelgroup);
    /* Returns the sound group of all sounds that are in no other group. */
    ZIRK_RESULT getMasterSoundGroup(SoundGroup **soundgroup);
    /* Sends a group to an additional output of the device (a port), such as the speaker of a controller. `passthru`:
       whether the group also stays in the main mix. Sounds that are playing crossfade. Fails with
       ZIRK_ERR_NOT_SUPPORTED if the output has no ports, and with ZIRK_ERR_BAD_ARGUMENT for the master group. */
    ZIRK_RESULT attachChannelGroupToPort(ZIRK_PORT_TYPE porttype, uint64_t portindex, ChannelGroup *channelgroup,
                                         bool passthru = false);
    /* Detaches the group from its port. The port closes when its last group is detached, which cuts its sound off: fade
       loud sounds out first. */
    ZIRK_RESULT detachChannelGroupFromPort(ChannelGroup *channelgroup);

    /* --- The 3D world --- */

    /* Sets the scale of the 3D world; all values are 1 by default. `dopplerscale`: the strength of the doppler effect.
       `distancefactor`: how many units make a metre. `rolloffscale`: how fast sounds get softer with distance. */
    ZIRK_RESULT set3DSettings(float dopplerscale, float distancefactor, float rolloffscale);
    ZIRK_RESULT get3DSettings(float *dopplerscale, float *distancefactor, float *rolloffscale);
    /* Sets the number of listeners, 1 to 8; more than one is for split screens. Each sound is heard by the nearest
       listener. With more than one listener, sounds have no direction and no doppler effect. */
    ZIRK_RESULT set3DNumListeners(int numlisteners);
    ZIRK_RESULT get3DNumListeners(int *numlisteners);
    /* Sets where a listener is, how it moves (`vel`, in units per second) and where it looks. `forward` and `up` must
       have a length of 1 and be perpendicular, otherwise the call fails with ZIRK_ERR_BAD_VECTORS. A null vector keeps
       its current value. By default a listener is at the origin and looks along z, in right-handed systems too.
       Note: vectors that are not perpendicular are stored all the same. Later calls also fail until you set both
       again. */
    ZIRK_RESULT set3DListenerAttributes(int listener, const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel,
                                        const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up);
    ZIRK_RESULT get3DListenerAttributes(int listener, ZIRK_VECTOR *pos, ZIRK_VECTOR *vel, ZIRK_VECTOR *forward,
                                        ZIRK_VECTOR *up);
    /* Sets a callback that computes how loud 3D sounds are at a distance. It replaces all rolloff modes; null removes
       it. */
    ZIRK_RESULT set3DRolloffCallback(ZIRK_3D_ROLLOFF_CALLBACK callback);
    /* Sets the sound of one of the system's four reverbs. `instance`: 0 to 3, otherwise the call fails with
       ZIRK_ERR_REVERB_BAD_INSTANCE. `prop`: null switches the reverb off. All channels send to these reverbs directly,
       not through the DSP units of their groups; ChannelControl::setReverbProperties sets how much.
       Note: init switches all four off. Set them after each init. */
    ZIRK_RESULT setReverbProperties(int instance, const ZIRK_REVERB_PROPERTIES *prop);
    ZIRK_RESULT getReverbProperties(int instance, ZIRK_REVERB_PROPERTIES *prop);
    /* Has no effect: geometry works in a world of any size. */
    ZIRK_RESULT setGeometrySettings(float maxworldsize);
    ZIRK_RESULT getGeometrySettings(float *maxworldsize);
    /* Returns how much the walls between two points take away, from 0 (nothing) to 1 (everything). `direct`: from the
       sound itself. `reverb`: from what the sound sends to the reverbs. */
    ZIRK_RESULT getGeometryOcclusion(const ZIRK_VECTOR *listener, const ZIRK_VECTOR *source, float *direct,
                                     float *reverb);

    /* --- Speakers --- */

    /* Sets where a speaker stands, seen from above: `x` to the right, `y` to the front. A speaker that is not `active`
       gets no 3D sound.
       Note: each start of a driver resets all speakers to their usual places. Set yours again in the callback
       ZIRK_SYSTEM_CALLBACK_DRIVERSTARTED, which comes after every start except the one in init. */
    ZIRK_RESULT setSpeakerPosition(ZIRK_SPEAKER speaker, float x, float y, bool active);
    ZIRK_RESULT getSpeakerPosition(ZIRK_SPEAKER speaker, float *x, float *y, bool *active);
    /* Returns the number of channels of a speaker mode; for ZIRK_SPEAKERMODE_DEFAULT, those of the mixer. Only works
       after init. */
    ZIRK_RESULT getSpeakerModeChannels(ZIRK_SPEAKERMODE mode, int *channels);
    /* Returns the gains with which events convert one speaker mode to another; sounds that you play yourself are
       converted with other gains. `matrix` receives a row for each target channel. `matrixhop`: the distance between
       two rows in values, at most 32; 0 is the number of source channels. */
    ZIRK_RESULT getDefaultMixMatrix(ZIRK_SPEAKERMODE sourcespeakermode, ZIRK_SPEAKERMODE targetspeakermode,
                                    float *matrix, int matrixhop);

    /* --- Recording --- */

    /* Returns how many recording devices there were since init (`numdrivers`), and how many of them are connected now
       (`numconnected`). A device keeps its number when others come and go. */
    ZIRK_RESULT getRecordNumDrivers(int *numdrivers, int *numconnected);
    /* Returns the properties of a recording device. `state`: ZIRK_RECORD_DRIVER_* values, combined with |. */
    ZIRK_RESULT getRecordDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                                    ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, unsigned int *state);
    /* Returns how far a recording is, in samples of the sound that it records into; 0 when the recording has ended.
       Without `loop` it ends by itself when the sound is full. Fails with ZIRK_ERR_RECORD_LOST if the device was
       disconnected. */
    ZIRK_RESULT getRecordPosition(int id, unsigned int *position);
    /* Records into `sound`, from its start. `sound` must be a sample that you created with the wanted format and
       length: see ZIRK_OPENUSER. `loop`: whether to start again at the beginning when the sound is full. `id`: 0 is the
       default microphone. If none is connected, the call fails with ZIRK_ERR_NO_DEVICE, and
       ZIRK_SYSTEM_CALLBACK_RECORDLISTCHANGED tells when to try again. Other threads can call the engine while the
       device opens. */
    ZIRK_RESULT recordStart(int id, Sound *sound, bool loop);
    ZIRK_RESULT recordStop(int id);
    /* Whether the device records. Fails with ZIRK_ERR_RECORD_LOST if the device was disconnected. */
    ZIRK_RESULT isRecording(int id, bool *recording);

    System(const System &) = delete;
};

/* Something that can be played: a sample in memory, a stream, or a file that holds several sounds (subsounds). While a
   sound opens in the background most methods answer ZIRK_ERR_NOT_YET_READY. */
class ZIRK_EXPORT Sound
{
public:
    /* Stops the channels that play it and frees it. Of these channels only that of a stream tells its callback. */
    ZIRK_RESULT release();
    ZIRK_RESULT getSystemObject(System **system);

    /* Direct access to the samples in memory, by bytes. A part that passes the end goes on at the start, as `ptr2`. */
    ZIRK_RESULT lock(unsigned int offset, unsigned int length, void **ptr1, void **ptr2, unsigned int *len1,
                     unsigned int *len2);
    /* With what lock gave. */
    ZIRK_RESULT unlock(void *ptr1, void *ptr2, unsigned int len1, unsigned int len2);

    /* --- What channels start with --- */

    /* Hz, and 0, the most important, to 256. */
    ZIRK_RESULT setDefaults(float frequency, int priority);
    ZIRK_RESULT getDefaults(float *frequency, int *priority);
    /* Nearer than `min` it gets no louder, farther than `max` no quieter; 1 and 10000 metres at first. */
    ZIRK_RESULT set3DMinMaxDistance(float min, float max);
    ZIRK_RESULT get3DMinMaxDistance(float *min, float *max);
    /* Full angles in degrees: as loud as it is inside the first, `outsidevolume` outside the second. */
    ZIRK_RESULT set3DConeSettings(float insideconeangle, float outsideconeangle, float outsidevolume);
    ZIRK_RESULT get3DConeSettings(float *insideconeangle, float *outsideconeangle, float *outsidevolume);
    /* For ZIRK_3D_ROLLOFF_CUSTOM: x is a distance, y the volume there, by rising distance. Keep the points: they are
       not copied. */
    ZIRK_RESULT set3DCustomRolloff(ZIRK_VECTOR *points, int numpoints);
    ZIRK_RESULT get3DCustomRolloff(ZIRK_VECTOR **points, int *numpoints);

    /* --- Subsounds --- */

    /* The subsounds belong to this sound. Those of a stream share its decoder and are one object, which becomes the one
       that was asked for last: ask for each right before you play it. ZIRK_ERR_NOT_YET_READY while one plays. */
    ZIRK_RESULT getSubSound(int index, Sound **subsound);
    /* Null for a sound that is no subsound. */
    ZIRK_RESULT getSubSoundParent(Sound **parentsound);
    /* 0 for a plain sound. */
    ZIRK_RESULT getNumSubSounds(int *numsubsounds);

    /* --- What it is --- */

    /* A title among the tags, else the name of the file without its folder. */
    ZIRK_RESULT getName(char *name, int namelen);
    /* 0xFFFFFFFF when nobody can know. */
    ZIRK_RESULT getLength(unsigned int *length, ZIRK_TIMEUNIT lengthtype);
    /* What it was made from, and its samples: `bits` are those of a decoded one. */
    ZIRK_RESULT getFormat(ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format, int *channels, int *bits);
    /* All tags, and those that are new or have changed since they were asked for. */
    ZIRK_RESULT getNumTags(int *numtags, int *numtagsupdated);
    /* `name` may be null for any; those of Ogg and FLAC files are found in any case. An `index` of -1 finds the next
       tag that is new or has changed. ZIRK_ERR_TAG_MISSING when there is none. */
    ZIRK_RESULT getTag(const char *name, int index, ZIRK_TAG *tag);
    /* How far a background open is. `percentbuffered`: how much of its file buffer a stream has read ahead; a paused
       one is as full as it gets when `diskbusy` stays false. When it is `starving`, pause its channel until then, or
       open it after System::setStreamBufferSize with more. Samples have no percentage: for a bar that shows how much is
       loaded, count the sounds. Returns what the open ended with. */
    ZIRK_RESULT getOpenState(ZIRK_OPENSTATE *openstate, unsigned int *percentbuffered, bool *starving, bool *diskbusy);

    /* Decodes by hand, for sounds opened with ZIRK_OPENONLY: `length` bytes. ZIRK_ERR_FILE_EOF at the end. */
    ZIRK_RESULT readData(void *buffer, unsigned int length, unsigned int *read);
    /* In samples; in bytes of a sample that stays compressed, whose bytes readData gives as they are. */
    ZIRK_RESULT seekData(unsigned int pcm);

    /* --- Groups --- */

    /* Null for the master group. */
    ZIRK_RESULT setSoundGroup(SoundGroup *soundgroup);
    ZIRK_RESULT getSoundGroup(SoundGroup **soundgroup);

    /* --- Sync points: marks that a channel's callback tells of when it passes them --- */

    ZIRK_RESULT getNumSyncPoints(int *numsyncpoints);
    /* By their place in the sound: 0 is the first. */
    ZIRK_RESULT getSyncPoint(int index, ZIRK_SYNCPOINT **point);
    ZIRK_RESULT getSyncPointInfo(ZIRK_SYNCPOINT *point, char *name, int namelen, unsigned int *offset,
                                 ZIRK_TIMEUNIT offsettype);
    /* Beside those that the file has. `name` and `point` may be null. */
    ZIRK_RESULT addSyncPoint(unsigned int offset, ZIRK_TIMEUNIT offsettype, const char *name, ZIRK_SYNCPOINT **point);
    ZIRK_RESULT deleteSyncPoint(ZIRK_SYNCPOINT *point);

    /* --- Looping: channels take it when they start; a stream that plays follows each change --- */

    /* The ZIRK_LOOP_* and ZIRK_3D_* bits, as in ChannelControl::setMode; how a sound was opened cannot change. */
    ZIRK_RESULT setMode(ZIRK_MODE mode);
    ZIRK_RESULT getMode(ZIRK_MODE *mode);
    /* How often it goes back: 0 plays once, -1 for ever. A module that streams without ZIRK_ACCURATE_LENGTH never finds
       its end: it goes round by itself, but for loop points that lie inside. */
    ZIRK_RESULT setLoopCount(int loopcount);
    ZIRK_RESULT getLoopCount(int *loopcount);
    /* Both ends are heard. An end of 0 is the last sample. */
    ZIRK_RESULT setLoopPoints(unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
                              ZIRK_TIMEUNIT loopendtype);
    ZIRK_RESULT getLoopPoints(unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
                              ZIRK_TIMEUNIT loopendtype);

    /* --- Music modules and MIDI files, else ZIRK_ERR_FORMAT. After playSound a stream follows 0.4 s late --- */

    /* For MIDI those that play; setMusicChannelVolume takes a channel's own number there, 0 to 15, drums 9. */
    ZIRK_RESULT getMusicNumChannels(int *numchannels);
    /* 0 to 1. A song that was loaded as a sample is mixed already: that takes no notice, nor of setMusicSpeed. */
    ZIRK_RESULT setMusicChannelVolume(int channel, float volume);
    ZIRK_RESULT getMusicChannelVolume(int channel, float *volume);
    /* 1 is the speed that the file asks for; from 0.01 to 100. Time counts at the speed that is set: the length of a
       stream, positions, loop and sync points follow, so that it stays in the same bars. */
    ZIRK_RESULT setMusicSpeed(float speed);
    ZIRK_RESULT getMusicSpeed(float *speed);

    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    Sound(const Sound &) = delete;
};

/* What channels and channel groups have in common. */
class ZIRK_EXPORT ChannelControl
{
public:
    ZIRK_RESULT getSystemObject(System **system);

    /* --- Playing --- */

    /* Ends the channel, or all channels of the group and of those below it: at once, with the next block. For a soft
       end use setFadePointRamp and setDelay. */
    ZIRK_RESULT stop();
    /* With the next block, without a fade: loud sounds click. For a soft pause fade out first (setFadePointRamp), and
       pause some updates later. The clock that delays and fades are timed by is the parent's, and goes on while a
       channel is paused: plan them anew when it continues. */
    ZIRK_RESULT setPaused(bool paused);
    ZIRK_RESULT getPaused(bool *paused);
    /* 1 is as it is, 0 silent, as is all below 0.00002 (-94 dB); negative turns the signal over. */
    ZIRK_RESULT setVolume(float volume);
    ZIRK_RESULT getVolume(float *volume);
    /* Whether changes of volume are smoothed, as they are at first. */
    ZIRK_RESULT setVolumeRamp(bool ramp);
    ZIRK_RESULT getVolumeRamp(bool *ramp);
    /* How loud it is after volumes, fades, distance and occlusion; decides who is heard when voices are short. A
       fade-in counts already as what it will reach. What it sends to the reverbs doesn't count: behind a wall it may be
       0 and still be heard through them. With ZIRK_INIT_CHANNEL_LOWPASS occlusion counts in full, though what is deep
       keeps its level. */
    ZIRK_RESULT getAudibility(float *audibility);
    /* The speed, in steps of a millionth: 2 is an octave up, 0 and less stand still. Channel::setFrequency is finer. */
    ZIRK_RESULT setPitch(float pitch);
    ZIRK_RESULT getPitch(float *pitch);
    /* Silent without a change of its volume. */
    ZIRK_RESULT setMute(bool mute);
    ZIRK_RESULT getMute(bool *mute);
    /* How much goes to one of the system's reverbs, 0 to 3: 1 is as loud as the sound itself. Channels start with 1 for
       each. Groups start with 0, and what one sends adds to what its channels send: music stays dry when each of its
       channels is set to 0. It leaves at the fader: the reverb hears units at ZIRK_CHANNELCONTROL_DSP_TAIL, but none at
       the HEAD or in the groups above. To muffle a group there too, put its filter at the TAIL, and set its channels to
       0 and the group to 1. */
    ZIRK_RESULT setReverbProperties(int instance, float wet);
    ZIRK_RESULT getReverbProperties(int instance, float *wet);
    /* Channels of a system with ZIRK_INIT_CHANNEL_LOWPASS: 1 is open, 0 closed. Groups take no notice, and leave `gain`
       as it was: they need a unit, such as ZIRK_DSP_TYPE_LOWPASS. */
    ZIRK_RESULT setLowPassGain(float gain);
    ZIRK_RESULT getLowPassGain(float *gain);
    /* The ZIRK_LOOP_* and ZIRK_3D_* bits. What you don't name stays as it is: a sound that was ZIRK_3D_HEADRELATIVE
       goes back into the world with ZIRK_3D_WORLDRELATIVE, and to the default rolloff with ZIRK_3D_ROLLOFF_INVERSE.
       Only ZIRK_3D_IGNOREGEOMETRY counts as given or not. A group with filters in its chain clicks when it enters or
       leaves the 3D world while it plays: keep it there, and move set3DLevel. */
    ZIRK_RESULT setMode(ZIRK_MODE mode);
    ZIRK_RESULT getMode(ZIRK_MODE *mode);
    /* Tells of the end, of sync points and more: see ZIRK_CHANNELCONTROL_CALLBACK_TYPE. */
    ZIRK_RESULT setCallback(ZIRK_CHANNELCONTROL_CALLBACK callback);
    /* False after any failure. */
    ZIRK_RESULT isPlaying(bool *isplaying);

    /* --- Speakers: each of these replaces what the others set. 3D channels are placed by their position instead, and
       hear of these only as far as set3DLevel is below 1 --- */

    /* -1 left, 0 the middle, 1 right, equally loud everywhere: the gains are the square roots of (1 - pan) / 2 and
       (1 + pan) / 2. So a stereo sound is 3 dB softer in the middle than without a pan. Sounds with more channels are
       folded to stereo first. */
    ZIRK_RESULT setPan(float pan);
    /* The volume on each speaker. */
    ZIRK_RESULT setMixLevelsOutput(float frontleft, float frontright, float center, float lfe, float surroundleft,
                                   float surroundright, float backleft, float backright);
    /* The volume of each channel of the sound. Groups take no notice. */
    ZIRK_RESULT setMixLevelsInput(float *levels, int numlevels);
    /* A gain from each channel of the sound to each speaker: a row for each speaker, `inchannel_hop` values apart (0:
       as many as there are channels). Null goes back to the default. At most 32 by 32. */
    ZIRK_RESULT setMixMatrix(float *matrix, int outchannels, int inchannels, int inchannel_hop = 0);
    /* `outchannels` and `inchannels` come in as the size that you want, or as 0 for that of the stored matrix, which
       may be larger than what was set: ask for it first, with a null matrix, which only gives the sizes. */
    ZIRK_RESULT getMixMatrix(float *matrix, int *outchannels, int *inchannels, int inchannel_hop = 0);

    /* --- The mixer's clock, in samples: changes on the exact sample --- */

    /* `parentclock` is that of the group it plays in, which delays and fades are timed by. It stands still while that
       group is paused, though those above go on: plan each sound by the clock of its own group. */
    ZIRK_RESULT getDSPClock(uint64_t *dspclock, uint64_t *parentclock);
    /* Heard only from one clock of the parent to another; 0 is no limit. `stopchannels` ends it there. Of two sounds
       that join, the first needs its end as the second its start. A group whose end has passed stops each sound that
       starts in it, until setDelay(0, 0). Of a sound cut in two let the first part fade out over 64 samples more. */
    ZIRK_RESULT setDelay(uint64_t dspclock_start, uint64_t dspclock_end, bool stopchannels = true);
    ZIRK_RESULT getDelay(uint64_t *dspclock_start, uint64_t *dspclock_end, bool *stopchannels = nullptr);
    /* Between fade points the volume moves in a straight line; they multiply with setVolume. A fade needs two: one at
       the clock where it begins, with the volume that it has there, and one at its end. A lone point is a jump. Points
       are forgotten once all have passed, so a later one doesn't go on from them. */
    ZIRK_RESULT addFadePoint(uint64_t dspclock, float volume);
    /* Reaches a volume at that clock in 64 samples, from wherever it is: for a soft change now, add 64 to the clock. */
    ZIRK_RESULT setFadePointRamp(uint64_t dspclock, float volume);
    /* Those from one clock to another, both included. The volume stays where it has got to; with 0 to UINT64_MAX all
       fades end and it goes back to 1 in 64 samples. */
    ZIRK_RESULT removeFadePoints(uint64_t dspclock_start, uint64_t dspclock_end);
    /* `numpoints` comes in as the room in the arrays. With null arrays it receives how many there are. */
    ZIRK_RESULT getFadePoints(unsigned int *numpoints, uint64_t *point_dspclock, float *point_volume);

    /* --- The chain of units that the sound passes, from the highest index to 0 --- */

    /* `index` may be ZIRK_CHANNELCONTROL_DSP_HEAD, _FADER or _TAIL. The unit leaves the chain that it was in. It is not
       released with the channel. Where sound plays it fades in over 64 samples. The first unit of a group's chain, at
       the TAIL, always works in the mixer's speaker mode, that of a 3D group and of those in it in mono; that of a
       channel follows the sound. A channel's units end with its sound: an echo that is to ring out belongs into a
       group. */
    ZIRK_RESULT addDSP(int index, DSP *dsp);
    /* Null removes all that the host has put there. What it has connected by DSP::addInput stays with the unit. What
       the unit has made of the sound fades out over 64 samples, even if it is released at once. */
    ZIRK_RESULT removeDSP(DSP *dsp);
    ZIRK_RESULT getDSP(int index, DSP **dsp);
    ZIRK_RESULT getNumDSPs(int *numdsps);
    /* Moves a unit to another place. */
    ZIRK_RESULT setDSPIndex(DSP *dsp, int index);
    ZIRK_RESULT getDSPIndex(DSP *dsp, int *index);

    /* --- 3D: ZIRK_ERR_NOT_3D unless the mode has ZIRK_3D. A 3D group is heard from one place: of 3D sounds and groups
       in it the distance, cone and speed count, not the side --- */

    /* Position, and velocity in units per second for the doppler effect; null leaves one as it is. What is high above
       comes from all speakers around the listener. For those above in 7.1.4 take a ZIRK_DSP_TYPE_PAN. */
    ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel);
    ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *pos, ZIRK_VECTOR *vel);
    ZIRK_RESULT set3DMinMaxDistance(float mindistance, float maxdistance);
    ZIRK_RESULT get3DMinMaxDistance(float *mindistance, float *maxdistance);
    /* See Sound::set3DConeSettings. */
    ZIRK_RESULT set3DConeSettings(float insideconeangle, float outsideconeangle, float outsidevolume);
    ZIRK_RESULT get3DConeSettings(float *insideconeangle, float *outsideconeangle, float *outsidevolume);
    /* Where the cone points to. */
    ZIRK_RESULT set3DConeOrientation(ZIRK_VECTOR *orientation);
    ZIRK_RESULT get3DConeOrientation(ZIRK_VECTOR *orientation);
    /* See Sound::set3DCustomRolloff. A stream keeps the mode for its next play, but not these points. */
    ZIRK_RESULT set3DCustomRolloff(ZIRK_VECTOR *points, int numpoints);
    ZIRK_RESULT get3DCustomRolloff(ZIRK_VECTOR **points, int *numpoints);
    /* What is in the way, 0 to 1, of the sound itself and of its way to the reverbs. Multiplies with the geometry's.
       With ZIRK_INIT_CHANNEL_LOWPASS a channel gets only duller by it, see Geometry. 2D groups take it too; what was
       set in the 3D world counts there alone. */
    ZIRK_RESULT set3DOcclusion(float directocclusion, float reverbocclusion);
    /* Of a channel what was set, of a group what the geometry takes. */
    ZIRK_RESULT get3DOcclusion(float *directocclusion, float *reverbocclusion);
    /* How far the channels of a sound lie apart, 0 to 360 degrees. */
    ZIRK_RESULT set3DSpread(float angle);
    ZIRK_RESULT get3DSpread(float *angle);
    /* 1 places it in the world, 0 on the speakers as a 2D sound. What is in the way counts in full at any level: a
       radio that becomes the score behind a wall also needs set3DOcclusion(0, 0) and ZIRK_3D_IGNOREGEOMETRY. */
    ZIRK_RESULT set3DLevel(float level);
    ZIRK_RESULT get3DLevel(float *level);
    /* 0 to 5. */
    ZIRK_RESULT set3DDopplerLevel(float level);
    ZIRK_RESULT get3DDopplerLevel(float *level);
    /* Systems with ZIRK_INIT_CHANNEL_DISTANCEFILTER: leaves what lies around the centre frequency, and thins the rest,
       bass and treble, as if the sound were far away: by hand (`custom`, from 0, near by, to 1) or by distance. The
       frequency is in Hz, 0 for the system's. */
    ZIRK_RESULT set3DDistanceFilter(bool custom, float customlevel, float centerfreq);
    ZIRK_RESULT get3DDistanceFilter(bool *custom, float *customlevel, float *centerfreq);

    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    ChannelControl(const ChannelControl &) = delete;
};

/* One sound or unit that plays. When it ends the handle ends with it: methods then answer ZIRK_ERR_BAD_HANDLE, or
   ZIRK_ERR_CHANNEL_REUSED when the channel plays something else. Both are normal. */
class ZIRK_EXPORT Channel : public ChannelControl
{
public:
    /* Hz; negative plays a sample backwards, from where it is: to hear it from its end, set its position to the last
       sample before it starts. Streams and samples that stay compressed know neither that nor less than 100 Hz: they
       get 100. */
    ZIRK_RESULT setFrequency(float frequency);
    ZIRK_RESULT getFrequency(float *frequency);
    /* 0, the most important, to 256: who keeps its channel when they run out. */
    ZIRK_RESULT setPriority(int priority);
    ZIRK_RESULT getPriority(int *priority);
    /* A channel that starts in the middle of its sound fades in over 64 samples; one that plays jumps without a fade.
       ZIRK_ERR_BAD_POSITION behind the end of a loop that it still goes round. Streams read from their file before this
       returns, and all other calls, update too, wait meanwhile. Those that were opened with ZIRK_NONBLOCKING read in
       the background: ZIRK_ERR_NOT_YET_READY while one still seeks. So does one that is played again, on its way back
       to the start: wait until Sound::getOpenState no longer says ZIRK_OPENSTATE_SETPOSITION, and it returns why a seek
       failed. Then the stream goes on where it was, if it can. Those that are moved in one frame go on together. A
       stream may be silent for a block or so while it seeks.
       Without ZIRK_ACCURATE_LENGTH, places in an MP3 file that has no index may be estimates, as its length is. */
    ZIRK_RESULT setPosition(unsigned int position, ZIRK_TIMEUNIT postype);
    ZIRK_RESULT getPosition(unsigned int *position, ZIRK_TIMEUNIT postype);
    /* Null for the master group. What plays jumps to the level that it has there, and may click. */
    ZIRK_RESULT setChannelGroup(ChannelGroup *channelgroup);
    ZIRK_RESULT getChannelGroup(ChannelGroup **channelgroup);
    /* See Sound::setLoopCount. As it plays it counts down. On the channel of a stream this, the loop points and all
       bits of setMode are the sound's own, and hold for its next play too. */
    ZIRK_RESULT setLoopCount(int loopcount);
    ZIRK_RESULT getLoopCount(int *loopcount);
    /* Both ends are heard, and lie inside the sound: ZIRK_ERR_BAD_ARGUMENT. */
    ZIRK_RESULT setLoopPoints(unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
                              ZIRK_TIMEUNIT loopendtype);
    ZIRK_RESULT getLoopPoints(unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
                              ZIRK_TIMEUNIT loopendtype);

    /* Virtual channels run on without being mixed, because others are more important. */
    ZIRK_RESULT isVirtual(bool *isvirtual);
    /* Null when it plays a unit. */
    ZIRK_RESULT getCurrentSound(Sound **sound);
    /* For System::getChannel. */
    ZIRK_RESULT getIndex(int *index);
};

/* A bus: what its channels and the groups below it play goes through its volume, pitch and chain of units. */
class ZIRK_EXPORT ChannelGroup : public ChannelControl
{
public:
    /* Its channels and groups move to the master group, which itself can't be released: ZIRK_ERR_BAD_HANDLE. What plays
       jumps to the level that it has there, and may click. */
    ZIRK_RESULT release();

    /* Moves another group below this one. `propagatedspclock` starts its clock, and those below, from this one's. What
       plays jumps to the level that it has there, and may click. */
    ZIRK_RESULT addGroup(ChannelGroup *group, bool propagatedspclock = true, DSPConnection **connection = nullptr);
    /* Those directly below it. */
    ZIRK_RESULT getNumGroups(int *numgroups);
    ZIRK_RESULT getGroup(int index, ChannelGroup **group);
    /* Null for the master group. */
    ZIRK_RESULT getParentGroup(ChannelGroup **group);

    ZIRK_RESULT getName(char *name, int namelen);
    /* Without those of the groups below it. */
    ZIRK_RESULT getNumChannels(int *numchannels);
    ZIRK_RESULT getChannel(int index, Channel **channel);
};

/* A set of sounds with a common volume and a limit on how many of them play at once. */
class ZIRK_EXPORT SoundGroup
{
public:
    /* Its sounds move to the master sound group. */
    ZIRK_RESULT release();
    ZIRK_RESULT getSystemObject(System **system);

    /* -1, as at first, is no limit. */
    ZIRK_RESULT setMaxAudible(int maxaudible);
    ZIRK_RESULT getMaxAudible(int *maxaudible);
    /* What happens to one more. At first it is refused. */
    ZIRK_RESULT setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR behavior);
    ZIRK_RESULT getMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR *behavior);
    /* How many seconds ZIRK_SOUNDGROUP_BEHAVIOR_MUTE takes to fade one sound out and another in. */
    ZIRK_RESULT setMuteFadeSpeed(float speed);
    ZIRK_RESULT getMuteFadeSpeed(float *speed);
    /* 0 to 1. getAudibility leaves it out: sounds that are to give way when voices are short need a lower priority. */
    ZIRK_RESULT setVolume(float volume);
    ZIRK_RESULT getVolume(float *volume);
    /* All channels that play its sounds. */
    ZIRK_RESULT stop();

    ZIRK_RESULT getName(char *name, int namelen);
    ZIRK_RESULT getNumSounds(int *numsounds);
    ZIRK_RESULT getSound(int index, Sound **sound);
    /* How many channels play its sounds. */
    ZIRK_RESULT getNumPlaying(int *numplaying);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    SoundGroup(const SoundGroup &) = delete;
};

/* A unit that makes or changes sound: a node of the graph that the mixer runs, block by block. */
class ZIRK_EXPORT DSP
{
public:
    /* Disconnects it; the next System::update frees it. Until its `release` callback has come, the mixer may still call
       the others: keep what they use. ZIRK_ERR_DSP_STILL_LINKED while it is in a channel's or group's chain,
       ZIRK_ERR_DSP_SYSTEM_OWNED for the engine's own. */
    ZIRK_RESULT release();
    ZIRK_RESULT getSystemObject(System **system);

    /* --- The graph --- */

    /* Makes `input` feed this unit. One that feeds several runs once for all of them, and a channel or group keeps the
       speed and the delay of its place in the tree of groups. In units that feed each other in a circle sound goes
       round once in each block: what comes back louder grows without end. Sound that plays fades in over 64 samples,
       and out again when they are disconnected. ZIRK_ERR_DSP_CONNECT when one has no such side. */
    ZIRK_RESULT addInput(DSP *input, DSPConnection **connection = nullptr,
                         ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD);
    /* The same through a connection of System::createDSPConnection. */
    ZIRK_RESULT addInputPreallocated(DSP *input, DSPConnection **connection);
    /* Null for `target` is every unit, null for `connection` the first one to it. */
    ZIRK_RESULT disconnectFrom(DSP *target, DSPConnection *connection = nullptr);
    ZIRK_RESULT disconnectAll(bool inputs, bool outputs);
    ZIRK_RESULT getNumInputs(int *numinputs);
    ZIRK_RESULT getNumOutputs(int *numoutputs);
    ZIRK_RESULT getInput(int index, DSP **input, DSPConnection **inputconnection);
    ZIRK_RESULT getOutput(int index, DSP **output, DSPConnection **outputconnection);

    /* --- Running --- */

    /* Inactive units, as they all are at first, are not run, nor is what feeds them. Chains and playDSP
       activate theirs. What sounds breaks off with a click: setBypass fades. */
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool *active);
    /* Passes the input on unchanged. The change is a short fade, and a unit that comes back has forgotten the sound so
       far. */
    ZIRK_RESULT setBypass(bool bypass);
    ZIRK_RESULT getBypass(bool *bypass);
    /* The volume of what enters the unit, of what leaves it, and of the input that goes past it: 1, 1 and 0 at
       first. */
    ZIRK_RESULT setWetDryMix(float prewet, float postwet, float dry);
    ZIRK_RESULT getWetDryMix(float *prewet, float *postwet, float *dry);
    /* What the unit works in. All 0 follows the signal: one input gives its own format, several meet in the mixer's. So
       it may change while the unit runs. `channelmask` has no effect. */
    ZIRK_RESULT setChannelFormat(unsigned int channelmask, int numchannels, ZIRK_SPEAKERMODE source_speakermode);
    ZIRK_RESULT getChannelFormat(unsigned int *channelmask, int *numchannels, ZIRK_SPEAKERMODE *source_speakermode);
    /* What the unit would make of such an input. */
    ZIRK_RESULT getOutputChannelFormat(unsigned int inmask, int inchannels, ZIRK_SPEAKERMODE inspeakermode,
                                       unsigned int *outmask, int *outchannels, ZIRK_SPEAKERMODE *outspeakermode);
    /* Forgets the sound so far: echoes, filters, meters. What plays fades over to what a new unit makes of it. */
    ZIRK_RESULT reset();
    /* Tells when the unit needs the data of setParameterData no longer. */
    ZIRK_RESULT setCallback(ZIRK_DSP_CALLBACK callback);

    /* --- Parameters: by index, see zirk_units.h; values out of range are moved to the nearest end --- */

    ZIRK_RESULT setParameterFloat(int index, float value);
    ZIRK_RESULT setParameterInt(int index, int value);
    ZIRK_RESULT setParameterBool(int index, bool value);
    /* For most units the engine copies nothing: the data stays the host's until the unit hands it back, see
       setCallback. */
    ZIRK_RESULT setParameterData(int index, void *data, unsigned int length);
    /* The value and, when `valuestr` is given, its text, which is empty for the pan unit. */
    ZIRK_RESULT getParameterFloat(int index, float *value, char *valuestr, int valuestrlen);
    ZIRK_RESULT getParameterInt(int index, int *value, char *valuestr, int valuestrlen);
    ZIRK_RESULT getParameterBool(int index, bool *value, char *valuestr, int valuestrlen);
    /* The data belongs to the unit and is good until it is asked for again. What a unit measures (spectra, loudness)
       comes as one whole, also while the mixer runs: ask again for what is newer. */
    ZIRK_RESULT getParameterData(int index, void **data, unsigned int *length, char *valuestr, int valuestrlen);
    ZIRK_RESULT getNumParameters(int *numparams);
    /* Its name, type, range and default. */
    ZIRK_RESULT getParameterInfo(int index, ZIRK_DSP_PARAMETER_DESC **desc);
    /* The first parameter with a ZIRK_DSP_PARAMETER_DATA_TYPE; -1 and ZIRK_ERR_BAD_ARGUMENT when there is none. */
    ZIRK_RESULT getDataParameterIndex(int datatype, int *index);
    /* ZIRK_ERR_NOT_SUPPORTED for units without a dialog, which all built-in ones are. */
    ZIRK_RESULT showConfigDialog(void *hwnd, bool show);

    /* --- Figures --- */

    /* `name` has room for 32 bytes. */
    ZIRK_RESULT getInfo(char *name, unsigned int *version, int *channels, int *configwidth, int *configheight);
    /* ZIRK_DSP_TYPE_UNKNOWN for plugins. */
    ZIRK_RESULT getType(ZIRK_DSP_TYPE *type);
    /* True while it has nothing to do. */
    ZIRK_RESULT getIdle(bool *idle);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);
    /* Measures what enters and what leaves the unit. */
    ZIRK_RESULT setMeteringEnabled(bool inputenabled, bool outputenabled);
    ZIRK_RESULT getMeteringEnabled(bool *inputenabled, bool *outputenabled);
    /* Levels since the last System::update; ZIRK_ERR_WRONG_TYPE for a side that is not measured. Who asks less often
       than the engine is updated misses peaks: under the event runtime ask in ZIRK_QUORIN_SYSTEM_CALLBACK_POSTUPDATE,
       and keep the highest. */
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *inputinfo, ZIRK_DSP_METERING_INFO *outputinfo);
    /* Microseconds of the last block, without and with the units that feed it. Needs ZIRK_INIT_PROFILE_ENABLE. */
    ZIRK_RESULT getCPUUsage(unsigned int *exclusive, unsigned int *inclusive);

    DSP(const DSP &) = delete;
};

/* What carries the sound of one unit into another. It ends when the units are disconnected. */
class ZIRK_EXPORT DSPConnection
{
public:
    ZIRK_RESULT getInput(DSP **input);
    ZIRK_RESULT getOutput(DSP **output);
    /* The volume, 1 at first. */
    ZIRK_RESULT setMix(float volume);
    ZIRK_RESULT getMix(float *volume);
    /* See ChannelControl::setMixMatrix. Null also clears the connection's user data. */
    ZIRK_RESULT setMixMatrix(float *matrix, int outchannels, int inchannels, int inchannel_hop = 0);
    ZIRK_RESULT getMixMatrix(float *matrix, int *outchannels, int *inchannels, int inchannel_hop = 0);
    ZIRK_RESULT getType(ZIRK_DSPCONNECTION_TYPE *type);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    DSPConnection(const DSPConnection &) = delete;
};

/* Walls between sounds and the first listener. 3D channels and groups behind them get quieter within half a second
   (geometryMaxFadeTime in ZIRK_ADVANCEDSETTINGS). In systems with ZIRK_INIT_CHANNEL_LOWPASS channels get duller
   instead: what is deep, such as an engine's hum, keeps its level. Where a wall should stop it, lower their volume.
   Events are not occluded: let a parameter or the volume of each follow System::getGeometryOcclusion. */
class ZIRK_EXPORT Geometry
{
public:
    /* Runs System::update once, so that the sounds behind it come back. */
    ZIRK_RESULT release();

    /* --- Polygons --- */

    /* Flat and convex, with at least 3 corners, in the object's own space. Occlusion, 0 to 1, is what it takes from the
       sound itself and from its way to the reverbs; the next wall takes its part of the rest, until less than 5 % is
       left of both. A polygon that is not double-sided occludes only sounds before its front, for a listener behind it.
       Seen from the front, its corners go clockwise, in right-handed systems the other way. */
    ZIRK_RESULT addPolygon(float directocclusion, float reverbocclusion, bool doublesided, int numvertices,
                           const ZIRK_VECTOR *vertices, int *polygonindex);
    ZIRK_RESULT getNumPolygons(int *numpolygons);
    ZIRK_RESULT getMaxPolygons(int *maxpolygons, int *maxvertices);
    ZIRK_RESULT getPolygonNumVertices(int index, int *numvertices);
    ZIRK_RESULT setPolygonVertex(int index, int vertexindex, const ZIRK_VECTOR *vertex);
    ZIRK_RESULT getPolygonVertex(int index, int vertexindex, ZIRK_VECTOR *vertex);
    /* See addPolygon. */
    ZIRK_RESULT setPolygonAttributes(int index, float directocclusion, float reverbocclusion, bool doublesided);
    ZIRK_RESULT getPolygonAttributes(int index, float *directocclusion, float *reverbocclusion, bool *doublesided);

    /* --- The whole object in the world --- */

    /* An inactive object occludes nothing. */
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool *active);
    /* Where its z and y point to: two vectors of length 1 at a right angle, else ZIRK_ERR_BAD_VECTORS. */
    ZIRK_RESULT setRotation(const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up);
    ZIRK_RESULT getRotation(ZIRK_VECTOR *forward, ZIRK_VECTOR *up);
    ZIRK_RESULT setPosition(const ZIRK_VECTOR *position);
    ZIRK_RESULT getPosition(ZIRK_VECTOR *position);
    /* Along its own axes; not 0. */
    ZIRK_RESULT setScale(const ZIRK_VECTOR *scale);
    ZIRK_RESULT getScale(ZIRK_VECTOR *scale);

    /* For System::loadGeometry. With null data, `datasize` receives the bytes that are needed; `data` must have just
       that size. It doesn't say whether the object is active: one that was loaded always is. */
    ZIRK_RESULT save(void *data, int *datasize);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    Geometry(const Geometry &) = delete;
};

/* A zone of the world with a reverb of its own. While the first listener is in it, all channels sound in it, 2D ones
   too: ChannelControl::setReverbProperties says how much, for reverb 0 unless reverb3Dinstance in ZIRK_ADVANCEDSETTINGS
   names another one. Where zones meet, the listener hears a blend. A new zone has no size and is silent. */
class ZIRK_EXPORT Reverb3D
{
public:
    ZIRK_RESULT release();

    /* Full inside `mindistance`, gone at `maxdistance`. Walls before the centre hold it back. */
    ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *position, float mindistance, float maxdistance);
    ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *position, float *mindistance, float *maxdistance);
    /* How it sounds there. */
    ZIRK_RESULT setProperties(const ZIRK_REVERB_PROPERTIES *properties);
    ZIRK_RESULT getProperties(ZIRK_REVERB_PROPERTIES *properties);
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool *active);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    Reverb3D(const Reverb3D &) = delete;
};

} // namespace ZIRK

#endif
