// The sample buffers of the mixer. They are allocated several at a time and kept until the system closes, so that a
// running mixer hardly ever allocates memory. Only a thread for which SystemCore::isInMixerThread() is true may use the
// pool.
#pragma once
#include "zirk_common.h"

#include <atomic>

class MemPool;

// The header in front of each buffer's samples.
struct DSPBuffer
{
    DSPBuffer *mNext;  // the next free buffer; only used while this buffer is free
    float *mBuffer;    // the samples: interleaved, aligned to 16 bytes
    MemPool *mOwner;   // the memory pool that a buffer from allocAnySize() came from; null for all other buffers
    int32_t mRefCount; // number of DSPBufferHandles that refer to the buffer
};
static_assert(sizeof(DSPBuffer) == 32);

class DSPBufferPool
{
public:
    // `samples` is the size of each buffer in floats. Memory is allocated for `buffersAtATime` buffers at a time.
    ZIRK_RESULT init(MemPool &memory, uint64_t samples, int buffersAtATime);
    void close(); // frees the pool's buffers, even those in use

    ZIRK_RESULT alloc(DSPBuffer **buffer);
    // Allocates a single buffer of `samples` floats, for a signal that has too many channels for the pool's buffers.
    ZIRK_RESULT allocAnySize(uint64_t samples, DSPBuffer **buffer);
    void free(DSPBuffer *buffer);

    // Allocates one more buffer, of `samples` floats, with room for the largest number of channels. All units share
    // this buffer, because the mixer runs them one after the other. Any thread may call this function.
    ZIRK_RESULT reserveWidestBuffer(uint64_t samples);
    // Returns the samples of the buffer from reserveWidestBuffer(); null before that call.
    float *widest() const { return mWidest.load(std::memory_order_acquire); }

private:
    // The header of memory that was allocated for several buffers together.
    struct Block
    {
        Block *mNext;
    };

    ZIRK_RESULT grow(); // allocates more buffers

    MemPool *mMemory = nullptr;
    uint64_t mSamples = 0; // size of each buffer in floats
    int mBuffersAtATime = 0;
    DSPBuffer *mFree = nullptr; // the first free buffer
    std::atomic<float *> mWidest = nullptr;
    Block *mBlocks = nullptr;
};
