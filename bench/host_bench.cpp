// Measures the overhead of each call that the host makes: the check of the handle, the lock and the call itself. The
// called functions do almost nothing.
#include "zirk.h"
#include "zirk.hpp"

#include <benchmark/benchmark.h>

// An engine in which one channel plays an oscillator.
struct Engine
{
    Engine()
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        ZIRK_System_Create(&system, ZIRK_VERSION);
        system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT);
        system->init(32, ZIRK_INIT_STREAM_FROM_UPDATE, nullptr);
        system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &dsp);
        system->playDSP(dsp, nullptr, false, &channel);
    }
    ~Engine()
    {
        dsp->release();
        system->release();
    }

    ZIRK::System *system = nullptr;
    ZIRK::DSP *dsp = nullptr;
    ZIRK::Channel *channel = nullptr;
};

static void getterWithoutLock(benchmark::State &state)
{
    Engine engine;
    bool active;
    for (auto _ : state)
        benchmark::DoNotOptimize(engine.dsp->getActive(&active));
}
BENCHMARK(getterWithoutLock);

static void getterWithLock(benchmark::State &state)
{
    Engine engine;
    float volume;
    for (auto _ : state)
        benchmark::DoNotOptimize(engine.channel->getVolume(&volume));
}
BENCHMARK(getterWithLock);

static void getterWithLockFromC(benchmark::State &state)
{
    Engine engine;
    float volume;
    for (auto _ : state)
        benchmark::DoNotOptimize(ZIRK_Channel_GetVolume(engine.channel, &volume));
}
BENCHMARK(getterWithLockFromC);

static ZIRK_RESULT ignoreError(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
{
    return ZIRK_OK;
}

// If the argument is true, the host has set a callback for errors, and each failed call also calls this callback.
static void callThatFails(benchmark::State &state)
{
    Engine engine;
    if (state.range(0))
        engine.system->setCallback(ignoreError, ZIRK_SYSTEM_CALLBACK_ERROR);
    for (auto _ : state)
        benchmark::DoNotOptimize(engine.channel->setPriority(-1));
}
BENCHMARK(callThatFails)->Arg(false)->Arg(true);
