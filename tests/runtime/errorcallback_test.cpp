// The callback that tells a host about failed calls.
#include "runtime/errorcallback.h"

#include <gtest/gtest.h>

static int gReports;

static ZIRK_RESULT reportAndFailAgain(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data, void *,
                                      void *user)
{
    const auto *report = static_cast<ZIRK_ERROR_REPORT *>(data);
    EXPECT_EQ(system, nullptr);
    EXPECT_EQ(type, ZIRK_SYSTEM_CALLBACK_TYPE(ZIRK_SYSTEM_CALLBACK_ERROR));
    EXPECT_EQ(report->result, ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_STREQ(report->functionname, "Class::method");
    EXPECT_STREQ(report->functionparams, "1, 2");
    EXPECT_EQ(user, &gReports);
    ++gReports;
    invokeErrorCallback(ZIRK_ERR_BAD_ARGUMENT, 1, nullptr, "Class::method", "1, 2");
    return ZIRK_OK;
}

TEST(ErrorCallback, ReportsEachFailureOnceAndOnlyWhenItIsSet)
{
    gReports = 0;
    gGlobal.mHostCallbacks.set(0, reportAndFailAgain, ~ZIRK_SYSTEM_CALLBACK_TYPE(ZIRK_SYSTEM_CALLBACK_ERROR));
    gGlobal.mHostCallbacks.setUserData(0, &gReports);
    invokeErrorCallback(ZIRK_ERR_BAD_ARGUMENT, 1, nullptr, "Class::method", "1, 2");
    EXPECT_EQ(gReports, 0);
    gGlobal.mHostCallbacks.set(0, reportAndFailAgain, ZIRK_SYSTEM_CALLBACK_ERROR);
    for (int i = 1; i <= 3; ++i)
    {
        invokeErrorCallback(ZIRK_ERR_BAD_ARGUMENT, 1, nullptr, "Class::method", "1, 2");
        EXPECT_EQ(gReports, i) << "a failure inside the callback is not reported, a later one is";
    }
    gGlobal.mHostCallbacks.remove(0);
}
