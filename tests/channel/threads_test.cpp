// Several threads of the host play and change channels while another thread calls System::update. Far more channels
// play than the mixer has voices.
#include "bank_writer/signal.h"
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/stress.h"
#include "zirk.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <random>
#include <thread>

namespace
{
using Clock = std::chrono::steady_clock;

// How often a sound has ended, and how often a channel has become virtual or has got a voice again.
std::atomic<int> gEndedSounds, gVoiceChanges;

ZIRK_RESULT countCallback(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                          void *, void *)
{
    gEndedSounds += type == ZIRK_CHANNELCONTROL_CALLBACK_END;
    gVoiceChanges += type == ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE;
    return ZIRK_OK;
}

// Returns whether a call on a channel succeeded. Channels may end or be stolen at any time, so the call may also fail
// because of an invalid handle. Any other error fails the test, with the call in line `line`.
bool isOkOrGone(ZIRK_RESULT result, int line)
{
    const bool isGone = result == ZIRK_ERR_BAD_HANDLE || result == ZIRK_ERR_CHANNEL_REUSED;
    if (result != ZIRK_OK && !isGone)
        ADD_FAILURE_AT(__FILE__, line) << "result " << result;
    return result == ZIRK_OK;
}
#define OK_OR_GONE(call) isOkOrGone(call, __LINE__)

// Plays the sound again and again, either in a group that only this thread uses or in `sharedGroup`. Also changes the
// channels and groups at random.
void playRandomly(ZIRK::System *system, ZIRK::Sound *sound, ZIRK::ChannelGroup *sharedGroup, unsigned int seed,
                  const std::atomic<bool> &shouldStop)
{
    std::mt19937 random(seed);
    const auto randomFraction = [&] { return float(random() % 1000) / 1000; };
    ZIRK::ChannelGroup *ownGroup = nullptr;
    EXPECT_EQ(system->createChannelGroup(nullptr, &ownGroup), ZIRK_OK);
    EXPECT_EQ(sharedGroup->addGroup(ownGroup), ZIRK_OK);
    while (!shouldStop && !testing::Test::HasFailure())
    {
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(system->playSound(sound, random() % 2 ? ownGroup : sharedGroup, true, &channel), ZIRK_OK);
        const ZIRK_VECTOR position = {randomFraction() * 20 - 10, 0, randomFraction() * 20 - 10},
                          velocity = {randomFraction() * 9, 0, 0};
        uint64_t clock = 0, parentClock = 0;
        OK_OR_GONE(channel->setCallback(countCallback));
        OK_OR_GONE(channel->set3DAttributes(&position, &velocity));
        if (random() % 2) // this channel loops until it is stolen; most of the time it is virtual
            OK_OR_GONE(channel->setMode(ZIRK_LOOP_NORMAL));
        // A channel that has just stopped has no group any more, and so no clock.
        else if (channel->getDSPClock(&clock, &parentClock) == ZIRK_OK)
        {
            OK_OR_GONE(
                channel->setDelay(parentClock + random() % 500, random() % 2 ? parentClock + 2000 : 0, random() % 2));
            OK_OR_GONE(channel->addFadePoint(parentClock + 600, randomFraction()));
        }
        OK_OR_GONE(channel->setPriority(int(random() % 256)));
        OK_OR_GONE(channel->setPaused(false));
        OK_OR_GONE(channel->setFadePointRamp(parentClock + 1200, randomFraction()));
        OK_OR_GONE(sharedGroup->setFadePointRamp(parentClock + 1200, 0.5f + randomFraction() / 2));
        OK_OR_GONE(channel->setLowPassGain(randomFraction()));
        OK_OR_GONE(channel->set3DOcclusion(randomFraction(), randomFraction()));
        OK_OR_GONE(channel->set3DLevel(randomFraction()));
        unsigned int milliseconds = 0;
        float audibility = 0;
        OK_OR_GONE(channel->getPosition(&milliseconds, ZIRK_TIMEUNIT_MS));
        OK_OR_GONE(channel->getAudibility(&audibility));
        OK_OR_GONE(channel->setChannelGroup(ownGroup));
        EXPECT_EQ(ownGroup->getDSPClock(&clock, &parentClock), ZIRK_OK);
        EXPECT_EQ(ownGroup->setPitch(0.5f + randomFraction()), ZIRK_OK);
        EXPECT_EQ(ownGroup->setPaused(random() % 8 == 0), ZIRK_OK);
        if (random() % 16 == 0)
        {
            EXPECT_EQ(ownGroup->stop(), ZIRK_OK);
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 1000));
    }
    EXPECT_EQ(ownGroup->stop(), ZIRK_OK);
    EXPECT_EQ(ownGroup->release(), ZIRK_OK);
}

TEST(ChannelThreads, FourThreadsMayPlayAndMoveChannelsDuringUpdates)
{
    const LogCapture errorLog(ZIRK_DEBUG_LEVEL_ERROR);
    gEndedSounds = gVoiceChanges = 0;
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->setDSPBufferSize(256, 2), ZIRK_OK);
    ASSERT_EQ(system->setSoftwareChannels(8), ZIRK_OK);
    ASSERT_EQ(system->init(64, ZIRK_INIT_CHANNEL_LOWPASS, nullptr), ZIRK_OK);
    ZIRK::Sound *sound = makeSound(system, mono(sine(440, 48000, 6000, 0.1f)), ZIRK_3D);
    ZIRK::ChannelGroup *sharedGroup = nullptr;
    ASSERT_EQ(system->createChannelGroup("shared", &sharedGroup), ZIRK_OK);
    const ZIRK_REVERB_PROPERTIES hall = {2000, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    ASSERT_EQ(system->setReverbProperties(0, &hall), ZIRK_OK);

    const Clock::time_point earliestEnd = Clock::now() + stressTime(1);
    std::atomic<bool> shouldStop = false;
    std::thread hostThreads[4];
    for (unsigned int i = 0; i < 4; ++i)
        hostThreads[i] = std::thread(playRandomly, system, sound, sharedGroup, i, std::ref(shouldStop));
    const auto hasTestedEnough = [&] { return gEndedSounds > 100 && gVoiceChanges > 0 && Clock::now() > earliestEnd; };
    for (float x = 0; !hasTestedEnough() && !HasFailure(); x += 0.1f)
    {
        const ZIRK_VECTOR position = {x, 0, 0};
        EXPECT_EQ(system->set3DListenerAttributes(0, &position, nullptr, nullptr, nullptr), ZIRK_OK);
        EXPECT_EQ(system->update(), ZIRK_OK);
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
    }
    shouldStop = true;
    for (std::thread &hostThread : hostThreads)
        hostThread.join();
    EXPECT_EQ(sharedGroup->release(), ZIRK_OK);
    EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_EQ(system->release(), ZIRK_OK);
    EXPECT_EQ(errorLog.text(), "");
}

// Plays a stream until the time `end`, and seeks and pauses at random. Meanwhile the engine's threads fill the ring
// buffer of the stream. Each thread of the test runs this function with a stream of its own.
void playStream(ZIRK::System *system, ZIRK_MODE mode, unsigned int seed, Clock::time_point end)
{
    std::mt19937 random(seed);
    const Signal signal = mono(sine(440, 48000, 40000, 0.1f)); // the stream reads this memory while it plays
    ZIRK::Sound *stream = makeSound(system, signal, ZIRK_CREATESTREAM | mode);
    ZIRK::Channel *channel = nullptr;
    while (Clock::now() < end)
    {
        bool playing = false;
        if (!channel || channel->isPlaying(&playing) != ZIRK_OK || random() % 64 == 0)
        {
            const ZIRK_RESULT result = system->playSound(stream, nullptr, random() % 2, &channel);
            // ZIRK_ERR_NOT_YET_READY: the stream still seeks in the background.
            EXPECT_TRUE(result == ZIRK_OK || result == ZIRK_ERR_NOT_YET_READY) << result;
        }
        if (!channel)
            continue;
        const ZIRK_RESULT result = channel->setPosition(random() % 40000, ZIRK_TIMEUNIT_PCM);
        if (result != ZIRK_ERR_NOT_YET_READY)
            OK_OR_GONE(result);
        for (int i = 0; i < 20; ++i)
            OK_OR_GONE(channel->setPaused(random() % 4 == 0));
    }
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

TEST(ChannelThreads, StreamsMaySeekAndPauseWhileTheyAreFilled)
{
    const LogCapture errorLog(ZIRK_DEBUG_LEVEL_ERROR);
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->setDSPBufferSize(256, 2), ZIRK_OK);
    ASSERT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    const Clock::time_point end = Clock::now() + std::chrono::seconds(1);
    std::thread hostThreads[4];
    for (unsigned int i = 0; i < 4; ++i)
        hostThreads[i] = std::thread(playStream, system, i % 2 ? ZIRK_NONBLOCKING : 0, i, end);
    while (Clock::now() < end)
    {
        EXPECT_EQ(system->update(), ZIRK_OK);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    for (std::thread &hostThread : hostThreads)
        hostThread.join();
    EXPECT_EQ(system->release(), ZIRK_OK);
    EXPECT_EQ(errorLog.text(), "");
}

// A unit that silences the sound is continuously moved between chains. A block without that unit would be heard at
// level 1. While the unit fades out at its old place and in at the new one, the level is t (1 - t), with t from 0 to 1.
// This level is at most 0.25, or a little more if the unit moves again during the fades.
TEST(ChannelThreads, AUnitThatMovesBetweenChainsProcessesEachBlock)
{
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->setDSPBufferSize(64, 4), ZIRK_OK);
    ASSERT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK_DSP_DESCRIPTION description = {};
    description.sdkversion = ZIRK_DSP_SDK_VERSION;
    description.numinputbuffers = description.numoutputbuffers = 1;
    description.read = [](ZIRK_DSP_STATE *, float *, float *out, unsigned int length, int channels, int *)
    {
        std::fill_n(out, length * channels, 0.0f);
        return ZIRK_OK;
    };
    ZIRK::DSP *silencer = nullptr, *masterHead = nullptr;
    ASSERT_EQ(system->createDSP(&description, &silencer), ZIRK_OK);
    ZIRK::ChannelGroup *master = nullptr, *group = nullptr;
    ASSERT_EQ(system->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &masterHead), ZIRK_OK);
    ASSERT_EQ(masterHead->setMeteringEnabled(false, true), ZIRK_OK);
    const auto readPeak = [&]
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        ZIRK_DSP_METERING_INFO metering = {};
        EXPECT_EQ(system->update(), ZIRK_OK);
        EXPECT_EQ(masterHead->getMeteringInfo(nullptr, &metering), ZIRK_OK);
        return metering.peaklevel[0];
    };

    ZIRK::Sound *sound = makeSound(system, mono(constant(1, 4800)), ZIRK_LOOP_NORMAL);
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->createChannelGroup("group", &group), ZIRK_OK);
    ASSERT_EQ(system->playSound(sound, group, true, &channel), ZIRK_OK);
    ASSERT_EQ(channel->addDSP(0, silencer), ZIRK_OK);
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
    for (const Clock::time_point end = Clock::now() + stressTime(1); Clock::now() < end && !HasFailure();)
    {
        for (int i = 0; i < 50; ++i)
            for (ZIRK::ChannelControl *control : std::initializer_list<ZIRK::ChannelControl *>{channel, group})
                for (const int index : {ZIRK_CHANNELCONTROL_DSP_TAIL, ZIRK_CHANNELCONTROL_DSP_HEAD})
                    EXPECT_EQ(control->addDSP(index, silencer), ZIRK_OK);
        EXPECT_LE(readPeak(), 0.35f);
    }
    EXPECT_EQ(group->removeDSP(silencer), ZIRK_OK);
    while (readPeak() == 0) // until the sound is heard, to prove that it plays
    {
    }
    EXPECT_EQ(silencer->release(), ZIRK_OK);
    EXPECT_EQ(system->release(), ZIRK_OK);
}

// The output takes blocks as fast as the engine mixes them, so many updates run in the middle of a block.
TEST(ChannelThreads, UpdatesDuringABlockReportEachSyncPointOnce)
{
    ZIRK_OUTPUT_DESCRIPTION output = {};
    output.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    output.name = "Fast";
    output.init = [](ZIRK_OUTPUT_STATE *, int, ZIRK_INITFLAGS, int *, ZIRK_SPEAKERMODE *, int *,
                     ZIRK_SOUND_FORMAT *format, int, int *, int *, void *)
    {
        *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        return ZIRK_OK;
    };
    output.mixer = [](ZIRK_OUTPUT_STATE *state)
    {
        std::this_thread::sleep_for(std::chrono::microseconds(10)); // so that other updates run between two blocks
        float block[2 * 512];
        return state->readfrommixer(state, block, 512);
    };
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    unsigned int handle = 0;
    ASSERT_EQ(system->registerOutput(&output, &handle), ZIRK_OK);
    ASSERT_EQ(system->setOutputByPlugin(handle), ZIRK_OK);
    ASSERT_EQ(system->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_OK);
    ASSERT_EQ(system->setDSPBufferSize(512, 2), ZIRK_OK);
    ASSERT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);

    constexpr int kPoints = 1000;
    ZIRK::Sound *sound = makeSound(system, mono(constant(0.1f, kPoints * 1000)), ZIRK_LOOP_OFF);
    std::vector<int> expected;
    for (int i = 0; i < kPoints; ++i)
    {
        ASSERT_EQ(sound->addSyncPoint(unsigned(i) * 1000, ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
        expected.push_back(i);
    }
    static std::vector<int> reported;
    reported.clear();
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->playSound(sound, nullptr, true, &channel), ZIRK_OK);
    channel->setCallback(
        [](ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *index, void *)
        {
            if (type == ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT)
                reported.push_back(int(intptr_t(index)));
            return ZIRK_OK;
        });
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
    for (bool isPlaying = true; channel->isPlaying(&isPlaying) == ZIRK_OK && isPlaying;)
        EXPECT_EQ(system->update(), ZIRK_OK);
    EXPECT_EQ(system->update(), ZIRK_OK);
    EXPECT_EQ(reported, expected);
    EXPECT_EQ(system->release(), ZIRK_OK);
}
} // namespace
