// Tables of the MPEG decoder: the constants of the standard (ISO/IEC 11172-3 and 13818-3, and the sample rates known as
// MPEG 2.5), and powers that would take too long to compute for each sample.
#pragma once
#include <cstdint>

constexpr int kSubbands = 32;
constexpr int kLinesPerSubband = 18; // frequency lines, or samples in time
constexpr int kSpectrumLines = kSubbands * kLinesPerSubband;

// --- Layer II: how finely the samples of a subband may be quantised.

struct Layer2Band
{
    uint8_t end;            // the entry applies to the subbands below this number
    uint8_t codeBits;       // length of the code that selects an entry of `levels`
    const uint16_t *levels; // numbers of quantisation levels; 0: no samples
};
struct Layer2Allocation
{
    uint8_t subbands; // subbands that a frame contains
    Layer2Band bands[4];
};
const Layer2Allocation &layer2Allocation(int rateIndex, int kbpsPerChannel);

// --- Layer III

// The bands of lines that share a scale factor, in the order of a frame. Short blocks have three windows, so each of
// their bands occurs three times, once for each window. Mixed blocks begin with long bands.
struct ScaleFactorBands
{
    uint8_t count;
    uint8_t numLong;
    uint8_t width[39];
};

struct MPEGTables
{
    // Builds the tables at the first call.
    static const MPEGTables &get();

    // An entry holds the length of a code and, in the low byte, its two or four values. Codes of more than kFirstBits
    // bits continue in a second table: then the entry holds kLonger, how many more bits to look at, and half of the
    // index where that table begins.
    static constexpr int kFirstBits = 9;
    static constexpr uint16_t kLonger = 0x8000;
    struct PairCode
    {
        const uint16_t *entries; // null: all values are 0
        int extraBits;           // bits that follow a value of 15 and are added to it
    };
    PairCode pairs[32];
    // By the next six bits: the upper half of an entry is the code's length, the lower half four values of one bit.
    uint8_t quadruples[2][64];

    static constexpr int kLargestValue = 15 + 8191;
    float powers[kLargestValue + 1]; // value ^ (4/3)

    static constexpr int kSmallestGain = -400; // quarters of a power of 2
    static constexpr int kLargestGain = 48;
    float gains[kLargestGain - kSmallestGain + 1];
    float gain(int quarters) const { return gains[quarters - kSmallestGain]; }

    float intensityLeft[7]; // gain of the left channel, by position; the right one gets the rest

    ScaleFactorBands longBands[9]; // by rate index, like the next two
    ScaleFactorBands shortBands[9];
    ScaleFactorBands mixedBands[9];

    float layer2Scales[64];

    // For MPEGDecoder::transform, by block type: the windows, with the factors that its cosine sums leave out. For
    // block type 2, shortBlock is the whole transform of one short window.
    float firstHalf[4][kLinesPerSubband];
    float secondHalf[4][kLinesPerSubband];
    float shortBlock[12][6];
    float oddScale[9];

    float halfSecants[31]; // 1 / (2 cos((2k + 1) pi / 2N)), k = 0 to N / 2 - 1, for N = 32, 16, 8, 4 and 2
    // The window of the synthesis, with the signs that its cosine sums leave out, scaled to 16-bit samples.
    float window[512];

private:
    MPEGTables();
    void buildPairs();
    void buildTransforms();

    uint16_t mPairEntries[9792]; // the entries of all pair codes, one table after the other
};

extern const uint16_t kLongBands[9][23]; // by rate index: the first line of each band, and the end
extern const uint8_t kShortBands[9][14]; // like kLongBands, but for one window of a short block
extern const uint8_t kHighBandEmphasis[22];
