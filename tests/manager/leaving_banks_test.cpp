// Events that play while a bank is unloaded which has some of their content, and what the host is told.
#include "bank_writer/sample_bank.h"
#include "support/event_runtime.h"
#include "support/host_bank.h"
#include "support/wait_until.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace
{
namespace Quorin = ZIRK::Quorin;
constexpr uint32_t kEvent = 100, kBus = 50;
constexpr float kTone = 0.4f;
const float kSide = std::sqrt(0.5f); // gain of a mono sound in each stereo speaker

// An endless tone through a group bus.
struct Level
{
    EventBank bank;
    EventItem event{.number = kEvent, .inputBus = 4};
    BusItem group{.number = kBus};

    BankBytes make()
    {
        bank.inputBus(4, bank.groupBus("bus:/Group", group));
        event.triggered = {
            {bank.instrument(bank.waveform(constant(kTone, 4800)), event, {.loopCount = -1}), 0, 480000}};
        bank.add(event);
        return bank.complete();
    }
};

// Moves the items of one list, from `first` on, to a bank of their own.
BankBytes splitOff(BankBytes &bank, const char *list, long first = 0)
{
    BankBytes other;
    other.bankID = 77;
    std::vector<std::string> &items = bank.lists[list];
    other.lists[list] = {items.begin() + first, items.end()};
    items.resize(size_t(first));
    return other;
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

// The end of an event, as its callbacks report it.
std::string gCallbacks;
ZIRK_RESULT recordCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
{
    gCallbacks += type == ZIRK_QUORIN_EVENT_CALLBACK_STOPPED     ? "stopped "
                  : type == ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED ? "destroyed "
                                                                 : "";
    return ZIRK_OK;
}
} // namespace

// A second bank has some item of the event or its bus alone, as with mods or builds that don't match. Without that bank
// the event must play on, and lose only that item's effect.
TEST(UnloadedBank, APlayingEventLosesOnlyWhatThatBankHad)
{
    const struct
    {
        const char *list;
        long kept;
        std::function<void(Level &)> use;
    } cases[] = {
        {"TLNS", 0, {}},
        {"MBSS", 1, {}},
        {"WAIS", 0, {}},
        {"VCAS", 0, [](Level &level) { level.group.vcas = {level.bank.vca("vca:/Voices")}; }},
        {"BEFX", 0, [](Level &level) { level.group.effects = {level.bank.effect(3, {bytes(0u, 20000.0f)})}; }},
        {"BEFX", 0, [](Level &level) { level.event.effects = {level.bank.effect(3, {bytes(0u, 20000.0f)})}; }},
        {"CRVS", 0,
         [](Level &level)
         {
             const uint32_t curve = level.bank.curve(level.event.masterTrack(), 0, {{0, 0}, {1, 0}});
             level.event.trackProperties = {{.index = 0, .curves = {curve}}};
             level.event.parameters = {level.bank.parameter({.name = "Power"}, {curve})};
         }},
        {"PRMS", 0, [](Level &level) { level.event.parameters = {level.bank.parameter({.name = "Power"})}; }},
        {"PRMS", 0,
         [](Level &level) { level.event.parameters = {level.bank.parameter({.name = "Power", .flags = 1})}; }},
    };
    for (const auto &each : cases)
    {
        SCOPED_TRACE(each.list);
        Level level;
        if (each.use)
            each.use(level);
        BankBytes bank = level.make();
        const BankBytes other = splitOff(bank, each.list, each.kept);
        EventRuntime runtime;
        Quorin::Bank *leaving = load(runtime, other);
        load(runtime, bank);
        Quorin::EventInstance *playing = runtime.create(kEvent);
        EXPECT_EQ(playing->start(), ZIRK_OK);
        const float before = runtime.renderBlocks(10).left().back();
        EXPECT_NEAR(before, kTone * kSide, 0.01f);
        EXPECT_EQ(leaving->unload(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), before, 0.01f);
        playing->setParameterByName("Power", 1);
        EXPECT_EQ(playing->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        load(runtime, other); // the tone must have its level again
        runtime.renderBlocks(10);
    }
}

TEST(UnloadedBank, ItsEventsReportStoppedAndDestroyed)
{
    EventRuntime runtime;
    Quorin::Bank *bank = load(runtime, Level().make());
    Quorin::EventInstance *playing = runtime.create(kEvent);
    EXPECT_EQ(playing->setCallback(recordCallback), ZIRK_OK);
    EXPECT_EQ(playing->start(), ZIRK_OK);
    runtime.renderBlocks(5);
    gCallbacks.clear();
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(gCallbacks, "stopped destroyed ");
}

// The event waits for samples from a slow disk. Unloading its bank must not wait for all of them.
TEST(UnloadedBank, TheSamplesOfItsEventsAreNotLoadedAnyMore)
{
    EventBank bank;
    EventItem event{.number = kEvent};
    for (int i = 0; i < 20; ++i)
        event.triggered.push_back({bank.instrument(bank.waveform(constant(kTone, 48000)), event)});
    bank.add(event);
    const HostBank file(bank.bytes());
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE);
    Quorin::Bank *leaving = nullptr;
    ASSERT_EQ(file.load(runtime.system(), 3, ZIRK_QUORIN_LOAD_BANK_NORMAL, &leaving), ZIRK_OK);
    HostFile::delayMs = 2;
    HostFile::failing = UINT32_MAX; // the reads fail, but are still counted
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    runtime.renderBlocks(2);
    const unsigned before = HostFile::reads;
    EXPECT_EQ(leaving->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    EXPECT_FALSE(leaving->isValid());
    constexpr unsigned kReadsOfOneSound = 48000 * 2 / 2048 + 10;
    EXPECT_LT(HostFile::reads - before, 2 * kReadsOfOneSound);
    HostFile::delayMs = 0;
    HostFile::failing = 0;
}

// The host has lent a sound that streams from a bank in memory. It unloads that bank to load another language.
TEST(UnloadedBank, AHostSoundThatPlaysFromItIsReturned)
{
    EventBank bank, words;
    EventItem event{.number = kEvent};
    event.triggered = {{bank.programmer("line", event), 0, 240000}};
    bank.add(event);
    words.bankID = 70;
    words.section("words");
    words.sound("hello", mono(constant(kTone, 960000)));
    EventRuntime runtime;
    runtime.load(bank);
    Quorin::Bank *language = runtime.load(words);
    static Quorin::System *system;
    static bool isLent;
    system = runtime.system();
    const auto lend = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *data)
    {
        auto *line = static_cast<ZIRK_QUORIN_HOST_SOUND *>(data);
        isLent = type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND;
        if (!isLent)
            return line->sound->release();
        ZIRK_QUORIN_SOUND_INFO info = {};
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(system->getSoundInfo("hello", &info), ZIRK_OK);
        EXPECT_EQ(system->getCoreSystem(&engine), ZIRK_OK);
        line->subsound = 0;
        return engine->createSound(info.name_or_data, info.mode | ZIRK_CREATESTREAM, &info.exinfo, &line->sound);
    };
    Quorin::EventInstance *playing = runtime.create(kEvent);
    EXPECT_EQ(playing->setCallback(lend, ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND | ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND),
              ZIRK_OK);
    EXPECT_EQ(playing->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(30).left().back(), kTone * kSide, 0.01f);
    EXPECT_TRUE(isLent);
    EXPECT_EQ(language->unload(), ZIRK_OK);
    runtime.renderBlocks(1);
    EXPECT_FALSE(isLent);
    EXPECT_EQ(stateOf(playing), ZIRK_QUORIN_PLAYBACK_PLAYING);
}

// The mixer's bank is unloaded and loaded again while an event plays. The event must play on without a click.
TEST(MixerBank, ControlsPlayingEventsAgainWhenItIsReloaded)
{
    for (const char *buses : {"GBSS", "IBSS"})
    {
        SCOPED_TRACE(buses);
        Level level;
        BankBytes bank = level.make();
        const BankBytes mixer = splitOff(bank, buses);
        EventRuntime runtime;
        Quorin::Bank *leaving = load(runtime, mixer);
        load(runtime, bank);
        EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
        Samples out;
        const auto hear = [&]
        {
            const Samples more = runtime.renderBlocks(5).left();
            out.insert(out.end(), more.begin(), more.end());
            EXPECT_NEAR(out.back(), kTone * kSide, 0.01f);
        };
        hear();
        EXPECT_EQ(leaving->unload(), ZIRK_OK);
        hear();
        load(runtime, mixer);
        hear();
        for (size_t i = 1024; i < out.size(); ++i) // after the start of the event
            ASSERT_LT(std::fabs(out[i] - out[i - 1]), 1.1f * kTone * kSide / 64) << i;
        const ZIRK_GUID id = guid(kBus);
        Quorin::Bus *bus = nullptr;
        EXPECT_EQ(runtime->getBusByID(&id, &bus), ZIRK_OK);
        EXPECT_EQ(bus->setMute(true), ZIRK_OK);
        EXPECT_EQ(runtime.renderBlocks(10).left().back(), 0);
    }
}

TEST(MixerBank, UnloadingItRightAfterAStartKeepsTheLevel)
{
    BankBytes bank = Level().make();
    const BankBytes mixer = splitOff(bank, "IBSS");
    EventRuntime runtime;
    Quorin::Bank *leaving = load(runtime, mixer);
    load(runtime, bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    EXPECT_EQ(leaving->unload(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSide, 0.01f);
}

// A VCA that controls another one.
TEST(MixerBank, AReloadedVCAWorksAgain)
{
    Level level;
    level.group.vcas = {level.bank.vca("vca:/Inner", {level.bank.vca("vca:/Outer")})};
    BankBytes bank = level.make();
    std::vector<std::string> &vcas = bank.lists["VCAS"];
    std::swap(vcas[0], vcas[1]); // the inner VCA stays in the first bank
    const BankBytes other = splitOff(bank, "VCAS", 1);
    EventRuntime runtime;
    load(runtime, bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    for (int round = 0; round < 2; ++round)
    {
        SCOPED_TRACE(round);
        Quorin::Bank *leaving = load(runtime, other);
        Quorin::VCA *outer = nullptr;
        EXPECT_EQ(runtime->getVCA("vca:/Outer", &outer), ZIRK_OK);
        EXPECT_EQ(outer->setVolume(0.5f), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSide / 2, 0.01f);
        EXPECT_EQ(leaving->unload(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kTone * kSide, 0.01f);
    }
}

// A global parameter, which fades the event out.
TEST(UnloadedBank, ItsParametersWorkAgainWhenItIsReloaded)
{
    Level level;
    const uint32_t curve = level.bank.curve(level.event.masterTrack(), 0, {{0, 0}, {1, -80}});
    level.event.trackProperties = {{.index = 0, .curves = {curve}}};
    level.event.parameters = {level.bank.parameter({.name = "Power", .flags = 1}, {curve})};
    BankBytes bank = level.make();
    const BankBytes other = splitOff(bank, "PRMS");
    EventRuntime runtime;
    Quorin::Bank *leaving = load(runtime, other);
    load(runtime, bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    runtime.renderBlocks(5);
    EXPECT_EQ(leaving->unload(), ZIRK_OK);
    runtime.renderBlocks(5);
    load(runtime, other);
    EXPECT_NEAR(runtime.renderBlocks(5).left().back(), kTone * kSide, 0.01f);
    EXPECT_EQ(runtime->setParameterByName("Power", 1), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), 0, 0.001f);
}

TEST(MixerBank, TheMasterBusIsFoundWhileAnyBankHasOne)
{
    EventBank other;
    other.bankID = 2;
    other.lists["IBSS"].clear();
    std::string &bus = other.lists["MBSS"][0];
    bus.replace(bus.find(id(EventBank::kMasterBus)), id(9).size(), id(9));
    EventRuntime runtime;
    load(runtime, Level().make());
    Quorin::Bank *second = runtime.load(other);
    EXPECT_EQ(second->unload(), ZIRK_OK);
    runtime.renderBlocks(1);
    Quorin::Bus *master = nullptr;
    EXPECT_EQ(runtime->getBus("bus:/", &master), ZIRK_OK);
}

// The test decides when the disk answers.
TEST(UnloadedBank, DoesNotWaitForAReadOfItsFile)
{
    static std::atomic<bool> isHeld, isReading;
    static std::string file;
    static const std::string *const text = &file;
    constexpr uint32_t kStream = 200;
    Level level;
    EventItem streamed{.number = kStream};
    streamed.triggered = {
        {level.bank.instrument(level.bank.waveform(constant(kTone, 480000), 2), streamed), 0, 480000}};
    level.bank.add(streamed);
    file = level.make().bytes();
    const auto open = [](const char *name, unsigned int *size, void **handle, void *)
    { return HostFile::open(name, size, handle, const_cast<const std::string **>(&text)); };
    const auto read = [](void *handle, void *buffer, unsigned int size, unsigned int *bytesRead, void *data)
    {
        isReading = true;
        for (int ms = 0; isHeld && ms < 3000; ++ms)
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
        EXPECT_EQ(engine->setFileSystem(open, HostFile::close, read, HostFile::seek, nullptr, nullptr, -1), ZIRK_OK);
        Quorin::Bank *bank = nullptr;
        ASSERT_EQ(runtime->loadBankFile("Level.bank", ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
        isHeld = true;
        EXPECT_EQ(isStream ? runtime.create(kStream)->start() : bank->loadSampleData(), ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && isReading; }));
        EXPECT_EQ(bank->unload(), ZIRK_OK);
        EXPECT_EQ(runtime->update(), ZIRK_OK);
        EXPECT_TRUE(isReading);
        EXPECT_FALSE(bank->isValid());
        isHeld = false;
        EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && HostFile::opened == 0; }));
    }
}

// The player restarts the level while the game still loads. What hasn't been read by then is no longer needed.
TEST(UnloadedBank, IsReadNoFurtherIfItStillLoads)
{
    static std::atomic<bool> isHeld, isReading;
    static std::atomic<int> reads;
    static std::string file;
    static const std::string *const text = &file;
    EventBank bank;
    bank.sound("line", mono(constant(kTone, 480)));
    file = bank.bytes();
    const auto open = [](const char *name, unsigned int *size, void **handle, void *)
    { return HostFile::open(name, size, handle, const_cast<const std::string **>(&text)); };
    const auto read = [](void *handle, void *buffer, unsigned int size, unsigned int *bytesRead, void *data)
    {
        ++reads;
        isReading = true;
        while (isHeld)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return HostFile::read(handle, buffer, size, bytesRead, data);
    };
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE, {.isRealTime = true});
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    EXPECT_EQ(engine->setFileSystem(open, HostFile::close, read, HostFile::seek, nullptr, nullptr, -1), ZIRK_OK);
    isHeld = true;
    isReading = false;
    reads = 0;
    Quorin::Bank *begun = nullptr, *waiting = nullptr;
    EXPECT_EQ(runtime->loadBankFile("1.bank", ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &begun), ZIRK_OK);
    EXPECT_EQ(runtime->loadBankFile("2.bank", ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &waiting), ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && isReading; }));
    EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
    EXPECT_EQ(runtime->update(), ZIRK_OK);
    isHeld = false;
    EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && !begun->isValid() && !waiting->isValid(); }));
    EXPECT_EQ(reads, 1);
}

// The entry of an audio table lies in the bank's memory, which the host may free from then on.
TEST(UnloadedBank, TheSoundsOfItsAudioTableAreNoLongerFound)
{
    for (const bool all : {false, true})
    {
        EventRuntime runtime;
        EventBank bank;
        bank.sound("line", mono(constant(kTone, 480)));
        Quorin::Bank *loaded = runtime.load(bank);
        ZIRK_QUORIN_SOUND_INFO line = {};
        EXPECT_EQ(runtime->getSoundInfo("line", &line), ZIRK_OK);
        EXPECT_EQ(all ? runtime->unloadAll() : loaded->unload(), ZIRK_OK);
        EXPECT_EQ(runtime->getSoundInfo("line", &line), ZIRK_ERR_NOT_FOUND);
    }
}

// Two regions of a game have the same river in their banks. The player may leave one region, whose memory the game then
// reuses.
static Samples hearRiver(bool leaves, const SampleBank &sounds, uint32_t mode, int loopCount)
{
    EventBank bank;
    EventItem river{.number = kEvent};
    bank.waveform(constant(0, 1));
    const uint32_t second = bank.waveform(constant(0, 1), mode);
    bank.sampleBanks[0] = sounds.bytes();
    river.triggered = {{bank.instrument(second, river, {.loopCount = loopCount}), 0, 480000}};
    bank.add(river);
    alignas(32) static char memory[1 << 18];
    const size_t size = bank.bytes().copy(memory, sizeof memory);
    EventRuntime runtime;
    Quorin::Bank *leaving = nullptr;
    EXPECT_EQ(runtime->loadBankMemory(memory, int(size), ZIRK_QUORIN_LOAD_MEMORY_POINT, ZIRK_QUORIN_LOAD_BANK_NORMAL,
                                      &leaving),
              ZIRK_OK);
    bank.bankID = 2;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
    runtime.renderBlocks(30);
    EXPECT_EQ(leaves ? leaving->unload() : ZIRK_OK, ZIRK_OK);
    for (int block = 0; block < 100; ++block)
    {
        EXPECT_EQ(runtime->update(), ZIRK_OK);
        if (leaves)
            std::fill(std::begin(memory), std::end(memory), 0);
    }
    return runtime.rendered();
}

TEST(UnloadedBank, ItsSoundsPlayOnFromAnotherBankThatHasThem)
{
    constexpr uint32_t kCompressed = 0, kDecoded = 1, kStream = 2;
    const Signal wind = mono(sine(330, 48000, 4800)), water = mono(sine(441, 48000, 48000));
    const SampleBank sounds[] = {
        {SampleBank::PCM16, {pcmBankSound(wind, 48000), pcmBankSound(water, 48000)}},
        {SampleBank::ZADPCM, {zadpcmBankSound(wind, 48000), zadpcmBankSound(water, 48000)}},
        {SampleBank::VORBIS, {vorbisBankSound(wind, 48000, 0.5f), vorbisBankSound(water, 48000, 0.5f)}}};
    for (const uint32_t mode : {kCompressed, kDecoded, kStream})
        for (const SampleBank &each : sounds)
            for (const int loopCount : {0, -1})
            {
                SCOPED_TRACE(testing::Message() << mode << " " << each.format << " " << loopCount);
                const Samples heard = hearRiver(true, each, mode, loopCount);
                EXPECT_GT(peak(heard), 0.1f);
                EXPECT_EQ(heard, hearRiver(false, each, mode, loopCount));
            }
}

// A thread still seeks to the middle of the sound, which takes the longer the longer the sound is.
TEST(UnloadedBank, AStreamThatHasJustBegunPlaysOnFromAnotherBank)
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
        Quorin::Bank *leaving = runtime.load(bank);
        bank.bankID = 2;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        int playing = 0;
        const auto plays = [&]
        { return runtime->update() == ZIRK_OK && engine->getChannelsPlaying(&playing, nullptr) == ZIRK_OK && playing; };
        EXPECT_TRUE(waitUntil(plays));
        EXPECT_EQ(leaving->unload(), ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return peak(runtime.renderBlocks(1).left()) > 0.1f; })) << round;
    }
}

// A callback unloads a bank in the frame of its load. The host must be told, as it may need the bank's memory.
TEST(UnloadedBank, IsReportedEvenIfItsLoadNeverBegan)
{
    static Quorin::Bank *next, *unloaded;
    unloaded = nullptr;
    EventRuntime runtime;
    const std::string file = Level().make().bytes();
    Quorin::Bank *bank = load(runtime, Level().make());
    Quorin::EventInstance *playing = runtime.create(kEvent);
    const auto callOff = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
    { return next->unload(); };
    EXPECT_EQ(playing->setCallback(callOff, ZIRK_QUORIN_EVENT_CALLBACK_STOPPED), ZIRK_OK);
    EXPECT_EQ(playing->start(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->loadBankMemory(file.data(), int(file.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                      ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &next),
              ZIRK_OK);
    const auto onUnloaded = [](ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *gone, void *)
    {
        unloaded = gone == next ? next : unloaded;
        return ZIRK_OK;
    };
    EXPECT_EQ(runtime->setCallback(onUnloaded, ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(unloaded, next);
    EXPECT_FALSE(next->isValid());
}

// The output mixes in update, so that no time passes while a call waits.
TEST(UnloadedBank, DoesNotWaitForAStreamThatFadesOut)
{
    EventBank bank, sounds;
    sounds.bankID = 2;
    sounds.section("sounds");
    EventItem event{.number = kEvent};
    event.triggered = {
        {bank.instrument(sounds.waveform(constant(kTone, 48000), 2), event, {.loopCount = -1}), 0, 480000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    Quorin::Bank *leaving = runtime.load(sounds);
    Quorin::EventInstance *playing = runtime.create(kEvent);
    EXPECT_EQ(playing->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(30).left().back(), kTone * kSide, 0.01f);
    EXPECT_EQ(playing->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_EQ(leaving->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK); // must return
    EXPECT_FALSE(leaving->isValid());
}
