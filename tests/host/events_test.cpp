// Rules of the event runtime that hosts rely on. Each test runs twice: with the runtime's own threads, and with all
// work done in the host's update.
#include "event_host.h"
#include "support/host_bank.h"

#include <fstream>
#include <thread>
#include <unistd.h>

namespace
{
class Events : public testing::TestWithParam<ZIRK_QUORIN_INITFLAGS>
{
protected:
    void SetUp() override
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        system = createRuntime(GetParam());
    }
    void TearDown() override
    {
        EXPECT_EQ(ZIRK_Quorin_System_Release(system), ZIRK_OK);
        EXPECT_EQ(allocatedBytes(), 0);
    }

    ZIRK_QUORIN_BANK *load(const TowerBank &bank, ZIRK_RESULT expected = ZIRK_OK)
    {
        ZIRK_QUORIN_BANK *loaded = nullptr;
        EXPECT_EQ(loadBank(system, bank.bytes(), &loaded), expected);
        return loaded;
    }
    ZIRK_QUORIN_EVENTDESCRIPTION *getEvent(uint32_t number, ZIRK_RESULT expected = ZIRK_OK)
    {
        const ZIRK_GUID id = guid(number);
        ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
        EXPECT_EQ(ZIRK_Quorin_System_GetEventByID(system, &id, &event), expected);
        return event;
    }
    ZIRK_QUORIN_EVENTINSTANCE *createInstance(uint32_t number)
    {
        ZIRK_QUORIN_EVENTINSTANCE *instance = nullptr;
        EXPECT_EQ(ZIRK_Quorin_EventDescription_CreateInstance(getEvent(number), &instance), ZIRK_OK);
        return instance;
    }
    void flushCommands() { EXPECT_EQ(ZIRK_Quorin_System_FlushCommands(system), ZIRK_OK); }

    ZIRK_QUORIN_SYSTEM *system = nullptr;
};
INSTANTIATE_TEST_SUITE_P(Modes, Events, testing::Values(0x0, 0x14)); // 0x14: synchronous update, loading in update

// Calls a getter, and returns the value that the host has set. Some getters also return a final value, which getValue()
// ignores.
template <class Value, class Object> Value getValue(ZIRK_RESULT (*getter)(Object *, Value *), Object *object)
{
    Value value = {};
    EXPECT_EQ(getter(object, &value), ZIRK_OK);
    return value;
}
template <class Value, class Object> Value getValue(ZIRK_RESULT (*getter)(Object *, Value *, Value *), Object *object)
{
    Value value = {}, finalValue = {};
    EXPECT_EQ(getter(object, &value, &finalValue), ZIRK_OK);
    return value;
}

// An error callback that adds one text of the report to the std::vector<std::string> that is the engine's user data.
template <auto Text> ZIRK_RESULT storeText(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *report, void *, void *texts)
{
    static_cast<std::vector<std::string> *>(texts)->push_back(static_cast<ZIRK_ERROR_REPORT *>(report)->*Text);
    return ZIRK_OK;
}
} // namespace

TEST_P(Events, GettersReturnTheSetValuesBeforeAndAfterTheNextUpdate)
{
    const TowerBank bank;
    load(bank);
    ZIRK_QUORIN_EVENTINSTANCE *bell = createInstance(TowerBank::kBell);
    ZIRK_QUORIN_BUS *bus = nullptr;
    ZIRK_QUORIN_VCA *vca = nullptr;
    ASSERT_EQ(ZIRK_Quorin_System_GetBus(system, "bus:/Music", &bus), ZIRK_OK);
    ASSERT_EQ(ZIRK_Quorin_System_GetVCA(system, "vca:/All", &vca), ZIRK_OK);
    const ZIRK_3D_ATTRIBUTES attributes = {{1, 2, 3}, {4, 5, 6}, {0, 0, 1}, {0, 1, 0}};
    const auto wind = bank.parameterID(bank.wind), weather = bank.parameterID(bank.weather);

    const ZIRK_RESULT results[] = {
        ZIRK_Quorin_EventInstance_SetVolume(bell, 0.5f),
        ZIRK_Quorin_EventInstance_SetPitch(bell, 2),
        ZIRK_Quorin_EventInstance_SetPaused(bell, 1),
        ZIRK_Quorin_EventInstance_SetListenerMask(bell, 5),
        ZIRK_Quorin_EventInstance_SetReverbLevel(bell, 3, 0.25f),
        ZIRK_Quorin_EventInstance_SetProperty(bell, ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN, 3),
        ZIRK_Quorin_EventInstance_Set3DAttributes(bell, &attributes),
        ZIRK_Quorin_EventInstance_SetParameterByID(bell, wind, 12, 0), // clamped to 10
        ZIRK_Quorin_EventInstance_SetParameterByNameWithLabel(bell, "season", "Winter", 0),
        ZIRK_Quorin_System_SetParameterByID(system, weather, 7, 1),
        ZIRK_Quorin_System_SetNumListeners(system, 2),
        ZIRK_Quorin_System_SetListenerAttributes(system, 1, &attributes, nullptr),
        ZIRK_Quorin_System_SetListenerWeight(system, 1, 0.5f),
        ZIRK_Quorin_Bus_SetVolume(bus, 0.75f),
        ZIRK_Quorin_Bus_SetPaused(bus, 1),
        ZIRK_Quorin_Bus_SetMute(bus, 1),
        ZIRK_Quorin_VCA_SetVolume(vca, 0.125f),
    };
    for (const ZIRK_RESULT &result : results)
        EXPECT_EQ(result, ZIRK_OK) << &result - results;
    for (const bool isUpdated : {false, true})
    {
        SCOPED_TRACE(isUpdated);
        float value = 0, finalValue = 0;
        EXPECT_EQ(getValue(ZIRK_Quorin_EventInstance_GetVolume, bell), 0.5f);
        EXPECT_EQ(getValue(ZIRK_Quorin_EventInstance_GetPitch, bell), 2);
        EXPECT_EQ(getValue(ZIRK_Quorin_EventInstance_GetPaused, bell), 1);
        EXPECT_EQ(getValue(ZIRK_Quorin_EventInstance_GetListenerMask, bell), 5u);
        EXPECT_EQ(ZIRK_Quorin_EventInstance_GetReverbLevel(bell, 3, &value), ZIRK_OK);
        EXPECT_EQ(value, 0.25f);
        EXPECT_EQ(ZIRK_Quorin_EventInstance_GetProperty(bell, ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN, &value), ZIRK_OK);
        EXPECT_EQ(value, 3);
        EXPECT_EQ(getValue(ZIRK_Quorin_EventInstance_Get3DAttributes, bell).velocity.z, 6);
        EXPECT_EQ(ZIRK_Quorin_EventInstance_GetParameterByName(bell, "Wind", &value, &finalValue), ZIRK_OK);
        EXPECT_EQ(value, 10);
        EXPECT_EQ(ZIRK_Quorin_EventInstance_GetParameterByName(bell, "Season", &value, nullptr), ZIRK_OK);
        EXPECT_EQ(value, 1);
        EXPECT_EQ(ZIRK_Quorin_System_GetParameterByName(system, "Weather", &value, nullptr), ZIRK_OK);
        EXPECT_EQ(value, 7);
        EXPECT_EQ(getValue(ZIRK_Quorin_System_GetNumListeners, system), 2);
        ZIRK_3D_ATTRIBUTES listener = {};
        EXPECT_EQ(ZIRK_Quorin_System_GetListenerAttributes(system, 1, &listener, nullptr), ZIRK_OK);
        EXPECT_EQ(listener.position.y, 2);
        EXPECT_EQ(ZIRK_Quorin_System_GetListenerWeight(system, 1, &value), ZIRK_OK);
        EXPECT_EQ(value, 0.5f);
        EXPECT_EQ(getValue(ZIRK_Quorin_Bus_GetVolume, bus), 0.75f);
        EXPECT_EQ(getValue(ZIRK_Quorin_Bus_GetPaused, bus), 1);
        EXPECT_EQ(getValue(ZIRK_Quorin_Bus_GetMute, bus), 1);
        EXPECT_EQ(getValue(ZIRK_Quorin_VCA_GetVolume, vca), 0.125f);
        flushCommands();
    }
}

TEST_P(Events, InvalidBankFilesAreRefusedWithoutLeaks)
{
    const std::string validBank = TowerBank().bytes();
    // The process's ID makes the name unique.
    const std::string path = testing::TempDir() + "zirk_host" + std::to_string(getpid()) + ".bank";
    std::string newerBank = validBank;
    newerBank[20] = newerBank[24] = char(250); // the file's version, and the oldest version that can read it
    const std::pair<std::string, ZIRK_RESULT> files[] = {
        {validBank.substr(0, validBank.size() / 2), ZIRK_ERR_FILE_LOAD},
        {std::string(4096, 'x'), ZIRK_ERR_FORMAT},
        {"", ZIRK_ERR_FILE_LOAD},
        {newerBank, ZIRK_ERR_FILE_VERSION},
        {validBank, ZIRK_OK},
        {validBank, ZIRK_ERR_BANK_LOADED}};
    ZIRK_QUORIN_BANK *bank = nullptr;
    EXPECT_EQ(ZIRK_Quorin_System_LoadBankFile(system, "/no/such.bank", 0, &bank), ZIRK_ERR_FILE_MISSING);
    for (const auto &[bytes, expected] : files)
    {
        std::ofstream(path, std::ios::binary) << bytes;
        EXPECT_EQ(ZIRK_Quorin_System_LoadBankFile(system, path.c_str(), 0, &bank), expected) << bytes.size();
        EXPECT_EQ(bank != nullptr, expected == ZIRK_OK);
    }
    EXPECT_EQ(getValue(ZIRK_Quorin_System_GetBankCount, system), 1);

    // If a bank fails to load in the background, its handle stays valid until the host unloads the bank.
    ASSERT_EQ(ZIRK_Quorin_System_LoadBankFile(system, "/no/such.bank", ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &bank),
              ZIRK_OK);
    ZIRK_Quorin_System_FlushCommands(system);
    ZIRK_QUORIN_LOADING_STATE state;
    EXPECT_EQ(ZIRK_Quorin_Bank_GetLoadingState(bank, &state), ZIRK_ERR_FILE_MISSING);
    EXPECT_EQ(state, ZIRK_QUORIN_LOADING_STATE_ERROR);
    EXPECT_EQ(ZIRK_Quorin_Bank_Unload(bank), ZIRK_OK);
    flushCommands();
    EXPECT_FALSE(ZIRK_Quorin_Bank_IsValid(bank));
}

TEST_P(Events, SampleDataLoadsFromEverySourceOfABank)
{
    const HostBank hostBank(TowerBank().bytes());
    for (unsigned loadMethod = 0; loadMethod < HostBank::kWays; ++loadMethod)
    {
        SCOPED_TRACE(loadMethod);
        ZIRK_QUORIN_BANK *bank = nullptr;
        ASSERT_EQ(hostBank.load(system, loadMethod, ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
        EXPECT_EQ(ZIRK_Quorin_Bank_LoadSampleData(bank), ZIRK_OK);
        EXPECT_EQ(ZIRK_Quorin_System_FlushSampleLoading(system), ZIRK_OK);
        EXPECT_EQ(getValue(ZIRK_Quorin_Bank_GetSampleLoadingState, bank), ZIRK_QUORIN_LOADING_STATE_LOADED);
        EXPECT_EQ(ZIRK_Quorin_Bank_Unload(bank), ZIRK_OK);
        flushCommands();
        EXPECT_EQ(HostFile::openCount, 0);
    }
}

// Error reports must not contain the data of a bank in memory, because this data is not text and has no terminating
// zero.
TEST_P(Events, ErrorReportsDoNotContainBankData)
{
    ZIRK_SYSTEM *engine = nullptr;
    std::vector<std::string> reports;
    ASSERT_EQ(ZIRK_Quorin_System_GetCoreSystem(system, &engine), ZIRK_OK);
    ASSERT_EQ(ZIRK_System_SetUserData(engine, &reports), ZIRK_OK);
    ASSERT_EQ(
        ZIRK_System_SetCallback(engine, storeText<&ZIRK_ERROR_REPORT::functionparams>, ZIRK_SYSTEM_CALLBACK_ERROR),
        ZIRK_OK);
    const char bytes[3] = {'x', 'y', 'z'}; // letters that no address in a report can have
    ZIRK_QUORIN_BANK *bank = nullptr;
    for (const int length : {3, -1}) // a bank of 3 bytes fails in the update pass, a size of -1 in the call itself
        EXPECT_NE(ZIRK_Quorin_System_LoadBankMemory(system, bytes, length, ZIRK_QUORIN_LOAD_MEMORY, 0, &bank), ZIRK_OK);
    EXPECT_GE(reports.size(), 2u);
    for (const std::string &report : reports)
        EXPECT_EQ(report.find("xyz"), std::string::npos) << report;
    EXPECT_EQ(ZIRK_System_SetCallback(engine, nullptr, 0), ZIRK_OK);
}

// The runtime still calls its channels when their sounds have ended. Only the calls that the host makes are reported.
TEST_P(Events, OnlyTheHostsOwnCallsOnEndedChannelsAreReported)
{
    ZIRK_SYSTEM *engine = nullptr;
    std::vector<std::string> reports;
    ASSERT_EQ(ZIRK_Quorin_System_GetCoreSystem(system, &engine), ZIRK_OK);
    load(TowerBank());
    ASSERT_EQ(ZIRK_System_SetUserData(engine, &reports), ZIRK_OK);
    ASSERT_EQ(ZIRK_System_SetCallback(engine, storeText<&ZIRK_ERROR_REPORT::functionname>, ZIRK_SYSTEM_CALLBACK_ERROR),
              ZIRK_OK);
    ZIRK_QUORIN_EVENTINSTANCE *bell = createInstance(TowerBank::kBell);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(bell), ZIRK_OK);
    ZIRK_QUORIN_PLAYBACK_STATE state = ZIRK_QUORIN_PLAYBACK_PLAYING;
    for (int i = 0; i < 2000 && state != ZIRK_QUORIN_PLAYBACK_STOPPED; ++i)
    {
        EXPECT_EQ(ZIRK_Quorin_System_Update(system), ZIRK_OK);
        EXPECT_EQ(ZIRK_Quorin_EventInstance_GetPlaybackState(bell, &state), ZIRK_OK);
        if (!GetParam())
            usleep(1000);
    }
    EXPECT_EQ(state, ZIRK_QUORIN_PLAYBACK_STOPPED);
    EXPECT_TRUE(reports.empty()) << reports[0];

    ZIRK_CHANNEL *channel = nullptr;
    ZIRK_DSP *tone = nullptr;
    ASSERT_EQ(ZIRK_System_CreateDSPByType(engine, ZIRK_DSP_TYPE_OSCILLATOR, &tone), ZIRK_OK);
    ASSERT_EQ(ZIRK_System_PlayDSP(engine, tone, nullptr, true, &channel), ZIRK_OK);
    EXPECT_EQ(ZIRK_Channel_Stop(channel), ZIRK_OK);
    EXPECT_EQ(ZIRK_Channel_SetVolume(channel, 0.5f), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(reports, std::vector<std::string>{"ChannelControl::setVolume"});
    EXPECT_EQ(ZIRK_DSP_Release(tone), ZIRK_OK);
    EXPECT_EQ(ZIRK_System_SetCallback(engine, nullptr, 0), ZIRK_OK);
}

TEST_P(Events, ContentSharedByTwoBanksStaysUntilBothAreUnloaded)
{
    // An event of the third bank has the same parameter twice, so the bank can't be loaded. The runtime notices this
    // fault only after it has loaded some of the bank's content.
    TowerBank faultyBank(3);
    EventItem faultyEvent{.number = 400};
    faultyEvent.parameters = {faultyBank.wind, faultyBank.wind};
    faultyBank.add(faultyEvent);
    ZIRK_QUORIN_BANK *firstBank = load(TowerBank(1)), *secondBank = load(TowerBank(2));
    load(faultyBank, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_QUORIN_EVENTINSTANCE *drone = createInstance(TowerBank::kDrone);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(drone), ZIRK_OK);
    flushCommands();
    EXPECT_EQ(ZIRK_Quorin_Bank_Unload(firstBank), ZIRK_OK);
    flushCommands();
    EXPECT_TRUE(ZIRK_Quorin_EventInstance_IsValid(drone));
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(createInstance(TowerBank::kTower)), ZIRK_OK);
    flushCommands();
    EXPECT_EQ(ZIRK_Quorin_Bank_Unload(secondBank), ZIRK_OK);
    flushCommands();
    EXPECT_FALSE(ZIRK_Quorin_EventInstance_IsValid(drone));
    getEvent(TowerBank::kDrone, ZIRK_ERR_NOT_FOUND);
}

TEST_P(Events, AFullCommandQueueIsReportedAndAnUpdateEmptiesIt)
{
    load(TowerBank());
    ZIRK_QUORIN_EVENTINSTANCE *bell = createInstance(TowerBank::kBell);
    ZIRK_RESULT result = ZIRK_OK;
    int callCount = 0;
    for (; result == ZIRK_OK && callCount < 20'000'000; ++callCount)
        result = ZIRK_Quorin_EventInstance_SetVolume(bell, 0.5f);
    EXPECT_EQ(result, ZIRK_ERR_NO_MEMORY) << callCount;
    flushCommands();
    EXPECT_EQ(ZIRK_Quorin_EventInstance_SetVolume(bell, 0.25f), ZIRK_OK);
    flushCommands();
    float volume = 0, finalValue = 0;
    EXPECT_EQ(ZIRK_Quorin_EventInstance_GetVolume(bell, &volume, &finalValue), ZIRK_OK);
    EXPECT_EQ(finalValue, 0.25f);
}

namespace
{
// Variables that the callbacks of the following tests read and write.
struct CallbackState
{
    ZIRK_QUORIN_SYSTEM *system;
    ZIRK_QUORIN_BANK *bank;
    std::vector<ZIRK_RESULT> results; // of the calls that the callback makes
    int callbackCount = 0;
};
CallbackState *gCallbackState;
} // namespace

TEST_P(Events, ACallbackMayMakeAnyCallThatDoesNotWait)
{
    CallbackState state{system, load(TowerBank()), {}};
    gCallbackState = &state;
    const auto callback = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        ZIRK_QUORIN_BANK *bank = nullptr;
        ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
        ZIRK_QUORIN_EVENTINSTANCE *newInstance = nullptr;
        gCallbackState->results = {ZIRK_Quorin_System_Update(gCallbackState->system),
                                   ZIRK_Quorin_System_FlushCommands(gCallbackState->system),
                                   ZIRK_Quorin_System_FlushSampleLoading(gCallbackState->system),
                                   ZIRK_Quorin_System_LoadBankFile(gCallbackState->system, "any", 0, &bank),
                                   ZIRK_Quorin_System_Release(gCallbackState->system),
                                   ZIRK_Quorin_EventInstance_GetDescription(instance, &event),
                                   ZIRK_Quorin_EventDescription_CreateInstance(event, &newInstance),
                                   ZIRK_Quorin_EventInstance_Start(newInstance),
                                   ZIRK_Quorin_Bank_Unload(gCallbackState->bank), // the bank of `instance`
                                   ZIRK_Quorin_EventInstance_SetVolume(instance, 0.5f)};
        return ZIRK_OK;
    };
    ZIRK_QUORIN_EVENTINSTANCE *bell = createInstance(TowerBank::kBell);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_SetCallback(bell, callback, ZIRK_QUORIN_EVENT_CALLBACK_STARTED), ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(bell), ZIRK_OK);
    ZIRK_Quorin_System_FlushSampleLoading(system);
    for (int i = 0; i < 2000 && state.results.empty(); ++i) // the event starts when its samples are loaded
    {
        flushCommands();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // The first five calls would wait for an update, so they are refused.
    std::vector<ZIRK_RESULT> expected(5, ZIRK_ERR_WRONG_THREAD);
    expected.resize(10, ZIRK_OK);
    EXPECT_EQ(state.results, expected);
    flushCommands();
    EXPECT_FALSE(ZIRK_Quorin_Bank_IsValid(state.bank));
    EXPECT_FALSE(ZIRK_Quorin_EventInstance_IsValid(bell));
}

namespace
{
// The objects for which the host makes calls that the callback undoes.
struct UndoTargets
{
    ZIRK_QUORIN_BUS *bus;
    ZIRK_QUORIN_BANK *bank;
    ZIRK_QUORIN_EVENTDESCRIPTION *event;
};
} // namespace

// The host starts an event, and then makes three more calls. When the event starts, these calls are still in the
// command queue, but the callback of the event already undoes them.
TEST_P(Events, ACallbackMayUndoPendingCalls)
{
    UndoTargets targets = {nullptr, load(TowerBank()), getEvent(TowerBank::kDrone)};
    ASSERT_EQ(ZIRK_Quorin_System_GetBus(system, "bus:/Music", &targets.bus), ZIRK_OK);
    const auto undoCalls = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        void *data = nullptr;
        ZIRK_Quorin_EventInstance_GetUserData(instance, &data);
        const UndoTargets &targets = *static_cast<UndoTargets *>(data);
        EXPECT_EQ(ZIRK_Quorin_Bus_UnlockChannelGroup(targets.bus), ZIRK_OK);
        EXPECT_EQ(ZIRK_Quorin_Bank_UnloadSampleData(targets.bank), ZIRK_OK);
        EXPECT_EQ(ZIRK_Quorin_EventDescription_UnloadSampleData(targets.event), ZIRK_OK);
        return ZIRK_OK;
    };
    ZIRK_QUORIN_EVENTINSTANCE *bell = createInstance(TowerBank::kBell);
    flushCommands();
    const ZIRK_RESULT results[] = {
        ZIRK_Quorin_EventInstance_SetUserData(bell, &targets),
        ZIRK_Quorin_EventInstance_SetCallback(bell, undoCalls, ZIRK_QUORIN_EVENT_CALLBACK_STARTING),
        ZIRK_Quorin_EventInstance_Start(bell),
        ZIRK_Quorin_Bus_LockChannelGroup(targets.bus),
        ZIRK_Quorin_Bank_LoadSampleData(targets.bank),
        ZIRK_Quorin_EventDescription_LoadSampleData(targets.event),
    };
    for (const ZIRK_RESULT &result : results)
        EXPECT_EQ(result, ZIRK_OK) << &result - results;
    flushCommands();
    EXPECT_EQ(getValue(ZIRK_Quorin_Bank_GetSampleLoadingState, targets.bank), ZIRK_QUORIN_LOADING_STATE_UNLOADED);
    EXPECT_EQ(getValue(ZIRK_Quorin_EventDescription_GetSampleLoadingState, targets.event),
              ZIRK_QUORIN_LOADING_STATE_UNLOADED);
    EXPECT_EQ(ZIRK_Quorin_Bus_UnlockChannelGroup(targets.bus), ZIRK_ERR_NOT_LOCKED);

    // The host no longer locks the channel group of the bus. So the group is released when nothing plays on the bus any
    // more.
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Stop(bell, ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Release(bell), ZIRK_OK);
    ZIRK_CHANNELGROUP *group = nullptr;
    for (int i = 0; i < 2000 && ZIRK_Quorin_Bus_GetChannelGroup(targets.bus, &group) == ZIRK_OK; ++i)
    {
        flushCommands();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_FALSE(group);
}

// When an event stops, the host starts the next one, which it has just created. In the callback of the first event, the
// creation of the next one is still in the command queue.
TEST_P(Events, ACallbackMayStartAnEventWhoseCreationIsPending)
{
    load(TowerBank());
    ZIRK_QUORIN_EVENTINSTANCE *first = createInstance(TowerBank::kDrone);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(first), ZIRK_OK);
    flushCommands();
    const auto startNext = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        void *next = nullptr;
        ZIRK_Quorin_EventInstance_GetUserData(instance, &next);
        EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(static_cast<ZIRK_QUORIN_EVENTINSTANCE *>(next)), ZIRK_OK);
        return ZIRK_OK;
    };
    EXPECT_EQ(ZIRK_Quorin_EventInstance_SetCallback(first, startNext, ZIRK_QUORIN_EVENT_CALLBACK_STOPPED), ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Stop(first, ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    ZIRK_QUORIN_EVENTINSTANCE *next = createInstance(TowerBank::kDrone);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_SetUserData(first, next), ZIRK_OK);
    flushCommands();
    flushCommands(); // the callback has put the start behind the creation
    // The first event may have released the samples before the next one needed them.
    EXPECT_EQ(ZIRK_Quorin_System_FlushSampleLoading(system), ZIRK_OK);
    flushCommands();
    EXPECT_EQ(getValue(ZIRK_Quorin_EventInstance_GetPlaybackState, next), ZIRK_QUORIN_PLAYBACK_PLAYING);
}

// When an event ends, the host can start it again in the callback that reports the end. So the event plays for ever.
// Unloading the bank must still end the event.
TEST_P(Events, AnEventRestartedInItsCallbackEndsWithItsBank)
{
    CallbackState state{system, load(TowerBank()), {}};
    gCallbackState = &state;
    const auto restart = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
    {
        ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
        ZIRK_QUORIN_EVENTINSTANCE *nextInstance = nullptr;
        ++gCallbackState->callbackCount;
        if (ZIRK_Quorin_EventInstance_GetDescription(instance, &event) == ZIRK_OK &&
            ZIRK_Quorin_EventDescription_CreateInstance(event, &nextInstance) == ZIRK_OK)
        {
            ZIRK_Quorin_EventInstance_Start(nextInstance);
            ZIRK_Quorin_EventInstance_Release(nextInstance);
        }
        return ZIRK_OK;
    };
    EXPECT_EQ(ZIRK_Quorin_EventDescription_SetCallback(getEvent(TowerBank::kBell), restart,
                                                       ZIRK_QUORIN_EVENT_CALLBACK_STOPPED |
                                                           ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED),
              ZIRK_OK);
    ZIRK_QUORIN_EVENTINSTANCE *bell = createInstance(TowerBank::kBell);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(bell), ZIRK_OK);
    flushCommands();
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Stop(bell, ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Release(bell), ZIRK_OK);
    flushCommands();
    EXPECT_GE(state.callbackCount, 2);
    EXPECT_EQ(ZIRK_Quorin_System_UnloadAll(system), ZIRK_OK);
    flushCommands();
    EXPECT_EQ(getValue(ZIRK_Quorin_System_GetBankCount, system), 0);
}

// In the callback for an unloaded bank, the host unloads the same bank again, and also another bank.
TEST_P(Events, ACallbackMayUnloadBanksWhileOneIsBeingUnloaded)
{
    CallbackState state{system, load(TowerBank(1)), {}};
    ZIRK_QUORIN_BANK *otherBank = load(TowerBank(2));
    gCallbackState = &state;
    state.results.push_back(ZIRK_OK);
    const auto unloadBothBanks =
        [](ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *bank, void *otherBankData)
    {
        ++gCallbackState->callbackCount;
        ZIRK_Quorin_Bank_Unload(static_cast<ZIRK_QUORIN_BANK *>(bank));
        ZIRK_Quorin_Bank_Unload(static_cast<ZIRK_QUORIN_BANK *>(otherBankData));
        return ZIRK_OK;
    };
    EXPECT_EQ(ZIRK_Quorin_System_SetUserData(system, otherBank), ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_System_SetCallback(system, unloadBothBanks, ZIRK_QUORIN_SYSTEM_CALLBACK_BANKUNLOADED),
              ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_Bank_Unload(state.bank), ZIRK_OK);
    flushCommands();
    flushCommands();
    EXPECT_EQ(state.callbackCount, 2);
    EXPECT_EQ(getValue(ZIRK_Quorin_System_GetBankCount, system), 0);
}

TEST_P(Events, GettersOfReleasedObjectsReturnAnErrorAndEmptyValues)
{
    ZIRK_QUORIN_SYSTEM *releasedSystem = createRuntime(GetParam());
    ZIRK_QUORIN_BANK *bank = load(TowerBank());
    ZIRK_QUORIN_EVENTDESCRIPTION *bell = getEvent(TowerBank::kBell);
    ZIRK_QUORIN_EVENTINSTANCE *instances[] = {createInstance(TowerBank::kBell)};
    EXPECT_EQ(ZIRK_Quorin_Bank_Unload(bank), ZIRK_OK);
    flushCommands();
    ZIRK_QUORIN_PLAYBACK_STATE state = ZIRK_QUORIN_PLAYBACK_PLAYING;
    EXPECT_EQ(ZIRK_Quorin_EventInstance_GetPlaybackState(instances[0], &state), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(state, ZIRK_QUORIN_PLAYBACK_STOPPED);
    state = ZIRK_QUORIN_PLAYBACK_PLAYING;
    EXPECT_EQ(ZIRK_Quorin_CommandReplay_GetPlaybackState(nullptr, &state), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(state, ZIRK_QUORIN_PLAYBACK_STOPPED);
    uint64_t port = 0;
    EXPECT_EQ(ZIRK_Quorin_Bus_GetPortIndex(nullptr, &port), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(port, ZIRK_PORT_INDEX_NONE);
    EXPECT_EQ(ZIRK_Quorin_EventDescription_GetInstanceList(bell, instances, 1, nullptr), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(instances[0], nullptr);
    char text[] = "before";
    int length = 5;
    EXPECT_EQ(ZIRK_Quorin_EventDescription_GetPath(bell, text, 0, &length), ZIRK_ERR_BAD_HANDLE);
    EXPECT_STREQ(text, "before"); // with a size of 0 nothing is written
    EXPECT_EQ(length, 0);
    EXPECT_EQ(ZIRK_Quorin_EventDescription_GetPath(bell, text, sizeof text, nullptr), ZIRK_ERR_BAD_HANDLE);
    EXPECT_STREQ(text, "");
    void *data = text;
    EXPECT_EQ(ZIRK_Quorin_System_Release(releasedSystem), ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_System_GetUserData(releasedSystem, &data), ZIRK_ERR_BAD_HANDLE);
    EXPECT_FALSE(data);
    ZIRK_3D_ATTRIBUTES attributes = {{1, 1, 1}};
    ZIRK_VECTOR attenuationPosition = {1, 1, 1};
    EXPECT_EQ(ZIRK_Quorin_System_GetListenerAttributes(releasedSystem, 0, &attributes, &attenuationPosition),
              ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(attributes.position.x + attenuationPosition.x, 0);
    ZIRK_QUORIN_ADVANCEDSETTINGS settings = {sizeof(settings), 1024};
    EXPECT_EQ(ZIRK_Quorin_System_GetAdvancedSettings(releasedSystem, &settings), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(settings.commandqueuesize, 0u);
}

// These calls return no value, and the update pass only finds out later that their object is gone.
TEST_P(Events, CallsForAllInstancesAreRefusedWhenTheBankIsUnloaded)
{
    ZIRK_QUORIN_BANK *bank = load(TowerBank());
    ZIRK_QUORIN_EVENTDESCRIPTION *bell = getEvent(TowerBank::kBell);
    ZIRK_QUORIN_BUS *bus = nullptr;
    ASSERT_EQ(ZIRK_Quorin_System_GetBus(system, "bus:/Music", &bus), ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_Bank_Unload(bank), ZIRK_OK);
    flushCommands();
    EXPECT_EQ(ZIRK_Quorin_EventDescription_ReleaseAllInstances(bell), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(ZIRK_Quorin_Bus_StopAllEvents(bus, ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_ERR_BAD_HANDLE);
}

// An event is one-shot if its timeline ends, and its parameters start nothing endless. What the timeline or a scatterer
// starts doesn't count.
TEST_P(Events, TellWhetherTheyAreOneShot)
{
    TowerBank bank;
    EventItem nestedDrone{.number = 400}, loopOfParameter{.number = 500}, scatteredLoop{.number = 600};
    nestedDrone.triggered = {{bank.nested(TowerBank::kDrone, nestedDrone), 0, 9600}};
    bank.add(nestedDrone);
    const uint32_t loop = bank.instrument(bank.waveform(constant(0.25f, 4800)), loopOfParameter, {.loopCount = -1});
    loopOfParameter.parameters = {bank.parameter({.name = "Power"}, {}, {loop})};
    bank.add(loopOfParameter);
    const uint32_t scatterer = bank.scatterer({loop}, 0.1f, 3, scatteredLoop); // starts the loop three times
    scatteredLoop.parameters = {bank.parameter({.name = "Wind"}, {}, {scatterer})};
    bank.add(scatteredLoop);
    load(bank);
    const std::pair<uint32_t, bool> expected[] = {
        {TowerBank::kBell, true},        {TowerBank::kDrone, false}, // has a sustain point
        {TowerBank::kTower, true},       {nestedDrone.number, true},
        {loopOfParameter.number, false}, {scatteredLoop.number, true}};
    for (const auto &[event, isOneshot] : expected)
        EXPECT_EQ(getValue(ZIRK_Quorin_EventDescription_IsOneshot, getEvent(event)), ZIRK_BOOL(isOneshot)) << event;
}

TEST_P(Events, ASuspendedRuntimeCanBeReleased)
{
    load(TowerBank());
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(createInstance(TowerBank::kBell)), ZIRK_OK);
    flushCommands();
    ZIRK_SYSTEM *engine = nullptr;
    EXPECT_EQ(ZIRK_Quorin_System_GetCoreSystem(system, &engine), ZIRK_OK);
    EXPECT_EQ(ZIRK_System_MixerSuspend(engine), ZIRK_OK);
} // TearDown() releases the runtime, and checks that all memory is free

TEST_P(Events, SeveralRuntimesCanExistAtTheSameTime)
{
    std::vector<ZIRK_QUORIN_SYSTEM *> otherSystems;
    for (int i = 0; i < 3; ++i)
        otherSystems.push_back(createRuntime(GetParam()));
    load(TowerBank());
    ZIRK_QUORIN_EVENTINSTANCE *bell = createInstance(TowerBank::kBell);
    const ZIRK_GUID id = guid(TowerBank::kBell);
    ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
    EXPECT_EQ(ZIRK_Quorin_System_GetEventByID(otherSystems[0], &id, &event), ZIRK_ERR_NOT_FOUND);
    for (ZIRK_QUORIN_SYSTEM *otherSystem : otherSystems)
    {
        EXPECT_EQ(ZIRK_Quorin_System_Release(otherSystem), ZIRK_OK);
        EXPECT_EQ(ZIRK_Quorin_System_Release(otherSystem), ZIRK_ERR_BAD_HANDLE);
    }
    flushCommands();
    EXPECT_TRUE(ZIRK_Quorin_EventInstance_IsValid(bell));
}
