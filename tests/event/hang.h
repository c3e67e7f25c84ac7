// Simulates a game that hangs: the mixer continues, but the event runtime gets no updates.
#pragma once
#include "support/event_runtime.h"

#include <gtest/gtest.h>

// Mixes `blocks` blocks during a hang.
inline void simulateHang(EventRuntime &runtime, int blocks)
{
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    for (int i = 0; i < blocks; ++i)
        EXPECT_EQ(engine->update(), ZIRK_OK);
}

// An event callback that mixes one block. So the mixer continues during the callback, as it does with a real device.
inline ZIRK_RESULT mixOneBlock(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *handle, void *)
{
    ZIRK::Quorin::System *system = nullptr;
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle)->getSystem(&system), ZIRK_OK);
    EXPECT_EQ(system->getCoreSystem(&engine), ZIRK_OK);
    return engine->update();
}
