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
// Each loop is compiled twice: with kOverwrite to replace the content of the output, and without it to add to the
// output. The function after a loop is the MixKernel, which chooses one of the two.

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

// `In` and `Out` are the numbers of input and output channels. A row of the matrix has the gains of one output channel.
template <int In, int Out, int Rows, bool kOverwrite>
void mixWithFixedCounts(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix)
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
    overwrite ? mixWithFixedCounts<In, Out, Rows, true>(in, out, frames, matrix)
              : mixWithFixedCounts<In, Out, Rows, false>(in, out, frames, matrix);
}

// Mixes stereo to `Out` channels. Often, only the two front channels get a signal. This case is faster, because the
// other channels need no calculation.
template <int Out>
void mixStereoToMany(const float *in, float *out, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    bool usesOnlyFront = true;
    for (int row = 0; row < Out; ++row)
        for (int c = 0; c < 2; ++c)
            usesOnlyFront &= row == c || std::fabs(matrix[row * kKernelStride + c]) < kSilentGain;
    if (!usesOnlyFront)
        return mixFixed<2, Out>(in, out, frames, matrix, 2, Out, overwrite);
    float frontMatrix[2 * kKernelStride] = {matrix[0]};
    frontMatrix[kKernelStride + 1] = matrix[kKernelStride + 1];
    mixFixed<2, Out, 2>(in, out, frames, frontMatrix, 2, Out, overwrite);
}

// --- Mono to several channels. The lanes of a vector hold output samples that follow each other in memory. Frames that
// don't fill a whole vector are mixed by mixWithFixedCounts() at the end.

// `N` is the number of lanes of a vector: 4 or 8.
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
    mixWithFixedCounts<1, 2, 2, kOverwrite>(in, out, frames, matrix);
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
            const int o = v * 4; // index of the output sample in the first lane
            const Float4 x = {in[o / Out], in[(o + 1) / Out], in[(o + 2) / Out], in[(o + 3) / Out]};
            putLanes<kOverwrite, Float4>(out + o, gains[v] * x);
        }
    mixWithFixedCounts<1, Out, Out, kOverwrite>(in, out, frames, matrix);
}

template <int Out>
void mixMonoToMany(const float *in, float *out, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    overwrite ? spreadToMany<Out, true>(in, out, frames, matrix) : spreadToMany<Out, false>(in, out, frames, matrix);
}

// --- Channel n to channel n.

// `Channels` is the number of channels. If it is 0, the argument `channels` is used instead.
template <int Channels, bool kOverwrite>
void scaleChannels(const float *__restrict in, float *__restrict out, uint32_t frames, const float *gains, int channels)
{
    const int channelCount = Channels ? Channels : channels;
    float copiedGains[Channels ? Channels : ZIRK_MAX_CHANNEL_WIDTH]; // the compiler can keep a local copy in registers
    std::copy_n(gains, channelCount, copiedGains);
    for (; frames > 0; frames--, in += channelCount, out += channelCount)
        for (int c = 0; c < channelCount; ++c)
            put<kOverwrite>(out[c], copiedGains[c] * in[c]);
}

// Calls scaleChannels() with a fixed number of channels if possible, because that is faster.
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
    bool areAllGains1 = true;
    for (int c = 0; c < channels; ++c)
    {
        gains[c] = matrix[c * (kKernelStride + 1)];
        areAllGains1 &= gains[c] == 1.0f;
    }
    if (areAllGains1 && overwrite)
        std::copy_n(in, size_t(frames) * channels, out);
    else if (areAllGains1)
        scaleChannels<1, false>(in, out, frames * channels, gains, 1);
    else
        overwrite ? scaleFrames<true>(in, out, frames, gains, channels)
                  : scaleFrames<false>(in, out, frames, gains, channels);
}

// --- Any numbers of input and output channels.

template <bool kOverwrite>
void mixWithAnyCounts(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix,
                      int inChannels, int outChannels)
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

// The kernel for processors without vectors.
void mixAnyGeneric(const float *in, float *out, uint32_t frames, const float *matrix, int inChannels, int outChannels,
                   bool overwrite)
{
    overwrite ? mixWithAnyCounts<true>(in, out, frames, matrix, inChannels, outChannels)
              : mixWithAnyCounts<false>(in, out, frames, matrix, inChannels, outChannels);
}

// Calculates four output channels in each vector. `Vectors` is the number of vectors for one frame.
template <int Vectors, bool kOverwrite>
void mixWithVectorSums(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix,
                       int inChannels, int outChannels)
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
    overwrite ? mixWithVectorSums<Vectors, true>(in, out, frames, matrix, inChannels, outChannels)
              : mixWithVectorSums<Vectors, false>(in, out, frames, matrix, inChannels, outChannels);
}

// The kernel for processors with vectors. Chooses the fastest function for the two numbers of channels.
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

// The kernels of each table are in the order of MixKernelIndex.
const MixKernel gMixKernelsGeneric[kNumMixKernels] = {
    mixDiagonal,        mixFixed<1, 1>,     mixFixed<1, 2>,    mixFixed<2, 2>,    mixFixed<1, 6>,
    mixStereoToMany<6>, mixFixed<4, 6>,     mixFixed<6, 6, 1>, mixFixed<6, 6, 2>, mixFixed<6, 6>,
    mixFixed<1, 8>,     mixStereoToMany<8>, mixFixed<8, 8>,    mixAnyGeneric,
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

// Called when the library loads.
void selectMixKernels()
{
    if (ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector))
        gMixKernels = gMixKernelsWide;
    else if (ZIRK_OS_CpuHasFeature(kCpuFeatureVector))
        gMixKernels = gMixKernelsVector;
}

void applyGainRamp(float *samples, int channels, uint32_t frames, float startGain, float endGain, uint32_t rampFrames)
{
    const uint32_t rampEnd = startGain == endGain ? 0 : std::min(frames, rampFrames);
    const float gainStep = (endGain - startGain) / float(rampFrames);
    for (uint32_t frame = 0; frame < rampEnd; ++frame, samples += channels, startGain += gainStep)
        for (int channel = 0; channel < channels; ++channel)
            samples[channel] *= startGain;
    const uint64_t samplesAfterRamp = uint64_t(frames - rampEnd) * channels;
    if (std::fabs(endGain) < kSilentGain)
        std::fill_n(samples, samplesAfterRamp, 0.0f);
    else
        for (uint64_t i = 0; i < samplesAfterRamp; ++i)
            samples[i] *= endGain;
}
