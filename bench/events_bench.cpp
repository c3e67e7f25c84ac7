// Measures what events cost a host: a call whose command is queued for the next update, an update, and the start of one
// more event among many. `allocated` is the number of memory allocations during the measured calls or updates. It must
// be 0.
#include "host/event_host.h"
#include "mixing_output.h"

#include <atomic>
#include <benchmark/benchmark.h>
#include <cmath>
#include <fstream>
#include <unistd.h>

namespace
{
std::atomic<long> gAllocationCount;
void *allocate(unsigned int size, ZIRK_MEMORY_TYPE, const char *)
{
    ++gAllocationCount;
    return std::malloc(size);
}
void release(void *memory, ZIRK_MEMORY_TYPE, const char *)
{
    std::free(memory);
}

// An event runtime with one loaded bank. `event` is the drone of that bank.
struct Runtime
{
    Runtime()
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, ::release, 0xFFFFFFFF);
        system = createRuntime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE);
        ZIRK_Quorin_System_GetCoreSystem(system, &engine);
        ZIRK_QUORIN_BANK *bank;
        loadBank(system, TowerBank().bytes(), &bank);
        const ZIRK_GUID id = guid(TowerBank::kDrone);
        ZIRK_Quorin_System_GetEventByID(system, &id, &event);
        update();
    }
    ~Runtime()
    {
        ZIRK_Quorin_System_Release(system);
        ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0xFFFFFFFF);
    }
    ZIRK_QUORIN_EVENTINSTANCE *createInstance()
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

// Measures a call whose command is queued. An update, which is not measured, empties the queue after every 512 calls.
void queueCall(benchmark::State &state)
{
    Runtime runtime;
    ZIRK_QUORIN_EVENTINSTANCE *instance = runtime.createInstance();
    runtime.update();
    int calls = 0;
    long allocationCount = 0, countBefore = gAllocationCount;
    for (auto _ : state)
    {
        ZIRK_Quorin_EventInstance_SetVolume(instance, 0.5f);
        if (++calls % 512)
            continue;
        state.PauseTiming();
        allocationCount += gAllocationCount - countBefore;
        runtime.update();
        countBefore = gAllocationCount;
        state.ResumeTiming();
    }
    state.counters["allocated"] = double(allocationCount);
}
BENCHMARK(queueCall);

// Measures an update while no event plays. If `events` is 0, only the engine is updated. If `events` is 1, the event
// runtime is updated, which also updates the engine. Each of these updates mixes a block. So the difference between the
// two times is the event runtime's own time, which should stay below 2 us.
void idleUpdate(benchmark::State &state)
{
    Runtime runtime;
    runtime.update();
    const long countBefore = gAllocationCount;
    for (auto _ : state)
        if (state.range(0))
            runtime.update();
        else
            ZIRK_System_Update(runtime.engine);
    state.counters["allocated"] = double(gAllocationCount - countBefore);
}
BENCHMARK(idleUpdate)->ArgName("events")->Arg(false)->Arg(true);

// Creates and starts 64 instances in one update. Before that, `others` instances exist already. `each` is the time for
// each of the 64 instances.
void createAndStart(benchmark::State &state)
{
    Runtime runtime;
    for (int i = 0; i < state.range(0); ++i)
        runtime.createInstance();
    runtime.update();
    constexpr int kEvents = 64;
    ZIRK_QUORIN_EVENTINSTANCE *instances[kEvents];
    for (auto _ : state)
    {
        for (ZIRK_QUORIN_EVENTINSTANCE *&each : instances)
            ZIRK_Quorin_EventInstance_Start(each = runtime.createInstance());
        runtime.update();
        state.PauseTiming();
        for (ZIRK_QUORIN_EVENTINSTANCE *each : instances)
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

// --- Many events that play, with an output that mixes a block within each update.

// An event runtime with one event, which plays a tone without end, and many instances of this event. `voices` is the
// number of real voices.
struct Crowd
{
    explicit Crowd(int voices)
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, ::release, 0xFFFFFFFF);
        check(ZIRK_Quorin_System_Create(&system, ZIRK_QUORIN_VERSION));
        ZIRK_SYSTEM *core = nullptr;
        check(ZIRK_Quorin_System_GetCoreSystem(system, &core));
        engine = reinterpret_cast<ZIRK::System *>(core);
        output.select(engine, voices);
        check(ZIRK_Quorin_System_Initialize(system, voices,
                                            ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                            ZIRK_INIT_STREAM_FROM_UPDATE, &output));
        EventBank bank;
        EventItem drone{.number = 100};
        drone.triggered = {
            {bank.instrument(bank.waveform(sine(440, MixingOutput::kRate, 47111)), drone, {.loopCount = -1}), 0,
             48000}};
        drone.sustainPoints = {480}; // the timeline stops there, and the tone continues
        drone.maxInstances = 100000;
        bank.add(drone);
        ZIRK_QUORIN_BANK *loaded;
        check(loadBank(system, bank.bytes(), &loaded));
        const ZIRK_GUID id = guid(drone.number);
        check(ZIRK_Quorin_System_GetEventByID(system, &id, &event));
    }
    ~Crowd()
    {
        ZIRK_Quorin_System_Release(system);
        ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0xFFFFFFFF);
    }
    void addInstances(int count, bool startsInstances)
    {
        for (int i = 0; i < count; ++i)
        {
            ZIRK_QUORIN_EVENTINSTANCE *instance = nullptr;
            check(ZIRK_Quorin_EventDescription_CreateInstance(event, &instance));
            if (startsInstances)
                check(ZIRK_Quorin_EventInstance_Start(instance));
        }
        updateUntilAllPlay();
    }
    // Updates until all started events and channels are heard.
    void updateUntilAllPlay()
    {
        for (int i = 0; i < 16; ++i)
            check(ZIRK_Quorin_System_Update(system));
    }
    // Updates once, and returns two times in seconds: the time of the update without mixing, and the time of mixing.
    std::pair<double, double> update()
    {
        const double mixSecondsBefore = output.mixSeconds, begin = cpuSeconds();
        check(ZIRK_Quorin_System_Update(system));
        const double mixSeconds = output.mixSeconds - mixSecondsBefore;
        return {cpuSeconds() - begin - mixSeconds, mixSeconds};
    }

    MixingOutput output;
    ZIRK_QUORIN_SYSTEM *system = nullptr;
    ZIRK::System *engine = nullptr;
    ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
};

// Measures an update without mixing. The smallest time of all updates counts, because other work of the machine can
// only make it longer.
void updatePass(benchmark::State &state)
{
    Crowd crowd(int(state.range(0)));
    crowd.addInstances(int(state.range(0)), true);
    crowd.addInstances(int(state.range(1)), false);
    const long countBefore = gAllocationCount;
    double smallestSeconds = 1;
    for (auto _ : state)
        smallestSeconds = std::min(smallestSeconds, crowd.update().first);
    state.counters["pass"] = smallestSeconds;
    state.counters["allocated"] = double(gAllocationCount - countBefore);
}
BENCHMARK(updatePass)
    ->ArgNames({"playing", "idle"})
    ->Args({1000, 10000})
    ->Args({1000, 0})
    ->Args({0, 10000})
    ->Iterations(1000);

// Compares the mixer's time for the same sounds, first played by events, and then by channels, each in a group of its
// own.
void mixEvents(benchmark::State &state)
{
    const int voices = int(state.range(0));
    Crowd events(voices), channels(voices);
    events.addInstances(voices, true);
    const Signal tone = mono(sine(440, MixingOutput::kRate, 47111));
    std::vector<short> samples;
    for (float each : tone.samples)
        samples.push_back(short(each * 32767));
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = unsigned(samples.size() * sizeof samples[0]);
    info.numchannels = 1;
    info.defaultfrequency = MixingOutput::kRate;
    info.format = ZIRK_SOUND_FORMAT_PCM16;
    ZIRK::Sound *sound = nullptr;
    check(channels.engine->createSound(reinterpret_cast<const char *>(samples.data()),
                                       ZIRK_OPENMEMORY | ZIRK_OPENRAW | ZIRK_LOOP_NORMAL, &info, &sound));
    for (int i = 0; i < voices; ++i)
    {
        ZIRK::ChannelGroup *group = nullptr;
        check(channels.engine->createChannelGroup(nullptr, &group));
        check(channels.engine->playSound(sound, group, false, nullptr));
    }
    channels.updateUntilAllPlay();
    double secondsAsEvents = 1, secondsAsChannels = 1;
    for (auto _ : state)
    {
        secondsAsEvents = std::min(secondsAsEvents, events.update().second);
        secondsAsChannels = std::min(secondsAsChannels, channels.update().second);
    }
    state.counters["events"] = secondsAsEvents;
    state.counters["channels"] = secondsAsChannels;
    state.counters["ratio"] = secondsAsEvents / secondsAsChannels;
}
BENCHMARK(mixEvents)->Arg(500)->Iterations(1000);

// --- Captures

const std::string kCapturePath = "/tmp/zirk_bench_" + std::to_string(getpid()) + ".txt";

// Measures an update in which 500 instances move. The benchmark runs without and with a capture (`captured`), and the
// difference is the cost of the capture.
void moveInstances(benchmark::State &state)
{
    Runtime runtime;
    std::vector<ZIRK_QUORIN_EVENTINSTANCE *> instances(500);
    for (ZIRK_QUORIN_EVENTINSTANCE *&each : instances)
        each = runtime.createInstance();
    runtime.update();
    if (state.range(0))
        ZIRK_Quorin_System_StartCommandCapture(runtime.system, "/dev/null", ZIRK_QUORIN_CAPTURE_NORMAL);
    float offset = 0;
    for (auto _ : state)
    {
        for (ZIRK_QUORIN_EVENTINSTANCE *each : instances)
        {
            offset += 0.0137f;
            const ZIRK_VECTOR position = {offset, 0.3f * offset, 100 - offset},
                              forward = {std::sin(offset), 0, std::cos(offset)};
            const ZIRK_3D_ATTRIBUTES attributes = {position, forward, forward, {0, 1, 0}};
            ZIRK_Quorin_EventInstance_Set3DAttributes(each, &attributes);
        }
        runtime.update();
    }
}
BENCHMARK(moveInstances)->ArgName("captured")->Arg(false)->Arg(true)->Unit(benchmark::kMicrosecond);

// Loads a capture of 20 MB. A capture of one hour of a game has about this size. Most of its commands set positions and
// parameters.
void loadReplay(benchmark::State &state)
{
    Runtime runtime;
    std::string text;
    for (int i = 0; text.size() < 20'000'000; ++i)
    {
        char lines[512];
        const double value = i % 9973 / 97.0;
        text.append(lines, size_t(snprintf(
                               lines, sizeof(lines),
                               "Playback::frame, 1024\n"
                               "EventInstance::set3DAttributes, 2097440, {{%.7g,%.7g,3.5},{0,0,0},{0,0,1},{0,1,0}}\n"
                               "EventInstance::setParameterByName, 2097440, Speed, %.7g, false\n"
                               "EventInstance::setVolume, 2097440, %.7g\n",
                               value, value / 3, value / 7, value / 103)));
    }
    std::ofstream(kCapturePath) << text;
    for (auto _ : state)
    {
        ZIRK_QUORIN_COMMANDREPLAY *replay = nullptr;
        ZIRK_Quorin_System_LoadCommandReplay(runtime.system, kCapturePath.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay);
        state.PauseTiming();
        ZIRK_Quorin_CommandReplay_Release(replay);
        runtime.update();
        state.ResumeTiming();
    }
    state.SetBytesProcessed(int64_t(state.iterations() * text.size()));
    std::remove(kCapturePath.c_str());
}
BENCHMARK(loadReplay)->Unit(benchmark::kMillisecond);
} // namespace
