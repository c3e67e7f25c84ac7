// The lines of a capture: each command must be read as it was written, and the reader must skip invalid lines.
#include "capture_host.h"

#include "support/log_capture.h"

namespace
{
// Writes `text` to a file, and loads this file as a replay.
struct LoadedReplay
{
    explicit LoadedReplay(const std::string &text, ZIRK_RESULT expected = ZIRK_OK)
    {
        const std::string path = testing::TempDir() + "lines.txt";
        std::ofstream(path, std::ios::binary) << text;
        EXPECT_EQ(runtime->loadCommandReplay(path.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), expected);
    }
    std::vector<std::string> commands() const
    {
        std::vector<std::string> all;
        int count = 0;
        EXPECT_EQ(replay->getCommandCount(&count), ZIRK_OK);
        for (int i = 0; i < count; ++i)
        {
            char text[1024];
            EXPECT_EQ(replay->getCommandString(i, text, sizeof(text)), ZIRK_OK);
            all.emplace_back(text);
        }
        return all;
    }

    EventRuntime runtime;
    ZIRK::Quorin::CommandReplay *replay = nullptr;
};

// The first line of a new capture: the version of the file format, and that of the library.
const std::string kVersionLine = "Playback::version, 2, 131858\n";
} // namespace

// `lines` contains all commands that a capture can contain. The first argument of a command with lists is a size in
// bytes, which older versions of the library need. Replays omit this size when they return the text of the command.
TEST(CaptureLines, ReadBackAsTheyWereWritten)
{
    const std::string id = "{01234567-89ab-cdef-0123-456789abcdef}",
                      attributes = "{{1.5,-2,0},{0,0,0},{0,0,1},{0,1,0}}";
    const std::vector<std::string> lines = {
        "Playback::version, 2, 131858",
        "Playback::frame, 18446744073709551615",
        "Playback::loadBankFinished, " + id + ", 7, 0",
        "System::loadBankFile, C:\\banks\\Master Bank.bank, 4, 7",
        "System::loadBankMemory, 0x7f0012345678, 1000, 1, 0, 7",
        "System::loadBankCustom, {}, 0, 7",
        "System::flushCommands",
        "System::flushSampleLoading",
        "System::unloadAll",
        "System::getEvent, " + id + ", 8",
        "System::getBus, " + id + ", 9",
        "System::getVCA, " + id + ", 10",
        "System::getBank, " + id + ", 7",
        "System::getEventByID, " + id + ", 8",
        "System::getBusByID, " + id + ", 9",
        "System::getVCAByID, " + id + ", 10",
        "System::getBankByID, " + id + ", 7",
        "System::setParameterByID, {1,4294967295}, 0.5, true",
        "System::setParameterByIDWithLabel, {1,2}, Rain, false",
        "System::setParametersByIDs, 48, 2, {{1,2},{3,4}}, {0.5,1}, true",
        "System::setParameterByName, Weather, 1e+06, false",
        "System::setParameterByNameWithLabel, Weather, Rain, false",
        "System::setNumListeners, 2",
        "System::setListenerAttributes, 1, " + attributes + ", {0,0,1}, true",
        "System::setListenerWeight, 1, 0.25",
        "System::registerPlugin",
        "System::unregisterPlugin, My Unit",
        "System::getBankCount, 3",
        "System::getBankList, 4, 3",
        "System::getBankListItem, 0, 7",
        "System::getParameterDescriptionCount, 3",
        "System::getParameterDescriptionList, 4, 3",
        "Bank::getLoadingState, 7, 3",
        "Bank::getSampleLoadingState, 7, 3",
        "Bank::loadSampleData, 7",
        "Bank::unloadSampleData, 7",
        "Bank::unload, 7",
        "Bank::getEventCount, 7, 1",
        "Bank::getEventList, 7, 2, 1",
        "Bank::getEventListItem, 7, 0, " + id + ", 8",
        "Bank::getBusCount, 7, 1",
        "Bank::getBusList, 7, 2, 1",
        "Bank::getBusListItem, 7, 0, " + id + ", 9",
        "Bank::getVCACount, 7, 1",
        "Bank::getVCAList, 7, 2, 1",
        "Bank::getVCAListItem, 7, 0, " + id + ", 10",
        "EventDescription::createInstance, 8, 11",
        "EventDescription::getInstanceCount, 8, 1",
        "EventDescription::getInstanceList, 8, 2, 1",
        "EventDescription::getInstanceListItem, 8, 0, 11",
        "EventDescription::loadSampleData, 8",
        "EventDescription::unloadSampleData, 8",
        "EventDescription::getSampleLoadingState, 8, 3",
        "EventDescription::releaseAllInstances, 8",
        "EventInstance::setVolume, 11, 0.333333",
        "EventInstance::setPitch, 11, -0",
        "EventInstance::set3DAttributes, 11, " + attributes,
        "EventInstance::setListenerMask, 11, 4294967295",
        "EventInstance::setProperty, 11, 2, -1",
        "EventInstance::setReverbLevel, 11, 3, 0.5",
        "EventInstance::setPaused, 11, true",
        "EventInstance::start, 11",
        "EventInstance::stop, 11, 1",
        "EventInstance::setTimelinePosition, 11, -5",
        "EventInstance::keyOff, 11",
        "EventInstance::release, 11",
        "EventInstance::getDescription, 11, 8",
        "EventInstance::getChannelGroup, 11, 0x10",
        "EventInstance::setParameterByID, 11, {1,2}, 0.5, true",
        "EventInstance::setParameterByIDWithLabel, 11, {1,2}, High, true",
        "EventInstance::setParametersByIDs, 32, 11, 0, {}, {}, false",
        "EventInstance::setParameterByName, 11, Speed, 0.5, true",
        "EventInstance::setParameterByNameWithLabel, 11, Gear, High, true",
        "Bus::lockChannelGroup, 9",
        "Bus::unlockChannelGroup, 9",
        "Bus::getChannelGroup, 9, 0x10",
        "Bus::setVolume, 9, 0.5",
        "Bus::setPaused, 9, true",
        "Bus::setMute, 9, true",
        "Bus::stopAllEvents, 9, 1",
        "Bus::setPortIndex, 9, 1099511627776",
        "VCA::setVolume, 10, 0.5",
        "Manager::directLoadBankMemory",
        "EventInstance::getParameterByIndex, 11, 1, 12",
        "EventInstance::getParameter, 11, Speed, 12",
        "EventInstance::setParameterValueByIndex, 11, 1, 0.5",
        "EventInstance::setParameterValuesByIndices, 48, 11, 2, {0,-1}, {0.5,0}",
        "ParameterInstance::setValue, 12, 0.5",
    };
    std::string text;
    std::vector<std::string> expected;
    for (std::string line : lines)
    {
        text += line + "\n";
        for (const char *size : {"ByIDs, 48,", "ByIDs, 32,", "ByIndices, 48,"})
            if (const size_t at = line.find(size); at != std::string::npos)
                line.erase(at + std::strlen(size) - 4, 4); // removes the size, for example " 48,"
        expected.push_back(line);
    }
    EXPECT_EQ(LoadedReplay(text).commands(), expected);
}

TEST(CaptureLines, LinesOfOlderVersionsKeepTheirMeaning)
{
    const std::string attributes = "{{1,0,0},{0,0,0},{0,0,1},{0,1,0}}";
    const struct
    {
        std::string text;
        std::vector<std::string> commands;
    } kCases[] = {
        {"Playback::version, 1\n", {"Playback::version, 1, 0"}},
        {"System::setListenerAttributes, " + attributes,
         {"System::setListenerAttributes, 0, " + attributes + ", {0,0,0}, false"}},
        {"Playback::version, 2, 67072\nSystem::setListenerAttributes, 1, " + attributes, // library version 1.06.00
         {"Playback::version, 2, 67072", "System::setListenerAttributes, 1, " + attributes + ", {0,0,0}, false"}},
        {"EventInstance::setParameterValue, 5, Speed, 3", {"EventInstance::setParameterByName, 5, Speed, 3, false"}},
        {"Bus::setFaderLevel, 5, 0.5\nVCA::setFaderLevel, 6, 0.5",
         {"Bus::setVolume, 5, 0.5", "VCA::setVolume, 6, 0.5"}},
        {"EventInstance::triggerCue, 5", {"EventInstance::keyOff, 5"}},
        // A trigger of a cue becomes a keyOff of the instance from which the host got the cue; 0 if this instance is
        // unknown.
        {"EventInstance::getCue, 77, KeyOff, 9\nEventInstance::getCueByIndex, 78, 0, 10\nCueInstance::trigger, 10\n"
         "CueInstance::trigger, 9\nCueInstance::trigger, 8",
         {"EventInstance::keyOff, 78", "EventInstance::keyOff, 77", "EventInstance::keyOff, 0"}},
        {"EventInstance::getVolume, whatever\nBank::getPath\n", {}},
    };
    for (const auto &each : kCases)
        EXPECT_EQ(LoadedReplay(each.text).commands(), each.commands) << each.text;
}

TEST(CaptureLines, ValidLinesAreReadAmongCommentsAndInvalidOnes)
{
    // Lines of up to 511 characters are valid. To make lines of 511 and of 512 characters, a case below puts spaces
    // before this command.
    const std::string longCommand = "System::unregisterPlugin, " + std::string(100, 'x');
    // Names of up to 127 characters are valid.
    const std::string name127(127, 'n'), name128(128, 'n');
    const struct
    {
        std::string text;
        std::vector<std::string> commands;
    } kCases[] = {
        {"# a comment\n\n\r\n  System::flushCommands\r\n   # another\n", {"System::flushCommands"}},
        // Names are case-sensitive. The last line needs no line feed.
        {"System::setnumlisteners, 2\nSystem::setNumListeners, 2", {"System::setNumListeners, 2"}},
        // A number must exist. Characters after a number are ignored.
        {"System::setNumListeners\nSystem::setNumListeners, x\nSystem::setNumListeners, 3x",
         {"System::setNumListeners, 3"}},
        {std::string(511 - longCommand.size(), ' ') + longCommand + "\n" + std::string(512 - longCommand.size(), ' ') +
             longCommand,
         {longCommand}},
        {std::string(100000, 'x') + "\nSystem::flushCommands", {"System::flushCommands"}},
        {"System::unregisterPlugin, " + name127 + "\nSystem::unregisterPlugin, " + name128,
         {"System::unregisterPlugin, " + name127}},
        // Names may contain commas, quotes and braces, and may end with spaces, but not begin with them.
        {"System::loadBankFile, /a, b/{1},1/\"c.bank, 4, 7", {"System::loadBankFile, /a, b/{1},1/\"c.bank, 4, 7"}},
        {"System::loadBankFile, {tmp}/Level.bank, 0, 9\nSystem::setParameterByName,  {speed} , 1, false",
         {"System::loadBankFile, {tmp}/Level.bank, 0, 9", "System::setParameterByName, {speed} , 1, false"}},
        {kVersionLine + "System::setParameterByName, Wind, 2, 3, true",
         {"Playback::version, 2, 131858", "System::setParameterByName, Wind, 2, 3, true"}},
        // Infinity and NaN as other operating systems write them.
        {"Bus::setVolume, 5, 1.#INF\nBus::setVolume, 5, -1.#INF\nBus::setVolume, 5, -1.#IND\nBus::setVolume, 5, "
         "\nBus::setVolume, 5, abc",
         {"Bus::setVolume, 5, inf", "Bus::setVolume, 5, -inf", "Bus::setVolume, 5, -nan"}},
        {"Bus::setMute, 5, True\nSystem::getBus, {01234567-89ab-cdef-0123}, 5\nSystem::setParameterByID, {1, 2}, 3, "
         "true\n"
         "System::setListenerAttributes, {{1,0,0},{0,0,0},{0,0,1},{0,1,0}",
         {"System::setParameterByID, {1,2}, 3, true"}},
        // Lists whose size or count is wrong. Only the last line is accepted: it has more list entries than its count
        // says, and the other entries are ignored.
        {"System::setParametersByIDs, 47, 2, {{1,2},{3,4}}, {0.5,1}, true\n"
         "System::setParametersByIDs, 48, 2, {{1,2}}, {0.5,1}, true\n"
         "System::setParametersByIDs, 4800, 33, {{1,2}}, {0.5,1}, true\n"
         "System::setParametersByIDs, 48, -1, {{1,2}}, {0.5,1}, true\n"
         "System::setParametersByIDs, 99999, 1, {{1,2},{3,4}}, {0.5,1}, true",
         {"System::setParametersByIDs, 1, {{1,2}}, {0.5}, true"}},
    };
    for (const auto &each : kCases)
        EXPECT_EQ(LoadedReplay(each.text).commands(), each.commands) << each.text;
}

// The arguments become longer than in the line, because the replay returns -1 as 4294967295.
TEST(CaptureLines, AReplayReturnsNoMoreThan511CharactersOfTheArguments)
{
    std::string ids, values;
    for (int i = 0; i < 32; ++i)
    {
        ids += i ? ",{-1,-1}" : "{-1,-1}";
        values += i ? ",1" : "1";
    }
    const std::string name = "System::setParametersByIDs, ";
    const auto commands =
        LoadedReplay(kVersionLine + name + "408, 32, {" + ids + "}, {" + values + "}, false").commands();
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_EQ(commands[1].size(), name.size() + 511) << commands[1];
}

TEST(CaptureLines, ACommaInANameIsAccepted)
{
    LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    LoadedReplay(kVersionLine + "System::loadBankFile, /games/Run, Rabbit/Level.bank, 4, 7\n"
                                "EventInstance::setParameterByName, 11, Rise, Fall, 0.5, true");
    EXPECT_EQ(log.text(), "");
}

TEST(CaptureLines, InvalidLinesAreSkippedWithAWarning)
{
    LogCapture log(ZIRK_DEBUG_LEVEL_WARNING);
    LoadedReplay("# first\nNonsense::call, 1\n" + std::string(512, ' ') + "\nSystem::setNumListeners");
    for (const char *expected :
         {"Unknown command 'Nonsense::call'\n", "Line 2 is corrupted and has been skipped.\n",
          "Line 3 is too long and has been skipped.\n", "Line 4 is corrupted and has been skipped.\n"})
        EXPECT_TRUE(log.contains(expected)) << expected;
    LoadedReplay("Playback::version, 3, 200000", ZIRK_ERR_FILE_VERSION);
    EXPECT_TRUE(log.contains("Command replay has unsupported version 3 (zirk version 200000)\n"));
}
