/* The engine as C++ classes. A program that plays a sound:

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

   Objects are handles: the engine creates them, and release() destroys them. Do not use a handle after release(): a new
   object may get the same handle, and a second release() would destroy this new object. The handles of channels are
   never used again.

   Every method returns a ZIRK_RESULT, which is ZIRK_OK on success. Besides the results that its comment names, any
   method can fail with:

       ZIRK_ERR_BAD_HANDLE     the object no longer exists
       ZIRK_ERR_BAD_ARGUMENT   a value is out of range, or a pointer that is needed is null
       ZIRK_ERR_BAD_FLOAT      a number is NaN or infinite
       ZIRK_ERR_NO_MEMORY      there is not enough memory
       ZIRK_ERR_WRONG_THREAD   the call would have to wait, but is made inside a callback that must not wait

   Where a method returns several values, you can pass null for those that you do not need. Lengths and times in samples
   count the samples of one channel, also called frames.

   The word channel has two meanings: a Channel plays a sound, and the channels of a sound are its signals, such as left
   and right.

   Text and file names are UTF-8. A file name that is not valid UTF-8 fails with ZIRK_ERR_INTERNAL_FAULT, even if the
   file exists.

   Any thread can call any method, with two exceptions: do not release an object while another thread uses it, and
   create and release all systems on one thread. */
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
   time. A call that uses objects of two systems together fails with ZIRK_ERR_BAD_ARGUMENT. */
class ZIRK_EXPORT System
{
public:
    /* --- Start, update and end --- */

    /* Opens the output and starts the mixer. `maxchannels`: how many channels can play at the same time, virtual
       (silent) ones included, up to 4095; setSoftwareChannels limits how many of them are mixed. `flags`: ZIRK_INIT_*
       values, combined with |. `extradriverdata` is passed to the output: the file name for the WAV writers, your own
       data for an output that you registered or loaded, otherwise null. Without any sound device the engine runs in
       silence. Fails with ZIRK_ERR_AFTER_INIT if the system is already initialised. */
    ZIRK_RESULT init(int maxchannels, ZIRK_INITFLAGS flags, void *extradriverdata);
    /* Stops all sounds and closes the output. Before you call close, release the objects that you have created. The
       settings stay, and you can call init again. Outputs that mix in System::update, such as
       ZIRK_OUTPUTTYPE_WAVWRITER_NRT, mix two last blocks before they close. While close runs, calls from other threads
       fail with ZIRK_ERR_NOT_INITIALISED. Fails with ZIRK_ERR_WRONG_THREAD inside any callback. */
    ZIRK_RESULT close();
    /* Closes the system and frees it, together with the sounds and sound groups that still exist. Fails with
       ZIRK_ERR_WRONG_THREAD inside any callback. */
    ZIRK_RESULT release();
    /* Does the engine's regular work: moves channels through the 3D world, decides which channels are mixed, calls your
       callbacks, and mixes a block if the output does not run in real time. Call it once in each frame of the game. */
    ZIRK_RESULT update();
    /* Returns the version of the library, in the format of ZIRK_VERSION, and its build number. */
    ZIRK_RESULT getVersion(unsigned int *version, unsigned int *buildnumber = nullptr);
    /* Stops the mixer and the sound device, for example while the application is in the background. mixerResume starts
       both again, and all sounds continue where they were. Sounds that you start while the mixer is suspended all begin
       at mixerResume.
       Note: close, release and setOutput fail while the mixer is suspended. Call mixerResume first, also before you
       quit. */
    ZIRK_RESULT mixerSuspend();
    /* Starts the mixer and the sound device again after mixerSuspend. */
    ZIRK_RESULT mixerResume();
    /* Keeps the mixer from starting its next block until you call unlockDSP, so that all changes in between are heard
       at the same time. Be quick: other threads that call the engine wait. Call unlockDSP on the same thread, once for
       each lockDSP. */
    ZIRK_RESULT lockDSP();
    /* Lets the mixer continue after lockDSP. */
    ZIRK_RESULT unlockDSP();

    /* --- Output and driver (device): where the sound goes --- */

    /* Chooses where the mixed sound goes. After init, playback moves to the new output. If the new output can't be
       started, the call fails and the previous output continues to play. Without any device there is silence until one
       is connected. After close, init starts the chosen output again. */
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
    /* Returns the properties of a driver (device). `id`: 0 to getNumDrivers - 1. `name` receives at most `namelen`
       bytes of UTF-8, terminator included; a longer name is cut without an error. `guid` is always the same for the
       same device. `systemrate` is in Hz.
       Note: a sound server does not tell which speakers its device has. The driver is reported as stereo, but plays
       every speaker mode that you choose with setSoftwareFormat. */
    ZIRK_RESULT getDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                              ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels);
    /* Chooses the driver (device) that plays; 0 is the default device. If the device can't be started, the call fails
       and the previous device continues to play. */
    ZIRK_RESULT setDriver(int driver);
    ZIRK_RESULT getDriver(int *driver);

    /* --- Settings --- */

    /* Sets how many channels are mixed at the same time, 64 by default. If more channels can be heard, the most
       important ones are mixed: those with the best priority (Channel::setPriority) and, among these, the loudest ones.
       All other channels continue silently, as virtual channels. Paused, silent and not yet started channels don't
       count. A channel that starts or gets louder is mixed immediately if it is now important enough. The channel that
       becomes virtual in its place fades out first, so for a moment a few more channels are mixed. Fails with
       ZIRK_ERR_AFTER_INIT after init. */
    ZIRK_RESULT setSoftwareChannels(int numsoftwarechannels);
    ZIRK_RESULT getSoftwareChannels(int *numsoftwarechannels);
    /* Sets the format of the mixer. `samplerate`: 8000 to 192000 Hz, 48000 by default; 0 keeps the current rate.
       `speakermode`: by default ZIRK_SPEAKERMODE_DEFAULT, the speakers that the device has at init, at least stereo.
       The mode then stays the same, even with another device. `numrawspeakers`: the number of channels, up to 32, for
       ZIRK_SPEAKERMODE_RAW only. Fails with ZIRK_ERR_AFTER_INIT after init.
       Note: if a device with more speakers may be connected later, choose its speaker mode here. Devices with fewer
       speakers get a downmix.
       Note: a mono mixer adds up both sides of a stereo sound, each with a gain of 0.71. A sound that is loud on both
       sides clips unless you turn it down. */
    ZIRK_RESULT setSoftwareFormat(int samplerate, ZIRK_SPEAKERMODE speakermode, int numrawspeakers);
    ZIRK_RESULT getSoftwareFormat(int *samplerate, ZIRK_SPEAKERMODE *speakermode, int *numrawspeakers);
    /* Sets the size of the mixer's buffer. `bufferlength`: frames per block, 512 by default; rounded up to a multiple
       of 4. `numbuffers`: how many blocks the mixer may be ahead of the device, at least 2, 4 by default. Fewer and
       shorter blocks give a lower latency, but make underruns more likely. The convolution reverb needs a block size
       that is a power of two. Fails with ZIRK_ERR_AFTER_INIT after init. */
    ZIRK_RESULT setDSPBufferSize(unsigned int bufferlength, int numbuffers);
    ZIRK_RESULT getDSPBufferSize(unsigned int *bufferlength, int *numbuffers);
    /* Sets how much of its file each stream reads ahead, for streams that are opened from now on; 16384 raw bytes by
       default. `filebuffersizetype`: ZIRK_TIMEUNIT_MS, _PCM, _PCMBYTES or _RAWBYTES. */
    ZIRK_RESULT setStreamBufferSize(unsigned int filebuffersize, ZIRK_TIMEUNIT filebuffersizetype);
    ZIRK_RESULT getStreamBufferSize(unsigned int *filebuffersize, ZIRK_TIMEUNIT *filebuffersizetype);
    /* Changes settings that few games need: see ZIRK_ADVANCEDSETTINGS. If a field is 0, and 0 is not valid for it,
       the engine keeps its current setting, and the call writes this setting into the field. */
    ZIRK_RESULT setAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings);
    ZIRK_RESULT getAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings);

    /* Makes the engine read files through your callbacks instead of from the disk. You need `useropen` and `userclose`,
       and either `userread` and `userseek` or `userasyncread` and `userasynccancel`; with fewer callbacks, the engine
       reads from the disk again. `blockalign`: reads are multiples of this many bytes, 2048 by default; a negative
       value keeps the current one. Files that are already open keep the callbacks that opened them. */
    ZIRK_RESULT setFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                              ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek,
                              ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread,
                              ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel, int blockalign);
    /* Sets callbacks that watch how the engine uses files. Unlike those of setFileSystem, these callbacks don't replace
       the access to a file: they are only told when the engine opens a file, reads from it, seeks in it or closes it.
       This applies to all files that the engine opens from now on. Any callback may be null. In `useropen`, `userdata`
       is the address of a `void *`: the pointer that you store there is the `userdata` of the other callbacks. In
       `userread`, `sizebytes` and `bytesread` are both the number of bytes that were read. */
    ZIRK_RESULT attachFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                                 ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek);
    /* Sets the proxy for network streams: "host:port" or "user:password@host:port"; an empty text for none. All systems
       share this setting. */
    ZIRK_RESULT setNetworkProxy(const char *proxy);
    ZIRK_RESULT getNetworkProxy(char *proxy, int proxylen);
    /* Sets how long a sound waits for a server, in milliseconds, 5000 by default. After that time, the sound fails with
       ZIRK_ERR_NET_SOCKET_FAULT. All systems share this setting. */
    ZIRK_RESULT setNetworkTimeout(int timeoutms);
    ZIRK_RESULT getNetworkTimeout(int *timeoutms);

    /* Sets the callback that tells you what happens in the engine. `callbackmask`: the types that you want,
       ZIRK_SYSTEM_CALLBACK_* combined with |. Some reports, such as those of failed calls, belong to no system: their
       `system` is null. If there are several systems, the last call of this function decides for all of them who
       receives these reports, and of which types.
       If the previous callback is running, this function waits until it has returned, unless you are inside a callback
       yourself. So don't hold a lock that the previous callback needs. */
    ZIRK_RESULT setCallback(ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE callbackmask = 0xFFFFFFFF);
    /* Sets a pointer of your own. The callback of setCallback receives it too. */
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    /* --- Statistics --- */

    /* Returns how much processor time the parts of the engine use. */
    ZIRK_RESULT getCPUUsage(ZIRK_CPU_USAGE *usage);
    /* Returns how many bytes were read from the disk since init: for sounds that are loaded into memory, for streams,
       and for everything else. Files that are read through setFileSystem don't count. */
    ZIRK_RESULT getFileUsage(int64_t *samplebytesread, int64_t *streambytesread, int64_t *otherbytesread);
    /* Returns how many channels play (`channels`), and how many of them are mixed, that is, not virtual
       (`realchannels`). */
    ZIRK_RESULT getChannelsPlaying(int *channels, int *realchannels = nullptr);

    /* --- Plugins: codecs, DSP units and outputs, known by their handles --- */

    /* Sets the folder where loadPlugin looks first, at most 255 bytes. */
    ZIRK_RESULT setPluginPath(const char *path);
    /* Loads a plugin library by its file name, with or without the extension (".so" or ".dll"). `priority` only matters
       for codecs: those with a low number are tried first; the built-in ones have 250 to 2600. Fails with
       ZIRK_ERR_FILE_MISSING if the library does not exist, ZIRK_ERR_FILE_LOAD if it is not a plugin or needs a library
       that is missing (the log names it), and ZIRK_ERR_PLUGIN_SDK if it was built for another version. */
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

    /* --- Creating objects --- */

    /* Opens a sound from a file, a URL or memory, depending on `mode`. `exinfo` may be null for files. With
       ZIRK_NONBLOCKING the call returns immediately, and Sound::getOpenState tells when the sound is ready. Fails with
       ZIRK_ERR_FILE_MISSING if the file does not exist, and with ZIRK_ERR_FORMAT if no codec can read it.
       URLs look like "http://user:password@host:port/path". While a radio station plays, its titles arrive as the tags
       ARTIST and TITLE. "https" addresses are fetched without encryption, so the password is never sent to them.
       Music modules and MIDI files become streams unless `mode` says otherwise; with ZIRK_NONBLOCKING alone they are
       decoded into memory. Radio stations, and modules and MIDI files of more than 20 minutes, can't be decoded into
       memory: then the call fails with ZIRK_ERR_NO_MEMORY.
       A playlist can't be played: its entries are tags with the names FILE, TITLE and LENGTH. "zirk:///remote/NAME"
       opens the file NAME on the computer of a tool that is connected to your program (ZIRK_INIT_PROFILE_ENABLE). */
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

    /* Plays a sound on a new channel. `channelgroup`: null is the master group. `paused`: true starts the channel
       paused, so that you can change its settings before it is heard; then call ChannelControl::setPaused(false).
       `channel` receives the new channel, and may be null. If no channel is free, the least important one fades out and
       is used for this sound. On stereo speakers, a mono sound plays with a gain of 0.71 on each side.
       Fails with ZIRK_ERR_NOT_YET_READY while the sound opens or seeks, ZIRK_ERR_GROUP_FULL if its sound group is full,
       and ZIRK_ERR_SUBSOUND_MISMATCH if the sound only contains subsounds.
       Note: a stream that was opened with ZIRK_NONBLOCKING is heard immediately when you play it for the first time.
       When you play it again, it first seeks to its start in the background. Streams that you play again in the same
       frame of the game begin together. */
    ZIRK_RESULT playSound(Sound *sound, ChannelGroup *channelgroup, bool paused, Channel **channel);
    /* Plays a DSP unit that generates sound, on a new channel. A unit plays on one channel at a time: when you play it
       again, the previous channel stops immediately. `channelgroup`: null is the master group.
       Note: if the unit has a `read` callback (ZIRK_DSP_DESCRIPTION), the engine expects that its output has one
       channel for each speaker. If the output is mono, set this with DSP::setChannelFormat first; otherwise a pan makes
       it 3 dB softer, and a 3D position 3 dB louder. */
    ZIRK_RESULT playDSP(DSP *dsp, ChannelGroup *channelgroup, bool paused, Channel **channel);
    /* Returns a channel by its number, 0 to `maxchannels` - 1 of init. This handle always means the sound that the
       channel is playing at the moment. It differs from the handle that playSound returned; both work. */
    ZIRK_RESULT getChannel(int channelid, Channel **channel);
    /* Returns the group at the top, through which everything that is heard passes. To process or record the whole mix,
       add a DSP unit at the head of this group. */
    ZIRK_RESULT getMasterChannelGroup(ChannelGroup **channelgroup);
    /* Returns the sound group of all sounds that are in no other group. */
    ZIRK_RESULT getMasterSoundGroup(SoundGroup **soundgroup);
    /* Sends a group to an additional output of the device (a port), such as the speaker of a controller. `portindex`:
       which port of this type; ZIRK_PORT_INDEX_NONE if the ports have no numbers. `passthru`: whether the group is also
       heard in the main mix. Sounds that are playing crossfade to the port. Fails with ZIRK_ERR_NOT_SUPPORTED if the
       output has no ports, and with ZIRK_ERR_BAD_ARGUMENT for the master group. */
    ZIRK_RESULT attachChannelGroupToPort(ZIRK_PORT_TYPE porttype, uint64_t portindex, ChannelGroup *channelgroup,
                                         bool passthru = false);
    /* Detaches the group from its port. When the last group is detached, the port closes and its sound is cut off: fade
       loud sounds out first. */
    ZIRK_RESULT detachChannelGroupFromPort(ChannelGroup *channelgroup);

    /* --- The 3D world --- */

    /* Sets the scale of the 3D world; all values are 1 by default. `dopplerscale`: the strength of the doppler effect;
       at 1, sound travels at 340 metres per second. `distancefactor`: how many units make a metre. `rolloffscale`: how
       fast sounds get softer with distance. */
    ZIRK_RESULT set3DSettings(float dopplerscale, float distancefactor, float rolloffscale);
    ZIRK_RESULT get3DSettings(float *dopplerscale, float *distancefactor, float *rolloffscale);
    /* Sets the number of listeners, 1 to 8; more than one is for split screens. Each sound is heard by the nearest
       listener. With more than one listener, sounds have no direction and no doppler effect. */
    ZIRK_RESULT set3DNumListeners(int numlisteners);
    ZIRK_RESULT get3DNumListeners(int *numlisteners);
    /* Sets where a listener is, how it moves (`vel`, in units per second) and where it looks. `forward` and `up` must
       have a length of 1 and be perpendicular, otherwise the call fails with ZIRK_ERR_BAD_VECTORS. A null vector keeps
       its current value. By default a listener is at the origin and looks along z, in right-handed systems too.
       Note: in a right-handed system, set the direction before the first sound. By default, x is on the listener's
       right, but as soon as you set `forward` to z yourself, x is on the left.
       Note: vectors that are not perpendicular are stored anyway, although the call fails. Later calls then fail, too,
       until you set both vectors again. */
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
    /* Returns how much of a sound at `source` the walls between it and `listener` block, from 0 (nothing) to 1
       (everything). `direct`: of the sound itself. `reverb`: of what the sound sends to the reverbs. */
    ZIRK_RESULT getGeometryOcclusion(const ZIRK_VECTOR *listener, const ZIRK_VECTOR *source, float *direct,
                                     float *reverb);

    /* --- Speakers --- */

    /* Sets the direction of a speaker from the listener, seen from above: `x` to the right, `y` to the front. The
       distance does not matter. A speaker that is not `active` gets no 3D sound.
       Note: each start of a driver resets all speakers to their usual places. Set yours again in the callback
       ZIRK_SYSTEM_CALLBACK_DRIVERSTARTED, which comes after every start except the one in init. */
    ZIRK_RESULT setSpeakerPosition(ZIRK_SPEAKER speaker, float x, float y, bool active);
    ZIRK_RESULT getSpeakerPosition(ZIRK_SPEAKER speaker, float *x, float *y, bool *active);
    /* Returns the number of channels of a speaker mode; for ZIRK_SPEAKERMODE_DEFAULT, those of the mixer. Only works
       after init. */
    ZIRK_RESULT getSpeakerModeChannels(ZIRK_SPEAKERMODE mode, int *channels);
    /* Returns the gains with which the event runtime converts one speaker mode to another. Sounds that you play
       yourself are converted with other gains. `matrix` receives a row for each target channel. `matrixhop`: the number
       of values from the start of one row to the start of the next, at most 32; 0 is the number of source channels. */
    ZIRK_RESULT getDefaultMixMatrix(ZIRK_SPEAKERMODE sourcespeakermode, ZIRK_SPEAKERMODE targetspeakermode,
                                    float *matrix, int matrixhop);

    /* --- Recording --- */

    /* Returns how many recording devices there were since init (`numdrivers`), and how many of them are connected now
       (`numconnected`). A device keeps its number when others come and go. */
    ZIRK_RESULT getRecordNumDrivers(int *numdrivers, int *numconnected);
    /* Returns the properties of a recording device. `id`: 0 to `numdrivers` - 1 of getRecordNumDrivers. `state`:
       ZIRK_RECORD_DRIVER_* values, combined with |. */
    ZIRK_RESULT getRecordDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                                    ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, unsigned int *state);
    /* Returns the position that a recording has reached in its sound, in samples; 0 when the recording has ended.
       A recording that was started without `loop` ends by itself when the sound is full. Fails with
       ZIRK_ERR_RECORD_LOST if the device was disconnected. */
    ZIRK_RESULT getRecordPosition(int id, unsigned int *position);
    /* Starts to record into `sound`, and fills it from its beginning on. `sound` must be a sound in memory that you
       created with the wanted format and length: see ZIRK_OPENUSER. `loop`: whether to start again at the beginning
       when the sound is full. `id`: 0 is the default microphone. If none is connected, the call fails with
       ZIRK_ERR_NO_DEVICE, and ZIRK_SYSTEM_CALLBACK_RECORDLISTCHANGED tells when to try again. Other threads can call
       the engine while the device opens. */
    ZIRK_RESULT recordStart(int id, Sound *sound, bool loop);
    ZIRK_RESULT recordStop(int id);
    /* Returns whether the device records. Fails with ZIRK_ERR_RECORD_LOST if the device was disconnected. */
    ZIRK_RESULT isRecording(int id, bool *recording);

    System(const System &) = delete;
};

/* Something that can be played: a sound in memory (a sample), a stream, or a file that contains several sounds
   (subsounds). While a sound opens in the background, most methods fail with ZIRK_ERR_NOT_YET_READY. */
class ZIRK_EXPORT Sound
{
public:
    /* Frees the sound and stops all channels that play it. If the sound is a stream, its channel's callback reports
       ZIRK_CHANNELCONTROL_CALLBACK_END; for other sounds no callback comes. */
    ZIRK_RESULT release();
    ZIRK_RESULT getSystemObject(System **system);

    /* Gives direct access to `length` bytes of a sound in memory, from the byte `offset` on. `ptr1` and `len1` receive
       this piece. If it is longer than the rest of the sound, `ptr2` and `len2` receive a second piece, which begins at
       the start of the sound; otherwise `ptr2` is null. Call unlock when you are done. */
    ZIRK_RESULT lock(unsigned int offset, unsigned int length, void **ptr1, void **ptr2, unsigned int *len1,
                     unsigned int *len2);
    /* Ends the access that lock gave. Pass the pointers and lengths that lock returned. */
    ZIRK_RESULT unlock(void *ptr1, void *ptr2, unsigned int len1, unsigned int len2);

    /* --- What channels start with --- */

    /* Sets the frequency and priority that channels start with when they play this sound. `frequency` is in Hz;
       `priority` is 0 (most important) to 256. */
    ZIRK_RESULT setDefaults(float frequency, int priority);
    ZIRK_RESULT getDefaults(float *frequency, int *priority);
    /* Sets the distances between which a 3D sound gets softer: nearer than `min` it gets no louder, farther than `max`
       no softer. By default 1 and 10000 metres. Channels start with these values. */
    ZIRK_RESULT set3DMinMaxDistance(float min, float max);
    ZIRK_RESULT get3DMinMaxDistance(float *min, float *max);
    /* Sets the cone in which a 3D sound is loudest, for sounds that point in a direction. Both angles are full angles
       in degrees. Inside the inner cone the sound has its full volume, outside the outer cone it has `outsidevolume` (0
       to 1). Channels start with these values. */
    ZIRK_RESULT set3DConeSettings(float insideconeangle, float outsideconeangle, float outsidevolume);
    ZIRK_RESULT get3DConeSettings(float *insideconeangle, float *outsideconeangle, float *outsidevolume);
    /* Sets the volume curve for ZIRK_3D_ROLLOFF_CUSTOM. In each point, `x` is a distance and `y` the volume there (0 to
       1); sort the points by distance. Keep the array: the engine does not copy it. */
    ZIRK_RESULT set3DCustomRolloff(ZIRK_VECTOR *points, int numpoints);
    ZIRK_RESULT get3DCustomRolloff(ZIRK_VECTOR **points, int *numpoints);

    /* --- Subsounds --- */

    /* Returns one of the sounds that this sound contains. The subsound is released together with this sound. `index`: 0
       to getNumSubSounds - 1.
       Note: all subsounds of a stream share one decoder and one object, which becomes the subsound that you asked for
       last. So ask for each one right before you play it. While one of them plays, the call fails with
       ZIRK_ERR_NOT_YET_READY. */
    ZIRK_RESULT getSubSound(int index, Sound **subsound);
    /* Returns the sound that contains this subsound; null if the sound is not a subsound. */
    ZIRK_RESULT getSubSoundParent(Sound **parentsound);
    /* Returns the number of subsounds; 0 for a plain sound. */
    ZIRK_RESULT getNumSubSounds(int *numsubsounds);

    /* --- Properties --- */

    /* Returns the title from the tags or, without a title, the name of the file without its folder. */
    ZIRK_RESULT getName(char *name, int namelen);
    /* Returns the length in the unit `lengthtype`; 0xFFFFFFFF if the length can't be known. */
    ZIRK_RESULT getLength(unsigned int *length, ZIRK_TIMEUNIT lengthtype);
    /* Returns the file format that the sound came from (`type`) and the format of its samples. `bits`: bits per decoded
       sample. */
    ZIRK_RESULT getFormat(ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format, int *channels, int *bits);
    /* Returns the number of all tags, and the number of those that are new or have changed since you last read them
       with getTag. */
    ZIRK_RESULT getNumTags(int *numtags, int *numtagsupdated);
    /* Returns a tag. `name`: null for any name; upper and lower case matter. `index`: counts the tags with this name
       from 0; -1 finds the next tag that is new or has changed. Fails with ZIRK_ERR_TAG_MISSING if there is none. */
    ZIRK_RESULT getTag(const char *name, int index, ZIRK_TAG *tag);
    /* Tells how far a sound has opened in the background, and how well a stream is supplied with data. The return value
       is the result of opening the sound, or of the last seek in the background.
       `percentbuffered`: how much of its file buffer a stream has read ahead. `diskbusy`: whether the engine reads from
       the file at the moment. A paused stream has finished reading ahead when `diskbusy` stays false. `starving`:
       whether the stream waits for data. If so, pause its channel until `diskbusy` stays false, or open the stream
       after a call of System::setStreamBufferSize with a larger size.
       Sounds in memory have no percentage. For a loading bar, count the sounds that are ready. */
    ZIRK_RESULT getOpenState(ZIRK_OPENSTATE *openstate, unsigned int *percentbuffered, bool *starving, bool *diskbusy);

    /* Decodes the next `length` bytes of a sound that was opened with ZIRK_OPENONLY. Returns ZIRK_ERR_FILE_EOF at the
       end; `read` receives how many bytes there were. */
    ZIRK_RESULT readData(void *buffer, unsigned int length, unsigned int *read);
    /* Sets where readData continues, in samples. For a sound that stays compressed in memory, `pcm` is in bytes,
       because readData returns its compressed bytes unchanged. */
    ZIRK_RESULT seekData(unsigned int pcm);

    /* --- Groups --- */

    /* Moves the sound to a sound group; null is the master sound group. */
    ZIRK_RESULT setSoundGroup(SoundGroup *soundgroup);
    ZIRK_RESULT getSoundGroup(SoundGroup **soundgroup);

    /* --- Sync points: marks in the sound. The callback of a channel is told when the channel passes one --- */

    ZIRK_RESULT getNumSyncPoints(int *numsyncpoints);
    /* Returns a sync point by its order in the sound: 0 is the first. */
    ZIRK_RESULT getSyncPoint(int index, ZIRK_SYNCPOINT **point);
    /* Returns the name of a sync point and its position in the unit `offsettype`. */
    ZIRK_RESULT getSyncPointInfo(ZIRK_SYNCPOINT *point, char *name, int namelen, unsigned int *offset,
                                 ZIRK_TIMEUNIT offsettype);
    /* Adds a sync point to those that the file contains. `offset`: its position in the unit `offsettype`. `name` and
       `point` may be null. */
    ZIRK_RESULT addSyncPoint(unsigned int offset, ZIRK_TIMEUNIT offsettype, const char *name, ZIRK_SYNCPOINT **point);
    ZIRK_RESULT deleteSyncPoint(ZIRK_SYNCPOINT *point);

    /* --- Mode and loop --- */

    /* Sets how channels play the sound: the flags ZIRK_LOOP_*, ZIRK_2D or ZIRK_3D, and ZIRK_3D_*, as described at
       ChannelControl::setMode. The flags that say how the sound was opened can't be changed. Channels start with this
       mode. The ZIRK_LOOP_* flags also change a stream that is playing, immediately.
       Note: unless the sound is a stream, each call removes ZIRK_ONE_AT_A_TIME if `mode` does not contain it. */
    ZIRK_RESULT setMode(ZIRK_MODE mode);
    ZIRK_RESULT getMode(ZIRK_MODE *mode);
    /* Sets how often the sound goes back to the start of its loop: 0 plays it once, -1 loops forever. Channels start
       with this value; in a stream that is playing, it changes immediately.
       Note: a music module that streams without ZIRK_ACCURATE_LENGTH has no known end and always repeats by itself,
       unless you set loop points inside the song. */
    ZIRK_RESULT setLoopCount(int loopcount);
    ZIRK_RESULT getLoopCount(int *loopcount);
    /* Sets the first and the last sample of the loop; both are heard. `loopend`: 0 is the last sample of the sound.
       Channels start with these values; in a stream that is playing, they change immediately. */
    ZIRK_RESULT setLoopPoints(unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
                              ZIRK_TIMEUNIT loopendtype);
    ZIRK_RESULT getLoopPoints(unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
                              ZIRK_TIMEUNIT loopendtype);

    /* --- Music modules and MIDI files: all functions, getters too, fail with ZIRK_ERR_FORMAT for other files --- */

    /* Returns the number of channels of a music module, or the number of MIDI channels that are in use. Fails with
       ZIRK_ERR_FORMAT for other files. */
    ZIRK_RESULT getMusicNumChannels(int *numchannels);
    /* Sets the volume of one channel of a music module or MIDI file, 0 to 1. `channel`: counted from 0; in MIDI files
       the number of the MIDI channel, 0 to 15, with the drums on 9. In a stream that is playing, the change is heard
       after 0.4 s. Has no effect on a song that was decoded into memory, because it is already mixed. Fails with
       ZIRK_ERR_FORMAT for other files. */
    ZIRK_RESULT setMusicChannelVolume(int channel, float volume);
    ZIRK_RESULT getMusicChannelVolume(int channel, float *volume);
    /* Sets the speed of a music module or MIDI file, 0.01 to 100; 1 is the speed of the file. In a stream that is
       playing, the change is heard after 0.4 s. The length, positions, loop points and sync points of the stream change
       with the speed, so that they stay in the same bars. Has no effect on a song that was decoded into memory. Fails
       with ZIRK_ERR_FORMAT for other files. */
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

    /* Stops the channel, or all channels of the group and of the groups below it. The sound is cut off at the next
       block. To fade out instead, use setFadePointRamp together with setDelay. */
    ZIRK_RESULT stop();
    /* Pauses the channel or group, or lets it continue, from the next block on.
       Note: there is no fade, so loud sounds click. For a soft pause, fade out first with setFadePointRamp, and pause
       some updates later. The clock of the parent group, which times delays and fades, keeps running while a channel is
       paused. So when the channel continues, set its delay and its fades again. */
    ZIRK_RESULT setPaused(bool paused);
    ZIRK_RESULT getPaused(bool *paused);
    /* Sets the volume as a linear gain: 1 is unchanged, 0 is silent, and so is everything below 0.00002 (-94 dB). A
       negative volume inverts the signal. */
    ZIRK_RESULT setVolume(float volume);
    ZIRK_RESULT getVolume(float *volume);
    /* Sets whether changes of the volume are smoothed, as they are by default. */
    ZIRK_RESULT setVolumeRamp(bool ramp);
    ZIRK_RESULT getVolumeRamp(bool *ramp);
    /* Returns how loud the channel or group is after volumes, fades, distance and occlusion. This decides which
       channels are mixed when there are too many of the same priority. During a fade-in, the volume at the end of the
       fade counts.
       Note: reverb sends don't count. Behind a wall, a sound can have an audibility of 0 and still be heard through the
       reverbs. With ZIRK_INIT_CHANNEL_LOWPASS, occlusion counts in full, although low frequencies keep their level. */
    ZIRK_RESULT getAudibility(float *audibility);
    /* Sets the speed as a factor: 2 plays an octave higher. At 0 and below, the sound stands still. The precision is
       one millionth; Channel::setFrequency is more exact. */
    ZIRK_RESULT setPitch(float pitch);
    ZIRK_RESULT getPitch(float *pitch);
    /* Silences the channel or group (true), or lets it be heard again (false). The value of setVolume does not
       change. */
    ZIRK_RESULT setMute(bool mute);
    ZIRK_RESULT getMute(bool *mute);
    /* Sets how much the channel or group sends to one of the system's reverbs. `instance`: 0 to 3. `wet`: a linear
       gain; 1 is as loud as the sound itself. Channels start with 1 for each reverb, groups with 0.
       The send of a group is added to those of its channels. To keep music dry, set the sends of its channels to 0.
       The signal is sent from the fader. DSP units before the fader (ZIRK_CHANNELCONTROL_DSP_TAIL) are heard in the
       reverb. Units after the fader (ZIRK_CHANNELCONTROL_DSP_HEAD) or in the groups above are not. To muffle a group in
       the reverb too, put its filter at the tail, and set the sends of its channels to 0 and that of the group to 1. */
    ZIRK_RESULT setReverbProperties(int instance, float wet);
    ZIRK_RESULT getReverbProperties(int instance, float *wet);
    /* Sets how far the low-pass filter of a channel is open: 1 is open, 0 closed. Needs a system with
       ZIRK_INIT_CHANNEL_LOWPASS. Has no effect on groups: add a DSP unit such as ZIRK_DSP_TYPE_LOWPASS to them. For
       groups, getLowPassGain does not change `gain`. */
    ZIRK_RESULT setLowPassGain(float gain);
    ZIRK_RESULT getLowPassGain(float *gain);
    /* Sets the flags ZIRK_LOOP_*, ZIRK_2D or ZIRK_3D, and ZIRK_3D_*. Settings for which `mode` has no flag stay as they
       are. So to end ZIRK_3D_HEADRELATIVE set ZIRK_3D_WORLDRELATIVE, and to go back to the default rolloff set
       ZIRK_3D_ROLLOFF_INVERSE. Only ZIRK_3D_IGNOREGEOMETRY is removed if `mode` does not contain it.
       Note: a group with filters in its chain clicks when it changes between 2D and 3D while it plays. Keep it in 3D,
       and change set3DLevel instead. */
    ZIRK_RESULT setMode(ZIRK_MODE mode);
    ZIRK_RESULT getMode(ZIRK_MODE *mode);
    /* Sets the callback that is told when the channel ends, passes a sync point or becomes virtual: see
       ZIRK_CHANNELCONTROL_CALLBACK_TYPE. Null removes the callback. */
    ZIRK_RESULT setCallback(ZIRK_CHANNELCONTROL_CALLBACK callback);
    /* Returns whether the channel plays; for a group, whether any channel plays in it or in the groups below it. Paused
       channels count. `isplaying` also becomes false when the call fails. */
    ZIRK_RESULT isPlaying(bool *isplaying);

    /* --- Speakers --- */

    /* Places the sound between left (-1) and right (1); 0 is the middle. Replaces what setMixLevelsOutput,
       setMixLevelsInput or setMixMatrix has set. 3D channels are placed by their position instead: the pan only has an
       effect if set3DLevel is below 1.
       The power stays the same at each place: the gains are the square roots of (1 - pan) / 2 and (1 + pan) / 2. So a
       stereo sound is 3 dB softer in the middle than without a pan. Sounds with more channels are mixed down to stereo
       first. */
    ZIRK_RESULT setPan(float pan);
    /* Sets the volume on each speaker. Replaces what setPan, setMixLevelsInput or setMixMatrix has set. For 3D
       channels, this only has an effect if set3DLevel is below 1. */
    ZIRK_RESULT setMixLevelsOutput(float frontleft, float frontright, float center, float lfe, float surroundleft,
                                   float surroundright, float backleft, float backright);
    /* Sets the volume of each channel of the sound. Replaces what setPan, setMixLevelsOutput or setMixMatrix has set.
       For 3D channels, this only has an effect if set3DLevel is below 1. Has no effect on groups. */
    ZIRK_RESULT setMixLevelsInput(float *levels, int numlevels);
    /* Sets a gain from each channel of the sound to each speaker, at most 32 by 32. `matrix` has a row for each
       speaker; null returns to the default. `inchannel_hop`: the number of values from the start of one row to the
       start of the next; 0 is `inchannels`. Replaces what setPan, setMixLevelsOutput or setMixLevelsInput has set. For
       3D channels, this only has an effect if set3DLevel is below 1. */
    ZIRK_RESULT setMixMatrix(float *matrix, int outchannels, int inchannels, int inchannel_hop = 0);
    /* Returns the mix matrix. Set `outchannels` and `inchannels` to the size that you want, or to 0 for the size of the
       stored matrix.
       Note: the stored matrix may be larger than the one that was set. Call this with a null `matrix` first, which only
       returns the size. */
    ZIRK_RESULT getMixMatrix(float *matrix, int *outchannels, int *inchannels, int inchannel_hop = 0);

    /* --- Timing: changes on the exact sample, by the mixer's clock --- */

    /* Returns the mixer's clock in samples. `dspclock`: the clock of this channel or group. `parentclock`: the clock of
       the group that it plays in, which times delays and fades.
       Note: the clock of a group stops while the group is paused, even if the groups above it continue to play. The
       clock also follows the pitch of the group: at 0.5 it runs half as fast. So time each sound by the clock of its
       own group. */
    ZIRK_RESULT getDSPClock(uint64_t *dspclock, uint64_t *parentclock);
    /* Sets when the channel or group begins to be heard (`dspclock_start`) and when it is silent again
       (`dspclock_end`), by the clock of its parent group: see getDSPClock. 0 is no limit. `stopchannels`: whether the
       channel, or all channels of the group, also stop at the end. Otherwise they are only silent. To join two sounds
       without a gap, use the end of the first as the start of the second.
       Note: a sound that starts in its middle fades in over 64 samples. So when you cut one sound in two, let the first
       part play 64 samples longer, and fade it out over these samples.
       Note: after the `dspclock_end` of a group, each sound that starts in the group stops immediately, until you call
       setDelay(0, 0) on the group.
       Note: after a call with an end and `stopchannels`, a later call without `stopchannels` does not take it back: the
       channels still stop at the next end. */
    ZIRK_RESULT setDelay(uint64_t dspclock_start, uint64_t dspclock_end, bool stopchannels = true);
    ZIRK_RESULT getDelay(uint64_t *dspclock_start, uint64_t *dspclock_end, bool *stopchannels = nullptr);
    /* Adds a point to the volume curve: `volume` at the clock `dspclock` of the parent group. Between two points the
       volume changes linearly; it is multiplied with that of setVolume.
       Note: a fade needs two points, one where it begins, with the volume that the sound has there, and one where it
       ends. A single point is a jump. When all points have passed they are deleted. So a point that you add afterwards
       does not continue from them. */
    ZIRK_RESULT addFadePoint(uint64_t dspclock, float volume);
    /* Fades from the current volume to `volume` in the 64 samples before the clock `dspclock` of the parent group. For
       a soft change now, pass the current clock plus 64. */
    ZIRK_RESULT setFadePointRamp(uint64_t dspclock, float volume);
    /* Removes the fade points from one clock to another, both included. The volume stays where it is now. To end all
       fades, pass 0 and UINT64_MAX: the volume then returns to 1 within 64 samples. */
    ZIRK_RESULT removeFadePoints(uint64_t dspclock_start, uint64_t dspclock_end);
    /* Returns the fade points. Set `numpoints` to the size of your arrays; it receives the number of points that were
       written. With null arrays, it receives the number of all points. */
    ZIRK_RESULT getFadePoints(unsigned int *numpoints, uint64_t *point_dspclock, float *point_volume);

    /* --- The chain of DSP units that the sound passes through --- */

    /* Adds a DSP unit to the chain that the sound passes through, from the highest index to 0. `index`: the place in
       the chain, or ZIRK_CHANNELCONTROL_DSP_HEAD (index 0), _FADER or _TAIL. The units at this index and at higher ones
       get an index that is higher by 1. If the unit is in another chain, it is removed from there. If a sound is
       playing, the unit fades in over 64 samples. When the channel or group ends, the unit is not released.
       Note: the units of a channel end with its sound. If an echo should be heard to its end, add it to a group
       instead.
       Note: in a group, the unit at the tail always works in the mixer's speaker mode, or in mono if the group is 3D or
       inside a 3D group. In a channel, it works in the format of the sound. */
    ZIRK_RESULT addDSP(int index, DSP *dsp);
    /* Removes a DSP unit from the chain; null removes all units that you have added. Units that you connected to it
       with DSP::addInput stay connected. The effect of the unit fades out over 64 samples, even if you release the unit
       right after this call. */
    ZIRK_RESULT removeDSP(DSP *dsp);
    /* Returns the DSP unit at a place in the chain. `index` may be ZIRK_CHANNELCONTROL_DSP_HEAD, _FADER or _TAIL. */
    ZIRK_RESULT getDSP(int index, DSP **dsp);
    /* Returns the number of DSP units in the chain, the fader included. */
    ZIRK_RESULT getNumDSPs(int *numdsps);
    /* Moves a DSP unit to another place in the chain. `index` may be ZIRK_CHANNELCONTROL_DSP_HEAD, _FADER or _TAIL. */
    ZIRK_RESULT setDSPIndex(DSP *dsp, int index);
    ZIRK_RESULT getDSPIndex(DSP *dsp, int *index);

    /* --- 3D: most functions, getters too, fail with ZIRK_ERR_NOT_3D if the mode does not have ZIRK_3D --- */

    /* Sets the position, and the velocity in units per second for the doppler effect. A null vector keeps its current
       value. Fails with ZIRK_ERR_NOT_3D if the mode does not have ZIRK_3D.
       Note: a 3D group is heard from one place. The 3D channels and groups in it keep the effects of their distance,
       cone and speed, but are all heard from the direction of the group.
       Note: a sound high above or far below the listener comes from all speakers around the listener. To use the upper
       speakers of 7.1.4, add a ZIRK_DSP_TYPE_PAN unit. */
    ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel);
    ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *pos, ZIRK_VECTOR *vel);
    /* Sets the distances between which the sound gets softer: nearer than `mindistance` it gets no louder, farther than
       `maxdistance` no softer. Fails with ZIRK_ERR_NOT_3D if the mode does not have ZIRK_3D. */
    ZIRK_RESULT set3DMinMaxDistance(float mindistance, float maxdistance);
    ZIRK_RESULT get3DMinMaxDistance(float *mindistance, float *maxdistance);
    /* Sets the cone in which the sound is loudest. Both angles are full angles in degrees. Inside the inner cone the
       sound has its full volume, outside the outer cone it has `outsidevolume` (0 to 1). Fails with ZIRK_ERR_NOT_3D if
       the mode does not have ZIRK_3D. */
    ZIRK_RESULT set3DConeSettings(float insideconeangle, float outsideconeangle, float outsidevolume);
    ZIRK_RESULT get3DConeSettings(float *insideconeangle, float *outsideconeangle, float *outsidevolume);
    /* Sets the direction in which the cone of set3DConeSettings points. Fails with ZIRK_ERR_NOT_3D if the mode does not
       have ZIRK_3D. */
    ZIRK_RESULT set3DConeOrientation(ZIRK_VECTOR *orientation);
    ZIRK_RESULT get3DConeOrientation(ZIRK_VECTOR *orientation);
    /* Sets the volume curve for ZIRK_3D_ROLLOFF_CUSTOM. In each point, `x` is a distance and `y` the volume there (0 to
       1); sort the points by distance. Keep the array: the engine does not copy it.
       Note: a stream keeps the mode for its next play, but not these points. Set them with Sound::set3DCustomRolloff to
       keep them. */
    ZIRK_RESULT set3DCustomRolloff(ZIRK_VECTOR *points, int numpoints);
    ZIRK_RESULT get3DCustomRolloff(ZIRK_VECTOR **points, int *numpoints);
    /* Sets how much is lost on the way to the listener, from 0 (nothing) to 1 (everything). `directocclusion`: of the
       sound itself. `reverbocclusion`: of what it sends to the reverbs. Geometry objects reduce the rest further. With
       ZIRK_INIT_CHANNEL_LOWPASS a channel does not get softer but duller: see Geometry. Fails with ZIRK_ERR_NOT_3D for
       a channel whose mode does not have ZIRK_3D. For groups, this function also works in 2D. But a value that you set
       while the group is 3D has no effect in 2D: call this function again after the change to 2D. */
    ZIRK_RESULT set3DOcclusion(float directocclusion, float reverbocclusion);
    /* Returns the occlusion: for a channel the values of set3DOcclusion, for a group how much of its sound Geometry
       objects block. */
    ZIRK_RESULT get3DOcclusion(float *directocclusion, float *reverbocclusion);
    /* Sets how far apart the channels of the sound are placed around the listener, 0 to 360 degrees, 0 by default.
       Fails with ZIRK_ERR_NOT_3D if the mode does not have ZIRK_3D.
       Note: at 0, all channels come from one place, where they add up. So a stereo file can be 6 dB louder than the
       same sound in mono. */
    ZIRK_RESULT set3DSpread(float angle);
    ZIRK_RESULT get3DSpread(float *angle);
    /* Blends between 3D and 2D: 1, the default, places the sound in the world, 0 plays it on the speakers like a 2D
       sound. Fails with ZIRK_ERR_NOT_3D if the mode does not have ZIRK_3D.
       Note: occlusion counts in full at any level. If a 3D sound behind a wall is to become 2D music, also call
       set3DOcclusion(0, 0) and add ZIRK_3D_IGNOREGEOMETRY to its mode.
       Note: with a spread angle (set3DSpread), a mono sound is softer in 2D: by 3 dB, or by 6 dB after setPan. */
    ZIRK_RESULT set3DLevel(float level);
    ZIRK_RESULT get3DLevel(float *level);
    /* Sets the strength of the doppler effect, 0 to 5, 1 by default. Fails with ZIRK_ERR_NOT_3D if the mode does not
       have ZIRK_3D. */
    ZIRK_RESULT set3DDopplerLevel(float level);
    ZIRK_RESULT get3DDopplerLevel(float *level);
    /* Sets the filter that makes a sound thin, as if it were far away: it keeps the frequencies around the centre
       frequency, and removes bass and treble. Needs a system with ZIRK_INIT_CHANNEL_DISTANCEFILTER. `custom`: true
       filters by `customlevel`, from 0 (near) to 1 (far); false filters by distance. `centerfreq`: in Hz; 0 is the
       value of the system. Fails with ZIRK_ERR_NOT_3D if the mode does not have ZIRK_3D. */
    ZIRK_RESULT set3DDistanceFilter(bool custom, float customlevel, float centerfreq);
    ZIRK_RESULT get3DDistanceFilter(bool *custom, float *customlevel, float *centerfreq);

    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    ChannelControl(const ChannelControl &) = delete;
};

/* A sound or DSP unit that plays. The handle is only valid until the channel ends: after that, methods return
   ZIRK_ERR_BAD_HANDLE, or ZIRK_ERR_CHANNEL_REUSED when the channel plays something else. Both results are normal: they
   only say that the sound has ended. */
class ZIRK_EXPORT Channel : public ChannelControl
{
public:
    /* Sets the playback rate in Hz. A negative rate plays a sound in memory backwards from its current position. To
       hear the whole sound backwards, start the channel paused, set its position to the last sample, and then call
       setPaused(false).
       Note: streams and sounds that stay compressed in memory can't play backwards or below 100 Hz. They play at 100 Hz
       instead. */
    ZIRK_RESULT setFrequency(float frequency);
    ZIRK_RESULT getFrequency(float *frequency);
    /* Sets the priority, 0 (most important) to 256, 128 by default. It decides which sounds keep their channel when
       there are not enough channels. */
    ZIRK_RESULT setPriority(int priority);
    ZIRK_RESULT getPriority(int *priority);
    /* Moves the channel to a position in its sound. A playing channel jumps without a fade; a channel that starts in
       the middle of its sound fades in over 64 samples. Fails with ZIRK_ERR_BAD_POSITION if the position is after the
       end of the sound, or after the end of a loop that still repeats.
       A stream reads from its file before this function returns, and all other calls wait meanwhile, System::update
       too. A stream that was opened with ZIRK_NONBLOCKING seeks in the background instead; such streams continue
       together if you move them in the same frame of the game. Both kinds may be silent while they seek, for about a
       block if the file is read fast.
       While a stream seeks in the background, this function fails with ZIRK_ERR_NOT_YET_READY. A stream that is played
       again also seeks, to its start. Wait until Sound::getOpenState no longer reports ZIRK_OPENSTATE_SETPOSITION. If
       the seek failed, getOpenState returns the reason, and the stream continues where it was, if it can.
       Note: without ZIRK_ACCURATE_LENGTH, positions in an MP3 file that has no index may be estimates, like its
       length. */
    ZIRK_RESULT setPosition(unsigned int position, ZIRK_TIMEUNIT postype);
    ZIRK_RESULT getPosition(unsigned int *position, ZIRK_TIMEUNIT postype);
    /* Moves the channel to another group; null is the master group. A playing sound jumps to its level in the new
       group, and may click.
       Note: the times of setDelay then count by the clock of the new group. If that group has been paused for a while,
       its clock is behind, and a sound that was started with setDelay is silent until the clock reaches its start time
       again. To prevent this, call setDelay(0, 0) before the move. */
    ZIRK_RESULT setChannelGroup(ChannelGroup *channelgroup);
    ZIRK_RESULT getChannelGroup(ChannelGroup **channelgroup);
    /* Sets how often the sound still goes back to the start of its loop: 0 plays to the end, -1 loops forever. The
       value counts down while the channel plays.
       Note: on the channel of a stream, the loop count, the loop points and the mode belong to the sound, and also
       apply when it is played again. */
    ZIRK_RESULT setLoopCount(int loopcount);
    ZIRK_RESULT getLoopCount(int *loopcount);
    /* Sets the first and the last sample of the loop; both are heard. Fails with ZIRK_ERR_BAD_ARGUMENT if one of them
       is outside the sound. */
    ZIRK_RESULT setLoopPoints(unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
                              ZIRK_TIMEUNIT loopendtype);
    ZIRK_RESULT getLoopPoints(unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
                              ZIRK_TIMEUNIT loopendtype);

    /* Returns whether the channel is virtual: it continues silently, without being mixed, because other channels are
       more important. */
    ZIRK_RESULT isVirtual(bool *isvirtual);
    /* Returns the sound that the channel plays; null if it plays a DSP unit. */
    ZIRK_RESULT getCurrentSound(Sound **sound);
    /* Returns the number of the channel, for System::getChannel. */
    ZIRK_RESULT getIndex(int *index);
};

/* A bus. Its channels and the groups below it are mixed, and the result passes through the volume, the pitch and the
   DSP units of the bus. */
class ZIRK_EXPORT ChannelGroup : public ChannelControl
{
public:
    /* Releases the group. Its channels and groups move to the master group. Sounds that are playing jump to their level
       in that group, and may click. Fails with ZIRK_ERR_BAD_HANDLE for the master group. */
    ZIRK_RESULT release();

    /* Moves another group below this one. Sounds that are playing jump to their new level, and may click.
       `propagatedspclock`: whether the clocks of `group` and of all groups below it are set to the clock of this group.
       `connection` receives the connection between the two groups; it may be null. */
    ZIRK_RESULT addGroup(ChannelGroup *group, bool propagatedspclock = true, DSPConnection **connection = nullptr);
    /* Returns the number of groups directly below this one. */
    ZIRK_RESULT getNumGroups(int *numgroups);
    /* Returns a group directly below this one. `index`: 0 to getNumGroups - 1. */
    ZIRK_RESULT getGroup(int index, ChannelGroup **group);
    /* Returns the group above this one; null for the master group. */
    ZIRK_RESULT getParentGroup(ChannelGroup **group);

    ZIRK_RESULT getName(char *name, int namelen);
    /* Returns the number of channels in this group, without those in the groups below it. */
    ZIRK_RESULT getNumChannels(int *numchannels);
    ZIRK_RESULT getChannel(int index, Channel **channel);
};

/* A set of sounds with a common volume and a limit on how many of them play at the same time. */
class ZIRK_EXPORT SoundGroup
{
public:
    /* Releases the group. Its sounds move to the master sound group. */
    ZIRK_RESULT release();
    ZIRK_RESULT getSystemObject(System **system);

    /* Sets how many channels can play sounds of the group at the same time; -1, the default, is no limit. */
    ZIRK_RESULT setMaxAudible(int maxaudible);
    ZIRK_RESULT getMaxAudible(int *maxaudible);
    /* Sets what happens when a sound is played while the group is full. By default System::playSound fails. */
    ZIRK_RESULT setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR behavior);
    ZIRK_RESULT getMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR *behavior);
    /* Sets how many seconds ZIRK_SOUNDGROUP_BEHAVIOR_MUTE takes to fade one sound out and another one in, 0 by
       default. */
    ZIRK_RESULT setMuteFadeSpeed(float speed);
    ZIRK_RESULT getMuteFadeSpeed(float *speed);
    /* Sets the volume of all sounds of the group, 0 to 1.
       Note: ChannelControl::getAudibility does not include this volume. If other sounds should win when there are not
       enough channels, set a less important priority for these sounds (Sound::setDefaults). */
    ZIRK_RESULT setVolume(float volume);
    ZIRK_RESULT getVolume(float *volume);
    /* Stops all channels that play sounds of the group. */
    ZIRK_RESULT stop();

    ZIRK_RESULT getName(char *name, int namelen);
    ZIRK_RESULT getNumSounds(int *numsounds);
    ZIRK_RESULT getSound(int index, Sound **sound);
    /* Returns how many channels play sounds of the group. */
    ZIRK_RESULT getNumPlaying(int *numplaying);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    SoundGroup(const SoundGroup &) = delete;
};

/* A DSP unit: it generates sound or changes it. Units are the nodes of the graph that the mixer processes block by
   block. */
class ZIRK_EXPORT DSP
{
public:
    /* Disconnects the unit; the next System::update frees it. Until the unit's `release` callback has run, the mixer
       may still call the other callbacks, so keep the data that they use. Fails with ZIRK_ERR_DSP_STILL_LINKED while
       the unit is in the chain of a channel or group, and with ZIRK_ERR_DSP_SYSTEM_OWNED for the engine's own units. */
    ZIRK_RESULT release();
    ZIRK_RESULT getSystemObject(System **system);

    /* --- Connections in the graph --- */

    /* Connects the output of `input` to this unit. Sound that is playing fades in over 64 samples, and fades out when
       you disconnect the units. Fails with ZIRK_ERR_DSP_CONNECT if this unit has no input or `input` has no output.
       A unit that feeds several others runs only once per block. If `input` is in the chain of a channel or group, it
       keeps the pitch and the delay of that channel or group, even if this unit is in the chain of another one.
       Note: if units feed each other in a loop, the sound passes through the loop once per block. If this makes the
       sound louder, it grows without limit. */
    ZIRK_RESULT addInput(DSP *input, DSPConnection **connection = nullptr,
                         ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD);
    /* Connects the output of `input` to this unit through a connection of System::createDSPConnection, whose levels you
       have already set. Everything else works as in addInput. */
    ZIRK_RESULT addInputPreallocated(DSP *input, DSPConnection **connection);
    /* Disconnects an input from this unit. `target`: the input, a unit that feeds this one; null disconnects all inputs
       and outputs. `connection`: which connection to end if there are several; null is the first one. */
    ZIRK_RESULT disconnectFrom(DSP *target, DSPConnection *connection = nullptr);
    /* Disconnects all units that feed this one (`inputs`), all units that this one feeds (`outputs`), or both. */
    ZIRK_RESULT disconnectAll(bool inputs, bool outputs);
    ZIRK_RESULT getNumInputs(int *numinputs);
    ZIRK_RESULT getNumOutputs(int *numoutputs);
    /* Returns a unit that feeds this one, and the connection between them. `index`: 0 to getNumInputs - 1. */
    ZIRK_RESULT getInput(int index, DSP **input, DSPConnection **inputconnection);
    /* Returns a unit that this one feeds, and the connection between them. `index`: 0 to getNumOutputs - 1. */
    ZIRK_RESULT getOutput(int index, DSP **output, DSPConnection **outputconnection);

    /* --- Processing --- */

    /* Switches the unit on or off. An inactive unit does not run, and neither do the units that feed it. Units are
       inactive by default; ChannelControl::addDSP and System::playDSP activate them.
       Note: sound that is playing is cut off with a click. setBypass fades instead. */
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool *active);
    /* Sets whether the unit passes its input on unchanged. The change is a short fade. When you end the bypass, the
       unit starts without the sound that it had stored, such as echoes. */
    ZIRK_RESULT setBypass(bool bypass);
    ZIRK_RESULT getBypass(bool *bypass);
    /* Sets three volumes: of the signal that enters the unit (`prewet`), of the signal that leaves it (`postwet`), and
       of the unchanged input that is added to it (`dry`). By default 1, 1 and 0. */
    ZIRK_RESULT setWetDryMix(float prewet, float postwet, float dry);
    ZIRK_RESULT getWetDryMix(float *prewet, float *postwet, float *dry);
    /* Sets the number of channels and the speaker mode that the unit works in. If all values are 0, the unit follows
       the signal: a single input keeps its format, several inputs are mixed in the mixer's format. The format may then
       change while the unit runs. `channelmask` has no effect. */
    ZIRK_RESULT setChannelFormat(unsigned int channelmask, int numchannels, ZIRK_SPEAKERMODE source_speakermode);
    ZIRK_RESULT getChannelFormat(unsigned int *channelmask, int *numchannels, ZIRK_SPEAKERMODE *source_speakermode);
    /* Returns the format of the unit's output for an input of the given format. */
    ZIRK_RESULT getOutputChannelFormat(unsigned int inmask, int inchannels, ZIRK_SPEAKERMODE inspeakermode,
                                       unsigned int *outmask, int *outchannels, ZIRK_SPEAKERMODE *outspeakermode);
    /* Clears the sound that the unit has stored: echoes, filter states, meters. Sound that is playing crossfades to the
       output of the cleared unit. */
    ZIRK_RESULT reset();
    /* Sets the callback that tells when the unit no longer needs the data that you passed to setParameterData. */
    ZIRK_RESULT setCallback(ZIRK_DSP_CALLBACK callback);

    /* --- Parameters --- */

    /* Sets a float parameter. `index`: zirk_units.h lists the parameters of the built-in units. A value out of range
       becomes the nearest valid one. */
    ZIRK_RESULT setParameterFloat(int index, float value);
    /* Sets an integer parameter. `index`: zirk_units.h lists the parameters of the built-in units. A value out of range
       becomes the nearest valid one. */
    ZIRK_RESULT setParameterInt(int index, int value);
    /* Sets a boolean parameter. `index`: zirk_units.h lists the parameters of the built-in units. */
    ZIRK_RESULT setParameterBool(int index, bool value);
    /* Sets a data parameter. `length` is in bytes.
       Note: a unit may use the data in place. Keep it until the unit returns it: see setCallback. */
    ZIRK_RESULT setParameterData(int index, void *data, unsigned int length);
    /* Returns a float parameter and, if `valuestr` is not null, its value as text. The text is empty for
       ZIRK_DSP_TYPE_PAN. */
    ZIRK_RESULT getParameterFloat(int index, float *value, char *valuestr, int valuestrlen);
    /* Returns an integer parameter and, if `valuestr` is not null, its value as text. The text is empty for
       ZIRK_DSP_TYPE_PAN. */
    ZIRK_RESULT getParameterInt(int index, int *value, char *valuestr, int valuestrlen);
    /* Returns a boolean parameter and, if `valuestr` is not null, its value as text. The text is empty for
       ZIRK_DSP_TYPE_PAN. */
    ZIRK_RESULT getParameterBool(int index, bool *value, char *valuestr, int valuestrlen);
    /* Returns a data parameter. The data belongs to the unit, and is valid until you ask for this parameter again.
       Measured data (spectra, loudness) is always complete, also while the mixer runs. Call this again for newer
       data. */
    ZIRK_RESULT getParameterData(int index, void **data, unsigned int *length, char *valuestr, int valuestrlen);
    ZIRK_RESULT getNumParameters(int *numparams);
    /* Returns the name, type, range and default value of a parameter. */
    ZIRK_RESULT getParameterInfo(int index, ZIRK_DSP_PARAMETER_DESC **desc);
    /* Returns the index of the first data parameter whose content is `datatype`, a ZIRK_DSP_PARAMETER_DATA_TYPE. If
       there is none, `index` is -1 and the call fails with ZIRK_ERR_BAD_ARGUMENT. */
    ZIRK_RESULT getDataParameterIndex(int datatype, int *index);
    /* Shows or hides the unit's dialog in the window `hwnd`. Fails with ZIRK_ERR_NOT_SUPPORTED if the unit has no
       dialog; the built-in units have none. */
    ZIRK_RESULT showConfigDialog(void *hwnd, bool show);

    /* --- Statistics --- */

    /* Returns the name, version and number of channels of the unit, and the size of its dialog. `name` must have room
       for 32 bytes. */
    ZIRK_RESULT getInfo(char *name, unsigned int *version, int *channels, int *configwidth, int *configheight);
    /* Returns the type of a built-in unit; ZIRK_DSP_TYPE_UNKNOWN for plugins. */
    ZIRK_RESULT getType(ZIRK_DSP_TYPE *type);
    /* Returns whether the unit is idle: it had no sound to output in the last block. */
    ZIRK_RESULT getIdle(bool *idle);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);
    /* Sets whether the levels of the unit's input and output are measured, for getMeteringInfo. */
    ZIRK_RESULT setMeteringEnabled(bool inputenabled, bool outputenabled);
    ZIRK_RESULT getMeteringEnabled(bool *inputenabled, bool *outputenabled);
    /* Returns the levels of the unit's input and output since the last System::update. Either pointer may be null.
       Fails with ZIRK_ERR_WRONG_TYPE for a side that is not measured: see setMeteringEnabled.
       Note: if you call this less often than the engine is updated, you miss peaks. With the event runtime, call it in
       ZIRK_QUORIN_SYSTEM_CALLBACK_POSTUPDATE, and keep the highest values. */
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *inputinfo, ZIRK_DSP_METERING_INFO *outputinfo);
    /* Returns how many microseconds the last block took: for this unit alone (`exclusive`), and together with the units
       that feed it (`inclusive`). Needs a system with ZIRK_INIT_PROFILE_ENABLE, or any event runtime with
       ZIRK_QUORIN_INIT_LIVE_UPDATE. */
    ZIRK_RESULT getCPUUsage(unsigned int *exclusive, unsigned int *inclusive);

    DSP(const DSP &) = delete;
};

/* A connection through which the sound of one DSP unit reaches another. It is destroyed when these units are
   disconnected. */
class ZIRK_EXPORT DSPConnection
{
public:
    /* Returns the unit that the sound comes from. */
    ZIRK_RESULT getInput(DSP **input);
    /* Returns the unit that the sound goes to. */
    ZIRK_RESULT getOutput(DSP **output);
    /* Sets the volume of the connection as a linear gain, 1 by default. */
    ZIRK_RESULT setMix(float volume);
    ZIRK_RESULT getMix(float *volume);
    /* Sets a gain from each channel of the sound to each output channel. `matrix` has a row for each output channel;
       null returns to the default, and also clears the connection's user data. `inchannel_hop`: the number of values
       from the start of one row to the start of the next; 0 is `inchannels`. */
    ZIRK_RESULT setMixMatrix(float *matrix, int outchannels, int inchannels, int inchannel_hop = 0);
    ZIRK_RESULT getMixMatrix(float *matrix, int *outchannels, int *inchannels, int inchannel_hop = 0);
    ZIRK_RESULT getType(ZIRK_DSPCONNECTION_TYPE *type);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    DSPConnection(const DSPConnection &) = delete;
};

/* Walls between sounds and the first listener. 3D channels and groups that get behind a wall become softer within half
   a second (geometryMaxFadeTime in ZIRK_ADVANCEDSETTINGS); sounds that start there are soft from their beginning. In
   systems with ZIRK_INIT_CHANNEL_LOWPASS, channels get duller instead: low frequencies, such as the hum of a car, keep
   their level. If a wall should stop them too, lower the volume.
   Events are not occluded. For them, set a parameter or the volume of each event from System::getGeometryOcclusion. */
class ZIRK_EXPORT Geometry
{
public:
    /* Frees the object, and runs System::update once, so that the sounds behind its walls get louder again. */
    ZIRK_RESULT release();

    /* --- Polygons --- */

    /* Adds a wall: a flat, convex polygon with at least 3 corners, in the coordinates of the object. `directocclusion`:
       how much of the sound itself the wall blocks, 0 to 1. `reverbocclusion`: how much it blocks of what the sound
       sends to the reverbs, 0 to 1. With several walls, each blocks its part of what passes the others. Once less than
       5 % of the sound itself and of its sends remain, further walls don't count.
       A polygon that is not `doublesided` only occludes sounds in front of it, for a listener behind it. Seen from the
       front, its corners go clockwise; in right-handed systems, counterclockwise. */
    ZIRK_RESULT addPolygon(float directocclusion, float reverbocclusion, bool doublesided, int numvertices,
                           const ZIRK_VECTOR *vertices, int *polygonindex);
    ZIRK_RESULT getNumPolygons(int *numpolygons);
    /* Returns how many polygons, and how many corners in total, the object has room for. */
    ZIRK_RESULT getMaxPolygons(int *maxpolygons, int *maxvertices);
    /* Returns the number of corners of a polygon. */
    ZIRK_RESULT getPolygonNumVertices(int index, int *numvertices);
    /* Moves a corner of a polygon, in the coordinates of the object. */
    ZIRK_RESULT setPolygonVertex(int index, int vertexindex, const ZIRK_VECTOR *vertex);
    ZIRK_RESULT getPolygonVertex(int index, int vertexindex, ZIRK_VECTOR *vertex);
    /* Changes the occlusion of a polygon and whether it is double-sided: see addPolygon. */
    ZIRK_RESULT setPolygonAttributes(int index, float directocclusion, float reverbocclusion, bool doublesided);
    ZIRK_RESULT getPolygonAttributes(int index, float *directocclusion, float *reverbocclusion, bool *doublesided);

    /* --- The whole object --- */

    /* Sets whether the object occludes sound. */
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool *active);
    /* Turns the object: its z axis points along `forward` and its y axis along `up`. Both must have a length of 1 and
       be perpendicular, otherwise the call fails with ZIRK_ERR_BAD_VECTORS. */
    ZIRK_RESULT setRotation(const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up);
    ZIRK_RESULT getRotation(ZIRK_VECTOR *forward, ZIRK_VECTOR *up);
    /* Moves the object to a position in the world. */
    ZIRK_RESULT setPosition(const ZIRK_VECTOR *position);
    ZIRK_RESULT getPosition(ZIRK_VECTOR *position);
    /* Scales the object along its own axes. No value may be 0. */
    ZIRK_RESULT setScale(const ZIRK_VECTOR *scale);
    ZIRK_RESULT getScale(ZIRK_VECTOR *scale);

    /* Writes the object to memory, for System::loadGeometry. With null `data`, `datasize` receives how many bytes are
       needed; `data` must have exactly that size. The data does not contain whether the object is active: after
       loadGeometry, it always is. */
    ZIRK_RESULT save(void *data, int *datasize);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    Geometry(const Geometry &) = delete;
};

/* A zone of the world that has its own reverb. While the first listener is in the zone, all channels are heard with
   this reverb, 2D channels too. The zones control reverb 0, or the one that reverb3Dinstance in ZIRK_ADVANCEDSETTINGS
   names; ChannelControl::setReverbProperties sets how much a channel sends to it. Where zones overlap, the listener
   hears a blend. A new zone has no size and is silent: only a listener exactly at its position hears that. */
class ZIRK_EXPORT Reverb3D
{
public:
    ZIRK_RESULT release();

    /* Sets the place and size of the zone. Up to `mindistance` from its centre the reverb has its full strength, at
       `maxdistance` it is gone. Walls between the listener and the centre make it weaker. */
    ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *position, float mindistance, float maxdistance);
    ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *position, float *mindistance, float *maxdistance);
    /* Sets the sound of the reverb. */
    ZIRK_RESULT setProperties(const ZIRK_REVERB_PROPERTIES *properties);
    ZIRK_RESULT getProperties(ZIRK_REVERB_PROPERTIES *properties);
    /* Switches the zone on or off. It is on by default. */
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool *active);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    Reverb3D(const Reverb3D &) = delete;
};

} // namespace ZIRK

#endif
