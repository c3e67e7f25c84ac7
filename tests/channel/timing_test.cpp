// Delays and fades of channels and groups happen on their exact sample.
#include "support/offline_engine.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 512;

uint64_t parentClockOf(ZIRK::ChannelControl *control)
{
    uint64_t clock = 0, parent = 0;
    EXPECT_EQ(control->getDSPClock(&clock, &parent), ZIRK_OK);
    return parent;
}

class Timing : public testing::Test
{
protected:
    // Returns a paused channel with a constant signal of 1.
    ZIRK::Channel *playOnes()
    {
        const Samples one = constant(1.0f, 40 * kBlock);
        return engine.playPaused(engine.sound(stereo(one, one)));
    }
    Samples render(int blocks) { return engine.renderBlocks(blocks).left(); }

    OfflineEngine engine;
};

TEST_F(Timing, ADelayStartsAndStopsOnItsSamples)
{
    for (const auto &[from, to] : std::vector<std::pair<int, int>>{{100, 300}, {511, 513}, {512, 1024}, {1500, 1501}})
    {
        ZIRK::Channel *channel = playOnes();
        const uint64_t now = parentClockOf(channel);
        EXPECT_EQ(channel->setDelay(now + from, now + to, true), ZIRK_OK);
        channel->setPaused(false);
        Samples expected = silence(4 * kBlock);
        std::fill(expected.begin() + from, expected.begin() + to, 1.0f);
        EXPECT_EQ(render(4), expected) << from << " to " << to;
        render(2);
        bool playing = true;
        channel->isPlaying(&playing);
        EXPECT_FALSE(playing) << from;
    }
}

TEST_F(Timing, ADelayKeepsTheSoundWaitingAtItsBeginning)
{
    Samples count;
    for (int i = 0; i < 2 * kBlock; ++i)
        count.push_back(float(i + 1) / 4096);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(count, count)));
    channel->setDelay(parentClockOf(channel) + 700, 0, false);
    channel->setPaused(false);
    const Samples out = render(4);
    EXPECT_EQ(Samples(out.begin(), out.begin() + 700), silence(700));
    EXPECT_EQ(Samples(out.begin() + 700, out.begin() + 700 + 2 * kBlock), count);
}

TEST_F(Timing, ADelayEndWithoutAStopActsAsAPause)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("scene", &group), ZIRK_OK);
    ZIRK::Channel *channel = playOnes();
    channel->setChannelGroup(group);
    channel->setPaused(false);
    // `stopchannels` is true here. It has no effect, because no end is set.
    EXPECT_EQ(group->setDelay(parentClockOf(group) + 100, 0, true), ZIRK_OK);
    EXPECT_EQ(render(1).back(), 1);
    EXPECT_EQ(group->setDelay(0, parentClockOf(group) + 200, false), ZIRK_OK);
    const Samples out = render(3);
    EXPECT_EQ(out[199], 1);
    EXPECT_EQ(out[200], 0);
    EXPECT_EQ(group->setDelay(0, 0, false), ZIRK_OK);
    EXPECT_EQ(render(1), constant(1, kBlock));
}

TEST_F(Timing, AVolumeSetBeforeADelayedStartAppliesFromTheFirstSample)
{
    for (const bool onGroup : {false, true})
        for (const int gap : {100, kBlock, kBlock + 100})
        {
            ZIRK::ChannelGroup *group = nullptr;
            ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            ZIRK::Channel *channel = playOnes();
            channel->setChannelGroup(group);
            channel->setPaused(false);
            EXPECT_EQ(render(1), constant(1, kBlock));
            ZIRK::ChannelControl *control = onGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
            EXPECT_EQ(control->setDelay(parentClockOf(control) + uint64_t(gap), 0, false), ZIRK_OK);
            EXPECT_EQ(control->setVolume(0.5f), ZIRK_OK);
            Samples expected = silence(gap);
            expected.resize(3 * kBlock, 0.5f);
            EXPECT_EQ(render(3), expected) << onGroup << " " << gap;
            EXPECT_EQ(channel->stop(), ZIRK_OK);
            EXPECT_EQ(group->release(), ZIRK_OK);
            render(1); // the group fades out in this block
        }
}

TEST_F(Timing, AVolumeRaisedFrom0AtTheEndOfAPauseIsRamped)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    ZIRK::Channel *channel = playOnes();
    channel->setChannelGroup(group);
    channel->setPaused(false);
    render(1);
    for (ZIRK::ChannelControl *control :
         {static_cast<ZIRK::ChannelControl *>(group), static_cast<ZIRK::ChannelControl *>(channel)})
    {
        EXPECT_EQ(control->setVolume(0), ZIRK_OK);
        render(2);
        EXPECT_EQ(control->setPaused(true), ZIRK_OK);
        render(2);
        EXPECT_EQ(control->setPaused(false), ZIRK_OK);
        EXPECT_EQ(control->setVolume(1), ZIRK_OK);
        const Samples out = render(1);
        for (int i = 0; i < kBlock; ++i)
            ASSERT_NEAR(out[i], std::min(1.0f, float(i) / 64), 1e-5f) << i;
    }
}

TEST_F(Timing, ADelayThatEndsBeforeItStartsIsRefused)
{
    ZIRK::Channel *channel = playOnes();
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(channel->setDelay(1000, 500, false), ZIRK_ERR_BAD_ARGUMENT);
    uint64_t start = 0, end = 0; // getDelay returns the last values, although they were refused
    EXPECT_EQ(channel->getDelay(&start, &end), ZIRK_OK);
    EXPECT_EQ(start, 1000u);
    EXPECT_EQ(end, 500u);
}

TEST_F(Timing, ADelayEndCutsTheTailOfEffects)
{
    for (const bool onGroup : {false, true})
        for (const bool stops : {false, true})
        {
            ZIRK::ChannelGroup *group = nullptr;
            ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            ZIRK::DSP *echo = nullptr;
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);
            ZIRK::Channel *channel = playOnes();
            channel->setChannelGroup(group);
            channel->setPaused(false);
            ZIRK::ChannelControl *control = onGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
            EXPECT_EQ(control->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, echo), ZIRK_OK);
            EXPECT_EQ(echo->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 10), ZIRK_OK);
            render(4);
            EXPECT_EQ(control->setDelay(0, parentClockOf(control) + 100, stops), ZIRK_OK);
            const Samples out = render(4);
            EXPECT_GT(out[99], 1);
            // The sound ends exactly at sample 100. Its echo fades out over the next 64 samples.
            EXPECT_NEAR(out[100], 1, 0.01f) << onGroup << stops;
            EXPECT_EQ(Samples(out.begin() + 164, out.end()), silence(int(out.size()) - 164)) << onGroup << stops;
            EXPECT_EQ(group->stop(), ZIRK_OK);
            EXPECT_EQ(group->release(), ZIRK_OK);
            EXPECT_EQ(echo->release(), ZIRK_OK);
        }
}

// Returns the volume at a frame when these points (frame and volume) are set. The volume moves linearly from point to
// point, and stays the same after the last one.
float envelope(const std::vector<std::pair<int, float>> &points, int frame)
{
    for (size_t i = 1; i < points.size(); ++i)
        if (frame < points[i].first)
        {
            const auto &[from, volume] = points[i - 1];
            return volume + (points[i].second - volume) * float(frame - from) / float(points[i].first - from);
        }
    return points.back().second;
}

TEST_F(Timing, FadePointsDrawStraightLinesOnChannelsAndGroups)
{
    const std::vector<std::pair<int, float>> points = {{0, 0.0f},     {300, 1.0f},  {900, 0.25f},
                                                       {1000, 0.25f}, {9000, 1.0f}, {9800, 0.0f}};
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("fades", &group), ZIRK_OK);
    for (const bool onGroup : {false, true})
    {
        ZIRK::Channel *channel = playOnes();
        channel->setChannelGroup(group);
        ZIRK::ChannelControl *control = onGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
        const uint64_t now = parentClockOf(control);
        for (const auto &[clock, volume] : points)
            EXPECT_EQ(control->addFadePoint(now + clock, volume), ZIRK_OK);
        channel->setPaused(false);
        const Samples out = render(20);
        for (int i = 0; i < int(out.size()); ++i)
            ASSERT_NEAR(out[i], envelope(points, i), 1e-6f) << i << (onGroup ? " on the group" : "");
        channel->stop();
        render(1);
    }
}

TEST_F(Timing, AFadeStartsWithTheDelayAlsoWithAUnitAtTheHead)
{
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
    for (const bool hasHeadUnit : {false, true})
    {
        ZIRK::Channel *channel = playOnes();
        EXPECT_EQ(hasHeadUnit ? channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit) : ZIRK_OK, ZIRK_OK);
        const uint64_t start = parentClockOf(channel) + 700;
        EXPECT_EQ(channel->setDelay(start, 0), ZIRK_OK);
        EXPECT_EQ(channel->addFadePoint(start, 0), ZIRK_OK);
        EXPECT_EQ(channel->addFadePoint(start + 200, 1), ZIRK_OK);
        channel->setPaused(false);
        const Samples out = render(3);
        for (int i = 0; i < int(out.size()); ++i)
            ASSERT_NEAR(out[i], envelope({{700, 0.0f}, {900, 1.0f}}, std::max(i, 700)), 2e-4f) << i << hasHeadUnit;
        channel->stop();
        render(1);
    }
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST_F(Timing, AFadePointRampTakes64SamplesAndRemovesLaterPoints)
{
    ZIRK::Channel *channel = playOnes();
    const uint64_t now = parentClockOf(channel);
    channel->addFadePoint(now + 100, 1);
    channel->addFadePoint(now + 5000, 0.5f);
    EXPECT_EQ(channel->setFadePointRamp(now + 1000, 0), ZIRK_OK);
    unsigned int count = 8;
    uint64_t clocks[8];
    float volumes[8];
    ASSERT_EQ(channel->getFadePoints(&count, clocks, volumes), ZIRK_OK);
    ASSERT_EQ(count, 3u);
    EXPECT_EQ(clocks[1], now + 936); // the ramp begins 64 samples before its end at 1000
    EXPECT_EQ(clocks[2], now + 1000);
    EXPECT_EQ(volumes[2], 0);
    count = 1;
    EXPECT_EQ(channel->getFadePoints(&count, clocks, nullptr), ZIRK_OK);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(channel->removeFadePoints(now + 500, now + 100), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->removeFadePoints(0, UINT64_MAX), ZIRK_OK);
    EXPECT_EQ(channel->getFadePoints(&count, nullptr, nullptr), ZIRK_OK);
    EXPECT_EQ(count, 0u);
}

TEST_F(Timing, ALateFadePointRampStartsAtTheCurrentVolume)
{
    ZIRK::Channel *channel = playOnes();
    channel->setPaused(false);
    render(2);
    ZIRK::ChannelGroup *master = nullptr;
    engine->getMasterChannelGroup(&master);
    for (ZIRK::ChannelControl *control : std::initializer_list<ZIRK::ChannelControl *>{master, channel})
    {
        // Usually a ramp takes 64 samples, but here only 20 are left.
        EXPECT_EQ(control->setFadePointRamp(parentClockOf(control) + 20, 0), ZIRK_OK);
        const Samples out = render(1);
        for (int i = 0; i < kBlock; ++i)
            ASSERT_NEAR(out[i], envelope({{0, 1.0f}, {20, 0.0f}}, i), 2e-4f) << i;
        EXPECT_EQ(control->setFadePointRamp(parentClockOf(control) + 64, 1), ZIRK_OK);
        render(1);
    }
}

TEST_F(Timing, ARampAfterACancelledFadeStartsFromTheFullVolume)
{
    ZIRK::Channel *channel = playOnes();
    channel->addFadePoint(parentClockOf(channel), 0.25f);
    channel->setPaused(false);
    EXPECT_EQ(render(2).back(), 0.25f);
    EXPECT_EQ(channel->removeFadePoints(0, UINT64_MAX), ZIRK_OK);
    EXPECT_EQ(channel->setFadePointRamp(parentClockOf(channel) + 200, 0), ZIRK_OK);
    const Samples out = render(1);
    EXPECT_NEAR(out[0], 0.25f, 0.01f) << "no step";
    for (int i = 64; i < kBlock; ++i)
        ASSERT_NEAR(out[i], envelope({{136, 1.0f}, {200, 0.0f}}, std::max(i, 136)), 2e-4f) << i;
}

// A fade over 20 blocks is cancelled in its middle. What the host does next must start from the current volume.
TEST_F(Timing, ACancelledFadeKeepsItsCurrentVolume)
{
    using Control = ZIRK::ChannelControl;
    struct Case
    {
        const char *what;
        std::function<void(Control *, uint64_t now)> change;
        float middle, end;
    };
    const Case cases[] = {
        {"no further call", [](Control *, uint64_t) {}, 0.5f, 0.5f},
        {"the same again", [](Control *control, uint64_t now) { control->removeFadePoints(now, UINT64_MAX); }, 0.5f,
         0.5f},
        {"a fade-out", [](Control *control, uint64_t now) { control->setFadePointRamp(now + 64, 0); }, 0, 0},
        {"another fade", [](Control *control, uint64_t now) { control->addFadePoint(now + 4 * kBlock, 0); }, 0.25f, 0},
    };
    for (const bool isGroup : {false, true})
        // If `isAudible` is false, the volume of the channel is 0 during the fade.
        for (const bool isAudible : {true, false})
            for (const Case &test : cases)
            {
                SCOPED_TRACE(testing::Message() << test.what << isGroup << isAudible);
                ZIRK::ChannelGroup *group = nullptr;
                ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
                ZIRK::Channel *channel = playOnes();
                channel->setChannelGroup(group);
                channel->setPaused(false);
                Control *const control = isGroup ? static_cast<Control *>(group) : channel;
                render(2);
                const uint64_t start = parentClockOf(control), now = start + 10 * kBlock;
                control->addFadePoint(start, 0);
                control->addFadePoint(start + 20 * kBlock, 1);
                channel->setVolume(isAudible ? 1.0f : 0.0f);
                render(10);
                channel->setVolume(1);
                EXPECT_EQ(control->removeFadePoints(now, UINT64_MAX), ZIRK_OK);
                test.change(control, now);
                const Samples out = render(7);
                if (isAudible) // otherwise the channel's own volume ramps up here
                {
                    EXPECT_NEAR(out[0], 0.5f, 1e-4f);
                }
                EXPECT_NEAR(out[2 * kBlock], test.middle, 1e-4f);
                EXPECT_NEAR(out[6 * kBlock], test.end, 1e-4f);
                channel->stop();
                group->release();
            }
}

// A channel moves to another group during a fade. The clock of its old group runs faster, and is ahead of the clock of
// the new group.
TEST_F(Timing, AFadePlannedAfterAMoveReplacesTheOldOne)
{
    ZIRK::ChannelGroup *fast = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &fast), ZIRK_OK);
    fast->setPitch(2);
    ZIRK::Channel *channel = playOnes();
    channel->setChannelGroup(fast);
    channel->addFadePoint(parentClockOf(channel), 1);
    channel->addFadePoint(parentClockOf(channel) + 40 * kBlock, 0.5f);
    channel->setPaused(false);
    EXPECT_NEAR(render(10).back(), 0.75f, 1e-3f);
    channel->setChannelGroup(nullptr);
    const uint64_t now = parentClockOf(channel);
    channel->removeFadePoints(now, UINT64_MAX);
    channel->addFadePoint(now, 0.75f);
    channel->addFadePoint(now + 4 * kBlock, 0);
    EXPECT_NEAR(render(2).back(), 0.375f, 1e-3f);
    render(2);
    EXPECT_EQ(peak(render(8)), 0);
}

TEST_F(Timing, AFadeOutDuringSilenceStaysSilentAfterwards)
{
    ZIRK::Channel *channel = playOnes();
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    channel->setChannelGroup(group);
    channel->setPaused(false);
    const struct
    {
        const char *what;
        ZIRK::ChannelControl *fading;
        std::function<void(bool)> setSilent;
    } cases[] = {{"muted", channel, [&](bool on) { channel->setMute(on); }},
                 {"paused", channel, [&](bool on) { channel->setPaused(on); }},
                 {"nothing plays", group, [&](bool on) { channel->setPaused(on); }}};
    for (const auto &[what, fading, setSilent] : cases)
    {
        EXPECT_EQ(render(2).back(), 1) << what;
        setSilent(true);
        render(2);
        const uint64_t now = parentClockOf(fading);
        fading->addFadePoint(now, 1);
        fading->addFadePoint(now + kBlock - 1, 0);
        render(1);
        setSilent(false);
        EXPECT_EQ(peak(render(2)), 0) << what;
        fading->removeFadePoints(0, UINT64_MAX);
    }
}

TEST_F(Timing, TheAudibilityOfAFadeInIsItsFinalVolume)
{
    ZIRK::Channel *channel = playOnes();
    const auto audibility = [&]
    {
        float audible = -1;
        render(2);
        EXPECT_EQ(channel->getAudibility(&audible), ZIRK_OK);
        return audible;
    };
    const uint64_t now = parentClockOf(channel);
    channel->addFadePoint(now, 0.1f);
    channel->addFadePoint(now + 4 * kBlock, 1);
    channel->addFadePoint(now + 4 * kBlock, 0.2f); // replaces the point at the same time
    channel->setPaused(false);
    EXPECT_EQ(audibility(), 0.2f);
    render(4);
    channel->addFadePoint(now + 100 * kBlock, 0.5f);
    EXPECT_EQ(audibility(), 0.5f);
    channel->removeFadePoints(now + 100 * kBlock, UINT64_MAX);
    EXPECT_EQ(audibility(), 0.2f);
}

TEST_F(Timing, TheAudibilityOfAFadeOutIsItsCurrentVolume)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    ZIRK::Channel *channel = playOnes();
    channel->setChannelGroup(group);
    channel->setPaused(false);
    for (ZIRK::ChannelControl *fading : {static_cast<ZIRK::ChannelControl *>(channel), //
                                         static_cast<ZIRK::ChannelControl *>(group)})
    {
        const uint64_t now = parentClockOf(fading);
        fading->addFadePoint(now, 1);
        fading->addFadePoint(now + 10 * kBlock, 0);
        for (int block = 0; block < 10; ++block)
        {
            float audible = -1;
            render(1); // audibility changes with an update
            EXPECT_EQ(channel->getAudibility(&audible), ZIRK_OK);
            EXPECT_NEAR(audible, 1 - float(block) / 10, 1e-6f);
        }
        fading->removeFadePoints(0, UINT64_MAX);
        render(2);
    }
}

// A group has faded out and stopped its sound. Before the next block, the group is released, or its fade is removed.
// The sound must not be heard again.
TEST_F(Timing, ASoundThatEndedWithItsGroupIsNotHeardAgain)
{
    using Change = void (*)(ZIRK::ChannelGroup *);
    const std::pair<const char *, Change> changes[] = {
        {"released", [](ZIRK::ChannelGroup *group) { group->release(); }},
        {"used again", [](ZIRK::ChannelGroup *group)
         {
             group->setDelay(0, 0);
             group->removeFadePoints(0, UINT64_MAX);
         }}};
    for (const auto &[name, change] : changes)
        for (const int last : {100, kBlock}) // number of frames that the sound plays in its last block
        {
            ZIRK::ChannelGroup *group = nullptr;
            ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            ZIRK::Channel *channel = playOnes();
            channel->setChannelGroup(group);
            channel->setPaused(false);
            const uint64_t end = parentClockOf(group) + uint64_t(kBlock + last);
            group->addFadePoint(end - kBlock, 1);
            group->addFadePoint(end, 0);
            EXPECT_EQ(group->setDelay(0, end, true), ZIRK_OK);
            render(2);
            change(group);
            EXPECT_LT(peak(render(4)), 0.01f) << name << " " << last;
            group->release();
        }
}

TEST_F(Timing, ASoundThatEndsJustBeforeItsGroupPausesIsNotHeardAgain)
{
    ZIRK::ChannelGroup *outer = nullptr, *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &outer), ZIRK_OK);
    const std::function<void(bool)> waysToPause[] = {
        [&](bool isPaused) { outer->setPaused(isPaused); },
        [&](bool isPaused) { outer->setDelay(isPaused ? parentClockOf(outer) + 1000 * kBlock : 0, 0, false); }};
    for (const auto &setGroupPaused : waysToPause)
        for (const bool isPlannedForGroup : {false, true})
            for (const int last : {100, kBlock}) // number of frames that the sound plays in its last block
            {
                SCOPED_TRACE(testing::Message()
                             << &setGroupPaused - waysToPause << " " << isPlannedForGroup << " " << last);
                ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
                EXPECT_EQ(outer->addGroup(group), ZIRK_OK);
                ZIRK::Channel *channel = playOnes();
                channel->setChannelGroup(group);
                ZIRK::ChannelControl *ending = channel;
                if (isPlannedForGroup)
                    ending = group;
                EXPECT_EQ(ending->setDelay(0, parentClockOf(ending) + uint64_t(kBlock + last), true), ZIRK_OK);
                channel->setPaused(false);
                EXPECT_EQ(render(2)[kBlock + last - 1], 1);
                setGroupPaused(true);
                render(2);
                bool isPlaying = false;
                EXPECT_EQ(channel->isPlaying(&isPlaying), ZIRK_ERR_BAD_HANDLE);
                setGroupPaused(false);
                EXPECT_EQ(group->release(), ZIRK_OK);
            }
}

// A game sets its time scale to 0 and back to 1.
TEST_F(Timing, APitchOf0StopsAndResumesWithoutAClick)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("game", &group), ZIRK_OK);
    ZIRK::Channel *channel = playOnes();
    channel->setChannelGroup(group);
    channel->setPaused(false);
    ZIRK::ChannelControl *const controls[] = {channel, group};
    EXPECT_EQ(render(2).back(), 1);
    for (ZIRK::ChannelControl *control : controls)
    {
        control->setPitch(0);
        Samples heard = render(3);
        EXPECT_EQ(heard.back(), 0);
        const uint64_t clock = parentClockOf(channel);
        render(5);
        EXPECT_TRUE(control == channel || parentClockOf(channel) == clock) << "the group's clock is stopped";
        control->setPitch(1);
        const Samples again = render(3);
        heard.insert(heard.end(), again.begin(), again.end());
        EXPECT_EQ(heard.back(), 1);
        for (size_t i = 1; i < heard.size(); ++i)
            ASSERT_NEAR(heard[i], heard[i - 1], 1.5f / 64 + 1e-5f) << i;
    }
}

TEST(ShortBlocks, APitchOf0LeavesNoClick)
{
    for (const unsigned int length : {64u, 32u})
    {
        OfflineEngine engine({.blockLength = length});
        ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 4096))));
        Samples heard = engine.renderBlocks(4).left();
        channel->setPitch(0);
        const Samples after = engine.renderBlocks(4).left();
        heard.insert(heard.end(), after.begin(), after.end());
        EXPECT_EQ(heard.back(), 0);
        for (size_t i = 4 * length; i < heard.size(); ++i)
            ASSERT_LE(std::abs(heard[i] - heard[i - 1]), 1.5f / float(length) + 1e-5f) << i;
    }
}

TEST_F(Timing, ASoundStartedInAGroupAtPitch0PlaysItsAttackLater)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("game", &group), ZIRK_OK);
    render(2);
    EXPECT_EQ(group->setPitch(0), ZIRK_OK);
    ZIRK::Channel *channel = playOnes();
    channel->setChannelGroup(group);
    channel->setPaused(false);
    EXPECT_EQ(peak(render(2)), 0);
    EXPECT_EQ(group->setPitch(1), ZIRK_OK);
    EXPECT_EQ(render(1), constant(1, kBlock));
}

// The group was paused when its pitch became 0, so there is no last sample from which the sound could fade out.
TEST_F(Timing, ASoundWhosePitchBecomes0DuringAPauseStaysSilent)
{
    ZIRK::ChannelGroup *game = nullptr, *music = nullptr;
    ASSERT_EQ(engine->createChannelGroup("game", &game), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("music", &music), ZIRK_OK);
    ASSERT_EQ(game->addGroup(music), ZIRK_OK);
    ZIRK::Channel *channel = playOnes();
    channel->setChannelGroup(music);
    channel->setPaused(false);
    EXPECT_EQ(render(2).back(), 1);
    game->setPaused(true);
    render(3);
    music->setPitch(0);
    render(1);
    game->setPaused(false);
    for (const float sample : render(3))
        ASSERT_EQ(sample, 0);
}

// A game joins short pieces of speech. A replay then changes their speed while they play.
TEST_F(Timing, SoundsJoinWithoutAGapAtAnySpeed)
{
    constexpr int kLength = 1000;
    for (const auto &[rate, backwards] : {std::pair{48000, false}, {48000, true}, {44100, false}, {44100, true}})
    {
        SCOPED_TRACE(rate);
        SCOPED_TRACE(backwards ? "backwards" : "forwards");
        ZIRK::ChannelGroup *group = nullptr;
        ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        const Samples one = constant(1.0f, kLength);
        ZIRK::Sound *piece = engine.sound(stereo(one, one), rate);
        uint64_t start = 0, parent = 0;
        EXPECT_EQ(group->getDSPClock(&start, &parent), ZIRK_OK);
        for (int i = 0; i < 30; ++i)
        {
            const uint64_t from = start + uint64_t(i * kLength) * 48000 / rate;
            const uint64_t to = start + uint64_t((i + 1) * kLength) * 48000 / rate;
            ZIRK::Channel *channel = engine.playPaused(piece);
            EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
            if (backwards)
            {
                EXPECT_EQ(channel->setFrequency(float(-rate)), ZIRK_OK);
                EXPECT_EQ(channel->setPosition(kLength - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            }
            else // 1/16 of a frame, as for a piece that starts between two samples of the output
                EXPECT_EQ(channel->setPosition(1 << 28, ZIRK_TIMEUNIT_PCMFRACTION), ZIRK_OK);
            EXPECT_EQ(channel->setDelay(from, to, true), ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        }
        constexpr float kPitches[] = {1, 0.31f, 0.87f, 0.2f, 1.7f, 0.5f};
        for (int i = 0; i < 36; ++i)
        {
            EXPECT_EQ(group->setPitch(kPitches[i % 6]), ZIRK_OK);
            EXPECT_EQ(render(1), constant(1.0f, kBlock)) << "block " << i;
        }
        EXPECT_EQ(group->stop(), ZIRK_OK);
        render(2);
    }
}

TEST_F(Timing, AGroupsPitchScalesTheClockOfItsChannels)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("slow", &group), ZIRK_OK);
    group->setPitch(0.5f);
    render(1);
    const Samples count = []
    {
        Samples samples;
        for (int i = 0; i < 4 * kBlock; ++i)
            samples.push_back(float(i) / 4096);
        return samples;
    }();
    ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(count, count)));
    channel->setChannelGroup(group);
    const uint64_t now = parentClockOf(channel);
    channel->setDelay(now + 100, 0, false); // 100 samples of the group's time are 200 of the output's
    channel->setPaused(false);
    const Samples out = render(2);
    EXPECT_EQ(Samples(out.begin(), out.begin() + 200), silence(200));
    for (int i = 0; i < 800; ++i)
        ASSERT_NEAR(out[200 + i], float(i) / 2 / 4096, 1e-6f) << i;
}
} // namespace
