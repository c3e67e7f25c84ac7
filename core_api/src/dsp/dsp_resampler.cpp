#include "dsp/dsp_resampler.h"

#include "dsp/builtin_unit.h"
#include "dsp/mix_kernels.h"
#include "dsp/resample_kernels.h"
#include "runtime/convert.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// The buffer mResampleBuffer starts with kHistory old frames, the history. After them are the frames of the last read
// from the source: mResampleFilled is their number. Frame numbers and positions in the buffer count from the first
// frame after the history, so that the history has the frames -8 to -1. Positions and steps are 32.32 fixed point: the
// frame and its fraction.
constexpr int kHistory = 8;   // number of old frames, which interpolation reads before the play position
constexpr int kLookAhead = 4; // number of frames that interpolation reads after the play position

// --- Creation and buffer.

ZIRK_RESULT DSPResampler::createInternal()
{
    ZIRK_TRY(initSource());
    constexpr DSPResamplerSetup kDefaultSetup = {.mAllocate = true};
    const DSPResamplerSetup setup =
        mRegistration.mSetup ? *static_cast<const DSPResamplerSetup *>(mRegistration.mSetup) : kDefaultSetup;
    mRegistration.mSetup = nullptr; // the options belong to the caller, and may be deleted after this call
    const uint32_t length = setup.mBlockLength ? setup.mBlockLength : mSystem->mDSPBlockSize;
    const int channels = setup.mChannels ? int(setup.mChannels) : mSystem->mSpeakerModeChannels;
    ZIRK_REQUIRE(setup.mFormat <= ZIRK_SOUND_FORMAT_PCMFLOAT, ZIRK_ERR_FORMAT);
    const ZIRK_SOUND_FORMAT format = setup.mFormat ? ZIRK_SOUND_FORMAT(setup.mFormat) : ZIRK_SOUND_FORMAT_PCMFLOAT;
    return setup.mAllocate ? allocateBuffer(length, channels, format) : ZIRK_OK;
}

ZIRK_RESULT DSPResampler::allocateBuffer(uint32_t frames, int channels, ZIRK_SOUND_FORMAT format)
{
    const uint64_t bytes = (uint64_t(frames) + kHistory) * channels * bytesPerSample(format);
    if (bytes > mResampleBufferBytes)
    {
        mResampleBuffer = makeAlignedArray<uint8_t>(bytes);
        mResampleBufferBytes = mResampleBuffer ? bytes : 0;
        ZIRK_REQUIRE(mResampleBuffer, ZIRK_ERR_NO_MEMORY);
    }
    mResampleBufferLength = frames;
    mResampleChannels = channels;
    mFormat = format;
    emptyBuffer();
    return ZIRK_OK;
}

void DSPResampler::emptyBuffer()
{
    std::fill_n(mResampleBuffer.get(), kHistory * mResampleChannels * bytesPerSample(mFormat), 0);
    mResampleFilled = 0;
    mResamplePosition = 0;
    mHasReadFrames = false;
    mEndFrame = kNoEnd;
    mUnplayedLoops = {};
}

void DSPResampler::dropUnplayedFrames()
{
    // The next frame to be played. It is negative if it is still in the history.
    const int64_t nextFrame = std::min<int64_t>(frameOf(mResamplePosition), mResampleFilled);
    // How many frames at the end of the history have not been played yet. They are dropped, too.
    const int unplayedHistory = int(std::max<int64_t>(-nextFrame, 0));
    const size_t frameBytes = mResampleChannels * bytesPerSample(mFormat);
    uint8_t *const history = mResampleBuffer.get();
    std::memmove(history + unplayedHistory * frameBytes, history + std::max<int64_t>(nextFrame, 0) * frameBytes,
                 (kHistory - unplayedHistory) * frameBytes);
    mResampleFilled = 0;
    mResamplePosition = uint32_t(mResamplePosition);
    mEndFrame = kNoEnd;
    mUnplayedLoops = {};
}

ZIRK_RESULT DSPResampler::setInput(DSPI *unit)
{
    mInput = unit;
    // Two graphs must never have equal ticks: a unit that feeds both would run for the first one only. Multiples of
    // this constant spread the first ticks of all graphs evenly over the 32-bit range.
    static std::atomic<uint32_t> graphCount = 0;
    mReadTick = ++graphCount * 0x9E3779B9u;
    ZIRK_TRY(mInputJobs.init(mSystem, 64, 64));
    return ZIRK_OK;
}

ZIRK_RESULT DSPResampler::setPositionInternal(uint64_t position)
{
    emptyBuffer();
    mResamplePosition = uint32_t(position);
    mPosition = position;
    return ZIRK_OK;
}

void DSPResampler::setFrequency(float hz)
{
    mDirection = hz < 0;
    mFrequency = std::fabs(hz);
}

// The buffer gets no sound from `other`: it contains silence.
void DSPResampler::synchronize(const DSPResampler &other)
{
    ZIRK_CHECK_TEXT(mResampleBufferLength == other.mResampleBufferLength,
                    "mResampleBufferLength == other->mResampleBufferLength");
    emptyBuffer();
    std::fill_n(mResampleBuffer.get(), mResampleBufferBytes, 0);
    mResamplePosition = other.mResamplePosition;
    mResampleFilled = std::min(other.mResampleFilled, mResampleBufferLength);
}

// --- The source.

ZIRK_RESULT DSPResampler::readSource(void *buffer, uint32_t *frames, int channels)
{
    if (mReadCallback)
        return mReadCallback(&mState, buffer, frames, &channels);
    if (mInput)
        return runInput(buffer, *frames, channels, false);
    *frames = 0;
    return ZIRK_OK;
}

// Also runs all units below the input unit, and converts the output to mFormat.
ZIRK_RESULT DSPResampler::runInput(void *buffer, uint32_t frames, int channels, bool runsWithMixer)
{
    const uint32_t tick = ++mReadTick;
    DSPBufferHandle output;
    bool ended = false;
    mJob.set(DSP_RUNS_INPUTS);
    mInputJobs.prepare(mInput, frames, tick);
    mInputJobs.mRunsWithMixer = runsWithMixer;
    const ZIRK_RESULT result =
        DSPI::read(mInputJobs, frames, speakerModeFromChannels(channels), channels, tick, &output, &ended);
    mJob.set(DSP_RUNS_INPUTS, false);
    ZIRK_TRY(result);
    ZIRK_TRY(
        convertPCM(buffer, output.get(), mFormat, ZIRK_SOUND_FORMAT_PCMFLOAT, frames * channels, 1, 1, false, 1.0f));
    return ended ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
}

// This is only possible if the input runs at the mixer's rate. Nothing is read ahead, so the input stays synchronous
// with the mixer's graph, in which the same units may be heard, too. The last frames are also stored as history,
// because the next block may need resampling.
ZIRK_RESULT DSPResampler::playInputDirectly(float *out, uint32_t frames, int channels)
{
    const ZIRK_RESULT result = runInput(out, frames, channels, true);
    if (result != ZIRK_ERR_FILE_EOF)
        ZIRK_TRY(result);
    else
        mEndFrame = 0;
    mHasReadFrames = true;
    auto *history = static_cast<float *>(static_cast<void *>(mResampleBuffer.get()));
    const int newFrames = std::min<int>(int(frames), kHistory);
    std::copy(history + newFrames * channels, history + kHistory * channels, history);
    std::copy_n(out + (frames - uint32_t(newFrames)) * uint32_t(channels), newFrames * channels,
                history + (kHistory - newFrames) * channels);
    return ZIRK_OK;
}

ZIRK_RESULT DSPResampler::fillBuffer(int channels, uint64_t step)
{
    const size_t frameBytes = channels * bytesPerSample(mFormat);
    uint8_t *const newFrames = mResampleBuffer.get() + kHistory * frameBytes;
    int emptyReadsInARow = 0;
    while (frameOf(mResamplePosition) >= int64_t(mResampleFilled) - kLookAhead &&
           mResamplePosition < sourceEndPosition(step))
    {
        std::memmove(mResampleBuffer.get(), mResampleBuffer.get() + mResampleFilled * frameBytes,
                     kHistory * frameBytes);
        mResamplePosition -= mResampleFilled * kOneFrame;
        if (mEndFrame != kNoEnd)
            mEndFrame -= mResampleFilled;
        mResampleFilled = 0;

        uint32_t frames = mResampleBufferLength;
        if (mEndFrame != kNoEnd) // the source has ended: as in DSPWaveTable, its last frame is repeated
            for (uint32_t i = 0; i < frames; ++i)
                std::memcpy(newFrames + i * frameBytes, newFrames - frameBytes, frameBytes);
        else
        {
            const ZIRK_RESULT result = readSource(newFrames, &frames, channels);
            if (result != ZIRK_ERR_FILE_EOF)
                ZIRK_TRY(result);
            ZIRK_ASSERT_TEXT(frames <= mResampleBufferLength, "readlen <= mResampleBufferLength",
                             ZIRK_ERR_INTERNAL_FAULT);
            emptyReadsInARow = frames ? 0 : emptyReadsInARow + 1;
            if (result == ZIRK_ERR_FILE_EOF || emptyReadsInARow == 2)
                mEndFrame = frames;
            // As in DSPWaveTable, copies of the first frame serve as the frames before the start.
            if (frames && !std::exchange(mHasReadFrames, true))
                for (int i = 1; i <= kHistory; ++i)
                    std::memcpy(newFrames - i * frameBytes, newFrames, frameBytes);
        }
        mResampleFilled = frames;
    }
    return ZIRK_OK;
}

// --- Playing.

ZIRK_RESULT DSPResampler::readInternal(float *out, int *channels, uint32_t frames)
{
    const int fixedChannels = mChannels, channelCount = fixedChannels ? fixedChannels : *channels;
    ZIRK_ASSERT(mResampleBuffer && channelCount <= mResampleChannels, ZIRK_ERR_INTERNAL_FAULT);
    const uint64_t step = this->step(mJob.mClockIncrement, 1e6); // plays at most a million frames per second
    const uint64_t distance = frames * step; // how far the block moves the play position in the source
    *channels = channelCount;

    // The input runs at the mixer's rate, and once for each mixer block.
    const bool runsWithMixer = !mReadCallback && mInput && mFormat == ZIRK_SOUND_FORMAT_PCMFLOAT && step == kOneFrame &&
                               frames == mSystem->mDSPBlockSize;
    if (runsWithMixer && !mResampleFilled && !mResamplePosition && mEndFrame == kNoEnd)
    {
        ZIRK_TRY(playInputDirectly(out, frames, channelCount));
        frames = 0;
    }
    while (frames > 0)
    {
        ZIRK_TRY(fillBuffer(channelCount, step));
        // The position up to which the buffer has all frames that interpolation needs.
        const int64_t end =
            std::min(this->sourceEndPosition(step), (int64_t(mResampleFilled) - kLookAhead) * kOneFrame);
        const uint32_t count = uint32_t(std::min<uint64_t>(frames, framesToCover(end - mResamplePosition, step)));
        if (!count) // the source has ended
            break;
        uint64_t position = uint64_t(mResamplePosition + kHistory * kOneFrame); // counts from the start of the history
        const Resampling resampling = chooseResampling(mResamplerMethod, position, step);
        resampling.run(out, count, mResampleBuffer.get(), mFormat, &position, step, channelCount);
        mResamplePosition = int64_t(position) - kHistory * kOneFrame;
        out += size_t(count) * channelCount;
        frames -= count;
    }
    mDistancePlayed = mDistancePlayed + distance - frames * step;
    advanceHostPosition(distance);
    if (frames > 0) // the source has ended in this block
    {
        std::fill_n(out, size_t(frames) * channelCount, 0.0f);
        markFreeAfterBlock();
        emptyBuffer();
    }
    return ZIRK_OK;
}

void DSPResampler::advanceHostPosition(uint64_t distance)
{
    uint64_t position = mPosition;
    if (mDirection)
        position -= std::min(position, distance);
    else
        position += distance;
    for (; mUnplayedLoops.count && frameOf(position) >= mUnplayedLoops.from; mUnplayedLoops.count--)
    {
        position -= positionOf(mUnplayedLoops.from - mUnplayedLoops.to);
        mLoopCount = mLoopCount - (mLoopCount > 0);
    }
    mPosition = std::min(position, positionOf(mLength));
}

// --- The unit.

// Tells the mixer the format of the output, and whether the unit must process this block: called before readInternal().
ZIRK_RESULT DSPResampler::query(uint32_t length, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out)
{
    if (isAvailable()) // the sound has ended
        return ZIRK_ERR_DSP_SILENCE;
    if (stopIfEndReached(length))
        return ZIRK_ERR_DSP_DONTPROCESS;
    const int fixedChannels = mChannels, channels = fixedChannels ? fixedChannels : out->buffernumchannels[0];
    if (!mReadCallback && mInput)
    {
        if (!mInput->mProcess && !mInput->mNumInputs)
            return ZIRK_ERR_DSP_DONTPROCESS;
        if (mInput->mProcess) // otherwise the input only mixes its own inputs
        {
            const ZIRK_RESULT result =
                mInput->mProcess(&mInput->mState, length, in, out, false, ZIRK_DSP_PROCESS_QUERY);
            mInput->mJob.set(DSP_IDLE, result == ZIRK_ERR_DSP_SILENCE); // the resampler does not run a silent input
            return out->buffernumchannels[0] == channels ? result : ZIRK_ERR_DSP_DONTPROCESS;
        }
    }
    out->buffernumchannels[0] = channels;
    if (const ZIRK_SPEAKERMODE mode = speakerModeFromChannels(channels); mode != ZIRK_SPEAKERMODE_RAW)
        out->speakermode = mode;
    return ZIRK_OK;
}

ZIRK_RESULT DSPResampler::process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                                  ZIRK_DSP_BUFFER_ARRAY *out, bool, ZIRK_DSP_PROCESS_OPERATION operation)
{
    DSPResampler &unit = *static_cast<DSPResampler *>(DSPI::from(state));
    return operation == ZIRK_DSP_PROCESS_QUERY ? unit.query(length, in, out)
                                               : unit.readInternal(out->buffers[0], out->buffernumchannels, length);
}

const DSPRegistration *DSPResampler::getDescription()
{
    static constexpr ZIRK_DSP_DESCRIPTION description = {
        .sdkversion = ZIRK_DSP_SDK_VERSION,
        .name = "ZIRK Resampler",
        .version = 0x00020000,
        .numoutputbuffers = 1,
        .create = [](ZIRK_DSP_STATE *state)
        { return static_cast<DSPResampler *>(DSPI::from(state))->createInternal(); },
        .process = process,
    };
    static constexpr DSPRegistration registration = {
        .mDescription = &description,
        .mInstanceSize = sizeof(DSPResampler),
        .mType = DSP_TYPE_RESAMPLER,
        .mConstruct = constructUnit<DSPResampler>,
    };
    return &registration;
}
