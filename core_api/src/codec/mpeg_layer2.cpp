// Decodes a layer II frame into samples of its 32 subbands. After its header, a frame contains (numbers of bits in
// parentheses):
//
//     CRC (16), only if the header says so
//     for each subband and channel: a code for its number of quantisation levels (2 to 4)
//     for each subband and channel with samples: a code for its number of scale factors (2)
//     the scale factors (6 each)
//     12 groups of three samples for each subband and channel; with 3, 5 or 9 levels, one code has three samples
#include "codec/mpeg_decoder.h"

#include <bit>

namespace
{
// How the samples of one subband and channel are stored.
struct Quantiser
{
    uint32_t levels = 0; // quantisation levels; 0: no samples are stored
    int codeBits = 0;
    uint32_t reciprocal = 0;  // 65536 / levels + 1, to divide with a multiplication; 0 if each sample has its own code
    uint8_t scaleSharing = 0; // code that says which thirds of the frame have the same scale factor
    float scale[3] = {};      // for each third of the frame: the scale factor / levels

    void setLevels(uint32_t count)
    {
        levels = count;
        const bool isGrouped = levels == 3 || levels == 5 || levels == 9;
        codeBits = isGrouped ? std::bit_width(levels * levels * levels - 1) : std::bit_width(levels);
        reciprocal = isGrouped ? 65536 / levels + 1 : 0;
    }

    // Reads three samples: integers from -(levels - 1) to levels - 1. Two neighbouring levels differ by 2.
    void read(BitReader &bits, int32_t *samples) const
    {
        const int32_t middle = int32_t(levels) - 1;
        uint32_t code = bits.get(codeBits);
        for (int i = 0; i < 3; ++i)
        {
            if (!reciprocal)
            {
                samples[i] = 2 * int32_t(code) - middle;
                code = i < 2 ? bits.get(codeBits) : 0;
                continue;
            }
            const uint32_t remainingCode = code * reciprocal >> 16;
            samples[i] = 2 * int32_t(code - remainingCode * levels) - middle;
            code = remainingCode;
        }
    }
};
} // namespace

void MPEGDecoder::decodeLayer2(const MPEGHeader &header, int16_t *out, int stride)
{
    const Layer2Allocation &allocation = layer2Allocation(header.rateIndex, header.kbps / header.channels);
    const int channels = header.channels;
    const int subbands = allocation.subbands;
    // From this subband on, both channels use the same samples with different scale factors (intensity stereo).
    const int firstSharedSubband =
        header.mode == MPEGHeader::JOINT_STEREO ? std::min(4 * (header.modeExtension + 1), subbands) : subbands;
    BitReader bits(frameBody(), header.bodyBytes);
    if (header.hasCRC)
        bits.skip(16);

    Quantiser quantisers[kSubbands][2];
    const Layer2Band *band = allocation.bands;
    for (int subband = 0; subband < subbands; ++subband)
    {
        band += subband == band->end;
        for (int channel = 0; channel < channels; ++channel)
        {
            if (channel == 1 && subband >= firstSharedSubband)
                quantisers[subband][1] = quantisers[subband][0];
            else
                quantisers[subband][channel].setLevels(band->levels[bits.get(band->codeBits)]);
        }
    }
    const auto forEachUsedQuantiser = [&](auto work)
    {
        for (int subband = 0; subband < subbands; ++subband)
            for (int channel = 0; channel < channels; ++channel)
                if (quantisers[subband][channel].levels)
                    work(quantisers[subband][channel]);
    };
    forEachUsedQuantiser([&](Quantiser &quantiser) { quantiser.scaleSharing = uint8_t(bits.get(2)); });
    forEachUsedQuantiser(
        [&](Quantiser &quantiser)
        {
            const auto readScale = [&] { return mTables->layer2ScaleFactors[bits.get(6)] / float(quantiser.levels); };
            float *const scale = quantiser.scale;
            scale[0] = readScale();
            scale[1] = quantiser.scaleSharing == 0 || quantiser.scaleSharing == 3 ? readScale() : scale[0];
            scale[2] = quantiser.scaleSharing <= 1 ? readScale() : scale[1];
        });

    SubbandBlock block = {};
    for (int group = 0; group < 12; ++group) // a group has three samples of each subband
    {
        const int firstSample = group % 6 * 3;
        for (int subband = 0; subband < subbands; ++subband)
        {
            int32_t samples[3] = {};
            for (int channel = 0; channel < channels; ++channel)
            {
                const Quantiser &quantiser = quantisers[subband][channel];
                if (quantiser.levels && (channel == 0 || subband < firstSharedSubband))
                    quantiser.read(bits, samples);
                float *const target = block.values[subband] + channel * kValuesPerSubband + firstSample;
                for (int i = 0; i < 3; ++i)
                    target[i] = quantiser.levels ? float(samples[i]) * quantiser.scale[group / 4] : 0;
            }
        }
        if (group % 6 == 5)
        {
            synthesise(block, channels, out, stride);
            // synthesise() has written 18 * 32 samples of each channel. kSpectrumLines has the same value.
            out = out ? out + kSpectrumLines * stride : nullptr;
        }
    }
}
