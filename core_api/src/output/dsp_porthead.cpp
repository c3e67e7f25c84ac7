#include "output/dsp_porthead.h"
#include "output/outputringbuffer.h"

#include <algorithm>
#include <cstring>

static OutputRingBuffer *ringOf(const ZIRK_DSP_STATE *state)
{
    return static_cast<OutputRingBuffer *>(state->plugindata);
}

static ZIRK_RESULT create(ZIRK_DSP_STATE *state)
{
    state->plugindata = make<OutputRingBuffer>().release();
    return state->plugindata ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

static ZIRK_RESULT release(ZIRK_DSP_STATE *state)
{
    Owned<OutputRingBuffer>{ringOf(state)};
    state->plugindata = nullptr;
    return ZIRK_OK;
}

static ZIRK_RESULT reset(ZIRK_DSP_STATE *)
{
    return ZIRK_OK;
}

static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                           ZIRK_DSP_BUFFER_ARRAY *out, bool, ZIRK_DSP_PROCESS_OPERATION op)
{
    if (op == ZIRK_DSP_PROCESS_QUERY)
        return ZIRK_OK;
    OutputRingBuffer &ring = *ringOf(state);
    ZIRK_ASSERT_TEXT(ring.isInit(), "instance->mRingBuffer.isInit()", ZIRK_ERR_INTERNAL_FAULT);
    const uint32_t bytes = length * uint32_t(in->buffernumchannels[0]) * uint32_t(sizeof(float));
    ZIRK_CHECK_TEXT(bytes == ring.blockSizeBytes(),
                    "length * channels * sizeof(float) == (unsigned int)instance->mRingBuffer.blockSizeBytes()");
    const uint32_t stored = std::min(bytes, ring.blockSizeBytes());
    if (const OutputRingBuffer *main = DSPI::from(state)->mSystem->mOutputRingBuffer; main && !ring.isInStep(*main))
        ring.syncWritePosition(*main); // its first block, or one before it could not be mixed
    auto *block = static_cast<char *>(ring.writePtr());
    memcpy(block, in->buffers[0], stored);
    memset(block + stored, 0, ring.blockSizeBytes() - stored);
    ring.writeAdvance();
    memcpy(out->buffers[0], in->buffers[0], bytes);
    return ZIRK_OK;
}

static ZIRK_RESULT setParameterInt(ZIRK_DSP_STATE *state, int, int channels)
{
    const SystemCore &system = *DSPI::from(state)->mSystem;
    OutputRingBuffer &ring = *ringOf(state);
    ring.freeBuffer();
    // As long as the main one, since they share positions.
    return ring.init(system.mDSPBlockSize, system.mBlocksAhead, uint32_t(channels) * uint32_t(sizeof(float)), 0);
}

static ZIRK_RESULT getParameterInt(ZIRK_DSP_STATE *, int, int *, char *)
{
    return ZIRK_OK;
}

void ZIRK_PortHead_ResetBuffer(DSPI *unit, int silentBlocks)
{
    OutputRingBuffer &ring = *ringOf(&unit->mState);
    ring.reset();
    for (; silentBlocks > 0; --silentBlocks)
    {
        memset(ring.writePtr(), 0, ring.blockSizeBytes());
        ring.writeAdvance();
    }
}

ZIRK_RESULT ZIRK_PortHead_Read(DSPI *unit, void *buffer, uint32_t frames)
{
    OutputRingBuffer &ring = *ringOf(&unit->mState);
    ring.read(buffer, frames * ring.bytesPerSample(), true);
    return ZIRK_OK;
}

void ZIRK_PortHead_CopyReadCursor(DSPI *unit, const OutputRingBuffer &main)
{
    ringOf(&unit->mState)->syncReadPosition(main);
}

bool ZIRK_PortHead_IsInStep(DSPI *unit, const OutputRingBuffer &main)
{
    return ringOf(&unit->mState)->isInStep(main);
}

const DSPRegistration *ZIRK_PortHead_GetDescription()
{
    static ZIRK_DSP_PARAMETER_DESC channelCount = {
        .type = ZIRK_DSP_PARAMETER_TYPE_INT,
        .name = "Channel Count",
        .description = "Device channel count. Default = 2",
        .intdesc = {.min = 1, .max = ZIRK_MAX_CHANNEL_WIDTH, .defaultvalue = 2}};
    static ZIRK_DSP_PARAMETER_DESC *parameters[] = {&channelCount};
    static const ZIRK_DSP_DESCRIPTION description = {.sdkversion = ZIRK_DSP_SDK_VERSION,
                                                     .name = "ZIRK Port Head",
                                                     .version = 0x10000,
                                                     .numinputbuffers = 1,
                                                     .numoutputbuffers = 1,
                                                     .create = create,
                                                     .release = release,
                                                     .reset = reset,
                                                     .process = process,
                                                     .numparameters = 1,
                                                     .paramdesc = parameters,
                                                     .setparameterint = setParameterInt,
                                                     .getparameterint = getParameterInt};
    static const DSPRegistration registration = {.mDescription = &description, .mInstanceSize = sizeof(DSPI)};
    return &registration;
}
