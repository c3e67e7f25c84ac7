// The library allocates all memory from MemPools. The global pool gets its memory from the C heap, from the host's
// callbacks or from one fixed block. A sub-pool takes large blocks from the global pool and splits them into small
// ones.
//
//     Owned<Worker> worker = make<Worker>(system);
//     if (!worker)
//         return ZIRK_ERR_NO_MEMORY;
#pragma once
#include "runtime/bytecount.h"
#include "zirk_os.h"

#include <memory>
#include <new>
#include <utility>

typedef void *mspace; // an allocator that works inside given blocks of memory: see runtime/mspace.h

enum ZIRK_MEMPOOL_FLAGS : uint32_t
{
    ZIRK_MEMPOOL_CUSTOM = 1,  // not supported: init() refuses it
    ZIRK_MEMPOOL_SUBPOOL = 2, // has its own lock; all other pools share one static lock
    ZIRK_MEMPOOL_TRACKED = 4  // memory tracking and the log record the allocations
};

class MemPool
{
public:
    // With `countsEachThread`, each thread counts its bytes separately, which is faster. Only the global pool may do
    // so: see runtime/bytecount.h.
    constexpr explicit MemPool(bool countsEachThread = false) : mBytes(countsEachThread) {}
    ~MemPool() { close(); }
    MemPool(const MemPool &) = delete;
    MemPool &operator=(const MemPool &) = delete;

    // The pool from which all others take their memory.
    static inline MemPool &global();

    // Returns null when there is no memory; the caller reports ZIRK_ERR_NO_MEMORY. The block is only aligned to 8
    // bytes. `type` is a MemoryUse, which the host's allocator gets. `file` and `line` tell the log and the host which
    // code allocates.
    void *alloc(uint64_t size, uint32_t type = 0, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        return allocate(size, file, line, type, false, true);
    }
    // Like alloc(), but fills the block with zeros.
    void *calloc(uint64_t size, uint32_t type = 0, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        return allocate(size, file, line, type, true, true);
    }
    // Resizes `block`, or allocates a new one if it is null. On failure, returns null and the old block stays valid.
    void *realloc(void *block, uint64_t size, uint32_t type = 0, const char *file = __builtin_FILE(),
                  int line = __builtin_LINE());
    // Does nothing if `block` is null.
    void free(void *block, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        release(block, file, line, true);
    }

    // For the internal data of memory tracking, which must not track itself.
    void *allocUntracked(uint64_t size, uint32_t type = 0, const char *file = __builtin_FILE(),
                         int line = __builtin_LINE())
    {
        return allocate(size, file, line, type, false, false);
    }
    void freeUntracked(void *block, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        release(block, file, line, false);
    }

    // `alignment` is a power of two; 0 or less means 8. The block must be freed with freeAligned().
    void *allocAligned(uint64_t size, int alignment, uint32_t type = 0, const char *file = __builtin_FILE(),
                       int line = __builtin_LINE())
    {
        return allocateAligned(size, alignment, file, line, type, false);
    }
    void *callocAligned(uint64_t size, int alignment, uint32_t type = 0, const char *file = __builtin_FILE(),
                        int line = __builtin_LINE())
    {
        return allocateAligned(size, alignment, file, line, type, true);
    }
    // `block` is null or was allocated with the same alignment.
    void *reallocAligned(void *block, uint64_t size, int alignment, uint32_t type = 0,
                         const char *file = __builtin_FILE(), int line = __builtin_LINE());
    void freeAligned(void *block, const char *file = __builtin_FILE(), int line = __builtin_LINE());

    // Makes `block`, with `length` bytes, the pool's only memory. If `block` is null, the pool takes large blocks from
    // the global pool whenever it needs memory; the first has `length` bytes. `type` is the MemoryUse of these blocks.
    ZIRK_RESULT init(void *block, uint32_t length, uint32_t flags, uint32_t type);
    // Frees the large blocks of a sub-pool. Afterwards the pool takes its memory from the C heap.
    ZIRK_RESULT close();
    // Makes the pool allocate through the host's callbacks. `realloc` may be null: then the pool resizes a block by
    // allocating a new one and copying the data. Must not be called while any memory is allocated.
    void setCallbacks(ZIRK_MEMORY_ALLOC_CALLBACK alloc, ZIRK_MEMORY_REALLOC_CALLBACK realloc,
                      ZIRK_MEMORY_FREE_CALLBACK free);

    uint32_t currentBytes() const { return mBytes.current(); }
    uint32_t peakBytes() const { return mBytes.peak(); }
    void addFlags(uint32_t flags) { mFlags |= flags; }

private:
    struct LargeBlock;

    // The public functions call these to allocate and free blocks. With `clear`, the block is filled with zeros.
    // Without `isTracked`, neither memory tracking nor the log record the block.
    void *allocate(uint64_t size, const char *file, int line, uint32_t type, bool clear, bool isTracked);
    void *allocateAligned(uint64_t size, int alignment, const char *file, int line, uint32_t type, bool clear);
    void release(void *block, const char *file, int line, bool isTracked);
    // The slower cases of allocate() and release(): the pool has a lock, or the block must be recorded.
    // allocateLocked() also handles failures.
    void *allocateLocked(uint64_t size, const char *file, int line, uint32_t type, bool clear, bool mustRecord);
    void releaseLocked(void *block, const char *file, int line, bool mustRecord);

    // These allocate, resize and free a block in the pool's source of memory, without counting or recording it.
    // `fullSize` includes the header of the block.
    void *allocateRaw(uint64_t fullSize, uint32_t type, const char *file, int line);
    void *resize(void *block, uint64_t fullSize, const char *file, int line);
    void freeRaw(void *block, const char *file, int line);
    static void *writeHeader(void *memory, uint64_t fullSize, uint32_t type);
    // Takes another large block for the sub-pool `pool` from the global pool. See MoreCore in runtime/mspace.h.
    static void *morecore(intptr_t size, void *pool);
    uint64_t sizeWithHeader(uint64_t size) const;
    uint32_t countedSize(const void *block) const;
    bool isRecordingBlocks() const;
    void reportFailure(const char *function, uint64_t fullSize, const char *file, int line);

    LargeBlock *mLargeBlocks = nullptr;   // the large blocks that a sub-pool has taken from the global pool
    uint32_t mFlags = 0;                  // ZIRK_MEMPOOL_FLAGS
    uint32_t mMemoryType = 0;             // the MemoryUse of mLargeBlocks
    ByteCount mBytes;                     // the allocated bytes, with headers, and their peak
    std::atomic<uint32_t> mCallCount = 0; // counts the allocations; the log shows this number
    void *mNewestBlockEnd = nullptr;      // end of the large block that a sub-pool has last taken
    // The host's callbacks; null if the memory comes from the C heap or from mSpace.
    ZIRK_MEMORY_ALLOC_CALLBACK mAlloc = nullptr;
    ZIRK_MEMORY_REALLOC_CALLBACK mRealloc = nullptr;
    ZIRK_MEMORY_FREE_CALLBACK mFree = nullptr;
    mspace mSpace = nullptr; // the allocator of a sub-pool or a fixed block; null for the C heap and for callbacks
    ZIRK_OS_CRITICALSECTION *mCrit = nullptr; // null if the memory comes from the C heap, which has its own locks
};

// The global pool must never be destroyed, because static objects still free their memory when the process ends. So the
// pool is a member of a union, whose destructor does nothing.
union GlobalPool
{
    constexpr GlobalPool() : pool(true) {}
    ~GlobalPool() {}
    MemPool pool;
};
extern constinit GlobalPool gGlobalPool;

inline MemPool &MemPool::global()
{
    return gGlobalPool.pool;
}

// The purpose of a block. The host's allocator gets it as the memory type, and can use a separate heap for each.
enum MemoryUse : uint32_t
{
    MEMORY_ANY = 0,
    MEMORY_FILE_BUFFER = 0x1,
    MEMORY_STREAM_BUFFER = 0x2, // decoded samples of a stream
    MEMORY_SAMPLE_DATA = 0x4
};

// Deleters for std::unique_ptr. PoolDelete is for objects, the other two are for arrays without destructors.
struct PoolDelete
{
    template <class T> void operator()(T *object) const
    {
        object->~T();
        MemPool::global().free(object);
    }
};
struct PoolFree
{
    void operator()(void *block) const { MemPool::global().free(block); }
};

struct PoolFreeAligned
{
    void operator()(void *block) const { MemPool::global().freeAligned(block); }
};

template <class T> using Owned = std::unique_ptr<T, PoolDelete>;
// An array of plain data: no constructors or destructors are called.
template <class T> using OwnedArray = std::unique_ptr<T[], PoolFree>;
// Like OwnedArray, but aligned to 16 bytes for vector instructions. For samples and decoders.
template <class T> using AlignedArray = std::unique_ptr<T[], PoolFreeAligned>;

// Creates an object in the global pool. Returns null when there is no memory. The constructor must set each member that
// is read before it is written: the compiler may drop the zeros that were in the memory.
template <class T, class... Args> Owned<T> make(Args &&...args)
{
    static_assert(alignof(T) <= 8, "the pool aligns to 8 bytes: use allocAligned");
    void *memory = MemPool::global().calloc(sizeof(T));
    return Owned<T>(memory ? new (memory) T(std::forward<Args>(args)...) : nullptr);
}

// Creates an array of `count` zeros. Returns null when there is no memory.
template <class T>
OwnedArray<T> makeArray(uint64_t count, MemoryUse use = MEMORY_ANY, const char *file = __builtin_FILE(),
                        int line = __builtin_LINE())
{
    static_assert(alignof(T) <= 8 && std::is_trivially_destructible_v<T>);
    const uint64_t bytes = count > UINT32_MAX ? UINT64_MAX : count * sizeof(T);
    return OwnedArray<T>(static_cast<T *>(MemPool::global().calloc(bytes, use, file, line)));
}
template <class T>
AlignedArray<T> makeAlignedArray(uint64_t count, MemoryUse use = MEMORY_ANY, const char *file = __builtin_FILE(),
                                 int line = __builtin_LINE())
{
    static_assert(alignof(T) <= 16 && std::is_trivially_destructible_v<T>);
    const uint64_t bytes = count > UINT32_MAX ? UINT64_MAX : count * sizeof(T);
    return AlignedArray<T>(static_cast<T *>(MemPool::global().callocAligned(bytes, 16, use, file, line)));
}
