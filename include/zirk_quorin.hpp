/* The event runtime as C++ classes. It plays events: sounds, music and ambiences that sound designers have made in an
   authoring tool and saved in banks. A program that plays one:

       ZIRK::Quorin::System *system;
       ZIRK::Quorin::System::create(&system);
       system->initialize(512, ZIRK_QUORIN_INIT_NORMAL, ZIRK_INIT_NORMAL, nullptr);

       ZIRK::Quorin::Bank *bank;
       system->loadBankFile("master.bank", ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank);

       ZIRK::Quorin::EventDescription *door;
       ZIRK::Quorin::EventInstance *instance;
       system->getEvent("event:/door", &door);
       door->createInstance(&instance);
       instance->start();
       instance->release(); // the instance still plays to its end
       while (running)
           system->update();
       system->release();

   Most calls return immediately, before they take effect. The runtime collects the calls of a frame, and executes them
   together in the first update pass after the next System::update. Update passes run on a thread of the runtime, every
   20 ms by default, or inside System::update with ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE.
   Getters don't wait for the pass: they return a new value as soon as you have set it. Only these change later, in the
   pass: the values that getters return as `finalvalue`, `finalvolume` and `finalpitch`, positions on timelines, the
   distances that EventInstance::getMinMaxDistance returns, the states of events after Bus::stopAllEvents, whether a bus
   is paused or muted through a bus that it plays into, and global parameters that you read through an EventInstance.

   Objects are handles: numbers in the form of a pointer. You can keep a handle after its object is gone. Its methods
   then fail with ZIRK_ERR_BAD_HANDLE, and isValid returns false.

   Every method except isValid returns a ZIRK_RESULT, which is ZIRK_OK on success. Besides the results named at a
   method, any method can fail with:
       ZIRK_ERR_BAD_HANDLE          the object no longer exists
       ZIRK_ERR_BAD_ARGUMENT        a value is out of range, a pointer that is needed is null, or a position or another
                                    vector contains NaN or infinity
       ZIRK_ERR_BAD_FLOAT           any other number is NaN or infinite
       ZIRK_ERR_NOT_FOUND           there is no object, parameter or label with this name, path or ID
       ZIRK_ERR_RUNTIME_NOT_READY   System::initialize was not called
       ZIRK_ERR_NO_MEMORY           there is not enough memory
       ZIRK_ERR_WRONG_THREAD        the call is made inside a callback of the engine that must not wait, such as one of
                                    a DSP unit

   Errors that happen after a call has returned are reported to the callback of ZIRK::System::setCallback, as
   ZIRK_SYSTEM_CALLBACK_ERROR. There is one exception: if a bank fails to load in the background, only
   Bank::getLoadingState reports the error.
   When a getter fails, it sets numbers and pointers to 0 and texts to empty, but may leave arrays unchanged. Playback
   states become ZIRK_QUORIN_PLAYBACK_STOPPED, loading states ZIRK_QUORIN_LOADING_STATE_UNLOADED, and port indices
   ZIRK_PORT_INDEX_NONE.

   Events, buses, VCAs and banks have paths, such as "event:/door", "bus:/Music" and "vca:/Music". A path works while a
   loaded bank lists it. Instead of a path, you can always pass the ID of the object as text, in the form
   "{01234567-89ab-cdef-0123-456789abcdef}". "bus:/" is the master bus: its volume, mute and pause affect the whole
   game. Snapshots, such as "snapshot:/Dive", are events: you start them like any other event. Names and labels of
   parameters can have up to 127 bytes, paths and file names about 500.

   Methods that return a text write it to your buffer of `size` bytes. If the text does not fit, the buffer receives its
   beginning, and the method returns ZIRK_ERR_TEXT_CUT. `retrieved` receives the length of the whole text, terminator
   included. To get only the length, pass a null buffer and a size of 0. The label of a parameter is an exception: if it
   is cut, `retrieved` is only the length of the part in the buffer.

   Any thread can call any method. */
#ifndef ZIRK_QUORIN_HPP
#define ZIRK_QUORIN_HPP

#include "zirk.hpp"
#include "zirk_quorin_common.h"

namespace ZIRK
{
namespace Quorin
{

/* One event runtime, with the engine that it plays on. Most games need only one; a process can have 8 at a time. */
class ZIRK_EXPORT System
{
public:
    /* --- Start, update and end --- */

    /* Creates a runtime and its engine. Some settings of the engine can only be changed before initialize: get the
       engine with getCoreSystem. `headerversion`: leave the default. If the library does not fit these headers, the
       call fails with ZIRK_ERR_VERSION_MISMATCH. */
    static ZIRK_RESULT create(System **system, unsigned int headerversion = ZIRK_QUORIN_VERSION);
    /* Opens the output and starts the runtime. `maxchannels`, `flags` and `extradriverdata` are those of
       ZIRK::System::init. `quorinflags`: ZIRK_QUORIN_INIT_* values, combined with |. ZIRK_INIT_VOL0_VIRTUAL is always
       on. Fails with ZIRK_ERR_AFTER_INIT if the runtime is already initialised.
       Note: some outputs mix inside `update`, such as ZIRK_OUTPUTTYPE_WAVWRITER_NRT. They switch
       ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE on, and you should set ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE for them. */
    ZIRK_RESULT initialize(int maxchannels, ZIRK_QUORIN_INITFLAGS quorinflags, ZIRK_INITFLAGS flags,
                           void *extradriverdata);
    /* Stops all sounds, unloads all banks, and frees the runtime and its engine. Fails with ZIRK_ERR_WRONG_THREAD
       inside a callback. */
    ZIRK_RESULT release();
    /* Passes all calls that you have made since the last update to the update thread, which executes them. Call this
       function once per frame of the game. With ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE, the function executes the calls
       itself. Returns the result of the last update pass. Fails with ZIRK_ERR_WRONG_THREAD inside a callback. */
    ZIRK_RESULT update();
    /* Waits until all earlier calls are executed and no bank is loading any more. Fails with ZIRK_ERR_WRONG_THREAD
       inside a callback.
       Note: with an output that mixes inside `update`, such as ZIRK_OUTPUTTYPE_WAVWRITER_NRT, this call mixes one
       block. flushSampleLoading and each call that waits for a bank to load do the same. */
    ZIRK_RESULT flushCommands();
    /* Waits until all earlier calls are executed, and neither banks nor sample data are loading any more. Fails with
       ZIRK_ERR_WRONG_THREAD inside a callback. */
    ZIRK_RESULT flushSampleLoading();
    /* Returns the engine that the runtime plays on. You can change its settings before initialize, and play sounds of
       your own with it. The engine belongs to the runtime, which also updates it: don't call its `update`. After
       initialize, its `close` and `release` fail with ZIRK_ERR_NOT_SUPPORTED; to change the speaker mode, create a new
       runtime.
       Callbacks of your own channels and sounds run on the update thread of the runtime; with
       ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE they run on the thread that calls update. To move the engine's listeners,
       call setListenerAttributes of the runtime. */
    ZIRK_RESULT getCoreSystem(ZIRK::System **coresystem);
    /* Returns true while the runtime exists, and false afterwards. */
    bool isValid() const;

    /* Changes settings that few games need: see ZIRK_QUORIN_ADVANCEDSETTINGS. Fails with ZIRK_ERR_NOT_SUPPORTED after
       initialize. */
    ZIRK_RESULT setAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings);
    /* Returns the current advanced settings. Set `cbsize` in the record before the call. */
    ZIRK_RESULT getAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings);
    /* Sets the callback that tells you what the runtime does. Null removes it. `callbackmask`: the types that you want,
       ZIRK_QUORIN_SYSTEM_CALLBACK_* combined with |. The callback runs in the update passes.
       If the previous callback is running, this function waits until it has returned, unless you are inside a callback
       yourself. So don't hold a lock that the previous callback needs. */
    ZIRK_RESULT setCallback(ZIRK_QUORIN_SYSTEM_CALLBACK callback,
                            ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE callbackmask = ZIRK_QUORIN_SYSTEM_CALLBACK_ALL);
    /* Sets a pointer of your own. The callback of setCallback receives it as `userdata`. */
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    /* --- Banks --- */

    /* Loads a bank from a file. The call returns when the bank is loaded, and no other bank is loading any more
       (flushCommands). With ZIRK_QUORIN_LOAD_BANK_NONBLOCKING it returns immediately, and Bank::getLoadingState returns
       whether the bank is ready. Inside a callback you need this flag: without it, the call fails with
       ZIRK_ERR_WRONG_THREAD.
       Fails with ZIRK_ERR_BANK_LOADED if the bank is already loaded, ZIRK_ERR_FILE_MISSING if the file does not exist,
       ZIRK_ERR_FILE_LOAD or ZIRK_ERR_FORMAT if the file is damaged, ZIRK_ERR_FILE_VERSION if its version is not
       supported, and ZIRK_ERR_PLUGIN_UNAVAILABLE if the bank needs a DSP unit that you have not registered
       (registerPlugin).
       Note: load the bank that contains the mixer (the master bank) first and unload it last. Without it, the events of
       other banks are not heard, and you can't control the buses of events that still play. */
    ZIRK_RESULT loadBankFile(const char *filename, ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank);
    /* Loads a bank from memory: `buffer` contains the `length` bytes of a bank file. Everything else works as in
       loadBankFile.
       `mode`: with ZIRK_QUORIN_LOAD_MEMORY, the runtime copies the bytes. With ZIRK_QUORIN_LOAD_MEMORY_POINT it uses
       them in place: the address of `buffer` must then be a multiple of 32, and you must keep the buffer until
       ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED reports that the bank was unloaded. */
    ZIRK_RESULT loadBankMemory(const char *buffer, int length, ZIRK_QUORIN_LOAD_MEMORY_MODE mode,
                               ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank);
    /* Loads a bank from a file that your own callbacks read. Everything else works as in loadBankFile.
       Note: if another loaded bank contains the same event, a stream of the event can continue after this bank is
       unloaded. It then still reads this file. So keep everything that your callbacks need until the last file is
       closed. */
    ZIRK_RESULT loadBankCustom(const ZIRK_QUORIN_BANK_INFO *info, ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank);
    /* Stops all events immediately and unloads all banks. */
    ZIRK_RESULT unloadAll();
    /* Returns the number of banks. A bank counts from the first update pass after its load call, even if it is still
       loading. */
    ZIRK_RESULT getBankCount(int *count);
    /* Writes up to `capacity` banks to `array`, in the order in which you loaded them. `count` receives how many were
       written. If `count` is null, the rest of the array is filled with null. */
    ZIRK_RESULT getBankList(Bank **array, int capacity, int *count);

    /* --- Finding objects by path or ID --- */

    /* Returns an event by its path, such as "event:/door" or "snapshot:/Dive", or by its ID as text. Fails with
       ZIRK_ERR_NOT_FOUND if no loaded bank contains it. */
    ZIRK_RESULT getEvent(const char *path, EventDescription **event);
    /* Returns a bus by its path, such as "bus:/Music", or by its ID as text; "bus:/" is the master bus. Fails with
       ZIRK_ERR_NOT_FOUND if no loaded bank contains it. */
    ZIRK_RESULT getBus(const char *path, Bus **bus);
    /* Returns a VCA by its path, such as "vca:/Music", or by its ID as text. Fails with ZIRK_ERR_NOT_FOUND if no loaded
       bank contains it. */
    ZIRK_RESULT getVCA(const char *path, VCA **vca);
    /* Returns a loaded bank by its path or by its ID as text. Fails with ZIRK_ERR_NOT_FOUND if it is not loaded. */
    ZIRK_RESULT getBank(const char *path, Bank **bank);
    /* Returns an event by its ID. Fails with ZIRK_ERR_NOT_FOUND if no loaded bank contains it. */
    ZIRK_RESULT getEventByID(const ZIRK_GUID *id, EventDescription **event);
    /* Returns a bus by its ID. Fails with ZIRK_ERR_NOT_FOUND if no loaded bank contains it. */
    ZIRK_RESULT getBusByID(const ZIRK_GUID *id, Bus **bus);
    /* Returns a VCA by its ID. Fails with ZIRK_ERR_NOT_FOUND if no loaded bank contains it. */
    ZIRK_RESULT getVCAByID(const ZIRK_GUID *id, VCA **vca);
    /* Returns a loaded bank by its ID. Fails with ZIRK_ERR_NOT_FOUND if it is not loaded. */
    ZIRK_RESULT getBankByID(const ZIRK_GUID *id, Bank **bank);
    /* Returns the ID that belongs to a path. Fails with ZIRK_ERR_NOT_FOUND if no loaded bank lists the path. */
    ZIRK_RESULT lookupID(const char *path, ZIRK_GUID *id);
    /* Returns the path that belongs to an ID. Fails with ZIRK_ERR_NOT_FOUND if no loaded bank lists the ID. `size`: the
       size of `path` in bytes. `retrieved`: receives the length of the whole path in bytes, terminator included; may be
       null. Fails with ZIRK_ERR_TEXT_CUT if the path does not fit. */
    ZIRK_RESULT lookupPath(const ZIRK_GUID *id, char *path, int size, int *retrieved);
    /* Finds an entry of an audio table: a sound that a bank contains under a key, such as a line of dialogue. `info`
       receives what ZIRK::System::createSound needs to open the entry. If several banks have an entry with this key,
       the call returns that of the bank that was loaded last. Fails with ZIRK_ERR_NOT_FOUND if there is none.
       Note: a stream that you open in this way reads from the bank while it plays; see ZIRK_QUORIN_SOUND_INFO. */
    ZIRK_RESULT getSoundInfo(const char *key, ZIRK_QUORIN_SOUND_INFO *info);

    /* --- Global parameters: they have one value for the whole runtime --- */

    /* Returns a global parameter. `value`: the value that was set. `finalvalue`: the value that is heard now. The two
       values differ, for example, while the parameter still moves to the value that was set. Either pointer may be
       null. */
    ZIRK_RESULT getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue = nullptr);
    /* Sets a global parameter. A value outside its range is set to the nearest end of the range. `ignoreseekspeed`: if
       true, the parameter jumps to the value; if false, it moves there at the speed that the sound designer has set.
       Fails with ZIRK_ERR_BAD_ARGUMENT if the parameter is read-only. */
    ZIRK_RESULT setParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float value, bool ignoreseekspeed = false);
    /* Sets a global parameter to the value that has this label. Upper and lower case matter in labels. Everything else
       works as in setParameterByID, but a value outside the parameter's range fails with ZIRK_ERR_INTERNAL_FAULT. */
    ZIRK_RESULT setParameterByIDWithLabel(ZIRK_QUORIN_PARAMETER_ID id, const char *label, bool ignoreseekspeed = false);
    /* Sets up to 32 global parameters in one call. `ids` and `values` have `count` entries each; entries with an ID of
       0 are skipped. If one of the parameters can't be set, none is. Everything else works as in setParameterByID. */
    ZIRK_RESULT setParametersByIDs(const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
                                   bool ignoreseekspeed = false);
    /* Returns a global parameter by its name, in upper or lower case, or by its path, such as "parameter:/weather".
       Everything else works as in getParameterByID, which is faster: get the ID once with
       getParameterDescriptionByName. */
    ZIRK_RESULT getParameterByName(const char *name, float *value, float *finalvalue = nullptr);
    /* Sets a global parameter by its name, in upper or lower case, or by its path, such as "parameter:/weather".
       Everything else works as in setParameterByID, which is faster. */
    ZIRK_RESULT setParameterByName(const char *name, float value, bool ignoreseekspeed = false);
    /* Sets a global parameter to the value that has this label. `name`: the name or path of the parameter. Upper and
       lower case matter in `label`, but not in `name`. Everything else works as in setParameterByIDWithLabel. */
    ZIRK_RESULT setParameterByNameWithLabel(const char *name, const char *label, bool ignoreseekspeed = false);
    /* Returns the ID, range and type of a global parameter, found by its name or path. */
    ZIRK_RESULT getParameterDescriptionByName(const char *name, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    /* Returns the name, range and type of a global parameter. */
    ZIRK_RESULT getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    /* Returns the number of global parameters. */
    ZIRK_RESULT getParameterDescriptionCount(int *count);
    /* Writes the descriptions of up to `capacity` global parameters to `array`. `count` receives how many were written;
       it must not be null. */
    ZIRK_RESULT getParameterDescriptionList(ZIRK_QUORIN_PARAMETER_DESCRIPTION *array, int capacity, int *count);
    /* Returns the label of one value of a global parameter. `name`: the name or path of the parameter. `labelindex`:
       the value whose label you want: 0, 1, 2 and so on. `size`: the size of `label` in bytes. `retrieved`: receives
       the length of the text in `label`, terminator included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the label
       does not fit. */
    ZIRK_RESULT getParameterLabelByName(const char *name, int labelindex, char *label, int size, int *retrieved);
    /* Returns the label of one value of a global parameter. `labelindex`: the value whose label you want: 0, 1, 2 and
       so on. `size`: the size of `label` in bytes. `retrieved`: receives the length of the text in `label`, terminator
       included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the label does not fit. */
    ZIRK_RESULT getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label, int size,
                                      int *retrieved);

    /* --- Listeners --- */

    /* Sets the number of listeners, 1 to 8, 1 by default. Use more than one for split screens. */
    ZIRK_RESULT setNumListeners(int numlisteners);
    ZIRK_RESULT getNumListeners(int *numlisteners);
    /* Sets where a listener is, how it moves and where it looks. `index`: 0 for the first listener.
       `attenuationposition`: the position from which the distances to events are measured, for example that of the
       player's character while the camera is the listener. If it is null, distances are measured from the listener. */
    ZIRK_RESULT setListenerAttributes(int index, const ZIRK_3D_ATTRIBUTES *attributes,
                                      const ZIRK_VECTOR *attenuationposition = nullptr);
    ZIRK_RESULT getListenerAttributes(int index, ZIRK_3D_ATTRIBUTES *attributes,
                                      ZIRK_VECTOR *attenuationposition = nullptr);
    /* Sets how much a listener counts, 0 to 1, 1 by default. Use it to fade from one listener to another. The weights
       of all listeners that hear an event should add up to 1 or more. With less, it gets softer, and its parameters get
       distances that are too short.
       If a listener is the only one that hears an event (EventInstance::setListenerMask), it hears the event in full at
       any weight above 0. If there is only one listener at all, its weight has no effect. For events with an object
       panner, all listeners with a weight above 0 count alike. */
    ZIRK_RESULT setListenerWeight(int index, float weight);
    ZIRK_RESULT getListenerWeight(int index, float *weight);

    /* --- Statistics --- */

    /* Returns how much processor time the runtime (`usage`) and its engine (`coreusage`, may be null) use. */
    ZIRK_RESULT getCPUUsage(ZIRK_QUORIN_CPU_USAGE *usage, ZIRK_CPU_USAGE *coreusage);
    /* Returns how full the buffers of the runtime are. Use it to choose the sizes in ZIRK_QUORIN_ADVANCEDSETTINGS, so
       that no buffer has to grow while the game runs. */
    ZIRK_RESULT getBufferUsage(ZIRK_QUORIN_BUFFER_USAGE *usage);
    /* Resets the peak values and counters of getBufferUsage. */
    ZIRK_RESULT resetBufferUsage();
    /* Returns how much memory the runtime uses. Needs ZIRK_QUORIN_INIT_MEMORY_TRACKING; see System::initialize. */
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *memoryusage);

    /* --- DSP units of your own, which events use as effects --- */

    /* Registers a type of DSP unit that is part of your game. Call this function before you load the banks that need
       the type. The runtime copies the record, but not the data to which its pointers lead, such as the texts and the
       descriptions of the parameters. Keep these data while the type is registered, and while a unit of this type
       exists. */
    ZIRK_RESULT registerPlugin(const ZIRK_DSP_DESCRIPTION *description);
    /* Removes a type of DSP unit that you have registered with registerPlugin. `name`: the name in its description. */
    ZIRK_RESULT unregisterPlugin(const char *name);

    /* --- Capture and replay --- */

    /* Starts a capture: from now on, the runtime writes all calls to a text file. stopCommandCapture ends the capture.
       You can play it again with loadCommandReplay, for example to find the cause of a bug. Fails with
       ZIRK_ERR_BANK_LOADED if a capture is already running.
       By default, the capture begins with the banks that are already loaded and the events that are already playing.
       ZIRK_QUORIN_CAPTURE_NO_INITIAL_STATE leaves them out. In the replay, these events continue from the position of
       their timeline. But sounds that the timeline only starts, and that then play to their own end, are heard from
       their beginning. */
    ZIRK_RESULT startCommandCapture(const char *filename, ZIRK_QUORIN_CAPTURE_FLAGS flags);
    /* Ends the capture and closes its file. Fails with ZIRK_ERR_FILE_LOAD if the file is not complete, for example
       because the disk is full. Fails with ZIRK_ERR_TEXT_CUT if a call is missing in the file because its arguments
       were too long for a line, such as the path of a bank with more than 450 characters. */
    ZIRK_RESULT stopCommandCapture();
    /* Loads a capture, to play it again. CommandReplay::start starts the replay. From then on, each update pass makes
       the captured calls whose time has come. Lines that can't be read are skipped, with a warning in the log.
       The replay loads the banks from the same files as the captured game. If the files are in another folder now, call
       CommandReplay::setBankPath. If a bank is already loaded, the replay uses it and does not load it again.
       Note: random choices are only the same as in the capture if the capture began at the start of the program, and
       the replay runs in a new program with the same randomSeed (ZIRK_ADVANCEDSETTINGS). */
    ZIRK_RESULT loadCommandReplay(const char *filename, ZIRK_QUORIN_REPLAY_FLAGS flags, CommandReplay **replay);

    System(const System &) = delete;
};

/* An event as a sound designer has made it. The event description tells you the properties of the event, and creates
   the instances that play it. It exists as long as a bank that contains the event is loaded. */
class ZIRK_EXPORT EventDescription
{
public:
    /* Returns true while the event description exists, and false afterwards. */
    bool isValid() const;
    ZIRK_RESULT getID(ZIRK_GUID *id);
    /* Returns the path of the event, such as "event:/door". `size`: the size of `path` in bytes. `retrieved`: receives
       the length of the whole path in bytes, terminator included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the path
       does not fit, and with ZIRK_ERR_NOT_FOUND if no loaded bank lists it. */
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);

    /* --- Instances --- */

    /* Creates an instance that plays this event. You can immediately change its settings and start it. Call
       EventInstance::release when you don't need the handle any more.
       Note: the bank that contains the mixer (the master bank) must be loaded. Without it, the next update destroys the
       instance, and its handle is no longer valid. */
    ZIRK_RESULT createInstance(EventInstance **instance);
    /* Returns the number of instances, including those that were released and still play. */
    ZIRK_RESULT getInstanceCount(int *count);
    /* Writes up to `capacity` instances to `array`, the oldest first. `count` receives how many were written. If
       `count` is null, the rest of the array is filled with null. */
    ZIRK_RESULT getInstanceList(EventInstance **array, int capacity, int *count);
    /* Releases all instances of the event. Those that are playing continue until they stop. */
    ZIRK_RESULT releaseAllInstances();

    /* --- Sample data --- */

    /* Loads the sample data of the event in advance, so that its first instance can start without waiting. Without this
       call, the data are only in memory while an instance needs them. The calls are counted: call unloadSampleData once
       for each call of loadSampleData. */
    ZIRK_RESULT loadSampleData();
    /* Undoes one call of loadSampleData. When all calls are undone and no instance needs the sample data, they are
       freed. Fails with ZIRK_ERR_RESOURCE_NOT_LOADED if there is no call to undo. */
    ZIRK_RESULT unloadSampleData();
    /* Returns whether the sample data of the event are loaded. */
    ZIRK_RESULT getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE *state);

    /* --- Properties that the sound designer has set --- */

    /* Returns the length of the timeline in milliseconds. Sounds can last longer than the timeline. */
    ZIRK_RESULT getLength(int *length);
    /* Returns the distances at which the event begins to get softer (`min`) and stops getting softer (`max`), in units
       of the 3D world. Either pointer may be null. */
    ZIRK_RESULT getMinMaxDistance(float *min, float *max);
    /* Returns the diameter of the sound source, in units of the 3D world; 0 if the event is not a 3D event. */
    ZIRK_RESULT getSoundSize(float *size);
    /* Returns whether the event is a snapshot: it changes the mix while it plays and makes no sound of its own. */
    ZIRK_RESULT isSnapshot(bool *snapshot);
    /* Returns whether the event ends by itself, without EventInstance::stop or keyOff. The instruments on its timeline
       and in scatterers don't count: the event is also one-shot if its timeline starts another event that never
       ends. */
    ZIRK_RESULT isOneshot(bool *oneshot);
    /* Returns whether the event plays streams: sounds that are read from the bank while they play. */
    ZIRK_RESULT isStream(bool *isstream);
    /* Returns whether the position of the event matters. If so, call EventInstance::set3DAttributes for each
       instance. */
    ZIRK_RESULT is3D(bool *is3d);
    /* Returns whether the event has a doppler effect: its pitch changes when the event or the listener moves. */
    ZIRK_RESULT isDopplerEnabled(bool *doppler);
    /* Returns whether the timeline has a sustain point, at which it waits for EventInstance::keyOff. */
    ZIRK_RESULT hasSustainPoint(bool *sustainpoint);

    /* --- Parameters of the event --- */

    /* Returns the number of parameters that the event uses. */
    ZIRK_RESULT getParameterDescriptionCount(int *count);
    /* Returns the name, ID, range and type of a parameter. `index`: 0 to getParameterDescriptionCount - 1. */
    ZIRK_RESULT getParameterDescriptionByIndex(int index, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    /* Returns the ID, range and type of a parameter. `name`: its name, in upper or lower case, or its path, such as
       "parameter:/weather". Fails with ZIRK_ERR_NOT_FOUND if the event has no such parameter. */
    ZIRK_RESULT getParameterDescriptionByName(const char *name, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    /* Returns the name, range and type of a parameter. Fails with ZIRK_ERR_NOT_FOUND if the event has no such
       parameter. */
    ZIRK_RESULT getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    /* Returns the label of one value of a parameter. `index`: 0 to getParameterDescriptionCount - 1. `labelindex`: the
       value whose label you want: 0, 1, 2 and so on. `size`: the size of `label` in bytes. `retrieved`: receives the
       length of the text in `label`, terminator included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the label does
       not fit. */
    ZIRK_RESULT getParameterLabelByIndex(int index, int labelindex, char *label, int size, int *retrieved);
    /* Returns the label of one value of a parameter. `name`: the name or path of the parameter. `labelindex`: the value
       whose label you want: 0, 1, 2 and so on. `size`: the size of `label` in bytes. `retrieved`: receives the length
       of the text in `label`, terminator included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the label does not
       fit. */
    ZIRK_RESULT getParameterLabelByName(const char *name, int labelindex, char *label, int size, int *retrieved);
    /* Returns the label of one value of a parameter. `labelindex`: the value whose label you want: 0, 1, 2 and so on.
       `size`: the size of `label` in bytes. `retrieved`: receives the length of the text in `label`, terminator
       included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the label does not fit. */
    ZIRK_RESULT getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label, int size,
                                      int *retrieved);

    /* --- User properties: values that the sound designer has added to the event for your game --- */

    /* Returns the number of user properties. */
    ZIRK_RESULT getUserPropertyCount(int *count);
    /* Returns a user property. `index`: 0 to getUserPropertyCount - 1; numbers come first, then texts. */
    ZIRK_RESULT getUserPropertyByIndex(int index, ZIRK_QUORIN_USER_PROPERTY *property);
    /* Returns a user property by its name; upper and lower case matter. Fails with ZIRK_ERR_NOT_FOUND if there is
       none. */
    ZIRK_RESULT getUserProperty(const char *name, ZIRK_QUORIN_USER_PROPERTY *property);

    /* --- Callback and user data of new instances --- */

    /* Sets the callback of all instances that are created from now on. Null: they have none. `callbackmask`: the types
       that you want, ZIRK_QUORIN_EVENT_CALLBACK_* combined with |. EventInstance::setCallback changes the callback of a
       single instance. */
    ZIRK_RESULT setCallback(ZIRK_QUORIN_EVENT_CALLBACK callback,
                            ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask = ZIRK_QUORIN_EVENT_CALLBACK_ALL);
    /* Sets a pointer of your own. Instances that are created from now on start with the same pointer. */
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    EventDescription(const EventDescription &) = delete;
};

/* An instance of an event. Each instance plays the event separately, with its own volume, position and parameters. */
class ZIRK_EXPORT EventInstance
{
public:
    /* Returns true while the instance exists, and false afterwards. */
    bool isValid() const;
    /* Returns the event that this instance plays. */
    ZIRK_RESULT getDescription(EventDescription **description);
    /* Returns the runtime that the instance belongs to. */
    ZIRK_RESULT getSystem(System **system);

    /* --- Playing --- */

    /* Starts the event from its beginning, with the next System::update. If the instance is already playing, its
       current sound fades out over 64 samples. If the event contains streams, it is heard 0.17 s after the start,
       because the streams must open first; see `streamingscheduledelay` in ZIRK_QUORIN_ADVANCEDSETTINGS.
       The update can refuse the start, for example if the event has reached its maximum number of instances. An
       instance that you have stopped also counts until its fade-out has ended. ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED
       reports a refused start. If the bank of the event is unloaded in the same frame, the event is not heard.
       Note: if you start a snapshot again while it fades out, its effect on the mix begins at zero again, and the mix
       may jump. If you need a snapshot often and for short times, keep it playing and control its intensity with a
       parameter. */
    ZIRK_RESULT start();
    /* Stops the event. `mode`: with ZIRK_QUORIN_STOP_ALLOWFADEOUT, the ending that the sound designer has made is still
       heard, such as a fade-out. With ZIRK_QUORIN_STOP_IMMEDIATE, the event ends immediately. You can start the
       instance again until you release it.
       If the instance or one of its buses is paused, the event ends immediately in both modes, and nothing of it is
       heard after the pause. */
    ZIRK_RESULT stop(ZIRK_QUORIN_STOP_MODE mode);
    /* Tells the runtime that you don't need the instance any more. This does not stop the event: the instance is
       destroyed when it has stopped. Until then its handle still works. */
    ZIRK_RESULT release();
    /* Returns whether the event plays, waits, stops or has stopped. */
    ZIRK_RESULT getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE *state);
    /* Pauses the event, or lets it continue. */
    ZIRK_RESULT setPaused(bool paused);
    /* Returns whether you have paused this instance. A paused bus does not count. */
    ZIRK_RESULT getPaused(bool *paused);
    /* Lets the timeline continue from the sustain point at which it waits. Each call releases one sustain point; if the
       timeline does not wait now, it passes the next one without waiting. Fails with ZIRK_ERR_NOT_FOUND if the event
       has no sustain points.
       You can call keyOff before the first `start`: it then applies to that start. For a later `start`, wait until the
       event has stopped, then call keyOff and `start` in the same frame. To restart an event that still plays and
       release its sustain point, call `start` first and then keyOff. */
    ZIRK_RESULT keyOff();
    /* Moves the event to another position of its timeline, in milliseconds. If you call this function before `start`,
       that start begins at `position`. Later starts begin at 0 again.
       Note: the timeline can contain transitions whose conditions depend on parameters. If this call or keyOff leads
       the timeline to such a transition, the conditions use the parameter values at the end of the frame. */
    ZIRK_RESULT setTimelinePosition(int position);
    /* Returns the position on the timeline in milliseconds. It changes with each update pass, so it can be 20 ms behind
       what you hear. Callbacks for beats can be just as late.
       Note: for rhythm games, set `quorinupdateperiod` in ZIRK_QUORIN_ADVANCEDSETTINGS to 5, or use
       ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE; the position is then at most one block behind. After 24 days the position
       stays at INT_MAX, and so do the positions of beats. */
    ZIRK_RESULT getTimelinePosition(int *position);
    /* Returns whether the instance is virtual: silent, because too many instances are playing. An instance that stops
       while it is virtual stays so until it plays again. */
    ZIRK_RESULT isVirtual(bool *virtualstate);

    /* --- Sound --- */

    /* Sets the volume as a linear gain, 1 by default. It is multiplied with the volume that the sound designer has set.
       A volume of -80 dB in the authoring tool is silence. The next update refuses a negative volume, so end your
       fade-outs at 0. */
    ZIRK_RESULT setVolume(float volume);
    /* Returns the volume that you have set (`volume`) and the resulting gain (`finalvolume`), which also contains the
       sound designer's volume and all changes by parameters, snapshots and VCAs. Either pointer may be null. */
    ZIRK_RESULT getVolume(float *volume, float *finalvolume = nullptr);
    /* Sets the pitch as a factor, 0 or more, 1 by default. It changes the speed of the whole event, including its
       timeline and envelopes.
       Note: if the notes should keep their lengths, let the sound designer add a parameter that only changes the pitch
       of the instruments. */
    ZIRK_RESULT setPitch(float pitch);
    /* Returns the pitch that you have set (`pitch`) and the resulting factor (`finalpitch`), which also contains the
       sound designer's pitch, all changes by parameters and the doppler effect. Either pointer may be null. */
    ZIRK_RESULT getPitch(float *pitch, float *finalpitch = nullptr);
    /* Sets how much the event sends to one of the engine's four reverbs (ZIRK::System::setReverbProperties). `index`: 0
       to 3. `level`: a linear gain, 0 by default. */
    ZIRK_RESULT setReverbLevel(int index, float level);
    ZIRK_RESULT getReverbLevel(int index, float *level);
    /* Replaces a property that the sound designer has set, for this instance only. `index`: the property. `value`: -1
       restores the sound designer's value.
       Note: ZIRK_QUORIN_EVENT_PROPERTY_MINIMUMDISTANCE and _MAXIMUMDISTANCE have no effect if the event's pan effect
       has distances of its own. */
    ZIRK_RESULT setProperty(ZIRK_QUORIN_EVENT_PROPERTY index, float value);
    /* Returns the value that you have set with setProperty; -1 if you have set none. */
    ZIRK_RESULT getProperty(ZIRK_QUORIN_EVENT_PROPERTY index, float *value);
    /* Returns the channel group that the whole event plays in, so that you can add your own DSP units to it. The group
       belongs to the runtime and disappears with the instance: don't release it. Fails with
       ZIRK_ERR_RESOURCE_NOT_LOADED before the first update.
       Note: if a unit has no `processquery` callback (zirk_dsp.h), the event only stops after ten seconds of silence.
       Note: if you play sounds of your own in the group, stop them before the instance is destroyed. Otherwise they
       continue in the engine's master group, without the volume of the event. */
    ZIRK_RESULT getChannelGroup(ZIRK::ChannelGroup **group);

    /* --- Position in the 3D world --- */

    /* Sets where the event is, how it moves and where it points. Call it whenever a 3D event moves. `forward` and `up`
       should have a length of 1 and be perpendicular. */
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES *attributes);
    ZIRK_RESULT get3DAttributes(ZIRK_3D_ATTRIBUTES *attributes);
    /* Sets which listeners hear the event: bit 0 is the first listener. By default all listeners do. At least one bit
       must be set. */
    ZIRK_RESULT setListenerMask(unsigned int mask);
    ZIRK_RESULT getListenerMask(unsigned int *mask);
    /* Returns the distances at which this instance begins to get softer (`min`) and stops getting softer (`max`), in
       units of the 3D world. They contain the changes by setProperty. Either pointer may be null. */
    ZIRK_RESULT getMinMaxDistance(float *min, float *max);

    /* --- Parameters of this instance. Global parameters can be read here, but only System can set them --- */

    /* Returns a parameter of the instance. `value`: the value that was set here, or the default if none was.
       `finalvalue`: the value that is heard now, or 0 before the first System::update after createInstance. The two
       values differ, for example, while the parameter still moves to the value that was set, and for parameters that
       can't be set here. Either pointer may be null. */
    ZIRK_RESULT getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue = nullptr);
    /* Sets a parameter of the instance. A value outside its range is set to the nearest end of the range.
       `ignoreseekspeed`: if true, the parameter jumps to the value; if false, it moves there at the speed that the
       sound designer has set. Values that you set before `start` or in the same frame always apply from the first sound
       on. Fails with ZIRK_ERR_BAD_ARGUMENT if the parameter is global or read-only. */
    ZIRK_RESULT setParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float value, bool ignoreseekspeed = false);
    /* Sets a parameter of the instance to the value that has this label. Upper and lower case matter in labels.
       Everything else works as in setParameterByID, but a value outside the parameter's range fails with
       ZIRK_ERR_INTERNAL_FAULT. */
    ZIRK_RESULT setParameterByIDWithLabel(ZIRK_QUORIN_PARAMETER_ID id, const char *label, bool ignoreseekspeed = false);
    /* Sets up to 32 parameters of the instance in one call. `ids` and `values` have `count` entries each; entries with
       an ID of 0 are skipped. If one of the parameters can't be set, none is. Everything else works as in
       setParameterByID. */
    ZIRK_RESULT setParametersByIDs(const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
                                   bool ignoreseekspeed = false);
    /* Returns a parameter of the instance by its name, in upper or lower case, or by its path, such as
       "parameter:/weather". Everything else works as in getParameterByID, which is faster: get the ID once with
       EventDescription::getParameterDescriptionByName. */
    ZIRK_RESULT getParameterByName(const char *name, float *value, float *finalvalue = nullptr);
    /* Sets a parameter of the instance by its name, in upper or lower case, or by its path, such as
       "parameter:/weather". Everything else works as in setParameterByID, which is faster. */
    ZIRK_RESULT setParameterByName(const char *name, float value, bool ignoreseekspeed = false);
    /* Sets a parameter of the instance to the value that has this label. `name`: the name or path of the parameter.
       Upper and lower case matter in `label`, but not in `name`. Everything else works as in
       setParameterByIDWithLabel. */
    ZIRK_RESULT setParameterByNameWithLabel(const char *name, const char *label, bool ignoreseekspeed = false);

    /* --- Statistics, callback and user data --- */

    /* Returns the processor time of the last update pass in microseconds: for the event itself (`exclusive`), and
       together with the events that it plays (`inclusive`). Needs ZIRK_INIT_PROFILE_ENABLE (see System::initialize);
       without this flag, the call fails with ZIRK_ERR_WRONG_TYPE. */
    ZIRK_RESULT getCPUUsage(unsigned int *exclusive, unsigned int *inclusive);
    /* Returns how much memory the instance uses. Needs ZIRK_QUORIN_INIT_MEMORY_TRACKING; see System::initialize. */
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *memoryusage);

    /* Sets the callback that tells you what happens to this instance. Null removes it. `callbackmask`: the types that
       you want, ZIRK_QUORIN_EVENT_CALLBACK_* combined with |. By default an instance has the callback of its event
       (EventDescription::setCallback). */
    ZIRK_RESULT setCallback(ZIRK_QUORIN_EVENT_CALLBACK callback,
                            ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask = ZIRK_QUORIN_EVENT_CALLBACK_ALL);
    /* Sets a pointer of your own. By default it is the one of the event (EventDescription::setUserData). */
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    EventInstance(const EventInstance &) = delete;
};

/* A bus of the mixer: many events play through it. A bus keeps the settings that you make here, even while nothing
   plays. */
class ZIRK_EXPORT Bus
{
public:
    /* Returns true while the bus exists, and false afterwards. */
    bool isValid() const;
    ZIRK_RESULT getID(ZIRK_GUID *id);
    /* Returns the path of the bus, such as "bus:/Music". `size`: the size of `path` in bytes. `retrieved`: receives the
       length of the whole path in bytes, terminator included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the path
       does not fit, and with ZIRK_ERR_NOT_FOUND if no loaded bank lists it. */
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);

    /* Sets the volume as a linear gain, 1 by default. It is multiplied with the volume that the sound designer has set.
       A negative volume inverts the signal and is not silent, so end your fade-outs at 0.
       Note: even when the volume is 0, sends and sidechains before the fader of the bus still receive the full signal.
       To silence them too, call setMute. */
    ZIRK_RESULT setVolume(float volume);
    /* Returns the volume that you have set (`volume`) and the resulting gain (`finalvolume`), which also contains the
       sound designer's volume and all changes by parameters, snapshots and VCAs. Either pointer may be null.
       `finalvolume` is 1 while the bus has no channel group (see lockChannelGroup), and until the first update after
       System::getBus. */
    ZIRK_RESULT getVolume(float *volume, float *finalvolume = nullptr);
    /* Pauses everything that plays through the bus, or lets it continue. */
    ZIRK_RESULT setPaused(bool paused);
    /* Returns whether the bus is paused, either by setPaused or because a bus that it plays into is paused. While
       nothing plays through the bus, only setPaused counts. */
    ZIRK_RESULT getPaused(bool *paused);
    /* Silences the bus without changing its volume. If the bus has sent sound to a reverb, the tail of the reverb is
       still heard. */
    ZIRK_RESULT setMute(bool mute);
    /* Returns whether the bus is muted, either by setMute or because a bus that it plays into is muted. While nothing
       plays through the bus, only setMute counts. */
    ZIRK_RESULT getMute(bool *mute);
    /* Stops all events that play through the bus. `mode` works as in EventInstance::stop. Snapshots continue, even if
       you stop the events of "bus:/". */
    ZIRK_RESULT stopAllEvents(ZIRK_QUORIN_STOP_MODE mode);

    /* Sets the device of an output port: a bus that plays on a device of its own, for example the speaker of the second
       game controller. `index`: the `portindex` of ZIRK::System::attachChannelGroupToPort. Fails with
       ZIRK_ERR_NOT_SUPPORTED if the sound designer has not made the bus a port. */
    ZIRK_RESULT setPortIndex(uint64_t index);
    ZIRK_RESULT getPortIndex(uint64_t *index);

    /* Creates the channel group of the bus in the next update, and keeps it until unlockChannelGroup. A group that is
       not locked only exists while something plays through the bus. Fails with ZIRK_ERR_ALREADY_LOCKED if you have
       already locked the group. */
    ZIRK_RESULT lockChannelGroup();
    /* Undoes lockChannelGroup. Fails with ZIRK_ERR_NOT_LOCKED if the group is not locked. */
    ZIRK_RESULT unlockChannelGroup();
    /* Returns the channel group of the bus in the engine. The group belongs to the runtime: don't release it. Fails
       with ZIRK_ERR_RESOURCE_NOT_LOADED while the group does not exist (see lockChannelGroup), and always between the
       first System::getBus for this bus and the next update.
       Note: you can set the pitch of the group, for example to make the game faster or slower. The runtime only
       overwrites this pitch when the pitch of the bus itself changes, for example through a parameter. To stop events,
       call stopAllEvents: `stop` of the group only ends their current sounds, and loops begin again.
       Note: if you play sounds of your own in the group, stop them before you unload the bank of the bus. Otherwise
       they continue in the engine's master group, without the volume, mute and pause of the bus. */
    ZIRK_RESULT getChannelGroup(ZIRK::ChannelGroup **group);

    /* Returns the processor time of the last update pass in microseconds: for the bus itself (`exclusive`), and
       together with everything that plays into it (`inclusive`). Needs ZIRK_INIT_PROFILE_ENABLE; see
       System::initialize. */
    ZIRK_RESULT getCPUUsage(unsigned int *exclusive, unsigned int *inclusive);
    /* Returns how much memory the bus uses. Needs ZIRK_QUORIN_INIT_MEMORY_TRACKING; see System::initialize. */
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *memoryusage);

    Bus(const Bus &) = delete;
};

/* A fader that controls the volume of several buses, wherever they are in the mixer. */
class ZIRK_EXPORT VCA
{
public:
    /* Returns true while the VCA exists, and false afterwards. */
    bool isValid() const;
    ZIRK_RESULT getID(ZIRK_GUID *id);
    /* Returns the path of the VCA, such as "vca:/Music". `size`: the size of `path` in bytes. `retrieved`: receives the
       length of the whole path in bytes, terminator included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the path
       does not fit, and with ZIRK_ERR_NOT_FOUND if no loaded bank lists it. */
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);
    /* Sets the volume as a linear gain, 1 by default. It is multiplied with the volume that the sound designer has set.
       A negative volume inverts the signal and is not silent, so end your fade-outs at 0. */
    ZIRK_RESULT setVolume(float volume);
    /* Returns the volume that you have set (`volume`) and the resulting gain (`finalvolume`), which also contains the
       sound designer's volume and all changes by parameters, snapshots and other VCAs. Either pointer may be null.
       `finalvolume` is 1 at first. It is only updated while something plays through a bus that the VCA controls. */
    ZIRK_RESULT getVolume(float *volume, float *finalvolume = nullptr);

    VCA(const VCA &) = delete;
};

/* A file of events, buses, parameters and sounds that the authoring tool has written. While a bank is loading, methods
   that ask for its content fail with ZIRK_ERR_NOT_YET_READY. */
class ZIRK_EXPORT Bank
{
public:
    /* Returns true while the bank exists, and false afterwards. */
    bool isValid() const;
    ZIRK_RESULT getID(ZIRK_GUID *id);
    /* Returns the path of the bank. `size`: the size of `path` in bytes. `retrieved`: receives the length of the whole
       path in bytes, terminator included; may be null. Fails with ZIRK_ERR_TEXT_CUT if the path does not fit, and with
       ZIRK_ERR_NOT_FOUND if no loaded bank lists it. */
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);

    /* Unloads the bank. The call returns immediately. The events of the bank stop as with ZIRK_QUORIN_STOP_IMMEDIATE,
       except for those that another loaded bank also contains. The handle is valid until the next update. If the bank
       uses memory or callbacks of yours, the handle is valid until no thread reads from them any more.
       Note: if the bank is in memory, the events that continue get a copy of the data that they need. Sounds that you
       have given to events (ZIRK_QUORIN_HOST_SOUND) and that come from this memory are cut off.
       Note: if the bank is in memory or is read through your callbacks, first release all streams and compressed sounds
       that you have created from its entries (System::getSoundInfo). */
    ZIRK_RESULT unload();
    /* Returns whether the bank is loaded. If loading has failed, `state` is ZIRK_QUORIN_LOADING_STATE_ERROR, and the
       call returns the reason. Call unload even then, to free the handle. */
    ZIRK_RESULT getLoadingState(ZIRK_QUORIN_LOADING_STATE *state);

    /* Loads the sample data of all events of the bank in advance; see EventDescription::loadSampleData. The calls are
       counted: call unloadSampleData once for each call of loadSampleData. */
    ZIRK_RESULT loadSampleData();
    /* Undoes one call of loadSampleData. Fails with ZIRK_ERR_RESOURCE_NOT_LOADED if there is no call to undo. */
    ZIRK_RESULT unloadSampleData();
    /* Returns whether the sample data that you have requested with loadSampleData are loaded. */
    ZIRK_RESULT getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE *state);

    /* --- Content of the bank --- */

    /* Returns the number of events in the bank. */
    ZIRK_RESULT getEventCount(int *count);
    /* Writes up to `capacity` events of the bank to `array`. `count` receives how many were written. If `count` is
       null, the rest of the array is filled with null. */
    ZIRK_RESULT getEventList(EventDescription **array, int capacity, int *count);
    /* Returns the number of buses in the bank. */
    ZIRK_RESULT getBusCount(int *count);
    /* Writes up to `capacity` buses of the bank to `array`. `count` receives how many were written. If `count` is null,
       the rest of the array is filled with null. */
    ZIRK_RESULT getBusList(Bus **array, int capacity, int *count);
    /* Returns the number of VCAs in the bank. */
    ZIRK_RESULT getVCACount(int *count);
    /* Writes up to `capacity` VCAs of the bank to `array`. `count` receives how many were written. If `count` is null,
       the rest of the array is filled with null. */
    ZIRK_RESULT getVCAList(VCA **array, int capacity, int *count);
    /* Returns the number of paths that the bank lists. Most banks list none: usually one bank lists the paths of all
       banks. */
    ZIRK_RESULT getStringCount(int *count);
    /* Returns a path that the bank lists, and the ID that belongs to it. `index`: 0 to getStringCount - 1. `size`: the
       size of `path` in bytes. `retrieved`: receives the length of the whole path in bytes, terminator included; may be
       null. Fails with ZIRK_ERR_TEXT_CUT if the path does not fit. */
    ZIRK_RESULT getStringInfo(int index, ZIRK_GUID *id, char *path, int size, int *retrieved);

    /* Sets a pointer of your own. */
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    Bank(const Bank &) = delete;
};

/* A replay: it makes the calls of a capture (System::startCommandCapture) again. Each captured call is a command; the
   commands are numbered from 0. A frame contains the commands that the captured game called in one update. Updates
   without commands are not counted as frames. */
class ZIRK_EXPORT CommandReplay
{
public:
    /* Returns true while the replay exists, and false afterwards. */
    bool isValid() const;
    /* Returns the runtime in which the replay makes its calls. */
    ZIRK_RESULT getSystem(System **system);

    /* Returns the length of the capture in seconds. */
    ZIRK_RESULT getLength(float *length);
    /* Returns the number of commands in the capture. */
    ZIRK_RESULT getCommandCount(int *count);
    /* Returns what a command calls, on which object, and when. */
    ZIRK_RESULT getCommandInfo(int commandindex, ZIRK_QUORIN_COMMAND_INFO *info);
    /* Returns a command as text, with its arguments. Fails with ZIRK_ERR_TEXT_CUT if it does not fit into `length`
       bytes. */
    ZIRK_RESULT getCommandString(int commandindex, char *buffer, int length);
    /* Returns the index of the first command of the first frame at `time` (in seconds) or later. Fails with
       ZIRK_ERR_NOT_FOUND if `time` is after the last frame. */
    ZIRK_RESULT getCommandAtTime(float time, int *commandindex);

    /* Sets the folder in which the replay looks for the bank files, by their names. Null: the replay looks for them
       where they were during the capture. */
    ZIRK_RESULT setBankPath(const char *bankpath);
    /* Starts the replay from the beginning of the capture. */
    ZIRK_RESULT start();
    /* Stops the replay. A replay also stops at the end of the capture. Each time it stops, the events that it has
       started are stopped, and its banks are unloaded. The buses and VCAs that it has used get the volume 1, and aren't
       paused or muted any more. Output ports lose the device that it has set (Bus::setPortIndex). Set your own values
       again if you have any. With ZIRK_QUORIN_REPLAY_KEEP_OBJECTS all of this stays as it is. */
    ZIRK_RESULT stop();
    /* Moves the replay to a time in seconds, or to the last frame if the time is after the end. The replay makes all
       calls before that time without waiting. Events that end by themselves then continue from the position that they
       would have reached. Events that loop or wait, such as music, are heard from their beginning. */
    ZIRK_RESULT seekToTime(float time);
    /* Moves the replay to the first frame that begins at `commandindex` or later. Everything else works as in
       seekToTime. */
    ZIRK_RESULT seekToCommand(int commandindex);
    /* Pauses the replay, or lets it continue. A paused replay makes no calls, but events that are playing continue. */
    ZIRK_RESULT setPaused(bool paused);
    ZIRK_RESULT getPaused(bool *paused);
    /* Returns ZIRK_QUORIN_PLAYBACK_PLAYING or ZIRK_QUORIN_PLAYBACK_STOPPED. */
    ZIRK_RESULT getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE *state);
    /* Returns the index of the next command, and the time of its frame in seconds. Either pointer may be null. */
    ZIRK_RESULT getCurrentCommand(int *commandindex, float *currenttime);
    /* Stops the replay. The next update pass frees it: until then, you can still call its methods. */
    ZIRK_RESULT release();

    /* Sets a callback that runs in every update while the replay waits for the next frame, and a last time right before
       the commands of that frame. Null removes the callback. */
    ZIRK_RESULT setFrameCallback(ZIRK_QUORIN_REPLAY_FRAME_CALLBACK callback);
    /* Sets a callback that loads the banks, instead of the replay itself. Null removes it. You need this callback if
       the captured game loaded banks from memory or through callbacks of its own. Without the callback, nothing from
       these banks is heard. */
    ZIRK_RESULT setLoadBankCallback(ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK callback);
    /* Sets a callback that creates the event instances, instead of the replay itself. Null removes it. */
    ZIRK_RESULT setCreateInstanceCallback(ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK callback);
    /* Sets a pointer of your own. The callbacks of the replay receive it as `userdata`. */
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    CommandReplay(const CommandReplay &) = delete;
};

} // namespace Quorin
} // namespace ZIRK

#endif
