/* A unit as its author writes it: multiplies the sound by "Gain". */
#include "zirk_dsp.h"

/* Scales each sample by one float, which is the whole state of the unit. create allocates it in
   plugindata, setGain and getGain write and read it, readBlock applies it, and release frees it.
   The description ties these callbacks to the engine and declares the parameter. */
static ZIRK_RESULT create(ZIRK_DSP_STATE *state)
{
    state->plugindata = state->functions->alloc(sizeof(float), 0, __FILE__);
    /* Tested before the gain is written, since the next line goes through this pointer. */
    if (!state->plugindata)
        return ZIRK_ERR_NO_MEMORY;
    *(float *)state->plugindata = 1.0f;
    return ZIRK_OK;
}

static ZIRK_RESULT release(ZIRK_DSP_STATE *state)
{
    state->functions->free(state->plugindata, 0, __FILE__);
    return ZIRK_OK;
}

static ZIRK_RESULT readBlock(ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int inchannels,
                             int *outchannels)
{
    /* Read once, so the whole block is scaled by the same value even if the parameter changes
       meanwhile. */
    const float gain = *(float *)state->plugindata;
    /* Covers the samples of all channels in one pass: a length of 512 with 2 channels makes 1024
       steps. */
    for (unsigned int i = 0; i < length * (unsigned int)inchannels; i++)
        out[i] = in[i] * gain;
    *outchannels = inchannels;
    return ZIRK_OK;
}

static ZIRK_RESULT setGain(ZIRK_DSP_STATE *state, int index, float value)
{
    (void)index;
    *(float *)state->plugindata = value;
    return ZIRK_OK;
}

static ZIRK_RESULT getGain(ZIRK_DSP_STATE *state, int index, float *value, char *valuestr)
{
    (void)index;
    (void)valuestr;
    *value = *(float *)state->plugindata;
    return ZIRK_OK;
}

const ZIRK_DSP_DESCRIPTION *ZIRKGetDSPDescription(void)
{
    static ZIRK_DSP_PARAMETER_DESC gain = {.type = ZIRK_DSP_PARAMETER_TYPE_FLOAT, .name = "Gain"};
    /* The description keeps a pointer to this array, and the array one to the parameter, so both
       are static like the description. */
    static ZIRK_DSP_PARAMETER_DESC *parameters[] = {&gain};
    static ZIRK_DSP_DESCRIPTION description = {.sdkversion = ZIRK_DSP_SDK_VERSION,
                                               .name = "Test Gain",
                                               .version = 0x00010002,
                                               .numinputbuffers = 1,
                                               .numoutputbuffers = 1,
                                               .create = create,
                                               .release = release,
                                               .read = readBlock,
                                               .numparameters = 1,
                                               .paramdesc = parameters,
                                               .setparameterfloat = setGain,
                                               .getparameterfloat = getGain};
    /* Filled in before the description is returned; further calls write the same values again. */
    gain.floatdesc.max = 4.0f;
    /* Matches the gain that create sets, so a new unit starts at the default that it declares. */
    gain.floatdesc.defaultvalue = 1.0f;
    return &description;
}
