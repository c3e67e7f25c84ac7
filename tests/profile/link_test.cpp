// The link itself: who gets what and when, and that no tool can hold up the game.
#include "profile/profile_client.h"
#include "support/happens.h"
#include "support/tool.h"

#include <gtest/gtest.h>

namespace
{
// Sends what a test gives it, and keeps what comes.
struct Messages final : ProfileModule
{
    static constexpr uint8_t kType = ZIRK_PROFILE_DATATYPE_GROUPS;

    uint8_t getDataType() const override { return kType; }
    ProfileDataType getPendingDataType() override
    {
        return outgoing.empty() ? ProfileDataType{} : ProfileDataType{kType, uint8_t(outgoing.front()[9])};
    }
    ZIRK_RESULT writePackets(ProfilePacketWriter &writer) override
    {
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
    ZIRK_RESULT clientConnected(ProfileClient *) override { return ++clients, ZIRK_OK; }
    ZIRK_RESULT clientDisconnected(ProfileClient *) override { return --clients, ZIRK_OK; }

    void put(uint8_t subtype, const std::string &payload)
    {
        outgoing.push_back(
            bytesOf(uint32_t(12 + payload.size()), uint32_t(0), kType, subtype, uint8_t(0), uint8_t(0), payload));
    }

    std::deque<std::string> outgoing;
    std::deque<std::string> incoming;
    int clients = 0;
};

struct Link
{
    Link()
    {
        EXPECT_EQ(Profile::create(&profile, true, uint16_t(port)), ZIRK_OK);
        EXPECT_EQ(profile->registerModule(&messages), ZIRK_OK);
    }
    ~Link() { EXPECT_EQ(profile->release(), ZIRK_OK); }

    std::function<void()> update = [this] { profile->update(); };
    const int port = freePort();
    Messages messages;
    Profile *profile = nullptr;
};
} // namespace

TEST(ProfileLink, CarriesWhatAToolAsksForBothWays)
{
    Link link;
    Messages &messages = link.messages;
    Tool tool(link.port, link.update);
    tool.ask(Messages::kType, 3);
    messages.put(3, "from the game");
    EXPECT_EQ(tool.next(Messages::kType, 3).bytes.substr(12), "from the game");

    tool.send(Messages::kType, 4, "nobody has asked for such");
    tool.send(Messages::kType, 3, "from the tool");
    EXPECT_TRUE(happens([&] { return link.update(), !messages.incoming.empty(); }));
    EXPECT_EQ(messages.incoming.front().substr(12), "from the tool");

    EXPECT_EQ(messages.clients, 1);
    tool.disconnect();
    EXPECT_TRUE(happens([&] { return link.update(), messages.clients == 0; }));
}
