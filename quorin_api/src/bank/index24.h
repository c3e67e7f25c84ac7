// A number of 24 bits, as bank files have them by the thousand.
#pragma once
#include <cstdint>

struct Index24
{
    uint8_t bytes[3];
    operator uint32_t() const { return bytes[0] | bytes[1] << 8 | bytes[2] << 16; }
};
