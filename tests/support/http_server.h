// A web server on the loopback address that answers as a test tells it to: slowly, incompletely, or with wrong headers.
//
//     HttpServer server{respond("HTTP/1.0 200 OK", "", bytes)};
//     file.open(server.url("/song").c_str(), ...);
//     EXPECT_TRUE(server.request(0).starts_with("GET /song "));
#pragma once
#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

class HttpConnection
{
public:
    HttpConnection(int socket, const std::atomic<bool> &isEnding) : mSocket(socket), mIsEnding(isEnding) {}

    // False if the client has disconnected.
    bool send(const std::string &bytes);
    // Sends nothing more, and waits until the client disconnects or the test ends.
    void sendNothingMore();
    void pause(int ms);

    std::string request; // with its headers

private:
    const int mSocket;
    const std::atomic<bool> &mIsEnding;
};

using HttpAnswer = std::function<void(HttpConnection &)>;

class HttpServer
{
public:
    // One answer for each connection. The last answer is also used for all later connections.
    explicit HttpServer(std::vector<HttpAnswer> answers);
    explicit HttpServer(HttpAnswer answer) : HttpServer(std::vector{std::move(answer)}) {}
    ~HttpServer();

    int port() const { return mPort; }
    // Returns "http://127.0.0.1:port" and `path`. `login` ("name:password@") stands before the address.
    std::string url(const std::string &path, const std::string &login = "") const;

    int numRequests() const;
    // Waits for the request with this index. The test fails if it does not come.
    std::string request(int index) const;

private:
    void acceptClients();
    void answerClient(int socket, size_t index);

    const std::vector<HttpAnswer> mAnswers;
    int mListeningSocket = -1;
    int mPort = 0;
    std::atomic<bool> mIsEnding = false;
    mutable std::mutex mMutex;
    std::vector<std::string> mRequests;
    std::thread mThread;
};

// Sends a whole response. Each header must end in "\r\n"; the length of the body is not added.
HttpAnswer respond(const std::string &status, const std::string &headers = "", const std::string &body = "");
// Serves a file. The client can request the bytes from any position on.
HttpAnswer serveFile(const std::string &bytes);

// Inserts a title after every `interval` bytes of audio, as internet radio stations do. An empty title means that the
// previous title is still valid. After the last of `titles`, only empty titles follow.
std::string insertStationTitles(const std::string &audio, size_t interval, const std::vector<std::string> &titles);
