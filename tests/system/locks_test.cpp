// Tests which functions a thread may call during callbacks and while the mixer is locked, and which calls wait.
#include "support/offline_engine.h"
#include "system/systemi.h"

#include <gtest/gtest.h>

#include <thread>

namespace
{
SystemI *implementationOf(const OfflineEngine &engine)
{
    SystemI *system = nullptr;
    EXPECT_EQ(SystemI::validate(engine.system(), &system, nullptr), ZIRK_OK);
    return system;
}

template <class Call> ZIRK_RESULT callOnAnotherThread(Call call)
{
    ZIRK_RESULT result = ZIRK_OK;
    std::thread([&] { result = call(); }).join();
    return result;
}

TEST(SystemLocks, CallsThatLockAreRefusedInACallbackThatMustNotWait)
{
    OfflineEngine engine;
    SystemI *system = implementationOf(engine);
    ZIRK::Reverb3D *zone = nullptr;
    ASSERT_EQ(engine->createReverb3D(&zone), ZIRK_OK);
    ASSERT_EQ(system->enterUserCallback(true), ZIRK_OK); // true: a callback that must not wait
    ZIRK_CPU_USAGE usage = {};
    int channels = 0, realChannels = 0;
    EXPECT_EQ(engine->getCPUUsage(&usage), ZIRK_OK);
    EXPECT_EQ(engine->getChannelsPlaying(&channels, nullptr), ZIRK_OK);
    EXPECT_EQ(engine->getChannelsPlaying(&channels, &realChannels), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(engine->update(), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(zone->setActive(false), ZIRK_OK); // the settings of a reverb zone need no lock of the system
    EXPECT_EQ(zone->release(), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(callOnAnotherThread([&] { return engine->update(); }), ZIRK_OK);
    EXPECT_EQ(system->leaveUserCallback(), ZIRK_OK);

    ASSERT_EQ(system->enterUserCallback(false), ZIRK_OK);
    EXPECT_EQ(engine->update(), ZIRK_OK);
    // A user callback inside another one is an error. The refused call must not keep the API lock: otherwise the other
    // thread below would wait forever.
    EXPECT_EQ(system->enterUserCallback(false), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(system->leaveUserCallback(), ZIRK_OK);
    EXPECT_EQ(callOnAnotherThread(
                  [&]
                  {
                      const ZIRK_RESULT result = system->enterUserCallback(false);
                      system->leaveUserCallback();
                      return result;
                  }),
              ZIRK_OK);
}

// An offline render calls System::update without a pause, and so holds the API lock nearly all the time.
TEST(SystemLocks, FileCallbacksGetTheLockDuringContinuousUpdates)
{
    OfflineEngine engine;
    SystemI *system = implementationOf(engine);
    const auto sleepInUpdate = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    { return ZIRK_OS_Time_Sleep(5); };
    ASSERT_EQ(engine->setCallback(sleepInUpdate, ZIRK_SYSTEM_CALLBACK_PREUPDATE), ZIRK_OK);
    std::atomic<bool> isOver = false;
    std::thread fileThread(
        [&]
        {
            const FileCallbackScope scope(system);
            int channels = 0, realChannels = 0;
            for (int i = 0; i < 5; ++i)
                EXPECT_EQ(engine->getChannelsPlaying(&channels, &realChannels), ZIRK_OK);
            isOver = true;
        });
    while (!isOver)
        EXPECT_EQ(engine->update(), ZIRK_OK);
    fileThread.join();
}

TEST(SystemLocks, ReleasingGeometryInACallbackRunsNoUpdate)
{
    OfflineEngine engine;
    SystemI *system = implementationOf(engine);
    ZIRK::Geometry *walls = nullptr;
    ASSERT_EQ(engine->createGeometry(1, 3, &walls), ZIRK_OK);
    const uint32_t updatesBefore = system->mUpdateCount;
    ASSERT_EQ(system->enterUserCallback(true), ZIRK_OK);
    EXPECT_EQ(walls->release(), ZIRK_OK);
    EXPECT_EQ(system->mUpdateCount, updatesBefore);
    EXPECT_EQ(system->leaveUserCallback(), ZIRK_OK);
}

TEST(SystemLocks, AThreadThatLocksTheMixerCountsAsTheMixerThread)
{
    OfflineEngine engine;
    SystemI *system = implementationOf(engine);
    const auto checkIsMixerThread = [&] { return system->isInMixerThread() ? ZIRK_OK : ZIRK_ERR_WRONG_THREAD; };
    EXPECT_EQ(checkIsMixerThread(), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(engine->lockDSP(), ZIRK_OK);
    EXPECT_EQ(engine->lockDSP(), ZIRK_OK);
    EXPECT_EQ(engine->unlockDSP(), ZIRK_OK);
    EXPECT_EQ(checkIsMixerThread(), ZIRK_OK);
    EXPECT_EQ(callOnAnotherThread(checkIsMixerThread), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(engine->unlockDSP(), ZIRK_OK);
    EXPECT_EQ(checkIsMixerThread(), ZIRK_ERR_WRONG_THREAD);
}

ZIRK_RESULT lockMixerBriefly(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
{
    system->lockDSP();
    return system->unlockDSP();
}

// One thread locks the mixer and changes a channel, while the main thread is in an update. The two threads must not
// wait for each other forever. During the update, the main thread also locks the mixer, in lockMixerBriefly().
TEST(SystemLocks, AThreadThatLocksTheMixerMayCallDuringAnUpdate)
{
    for (const bool isRealTime : {false, true})
    {
        OfflineEngine engine{{.isRealTime = isRealTime}};
        EXPECT_EQ(engine->setCallback(lockMixerBriefly, ZIRK_SYSTEM_CALLBACK_PREUPDATE), ZIRK_OK);
        ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 48000))));
        std::atomic<bool> isLocked = false;
        std::thread lockingThread(
            [&]
            {
                EXPECT_EQ(engine->lockDSP(), ZIRK_OK);
                isLocked = true;
                std::this_thread::sleep_for(std::chrono::milliseconds(20)); // time for the update to reach the lock
                EXPECT_EQ(channel->setVolume(0.5f), ZIRK_OK);
                EXPECT_EQ(engine->unlockDSP(), ZIRK_OK);
            });
        while (!isLocked)
            std::this_thread::yield();
        engine.renderBlocks(2);
        lockingThread.join();
    }
}

// Each new sound steals the only channel. If the mixer has not played the old sound yet, playSound() must not wait for
// the mixer.
TEST(SystemLocks, ManyStartsDoNotWaitForTheMixer)
{
    OfflineEngine engine{{.maxChannels = 1, .softwareChannels = 0}};
    ZIRK::Sound *sound = engine.sound(mono(constant(1.0f, 48000)));
    std::atomic<bool> isMixing = false, haveAllStarted = false;
    std::thread mixer(
        [&]
        {
            const SystemCrit graphLock(implementationOf(engine), CRIT_DSP_GRAPH);
            isMixing = true;
            for (int ms = 0; ms < 5000 && !haveAllStarted; ++ms)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            EXPECT_TRUE(haveAllStarted);
        });
    while (!isMixing)
        std::this_thread::yield();
    for (int i = 0; i < 20; ++i)
        engine.play(sound);
    haveAllStarted = true;
    mixer.join();
    EXPECT_EQ(peak(engine.renderBlocks(4).left()), 0); // there is no voice for any sound
}

ZIRK::Sound *openInBackground(ZIRK::System *system)
{
    static const float samples[64] = {};
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = sizeof samples;
    info.numchannels = 1;
    info.defaultfrequency = 48000;
    info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    info.nonblockcallback = [](ZIRK_SOUND *, ZIRK_RESULT) { return ZIRK_OK; };
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(system->createSound(reinterpret_cast<const char *>(samples),
                                  ZIRK_OPENMEMORY | ZIRK_OPENRAW | ZIRK_NONBLOCKING, &info, &sound),
              ZIRK_OK);
    return sound;
}

// When a sound has just opened, the background thread that has opened it may not have called the sound's
// `nonblockcallback` yet.
TEST(SystemLocks, ACallbackMayReleaseASoundThatHasJustOpened)
{
    static int releasedCount;
    releasedCount = 0;
    OfflineEngine engine;
    for (int i = 0; i < 20; ++i)
    {
        ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 100))));
        const auto onEnd = [](ZIRK_CHANNELCONTROL *channel, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE,
                              void *, void *)
        {
            ZIRK::System *system = nullptr;
            EXPECT_EQ(channel->getSystemObject(&system), ZIRK_OK);
            ZIRK::Sound *sound = openInBackground(system);
            ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
            while (state == ZIRK_OPENSTATE_LOADING)
                sound->getOpenState(&state, nullptr, nullptr, nullptr);
            releasedCount += sound->release() == ZIRK_OK;
            return ZIRK_OK;
        };
        EXPECT_EQ(channel->setCallback(onEnd), ZIRK_OK);
        EXPECT_EQ(channel->stop(), ZIRK_OK);
    }
    EXPECT_EQ(releasedCount, 20);
}

TEST(SystemLocks, AnotherThreadMayReleaseASoundDuringAnErrorCallback)
{
    static ZIRK::Sound *otherSound;
    static ZIRK_RESULT releaseResult;
    releaseResult = ZIRK_ERR_INTERNAL_FAULT;
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(mono(constant(1.0f, 100)));
    otherSound = openInBackground(engine.system());
    const auto onError = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        releaseResult = callOnAnotherThread([] { return otherSound->release(); });
        return ZIRK_OK;
    };
    EXPECT_EQ(engine->setCallback(onError, ZIRK_SYSTEM_CALLBACK_ERROR), ZIRK_OK);
    EXPECT_EQ(sound->getLength(nullptr, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(engine->setCallback(nullptr, 0), ZIRK_OK);
    EXPECT_EQ(releaseResult, ZIRK_OK);
}

// What close() and release() have returned in callbacks.
std::vector<ZIRK_RESULT> gEndResults;
ZIRK_RESULT closeAndReleaseSystem(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
{
    gEndResults.insert(gEndResults.end(), {system->close(), system->release()});
    return ZIRK_OK;
}
ZIRK_RESULT closeAndReleaseSystemOfChannel(ZIRK_CHANNELCONTROL *channel, ZIRK_CHANNELCONTROL_TYPE,
                                           ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
{
    ZIRK::System *system = nullptr;
    EXPECT_EQ(channel->getSystemObject(&system), ZIRK_OK);
    return closeAndReleaseSystem(system, 0, nullptr, nullptr, nullptr);
}

TEST(SystemLocks, NoCallbackMayCloseOrReleaseItsSystem)
{
    gEndResults.clear();
    OfflineEngine engine;
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 100))));
    EXPECT_EQ(channel->setCallback(closeAndReleaseSystemOfChannel), ZIRK_OK);
    EXPECT_EQ(engine->setCallback(closeAndReleaseSystem, ZIRK_SYSTEM_CALLBACK_PREMIX | ZIRK_SYSTEM_CALLBACK_POSTUPDATE),
              ZIRK_OK);
    engine.renderBlocks(3);
    EXPECT_EQ(engine->setCallback(nullptr, 0), ZIRK_OK);
    // Two results from each of 7 callbacks: 3 PREMIX, 3 POSTUPDATE, and the end of the channel.
    EXPECT_EQ(gEndResults, std::vector<ZIRK_RESULT>(14, ZIRK_ERR_WRONG_THREAD));
}
} // namespace
