// Several tools connect and disconnect while an event plays. They send random messages, stop in the middle of a
// message, and do not read what they receive. The output must be the same as without tools.
#include "support/event_runtime.h"
#include "support/stress.h"
#include "support/tool.h"

#include <arpa/inet.h>
#include <fstream>
#include <random>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace
{
constexpr uint32_t kEvent = 100, kSpectrum = 200, kLoudness = 201;

EventBank tone()
{
    EventBank bank;
    EventItem event{kEvent};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4'800'000)), event), 0, 4'800'000}};
    event.effects = {bank.effect(29, {}, {.number = kSpectrum}), bank.effect(30, {}, {.number = kLoudness})};
    bank.add(event);
    return bank;
}

class RandomTool
{
public:
    // `bank` is the path of the bank that the game has loaded.
    RandomTool(int port, unsigned seed, const std::string &bank) : mPort(port), mRandom(seed), mBank(bank) {}

    void run(const std::atomic<bool> &isOver)
    {
        while (!isOver)
        {
            const int socket = connect();
            for (int left = below(200); left > 0 && !isOver; --left)
                sendSomething(socket);
            close(socket);
        }
    }

private:
    unsigned below(unsigned end) { return unsigned(mRandom() % end); }
    std::string bytes(size_t count)
    {
        std::string all(count, 0);
        for (char &byte : all)
            byte = char(mRandom());
        return all;
    }
    // Prefers small numbers: messages with them are more often valid.
    uint32_t number()
    {
        constexpr uint32_t kEdges[] = {0, 1, 12, 0x8000, 0x10000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
        return below(3) ? below(8) : below(2) ? kEdges[below(std::size(kEdges))] : uint32_t(mRandom());
    }

    // Returns a socket, which is not connected if the game has refused the tool.
    int connect() const
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(mPort));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const int tool = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (::connect(tool, reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0)
            usleep(1000);
        return tool;
    }

    void sendSomething(int socket)
    {
        std::string out;
        switch (below(10))
        {
        case 0:
            usleep(below(2000));
            return;
        case 1:
        case 2:
        {
            char in[65536];
            recv(socket, in, sizeof in, MSG_DONTWAIT);
            return;
        }
        case 3:
            out = message(0, 0, bytesOf(uint8_t(below(12)), uint8_t(below(3) ? 255 : below(8)), number()));
            break;
        case 4:
            out = message(8, 0, bytesOf(below(10) ? 0 : number(), number(), number()));
            break;
        case 5: // files
            if (below(2))
                out = message(10, 0, bytesOf(number(), 0u, path()));
            else
            {
                constexpr size_t kNumbers[] = {3, 3, 5, 1};
                const unsigned subtype = below(4);
                const std::string numbers = bytesOf(number(), number(), number(), number(), number());
                out = message(10, uint8_t(1 + subtype), numbers.substr(0, kNumbers[subtype] * 4));
            }
            break;
        case 6: // names, display modes
            out = message(below(2) ? 1 : 7, uint8_t(below(2) ? 1 : 4), below(2) ? "Show Delays" : "Show Audibility");
            break;
        case 7:
            out = message(uint8_t(below(12)), uint8_t(below(8)), bytes(below(100)));
            if (!below(10))
                out = bytes(below(40));
            break;
        case 8: // introduces itself as an authoring tool
            out = message(0, 0, bytesOf(uint8_t(6), uint8_t(255), 0xFFFFFFFFu)) +
                  message(6, 1, bytesOf(3u, 2u, uint8_t(!below(8)), 0x00020312u, id(below(4)), id(0)), 3);
            break;
        case 9: // sends a live update
            if (below(2))
                out = message(6, 2, bytesOf(2u, id(below(2) ? kSpectrum : kLoudness), uint8_t(below(2))));
            else
            {
                const std::string file = below(3) ? mBank : path().c_str();
                out = message(6, 2, bytesOf(1u, uint16_t(file.size()), file));
            }
        }
        if (!below(100))
            out.resize(out.size() / 2);
        send(socket, out.data(), out.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    }

    std::string path()
    {
        constexpr const char *kPaths[] = {"/proc/self/exe", "/dev/zero", "/tmp", "/etc/passwd", ""};
        std::string path = below(8) ? kPaths[below(std::size(kPaths))] : bytes(255);
        path.resize(256);
        return path;
    }
    std::string message(uint8_t type, uint8_t subtype, const std::string &payload, uint8_t version = 0)
    {
        const uint32_t size = below(50) ? uint32_t(12 + payload.size()) : number();
        constexpr uint8_t kVersions[] = {0, 3, 6};
        version = version ? version : type == 8 ? 3 : type == 1 ? 6 : kVersions[below(3)];
        return bytesOf(size, 0u, type, subtype, version, uint8_t(0), payload);
    }

    const int mPort;
    std::mt19937 mRandom;
    const std::string mBank;
};
} // namespace

TEST(RandomTools, DoNotChangeTheOutput)
{
    constexpr int kTools = 4;
    const std::string file = testing::TempDir() + "tone.bank";
    std::ofstream(file, std::ios::binary) << tone().bytes();
    for (const int seed : Seeds(2))
    {
        const EngineSetup setup = setupWithProfiler();
        EventRuntime runtime(ZIRK_QUORIN_INIT_LIVE_UPDATE | ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE |
                                 ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                             setup);
        runtime.load(tone());
        ZIRK::Quorin::EventInstance *instance = runtime.create(kEvent);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const float level = runtime.renderBlocks(10).left().back();
        EXPECT_GT(level, 0);

        std::atomic<bool> isOver = false;
        std::vector<std::thread> tools;
        for (int i = 0; i < kTools; ++i)
            tools.emplace_back([&, i]
                               { RandomTool(setup.profilePort, unsigned(seed * kTools + i), file).run(isOver); });
        for (int i = 0; i < 50; ++i)
        {
            const Samples heard = runtime.renderBlocks(5).left();
            const auto [lowest, highest] = std::minmax_element(heard.begin(), heard.end());
            EXPECT_LT(std::max(*highest - level, level - *lowest), 1e-6f) << "seed " << seed;
            usleep(500);
        }
        isOver = true;
        for (std::thread &tool : tools)
            tool.join();
    }
}
