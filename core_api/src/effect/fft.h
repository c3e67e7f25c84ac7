// Fourier transforms of real signals, 16 to 65536 samples long. Once made, an object is only read: any number of
// threads may use it at a time. A transform needs room to work, 8 bytes for each sample: the caller brings it, or
// leaves it to the stack, which is for short ones.
#pragma once
#include "container/intrusivelist.h"
#include "core/complexfft.h"
#include "runtime/memory.h"
#include "zirk_dsp.h"

class FFT : public ListNode<FFT>
{
public:
    static constexpr int kSmallest = 16;
    static constexpr int kLargest = 65536;
    static constexpr int kLargestOnStack = 4096;
    static constexpr int workFloats(int size) { return size * 2; }

    // `size` is a power of two.
    ZIRK_RESULT init(int size);
    int size() const { return mSize; }

    // spectrum[k] is the sum of signal[n] * exp(+2 pi i k n / size), for all `size` values of k. `hop` lies between two
    // samples of the signal; a window has a factor for each sample, or is null.
    ZIRK_RESULT realForward(const float *signal, ZIRK_COMPLEX *spectrum, const float *window, int hop,
                            float *work = nullptr) const;
    // The way back, from the first half of the spectrum with its middle value; `size` times too loud.
    ZIRK_RESULT realInverse(const ZIRK_COMPLEX *spectrum, float *signal, const float *window, int hop,
                            float *work = nullptr) const;

    using Buffers = ComplexFFT::Buffers;
    // The same without what a real signal's spectrum says twice: `size` / 2 values, real and imaginary parts apart. The
    // first imaginary part would be 0, and is the real part of the middle value instead.
    ZIRK_RESULT halfForward(const float *signal, const Buffers &spectrum, float *work = nullptr) const;
    ZIRK_RESULT halfInverse(const Buffers &spectrum, float *signal, float *work = nullptr) const;

private:
    template <class Widest, class Store> void separate(const Buffers &packed, Store store) const;
    template <class Widest, class Load> void join(const Buffers &packed, Load load) const;
    template <class Widest>
    void forward(const float *signal, const Buffers &spectrum, const Buffers &packed, const Buffers &scratch) const;
    template <class Widest>
    void inverse(const Buffers &spectrum, float *signal, const Buffers &packed, const Buffers &scratch) const;
    void forwardWide(const float *signal, const Buffers &spectrum, const Buffers &packed, const Buffers &scratch) const;
    void inverseWide(const Buffers &spectrum, float *signal, const Buffers &packed, const Buffers &scratch) const;

    bool mIsWide = false; // the processor has vectors of eight
    int mSize = 0;
    ComplexFFT mTransform;
    OwnedArray<float> mTwiddles; // its table
    OwnedArray<float> mSplit;    // cosines, then sines, of the first half circle in `size` / 2 steps
};
