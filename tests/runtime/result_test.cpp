// The text for each result code.
#include "runtime/debug.h"

#include <gtest/gtest.h>

TEST(ResultMessage, HasATextForEachCodeAndOneForUnknownCodes)
{
    EXPECT_STREQ(resultMessage(ZIRK_OK), "No errors.");
    EXPECT_STREQ(resultMessage(ZIRK_ERR_TOO_LONG), "The length provided exceeds the allowable limit."); // the last code
    EXPECT_STREQ(resultMessage(static_cast<ZIRK_RESULT>(82)), "Unknown error.");
    EXPECT_STREQ(resultMessage(static_cast<ZIRK_RESULT>(-1)), "Unknown error.");
}
