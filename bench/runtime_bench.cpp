// The cost of the lowest layer: log calls, locks, and the measurement of CPU usage.
#include "runtime/debug.h"
#include "runtime/lock.h"
#include "runtime/timestamp.h"
#include "zirk.h"

#include <benchmark/benchmark.h>
#include <mutex>

static void logCallBelowTheLogLevel(benchmark::State &state)
{
    for (auto _ : state)
        ZIRK_LOG(ZIRK_DEBUG_TYPE_MEMORY, "Bench", "run", "%d of %s\n", 3, "many");
}
BENCHMARK(logCallBelowTheLogLevel);

static ZIRK_RESULT discard(ZIRK_DEBUG_FLAGS, const char *, int, const char *, const char *)
{
    return ZIRK_OK;
}

static void logCallToACallback(benchmark::State &state)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_CALLBACK, discard, nullptr);
    for (auto _ : state)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Bench", "run", "%d of %s\n", 3, "many");
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
}
BENCHMARK(logCallToACallback);

static ZIRK_OS_CRITICALSECTION *sharedLock()
{
    static ZIRK_OS_CRITICALSECTION *const lock = []
    {
        ZIRK_OS_CRITICALSECTION *newLock = nullptr;
        ZIRK_OS_CriticalSection_Create(&newLock, false);
        return newLock;
    }();
    return lock;
}

// Runs on one thread, and on several threads that use the same lock.
static void lockAndUnlock(benchmark::State &state)
{
    for (auto _ : state)
        CritScope scope(sharedLock());
}
BENCHMARK(lockAndUnlock)->ThreadRange(1, 8);

static void lockAgainInTheSameThread(benchmark::State &state)
{
    CritScope outer(sharedLock());
    for (auto _ : state)
        CritScope scope(sharedLock());
}
BENCHMARK(lockAgainInTheSameThread);

// For comparison: the plain and the recursive lock of the standard library.
template <class Mutex> static void standardLock(benchmark::State &state)
{
    static Mutex mutex;
    for (auto _ : state)
    {
        std::lock_guard scope(mutex);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(standardLock<std::mutex>)->ThreadRange(1, 8);
BENCHMARK(standardLock<std::recursive_mutex>)->ThreadRange(1, 8);

static void measureCpuUsage(benchmark::State &state)
{
    TimeStamp meter;
    for (auto _ : state)
    {
        meter.stampIn();
        meter.stampOut(95);
    }
}
BENCHMARK(measureCpuUsage);
