// Replays of captures: their timing, seeks and callbacks, and which objects still exist when they have ended.
#include "capture_host.h"

#include "support/host_bank.h"
#include "support/log_capture.h"
#include "support/wait_until.h"

namespace Quorin = ZIRK::Quorin;

namespace
{
constexpr int kBlockTicks = 512; // length of a block of the mixer
// The command that begins a frame. Its argument is the time since the previous frame, in ticks (1/48000 s).
const std::string kFrameCommand = "Playback::frame, ";

class Replay : public testing::Test
{
protected:
    Quorin::CommandReplay *loadReplay(const std::string &text,
                                      ZIRK_QUORIN_REPLAY_FLAGS flags = ZIRK_QUORIN_REPLAY_NORMAL)
    {
        const std::string path = testing::TempDir() + "replay.txt";
        std::ofstream(path, std::ios::binary) << "Playback::version, 2, 131858\n" << text;
        EXPECT_EQ(runtime->loadCommandReplay(path.c_str(), flags, &replay), ZIRK_OK);
        return replay;
    }
    int currentCommandIndex()
    {
        int command = -1;
        EXPECT_EQ(replay->getCurrentCommand(&command, nullptr), ZIRK_OK);
        return command;
    }
    bool isPlaying()
    {
        ZIRK_QUORIN_PLAYBACK_STATE state;
        EXPECT_EQ(replay->getPlaybackState(&state), ZIRK_OK);
        return state == ZIRK_QUORIN_PLAYBACK_PLAYING;
    }
    void update(int updateCount = 1) { runtime.renderBlocks(updateCount); }
    int countListeners()
    {
        int count = 0;
        EXPECT_EQ(runtime->getNumListeners(&count), ZIRK_OK);
        return count;
    }
    int countInstances(uint32_t event)
    {
        int count = 0;
        EXPECT_EQ(runtime.event(event)->getInstanceCount(&count), ZIRK_OK);
        return count;
    }
    int countBanks()
    {
        int count = 0;
        EXPECT_EQ(runtime->getBankCount(&count), ZIRK_OK);
        return count;
    }

    const std::string bankPath = StreetBank().saveToTempFile("street.bank");
    // The text of a capture that loads a bank (handle 7), gets the event of the horn (handle 8), creates an instance of
    // it (handle 9), and starts this instance in the second frame.
    const std::string hornCapture = kFrameCommand + "0\nSystem::loadBankFile, " + bankPath +
                                    ", 0, 7\nPlayback::loadBankFinished, " + idText(1) + ", 7, 0\nSystem::getEvent, " +
                                    idText(StreetBank::kHorn) + ", 8\nEventDescription::createInstance, 8, 9\n" +
                                    kFrameCommand + "4800\nEventInstance::start, 9\n";
    EventRuntime runtime;
    Quorin::CommandReplay *replay = nullptr;
};
} // namespace

TEST_F(Replay, ExecutesEachFrameAtItsTime)
{
    loadReplay("System::setNumListeners, 2\n" + kFrameCommand + "0\nSystem::setNumListeners, 3\n" + kFrameCommand +
               std::to_string(4 * kBlockTicks) + "\nSystem::setNumListeners, 4\n");
    update(3);
    EXPECT_EQ(countListeners(), 1);
    EXPECT_EQ(replay->start(), ZIRK_OK);
    const int expected[] = {2, 3, 3, 3, 3, 4};
    for (int count : expected)
    {
        EXPECT_TRUE(isPlaying());
        update();
        EXPECT_EQ(countListeners(), count);
    }
    EXPECT_FALSE(isPlaying());

    // During a pause, the time of the replay does not advance.
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(2);
    EXPECT_EQ(replay->setPaused(true), ZIRK_OK);
    update(20);
    EXPECT_EQ(countListeners(), 3);
    EXPECT_EQ(replay->setPaused(false), ZIRK_OK);
    update(3);
    EXPECT_EQ(countListeners(), 3);
    update();
    EXPECT_EQ(countListeners(), 4);
}

// While the replay waits for a load, its time goes on. So afterwards, it executes all frames whose time has come.
TEST_F(Replay, CatchesUpAfterASlowLoad)
{
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE); // loads banks on a thread of its own
    static std::atomic<bool> canLoad;
    canLoad = false;
    const auto openSlowly = [](const char *, unsigned int *, void **, void *)
    {
        canLoad.wait(false);
        return ZIRK_ERR_FILE_MISSING;
    };
    const ZIRK_QUORIN_BANK_INFO slowFile = {sizeof slowFile, nullptr,       0, openSlowly, HostFile::close,
                                            HostFile::read,  HostFile::seek};
    Quorin::Bank *bank = nullptr;
    EXPECT_EQ(runtime->loadBankCustom(&slowFile, ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &bank), ZIRK_OK);
    const std::string path = testing::TempDir() + "slow.txt";
    std::ofstream(path) << "Playback::frame, 0\nSystem::flushCommands\nPlayback::frame, 512\nPlayback::frame, 512\n"
                           "System::setNumListeners, 3\nPlayback::frame, 51200\n";
    EXPECT_EQ(runtime->loadCommandReplay(path.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
    EXPECT_EQ(replay->start(), ZIRK_OK);
    runtime.renderBlocks(10);
    EXPECT_EQ(currentCommandIndex(), 1);
    canLoad = true;
    canLoad.notify_all();
    EXPECT_TRUE(waitUntil([&] { return runtime.renderBlocks(1), currentCommandIndex() != 1; }));
    EXPECT_EQ(currentCommandIndex(), 5);
}

TEST_F(Replay, FastModeExecutesTenFramesPerUpdate)
{
    std::string text;
    for (int i = 0; i < 25; ++i)
        text += kFrameCommand + "48000\n";
    loadReplay(text, ZIRK_QUORIN_REPLAY_FAST);
    EXPECT_EQ(replay->start(), ZIRK_OK);
    for (int expected : {11, 21, 26}) // ten frames per update, plus the line with the version
    {
        update();
        EXPECT_EQ(currentCommandIndex(), expected);
    }
}

TEST_F(Replay, ReportsItsLengthAndCommands)
{
    loadReplay("System::flushCommands\n" + kFrameCommand + "0\nEventDescription::createInstance, 8, 9\n" +
               kFrameCommand + "48000\n" + kFrameCommand +
               "24000\nEventInstance::release, 9\nEventInstance::triggerCue, 10");
    float length = 0;
    EXPECT_EQ(replay->getLength(&length), ZIRK_OK);
    EXPECT_EQ(length, 1.5f);
    // `parentCommand` is the index of the command that returned the object, or -1. The types of the objects are values
    // of ZIRK_QUORIN_INSTANCETYPE.
    const struct
    {
        std::string name;
        int parentCommand, frame;
        float time;
        int objectType, outputType;
        unsigned int object, output; // handles
    } kExpected[] = {
        {"Playback::version", -1, 0, 0, 0, 0, 0, 0},        {"System::flushCommands", -1, 0, 0, 1, 0, 0, 0},
        {"Playback::frame", -1, 0, 0, 0, 0, 0, 0},          {"EventDescription::createInstance", -1, 0, 0, 2, 3, 8, 9},
        {"Playback::frame", -1, 1, 1, 0, 0, 0, 0},          {"Playback::frame", -1, 2, 1.5f, 0, 0, 0, 0},
        {"EventInstance::release", 3, 2, 1.5f, 3, 0, 9, 0}, {"EventInstance::triggerCue", -1, 2, 1.5f, 3, 0, 10, 0}};
    for (const auto &each : kExpected)
    {
        ZIRK_QUORIN_COMMAND_INFO info;
        EXPECT_EQ(replay->getCommandInfo(int(&each - kExpected), &info), ZIRK_OK);
        EXPECT_EQ(info.commandname, each.name);
        EXPECT_EQ(info.parentcommandindex, each.parentCommand) << each.name;
        EXPECT_EQ(info.framenumber, each.frame) << each.name;
        EXPECT_EQ(info.frametime, each.time) << each.name;
        EXPECT_EQ(info.instancetype, each.objectType) << each.name;
        EXPECT_EQ(info.outputtype, each.outputType) << each.name;
        EXPECT_EQ(info.instancehandle, each.object) << each.name;
        EXPECT_EQ(info.outputhandle, each.output) << each.name;
    }
    // Times in seconds, each with the index of the command that begins the first frame at that time or later.
    const std::pair<float, int> kTimes[] = {{-1, 2}, {0, 2}, {0.5f, 4}, {1, 4}, {1.25f, 5}};
    int command = -1;
    for (const auto &[time, expected] : kTimes)
    {
        EXPECT_EQ(replay->getCommandAtTime(time, &command), ZIRK_OK);
        EXPECT_EQ(command, expected) << time;
    }
    EXPECT_EQ(replay->getCommandAtTime(2, &command), ZIRK_ERR_NOT_FOUND);
    EXPECT_EQ(command, 0);
    EXPECT_EQ(replay->seekToTime(NAN), ZIRK_ERR_NOT_FOUND);
    char text[8] = "#######";
    EXPECT_EQ(replay->getCommandString(1, text, 0), ZIRK_ERR_TEXT_CUT);
    EXPECT_EQ(std::string(text), "#######");
    EXPECT_EQ(replay->getCommandString(1, text, sizeof(text)), ZIRK_ERR_TEXT_CUT);
    EXPECT_EQ(std::string(text), "System:");
    EXPECT_EQ(replay->getCommandString(8, text, sizeof(text)), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(replay->getCommandString(1, nullptr, 8), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(replay->getCommandInfo(-1, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(replay->setBankPath(nullptr), ZIRK_OK);
}

TEST_F(Replay, ReleasesWhatItCreatedUnlessAskedToKeepObjects)
{
    const std::string text = hornCapture + "System::getBus, " + idText(StreetBank().traffic) +
                             ", 10\nBus::setVolume, 10, 0.5\nBus::setMute, 10, true\nBus::lockChannelGroup, 10\n";
    loadReplay(text, ZIRK_QUORIN_REPLAY_KEEP_OBJECTS);
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(15);
    EXPECT_FALSE(isPlaying());
    EXPECT_EQ(countBanks(), 1);
    EXPECT_EQ(countInstances(StreetBank::kHorn), 1);
    EXPECT_EQ(replay->release(), ZIRK_OK);
    EXPECT_TRUE(replay->isValid()) << "until the next update";
    EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
    update(2);
    EXPECT_FALSE(replay->isValid());

    loadReplay(text);
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(8);
    EXPECT_EQ(countInstances(StreetBank::kHorn), 1);
    EXPECT_EQ(replay->stop(), ZIRK_OK);
    update(2);
    EXPECT_EQ(countBanks(), 0);
}

// The replay uses a bank and a bus that belong to the host. When the replay ends, the host's bank and its lock on the
// bus must remain.
TEST_F(Replay, KeepsTheBanksAndLocksOfTheHost)
{
    Quorin::Bank *bank = nullptr;
    Quorin::Bus *bus = nullptr;
    ASSERT_EQ(runtime->loadBankFile(bankPath.c_str(), 0, &bank), ZIRK_OK);
    ASSERT_EQ(runtime->getBus("bus:/Traffic", &bus), ZIRK_OK);
    ASSERT_EQ(bus->lockChannelGroup(), ZIRK_OK);
    loadReplay(kFrameCommand + "0\nSystem::loadBankFile, /not/there.bank, 0, 7\nPlayback::loadBankFinished, " +
                   idText(1) + ", 7, 0\nBank::getEventListItem, 7, 0, " + idText(StreetBank::kHorn) +
                   ", 8\nEventDescription::createInstance, 8, 9\nEventInstance::start, "
                   "9\nSystem::unloadAll\nSystem::getBank, " +
                   idText(1) + ", 7\nSystem::getBus, " + idText(StreetBank().traffic) +
                   ", 10\nBus::setVolume, 10, 0.5\n" + kFrameCommand + "4800\n",
               ZIRK_QUORIN_REPLAY_NO_BANKS);
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(5);
    EXPECT_EQ(countInstances(StreetBank::kHorn), 1);
    update(10);
    EXPECT_FALSE(isPlaying());
    EXPECT_EQ(countInstances(StreetBank::kHorn), 0);
    EXPECT_TRUE(bank->isValid());
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(bus->getChannelGroup(&group), ZIRK_OK);
    EXPECT_EQ(bus->unlockChannelGroup(), ZIRK_OK);
}

TEST_F(Replay, ResetsTheBusesAndVCAsThatItHasUsed)
{
    Quorin::Bank *bank = nullptr;
    Quorin::Bus *bus = nullptr;
    Quorin::VCA *vca = nullptr;
    ASSERT_EQ(runtime->loadBankFile(bankPath.c_str(), 0, &bank), ZIRK_OK);
    ASSERT_EQ(runtime->getBus("bus:/Traffic", &bus), ZIRK_OK);
    ASSERT_EQ(runtime->getVCA("vca:/City", &vca), ZIRK_OK);
    loadReplay(kFrameCommand + "0\nSystem::getBus, " + idText(StreetBank().traffic) + ", 10\nSystem::getVCA, " +
               idText(StreetBank().city) +
               ", 11\nBus::setVolume, 10, 0.6\nBus::setMute, 10, true\nBus::setPaused, 10, true\n"
               "VCA::setVolume, 11, 0.7\n" +
               kFrameCommand + "4800\n");
    const auto expectSettings = [&](float busVolume, bool isBusSilent, float vcaVolume)
    {
        float volume = 0;
        bool isSet = false;
        EXPECT_EQ(bus->getVolume(&volume), ZIRK_OK);
        EXPECT_EQ(volume, busVolume);
        EXPECT_EQ(bus->getMute(&isSet), ZIRK_OK);
        EXPECT_EQ(isSet, isBusSilent);
        EXPECT_EQ(bus->getPaused(&isSet), ZIRK_OK);
        EXPECT_EQ(isSet, isBusSilent);
        EXPECT_EQ(vca->getVolume(&volume), ZIRK_OK);
        EXPECT_EQ(volume, vcaVolume);
    };
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(5);
    expectSettings(0.6f, true, 0.7f);
    update(10);
    EXPECT_FALSE(isPlaying());
    expectSettings(1, false, 1);
}

TEST_F(Replay, ResetsThePortIndexThatItHasSet)
{
    StreetBank bank;
    const uint32_t controller = bank.outputPort("bus:/Controller", ZIRK_PORT_TYPE_CONTROLLER);
    runtime.load(bank);
    Quorin::Bus *bus = nullptr;
    ASSERT_EQ(runtime->getBus("bus:/Controller", &bus), ZIRK_OK);
    loadReplay(kFrameCommand + "0\nSystem::getBus, " + idText(controller) + ", 10\nBus::setPortIndex, 10, 5\n" +
               kFrameCommand + "4800\n");
    EXPECT_EQ(replay->start(), ZIRK_OK);
    uint64_t index = 0;
    update(5);
    EXPECT_EQ(bus->getPortIndex(&index), ZIRK_OK);
    EXPECT_EQ(index, 5u);
    update(10);
    EXPECT_EQ(bus->getPortIndex(&index), ZIRK_OK);
    EXPECT_EQ(index, ZIRK_PORT_INDEX_NONE);
}

TEST_F(Replay, CanBeReleasedInItsFrameCallback)
{
    loadReplay(hornCapture + kFrameCommand + "4800\n" + kFrameCommand + "4800\n");
    const auto release = [](ZIRK_QUORIN_COMMANDREPLAY *replay, int, float time, void *)
    { return time > 0.15f ? replay->release() : ZIRK_OK; };
    EXPECT_EQ(replay->setFrameCallback(release), ZIRK_OK);
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(5);
    EXPECT_EQ(countBanks(), 1);
    update(20);
    EXPECT_EQ(countBanks(), 0);
}

// After a seek, instances that were released before the target time must not exist, even if they would still play. The
// others must be at the position that they would have reached.
TEST_F(Replay, ASeekOnlyCreatesInstancesThatAreNotReleasedBeforeItsTarget)
{
    loadReplay(hornCapture +
               "EventInstance::release, 9\nEventDescription::createInstance, 8, 11\n"
               "EventInstance::start, 11\n" +
               kFrameCommand + "52800\nSystem::setNumListeners, 2\nEventInstance::release, 11\n");
    EXPECT_EQ(replay->start(), ZIRK_OK);
    EXPECT_EQ(replay->seekToTime(0.3f), ZIRK_OK);
    update(2);
    EXPECT_EQ(countInstances(StreetBank::kHorn), 1);
    EXPECT_EQ(countListeners(), 1);
    Quorin::EventInstance *horn = nullptr;
    int position = 0;
    EXPECT_EQ(runtime.event(StreetBank::kHorn)->getInstanceList(&horn, 1, nullptr), ZIRK_OK);
    update();
    EXPECT_EQ(horn->getTimelinePosition(&position), ZIRK_OK);
    EXPECT_NEAR(position, 200, 35); // 0.3 s - 0.1 s, because the horn started at 0.1 s

    // Seeks back to the start, and then to the end. After the first seek, the replay executes the frame at 0 s. Then it
    // waits at command 6, which begins the frame at 0.1 s.
    EXPECT_EQ(replay->seekToCommand(0), ZIRK_OK);
    update(5);
    EXPECT_EQ(currentCommandIndex(), 6);
    EXPECT_EQ(countInstances(StreetBank::kHorn), 1);
    EXPECT_EQ(replay->seekToCommand(1000), ZIRK_OK);
    update(2);
    EXPECT_EQ(countListeners(), 2);
    EXPECT_FALSE(isPlaying());
    EXPECT_EQ(replay->start(), ZIRK_OK); // plays at normal speed, because the seek has ended
    update(5);
    EXPECT_EQ(currentCommandIndex(), 6);
}

// The host seeks back to a command that the replay has just executed. Its sound has ended, and must play again,
// although the recorded host has released it in the same frame.
TEST_F(Replay, ASeekToACommandRepeatsTheSoundThatItReleases)
{
    loadReplay(hornCapture + "EventInstance::release, 9\n" + kFrameCommand + "480000\n");
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(60);
    EXPECT_EQ(countInstances(StreetBank::kHorn), 0);
    EXPECT_EQ(currentCommandIndex(), 9);
    EXPECT_EQ(replay->seekToCommand(8), ZIRK_OK);
    update(4);
    EXPECT_EQ(countInstances(StreetBank::kHorn), 1);
}

// After a seek, a sound that ends by itself continues where it would be if it had played since its start.
TEST_F(Replay, ASeekMovesTheSoundsThatItStarts)
{
    const std::string wait100ms = kFrameCommand + "4800\n", start = "EventInstance::start, 9\n",
                      moveTo50ms = "EventInstance::setTimelinePosition, 9, 50\n";
    const struct
    {
        const char *name;
        std::string commands; // after the start at 0.1 s
        int position;         // in ms, expected at 0.3 s
    } kCases[] = {
        {"started", "", 200},
        {"started again", wait100ms + start, 100},
        {"moved later", wait100ms + moveTo50ms, 50},
    };
    for (const auto &each : kCases)
    {
        SCOPED_TRACE(each.name);
        loadReplay(hornCapture + each.commands + kFrameCommand + "48000\n");
        EXPECT_EQ(replay->start(), ZIRK_OK);
        EXPECT_EQ(replay->seekToTime(0.3f), ZIRK_OK);
        update(3);
        Quorin::EventInstance *horn = nullptr;
        int position = 0;
        EXPECT_EQ(runtime.event(StreetBank::kHorn)->getInstanceList(&horn, 1, nullptr), ZIRK_OK);
        EXPECT_EQ(horn->getTimelinePosition(&position), ZIRK_OK);
        EXPECT_NEAR(position, each.position, 35);
        EXPECT_EQ(replay->release(), ZIRK_OK);
        update(2);
    }
}

namespace
{
// The callbacks below get this object as their user data. They add each call to `calls`.
struct CallbackHost
{
    Quorin::System *system;
    std::string bankPath;
    std::vector<std::string> calls;
    ZIRK_RESULT frameResult = ZIRK_OK; // what onFrame returns
    bool stopsReplay = false;          // whether onFrame stops the replay
};

ZIRK_RESULT onFrame(ZIRK_QUORIN_COMMANDREPLAY *replay, int command, float, void *userData)
{
    CallbackHost &host = *static_cast<CallbackHost *>(userData);
    host.calls.push_back("frame " + std::to_string(command));
    if (host.stopsReplay)
        replay->stop();
    return host.frameResult;
}

ZIRK_RESULT onLoadBank(ZIRK_QUORIN_COMMANDREPLAY *, int command, const ZIRK_GUID *id, const char *name,
                       ZIRK_QUORIN_LOAD_BANK_FLAGS flags, ZIRK_QUORIN_BANK **bank, void *userData)
{
    CallbackHost &host = *static_cast<CallbackHost *>(userData);
    host.calls.push_back("bank " + std::to_string(command) + " " + std::to_string(id->Data1) + " " +
                         (name ? name : "from memory"));
    return host.system->loadBankFile(host.bankPath.c_str(), flags, bank);
}

ZIRK_RESULT onCreate(ZIRK_QUORIN_COMMANDREPLAY *, int command, ZIRK_QUORIN_EVENTDESCRIPTION *event,
                     ZIRK_QUORIN_EVENTINSTANCE **instance, void *userData)
{
    static_cast<CallbackHost *>(userData)->calls.push_back("instance " + std::to_string(command));
    return event->createInstance(instance);
}
} // namespace

TEST_F(Replay, CallbacksOfTheHostCanLoadBanksAndCreateInstances)
{
    CallbackHost host{runtime.system(), bankPath, {}};
    loadReplay(kFrameCommand + "0\nSystem::loadBankMemory, 0x10, 100, 0, 0, 7\nPlayback::loadBankFinished, " +
               idText(0) + ", 7, 0\nPlayback::loadBankFinished, " + idText(1) + ", 7, 0\nSystem::getEvent, " +
               idText(StreetBank::kHorn) + ", 8\nEventDescription::createInstance, 8, 9\nEventInstance::start, 9\n" +
               kFrameCommand + "48000\n");
    EXPECT_EQ(replay->setUserData(&host), ZIRK_OK);
    EXPECT_EQ(replay->setFrameCallback(onFrame), ZIRK_OK);
    EXPECT_EQ(replay->setLoadBankCallback(onLoadBank), ZIRK_OK);
    EXPECT_EQ(replay->setCreateInstanceCallback(onCreate), ZIRK_OK);
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(3);
    const std::vector<std::string> expected = {"frame 1", "frame 1", "bank 2 1 from memory", "instance 6", "frame 8"};
    EXPECT_EQ(host.calls, expected);
    EXPECT_EQ(countInstances(StreetBank::kHorn), 1);

    // When a callback of the host fails, update() returns the callback's error, and the replay stays at the present
    // command. The callback may also stop the replay.
    host.frameResult = ZIRK_ERR_PLUGIN_OTHER;
    EXPECT_EQ(runtime->update(), ZIRK_ERR_PLUGIN_OTHER);
    host.frameResult = ZIRK_OK;
    host.stopsReplay = true;
    update();
    EXPECT_FALSE(isPlaying());
    EXPECT_EQ(currentCommandIndex(), 8);
    update(2);
    EXPECT_EQ(countBanks(), 0);
}

// In old captures, one call can set a global parameter together with those of the event.
TEST_F(Replay, SetsAllParametersOfAnOldCall)
{
    StreetBank bank;
    EventItem event{.number = 300};
    event.parameters = {bank.use(bank.parameterOf(bank.weather), {}, {}),
                        bank.use(bank.parameterOf(bank.speed), {}, {})};
    bank.add(event);
    runtime.load(bank);
    loadReplay(kFrameCommand + "0\nSystem::getEvent, " + idText(event.number) +
               ", 8\nEventDescription::createInstance, 8, 9\n"
               "EventInstance::setParameterValuesByIndices, 48, 9, 2, {0,1}, {4,50}\n" +
               kFrameCommand + "48000\n");
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(3);
    Quorin::EventInstance *instance = nullptr;
    float speed = 0;
    EXPECT_EQ(runtime.event(event.number)->getInstanceList(&instance, 1, nullptr), ZIRK_OK);
    EXPECT_EQ(instance->getParameterByName("Speed", &speed), ZIRK_OK);
    EXPECT_EQ(speed, 50);
}

TEST_F(Replay, FindsBanksInAnotherFolder)
{
    const std::string folder = testing::TempDir(); // ends with a slash, which hosts can omit
    for (const std::string &path : {folder, folder.substr(0, folder.size() - 1)})
    {
        loadReplay(kFrameCommand + "0\nSystem::loadBankFile, D:\\proj\\street.bank, 0, 7\n" + kFrameCommand + "4800\n");
        EXPECT_EQ(replay->setBankPath(path.c_str()), ZIRK_OK);
        EXPECT_EQ(replay->start(), ZIRK_OK);
        update(3);
        EXPECT_EQ(countBanks(), 1) << path;
        EXPECT_EQ(replay->release(), ZIRK_OK);
        update(2);
        EXPECT_EQ(countBanks(), 0);
    }
}

// The capture contains commands with handles that are unknown, not valid any more or of the wrong type, and commands
// that a replay can't repeat.
TEST_F(Replay, SkipsCommandsThatCannotBeReplayed)
{
    LogCapture log(ZIRK_DEBUG_LEVEL_WARNING);
    loadReplay(hornCapture +
               "EventInstance::start, 0\nBus::setVolume, 9, 0.5\nEventInstance::start, 7\nEventInstance::start, 12345\n"
               "System::loadBankMemory, 0x10, 1000, 1, 0, 20\nSystem::loadBankCustom, {}, 0, 21\nBank::unload, 20\n"
               "System::registerPlugin\nManager::directLoadBankMemory\nEventDescription::createInstance, 99, 22\n"
               "EventInstance::start, 22\nBank::unload, 7\nBank::unload, 7\nEventInstance::start, 9\n"
               "System::getBus, {00000000-0000-0000-0000-000000000000}, 23\nBus::lockChannelGroup, 23\n"
               "EventInstance::setParameterValueByIndex, 9, 100, 1\nSystem::setListenerAttributes, 100, "
               "{{0,0,0},{0,0,0},{0,0,1},{0,1,0}}, {0,0,0}, false\nSystem::setNumListeners, 5\n");
    EXPECT_EQ(replay->start(), ZIRK_OK);
    update(14);
    EXPECT_FALSE(isPlaying());
    EXPECT_EQ(countListeners(), 5);
    EXPECT_TRUE(
        log.contains("WARNING.  Command EventInstance::start (11) handle 12345 failed to match any runtime handle\n"));
}
