// The mixer fills the buffer of some outputs on a thread of its own. A device whose time a test drives must wait for
// it.
#pragma once
#include "output/outputringbuffer.h"
#include "system/systemi.h"

#include <gtest/gtest.h>

// Has the mixer got as far ahead of the output as it should be?
inline bool isMixerAhead(ZIRK::System *system)
{
    SystemI *inside = nullptr;
    EXPECT_EQ(SystemI::validate(system, &inside, nullptr), ZIRK_OK);
    const OutputRingBuffer *buffer = inside ? inside->mOutputRingBuffer : nullptr;
    return !buffer || buffer->isFilled();
}
