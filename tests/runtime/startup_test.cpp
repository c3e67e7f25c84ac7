// The first engine system creates some objects for all systems. The last system frees them.
#include "runtime/global.h"
#include "support/log_capture.h"

#include <gtest/gtest.h>

TEST(Global, TheFirstSystemCreatesTheSharedLocksAndTheLastFreesThem)
{
    Global *global = nullptr;
    ASSERT_EQ(ZIRK::getGlobals(&global), ZIRK_OK);
    ASSERT_EQ(global, &gGlobal);
    EXPECT_STREQ(global->mWatermark, "ZIRK WATERMARK VERSION:0x00020312 BUILD:160365");
    LogCapture log;
    // Each new system calls incRef(), and decRef() when it is released.
    for (int cycle = 0; cycle < 2; ++cycle)
    {
        EXPECT_EQ(global->mDiskCrit, nullptr);
        EXPECT_EQ(global->incRef(), ZIRK_OK);
        ZIRK_OS_CRITICALSECTION *const diskLock = global->mDiskCrit;
        EXPECT_NE(diskLock, nullptr);
        EXPECT_EQ(global->incRef(), ZIRK_OK);
        EXPECT_EQ(global->mDiskCrit, diskLock) << "made once";
        EXPECT_EQ(global->decRef(), ZIRK_OK);
        EXPECT_EQ(global->mDiskCrit, diskLock);
        EXPECT_EQ(global->decRef(), ZIRK_OK);
    }
    EXPECT_EQ(global->mDiskCrit, nullptr);
    EXPECT_EQ(global->mAsyncCrit, nullptr);
    EXPECT_FALSE(log.contains("assertion"));
}
