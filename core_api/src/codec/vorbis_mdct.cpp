// The inverse MDCT, which converts the frequency values of a block to samples, and the window with which successive
// blocks are crossfaded.
#include "codec/vorbis_mdct.h"
#include "core/complexlanes.h"

#include <cmath>
#include <numbers>

// Stores a[0], b[0], a[1], b[1], and so on.
static void storeAlternating(float *output, Float4 a, Float4 b)
{
    storeLanes(output, __builtin_shufflevector(a, b, 0, 4, 1, 5));
    storeLanes(output + 4, __builtin_shufflevector(a, b, 2, 6, 3, 7));
}

// The transform of `count` values uses a complex FFT of half this size: each complex number consists of two values.
template <int count> struct Transform
{
    static constexpr int kHalf = count / 2;

    Transform()
    {
        fft.init(kHalf, table);
        for (int k = 0; k < kHalf; ++k)
        {
            const double angle = std::numbers::pi * (8 * k + 1) / (8 * count);
            cosine[k] = float(std::cos(angle));
            sine[k] = float(std::sin(angle));
        }
        for (int i = 0; i < count; ++i)
        {
            const double slope = std::sin((i + 0.5) / (2 * count) * std::numbers::pi);
            window[i] = float(std::sin(std::numbers::pi / 2 * slope * slope));
        }
    }
    void run(float *values) const;

    ComplexFFT fft;
    alignas(16) float table[ComplexFFT::tableSize(kHalf)]; // used by `fft`
    // The complex factors by which the values are multiplied before and after the FFT.
    alignas(16) float cosine[kHalf];
    alignas(16) float sine[kHalf];
    alignas(16) float window[count]; // see vorbisWindow()
};

template <int count> void Transform<count>::run(float *values) const
{
    alignas(16) float fftBuffers[4][kHalf];
    const ComplexFFT::Buffers fftInput = {fftBuffers[0], fftBuffers[1]};
    const auto twiddle = [&](int k) {
        return Complex<Float4>{loadLanes<Float4>(cosine + k), loadLanes<Float4>(sine + k)};
    };

    // Complex number k has -values[2 k] as its real part, and values[count - 1 - 2 k] as its imaginary part.
    for (int k = 0; k < kHalf; k += 4)
    {
        // Four complex numbers together: a and b contain their real parts, c and d their imaginary parts.
        const Float4 a = loadLanes<Float4>(values + 2 * k);
        const Float4 b = loadLanes<Float4>(values + 2 * k + 4);
        const Float4 c = loadLanes<Float4>(values + count - 8 - 2 * k);
        const Float4 d = loadLanes<Float4>(values + count - 4 - 2 * k);
        const Complex<Float4> numbers = {-__builtin_shufflevector(a, b, 0, 2, 4, 6),
                                         __builtin_shufflevector(d, c, 3, 1, 7, 5)};
        storeComplex(fftInput, k, numbers * twiddle(k));
    }
    const ComplexFFT::Buffers fftOutput = fft.transform(fftInput, {fftBuffers[2], fftBuffers[3]});
    // The complex result k is stored in the same two places of `values` from which complex number k was loaded.
    for (int k = 0; k < kHalf / 2; k += 4)
    {
        const int mirror = kHalf - 4 - k;
        const Complex<Float4> front = loadComplex<Float4>(fftOutput, k) * twiddle(k);
        const Complex<Float4> back = loadComplex<Float4>(fftOutput, mirror) * twiddle(mirror);
        storeAlternating(values + 2 * k, front.re, reverseLanes(back.im));
        storeAlternating(values + 2 * mirror, back.re, reverseLanes(front.im));
    }
}

static const Transform<128> &shortTransform()
{
    static const Transform<128> transform;
    return transform;
}
static const Transform<1024> &longTransform()
{
    static const Transform<1024> transform;
    return transform;
}

void vorbisInverseTransform(float *values, int count)
{
    if (count == 128)
        shortTransform().run(values);
    else
        longTransform().run(values);
}

const float *vorbisWindow(int count)
{
    return count == 128 ? shortTransform().window : longTransform().window;
}
