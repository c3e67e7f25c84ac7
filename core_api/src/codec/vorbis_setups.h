// The Vorbis setup headers that the sounds of sample banks may refer to by a hash. tools/vorbis_setups generates the
// table.
#pragma once
#include <cstdint>
#include <span>

struct PackedCodecSetup
{
    const void *data; // the whole setup, or only the bytes that differ from `base`
    uint32_t length;  // bytes of the whole setup
    uint32_t hash;
    const void *base;     // another setup, which differs only in the bytes of `data`; null if `data` is the whole setup
    uint32_t patchOffset; // position of `data` in the setup
    uint32_t patchLength; // bytes in `data`
};

extern const std::span<const PackedCodecSetup> gPackedCodecSetups;
