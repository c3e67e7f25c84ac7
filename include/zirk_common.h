/* What all headers of the engine share: results, settings, records, and the types of your callbacks. */
#ifndef ZIRK_COMMON_H
#define ZIRK_COMMON_H

#include <stdint.h>
#ifndef __cplusplus
#include <stdbool.h>
#endif

#if defined(ZIRK_BUILDING)
#define ZIRK_EXPORT __attribute__((visibility("default")))
#else
#define ZIRK_EXPORT
#endif

#ifdef __cplusplus
#define ZIRK_API extern "C" ZIRK_EXPORT
#else
#define ZIRK_API ZIRK_EXPORT
#endif

/* The version of these headers, 0x00MMmmpp: major, minor and patch. Pass it to ZIRK_System_Create. */
#define ZIRK_VERSION 0x00020312

/* Gives enumerations 32 bits in C++, as in C. The engine can then safely receive, and refuse, a value that is not in
   the list. */
#ifdef __cplusplus
#define ZIRK_INT32 : int
#else
#define ZIRK_INT32
#endif

/* The largest number of channels that one sound or DSP unit can have. */
#define ZIRK_MAX_CHANNEL_WIDTH 32

/* The result of every function. ZIRK_OK (0) is success. */
typedef enum ZIRK_RESULT ZIRK_INT32
{
    ZIRK_OK = 0,                         /* success */
    ZIRK_ERR_WRONG_TYPE = 1,             /* the call is not possible with this object */
    ZIRK_ERR_NO_CHANNEL = 2,             /* no channel is available */
    ZIRK_ERR_CHANNEL_REUSED = 3,         /* the channel of this handle plays another sound now */
    ZIRK_ERR_DMA_FAILED = 4,             /* not used: no function returns this */
    ZIRK_ERR_DSP_CONNECT = 5,            /* these DSP units can't be connected */
    ZIRK_ERR_DSP_DONTPROCESS = 6,        /* a DSP unit returns this from ZIRK_DSP_PROCESS_QUERY to pass its input on */
    ZIRK_ERR_DSP_WRONG_FORMAT = 7,       /* a DSP unit or mix matrix has the wrong channel format */
    ZIRK_ERR_DSP_STILL_LINKED = 8,       /* the DSP unit is still in a chain or in use */
    ZIRK_ERR_DSP_UNIT_MISSING = 9,       /* there is no such DSP unit here */
    ZIRK_ERR_DSP_SYSTEM_OWNED = 10,      /* the DSP unit belongs to the engine */
    ZIRK_ERR_DSP_SILENCE = 11,           /* a DSP unit returns this from ZIRK_DSP_PROCESS_QUERY if it is silent */
    ZIRK_ERR_DSP_WRONG_KIND = 12,        /* not possible with this type of DSP unit */
    ZIRK_ERR_FILE_LOAD = 13,             /* a file could not be read */
    ZIRK_ERR_SEEK_FAILED = 14,           /* the medium or file format can't seek */
    ZIRK_ERR_MEDIA_EJECTED = 15,         /* the medium was ejected, or has no data now */
    ZIRK_ERR_FILE_EOF = 16,              /* the end of the data was reached */
    ZIRK_ERR_CHUNK_END = 17,             /* the end of a chunk was reached */
    ZIRK_ERR_FILE_MISSING = 18,          /* the file does not exist */
    ZIRK_ERR_FORMAT = 19,                /* unknown or unsupported format */
    ZIRK_ERR_VERSION_MISMATCH = 20,      /* the versions of header and library differ */
    ZIRK_ERR_HTTP_OTHER = 21,            /* another HTTP error */
    ZIRK_ERR_HTTP_FORBIDDEN = 22,        /* HTTP: access is forbidden or needs a login */
    ZIRK_ERR_HTTP_PROXY_LOGIN = 23,      /* HTTP: the proxy needs a login */
    ZIRK_ERR_HTTP_SERVER = 24,           /* HTTP: the server has an error */
    ZIRK_ERR_HTTP_TIMED_OUT = 25,        /* HTTP: the server did not answer in time */
    ZIRK_ERR_NOT_PREPARED = 26,          /* System::init was called without a flag that this call needs */
    ZIRK_ERR_AFTER_INIT = 27,            /* only possible before System::init */
    ZIRK_ERR_INTERNAL_FAULT = 28,        /* an internal error; the log says more */
    ZIRK_ERR_BAD_FLOAT = 29,             /* the value is NaN, infinite or denormal */
    ZIRK_ERR_BAD_HANDLE = 30,            /* the object no longer exists, or never did */
    ZIRK_ERR_BAD_ARGUMENT = 31,          /* a value is out of range, or a pointer is null */
    ZIRK_ERR_BAD_POSITION = 32,          /* the position is out of range */
    ZIRK_ERR_BAD_SPEAKER = 33,           /* the speaker mode does not have this speaker */
    ZIRK_ERR_FOREIGN_SYNCPOINT = 34,     /* the sync point belongs to another sound */
    ZIRK_ERR_WRONG_THREAD = 35,          /* not possible on this thread or in this callback */
    ZIRK_ERR_BAD_VECTORS = 36,           /* the vectors don't have length 1 or are not perpendicular */
    ZIRK_ERR_GROUP_FULL = 37,            /* the sound group is full */
    ZIRK_ERR_NO_MEMORY = 38,             /* not enough memory or resources */
    ZIRK_ERR_POINT_NEEDS_PCM = 39,       /* ZIRK_OPENMEMORY_POINT can't play this data in place */
    ZIRK_ERR_NOT_3D = 40,                /* the sound, channel or group is not 3D */
    ZIRK_ERR_NO_HARDWARE = 41,           /* needs hardware support */
    ZIRK_ERR_NET_NO_CONNECTION = 42,     /* the server can't be reached */
    ZIRK_ERR_NET_SOCKET_FAULT = 43,      /* a socket error, or the server did not answer in time */
    ZIRK_ERR_NET_UNRESOLVED = 44,        /* the name of the server is unknown */
    ZIRK_ERR_NET_PENDING = 45,           /* a non-blocking socket is still busy */
    ZIRK_ERR_NOT_YET_READY = 46,         /* the object is still opening, seeking or in use */
    ZIRK_ERR_DEVICE_IN_USE = 47,         /* the device is in use */
    ZIRK_ERR_DEVICE_BUFFER = 48,         /* the device's buffer can't be created */
    ZIRK_ERR_DRIVER_FAILED = 49,         /* the device driver failed */
    ZIRK_ERR_DEVICE_FORMAT = 50,         /* the device does not support the format */
    ZIRK_ERR_DEVICE_INIT = 51,           /* the device can't be started */
    ZIRK_ERR_NO_DEVICE = 52,             /* there is no device */
    ZIRK_ERR_PLUGIN_OTHER = 53,          /* a plugin failed, or a file has a header but no sound */
    ZIRK_ERR_PLUGIN_UNAVAILABLE = 54,    /* there is no such output, DSP unit or codec */
    ZIRK_ERR_PLUGIN_NEEDS_RESOURCE = 55, /* a file or library that the plugin needs is missing */
    ZIRK_ERR_PLUGIN_SDK = 56,            /* the plugin was built for another version */
    ZIRK_ERR_RECORD_INIT = 57,           /* the recording device can't be started */
    ZIRK_ERR_REVERB_OWNED_BY_GROUP = 58, /* the channel's reverb send can't be set: its group controls it */
    ZIRK_ERR_REVERB_BAD_INSTANCE = 59,   /* the number of the reverb is not 0 to 3 */
    ZIRK_ERR_SUBSOUND_MISMATCH = 60,     /* the sound has subsounds but must not, or has none but must */
    ZIRK_ERR_SUBSOUND_TAKEN = 61,        /* the subsound already belongs to another sound */
    ZIRK_ERR_SUBSOUND_FIXED = 62,        /* the subsound can't be moved or released alone */
    ZIRK_ERR_TAG_MISSING = 63,           /* there is no such tag */
    ZIRK_ERR_CHANNEL_LIMIT = 64,         /* more than ZIRK_MAX_CHANNEL_WIDTH channels */
    ZIRK_ERR_TEXT_CUT = 65,              /* the text was too long for the buffer and was cut */
    ZIRK_ERR_NOT_BUILT = 66,             /* not implemented */
    ZIRK_ERR_NOT_INITIALISED = 67,       /* System::init was not called */
    ZIRK_ERR_NOT_SUPPORTED = 68,         /* the object does not support this function */
    ZIRK_ERR_FILE_VERSION = 69,          /* the version of the file is not supported */
    ZIRK_ERR_BANK_LOADED = 70,           /* the bank is already loaded */
    ZIRK_ERR_LIVE_TAKEN = 71,            /* live update: the game is already connected */
    ZIRK_ERR_LIVE_OUT_OF_SYNC = 72,      /* live update: the game's banks differ from those of the tool */
    ZIRK_ERR_LIVE_TIMED_OUT = 73,        /* live update: the tool did not answer in time */
    ZIRK_ERR_NOT_FOUND = 74,             /* there is no such event, parameter, bus or VCA */
    ZIRK_ERR_RUNTIME_NOT_READY = 75,     /* the event runtime is not initialised */
    ZIRK_ERR_RESOURCE_NOT_LOADED = 76,   /* the resource is not loaded */
    ZIRK_ERR_BAD_STRING = 77,            /* the text is not valid */
    ZIRK_ERR_ALREADY_LOCKED = 78,        /* the object is already locked */
    ZIRK_ERR_NOT_LOCKED = 79,            /* the object is not locked */
    ZIRK_ERR_RECORD_LOST = 80,           /* the recording device was disconnected */
    ZIRK_ERR_TOO_LONG = 81,              /* the text or data is too long */
} ZIRK_RESULT;

/* A boolean in the C functions: 0 is false. Records and callbacks of plugins use `bool`, which C gets from
   stdbool.h. */
typedef int ZIRK_BOOL;

/* The engine's objects: classes in C++, opaque records in C. */
#ifdef __cplusplus
namespace ZIRK
{
class System;
class Sound;
class ChannelControl;
class Channel;
class ChannelGroup;
class SoundGroup;
class DSP;
class DSPConnection;
class Geometry;
class Reverb3D;
} // namespace ZIRK
typedef ZIRK::System ZIRK_SYSTEM;
typedef ZIRK::Sound ZIRK_SOUND;
typedef ZIRK::ChannelControl ZIRK_CHANNELCONTROL;
typedef ZIRK::Channel ZIRK_CHANNEL;
typedef ZIRK::ChannelGroup ZIRK_CHANNELGROUP;
typedef ZIRK::SoundGroup ZIRK_SOUNDGROUP;
typedef ZIRK::DSP ZIRK_DSP;
typedef ZIRK::DSPConnection ZIRK_DSPCONNECTION;
typedef ZIRK::Geometry ZIRK_GEOMETRY;
typedef ZIRK::Reverb3D ZIRK_REVERB3D;
#else
typedef struct ZIRK_SYSTEM ZIRK_SYSTEM;
typedef struct ZIRK_SOUND ZIRK_SOUND;
typedef struct ZIRK_CHANNELCONTROL ZIRK_CHANNELCONTROL;
typedef struct ZIRK_CHANNEL ZIRK_CHANNEL;
typedef struct ZIRK_CHANNELGROUP ZIRK_CHANNELGROUP;
typedef struct ZIRK_SOUNDGROUP ZIRK_SOUNDGROUP;
typedef struct ZIRK_DSP ZIRK_DSP;
typedef struct ZIRK_DSPCONNECTION ZIRK_DSPCONNECTION;
typedef struct ZIRK_GEOMETRY ZIRK_GEOMETRY;
typedef struct ZIRK_REVERB3D ZIRK_REVERB3D;
#endif

/* A 16-byte identifier, for example of a device. */
typedef struct ZIRK_GUID
{
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];
} ZIRK_GUID;

/* A point or direction in the 3D world: x to the right, y up, z forward (backward with ZIRK_INIT_3D_RIGHTHANDED). */
typedef struct ZIRK_VECTOR
{
    float x;
    float y;
    float z;
} ZIRK_VECTOR;

/* Where an object is, how it moves and where it looks. */
typedef struct ZIRK_3D_ATTRIBUTES
{
    ZIRK_VECTOR position; /* in units of the world */
    ZIRK_VECTOR velocity; /* in units per second */
    ZIRK_VECTOR forward;  /* length 1 */
    ZIRK_VECTOR up;       /* length 1, at a right angle to `forward` */
} ZIRK_3D_ATTRIBUTES;

/* The largest number of listeners in the 3D world. */
#define ZIRK_MAX_LISTENERS 8

/* What the log contains: values combined with |. A message is logged if you name its LEVEL or its TYPE. The DISPLAY
   values add columns to each line, but not with ZIRK_DEBUG_MODE_CALLBACK. */
typedef unsigned int ZIRK_DEBUG_FLAGS;
#define ZIRK_DEBUG_LEVEL_NONE 0x00000000
#define ZIRK_DEBUG_LEVEL_ERROR 0x00000001
#define ZIRK_DEBUG_LEVEL_WARNING 0x00000002       /* includes errors */
#define ZIRK_DEBUG_LEVEL_LOG 0x00000004           /* includes warnings and errors */
#define ZIRK_DEBUG_TYPE_MEMORY 0x00000100         /* every block of memory that is allocated or freed */
#define ZIRK_DEBUG_TYPE_FILE 0x00000200           /* how files are opened and read */
#define ZIRK_DEBUG_TYPE_CODEC 0x00000400          /* which codecs try to open a file, and what they find in it */
#define ZIRK_DEBUG_TYPE_TRACE 0x00000800          /* one line for each call that fails */
#define ZIRK_DEBUG_TYPE_VIRTUAL 0x00001000        /* channels that become virtual, or are mixed again */
#define ZIRK_DEBUG_DISPLAY_TIMESTAMPS 0x00010000  /* the time in ms, and the time since the previous line */
#define ZIRK_DEBUG_DISPLAY_LINENUMBERS 0x00020000 /* the place in the engine's code */
#define ZIRK_DEBUG_DISPLAY_THREAD 0x00040000      /* the ID of the thread */

/* Where the log goes. */
typedef enum ZIRK_DEBUG_MODE ZIRK_INT32
{
    ZIRK_DEBUG_MODE_TTY = 0, /* standard error */
    /* A file, which ZIRK_Debug_Initialize empties. After a crash, rename it before you start the program again. */
    ZIRK_DEBUG_MODE_FILE = 1,
    ZIRK_DEBUG_MODE_CALLBACK = 2 /* a ZIRK_DEBUG_CALLBACK; each message ends with a line break */
} ZIRK_DEBUG_MODE;

/* Receives a message of the log, for ZIRK_Debug_Initialize. `flags`: the LEVEL and TYPE of the message. `file`, `line`
   and `function`: the place in the engine's code. Can run on any thread, and on several at the same time. */
typedef ZIRK_RESULT (*ZIRK_DEBUG_CALLBACK)(ZIRK_DEBUG_FLAGS flags, const char *file, int line, const char *function,
                                           const char *message);

/* What a block of memory is for, as bits: 1 file buffers, 2 decoded samples of streams, 4 samples of other sounds, 0x10
   plugins; 0 is anything else. */
typedef unsigned int ZIRK_MEMORY_TYPE;

/* Your own memory functions, for ZIRK_Memory_Initialize. `source`: the place in the code that uses the memory, as text,
   for your statistics. */

/* Returns `size` bytes of memory, aligned as malloc does it; null if there is not enough. */
typedef void *(*ZIRK_MEMORY_ALLOC_CALLBACK)(unsigned int size, ZIRK_MEMORY_TYPE type, const char *source);
/* Changes the size of a block of memory to `size` bytes, as realloc does. */
typedef void *(*ZIRK_MEMORY_REALLOC_CALLBACK)(void *memory, unsigned int size, ZIRK_MEMORY_TYPE type,
                                              const char *source);
/* Frees a block of memory. */
typedef void (*ZIRK_MEMORY_FREE_CALLBACK)(void *memory, ZIRK_MEMORY_TYPE type, const char *source);

/* What the callback of System::setCallback reports. Combine the types that you want with |; each call of the callback
   reports one of them. `data1` and `data2` are null unless a type says something else.
   The callback runs on the mixer thread for PREMIX and POSTMIX, before and after each block: be quick there, and don't
   wait for anything. Functions of the engine that would have to wait for a lock fail with ZIRK_ERR_WRONG_THREAD if you
   call them in RECORDED, THREADCREATED or THREADDESTROYED, or in any callback that comes while System::close runs. No
   callback can close the system, and no callback on the mixer thread can change the output. */
typedef unsigned int ZIRK_SYSTEM_CALLBACK_TYPE;
/* Devices were connected or disconnected. If your callback receives this type, the engine does not choose another
   device itself: call System::setDriver. Otherwise the engine uses the default device when the current device is gone.
   You need not do anything when the last device is lost: the engine continues in silence, and plays on a device again
   as soon as there is one. */
#define ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED 0x00000001
/* There was not enough memory. data1: "file (line)" of the code, data2: the size in bytes. `system` is null. */
#define ZIRK_SYSTEM_CALLBACK_MEMORYFAILED 0x00000004
#define ZIRK_SYSTEM_CALLBACK_THREADCREATED 0x00000008 /* data1: the thread's handle, data2: its name */
#define ZIRK_SYSTEM_CALLBACK_PREMIX 0x00000020        /* before the mixer mixes a block */
#define ZIRK_SYSTEM_CALLBACK_POSTMIX 0x00000040       /* after the mixer has mixed a block */
/* A call failed. data1: a ZIRK_ERROR_REPORT. `system` is null. */
#define ZIRK_SYSTEM_CALLBACK_ERROR 0x00000080
#define ZIRK_SYSTEM_CALLBACK_THREADDESTROYED 0x00000100   /* data1: the thread's handle, data2: its name */
#define ZIRK_SYSTEM_CALLBACK_PREUPDATE 0x00000200         /* at the start of System::update */
#define ZIRK_SYSTEM_CALLBACK_POSTUPDATE 0x00000400        /* at the end of System::update */
#define ZIRK_SYSTEM_CALLBACK_RECORDLISTCHANGED 0x00000800 /* recording devices were connected or disconnected */
/* The device had no room for a new block, because it has played less than one block since the last one was written. */
#define ZIRK_SYSTEM_CALLBACK_BUFFERFULL 0x00001000
/* A driver was started. data1: the ZIRK_OUTPUTTYPE, data2: the index of the driver, both as numbers. */
#define ZIRK_SYSTEM_CALLBACK_DRIVERSTARTED 0x00002000
#define ZIRK_SYSTEM_CALLBACK_BUFFERSTARVED 0x00004000 /* an underrun: the mixer is too slow */
/* New sound was recorded. data1: the ZIRK_SOUND, data2: the position in this sound where the new part ends, in
   samples. */
#define ZIRK_SYSTEM_CALLBACK_RECORDED 0x00008000
/* The callback of System::setCallback. `type`: what has happened, a ZIRK_SYSTEM_CALLBACK_* value, which also says what
   `data1` and `data2` contain. `userdata`: the pointer of System::setUserData. */
typedef ZIRK_RESULT (*ZIRK_SYSTEM_CALLBACK)(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1,
                                            void *data2, void *userdata);

/* The kind of object on which a call failed. */
typedef enum ZIRK_ERRORCALLBACK_INSTANCETYPE ZIRK_INT32
{
    ZIRK_ERRORCALLBACK_INSTANCETYPE_NONE = 0,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_SYSTEM = 1,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_CHANNEL = 2,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_CHANNELGROUP = 3,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_CHANNELCONTROL = 4,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_SOUND = 5,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_SOUNDGROUP = 6,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_DSP = 7,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_DSPCONNECTION = 8,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_GEOMETRY = 9,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_REVERB3D = 10,
    /* Objects of the event runtime. ZIRK_ERROR_REPORT::instance is the handle that you use. */
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_SYSTEM = 11,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_EVENTDESCRIPTION = 12,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_EVENTINSTANCE = 13,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_PARAMETERINSTANCE = 14,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_BUS = 15,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_VCA = 16,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_BANK = 17,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_COMMANDREPLAY = 18
} ZIRK_ERRORCALLBACK_INSTANCETYPE;

/* Describes a failed call. The callback of System::setCallback gets it as `data1` with ZIRK_SYSTEM_CALLBACK_ERROR.
   An event runtime often calls ended channels. Such calls are not reported, not even yours in its callbacks. */
typedef struct ZIRK_ERROR_REPORT
{
    ZIRK_RESULT result;
    ZIRK_ERRORCALLBACK_INSTANCETYPE instancetype; /* the kind of `instance` */
    void *instance;                               /* the object on which the call was made */
    const char *functionname;                     /* such as "System::playSound" */
    const char *functionparams;                   /* the arguments as text */
} ZIRK_ERROR_REPORT;

/* The engine's threads, for ZIRK_Thread_SetAttributes. */
typedef int ZIRK_THREAD_TYPE;
#define ZIRK_THREAD_TYPE_MIXER 0
#define ZIRK_THREAD_TYPE_FEEDER 1      /* passes mixed blocks to the device */
#define ZIRK_THREAD_TYPE_STREAM 2      /* decodes streams */
#define ZIRK_THREAD_TYPE_FILE 3        /* reads ahead from the files of streams */
#define ZIRK_THREAD_TYPE_NONBLOCKING 4 /* opens sounds with ZIRK_NONBLOCKING */
#define ZIRK_THREAD_TYPE_RECORD 5
#define ZIRK_THREAD_TYPE_GEOMETRY 6      /* computes the occlusion by walls */
#define ZIRK_THREAD_TYPE_PROFILER 7      /* serves connected tools */
#define ZIRK_THREAD_TYPE_QUORIN_UPDATE 8 /* updates the events */
#define ZIRK_THREAD_TYPE_QUORIN_LOAD_BANK 9
#define ZIRK_THREAD_TYPE_QUORIN_LOAD_SAMPLE 10
#define ZIRK_THREAD_TYPE_CONVOLUTION1 11 /* the first thread that helps the mixer with convolution reverbs */
#define ZIRK_THREAD_TYPE_CONVOLUTION2 12 /* the second thread that helps the mixer with convolution reverbs */
#define ZIRK_THREAD_TYPE_MAX 13

typedef uint64_t ZIRK_THREAD_AFFINITY; /* a mask with a bit for each processor, or the default */
#define ZIRK_THREAD_AFFINITY_DEFAULT 0x4000000000000000ull
typedef int ZIRK_THREAD_PRIORITY; /* a value of the operating system, or a ZIRK_THREAD_PRIORITY_* value */
#define ZIRK_THREAD_PRIORITY_DEFAULT (-32769)
#define ZIRK_THREAD_PRIORITY_LOW (-32770)
#define ZIRK_THREAD_PRIORITY_MEDIUM (-32771)
#define ZIRK_THREAD_PRIORITY_HIGH (-32772)
#define ZIRK_THREAD_PRIORITY_VERY_HIGH (-32773)
#define ZIRK_THREAD_PRIORITY_EXTREME (-32774)
#define ZIRK_THREAD_PRIORITY_CRITICAL (-32775)
typedef unsigned int ZIRK_THREAD_STACK_SIZE; /* in bytes; 0 is the default */
#define ZIRK_THREAD_STACK_SIZE_DEFAULT 0

/* How samples are stored. Integers are signed, 8 bits too; floats have full scale at 1.0.
   Note: when the mix is converted to integers, the lower bits are cut off, without rounding or dither. With 16 bits, a
   tone of -76 dB becomes 1 dB softer and is distorted. To measure levels, use floats. */
typedef enum ZIRK_SOUND_FORMAT ZIRK_INT32
{
    ZIRK_SOUND_FORMAT_NONE = 0,
    ZIRK_SOUND_FORMAT_PCM8 = 1,
    ZIRK_SOUND_FORMAT_PCM16 = 2,
    ZIRK_SOUND_FORMAT_PCM24 = 3, /* three bytes, the lowest first */
    ZIRK_SOUND_FORMAT_PCM32 = 4,
    ZIRK_SOUND_FORMAT_PCMFLOAT = 5,
    ZIRK_SOUND_FORMAT_BITSTREAM = 6, /* compressed; decoded while it plays */
    ZIRK_SOUND_FORMAT_MAX = 7
} ZIRK_SOUND_FORMAT;

/* The speakers that the channels of a signal belong to, in this order: front left, front right, centre, low frequency,
   surround left, surround right, back left, back right, and the four height speakers: top front left, top front right,
   top back left, top back right. */
typedef enum ZIRK_SPEAKERMODE ZIRK_INT32
{
    ZIRK_SPEAKERMODE_DEFAULT = 0, /* the speaker mode of the system */
    /* Channels that belong to no particular speaker: channel n of a sound is played on channel n of the output. A mixer
       in this mode ignores pans and speaker levels: use ChannelControl::setMixMatrix. */
    ZIRK_SPEAKERMODE_RAW = 1,
    ZIRK_SPEAKERMODE_MONO = 2,
    ZIRK_SPEAKERMODE_STEREO = 3,
    ZIRK_SPEAKERMODE_QUAD = 4,     /* 4 channels, without centre and low frequency */
    ZIRK_SPEAKERMODE_SURROUND = 5, /* 5 channels, without low frequency */
    ZIRK_SPEAKERMODE_5POINT1 = 6,
    ZIRK_SPEAKERMODE_7POINT1 = 7,
    ZIRK_SPEAKERMODE_7POINT1POINT4 = 8,
    ZIRK_SPEAKERMODE_MAX = 9
} ZIRK_SPEAKERMODE;

/* A speaker. In a speaker mask, each speaker has the bit of its number. */
typedef enum ZIRK_SPEAKER ZIRK_INT32
{
    ZIRK_SPEAKER_NONE = -1,
    ZIRK_SPEAKER_FRONT_LEFT = 0,
    ZIRK_SPEAKER_FRONT_RIGHT = 1,
    ZIRK_SPEAKER_FRONT_CENTER = 2,
    ZIRK_SPEAKER_LOW_FREQUENCY = 3,
    ZIRK_SPEAKER_SURROUND_LEFT = 4,
    ZIRK_SPEAKER_SURROUND_RIGHT = 5,
    ZIRK_SPEAKER_BACK_LEFT = 6,
    ZIRK_SPEAKER_BACK_RIGHT = 7,
    ZIRK_SPEAKER_TOP_FRONT_LEFT = 8,
    ZIRK_SPEAKER_TOP_FRONT_RIGHT = 9,
    ZIRK_SPEAKER_TOP_BACK_LEFT = 10,
    ZIRK_SPEAKER_TOP_BACK_RIGHT = 11,
    ZIRK_SPEAKER_MAX = 12
} ZIRK_SPEAKER;

/* Where the mixed sound goes: see System::setOutput. */
typedef enum ZIRK_OUTPUTTYPE ZIRK_INT32
{
    ZIRK_OUTPUTTYPE_AUTODETECT = 0, /* the default device of the operating system */
    ZIRK_OUTPUTTYPE_PLUGIN = 1,     /* the first output that you registered or loaded */
    ZIRK_OUTPUTTYPE_NOSOUND = 2,    /* mixes in real time, but plays nothing */
    /* Writes the mix to a WAV file, in real time. The file is complete after System::close. System::setDriver chooses
       the sample format of the file; driver 0 is 16 bits. The driver data of System::init is the name of the file.
       Without it, or if you choose this output or another driver after init, the file is "zirkoutput.wav". */
    ZIRK_OUTPUTTYPE_WAVWRITER = 3,
    /* Mixes one block (System::setDSPBufferSize) in each System::update, not in real time, and plays nothing. */
    ZIRK_OUTPUTTYPE_NOSOUND_NRT = 4,
    /* Mixes one block in each System::update, not in real time, and writes it to a WAV file. */
    ZIRK_OUTPUTTYPE_WAVWRITER_NRT = 5,
    ZIRK_OUTPUTTYPE_WASAPI = 6,   /* whatever the name says: AUTODETECT chooses this output on every system */
    ZIRK_OUTPUTTYPE_WINSONIC = 17 /* surround, and objects that the device places (ZIRK_DSP_TYPE_OBJECTPAN) */
} ZIRK_OUTPUTTYPE;

/* The kinds of ports: additional outputs of a device, for System::attachChannelGroupToPort. The output decides which
   kinds exist, and how they sound. Among the built-in outputs, only ZIRK_OUTPUTTYPE_WINSONIC has ports: MUSIC and
   PASSTHROUGH. Both play in stereo, and are not placed in space. */
typedef enum ZIRK_PORT_TYPE ZIRK_INT32
{
    ZIRK_PORT_TYPE_MUSIC = 0,           /* background music */
    ZIRK_PORT_TYPE_COPYRIGHT_MUSIC = 1, /* music that players must not record or broadcast */
    ZIRK_PORT_TYPE_VOICE = 2,           /* voice chat */
    ZIRK_PORT_TYPE_CONTROLLER = 3,      /* the speaker of a game controller */
    ZIRK_PORT_TYPE_PERSONAL = 4,        /* a device that only one player hears, such as a headset */
    ZIRK_PORT_TYPE_VIBRATION = 5,       /* the vibration of a game controller */
    ZIRK_PORT_TYPE_PASSTHROUGH = 7      /* sound that the device plays without changing it */
} ZIRK_PORT_TYPE;

/* The built-in DSP units, for System::createDSPByType. zirk_units.h describes them. */
typedef enum ZIRK_DSP_TYPE ZIRK_INT32
{
    ZIRK_DSP_TYPE_UNKNOWN = 0, /* a unit of a plugin */
    ZIRK_DSP_TYPE_MIXER = 1,   /* only adds up its inputs; has no parameters */
    ZIRK_DSP_TYPE_OSCILLATOR = 2,
    ZIRK_DSP_TYPE_LOWPASS = 3,
    ZIRK_DSP_TYPE_ITLOWPASS = 4,
    ZIRK_DSP_TYPE_HIGHPASS = 5,
    ZIRK_DSP_TYPE_ECHO = 6,
    ZIRK_DSP_TYPE_FADER = 7,
    ZIRK_DSP_TYPE_FLANGE = 8,
    ZIRK_DSP_TYPE_DISTORTION = 9,
    ZIRK_DSP_TYPE_NORMALIZE = 10,
    ZIRK_DSP_TYPE_LIMITER = 11,
    ZIRK_DSP_TYPE_PARAMEQ = 12,
    ZIRK_DSP_TYPE_PITCHSHIFT = 13,
    ZIRK_DSP_TYPE_CHORUS = 14,
    ZIRK_DSP_TYPE_ITECHO = 15,
    ZIRK_DSP_TYPE_COMPRESSOR = 16,
    ZIRK_DSP_TYPE_SFXREVERB = 17,
    ZIRK_DSP_TYPE_LOWPASS_SIMPLE = 18,
    ZIRK_DSP_TYPE_DELAY = 19,
    ZIRK_DSP_TYPE_TREMOLO = 20,
    ZIRK_DSP_TYPE_SEND = 21,
    ZIRK_DSP_TYPE_RETURN = 22,
    ZIRK_DSP_TYPE_HIGHPASS_SIMPLE = 23,
    ZIRK_DSP_TYPE_PAN = 24,
    ZIRK_DSP_TYPE_THREE_EQ = 25,
    ZIRK_DSP_TYPE_FFT = 26,
    ZIRK_DSP_TYPE_LOUDNESS_METER = 27,
    ZIRK_DSP_TYPE_CONVOLUTIONREVERB = 28,
    ZIRK_DSP_TYPE_CHANNELMIX = 29,
    ZIRK_DSP_TYPE_TRANSCEIVER = 30,
    ZIRK_DSP_TYPE_OBJECTPAN = 31,
    ZIRK_DSP_TYPE_MULTIBAND_EQ = 32,
    ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS = 33,
    ZIRK_DSP_TYPE_MAX = 34
} ZIRK_DSP_TYPE;

/* The sound of a room. Values out of range become the nearest valid one. */
typedef struct ZIRK_REVERB_PROPERTIES
{
    float DecayTime;         /* how long the reverb takes to fade away: 100 to 20000 ms */
    float EarlyDelay;        /* delay of the first reflections: 0 to 300 ms */
    float LateDelay;         /* delay from the first reflections to the late reverb: 0 to 100 ms */
    float HFReference;       /* frequency above which HFDecayRatio applies: 20 to 20000 Hz */
    float HFDecayRatio;      /* decay time of high frequencies: 10 to 100 % of DecayTime */
    float Diffusion;         /* how much the echoes blur into each other: 0 to 100 % */
    float Density;           /* how many resonances the room has: 0 (few, sounds metallic) to 100 % */
    float LowShelfFrequency; /* frequency below which LowShelfGain applies: 20 to 1000 Hz */
    float LowShelfGain;      /* gain of the low frequencies: -36 to 12 dB */
    float HighCut;           /* frequency above which the reverb is cut off: 20 to 20000 Hz */
    float EarlyLateMix;      /* 0 (only first reflections) to 100 % (only late reverb) */
    float WetLevel;          /* volume of the whole reverb: -80 to 20 dB */
} ZIRK_REVERB_PROPERTIES;

/* Settings that few games need. To change some, clear the record, set cbSize, call System::getAdvancedSettings, change
   the fields, and call System::setAdvancedSettings. The max...Codecs fields, maxSpatialObjects, DSPBufferPoolSize,
   profilePort and randomSeed take effect at the next System::init. */
typedef struct ZIRK_ADVANCEDSETTINGS
{
    int cbSize; /* sizeof(ZIRK_ADVANCEDSETTINGS) */
    /* How many sounds with ZIRK_CREATECOMPRESSEDSAMPLE can play at the same time, for each format. 0: up to 32. The
       memory for them is then only allocated when the first such sound is loaded. */
    int maxMPEGCodecs;
    int maxADPCMCodecs; /* IMA ADPCM in files */
    int maxXMACodecs;   /* no codec built in */
    int maxVorbisCodecs;
    int maxAT9Codecs;      /* no codec built in */
    int maxZADPCMCodecs;   /* ADPCM in sample banks */
    int maxOpusCodecs;     /* no codec built in */
    int ASIONumChannels;   /* no effect */
    void *ASIOChannelList; /* no effect */
    int *ASIOSpeakerList;  /* no effect */
    float vol0virtualvol;  /* with ZIRK_INIT_VOL0_VIRTUAL: channels up to this volume count as silent; 0 by default */
    /* How much sound a stream decodes ahead: 1 to 30000 ms, 400 by default. If this is too short for the mixer, more is
       decoded: see ZIRK_CREATESOUNDEXINFO::decodebuffersize. */
    unsigned int defaultDecodeBufferSize;
    unsigned short profilePort;       /* port for tools (ZIRK_INIT_PROFILE_ENABLE); 0 = 9264 */
    unsigned int geometryMaxFadeTime; /* how long a change of occlusion by walls takes, in ms; 0 = 500 */
    float distanceFilterCenterFreq; /* centre of ChannelControl::set3DDistanceFilter: 10 to 22050 Hz, 1500 by default */
    int reverb3Dinstance;           /* the reverb that Reverb3D zones use: 0 to 3 */
    int DSPBufferPoolSize;          /* how many buffers the mixer allocates at a time, 8 by default */
    /* The interpolation for sounds whose rate is not the mixer's: 1 = none, 2 = linear (default), 3 = cubic, 4 = spline
       (the best).
       Even spline makes high frequencies softer: in a mixer at 48000 Hz, a file at 44100 Hz loses 0.04 dB at 8000 Hz
       and 1.4 dB at 16000 Hz. Sounds that must be exact need the mixer's rate. */
    int resamplerMethod;
    /* The start value of all random choices, such as the order of shuffled playlists, 0 by default. With the same
       value, each run makes the same choices. For different choices in each run, set the current time, for example. */
    unsigned int randomSeed;
    int maxConvolutionThreads; /* threads for convolution reverbs, the mixer's included: 1 to 3, 3 by default */
    int maxSpatialObjects;     /* objects that the spatial output places; 0 = as many as the device can, -1 = none */
    int reserved;
} ZIRK_ADVANCEDSETTINGS;

/* How much processor time the parts of the engine use, in percent of one processor. */
typedef struct ZIRK_CPU_USAGE
{
    float dsp;          /* the mixer */
    float stream;       /* decoding streams */
    float geometry;     /* occlusion by walls */
    float update;       /* System::update */
    float convolution1; /* the first thread that helps the mixer with convolution reverbs */
    float convolution2; /* the second thread that helps the mixer with convolution reverbs */
} ZIRK_CPU_USAGE;

/* Your own rolloff, for System::set3DRolloffCallback: returns the gain of a channel or group at a distance, 0 to 1. */
typedef float (*ZIRK_3D_ROLLOFF_CALLBACK)(ZIRK_CHANNELCONTROL *channelcontrol, float distance);

/* Options of System::init, combined with |. */
typedef unsigned int ZIRK_INITFLAGS;
#define ZIRK_INIT_NORMAL 0x00000000
#define ZIRK_INIT_STREAM_FROM_UPDATE 0x00000001 /* System::update decodes the streams: there is no stream thread */
#define ZIRK_INIT_3D_RIGHTHANDED 0x00000004     /* z points backward */
#define ZIRK_INIT_CLIP_OUTPUT 0x00000008        /* clip the mix to -1..1, also for devices that take floats */
/* Gives each channel a low-pass filter, which setLowPassGain and occlusion use. */
#define ZIRK_INIT_CHANNEL_LOWPASS 0x00000100
#define ZIRK_INIT_CHANNEL_DISTANCEFILTER 0x00000200 /* gives each channel the filter of set3DDistanceFilter */
#define ZIRK_INIT_PROFILE_ENABLE 0x00010000         /* let tools connect, and measure the time of each DSP unit */
#define ZIRK_INIT_VOL0_VIRTUAL 0x00020000           /* silent channels become virtual; see vol0virtualvol */
#define ZIRK_INIT_GEOMETRY_STRONGEST 0x00040000     /* if several walls occlude a sound, only the strongest counts */
/* Sounds get no locks: never use the same Sound on two threads at the same time. */
#define ZIRK_INIT_NO_SOUND_LOCK 0x00100000
#define ZIRK_INIT_METER_ALL 0x00200000       /* measure the output level of every DSP unit; includes PROFILE_ENABLE */
#define ZIRK_INIT_MEMORY_TRACKING 0x00400000 /* count memory by object, for the statistics of the event runtime */
/* Lets tools on other machines connect, not only those on this one. Needs ZIRK_INIT_PROFILE_ENABLE.
   Note: there is no password. Whoever reaches the port hears the mix, can read every file that the game can read, and
   can change what plays. Only use this for development, in a network that you trust. */
#define ZIRK_INIT_PROFILE_ALL_ADDRESSES 0x00800000

/* How a sound is opened and played: flags, combined with |. Some exclude each other: use at most one ZIRK_LOOP_* flag,
   one ZIRK_CREATE* flag, either ZIRK_2D or ZIRK_3D, and one ZIRK_3D_ROLLOFF_* flag. */
typedef unsigned int ZIRK_MODE;
#define ZIRK_DEFAULT 0x00000000  /* a 2D sound, decoded into memory; it only loops if its file contains a loop */
#define ZIRK_LOOP_OFF 0x00000001 /* play once, even if the file contains a loop, as many WAV files do */
/* Loops from the end back to the start, or between the loop points.
   WAV, AIFF, FLAC and Ogg files loop without a gap. MP3 files have a gap, because encoders add silence at both ends. */
#define ZIRK_LOOP_NORMAL 0x00000002
/* Plays forward and backward in turn. A loop count of 0 plays the sound once, any other count repeats it forever. Only
   works for sounds that are decoded into memory; other sounds play once. */
#define ZIRK_LOOP_BIDIRECTIONAL 0x00000004
#define ZIRK_2D 0x00000008           /* not placed in the 3D world */
#define ZIRK_3D 0x00000010           /* placed in the 3D world by its position */
#define ZIRK_CREATESTREAM 0x00000080 /* decode from the file while the sound plays */
#define ZIRK_CREATESAMPLE 0x00000100 /* decode the whole file into memory */
/* Loads the compressed file into memory, and decodes it while it plays. Works for MPEG, IMA ADPCM and sample banks.
   Other formats, such as Ogg and FLAC, are decoded into memory. */
#define ZIRK_CREATECOMPRESSEDSAMPLE 0x00000200
/* The sound has no file: your callback ZIRK_CREATESOUNDEXINFO::pcmreadcallback makes the samples. Without a callback,
   the sound is empty: record into it, or fill it with Sound::lock. Set format, defaultfrequency, numchannels and
   length. */
#define ZIRK_OPENUSER 0x00000400
/* The sound is a file in memory: pass its address in place of the file name, and its size in
   ZIRK_CREATESOUNDEXINFO::length. A stream reads it while it plays, so keep the memory until you release the sound. */
#define ZIRK_OPENMEMORY 0x00000800
/* The file has no header. Set format, defaultfrequency and numchannels in ZIRK_CREATESOUNDEXINFO. 8-bit samples are
   read as unsigned. */
#define ZIRK_OPENRAW 0x00001000
#define ZIRK_OPENONLY 0x00002000 /* don't decode anything yet: you do it with Sound::readData and seekData */
/* Finds the exact length while opening, which may take a while. Without this flag:
   - the length of an MPEG file is often an estimate. After a loop, the position of its stream is an estimate, too;
   - streams of music modules have no end and play forever. */
#define ZIRK_ACCURATE_LENGTH 0x00004000
#define ZIRK_MPEG_SEARCH 0x00008000 /* look for the first MPEG frame in the whole file */
#define ZIRK_NONBLOCKING 0x00010000 /* open in the background: see Sound::getOpenState */
/* When you play the sound again, the channels that already play it are cut off, without a fade. */
#define ZIRK_ONE_AT_A_TIME 0x00020000
#define ZIRK_3D_HEADRELATIVE 0x00040000           /* positions are relative to the listener */
#define ZIRK_3D_WORLDRELATIVE 0x00080000          /* positions are in the world, the default */
#define ZIRK_3D_ROLLOFF_INVERSE 0x00100000        /* volume = minimum distance / distance, the default */
#define ZIRK_3D_ROLLOFF_LINEAR 0x00200000         /* volume 1 at the minimum distance, 0 at the maximum */
#define ZIRK_3D_ROLLOFF_LINEARSQUARE 0x00400000   /* the square of ZIRK_3D_ROLLOFF_LINEAR */
#define ZIRK_3D_ROLLOFF_INVERSETAPERED 0x00800000 /* inverse near the sound, linear square towards the maximum */
#define ZIRK_NO_TAGS 0x02000000                   /* don't read tags: opens faster */
#define ZIRK_3D_ROLLOFF_CUSTOM 0x04000000         /* the curve of set3DCustomRolloff */
#define ZIRK_NO_NAME 0x08000000                   /* don't store the name: saves memory */
/* Like ZIRK_OPENMEMORY, but plays the data in place, without a copy: keep the memory until the sound is released.
   Unless the sound is a stream, the data must be PCM with more than 8 bits, or compressed and opened with
   ZIRK_CREATECOMPRESSEDSAMPLE: otherwise the call fails with ZIRK_ERR_POINT_NEEDS_PCM. */
#define ZIRK_OPENMEMORY_POINT 0x10000000
#define ZIRK_3D_IGNOREGEOMETRY 0x40000000 /* walls don't occlude the sound */

/* The unit of a position or length. */
typedef unsigned int ZIRK_TIMEUNIT;
#define ZIRK_TIMEUNIT_MS 0x00000001          /* milliseconds */
#define ZIRK_TIMEUNIT_PCM 0x00000002         /* samples of one channel (frames): 48000 in a second at 48000 Hz */
#define ZIRK_TIMEUNIT_PCMBYTES 0x00000004    /* bytes of the decoded sound */
#define ZIRK_TIMEUNIT_RAWBYTES 0x00000008    /* bytes of the sound data in the file */
#define ZIRK_TIMEUNIT_PCMFRACTION 0x00000010 /* how far the position is past a sample, in 1/2^32 of a sample */
/* Music modules: place in the order list. Like the row, it is up to 0.4 s ahead of what is heard. After a seek, the
   song has the tempo of its beginning, and its position in ms counts from 0. S3M modules with ZIRK_ACCURATE_LENGTH have
   the tempo and the position of that place instead. */
#define ZIRK_TIMEUNIT_ORDER 0x00000100
#define ZIRK_TIMEUNIT_ROW 0x00000200     /* music modules: row in the pattern; can't be set */
#define ZIRK_TIMEUNIT_PATTERN 0x00000400 /* music modules: number of the pattern; can't be set */

/* The file format that a sound came from. */
typedef enum ZIRK_SOUND_TYPE ZIRK_INT32
{
    ZIRK_SOUND_TYPE_UNKNOWN = 0, /* a format of a plugin */
    ZIRK_SOUND_TYPE_AIFF = 1,
    ZIRK_SOUND_TYPE_ASF = 2, /* no codec built in */
    ZIRK_SOUND_TYPE_DLS = 3,
    ZIRK_SOUND_TYPE_FLAC = 4,
    ZIRK_SOUND_TYPE_QPK = 5, /* a sample bank */
    ZIRK_SOUND_TYPE_IT = 6,
    ZIRK_SOUND_TYPE_MIDI = 7,
    ZIRK_SOUND_TYPE_MOD = 8,
    ZIRK_SOUND_TYPE_MPEG = 9,
    ZIRK_SOUND_TYPE_OGGVORBIS = 10,
    ZIRK_SOUND_TYPE_PLAYLIST = 11, /* can't be played: its entries are tags */
    ZIRK_SOUND_TYPE_RAW = 12,
    ZIRK_SOUND_TYPE_S3M = 13,
    ZIRK_SOUND_TYPE_USER = 14,
    ZIRK_SOUND_TYPE_WAV = 15,
    ZIRK_SOUND_TYPE_XM = 16,
    ZIRK_SOUND_TYPE_XMA = 17,    /* no codec built in */
    ZIRK_SOUND_TYPE_AT9 = 19,    /* no codec built in */
    ZIRK_SOUND_TYPE_VORBIS = 20, /* Vorbis in a sample bank */
    ZIRK_SOUND_TYPE_ZADPCM = 23, /* ADPCM in a sample bank */
    ZIRK_SOUND_TYPE_TAGS = 1000  /* the engine's tag reader; no sound has this type */
} ZIRK_SOUND_TYPE;

/* How far a sound has opened in the background, or what a stream is doing: see Sound::getOpenState. */
typedef enum ZIRK_OPENSTATE ZIRK_INT32
{
    ZIRK_OPENSTATE_READY = 0,       /* the sound can be played */
    ZIRK_OPENSTATE_LOADING = 1,     /* the sound is opening */
    ZIRK_OPENSTATE_ERROR = 2,       /* opening or reading failed; Sound::getOpenState returns the reason */
    ZIRK_OPENSTATE_CONNECTING = 3,  /* the sound connects to a server */
    ZIRK_OPENSTATE_BUFFERING = 4,   /* the sound waits for data from a server */
    ZIRK_OPENSTATE_SWITCHING = 5,   /* a stream switches to another subsound */
    ZIRK_OPENSTATE_PLAYING = 6,     /* the sound is in use: releasing it now would have to wait */
    ZIRK_OPENSTATE_SETPOSITION = 7, /* a stream seeks */
    ZIRK_OPENSTATE_MAX = 8
} ZIRK_OPENSTATE;

/* What happens when you play a sound while its sound group is full. */
typedef enum ZIRK_SOUNDGROUP_BEHAVIOR ZIRK_INT32
{
    ZIRK_SOUNDGROUP_BEHAVIOR_FAIL = 0, /* System::playSound fails with ZIRK_ERR_GROUP_FULL */
    /* The sound plays silently until there is room, and then fades in (SoundGroup::setMuteFadeSpeed). */
    ZIRK_SOUNDGROUP_BEHAVIOR_MUTE = 1,
    ZIRK_SOUNDGROUP_BEHAVIOR_STEAL_LOWEST = 2, /* the softest channel of the group fades out and stops */
    ZIRK_SOUNDGROUP_BEHAVIOR_MAX = 3
} ZIRK_SOUNDGROUP_BEHAVIOR;

/* The order of the channels in the data of a sound, where it differs from the order of ZIRK_SPEAKERMODE. */
typedef enum ZIRK_CHANNELORDER ZIRK_INT32
{
    ZIRK_CHANNELORDER_DEFAULT = 0,    /* the order of the file format */
    ZIRK_CHANNELORDER_WAV = 1,        /* 7.1: the back pair comes before the surround pair, as in WAV files */
    ZIRK_CHANNELORDER_CENTER_LAST = 5 /* 5.1 and 7.1: the surround pair comes before centre and low frequency */
} ZIRK_CHANNELORDER;

/* Where a tag comes from. */
typedef enum ZIRK_TAGTYPE ZIRK_INT32
{
    ZIRK_TAGTYPE_UNKNOWN = 0,
    ZIRK_TAGTYPE_ID3V1 = 1,
    ZIRK_TAGTYPE_ID3V2 = 2,
    ZIRK_TAGTYPE_VORBISCOMMENT = 3,
    ZIRK_TAGTYPE_ICY = 4, /* a network stream */
    ZIRK_TAGTYPE_ICECAST = 5,
    ZIRK_TAGTYPE_MIDI = 7,
    ZIRK_TAGTYPE_PLAYLIST = 8, /* an entry of a playlist */
    ZIRK_TAGTYPE_ENGINE = 9    /* a message of the engine, such as a changed sample rate */
} ZIRK_TAGTYPE;

/* The type of the data of a tag. */
typedef enum ZIRK_TAGDATATYPE ZIRK_INT32
{
    ZIRK_TAGDATATYPE_BINARY = 0,
    ZIRK_TAGDATATYPE_INT = 1,     /* 32 bits */
    ZIRK_TAGDATATYPE_FLOAT = 2,   /* 32 bits */
    ZIRK_TAGDATATYPE_STRING = 3,  /* text in Latin-1, but some writers use UTF-8 */
    ZIRK_TAGDATATYPE_UTF16 = 4,   /* text that begins with a byte-order mark */
    ZIRK_TAGDATATYPE_UTF16BE = 5, /* text, highest byte first */
    ZIRK_TAGDATATYPE_UTF8 = 6
} ZIRK_TAGDATATYPE;

/* A tag: text or data in a file or stream that describes it, such as the title. The pointers are valid until you ask
   for the same tag again or release the sound, even if a stream changes the tag in the meantime. */
typedef struct ZIRK_TAG
{
    ZIRK_TAGTYPE type;
    ZIRK_TAGDATATYPE datatype;
    char *name;
    void *data;           /* text ends with a terminator */
    unsigned int datalen; /* in bytes, with the terminator, which may have several bytes */
    bool updated;         /* whether the tag was new or changed since the last Sound::getTag */
} ZIRK_TAG;

/* A sync point: a mark in a sound. See Sound::getSyncPoint. */
typedef struct ZIRK_SYNCPOINT ZIRK_SYNCPOINT;

/* Your own file functions, for System::setFileSystem and ZIRK_CREATESOUNDEXINFO. `handle`: what your open function
   returned. `userdata`: ZIRK_CREATESOUNDEXINFO::fileuserdata.
   Note: if you call the engine inside one of these functions, the call waits at most 0.2 s for other threads, because
   they may be waiting for this very file. After this time, the call fails with ZIRK_ERR_WRONG_THREAD. */

typedef struct ZIRK_ASYNCREADINFO ZIRK_ASYNCREADINFO;
/* Opens a file. `filesize` receives its size in bytes, `handle` a pointer of your own for the other functions. Return
   ZIRK_ERR_FILE_MISSING if the file does not exist. */
typedef ZIRK_RESULT (*ZIRK_FILE_OPEN_CALLBACK)(const char *name, unsigned int *filesize, void **handle, void *userdata);
/* Closes a file. */
typedef ZIRK_RESULT (*ZIRK_FILE_CLOSE_CALLBACK)(void *handle, void *userdata);
/* Reads `sizebytes` bytes into `buffer`. Return ZIRK_ERR_FILE_EOF if fewer bytes were left. Return
   ZIRK_ERR_MEDIA_EJECTED if there is no data now: a stream is then silent, and continues later. Any other failure ends
   the stream. */
typedef ZIRK_RESULT (*ZIRK_FILE_READ_CALLBACK)(void *handle, void *buffer, unsigned int sizebytes,
                                               unsigned int *bytesread, void *userdata);
/* Sets where the next read begins. `position`: in bytes from the start of the file. */
typedef ZIRK_RESULT (*ZIRK_FILE_SEEK_CALLBACK)(void *handle, unsigned int position, void *userdata);
/* Starts a read and returns immediately. Call `info->done` when the read has ended, from any thread. */
typedef ZIRK_RESULT (*ZIRK_FILE_ASYNCREAD_CALLBACK)(ZIRK_ASYNCREADINFO *info, void *userdata);
/* Cancels a read. The engine frees `info` when this function returns. So return only after you have called
   `info->done`, or when you are sure that you will never call it. */
typedef ZIRK_RESULT (*ZIRK_FILE_ASYNCCANCEL_CALLBACK)(ZIRK_ASYNCREADINFO *info, void *userdata);
/* Tells the engine that a read has ended. `result`: as described at ZIRK_FILE_READ_CALLBACK. */
typedef void (*ZIRK_FILE_ASYNCDONE_CALLBACK)(ZIRK_ASYNCREADINFO *info, ZIRK_RESULT result);

/* One read for ZIRK_FILE_ASYNCREAD_CALLBACK. */
struct ZIRK_ASYNCREADINFO
{
    void *handle;
    unsigned int offset; /* where to read in the file, in bytes */
    unsigned int sizebytes;
    /* A higher number is more urgent. 100: a stream is about to run out of data; 50: read ahead; 0: all other reads,
       for which a thread waits. */
    int priority;
    void *userdata;                    /* for your own use, null at the start */
    void *buffer;                      /* fill this with the data */
    unsigned int bytesread;            /* set this to the number of bytes that you read */
    ZIRK_FILE_ASYNCDONE_CALLBACK done; /* call this when the read has ended */
};

/* Makes the samples of a sound that has no file (ZIRK_OPENUSER). For a sound that has a file, receives the samples
   after they were decoded. `data` has `datalen` bytes.
   If you have no samples yet, write silence: any failure ends a stream permanently. To end the sound, return
   ZIRK_ERR_FILE_EOF. Everything that you wrote in earlier calls is still heard, but not what you write in this one. So
   fill up your last samples with silence, and return ZIRK_ERR_FILE_EOF in the next call.
   For a stream, this runs on a thread of the engine, but not while its channel is paused or virtual. So if the samples
   come from a live source, such as voice chat, drop those that have become too old when the calls resume.
   Note: a thread that creates, plays, seeks, stops or releases the sound waits until this function returns. If this
   function takes a lock, do not hold that lock while you create, play, seek, stop or release the sound.
   Note: of the engine's functions, only call Sound::getUserData, getFormat and getDefaults here. Others may never
   return. */
typedef ZIRK_RESULT (*ZIRK_SOUND_PCMREAD_CALLBACK)(ZIRK_SOUND *sound, void *data, unsigned int datalen);
/* Tells you at which position the next samples that you make must begin. Called for the start of the sound, and for
   each Channel::setPosition. `position`: in the unit `postype`.
   Note: this is not called when a stream loops; the engine just asks for more samples. So start again from the
   beginning yourself. Loop points have no effect. */
typedef ZIRK_RESULT (*ZIRK_SOUND_PCMSETPOS_CALLBACK)(ZIRK_SOUND *sound, int subsound, unsigned int position,
                                                     ZIRK_TIMEUNIT postype);
/* Called when a sound has ended its work in the background: it has opened or could not be opened, or a stream has
   reached another position or another subsound. `result`: ZIRK_OK, or why this failed. Functions of the engine that
   would have to wait for a lock fail with ZIRK_ERR_WRONG_THREAD here. */
typedef ZIRK_RESULT (*ZIRK_SOUND_NONBLOCK_CALLBACK)(ZIRK_SOUND *sound, ZIRK_RESULT result);

/* More information for System::createSound. Clear the record, and set cbsize and the fields that you need. The default
   of each field is 0. */
typedef struct ZIRK_CREATESOUNDEXINFO
{
    int cbsize; /* sizeof(ZIRK_CREATESOUNDEXINFO) */
    /* The length of the data in bytes. Required for a sound in memory and for ZIRK_OPENUSER; for a file, how much of it
       to read. */
    unsigned int length;
    unsigned int fileoffset; /* where the sound begins in a larger file, in bytes */
    /* ZIRK_OPENUSER and ZIRK_OPENRAW require numchannels, defaultfrequency and format. */
    int numchannels;
    int defaultfrequency; /* in Hz */
    ZIRK_SOUND_FORMAT format;
    /* How many samples a stream decodes ahead; 0: the time in ZIRK_ADVANCEDSETTINGS::defaultDecodeBufferSize. If this
       is shorter than two mixer blocks or 20 ms, the engine decodes more. With ZIRK_OPENUSER, the engine asks
       `pcmreadcallback` for this many samples at a time. */
    unsigned int decodebuffersize;
    int initialsubsound; /* the subsound with which a stream begins */
    /* ZIRK_OPENUSER: the number of subsounds. For a file, the largest number of subsounds to load; 0: all. */
    int numsubsounds;
    /* Unless the sound is a stream: the subsounds to load, by their index. Sound::getSubSound returns null for the
       others. */
    int *inclusionlist;
    int inclusionlistnum; /* number of entries in inclusionlist */
    ZIRK_SOUND_PCMREAD_CALLBACK pcmreadcallback;
    ZIRK_SOUND_PCMSETPOS_CALLBACK pcmsetposcallback;
    ZIRK_SOUND_NONBLOCK_CALLBACK nonblockcallback;
    /* The instruments of a MIDI file: the file name of a DLS bank. Without a name, the bank that comes with Windows is
       used. Linux has none, so there the MIDI file fails to open: ZIRK_ERR_PLUGIN_NEEDS_RESOURCE. */
    const char *dlsname;
    const char *encryptionkey; /* the key of an encrypted sample bank */
    int maxpolyphony;          /* music modules and MIDI files: how many notes can play at the same time; 0: 64 */
    void *userdata;            /* for Sound::getUserData */
    ZIRK_SOUND_TYPE suggestedsoundtype; /* the file format to try first */
    /* Your own file functions, for this sound only: see System::setFileSystem. */
    ZIRK_FILE_OPEN_CALLBACK useropen;
    ZIRK_FILE_CLOSE_CALLBACK userclose;
    ZIRK_FILE_READ_CALLBACK userread;
    ZIRK_FILE_SEEK_CALLBACK userseek;
    ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread;
    ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel;
    void *fileuserdata; /* the `userdata` of your file functions */
    /* How many bytes are read at a time; 0: the value of System::setFileSystem, 0xFFFFFFFF: without a buffer. */
    unsigned int fileblocksize;
    ZIRK_CHANNELORDER channelorder;     /* the order of the channels in the data; 0: that of the file format */
    ZIRK_SOUNDGROUP *initialsoundgroup; /* null: the master sound group */
    unsigned int initialseekposition;   /* where a stream starts; a position after the end of the sound wraps around */
    ZIRK_TIMEUNIT initialseekpostype;   /* the unit of initialseekposition */
    int ignoresetfilesystem;            /* not 0: read this sound from the disk, despite System::setFileSystem */
    unsigned int audioqueuepolicy;      /* no effect */
    /* MIDI files: notes start and change in steps of this many frames. Shorter steps are more exact. 0: 512. */
    unsigned int minmidigranularity;
    int asyncthreadindex; /* the background thread that opens the sound: 0 to 4 */
    /* Points to a variable of yours, or null. Before the call, it contains the GUID of the sample bank if you know it,
       otherwise zeros: if a bank with this GUID is already open, its headers are not read again. Afterwards, it
       contains the GUID of the bank that was opened. Keep the variable until the sound is open. */
    ZIRK_GUID *samplebankguid;
} ZIRK_CREATESOUNDEXINFO;

/* Whether a callback comes from a channel or from a group. */
typedef enum ZIRK_CHANNELCONTROL_TYPE ZIRK_INT32
{
    ZIRK_CHANNELCONTROL_CHANNEL = 0,
    ZIRK_CHANNELCONTROL_CHANNELGROUP = 1
} ZIRK_CHANNELCONTROL_TYPE;

/* What a channel or group tells its callback. */
typedef enum ZIRK_CHANNELCONTROL_CALLBACK_TYPE ZIRK_INT32
{
    /* The channel has stopped. Its handle is only valid during this call.
       Note: a sound that you start here is heard one or two blocks later. To continue without a gap, start the next
       sound earlier, and time it with ChannelControl::setDelay. */
    ZIRK_CHANNELCONTROL_CALLBACK_END = 0,
    /* The channel becomes virtual (commanddata1: 1), or is mixed again (commanddata1: 0). Before it is virtual, it
       fades out, and each update reports again that it becomes virtual. */
    ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE = 1,
    ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT = 2, /* commanddata1: the index of the sync point */
    /* The occlusion by walls was computed. commanddata1: float *direct, commanddata2: float *reverb. Both are between 0
       (nothing is lost) and 1 (everything). You can change them. */
    ZIRK_CHANNELCONTROL_CALLBACK_OCCLUSION = 3
} ZIRK_CHANNELCONTROL_CALLBACK_TYPE;

/* The callback of ChannelControl::setCallback. It runs inside the call that causes it, most often System::update.
   Callbacks are never nested. If you stop a channel in a callback, or play a new sound that takes the place of a
   channel, the callback for the end of this channel comes afterwards, at the latest in the next update. */
typedef ZIRK_RESULT (*ZIRK_CHANNELCONTROL_CALLBACK)(ZIRK_CHANNELCONTROL *channelcontrol,
                                                    ZIRK_CHANNELCONTROL_TYPE controltype,
                                                    ZIRK_CHANNELCONTROL_CALLBACK_TYPE callbacktype, void *commanddata1,
                                                    void *commanddata2);

/* Places in the chain of DSP units of a channel or group, for functions that take an index. The sound enters the chain
   at its tail, and leaves it at its head. */
#define ZIRK_CHANNELCONTROL_DSP_HEAD (-1)  /* the last unit, before the parent group */
#define ZIRK_CHANNELCONTROL_DSP_FADER (-2) /* the unit that applies volume and fades */
#define ZIRK_CHANNELCONTROL_DSP_TAIL (-3)  /* the first unit, right after the sound */

/* The state of a recording device: see System::getRecordDriverInfo. */
#define ZIRK_RECORD_DRIVER_CONNECTED 0x00000001
#define ZIRK_RECORD_DRIVER_DEFAULT 0x00000002

/* The port index for ports that have no number. */
#define ZIRK_PORT_INDEX_NONE 0xFFFFFFFFFFFFFFFFull

/* The kinds of plugins. */
typedef enum ZIRK_PLUGINTYPE ZIRK_INT32
{
    ZIRK_PLUGINTYPE_OUTPUT = 0,
    ZIRK_PLUGINTYPE_CODEC = 1,
    ZIRK_PLUGINTYPE_DSP = 2,
    ZIRK_PLUGINTYPE_MAX = 3 /* ends a list of plugins */
} ZIRK_PLUGINTYPE;

/* An entry of the list that a plugin library returns from its function ZIRKGetPluginDescriptionList. `description` is a
   ZIRK_OUTPUT_DESCRIPTION, ZIRK_CODEC_DESCRIPTION or ZIRK_DSP_DESCRIPTION. The last entry has the type
   ZIRK_PLUGINTYPE_MAX. */
typedef struct ZIRK_PLUGINLIST
{
    ZIRK_PLUGINTYPE type;
    void *description;
} ZIRK_PLUGINLIST;

/* How the sound of one DSP unit reaches another. */
typedef enum ZIRK_DSPCONNECTION_TYPE ZIRK_INT32
{
    ZIRK_DSPCONNECTION_TYPE_STANDARD = 0,       /* into the input of the unit */
    ZIRK_DSPCONNECTION_TYPE_SIDECHAIN = 1,      /* into the sidechain of the unit, not into its input */
    ZIRK_DSPCONNECTION_TYPE_SEND = 2,           /* like STANDARD, but a unit whose outputs are all sends does not run */
    ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN = 3, /* a send into the sidechain */
    ZIRK_DSPCONNECTION_TYPE_PREALLOCATED = 4,   /* DSP::addInputPreallocated sets it: don't pass it yourself */
    ZIRK_DSPCONNECTION_TYPE_MAX = 5
} ZIRK_DSPCONNECTION_TYPE;

#endif
