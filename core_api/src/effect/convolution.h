// Partitioned convolution with long impulse responses, by FFT. The response is cut into parts. The first part works on
// the mixer's own blocks, without latency. Each later part works on longer blocks, which cost less per sample. That
// causes a latency, but not a late sound: the latency is as long as the parts of the response before this one. In each
// part the spectra of the response's blocks are multiplied with those of the input, and summed up.
#pragma once
#include "container/intrusivelist.h"
#include "effect/fft.h"
#include "runtime/memory.h"

#include <atomic>
#include <cstdint>

class ConvolutionWorker;
class SystemCore;

// One part of a response, for all its channels.
class ConvolutionPart : public ListNode<ConvolutionPart>
{
public:
    struct Plan
    {
        int blockLength;           // a power of two
        int blocks;                // how many blocks of the response this part has
        ConvolutionWorker *worker; // null: the mixer convolves at once. A worker's output is a block late.
    };

    ConvolutionPart() = default;
    ~ConvolutionPart();

    ZIRK_RESULT init(SystemCore *system, const Plan &plan, int channels);
    // Sets block `block` of a channel's response, blockLength samples.
    ZIRK_RESULT setResponse(int channel, int block, const float *samples);

    // Called by the mixer. Takes `frames` new samples of each input, and adds the convolved sound to `out`. `inputs` is
    // 1 if all channels share one signal, else the number of channels. The block length is a multiple of `frames`.
    ZIRK_RESULT process(const float *const *in, int inputs, float *const *out, int frames);
    // Forgets all earlier input, so that no tail of it is heard.
    void clear();

    // Called by the worker. Convolves the blocks that are queued.
    ZIRK_RESULT convolveQueuedBlocks();

private:
    friend ConvolutionWorker;

    // A block of input on its way to the worker.
    struct Job
    {
        int inputs = 0;
        bool isFirst = false; // the first block after clear(): no earlier input counts
    };
    static constexpr int kQueueLength = 4;

    float *input(uint32_t job, int channel) const;
    float *output(uint32_t job, int channel) const;
    void collectInput(const float *const *in, int inputs, int frames);
    ZIRK_RESULT finishBlock();
    ZIRK_RESULT convolve(uint32_t job);
    void multiplySpectra();

    SystemCore *mSystem = nullptr;
    ConvolutionWorker *mWorker = nullptr;
    int mBlockLength = 0; // samples in a block
    int mBins = 0;        // values in a block's spectrum: mLength, or more if that is too short for a transform
    int mBlocks = 0;
    int mChannels = 0;
    FFT *mFFT = nullptr; // belongs to the system; transforms two blocks at a time, one of them zeros

    // Used by the mixer.
    int mCollectedSamples = 0;   // samples of the block that is being collected
    bool mWasLastQueued = false; // mLastJob was queued, not dropped
    uint32_t mLastJob = 0;       // the last whole block: its output plays during the next block
    bool mIsPlaying = false;     // mPlayingJob is finished, and plays in the current block
    uint32_t mPlayingJob = 0;    // the job whose output plays in the current block
    bool mIsFirstBlock = true;
    bool mMustWakeWorker = false; // the worker has a new job, but has not been woken yet

    // How many jobs were queued and finished so far. A thread that has read such a count may read the data of all jobs
    // before it.
    std::atomic<uint32_t> mQueued = 0;
    std::atomic<uint32_t> mDone = 0;
    Job mJob[kQueueLength];
    OwnedArray<float> mInput;  // kJobs blocks for each channel
    OwnedArray<float> mOutput; // two blocks for each channel

    void (*mMultiplyAdd)(const float *, const float *, float *, int, int) = nullptr; // the version for this processor

    // Used by the worker. A spectrum has the real parts of a block's bins, then the imaginary ones.
    int mNewestBlock = 0;        // index of the newest block in the history; older ones follow
    int mFilledBlocks = 0;       // blocks of the history that are filled
    OwnedArray<bool> mIsShared;  // for each block of the history: do all channels share one input?
    OwnedArray<float> mHistory;  // spectra of the last input blocks: by block, then channel
    OwnedArray<float> mResponse; // spectra of the impulse response: by channel, then block
    OwnedArray<float> mTail;     // second half of the last result, to be added to the next block: by channel
    OwnedArray<float> mSum;      // spectrum of each channel's output
    OwnedArray<float> mSamples;  // scratch memory for two blocks
    OwnedArray<float> mWork;     // scratch memory for long transforms
};
