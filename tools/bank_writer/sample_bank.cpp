#include "bank_writer/sample_bank.h"

#include <algorithm>

static int indexOf(const std::vector<int> &values, int value)
{
    return int(std::find(values.begin(), values.end(), value) - values.begin());
}

// The layout is explained in codec/qpk5_cache.h.
std::string SampleBank::bytes() const
{
    constexpr int kChannelChunk = 14;
    constexpr int kFrequencyChunk = 2;
    // The header of a sound stores its frequency and channel count as indices into these two lists. A value that isn't
    // in its list is stored in a chunk of the sound.
    const std::vector<int> codedFrequencies = {4000,  8000,  11000, 12000, 16000, 22050,
                                               24000, 32000, 44100, 48000, 96000};
    const std::vector<int> codedChannelCounts = {1, 2, 6, 8};
    std::string headers, offsets, names, data;
    bool hasNames = false;
    for (const BankSound &sound : sounds)
    {
        std::vector<BankSound::Chunk> chunks = sound.chunks;
        const int frequencyCode = indexOf(codedFrequencies, sound.rate);
        const int channelCode = indexOf(codedChannelCounts, sound.channels);
        if (frequencyCode == int(codedFrequencies.size()))
            chunks.push_back({kFrequencyChunk, bytesOf(uint32_t(sound.rate))});
        if (channelCode == int(codedChannelCounts.size()))
            chunks.push_back({kChannelChunk, bytesOf(uint32_t(sound.channels))});
        headers += bytesOf(uint64_t(!chunks.empty()) | uint64_t(frequencyCode % int(codedFrequencies.size())) << 1 |
                           uint64_t(channelCode % int(codedChannelCounts.size())) << 5 |
                           uint64_t(data.size() / 32) << 7 | uint64_t(sound.length) << 34);
        for (size_t i = 0; i < chunks.size(); ++i)
            headers += bytesOf(uint32_t(i + 1 < chunks.size()) | uint32_t(chunks[i].data.size()) << 1 |
                               uint32_t(chunks[i].type) << 25) +
                       chunks[i].data;
        offsets += bytesOf(uint32_t(sounds.size() * 4 + names.size()));
        names += sound.name + '\0';
        hasNames = hasNames || !sound.name.empty();
        data += sound.data;
        data.resize((data.size() + 31) / 32 * 32);
    }
    if (!hasNames)
        names = offsets = "";
    return "QPK5" + bytesOf(1) + bytesOf(uint32_t(sounds.size())) + bytesOf(uint32_t(headers.size())) +
           bytesOf(uint32_t(offsets.size() + names.size())) + bytesOf(uint32_t(data.size())) + bytesOf(format) +
           bytesOf(1) + bytesOf(flags) + std::string(8, '\0') + guid + headers + offsets + names + data;
}

int16_t sample16(float value)
{
    return int16_t(std::lround(std::clamp(value * 32768, -32768.0f, 32767.0f)));
}

BankSound pcmBankSound(const Signal &signal, int rate)
{
    BankSound sound = {signal.channels, rate, uint32_t(signal.frames())};
    sound.decoded = signal;
    for (float &value : sound.decoded.samples)
    {
        const int16_t sample = sample16(value);
        sound.data += bytesOf(sample);
        value = float(sample) / 32768;
    }
    return sound;
}
