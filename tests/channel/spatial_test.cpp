// Sounds in the 3D world: level, speakers and pitch follow from the positions of source and listener.
#include "support/offline_engine.h"

#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 512;
constexpr float kHalfPower = 0.70710678f; // level of a mono sound in each of two speakers

class Spatial3D : public testing::Test
{
protected:
    // Plays a constant signal of 1 at the position (x, 0, z).
    ZIRK::Channel *playAt(float x, float z, ZIRK_MODE mode = ZIRK_3D)
    {
        ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1.0f, 200 * kBlock)), 48000, mode));
        const ZIRK_VECTOR position = {x, 0, z};
        EXPECT_EQ(channel->set3DAttributes(&position, nullptr), ZIRK_OK);
        channel->setPaused(false);
        return channel;
    }
    struct Levels
    {
        float left;
        float right;
    };
    Levels renderLevels()
    {
        engine.renderBlocks(2);
        const Signal out = engine.renderBlocks(1);
        return {out.left().back(), out.right().back()};
    }
    void expectLevels(float left, float right, const char *situation)
    {
        const Levels levels = renderLevels();
        EXPECT_NEAR(levels.left, left, 1e-4f) << situation;
        EXPECT_NEAR(levels.right, right, 1e-4f) << situation;
    }

    OfflineEngine engine;
};

TEST_F(Spatial3D, ThePositionAppliesFromTheFirstSample)
{
    playAt(2, 0);
    const Signal out = engine.renderBlocks(1);
    EXPECT_EQ(difference(out.right(), constant(0.5f, kBlock)), 0); // inverse rolloff: 1 / 2
    EXPECT_NEAR(peak(out.left()), 0, 1e-6f);
}

TEST_F(Spatial3D, ASoundWithoutAPositionIsAtTheListener)
{
    const ZIRK_VECTOR listener = {100, 0, 0};
    EXPECT_EQ(engine->set3DListenerAttributes(0, &listener, nullptr, nullptr, nullptr), ZIRK_OK);
    for (const ZIRK_MODE mode : {ZIRK_3D_WORLDRELATIVE, ZIRK_3D_HEADRELATIVE})
    {
        ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 20 * kBlock)), 48000, ZIRK_3D | mode));
        expectLevels(kHalfPower, kHalfPower, mode == ZIRK_3D_HEADRELATIVE ? "head-relative" : "world-relative");
        channel->stop();
    }
}

TEST_F(Spatial3D, SourcesMoveBetweenTheSpeakers)
{
    ZIRK::Channel *channel = playAt(0, 1);
    expectLevels(kHalfPower, kHalfPower, "in front");
    const struct
    {
        float x, z, left, right;
    } cases[] = {
        {-1, 0, 1, 0},
        {1, 0, 0, 1},
        {0, -1, kHalfPower, kHalfPower},
        {0, 0, kHalfPower, kHalfPower},
        // 30 degrees to the right: with p = sin(30 degrees), the gains are (sqrt(2 - p^2) - p) / 2 on the left and
        // (sqrt(2 - p^2) + p) / 2 on the right, so the sum of their squares is 1.
        {0.5f, 0.8660254f, 0.4114378f, 0.9114378f},
    };
    for (const auto &c : cases)
    {
        const ZIRK_VECTOR position = {c.x, 0, c.z};
        EXPECT_EQ(channel->set3DAttributes(&position, nullptr), ZIRK_OK);
        const Levels levels = renderLevels();
        EXPECT_NEAR(levels.left, c.left, 1e-4f) << c.x << ", " << c.z;
        EXPECT_NEAR(levels.right, c.right, 1e-4f) << c.x << ", " << c.z;
    }
    // A listener that turns round hears the left and the right side exchanged.
    const ZIRK_VECTOR right = {1, 0, 0}, back = {0, 0, -1}, up = {0, 1, 0};
    channel->set3DAttributes(&right, nullptr);
    engine->set3DListenerAttributes(0, nullptr, nullptr, &back, &up);
    expectLevels(1, 0, "turned round");
}

TEST_F(Spatial3D, SoundsThatDoNotMoveChangeSidesWhenTheListenerTurns)
{
    playAt(1, 0);
    expectLevels(0, 1, "at the right");
    const ZIRK_VECTOR front = {0, 0, 1}, back = {0, 0, -1};
    for (int turn = 0; turn < 4; ++turn)
    {
        const bool facesBack = turn % 2 == 0;
        EXPECT_EQ(engine->set3DListenerAttributes(0, nullptr, nullptr, facesBack ? &back : &front, nullptr), ZIRK_OK);
        expectLevels(facesBack ? 1 : 0, facesBack ? 0 : 1, facesBack ? "turned round" : "facing them again");
    }
}

TEST_F(Spatial3D, ListenerDirectionsNeedNotHaveExactlyUnitLength)
{
    const ZIRK_VECTOR forward = {0, 0, 1.04f}, up = {0, 1.04f, 0};
    EXPECT_EQ(engine->set3DListenerAttributes(0, nullptr, nullptr, &forward, &up), ZIRK_OK);
    playAt(0, 1);
    expectLevels(kHalfPower, kHalfPower, "in front");
    playAt(1, 0);
    expectLevels(kHalfPower, kHalfPower + 1, "with a second sound at the right");
}

TEST_F(Spatial3D, EachRolloffModeFollowsItsCurve)
{
    // A custom curve. The curves of the other modes start at distance 2 and end at 12.
    ZIRK_VECTOR custom[] = {{0, 0.25f, 0}, {4, 0.5f, 0}, {8, 1, 0}}; // x: distance, y: gain
    const struct
    {
        ZIRK_MODE mode;
        float distance, gain;
    } cases[] = {
        {ZIRK_3D_ROLLOFF_INVERSE, 1, 1},  {ZIRK_3D_ROLLOFF_INVERSE, 5, 2.0f / 5},   {ZIRK_3D_ROLLOFF_LINEAR, 7, 0.5f},
        {ZIRK_3D_ROLLOFF_LINEAR, 13, 0},  {ZIRK_3D_ROLLOFF_LINEARSQUARE, 7, 0.25f}, {ZIRK_3D_ROLLOFF_CUSTOM, 6, 0.75f},
        {ZIRK_3D_ROLLOFF_CUSTOM, 100, 1},
    };
    for (const auto &c : cases)
    {
        ZIRK::Channel *channel = playAt(c.distance, 0, ZIRK_MODE(ZIRK_3D | c.mode));
        channel->set3DMinMaxDistance(2, 12);
        EXPECT_EQ(channel->set3DCustomRolloff(custom, 3), ZIRK_OK);
        EXPECT_NEAR(renderLevels().right, c.gain, 1e-4f) << c.mode << " at " << c.distance;
        channel->stop();
    }
}

TEST_F(Spatial3D, ChangesOfSpeakersAndPanAlsoApplyToASoundThatDoesNotMove)
{
    ZIRK::Channel *channel = playAt(0, 1);
    expectLevels(kHalfPower, kHalfPower, "between two speakers");
    float x = 0, y = 0;
    bool isActive = false;
    EXPECT_EQ(engine->getSpeakerPosition(ZIRK_SPEAKER_FRONT_LEFT, &x, &y, &isActive), ZIRK_OK);
    EXPECT_EQ(engine->setSpeakerPosition(ZIRK_SPEAKER_FRONT_LEFT, x, y, false), ZIRK_OK);
    expectLevels(0, 1, "only the right speaker is active");
    EXPECT_EQ(engine->setSpeakerPosition(ZIRK_SPEAKER_FRONT_LEFT, x, y, true), ZIRK_OK);
    EXPECT_EQ(channel->set3DLevel(0.5f), ZIRK_OK);
    EXPECT_EQ(channel->setPan(-1), ZIRK_OK);
    expectLevels((kHalfPower + 1) / 2, kHalfPower / 2, "half of it panned to the left by the host");
    EXPECT_EQ(channel->setPan(1), ZIRK_OK);
    expectLevels(kHalfPower / 2, (kHalfPower + 1) / 2, "panned to the right");
}

// A sound flies over the listener. The level of each speaker must change gradually, also directly above the listener,
// where the sound is as loud as one at the listener's place.
TEST(SurroundSpatial3D, ASoundPassesOverheadWithoutAJump)
{
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_QUAD, ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKERMODE_7POINT1})
    {
        OfflineEngine engine({.speakermode = mode});
        ZIRK::Channel *channel =
            engine.play(engine.sound(mono(constant(1.0f, 1000)), 48000, ZIRK_MODE(ZIRK_3D | ZIRK_LOOP_NORMAL)));
        channel->set3DMinMaxDistance(100, 1000);
        std::vector<float> previousLevels;
        for (int step = -40; step <= 40; ++step)
        {
            const ZIRK_VECTOR position = {0.5f * float(step), 10, 0};
            EXPECT_EQ(channel->set3DAttributes(&position, nullptr), ZIRK_OK);
            const Signal out = engine.renderBlocks(2);
            const std::vector<float> levels(out.samples.end() - out.channels, out.samples.end());
            float largestChange = 0;
            for (size_t i = 0; i < previousLevels.size(); ++i)
                largestChange = std::max(largestChange, std::abs(levels[i] - previousLevels[i]));
            EXPECT_LT(largestChange, 0.15f) << "mode " << mode << " at " << position.x;
            if (step == 0)
            {
                const ZIRK_VECTOR listener = {};
                EXPECT_EQ(channel->set3DAttributes(&listener, nullptr), ZIRK_OK);
                EXPECT_NEAR(engine.renderBlocks(2).samples.back(), levels.back(), 1e-4f) << "mode " << mode;
            }
            previousLevels = levels;
        }
    }
}

TEST(SurroundSpatial3D, ASoundAtTheListenerPlaysOnAllSpeakers)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
    engine.play(engine.sound(mono(constant(1.0f, 10 * kBlock)), 48000, ZIRK_3D));
    const Signal out = engine.renderBlocks(1);
    for (int speaker = 0; speaker < 6; ++speaker)
        EXPECT_NEAR(out.samples[size_t(speaker)], speaker == ZIRK_SPEAKER_LOW_FREQUENCY ? 0 : 2 * kHalfPower / 5, 1e-4f)
            << speaker;
}

TEST(SurroundSpatial3D, ANeutralUnitDoesNotChangeA3DGroup)
{
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKERMODE_7POINT1})
    {
        OfflineEngine engine({.speakermode = mode});
        ZIRK::ChannelGroup *group = nullptr;
        ASSERT_EQ(engine->createChannelGroup("car", &group), ZIRK_OK);
        EXPECT_EQ(group->setMode(ZIRK_3D), ZIRK_OK);
        const ZIRK_VECTOR right = {1, 0, 0};
        EXPECT_EQ(group->set3DAttributes(&right, nullptr), ZIRK_OK);
        engine->playSound(engine.sound(mono(constant(1.0f, 100 * kBlock))), group, false, nullptr);
        engine.renderBlocks(2);
        const Samples expected = engine.renderBlocks(1).samples;
        for (const int unitIndex :
             {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_FADER, ZIRK_CHANNELCONTROL_DSP_TAIL})
        {
            ZIRK::DSP *unit = nullptr;
            // This unit does not change its input.
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
            EXPECT_EQ(group->addDSP(unitIndex, unit), ZIRK_OK);
            engine.renderBlocks(2);
            EXPECT_LT(difference(engine.renderBlocks(1).samples, expected), 1e-5f) << mode << " " << unitIndex;
            EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
    }
}

TEST(SurroundSpatial3D, ASubgroupOfA3DGroupSoundsLikeTheGroupItself)
{
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKERMODE_7POINT1})
    {
        OfflineEngine engine({.speakermode = mode});
        ZIRK::ChannelGroup *car = nullptr, *motor = nullptr;
        ASSERT_EQ(engine->createChannelGroup("car", &car), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("motor", &motor), ZIRK_OK);
        EXPECT_EQ(car->setMode(ZIRK_3D), ZIRK_OK);
        EXPECT_EQ(car->addGroup(motor), ZIRK_OK);
        Samples expected;
        for (ZIRK::ChannelGroup *group : {car, motor})
        {
            ZIRK::Channel *channel = nullptr;
            engine->playSound(engine.sound(mono(constant(1.0f, 100 * kBlock))), group, false, &channel);
            engine.renderBlocks(2);
            const Samples heard = engine.renderBlocks(1).samples;
            expected = expected.empty() ? heard : expected;
            EXPECT_LT(difference(heard, expected), 1e-5f) << mode;
            EXPECT_EQ(motor->setPan(0.5f), ZIRK_OK); // removing the matrix below must also undo this pan
            engine.renderBlocks(1);
            EXPECT_EQ(motor->setMixMatrix(nullptr, 0, 0), ZIRK_OK);
            engine.renderBlocks(2);
            EXPECT_LT(difference(engine.renderBlocks(1).samples, expected), 1e-5f) << mode << " after a pan";
            EXPECT_EQ(channel->stop(), ZIRK_OK);
        }
    }
}

// When a group becomes 3D, the sounds in all of its subgroups must become 3D in the same block.
TEST(SurroundSpatial3D, SubgroupsBecome3DInTheSameBlockAsTheirGroup)
{
    for (const int channels : {1, 2, 6})
    {
        Samples expected;
        // The sound plays `depth` groups below the group that becomes 3D. The output must be the same for each depth.
        for (const int depth : {0, 1, 2})
        {
            OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
            ZIRK::ChannelGroup *groups[3] = {};
            for (int i = 0; i <= depth; ++i)
            {
                ASSERT_EQ(engine->createChannelGroup("", &groups[i]), ZIRK_OK);
                if (i)
                {
                    EXPECT_EQ(groups[i - 1]->addGroup(groups[i]), ZIRK_OK);
                }
            }
            ZIRK::Sound *sound = engine.sound({constant(0.2f, 10 * kBlock * channels), channels});
            engine->playSound(sound, groups[depth], false, nullptr);
            engine.renderBlocks(3);
            EXPECT_EQ(groups[0]->setMode(ZIRK_3D), ZIRK_OK);
            Samples heard = engine.renderBlocks(3).samples;
            heard.erase(heard.begin(), heard.begin() + 64 * 6); // each group crossfades for 64 frames
            if (depth)
            {
                EXPECT_LT(difference(heard, expected), 1e-5f) << channels << " channels, " << depth << " below";
            }
            expected = heard;
        }
    }
}

TEST(SurroundSpatial3D, ASoundInFrontPlaysOnTheCentreSpeaker)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
    // Only the three speakers in front remain active.
    for (const ZIRK_SPEAKER speaker : {ZIRK_SPEAKER_SURROUND_LEFT, ZIRK_SPEAKER_SURROUND_RIGHT})
        EXPECT_EQ(engine->setSpeakerPosition(speaker, 0, -1, false), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 40 * kBlock)), 48000, ZIRK_3D));
    const float halfPower = kHalfPower; // also x and z of a direction 45 degrees to the side
    const struct
    {
        ZIRK_VECTOR position;
        float left, right, centre;
    } cases[] = {
        {{0, 0, 1}, 0, 0, 1},
        {{1, 0, 0}, 0, 1, 0},
        {{halfPower, 0, halfPower}, 0, halfPower, halfPower},
        {{-halfPower, 0, halfPower}, halfPower, 0, halfPower},
        {{0, 0, -1}, halfPower, halfPower, 0}, // front left and front right replace the inactive speakers at the back
    };
    for (const auto &c : cases)
    {
        EXPECT_EQ(channel->set3DAttributes(&c.position, nullptr), ZIRK_OK);
        const Signal out = engine.renderBlocks(3);
        const float expected[] = {c.left, c.right, c.centre, 0, 0, 0};
        for (int speaker = 0; speaker < 6; ++speaker)
            EXPECT_NEAR(out.channel(speaker).back(), expected[speaker], 1e-4f)
                << "speaker " << speaker << " of a sound at " << c.position.x << ", " << c.position.z;
    }
}

// The fourth channel of a sound with six channels is for the low-frequency speaker. The fourth channel of a sound with
// four or five channels is for a surround speaker.
TEST(SurroundSpatial3D, OnlyALowFrequencyChannelPlaysOnTheLowFrequencySpeaker)
{
    for (const int channels : {4, 5, 6})
    {
        OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
        Signal signal{Samples(size_t(10 * kBlock * channels)), channels};
        for (size_t i = 3; i < signal.samples.size(); i += size_t(channels))
            signal.samples[i] = 1;
        Samples levels(size_t(channels), 1.0f);
        EXPECT_EQ(engine.play(engine.sound(signal, 48000, ZIRK_3D))->setMixLevelsInput(levels.data(), channels),
                  ZIRK_OK);
        const Signal out = engine.renderBlocks(3);
        EXPECT_NEAR(out.channel(ZIRK_SPEAKER_LOW_FREQUENCY).back(), channels == 6, 1e-6f) << channels;
        EXPECT_GT(out.left().back(), 0.1f) << channels;
    }
}

TEST(SurroundSpatial3D, RawSpeakersFollowTheHostsMatrixIn3D)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = 3});
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 40 * kBlock)), 48000, ZIRK_3D));
    const ZIRK_VECTOR position = {2, 0, 0};
    channel->set3DAttributes(&position, nullptr);
    float gains[] = {0, 0.25f, 0.5f};
    EXPECT_EQ(channel->setMixMatrix(gains, 3, 1, 1), ZIRK_OK);
    const Signal out = engine.renderBlocks(3);
    for (int speaker = 0; speaker < 3; ++speaker)
        // The sound is at distance 2, so the rolloff halves each gain.
        EXPECT_NEAR(out.channel(speaker).back(), gains[speaker] / 2, 1e-6f) << speaker;
}

TEST(SurroundSpatial3D, MovingAListenerWithoutDirectionsKeepsLeftAndRight)
{
    OfflineEngine engine({.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_3D_RIGHTHANDED});
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 40 * kBlock)), 48000, ZIRK_3D));
    const ZIRK_VECTOR position = {2, 0, 0}, listener = {1, 0, 0}, ahead = {0, 0, 1}, up = {0, 1, 0};
    channel->set3DAttributes(&position, nullptr);
    EXPECT_NEAR(engine.renderBlocks(3).right().back(), 0.5f, 1e-4f);
    EXPECT_EQ(engine->set3DListenerAttributes(0, &listener, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_NEAR(engine.renderBlocks(3).right().back(), 1, 1e-4f);
    // In a right-handed world, if a listener looks along the z axis, the x axis points to the left.
    EXPECT_EQ(engine->set3DListenerAttributes(0, nullptr, nullptr, &ahead, &up), ZIRK_OK);
    EXPECT_NEAR(engine.renderBlocks(3).left().back(), 1, 1e-4f);
}

TEST_F(Spatial3D, AConeLowersTheLevelOutsideItsAngle)
{
    ZIRK::Channel *channel = playAt(0, 1);
    ZIRK_VECTOR towards = {0, 0, -1}, away = {0, 0, 1}, aside = {1, 0, 0};
    EXPECT_EQ(channel->set3DConeSettings(90, 270, 0.5f), ZIRK_OK);
    channel->set3DConeOrientation(&towards);
    expectLevels(kHalfPower, kHalfPower, "towards the listener");
    channel->set3DConeOrientation(&away);
    expectLevels(kHalfPower / 2, kHalfPower / 2, "away");
    channel->set3DConeOrientation(&aside); // cone angle 180, halfway between the inner 90 and the outer 270
    expectLevels(kHalfPower * 0.75f, kHalfPower * 0.75f, "aside");
    channel->set3DConeSettings(360, 360, 1);
    expectLevels(kHalfPower, kHalfPower, "without a cone");
}

TEST_F(Spatial3D, ApproachingSourcesSoundHigher)
{
    Samples risingSignal;
    for (int i = 0; i < 100 * kBlock; ++i)
        risingSignal.push_back(float(i) / 65536);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(risingSignal), 48000, ZIRK_3D));
    const ZIRK_VECTOR position = {0, 0, 1}, approaching = {0, 0, -34}, still = {0, 0, 0}, supersonic = {0, 0, -1700};
    channel->set3DAttributes(&position, &approaching);
    channel->setPaused(false);
    const auto countPlayedFrames = [&]
    {
        unsigned int startFrame = 0, endFrame = 0;
        channel->getPosition(&startFrame, ZIRK_TIMEUNIT_PCM);
        engine.renderBlocks(10);
        channel->getPosition(&endFrame, ZIRK_TIMEUNIT_PCM);
        return int(endFrame - startFrame);
    };
    EXPECT_NEAR(countPlayedFrames(), 10 * kBlock * 1.1, 1); // the sound approaches at a tenth of the speed of sound
    channel->set3DDopplerLevel(0);
    engine.renderBlocks(1);
    EXPECT_NEAR(countPlayedFrames(), 10 * kBlock, 1);
    channel->set3DDopplerLevel(1);
    channel->set3DAttributes(nullptr, &still);
    engine.renderBlocks(1);
    EXPECT_NEAR(countPlayedFrames(), 10 * kBlock, 1);
    channel->set3DAttributes(nullptr, &supersonic); // five times the speed of sound
    engine.renderBlocks(1);
    EXPECT_NEAR(countPlayedFrames(), 10 * kBlock * 6, 1);
}

TEST_F(Spatial3D, A3DLevelOf0PlaysTheSoundAsIn2D)
{
    ZIRK::Channel *channel = playAt(8, 0);
    channel->setPan(-1);
    channel->set3DLevel(0);
    expectLevels(1, 0, "2D");
    channel->set3DLevel(0.5f);
    // The pan places one half of the sound on the left, and the position places the other half on the right. The gain
    // is the mean of 1 / 8 (the rolloff at this distance) and 1 (the gain in 2D).
    expectLevels(0.5f * (1 / 8.0f * 0.5f + 0.5f), 0.5f * (1 / 8.0f * 0.5f + 0.5f), "half");
    channel->setMode(ZIRK_2D);
    expectLevels(1, 0, "no longer 3D");
}

// With a spread angle of 180 degrees, the two channels of a stereo sound are heard from the left and from the right. A
// mono sound gets the mean of the gains of these two channels, also for the part that plays in 2D.
TEST_F(Spatial3D, AMonoSoundWithASpreadAngleIsPannedAsAStereoSound)
{
    ZIRK::Channel *channel = playAt(0, 1);
    expectLevels(kHalfPower, kHalfPower, "no spread angle");
    EXPECT_EQ(channel->set3DSpread(180), ZIRK_OK);
    expectLevels(0.5f, 0.5f, "3D");
    EXPECT_EQ(channel->set3DLevel(0), ZIRK_OK);
    expectLevels(0.5f, 0.5f, "2D");
}

TEST_F(Spatial3D, A3DGroupPansAllSoundsInIt)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("car", &group), ZIRK_OK);
    EXPECT_EQ(group->setMode(ZIRK_3D), ZIRK_OK);
    const ZIRK_VECTOR right = {4, 0, 0};
    EXPECT_EQ(group->set3DAttributes(&right, nullptr), ZIRK_OK);
    const Samples signal = constant(1.0f, 40 * kBlock);
    engine->playSound(engine.sound(mono(signal)), group, false, nullptr);
    const Levels levels3D = renderLevels();
    EXPECT_NEAR(levels3D.left, 0, 1e-4f);
    EXPECT_NEAR(levels3D.right, 0.25f, 1e-4f);
    group->setMode(ZIRK_2D);
    const Levels levels2D = renderLevels();
    EXPECT_NEAR(levels2D.left, levels2D.right, 1e-4f);
    EXPECT_GT(levels2D.left, 0.5f);
}

TEST_F(Spatial3D, AGroupKeepsItsPanWhenItsModeChanges)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("radio", &group), ZIRK_OK);
    engine->playSound(engine.sound(mono(constant(1.0f, 40 * kBlock))), group, false, nullptr);
    // A mono sound has half of its power on each speaker, and a pan to the middle halves the power of each speaker
    // again.
    EXPECT_EQ(group->setPan(0), ZIRK_OK);
    expectLevels(0.5f, 0.5f, "half of the power on each side, of the sound and of the group");
    for (const ZIRK_MODE mode : {ZIRK_2D, ZIRK_3D, ZIRK_2D})
        EXPECT_EQ(group->setMode(mode), ZIRK_OK);
    expectLevels(0.5f, 0.5f, "unchanged by the modes");
    EXPECT_EQ(group->setPan(1), ZIRK_OK);
    expectLevels(0, kHalfPower, "on the right");
    EXPECT_EQ(group->setMode(ZIRK_3D), ZIRK_OK);
    EXPECT_EQ(group->set3DLevel(0), ZIRK_OK);
    expectLevels(0, kHalfPower, "the pan also applies to the 2D part of a 3D group");
}

TEST_F(Spatial3D, TheNearestListenerSetsTheDistance)
{
    playAt(10, 0);
    engine->set3DNumListeners(2);
    const ZIRK_VECTOR near = {8, 0, 0};
    engine->set3DListenerAttributes(1, &near, nullptr, nullptr, nullptr);
    expectLevels(kHalfPower / 2, kHalfPower / 2, "distance 2 from the second listener");
}

// A rolloff callback that returns an invalid number for distances up to 3.
float returnRolloffOrNan(ZIRK_CHANNELCONTROL *, float distance)
{
    return distance > 3 ? 0.25f : NAN;
}

TEST_F(Spatial3D, ARolloffCallbackReplacesTheDistanceCurves)
{
    EXPECT_EQ(engine->set3DRolloffCallback(returnRolloffOrNan), ZIRK_OK);
    ZIRK::Channel *channel = playAt(0, 4);
    expectLevels(0.25f * kHalfPower, 0.25f * kHalfPower, "gain from the callback");
    const ZIRK_VECTOR near = {0, 0, 2};
    channel->set3DAttributes(&near, nullptr);
    expectLevels(0, 0, "the callback returned no number");
    EXPECT_EQ(engine->set3DRolloffCallback(nullptr), ZIRK_OK);
    expectLevels(0.5f * kHalfPower, 0.5f * kHalfPower, "the default curve");
    EXPECT_EQ(engine->set3DSettings(1, 1, 3), ZIRK_OK); // rolloff scale 3: 1 / (1 + 3 * 1)
    expectLevels(0.25f * kHalfPower, 0.25f * kHalfPower, "a steeper curve");
}

// Variables of the callback replaceFarSound.
struct Replacement
{
    ZIRK::System *system;
    ZIRK::Sound *sound;
    ZIRK::Channel *channel; // the channel that plays `sound`
} gReplacement;

// A rolloff callback that stops its channel and plays `gReplacement.sound` when the distance is above 3.
float replaceFarSound(ZIRK_CHANNELCONTROL *channelToStop, float distance)
{
    if (distance > 3)
    {
        EXPECT_EQ(reinterpret_cast<ZIRK::Channel *>(channelToStop)->stop(), ZIRK_OK);
        EXPECT_EQ(gReplacement.system->playSound(gReplacement.sound, nullptr, false, &gReplacement.channel), ZIRK_OK);
    }
    return 0.25f;
}

TEST_F(Spatial3D, ASoundStartedInARolloffCallbackKeepsItsOwnLevel)
{
    const Samples signal = constant(1.0f, 40 * kBlock);
    gReplacement = {engine.system(), engine.sound(stereo(signal, signal)), nullptr};
    EXPECT_EQ(engine->set3DRolloffCallback(replaceFarSound), ZIRK_OK);
    ZIRK::Channel *channel = playAt(2, 0);
    const ZIRK_VECTOR far = {4, 0, 0};
    channel->set3DAttributes(&far, nullptr);
    expectLevels(1, 1, "the 2D sound that replaced it");
    EXPECT_EQ(gReplacement.channel->stop(), ZIRK_OK);
    playAt(4, 0); // this sound is too far away already when it starts
    expectLevels(1, 1, "replaced as it starts");
}

TEST_F(Spatial3D, OcclusionLowersTheDirectSound)
{
    ZIRK::Channel *channel = playAt(0, 1);
    EXPECT_EQ(channel->set3DOcclusion(0.75f, 1), ZIRK_OK);
    expectLevels(0.25f * kHalfPower, 0.25f * kHalfPower, "on the channel");
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(engine->createChannelGroup("room", &group), ZIRK_OK);
    EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
    EXPECT_EQ(channel->set3DOcclusion(7, -7), ZIRK_OK); // clamped to 1 and 0
    expectLevels(0, 0, "fully occluded");
    EXPECT_EQ(channel->setMode(ZIRK_2D), ZIRK_OK);
    expectLevels(kHalfPower, kHalfPower, "2D sounds are not occluded");
    EXPECT_EQ(channel->setMode(ZIRK_3D), ZIRK_OK);
    expectLevels(0, 0, "3D again");
    EXPECT_EQ(group->release(), ZIRK_OK);
}

TEST_F(Spatial3D, OcclusionOfAGroupAppliesToAllItsSounds)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("room", &group), ZIRK_OK);
    const Samples signal = constant(1.0f, 40 * kBlock);
    engine->playSound(engine.sound(stereo(signal, signal)), group, false, nullptr);
    // An occlusion that is set while the group is 2D is heard immediately. An occlusion that is set while the group is
    // 3D is no longer heard when the group becomes 2D.
    EXPECT_EQ(group->set3DOcclusion(0.75f, 0), ZIRK_OK);
    expectLevels(0.25f, 0.25f, "before the group becomes 3D");
    group->setMode(ZIRK_3D);
    group->set3DOcclusion(1, 0);
    group->set3DLevel(0.5f);
    expectLevels(0, 0, "with a 3D level of 0.5");
    group->setMode(ZIRK_2D);
    expectLevels(1, 1, "back in 2D");
    group->setMode(ZIRK_3D);
    expectLevels(0, 0, "3D again");
}

TEST_F(Spatial3D, InvalidArgumentsAreRefused)
{
    ZIRK::Channel *channel = playAt(1, 1);
    ZIRK::Channel *channel2D = engine.play(engine.sound(mono(constant(1, kBlock)), 48000, ZIRK_2D));
    ZIRK_VECTOR position = {}, unsortedCurve[] = {{0, 1, 0}, {10, 1, 0}, {10, 1, 0}},
                curveAbove1[] = {{0, 0.5f, 0}, {1, 1.2f, 0}};
    const float nan = std::nanf("");
    const ZIRK_VECTOR nanPosition = {nan, 0, 0};
    EXPECT_EQ(channel2D->set3DAttributes(&position, nullptr), ZIRK_ERR_NOT_3D);
    EXPECT_EQ(channel2D->set3DLevel(1), ZIRK_ERR_NOT_3D);
    EXPECT_EQ(channel->set3DAttributes(&nanPosition, nullptr), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(channel->set3DMinMaxDistance(5, 2), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->set3DConeSettings(90, 45, 0.5f), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->set3DCustomRolloff(unsortedCurve, 3), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->set3DCustomRolloff(curveAbove1, 2), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->set3DSpread(361), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->set3DDistanceFilter(true, 0.5f, 5), ZIRK_ERR_BAD_ARGUMENT); // 5 Hz is too low
    float frequency = 0;
    EXPECT_EQ(channel->set3DDistanceFilter(true, 0.5f, 0), ZIRK_OK); // 0: the default frequency
    EXPECT_EQ(channel->get3DDistanceFilter(nullptr, nullptr, &frequency), ZIRK_OK);
    EXPECT_EQ(frequency, 1500);
}

TEST(RightHanded, ZPointsBackwardsInHeadRelativeModeToo)
{
    OfflineEngine engine(
        {.speakermode = ZIRK_SPEAKERMODE_5POINT1, .flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_3D_RIGHTHANDED});
    const ZIRK_VECTOR front = {0, 0, -1}, up = {0, 1, 0};
    EXPECT_EQ(engine->set3DListenerAttributes(0, nullptr, nullptr, &front, &up), ZIRK_OK);
    for (const ZIRK_MODE mode : {ZIRK_3D_WORLDRELATIVE, ZIRK_3D_HEADRELATIVE})
    {
        ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, 100)), 48000, ZIRK_3D | mode));
        EXPECT_EQ(channel->set3DAttributes(&front, nullptr), ZIRK_OK);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        const Signal out = engine.renderBlocks(1);
        for (int speaker = 0; speaker < 6; ++speaker)
            EXPECT_NEAR(peak(out.channel(speaker)), speaker == ZIRK_SPEAKER_FRONT_CENTER ? 1 : 0, 1e-6f) << speaker;
    }
}
} // namespace
