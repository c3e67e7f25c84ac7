// What an update with 500 events costs while tools watch: without a link, with one that nobody uses, and with
// everything switched on. The link itself measures each unit.
#include "support/event_runtime.h"
#include "support/tool.h"

#include <benchmark/benchmark.h>
#include <optional>

static void watchedUpdate(benchmark::State &state)
{
    enum
    {
        NO_LINK,
        NO_TOOL,
        EVERYTHING
    };
    constexpr int kEvents = 500;
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    const EngineSetup setup = state.range(0) == NO_LINK ? EngineSetup{} : withLink();
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, setup);
    EventBank bank;
    EventItem event{.number = 100, .maxInstances = kEvents};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.001f, 48000)), event), 0, 48000}};
    event.sustainPoints = {4800};
    bank.add(event);
    runtime.load(bank);
    for (int i = 0; i < kEvents; ++i)
        runtime.create(100)->start();
    runtime.renderBlocks(20);

    std::optional<Tool> tool;
    if (state.range(0) == EVERYTHING)
    {
        tool.emplace(setup.profilePort, [&] { runtime.renderBlocks(1); });
        for (const uint8_t type : {1, 7, 8, 9})
            tool->ask(type);
        for (const uint32_t subtype : {1, 2, 4, 5, 6})
            tool->send(8, 0, bytesOf(0u, subtype, 1u), 3);
    }
    for (auto _ : state)
    {
        runtime->update();
        state.PauseTiming();
        if (tool)
            tool->dropAll();
        runtime.renderBlocks(0); // forgets the sound
        state.ResumeTiming();
    }
}
BENCHMARK(watchedUpdate)->ArgName("tools")->DenseRange(0, 2);
