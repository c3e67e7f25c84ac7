/* For authors of outputs, which pass the mixed sound to a device or a file: the description of an output, the records
   that its callbacks receive, and the functions that the engine offers to it.

   To use an output in your own program, pass its ZIRK_OUTPUT_DESCRIPTION to System::registerOutput, and choose it with
   System::setOutputByPlugin. To make a plugin library that programs load with System::loadPlugin, export this function:

       const ZIRK_OUTPUT_DESCRIPTION *ZIRKGetOutputDescription(void); */
#ifndef ZIRK_OUTPUT_H
#define ZIRK_OUTPUT_H

#include "zirk_common.h"

/* The value for ZIRK_OUTPUT_DESCRIPTION::apiversion. */
#define ZIRK_OUTPUT_PLUGIN_VERSION 5

typedef struct ZIRK_OUTPUT_STATE ZIRK_OUTPUT_STATE;

/* When the engine mixes. */
typedef enum ZIRK_OUTPUT_METHOD ZIRK_INT32
{
    ZIRK_OUTPUT_METHOD_DIRECT = 0, /* each call of `readfrommixer` mixes one block */
    /* A thread of the engine mixes ahead of time: `readfrommixer` returns what is already mixed. */
    ZIRK_OUTPUT_METHOD_BUFFERED = 1
} ZIRK_OUTPUT_METHOD;

/* The callbacks of an output. All may be null. Without `init`, the format is that of System::setSoftwareFormat. */

/* Returns the number of drivers (devices). */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_GETNUMDRIVERS_CALLBACK)(ZIRK_OUTPUT_STATE *state, int *numdrivers);
/* Returns the properties of a driver (device). `name` has room for `namelen` bytes, and may be null. If you don't set
   `systemrate` or `speakermode`, they become 48000 Hz and stereo. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_GETDRIVERINFO_CALLBACK)(ZIRK_OUTPUT_STATE *state, int id, char *name, int namelen,
                                                          ZIRK_GUID *guid, int *systemrate,
                                                          ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels);
/* Opens a device. `outputrate`, `speakermode`, `speakermodechannels` and `outputformat` contain the format that the
   engine would like; change them to the format that the device uses. If `speakermode` is ZIRK_SPEAKERMODE_DEFAULT,
   choose the speaker mode and the number of channels yourself, and set both.
   `dspbufferlength`: frames per block. `dspnumbuffers`: how many blocks the mixer may be ahead of the device
   (System::setDSPBufferSize). `dspnumadditionalbuffers`: how many more blocks the mixer may get ahead after underruns,
   with ZIRK_OUTPUT_METHOD_BUFFERED only; 0 unless you change it. `extradriverdata`: the pointer of System::init. This
   pointer is null when the output starts again later, so keep what you need.
   If you return ZIRK_ERR_NO_DEVICE, the engine runs in silence. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_INIT_CALLBACK)(ZIRK_OUTPUT_STATE *state, int selecteddriver, ZIRK_INITFLAGS flags,
                                                 int *outputrate, ZIRK_SPEAKERMODE *speakermode,
                                                 int *speakermodechannels, ZIRK_SOUND_FORMAT *outputformat,
                                                 int dspbufferlength, int *dspnumbuffers, int *dspnumadditionalbuffers,
                                                 void *extradriverdata);
/* Starts the device. From now on the device can call `readfrommixer`. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_START_CALLBACK)(ZIRK_OUTPUT_STATE *state);
/* Stops the device. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_STOP_CALLBACK)(ZIRK_OUTPUT_STATE *state);
/* Closes the device and frees what `init` has allocated. It is also called after an `init` that failed; `plugindata` is
   null then, unless `init` has set it. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_CLOSE_CALLBACK)(ZIRK_OUTPUT_STATE *state);
/* Called in every System::update. An output without a `mixer` callback can call `readfrommixer` here. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_UPDATE_CALLBACK)(ZIRK_OUTPUT_STATE *state);
/* Returns the object that System::getOutputHandle gives to the program. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_GETHANDLE_CALLBACK)(ZIRK_OUTPUT_STATE *state, void **handle);
/* Plays one block: wait until the device needs sound, call `readfrommixer`, and pass the block to the device. The
   engine calls this again and again on a thread of its own. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_MIXER_CALLBACK)(ZIRK_OUTPUT_STATE *state);

/* A 3D object: a mono sound that the device itself places in space. */
typedef struct ZIRK_OUTPUT_OBJECT3DINFO
{
    float *buffer;             /* the samples */
    unsigned int bufferlength; /* in samples */
    ZIRK_VECTOR position;      /* as seen from the listener */
    float gain;                /* 0 to 1 */
    float spread;              /* how wide the sound is: 0 to 360 degrees */
    float priority;            /* 0 (most important) to 1 */
} ZIRK_OUTPUT_OBJECT3DINFO;

/* The callbacks for 3D objects. An output needs all four of them; otherwise the engine mixes these sounds onto the
   speakers. */

/* Returns how many objects the device can place at the same time. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OBJECT3DGETINFO_CALLBACK)(ZIRK_OUTPUT_STATE *state, int *maxhardwareobjects);
/* Creates an object. `object3d` receives a pointer of your own, which the callbacks that update and free the object
   get. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OBJECT3DALLOC_CALLBACK)(ZIRK_OUTPUT_STATE *state, void **object3d);
/* Frees an object. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OBJECT3DFREE_CALLBACK)(ZIRK_OUTPUT_STATE *state, void *object3d);
/* Gives an object its next samples and its position. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OBJECT3DUPDATE_CALLBACK)(ZIRK_OUTPUT_STATE *state, void *object3d,
                                                           const ZIRK_OUTPUT_OBJECT3DINFO *info);

/* Opens a port: an additional output of the device beside the main mix, such as the speaker of a controller. Return an
   ID of your own and the format of the port, then read its sound with `copyport`. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OPENPORT_CALLBACK)(ZIRK_OUTPUT_STATE *state, ZIRK_PORT_TYPE porttype,
                                                     uint64_t portindex, int *portid, int *portrate, int *portchannels,
                                                     ZIRK_SOUND_FORMAT *portformat);
/* Closes a port. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_CLOSEPORT_CALLBACK)(ZIRK_OUTPUT_STATE *state, int portid);
/* Called when devices were connected or disconnected, before the engine asks for the drivers again. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_DEVICELISTCHANGED_CALLBACK)(ZIRK_OUTPUT_STATE *state);

/* Describes an output. */
typedef struct ZIRK_OUTPUT_DESCRIPTION
{
    unsigned int apiversion; /* ZIRK_OUTPUT_PLUGIN_VERSION */
    const char *name;
    unsigned int version;      /* the version of the output itself */
    ZIRK_OUTPUT_METHOD method; /* when the engine mixes */
    ZIRK_OUTPUT_GETNUMDRIVERS_CALLBACK getnumdrivers;
    ZIRK_OUTPUT_GETDRIVERINFO_CALLBACK getdriverinfo;
    ZIRK_OUTPUT_INIT_CALLBACK init;
    ZIRK_OUTPUT_START_CALLBACK start;
    ZIRK_OUTPUT_STOP_CALLBACK stop;
    ZIRK_OUTPUT_CLOSE_CALLBACK close;
    ZIRK_OUTPUT_UPDATE_CALLBACK update;
    ZIRK_OUTPUT_GETHANDLE_CALLBACK gethandle;
    ZIRK_OUTPUT_MIXER_CALLBACK mixer;
    ZIRK_OUTPUT_OBJECT3DGETINFO_CALLBACK object3dgetinfo;
    ZIRK_OUTPUT_OBJECT3DALLOC_CALLBACK object3dalloc;
    ZIRK_OUTPUT_OBJECT3DFREE_CALLBACK object3dfree;
    ZIRK_OUTPUT_OBJECT3DUPDATE_CALLBACK object3dupdate;
    ZIRK_OUTPUT_OPENPORT_CALLBACK openport;
    ZIRK_OUTPUT_CLOSEPORT_CALLBACK closeport;
    ZIRK_OUTPUT_DEVICELISTCHANGED_CALLBACK devicelistchanged;
} ZIRK_OUTPUT_DESCRIPTION;

/* Fills `buffer` with `length` frames of mixed sound, in the format and with the number of channels that `init` has
   returned. With ZIRK_OUTPUT_METHOD_DIRECT, `length` must be exactly one block; any other length fails with
   ZIRK_ERR_INTERNAL_FAULT. With ZIRK_OUTPUT_METHOD_BUFFERED, silence replaces what is not mixed yet.
   Note: with ZIRK_OUTPUT_METHOD_BUFFERED, don't read more than `dspnumbuffers` - 1 blocks at a time, otherwise the
   sound has gaps. If the device needs more, let `init` return a higher `dspnumbuffers`. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_READFROMMIXER)(ZIRK_OUTPUT_STATE *state, void *buffer, unsigned int length);

/* The state of an output, with the functions that the engine offers. Every callback of the output receives it. */
struct ZIRK_OUTPUT_STATE
{
    void *plugindata;                        /* your own data: set it in `init`, free it in `close` */
    ZIRK_OUTPUT_READFROMMIXER readfrommixer; /* returns mixed sound */
    /* Returns memory whose address is a multiple of `align`, which must be a power of two; null if there is not enough.
       The log shows `file` and `line` as the place in your code that uses the memory. */
    void *(*alloc)(unsigned int size, unsigned int align, const char *file, int line);
    void (*free)(void *memory, const char *file, int line);
    /* Writes a message to the engine's log; `format` works as in printf. */
    void (*log)(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
    /* Fills `buffer` with `length` frames of an open port, in the format that `openport` has returned. */
    ZIRK_RESULT (*copyport)(ZIRK_OUTPUT_STATE *state, int portid, void *buffer, unsigned int length);
    /* Asks the engine to start the output again soon, with `stop`, `close`, `init` and `start`. Call it when the device
       has changed or was disconnected. */
    ZIRK_RESULT (*requestreset)(ZIRK_OUTPUT_STATE *state);
};

#endif
