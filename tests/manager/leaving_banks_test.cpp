// A bank is unloaded while events play that use some of its content: what is still heard, and which callbacks the host
// gets.
#include "bank_writer/sample_bank.h"
#include "support/event_runtime.h"
#include "support/host_bank.h"
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/wait_until.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace
{
namespace Quorin = ZIRK::Quorin;
constexpr uint32_t kEvent = 100, kBus = 50; // model numbers
constexpr float kTone = 0.4f;               // level of the tone, before it is panned

// A bank with an event that plays an endless tone on a group bus.
struct ToneBank
{
    EventBank bank;
    EventItem event{.number = kEvent, .inputBus = 4};
    BusItem group{.number = kBus};

    // Adds the bus and the event to the bank, and returns the content of the bank.
    BankBytes complete()
    {
        bank.inputBus(4, bank.groupBus("bus:/Group", group));
        event.triggered = {
            {bank.instrument(bank.waveform(constant(kTone, 4800)), event, {.loopCount = -1}), 0, 480000}};
        bank.add(event);
        return bank.complete();
    }
};

// Moves the items of one list, from the index `first` on, to a new bank.
BankBytes splitOff(BankBytes &bank, const char *list, long first = 0)
{
    BankBytes newBank;
    newBank.bankID = 77;
    std::vector<std::string> &items = bank.lists[list];
    newBank.lists[list] = {items.begin() + first, items.end()};
    items.resize(size_t(first));
    return newBank;
}

Quorin::Bank *load(EventRuntime &runtime, const BankBytes &bank)
{
    const std::string file = bank.bytes();
    Quorin::Bank *loaded = nullptr;
    EXPECT_EQ(runtime->loadBankMemory(file.data(), int(file.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                      ZIRK_QUORIN_LOAD_BANK_NORMAL, &loaded),
              ZIRK_OK);
    return loaded;
}

// A file callback that opens a file with the content gFileBytes, whatever its name is.
std::string gFileBytes;
ZIRK_RESULT openFile(const char *name, unsigned int *size, void **handle, void *)
{
    const std::string *content = &gFileBytes;
    return HostFile::open(name, size, handle, &content);
}

// The STOPPED and DESTROYED callbacks of an event, in their order.
std::string gCallbacks;
ZIRK_RESULT recordCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
{
    gCallbacks += type == ZIRK_QUORIN_EVENT_CALLBACK_STOPPED     ? "stopped "
                  : type == ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED ? "destroyed "
                                                                 : "";
    return ZIRK_OK;
}
} // namespace

// The first bank lacks one item of the event or of its bus. Only a second bank contains this item. This can happen with
// mods, or with banks from different builds. When the second bank is unloaded, the event must continue to play, without
// that item.
TEST(UnloadedBank, APlayingEventLosesOnlyTheItemsOfTheUnloadedBank)
{
    const struct
    {
        const char *list; // the list whose items are in the second bank
        long numKept;     // items of this list that stay in the first bank
        std::function<void(ToneBank &)> addItem;
    } cases[] = {
        // TLNS: timelines, MBSS: the master bus and the master track of the event, WAIS: instruments with waveforms,
        // BEFX: effects, CRVS: curves, PRMS: parameters.
        {"TLNS", 0, {}},
        {"MBSS", 1, {}},
        {"WAIS", 0, {}},
        {"VCAS", 0, [](ToneBank &tone) { tone.group.vcas = {tone.bank.vca("vca:/Voices")}; }},
        {"BEFX", 0, [](ToneBank &tone) { tone.group.effects = {tone.bank.effect(3, {bytes(0u, 20000.0f)})}; }},
        {"BEFX", 0, [](ToneBank &tone) { tone.event.effects = {tone.bank.effect(3, {bytes(0u, 20000.0f)})}; }},
        {"CRVS", 0,
         [](ToneBank &tone)
         {
             const uint32_t curve = tone.bank.curve(tone.event.masterTrack(), 0, {{0, 0}, {1, 0}});
             tone.event.trackProperties = {{.index = 0, .curves = {curve}}};
             tone.event.parameters = {tone.bank.parameter({.name = "Power"}, {curve})};
         }},
        {"PRMS", 0, [](ToneBank &tone) { tone.event.parameters = {tone.bank.parameter({.name = "Power"})}; }},
        {"PRMS", 0,
         [](ToneBank &tone) { tone.event.parameters = {tone.bank.parameter({.name = "Power", .flags = 1})}; }},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.list);
        ToneBank tone;
        if (each.addItem)
            each.addItem(tone);
        BankBytes bank = tone.complete();
        const BankBytes secondBank = splitOff(bank, each.list, each.numKept);
        EventRuntime runtime;
        Quorin::Bank *bankToUnload = load(runtime, secondBank);
        load(runtime, bank);
        Quorin::EventInstance *instance = runtime.create(kEvent);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const float levelBefore = runtime.renderBlocks(10).left().back();
        EXPECT_NEAR(levelBefore, kTone * kSpeakerGain, 0.01f);
        EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), levelBefore, 0.01f);
        instance->setParameterByName("Power", 1);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        load(runtime, secondBank); // must not fail while the event plays
        runtime.renderBlocks(10);
    }
}

TEST(UnloadedBank, EventsOfTheBankReportStoppedAndDestroyed)
{
    EventRuntime runtime;
    Quorin::Bank *bank = load(runtime, ToneBank().complete());
    Quorin::EventInstance *instance = runtime.create(kEvent);
    EXPECT_EQ(instance->setCallback(recordCallback), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(5);
    gCallbacks.clear();
    LogCapture log;
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(gCallbacks, "stopped destroyed ");
    char handle[16];
    std::snprintf(handle, sizeof(handle), "'%x'", unsigned(uintptr_t(instance)));
    EXPECT_TRUE(log.contains("Destroying event instance " + std::string(handle)));
}

// The host creates an instance after its call of unload, but before the bank is gone.
TEST(UnloadedBank, AnInstanceThatIsNotCreatedAnyMoreIsLogged)
{
    EventRuntime runtime;
    Quorin::Bank *bank = load(runtime, ToneBank().complete());
    Quorin::EventDescription *event = runtime.event(kEvent);
    LogCapture log;
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    Quorin::EventInstance *instance = nullptr;
    EXPECT_EQ(event->createInstance(&instance), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_FALSE(instance->isValid());
    EXPECT_TRUE(log.contains("Destroying partially constructed event instance ")) << log.text();
}

// The host seeks to a part of the event that plays another event, and unloads both in the same frame. The other event
// is unloaded first, so it can't be played any more.
TEST(UnloadedBank, AnEventThatCannotSeekAnyMoreReportsStopped)
{
    ToneBank tone;
    EventItem outer{.number = 200};
    outer.timeLocked = {{tone.bank.nested(kEvent, outer), 0, 24000}, {tone.bank.nested(kEvent, outer), 96000}};
    tone.bank.add(outer);
    EventRuntime runtime;
    Quorin::Bank *bank = load(runtime, tone.complete());
    Quorin::EventInstance *instance = runtime.create(outer.number);
    EXPECT_EQ(instance->setCallback(recordCallback), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(5);
    gCallbacks.clear();
    EXPECT_EQ(instance->setTimelinePosition(2100), ZIRK_OK);
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(gCallbacks, "stopped destroyed ");
}

// An event waits for many samples from a slow disk. When its bank is unloaded, the runtime must not read all these
// samples first.
TEST(UnloadedBank, WaitingSamplesOfTheBankAreNotLoadedAnyMore)
{
    EventBank bank;
    EventItem event{.number = kEvent};
    for (int i = 0; i < 20; ++i)
        event.triggered.push_back({bank.instrument(bank.waveform(constant(kTone, 48000)), event)});
    bank.add(event);
    const HostBank file(bank.bytes());
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE);
    Quorin::Bank *bankToUnload = nullptr;
    ASSERT_EQ(file.load(runtime.system(), 3, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bankToUnload), ZIRK_OK);
    HostFile::delayMs = 2;
    // HostFile counts reads only while this interval isn't 0. The value is so large that no read fails.
    HostFile::failureInterval = UINT32_MAX;
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    runtime.renderBlocks(2);
    const unsigned readsBefore = HostFile::readCount;
    EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    EXPECT_FALSE(bankToUnload->isValid());
    // 48000 samples of 16 bits in reads of 2048 bytes, and at most 10 other reads
    constexpr unsigned kReadsOfOneSound = 48000 * 2 / 2048 + 10;
    EXPECT_LT(HostFile::readCount - readsBefore, 2 * kReadsOfOneSound);
    HostFile::delayMs = 0;
    HostFile::failureInterval = 0;
}

// The host provides a sound that streams from a bank in memory. Then it unloads this bank, for example to change the
// language. The event must give the sound back to the host, in a RETURNSOUND callback.
TEST(UnloadedBank, AHostSoundThatPlaysFromTheBankIsReturned)
{
    EventBank bank, speechBank;
    EventItem event{.number = kEvent};
    event.triggered = {{bank.programmer("line", event), 0, 240000}};
    bank.add(event);
    speechBank.bankID = 70;
    speechBank.section("words");
    speechBank.sound("hello", mono(constant(kTone, 960000)));
    EventRuntime runtime;
    runtime.load(bank);
    Quorin::Bank *bankToUnload = runtime.load(speechBank);
    static Quorin::System *system;
    static bool isInUse;
    system = runtime.system();
    const auto provideOrRelease = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *data)
    {
        auto *hostSound = static_cast<ZIRK_QUORIN_HOST_SOUND *>(data);
        isInUse = type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND;
        if (!isInUse)
            return hostSound->sound->release();
        ZIRK_QUORIN_SOUND_INFO info = {};
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(system->getSoundInfo("hello", &info), ZIRK_OK);
        EXPECT_EQ(system->getCoreSystem(&engine), ZIRK_OK);
        hostSound->subsound = 0;
        return engine->createSound(info.name_or_data, info.mode | ZIRK_CREATESTREAM, &info.exinfo, &hostSound->sound);
    };
    Quorin::EventInstance *instance = runtime.create(kEvent);
    EXPECT_EQ(instance->setCallback(provideOrRelease,
                                    ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND | ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND),
              ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(30).left().back(), kTone * kSpeakerGain, 0.01f);
    EXPECT_TRUE(isInUse);
    EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
    runtime.renderBlocks(1);
    EXPECT_FALSE(isInUse);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_PLAYING);
}

// The bank with the buses is unloaded and loaded again while an event plays. The event must continue without a click.
TEST(MixerBank, ControlsPlayingEventsAgainAfterAReload)
{
    for (const char *busList : {"GBSS", "IBSS"}) // group buses, input buses
    {
        SCOPED_TRACE(busList);
        ToneBank tone;
        BankBytes bank = tone.complete();
        const BankBytes mixerBank = splitOff(bank, busList);
        EventRuntime runtime;
        Quorin::Bank *bankToUnload = load(runtime, mixerBank);
        load(runtime, bank);
        EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
        Samples out;
        const auto renderAndCheck = [&]
        {
            const Samples newSamples = runtime.renderBlocks(5).left();
            out.insert(out.end(), newSamples.begin(), newSamples.end());
            EXPECT_NEAR(out.back(), kTone * kSpeakerGain, 0.01f);
        };
        renderAndCheck();
        EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
        renderAndCheck();
        load(runtime, mixerBank);
        renderAndCheck();
        for (size_t i = 1024; i < out.size(); ++i) // skips the sudden start of the event
            ASSERT_LT(std::fabs(out[i] - out[i - 1]), 1.1f * kTone * kSpeakerGain / 64) << i;
        const ZIRK_GUID id = guid(kBus);
        Quorin::Bus *bus = nullptr;
        EXPECT_EQ(runtime->getBusByID(&id, &bus), ZIRK_OK);
        EXPECT_EQ(bus->setMute(true), ZIRK_OK);
        EXPECT_EQ(runtime.renderBlocks(10).left().back(), 0);
    }
}

TEST(MixerBank, UnloadingTheBankRightAfterAnEventHasStartedKeepsTheLevel)
{
    BankBytes bank = ToneBank().complete();
    const BankBytes mixerBank = splitOff(bank, "IBSS");
    EventRuntime runtime;
    Quorin::Bank *bankToUnload = load(runtime, mixerBank);
    load(runtime, bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSpeakerGain, 0.01f);
}

// The reloaded VCA controls another VCA, whose bank stays loaded. Until it is reloaded, no volume may change.
TEST(MixerBank, AReloadedVCAWorksAgain)
{
    EventBank otherBank;
    otherBank.bankID = 78;
    ToneBank tone;
    tone.group.vcas = {tone.bank.vca("vca:/Inner", {tone.bank.vca("vca:/Outer")})};
    BankBytes bank = tone.complete();
    std::vector<std::string> &vcas = bank.lists["VCAS"];
    std::swap(vcas[0], vcas[1]); // the inner VCA stays in the first bank
    const BankBytes outerVCABank = splitOff(bank, "VCAS", 1);
    EventRuntime runtime;
    load(runtime, bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    for (int round = 0; round < 2; ++round)
    {
        SCOPED_TRACE(round);
        Quorin::Bank *bankToUnload = load(runtime, outerVCABank);
        Quorin::VCA *outer = nullptr;
        EXPECT_EQ(runtime->getVCA("vca:/Outer", &outer), ZIRK_OK);
        EXPECT_EQ(outer->setVolume(0.5f), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSpeakerGain / 2, 0.01f);
        EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSpeakerGain / 2, 0.01f);
        Quorin::Bank *other = load(runtime, otherBank.complete());
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSpeakerGain / 2, 0.01f);
        EXPECT_EQ(other->unload(), ZIRK_OK);
    }
}

// A global parameter in the unloaded bank controls the volume of the event.
TEST(UnloadedBank, ParametersOfTheBankWorkAgainAfterAReload)
{
    ToneBank tone;
    const uint32_t curve = tone.bank.curve(tone.event.masterTrack(), 0, {{0, 0}, {1, -80}});
    tone.event.trackProperties = {{.index = 0, .curves = {curve}}};
    tone.event.parameters = {tone.bank.parameter({.name = "Power", .flags = 1}, {curve})};
    BankBytes bank = tone.complete();
    const BankBytes parameterBank = splitOff(bank, "PRMS");
    EventRuntime runtime;
    Quorin::Bank *bankToUnload = load(runtime, parameterBank);
    load(runtime, bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    runtime.renderBlocks(5);
    EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
    runtime.renderBlocks(5);
    load(runtime, parameterBank);
    EXPECT_NEAR(runtime.renderBlocks(5).left().back(), kTone * kSpeakerGain, 0.01f);
    EXPECT_EQ(runtime->setParameterByName("Power", 1), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), 0, 0.001f);
}

// The bank is unloaded while the read callback of the host blocks. This blocked read loads samples into memory, or
// belongs to a stream. The unload of another bank doesn't wait for this read, either.
TEST(UnloadedBank, DoesNotWaitForAReadOfItsFile)
{
    static std::atomic<bool> isBlocked, isReading;
    constexpr uint32_t kStream = 200;
    ToneBank tone;
    EventItem streamedEvent{.number = kStream};
    streamedEvent.triggered = {
        {tone.bank.instrument(tone.bank.waveform(constant(kTone, 480000), 2), streamedEvent), 0, 480000}};
    tone.bank.add(streamedEvent);
    gFileBytes = tone.complete().bytes();
    const auto readFile = [](void *handle, void *buffer, unsigned int size, unsigned int *bytesRead, void *data)
    {
        isReading = true;
        for (int ms = 0; isBlocked && ms < 3000; ++ms)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        isReading = false;
        return HostFile::read(handle, buffer, size, bytesRead, data);
    };
    for (const bool isStream : {false, true})
    {
        SCOPED_TRACE(isStream);
        EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE, {.isRealTime = true});
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        EXPECT_EQ(engine->setFileSystem(openFile, HostFile::close, readFile, HostFile::seek, nullptr, nullptr, -1),
                  ZIRK_OK);
        Quorin::Bank *bank = nullptr;
        ASSERT_EQ(runtime->loadBankFile("Level.bank", ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
        EventBank musicBank;
        musicBank.bankID = 2;
        musicBank.section("music");
        Quorin::Bank *otherBank = runtime.load(musicBank); // from memory
        isBlocked = true;
        EXPECT_EQ(isStream ? runtime.create(kStream)->start() : bank->loadSampleData(), ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && isReading; }));
        EXPECT_EQ(bank->unload(), ZIRK_OK);
        EXPECT_EQ(otherBank->unload(), ZIRK_OK);
        EXPECT_EQ(runtime->update(), ZIRK_OK);
        EXPECT_TRUE(isReading);
        EXPECT_FALSE(bank->isValid());
        EXPECT_FALSE(otherBank->isValid());
        isBlocked = false;
        EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && HostFile::openCount == 0; }));
    }
}

// The game unloads all banks while it is still loading them, for example because the player restarts the level. From
// then on, the runtime must not read any more data of these banks.
TEST(UnloadedBank, IsNotReadAnyFurtherIfItWasStillLoading)
{
    static std::atomic<bool> isBlocked, isReading;
    static std::atomic<int> readCount;
    EventBank bank;
    bank.sound("line", mono(constant(kTone, 480)));
    gFileBytes = bank.bytes();
    const auto readFile = [](void *handle, void *buffer, unsigned int size, unsigned int *bytesRead, void *data)
    {
        ++readCount;
        isReading = true;
        while (isBlocked)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return HostFile::read(handle, buffer, size, bytesRead, data);
    };
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE, {.isRealTime = true});
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    EXPECT_EQ(engine->setFileSystem(openFile, HostFile::close, readFile, HostFile::seek, nullptr, nullptr, -1),
              ZIRK_OK);
    isBlocked = true;
    isReading = false;
    readCount = 0;
    Quorin::Bank *loadingBank = nullptr, *queuedBank = nullptr;
    EXPECT_EQ(runtime->loadBankFile("1.bank", ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &loadingBank), ZIRK_OK);
    EXPECT_EQ(runtime->loadBankFile("2.bank", ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &queuedBank), ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && isReading; }));
    EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
    EXPECT_EQ(runtime->update(), ZIRK_OK);
    isBlocked = false;
    EXPECT_TRUE(
        waitUntil([&] { return runtime->update() == ZIRK_OK && !loadingBank->isValid() && !queuedBank->isValid(); }));
    EXPECT_EQ(readCount, 1);
}

// The host can find sounds of a bank by name in the bank's audio table. The entries of this table are in the bank's
// memory, which the host may free after the unload.
TEST(UnloadedBank, TheSoundsOfItsAudioTableAreNoLongerFound)
{
    for (const bool usesUnloadAll : {false, true})
    {
        EventRuntime runtime;
        EventBank bank;
        bank.sound("line", mono(constant(kTone, 480)));
        Quorin::Bank *loaded = runtime.load(bank);
        ZIRK_QUORIN_SOUND_INFO line = {};
        EXPECT_EQ(runtime->getSoundInfo("line", &line), ZIRK_OK);
        EXPECT_EQ(usesUnloadAll ? runtime->unloadAll() : loaded->unload(), ZIRK_OK);
        EXPECT_EQ(runtime->getSoundInfo("line", &line), ZIRK_ERR_NOT_FOUND);
    }
}

// Plays the sound of a river, and returns the output. The river flows through two regions of a game, so the banks of
// both regions contain its event. If `unloadsFirstBank` is true, the player moves to the second region: the game
// unloads the first bank, and overwrites the memory of this bank.
static Samples renderRiver(bool unloadsFirstBank, const SampleBank &sounds, uint32_t mode, int loopCount)
{
    EventBank bank;
    EventItem river{.number = kEvent};
    // The river plays the second sound of `sounds`, so the bank needs two waveforms.
    bank.waveform(constant(0, 1));
    const uint32_t waterWaveform = bank.waveform(constant(0, 1), mode);
    bank.sampleBanks[0] = sounds.bytes();
    river.triggered = {{bank.instrument(waterWaveform, river, {.loopCount = loopCount}), 0, 480000}};
    bank.add(river);
    alignas(32) static char memory[1 << 18];
    const size_t size = bank.bytes().copy(memory, sizeof memory);
    EventRuntime runtime;
    Quorin::Bank *firstBank = nullptr;
    EXPECT_EQ(runtime->loadBankMemory(memory, int(size), ZIRK_QUORIN_LOAD_MEMORY_POINT, ZIRK_QUORIN_LOAD_BANK_NORMAL,
                                      &firstBank),
              ZIRK_OK);
    bank.bankID = 2;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    runtime.renderBlocks(30);
    EXPECT_EQ(unloadsFirstBank ? firstBank->unload() : ZIRK_OK, ZIRK_OK);
    for (int block = 0; block < 100; ++block)
    {
        EXPECT_EQ(runtime->update(), ZIRK_OK);
        if (unloadsFirstBank)
            std::fill(std::begin(memory), std::end(memory), 0);
    }
    return runtime.rendered();
}

TEST(UnloadedBank, SoundsContinueFromAnotherBankThatContainsThem)
{
    constexpr uint32_t kCompressed = 0, kDecoded = 1, kStream = 2;
    const Signal wind = mono(sine(330, 48000, 4800)), water = mono(sine(441, 48000, 48000));
    const SampleBank sampleBanks[] = {
        {SampleBank::PCM16, {pcmBankSound(wind, 48000), pcmBankSound(water, 48000)}},
        {SampleBank::ZADPCM, {zadpcmBankSound(wind, 48000), zadpcmBankSound(water, 48000)}},
        {SampleBank::VORBIS, {vorbisBankSound(wind, 48000, 0.5f), vorbisBankSound(water, 48000, 0.5f)}}};
    for (const uint32_t mode : {kCompressed, kDecoded, kStream})
        for (const SampleBank &sampleBank : sampleBanks)
            for (const int loopCount : {0, -1})
            {
                SCOPED_TRACE(testing::Message() << mode << " " << sampleBank.format << " " << loopCount);
                const Samples heard = renderRiver(true, sampleBank, mode, loopCount);
                EXPECT_GT(peak(heard), 0.1f);
                EXPECT_EQ(heard, renderRiver(false, sampleBank, mode, loopCount));
            }
}

// The stream starts in the middle of a long sound. The stream thread is still seeking to this position when the bank is
// unloaded.
TEST(UnloadedBank, AStreamThatIsStillSeekingContinuesFromAnotherBank)
{
    constexpr uint32_t kStream = 2;
    const Signal water = mono(sine(441, 48000, 480000));
    EventBank bank;
    EventItem river{.number = kEvent};
    river.triggered = {
        {bank.instrument(bank.waveform(constant(0, 1), kStream), river, {.loopCount = -1, .startOffsetPercent = 50}), 0,
         480000}};
    bank.sampleBanks[0] = SampleBank{SampleBank::VORBIS, {vorbisBankSound(water, 48000, 0.5f)}}.bytes();
    bank.add(river);
    for (int round = 0; round < 8; ++round)
    {
        EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE, {.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
        bank.bankID = 1;
        Quorin::Bank *bankToUnload = runtime.load(bank);
        bank.bankID = 2;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        int channelCount = 0;
        const auto isAnyChannelPlaying = [&]
        {
            return runtime->update() == ZIRK_OK && engine->getChannelsPlaying(&channelCount, nullptr) == ZIRK_OK &&
                   channelCount;
        };
        EXPECT_TRUE(waitUntil(isAnyChannelPlaying));
        EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return peak(runtime.renderBlocks(1).left()) > 0.1f; })) << round;
    }
}

// The host requests to load a bank, and a callback unloads this bank in the same frame. The host must still get the
// callback for the unload, because only this callback allows the host to free the bank's memory.
TEST(UnloadedBank, TheUnloadIsReportedEvenIfTheLoadNeverBegan)
{
    static Quorin::Bank *requestedBank, *reportedBank;
    reportedBank = nullptr;
    EventRuntime runtime;
    const std::string file = ToneBank().complete().bytes();
    Quorin::Bank *bank = load(runtime, ToneBank().complete());
    Quorin::EventInstance *instance = runtime.create(kEvent);
    const auto unloadRequestedBank = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
    { return requestedBank->unload(); };
    EXPECT_EQ(instance->setCallback(unloadRequestedBank, ZIRK_QUORIN_EVENT_CALLBACK_STOPPED), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->loadBankMemory(file.data(), int(file.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                      ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &requestedBank),
              ZIRK_OK);
    const auto onUnloaded = [](ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *bank, void *)
    {
        reportedBank = bank == requestedBank ? requestedBank : reportedBank;
        return ZIRK_OK;
    };
    EXPECT_EQ(runtime->setCallback(onUnloaded, ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(reportedBank, requestedBank);
    EXPECT_FALSE(requestedBank->isValid());
}

// A stopped stream fades out before its bank is freed. But the offline output mixes only in update(), so the fade makes
// no progress during flushCommands(). This call must not wait for the fade.
TEST(UnloadedBank, DoesNotWaitForAStreamThatFadesOut)
{
    EventBank bank, soundBank;
    soundBank.bankID = 2;
    soundBank.section("sounds");
    EventItem event{.number = kEvent};
    event.triggered = {
        {bank.instrument(soundBank.waveform(constant(kTone, 48000), 2), event, {.loopCount = -1}), 0, 480000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    Quorin::Bank *bankToUnload = runtime.load(soundBank);
    Quorin::EventInstance *instance = runtime.create(kEvent);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(30).left().back(), kTone * kSpeakerGain, 0.01f);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK); // would never return if it waited for the fade
    EXPECT_FALSE(bankToUnload->isValid());
}

// A streamed loop has lost its channel to more important sounds. Meanwhile, the bank with its sound is unloaded and
// loaded again. The loop then plays from the new bank, and must not delay the unload of this bank.
TEST(UnloadedBank, ALoopThatContinuesFromAReloadedBankDoesNotDelayItsUnload)
{
    EventBank bank, soundBank;
    soundBank.bankID = 2;
    soundBank.section("sounds");
    EventItem loop{.number = kEvent, .priority = 200};
    loop.instruments = {bank.instrument(soundBank.waveform(constant(kTone, 48000), 2), loop, {.loopCount = -1})};
    bank.add(loop);
    EventRuntime runtime; // with 128 channels
    runtime.load(bank);
    Quorin::Bank *bankToUnload = runtime.load(soundBank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(30).left().back(), kTone * kSpeakerGain, 0.01f);
    ZIRK::System *engine = nullptr;
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    ZIRK::Sound *const importantSound = makeSound(engine, mono(constant(0, 4800)), ZIRK_LOOP_NORMAL);
    ZIRK::Channel *channel = nullptr;
    for (int i = 0; i < 128; ++i)
    {
        EXPECT_EQ(engine->playSound(importantSound, nullptr, false, &channel), ZIRK_OK);
        EXPECT_EQ(channel->setVolume(0), ZIRK_OK); // a silent channel needs no voice of the mixer
    }
    EXPECT_EQ(runtime.renderBlocks(10).left().back(), 0);

    EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
    bankToUnload = runtime.load(soundBank);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(100).left().back(), kTone * kSpeakerGain, 0.01f);
    EXPECT_EQ(bankToUnload->unload(), ZIRK_OK);
    runtime.renderBlocks(10);
    EXPECT_FALSE(bankToUnload->isValid());
}
