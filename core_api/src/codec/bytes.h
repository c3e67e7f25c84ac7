// Reads ids and numbers out of file data, at any alignment.
#pragma once
#include <cstdint>
#include <cstring>

constexpr uint32_t kID3v1Bytes = 128; // a tag at the end of a file, which begins with "TAG"
constexpr uint32_t kChunkHeader = 8;  // of RIFF, AIFF and their like: an id of 4 characters, then the size

// True when the data begins with `id`, such as "RIFF", "OggS" or "ID3".
inline bool hasId(const void *bytes, const char *id)
{
    return std::memcmp(bytes, id, std::strlen(id)) == 0;
}

// In the byte order of the processor.
template <class T> T load(const void *bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof(T));
    return value;
}

template <int count> uint64_t bigEndian(const uint8_t *bytes)
{
    uint64_t value = 0;
    for (int i = 0; i < count; ++i)
        value = value << 8 | bytes[i];
    return value;
}
