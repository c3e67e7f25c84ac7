// Four floats or integers at once, by the compiler's own vector type: one source for x86-64 and 64-bit Arm.
#pragma once
#include <cstdint>
#include <cstring>

using Float4 = float __attribute__((vector_size(16)));
using Int4 = int32_t __attribute__((vector_size(16)));
using Long2 = int64_t __attribute__((vector_size(16)));
using Short8 = int16_t __attribute__((vector_size(16)));
using Unsigned4 = uint32_t __attribute__((vector_size(16)));

// Any alignment.
inline Float4 load4(const float *from)
{
    Float4 lanes;
    std::memcpy(&lanes, from, sizeof lanes);
    return lanes;
}
inline void store4(float *to, Float4 lanes)
{
    std::memcpy(to, &lanes, sizeof lanes);
}
