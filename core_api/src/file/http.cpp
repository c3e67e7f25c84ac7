#include "file/http.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

#include <charconv>
#include <cstring>

// The number at the start of the text; false when there is none or it is too large.
template <class T> static bool readNumber(const char *text, T *value, int base = 10)
{
    return std::from_chars(text, text + std::strlen(text), *value, base).ec == std::errc();
}

// The value of the header `name`; null when the line contains another header.
static const char *headerValue(const char *line, const char *name)
{
    const int nameLength = int(std::strlen(name));
    if (ZIRK_strnicmp(line, name, nameLength) != 0 || line[nameLength] != ':')
        return nullptr;
    return line + nameLength + 1 + std::strspn(line + nameLength + 1, " \t");
}

// Whether the line contains the header `name`, with a value that starts with `valuePrefix`.
static bool headerStartsWith(const char *line, const char *name, const char *valuePrefix)
{
    const char *const value = headerValue(line, name);
    return value && ZIRK_strnicmp(value, valuePrefix, int(std::strlen(valuePrefix))) == 0;
}

ZIRK_RESULT HttpHead::readStatus(const char *line)
{
    for (const char *protocol : {"HTTP/1.0 ", "HTTP/1.1 ", "ICY "})
        if (std::strncmp(line, protocol, std::strlen(protocol)) == 0)
            return readNumber(line + std::strcspn(line, " ") + 1, &status) ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
    return ZIRK_ERR_BAD_ARGUMENT;
}

// Adds a tag with a text. With `unique`, it replaces a tag of the same name. The length of a text tag includes the
// terminating 0.
static ZIRK_RESULT addText(Metadata &tags, ZIRK_TAGTYPE type, const char *name, const char *text, bool unique)
{
    return tags.addTag(type, name, text, ZIRK_strlen(text) + 1, ZIRK_TAGDATATYPE_STRING, unique);
}

ZIRK_RESULT HttpHead::readHeader(const char *line)
{
    constexpr struct
    {
        const char *name;
        ZIRK_TAGTYPE type;
    } kTags[] = {
        {"icy-br", ZIRK_TAGTYPE_ICY},          {"icy-pub", ZIRK_TAGTYPE_ICY},
        {"icy-notice1", ZIRK_TAGTYPE_ICY},     {"icy-notice2", ZIRK_TAGTYPE_ICY},
        {"icy-name", ZIRK_TAGTYPE_ICY},        {"icy-genre", ZIRK_TAGTYPE_ICY},
        {"icy-url", ZIRK_TAGTYPE_ICY},         {"icy-irc", ZIRK_TAGTYPE_ICY},
        {"icy-icq", ZIRK_TAGTYPE_ICY},         {"icy-aim", ZIRK_TAGTYPE_ICY},
        {"ice-bitrate", ZIRK_TAGTYPE_ICECAST}, {"ice-description", ZIRK_TAGTYPE_ICECAST},
        {"ice-public", ZIRK_TAGTYPE_ICECAST},  {"ice-name", ZIRK_TAGTYPE_ICECAST},
        {"ice-genre", ZIRK_TAGTYPE_ICECAST},   {"ice-url", ZIRK_TAGTYPE_ICECAST},
        {"ice-irc", ZIRK_TAGTYPE_ICECAST},     {"ice-icq", ZIRK_TAGTYPE_ICECAST},
        {"ice-aim", ZIRK_TAGTYPE_ICECAST},     {"ice-audio-info", ZIRK_TAGTYPE_ICECAST},
        {"ice-private", ZIRK_TAGTYPE_ICECAST},
    };
    if (const char *value = headerValue(line, "Content-Length"); value && !readNumber(value, &length))
        length = 0xFFFFFFFF;
    if (const char *value = headerValue(line, "icy-metaint"); value && !readNumber(value, &titleInterval))
        titleInterval = 0;
    if (const char *value = headerValue(line, "Location"); value && ZIRK_strlen(value) < sizeof location)
        std::memcpy(location, value, ZIRK_strlen(value) + 1);
    acceptsRanges |= headerStartsWith(line, "Accept-Ranges", "bytes");
    isChunked |= headerStartsWith(line, "Transfer-Encoding", "chunked");
    isSandboxed |= headerStartsWith(line, "Content-Security-Policy", "sandbox");

    for (const auto &tag : kTags)
        if (const char *value = headerValue(line, tag.name))
        {
            if (!tags)
                tags = make<Metadata>();
            ZIRK_REQUIRE(tags, ZIRK_ERR_NO_MEMORY);
            return addText(*tags, tag.type, tag.name, value, /*unique*/ false);
        }
    return ZIRK_OK;
}

// Copies the text of a field such as "StreamTitle='...';" to `value`. The text may contain quotes and semicolons: only
// a quote followed by a semicolon ends the text.
static bool readField(const char *text, const char *name, char *value, uint32_t size)
{
    const char *const fieldStart = ZIRK_strstr(text, name);
    if (!fieldStart)
        return false;
    const char *const valueStart = fieldStart + std::strlen(name);
    const char *const valueEnd = ZIRK_strstr(valueStart, "';");
    uint32_t valueLength = valueEnd ? uint32_t(valueEnd - valueStart) : ZIRK_strlen(valueStart);
    if (!valueEnd && valueLength && valueStart[valueLength - 1] == '\'')
        --valueLength;
    valueLength = valueLength < size ? valueLength : size - 1;
    std::memcpy(value, valueStart, valueLength);
    value[valueLength] = 0;
    return true;
}

ZIRK_RESULT readStreamTitles(const char *text, Metadata &tags)
{
    char value[4096];
    // The title has the form "artist - title". If there is no " - ", the whole text becomes the artist.
    if (readField(text, "StreamTitle='", value, sizeof value))
    {
        char *const separator = const_cast<char *>(ZIRK_strstr(value, " - "));
        if (separator)
            *separator = 0;
        ZIRK_TRY(addText(tags, ZIRK_TAGTYPE_ICY, "ARTIST", value, /*unique*/ true));
        if (separator)
            ZIRK_TRY(addText(tags, ZIRK_TAGTYPE_ICY, "TITLE", separator + 3, /*unique*/ true));
    }
    if (readField(text, "StreamUrl='", value, sizeof value))
        ZIRK_TRY(addText(tags, ZIRK_TAGTYPE_ICY, "StreamUrl", value, /*unique*/ true));
    return ZIRK_OK;
}

bool readChunkLength(const char *line, uint64_t *length)
{
    return readNumber(line, length, 16);
}
