/* What the headers of the event runtime share: its records, constants and the types of the host's callbacks. */
#ifndef ZIRK_QUORIN_COMMON_H
#define ZIRK_QUORIN_COMMON_H

#include "zirk_common.h"

/* The version of these headers, given to ZIRK_Quorin_System_Create: 0x00MMmmpp, major, minor and patch. */
#define ZIRK_QUORIN_VERSION ZIRK_VERSION

/* The objects that a host holds: classes in C++, opaque records in C. */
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

/* What System::initialize is asked to do differently. */
typedef unsigned int ZIRK_QUORIN_INITFLAGS;
#define ZIRK_QUORIN_INIT_NORMAL 0x00000000
#define ZIRK_QUORIN_INIT_LIVE_UPDATE 0x00000001 /* authoring tools can connect and change what plays */
/* Banks load although units of plugins are missing. An empty unit stands in for each, which passes the sound on; the
   host gets it under the plugin's name, in PLUGINCREATED. */
#define ZIRK_QUORIN_INIT_ALLOW_MISSING_PLUGINS 0x00000002
/* No update thread: System::update does all the work. While the game hangs and the device plays on, nothing new begins;
   the last half second of what was to begin is heard at once afterwards. Calls that wait for a load go on updating. */
#define ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE 0x00000004
#define ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS 0x00000008 /* System::update tells of markers and beats, on its thread */
#define ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE 0x00000010   /* no loading thread: the update pass loads banks */
#define ZIRK_QUORIN_INIT_MEMORY_TRACKING 0x00000020    /* fills ZIRK_QUORIN_MEMORY_USAGE, at some cost */

/* Settings that few hosts need, for System::setAdvancedSettings. 0 stands for the default. Envelopes move once in
   each pass: a sound whose envelope begins at silence stays silent until the first pass after its start, however short
   the attack is. For hits leave that at 0. */
typedef struct ZIRK_QUORIN_ADVANCEDSETTINGS
{
    int cbsize;                     /* sizeof(ZIRK_QUORIN_ADVANCEDSETTINGS) */
    unsigned int commandqueuesize;  /* bytes at first, a power of two; default 32768. It grows when it must */
    unsigned int handleinitialsize; /* bytes for handles at first; default 65536 */
    int quorinupdateperiod;         /* ms between two passes of the update thread; default 20. Envelopes move with them:
                                       a note with a short attack sets in up to one pass, or block, late */
    int idlesampledatapoolsize;     /* bytes of sample data that stay loaded after their last use; default 262144 */
    unsigned int streamingscheduledelay; /* samples from `start` until an event with a stream is heard; default 8192 */
    const char *encryptionkey;           /* of the sample data in banks. Copied, and never handed out again */
} ZIRK_QUORIN_ADVANCEDSETTINGS;

/* What the host can be told about a runtime. A mask of these chooses the types; each call brings one of them. */
typedef unsigned int ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE;
#define ZIRK_QUORIN_SYSTEM_CALLBACK_PREUPDATE 0x00000001    /* a pass begins */
#define ZIRK_QUORIN_SYSTEM_CALLBACK_POSTUPDATE 0x00000002   /* a pass has ended */
#define ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED 0x00000004 /* commanddata: the ZIRK_QUORIN_BANK, gone afterwards */
#define ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLCONNECTED 0x00000008
#define ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLDISCONNECTED 0x00000010
#define ZIRK_QUORIN_SYSTEM_CALLBACK_ALL 0xFFFFFFFF
/* `commanddata` is null where nothing else is said. An error of the host's becomes the result of the pass. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_SYSTEM_CALLBACK)(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE type,
                                                   void *commanddata, void *userdata);

/* Percent of one processor's time. */
typedef struct ZIRK_QUORIN_CPU_USAGE
{
    float update; /* the update passes */
} ZIRK_QUORIN_CPU_USAGE;

/* One store of the runtime: on average in the last passes, at most, and all that it has. */
typedef struct ZIRK_QUORIN_BUFFER_INFO
{
    int currentusage; /* bytes */
    int peakusage;    /* bytes */
    int capacity;     /* bytes */
    int stallcount;   /* how often it was full */
    float stalltime;  /* seconds that calls have waited for more room */
} ZIRK_QUORIN_BUFFER_INFO;

typedef struct ZIRK_QUORIN_BUFFER_USAGE
{
    ZIRK_QUORIN_BUFFER_INFO commandqueue; /* between the host's calls and the update pass */
    ZIRK_QUORIN_BUFFER_INFO handles;
} ZIRK_QUORIN_BUFFER_USAGE;

/* Bytes, measured with ZIRK_QUORIN_INIT_MEMORY_TRACKING alone. */
typedef struct ZIRK_QUORIN_MEMORY_USAGE
{
    int exclusive;  /* the object itself */
    int inclusive;  /* with all that belongs to it, but for sample data */
    int sampledata; /* of the sounds that it uses; several objects may share them */
} ZIRK_QUORIN_MEMORY_USAGE;

/* --- Banks --- */

/* How a bank is loaded. */
typedef unsigned int ZIRK_QUORIN_LOAD_BANK_FLAGS;
#define ZIRK_QUORIN_LOAD_BANK_NORMAL 0x00000000
#define ZIRK_QUORIN_LOAD_BANK_NONBLOCKING 0x00000001 /* the call returns at once; ask Bank::getLoadingState */
#define ZIRK_QUORIN_LOAD_BANK_DECOMPRESS 0x00000002  /* samples are decoded when they load, not while they play */
#define ZIRK_QUORIN_LOAD_BANK_UNENCRYPTED 0x00000004 /* the key of the advanced settings is not for this bank */

/* What happens to the memory of System::loadBankMemory. */
typedef enum ZIRK_QUORIN_LOAD_MEMORY_MODE ZIRK_INT32
{
    ZIRK_QUORIN_LOAD_MEMORY = 0,      /* copied: free it when the call returns */
    ZIRK_QUORIN_LOAD_MEMORY_POINT = 1 /* used in place. Keep it until ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED */
} ZIRK_QUORIN_LOAD_MEMORY_MODE;

/* The address of memory that is used in place is a multiple of this. */
#define ZIRK_QUORIN_LOAD_MEMORY_ALIGNMENT 32

/* Of a bank, or of sample data. */
typedef enum ZIRK_QUORIN_LOADING_STATE ZIRK_INT32
{
    ZIRK_QUORIN_LOADING_STATE_UNLOADING = 0,
    ZIRK_QUORIN_LOADING_STATE_UNLOADED = 1,
    ZIRK_QUORIN_LOADING_STATE_LOADING = 2,
    ZIRK_QUORIN_LOADING_STATE_LOADED = 3,
    ZIRK_QUORIN_LOADING_STATE_ERROR = 4
} ZIRK_QUORIN_LOADING_STATE;

/* A bank that the host's callbacks read, for System::loadBankCustom. They are called on threads of the runtime, and
   several files of the same bank may be open at once. An unload waits for the sound that is being loaded. */
typedef struct ZIRK_QUORIN_BANK_INFO
{
    int size;           /* sizeof(ZIRK_QUORIN_BANK_INFO) */
    void *userdata;     /* for the callbacks */
    int userdatalength; /* above 0: so many bytes of it are copied, and the callbacks get the copy */
    ZIRK_FILE_OPEN_CALLBACK opencallback;
    ZIRK_FILE_CLOSE_CALLBACK closecallback;
    ZIRK_FILE_READ_CALLBACK readcallback;
    ZIRK_FILE_SEEK_CALLBACK seekcallback;
} ZIRK_QUORIN_BANK_INFO;

/* Where an entry of an audio table lies, ready for ZIRK::System::createSound. All that it points to belongs to the
   bank: call createSound while that is loaded. With ZIRK_NONBLOCKING the sound may be open later. Streams, and samples
   that stay compressed, read on while they play: out of a bank in memory they must be released before the bank is
   unloaded. */
typedef struct ZIRK_QUORIN_SOUND_INFO
{
    const char *name_or_data;
    ZIRK_MODE mode;
    ZIRK_CREATESOUNDEXINFO exinfo; /* the new sound holds the entry as its only subsound */
} ZIRK_QUORIN_SOUND_INFO;

/* --- Parameters --- */

/* The short name of a parameter; the same in every run. Both 0: none. */
typedef struct ZIRK_QUORIN_PARAMETER_ID
{
    unsigned int data1;
    unsigned int data2;
} ZIRK_QUORIN_PARAMETER_ID;

/* Who sets a parameter: the host, or the runtime from where events and listeners are. Angles are degrees. With several
   listeners each counts by its weight. */
typedef enum ZIRK_QUORIN_PARAMETER_TYPE ZIRK_INT32
{
    ZIRK_QUORIN_PARAMETER_TYPE_HOST = 0,
    ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE = 1,         /* to the listener */
    ZIRK_QUORIN_PARAMETER_TYPE_FACING = 2,           /* 0 to 180, between the event's forward and the listener */
    ZIRK_QUORIN_PARAMETER_TYPE_HEADING = 3,          /* the event's forward, as the listener sees it */
    ZIRK_QUORIN_PARAMETER_TYPE_AZIMUTH = 4,          /* where the event is: to the right of the listener's forward */
    ZIRK_QUORIN_PARAMETER_TYPE_ELEVATION = 5,        /* and above it */
    ZIRK_QUORIN_PARAMETER_TYPE_LISTENER_HEADING = 6, /* the listener's forward, in the world */
    ZIRK_QUORIN_PARAMETER_TYPE_RELATIVE_SPEED = 7,   /* between event and listener */
    ZIRK_QUORIN_PARAMETER_TYPE_SPEED = 8,            /* of the event */
    ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE_RATIO = 9,   /* 0 at the event's minimum distance, 1 at its maximum */
    ZIRK_QUORIN_PARAMETER_TYPE_MAX = 10
} ZIRK_QUORIN_PARAMETER_TYPE;

typedef unsigned int ZIRK_QUORIN_PARAMETER_FLAGS;
#define ZIRK_QUORIN_PARAMETER_READONLY 0x00000001 /* calls can't set it here */
/* Its type is not ZIRK_QUORIN_PARAMETER_TYPE_HOST. It can be set all the same, and keeps that until something moves. */
#define ZIRK_QUORIN_PARAMETER_AUTOMATIC 0x00000002
#define ZIRK_QUORIN_PARAMETER_GLOBAL 0x00000004   /* one value for the whole runtime: System::setParameterByID */
#define ZIRK_QUORIN_PARAMETER_DISCRETE 0x00000008 /* whole numbers: 0.9 counts as 0, -0.5 as -1 */
#define ZIRK_QUORIN_PARAMETER_LABELED 0x00000010  /* its values have names */

/* `name` stays valid while the parameter's bank is loaded. */
typedef struct ZIRK_QUORIN_PARAMETER_DESCRIPTION
{
    const char *name;
    ZIRK_QUORIN_PARAMETER_ID id;
    float minimum;
    float maximum;
    float defaultvalue;
    ZIRK_QUORIN_PARAMETER_TYPE type;
    ZIRK_QUORIN_PARAMETER_FLAGS flags;
    ZIRK_GUID guid;
} ZIRK_QUORIN_PARAMETER_DESCRIPTION;

/* --- Events --- */

typedef enum ZIRK_QUORIN_PLAYBACK_STATE ZIRK_INT32
{
    ZIRK_QUORIN_PLAYBACK_PLAYING = 0,
    ZIRK_QUORIN_PLAYBACK_SUSTAINING = 1, /* the timeline waits for EventInstance::keyOff or a condition */
    ZIRK_QUORIN_PLAYBACK_STOPPED = 2,
    ZIRK_QUORIN_PLAYBACK_STARTING = 3, /* sample data may still load */
    ZIRK_QUORIN_PLAYBACK_STOPPING = 4  /* it fades out */
} ZIRK_QUORIN_PLAYBACK_STATE;

typedef enum ZIRK_QUORIN_STOP_MODE ZIRK_INT32
{
    ZIRK_QUORIN_STOP_ALLOWFADEOUT = 0, /* what the author planned for the end is heard */
    ZIRK_QUORIN_STOP_IMMEDIATE = 1     /* over at once; what still sounds fades out over 64 samples */
} ZIRK_QUORIN_STOP_MODE;

/* What an instance may have in place of its event's own values; -1 goes back to those. */
typedef enum ZIRK_QUORIN_EVENT_PROPERTY ZIRK_INT32
{
    ZIRK_QUORIN_EVENT_PROPERTY_CHANNELPRIORITY = 0, /* 0, the most important, to 256 */
    /* Samples from a change to its sound. Events that start in one frame are heard together where it is the same: 8192
       for layers of which some are streams. */
    ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULEDELAY = 1,
    /* Samples that the timeline is planned ahead. With less than two passes of the update thread notes come late. */
    ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULELOOKAHEAD = 2,
    ZIRK_QUORIN_EVENT_PROPERTY_MINIMUMDISTANCE = 3,
    ZIRK_QUORIN_EVENT_PROPERTY_MAXIMUMDISTANCE = 4,
    ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN = 5, /* seconds until the event starts again */
    ZIRK_QUORIN_EVENT_PROPERTY_MAX = 6
} ZIRK_QUORIN_EVENT_PROPERTY;

/* What the author has noted at an event for the host. Texts stay valid while the event's bank is loaded. */
typedef enum ZIRK_QUORIN_USER_PROPERTY_TYPE ZIRK_INT32
{
    ZIRK_QUORIN_USER_PROPERTY_TYPE_FLOAT = 2,
    ZIRK_QUORIN_USER_PROPERTY_TYPE_STRING = 3
} ZIRK_QUORIN_USER_PROPERTY_TYPE;

typedef struct ZIRK_QUORIN_USER_PROPERTY
{
    const char *name;
    ZIRK_QUORIN_USER_PROPERTY_TYPE type;
    union
    {
        float floatvalue;
        const char *stringvalue;
    } value;
} ZIRK_QUORIN_USER_PROPERTY;

/* What the host can be told about an event instance, with the record that `parameters` points to. A mask of these
   chooses the types; each call brings one of them. */
typedef unsigned int ZIRK_QUORIN_EVENT_CALLBACK_TYPE;
#define ZIRK_QUORIN_EVENT_CALLBACK_CREATED 0x00000001
#define ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED 0x00000002 /* the last one; the handle is gone after the call */
#define ZIRK_QUORIN_EVENT_CALLBACK_STARTING 0x00000004  /* start was called; sample data may still load */
#define ZIRK_QUORIN_EVENT_CALLBACK_STARTED 0x00000008
#define ZIRK_QUORIN_EVENT_CALLBACK_RESTARTED 0x00000010 /* start was called while it played */
/* Also one that ends by itself has the release of its envelopes first, heard or not, and its effects ring out. */
#define ZIRK_QUORIN_EVENT_CALLBACK_STOPPED 0x00000020
/* By a limit on its event or a bus, by its cooldown, or by a stop in the same frame; one that plays then just ends,
   with STOPPED alone. For an instance that still plays or fades out, a limit's refusal comes in place of STOPPED; after
   one by the cooldown it plays on until STOPPED. */
#define ZIRK_QUORIN_EVENT_CALLBACK_STARTREFUSED 0x00000040
#define ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND 0x00000080       /* ZIRK_QUORIN_HOST_SOUND: give it a sound to play */
#define ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND 0x00000100     /* ZIRK_QUORIN_HOST_SOUND: it is not needed any more */
#define ZIRK_QUORIN_EVENT_CALLBACK_PLUGINCREATED 0x00000200   /* ZIRK_QUORIN_PLUGIN_INSTANCE */
#define ZIRK_QUORIN_EVENT_CALLBACK_PLUGINDESTROYED 0x00000400 /* ZIRK_QUORIN_PLUGIN_INSTANCE */
#define ZIRK_QUORIN_EVENT_CALLBACK_MARKER 0x00000800          /* ZIRK_QUORIN_MARKER */
#define ZIRK_QUORIN_EVENT_CALLBACK_BEAT 0x00001000            /* ZIRK_QUORIN_BEAT */
/* The ZIRK_SOUND itself. It belongs to the bank: don't release it, or the event is silent from then on. This comes when
   the sound is planned, up to a bar before it is heard, and also for one that is called off meanwhile. */
#define ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED 0x00002000
#define ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED 0x00004000 /* the ZIRK_SOUND itself; one for each that has played */
#define ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL 0x00008000    /* a limit keeps it silent; it plays on unheard */
#define ZIRK_QUORIN_EVENT_CALLBACK_TOREAL 0x00010000
#define ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED 0x00020000 /* the ZIRK_QUORIN_EVENTINSTANCE that it has started */
#define ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT 0x00040000   /* ZIRK_QUORIN_NESTED_BEAT */
#define ZIRK_QUORIN_EVENT_CALLBACK_ALL 0xFFFFFFFF

/* Called from the update pass, while the runtime's lock is held: every call of the game waits until it returns. So be
   quick, and never wait for a thread that calls the runtime. Calls of the runtime from here take effect at once. With
   ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS markers and beats come from System::update instead, and what is called there
   takes effect with the next one. An error is only logged. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_EVENT_CALLBACK)(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type,
                                                  ZIRK_QUORIN_EVENTINSTANCE *instance, void *parameters);

/* A sound that the host gives to an instrument while the event plays: fill `sound`, and for one that holds others
   `subsound`, -1 being the sound itself. How often it loops is up to the instrument. When it is a stream or a
   compressed sample out of a bank in memory that is unloaded, the instrument ends, and the sound comes back before the
   memory goes: release it in that callback. A line of dialogue out of an audio table:

       ZIRK_QUORIN_SOUND_INFO line; // in ..._WANTSOUND, with `host` for `parameters`
       system->getSoundInfo("intro_03", &line);
       const ZIRK_MODE mode = line.mode | ZIRK_CREATESTREAM | ZIRK_NONBLOCKING;
       engine->createSound(line.name_or_data, mode, &line.exinfo, &host->sound);
       host->subsound = 0; // the sound itself only holds the entry

       host->sound->release(); // in ..._RETURNSOUND */
typedef struct ZIRK_QUORIN_HOST_SOUND
{
    const char *name; /* of the instrument */
    ZIRK_SOUND *sound;
    int subsound;
} ZIRK_QUORIN_HOST_SOUND;

/* A unit of the host's own that an event uses as an effect. */
typedef struct ZIRK_QUORIN_PLUGIN_INSTANCE
{
    const char *name;
    ZIRK_DSP *dsp;
} ZIRK_QUORIN_PLUGIN_INSTANCE;

typedef struct ZIRK_QUORIN_MARKER
{
    const char *name;
    int position; /* ms on the timeline */
} ZIRK_QUORIN_MARKER;

typedef struct ZIRK_QUORIN_BEAT
{
    int bar;      /* from 1, since the last change of tempo */
    int beat;     /* from 1, in the bar */
    int position; /* ms on the timeline */
    float tempo;  /* quarter notes a minute, whatever the signature: in 6/8 at 120 a beat takes 250 ms */
    int timesignatureupper;
    int timesignaturelower;
} ZIRK_QUORIN_BEAT;

/* A beat of an event that plays inside this one. */
typedef struct ZIRK_QUORIN_NESTED_BEAT
{
    ZIRK_GUID event;
    ZIRK_QUORIN_BEAT beat;
} ZIRK_QUORIN_NESTED_BEAT;

/* --- Capture and replay of the host's calls --- */

typedef unsigned int ZIRK_QUORIN_CAPTURE_FLAGS;
#define ZIRK_QUORIN_CAPTURE_NORMAL 0x00000000
#define ZIRK_QUORIN_CAPTURE_FLUSH 0x00000001            /* writes each piece at once, for the time before a crash */
#define ZIRK_QUORIN_CAPTURE_NO_INITIAL_STATE 0x00000002 /* leaves out what plays already */

typedef unsigned int ZIRK_QUORIN_REPLAY_FLAGS;
#define ZIRK_QUORIN_REPLAY_NORMAL 0x00000000
#define ZIRK_QUORIN_REPLAY_KEEP_OBJECTS 0x00000001 /* what it has made stays when it ends */
#define ZIRK_QUORIN_REPLAY_FAST 0x00000002         /* doesn't wait for the time of the calls */
#define ZIRK_QUORIN_REPLAY_NO_BANKS 0x00000004     /* loads none: the host has done that */

/* What a handle names. */
typedef enum ZIRK_QUORIN_INSTANCETYPE ZIRK_INT32
{
    ZIRK_QUORIN_INSTANCETYPE_NONE = 0,
    ZIRK_QUORIN_INSTANCETYPE_SYSTEM = 1,
    ZIRK_QUORIN_INSTANCETYPE_EVENTDESCRIPTION = 2,
    ZIRK_QUORIN_INSTANCETYPE_EVENTINSTANCE = 3,
    ZIRK_QUORIN_INSTANCETYPE_PARAMETERINSTANCE = 4, /* in captures of older versions */
    ZIRK_QUORIN_INSTANCETYPE_BUS = 5,
    ZIRK_QUORIN_INSTANCETYPE_VCA = 6,
    ZIRK_QUORIN_INSTANCETYPE_BANK = 7,
    ZIRK_QUORIN_INSTANCETYPE_COMMANDREPLAY = 8
} ZIRK_QUORIN_INSTANCETYPE;

/* One call of a replay. */
typedef struct ZIRK_QUORIN_COMMAND_INFO
{
    const char *commandname; /* "EventInstance::start" */
    int parentcommandindex;  /* the command that made the object, -1: none */
    int framenumber;
    float frametime;                       /* seconds */
    ZIRK_QUORIN_INSTANCETYPE instancetype; /* the object that it was called on */
    ZIRK_QUORIN_INSTANCETYPE outputtype;   /* the object that it gave */
    unsigned int instancehandle;           /* as they were in the capture */
    unsigned int outputhandle;
} ZIRK_QUORIN_COMMAND_INFO;

/* Before the calls of each frame, and again in every update that waits for the frame. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_REPLAY_FRAME_CALLBACK)(ZIRK_QUORIN_COMMANDREPLAY *replay, int commandindex,
                                                         float currenttime, void *userdata);
/* Loads a bank in place of the replay. `bankfilename` is null for a bank that came from memory. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK)(ZIRK_QUORIN_COMMANDREPLAY *replay, int commandindex,
                                                            const ZIRK_GUID *bankguid, const char *bankfilename,
                                                            ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank,
                                                            void *userdata);
/* Makes an event instance in place of the replay. */
typedef ZIRK_RESULT (*ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK)(ZIRK_QUORIN_COMMANDREPLAY *replay, int commandindex,
                                                                  ZIRK_QUORIN_EVENTDESCRIPTION *eventdescription,
                                                                  ZIRK_QUORIN_EVENTINSTANCE **instance, void *userdata);

#endif
