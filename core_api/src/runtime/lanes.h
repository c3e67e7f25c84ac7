// SIMD vectors of floats or integers. They use the compiler's vector types, so the same source works for x86-64 and
// 64-bit Arm. Vectors of four floats work on every processor. Use vectors of eight floats only in functions marked
// ZIRK_WIDE.
#pragma once
#include <cstdint>
#include <cstring>

// GCC warns that functions with and without AVX code pass eight-lane arguments differently. That does not matter,
// because all functions with such arguments are inlined.
#pragma GCC diagnostic ignored "-Wpsabi"

template <class T, int N> struct LanesOf
{
    using Type __attribute__((vector_size(N * sizeof(T)))) = T;
};
template <class T, int N> using Lanes = typename LanesOf<T, N>::Type;

using Float4 = Lanes<float, 4>;
using Float8 = Lanes<float, 8>;
using Int4 = Lanes<int32_t, 4>;
using Long2 = Lanes<int64_t, 2>;
using Short8 = Lanes<int16_t, 8>;

// Loads and stores a vector. The address may have any alignment.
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

// Loads the lower four lanes from `first` and the upper four from `second`. A vector of four lanes ignores `second`.
template <class Vector> Vector loadHalves(const float *first, const float *second)
{
    if constexpr (sizeof(Vector) == sizeof(Float4))
        return loadLanes<Float4>(first);
    else
        return __builtin_shufflevector(loadLanes<Float4>(first), loadLanes<Float4>(second), 0, 1, 2, 3, 4, 5, 6, 7);
}
// Stores the lower four lanes at `first` and the upper four at `second`. A vector of four lanes is stored at `first`.
inline void storeHalves(float *first, float *, const Float4 &lanes)
{
    storeLanes(first, lanes);
}
inline void storeHalves(float *first, float *second, const Float8 &lanes)
{
    storeLanes<Float4>(first, __builtin_shufflevector(lanes, lanes, 0, 1, 2, 3));
    storeLanes<Float4>(second, __builtin_shufflevector(lanes, lanes, 4, 5, 6, 7));
}

// Transposes a matrix whose rows are the four vectors.
inline void transposeLanes(Float4 *rows)
{
    const Float4 a = __builtin_shufflevector(rows[0], rows[1], 0, 4, 1, 5);
    const Float4 b = __builtin_shufflevector(rows[2], rows[3], 0, 4, 1, 5);
    const Float4 c = __builtin_shufflevector(rows[0], rows[1], 2, 6, 3, 7);
    const Float4 d = __builtin_shufflevector(rows[2], rows[3], 2, 6, 3, 7);
    rows[0] = __builtin_shufflevector(a, b, 0, 1, 4, 5);
    rows[1] = __builtin_shufflevector(a, b, 2, 3, 6, 7);
    rows[2] = __builtin_shufflevector(c, d, 0, 1, 4, 5);
    rows[3] = __builtin_shufflevector(c, d, 2, 3, 6, 7);
}
// Transposes two matrices: one in the lower four lanes of the vectors, one in the upper four.
inline void transposeLanes(Float8 *rows)
{
    const Float8 a = __builtin_shufflevector(rows[0], rows[1], 0, 8, 1, 9, 4, 12, 5, 13);
    const Float8 b = __builtin_shufflevector(rows[2], rows[3], 0, 8, 1, 9, 4, 12, 5, 13);
    const Float8 c = __builtin_shufflevector(rows[0], rows[1], 2, 10, 3, 11, 6, 14, 7, 15);
    const Float8 d = __builtin_shufflevector(rows[2], rows[3], 2, 10, 3, 11, 6, 14, 7, 15);
    rows[0] = __builtin_shufflevector(a, b, 0, 1, 8, 9, 4, 5, 12, 13);
    rows[1] = __builtin_shufflevector(a, b, 2, 3, 10, 11, 6, 7, 14, 15);
    rows[2] = __builtin_shufflevector(c, d, 0, 1, 8, 9, 4, 5, 12, 13);
    rows[3] = __builtin_shufflevector(c, d, 2, 3, 10, 11, 6, 7, 14, 15);
}
