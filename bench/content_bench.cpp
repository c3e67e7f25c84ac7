// Measures what sounds in events cost: an update while 500 sounds play in 100 events, and the memory allocations for
// each sound that starts. In the output, `allocated` is the number of memory allocations, and `moving` says whether an
// oscillator modulates the volume of each sound.
#include "cpu_time.h"
#include "support/event_runtime.h"

#include <benchmark/benchmark.h>

namespace
{
std::atomic<long> gAllocationCount;

// Counts allocations as long as the object exists. Construct it before the runtime, and destroy it after the runtime.
struct CountingMemory
{
    CountingMemory()
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        const auto allocate = [](unsigned int size, ZIRK_MEMORY_TYPE, const char *)
        {
            ++gAllocationCount;
            return std::malloc(size);
        };
        ZIRK_Memory_Initialize(
            nullptr, 0, allocate, nullptr, [](void *memory, auto, auto) { std::free(memory); }, 0xFFFFFFFF);
    }
    ~CountingMemory() { ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0xFFFFFFFF); }
};

// Adds an instrument to the event and returns its number. If `isModulated` is true, an oscillator modulates the volume
// of this instrument.
uint32_t addInstrument(EventBank &bank, uint32_t waveform, const EventItem &event, bool isModulated, int loopCount)
{
    InstrumentItem item = {.loopCount = loopCount, .number = bank.next()};
    if (isModulated) // property 0 is the volume; the oscillator changes it by up to 6 dB, at 1 Hz
        item.properties = {{.index = 0, .modulators = {bank.oscillator(item.number, 0, 0, 1, 6)}}};
    return bank.instrument(waveform, event, item);
}

constexpr int kEvents = 100, kSoundsPerEvent = 5;

// Measures the event runtime's part of an update. runtime->update() also updates the engine, so the time of a separate
// engine update is subtracted.
void updatePlayingEvents(benchmark::State &state)
{
    const CountingMemory memory;
    EventBank bank;
    EventItem event{.number = 100, .maxInstances = kEvents};
    const uint32_t waveform = bank.waveform(constant(0.001f, 48000));
    for (int i = 0; i < kSoundsPerEvent; ++i)
    {
        event.triggered.push_back({addInstrument(bank, waveform, event, state.range(0), -1), 0, 48000});
    }
    event.sustainPoints = {4800}; // the timeline stops there, and the sounds continue
    bank.add(event);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.maxChannels = 1000});
    runtime.load(bank);
    for (int i = 0; i < kEvents; ++i)
        runtime.create(event.number)->start();
    runtime.renderBlocks(100);
    ZIRK::System *engine = nullptr;
    runtime->getCoreSystem(&engine);
    int playingChannels = 0;
    engine->getChannelsPlaying(&playingChannels, nullptr);
    const long countBefore = gAllocationCount;
    for (auto _ : state)
    {
        const double start = cpuSeconds();
        runtime->update();
        const double afterRuntime = cpuSeconds();
        engine->update();
        const double runtimeSeconds = (afterRuntime - start) - (cpuSeconds() - afterRuntime);
        state.SetIterationTime(std::max(runtimeSeconds, 1e-9));
    }
    state.counters["sounds"] = playingChannels;
    state.counters["allocated"] = double(gAllocationCount - countBefore);
}
BENCHMARK(updatePlayingEvents)
    ->ArgName("moving")
    ->Arg(false)
    ->Arg(true)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// Counts the allocations for each sound that a timeline starts.
void startSounds(benchmark::State &state)
{
    const CountingMemory memory;
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t waveform = bank.waveform(constant(0.001f, 480));
    event.triggered = {{addInstrument(bank, waveform, event, state.range(0), 0), 2400, 480}};
    event.markers = {{50, 0, "again"}};
    event.transitions = {{51, 50, 4800, 4800}}; // jumps from tick 4800 back to the marker at 0
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    runtime.create(event.number)->start();
    runtime.renderBlocks(1000);
    const long countBefore = gAllocationCount;
    int blocks = 0;
    for (auto _ : state)
    {
        runtime->update();
        ++blocks;
    }
    // Each update renders 512 frames, and the timeline starts a sound every 4800 frames.
    state.counters["allocated_each"] = double(gAllocationCount - countBefore) / (blocks * 512 / 4800.0);
}
BENCHMARK(startSounds)->ArgName("moving")->Arg(false)->Arg(true);
} // namespace
