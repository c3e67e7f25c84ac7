// The memory pool against malloc and free, and maps against std::unordered_map.
#include "container/map.h"
#include "runtime/memory.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <random>
#include <unordered_map>
#include <vector>

// A few hundred blocks live at a time, as in a running engine; each step gives one back and takes another.
template <class Alloc, class Free> static void replaceBlocks(benchmark::State &state, Alloc alloc, Free free)
{
    constexpr int kLive = 256;
    void *live[kLive] = {};
    uint32_t random = 1;
    for (auto _ : state)
    {
        random = random * 1664525 + 1013904223;
        void *&block = live[random >> 24];
        free(block);
        block = alloc(16 + (random >> 8 & 511));
        benchmark::DoNotOptimize(block);
    }
    for (void *block : live)
        free(block);
}

static void heapReplace(benchmark::State &state)
{
    replaceBlocks(state, [](size_t size) { return std::malloc(size); }, [](void *block) { std::free(block); });
}
static void poolReplace(benchmark::State &state)
{
    replaceBlocks(
        state, [](size_t size) { return MemPool::global().alloc(size); },
        [](void *block) { MemPool::global().free(block); });
}
BENCHMARK(heapReplace)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(poolReplace)->Threads(1)->Threads(8)->UseRealTime();
