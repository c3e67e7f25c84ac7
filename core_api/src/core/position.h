// Positions in a sound as 32.32 fixed point: the upper 32 bits are the frame number, the lower 32 bits the fraction
// between this frame and the next.
#pragma once
#include <cstdint>

constexpr int64_t kOneFrame = int64_t(1) << 32;

constexpr uint64_t positionOf(uint32_t frame)
{
    return uint64_t(frame) << 32;
}
constexpr uint32_t frameOf(uint64_t position)
{
    return uint32_t(position >> 32);
}
constexpr int64_t frameOf(int64_t position)
{
    return position >> 32; // rounds down, also below zero
}
