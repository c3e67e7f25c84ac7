// A 24-bit number, as the large tables of bank files store them.
#pragma once
#include <cstdint>

struct Index24
{
    uint8_t bytes[3];
    operator uint32_t() const { return bytes[0] | bytes[1] << 8 | bytes[2] << 16; }
};
