// Delays and fades of channels and groups must be exact to the sample.
#include "support/offline_engine.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 512;

uint64_t parentClockOf(ZIRK::ChannelControl *control)
{
    uint64_t clock = 0, parentClock = 0;
    EXPECT_EQ(control->getDSPClock(&clock, &parentClock), ZIRK_OK);
    return parentClock;
}

class Timing : public testing::Test
{
protected:
    // Returns a paused channel with a constant signal of 1.
    ZIRK::Channel *createPausedChannel()
    {
        const Samples fullScale = constant(1.0f, 40 * kBlock);
        return engine.playPaused(engine.sound(stereo(fullScale, fullScale)));
    }
    Samples render(int blocks) { return engine.renderBlocks(blocks).left(); }

    OfflineEngine engine;
};

TEST_F(Timing, ADelayStartsAndStopsOnItsSamples)
{
    for (const auto &[start, end] : std::vector<std::pair<int, int>>{{100, 300}, {511, 513}, {512, 1024}, {1500, 1501}})
    {
        ZIRK::Channel *channel = createPausedChannel();
        const uint64_t now = parentClockOf(channel);
        EXPECT_EQ(channel->setDelay(now + start, now + end, true), ZIRK_OK);
        channel->setPaused(false);
        Samples expected = silence(4 * kBlock);
        std::fill(expected.begin() + start, expected.begin() + end, 1.0f);
        EXPECT_EQ(render(4), expected) << start << " to " << end;
        render(2);
        bool isPlaying = true;
        channel->isPlaying(&isPlaying);
        EXPECT_FALSE(isPlaying) << start;
    }
}

TEST_F(Timing, ADelayedSoundStartsFromItsFirstSample)
{
    Samples risingSignal;
    for (int i = 0; i < 2 * kBlock; ++i)
        risingSignal.push_back(float(i + 1) / 4096);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(risingSignal, risingSignal)));
    channel->setDelay(parentClockOf(channel) + 700, 0, false);
    channel->setPaused(false);
    const Samples out = render(4);
    EXPECT_EQ(Samples(out.begin(), out.begin() + 700), silence(700));
    EXPECT_EQ(Samples(out.begin() + 700, out.begin() + 700 + 2 * kBlock), risingSignal);
}

TEST_F(Timing, ADelayEndWithoutAStopActsAsAPause)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("scene", &group), ZIRK_OK);
    ZIRK::Channel *channel = createPausedChannel();
    channel->setChannelGroup(group);
    channel->setPaused(false);
    EXPECT_EQ(group->setDelay(parentClockOf(group) + 100, 0, /*stopchannels*/ true), ZIRK_OK); // no end: stops nothing
    EXPECT_EQ(render(1).back(), 1);
    EXPECT_EQ(group->setDelay(0, parentClockOf(group) + 200, false), ZIRK_OK);
    const Samples out = render(3);
    EXPECT_EQ(out[199], 1);
    EXPECT_EQ(out[200], 0);
    EXPECT_EQ(group->setDelay(0, 0, false), ZIRK_OK);
    EXPECT_EQ(render(1), constant(1, kBlock));
}

TEST_F(Timing, ALaterDelayWithoutAStopKeepsTheStopOfTheEarlierOne)
{
    ZIRK::Channel *channel = createPausedChannel();
    channel->setPaused(false);
    EXPECT_EQ(channel->setDelay(0, parentClockOf(channel) + 1000, true), ZIRK_OK);
    render(1);
    EXPECT_EQ(channel->setDelay(0, parentClockOf(channel) + 200, false), ZIRK_OK);
    EXPECT_EQ(render(3)[200], 0);
    bool isPlaying = true;
    EXPECT_EQ(channel->isPlaying(&isPlaying), ZIRK_ERR_BAD_HANDLE);
}

TEST_F(Timing, AVolumeSetBeforeADelayedStartAppliesFromTheFirstSample)
{
    for (const bool isOnGroup : {false, true})
        for (const int delay : {100, kBlock, kBlock + 100})
        {
            ZIRK::ChannelGroup *group = nullptr;
            ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            ZIRK::Channel *channel = createPausedChannel();
            channel->setChannelGroup(group);
            channel->setPaused(false);
            EXPECT_EQ(render(1), constant(1, kBlock));
            ZIRK::ChannelControl *control = isOnGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
            EXPECT_EQ(control->setDelay(parentClockOf(control) + uint64_t(delay), 0, false), ZIRK_OK);
            EXPECT_EQ(control->setVolume(0.5f), ZIRK_OK);
            Samples expected = silence(delay);
            expected.resize(3 * kBlock, 0.5f);
            EXPECT_EQ(render(3), expected) << isOnGroup << " " << delay;
            EXPECT_EQ(channel->stop(), ZIRK_OK);
            EXPECT_EQ(group->release(), ZIRK_OK);
            render(1); // the group fades out in this block
        }
}

TEST_F(Timing, AVolumeRaisedFrom0AtTheEndOfAPauseIsRamped)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    ZIRK::Channel *channel = createPausedChannel();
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
    ZIRK::Channel *channel = createPausedChannel();
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(channel->setDelay(1000, 500, false), ZIRK_ERR_BAD_ARGUMENT);
    uint64_t start = 0, end = 0; // getDelay returns the values of the last call, although setDelay has refused them
    EXPECT_EQ(channel->getDelay(&start, &end), ZIRK_OK);
    EXPECT_EQ(start, 1000u);
    EXPECT_EQ(end, 500u);
}

TEST_F(Timing, ADelayEndCutsTheTailOfEffects)
{
    for (const bool isOnGroup : {false, true})
        for (const bool stopsChannels : {false, true})
        {
            ZIRK::ChannelGroup *group = nullptr;
            ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            ZIRK::DSP *echo = nullptr;
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);
            ZIRK::Channel *channel = createPausedChannel();
            channel->setChannelGroup(group);
            channel->setPaused(false);
            ZIRK::ChannelControl *control = isOnGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
            EXPECT_EQ(control->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, echo), ZIRK_OK);
            EXPECT_EQ(echo->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 10), ZIRK_OK);
            render(4);
            EXPECT_EQ(control->setDelay(0, parentClockOf(control) + 100, stopsChannels), ZIRK_OK);
            const Samples out = render(4);
            EXPECT_GT(out[99], 1);
            // The sound ends exactly at sample 100. Its echo fades out over the next 64 samples.
            EXPECT_NEAR(out[100], 1, 0.01f) << isOnGroup << stopsChannels;
            EXPECT_EQ(Samples(out.begin() + 164, out.end()), silence(int(out.size()) - 164))
                << isOnGroup << stopsChannels;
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
            const auto &[previousFrame, previousVolume] = points[i - 1];
            return previousVolume + (points[i].second - previousVolume) * float(frame - previousFrame) /
                                        float(points[i].first - previousFrame);
        }
    return points.back().second;
}

TEST_F(Timing, FadePointsDrawStraightLinesOnChannelsAndGroups)
{
    const std::vector<std::pair<int, float>> points = {{0, 0.0f},     {300, 1.0f},  {900, 0.25f},
                                                       {1000, 0.25f}, {9000, 1.0f}, {9800, 0.0f}};
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("fades", &group), ZIRK_OK);
    for (const bool isOnGroup : {false, true})
    {
        ZIRK::Channel *channel = createPausedChannel();
        channel->setChannelGroup(group);
        ZIRK::ChannelControl *control = isOnGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
        const uint64_t now = parentClockOf(control);
        for (const auto &[frame, volume] : points)
            EXPECT_EQ(control->addFadePoint(now + frame, volume), ZIRK_OK);
        channel->setPaused(false);
        const Samples out = render(20);
        for (int i = 0; i < int(out.size()); ++i)
            ASSERT_NEAR(out[i], envelope(points, i), 1e-6f) << i << (isOnGroup ? " on the group" : "");
        channel->stop();
        render(1);
    }
}

TEST_F(Timing, AFadeInFromADelayedStartIsExactEvenWithAUnitAtTheHead)
{
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
    for (const bool hasHeadUnit : {false, true})
    {
        ZIRK::Channel *channel = createPausedChannel();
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
    ZIRK::Channel *channel = createPausedChannel();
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

TEST_F(Timing, AFadePointRampWithLittleTimeLeftStartsAtTheCurrentVolume)
{
    ZIRK::Channel *channel = createPausedChannel();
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
    ZIRK::Channel *channel = createPausedChannel();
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
        const char *nextCall;
        std::function<void(Control *, uint64_t now)> makeNextCall;
        float volumeAfter2Blocks, volumeAfter6Blocks;
    };
    const Case cases[] = {
        {"no further call", [](Control *, uint64_t) {}, 0.5f, 0.5f},
        {"the fade is cancelled again",
         [](Control *control, uint64_t now) { control->removeFadePoints(now, UINT64_MAX); }, 0.5f, 0.5f},
        {"a fade-out", [](Control *control, uint64_t now) { control->setFadePointRamp(now + 64, 0); }, 0, 0},
        {"another fade", [](Control *control, uint64_t now) { control->addFadePoint(now + 4 * kBlock, 0); }, 0.25f, 0},
    };
    for (const bool isGroup : {false, true})
        // If `isAudible` is false, the volume of the channel is 0 during the fade.
        for (const bool isAudible : {true, false})
            for (const Case &test : cases)
            {
                SCOPED_TRACE(testing::Message() << test.nextCall << isGroup << isAudible);
                ZIRK::ChannelGroup *group = nullptr;
                ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
                ZIRK::Channel *channel = createPausedChannel();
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
                test.makeNextCall(control, now);
                const Samples out = render(7);
                if (isAudible) // otherwise the channel's own volume ramps up here
                {
                    EXPECT_NEAR(out[0], 0.5f, 1e-4f);
                }
                EXPECT_NEAR(out[2 * kBlock], test.volumeAfter2Blocks, 1e-4f);
                EXPECT_NEAR(out[6 * kBlock], test.volumeAfter6Blocks, 1e-4f);
                channel->stop();
                group->release();
            }
}

// A channel moves to another group during a fade. The clock of the old group runs faster, so it is ahead of the clock
// of the new group. Even then, a new fade must replace the old fade.
TEST_F(Timing, AFadeSetAfterAChangeOfGroupReplacesTheOldFade)
{
    ZIRK::ChannelGroup *fastGroup = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &fastGroup), ZIRK_OK);
    fastGroup->setPitch(2);
    ZIRK::Channel *channel = createPausedChannel();
    channel->setChannelGroup(fastGroup);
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

TEST_F(Timing, ASoundStaysSilentAfterAFadeOutDuringSilence)
{
    ZIRK::Channel *channel = createPausedChannel();
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    channel->setChannelGroup(group);
    channel->setPaused(false);
    const struct
    {
        const char *reasonForSilence;
        ZIRK::ChannelControl *fadingControl;
        std::function<void(bool)> setSilent;
    } cases[] = {{"muted", channel, [&](bool on) { channel->setMute(on); }},
                 {"paused", channel, [&](bool on) { channel->setPaused(on); }},
                 {"nothing plays", group, [&](bool on) { channel->setPaused(on); }}};
    for (const auto &[reasonForSilence, fadingControl, setSilent] : cases)
    {
        EXPECT_EQ(render(2).back(), 1) << reasonForSilence;
        setSilent(true);
        render(2);
        const uint64_t now = parentClockOf(fadingControl);
        fadingControl->addFadePoint(now, 1);
        fadingControl->addFadePoint(now + kBlock - 1, 0);
        render(1);
        setSilent(false);
        EXPECT_EQ(peak(render(2)), 0) << reasonForSilence;
        fadingControl->removeFadePoints(0, UINT64_MAX);
    }
}

TEST_F(Timing, TheAudibilityOfAFadeInIsItsFinalVolume)
{
    ZIRK::Channel *channel = createPausedChannel();
    const auto renderAndGetAudibility = [&]
    {
        float audibility = -1;
        render(2);
        EXPECT_EQ(channel->getAudibility(&audibility), ZIRK_OK);
        return audibility;
    };
    const uint64_t now = parentClockOf(channel);
    channel->addFadePoint(now, 0.1f);
    channel->addFadePoint(now + 4 * kBlock, 1);
    channel->addFadePoint(now + 4 * kBlock, 0.2f); // replaces the point at the same time
    channel->setPaused(false);
    EXPECT_EQ(renderAndGetAudibility(), 0.2f);
    render(4);
    channel->addFadePoint(now + 100 * kBlock, 0.5f);
    EXPECT_EQ(renderAndGetAudibility(), 0.5f);
    channel->removeFadePoints(now + 100 * kBlock, UINT64_MAX);
    EXPECT_EQ(renderAndGetAudibility(), 0.2f);
}

TEST_F(Timing, TheAudibilityOfAFadeOutIsItsCurrentVolume)
{
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    ZIRK::Channel *channel = createPausedChannel();
    channel->setChannelGroup(group);
    channel->setPaused(false);
    for (ZIRK::ChannelControl *fadingControl : {static_cast<ZIRK::ChannelControl *>(channel), //
                                                static_cast<ZIRK::ChannelControl *>(group)})
    {
        const uint64_t now = parentClockOf(fadingControl);
        fadingControl->addFadePoint(now, 1);
        fadingControl->addFadePoint(now + 10 * kBlock, 0);
        for (int block = 0; block < 10; ++block)
        {
            float audibility = -1;
            render(1); // the audibility follows a fade only in updates
            EXPECT_EQ(channel->getAudibility(&audibility), ZIRK_OK);
            EXPECT_NEAR(audibility, 1 - float(block) / 10, 1e-6f);
        }
        fadingControl->removeFadePoints(0, UINT64_MAX);
        render(2);
    }
}

// A group has faded out and stopped its sound. Before the next block, the group is released, or its fade is removed.
// The sound must not be heard again.
TEST_F(Timing, ASoundThatEndedWithItsGroupIsNotHeardAgain)
{
    using ChangeGroup = void (*)(ZIRK::ChannelGroup *);
    const std::pair<const char *, ChangeGroup> groupChanges[] = {
        {"released", [](ZIRK::ChannelGroup *group) { group->release(); }},
        {"used again", [](ZIRK::ChannelGroup *group)
         {
             group->setDelay(0, 0);
             group->removeFadePoints(0, UINT64_MAX);
         }}};
    for (const auto &[name, changeGroup] : groupChanges)
        for (const int lastBlockFrames : {100, kBlock}) // number of frames that the sound plays in its last block
        {
            ZIRK::ChannelGroup *group = nullptr;
            ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            ZIRK::Channel *channel = createPausedChannel();
            channel->setChannelGroup(group);
            channel->setPaused(false);
            const uint64_t end = parentClockOf(group) + uint64_t(kBlock + lastBlockFrames);
            group->addFadePoint(end - kBlock, 1);
            group->addFadePoint(end, 0);
            EXPECT_EQ(group->setDelay(0, end, true), ZIRK_OK);
            render(2);
            changeGroup(group);
            EXPECT_LT(peak(render(4)), 0.01f) << name << " " << lastBlockFrames;
            group->release();
        }
}

TEST_F(Timing, ASoundThatEndsJustBeforeItsGroupPausesIsNotHeardAgain)
{
    ZIRK::ChannelGroup *outerGroup = nullptr, *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &outerGroup), ZIRK_OK);
    const std::function<void(bool)> waysToPause[] = {
        [&](bool isPaused) { outerGroup->setPaused(isPaused); }, [&](bool isPaused)
        { outerGroup->setDelay(isPaused ? parentClockOf(outerGroup) + 1000 * kBlock : 0, 0, false); }};
    for (const auto &setGroupPaused : waysToPause)
        for (const bool endsWithGroup : {false, true})
            for (const int lastBlockFrames : {100, kBlock}) // number of frames that the sound plays in its last block
            {
                SCOPED_TRACE(testing::Message()
                             << &setGroupPaused - waysToPause << " " << endsWithGroup << " " << lastBlockFrames);
                ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
                EXPECT_EQ(outerGroup->addGroup(group), ZIRK_OK);
                ZIRK::Channel *channel = createPausedChannel();
                channel->setChannelGroup(group);
                ZIRK::ChannelControl *endingControl = channel;
                if (endsWithGroup)
                    endingControl = group;
                EXPECT_EQ(
                    endingControl->setDelay(0, parentClockOf(endingControl) + uint64_t(kBlock + lastBlockFrames), true),
                    ZIRK_OK);
                channel->setPaused(false);
                EXPECT_EQ(render(2)[kBlock + lastBlockFrames - 1], 1);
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
    ZIRK::Channel *channel = createPausedChannel();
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
        const Samples resumed = render(3);
        heard.insert(heard.end(), resumed.begin(), resumed.end());
        EXPECT_EQ(heard.back(), 1);
        for (size_t i = 1; i < heard.size(); ++i)
            ASSERT_NEAR(heard[i], heard[i - 1], 1.5f / 64 + 1e-5f) << i;
    }
}

TEST(ShortBlocks, APitchOf0DoesNotClick)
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
    ZIRK::Channel *channel = createPausedChannel();
    channel->setChannelGroup(group);
    channel->setPaused(false);
    EXPECT_EQ(peak(render(2)), 0);
    EXPECT_EQ(group->setPitch(1), ZIRK_OK);
    EXPECT_EQ(render(1), constant(1, kBlock));
}

// The pitch of a group becomes 0 while the group above is paused. The sound is already silent then, so it must not fade
// out when the pause ends.
TEST_F(Timing, ASoundWhosePitchBecomes0DuringAPauseStaysSilent)
{
    ZIRK::ChannelGroup *game = nullptr, *music = nullptr;
    ASSERT_EQ(engine->createChannelGroup("game", &game), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("music", &music), ZIRK_OK);
    ASSERT_EQ(game->addGroup(music), ZIRK_OK);
    ZIRK::Channel *channel = createPausedChannel();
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

// A game plays short pieces of speech directly after each other, and changes their speed while they play.
TEST_F(Timing, SoundsJoinWithoutAGapAtAnySpeed)
{
    constexpr int kLength = 1000;
    for (const auto &[rate, backwards] : {std::pair{48000, false}, {48000, true}, {44100, false}, {44100, true}})
    {
        SCOPED_TRACE(rate);
        SCOPED_TRACE(backwards ? "backwards" : "forwards");
        ZIRK::ChannelGroup *group = nullptr;
        ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        const Samples fullScale = constant(1.0f, kLength);
        ZIRK::Sound *piece = engine.sound(stereo(fullScale, fullScale), rate);
        uint64_t start = 0, parentClock = 0;
        EXPECT_EQ(group->getDSPClock(&start, &parentClock), ZIRK_OK);
        for (int i = 0; i < 30; ++i)
        {
            const uint64_t pieceStart = start + uint64_t(i * kLength) * 48000 / rate;
            const uint64_t pieceEnd = start + uint64_t((i + 1) * kLength) * 48000 / rate;
            ZIRK::Channel *channel = engine.playPaused(piece);
            EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
            if (backwards)
            {
                EXPECT_EQ(channel->setFrequency(float(-rate)), ZIRK_OK);
                EXPECT_EQ(channel->setPosition(kLength - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            }
            else // 1/16 of a frame, as for a piece that starts between two samples of the output
                EXPECT_EQ(channel->setPosition(1 << 28, ZIRK_TIMEUNIT_PCMFRACTION), ZIRK_OK);
            EXPECT_EQ(channel->setDelay(pieceStart, pieceEnd, true), ZIRK_OK);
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
    const Samples risingSignal = []
    {
        Samples samples;
        for (int i = 0; i < 4 * kBlock; ++i)
            samples.push_back(float(i) / 4096);
        return samples;
    }();
    ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(risingSignal, risingSignal)));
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
