// Ports: a second stream to the device beside the main mix.
#include "core/speakers.h"
#include "core/systemcore.h"
#include "dsp/dsp_resampler.h"
#include "dsp/mix_kernels.h"
#include "output/dsp_porthead.h"
#include "output/output.h"

#include <algorithm>
#include <cstring>

constexpr int kChannelCountParameter = 0;

static uint32_t bytesOf(const OutputPort *port, uint32_t frames)
{
    return frames * uint32_t(port->channels) * uint32_t(sizeof(float));
}

ZIRK_RESULT Output::openport(OutputPort *info)
{
    ZIRK_ASSERT(mDescription.openport, ZIRK_ERR_NOT_SUPPORTED);
    ZIRK_ASSERT(info, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(!info->resampler, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT(!info->stagingBuffer, ZIRK_ERR_INTERNAL_FAULT);

    int id = 0;
    int rate = 0;
    ZIRK_TRY(
        mDescription.openport(&mState, info->portType, info->portIndex, &id, &rate, &info->channels, &info->format));
    info->portId = id;
    const ZIRK_RESULT result = connectPort(info, rate);
    if (result != ZIRK_OK)
        closeport(info);
    return result;
}

// Builds what lies between the port's head and the device.
ZIRK_RESULT Output::connectPort(OutputPort *info, int rate)
{
    ZIRK_TRY(info->head->setParameterInt(kChannelCountParameter, info->channels));
    ZIRK_TRY(info->head->setChannelFormat(0, info->channels, speakerModeFromChannels(info->channels)));
    if (rate != mSystem->mDSPSampleRate)
    {
        ZIRK_TRY(createResampler(mSystem, mSystem->mDSPBlockSize, info->channels, mSystem->mDSPSampleRate, rate,
                                 copyportResampleCallback, info, &info->resampler));
        info->syncResampler = mSystem->mOutputResampler != nullptr;
    }
    if (mSystem->mOutputRingBuffer)
    {
        info->stagingSizeBytes = bytesOf(info, mSystem->mBlocksAhead * mSystem->mDSPBlockSize);
        info->stagingBuffer = makeArray<char>(info->stagingSizeBytes);
        ZIRK_REQUIRE(info->stagingBuffer, ZIRK_ERR_NO_MEMORY);
        info->copyReadCursor = info->copyWriteCursor = true;
    }
    else
        ZIRK_PortHead_ResetBuffer(info->head);
    ZIRK_TRY(info->head->setActive(true));
    return ZIRK_OK;
}

ZIRK_RESULT Output::closeport(OutputPort *info)
{
    ZIRK_ASSERT(info, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(info->portId != -1, ZIRK_OK);
    ZIRK_TRY(info->head->setActive(false));
    if (mDescription.closeport)
        ZIRK_TRY(mDescription.closeport(&mState, info->portId));
    info->portId = -1;
    info->stagingBuffer.reset();
    info->stagingSizeBytes = info->stagingWriteBytes = info->stagingReadBytes = 0;
    info->copyReadCursor = info->copyWriteCursor = info->syncResampler = false;
    return releaseResampler(info->resampler);
}

// Keeps what each port plays beside the frames that the device has just read, until it asks for the port. What a device
// did not fetch in time makes room for the new.
void Output::stagePorts(uint32_t frames)
{
    SystemCrit lock{mSystem, CRIT_PORTS};
    for (OutputPort *info : mSystem->mPortList)
    {
        if (!info->stagingBuffer)
            continue;
        const uint32_t bytes = std::min(bytesOf(info, frames), info->stagingSizeBytes);
        if (info->stagingWriteBytes + bytes > info->stagingSizeBytes)
            info->stagingWriteBytes = info->stagingReadBytes = 0;
        char *staged = info->stagingBuffer.get() + info->stagingWriteBytes;
        if (info->copyWriteCursor) // the port's ring is not in step with the main one yet
        {
            memset(staged, 0, bytes);
            info->copyReadCursor = true;
        }
        else
            ZIRK_PortHead_Read(info->head, staged, bytes / bytesOf(info, 1));
        info->stagingWriteBytes += bytes;
    }
}

// Frames of the port at the mixer's rate. What is missing is silent.
static ZIRK_RESULT readPort(OutputPort *info, float *buffer, uint32_t frames)
{
    if (!info->stagingBuffer)
        return ZIRK_PortHead_Read(info->head, buffer, frames);
    const uint32_t wanted = bytesOf(info, frames);
    const uint32_t bytes = std::min(wanted, info->stagingWriteBytes - info->stagingReadBytes);
    memcpy(buffer, info->stagingBuffer.get() + info->stagingReadBytes, bytes);
    memset(reinterpret_cast<char *>(buffer) + bytes, 0, wanted - bytes);
    info->stagingReadBytes += bytes;
    return ZIRK_OK;
}

ZIRK_RESULT Output::copyportResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *)
{
    return readPort(static_cast<OutputPort *>(static_cast<void *>(DSPI::from(state)->mUserData)),
                    static_cast<float *>(buffer), *frames);
}

ZIRK_RESULT Output::copyPort(ZIRK_OUTPUT_STATE *state, int portId, void *buffer, uint32_t frames)
{
    Output *output = from(state);
    SystemCrit lock{output->mSystem, CRIT_PORTS};
    for (OutputPort *info : output->mSystem->mPortList)
    {
        if (info->portId != portId)
            continue;
        const uint64_t samples = uint64_t(info->channels) * frames;
        const bool direct = info->format == ZIRK_SOUND_FORMAT_PCMFLOAT && uintptr_t(buffer) % 16 == 0;
        float *mixed = direct ? static_cast<float *>(buffer) : output->mPortBuffer.get(samples);
        ZIRK_REQUIRE(mixed, ZIRK_ERR_NO_MEMORY);
        int channels = info->channels;
        if (info->resampler)
            ZIRK_TRY(info->resampler->readInternal(mixed, &channels, frames));
        else
            ZIRK_TRY(readPort(info, mixed, frames));
        if (info->stagingReadBytes == info->stagingWriteBytes)
            info->stagingReadBytes = info->stagingWriteBytes = 0;
        if (!direct)
            ZIRK_TRY(convertPCM(buffer, mixed, info->format, ZIRK_SOUND_FORMAT_PCMFLOAT, uint32_t(samples), 1, 1, false,
                                1.0f));
        return ZIRK_OK;
    }
    return ZIRK_ERR_BAD_HANDLE;
}
