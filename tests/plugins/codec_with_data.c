/* A codec whose record goes on behind the public one, in a layout that is fixed, and contains data of its own. */
#include "zirk_codec.h"

struct CodecWithData
{
    ZIRK_CODEC_DESCRIPTION codec;
    int type, size;
    void *library;
    unsigned int handle;
    int number, data[2];
    void *callbacks[12];
};

static ZIRK_RESULT refuseFile(ZIRK_CODEC_STATE *codec, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    (void)codec, (void)mode, (void)exinfo;
    return ZIRK_ERR_FORMAT;
}

static ZIRK_RESULT readNothing(ZIRK_CODEC_STATE *codec, void *buffer, unsigned int samples, unsigned int *samplesread)
{
    (void)codec, (void)buffer, (void)samples, (void)samplesread;
    return ZIRK_ERR_FILE_EOF;
}

const void *ZIRKGetCodecDescriptionEx(void)
{
    static const struct CodecWithData codec = {.codec = {.apiversion = ZIRK_CODEC_PLUGIN_VERSION,
                                                         .name = "Test Codec With Data",
                                                         .open = refuseFile,
                                                         .read = readNothing},
                                               .data = {1, 2}};
    return &codec;
}
