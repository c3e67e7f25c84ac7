// Jenkins' hash function lookup3. Bank files identify parameters and sounds by this hash. `c` and `b` get two 32-bit
// hashes. Their values before the call are the seed, so a call can continue the hash of the previous call.
#pragma once
#include <cstdint>
#include <cstring>

inline void hashlittle2(const void *key, uint32_t length, uint32_t *c, uint32_t *b)
{
    const auto rotate = [](uint32_t x, int bits) { return x << bits | x >> (32 - bits); };
    uint32_t x = 0xDEADBEEF + length + *c, y = x, z = x + *b;
    const uint8_t *nextByte = static_cast<const uint8_t *>(key);
    const auto addBytes = [&](uint32_t bytes)
    {
        uint32_t words[3] = {}; // the library only runs on little-endian processors
        std::memcpy(words, nextByte, bytes);
        x += words[0];
        y += words[1];
        z += words[2];
        nextByte += bytes;
        length -= bytes;
    };
    while (length > 12)
    {
        addBytes(12);
        x = (x - z) ^ rotate(z, 4), z += y;
        y = (y - x) ^ rotate(x, 6), x += z;
        z = (z - y) ^ rotate(y, 8), y += x;
        x = (x - z) ^ rotate(z, 16), z += y;
        y = (y - x) ^ rotate(x, 19), x += z;
        z = (z - y) ^ rotate(y, 4), y += x;
    }
    if (length)
    {
        addBytes(length);
        z = (z ^ y) - rotate(y, 14);
        x = (x ^ z) - rotate(z, 11);
        y = (y ^ x) - rotate(x, 25);
        z = (z ^ y) - rotate(y, 16);
        x = (x ^ z) - rotate(z, 4);
        y = (y ^ x) - rotate(x, 14);
        z = (z ^ y) - rotate(y, 24);
    }
    *c = z;
    *b = y;
}
