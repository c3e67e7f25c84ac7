// A game that hangs for some blocks: the mixer goes on, and the event runtime doesn't.
#pragma once
#include "support/event_runtime.h"

#include <gtest/gtest.h>

inline void letHang(EventRuntime &runtime, int blocks)
{
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    for (int i = 0; i < blocks; ++i)
        EXPECT_EQ(engine->update(), ZIRK_OK);
}
