// Tests System::update: its callbacks, and how it reads streams, counts the time of fades and updates groups.
#include "support/offline_engine.h"
#include "zirk_os.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>

namespace
{
std::vector<ZIRK_SYSTEM_CALLBACK_TYPE> gReceivedCallbacks;
ZIRK_RESULT recordCallback(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *userdata)
{
    EXPECT_EQ(userdata, &gReceivedCallbacks);
    gReceivedCallbacks.push_back(type);
    return ZIRK_OK;
}

TEST(Update, CallbacksComeBeforeAndAfterEachUpdateAndBlock)
{
    OfflineEngine engine;
    EXPECT_EQ(engine->setUserData(&gReceivedCallbacks), ZIRK_OK);
    EXPECT_EQ(engine->setCallback(recordCallback, ZIRK_SYSTEM_CALLBACK_PREUPDATE | ZIRK_SYSTEM_CALLBACK_POSTUPDATE |
                                                      ZIRK_SYSTEM_CALLBACK_PREMIX | ZIRK_SYSTEM_CALLBACK_POSTMIX),
              ZIRK_OK);
    gReceivedCallbacks.clear();
    engine.renderBlocks(1);
    EXPECT_EQ(gReceivedCallbacks,
              (std::vector<ZIRK_SYSTEM_CALLBACK_TYPE>{ZIRK_SYSTEM_CALLBACK_PREUPDATE, ZIRK_SYSTEM_CALLBACK_PREMIX,
                                                      ZIRK_SYSTEM_CALLBACK_POSTMIX, ZIRK_SYSTEM_CALLBACK_POSTUPDATE}));
    EXPECT_EQ(engine->setCallback(nullptr, 0), ZIRK_OK);
}

// Without a stream thread, System::update reads the streams. This stream is longer than its buffer, and must play in
// full.
TEST(Update, RefillsStreamsWithoutAStreamThread)
{
    OfflineEngine engine({.flags = ZIRK_INIT_STREAM_FROM_UPDATE});
    const Samples samples = sine(300, 48000, 3 * 48000, 0.5f);
    const Signal source = stereo(samples, samples);
    engine.play(engine.sound(source, 48000, ZIRK_CREATESTREAM));
    const Signal out = engine.renderBlocks(300);
    EXPECT_EQ(out.left(0, int(samples.size())), samples);
    EXPECT_EQ(peak(out.left(int(samples.size()))), 0.0f);
}

// The stream thread refills the streams while the test renders blocks. Some reads are slow, and the streams play so
// fast that each block uses most of the data that has been read ahead.
TEST(Update, MixesNoBlockBeforeAllStreamsAreRefilled)
{
    constexpr int kStreams = 8, kPlaybackSpeed = 8, kBlocks = 50;
    OfflineEngine engine({.blockLength = 2048, .flags = ZIRK_INIT_NORMAL});
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.numchannels = 2;
    info.defaultfrequency = 48000;
    info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    info.length = 2 * sizeof(float) * 100000;
    info.pcmreadcallback = [](ZIRK_SOUND *, void *data, unsigned int bytes)
    {
        static std::atomic<int> calls = 0;
        if (calls++ % 3 == 0)
            ZIRK_OS_Time_Sleep(1);
        std::fill_n(static_cast<float *>(data), bytes / sizeof(float), 1.0f / kStreams);
        return ZIRK_OK;
    };
    ZIRK::Sound *sounds[kStreams];
    for (ZIRK::Sound *&sound : sounds)
    {
        ASSERT_EQ(engine->createStream(nullptr, ZIRK_OPENUSER | ZIRK_LOOP_NORMAL, &info, &sound), ZIRK_OK);
        ZIRK::Channel *channel = engine.playPaused(sound);
        EXPECT_EQ(channel->setFrequency(48000 * kPlaybackSpeed), ZIRK_OK);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    }
    EXPECT_EQ(engine.renderBlocks(kBlocks).left(), constant(1, kBlocks * 2048));
    for (ZIRK::Sound *sound : sounds)
        EXPECT_EQ(sound->release(), ZIRK_OK);
}

// Some outputs mix in System::update. With them, fades measure time in mixed blocks; with all other outputs, they use
// the clock of the operating system. A change from one kind of output to the other must not make a fade jump.
TEST(Update, FadesKeepTheirSpeedWhenTheOutputChanges)
{
    OfflineEngine engine;
    ZIRK::SoundGroup *group = nullptr;
    ASSERT_EQ(engine->getMasterSoundGroup(&group), ZIRK_OK);
    EXPECT_EQ(group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE), ZIRK_OK);
    EXPECT_EQ(group->setMuteFadeSpeed(1000), ZIRK_OK); // in seconds
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 100)), 48000, ZIRK_LOOP_NORMAL));
    EXPECT_EQ(group->setMaxAudible(0), ZIRK_OK);
    engine.renderBlocks(100);
    for (const ZIRK_OUTPUTTYPE output : {ZIRK_OUTPUTTYPE_NOSOUND, ZIRK_OUTPUTTYPE_NOSOUND_NRT})
    {
        EXPECT_EQ(engine->setOutput(output), ZIRK_OK);
        EXPECT_EQ(engine->update(), ZIRK_OK);
        float audibility = 0;
        EXPECT_EQ(channel->getAudibility(&audibility), ZIRK_OK);
        EXPECT_GT(audibility, 0.99f) << "about one of the 1000 seconds has passed";
    }
}

ZIRK::ChannelGroup *gGroupToRelease;
ZIRK::Channel *gChannelToStop;
// The test sets this callback for the first of three channels. When the first channel ends, the callback stops the
// second channel and releases the second channel's group. The running System::update has not updated this channel yet.
ZIRK_RESULT stopNextChannelAndReleaseGroup(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE,
                                           ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *, void *)
{
    if (type != ZIRK_CHANNELCONTROL_CALLBACK_END || !gGroupToRelease)
        return ZIRK_OK;
    EXPECT_EQ(gChannelToStop->stop(), ZIRK_OK);
    EXPECT_EQ(std::exchange(gGroupToRelease, nullptr)->release(), ZIRK_OK);
    return ZIRK_OK;
}

TEST(Update, ACallbackMayStopTheNextChannelAndReleaseItsGroup)
{
    OfflineEngine engine;
    ASSERT_EQ(engine->createChannelGroup("short", &gGroupToRelease), ZIRK_OK);
    ZIRK::Sound *shortSound = engine.sound(mono(silence(100)));
    ZIRK::Sound *loopedSound = engine.sound(mono(silence(100)), 48000, ZIRK_LOOP_NORMAL);
    ZIRK::Channel *endingChannel = engine.play(shortSound);
    EXPECT_EQ(endingChannel->setCallback(stopNextChannelAndReleaseGroup), ZIRK_OK);
    ASSERT_EQ(engine->playSound(loopedSound, gGroupToRelease, false, &gChannelToStop), ZIRK_OK);
    ZIRK::Channel *lastChannel = engine.play(loopedSound);
    engine.renderBlocks(4);
    EXPECT_EQ(gGroupToRelease, nullptr);
    int playing = 0;
    EXPECT_EQ(engine->getChannelsPlaying(&playing, nullptr), ZIRK_OK);
    EXPECT_EQ(playing, 1);
    EXPECT_EQ(lastChannel->stop(), ZIRK_OK);
}

// The groups that a callback releases during System::update: the group that the callback belongs to, its parent and its
// child.
std::vector<ZIRK::ChannelGroup *> gGroupsToRelease;
void releaseGroups()
{
    for (ZIRK::ChannelGroup *group : std::exchange(gGroupsToRelease, {}))
        EXPECT_EQ(group->release(), ZIRK_OK);
}

TEST(Update, ACallbackMayReleaseItsGroupWithItsParentAndChild)
{
    const auto onOcclusion =
        [](ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
    {
        releaseGroups();
        return ZIRK_OK;
    };
    const auto onRolloff = [](ZIRK_CHANNELCONTROL *, float)
    {
        releaseGroups();
        return 0.5f;
    };
    for (const bool startsWithChild : {true, false})
        for (const bool usesOcclusionCallback : {true, false})
        {
            OfflineEngine engine;
            ZIRK::ChannelGroup *parent = nullptr, *group3D = nullptr, *child = nullptr;
            for (ZIRK::ChannelGroup **group : {&parent, &group3D, &child})
                ASSERT_EQ(engine->createChannelGroup("", group), ZIRK_OK);
            EXPECT_EQ(parent->addGroup(group3D), ZIRK_OK);
            EXPECT_EQ(group3D->addGroup(child), ZIRK_OK);
            EXPECT_EQ(group3D->setMode(ZIRK_3D), ZIRK_OK);
            ZIRK::Geometry *wall = nullptr;
            const ZIRK_VECTOR corners[] = {{-9, -9, 3}, {9, -9, 3}, {9, 9, 3}, {-9, 9, 3}}, behindWall = {0, 0, 9};
            ASSERT_EQ(engine->createGeometry(1, 4, &wall), ZIRK_OK);
            EXPECT_EQ(wall->addPolygon(0.7f, 0.3f, true, 4, corners, nullptr), ZIRK_OK);
            engine.renderBlocks(1);

            gGroupsToRelease =
                startsWithChild ? std::vector{child, group3D, parent} : std::vector{parent, group3D, child};
            if (usesOcclusionCallback)
                EXPECT_EQ(group3D->setCallback(onOcclusion), ZIRK_OK);
            else
                EXPECT_EQ(engine->set3DRolloffCallback(onRolloff), ZIRK_OK);
            EXPECT_EQ(group3D->set3DAttributes(&behindWall, nullptr), ZIRK_OK);
            engine.renderBlocks(2);
            EXPECT_TRUE(gGroupsToRelease.empty()) << "the callback has come";
            EXPECT_EQ(wall->release(), ZIRK_OK);
        }
}
} // namespace
