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
    const char *host = text;
    for (const char *c = text; c < end; ++c)
        if (*c == '@')
            host = c + 1;
    return host;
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
    const char *end = serverStart + std::strlen(serverStart);
    while (end > serverStart && std::strchr(" \t\n", end[-1]))
        --end;
    const char *const pathStart = std::find(serverStart, end, '/');
    ZIRK_TRY(NetServer::parse(serverStart, uint32_t(pathStart - serverStart)));

    const uint32_t length = uint32_t(end - pathStart);
    ZIRK_REQUIRE(length < sizeof path && !hasControlCharacters(pathStart, length), ZIRK_ERR_BAD_ARGUMENT);
    path[0] = '/';
    std::copy(pathStart, end, path);
    path[std::max(length, 1u)] = 0;
    return ZIRK_OK;
}

// Removes "." and ".." from a path: "/a/./b/../c" becomes "/a/c".
static void resolveDots(char *path)
{
    char *const end = path + std::strcspn(path, "?");
    char *out = path;
    for (char *name = path; name < end;) // each `name` includes the slash before it
    {
        char *const next = std::find(name + 1, end, '/');
        const bool isCurrentFolder = next - name == 2 && name[1] == '.';
        const bool isParentFolder = next - name == 3 && name[1] == '.' && name[2] == '.';
        while (isParentFolder && out > path && *--out != '/')
            ;
        if (!isCurrentFolder && !isParentFolder)
            out = std::copy(name, next, out);
        else if (next == end)
            *out++ = '/';
        name = next;
    }
    std::memmove(out, end, std::strlen(end) + 1);
}

// Resolves `location` like a reference in RFC 3986, section 5.2.
ZIRK_RESULT URL::followRedirect(const char *location)
{
    constexpr char kScheme[] = "http:";
    char target[sizeof kScheme + sizeof path + sizeof host];
    const bool lacksOnlyScheme = location[0] == '/' && location[1] == '/'; // "//server/path"
    const uint32_t length = uint32_t(std::strcspn(location, "#"));         // the fragment after "#" is never sent
    const uint32_t schemeLength = lacksOnlyScheme ? sizeof kScheme - 1 : 0;
    ZIRK_REQUIRE(location[0] && schemeLength + length < sizeof target && !hasControlCharacters(location, length),
                 ZIRK_ERR_BAD_ARGUMENT);
    std::memcpy(target, kScheme, schemeLength);
    std::memcpy(target + schemeLength, location, length);
    target[schemeLength + length] = 0;
    if (isURL(target))
        return parse(target);

    // A relative address: another path on the same server, another name in the same folder, or another query.
    uint32_t keptLength = 0;
    if (!length)
        keptLength = ZIRK_strlen(path);
    else if (location[0] == '?')
        keptLength = uint32_t(std::strcspn(path, "?"));
    else
        for (uint32_t i = 0; location[0] != '/' && path[i] && path[i] != '?'; ++i)
            if (path[i] == '/')
                keptLength = i + 1;
    ZIRK_REQUIRE(keptLength + length < sizeof path, ZIRK_ERR_BAD_ARGUMENT);
    std::memcpy(path + keptLength, target, length + 1);
    resolveDots(path);
    return ZIRK_OK;
}

bool URL::isSameServer(const URL &other) const
{
    return port == other.port && ZIRK_stricmp(host, other.host) == 0;
}
