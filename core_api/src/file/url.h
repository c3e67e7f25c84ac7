// Names that lead over the network, and their parts.
#pragma once
#include "zirk_common.h"

// http, https and mms, with slashes of either kind.
bool isURL(const char *name);
// Where the host begins in a URL: behind a user and password.
const char *hostInURL(const char *url);

// "user:password@host:port": the credentials and the port may be left out.
struct NetServer
{
    ZIRK_RESULT parse(const char *text, uint32_t length);

    char host[256] = "";
    uint16_t port = 80;
    char credentials[5472] = ""; // as a Basic login sends them; empty when there are none
};

struct URL : NetServer
{
    ZIRK_RESULT parse(const char *url);
    // The address that a server sends us on to.
    ZIRK_RESULT follow(const char *location);
    bool isSameServer(const URL &other) const;

    char path[2048] = ""; // from the first slash on
    bool encrypted = false;
    bool mms = false;
};

// Standard Base64, with padding. ZIRK_ERR_BAD_ARGUMENT when it does not fit.
ZIRK_RESULT ZIRK_Net_EncodeBase64(const char *text, uint32_t length, char *output, uint32_t size);
