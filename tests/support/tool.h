// Simulates a profiler: connects to a running game, and exchanges packets with it.
//
//     OfflineEngine engine(setupWithProfiler());
//     Tool tool(engine.system());
//     tool.subscribe(9);                            // statistics of the engine
//     EXPECT_EQ(tool.next(9).at<int16_t>(34), 32);  // channels
#pragma once
#include "support/offline_engine.h"

#include <cstring>
#include <deque>
#include <functional>
#include <string>

// A packet with its header of 12 bytes: size of the packet (4), time in ms (4), type, subtype, version and flags.
struct ToolPacket
{
    std::string bytes; // empty if no packet has arrived

    uint8_t type() const { return at<uint8_t>(8); }
    uint8_t subtype() const { return at<uint8_t>(9); }
    uint8_t version() const { return at<uint8_t>(10); }
    // Reads a value at an offset in bytes from the start of the header.
    template <class T> T at(size_t offset) const
    {
        T value = {};
        if (offset + sizeof value <= bytes.size())
            memcpy(&value, bytes.data() + offset, sizeof value);
        return value;
    }
};

// Joins the bytes of numbers and texts. Texts have no terminating zero.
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

// Returns a TCP port on which nobody listens.
int freePort();
// Returns settings for an engine to which tools can connect, on a free port.
EngineSetup setupWithProfiler(ZIRK_INITFLAGS flags = 0);

// The connection of a simulated profiler to a game.
class Tool
{
public:
    // While the tool waits, it calls `update`, so that the game keeps running.
    Tool(int port, std::function<void()> update);
    explicit Tool(ZIRK::System *system); // connects to this engine, and updates it while the tool waits
    ~Tool() { disconnect(); }
    Tool(const Tool &) = delete;

    // Asks the game to send packets of this kind from now on, at most one in each interval. Subtype 255 means all
    // subtypes. The default interval puts no limit on the number of packets.
    void subscribe(uint8_t type, uint8_t subtype = 255, uint32_t intervalMs = 0xFFFFFFFF);
    void send(uint8_t type, uint8_t subtype, const std::string &payload = "", uint8_t version = 0);
    void sendBytes(const std::string &bytes);
    // Waits for a packet of this kind and returns it. Packets of other kinds are kept. The test fails if no packet
    // comes.
    ToolPacket next(uint8_t type, uint8_t subtype = 255);
    // Returns whether a packet of this kind has already arrived.
    bool has(uint8_t type, uint8_t subtype = 255);
    void dropAll(); // discards all packets that have arrived
    // Waits until the game has closed the connection.
    bool waitUntilCutOff();
    void disconnect();

private:
    // Returns the first packet of this kind that has arrived, or the end of mPackets.
    std::deque<ToolPacket>::iterator findPacket(uint8_t type, uint8_t subtype);
    // Adds all packets that have arrived to mPackets.
    void receive();

    const std::function<void()> mUpdate;
    int mSocket = -1;
    bool mIsClosedByGame = false;
    std::string mPartialPacket;      // bytes of a packet that is not complete yet
    std::deque<ToolPacket> mPackets; // packets that the test has not read yet
};
