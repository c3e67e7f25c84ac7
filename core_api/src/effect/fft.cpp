// A real signal of N samples is packed into N / 2 complex samples: the even samples become real parts, the odd samples
// imaginary parts. The spectrum of the real signal is then computed from the spectrum of the packed signal.
#include "effect/fft.h"

#include "core/complexlanes.h"
#include "runtime/debug.h"
#include "runtime/os.h"
#include "wide.h"

#include <bit>
#include <cmath>
#include <numbers>
#include <type_traits>
#include <utility>

namespace
{
using Buffers = ComplexFFT::Buffers;

// storeInterleaved() and loadInterleaved() convert between ZIRK_COMPLEX, where each imaginary part follows its real
// part in memory, and Complex, where a vector has several real parts and another one the imaginary parts.
inline void storeInterleaved(ZIRK_COMPLEX *to, Complex<float> value)
{
    *to = {value.re, value.im};
}
inline void storeInterleaved(ZIRK_COMPLEX *to, Complex<Float4> value)
{
    storeLanes(&to[0].real, __builtin_shufflevector(value.re, value.im, 0, 4, 1, 5));
    storeLanes(&to[2].real, __builtin_shufflevector(value.re, value.im, 2, 6, 3, 7));
}
template <class T> inline Complex<T> loadInterleaved(const ZIRK_COMPLEX *from)
{
    if constexpr (std::is_same_v<T, float>)
        return {from->real, from->imag};
    else
    {
        const Float4 low = loadLanes<Float4>(&from[0].real);
        const Float4 high = loadLanes<Float4>(&from[2].real);
        return {__builtin_shufflevector(low, high, 0, 2, 4, 6), __builtin_shufflevector(low, high, 1, 3, 5, 7)};
    }
}

// Calls step(k, type) for the bins from 1 to `last`. Each call handles as many bins as `type` has lanes, from bin k on.
// `type` is the widest vector that still fits before `last`.
template <class WidestVector, class Step> inline void forEachBin(int last, Step step)
{
    constexpr int kLanes = sizeof(WidestVector) / sizeof(float);
    int k = 1;
    for (; k + kLanes - 1 < last; k += kLanes)
        step(k, std::type_identity<WidestVector>{});
    for (; k + 3 < last; k += 4)
        step(k, std::type_identity<Float4>{});
    for (; k <= last; ++k)
        step(k, std::type_identity<float>{});
}
} // namespace

ZIRK_RESULT FFT::init(int size)
{
    ZIRK_REQUIRE(mSize == 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(size >= kMinSize && size <= kMaxSize && std::has_single_bit(unsigned(size)), ZIRK_ERR_BAD_ARGUMENT);
    const int half = size / 2;

    OwnedArray<float> twiddles = makeArray<float>(ComplexFFT::tableSize(half));
    OwnedArray<float> rotations = makeArray<float>(size);
    ZIRK_REQUIRE(twiddles && rotations, ZIRK_ERR_NO_MEMORY);

    mTransform.init(half, twiddles.get());
    constexpr double kFullCircle = 2 * std::numbers::pi;
    for (int k = 0; k < half; ++k)
    {
        rotations[k] = float(std::cos(kFullCircle * k / size));
        rotations[k + half] = float(std::sin(kFullCircle * k / size));
    }
    mTwiddles = std::move(twiddles);
    mRotations = std::move(rotations);
    mSize = size;
    mHasWideVectors = ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector);
    return ZIRK_OK;
}

// Declares two Buffers with the names `first` and `second`, each for mSize / 2 complex values. Their memory is `work`,
// or the stack if `work` is null.
#define WORK_BUFFERS(first, second)                                                                                    \
    ZIRK_ASSERT(work || mSize <= kMaxSizeOnStack, ZIRK_ERR_BAD_ARGUMENT);                                              \
    if (!work)                                                                                                         \
        work = static_cast<float *>(__builtin_alloca_with_align(size_t(workFloats(mSize)) * sizeof(float), 128));      \
    const Buffers first{work, work + mSize / 2};                                                                       \
    const Buffers second                                                                                               \
    {                                                                                                                  \
        work + mSize, work + mSize / 2 * 3                                                                             \
    }

// Computes the spectrum X of the real signal from the spectrum Z of the packed signal. Z = E + i O, where E and O are
// the spectra of the even and of the odd samples. Both belong to real signals, so they are symmetric, and can be
// computed from Z[k] and Z[half - k]. Calls store(k, half - k, X[k], X[half + k]) with X[k] = E[k] + exp(2 pi i k /
// size) * O[k]. One call can handle several bins. `k` is then the lowest of them, and the second argument is the lowest
// of the mirror bins half - k, which are in reverse order.
template <class WidestVector, class Store>
inline void FFT::unpackSpectrum(const Buffers &packedSpectrum, Store store) const
{
    const int half = mSize / 2;
    const float *const cosine = mRotations.get();
    const float *const sine = cosine + half;
    forEachBin<WidestVector>(
        half / 2,
        [&]<class T>(int k, std::type_identity<T>)
        {
            const int mirrorBin = half - k - int(sizeof(T) / sizeof(float)) + 1;
            const Complex<T> atBin = loadComplex<T>(packedSpectrum, k);
            const Complex<T> atMirrorBin = reverseLanes(loadComplex<T>(packedSpectrum, mirrorBin));
            const Complex<T> even{(atBin.re + atMirrorBin.re) / 2, (atBin.im - atMirrorBin.im) / 2};
            const Complex<T> odd{(atBin.im + atMirrorBin.im) / 2, (atMirrorBin.re - atBin.re) / 2};
            const Complex<T> rotatedOdd = odd * Complex<T>{loadLanes<T>(cosine + k), loadLanes<T>(sine + k)};
            store(k, mirrorBin, even + rotatedOdd, even - rotatedOdd);
        });
}

// The inverse of unpackSpectrum(), except that the result is twice as large. load(k) returns X[k].
template <class WidestVector, class Load> inline void FFT::packSpectrum(const Buffers &packed, Load load) const
{
    const int half = mSize / 2;
    const float *const cosine = mRotations.get();
    const float *const sine = cosine + half;
    forEachBin<WidestVector>(half / 2,
                             [&]<class T>(int k, std::type_identity<T> type)
                             {
                                 const int mirrorBin = half - k - int(sizeof(T) / sizeof(float)) + 1;
                                 const Complex<T> atBin = load(k, type);
                                 const Complex<T> atMirrorBin = reverseLanes(load(mirrorBin, type)).conjugate();
                                 const Complex<T> even = atBin + atMirrorBin;
                                 const Complex<T> odd = (atBin - atMirrorBin) *
                                                        Complex<T>{loadLanes<T>(cosine + k), -loadLanes<T>(sine + k)};
                                 storeComplex(packed, k, even + odd.timesI());
                                 storeComplex(packed, mirrorBin, reverseLanes((even - odd.timesI()).conjugate()));
                             });
}

ZIRK_RESULT FFT::realForward(const float *signal, ZIRK_COMPLEX *spectrum, const float *window, int stride,
                             float *work) const
{
    ZIRK_REQUIRE(mSize, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(stride, ZIRK_ERR_BAD_ARGUMENT);
    WORK_BUFFERS(packed, scratch);
    const int half = mSize / 2;

    for (int k = 0; k < half; ++k)
    {
        packed.re[k] = signal[ptrdiff_t(k) * 2 * stride];
        packed.im[k] = signal[(ptrdiff_t(k) * 2 + 1) * stride];
    }
    if (window)
        for (int k = 0; k < half; ++k)
        {
            packed.re[k] *= window[k * 2];
            packed.im[k] *= window[k * 2 + 1];
        }

    const Buffers z = mTransform.transform(packed, scratch);
    spectrum[0] = {z.re[0] + z.im[0], 0};
    spectrum[half] = {z.re[0] - z.im[0], 0};
    unpackSpectrum<Float4>(z,
                           [&]<class T>(int k, int mirrorBin, const Complex<T> &low, const Complex<T> &high)
                           {
                               storeInterleaved(spectrum + k, low);
                               storeInterleaved(spectrum + mirrorBin, reverseLanes(high.conjugate()));
                               storeInterleaved(spectrum + half + k, high);
                               storeInterleaved(spectrum + half + mirrorBin, reverseLanes(low.conjugate()));
                           });
    return ZIRK_OK;
}

ZIRK_RESULT FFT::halfForward(const float *signal, const Buffers &spectrum, float *work) const
{
    ZIRK_REQUIRE(mSize, ZIRK_ERR_NOT_INITIALISED);
    WORK_BUFFERS(packed, scratch);
    mHasWideVectors ? forwardWide(signal, spectrum, packed, scratch)
                    : forward<Float4>(signal, spectrum, packed, scratch);
    return ZIRK_OK;
}

template <class WidestVector>
inline void FFT::forward(const float *signal, const Buffers &spectrum, const Buffers &packed,
                         const Buffers &scratch) const
{
    for (int k = 0; k < mSize / 2; ++k)
    {
        packed.re[k] = signal[k * 2];
        packed.im[k] = signal[k * 2 + 1];
    }
    const Buffers z = mTransform.transform(packed, scratch);
    spectrum.re[0] = z.re[0] + z.im[0];
    spectrum.im[0] = z.re[0] - z.im[0];
    unpackSpectrum<WidestVector>(z,
                                 [&]<class T>(int k, int mirrorBin, const Complex<T> &low, const Complex<T> &high)
                                 {
                                     storeComplex(spectrum, k, low);
                                     storeComplex(spectrum, mirrorBin, reverseLanes(high.conjugate()));
                                 });
}
ZIRK_WIDE void FFT::forwardWide(const float *signal, const Buffers &spectrum, const Buffers &packed,
                                const Buffers &scratch) const
{
    forward<Lanes<float, 8>>(signal, spectrum, packed, scratch);
}

ZIRK_RESULT FFT::realInverse(const ZIRK_COMPLEX *spectrum, float *signal, const float *window, int stride,
                             float *work) const
{
    ZIRK_REQUIRE(mSize, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(stride, ZIRK_ERR_BAD_ARGUMENT);
    WORK_BUFFERS(packed, scratch);
    const int half = mSize / 2;
    packed.re[0] = spectrum[0].real + spectrum[half].real;
    packed.im[0] = spectrum[0].real - spectrum[half].real;
    packSpectrum<Float4>(packed,
                         [&]<class T>(int k, std::type_identity<T>) { return loadInterleaved<T>(spectrum + k); });

    // With real and imaginary parts exchanged, the forward transform becomes the inverse one.
    const Buffers z = mTransform.transform({packed.im, packed.re}, {scratch.im, scratch.re});
    for (int k = 0; k < half; ++k)
    {
        signal[ptrdiff_t(k) * 2 * stride] = window ? z.im[k] * window[k * 2] : z.im[k];
        signal[(ptrdiff_t(k) * 2 + 1) * stride] = window ? z.re[k] * window[k * 2 + 1] : z.re[k];
    }
    return ZIRK_OK;
}

ZIRK_RESULT FFT::halfInverse(const Buffers &spectrum, float *signal, float *work) const
{
    ZIRK_REQUIRE(mSize, ZIRK_ERR_NOT_INITIALISED);
    WORK_BUFFERS(packed, scratch);
    mHasWideVectors ? inverseWide(spectrum, signal, packed, scratch)
                    : inverse<Float4>(spectrum, signal, packed, scratch);
    return ZIRK_OK;
}

template <class WidestVector>
inline void FFT::inverse(const Buffers &spectrum, float *signal, const Buffers &packed, const Buffers &scratch) const
{
    packed.re[0] = spectrum.re[0] + spectrum.im[0];
    packed.im[0] = spectrum.re[0] - spectrum.im[0];
    packSpectrum<WidestVector>(packed,
                               [&]<class T>(int k, std::type_identity<T>) { return loadComplex<T>(spectrum, k); });
    const Buffers z = mTransform.transform({packed.im, packed.re}, {scratch.im, scratch.re});
    for (int k = 0; k < mSize / 2; ++k)
    {
        signal[k * 2] = z.im[k];
        signal[k * 2 + 1] = z.re[k];
    }
}
ZIRK_WIDE void FFT::inverseWide(const Buffers &spectrum, float *signal, const Buffers &packed,
                                const Buffers &scratch) const
{
    inverse<Lanes<float, 8>>(spectrum, signal, packed, scratch);
}
