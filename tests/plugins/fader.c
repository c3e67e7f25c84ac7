/* A unit that replaces the built-in fader: its record tells the type, and has a layout that is fixed. */
#include "zirk_dsp.h"

#include <string.h>

/* Registers a unit of the fader type that passes its input on unchanged and reports a constant
   gain of 1. The entry point returns a Registration as an untyped pointer; its first member leads
   to the public description with the callbacks. The order and types of the members are therefore a
   contract with the reader, even for those that stay zero here. */
struct Registration
{
    const ZIRK_DSP_DESCRIPTION *unit;
    const char *name;
    int size;
    unsigned int handle;
    int type;
    const void *setup;
    void *library;
    unsigned short channels, events;
    void *event;
};

static ZIRK_RESULT copyBlock(ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int inchannels,
                             int *outchannels)
{
    (void)state;
    /* The length counts samples per channel: 512 with 2 channels copies 1024 floats, or 4096
       bytes. */
    memcpy(out, in, length * (unsigned int)inchannels * sizeof(float));
    *outchannels = inchannels;
    return ZIRK_OK;
}

static ZIRK_RESULT getGain(ZIRK_DSP_STATE *state, int index, float *value, char *valuestr)
{
    (void)state, (void)index;
    *value = 1;
    strcpy(valuestr, "1"); /* without a check: `valuestr` is never null */
    return ZIRK_OK;
}

const void *ZIRKGetDSPDescriptionEx(void)
{
    static ZIRK_DSP_PARAMETER_DESC gain = {.type = ZIRK_DSP_PARAMETER_TYPE_FLOAT, .name = "Gain"};
    static ZIRK_DSP_PARAMETER_DESC *parameters[] = {&gain};
    static const ZIRK_DSP_DESCRIPTION unit = {.sdkversion = ZIRK_DSP_SDK_VERSION,
                                              .name = "Test Fader",
                                              .numinputbuffers = 1,
                                              .numoutputbuffers = 1,
                                              .read = copyBlock,
                                              .numparameters = 1,
                                              .paramdesc = parameters,
                                              .getparameterfloat = getGain};
    /* Static, because the caller gets the address and uses it after the return. */
    static const struct Registration registration = {.unit = &unit, .type = ZIRK_DSP_TYPE_FADER};
    return &registration;
}
