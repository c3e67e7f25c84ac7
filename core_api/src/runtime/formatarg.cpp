// Writes the arguments of API calls as text.
#include "runtime/formatarg.h"
#include "runtime/strings.h"

#include <charconv>
#include <cmath>
#include <cstring>

static constexpr int kMaxNumberLength = 24; // "-9223372036854775808"

// Writes a number in the same way in every locale.
template <class T, class... Format> static int writeNumber(char *buffer, int capacity, T value, Format... format)
{
    char text[kMaxNumberLength];
    const bool fitsInBuffer = capacity >= kMaxNumberLength;
    char *start = fitsInBuffer ? buffer : text;
    char *end = std::to_chars(start, start + kMaxNumberLength - 1, value, format...).ptr;
    *end = 0;
    return fitsInBuffer ? int(end - start) : ZIRK_FormatArg(buffer, capacity, static_cast<const char *>(text));
}

int ZIRK_FormatArg(char *buffer, int capacity, int32_t value)
{
    return writeNumber(buffer, capacity, value);
}

int ZIRK_FormatArg(char *buffer, int capacity, uint32_t value)
{
    return writeNumber(buffer, capacity, value);
}

int ZIRK_FormatArg(char *buffer, int capacity, uint64_t value)
{
    return writeNumber(buffer, capacity, value);
}

// Writes a number from 0.001 to 999999 with six significant digits, and returns the end of the text. A capture writes
// thousands of positions in each second, and std::to_chars takes three times as long. The products are exact: they have
// less than the 53 bits of a double.
static char *writeSixDigits(char *start, char *capacityEnd, float value)
{
    int32_t scale = 1, decimals = 0;
    for (; value * double(scale) < 100000; ++decimals)
        scale *= 10;
    auto digits = int32_t(std::lrint(value * double(scale)));
    for (; digits % 10 == 0 && decimals > 0; --decimals)
        digits /= 10, scale /= 10;
    char *const point = std::to_chars(start, capacityEnd, digits / scale).ptr;
    if (decimals == 0)
        return point;
    std::to_chars(point, capacityEnd, scale + digits % scale); // the sum begins with a 1, and keeps the zeros after it
    *point = '.';
    return point + 1 + decimals;
}

// Like "%g": with six significant digits.
int ZIRK_FormatArg(char *buffer, int capacity, float value)
{
    if (capacity < kMaxNumberLength || !(std::abs(value) >= 0.001f && std::abs(value) < 999999))
        return writeNumber(buffer, capacity, value, std::chars_format::general, 6);
    char *const start = buffer + (value < 0);
    *buffer = '-';
    char *const end = writeSixDigits(start, buffer + capacity, std::abs(value));
    *end = 0;
    return int(end - buffer);
}

int ZIRK_FormatArg(char *buffer, int capacity, bool value)
{
    return ZIRK_FormatArg(buffer, capacity, value ? "true" : "false");
}

int ZIRK_FormatArg(char *buffer, int capacity, char value)
{
    return ZIRK_snprintf(buffer, capacity, "%c", value);
}

int ZIRK_FormatArg(char *buffer, int capacity, const char *value)
{
    if (!value)
        value = "0";
    const size_t length = strlen(value);
    if (int64_t(length) >= capacity)
        return ZIRK_snprintf(buffer, capacity, "%s", value);
    memcpy(buffer, value, length + 1);
    return int(length);
}

int ZIRK_FormatArg(char *buffer, int capacity, const void *value)
{
    return ZIRK_snprintf(buffer, capacity, "%p", value);
}

int ZIRK_FormatArg(char *buffer, int capacity, const ZIRK_GUID &value)
{
    const uint8_t *lastBytes = value.Data4;
    return ZIRK_snprintf(buffer, capacity, "{%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x}", value.Data1,
                         value.Data2, value.Data3, lastBytes[0], lastBytes[1], lastBytes[2], lastBytes[3], lastBytes[4],
                         lastBytes[5], lastBytes[6], lastBytes[7]);
}

int ZIRK_FormatArg(char *buffer, int capacity, const ZIRK_VECTOR &value)
{
    const auto isZeroOrOne = [](float x) { return x == 0 || x == 1; };
    if (capacity >= 8 && isZeroOrOne(value.x) && isZeroOrOne(value.y) && isZeroOrOne(value.z))
    {
        const char text[] = {'{', char('0' + (value.x == 1)), ',', char('0' + (value.y == 1)),
                             ',', char('0' + (value.z == 1)), '}', 0};
        memcpy(buffer, text, sizeof text);
        return 7;
    }
    const float components[] = {value.x, value.y, value.z};
    return ZIRK_FormatArg(buffer, capacity, components, 3);
}

// Appends `value` to the text in `buffer`. `used` is the length of the text, or `capacity` once the text was cut.
template <class T> static void append(char *buffer, int capacity, int &used, const T &value)
{
    used += ZIRK_FormatArg(buffer + used, capacity - used, value);
}

// Writes the address, a colon, and the value at this address.
template <class T> static int writeOutParameter(char *buffer, int capacity, const T *value)
{
    int used = ZIRK_FormatArg(buffer, capacity, static_cast<const void *>(value));
    if (value)
    {
        append(buffer, capacity, used, ":");
        append(buffer, capacity, used, *value);
    }
    return used;
}

int ZIRK_FormatArg(char *buffer, int capacity, const int32_t *value)
{
    return writeOutParameter(buffer, capacity, value);
}

int ZIRK_FormatArg(char *buffer, int capacity, const uint32_t *value)
{
    return writeOutParameter(buffer, capacity, value);
}

int ZIRK_FormatArg(char *buffer, int capacity, const float *value)
{
    return writeOutParameter(buffer, capacity, value);
}

int ZIRK_FormatArg(char *buffer, int capacity, const int64_t *value)
{
    return value ? ZIRK_snprintf(buffer, capacity, "%p:%lld", static_cast<const void *>(value),
                                 static_cast<long long>(*value))
                 : ZIRK_FormatArg(buffer, capacity, static_cast<const void *>(value));
}

int ZIRK_FormatArg(char *buffer, int capacity, const uint64_t *value)
{
    return writeOutParameter(buffer, capacity, value);
}

// Reads the value as a byte: the host may have passed an uninitialised variable, and reading this as a bool would be
// undefined behaviour.
int ZIRK_FormatArg(char *buffer, int capacity, const bool *value)
{
    const auto *byte = reinterpret_cast<const char *>(value);
    return byte ? ZIRK_snprintf(buffer, capacity, "%p:%s", static_cast<const void *>(value), *byte ? "true" : "false")
                : ZIRK_FormatArg(buffer, capacity, static_cast<const void *>(value));
}

int ZIRK_FormatArg(char *buffer, int capacity, const ZIRK_GUID *value)
{
    return writeOutParameter(buffer, capacity, value);
}

int ZIRK_FormatArg(char *buffer, int capacity, const ZIRK_VECTOR *value)
{
    int used = ZIRK_FormatArg(buffer, capacity, static_cast<const void *>(value));
    if (value)
    {
        const float components[] = {value->x, value->y, value->z};
        append(buffer, capacity, used, ":");
        used += ZIRK_FormatArg(buffer + used, capacity - used, components, 3);
    }
    return used;
}

template <class T> static int writeArray(char *buffer, int capacity, const T *values, int count)
{
    int used = ZIRK_FormatArg(buffer, capacity, "{");
    for (int i = 0; i < count; ++i)
    {
        if (i > 0)
            append(buffer, capacity, used, ",");
        append(buffer, capacity, used, values[i]);
    }
    append(buffer, capacity, used, "}");
    return used;
}

int ZIRK_FormatArg(char *buffer, int capacity, const int32_t *values, int count)
{
    return writeArray(buffer, capacity, values, count);
}

int ZIRK_FormatArg(char *buffer, int capacity, const float *values, int count)
{
    return writeArray(buffer, capacity, values, count);
}

void ArgumentWriter::add(const char *buffer, int length)
{
    if (!buffer)
        return add(buffer);
    addSeparator();
    mUsed += ZIRK_snprintf(mText + mUsed, mCapacity - mUsed, "%.*s", length > 0 ? length : 0, buffer);
}
