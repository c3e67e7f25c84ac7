// The numbers of MPEG audio that its decoder looks up: those of the standard (ISO/IEC 11172-3 and 13818-3, and the
// rates that are called MPEG 2.5), and powers that would take too long to compute for each sample.
#pragma once
#include <cstdint>

constexpr int kSubbands = 32;
constexpr int kLinesPerSubband = 18; // frequency lines, or samples in time
constexpr int kSpectrumLines = kSubbands * kLinesPerSubband;

// --- Layer II: how finely the samples of a subband may be quantised.

struct Layer2Band
{
    uint8_t end;            // of the subbands that it holds for
    uint8_t codeBits;       // of the code that picks from `levels`
    const uint16_t *levels; // 0: no samples
};
struct Layer2Allocation
{
    uint8_t subbands; // that are sent
    Layer2Band bands[4];
};
const Layer2Allocation &layer2Allocation(int rateIndex, int kbpsPerChannel);

// --- Layer III

// The bands that share a scale factor, in the order of their lines in a frame. Short blocks have three for each band,
// one for each window. Mixed blocks start with long ones.
struct ScaleFactorBands
{
    uint8_t count;
    uint8_t numLong;
    uint8_t width[39];
};

struct MPEGTables
{
    // Built when the first of its users asks.
    static const MPEGTables &get();

    // An entry is the length of a code and, in the low byte, its two or four values. Codes of more than kFirstBits bits
    // lead to a second table: kLonger, how many more bits to look at, and half of where it starts.
    static constexpr int kFirstBits = 9;
    static constexpr uint16_t kLonger = 0x8000;
    struct PairCode
    {
        const uint16_t *entries; // null: all values are 0
        int extraBits;           // behind a value of 15
    };
    PairCode pairs[32];
    uint8_t quadruples[2][64]; // by the next six bits: length and four values, a half of the byte each

    static constexpr int kLargestValue = 15 + 8191;
    float powers[kLargestValue + 1]; // value ^ (4/3)

    static constexpr int kSmallestGain = -400; // quarters of a power of 2
    static constexpr int kLargestGain = 48;
    float gains[kLargestGain - kSmallestGain + 1];
    float gain(int quarters) const { return gains[quarters - kSmallestGain]; }

    float intensityLeft[7]; // by position; the right channel gets the rest

    ScaleFactorBands longBands[9]; // by rate index, as the next two
    ScaleFactorBands shortBands[9];
    ScaleFactorBands mixedBands[9];

    float layer2Scales[64];

    // For the transforms of transform(), by block type: windows times what its cosine sums lack; for type 2 all of the
    // transform of one short window.
    float firstHalf[4][kLinesPerSubband];
    float secondHalf[4][kLinesPerSubband];
    float shortBlock[12][6];
    float oddScale[9];

    float halfSecants[31]; // 1 / (2 cos((2k + 1) pi / 2N)), k = 0 to N / 2 - 1, for N = 32, 16, 8, 4 and 2
    // Of the synthesis, with the signs that its cosine sums lack, for output of 16 bits.
    float window[512];

private:
    MPEGTables();
    void buildPairs();
    void buildTransforms();

    uint16_t mPairEntries[9792]; // of all sets, one behind the other
};

extern const uint16_t kLongBands[9][23]; // first line of each band, by rate index, and the end
extern const uint8_t kShortBands[9][14]; // the same for one of three windows
extern const uint8_t kHighBandEmphasis[22];
