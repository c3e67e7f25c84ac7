// Tables of the MPEG decoder: the constants of the standard (ISO/IEC 11172-3 and 13818-3, and the sample rates known as
// MPEG 2.5), and powers that would take too long to compute for each sample.
#pragma once
#include <cstdint>

constexpr int kSubbands = 32;
constexpr int kValuesPerSubband = 18; // frequency lines or samples that a block has for each subband
constexpr int kSpectrumLines = kSubbands * kValuesPerSubband;

// --- Layer II: the numbers of quantisation levels that the samples of a subband can have

// Neighbouring subbands that can have the same numbers of quantisation levels.
struct Layer2Band
{
    uint8_t end;            // the band ends before the subband with this index
    uint8_t codeBits;       // number of bits in the code that selects an entry of `levels`
    const uint16_t *levels; // numbers of quantisation levels; 0: no samples
};
// The subbands that a frame contains. They depend on the sampling rate and the bit rate.
struct Layer2Allocation
{
    uint8_t subbands; // their number
    Layer2Band bands[4];
};
const Layer2Allocation &layer2Allocation(int rateIndex, int kbpsPerChannel);

// --- Layer III

// The bands of a granule. All lines in a band have the same scale factor. The bands are in the order in which a frame
// stores them. Short blocks have three windows, so each of their bands occurs three times, once for each window. Mixed
// blocks begin with long bands.
struct ScaleFactorBands
{
    uint8_t count;     // number of all bands
    uint8_t numLong;   // number of long bands, which are the first ones
    uint8_t width[39]; // number of lines in each band
};

struct MPEGTables
{
    // Builds the tables at the first call.
    static const MPEGTables &get();

    // Huffman tables for pairs of values. The index is the next kFirstBits bits of the data. An entry has the length of
    // the code in its high byte, and the two values in its low byte. Codes with more than kFirstBits bits need a second
    // table. For them, the entry of the first table has the flag kNeedsSecondTable. Bits 0 to 10 of the entry are half
    // of the index in `entries` where the second table begins, which is always even. Bits 11 to 14 are the number of
    // further data bits that form the index in the second table.
    static constexpr int kFirstBits = 9;
    static constexpr uint16_t kNeedsSecondTable = 0x8000;
    struct PairCode
    {
        const uint16_t *entries; // null: all values are 0
        int extraBits;           // bits that follow a value of 15 and are added to it
    };
    PairCode pairs[32];
    // Huffman tables for four values, 0 or 1 each. The index is the next six bits of the data. The upper four bits of
    // an entry are the length of the code, the lower four bits are the values.
    uint8_t quadruples[2][64];

    static constexpr int kLargestValue = 15 + 8191;
    float powers[kLargestValue + 1]; // value ^ (4/3)

    // gain(n) is 2 ^ (n / 4), with n from kSmallestGain to kLargestGain.
    static constexpr int kSmallestGain = -400;
    static constexpr int kLargestGain = 48;
    float gains[kLargestGain - kSmallestGain + 1];
    float gain(int exponent) const { return gains[exponent - kSmallestGain]; }

    // For intensity stereo: the gain of the left channel for each position between the speakers. The gain of the right
    // channel is 1 minus this gain.
    float intensityLeftGains[7];

    ScaleFactorBands longBands[9]; // index: MPEGHeader::rateIndex, also in the next two
    ScaleFactorBands shortBands[9];
    ScaleFactorBands mixedBands[9];

    float layer2ScaleFactors[64]; // gain for each code of a scale factor

    // For MPEGDecoder::transform: the two halves of the window for each block type, except for short blocks. The window
    // is divided by the constant factors that the results of longSums() contain.
    float firstHalf[4][kValuesPerSubband];
    float secondHalf[4][kValuesPerSubband];
    // The transform of one short window: the factor of each of the 6 lines for each of the 12 samples.
    float shortTransform[12][6];
    float oddSumScales[9]; // 1 / (2 cos((2j + 1) pi / 36)), j = 0 to 8, for longSums()

    // For cosineSums(): 1 / (2 cos((2k + 1) pi / 2N)), k = 0 to N / 2 - 1, for N = 32, 16, 8, 4 and 2.
    float halfSecants[31];
    // The window of the synthesis filter, scaled to 16-bit samples. Some cosine sums have the wrong sign. Opposite
    // signs in the window correct this.
    float synthesisWindow[512];

private:
    MPEGTables();
    void buildPairTables();
    void buildTransforms();

    uint16_t mPairEntries[9792]; // the entries of all pair codes, one table after the other
};

extern const uint16_t kLongBands[9][23];    // by rate index: the first line of each band, and the end
extern const uint8_t kShortBands[9][14];    // like kLongBands, but for one window of a short block
extern const uint8_t kHighBandEmphasis[22]; // for each long band: see Layer3Granule::hasHighBandEmphasis
