// The memory pools. A pool gets its memory from one of three sources: the C heap, the host's callbacks (mAlloc,
// mRealloc and mFree), or an allocator that works inside given blocks (mSpace).
//
// - Blocks from the C heap or from the host begin with a BlockHeader. A size that is called `fullSize` includes it.
// - Memory tracking and the log can record each block that is allocated or freed (`mustRecord`).
// - Only pools that use the C heap have no lock of their own (mCrit).
#include "runtime/memory.h"

#include "runtime/debug.h"
#include "runtime/global.h"
#include "runtime/lock.h"
#include "runtime/memory_tracking.h"
#include "runtime/mspace.h"
#include "runtime/strings.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>

// Stored in front of every block that comes from the C heap or the host.
struct BlockHeader
{
    uint32_t size; // in bytes, with this header
    uint32_t type;
};

// Stored at the start of every large block that a sub-pool has taken from the global pool.
struct MemPool::LargeBlock
{
    LargeBlock *next;
};

// The text "file(line)", which tells the host's callbacks which code allocates or frees a block. It is built for every
// block, so it must be faster than printf.
struct SourceText
{
    SourceText(const char *file, int line)
    {
        constexpr size_t kLineNumberSize = 16;
        file = file ? file : "";
        char *end = std::copy_n(file, strnlen(file, sizeof(text) - kLineNumberSize), text);
        *end++ = '(';
        end = std::to_chars(end, std::end(text), line).ptr;
        *end++ = ')';
        *end = 0;
    }
    char text[256];
};

// Removes the memory types that the host doesn't want to see in its callbacks.
static uint32_t maskedType(uint32_t type)
{
    return type & gGlobal.mMemoryTypeMask.load(std::memory_order_relaxed);
}

// Returns the bytes by which a block changes the byte count: its size with its header.
uint32_t MemPool::countedSize(const void *block) const
{
    return mSpace ? uint32_t(mspace_chunksize(block)) : (static_cast<const BlockHeader *>(block) - 1)->size;
}

// Returns the size of a block with its BlockHeader; blocks in mSpace have none. The sum is limited, so that it can't
// overflow. allocateRaw() refuses sizes beyond 32 bits.
uint64_t MemPool::sizeWithHeader(uint64_t size) const
{
    return mSpace ? size : size + std::min<uint64_t>(sizeof(BlockHeader), UINT64_MAX - size);
}

// --- Functions that get memory from one of the sources. The caller holds the lock, if the pool has one.

void *MemPool::allocateRaw(uint64_t fullSize, uint32_t type, const char *file, int line)
{
    if (fullSize > UINT32_MAX)
        return nullptr;
    void *memory = nullptr;
    if (mSpace)
        memory = mspace_malloc(mSpace, fullSize);
    else if (mAlloc)
        memory = mAlloc(uint32_t(fullSize), type, SourceText(file, line).text);
    else
        memory = std::malloc(fullSize);
    if (!memory)
        return nullptr;
    return mSpace ? memory : writeHeader(memory, fullSize, type);
}

// Writes the BlockHeader to the start of `memory`, and returns the address after it, which the caller of the pool gets.
void *MemPool::writeHeader(void *memory, uint64_t fullSize, uint32_t type)
{
    BlockHeader *header = static_cast<BlockHeader *>(memory);
    *header = {uint32_t(fullSize), type};
    return header + 1;
}

void MemPool::freeRaw(void *block, const char *file, int line)
{
    if (mSpace)
        return mspace_free(mSpace, block);
    BlockHeader *header = static_cast<BlockHeader *>(block) - 1;
    if (mFree)
        mFree(header, maskedType(header->type), SourceText(file, line).text);
    else
        std::free(header);
}

void *MemPool::resize(void *block, uint64_t fullSize, const char *file, int line)
{
    if (fullSize > UINT32_MAX)
        return nullptr;
    if (mSpace)
        return mspace_realloc(mSpace, block, fullSize);
    BlockHeader *header = static_cast<BlockHeader *>(block) - 1;
    const uint32_t type = maskedType(header->type);
    if (mAlloc && !mRealloc)
    {
        void *newBlock = allocateRaw(fullSize, type, file, line);
        if (!newBlock)
            return nullptr;
        std::memcpy(newBlock, block, std::min<uint64_t>(header->size, fullSize) - sizeof(BlockHeader));
        freeRaw(block, file, line);
        return newBlock;
    }
    void *memory = mRealloc ? mRealloc(header, uint32_t(fullSize), type, SourceText(file, line).text)
                            : std::realloc(header, fullSize);
    return memory ? writeHeader(memory, fullSize, type) : nullptr;
}

// --- The implementation of the public functions. Nearly all calls use the C heap without memory tracking, and so need
// no lock.

// Whether memory tracking or the log must record each block.
bool MemPool::isRecordingBlocks() const
{
    return mFlags & ZIRK_MEMPOOL_TRACKED &&
           (MemoryTracking::isEnabled() || gGlobal.mDebugFlags & ZIRK_DEBUG_TYPE_MEMORY);
}

void *MemPool::allocate(uint64_t size, const char *file, int line, uint32_t type, bool clear, bool isTracked)
{
    const bool mustRecord = isTracked && isRecordingBlocks();
    if (mCrit || mustRecord || size > UINT32_MAX - sizeof(BlockHeader)) [[unlikely]]
        return allocateLocked(size, file, line, type, clear, mustRecord);
    const uint32_t fullSize = uint32_t(size + sizeof(BlockHeader));
    void *memory = clear ? std::calloc(1, fullSize) : std::malloc(fullSize);
    if (!memory) [[unlikely]]
        return allocateLocked(size, file, line, type, clear, mustRecord);
    mBytes.add(fullSize);
    return writeHeader(memory, fullSize, type);
}

void *MemPool::allocateLocked(uint64_t size, const char *file, int line, uint32_t type, bool clear, bool mustRecord)
{
    const uint32_t callNumber = mCallCount.fetch_add(1, std::memory_order_relaxed) + 1;
    MemoryTracking::LockScope trackingLock(mustRecord);
    const uint64_t fullSize = sizeWithHeader(size);
    CritScope lock(mCrit);
    void *const block = allocateRaw(fullSize, maskedType(type), file, line);
    if (!block) [[unlikely]]
    {
        lock.leave();
        trackingLock.leave();
        reportFailure("alloc", fullSize, file, line);
        return nullptr;
    }
    const uint32_t bytes = countedSize(block);
    mBytes.add(bytes);
    if (mustRecord)
    {
        MemoryTracking::logAllocation(block, bytes);
        ZIRK_LOG(ZIRK_DEBUG_TYPE_MEMORY, "MemPool", "alloc", "%6d bytes (%p) %s(%d) #%d\n", int(bytes), block, file,
                 line, int(callNumber));
    }
    lock.leave();
    if (clear) // after the lock was released, because it takes long for a large block
        std::memset(block, 0, size);
    return block;
}

void MemPool::release(void *block, const char *file, int line, bool isTracked)
{
    if (!block)
        return;
    const bool mustRecord = isTracked && isRecordingBlocks();
    if (!mCrit && !mustRecord) [[likely]]
    {
        BlockHeader *header = static_cast<BlockHeader *>(block) - 1;
        mBytes.subtract(header->size);
        std::free(header);
        return;
    }
    releaseLocked(block, file, line, mustRecord);
}

void MemPool::releaseLocked(void *block, const char *file, int line, bool mustRecord)
{
    const MemoryTracking::LockScope trackingLock(mustRecord);
    CritScope lock(mCrit);
    const uint32_t bytes = countedSize(block);
    mBytes.subtract(bytes);
    if (mustRecord)
    {
        MemoryTracking::logFree(block, bytes);
        ZIRK_LOG(ZIRK_DEBUG_TYPE_MEMORY, "MemPool", "free", "%6d bytes (%p) %s(%d)\n", int(bytes), block, file, line);
    }
    freeRaw(block, file, line);
}

void *MemPool::realloc(void *block, uint64_t size, uint32_t type, const char *file, int line)
{
    if (!block)
        return allocate(size, file, line, type, false, true);
    const bool mustRecord = isRecordingBlocks();
    MemoryTracking::LockScope trackingLock(mustRecord);
    const uint64_t fullSize = sizeWithHeader(size);
    CritScope lock(mCrit);
    const uint32_t oldBytes = countedSize(block);
    void *const resized = resize(block, fullSize, file, line);
    if (!resized)
    {
        lock.leave();
        trackingLock.leave();
        reportFailure("realloc", fullSize, file, line);
        return nullptr;
    }
    const uint32_t newBytes = countedSize(resized);
    mBytes.subtract(oldBytes);
    mBytes.add(newBytes);
    if (mustRecord)
    {
        MemoryTracking::logFree(block, oldBytes);
        MemoryTracking::logAllocation(resized, newBytes);
        ZIRK_LOG(ZIRK_DEBUG_TYPE_MEMORY, "MemPool", "realloc", "from %6d to %6d bytes %s(%d)\n", int(oldBytes),
                 int(size), file, line);
    }
    return resized;
}

// Logs a failed allocation, and reports it to the host. The caller has left its locks, because the host's callback may
// wait for another thread that allocates or frees memory.
void MemPool::reportFailure(const char *function, uint64_t fullSize, const char *file, int line)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR | ZIRK_DEBUG_TYPE_MEMORY, "MemPool", function,
             "Failed allocating %-45s line %5d.  Wanted %d bytes, current %d/%d\n", file, line,
             int(std::min<uint64_t>(fullSize, INT32_MAX)), int(currentBytes()), 0);
    if (!gGlobal.mHostCallbacks.isWanted(ZIRK_SYSTEM_CALLBACK_MEMORYFAILED))
        return;
    char location[256];
    ZIRK_snprintf(location, sizeof(location), "%s (%d)", file, line);
    gGlobal.mHostCallbacks.call(ZIRK_SYSTEM_CALLBACK_MEMORYFAILED, location, reinterpret_cast<void *>(fullSize));
}

// --- Aligned blocks. Each lies inside an ordinary block from allocate(), which is called raw here. The address of the
// raw block is stored directly before the aligned block.

// Returns the size that the raw block needs. The sum is limited, so that it can't overflow.
static uint64_t sizeWithPadding(uint64_t size, int alignment)
{
    return size + std::min(uint64_t(std::max(alignment, 8)) + sizeof(void *), UINT64_MAX - size);
}

// Returns the first aligned address in the block `raw` that has room for a pointer before it.
static void **alignInside(void *raw, int alignment)
{
    const uintptr_t alignmentBytes = uintptr_t(std::max(alignment, 8));
    return reinterpret_cast<void **>((uintptr_t(raw) + sizeof(void *) + alignmentBytes - 1) & ~(alignmentBytes - 1));
}

void *MemPool::allocateAligned(uint64_t size, int alignment, const char *file, int line, uint32_t type, bool clear)
{
    void *const raw = allocate(sizeWithPadding(size, alignment), file, line, type, clear, true);
    if (!raw)
        return nullptr;
    void **const aligned = alignInside(raw, alignment);
    aligned[-1] = raw;
    return aligned;
}

void *MemPool::reallocAligned(void *block, uint64_t size, int alignment, uint32_t type, const char *file, int line)
{
    if (!block)
        return allocateAligned(size, alignment, file, line, type, false);
    void *const oldRaw = static_cast<void **>(block)[-1];
    const ptrdiff_t offsetInRaw = static_cast<char *>(block) - static_cast<char *>(oldRaw);
    void *const raw = realloc(oldRaw, sizeWithPadding(size, alignment), type, file, line);
    if (!raw)
        return nullptr;
    void **const aligned = alignInside(raw, alignment);
    // The new raw block may be aligned differently: the data must then move inside this block.
    if (char *const contents = static_cast<char *>(raw) + offsetInRaw; contents != static_cast<void *>(aligned))
        std::memmove(aligned, contents, size);
    aligned[-1] = raw;
    return aligned;
}

void MemPool::freeAligned(void *block, const char *file, int line)
{
    if (block)
        release(static_cast<void **>(block)[-1], file, line, true);
}

// --- Choosing the source of memory.

ZIRK_RESULT MemPool::init(void *block, uint32_t length, uint32_t flags, uint32_t type)
{
    constexpr uintptr_t kSpaceAlignment = 256;
    close();
    ZIRK_ASSERT((flags & ZIRK_MEMPOOL_CUSTOM) == 0, ZIRK_ERR_BAD_ARGUMENT);
    mFlags = flags;
    mMemoryType = type;
    mspace space = nullptr;
    if (block)
    {
        const uintptr_t start = (uintptr_t(block) + kSpaceAlignment - 1) & ~(kSpaceAlignment - 1);
        const uintptr_t end = uintptr_t(block) + length;
        if (start < end)
            space = create_mspace_with_base(reinterpret_cast<void *>(start), (end - start) & ~(kSpaceAlignment - 1),
                                            nullptr, nullptr);
    }
    else if (void *firstBlock = morecore(length, this); firstBlock != kNoMoreCore)
        space = create_mspace_with_base(firstBlock, length, morecore, this);
    ZIRK_REQUIRE(space, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(ZIRK_OS_CriticalSection_Create(&mCrit, !(flags & ZIRK_MEMPOOL_SUBPOOL)));
    mBytes.clearCurrent();
    mBytes.clearPeak();
    mSpace = space;
    return ZIRK_OK;
}

void *MemPool::morecore(intptr_t size, void *pool)
{
    constexpr uintptr_t kAlignment = 16;
    MemPool *self = static_cast<MemPool *>(pool);
    if (size == 0)
        return self->mNewestBlockEnd;
    void *memory =
        size < 0 ? nullptr : global().alloc(uint64_t(size) + sizeof(LargeBlock) + kAlignment, self->mMemoryType);
    if (!memory)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR | ZIRK_DEBUG_TYPE_MEMORY, "MemPool::morecore", "morecore",
                 "could not allocate memory block.\n");
        return kNoMoreCore;
    }
    LargeBlock *block = static_cast<LargeBlock *>(memory);
    block->next = self->mLargeBlocks;
    self->mLargeBlocks = block;
    const uintptr_t start = (uintptr_t(memory) + sizeof(LargeBlock) + kAlignment - 1) & ~(kAlignment - 1);
    self->mNewestBlockEnd = reinterpret_cast<void *>(start + uintptr_t(size));
    return reinterpret_cast<void *>(start);
}

ZIRK_RESULT MemPool::close()
{
    while (LargeBlock *block = mLargeBlocks)
    {
        mLargeBlocks = block->next;
        global().free(block);
    }
    setCallbacks(nullptr, nullptr, nullptr);
    mBytes.clearCurrent();
    return ZIRK_OK;
}

void MemPool::setCallbacks(ZIRK_MEMORY_ALLOC_CALLBACK alloc, ZIRK_MEMORY_REALLOC_CALLBACK realloc,
                           ZIRK_MEMORY_FREE_CALLBACK free)
{
    const bool usesStaticLock = !(mFlags & ZIRK_MEMPOOL_SUBPOOL);
    if (mCrit)
        ZIRK_OS_CriticalSection_Free(mCrit, usesStaticLock);
    mCrit = nullptr;
    mSpace = nullptr;
    mAlloc = alloc;
    mRealloc = realloc;
    mFree = free;
    if (mAlloc)
        ZIRK_OS_CriticalSection_Create(&mCrit, usesStaticLock);
}
