// The connection to profiling tools: which tool gets which packets and when, and that no tool can block the game.
#include "profile/profile_client.h"
#include "support/log_capture.h"
#include "support/tool.h"
#include "support/wait_until.h"
#include "system/systemi.h"

#include <gtest/gtest.h>

namespace
{
// A module that sends the packets in `outgoing`, and collects those that it receives in `incoming`. Each packet has a
// header of 12 bytes, with its subtype in byte 9, and then the payload.
struct MessageModule final : ProfileModule
{
    static constexpr uint8_t kType = ZIRK_PROFILE_DATATYPE_GROUPS;

    uint8_t getDataType() const override { return kType; }
    ProfileDataType getPendingDataType() override
    {
        return outgoing.empty() ? ProfileDataType{} : ProfileDataType{kType, uint8_t(outgoing.front()[9])};
    }
    bool hasQueue() const override { return true; }
    ZIRK_RESULT writePackets(ProfilePacketWriter &writer) override
    {
        if (failure != ZIRK_OK)
            return failure;
        const ZIRK_RESULT result =
            writer.writePacket(reinterpret_cast<const ProfilePacketHeader *>(outgoing.front().data()));
        if (result == ZIRK_OK)
            outgoing.pop_front();
        return result;
    }
    ZIRK_RESULT readPacket(const ProfilePacketHeader *packet, ProfileClient *) override
    {
        incoming.emplace_back(reinterpret_cast<const char *>(packet), packet->size);
        return ZIRK_OK;
    }
    ZIRK_RESULT clientConnected(ProfileClient *) override { return ++clientCount, ZIRK_OK; }
    ZIRK_RESULT clientDisconnected(ProfileClient *) override
    {
        clientCount -= failure == ZIRK_OK;
        return failure;
    }

    void queuePacket(uint8_t subtype, const std::string &payload)
    {
        // The fields of ProfilePacketHeader come first: size, timestamp, type, subtype, version and flags.
        outgoing.push_back(
            bytesOf(uint32_t(12 + payload.size()), uint32_t(0), kType, subtype, uint8_t(0), uint8_t(0), payload));
    }

    std::deque<std::string> outgoing;
    std::deque<std::string> incoming;
    int clientCount = 0;
    ZIRK_RESULT failure = ZIRK_OK; // what writePackets and clientDisconnected return instead of doing their work
};

// The game's end of the connection. MessageModule is its only module.
struct GameLink
{
    explicit GameLink(int port = freePort()) : port(port)
    {
        EXPECT_EQ(Profile::create(&profile, true, uint16_t(port)), ZIRK_OK);
        EXPECT_EQ(profile->registerModule(&messages), ZIRK_OK);
    }
    ~GameLink() { close(); }
    void close()
    {
        if (!profile)
            return;
        EXPECT_EQ(std::exchange(profile, nullptr)->release(), ZIRK_OK);
    }

    std::function<void()> update = [this] { profile->update(); };
    const int port;
    MessageModule messages;
    Profile *profile = nullptr;
};
} // namespace

TEST(ProfileLink, SendsRequestedPacketsBothWays)
{
    GameLink link;
    MessageModule &messages = link.messages;
    Tool tool(link.port, link.update);
    tool.subscribe(MessageModule::kType, 3);
    messages.queuePacket(3, "from the game");
    EXPECT_EQ(tool.next(MessageModule::kType, 3).bytes.substr(12), "from the game");

    tool.send(MessageModule::kType, 4, "nobody has asked for this subtype");
    tool.send(MessageModule::kType, 3, "from the tool");
    EXPECT_TRUE(waitUntil([&] { return link.update(), !messages.incoming.empty(); }));
    EXPECT_EQ(messages.incoming.front().substr(12), "from the tool");

    EXPECT_EQ(messages.clientCount, 1);
    tool.disconnect();
    EXPECT_TRUE(waitUntil([&] { return link.update(), messages.clientCount == 0; }));
}

TEST(ProfileLink, DisconnectsAToolThatSendsInvalidPackets)
{
    const auto header = [](uint32_t size, uint8_t type, uint8_t flags = 0)
    { return bytesOf(size, uint32_t(0), type, uint8_t(0), uint8_t(0), flags); };
    // Each request consists of a type, a subtype and an interval.
    std::string manyRequests;
    for (int i = 0; i < 33; ++i)
        manyRequests += header(18, 0) + bytesOf(uint8_t(7), uint8_t(i), uint32_t(0));
    const std::pair<const char *, std::string> cases[] = {
        {"smaller than its header", header(11, 7)},
        {"larger than allowed", header(0x6400001, 7)},
        {"of an unknown type", header(12, 11)},
        {"with flags", header(12, 7, 1)},
        {"a request without its interval", header(17, 0) + "12345"},
        {"more requests than there is room for", manyRequests},
        {"a web browser", "GET / HTTP/1.1\r\n\r\n"},
    };
    GameLink link;
    for (const auto &[name, bytes] : cases)
    {
        Tool tool(link.port, link.update);
        tool.sendBytes(bytes);
        EXPECT_TRUE(tool.waitUntilCutOff()) << name;
    }
}

TEST(ProfileLink, AToolThatStopsSendingOrReadingDoesNotBlockTheGame)
{
    constexpr int kPackets = 100;
    constexpr size_t kPacketSize = 100'000;
    GameLink link;
    Tool silentTool(link.port, link.update), deafTool(link.port, link.update), idleTool(link.port, link.update);
    silentTool.subscribe(MessageModule::kType, 1);
    // The game gets this packet after the request. So when the packet has arrived, the game also knows the request.
    silentTool.send(MessageModule::kType, 1, "arrives");
    EXPECT_TRUE(waitUntil([&] { return link.update(), !link.messages.incoming.empty(); }));
    const int memoryBefore = memoryInUse();
    // The header of a packet of 100 MB, whose payload never comes. The game must not allocate memory for the payload
    // yet.
    silentTool.sendBytes(
        bytesOf(uint32_t(100'000'000), uint32_t(0), MessageModule::kType, uint8_t(1), uint8_t(0), uint8_t(0)));

    deafTool.subscribe(MessageModule::kType, 2);
    for (int i = 0; i < kPackets; ++i)
        link.messages.queuePacket(2, std::string(kPacketSize, char(i)));
    idleTool.subscribe(MessageModule::kType, 3);
    // The game's packets fill the buffers of the operating system. When these buffers are full, the game can send no
    // more packets.
    const auto areBuffersFull = [&]
    {
        const size_t unsentPackets = link.messages.outgoing.size();
        for (int i = 0; i < 100; ++i)
        {
            link.update();
            ZIRK_OS_Time_Sleep(1);
        }
        return unsentPackets < kPackets && unsentPackets == link.messages.outgoing.size();
    };
    EXPECT_TRUE(waitUntil(areBuffersFull));
    EXPECT_GT(link.messages.outgoing.size(), 0u);
    EXPECT_LT(memoryInUse() - memoryBefore, 1'000'000);

    for (int i = 0; i < kPackets; ++i)
        EXPECT_EQ(deafTool.next(MessageModule::kType, 2).bytes.substr(12), std::string(kPacketSize, char(i)));
}

TEST(ProfileLink, SendsPacketsNoMoreOftenThanEachToolWants)
{
    GameLink link;
    // Both tools want the same packets, but one of them wants only one packet per hour. Until this tool disconnects,
    // the second packet has to wait.
    Tool hourlyTool(link.port, link.update), unlimitedTool(link.port, link.update);
    hourlyTool.subscribe(MessageModule::kType, 1, 3'600'000);
    hourlyTool.subscribe(MessageModule::kType, 1, 0); // ignored, because the tool has already requested this subtype
    unlimitedTool.subscribe(MessageModule::kType);    // without a limit
    for (Tool *tool : {&hourlyTool, &unlimitedTool})
    {
        link.messages.incoming.clear();
        tool->send(MessageModule::kType, 1, "arrives after the requests");
        EXPECT_TRUE(waitUntil([&] { return link.update(), !link.messages.incoming.empty(); }));
    }
    link.messages.queuePacket(1, "first");
    link.messages.queuePacket(1, "second");
    EXPECT_EQ(hourlyTool.next(MessageModule::kType, 1).bytes.substr(12), "first");
    EXPECT_EQ(unlimitedTool.next(MessageModule::kType, 1).bytes.substr(12), "first");
    EXPECT_FALSE(unlimitedTool.has(MessageModule::kType, 1));
    EXPECT_EQ(link.messages.outgoing.size(), 1u);
    hourlyTool.disconnect();
    EXPECT_EQ(unlimitedTool.next(MessageModule::kType, 1).bytes.substr(12), "second");
}

TEST(ProfileLink, AFailureOfAModuleEndsTheUpdateOfTheEngine)
{
    MessageModule messages;
    OfflineEngine engine(setupWithProfiler());
    SystemI *implementation = nullptr;
    ASSERT_EQ(SystemI::validate(engine.system(), &implementation, nullptr), ZIRK_OK);
    ASSERT_EQ(implementation->mProfile->registerModule(&messages), ZIRK_OK);
    Tool tool(engine.system());
    tool.subscribe(MessageModule::kType);
    messages.queuePacket(1, "sent after the failure");
    const auto hasFailed = [&] { return engine->update() == ZIRK_ERR_PLUGIN_OTHER; };
    messages.failure = ZIRK_ERR_PLUGIN_OTHER;
    EXPECT_TRUE(waitUntil(hasFailed));
    messages.failure = ZIRK_OK;
    EXPECT_EQ(tool.next(MessageModule::kType).bytes.substr(12), "sent after the failure");
    tool.disconnect();
    messages.failure = ZIRK_ERR_PLUGIN_OTHER;
    EXPECT_TRUE(waitUntil(hasFailed));
    messages.failure = ZIRK_OK;
    EXPECT_TRUE(waitUntil([&] { return engine->update(), messages.clientCount == 0; }));
}

TEST(ProfileLink, ListensWhenThePortIsFreeAgain)
{
    LogCapture log;
    GameLink firstGame;
    firstGame.update();
    GameLink secondGame(firstGame.port);
    secondGame.update();
    EXPECT_TRUE(log.contains("port " + std::to_string(firstGame.port) + " is currently in use"));
    firstGame.close();
    Tool tool(secondGame.port, secondGame.update);
    tool.subscribe(MessageModule::kType);
    secondGame.messages.queuePacket(0, "here");
    EXPECT_EQ(tool.next(MessageModule::kType).bytes.substr(12), "here");
}

TEST(ProfileLink, ConnectsTwoGames)
{
    GameLink server;
    server.update();
    Profile *client = nullptr;
    ASSERT_EQ(Profile::create(&client, false, 0), ZIRK_OK);
    MessageModule clientMessages;
    EXPECT_EQ(client->registerModule(&clientMessages), ZIRK_OK);
    // The server only listens, so it can't connect to another game.
    EXPECT_EQ(server.profile->connect(uint16_t(server.port), "127.0.0.1", 1000), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(client->connect(uint16_t(freePort()), "127.0.0.1", 1000), ZIRK_ERR_NET_NO_CONNECTION);
    EXPECT_EQ(client->connect(uint16_t(server.port), "127.0.0.1", 1000), ZIRK_OK);
    EXPECT_EQ(clientMessages.clientCount, 1);
    server.close();
    EXPECT_TRUE(waitUntil([&] { return client->update(), clientMessages.clientCount == 0; }));
    EXPECT_EQ(client->release(), ZIRK_OK);
}
