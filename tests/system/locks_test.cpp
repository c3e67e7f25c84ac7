// Who may call what from where while the engine works.
#include "support/offline_engine.h"
#include "system/systemi.h"

#include <gtest/gtest.h>

#include <thread>

namespace
{
SystemI *inside(const OfflineEngine &engine)
{
    SystemI *system = nullptr;
    EXPECT_EQ(SystemI::validate(engine.system(), &system, nullptr), ZIRK_OK);
    return system;
}

template <class Call> ZIRK_RESULT onAnotherThread(Call call)
{
    ZIRK_RESULT result = ZIRK_OK;
    std::thread([&] { result = call(); }).join();
    return result;
}

TEST(SystemLocks, ACallbackThatMustNotBlockGetsNoLockOnItsOwnThreadAlone)
{
    OfflineEngine engine;
    SystemI *system = inside(engine);
    ASSERT_EQ(system->enterUserCallback(true), ZIRK_OK);
    ZIRK_CPU_USAGE usage = {};
    int channels = 0, real = 0;
    EXPECT_EQ(engine->getCPUUsage(&usage), ZIRK_OK);
    EXPECT_EQ(engine->getChannelsPlaying(&channels, nullptr), ZIRK_OK);
    EXPECT_EQ(engine->getChannelsPlaying(&channels, &real), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(engine->update(), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(onAnotherThread([&] { return engine->update(); }), ZIRK_OK);
    EXPECT_EQ(system->leaveUserCallback(), ZIRK_OK);

    ASSERT_EQ(system->enterUserCallback(false), ZIRK_OK);
    EXPECT_EQ(engine->update(), ZIRK_OK);
    // A callback inside a callback is a fault, and must leave the lock as it was.
    EXPECT_EQ(system->enterUserCallback(false), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(system->leaveUserCallback(), ZIRK_OK);
    EXPECT_EQ(onAnotherThread(
                  [&]
                  {
                      const ZIRK_RESULT result = system->enterUserCallback(false);
                      system->leaveUserCallback();
                      return result;
                  }),
              ZIRK_OK);
}

TEST(SystemLocks, TheThreadThatHoldsTheMixerCountsAsTheMixer)
{
    OfflineEngine engine;
    SystemI *system = inside(engine);
    const auto asked = [&] { return system->isInMixerThread() ? ZIRK_OK : ZIRK_ERR_WRONG_THREAD; };
    EXPECT_EQ(asked(), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(engine->lockDSP(), ZIRK_OK);
    EXPECT_EQ(engine->lockDSP(), ZIRK_OK);
    EXPECT_EQ(engine->unlockDSP(), ZIRK_OK);
    EXPECT_EQ(asked(), ZIRK_OK);
    EXPECT_EQ(onAnotherThread(asked), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(engine->unlockDSP(), ZIRK_OK);
    EXPECT_EQ(asked(), ZIRK_ERR_WRONG_THREAD);
}

// With an output that mixes in update the main thread is the mixer.
TEST(SystemLocks, WhoKeepsTheMixerMayCallWhileAnotherThreadUpdates)
{
    OfflineEngine engine;
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 48000))));
    std::atomic<bool> keeps = false;
    std::thread other(
        [&]
        {
            EXPECT_EQ(engine->lockDSP(), ZIRK_OK);
            keeps = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(20)); // the update has come to the lock
            EXPECT_EQ(channel->setVolume(0.5f), ZIRK_OK);
            EXPECT_EQ(engine->unlockDSP(), ZIRK_OK);
        });
    while (!keeps)
        std::this_thread::yield();
    engine.renderBlocks(2);
    other.join();
}

std::vector<ZIRK_RESULT> gEnds;
ZIRK_RESULT endSystem(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
{
    gEnds.insert(gEnds.end(), {system->close(), system->release()});
    return ZIRK_OK;
}
ZIRK_RESULT endSystemWithChannel(ZIRK_CHANNELCONTROL *channel, ZIRK_CHANNELCONTROL_TYPE,
                                 ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
{
    ZIRK::System *system = nullptr;
    EXPECT_EQ(channel->getSystemObject(&system), ZIRK_OK);
    return endSystem(system, 0, nullptr, nullptr, nullptr);
}

TEST(SystemLocks, NoCallbackMayEndItsSystem)
{
    gEnds.clear();
    OfflineEngine engine;
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 100))));
    EXPECT_EQ(channel->setCallback(endSystemWithChannel), ZIRK_OK);
    EXPECT_EQ(engine->setCallback(endSystem, ZIRK_SYSTEM_CALLBACK_PREMIX | ZIRK_SYSTEM_CALLBACK_POSTUPDATE), ZIRK_OK);
    engine.renderBlocks(3);
    EXPECT_EQ(engine->setCallback(nullptr, 0), ZIRK_OK);
    EXPECT_EQ(gEnds, std::vector<ZIRK_RESULT>(14, ZIRK_ERR_WRONG_THREAD)); // 7 callbacks
}
} // namespace
