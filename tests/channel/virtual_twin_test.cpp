// A virtual channel and a real one play the same sound, and the host makes the same calls on both. Their positions must
// stay the same.
#include "support/offline_engine.h"

#include <functional>
#include <gtest/gtest.h>

namespace
{
// One of the two channels that a test compares, the real or the virtual one, with its own groups.
struct Twin
{
    ZIRK::Channel *channel;
    ZIRK::ChannelGroup *group;      // the group in which the channel starts
    ZIRK::ChannelGroup *otherGroup; // a group into which the host can move the channel

    uint64_t clock() const
    {
        uint64_t clock = 0;
        EXPECT_EQ(channel->getDSPClock(&clock, nullptr), ZIRK_OK);
        return clock;
    }
    int position() const
    {
        unsigned int frame = 0;
        EXPECT_EQ(channel->getPosition(&frame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        return int(frame);
    }
    bool isVirtual() const
    {
        bool isVirtual = false;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        return isVirtual;
    }
};

struct HostCall
{
    const char *name;
    std::function<void(const Twin &)> make; // makes the call for one of the twins
};

class VirtualTwins : public testing::Test
{
protected:
    // The engine has one voice, which the twin with priority 0 gets. The other twin is virtual.
    Twin play(int priority)
    {
        Twin twin = {};
        engine->createChannelGroup("one", &twin.group);
        engine->createChannelGroup("other", &twin.otherGroup);
        engine->playSound(sound, twin.group, true, &twin.channel);
        twin.channel->setPriority(priority);
        twin.channel->setPaused(false);
        return twin;
    }

    OfflineEngine engine{{.softwareChannels = 1}};
    const Samples risingValues = count(5000);
    ZIRK::Sound *sound = engine.sound(stereo(risingValues, risingValues), 48000, ZIRK_LOOP_NORMAL);
};

TEST_F(VirtualTwins, KeepTheSamePositionWhateverTheHostCalls)
{
    const HostCall hostCalls[] = {
        {"nothing", [](const Twin &) {}},
        {"frequency", [](const Twin &twin) { twin.channel->setFrequency(31000); }},
        {"backwards", [](const Twin &twin) { twin.channel->setFrequency(-44100); }},
        {"forwards again", [](const Twin &twin) { twin.channel->setFrequency(48000); }},
        {"pitch of the group", [](const Twin &twin) { twin.group->setPitch(1.37f); }},
        {"pitch of the channel", [](const Twin &twin) { twin.channel->setPitch(0.75f); }},
        {"pause of the group", [](const Twin &twin) { twin.group->setPaused(true); }},
        {"end of the group's pause", [](const Twin &twin) { twin.group->setPaused(false); }},
        {"pause of the channel", [](const Twin &twin) { twin.channel->setPaused(true); }},
        {"end of the channel's pause", [](const Twin &twin) { twin.channel->setPaused(false); }},
        {"move to the other group", [](const Twin &twin) { twin.channel->setChannelGroup(twin.otherGroup); }},
        {"seek", [](const Twin &twin) { twin.channel->setPosition(77, ZIRK_TIMEUNIT_PCM); }},
        {"loop points",
         [](const Twin &twin) { twin.channel->setLoopPoints(100, ZIRK_TIMEUNIT_PCM, 1999, ZIRK_TIMEUNIT_PCM); }},
        {"start at a clock time",
         [](const Twin &twin)
         {
             uint64_t now = 0;
             twin.channel->getDSPClock(nullptr, &now);
             twin.channel->setDelay(now + 700, 0, false);
         }},
        {"other group into the first group", [](const Twin &twin) { twin.group->addGroup(twin.otherGroup); }},
        {"release of the other group", [](const Twin &twin) { twin.otherGroup->release(); }},
    };
    const Twin real = play(0);
    engine.renderBlocks(1);
    const Twin virtualTwin = play(128);
    virtualTwin.channel->setPosition(unsigned(real.position()), ZIRK_TIMEUNIT_PCM);
    engine.renderBlocks(6);
    const uint64_t clockDifference = real.clock() - virtualTwin.clock();
    for (const HostCall &hostCall : hostCalls)
    {
        SCOPED_TRACE(hostCall.name);
        hostCall.make(real);
        hostCall.make(virtualTwin);
        for (int block = 0; block < 7; ++block)
        {
            engine.renderBlocks(1);
            ASSERT_NEAR(real.position(), virtualTwin.position(), 1) << block;
            ASSERT_EQ(real.clock() - virtualTwin.clock(), clockDifference) << block;
        }
        ASSERT_FALSE(real.isVirtual());
        ASSERT_TRUE(virtualTwin.isVirtual());
    }
}

TEST_F(VirtualTwins, EndInTheSameBlockWhenTheirGroupsStop)
{
    const Twin twins[] = {play(0), play(128)}; // the real one, and the virtual one
    engine.renderBlocks(6);
    for (const Twin &twin : twins)
    {
        uint64_t now = 0;
        ASSERT_EQ(twin.group->getDSPClock(nullptr, &now), ZIRK_OK);
        ASSERT_EQ(twin.group->setDelay(0, now + 700, true), ZIRK_OK);
    }
    bool arePlaying[2] = {true, true};
    for (int block = 0; block < 6; ++block)
    {
        engine.renderBlocks(1);
        for (int i = 0; i < 2; ++i)
            twins[i].channel->isPlaying(&arePlaying[i]);
        EXPECT_EQ(arePlaying[0], arePlaying[1]) << block;
    }
    EXPECT_FALSE(arePlaying[0]);
}

TEST_F(VirtualTwins, KeepTheSamePositionWhenUnitsOfTheirGroupAreRemoved)
{
    const Twin twins[] = {play(0), play(128)}; // the real one, and the virtual one
    ZIRK::Channel *third = nullptr;            // a second input for the unit that is added to the virtual twin's group
    ASSERT_EQ(engine->playSound(sound, twins[1].group, true, &third), ZIRK_OK);
    engine.renderBlocks(6);
    ZIRK::DSP *units[2] = {};
    for (int i = 0; i < 2; ++i)
    {
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_FADER, &units[i]), ZIRK_OK);
        ASSERT_EQ(twins[i].group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, units[i]), ZIRK_OK);
    }
    engine.renderBlocks(3);
    for (const Twin &twin : twins)
        twin.channel->setPitch(0.5f);
    engine.renderBlocks(1);
    // Without its unit, the silent group of the virtual twin becomes idle again.
    for (int i = 0; i < 2; ++i)
    {
        ASSERT_EQ(twins[i].group->removeDSP(units[i]), ZIRK_OK);
        ASSERT_EQ(units[i]->release(), ZIRK_OK);
    }
    engine.renderBlocks(5);
    EXPECT_EQ(twins[0].position(), twins[1].position());
}
} // namespace
