// A tool that connects to a running game and speaks the protocol of the profiler link from its own side.
//
//     OfflineEngine engine(withLink());
//     Tool tool(engine.system());
//     tool.ask(9);                                  // engine figures
//     EXPECT_EQ(tool.next(9).at<int16_t>(34), 32);  // channels
#pragma once
#include "support/offline_engine.h"

#include <cstring>
#include <deque>
#include <functional>
#include <string>

// Places count from the start of the header.
struct ToolPacket
{
    std::string bytes; // empty when none came

    uint8_t type() const { return at<uint8_t>(8); }
    uint8_t subtype() const { return at<uint8_t>(9); }
    uint8_t version() const { return at<uint8_t>(10); }
    template <class T> T at(size_t place) const
    {
        T value = {};
        if (place + sizeof value <= bytes.size())
            memcpy(&value, bytes.data() + place, sizeof value);
        return value;
    }
};

// The bytes of numbers one after the other, and of text without its end.
template <class... Values> std::string bytesOf(Values... values)
{
    std::string all;
    const auto add = [&](const auto &value)
    {
        if constexpr (std::is_convertible_v<decltype(value), std::string>)
            all += value;
        else
            all.append(reinterpret_cast<const char *>(&value), sizeof value);
    };
    (add(values), ...);
    return all;
}

int freePort();
// An engine with the link, on such a port.
EngineSetup withLink(ZIRK_INITFLAGS flags = 0);

class Tool
{
public:
    // The game goes on by `update` while the tool waits.
    Tool(int port, std::function<void()> update);
    explicit Tool(ZIRK::System *system);
    ~Tool() { disconnect(); }
    Tool(const Tool &) = delete;

    void ask(uint8_t type, uint8_t subtype = 255, uint32_t intervalMs = 0xFFFFFFFF);
    void send(uint8_t type, uint8_t subtype, const std::string &payload = "", uint8_t version = 0);
    void sendBytes(const std::string &bytes);
    // The next packet of this kind; what comes before it is kept. The test fails when none comes.
    ToolPacket next(uint8_t type, uint8_t subtype = 255);
    // Has one come by now?
    bool has(uint8_t type, uint8_t subtype = 255);
    void dropAll(); // that has come
    // Waits until the game has hung up.
    bool isCutOff();
    void disconnect();

private:
    std::deque<ToolPacket>::iterator find(uint8_t type, uint8_t subtype);
    void receive();

    const std::function<void()> mUpdate;
    int mSocket = -1;
    bool mIsCutOff = false;
    std::string mReceived; // of a packet that is not complete
    std::deque<ToolPacket> mPackets;
};
