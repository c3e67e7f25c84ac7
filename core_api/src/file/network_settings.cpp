#include "file/network_settings.h"
#include "runtime/debug.h"
#include "runtime/global.h"
#include "runtime/lock.h"
#include "runtime/strings.h"

#include <cstring>

constexpr int kDefaultTimeoutMs = 5000;

static char gProxy[1024]; // the process's lock for what background threads share
static std::atomic<int> gTimeoutMs = kDefaultTimeoutMs;

ZIRK_RESULT ZIRK_Net_SetProxy(const char *proxy)
{
    ZIRK_REQUIRE(proxy, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(strlen(proxy) < sizeof gProxy, ZIRK_ERR_TOO_LONG);
    CritScope lock(gGlobal.mAsyncCrit);
    ZIRK_strcpy_safe(gProxy, proxy, sizeof gProxy);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_Net_GetProxy(char *buffer, int size)
{
    ZIRK_REQUIRE(buffer && size > 0, ZIRK_OK);
    CritScope lock(gGlobal.mAsyncCrit);
    ZIRK_strcpy_safe(buffer, gProxy, size);
    return ZIRK_OK;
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
