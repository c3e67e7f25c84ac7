// How the device gets the sound of the DSP graph. Each of these functions gets its frames from the next one:
//
//     mix         called for the device, which needs frames at its own rate and in its own format
//     mixOutput   returns floats at the mixer's rate: from the ring buffer if there is one, otherwise from mixSystem()
//     mixSystem   mixes one block, and calls the host before and after
//     mixGraph    runs the units of the graph
//
// With a ring buffer, the mixer thread calls mixAhead(), which writes blocks of mixSystem() into the buffer. Without
// one, the thread that drives the device also mixes. A port is a second stream of the device beside the main mix: see
// output_port.cpp.
#include "output/output.h"
#include "core/systemcore.h"
#include "dsp/downmix.h"
#include "dsp/dsp_emulated.h"
#include "dsp/dsp_resampler.h"
#include "dsp/mix_kernels.h"
#include "dsp/object3d.h"
#include "output/dsp_porthead.h"
#include "runtime/debug.h"
#include "runtime/firstfailure.h"
#include "runtime/guid.h"
#include "runtime/plugin_services.h"

#include <algorithm>
#include <cstring>
#include <utility>

// After a device has disappeared, each call to it fails immediately, until an update has replaced the output. The
// device thread pauses between these calls, so that the update gets processor time.
constexpr uint32_t kFailurePauseMs = 5;

// ---- Functions that an output plugin can call. ----

static ZIRK_RESULT readFromMixer(ZIRK_OUTPUT_STATE *state, void *buffer, unsigned int length)
{
    return Output::from(state)->mix(buffer, length);
}

static ZIRK_RESULT requestReset(ZIRK_OUTPUT_STATE *state)
{
    Output::from(state)->mRestartRequested = true;
    return ZIRK_OK;
}

// ---- Start and end. ----

Output::Output(const OutputDescription &description, SystemCore *system) : mDescription(description), mSystem(system)
{
    static_cast<ZIRK_OUTPUT_STATE &>(mState) = {.plugindata = nullptr,
                                                .readfrommixer = readFromMixer,
                                                .alloc = pluginAlloc,
                                                .free = pluginFree,
                                                .log = pluginLog,
                                                .copyport = copyPort,
                                                .requestreset = requestReset};
    mState.output = this;
}

ZIRK_RESULT Output::countDrivers(int *count)
{
    *count = 1;
    if (mDescription.getnumdrivers)
        ZIRK_TRY(mDescription.getnumdrivers(&mState, count));
    return ZIRK_OK;
}

ZIRK_GUID Output::driverGuid(int driver)
{
    ZIRK_GUID guid = {};
    int rate = 0;
    int channels = 0;
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
    if (mDescription.getdriverinfo)
        mDescription.getdriverinfo(&mState, driver, nullptr, 0, &guid, &rate, &mode, &channels);
    return guid;
}

int Output::findDriver(const ZIRK_GUID &guid, int number, int count)
{
    if (guid == ZIRK_GUID{})
        return number < count ? number : 0;
    for (int i = 0; i < count; ++i)
        if (driverGuid(i) == guid)
            return i;
    return 0;
}

ZIRK_RESULT Output::init(int driver, void *extraDriverData)
{
    int rate = mSystem->mDSPSampleRate;
    ZIRK_SPEAKERMODE speakermode = mSystem->mSpeakerMode;
    int speakermodechannels = mSystem->mSpeakerModeChannels;
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCM16;
    mSystem->getDSPBufferSize(nullptr, &mBlockCount);
    mAdditionalBlocks = 0;
    mInitWasCalled = true;
    if (mDescription.init)
        ZIRK_TRY(mDescription.init(&mState, driver, mSystem->mInitFlags, &rate, &speakermode, &speakermodechannels,
                                   &format, int(mSystem->mDSPBlockSize), &mBlockCount, &mAdditionalBlocks,
                                   extraDriverData));
    ZIRK_ASSERT((rate >= 8000) && (rate <= 384000), ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT((speakermode > ZIRK_SPEAKERMODE_DEFAULT) && (speakermode < ZIRK_SPEAKERMODE_MAX),
                ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT((format >= ZIRK_SOUND_FORMAT_PCM8) && (format <= ZIRK_SOUND_FORMAT_PCMFLOAT), ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT((speakermodechannels > 0) && (speakermodechannels <= 32), ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(
        speakermode == ZIRK_SPEAKERMODE_RAW || speakermodechannels == speakerModeChannels(speakermode),
        "(speakermode == ZIRK_SPEAKERMODE_RAW) || (speakermodechannels == getChannelsFromSpeakerMode(speakermode))",
        ZIRK_ERR_INTERNAL_FAULT);
    mDriver = driver;
    mSampleRate = rate;
    mSpeakerMode = speakermode;
    mChannels = speakermodechannels;
    mFormat = format;
    mRestartRequested = mIsDeviceLost = false;
    mInitialized = true;
    return ZIRK_OK;
}

ZIRK_RESULT Output::start()
{
    if (mDescription.openport)
    {
        SystemCrit ports{mSystem, CRIT_PORTS};
        for (OutputPort *port : mSystem->mPortList)
            openport(port); // a port that this device lacks stays closed; the others play
    }
    {
        SystemCrit objects{mSystem, CRIT_OBJECT3D};
        for (Object3DVoice *voice : mSystem->mObject3DList)
            ZIRK_TRY(voice->makeSlots(mSystem->mBlocksAhead));
        // Each voice has one slot for each block that is mixed ahead. The mixer continues at slot 0. The blocks that
        // are still in the output's ring buffer are older: they are in the last slots, and the device reads these
        // first.
        const OutputRingBuffer *const ring = mSystem->mOutputRingBuffer;
        const uint32_t allSlotsFrames = mSystem->mBlocksAhead * mSystem->mDSPBlockSize;
        const uint32_t readPosition = (allSlotsFrames - (ring ? ring->bufferedFrames() : 0)) % allSlotsFrames;
        mSystem->mObject3DWriteSlot = 0;
        mObject3DReadSlot = readPosition / mSystem->mDSPBlockSize;
        mObject3DReadOffset = readPosition % mSystem->mDSPBlockSize;
    }
    const bool isBuffered = mSystem->mOutputRingBuffer;
    if (isBuffered) // the mixer thread starts first, because an output with its own thread reads immediately
    {
        ZIRK_TRY(mRingThread.initThread("ZIRK mixer thread", fillRing, this, ZIRK_THREAD_TYPE_MIXER,
                                        /*waitsForWakeup*/ true, /*sleepMs*/ 0, mSystem,
                                        /*looping*/ true));
        // The device may have read blocks that the mixer thread had not replaced when the output was stopped. A device
        // that waits for these blocks would never wake the thread.
        ZIRK_TRY(mRingThread.wakeupThread());
    }
    mStarted = true;
    if (mDescription.start)
        ZIRK_TRY(mDescription.start(&mState));
    if (mDescription.mixer)
        ZIRK_TRY(mDeviceThread.initThread(isBuffered ? "ZIRK feeder thread" : "ZIRK mixer thread", driveDevice, this,
                                          isBuffered ? ZIRK_THREAD_TYPE_FEEDER : ZIRK_THREAD_TYPE_MIXER,
                                          /*waitsForWakeup*/ false, /*sleepMs*/ 0, mSystem, /*looping*/ true));
    return ZIRK_OK;
}

ZIRK_RESULT Output::stop()
{
    mSystem->mStopsOutput = true;
    const ZIRK_RESULT result = stopThreads();
    mSystem->mStopsOutput = false;
    ZIRK_TRY(result);
    freeObjects3D();
    SystemCrit ports{mSystem, CRIT_PORTS};
    FirstFailure closeResult;
    for (OutputPort *port : mSystem->mPortList)
        closeResult.note(closeport(port));
    return closeResult;
}

// Ends the threads, and stops the device. The mixer thread is closed last, because the output may have threads of its
// own: these wake the mixer thread until the output's `stop` callback has ended them. If `stop` fails, the failure is
// only logged, so that another output can start.
ZIRK_RESULT Output::stopThreads()
{
    ZIRK_TRY(mDeviceThread.closeThread());
    if (std::exchange(mStarted, false) && mDescription.stop)
        if (const ZIRK_RESULT stopResult = mDescription.stop(&mState); stopResult != ZIRK_OK)
            trace(stopResult, __FILE__, __LINE__);
    return mRingThread.closeThread();
}

ZIRK_RESULT Output::update()
{
    if (mInitialized && mDescription.update)
        ZIRK_TRY(mDescription.update(&mState));
    return ZIRK_OK;
}

ZIRK_RESULT Output::close()
{
    mInitialized = false;
    // An output that was asked for its devices has plugin data, even if init() was never called.
    if ((std::exchange(mInitWasCalled, false) || mState.plugindata) && mDescription.close)
        mDescription.close(&mState);
    mState.plugindata = nullptr; // most outputs free their plugin data, but don't set the pointer to null
    return ZIRK_OK;
}

// ---- The two threads. ----

ZIRK_RESULT Output::driveDevice(void *argument)
{
    auto *output = static_cast<Output *>(argument);
    ZIRK_ASSERT(output->mDescription.mixer, ZIRK_ERR_INTERNAL_FAULT);
    // Marks this thread for the whole call, because the output may also call the engine between two blocks.
    SystemCore::markMixing(output->mSystem);
    const ZIRK_RESULT result = output->mDescription.mixer(&output->mState);
    if (result != ZIRK_OK)
        ZIRK_OS_Time_Sleep(kFailurePauseMs);
    return result;
}

ZIRK_RESULT Output::fillRing(void *output)
{
    static_cast<Output *>(output)->mixAhead();
    return ZIRK_OK;
}

namespace
{
// Must exist while a thread mixes: marks the thread as mixing, sets the processor's mode (see ZIRK_OS_MixBlockBegin),
// and measures the time if `meter` is not null.
class MixingScope
{
public:
    MixingScope(const SystemCore *system, TimeStamp *meter)
        : mPreviousSystem(SystemCore::markMixing(system)), mMeter(meter)
    {
        ZIRK_OS_MixBlockBegin(&mPreviousMode);
        if (mMeter)
            mMeter->stampIn();
    }
    ~MixingScope()
    {
        if (mMeter)
            mMeter->stampOut(kMeterSmoothing);
        ZIRK_OS_MixBlockEnd(mPreviousMode);
        SystemCore::markMixing(mPreviousSystem);
    }

private:
    const SystemLocks *const mPreviousSystem;
    TimeStamp *mMeter;
    unsigned int mPreviousMode; // of the processor
};
} // namespace

// Mixes blocks until the ring buffer is full.
void Output::mixAhead()
{
    MixingScope mixing{mSystem, &mSystem->mMixerMeter};
    OutputRingBuffer &ring = *mSystem->mOutputRingBuffer;
    if (ring.isFilled())
    {
        mSystem->callSystemCallback(ZIRK_SYSTEM_CALLBACK_BUFFERFULL);
        return;
    }
    do
    {
        mixSystem(static_cast<float *>(ring.writePtr()), mSystem->mDSPBlockSize);
        ring.writeAdvance();
        SystemCrit ports{mSystem, CRIT_PORTS};
        // A port's head may have missed this block, for example because the port is new.
        for (OutputPort *port : mSystem->mPortList)
            port->isBehind = !ZIRK_PortHead_HasSameWritePosition(port->head, ring);
    } while (!ring.isFilled());
}

// ---- One block, from the device's request down to the graph. ----

// `function` is the caller's name for the log.
static void logMixError(ZIRK_RESULT result, const char *function = "mix")
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "Output", function, "Error during mix.  ZIRK_RESULT = %2d -- %s\n", result,
             resultMessage(result));
}

// Called by the thread that drives the device, or by System::update if the output has no thread.
ZIRK_RESULT Output::mix(void *buffer, uint32_t frames)
{
    const bool isUnbuffered = !mSystem->mOutputRingBuffer;
    // With a ring buffer, this thread only copies what mixAhead() has mixed. So the time is not measured here.
    MixingScope mixing{mSystem, isUnbuffered ? &mSystem->mMixerMeter : nullptr};

    const uint64_t samples = uint64_t(mChannels) * frames;
    // With ZIRK_INIT_CLIP_OUTPUT, floats are converted, too, because the conversion clips the samples.
    const bool mustConvert = mFormat != ZIRK_SOUND_FORMAT_PCMFLOAT || mSystem->mInitFlags & ZIRK_INIT_CLIP_OUTPUT;
    const bool isAligned = uintptr_t(buffer) % 16 == 0;
    auto *mixed = static_cast<float *>(mustConvert || !isAligned ? mConversionBuffer.get(samples) : buffer);
    ZIRK_REQUIRE(mixed, ZIRK_ERR_NO_MEMORY);

    if (mDescription.openport)
        startPorts();
    ZIRK_RESULT result;
    if (DSPResampler *resampler = mSystem->mOutputResampler)
    {
        int channels = mChannels;
        result = resampler->readInternal(mixed, &channels, frames);
    }
    else
        result = mixOutput(mixed, frames);
    if (result != ZIRK_OK)
    {
        logMixError(result);
        return result;
    }
    if (mixed != buffer)
        ZIRK_TRY(
            convertPCM(buffer, mixed, mFormat, ZIRK_SOUND_FORMAT_PCMFLOAT, uint32_t(samples), 1, 1, mustConvert, 1.0f));
    return ZIRK_OK;
}

ZIRK_RESULT Output::createResampler(SystemCore *system, uint32_t blockLength, int channels, int sourceRate,
                                    int outputRate, ReadCallback callback, void *userData, DSPResampler **resampler)
{
    const DSPResamplerSetup setup = {.mBlockLength = blockLength, .mChannels = uint32_t(channels), .mAllocate = true};
    DSPRegistration registration = *DSPResampler::getDescription();
    registration.mSetup = &setup;
    DSPI *unit = nullptr;
    ZIRK_TRY(system->createDSP(&registration, nullptr, &unit));
    auto *created = static_cast<DSPResampler *>(unit);
    created->mReadCallback = callback;
    created->mUserData = userData;
    created->mOutputFrequency = float(outputRate);
    created->setFrequency(float(sourceRate));
    *resampler = created;
    return ZIRK_OK;
}

ZIRK_RESULT Output::releaseResampler(DSPResampler *&resampler)
{
    DSPResampler *unit = resampler;
    resampler = nullptr;
    return unit ? unit->releaseInternal() : ZIRK_OK;
}

ZIRK_RESULT Output::mixResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *)
{
    auto *output = static_cast<Output *>(static_cast<void *>(DSPI::from(state)->mUserData));
    const ZIRK_RESULT result = output->mixOutput(static_cast<float *>(buffer), *frames);
    if (result != ZIRK_OK)
        logMixError(result, __func__);
    return result;
}

// Also adds the 3D objects to the mix, and converts it to the device's channels.
ZIRK_RESULT Output::mixOutput(float *buffer, uint32_t frames)
{
    DownMix *downMix = mSystem->mDownMix;
    const int channels = mSystem->mSpeakerModeChannels;
    float *mixed = downMix ? mDownMixBuffer.get(uint64_t(channels) * frames) : buffer;
    ZIRK_REQUIRE(mixed, ZIRK_ERR_NO_MEMORY);

    OutputRingBuffer *ring = mSystem->mOutputRingBuffer;
    uint32_t validFrames = frames;
    if (ring)
    {
        validFrames = ring->read(mixed, ring->bytesPerFrame() * frames, /*advance*/ false) / ring->bytesPerFrame();
        if (validFrames < frames)
            mSystem->callSystemCallback(ZIRK_SYSTEM_CALLBACK_BUFFERSTARVED);
    }
    else
        ZIRK_TRY(mixSystem(mixed, frames));

    ZIRK_TRY(updateObjects3D(mixed, channels, frames, validFrames));

    if (ring)
    {
        storePortFrames(frames, validFrames);
        ring->advanceRead(validFrames);
        ZIRK_TRY(mRingThread.wakeupThread());
    }
    if (downMix)
    {
        ZIRK_ASSERT_TEXT(downMix->getInputChannels() == channels,
                         "mSystem->mDownMix->getInputChannels() == speakerModeChannels", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT_TEXT(downMix->getOutputChannels() == mSystem->getNumOutputChannels(),
                         "mSystem->mDownMix->getOutputChannels() == mSystem->getNumOutputChannels()",
                         ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(downMix->process(mixed, buffer, frames));
    }
    return remapChannelOrder(buffer, int(frames), mChannels, mSystem->channelOrder(mChannelOrder));
}

// If the mixing fails, the block is silent.
ZIRK_RESULT Output::mixSystem(float *buffer, uint32_t frames)
{
    ZIRK_ASSERT_TEXT(frames == mSystem->mDSPBlockSize, "length == blockSize", ZIRK_ERR_INTERNAL_FAULT);
    mSystem->callSystemCallback(ZIRK_SYSTEM_CALLBACK_PREMIX);
    const ZIRK_RESULT result = mixGraph(buffer, frames);
    if (result != ZIRK_OK)
    {
        logMixError(result);
        std::fill_n(buffer, size_t(frames) * uint32_t(mSystem->mSpeakerModeChannels), 0.0f);
    }
    // The ring buffers of some streams are so short that the stream thread must refill them after each block.
    if (mSystem->mHasShortStreamRings)
        mSystem->mBlockMixed.signal();
    mSystem->callSystemCallback(ZIRK_SYSTEM_CALLBACK_POSTMIX);
    return ZIRK_OK;
}

// Logs the failure of a unit or a recording. The block is played nevertheless.
static void logIfFailed(ZIRK_RESULT result)
{
    if (result != ZIRK_OK)
        logMixError(result);
}

// For the order of the locks, see core/locks.h.
ZIRK_RESULT Output::mixGraph(float *buffer, uint32_t frames)
{
    SystemCrit userLock{mSystem, CRIT_DSP_USER};
    SystemCrit premixLock{mSystem, CRIT_DSP_PREMIX};
    DSPI *head = nullptr;
    {
        // Both calls share one lock: a new head unit may only be used after the command that connects it has run.
        SystemCrit queueLock{mSystem, CRIT_DSP_QUEUE};
        ZIRK_TRY(mSystem->flushDSPQueueCmd(/*takeGraphLock*/ false));
        ZIRK_TRY(mSystem->getHeadUnit(&head));
    }
    SystemCrit graphLock{mSystem, CRIT_DSP_GRAPH};
    const uint32_t tick = uint32_t(mSystem->mMixerBlockNumber);
    logIfFailed(mSystem->notifyMixStage(ZIRK_DSP_MIXSTAGE_BEFORE_GRAPH));
    mSystem->mDSPJobList->prepare(head, frames, tick);
    premixLock.leave();

    logIfFailed(mSystem->updateRecordings());
    mSystem->callInternalCallback(INTERNAL_MIXBLOCK, nullptr, nullptr);
    logIfFailed(mSystem->notifyMixStage(ZIRK_DSP_MIXSTAGE_BEFORE_MIX));

    DSPBufferHandle mixed;
    ++mSystem->mMixerBlockNumber;
    mSystem->mSleepingVoices->advance(tick);
    const int channels = mSystem->mSpeakerModeChannels;
    ZIRK_TRY(DSPI::read(*mSystem->mDSPJobList, frames, mSystem->mSpeakerMode, channels, tick, &mixed));
    memcpy(buffer, mixed.get(), sizeof(float) * frames * uint32_t(channels));
    mixed.release();
    logIfFailed(mSystem->notifyMixStage(ZIRK_DSP_MIXSTAGE_AFTER_MIX));
    mSystem->passGraphToProfiler(head);

    mSystem->mObject3DWriteSlot = (mSystem->mObject3DWriteSlot + 1) % mSystem->mBlocksAhead;
    return ZIRK_OK;
}
