// Decompresses the samples of IT modules: differences between neighbouring frames, in codes whose width in bits adapts
// to the signal. Each channel of a sample has its own blocks, and the channels follow one another.
#pragma once
#include "zirk_common.h"

#include <cstdint>
#include <span>

struct ITCompression
{
    // Reads `frames` frames of one channel, and moves the start of `packed` past the last block that was read. Frame i
    // goes to out[i * stride]. `twice` is set for the later of the two encodings, which stores differences of
    // differences. If the data ends early, the remaining frames are left unchanged. ZIRK_ERR_FORMAT for codes of an
    // impossible width.
    static ZIRK_RESULT decompress(std::span<const uint8_t> *packed, int8_t *out, uint32_t frames, bool twice,
                                  int stride);
    static ZIRK_RESULT decompress(std::span<const uint8_t> *packed, int16_t *out, uint32_t frames, bool twice,
                                  int stride);
};
