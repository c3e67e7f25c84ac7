/*
 * Plays the part of a profiling tool that talks to the engine over a local TCP connection. Data is
 * sent and received without blocking, and mUpdate runs between attempts, so that an engine updated
 * from the same thread can do its share. receive() collects bytes in mPartialPacket and cuts
 * complete packets into mPackets, which the other methods search. Packets that a search doesn't
 * want stay queued for later calls.
 */
#include "support/tool.h"
#include "support/wait_until.h"

#include <algorithm>
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

// Returns the address of a port on this computer.
static sockaddr_in loopback(int port)
{
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

int freePort()
{
    const int unusedSocket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // Port 0 lets the system choose a free port, which getsockname() then reads back.
    sockaddr_in address = loopback(0);
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(unusedSocket, reinterpret_cast<sockaddr *>(&address), size), 0);
    EXPECT_EQ(getsockname(unusedSocket, reinterpret_cast<sockaddr *>(&address), &size), 0);
    close(unusedSocket);
    return ntohs(address.sin_port);
}

EngineSetup setupWithProfiler(ZIRK_INITFLAGS flags)
{
    EngineSetup setup;
    // Adds to the default flags instead of replacing them, so streams are still read from
    // update().
    setup.flags |= ZIRK_INIT_PROFILE_ENABLE | flags;
    setup.profilePort = freePort();
    return setup;
}

static int portOf(ZIRK::System *system)
{
    ZIRK_ADVANCEDSETTINGS settings = {};
    settings.cbSize = sizeof settings;
    EXPECT_EQ(system->getAdvancedSettings(&settings), ZIRK_OK);
    return settings.profilePort;
}

Tool::Tool(ZIRK::System *system) : Tool(portOf(system), [system] { system->update(); }) {}

Tool::Tool(int port, std::function<void()> update) : mUpdate(std::move(update))
{
    const sockaddr_in address = loopback(port);
    const auto isConnected = [&]
    {
        // Closes the socket of the previous attempt, including one that had connected to itself.
        // Each attempt starts with a new socket.
        disconnect();
        mUpdate();
        mSocket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in ownAddress = {};
        socklen_t size = sizeof ownAddress;
        return connect(mSocket, reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0 &&
               getsockname(mSocket, reinterpret_cast<sockaddr *>(&ownAddress), &size) == 0 &&
               ownAddress.sin_port !=
                   address.sin_port; // while nobody listens on the port, a socket may connect to itself
    };
    EXPECT_TRUE(waitUntil(isConnected));
}

void Tool::disconnect()
{
    if (mSocket >= 0)
        close(mSocket);
    // Marks the socket as closed, so that a second call does nothing.
    mSocket = -1;
}

void Tool::subscribe(uint8_t type, uint8_t subtype, uint32_t intervalMs)
{
    send(0, 0, bytesOf(type, subtype, intervalMs));
}

void Tool::send(uint8_t type, uint8_t subtype, const std::string &payload, uint8_t version)
{
    // The size includes the 12 bytes of the header: a payload of 6 bytes gives 18.
    sendBytes(bytesOf(uint32_t(12 + payload.size()), uint32_t(0), type, subtype, version, uint8_t(0), payload));
}

void Tool::sendBytes(const std::string &bytes)
{
    // `sent` lives in the lambda and carries the progress from one attempt to the next.
    const auto isSent = [&, sent = size_t(0)]() mutable
    {
        // MSG_NOSIGNAL turns a closed connection into an error, where a signal would end the test
        // program.
        const ssize_t count = ::send(mSocket, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count < 0 && errno != EAGAIN)
            return true; // the game has closed the connection
        // With EAGAIN, count is -1 and must not reduce the progress.
        sent += size_t(std::max(count, ssize_t(0)));
        if (sent < bytes.size())
            mUpdate();
        return sent == bytes.size();
    };
    EXPECT_TRUE(waitUntil(isSent));
}

void Tool::receive()
{
    char bytes[65536];
    // Reads until nothing is waiting (-1) or the other side has closed the connection (0).
    for (ssize_t count; !mIsClosedByGame && (count = recv(mSocket, bytes, sizeof bytes, MSG_DONTWAIT)) != -1;)
    {
        mIsClosedByGame = count == 0;
        mPartialPacket.append(bytes, size_t(count));
    }
    mIsClosedByGame |= errno == ECONNRESET; // errno still tells why recv() has failed
    // An incomplete packet leaves the loop by `break`, which skips the erase, so its bytes wait
    // for the rest. With 30 bytes and a first size of 18, one packet is cut off and 12 bytes
    // remain.
    for (uint32_t size; mPartialPacket.size() >= 12; mPartialPacket.erase(0, size))
    {
        memcpy(&size, mPartialPacket.data(), sizeof size);
        // A size of 0 would erase nothing and repeat the loop forever. The assertion leaves the
        // function instead.
        ASSERT_GE(size, 12u);
        if (mPartialPacket.size() < size)
            break;
        mPackets.push_back({mPartialPacket.substr(0, size)});
        EXPECT_EQ(mPackets.back().at<uint8_t>(11), 0); // flags
    }
}

std::deque<ToolPacket>::iterator Tool::findPacket(uint8_t type, uint8_t subtype)
{
    receive();
    // Finds the oldest match; a subtype of 255 matches every subtype. The iterator is valid only
    // until the queue changes.
    return std::find_if(mPackets.begin(), mPackets.end(),
                        [&](const ToolPacket &packet)
                        { return packet.type() == type && (subtype == 255 || packet.subtype() == subtype); });
}

bool Tool::has(uint8_t type, uint8_t subtype)
{
    const auto found = findPacket(type, subtype); // findPacket() may add packets, and so move the end
    return found != mPackets.end();
}

void Tool::dropAll()
{
    // Fetches first, so that packets already waiting in the socket are dropped too. The start of
    // an incomplete packet stays, and counts as new once it is complete.
    receive();
    mPackets.clear();
}

ToolPacket Tool::next(uint8_t type, uint8_t subtype)
{
    // Looks before it updates, so a packet that has already arrived doesn't advance the engine. A
    // closed connection ends the wait, but packets received before that can still be returned.
    const auto hasArrived = [&] { return mIsClosedByGame || has(type, subtype) || (mUpdate(), has(type, subtype)); };
    EXPECT_TRUE(waitUntil(hasArrived));
    const auto found = findPacket(type, subtype);
    if (found == mPackets.end())
    {
        ADD_FAILURE() << "no packet of type " << int(type) << ", subtype " << int(subtype);
        return {};
    }
    const ToolPacket packet = std::move(*found);
    mPackets.erase(found);
    return packet;
}

bool Tool::waitUntilCutOff()
{
    return waitUntil(
        [&]
        {
            mUpdate();
            receive();
            return mIsClosedByGame;
        });
}
