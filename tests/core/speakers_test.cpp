// The positions of the speakers in each speaker mode, and the channel masks.
#include "core/speakers.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <vector>

// Returns the numbers of the speakers to which 3D sounds are panned, in clockwise order.
static std::vector<int> speakersClockwise(const SpeakerPositions &positions)
{
    std::vector<int> speakers;
    for (const SpeakerPosition *speaker : positions.sorted())
        speakers.push_back(speaker->speaker);
    return speakers;
}

TEST(SpeakerPositions, AreSortedClockwiseWithoutTheLowFrequencySpeaker)
{
    struct
    {
        ZIRK_SPEAKERMODE mode;
        bool surroundsAtBack;
        std::vector<int> clockwise; // numbers of speakers, as in ZIRK_SPEAKER
    } cases[] = {
        {ZIRK_SPEAKERMODE_MONO, false, {0}},
        {ZIRK_SPEAKERMODE_STEREO, false, {0, 1}},
        {ZIRK_SPEAKERMODE_QUAD, false, {0, 1, 5, 4}},
        {ZIRK_SPEAKERMODE_SURROUND, false, {0, 2, 1, 5, 4}},
        {ZIRK_SPEAKERMODE_5POINT1, false, {0, 2, 1, 5, 4}},
        {ZIRK_SPEAKERMODE_7POINT1, false, {0, 2, 1, 5, 7, 6, 4}},
        {ZIRK_SPEAKERMODE_7POINT1POINT4, false, {0, 2, 1, 5, 7, 6, 4}},
        {ZIRK_SPEAKERMODE_RAW, false, {}},
    };
    for (const auto &each : cases)
    {
        SpeakerPositions positions;
        ASSERT_EQ(positions.setMode(each.mode, speakerModeChannels(each.mode), each.surroundsAtBack), ZIRK_OK);
        EXPECT_EQ(speakersClockwise(positions), each.clockwise) << "mode " << each.mode;
    }
}

// Both speakers are in front of the listener, at 30 degrees to the left and right. But they also play the sounds from
// behind. So panning uses the directions exactly left and exactly right.
TEST(SpeakerPositions, StereoSpeakersStandInFrontButArePannedAsIfAtTheSides)
{
    SpeakerPositions positions;
    positions.setMode(ZIRK_SPEAKERMODE_STEREO, 2, false);
    for (const SpeakerPosition *speaker : positions.sorted())
    {
        EXPECT_FALSE(speaker->pansWithVectors);
        EXPECT_NEAR(speaker->direction.x, speaker->speaker == ZIRK_SPEAKER_FRONT_LEFT ? -1 : 1, 1e-6);
        EXPECT_NEAR(speaker->direction.z, 0, 1e-6);
    }
    float x = 0, y = 0;
    EXPECT_EQ(positions.getPosition(ZIRK_SPEAKER_FRONT_LEFT, &x, &y, nullptr), ZIRK_OK);
    EXPECT_NEAR(std::atan2(x, y) * 180 / M_PI, -30, 1e-4);
}

TEST(SpeakerPositions, SetPositionRefusesInvalidCoordinatesAndSpeakersOfOtherModes)
{
    const float nan = std::numeric_limits<float>::quiet_NaN();
    struct
    {
        ZIRK_SPEAKERMODE mode;
        int channels;
        int speaker;
        float x; // coordinate to the right
        ZIRK_RESULT expected;
    } cases[] = {
        {ZIRK_SPEAKERMODE_QUAD, 4, ZIRK_SPEAKER_FRONT_CENTER, 0, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_QUAD, 4, ZIRK_SPEAKER_LOW_FREQUENCY, 0, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_QUAD, 4, ZIRK_SPEAKER_SURROUND_LEFT, 0, ZIRK_OK},
        {ZIRK_SPEAKERMODE_QUAD, 4, ZIRK_SPEAKER_BACK_LEFT, 0, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_SURROUND, 5, ZIRK_SPEAKER_LOW_FREQUENCY, 0, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_SURROUND, 5, ZIRK_SPEAKER_SURROUND_RIGHT, 0, ZIRK_OK},
        {ZIRK_SPEAKERMODE_STEREO, 2, ZIRK_SPEAKER_FRONT_RIGHT, nan, ZIRK_ERR_BAD_FLOAT},
        {ZIRK_SPEAKERMODE_STEREO, 2, ZIRK_SPEAKER_NONE, 0, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_RAW, 32, 20, 0, ZIRK_ERR_BAD_ARGUMENT}, // the numbers of speakers end at 11
        {ZIRK_SPEAKERMODE_RAW, 32, 11, 0, ZIRK_OK},
    };
    for (const auto &each : cases)
    {
        SpeakerPositions positions;
        positions.setMode(each.mode, each.channels, false);
        EXPECT_EQ(positions.setPosition(ZIRK_SPEAKER(each.speaker), each.x, 1, true), each.expected)
            << "mode " << each.mode << " speaker " << each.speaker;
    }
}

// Bit n of a speaker mask is set for the ZIRK_SPEAKER with the number n. Bit n of a channel mask is set for channel n.
TEST(SpeakerMask, IsConvertedToAChannelMask)
{
    EXPECT_EQ(speakerMaskToChannelMask(0b110011, ZIRK_SPEAKERMODE_QUAD), 0b1111u);
    EXPECT_EQ(speakerMaskToChannelMask(0b110111, ZIRK_SPEAKERMODE_SURROUND), 0b11111u);
    EXPECT_EQ(speakerMaskToChannelMask(0b101010, ZIRK_SPEAKERMODE_5POINT1), 0b101010u);
}
