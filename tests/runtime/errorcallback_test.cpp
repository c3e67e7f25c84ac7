// The callback that tells a host about failed calls.
#include "runtime/errorcallback.h"

#include <gtest/gtest.h>

static int gReportCount;

// The host's callback. It makes another call that fails. This second failure must not be reported.
static ZIRK_RESULT countReportAndFailAgain(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data, void *,
                                           void *user)
{
    const auto *report = static_cast<ZIRK_ERROR_REPORT *>(data);
    EXPECT_EQ(system, nullptr);
    EXPECT_EQ(type, ZIRK_SYSTEM_CALLBACK_TYPE(ZIRK_SYSTEM_CALLBACK_ERROR));
    EXPECT_EQ(report->result, ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_STREQ(report->functionname, "Class::method");
    EXPECT_STREQ(report->functionparams, "1, 2");
    EXPECT_EQ(user, &gReportCount);
    ++gReportCount;
    invokeErrorCallback(ZIRK_ERR_BAD_ARGUMENT, 1, nullptr, "Class::method", "1, 2");
    return ZIRK_OK;
}

TEST(ErrorCallback, ReportsEachFailureOnceIfTheHostWantsErrors)
{
    gReportCount = 0;
    // At first the host wants all callbacks except those for errors.
    gGlobal.mHostCallbacks.set(0, countReportAndFailAgain, ~ZIRK_SYSTEM_CALLBACK_TYPE(ZIRK_SYSTEM_CALLBACK_ERROR));
    gGlobal.mHostCallbacks.setUserData(0, &gReportCount);
    invokeErrorCallback(ZIRK_ERR_BAD_ARGUMENT, 1, nullptr, "Class::method", "1, 2");
    EXPECT_EQ(gReportCount, 0);
    gGlobal.mHostCallbacks.set(0, countReportAndFailAgain, ZIRK_SYSTEM_CALLBACK_ERROR);
    for (int i = 1; i <= 3; ++i)
    {
        invokeErrorCallback(ZIRK_ERR_BAD_ARGUMENT, 1, nullptr, "Class::method", "1, 2");
        EXPECT_EQ(gReportCount, i) << "a failure inside the callback is not reported, a later one is";
    }
    gGlobal.mHostCallbacks.remove(0);
}
