// Function arguments as text, for the log and the error callback.
#include "runtime/formatarg.h"

#include <clocale>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

// Formats values of many types and compares the exact text. asText writes into a 128-byte buffer
// and checks that the returned length equals that of the text. This holds only for text that fits,
// because a cut text returns the whole capacity, so the cutting test calls ZIRK_FormatArg
// directly. ArgumentText joins several such texts with a comma and a space. The locale test
// changes settings of the whole process and puts them back before it compares anything.
template <class... Args> static std::string asText(const Args &...value)
{
    char buffer[128];
    const int length = ZIRK_FormatArg(buffer, sizeof buffer, value...);
    EXPECT_EQ(length, int(strlen(buffer)));
    return buffer;
}

TEST(ArgumentText, ShowsEachKindOfValue)
{
    EXPECT_EQ(asText(7), "7");
    EXPECT_EQ(asText(-1), "-1");
    EXPECT_EQ(asText(4000000000u), "4000000000");
    EXPECT_EQ(asText(uint64_t(1) << 40), "1099511627776");
    EXPECT_EQ(asText(1.0f), "1");
    EXPECT_EQ(asText(-0.0f), "-0");
    EXPECT_EQ(asText(0.25f), "0.25");
    EXPECT_EQ(asText(true), "true");
    EXPECT_EQ(asText("some text"), "some text");
    EXPECT_EQ(asText(static_cast<const char *>(nullptr)), "0");
    // A negative zero loses its sign inside a vector, while a lone float keeps it as "-0".
    EXPECT_EQ(asText(ZIRK_VECTOR{-0.0f, 1, 0}), "{0,1,0}");
    EXPECT_EQ(asText(ZIRK_VECTOR{0.5f, -1, 0}), "{0.5,-1,0}");
    const ZIRK_GUID guid = {0x01234567, 0x89ab, 0xcdef, {1, 2, 3, 4, 5, 6, 7, 0xff}};
    EXPECT_EQ(asText(guid), "{01234567-89ab-cdef-0102-0304050607ff}");
}

TEST(ArgumentText, ShowsFloatsWithSixDigits)
{
    // Several values lie where rounding changes the form: 999999.5f gives "1e+06", but the next
    // float towards zero, 999999.4375, gives "999999".
    for (const float value :
         {1234.5678f, 1e6f, 999999.5f, 99999.95f, 0.1f, 100.0f, 1.00001f, 0.5000004f, 0.001f, 1e-4f})
        for (const float x : {value, -value, std::nextafter(value, 0.0f)})
        {
            char expected[32];
            snprintf(expected, sizeof expected, "%g", x);
            EXPECT_EQ(asText(x), expected);
        }
}

TEST(ArgumentText, ShowsTheAddressAndValueOfOutParameters)
{
    char address[32];
    const int count = 12;
    snprintf(address, sizeof address, "%p", static_cast<const void *>(&count));
    EXPECT_EQ(asText(&count), std::string(address) + ":12");
    EXPECT_EQ(asText(static_cast<const int *>(nullptr)), "(nil)");
}

TEST(ArgumentText, CutsLongTextAtTheEndOfTheBuffer)
{
    const int values[] = {1, 22, 3};
    EXPECT_EQ(asText(values, 3), "{1,22,3}");
    EXPECT_EQ(asText(values, 0), "{}");
    // The whole text needs 9 bytes with its final zero, so each of these capacities cuts it.
    // Capacity 4, for example, leaves "{1," and returns 4.
    for (int capacity = 1; capacity <= 8; ++capacity)
    {
        char buffer[16] = "###############";
        EXPECT_EQ(ZIRK_FormatArg(buffer, capacity, values, 3), capacity);
        EXPECT_EQ(std::string(buffer), std::string("{1,22,3}").substr(0, capacity - 1));
        // The byte just after the given capacity must keep its filler.
        EXPECT_EQ(buffer[capacity], '#');
    }
    const std::string longText(300, 'x');
    // Once the text is full at 255 characters, the later arguments leave no trace, not even a
    // separator.
    EXPECT_EQ(ArgumentText(longText.c_str(), 1, true).text(), std::string(255, 'x'));
    EXPECT_STREQ(ArgumentText(1, "two", 3.5f).text(), "1, two, 3.5");
}

TEST(ArgumentText, ShowsEmptyAndMissingTextsInTheirPlace)
{
    // Separators depend on an argument's position, not on whether earlier text is empty.
    ArgumentText text("", 1, "");
    text.add(nullptr, 5); // a missing buffer of 5 bytes
    EXPECT_STREQ(text.text(), ", 1, , 0");
}

// Numbers must have a decimal point in every locale. The test makes a locale with a decimal comma, as German has it.
// `printedBefore` and `printedAfter` show that the locale is in use all the time.
TEST(ArgumentText, WritesADecimalPointInEveryLocale)
{
    const std::string folder = testing::TempDir() + "zirk_locale";
    std::filesystem::create_directories(folder);
    // The temporary stream closes the file at the end of this statement, so localedef reads it
    // complete.
    std::ofstream(folder + "/source") << "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \"\"\ngrouping -1\n"
                                         "END LC_NUMERIC\n";
    // localedef warns about everything that this locale doesn't define. The test ignores these warnings.
    std::system(("cd " + folder + " && localedef -c -i source ./comma 2>/dev/null || true").c_str());
    // setlocale searches this folder for "comma", so the variable must be set first.
    setenv("LOCPATH", folder.c_str(), 1);
    ASSERT_TRUE(setlocale(LC_NUMERIC, "comma"));
    char printedBefore[8];
    snprintf(printedBefore, sizeof printedBefore, "%g", 1.5);
    const std::string text = asText(-1.5f), vector = asText(ZIRK_VECTOR{0.5f, 1.5f, 2.5f});
    char printedAfter[8];
    snprintf(printedAfter, sizeof printedAfter, "%g", 1.5);
    setlocale(LC_NUMERIC, "C");
    unsetenv("LOCPATH");
    EXPECT_STREQ(printedBefore, "1,5");
    EXPECT_EQ(text, "-1.5");
    EXPECT_EQ(vector, "{0.5,1.5,2.5}");
    EXPECT_STREQ(printedAfter, "1,5") << "the host's choice stays";
}
