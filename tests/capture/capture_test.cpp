// What a capture contains, and when capturing fails.
#include "capture_host.h"
#include "command/command.h"
#include "support/log_capture.h"

#include <clocale>

namespace Quorin = ZIRK::Quorin;

namespace
{
const std::string kCapturePath = testing::TempDir() + "capture.txt";

class Capture : public testing::Test
{
protected:
    void startCapture(ZIRK_QUORIN_CAPTURE_FLAGS flags = ZIRK_QUORIN_CAPTURE_NO_INITIAL_STATE)
    {
        EXPECT_EQ(runtime->startCommandCapture(kCapturePath.c_str(), flags), ZIRK_OK);
    }
    // Stops the capture and returns its lines, without the header of 13 lines and without the flush at the end.
    std::vector<std::string> stopCapture(ZIRK_RESULT expected = ZIRK_OK)
    {
        EXPECT_EQ(runtime->stopCommandCapture(), expected);
        std::vector<std::string> lines = readLines(kCapturePath);
        EXPECT_EQ(lines.back(), "System::flushCommands");
        lines.pop_back();
        if (lines.back().starts_with("Playback::frame")) // an empty frame at the end
            lines.pop_back();
        lines.erase(lines.begin(), lines.begin() + 13);
        return lines;
    }
    EventRuntime runtime;
};
using Lines = std::vector<std::string>;
} // namespace

TEST_F(Capture, HasAFrameForEachUpdateWithCommandsAndForEachIdleSecond)
{
    startCapture();
    runtime.renderBlocks(1);
    EXPECT_EQ(runtime->setNumListeners(2), ZIRK_OK);
    runtime.renderBlocks(1);
    runtime.renderBlocks(200); // 2.13 seconds
    EXPECT_EQ(runtime->setListenerWeight(1, 0.5f), ZIRK_OK);
    EXPECT_EQ(stopCapture(),
              (Lines{"Playback::frame, 512", "System::setNumListeners, 2", "Playback::frame, 48128",
                     "Playback::frame, 48128", "Playback::frame, 6656", "System::setListenerWeight, 1, 0.5"}));
}

TEST_F(Capture, WritesNumbersWithAPointInEveryLocale)
{
    // The first of these locales that is installed is used. Most of them write 0.1 as "0,1".
    const char *locales[] = {"de_DE.UTF-8", "fr_FR.UTF-8", "de_DE", "C.UTF-8"};
    for (const char *locale : locales)
        if (std::setlocale(LC_NUMERIC, locale))
            break;
    startCapture();
    EXPECT_EQ(runtime->setListenerWeight(0, 0.1f), ZIRK_OK);
    const Lines lines = stopCapture();
    std::setlocale(LC_NUMERIC, "C");
    EXPECT_EQ(lines.back(), "System::setListenerWeight, 0, 0.1");
}

TEST_F(Capture, BeginsOnlyWithTheListenerWhenNoBankIsLoaded)
{
    startCapture(ZIRK_QUORIN_CAPTURE_NORMAL);
    EXPECT_EQ(stopCapture(),
              (Lines{"Playback::frame, 0", "# Printing initial instance state",
                     "System::setListenerAttributes, 0, {{0,0,0},{0,0,0},{0,0,1},{0,1,0}}, {0,0,0}, false",
                     "# Finished printing initial instance state"}));
}

TEST_F(Capture, BeginsWithCommandsThatRestoreTheCurrentState)
{
    StreetBank bank;
    const uint32_t controllerNumber = bank.outputPort("bus:/Controller", ZIRK_PORT_TYPE_CONTROLLER);
    const std::string path = bank.saveToTempFile("street.bank");
    Quorin::Bank *loaded;
    Quorin::Bus *bus, *controller;
    Quorin::VCA *vca;
    ASSERT_EQ(runtime->loadBankFile(path.c_str(), 0, &loaded), ZIRK_OK);
    ASSERT_EQ(runtime->getBus("bus:/Traffic", &bus), ZIRK_OK);
    ASSERT_EQ(runtime->getBus("bus:/Controller", &controller), ZIRK_OK);
    ASSERT_EQ(runtime->getVCA("vca:/City", &vca), ZIRK_OK);
    Quorin::EventInstance *car = runtime.create(StreetBank::kCar);
    const ZIRK_3D_ATTRIBUTES attributes = {{1, 2, 3}, {0, 0, 0}, {0, 0, 1}, {0, 1, 0}};
    const ZIRK_VECTOR attenuationPosition = {4, 5, 6};
    const ZIRK_RESULT results[] = {
        loaded->loadSampleData(),
        loaded->loadSampleData(),
        runtime.event(StreetBank::kCar)->loadSampleData(),
        bus->setVolume(0.5f),
        bus->setMute(true),
        controller->setPaused(true),
        controller->setPortIndex(5),
        vca->setVolume(0.25f),
        runtime->setNumListeners(2),
        runtime->setListenerAttributes(1, &attributes, &attenuationPosition),
        runtime->setListenerWeight(1, 0.5f),
        runtime->setParameterByName("Weather", 3),
        car->setParameterByName("Speed", 50),
        car->set3DAttributes(&attributes),
        car->setListenerMask(2),
        car->setVolume(0.5f),
        car->setPitch(2),
        car->setReverbLevel(1, 0.75f),
        car->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN, 3),
        car->start(),
    };
    for (const ZIRK_RESULT &result : results)
        EXPECT_EQ(result, ZIRK_OK) << &result - results;
    runtime.renderBlocks(10);
    EXPECT_EQ(car->setPaused(true), ZIRK_OK);
    EXPECT_EQ(car->release(), ZIRK_OK);
    runtime.renderBlocks(1);
    int position = 0;
    EXPECT_EQ(car->getTimelinePosition(&position), ZIRK_OK);
    const auto handleText = [](const void *handle) { return std::to_string(uintptr_t(handle)); };
    const std::string bankHandle = handleText(loaded), eventHandle = handleText(runtime.event(StreetBank::kCar)),
                      carHandle = handleText(car), attributesText = "{{1,2,3},{0,0,0},{0,0,1},{0,1,0}}";
    startCapture(ZIRK_QUORIN_CAPTURE_NORMAL);
    const Lines lines = stopCapture();
    EXPECT_EQ(lines,
              (Lines{"Playback::frame, 0",
                     "# Printing initial instance state",
                     "System::loadBankFile, " + path + ", 0, " + bankHandle,
                     "Playback::loadBankFinished, " + idText(1) + ", " + bankHandle + ", 0",
                     "Bank::loadSampleData, " + bankHandle,
                     "Bank::loadSampleData, " + bankHandle,
                     "Bank::getEventListItem, " + bankHandle + ", 0, " + idText(StreetBank::kCar) + ", " + eventHandle,
                     "EventDescription::loadSampleData, " + eventHandle,
                     "Bank::getBusListItem, " + bankHandle + ", 0, " + idText(bank.traffic) + ", " + handleText(bus),
                     "Bus::setVolume, " + handleText(bus) + ", 0.5",
                     "Bus::setMute, " + handleText(bus) + ", true",
                     "Bank::getBusListItem, " + bankHandle + ", 1, " + idText(controllerNumber) + ", " +
                         handleText(controller),
                     "Bus::setPaused, " + handleText(controller) + ", true",
                     "Bus::setPortIndex, " + handleText(controller) + ", 5",
                     "Bank::getVCAListItem, " + bankHandle + ", 0, " + idText(bank.city) + ", " + handleText(vca),
                     "VCA::setVolume, " + handleText(vca) + ", 0.25",
                     "System::flushSampleLoading",
                     "System::setNumListeners, 2",
                     "System::setListenerAttributes, 0, {{0,0,0},{0,0,0},{0,0,1},{0,1,0}}, {0,0,0}, false",
                     "System::setListenerAttributes, 1, " + attributesText + ", {4,5,6}, true",
                     "System::setListenerWeight, 1, 0.5",
                     "System::setParameterByName, Weather, 3, false",
                     "EventDescription::createInstance, " + eventHandle + ", " + carHandle,
                     "EventInstance::setParameterByName, " + carHandle + ", Speed, 50, false",
                     "EventInstance::set3DAttributes, " + carHandle + ", " + attributesText,
                     "EventInstance::setListenerMask, " + carHandle + ", 2",
                     "EventInstance::setVolume, " + carHandle + ", 0.5",
                     "EventInstance::setPitch, " + carHandle + ", 2",
                     "EventInstance::setReverbLevel, " + carHandle + ", 1, 0.75",
                     "EventInstance::setProperty, " + carHandle + ", " +
                         std::to_string(ZIRK_QUORIN_EVENT_PROPERTY_COOLDOWN) + ", 3",
                     "EventInstance::setTimelinePosition, " + carHandle + ", " + std::to_string(position),
                     "EventInstance::setPaused, " + carHandle + ", true",
                     "EventInstance::start, " + carHandle,
                     "EventInstance::release, " + carHandle,
                     "# Finished printing initial instance state"}));

    // Whoever adds a setting must also write it into such captures: each command that changes a setting is in one of
    // the lines above. Parameters have several such commands, and the captures only contain "setParameterByName".
    RegisteredCommand::forEach(
        [&](const CommandType &type)
        {
            const std::string name = type.name;
            const bool isSetting = name.find("::set") != std::string::npos &&
                                   name.find("::setParameter") == std::string::npos &&
                                   name != "ParameterInstance::setValue";
            const auto isInLine = [&](const std::string &line) { return line.starts_with(name + ","); };
            EXPECT_TRUE(!isSetting || std::any_of(lines.begin(), lines.end(), isInLine)) << name;
        });
}

// Older versions can only read lines of up to 511 characters.
TEST_F(Capture, SplitsListsThatAreTooLongForALine)
{
    StreetBank bank;
    runtime.load(bank);
    constexpr int kCount = 32;
    ZIRK_QUORIN_PARAMETER_ID ids[kCount];
    float values[kCount];
    std::fill_n(ids, kCount, bank.parameterID(bank.weather));
    for (int i = 0; i < kCount; ++i)
        values[i] = float(i) / 7;
    startCapture();
    EXPECT_EQ(runtime->setParametersByIDs(ids, values, kCount), ZIRK_OK);
    int items = 0;
    const Lines lines = stopCapture();
    for (const std::string &line : lines)
    {
        EXPECT_LT(line.size(), 512u);
        int size = 0, count = 0;
        if (sscanf(line.c_str(), "System::setParametersByIDs, %d, %d", &size, &count) == 2)
        {
            EXPECT_EQ(size, 12 * (count + 2)); // size of the command in older versions, in bytes
            items += count;
        }
    }
    EXPECT_EQ(items, kCount);
    EXPECT_EQ(lines.size(), 5u);
}

// A load without ZIRK_QUORIN_LOAD_BANK_NONBLOCKING flushes the commands: once after the load, and once more after the
// unload of a bank whose load has failed.
TEST_F(Capture, ShowsTheFlushesOfALoadThatWaits)
{
    const std::string path = StreetBank().saveToTempFile("street.bank");
    startCapture();
    Quorin::Bank *bank;
    EXPECT_EQ(runtime->loadBankFile(path.c_str(), ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_OK);
    EXPECT_EQ(runtime->loadBankFile("/missing", ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), ZIRK_ERR_FILE_MISSING);
    runtime.renderBlocks(1);
    std::string methods;
    for (const std::string &line : stopCapture())
        if (!line.starts_with("Playback::frame"))
            methods += line.substr(0, line.find(',')) + "\n";
    EXPECT_EQ(methods, "System::loadBankFile\nPlayback::loadBankFinished\nSystem::flushCommands\n"
                       "System::loadBankFile\nPlayback::loadBankFinished\nSystem::flushCommands\n"
                       "Bank::unload\nSystem::flushCommands\n");
}

TEST_F(Capture, StopReportsALostLineOrAFullDisk)
{
    const std::string longPath = "/" + std::string(500, 'x');
    startCapture();
    Quorin::Bank *bank;
    EXPECT_EQ(runtime->loadBankFile(longPath.c_str(), ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &bank), ZIRK_OK);
    runtime.renderBlocks(1);
    const Lines lines = stopCapture(ZIRK_ERR_TEXT_CUT);
    // The path makes the line too long for replays, so the line becomes a comment.
    ASSERT_EQ(lines.size(), 4u);
    EXPECT_TRUE(lines[1].starts_with("# System::loadBankFile, /xxx")) << lines[1];
    EXPECT_TRUE(lines[3].starts_with("Playback::loadBankFinished")) << lines[3];

    // The disk is full.
    EXPECT_EQ(runtime->startCommandCapture("/dev/full", ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
    runtime.renderBlocks(1);
    EXPECT_EQ(runtime->stopCommandCapture(), ZIRK_ERR_FILE_LOAD);
}

TEST_F(Capture, ContinuesWhenASecondStartIsRefused)
{
    EXPECT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    EXPECT_EQ(runtime->startCommandCapture("/no/such/folder/x", 0), ZIRK_ERR_FILE_LOAD);
    EXPECT_EQ(runtime->startCommandCapture(nullptr, 0), ZIRK_ERR_BAD_ARGUMENT);
    startCapture(ZIRK_QUORIN_CAPTURE_FLUSH | ZIRK_QUORIN_CAPTURE_NO_INITIAL_STATE);
    EXPECT_EQ(readLines(kCapturePath).size(), 13u); // with this flag, each line is written to the file immediately
    EXPECT_EQ(runtime->startCommandCapture(kCapturePath.c_str(), 0), ZIRK_ERR_BANK_LOADED);
    EXPECT_EQ(runtime->setNumListeners(2), ZIRK_OK);
    EXPECT_EQ(stopCapture().back(), "System::setNumListeners, 2");

    startCapture(); // is not stopped: the destructor of the runtime must end this capture
}

// A line feed in a name must not start another command.
TEST_F(Capture, KeepsEachCommandToOneLine)
{
    startCapture();
    EXPECT_EQ(runtime->unregisterPlugin("x\nSystem::unloadAll\r"), ZIRK_OK);
    EXPECT_EQ(stopCapture().back(), "System::unregisterPlugin, x System::unloadAll ");
}
