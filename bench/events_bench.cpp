// What a host pays for events: a call that waits for the next update, an update, and one more event among many.
// `allocated` counts blocks of memory, which calls and updates in play don't need.
#include "host/event_host.h"

#include <atomic>
#include <benchmark/benchmark.h>
#include <cmath>
#include <fstream>
#include <unistd.h>

namespace
{
std::atomic<long> gAllocated;
void *allocate(unsigned int size, ZIRK_MEMORY_TYPE, const char *)
{
    ++gAllocated;
    return std::malloc(size);
}
void release(void *memory, ZIRK_MEMORY_TYPE, const char *)
{
    std::free(memory);
}

struct Runtime
{
    Runtime()
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, ::release, 0xFFFFFFFF);
        system = createRuntime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE);
        ZIRK_Quorin_System_GetCoreSystem(system, &engine);
        ZIRK_QUORIN_BANK *bank;
        loadBank(system, World().bytes(), &bank);
        const ZIRK_GUID id = guid(World::kDrone);
        ZIRK_Quorin_System_GetEventByID(system, &id, &event);
        update();
    }
    ~Runtime()
    {
        ZIRK_Quorin_System_Release(system);
        ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0xFFFFFFFF);
    }
    ZIRK_QUORIN_EVENTINSTANCE *create()
    {
        ZIRK_QUORIN_EVENTINSTANCE *instance = nullptr;
        ZIRK_Quorin_EventDescription_CreateInstance(event, &instance);
        return instance;
    }
    void update() { ZIRK_Quorin_System_Update(system); }

    ZIRK_QUORIN_SYSTEM *system = nullptr;
    ZIRK_SYSTEM *engine = nullptr;
    ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
};

void queuedCall(benchmark::State &state)
{
    Runtime runtime;
    ZIRK_QUORIN_EVENTINSTANCE *instance = runtime.create();
    runtime.update();
    int calls = 0;
    long allocated = 0, before = gAllocated;
    for (auto _ : state)
    {
        ZIRK_Quorin_EventInstance_SetVolume(instance, 0.5f);
        if (++calls % 512)
            continue;
        state.PauseTiming();
        allocated += gAllocated - before;
        runtime.update();
        before = gAllocated;
        state.ResumeTiming();
    }
    state.counters["allocated"] = double(allocated);
}
BENCHMARK(queuedCall);

// Both mix a block; the difference is the event runtime's. The whole of it should stay below 2 us.
void idleUpdate(benchmark::State &state)
{
    Runtime runtime;
    runtime.update();
    const long before = gAllocated;
    for (auto _ : state)
        if (state.range(0))
            runtime.update();
        else
            ZIRK_System_Update(runtime.engine);
    state.counters["allocated"] = double(gAllocated - before);
}
BENCHMARK(idleUpdate)->ArgName("events")->Arg(false)->Arg(true);

// Microseconds for each of 64 that are made and started in one update, beside so many others.
void createAndStart(benchmark::State &state)
{
    Runtime runtime;
    for (int i = 0; i < state.range(0); ++i)
        runtime.create();
    runtime.update();
    constexpr int kEvents = 64;
    ZIRK_QUORIN_EVENTINSTANCE *made[kEvents];
    for (auto _ : state)
    {
        for (ZIRK_QUORIN_EVENTINSTANCE *&each : made)
            ZIRK_Quorin_EventInstance_Start(each = runtime.create());
        runtime.update();
        state.PauseTiming();
        for (ZIRK_QUORIN_EVENTINSTANCE *each : made)
        {
            ZIRK_Quorin_EventInstance_Stop(each, ZIRK_QUORIN_STOP_IMMEDIATE);
            ZIRK_Quorin_EventInstance_Release(each);
        }
        runtime.update();
        state.ResumeTiming();
    }
    state.counters["each"] =
        benchmark::Counter(kEvents, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(createAndStart)->ArgName("others")->Arg(0)->Arg(10000)->Unit(benchmark::kMicrosecond);

// --- Captures

const std::string kCapture = "/tmp/zirk_bench_" + std::to_string(getpid()) + ".txt";

// An update in which 500 instances move, each to another place. The difference is what the capture costs.
void moveInstances(benchmark::State &state)
{
    Runtime runtime;
    std::vector<ZIRK_QUORIN_EVENTINSTANCE *> instances(500);
    for (ZIRK_QUORIN_EVENTINSTANCE *&each : instances)
        each = runtime.create();
    runtime.update();
    if (state.range(0))
        ZIRK_Quorin_System_StartCommandCapture(runtime.system, "/dev/null", ZIRK_QUORIN_CAPTURE_NORMAL);
    float step = 0;
    for (auto _ : state)
    {
        for (ZIRK_QUORIN_EVENTINSTANCE *each : instances)
        {
            step += 0.0137f;
            const ZIRK_VECTOR at = {step, 0.3f * step, 100 - step}, forward = {std::sin(step), 0, std::cos(step)};
            const ZIRK_3D_ATTRIBUTES place = {at, forward, forward, {0, 1, 0}};
            ZIRK_Quorin_EventInstance_Set3DAttributes(each, &place);
        }
        runtime.update();
    }
}
BENCHMARK(moveInstances)->ArgName("captured")->Arg(false)->Arg(true)->Unit(benchmark::kMicrosecond);

// What a game of an hour says: mostly places and parameters.
void loadReplay(benchmark::State &state)
{
    Runtime runtime;
    std::string text;
    for (int i = 0; text.size() < 20'000'000; ++i)
    {
        char lines[512];
        const double x = i % 9973 / 97.0;
        text.append(lines, size_t(snprintf(
                               lines, sizeof(lines),
                               "Playback::frame, 1024\n"
                               "EventInstance::set3DAttributes, 2097440, {{%.7g,%.7g,3.5},{0,0,0},{0,0,1},{0,1,0}}\n"
                               "EventInstance::setParameterByName, 2097440, Speed, %.7g, false\n"
                               "EventInstance::setVolume, 2097440, %.7g\n",
                               x, x / 3, x / 7, x / 103)));
    }
    std::ofstream(kCapture) << text;
    for (auto _ : state)
    {
        ZIRK_QUORIN_COMMANDREPLAY *replay = nullptr;
        ZIRK_Quorin_System_LoadCommandReplay(runtime.system, kCapture.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay);
        state.PauseTiming();
        ZIRK_Quorin_CommandReplay_Release(replay);
        runtime.update();
        state.ResumeTiming();
    }
    state.SetBytesProcessed(int64_t(state.iterations() * text.size()));
    std::remove(kCapture.c_str());
}
BENCHMARK(loadReplay)->Unit(benchmark::kMillisecond);
} // namespace
