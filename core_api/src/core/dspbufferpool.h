// The sample buffers of the mixer. They are allocated in blocks, which are kept until the system closes, so that a
// running mixer hardly ever allocates memory. Only a thread that holds the graph (SystemCore::isInMixerThread) may use
// them.
#pragma once
#include "zirk_common.h"

#include <atomic>

class MemPool;

// The header in front of each buffer's samples.
struct DSPBuffer
{
    DSPBuffer *mNext; // the next free buffer, while this one is free
    float *mBuffer;   // interleaved, aligned to 16 bytes
    MemPool *mOwner;  // the pool that a too wide buffer was allocated from; null otherwise
    int32_t mRefCount;
};
static_assert(sizeof(DSPBuffer) == 32);

class DSPBufferPool
{
public:
    // Sets the size of each buffer in floats, and how many buffers are allocated at a time.
    ZIRK_RESULT init(MemPool &memory, uint64_t samples, int blockSize);
    void close();

    ZIRK_RESULT alloc(DSPBuffer **buffer);
    // A buffer of any size, from the memory pool itself.
    ZIRK_RESULT allocWide(uint64_t samples, DSPBuffer **buffer);
    void free(DSPBuffer *buffer);

    // One buffer with room for any number of channels, which all units share, since they run one by one. Any thread may
    // reserve it.
    ZIRK_RESULT reserveWidest(uint64_t samples);
    float *widest() const { return mWidest.load(std::memory_order_acquire); }

private:
    struct Block
    {
        Block *mNext;
    };

    ZIRK_RESULT grow();

    MemPool *mMemory = nullptr;
    uint64_t mSamples = 0;
    int mBlockSize = 0;
    DSPBuffer *mFree = nullptr;
    std::atomic<float *> mWidest = nullptr;
    Block *mBlocks = nullptr;
};
