// A real signal of N samples is packed into N / 2 complex ones, whose spectrum is then taken apart. The complex
// transform goes by fours from one buffer to another, so that no pass has to reorder anything and four values can
// always be worked on at once. Real and imaginary parts stand in arrays of their own.
#include "effect/fft.h"

#include "runtime/debug.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>
#include <utility>

namespace
{
typedef float Vec __attribute__((vector_size(16)));

template <class T> inline T load(const float *from)
{
    T value;
    std::memcpy(&value, from, sizeof(value));
    return value;
}
template <class T> inline void store(float *to, T value)
{
    std::memcpy(to, &value, sizeof(value));
}

template <class T> struct Complex
{
    T re;
    T im;
    Complex operator+(Complex b) const { return {re + b.re, im + b.im}; }
    Complex operator-(Complex b) const { return {re - b.re, im - b.im}; }
    Complex operator*(Complex b) const { return {re * b.re - im * b.im, re * b.im + im * b.re}; }
    Complex timesI() const { return {-im, re}; }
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
inline void storeTransposed(Vec a, Vec b, Vec c, Vec d, float *to)
{
    const Vec ab = __builtin_shufflevector(a, b, 0, 4, 1, 5);
    const Vec cd = __builtin_shufflevector(c, d, 0, 4, 1, 5);
    const Vec abHigh = __builtin_shufflevector(a, b, 2, 6, 3, 7);
    const Vec cdHigh = __builtin_shufflevector(c, d, 2, 6, 3, 7);
    store(to, __builtin_shufflevector(ab, cd, 0, 1, 4, 5));
    store(to + 4, __builtin_shufflevector(ab, cd, 2, 3, 6, 7));
    store(to + 8, __builtin_shufflevector(abHigh, cdHigh, 0, 1, 4, 5));
    store(to + 12, __builtin_shufflevector(abHigh, cdHigh, 2, 3, 6, 7));
}

using Buffers = FFT::Buffers;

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
        Complex<Vec> x[4];
        for (int i = 0; i < 4; ++i)
            x[i] = {load<Vec>(from.re + p + i * quarter), load<Vec>(from.im + p + i * quarter)};
        butterfly(x);
        for (int i = 1; i < 4; ++i)
        {
            const float *row = twiddles + (i - 1) * 2 * quarter + p;
            x[i] = x[i] * Complex<Vec>{load<Vec>(row), load<Vec>(row + quarter)};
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
            {
                const int at = q + stride * (p + i * quarter);
                x[i] = {load<T>(from.re + at), load<T>(from.im + at)};
            }
            butterfly(x);
            for (int i = 0; i < 4; ++i)
            {
                const Complex<T> y = i == 0 ? x[0] : x[i] * turn[i];
                const int at = q + stride * (p * 4 + i);
                store(to.re + at, y.re);
                store(to.im + at, y.im);
            }
        }
    }
}

// What is left when the length is no power of four.
void lastPassOfTwo(const Buffers &from, const Buffers &to, int stride)
{
    for (int q = 0; q < stride; q += 4)
    {
        const Complex<Vec> a{load<Vec>(from.re + q), load<Vec>(from.im + q)};
        const Complex<Vec> b{load<Vec>(from.re + q + stride), load<Vec>(from.im + q + stride)};
        store(to.re + q, (a + b).re);
        store(to.im + q, (a + b).im);
        store(to.re + q + stride, (a - b).re);
        store(to.im + q + stride, (a - b).im);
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
            pass<Vec>(*from, *to, length, stride, twiddles);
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
    for (int k = 1; k <= half / 2; ++k)
    {
        const int mirror = half - k;
        const Complex<float> even{(z.re[k] + z.re[mirror]) / 2, (z.im[k] - z.im[mirror]) / 2};
        const Complex<float> odd{(z.im[k] + z.im[mirror]) / 2, (z.re[mirror] - z.re[k]) / 2};
        const Complex<float> turned = odd * Complex<float>{cosine[k], sine[k]};
        const Complex<float> low = even + turned;
        const Complex<float> high = even - turned; // of the mirrored value, upside down
        spectrum[k] = {low.re, low.im};
        spectrum[mirror] = {high.re, -high.im};
        spectrum[half + k] = {high.re, high.im};
        spectrum[half + mirror] = {low.re, -low.im};
    }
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
    for (int k = 1; k <= half / 2; ++k)
    {
        const int mirror = half - k;
        const Complex<float> low{spectrum[k].real, spectrum[k].imag};
        const Complex<float> high{spectrum[mirror].real, -spectrum[mirror].imag};
        const Complex<float> even = low + high;
        const Complex<float> odd = (low - high) * Complex<float>{cosine[k], -sine[k]};
        packed.re[k] = even.re - odd.im;
        packed.im[k] = even.im + odd.re;
        packed.re[mirror] = even.re + odd.im;
        packed.im[mirror] = odd.re - even.im;
    }

    // With both parts exchanged the transform turns the other way.
    const Buffers z = complexTransform({packed.im, packed.re}, {scratch.im, scratch.re});
    for (int k = 0; k < half; ++k)
    {
        signal[ptrdiff_t(k) * 2 * hop] = window ? z.im[k] * window[k * 2] : z.im[k];
        signal[(ptrdiff_t(k) * 2 + 1) * hop] = window ? z.re[k] * window[k * 2 + 1] : z.re[k];
    }
    return ZIRK_OK;
}
