// Partitioned convolution with long impulse responses, by FFT. The response is cut into parts whose blocks grow: the
// first part works on the mixer's own blocks, without latency. Later parts work on longer blocks, which cost less per
// sample; their latency is just as long as the parts before them. In each part the spectra of its blocks are multiplied
// with those of the input, and summed up.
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
        int blocks;                // of the response
        ConvolutionWorker *worker; // null: the mixer convolves at once. A worker's output is a block late.
    };

    ConvolutionPart() = default;
    ~ConvolutionPart();

    ZIRK_RESULT init(SystemCore *system, const Plan &plan, int channels);
    // Sets block `block` of a channel's response, blockLength samples.
    ZIRK_RESULT setResponse(int channel, int block, const float *samples);

    // The mixer: takes `frames` new samples, either of one signal for all channels or of one for each, and adds the
    // convolved sound to `out`. The block length is a multiple of `frames`.
    ZIRK_RESULT process(const float *const *in, int inputs, float *const *out, int frames);
    // Clears the sound so far.
    void clear();

    // The worker: convolves the blocks that are queued.
    ZIRK_RESULT work();

private:
    friend ConvolutionWorker;

    // A block of input on its way to the worker.
    struct Job
    {
        int inputs = 0;
        bool isFirst = false; // the first block after clear(): no earlier input counts
    };
    static constexpr int kJobs = 4;

    float *input(uint32_t job, int channel) const;
    float *output(uint32_t job, int channel) const;
    void collect(const float *const *in, int inputs, int frames);
    ZIRK_RESULT handOver();
    ZIRK_RESULT convolve(uint32_t job);
    void multiply();

    SystemCore *mSystem = nullptr;
    ConvolutionWorker *mWorker = nullptr;
    int mLength = 0; // samples in a block
    int mBins = 0;   // values in its spectrum: mLength, or more where a block is too short for a transform
    int mBlocks = 0;
    int mChannels = 0;
    FFT *mFFT = nullptr; // belongs to the system; transforms two blocks at a time, one of them zeros

    // Used by the mixer.
    int mFilled = 0;             // samples of the block that is being collected
    bool mWasLastQueued = false; // mLastJob was queued, not dropped
    uint32_t mLastJob = 0;       // the last whole block: its output plays during the next
    bool mIsPlaying = false;     // mPlayingJob is finished, and plays in the current block
    uint32_t mPlayingJob = 0;    // the job whose output plays in the current block
    bool mIsFirstBlock = true;
    bool mMustWake = false; // the worker has a new job, but has not been woken yet

    // Numbers of jobs queued and finished so far. Who reads a number may read the data of all jobs up to there.
    std::atomic<uint32_t> mQueued = 0;
    std::atomic<uint32_t> mDone = 0;
    Job mJob[kJobs];
    OwnedArray<float> mInput;  // kJobs blocks for each channel
    OwnedArray<float> mOutput; // two blocks for each channel

    void (*mMultiplyAdd)(const float *, const float *, float *, int, int) = nullptr; // for this processor

    // Used by the worker. A spectrum has the real parts of a block's bins, then the imaginary ones.
    int mNewest = 0;             // index of the newest block in the history; older ones follow
    int mFilledBlocks = 0;       // blocks of the history that are filled
    OwnedArray<bool> mIsShared;  // for each block of the history: one input for all channels
    OwnedArray<float> mHistory;  // spectra of the last input blocks: by block, then channel
    OwnedArray<float> mResponse; // spectra of the impulse response: by channel, then block
    OwnedArray<float> mTail;     // second half of the last result, to be added to the next block: by channel
    OwnedArray<float> mSum;      // a spectrum for each channel
    OwnedArray<float> mSamples;  // two blocks
    OwnedArray<float> mWork;     // for long transforms
};
