#include "runtime/strings.h"
#include "runtime/debug.h"
#include "runtime/memory.h"
#include "runtime/os.h"

#include <cstring>

// The length of a UTF-8 character, by its first byte; 1 for a byte that can't begin a character.
static int characterLength(char first)
{
    const auto byte = uint8_t(first);
    return byte >> 5 == 6 ? 2 : byte >> 4 == 14 ? 3 : byte >> 3 == 30 ? 4 : 1;
}

bool ZIRK_validate_utf8(const char *string)
{
    while (*string)
    {
        const int length = characterLength(*string);
        if (length == 1 && uint8_t(*string) >= 0x80)
            return false;
        for (int i = 1; i < length; ++i)
            if ((string[i] & 0xC0) != 0x80)
                return false;
        string += length;
    }
    return true;
}

char *ZIRK_strcpy_safe(char *destination, const char *src, int size)
{
    if (size <= 0)
        return destination;
    ZIRK_CHECK(ZIRK_validate_utf8(src));
    char *out = destination;
    for (int bytesLeft = size - 1; *src;)
    {
        if (characterLength(*src) > bytesLeft)
            break;
        const int length = int(strnlen(src, characterLength(*src))); // shorter if the text ends within the character
        memcpy(out, src, length);
        out += length;
        src += length;
        bytesLeft -= length;
    }
    *out = 0;
    return destination;
}

char *ZIRK_strcat_safe(char *dst, const char *source, int size)
{
    if (size <= 0)
        return dst;
    const int usedBytes = int(strnlen(dst, size));
    if (usedBytes == size)
        return dst;
    ZIRK_CHECK(ZIRK_validate_utf8(dst));
    ZIRK_strcpy_safe(dst + usedBytes, source, size - usedBytes);
    return dst;
}

char *ZIRK_strfromlatin1(char *dest, int size, const char *source)
{
    if (size <= 0)
        return dest;
    int usedBytes = 0;
    for (; *source && usedBytes < size - 2; ++source)
    {
        const auto byte = uint8_t(*source);
        if (byte >= 0x80)
            dest[usedBytes++] = char(0xC0 + (byte >> 6));
        dest[usedBytes++] = byte >= 0x80 ? char(0x80 + (byte & 0x3F)) : *source;
    }
    dest[usedBytes] = 0;
    ZIRK_CHECK(ZIRK_validate_utf8(dest));
    return dest;
}

int ZIRK_vsnprintf(char *buffer, int size, const char *format, va_list arguments)
{
    if (size <= 0)
        return 0;
    const int length = ZIRK_OS_Format(buffer, size, format, arguments);
    buffer[size - 1] = 0;
    return length < 0 || length >= size ? size : length;
}

int ZIRK_snprintf(char *buffer, int size, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = ZIRK_vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

uint32_t ZIRK_strlen(const char *string)
{
    return uint32_t(strlen(string));
}

char ZIRK_tolower(char character)
{
    return character >= 'A' && character <= 'Z' ? char(character + 32) : character;
}

static int8_t signedValue(char character)
{
    return int8_t(character);
}

static int8_t lowerCaseValue(char character)
{
    return int8_t(ZIRK_tolower(character));
}

// Compares at most `n` characters, each converted by `CharacterValue`. Returns the difference between the first two
// characters that differ, as signed numbers; 0 when all are equal.
template <auto CharacterValue> static int compare(const char *a, const char *b, int64_t n)
{
    for (; n > 0; --n, ++a, ++b)
    {
        const int difference = CharacterValue(*a) - CharacterValue(*b);
        if (difference != 0 || *a == 0)
            return difference;
    }
    return 0;
}

int ZIRK_strcmp(const char *a, const char *b)
{
    return compare<signedValue>(a, b, INT64_MAX);
}

int ZIRK_strncmp(const char *a, const char *b, int n)
{
    return compare<signedValue>(a, b, n);
}

int ZIRK_stricmp(const char *a, const char *b)
{
    return compare<lowerCaseValue>(a, b, INT64_MAX);
}

int ZIRK_strnicmp(const char *a, const char *b, int n)
{
    return compare<lowerCaseValue>(a, b, n);
}

const char *ZIRK_strchr(const char *string, char character)
{
    return character ? strchr(string, character) : nullptr;
}

const char *ZIRK_strrchr(const char *string, char character)
{
    return character ? strrchr(string, character) : nullptr;
}

const char *ZIRK_strstr(const char *haystack, const char *needle)
{
    return strstr(haystack, needle);
}

char *ZIRK_strupr(char *string)
{
    for (char *p = string; *p; ++p)
        if (*p >= 'a' && *p <= 'z')
            *p = char(*p - 32);
    return string;
}

uint32_t ZIRK_hextoi(const char *string)
{
    uint32_t value = 0;
    for (; string && *string; ++string)
    {
        const char digit = ZIRK_tolower(*string);
        value = value * 16 + (digit >= '0' && digit <= '9'   ? digit - '0'
                              : digit >= 'a' && digit <= 'f' ? digit - 'a' + 10
                                                             : 0);
    }
    return value;
}

const char *ZIRK_skipWhitespace(const char *string)
{
    return string + strspn(string, " \t\n");
}

char *ZIRK_strdup(const char *string)
{
    const uint32_t size = ZIRK_strlen(string) + 1;
    auto *copy = static_cast<char *>(MemPool::global().alloc(size));
    return copy ? ZIRK_strcpy_safe(copy, string, int(size)) : nullptr;
}

uint16_t *ZIRK_strdupW(const uint16_t *string)
{
    uint32_t unitCount = 1;
    while (string[unitCount - 1])
        ++unitCount;
    void *copy = MemPool::global().alloc(uint64_t(unitCount) * sizeof *string);
    return static_cast<uint16_t *>(copy ? memcpy(copy, string, unitCount * sizeof *string) : nullptr);
}

void ZIRK_strncpyW(uint16_t *destination, const uint16_t *source, int n)
{
    while (n-- > 0 && (*destination++ = *source++))
    {
    }
}

void ZIRK_narrowInPlace(void *buffer)
{
    auto *bytes = static_cast<char *>(buffer);
    if (!bytes)
        return;
    size_t i = 0;
    for (; bytes[2 * i]; ++i)
        bytes[i] = bytes[2 * i];
    bytes[i] = 0;
}

void ZIRK_GUID_FROM_NAME(const void *src, ZIRK_GUID *guid)
{
    if (!ZIRK_CHECK(src) || !ZIRK_CHECK(guid))
        return;
    // 128-bit FNV-1a with its published constants.
    using Hash = unsigned __int128;
    constexpr Hash prime = Hash(1) << 88 | 0x13B;
    Hash hash = Hash(0x6c62272e07bb0142) << 64 | 0x62b821756295c58d;
    for (const auto *p = static_cast<const uint8_t *>(src); *p; p += 2)
    {
        hash = (hash ^ p[0]) * prime;
        hash = (hash ^ p[1]) * prime;
    }
    guid->Data1 = uint32_t(hash);
    guid->Data2 = uint16_t(hash >> 32);
    guid->Data3 = uint16_t(hash >> 48);
    for (int i = 0; i < 8; ++i)
        guid->Data4[i] = uint8_t(hash >> (64 + 8 * i));
}

char *ZIRK_hideCredentials(char *destination, const char *name, int size)
{
    const char *colon = strchr(name, ':');
    const bool isUrl = colon && (!strncmp(colon, "://", 3) || !strncmp(colon, ":\\\\", 3));
    // Searches for the last '@', because the password may also contain this character.
    const char *atSign = isUrl ? strrchr(colon, '@') : nullptr;
    if (!atSign)
        return ZIRK_strcpy_safe(destination, name, size);
    ZIRK_snprintf(destination, size, "%.*s***%s", int(colon + 3 - name), name, atSign);
    return destination;
}
