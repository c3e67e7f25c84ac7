// Network access for the whole process: the settings for proxy and time-out, and reads that fail after the time-out.
#pragma once
#include "runtime/os.h"

struct NetServer;

// Call Init before you use sockets, and Shutdown afterwards. The calls are counted, so several users can share the
// network.
ZIRK_RESULT ZIRK_Net_Init();
ZIRK_RESULT ZIRK_Net_Shutdown();

// "user:password@host:port"; the credentials and the port may be left out. Empty text removes the proxy.
ZIRK_RESULT ZIRK_Net_SetProxy(const char *proxy);
ZIRK_RESULT ZIRK_Net_GetProxy(char *buffer, int size);
// The parts of the proxy's address; false when no proxy is set.
bool ZIRK_Net_GetProxyServer(NetServer &server);
// The longest time in milliseconds to wait for a server.
ZIRK_RESULT ZIRK_Net_SetTimeout(int ms);
ZIRK_RESULT ZIRK_Net_GetTimeout(int *ms);

// A time limit that several reads can share. The time counts from the constructor. Another thread can set `cancelled`
// to end a wait early.
class NetWait
{
public:
    explicit NetWait(const std::atomic<bool> *cancelled = nullptr);
    // Waits until the socket has data. Returns ZIRK_ERR_NET_SOCKET_FAULT after the time limit, ZIRK_ERR_FILE_EOF when
    // cancelled.
    ZIRK_RESULT forData(ZIRK_OS_SOCKET socket) const;

private:
    const std::atomic<bool> *const mCancelled;
    uint32_t mStartMs = 0;
    uint32_t mTimeoutMs = 0;
};

// Reads exactly `size` bytes. After a failure `bytesRead` is the number of bytes that arrived.
ZIRK_RESULT ZIRK_Net_ReadTimeout(ZIRK_OS_SOCKET socket, void *buffer, uint32_t size, uint32_t *bytesRead,
                                 const NetWait &wait = NetWait());
// Reads one line, without its line end. Characters that don't fit into the buffer are dropped.
ZIRK_RESULT ZIRK_Net_ReadLine(ZIRK_OS_SOCKET socket, char *buffer, uint32_t size, const NetWait &wait = NetWait());
