// Groups: what is set on a group applies to all channels and groups below it.
#include "support/offline_engine.h"
#include "zirk_units.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

#include <functional>
#include <utility>
#include <vector>

namespace
{
constexpr int kBlock = 512; // frames in a mixer block

class Groups : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(engine->createChannelGroup("outer", &outer), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("inner", &inner), ZIRK_OK);
        ASSERT_EQ(outer->addGroup(inner), ZIRK_OK);
        const Samples samples = constant(1.0f, 40 * kBlock);
        ones = engine.sound(stereo(samples, samples));
        ASSERT_EQ(engine->playSound(ones, inner, false, &channel), ZIRK_OK);
    }
    // Renders until all ramps are over, and returns the level.
    float renderLevel()
    {
        engine.renderBlocks(1);
        return engine.renderBlocks(1).left().back();
    }

    // A channel or a group, and how to move it to another group.
    struct Member
    {
        const char *name;
        ZIRK::ChannelControl *control;
        std::function<void(ZIRK::ChannelGroup *)> moveTo;
    };
    std::vector<Member> members()
    {
        return {{"group", inner, [this](ZIRK::ChannelGroup *group) { group->addGroup(inner); }},
                {"channel", channel, [this](ZIRK::ChannelGroup *group) { channel->setChannelGroup(group); }}};
    }

    OfflineEngine engine;
    ZIRK::ChannelGroup *outer = nullptr;
    ZIRK::ChannelGroup *inner = nullptr;
    ZIRK::Sound *ones = nullptr;
    ZIRK::Channel *channel = nullptr;
};

TEST_F(Groups, VolumesMultiplyDownTheTree)
{
    outer->setVolume(0.5f);
    inner->setVolume(0.5f);
    channel->setVolume(0.5f);
    EXPECT_NEAR(renderLevel(), 0.125f, 1e-6f);
    float audibility = 0;
    EXPECT_EQ(channel->getAudibility(&audibility), ZIRK_OK);
    EXPECT_NEAR(audibility, 0.125f, 1e-6f);
    outer->setMute(true);
    EXPECT_EQ(renderLevel(), 0);
    EXPECT_EQ(channel->getAudibility(&audibility), ZIRK_OK);
    EXPECT_EQ(audibility, 0);
    outer->setMute(false);
    EXPECT_NEAR(renderLevel(), 0.125f, 1e-6f);
}

// A compressor in the master group has a channel and its group as sidechains. When the channel or its group moves to
// another parent group, the sidechains must stay connected, and the sound must reach the master group only once.
TEST_F(Groups, MovingAGroupOrChannelKeepsItsSidechainsAndItsLevel)
{
    ZIRK::ChannelGroup *master = nullptr;
    ZIRK::DSP *compressor = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_COMPRESSOR, &compressor), ZIRK_OK);
    // With a threshold of 0 dB, the compressor does not change the sound.
    EXPECT_EQ(compressor->setParameterFloat(ZIRK_DSP_COMPRESSOR_THRESHOLD, 0), ZIRK_OK);
    EXPECT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, compressor), ZIRK_OK);
    for (ZIRK::ChannelControl *sidechainControl : {static_cast<ZIRK::ChannelControl *>(inner), //
                                                   static_cast<ZIRK::ChannelControl *>(channel)})
    {
        ZIRK::DSP *head = nullptr;
        ASSERT_EQ(sidechainControl->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
        EXPECT_EQ(compressor->addInput(head, nullptr, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN), ZIRK_OK);
    }
    const auto countSidechains = [&]
    {
        int inputs = 0, sidechains = 0;
        EXPECT_EQ(compressor->getNumInputs(&inputs), ZIRK_OK);
        for (int i = 0; i < inputs; ++i)
        {
            ZIRK::DSPConnection *connection = nullptr;
            ZIRK_DSPCONNECTION_TYPE type = ZIRK_DSPCONNECTION_TYPE_STANDARD;
            EXPECT_EQ(compressor->getInput(i, nullptr, &connection), ZIRK_OK);
            EXPECT_EQ(connection->getType(&type), ZIRK_OK);
            sidechains += type == ZIRK_DSPCONNECTION_TYPE_SIDECHAIN;
        }
        return sidechains;
    };
    channel->setVolume(0.25f);
    for (const Member &member : members())
        for (ZIRK::ChannelGroup *parent : {master, outer, master, outer})
        {
            SCOPED_TRACE(member.name);
            member.moveTo(parent);
            EXPECT_NEAR(renderLevel(), 0.25f, 1e-4f);
            EXPECT_EQ(countSidechains(), 2);
        }
    EXPECT_EQ(master->removeDSP(compressor), ZIRK_OK);
    EXPECT_EQ(compressor->release(), ZIRK_OK);
}

// A channel or group also sends to a parallel bus. Then the host moves the channel or group into that bus, and out
// again. The send must keep its level.
TEST_F(Groups, MovingAGroupOrChannelKeepsItsSends)
{
    ZIRK::ChannelGroup *master = nullptr;
    ZIRK::DSP *busTail = nullptr, *head = nullptr;
    ZIRK::DSPConnection *send = nullptr, *parentConnection = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(outer->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &busTail), ZIRK_OK);
    for (const Member &member : members())
    {
        SCOPED_TRACE(member.name);
        member.moveTo(master);
        ASSERT_EQ(member.control->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
        ASSERT_EQ(busTail->addInput(head, &send), ZIRK_OK);
        EXPECT_EQ(send->setMix(0.25f), ZIRK_OK);
        for (ZIRK::ChannelGroup *parent : {master, outer, master, outer})
        {
            member.moveTo(parent);
            EXPECT_NEAR(renderLevel(), 1.25f, 1e-5f);
        }
        float mix = 0;
        // `inner` is already in `outer`. So this call only returns the connection between the two groups.
        EXPECT_EQ(outer->addGroup(inner, true, &parentConnection), ZIRK_OK);
        EXPECT_EQ(parentConnection->getMix(&mix), ZIRK_OK);
        EXPECT_EQ(mix, 1);
        EXPECT_EQ(busTail->disconnectFrom(head, send), ZIRK_OK);
    }
}

TEST_F(Groups, ASoundFadesOutWhenItsSendToAMutedGroupIsRemoved)
{
    ZIRK::ChannelGroup *master = nullptr;
    ZIRK::DSP *busTail = nullptr, *head = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    EXPECT_EQ(channel->setChannelGroup(master), ZIRK_OK);
    EXPECT_EQ(inner->setMute(true), ZIRK_OK);
    ASSERT_EQ(inner->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &busTail), ZIRK_OK);
    ASSERT_EQ(channel->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    EXPECT_EQ(busTail->addInput(head), ZIRK_OK);
    float lastSample = renderLevel();
    EXPECT_EQ(lastSample, 1);
    EXPECT_EQ(busTail->disconnectFrom(head), ZIRK_OK);
    EXPECT_EQ(channel->setVolume(0), ZIRK_OK);
    for (const float sample : engine.renderBlocks(1).left())
        ASSERT_LE(std::abs(sample - std::exchange(lastSample, sample)), 1.5f / 64);
    EXPECT_EQ(lastSample, 0);
}

// The host has disconnected a channel or group from its parent group, and has connected them again with addInput. When
// the channel or group moves to another parent, the engine must also remove the connection that the host has made.
TEST_F(Groups, MovingAGroupOrChannelReplacesAConnectionMadeByTheHost)
{
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    for (const Member &member : members())
    {
        SCOPED_TRACE(member.name);
        ZIRK::DSP *busTail = nullptr, *head = nullptr;
        member.moveTo(master);
        ASSERT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &busTail), ZIRK_OK);
        ASSERT_EQ(member.control->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
        EXPECT_EQ(busTail->disconnectFrom(head), ZIRK_OK);
        EXPECT_EQ(busTail->addInput(head), ZIRK_OK);
        member.moveTo(outer);
        EXPECT_NEAR(renderLevel(), 1, 1e-5f);
    }
}

TEST_F(Groups, APausedGroupKeepsThePauseStateOfEachChannel)
{
    ZIRK::Channel *pausedChannel = nullptr;
    ASSERT_EQ(engine->playSound(ones, inner, true, &pausedChannel), ZIRK_OK);
    outer->setPaused(true);
    EXPECT_EQ(renderLevel(), 0);
    bool paused = true;
    EXPECT_EQ(channel->getPaused(&paused), ZIRK_OK);
    EXPECT_FALSE(paused);
    ZIRK::Channel *startedChannel = nullptr; // starts when the group's pause ends
    ASSERT_EQ(engine->playSound(ones, inner, false, &startedChannel), ZIRK_OK);
    EXPECT_EQ(renderLevel(), 0);
    outer->setPaused(false);
    EXPECT_EQ(renderLevel(), 2);
    pausedChannel->setPaused(false);
    EXPECT_EQ(renderLevel(), 3);
}

// A game pauses a group while its menu is open. Right before or after the pause, the game moves the music out of the
// group, so that the menu has music.
TEST_F(Groups, ASoundThatMovesOutOfAPausingGroupContinuesWithoutAGap)
{
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    const std::function<void()> calls[] = {[&] { channel->setChannelGroup(master); }, [&] { master->addGroup(inner); },
                                           [&] { inner->release(); }};
    for (const auto &call : calls)
        for (const bool pausesFirst : {false, true})
        {
            SCOPED_TRACE(2 * (&call - calls) + pausesFirst);
            engine.renderBlocks(2);
            pausesFirst ? void(outer->setPaused(true)) : call();
            pausesFirst ? call() : void(outer->setPaused(true));
            EXPECT_EQ(engine.renderBlocks(1).left(), constant(1, kBlock));
            EXPECT_EQ(outer->setPaused(false), ZIRK_OK);
            EXPECT_EQ(engine.renderBlocks(1).left(), constant(1, kBlock));
            if (&call - calls == 2)
            {
                ASSERT_EQ(engine->createChannelGroup("inner", &inner), ZIRK_OK);
            }
            EXPECT_EQ(outer->addGroup(inner), ZIRK_OK);
            EXPECT_EQ(channel->setChannelGroup(inner), ZIRK_OK);
        }
}

// An effect of one group feeds an effect of the other. When one group moves into the other, that closes a feedback
// loop. The mixer must not crash or wait for ever.
TEST_F(Groups, EffectsInNestedGroupsCanFormAFeedbackLoop)
{
    ZIRK::ChannelGroup *groups[2] = {}, *master = nullptr;
    ZIRK::DSP *units[2] = {};
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    for (int i : {0, 1})
    {
        ASSERT_EQ(engine->createChannelGroup("", &groups[i]), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_ECHO, &units[i]), ZIRK_OK);
    }
    EXPECT_EQ(groups[1]->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, units[1]), ZIRK_OK);
    EXPECT_EQ(units[1]->addInput(units[0]), ZIRK_OK);
    EXPECT_EQ(groups[0]->addDSP(0, units[0]), ZIRK_OK);
    for (int i = 0; i < 2; ++i) // moves each group into the other one and out again
    {
        EXPECT_EQ(groups[1]->addGroup(groups[0]), ZIRK_OK);
        EXPECT_EQ(master->addGroup(groups[0]), ZIRK_OK);
        engine.renderBlocks(i);
        EXPECT_EQ(groups[0]->addGroup(groups[1]), ZIRK_OK);
        engine.renderBlocks(2);
        EXPECT_EQ(master->addGroup(groups[1]), ZIRK_OK);
        engine.renderBlocks(2);
    }
    for (int i : {0, 1})
    {
        EXPECT_EQ(groups[i]->release(), ZIRK_OK);
        EXPECT_EQ(units[i]->release(), ZIRK_OK);
    }
}

TEST_F(Groups, ASoundKeepsItsLevelWhenItsOldGroupMovesIntoAPausedGroup)
{
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    EXPECT_EQ(outer->setPaused(true), ZIRK_OK);
    EXPECT_EQ(master->addGroup(inner), ZIRK_OK);
    engine.renderBlocks(2);
    EXPECT_EQ(channel->setChannelGroup(master), ZIRK_OK);
    EXPECT_EQ(outer->addGroup(inner), ZIRK_OK);
    EXPECT_EQ(engine.renderBlocks(1).left(), constant(1, kBlock));
}

// Between two updates, the host moves a channel or group to a louder group and pauses the channel. The sound must fade
// out from its old level.
TEST_F(Groups, ASoundThatMovesToALouderGroupAndPausesFadesOutFromItsOldLevel)
{
    ZIRK::ChannelGroup *master = nullptr, *louder = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("louder", &louder), ZIRK_OK);
    EXPECT_EQ(outer->setVolume(0.1f), ZIRK_OK);
    // The last of these moves also changes the volume of the new group.
    const std::function<void()> moves[] = {[&] { channel->setChannelGroup(master); }, [&] { master->addGroup(inner); },
                                           [&] { louder->setVolume(1), channel->setChannelGroup(louder); }};
    for (const auto &move : moves)
        for (const bool pausesFirst : {false, true})
        {
            SCOPED_TRACE(2 * (&move - moves) + pausesFirst);
            EXPECT_EQ(louder->setPaused(true), ZIRK_OK); // during a pause the new volume takes effect without a ramp
            EXPECT_EQ(louder->setVolume(0.1f), ZIRK_OK);
            EXPECT_EQ(louder->setPaused(false), ZIRK_OK);
            engine.renderBlocks(2);
            pausesFirst ? void(channel->setPaused(true)) : move();
            pausesFirst ? move() : void(channel->setPaused(true));
            const Samples heard = engine.renderBlocks(1).left();
            EXPECT_NEAR(heard.front(), 0.1f, 1e-3f);
            EXPECT_LT(difference(Samples(heard.begin(), heard.end() - 1), Samples(heard.begin() + 1, heard.end())),
                      3e-3f);
            EXPECT_EQ(heard.back(), 0);
            EXPECT_EQ(outer->addGroup(inner), ZIRK_OK);
            EXPECT_EQ(channel->setChannelGroup(inner), ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        }
}

// Between two updates, the host pauses a channel, and moves the channel or its group. The pause still takes effect on
// the exact sample.
TEST_F(Groups, ASoundThatMovesAndPausesStopsOnTheExactSample)
{
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    for (const Member &member : members())
    {
        engine.renderBlocks(2);
        EXPECT_EQ(channel->setPaused(true), ZIRK_OK);
        member.moveTo(master);
        EXPECT_EQ(peak(engine.renderBlocks(1).left()), 0) << member.name;
        member.moveTo(outer);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    }
}

TEST_F(Groups, StoppingASoundWhoseGroupMovesToALouderGroupDoesNotClick)
{
    ZIRK::ChannelGroup *master = nullptr;
    ZIRK::Channel *secondChannel = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(engine->playSound(ones, inner, false, &secondChannel), ZIRK_OK);
    EXPECT_EQ(outer->setVolume(0.1f), ZIRK_OK);
    EXPECT_NEAR(renderLevel(), 0.2f, 1e-6f);
    EXPECT_EQ(master->addGroup(inner), ZIRK_OK);
    EXPECT_EQ(secondChannel->stop(), ZIRK_OK);
    const Samples heard = engine.renderBlocks(1).left();
    // The sound that continues gets louder all the time, from 0.1 to 1.
    EXPECT_GE(*std::min_element(heard.begin(), heard.end()), 0.1f - 1e-6f);
    EXPECT_EQ(heard.back(), 1);
}

// Many hosts call setActive after addDSP.
TEST_F(Groups, ActivatingANewUnitDoesNotEndAPause)
{
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_LOWPASS, &unit), ZIRK_OK);
    for (ZIRK::ChannelControl *const control :
         {static_cast<ZIRK::ChannelControl *>(outer), static_cast<ZIRK::ChannelControl *>(channel)})
    {
        EXPECT_EQ(control->setPaused(true), ZIRK_OK);
        EXPECT_EQ(control->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
        EXPECT_EQ(unit->setActive(true), ZIRK_OK);
        EXPECT_EQ(renderLevel(), 0);
        EXPECT_EQ(control->setPaused(false), ZIRK_OK);
        EXPECT_NEAR(renderLevel(), 1, 1e-3f);
        EXPECT_EQ(control->removeDSP(unit), ZIRK_OK);
    }
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST_F(Groups, ChannelsAndGroupsInAReleasedGroupContinueInTheMasterGroup)
{
    ZIRK::ChannelGroup *master = nullptr, *parent = nullptr;
    engine->getMasterChannelGroup(&master);
    outer->setVolume(0.5f);
    EXPECT_EQ(outer->release(), ZIRK_OK);
    EXPECT_EQ(outer->setVolume(1), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(inner->getParentGroup(&parent), ZIRK_OK);
    EXPECT_EQ(parent, master);
    EXPECT_EQ(renderLevel(), 1);
    EXPECT_EQ(inner->release(), ZIRK_OK);
    int channels = 0;
    EXPECT_EQ(master->getNumChannels(&channels), ZIRK_OK);
    EXPECT_EQ(channels, 1);
    EXPECT_EQ(renderLevel(), 1);
    EXPECT_EQ(master->release(), ZIRK_ERR_BAD_HANDLE);
}

TEST_F(Groups, AGroupCannotContainItself)
{
    EXPECT_EQ(inner->addGroup(outer), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(inner->addGroup(inner), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK::DSPConnection *connection = nullptr;
    EXPECT_EQ(outer->addGroup(inner, true, &connection), ZIRK_OK); // `inner` is already in `outer`
    EXPECT_EQ(connection->setMix(1), ZIRK_OK);
    int groups = 0;
    EXPECT_EQ(outer->getNumGroups(&groups), ZIRK_OK);
    EXPECT_EQ(groups, 1);
    EXPECT_EQ(renderLevel(), 1);
}

TEST_F(Groups, StopEndsAllChannelsInTheGroup)
{
    ZIRK::Channel *secondChannel = nullptr;
    ASSERT_EQ(engine->playSound(ones, outer, false, &secondChannel), ZIRK_OK);
    bool playing = false;
    EXPECT_EQ(outer->isPlaying(&playing), ZIRK_OK);
    EXPECT_TRUE(playing);
    EXPECT_EQ(outer->stop(), ZIRK_OK);
    EXPECT_EQ(outer->isPlaying(&playing), ZIRK_OK);
    EXPECT_FALSE(playing);
    EXPECT_EQ(renderLevel(), 0);
}

TEST_F(Groups, NamesAreCutToTheBuffer)
{
    char name[4];
    EXPECT_EQ(inner->getName(name, sizeof name), ZIRK_OK);
    EXPECT_STREQ(name, "inn");
    ZIRK::ChannelGroup *nameless = nullptr;
    ASSERT_EQ(engine->createChannelGroup(nullptr, &nameless), ZIRK_OK);
    char buffer[16];
    EXPECT_EQ(nameless->getName(buffer, sizeof buffer), ZIRK_OK);
    EXPECT_STREQ(buffer, "(null)");
}

// A rolloff callback. Its first call releases a group and stores the result.
ZIRK::ChannelGroup *gGroupToRelease;
ZIRK_RESULT gReleaseResult;
float releaseGroupInRolloff(ZIRK_CHANNELCONTROL *, float)
{
    if (ZIRK::ChannelGroup *group = std::exchange(gGroupToRelease, nullptr))
        gReleaseResult = group->release();
    return 1;
}

// When a 3D sound in a paused group may become audible, the engine calls the host's rolloff callback. Here the callback
// releases that group.
TEST(ReleasedGroups, ARolloffCallbackCanReleaseTheGroupWhoseChannelsStart)
{
    OfflineEngine engine;
    void (*const calls[])(ZIRK::ChannelGroup *, ZIRK::ChannelGroup *) = {
        [](ZIRK::ChannelGroup *group, ZIRK::ChannelGroup *) { group->setPaused(false); },
        [](ZIRK::ChannelGroup *group, ZIRK::ChannelGroup *) { group->release(); },
        [](ZIRK::ChannelGroup *group, ZIRK::ChannelGroup *otherGroup) { otherGroup->addGroup(group); },
    };
    ASSERT_EQ(engine->set3DRolloffCallback(releaseGroupInRolloff), ZIRK_OK);
    const Samples one = constant(1, 100 * 512);
    ZIRK::Sound *sound = engine.sound(mono(one), 48000, ZIRK_3D);
    for (const auto call : calls)
    {
        ZIRK::ChannelGroup *parent = nullptr, *group = nullptr, *otherGroup = nullptr;
        for (ZIRK::ChannelGroup **each : {&parent, &group, &otherGroup})
            ASSERT_EQ(engine->createChannelGroup("", each), ZIRK_OK);
        const bool isParentPaused = call == calls[2];
        ASSERT_EQ(parent->addGroup(group), ZIRK_OK);
        ASSERT_EQ((isParentPaused ? parent : group)->setPaused(true), ZIRK_OK);
        ZIRK::Channel *channel = nullptr;
        ASSERT_EQ(engine->playSound(sound, group, false, &channel), ZIRK_OK);
        gGroupToRelease = group;
        call(group, otherGroup);
        EXPECT_EQ(gGroupToRelease, nullptr);
        // In the second case, the host's own call of release is not finished yet, so the callback's call fails.
        EXPECT_EQ(gReleaseResult, call == calls[1] ? ZIRK_ERR_BAD_HANDLE : ZIRK_OK);
        EXPECT_GT(engine.renderBlocks(2).left().back(), 0);
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        EXPECT_EQ(parent->release(), ZIRK_OK);
        EXPECT_EQ(otherGroup->release(), ZIRK_OK);
    }
}

// The pitch of a group can be almost 0 for a moment: for example, when the group moves away very fast, the Doppler
// effect lowers its pitch. When the pitch is normal again, the group's sounds must be heard again.
TEST(SlowGroups, ASoundIsHeardAgainWhenItsGroupSpeedsUpFromStandstill)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *outer = nullptr, *inner = nullptr;
    ASSERT_EQ(engine->createChannelGroup("outer", &outer), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("inner", &inner), ZIRK_OK);
    ASSERT_EQ(outer->addGroup(inner), ZIRK_OK);
    ASSERT_EQ(inner->setPitch(0.5f), ZIRK_OK);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, 512)), 48000, ZIRK_LOOP_NORMAL));
    ASSERT_EQ(channel->setChannelGroup(inner), ZIRK_OK);
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
    for (const float pitch : {0.000001f, 1.0f})
    {
        ASSERT_EQ(outer->setPitch(pitch), ZIRK_OK);
        engine.renderBlocks(4);
    }
    // A centred mono sound has the gain sqrt(0.5) in each speaker.
    EXPECT_NEAR(engine.renderBlocks(1).left().back(), std::sqrt(0.5f), 1e-3f);
    EXPECT_EQ(inner->release(), ZIRK_OK);
    EXPECT_EQ(outer->release(), ZIRK_OK);
}
} // namespace
