// A fast generator of pseudo-random numbers (xorshift128). The same seed always gives the same numbers.
#pragma once
#include <cstdint>

class Random
{
public:
    explicit Random(uint32_t seed) : mState{seed, ~seed, seed * 0x2220C267u, ~seed * 0xA8215EC9u} {}

    // Returns the next number, between 0 and UINT32_MAX.
    uint32_t operator()()
    {
        const uint32_t mixed = mState[0] ^ mState[0] << 11;
        mState[0] = mState[1];
        mState[1] = mState[2];
        mState[2] = mState[3];
        return mState[3] ^= mState[3] >> 19 ^ mixed ^ mixed >> 8;
    }

private:
    uint32_t mState[4];
};
