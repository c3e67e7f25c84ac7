// Writes sample banks, as an authoring tool would.
//
//     SampleBank bank{SampleBank::VORBIS};
//     bank.sounds = {vorbisBankSound(stereo(left, right), 48000, 0.5f)};
//     const std::string file = bank.bytes();
#pragma once
#include "bank_writer/signal.h"

#include <cstdint>
#include <string>

struct BankSound
{
    struct Chunk
    {
        int type;
        std::string data;
    };

    int channels = 1;
    int rate = 48000;
    uint32_t length = 0; // samples
    std::string data;
    std::vector<Chunk> chunks = {};
    std::string name = "";
    Signal decoded = {}; // the data as another decoder decodes it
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
    std::string guid = std::string(16, '\0');
    uint32_t flags = 0; // 1: big-endian data
};

// Returns the bytes of a value, in the machine's byte order.
template <class T> std::string bytesOf(T value)
{
    return {reinterpret_cast<const char *>(&value), sizeof(value)};
}

int16_t sample16(float value);

BankSound pcmBankSound(const Signal &signal, int rate);
// The encoders of these two need test packages: see tests/support/coded_bank_sounds.cpp.
BankSound zadpcmBankSound(const Signal &signal, int rate);
BankSound vorbisBankSound(const Signal &signal, int rate, float quality);
