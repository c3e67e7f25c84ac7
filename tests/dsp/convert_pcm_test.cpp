// Conversion between floats and integer samples, and the reordering of channels into the engine's speaker order.
#include "core/speakers.h"
#include "dsp/mix_kernels.h"

#include <gtest/gtest.h>
#include <limits>
#include <vector>

namespace
{
// Converts a sample to an integer format, and returns the stored integer with its sign.
int32_t convertToInteger(float sample, ZIRK_SOUND_FORMAT format)
{
    int32_t stored = 0;
    EXPECT_EQ(convertPCM(&stored, &sample, format, ZIRK_SOUND_FORMAT_PCMFLOAT, 1, 1, 1, true, 1.0f), ZIRK_OK);
    // The enum values of PCM8 to PCM32 are their numbers of bytes.
    const int unusedBits = format == ZIRK_SOUND_FORMAT_PCM32 ? 0 : 32 - 8 * format;
    return int32_t(uint32_t(stored) << unusedBits) >> unusedBits;
}
} // namespace

TEST(ConvertPCM, TruncatesFractionsAndClipsInsteadOfWrapping)
{
    const float nan = std::numeric_limits<float>::quiet_NaN(), infinity = std::numeric_limits<float>::infinity();
    struct
    {
        ZIRK_SOUND_FORMAT format;
        float sample;
        int32_t expected;
    } const cases[] = {
        {ZIRK_SOUND_FORMAT_PCM8, 0.5f, 64},
        {ZIRK_SOUND_FORMAT_PCM8, -1.0f, -128},
        {ZIRK_SOUND_FORMAT_PCM8, 1.0f, 127},
        {ZIRK_SOUND_FORMAT_PCM16, 1.0f, 32767},
        {ZIRK_SOUND_FORMAT_PCM16, -1.0f, -32768},
        {ZIRK_SOUND_FORMAT_PCM16, 0.99999f, 32767},
        {ZIRK_SOUND_FORMAT_PCM16, -0.00001f, 0},
        {ZIRK_SOUND_FORMAT_PCM16, 0.5f, 16384},
        {ZIRK_SOUND_FORMAT_PCM16, -300.0f, -32768},
        {ZIRK_SOUND_FORMAT_PCM16, nan, 0},
        {ZIRK_SOUND_FORMAT_PCM24, 1.0f, 8388607},
        {ZIRK_SOUND_FORMAT_PCM24, -0.5f, -4194304},
        {ZIRK_SOUND_FORMAT_PCM32, 1.0f, INT32_MAX},
        {ZIRK_SOUND_FORMAT_PCM32, -1.0f, -INT32_MAX},
        {ZIRK_SOUND_FORMAT_PCM32, infinity, INT32_MAX},
        {ZIRK_SOUND_FORMAT_PCM32, nan, 0},
    };
    for (const auto &each : cases)
        EXPECT_EQ(convertToInteger(each.sample, each.format), each.expected)
            << "format " << each.format << ", " << each.sample;
}

TEST(ConvertPCM, ReadsSignedIntegersAsFloats)
{
    const uint8_t samples24Bit[] = {0xFF, 0xFF, 0x7F, 0x00, 0x00, 0x80}; // the largest and the smallest value
    float samples[2];
    convertPCM(samples, samples24Bit, ZIRK_SOUND_FORMAT_PCMFLOAT, ZIRK_SOUND_FORMAT_PCM24, 2, 1, 1, false, 1.0f);
    EXPECT_EQ(samples[0], 8388607.0f / 8388608.0f);
    EXPECT_EQ(samples[1], -1.0f);

    const int8_t signedBytes[] = {-128, 64};
    convertPCM(samples, signedBytes, ZIRK_SOUND_FORMAT_PCMFLOAT, ZIRK_SOUND_FORMAT_PCM8, 2, 1, 1, false, 0.5f);
    EXPECT_EQ(samples[0], -0.5f);
    EXPECT_EQ(samples[1], 0.25f);
}

TEST(ConvertPCM, ConvertsOneChannelOfSeveral)
{
    const float stereo[] = {1, 0.25f, 1, 0.5f, 1, -0.25f};
    int16_t right[3];
    convertPCM(right, stereo + 1, ZIRK_SOUND_FORMAT_PCM16, ZIRK_SOUND_FORMAT_PCMFLOAT, 3, 1, 2, true, 1.0f);
    EXPECT_EQ(std::vector(right, right + 3), (std::vector<int16_t>{8192, 16384, -8192}));
}

TEST(ConvertPCM, ClipsFloatsOnlyIfClipIsSet)
{
    const float in[] = {0.75f, -0.75f};
    float out[2];
    for (const bool clip : {true, false})
    {
        convertPCM(out, in, ZIRK_SOUND_FORMAT_PCMFLOAT, ZIRK_SOUND_FORMAT_PCMFLOAT, 2, 1, 1, clip, 2.0f);
        EXPECT_EQ(out[0], clip ? 1.0f : 1.5f);
        EXPECT_EQ(out[1], clip ? -1.0f : -1.5f);
    }
}

TEST(ConvertPCM, RefusesToConvertBetweenIntegerFormats)
{
    const int16_t in = 5;
    int32_t out = 77;
    EXPECT_EQ(convertPCM(&out, &in, ZIRK_SOUND_FORMAT_PCM32, ZIRK_SOUND_FORMAT_PCM16, 1, 1, 1, true, 1.0f),
              ZIRK_ERR_DSP_WRONG_FORMAT);
    EXPECT_EQ(out, 77);
}

TEST(RemapChannelOrder, PutsChannelsIntoTheEnginesOrder)
{
    struct
    {
        // A ZIRK_CHANNELORDER (0: default, 1: WAV, 5: centre last), or an order that only the engine uses.
        uint32_t order;
        std::vector<float> frame;
        std::vector<float> expected;
    } const cases[] = {
        {1, {0, 1, 2, 3, 4, 5, 6, 7}, {0, 1, 2, 3, 6, 7, 4, 5}},
        {5, {0, 1, 2, 3, 4, 5, 6, 7}, {0, 1, 4, 5, 2, 3, 6, 7}},
        {5, {0, 1, 2, 3, 4, 5}, {0, 1, 4, 5, 2, 3}},
        {1, {0, 1, 2, 3, 4, 5}, {0, 1, 2, 3, 4, 5}},
        {1, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, {0, 1, 2, 3, 6, 7, 4, 5, 8, 9, 10, 11}},
        {kOrderCentreSecond, {0, 2, 1, 4, 5, 3}, {0, 1, 2, 3, 4, 5}},
        {kOrderBackCentre, {0, 1, 2, 3, 10, 5, 6}, {0, 1, 2, 5, 6, 7.071f, 7.071f}}, // 10 goes to both back speakers
        {0, {0, 1, 2, 3, 4, 5, 6, 7}, {0, 1, 2, 3, 4, 5, 6, 7}},
    };
    for (const auto &each : cases)
    {
        std::vector<float> frames = each.frame;
        frames.insert(frames.end(), each.frame.begin(), each.frame.end());
        remapChannelOrder(frames.data(), 2, int(each.frame.size()), each.order);
        for (size_t i = 0; i < frames.size(); ++i)
            EXPECT_FLOAT_EQ(frames[i], each.expected[i % each.expected.size()])
                << "order " << each.order << ", sample " << i;
    }
}
