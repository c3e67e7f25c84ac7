// Several floats or integers at once, by the compiler's own vector type: one source for x86-64 and 64-bit Arm. Four
// lanes are what every processor has; eight are for functions marked ZIRK_WIDE.
#pragma once
#include <cstdint>
#include <cstring>

#pragma GCC diagnostic ignored "-Wpsabi" // nothing passes eight lanes to a function that is not inlined

template <class T, int N> struct LanesOf
{
    using Type __attribute__((vector_size(N * sizeof(T)))) = T;
};
template <class T, int N> using Lanes = typename LanesOf<T, N>::Type;

using Float4 = Lanes<float, 4>;
using Int4 = Lanes<int32_t, 4>;
using Long2 = Lanes<int64_t, 2>;
using Short8 = Lanes<int16_t, 8>;

// Any alignment.
template <class Vector> Vector loadLanes(const float *from)
{
    Vector lanes;
    std::memcpy(&lanes, from, sizeof lanes);
    return lanes;
}
template <class Vector> void storeLanes(float *to, const Vector &lanes)
{
    std::memcpy(to, &lanes, sizeof lanes);
}

// Lane j of vector i becomes lane i of vector j.
inline void transposeLanes(Float4 *four)
{
    const Float4 a = __builtin_shufflevector(four[0], four[1], 0, 4, 1, 5);
    const Float4 b = __builtin_shufflevector(four[2], four[3], 0, 4, 1, 5);
    const Float4 c = __builtin_shufflevector(four[0], four[1], 2, 6, 3, 7);
    const Float4 d = __builtin_shufflevector(four[2], four[3], 2, 6, 3, 7);
    four[0] = __builtin_shufflevector(a, b, 0, 1, 4, 5);
    four[1] = __builtin_shufflevector(a, b, 2, 3, 6, 7);
    four[2] = __builtin_shufflevector(c, d, 0, 1, 4, 5);
    four[3] = __builtin_shufflevector(c, d, 2, 3, 6, 7);
}
