// Reads a file from a server whose answers are the input of the fuzzer. Four zero bytes separate the answers. The
// client connects again after a redirect or a seek, and each connection gets the next answer. All connections go
// through a proxy on the loopback address, so the client never connects to another machine.
//
//     tests/fuzz/run http_fuzz [seconds] [corpus folder]
#include "file/file_net.h"
#include "runtime/global.h"

#include <arpa/inet.h>
#include <cstdlib>
#include <mutex>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace
{
std::mutex gMutex;
std::string gAnswers; // the answers that the server has not sent yet

std::string nextAnswer()
{
    std::lock_guard lock(gMutex);
    const size_t end = gAnswers.find(std::string(4, '\0'));
    const std::string answer = gAnswers.substr(0, end);
    gAnswers.erase(0, end == std::string::npos ? end : end + 4);
    return answer;
}

void serveAnswers(int listener)
{
    for (;;)
    {
        const int client = accept(listener, nullptr, nullptr);
        char request[65536];
        const ssize_t size = recv(client, request, sizeof request, 0);
        const std::string answer = nextAnswer();
        if (size > 0 && send(client, answer.data(), answer.size(), MSG_NOSIGNAL) >= 0)
            shutdown(client, SHUT_WR);
        // Waits until the client disconnects.
        while (recv(client, request, sizeof request, 0) > 0)
            ;
        close(client);
    }
}

bool startServer()
{
    gGlobal.incRef();
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    if (bind(listener, reinterpret_cast<sockaddr *>(&address), size) || listen(listener, 64) ||
        getsockname(listener, reinterpret_cast<sockaddr *>(&address), &size))
        abort();
    std::thread(serveAnswers, listener).detach();
    return ZIRK_Net_SetProxy(("127.0.0.1:" + std::to_string(ntohs(address.sin_port))).c_str()) == ZIRK_OK;
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    static const bool isStarted = startServer();
    if (!isStarted)
        abort();
    {
        std::lock_guard lock(gMutex);
        gAnswers.assign(reinterpret_cast<const char *>(data), size);
    }
    FileNet file;
    file.init(nullptr, 0, 2048);
    if (file.open("http://user:password@host.invalid/folder/song", 0, 0, nullptr) != ZIRK_OK)
        return 0;
    uint8_t bytes[5000];
    uint32_t got = 0;
    for (int i = 0; i < 20 && file.read(bytes, 1, sizeof bytes, &got) == ZIRK_OK; ++i)
        if (got > sizeof bytes)
            abort();
    file.seek(int(size), SEEK_FROM_START);
    file.read(bytes, 1, 100, &got);
    Metadata *tags = nullptr;
    if (file.getMetadata(&tags) == ZIRK_OK)
        Owned<Metadata>{tags};
    return 0;
}
