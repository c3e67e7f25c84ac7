// Reads ids and numbers from the bytes of a file. The bytes need no alignment.
#pragma once
#include <cstdint>
#include <cstring>

constexpr uint32_t kID3v1Bytes = 128; // size of an ID3v1 tag, which begins with "TAG"
// Size of a chunk header in RIFF and AIFF files: an id of 4 characters, then the size of the chunk in 4 bytes.
constexpr uint32_t kChunkHeaderBytes = 8;

// True when the data begins with `id`, such as "RIFF", "OggS" or "ID3".
inline bool hasId(const void *bytes, const char *id)
{
    return std::memcmp(bytes, id, std::strlen(id)) == 0;
}

// Reads a number in the byte order of the processor.
template <class T> T load(const void *bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof(T));
    return value;
}

// Reads a big-endian number of `count` bytes.
template <int count> uint64_t bigEndian(const uint8_t *bytes)
{
    uint64_t value = 0;
    for (int i = 0; i < count; ++i)
        value = value << 8 | bytes[i];
    return value;
}
