// Files over HTTP: from servers that answer correctly, slowly, incompletely or wrongly.
#include "file/file_net.h"
#include "support/http_server.h"
#include "support/log_capture.h"
#include "support/wait_until.h"

#include <gtest/gtest.h>

#include <chrono>
#include <random>

namespace
{
constexpr char kStatusOk[] = "HTTP/1.1 200 OK";

std::string randomBytes(size_t size)
{
    std::minstd_rand random(11);
    std::string bytes(size, 0);
    for (char &byte : bytes)
        byte = char(random() >> 8);
    return bytes;
}

// Opens a file over HTTP. `openResult` is the result of open(), `readResult` that of the last read.
struct RemoteFile
{
    explicit RemoteFile(const std::string &url, uint32_t blockSize = 2048)
    {
        mFile.init(nullptr, 0, blockSize);
        openResult = mFile.open(url.c_str(), 0, 0, nullptr);
    }

    std::string readAll(uint32_t bytesPerCall = 1000)
    {
        std::string all;
        for (readResult = ZIRK_OK; readResult == ZIRK_OK;)
        {
            std::string part(bytesPerCall, 0);
            uint32_t bytesRead = 0;
            readResult = mFile.read(part.data(), 1, bytesPerCall, &bytesRead);
            all.append(part, 0, bytesRead);
        }
        return all;
    }

    FileNet *operator->() { return &mFile; }

    ZIRK_RESULT openResult;
    ZIRK_RESULT readResult = ZIRK_OK;

private:
    FileNet mFile;
};

// Changes the network timeout until the end of the scope. A test whose server stops sending uses a short timeout, so
// that the test is quick. Other tests use a long one, so that they never reach it.
struct NetworkTimeout
{
    explicit NetworkTimeout(int ms) { ZIRK_Net_SetTimeout(ms); }
    ~NetworkTimeout() { ZIRK_Net_SetTimeout(5000); } // the default
};

int msSince(std::chrono::steady_clock::time_point start)
{
    return int((std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1));
}

// Returns one line for each tag: the number of its ZIRK_TAGTYPE, its name and its text.
std::string tagsAsText(Metadata &tags)
{
    std::string text;
    ZIRK_TAG tag;
    for (int i = 0; tags.getTag(nullptr, i, &tag) == ZIRK_OK; ++i)
        text += std::to_string(tag.type) + " " + tag.name + "=" + static_cast<const char *>(tag.data) + "\n";
    return text;
}
} // namespace

TEST(FileNet, EachFailedRequestReturnsTheMatchingError)
{
    const LogCapture quiet;
    const struct
    {
        HttpAnswer answer;
        ZIRK_RESULT result;
    } cases[] = {
        {respond("HTTP/1.1 404 Not Found"), ZIRK_ERR_FILE_MISSING},
        {respond("HTTP/1.1 401 Unauthorized"), ZIRK_ERR_HTTP_FORBIDDEN},
        {respond("HTTP/1.1 407 Login"), ZIRK_ERR_HTTP_PROXY_LOGIN},
        {respond("HTTP/1.1 408 Late"), ZIRK_ERR_HTTP_TIMED_OUT},
        {respond("HTTP/1.1 503 Busy"), ZIRK_ERR_HTTP_SERVER},
        {respond("HTTP/1.1 418 Teapot"), ZIRK_ERR_HTTP_OTHER},
        {respond("HTTP/1.1 302 Found"), ZIRK_ERR_HTTP_OTHER},
        {respond("HTTP/1.1 302 Found", "Location: mms://127.0.0.1/\r\n"), ZIRK_ERR_NOT_SUPPORTED},
        {respond("HTTP/1.1 302 Found", "Location: http://127.0.0.1:99999/\r\n"), ZIRK_ERR_BAD_ARGUMENT},
        {respond("SSH-2.0-Server"), ZIRK_ERR_BAD_ARGUMENT},
        {respond("HTTP/1.1 many"), ZIRK_ERR_BAD_ARGUMENT},
        {[](HttpConnection &) {}, ZIRK_ERR_FILE_EOF}, // closes the connection without a response
        {[](HttpConnection &client) { client.sendNothingMore(); }, ZIRK_ERR_NET_SOCKET_FAULT},
    };
    for (const auto &c : cases)
    {
        HttpServer server(c.answer);
        const NetworkTimeout timeout(c.result == ZIRK_ERR_NET_SOCKET_FAULT ? 300 : 60'000);
        EXPECT_EQ(RemoteFile(server.url("/song")).openResult, c.result) << &c - cases;
    }
    for (const auto &[url, result] : {std::pair{"http://127.0.0.1:1/", ZIRK_ERR_NET_NO_CONNECTION},
                                      {"mms://127.0.0.1/", ZIRK_ERR_NOT_SUPPORTED},
                                      {"http://127.0.0.1:0/", ZIRK_ERR_BAD_ARGUMENT},
                                      {"http://127.0.0.1:70000/", ZIRK_ERR_BAD_ARGUMENT},
                                      {"http://", ZIRK_ERR_BAD_ARGUMENT},
                                      {"http://127.0.0.1:1/song\r\nX-Injected: yes", ZIRK_ERR_BAD_ARGUMENT}})
        EXPECT_EQ(RemoteFile(url).openResult, result) << url;
}

TEST(FileNet, ReadsTheFileHoweverTheResponseIsSplit)
{
    const std::string bytes = randomBytes(100'000);
    const std::string lengthHeader = "Content-Length: " + std::to_string(bytes.size()) + "\r\n";
    const HttpAnswer sendInChunks = [&](HttpConnection &client)
    {
        client.send(std::string(kStatusOk) + "\r\nTransfer-Encoding: chunked\r\nContent-Length: 5\r\n\r\n");
        char line[32];
        for (size_t position = 0, size = 1; position < bytes.size(); position += size, size = size * 3 % 9973)
        {
            snprintf(line, sizeof line, "%zx;extension=1\r\n", std::min(size, bytes.size() - position));
            client.send(line + bytes.substr(position, size) + "\r\n");
        }
        client.send("0\r\n\r\nHTTP/1.1 200 OK"); // bytes after the last chunk are no part of the file
        client.sendNothingMore();
    };
    const HttpAnswer sendSmallParts = [&](HttpConnection &client)
    {
        client.send(std::string("HTTP/1.0 200 OK\nContent-"));
        client.pause(20);
        client.send("length:  " + std::to_string(bytes.size()) + "\n\n");
        for (size_t position = 0; position < bytes.size(); position += 9000)
        {
            client.send(bytes.substr(position, 9000));
            client.pause(5);
        }
    };
    for (const HttpAnswer &answer :
         {respond(kStatusOk, lengthHeader, bytes), respond("ICY 200 OK", "", bytes),
          respond(kStatusOk, lengthHeader, bytes + "too much"),
          respond(kStatusOk, "Content-Length: 99999999999999999999\r\n", bytes), sendInChunks, sendSmallParts})
        for (const uint32_t blockSize : {0u, 2048u})
        {
            HttpServer server(answer);
            RemoteFile file(server.url("/song"), blockSize);
            ASSERT_EQ(file.openResult, ZIRK_OK);
            EXPECT_TRUE(file.readAll() == bytes);
            EXPECT_EQ(file.readResult, ZIRK_ERR_FILE_EOF);
        }
}

TEST(FileNet, RequestsTheMissingPartAfterTheServerClosedTheConnection)
{
    const std::string bytes = randomBytes(100'000);
    // Sends at most 30000 bytes from the requested position, and then closes the connection.
    const auto sendAtMost30000Bytes = [&](const char *acceptRangesHeader)
    {
        return [&, acceptRangesHeader](HttpConnection &client)
        {
            const size_t rangeHeader = client.request.find("Range: bytes=");
            const size_t firstByte =
                rangeHeader == std::string::npos ? 0 : std::stoul(client.request.substr(rangeHeader + 13));
            client.send((firstByte ? "HTTP/1.1 206 Partial Content\r\n" : "HTTP/1.1 200 OK\r\n") +
                        std::string(acceptRangesHeader) + "Content-Length: " +
                        std::to_string(bytes.size() - firstByte) + "\r\n\r\n" + bytes.substr(firstByte, 30'000));
        };
    };
    HttpServer rangeServer(sendAtMost30000Bytes("Accept-Ranges: bytes\r\n"));
    RemoteFile completeFile(rangeServer.url("/song"));
    EXPECT_TRUE(completeFile.readAll() == bytes);
    EXPECT_EQ(completeFile.readResult, ZIRK_ERR_FILE_EOF);
    EXPECT_EQ(rangeServer.numRequests(), 4);

    HttpServer serverWithoutRanges(sendAtMost30000Bytes(""));
    RemoteFile incompleteFile(serverWithoutRanges.url("/song"));
    EXPECT_TRUE(bytes.starts_with(incompleteFile.readAll()));
    EXPECT_EQ(incompleteFile.readResult, ZIRK_ERR_NET_SOCKET_FAULT) << "the file does not end here";
}

TEST(FileNet, ASeekRequestsTheRestOfTheFile)
{
    const std::string bytes = randomBytes(50'000);
    HttpServer server(serveFile(bytes));
    RemoteFile file(server.url("/song"));
    ASSERT_EQ(file.openResult, ZIRK_OK);
    std::minstd_rand random(5);
    for (int i = 0; i < 50; ++i)
    {
        const uint32_t position = random() % 50'000;
        std::string part(random() % 9000, 0);
        uint32_t bytesRead = 0;
        ASSERT_EQ(file->seek(int(position), SEEK_FROM_START), ZIRK_OK);
        file->read(part.data(), 1, uint32_t(part.size()), &bytesRead);
        ASSERT_TRUE(part.substr(0, bytesRead) == bytes.substr(position, part.size())) << position;
    }
    EXPECT_NE(server.request(1).find("\r\nRange: bytes="), std::string::npos);
    // The request must not name a last byte, because the size of a file can be unknown.
    EXPECT_NE(server.request(1).find("-\r\n"), std::string::npos);
}

// A file that is kept in memory as a whole needs only one request, so the server need not support ranges.
TEST(FileNet, AFileKeptInMemoryIsRequestedOnce)
{
    const std::string bytes = randomBytes(50'000);
    HttpServer server(respond(kStatusOk, "Content-Length: 50000\r\n", bytes));
    FileNet file;
    file.keepAllData();
    file.init(nullptr, 0, 2048);
    ASSERT_EQ(file.open(server.url("/song").c_str(), 0, 0, nullptr), ZIRK_OK);
    for (const uint32_t position : {0u, 49'000u, 100u, 20'000u, 45'000u})
    {
        std::string part(9000, 0);
        uint32_t bytesRead = 0;
        ASSERT_EQ(file.seek(position, SEEK_FROM_START), ZIRK_OK);
        EXPECT_EQ(file.read(part.data(), 1, 9000, &bytesRead), position + 9000 > 50'000 ? ZIRK_ERR_FILE_EOF : ZIRK_OK);
        EXPECT_TRUE(part.substr(0, bytesRead) == bytes.substr(position, 9000)) << position;
    }
    EXPECT_EQ(server.numRequests(), 1);
    file.close();
}

// This server ignores the requested range and sends the file from its start. The client must not take these bytes for
// the range.
TEST(FileNet, RefusesAWholeFileInPlaceOfTheRequestedRange)
{
    HttpServer server(respond(kStatusOk, "Accept-Ranges: bytes\r\nContent-Length: 50000\r\n", randomBytes(50'000)));
    RemoteFile file(server.url("/song"));
    char byte;
    EXPECT_EQ(file->seek(40'000, SEEK_FROM_START), ZIRK_OK);
    EXPECT_EQ(file->read(&byte, 1, 1, nullptr), ZIRK_ERR_SEEK_FAILED);
    EXPECT_EQ(file->seek(0, SEEK_FROM_START), ZIRK_OK);
}

// Playlists contain names as they are on the disk, without escapes. So the request must contain the escapes.
TEST(FileNet, EscapesSpacesAndNonASCIILettersInNames)
{
    HttpServer server(respond(kStatusOk, "Content-Length: 5\r\n", "audio"));
    RemoteFile file(server.url("/100% M\u00FCsic.mp3?part=%20"));
    EXPECT_EQ(file.openResult, ZIRK_OK);
    EXPECT_TRUE(server.request(0).starts_with("GET /100%25%20M%C3%BCsic.mp3?part=%20 HTTP/1.1\r\n"))
        << server.request(0);
}

// --- Redirects and passwords

TEST(FileNet, FollowsRedirectsAndHidesThePasswordFromOtherServers)
{
    const std::string loginHeader = "Authorization: Basic bWU6cEBzcw=="; // "me:p@ss" in base64
    LogCapture log(ZIRK_DEBUG_LEVEL_LOG | ZIRK_DEBUG_TYPE_FILE | ZIRK_DEBUG_TYPE_TRACE);
    HttpServer otherServer(respond(kStatusOk, "Content-Length: 5\r\n", "audio"));
    HttpServer firstServer(
        {respond("HTTP/1.1 301 Moved", "Location: /folder/list?x=/y\r\n"),
         respond("HTTP/1.1 308 For good", "location: song\r\n"),
         respond("HTTP/1.1 307 There", "Location: " + otherServer.url("/else", "thief:x@") + "\r\n")});
    RemoteFile file(firstServer.url("/start", "me:p@ss@"));
    ASSERT_EQ(file.openResult, ZIRK_OK);
    EXPECT_EQ(file.readAll(), "audio");
    const char *const paths[] = {"GET /start HTTP/1.1\r\n", "GET /folder/list?x=/y HTTP/1.1\r\n",
                                 "GET /folder/song HTTP/1.1\r\n"};
    for (int i = 0; i < 3; ++i)
    {
        EXPECT_TRUE(firstServer.request(i).starts_with(paths[i])) << firstServer.request(i);
        EXPECT_NE(firstServer.request(i).find(loginHeader), std::string::npos);
    }
    EXPECT_TRUE(otherServer.request(0).starts_with("GET /else HTTP/1.1\r\n"));
    EXPECT_EQ(otherServer.request(0).find("Authorization"), std::string::npos);
    for (const char *secretText : {"p@ss", "bWU6", "thief"})
        EXPECT_FALSE(log.contains(secretText)) << log.text();
}

// The examples of RFC 3986, section 5.4.
TEST(URL, ResolvesRelativeAddresses)
{
    const struct
    {
        const char *location, *host, *path;
    } cases[] = {
        {"g", "a", "/b/c/g"},
        {"./g", "a", "/b/c/g"},
        {"g/", "a", "/b/c/g/"},
        {"/g", "a", "/g"},
        {"//g", "g", "/"},
        {"//g:81/x?y", "g", "/x?y"},
        {"?y", "a", "/b/c/d;p?y"},
        {"g?y", "a", "/b/c/g?y"},
        {"#s", "a", "/b/c/d;p?q"},
        {"g#s", "a", "/b/c/g"},
        {"g?y#s", "a", "/b/c/g?y"},
        {";x", "a", "/b/c/;x"},
        {".", "a", "/b/c/"},
        {"./", "a", "/b/c/"},
        {"..", "a", "/b/"},
        {"../g", "a", "/b/g"},
        {"../..", "a", "/"},
        {"../../../g", "a", "/g"},
        {"g;x=1/../y", "a", "/b/c/y"},
        {"g..", "a", "/b/c/g.."},
        {"g?y/../x", "a", "/b/c/g?y/../x"},
        {"http://g/x#s", "g", "/x"},
    };
    for (const auto &c : cases)
    {
        URL url;
        ASSERT_EQ(url.parse("http://a/b/c/d;p?q"), ZIRK_OK);
        EXPECT_EQ(url.followRedirect(c.location), ZIRK_OK) << c.location;
        EXPECT_STREQ(url.host, c.host) << c.location;
        EXPECT_STREQ(url.path, c.path) << c.location;
    }
}

TEST(FileNet, SendsNoPasswordUnencryptedForAnHTTPSAddress)
{
    LogCapture log;
    HttpServer server(respond(kStatusOk, "Content-Length: 5\r\n", "audio"));
    std::string url = server.url("/", "me:secret@");
    url.insert(4, "s");
    EXPECT_EQ(RemoteFile(url).readAll(), "audio");
    EXPECT_EQ(server.request(0).find("Authorization"), std::string::npos);
    EXPECT_TRUE(log.contains("not encrypted")) << log.text();
    EXPECT_FALSE(log.contains("secret")) << log.text();

    HttpServer redirectingServer(
        respond("HTTP/1.1 302 Found", "Location: https" + server.url("/next").substr(4) + "\r\n"));
    log.clear();
    EXPECT_EQ(RemoteFile(redirectingServer.url("/", "me:secret@")).readAll(), "audio");
    EXPECT_TRUE(log.contains("not encrypted")) << log.text();
    EXPECT_EQ(server.request(1).find("Authorization"), std::string::npos);
}

TEST(FileNet, StopsAfterTooManyRedirects)
{
    const LogCapture quiet;
    std::vector<HttpAnswer> redirects;
    for (int i = 0; i < 40; ++i)
        redirects.push_back(respond("HTTP/1.1 302 Found", "Location: /" + std::to_string(i) + "\r\n"));
    HttpServer server(redirects);
    EXPECT_EQ(RemoteFile(server.url("/")).openResult, ZIRK_ERR_HTTP_OTHER);
    EXPECT_EQ(server.numRequests(), 17);

    // An address that redirects to itself is not requested again.
    HttpServer selfRedirect(respond("HTTP/1.1 302 Found", "Location: /song\r\n"));
    EXPECT_EQ(RemoteFile(selfRedirect.url("/song")).openResult, ZIRK_ERR_HTTP_OTHER);
    EXPECT_EQ(selfRedirect.numRequests(), 1);
    // With a "sandbox" policy in the headers, the same redirect counts as a refusal, and so does one to nowhere.
    for (const std::string location : {"Location: /song\r\n", ""})
    {
        HttpServer sandboxedRedirect(respond("HTTP/1.1 302 Found", location + "Content-Security-Policy: sandbox\r\n"));
        EXPECT_EQ(RemoteFile(sandboxedRedirect.url("/song")).openResult, ZIRK_ERR_HTTP_FORBIDDEN) << location;
    }
}

TEST(FileNet, RequestsFilesThroughAProxy)
{
    HttpServer proxy(respond(kStatusOk, "Content-Length: 5\r\n", "audio"));
    ASSERT_EQ(ZIRK_Net_SetProxy(("you:word@127.0.0.1:" + std::to_string(proxy.port())).c_str()), ZIRK_OK);
    EXPECT_EQ(RemoteFile("http://me:secret@radio.invalid:8000/live").readAll(), "audio");
    EXPECT_EQ(ZIRK_Net_SetProxy(""), ZIRK_OK);
    const std::string request = proxy.request(0);
    EXPECT_TRUE(request.starts_with("GET http://radio.invalid:8000/live HTTP/1.1\r\nHost: radio.invalid:8000\r\n"))
        << request;
    // The logins "you:word" and "me:secret" in base64.
    EXPECT_NE(request.find("Proxy-Authorization: Basic eW91OndvcmQ=\r\n"), std::string::npos) << request;
    EXPECT_NE(request.find("\r\nAuthorization: Basic bWU6c2VjcmV0\r\n"), std::string::npos) << request;
}

TEST(FileNet, RepeatsAForbiddenRequestWithACommonUserAgent)
{
    const LogCapture quiet;
    HttpServer server({respond("HTTP/1.1 403 Forbidden"), respond(kStatusOk, "Content-Length: 5\r\n", "audio")});
    EXPECT_EQ(RemoteFile(server.url("/")).readAll(), "audio");
    EXPECT_NE(server.request(0).find("User-Agent: ZIRKQuorin/2.03.12\r\n"), std::string::npos) << server.request(0);
    HttpServer strictServer(respond("HTTP/1.1 403 Forbidden"));
    EXPECT_EQ(RemoteFile(strictServer.url("/")).openResult, ZIRK_ERR_HTTP_FORBIDDEN);
    EXPECT_EQ(strictServer.numRequests(), 2);
}

// --- Titles of radio stations

TEST(FileNet, SeparatesStationTitlesFromTheAudio)
{
    const std::string audio = randomBytes(10'000);
    const std::string headers = "icy-metaint:700\r\nicy-name:  A station\r\nICY-BR:64\r\nice-genre: Jazz\r\n"
                                "x-other: no tag\r\n";
    const struct
    {
        std::string titles, tags; // what the station sends, and how it must appear in the tags
    } cases[] = {
        {"StreamTitle='Somebody - A song; isn't it';StreamUrl='http://127.0.0.1/';",
         "4 ARTIST=Somebody\n4 TITLE=A song; isn't it\n4 StreamUrl=http://127.0.0.1/\n"},
        {"StreamTitle='The news';", "4 ARTIST=The news\n"},
        {"StreamTitle='Cut o", "4 ARTIST=Cut o\n"},
        {"StreamTitle='" + std::string(4060, 'x'), "4 ARTIST=" + std::string(4060, 'x') + "\n"},
        {"Nothing of interest", ""},
    };
    for (const auto &c : cases)
    {
        HttpServer server(
            respond("ICY 200 OK", headers, insertStationTitles(audio, 700, {"StreamTitle='Old';", c.titles})));
        RemoteFile file(server.url("/"));
        ASSERT_EQ(file.openResult, ZIRK_OK);
        Metadata *tags = nullptr;
        ASSERT_EQ(file->getMetadata(&tags), ZIRK_OK);
        Owned<Metadata> station(tags);
        EXPECT_EQ(tagsAsText(*station), "4 icy-name=A station\n4 icy-br=64\n5 ice-genre=Jazz\n");
        EXPECT_EQ(file->getMetadata(&tags), ZIRK_ERR_TAG_MISSING);
        EXPECT_TRUE(file.readAll() == audio);
        ASSERT_EQ(file->getMetadata(&tags), ZIRK_OK);
        Owned<Metadata> titles(tags);
        EXPECT_EQ(tagsAsText(*titles), c.tags.empty() ? "4 ARTIST=Old\n" : c.tags);
    }
}

// --- Timeouts

TEST(FileNet, WaitsNoLongerThanTheTimeout)
{
    const LogCapture quiet;
    const HttpAnswer sendSlowlyForEver = [](HttpConnection &client)
    {
        while (client.send("a"))
            client.pause(20);
    };
    const HttpAnswer sendHeadersForEver = [](HttpConnection &client)
    {
        client.send("HTTP/1.1 200 OK\r\n");
        while (client.send(std::string(10'000, 'a')))
            ;
    };
    for (const HttpAnswer &answer : {sendSlowlyForEver, sendHeadersForEver})
    {
        HttpServer server(answer);
        const NetworkTimeout shortTimeout(300);
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(RemoteFile(server.url("/")).openResult, ZIRK_ERR_NET_SOCKET_FAULT);
        EXPECT_GE(msSince(start), 290);
        EXPECT_LT(msSince(start), 20'000);
    }
    std::atomic<bool> isSent = false;
    HttpServer stallingServer(
        [&](HttpConnection &client)
        {
            client.send("HTTP/1.1 200 OK\r\n\r\n" + std::string(5000, 'a'));
            isSent = true;
            client.sendNothingMore();
        });
    RemoteFile file(stallingServer.url("/"));
    EXPECT_TRUE(waitUntil([&] { return isSent.load(); }));
    const NetworkTimeout shortTimeout(300);
    EXPECT_EQ(file.readAll(), std::string(4096, 'a')) << "whole blocks only";
    EXPECT_EQ(file.readResult, ZIRK_ERR_NET_SOCKET_FAULT);
}

TEST(FileNet, AbortReadsEndsAReadFromASilentServer)
{
    const LogCapture quiet;
    const NetworkTimeout longTimeout(60'000);
    for (const std::string firstBytes : {"", "HTTP/1.1 200 OK\r\n", "HTTP/1.1 200 OK\r\nAccept-Ranges: bytes\r\n\r\n"})
    {
        HttpServer server(
            [&](HttpConnection &client)
            {
                client.send(firstBytes);
                client.sendNothingMore();
            });
        FileNet file;
        file.init(nullptr, 0, 2048);
        std::thread reader(
            [&]
            {
                char byte;
                if (file.open(server.url("/").c_str(), 0, 0, nullptr) == ZIRK_OK)
                {
                    EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_ERR_FILE_EOF);
                }
                EXPECT_EQ(file.seek(5000, SEEK_FROM_START), ZIRK_OK);
                EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_ERR_FILE_EOF) << "reads were aborted";
            });
        server.request(0);
        usleep(20'000); // until the reader waits for more data
        const auto start = std::chrono::steady_clock::now();
        file.abortReads();
        reader.join();
        EXPECT_LT(msSince(start), 20'000) << firstBytes;
    }
}

// The server stops sending while the file reads ahead. Then the read is cancelled, and the file is read from its start,
// as when a player stops a song and plays it again.
TEST(FileNet, ReadsTheWholeFileAfterACancelledRead)
{
    const std::string bytes = randomBytes(30'000);
    const HttpAnswer serveWholeFile = serveFile(bytes);
    HttpServer server({[&](HttpConnection &client)
                       {
                           client.send("HTTP/1.1 200 OK\r\nAccept-Ranges: bytes\r\nContent-Length: 30000\r\n\r\n" +
                                       bytes.substr(0, 14'000));
                           client.sendNothingMore();
                       },
                       serveWholeFile});
    RemoteFile file(server.url("/song"));
    ASSERT_EQ(file->enableDoubleBuffer(8192), ZIRK_OK);
    // Each read lets the file load more data ahead.
    const auto isLoadedAhead = [&]
    {
        char byte;
        EXPECT_EQ(file->read(&byte, 1, 1, nullptr), ZIRK_OK);
        return file->percentBuffered() > 70;
    };
    EXPECT_TRUE(waitUntil(isLoadedAhead));
    usleep(20'000); // until the read-ahead waits for more data
    const auto cancelRead = [&]
    {
        file->cancel();
        return !file->has(File::BUSY);
    };
    EXPECT_TRUE(waitUntil(cancelRead));
    file->resumeReads();
    ASSERT_EQ(file->seek(0, SEEK_FROM_START), ZIRK_OK);
    EXPECT_TRUE(file.readAll() == bytes);
    EXPECT_EQ(server.numRequests(), 2);
}

// After a seek, a read must return as soon as the requested bytes have arrived. It must not wait for the rest of the
// block.
TEST(FileNet, AReadReturnsAsSoonAsTheRequestedBytesHaveArrived)
{
    const std::string bytes = randomBytes(300'000);
    HttpServer server(
        [&](HttpConnection &client)
        {
            const size_t rangeHeader = client.request.find("Range: bytes=");
            const size_t firstByte =
                rangeHeader == std::string::npos ? 0 : std::stoul(client.request.substr(rangeHeader + 13));
            client.send((firstByte ? "HTTP/1.1 206 Partial Content\r\n" : "HTTP/1.1 200 OK\r\n") +
                        std::string("Accept-Ranges: bytes\r\nContent-Length: ") + std::to_string(300'000 - firstByte) +
                        "\r\n\r\n" + bytes.substr(firstByte, 9000));
            client.sendNothingMore();
        });
    RemoteFile file(server.url("/song"));
    ASSERT_EQ(file->enableDoubleBuffer(65536), ZIRK_OK);
    for (const int position : {200'000, 60'000, 290'000, 130'000})
    {
        std::string part(5000, 0);
        ASSERT_EQ(file->seek(position, SEEK_FROM_START), ZIRK_OK);
        ASSERT_EQ(file->read(part.data(), 1, 5000, nullptr), ZIRK_OK) << position;
        EXPECT_TRUE(part == bytes.substr(size_t(position), 5000)) << position;
    }
}

// --- The sockets themselves

TEST(Sockets, ListenAcceptAndReportThatACallWouldBlock)
{
    LogCapture log;
    ZIRK_OS_SOCKET listener = ZIRK_OS_NO_SOCKET;
    unsigned short port = 20'000;
    while (ZIRK_OS_Net_Listen(port, true, true, &listener) != ZIRK_OK && port < 21'000)
        ++port;
    ZIRK_OS_SOCKET secondListener, server, client;
    EXPECT_EQ(ZIRK_OS_Net_Listen(port, true, true, &secondListener), ZIRK_ERR_NET_SOCKET_FAULT);
    EXPECT_TRUE(log.contains("is currently in use.")) << log.text();
    EXPECT_EQ(ZIRK_OS_Net_Accept(listener, true, &server), ZIRK_ERR_NET_PENDING);
    ASSERT_EQ(ZIRK_OS_Net_Connect("localhost", port, true, 5000, nullptr, &client), ZIRK_OK);
    ASSERT_EQ(ZIRK_OS_Net_WaitForData(listener, 5000), ZIRK_OK);
    ASSERT_EQ(ZIRK_OS_Net_Accept(listener, false, &server), ZIRK_OK);

    char received[16];
    uint32_t receivedBytes;
    EXPECT_EQ(ZIRK_OS_Net_Read(client, received, 5, &receivedBytes), ZIRK_ERR_NET_PENDING);
    EXPECT_EQ(ZIRK_OS_Net_Write(server, "abc", 3, &receivedBytes), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_Net_WaitForData(client, 5000), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_Net_Read(client, received, 5, &receivedBytes), ZIRK_ERR_NET_PENDING);
    EXPECT_EQ(receivedBytes, 3u); // of the 5 that were requested
    EXPECT_EQ(ZIRK_OS_Net_Close(server), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_Net_WaitForData(client, 5000), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_Net_Read(client, received, 5, &receivedBytes), ZIRK_ERR_FILE_EOF);
    EXPECT_EQ(ZIRK_OS_Net_Close(client), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_Net_Close(listener), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_Net_Close(ZIRK_OS_NO_SOCKET), ZIRK_OK);
}
