// The allocator inside a fixed block of memory.
#include "runtime/mspace.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <vector>

namespace
{
struct alignas(256) Block256
{
    char bytes[256];
};

// Supplies a space with more memory, directly behind the last piece or with a gap, and records the requested sizes.
struct Core
{
    std::vector<Block256> memory = std::vector<Block256>(40000);
    size_t used = 0;
    size_t gap = 256;
    std::vector<size_t> requests;

    static void *supply(intptr_t size, void *argument)
    {
        Core &core = *static_cast<Core *>(argument);
        char *const base = core.memory[0].bytes;
        if (size == 0)
            return base + core.used;
        core.requests.push_back(size_t(size));
        const size_t start = core.used + core.gap;
        if (start + size_t(size) > core.memory.size() * sizeof(Block256))
            return kNoMoreCore;
        core.used = start + size_t(size);
        return base + start;
    }
};

// Makes random calls, and compares the space with a map of the blocks and of the byte that fills each.
void makeRandomCalls(mspace space, uint32_t seed, int steps, size_t largest)
{
    struct Owned
    {
        size_t size;
        uint8_t fill;
    };
    std::mt19937 random(seed);
    std::map<char *, Owned> model;
    const auto isFilledWith = [](const char *memory, size_t size, uint8_t fill)
    {
        for (size_t i = 0; i < size; ++i)
            if (uint8_t(memory[i]) != fill)
                return false;
        return true;
    };
    for (int step = 0; step < steps; ++step)
    {
        const size_t size = random() % 4 ? random() % 300 : random() % largest;
        auto chosen = model.end();
        if (!model.empty() && random() % 2)
            chosen = std::next(model.begin(), random() % model.size());
        char *memory = nullptr;
        if (chosen == model.end())
            memory = static_cast<char *>(mspace_malloc(space, size));
        else
        {
            const Owned old = chosen->second;
            ASSERT_TRUE(isFilledWith(chosen->first, old.size, old.fill)) << "step " << step;
            if (random() % 4 == 0)
            {
                memory = static_cast<char *>(mspace_realloc(space, chosen->first, size));
                if (!memory)
                    continue;
                ASSERT_TRUE(isFilledWith(memory, std::min(size, old.size), old.fill)) << "step " << step;
            }
            else
                mspace_free(space, chosen->first);
            model.erase(chosen);
        }
        if (memory)
        {
            ASSERT_EQ(uintptr_t(memory) % 16, 0u);
            ASSERT_GE(mspace_chunksize(memory), size + 8);
            const auto next = model.lower_bound(memory);
            ASSERT_TRUE(next == model.end() || memory + size <= next->first) << "step " << step;
            ASSERT_TRUE(next == model.begin() || std::prev(next)->first + std::prev(next)->second.size <= memory);
            model[memory] = {size, uint8_t(step)};
            std::memset(memory, step, size);
        }
        ASSERT_TRUE(step % 16 || mspace_check(space)) << "step " << step;
    }
    for (const auto &[memory, owned] : model)
    {
        ASSERT_TRUE(isFilledWith(memory, owned.size, owned.fill));
        mspace_free(space, memory);
    }
    ASSERT_TRUE(mspace_check(space));
}
} // namespace

TEST(Space, ChunkSizesAreThoseThatHostsCountOn)
{
    Core core;
    const mspace space = create_mspace_with_base(core.memory[0].bytes, 65536, nullptr, nullptr);
    const std::pair<size_t, size_t> cases[] = {{0, 32},    {1, 32},    {23, 32},   {24, 32},    {25, 48},
                                               {100, 112}, {232, 240}, {233, 256}, {8184, 8192}};
    for (const auto &[request, chunk] : cases)
        EXPECT_EQ(mspace_chunksize(mspace_malloc(space, request)), chunk) << request;
}

// The bookkeeping of a space takes 1056 bytes, and its smallest chunk 32.
TEST(Space, ABlockMustHoldTheBookkeepingAndSomeMore)
{
    Core core;
    char *const block = core.memory[0].bytes;
    EXPECT_EQ(create_mspace_with_base(block, 1056, nullptr, nullptr), nullptr);
    const mspace space = create_mspace_with_base(block, 1280, nullptr, nullptr);
    ASSERT_NE(space, nullptr);
    void *const all = mspace_malloc(space, 1280 - 1056 - 32);
    EXPECT_NE(all, nullptr);
    EXPECT_EQ(mspace_malloc(space, 24), nullptr);
}

TEST(Space, FreedChunksAreMerged)
{
    constexpr size_t kSize = 1 << 20;
    Core core;
    const mspace space = create_mspace_with_base(core.memory[0].bytes, kSize, nullptr, nullptr);
    std::mt19937 random(3);
    std::vector<void *> all;
    size_t allocatedBytes = 0;
    for (size_t size = 100; void *memory = mspace_malloc(space, size); size = 16 + random() % 4080)
    {
        all.push_back(memory);
        allocatedBytes += size;
    }
    EXPECT_GT(allocatedBytes, kSize * 98 / 100);
    std::shuffle(all.begin(), all.end(), random);
    for (void *memory : all)
        mspace_free(space, memory);
    EXPECT_NE(mspace_malloc(space, kSize - 1056 - 32), nullptr);
}

TEST(Space, GrowsByAtLeastItsFirstSize)
{
    const struct
    {
        size_t capacity, request, expected;
    } cases[] = {{8192, 100, 12288}, {8192, 8184, 20480}, {0x40000, 100, 266240}};
    for (const auto &each : cases)
    {
        Core core;
        core.used = each.capacity;
        const mspace space = create_mspace_with_base(core.memory[0].bytes, each.capacity, Core::supply, &core);
        while (core.requests.empty())
            ASSERT_NE(mspace_malloc(space, each.request), nullptr);
        EXPECT_EQ(core.requests[0], each.expected) << each.capacity << " for " << each.request;
    }
}

TEST(Space, IgnoresForeignAndFreedPointers)
{
    Core core;
    const mspace space = create_mspace_with_base(core.memory[1].bytes, 65536, nullptr, nullptr);
    void *const first = mspace_malloc(space, 100);
    void *const second = mspace_malloc(space, 100);
    mspace_malloc(space, 100);
    mspace_free(space, nullptr);
    mspace_free(space, core.memory[0].bytes + 64);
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
        Core fixed;
        makeRandomCalls(create_mspace_with_base(fixed.memory[0].bytes, 65536 << seed % 4, nullptr, nullptr), seed,
                        20000, 20000);
        Core growing;
        growing.gap = seed % 2 ? 0 : 256; // without a gap the new memory is merged with the old
        growing.used = 8192;
        makeRandomCalls(create_mspace_with_base(growing.memory[0].bytes, 8192, Core::supply, &growing), seed, 20000,
                        20000);
    }
}
