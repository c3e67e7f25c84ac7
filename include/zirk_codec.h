/* For authors of codecs: the record that describes a file format, what its callbacks receive, and the services that the
   engine offers to it.

   A library exports `const ZIRK_CODEC_DESCRIPTION *ZIRKGetCodecDescription(void)` and is loaded with
   System::loadPlugin; a host may also hand its own record to System::registerCodec. When a sound is created, the codecs
   are asked in turn whether they know its file. */
#ifndef ZIRK_CODEC_H
#define ZIRK_CODEC_H

#include "zirk_common.h"

/* For ZIRK_CODEC_DESCRIPTION::apiversion. */
#define ZIRK_CODEC_PLUGIN_VERSION 1

typedef struct ZIRK_CODEC_STATE ZIRK_CODEC_STATE;

/* What a codec says about a sound, or about each of its subsounds. */
typedef struct ZIRK_CODEC_WAVEFORMAT
{
    const char *name;
    ZIRK_SOUND_FORMAT format; /* of the samples that `read` gives */
    int channels;
    int frequency;             /* Hz */
    unsigned int lengthbytes;  /* of the sound data in the file */
    unsigned int lengthpcm;    /* samples; 0xFFFFFFFF when nobody can know */
    unsigned int pcmblocksize; /* samples that `read` gives at a time, when it can give no other number; else 0 */
    unsigned int loopstart;    /* samples; both 0 without a loop */
    unsigned int loopend;
    ZIRK_MODE mode; /* ZIRK_3D, and a ZIRK_LOOP_ mode for when the host names none */
    unsigned int channelmask;
    ZIRK_CHANNELORDER channelorder;
    float peakvolume; /* the loudest sample, 0 when unknown */
} ZIRK_CODEC_WAVEFORMAT;

/* The callbacks of a codec. They run on the thread that creates the sound, and for a stream on the stream thread, one
   at a time for each codec state. */

/* ZIRK_ERR_FORMAT when the file is not of this format; any other failure ends the search for a codec. On success
   `waveformat` and `numsubsounds` of the state are set, or `getwaveformat` answers. `userexinfo` may be null. */
typedef ZIRK_RESULT (*ZIRK_CODEC_OPEN_CALLBACK)(ZIRK_CODEC_STATE *codec, ZIRK_MODE usermode,
                                                ZIRK_CREATESOUNDEXINFO *userexinfo);
/* Also after an `open` that failed: `plugindata` is null then unless that has set it. */
typedef ZIRK_RESULT (*ZIRK_CODEC_CLOSE_CALLBACK)(ZIRK_CODEC_STATE *codec);
/* `samples` for each channel, interleaved. ZIRK_ERR_FILE_EOF at the end. */
typedef ZIRK_RESULT (*ZIRK_CODEC_READ_CALLBACK)(ZIRK_CODEC_STATE *codec, void *buffer, unsigned int samples,
                                                unsigned int *samplesread);
typedef ZIRK_RESULT (*ZIRK_CODEC_GETLENGTH_CALLBACK)(ZIRK_CODEC_STATE *codec, unsigned int *length,
                                                     ZIRK_TIMEUNIT lengthtype);
/* `postype` is one of the description's time units. */
typedef ZIRK_RESULT (*ZIRK_CODEC_SETPOSITION_CALLBACK)(ZIRK_CODEC_STATE *codec, int subsound, unsigned int position,
                                                       ZIRK_TIMEUNIT postype);
typedef ZIRK_RESULT (*ZIRK_CODEC_GETPOSITION_CALLBACK)(ZIRK_CODEC_STATE *codec, unsigned int *position,
                                                       ZIRK_TIMEUNIT postype);
/* The engine has made a sound of this subsound: the place to add sync points. */
typedef ZIRK_RESULT (*ZIRK_CODEC_SOUNDCREATE_CALLBACK)(ZIRK_CODEC_STATE *codec, int subsound, ZIRK_SOUND *sound);
typedef ZIRK_RESULT (*ZIRK_CODEC_GETWAVEFORMAT_CALLBACK)(ZIRK_CODEC_STATE *codec, int index,
                                                         ZIRK_CODEC_WAVEFORMAT *waveformat);

/* A file format. All callbacks but `open` and `read` may be null: without these it is refused. */
typedef struct ZIRK_CODEC_DESCRIPTION
{
    unsigned int apiversion; /* ZIRK_CODEC_PLUGIN_VERSION */
    const char *name;
    unsigned int version;    /* the codec's own */
    int defaultasstream;     /* 1: sounds are streams unless the host asks for a sample */
    ZIRK_TIMEUNIT timeunits; /* those that `setposition` takes, added up: PCM, PCMBYTES or MS among them */
    ZIRK_CODEC_OPEN_CALLBACK open;
    ZIRK_CODEC_CLOSE_CALLBACK close;
    ZIRK_CODEC_READ_CALLBACK read;
    ZIRK_CODEC_GETLENGTH_CALLBACK getlength;
    ZIRK_CODEC_SETPOSITION_CALLBACK setposition;
    ZIRK_CODEC_GETPOSITION_CALLBACK getposition;
    ZIRK_CODEC_SOUNDCREATE_CALLBACK soundcreate;
    ZIRK_CODEC_GETWAVEFORMAT_CALLBACK getwaveformat; /* null: the state's `waveformat` array answers */
} ZIRK_CODEC_DESCRIPTION;

/* Where `seek` counts from. */
typedef enum ZIRK_CODEC_SEEK_METHOD ZIRK_INT32
{
    ZIRK_CODEC_SEEK_METHOD_SET = 0,
    ZIRK_CODEC_SEEK_METHOD_CURRENT = 1,
    ZIRK_CODEC_SEEK_METHOD_END = 2
} ZIRK_CODEC_SEEK_METHOD;

/* The services of the engine. `file` and `line` say in the log who asks for memory. */
typedef struct ZIRK_CODEC_STATE_FUNCTIONS
{
    /* Adds a tag to the sound; with `unique` 1 it replaces the one of the same type and name. */
    ZIRK_RESULT(*metadata)
    (ZIRK_CODEC_STATE *codec, ZIRK_TAGTYPE tagtype, char *name, void *data, unsigned int datalen,
     ZIRK_TAGDATATYPE datatype, int unique);
    void *(*alloc)(unsigned int size, unsigned int align, const char *file, int line); /* or null */
    void (*free)(void *memory, const char *file, int line);
    void (*log)(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
    /* The sound's file. Positions count from where the sound's data begin. */
    ZIRK_RESULT (*read)(ZIRK_CODEC_STATE *codec, void *buffer, unsigned int sizebytes, unsigned int *bytesread);
    ZIRK_RESULT (*seek)(ZIRK_CODEC_STATE *codec, unsigned int position, ZIRK_CODEC_SEEK_METHOD method);
    ZIRK_RESULT (*tell)(ZIRK_CODEC_STATE *codec, unsigned int *position);
    ZIRK_RESULT (*size)(ZIRK_CODEC_STATE *codec, unsigned int *size);
} ZIRK_CODEC_STATE_FUNCTIONS;

/* What every callback of a codec receives: one for each open file. */
struct ZIRK_CODEC_STATE
{
    void *plugindata;                  /* the codec's own: set it in `open`, free it in `close` */
    ZIRK_CODEC_WAVEFORMAT *waveformat; /* for `open` to set: one record for each subsound, or one */
    const ZIRK_CODEC_STATE_FUNCTIONS *functions;
    int numsubsounds; /* for `open` to set: 0 for a plain sound */
};

#endif
