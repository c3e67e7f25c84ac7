// The fast Fourier transform of 8 to 32768 complex values, for spectra and for decoders. Real and imaginary parts are
// in separate arrays.
#pragma once

class ComplexFFT
{
public:
    // The real and the imaginary parts of a signal or a spectrum.
    struct Buffers
    {
        float *re;
        float *im;
    };

    // The number of floats for the twiddle factors of one radix-4 pass over groups of `length` values: length / 4
    // butterflies with three complex factors each.
    static constexpr int tableSizeOfPass(int length) { return length / 4 * 6; }
    // The number of floats for the twiddle factors of all passes.
    static constexpr int tableSize(int size)
    {
        int count = 0;
        for (int length = size; length >= 4; length /= 4)
            count += tableSizeOfPass(length);
        return count;
    }

    // `size` is a power of two. Fills `table`, which has tableSize(size) floats and must outlive this object.
    void init(int size, float *table);
    // Transforms `data` to a spectrum: spectrum[k] is the sum of data[n] * exp(+2 pi i k n / size). Overwrites `data`
    // and `scratch`, and returns the one of them that contains the spectrum.
    Buffers transform(const Buffers &data, const Buffers &scratch) const;

private:
    // The version of transform() for this processor.
    Buffers (*mRun)(const Buffers &, const Buffers &, int, const float *) = nullptr;
    // The twiddle factors exp(+2 pi i power p / length), where `p` is the number of a butterfly. For each pass and each
    // `power` from 1 to 3, the table contains the real parts for all butterflies, and then the imaginary parts.
    const float *mTable = nullptr;
    int mSize = 0; // number of complex values
};
