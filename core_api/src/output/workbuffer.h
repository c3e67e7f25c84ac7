// Scratch memory for the samples of one block, used by one thread. It is kept, and only grows when more is asked for,
// so a running output allocates nothing.
#pragma once
#include "runtime/memory.h"

class WorkBuffer
{
public:
    // Returns memory aligned to 16 bytes; null when there is not enough. The samples from earlier calls are lost.
    float *get(uint64_t samples)
    {
        if (samples > mSize)
        {
            mSamples.reset(); // first, so that both are not held at once
            mSamples = makeAlignedArray<float>(samples);
            mSize = mSamples ? samples : 0;
        }
        return mSamples.get();
    }

private:
    AlignedArray<float> mSamples;
    uint64_t mSize = 0;
};
