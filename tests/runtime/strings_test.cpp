// The string functions: bounded copies, UTF-8, formatting, comparison, and GUIDs made from names.
#include "runtime/memory.h"
#include "runtime/strings.h"
#include "support/log_capture.h"

#include <gtest/gtest.h>

TEST(BoundedCopy, NeverCutsACharacterOrWritesBeyondTheBuffer)
{
    const struct
    {
        const char *source;
        int size;
        const char *expectedCopy;
    } cases[] = {
        {"a\u00e9", 4, "a\u00e9"},       {"a\u00e9", 3, "a"}, {"\U0001F600", 4, ""},
        {"\U0001F600", 5, "\U0001F600"}, {"abc", 1, ""},      {"abc", 4, "abc"},
    };
    for (const auto &c : cases)
    {
        char buffer[8] = "#######";
        ZIRK_strcpy_safe(buffer, c.source, c.size);
        EXPECT_STREQ(buffer, c.expectedCopy) << c.source << " into " << c.size;
        EXPECT_EQ(buffer[c.size], '#');
    }
    char untouched[] = "x";
    ZIRK_strcpy_safe(untouched, "abc", 0);
    EXPECT_STREQ(untouched, "x");
}

TEST(BoundedCopy, AppendsWhatFits)
{
    char buffer[8] = "abc";
    EXPECT_STREQ(ZIRK_strcat_safe(buffer, "de\u00e9\u00e9", sizeof buffer), "abcde\u00e9");
    EXPECT_STREQ(ZIRK_strcat_safe(buffer, "x", sizeof buffer), "abcde\u00e9");
}

TEST(BoundedCopy, CopiesInvalidUtf8AndLogsTheFault)
{
    LogCapture log;
    char buffer[8];
    EXPECT_STREQ(ZIRK_strcpy_safe(buffer, "a\xC3", sizeof buffer), "a\xC3");
    EXPECT_STREQ(ZIRK_strcpy_safe(buffer, "a\xC3", 3), "a") << "the whole character would not fit";
    EXPECT_TRUE(log.contains("assertion: 'ZIRK_validate_utf8(src)' failed\n"));
}

TEST(Utf8, ValidatesCompleteCharacters)
{
    for (const char *valid : {"", "abc", "\u00e9", "\u20ac", "\U0001F600", "\xC0\x80"})
        EXPECT_TRUE(ZIRK_validate_utf8(valid)) << valid;
    for (const char *invalid : {"\xC3", "\x80", "a\xE2\x82", "\xF8\x80\x80\x80\x80", "\xC3(", "\xFF"})
        EXPECT_FALSE(ZIRK_validate_utf8(invalid)) << invalid;
    char buffer[5];
    EXPECT_STREQ(ZIRK_strfromlatin1(buffer, sizeof buffer, "\xE9t\xE9"), "\u00e9t")
        << "é needs two bytes and a terminator";
}

TEST(Format, SaysWhetherTheTextWasCut)
{
    char buffer[9] = "########";
    EXPECT_EQ(ZIRK_snprintf(buffer, 8, "%s", "12345678901234567890"), 8);
    EXPECT_STREQ(buffer, "1234567");
    EXPECT_EQ(ZIRK_snprintf(buffer, 8, "%d", 1234567), 7);
    EXPECT_EQ(ZIRK_snprintf(buffer, 8, "%d", 12345678), 8);
    EXPECT_EQ(ZIRK_snprintf(buffer, 0, "x"), 0);
    EXPECT_STREQ(buffer, "1234567");
}

TEST(Compare, TreatsBytesAsSignedAndIgnoresTheCaseOfAsciiLettersOnly)
{
    EXPECT_EQ(ZIRK_strcmp("abc", "abc"), 0);
    EXPECT_EQ(ZIRK_strcmp("abd", "abc"), 1);
    EXPECT_LT(ZIRK_strcmp("\xE9", "a"), 0);
    EXPECT_EQ(ZIRK_strncmp("abcd", "abce", 3), 0);
    EXPECT_EQ(ZIRK_stricmp("Wav", "wAV"), 0);
    EXPECT_NE(ZIRK_stricmp("\xC4", "\xE4"), 0);
    EXPECT_NE(ZIRK_strnicmp("ab", "abc", 3), 0);
}

TEST(Search, NeverFindsTheTerminator)
{
    const char *text = "a/b/c";
    EXPECT_EQ(ZIRK_strchr(text, '/'), text + 1);
    EXPECT_EQ(ZIRK_strrchr(text, '/'), text + 3);
    EXPECT_EQ(ZIRK_strchr(text, 0), nullptr);
    EXPECT_EQ(ZIRK_strrchr("", 'a'), nullptr);
    EXPECT_EQ(ZIRK_strstr(text, ""), text);
    EXPECT_EQ(ZIRK_strstr(text, "b/d"), nullptr);
}

TEST(HexNumber, CountsInvalidDigitsAsZero)
{
    EXPECT_EQ(ZIRK_hextoi("1aF"), 0x1AFu);
    EXPECT_EQ(ZIRK_hextoi("1x2"), 0x102u);
    // The result is the lower 32 bits.
    EXPECT_EQ(ZIRK_hextoi("0x123456789"), 0x23456789u);
    EXPECT_EQ(ZIRK_hextoi(nullptr), 0u);
}

TEST(WideText, IsCopiedAndConvertedToBytes)
{
    char16_t name[] = u"M\u00fcsic";
    const auto *utf16Name = reinterpret_cast<const uint16_t *>(name);
    uint16_t *copy = ZIRK_strdupW(utf16Name);
    EXPECT_EQ(std::u16string(reinterpret_cast<char16_t *>(copy)), name);
    copy[1] = 'u';
    ZIRK_narrowInPlace(copy);
    EXPECT_STREQ(reinterpret_cast<char *>(copy), "Music");
    MemPool::global().free(copy);

    uint16_t shortCopy[4] = {9, 9, 9, 9};
    ZIRK_strncpyW(shortCopy, utf16Name, 2);
    EXPECT_EQ(shortCopy[2], 9) << "no terminator when the text was longer";
}

TEST(GuidFromName, IsThe128BitFnv1aHashOfTheName)
{
    const struct
    {
        const char16_t *name;
        const char *guid; // the bytes in memory
    } cases[] = {
        {u"", "8dc595627521b8624201bb072e27626c"},        // no characters: the algorithm's published start value
        {u"\u00e91", "6d7535323fe806b8777275c0f5b07b65"}, // computed with a Python version of the published algorithm
    };
    for (const auto &c : cases)
    {
        ZIRK_GUID guid;
        ZIRK_GUID_FROM_NAME(c.name, &guid);
        char text[33];
        for (int i = 0; i < 16; ++i)
            snprintf(text + 2 * i, 3, "%02x", reinterpret_cast<const uint8_t *>(&guid)[i]);
        EXPECT_STREQ(text, c.guid);
    }
}
