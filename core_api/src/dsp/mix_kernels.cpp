// All kernels calculate the same sum: each output channel gets all input channels, times their gains. With fixed
// channel counts, the compiler keeps the gains in registers and vectorises the loop by itself. There is explicit vector
// code only where benchmarks have shown that it is faster. All kernels add the inputs in the same order, so that they
// give exactly the same results.
#include "dsp/mix_kernels.h"

#include "dsp/mixmatrix.h"
#include "runtime/lanes.h"
#include "runtime/os.h"
#include "runtime/startup.h"
#include "wide.h"

#include <algorithm>
#include <cmath>

namespace
{
// Writes a value to the output, or adds it.
template <bool kOverwrite> void put(float &out, float value)
{
    out = kOverwrite ? value : out + value;
}
template <bool kOverwrite, class Vector> void putLanes(float *out, const Vector &values)
{
    if constexpr (kOverwrite)
        storeLanes(out, values);
    else
        storeLanes<Vector>(out, loadLanes<Vector>(out) + values);
}

// --- Fixed channel counts. Only the first `Rows` output channels get a signal.

template <int In, int Out, int Rows, bool kOverwrite>
void mixRows(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix)
{
    float gains[Rows][In];
    for (int row = 0; row < Rows; ++row)
        std::copy_n(matrix + row * kKernelStride, In, gains[row]);
    for (; frames > 0; frames--, in += In, out += Out)
    {
        for (int row = 0; row < Rows; ++row)
        {
            float sum = gains[row][0] * in[0];
            for (int c = 1; c < In; ++c)
                sum += gains[row][c] * in[c];
            put<kOverwrite>(out[row], sum);
        }
        for (int row = Rows; kOverwrite && row < Out; ++row)
            out[row] = 0.0f;
    }
}

template <int In, int Out, int Rows = Out>
void mixFixed(const float *in, float *out, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    overwrite ? mixRows<In, Out, Rows, true>(in, out, frames, matrix)
              : mixRows<In, Out, Rows, false>(in, out, frames, matrix);
}

// Often, stereo is only mixed to the two front channels. This case is faster, since the other channels need no
// calculation.
template <int Out>
void mixStereoToMany(const float *in, float *out, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    bool usesOnlyFront = true;
    for (int row = 0; row < Out; ++row)
        for (int c = 0; c < 2; ++c)
            usesOnlyFront &= row == c || std::fabs(matrix[row * kKernelStride + c]) < kSilentGain;
    if (!usesOnlyFront)
        return mixFixed<2, Out>(in, out, frames, matrix, 2, Out, overwrite);
    float front[2 * kKernelStride] = {matrix[0]};
    front[kKernelStride + 1] = matrix[kKernelStride + 1];
    mixFixed<2, Out, 2>(in, out, frames, front, 2, Out, overwrite);
}

// --- Mono to several channels. The lanes of a vector hold output samples that follow each other in memory.

template <int N, bool kOverwrite>
void spreadToStereo(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix)
{
    using Vector = Lanes<float, N>;
    Vector gains;
    for (int i = 0; i < N; ++i)
        gains[i] = matrix[i % 2 * kKernelStride];
    for (; frames >= N; frames -= N, in += N, out += 2 * N)
    {
        const Vector x = loadLanes<Vector>(in);
        if constexpr (N == 4)
        {
            putLanes<kOverwrite, Vector>(out, __builtin_shufflevector(x, x, 0, 0, 1, 1) * gains);
            putLanes<kOverwrite, Vector>(out + N, __builtin_shufflevector(x, x, 2, 2, 3, 3) * gains);
        }
        else
        {
            putLanes<kOverwrite, Vector>(out, __builtin_shufflevector(x, x, 0, 0, 1, 1, 2, 2, 3, 3) * gains);
            putLanes<kOverwrite, Vector>(out + N, __builtin_shufflevector(x, x, 4, 4, 5, 5, 6, 6, 7, 7) * gains);
        }
    }
    mixRows<1, 2, 2, kOverwrite>(in, out, frames, matrix);
}

template <int N>
void mixMonoToStereo(const float *in, float *out, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    overwrite ? spreadToStereo<N, true>(in, out, frames, matrix) : spreadToStereo<N, false>(in, out, frames, matrix);
}

template <int Out, bool kOverwrite>
void spreadToMany(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix)
{
    static_assert(Out == 6 || Out == 8);
    constexpr int kFrames = Out == 6 ? 2 : 1; // the output of this number of frames fills whole vectors
    constexpr int kVectors = kFrames * Out / 4;
    Float4 gains[kVectors];
    for (int i = 0; i < kVectors * 4; ++i)
        gains[i / 4][i % 4] = matrix[i % Out * kKernelStride];
    for (; frames >= kFrames; frames -= kFrames, in += kFrames, out += kFrames * Out)
        for (int v = 0; v < kVectors; ++v)
        {
            const int first = v * 4; // index of the output sample in the first lane
            const Float4 x = {in[first / Out], in[(first + 1) / Out], in[(first + 2) / Out], in[(first + 3) / Out]};
            putLanes<kOverwrite, Float4>(out + first, gains[v] * x);
        }
    mixRows<1, Out, Out, kOverwrite>(in, out, frames, matrix);
}

template <int Out>
void mixMonoToMany(const float *in, float *out, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    overwrite ? spreadToMany<Out, true>(in, out, frames, matrix) : spreadToMany<Out, false>(in, out, frames, matrix);
}

// --- Channel n to channel n. If `Channels` is 0, the argument `channels` has the number.

template <int Channels, bool kOverwrite>
void scaleChannels(const float *__restrict in, float *__restrict out, uint32_t frames, const float *gains, int channels)
{
    const int width = Channels ? Channels : channels;
    float gain[Channels ? Channels : ZIRK_MAX_CHANNEL_WIDTH];
    std::copy_n(gains, width, gain);
    for (; frames > 0; frames--, in += width, out += width)
        for (int c = 0; c < width; ++c)
            put<kOverwrite>(out[c], gain[c] * in[c]);
}

template <bool kOverwrite>
void scaleFrames(const float *in, float *out, uint32_t frames, const float *gains, int channels)
{
    switch (channels)
    {
    case 1:
        return scaleChannels<1, kOverwrite>(in, out, frames, gains, channels);
    case 2:
        return scaleChannels<2, kOverwrite>(in, out, frames, gains, channels);
    case 4:
        return scaleChannels<4, kOverwrite>(in, out, frames, gains, channels);
    case 6:
        return scaleChannels<6, kOverwrite>(in, out, frames, gains, channels);
    case 8:
        return scaleChannels<8, kOverwrite>(in, out, frames, gains, channels);
    default:
        return scaleChannels<0, kOverwrite>(in, out, frames, gains, channels);
    }
}

[[gnu::hot]] void mixDiagonal(const float *in, float *out, uint32_t frames, const float *matrix, int, int channels,
                              bool overwrite)
{
    float gains[ZIRK_MAX_CHANNEL_WIDTH];
    bool unity = true;
    for (int c = 0; c < channels; ++c)
    {
        gains[c] = matrix[c * (kKernelStride + 1)];
        unity &= gains[c] == 1.0f;
    }
    if (unity && overwrite)
        std::copy_n(in, size_t(frames) * channels, out);
    else if (unity)
        scaleChannels<1, false>(in, out, frames * channels, gains, 1);
    else
        overwrite ? scaleFrames<true>(in, out, frames, gains, channels)
                  : scaleFrames<false>(in, out, frames, gains, channels);
}

// --- Any counts.

template <bool kOverwrite>
void mixAnyRows(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix, int inChannels,
                int outChannels)
{
    for (; frames > 0; frames--, in += inChannels, out += outChannels)
        for (int row = 0; row < outChannels; ++row)
        {
            const float *const gains = matrix + row * kKernelStride;
            float sum = gains[0] * in[0];
            for (int c = 1; c < inChannels; ++c)
                sum += gains[c] * in[c];
            put<kOverwrite>(out[row], sum);
        }
}

void mixAnyPlain(const float *in, float *out, uint32_t frames, const float *matrix, int inChannels, int outChannels,
                 bool overwrite)
{
    overwrite ? mixAnyRows<true>(in, out, frames, matrix, inChannels, outChannels)
              : mixAnyRows<false>(in, out, frames, matrix, inChannels, outChannels);
}

// For any counts. Each vector holds four output channels.
template <int Vectors, bool kOverwrite>
void mixColumns(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix, int inChannels,
                int outChannels)
{
    Float4 gains[ZIRK_MAX_CHANNEL_WIDTH][Vectors];
    for (int c = 0; c < inChannels; ++c)
        for (int row = 0; row < Vectors * 4; ++row)
            gains[c][row / 4][row % 4] = row < outChannels ? matrix[row * kKernelStride + c] : 0.0f;

    constexpr int kLast = Vectors - 1; // the last vector, which may have unused lanes
    for (; frames > 0; frames--, in += inChannels, out += outChannels)
    {
        Float4 sums[Vectors];
        for (int v = 0; v < Vectors; ++v)
            sums[v] = gains[0][v] * in[0];
        for (int c = 1; c < inChannels; ++c)
            for (int v = 0; v < Vectors; ++v)
                sums[v] += gains[c][v] * in[c];
        for (int v = 0; v < kLast; ++v)
            putLanes<kOverwrite>(out + v * 4, sums[v]);
        for (int row = kLast * 4; row < outChannels; ++row)
            put<kOverwrite>(out[row], sums[kLast][row % 4]);
    }
}

template <int Vectors>
void mixInLanes(const float *in, float *out, uint32_t frames, const float *matrix, int inChannels, int outChannels,
                bool overwrite)
{
    overwrite ? mixColumns<Vectors, true>(in, out, frames, matrix, inChannels, outChannels)
              : mixColumns<Vectors, false>(in, out, frames, matrix, inChannels, outChannels);
}

void mixAny(const float *in, float *out, uint32_t frames, const float *matrix, int inChannels, int outChannels,
            bool overwrite)
{
    constexpr MixKernel kToMono[] = {mixFixed<1, 1>, mixFixed<2, 1>, mixFixed<3, 1>, mixFixed<4, 1>,
                                     mixFixed<5, 1>, mixFixed<6, 1>, mixFixed<7, 1>, mixFixed<8, 1>};
    constexpr MixKernel kToStereo[] = {mixFixed<1, 2>, mixFixed<2, 2>, mixFixed<3, 2>, mixFixed<4, 2>,
                                       mixFixed<5, 2>, mixFixed<6, 2>, mixFixed<7, 2>, mixFixed<8, 2>};
    constexpr MixKernel kToMany[] = {mixInLanes<1>, mixInLanes<2>, mixInLanes<3>, mixInLanes<4>,
                                     mixInLanes<5>, mixInLanes<6>, mixInLanes<7>, mixInLanes<8>};
    const MixKernel kernel = outChannels > 2 || inChannels > 8 ? kToMany[(outChannels - 1) / 4]
                             : outChannels == 2                ? kToStereo[inChannels - 1]
                                                               : kToMono[inChannels - 1];
    kernel(in, out, frames, matrix, inChannels, outChannels, overwrite);
}

// Compiles a kernel for vectors with eight lanes.
template <MixKernel kKernel>
[[gnu::hot]] ZIRK_WIDE void wide(const float *in, float *out, uint32_t frames, const float *matrix, int inChannels,
                                 int outChannels, bool overwrite)
{
    kKernel(in, out, frames, matrix, inChannels, outChannels, overwrite);
}
} // namespace

// In the order of MixKernelIndex.
const MixKernel gMixKernelsGeneric[kNumMixKernels] = {
    mixDiagonal,        mixFixed<1, 1>,     mixFixed<1, 2>,    mixFixed<2, 2>,    mixFixed<1, 6>,
    mixStereoToMany<6>, mixFixed<4, 6>,     mixFixed<6, 6, 1>, mixFixed<6, 6, 2>, mixFixed<6, 6>,
    mixFixed<1, 8>,     mixStereoToMany<8>, mixFixed<8, 8>,    mixAnyPlain,
};
const MixKernel gMixKernelsVector[kNumMixKernels] = {
    mixDiagonal,        mixFixed<1, 1>,
    mixMonoToStereo<4>, mixFixed<2, 2>,
    mixMonoToMany<6>,   mixStereoToMany<6>,
    mixFixed<4, 6>,     mixFixed<6, 6, 1>,
    mixFixed<6, 6, 2>,  mixFixed<6, 6>,
    mixMonoToMany<8>,   mixStereoToMany<8>,
    mixFixed<8, 8>,     mixAny,
};
const MixKernel gMixKernelsWide[kNumMixKernels] = {
    wide<mixDiagonal>,        wide<mixFixed<1, 1>>,
    wide<mixMonoToStereo<8>>, wide<mixFixed<2, 2>>,
    mixMonoToMany<6>,         wide<mixStereoToMany<6>>,
    wide<mixFixed<4, 6>>,     mixFixed<6, 6, 1>,
    mixFixed<6, 6, 2>,        wide<mixFixed<6, 6>>,
    mixMonoToMany<8>,         mixStereoToMany<8>,
    wide<mixFixed<8, 8>>,     mixAny,
};
const MixKernel *gMixKernels = gMixKernelsGeneric;

void selectMixKernels()
{
    if (ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector))
        gMixKernels = gMixKernelsWide;
    else if (ZIRK_OS_CpuHasFeature(kCpuFeatureVector))
        gMixKernels = gMixKernelsVector;
}

void scaleTo(float *samples, int channels, uint32_t frames, float from, float to, uint32_t rampFrames)
{
    const uint32_t ramp = from == to ? 0 : std::min(frames, rampFrames);
    const float step = (to - from) / float(rampFrames);
    for (uint32_t frame = 0; frame < ramp; ++frame, samples += channels, from += step)
        for (int channel = 0; channel < channels; ++channel)
            samples[channel] *= from;
    const uint64_t rest = uint64_t(frames - ramp) * channels;
    if (std::fabs(to) < kSilentGain)
        std::fill_n(samples, rest, 0.0f);
    else
        for (uint64_t i = 0; i < rest; ++i)
            samples[i] *= to;
}
