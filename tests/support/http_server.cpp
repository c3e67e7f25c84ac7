/*
 * Plays scripted answers to real clients over loopback sockets. One thread accepts connections and
 * gives each its own thread, which collects the request header, stores it under mMutex, runs the
 * answer chosen by the order of connection, and then holds the socket until the client reacts. The
 * waits on sockets last at most kPollMs before mIsEnding is checked again, so the destructor can
 * join all threads even if a client hangs.
 */
#include "support/http_server.h"
#include "support/wait_until.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

constexpr int kPollMs = 5; // how often a waiting thread checks whether the test has ended

bool HttpConnection::send(const std::string &bytes)
{
    for (size_t sent = 0; sent < bytes.size();)
    {
        pollfd writable = {mSocket, POLLOUT, 0};
        if (mIsEnding)
            return false;
        if (poll(&writable, 1, kPollMs) == 0)
            continue;
        // MSG_DONTWAIT takes only what fits in the buffer now, because a blocking send of a large
        // body could not notice mIsEnding. MSG_NOSIGNAL turns a lost client into an error instead
        // of a SIGPIPE that ends the process.
        const ssize_t count = ::send(mSocket, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count <= 0)
            return false;
        sent += size_t(count);
    }
    return true;
}

void HttpConnection::pause(int ms)
{
    // Rounds up to whole steps: 12 ms becomes three sleeps of 5 ms.
    for (; ms > 0 && !mIsEnding; ms -= kPollMs)
        usleep(kPollMs * 1000);
}

void HttpConnection::sendNothingMore()
{
    pollfd disconnection = {mSocket, POLLIN | POLLRDHUP, 0};
    while (!mIsEnding && poll(&disconnection, 1, kPollMs) == 0)
        ;
}

HttpServer::HttpServer(std::vector<HttpAnswer> answers) : mAnswers(std::move(answers))
{
    mListeningSocket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // Limits packets to the size that they have in real networks. Otherwise, packets on the loopback address have 64
    // KB. The kernel sends such a packet only when the buffer of a slow reader has room for all of it, and checks this
    // at longer and longer intervals.
    const int maxPacketBytes = 1460;
    EXPECT_EQ(setsockopt(mListeningSocket, IPPROTO_TCP, TCP_MAXSEG, &maxPacketBytes, sizeof maxPacketBytes), 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // The port is still 0 here, so the kernel picks a free one, which getsockname() reads back
    // below.
    EXPECT_EQ(bind(mListeningSocket, reinterpret_cast<sockaddr *>(&address), size), 0);
    EXPECT_EQ(listen(mListeningSocket, 64), 0);
    EXPECT_EQ(getsockname(mListeningSocket, reinterpret_cast<sockaddr *>(&address), &size), 0);
    mPort = ntohs(address.sin_port);
    // Started last, because the thread uses the listening socket at once.
    mThread = std::thread([this] { acceptClients(); });
}

HttpServer::~HttpServer()
{
    // The flag must be set before the join, or the accepting loop would not end. That thread joins
    // all client threads first, so none of them uses the members after this.
    mIsEnding = true;
    mThread.join();
    close(mListeningSocket);
}

void HttpServer::acceptClients()
{
    std::vector<std::thread> clients;
    for (size_t index = 0; !mIsEnding;)
    {
        pollfd newClient = {mListeningSocket, POLLIN, 0};
        if (poll(&newClient, 1, kPollMs) <= 0)
            continue;
        const int client = accept(mListeningSocket, nullptr, nullptr);
        clients.emplace_back([this, client, index] { answerClient(client, index); });
        ++index;
    }
    for (std::thread &client : clients)
        client.join();
}

void HttpServer::answerClient(int socket, size_t index)
{
    HttpConnection connection(socket, mIsEnding);
    pollfd requestData = {socket, POLLIN, 0};
    char bytes[4096];
    // Searches the whole text each time, so an end mark split across two reads is still found.
    while (!mIsEnding && connection.request.find("\r\n\r\n") == std::string::npos)
    {
        if (poll(&requestData, 1, kPollMs) == 0)
            continue;
        const ssize_t count = recv(socket, bytes, sizeof bytes, 0);
        if (count <= 0)
            break;
        connection.request.append(bytes, size_t(count));
    }
    {
        std::lock_guard lock(mMutex);
        // Stored before the answer runs, so a test can examine the request during a slow response.
        // The order is that in which requests were read, which can differ from the order of
        // parallel connections.
        mRequests.push_back(connection.request);
    }
    // With two answers, the indices 0, 1 and 5 select answers 0, 1 and 1. The list must not be
    // empty.
    mAnswers[std::min(index, mAnswers.size() - 1)](connection);
    // Marks the end of the body for a client that got no length, while the socket can still
    // receive.
    shutdown(socket, SHUT_WR);
    connection.sendNothingMore(); // closing a socket with unread data would discard the response
    close(socket);
}

std::string HttpServer::url(const std::string &path, const std::string &login) const
{
    return "http://" + login + "127.0.0.1:" + std::to_string(mPort) + path;
}

int HttpServer::numRequests() const
{
    std::lock_guard lock(mMutex);
    return int(mRequests.size());
}

std::string HttpServer::request(int index) const
{
    const bool hasArrived = waitUntil([&] { return numRequests() > index; });
    EXPECT_TRUE(hasArrived) << "no request " << index;
    // Locked only after the wait, because numRequests() locks the same mutex.
    std::lock_guard lock(mMutex);
    return hasArrived ? mRequests[size_t(index)] : "";
}

HttpAnswer respond(const std::string &status, const std::string &headers, const std::string &body)
{
    return [=](HttpConnection &client) { client.send(status + "\r\n" + headers + "\r\n" + body); };
}

HttpAnswer serveFile(const std::string &bytes, bool statesLength)
{
    return [=](HttpConnection &client)
    {
        const size_t rangeHeader = client.request.find("Range: bytes=");
        // For "Range: bytes=100-", the number starts after 13 characters and parsing stops at the
        // dash. An end position is ignored.
        const size_t firstByte =
            rangeHeader == std::string::npos ? 0 : std::stoul(client.request.substr(rangeHeader + 13));
        const std::string body = bytes.substr(std::min(firstByte, bytes.size()));
        client.send((firstByte ? "HTTP/1.1 206 Partial Content\r\n" : "HTTP/1.1 200 OK\r\n") +
                    std::string("Accept-Ranges: bytes\r\n") +
                    (statesLength ? "Content-Length: " + std::to_string(body.size()) + "\r\n" : "") + "\r\n" + body);
    };
}

std::string insertStationTitles(const std::string &audio, size_t interval, const std::vector<std::string> &titles)
{
    std::string stream;
    for (size_t position = 0, titleIndex = 0; position < audio.size(); position += interval, ++titleIndex)
    {
        stream += audio.substr(position, interval);
        // No title follows an incomplete last block: 10 bytes with an interval of 4 get titles
        // after bytes 4 and 8 only.
        if (audio.size() - position < interval)
            break;
        const std::string title = titleIndex < titles.size() ? titles[titleIndex] : "";
        stream += char((title.size() + 15) / 16); // the length of the title in units of 16 bytes
        // A title of 20 bytes has the length 2 and gets 12 zeros; an empty one is just the length
        // 0.
        stream += title + std::string((16 - title.size() % 16) % 16, '\0');
    }
    return stream;
}
