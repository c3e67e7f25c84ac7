// Panning: the gain of each source channel in each speaker for a direction and an extent, and the distance rolloffs.
#include "dsp/pan.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numeric>
#include <vector>

namespace
{
Pan layoutOf(ZIRK_SPEAKERMODE mode)
{
    Pan layout;
    EXPECT_EQ(layout.init(speakerConfiguration(mode).kinds, speakerConfiguration(mode).angles), ZIRK_OK);
    return layout;
}

// Returns the gain of a mono source on each speaker. `direction` and `extent` are in degrees.
std::vector<float> gainsOfMonoSource(const Pan &layout, float direction, float extent)
{
    std::vector<float> gains(layout.channels());
    layout.sumMonoToSurround(1, gains.data(), direction, extent, 0, 1);
    return gains;
}

float power(const std::vector<float> &gains)
{
    return std::inner_product(gains.begin(), gains.end(), gains.begin(), 0.0f);
}

// A row for each speaker, a column for each source channel.
struct Matrix
{
    float at[12][12] = {};
    // Expects `gain(row, column)` in each cell of the first rows and columns.
    void expect(int rows, int columns, auto gain, const char *name) const
    {
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column)
                EXPECT_NEAR(at[row][column], gain(row, column), 2e-6) << name << ": " << row << " from " << column;
    }
};

const auto identity = [](int row, int column) { return row == column ? 1.0f : 0.0f; };

// The modes with speakers around the listener.
constexpr ZIRK_SPEAKERMODE kSurroundModes[] = {ZIRK_SPEAKERMODE_QUAD, ZIRK_SPEAKERMODE_SURROUND,
                                               ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKERMODE_7POINT1,
                                               ZIRK_SPEAKERMODE_7POINT1POINT4};
} // namespace

TEST(Pan, AMonoSourceInTheDirectionOfASpeakerPlaysOnlyOnThatSpeaker)
{
    for (ZIRK_SPEAKERMODE mode : kSurroundModes)
    {
        const Pan layout = layoutOf(mode);
        const SpeakerConfiguration &configuration = speakerConfiguration(mode);
        for (int speaker = 0; speaker < layout.channels(); ++speaker)
        {
            if (configuration.kinds[speaker] != ChannelKind::Positioned)
                continue;
            const std::vector<float> gains = gainsOfMonoSource(layout, configuration.angles[speaker], 0);
            for (int channel = 0; channel < layout.channels(); ++channel)
                EXPECT_NEAR(gains[channel], channel == speaker, 1e-5) << "mode " << mode << " speaker " << speaker;
        }
    }
}

// For every direction and extent the total power is 1, and no gain jumps from one direction to the next.
TEST(Pan, AMonoSourceKeepsItsPowerAndMovesSmoothly)
{
    for (ZIRK_SPEAKERMODE mode : kSurroundModes)
    {
        const Pan layout = layoutOf(mode);
        for (float extent : {0.0f, 1.0f, 45.0f, 180.0f, 300.0f, 359.0f, 360.0f})
        {
            std::vector<float> previousGains = gainsOfMonoSource(layout, -180, extent);
            for (float direction = -179; direction <= 180; direction += 1)
            {
                const std::vector<float> gains = gainsOfMonoSource(layout, direction, extent);
                ASSERT_NEAR(power(gains), 1, 1e-4) << "mode " << mode << " " << direction << " over " << extent;
                for (size_t i = 0; i < gains.size(); ++i)
                    ASSERT_NEAR(gains[i], previousGains[i], 0.06)
                        << "mode " << mode << " " << direction << " over " << extent;
                previousGains = gains;
            }
        }
    }
}

TEST(Pan, TwoFrontSpeakersPlaySoundsFromAllDirections)
{
    const float halfPower = std::sqrt(0.5f);
    const ChannelKind kinds[] = {ChannelKind::Positioned, ChannelKind::Positioned};
    const float angles[] = {-30, 30};
    Pan layout;
    ASSERT_EQ(layout.init(kinds, angles), ZIRK_OK);
    struct
    {
        float direction, extent, left, right;
    } cases[] = {{0, 0, halfPower, halfPower},   {60, 0, 0, 1},  {-80, 0, 1, 0},
                 {180, 0, halfPower, halfPower}, {60, 20, 0, 1}, {-60, 20, 1, 0},
                 {0, 360, halfPower, halfPower}, {90, 0, 0, 1}};
    for (const auto &each : cases)
    {
        const std::vector<float> gains = gainsOfMonoSource(layout, each.direction, each.extent);
        EXPECT_NEAR(gains[0], each.left, 1e-5) << each.direction << " over " << each.extent;
        EXPECT_NEAR(gains[1], each.right, 1e-5) << each.direction << " over " << each.extent;
    }
}

TEST(Pan, TwoSpeakersAtTheSameAngleAreRefused)
{
    const ChannelKind kinds[] = {ChannelKind::Positioned, ChannelKind::Positioned};
    const float angles[] = {90, -270};
    Pan layout;
    EXPECT_EQ(layout.init(kinds, angles), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(layout.channels(), 0);
}

TEST(Pan, AStereoLayoutPansBetweenLeftAndRight)
{
    const float halfPower = std::sqrt(0.5f);
    const Pan stereo = layoutOf(ZIRK_SPEAKERMODE_STEREO);
    struct
    {
        float direction, extent, left, right;
    } cases[] = {{90, 0, 0, 1},
                 {-90, 0, 1, 0},
                 {0, 0, halfPower, halfPower},
                 {180, 0, halfPower, halfPower},
                 {90, 360, halfPower, halfPower}};
    for (const auto &each : cases)
    {
        const std::vector<float> gains = gainsOfMonoSource(stereo, each.direction, each.extent);
        EXPECT_NEAR(gains[0], each.left, 1e-3) << each.direction << " over " << each.extent;
        EXPECT_NEAR(gains[1], each.right, 1e-3) << each.direction << " over " << each.extent;
    }

    // `position` is from -100 (left) to 100 (right).
    struct
    {
        float position, left, right;
    } balances[] = {{0, 1, 1}, {-100, 1.4142135f, 0}, {100, 0, 1.4142135f}};
    for (const auto &each : balances)
    {
        Matrix matrix;
        stereo.sumStereo(12, matrix.at[0], each.position, 0, 1);
        matrix.expect(
            2, 2, [&](int row, int column) { return row != column ? 0
                                                    : row == 0    ? each.left
                                                                  : each.right; },
            "balance");
    }
}

TEST(Pan, AnExtentOf360DegreesKeepsEachChannelOnItsSpeaker)
{
    for (ZIRK_SPEAKERMODE mode : kSurroundModes)
    {
        const Pan layout = layoutOf(mode);
        const int surroundChannels = std::min(layout.channels(), 8); // without the height speakers
        Matrix matrix;
        Pan::sumSurround(layout, layout, 12, matrix.at[0], 0, 0, 360, 0, 1, 1);
        matrix.expect(surroundChannels, surroundChannels, identity, "full circle");
    }
}

// With four speakers a rotation of 90 degrees moves each channel to the next speaker, clockwise.
TEST(Pan, ARotationMovesEachChannelToTheNextSpeaker)
{
    const Pan quad = layoutOf(ZIRK_SPEAKERMODE_QUAD);
    // Front left to front right, front right to back right, back left to front left, back right to back left.
    const int nextSpeaker[] = {1, 3, 0, 2};
    Matrix matrix;
    Pan::sumSurround(quad, quad, 12, matrix.at[0], 0, 0, 360, 90, 0, 1);
    matrix.expect(
        4, 4, [&](int row, int column) { return nextSpeaker[column] == row ? 1.0f : 0.0f; }, "quarter turn");
}

TEST(Pan, EachChannelOfAStereoSourceIsSpreadOverItsSideOfTheListener)
{
    const Pan quad = layoutOf(ZIRK_SPEAKERMODE_QUAD);
    for (float rotation : {0.0f, 90.0f, -90.0f, 135.0f, 180.0f})
    {
        Matrix matrix;
        quad.sumStereoToSurround(12, matrix.at[0], 0, 360, rotation, 0, 1);
        for (int column = 0; column < 2; ++column)
        {
            float channelPower = 0;
            for (int row = 0; row < 4; ++row)
                channelPower += matrix.at[row][column] * matrix.at[row][column];
            EXPECT_NEAR(channelPower, 1, 1e-4) << "rotation " << rotation;
        }
    }
    // A rotation of 180 degrees swaps the sides.
    for (float rotation : {0.0f, 180.0f})
    {
        const int louderChannel = rotation == 180 ? 1 : 0;
        Matrix matrix;
        quad.sumStereoToSurround(12, matrix.at[0], 0, 360, rotation, 0, 1);
        EXPECT_GT(matrix.at[0][louderChannel], matrix.at[0][1 - louderChannel] + 0.5f) << "rotation " << rotation;
    }
}

TEST(Pan, DefaultMatricesConvertBetweenLayouts)
{
    const Pan mono = layoutOf(ZIRK_SPEAKERMODE_MONO);
    const Pan stereo = layoutOf(ZIRK_SPEAKERMODE_STEREO);
    const Pan surround = layoutOf(ZIRK_SPEAKERMODE_5POINT1);
    struct
    {
        const char *name;
        const Pan &source, &target;
        int rows, columns;
        float (*gain)(int row, int column);
    } cases[] = {
        {"same", surround, surround, 6, 6, identity},
        {"mono to 5.1", mono, surround, 6, 1, [](int row, int) { return row == 3 ? 0 : 1 / std::sqrt(5.0f); }},
        {"stereo to 5.1", stereo, surround, 6, 2, identity},
        {"mono to stereo", mono, stereo, 2, 1, [](int, int) { return std::sqrt(0.5f); }},
        {"stereo to mono", stereo, mono, 1, 2, [](int, int) { return std::sqrt(0.5f); }},
    };
    for (const auto &each : cases)
    {
        Matrix matrix;
        Pan::getDefaultMatrix(each.source, each.target, 12, matrix.at[0], 1);
        matrix.expect(each.rows, each.columns, each.gain, each.name);
    }

    Matrix downmix;
    Pan::getDefaultMatrix(surround, stereo, 12, downmix.at[0], 1);
    // The right speaker gets the same gains as the left one, with the sides of the 5.1 sound swapped.
    const int mirroredChannel[] = {1, 0, 2, 3, 5, 4};
    for (int column = 0; column < 6; ++column)
        EXPECT_NEAR(downmix.at[0][column], downmix.at[1][mirroredChannel[column]], 1e-5)
            << "5.1 to stereo from " << column;
    EXPECT_GT(downmix.at[0][0], downmix.at[0][2]);
    EXPECT_NEAR(downmix.at[0][1], 0, 1e-5);
}

TEST(Pan, WithoutHeightSpeakersTheSpeakersBelowPlayTheHeightChannels)
{
    const Pan source = layoutOf(ZIRK_SPEAKERMODE_7POINT1POINT4);
    const int channelBelow[] = {0, 1, 6, 7}; // for the channels 8 to 11
    for (ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_MONO, ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_7POINT1})
    {
        Matrix matrix;
        Pan::getDefaultMatrix(source, layoutOf(mode), 12, matrix.at[0], 1);
        for (int i = 0; i < 4; ++i)
            for (const auto &row : matrix.at)
                EXPECT_EQ(row[8 + i], row[channelBelow[i]]) << "mode " << mode << ", channel " << 8 + i;
    }
}

TEST(Pan, TheGainFallsWithTheDistance)
{
    const float inf = INFINITY;
    struct
    {
        int mode;
        float distance, minDistance, maxDistance, rolloffScale, gain;
    } cases[] = {
        {Pan::LinearSquared, 5, 0, 10, 1, 0.25f},
        {Pan::LinearSquared, 10, 0, 10, 1, 0},
        {Pan::Linear, 7.5f, 5, 10, 1, 0.5f},
        {Pan::Linear, 7.5f, 5, 10, 2, 0},
        {Pan::Inverse, 4, 1, 10, 1, 0.25f},
        {Pan::Inverse, 100, 1, 10, 1, 0.1f},
        {Pan::InverseTapered, 2, 1, 101, 1, 0.5f},
        {Pan::InverseTapered, 100, 1, 100, 1, 0},
        {Pan::Custom, 50, 1, 10, 1, 1},
        {Pan::Inverse, 50, 1, 10, 0, 1},
        {Pan::Inverse, 0.5f, 1, 10, 1, 1},
        {Pan::Inverse, 5, 0, 0, 1, 0}, // must not be 0 / 0
        {Pan::Linear, inf, 1, 10, 1, 0},
    };
    for (const auto &each : cases)
    {
        float gain = -1;
        EXPECT_EQ(Pan::calculateRolloff(each.mode, &gain, each.distance, each.minDistance, each.maxDistance,
                                        each.rolloffScale),
                  ZIRK_OK);
        EXPECT_NEAR(gain, each.gain, 1e-5) << "mode " << each.mode << " at " << each.distance;
    }
}
