// The inner loops that mix buffers with a matrix of gains, in each version for the processor's vector size.
#include "dsp/mix_kernels.h"
#include "dsp/mixmatrix.h"
#include "runtime/os.h"

#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace
{
// A kernel, and the channel counts with which the tests call it.
struct KernelCase
{
    MixKernelIndex kernel;
    int in;
    int out;
    int audibleOutputs; // number of output channels that get a signal; the others get none
};

const KernelCase kKernelCases[] = {
    {kMixMonoToMono, 1, 1, 1}, {kMixMonoToStereo, 1, 2, 2}, {kMixStereoToStereo, 2, 2, 2}, {kMixMonoTo6, 1, 6, 6},
    {kMixStereoTo6, 2, 6, 6},  {kMixQuadTo6, 4, 6, 6},      {kMix6To6Row0, 6, 6, 1},       {kMix6To6Rows01, 6, 6, 2},
    {kMix6To6, 6, 6, 6},       {kMixMonoTo8, 1, 8, 8},      {kMixStereoTo8, 2, 8, 8},      {kMix8To8, 8, 8, 8},
    {kMixAnyToAny, 3, 1, 1},   {kMixAnyToAny, 8, 2, 2},     {kMixAnyToAny, 12, 2, 2},      {kMixAnyToAny, 2, 4, 4},
    {kMixAnyToAny, 7, 5, 5},   {kMixAnyToAny, 1, 12, 12},   {kMixAnyToAny, 32, 32, 32},    {kMixAnyToAny, 32, 1, 1},
};

// Returns the tables of kernels that this processor can run.
std::vector<const MixKernel *> usableTables()
{
    std::vector<const MixKernel *> tables = {gMixKernelsGeneric, gMixKernelsVector};
    if (ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector))
        tables.push_back(gMixKernelsWide);
    return tables;
}

std::vector<float> noise(size_t count, unsigned seed)
{
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> value(-1.0f, 1.0f);
    std::vector<float> samples(count);
    for (float &sample : samples)
        sample = value(random);
    return samples;
}

// Runs a kernel on unaligned buffers, and compares each output sample with the sum of the inputs times their gains.
// Samples before the first frame and after the last one must not change.
void expectSums(const MixKernel *table, const KernelCase &test, const std::vector<float> &matrix, uint32_t frames,
                bool overwrite)
{
    const std::vector<float> in = noise(1 + frames * test.in, 1), oldOutput = noise(1 + frames * test.out + 8, 2);
    std::vector<float> out = oldOutput;
    table[test.kernel](in.data() + 1, out.data() + 1, frames, matrix.data(), test.in, test.out, overwrite);
    for (size_t i = 0; i < out.size(); ++i)
    {
        const size_t frame = (i - 1) / test.out, outChannel = (i - 1) % test.out;
        double expected = oldOutput[i];
        if (i > 0 && frame < frames)
        {
            expected = overwrite ? 0 : expected;
            for (int inChannel = 0; int(outChannel) < test.audibleOutputs && inChannel < test.in; ++inChannel)
                expected +=
                    double(matrix[outChannel * kKernelStride + inChannel]) * in[1 + frame * test.in + inChannel];
        }
        ASSERT_NEAR(out[i], expected, 1e-5) << test.in << " to " << test.out << ", kernel " << test.kernel << ", "
                                            << frames << " frames, sample " << i << (overwrite ? ", set" : ", added");
    }
}
} // namespace

TEST(MixKernels, GiveEachOutputTheSumOfItsInputs)
{
    const std::vector<float> matrix = noise(kKernelSize, 3);
    for (const MixKernel *table : usableTables())
        for (const KernelCase &test : kKernelCases)
            for (const uint32_t frames : {0u, 1u, 7u, 64u})
                for (const bool overwrite : {true, false})
                    expectSums(table, test, matrix, frames, overwrite);
}

TEST(MixKernels, GiveTheSameBitsOnEveryProcessor)
{
    const std::vector<float> matrix = noise(kKernelSize, 4);
    for (const MixKernel *table : usableTables())
        for (const KernelCase &test : kKernelCases)
        {
            const std::vector<float> in = noise(101 * test.in, 5);
            std::vector<float> expected = noise(101 * test.out, 6), out = expected;
            gMixKernelsGeneric[test.kernel](in.data(), expected.data(), 101, matrix.data(), test.in, test.out, false);
            table[test.kernel](in.data(), out.data(), 101, matrix.data(), test.in, test.out, false);
            EXPECT_EQ(expected, out) << test.in << " to " << test.out;
        }
}

TEST(MixKernels, TheDiagonalKernelScalesEachChannelAndCopiesAtAGainOfOne)
{
    for (const MixKernel *table : usableTables())
        for (const int channels : {1, 2, 3, 4, 6, 8, 12, 32})
        {
            std::vector<float> scalingMatrix(kKernelSize), unityMatrix(kKernelSize);
            for (int channel = 0; channel < channels; ++channel)
            {
                scalingMatrix[channel * (kKernelStride + 1)] = 1.0f - 0.03f * channel;
                unityMatrix[channel * (kKernelStride + 1)] = 1.0f;
            }
            const KernelCase test = {kMixDiagonal, channels, channels, channels};
            for (const bool overwrite : {true, false})
                for (const std::vector<float> &matrix : {scalingMatrix, unityMatrix})
                    expectSums(table, test, matrix, 33, overwrite);

            const std::vector<float> in = noise(channels * 9, 7);
            std::vector<float> out(in.size());
            table[kMixDiagonal](in.data(), out.data(), 9, unityMatrix.data(), channels, channels, true);
            EXPECT_EQ(in, out);
        }
}

// Gains below 0.00002 count as 0. The matrix sends a stereo sound to the front speakers, and the left channel also to
// the centre: first with a gain of 0.00001, which must have no effect, and then with 0.0001.
TEST(MixKernels, IgnoreGainsBelowMinus94Decibels)
{
    for (const auto &[kernel, out] : {std::pair{kMixStereoTo6, 6}, {kMixStereoTo8, 8}})
    {
        std::vector<float> matrix(kKernelSize);
        matrix[0] = matrix[kKernelStride + 1] = 1.0f;
        matrix[2 * kKernelStride] = 0.00001f;
        const float in[] = {0.5f, -0.25f};
        std::vector<float> frame(out, 7.0f), expected(out, 0.0f);
        expected[0] = in[0];
        expected[1] = in[1];
        gMixKernels[kernel](in, frame.data(), 1, matrix.data(), 2, out, true);
        EXPECT_EQ(frame, expected);

        matrix[2 * kKernelStride] = expected[2] = 0.0001f;
        expected[2] *= in[0];
        gMixKernels[kernel](in, frame.data(), 1, matrix.data(), 2, out, true);
        EXPECT_EQ(frame, expected);
    }
}
