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
constexpr uint32_t kEvent = 100, kSpectrum = 200, kLoudness = 201; // model numbers of an event and of its effects

EventBank makeBankWithTone()
{
    EventBank bank;
    EventItem event{kEvent};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4'800'000)), event), 0, 4'800'000}};
    event.effects = {bank.effect(29, {}, {.number = kSpectrum}), bank.effect(30, {}, {.number = kLoudness})};
    bank.add(event);
    return bank;
}

// Connects to a game again and again, and sends random messages.
class RandomTool
{
public:
    // `bankPath` is a file with the bank that the game has loaded.
    RandomTool(int port, unsigned seed, const std::string &bankPath) : mPort(port), mRandom(seed), mBankPath(bankPath)
    {
    }

    void run(const std::atomic<bool> &isOver)
    {
        while (!isOver)
        {
            const int socket = connect();
            for (int messagesLeft = randomBelow(200); messagesLeft > 0 && !isOver; --messagesLeft)
                sendRandomMessage(socket);
            close(socket);
        }
    }

private:
    unsigned randomBelow(unsigned end) { return unsigned(mRandom() % end); }
    std::string randomBytes(size_t count)
    {
        std::string all(count, 0);
        for (char &byte : all)
            byte = char(mRandom());
        return all;
    }
    // Returns a random number, usually a small one, because a message with small numbers is more often valid.
    uint32_t randomNumber()
    {
        constexpr uint32_t kEdges[] = {0, 1, 12, 0x8000, 0x10000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
        return randomBelow(3)   ? randomBelow(8)
               : randomBelow(2) ? kEdges[randomBelow(std::size(kEdges))]
                                : uint32_t(mRandom());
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

    void sendRandomMessage(int socket)
    {
        std::string out;
        switch (randomBelow(10))
        {
        case 0:
            usleep(randomBelow(2000));
            return;
        case 1:
        case 2:
        {
            char in[65536];
            recv(socket, in, sizeof in, MSG_DONTWAIT);
            return;
        }
        case 3: // requests packets of a random type
            out = makeMessage(
                0, 0,
                bytesOf(uint8_t(randomBelow(12)), uint8_t(randomBelow(3) ? 255 : randomBelow(8)), randomNumber()));
            break;
        case 4: // switches a kind of monitoring packets on or off
            out = makeMessage(8, 0, bytesOf(randomBelow(10) ? 0 : randomNumber(), randomNumber(), randomNumber()));
            break;
        case 5: // opens, reads or closes a remote file
            if (randomBelow(2))
                out = makeMessage(10, 0, bytesOf(randomNumber(), 0u, randomPath()));
            else
            {
                constexpr size_t kNumberCounts[] = {3, 3, 5, 1}; // how many numbers each subtype of message has
                const unsigned subtype = randomBelow(4);
                const std::string numbers =
                    bytesOf(randomNumber(), randomNumber(), randomNumber(), randomNumber(), randomNumber());
                out = makeMessage(10, uint8_t(1 + subtype), numbers.substr(0, kNumberCounts[subtype] * 4));
            }
            break;
        case 6: // asks the game to append delays to the names of units, or levels to those of groups
            out = makeMessage(randomBelow(2) ? 1 : 7, uint8_t(randomBelow(2) ? 1 : 4),
                              randomBelow(2) ? "Show Delays" : "Show Audibility");
            break;
        case 7: // sends random bytes, usually with a valid header
            out = makeMessage(uint8_t(randomBelow(12)), uint8_t(randomBelow(8)), randomBytes(randomBelow(100)));
            if (!randomBelow(10))
                out = randomBytes(randomBelow(40));
            break;
        case 8: // introduces itself as an authoring tool
            out =
                makeMessage(0, 0, bytesOf(uint8_t(6), uint8_t(255), 0xFFFFFFFFu)) +
                makeMessage(6, 1, bytesOf(3u, 2u, uint8_t(!randomBelow(8)), 0x00020312u, id(randomBelow(4)), id(0)), 3);
            break;
        case 9: // selects an effect, or sends the path of a changed bank
            if (randomBelow(2))
                out =
                    makeMessage(6, 2, bytesOf(2u, id(randomBelow(2) ? kSpectrum : kLoudness), uint8_t(randomBelow(2))));
            else
            {
                const std::string file = randomBelow(3) ? mBankPath : randomPath().c_str();
                out = makeMessage(6, 2, bytesOf(1u, uint16_t(file.size()), file));
            }
        }
        if (!randomBelow(100))
            out.resize(out.size() / 2);
        send(socket, out.data(), out.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    }

    std::string randomPath()
    {
        constexpr const char *kPaths[] = {"/proc/self/exe", "/dev/zero", "/tmp", "/etc/passwd", ""};
        std::string path = randomBelow(8) ? kPaths[randomBelow(std::size(kPaths))] : randomBytes(255);
        path.resize(256);
        return path;
    }
    // Adds a header to the payload. The size in the header is sometimes wrong.
    std::string makeMessage(uint8_t type, uint8_t subtype, const std::string &payload, uint8_t version = 0)
    {
        const uint32_t size = randomBelow(50) ? uint32_t(12 + payload.size()) : randomNumber();
        constexpr uint8_t kVersions[] = {0, 3, 6};
        version = version ? version : type == 8 ? 3 : type == 1 ? 6 : kVersions[randomBelow(3)];
        return bytesOf(size, 0u, type, subtype, version, uint8_t(0), payload);
    }

    const int mPort;
    std::mt19937 mRandom;
    const std::string mBankPath;
};
} // namespace

TEST(RandomTools, DoNotChangeTheOutput)
{
    constexpr int kTools = 4;
    const std::string bankPath = testing::TempDir() + "tone.bank";
    std::ofstream(bankPath, std::ios::binary) << makeBankWithTone().bytes();
    for (const int seed : Seeds(2))
    {
        const EngineSetup setup = setupWithProfiler();
        EventRuntime runtime(ZIRK_QUORIN_INIT_LIVE_UPDATE | ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE |
                                 ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                             setup);
        runtime.load(makeBankWithTone());
        ZIRK::Quorin::EventInstance *instance = runtime.create(kEvent);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const float level = runtime.renderBlocks(10).left().back();
        EXPECT_GT(level, 0);

        std::atomic<bool> isOver = false;
        std::vector<std::thread> tools;
        for (int i = 0; i < kTools; ++i)
            tools.emplace_back([&, i]
                               { RandomTool(setup.profilePort, unsigned(seed * kTools + i), bankPath).run(isOver); });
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
