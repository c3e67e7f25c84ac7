/* The event runtime as C++ classes. It plays what authors have made, out of banks, on an engine of its own.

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
       instance->release(); // it plays on to its end
       while (running)
           system->update();
       system->release();

   Calls answer at once, and what they ask for is heard after the next System::update: until then the calls of a frame
   are collected. What a call changes, the getters know right away, but for what only playing can tell: `final` values,
   states after Bus::stopAllEvents, and global parameters that an instance is asked for.

   The objects are handles: numbers in the form of a pointer, which may outlive what they name. Any method then answers
   ZIRK_ERR_BAD_HANDLE, and isValid says false. Beside what is said at a method, any may answer ZIRK_ERR_BAD_ARGUMENT
   for a value out of range, also a NaN or infinite one in a place, or a null pointer that is needed, ZIRK_ERR_BAD_FLOAT
   for any other NaN or infinite number, ZIRK_ERR_RUNTIME_NOT_READY before System::initialize, ZIRK_ERR_NO_MEMORY, and
   ZIRK_ERR_WRONG_THREAD inside a callback of the engine that must not wait. What goes wrong after the call has returned
   is told to the error callback, which ZIRK::System::setCallback sets; of a bank that loads in the background only
   Bank::getLoadingState tells. After a failure results are 0 and texts are empty, but arrays stay as they were, and
   states are those of what is gone.

   Names of events, buses, VCAs and banks are paths, "event:/door", which are known while the bank with the paths is
   loaded, or IDs in the form "{01234567-89ab-cdef-0123-456789abcdef}". "bus:/" is the master bus: its volume, mute and
   pause are those of the whole game. Others are "bus:/Music", "vca:/Music" and "snapshot:/Dive"; a snapshot is started
   like an event. Calls take names and labels of parameters of up to 127 bytes, and paths and file names of about 500.
   Text goes into a buffer of `size` bytes; one that is too small gets what fits, and the answer is ZIRK_ERR_TEXT_CUT.
   `retrieved` is the length with the terminator, and a null buffer of size 0 asks for it alone. Only of a label that
   was cut it is what the buffer has got: ask for its length first.

   Any thread may call any method. */
#ifndef ZIRK_QUORIN_HPP
#define ZIRK_QUORIN_HPP

#include "zirk.hpp"
#include "zirk_quorin_common.h"

namespace ZIRK
{
namespace Quorin
{

/* One runtime with its engine. A process may have 8 at once; most need one. */
class ZIRK_EXPORT System
{
public:
    /* --- Life --- */

    /* Makes a runtime and its engine. `headerversion` is ZIRK_QUORIN_VERSION, so that the library can refuse headers
       that do not fit it with ZIRK_ERR_VERSION_MISMATCH. Set up the engine (getCoreSystem) before you initialise. */
    static ZIRK_RESULT create(System **system, unsigned int headerversion = ZIRK_QUORIN_VERSION);
    /* Opens the output and starts to work. `maxchannels`, `flags` and `extradriverdata` go to ZIRK::System::init.
       Outputs that mix in update imply ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE. ZIRK_ERR_AFTER_INIT the second time. */
    ZIRK_RESULT initialize(int maxchannels, ZIRK_QUORIN_INITFLAGS quorinflags, ZIRK_INITFLAGS flags,
                           void *extradriverdata);
    /* Stops everything, unloads all banks and frees the runtime with its engine. ZIRK_ERR_WRONG_THREAD inside a
       callback. */
    ZIRK_RESULT release();
    /* Call it once for each frame of the game: hands what was called since the last time to the update thread, or with
       ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE does it now. It answers with the result of the last pass.
       ZIRK_ERR_WRONG_THREAD inside a callback, as in both flushes. */
    ZIRK_RESULT update();
    /* Returns when everything that was called before is done, and no bank is loading any more. With an output that
       mixes in update, each flush and each load that waits mixes one block. */
    ZIRK_RESULT flushCommands();
    /* The same, and no sample data are loading any more. */
    ZIRK_RESULT flushSampleLoading();
    /* The engine that this runtime plays on. It belongs to the runtime, which also updates it: don't call its `update`.
       From initialize on its `close` and `release` answer ZIRK_ERR_NOT_SUPPORTED: other speakers need a new runtime.
       Callbacks of channels and sounds of your own come on the runtime's update thread, on the game's only with
       ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE. Its listeners move with setListenerAttributes. */
    ZIRK_RESULT getCoreSystem(ZIRK::System **coresystem);
    bool isValid() const;

    /* Only before initialize, else ZIRK_ERR_NOT_SUPPORTED. */
    ZIRK_RESULT setAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings);
    /* Set `cbsize` first. */
    ZIRK_RESULT getAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings);
    /* What the host wants to be told: ZIRK_QUORIN_SYSTEM_CALLBACK_* added up. It runs on the update thread. A call of
       the callback before has ended when this returns, except inside a callback: hold no lock that it may want. */
    ZIRK_RESULT setCallback(ZIRK_QUORIN_SYSTEM_CALLBACK callback,
                            ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE callbackmask = ZIRK_QUORIN_SYSTEM_CALLBACK_ALL);
    /* The host's own pointer, which the callback gets too. */
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    /* --- Banks --- */

    /* Loads what a file of authored events holds. Without ZIRK_QUORIN_LOAD_BANK_NONBLOCKING it returns when that is
       done; inside a callback only the non-blocking form works (ZIRK_ERR_WRONG_THREAD). ZIRK_ERR_BANK_LOADED for a bank
       that is there already, ZIRK_ERR_FILE_MISSING, ZIRK_ERR_FILE_LOAD or ZIRK_ERR_FORMAT for one that is damaged,
       ZIRK_ERR_FILE_VERSION, and ZIRK_ERR_PLUGIN_UNAVAILABLE for one that needs a unit that nobody has registered. Load
       the bank with the mixer first and unload it last: events of other banks are heard only with it, and what plays on
       without it has no buses that can be set. */
    ZIRK_RESULT loadBankFile(const char *filename, ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank);
    /* The same for the bytes of such a file. Used in place, they have to stay until the bank is gone, which
       ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED tells, and to stand on an address that is a multiple of 32. */
    ZIRK_RESULT loadBankMemory(const char *buffer, int length, ZIRK_QUORIN_LOAD_MEMORY_MODE mode,
                               ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank);
    /* The same for a file that the host's callbacks read. A stream that plays on after the unload, as another bank has
       its event, too, reads on: what the callbacks need must stay until the last file is closed. */
    ZIRK_RESULT loadBankCustom(const ZIRK_QUORIN_BANK_INFO *info, ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank);
    /* Stops all events at once and unloads every bank. */
    ZIRK_RESULT unloadAll();
    /* Banks are counted from the update pass after their load on. */
    ZIRK_RESULT getBankCount(int *count);
    /* At most `capacity` of them, in the order of their loads. `count`, which may be null, gets how many were written;
       without it the rest of the array is 0. */
    ZIRK_RESULT getBankList(Bank **array, int capacity, int *count);

    /* --- By name or ID: ZIRK_ERR_NOT_FOUND when no loaded bank has it --- */

    ZIRK_RESULT getEvent(const char *path, EventDescription **event);
    ZIRK_RESULT getBus(const char *path, Bus **bus);
    ZIRK_RESULT getVCA(const char *path, VCA **vca);
    ZIRK_RESULT getBank(const char *path, Bank **bank);
    ZIRK_RESULT getEventByID(const ZIRK_GUID *id, EventDescription **event);
    ZIRK_RESULT getBusByID(const ZIRK_GUID *id, Bus **bus);
    ZIRK_RESULT getVCAByID(const ZIRK_GUID *id, VCA **vca);
    ZIRK_RESULT getBankByID(const ZIRK_GUID *id, Bank **bank);
    /* From a path to its ID and back. */
    ZIRK_RESULT lookupID(const char *path, ZIRK_GUID *id);
    ZIRK_RESULT lookupPath(const ZIRK_GUID *id, char *path, int size, int *retrieved);
    /* An entry of an audio table by its key, for ZIRK::System::createSound; of several banks with that key, the newest
       one's. A stream made of it reads on in the bank while it plays, see ZIRK_QUORIN_SOUND_INFO. */
    ZIRK_RESULT getSoundInfo(const char *key, ZIRK_QUORIN_SOUND_INFO *info);

    /* --- Global parameters --- */

    /* `value` is what was set, `finalvalue` what is heard: parameters may take their time. Either may be null. */
    ZIRK_RESULT getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue = nullptr);
    /* Values outside the parameter's range become its nearest end. `ignoreseekspeed` gets there at once.
       ZIRK_ERR_BAD_ARGUMENT when it is read-only. */
    ZIRK_RESULT setParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float value, bool ignoreseekspeed = false);
    /* The value that has this label, in the same case. */
    ZIRK_RESULT setParameterByIDWithLabel(ZIRK_QUORIN_PARAMETER_ID id, const char *label, bool ignoreseekspeed = false);
    /* Up to 32 at once. Either all can be set, or none is; entries with an ID of 0 are left out. */
    ZIRK_RESULT setParametersByIDs(const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
                                   bool ignoreseekspeed = false);
    /* By the parameter's own name, in upper or lower case, or by its path, "parameter:/weather". IDs are faster. */
    ZIRK_RESULT getParameterByName(const char *name, float *value, float *finalvalue = nullptr);
    ZIRK_RESULT setParameterByName(const char *name, float value, bool ignoreseekspeed = false);
    ZIRK_RESULT setParameterByNameWithLabel(const char *name, const char *label, bool ignoreseekspeed = false);
    ZIRK_RESULT getParameterDescriptionByName(const char *name, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    ZIRK_RESULT getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    ZIRK_RESULT getParameterDescriptionCount(int *count);
    ZIRK_RESULT getParameterDescriptionList(ZIRK_QUORIN_PARAMETER_DESCRIPTION *array, int capacity, int *count);
    /* The label of the value `labelindex`. */
    ZIRK_RESULT getParameterLabelByName(const char *name, int labelindex, char *label, int size, int *retrieved);
    ZIRK_RESULT getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label, int size,
                                      int *retrieved);

    /* --- Listeners --- */

    /* 1 to 8, for split screens. */
    ZIRK_RESULT setNumListeners(int numlisteners);
    ZIRK_RESULT getNumListeners(int *numlisteners);
    /* Where a listener is. `attenuationposition` is where distances are measured from, when that is another place: the
       player's figure, while the camera listens. Null: the listener's own. */
    ZIRK_RESULT setListenerAttributes(int index, const ZIRK_3D_ATTRIBUTES *attributes,
                                      const ZIRK_VECTOR *attenuationposition = nullptr);
    ZIRK_RESULT getListenerAttributes(int index, ZIRK_3D_ATTRIBUTES *attributes,
                                      ZIRK_VECTOR *attenuationposition = nullptr);
    /* How much a listener counts, 0 to 1: to fade from one to another. Let the weights add up to 1 or more: events are
       softer with less. Whom a mask makes the only one to hear an event hears it in full at any weight but 0, and the
       only listener at that, too. */
    ZIRK_RESULT setListenerWeight(int index, float weight);
    ZIRK_RESULT getListenerWeight(int index, float *weight);

    /* --- Figures --- */

    ZIRK_RESULT getCPUUsage(ZIRK_QUORIN_CPU_USAGE *usage, ZIRK_CPU_USAGE *coreusage);
    /* Says which sizes the advanced settings need, so that nothing has to grow while the game runs. */
    ZIRK_RESULT getBufferUsage(ZIRK_QUORIN_BUFFER_USAGE *usage);
    ZIRK_RESULT resetBufferUsage();
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *memoryusage);

    /* --- The host's own units, which events use as effects --- */

    /* Register it before the banks that need it. The record is copied; what it points to, such as texts, names of
       values and mappings, has to stay as long as the type or a unit of it. */
    ZIRK_RESULT registerPlugin(const ZIRK_DSP_DESCRIPTION *description);
    ZIRK_RESULT unregisterPlugin(const char *name);

    /* --- Capture and replay --- */

    /* Writes every call into a text file, until it is stopped. Unless the flags say otherwise, it begins with what is
       there and plays already: events go on where they are, but sounds in them that don't follow the timeline are then
       heard from their beginning. ZIRK_ERR_BANK_LOADED when a capture runs already. */
    ZIRK_RESULT startCommandCapture(const char *filename, ZIRK_QUORIN_CAPTURE_FLAGS flags);
    /* ZIRK_ERR_FILE_LOAD when the file is not complete, as on a full disk; ZIRK_ERR_TEXT_CUT when it lacks a call whose
       arguments were too long for a line, as with the path of a bank that has over 450 characters. */
    ZIRK_RESULT stopCommandCapture();
    /* What can't be read is left out, with a warning in the log. The replay waits for CommandReplay::start, and goes on
       in the updates. Its banks have to be where they were, or see CommandReplay::setBankPath. */
    ZIRK_RESULT loadCommandReplay(const char *filename, ZIRK_QUORIN_REPLAY_FLAGS flags, CommandReplay **replay);

    System(const System &) = delete;
};

/* One authored event: what it is made of, and where its instances come from. It lives as long as its bank is loaded. */
class ZIRK_EXPORT EventDescription
{
public:
    bool isValid() const;
    ZIRK_RESULT getID(ZIRK_GUID *id);
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);

    /* --- Instances --- */

    /* Makes one that can be set up and started at once. Release it when you don't need the handle any more. Without the
       bank that has the mixer it is gone after the next update. */
    ZIRK_RESULT createInstance(EventInstance **instance);
    /* With those that were released and still play. */
    ZIRK_RESULT getInstanceCount(int *count);
    /* As System::getBankList, the oldest first. */
    ZIRK_RESULT getInstanceList(EventInstance **array, int capacity, int *count);
    /* Those that play go on until they stop. */
    ZIRK_RESULT releaseAllInstances();

    /* --- Sample data: loaded while an instance needs them, and for as long as the host wants --- */

    /* Loads them before the first instance. Calls are counted: each needs its unloadSampleData. */
    ZIRK_RESULT loadSampleData();
    /* ZIRK_ERR_RESOURCE_NOT_LOADED without a loadSampleData before it. */
    ZIRK_RESULT unloadSampleData();
    ZIRK_RESULT getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE *state);

    /* --- What the author has made --- */

    /* Milliseconds to the end of the timeline; instruments may ring longer. */
    ZIRK_RESULT getLength(int *length);
    /* Between which the event fades out. Either may be null. */
    ZIRK_RESULT getMinMaxDistance(float *min, float *max);
    /* The diameter of what sounds, in units; 0 for events that are no 3D sound. */
    ZIRK_RESULT getSoundSize(float *size);
    /* It changes the mix while it plays, and makes no sound itself. */
    ZIRK_RESULT isSnapshot(bool *snapshot);
    /* It ends by itself. */
    ZIRK_RESULT isOneshot(bool *oneshot);
    /* It plays sounds that are read while they play. */
    ZIRK_RESULT isStream(bool *isstream);
    /* Its place counts: call EventInstance::set3DAttributes. */
    ZIRK_RESULT is3D(bool *is3d);
    ZIRK_RESULT isDopplerEnabled(bool *doppler);
    /* It waits for EventInstance::keyOff. */
    ZIRK_RESULT hasSustainPoint(bool *sustainpoint);

    /* --- Parameters: see System for names and labels --- */

    ZIRK_RESULT getParameterDescriptionCount(int *count);
    ZIRK_RESULT getParameterDescriptionByIndex(int index, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    ZIRK_RESULT getParameterDescriptionByName(const char *name, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    ZIRK_RESULT getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id, ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter);
    ZIRK_RESULT getParameterLabelByIndex(int index, int labelindex, char *label, int size, int *retrieved);
    ZIRK_RESULT getParameterLabelByName(const char *name, int labelindex, char *label, int size, int *retrieved);
    ZIRK_RESULT getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label, int size,
                                      int *retrieved);

    /* --- User properties: what the author has noted for the host --- */

    ZIRK_RESULT getUserPropertyCount(int *count);
    /* Numbers come first, then texts. */
    ZIRK_RESULT getUserPropertyByIndex(int index, ZIRK_QUORIN_USER_PROPERTY *property);
    ZIRK_RESULT getUserProperty(const char *name, ZIRK_QUORIN_USER_PROPERTY *property);

    /* --- For instances that are made from now on --- */

    ZIRK_RESULT setCallback(ZIRK_QUORIN_EVENT_CALLBACK callback,
                            ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask = ZIRK_QUORIN_EVENT_CALLBACK_ALL);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    EventDescription(const EventDescription &) = delete;
};

/* One performance of an event. */
class ZIRK_EXPORT EventInstance
{
public:
    bool isValid() const;
    ZIRK_RESULT getDescription(EventDescription **description);
    ZIRK_RESULT getSystem(System **system);

    /* --- Playing --- */

    /* From the beginning, also while it plays: what sounds until then fades out over 64 samples. A snapshot that is
       started while it fades out begins anew from nothing, and the mix may jump: let one that comes and goes quickly
       play on, and move its intensity by a parameter.

       It begins with the next update, which may still refuse it, as a full limit does while an old instance has its
       release: ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED tells. If its bank is unloaded in the same frame, it is not
       heard. What streams is heard 0.17 s later, see streamingscheduledelay in ZIRK_QUORIN_ADVANCEDSETTINGS. */
    ZIRK_RESULT start();
    /* An event that has stopped can be started again, until it is released. During a pause, its own or that of a bus,
       it ends at once: nothing of it comes back. */
    ZIRK_RESULT stop(ZIRK_QUORIN_STOP_MODE mode);
    /* Gives the instance back: it goes when it has stopped, and stops nothing. Until then the handle works. */
    ZIRK_RESULT release();
    ZIRK_RESULT getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE *state);
    ZIRK_RESULT setPaused(bool paused);
    ZIRK_RESULT getPaused(bool *paused);
    /* Lets the timeline go on from where it waits. Each call lets it pass one such place, also one that it reaches
       later. Calls before `start` count for the first start, and later for one of the same frame if the event has
       stopped by then: to start one anew that still sounds, call `start` first. ZIRK_ERR_NOT_FOUND when the event has
       none. */
    ZIRK_RESULT keyOff();
    /* Milliseconds. Before `start` it makes that one start begin there. Where the timeline goes on from there, or from
       a key-off, the parameters say that are set by the end of the frame. */
    ZIRK_RESULT setTimelinePosition(int position);
    /* It moves with the passes of the update thread, so it may be 20 ms behind what is heard, as beats may come so
       late. Hosts that judge a player's hits set `quorinupdateperiod` to 5, or ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE:
       then it is one block. Where a timeline runs on for more than 24 days it stays at INT_MAX, as that of beats. */
    ZIRK_RESULT getTimelinePosition(int *position);
    /* A limit on how many play keeps it silent. */
    ZIRK_RESULT isVirtual(bool *virtualstate);

    /* --- Sound. `final` values are what is heard, with all that events, parameters and VCAs do --- */

    /* A factor on the author's volume, 1 at first. Below 0 is silence, and so is an author's volume of -80 dB. */
    ZIRK_RESULT setVolume(float volume);
    /* Either may be null, as in getPitch. */
    ZIRK_RESULT getVolume(float *volume, float *finalvolume = nullptr);
    /* A factor, 0 or more, 1 at first. The event runs at that speed as a whole: its timeline and envelopes, too. Notes
       that are to keep their lengths take a parameter by which the author moves the pitch of the instruments alone. */
    ZIRK_RESULT setPitch(float pitch);
    ZIRK_RESULT getPitch(float *pitch, float *finalpitch = nullptr);
    /* How much goes to one of the engine's four reverbs, of which `index` is 0 to 3
       (ZIRK::System::setReverbProperties); 0 at first. */
    ZIRK_RESULT setReverbLevel(int index, float level);
    ZIRK_RESULT getReverbLevel(int index, float *level);
    /* In place of what the author has set; -1 goes back to that. Distances have no effect where the author has given
       the panner a range of its own. */
    ZIRK_RESULT setProperty(ZIRK_QUORIN_EVENT_PROPERTY index, float value);
    ZIRK_RESULT getProperty(ZIRK_QUORIN_EVENT_PROPERTY index, float *value);
    /* The group of the engine in which all of the event plays: for units of the host's own. It belongs to the runtime,
       and goes with the instance: don't release it. A unit without a `processquery` keeps a finished event for ten
       seconds more (zirk_dsp.h).
       ZIRK_ERR_RESOURCE_NOT_LOADED until the first update. */
    ZIRK_RESULT getChannelGroup(ZIRK::ChannelGroup **group);

    /* --- Place --- */

    /* Of a 3D event, as often as it moves. The two directions have length 1 and stand at a right angle. */
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES *attributes);
    ZIRK_RESULT get3DAttributes(ZIRK_3D_ATTRIBUTES *attributes);
    /* Which listeners hear it: bit 0 is the first one. At least one. */
    ZIRK_RESULT setListenerMask(unsigned int mask);
    ZIRK_RESULT getListenerMask(unsigned int *mask);
    ZIRK_RESULT getMinMaxDistance(float *min, float *max);

    /* --- Parameters, as the global ones of System. A global one can't be set here --- */

    ZIRK_RESULT getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue = nullptr);
    /* What is set before the start, or in its frame, is there from the first sound on, however slowly it would move. */
    ZIRK_RESULT setParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float value, bool ignoreseekspeed = false);
    ZIRK_RESULT setParameterByIDWithLabel(ZIRK_QUORIN_PARAMETER_ID id, const char *label, bool ignoreseekspeed = false);
    ZIRK_RESULT setParametersByIDs(const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
                                   bool ignoreseekspeed = false);
    ZIRK_RESULT getParameterByName(const char *name, float *value, float *finalvalue = nullptr);
    ZIRK_RESULT setParameterByName(const char *name, float value, bool ignoreseekspeed = false);
    ZIRK_RESULT setParameterByNameWithLabel(const char *name, const char *label, bool ignoreseekspeed = false);

    /* --- Figures --- */

    /* Microseconds of the last update, for the event itself and with the events inside it. Needs
       ZIRK_INIT_PROFILE_ENABLE, as does Bus::getCPUUsage. */
    ZIRK_RESULT getCPUUsage(unsigned int *exclusive, unsigned int *inclusive);
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *memoryusage);

    /* At first both are those of the description. */
    ZIRK_RESULT setCallback(ZIRK_QUORIN_EVENT_CALLBACK callback,
                            ZIRK_QUORIN_EVENT_CALLBACK_TYPE callbackmask = ZIRK_QUORIN_EVENT_CALLBACK_ALL);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    EventInstance(const EventInstance &) = delete;
};

/* A way through the mixer, which many events share. What the host sets here stays while nothing plays. */
class ZIRK_EXPORT Bus
{
public:
    bool isValid() const;
    ZIRK_RESULT getID(ZIRK_GUID *id);
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);

    /* A factor on the author's volume, 1 at first. Below 0 the sound is turned over, not silent: end fades at 0. What
       the bus sends before its fader goes on at 0, and side chains there still listen; `setMute` ends both. */
    ZIRK_RESULT setVolume(float volume);
    /* Either may be null. */
    ZIRK_RESULT getVolume(float *volume, float *finalvolume = nullptr);
    ZIRK_RESULT setPaused(bool paused);
    /* Also true when a bus that this one leads to is paused, as far as something plays here, as with getMute. */
    ZIRK_RESULT getPaused(bool *paused);
    ZIRK_RESULT setMute(bool mute);
    ZIRK_RESULT getMute(bool *mute);
    /* All that play through it. Snapshots go on, also with "bus:/". */
    ZIRK_RESULT stopAllEvents(ZIRK_QUORIN_STOP_MODE mode);

    /* Which controller's speaker, for one: the ports of ZIRK::System::attachChannelGroupToPort. ZIRK_ERR_NOT_SUPPORTED
       unless the author has made the bus a port. */
    ZIRK_RESULT setPortIndex(uint64_t index);
    ZIRK_RESULT getPortIndex(uint64_t *index);

    /* The engine's group exists only while something plays; the lock makes it in the next update and keeps it until it
       is unlocked. ZIRK_ERR_ALREADY_LOCKED, ZIRK_ERR_NOT_LOCKED. */
    ZIRK_RESULT lockChannelGroup();
    ZIRK_RESULT unlockChannelGroup();
    /* It belongs to the runtime: don't release it. A pitch that is set on it stays: so a game runs faster, or slower.
       Its `stop` ends sounds, not events, whose loops begin again: for them there is stopAllEvents.
       ZIRK_ERR_RESOURCE_NOT_LOADED while there is none, and until the update after the first `getBus`; until then
       getVolume gives a `finalvolume` of 1. */
    ZIRK_RESULT getChannelGroup(ZIRK::ChannelGroup **group);

    /* Microseconds of the last update, for the bus itself and with all that leads to it. */
    ZIRK_RESULT getCPUUsage(unsigned int *exclusive, unsigned int *inclusive);
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *memoryusage);

    Bus(const Bus &) = delete;
};

/* A fader that scales several buses, wherever they lead. */
class ZIRK_EXPORT VCA
{
public:
    bool isValid() const;
    ZIRK_RESULT getID(ZIRK_GUID *id);
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);
    /* A factor on the author's volume, 1 at first. Below 0 the sound is turned over, not silent: end fades at 0. */
    ZIRK_RESULT setVolume(float volume);
    /* Either may be null. */
    ZIRK_RESULT getVolume(float *volume, float *finalvolume = nullptr);

    VCA(const VCA &) = delete;
};

/* A file of authored events. Until it is loaded, what asks for its content answers ZIRK_ERR_NOT_YET_READY. */
class ZIRK_EXPORT Bank
{
public:
    bool isValid() const;
    ZIRK_RESULT getID(ZIRK_GUID *id);
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);

    /* Returns at once; its events stop, as with ZIRK_QUORIN_STOP_IMMEDIATE, and the handle is gone after an update, or
       as soon as no thread reads any more what the host has lent. Events that another bank has, too, play on; what they
       play out of a bank in memory is copied for as long as they need it. A sound of the host that comes from there is
       cut off. Streams and compressed samples that the host has made of its entries and plays itself must be released
       before, unless the bank is a file. */
    ZIRK_RESULT unload();
    /* With ZIRK_QUORIN_LOADING_STATE_ERROR the answer is why the load has failed; unload such a bank, too. */
    ZIRK_RESULT getLoadingState(ZIRK_QUORIN_LOADING_STATE *state);

    /* Of all its events; see EventDescription::loadSampleData. */
    ZIRK_RESULT loadSampleData();
    ZIRK_RESULT unloadSampleData();
    ZIRK_RESULT getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE *state);

    /* --- What it brings. Lists are filled as by System::getBankList --- */

    ZIRK_RESULT getEventCount(int *count);
    ZIRK_RESULT getEventList(EventDescription **array, int capacity, int *count);
    ZIRK_RESULT getBusCount(int *count);
    ZIRK_RESULT getBusList(Bus **array, int capacity, int *count);
    ZIRK_RESULT getVCACount(int *count);
    ZIRK_RESULT getVCAList(VCA **array, int capacity, int *count);
    /* The paths that the bank knows; most banks have none. */
    ZIRK_RESULT getStringCount(int *count);
    ZIRK_RESULT getStringInfo(int index, ZIRK_GUID *id, char *path, int size, int *retrieved);

    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    Bank(const Bank &) = delete;
};

/* A capture that is played again, call by call, in a runtime. Calls have numbers from 0; frames are those updates of
   the game in which something was called. */
class ZIRK_EXPORT CommandReplay
{
public:
    bool isValid() const;
    ZIRK_RESULT getSystem(System **system);

    /* Seconds. */
    ZIRK_RESULT getLength(float *length);
    ZIRK_RESULT getCommandCount(int *count);
    /* What was called, on what, and when. */
    ZIRK_RESULT getCommandInfo(int commandindex, ZIRK_QUORIN_COMMAND_INFO *info);
    /* The call as text. ZIRK_ERR_TEXT_CUT when it does not fit into `length` bytes. */
    ZIRK_RESULT getCommandString(int commandindex, char *buffer, int length);
    /* The first frame at that time or later; ZIRK_ERR_NOT_FOUND after the last one, to which seekToTime goes then. */
    ZIRK_RESULT getCommandAtTime(float time, int *commandindex);

    /* Where bank files are looked for, by their names alone. Null: where they were when the capture was made. */
    ZIRK_RESULT setBankPath(const char *bankpath);
    ZIRK_RESULT start();
    ZIRK_RESULT stop();
    /* Makes the calls before it at once. Events that end by themselves go on where they would be; those that loop or
       wait, as music does, are heard from where they began. */
    ZIRK_RESULT seekToTime(float time);
    ZIRK_RESULT seekToCommand(int commandindex);
    /* No further calls are made meanwhile; what plays goes on. */
    ZIRK_RESULT setPaused(bool paused);
    ZIRK_RESULT getPaused(bool *paused);
    /* ZIRK_QUORIN_PLAYBACK_PLAYING or ZIRK_QUORIN_PLAYBACK_STOPPED. */
    ZIRK_RESULT getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE *state);
    /* Either may be null. */
    ZIRK_RESULT getCurrentCommand(int *commandindex, float *currenttime);
    /* Stops it and gives it back. */
    ZIRK_RESULT release();

    /* Null ends it, in each. Banks that the game had in memory need a setLoadBankCallback: without it nothing out of
       them is heard. */
    ZIRK_RESULT setFrameCallback(ZIRK_QUORIN_REPLAY_FRAME_CALLBACK callback);
    ZIRK_RESULT setLoadBankCallback(ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK callback);
    ZIRK_RESULT setCreateInstanceCallback(ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK callback);
    ZIRK_RESULT setUserData(void *userdata);
    ZIRK_RESULT getUserData(void **userdata);

    CommandReplay(const CommandReplay &) = delete;
};

} // namespace Quorin
} // namespace ZIRK

#endif
