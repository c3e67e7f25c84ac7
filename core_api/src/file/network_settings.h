// How the process reaches the network: for the streams of all systems.
#pragma once
#include "zirk_common.h"

// "user:password@host:port"; the credentials and the port may be left out. Empty text removes the proxy.
ZIRK_RESULT ZIRK_Net_SetProxy(const char *proxy);
ZIRK_RESULT ZIRK_Net_GetProxy(char *buffer, int size);
// Milliseconds that a connection may take.
ZIRK_RESULT ZIRK_Net_SetTimeout(int ms);
ZIRK_RESULT ZIRK_Net_GetTimeout(int *ms);
