// What tools cost a game with 500 events: in each update, and in each block of the mixer. Processor time, taken in
// turns with and without a tool that has everything switched on, so that the machine's moods meet both.
#include "cpu_time.h"
#include "support/event_runtime.h"
#include "support/tool.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <optional>

namespace
{
class Game
{
public:
    Game(const EngineSetup &setup)
        : mRuntime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, setup)
    {
        EventBank bank;
        EventItem event{.number = 100, .maxInstances = kEvents};
        const uint32_t tone = bank.waveform(constant(0.001f, 48000));
        event.triggered = {{bank.instrument(tone, event, {.loopCount = -1}), 0, 48000}};
        event.sustainPoints = {4800};
        bank.add(event);
        mRuntime.load(bank);
        for (int i = 0; i < kEvents; ++i)
            mRuntime.create(100)->start();

        ZIRK::System *engine = nullptr;
        mRuntime->getCoreSystem(&engine);
        engine->setUserData(this);
        engine->setCallback(
            [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *game)
            {
                const double now = cpuSeconds();
                static_cast<Game *>(game)->mMixing += type == ZIRK_SYSTEM_CALLBACK_PREMIX ? -now : now;
                return ZIRK_OK;
            },
            ZIRK_SYSTEM_CALLBACK_PREMIX | ZIRK_SYSTEM_CALLBACK_POSTMIX);
        render(20);
    }

    void render(int blocks) { mRuntime.renderBlocks(blocks); }

    // Seconds for one update and one block: the least of several short stretches, as some pictures for tools come in
    // every few blocks only.
    struct Times
    {
        double update = 1, block = 1;
    };
    Times measure(Tool *tool)
    {
        constexpr int kStretches = 8, kUpdates = 8;
        Times least;
        for (int stretch = 0; stretch < kStretches; ++stretch)
        {
            double updating = 0;
            mMixing = 0;
            for (int i = 0; i < kUpdates; ++i)
            {
                render(0); // forgets the sound
                if (tool)
                    tool->dropAll();
                const double start = cpuSeconds();
                mRuntime->update();
                updating += cpuSeconds() - start;
            }
            least.update = std::min(least.update, (updating - mMixing) / kUpdates);
            least.block = std::min(least.block, mMixing / kUpdates);
        }
        return least;
    }

private:
    static constexpr int kEvents = 500;

    EventRuntime mRuntime;
    double mMixing = 0;
};

// Asks for all there is.
void watch(Tool &tool)
{
    for (const uint8_t type : {1, 7, 8, 9})
        tool.ask(type);
    for (const uint32_t subtype : {1, 2, 4, 5, 6})
        tool.send(8, 0, bytesOf(0u, subtype, 1u), 3);
}
} // namespace

static void tools(benchmark::State &state)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    EngineSetup setup;
    setup.softwareChannels = int(state.range(0));
    setup.maxChannels = 1000;
    Game unlinked(setup);
    setup.flags = withLink().flags;
    setup.profilePort = freePort();
    Game game(setup);
    double updateAlone = 0, update = 0, watched = 0, block = 0, watchedBlock = 0;
    for (auto _ : state)
    {
        updateAlone += unlinked.measure(nullptr).update;
        const Game::Times before = game.measure(nullptr);
        Tool tool(setup.profilePort, [&] { game.render(1); });
        watch(tool);
        game.render(20);
        const Game::Times during = game.measure(&tool);
        tool.disconnect();
        game.render(20);
        update += before.update;
        block += before.block;
        watched += during.update;
        watchedBlock += during.block;
    }
    const double each = 1e6 / double(state.iterations());
    state.counters["no link us"] = updateAlone * each;
    state.counters["no tool us"] = update * each;
    state.counters["watched us"] = watched * each;
    state.counters["block us"] = block * each;
    state.counters["watched block %"] = 100 * (watchedBlock / block - 1);
}
BENCHMARK(tools)->ArgName("voices")->Arg(64)->Arg(500)->Unit(benchmark::kMillisecond);
