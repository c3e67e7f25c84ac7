// Recording: converts the samples that the device has captured to the sample rate, channels and format of the sound,
// and writes them to the sound.
//
// In each block, recordUpdate() finds out how many frames the device has captured. recordFill() writes them to the
// sound. It gets them from recordRead(), which reads the device's ring buffer, or from a resampler that calls
// recordRead().
#include "core/systemcore.h"
#include "dsp/downmix.h"
#include "dsp/dsp_resampler.h"
#include "dsp/mix_kernels.h"
#include "output/output.h"
#include "runtime/convert.h"
#include "runtime/debug.h"
#include "sound/soundi.h"

#include <algorithm>

constexpr uint32_t kChunkFrames = 2048; // the most frames that are converted in one step

ZIRK_RESULT Output::openRecording(RecordInfo *recordinfo)
{
    ZIRK_ASSERT(recordinfo, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(mDescription.record_start, ZIRK_ERR_NOT_BUILT);
    return mDescription.record_start(&mState, recordinfo);
}

ZIRK_RESULT Output::connectRecording(RecordInfo *recordinfo)
{
    const ZIRK_RESULT result = createRecordingConversion(recordinfo);
    if (result != ZIRK_OK)
        recordStop(recordinfo);
    return result;
}

// Creates the conversion from the device's format to that of the sound.
ZIRK_RESULT Output::createRecordingConversion(RecordInfo *recordinfo)
{
    const SoundI &sound = *recordinfo->sound;
    recordinfo->buffer = makeArray<float>(uint64_t(sound.mChannels) * kChunkFrames);
    ZIRK_REQUIRE(recordinfo->buffer, ZIRK_ERR_NO_MEMORY);
    if (recordinfo->channels != sound.mChannels)
    {
        recordinfo->conversionBuffer = makeArray<float>(uint64_t(recordinfo->channels) * kChunkFrames);
        recordinfo->converter = make<DownMix>(mSystem).release();
        ZIRK_REQUIRE(recordinfo->conversionBuffer && recordinfo->converter, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(recordinfo->converter->init(0, 0, ZIRK_SPEAKERMODE_MAX, recordinfo->channels, ZIRK_SPEAKERMODE_MAX,
                                             sound.mChannels));
    }
    if (float(recordinfo->rate) == recordinfo->soundRate)
        return ZIRK_OK;

    // The resampler reads blocks of ten milliseconds.
    const uint32_t blockLength = std::max(uint32_t(recordinfo->rate) / 100 / 16 * 16, 16u);
    ZIRK_TRY(createResampler(mSystem, blockLength, sound.mChannels, recordinfo->rate, toInt32(recordinfo->soundRate),
                             recordResampleCallback, this, &recordinfo->resampler));
    recordinfo->resamplerBlock = blockLength;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Output", "recordStart",
             "Recording device only supports %d sample rate, a resampler will be used (adding latency).\n",
             recordinfo->rate);
    return ZIRK_OK;
}

ZIRK_RESULT Output::recordStop(RecordInfo *recordinfo)
{
    ZIRK_ASSERT(recordinfo, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(mDescription.record_stop, ZIRK_ERR_NOT_BUILT);
    ZIRK_TRY(mDescription.record_stop(&mState, recordinfo));
    recordinfo->buffer.reset();
    recordinfo->conversionBuffer.reset();
    Owned<DownMix>(std::exchange(recordinfo->converter, nullptr));
    return releaseResampler(recordinfo->resampler);
}

ZIRK_RESULT Output::recordUpdate(RecordInfo *recordinfo)
{
    ZIRK_ASSERT(mDescription.record_getposition, ZIRK_ERR_NOT_BUILT);
    if (recordinfo->length == 0 || recordinfo->finished)
        return ZIRK_OK;
    uint32_t capturePosition = 0;
    if (mDescription.record_getposition(&mState, recordinfo, &capturePosition) != ZIRK_OK)
    {
        recordinfo->isDeviceLost = true;
        recordinfo->finished = true;
        return ZIRK_OK;
    }
    // The number of frames in the ring buffer from readPosition up to capturePosition.
    uint64_t capturedFrames =
        uint64_t(capturePosition) + (capturePosition < recordinfo->readPosition ? recordinfo->length : 0);
    capturedFrames -= std::min<uint64_t>(capturedFrames, recordinfo->readPosition);
    if (capturedFrames > recordinfo->length) // the device has returned an invalid position
        capturedFrames = 0;
    if (const uint32_t block = recordinfo->resamplerBlock)
        // The resampler reads whole blocks, and it needs a few frames after those that it returns. So one block always
        // stays in the device's buffer, and recording waits until three blocks are there.
        capturedFrames = capturedFrames < 3 * block ? 0 : (capturedFrames / block - 1) * block;
    if (capturedFrames > 0 && recordFill(recordinfo, uint32_t(capturedFrames)) != ZIRK_OK)
        recordinfo->finished = true;
    return ZIRK_OK;
}

ZIRK_RESULT Output::recordFill(RecordInfo *recordinfo, uint32_t frames)
{
    SoundI &sound = *recordinfo->sound;
    const uint32_t frameBytes = sound.bytesPerFrame();
    auto remainingFrames = saturate<uint32_t>(double(frames) * recordinfo->soundRate / recordinfo->rate);
    while (remainingFrames > 0 && !recordinfo->finished)
    {
        // A chunk never crosses the end of the sound: without a loop, the start of the sound must not be overwritten.
        const uint32_t position = recordinfo->position;
        const uint32_t chunkFrames = std::min({remainingFrames, kChunkFrames, sound.mLength - position});
        float *samples = recordinfo->buffer.get();
        int channels = sound.mChannels;
        mRecordInProgress = recordinfo; // for recordResampleCallback()
        if (recordinfo->resampler)
            ZIRK_TRY(recordinfo->resampler->readInternal(samples, &channels, chunkFrames));
        else
            ZIRK_TRY(recordRead(recordinfo, samples, chunkFrames));

        void *part1 = nullptr;
        void *part2 = nullptr;
        uint32_t part1Bytes = 0;
        uint32_t part2Bytes = 0;
        ZIRK_TRY(sound.lock(position * frameBytes, chunkFrames * frameBytes, &part1, &part2, &part1Bytes, &part2Bytes));
        const ZIRK_RESULT convertResult =
            convertPCM(part1, samples, sound.mFormat, ZIRK_SOUND_FORMAT_PCMFLOAT,
                       std::min(part1Bytes / frameBytes, chunkFrames) * uint32_t(channels), 1, 1, /*clip*/ false, 1.0f);
        ZIRK_TRY(sound.unlock(part1, part2, part1Bytes, part2Bytes));
        ZIRK_TRY(convertResult);

        remainingFrames -= chunkFrames;
        const bool isAtEnd = position + chunkFrames == sound.mLength;
        recordinfo->position = isAtEnd && recordinfo->loop ? 0 : position + chunkFrames;
        recordinfo->finished = isAtEnd && !recordinfo->loop;
    }
    if (mSystem->isSystemCallbackWanted(ZIRK_SYSTEM_CALLBACK_RECORDED))
    {
        ZIRK_TRY(mSystem->enterUserCallback(/*mustNotWait*/ true));
        mSystem->callSystemCallback(ZIRK_SYSTEM_CALLBACK_RECORDED, &sound,
                                    reinterpret_cast<void *>(uintptr_t(recordinfo->position)));
        ZIRK_TRY(mSystem->leaveUserCallback());
    }
    return ZIRK_OK;
}

ZIRK_RESULT Output::recordRead(RecordInfo *recordinfo, float *destination, uint32_t frames)
{
    const uint32_t sampleBytes = uint32_t(bytesPerSample(recordinfo->format));
    const uint32_t frameBytes = sampleBytes * uint32_t(recordinfo->channels);
    while (frames > 0)
    {
        // The frames as floats with the channels of the device. If the sound has other channels, they are converted
        // below.
        float *deviceSamples = recordinfo->converter ? recordinfo->conversionBuffer.get() : destination;
        const uint32_t wantedFrames = std::min(frames, kChunkFrames);
        // Part 2 is only needed where the frames continue at the start of the ring buffer.
        void *part1 = nullptr;
        void *part2 = nullptr;
        uint32_t part1Bytes = 0;
        uint32_t part2Bytes = 0;
        ZIRK_TRY(mDescription.record_lock(&mState, recordinfo, recordinfo->readPosition * frameBytes,
                                          wantedFrames * frameBytes, &part1, &part2, &part1Bytes, &part2Bytes));
        part1Bytes = std::min(part1Bytes, wantedFrames * frameBytes);
        part2Bytes = std::min(part2Bytes, wantedFrames * frameBytes - part1Bytes);
        const uint32_t framesRead = (part1Bytes + part2Bytes) / frameBytes;
        const uint32_t samplesInPart1 = part1Bytes / sampleBytes;
        ZIRK_RESULT result = convertPCM(deviceSamples, part1, ZIRK_SOUND_FORMAT_PCMFLOAT, recordinfo->format,
                                        samplesInPart1, 1, 1, /*clip*/ false, 1.0f);
        if (result == ZIRK_OK && part2Bytes > 0)
            result = convertPCM(deviceSamples + samplesInPart1, part2, ZIRK_SOUND_FORMAT_PCMFLOAT, recordinfo->format,
                                part2Bytes / sampleBytes, 1, 1, /*clip*/ false, 1.0f);
        if (mDescription.record_unlock)
            ZIRK_TRY(mDescription.record_unlock(&mState, recordinfo, part1, part2, part1Bytes, part2Bytes));
        ZIRK_TRY(result);
        ZIRK_REQUIRE(framesRead > 0, ZIRK_ERR_FILE_EOF); // the device has reported more frames than it has
        if (recordinfo->converter)
            ZIRK_TRY(recordinfo->converter->process(deviceSamples, destination, framesRead));

        destination += size_t(framesRead) * uint32_t(recordinfo->sound->mChannels);
        recordinfo->readPosition = uint32_t((uint64_t(recordinfo->readPosition) + framesRead) % recordinfo->length);
        frames -= framesRead;
    }
    return ZIRK_OK;
}

// Called by the resampler of a recording when it needs more frames of the device.
ZIRK_RESULT Output::recordResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *)
{
    auto *output = static_cast<Output *>(static_cast<void *>(DSPI::from(state)->mUserData));
    return output->recordRead(output->mRecordInProgress, static_cast<float *>(buffer), *frames);
}
