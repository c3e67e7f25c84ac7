// The sample buffers of the mixer. The pool allocates a block of memory for several buffers at a time. Free buffers are
// in a linked list, from which alloc() takes the first one.
#include "core/dspbufferpool.h"

#include "runtime/debug.h"
#include "runtime/memory.h"

constexpr int kAlignment = 64; // bytes; each buffer begins at a new cache line

static uint64_t roundUpToAlignment(uint64_t bytes)
{
    return (bytes + kAlignment - 1) / kAlignment * kAlignment;
}

// Creates the header of a buffer at `memory`. The samples follow it. `owner`: see DSPBuffer::mOwner.
static DSPBuffer *constructHeader(void *memory, MemPool *owner)
{
    DSPBuffer *buffer = new (memory) DSPBuffer{};
    buffer->mBuffer = reinterpret_cast<float *>(buffer + 1);
    buffer->mOwner = owner;
    return buffer;
}

ZIRK_RESULT DSPBufferPool::init(MemPool &memory, uint64_t samples, int buffersAtATime)
{
    ZIRK_ASSERT(!mBlocks, ZIRK_ERR_INTERNAL_FAULT);
    mMemory = &memory;
    mSamples = samples;
    mBuffersAtATime = buffersAtATime > 0 ? buffersAtATime : 1;
    ZIRK_TRY(grow());
    return ZIRK_OK;
}

void DSPBufferPool::close()
{
    mFree = nullptr;
    if (mMemory)
        mMemory->freeAligned(mWidest.exchange(nullptr));
    while (Block *block = mBlocks)
    {
        mBlocks = block->mNext;
        mMemory->freeAligned(block);
    }
}

ZIRK_RESULT DSPBufferPool::grow()
{
    ZIRK_REQUIRE(mMemory, ZIRK_ERR_NOT_INITIALISED);
    const uint64_t stride = roundUpToAlignment(sizeof(DSPBuffer) + mSamples * sizeof(float));
    auto *memory = static_cast<char *>(mMemory->callocAligned(kAlignment + stride * mBuffersAtATime, kAlignment));
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
    mBlocks = new (memory) Block{mBlocks};
    for (int i = mBuffersAtATime - 1; i >= 0; --i)
        free(constructHeader(memory + kAlignment + i * stride, nullptr));
    return ZIRK_OK;
}

[[gnu::hot]] ZIRK_RESULT DSPBufferPool::alloc(DSPBuffer **buffer)
{
    if (!mFree)
        ZIRK_TRY(grow());
    *buffer = mFree;
    mFree = mFree->mNext;
    return ZIRK_OK;
}

ZIRK_RESULT DSPBufferPool::allocAnySize(uint64_t samples, DSPBuffer **buffer)
{
    void *memory = mMemory->allocAligned(sizeof(DSPBuffer) + samples * sizeof(float), kAlignment);
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
    *buffer = constructHeader(memory, mMemory);
    return ZIRK_OK;
}

ZIRK_RESULT DSPBufferPool::reserveWidestBuffer(uint64_t samples)
{
    if (mWidest || !mMemory)
        return ZIRK_OK;
    auto *created = static_cast<float *>(mMemory->allocAligned(samples * sizeof(float), kAlignment));
    ZIRK_REQUIRE(created, ZIRK_ERR_NO_MEMORY);
    float *expected = nullptr;
    if (!mWidest.compare_exchange_strong(expected, created))
        mMemory->freeAligned(created);
    return ZIRK_OK;
}

[[gnu::hot]] void DSPBufferPool::free(DSPBuffer *buffer)
{
    if (buffer->mOwner)
        return buffer->mOwner->freeAligned(buffer);
    buffer->mNext = mFree;
    mFree = buffer;
}
