// Measures how long the mixer needs for one block of a DSP graph whose units do almost nothing. Blocks have 512 frames
// in stereo at 48 kHz: 10.7 ms.
#include "runtime/global.h"
#include "support/graph_rig.h"

#include <benchmark/benchmark.h>

namespace
{
constexpr int kBlockFrames = 512;

// Plays a constant without end. If `plugindata` of the unit is set, reports silence instead.
ZIRK_RESULT playConstant(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *,
                         ZIRK_DSP_BUFFER_ARRAY *out, bool, ZIRK_DSP_PROCESS_OPERATION operation)
{
    if (operation == ZIRK_DSP_PROCESS_QUERY)
    {
        out->buffernumchannels[0] = 2;
        out->speakermode = ZIRK_SPEAKERMODE_STEREO;
        return state->plugindata ? ZIRK_ERR_DSP_SILENCE : ZIRK_OK;
    }
    std::fill_n(out->buffers[0], length * 2, 0.25f);
    return ZIRK_OK;
}

// Sources that play without end. They feed the units in `groupUnits`, which feed `head`.
struct Graph
{
    explicit Graph(int sources, int groups = 1) : rig(kBlockFrames), head(rig.effect())
    {
        gGlobal.mDebugFlags = ZIRK_DEBUG_LEVEL_ERROR; // hides the messages that the job list logs when it grows
        sourceDescription = GraphRig::describe("source");
        sourceDescription.numinputbuffers = 0;
        sourceDescription.process = playConstant;
        for (int i = 0; i < groups; ++i)
            head->addInput(groupUnits.emplace_back(rig.effect()));
        for (int i = 0; i < sources; ++i)
        {
            DSPConnectionI *connection = nullptr;
            sourceUnits.push_back(rig.unit(&sourceDescription));
            groupUnits[i % groups]->addInput(sourceUnits.back(), &connection);
            connection->setMix(0.5f);
            connections.push_back(connection);
        }
        rig.render(head, 3);
    }

    GraphRig rig;
    ZIRK_DSP_DESCRIPTION sourceDescription;
    DSPI *head;
    std::vector<DSPI *> groupUnits, sourceUnits;
    std::vector<DSPConnectionI *> connections;
};

// Renders blocks, and reports the time of a block divided by `unitCount`. Calls `beforeBlock` before each block.
void measureBlocks(benchmark::State &state, Graph &graph, int unitCount, auto beforeBlock)
{
    for (auto _ : state)
    {
        beforeBlock();
        graph.rig.renderBlock(graph.head, [](const float *samples) { benchmark::DoNotOptimize(*samples); });
    }
    state.counters["per unit"] =
        benchmark::Counter(unitCount, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
void measureBlocks(benchmark::State &state, Graph &graph, int unitCount)
{
    measureBlocks(state, graph, unitCount, [] {});
}

void unitsIntoOneInput(benchmark::State &state)
{
    Graph graph(int(state.range(0)));
    measureBlocks(state, graph, int(state.range(0)));
}

void unitsInGroups(benchmark::State &state)
{
    Graph graph(int(state.range(0)), 64);
    measureBlocks(state, graph, int(state.range(0)));
}

void unitsInChain(benchmark::State &state)
{
    Graph graph(1);
    for (int i = 0; i < state.range(0); ++i)
        graph.head->addInputChainAt(graph.rig.effect(), -1, 1);
    graph.rig.render(graph.head);
    measureBlocks(state, graph, int(state.range(0)));
}

void silentUnits(benchmark::State &state)
{
    Graph graph(int(state.range(0)));
    for (DSPI *unit : graph.sourceUnits)
        unit->mState.plugindata = unit;
    measureBlocks(state, graph, int(state.range(0)));
}

void inactiveUnits(benchmark::State &state)
{
    Graph graph(int(state.range(0)));
    for (DSPI *unit : graph.sourceUnits)
        unit->setActive(false);
    graph.rig.render(graph.head);
    measureBlocks(state, graph, int(state.range(0)));
}

// One unit has a scheduled end. This is enough to make the mixer prepare the whole graph anew in each block.
void graphWithEndingUnit(benchmark::State &state)
{
    Graph graph(int(state.range(0)));
    graph.sourceUnits[0]->setDelay(0, UINT64_MAX / 2, false);
    measureBlocks(state, graph, int(state.range(0)));
}

void changingLevels(benchmark::State &state)
{
    Graph graph(int(state.range(0)));
    float level = 0.0f;
    measureBlocks(state, graph, int(state.range(0)),
                  [&]
                  {
                      level = level < 0.9f ? level + 0.01f : 0.1f;
                      for (DSPConnectionI *connection : graph.connections)
                          connection->setMix(level);
                  });
}
} // namespace

#define UNIT_COUNTS Arg(64)->Arg(512)->Arg(2000)->Arg(4000)->Unit(benchmark::kMicrosecond)
BENCHMARK(unitsIntoOneInput)->Arg(0)->UNIT_COUNTS;
BENCHMARK(unitsInGroups)->UNIT_COUNTS;
BENCHMARK(unitsInChain)->UNIT_COUNTS;
BENCHMARK(silentUnits)->UNIT_COUNTS;
BENCHMARK(inactiveUnits)->UNIT_COUNTS;
BENCHMARK(graphWithEndingUnit)->UNIT_COUNTS;
BENCHMARK(changingLevels)->UNIT_COUNTS;
