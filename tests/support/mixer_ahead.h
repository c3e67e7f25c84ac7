// For some outputs, a separate thread mixes ahead of the device into a ring buffer. A test that controls the clock of a
// fake device must wait for that thread.
#pragma once
#include "output/outputringbuffer.h"
#include "system/systemi.h"

#include <gtest/gtest.h>

// Returns whether the mixer has filled the ring buffer of the output. An output without such a buffer needs no waiting,
// so the answer is true.
inline bool isMixerAhead(ZIRK::System *system)
{
    SystemI *systemI = nullptr;
    EXPECT_EQ(SystemI::validate(system, &systemI, nullptr), ZIRK_OK);
    const OutputRingBuffer *buffer = systemI ? systemI->mOutputRingBuffer : nullptr;
    return !buffer || buffer->isFilled();
}
