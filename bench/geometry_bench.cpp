// Tests a line for occlusion in a world of walls. The time must grow far more slowly than the number of walls, even
// while some walls move.
#include "zirk.hpp"

#include <benchmark/benchmark.h>

#include <random>

// Moves one corner of some walls, and then tests a line between two random points.
static void testLine(benchmark::State &state)
{
    const int walls = int(state.range(0)), movedWalls = int(state.range(1)) * walls / 100;
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    ZIRK::System *system = nullptr;
    ZIRK::Geometry *geometry = nullptr;
    ZIRK_System_Create(&system, ZIRK_VERSION);
    system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT);
    system->init(1, ZIRK_INIT_STREAM_FROM_UPDATE, nullptr);
    system->createGeometry(walls, walls * 3, &geometry);

    std::mt19937 random(1);
    std::uniform_real_distribution<float> coordinate(-100, 100), sideLength(-2, 2);
    const auto randomPoint = [&] { return ZIRK_VECTOR{coordinate(random), coordinate(random), coordinate(random)}; };
    for (int i = 0; i < walls; ++i)
    {
        const ZIRK_VECTOR corner = randomPoint();
        const ZIRK_VECTOR corners[3] = {corner,
                                        {corner.x + sideLength(random), corner.y + sideLength(random), corner.z},
                                        {corner.x, corner.y + sideLength(random), corner.z + sideLength(random)}};
        geometry->addPolygon(0.1f, 0.1f, true, 3, corners, nullptr);
    }

    float directOcclusion = 0;
    for (auto _ : state)
    {
        for (int i = 0; i < movedWalls; ++i)
        {
            const ZIRK_VECTOR corner = randomPoint();
            geometry->setPolygonVertex(int(random() % walls), 0, &corner);
        }
        const ZIRK_VECTOR from = randomPoint(), to = randomPoint();
        system->getGeometryOcclusion(&from, &to, &directOcclusion, nullptr);
        benchmark::DoNotOptimize(directOcclusion);
    }
    geometry->release();
    system->release();
}
BENCHMARK(testLine)->ArgNames({"walls", "percentMoved"})->ArgsProduct({{1, 100, 10000}, {0, 1}});
