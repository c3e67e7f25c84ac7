// The Vorbis setup headers that sample banks may name. tools/vorbis_setups generates the table.
#pragma once
#include <cstdint>
#include <span>

struct PackedCodecSetup
{
    const void *data; // the whole setup, or only the part that differs from `base`
    uint32_t length;  // bytes of the whole setup
    uint32_t hash;
    const void *base; // null for a whole setup
    uint32_t patchOffset;
    uint32_t patchLength;
};

extern const std::span<const PackedCodecSetup> gPackedCodecSetups;
