// One part of a partitioned convolution (convolution.h).
//
// A job is one block of input and the block of output that is calculated from it. The mixer collects the input in
// process(). When the block is complete, convolve() calculates the output: in the mixer's thread, or in that of a
// worker. With a worker, the output plays one block later.
//
// The history contains the spectra of the last input blocks, and the response the spectra of the impulse response. The
// output is the sum of their products.
#include "effect/convolution.h"

#include "core/systemcore.h"
#include "effect/convolution_worker.h"
#include "runtime/debug.h"
#include "runtime/lanes.h"
#include "runtime/os.h"
#include "wide.h"

#include <algorithm>

// Adds the products of `count` complex values of `a` and `b` to those of `sum`. Each pointer points to the first real
// part. The imaginary part of a value is stored `length` floats after its real part.
template <class Vector>
static void multiplyAdd(const float *a, const float *b, float *__restrict sum, int count, int length)
{
    constexpr int kLanes = sizeof(Vector) / sizeof(float);
    for (int i = 0; i < count; i += kLanes)
    {
        const Vector aRe = loadLanes<Vector>(a + i), aIm = loadLanes<Vector>(a + length + i);
        const Vector bRe = loadLanes<Vector>(b + i), bIm = loadLanes<Vector>(b + length + i);
        storeLanes<Vector>(sum + i, loadLanes<Vector>(sum + i) + aRe * bRe - aIm * bIm);
        storeLanes<Vector>(sum + length + i, loadLanes<Vector>(sum + length + i) + aRe * bIm + aIm * bRe);
    }
}
ZIRK_WIDE static void multiplyAddWide(const float *a, const float *b, float *sum, int count, int length)
{
    multiplyAdd<Lanes<float, 8>>(a, b, sum, count, length);
}

ConvolutionPart::~ConvolutionPart()
{
    if (mWorker)
        mWorker->remove(this);
}

ZIRK_RESULT ConvolutionPart::init(SystemCore *system, const Plan &plan, int channels)
{
    mSystem = system;
    mBlockLength = plan.blockLength;
    mBins = std::max(mBlockLength, FFT::kMinSize / 2);
    mResponseBlocks = plan.blockCount;
    mChannels = channels;
    const uint64_t blockFloats = uint64_t(mBlockLength) * channels, spectrumFloats = uint64_t(mBins) * 2 * channels;
    mInput = makeArray<float>(blockFloats * kQueueLength);
    mOutput = makeArray<float>(blockFloats * 2);
    mIsInputShared = makeArray<bool>(mResponseBlocks);
    mHistory = makeArray<float>(spectrumFloats * mResponseBlocks);
    mResponse = makeArray<float>(spectrumFloats * mResponseBlocks);
    mTail = makeArray<float>(blockFloats);
    mSum = makeArray<float>(spectrumFloats);
    mSamples = makeArray<float>(mBins * 2);
    const int size = mBins * 2;
    if (size > FFT::kMaxSizeOnStack)
        mFFTScratch = makeArray<float>(FFT::workFloats(size));
    ZIRK_REQUIRE(mInput && mOutput && mIsInputShared && mHistory && mResponse && mTail && mSum && mSamples &&
                     (mFFTScratch || size <= FFT::kMaxSizeOnStack),
                 ZIRK_ERR_NO_MEMORY);
    mMultiplyAdd = ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector) ? multiplyAddWide : multiplyAdd<Float4>;
    ZIRK_TRY(system->getFFT(size, &mFFT));
    return plan.worker ? plan.worker->add(this) : ZIRK_OK;
}

ZIRK_RESULT ConvolutionPart::setResponse(int channel, int block, const float *samples)
{
    // A transform followed by its inverse multiplies the signal by the size of the transform. Dividing the response by
    // this size undoes that.
    for (int i = 0; i < mBlockLength; ++i)
        mSamples[i] = samples[i] / float(mBins * 2);
    std::fill_n(mSamples.get() + mBlockLength, mBins * 2 - mBlockLength, 0.0f);
    float *const spectrum = mResponse.get() + (size_t(channel) * mResponseBlocks + block) * mBins * 2;
    return mFFT->halfForward(mSamples.get(), {spectrum, spectrum + mBins}, mFFTScratch.get());
}

// Later jobs reuse this memory.
float *ConvolutionPart::inputBlock(uint32_t job, int channel) const
{
    return mInput.get() + (size_t(job % kQueueLength) * mChannels + channel) * mBlockLength;
}
float *ConvolutionPart::outputBlock(uint32_t job, int channel) const
{
    return mOutput.get() + (size_t(job % 2) * mChannels + channel) * mBlockLength;
}

ZIRK_RESULT ConvolutionPart::process(const float *const *in, int inputCount, float *const *out, int frames)
{
    collectInput(in, inputCount, frames);
    mCollectedSamples += frames;
    if (mCollectedSamples == mBlockLength)
    {
        mCollectedSamples = 0;
        ZIRK_TRY(finishInputBlock());
    }
    // The workers are woken in different blocks of the mixer, because it takes time to wake a thread.
    if (mMustWakeWorker && mCollectedSamples == mWorker->index() * frames)
    {
        mMustWakeWorker = false;
        ZIRK_TRY(mWorker->wakeupThread());
    }
    // Input and output have the same block length, so mCollectedSamples is the position in both blocks.
    for (int channel = 0; mIsPlaying && channel < mChannels; ++channel)
    {
        const float *const convolved = outputBlock(mPlayingJob, channel) + mCollectedSamples;
        for (int i = 0; i < frames; ++i)
            out[channel][i] += convolved[i];
    }
    return ZIRK_OK;
}

// Adds `frames` samples to the current input block. Within this block, the input may change between one signal for all
// channels and one signal for each channel.
void ConvolutionPart::collectInput(const float *const *in, int inputCount, int frames)
{
    const uint32_t job = mQueuedJobs.load(std::memory_order_relaxed);
    int &collectedInputs = mJobs[job % kQueueLength].inputCount;
    if (mCollectedSamples == 0)
        collectedInputs = inputCount;
    for (; collectedInputs < inputCount; ++collectedInputs)
        std::copy_n(inputBlock(job, 0), mCollectedSamples, inputBlock(job, collectedInputs));
    for (int i = 0; i < collectedInputs; ++i)
        std::copy_n(in[std::min(i, inputCount - 1)], frames, inputBlock(job, i) + mCollectedSamples);
}

// Also chooses the job whose output plays next.
ZIRK_RESULT ConvolutionPart::finishInputBlock()
{
    const uint32_t job = mQueuedJobs.load(std::memory_order_relaxed);
    mJobs[job % kQueueLength].clearsHistory = std::exchange(mMustClearHistory, false);
    if (!mWorker)
    {
        ZIRK_TRY(convolve(job));
        mQueuedJobs.store(job + 1, std::memory_order_relaxed);
        mPlayingJob = job;
        mIsPlaying = true;
        return ZIRK_OK;
    }

    uint32_t finishedJobs = mFinishedJobs.load(std::memory_order_acquire);
    // If the mixer runs in the system's update, no device needs the sound in time. Then the mixer waits for the worker,
    // so that no block is dropped.
    for (; mSystem->mMixesInUpdate && finishedJobs != job; finishedJobs = mFinishedJobs.load(std::memory_order_acquire))
        mFinishedJobs.wait(finishedJobs, std::memory_order_acquire);
    const int waitingJobs = int(job - finishedJobs);
    if (waitingJobs)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "FrequencyDelayLineCPU_Async", "Convolve",
                 "Buffer underrun.  Block Size = %5d, QueueCount = %d\n", mBlockLength, waitingJobs);

    mIsPlaying = mWasLastJobQueued && int(finishedJobs - mLastJob) > 0;
    mPlayingJob = mLastJob;
    mWasLastJobQueued = mMustWakeWorker = waitingJobs < kQueueLength - 1; // if the queue is full, this block is dropped
    mLastJob = job;
    if (mWasLastJobQueued)
        mQueuedJobs.store(job + 1, std::memory_order_release);
    return ZIRK_OK;
}

// Replaces the samples of the current input block by silence. mCollectedSamples doesn't change, because the blocks of
// all parts must stay aligned.
void ConvolutionPart::clear()
{
    const uint32_t job = mQueuedJobs.load(std::memory_order_relaxed);
    for (int i = 0; i < mChannels; ++i)
        std::fill_n(inputBlock(job, i), mCollectedSamples, 0.0f);
    mWasLastJobQueued = mIsPlaying = false;
    mMustClearHistory = true;
}

ZIRK_RESULT ConvolutionPart::convolveQueuedBlocks()
{
    for (uint32_t job = mFinishedJobs.load(std::memory_order_relaxed);
         job != mQueuedJobs.load(std::memory_order_acquire); ++job)
    {
        const ZIRK_RESULT result = convolve(job);
        mFinishedJobs.store(job + 1, std::memory_order_release);
        mFinishedJobs.notify_one();
        ZIRK_TRY(result);
    }
    return ZIRK_OK;
}

// Calculates the output of a job. Each transform has the length of two blocks, because a convolved block is up to twice
// as long as its input. mTail stores the second half, which is added to the next output.
ZIRK_RESULT ConvolutionPart::convolve(uint32_t job)
{
    const Job &block = mJobs[job % kQueueLength];
    const size_t spectrumFloats = size_t(mBins) * 2;
    if (block.clearsHistory)
    {
        mFilledHistoryBlocks = 0;
        std::fill_n(mTail.get(), size_t(mBlockLength) * mChannels, 0.0f);
    }
    mFilledHistoryBlocks = std::min(mFilledHistoryBlocks + 1, mResponseBlocks);
    mNewestBlock = (mNewestBlock + mResponseBlocks - 1) % mResponseBlocks;
    mIsInputShared[mNewestBlock] = block.inputCount == 1;
    for (int i = 0; i < block.inputCount; ++i)
    {
        std::copy_n(inputBlock(job, i), mBlockLength, mSamples.get());
        std::fill_n(mSamples.get() + mBlockLength, spectrumFloats - mBlockLength, 0.0f);
        float *const inputSpectrum = mHistory.get() + (size_t(mNewestBlock) * mChannels + i) * spectrumFloats;
        ZIRK_TRY(mFFT->halfForward(mSamples.get(), {inputSpectrum, inputSpectrum + mBins}, mFFTScratch.get()));
    }

    multiplySpectra();

    for (int channel = 0; channel < mChannels; ++channel)
    {
        float *const sum = mSum.get() + channel * spectrumFloats;
        ZIRK_TRY(mFFT->halfInverse({sum, sum + mBins}, mSamples.get(), mFFTScratch.get()));
        float *const out = outputBlock(job, channel), *const tail = mTail.get() + size_t(channel) * mBlockLength;
        for (int i = 0; i < mBlockLength; ++i)
            out[i] = mSamples[i] + tail[i];
        std::copy_n(mSamples.get() + mBlockLength, mBlockLength, tail);
    }
    return ZIRK_OK;
}

// Computes the spectrum of each channel's output. Block k of the response is multiplied with the input of k blocks ago,
// and the products are added up. This is done in pieces of the spectrum that fit into the processor's cache.
void ConvolutionPart::multiplySpectra()
{
    constexpr int kPieceBins = 512;
    const size_t spectrumFloats = size_t(mBins) * 2;
    std::fill_n(mSum.get(), spectrumFloats * mChannels, 0.0f);
    for (int firstBin = 0; firstBin < mBins; firstBin += kPieceBins)
        for (int channel = 0; channel < mChannels; ++channel)
        {
            float *const sum = mSum.get() + channel * spectrumFloats;
            // The values at 0 Hz and at half the sample rate are real. They share bin 0, so they are multiplied
            // separately.
            float sumAt0Hz = 0, sumAtHalfRate = 0;
            for (int k = 0; k < mFilledHistoryBlocks; ++k)
            {
                const int block = (mNewestBlock + k) % mResponseBlocks;
                const float *const inputSpectrum =
                    mHistory.get() +
                    (size_t(block) * mChannels + (mIsInputShared[block] ? 0 : channel)) * spectrumFloats;
                const float *const responseSpectrum =
                    mResponse.get() + (size_t(channel) * mResponseBlocks + k) * spectrumFloats;
                sumAt0Hz += responseSpectrum[0] * inputSpectrum[0];
                sumAtHalfRate += responseSpectrum[mBins] * inputSpectrum[mBins];
                mMultiplyAdd(responseSpectrum + firstBin, inputSpectrum + firstBin, sum + firstBin,
                             std::min(mBins, kPieceBins), mBins);
            }
            if (firstBin == 0)
            {
                sum[0] = sumAt0Hz;
                sum[mBins] = sumAtHalfRate;
            }
        }
}
