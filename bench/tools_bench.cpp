// What connected tools cost a game with 500 events: in each update, and in each block of the mixer. The processor time
// is measured alternately with and without a tool that has requested all data, so that other work of the machine
// affects both alike.
#include "cpu_time.h"
#include "support/event_runtime.h"
#include "support/tool.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <optional>

namespace
{
// An event runtime in which 500 events play.
class Game
{
public:
    Game(const EngineSetup &setup)
        : mRuntime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, setup)
    {
        EventBank bank;
        EventItem event{.number = 100, .maxInstances = kEvents};
        event.trackVolume = -6; // not 0 dB, so that the mixer scales the sound, as for most buses of a game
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
        engine->setCallback(onMix, ZIRK_SYSTEM_CALLBACK_PREMIX | ZIRK_SYSTEM_CALLBACK_POSTMIX);
        render(20);
    }

    void render(int blocks) { mRuntime.renderBlocks(blocks); }

    // Seconds for one update and for one block. The smallest time of several runs counts. Each run is long enough for
    // several snapshots of the graph.
    struct Times
    {
        double update = 1, block = 1;
    };
    // `tool` is the connected tool, or null.
    Times measure(Tool *tool)
    {
        constexpr int kRuns = 4, kUpdates = 40;
        Times smallest;
        for (int run = 0; run < kRuns; ++run)
        {
            double updateSeconds = 0;
            mMixSeconds = mCacheFillSeconds = 0;
            for (int i = 0; i < kUpdates; ++i)
            {
                render(0); // discards what was mixed so far
                if (tool)
                    tool->dropAll();
                const double start = cpuSeconds();
                mRuntime->update();
                updateSeconds += cpuSeconds() - start;
            }
            smallest.update = std::min(smallest.update, (updateSeconds - mMixSeconds - mCacheFillSeconds) / kUpdates);
            smallest.block = std::min(smallest.block, mMixSeconds / kUpdates);
        }
        return smallest;
    }

private:
    // Measures the time of mixing. Before each block, also fills the processor's caches with other data, because the
    // mixer of a game usually runs on another processor than the update: the caches of that processor don't contain the
    // data that the update has used.
    static ZIRK_RESULT onMix(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *game)
    {
        Game &self = *static_cast<Game *>(game);
        const double now = cpuSeconds();
        if (type == ZIRK_SYSTEM_CALLBACK_POSTMIX)
            self.mMixSeconds += now;
        else
        {
            for (size_t i = 0; i < self.mCacheFiller.size(); i += 64)
                ++self.mCacheFiller[i];
            const double begin = cpuSeconds();
            self.mCacheFillSeconds += begin - now;
            self.mMixSeconds -= begin;
        }
        return ZIRK_OK;
    }

    static constexpr int kEvents = 500;

    std::vector<char> mCacheFiller = std::vector<char>(4 << 20);
    double mMixSeconds = 0, mCacheFillSeconds = 0;
    EventRuntime mRuntime; // the last member, because its destructor mixes once more, which calls onMix
};

// Asks for all data that a tool can get.
void subscribeToAll(Tool &tool)
{
    // The graph, the groups, the events and the engine's statistics: see ZIRK_PROFILE_DATATYPE.
    for (const uint8_t type : {1, 7, 8, 9})
        tool.subscribe(type);
    // The kinds of data about events are switched on one by one: see Monitoring::Subtype.
    for (const uint32_t subtype : {1, 2, 4, 5, 6})
        tool.send(8, 0, bytesOf(0u, subtype, 1u), 3);
}
} // namespace

static void updateWithTools(benchmark::State &state)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    EngineSetup setup;
    setup.softwareChannels = int(state.range(0));
    setup.maxChannels = 1000;
    Game gameWithoutProfiler(setup);
    setup.flags = setupWithProfiler().flags;
    setup.profilePort = freePort();
    Game game(setup);
    double updateWithoutProfiler = 0, update = 0, updateWithTool = 0, block = 0, blockWithTool = 0;
    for (auto _ : state)
    {
        updateWithoutProfiler += gameWithoutProfiler.measure(nullptr).update;
        const Game::Times withoutTool = game.measure(nullptr);
        Tool tool(setup.profilePort, [&] { game.render(1); });
        subscribeToAll(tool);
        game.render(20);
        const Game::Times withTool = game.measure(&tool);
        tool.disconnect();
        game.render(20);
        update += withoutTool.update;
        block += withoutTool.block;
        updateWithTool += withTool.update;
        blockWithTool += withTool.block;
    }
    const double toMeanMicroseconds = 1e6 / double(state.iterations());
    state.counters["no link us"] = updateWithoutProfiler * toMeanMicroseconds;
    state.counters["no tool us"] = update * toMeanMicroseconds;
    state.counters["watched us"] = updateWithTool * toMeanMicroseconds;
    state.counters["block us"] = block * toMeanMicroseconds;
    state.counters["watched block %"] = 100 * (blockWithTool / block - 1);
}
BENCHMARK(updateWithTools)->ArgName("voices")->Arg(64)->Arg(500)->Unit(benchmark::kMillisecond);
