// The sample compression of IT modules: differences between neighbouring frames, in codes whose width changes as the
// signal does. Each channel of a sample stands in blocks of its own, one channel behind the other.
#pragma once
#include "zirk_common.h"

#include <cstdint>
#include <span>

struct ITCompression
{
    // Reads one channel's `frames` from the start of `packed`, which moves behind the last block that they need. Frame
    // i goes to out[i * stride]. The later one of the two encodings keeps differences of differences (`twice`). What
    // the data doesn't reach stays as it was. ZIRK_ERR_FORMAT for codes of an impossible width.
    static ZIRK_RESULT decompress(std::span<const uint8_t> *packed, int8_t *out, uint32_t frames, bool twice,
                                  int stride);
    static ZIRK_RESULT decompress(std::span<const uint8_t> *packed, int16_t *out, uint32_t frames, bool twice,
                                  int stride);
};
