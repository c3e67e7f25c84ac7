// Several banks that contain the same events, sounds or buses are loaded and unloaded.
#include "support/event_runtime.h"
#include "support/host_bank.h"

#include <cmath>
#include <gtest/gtest.h>
#include <map>

namespace
{
const float kSide = std::sqrt(0.5f); // gain of a mono sound in each stereo speaker

// A bank with an event that plays a tone. A curve and an envelope each lower the tone by 3 dB, together to half its
// level.
EventBank bankWithTone(uint32_t number)
{
    constexpr float kHalf = -6.0206f / 2;
    EventBank bank;
    bank.bankID = number;
    EventItem event{.number = 100};
    const uint32_t track = event.masterTrack();
    const uint32_t curve = bank.curve(track, 0, {{0, kHalf}, {1, kHalf}});
    const uint32_t envelope = bank.envelope(track, 0, kHalf, kHalf, kHalf, 0, 0, 0, 0, kHalf);
    event.trackProperties = {{.index = 0, .curves = {curve}, .modulators = {envelope}}};
    event.parameters = {bank.parameter({.name = "Power"}, {curve})};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1}), 0, 480000}};
    bank.add(event);
    return bank;
}
} // namespace

// Both banks contain the event, but the second one lacks some of its content. When the first bank is unloaded, this
// content must stay loaded for the event of the second bank.
TEST(Banks, AnIncompleteBankKeepsTheContentSharedWithAnUnloadedOne)
{
    for (const std::vector<const char *> &missing :
         {std::vector<const char *>{}, {"WAIS", "TLNS"}, {"CTRS", "CRVS", "MODS"}, {"PMLS", "PRMS"}})
    {
        EventRuntime runtime;
        EventBank half = bankWithTone(2);
        for (const char *list : missing)
            half.lists[list].clear();
        ZIRK::Quorin::Bank *whole = runtime.load(bankWithTone(1)), *other = runtime.load(half);
        ZIRK::Quorin::EventInstance *playing = runtime.create(100);
        EXPECT_EQ(playing->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(whole->unload(), ZIRK_OK); // the samples that this bank has decoded must continue to play
        EXPECT_EQ(playing->setParameterByName("Power", 1), ZIRK_OK);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(20).left().back(), 2 * 0.25f * kSide, 1e-3f);
        EXPECT_EQ(other->unload(), ZIRK_OK);
        runtime.renderBlocks(1);
        EXPECT_FALSE(playing->isValid());
    }
}

// A game loads the banks of two projects that use the same names. Until the first project is unloaded, these names must
// stand for its objects.
TEST(Banks, ANameStandsForTheObjectOfTheProjectThatWasLoadedFirst)
{
    const auto project = [](uint32_t number)
    {
        EventBank bank;
        bank.bankID = number;
        bank.section("project " + std::to_string(number));
        EventItem song{.number = 100 * number};
        song.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), song, {.loopCount = -1}), 0, 480000}};
        bank.parameter({.name = number == 1 ? "Power" : "POWER", .maximum = float(number), .flags = 1});
        bank.add(song);
        std::string file = bank.bytes();
        if (number == 2) // the second project's buses have IDs of their own
            for (const uint32_t bus : {EventBank::kMasterBus, EventBank::kInputBus})
                for (size_t at = 0; (at = file.find(id(bus), at)) != std::string::npos;)
                    file.replace(at, id(bus).size(), id(8000 + bus));
        return file;
    };
    EventRuntime runtime;
    ZIRK::Quorin::Bank *banks[2] = {};
    for (uint32_t i = 0; i < 2; ++i)
    {
        const std::string file = project(i + 1);
        ASSERT_EQ(runtime->loadBankMemory(file.data(), int(file.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                          ZIRK_QUORIN_LOAD_BANK_NORMAL, &banks[i]),
                  ZIRK_OK);
    }
    for (uint32_t i = 0; i < 2; ++i)
    {
        EXPECT_EQ(runtime.create(100 * (i + 1))->start(), ZIRK_OK);
        EXPECT_GT(peak(runtime.renderBlocks(10).left()), 0.3f);
        ZIRK::Quorin::Bus *master = nullptr;
        EXPECT_EQ(runtime->getBus("bus:/", &master), ZIRK_OK);
        EXPECT_EQ(master->setVolume(0), ZIRK_OK);
        runtime.renderBlocks(4);
        EXPECT_EQ(peak(runtime.renderBlocks(4).left()), 0) << i;
        float value = 0;
        EXPECT_EQ(runtime->setParameterByName("power", 5), ZIRK_OK);
        EXPECT_EQ(runtime->getParameterByName("Power", &value), ZIRK_OK);
        EXPECT_EQ(value, float(i + 1)); // the parameter's maximum
        EXPECT_EQ(banks[i]->unload(), ZIRK_OK);
        runtime.renderBlocks(1);
    }
}

// While a bank is being unloaded, the last callback of one of its events loads the samples of another event. Both banks
// contain that event, and its samples are still read from the file of the first bank.
TEST(Banks, SamplesMayBeLoadedFromABankThatIsBeingUnloaded)
{
    constexpr uint32_t kOwn = 200;
    EventBank own = bankWithTone(1);
    EventItem event{.number = kOwn};
    event.timeLocked = {{own.silence(1000, event)}};
    own.add(event);
    const HostBank first(own.bytes()), second(bankWithTone(2).bytes());
    EventRuntime runtime;
    ZIRK::Quorin::Bank *unloadedBank = nullptr, *otherBank = nullptr;
    ASSERT_EQ(first.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &unloadedBank), ZIRK_OK);
    ASSERT_EQ(second.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &otherBank), ZIRK_OK);
    ZIRK::Quorin::EventDescription *shared = runtime.event(100);
    ZIRK::Quorin::EventInstance *playing = runtime.create(kOwn);
    const auto load = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        void *data = nullptr;
        instance->getUserData(&data);
        return static_cast<ZIRK::Quorin::EventDescription *>(data)->loadSampleData();
    };
    EXPECT_EQ(playing->setUserData(shared), ZIRK_OK);
    EXPECT_EQ(playing->setCallback(load, ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED), ZIRK_OK);
    EXPECT_EQ(playing->start(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(unloadedBank->unload(), ZIRK_OK);
    runtime.renderBlocks(3);
    ZIRK_QUORIN_LOADING_STATE state;
    EXPECT_EQ(shared->getSampleLoadingState(&state), ZIRK_OK);
    EXPECT_EQ(state, ZIRK_QUORIN_LOADING_STATE_LOADED);
}

// The loading thread is busy with another bank. Meanwhile a bank is unloaded, and the next sound for the thread is one
// that only this bank contains.
TEST(Banks, ABankMayBeUnloadedWhileItsSoundsLoad)
{
    constexpr uint32_t kOwn = 200;
    EventBank own = bankWithTone(1), half = bankWithTone(2), busy;
    EventItem event{.number = kOwn}, other{.number = 300};
    event.timeLocked = {{own.silence(1000, event)}};
    own.add(event);
    half.lists["WAVS"].clear();
    busy.bankID = 3;
    busy.section("busy");
    other.triggered = {{busy.instrument(busy.waveform(constant(0.5f, 4800)), other)}};
    busy.add(other);
    const HostBank files[] = {HostBank(own.bytes()), HostBank(half.bytes()), HostBank(busy.bytes())};
    EventRuntime runtime(ZIRK_QUORIN_INIT_NORMAL, {.isRealTime = true});
    ZIRK::Quorin::Bank *banks[3] = {};
    for (int i = 0; i < 3; ++i)
        ASSERT_EQ(files[i].load(runtime.system(), 3, ZIRK_QUORIN_LOAD_BANK_NORMAL, &banks[i]), ZIRK_OK);
    ZIRK::Quorin::EventInstance *playing = runtime.create(kOwn);
    const auto load = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        void *data = nullptr;
        instance->getUserData(&data);
        EXPECT_EQ(static_cast<ZIRK::Quorin::EventDescription *>(data)->loadSampleData(), ZIRK_OK);
        std::this_thread::sleep_for(std::chrono::milliseconds(170));
        return ZIRK_OK;
    };
    EXPECT_EQ(playing->setUserData(runtime.event(100)), ZIRK_OK);
    EXPECT_EQ(playing->setCallback(load, ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED), ZIRK_OK);
    EXPECT_EQ(playing->start(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    HostFile::delayMs = 40;
    EXPECT_EQ(banks[2]->loadSampleData(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    EXPECT_EQ(banks[0]->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    HostFile::delayMs = 0;
    EXPECT_FALSE(banks[0]->isValid());
}

// An event plays through a bus into an outer bus with a limit of one event. The bank of the first bus is unloaded, and
// then the event stops. The event must not count for the limit of the outer bus any more.
TEST(Banks, AnEventOfAnUnloadedBusStopsCountingForTheOuterBus)
{
    constexpr uint32_t kLimited = 50, kBetween = 51;
    EventBank above, between;
    above.groupBus("bus:/Limited", {.maxPolyphony = 1, .number = kLimited});
    between.bankID = 2;
    between.groupBus("bus:/Between", {.output = kLimited, .number = kBetween});
    EventBank events;
    events.bankID = 3;
    events.inputBus(10, kBetween);
    events.inputBus(11, kLimited);
    const uint32_t tone = events.waveform(constant(0.5f, 4800));
    for (const uint32_t i : {0u, 1u})
    {
        EventItem event{.number = 100 + i, .inputBus = 10 + i};
        event.triggered = {{events.instrument(tone, event, {.loopCount = -1}), 0, 480000}};
        events.add(event);
    }

    EventRuntime runtime;
    runtime.load(above);
    ZIRK::Quorin::Bank *bank = runtime.load(between);
    runtime.load(events);
    ZIRK::Quorin::EventInstance *first = runtime.create(100), *second = runtime.create(101);
    EXPECT_EQ(first->start(), ZIRK_OK);
    EXPECT_EQ(second->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(second), ZIRK_QUORIN_PLAYBACK_STOPPED);
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(first), ZIRK_QUORIN_PLAYBACK_PLAYING);
    EXPECT_EQ(first->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_EQ(first->release(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(second->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(second), ZIRK_QUORIN_PLAYBACK_PLAYING);
}

// The host's file callbacks fail while the bank loads its samples, and work again afterwards.
TEST(Banks, SamplesThatFailedToLoadAreLoadedAgain)
{
    const HostBank file(bankWithTone(1).bytes());
    EventRuntime runtime;
    ZIRK::Quorin::Bank *bank = nullptr;
    ASSERT_EQ(file.load(runtime.system(), 3, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    HostFile::failing = 1;
    EXPECT_EQ(bank->loadSampleData(), ZIRK_OK);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_EQ(runtime.renderBlocks(10).left().back(), 0);
    HostFile::failing = 0;
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    constexpr int kEvents = 2; // the loop that could not start before now starts, too
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kEvents * 0.25f * kSide, 1e-3f);
}

// The first bank was built without samples. The second bank contains the samples, for another event that plays the same
// sound.
TEST(Banks, AnEventPlaysItsSoundAlthoughAnotherBankLacksTheSamples)
{
    EventBank both;
    const uint32_t sound = both.waveform(constant(0.5f, 4800));
    for (const uint32_t number : {100u, 200u})
    {
        EventItem event{.number = number};
        event.triggered = {{both.instrument(sound, event, {.loopCount = -1}), 0, 480000}};
        both.add(event);
    }
    EventBank empty = both;
    both.bankID = 2;
    both.lists["EVTS"].erase(both.lists["EVTS"].begin());
    empty.lists["EVTS"].pop_back();
    empty.sampleBanks.clear();
    const HostBank without(empty.bytes()), with(both.bytes());
    EventRuntime runtime;
    ZIRK::Quorin::Bank *bank = nullptr;
    ASSERT_EQ(without.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_EQ(runtime.renderBlocks(10).left().back(), 0);
    ASSERT_EQ(with.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    EXPECT_EQ(runtime.create(200)->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), 0.5f * kSide, 1e-3f);
}

// Three banks contain an event, its sound, or both. They are loaded and unloaded in different orders, but there is
// always one with the event.
TEST(Banks, AnEventFindsItsSoundsInAnyLoadedBank)
{
    EventBank both;
    EventItem event{.number = 100};
    event.triggered = {{both.instrument(both.waveform(constant(0.5f, 4800), 0), event, {.loopCount = -1}), 0, 480000}};
    both.add(event);
    EventBank silent = both, sound = both;
    silent.bankID = 2;
    silent.lists["WAVS"].clear();
    sound.bankID = 3;
    sound.lists["EVTS"].clear();
    const std::map<char, std::string> files = {{'e', silent.bytes()}, {'s', sound.bytes()}, {'b', both.bytes()}};
    // Each letter is a bank (e: event, s: sound, b: both). The step loads the bank, or unloads it if it is already
    // loaded.
    for (const auto &[way, steps] : {std::pair{1u, "sebe"}, {0u, "esbsbs"}})
    {
        SCOPED_TRACE(steps);
        std::map<char, HostBank> banks;
        for (const auto &[name, bytes] : files)
            banks.try_emplace(name, bytes);
        EventRuntime runtime;
        std::map<char, ZIRK::Quorin::Bank *> loaded;
        for (const char *step = steps; *step; ++step)
        {
            if (ZIRK::Quorin::Bank *&bank = loaded[*step])
                EXPECT_EQ(std::exchange(bank, nullptr)->unload(), ZIRK_OK);
            else
                EXPECT_EQ(banks.at(*step).load(runtime.system(), way, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
            if (step == steps + 2)
            {
                EXPECT_EQ(runtime.event(100)->loadSampleData(), ZIRK_OK);
            }
            runtime.renderBlocks(2);
        }
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), 0.5f * kSide, 1e-3f);
    }
}
