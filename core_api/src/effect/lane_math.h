// Logarithms and powers of four numbers at the same time.
#pragma once
#include "runtime/lanes.h"

#include <bit>

// The logarithm to base 2 of positive numbers, and its inverse powerOfTwo(). Both are accurate to a millionth.
inline Float4 logarithm(Float4 x)
{
    constexpr int kRootHalfBits = 0x3F3504F3; // the bits of sqrt(0.5), the lower end of the range of the mantissa
    const Int4 bits = std::bit_cast<Int4>(x);
    const Int4 exponent = (bits - kRootHalfBits) >> 23;
    const Float4 u = std::bit_cast<Float4>(bits - (exponent << 23)) - 1;
    const Float4 mantissa =
        u * (1.44269496f +
             u * (-0.721352759f +
                  u * (0.480924039f +
                       u * (-0.360241986f +
                            u * (0.287075611f + u * (-0.248821805f + u * (0.234209852f + u * -0.146203535f)))))));
    return __builtin_convertvector(exponent, Float4) + mantissa;
}
inline Float4 powerOfTwo(Float4 x)
{
    constexpr Float4 kMaxExponent = {126, 126, 126, 126};
    // Adding and then subtracting this number rounds x, because floats of this size have no fraction.
    constexpr float kRounding = 3 << 22;
    x = x > -kMaxExponent ? x : -kMaxExponent;
    x = x < kMaxExponent ? x : kMaxExponent;
    const Float4 whole = x + kRounding - kRounding, u = x - whole;
    const Float4 fraction =
        1.00000008f +
        u * (0.693147207f + u * (0.240221074f + u * (0.0555032721f + u * (0.0096760371f + u * 0.00134004322f))));
    return std::bit_cast<Float4>(std::bit_cast<Int4>(fraction) + (__builtin_convertvector(whole, Int4) << 23));
}
