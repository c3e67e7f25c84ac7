// Tests speaker modes and the positions of speakers.
#include "support/log_capture.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

TEST(Speakers, TheDefaultMixMatrixConvertsBetweenSpeakerModes)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
    float matrix[6][2] = {};
    ASSERT_EQ(engine->getDefaultMixMatrix(ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_DEFAULT, matrix[0], 0), ZIRK_OK);
    for (int to = 0; to < 6; ++to)
        for (int from = 0; from < 2; ++from)
            EXPECT_EQ(matrix[to][from], to == from) << to << " from " << from;

    LogCapture hiddenLog;
    struct
    {
        int source, target;
        float *matrix;
        int stride;
        ZIRK_RESULT expectedResult;
    } cases[] = {
        {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_MONO, nullptr, 0, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_MONO, matrix[0], 33, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_MONO, matrix[0], -1, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_MONO, matrix[0], 1, ZIRK_ERR_BAD_ARGUMENT}, // rows would overlap
        {ZIRK_SPEAKERMODE_RAW, ZIRK_SPEAKERMODE_MONO, matrix[0], 0, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_STEREO, 9, matrix[0], 0, ZIRK_ERR_BAD_ARGUMENT},
        {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_MONO, matrix[0], 2, ZIRK_OK},
    };
    for (const auto &each : cases)
        EXPECT_EQ(engine->getDefaultMixMatrix(ZIRK_SPEAKERMODE(each.source), ZIRK_SPEAKERMODE(each.target), each.matrix,
                                              each.stride),
                  each.expectedResult)
            << each.source << " to " << each.target << ", stride " << each.stride;
}

TEST(Speakers, EachModeHasItsChannelCountAndPositionsCanBeSet)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_QUAD});
    const std::pair<int, int> cases[] = {{ZIRK_SPEAKERMODE_DEFAULT, 4},
                                         {ZIRK_SPEAKERMODE_RAW, 0},
                                         {ZIRK_SPEAKERMODE_MONO, 1},
                                         {ZIRK_SPEAKERMODE_7POINT1POINT4, 12}};
    for (const auto &[mode, expectedChannels] : cases)
    {
        int channels = -1;
        EXPECT_EQ(engine->getSpeakerModeChannels(ZIRK_SPEAKERMODE(mode), &channels), ZIRK_OK);
        EXPECT_EQ(channels, expectedChannels) << "mode " << mode;
    }

    float x = 0, y = 0;
    bool active = true;
    EXPECT_EQ(engine->setSpeakerPosition(ZIRK_SPEAKER_SURROUND_LEFT, -0.25f, 0.5f, false), ZIRK_OK);
    EXPECT_EQ(engine->getSpeakerPosition(ZIRK_SPEAKER_SURROUND_LEFT, &x, &y, &active), ZIRK_OK);
    EXPECT_EQ(x, -0.25f);
    EXPECT_EQ(y, 0.5f);
    EXPECT_FALSE(active);
    EXPECT_EQ(engine->setSpeakerPosition(ZIRK_SPEAKER_FRONT_CENTER, 0, 1, true), ZIRK_ERR_BAD_ARGUMENT);
}

TEST(Speakers, TwoSpeakersAtOnePositionDoNotCancelEachOther)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_QUAD});
    for (const ZIRK_SPEAKER speaker : {ZIRK_SPEAKER_FRONT_LEFT, ZIRK_SPEAKER_FRONT_RIGHT})
        ASSERT_EQ(engine->setSpeakerPosition(speaker, 0, 1, true), ZIRK_OK);
    for (const ZIRK_SPEAKER speaker : {ZIRK_SPEAKER_SURROUND_LEFT, ZIRK_SPEAKER_SURROUND_RIGHT})
        ASSERT_EQ(engine->setSpeakerPosition(speaker, 0, -1, false), ZIRK_OK);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, 4800)), 48000, ZIRK_3D));
    const ZIRK_VECTOR atTheRight = {1, 0, 0};
    ASSERT_EQ(channel->set3DAttributes(&atTheRight, nullptr), ZIRK_OK);
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
    const Signal out = engine.renderBlocks(4);
    const float left = out.left().back(), right = out.right().back();
    EXPECT_NEAR(left * left + right * right, 1, 1e-4f);
    EXPECT_GE(left, 0);
    EXPECT_GE(right, 0);
}
