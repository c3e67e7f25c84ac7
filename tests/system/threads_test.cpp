// Many threads of one host use one engine, while another thread updates it and the mixer has a thread of its own.
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/offline_engine.h"
#include "support/stress.h"
#include "support/wait_until.h"
#include "support/wav_file.h"
#include "zirk.hpp"
#include "zirk_units.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

namespace
{
using Clock = std::chrono::steady_clock;

// Checks the result of a call on a channel. The call may fail because the channel has ended or was stolen, but not for
// another reason.
void expectOkOrChannelGone(ZIRK_RESULT result, const char *functionName)
{
    if (result != ZIRK_OK && result != ZIRK_ERR_BAD_HANDLE && result != ZIRK_ERR_CHANNEL_REUSED)
        ADD_FAILURE() << functionName << " answers " << result;
}

// One thread of the host: creates a sound, a group and an effect, uses and releases them, again and again.
void createPlayAndRelease(ZIRK::System *system, unsigned int seed, const std::atomic<bool> &shouldStop)
{
    std::mt19937 random(seed);
    const auto randomFraction = [&] { return float(random() % 1000) / 1000.0f; };
    while (!shouldStop && !testing::Test::HasFailure())
    {
        const Signal signal = mono(sine(200.0f + random() % 800, 48000, 2000 + random() % 20000, 0.1f));
        const ZIRK_MODE mode = random() % 4 ? ZIRK_DEFAULT : ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL;
        // Streams read the signal while they play. So `signal` must exist as long as the sound.
        ZIRK::Sound *sound = makeSound(system, signal, mode, 24000 + int(random() % 48000));
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::DSP *effect = nullptr;
        EXPECT_EQ(system->createChannelGroup("thread", &group), ZIRK_OK);
        EXPECT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_LOWPASS_SIMPLE, &effect), ZIRK_OK);
        EXPECT_EQ(group->addDSP(0, effect), ZIRK_OK);
        for (int i = 0; i < 20; ++i)
        {
            ZIRK::Channel *channel = nullptr;
            EXPECT_EQ(system->playSound(sound, random() % 2 ? group : nullptr, random() % 4 == 0, &channel), ZIRK_OK);
            expectOkOrChannelGone(channel->setVolume(randomFraction()), "setVolume");
            expectOkOrChannelGone(channel->setPan(randomFraction() * 2 - 1), "setPan");
            expectOkOrChannelGone(channel->setPitch(0.5f + randomFraction()), "setPitch");
            expectOkOrChannelGone(channel->setFrequency(8000 + randomFraction() * 80000), "setFrequency");
            expectOkOrChannelGone(channel->setPosition(random() % 1000, ZIRK_TIMEUNIT_PCM), "setPosition");
            expectOkOrChannelGone(channel->setPaused(false), "setPaused");
            EXPECT_EQ(group->setVolume(randomFraction()), ZIRK_OK);
            EXPECT_EQ(effect->setParameterFloat(ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ, 500 + randomFraction() * 10000),
                      ZIRK_OK);
            int inputCount = 0;
            EXPECT_EQ(effect->getNumInputs(&inputCount), ZIRK_OK);
            if (random() % 2)
                expectOkOrChannelGone(channel->stop(), "stop");
        }
        EXPECT_EQ(group->removeDSP(effect), ZIRK_OK);
        EXPECT_EQ(effect->release(), ZIRK_OK);
        EXPECT_EQ(group->release(), ZIRK_OK);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// Returns how often the stream thread has gone to sleep so far, or -1 if the thread does not exist. While the thread
// sleeps without waking up, the count stays the same.
int countStreamThreadSleeps()
{
    for (const auto &task : std::filesystem::directory_iterator("/proc/self/task"))
    {
        std::ifstream status(task.path() / "status");
        bool isStreamThread = false;
        for (std::string line; std::getline(status, line);)
        {
            isStreamThread |= line.starts_with("Name:") && line.find("ZIRK stream") != line.npos;
            if (isStreamThread && line.starts_with("voluntary_ctxt_switches:"))
                return std::stoi(line.substr(line.find(':') + 1));
        }
    }
    return -1;
}

TEST(Threads, TheStreamThreadSleepsWhileThereAreNoStreams)
{
    OfflineEngine engine({.flags = ZIRK_INIT_NORMAL});
    // Returns true as soon as the stream thread has slept for 100 ms without waking up, and false after 10 seconds.
    const auto fallsAsleepForLong = []
    {
        int previousCount = 0, count = -1;
        for (int i = 0; i < 100 && count != previousCount; ++i)
        {
            previousCount = countStreamThreadSleeps();
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            count = countStreamThreadSleeps();
        }
        return count > 0 && count == previousCount;
    };
    EXPECT_TRUE(fallsAsleepForLong());
    const int sleepsBeforeStream = countStreamThreadSleeps();
    const std::string file = makeWav(mono(silence(100000)), 48000);
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = unsigned(file.size());
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(engine->createStream(file.data(), ZIRK_OPENMEMORY, &info, &stream), ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return countStreamThreadSleeps() > sleepsBeforeStream + 5; }));
    EXPECT_EQ(stream->release(), ZIRK_OK);
    EXPECT_TRUE(fallsAsleepForLong());
}

TEST(Threads, AStreamThatFailsToOpenDoesNotDisturbOtherSounds)
{
    LogCapture log(ZIRK_DEBUG_LEVEL_NONE);
    OfflineEngine engine;
    const std::string file = makeWav(mono(silence(4000)), 48000);
    std::atomic<bool> isOver = false;
    std::thread openingThread(
        [&]
        {
            ZIRK_CREATESOUNDEXINFO info = {};
            info.cbsize = sizeof info;
            info.length = unsigned(file.size());
            info.initialseekposition = 1;
            // Two time units together are not valid, so the last step of opening the stream fails.
            info.initialseekpostype = ZIRK_TIMEUNIT_MS | ZIRK_TIMEUNIT_PCM;
            while (!isOver)
            {
                ZIRK::Sound *sound = nullptr;
                EXPECT_EQ(engine->createStream(file.data(), ZIRK_OPENMEMORY, &info, &sound), ZIRK_ERR_BAD_ARGUMENT);
            }
        });
    ZIRK::Sound *const tone = engine.sound(mono(constant(0.5f, 700)));
    for (int i = 0; i < 100; ++i)
    {
        for (int k = 0; k < 8; ++k)
            engine.play(tone);
        engine.renderBlocks(2);
    }
    isOver = true;
    openingThread.join();
}

// disconnectFrom returns before the mixer has removed the connection. Until then, calls on the connection must work,
// and afterwards they must fail.
TEST(Threads, AConnectionMayBeUsedWhileTheMixerRemovesIt)
{
    const LogCapture log(ZIRK_DEBUG_LEVEL_NONE);
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->setDSPBufferSize(64, 2), ZIRK_OK);
    ASSERT_EQ(system->init(1, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK::DSP *unit = nullptr, *source = nullptr, *input = nullptr;
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &source), ZIRK_OK);
    for (int i = 0; i < 300; ++i)
    {
        ZIRK::DSPConnection *connection = nullptr;
        ASSERT_EQ(unit->addInput(source, &connection), ZIRK_OK);
        EXPECT_EQ(connection->getInput(&input), ZIRK_OK);
        EXPECT_EQ(input, source);
        EXPECT_EQ(unit->disconnectFrom(source, connection), ZIRK_OK);
        ZIRK_RESULT result = ZIRK_OK;
        for (int size = 1; result == ZIRK_OK; size = size % 8 + 1)
        {
            float gains[64] = {float(size)};
            result = connection->setMixMatrix(gains, size, size);
            connection->setMixMatrix(nullptr, 0, 0);
        }
        EXPECT_EQ(result, ZIRK_ERR_BAD_HANDLE);
    }
    EXPECT_EQ(system->release(), ZIRK_OK);
}

// A host may free what its callback uses as soon as setCallback(nullptr) has returned.
TEST(Threads, SetCallbackWaitsUntilTheOldCallbackHasReturned)
{
    static std::atomic<bool> isRunning, mayReturn;
    isRunning = mayReturn = false;
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->init(1, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    const auto waitInCallback = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        isRunning = true;
        EXPECT_TRUE(waitUntil([] { return mayReturn.load(); }));
        isRunning = false;
        return ZIRK_OK;
    };
    EXPECT_EQ(system->setCallback(waitInCallback, ZIRK_SYSTEM_CALLBACK_PREMIX), ZIRK_OK);
    EXPECT_TRUE(waitUntil([] { return isRunning.load(); }));
    std::thread endingThread(
        []
        {
            ZIRK_OS_Time_Sleep(20);
            mayReturn = true;
        });
    EXPECT_EQ(system->setCallback(nullptr), ZIRK_OK);
    EXPECT_FALSE(isRunning);
    endingThread.join();
    EXPECT_EQ(system->release(), ZIRK_OK);
}

// The new callback runs immediately, and waits for a lock that the host holds while it sets the callback.
TEST(Threads, SetCallbackDoesNotWaitForTheNewCallback)
{
    static std::atomic<bool> isOldRunning, isNewRunning, isSet;
    isOldRunning = isNewRunning = isSet = false;
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->init(1, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    const auto oldCallback = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        isOldRunning = true;
        ZIRK_OS_Time_Sleep(20); // until the host waits for this callback
        return ZIRK_OK;
    };
    const auto newCallback = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        isNewRunning = true;
        EXPECT_TRUE(waitUntil([] { return isSet.load(); }));
        return ZIRK_OK;
    };
    EXPECT_EQ(system->setCallback(oldCallback, ZIRK_SYSTEM_CALLBACK_PREMIX), ZIRK_OK);
    EXPECT_TRUE(waitUntil([] { return isOldRunning.load(); }));
    EXPECT_EQ(system->setCallback(newCallback, ZIRK_SYSTEM_CALLBACK_POSTMIX), ZIRK_OK);
    isSet = true;
    EXPECT_TRUE(waitUntil([] { return isNewRunning.load(); }));
    EXPECT_EQ(system->release(), ZIRK_OK);
}

TEST(Threads, EightThreadsMayCallDuringUpdatesAndLeakNothing)
{
    const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    const int memoryBefore = memoryInUse();
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->setDSPBufferSize(256, 2), ZIRK_OK);
    ASSERT_EQ(system->init(64, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);

    const Clock::time_point earliestEnd = Clock::now() + stressTime(2);
    std::atomic<bool> shouldStop = false;
    std::thread hosts[8];
    for (unsigned int i = 0; i < 8; ++i)
        hosts[i] = std::thread(createPlayAndRelease, system, i, std::ref(shouldStop));
    for (int updates = 0; updates < 20 || Clock::now() < earliestEnd; ++updates)
    {
        EXPECT_EQ(system->update(), ZIRK_OK);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    shouldStop = true;
    for (std::thread &host : hosts)
        host.join();

    EXPECT_EQ(system->update(), ZIRK_OK);
    int playing = 0;
    EXPECT_EQ(system->getChannelsPlaying(&playing, nullptr), ZIRK_OK);
    EXPECT_EQ(playing, 0); // the release of a sound stops its channels
    EXPECT_EQ(system->release(), ZIRK_OK);
    EXPECT_EQ(memoryInUse(), memoryBefore);
    EXPECT_EQ(log.text(), "");
}
} // namespace
