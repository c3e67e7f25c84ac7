// If the output reads the main mix from a ring buffer, too (the main ring buffer), the port's ring buffer uses the same
// positions, so that both play together.
#include "output/dsp_porthead.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/mix_kernels.h"
#include "output/output.h"

#include <algorithm>
#include <cstring>
#include <utility>

// The data of the unit.
struct PortHead
{
    OutputRingBuffer ring;
    bool hasWritten = false; // the unit has written to the ring buffer since the last reset
    bool fadesIn = false;    // the next block fades in
};

static PortHead *headOf(const ZIRK_DSP_STATE *state)
{
    return static_cast<PortHead *>(state->plugindata);
}
static OutputRingBuffer *ringOf(const ZIRK_DSP_STATE *state)
{
    return &headOf(state)->ring;
}

static ZIRK_RESULT create(ZIRK_DSP_STATE *state)
{
    state->plugindata = make<PortHead>().release();
    return state->plugindata ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

static ZIRK_RESULT release(ZIRK_DSP_STATE *state)
{
    Owned<PortHead>{headOf(state)};
    state->plugindata = nullptr;
    return ZIRK_OK;
}

static ZIRK_RESULT reset(ZIRK_DSP_STATE *)
{
    return ZIRK_OK;
}

// Writes the input to the ring buffer, and also passes it on as the unit's output.
static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                           ZIRK_DSP_BUFFER_ARRAY *out, bool, ZIRK_DSP_PROCESS_OPERATION op)
{
    if (op == ZIRK_DSP_PROCESS_QUERY)
        return ZIRK_OK;
    OutputRingBuffer &ring = *ringOf(state);
    ZIRK_ASSERT_TEXT(ring.isInit(), "instance->mRingBuffer.isInit()", ZIRK_ERR_INTERNAL_FAULT);
    const int channels = in->buffernumchannels[0];
    const uint32_t bytes = length * uint32_t(channels) * uint32_t(sizeof(float));
    ZIRK_CHECK_TEXT(bytes == ring.blockSizeBytes(),
                    "length * channels * sizeof(float) == (unsigned int)instance->mRingBuffer.blockSizeBytes()");
    const uint32_t storedBytes = std::min(bytes, ring.blockSizeBytes());
    if (const OutputRingBuffer *mainRing = DSPI::from(state)->mSystem->mOutputRingBuffer;
        mainRing && !ring.hasSameWritePosition(*mainRing))
        ring.syncWritePosition(*mainRing); // this is the first block, or the previous block could not be mixed
    void *const block = ring.writePtr();
    memcpy(block, in->buffers[0], storedBytes);
    memset(static_cast<char *>(block) + storedBytes, 0, ring.blockSizeBytes() - storedBytes);
    headOf(state)->hasWritten = true;
    if (std::exchange(headOf(state)->fadesIn, false))
    {
        const uint32_t rampFrames = std::min(length, kRampSamples);
        applyGainRamp(static_cast<float *>(block), int(ring.bytesPerFrame() / sizeof(float)), rampFrames, 0, 1,
                      rampFrames);
    }
    ring.writeAdvance();
    std::copy_n(in->buffers[0], length * uint32_t(channels), out->buffers[0]);
    return ZIRK_OK;
}

// Sets the number of channels of the port, and creates its ring buffer.
static ZIRK_RESULT setParameterInt(ZIRK_DSP_STATE *state, int, int channels)
{
    const SystemCore &system = *DSPI::from(state)->mSystem;
    OutputRingBuffer &ring = *ringOf(state);
    const uint32_t frameBytes = uint32_t(channels) * uint32_t(sizeof(float));
    const OutputRingBuffer *const mainRing = system.mOutputRingBuffer;
    // The port's ring buffer is as long as the main ring buffer, because both use the same positions. Without a main
    // ring buffer, the port's ring buffer needs space for the frames that the device reads in a single call, at the
    // device's rate, and for the blocks by which the port is delayed: see Output::startPorts.
    const uint32_t blocks =
        mainRing ? system.mBlocksAhead : 5 + uint32_t(system.mDSPSampleRate / system.mOutput->mSampleRate);
    headOf(state)->hasWritten = false;
    if (ring.canReuse(system.mDSPBlockSize, blocks, frameBytes) && (!mainRing || ring.hasSameWritePosition(*mainRing)))
        return ZIRK_OK; // an output that restarts keeps the blocks that were mixed ahead
    ring.freeBuffer();
    return ring.init(system.mDSPBlockSize, blocks, frameBytes, 0);
}

static ZIRK_RESULT getParameterInt(ZIRK_DSP_STATE *, int, int *, char *)
{
    return ZIRK_OK;
}

// Drops the blocks that have been mixed so far. If a sound started in them, the rest of the sound fades in.
void ZIRK_PortHead_ResetBuffer(DSPI *unit, int silentBlocks)
{
    PortHead &head = *headOf(&unit->mState);
    head.fadesIn = std::exchange(head.hasWritten, false);
    OutputRingBuffer &ring = head.ring;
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
    ring.read(buffer, frames * ring.bytesPerFrame(), /*advance*/ true);
    return ZIRK_OK;
}

void ZIRK_PortHead_ReadSilence(DSPI *unit, void *buffer, uint32_t frames)
{
    const OutputRingBuffer &ring = *ringOf(&unit->mState);
    const uint32_t bytes = frames * ring.bytesPerFrame();
    ring.logStarvation(bytes, 0);
    memset(buffer, 0, bytes);
}

void ZIRK_PortHead_CopyReadCursor(DSPI *unit, const OutputRingBuffer &mainRing)
{
    ringOf(&unit->mState)->syncReadPosition(mainRing);
}

bool ZIRK_PortHead_HasSameWritePosition(DSPI *unit, const OutputRingBuffer &mainRing)
{
    return ringOf(&unit->mState)->hasSameWritePosition(mainRing);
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
