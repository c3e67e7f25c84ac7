// The memory pools: the host's own allocator, fixed blocks, failures and the byte counts. Each block has a header of 8
// bytes, which the counts include.
#include "runtime/global.h"
#include "runtime/memory.h"
#include "support/log_capture.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace
{
// The host's allocator. It records the requests, and can run out of memory: alloc() fails when `maxBlocks` blocks
// exist, and realloc() fails when `maxBlocks` is 0.
struct HostHeap
{
    static inline std::vector<std::string> requestSources; // source file and line of each call of alloc()
    static inline unsigned int lastRequestedBytes, lastType;
    static inline int blockCount, maxBlocks;

    static void reset(int blocks = 1000)
    {
        requestSources.clear();
        blockCount = 0;
        maxBlocks = blocks;
    }
    static void *alloc(unsigned int size, ZIRK_MEMORY_TYPE type, const char *source)
    {
        requestSources.push_back(source);
        lastRequestedBytes = size;
        lastType = type;
        if (blockCount == maxBlocks)
            return nullptr;
        ++blockCount;
        return std::malloc(size);
    }
    static void *realloc(void *memory, unsigned int size, ZIRK_MEMORY_TYPE, const char *)
    {
        return maxBlocks ? std::realloc(memory, size) : nullptr;
    }
    static void free(void *memory, ZIRK_MEMORY_TYPE type, const char *)
    {
        lastType = type;
        --blockCount;
        std::free(memory);
    }
};

// Records each failed allocation that the library reports to the host's callback.
struct FailureCallback
{
    static inline std::vector<std::pair<std::string, uint64_t>> failures;

    FailureCallback()
    {
        failures.clear();
        const auto recordFailure = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *where, void *bytes, void *)
        {
            failures.emplace_back(static_cast<char *>(where), uint64_t(uintptr_t(bytes)));
            return ZIRK_OK;
        };
        gGlobal.mHostCallbacks.set(0, recordFailure, ZIRK_SYSTEM_CALLBACK_MEMORYFAILED);
    }
    ~FailureCallback() { gGlobal.mHostCallbacks.remove(0); }
};
} // namespace

TEST(MemPool, PassesSourceAndTypeToTheHostsAllocator)
{
    HostHeap::reset();
    MemPool pool;
    pool.setCallbacks(HostHeap::alloc, nullptr, HostHeap::free);
    char *block = static_cast<char *>(pool.alloc(100, 0x200002, "file.cpp", 12));
    EXPECT_EQ(HostHeap::requestSources.back(), "file.cpp(12)");
    EXPECT_EQ(HostHeap::lastRequestedBytes, 108u);
    EXPECT_EQ(HostHeap::lastType, 0x200002u);
    EXPECT_EQ(pool.currentBytes(), 108u);

    std::memset(block, 7, 100);
    // The host has no realloc callback, so the pool allocates a new block, copies the data, and frees the old block.
    char *smaller = static_cast<char *>(pool.realloc(block, 10, 5));
    EXPECT_EQ(HostHeap::lastType, 0x200002u);
    EXPECT_EQ(std::string(smaller, 10), std::string(10, 7));
    EXPECT_EQ(pool.currentBytes(), 18u);
    EXPECT_EQ(pool.peakBytes(), 108u);
    EXPECT_EQ(HostHeap::blockCount, 1);
    pool.free(smaller);
    EXPECT_EQ(HostHeap::blockCount, 0);
    EXPECT_EQ(pool.currentBytes(), 0u);
}

TEST(MemPool, AFailureIsReportedOnceAndChangesNothing)
{
    HostHeap::reset(1);
    LogCapture log;
    FailureCallback callback;
    MemPool pool;
    pool.setCallbacks(HostHeap::alloc, HostHeap::realloc, HostHeap::free);
    char *block = static_cast<char *>(pool.calloc(50));
    ASSERT_NE(block, nullptr);
    std::strcpy(block, "still here");

    EXPECT_EQ(pool.alloc(1000, 0, "a.cpp", 3), nullptr);
    HostHeap::maxBlocks = 0;
    EXPECT_EQ(pool.realloc(block, 2000, 0, "b.cpp", 4), nullptr);
    const std::vector<std::pair<std::string, uint64_t>> expected = {{"a.cpp (3)", 1008}, {"b.cpp (4)", 2008}};
    EXPECT_EQ(callback.failures, expected);
    const std::string logText = log.text();
    EXPECT_EQ(std::count(logText.begin(), logText.end(), '\n'), 2) << logText;
    EXPECT_TRUE(log.contains("Wanted 1008 bytes, current 58/0\n")) << logText;
    EXPECT_STREQ(block, "still here");
    EXPECT_EQ(pool.currentBytes(), 58u);
    EXPECT_EQ(pool.peakBytes(), 58u);
    pool.free(block);
    EXPECT_EQ(pool.currentBytes(), 0u);
}

// An allocation must fail if its size doesn't fit into 32 bits. Such a size can come from a damaged file. If the pool
// used only the lower 32 bits of the size, the block would be too small, and the caller would write beyond its end.
TEST(MemPool, RefusesSizesBeyond32Bits)
{
    LogCapture quiet;
    std::vector<uint64_t> block(1 << 14);
    MemPool heapPool, fixedPool;
    ASSERT_EQ(fixedPool.init(block.data(), uint32_t(block.size() * 8), 0, 0), ZIRK_OK);
    for (MemPool *pool : {&heapPool, &fixedPool})
        for (uint64_t size :
             {uint64_t(UINT32_MAX) - 7, uint64_t(UINT32_MAX), uint64_t(1) << 32, UINT64_MAX - 7, UINT64_MAX})
        {
            EXPECT_EQ(pool->alloc(size), nullptr) << size;
            EXPECT_EQ(pool->allocAligned(size, 16), nullptr) << size;
            void *smallBlock = pool->alloc(8);
            EXPECT_EQ(pool->realloc(smallBlock, size), nullptr) << size;
            pool->free(smallBlock);
        }
    EXPECT_EQ(heapPool.currentBytes(), 0u);
    EXPECT_EQ(fixedPool.currentBytes(), 0u);
}

TEST(MemPool, APoolInAFixedBlockAllocatesUntilTheBlockIsFull)
{
    LogCapture quiet;
    alignas(256) static char memory[65536 + 256];
    MemPool pool;
    EXPECT_EQ(pool.init(memory, 0, ZIRK_MEMPOOL_TRACKED, 0), ZIRK_ERR_NO_MEMORY);
    // 1024 bytes are too few for the pool's own data.
    EXPECT_EQ(pool.init(memory, 1024, ZIRK_MEMPOOL_TRACKED, 0), ZIRK_ERR_NO_MEMORY);
    // The pool begins at the first multiple of 256 bytes inside the memory that it gets.
    ASSERT_EQ(pool.init(memory + 100, 65536, ZIRK_MEMPOOL_TRACKED, 0), ZIRK_OK);
    std::vector<void *> blocks;
    while (void *block = pool.calloc(1000))
    {
        ASSERT_GE(block, memory + 256);
        ASSERT_LE(static_cast<char *>(block) + 1000, memory + 100 + 65536);
        blocks.push_back(block);
    }
    EXPECT_GE(blocks.size(), 62u); // 65 would fit if the pool needed no memory for itself
    EXPECT_EQ(pool.currentBytes(), blocks.size() * 1008);
    for (void *block : blocks)
        pool.free(block);
    EXPECT_EQ(pool.currentBytes(), 0u);
    EXPECT_EQ(pool.peakBytes(), blocks.size() * 1008);
}

TEST(MemPool, ASubPoolTakesLargeBlocksFromTheGlobalPoolAndReturnsThem)
{
    const uint32_t bytesBefore = MemPool::global().currentBytes();
    {
        MemPool pool;
        ASSERT_EQ(pool.init(nullptr, 8192, ZIRK_MEMPOOL_SUBPOOL, 0), ZIRK_OK);
        std::vector<void *> blocks;
        uint32_t usedBytes = MemPool::global().currentBytes();
        int growthCount = 0;
        for (int i = 0; i < 1000; ++i)
        {
            blocks.push_back(pool.alloc(100));
            ASSERT_NE(blocks.back(), nullptr);
            growthCount += MemPool::global().currentBytes() != usedBytes;
            usedBytes = MemPool::global().currentBytes();
        }
        // With its header, a block takes 112 bytes, a multiple of 16. The sub-pool takes at least 8192 bytes at a time.
        EXPECT_LE(growthCount, 1000 * 112 / 8192);
        EXPECT_EQ(pool.currentBytes(), 112000u);
        for (void *block : blocks)
            pool.free(block);
    }
    EXPECT_EQ(MemPool::global().currentBytes(), bytesBefore);
}

TEST(MemPool, AlignsBlocksAsRequested)
{
    MemPool pool;
    const std::pair<int, uintptr_t> cases[] = {{-1, 8}, {0, 8}, {8, 8}, {16, 16}, {64, 64}, {4096, 4096}};
    for (const auto &[alignment, expected] : cases)
    {
        char *block = static_cast<char *>(pool.callocAligned(100, alignment));
        EXPECT_EQ(uintptr_t(block) % expected, 0u) << alignment;
        EXPECT_EQ(std::string(block, 100), std::string(100, 0));
        std::memset(block, 7, 100);
        block = static_cast<char *>(pool.reallocAligned(block, 100000, alignment));
        EXPECT_EQ(uintptr_t(block) % expected, 0u) << alignment;
        EXPECT_EQ(std::string(block, 100), std::string(100, 7)) << alignment;
        pool.freeAligned(block);
    }
    EXPECT_EQ(pool.currentBytes(), 0u);
}

TEST(MemPool, CountsExactlyWhileManyThreadsAllocate)
{
    MemPool &pool = MemPool::global();
    const uint32_t bytesBefore = pool.currentBytes();
    constexpr int kThreads = 80; // more than 64, so that some threads must share one byte counter
    constexpr int kBlocksPerThread = 500;
    std::vector<void *> blocks(kThreads * kBlocksPerThread);
    const auto runOnManyThreads = [](auto work)
    {
        std::vector<std::thread> threads;
        for (int i = 0; i < kThreads; ++i)
            threads.emplace_back(work, i);
        for (std::thread &thread : threads)
            thread.join();
    };
    runOnManyThreads(
        [&](int thread)
        {
            for (int i = 0; i < kBlocksPerThread; ++i)
                blocks[thread * kBlocksPerThread + i] = pool.alloc(uint64_t(i));
        });
    const uint32_t allocatedBytes = kThreads * (kBlocksPerThread * (kBlocksPerThread - 1) / 2 + kBlocksPerThread * 8);
    EXPECT_EQ(pool.currentBytes() - bytesBefore, allocatedBytes);
    EXPECT_GE(pool.peakBytes(), bytesBefore + allocatedBytes);
    // Each thread frees the blocks of another thread.
    runOnManyThreads(
        [&](int thread)
        {
            for (int i = 0; i < kBlocksPerThread; ++i)
                pool.free(blocks[((thread + 1) % kThreads) * kBlocksPerThread + i]);
        });
    EXPECT_EQ(pool.currentBytes(), bytesBefore);
}
