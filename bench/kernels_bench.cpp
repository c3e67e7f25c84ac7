// Measures the kernels, which are the inner loops of mixing and resampling, with blocks of 512 frames. `frame` is the
// time for each frame. `table` selects the mix kernels: 0 generic, 1 vector, 2 wide vector. `lanes` is the number of
// samples that a resampling kernel calculates together.
#include "dsp/mix_kernels.h"
#include "dsp/mixmatrix.h"
#include "dsp/resample_kernels.h"
#include "runtime/os.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace
{
constexpr int kFrames = 512;

void reportTimePerFrame(benchmark::State &state)
{
    state.counters["frame"] = benchmark::Counter(double(state.iterations()) * kFrames,
                                                 benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

void mix(benchmark::State &state)
{
    const MixKernel *const tables[] = {gMixKernelsGeneric, gMixKernelsVector, gMixKernelsWide};
    const int kernel = int(state.range(0)), in = int(state.range(1)), out = int(state.range(2));
    if (state.range(3) == 2 && !ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector))
        return state.SkipWithError("not on this processor");
    const std::vector<float> input(kFrames * in, 0.5f), matrix(kKernelSize, 0.01f);
    std::vector<float> output(kFrames * out);
    for (auto _ : state)
    {
        tables[state.range(3)][kernel](input.data(), output.data(), kFrames, matrix.data(), in, out, false);
        benchmark::ClobberMemory();
    }
    reportTimePerFrame(state);
}

void resample(benchmark::State &state)
{
    if (state.range(3) == 8 && !ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector))
        return state.SkipWithError("not on this processor");
    const int lanesBefore = std::exchange(gResampleLanes, int(state.range(3)));
    const int channels = int(state.range(2));
    const std::vector<float> input((kFrames + 8) * channels); // kernels also read frames around the position
    std::vector<float> output(kFrames * channels);
    constexpr uint64_t kStep = 3946001203; // 44.1 / 48 of a frame, in units of 2^-32 frames
    for (auto _ : state)
    {
        uint64_t position = (uint64_t(2) << 32) + 12345; // frame 2 and a fraction
        chooseResampling(int(state.range(0)), position, kStep)
            .run(output.data(), kFrames, input.data(), ZIRK_SOUND_FORMAT(state.range(1)), &position, kStep, channels);
        benchmark::ClobberMemory();
    }
    gResampleLanes = lanesBefore;
    reportTimePerFrame(state);
}
} // namespace

BENCHMARK(mix)
    ->ArgNames({"kernel", "in", "out", "table"})
    ->ArgsProduct({{kMixDiagonal}, {2}, {2}, {0, 1, 2}})
    ->ArgsProduct({{kMixMonoToStereo}, {1}, {2}, {0, 1, 2}})
    ->ArgsProduct({{kMixStereoToStereo}, {2}, {2}, {0, 1, 2}})
    ->ArgsProduct({{kMixMonoTo6}, {1}, {6}, {0, 1, 2}})
    ->ArgsProduct({{kMix8To8}, {8}, {8}, {0, 1, 2}})
    ->ArgsProduct({{kMixAnyToAny}, {6}, {2}, {0, 1, 2}});
BENCHMARK(resample)
    ->ArgNames({"method", "format", "channels", "lanes"})
    ->ArgsProduct({{kResampleLinear, kResampleCubic, kResampleSpline},
                   {ZIRK_SOUND_FORMAT_PCM16, ZIRK_SOUND_FORMAT_PCMFLOAT},
                   {1, 2},
                   {1, 4, 8}});
