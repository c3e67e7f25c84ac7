// Layer III: from 576 frequency lines to 18 values in time for each of 32 subbands. Four subbands are transformed at a
// time, one in each lane.
#include "codec/mpeg_decoder.h"
#include "codec/mpeg_layer3.h"
#include "runtime/lanes.h"

namespace
{
// cos(10 degrees), and so on.
constexpr float kCos10 = 0.984807753f, kCos20 = 0.939692621f, kCos30 = 0.866025404f, kCos40 = 0.766044443f,
                kCos50 = 0.642787610f, kCos70 = 0.342020143f, kCos80 = 0.173648178f;

// out[j] = sum of in[m] cos(m (2j + 1) pi / 18), m = 0 to 8.
inline void nineSums(const Float4 *in, Float4 *out)
{
    const Float4 a = in[0] + in[6] * 0.5f;
    const Float4 b = in[0] - in[6];
    const Float4 c = in[2] - in[4] - in[8];
    const Float4 even[4] = {a + in[2] * kCos20 + in[4] * kCos40 + in[8] * kCos80, b + c * 0.5f,
                            a - in[2] * kCos80 - in[4] * kCos20 + in[8] * kCos40,
                            a - in[2] * kCos40 + in[4] * kCos80 - in[8] * kCos20};
    const Float4 d = in[3] * kCos30;
    const Float4 odd[4] = {in[1] * kCos10 + d + in[5] * kCos50 + in[7] * kCos70, (in[1] - in[5] - in[7]) * kCos30,
                           in[1] * kCos50 - d - in[5] * kCos70 + in[7] * kCos10,
                           in[1] * kCos70 - d + in[5] * kCos10 - in[7] * kCos50};
    for (int j = 0; j < 4; ++j)
    {
        out[j] = even[j] + odd[j];
        out[8 - j] = even[j] - odd[j];
    }
    out[4] = b - c;
}

// The inverse transform of 18 lines: y[j] = sum of x[k] cos((2j + 1) (2k + 1) pi / 72), without a factor that the
// windows hold.
inline void longSums(const float *oddScale, const Float4 *x, Float4 *y)
{
    Float4 even[9], odd[9], evenSums[9], oddSums[9];
    even[0] = x[0];
    odd[0] = x[1] + x[0];
    for (int m = 1; m < 9; ++m)
    {
        even[m] = x[2 * m] + x[2 * m - 1];
        odd[m] = x[2 * m + 1] + x[2 * m];
    }
    for (int m = 8; m > 0; --m)
        odd[m] += odd[m - 1];
    nineSums(even, evenSums);
    nineSums(odd, oddSums);
    for (int j = 0; j < 9; ++j)
    {
        const Float4 o = oddSums[j] * oddScale[j];
        y[j] = evenSums[j] + o;
        y[17 - j] = evenSums[j] - o;
    }
}

struct Block
{
    Float4 first[kLinesPerSubband];
    Float4 second[kLinesPerSubband];
};

inline void transformLong(const MPEGTables &tables, const Float4 *x, int type, Block &block)
{
    Float4 y[kLinesPerSubband];
    longSums(tables.oddScale, x, y);
    for (int i = 0; i < 9; ++i)
    {
        block.first[i] = y[9 + i] * tables.firstHalf[type][i];
        block.first[9 + i] = y[17 - i] * tables.firstHalf[type][9 + i];
        block.second[i] = y[8 - i] * tables.secondHalf[type][i];
        block.second[9 + i] = y[i] * tables.secondHalf[type][9 + i];
    }
}

// Three windows of 12 values, at 6, 12 and 18. Their lines take turns.
void transformShort(const MPEGTables &tables, const Float4 *x, Block &block)
{
    Float4 sums[2 * kLinesPerSubband] = {};
    for (int window = 0; window < 3; ++window)
        for (int i = 0; i < 12; ++i)
            for (int k = 0; k < 6; ++k)
                sums[6 + 6 * window + i] += x[3 * k + window] * tables.shortBlock[i][k];
    std::copy_n(sums, kLinesPerSubband, block.first);
    std::copy_n(sums + kLinesPerSubband, kLinesPerSubband, block.second);
}

// Short blocks come window by window within each band; the transform wants the lines of the three side by side. Returns
// where the last band ends.
int interleaveWindows(const ScaleFactorBands &bands, int activeLines, float *lines)
{
    float ordered[kSpectrumLines];
    int start = 0;
    for (int band = 0; band < bands.numLong; ++band)
        start += bands.width[band];
    const int first = start;
    for (int band = bands.numLong; band < bands.count && start < activeLines; band += 3)
    {
        const int width = bands.width[band];
        for (int window = 0; window < 3; ++window)
            for (int i = 0; i < width; ++i)
                ordered[start + 3 * i + window] = lines[start + window * width + i];
        start += 3 * width;
    }
    std::copy(ordered + first, ordered + start, lines + first);
    return std::max(start, activeLines);
}

// Each subband hears something of its neighbours. The last eight lines below and the first eight above the border mix.
void reduceAliases(float *border)
{
    struct Pair
    {
        float cosine, sine;
    };
    static constexpr Pair kPairs[8] = {{0.857492926f, -0.514495755f},  {0.881741997f, -0.471731969f},
                                       {0.949628649f, -0.313377454f},  {0.983314592f, -0.181913200f},
                                       {0.995517816f, -0.0945741925f}, {0.999160558f, -0.0409655829f},
                                       {0.999899195f, -0.0141985686f}, {0.999993155f, -0.00369997467f}};
    for (int i = 0; i < 8; ++i)
    {
        const float below = border[-1 - i], above = border[i];
        border[-1 - i] = below * kPairs[i].cosine - above * kPairs[i].sine;
        border[i] = above * kPairs[i].cosine + below * kPairs[i].sine;
    }
}
} // namespace

void MPEGDecoder::transform(const Layer3Granule &granule, int activeLines, float *lines, int channel,
                            SubbandBlock &block)
{
    const bool isShort = granule.blockType == Layer3Granule::SHORT;
    if (isShort)
        activeLines = interleaveWindows(*granule.bands, activeLines, lines);
    int subbands = (activeLines + kLinesPerSubband - 1) / kLinesPerSubband;
    const int borders = isShort ? granule.mixed : std::min(subbands, kSubbands - 1);
    for (int border = 1; border <= borders; ++border)
        reduceAliases(lines + border * kLinesPerSubband);
    subbands = std::max(subbands, std::min(borders + 1, kSubbands));

    constexpr int kGroup = 4;
    for (int first = 0; first < kSubbands; first += kGroup)
    {
        Float4 x[kLinesPerSubband];
        float *const overlap = mOverlap[channel] + first * kLinesPerSubband;
        // Four lines of four subbands at a time; the last four overlap with those before.
        constexpr int kStarts[] = {0, 4, 8, 12, 14};
        Block now = {};
        if (first < subbands)
        {
            for (int start : kStarts)
            {
                for (int i = 0; i < kGroup; ++i)
                    x[start + i] = loadLanes<Float4>(lines + (first + i) * kLinesPerSubband + start);
                transposeLanes(x + start);
            }
            if (isShort)
                transformShort(*mTables, x, now);
            else
                transformLong(*mTables, x, granule.blockType, now);
            if (first == 0 && granule.mixed) // the lowest two subbands have normal long blocks
            {
                Block normal;
                transformLong(*mTables, x, 0, normal);
                for (int i = 0; i < kLinesPerSubband; ++i)
                {
                    now.first[i] = Float4{normal.first[i][0], normal.first[i][1], now.first[i][2], now.first[i][3]};
                    now.second[i] =
                        Float4{normal.second[i][0], normal.second[i][1], now.second[i][2], now.second[i][3]};
                }
            }
        }
        Float4 times[kLinesPerSubband];
        for (int i = 0; i < kLinesPerSubband; ++i)
        {
            times[i] = now.first[i] + loadLanes<Float4>(overlap + kGroup * i);
            if (i % 2) // every other subband has its frequencies the other way round
                times[i] *= Float4{1, -1, 1, -1};
            storeLanes(overlap + kGroup * i, now.second[i]);
        }
        for (int start : kStarts)
        {
            Float4 four[kGroup] = {times[start], times[start + 1], times[start + 2], times[start + 3]};
            transposeLanes(four);
            for (int i = 0; i < kGroup; ++i)
                storeLanes(block.values[first + i] + channel * kLinesPerSubband + start, four[i]);
        }
    }
}
