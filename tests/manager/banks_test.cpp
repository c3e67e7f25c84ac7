// Several banks that contain the same events, sounds or buses are loaded and unloaded.
#include "support/event_runtime.h"
#include "support/host_bank.h"

#include <cmath>
#include <gtest/gtest.h>
#include <map>

namespace
{

// A bank with an event that plays a tone. A curve and an envelope each lower the tone by 3 dB, together to half its
// level.
EventBank bankWithTone(uint32_t number)
{
    constexpr float kMinus3dB = -6.0206f / 2;
    EventBank bank;
    bank.bankID = number;
    EventItem event{.number = 100};
    const uint32_t track = event.masterTrack();
    const uint32_t curve = bank.curve(track, 0, {{0, kMinus3dB}, {1, kMinus3dB}});
    const uint32_t envelope = bank.envelope(track, 0, kMinus3dB, kMinus3dB, kMinus3dB, 0, 0, 0, 0, kMinus3dB);
    event.trackProperties = {{.index = 0, .curves = {curve}, .modulators = {envelope}}};
    event.parameters = {bank.parameter({.name = "Power"}, {curve})};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1}), 0, 480000}};
    bank.add(event);
    return bank;
}
} // namespace

// Both banks contain the event, but the second bank lacks some of the event's content. When the first bank is unloaded,
// this content must stay loaded for the event of the second bank.
TEST(Banks, UnloadingABankKeepsContentThatAnIncompleteBankNeeds)
{
    // What the second bank lacks: nothing; instruments and timelines; curves and modulators; parameters.
    for (const std::vector<const char *> &missingLists :
         {std::vector<const char *>{}, {"WAIS", "TLNS"}, {"CTRS", "CRVS", "MODS"}, {"PMLS", "PRMS"}})
    {
        EventRuntime runtime;
        EventBank incompleteBank = bankWithTone(2);
        for (const char *list : missingLists)
            incompleteBank.lists[list].clear();
        ZIRK::Quorin::Bank *loadedComplete = runtime.load(bankWithTone(1)),
                           *loadedIncomplete = runtime.load(incompleteBank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(loadedComplete->unload(), ZIRK_OK); // the samples that this bank has decoded must continue to play
        EXPECT_EQ(instance->setParameterByName("Power", 1), ZIRK_OK);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(20).left().back(), 2 * 0.25f * kSpeakerGain, 1e-3f);
        EXPECT_EQ(loadedIncomplete->unload(), ZIRK_OK);
        runtime.renderBlocks(1);
        EXPECT_FALSE(instance->isValid());
    }
}

// Two banks contain a global parameter with the same name. Until the first bank is unloaded, this name must find its
// parameter.
TEST(Banks, ANameFindsTheParameterOfTheBankThatWasLoadedFirst)
{
    EventRuntime runtime;
    ZIRK::Quorin::Bank *banks[2] = {};
    for (uint32_t i = 0; i < 2; ++i)
    {
        EventBank bank;
        bank.bankID = i + 1;
        bank.section("bank " + std::to_string(i)); // so that the parameters of the banks get different IDs
        bank.parameter({.name = i == 0 ? "Power" : "POWER", .maximum = float(i + 1), .flags = 1});
        banks[i] = runtime.load(bank);
    }
    for (uint32_t i = 0; i < 2; ++i)
    {
        float value = 0;
        EXPECT_EQ(runtime->setParameterByName("power", 5), ZIRK_OK);
        EXPECT_EQ(runtime->getParameterByName("Power", &value), ZIRK_OK);
        EXPECT_EQ(value, float(i + 1)); // the parameter's maximum
        EXPECT_EQ(banks[i]->unload(), ZIRK_OK);
        runtime.renderBlocks(1);
    }
}

// A host knows a parameter by a hash of its ID. The two IDs here have the same hash.
TEST(Banks, AGlobalParameterWithTheHashOfAnotherOneIsRefused)
{
    constexpr uint32_t kGlobal = 1; // flag of a parameter
    EventRuntime runtime;
    EventBank firstBank, secondBank;
    secondBank.bankID = 2;
    firstBank.parameter({.name = "Wind", .flags = kGlobal, .number = 1000});
    secondBank.parameter({.name = "Rain", .flags = kGlobal, .number = 2002});
    ASSERT_TRUE(runtime.load(firstBank));
    std::string file = secondBank.bytes();
    const std::string id = bytesOf(guid(2002)), sameHashID = id.substr(0, 8) + "\xEC\xE0\x45\x10\x1E\x9D\xAB\x09";
    for (size_t position; (position = file.find(id)) != std::string::npos;)
        file.replace(position, id.size(), sameHashID);
    ZIRK::Quorin::Bank *bank = nullptr;
    EXPECT_EQ(runtime->loadBankMemory(file.data(), int(file.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                      ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank),
              ZIRK_ERR_INTERNAL_FAULT);
}

// The second bank belongs to another project, so its events play into another master bus. It can only be loaded after
// the first bank is unloaded.
TEST(Banks, ABankWithAnotherMasterBusIsRefused)
{
    EventBank otherBank = bankWithTone(2);
    for (const char *list : {"MBSS", "IBSS"})
    {
        std::string &bus = otherBank.lists[list][0];
        bus.replace(bus.find(id(EventBank::kMasterBus)), id(0).size(), id(8000));
    }
    const std::string otherFile = otherBank.bytes();
    EventRuntime runtime;
    ZIRK::Quorin::Bank *bank = runtime.load(bankWithTone(1));
    const auto loadOtherBank = [&]
    {
        ZIRK::Quorin::Bank *loaded;
        return runtime->loadBankMemory(otherFile.data(), int(otherFile.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                       ZIRK_QUORIN_LOAD_BANK_NORMAL, &loaded);
    };
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const float level = runtime.renderBlocks(10).left().back();
    EXPECT_GT(level, 0.1f);
    EXPECT_EQ(loadOtherBank(), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(runtime.renderBlocks(10).left().back(), level);
    EXPECT_EQ(bank->unload(), ZIRK_OK);
    runtime.renderBlocks(1);
    ASSERT_EQ(loadOtherBank(), ZIRK_OK);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_EQ(runtime.renderBlocks(10).left().back(), level);
}

TEST(Banks, ABankWithoutPathsDoesNotHideThoseOfOtherBanks)
{
    EventBank emptyBank, bank;
    emptyBank.bankID = 2;
    emptyBank.names.clear();
    emptyBank.paths = bytes(1u, array({}), array({}), uint16_t(0), uint16_t(0), uint16_t(0));
    const uint32_t music = bank.groupBus("bus:/Music");
    EventRuntime runtime;
    runtime.load(emptyBank);
    runtime.load(bank);
    ZIRK_GUID found = {};
    EXPECT_EQ(runtime->lookupID("bus:/Music", &found), ZIRK_OK);
    EXPECT_EQ(found.Data1, music);
    EXPECT_EQ(runtime->lookupID("bus:/Noise", &found), ZIRK_ERR_NOT_FOUND);
}

// Two banks contain the same event. While one of these banks is being unloaded, the last callback of another event of
// this bank loads the samples of the shared event. These samples are still read from the file of the bank that is being
// unloaded.
TEST(Banks, SamplesOfASharedEventCanBeLoadedWhileOneOfItsBanksIsUnloaded)
{
    constexpr uint32_t kUnsharedEvent = 200;
    EventBank firstBank = bankWithTone(1);
    EventItem unsharedEvent{.number = kUnsharedEvent};
    unsharedEvent.timeLocked = {{firstBank.silence(1000, unsharedEvent)}};
    firstBank.add(unsharedEvent);
    const HostBank firstFile(firstBank.bytes()), secondFile(bankWithTone(2).bytes());
    EventRuntime runtime;
    ZIRK::Quorin::Bank *unloadedBank = nullptr, *otherBank = nullptr;
    ASSERT_EQ(firstFile.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &unloadedBank), ZIRK_OK);
    ASSERT_EQ(secondFile.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &otherBank), ZIRK_OK);
    ZIRK::Quorin::EventDescription *sharedEvent = runtime.event(100);
    ZIRK::Quorin::EventInstance *unsharedInstance = runtime.create(kUnsharedEvent);
    const auto loadSharedEvent = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        void *data = nullptr;
        instance->getUserData(&data);
        return static_cast<ZIRK::Quorin::EventDescription *>(data)->loadSampleData();
    };
    EXPECT_EQ(unsharedInstance->setUserData(sharedEvent), ZIRK_OK);
    EXPECT_EQ(unsharedInstance->setCallback(loadSharedEvent, ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED), ZIRK_OK);
    EXPECT_EQ(unsharedInstance->start(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(unloadedBank->unload(), ZIRK_OK);
    runtime.renderBlocks(3);
    ZIRK_QUORIN_LOADING_STATE state;
    EXPECT_EQ(sharedEvent->getSampleLoadingState(&state), ZIRK_OK);
    EXPECT_EQ(state, ZIRK_QUORIN_LOADING_STATE_LOADED);
}

// While a bank is being unloaded, a callback requests a sound that only this bank contains. The loading thread is still
// busy with the sounds of another bank. If the loading thread began to load the requested sound during the unload, this
// thread and the unloading thread would wait for each other forever.
TEST(Banks, ABankCanBeUnloadedWhileItsSoundsWaitToBeLoaded)
{
    constexpr uint32_t kUnsharedEvent = 200;
    EventBank completeBank = bankWithTone(1), bankWithoutSounds = bankWithTone(2), otherBank;
    EventItem unsharedEvent{.number = kUnsharedEvent}, otherEvent{.number = 300};
    unsharedEvent.timeLocked = {{completeBank.silence(1000, unsharedEvent)}};
    completeBank.add(unsharedEvent);
    bankWithoutSounds.lists["WAVS"].clear();
    otherBank.bankID = 3;
    otherBank.section("busy");
    otherEvent.triggered = {{otherBank.instrument(otherBank.waveform(constant(0.5f, 4800)), otherEvent)}};
    otherBank.add(otherEvent);
    const HostBank files[] = {HostBank(completeBank.bytes()), HostBank(bankWithoutSounds.bytes()),
                              HostBank(otherBank.bytes())};
    EventRuntime runtime(ZIRK_QUORIN_INIT_NORMAL, {.isRealTime = true});
    ZIRK::Quorin::Bank *banks[3] = {};
    for (int i = 0; i < 3; ++i)
        ASSERT_EQ(files[i].load(runtime.system(), 3, ZIRK_QUORIN_LOAD_BANK_NORMAL, &banks[i]), ZIRK_OK);
    ZIRK::Quorin::EventInstance *unsharedInstance = runtime.create(kUnsharedEvent);
    const auto loadSharedEvent = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        void *data = nullptr;
        instance->getUserData(&data);
        EXPECT_EQ(static_cast<ZIRK::Quorin::EventDescription *>(data)->loadSampleData(), ZIRK_OK);
        // Meanwhile the loading thread finishes the sounds of the other bank.
        std::this_thread::sleep_for(std::chrono::milliseconds(170));
        return ZIRK_OK;
    };
    EXPECT_EQ(unsharedInstance->setUserData(runtime.event(100)), ZIRK_OK);
    EXPECT_EQ(unsharedInstance->setCallback(loadSharedEvent, ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED), ZIRK_OK);
    EXPECT_EQ(unsharedInstance->start(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    HostFile::delayMs = 40;
    EXPECT_EQ(banks[2]->loadSampleData(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    EXPECT_EQ(banks[0]->unload(), ZIRK_OK);
    EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
    HostFile::delayMs = 0;
    EXPECT_FALSE(banks[0]->isValid());
}

// An event plays into an inner bus, which plays into an outer bus with a limit of one event. The bank of the inner bus
// is unloaded, and then the event stops. From then on, the event must not count for the limit of the outer bus.
TEST(Banks, AnEventOfAnUnloadedBusStopsCountingForTheOuterBus)
{
    constexpr uint32_t kOuterBus = 50, kInnerBus = 51;
    EventBank outerBusBank, innerBusBank;
    outerBusBank.groupBus("bus:/Limited", {.maxPolyphony = 1, .number = kOuterBus});
    innerBusBank.bankID = 2;
    innerBusBank.groupBus("bus:/Between", {.output = kOuterBus, .number = kInnerBus});
    EventBank eventBank;
    eventBank.bankID = 3;
    eventBank.inputBus(10, kInnerBus);
    eventBank.inputBus(11, kOuterBus);
    const uint32_t tone = eventBank.waveform(constant(0.5f, 4800));
    for (const uint32_t i : {0u, 1u})
    {
        EventItem event{.number = 100 + i, .inputBus = 10 + i};
        event.triggered = {{eventBank.instrument(tone, event, {.loopCount = -1}), 0, 480000}};
        eventBank.add(event);
    }

    EventRuntime runtime;
    runtime.load(outerBusBank);
    ZIRK::Quorin::Bank *loadedInnerBusBank = runtime.load(innerBusBank);
    runtime.load(eventBank);
    ZIRK::Quorin::EventInstance *innerBusInstance = runtime.create(100), *outerBusInstance = runtime.create(101);
    EXPECT_EQ(innerBusInstance->start(), ZIRK_OK);
    EXPECT_EQ(outerBusInstance->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(outerBusInstance), ZIRK_QUORIN_PLAYBACK_STOPPED);
    EXPECT_EQ(loadedInnerBusBank->unload(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(innerBusInstance), ZIRK_QUORIN_PLAYBACK_PLAYING);
    EXPECT_EQ(innerBusInstance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_EQ(innerBusInstance->release(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(outerBusInstance->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(outerBusInstance), ZIRK_QUORIN_PLAYBACK_PLAYING);
}

// The host's file callbacks fail while the bank loads its samples, and work again afterwards.
TEST(Banks, SamplesThatFailedToLoadAreLoadedAgain)
{
    const HostBank file(bankWithTone(1).bytes());
    EventRuntime runtime;
    ZIRK::Quorin::Bank *bank = nullptr;
    ASSERT_EQ(file.load(runtime.system(), 3, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    HostFile::failureInterval = 1;
    EXPECT_EQ(bank->loadSampleData(), ZIRK_OK);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_EQ(runtime.renderBlocks(10).left().back(), 0);
    HostFile::failureInterval = 0;
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    constexpr int kPlayingInstances = 2; // the first instance, whose sound failed to load, now plays, too
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), kPlayingInstances * 0.25f * kSpeakerGain, 1e-3f);
}

// The first bank was built without samples. The second bank contains the samples, for another event that plays the same
// sound.
TEST(Banks, AnEventPlaysItsSoundAlthoughAnotherBankLacksTheSamples)
{
    EventBank bankWithSamples;
    const uint32_t sound = bankWithSamples.waveform(constant(0.5f, 4800));
    for (const uint32_t number : {100u, 200u})
    {
        EventItem event{.number = number};
        event.triggered = {{bankWithSamples.instrument(sound, event, {.loopCount = -1}), 0, 480000}};
        bankWithSamples.add(event);
    }
    EventBank bankWithoutSamples = bankWithSamples;
    bankWithSamples.bankID = 2;
    bankWithSamples.lists["EVTS"].erase(bankWithSamples.lists["EVTS"].begin());
    bankWithoutSamples.lists["EVTS"].pop_back();
    bankWithoutSamples.sampleBanks.clear();
    const HostBank fileWithoutSamples(bankWithoutSamples.bytes()), fileWithSamples(bankWithSamples.bytes());
    EventRuntime runtime;
    ZIRK::Quorin::Bank *bank = nullptr;
    ASSERT_EQ(fileWithoutSamples.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_EQ(runtime.renderBlocks(10).left().back(), 0);
    ASSERT_EQ(fileWithSamples.load(runtime.system(), 0, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    EXPECT_EQ(runtime.create(200)->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), 0.5f * kSpeakerGain, 1e-3f);
}

// Three banks contain an event, its sound, or both. They are loaded and unloaded in different orders. From the second
// step on, at least one loaded bank contains the event.
TEST(Banks, AnEventFindsItsSoundsInAnyLoadedBank)
{
    EventBank completeBank;
    EventItem event{.number = 100};
    event.triggered = {
        {completeBank.instrument(completeBank.waveform(constant(0.5f, 4800), 0), event, {.loopCount = -1}), 0, 480000}};
    completeBank.add(event);
    EventBank eventBank = completeBank, soundBank = completeBank;
    eventBank.bankID = 2;
    eventBank.lists["WAVS"].clear();
    soundBank.bankID = 3;
    soundBank.lists["EVTS"].clear();
    // The keys are the letters of the steps below.
    const std::map<char, std::string> bankBytes = {
        {'e', eventBank.bytes()}, {'s', soundBank.bytes()}, {'b', completeBank.bytes()}};
    // Each letter is a bank (e: event, s: sound, b: both). Each step loads its bank, or unloads the bank if it is
    // already loaded. `loadWay` says how HostBank loads the banks: 0 from files, 1 from memory that the runtime copies.
    for (const auto &[loadWay, steps] : {std::pair{1u, "sebe"}, {0u, "esbsbs"}})
    {
        SCOPED_TRACE(steps);
        std::map<char, HostBank> hostBanks;
        for (const auto &[name, bytes] : bankBytes)
            hostBanks.try_emplace(name, bytes);
        EventRuntime runtime;
        std::map<char, ZIRK::Quorin::Bank *> loadedBanks;
        for (const char *step = steps; *step; ++step)
        {
            if (ZIRK::Quorin::Bank *&bank = loadedBanks[*step])
                EXPECT_EQ(std::exchange(bank, nullptr)->unload(), ZIRK_OK);
            else
                EXPECT_EQ(hostBanks.at(*step).load(runtime.system(), loadWay, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank),
                          ZIRK_OK);
            if (step == steps + 2)
            {
                EXPECT_EQ(runtime.event(100)->loadSampleData(), ZIRK_OK);
            }
            runtime.renderBlocks(2);
        }
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(10).left().back(), 0.5f * kSpeakerGain, 1e-3f);
    }
}
