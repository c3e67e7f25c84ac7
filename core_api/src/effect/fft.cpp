// A real signal of N samples is packed into N / 2 complex ones, whose spectrum is then taken apart. The complex
// transform goes by fours from one buffer to another, so that no pass has to reorder anything and four values can
// always be worked on at once. Real and imaginary parts stand in arrays of their own.
#include "effect/fft.h"

#include "runtime/debug.h"
#include "runtime/lanes.h"

#include <bit>
#include <cmath>
#include <numbers>
#include <type_traits>
#include <utility>

namespace
{
template <class T> struct Complex
{
    T re;
    T im;
    Complex operator+(Complex b) const { return {re + b.re, im + b.im}; }
    Complex operator-(Complex b) const { return {re - b.re, im - b.im}; }
    Complex operator*(Complex b) const { return {re * b.re - im * b.im, re * b.im + im * b.re}; }
    Complex timesI() const { return {-im, re}; }
    Complex conjugate() const { return {re, -im}; }
};

// Four values into the four sums that a pass of four makes of them.
template <class T> inline void butterfly(Complex<T> (&x)[4])
{
    const Complex<T> even = x[0] + x[2];
    const Complex<T> evenTurned = x[0] - x[2];
    const Complex<T> odd = x[1] + x[3];
    const Complex<T> oddTurned = (x[1] - x[3]).timesI();
    x[0] = even + odd;
    x[1] = evenTurned + oddTurned;
    x[2] = even - odd;
    x[3] = evenTurned - oddTurned;
}

// Each row becomes a column.
inline void storeTransposed(Float4 a, Float4 b, Float4 c, Float4 d, float *to)
{
    const Float4 ab = __builtin_shufflevector(a, b, 0, 4, 1, 5);
    const Float4 cd = __builtin_shufflevector(c, d, 0, 4, 1, 5);
    const Float4 abHigh = __builtin_shufflevector(a, b, 2, 6, 3, 7);
    const Float4 cdHigh = __builtin_shufflevector(c, d, 2, 6, 3, 7);
    storeLanes(to, __builtin_shufflevector(ab, cd, 0, 1, 4, 5));
    storeLanes(to + 4, __builtin_shufflevector(ab, cd, 2, 3, 6, 7));
    storeLanes(to + 8, __builtin_shufflevector(abHigh, cdHigh, 0, 1, 4, 5));
    storeLanes(to + 12, __builtin_shufflevector(abHigh, cdHigh, 2, 3, 6, 7));
}

// Single values and four at a time are written alike.
inline float reversed(float value)
{
    return value;
}
inline Float4 reversed(Float4 value)
{
    return __builtin_shufflevector(value, value, 3, 2, 1, 0);
}
template <class T> inline Complex<T> reversed(Complex<T> value)
{
    return {reversed(value.re), reversed(value.im)};
}

inline void storePairs(ZIRK_COMPLEX *to, Complex<float> value)
{
    *to = {value.re, value.im};
}
inline void storePairs(ZIRK_COMPLEX *to, Complex<Float4> value)
{
    storeLanes(&to[0].real, __builtin_shufflevector(value.re, value.im, 0, 4, 1, 5));
    storeLanes(&to[2].real, __builtin_shufflevector(value.re, value.im, 2, 6, 3, 7));
}
template <class T> inline Complex<T> loadPairs(const ZIRK_COMPLEX *from)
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

using Buffers = FFT::Buffers;

template <class T> inline Complex<T> loadParts(const Buffers &from, int at)
{
    return {loadLanes<T>(from.re + at), loadLanes<T>(from.im + at)};
}
template <class T> inline void storeParts(const Buffers &to, int at, Complex<T> value)
{
    storeLanes(to.re + at, value.re);
    storeLanes(to.im + at, value.im);
}

// Calls step(k, a value of its kind) for every k from 1 to `last`, by fours as long as they don't reach past it.
template <class Step> inline void forEachBin(int last, Step step)
{
    int k = 1;
    for (; k + 3 < last; k += 4)
        step(k, Float4{});
    for (; k <= last; ++k)
        step(k, float{});
}

// The twiddles of a pass over groups of `length`: six rows of a quarter of that, real and imaginary for each of the
// three turns.
constexpr int twiddleCount(int length)
{
    return length / 4 * 6;
}

// The first pass: neighbours within a quarter are worked on together, and end up four apart.
void firstPass(const Buffers &from, const Buffers &to, int length, const float *twiddles)
{
    const int quarter = length / 4;
    for (int p = 0; p < quarter; p += 4)
    {
        Complex<Float4> x[4];
        for (int i = 0; i < 4; ++i)
            x[i] = loadParts<Float4>(from, p + i * quarter);
        butterfly(x);
        for (int i = 1; i < 4; ++i)
        {
            const float *row = twiddles + (i - 1) * 2 * quarter + p;
            x[i] = x[i] * Complex<Float4>{loadLanes<Float4>(row), loadLanes<Float4>(row + quarter)};
        }
        storeTransposed(x[0].re, x[1].re, x[2].re, x[3].re, to.re + p * 4);
        storeTransposed(x[0].im, x[1].im, x[2].im, x[3].im, to.im + p * 4);
    }
}

// A later pass, or, with single values, any: `stride` transforms of `length` values go side by side.
template <class T> void pass(const Buffers &from, const Buffers &to, int length, int stride, const float *twiddles)
{
    constexpr int kLanes = sizeof(T) / sizeof(float);
    const int quarter = length / 4;
    for (int p = 0; p < quarter; ++p)
    {
        Complex<T> turn[4];
        for (int i = 1; i < 4; ++i)
        {
            const float *row = twiddles + (i - 1) * 2 * quarter + p;
            turn[i] = {T{} + row[0], T{} + row[quarter]};
        }
        for (int q = 0; q < stride; q += kLanes)
        {
            Complex<T> x[4];
            for (int i = 0; i < 4; ++i)
                x[i] = loadParts<T>(from, q + stride * (p + i * quarter));
            butterfly(x);
            for (int i = 0; i < 4; ++i)
                storeParts(to, q + stride * (p * 4 + i), i == 0 ? x[0] : x[i] * turn[i]);
        }
    }
}

// What is left when the length is no power of four.
void lastPassOfTwo(const Buffers &from, const Buffers &to, int stride)
{
    for (int q = 0; q < stride; q += 4)
    {
        const Complex<Float4> a = loadParts<Float4>(from, q);
        const Complex<Float4> b = loadParts<Float4>(from, q + stride);
        storeParts(to, q, a + b);
        storeParts(to, q + stride, a - b);
    }
}
} // namespace

ZIRK_RESULT FFT::init(int size)
{
    constexpr int kSmallest = 16;
    constexpr int kLargest = 65536;
    ZIRK_REQUIRE(mSize == 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(size >= kSmallest && size <= kLargest && std::has_single_bit(unsigned(size)), ZIRK_ERR_BAD_ARGUMENT);
    const int half = size / 2;

    int count = 0;
    for (int length = half; length >= 4; length /= 4)
        count += twiddleCount(length);
    OwnedArray<float> twiddles = makeArray<float>(count);
    OwnedArray<float> split = makeArray<float>(size);
    ZIRK_REQUIRE(twiddles && split, ZIRK_ERR_NO_MEMORY);

    constexpr double kCircle = 2 * std::numbers::pi;
    float *row = twiddles.get();
    for (int length = half; length >= 4; length /= 4)
        for (int turn = 1; turn < 4; ++turn)
        {
            const int quarter = length / 4;
            for (int p = 0; p < quarter; ++p)
            {
                row[p] = float(std::cos(kCircle * turn * p / length));
                row[p + quarter] = float(std::sin(kCircle * turn * p / length));
            }
            row += quarter * 2;
        }
    for (int k = 0; k < half; ++k)
    {
        split[k] = float(std::cos(kCircle * k / size));
        split[k + half] = float(std::sin(kCircle * k / size));
    }
    mTwiddles = std::move(twiddles);
    mSplit = std::move(split);
    mSize = size;
    return ZIRK_OK;
}

// From `data` to whichever of the two buffers is returned.
FFT::Buffers FFT::complexTransform(const Buffers &data, const Buffers &scratch) const
{
    const Buffers *from = &data;
    const Buffers *to = &scratch;
    const float *twiddles = mTwiddles.get();
    int stride = 1;
    int length = mSize / 2;
    for (; length >= 4; length /= 4, stride *= 4)
    {
        if (stride > 1)
            pass<Float4>(*from, *to, length, stride, twiddles);
        else if (length >= 16)
            firstPass(*from, *to, length, twiddles);
        else
            pass<float>(*from, *to, length, stride, twiddles);
        twiddles += twiddleCount(length);
        std::swap(from, to);
    }
    if (length == 2)
    {
        lastPassOfTwo(*from, *to, stride);
        std::swap(from, to);
    }
    return *from;
}

// Room for two complex signals of half the size, on the caller's stack.
#define WORK_BUFFERS(first, second)                                                                                    \
    float *const work = static_cast<float *>(__builtin_alloca_with_align(size_t(mSize) * 2 * sizeof(float), 128));     \
    const Buffers first{work, work + mSize / 2};                                                                       \
    const Buffers second                                                                                               \
    {                                                                                                                  \
        work + mSize, work + mSize / 2 * 3                                                                             \
    }

ZIRK_RESULT FFT::realForward(const float *signal, ZIRK_COMPLEX *spectrum, const float *window, int hop) const
{
    ZIRK_REQUIRE(mSize, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(hop, ZIRK_ERR_BAD_ARGUMENT);
    WORK_BUFFERS(packed, scratch);
    const int half = mSize / 2;

    for (int k = 0; k < half; ++k)
    {
        packed.re[k] = signal[ptrdiff_t(k) * 2 * hop];
        packed.im[k] = signal[(ptrdiff_t(k) * 2 + 1) * hop];
    }
    if (window)
        for (int k = 0; k < half; ++k)
        {
            packed.re[k] *= window[k * 2];
            packed.im[k] *= window[k * 2 + 1];
        }

    // Z, of the packed signal, is the even samples' spectrum E plus i times that of the odd ones, O. Both repeat
    // themselves mirrored, which tells them apart; and X[k] = E[k] + exp(2 pi i k / size) * O[k].
    const Buffers z = complexTransform(packed, scratch);
    const float *cosine = mSplit.get();
    const float *sine = cosine + half;
    spectrum[0] = {z.re[0] + z.im[0], 0};
    spectrum[half] = {z.re[0] - z.im[0], 0};
    forEachBin(half / 2,
               [&]<class T>(int k, T)
               {
                   const int mirror = half - k - int(sizeof(T) / sizeof(float)) + 1;
                   const Complex<T> a = loadParts<T>(z, k);
                   const Complex<T> b = reversed(loadParts<T>(z, mirror));
                   const Complex<T> even{(a.re + b.re) / 2, (a.im - b.im) / 2};
                   const Complex<T> odd{(a.im + b.im) / 2, (b.re - a.re) / 2};
                   const Complex<T> turned = odd * Complex<T>{loadLanes<T>(cosine + k), loadLanes<T>(sine + k)};
                   const Complex<T> low = even + turned;
                   const Complex<T> high = even - turned; // of the mirrored value, upside down
                   storePairs(spectrum + k, low);
                   storePairs(spectrum + mirror, reversed(high.conjugate()));
                   storePairs(spectrum + half + k, high);
                   storePairs(spectrum + half + mirror, reversed(low.conjugate()));
               });
    return ZIRK_OK;
}

ZIRK_RESULT FFT::realInverse(const ZIRK_COMPLEX *spectrum, float *signal, const float *window, int hop) const
{
    ZIRK_REQUIRE(mSize, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(hop, ZIRK_ERR_BAD_ARGUMENT);
    WORK_BUFFERS(packed, scratch);
    const int half = mSize / 2;

    // The same steps backwards, without halving.
    const float *cosine = mSplit.get();
    const float *sine = cosine + half;
    packed.re[0] = spectrum[0].real + spectrum[half].real;
    packed.im[0] = spectrum[0].real - spectrum[half].real;
    forEachBin(half / 2,
               [&]<class T>(int k, T)
               {
                   const int mirror = half - k - int(sizeof(T) / sizeof(float)) + 1;
                   const Complex<T> low = loadPairs<T>(spectrum + k);
                   const Complex<T> high = reversed(loadPairs<T>(spectrum + mirror)).conjugate();
                   const Complex<T> even = low + high;
                   const Complex<T> odd = (low - high) * Complex<T>{loadLanes<T>(cosine + k), -loadLanes<T>(sine + k)};
                   storeParts(packed, k, even + odd.timesI());
                   storeParts(packed, mirror, reversed((even - odd.timesI()).conjugate()));
               });

    // With both parts exchanged the transform turns the other way.
    const Buffers z = complexTransform({packed.im, packed.re}, {scratch.im, scratch.re});
    for (int k = 0; k < half; ++k)
    {
        signal[ptrdiff_t(k) * 2 * hop] = window ? z.im[k] * window[k * 2] : z.im[k];
        signal[(ptrdiff_t(k) * 2 + 1) * hop] = window ? z.re[k] * window[k * 2 + 1] : z.re[k];
    }
    return ZIRK_OK;
}
