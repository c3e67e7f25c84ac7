// TCP sockets. ZIRK_OS_Net_Connect waits for the connection in short steps, so that the call can be cancelled.
#include "runtime/debug.h"
#include "runtime/os.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cerrno>
#include <dlfcn.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

constexpr int kPollMs = 10; // interval at which a waiting call checks whether it was cancelled
// If no data arrives for this time, the system checks whether the other side still exists. It repeats the check at this
// interval.
constexpr int kKeepAliveSeconds = 1;
constexpr int kBacklog = 3; // how many clients can wait for ZIRK_OS_Net_Accept

#define NET_LOG(level, ...) ZIRK_LOG(level, nullptr, __func__, __VA_ARGS__)

// Linux needs no initialisation for sockets.
ZIRK_RESULT ZIRK_OS_Net_Init()
{
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Net_Shutdown()
{
    return ZIRK_OK;
}

// Waits for an event of poll(): POLLIN or POLLOUT. Returns ZIRK_ERR_NET_PENDING after `timeoutMs`.
static ZIRK_RESULT waitFor(int socket, short event, uint32_t timeoutMs)
{
    pollfd request = {socket, event, 0};
    const int ready = poll(&request, 1, int(std::min<uint32_t>(timeoutMs, INT32_MAX)));
    if (ready > 0)
        return ZIRK_OK;
    return ready == 0 || errno == EINTR ? ZIRK_ERR_NET_PENDING : ZIRK_ERR_NET_SOCKET_FAULT;
}

static ZIRK_RESULT setBlocking(int socket, bool blocking)
{
    const int flags = fcntl(socket, F_GETFL);
    const bool isSet = fcntl(socket, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK) == 0;
    return isSet ? ZIRK_OK : ZIRK_ERR_NET_SOCKET_FAULT;
}

static ZIRK_RESULT setOptions(int socket, bool blocking)
{
    ZIRK_TRY(setBlocking(socket, blocking));
    const struct
    {
        int level, name, value;
        const char *failure;
    } options[] = {{SOL_SOCKET, SO_KEEPALIVE, 1, "setsockopt SO_KEEPALIVE failed %d\n"},
                   {IPPROTO_TCP, TCP_NODELAY, 1, "setsockopt TCP_NODELAY failed %d\n"},
                   {IPPROTO_TCP, TCP_KEEPIDLE, kKeepAliveSeconds, "WSAIoctl SIO_KEEPALIVE_VALS failed %d\n"},
                   {IPPROTO_TCP, TCP_KEEPINTVL, kKeepAliveSeconds, "WSAIoctl SIO_KEEPALIVE_VALS failed %d\n"}};
    for (const auto &option : options)
        if (setsockopt(socket, option.level, option.name, &option.value, sizeof option.value) != 0)
        {
            NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, option.failure, errno);
            return ZIRK_ERR_NET_SOCKET_FAULT;
        }
    return ZIRK_OK;
}

// ---- host names ----

namespace
{
// A lookup of a host name on a separate thread. The system's resolver can't be cancelled, but the caller can stop
// waiting for it. So caller and thread share this object, and the last of them deletes it.
struct Lookup
{
    char host[256];
    char port[8];
    int error = 0; // an error code of getaddrinfo
    addrinfo *addresses = nullptr;
    std::atomic<bool> isDone = false;
    std::atomic<int> ownerCount = 1; // the caller, and the thread while it runs

    void releaseOwner()
    {
        if (--ownerCount > 0)
            return;
        if (addresses)
            freeaddrinfo(addresses);
        delete this;
    }
};
} // namespace

// Fills `lookup.addresses`. Returns an error code of getaddrinfo, or 0.
static int findAddresses(Lookup &lookup, int flags)
{
    addrinfo hints = {};
    hints.ai_family = AF_UNSPEC;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_NUMERICSERV | flags;
    return getaddrinfo(lookup.host, lookup.port, &hints, &lookup.addresses);
}

static void *findAddressesInThread(void *argument)
{
    Lookup *const lookup = static_cast<Lookup *>(argument);
    lookup->error = findAddresses(*lookup, 0);
    lookup->isDone = true;
    lookup->releaseOwner();
    return nullptr;
}

// Prevents the host from unloading this library, because the lookup's thread may still run after the last engine system
// was released.
static void keepLibraryLoaded()
{
    Dl_info library;
    if (dladdr(reinterpret_cast<void *>(findAddressesInThread), &library))
        dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

// Gets the addresses of the host in `lookup`. A numeric address needs no thread.
static ZIRK_RESULT resolve(Lookup &lookup, uint32_t timeoutMs, const std::atomic<bool> *cancelled)
{
    lookup.error = findAddresses(lookup, AI_NUMERICHOST);
    pthread_t thread;
    if (lookup.error == EAI_NONAME)
    {
        ++lookup.ownerCount;
        if (const int error = pthread_create(&thread, nullptr, findAddressesInThread, &lookup))
        {
            --lookup.ownerCount;
            NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "getaddrinfo failed with %d (%d)\n", EAI_SYSTEM, error);
            return ZIRK_ERR_NO_MEMORY;
        }
        pthread_detach(thread);
        for (const uint32_t start = nowMs(); !lookup.isDone; ZIRK_OS_Time_Sleep(1))
        {
            const bool isCancelled = cancelled && *cancelled;
            if (!isCancelled && nowMs() - start < timeoutMs)
                continue;
            keepLibraryLoaded();
            return isCancelled ? ZIRK_ERR_FILE_EOF : ZIRK_ERR_NET_UNRESOLVED;
        }
    }
    if (lookup.error)
    {
        NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "getaddrinfo failed with %d (%d)\n", lookup.error, errno);
        return ZIRK_ERR_NET_UNRESOLVED;
    }
    return ZIRK_OK;
}

// ---- connections ----

static void logAttempt(const char *function, const addrinfo &address)
{
    char host[64] = "";
    char port[8] = "";
    getnameinfo(address.ai_addr, address.ai_addrlen, host, sizeof host, port, sizeof port,
                NI_NUMERICHOST | NI_NUMERICSERV);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, nullptr, function,
             address.ai_family == AF_INET6 ? "Attempting connection to '[%s]:%s'\n"
                                           : "Attempting connection to '%s:%s'\n",
             host, port);
}

// Connects `socket` to one address of the host.
static ZIRK_RESULT tryAddress(int socket, const addrinfo &address, uint32_t timeoutMs,
                              const std::atomic<bool> *cancelled)
{
    ZIRK_TRY(setOptions(socket, false));
    if (connect(socket, address.ai_addr, address.ai_addrlen) != 0 && errno != EINPROGRESS && errno != EINTR)
    {
        NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "connect failed with %d\n", errno);
        return ZIRK_ERR_NET_NO_CONNECTION;
    }
    ZIRK_RESULT result;
    for (const uint32_t start = nowMs(); (result = waitFor(socket, POLLOUT, kPollMs)) == ZIRK_ERR_NET_PENDING;)
    {
        ZIRK_REQUIRE(!cancelled || !*cancelled, ZIRK_ERR_FILE_EOF);
        if (nowMs() - start >= timeoutMs)
        {
            NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "select timed out\n");
            return ZIRK_ERR_NET_NO_CONNECTION;
        }
    }
    if (result != ZIRK_OK)
    {
        NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "select failed with %d\n", errno);
        return ZIRK_ERR_NET_NO_CONNECTION;
    }
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) != 0)
        NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "getsockopt failed with %d\n", error = errno);
    else if (error)
        NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "connect failed with %d\n", error);
    return error ? ZIRK_ERR_NET_NO_CONNECTION : ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Net_Connect(const char *host, unsigned short port, bool nonBlocking, unsigned int timeoutMs,
                                const std::atomic<bool> *cancelled, ZIRK_OS_SOCKET *handle)
{
    ZIRK_ASSERT(host, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(port, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(handle, ZIRK_ERR_BAD_ARGUMENT);
    *handle = ZIRK_OS_NO_SOCKET;
    ZIRK_REQUIRE(ZIRK_strlen(host) < sizeof(Lookup::host), ZIRK_ERR_NET_UNRESOLVED);
    // Not allocated from the memory pool, since the lookup's thread may run longer than the pool exists.
    Lookup *const lookup = new (std::nothrow) Lookup;
    ZIRK_REQUIRE(lookup, ZIRK_ERR_NO_MEMORY);
    ZIRK_strcpy_safe(lookup->host, host, sizeof lookup->host);
    ZIRK_snprintf(lookup->port, sizeof lookup->port, "%d", port);

    ZIRK_RESULT result = resolve(*lookup, timeoutMs, cancelled);
    if (result == ZIRK_OK)
    {
        result = ZIRK_ERR_NET_NO_CONNECTION;
        for (const addrinfo *address = lookup->addresses; address && result == ZIRK_ERR_NET_NO_CONNECTION;
             address = address->ai_next)
        {
            logAttempt(__func__, *address);
            const int newSocket = socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC, address->ai_protocol);
            if (newSocket < 0)
            {
                NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "socket failed with %d\n", errno);
                continue;
            }
            result = tryAddress(newSocket, *address, timeoutMs, cancelled);
            if (result == ZIRK_OK && !nonBlocking)
                result = setBlocking(newSocket, true);
            if (result == ZIRK_OK)
                *handle = newSocket;
            else
                close(newSocket);
        }
    }
    lookup->releaseOwner();
    return result;
}

// Makes a socket accept connections at a port: from all machines, or only from this one.
static ZIRK_RESULT startListening(int socket, uint16_t port, bool nonBlocking, bool allAddresses)
{
    ZIRK_TRY(setOptions(socket, !nonBlocking));
    const int enabled = 1; // so that the port can be used again immediately after it was closed
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &enabled, sizeof enabled);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(allAddresses ? INADDR_ANY : INADDR_LOOPBACK);
    const bool isBound = bind(socket, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0;
    if (isBound && listen(socket, kBacklog) == 0)
        return ZIRK_OK;
    if (errno == EADDRINUSE)
        NET_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Cannot listen for connections, port %hu is currently in use.\n", port);
    else if (errno == EACCES)
        NET_LOG(ZIRK_DEBUG_LEVEL_WARNING,
                "Binding to port %hu failed, permission denied. Ensure that port permissions are correctly "
                "configured.\n",
                port);
    else
        NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, isBound ? "listen failed %d\n" : "bind failed %d\n", errno);
    return ZIRK_ERR_NET_SOCKET_FAULT;
}

ZIRK_RESULT ZIRK_OS_Net_Listen(unsigned short port, bool nonBlocking, bool allAddresses, ZIRK_OS_SOCKET *handle)
{
    ZIRK_ASSERT(port, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(handle, ZIRK_ERR_BAD_ARGUMENT);
    *handle = ZIRK_OS_NO_SOCKET;
    const int newSocket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (newSocket < 0)
    {
        NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "socket failed %d\n", errno);
        return ZIRK_ERR_NET_SOCKET_FAULT;
    }
    const ZIRK_RESULT result = startListening(newSocket, port, nonBlocking, allAddresses);
    if (result == ZIRK_OK)
        *handle = newSocket;
    else
        close(newSocket);
    return result;
}

ZIRK_RESULT ZIRK_OS_Net_Accept(ZIRK_OS_SOCKET listening, bool nonBlocking, ZIRK_OS_SOCKET *clientHandle)
{
    ZIRK_ASSERT(clientHandle, ZIRK_ERR_BAD_ARGUMENT);
    *clientHandle = ZIRK_OS_NO_SOCKET;
    int client;
    do
        client = accept4(listening, nullptr, nullptr, SOCK_CLOEXEC);
    while (client < 0 && errno == EINTR);
    if (client < 0)
    {
        // There is no client, or it has already disconnected.
        ZIRK_REQUIRE(errno != EAGAIN && errno != ECONNABORTED, ZIRK_ERR_NET_PENDING);
        NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "accept failed %d\n", errno);
        return ZIRK_ERR_NET_SOCKET_FAULT;
    }
    const ZIRK_RESULT result = setOptions(client, !nonBlocking);
    if (result == ZIRK_OK)
        *clientHandle = client;
    else
        close(client);
    return result;
}

// ---- data ----

ZIRK_RESULT ZIRK_OS_Net_Read(ZIRK_OS_SOCKET socket, void *buff, unsigned int size, unsigned int *bytesRead)
{
    ZIRK_ASSERT(buff, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(bytesRead, ZIRK_ERR_BAD_ARGUMENT);
    *bytesRead = 0;
    while (*bytesRead < size)
    {
        const ssize_t count = recv(socket, static_cast<char *>(buff) + *bytesRead, size - *bytesRead, 0);
        if (count > 0)
            *bytesRead += uint32_t(count);
        else if (count == 0)
            return ZIRK_ERR_FILE_EOF;
        else if (errno == EAGAIN)
            return ZIRK_ERR_NET_PENDING;
        else if (errno == ECONNRESET)
        {
            NET_LOG(ZIRK_DEBUG_LEVEL_LOG, "Connection reset by peer.\n");
            return ZIRK_ERR_FILE_EOF;
        }
        else if (errno != EINTR)
        {
            NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "read failed %d\n", errno);
            return ZIRK_ERR_NET_SOCKET_FAULT;
        }
    }
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Net_Write(ZIRK_OS_SOCKET socket, const void *buff, unsigned int size, unsigned int *bytesWritten)
{
    ZIRK_ASSERT(buff, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(bytesWritten, ZIRK_ERR_BAD_ARGUMENT);
    *bytesWritten = 0;
    while (*bytesWritten < size)
    {
        const ssize_t count =
            send(socket, static_cast<const char *>(buff) + *bytesWritten, size - *bytesWritten, MSG_NOSIGNAL);
        if (count >= 0)
            *bytesWritten += uint32_t(count);
        else if (errno == EAGAIN)
            return ZIRK_ERR_NET_PENDING;
        else if (errno != EINTR)
        {
            NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "send failed %d\n", errno);
            return ZIRK_ERR_NET_SOCKET_FAULT;
        }
    }
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Net_WaitForData(ZIRK_OS_SOCKET socket, unsigned int timeoutMs)
{
    return waitFor(socket, POLLIN, timeoutMs);
}

void ZIRK_OS_Net_Disconnect(ZIRK_OS_SOCKET socket)
{
    shutdown(socket, SHUT_RDWR);
}

ZIRK_RESULT ZIRK_OS_Net_Close(ZIRK_OS_SOCKET socket)
{
    if (socket == ZIRK_OS_NO_SOCKET)
        return ZIRK_OK;
    shutdown(socket, SHUT_RDWR);
    if (close(socket) == 0)
        return ZIRK_OK;
    NET_LOG(ZIRK_DEBUG_LEVEL_ERROR, "closesocket failed %d\n", errno);
    return ZIRK_ERR_NET_SOCKET_FAULT;
}
