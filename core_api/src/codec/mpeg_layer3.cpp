// Decodes a layer III frame into the frequency lines of both channels. After its header, a frame contains (numbers of
// bits in parentheses):
//
//     CRC (16), only if the header says so
//     how many bytes of its main data are in earlier frames (9, or 8 at low sampling rates)
//     private bits (1 to 5)
//     for each channel: which scale factors the second granule shares with the first (4); not at low sampling rates
//     for each granule and channel: the fields that Layer3Granule::read reads
//     main data, for each granule and channel: scale factors, pairs of lines, groups of four lines (-1, 0 or 1)
//
// - A granule is a half of the frame, or at low sampling rates the whole frame: 576 frequency lines of each channel.
// - The lines are divided into bands. The lines of a band are multiplied by the same scale factor.
// - Long blocks have a fine frequency resolution. Short blocks are used for sudden sounds: they consist of three
//   windows, one after the other, with a third of the lines each. A mixed block has long bands, and then short ones.
#include "codec/mpeg_layer3.h"

#include <bit>
#include <numbers>

constexpr int kShortWindows = 3;
constexpr int kNoIntensity = 7; // a band with this value instead of a speaker position is not in intensity stereo

void Layer3Granule::read(BitReader &reader, const MPEGHeader &header, const MPEGTables &tables)
{
    const int rateIndex = header.rateIndex;
    const uint16_t *const longBandStarts = kLongBands[rateIndex];
    dataBits = reader.get(12);
    const uint32_t pairedLines = 2 * reader.get(9);
    isValid = pairedLines <= kSpectrumLines;
    globalGain = uint8_t(reader.get(8));
    scaleFactorCode = uint16_t(reader.get(header.isLowSampleRate() ? 9 : 4));
    blockType = NORMAL;
    isMixed = false;
    std::fill_n(subblockGain, kShortWindows, uint8_t(0));
    // The ends of the three regions, if the pairs of lines reach so far.
    uint32_t fullRegionEnds[3] = {0, 0, kSpectrumLines};
    if (reader.get(1)) // not a normal block
    {
        blockType = BlockType(reader.get(2));
        isValid &= blockType != NORMAL;
        isMixed = reader.get(1);
        for (int i = 0; i < 2; ++i)
            pairTable[i] = uint8_t(reader.get(5));
        pairTable[2] = 0;
        for (uint8_t &gain : subblockGain)
            gain = uint8_t(reader.get(3));
        // For blocks that are not normal, the frame doesn't say where the regions end: the first region ends at a fixed
        // band, and the third region is empty.
        fullRegionEnds[0] = blockType == SHORT && (!isMixed || rateIndex < 6)
                                ? kShortWindows * kShortBands[rateIndex][3]
                                : longBandStarts[8];
        fullRegionEnds[1] = kSpectrumLines;
    }
    else
    {
        for (uint8_t &tableIndex : pairTable)
            tableIndex = uint8_t(reader.get(5));
        const uint32_t firstEndBand = reader.get(4) + 1;
        const uint32_t secondEndBand = firstEndBand + reader.get(3) + 1;
        fullRegionEnds[0] = longBandStarts[firstEndBand];
        fullRegionEnds[1] = longBandStarts[std::min(secondEndBand, 22u)];
    }
    for (int i = 0; i < 3; ++i)
        regionEnd[i] = uint16_t(std::min(fullRegionEnds[i], std::min<uint32_t>(pairedLines, kSpectrumLines)));
    hasHighBandEmphasis = !header.isLowSampleRate() && reader.get(1);
    scaleFactorStep = reader.get(1) ? 4 : 2;
    quadrupleTable = uint8_t(reader.get(1));
    bands = &(blockType != SHORT ? tables.longBands : isMixed ? tables.mixedBands : tables.shortBands)[rateIndex];
}

// --- Scale factors

// Returns how many scale factors a granule stores for these bands. The last band has none. In short blocks, the last
// band of each of the three windows has none.
static int numScaleFactors(const ScaleFactorBands &bands)
{
    return bands.count - (bands.count == bands.numLong ? 1 : kShortWindows);
}

// Reads the scale factors from `factor` to `end`.
static void readFactors(BitReader &bits, int bitsPerFactor, uint8_t *factor, uint8_t *end)
{
    for (; factor < end; ++factor)
        *factor = uint8_t(bits.get(bitsPerFactor));
}

static void readScaleFactors(BitReader &bits, const Layer3Granule &granule, uint8_t *factors)
{
    // For each scaleFactorCode: the bits of a scale factor in the lower and in the higher bands.
    static constexpr uint8_t kLengths[16][2] = {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {3, 0}, {1, 1}, {1, 2}, {1, 3},
                                                {2, 1}, {2, 2}, {2, 3}, {3, 1}, {3, 2}, {3, 3}, {4, 2}, {4, 3}};
    const uint8_t *const lengths = kLengths[granule.scaleFactorCode];
    if (granule.blockType == Layer3Granule::SHORT)
    {
        const int lowerFactorCount = granule.isMixed ? 17 : 18;
        readFactors(bits, lengths[0], factors, factors + lowerFactorCount);
        readFactors(bits, lengths[1], factors + lowerFactorCount, factors + numScaleFactors(*granule.bands));
        return;
    }
    static constexpr uint8_t kGroupStarts[5] = {0, 6, 11, 16, 21};
    for (int group = 0; group < 4; ++group)
        if (!(granule.sharedScaleFactorGroups >> (3 - group) & 1))
            readFactors(bits, lengths[group / 2], factors + kGroupStarts[group], factors + kGroupStarts[group + 1]);
}

// Reads the scale factors of a frame with a low sampling rate. They form four groups, and scaleFactorCode gives the bit
// lengths of all groups. In intensity stereo, the right channel has positions between the speakers instead of scale
// factors. `readsPositions` is true for this channel, because its groups have other sizes.
static void readLowRateScaleFactors(BitReader &bits, Layer3Granule &granule, bool readsPositions, uint8_t *factors)
{
    struct Row
    {
        uint16_t end; // the row applies to codes below this number, from the `end` of the previous row on
        // The code minus the previous row's `end` is a number with four digits: the bit lengths of the groups. Digit i
        // is less than radix[i].
        uint8_t radix[4];
        uint8_t count[3][4]; // scale factors in each group, for long, short and mixed blocks
    };
    static constexpr Row kScaleFactorRows[] = {
        {400, {5, 5, 4, 4}, {{6, 5, 5, 5}, {9, 9, 9, 9}, {6, 9, 9, 9}}},
        {500, {5, 5, 4, 1}, {{6, 5, 7, 3}, {9, 9, 12, 6}, {6, 9, 12, 6}}},
        {512, {4, 3, 1, 1}, {{11, 10, 0, 0}, {18, 18, 0, 0}, {15, 18, 0, 0}}},
    };
    static constexpr Row kPositionRows[] = {
        {180, {5, 6, 6, 1}, {{7, 7, 7, 0}, {12, 12, 12, 0}, {6, 15, 12, 0}}},
        {244, {4, 4, 4, 1}, {{6, 6, 6, 3}, {12, 9, 9, 6}, {6, 12, 9, 6}}},
        {256, {4, 3, 1, 1}, {{8, 8, 5, 0}, {15, 12, 9, 0}, {6, 18, 9, 0}}},
    };
    const Row *row = readsPositions ? kPositionRows : kScaleFactorRows;
    uint32_t code = readsPositions ? granule.scaleFactorCode / 2 : granule.scaleFactorCode;
    const Row *const firstRow = row;
    while (code >= row->end)
        ++row;
    code -= row == firstRow ? 0 : row[-1].end;
    granule.hasHighBandEmphasis = !readsPositions && row == firstRow + 2;

    uint8_t lengths[4];
    for (int i = 3; i >= 0; code /= row->radix[i--])
        lengths[i] = uint8_t(code % row->radix[i]);
    const uint8_t *const counts = row->count[granule.blockType != Layer3Granule::SHORT ? 0 : granule.isMixed ? 2 : 1];
    for (int i = 0; i < 4; factors += counts[i++])
        readFactors(bits, lengths[i], factors, factors + counts[i]);
}

// --- Lines

// Reads the sign that follows in the data, unless the value is 0. Returns value ^ (4/3) with this sign.
static float readSignedValue(const MPEGTables &tables, uint32_t value, CodeReader &codes)
{
    const uint32_t hasSign = value != 0;
    const uint32_t isNegative = uint32_t(codes.peek() >> 63) & hasSign;
    codes.skip(hasSign);
    return std::bit_cast<float>(std::bit_cast<uint32_t>(tables.powers[value]) ^ isNegative << 31);
}

// Reads the frequency lines, up to the bit position `end`. Returns their number, or -1 when the data end too early.
static int readLines(const MPEGTables &tables, const BitReader &bits, uint32_t end, const Layer3Granule &granule,
                     float *lines)
{
    if (bits.position() > end) // the scale factors alone were too long
        return -1;
    int line = 0;
    CodeReader codes(bits);
    for (int region = 0; region < 3; ++region)
    {
        const MPEGTables::PairCode code = tables.pairs[granule.pairTable[region]];
        const int regionEnd = granule.regionEnd[region];
        if (!code.entries)
        {
            for (; line < regionEnd; ++line)
                lines[line] = 0;
            continue;
        }
        for (; line < regionEnd; line += 2)
        {
            if (codes.position() >= end)
                return -1;
            codes.refill(); // enough for a pair, which has at most 47 bits
            uint32_t entry = code.entries[codes.peek() >> (64 - MPEGTables::kFirstBits)];
            if (entry & MPEGTables::kNeedsSecondTable)
            {
                const uint32_t remainingBits = uint32_t(codes.peek() << MPEGTables::kFirstBits >> 32);
                entry = code.entries[2 * (entry & 0x7FF) + (remainingBits >> (32 - (entry >> 11 & 15)))];
            }
            codes.skip(entry >> 8); // the length of the code; the lower 8 bits are the two values
            const auto readValue = [&](uint32_t value)
            {
                if (value == 15 && code.extraBits)
                {
                    value += uint32_t(codes.peek() >> (64 - code.extraBits));
                    codes.skip(uint32_t(code.extraBits));
                }
                return readSignedValue(tables, value, codes);
            };
            lines[line] = readValue(entry >> 4 & 15);
            lines[line + 1] = readValue(entry & 15);
        }
    }
    if (codes.position() > end)
        return -1;

    const uint8_t *const quadruples = tables.quadruples[granule.quadrupleTable];
    for (; line + 4 <= kSpectrumLines && codes.position() < end; line += 4)
    {
        codes.refill();
        const uint8_t entry = quadruples[codes.peek() >> 58]; // the length of the code, and four values, 0 or 1 each
        codes.skip(entry >> 4);
        for (int i = 0; i < 4; ++i)
            lines[line + i] = readSignedValue(tables, entry >> (3 - i) & 1, codes);
        if (codes.position() > end) // the last four values were padding bits, not lines
            break;
    }
    return line;
}

bool MPEGDecoder::readGranule(BitReader &bits, uint32_t end, const MPEGHeader &header, Layer3Granule &granule,
                              int channel, float *lines)
{
    const ScaleFactorBands &bands = *granule.bands;
    uint8_t *const factors = mScaleFactors[channel];
    const bool isJoint = header.mode == MPEGHeader::JOINT_STEREO;
    if (header.isLowSampleRate())
        readLowRateScaleFactors(bits, granule, isJoint && header.modeExtension & 1 && channel == 1, factors);
    else
        readScaleFactors(bits, granule, factors);
    const int numFactors = numScaleFactors(bands);
    std::fill(factors + numFactors, factors + bands.count, uint8_t(0));

    const int lineCount = readLines(*mTables, bits, end, granule, lines);
    if (lineCount < 0)
        return false;
    std::fill(lines + lineCount, lines + kSpectrumLines, 0.0f);

    // The gain is 2 ^ (exponent / 4). Mid and side are stored with a gain of sqrt(2). Subtracting 2 from the exponent
    // removes this gain.
    const int granuleExponent = granule.globalGain - 210 - (isJoint && header.modeExtension & 2 ? 2 : 0);
    int line = 0;
    for (int band = 0; band < bands.count && line < lineCount; ++band)
    {
        const bool isLong = band < bands.numLong;
        int exponent = granuleExponent -
                       granule.scaleFactorStep *
                           (factors[band] + (granule.hasHighBandEmphasis && isLong ? kHighBandEmphasis[band] : 0));
        if (!isLong)
            exponent -= 8 * granule.subblockGain[(band - bands.numLong) % kShortWindows];
        const float scale = mTables->gain(exponent);
        for (const int bandEnd = line + bands.width[band]; line < bandEnd; ++line)
            lines[line] *= scale;
    }
    granule.activeLines = lineCount;
    return true;
}

// --- Stereo

// Converts joint stereo to left and right. With mid/side stereo, `lines` has the sum and the difference of the
// channels. With intensity stereo, the right channel has no lines of its own above a certain frequency: in these bands,
// both channels use the lines of the left channel. For each of these bands, the right channel has a position between
// the speakers instead of a scale factor. This position determines the gains of both channels.
void MPEGDecoder::decodeJointStereo(const MPEGHeader &header, Layer3Granule *granules, float (*lines)[kSpectrumLines])
{
    float *const left = lines[0], *const right = lines[1];
    const ScaleFactorBands &bands = *granules[1].bands;
    const bool isMidSide = header.modeExtension & 2;
    const bool isIntensity = header.modeExtension & 1;

    bool hasOwnLines[39]; // flag for each band: the right channel has lines in this band or in a higher one
    // For each window: the right channel has lines in the current band or in a higher one.
    bool hasLinesAbove[kShortWindows] = {};
    int line = kSpectrumLines;
    for (int band = bands.count - 1; band >= 0 && isIntensity; --band)
    {
        const int end = line;
        line -= bands.width[band];
        const bool hasLines = std::any_of(right + line, right + end, [](float value) { return value != 0; });
        const bool isLong = band < bands.numLong;
        for (int window = 0; window < kShortWindows; ++window)
            hasLinesAbove[window] |= hasLines && (isLong || window == (band - bands.numLong) % kShortWindows);
        hasOwnLines[band] = isLong ? hasLinesAbove[0] || hasLinesAbove[1] || hasLinesAbove[2]
                                   : hasLinesAbove[(band - bands.numLong) % kShortWindows];
    }

    const int activeLines = std::max(granules[0].activeLines, granules[1].activeLines);
    granules[0].activeLines = granules[1].activeLines = activeLines;
    for (int i = 0; i < activeLines && isMidSide; ++i)
    {
        const float mid = left[i], side = right[i];
        left[i] = mid + side;
        right[i] = mid - side;
    }

    line = 0;
    for (int band = 0; band < bands.count && line < activeLines && isIntensity; ++band)
    {
        const int end = line + bands.width[band];
        // The last band has no position of its own: it uses the position of the band below.
        const int bandBelow = band - (bands.numLong == bands.count ? 1 : kShortWindows);
        const int speakerPosition = mScaleFactors[1][band < numScaleFactors(bands) ? band : bandBelow];
        if (!hasOwnLines[band] && speakerPosition != kNoIntensity &&
            (header.isLowSampleRate() || speakerPosition < kNoIntensity))
        {
            float leftGain, rightGain;
            if (header.isLowSampleRate())
            {
                // The louder channel has a gain of 1. The position says which channel is quieter, and by how many
                // steps.
                const int step = granules[1].scaleFactorCode % 2 ? 2 : 1;
                const float quietSideGain = mTables->gain(-step * ((speakerPosition + 1) / 2));
                leftGain = speakerPosition % 2 ? quietSideGain : 1;
                rightGain = speakerPosition % 2 ? 1 : quietSideGain;
            }
            else
            {
                leftGain = mTables->intensityLeftGains[speakerPosition];
                rightGain = 1 - leftGain;
            }
            // For mid/side stereo, readGranule() has divided the lines of all bands by sqrt(2). This band is in
            // intensity stereo, so its lines are multiplied by sqrt(2) again.
            const float undoMidSideGain = isMidSide ? std::numbers::sqrt2_v<float> : 1;
            for (int i = line; i < end; ++i)
            {
                const float sharedLine = left[i] * undoMidSideGain;
                left[i] = sharedLine * leftGain;
                right[i] = sharedLine * rightGain;
            }
        }
        line = end;
    }
}

// --- Frames

// Moves the bit reservoir, so that this frame's main data follow the reservoir directly. This overwrites the side
// information, which is no longer needed. Returns the start of the reservoir. `bytes` gets the size of the reservoir
// and the main data together.
uint8_t *MPEGDecoder::joinMainData(const MPEGHeader &header, uint32_t *bytes)
{
    uint8_t *const data = frameBody() + header.sideBytes() - mReservoirBytes;
    std::memmove(data, frameBody() - mReservoirBytes, mReservoirBytes);
    *bytes = mReservoirBytes + header.bodyBytes - header.sideBytes();
    return data;
}

// Stores the end of the main data as the bit reservoir for the next frame.
void MPEGDecoder::storeReservoir(const uint8_t *data, uint32_t bytes)
{
    mReservoirBytes = std::min(kReservoirBytes, bytes);
    std::memmove(frameBody() - mReservoirBytes, data + bytes - mReservoirBytes, mReservoirBytes);
}

void MPEGDecoder::skip(const MPEGHeader &header)
{
    if (header.layer != 3)
        return;
    uint32_t bytes = 0;
    const uint8_t *const data = joinMainData(header, &bytes);
    storeReservoir(data, bytes);
}

void MPEGDecoder::decodeLayer3(const MPEGHeader &header, int16_t *out, int stride)
{
    const int channels = header.channels;
    const int numGranules = header.isLowSampleRate() ? 1 : 2;
    BitReader side(frameBody(), header.bodyBytes);
    side.skip(header.hasCRC ? 16 : 0);
    const uint32_t neededReservoirBytes = side.get(header.isLowSampleRate() ? 8 : 9);
    side.skip(header.isLowSampleRate() ? channels : channels == 1 ? 5 : 3); // private bits
    uint8_t sharedScaleFactors[2] = {};
    for (int channel = 0; channel < channels && !header.isLowSampleRate(); ++channel)
        sharedScaleFactors[channel] = uint8_t(side.get(4));
    Layer3Granule granules[2][2] = {};
    for (int i = 0; i < numGranules; ++i)
        for (int channel = 0; channel < channels; ++channel)
        {
            granules[i][channel].read(side, header, *mTables);
            granules[i][channel].sharedScaleFactorGroups = i ? sharedScaleFactors[channel] : 0;
        }

    uint32_t dataBytes = 0;
    const uint8_t *const data = joinMainData(header, &dataBytes);
    BitReader bits(data, dataBytes);
    // In bits from `data`. Below 0 if the reservoir doesn't contain all the data that the frame needs, for example
    // after a seek.
    int32_t granuleStart = 8 * (int32_t(mReservoirBytes) - int32_t(neededReservoirBytes));
    for (int i = 0; i < numGranules; ++i)
    {
        float lines[2][kSpectrumLines];
        for (int channel = 0; channel < channels; ++channel)
        {
            Layer3Granule &granule = granules[i][channel];
            const int32_t granuleEnd = granuleStart + int32_t(granule.dataBits);
            bool isComplete = granule.isValid && granuleStart >= 0 && uint32_t(granuleEnd) <= bits.end();
            if (isComplete)
            {
                bits.seek(uint32_t(granuleStart));
                isComplete = readGranule(bits, uint32_t(granuleEnd), header, granule, channel, lines[channel]);
            }
            if (!isComplete) // the granule is damaged, or begins in a frame that was not read
            {
                std::fill_n(lines[channel], kSpectrumLines, 0.0f);
                granule.activeLines = 0;
            }
            granuleStart = granuleEnd;
        }
        if (header.mode == MPEGHeader::JOINT_STEREO && header.modeExtension)
            decodeJointStereo(header, granules[i], lines);

        SubbandBlock block = {};
        for (int channel = 0; channel < channels; ++channel)
            transform(granules[i][channel], granules[i][channel].activeLines, lines[channel], channel, block);
        synthesise(block, channels, out, stride);
        out = out ? out + kSpectrumLines * stride : nullptr; // null: the samples are dropped
    }
    storeReservoir(data, dataBytes);
}
