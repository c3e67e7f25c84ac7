// Each interpolation method is a formula that uses the frames around a position. A general loop applies it to all
// positions. Most sounds are mono or stereo, with 16-bit or float samples, and music modules have mono 8-bit samples.
// For these, other loops use vectors, which calculate four or eight output samples at the same time. All loops give
// exactly the same results.
#include "dsp/resample_kernels.h"

#include "dsp/mix_kernels.h"
#include "dsp/sample_formats.h"
#include "runtime/lanes.h"
#include "runtime/os.h"
#include "runtime/startup.h"
#include "wide.h"

#include <type_traits>

int gResampleLanes = 1;

namespace
{
// The interpolation methods. y(k) is the sample that is k frames after the position's frame, for k from -kBefore to
// kAfter. f is the fraction of the position, from 0 to 1. Values are floats, or vectors of floats.
struct None // plays the frame of the position, without interpolation
{
    static constexpr int kBefore = 0, kAfter = 0;
    static auto interpolate(auto y, auto) { return y(0); }
};
struct Linear
{
    static constexpr int kBefore = 0, kAfter = 1;
    static auto interpolate(auto y, auto f) { return y(0) + (y(1) - y(0)) * f; }
};
struct Cubic // Catmull-Rom
{
    static constexpr int kBefore = 1, kAfter = 2;
    static auto interpolate(auto y, auto f)
    {
        const auto before = y(-1), here = y(0), next = y(1), after = y(2);
        const auto c1 = 0.5f * (next - before);
        const auto c2 = before - 2.5f * here + 2.0f * next - 0.5f * after;
        const auto c3 = 1.5f * (here - next) + 0.5f * (after - before);
        return here + f * (c1 + f * (c2 + f * c3));
    }
};
struct Spline // 6 points, 5th order
{
    static constexpr int kBefore = 2, kAfter = 3;
    static auto interpolate(auto y, auto f)
    {
        // a to g are the six samples around the position, which lies between c and d.
        const auto a = y(-2), b = y(-1), c = y(0), d = y(1), e = y(2), g = y(3);
        const auto c1 = 2.0f * (a - e) + 16.0f * (d - b);
        const auto c2 = 16.0f * (b + d) - a - 30.0f * c - e;
        const auto c3 = 39.0f * b - 9.0f * a - 70.0f * c + 66.0f * d - 33.0f * e + 7.0f * g;
        const auto c4 = 13.0f * a - 64.0f * b + 126.0f * c - 124.0f * d + 61.0f * e - 12.0f * g;
        const auto c5 = 5.0f * (g - a) + 25.0f * (b - e) + 50.0f * (d - c);
        return c + f * (1.0f / 24) * (c1 + f * (c2 + f * (c3 + f * (c4 + f * c5))));
    }
};

// Returns the frame of a position as 64 bits, so that the product with channels and bytes can't overflow.
int64_t frameIndexOf(uint64_t position)
{
    return frameOf(position);
}
// The fractional part of a position. Only 31 of its bits are used, so that they fit into a signed integer: vector units
// can't convert unsigned ones.
float fractionOf(uint64_t position)
{
    return float(int32_t(uint32_t(position) >> 1)) * 0x1p-31f;
}

// The general loop. `Channels` is the number of channels. If it is 0, the argument `channels` is used instead.
template <class Format, class Method, int Channels>
void resampleAny(float *__restrict out, uint32_t frames, const void *source, uint64_t *position, uint64_t step,
                 int channels)
{
    const int channelCount = Channels ? Channels : channels;
    uint64_t current = *position;
    for (; frames > 0; frames--, current += step, out += channelCount)
    {
        const int64_t frameStart = frameIndexOf(current) * channelCount; // index of the frame's first sample
        const float f = fractionOf(current);
        for (int c = 0; c < channelCount; ++c)
        {
            const auto y = [&](int k)
            { return float(Format::read(source, frameStart + k * channelCount + c)) / Format::kFullScale; };
            out[c] = Method::interpolate(y, f);
        }
    }
    *position = current;
}

// --- Loops that calculate several output samples at the same time. They call the general loop for the last frames,
// which don't fill a whole vector.

// Loads as many 16-bit samples as fit into the integer type `Bits`. `index` is the number of the first one.
template <class Bits> Bits loadSampleBits(const void *source, int64_t index)
{
    Bits bits;
    std::memcpy(&bits, static_cast<const int16_t *>(source) + index, sizeof bits);
    return bits;
}

// Reads four samples that follow each other, in 16 bits or float.
template <class Format> Float4 readFour(const void *source, int64_t index)
{
    if constexpr (std::is_same_v<Format, PCMFloat>)
        return loadLanes<Float4>(static_cast<const float *>(source) + index);
    else
    {
        const Short8 samples = (Short8)Long2{loadSampleBits<int64_t>(source, index)};
        // The upper 16 bits of each lane contain a sample. Shifting them down extends the sign.
        const Int4 upperHalves = (Int4)__builtin_shufflevector(samples, samples, 0, 0, 1, 1, 2, 2, 3, 3);
        return __builtin_convertvector(upperHalves >> 16, Float4) / Format::kFullScale;
    }
}

// Reads a sample of 8 or 16 bits and the next one, together in one integer.
template <class Format> int32_t readPair(const void *source, int64_t index)
{
    std::conditional_t<Format::kBytes == 1, int16_t, int32_t> pair;
    std::memcpy(&pair, static_cast<const char *>(source) + index * Format::kBytes, sizeof pair);
    return pair;
}

// Sets `lanes` to the fractions (the lower 32 bits) of `position` and of the next positions, at a distance of `step`.
template <class Integers> void setFractions(Integers &lanes, uint64_t position, uint64_t step)
{
    for (uint32_t i = 0; i < sizeof lanes / sizeof lanes[0]; ++i)
        lanes[i] = uint32_t(position + i * step);
}

// Calculates `N` output samples at the same time: 4 or 8.
template <class Format, int N>
void resampleMonoLinear(float *__restrict out, uint32_t frames, const void *source, uint64_t *position, uint64_t step,
                        int)
{
    using Floats = Lanes<float, N>;
    using Ints = Lanes<int32_t, N>;
    uint64_t current = *position;
    Lanes<uint32_t, N> fractions;
    setFractions(fractions, current, step);
    for (; frames >= N; frames -= N, fractions += uint32_t(N * step), out += N)
    {
        const Floats f = __builtin_convertvector((Ints)(fractions >> 1), Floats) * 0x1p-31f;
        if constexpr (!std::is_same_v<Format, PCMFloat>)
        {
            // The size of a sample in bits, and the number of the other bits in a 32-bit integer.
            constexpr int kBits = 8 * Format::kBytes, kUnusedBits = 32 - kBits;
            Ints samplePairs;
            for (int i = 0; i < N; i += 4, current += 4 * step)
                for (int k = 0; k < 4; ++k)
                    samplePairs[i + k] = readPair<Format>(source, frameIndexOf(current + k * step));
            const Ints here = (samplePairs << kUnusedBits) >> kUnusedBits,
                       next = (samplePairs << (kUnusedBits - kBits)) >> kUnusedBits;
            const Floats rise = __builtin_convertvector(next - here, Floats);
            storeLanes<Floats>(out, __builtin_convertvector(here, Floats) / Format::kFullScale +
                                        rise * (f / Format::kFullScale));
        }
        else if constexpr (N == 4)
        {
            const auto in = [&](int k)
            { return static_cast<const float *>(source) + frameIndexOf(current + k * step); };
            const float *const a = in(0), *const b = in(1), *const c = in(2), *const d = in(3);
            current += 4 * step;
            const Float4 ab = {a[0], a[1], b[0], b[1]}, cd = {c[0], c[1], d[0], d[1]};
            const Float4 here = __builtin_shufflevector(ab, cd, 0, 2, 4, 6);
            const Float4 next = __builtin_shufflevector(ab, cd, 1, 3, 5, 7);
            storeLanes<Floats>(out, here + (next - here) * f);
        }
        else
        {
            Floats here, next;
            for (int i = 0; i < N; i += 4, current += 4 * step)
                for (int k = 0; k < 4; ++k)
                {
                    const float *const sample = static_cast<const float *>(source) + frameIndexOf(current + k * step);
                    here[i + k] = sample[0];
                    next[i + k] = sample[1];
                }
            storeLanes<Floats>(out, here + (next - here) * f);
        }
    }
    *position = current;
    resampleAny<Format, Linear, 1>(out, frames, source, position, step, 1);
}

// Returns the lanes of `from` whose numbers are in `index`.
ZIRK_WIDE Float8 pickLanes(const Float8 &from, const Lanes<int32_t, 8> &index)
{
#if defined(__x86_64__)
    return __builtin_ia32_permvarsf256(from, index);
#else
    Float8 picked;
    for (int i = 0; i < 8; ++i)
        picked[i] = from[index[i]];
    return picked;
#endif
}

// A faster loop for steps of at most one sample. Eight positions then need only nine samples that follow each other.
// The loop loads these once, and each lane picks its two samples. Returns how many output frames it has written. The
// caller must calculate the last frames with another loop, because this one would read past the end of the source.
template <class Format>
ZIRK_WIDE uint32_t upsampleMono(float *__restrict out, uint32_t frames, const void *source, uint64_t *position,
                                uint64_t step)
{
    using Floats = Lanes<float, 8>;
    using Samples = Lanes<std::conditional_t<std::is_same_v<Format, PCMFloat>, float, int32_t>, 8>;
    constexpr float kScale = 1 / Format::kFullScale;
    uint64_t current = *position;
    // The last index from which nine samples can be read.
    const int64_t lastStart = frameIndexOf(current + (frames - 1) * step) + 1 - 8;
    Lanes<uint32_t, 8> fractions;
    setFractions(fractions, current, step);
    // For each of the eight positions, `index` (below) is the number of samples from the first position's sample to its
    // own sample. The number depends on the fractions: if the position's fraction is smaller than that of the first
    // position, the number is indexAfterWrap, otherwise one less.
    Lanes<int32_t, 8> indexAfterWrap;
    for (int i = 0; i < 8; ++i)
        indexAfterWrap[i] = int32_t(i * step >> 32) + 1;

    uint32_t framesWritten = 0;
    for (; frameIndexOf(current) <= lastStart; current += 8 * step, fractions += uint32_t(8 * step), framesWritten += 8)
    {
        Samples here, next;
        for (int i = 0; i < 8; ++i)
            here[i] = Format::read(source, frameIndexOf(current) + i);
        for (int i = 0; i < 8; ++i)
            next[i] = Format::read(source, frameIndexOf(current) + i + 1);
        const Lanes<uint32_t, 8> firstFraction = __builtin_shufflevector(fractions, fractions, 0, 0, 0, 0, 0, 0, 0, 0);
        const Lanes<int32_t, 8> index = indexAfterWrap + (fractions >= firstFraction);
        const Floats f = __builtin_convertvector((Lanes<int32_t, 8>)(fractions >> 1), Floats) * (0x1p-31f * kScale);
        const Floats start = pickLanes(__builtin_convertvector(here, Floats), index);
        const Floats rise = pickLanes(__builtin_convertvector(next - here, Floats), index);
        storeLanes<Floats>(out + framesWritten, start * kScale + rise * f);
    }
    *position = current;
    return framesWritten;
}

// Like resampleMonoLinear(), for processors whose vectors have eight lanes.
template <class Format>
[[gnu::hot]] ZIRK_WIDE void resampleMonoLinearWide(float *out, uint32_t frames, const void *source, uint64_t *position,
                                                   uint64_t step, int)
{
    const bool isUpsampling = frames && step <= uint64_t(kOneFrame);
    const uint32_t framesWritten = isUpsampling ? upsampleMono<Format>(out, frames, source, position, step) : 0;
    resampleMonoLinear<Format, 8>(out + framesWritten, frames - framesWritten, source, position, step, 1);
}

// Calculates four output samples at the same time.
template <class Format, class Method>
void resampleMono(float *__restrict out, uint32_t frames, const void *source, uint64_t *position, uint64_t step, int)
{
    uint64_t current = *position;
    Lanes<uint32_t, 4> fractions;
    setFractions(fractions, current, step);
    for (; frames >= 4; frames -= 4, current += 4 * step, fractions += uint32_t(4 * step), out += 4)
    {
        // columns[k] has one sample for each of the four positions: the sample that is k - kBefore frames after the
        // position. Each load reads four samples for one position, so the loaded vectors are transposed.
        Float4 columns[6];
        for (int k = 0; k <= Method::kBefore; k += 2)
        {
            for (int i = 0; i < 4; ++i)
                columns[k + i] = readFour<Format>(source, frameIndexOf(current + i * step) + k - Method::kBefore);
            transposeLanes(columns + k);
        }
        const Float4 f = __builtin_convertvector((Int4)(fractions >> 1), Float4) * 0x1p-31f;
        storeLanes<Float4>(out, Method::interpolate([&](int k) { return columns[k + Method::kBefore]; }, f));
    }
    *position = current;
    resampleAny<Format, Method, 1>(out, frames, source, position, step, 1);
}

// Calculates two stereo frames at the same time.
template <class Format, class Method>
void resampleStereo(float *__restrict out, uint32_t frames, const void *source, uint64_t *position, uint64_t step, int)
{
    uint64_t current = *position;
    for (; frames >= 2; frames -= 2, current += 2 * step, out += 4)
    {
        Float4 columns[6]; // columns[k] has the frames that are k - kBefore frames after each of the two positions
        for (int k = -Method::kBefore; k <= Method::kAfter; k += 2)
        {
            const Float4 a = readFour<Format>(source, (frameIndexOf(current) + k) * 2);
            const Float4 b = readFour<Format>(source, (frameIndexOf(current + step) + k) * 2);
            columns[k + Method::kBefore] = __builtin_shufflevector(a, b, 0, 1, 4, 5);
            columns[k + Method::kBefore + 1] = __builtin_shufflevector(a, b, 2, 3, 6, 7);
        }
        const float f0 = fractionOf(current), f1 = fractionOf(current + step);
        storeLanes<Float4>(
            out, Method::interpolate([&](int k) { return columns[k + Method::kBefore]; }, Float4{f0, f0, f1, f1}));
    }
    *position = current;
    resampleAny<Format, Method, 2>(out, frames, source, position, step, 2);
}

// --- Choosing the loop.

// A loop for one sample format and one interpolation method. Its arguments are those of resampleAny().
using ResampleLoop = void (*)(float *, uint32_t, const void *, uint64_t *, uint64_t, int);

template <class Format, class Method> ResampleLoop chooseLoop(int channels)
{
    constexpr bool isCommonFormat = std::is_same_v<Format, PCM16> || std::is_same_v<Format, PCMFloat>;
    if constexpr (std::is_same_v<Method, Linear> && (isCommonFormat || std::is_same_v<Format, PCM8>))
        if (gResampleLanes > 1 && channels == 1)
            return gResampleLanes == 8 ? resampleMonoLinearWide<Format> : resampleMonoLinear<Format, 4>;
    if constexpr (isCommonFormat && Method::kAfter > 0)
    {
        if (gResampleLanes > 1 && channels == 2)
            return resampleStereo<Format, Method>;
        if (gResampleLanes > 1 && channels == 1)
            return resampleMono<Format, Method>;
    }
    switch (channels)
    {
    case 1:
        return resampleAny<Format, Method, 1>;
    case 2:
        return resampleAny<Format, Method, 2>;
    default:
        return resampleAny<Format, Method, 0>;
    }
}

// The ResampleKernel of an interpolation method.
template <class Method>
[[gnu::hot]] void resample(float *out, uint32_t frames, const void *source, ZIRK_SOUND_FORMAT format,
                           uint64_t *position, uint64_t step, int channels)
{
    withSampleFormat(format, [&]<class Format>()
                     { chooseLoop<Format, Method>(channels)(out, frames, source, position, step, channels); });
}

// The ResampleKernel for a step of exactly one frame, from a position without a fraction. It only converts the samples
// to float.
void convertFrames(float *out, uint32_t frames, const void *source, ZIRK_SOUND_FORMAT format, uint64_t *position,
                   uint64_t step, int channels)
{
    withSampleFormat(format,
                     [&]<class Format>()
                     {
                         const char *firstFrame =
                             static_cast<const char *>(source) + frameIndexOf(*position) * channels * Format::kBytes;
                         convertPCM(out, firstFrame, ZIRK_SOUND_FORMAT_PCMFLOAT, format, frames * channels, 1, 1, false,
                                    1.0f);
                     });
    *position += frames * step;
}
} // namespace

// Returns the kernel of an interpolation method, and which frames it reads.
template <class Method> constexpr Resampling resampling()
{
    return {resample<Method>, Method::kBefore, Method::kAfter};
}

[[gnu::hot]] Resampling chooseResampling(int method, uint64_t position, uint64_t step)
{
    if (step == uint64_t(kOneFrame) && !uint32_t(position))
        return {convertFrames, 0, 0};
    if (method == kResampleNone || !(uint32_t(position) | uint32_t(step)))
        return resampling<None>();
    if (method == kResampleCubic)
        return resampling<Cubic>();
    return method == kResampleSpline ? resampling<Spline>() : resampling<Linear>();
}

// Called when the library loads.
void selectResampleKernels()
{
    gResampleLanes = ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector) ? 8
                     : ZIRK_OS_CpuHasFeature(kCpuFeatureVector)   ? 4
                                                                  : 1;
}
