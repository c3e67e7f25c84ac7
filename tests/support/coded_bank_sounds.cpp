// Encodes sounds for sample banks, in the formats that need an encoder.
#include "bank_writer/sample_bank.h"

#include "vorbis_setups/bank_vorbis.h"

#include <algorithm>

namespace
{
// Encodes a group of 32 samples as ADPCM. Two coefficients predict each sample from the two samples before it,
// `previous` and `beforePrevious`. A code of 4 bits then corrects the prediction, in steps of 2^shift.
struct AdpcmGroup
{
    AdpcmGroup(const int16_t *original, int firstCoefficient, int secondCoefficient, int shift, int previous,
               int beforePrevious)
    {
        for (int i = 0; i < 32; ++i)
        {
            const double predicted =
                (double(previous) * firstCoefficient - double(beforePrevious) * secondCoefficient) / 64;
            const double step = std::ldexp(1.0, shift);
            const int code = int(std::clamp(std::floor((original[i] - predicted) / step + 0.5), -8.0, 7.0));
            codes[i] = code & 15;
            beforePrevious = previous;
            previous = decoded[i] = int(std::clamp(std::floor(code * step + predicted), -32768.0, 32767.0));
            squaredError += std::pow(original[i] - previous, 2.0);
        }
    }
    int codes[32];
    int decoded[32]; // the samples that the decoder must return
    double squaredError = 0;
};
} // namespace

// Encodes the signal as ADPCM, in blocks of 256 samples of one channel. A block consists of 8 groups, and stores first
// the predictor and the shift of each group with 4 bits each, then the two samples before the block, and then the
// codes. For each group, the encoder tries all predictors and shifts.
BankSound zadpcmBankSound(const Signal &signal, int rate)
{
    constexpr int kFirstCoefficients[] = {0, 60, 122, 115, 98};
    constexpr int kSecondCoefficients[] = {0, 0, 60, 52, 55};
    BankSound sound = {signal.channels, rate, uint32_t(signal.frames())};
    sound.decoded = signal;
    const int blockCount = (signal.frames() + 255) / 256;
    std::vector<int16_t> previous(signal.channels), beforePrevious(signal.channels);
    for (int block = 0; block < blockCount; ++block)
        for (int channel = 0; channel < signal.channels; ++channel)
        {
            int16_t original[256] = {};
            const int sampleCount = std::min(256, signal.frames() - block * 256);
            for (int i = 0; i < sampleCount; ++i)
                original[i] = sample16(signal.samples[size_t((block * 256 + i) * signal.channels + channel)]);
            uint32_t predictors = 0, shifts = 0;
            const std::string previousSamples = bytesOf(previous[channel]) + bytesOf(beforePrevious[channel]);
            std::string codes;
            for (int group = 0; group < 8; ++group)
            {
                AdpcmGroup bestGroup(original + group * 32, 0, 0, 12, previous[channel], beforePrevious[channel]);
                int predictor = 0, shift = 12;
                for (int p = 0; p < 5; ++p)
                    for (int s = 0; s < 13; ++s)
                    {
                        const AdpcmGroup candidate(original + group * 32, kFirstCoefficients[p], kSecondCoefficients[p],
                                                   s, previous[channel], beforePrevious[channel]);
                        if (candidate.squaredError < bestGroup.squaredError)
                        {
                            bestGroup = candidate;
                            predictor = p;
                            shift = s;
                        }
                    }
                predictors |= uint32_t(predictor) << 4 * group;
                shifts |= uint32_t(shift) << 4 * group;
                for (int i = 0; i < 32; i += 2)
                    codes += char(bestGroup.codes[i] | bestGroup.codes[i + 1] << 4);
                for (int i = 0; i < 32 && group * 32 + i < sampleCount; ++i)
                    sound.decoded.samples[size_t((block * 256 + group * 32 + i) * signal.channels + channel)] =
                        float(bestGroup.decoded[i]) / 32768;
                previous[channel] = int16_t(bestGroup.decoded[31]);
                beforePrevious[channel] = int16_t(bestGroup.decoded[30]);
            }
            sound.data += bytesOf(predictors) + bytesOf(shifts) + previousSamples + codes;
        }
    return sound;
}

BankSound vorbisBankSound(const Signal &signal, int rate, float quality)
{
    constexpr int kSetupChunk = 11; // type of the chunk that tells the decoder which Vorbis setup it needs
    // Below 32000 Hz, the encoder would use other block sizes. So it encodes as if the rate were 44100 Hz.
    const BankVorbis encoded = encodeBankVorbis(signal.samples, signal.channels, rate < 32000 ? 44100 : rate, quality);
    BankSound sound = {signal.channels, rate, uint32_t(signal.frames())};
    sound.data = encoded.data();
    sound.chunks = {{kSetupChunk, encoded.codecData(rate, signal.frames())}};
    sound.decoded = {decodeWithLibvorbis(encoded), signal.channels};
    sound.decoded.samples.resize(signal.samples.size());
    return sound;
}
