// Decompresses the samples of IT modules. They are stored as differences between neighbouring frames, and the number of
// bits per difference changes with the signal. The file contains first all blocks of the left channel, then those of
// the right.
#pragma once
#include "zirk_common.h"

#include <cstdint>
#include <span>

struct ITCompression
{
    // Decompresses `frames` frames of one channel, and moves the start of `packed` to the first unread block. Writes
    // frame i to out[i * stride]. `isDoubleDelta` means that the data contains differences of differences. If the data
    // ends early, doesn't change the remaining frames. Returns ZIRK_ERR_FORMAT if the data is invalid.
    static ZIRK_RESULT decompress(std::span<const uint8_t> *packed, int8_t *out, uint32_t frames, bool isDoubleDelta,
                                  int stride);
    static ZIRK_RESULT decompress(std::span<const uint8_t> *packed, int16_t *out, uint32_t frames, bool isDoubleDelta,
                                  int stride);
};
