#include "api/guidtext.h"

#include <cstring>

// Returns the value of a hexadecimal digit, or -1 for any other character.
static int digitOf(char c)
{
    if (c >= '0' && c <= '9')
        return c - '0';
    c |= 0x20; // to lower case
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

ZIRK_RESULT parseGUID(const char *text, ZIRK_GUID *id)
{
    if (!id)
        return ZIRK_ERR_BAD_ARGUMENT;
    *id = {};
    // 38 is the length of "{01234567-89ab-cdef-0123-456789abcdef}".
    if (!text || std::strlen(text) != 38 || text[0] != '{' || text[37] != '}')
        return ZIRK_ERR_BAD_ARGUMENT;
    unsigned char bytes[16];
    int textIndex = 1;
    for (unsigned char &byte : bytes)
    {
        // Skips the '-' between two groups of digits.
        if (textIndex == 9 || textIndex == 14 || textIndex == 19 || textIndex == 24)
            ++textIndex;
        const int high = digitOf(text[textIndex]), low = digitOf(text[textIndex + 1]);
        if (high < 0 || low < 0)
            return ZIRK_ERR_BAD_ARGUMENT;
        byte = static_cast<unsigned char>(high << 4 | low);
        textIndex += 2;
    }
    id->Data1 = uint32_t(bytes[0]) << 24 | uint32_t(bytes[1]) << 16 | uint32_t(bytes[2]) << 8 | bytes[3];
    id->Data2 = static_cast<unsigned short>(bytes[4] << 8 | bytes[5]);
    id->Data3 = static_cast<unsigned short>(bytes[6] << 8 | bytes[7]);
    std::memcpy(id->Data4, bytes + 8, 8);
    return ZIRK_OK;
}
