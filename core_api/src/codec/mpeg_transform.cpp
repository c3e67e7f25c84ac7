// The inverse transform of layer III: converts 576 frequency lines to 18 samples for each of 32 subbands. Four or eight
// subbands are transformed at the same time, one in each vector lane.
#include "codec/mpeg_decoder.h"
#include "codec/mpeg_layer3.h"
#include "runtime/lanes.h"
#include "wide.h"

namespace
{
// cos(10 degrees), and so on.
constexpr float kCos10 = 0.984807753f, kCos20 = 0.939692621f, kCos30 = 0.866025404f, kCos40 = 0.766044443f,
                kCos50 = 0.642787610f, kCos70 = 0.342020143f, kCos80 = 0.173648178f;

// out[j] = sum of in[m] cos(m (2j + 1) pi / 18), m = 0 to 8. Several results have the terms a, b, c and d in common.
template <class Floats> inline void nineSums(const Floats *in, Floats *out)
{
    const Floats a = in[0] + in[6] * 0.5f;
    const Floats b = in[0] - in[6];
    const Floats c = in[2] - in[4] - in[8];
    const Floats even[4] = {a + in[2] * kCos20 + in[4] * kCos40 + in[8] * kCos80, b + c * 0.5f,
                            a - in[2] * kCos80 - in[4] * kCos20 + in[8] * kCos40,
                            a - in[2] * kCos40 + in[4] * kCos80 - in[8] * kCos20};
    const Floats d = in[3] * kCos30;
    const Floats odd[4] = {in[1] * kCos10 + d + in[5] * kCos50 + in[7] * kCos70, (in[1] - in[5] - in[7]) * kCos30,
                           in[1] * kCos50 - d - in[5] * kCos70 + in[7] * kCos10,
                           in[1] * kCos70 - d + in[5] * kCos10 - in[7] * kCos50};
    for (int j = 0; j < 4; ++j)
    {
        out[j] = even[j] + odd[j];
        out[8 - j] = even[j] - odd[j];
    }
    out[4] = b - c;
}

// The inverse transform of 18 lines. The result should be s[j] = sum of x[k] cos((2j + 1) (2k + 1) pi / 72), k = 0 to
// 17. This function returns y[j] = s[j] * 2 cos((2j + 1) pi / 72) instead, because y[j] is faster to calculate. The
// windows are divided by this additional factor.
template <class Floats> inline void longSums(const float *oddSumScales, const Floats *x, Floats *y)
{
    Floats even[9], odd[9], evenSums[9], oddSums[9];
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
        const Floats scaledOddSum = oddSums[j] * oddSumScales[j];
        y[j] = evenSums[j] + scaledOddSum;
        y[17 - j] = evenSums[j] - scaledOddSum;
    }
}

// The 36 samples that the transform gives for a block of 18 lines. The first half is added to the second half of the
// previous block.
template <class Floats> struct Block
{
    Floats firstHalf[kValuesPerSubband];
    Floats secondHalf[kValuesPerSubband];
};

// Transforms a long block with the lines `x`. `type` is its Layer3Granule::BlockType, which selects the window.
template <class Floats>
inline void transformLong(const MPEGTables &tables, const Floats *x, int type, Block<Floats> &block)
{
    Floats y[kValuesPerSubband];
    longSums(tables.oddSumScales, x, y);
    for (int i = 0; i < 9; ++i)
    {
        block.firstHalf[i] = y[9 + i] * tables.firstHalf[type][i];
        block.firstHalf[9 + i] = y[17 - i] * tables.firstHalf[type][9 + i];
        block.secondHalf[i] = y[8 - i] * tables.secondHalf[type][i];
        block.secondHalf[9 + i] = y[i] * tables.secondHalf[type][9 + i];
    }
}

// Transforms a short block: three windows of 12 samples, which begin at the samples 6, 12 and 18 of the block. In `x`,
// the lines of the windows are interleaved.
template <class Floats> void transformShort(const MPEGTables &tables, const Floats *x, Block<Floats> &block)
{
    Floats sums[2 * kValuesPerSubband] = {};
    for (int window = 0; window < 3; ++window)
        for (int i = 0; i < 12; ++i)
            for (int k = 0; k < 6; ++k)
                sums[6 + 6 * window + i] += x[3 * k + window] * tables.shortTransform[i][k];
    std::copy_n(sums, kValuesPerSubband, block.firstHalf);
    std::copy_n(sums + kValuesPerSubband, kValuesPerSubband, block.secondHalf);
}

// Interleaves the lines of the three short windows for transformShort(). In a frame, each band has first all lines of
// the first window, then those of the second and third. Returns the new number of active lines.
int interleaveWindows(const ScaleFactorBands &bands, int activeLines, float *lines)
{
    float interleaved[kSpectrumLines];
    int start = 0;
    for (int band = 0; band < bands.numLong; ++band)
        start += bands.width[band];
    const int shortStart = start;
    for (int band = bands.numLong; band < bands.count && start < activeLines; band += 3)
    {
        const int width = bands.width[band];
        for (int window = 0; window < 3; ++window)
            for (int i = 0; i < width; ++i)
                interleaved[start + 3 * i + window] = lines[start + window * width + i];
        start += 3 * width;
    }
    std::copy(interleaved + shortStart, interleaved + start, lines + shortStart);
    return std::max(start, activeLines);
}

// Removes the aliasing between two subbands, which overlap a little. For this, mixes the eight lines below the border
// with the eight lines above it. `border` points to the first line of the upper subband.
void reduceAliases(float *border)
{
    struct Rotation
    {
        float cosine, sine;
    };
    static constexpr Rotation kRotations[8] = {{0.857492926f, -0.514495755f},  {0.881741997f, -0.471731969f},
                                               {0.949628649f, -0.313377454f},  {0.983314592f, -0.181913200f},
                                               {0.995517816f, -0.0945741925f}, {0.999160558f, -0.0409655829f},
                                               {0.999899195f, -0.0141985686f}, {0.999993155f, -0.00369997467f}};
    for (int i = 0; i < 8; ++i)
    {
        const float below = border[-1 - i], above = border[i];
        border[-1 - i] = below * kRotations[i].cosine - above * kRotations[i].sine;
        border[i] = above * kRotations[i].cosine + below * kRotations[i].sine;
    }
}
} // namespace

template <class Floats>
inline void MPEGDecoder::transformWithLanes(const Layer3Granule &granule, int activeLines, float *lines, int channel,
                                            SubbandBlock &block)
{
    const bool isShort = granule.blockType == Layer3Granule::SHORT;
    if (isShort)
        activeLines = interleaveWindows(*granule.bands, activeLines, lines);
    int subbands = (activeLines + kValuesPerSubband - 1) / kValuesPerSubband;
    // The number of borders between two subbands with long blocks. This number is 0 if all blocks are short. In a mixed
    // granule it is 1, because only the two lowest subbands have long blocks.
    const int borderCount = isShort ? granule.isMixed : std::min(subbands, kSubbands - 1);
    for (int border = 1; border <= borderCount; ++border)
        reduceAliases(lines + border * kValuesPerSubband);
    subbands = std::max(subbands, std::min(borderCount + 1, kSubbands));

    constexpr int kLanes = sizeof(Floats) / sizeof(float);
    Floats oddSigns; // reverses the frequencies in the odd subbands
    for (int i = 0; i < kLanes; ++i)
        oddSigns[i] = i % 2 ? -1 : 1;
    for (int firstSubband = 0; firstSubband < kSubbands; firstSubband += kLanes)
    {
        Floats x[kValuesPerSubband];
        float *const overlap = mOverlap[channel] + firstSubband * kValuesPerSubband;
        // The lines are loaded, and the samples are stored, in groups of four that begin at these indices. The last two
        // groups overlap, because 18 is not a multiple of four.
        constexpr int kGroupStarts[] = {0, 4, 8, 12, 14};
        Block<Floats> currentBlock;
        if (firstSubband < subbands)
        {
            for (int start : kGroupStarts)
            {
                for (int i = 0; i < 4; ++i)
                {
                    const float *const source = lines + (firstSubband + i) * kValuesPerSubband + start;
                    x[start + i] = loadHalves<Floats>(source, source + 4 * kValuesPerSubband);
                }
                transposeLanes(x + start);
            }
            if (isShort)
                transformShort(*mTables, x, currentBlock);
            else
                transformLong(*mTables, x, granule.blockType, currentBlock);
            if (firstSubband == 0 && granule.isMixed) // the lowest two subbands have normal long blocks
            {
                Block<Floats> longBlock;
                transformLong(*mTables, x, 0, longBlock);
                for (int i = 0; i < kValuesPerSubband; ++i)
                    for (int subband = 0; subband < 2; ++subband)
                    {
                        currentBlock.firstHalf[i][subband] = longBlock.firstHalf[i][subband];
                        currentBlock.secondHalf[i][subband] = longBlock.secondHalf[i][subband];
                    }
            }
        }
        else
            currentBlock = {};
        Floats timeSamples[kValuesPerSubband];
        for (int i = 0; i < kValuesPerSubband; ++i)
        {
            timeSamples[i] = currentBlock.firstHalf[i] + loadLanes<Floats>(overlap + kLanes * i);
            if (i % 2) // the odd subbands have their frequencies in reverse order
                timeSamples[i] *= oddSigns;
            storeLanes(overlap + kLanes * i, currentBlock.secondHalf[i]);
        }
        for (int start : kGroupStarts)
        {
            Floats four[4] = {timeSamples[start], timeSamples[start + 1], timeSamples[start + 2],
                              timeSamples[start + 3]};
            transposeLanes(four);
            for (int i = 0; i < 4; ++i)
            {
                float *const target = block.values[firstSubband + i] + channel * kValuesPerSubband + start;
                storeHalves(target, target + 4 * SubbandBlock::kStride, four[i]);
            }
        }
    }
}
ZIRK_WIDE void MPEGDecoder::transformWide(const Layer3Granule &granule, int activeLines, float *lines, int channel,
                                          SubbandBlock &block)
{
    transformWithLanes<Float8>(granule, activeLines, lines, channel, block);
}
void MPEGDecoder::transform(const Layer3Granule &granule, int activeLines, float *lines, int channel,
                            SubbandBlock &block)
{
    mIsWide ? transformWide(granule, activeLines, lines, channel, block)
            : transformWithLanes<Float4>(granule, activeLines, lines, channel, block);
}
