// The allocator inside a fixed block of memory. The allocator with its memory is called a space.
#include "runtime/mspace.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <vector>

namespace
{
// A vector of these begins at a multiple of 256 bytes.
struct alignas(256) Block256
{
    char bytes[256];
};

// Gives a space more memory, and records the requested sizes. Between the old and the new memory of the space, there is
// a gap of `gapBytes`.
struct MemorySource
{
    std::vector<Block256> memory = std::vector<Block256>(40000);
    size_t usedBytes = 0;
    size_t gapBytes = 256;
    std::vector<size_t> requestedSizes;

    static void *provide(intptr_t size, void *argument)
    {
        MemorySource &source = *static_cast<MemorySource *>(argument);
        char *const base = source.memory[0].bytes;
        if (size == 0)
            return base + source.usedBytes;
        source.requestedSizes.push_back(size_t(size));
        const size_t start = source.usedBytes + source.gapBytes;
        if (start + size_t(size) > source.memory.size() * sizeof(Block256))
            return kNoMoreCore;
        source.usedBytes = start + size_t(size);
        return base + start;
    }
};

// Allocates, resizes and frees blocks at random. Fills each block with one value, and later checks that the block still
// contains this value.
void makeRandomCalls(mspace space, uint32_t seed, int steps, size_t maxSize)
{
    struct OwnedBlock
    {
        size_t size;
        uint8_t fill;
    };
    std::mt19937 random(seed);
    std::map<char *, OwnedBlock> blocks;
    const auto isFilledWith = [](const char *memory, size_t size, uint8_t fill)
    {
        for (size_t i = 0; i < size; ++i)
            if (uint8_t(memory[i]) != fill)
                return false;
        return true;
    };
    for (int step = 0; step < steps; ++step)
    {
        const size_t size = random() % 4 ? random() % 300 : random() % maxSize;
        auto chosenBlock = blocks.end();
        if (!blocks.empty() && random() % 2)
            chosenBlock = std::next(blocks.begin(), random() % blocks.size());
        char *memory = nullptr;
        if (chosenBlock == blocks.end())
            memory = static_cast<char *>(mspace_malloc(space, size));
        else
        {
            const OwnedBlock old = chosenBlock->second;
            ASSERT_TRUE(isFilledWith(chosenBlock->first, old.size, old.fill)) << "step " << step;
            if (random() % 4 == 0)
            {
                memory = static_cast<char *>(mspace_realloc(space, chosenBlock->first, size));
                if (!memory)
                    continue;
                ASSERT_TRUE(isFilledWith(memory, std::min(size, old.size), old.fill)) << "step " << step;
            }
            else
                mspace_free(space, chosenBlock->first);
            blocks.erase(chosenBlock);
        }
        if (memory)
        {
            ASSERT_EQ(uintptr_t(memory) % 16, 0u);
            ASSERT_GE(mspace_chunksize(memory), size + 8);
            const auto next = blocks.lower_bound(memory);
            ASSERT_TRUE(next == blocks.end() || memory + size <= next->first) << "step " << step;
            ASSERT_TRUE(next == blocks.begin() || std::prev(next)->first + std::prev(next)->second.size <= memory);
            blocks[memory] = {size, uint8_t(step)};
            std::memset(memory, step, size);
        }
        ASSERT_TRUE(step % 16 || mspace_check(space)) << "step " << step;
    }
    for (const auto &[memory, owned] : blocks)
    {
        ASSERT_TRUE(isFilledWith(memory, owned.size, owned.fill));
        mspace_free(space, memory);
    }
    ASSERT_TRUE(mspace_check(space));
}
} // namespace

// A chunk is an allocated block together with its header of 8 bytes. The size of a chunk is a multiple of 16 bytes, and
// at least 32 bytes. Hosts rely on these numbers: they calculate from them how much memory the library needs.
TEST(Space, ChunksTakeTheSizesThatHostsExpect)
{
    MemorySource source;
    const mspace space = create_mspace_with_base(source.memory[0].bytes, 65536, nullptr, nullptr);
    const std::pair<size_t, size_t> cases[] = {{0, 32},    {1, 32},    {23, 32},   {24, 32},    {25, 48},
                                               {100, 112}, {232, 240}, {233, 256}, {8184, 8192}};
    for (const auto &[request, chunk] : cases)
        EXPECT_EQ(mspace_chunksize(mspace_malloc(space, request)), chunk) << request;
}

// A space needs 1056 bytes for its own data. Its smallest chunk has 32 bytes.
TEST(Space, ASpaceNeedsRoomForItsOwnDataAndOneChunk)
{
    MemorySource source;
    char *const block = source.memory[0].bytes;
    EXPECT_EQ(create_mspace_with_base(block, 1056, nullptr, nullptr), nullptr);
    const mspace space = create_mspace_with_base(block, 1280, nullptr, nullptr);
    ASSERT_NE(space, nullptr);
    void *const largestBlock = mspace_malloc(space, 1280 - 1056 - 32);
    EXPECT_NE(largestBlock, nullptr);
    EXPECT_EQ(mspace_malloc(space, 24), nullptr);
}

TEST(Space, FreedChunksAreMerged)
{
    constexpr size_t kSize = 1 << 20;
    MemorySource source;
    const mspace space = create_mspace_with_base(source.memory[0].bytes, kSize, nullptr, nullptr);
    std::mt19937 random(3);
    std::vector<void *> blocks;
    size_t allocatedBytes = 0;
    for (size_t size = 100; void *memory = mspace_malloc(space, size); size = 16 + random() % 4080)
    {
        blocks.push_back(memory);
        allocatedBytes += size;
    }
    EXPECT_GT(allocatedBytes, kSize * 98 / 100);
    std::shuffle(blocks.begin(), blocks.end(), random);
    for (void *memory : blocks)
        mspace_free(space, memory);
    EXPECT_NE(mspace_malloc(space, kSize - 1056 - 32), nullptr);
}

TEST(Space, GrowsByAtLeastItsFirstSize)
{
    // The space asks for a multiple of its first size, plus room for its own data. The sum is rounded up to a multiple
    // of 4096 bytes.
    const struct
    {
        size_t capacity, request, expectedGrowth;
    } cases[] = {{8192, 100, 12288}, {8192, 8184, 20480}, {0x40000, 100, 266240}};
    for (const auto &c : cases)
    {
        MemorySource source;
        source.usedBytes = c.capacity;
        const mspace space =
            create_mspace_with_base(source.memory[0].bytes, c.capacity, MemorySource::provide, &source);
        while (source.requestedSizes.empty())
            ASSERT_NE(mspace_malloc(space, c.request), nullptr);
        EXPECT_EQ(source.requestedSizes[0], c.expectedGrowth) << c.capacity << " for " << c.request;
    }
}

TEST(Space, IgnoresForeignAndFreedPointers)
{
    MemorySource source;
    const mspace space = create_mspace_with_base(source.memory[1].bytes, 65536, nullptr, nullptr);
    void *const first = mspace_malloc(space, 100);
    void *const second = mspace_malloc(space, 100);
    mspace_malloc(space, 100);
    mspace_free(space, nullptr);
    mspace_free(space, source.memory[0].bytes + 64);
    mspace_free(space, first);
    mspace_free(space, first);
    mspace_free(space, second);
    mspace_free(space, second);
    EXPECT_EQ(mspace_realloc(space, second, 10), nullptr);
    EXPECT_TRUE(mspace_check(space));
}

TEST(Space, KeepsEveryByteUnderRandomUse)
{
    for (uint32_t seed = 0; seed < 20; ++seed)
    {
        MemorySource fixedSource;
        makeRandomCalls(create_mspace_with_base(fixedSource.memory[0].bytes, 65536 << seed % 4, nullptr, nullptr), seed,
                        20000, 20000);
        MemorySource growingSource;
        growingSource.gapBytes = seed % 2 ? 0 : 256; // without a gap the new memory is merged with the old
        growingSource.usedBytes = 8192;
        makeRandomCalls(
            create_mspace_with_base(growingSource.memory[0].bytes, 8192, MemorySource::provide, &growingSource), seed,
            20000, 20000);
    }
}
