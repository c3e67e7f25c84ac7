// IMA ADPCM: 4 bits for each sample. Each block can be decoded without the blocks before it.
//
//     A block consists of:
//     for each channel a header of 4 bytes: the first sample (16 bits), the step index (0 to 88), an unused byte
//     then, repeatedly, for each channel 4 bytes with 8 codes, the lower half of a byte first
#pragma once
#include "zirk_common.h"

// Decodes the first `frames` frames of a block into `out`, or all of them if the block is shorter. Returns
// ZIRK_ERR_FILE_LOAD when a header is damaged.
ZIRK_RESULT decodeImaAdpcm(const uint8_t *block, uint32_t blockBytes, int channels, uint32_t frames, int16_t *out);

// Returns how many frames a block of this size can have, or 0 if the block is too short for its headers.
constexpr uint32_t imaSamplesPerBlock(uint32_t blockBytes, uint32_t channels)
{
    if (!channels || blockBytes < 4 * channels)
        return 0;
    const uint32_t codeBytes = blockBytes / channels - 4;
    return (channels == 1 ? codeBytes : codeBytes / 4 * 4) * 2 + 1;
}
