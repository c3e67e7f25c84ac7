/* For authors of outputs: the record that describes a way out for the mixed sound, what its callbacks receive, and the
   services that the engine offers to it.

   A library exports `const ZIRK_OUTPUT_DESCRIPTION *ZIRKGetOutputDescription(void)` and is loaded with
   System::loadPlugin; a host may also hand its own record to System::registerOutput. System::setOutputByPlugin chooses
   it. */
#ifndef ZIRK_OUTPUT_H
#define ZIRK_OUTPUT_H

#include "zirk_common.h"

/* For ZIRK_OUTPUT_DESCRIPTION::apiversion. */
#define ZIRK_OUTPUT_PLUGIN_VERSION 5

typedef struct ZIRK_OUTPUT_STATE ZIRK_OUTPUT_STATE;

/* Who keeps time. */
typedef enum ZIRK_OUTPUT_METHOD ZIRK_INT32
{
    ZIRK_OUTPUT_METHOD_DIRECT = 0,  /* each `readfrommixer` mixes a block there and then */
    ZIRK_OUTPUT_METHOD_BUFFERED = 1 /* the engine mixes ahead on a thread of its own; `readfrommixer` takes from that */
} ZIRK_OUTPUT_METHOD;

/* The callbacks of an output. Only `init` is needed: without it an output is refused. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_GETNUMDRIVERS_CALLBACK)(ZIRK_OUTPUT_STATE *state, int *numdrivers);
/* `name` has room for `namelen` bytes. What is left at 0 the engine fills in: 48000 Hz, stereo. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_GETDRIVERINFO_CALLBACK)(ZIRK_OUTPUT_STATE *state, int id, char *name, int namelen,
                                                          ZIRK_GUID *guid, int *systemrate,
                                                          ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels);
/* The format that the engine would like comes in; what the device takes goes out. A ZIRK_SPEAKERMODE_DEFAULT leaves the
   mode and the channels to the device: set both then. Blocks have `dspbufferlength` frames.
   ZIRK_ERR_NO_DEVICE makes the engine go on in silence. `extradriverdata` is that of System::init the first time, and
   null when the output starts again: keep what you need. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_INIT_CALLBACK)(ZIRK_OUTPUT_STATE *state, int selecteddriver, ZIRK_INITFLAGS flags,
                                                 int *outputrate, ZIRK_SPEAKERMODE *speakermode,
                                                 int *speakermodechannels, ZIRK_SOUND_FORMAT *outputformat,
                                                 int dspbufferlength, int *dspnumbuffers, int *dspnumadditionalbuffers,
                                                 void *extradriverdata);
typedef ZIRK_RESULT (*ZIRK_OUTPUT_START_CALLBACK)(ZIRK_OUTPUT_STATE *state);
typedef ZIRK_RESULT (*ZIRK_OUTPUT_STOP_CALLBACK)(ZIRK_OUTPUT_STATE *state);
/* Also after an `init` that failed: `plugindata` is null then unless that has set it. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_CLOSE_CALLBACK)(ZIRK_OUTPUT_STATE *state);
/* In every System::update. An output without `mixer` may mix here. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_UPDATE_CALLBACK)(ZIRK_OUTPUT_STATE *state);
/* What System::getOutputHandle hands to the host. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_GETHANDLE_CALLBACK)(ZIRK_OUTPUT_STATE *state, void **handle);
/* Called again and again on a thread of the engine: wait for the device, call `readfrommixer`, hand the block over. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_MIXER_CALLBACK)(ZIRK_OUTPUT_STATE *state);

/* A mono voice that the device places in space by itself. */
typedef struct ZIRK_OUTPUT_OBJECT3DINFO
{
    float *buffer;
    unsigned int bufferlength; /* samples */
    ZIRK_VECTOR position;      /* seen from the listener */
    float gain;                /* 0 to 1 */
    float spread;              /* 0 to 360 degrees */
    float priority;            /* 0, the most important, to 1 */
} ZIRK_OUTPUT_OBJECT3DINFO;

/* All four are needed for objects; without them the engine pans such voices onto the speakers. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OBJECT3DGETINFO_CALLBACK)(ZIRK_OUTPUT_STATE *state, int *maxhardwareobjects);
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OBJECT3DALLOC_CALLBACK)(ZIRK_OUTPUT_STATE *state, void **object3d);
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OBJECT3DFREE_CALLBACK)(ZIRK_OUTPUT_STATE *state, void *object3d);
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OBJECT3DUPDATE_CALLBACK)(ZIRK_OUTPUT_STATE *state, void *object3d,
                                                           const ZIRK_OUTPUT_OBJECT3DINFO *info);

/* Further ways out beside the main one, such as a controller's speaker; the output reads them with `copyport`. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_OPENPORT_CALLBACK)(ZIRK_OUTPUT_STATE *state, ZIRK_PORT_TYPE porttype,
                                                     uint64_t portindex, int *portid, int *portrate, int *portchannels,
                                                     ZIRK_SOUND_FORMAT *portformat);
typedef ZIRK_RESULT (*ZIRK_OUTPUT_CLOSEPORT_CALLBACK)(ZIRK_OUTPUT_STATE *state, int portid);
typedef ZIRK_RESULT (*ZIRK_OUTPUT_DEVICELISTCHANGED_CALLBACK)(ZIRK_OUTPUT_STATE *state);

/* A kind of output. */
typedef struct ZIRK_OUTPUT_DESCRIPTION
{
    unsigned int apiversion; /* ZIRK_OUTPUT_PLUGIN_VERSION */
    const char *name;
    unsigned int version; /* the output's own */
    ZIRK_OUTPUT_METHOD method;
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

/* Fills `buffer` with `length` frames of mixed sound, in the format and channel count that `init` gave. A
   ZIRK_OUTPUT_METHOD_DIRECT output takes exactly one block: ZIRK_ERR_INTERNAL_FAULT for any other length. */
typedef ZIRK_RESULT (*ZIRK_OUTPUT_READFROMMIXER)(ZIRK_OUTPUT_STATE *state, void *buffer, unsigned int length);

/* What every callback of an output receives, with the services of the engine. */
struct ZIRK_OUTPUT_STATE
{
    void *plugindata; /* the output's own: set it in `init`, free it in `close` */
    ZIRK_OUTPUT_READFROMMIXER readfrommixer;
    void *(*alloc)(unsigned int size, unsigned int align, const char *file, int line); /* or null */
    void (*free)(void *memory, const char *file, int line);
    void (*log)(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
    /* `length` frames of an open port, in the format that `openport` gave. */
    ZIRK_RESULT (*copyport)(ZIRK_OUTPUT_STATE *state, int portid, void *buffer, unsigned int length);
    /* The device has changed or gone: start it again soon, with `stop`, `close`, `init` and `start`. */
    ZIRK_RESULT (*requestreset)(ZIRK_OUTPUT_STATE *state);
};

#endif
