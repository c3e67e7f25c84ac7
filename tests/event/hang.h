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

// In a callback of an event: the mixer doesn't wait for what is behind it.
inline ZIRK_RESULT mixOneBlock(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *handle, void *)
{
    ZIRK::Quorin::System *system = nullptr;
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle)->getSystem(&system), ZIRK_OK);
    EXPECT_EQ(system->getCoreSystem(&engine), ZIRK_OK);
    return engine->update();
}
