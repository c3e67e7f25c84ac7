// The Fourier transform that the spectral units share.
#include "effect/fft.h"

#include <cmath>
#include <complex>
#include <gtest/gtest.h>
#include <random>
#include <vector>

// Computes bin `k` of the discrete Fourier transform by its definition, in double precision.
static std::complex<double> spectrumAt(const std::vector<float> &signal, int k)
{
    std::complex<double> sum = 0;
    const int size = int(signal.size());
    // The exponent is positive, so this is the sign convention that realForward() must follow.
    // Reducing n * k modulo the size leaves the angle within one turn, which keeps it exact for
    // large indices: with size 16, n = 5 and k = 7, 35 becomes 3, or 3/16 of a turn. The product
    // needs 64 bits, as it can come near 65536 * 65536.
    for (int n = 0; n < size; ++n)
        sum += double(signal[n]) * std::polar(1.0, 2 * M_PI * ((int64_t(n) * k) % size) / size);
    return sum;
}

TEST(FFT, MatchesTheDefinitionAndCanBeInverted)
{
    std::mt19937 random(7);
    std::uniform_real_distribution<float> noise(-1, 1);
    for (int size = 16; size <= 65536; size *= 2)
    {
        FFT fft;
        ASSERT_EQ(fft.init(size), ZIRK_OK);
        std::vector<float> signal(size);
        for (float &sample : signal)
            sample = noise(random);
        std::vector<ZIRK_COMPLEX> spectrum(size);
        // Up to kMaxSizeOnStack the vector stays empty and the transforms get a null pointer;
        // larger sizes get memory from the caller.
        std::vector<float> workMemory(size > FFT::kMaxSizeOnStack ? FFT::workFloats(size) : 0);
        float *const work = workMemory.empty() ? nullptr : workMemory.data();
        ASSERT_EQ(fft.realForward(signal.data(), spectrum.data(), nullptr, 1, work), ZIRK_OK);

        // Rounding errors grow with the bins of the noise, about as the square root of the size:
        // 3.2e-5 for 16 samples, 2.048e-3 for 65536.
        const double tolerance = 2e-6 * std::sqrt(double(size)) * 4;
        // Each expected bin costs a pass over the whole signal, so checking all of them would take
        // size * size steps.
        for (int check = 0; check < 64; ++check)
        {
            // For size 16 the regular bins are 0, 2, 4 and so on to 14, so bin 0, the middle bin
            // and the upper half are covered at every size.
            const int k = check < 8 ? check * size / 8
                                    : int(random() % size); // eight bins at regular distances, then random ones
            const std::complex<double> expected = spectrumAt(signal, k);
            ASSERT_NEAR(spectrum[k].real, expected.real(), tolerance) << k << " of " << size;
            ASSERT_NEAR(spectrum[k].imag, expected.imag(), tolerance) << k << " of " << size;
        }

        std::vector<float> inverted(size);
        ASSERT_EQ(fft.realInverse(spectrum.data(), inverted.data(), nullptr, 1, work), ZIRK_OK);
        // The inverse doesn't normalise: it returns the signal multiplied by the size.
        for (int n = 0; n < size; ++n)
            ASSERT_NEAR(inverted[n] / float(size), signal[n], 2e-6) << n << " of " << size;

        // halfForward() only returns the first half of the bins, in two arrays. The imaginary part of bin 0 is always
        // 0, so the real part of the middle bin is stored in its place.
        std::vector<float> halfSpectrum(size);
        const FFT::Buffers halfBuffers{halfSpectrum.data(), halfSpectrum.data() + size / 2};
        ASSERT_EQ(fft.halfForward(signal.data(), halfBuffers, work), ZIRK_OK);
        ASSERT_NEAR(halfBuffers.im[0], spectrum[size / 2].real, tolerance);
        for (int k = 0; k < size / 2; ++k)
        {
            ASSERT_NEAR(halfBuffers.re[k], spectrum[k].real, tolerance) << k << " of " << size;
            // Bin 0 is exempt because im[0] holds the middle bin, compared above.
            ASSERT_TRUE(k == 0 || std::abs(halfBuffers.im[k] - spectrum[k].imag) < tolerance) << k << " of " << size;
        }
        ASSERT_EQ(fft.halfInverse(halfBuffers, inverted.data(), work), ZIRK_OK);
        for (int n = 0; n < size; ++n)
            ASSERT_NEAR(inverted[n] / float(size), signal[n], 2e-6) << n << " of " << size;
    }
}

TEST(FFT, TransformsOneChannelWithAWindow)
{
    constexpr int kSize = 32;
    constexpr int kChannels = 3;
    FFT fft;
    ASSERT_EQ(fft.init(kSize), ZIRK_OK);
    // The transform must neither read nor change the other two channels, whose samples are 1e9.
    std::vector<float> frames(kSize * kChannels, 1e9f), signalTimesWindow(kSize), window(kSize);
    for (int n = 0; n < kSize; ++n)
    {
        // The window rises from 0.5 to 1.46875 without repeating a value, so a factor applied to
        // the wrong sample changes the result.
        window[n] = 0.5f + float(n) / kSize;
        frames[n * kChannels] = std::sin(float(n));
        signalTimesWindow[n] = frames[n * kChannels] * window[n];
    }
    ZIRK_COMPLEX spectrum[kSize], expectedSpectrum[kSize];
    ASSERT_EQ(fft.realForward(frames.data(), spectrum, window.data(), kChannels), ZIRK_OK);
    ASSERT_EQ(fft.realForward(signalTimesWindow.data(), expectedSpectrum, nullptr, 1), ZIRK_OK);
    for (int k = 0; k < kSize; ++k)
    {
        // Exact equality requires that the transform multiplies by the window in the same float
        // precision as the loop above.
        EXPECT_EQ(spectrum[k].real, expectedSpectrum[k].real) << k;
        EXPECT_EQ(spectrum[k].imag, expectedSpectrum[k].imag) << k;
    }
    ASSERT_EQ(fft.realInverse(expectedSpectrum, frames.data(), window.data(), kChannels), ZIRK_OK);
    for (int n = 0; n < kSize; ++n)
    {
        // The inverse applies the window to its output, so the sample carries it twice, along with
        // the factor kSize.
        EXPECT_NEAR(frames[n * kChannels], signalTimesWindow[n] * window[n] * kSize, 1e-4) << n;
        EXPECT_EQ(frames[n * kChannels + 1], 1e9f) << n;
    }
}

TEST(FFT, RefusesInvalidSizesAndCalls)
{
    for (int size : {0, -16, 8, 48, 131072})
        EXPECT_EQ(FFT().init(size), ZIRK_ERR_BAD_ARGUMENT) << size;
    FFT fft;
    float sample = 0;
    ZIRK_COMPLEX value;
    // The buffers hold one element each, so the call must return before it touches a whole block.
    EXPECT_EQ(fft.realForward(&sample, &value, nullptr, 1), ZIRK_ERR_NOT_INITIALISED);
    ASSERT_EQ(fft.init(16), ZIRK_OK);
    // A second init() is refused even with the same size.
    EXPECT_EQ(fft.init(16), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(fft.realInverse(&value, &sample, nullptr, 0), ZIRK_ERR_BAD_ARGUMENT);
}
