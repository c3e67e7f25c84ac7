// Walls that occlude sounds, and 3D reverb zones, around a listener at the origin.
#include "support/offline_engine.h"
#include "support/wait_until.h"

#include "zirk_os.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{
// A square of 2 by 2 at z = 5. Its front faces away from the listener.
constexpr ZIRK_VECTOR kSquare[4] = {{-1, -1, 5}, {1, -1, 5}, {1, 1, 5}, {-1, 1, 5}};

class Walls : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(engine->createGeometry(10, 100, &geometry), ZIRK_OK); }
    void TearDown() override
    {
        if (geometry)
            geometry->release();
    }
    // Both functions return the occlusion of the direct sound, from 0 (none) to 1 (silent).
    float occlusion(const ZIRK_VECTOR &source) { return occlusionBetween({0, 0, 0}, source); }
    float occlusionBetween(const ZIRK_VECTOR &listener, const ZIRK_VECTOR &source)
    {
        float direct = -1, reverb = -1;
        EXPECT_EQ(engine->getGeometryOcclusion(&listener, &source, &direct, &reverb), ZIRK_OK);
        return direct;
    }

    OfflineEngine engine;
    ZIRK::Geometry *geometry = nullptr;
};

TEST_F(Walls, AWallOccludesOnlyBetweenTheSoundAndTheListener)
{
    ASSERT_EQ(geometry->addPolygon(0.5f, 0.25f, true, 4, kSquare, nullptr), ZIRK_OK);
    EXPECT_FLOAT_EQ(occlusion({0, 0, 10}), 0.5f);
    EXPECT_FLOAT_EQ(occlusion({0, 0, 4}), 0);  // between the listener and the wall
    EXPECT_FLOAT_EQ(occlusion({5, 0, 10}), 0); // beside the wall
    for (const ZIRK_VECTOR &otherPoint : {ZIRK_VECTOR{0, 0, 10}, ZIRK_VECTOR{0, 0, 0}})
    {
        EXPECT_FLOAT_EQ(occlusionBetween({0, 0, 5}, otherPoint), 0); // one point is on the wall
        EXPECT_FLOAT_EQ(occlusionBetween(otherPoint, {0, 0, 5}), 0);
    }
    ASSERT_EQ(geometry->addPolygon(0.5f, 0, true, 4, kSquare, nullptr), ZIRK_OK);
    EXPECT_FLOAT_EQ(occlusion({0, 0, 10}), 0.75f); // the gains of two walls multiply: 1 - 0.5 * 0.5
}

TEST_F(Walls, AOneSidedWallOccludesOnlySoundsInFrontOfTheWall)
{
    const ZIRK_VECTOR reversedSquare[4] = {kSquare[3], kSquare[2], kSquare[1], kSquare[0]};
    int index = 0;
    ASSERT_EQ(geometry->addPolygon(1, 1, false, 4, kSquare, &index), ZIRK_OK);
    const float occlusionOfSoundInFront = occlusion({0, 0, 10}),
                occlusionOfSoundBehind = occlusionBetween({0, 0, 10}, {0, 0, 0});
    EXPECT_EQ(occlusionOfSoundInFront + occlusionOfSoundBehind, 1);
    for (int i = 0; i < 4; ++i)
        ASSERT_EQ(geometry->setPolygonVertex(index, i, &reversedSquare[i]), ZIRK_OK);
    EXPECT_EQ(occlusion({0, 0, 10}), occlusionOfSoundBehind);
}

TEST_F(Walls, MoveTurnAndGrowWithTheirObject)
{
    ASSERT_EQ(geometry->addPolygon(1, 1, true, 4, kSquare, nullptr), ZIRK_OK);
    const ZIRK_VECTOR aside = {10, 0, 0}, origin = {0, 0, 0};
    geometry->setPosition(&aside);
    EXPECT_EQ(occlusion({0, 0, 10}), 0);
    EXPECT_EQ(occlusion({20, 0, 10}), 1);
    geometry->setPosition(&origin);

    const ZIRK_VECTOR right = {1, 0, 0}, up = {0, 1, 0}; // what was in front is now on the right
    ASSERT_EQ(geometry->setRotation(&right, &up), ZIRK_OK);
    EXPECT_EQ(occlusion({0, 0, 10}), 0);
    EXPECT_EQ(occlusion({10, 0, 0}), 1);

    const ZIRK_VECTOR wide = {8, 1, 1};
    geometry->setScale(&wide);
    EXPECT_EQ(occlusion({10, 0, 8}), 1);

    geometry->setActive(false);
    EXPECT_EQ(occlusion({10, 0, 0}), 0);
}

TEST_F(Walls, InvalidWallsOccludeNothing)
{
    const ZIRK_VECTOR line[3] = {{0, 0, 5}, {1, 0, 5}, {2, 0, 5}};
    ASSERT_EQ(geometry->addPolygon(1, 1, true, 3, line, nullptr), ZIRK_OK);
    EXPECT_EQ(occlusion({0, 0, 10}), 0);

    // A wall without a valid occlusion would silence channels behind it for ever.
    EXPECT_EQ(geometry->addPolygon(NAN, 0, true, 4, kSquare, nullptr), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(geometry->setPolygonAttributes(0, 0, INFINITY, true), ZIRK_ERR_BAD_FLOAT);
}

TEST_F(Walls, SavedGeometryLoadsUnchanged)
{
    std::vector<ZIRK_VECTOR> circle;
    for (int i = 0; i < 80; ++i)
        circle.push_back({std::cos(i * 0.0785f), std::sin(i * 0.0785f), 7});
    ASSERT_EQ(geometry->addPolygon(0.1f, 0.3f, true, 80, circle.data(), nullptr), ZIRK_OK);
    int size = 0;
    ASSERT_EQ(geometry->save(nullptr, &size), ZIRK_OK);
    EXPECT_EQ(size, 68 + 16 + 80 * 12); // header, polygon, vertices
    std::vector<char> savedGeometry(size);
    ASSERT_EQ(geometry->save(savedGeometry.data(), &size), ZIRK_OK);
    geometry->release();
    geometry = nullptr;
    EXPECT_EQ(occlusion({0, 0, 10}), 0);

    ASSERT_EQ(engine->loadGeometry(savedGeometry.data(), size, &geometry), ZIRK_OK);
    EXPECT_FLOAT_EQ(occlusion({0, 0, 10}), 0.1f);
    float direct = -1, reverb = -1;
    bool doubleSided = false;
    EXPECT_EQ(geometry->getPolygonAttributes(0, &direct, &reverb, &doubleSided), ZIRK_OK);
    EXPECT_EQ(direct, 0.1f); // exactly the same bits
    EXPECT_EQ(reverb, 0.3f);
    EXPECT_TRUE(doubleSided);

    // Changed bytes must not crash the engine, and truncated data must be refused. The test's engine finds leaks when
    // it is destroyed.
    for (int i = 0; i < size; ++i)
    {
        ZIRK::Geometry *damaged = nullptr;
        EXPECT_NE(engine->loadGeometry(savedGeometry.data(), i, &damaged), ZIRK_OK);
        std::vector<char> changed = savedGeometry;
        changed[i] = char(~changed[i]);
        if (engine->loadGeometry(changed.data(), size, &damaged) == ZIRK_OK)
            damaged->release();
    }
}

TEST_F(Walls, AChannelReturnsToItsFullLevelWhenAWallIsReleased)
{
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, 512 * 400)), 48000, ZIRK_3D));
    const ZIRK_VECTOR position = {0, 0, 10};
    channel->set3DMinMaxDistance(100, 1000); // full level at this distance
    channel->set3DAttributes(&position, nullptr);
    ASSERT_EQ(geometry->addPolygon(0.75f, 0, true, 4, kSquare, nullptr), ZIRK_OK);
    channel->setPaused(false);
    const float levelBehindWall = engine.renderBlocks(2).left().back();
    // The sound is occluded from the first block on. A centred sound has the gain sqrt(0.5) in each speaker.
    EXPECT_NEAR(levelBehindWall, 0.25f * std::sqrt(0.5f), 1e-3f);

    geometry->release();
    geometry = nullptr;
    const float levelWithoutWall = engine.renderBlocks(60).left().back(); // occlusion fades over half a second
    EXPECT_NEAR(levelWithoutWall, std::sqrt(0.5f), 1e-2f);
}

// While a sound plays, new walls occlude it gradually. A sound that starts behind a wall must be occluded from its
// first sample on, also if the host sets the position of the sound or its group only after the start.
TEST_F(Walls, ASoundThatStartsBehindAWallIsOccludedFromItsFirstSample)
{
    ASSERT_EQ(geometry->addPolygon(0.75f, 0, true, 4, kSquare, nullptr), ZIRK_OK);
    const auto placeAt = [](ZIRK::ChannelControl *control, float z)
    {
        const ZIRK_VECTOR position = {0, 0, z};
        EXPECT_EQ(control->setMode(ZIRK_3D), ZIRK_OK);
        EXPECT_EQ(control->set3DMinMaxDistance(100, 1000), ZIRK_OK); // full level at this distance
        EXPECT_EQ(control->set3DAttributes(&position, nullptr), ZIRK_OK);
    };
    ZIRK::Sound *sound = engine.sound(mono(constant(1, 512)), 48000, ZIRK_LOOP_NORMAL);
    enum HostCallOrder // what the host sets or starts first
    {
        SoundThenItsPosition,
        SoundThenPositionOfItsGroup,
        PositionOfItsGroupThenSound
    };
    for (const HostCallOrder order : {SoundThenItsPosition, SoundThenPositionOfItsGroup, PositionOfItsGroupThenSound})
    {
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::Channel *channel = nullptr;
        ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        if (order != SoundThenItsPosition) // the group was elsewhere before
            placeAt(group, 1);
        engine.renderBlocks(2);
        if (order == PositionOfItsGroupThenSound)
            placeAt(group, 10);
        ASSERT_EQ(engine->playSound(sound, group, false, &channel), ZIRK_OK);
        if (order == SoundThenPositionOfItsGroup)
            placeAt(group, 10);
        if (order == SoundThenItsPosition)
            placeAt(channel, 10);
        const Samples heard = engine.renderBlocks(2).left();
        EXPECT_NEAR(heard.front(), 0.25f * std::sqrt(0.5f), 1e-3f) << order;
        EXPECT_NEAR(heard.back(), 0.25f * std::sqrt(0.5f), 1e-3f) << order;
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        EXPECT_EQ(group->release(), ZIRK_OK);
    }
}

// Hosts may edit geometry on other threads, at any moment of an update.
TEST_F(Walls, AWallCanMoveDuringAnUpdate)
{
    static ZIRK::Geometry *movedWall;
    ASSERT_EQ(geometry->addPolygon(1, 1, true, 4, kSquare, nullptr), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 512 * 200)), 48000, ZIRK_3D));
    const ZIRK_VECTOR behind = {0, 0, 10};
    channel->set3DMinMaxDistance(100, 1000);
    channel->set3DAttributes(&behind, nullptr);
    engine.renderBlocks(60);
    float audibility = -1;
    EXPECT_EQ(channel->getAudibility(&audibility), ZIRK_OK);
    EXPECT_EQ(audibility, 0);

    movedWall = geometry;
    const auto moveAside = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        const ZIRK_VECTOR aside = {50, 0, 0};
        return movedWall->setPosition(&aside);
    };
    ASSERT_EQ(engine->setCallback(moveAside, ZIRK_SYSTEM_CALLBACK_PREMIX), ZIRK_OK);
    engine.renderBlocks(1);
    ASSERT_EQ(engine->setCallback(nullptr), ZIRK_OK);
    engine.renderBlocks(60); // longer than the fade of occlusion
    EXPECT_EQ(channel->getAudibility(&audibility), ZIRK_OK);
    EXPECT_EQ(audibility, 1);
}

// A host callback that halves the occlusion of a wall, and stores for which channel or group it was called.
ZIRK::ChannelControl *gCallbackControl;
ZIRK_CHANNELCONTROL_TYPE gCallbackType;
ZIRK_RESULT halveOcclusion(ZIRK_CHANNELCONTROL *control, ZIRK_CHANNELCONTROL_TYPE type,
                           ZIRK_CHANNELCONTROL_CALLBACK_TYPE callback, void *direct, void *)
{
    EXPECT_EQ(callback, ZIRK_CHANNELCONTROL_CALLBACK_OCCLUSION);
    gCallbackControl = control;
    gCallbackType = type;
    *static_cast<float *>(direct) /= 2;
    return ZIRK_OK;
}

TEST_F(Walls, TheOcclusionCallbackOfAChannelOrGroupChangesTheOcclusion)
{
    ASSERT_EQ(geometry->addPolygon(1, 1, true, 4, kSquare, nullptr), ZIRK_OK);
    const ZIRK_VECTOR behind = {0, 0, 10};
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("behind", &group), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 512 * 200)), 48000, ZIRK_3D));
    for (const bool isGroup : {false, true})
    {
        ZIRK::ChannelControl *control = isGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
        ASSERT_EQ(control->setMode(ZIRK_3D), ZIRK_OK);
        ASSERT_EQ(control->setCallback(halveOcclusion), ZIRK_OK);
        ASSERT_EQ(control->set3DAttributes(&behind, nullptr), ZIRK_OK);
        ASSERT_EQ(control->set3DMinMaxDistance(20, 30), ZIRK_OK);
        engine.renderBlocks(60);
        EXPECT_EQ(gCallbackControl, control);
        EXPECT_EQ(gCallbackType, isGroup ? ZIRK_CHANNELCONTROL_CHANNELGROUP : ZIRK_CHANNELCONTROL_CHANNEL);
        float audibility = 0;
        EXPECT_EQ(control->getAudibility(&audibility), ZIRK_OK);
        EXPECT_FLOAT_EQ(audibility, 0.5f);
    }
    EXPECT_EQ(group->release(), ZIRK_OK);
}

TEST_F(Walls, InvalidValuesFromTheOcclusionCallbackAreClamped)
{
    static float callbackOcclusion;
    const auto setOcclusion =
        [](ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *direct, void *)
    {
        *static_cast<float *>(direct) = callbackOcclusion;
        return ZIRK_OK;
    };
    ASSERT_EQ(geometry->addPolygon(1, 1, true, 4, kSquare, nullptr), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 512)), 48000, ZIRK_3D | ZIRK_LOOP_NORMAL));
    channel->set3DMinMaxDistance(20, 30);
    channel->setCallback(setOcclusion);
    float z = 10; // changes in each case, because the engine calls the callback again when the sound has moved
    for (const auto &[returnedOcclusion, expectedAudibility] :
         {std::pair{NAN, 1.0f}, {7.0f, 0.0f}, {-7.0f, 1.0f}, {0.25f, 0.75f}})
    {
        callbackOcclusion = returnedOcclusion;
        const ZIRK_VECTOR position = {0, 0, ++z};
        channel->set3DAttributes(&position, nullptr);
        engine.renderBlocks(60);
        float audibility = -1;
        EXPECT_EQ(channel->getAudibility(&audibility), ZIRK_OK);
        EXPECT_FLOAT_EQ(audibility, expectedAudibility) << returnedOcclusion;
    }
}

TEST_F(Walls, AGroupThatIs2DOrIgnoresGeometryIsNotOccluded)
{
    ASSERT_EQ(geometry->addPolygon(0.75f, 0.5f, true, 4, kSquare, nullptr), ZIRK_OK);
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("room", &group), ZIRK_OK);
    const ZIRK_VECTOR position = {0, 0, 10};
    const auto expectOcclusion = [&](ZIRK_MODE mode, float wantedDirect, float wantedReverb)
    {
        EXPECT_EQ(group->setMode(mode), ZIRK_OK);
        engine.renderBlocks(100); // longer than the fade of occlusion
        float direct = -1, reverb = -1;
        EXPECT_EQ(group->get3DOcclusion(&direct, &reverb), ZIRK_OK);
        EXPECT_FLOAT_EQ(direct, wantedDirect) << mode;
        EXPECT_FLOAT_EQ(reverb, wantedReverb) << mode;
    };
    group->setMode(ZIRK_3D);
    group->set3DAttributes(&position, nullptr);
    expectOcclusion(ZIRK_3D, 0.75f, 0.5f);
    expectOcclusion(ZIRK_3D | ZIRK_3D_IGNOREGEOMETRY, 0, 0);
    expectOcclusion(ZIRK_3D, 0.75f, 0.5f);
    expectOcclusion(ZIRK_2D, 0, 0);
}

// With a real device, a background thread tests which walls are between a sound and the listener. Its result arrives
// some updates late.
TEST(WallsInTheBackground, OcclusionFollowsTheLastPositionOfTheSound)
{
    OfflineEngine engine({.isRealTime = true});
    ZIRK::Geometry *geometry = nullptr;
    ASSERT_EQ(engine->createGeometry(1, 4, &geometry), ZIRK_OK);
    ASSERT_EQ(geometry->addPolygon(1, 1, true, 4, kSquare, nullptr), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 512 * 400)), 48000, ZIRK_3D | ZIRK_LOOP_NORMAL));
    const auto moveTo = [&](float z)
    {
        const ZIRK_VECTOR position = {0, 0, z};
        channel->set3DAttributes(&position, nullptr);
        engine.renderBlocks(1);
        ZIRK_OS_Time_Sleep(50); // the background thread tests this position before the next move
    };
    const auto audibilityBecomes = [&](float expected) // occlusion fades over half a second
    {
        return waitUntil(
            [&]
            {
                float audibility = -1;
                engine.renderBlocks(1);
                channel->getAudibility(&audibility);
                return audibility == expected;
            });
    };
    moveTo(1);
    moveTo(10);
    EXPECT_TRUE(audibilityBecomes(0)) << "behind the wall";
    moveTo(10.5f);
    channel->setPaused(true);
    moveTo(1);
    channel->setPaused(false);
    EXPECT_TRUE(audibilityBecomes(1)) << "in front of the wall, moved while paused";
    geometry->release();
}

TEST(ReverbZones, TheReverbFadesWithTheDistanceFromTheZone)
{
    OfflineEngine engine;
    ZIRK::Reverb3D *zone = nullptr;
    ASSERT_EQ(engine->createReverb3D(&zone), ZIRK_OK);
    const ZIRK_REVERB_PROPERTIES loudReverb = {2000, 7, 11, 5000, 100, 100, 100, 250, 0, 20000, 96, 0};
    const ZIRK_VECTOR centre = {0, 0, 0};
    ASSERT_EQ(zone->setProperties(&loudReverb), ZIRK_OK);
    ASSERT_EQ(zone->set3DAttributes(&centre, 10, 20), ZIRK_OK);

    // Plays a short sound, and returns the level of the reverb's tail. `distance`: how far the listener is from the
    // centre of the zone.
    const auto renderTailLevel = [&](float distance)
    {
        const ZIRK_VECTOR listener = {distance, 0, 0};
        engine->set3DListenerAttributes(0, &listener, nullptr, nullptr, nullptr);
        engine.renderBlocks(400); // until the last reverb tail is over
        engine.play(engine.sound(mono(Samples(512, 0.5f))));
        engine.renderBlocks(10);
        return rms(engine.renderBlocks(20).left());
    };
    const float inside = renderTailLevel(0), halfWay = renderTailLevel(15), outside = renderTailLevel(30);
    EXPECT_GT(inside, 1e-3f);
    EXPECT_LT(halfWay, inside);
    EXPECT_GT(halfWay, inside / 10);
    EXPECT_LT(outside, inside / 1000);
    EXPECT_GT(renderTailLevel(0), inside / 2);
    EXPECT_EQ(zone->release(), ZIRK_OK);
    EXPECT_LT(renderTailLevel(0), inside / 1000) << "without a zone";
}

TEST(ReverbZones, AZoneBlendsIntoTheHostsReverb)
{
    OfflineEngine engine;
    const ZIRK_REVERB_PROPERTIES hall = {2000, 7, 11, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    const ZIRK_VECTOR centre = {0, 0, 0};
    ZIRK::Reverb3D *zone = nullptr;
    ASSERT_EQ(engine->createReverb3D(&zone), ZIRK_OK);
    ASSERT_EQ(zone->setProperties(&hall), ZIRK_OK);
    ASSERT_EQ(zone->set3DAttributes(&centre, 10, 20), ZIRK_OK);

    struct Tail
    {
        float level;
        // The level of the differences between successive samples. Most of it comes from frequencies above 8 kHz.
        float highFrequencies;
    };
    ZIRK::Sound *click = engine.sound(mono({1}));
    const auto renderTail = [&](float distance)
    {
        const ZIRK_VECTOR listener = {distance, 0, 0};
        engine->set3DListenerAttributes(0, &listener, nullptr, nullptr, nullptr);
        engine.renderBlocks(600); // until the last reverb tail is over
        engine.play(click);
        engine.renderBlocks(5);
        const Samples out = engine.renderBlocks(20).left();
        Samples steps;
        for (size_t i = 1; i < out.size(); ++i)
            steps.push_back(out[i] - out[i - 1]);
        return Tail{rms(out), rms(steps)};
    };
    renderTail(0); // during this time, the reverb ramps to its new settings
    const Tail inside = renderTail(0), halfWay = renderTail(15);
    // In the middle between the zone's minimum and maximum distance, the zone has half its weight. The other half is
    // the host's own reverb, which is silent and dull until the host sets it. The mean of times and percentages is
    // linear, that of the high cut geometric (632 Hz), and the level is 5 * ln(0.5) = -3.5 dB.
    const ZIRK_REVERB_PROPERTIES mean = {1500, 7, 11, 5000, 100, 100, 100, 250, 0, 632.4555f, 73, -3.465736f};
    ASSERT_EQ(zone->setProperties(&mean), ZIRK_OK);
    renderTail(0);
    const Tail expected = renderTail(0);
    EXPECT_NEAR(halfWay.level / expected.level, 1, 0.01f);
    EXPECT_NEAR(halfWay.highFrequencies / expected.highFrequencies, 1, 0.01f);
    ASSERT_EQ(zone->setProperties(&hall), ZIRK_OK);

    // The host's own reverb is heard outside of the zone, until the host switches it off.
    EXPECT_EQ(engine->setReverbProperties(0, &hall), ZIRK_OK);
    EXPECT_NEAR(renderTail(1000).level, inside.level, inside.level / 20);
    EXPECT_EQ(engine->setReverbProperties(0, nullptr), ZIRK_OK);
    EXPECT_LT(renderTail(1000).level, inside.level / 1000);
    EXPECT_NEAR(renderTail(0).level, inside.level, inside.level / 20);

    // A new zone is silent and has no size: only a listener exactly at its position hears a blend with it.
    ZIRK::Reverb3D *zoneWithoutSize = nullptr;
    ASSERT_EQ(engine->createReverb3D(&zoneWithoutSize), ZIRK_OK);
    EXPECT_NEAR(renderTail(0.1f).level, inside.level, inside.level / 20);
    EXPECT_LT(renderTail(0).level, 0.75f * inside.level);
    EXPECT_EQ(zoneWithoutSize->release(), ZIRK_OK);
    EXPECT_EQ(zone->release(), ZIRK_OK);
}
} // namespace
