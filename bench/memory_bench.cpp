// Compares the memory pool with malloc and free, and maps with std::unordered_map.
#include "container/map.h"
#include "runtime/memory.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <memory>
#include <random>
#include <unordered_map>
#include <vector>

// Keeps a few hundred blocks allocated, as a running engine does. Each step frees one and allocates another.
template <class Alloc, class Free> static void replaceBlocks(benchmark::State &state, Alloc alloc, Free free)
{
    constexpr int kBlocks = 256;
    void *blocks[kBlocks] = {};
    uint32_t random = 1;
    for (auto _ : state)
    {
        random = random * 1664525 + 1013904223;
        void *&block = blocks[random >> 24];
        free(block);
        block = alloc(16 + (random >> 8 & 511));
        benchmark::DoNotOptimize(block);
    }
    for (void *block : blocks)
        free(block);
}

static void replaceInHeap(benchmark::State &state)
{
    replaceBlocks(
        state, [](size_t size) { return std::malloc(size); }, [](void *block) { std::free(block); });
}
static void replaceInPool(benchmark::State &state)
{
    replaceBlocks(
        state, [](size_t size) { return MemPool::global().alloc(size); },
        [](void *block) { MemPool::global().free(block); });
}
// Measures a pool in a fixed block of memory, which the host has passed to the engine. Nine tenths of this memory are
// in use.
static void replaceInFixedMemory(benchmark::State &state)
{
    constexpr uint32_t kSize = 4 << 20;
    const std::unique_ptr<char[]> fixedMemory(new char[kSize]);
    MemPool pool;
    pool.init(fixedMemory.get(), kSize, 0, 0);
    uint32_t random = 1;
    std::vector<void *> blocks;
    while (pool.currentBytes() < kSize / 10 * 9)
    {
        random = random * 1664525 + 1013904223;
        blocks.push_back(pool.alloc(16 + (random >> 8 & 2047)));
        if (blocks.size() % 16 == 0) // makes free gaps of all sizes
        {
            pool.free(blocks[blocks.size() / 2]);
            blocks[blocks.size() / 2] = nullptr;
        }
    }
    replaceBlocks(
        state, [&](size_t size) { return pool.alloc(size); }, [&](void *memory) { pool.free(memory); });
}
BENCHMARK(replaceInFixedMemory);
BENCHMARK(replaceInHeap)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(replaceInPool)->Threads(1)->Threads(8)->UseRealTime();

struct IdHash
{
    size_t operator()(const ZIRK_GUID &id) const
    {
        uint64_t half[2];
        std::memcpy(half, &id, sizeof(half));
        return half[0] ^ half[1];
    }
};
struct IdEqual
{
    bool operator()(const ZIRK_GUID &a, const ZIRK_GUID &b) const { return std::memcmp(&a, &b, sizeof(a)) == 0; }
};

static std::vector<ZIRK_GUID> makeRandomIds(int64_t count)
{
    std::mt19937 random(5);
    std::vector<ZIRK_GUID> ids(count);
    for (ZIRK_GUID &id : ids)
    {
        const uint64_t halves[2] = {uint64_t(random()) << 32 | random(), uint64_t(random()) << 32 | random()};
        std::memcpy(&id, halves, sizeof(id));
    }
    return ids;
}

// Looks up identifiers of which every second one is in the map.
template <class Insert, class Find> static void findIdentifiers(benchmark::State &state, Insert insert, Find find)
{
    const std::vector<ZIRK_GUID> ids = makeRandomIds(state.range(0) * 2);
    for (size_t i = 0; i < ids.size(); i += 2)
        insert(ids[i]);
    size_t i = 0;
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(find(ids[i]));
        i = (i + 7919) % ids.size();
    }
}

static void findInStandardMap(benchmark::State &state)
{
    std::unordered_map<ZIRK_GUID, void *, IdHash, IdEqual> map;
    findIdentifiers(
        state, [&](const ZIRK_GUID &id) { map.emplace(id, &map); }, [&](const ZIRK_GUID &id) { return map.find(id); });
}
static void findInMap(benchmark::State &state)
{
    Map<ZIRK_GUID, void *> map;
    findIdentifiers(
        state, [&](const ZIRK_GUID &id) { map.insert(id, &map); }, [&](const ZIRK_GUID &id) { return map.get(id); });
}
BENCHMARK(findInStandardMap)->Arg(1000)->Arg(100000);
BENCHMARK(findInMap)->Arg(1000)->Arg(100000);
