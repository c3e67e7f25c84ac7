// Convolution with long responses. A response is cut into parts whose blocks grow: the first part has the engine's own
// block length and answers at once, later parts work on longer blocks, which cost less for each sample, and answer just
// when the parts before them have ended. Each part is a sum over the spectra of its blocks.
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
        ConvolutionWorker *worker; // null: the mixer does the work at once. With a worker the answer is a block late.
    };

    ConvolutionPart() = default;
    ~ConvolutionPart();

    ZIRK_RESULT init(SystemCore *system, const Plan &plan, int channels);
    // Block `block` of a channel's response, as long as a block.
    ZIRK_RESULT setResponse(int channel, int block, const float *samples);

    // The mixer: takes `frames` new samples of one signal for all channels, or of one for each, and adds what it has to
    // say to the outputs. A block is a whole number of such steps.
    ZIRK_RESULT process(const float *const *in, int inputs, float *const *out, int frames);
    // Forgets the sound so far.
    void clear();

    // The worker: does what waits to be done.
    ZIRK_RESULT work();

private:
    friend ConvolutionWorker;

    // A block of input on its way to the worker.
    struct Job
    {
        int inputs = 0;
        bool afresh = false; // nothing before it counts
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
    int mLength = 0; // of a block
    int mBins = 0;   // of its spectrum: as many, but for blocks that are too short for a transform
    int mBlocks = 0;
    int mChannels = 0;
    FFT *mFFT = nullptr; // the system's, for two blocks

    // The mixer's.
    int mFilled = 0;       // samples of the block that is being collected
    bool mHasLast = false; // mLast is on its way
    uint32_t mLast = 0;    // the job that is heard next
    bool mIsHeard = false; // there is output for the current block
    uint32_t mHeard = 0;   // of this job
    bool mAfresh = true;
    bool mMustWake = false; // the worker has something to do, and does not know yet

    // Both count jobs. Who sees one counted may read what came with it.
    std::atomic<uint32_t> mQueued = 0;
    std::atomic<uint32_t> mDone = 0;
    Job mJob[kJobs];
    OwnedArray<float> mInput;  // kJobs blocks for each channel
    OwnedArray<float> mOutput; // two blocks for each channel

    void (*mMultiplyAdd)(const float *, const float *, float *, int, int) = nullptr; // for this processor

    // The worker's. A spectrum has the real parts of a block's bins, then the imaginary ones.
    int mNewest = 0;             // in the history, which goes backwards in time from there
    int mKnown = 0;              // blocks of the history that count
    OwnedArray<bool> mIsShared;  // this block of the history is the same for all channels
    OwnedArray<float> mHistory;  // spectra of the last inputs: by block, then channel
    OwnedArray<float> mResponse; // by channel, then block
    OwnedArray<float> mTail;     // what the last block has left for the next, by channel
    OwnedArray<float> mSum;      // a spectrum for each channel
    OwnedArray<float> mSamples;  // two blocks
    OwnedArray<float> mWork;     // for long transforms
};
