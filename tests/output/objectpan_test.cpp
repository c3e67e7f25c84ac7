// The object pan unit. It passes a sound and its 3D position to the output, and the output pans the sound.
#include "output/scripted_device.h"
#include "support/log_capture.h"

namespace
{
// The numbers of the parameters that these tests set.
enum
{
    // These numbers are the indexes passed to the setParameter calls, so they must match the order
    // in which the unit declares its parameters. Parameters that are not listed here keep their
    // defaults in the tests.
    POSITION_3D = 0,
    ROLLOFF = 1,
    MAX_DISTANCE = 3,
    EXTENT_MODE = 4,
    OUTPUT_GAIN = 8
};
// With this value for ROLLOFF, the level falls in a straight line with the distance, so the
// expected levels can be worked out by hand.
constexpr int kLinearRolloff = 1;
constexpr int kPointSource = 2;

// A constant sound that plays through an object pan unit.
class ObjectPan : public DeviceTest
{
protected:
    // Starts the output and plays the sound through the unit. What a test changes on the device,
    // such as maxObjects, it sets before this call. The sound starts paused, so the unit is
    // configured, positioned and in place before the first block is mixed.
    void playObject(std::initializer_list<ZIRK_VECTOR> relativePositions)
    {
        start();
        ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OBJECTPAN, &unit), ZIRK_OK);
        unit->setParameterInt(ROLLOFF, kLinearRolloff);
        unit->setParameterFloat(MAX_DISTANCE, 11);
        unit->setParameterInt(EXTENT_MODE, kPointSource);
        unit->setParameterFloat(OUTPUT_GAIN, 0.5f);
        moveObject(relativePositions);

        // The sound is 40 blocks long so that it lasts through the updates of a test.
        ASSERT_EQ(system->playSound(sound(mono(constant(1, 512 * 40))), nullptr, true, &channel), ZIRK_OK);
        ASSERT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
        ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
        update(5);
    }
    // Sets the position of the sound relative to each listener.
    void moveObject(std::initializer_list<ZIRK_VECTOR> relativePositions)
    {
        // All weights stay 0 here, and the listeners still count. A weight of 0 excludes a
        // listener only when others have a weight, as WeightsOnlyTellWhichListenersAreIgnored
        // shows.
        ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI attributes = {};
        // The counter is also the index of the next free entry, so it ends as the number of
        // positions. The list must not be longer than the array of relative positions.
        for (const ZIRK_VECTOR &position : relativePositions)
            attributes.relative[attributes.numlisteners++].position = position;
        ASSERT_EQ(unit->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
    }
    // The unit is taken off the channel and released while the engine still exists. The base class
    // comes last.
    void TearDown() override
    {
        channel->removeDSP(unit);
        EXPECT_EQ(unit->release(), ZIRK_OK);
        DeviceTest::TearDown();
    }

    LogCapture log;
    ZIRK::Channel *channel = nullptr;
    ZIRK::DSP *unit = nullptr;
};
} // namespace

TEST_F(ObjectPan, TheOutputGetsAnObjectWithItsPosition)
{
    device.maxObjects = 1;
    playObject({{6, 0, 0}});
    ASSERT_EQ(device.objects.size(), 1u);
    const ZIRK_OUTPUT_OBJECT3DINFO &object = device.objects.begin()->second;
    // The level falls from 1 at distance 1 to 0 at distance 11. At distance 6 it is (11 - 6) / (11
    // - 1) = 0.5.
    EXPECT_NEAR(object.gain, 0.5f, 1e-6) << "half way between the minimum and the maximum distance";
    EXPECT_NEAR(object.priority, 0.75f, 1e-6);
    EXPECT_EQ(object.position.x, 6);
    EXPECT_EQ(peak(device.played.left(1024)), 0) << "the speakers stay silent";

    moveObject({{0, 1, 0}}); // straight above the listener, at full level
    update(3);
    // A lower number means a more important object. Moving from distance 6 to distance 1 raises
    // the level from 0.5 to 1 and takes the priority from 0.75 to 0.
    EXPECT_NEAR(device.objects.begin()->second.priority, 0, 1e-6);
    EXPECT_FALSE(log.contains("assertion")) << log.text();
}

TEST_F(ObjectPan, PlaysOnTheSpeakersOfAnOutputWithoutObjects)
{
    playObject({{6, 0, 0}});
    // The distance leaves 0.5 of the level and OUTPUT_GAIN halves it again: 0.5 * 0.5 = 0.25. The
    // last frame is checked because the level has settled by then.
    EXPECT_NEAR(device.played.right(device.played.frames() - 1)[0], 0.25f, 1e-5);
    EXPECT_NEAR(device.played.left(device.played.frames() - 1)[0], 0, 1e-5);
}

// A listener is in range if he is near enough to hear the sound. The object gets the average of the sound's positions
// relative to these listeners.
TEST_F(ObjectPan, TheObjectIsPlacedForTheListenersInRange)
{
    device.maxObjects = 1;
    // At distance 30, beyond the maximum of 11, the second listener has level 0. If he counted,
    // the average x would be (2 - 30) / 2 = -14 instead of 2.
    playObject({{2, 0, 0}, {-30, 0, 0}}); // the second listener is too far away to hear the sound
    EXPECT_EQ(device.objects.begin()->second.position.x, 2);
    // Both listeners are at distance 2 and in range, so the average is ((2 + 0) / 2, 0, (0 + 2) /
    // 2) = (1, 0, 1).
    moveObject({{2, 0, 0}, {0, 0, 2}});
    update(3);
    EXPECT_NEAR(device.objects.begin()->second.position.x, 1, 1e-6);
    EXPECT_NEAR(device.objects.begin()->second.position.z, 1, 1e-6);
}

// The sound has the level for the nearest listener, whatever the weights are. But a listener without weight is ignored.
TEST_F(ObjectPan, WeightsOnlyTellWhichListenersAreIgnored)
{
    playObject({{6, 0, 0}});
    // The first listener would pull the sound to the left at full level, but his weight is 0. The
    // third has a weight but is out of range. That leaves the second, at distance 6.
    ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI attributes = {.numlisteners = 3, .weight = {0, 0.5f, 0.25f}};
    attributes.relative[0].position = {-1, 0, 0};
    attributes.relative[1].position = {6, 0, 0};
    attributes.relative[2].position = {100, 0, 0};
    ASSERT_EQ(unit->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
    update(3);
    // This is the same 0.25 as without weights. If the weight of 0.5 scaled the level, it would be
    // 0.125.
    EXPECT_NEAR(device.played.right(device.played.frames() - 1)[0], 0.25f, 1e-5);
    EXPECT_NEAR(device.played.left(device.played.frames() - 1)[0], 0, 1e-5);
}

TEST(ObjectPanOnSpeakers, EachSoundStartsAtItsPosition)
{
    OfflineEngine engine;
    ZIRK::DSP *unit = nullptr;
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OBJECTPAN, &unit), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("Group", &group), ZIRK_OK);
    EXPECT_EQ(group->addDSP(0, unit), ZIRK_OK);
    unit->setParameterInt(EXTENT_MODE, kPointSource);
    ZIRK::Sound *sound = engine.sound(mono(constant(1, 512)));
    // The same unit serves both sounds, so the second round starts with the panning of the first
    // still in the unit. If the mixer faded from the old position to the new one, the start of the
    // second sound would leak to the right speaker.
    for (const float x : {1.0f, -1.0f})
    {
        ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI attributes = {.numlisteners = 1};
        attributes.relative[0].position = {x, 0, 0};
        EXPECT_EQ(unit->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(engine->playSound(sound, group, false, &channel), ZIRK_OK);
        // The sound fills one block. The other three let it end before the next round.
        const Signal out = engine.renderBlocks(4);
        double nearSum = 0, farSum = 0;
        for (const float sample : x > 0 ? out.right() : out.left())
            nearSum += sample;
        for (const float sample : x > 0 ? out.left() : out.right())
            farSum += sample;
        // A sum over the whole output also catches a short leak or a gap at the start. 512 frames
        // at level 1 give 512 on the near side and 0 on the far side.
        EXPECT_NEAR(nearSum, 512, 0.01) << x;
        EXPECT_NEAR(farSum, 0, 0.01) << x;
    }
    EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
}

// When the unit is removed or bypassed, the sound must crossfade from its 3D position to the normal output of the
// group.
TEST(ObjectPanOnSpeakers, RemovingOrBypassingTheUnitDoesNotClick)
{
    OfflineEngine engine;
    ZIRK::DSP *unit = nullptr;
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OBJECTPAN, &unit), ZIRK_OK);
    ASSERT_EQ(engine->getMasterChannelGroup(&group), ZIRK_OK);
    // The order matters. The first round removes the unit, so the second can add it again. The
    // second round only bypasses it, so it is still in the group for the removeDSP after the loop.
    for (const bool isBypassed : {false, true})
    {
        EXPECT_EQ(unit->setBypass(false), ZIRK_OK);
        EXPECT_EQ(group->addDSP(0, unit), ZIRK_OK);
        ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 512 * 40))));
        float previousSample = engine.renderBlocks(6).left().back(), largestDifference = 0;
        // The sound must be audible before the change, or the check for steps would prove nothing.
        EXPECT_GT(previousSample, 0.1f);
        EXPECT_EQ(isBypassed ? unit->setBypass(true) : group->removeDSP(unit), ZIRK_OK);
        // The exchange returns the previous sample and stores the current one for the next pass.
        // The first difference spans the border between the two renderings, where the change
        // happens.
        for (const float sample : engine.renderBlocks(6).left())
            largestDifference = std::max(largestDifference, std::abs(sample - std::exchange(previousSample, sample)));
        // At this limit, a change from 1 to 0 must take at least 32 frames.
        EXPECT_LE(largestDifference, 2.0f / 64);
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        // These blocks let the stopped sound die away, so that it does not reach the next round.
        engine.renderBlocks(4);
    }
    EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

// The output takes the sound directly from the unit, so the sound does not pass through the faders after the unit. The
// level of the sound must still include the volumes of all faders, before and after the unit.
TEST(ObjectPanOnSpeakers, TheLevelIncludesAllFaders)
{
    for (const bool isOnGroup : {false, true})
        for (const int unitIndex : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
        {
            OfflineEngine engine;
            ZIRK::DSP *unit = nullptr;
            ZIRK::ChannelGroup *outer = nullptr, *inner = nullptr;
            ZIRK::Channel *channel = nullptr;
            ASSERT_EQ(engine->createChannelGroup("Outer", &outer), ZIRK_OK);
            ASSERT_EQ(engine->createChannelGroup("Inner", &inner), ZIRK_OK);
            ASSERT_EQ(outer->addGroup(inner, true, nullptr), ZIRK_OK);
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OBJECTPAN, &unit), ZIRK_OK);
            ASSERT_EQ(engine->playSound(engine.sound(mono(constant(1, 512 * 40))), inner, true, &channel), ZIRK_OK);
            ASSERT_EQ(isOnGroup ? inner->addDSP(unitIndex, unit) : channel->addDSP(unitIndex, unit), ZIRK_OK);
            EXPECT_EQ(outer->setVolume(0.5f), ZIRK_OK);
            EXPECT_EQ(inner->setVolume(0.25f), ZIRK_OK);
            EXPECT_EQ(channel->setVolume(0.5f), ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
            // The square root of the summed squares gives the level wherever the sound is panned
            // between the two speakers. The last frame is used, when volume changes have settled.
            const auto renderAndMeasureLevel = [&]
            {
                const Signal out = engine.renderBlocks(4);
                return std::hypot(out.left().back(), out.right().back());
            };
            // 0.5 (outer) * 0.25 (inner) * 0.5 (channel) = 0.0625, wherever the unit sits.
            EXPECT_NEAR(renderAndMeasureLevel(), 0.0625, 1e-5) << isOnGroup << unitIndex;
            EXPECT_EQ(inner->setMute(true), ZIRK_OK);
            EXPECT_NEAR(renderAndMeasureLevel(), 0, 1e-5) << isOnGroup << unitIndex;
            EXPECT_EQ(inner->setMute(false), ZIRK_OK);
            EXPECT_EQ(outer->setVolume(1), ZIRK_OK);
            // Unmuting brings back the inner volume of 0.25. With the outer group at 1, the level
            // is 0.25 * 0.5 = 0.125.
            EXPECT_NEAR(renderAndMeasureLevel(), 0.125, 1e-5) << isOnGroup << unitIndex;
            EXPECT_EQ(isOnGroup ? inner->removeDSP(unit) : channel->removeDSP(unit), ZIRK_OK);
            EXPECT_EQ(unit->release(), ZIRK_OK);
            EXPECT_EQ(inner->release(), ZIRK_OK);
            EXPECT_EQ(outer->release(), ZIRK_OK);
        }
}

TEST(RawObjectPan, PlaysOnTheFirstChannelAsAnyMonoSignalDoes)
{
    for (const int channels : {2, 8, 16})
    {
        OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = channels});
        ZIRK::DSP *unit = nullptr;
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OBJECTPAN, &unit), ZIRK_OK);
        ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(0.5f, 512 * 40))));
        EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        const Signal out = engine.renderBlocks(8);
        // Only the last four of the eight blocks are compared, so the start of the sound does not
        // matter. The level must be exactly that of the source, without any loss from panning.
        EXPECT_EQ(out.channel(0, 2048, 4096), constant(0.5f, 2048)) << channels;
        EXPECT_EQ(out.channel(1, 2048, 4096), silence(2048)) << channels;
        EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
        EXPECT_EQ(unit->release(), ZIRK_OK);
    }
}

// The fade points of the faders after the unit must be heard at the right time, too.
TEST(ObjectPanOnSpeakers, FadePointsOfChannelsAndGroupsAreHeard)
{
    constexpr int kFadeFrames = 2048;
    for (const bool isOnGroup : {false, true})
    {
        OfflineEngine engine;
        ZIRK::DSP *unit = nullptr;
        ZIRK::ChannelGroup *group = nullptr;
        ASSERT_EQ(engine->createChannelGroup("Group", &group), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OBJECTPAN, &unit), ZIRK_OK);
        ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, 512 * 40))));
        ASSERT_EQ(channel->setChannelGroup(group), ZIRK_OK);
        ASSERT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
        ZIRK::ChannelControl &control = isOnGroup ? static_cast<ZIRK::ChannelControl &>(*group) : *channel;
        uint64_t now = 0;
        // The clock is read while the channel is paused and before anything is rendered, so the
        // fade starts at frame 0 of the output.
        ASSERT_EQ(control.getDSPClock(nullptr, &now), ZIRK_OK);
        ASSERT_EQ(control.addFadePoint(now, 0), ZIRK_OK);
        ASSERT_EQ(control.addFadePoint(now + kFadeFrames, 1), ZIRK_OK);
        ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
        const Signal out = engine.renderBlocks(8);
        // The expected level rises by 1 / 2048 per frame, for example to 0.5 at frame 1024, and
        // stays at 1 from frame 2048 on. The tolerance of 0.001 is about two such steps, so a fade
        // that is a few frames early or late fails.
        for (int i = 0; i < out.frames(); ++i)
            ASSERT_NEAR(std::hypot(out.left()[i], out.right()[i]), std::min(float(i) / kFadeFrames, 1.0f), 1e-3) << i;
        EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
        EXPECT_EQ(unit->release(), ZIRK_OK);
        EXPECT_EQ(group->release(), ZIRK_OK);
    }
}
