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
} // namespace
