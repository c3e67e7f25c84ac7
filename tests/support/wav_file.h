// Reads and makes WAV files without any of the engine's code.
#pragma once
#include "bank_writer/signal.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

// Converts between WAV files and `Signal`, so that tests can check what the engine reads and
// writes. readWav walks through the chunks of a file and collects format and samples in a WavFile;
// makeWav returns the bytes of a whole file, which the caller must still write to disk. Both copy
// numbers unchanged between memory and file, so they rely on a little-endian machine.
struct WavFile
{
    int format = 0; // 1: integers, 3: floats
    int bits = 0;
    int rate = 0;
    Signal signal;
    bool complete = false; // the sizes in the headers agree with the length of the file
};

// Reads a file of 16-bit integers or 32-bit floats.
inline WavFile readWav(const std::string &path)
{
    std::ifstream file(path, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    const auto readNumber = [&](size_t position, int size)
    {
        uint32_t value = 0;
        std::memcpy(&value, bytes.data() + position, size);
        return value;
    };
    WavFile wav;
    // A file that can't be opened gives empty `bytes` and also ends here, with `complete` false
    // and no samples.
    if (bytes.size() < 44 || bytes.compare(0, 4, "RIFF") || bytes.compare(8, 4, "WAVE"))
        return wav;
    wav.complete = readNumber(4, 4) + 8 == bytes.size();
    // Each step skips 8 bytes of id and size, and then the data: a format chunk at 12 with 16
    // bytes leads to 36.
    for (size_t position = 12; position + 8 <= bytes.size(); position += 8 + readNumber(position + 4, 4))
    {
        const std::string id = bytes.substr(position, 4);
        const size_t data = position + 8;
        if (id == "fmt ")
        {
            wav.format = int(readNumber(data, 2));
            wav.signal.channels = int(readNumber(data + 2, 2));
            wav.rate = int(readNumber(data + 4, 4));
            wav.bits = int(readNumber(data + 14, 2));
        }
        if (id != "data")
            continue;
        const size_t end = data + readNumber(position + 4, 4);
        wav.complete = wav.complete && end <= bytes.size();
        // The smaller limit keeps the reads inside `bytes` if the file was cut off.
        for (size_t i = data; i + wav.bits / 8 <= std::min(end, bytes.size()); i += wav.bits / 8)
        {
            float sample;
            const uint32_t storedValue = readNumber(i, wav.bits / 8);
            std::memcpy(&sample, &storedValue, 4);
            // The cast to int16_t restores the sign: 0xC000 becomes -16384, which gives -0.5.
            wav.signal.samples.push_back(wav.bits == 16 ? float(int16_t(storedValue)) / 32768.0f : sample);
        }
    }
    return wav;
}

// Returns the content of a file with 16-bit integers.
inline std::string makeWav(const Signal &signal, int rate)
{
    std::string out;
    const auto putNumber = [&](uint32_t value, int size) { out.append(reinterpret_cast<const char *>(&value), size); };
    const uint32_t dataBytes = uint32_t(signal.samples.size() * 2);
    out += "RIFF";
    // Counts the bytes after this field: 4 for WAVE, 24 for the format chunk and 8 before the
    // samples.
    putNumber(36 + dataBytes, 4);
    out += "WAVEfmt ";
    putNumber(16, 4);
    putNumber(1, 2);
    putNumber(signal.channels, 2);
    putNumber(rate, 4);
    putNumber(rate * signal.channels * 2, 4);
    putNumber(signal.channels * 2, 2);
    putNumber(16, 2);
    out += "data";
    putNumber(dataBytes, 4);
    for (float sample : signal.samples)
        putNumber(uint16_t(int16_t(std::lrint(sample * 32768.0f))), 2);
    return out;
}
