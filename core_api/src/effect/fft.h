// Fourier transforms of real signals, 16 to 65536 samples long. An FFT object doesn't change after init(), so several
// threads may use it at the same time. A transform needs 8 bytes of scratch memory per sample, which the caller passes
// as `work`. Up to kMaxSizeOnStack samples, `work` may be null: the memory is then taken from the stack.
#pragma once
#include "container/intrusivelist.h"
#include "core/complexfft.h"
#include "runtime/memory.h"
#include "zirk_dsp.h"

class FFT : public ListNode<FFT>
{
public:
    static constexpr int kMinSize = 16;
    static constexpr int kMaxSize = 65536;
    static constexpr int kMaxSizeOnStack = 4096;
    // The number of floats in the scratch memory `work`, for transforms of `size` samples.
    static constexpr int workFloats(int size) { return size * 2; }

    // `size` is a power of two.
    ZIRK_RESULT init(int size);
    int size() const { return mSize; }

    // Computes the spectrum of a signal: spectrum[k] is the sum of signal[n] * exp(+2 pi i k n / size), for all `size`
    // values of k. `stride` is the distance between two samples of the signal in memory. `window` has a factor for each
    // sample, or is null.
    ZIRK_RESULT realForward(const float *signal, ZIRK_COMPLEX *spectrum, const float *window, int stride,
                            float *work = nullptr) const;
    // The inverse transform. It only reads spectrum[0] to spectrum[size / 2]. The result is not scaled: it is `size`
    // times as large as the original signal.
    ZIRK_RESULT realInverse(const ZIRK_COMPLEX *spectrum, float *signal, const float *window, int stride,
                            float *work = nullptr) const;

    using Buffers = ComplexFFT::Buffers;
    // Like realForward() and realInverse(), but with only the first `size` / 2 values of the spectrum, because the
    // second half mirrors the first half. Real and imaginary parts are in two arrays. im[0] contains the real value at
    // half the sample rate, because the imaginary part at 0 Hz is always 0 and need not be stored.
    ZIRK_RESULT halfForward(const float *signal, const Buffers &spectrum, float *work = nullptr) const;
    ZIRK_RESULT halfInverse(const Buffers &spectrum, float *signal, float *work = nullptr) const;

private:
    // --- These functions are explained in fft.cpp.
    template <class WidestVector, class Store> void unpackSpectrum(const Buffers &packedSpectrum, Store store) const;
    template <class WidestVector, class Load> void packSpectrum(const Buffers &packed, Load load) const;
    template <class WidestVector>
    void forward(const float *signal, const Buffers &spectrum, const Buffers &packed, const Buffers &scratch) const;
    template <class WidestVector>
    void inverse(const Buffers &spectrum, float *signal, const Buffers &packed, const Buffers &scratch) const;
    // Like forward() and inverse(), but compiled for processors with vectors of eight floats.
    void forwardWide(const float *signal, const Buffers &spectrum, const Buffers &packed, const Buffers &scratch) const;
    void inverseWide(const Buffers &spectrum, float *signal, const Buffers &packed, const Buffers &scratch) const;

    bool mHasWideVectors = false; // the processor has vectors of eight floats
    int mSize = 0;
    ComplexFFT mTransform;
    OwnedArray<float> mTwiddles;  // the table of mTransform
    OwnedArray<float> mRotations; // cosines, then sines, of the angles 2 pi k / size, for k below size / 2
};
