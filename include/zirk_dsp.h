/* For authors of DSP units (effects and sound generators): the description of a unit, the records that its callbacks
   receive, and the functions that the engine offers to it. The built-in units use the same records.

   The smallest unit is a ZIRK_DSP_DESCRIPTION with a name and a `read` callback. To use it in your own program, pass
   the description to System::createDSP or System::registerDSP. To make a plugin library that programs load with
   System::loadPlugin, export this function:

       const ZIRK_DSP_DESCRIPTION *ZIRKGetDSPDescription(void); */
#ifndef ZIRK_DSP_H
#define ZIRK_DSP_H

#include "zirk_common.h"

/* The value for ZIRK_DSP_DESCRIPTION::sdkversion. */
#define ZIRK_DSP_SDK_VERSION 110

typedef struct ZIRK_DSP_STATE ZIRK_DSP_STATE;

/* What a `process` callback has to do. */
typedef enum ZIRK_DSP_PROCESS_OPERATION ZIRK_INT32
{
    ZIRK_DSP_PROCESS_PERFORM = 0, /* fill the output buffers */
    ZIRK_DSP_PROCESS_QUERY = 1    /* set the channels and speaker mode of the output, and return whether to process */
} ZIRK_DSP_PROCESS_OPERATION;

/* The buffers that a unit reads or writes. During ZIRK_DSP_PROCESS_QUERY `buffers` contains null pointers, and the unit
   may change the number of channels and the speaker mode of its output. A generator that sets no number of channels
   gets that of DSP::setChannelFormat, or 1. */
typedef struct ZIRK_DSP_BUFFER_ARRAY
{
    int numbuffers;
    int *buffernumchannels;          /* the number of channels of each buffer */
    unsigned int *bufferchannelmask; /* always 0 */
    float **buffers;                 /* the samples of each buffer, interleaved */
    ZIRK_SPEAKERMODE speakermode;
} ZIRK_DSP_BUFFER_ARRAY;

/* The callbacks of a unit; each of them may be null.
   `create`, `release` and the parameter callbacks run on a thread of the program that uses the unit. The parameter
   callbacks can run while the mixer processes the unit. All other callbacks run on the mixer thread: there a unit must
   not wait, allocate memory, use files or call methods of the engine, which may wait for other threads. */

/* Initialises a new unit. Store your own data in `state->plugindata`. */
typedef ZIRK_RESULT (*ZIRK_DSP_CREATE_CALLBACK)(ZIRK_DSP_STATE *state);
/* Frees what `create` has allocated. */
typedef ZIRK_RESULT (*ZIRK_DSP_RELEASE_CALLBACK)(ZIRK_DSP_STATE *state);
/* Clears the unit's memory of past sound, such as delay lines, but keeps the parameters. */
typedef ZIRK_RESULT (*ZIRK_DSP_RESET_CALLBACK)(ZIRK_DSP_STATE *state);
/* Processes `length` frames. `inchannels`: the samples in each frame; this number can change from call to call, see
   DSP::setChannelFormat. `outchannels` contains the same number. If your unit writes another number of channels, up to
   ZIRK_MAX_CHANNEL_WIDTH, store it there. */
typedef ZIRK_RESULT (*ZIRK_DSP_READ_CALLBACK)(ZIRK_DSP_STATE *state, float *inbuffer, float *outbuffer,
                                              unsigned int length, int inchannels, int *outchannels);
/* Processes `length` frames, or answers a query: see `operation`. Return one of these from a query: ZIRK_OK to process
   the block, ZIRK_ERR_DSP_DONTPROCESS to pass the input on unchanged, ZIRK_ERR_DSP_SILENCE if the output is silent, so
   that the unit can go idle. `inputsidle`: whether the inputs are silent; only set in queries, otherwise false. */
typedef ZIRK_RESULT (*ZIRK_DSP_PROCESS_CALLBACK)(ZIRK_DSP_STATE *state, unsigned int length,
                                                 const ZIRK_DSP_BUFFER_ARRAY *inbufferarray,
                                                 ZIRK_DSP_BUFFER_ARRAY *outbufferarray, bool inputsidle,
                                                 ZIRK_DSP_PROCESS_OPERATION operation);
/* Tells a generator to continue at another position. It is called with 0 when a channel starts to play the unit, and
   for each Channel::setPosition. Units in a chain don't get this call. */
typedef ZIRK_RESULT (*ZIRK_DSP_SETPOSITION_CALLBACK)(ZIRK_DSP_STATE *state, unsigned int position);
/* Answers a query for a unit that has a `read` callback, with the same results as in ZIRK_DSP_PROCESS_CALLBACK. */
typedef ZIRK_RESULT (*ZIRK_DSP_PROCESSQUERY_CALLBACK)(ZIRK_DSP_STATE *state, bool inputsidle, unsigned int length,
                                                      unsigned int inmask, int inchannels,
                                                      ZIRK_SPEAKERMODE speakermode);

/* Sets a parameter. The value is always inside the range in the parameter's description. */
typedef ZIRK_RESULT (*ZIRK_DSP_SETPARAMETERFLOAT_CALLBACK)(ZIRK_DSP_STATE *state, int index, float value);
typedef ZIRK_RESULT (*ZIRK_DSP_SETPARAMETERINT_CALLBACK)(ZIRK_DSP_STATE *state, int index, int value);
typedef ZIRK_RESULT (*ZIRK_DSP_SETPARAMETERBOOL_CALLBACK)(ZIRK_DSP_STATE *state, int index, bool value);
typedef ZIRK_RESULT (*ZIRK_DSP_SETPARAMETERDATA_CALLBACK)(ZIRK_DSP_STATE *state, int index, void *data,
                                                          unsigned int length);

/* The size of `valuestr` in the callbacks that return a parameter, terminator included. */
#define ZIRK_DSP_VALUESTR_LENGTH 32
/* Returns a parameter. Write the value as text to `valuestr`, which is never null, even if nobody wants the text. */
typedef ZIRK_RESULT (*ZIRK_DSP_GETPARAMETERFLOAT_CALLBACK)(ZIRK_DSP_STATE *state, int index, float *value,
                                                           char *valuestr);
typedef ZIRK_RESULT (*ZIRK_DSP_GETPARAMETERINT_CALLBACK)(ZIRK_DSP_STATE *state, int index, int *value, char *valuestr);
typedef ZIRK_RESULT (*ZIRK_DSP_GETPARAMETERBOOL_CALLBACK)(ZIRK_DSP_STATE *state, int index, bool *value,
                                                          char *valuestr);
typedef ZIRK_RESULT (*ZIRK_DSP_GETPARAMETERDATA_CALLBACK)(ZIRK_DSP_STATE *state, int index, void **data,
                                                          unsigned int *length, char *valuestr);

/* Prepares what all units of this type in one system share. In `state`, only the fields `functions` and `systemobject`
   (the number of the system) are set. */
typedef ZIRK_RESULT (*ZIRK_DSP_SYSTEMREGISTER_CALLBACK)(ZIRK_DSP_STATE *state);
/* Frees what ZIRK_DSP_SYSTEMREGISTER_CALLBACK has prepared. In `state`, only the fields `functions` and `systemobject`
   are set. After a failure, the type stays registered, unless the system is closing. */
typedef ZIRK_RESULT (*ZIRK_DSP_SYSTEMDEREGISTER_CALLBACK)(ZIRK_DSP_STATE *state);

/* When in a mixer block the `mixstage` callback is called. */
typedef enum ZIRK_DSP_MIXSTAGE ZIRK_INT32
{
    /* The first call: the queued changes of the DSP graph were made, but the list of units is not ready yet. */
    ZIRK_DSP_MIXSTAGE_BEFORE_GRAPH = 0,
    ZIRK_DSP_MIXSTAGE_AFTER_MIX = 1, /* the last call: the block was mixed */
    ZIRK_DSP_MIXSTAGE_BEFORE_MIX = 2 /* the second call: the list of units is ready, but no unit has run yet */
} ZIRK_DSP_MIXSTAGE;
/* Called for a type of unit, not for each unit: once per stage, so three times for each mixer block. In `state`, only
   the fields `functions` and `systemobject` are set. */
typedef ZIRK_RESULT (*ZIRK_DSP_MIXSTAGE_CALLBACK)(ZIRK_DSP_STATE *state, ZIRK_DSP_MIXSTAGE stage);

/* The type of a parameter's value. */
typedef enum ZIRK_DSP_PARAMETER_TYPE ZIRK_INT32
{
    ZIRK_DSP_PARAMETER_TYPE_FLOAT = 0,
    ZIRK_DSP_PARAMETER_TYPE_INT = 1,
    ZIRK_DSP_PARAMETER_TYPE_BOOL = 2,
    ZIRK_DSP_PARAMETER_TYPE_DATA = 3
} ZIRK_DSP_PARAMETER_TYPE;

/* The content of a data parameter. The engine and the event runtime use the negative types. The event runtime sets the
   parameters for 3D sound itself. Without it, set them with DSP::setParameterData, even for the built-in pan units. */
typedef enum ZIRK_DSP_PARAMETER_DATA_TYPE ZIRK_INT32
{
    ZIRK_DSP_PARAMETER_DATA_TYPE_USER = 0,                /* anything: only the unit and its user know it */
    ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN = -1,        /* ZIRK_DSP_PARAMETER_OVERALLGAIN, read only */
    ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES = -2,       /* ZIRK_DSP_PARAMETER_3DATTRIBUTES */
    ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN = -3,          /* ZIRK_DSP_PARAMETER_SIDECHAIN: the unit has a sidechain */
    ZIRK_DSP_PARAMETER_DATA_TYPE_FFT = -4,                /* ZIRK_DSP_PARAMETER_FFT, read only */
    ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI = -5, /* ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI */
    ZIRK_DSP_PARAMETER_DATA_TYPE_ATTENUATION_RANGE = -6,  /* ZIRK_DSP_PARAMETER_ATTENUATION_RANGE */
    ZIRK_DSP_PARAMETER_DATA_TYPE_DYNAMIC_RESPONSE = -7,   /* ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE, read only */
    ZIRK_DSP_PARAMETER_DATA_TYPE_FINITE_LENGTH = -8       /* ZIRK_DSP_PARAMETER_FINITE_LENGTH, read only */
} ZIRK_DSP_PARAMETER_DATA_TYPE;

/* How an editor maps the range of a float parameter to a dial. The engine does not use this. */
typedef enum ZIRK_DSP_PARAMETER_MAPPING_TYPE ZIRK_INT32
{
    ZIRK_DSP_PARAMETER_MAPPING_LINEAR = 0,
    ZIRK_DSP_PARAMETER_MAPPING_AUTO = 1,  /* the editor chooses, by the range and the label */
    ZIRK_DSP_PARAMETER_MAPPING_POINTS = 2 /* through the points in ZIRK_DSP_PARAMETER_MAPPING */
} ZIRK_DSP_PARAMETER_MAPPING_TYPE;

/* How an editor maps the range of a float parameter to a dial, with the points of ZIRK_DSP_PARAMETER_MAPPING_POINTS. */
typedef struct ZIRK_DSP_PARAMETER_MAPPING
{
    ZIRK_DSP_PARAMETER_MAPPING_TYPE type;
    struct
    {
        int count;        /* the number of points */
        float *values;    /* the parameter's value at each point */
        float *positions; /* the position of each point on the dial, 0 to 1 */
    } points;
} ZIRK_DSP_PARAMETER_MAPPING;

/* The range of a float parameter. */
typedef struct ZIRK_DSP_PARAMETER_DESC_FLOAT
{
    float min;
    float max;
    float defaultvalue;
    ZIRK_DSP_PARAMETER_MAPPING mapping;
} ZIRK_DSP_PARAMETER_DESC_FLOAT;

/* The range of an int parameter. */
typedef struct ZIRK_DSP_PARAMETER_DESC_INT
{
    int min;
    int max;
    int defaultvalue;
    bool maxisinfinite;            /* whether the highest value means "infinite" */
    const char *const *valuenames; /* a name for each value from `min` up, or null */
} ZIRK_DSP_PARAMETER_DESC_INT;

/* The default of a bool parameter. */
typedef struct ZIRK_DSP_PARAMETER_DESC_BOOL
{
    bool defaultvalue;
    const char *const *valuenames; /* the names for false and true, or null */
} ZIRK_DSP_PARAMETER_DESC_BOOL;

/* The content of a data parameter. */
typedef struct ZIRK_DSP_PARAMETER_DESC_DATA
{
    ZIRK_DSP_PARAMETER_DATA_TYPE datatype;
} ZIRK_DSP_PARAMETER_DESC_DATA;

/* One parameter of a unit. The engine keeps values inside the range, but does not set the default: do that in the
   unit's `create` callback. */
typedef struct ZIRK_DSP_PARAMETER_DESC
{
    ZIRK_DSP_PARAMETER_TYPE type; /* also says which of `floatdesc`, `intdesc`, `booldesc` and `datadesc` is set */
    char name[16];
    char label[16];          /* the unit of the value, such as "dB", "Hz" or "%" */
    const char *description; /* what the parameter does, for people */
    __extension__ union      /* C has unions without a name only since C11 */
    {
        ZIRK_DSP_PARAMETER_DESC_FLOAT floatdesc;
        ZIRK_DSP_PARAMETER_DESC_INT intdesc;
        ZIRK_DSP_PARAMETER_DESC_BOOL booldesc;
        ZIRK_DSP_PARAMETER_DESC_DATA datadesc;
    };
} ZIRK_DSP_PARAMETER_DESC;

/* Describes a type of DSP unit. Clear the record, then set `sdkversion`, `name` and everything that the unit needs. The
   engine copies the record and its parameter descriptions. Keep what the parameter descriptions point to (texts, names
   of values, points of a mapping) as long as the type or a unit of it exists. */
typedef struct ZIRK_DSP_DESCRIPTION
{
    unsigned int sdkversion; /* ZIRK_DSP_SDK_VERSION */
    char name[32];
    unsigned int version; /* the version of the unit itself */
    int numinputbuffers;  /* for `process`: 0 for a generator, otherwise 1 */
    int numoutputbuffers; /* for `process`: 0 if no other unit may read the output, otherwise 1 */
    ZIRK_DSP_CREATE_CALLBACK create;
    ZIRK_DSP_RELEASE_CALLBACK release;
    ZIRK_DSP_RESET_CALLBACK reset;
    ZIRK_DSP_READ_CALLBACK read;       /* processes the sound; the simpler way */
    ZIRK_DSP_PROCESS_CALLBACK process; /* processes the sound; use this or `read` */
    ZIRK_DSP_SETPOSITION_CALLBACK setposition;

    int numparameters;
    ZIRK_DSP_PARAMETER_DESC **paramdesc; /* a pointer for each parameter */
    ZIRK_DSP_SETPARAMETERFLOAT_CALLBACK setparameterfloat;
    ZIRK_DSP_SETPARAMETERINT_CALLBACK setparameterint;
    ZIRK_DSP_SETPARAMETERBOOL_CALLBACK setparameterbool;
    ZIRK_DSP_SETPARAMETERDATA_CALLBACK setparameterdata;
    ZIRK_DSP_GETPARAMETERFLOAT_CALLBACK getparameterfloat;
    ZIRK_DSP_GETPARAMETERINT_CALLBACK getparameterint;
    ZIRK_DSP_GETPARAMETERBOOL_CALLBACK getparameterbool;
    ZIRK_DSP_GETPARAMETERDATA_CALLBACK getparameterdata;

    /* For units with `read`: returns whether the unit has anything to do. Return ZIRK_ERR_DSP_SILENCE when the inputs
       are idle and the unit's own sound, such as an echo, has ended. An event waits for this result before it stops.
       Without this callback, the event waits for ten seconds of silence. */
    ZIRK_DSP_PROCESSQUERY_CALLBACK processquery;
    void *userdata; /* the user data that each new unit starts with; see DSP::setUserData */
    /* Records with an `sdkversion` up to 105 end before `systemregister`. The callbacks `systemregister`,
       `systemderegister` and `mixstage` only work for types that are registered or loaded, not for
       System::createDSP. */
    ZIRK_DSP_SYSTEMREGISTER_CALLBACK systemregister;
    ZIRK_DSP_SYSTEMDEREGISTER_CALLBACK systemderegister;
    ZIRK_DSP_MIXSTAGE_CALLBACK mixstage;
} ZIRK_DSP_DESCRIPTION;

/* --- The content of data parameters --- */

/* How loud a unit makes its input. The engine uses this to decide which channels are audible. */
typedef struct ZIRK_DSP_PARAMETER_OVERALLGAIN
{
    float linear_gain; /* the gain from the input to the output */
    /* The gain of sound that leaves the unit in another way than through its output, for example through a send. The
       engine adds this gain to linear_gain. */
    float linear_gain_additive;
} ZIRK_DSP_PARAMETER_OVERALLGAIN;

/* The position of a sound, for units that know one listener. */
typedef struct ZIRK_DSP_PARAMETER_3DATTRIBUTES
{
    ZIRK_3D_ATTRIBUTES relative; /* as seen from the listener */
    ZIRK_3D_ATTRIBUTES absolute; /* in the world */
} ZIRK_DSP_PARAMETER_3DATTRIBUTES;

/* The position of a sound, for several listeners. */
typedef struct ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI
{
    int numlisteners;
    ZIRK_3D_ATTRIBUTES relative[ZIRK_MAX_LISTENERS]; /* as seen from each listener */
    float weight[ZIRK_MAX_LISTENERS];                /* how much each listener counts, 0 to 1 */
    ZIRK_3D_ATTRIBUTES absolute;                     /* in the world */
} ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI;

/* Whether a unit uses its sidechain. */
typedef struct ZIRK_DSP_PARAMETER_SIDECHAIN
{
    int sidechainenable; /* 0 or 1 */
} ZIRK_DSP_PARAMETER_SIDECHAIN;

/* The spectrum that ZIRK_DSP_TYPE_FFT measures. */
typedef struct ZIRK_DSP_PARAMETER_FFT
{
    int length;      /* the window in samples; each spectrum has length / 2 + 1 values */
    int numchannels; /* the number of spectra */
    /* A spectrum for each channel, from low to high frequencies. The value of a sine wave is its amplitude. */
    float *spectrum[ZIRK_MAX_CHANNEL_WIDTH];
} ZIRK_DSP_PARAMETER_FFT;

/* The distances between which an event gets softer. */
typedef struct ZIRK_DSP_PARAMETER_ATTENUATION_RANGE
{
    float min; /* the distance at which the event begins to get softer */
    float max; /* the distance at which the event stops getting softer */
} ZIRK_DSP_PARAMETER_ATTENUATION_RANGE;

/* The gain that a compressor or expander applies at the moment. */
typedef struct ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE
{
    int numchannels;
    float rms[ZIRK_MAX_CHANNEL_WIDTH]; /* the linear gain of each channel, as the RMS over the last block */
} ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE;

/* Whether a unit's sound ends by itself. */
typedef struct ZIRK_DSP_PARAMETER_FINITE_LENGTH
{
    /* 1 while the sound of the unit will end by itself. An event then lets the unit play to its end, until the unit
       returns ZIRK_ERR_DSP_SILENCE. */
    int finite;
} ZIRK_DSP_PARAMETER_FINITE_LENGTH;

/* The loudness that ZIRK_DSP_TYPE_LOUDNESS_METER measures, according to ITU-R BS.1770, in LUFS. For the percentiles,
   passages that are 20 dB quieter than the average don't count. */
typedef struct ZIRK_DSP_LOUDNESS_METER_INFO_TYPE
{
    float momentaryloudness;      /* over the last 0.4 s */
    float shorttermloudness;      /* over the last 3 s */
    float integratedloudness;     /* since the start or the last restart */
    float loudness10thpercentile; /* 10 % of the short-term values are below this */
    float loudness95thpercentile; /* 95 % of the short-term values are below this */
    float loudnesshistogram[66];  /* the number of blocks of each loudness, from -60 LUFS upwards in steps of 1 */
    float maxtruepeak;            /* the highest true peak, in dBTP */
    float maxmomentaryloudness;   /* the highest momentary loudness */
} ZIRK_DSP_LOUDNESS_METER_INFO_TYPE;

/* --- For programs that use units --- */

/* The levels that DSP::getMeteringInfo returns. */
typedef struct ZIRK_DSP_METERING_INFO
{
    int numsamples;                          /* frames measured between the last two calls of System::update */
    float peaklevel[ZIRK_MAX_CHANNEL_WIDTH]; /* the peak of each channel, linear; 1.0 is full scale */
    float rmslevel[ZIRK_MAX_CHANNEL_WIDTH];  /* the RMS of each channel, linear */
    short numchannels;
} ZIRK_DSP_METERING_INFO;

/* What the callback of DSP::setCallback reports. */
typedef enum ZIRK_DSP_CALLBACK_TYPE ZIRK_INT32
{
    /* You can free the data that you have passed to DSP::setParameterData. `data`: a ZIRK_DSP_DATA_PARAMETER_INFO. */
    ZIRK_DSP_CALLBACK_DATAPARAMETERRELEASE = 0
} ZIRK_DSP_CALLBACK_TYPE;

/* The callback of DSP::setCallback. */
typedef ZIRK_RESULT (*ZIRK_DSP_CALLBACK)(ZIRK_DSP *dsp, ZIRK_DSP_CALLBACK_TYPE type, void *data);

/* Data that the engine does not need any more. */
typedef struct ZIRK_DSP_DATA_PARAMETER_INFO
{
    void *data;          /* the pointer that you have passed to DSP::setParameterData */
    unsigned int length; /* in bytes */
    int index;           /* the parameter for which the data was set */
} ZIRK_DSP_DATA_PARAMETER_INFO;

/* --- Functions that the engine offers to units --- */

/* A complex number: a value of a Fourier transform. */
typedef struct ZIRK_COMPLEX
{
    float real;
    float imag;
} ZIRK_COMPLEX;

/* Fourier transforms of real signals. `size`: the number of samples, a power of two from 16 to 65536. `window`: `size`
   factors for the signal, or null. `signalhop`: the number of floats from one sample to the next: 1 for a mono buffer,
   the number of channels for one channel of an interleaved buffer.
   `dft` has `size` values: value k is the sum of signal[n] * exp(+2 pi i k n / size). So the imaginary parts have the
   opposite sign of those in most libraries. The second half mirrors the first; the inverse transform does not read it.
   Neither function divides by `size`: a transform and its inverse return `size` times the signal. */
typedef struct ZIRK_DSP_STATE_DFT_FUNCTIONS
{
    ZIRK_RESULT(*fftreal)
    (ZIRK_DSP_STATE *state, int size, const float *signal, ZIRK_COMPLEX *dft, const float *window, int signalhop);
    ZIRK_RESULT(*inversefftreal)
    (ZIRK_DSP_STATE *state, int size, const ZIRK_COMPLEX *dft, float *signal, const float *window, int signalhop);
} ZIRK_DSP_STATE_DFT_FUNCTIONS;

/* How sound gets softer between the minimum and the maximum distance. */
typedef enum ZIRK_DSP_PAN_3D_ROLLOFF_TYPE ZIRK_INT32
{
    ZIRK_DSP_PAN_3D_ROLLOFF_LINEARSQUARED = 0,
    ZIRK_DSP_PAN_3D_ROLLOFF_LINEAR = 1,
    ZIRK_DSP_PAN_3D_ROLLOFF_INVERSE = 2,
    ZIRK_DSP_PAN_3D_ROLLOFF_INVERSETAPERED = 3,
    ZIRK_DSP_PAN_3D_ROLLOFF_CUSTOM = 4 /* the gain is always 1 */
} ZIRK_DSP_PAN_3D_ROLLOFF_TYPE;

/* How far sumSurroundMatrix turns the channels of a surround source for a given `rotation`. */
typedef unsigned int ZIRK_DSP_PAN_SURROUND_FLAGS;
/* `rotation` is in degrees, but the channels move from speaker to speaker. In 5.1, there are 5 speakers around the
   listener. So a rotation of 72 degrees (360 / 5) moves each channel to the position of the next speaker, even if the
   speakers are not evenly spaced. */
#define ZIRK_DSP_PAN_SURROUND_DEFAULT 0x00000000
#define ZIRK_DSP_PAN_SURROUND_EXACT_ROTATION 0x00000001 /* each channel turns by exactly `rotation` degrees */

/* Functions that compute gains for panning. They add the gains to a matrix that has a row for each channel of the
   target and a column for each channel of the source. `hop`: the number of values from the start of one row to the
   start of the next. Gains are linear. Directions, extents and rotations are in degrees: 0 is in front, positive angles
   are to the right. ZIRK_SPEAKERMODE_DEFAULT is the speaker mode of the system.
   `extent`: the angle over which the sound is spread. `rotation`: turns the channels of the source inside the extent.
   `overallgain`: a factor for all gains. `lowfrequencygain`: the gain of the low-frequency channel of the source; if
   the source has none, the gain to the low-frequency speaker. */
typedef struct ZIRK_DSP_STATE_PAN_FUNCTIONS
{
    /* Mixes all channels of `source` to mono; the matrix has one row. */
    ZIRK_RESULT(*sumMonoMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, float *matrix, float lowfrequencygain, float overallgain);
    /* Mixes all channels of `source` to stereo. `pan`: -100 (left) to 100 (right). */
    ZIRK_RESULT(*sumStereoMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, int hop, float *matrix, float pan, float lowfrequencygain,
     float overallgain);
    /* Places a surround source on the speakers of `target`. */
    ZIRK_RESULT(*sumSurroundMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, ZIRK_SPEAKERMODE target, int hop, float *matrix,
     ZIRK_DSP_PAN_SURROUND_FLAGS flags, float direction, float extent, float rotation, float lowfrequencygain,
     float overallgain);
    /* Places a mono source on the speakers of `target`. */
    ZIRK_RESULT(*sumMonoToSurroundMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE target, int hop, float *matrix, float direction, float extent,
     float lowfrequencygain, float overallgain);
    /* Places a stereo source on the speakers of `target`. */
    ZIRK_RESULT(*sumStereoToSurroundMatrix)
    (ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE target, int hop, float *matrix, float direction, float extent,
     float rotation, float lowfrequencygain, float overallgain);
    /* Returns the gain at `distance`; the rolloff scale of System::set3DSettings applies. */
    ZIRK_RESULT(*getRolloffGain)
    (ZIRK_DSP_STATE *state, ZIRK_DSP_PAN_3D_ROLLOFF_TYPE rolloff, float *gain, float distance, float mindistance,
     float maxdistance);
} ZIRK_DSP_STATE_PAN_FUNCTIONS;

/* All functions that the engine offers to units. `type` of memory can always be 0. `source`: a file name, which the log
   shows as the one that uses the memory. */
typedef struct ZIRK_DSP_STATE_FUNCTIONS
{
    /* Returns memory that is set to 0 and aligned for any type; null if there is not enough. */
    void *(*alloc)(unsigned int size, ZIRK_MEMORY_TYPE type, const char *source);
    void *(*realloc)(void *memory, unsigned int size, ZIRK_MEMORY_TYPE type, const char *source);
    void (*free)(void *memory, ZIRK_MEMORY_TYPE type, const char *source);
    /* Returns the sample rate of the mixer in Hz. */
    ZIRK_RESULT (*getsamplerate)(ZIRK_DSP_STATE *state, int *rate);
    /* Returns the largest number of frames that one call can process. */
    ZIRK_RESULT (*getblocksize)(ZIRK_DSP_STATE *state, unsigned int *blocksize);
    const ZIRK_DSP_STATE_DFT_FUNCTIONS *dft;
    const ZIRK_DSP_STATE_PAN_FUNCTIONS *pan;
    /* Returns the speaker modes of the mixer and of the output. */
    ZIRK_RESULT (*getspeakermode)(ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE *mixer, ZIRK_SPEAKERMODE *output);
    /* Returns the clock of the unit in samples, and the part of the current block in which the unit plays. In the chain
       of a group, this is the clock of the group. A unit that a channel plays counts the samples that it has generated,
       and continues to count when it is played again. */
    ZIRK_RESULT(*getclock)
    (ZIRK_DSP_STATE *state, uint64_t *clock, unsigned int *offset, unsigned int *length);
    /* Returns where the listeners are. Set `numlisteners` to the size of the `attributes` array before the call; it
       receives the number of listeners. */
    ZIRK_RESULT (*getlistenerattributes)(ZIRK_DSP_STATE *state, int *numlisteners, ZIRK_3D_ATTRIBUTES *attributes);
    /* Writes a message to the engine's log; `format` works as in printf. */
    void (*log)(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
    /* Returns the pointer of DSP::setUserData. */
    ZIRK_RESULT (*getuserdata)(ZIRK_DSP_STATE *state, void **userdata);
} ZIRK_DSP_STATE_FUNCTIONS;

/* The state of one unit. Every callback of the unit receives it. */
struct ZIRK_DSP_STATE
{
    void *instance;               /* belongs to the engine */
    void *plugindata;             /* your own data: set it in `create`, free it in `release` */
    unsigned int channelmask;     /* always 0 */
    ZIRK_SPEAKERMODE speakermode; /* the speaker mode that DSP::setChannelFormat has set */
    float *sidechaindata;         /* the sidechain signal of this block, interleaved; null if there is none */
    /* The number of channels in `sidechaindata`. With a parameter of the type ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN,
       this number is always that of the input. */
    int sidechainchannels;
    const ZIRK_DSP_STATE_FUNCTIONS *functions; /* what the engine offers */
    int systemobject;                          /* the number of the unit's system in this process, 0 to 7 */
};

#endif
