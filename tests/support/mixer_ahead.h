// For some outputs a thread of its own mixes ahead into a buffer. A fake device, whose time a test controls, must wait
// for that thread.
#pragma once
#include "output/outputringbuffer.h"
#include "system/systemi.h"

#include <gtest/gtest.h>

// Has the mixer filled that buffer?
inline bool isMixerAhead(ZIRK::System *system)
{
    SystemI *inside = nullptr;
    EXPECT_EQ(SystemI::validate(system, &inside, nullptr), ZIRK_OK);
    const OutputRingBuffer *buffer = inside ? inside->mOutputRingBuffer : nullptr;
    return !buffer || buffer->isFilled();
}
