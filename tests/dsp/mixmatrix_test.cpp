// Mix matrices: how they are stored, the default ones between all channel layouts, and those that follow from the
// host's levels for each speaker.
#include "dsp/dspi.h"
#include "dsp/mixmatrix.h"

#include <cmath>
#include <gtest/gtest.h>
#include <vector>

namespace
{
// Returns the default gains: a row for each output channel, with one gain for each input channel.
std::vector<std::vector<float>> defaultGains(int out, int in, bool raw = false, float gain = 1.0f)
{
    std::vector<float> matrix(kKernelSize);
    EXPECT_EQ(buildDefaultMixMatrix(matrix.data(), raw, out, in, gain), ZIRK_OK);
    std::vector<std::vector<float>> rows(out);
    for (int row = 0; row < out; ++row)
        rows[row].assign(&matrix[row * kKernelStride], &matrix[row * kKernelStride + in]);
    return rows;
}
using Rows = std::vector<std::vector<float>>;

// Returns the gains for a sound with `in` channels if the host sets a level for each of eight speakers. `rows` is the
// number of speakers of the mode. `order` is a ZIRK_CHANNELORDER, or one that only the engine uses: 3 for several mono
// channels, 4 for several stereo pairs.
Rows gainsFromSpeakerLevels(ZIRK_SPEAKERMODE mode, int rows, int in, int order,
                            std::vector<float> speakerLevels = std::vector(8, 1.0f))
{
    std::vector<float> matrix(rows * std::max(in, 1), -1.0f);
    int columns = -1;
    EXPECT_EQ(DSPI::calculateDefaultMixMatrix(mode, in, order, matrix.data(), &columns, speakerLevels[0],
                                              speakerLevels[1], speakerLevels[2], speakerLevels[3], speakerLevels[4],
                                              speakerLevels[5], speakerLevels[6], speakerLevels[7]),
              ZIRK_OK);
    Rows gains;
    for (int row = 0; columns && row < rows; ++row)
        gains.emplace_back(&matrix[row * in], &matrix[row * in] + in);
    return gains;
}
} // namespace

TEST(MixMatrix, IsTheIdentityMatrixUntilMemoryIsAllocated)
{
    const MixMatrix matrix;
    std::vector<float> gains(6, -1.0f);
    int out = 2, in = 2;
    EXPECT_EQ(matrix.get(gains.data(), &out, &in, 3), ZIRK_OK);
    EXPECT_EQ(gains, (std::vector<float>{1, 0, -1, 0, 1, -1}));
    EXPECT_EQ(MixMatrix().set(gains.data(), 2, 2, 0), ZIRK_ERR_BAD_HANDLE);
}

TEST(MixMatrix, KeepsItsSizeIfASmallerOrLargerMatrixIsSet)
{
    MemPool &pool = MemPool::global();
    MixMatrix matrix;
    ASSERT_EQ(matrix.alloc(pool, 2, 3), ZIRK_OK);
    const std::vector<float> source = {1, 2, 3, 4, 5, 6, 7, 8};

    const auto allGains = [&]
    {
        int out = 0, in = 0;
        std::vector<float> gains(6);
        EXPECT_EQ(matrix.get(gains.data(), &out, &in, 0), ZIRK_OK);
        EXPECT_EQ(std::pair(out, in), std::pair(2, 3));
        return gains;
    };
    EXPECT_EQ(matrix.set(source.data(), 2, 2, 0), ZIRK_OK);
    EXPECT_EQ(allGains(), (std::vector<float>{1, 2, 0, 3, 4, 0}));
    EXPECT_EQ(matrix.set(source.data(), 1, 4, 0), ZIRK_OK);
    EXPECT_EQ(allGains(), (std::vector<float>{1, 2, 3, 0, 0, 0}));
    EXPECT_EQ(matrix.set(source.data(), 2, 3, 4), ZIRK_OK);
    EXPECT_EQ(allGains(), (std::vector<float>{1, 2, 3, 5, 6, 7}));

    MixMatrix copy;
    EXPECT_EQ(copy.copy(pool, matrix), ZIRK_OK);
    EXPECT_EQ(copy.at(1, 2), 7.0f);
    EXPECT_EQ(copy.copy(pool, MixMatrix()), ZIRK_OK);
    EXPECT_EQ(copy.mData, nullptr);

    int out = 33, in = 1;
    std::vector<float> gains(64);
    EXPECT_EQ(matrix.get(gains.data(), &out, &in, 0), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(matrix.get(nullptr, nullptr, nullptr, 0), ZIRK_ERR_BAD_ARGUMENT);
    matrix.release(pool);
}

TEST(DefaultMixMatrix, MixesChannelsOfMissingSpeakersIntoTheOthers)
{
    // h: the gain for half of the power. b: the gain of a back channel in stereo. fifth, seventh: the gains for 1/5 and
    // 1/7 of the power, when five or seven channels are mixed to mono.
    const float h = 0.7071f, b = 0.596f, fifth = 0.4472136f, seventh = 0.37796447f;
    EXPECT_EQ(defaultGains(2, 1), (Rows{{h}, {h}}));
    EXPECT_EQ(defaultGains(1, 2), (Rows{{0.70710677f, 0.70710677f}}));
    EXPECT_EQ(defaultGains(1, 6), (Rows{{fifth, fifth, fifth, 0, fifth, fifth}}));
    EXPECT_EQ(defaultGains(1, 8), (Rows{{seventh, seventh, seventh, 0, seventh, seventh, seventh, seventh}}));
    EXPECT_EQ(defaultGains(2, 6), (Rows{{1, 0, h, 0, h, 0}, {0, 1, h, 0, 0, h}}));
    EXPECT_EQ(defaultGains(2, 8), (Rows{{1, 0, h, 0, h, 0, b, 0}, {0, 1, h, 0, 0, h, 0, b}}));
    // A sound with five channels has no low-frequency channel: its fourth channel is the left surround.
    EXPECT_EQ(
        defaultGains(6, 5),
        (Rows{{1, 0, 0, 0, 0}, {0, 1, 0, 0, 0}, {0, 0, 1, 0, 0}, {0, 0, 0, 0, 0}, {0, 0, 0, 1, 0}, {0, 0, 0, 0, 1}}));
    // The last four of twelve channels are height channels, which go to the speakers below them. Other sounds with more
    // than eight channels alternate between left and right.
    EXPECT_EQ(defaultGains(2, 12), (Rows{{1, 0, h, 0, h, 0, b, 0, 1, 0, b, 0}, {0, 1, h, 0, 0, h, 0, b, 0, 1, 0, b}}));
    EXPECT_EQ(defaultGains(8, 12)[6], (std::vector<float>{0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 1, 0}));
    EXPECT_EQ(defaultGains(1, 12)[0][8], seventh);
    EXPECT_EQ(defaultGains(2, 10), (Rows{{1, 0, 1, 0, 1, 0, 1, 0, 1, 0}, {0, 1, 0, 1, 0, 1, 0, 1, 0, 1}}));
}

TEST(DefaultMixMatrix, ChannelsKeepTheirOrderIfTheyAreRawOrTheCountsAreEqual)
{
    EXPECT_EQ(defaultGains(3, 3, false, 0.5f), (Rows{{0.5f, 0, 0}, {0, 0.5f, 0}, {0, 0, 0.5f}}));
    EXPECT_EQ(defaultGains(3, 2, true), (Rows{{1, 0}, {0, 1}, {0, 0}}));
    EXPECT_EQ(defaultGains(1, 3, true), (Rows{{1, 0, 0}}));
}

TEST(SpeakerLevels, ScaleEachChannelOnTheSpeakersOfItsSide)
{
    // The power of one side: 1 from the front speaker, 1/2 from the centre, 1/4 from the surround speaker.
    const float sideGain = std::sqrt(1.75f);
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_STEREO, 2, 1, 0), (Rows{{sideGain}, {sideGain}}));
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_QUAD, 4, 1, 0), (Rows{{2}, {2}, {1}, {1}}));
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_STEREO, 2, 8, 0),
              (Rows{{1, 0, 0.5f, 0.5f, 0.5f, 0, 0.75f, 0}, {0, 1, 0.5f, 0.5f, 0, 0.5f, 0, 0.75f}}));
    // A mono speaker gets both sides of a quad sound.
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_MONO, 1, 4, 0), (Rows{{1, 1, 0.5f, 0.5f}}));
    // The level of a single speaker has the mean power of the levels for left and right: (1 * 1 + 7 * 7) / 2 = 5 * 5.
    // So a sound that is panned to the right is still heard.
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_MONO, 1, 1, 0, {1, 7, 0, 9, 0, 0, 9, 9}), (Rows{{5}}));

    const std::vector<float> speakerLevels = {1, 2, 3, 4, 5, 6, 7, 8};
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_7POINT1, 8, 6, 0, speakerLevels), (Rows{{1, 0, 0, 0, 0, 0},
                                                                                              {0, 2, 0, 0, 0, 0},
                                                                                              {0, 0, 3, 0, 0, 0},
                                                                                              {0, 0, 0, 4, 0, 0},
                                                                                              {0, 0, 0, 0, 5, 0},
                                                                                              {0, 0, 0, 0, 0, 6},
                                                                                              {3.5f, 0, 0, 0, 3.5f, 0},
                                                                                              {0, 4, 0, 0, 0, 4}}));
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_SURROUND, 5, 8, 0, speakerLevels),
              (Rows{{1, 0, 0, 0, 0, 0, 3.5f, 0},
                    {0, 2, 0, 0, 0, 0, 0, 4},
                    {0, 0, 3, 0, 0, 0, 0, 0},
                    {0, 0, 0, 0, 5, 0, 3.5f, 0},
                    {0, 0, 0, 0, 0, 6, 0, 4}}));
}

TEST(SpeakerLevels, ApplyToTheSpeakersThatFitTheChannelsOfTheSound)
{
    const std::vector<float> speakerLevels = {1, 2, 3, 4, 5, 6, 7, 8};
    const float centreGain = 0.707f * 3;
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_STEREO, 2, 3, 3, speakerLevels),
              (Rows{{centreGain, centreGain, centreGain}, {centreGain, centreGain, centreGain}}));
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_5POINT1, 6, 2, 3, speakerLevels),
              (Rows{{0, 0}, {0, 0}, {3, 3}, {0, 0}, {0, 0}, {0, 0}}));
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_STEREO, 2, 3, 4, speakerLevels), (Rows{{1, 0, 1}, {0, 2, 0}}));
    EXPECT_EQ(
        gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_QUAD, 4, 9, 0, speakerLevels),
        (Rows{{1, 0, 1, 0, 1, 0, 1, 0, 1}, {0, 2, 0, 2, 0, 2, 0, 2, 0}, Rows::value_type(9), Rows::value_type(9)}));

    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_STEREO, 2, 3, 0, speakerLevels),
              (Rows{{1, 0, 1.5f}, {0, 2, 1.5f}}));
    // Sounds with five or seven channels have no low-frequency channel.
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_STEREO, 2, 5, 0, speakerLevels),
              (Rows{{1, 0, 1.5f, 2.5f, 0}, {0, 2, 1.5f, 0, 3}}));
    EXPECT_EQ(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_SURROUND, 5, 7, 0, speakerLevels), (Rows{{1, 0, 0, 0, 0, 3.5f, 0},
                                                                                               {0, 2, 0, 0, 0, 0, 4},
                                                                                               {0, 0, 3, 0, 0, 0, 0},
                                                                                               {0, 0, 0, 5, 0, 3.5f, 0},
                                                                                               {0, 0, 0, 0, 6, 0, 4}}));
    EXPECT_TRUE(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_STEREO, 2, 0, 0).empty());
    EXPECT_TRUE(gainsFromSpeakerLevels(ZIRK_SPEAKERMODE_RAW, 2, 2, 0).empty());
}
