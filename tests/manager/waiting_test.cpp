// Calls that wait for other threads: where they are refused, and what must continue while they wait.
#include "support/event_runtime.h"
#include "support/host_bank.h"
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/wait_until.h"

#include <gtest/gtest.h>

namespace
{
namespace Quorin = ZIRK::Quorin;
constexpr uint32_t kEvent = 100;

EventBank bankWithTone(uint32_t number = 1)
{
    EventBank bank;
    bank.bankID = number;
    EventItem event{.number = kEvent};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.4f, 48000)), event, {.loopCount = -1}), 0, 480000}};
    event.tempos = {{0, 120}};
    bank.add(event);
    return bank;
}

// Variables for the callbacks, which can't capture local ones. gCallResult is the result of the call that a callback
// makes.
Quorin::System *gSystem;
int gCallResult;
Quorin::Bank *gBank;

// Returns file callbacks that read a bank with the content gFileBytes. Each test replaces one of these callbacks.
std::string gFileBytes;
ZIRK_QUORIN_BANK_INFO makeFileCallbacks()
{
    static const std::string *content = &gFileBytes;
    return {
        sizeof(ZIRK_QUORIN_BANK_INFO), &content, 0, HostFile::open, HostFile::close, HostFile::read, HostFile::seek};
}
} // namespace

// A callback must not make calls that wait for another thread, because that thread may be waiting for the thread of the
// callback.
TEST(Waiting, IsRefusedInCallbacks)
{
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE |
                         ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS);
    gSystem = runtime.system();
    runtime.load(bankWithTone());
    const auto callUpdateAndLoad = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
    {
        gCallResult = gSystem->update();
        EXPECT_EQ(gSystem->loadBankFile("any.bank", ZIRK_QUORIN_LOAD_BANK_NORMAL, &gBank), ZIRK_ERR_WRONG_THREAD);
        return ZIRK_OK;
    };
    gCallResult = ZIRK_OK;
    gBank = reinterpret_cast<Quorin::Bank *>(1);
    Quorin::EventInstance *instance = runtime.create(kEvent);
    EXPECT_EQ(instance->setCallback(callUpdateAndLoad, ZIRK_QUORIN_EVENT_CALLBACK_BEAT), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    EXPECT_EQ(gCallResult, ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(gBank, nullptr);

    // File callbacks of a bank must not make such calls, either.
    gFileBytes = bankWithTone(2).bytes();
    ZIRK_QUORIN_BANK_INFO info = makeFileCallbacks();
    info.readcallback = [](void *handle, void *buffer, unsigned int size, unsigned int *read, void *data)
    {
        gCallResult = gSystem->flushCommands();
        return HostFile::read(handle, buffer, size, read, data);
    };
    gCallResult = ZIRK_OK;
    Quorin::Bank *bank = nullptr;
    EXPECT_EQ(runtime->loadBankCustom(&info, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    EXPECT_EQ(gCallResult, ZIRK_ERR_WRONG_THREAD);
}

// An event callback runs with the API lock and starts an event that waits for a stream. The file callback of that
// stream, on another thread, calls the runtime and waits for the API lock. After some time, this call must fail:
// otherwise both threads would wait for each other forever.
TEST(Waiting, AFileCallbackGetsAnErrorInsteadOfADeadlock)
{
    EventBank bank = bankWithTone();
    EventItem streamedEvent{.number = 200};
    streamedEvent.triggered = {{bank.instrument(bank.waveform(constant(0.4f, 48000), 2), streamedEvent), 0, 48000}};
    bank.add(streamedEvent);
    gFileBytes = bank.bytes();
    ZIRK_QUORIN_BANK_INFO info = makeFileCallbacks();
    static Quorin::EventInstance *streamedInstance;
    streamedInstance = nullptr;
    info.opencallback = [](const char *name, unsigned int *size, void **handle, void *data)
    {
        if (const ZIRK_RESULT result = streamedInstance ? streamedInstance->setVolume(0.5f) : ZIRK_OK)
            gCallResult = result;
        return HostFile::open(name, size, handle, data);
    };

    // The test needs an offline output, because the mixer waits for streams only with such an output.
    Quorin::System *runtime = nullptr;
    ZIRK::System *engine = nullptr;
    ASSERT_EQ(Quorin::System::create(&runtime), ZIRK_OK);
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    EXPECT_EQ(engine->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    ASSERT_EQ(runtime->initialize(32, ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    Quorin::Bank *loaded = nullptr;
    ASSERT_EQ(runtime->loadBankCustom(&info, ZIRK_QUORIN_LOAD_BANK_NORMAL, &loaded), ZIRK_OK);
    const auto createEventInstance = [&](uint32_t event)
    {
        const ZIRK_GUID id = guid(event);
        Quorin::EventDescription *description = nullptr;
        Quorin::EventInstance *instance = nullptr;
        EXPECT_EQ(runtime->getEventByID(&id, &description), ZIRK_OK);
        EXPECT_EQ(description->createInstance(&instance), ZIRK_OK);
        return instance;
    };
    Quorin::EventInstance *firstInstance = createEventInstance(kEvent);
    streamedInstance = createEventInstance(200);
    const auto startStreamedInstance = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
    { return streamedInstance->start(); };
    EXPECT_EQ(firstInstance->setCallback(startStreamedInstance, ZIRK_QUORIN_EVENT_CALLBACK_STARTED), ZIRK_OK);
    EXPECT_EQ(firstInstance->start(), ZIRK_OK);
    gCallResult = ZIRK_OK;
    EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(runtime->update(), ZIRK_OK);
    EXPECT_EQ(gCallResult, ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(stateOf(streamedInstance), ZIRK_QUORIN_PLAYBACK_PLAYING);
    EXPECT_EQ(runtime->release(), ZIRK_OK);
}

// The host unloads a bank in the end callback of a channel. During this callback, the engine's lock is held. The
// loading thread also needs this lock, so the unload must not wait for the loading thread.
TEST(Waiting, ABankCanBeUnloadedInAnEngineCallbackWhileItsSamplesLoad)
{
    const HostBank file(bankWithTone().bytes());
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE);
    static Quorin::Bank *bank;
    ASSERT_EQ(file.load(runtime.system(), 3, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    ZIRK::System *engine = nullptr;
    ZIRK::Channel *channel = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    ZIRK::Sound *sound = makeSound(engine, mono(constant(0.1f, 100)), ZIRK_DEFAULT);
    HostFile::delayMs = 100;
    EXPECT_EQ(bank->loadSampleData(), ZIRK_OK);
    runtime.renderBlocks(1);
    std::this_thread::sleep_for(std::chrono::milliseconds(20)); // meanwhile the loading thread begins to read
    EXPECT_EQ(engine->playSound(sound, nullptr, false, &channel), ZIRK_OK);
    const auto unloadAtEnd =
        [](ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *, void *)
    {
        gCallResult = type == ZIRK_CHANNELCONTROL_CALLBACK_END ? bank->unload() : ZIRK_OK;
        return ZIRK_OK;
    };
    EXPECT_EQ(channel->setCallback(unloadAtEnd), ZIRK_OK);
    gCallResult = -1;
    runtime.renderBlocks(4);
    HostFile::delayMs = 0;
    EXPECT_EQ(gCallResult, ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    EXPECT_FALSE(bank->isValid());
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// A bank is unloaded while the host's read callback blocks. The file can only be closed after the read, but all other
// calls must continue.
TEST(Waiting, AReadInAnUnloadedBankBlocksNoOtherCall)
{
    static std::atomic<bool> isReadBlocked;
    EventBank content = bankWithTone();
    content.sound("Line", mono(constant(0.1f, 4800)));
    gFileBytes = content.bytes();
    ZIRK_QUORIN_BANK_INFO info = makeFileCallbacks();
    info.readcallback = [](void *handle, void *buffer, unsigned int size, unsigned int *read, void *data)
    {
        for (int ms = 0; isReadBlocked && ms < 3000; ++ms)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return HostFile::read(handle, buffer, size, read, data);
    };
    for (const bool isOpenedByHost : {false, true}) // whether the host or the runtime opens the sound
    {
        SCOPED_TRACE(isOpenedByHost);
        isReadBlocked = false;
        EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE);
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        Quorin::Bank *bank = nullptr;
        ASSERT_EQ(runtime->loadBankCustom(&info, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
        isReadBlocked = true;
        ZIRK_QUORIN_SOUND_INFO line;
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(runtime->getSoundInfo("Line", &line), ZIRK_OK);
        EXPECT_EQ(isOpenedByHost
                      ? engine->createSound(line.name_or_data, line.mode | ZIRK_NONBLOCKING, &line.exinfo, &sound)
                      : bank->loadSampleData(),
                  ZIRK_OK);
        runtime.renderBlocks(1);
        while (HostFile::openCount == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(bank->unload(), ZIRK_OK);
        runtime.renderBlocks(3);
        EXPECT_EQ(HostFile::openCount, 1);
        EXPECT_TRUE(bank->isValid());
        isReadBlocked = false;
        EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
        EXPECT_EQ(HostFile::openCount, 0);
        EXPECT_FALSE(bank->isValid());
    }
}

// A host may free what its callback uses as soon as setCallback(nullptr) has returned.
TEST(Waiting, SetCallbackWaitsUntilTheOldCallbackHasReturned)
{
    static std::atomic<bool> isRunning;
    isRunning = false;
    Quorin::System *runtime = nullptr;
    ZIRK::System *engine = nullptr;
    ASSERT_EQ(Quorin::System::create(&runtime), ZIRK_OK);
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    EXPECT_EQ(engine->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(runtime->initialize(32, ZIRK_QUORIN_INIT_NORMAL, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    const auto slowCallback = [](ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *, void *)
    {
        isRunning = true;
        ZIRK_OS_Time_Sleep(50);
        isRunning = false;
        return ZIRK_OK;
    };
    EXPECT_EQ(runtime->setCallback(slowCallback, ZIRK_QUORIN_SYSTEM_CALLBACK_PREUPDATE), ZIRK_OK);
    EXPECT_TRUE(waitUntil([] { return isRunning.load(); }));
    EXPECT_EQ(runtime->setCallback(nullptr), ZIRK_OK);
    EXPECT_FALSE(isRunning);
    EXPECT_EQ(runtime->release(), ZIRK_OK);
}

// In an offline render, the output must not depend on the speed of the disk. So each call that waits mixes exactly one
// block.
TEST(Waiting, EachWaitingCallMixesOnlyOneBlockOffline)
{
    const HostBank file(bankWithTone().bytes());
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE);
    const size_t blockSampleCount = runtime.renderBlocks(1).samples.size();
    Quorin::Bank *bank = nullptr;
    HostFile::delayMs = 2;
    EXPECT_EQ(file.load(runtime.system(), 3, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    EXPECT_EQ(bank->loadSampleData(), ZIRK_OK);
    EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
    HostFile::delayMs = 0;
    EXPECT_EQ(file.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_ERR_BANK_LOADED);
    // the first block, one for each of the two calls of file.load(), and one for flushSampleLoading()
    EXPECT_EQ(runtime.rendered().size(), 4 * blockSampleCount);
}

TEST(Waiting, ABankRequestedAfterUnloadAllIsLoaded)
{
    EventRuntime runtime;
    Quorin::Bank *oldBank = runtime.load(bankWithTone());
    EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
    Quorin::Bank *newBank = runtime.load(bankWithTone());
    runtime.renderBlocks(2);
    EXPECT_FALSE(oldBank->isValid());
    EXPECT_TRUE(newBank->isValid());
}

TEST(ReturnedHandles, AreSetToNullWhenAnArgumentIsMissing)
{
    EventRuntime runtime;
    const auto setsHandleToNull = [](auto call)
    {
        auto *handle = reinterpret_cast<Quorin::Bank *>(uintptr_t(0x1234));
        return call(handle) == ZIRK_ERR_BAD_ARGUMENT && !handle;
    };
    EXPECT_TRUE(setsHandleToNull([&](Quorin::Bank *&bank) { return runtime->loadBankFile(nullptr, 0, &bank); }));
    EXPECT_TRUE(setsHandleToNull([&](Quorin::Bank *&bank) { return runtime->loadBankCustom(nullptr, 0, &bank); }));
    EXPECT_TRUE(setsHandleToNull([&](Quorin::Bank *&bank) { return runtime->getBank(nullptr, &bank); }));
    EXPECT_TRUE(setsHandleToNull([&](Quorin::Bank *&bank) { return runtime->getBankByID(nullptr, &bank); }));
}

TEST(LoadBankCustom, LogsOnlyTheSizeOfAnInvalidStruct)
{
    EventRuntime runtime;
    ZIRK_QUORIN_BANK_INFO info = makeFileCallbacks();
    for (const int size : {0, 58, 60})
    {
        info.size = size;
        auto *bank = reinterpret_cast<Quorin::Bank *>(uintptr_t(0x1234));
        const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
        EXPECT_EQ(runtime->loadBankCustom(&info, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_ERR_BAD_ARGUMENT);
        EXPECT_EQ(bank, nullptr);
        EXPECT_EQ(log.text(), "system_loadBankCustom: Bank info has invalid size = " + std::to_string(size) +
                                  ". Must be set to sizeof(ZIRK_QUORIN_BANK_INFO).\n");
    }
}

// If the host could close the engine, the runtime would still accept all calls, but would stay silent.
TEST(EngineOfARuntime, CannotBeClosedByTheHost)
{
    EventRuntime runtime;
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    EXPECT_EQ(engine->close(), ZIRK_ERR_NOT_SUPPORTED);
    EXPECT_EQ(engine->release(), ZIRK_ERR_NOT_SUPPORTED);
    EXPECT_FALSE(runtime.renderBlocks(1).samples.empty());
}
