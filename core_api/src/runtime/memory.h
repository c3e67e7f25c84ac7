// Every byte that the library allocates comes from a MemPool. The global pool serves ordinary memory from the C heap,
// the host's callbacks or one fixed block; sub-pools take large blocks from it and hand out small ones.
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

typedef void *mspace;
class CritScope;

enum ZIRK_MEMPOOL_FLAGS : uint32_t
{
    ZIRK_MEMPOOL_CUSTOM = 1,
    ZIRK_MEMPOOL_SUBPOOL = 2, // has a lock of its own; other pools share one static lock
    ZIRK_MEMPOOL_TRACKED = 4  // reported to memory tracking and to the log
};

class MemPool
{
public:
    constexpr explicit MemPool(bool countByThread = false) : mBytes(countByThread) {}
    ~MemPool() { close(); }
    MemPool(const MemPool &) = delete;
    MemPool &operator=(const MemPool &) = delete;

    // The pool that all others take their memory from.
    static inline MemPool &global();

    // Null when there is no room; the caller reports ZIRK_ERR_NO_MEMORY. Blocks are aligned to 8 bytes only.
    void *alloc(uint64_t size, uint32_t type = 0, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        return allocate(size, file, line, type, false, true);
    }
    void *calloc(uint64_t size, uint32_t type = 0, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        return allocate(size, file, line, type, true, true);
    }
    // Resizes `block`, or allocates when it is null. On failure the old block stays valid.
    void *realloc(void *block, uint64_t size, uint32_t type = 0, const char *file = __builtin_FILE(),
                  int line = __builtin_LINE());
    // A null block is ignored.
    void free(void *block, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        release(block, file, line, true);
    }

    // For bookkeeping that memory tracking must not see.
    void *allocUntracked(uint64_t size, uint32_t type = 0, const char *file = __builtin_FILE(),
                         int line = __builtin_LINE())
    {
        return allocate(size, file, line, type, false, false);
    }
    void freeUntracked(void *block, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        release(block, file, line, false);
    }

    // `alignment` is a power of two; 0 or less means 8. Free with freeAligned.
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

    // Makes `block` the pool's only memory, with `length` bytes. When `block` is null, the pool takes large blocks from
    // the global pool; the first has `length` bytes.
    ZIRK_RESULT init(void *block, uint32_t length, uint32_t flags, uint32_t type);
    ZIRK_RESULT close();
    // Makes the pool use the host's own heap. When `realloc` is null, the pool resizes a block by allocating a new one
    // and copying the data. Call this only while nothing is allocated.
    void setCallbacks(ZIRK_MEMORY_ALLOC_CALLBACK alloc, ZIRK_MEMORY_REALLOC_CALLBACK realloc,
                      ZIRK_MEMORY_FREE_CALLBACK free);

    uint32_t currentBytes() const { return mBytes.current(); }
    uint32_t peakBytes() const { return mBytes.peak(); }
    void addFlags(uint32_t flags) { mFlags |= flags; }

private:
    struct Block;

    void *allocate(uint64_t size, const char *file, int line, uint32_t type, bool clear, bool track);
    void *allocateAligned(uint64_t size, int alignment, const char *file, int line, uint32_t type, bool clear);
    void release(void *block, const char *file, int line, bool track);
    void *allocateLocked(uint64_t size, const char *file, int line, uint32_t type, bool clear, bool watched);
    void releaseLocked(void *block, const char *file, int line, bool watched);

    void *allocateRaw(uint64_t wanted, uint32_t type, const char *file, int line);
    void *resize(void *block, uint64_t wanted, const char *file, int line);
    void freeRaw(void *block, const char *file, int line);
    static void *writeHeader(void *memory, uint64_t wanted, uint32_t type);
    static void *morecore(intptr_t size, void *pool);
    uint64_t wantedSize(uint64_t size) const;
    uint32_t accountedSize(const void *block) const;
    bool isWatched() const;
    void reportFailure(const char *function, uint64_t wanted, const char *file, int line, CritScope &lock);

    Block *mBlocks = nullptr;
    uint32_t mFlags = 0;
    uint32_t mMemoryType = 0;
    ByteCount mBytes;
    std::atomic<uint32_t> mCallCount = 0; // numbers the allocations in the log
    void *mNewestBlockEnd = nullptr;
    // The host's callbacks; null while the memory comes from the C heap or from mSpace.
    ZIRK_MEMORY_ALLOC_CALLBACK mAlloc = nullptr;
    ZIRK_MEMORY_REALLOC_CALLBACK mRealloc = nullptr;
    ZIRK_MEMORY_FREE_CALLBACK mFree = nullptr;
    mspace mSpace = nullptr;
    ZIRK_OS_CRITICALSECTION *mCrit = nullptr; // null while the memory comes from the C heap, which has its own locks
};

// A union, so that the pool is never destroyed: static objects that are destroyed late can still free their memory.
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

// What a block is for. The host's allocator gets this as the memory type, and may keep such blocks in a separate heap.
enum MemoryUse : uint32_t
{
    MEMORY_ANY = 0,
    MEMORY_FILE_BUFFER = 0x1,
    MEMORY_STREAM_BUFFER = 0x2, // decoded samples of a stream
    MEMORY_SAMPLE_DATA = 0x4
};

// Deleters for std::unique_ptr, for objects and arrays from the global pool.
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
// Plain data: nothing is constructed or destroyed.
template <class T> using OwnedArray = std::unique_ptr<T[], PoolFree>;
// Like OwnedArray, but aligned to 16 bytes for vector instructions. For samples and decoders.
template <class T> using AlignedArray = std::unique_ptr<T[], PoolFreeAligned>;

template <class T, class... Args> Owned<T> make(Args &&...args)
{
    static_assert(alignof(T) <= 8, "the pool aligns to 8 bytes: use allocAligned");
    void *memory = MemPool::global().calloc(sizeof(T));
    return Owned<T>(memory ? new (memory) T(std::forward<Args>(args)...) : nullptr);
}

// `count` zeroed elements.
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
