/* For authors of codecs (file formats): the description of a codec, the records that its callbacks receive, and the
   functions that the engine offers to it.

   When a sound is created, the engine asks one codec after the other whether it can read the file. To use a codec in
   your own program, pass its ZIRK_CODEC_DESCRIPTION to System::registerCodec. To make a plugin library that programs
   load with System::loadPlugin, export this function:

       const ZIRK_CODEC_DESCRIPTION *ZIRKGetCodecDescription(void); */
#ifndef ZIRK_CODEC_H
#define ZIRK_CODEC_H

#include "zirk_common.h"

/* The value for ZIRK_CODEC_DESCRIPTION::apiversion. */
#define ZIRK_CODEC_PLUGIN_VERSION 1

typedef struct ZIRK_CODEC_STATE ZIRK_CODEC_STATE;

/* The format of a sound, or of one of its subsounds. Clear the record before you fill it. */
typedef struct ZIRK_CODEC_WAVEFORMAT
{
    const char *name;         /* the name of the sound; may be null */
    ZIRK_SOUND_FORMAT format; /* the format of the samples that the `read` callback returns */
    int channels;
    int frequency;            /* Hz */
    unsigned int lengthbytes; /* the size of the sound data in the file, in bytes */
    unsigned int lengthpcm;   /* the length in samples; 0xFFFFFFFF if it can't be known */
    /* If `read` can only return blocks of one size: that size in samples. Otherwise 0. */
    unsigned int pcmblocksize;
    unsigned int loopstart; /* in samples; 0 without a loop */
    unsigned int loopend;   /* in samples; 0 without a loop */
    /* ZIRK_3D, and a ZIRK_LOOP_* mode, which is used if the program sets none. For a stream, ZIRK_LOOP_OFF also wins
       over the program's ZIRK_LOOP_NORMAL, and the mode of the subsound with which it begins applies to all. */
    ZIRK_MODE mode;
    unsigned int channelmask; /* no effect */
    ZIRK_CHANNELORDER channelorder;
    float peakvolume; /* the highest amplitude, 1.0 is full scale; 0 if it is unknown */
} ZIRK_CODEC_WAVEFORMAT;

/* The callbacks of a codec. They run on the thread that creates the sound, and for streams on the stream thread. For
   each codec state only one callback runs at a time. */

/* Opens a file. Return ZIRK_ERR_FORMAT if the file has another format: the engine then asks the next codec. After any
   other failure, System::createSound fails. On success, set `numsubsounds` in the state and, unless the codec has a
   `getwaveformat` callback, `waveformat`. `usermode` and `userexinfo` are those of System::createSound; `userexinfo`
   may be null. */
typedef ZIRK_RESULT (*ZIRK_CODEC_OPEN_CALLBACK)(ZIRK_CODEC_STATE *codec, ZIRK_MODE usermode,
                                                ZIRK_CREATESOUNDEXINFO *userexinfo);
/* Frees what `open` has allocated. It is also called after an `open` that failed; `plugindata` is null then, unless
   `open` has set it. */
typedef ZIRK_RESULT (*ZIRK_CODEC_CLOSE_CALLBACK)(ZIRK_CODEC_STATE *codec);
/* Decodes the next `samples` frames to `buffer`, with the channels interleaved. Returns ZIRK_ERR_FILE_EOF at the
   end. */
typedef ZIRK_RESULT (*ZIRK_CODEC_READ_CALLBACK)(ZIRK_CODEC_STATE *codec, void *buffer, unsigned int samples,
                                                unsigned int *samplesread);
/* Returns the length in the unit `lengthtype`. */
typedef ZIRK_RESULT (*ZIRK_CODEC_GETLENGTH_CALLBACK)(ZIRK_CODEC_STATE *codec, unsigned int *length,
                                                     ZIRK_TIMEUNIT lengthtype);
/* Moves to another position, from which the next `read` continues. `postype`: one of the `timeunits` in the
   description. */
typedef ZIRK_RESULT (*ZIRK_CODEC_SETPOSITION_CALLBACK)(ZIRK_CODEC_STATE *codec, int subsound, unsigned int position,
                                                       ZIRK_TIMEUNIT postype);
/* Returns the position in the unit `postype`. */
typedef ZIRK_RESULT (*ZIRK_CODEC_GETPOSITION_CALLBACK)(ZIRK_CODEC_STATE *codec, unsigned int *position,
                                                       ZIRK_TIMEUNIT postype);
/* Called when the engine has created the sound object of a subsound. Add sync points here. */
typedef ZIRK_RESULT (*ZIRK_CODEC_SOUNDCREATE_CALLBACK)(ZIRK_CODEC_STATE *codec, int subsound, ZIRK_SOUND *sound);
/* Returns the format of a subsound. `index`: 0 for a sound without subsounds. */
typedef ZIRK_RESULT (*ZIRK_CODEC_GETWAVEFORMAT_CALLBACK)(ZIRK_CODEC_STATE *codec, int index,
                                                         ZIRK_CODEC_WAVEFORMAT *waveformat);

/* Describes a codec. `open` and `read` are needed: without them the engine never uses the codec. All other callbacks
   may be null. */
typedef struct ZIRK_CODEC_DESCRIPTION
{
    unsigned int apiversion; /* ZIRK_CODEC_PLUGIN_VERSION */
    const char *name;
    unsigned int version; /* the version of the codec itself */
    int defaultasstream;  /* 1: sounds become streams unless the program sets ZIRK_CREATESAMPLE */
    /* The units that `setposition` can use, combined with |: ZIRK_TIMEUNIT_PCM, _PCMBYTES or _MS must be among them. */
    ZIRK_TIMEUNIT timeunits;
    ZIRK_CODEC_OPEN_CALLBACK open;
    ZIRK_CODEC_CLOSE_CALLBACK close;
    ZIRK_CODEC_READ_CALLBACK read;
    ZIRK_CODEC_GETLENGTH_CALLBACK getlength;
    ZIRK_CODEC_SETPOSITION_CALLBACK setposition;
    ZIRK_CODEC_GETPOSITION_CALLBACK getposition;
    ZIRK_CODEC_SOUNDCREATE_CALLBACK soundcreate;
    ZIRK_CODEC_GETWAVEFORMAT_CALLBACK getwaveformat; /* null: the engine reads `waveformat` in the state */
} ZIRK_CODEC_DESCRIPTION;

/* What the position is relative to when a codec calls `seek` (ZIRK_CODEC_STATE_FUNCTIONS). With
   ZIRK_CODEC_SEEK_METHOD_CURRENT and _END the position is read as an int, so it can be negative. */
typedef enum ZIRK_CODEC_SEEK_METHOD ZIRK_INT32
{
    ZIRK_CODEC_SEEK_METHOD_SET = 0,     /* the start of the sound's data */
    ZIRK_CODEC_SEEK_METHOD_CURRENT = 1, /* the current position */
    ZIRK_CODEC_SEEK_METHOD_END = 2      /* the end of the file */
} ZIRK_CODEC_SEEK_METHOD;

/* The functions that the engine offers to codecs. `file` and `line`: the place in your code that uses the memory; the
   log shows it. */
typedef struct ZIRK_CODEC_STATE_FUNCTIONS
{
    /* Adds a tag to the sound. `unique`: 1 replaces the tag that has the same type and name, 0 adds another one. */
    ZIRK_RESULT(*metadata)
    (ZIRK_CODEC_STATE *codec, ZIRK_TAGTYPE tagtype, char *name, void *data, unsigned int datalen,
     ZIRK_TAGDATATYPE datatype, int unique);
    /* Returns memory whose address is a multiple of `align`, which must be a power of two; null if there is not
       enough. */
    void *(*alloc)(unsigned int size, unsigned int align, const char *file, int line);
    void (*free)(void *memory, const char *file, int line);
    /* Writes a message to the engine's log; `format` works as in printf. */
    void (*log)(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
    /* Reads the next `sizebytes` bytes of the file. */
    ZIRK_RESULT (*read)(ZIRK_CODEC_STATE *codec, void *buffer, unsigned int sizebytes, unsigned int *bytesread);
    /* Moves to another position in the file, in bytes. */
    ZIRK_RESULT (*seek)(ZIRK_CODEC_STATE *codec, unsigned int position, ZIRK_CODEC_SEEK_METHOD method);
    /* Returns the position in the file in bytes, counted from the start of the sound's data. */
    ZIRK_RESULT (*tell)(ZIRK_CODEC_STATE *codec, unsigned int *position);
    /* Returns the number of bytes from the start of the sound's data to the end of the file. */
    ZIRK_RESULT (*size)(ZIRK_CODEC_STATE *codec, unsigned int *size);
} ZIRK_CODEC_STATE_FUNCTIONS;

/* The state of a codec for one open file. Every callback of the codec receives it. */
struct ZIRK_CODEC_STATE
{
    void *plugindata; /* your own data: set it in `open`, free it in `close` */
    /* Set this in `open`: a record for each subsound, or a single one if there are no subsounds. */
    ZIRK_CODEC_WAVEFORMAT *waveformat;
    const ZIRK_CODEC_STATE_FUNCTIONS *functions; /* what the engine offers */
    int numsubsounds;                            /* set this in `open`; 0 for a sound without subsounds */
};

#endif
