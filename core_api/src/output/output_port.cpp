// Ports: additional streams that the device plays beside the main mix.
//
// The channel groups of a port feed its head, a unit that stores their sound (dsp_porthead.cpp). From there, a path
// leads to the device: a resampler if the port has another rate than the mixer, and for buffered outputs the ring
// buffer `staging`. The device reads the main mix first, and then the same frames of each port. In between, the frames
// of the ports are in `staging`.
#include "core/speakers.h"
#include "core/systemcore.h"
#include "dsp/dsp_resampler.h"
#include "dsp/mix_kernels.h"
#include "output/dsp_porthead.h"
#include "output/output.h"
#include "runtime/firstfailure.h"
#include "runtime/os.h"

#include <algorithm>
#include <utility>

constexpr int kChannelCountParameter = 0;
constexpr uint32_t kResamplerLookaheadFrames = 16; // no resampling method reads further ahead

// Opens the port in the device. Keeps the path of an earlier use, unless the device has changed the format of the port.
ZIRK_RESULT Output::openport(OutputPort *port)
{
    ZIRK_ASSERT(mDescription.openport, ZIRK_ERR_NOT_SUPPORTED);
    ZIRK_ASSERT(port, ZIRK_ERR_BAD_ARGUMENT);
    int id = 0;
    int rate = 0;
    const int oldChannels = port->channels;
    const ZIRK_RESULT openResult =
        mDescription.openport(&mState, port->portType, port->portIndex, &id, &rate, &port->channels, &port->format);
    if (openResult != ZIRK_OK)
        disconnectPort(port); // the device doesn't have this port: the main mix plays without it
    ZIRK_TRY(openResult);
    port->portId = id;
    FirstFailure result;
    if (!port->rate || rate != port->rate || port->channels != oldChannels)
    {
        result.note(disconnectPort(port));
        result.note(connectPort(port, rate));
    }
    if (result == ZIRK_OK)
        result.note(port->head->setActive(true));
    if (result != ZIRK_OK)
    {
        closeport(port);
        disconnectPort(port);
    }
    return result;
}

// Creates the path from the port's head to the device. If the port has the sample rate of the main mix, the device
// reads the port and the main mix at the same positions. At another rate, the device may ask for the next block of the
// port before it asks for the next block of the main mix. So the port is delayed by one block.
ZIRK_RESULT Output::connectPort(OutputPort *port, int rate)
{
    ZIRK_REQUIRE(port->channels > 0 && rate > 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(port->head->setParameterInt(kChannelCountParameter, port->channels));
    ZIRK_TRY(port->head->setChannelFormat(0, port->channels, speakerModeFromChannels(port->channels)));
    if (rate != mSystem->mDSPSampleRate)
        ZIRK_TRY(createResampler(mSystem, mSystem->mDSPBlockSize, port->channels, mSystem->mDSPSampleRate, rate,
                                 copyportResampleCallback, port, &port->resampler));
    const uint32_t blockLength = mSystem->mDSPBlockSize;
    const bool hasMainRate = rate == mSampleRate;
    if (mSystem->mOutputRingBuffer)
    {
        const uint32_t silentFrames = hasMainRate ? 0 : blockLength + kResamplerLookaheadFrames;
        const uint32_t stagingFrames =
            mSystem->mBlocksAhead * blockLength + silentFrames + (hasMainRate ? 0 : blockLength);
        port->staging = make<AudioRing>();
        ZIRK_REQUIRE(port->staging, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(port->staging->init(stagingFrames, port->channels));
        port->staging->writeSilence(silentFrames);
        port->isBehind = !ZIRK_PortHead_HasSameWritePosition(port->head, *mSystem->mOutputRingBuffer);
    }
    port->rate = rate;
    return ZIRK_OK;
}

ZIRK_RESULT Output::disconnectPort(OutputPort *port)
{
    port->rate = 0;
    port->staging.reset();
    port->isBehind = port->hasStarted = false;
    return releaseResampler(port->resampler);
}

// Closes the port in the device, and only then deactivates the head. So channel groups that were just disconnected from
// the port can fade out.
ZIRK_RESULT Output::closeport(OutputPort *port)
{
    ZIRK_ASSERT(port, ZIRK_ERR_BAD_ARGUMENT);
    if (port->portId == -1)
        return ZIRK_OK;
    FirstFailure result;
    if (mDescription.closeport)
        result.note(mDescription.closeport(&mState, port->portId));
    port->portId = -1;
    result.note(port->head->setActive(false));
    return result;
}

// Called when the device reads the main mix. Starts the ports that were opened since the previous read. The mixer
// renders a new block for the ports when the main mix needs its next block. A port that has another rate than the main
// mix may need the new block earlier. So such a port begins with a silent block: while this block plays, the mixer
// renders the next one. If the resampler of the main mix has only just started a block, one silent block may be too
// short, and the port begins with two.
void Output::startPorts()
{
    SystemCrit lock{mSystem, CRIT_PORTS};
    const DSPResampler *const mainResampler = mSystem->mOutputResampler;
    // If the resampler's position is within this number of frames, it has only just started the block.
    const int framesAtBlockStart = int(kResamplerLookaheadFrames) + mSystem->mDSPSampleRate / mSampleRate;
    const bool mainHasJustStartedBlock = mainResampler && mainResampler->hasPlayedFewerThan(framesAtBlockStart);
    for (OutputPort *port : mSystem->mPortList)
    {
        if (port->hasStarted || !port->rate)
            continue;
        port->hasStarted = true;
        const bool hasMainRate = port->rate == mSampleRate;
        if (hasMainRate && port->resampler)
            port->resampler->synchronize(*mSystem->mOutputResampler);
        if (!port->staging)
            // The second argument is the number of silent blocks.
            ZIRK_PortHead_ResetBuffer(port->head, hasMainRate ? 0 : 1 + mainHasJustStartedBlock);
        else if (mainHasJustStartedBlock && !hasMainRate)
            port->staging->writeSilence(mSystem->mDSPBlockSize);
    }
}

// Stores the frames that each port must play together with the `frames` frames of the main mix that the device is
// reading now. If the device doesn't fetch them in time, the oldest frames are dropped. Where the main mix has an
// underrun, the ports are silent, too. So they stay synchronised with the main mix.
void Output::storePortFrames(uint32_t frames, uint32_t validFrames)
{
    SystemCrit lock{mSystem, CRIT_PORTS};
    for (OutputPort *port : mSystem->mPortList)
    {
        if (!port->staging || !port->hasStarted)
            continue;
        AudioRing &staging = *port->staging;
        if (const uint32_t freeFrames = staging.freeFrames(); freeFrames < frames)
            staging.skip(std::min(frames - freeFrames, staging.filledFrames()));
        float *staged = mPortBuffer.get(uint64_t(frames) * uint32_t(port->channels));
        if (port->isBehind || !staged)
        {
            staging.writeSilence(frames);
            continue;
        }
        // Reads from the same position as the main mix. Otherwise a port that has missed a block would always read too
        // late, and get frames that the mixer is overwriting.
        ZIRK_PortHead_CopyReadCursor(port->head, *mSystem->mOutputRingBuffer);
        if (validFrames > 0)
            ZIRK_PortHead_Read(port->head, staged, validFrames);
        staging.write(staged, validFrames);
        staging.writeSilence(frames - validFrames);
    }
}

// Reads frames of the port at the mixer's rate. Missing frames are silent.
static ZIRK_RESULT readPort(OutputPort *port, float *buffer, uint32_t frames)
{
    if (!port->staging)
        return ZIRK_PortHead_Read(port->head, buffer, frames);
    const uint32_t validFrames = port->staging->read(buffer, frames);
    std::fill_n(buffer + size_t(validFrames) * uint32_t(port->channels),
                (frames - validFrames) * uint32_t(port->channels), 0.0f);
    return ZIRK_OK;
}

// Called by the resampler of a port when it needs more frames at the mixer's rate.
ZIRK_RESULT Output::copyportResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *)
{
    return readPort(static_cast<OutputPort *>(static_cast<void *>(DSPI::from(state)->mUserData)),
                    static_cast<float *>(buffer), *frames);
}

// The caller holds CRIT_PORTS.
OutputPort *Output::findPort(int portId) const
{
    for (OutputPort *port : mSystem->mPortList)
        if (port->portId == portId)
            return port;
    return nullptr;
}

// Called by the device when it needs the next frames of a port. Converts them to the format of the port.
ZIRK_RESULT Output::copyPort(ZIRK_OUTPUT_STATE *state, int portId, void *buffer, uint32_t frames)
{
    Output *output = from(state);
    SystemCrit lock{output->mSystem, CRIT_PORTS};
    OutputPort *port = output->findPort(portId);
    // The device may ask for a port that is still being opened, and is not in the list yet. This loop waits for this
    // port only, not for all ports: some devices only open their next port after copyPort() has returned.
    while (!port && output->mSystem->mIsOpeningPort)
    {
        lock.leave();
        ZIRK_OS_Time_Sleep(1);
        lock.enter();
        port = output->findPort(portId);
    }
    ZIRK_REQUIRE(port, ZIRK_ERR_BAD_HANDLE);
    const uint64_t samples = uint64_t(port->channels) * frames;
    const bool canMixIntoBuffer = port->format == ZIRK_SOUND_FORMAT_PCMFLOAT && uintptr_t(buffer) % 16 == 0;
    float *mixed = canMixIntoBuffer ? static_cast<float *>(buffer) : output->mPortBuffer.get(samples);
    ZIRK_REQUIRE(mixed, ZIRK_ERR_NO_MEMORY);
    int channels = port->channels;
    if (!port->hasStarted && !port->staging)
        ZIRK_PortHead_ReadSilence(port->head, mixed, frames);
    else if (!port->hasStarted)
        std::fill_n(mixed, samples, 0.0f);
    else if (port->resampler)
        ZIRK_TRY(port->resampler->readInternal(mixed, &channels, frames));
    else
        ZIRK_TRY(readPort(port, mixed, frames));
    if (!canMixIntoBuffer)
        ZIRK_TRY(convertPCM(buffer, mixed, port->format, ZIRK_SOUND_FORMAT_PCMFLOAT, uint32_t(samples), 1, 1,
                            /*clip*/ false, 1.0f));
    return ZIRK_OK;
}
