/* The records, constants and callback types of the event runtime. zirk_quorin.hpp (for C++) and zirk_quorin.h (for C)
   both include this file. Methods have their C++ names here: System::update is ZIRK_Quorin_System_Update in C. */
#ifndef ZIRK_QUORIN_COMMON_H
#define ZIRK_QUORIN_COMMON_H

#include "zirk_common.h"

/* The version of these headers, for ZIRK_Quorin_System_Create: 0x00MMmmpp, with the major, minor and patch numbers. */
#define ZIRK_QUORIN_VERSION ZIRK_VERSION

/* The objects of the event runtime: classes in C++, opaque records in C. */
#ifdef __cplusplus
namespace ZIRK
{
namespace Quorin
{
class System;
class EventDescription;
class EventInstance;
class Bus;
class VCA;
class Bank;
class CommandReplay;
} // namespace Quorin
} // namespace ZIRK
typedef ZIRK::Quorin::System ZIRK_QUORIN_SYSTEM;
typedef ZIRK::Quorin::EventDescription ZIRK_QUORIN_EVENTDESCRIPTION;
typedef ZIRK::Quorin::EventInstance ZIRK_QUORIN_EVENTINSTANCE;
typedef ZIRK::Quorin::Bus ZIRK_QUORIN_BUS;
typedef ZIRK::Quorin::VCA ZIRK_QUORIN_VCA;
typedef ZIRK::Quorin::Bank ZIRK_QUORIN_BANK;
typedef ZIRK::Quorin::CommandReplay ZIRK_QUORIN_COMMANDREPLAY;
#else
typedef struct ZIRK_QUORIN_SYSTEM ZIRK_QUORIN_SYSTEM;
typedef struct ZIRK_QUORIN_EVENTDESCRIPTION ZIRK_QUORIN_EVENTDESCRIPTION;
typedef struct ZIRK_QUORIN_EVENTINSTANCE ZIRK_QUORIN_EVENTINSTANCE;
typedef struct ZIRK_QUORIN_BUS ZIRK_QUORIN_BUS;
typedef struct ZIRK_QUORIN_VCA ZIRK_QUORIN_VCA;
typedef struct ZIRK_QUORIN_BANK ZIRK_QUORIN_BANK;
typedef struct ZIRK_QUORIN_COMMANDREPLAY ZIRK_QUORIN_COMMANDREPLAY;
#endif

/* --- The runtime --- */

/* Options of System::initialize; combine them with |. */
typedef unsigned int ZIRK_QUORIN_INITFLAGS;
#define ZIRK_QUORIN_INIT_NORMAL 0x00000000
#define ZIRK_QUORIN_INIT_LIVE_UPDATE 0x00000001 /* authoring tools can connect to the game and change what plays */
/* Banks load even if DSP units that they use are not registered. An empty unit replaces each missing one, and passes
   the sound through unchanged. ZIRK_QUORIN_EVENT_CALLBACK_PLUGINCREATED reports the empty unit under the name of the
   missing one. */
#define ZIRK_QUORIN_INIT_ALLOW_MISSING_PLUGINS 0x00000002
/* There is no update thread: System::update does all the work itself.
   Note: if the game hangs, sounds that are already playing continue, but no new sounds begin. When the game continues,
   the sounds that should have begun in the last half second all begin at the same time. A call that waits for a bank to
   load does not have this effect, because it does the updates meanwhile. */
#define ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE 0x00000004
/* The callbacks for markers and beats run inside System::update, on the thread that calls it. Without this flag they
   run on the update thread. */
#define ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS 0x00000008
/* There are no loading threads: the update passes load everything.
   Note: set this flag with outputs that mix inside System::update, such as ZIRK_OUTPUTTYPE_WAVWRITER_NRT. They run
   faster than the loading threads. So without this flag, events begin late, and the delay differs from run to run. */
#define ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE 0x00000010
#define ZIRK_QUORIN_INIT_MEMORY_TRACKING 0x00000020 /* needed by the getMemoryUsage methods; costs some time */

/* Settings that few games need, for System::setAdvancedSettings. Clear the record, then set `cbsize` and the fields
   that you want to change. A field that is 0 gets its default.
   Note: envelopes advance once per update pass. A sound whose envelope begins at silence stays silent until the first
   pass after its start, however short the attack is. So short, hard sounds should have an attack of 0. */
typedef struct ZIRK_QUORIN_ADVANCEDSETTINGS
{
    int cbsize; /* sizeof(ZIRK_QUORIN_ADVANCEDSETTINGS) */
    /* The initial size of the command queue, which stores your calls until the next update pass: bytes, a power of two,
       32768 by default. The queue grows when it is full. */
    unsigned int commandqueuesize;
    unsigned int handleinitialsize; /* the initial size of the memory for handles: bytes, 65536 by default */
    /* The time between two passes of the update thread, in ms, 20 by default, rounded to whole mixer blocks. Envelopes
       advance with the passes: a note with a short attack begins up to one pass late. */
    int quorinupdateperiod;
    /* How many bytes of unused sample data stay in memory, in case they are needed again; 262144 by default. */
    int idlesampledatapoolsize;
    /* The time from `start` until an event with a stream is heard, in samples, 8192 by default. The stream opens during
       this time. */
    unsigned int streamingscheduledelay;
    /* The key for encrypted sample data in banks. The runtime copies the text; getAdvancedSettings never returns it. */
    const char *encryptionkey;
} ZIRK_QUORIN_ADVANCEDSETTINGS;

/* What the callback of System::setCallback reports. Combine the types that you want with |; each call reports one of
   them. */
typedef unsigned int ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE;
#define ZIRK_QUORIN_SYSTEM_CALLBACK_PREUPDATE 0x00000001  /* an update pass begins */
#define ZIRK_QUORIN_SYSTEM_CALLBACK_POSTUPDATE 0x00000002 /* an update pass has ended */
/* A bank was unloaded. `commanddata`: the ZIRK_QUORIN_BANK. Its handle is no longer valid after this call. */
#define ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED 0x00000004
#define ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLCONNECTED 0x00000008    /* an authoring tool has connected */
#define ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLDISCONNECTED 0x00000010 /* an authoring tool has disconnected */
#define ZIRK_QUORIN_SYSTEM_CALLBACK_ALL 0xFFFFFFFF
/* The callback of System::setCallback. `commanddata`: null, unless the type says otherwise. `userdata`: the pointer of
   System::setUserData. If the callback returns an error, the update pass has this error as its result (see
   System::update).
   Note: calls that wait for an update pass, such as loadBankFile and flushCommands, also wait for this callback. So
   don't hold a lock that the callback needs while you make such a call. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_SYSTEM_CALLBACK)(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE type,
                                                   void *commanddata, void *userdata);

/* The processor time that the runtime uses. */
typedef struct ZIRK_QUORIN_CPU_USAGE
{
    float update; /* the update passes, in percent of one processor's time */
} ZIRK_QUORIN_CPU_USAGE;

/* How full a buffer of the runtime is. */
typedef struct ZIRK_QUORIN_BUFFER_INFO
{
    int currentusage; /* bytes in use, slightly averaged over the last update passes */
    int peakusage;    /* the most bytes in use since System::resetBufferUsage */
    int capacity;     /* the size of the buffer in bytes */
    int stallcount;   /* how often the buffer was full, since System::resetBufferUsage */
    float stalltime;  /* how many seconds calls have waited for the buffer to grow */
} ZIRK_QUORIN_BUFFER_INFO;

/* The buffers of the runtime; see System::getBufferUsage. */
typedef struct ZIRK_QUORIN_BUFFER_USAGE
{
    ZIRK_QUORIN_BUFFER_INFO commandqueue; /* stores your calls until the next update pass */
    ZIRK_QUORIN_BUFFER_INFO handles;      /* the memory for handles */
} ZIRK_QUORIN_BUFFER_USAGE;

/* The memory that an object uses, in bytes. Only measured with ZIRK_QUORIN_INIT_MEMORY_TRACKING. */
typedef struct ZIRK_QUORIN_MEMORY_USAGE
{
    int exclusive;  /* the object itself */
    int inclusive;  /* the object with everything that belongs to it, except sample data */
    int sampledata; /* the sample data of the object's sounds, which other objects may use too */
} ZIRK_QUORIN_MEMORY_USAGE;

/* --- Banks --- */

/* Options for loading a bank; combine them with |. */
typedef unsigned int ZIRK_QUORIN_LOAD_BANK_FLAGS;
#define ZIRK_QUORIN_LOAD_BANK_NORMAL 0x00000000
#define ZIRK_QUORIN_LOAD_BANK_NONBLOCKING 0x00000001 /* the call returns immediately; see Bank::getLoadingState */
#define ZIRK_QUORIN_LOAD_BANK_DECOMPRESS 0x00000002  /* decode sounds when they load, not while they play */
/* The bank is not encrypted, although `encryptionkey` is set in ZIRK_QUORIN_ADVANCEDSETTINGS. */
#define ZIRK_QUORIN_LOAD_BANK_UNENCRYPTED 0x00000004

/* How System::loadBankMemory uses your memory. */
typedef enum ZIRK_QUORIN_LOAD_MEMORY_MODE ZIRK_INT32
{
    ZIRK_QUORIN_LOAD_MEMORY = 0, /* copies the memory: you can free it after the call */
    /* Uses the memory in place: keep it until ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED reports the bank. */
    ZIRK_QUORIN_LOAD_MEMORY_POINT = 1
} ZIRK_QUORIN_LOAD_MEMORY_MODE;

/* With ZIRK_QUORIN_LOAD_MEMORY_POINT the address of the memory must be a multiple of this. */
#define ZIRK_QUORIN_LOAD_MEMORY_ALIGNMENT 32

/* Whether a bank is loaded, or the sample data of an event or of a bank. */
typedef enum ZIRK_QUORIN_LOADING_STATE ZIRK_INT32
{
    ZIRK_QUORIN_LOADING_STATE_UNLOADING = 0, /* you have called unload; the next update pass executes the call */
    ZIRK_QUORIN_LOADING_STATE_UNLOADED = 1,
    ZIRK_QUORIN_LOADING_STATE_LOADING = 2,
    ZIRK_QUORIN_LOADING_STATE_LOADED = 3,
    ZIRK_QUORIN_LOADING_STATE_ERROR = 4 /* loading has failed */
} ZIRK_QUORIN_LOADING_STATE;

/* The callbacks with which System::loadBankCustom reads a bank; you need all four. They are called on threads of the
   runtime. The runtime can open the bank again while it is still open: return another handle each time. If you unload
   the bank while one of its sounds is loading, the bank is only unloaded after this sound has loaded. */
typedef struct ZIRK_QUORIN_BANK_INFO
{
    int size;       /* sizeof(ZIRK_QUORIN_BANK_INFO) */
    void *userdata; /* a pointer of your own, for the callbacks */
    /* If this is above 0, the runtime copies this many bytes from `userdata`, and the callbacks receive a pointer to
       the copy. If it is 0, they receive `userdata` itself. */
    int userdatalength;
    ZIRK_FILE_OPEN_CALLBACK opencallback;
    ZIRK_FILE_CLOSE_CALLBACK closecallback;
    ZIRK_FILE_READ_CALLBACK readcallback;
    ZIRK_FILE_SEEK_CALLBACK seekcallback;
} ZIRK_QUORIN_BANK_INFO;

/* An entry of an audio table, as System::getSoundInfo returns it. An audio table is a list of sounds in a bank, such as
   lines of dialogue, which your game finds by their keys. Pass the fields of this record to ZIRK::System::createSound.
   The pointers in the record lead to data of the bank, so call createSound while the bank is loaded. With
   ZIRK_NONBLOCKING the bank is only needed during the call, even if the sound opens later.
   Note: streams, and sounds that stay compressed, read from the bank while they play. If the bank is in memory or is
   read through your callbacks, release these sounds before you unload the bank. */
typedef struct ZIRK_QUORIN_SOUND_INFO
{
    const char *name_or_data; /* for `name_or_data` of createSound */
    ZIRK_MODE mode;           /* for `mode` of createSound; you can add flags, such as ZIRK_NONBLOCKING */
    /* For `exinfo` of createSound. The new sound contains the entry as its only subsound. */
    ZIRK_CREATESOUNDEXINFO exinfo;
} ZIRK_QUORIN_SOUND_INFO;

/* --- Parameters --- */

/* Identifies a parameter. The ID of a parameter is the same in every run, so you can store it. An ID with 0 in both
   numbers stands for no parameter. */
typedef struct ZIRK_QUORIN_PARAMETER_ID
{
    unsigned int data1;
    unsigned int data2;
} ZIRK_QUORIN_PARAMETER_ID;

/* Who sets a parameter: your game, or the runtime, which calculates the value from the positions of the event and the
   listener. Speeds are in units per second, angles in degrees. Headings and the azimuth are 0 straight ahead, positive
   to the right and negative to the left. For a heading in the world, straight ahead is the direction of the positive z
   axis, or of the negative z axis with ZIRK_INIT_3D_RIGHTHANDED. With several listeners, the value is a weighted
   average (System::setListenerWeight). The nearest listeners count first, until their weights add up to 1. */
typedef enum ZIRK_QUORIN_PARAMETER_TYPE ZIRK_INT32
{
    ZIRK_QUORIN_PARAMETER_TYPE_HOST = 0,     /* your game */
    ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE = 1, /* the distance from the event to the listener */
    /* The angle between the event's forward direction and the direction to the listener, 0 to 180. */
    ZIRK_QUORIN_PARAMETER_TYPE_FACING = 2,
    ZIRK_QUORIN_PARAMETER_TYPE_HEADING = 3,   /* the event's forward direction, seen from the listener */
    ZIRK_QUORIN_PARAMETER_TYPE_AZIMUTH = 4,   /* the direction in which the listener hears the event */
    ZIRK_QUORIN_PARAMETER_TYPE_ELEVATION = 5, /* the angle from the listener up (positive) or down to the event */
    ZIRK_QUORIN_PARAMETER_TYPE_LISTENER_HEADING = 6, /* the listener's forward direction in the world */
    ZIRK_QUORIN_PARAMETER_TYPE_RELATIVE_SPEED = 7,   /* the speed of the event relative to the listener */
    ZIRK_QUORIN_PARAMETER_TYPE_SPEED = 8,            /* the speed of the event */
    ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE_RATIO = 9,   /* 0 at the event's minimum distance, 1 at its maximum */
    ZIRK_QUORIN_PARAMETER_TYPE_MAX = 10
} ZIRK_QUORIN_PARAMETER_TYPE;

/* Properties of a parameter, combined with |. */
typedef unsigned int ZIRK_QUORIN_PARAMETER_FLAGS;
/* You can't set the parameter through the object that gave you this description. For example, the descriptions from
   EventDescription have this flag for global parameters, because only System can set these. */
#define ZIRK_QUORIN_PARAMETER_READONLY 0x00000001
/* The runtime sets the parameter: its type is not ZIRK_QUORIN_PARAMETER_TYPE_HOST. If you set it, too, the runtime
   replaces your value when the event or a listener moves. */
#define ZIRK_QUORIN_PARAMETER_AUTOMATIC 0x00000002
#define ZIRK_QUORIN_PARAMETER_GLOBAL 0x00000004   /* one value for the whole runtime; see System::setParameterByID */
#define ZIRK_QUORIN_PARAMETER_DISCRETE 0x00000008 /* whole numbers, rounded down: 0.9 becomes 0, -0.5 becomes -1 */
#define ZIRK_QUORIN_PARAMETER_LABELED 0x00000010  /* the values of the parameter have names (labels) */

/* Describes a parameter: its name, ID, range and type. */
typedef struct ZIRK_QUORIN_PARAMETER_DESCRIPTION
{
    const char *name;            /* valid while the parameter's bank is loaded */
    ZIRK_QUORIN_PARAMETER_ID id; /* for the methods that end in ByID */
    float minimum;
    float maximum;
    float defaultvalue;
    ZIRK_QUORIN_PARAMETER_TYPE type;
    ZIRK_QUORIN_PARAMETER_FLAGS flags;
    ZIRK_GUID guid; /* the ID that belongs to the parameter's path; see System::lookupPath */
} ZIRK_QUORIN_PARAMETER_DESCRIPTION;

/* --- Events --- */

/* What an event instance does at the moment. */
typedef enum ZIRK_QUORIN_PLAYBACK_STATE ZIRK_INT32
{
    ZIRK_QUORIN_PLAYBACK_PLAYING = 0,
    ZIRK_QUORIN_PLAYBACK_SUSTAINING = 1, /* the timeline waits at a sustain point; see EventInstance::keyOff */
    ZIRK_QUORIN_PLAYBACK_STOPPED = 2,
    ZIRK_QUORIN_PLAYBACK_STARTING = 3, /* the event was started; its sample data may still be loading */
    ZIRK_QUORIN_PLAYBACK_STOPPING = 4  /* the event is ending: its fade-outs are still heard */
} ZIRK_QUORIN_PLAYBACK_STATE;

/* How an event stops. */
typedef enum ZIRK_QUORIN_STOP_MODE ZIRK_INT32
{
    ZIRK_QUORIN_STOP_ALLOWFADEOUT = 0, /* with the sound designer's ending, such as a fade-out */
    ZIRK_QUORIN_STOP_IMMEDIATE = 1     /* immediately: fades out over 64 samples, to avoid a click */
} ZIRK_QUORIN_STOP_MODE;

/* Properties of an event that EventInstance::setProperty replaces for one instance. The value -1 restores the event's
   own value. */
typedef enum ZIRK_QUORIN_EVENT_PROPERTY ZIRK_INT32
{
    /* The priority of the event's channels: 0 (most important) to 256. */
    ZIRK_QUORIN_EVENT_PROPERTY_CHANNELPRIORITY = 0,
    /* The time until a change, such as a start, is heard, in samples. Events that you start in the same frame begin
       together if this value is the same for all of them. If some of them have streams, set 8192 for all. */
    ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULEDELAY = 1,
    /* How far ahead the timeline is scheduled, in samples at 48000 Hz. If this is less than the time of two update
       passes, sounds on the timeline begin late. */
    ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULELOOKAHEAD = 2,
    ZIRK_QUORIN_EVENT_PROPERTY_MINIMUMDISTANCE = 3, /* beyond this distance, the event gets softer */
    ZIRK_QUORIN_EVENT_PROPERTY_MAXIMUMDISTANCE = 4, /* beyond this distance, the event gets no softer */
    ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN = 5,        /* the shortest time between two starts of the event, in seconds */
    ZIRK_QUORIN_EVENT_PROPERTY_MAX = 6
} ZIRK_QUORIN_EVENT_PROPERTY;

/* The type of a ZIRK_QUORIN_USER_PROPERTY. */
typedef enum ZIRK_QUORIN_USER_PROPERTY_TYPE ZIRK_INT32
{
    ZIRK_QUORIN_USER_PROPERTY_TYPE_FLOAT = 2, /* `floatvalue` */
    ZIRK_QUORIN_USER_PROPERTY_TYPE_STRING = 3 /* `stringvalue` */
} ZIRK_QUORIN_USER_PROPERTY_TYPE;

/* A value that a sound designer has added to an event for your game. The texts are valid while the event's bank is
   loaded. */
typedef struct ZIRK_QUORIN_USER_PROPERTY
{
    const char *name;
    ZIRK_QUORIN_USER_PROPERTY_TYPE type; /* which member of `value` is set */
    union
    {
        float floatvalue;
        const char *stringvalue;
    } value;
} ZIRK_QUORIN_USER_PROPERTY;

/* What the callback of an event instance reports. Combine the types that you want with |; each call reports one of
   them. `parameters` is null, unless the type says otherwise. */
typedef unsigned int ZIRK_QUORIN_EVENT_CALLBACK_TYPE;
#define ZIRK_QUORIN_EVENT_CALLBACK_CREATED 0x00000001 /* the instance was created */
/* The instance is being destroyed. This is its last callback, and its handle is no longer valid afterwards. */
#define ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED 0x00000002
#define ZIRK_QUORIN_EVENT_CALLBACK_STARTING 0x00000004  /* the event starts; sample data may still be loading */
#define ZIRK_QUORIN_EVENT_CALLBACK_STARTED 0x00000008   /* the event has started to play */
#define ZIRK_QUORIN_EVENT_CALLBACK_RESTARTED 0x00000010 /* the event was started again while it was playing */
/* The event has stopped. If the event ends by itself, this callback comes after the release phases of its envelopes and
   the tails of its effects, so it can come long after the last audible sound. */
#define ZIRK_QUORIN_EVENT_CALLBACK_STOPPED 0x00000020
/* A start was refused because of a limit of the event or a bus, because of the event's cooldown, or because you called
   `stop` in the same frame.
   If the instance was still playing or fading out when you called `start` again, the reason decides what happens to it:
   - After a refusal by a limit, the instance ends, and only STARTREFUSED comes.
   - After a refusal by the cooldown, STARTREFUSED comes, and the instance continues. STOPPED comes at its end.
   - After a call of `stop`, the instance ends, and only STOPPED comes. */
#define ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED 0x00000040
/* An instrument needs a sound from your game. `parameters`: a ZIRK_QUORIN_HOST_SOUND. Set its `sound`. */
#define ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND 0x00000080
/* An instrument does not need your sound any more. `parameters`: the ZIRK_QUORIN_HOST_SOUND. Release its `sound`. */
#define ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND 0x00000100
/* The event has created one of your DSP units. `parameters`: a ZIRK_QUORIN_PLUGIN_INSTANCE. */
#define ZIRK_QUORIN_EVENT_CALLBACK_PLUGINCREATED 0x00000200
/* The event is about to destroy one of your DSP units. `parameters`: a ZIRK_QUORIN_PLUGIN_INSTANCE. */
#define ZIRK_QUORIN_EVENT_CALLBACK_PLUGINDESTROYED 0x00000400
/* The timeline passes a marker. `parameters`: a ZIRK_QUORIN_MARKER. */
#define ZIRK_QUORIN_EVENT_CALLBACK_MARKER 0x00000800
#define ZIRK_QUORIN_EVENT_CALLBACK_BEAT 0x00001000 /* the timeline passes a beat. `parameters`: a ZIRK_QUORIN_BEAT */
/* The event is going to play a sound. `parameters`: the ZIRK_SOUND itself. It belongs to the bank: if you release it,
   the event is silent from then on. This callback comes when the sound is scheduled, up to a bar before it is heard,
   and also for sounds that are cancelled before they begin. */
#define ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED 0x00002000
/* A sound has ended; this comes once for each SOUNDPLAYED. `parameters`: the ZIRK_SOUND itself. */
#define ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED 0x00004000
#define ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL 0x00008000 /* a limit has made the instance silent; it still plays */
#define ZIRK_QUORIN_EVENT_CALLBACK_TOREAL 0x00010000    /* the instance is heard again */
/* A command that the sound designer has put into the event has started another event. `parameters`: the
   ZIRK_QUORIN_EVENTINSTANCE of that event. This callback does not come for events that play inside this one. */
#define ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED 0x00020000
/* An event that plays inside this one passes a beat. `parameters`: a ZIRK_QUORIN_NESTED_BEAT. */
#define ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT 0x00040000
#define ZIRK_QUORIN_EVENT_CALLBACK_ALL 0xFFFFFFFF

/* The callback of an event instance. `type`: what has happened, a ZIRK_QUORIN_EVENT_CALLBACK_* value; it also says what
   `parameters` is. If the callback returns an error, the error is only logged.
   The callback runs in the update pass. Until it returns, all calls that your game makes to the runtime wait. So be
   quick, and never wait for a thread that calls the runtime. Calls that you make inside the callback take effect
   immediately.
   With ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS, the callbacks for markers and beats run in System::update instead. Calls
   that you make there take effect with the next update. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_EVENT_CALLBACK)(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type,
                                                  ZIRK_QUORIN_EVENTINSTANCE *instance, void *parameters);

/* A sound that your game gives to an instrument while the event plays, such as a line of dialogue. Set `sound` and, if
   you want to play one of its subsounds, `subsound`. The instrument decides how often the sound loops, and where it is
   in the world. So the mode of the sound is ZIRK_LOOP_NORMAL and ZIRK_2D until the sound is returned.
   Note: a stream, or a sound that stays compressed, may come from a bank in memory. If you unload this bank, the
   instrument ends, and ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND returns the sound to you before the memory is freed.
   Release the sound in this callback.
   This example gives an entry of an audio table to the instrument:

       ZIRK_QUORIN_SOUND_INFO line; // in the callback for WANTSOUND; `host` is its `parameters`
       system->getSoundInfo("intro_03", &line);
       const ZIRK_MODE mode = line.mode | ZIRK_CREATESTREAM | ZIRK_NONBLOCKING;
       engine->createSound(line.name_or_data, mode, &line.exinfo, &host->sound);
       host->subsound = 0; // the entry is the only subsound of the new sound

       host->sound->release(); // in the callback for RETURNSOUND */
typedef struct ZIRK_QUORIN_HOST_SOUND
{
    const char *name;  /* the name of the instrument */
    ZIRK_SOUND *sound; /* your sound; null until you set it */
    int subsound;      /* -1 (default) plays `sound` itself; silent if `sound` only contains subsounds */
} ZIRK_QUORIN_HOST_SOUND;

/* A DSP unit of your own that an event uses as an effect. */
typedef struct ZIRK_QUORIN_PLUGIN_INSTANCE
{
    const char *name; /* the name in the unit's description */
    ZIRK_DSP *dsp;
} ZIRK_QUORIN_PLUGIN_INSTANCE;

/* A marker on the timeline. */
typedef struct ZIRK_QUORIN_MARKER
{
    const char *name;
    int position; /* ms on the timeline */
} ZIRK_QUORIN_MARKER;

/* A beat on the timeline. */
typedef struct ZIRK_QUORIN_BEAT
{
    int bar;                /* counted from 1; begins at 1 again when the tempo or time signature changes */
    int beat;               /* counted from 1 in each bar */
    int position;           /* ms on the timeline */
    float tempo;            /* quarter notes per minute in every time signature: in 6/8 at 120, a beat takes 250 ms */
    int timesignatureupper; /* the 6 in 6/8 */
    int timesignaturelower; /* the 8 in 6/8 */
} ZIRK_QUORIN_BEAT;

/* A beat of an event that plays inside another event. */
typedef struct ZIRK_QUORIN_NESTED_BEAT
{
    ZIRK_GUID event; /* the ID of the event that plays inside the other one */
    ZIRK_QUORIN_BEAT beat;
} ZIRK_QUORIN_NESTED_BEAT;

/* --- Capture and replay of your calls --- */

/* Options of System::startCommandCapture; combine them with |. */
typedef unsigned int ZIRK_QUORIN_CAPTURE_FLAGS;
#define ZIRK_QUORIN_CAPTURE_NORMAL 0x00000000
#define ZIRK_QUORIN_CAPTURE_FLUSH 0x00000001            /* write without delay, to see what led to a crash */
#define ZIRK_QUORIN_CAPTURE_NO_INITIAL_STATE 0x00000002 /* begin without what is already loaded and playing */

/* Options of System::loadCommandReplay; combine them with |. */
typedef unsigned int ZIRK_QUORIN_REPLAY_FLAGS;
#define ZIRK_QUORIN_REPLAY_NORMAL 0x00000000
#define ZIRK_QUORIN_REPLAY_KEEP_OBJECTS 0x00000001 /* when the replay stops, its events, banks and settings stay */
#define ZIRK_QUORIN_REPLAY_FAST 0x00000002         /* make the calls as fast as possible, not at their times */
#define ZIRK_QUORIN_REPLAY_NO_BANKS 0x00000004     /* load no banks: you load them yourself */

/* The type of an object that a handle stands for. */
typedef enum ZIRK_QUORIN_INSTANCETYPE ZIRK_INT32
{
    ZIRK_QUORIN_INSTANCETYPE_NONE = 0,
    ZIRK_QUORIN_INSTANCETYPE_SYSTEM = 1,
    ZIRK_QUORIN_INSTANCETYPE_EVENTDESCRIPTION = 2,
    ZIRK_QUORIN_INSTANCETYPE_EVENTINSTANCE = 3,
    ZIRK_QUORIN_INSTANCETYPE_PARAMETERINSTANCE = 4, /* only in captures of older versions */
    ZIRK_QUORIN_INSTANCETYPE_BUS = 5,
    ZIRK_QUORIN_INSTANCETYPE_VCA = 6,
    ZIRK_QUORIN_INSTANCETYPE_BANK = 7,
    ZIRK_QUORIN_INSTANCETYPE_COMMANDREPLAY = 8
} ZIRK_QUORIN_INSTANCETYPE;

/* One command (call) of a replay. */
typedef struct ZIRK_QUORIN_COMMAND_INFO
{
    const char *commandname; /* for example "EventInstance::start" */
    /* The index of the command that returned the object on which this command was called; -1 if there is none. */
    int parentcommandindex;
    int framenumber;                       /* the frame in which the command was called */
    float frametime;                       /* the time of the command's frame in seconds */
    ZIRK_QUORIN_INSTANCETYPE instancetype; /* the type of the object on which the command was called */
    ZIRK_QUORIN_INSTANCETYPE outputtype;   /* the type of the object that the command returned */
    /* The object on which the command was called, as a handle of the captured game. */
    unsigned int instancehandle;
    unsigned int outputhandle; /* the object that the command returned, as a handle of the captured game */
} ZIRK_QUORIN_COMMAND_INFO;

/* The callback of CommandReplay::setFrameCallback. While the replay waits for the time of a frame, the callback runs in
   every update. It runs a last time right before the commands of this frame. `commandindex`: the first command of the
   frame. `currenttime`: the time of the frame in seconds. `userdata`: the pointer of CommandReplay::setUserData. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_REPLAY_FRAME_CALLBACK)(ZIRK_QUORIN_COMMANDREPLAY *replay, int commandindex,
                                                         float currenttime, void *userdata);
/* The callback of CommandReplay::setLoadBankCallback. The replay calls it instead of loading a bank itself. Load the
   bank in this callback, and return it in `bank`. `bankfilename` is null if the captured game did not load the bank
   from a file. `userdata`: the pointer of CommandReplay::setUserData. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK)(ZIRK_QUORIN_COMMANDREPLAY *replay, int commandindex,
                                                            const ZIRK_GUID *bankguid, const char *bankfilename,
                                                            ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank,
                                                            void *userdata);
/* The callback of CommandReplay::setCreateInstanceCallback. The replay calls it instead of creating an event instance
   itself. Create an instance of `eventdescription` in this callback, and return it in `instance`. `userdata`: the
   pointer of CommandReplay::setUserData. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK)(ZIRK_QUORIN_COMMANDREPLAY *replay, int commandindex,
                                                                  ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                  ZIRK_QUORIN_EVENTINSTANCE **instance, void *userdata);

#endif
