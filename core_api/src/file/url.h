// Network addresses: distinguishes them from file names, and splits them into their parts.
#pragma once
#include "zirk_common.h"

// True for the schemes http, https and mms, with slashes or backslashes.
bool isURL(const char *name);
// The part of a URL from the host name on, without user name and password.
const char *hostInURL(const char *url);

// "user:password@host:port": the credentials and the port may be left out.
struct NetServer
{
    ZIRK_RESULT parse(const char *text, uint32_t length);

    char host[256] = "";
    uint16_t port = 80;
    char credentials[5472] = ""; // "user:password" in Base64, as a Basic login sends it; empty if there is none
};

struct URL : NetServer
{
    ZIRK_RESULT parse(const char *url);
    // Replaces the URL with the target of a redirect, which may be a relative address.
    ZIRK_RESULT followRedirect(const char *location);
    bool isSameServer(const URL &other) const;

    char path[2048] = ""; // the part after the host and port, from the first slash on, with the query
    bool isHttps = false;
    bool isMms = false; // the scheme is "mms", an old protocol for streams that the engine does not support
};

// Encodes `text` in standard Base64, with padding. Returns ZIRK_ERR_BAD_ARGUMENT when `output` is too small.
ZIRK_RESULT ZIRK_Net_EncodeBase64(const char *text, uint32_t length, char *output, uint32_t size);
