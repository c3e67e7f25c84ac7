// For some outputs a separate thread mixes ahead into a ring buffer. A test that controls the time of a fake device
// must wait for that thread.
#pragma once
#include "output/outputringbuffer.h"
#include "system/systemi.h"

#include <gtest/gtest.h>

// Has the mixer filled the ring buffer of the output?
inline bool isMixerAhead(ZIRK::System *system)
{
    SystemI *inside = nullptr;
    EXPECT_EQ(SystemI::validate(system, &inside, nullptr), ZIRK_OK);
    const OutputRingBuffer *buffer = inside ? inside->mOutputRingBuffer : nullptr;
    return !buffer || buffer->isFilled();
}
