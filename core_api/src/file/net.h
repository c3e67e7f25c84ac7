// How the process reaches the network: the settings for all its streams and links, and reads that wait, but never for
// longer than those settings allow.
#pragma once
#include "runtime/os.h"

struct NetServer;

// Everybody who uses sockets starts the network first, and ends it after.
ZIRK_RESULT ZIRK_Net_Init();
ZIRK_RESULT ZIRK_Net_Shutdown();

// "user:password@host:port"; the credentials and the port may be left out. Empty text removes the proxy.
ZIRK_RESULT ZIRK_Net_SetProxy(const char *proxy);
ZIRK_RESULT ZIRK_Net_GetProxy(char *buffer, int size);
// The proxy taken apart; false when there is none.
bool ZIRK_Net_GetProxyServer(NetServer &server);
// Milliseconds that a peer may keep us waiting.
ZIRK_RESULT ZIRK_Net_SetTimeout(int ms);
ZIRK_RESULT ZIRK_Net_GetTimeout(int *ms);

// Begins when it is made, and ends after the network time-out or when another thread sets `cancelled`.
class NetWait
{
public:
    explicit NetWait(const std::atomic<bool> *cancelled = nullptr);
    // ZIRK_ERR_NET_SOCKET_FAULT when the time is over, ZIRK_ERR_FILE_EOF when it was cancelled.
    ZIRK_RESULT forData(ZIRK_OS_SOCKET socket) const;

private:
    const std::atomic<bool> *const mCancelled;
    uint32_t mStartMs = 0;
    uint32_t mTimeoutMs = 0;
};

// All `size` bytes. After a failure `bytesRead` says how many came.
ZIRK_RESULT ZIRK_Net_ReadTimeout(ZIRK_OS_SOCKET socket, void *buffer, uint32_t size, uint32_t *bytesRead,
                                 const NetWait &wait = NetWait());
// A line without its end. Of a longer one only what fits is kept.
ZIRK_RESULT ZIRK_Net_ReadLine(ZIRK_OS_SOCKET socket, char *buffer, uint32_t size, const NetWait &wait = NetWait());
