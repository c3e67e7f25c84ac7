// The sample formats as types, so that a loop is written once and compiled for each format.
//
//     withSampleFormat(format, [&]<class Format>() { resampleAll<Format>(...); });
#pragma once
#include "zirk_common.h"

#include <cstring>

// Samples of the type `Value`. kFullScale is the value that corresponds to 1.0.
template <class Value, int64_t FullScale> struct SampleFormat
{
    static constexpr int kBytes = sizeof(Value);
    static constexpr float kFullScale = FullScale;

    static Value read(const void *samples, int64_t index)
    {
        Value value;
        std::memcpy(&value, static_cast<const char *>(samples) + index * kBytes, kBytes);
        return value;
    }
    static void write(void *samples, int64_t index, Value value)
    {
        std::memcpy(static_cast<char *>(samples) + index * kBytes, &value, kBytes);
    }
};

using PCM8 = SampleFormat<int8_t, 128>;
using PCM16 = SampleFormat<int16_t, 32768>;
using PCM32 = SampleFormat<int32_t, 2147483648>;
using PCMFloat = SampleFormat<float, 1>;

// No integer type has 3 bytes, so these samples are read and written as int32_t with values of 24 bits.
struct PCM24
{
    static constexpr int kBytes = 3;
    static constexpr float kFullScale = 8388608.0f;

    static int32_t read(const void *samples, int64_t index)
    {
        const uint8_t *bytes = static_cast<const uint8_t *>(samples) + index * kBytes;
        return int32_t(uint32_t(bytes[0]) << 8 | uint32_t(bytes[1]) << 16 | uint32_t(bytes[2]) << 24) >> 8;
    }
    static void write(void *samples, int64_t index, int32_t value)
    {
        uint8_t *bytes = static_cast<uint8_t *>(samples) + index * kBytes;
        bytes[0] = uint8_t(value);
        bytes[1] = uint8_t(value >> 8);
        bytes[2] = uint8_t(value >> 16);
    }
};

// Calls `work` with the type of the format; does nothing if `format` is not a PCM format.
template <class Work> void withSampleFormat(ZIRK_SOUND_FORMAT format, Work &&work)
{
    switch (format)
    {
    case ZIRK_SOUND_FORMAT_PCM8:
        return work.template operator()<PCM8>();
    case ZIRK_SOUND_FORMAT_PCM16:
        return work.template operator()<PCM16>();
    case ZIRK_SOUND_FORMAT_PCM24:
        return work.template operator()<PCM24>();
    case ZIRK_SOUND_FORMAT_PCM32:
        return work.template operator()<PCM32>();
    case ZIRK_SOUND_FORMAT_PCMFLOAT:
        return work.template operator()<PCMFloat>();
    default:
        return;
    }
}
