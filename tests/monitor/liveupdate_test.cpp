// Live update from the side of the authoring tool: the tool connects to a game, and changes a bank while the game plays
// an event of this bank.
#include "support/event_runtime.h"
#include "support/log_capture.h"
#include "support/tool.h"
#include "support/wait_until.h"

#include <cmath>
#include <fstream>
#include <gtest/gtest.h>

namespace
{
constexpr uint8_t kLiveUpdate = 6;                                // type of the packets
constexpr uint8_t kIntroduction = 1, kCommand = 2, kFromGame = 3; // their subtypes
constexpr uint32_t kVersion = 0x00020312;                         // ZIRK_VERSION of the game and of the tool

// Makes a bank with an event that plays a tone at this volume. The bank also contains a hash of the event.
EventBank bankWithTone(float decibels)
{
    EventBank bank;
    EventItem event{.number = 100, .trackVolume = decibels};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1}), 0, 480000}};
    bank.add(event);
    bank.flags = BankBytes::kHasHashes;
    bank.hashes = array({::bytes(id(100), 0xABCDu)});
    return bank;
}

int gConnectedTools = 0;
ZIRK_RESULT countConnectedTools(ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE type, void *, void *)
{
    gConnectedTools += type == ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLCONNECTED ? 1 : -1;
    return ZIRK_OK;
}

// A game that accepts an authoring tool, and plays an event.
struct Game
{
    Game()
    {
        gConnectedTools = 0;
        EXPECT_EQ(runtime->setCallback(countConnectedTools, ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLCONNECTED |
                                                                ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLDISCONNECTED),
                  ZIRK_OK);
        runtime.load(bankWithTone(0));
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    }
    float level() { return std::fabs(runtime.renderBlocks(1).left().back()); }

    const EngineSetup setup = {.profilePort = freePort()};
    EventRuntime runtime{
        ZIRK_QUORIN_INIT_LIVE_UPDATE | ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, setup};
    const std::function<void()> update = [this] { runtime.renderBlocks(1); };
};

// Makes the packet in which a tool sends its version, and the ID of its project's master bus. The game compares these
// two values with its own version and master bus.
std::string makeIntroduction(uint32_t version, uint32_t masterBus)
{
    return bytesOf(3u, 2u, uint8_t(0), version, id(masterBus), id(0));
}

void sendIntroduction(Tool &tool, uint32_t masterBus = EventBank::kMasterBus)
{
    tool.subscribe(kLiveUpdate);
    tool.send(kLiveUpdate, kIntroduction, makeIntroduction(kVersion, masterBus), 3);
}

// Writes the bank to a file, and sends the path of this file to the game.
void sendBank(Tool &tool, const EventBank &bank)
{
    const std::string path = testing::TempDir() + "pushed.bank";
    std::ofstream(path, std::ios::binary) << bank.bytes();
    tool.send(kLiveUpdate, kCommand, bytesOf(1u, uint16_t(path.size()), path));
}
} // namespace

TEST(LiveUpdateLink, AToolChangesAnEventWhileItPlays)
{
    LogCapture log;
    Game game;
    Tool tool(game.setup.profilePort, game.update);
    sendIntroduction(tool);
    const ToolPacket answer = tool.next(kLiveUpdate, kIntroduction);
    EXPECT_EQ(answer.bytes.size(), 57u);
    EXPECT_EQ(answer.version(), 3);
    EXPECT_EQ(answer.at<uint32_t>(12), 3u); // number of commands that the game knows
    EXPECT_EQ(answer.at<uint32_t>(16), 2u); // speaker mode: stereo
    EXPECT_EQ(answer.at<uint8_t>(20), 0);   // 0: accepted
    EXPECT_EQ(answer.at<uint32_t>(21), kVersion);
    EXPECT_EQ(answer.at<uint32_t>(25), EventBank::kMasterBus);
    // The game sends hashes of the models in its banks. From these hashes, the tool knows which models it must send.
    const ToolPacket hashes = tool.next(kLiveUpdate, kFromGame);
    EXPECT_EQ(hashes.bytes.substr(12), bytesOf(0u, id(0), 1u, id(100), 0xABCDu));
    EXPECT_EQ(gConnectedTools, 1);
    EXPECT_TRUE(log.contains("connected, entering connected state"));

    const float levelBefore = game.level();
    sendBank(tool, bankWithTone(-6.0206f));
    EXPECT_TRUE(waitUntil([&] { return std::fabs(game.level() - levelBefore / 2) < 1e-4f; }));
    tool.disconnect();
    EXPECT_TRUE(waitUntil([&] { return game.update(), gConnectedTools == 0; }));
    EXPECT_TRUE(log.contains("Reset connection (reason Disconnected)"));
    EXPECT_NEAR(game.level(), levelBefore / 2, 1e-4f); // the change remains after the tool has disconnected
}

// A tool may send the same change many times between two updates of the game.
TEST(LiveUpdateLink, AChangeSentManyTimesIsLoadedOnce)
{
    Game game;
    Tool tool(game.setup.profilePort, game.update);
    sendIntroduction(tool);
    tool.next(kLiveUpdate, kFromGame);
    LogCapture log;
    const float levelBefore = game.level();
    for (int i = 0; i < 200; ++i)
        sendBank(tool, bankWithTone(-6.0206f));
    EXPECT_TRUE(waitUntil([&] { return std::fabs(game.level() - levelBefore / 2) < 1e-4f; }));
    const std::string text = log.text();
    int loads = 0;
    for (size_t at = 0; (at = text.find("Received live update bank path", at)) != std::string::npos; ++at)
        ++loads;
    EXPECT_LT(loads, 20);
}

TEST(LiveUpdateLink, IgnoresChangesFromToolsWithAnotherVersionOrGameAndFromASecondTool)
{
    Game game;
    Tool firstTool(game.setup.profilePort, game.update), secondTool(game.setup.profilePort, game.update);
    firstTool.subscribe(kLiveUpdate);
    firstTool.send(kLiveUpdate, kIntroduction, makeIntroduction(0x00020200, EventBank::kMasterBus), 3);
    // The byte at 20 is 1 if the game refuses the tool.
    EXPECT_EQ(firstTool.next(kLiveUpdate, kIntroduction).at<uint8_t>(20), 1);
    sendIntroduction(firstTool, 77); // 77: another master bus; the game accepts the tool, but ignores its changes
    EXPECT_EQ(firstTool.next(kLiveUpdate, kIntroduction).at<uint8_t>(20), 0);
    sendIntroduction(secondTool); // refused, because a game accepts only one tool at a time
    EXPECT_EQ(secondTool.next(kLiveUpdate, kIntroduction).at<uint8_t>(20), 1);

    const float levelBefore = game.level();
    sendBank(firstTool, bankWithTone(-6.0206f));
    sendBank(secondTool, bankWithTone(-6.0206f));
    for (int i = 0; i < 50; ++i)
        EXPECT_NEAR(game.level(), levelBefore, 1e-4f);
    EXPECT_FALSE(firstTool.has(kLiveUpdate, kFromGame));
}

TEST(LiveUpdateLink, AcceptsChangesUntilTheToolSendsThoseOfAnotherGame)
{
    Game game;
    Tool tool(game.setup.profilePort, game.update);
    sendIntroduction(tool);
    tool.next(kLiveUpdate, kFromGame);
    EventBank change, lateChange;
    lateChange.section("late");
    const ZIRK_GUID vca = guid(change.vca("vca:/New")), lateVCA = guid(lateChange.vca("vca:/Late"));
    const auto hasVCA = [&](const ZIRK_GUID &id)
    {
        ZIRK::Quorin::VCA *found = nullptr;
        return game.update(), game.runtime->getVCAByID(&id, &found) == ZIRK_OK;
    };
    // The tool and the game stay in step while the bank with the master bus is unloaded.
    EXPECT_EQ(game.runtime->unloadAll(), ZIRK_OK);
    game.update();
    sendBank(tool, change);
    EXPECT_TRUE(waitUntil([&] { return hasVCA(vca); }));
    EXPECT_EQ(game.runtime->unloadAll(), ZIRK_OK);
    game.runtime.load(bankWithTone(0));
    EXPECT_TRUE(hasVCA(vca)); // a change lasts until the game ends

    EventBank otherGame;
    std::string &masterBus = otherGame.lists["MBSS"][0];
    masterBus.replace(masterBus.find(id(EventBank::kMasterBus)), id(0).size(), id(77));
    LogCapture log;
    sendBank(tool, otherGame);
    EXPECT_TRUE(waitUntil([&] { return game.update(), log.contains("does not match"); }));
    sendBank(tool, lateChange);
    for (int i = 0; i < 50; ++i)
        EXPECT_FALSE(hasVCA(lateVCA));
}

TEST(LiveUpdateLink, DisconnectsAToolThatSendsInvalidMessages)
{
    const std::string invalidCommands[] = {
        "",                                              // no command at all
        bytesOf(1u, uint16_t(40), "short"),              // a path that is longer than the message
        bytesOf(1u, uint16_t(2), "long"),                // a path that is shorter than the message
        bytesOf(1u, uint16_t(0xFFFF), uint16_t(0xFFFF)), // a path without an end
        bytesOf(2u, id(5)), // switches the levels of an effect, but does not say whether on or off
    };
    for (const std::string &payload : invalidCommands)
    {
        Game game; // Each case has a new game, because a game refuses a tool until the previous one has left.
        Tool tool(game.setup.profilePort, game.update);
        sendIntroduction(tool);
        tool.next(kLiveUpdate, kIntroduction);
        tool.send(kLiveUpdate, kCommand, payload);
        EXPECT_TRUE(tool.waitUntilCutOff());
        EXPECT_GT(game.level(), 0);
    }
}
