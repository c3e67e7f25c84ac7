// Writes sample banks, as an authoring tool would.
//
//     SampleBank bank{SampleBank::VORBIS};
//     bank.sounds = {vorbisBankSound(stereo(left, right), 48000, 0.5f)};
//     const std::string file = bank.bytes();
#pragma once
#include "bank_writer/signal.h"

#include <cstdint>
#include <string>

// One sound of a sample bank, already encoded.
struct BankSound
{
    // Additional data in the header of the sound, such as loop points.
    struct Chunk
    {
        int type; // see ChunkType in codec/qpk5_cache.cpp
        std::string data;
    };

    int channels = 1;
    int rate = 48000;
    uint32_t length = 0; // frames
    std::string data;
    std::vector<Chunk> chunks = {};
    std::string name = "";
    Signal decoded = {}; // the signal that an independent decoder gets from `data`
};

struct SampleBank
{
    enum Format : uint32_t
    {
        PCM16 = 2,
        ADPCM = 7,
        MPEG = 11,
        VORBIS = 15,
        ZADPCM = 16
    };

    std::string bytes() const;

    uint32_t format;
    std::vector<BankSound> sounds = {};
    std::string guid = std::string(16, '\0'); // ID of the bank, as bytes
    uint32_t flags = 0;                       // 1: big-endian data
};

// Returns the bytes of a value, in the machine's byte order.
template <class T> std::string bytesOf(T value)
{
    return {reinterpret_cast<const char *>(&value), sizeof(value)};
}

// Converts a sample to a 16-bit number, and limits it to full scale.
int16_t sample16(float value);

BankSound pcmBankSound(const Signal &signal, int rate);
// The next two functions need encoders, which only the tests contain. So they are defined in
// tests/support/coded_bank_sounds.cpp. `quality` is 0 to 1.
BankSound zadpcmBankSound(const Signal &signal, int rate);
BankSound vorbisBankSound(const Signal &signal, int rate, float quality);
