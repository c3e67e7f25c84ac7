// Scratch memory for the samples of one block, used by one thread. The memory is kept from block to block and only
// grows, so a running output allocates nothing.
#pragma once
#include "runtime/memory.h"

class WorkBuffer
{
public:
    // Returns memory aligned to 16 bytes, or null if there is not enough memory. The samples from earlier calls are
    // lost.
    float *get(uint64_t samples)
    {
        if (samples > mSize)
        {
            mSamples.reset(); // first, so that the old and the new memory are not needed at the same time
            mSamples = makeAlignedArray<float>(samples);
            mSize = mSamples ? samples : 0;
        }
        return mSamples.get();
    }

private:
    AlignedArray<float> mSamples;
    uint64_t mSize = 0; // number of samples that the memory has room for
};
