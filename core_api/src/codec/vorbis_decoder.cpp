// Decodes Vorbis packets. A packet contains one block of each channel:
//
// - The spectrum of a block is stored in two parts, which are multiplied: the floor is its envelope, the residue is its
//   fine structure. An inverse transform converts the spectrum to samples.
// - Each block overlaps the previous one. There, the decoder crossfades from the previous block to the current one.
// - Most numbers are stored as codewords of a Huffman codebook. The entry that a codeword selects is a number, or a
//   vector of several values.
// - Two channels can be coupled: they are stored as the larger of both values, and the difference.
#include "codec/vorbis_decoder.h"
#include "codec/vorbis_mdct.h"
#include "core/complexlanes.h"

#include <algorithm>
#include <array>
#include <cmath>

// --- Floors: the envelope of a spectrum

// The level at `x` on the line from (x0, y0) to (x1, y1), rounded towards y0.
static int levelOnLine(int x0, int y0, int x1, int y1, int x)
{
    return y0 + (y1 - y0) * (x - x0) / (x1 - x0);
}

// Reads the levels of the posts into `y`. Posts are the points between which the floor curve is a straight line. For
// each post, the packet has the distance of its level from the line between the post's neighbours. A post with the
// distance 0 lies on this line, so the curve doesn't need the post. `y` then gets the bitwise complement of the post's
// level, which is negative. Returns false if the channel is silent in this block, or if the packet ends too early.
//
// From the third post on, the posts are stored in groups (partitions). The class of a partition says how many posts it
// has, and with which codebooks they are stored.
static bool readFloor(const VorbisFloor1 &floor, const VorbisSetup &setup, VorbisBitReader &reader, int16_t *y)
{
    static constexpr int kLevelCounts[] = {256, 128, 86, 64}; // the number of levels for each multiplier
    const int levelCount = kLevelCounts[floor.multiplier - 1];
    if (!reader.read(1))
        return false;

    int storedNumbers[kVorbisMaxPosts];
    int post = 0;
    while (post < 2)
        storedNumbers[post++] = int(reader.read(vorbisBitWidth(uint32_t(levelCount) - 1)));
    for (int i = 0; i < floor.partitions; ++i)
    {
        const VorbisFloor1::Class &floorClass = floor.classes[floor.partitionClass[i]];
        uint32_t subclasses = floorClass.subclassBits ? setup.codebooks[floorClass.masterBook].decode(reader) : 0;
        for (int k = 0; k < floorClass.dimensions; ++k, subclasses >>= floorClass.subclassBits)
        {
            const int book = floorClass.books[subclasses & ((1u << floorClass.subclassBits) - 1)];
            storedNumbers[post++] = book == kVorbisNoCodebook ? 0 : int(setup.codebooks[book].decode(reader));
        }
    }
    if (reader.isPastEnd())
        return false;

    const auto levelOf = [&](int i) { return y[i] < 0 ? ~y[i] : y[i]; };
    y[0] = int16_t(std::min(storedNumbers[0], levelCount - 1));
    y[1] = int16_t(std::min(storedNumbers[1], levelCount - 1));
    for (int i = 2; i < floor.posts; ++i)
    {
        const int low = floor.low[i];
        const int high = floor.high[i];
        const int expectedLevel = levelOnLine(floor.x[low], levelOf(low), floor.x[high], levelOf(high), floor.x[i]);
        if (!storedNumbers[i])
        {
            y[i] = int16_t(~expectedLevel);
            continue;
        }
        // The stored numbers 1, 2, 3, 4 mean the distances -1, 1, -2, 2, and so on. When one direction has no more
        // levels, all higher numbers are distances in the other direction.
        const int levelsAbove = levelCount - expectedLevel;
        const int firstOneSidedNumber = 2 * std::min(levelsAbove, expectedLevel);
        const int distance =
            storedNumbers[i] >= firstOneSidedNumber
                ? (levelsAbove > expectedLevel ? storedNumbers[i] - expectedLevel : levelsAbove - 1 - storedNumbers[i])
            : storedNumbers[i] % 2 ? -(storedNumbers[i] + 1) / 2
                                   : storedNumbers[i] / 2;
        y[i] = int16_t(std::clamp(expectedLevel + distance, 0, levelCount - 1));
        // The curve needs both neighbours of this post, so `y` must not have the complements of their levels.
        y[low] = int16_t(levelOf(low));
        y[high] = int16_t(levelOf(high));
    }
    return true;
}

// The gain for each of the 256 levels of the curve. The levels have equal distances in decibels.
static const std::array<float, 256> kLevels = []
{
    std::array<float, 256> levels;
    for (int i = 0; i < 256; ++i)
        levels[i] = float(std::exp(std::log(1.0649863e-07) * (255 - i) / 255));
    return levels;
}();

// Multiplies the values from x0 to x1 by one line of the floor curve. The levels are the same as those from
// levelOnLine(), but are calculated faster, in fixed point. The fraction has enough bits for lines of up to 2048
// values.
static void applyLine(int x0, int y0, int x1, int y1, float *spectrum, int size)
{
    constexpr int kFractionBits = 22;
    constexpr int kOne = 1 << kFractionBits;
    constexpr int kMargin = 1024; // larger than the sum of all rounding errors in `step`
    const int step = (y1 - y0) * kOne / (x1 - x0);
    int level = y0 * kOne + (y1 < y0 ? kOne - 1 - kMargin : kMargin);
    for (int x = x0; x < std::min(x1, size); ++x, level += step)
        spectrum[x] *= kLevels[level >> kFractionBits];
}

// Multiplies a spectrum of `size` values by the floor curve. `y` comes from readFloor().
static void applyFloor(const VorbisFloor1 &floor, const int16_t *y, float *spectrum, int size)
{
    int x = 0;
    int level = y[0] * floor.multiplier;
    for (int i = 1; i < floor.posts && x < size; ++i)
    {
        const int post = floor.sorted[i];
        if (y[post] < 0)
            continue;
        const int nextLevel = y[post] * floor.multiplier;
        applyLine(x, level, floor.x[post], nextLevel, spectrum, size);
        x = floor.x[post];
        level = nextLevel;
    }
    for (; x < size; ++x)
        spectrum[x] *= kLevels[level];
}

// --- Residues: the fine structure of a spectrum, as sums of vectors

// Reads the vectors of a partition, which is a part of the spectrum with `valueCount` values. For each vector, calls
// add(index of its first value in the partition, packed values). VorbisCodebook::value() unpacks the values. Returns
// false if the packet ends too early.
template <class Add>
static bool forEachVector(const VorbisCodebook &book, VorbisBitReader &reader, uint32_t valueCount, Add add)
{
    for (uint32_t i = 0; i < valueCount; i += book.dimensions)
    {
        const uint32_t packed = book.decode(reader);
        if (packed == kVorbisPacketEnd)
            return false;
        add(i, packed);
    }
    return true;
}

// Reads one partition and adds its values to `spectra`, which has an array for each channel. `firstIndex` is the index
// of the partition's first value. In residues of type 2, the values of all channels are interleaved in one vector.
static bool addPartition(const VorbisResidue &residue, const VorbisCodebook &book, VorbisBitReader &reader,
                         float *const *spectra, int channelCount, uint32_t firstIndex)
{
    const uint32_t valueCount = residue.partitionSize;
    const uint32_t dimensions = book.dimensions;
    if (residue.type == 0)
    {
        const uint32_t stride = valueCount / dimensions;
        float *const values = spectra[0] + firstIndex;
        return forEachVector(book, reader, valueCount,
                             [&](uint32_t i, uint32_t packed)
                             {
                                 for (uint32_t k = 0; k < dimensions; ++k)
                                     values[i / dimensions + k * stride] += book.value(packed, k);
                             });
    }
    if (residue.type == 1 || channelCount == 1)
    {
        float *const values = spectra[0] + firstIndex;
        return forEachVector(book, reader, valueCount,
                             [&](uint32_t i, uint32_t packed)
                             {
                                 for (uint32_t k = 0; k < dimensions; ++k)
                                     values[i + k] += book.value(packed, k);
                             });
    }
    return forEachVector(book, reader, valueCount,
                         [&](uint32_t i, uint32_t packed)
                         {
                             uint32_t valueIndex = (firstIndex + i) / uint32_t(channelCount);
                             int channel = int((firstIndex + i) % uint32_t(channelCount));
                             for (uint32_t k = 0; k < dimensions; ++k)
                             {
                                 spectra[channel][valueIndex] += book.value(packed, k);
                                 if (++channel == channelCount)
                                 {
                                     channel = 0;
                                     ++valueIndex;
                                 }
                             }
                         });
}

// Reads the residues of `channelCount` channels into `spectra`, which have `size` values each. If the packet ends too
// early, the missing values are 0.
static void decodeResidue(const VorbisResidue &residue, const VorbisSetup &setup, VorbisBitReader &reader,
                          float *const *spectra, const bool *channelHasResidue, int channelCount, uint32_t size)
{
    const bool isInterleaved = residue.type == 2;
    // A vector contains the values of one channel, or if they are interleaved, the values of all channels.
    const int vectors = isInterleaved ? 1 : channelCount;
    const bool anyHasResidue =
        std::find(channelHasResidue, channelHasResidue + channelCount, true) != channelHasResidue + channelCount;
    const auto hasResidue = [&](int vector) { return isInterleaved || channelHasResidue[vector]; };
    const uint32_t end = std::min(residue.end, isInterleaved ? size * uint32_t(channelCount) : size);
    const uint32_t partitions = end > residue.begin ? (end - residue.begin) / residue.partitionSize : 0;
    if (!anyHasResidue || !partitions)
        return;

    // The classes of all partitions of the first vector, then those of the next vector, and so on.
    uint8_t classes[kVorbisMaxPartitions];
    const VorbisCodebook &classBook = setup.codebooks[residue.classBook];
    for (int stage = 0; stage < residue.stages; ++stage)
        for (uint32_t firstPartition = 0; firstPartition < partitions; firstPartition += classBook.dimensions)
        {
            const uint32_t endPartition = std::min(firstPartition + classBook.dimensions, partitions);
            for (int i = 0; stage == 0 && i < vectors; ++i)
            {
                if (!hasResidue(i))
                    continue;
                uint32_t packedClasses = classBook.decode(reader); // the classes of several partitions as one number
                if (packedClasses == kVorbisPacketEnd)
                    return;
                for (uint32_t k = firstPartition + classBook.dimensions; k-- > firstPartition;
                     packedClasses /= residue.classifications)
                    if (k < endPartition)
                        classes[uint32_t(i) * partitions + k] = uint8_t(packedClasses % residue.classifications);
            }
            for (uint32_t k = firstPartition; k < endPartition; ++k)
                for (int i = 0; i < vectors; ++i)
                {
                    if (!hasResidue(i))
                        continue;
                    const int book = residue.books[classes[uint32_t(i) * partitions + k]][stage];
                    if (book != kVorbisNoCodebook &&
                        !addPartition(residue, setup.codebooks[book], reader, spectra + i, channelCount,
                                      residue.begin + k * residue.partitionSize))
                        return;
                }
        }
}

// Converts the stored values of two coupled channels to the values of each channel. `magnitudes` has the larger of the
// two values, and `angles` their difference.
static void uncouple(float *magnitudes, float *angles, int size)
{
    for (int i = 0; i < size; i += 4)
    {
        const Float4 magnitude = loadLanes<Float4>(magnitudes + i);
        const Float4 angle = loadLanes<Float4>(angles + i);
        const Float4 difference = magnitude > 0 ? angle : -angle;
        storeLanes(magnitudes + i, angle > 0 ? magnitude : magnitude + difference);
        storeLanes(angles + i, angle > 0 ? magnitude - difference : magnitude);
    }
}

// --- Decoding a packet

void VorbisDecoder::init(const VorbisSetup *setup, int channels, float *memory)
{
    mSetup = setup;
    mChannels = channels;
    mOverlap = memory;
    mCurrentBlocks = memory + channels * kOverlapSize;
    restart();
}

void VorbisDecoder::restart()
{
    mHasStarted = mIsPreviousLong = mIsCurrentLong = false;
    mAvailable = mFramesRead = 0;
}

// Reads the mode at the start of an audio packet. Returns null for other packets.
static const VorbisMode *readMode(const VorbisSetup &setup, VorbisBitReader &reader)
{
    const bool isAudio = reader.read(1) == 0;
    const uint32_t mode = reader.read(vorbisBitWidth(uint32_t(setup.numModes) - 1));
    return isAudio && mode < uint32_t(setup.numModes) && !reader.isPastEnd() ? &setup.modes[mode] : nullptr;
}

uint32_t VorbisDecoder::blockSize(const VorbisSetup &setup, const void *packet, uint32_t length)
{
    VorbisBitReader reader(packet, length);
    const VorbisMode *const mode = readMode(setup, reader);
    return mode ? 2 * valuesIn(mode->isLong) : 0;
}

// Each packet after the first one gives the samples from the middle of the previous block to the middle of its own
// block.
void VorbisDecoder::beginBlock(bool isLong)
{
    mIsPreviousLong = mIsCurrentLong;
    mIsCurrentLong = isLong;
    mAvailable = mHasStarted ? uint32_t(valuesIn(mIsPreviousLong) + valuesIn(mIsCurrentLong)) / 2 : 0;
    mFramesRead = 0;
    mHasStarted = true;
}

void VorbisDecoder::skip(uint32_t blockSize)
{
    beginBlock(blockSize == kVorbisLargestBlock);
}

bool VorbisDecoder::decode(const void *packet, uint32_t length)
{
    VorbisBitReader reader(packet, length);
    const VorbisMode *const mode = readMode(*mSetup, reader);
    if (!mode)
        return false;
    beginBlock(mode->isLong);
    if (mode->isLong)
        reader.skip(2); // the sizes of the blocks before and after, which the decoder also gets from their own packets
    const VorbisMapping &mapping = mSetup->mappings[mode->mapping];
    const int valueCount = valuesIn(mIsCurrentLong);

    struct
    {
        int16_t y[kVorbisMaxPosts]; // the levels of the posts: see readFloor()
        bool isAudible;             // false when the whole channel is silent in this block
    } floors[kVorbisMaxChannels];
    bool hasResidue[kVorbisMaxChannels];
    for (int i = 0; i < mChannels; ++i)
    {
        // Keeps the part of the previous block that the new block overlaps.
        std::copy_n(currentBlockOf(i), valuesIn(mIsPreviousLong) / 2, overlapOf(i));
        std::fill_n(currentBlockOf(i), valueCount, 0.0f);
        const VorbisFloor1 &floor = mSetup->floors[mapping.subMap[mapping.subMapOf[i]].floor];
        hasResidue[i] = floors[i].isAudible = readFloor(floor, *mSetup, reader, floors[i].y);
    }
    const VorbisMapping::Coupling *const coupling = mapping.coupling;
    for (int i = 0; i < mapping.couplingSteps; ++i)
        hasResidue[coupling[i].magnitude] = hasResidue[coupling[i].angle] =
            hasResidue[coupling[i].magnitude] || hasResidue[coupling[i].angle];

    // A submap is a group of channels that use the same floor and the same residue.
    for (int subMap = 0; subMap < mapping.subMaps; ++subMap)
    {
        float *spectra[kVorbisMaxChannels];
        bool channelHasResidue[kVorbisMaxChannels];
        int channelCount = 0;
        for (int i = 0; i < mChannels; ++i)
            if (mapping.subMapOf[i] == subMap)
            {
                spectra[channelCount] = currentBlockOf(i);
                channelHasResidue[channelCount++] = hasResidue[i];
            }
        decodeResidue(mSetup->residues[mapping.subMap[subMap].residue], *mSetup, reader, spectra, channelHasResidue,
                      channelCount, uint32_t(valueCount));
    }
    for (int i = mapping.couplingSteps; i-- > 0;)
        uncouple(currentBlockOf(coupling[i].magnitude), currentBlockOf(coupling[i].angle), valueCount);

    for (int i = 0; i < mChannels; ++i)
    {
        if (floors[i].isAudible)
        {
            applyFloor(mSetup->floors[mapping.subMap[mapping.subMapOf[i]].floor], floors[i].y, currentBlockOf(i),
                       valueCount);
            vorbisInverseTransform(currentBlockOf(i), valueCount);
        }
        else
            std::fill_n(currentBlockOf(i), valueCount, 0.0f);
        overlapBlocks(i);
    }
    return true;
}

// --- From blocks to samples

// Crossfades from the end of the previous block to the start of the current one. Only one half of each part is stored,
// because the other half is its mirror image. So one value of the previous block and one value of the current block
// together give two samples. The samples replace these two values, in reverse order.
void VorbisDecoder::overlapBlocks(int channel)
{
    const int overlapLength = std::min(valuesIn(mIsPreviousLong), valuesIn(mIsCurrentLong));
    const float *const window = vorbisWindow(overlapLength);
    float *const previousBlock = overlapOf(channel) + overlapLength / 2;
    float *const currentBlock = currentBlockOf(channel) + valuesIn(mIsCurrentLong) - overlapLength / 2;
    for (int i = 0; i < overlapLength / 2; i += 4)
    {
        const Float4 rising = loadLanes<Float4>(window + i);
        const Float4 falling = reverseLanes(loadLanes<Float4>(window + overlapLength - 4 - i));
        const Float4 previous = reverseLanes(loadLanes<Float4>(previousBlock - 4 - i));
        const Float4 current = loadLanes<Float4>(currentBlock + i);
        storeLanes(previousBlock - 4 - i, reverseLanes(previous * falling - current * rising));
        storeLanes(currentBlock + i, previous * rising + current * falling);
    }
}

void VorbisDecoder::readFrames(float *frames, uint32_t count)
{
    count = std::min(count, available());
    const uint32_t previousHalf = uint32_t(valuesIn(mIsPreviousLong)) / 2;
    for (int channel = 0; frames && channel < mChannels; ++channel)
    {
        // The samples of both blocks are in reverse order: see overlapBlocks().
        const float *const previousBlock = overlapOf(channel) + previousHalf - 1;
        const float *const currentBlock = currentBlockOf(channel) + valuesIn(mIsCurrentLong) - 1 + previousHalf;
        float *output = frames + channel;
        uint32_t i = mFramesRead;
        for (; i < std::min(mFramesRead + count, previousHalf); ++i, output += mChannels)
            *output = previousBlock[-int(i)];
        for (; i < mFramesRead + count; ++i, output += mChannels)
            *output = currentBlock[-int(i)];
    }
    mFramesRead += count;
}
