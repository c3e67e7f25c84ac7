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

// The server's end of a connection. An HttpAnswer uses it to read the request and to send the response.
class HttpConnection
{
public:
    HttpConnection(int socket, const std::atomic<bool> &isEnding) : mSocket(socket), mIsEnding(isEnding) {}

    // Returns false if the client has disconnected.
    bool send(const std::string &bytes);
    // Waits until the client disconnects or the test ends.
    void sendNothingMore();
    // Waits for this time, or until the test ends.
    void pause(int ms);

    std::string request; // what the client has sent: the request line and the headers

private:
    const int mSocket;
    const std::atomic<bool> &mIsEnding;
};

// A function that answers one request.
using HttpAnswer = std::function<void(HttpConnection &)>;

class HttpServer
{
public:
    // The first connection gets the first answer, the second connection the second answer, and so on. If there are more
    // connections than answers, the other connections get the last answer.
    explicit HttpServer(std::vector<HttpAnswer> answers);
    explicit HttpServer(HttpAnswer answer) : HttpServer(std::vector{std::move(answer)}) {}
    ~HttpServer();

    int port() const { return mPort; }
    // Returns "http://127.0.0.1:PORT" and then `path`. `login` ("name:password@") is inserted before the address.
    std::string url(const std::string &path, const std::string &login = "") const;

    int numRequests() const;
    // Waits for the request with this index, and returns it. The test fails if the request does not arrive.
    std::string request(int index) const;

private:
    // Runs in mThread, and starts a thread with answerClient() for each connection.
    void acceptClients();
    // Reads the request, and calls the answer with this index.
    void answerClient(int socket, size_t index);

    const std::vector<HttpAnswer> mAnswers;
    int mListeningSocket = -1;
    int mPort = 0;
    std::atomic<bool> mIsEnding = false;
    mutable std::mutex mMutex;
    std::vector<std::string> mRequests;
    std::thread mThread;
};

// Returns an answer that sends a whole response. Each header must end in "\r\n". No header with the length of the body
// is added.
HttpAnswer respond(const std::string &status, const std::string &headers = "", const std::string &body = "");
// Returns an answer that sends a file: all of it, or the part from the position that the client requests.
HttpAnswer serveFile(const std::string &bytes, bool statesLength = true);

// Returns `audio` with a title after every `interval` bytes, as internet radio stations send it. An empty title means
// that the previous title is still valid. After the last of `titles`, all titles are empty.
std::string insertStationTitles(const std::string &audio, size_t interval, const std::vector<std::string> &titles);
