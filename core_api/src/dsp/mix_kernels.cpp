// Every kernel is the same sum: an output channel gets each input channel times its gain. What differs is how much the
// compiler knows. With fixed channel counts it keeps the gains in registers and finds the vector unit by itself; four
// lanes are written out only where that was measured to be faster. Sums go through the inputs in order everywhere, so
// that plain and vector kernels agree to the last bit.
#include "dsp/mix_kernels.h"

#include "dsp/mixmatrix.h"
#include "dsp/vector4.h"
#include "runtime/os.h"
#include "runtime/startup.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <type_traits>

namespace
{
// Calls `work` with std::true_type or std::false_type, so that no loop asks again.
template <class Work> void withFlag(bool flag, Work &&work)
{
    flag ? work(std::true_type()) : work(std::false_type());
}

// Sets the output or adds to it.
template <class Value> void put(float &out, Value value, std::true_type)
{
    out = value;
}
template <class Value> void put(float &out, Value value, std::false_type)
{
    out += value;
}
void put4(float *out, Float4 value, std::true_type)
{
    store4(out, value);
}
void put4(float *out, Float4 value, std::false_type)
{
    store4(out, load4(out) + value);
}

// The first `Rows` output channels get their sums; the others get nothing.
template <int In, int Out, int Rows = Out>
void mixFixed(const float *inFrames, float *outFrames, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    float gains[Rows][In];
    for (int row = 0; row < Rows; row++)
        std::copy_n(matrix + row * kKernelStride, In, gains[row]);

    withFlag(overwrite,
             [&](auto set)
             {
                 const float *__restrict in = inFrames;
                 float *__restrict out = outFrames;
                 for (uint32_t frame = 0; frame < frames; frame++, in += In, out += Out)
                 {
                     for (int row = 0; row < Rows; row++)
                     {
                         float sum = gains[row][0] * in[0];
                         for (int c = 1; c < In; c++)
                             sum += gains[row][c] * in[c];
                         put(out[row], sum, set);
                     }
                     if (set)
                         for (int row = Rows; row < Out; row++)
                             out[row] = 0.0f;
                 }
             });
}

// Stereo often goes to the front pair alone: then the rest of the frame costs nothing.
template <int Out>
void mixStereoToMany(const float *in, float *out, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    constexpr float kInaudible = 0.00002f;
    bool frontAlone = true;
    for (int row = 0; row < Out; row++)
        for (int c = 0; c < 2; c++)
            frontAlone &= row == c || std::fabs(matrix[row * kKernelStride + c]) < kInaudible;
    if (!frontAlone)
        return mixFixed<2, Out>(in, out, frames, matrix, 2, Out, overwrite);
    float front[2 * kKernelStride] = {matrix[0]};
    front[kKernelStride + 1] = matrix[kKernelStride + 1];
    mixFixed<2, Out, 2>(in, out, frames, front, 2, Out, overwrite);
}

// Four lanes of samples in a row meet the same channels again after Out vectors.
template <int Out>
void mixMonoToMany(const float *in, float *out, uint32_t frames, const float *matrix, int, int, bool overwrite)
{
    static_assert(Out == 6 || Out == 8);
    constexpr int kFrames = Out == 6 ? 2 : 1; // that fill whole vectors
    constexpr int kVectors = kFrames * Out / 4;
    Float4 gains[kVectors];
    for (int i = 0; i < kVectors * 4; i++)
        gains[i / 4][i % 4] = matrix[i % Out * kKernelStride];

    const uint32_t whole = frames - frames % kFrames;
    withFlag(overwrite,
             [&](auto set)
             {
                 for (uint32_t frame = 0; frame < whole; frame += kFrames, in += kFrames, out += kFrames * Out)
                     for (int v = 0; v < kVectors; v++)
                         put4(out + v * 4,
                              gains[v] * Float4{in[v * 4 / Out], in[(v * 4 + 1) / Out], in[(v * 4 + 2) / Out],
                                                in[(v * 4 + 3) / Out]},
                              set);
             });
    mixFixed<1, Out>(in, out, frames - whole, matrix, 1, Out, overwrite);
}

template <int Channels>
void scaleChannels(const float *__restrict in, float *__restrict out, uint32_t frames, const float *gains, int,
                   bool overwrite)
{
    float gain[Channels];
    std::copy_n(gains, Channels, gain);
    withFlag(overwrite,
             [&](auto set)
             {
                 for (uint32_t frame = 0; frame < frames; frame++, in += Channels, out += Channels)
                     for (int c = 0; c < Channels; c++)
                         put(out[c], gain[c] * in[c], set);
             });
}

void scaleAnyChannels(const float *__restrict in, float *__restrict out, uint32_t frames, const float *gains,
                      int channels, bool overwrite)
{
    withFlag(overwrite,
             [&](auto set)
             {
                 for (uint32_t frame = 0; frame < frames; frame++, in += channels, out += channels)
                     for (int c = 0; c < channels; c++)
                         put(out[c], gains[c] * in[c], set);
             });
}

void mixDiagonal(const float *in, float *out, uint32_t frames, const float *matrix, int, int channels, bool overwrite)
{
    float gains[ZIRK_MAX_CHANNEL_WIDTH];
    bool unity = true;
    for (int c = 0; c < channels; c++)
    {
        gains[c] = matrix[c * (kKernelStride + 1)];
        unity &= gains[c] == 1.0f;
    }
    if (unity && overwrite)
    {
        std::copy_n(in, size_t(frames) * channels, out);
        return;
    }
    if (unity)
        return scaleChannels<1>(in, out, frames * channels, gains, 1, false);

    constexpr decltype(&scaleAnyChannels) kScale[] = {
        scaleAnyChannels, scaleChannels<1>, scaleChannels<2>, scaleAnyChannels, scaleChannels<4>,
        scaleAnyChannels, scaleChannels<6>, scaleAnyChannels, scaleChannels<8>,
    };
    (channels < int(std::size(kScale)) ? kScale[channels] : scaleAnyChannels)(in, out, frames, gains, channels,
                                                                              overwrite);
}

void mixAnyToAnyPlain(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix,
                      int inChannels, int outChannels, bool overwrite)
{
    withFlag(overwrite,
             [&](auto set)
             {
                 for (uint32_t frame = 0; frame < frames; frame++, in += inChannels, out += outChannels)
                     for (int row = 0; row < outChannels; row++)
                     {
                         const float *const gains = matrix + row * kKernelStride;
                         float sum = gains[0] * in[0];
                         for (int c = 1; c < inChannels; c++)
                             sum += gains[c] * in[c];
                         put(out[row], sum, set);
                     }
             });
}

// Four output channels in the lanes of each vector.
template <int Vectors>
void mixInLanes(const float *__restrict in, float *__restrict out, uint32_t frames, const float *matrix, int inChannels,
                int outChannels, bool overwrite)
{
    Float4 gains[ZIRK_MAX_CHANNEL_WIDTH][Vectors];
    for (int c = 0; c < inChannels; c++)
        for (int row = 0; row < Vectors * 4; row++)
            gains[c][row / 4][row % 4] = row < outChannels ? matrix[row * kKernelStride + c] : 0.0f;

    constexpr int kLast = Vectors - 1; // may have lanes to spare
    withFlag(overwrite,
             [&](auto set)
             {
                 for (uint32_t frame = 0; frame < frames; frame++, in += inChannels, out += outChannels)
                 {
                     Float4 sums[Vectors];
                     for (int v = 0; v < Vectors; v++)
                         sums[v] = gains[0][v] * in[0];
                     for (int c = 1; c < inChannels; c++)
                         for (int v = 0; v < Vectors; v++)
                             sums[v] += gains[c][v] * in[c];
                     for (int v = 0; v < kLast; v++)
                         put4(out + v * 4, sums[v], set);
                     for (int row = kLast * 4; row < outChannels; row++)
                         put(out[row], sums[kLast][row % 4], set);
                 }
             });
}

void mixAnyToAny(const float *in, float *out, uint32_t frames, const float *matrix, int inChannels, int outChannels,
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
} // namespace

const MixKernel gMixKernelsGeneric[kNumMixKernels] = {
    mixDiagonal,        mixFixed<1, 1>,     mixFixed<1, 2>,    mixFixed<2, 2>,    mixFixed<1, 6>,
    mixStereoToMany<6>, mixFixed<4, 6>,     mixFixed<6, 6, 1>, mixFixed<6, 6, 2>, mixFixed<6, 6>,
    mixFixed<1, 8>,     mixStereoToMany<8>, mixFixed<8, 8>,    mixAnyToAnyPlain,
};
const MixKernel gMixKernelsVector[kNumMixKernels] = {
    mixDiagonal,        mixFixed<1, 1>,     mixFixed<1, 2>,    mixFixed<2, 2>,    mixMonoToMany<6>,
    mixStereoToMany<6>, mixFixed<4, 6>,     mixFixed<6, 6, 1>, mixFixed<6, 6, 2>, mixFixed<6, 6>,
    mixMonoToMany<8>,   mixStereoToMany<8>, mixInLanes<2>,     mixAnyToAny,
};
const MixKernel *gMixKernels = gMixKernelsGeneric;

void selectMixKernels()
{
    gMixKernels = ZIRK_OS_CpuHasFeature(5) ? gMixKernelsVector : gMixKernelsGeneric;
}
