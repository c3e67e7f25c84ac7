#include "file/net.h"
#include "file/url.h"
#include "runtime/debug.h"
#include "runtime/global.h"
#include "runtime/lock.h"
#include "runtime/strings.h"

#include <algorithm>

constexpr int kDefaultTimeoutMs = 5000;
constexpr uint32_t kCancelCheckMs = 10; // how often a waiting thread checks for a cancel

// Guarded by gGlobal.mAsyncCrit, a lock for several settings and lists of the process.
static int gInitCount = 0;
static char gProxy[1024];

static std::atomic<int> gTimeoutMs = kDefaultTimeoutMs;

ZIRK_RESULT ZIRK_Net_Init()
{
    CritScope lock(gGlobal.mAsyncCrit);
    if (!gInitCount)
        ZIRK_TRY(ZIRK_OS_Net_Init());
    ++gInitCount;
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_Net_Shutdown()
{
    CritScope lock(gGlobal.mAsyncCrit);
    return --gInitCount ? ZIRK_OK : ZIRK_OS_Net_Shutdown();
}

// --- Settings

ZIRK_RESULT ZIRK_Net_SetProxy(const char *proxy)
{
    ZIRK_REQUIRE(proxy, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(ZIRK_strlen(proxy) < sizeof gProxy, ZIRK_ERR_TOO_LONG);
    if (*proxy)
    {
        NetServer server;
        ZIRK_TRY(server.parse(proxy, ZIRK_strlen(proxy)));
    }
    CritScope lock(gGlobal.mAsyncCrit);
    ZIRK_strcpy_safe(gProxy, proxy, sizeof gProxy);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_Net_GetProxy(char *buffer, int size)
{
    if (!buffer || size <= 0)
        return ZIRK_OK;
    CritScope lock(gGlobal.mAsyncCrit);
    ZIRK_strcpy_safe(buffer, gProxy, size);
    return ZIRK_OK;
}

bool ZIRK_Net_GetProxyServer(NetServer &server)
{
    CritScope lock(gGlobal.mAsyncCrit);
    return gProxy[0] && server.parse(gProxy, ZIRK_strlen(gProxy)) == ZIRK_OK;
}

ZIRK_RESULT ZIRK_Net_SetTimeout(int ms)
{
    ZIRK_REQUIRE(ms >= 0, ZIRK_ERR_BAD_ARGUMENT);
    gTimeoutMs = ms;
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_Net_GetTimeout(int *ms)
{
    ZIRK_REQUIRE(ms, ZIRK_ERR_BAD_ARGUMENT);
    *ms = gTimeoutMs;
    return ZIRK_OK;
}

// --- Reading

NetWait::NetWait(const std::atomic<bool> *cancelled)
    : mCancelled(cancelled), mStartMs(nowMs()), mTimeoutMs(uint32_t(gTimeoutMs.load()))
{
}

// The time limit counts from the constructor, so a server that sends single bytes slowly gets no more time than a
// silent one.
ZIRK_RESULT NetWait::forData(ZIRK_OS_SOCKET socket) const
{
    for (;;)
    {
        const uint32_t waitedMs = nowMs() - mStartMs;
        ZIRK_REQUIRE(!mCancelled || !*mCancelled, ZIRK_ERR_FILE_EOF);
        ZIRK_REQUIRE(waitedMs <= mTimeoutMs, ZIRK_ERR_NET_SOCKET_FAULT);
        const ZIRK_RESULT result = ZIRK_OS_Net_WaitForData(socket, std::min(kCancelCheckMs, mTimeoutMs - waitedMs + 1));
        // ZIRK_ERR_NET_PENDING: no data yet. All other results end the wait, also ZIRK_OK.
        ZIRK_REQUIRE(result == ZIRK_ERR_NET_PENDING, result);
    }
}

ZIRK_RESULT ZIRK_Net_ReadTimeout(ZIRK_OS_SOCKET socket, void *buffer, uint32_t size, uint32_t *bytesRead,
                                 const NetWait &wait)
{
    *bytesRead = 0;
    while (*bytesRead < size)
    {
        ZIRK_REQUIRE_OK(wait.forData(socket));
        uint32_t bytesReceived = 0;
        const ZIRK_RESULT result =
            ZIRK_OS_Net_Read(socket, static_cast<char *>(buffer) + *bytesRead, size - *bytesRead, &bytesReceived);
        *bytesRead += bytesReceived;
        ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_NET_PENDING, result);
    }
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_Net_ReadLine(ZIRK_OS_SOCKET socket, char *buffer, uint32_t size, const NetWait &wait)
{
    ZIRK_REQUIRE(buffer && size, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_RESULT result;
    uint32_t lineLength = 0;
    char nextChar = 0;
    uint32_t bytesReceived;
    while ((result = ZIRK_Net_ReadTimeout(socket, &nextChar, 1, &bytesReceived, wait)) == ZIRK_OK && nextChar != '\n')
        if (nextChar != '\r' && lineLength < size - 1)
            buffer[lineLength++] = nextChar;
    buffer[lineLength] = 0;
    return result;
}
