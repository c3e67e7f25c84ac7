/* An output as its author writes it: in each update it mixes a block and keeps its loudest sample, which a host reads
   through System::getOutputHandle. */
#include "zirk_output.h"

/* Pulls sound from the mixer and measures it instead of playing it. init fixes the format to
   stereo floats and allocates a Meter with a buffer for one block. Each update fills that buffer
   and raises the peak, getHandle gives out the Meter itself, and closeDevice frees both
   allocations. */
struct Meter
{
    /* Highest sample value since init; nothing resets it between blocks. */
    float peak;
    int blocks;
    unsigned int length;
    int channels;
    float *buffer;
};

static ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int selecteddriver, ZIRK_INITFLAGS flags, int *outputrate,
                        ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, ZIRK_SOUND_FORMAT *outputformat,
                        int dspbufferlength, int *dspnumbuffers, int *dspnumadditionalbuffers, void *extradriverdata)
{
    (void)selecteddriver, (void)flags, (void)outputrate, (void)dspnumbuffers, (void)dspnumadditionalbuffers,
        (void)extradriverdata;
    *speakermode = ZIRK_SPEAKERMODE_STEREO;
    *speakermodechannels = 2;
    *outputformat = ZIRK_SOUND_FORMAT_PCMFLOAT;

    struct Meter *meter = state->alloc(sizeof *meter, 8, __FILE__, __LINE__);
    if (!meter)
        return ZIRK_ERR_NO_MEMORY;
    meter->peak = 0;
    meter->blocks = 0;
    meter->channels = 2;
    meter->length = (unsigned int)dspbufferlength;
    /* Two channels of floats: a block length of 1024 takes 2048 floats, or 8192 bytes. The loop in
       update relies on the same factor of 2. */
    meter->buffer = state->alloc(meter->length * 2 * sizeof(float), 16, __FILE__, __LINE__);
    state->plugindata = meter;
    return meter->buffer ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

static ZIRK_RESULT closeDevice(ZIRK_OUTPUT_STATE *state)
{
    struct Meter *meter = state->plugindata;
    /* The buffer goes first, because its address is stored in the record that is freed next. */
    state->free(meter->buffer, __FILE__, __LINE__);
    state->free(meter, __FILE__, __LINE__);
    state->plugindata = 0;
    return ZIRK_OK;
}

static ZIRK_RESULT update(ZIRK_OUTPUT_STATE *state)
{
    struct Meter *meter = state->plugindata;
    const ZIRK_RESULT result = state->readfrommixer(state, meter->buffer, meter->length);
    /* The result is part of the condition, so a block that the mixer failed to deliver leaves the
       peak as it was. Such a block is still counted below. */
    for (unsigned int i = 0; result == ZIRK_OK && i < meter->length * 2; i++)
        if (meter->buffer[i] > meter->peak)
            meter->peak = meter->buffer[i];
    meter->blocks++;
    return result;
}

/* The host gets the live record, not a copy: its layout must match what the host expects, and the
   pointer is valid only until closeDevice. */
static ZIRK_RESULT getHandle(ZIRK_OUTPUT_STATE *state, void **handle)
{
    *handle = state->plugindata;
    return ZIRK_OK;
}

const ZIRK_OUTPUT_DESCRIPTION *ZIRKGetOutputDescription(void)
{
    static const ZIRK_OUTPUT_DESCRIPTION description = {.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION,
                                                        .name = "Test Meter",
                                                        .version = 0x00010000,
                                                        .method = ZIRK_OUTPUT_METHOD_DIRECT,
                                                        .init = init,
                                                        .close = closeDevice,
                                                        .update = update,
                                                        .gethandle = getHandle};
    return &description;
}
