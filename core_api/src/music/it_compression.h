// Decompresses the samples of IT modules: differences between neighbouring frames, in codes whose width follows the
// signal. Each channel of a sample has its own blocks, and the channels follow one another.
#pragma once
#include "zirk_common.h"

#include <cstdint>
#include <span>

struct ITCompression
{
    // Reads `frames` frames of one channel, and moves the start of `packed` behind the last block that was needed.
    // Frame i goes to out[i * stride]. `twice` is set for the later of the two encodings, which stores differences of
    // differences. Frames that the data doesn't reach stay as they were. ZIRK_ERR_FORMAT for codes of an impossible
    // width.
    static ZIRK_RESULT decompress(std::span<const uint8_t> *packed, int8_t *out, uint32_t frames, bool twice,
                                  int stride);
    static ZIRK_RESULT decompress(std::span<const uint8_t> *packed, int16_t *out, uint32_t frames, bool twice,
                                  int stride);
};
