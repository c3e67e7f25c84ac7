/* What every header of the engine shares: results, basic records and the types of the host's callbacks. */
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

/* The version of these headers, given to ZIRK_System_Create: 0x00MMmmpp, major, minor and patch. */
#define ZIRK_VERSION 0x00020312

/* Enumerations are 32-bit integers in both languages, so that a value from outside is checked, never undefined. */
#ifdef __cplusplus
#define ZIRK_INT32 : int
#else
#define ZIRK_INT32
#endif

/* The widest sample frame that the engine handles. */
#define ZIRK_MAX_CHANNEL_WIDTH 32

/* The answer of every function. 0 is success. */
typedef enum ZIRK_RESULT ZIRK_INT32
{
    ZIRK_OK = 0,                         /* success */
    ZIRK_ERR_WRONG_TYPE = 1,             /* the object does not allow this call */
    ZIRK_ERR_NO_CHANNEL = 2,             /* no channel could be had */
    ZIRK_ERR_CHANNEL_REUSED = 3,         /* the handle's channel plays another sound now */
    ZIRK_ERR_DMA_FAILED = 4,             /* DMA failure */
    ZIRK_ERR_DSP_CONNECT = 5,            /* units could not be connected */
    ZIRK_ERR_DSP_DONTPROCESS = 6,        /* answer of a unit's query: do not process, pass the input on */
    ZIRK_ERR_DSP_WRONG_FORMAT = 7,       /* a unit or matrix has the wrong channel format */
    ZIRK_ERR_DSP_STILL_LINKED = 8,       /* the unit is still in the network */
    ZIRK_ERR_DSP_UNIT_MISSING = 9,       /* the unit is not there */
    ZIRK_ERR_DSP_SYSTEM_OWNED = 10,      /* the unit belongs to the engine */
    ZIRK_ERR_DSP_SILENCE = 11,           /* answer of a unit's query: silence, the unit may go idle */
    ZIRK_ERR_DSP_WRONG_KIND = 12,        /* not possible with this type of unit */
    ZIRK_ERR_FILE_LOAD = 13,             /* a file could not be read */
    ZIRK_ERR_SEEK_FAILED = 14,           /* the medium or format cannot seek */
    ZIRK_ERR_MEDIA_EJECTED = 15,         /* the medium was ejected */
    ZIRK_ERR_FILE_EOF = 16,              /* the end of the data */
    ZIRK_ERR_CHUNK_END = 17,             /* the end of a chunk */
    ZIRK_ERR_FILE_MISSING = 18,          /* file not found */
    ZIRK_ERR_FORMAT = 19,                /* unknown or unsupported format */
    ZIRK_ERR_VERSION_MISMATCH = 20,      /* header and library versions differ */
    ZIRK_ERR_HTTP_OTHER = 21,            /* an HTTP error */
    ZIRK_ERR_HTTP_FORBIDDEN = 22,        /* HTTP: forbidden or login needed */
    ZIRK_ERR_HTTP_PROXY_LOGIN = 23,      /* HTTP: proxy login needed */
    ZIRK_ERR_HTTP_SERVER = 24,           /* HTTP: server error */
    ZIRK_ERR_HTTP_TIMED_OUT = 25,        /* HTTP: timed out */
    ZIRK_ERR_NOT_PREPARED = 26,          /* the system was not initialised for this */
    ZIRK_ERR_AFTER_INIT = 27,            /* only allowed before System::init */
    ZIRK_ERR_INTERNAL_FAULT = 28,        /* a broken rule inside the engine; the log says more */
    ZIRK_ERR_BAD_FLOAT = 29,             /* NaN, infinite or denormal value */
    ZIRK_ERR_BAD_HANDLE = 30,            /* the handle is not valid (any more) */
    ZIRK_ERR_BAD_ARGUMENT = 31,          /* an argument is out of range or null */
    ZIRK_ERR_BAD_POSITION = 32,          /* position out of range */
    ZIRK_ERR_BAD_SPEAKER = 33,           /* speaker not in the current mode */
    ZIRK_ERR_FOREIGN_SYNCPOINT = 34,     /* the sync point belongs to another sound */
    ZIRK_ERR_WRONG_THREAD = 35,          /* not allowed on this thread */
    ZIRK_ERR_BAD_VECTORS = 36,           /* vectors are not unit length or not perpendicular */
    ZIRK_ERR_GROUP_FULL = 37,            /* the sound group is full */
    ZIRK_ERR_NO_MEMORY = 38,             /* not enough memory or resources */
    ZIRK_ERR_POINT_NEEDS_PCM = 39,       /* point memory needs PCM or a compressed sample */
    ZIRK_ERR_NOT_3D = 40,                /* the sound is not 3D */
    ZIRK_ERR_NO_HARDWARE = 41,           /* needs hardware support */
    ZIRK_ERR_NET_NO_CONNECTION = 42,     /* no connection to the host */
    ZIRK_ERR_NET_SOCKET_FAULT = 43,      /* a socket error */
    ZIRK_ERR_NET_UNRESOLVED = 44,        /* the host name is unknown */
    ZIRK_ERR_NET_PENDING = 45,           /* a non-blocking socket is still busy */
    ZIRK_ERR_NOT_YET_READY = 46,         /* the object is not ready yet */
    ZIRK_ERR_DEVICE_IN_USE = 47,         /* the device is in use */
    ZIRK_ERR_DEVICE_BUFFER = 48,         /* the device buffer could not be had */
    ZIRK_ERR_DRIVER_FAILED = 49,         /* the device driver failed */
    ZIRK_ERR_DEVICE_FORMAT = 50,         /* the device does not take the format */
    ZIRK_ERR_DEVICE_INIT = 51,           /* the device could not be initialised */
    ZIRK_ERR_NO_DEVICE = 52,             /* there is no device */
    ZIRK_ERR_PLUGIN_OTHER = 53,          /* a plugin failed, or a file has a header but no sound */
    ZIRK_ERR_PLUGIN_UNAVAILABLE = 54,    /* no such output, unit or codec */
    ZIRK_ERR_PLUGIN_NEEDS_RESOURCE = 55, /* a resource of the plugin is missing */
    ZIRK_ERR_PLUGIN_SDK = 56,            /* the plugin was built for another version */
    ZIRK_ERR_RECORD_INIT = 57,           /* the recording device could not be initialised */
    ZIRK_ERR_REVERB_OWNED_BY_GROUP = 58, /* a group owns the reverb connection */
    ZIRK_ERR_REVERB_BAD_INSTANCE = 59,   /* no such reverb instance */
    ZIRK_ERR_SUBSOUND_MISMATCH = 60,     /* has subsounds where it must not, or none where it must */
    ZIRK_ERR_SUBSOUND_TAKEN = 61,        /* the subsound has a parent already */
    ZIRK_ERR_SUBSOUND_FIXED = 62,        /* the subsound cannot be moved */
    ZIRK_ERR_TAG_MISSING = 63,           /* no such tag */
    ZIRK_ERR_CHANNEL_LIMIT = 64,         /* more channels than the system was set up for */
    ZIRK_ERR_TEXT_CUT = 65,              /* the text did not fit and was cut */
    ZIRK_ERR_NOT_BUILT = 66,             /* not implemented */
    ZIRK_ERR_NOT_INITIALISED = 67,       /* System::init was not called */
    ZIRK_ERR_NOT_SUPPORTED = 68,         /* the object has no such function */
    ZIRK_ERR_FILE_VERSION = 69,          /* file version not supported */
    ZIRK_ERR_BANK_LOADED = 70,           /* the bank is loaded already */
    ZIRK_ERR_LIVE_TAKEN = 71,            /* live update: already connected */
    ZIRK_ERR_LIVE_OUT_OF_SYNC = 72,      /* live update: out of sync */
    ZIRK_ERR_LIVE_TIMED_OUT = 73,        /* live update: timed out */
    ZIRK_ERR_NOT_FOUND = 74,             /* no such event, parameter, bus or VCA */
    ZIRK_ERR_RUNTIME_NOT_READY = 75,     /* the event runtime is not initialised */
    ZIRK_ERR_RESOURCE_NOT_LOADED = 76,   /* the resource is not loaded */
    ZIRK_ERR_BAD_STRING = 77,            /* not a valid string */
    ZIRK_ERR_ALREADY_LOCKED = 78,        /* locked already */
    ZIRK_ERR_NOT_LOCKED = 79,            /* not locked */
    ZIRK_ERR_RECORD_LOST = 80,           /* the recording device has gone */
    ZIRK_ERR_TOO_LONG = 81,              /* longer than allowed */
} ZIRK_RESULT;

/* The truth value of the flat C functions: 0 is false. Records and callbacks of plugins have `bool`, in C from
   stdbool.h. */
typedef int ZIRK_BOOL;

/* The objects that a host holds: classes in C++, opaque records in C. */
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

/* A 16-byte identifier. */
typedef struct ZIRK_GUID
{
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];
} ZIRK_GUID;

/* A point or direction in 3D space: x to the right, y up, z forward unless the system is right-handed. */
typedef struct ZIRK_VECTOR
{
    float x;
    float y;
    float z;
} ZIRK_VECTOR;

/* Where something is and how it moves: units and units per second, and two directions of length 1 at a right angle. */
typedef struct ZIRK_3D_ATTRIBUTES
{
    ZIRK_VECTOR position;
    ZIRK_VECTOR velocity;
    ZIRK_VECTOR forward;
    ZIRK_VECTOR up;
} ZIRK_3D_ATTRIBUTES;

#define ZIRK_MAX_LISTENERS 8

/* What the log may carry: the kinds of line that are wanted, and the columns that each line has. */
typedef unsigned int ZIRK_DEBUG_FLAGS;
#define ZIRK_DEBUG_LEVEL_NONE 0x00000000
#define ZIRK_DEBUG_LEVEL_ERROR 0x00000001
#define ZIRK_DEBUG_LEVEL_WARNING 0x00000002 /* brings errors too */
#define ZIRK_DEBUG_LEVEL_LOG 0x00000004     /* brings warnings and errors too */
#define ZIRK_DEBUG_TYPE_MEMORY 0x00000100
#define ZIRK_DEBUG_TYPE_FILE 0x00000200
#define ZIRK_DEBUG_TYPE_CODEC 0x00000400
#define ZIRK_DEBUG_TYPE_TRACE 0x00000800 /* one line for each call that fails */
#define ZIRK_DEBUG_TYPE_VIRTUAL 0x00001000
#define ZIRK_DEBUG_DISPLAY_TIMESTAMPS 0x00010000
#define ZIRK_DEBUG_DISPLAY_LINENUMBERS 0x00020000
#define ZIRK_DEBUG_DISPLAY_THREAD 0x00040000

/* Where log lines go. */
typedef enum ZIRK_DEBUG_MODE ZIRK_INT32
{
    ZIRK_DEBUG_MODE_TTY = 0,     /* one line each on standard error */
    ZIRK_DEBUG_MODE_FILE = 1,    /* emptied at the start: rename it first if you want to keep the log of a crash */
    ZIRK_DEBUG_MODE_CALLBACK = 2 /* each message ends in a line break */
} ZIRK_DEBUG_MODE;

typedef ZIRK_RESULT (*ZIRK_DEBUG_CALLBACK)(ZIRK_DEBUG_FLAGS flags, const char *file, int line, const char *function,
                                           const char *message);

/* What a host may give instead of the C heap. `type` has bits for what the memory is for: 1 buffers of files, 2 decoded
   samples of streams, 4 those of other sounds, 0x10 plugins; 0 is nothing in particular. `source` says which code asks.
 */
typedef unsigned int ZIRK_MEMORY_TYPE;
typedef void *(*ZIRK_MEMORY_ALLOC_CALLBACK)(unsigned int size, ZIRK_MEMORY_TYPE type, const char *source);
typedef void *(*ZIRK_MEMORY_REALLOC_CALLBACK)(void *memory, unsigned int size, ZIRK_MEMORY_TYPE type,
                                              const char *source);
typedef void (*ZIRK_MEMORY_FREE_CALLBACK)(void *memory, ZIRK_MEMORY_TYPE type, const char *source);

/* What a host can be told while the engine runs. A mask of these chooses the types; each call brings one of them. Where
   nothing else is said, `data1` and `data2` are null. The callbacks around a mixer block run on the mixer thread: be
   brief there and wait for nothing. Calls that take a lock give ZIRK_ERR_WRONG_THREAD in that for recorded sound, in
   those for threads, and in the updates at the end of System::close. None may close the system, and none of the mixer
   thread may change the output. */
typedef unsigned int ZIRK_SYSTEM_CALLBACK_TYPE;
/* Devices have come or gone. A host that asks for this chooses among them itself; else playback moves to the default
   device when its own is no longer listed. When a device is lost and none is left, the engine plays on in silence, and
   returns by itself as soon as there is one: for that no host has to do anything. */
#define ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED 0x00000001
#define ZIRK_SYSTEM_CALLBACK_MEMORYFAILED 0x00000004  /* data1: "file (line)", data2: the wanted size; no system */
#define ZIRK_SYSTEM_CALLBACK_THREADCREATED 0x00000008 /* data1: the thread's handle, data2: its name */
#define ZIRK_SYSTEM_CALLBACK_PREMIX 0x00000020
#define ZIRK_SYSTEM_CALLBACK_POSTMIX 0x00000040
#define ZIRK_SYSTEM_CALLBACK_ERROR 0x00000080           /* data1: a ZIRK_ERROR_REPORT; no system */
#define ZIRK_SYSTEM_CALLBACK_THREADDESTROYED 0x00000100 /* data1: the thread's handle, data2: its name */
#define ZIRK_SYSTEM_CALLBACK_PREUPDATE 0x00000200
#define ZIRK_SYSTEM_CALLBACK_POSTUPDATE 0x00000400
#define ZIRK_SYSTEM_CALLBACK_RECORDLISTCHANGED 0x00000800
#define ZIRK_SYSTEM_CALLBACK_BUFFERFULL 0x00001000    /* no room for a block: the device took less than one */
#define ZIRK_SYSTEM_CALLBACK_DRIVERSTARTED 0x00002000 /* data1: the ZIRK_OUTPUTTYPE, data2: the driver, as numbers */
#define ZIRK_SYSTEM_CALLBACK_BUFFERSTARVED 0x00004000 /* the mixer is slow: the device ran out of sound */
#define ZIRK_SYSTEM_CALLBACK_RECORDED 0x00008000      /* data1: the ZIRK_SOUND, data2: where new sound ends in it */
typedef ZIRK_RESULT (*ZIRK_SYSTEM_CALLBACK)(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1,
                                            void *data2, void *userdata);

/* Which object a failed call was made on. */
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
    /* Of the event runtime: the instance is the handle as the host has it. */
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_SYSTEM = 11,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_EVENTDESCRIPTION = 12,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_EVENTINSTANCE = 13,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_PARAMETERINSTANCE = 14,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_BUS = 15,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_VCA = 16,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_BANK = 17,
    ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_COMMANDREPLAY = 18
} ZIRK_ERRORCALLBACK_INSTANCETYPE;

/* What the system callback gets for a failed call (type ZIRK_SYSTEM_CALLBACK_ERROR), as its first datum. Calls on a
   channel that has ended are not reported. */
typedef struct ZIRK_ERROR_REPORT
{
    ZIRK_RESULT result;
    ZIRK_ERRORCALLBACK_INSTANCETYPE instancetype;
    void *instance;
    const char *functionname;   /* "System::playSound" */
    const char *functionparams; /* the arguments as text */
} ZIRK_ERROR_REPORT;

/* Which thread ZIRK_Thread_SetAttributes speaks of. */
typedef int ZIRK_THREAD_TYPE;
#define ZIRK_THREAD_TYPE_MIXER 0
#define ZIRK_THREAD_TYPE_FEEDER 1
#define ZIRK_THREAD_TYPE_STREAM 2
#define ZIRK_THREAD_TYPE_FILE 3
#define ZIRK_THREAD_TYPE_NONBLOCKING 4
#define ZIRK_THREAD_TYPE_RECORD 5
#define ZIRK_THREAD_TYPE_GEOMETRY 6
#define ZIRK_THREAD_TYPE_PROFILER 7
#define ZIRK_THREAD_TYPE_QUORIN_UPDATE 8
#define ZIRK_THREAD_TYPE_QUORIN_LOAD_BANK 9
#define ZIRK_THREAD_TYPE_QUORIN_LOAD_SAMPLE 10
#define ZIRK_THREAD_TYPE_CONVOLUTION1 11
#define ZIRK_THREAD_TYPE_CONVOLUTION2 12
#define ZIRK_THREAD_TYPE_MAX 13

typedef uint64_t ZIRK_THREAD_AFFINITY; /* a mask of processors, or one of these */
#define ZIRK_THREAD_AFFINITY_DEFAULT 0x4000000000000000ull
typedef int ZIRK_THREAD_PRIORITY; /* the operating system's own value, or one of these */
#define ZIRK_THREAD_PRIORITY_DEFAULT (-32769)
#define ZIRK_THREAD_PRIORITY_LOW (-32770)
#define ZIRK_THREAD_PRIORITY_MEDIUM (-32771)
#define ZIRK_THREAD_PRIORITY_HIGH (-32772)
#define ZIRK_THREAD_PRIORITY_VERY_HIGH (-32773)
#define ZIRK_THREAD_PRIORITY_EXTREME (-32774)
#define ZIRK_THREAD_PRIORITY_CRITICAL (-32775)
typedef unsigned int ZIRK_THREAD_STACK_SIZE; /* in bytes */
#define ZIRK_THREAD_STACK_SIZE_DEFAULT 0

/* How samples are stored. Integers are signed, the 8-bit ones included; floats are full scale at 1.0. What is mixed for
   an integer format is cut off behind its last bit, not rounded or dithered: with 16 bits a tone of -76 dB is 1 dB too
   soft, and distorted. Who measures takes floats. */
typedef enum ZIRK_SOUND_FORMAT ZIRK_INT32
{
    ZIRK_SOUND_FORMAT_NONE = 0,
    ZIRK_SOUND_FORMAT_PCM8 = 1,
    ZIRK_SOUND_FORMAT_PCM16 = 2,
    ZIRK_SOUND_FORMAT_PCM24 = 3, /* three bytes, the lowest first */
    ZIRK_SOUND_FORMAT_PCM32 = 4,
    ZIRK_SOUND_FORMAT_PCMFLOAT = 5,
    ZIRK_SOUND_FORMAT_BITSTREAM = 6, /* compressed, decoded while it plays */
    ZIRK_SOUND_FORMAT_MAX = 7
} ZIRK_SOUND_FORMAT;

/* Which speakers the channels of a frame feed, in this order: front left, front right, centre, low frequency, surround
   left, surround right, back left, back right, then the four above. */
typedef enum ZIRK_SPEAKERMODE ZIRK_INT32
{
    ZIRK_SPEAKERMODE_DEFAULT = 0, /* the system's own mode */
    ZIRK_SPEAKERMODE_RAW = 1,     /* channels without a meaning: channel n goes to channel n. A mixer in this mode takes
                                     no notice of pans and levels of speakers: it needs ChannelControl::setMixMatrix */
    ZIRK_SPEAKERMODE_MONO = 2,
    ZIRK_SPEAKERMODE_STEREO = 3,
    ZIRK_SPEAKERMODE_QUAD = 4,     /* without centre and low frequency */
    ZIRK_SPEAKERMODE_SURROUND = 5, /* 5 channels, without low frequency */
    ZIRK_SPEAKERMODE_5POINT1 = 6,
    ZIRK_SPEAKERMODE_7POINT1 = 7,
    ZIRK_SPEAKERMODE_7POINT1POINT4 = 8,
    ZIRK_SPEAKERMODE_MAX = 9
} ZIRK_SPEAKERMODE;

/* One speaker; speaker masks have a bit for each. */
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

/* Where the mixed sound goes. */
typedef enum ZIRK_OUTPUTTYPE ZIRK_INT32
{
    ZIRK_OUTPUTTYPE_AUTODETECT = 0,
    ZIRK_OUTPUTTYPE_PLUGIN = 1, /* the first output that the host registered or loaded */
    ZIRK_OUTPUTTYPE_NOSOUND = 2,
    ZIRK_OUTPUTTYPE_WAVWRITER = 3,     /* a file, whole after System::close; its drivers are sample formats. Chosen
                                          once more, it begins another: "mix2.wav" after "mix.wav". */
    ZIRK_OUTPUTTYPE_NOSOUND_NRT = 4,   /* mixes one block (System::setDSPBufferSize) in each System::update */
    ZIRK_OUTPUTTYPE_WAVWRITER_NRT = 5, /* the same, into a file */
    ZIRK_OUTPUTTYPE_WASAPI = 6,        /* the default device */
    ZIRK_OUTPUTTYPE_WINSONIC = 17      /* spatial beds and objects */
} ZIRK_OUTPUTTYPE;

/* What an output's further ports are for. */
typedef enum ZIRK_PORT_TYPE ZIRK_INT32
{
    ZIRK_PORT_TYPE_MUSIC = 0,
    ZIRK_PORT_TYPE_COPYRIGHT_MUSIC = 1,
    ZIRK_PORT_TYPE_VOICE = 2,
    ZIRK_PORT_TYPE_CONTROLLER = 3,
    ZIRK_PORT_TYPE_PERSONAL = 4,
    ZIRK_PORT_TYPE_VIBRATION = 5,
    ZIRK_PORT_TYPE_PASSTHROUGH = 7
} ZIRK_PORT_TYPE;

/* The built-in units that System::createDSPByType makes. */
typedef enum ZIRK_DSP_TYPE ZIRK_INT32
{
    ZIRK_DSP_TYPE_UNKNOWN = 0, /* a plugin's */
    ZIRK_DSP_TYPE_MIXER = 1,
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

/* The sound of a room. Values outside the ranges are moved to the nearest end. */
typedef struct ZIRK_REVERB_PROPERTIES
{
    float DecayTime;         /* 100 to 20000 ms */
    float EarlyDelay;        /* 0 to 300 ms */
    float LateDelay;         /* 0 to 100 ms, after the early one */
    float HFReference;       /* 20 to 20000 Hz */
    float HFDecayRatio;      /* 10 to 100 % of the decay time, for what lies above the reference */
    float Diffusion;         /* 0 to 100 % */
    float Density;           /* 0 to 100 % */
    float LowShelfFrequency; /* 20 to 1000 Hz */
    float LowShelfGain;      /* -36 to 12 dB */
    float HighCut;           /* 20 to 20000 Hz */
    float EarlyLateMix;      /* 0 to 100 %, 0 being early reflections alone */
    float WetLevel;          /* -80 to 20 dB */
} ZIRK_REVERB_PROPERTIES;

/* Settings that few hosts need. Clear the record, set cbSize, call System::getAdvancedSettings, change what you want,
   and hand the record to System::setAdvancedSettings; what sizes the engine counts from the next System::init. */
typedef struct ZIRK_ADVANCEDSETTINGS
{
    int cbSize;        /* sizeof(ZIRK_ADVANCEDSETTINGS) */
    int maxMPEGCodecs; /* sounds of each kind that can play while compressed; 0: 32, when the first one loads */
    int maxADPCMCodecs;
    int maxXMACodecs;
    int maxVorbisCodecs;
    int maxAT9Codecs;
    int maxZADPCMCodecs;
    int maxOpusCodecs;
    int ASIONumChannels;
    void *ASIOChannelList;
    int *ASIOSpeakerList;                 /* ASIONumChannels entries */
    float vol0virtualvol;                 /* with ZIRK_INIT_VOL0_VIRTUAL: the loudest volume that counts as silent */
    unsigned int defaultDecodeBufferSize; /* 1 to 30000 ms, for streams: see decodebuffersize for the least */
    unsigned short profilePort;           /* 0: 9264 */
    unsigned int geometryMaxFadeTime;     /* ms for occlusion to change; 0: 500 */
    float distanceFilterCenterFreq;       /* 10 to 22050 Hz */
    int reverb3Dinstance;                 /* 0 to 3: the reverb that Reverb3D zones drive */
    int DSPBufferPoolSize;                /* buffers by which the mixer's pool grows */
    /* 1 none, 2 linear, 3 cubic, 4 spline; 2 at first, 4 is best. At 48000 Hz that takes 0.04 dB from the 8000 Hz of a
       file at 44100 Hz, and 1.4 dB from its 16000 Hz: what must be exact has the mixer's rate. */
    int resamplerMethod;
    /* Where all choices by chance begin, as those of shuffled playlists. 0 at first: each run makes the same ones, so
       set it to the clock, say, for others. */
    unsigned int randomSeed;
    int maxConvolutionThreads; /* 1 to 3 */
    int maxSpatialObjects;     /* of the device; 0: as many as it has, -1: none */
    int reserved;
} ZIRK_ADVANCEDSETTINGS;

/* Percent of one processor's time. */
typedef struct ZIRK_CPU_USAGE
{
    float dsp;
    float stream;
    float geometry;
    float update;
    float convolution1;
    float convolution2;
} ZIRK_CPU_USAGE;

/* A host's own 3D rolloff: the gain of a channel or group at a distance. */
typedef float (*ZIRK_3D_ROLLOFF_CALLBACK)(ZIRK_CHANNELCONTROL *channelcontrol, float distance);

/* What System::init is asked to do differently. */
typedef unsigned int ZIRK_INITFLAGS;
#define ZIRK_INIT_NORMAL 0x00000000
#define ZIRK_INIT_STREAM_FROM_UPDATE 0x00000001     /* no stream thread: System::update reads the streams */
#define ZIRK_INIT_3D_RIGHTHANDED 0x00000004         /* z points backward */
#define ZIRK_INIT_CLIP_OUTPUT 0x00000008            /* cut the mix to -1..1 for float devices too */
#define ZIRK_INIT_CHANNEL_LOWPASS 0x00000100        /* give each voice a low-pass, for setLowPassGain and occlusion */
#define ZIRK_INIT_CHANNEL_DISTANCEFILTER 0x00000200 /* give each voice filters that thin it with distance */
#define ZIRK_INIT_PROFILE_ENABLE 0x00010000         /* start the profiler link and measure each unit */
#define ZIRK_INIT_VOL0_VIRTUAL 0x00020000           /* silent channels stop mixing; see vol0virtualvol */
#define ZIRK_INIT_GEOMETRY_STRONGEST 0x00040000     /* only the polygon that occludes most counts, not all of them */
#define ZIRK_INIT_NO_SOUND_LOCK 0x00100000          /* the host never calls one Sound from two threads at once */
#define ZIRK_INIT_METER_ALL 0x00200000              /* meter the output of every unit; brings PROFILE_ENABLE */
#define ZIRK_INIT_MEMORY_TRACKING 0x00400000        /* count memory by object, for the event runtime's figures */
/* With the profiler link: let in tools on other machines too, not only those on this one. There is no password. Whoever
   reaches the port hears the mix, reads each file that the game can read, and changes what plays: only for development,
   in a network that you trust. */
#define ZIRK_INIT_PROFILE_ALL_ADDRESSES 0x00800000

/* How a sound is opened and played: one of each group, added up. */
typedef unsigned int ZIRK_MODE;
#define ZIRK_DEFAULT 0x00000000  /* a 2D sample that does not loop, unless its file holds a loop */
#define ZIRK_LOOP_OFF 0x00000001 /* even when the file holds one, as sound editors write into WAV files */
/* From the end back to the start, or between the loop points. WAV, AIFF, FLAC and Ogg files loop without a seam, and so
   do parts that join in them. MP3 files don't: their encoders add silence at both ends. */
#define ZIRK_LOOP_NORMAL 0x00000002
/* Forward and backward in turn, for ever unless the loop count is 0. Decoded samples only, others end. */
#define ZIRK_LOOP_BIDIRECTIONAL 0x00000004
#define ZIRK_2D 0x00000008
#define ZIRK_3D 0x00000010
#define ZIRK_CREATESTREAM 0x00000080 /* decode from the file while it plays */
#define ZIRK_CREATESAMPLE 0x00000100 /* decode into memory */
/* Load into memory as it is, and decode while it plays: MPEG, IMA ADPCM and sample banks. Others, such as Ogg and FLAC
   files, are decoded into memory. */
#define ZIRK_CREATECOMPRESSEDSAMPLE 0x00000200
/* No file: the sound comes from the PCM callbacks of the creation info. Without them it is an empty sample of that
   format, rate, width and length, to record into or to fill by Sound::lock. */
#define ZIRK_OPENUSER 0x00000400
#define ZIRK_OPENMEMORY 0x00000800 /* the name is the address of the file's bytes; streams read on there */
#define ZIRK_OPENRAW 0x00001000    /* no header: the creation info has the format; 8-bit samples are read as unsigned */
#define ZIRK_OPENONLY 0x00002000   /* read no samples yet: Sound::readData and seekData will */
/* Find the exact length now, which may take a while. Without it that of many MPEG files is an estimate, and so are the
   positions of their streams once they have looped. Streams of music modules have no end then, and play for ever; one
   that seeks to an order begins it at the time 0, with the tempo of the song's beginning. */
#define ZIRK_ACCURATE_LENGTH 0x00004000
#define ZIRK_MPEG_SEARCH 0x00008000     /* look for the first MPEG frame in the whole file */
#define ZIRK_NONBLOCKING 0x00010000     /* return at once and open in the background; see getOpenState */
#define ZIRK_ONE_AT_A_TIME 0x00020000   /* playing the sound again cuts off the channels that play it, without a fade */
#define ZIRK_3D_HEADRELATIVE 0x00040000 /* positions are relative to the listener */
#define ZIRK_3D_WORLDRELATIVE 0x00080000
#define ZIRK_3D_ROLLOFF_INVERSE 0x00100000        /* gain = minimum / distance, the default */
#define ZIRK_3D_ROLLOFF_LINEAR 0x00200000         /* from 1 at the minimum distance to 0 at the maximum */
#define ZIRK_3D_ROLLOFF_LINEARSQUARE 0x00400000   /* the square of the linear one */
#define ZIRK_3D_ROLLOFF_INVERSETAPERED 0x00800000 /* inverse near by, linear square towards the maximum */
#define ZIRK_NO_TAGS 0x02000000                   /* do not look for tags: opens faster */
#define ZIRK_3D_ROLLOFF_CUSTOM 0x04000000         /* the points of set3DCustomRolloff */
#define ZIRK_NO_NAME 0x08000000                   /* keep no name: saves memory */
#define ZIRK_OPENMEMORY_POINT 0x10000000          /* as OPENMEMORY, but play the host's bytes as they are, in place */
#define ZIRK_3D_IGNOREGEOMETRY 0x40000000         /* walls do not occlude it */

/* What a position or length is counted in. */
typedef unsigned int ZIRK_TIMEUNIT;
#define ZIRK_TIMEUNIT_MS 0x00000001
#define ZIRK_TIMEUNIT_PCM 0x00000002         /* samples: one for all channels together */
#define ZIRK_TIMEUNIT_PCMBYTES 0x00000004    /* bytes of decoded sound */
#define ZIRK_TIMEUNIT_RAWBYTES 0x00000008    /* bytes of the file's sound data */
#define ZIRK_TIMEUNIT_PCMFRACTION 0x00000010 /* what lies behind the sample, in 1/2^32 */
#define ZIRK_TIMEUNIT_ORDER 0x00000100       /* music modules: place in the order list */
#define ZIRK_TIMEUNIT_ROW 0x00000200
#define ZIRK_TIMEUNIT_PATTERN 0x00000400

/* The file format that a sound came from. */
typedef enum ZIRK_SOUND_TYPE ZIRK_INT32
{
    ZIRK_SOUND_TYPE_UNKNOWN = 0, /* a plugin's */
    ZIRK_SOUND_TYPE_AIFF = 1,
    ZIRK_SOUND_TYPE_ASF = 2, /* no codec built in */
    ZIRK_SOUND_TYPE_DLS = 3,
    ZIRK_SOUND_TYPE_FLAC = 4,
    ZIRK_SOUND_TYPE_QPK = 5, /* sample bank */
    ZIRK_SOUND_TYPE_IT = 6,
    ZIRK_SOUND_TYPE_MIDI = 7,
    ZIRK_SOUND_TYPE_MOD = 8,
    ZIRK_SOUND_TYPE_MPEG = 9,
    ZIRK_SOUND_TYPE_OGGVORBIS = 10,
    ZIRK_SOUND_TYPE_PLAYLIST = 11, /* cannot play: its entries are tags */
    ZIRK_SOUND_TYPE_RAW = 12,
    ZIRK_SOUND_TYPE_S3M = 13,
    ZIRK_SOUND_TYPE_USER = 14,
    ZIRK_SOUND_TYPE_WAV = 15,
    ZIRK_SOUND_TYPE_XM = 16,
    ZIRK_SOUND_TYPE_XMA = 17,    /* no codec built in */
    ZIRK_SOUND_TYPE_AT9 = 19,    /* no codec built in */
    ZIRK_SOUND_TYPE_VORBIS = 20, /* in sample banks */
    ZIRK_SOUND_TYPE_ZADPCM = 23, /* in sample banks */
    ZIRK_SOUND_TYPE_TAGS = 1000
} ZIRK_SOUND_TYPE;

/* How far a sound is that opens in the background, or what a stream is busy with. */
typedef enum ZIRK_OPENSTATE ZIRK_INT32
{
    ZIRK_OPENSTATE_READY = 0,
    ZIRK_OPENSTATE_LOADING = 1,
    ZIRK_OPENSTATE_ERROR = 2, /* Sound::getOpenState returns what went wrong */
    ZIRK_OPENSTATE_CONNECTING = 3,
    ZIRK_OPENSTATE_BUFFERING = 4,
    ZIRK_OPENSTATE_SWITCHING = 5, /* a stream switches its subsound */
    ZIRK_OPENSTATE_PLAYING = 6,   /* releasing the sound now would have to wait */
    ZIRK_OPENSTATE_SETPOSITION = 7,
    ZIRK_OPENSTATE_MAX = 8
} ZIRK_OPENSTATE;

/* What System::playSound does when a sound group is full. */
typedef enum ZIRK_SOUNDGROUP_BEHAVIOR ZIRK_INT32
{
    ZIRK_SOUNDGROUP_BEHAVIOR_FAIL = 0,         /* refuse with ZIRK_ERR_GROUP_FULL */
    ZIRK_SOUNDGROUP_BEHAVIOR_MUTE = 1,         /* play it silently until there is room; this one fades */
    ZIRK_SOUNDGROUP_BEHAVIOR_STEAL_LOWEST = 2, /* stop the group's quietest channel, which fades out */
    ZIRK_SOUNDGROUP_BEHAVIOR_MAX = 3
} ZIRK_SOUNDGROUP_BEHAVIOR;

/* The order of a frame's channels where it is not the order of ZIRK_SPEAKERMODE. */
typedef enum ZIRK_CHANNELORDER ZIRK_INT32
{
    ZIRK_CHANNELORDER_DEFAULT = 0,
    ZIRK_CHANNELORDER_WAV = 1,        /* 7.1: the back pair before the surround pair, as files have it */
    ZIRK_CHANNELORDER_CENTER_LAST = 5 /* 5.1 and 7.1: the surround pair before centre and low frequency */
} ZIRK_CHANNELORDER;

/* Where a tag comes from. */
typedef enum ZIRK_TAGTYPE ZIRK_INT32
{
    ZIRK_TAGTYPE_UNKNOWN = 0,
    ZIRK_TAGTYPE_ID3V1 = 1,
    ZIRK_TAGTYPE_ID3V2 = 2,
    ZIRK_TAGTYPE_VORBISCOMMENT = 3,
    ZIRK_TAGTYPE_ICY = 4, /* network stream */
    ZIRK_TAGTYPE_ICECAST = 5,
    ZIRK_TAGTYPE_MIDI = 7,
    ZIRK_TAGTYPE_PLAYLIST = 8,
    ZIRK_TAGTYPE_ENGINE = 9 /* a notice of the engine, such as a changed sample rate */
} ZIRK_TAGTYPE;

typedef enum ZIRK_TAGDATATYPE ZIRK_INT32
{
    ZIRK_TAGDATATYPE_BINARY = 0,
    ZIRK_TAGDATATYPE_INT = 1,     /* 32 bits */
    ZIRK_TAGDATATYPE_FLOAT = 2,   /* 32 bits */
    ZIRK_TAGDATATYPE_STRING = 3,  /* Latin-1 */
    ZIRK_TAGDATATYPE_UTF16 = 4,   /* begins with a byte-order mark */
    ZIRK_TAGDATATYPE_UTF16BE = 5, /* highest byte first */
    ZIRK_TAGDATATYPE_UTF8 = 6
} ZIRK_TAGDATATYPE;

/* A piece of text or data that a file or stream carries about itself. The pointers stay valid until the same
   tag is asked for again or the sound is released, also when a stream changes the tag meanwhile. */
typedef struct ZIRK_TAG
{
    ZIRK_TAGTYPE type;
    ZIRK_TAGDATATYPE datatype;
    char *name;
    void *data;           /* text always ends in a terminator */
    unsigned int datalen; /* in bytes, with the terminator, which may be longer than one */
    bool updated;         /* new or changed since the last Sound::getTag */
} ZIRK_TAG;

/* A marked place in a sound; see Sound::getSyncPoint. */
typedef struct ZIRK_SYNCPOINT ZIRK_SYNCPOINT;

/* A host's own files. `handle` is what `open` gave, `userdata` the fileuserdata of the creation info. Whoever holds up
   a call from here may be waiting for this very file: after 0.2 s the call gives up with ZIRK_ERR_WRONG_THREAD. */
typedef struct ZIRK_ASYNCREADINFO ZIRK_ASYNCREADINFO;
typedef ZIRK_RESULT (*ZIRK_FILE_OPEN_CALLBACK)(const char *name, unsigned int *filesize, void **handle, void *userdata);
typedef ZIRK_RESULT (*ZIRK_FILE_CLOSE_CALLBACK)(void *handle, void *userdata);
/* ZIRK_ERR_FILE_EOF when fewer than `sizebytes` bytes were left. ZIRK_ERR_MEDIA_EJECTED when there is no data now: a
   stream is silent, and goes on later. Any other failure ends it. */
typedef ZIRK_RESULT (*ZIRK_FILE_READ_CALLBACK)(void *handle, void *buffer, unsigned int sizebytes,
                                               unsigned int *bytesread, void *userdata);
typedef ZIRK_RESULT (*ZIRK_FILE_SEEK_CALLBACK)(void *handle, unsigned int position, void *userdata);
/* Starts a read and returns. The host calls `info->done` when it has ended, from any thread. */
typedef ZIRK_RESULT (*ZIRK_FILE_ASYNCREAD_CALLBACK)(ZIRK_ASYNCREADINFO *info, void *userdata);
/* Returns when the engine may free the record: after `done` was called, or because it never will be. */
typedef ZIRK_RESULT (*ZIRK_FILE_ASYNCCANCEL_CALLBACK)(ZIRK_ASYNCREADINFO *info, void *userdata);
typedef void (*ZIRK_FILE_ASYNCDONE_CALLBACK)(ZIRK_ASYNCREADINFO *info, ZIRK_RESULT result);

/* One read that a host's file system is asked for. */
struct ZIRK_ASYNCREADINFO
{
    void *handle;
    unsigned int offset;
    unsigned int sizebytes;
    int priority;           /* 0: somebody waits for it; 50: ahead of time; 100: a stream runs dry */
    void *userdata;         /* the host's, null at first */
    void *buffer;           /* for the host to fill */
    unsigned int bytesread; /* for the host to set */
    ZIRK_FILE_ASYNCDONE_CALLBACK done;
};

/* A sound that the host makes while it plays, or watches while it is decoded: `data` holds `datalen` bytes. Streams
   call it on a thread of the engine that others wait for, but not while their channel is paused or virtual: what a call
   or a radio has brought meanwhile is old. Who creates, plays, moves, stops or releases the sound waits until it
   returns: hold no lock then that it takes. Write silence where there is nothing yet: a failure ends the stream for
   good. With ZIRK_ERR_FILE_EOF all that came before is heard to its end, but not what the same call writes: fill up
   your last samples with silence, and say it in the next call. Of the engine's functions only Sound::getUserData,
   getFormat and getDefaults may be called here; the others may never return. */
typedef ZIRK_RESULT (*ZIRK_SOUND_PCMREAD_CALLBACK)(ZIRK_SOUND *sound, void *data, unsigned int datalen);
/* The next data are to be those from `position` on: for the beginning, and for each setPosition. A stream that loops is
   only asked for more and more, so a decoder of your own goes back by itself; loop points have no effect on it. */
typedef ZIRK_RESULT (*ZIRK_SOUND_PCMSETPOS_CALLBACK)(ZIRK_SOUND *sound, int subsound, unsigned int position,
                                                     ZIRK_TIMEUNIT postype);
/* What a sound did in the background has ended: it has opened or failed to, and a stream has also found another
   position or switched to another subsound. Calls that take a lock give ZIRK_ERR_WRONG_THREAD here. */
typedef ZIRK_RESULT (*ZIRK_SOUND_NONBLOCK_CALLBACK)(ZIRK_SOUND *sound, ZIRK_RESULT result);

/* What System::createSound may need to know. Clear the record, set cbsize and the fields that you need; 0 is the
   default of each. */
typedef struct ZIRK_CREATESOUNDEXINFO
{
    int cbsize;              /* sizeof(ZIRK_CREATESOUNDEXINFO) */
    unsigned int length;     /* bytes: of a sound in memory (needed), of a user sound, or to be read of a file */
    unsigned int fileoffset; /* where the sound's file begins inside a larger one, in bytes */
    int numchannels;         /* user and raw sounds: these three are needed */
    int defaultfrequency;    /* Hz */
    ZIRK_SOUND_FORMAT format;
    /* Samples that a stream decodes at a time; it is up to two such ahead. 0: 400 ms. A mixer block at the sound's
       speed must fit, and 10 samples more. */
    unsigned int decodebuffersize;
    int initialsubsound; /* where a stream with subsounds begins */
    int numsubsounds;    /* user sounds; of a file, at most so many are loaded */
    int *inclusionlist;  /* of a sample: the subsounds to load, by index; others are null */
    int inclusionlistnum;
    ZIRK_SOUND_PCMREAD_CALLBACK pcmreadcallback;
    ZIRK_SOUND_PCMSETPOS_CALLBACK pcmsetposcallback;
    ZIRK_SOUND_NONBLOCK_CALLBACK nonblockcallback;
    const char *dlsname;                /* the instruments of a MIDI file: a DLS bank. Without a name the one that comes
                                           with Windows plays; Linux has none, so there a MIDI file does not open then:
                                           ZIRK_ERR_PLUGIN_NEEDS_RESOURCE */
    const char *encryptionkey;          /* of a sample bank */
    int maxpolyphony;                   /* music modules and MIDI: voices at once */
    void *userdata;                     /* becomes the sound's */
    ZIRK_SOUND_TYPE suggestedsoundtype; /* the format to try first */
    ZIRK_FILE_OPEN_CALLBACK useropen;   /* files of this sound alone; see System::setFileSystem */
    ZIRK_FILE_CLOSE_CALLBACK userclose;
    ZIRK_FILE_READ_CALLBACK userread;
    ZIRK_FILE_SEEK_CALLBACK userseek;
    ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread;
    ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel;
    void *fileuserdata;             /* for those callbacks */
    unsigned int fileblocksize;     /* bytes read at a time; 0: the system's, 0xFFFFFFFF: unbuffered */
    ZIRK_CHANNELORDER channelorder; /* of the data; 0: what the file's format says */
    ZIRK_SOUNDGROUP *initialsoundgroup;
    unsigned int initialseekposition; /* where a stream starts. Behind its end: at 0, or where its loop is by then */
    ZIRK_TIMEUNIT initialseekpostype;
    int ignoresetfilesystem;         /* not 0: read this one from disk in spite of System::setFileSystem */
    unsigned int audioqueuepolicy;   /* no effect */
    unsigned int minmidigranularity; /* samples mixed between two MIDI events; fewer are more exact */
    int asyncthreadindex;            /* 0 to 4: the thread that opens it in the background */
    ZIRK_GUID *samplebankguid;       /* names a sample bank that is open already, so that its headers need not be read
                                        again; gets the name of the bank. Keep it until the sound is open */
} ZIRK_CREATESOUNDEXINFO;

/* What a channel or group tells its host. */
typedef enum ZIRK_CHANNELCONTROL_TYPE ZIRK_INT32
{
    ZIRK_CHANNELCONTROL_CHANNEL = 0,
    ZIRK_CHANNELCONTROL_CHANNELGROUP = 1
} ZIRK_CHANNELCONTROL_TYPE;

typedef enum ZIRK_CHANNELCONTROL_CALLBACK_TYPE ZIRK_INT32
{
    /* The channel has stopped; its handle ends with this call. A sound that is started here is heard a block or two
       later: for one that joins on exactly, plan it with ChannelControl::setDelay. */
    ZIRK_CHANNELCONTROL_CALLBACK_END = 0,
    ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE = 1, /* commanddata1: 1 virtual now, 0 real again */
    ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT = 2,    /* commanddata1: the point's index */
    ZIRK_CHANNELCONTROL_CALLBACK_OCCLUSION = 3     /* float *direct, float *reverb, for the host to change */
} ZIRK_CHANNELCONTROL_CALLBACK_TYPE;

/* Runs in the call that brings it about, most often System::update. No callback comes within another: when one stops a
   channel, or takes it for a new sound, that channel's end follows after it, at the latest in the next update. */
typedef ZIRK_RESULT (*ZIRK_CHANNELCONTROL_CALLBACK)(ZIRK_CHANNELCONTROL *channelcontrol,
                                                    ZIRK_CHANNELCONTROL_TYPE controltype,
                                                    ZIRK_CHANNELCONTROL_CALLBACK_TYPE callbacktype, void *commanddata1,
                                                    void *commanddata2);

/* Places in a channel's or group's chain of units, for the functions that take an index. */
#define ZIRK_CHANNELCONTROL_DSP_HEAD (-1)  /* the last unit before the parent group */
#define ZIRK_CHANNELCONTROL_DSP_FADER (-2) /* the unit that applies volume and fades */
#define ZIRK_CHANNELCONTROL_DSP_TAIL (-3)  /* the first unit after the sound */

/* The state of a recording device. */
#define ZIRK_RECORD_DRIVER_CONNECTED 0x00000001
#define ZIRK_RECORD_DRIVER_DEFAULT 0x00000002

/* The port index of ports that have none. */
#define ZIRK_PORT_INDEX_NONE 0xFFFFFFFFFFFFFFFFull

typedef enum ZIRK_PLUGINTYPE ZIRK_INT32
{
    ZIRK_PLUGINTYPE_OUTPUT = 0,
    ZIRK_PLUGINTYPE_CODEC = 1,
    ZIRK_PLUGINTYPE_DSP = 2,
    ZIRK_PLUGINTYPE_MAX = 3 /* ends a list of plugins */
} ZIRK_PLUGINTYPE;

/* One entry of the list that a library's ZIRKGetPluginDescriptionList returns: a ZIRK_OUTPUT_DESCRIPTION,
   ZIRK_CODEC_DESCRIPTION or ZIRK_DSP_DESCRIPTION. The last entry has the type ZIRK_PLUGINTYPE_MAX. */
typedef struct ZIRK_PLUGINLIST
{
    ZIRK_PLUGINTYPE type;
    void *description;
} ZIRK_PLUGINLIST;

/* What the input of a unit is joined to. */
typedef enum ZIRK_DSPCONNECTION_TYPE ZIRK_INT32
{
    ZIRK_DSPCONNECTION_TYPE_STANDARD = 0,
    ZIRK_DSPCONNECTION_TYPE_SIDECHAIN = 1,      /* into the unit's sidechain buffer, not its sound */
    ZIRK_DSPCONNECTION_TYPE_SEND = 2,           /* takes what the input made anyway; does not make it run */
    ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN = 3, /* both */
    ZIRK_DSPCONNECTION_TYPE_PREALLOCATED = 4,   /* DSP::addInput: use a connection of System::createDSPConnection */
    ZIRK_DSPCONNECTION_TYPE_MAX = 5
} ZIRK_DSPCONNECTION_TYPE;

#endif
