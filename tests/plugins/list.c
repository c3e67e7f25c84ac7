/* A library with several plugins, and an entry of a kind that nobody knows. */
#include "zirk_codec.h"
#include "zirk_dsp.h"

/* Offers one DSP unit and one codec through a single list, whose entries pair a type with a
   description. The codec refuses each file with ZIRK_ERR_FORMAT and delivers no samples. */
static ZIRK_RESULT notMine(ZIRK_CODEC_STATE *codec, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    (void)codec, (void)mode, (void)exinfo;
    return ZIRK_ERR_FORMAT;
}

static ZIRK_RESULT readNothing(ZIRK_CODEC_STATE *codec, void *buffer, unsigned int samples, unsigned int *read)
{
    (void)codec, (void)buffer, (void)samples, (void)read;
    return ZIRK_ERR_FILE_EOF;
}

const ZIRK_PLUGINLIST *ZIRKGetPluginDescriptionList(void)
{
    static ZIRK_DSP_DESCRIPTION unit = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "Test Listed Unit"};
    static ZIRK_CODEC_DESCRIPTION codec = {
        .apiversion = ZIRK_CODEC_PLUGIN_VERSION, .name = "Test Listed Codec", .open = notMine, .read = readNothing};
    /* The entry of type 7 stands between the two others, so a reader has to step over it to reach
       the codec. ZIRK_PLUGINTYPE_MAX ends the list. */
    static const ZIRK_PLUGINLIST list[] = {{ZIRK_PLUGINTYPE_DSP, &unit},
                                           {(ZIRK_PLUGINTYPE)7, &unit},
                                           {ZIRK_PLUGINTYPE_CODEC, &codec},
                                           {ZIRK_PLUGINTYPE_MAX, 0}};
    return list;
}
