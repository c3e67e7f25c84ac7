// The inner loops of the resampler: each interpolation method, in each version for the processor's vector size.
#include "codec/codec.h"
#include "dsp/mix_kernels.h"
#include "dsp/resample_kernels.h"
#include "runtime/os.h"

#include <cmath>
#include <gtest/gtest.h>
#include <vector>

namespace
{
constexpr int kFrames = 64;
constexpr uint64_t kWholeFrame = uint64_t(1) << 32; // one frame: positions have 32 fractional bits

// Returns the value of the test signal: in each channel a polynomial of the time, which stays between -1 and 1.
double polynomial(double frame, int channel, int degree)
{
    const double t = frame / kFrames;
    double value = 0.1 * (channel + 1);
    for (int power = 1; power <= degree; ++power)
        value += (power % 2 ? 0.15 : -0.12) * std::pow(t, power);
    return value;
}

// Returns all frames of the test signal in the given format.
std::vector<uint8_t> makeSamples(ZIRK_SOUND_FORMAT format, int channels, int degree)
{
    std::vector<float> values(kFrames * channels);
    for (int i = 0; i < int(values.size()); ++i)
        values[i] = float(polynomial(i / channels, i % channels, degree));
    // The memory has exactly the size of the samples, so that sanitizers find any access outside.
    std::vector<uint8_t> bytes(values.size() * bytesPerSample(format));
    convertPCM(bytes.data(), values.data(), format, ZIRK_SOUND_FORMAT_PCMFLOAT, values.size(), 1, 1, false, 1.0f);
    return bytes;
}

// Resamples the test signal with the kernel for these arguments. Advances `position`.
std::vector<float> resample(int method, ZIRK_SOUND_FORMAT format, int channels, int degree, uint64_t &position,
                            uint64_t step, uint32_t frames)
{
    std::vector<float> out(frames * channels + 1, 99.0f);
    chooseResampling(method, position, step)
        .run(out.data(), frames, makeSamples(format, channels, degree).data(), format, &position, step, channels);
    EXPECT_EQ(out.back(), 99.0f) << "wrote past the last frame";
    out.pop_back();
    return out;
}

// Returns how many samples this processor can calculate together, in one vector.
std::vector<int> supportedLaneCounts()
{
    return ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector) ? std::vector{1, 4, 8} : std::vector{1, 4};
}

// These tests run once for each vector size.
struct ResampleKernelsOfEachVectorSize : testing::TestWithParam<int>
{
    void SetUp() override { gResampleLanes = GetParam(); }
};
} // namespace

INSTANTIATE_TEST_SUITE_P(ResampleKernels, ResampleKernelsOfEachVectorSize, testing::ValuesIn(supportedLaneCounts()));

// Linear interpolation is exact for lines, the cubic one for parabolas, and the spline for polynomials of the fourth
// degree. So the expected value is the signal itself.
TEST_P(ResampleKernelsOfEachVectorSize, InterpolateExactlyBetweenTheSamplesOfAPolynomial)
{
    const struct
    {
        int method;
        int degree;
    } methods[] = {{kResampleLinear, 1}, {0, 1}, {kResampleCubic, 2}, {kResampleSpline, 4}}; // 0 also means linear
    const struct
    {
        ZIRK_SOUND_FORMAT format;
        double tolerance; // a few steps of the format, or the rounding errors of floats if these are larger
    } formats[] = {{ZIRK_SOUND_FORMAT_PCM8, 0.02},
                   {ZIRK_SOUND_FORMAT_PCM16, 1e-4},
                   {ZIRK_SOUND_FORMAT_PCM24, 1e-6},
                   {ZIRK_SOUND_FORMAT_PCM32, 1e-6},
                   {ZIRK_SOUND_FORMAT_PCMFLOAT, 1e-6}};
    const uint64_t steps[] = {kWholeFrame * 3 / 4, kWholeFrame + kWholeFrame / 7, kWholeFrame * 2,
                              -(kWholeFrame * 2 / 3)};
    for (const auto &method : methods)
        for (const auto &format : formats)
            for (const int channels : {1, 2, 3, 4, 6, 8})
                for (const uint64_t step : steps)
                {
                    const uint64_t start = (step >> 63 ? 40 : 2) * kWholeFrame + kWholeFrame / 3;
                    uint64_t position = start;
                    const std::vector<float> out =
                        resample(method.method, format.format, channels, method.degree, position, step, 21);
                    EXPECT_EQ(position, start + 21 * step);
                    for (int i = 0; i < int(out.size()); ++i)
                    {
                        const double frame = double(start + i / channels * step) / kWholeFrame;
                        ASSERT_NEAR(out[i], polynomial(frame, i % channels, method.degree), format.tolerance)
                            << "method " << method.method << ", format " << format.format << ", " << channels
                            << " channels, step " << double(int64_t(step)) / kWholeFrame << ", sample " << i;
                    }
                }
}

TEST_P(ResampleKernelsOfEachVectorSize, ReturnTheSamplesThemselvesAtPositionsWithoutAFraction)
{
    for (const int method : {kResampleNone, kResampleLinear, kResampleCubic, kResampleSpline})
        for (const uint64_t step : {kWholeFrame, kWholeFrame * 3, -kWholeFrame})
        {
            uint64_t position = 30 * kWholeFrame;
            const std::vector<float> out = resample(method, ZIRK_SOUND_FORMAT_PCM16, 2, 1, position, step, 9);
            for (int i = 0; i < 18; ++i)
            {
                const double value = polynomial(30 + int64_t(step) / int64_t(kWholeFrame) * (i / 2), i % 2, 1);
                ASSERT_EQ(out[i], std::trunc(float(value) * 32768.0f) / 32768.0f) << "method " << method;
            }
        }
}

TEST(ResampleKernels, GiveTheSameBitsForEachVectorSize)
{
    const uint64_t start = 2 * kWholeFrame + 12345;
    for (const int method : {kResampleLinear, kResampleCubic, kResampleSpline})
        for (const ZIRK_SOUND_FORMAT format :
             {ZIRK_SOUND_FORMAT_PCM8, ZIRK_SOUND_FORMAT_PCM16, ZIRK_SOUND_FORMAT_PCMFLOAT})
            for (const int channels : {1, 2})
                for (const uint64_t step :
                     {kWholeFrame / 9, uint64_t(3946001234), kWholeFrame - 1, kWholeFrame + 1, kWholeFrame * 7 / 4})
                {
                    const int framesAfterPosition = chooseResampling(method, start, step).framesAfter;
                    // Enough frames for the kernel to read up to the last sample.
                    const uint64_t frames = framesToCover((kFrames - framesAfterPosition) * kWholeFrame - start, step);
                    std::vector<float> resultOfOneLane;
                    for (const int laneCount : supportedLaneCounts())
                    {
                        gResampleLanes = laneCount;
                        uint64_t position = start;
                        const std::vector<float> out =
                            resample(method, format, channels, 4, position, step, uint32_t(frames));
                        if (laneCount == 1)
                            resultOfOneLane = out;
                        EXPECT_EQ(out, resultOfOneLane)
                            << laneCount << " lanes, method " << method << ", format " << format << ", " << channels
                            << " channels, step " << double(step) / kWholeFrame;
                    }
                }
}

TEST(ResampleKernels, CountTheOutputFramesUntilThePositionHasAdvancedByADistance)
{
    EXPECT_EQ(framesToCover(0, kWholeFrame), 0u);
    EXPECT_EQ(framesToCover(-5, kWholeFrame), 0u);
    EXPECT_EQ(framesToCover(1, kWholeFrame), 1u);
    EXPECT_EQ(framesToCover(10 * kWholeFrame, kWholeFrame), 10u);
    EXPECT_EQ(framesToCover(10 * kWholeFrame + 1, kWholeFrame), 11u);
    EXPECT_EQ(framesToCover(INT64_MAX, UINT64_MAX), 1u);
    EXPECT_EQ(framesToCover(1, 0), UINT64_MAX); // a speed of 0: the end is never reached
}
