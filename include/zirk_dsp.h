/* For authors of DSP units: the record that describes a unit, what its callbacks receive, and the services that the
   engine offers to it. The engine's own units use the same records.

   A library exports `const ZIRK_DSP_DESCRIPTION *ZIRKGetDSPDescription(void)` and is loaded with System::loadPlugin; a
   host may also hand its own record to System::createDSP or System::registerDSP. The smallest unit has a name and a
   `read` callback. */
#ifndef ZIRK_DSP_H
#define ZIRK_DSP_H

#include "zirk_common.h"

/* For ZIRK_DSP_DESCRIPTION::sdkversion. */
#define ZIRK_DSP_SDK_VERSION 110

typedef struct ZIRK_DSP_STATE ZIRK_DSP_STATE;

/* What a `process` callback is asked for. */
typedef enum ZIRK_DSP_PROCESS_OPERATION ZIRK_INT32
{
    ZIRK_DSP_PROCESS_PERFORM = 0, /* fill the output buffers */
    ZIRK_DSP_PROCESS_QUERY = 1    /* say what the output will be like: channels, speaker mode, and whether to process */
} ZIRK_DSP_PROCESS_OPERATION;

/* The buffers that a unit reads or writes, each interleaved. While the engine asks (ZIRK_DSP_PROCESS_QUERY) `buffers`
   holds null pointers. A unit may change the channel count and the speaker mode of its output array then; a generator
   that names no count gets that of DSP::setChannelFormat, or 1. */
typedef struct ZIRK_DSP_BUFFER_ARRAY
{
    int numbuffers;
    int *buffernumchannels;          /* one for each buffer */
    unsigned int *bufferchannelmask; /* 0 */
    float **buffers;
    ZIRK_SPEAKERMODE speakermode;
} ZIRK_DSP_BUFFER_ARRAY;

/* The callbacks of a unit; any may be null. `create`, `release` and the parameter callbacks run on a host's thread, the
   last even while the mixer processes the unit. The others run on the mixer thread: there a unit must not wait,
   allocate, touch files or call the engine's methods, which may wait for other threads. */
typedef ZIRK_RESULT (*ZIRK_DSP_CREATE_CALLBACK)(ZIRK_DSP_STATE *state);
typedef ZIRK_RESULT (*ZIRK_DSP_RELEASE_CALLBACK)(ZIRK_DSP_STATE *state);
typedef ZIRK_RESULT (*ZIRK_DSP_RESET_CALLBACK)(ZIRK_DSP_STATE *state);
/* `length` frames of `inchannels` samples each: how many may change from call to call, see DSP::setChannelFormat.
   `outchannels` comes in as `inchannels`; a unit that writes another number, up to ZIRK_MAX_CHANNEL_WIDTH, sets it. */
typedef ZIRK_RESULT (*ZIRK_DSP_READ_CALLBACK)(ZIRK_DSP_STATE *state, float *inbuffer, float *outbuffer,
                                              unsigned int length, int inchannels, int *outchannels);
/* Answers a query with ZIRK_OK, ZIRK_ERR_DSP_DONTPROCESS (pass the input on) or ZIRK_ERR_DSP_SILENCE (go idle). Only a
   query says whether the inputs are idle: while the unit performs, `inputsidle` is false. */
typedef ZIRK_RESULT (*ZIRK_DSP_PROCESS_CALLBACK)(ZIRK_DSP_STATE *state, unsigned int length,
                                                 const ZIRK_DSP_BUFFER_ARRAY *inbufferarray,
                                                 ZIRK_DSP_BUFFER_ARRAY *outbufferarray, bool inputsidle,
                                                 ZIRK_DSP_PROCESS_OPERATION operation);
typedef ZIRK_RESULT (*ZIRK_DSP_SETPOSITION_CALLBACK)(ZIRK_DSP_STATE *state, unsigned int position);
/* The same answers as to a query, for units with a `read` callback. */
typedef ZIRK_RESULT (*ZIRK_DSP_PROCESSQUERY_CALLBACK)(ZIRK_DSP_STATE *state, bool inputsidle, unsigned int length,
                                                      unsigned int inmask, int inchannels,
                                                      ZIRK_SPEAKERMODE speakermode);

/* Values arrive inside the range that the parameter's description names. */
typedef ZIRK_RESULT (*ZIRK_DSP_SETPARAMETERFLOAT_CALLBACK)(ZIRK_DSP_STATE *state, int index, float value);
typedef ZIRK_RESULT (*ZIRK_DSP_SETPARAMETERINT_CALLBACK)(ZIRK_DSP_STATE *state, int index, int value);
typedef ZIRK_RESULT (*ZIRK_DSP_SETPARAMETERBOOL_CALLBACK)(ZIRK_DSP_STATE *state, int index, bool value);
typedef ZIRK_RESULT (*ZIRK_DSP_SETPARAMETERDATA_CALLBACK)(ZIRK_DSP_STATE *state, int index, void *data,
                                                          unsigned int length);

/* The size of the text that a get callback may write to `valuestr`, terminator included. */
#define ZIRK_DSP_VALUESTR_LENGTH 32
/* `valuestr` is never null, also when nobody wants the value as text. */
typedef ZIRK_RESULT (*ZIRK_DSP_GETPARAMETERFLOAT_CALLBACK)(ZIRK_DSP_STATE *state, int index, float *value,
                                                           char *valuestr);
typedef ZIRK_RESULT (*ZIRK_DSP_GETPARAMETERINT_CALLBACK)(ZIRK_DSP_STATE *state, int index, int *value, char *valuestr);
typedef ZIRK_RESULT (*ZIRK_DSP_GETPARAMETERBOOL_CALLBACK)(ZIRK_DSP_STATE *state, int index, bool *value,
                                                          char *valuestr);
typedef ZIRK_RESULT (*ZIRK_DSP_GETPARAMETERDATA_CALLBACK)(ZIRK_DSP_STATE *state, int index, void **data,
                                                          unsigned int *length, char *valuestr);

/* For units that share something among all units of one system. `state` has only `functions` and `systemobject`. */
typedef ZIRK_RESULT (*ZIRK_DSP_SYSTEMREGISTER_CALLBACK)(ZIRK_DSP_STATE *state);
typedef ZIRK_RESULT (*ZIRK_DSP_SYSTEMDEREGISTER_CALLBACK)(ZIRK_DSP_STATE *state);

/* The places in a block at which `mixstage` is called. */
typedef enum ZIRK_DSP_MIXSTAGE ZIRK_INT32
{
    ZIRK_DSP_MIXSTAGE_BEFORE_GRAPH = 0, /* the queued changes of the graph have been made */
    ZIRK_DSP_MIXSTAGE_AFTER_MIX = 1,    /* the block is mixed */
    ZIRK_DSP_MIXSTAGE_BEFORE_MIX = 2    /* every unit has been told that it will run */
} ZIRK_DSP_MIXSTAGE;
typedef ZIRK_RESULT (*ZIRK_DSP_MIXSTAGE_CALLBACK)(ZIRK_DSP_STATE *state, ZIRK_DSP_MIXSTAGE stage);

typedef enum ZIRK_DSP_PARAMETER_TYPE ZIRK_INT32
{
    ZIRK_DSP_PARAMETER_TYPE_FLOAT = 0,
    ZIRK_DSP_PARAMETER_TYPE_INT = 1,
    ZIRK_DSP_PARAMETER_TYPE_BOOL = 2,
    ZIRK_DSP_PARAMETER_TYPE_DATA = 3
} ZIRK_DSP_PARAMETER_TYPE;

/* What a data parameter carries. The negative ones mean something to the engine. Those for 3D sound are filled by the
   event runtime; on the core API the host does it, with DSP::setParameterData, also for the built-in pan units. */
typedef enum ZIRK_DSP_PARAMETER_DATA_TYPE ZIRK_INT32
{
    ZIRK_DSP_PARAMETER_DATA_TYPE_USER = 0,
    ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN = -1,        /* ZIRK_DSP_PARAMETER_OVERALLGAIN, read only */
    ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES = -2,       /* ZIRK_DSP_PARAMETER_3DATTRIBUTES */
    ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN = -3,          /* ZIRK_DSP_PARAMETER_SIDECHAIN: the unit has a sidechain */
    ZIRK_DSP_PARAMETER_DATA_TYPE_FFT = -4,                /* ZIRK_DSP_PARAMETER_FFT, read only */
    ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI = -5, /* ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI */
    ZIRK_DSP_PARAMETER_DATA_TYPE_ATTENUATION_RANGE = -6,  /* ZIRK_DSP_PARAMETER_ATTENUATION_RANGE */
    ZIRK_DSP_PARAMETER_DATA_TYPE_DYNAMIC_RESPONSE = -7,   /* ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE, read only */
    ZIRK_DSP_PARAMETER_DATA_TYPE_FINITE_LENGTH = -8       /* ZIRK_DSP_PARAMETER_FINITE_LENGTH, read only */
} ZIRK_DSP_PARAMETER_DATA_TYPE;

/* How an editor spreads a float's range over its dial. The engine does not use it. */
typedef enum ZIRK_DSP_PARAMETER_MAPPING_TYPE ZIRK_INT32
{
    ZIRK_DSP_PARAMETER_MAPPING_LINEAR = 0,
    ZIRK_DSP_PARAMETER_MAPPING_AUTO = 1, /* by range and label */
    ZIRK_DSP_PARAMETER_MAPPING_POINTS = 2
} ZIRK_DSP_PARAMETER_MAPPING_TYPE;

typedef struct ZIRK_DSP_PARAMETER_MAPPING
{
    ZIRK_DSP_PARAMETER_MAPPING_TYPE type;
    struct
    {
        int count;
        float *values;    /* the parameter's value at each point */
        float *positions; /* and where on the dial it lies, 0 to 1 */
    } points;
} ZIRK_DSP_PARAMETER_MAPPING;

typedef struct ZIRK_DSP_PARAMETER_DESC_FLOAT
{
    float min;
    float max;
    float defaultvalue;
    ZIRK_DSP_PARAMETER_MAPPING mapping;
} ZIRK_DSP_PARAMETER_DESC_FLOAT;

typedef struct ZIRK_DSP_PARAMETER_DESC_INT
{
    int min;
    int max;
    int defaultvalue;
    bool maxisinfinite;            /* the highest value means "without end" */
    const char *const *valuenames; /* one for each value from `min` up, or null */
} ZIRK_DSP_PARAMETER_DESC_INT;

typedef struct ZIRK_DSP_PARAMETER_DESC_BOOL
{
    bool defaultvalue;
    const char *const *valuenames; /* for false and true, or null */
} ZIRK_DSP_PARAMETER_DESC_BOOL;

typedef struct ZIRK_DSP_PARAMETER_DESC_DATA
{
    ZIRK_DSP_PARAMETER_DATA_TYPE datatype;
} ZIRK_DSP_PARAMETER_DESC_DATA;

/* One parameter of a unit: a name, a unit for its value, and the range that the engine keeps values in. The engine only
   tells of `defaultvalue`: the unit's `create` callback sets it. */
typedef struct ZIRK_DSP_PARAMETER_DESC
{
    ZIRK_DSP_PARAMETER_TYPE type;
    char name[16];
    char label[16]; /* "dB", "Hz", "%" */
    const char *description;
    __extension__ union /* C has these only since C11 */
    {
        ZIRK_DSP_PARAMETER_DESC_FLOAT floatdesc;
        ZIRK_DSP_PARAMETER_DESC_INT intdesc;
        ZIRK_DSP_PARAMETER_DESC_BOOL booldesc;
        ZIRK_DSP_PARAMETER_DESC_DATA datadesc;
    };
} ZIRK_DSP_PARAMETER_DESC;

/* A type of unit. Clear the record and set `sdkversion`, `name` and what the unit needs. The engine copies it with its
   parameter descriptions; what these point to (descriptions, names of values, points of a mapping) must stay as long as
   the type or a unit of it. */
typedef struct ZIRK_DSP_DESCRIPTION
{
    unsigned int sdkversion; /* ZIRK_DSP_SDK_VERSION */
    char name[32];
    unsigned int version; /* the unit's own */
    int numinputbuffers;  /* with `process`: 0 for a generator, else 1 */
    int numoutputbuffers; /* and 0 when nothing may read the unit, else 1 */
    ZIRK_DSP_CREATE_CALLBACK create;
    ZIRK_DSP_RELEASE_CALLBACK release;
    ZIRK_DSP_RESET_CALLBACK reset;             /* forget the sound so far, keep the parameters */
    ZIRK_DSP_READ_CALLBACK read;               /* either this */
    ZIRK_DSP_PROCESS_CALLBACK process;         /* or this */
    ZIRK_DSP_SETPOSITION_CALLBACK setposition; /* when a channel plays the unit, with 0, and with each
                                                  Channel::setPosition; not for units in a chain */

    int numparameters;
    ZIRK_DSP_PARAMETER_DESC **paramdesc;
    ZIRK_DSP_SETPARAMETERFLOAT_CALLBACK setparameterfloat;
    ZIRK_DSP_SETPARAMETERINT_CALLBACK setparameterint;
    ZIRK_DSP_SETPARAMETERBOOL_CALLBACK setparameterbool;
    ZIRK_DSP_SETPARAMETERDATA_CALLBACK setparameterdata;
    ZIRK_DSP_GETPARAMETERFLOAT_CALLBACK getparameterfloat;
    ZIRK_DSP_GETPARAMETERINT_CALLBACK getparameterint;
    ZIRK_DSP_GETPARAMETERBOOL_CALLBACK getparameterbool;
    ZIRK_DSP_GETPARAMETERDATA_CALLBACK getparameterdata;

    /* Beside `read`: whether there is anything to do. Answer ZIRK_ERR_DSP_SILENCE once the inputs are idle and nothing
       rings on. An event waits for that; without this callback, for ten seconds of silence. */
    ZIRK_DSP_PROCESSQUERY_CALLBACK processquery;
    void *userdata; /* the user data that a new unit starts with */
    /* Records of an `sdkversion` up to 105 end here. The rest is for types that are registered or loaded, not for those
       of System::createDSP. */
    ZIRK_DSP_SYSTEMREGISTER_CALLBACK systemregister;
    ZIRK_DSP_SYSTEMDEREGISTER_CALLBACK systemderegister;
    ZIRK_DSP_MIXSTAGE_CALLBACK mixstage;
} ZIRK_DSP_DESCRIPTION;

/* What the data parameters carry. */
typedef struct ZIRK_DSP_PARAMETER_OVERALLGAIN
{
    float linear_gain;          /* how loud the unit makes its input; decides which channels are audible */
    float linear_gain_additive; /* what it adds to that */
} ZIRK_DSP_PARAMETER_OVERALLGAIN;

typedef struct ZIRK_DSP_PARAMETER_3DATTRIBUTES
{
    ZIRK_3D_ATTRIBUTES relative; /* seen from the listener */
    ZIRK_3D_ATTRIBUTES absolute;
} ZIRK_DSP_PARAMETER_3DATTRIBUTES;

typedef struct ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI
{
    int numlisteners;
    ZIRK_3D_ATTRIBUTES relative[ZIRK_MAX_LISTENERS];
    float weight[ZIRK_MAX_LISTENERS]; /* 0 to 1 */
    ZIRK_3D_ATTRIBUTES absolute;
} ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI;

typedef struct ZIRK_DSP_PARAMETER_SIDECHAIN
{
    int sidechainenable; /* 0 or 1 */
} ZIRK_DSP_PARAMETER_SIDECHAIN;

typedef struct ZIRK_DSP_PARAMETER_FFT
{
    int length; /* of the window; each spectrum has length / 2 + 1 values */
    int numchannels;
    float *spectrum[ZIRK_MAX_CHANNEL_WIDTH]; /* for each channel, by rising frequency: a sine has its amplitude */
} ZIRK_DSP_PARAMETER_FFT;

typedef struct ZIRK_DSP_PARAMETER_ATTENUATION_RANGE
{
    float min; /* distances */
    float max;
} ZIRK_DSP_PARAMETER_ATTENUATION_RANGE;

typedef struct ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE
{
    int numchannels;
    float rms[ZIRK_MAX_CHANNEL_WIDTH];
} ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE;

typedef struct ZIRK_DSP_PARAMETER_FINITE_LENGTH
{
    int finite; /* 1 while the unit's sound will end by itself: an event lets it play out, until it answers silence */
} ZIRK_DSP_PARAMETER_FINITE_LENGTH;

/* Loudness after ITU-R BS.1770 in LUFS, the "Info" parameter of the loudness meter. */
typedef struct ZIRK_DSP_LOUDNESS_METER_INFO_TYPE
{
    float momentaryloudness;
    float shorttermloudness;
    float integratedloudness;
    float loudness10thpercentile;
    float loudness95thpercentile;
    float loudnesshistogram[66]; /* blocks by loudness, from -60 upwards in steps of 1 */
    float maxtruepeak;           /* dBTP */
    float maxmomentaryloudness;
} ZIRK_DSP_LOUDNESS_METER_INFO_TYPE;

/* What DSP::getMeteringInfo gives. */
typedef struct ZIRK_DSP_METERING_INFO
{
    int numsamples; /* frames measured since the last System::update; 0 after a while of silence */
    float peaklevel[ZIRK_MAX_CHANNEL_WIDTH]; /* 1.0 is full scale */
    float rmslevel[ZIRK_MAX_CHANNEL_WIDTH];
    short numchannels;
} ZIRK_DSP_METERING_INFO;

/* What the callback of DSP::setCallback is told. */
typedef enum ZIRK_DSP_CALLBACK_TYPE ZIRK_INT32
{
    ZIRK_DSP_CALLBACK_DATAPARAMETERRELEASE = 0 /* data: a ZIRK_DSP_DATA_PARAMETER_INFO; the host may free it now */
} ZIRK_DSP_CALLBACK_TYPE;

typedef ZIRK_RESULT (*ZIRK_DSP_CALLBACK)(ZIRK_DSP *dsp, ZIRK_DSP_CALLBACK_TYPE type, void *data);

typedef struct ZIRK_DSP_DATA_PARAMETER_INFO
{
    void *data; /* as given to DSP::setParameterData */
    unsigned int length;
    int index;
} ZIRK_DSP_DATA_PARAMETER_INFO;

/* One value of a Fourier transform. */
typedef struct ZIRK_COMPLEX
{
    float real;
    float imag;
} ZIRK_COMPLEX;

/* Fourier transforms of a power of two of samples, 16 to 65536. `dft` has `size` values: value k is the sum of
   signal[n] * exp(+2 pi i k n / size), so that the imaginary parts have the opposite sign of what most libraries give.
   The second half mirrors the first, and the way back does not read it. `window` has `size` factors, or is null;
   `signalhop` is the distance between two samples, so that one channel of an interleaved buffer can be taken. Neither
   divides: there and back gives `size` times the signal. */
typedef struct ZIRK_DSP_STATE_DFT_FUNCTIONS
{
    ZIRK_RESULT(*fftreal)
    (ZIRK_DSP_STATE *state, int size, const float *signal, ZIRK_COMPLEX *dft, const float *window, int signalhop);
    ZIRK_RESULT(*inversefftreal)
    (ZIRK_DSP_STATE *state, int size, const ZIRK_COMPLEX *dft, float *signal, const float *window, int signalhop);
} ZIRK_DSP_STATE_DFT_FUNCTIONS;

typedef enum ZIRK_DSP_PAN_3D_ROLLOFF_TYPE ZIRK_INT32
{
    ZIRK_DSP_PAN_3D_ROLLOFF_LINEARSQUARED = 0,
    ZIRK_DSP_PAN_3D_ROLLOFF_LINEAR = 1,
    ZIRK_DSP_PAN_3D_ROLLOFF_INVERSE = 2,
    ZIRK_DSP_PAN_3D_ROLLOFF_INVERSETAPERED = 3,
    ZIRK_DSP_PAN_3D_ROLLOFF_CUSTOM = 4 /* always 1 */
} ZIRK_DSP_PAN_3D_ROLLOFF_TYPE;

/* How a surround source is laid onto the target's speakers. */
typedef unsigned int ZIRK_DSP_PAN_SURROUND_FLAGS;
#define ZIRK_DSP_PAN_SURROUND_DEFAULT 0x00000000        /* a rotation moves each channel from speaker to speaker */
#define ZIRK_DSP_PAN_SURROUND_EXACT_ROTATION 0x00000001 /* by its angle, whatever the source's speakers are */

/* Each adds gains to a matrix with a row for each target channel, `hop` values apart, and a column for each source
   channel. Gains are linear; directions, extents and rotations are in degrees, 0 being in front and positive to the
   right. ZIRK_SPEAKERMODE_DEFAULT stands for the system's own mode. */
typedef struct ZIRK_DSP_STATE_PAN_FUNCTIONS
{
    /* The one row that folds the channels of a mode into mono. */
    ZIRK_RESULT(*sumMonoMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, float *matrix, float lowfrequencygain, float overallgain);
    /* The two rows that fold them into stereo; `pan` from -100, left, to 100, right. */
    ZIRK_RESULT(*sumStereoMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, int hop, float *matrix, float pan, float lowfrequencygain,
     float overallgain);
    ZIRK_RESULT(*sumSurroundMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, ZIRK_SPEAKERMODE target, int hop, float *matrix,
     ZIRK_DSP_PAN_SURROUND_FLAGS flags, float direction, float extent, float rotation, float lowfrequencygain,
     float overallgain);
    ZIRK_RESULT(*sumMonoToSurroundMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE target, int hop, float *matrix, float direction, float extent,
     float lowfrequencygain, float overallgain);
    ZIRK_RESULT(*sumStereoToSurroundMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE target, int hop, float *matrix, float direction, float extent,
     float rotation, float lowfrequencygain, float overallgain);
    /* The gain at `distance`, with the system's rolloff scale. */
    ZIRK_RESULT(*getRolloffGain)
    (ZIRK_DSP_STATE *state, ZIRK_DSP_PAN_3D_ROLLOFF_TYPE rolloff, float *gain, float distance, float mindistance,
     float maxdistance);
} ZIRK_DSP_STATE_PAN_FUNCTIONS;

/* The services of the engine. `source` says in the log who asks for memory: a file name. The `type` of memory may
   always be 0. */
typedef struct ZIRK_DSP_STATE_FUNCTIONS
{
    void *(*alloc)(unsigned int size, ZIRK_MEMORY_TYPE type, const char *source); /* zeroed, for any type, or null */
    void *(*realloc)(void *memory, unsigned int size, ZIRK_MEMORY_TYPE type, const char *source);
    void (*free)(void *memory, ZIRK_MEMORY_TYPE type, const char *source);
    ZIRK_RESULT (*getsamplerate)(ZIRK_DSP_STATE *state, int *rate);
    ZIRK_RESULT (*getblocksize)(ZIRK_DSP_STATE *state, unsigned int *blocksize); /* the most frames in one call */
    const ZIRK_DSP_STATE_DFT_FUNCTIONS *dft;
    const ZIRK_DSP_STATE_PAN_FUNCTIONS *pan;
    ZIRK_RESULT (*getspeakermode)(ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE *mixer, ZIRK_SPEAKERMODE *output);
    /* The unit's clock in samples, and the part of the block in which it plays. In a group's chain it is the group's; a
       unit that a channel plays counts what it has made, on from play to play. */
    ZIRK_RESULT(*getclock)
    (ZIRK_DSP_STATE *state, uint64_t *clock, unsigned int *offset, unsigned int *length);
    /* `numlisteners` comes in as the room in `attributes`. */
    ZIRK_RESULT (*getlistenerattributes)(ZIRK_DSP_STATE *state, int *numlisteners, ZIRK_3D_ATTRIBUTES *attributes);
    void (*log)(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
    ZIRK_RESULT (*getuserdata)(ZIRK_DSP_STATE *state, void **userdata); /* DSP::setUserData */
} ZIRK_DSP_STATE_FUNCTIONS;

/* What every callback of a unit receives. */
struct ZIRK_DSP_STATE
{
    void *instance;           /* the engine's */
    void *plugindata;         /* the unit's own: set it in `create`, free it in `release` */
    unsigned int channelmask; /* 0 */
    ZIRK_SPEAKERMODE speakermode;
    float *sidechaindata;  /* interleaved, for this block, or null */
    int sidechainchannels; /* those of the input for units with a ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN, else any */
    const ZIRK_DSP_STATE_FUNCTIONS *functions;
    int systemobject; /* which of the process's systems, 0 to 7 */
};

#endif
