// IMA ADPCM: 4 bits for each sample. Each block decodes by itself.
//
//     a block, with c channels:
//     c headers of 4 bytes: the first sample (16 bits), the step index (0 to 88), a reserved byte
//     then groups of c words of 32 bits: 8 codes for each channel, the lowest bits first
#pragma once
#include "zirk_common.h"

// Decodes `samples` frames, no more than the block holds. ZIRK_ERR_FILE_LOAD when a header is damaged.
ZIRK_RESULT decodeImaAdpcm(const uint8_t *block, uint32_t blockBytes, int channels, uint32_t samples, int16_t *out);

// The most frames that fit into a block; 0 when the block is too short for its headers.
constexpr uint32_t imaSamplesPerBlock(uint32_t blockBytes, uint32_t channels)
{
    if (!channels || blockBytes < 4 * channels)
        return 0;
    const uint32_t codeBytes = blockBytes / channels - 4;
    return (channels == 1 ? codeBytes : codeBytes / 4 * 4) * 2 + 1;
}
