// The Fourier transform of complex signals, 8 to 32768 values long, for spectra and for decoders. Real and imaginary
// parts are in separate arrays.
#pragma once

class ComplexFFT
{
public:
    struct Buffers
    {
        float *re;
        float *im;
    };

    // The number of floats for the twiddle factors of a pass over groups of `length` values: three complex factors for
    // each value of a quarter.
    static constexpr int tableSizeOfPass(int length) { return length / 4 * 6; }
    // Floats that the tables of a transform need.
    static constexpr int tableSize(int size)
    {
        int count = 0;
        for (int length = size; length >= 4; length /= 4)
            count += tableSizeOfPass(length);
        return count;
    }

    // `size` is a power of two. Fills `table`, which must outlive this object.
    void init(int size, float *table);
    // spectrum[k] is the sum of data[n] * exp(+2 pi i k n / size). Overwrites both buffers, and returns the one that
    // has the spectrum.
    Buffers transform(const Buffers &data, const Buffers &scratch) const;

private:
    Buffers (*mRun)(const Buffers &, const Buffers &, int, const float *) = nullptr; // for this processor
    const float *mTable = nullptr;
    int mSize = 0;
};
