/* A codec as its author writes it: "RAMP" and a 32-bit count of samples, which rise from 0 by 1. */
#include "zirk_codec.h"

#include <string.h>

/* Decodes a format whose samples are computed, not stored. openFile checks the header and
   allocates a Ramp, which the other callbacks reach through plugindata until closeFile frees it.
   readSamples turns the position into sample values and advances it, and setPosition only moves
   it, so a seek does not touch the file. */
struct Ramp
{
    /* The codec's waveformat points at this member, so the record must live as long as the codec
       is open. */
    ZIRK_CODEC_WAVEFORMAT format;
    unsigned int position;
};

static ZIRK_RESULT openFile(ZIRK_CODEC_STATE *codec, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    char magic[4];
    unsigned int length = 0;
    unsigned int read = 0;
    (void)mode;
    (void)exinfo;
    /* This test comes before the allocation, so a file of another format is refused with nothing
       to free. */
    if (codec->functions->read(codec, magic, sizeof magic, &read) != ZIRK_OK || memcmp(magic, "RAMP", 4) != 0)
        return ZIRK_ERR_FORMAT;
    if (codec->functions->read(codec, &length, sizeof length, &read) != ZIRK_OK)
        return ZIRK_ERR_FORMAT;

    struct Ramp *ramp = codec->functions->alloc(sizeof *ramp, 8, __FILE__, __LINE__);
    if (!ramp)
        return ZIRK_ERR_NO_MEMORY;
    /* Sets the position to 0, and with it the format fields that are not filled in below. */
    memset(ramp, 0, sizeof *ramp);
    ramp->format.format = ZIRK_SOUND_FORMAT_PCM16;
    ramp->format.channels = 1;
    ramp->format.frequency = 48000;
    ramp->format.lengthpcm = length;
    /* One channel of 16 bits takes 2 bytes per sample: 1000 samples are 2000 bytes. */
    ramp->format.lengthbytes = length * 2;
    codec->waveformat = &ramp->format;
    codec->plugindata = ramp;
    codec->functions->metadata(codec, ZIRK_TAGTYPE_UNKNOWN, "TITLE", "A ramp", 6, ZIRK_TAGDATATYPE_UTF8, 1);
    return ZIRK_OK;
}

static ZIRK_RESULT closeFile(ZIRK_CODEC_STATE *codec)
{
    codec->functions->free(codec->plugindata, __FILE__, __LINE__);
    return ZIRK_OK;
}

static ZIRK_RESULT readSamples(ZIRK_CODEC_STATE *codec, void *buffer, unsigned int samples, unsigned int *samplesread)
{
    struct Ramp *ramp = codec->plugindata;
    const unsigned int left = ramp->format.lengthpcm - ramp->position;
    /* With a length of 10, a position of 8 and a request for 4, samples 8 and 9 are written and
       the result is ZIRK_ERR_FILE_EOF with a count of 2. A request for exactly 2 still returns
       ZIRK_OK. */
    const unsigned int count = samples < left ? samples : left;
    for (unsigned int i = 0; i < count; i++)
        ((short *)buffer)[i] = (short)ramp->position++;
    *samplesread = count;
    return count < samples ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
}

static ZIRK_RESULT setPosition(ZIRK_CODEC_STATE *codec, int subsound, unsigned int position, ZIRK_TIMEUNIT postype)
{
    (void)subsound;
    (void)postype;
    ((struct Ramp *)codec->plugindata)->position = position;
    return ZIRK_OK;
}

const ZIRK_CODEC_DESCRIPTION *ZIRKGetCodecDescription(void)
{
    static const ZIRK_CODEC_DESCRIPTION description = {.apiversion = ZIRK_CODEC_PLUGIN_VERSION,
                                                       .name = "Test Ramp",
                                                       .version = 0x00010000,
                                                       .timeunits = ZIRK_TIMEUNIT_PCM,
                                                       .open = openFile,
                                                       .close = closeFile,
                                                       .read = readSamples,
                                                       .setposition = setPosition};
    return &description;
}
