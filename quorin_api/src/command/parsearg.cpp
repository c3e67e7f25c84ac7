#include "command/parsearg.h"

#include "runtime/debug.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>

static bool isLineEnd(char c)
{
    return c == '\n' || c == '\r';
}

ZIRK_RESULT ZIRK_ParseNextField(char *&cursor, char *&field)
{
    char *c = cursor;
    while (*c == ' ' || *c == '\t' || isLineEnd(*c))
        ++c;
    cursor = c;
    ZIRK_REQUIRE(*c, ZIRK_ERR_FORMAT);
    field = c;
    char *lastBrace = nullptr;
    bool isInsideQuotes = false;
    int depth = 0;
    for (; *c && !isLineEnd(*c); ++c)
    {
        if (*c == '"')
            isInsideQuotes = !isInsideQuotes;
        else if (isInsideQuotes)
            continue;
        else if (*c == '{')
            ++depth;
        else if (*c == '}')
        {
            lastBrace = c;
            if (depth == 0) // the brace closes the list that contains the field
                break;
            --depth;
        }
        else if (*c == ',' && depth == 0)
            break;
    }
    cursor = c;
    ZIRK_REQUIRE(!isInsideQuotes && depth == 0, ZIRK_ERR_FORMAT);
    if (*c && *c != '}')
        *cursor++ = 0; // ends the text of the field, in place of the comma or line break
    if (*field == '{' && lastBrace)
    {
        ++field;
        *lastBrace = 0;
    }
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_ParseTextField(char *&cursor, int fieldsAfter, char *&field)
{
    field = cursor += std::strspn(cursor, " \t");
    char *end = field + std::strcspn(field, "\r\n");
    *end = 0;
    cursor = end;
    for (; fieldsAfter > 0; --fieldsAfter) // each step moves `end` back to the previous comma
    {
        do
            ZIRK_REQUIRE(end-- != field, ZIRK_ERR_FORMAT);
        while (*end != ',');
        cursor = end + 1;
    }
    *end = 0;
    return ZIRK_OK;
}

// Ignores characters after the number.
template <class T> static ZIRK_RESULT parseNumber(char *&cursor, T &value, int base = 10)
{
    char *field;
    ZIRK_TRY(ZIRK_ParseNextField(cursor, field));
    const std::from_chars_result read = std::from_chars(field, field + std::strlen(field), value, base);
    ZIRK_ASSERT_TEXT(read.ec == std::errc(), "ret == 1", ZIRK_ERR_FORMAT);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_ParseArg(char *&cursor, int32_t &value)
{
    return parseNumber(cursor, value);
}

// Some captures contain negative numbers for unsigned values, such as -1 for a stop mode.
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, uint32_t &value)
{
    int64_t number;
    ZIRK_TRY(parseNumber(cursor, number));
    ZIRK_ASSERT_TEXT(number >= INT32_MIN && number <= UINT32_MAX, "ret == 1", ZIRK_ERR_FORMAT);
    value = uint32_t(number);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_ParseArg(char *&cursor, uint64_t &value)
{
    return parseNumber(cursor, value);
}

ZIRK_RESULT ZIRK_ParseArg(char *&cursor, const void *&value)
{
    char *field;
    ZIRK_TRY(ZIRK_ParseNextField(cursor, field));
    if (field[0] == '0' && field[1] == 'x')
        field += 2;
    uintptr_t address = 0;
    const bool isNull = std::strcmp(field, "(nil)") == 0;
    const std::from_chars_result read = std::from_chars(field, field + std::strlen(field), address, 16);
    ZIRK_ASSERT_TEXT(isNull || read.ec == std::errc(), "ret == 1", ZIRK_ERR_FORMAT);
    value = reinterpret_cast<const void *>(address);
    return ZIRK_OK;
}

// Infinity and NaN as various C libraries print them: "1.#INF", "-1.#IND".
static ZIRK_RESULT parseInfinityOrNaN(const char *field, float &value)
{
    const uint32_t sign = *field == '-' ? 0x80000000 : 0;
    if (std::strstr(field, "INF"))
        value = std::bit_cast<float>(0x7F800000 | sign);
    else if (std::strstr(field, "IND"))
        value = std::bit_cast<float>(0x7FC00000 | sign);
    else if (std::strstr(field, "NAN") || std::strstr(field, "nan") || std::strstr(field, "NaN"))
        value = std::bit_cast<float>(0x7FFFFFFF | sign);
    else
        return ZIRK_ERR_FORMAT;
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_ParseArg(char *&cursor, float &value)
{
    char *field;
    ZIRK_TRY(ZIRK_ParseNextField(cursor, field));
    const char *end = field + std::strlen(field);
    const std::from_chars_result read = std::from_chars(field, end, value);
    if (read.ec == std::errc::result_out_of_range)
    {
        // The number is too large or too small for a float. So `value` becomes infinity or 0.
        double doubleValue = 0;
        ZIRK_REQUIRE(std::from_chars(field, end, doubleValue).ec == std::errc(), ZIRK_ERR_FORMAT);
        value = float(doubleValue);
    }
    else if (read.ec != std::errc())
        value = 0; // the field is empty, or doesn't start with a number
    if (read.ptr == end)
        return ZIRK_OK;
    if (*read.ptr == ' ') // the text after the space is ignored
    {
        ZIRK_ASSERT_TEXT(read.ptr != field, "end != field", ZIRK_ERR_FORMAT);
        return ZIRK_OK;
    }
    return parseInfinityOrNaN(field, value);
}

ZIRK_RESULT ZIRK_ParseArg(char *&cursor, bool &value)
{
    char *field;
    ZIRK_TRY(ZIRK_ParseNextField(cursor, field));
    value = std::strcmp(field, "true") == 0;
    ZIRK_ASSERT_TEXT(value || std::strcmp(field, "false") == 0, "0", ZIRK_ERR_FORMAT);
    return ZIRK_OK;
}

// Accepts groups of digits without their leading zeros.
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, ZIRK_GUID &value)
{
    char *field;
    ZIRK_TRY(ZIRK_ParseNextField(cursor, field));
    const char *next = field, *end = field + std::strlen(field);
    uint32_t numbers[11]; // Data1, Data2, Data3, and the eight bytes of Data4
    for (int i = 0; i < 11; ++i)
    {
        const int maxDigits = i == 0 ? 8 : i < 3 ? 4 : 2;
        const bool hasDash = i < 3 || i == 4;
        const std::from_chars_result read = std::from_chars(next, std::min(next + maxDigits, end), numbers[i], 16);
        next = read.ptr;
        ZIRK_ASSERT_TEXT(read.ec == std::errc() && (!hasDash || *next++ == '-'), "ret == 11", ZIRK_ERR_FORMAT);
    }
    value.Data1 = numbers[0];
    value.Data2 = static_cast<unsigned short>(numbers[1]);
    value.Data3 = static_cast<unsigned short>(numbers[2]);
    std::copy_n(numbers + 3, 8, value.Data4);
    return ZIRK_OK;
}
