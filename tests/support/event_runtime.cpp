/*
 * Runs an event system on an offline output that collects the mixed samples. The results of engine
 * calls are checked with EXPECT_EQ, which records a failure but lets the test go on. A bank has to
 * be loaded before its events can be looked up by number and instances made of them.
 */
#include "support/event_runtime.h"

#include <algorithm>
#include <gtest/gtest.h>

// Members are initialized in the order of their declaration, so the memory is measured before the
// output and the system exist.
EventRuntime::EventRuntime(ZIRK_QUORIN_INITFLAGS flags, const EngineSetup &setup)
    : mMemoryBefore(memoryInUse()), mOutput{setup}
{
    EXPECT_EQ(ZIRK::Quorin::System::create(&mSystem), ZIRK_OK);
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(mSystem->getCoreSystem(&engine), ZIRK_OK);
    mOutput.select(engine);
    EXPECT_EQ(engine->setSoftwareFormat(setup.rate, setup.speakermode, 0), ZIRK_OK);
    EXPECT_EQ(engine->setDSPBufferSize(setup.blockLength, 2), ZIRK_OK);
    EXPECT_EQ(engine->setSoftwareChannels(setup.softwareChannels), ZIRK_OK);
    ZIRK_ADVANCEDSETTINGS settings = {};
    settings.cbSize = sizeof settings;
    // Reads the current settings first, so that writing them back changes nothing but the port.
    EXPECT_EQ(engine->getAdvancedSettings(&settings), ZIRK_OK);
    settings.profilePort = uint16_t(setup.profilePort);
    EXPECT_EQ(engine->setAdvancedSettings(&settings), ZIRK_OK);
    // Asks for at least 128 channels: a setup with 32 gets 128, one with 256 keeps 256.
    EXPECT_EQ(mSystem->initialize(std::max(128, setup.maxChannels), flags, setup.flags, mOutput.driverData()), ZIRK_OK);
}

EventRuntime::~EventRuntime()
{
    // Has to come before the comparison, or the system's own memory would count as leaked.
    EXPECT_EQ(mSystem->release(), ZIRK_OK);
    EXPECT_EQ(memoryInUse(), mMemoryBefore);
}

ZIRK::Quorin::Bank *EventRuntime::load(const EventBank &bank, ZIRK_RESULT expectedResult)
{
    const std::string file = bank.bytes();
    ZIRK::Quorin::Bank *loadedBank = nullptr;
    EXPECT_EQ(mSystem->loadBankMemory(file.data(), int(file.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                      ZIRK_QUORIN_LOAD_BANK_NORMAL, &loadedBank),
              expectedResult);
    return loadedBank;
}

ZIRK::Quorin::EventDescription *EventRuntime::event(uint32_t number)
{
    const ZIRK_GUID id = guid(number);
    ZIRK::Quorin::EventDescription *event = nullptr;
    EXPECT_EQ(mSystem->getEventByID(&id, &event), ZIRK_OK);
    return event;
}

ZIRK::Quorin::EventInstance *EventRuntime::create(uint32_t number)
{
    ZIRK::Quorin::EventInstance *instance = nullptr;
    EXPECT_EQ(event(number)->createInstance(&instance), ZIRK_OK);
    return instance;
}

Signal EventRuntime::renderBlocks(int count)
{
    // Drops the samples of earlier calls, so the result holds only the blocks mixed from here on.
    mOutput.rendered.samples.clear();
    for (int i = 0; i < count; ++i)
        EXPECT_EQ(mSystem->update(), ZIRK_OK);
    return mOutput.rendered;
}

Samples EventRuntime::rendered(size_t skippedSamples)
{
    const std::lock_guard lock(mOutput.renderedMutex);
    const Samples &samples = mOutput.rendered.samples;
    // The copy is finished before the lock is released. `skippedSamples` counts single values, so
    // skipping 480 stereo frames takes 960, and it must not exceed the number of values mixed.
    return {samples.begin() + long(skippedSamples), samples.end()};
}

ZIRK_QUORIN_PLAYBACK_STATE stateOf(ZIRK::Quorin::EventInstance *instance)
{
    ZIRK_QUORIN_PLAYBACK_STATE state = {};
    EXPECT_EQ(instance->getPlaybackState(&state), ZIRK_OK);
    return state;
}
