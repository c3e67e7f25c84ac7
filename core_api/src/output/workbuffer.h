// Samples that one thread needs for the length of a block. The memory stays and grows only when more is asked for, so a
// running output allocates nothing.
#pragma once
#include "runtime/memory.h"

class WorkBuffer
{
public:
    WorkBuffer() = default;
    ~WorkBuffer() { MemPool::global().freeAligned(mSamples); }
    WorkBuffer(const WorkBuffer &) = delete;
    WorkBuffer &operator=(const WorkBuffer &) = delete;

    // Aligned to 16 bytes; null when there is no room. What was in it is lost.
    float *get(uint64_t samples)
    {
        if (samples > mSize)
        {
            MemPool::global().freeAligned(mSamples);
            mSamples = static_cast<float *>(MemPool::global().callocAligned(samples * sizeof(float), 16));
            mSize = mSamples ? samples : 0;
        }
        return mSamples;
    }

private:
    float *mSamples = nullptr;
    uint64_t mSize = 0;
};
