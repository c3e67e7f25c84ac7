// Splits addresses such as "http://user:password@host:port/path" into their parts, and follows redirects.
#include "file/url.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

#include <algorithm>
#include <charconv>
#include <cstring>

constexpr uint32_t kLongestCredentials = 4095; // bytes of "user:password", before they are encoded in Base64

bool isURL(const char *name)
{
    for (const char *scheme : {"http://", "http:\\\\", "https://", "https:\\\\", "mms://", "mms:\\\\"})
        if (ZIRK_strnicmp(name, scheme, int(std::strlen(scheme))) == 0)
            return true;
    return false;
}

// Returns the text after the last '@'. A password may contain an '@' too.
static const char *skipCredentials(const char *text, const char *end)
{
    const char *hostStart = text;
    for (const char *c = text; c < end; ++c)
        if (*c == '@')
            hostStart = c + 1;
    return hostStart;
}

const char *hostInURL(const char *url)
{
    const char *const afterScheme = std::strchr(url, ':') + 3;
    return skipCredentials(afterScheme, afterScheme + std::strcspn(afterScheme, "/"));
}

ZIRK_RESULT ZIRK_Net_EncodeBase64(const char *text, uint32_t length, char *output, uint32_t size)
{
    static constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    ZIRK_REQUIRE((uint64_t(length) + 2) / 3 * 4 < size, ZIRK_ERR_BAD_ARGUMENT);
    const auto byte = [&](uint32_t i) { return i < length ? uint8_t(text[i]) : 0u; };
    for (uint32_t i = 0; i < length; i += 3)
    {
        const uint32_t bits = byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2);
        *output++ = kDigits[bits >> 18];
        *output++ = kDigits[bits >> 12 & 63];
        *output++ = i + 1 < length ? kDigits[bits >> 6 & 63] : '=';
        *output++ = i + 2 < length ? kDigits[bits & 63] : '=';
    }
    *output = 0;
    return ZIRK_OK;
}

// True when the text has control characters. An address with a line end could add false headers to an HTTP request.
static bool hasControlCharacters(const char *text, uint32_t length)
{
    return std::any_of(text, text + length, [](char c) { return uint8_t(c) < ' ' || c == 127; });
}

ZIRK_RESULT NetServer::parse(const char *text, uint32_t length)
{
    *this = {};
    ZIRK_REQUIRE(!hasControlCharacters(text, length), ZIRK_ERR_BAD_ARGUMENT);
    const char *const end = text + length;
    const char *const hostStart = skipCredentials(text, end);
    if (hostStart > text)
    {
        const uint32_t loginLength = uint32_t(hostStart - text) - 1;
        ZIRK_REQUIRE(loginLength <= kLongestCredentials, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_TRY(ZIRK_Net_EncodeBase64(text, loginLength, credentials, sizeof credentials));
    }
    const char *const colon = std::find(hostStart, end, ':');
    ZIRK_REQUIRE(colon > hostStart && colon - hostStart < int(sizeof host), ZIRK_ERR_BAD_ARGUMENT);
    std::copy(hostStart, colon, host);
    if (colon != end)
    {
        const auto [portEnd, error] = std::from_chars(colon + 1, end, port);
        ZIRK_REQUIRE(error == std::errc() && portEnd == end && port, ZIRK_ERR_BAD_ARGUMENT);
    }
    return ZIRK_OK;
}

ZIRK_RESULT URL::parse(const char *url)
{
    ZIRK_REQUIRE(isURL(url), ZIRK_ERR_BAD_ARGUMENT);
    isMms = ZIRK_strnicmp(url, "mms", 3) == 0;
    isHttps = ZIRK_strnicmp(url, "https", 5) == 0;
    const char *const serverStart = std::strchr(url, ':') + 3;
    const char *addressEnd = serverStart + std::strlen(serverStart);
    while (addressEnd > serverStart && std::strchr(" \t\n", addressEnd[-1]))
        --addressEnd;
    const char *const pathStart = std::find(serverStart, addressEnd, '/');
    ZIRK_TRY(NetServer::parse(serverStart, uint32_t(pathStart - serverStart)));

    const uint32_t pathLength = uint32_t(addressEnd - pathStart);
    ZIRK_REQUIRE(pathLength < sizeof path && !hasControlCharacters(pathStart, pathLength), ZIRK_ERR_BAD_ARGUMENT);
    path[0] = '/';
    std::copy(pathStart, addressEnd, path);
    path[std::max(pathLength, 1u)] = 0;
    return ZIRK_OK;
}

// Removes "." and ".." from a path: "/a/./b/../c" becomes "/a/c".
static void resolveDots(char *path)
{
    char *const pathEnd = path + std::strcspn(path, "?");
    char *resolvedEnd = path;
    for (char *name = path; name < pathEnd;) // each `name` includes the slash before it
    {
        char *const nextName = std::find(name + 1, pathEnd, '/');
        const bool isCurrentFolder = nextName - name == 2 && name[1] == '.';
        const bool isParentFolder = nextName - name == 3 && name[1] == '.' && name[2] == '.';
        while (isParentFolder && resolvedEnd > path && *--resolvedEnd != '/')
            ;
        if (!isCurrentFolder && !isParentFolder)
            resolvedEnd = std::copy(name, nextName, resolvedEnd);
        else if (nextName == pathEnd)
            *resolvedEnd++ = '/';
        name = nextName;
    }
    std::memmove(resolvedEnd, pathEnd, std::strlen(pathEnd) + 1);
}

// Resolves `location` like a reference in RFC 3986, section 5.2.
ZIRK_RESULT URL::followRedirect(const char *location)
{
    constexpr char kScheme[] = "http:";
    char target[sizeof kScheme + sizeof path + sizeof host];
    const bool lacksOnlyScheme = location[0] == '/' && location[1] == '/'; // "//server/path"
    const uint32_t locationLength = uint32_t(std::strcspn(location, "#")); // the fragment after "#" is never sent
    const uint32_t schemeLength = lacksOnlyScheme ? sizeof kScheme - 1 : 0;
    ZIRK_REQUIRE(schemeLength + locationLength < sizeof target && !hasControlCharacters(location, locationLength),
                 ZIRK_ERR_BAD_ARGUMENT);
    std::memcpy(target, kScheme, schemeLength);
    std::memcpy(target + schemeLength, location, locationLength);
    target[schemeLength + locationLength] = 0;
    if (isURL(target))
        return parse(target);

    // A relative address: another path on the same server, another name in the same folder, or another query.
    uint32_t keptLength = 0;
    if (!locationLength)
        keptLength = ZIRK_strlen(path);
    else if (location[0] == '?')
        keptLength = uint32_t(std::strcspn(path, "?"));
    else
        for (uint32_t i = 0; location[0] != '/' && path[i] && path[i] != '?'; ++i)
            if (path[i] == '/')
                keptLength = i + 1;
    ZIRK_REQUIRE(keptLength + locationLength < sizeof path, ZIRK_ERR_BAD_ARGUMENT);
    std::memcpy(path + keptLength, target, locationLength + 1);
    resolveDots(path);
    return ZIRK_OK;
}

bool URL::isSameServer(const URL &other) const
{
    return port == other.port && ZIRK_stricmp(host, other.host) == 0;
}
