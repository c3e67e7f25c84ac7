// Partitioned convolution with long impulse responses, by FFT. The response is cut into parts. The first part is
// convolved in the mixer's own blocks, without latency. Later parts use longer blocks, which cost less processor time
// per sample, but cause a latency. This latency is not heard, because each part starts as late in the response as its
// latency is long. Within a part, the spectra of the response's blocks are multiplied with the spectra of the input's
// blocks, and the products are added up.
#pragma once
#include "container/intrusivelist.h"
#include "effect/fft.h"
#include "runtime/memory.h"

#include <atomic>
#include <cstdint>

class ConvolutionWorker;
class SystemCore;

// One part of an impulse response, for all its channels.
class ConvolutionPart : public ListNode<ConvolutionPart>
{
public:
    struct Plan
    {
        int blockLength; // a power of two
        int blockCount;  // number of blocks of the response in this part
        // Null: the mixer itself convolves the block. With a worker, the output comes one block later.
        ConvolutionWorker *worker;
    };

    ConvolutionPart() = default;
    ~ConvolutionPart();

    ZIRK_RESULT init(SystemCore *system, const Plan &plan, int channels);
    // Sets one block of a channel's response, of blockLength samples.
    ZIRK_RESULT setResponse(int channel, int block, const float *samples);

    // Called by the mixer. Takes `frames` new samples of each input, and adds the convolved sound to `out`.
    // `inputCount` is 1 if all channels share one signal, otherwise the number of channels. The block length must be a
    // multiple of `frames`.
    ZIRK_RESULT process(const float *const *in, int inputCount, float *const *out, int frames);
    // Clears the tail of all earlier input.
    void clear();

    // Called by the worker.
    ZIRK_RESULT convolveQueuedBlocks();

private:
    friend ConvolutionWorker;

    // A block of input that is to be convolved.
    struct Job
    {
        int inputCount = 0;
        bool clearsHistory = false; // for the first block after clear(), so that no earlier block is heard
    };
    static constexpr int kQueueLength = 4; // number of jobs for which there is memory

    // The input and the output block of a job. `job` is the job's number, counted from 0.
    float *inputBlock(uint32_t job, int channel) const;
    float *outputBlock(uint32_t job, int channel) const;
    void collectInput(const float *const *in, int inputCount, int frames);
    // Convolves the block of input that has just been collected completely, or passes it to the worker.
    ZIRK_RESULT finishInputBlock();
    ZIRK_RESULT convolve(uint32_t job);
    void multiplySpectra();

    SystemCore *mSystem = nullptr;
    ConvolutionWorker *mWorker = nullptr;
    int mBlockLength = 0; // samples in a block
    // Complex values in the spectrum of a block: mBlockLength, or more if the block is too short for FFT.
    int mBins = 0;
    int mResponseBlocks = 0; // Plan::blockCount
    int mChannels = 0;
    FFT *mFFT = nullptr; // belongs to the system; transforms a block, followed by as many zeros

    // Used by the mixer.
    int mCollectedSamples = 0;      // samples of the current input block that have been collected so far
    bool mWasLastJobQueued = false; // false if the queue was full, so that mLastJob was dropped
    uint32_t mLastJob = 0;          // the last complete block of input; its output plays during the next block
    bool mIsPlaying = false;        // mPlayingJob was finished in time, and plays in the current block
    uint32_t mPlayingJob = 0;       // see mIsPlaying
    bool mMustClearHistory = true;  // the next job clears the history: at first, and after clear()
    bool mMustWakeWorker = false;   // the worker has a new job, but has not been woken yet

    // How many jobs have been queued and finished so far. A thread that has read one of these counts may also read the
    // data of the jobs that are included in the count.
    std::atomic<uint32_t> mQueuedJobs = 0;
    std::atomic<uint32_t> mFinishedJobs = 0;
    Job mJobs[kQueueLength];
    OwnedArray<float> mInput;  // kQueueLength blocks for each channel
    OwnedArray<float> mOutput; // two blocks for each channel

    // multiplyAdd() in the version for this processor.
    void (*mMultiplyAdd)(const float *, const float *, float *, int, int) = nullptr;

    // Used by the thread that convolves. A spectrum has first the real parts of all bins, then the imaginary parts.
    int mNewestBlock = 0;            // index of the newest block in mHistory; older blocks follow it
    int mFilledHistoryBlocks = 0;    // number of blocks in mHistory that are filled
    OwnedArray<bool> mIsInputShared; // for each block of mHistory: whether all channels share one input
    OwnedArray<float> mHistory;      // spectra of the last input blocks, ordered by block, then channel
    OwnedArray<float> mResponse;     // spectra of the impulse response, ordered by channel, then block
    OwnedArray<float> mTail;         // second half of the last result of each channel, to be added to the next block
    OwnedArray<float> mSum;          // spectrum of the output of each channel
    OwnedArray<float> mSamples;      // scratch memory for two blocks
    OwnedArray<float> mFFTScratch;   // scratch memory for long transforms
};
