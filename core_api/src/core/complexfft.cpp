// A radix-4 Stockham FFT: each pass reads one buffer and writes the other. So no values have to be reordered (no bit
// reversal), and four values can always be computed at the same time.
#include "core/complexfft.h"

#include "core/complexlanes.h"
#include "runtime/os.h"
#include "wide.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace
{
using Buffers = ComplexFFT::Buffers;

// The radix-4 butterfly, without the twiddle factors.
template <class T> inline void butterfly(Complex<T> (&x)[4])
{
    const Complex<T> even = x[0] + x[2];
    const Complex<T> evenDifference = x[0] - x[2];
    const Complex<T> odd = x[1] + x[3];
    const Complex<T> oddDifference = (x[1] - x[3]).timesI();
    x[0] = even + odd;
    x[1] = evenDifference + oddDifference;
    x[2] = even - odd;
    x[3] = evenDifference - oddDifference;
}

// Writes a matrix to `to`, row after row. The four vectors are the columns of the matrix.
inline void storeTransposed(Float4 a, Float4 b, Float4 c, Float4 d, float *to)
{
    Float4 vectors[] = {a, b, c, d};
    transposeLanes(vectors);
    for (int i = 0; i < 4; ++i)
        storeLanes(to + i * 4, vectors[i]);
}

// Runs the first pass of a transform. Computes four neighbouring butterflies at the same time. The four results of one
// butterfly must be neighbours in memory, so the vectors are transposed before they are stored.
void runFirstPass(const Buffers &from, const Buffers &to, int length, const float *twiddles)
{
    const int quarter = length / 4;
    for (int p = 0; p < quarter; p += 4)
    {
        Complex<Float4> x[4];
        for (int i = 0; i < 4; ++i)
            x[i] = loadComplex<Float4>(from, p + i * quarter);
        butterfly(x);
        for (int i = 1; i < 4; ++i)
        {
            const float *factors = twiddles + (i - 1) * 2 * quarter + p;
            x[i] = x[i] * Complex<Float4>{loadLanes<Float4>(factors), loadLanes<Float4>(factors + quarter)};
        }
        storeTransposed(x[0].re, x[1].re, x[2].re, x[3].re, to.re + p * 4);
        storeTransposed(x[0].im, x[1].im, x[2].im, x[3].im, to.im + p * 4);
    }
}

// Runs a pass over `stride` interleaved transforms of `length` values each. `stride` must be a multiple of the number
// of lanes in T. In the first pass, `stride` is 1, so T must be float there. `p` is the number of a butterfly, `q` the
// number of a transform.
template <class T> void runPass(const Buffers &from, const Buffers &to, int length, int stride, const float *twiddles)
{
    constexpr int kLanes = sizeof(T) / sizeof(float);
    const int quarter = length / 4;
    for (int p = 0; p < quarter; ++p)
    {
        Complex<T> twiddle[4];
        for (int i = 1; i < 4; ++i)
        {
            const float *factors = twiddles + (i - 1) * 2 * quarter + p;
            twiddle[i] = {T{} + factors[0], T{} + factors[quarter]};
        }
        for (int q = 0; q < stride; q += kLanes)
        {
            Complex<T> x[4];
            for (int i = 0; i < 4; ++i)
                x[i] = loadComplex<T>(from, q + stride * (p + i * quarter));
            butterfly(x);
            for (int i = 0; i < 4; ++i)
                storeComplex(to, q + stride * (p * 4 + i), i == 0 ? x[0] : x[i] * twiddle[i]);
        }
    }
}

// Runs the last pass of a transform whose size is not a power of four: one radix-2 butterfly for each of `stride`
// interleaved transforms.
void runLastPass(const Buffers &from, const Buffers &to, int stride)
{
    for (int q = 0; q < stride; q += 4)
    {
        const Complex<Float4> a = loadComplex<Float4>(from, q);
        const Complex<Float4> b = loadComplex<Float4>(from, q + stride);
        storeComplex(to, q, a + b);
        storeComplex(to, q + stride, a - b);
    }
}

// Runs all passes of a transform. Passes whose stride is large enough use vectors of type WidestVector.
template <class WidestVector>
Buffers runPasses(const Buffers &data, const Buffers &scratch, int size, const float *twiddles)
{
    constexpr int kLanes = sizeof(WidestVector) / sizeof(float);
    const Buffers *from = &data;
    const Buffers *to = &scratch;
    int stride = 1;
    int length = size;
    for (; length >= 4; length /= 4, stride *= 4)
    {
        if (stride >= kLanes)
            runPass<WidestVector>(*from, *to, length, stride, twiddles);
        else if (stride > 1)
            runPass<Float4>(*from, *to, length, stride, twiddles);
        else if (length >= 16)
            runFirstPass(*from, *to, length, twiddles);
        else
            runPass<float>(*from, *to, length, stride, twiddles);
        twiddles += ComplexFFT::tableSizeOfPass(length);
        std::swap(from, to);
    }
    if (length == 2)
    {
        runLastPass(*from, *to, stride);
        std::swap(from, to);
    }
    return *from;
}
// runPasses() for processors with vectors of eight floats.
ZIRK_WIDE Buffers runPassesWide(const Buffers &data, const Buffers &scratch, int size, const float *twiddles)
{
    return runPasses<Lanes<float, 8>>(data, scratch, size, twiddles);
}
} // namespace

void ComplexFFT::init(int size, float *table)
{
    constexpr double kTwoPi = 2 * std::numbers::pi;
    mSize = size;
    mTable = table;
    mRun = ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector) ? runPassesWide : runPasses<Float4>;
    for (int length = size; length >= 4; length /= 4)
        for (int power = 1; power < 4; ++power)
        {
            const int quarter = length / 4;
            for (int p = 0; p < quarter; ++p)
            {
                table[p] = float(std::cos(kTwoPi * power * p / length));
                table[p + quarter] = float(std::sin(kTwoPi * power * p / length));
            }
            table += quarter * 2;
        }
}

ComplexFFT::Buffers ComplexFFT::transform(const Buffers &data, const Buffers &scratch) const
{
    return mRun(data, scratch, mSize, mTable);
}
