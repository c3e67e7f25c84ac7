// Unpacks the setup header of a Vorbis stream into arrays for fast decoding. The structures in vorbis_setup.h explain
// the parts of the header.
#include "codec/vorbis_setup.h"
#include "runtime/debug.h"
#include "runtime/memory.h"
#include "zirk_common.h"

#include <algorithm>
#include <cmath>
#include <cstring>

constexpr uint32_t kMaxEntries = 65534;   // limit for the entries of a codebook
constexpr uint32_t kLongestCodeword = 32; // bits

namespace
{
// Allocates arrays inside a memory block. If `block` is null, only counts the bytes that the arrays need.
class SetupMemory
{
public:
    explicit SetupMemory(void *block) : mBlock(static_cast<uint8_t *>(block)) {}

    template <class T> T *allocate(uint64_t count)
    {
        const uint64_t offset = (mUsed + alignof(T) - 1) / alignof(T) * alignof(T);
        mUsed = offset + count * sizeof(T);
        return mBlock ? reinterpret_cast<T *>(mBlock + offset) : nullptr;
    }
    uint64_t used() const { return mUsed; }

private:
    uint8_t *mBlock;
    uint64_t mUsed = 0;
};

// Reads the setup. This happens twice: the first pass has no memory block, and only counts the bytes that are needed.
// The first pass stores nothing, so it can't check everything. The read functions return false when the data are
// damaged or not supported.
class SetupReader
{
public:
    SetupReader(const void *packet, uint32_t length, int channels, SetupMemory &memory)
        : mBits(static_cast<const uint8_t *>(packet) + kVorbisPrefixBytes, length - kVorbisPrefixBytes),
          mChannels(channels),
          mMemory(memory)
    {
    }
    ZIRK_RESULT run(VorbisSetup *setup)
    {
        const bool isValid = read(setup);
        return isValid ? ZIRK_OK : mLacksMemory ? ZIRK_ERR_NO_MEMORY : ZIRK_ERR_FILE_LOAD;
    }

private:
    bool read(VorbisSetup *setup);
    // Allocates temporary memory, which is only used while a codebook is read.
    template <class T> OwnedArray<T> makeScratch(uint32_t count)
    {
        OwnedArray<T> memory = makeArray<T>(count);
        mLacksMemory |= !memory;
        return memory;
    }
    // Reads a list: first its length, a number of `countBits` bits, and then each element with `readOne`.
    template <class T> bool readList(uint32_t countBits, T **list, int *count, bool (SetupReader::*readOne)(T &));
    bool readCodebook(VorbisCodebook &book);
    // Reads the length of the codeword for each entry of a codebook; 0 for an unused entry.
    bool readLengths(uint32_t entries, uint8_t *lengths);
    bool readFloor(VorbisFloor1 &floor);
    bool readResidue(VorbisResidue &residue);
    bool readMapping(VorbisMapping &mapping);
    bool readMode(VorbisMode &mode);

    // hasNumbers() returns whether a codebook exists and its entries are numbers. hasVectorsFor() returns whether it
    // exists and its entries are vectors that fill a partition without a rest. The first pass only checks whether the
    // codebook exists.
    bool hasBook(int book) const { return book < mSetup->numCodebooks; }
    bool hasNumbers(int book) const
    {
        return hasBook(book) && (!mSetup->codebooks || !mSetup->codebooks[book].valueBits);
    }
    bool hasVectorsFor(int book, uint32_t partitionSize) const
    {
        return hasBook(book) && (!mSetup->codebooks || (mSetup->codebooks[book].valueBits &&
                                                        partitionSize % mSetup->codebooks[book].dimensions == 0));
    }

    VorbisBitReader mBits;
    const int mChannels;
    SetupMemory &mMemory;
    VorbisSetup *mSetup = nullptr;
    bool mLacksMemory = false;
};
} // namespace

// --- Codebooks

static uint32_t reverseBits(uint32_t bits)
{
    bits = (bits & 0x55555555) << 1 | (bits >> 1 & 0x55555555);
    bits = (bits & 0x33333333) << 2 | (bits >> 2 & 0x33333333);
    bits = (bits & 0x0F0F0F0F) << 4 | (bits >> 4 & 0x0F0F0F0F);
    return __builtin_bswap32(bits);
}

VorbisCodebook::Slot VorbisCodebook::search(uint32_t bits, uint32_t rank) const
{
    const uint32_t codeword = reverseBits(bits);
    while (rank + 1 < usedEntries && codewords[rank + 1] <= codeword)
        ++rank;
    return {rank, lengths[rank]};
}

bool SetupReader::readLengths(uint32_t entries, uint8_t *lengths)
{
    const bool isOrdered = mBits.read(1);
    if (!isOrdered)
    {
        const bool isSparse = mBits.read(1);
        for (uint32_t i = 0; i < entries; ++i)
            lengths[i] = !isSparse || mBits.read(1) ? uint8_t(mBits.read(5) + 1) : 0;
        return true;
    }
    // The lengths are in rising order: for each length, the packet has the number of entries with this length.
    uint32_t length = mBits.read(5) + 1;
    for (uint32_t i = 0; i < entries; ++length)
    {
        const uint32_t count = mBits.read(vorbisBitWidth(entries - i));
        if (length > kLongestCodeword || count > entries - i)
            return false;
        std::fill_n(lengths + i, count, uint8_t(length));
        i += count;
    }
    return true;
}

// Calculates the codewords from their lengths. The codewords are the leaves of a binary tree, which is filled from the
// left. All free nodes are right of the newest leaf, at most one at each depth. freeNodes has the codeword of each free
// node. `sortedCodewords` gets one number for each codeword: the upper half is the codeword, the lower half is the
// index of its entry. Returns false if the codewords don't fill the tree exactly, unless there is only one codeword.
static bool assignCodewords(const uint8_t *lengths, uint32_t entries, uint32_t usedEntries, uint64_t *sortedCodewords)
{
    uint32_t freeNodes[kLongestCodeword + 1] = {};
    uint64_t freeDepths = 1; // a bit for each depth; at first only the root is free
    for (uint32_t i = 0; i < entries; ++i)
    {
        const uint32_t length = lengths[i];
        if (!length)
            continue;
        const uint64_t usableDepths = freeDepths & ((uint64_t(2) << length) - 1);
        if (!usableDepths)
            return false; // more codewords than the tree has room for
        uint32_t depth = uint32_t(std::bit_width(usableDepths)) - 1;
        const uint32_t codeword = freeNodes[depth];
        freeDepths &= ~(uint64_t(1) << depth);
        while (depth < length)
        {
            ++depth;
            freeNodes[depth] = codeword | 1u << (kLongestCodeword - depth);
            freeDepths |= uint64_t(1) << depth;
        }
        *sortedCodewords++ = uint64_t(codeword) << 32 | i;
    }
    std::sort(sortedCodewords - usedEntries, sortedCodewords);
    return !freeDepths || usedEntries == 1;
}

// Packs the values of an entry into one number, with valueBits bits for each value.
static uint16_t packValues(const VorbisCodebook &book, uint32_t entry, const uint16_t *multiplicands,
                           uint32_t valuesPerDimension)
{
    uint32_t packed = 0;
    for (uint32_t i = 0; i < book.dimensions; ++i, entry /= valuesPerDimension)
        packed |= uint32_t(multiplicands[entry % valuesPerDimension]) << i * book.valueBits;
    return uint16_t(packed);
}

// Converts a float from the format of Vorbis headers: a sign bit, 10 bits for the exponent, and 21 for the mantissa.
static float unpackFloat(uint32_t bits)
{
    const float mantissa = float(bits & 0x1FFFFF);
    return std::ldexp(bits >> 31 ? -mantissa : mantissa, int(bits >> 21 & 0x3FF) - 788);
}

uint32_t vorbisValuesPerDimension(uint32_t entries, uint32_t dimensions)
{
    const auto fits = [=](uint32_t values)
    {
        uint64_t combinations = 1;
        for (uint32_t i = 0; i < dimensions && combinations <= entries; ++i)
            combinations *= values;
        return combinations <= entries;
    };
    uint32_t values = uint32_t(std::pow(entries, 1.0 / dimensions)) + 1; // one more, because std::pow may round down
    while (values > 1 && !fits(values))
        --values;
    return values;
}

bool SetupReader::readCodebook(VorbisCodebook &book)
{
    if (mBits.read(24) != kVorbisCodebookSync)
        return false;
    book.dimensions = mBits.read(16);
    const uint32_t entries = mBits.read(24);
    if (!book.dimensions || !entries || entries > kMaxEntries)
        return false;
    const OwnedArray<uint8_t> lengths = makeScratch<uint8_t>(entries);
    if (!lengths || !readLengths(entries, lengths.get()) || mBits.isPastEnd())
        return false;
    book.usedEntries = uint32_t(entries - std::count(lengths.get(), lengths.get() + entries, 0));
    if (!book.usedEntries)
        return false;

    OwnedArray<uint16_t> multiplicands; // the values of which all vectors consist: see vorbisValuesPerDimension()
    uint32_t valuesPerDimension = 0;
    const uint32_t lookupType = mBits.read(4);
    if (lookupType == 1)
    {
        book.minimum = unpackFloat(mBits.read(32));
        book.delta = unpackFloat(mBits.read(32));
        book.valueBits = mBits.read(4) + 1;
        const bool isSequence = mBits.read(1);
        if (isSequence || book.dimensions > 16 || book.dimensions * book.valueBits > 16)
            return false;
        valuesPerDimension = vorbisValuesPerDimension(entries, book.dimensions);
        multiplicands = makeScratch<uint16_t>(valuesPerDimension);
        if (!multiplicands)
            return false;
        std::generate_n(multiplicands.get(), valuesPerDimension, [&] { return uint16_t(mBits.read(book.valueBits)); });
    }
    if (lookupType > 1 || mBits.isPastEnd())
        return false;

    // `fast` is a table in which short codewords are found with one access. Its index is the next `fastBits` bits of
    // the packet.
    const uint32_t fastBits = std::clamp(5 * vorbisBitWidth(book.usedEntries) / 4, 5u, 8u);
    VorbisCodebook::Slot *const fast = mMemory.allocate<VorbisCodebook::Slot>(1u << fastBits);
    uint32_t *const codewords = mMemory.allocate<uint32_t>(book.usedEntries);
    uint16_t *const payload = mMemory.allocate<uint16_t>(book.usedEntries);
    uint8_t *const sortedLengths = mMemory.allocate<uint8_t>(book.usedEntries);
    if (!fast)
        return true;

    const OwnedArray<uint64_t> sortedCodewords = makeScratch<uint64_t>(book.usedEntries);
    if (!sortedCodewords || !assignCodewords(lengths.get(), entries, book.usedEntries, sortedCodewords.get()))
        return false;
    for (uint32_t rank = 0; rank < book.usedEntries; ++rank)
    {
        const uint32_t entry = uint32_t(sortedCodewords[rank]);
        codewords[rank] = uint32_t(sortedCodewords[rank] >> 32);
        sortedLengths[rank] = lengths[entry];
        payload[rank] = lookupType ? packValues(book, entry, multiplicands.get(), valuesPerDimension) : uint16_t(entry);
    }
    // The first bit that is read is the lowest bit of an index into `fast`, but the highest bit of a codeword.
    uint32_t rank = 0;
    for (uint32_t i = 0; i < 1u << fastBits; ++i)
    {
        const uint32_t smallestCodeword = i << (32 - fastBits);
        while (rank + 1 < book.usedEntries && codewords[rank + 1] <= smallestCodeword)
            ++rank;
        fast[reverseBits(smallestCodeword)] = {rank, sortedLengths[rank] <= fastBits ? sortedLengths[rank] : 0u};
    }
    book.fastMask = (1u << fastBits) - 1;
    book.fast = fast;
    book.codewords = codewords;
    book.lengths = sortedLengths;
    book.payload = payload;
    return true;
}

// --- Floors and residues

bool SetupReader::readFloor(VorbisFloor1 &floor)
{
    if (mBits.read(16) != 1)
        return false;
    floor.partitions = uint8_t(mBits.read(5));
    int numClasses = 0;
    for (int i = 0; i < floor.partitions; ++i)
    {
        floor.partitionClass[i] = uint8_t(mBits.read(4));
        numClasses = std::max(numClasses, floor.partitionClass[i] + 1);
    }
    for (int i = 0; i < numClasses; ++i)
    {
        VorbisFloor1::Class &floorClass = floor.classes[i];
        floorClass.dimensions = uint8_t(mBits.read(3) + 1);
        floorClass.subclassBits = uint8_t(mBits.read(2));
        floorClass.masterBook = floorClass.subclassBits ? uint8_t(mBits.read(8)) : kVorbisNoCodebook;
        if (floorClass.subclassBits && !hasNumbers(floorClass.masterBook))
            return false;
        for (int k = 0; k < 1 << floorClass.subclassBits; ++k)
        {
            floorClass.books[k] = uint8_t(mBits.read(8) - 1);
            if (floorClass.books[k] != kVorbisNoCodebook && !hasNumbers(floorClass.books[k]))
                return false;
        }
    }
    floor.multiplier = uint8_t(mBits.read(2) + 1);
    const uint32_t positionBits = mBits.read(4);
    floor.x[0] = 0;
    floor.x[1] = uint16_t(1 << positionBits);
    int posts = 2;
    for (int i = 0; i < floor.partitions; ++i)
        for (int k = 0; k < floor.classes[floor.partitionClass[i]].dimensions; ++k)
        {
            if (posts == kVorbisMaxPosts)
                return false;
            floor.x[posts++] = uint16_t(mBits.read(positionBits));
        }
    floor.posts = uint8_t(posts);

    for (int i = 0; i < posts; ++i)
        floor.sorted[i] = uint8_t(i);
    std::sort(floor.sorted, floor.sorted + posts, [&](uint8_t a, uint8_t b) { return floor.x[a] < floor.x[b]; });
    for (int i = 1; i < posts; ++i)
        if (floor.x[floor.sorted[i]] == floor.x[floor.sorted[i - 1]])
            return false;
    for (int i = 2; i < posts; ++i)
    {
        floor.low[i] = 0;
        floor.high[i] = 1;
        for (int k = 0; k < i; ++k)
        {
            if (floor.x[k] < floor.x[i] && floor.x[k] > floor.x[floor.low[i]])
                floor.low[i] = uint8_t(k);
            if (floor.x[k] > floor.x[i] && floor.x[k] < floor.x[floor.high[i]])
                floor.high[i] = uint8_t(k);
        }
    }
    return true;
}

bool SetupReader::readResidue(VorbisResidue &residue)
{
    const uint32_t type = mBits.read(16);
    residue.type = uint8_t(type);
    residue.begin = mBits.read(24);
    residue.end = mBits.read(24);
    residue.partitionSize = mBits.read(24) + 1;
    residue.classifications = uint8_t(mBits.read(6) + 1);
    residue.classBook = uint8_t(mBits.read(8));
    const uint32_t end = std::min(residue.end, kVorbisMaxChannels * kVorbisLargestBlock / 2);
    const uint32_t maxPartitions = end / residue.partitionSize * (type == 2 ? 1 : kVorbisMaxChannels);
    if (type > 2 || maxPartitions > kVorbisMaxPartitions || !hasNumbers(residue.classBook))
        return false;
    uint8_t stagesOfClass[64]; // for each class, a bit for each stage that has a codebook
    for (int i = 0; i < residue.classifications; ++i)
    {
        stagesOfClass[i] = uint8_t(mBits.read(3));
        if (mBits.read(1))
            stagesOfClass[i] |= uint8_t(mBits.read(5) << 3);
        residue.stages = std::max<uint8_t>(residue.stages, uint8_t(vorbisBitWidth(stagesOfClass[i])));
    }
    for (int i = 0; i < residue.classifications; ++i)
        for (int stage = 0; stage < VorbisResidue::kStages; ++stage)
        {
            uint8_t &book = residue.books[i][stage] = kVorbisNoCodebook;
            if (!(stagesOfClass[i] >> stage & 1))
                continue;
            book = uint8_t(mBits.read(8));
            if (!hasVectorsFor(book, residue.partitionSize))
                return false;
        }
    return true;
}

// --- Mappings and modes

bool SetupReader::readMapping(VorbisMapping &mapping)
{
    if (mBits.read(16) != 0)
        return false;
    mapping.subMaps = mBits.read(1) ? uint8_t(mBits.read(4) + 1) : 1;
    mapping.couplingSteps = mBits.read(1) ? uint16_t(mBits.read(8) + 1) : 0;
    const uint32_t channelBits = vorbisBitWidth(uint32_t(mChannels) - 1);
    for (int i = 0; i < mapping.couplingSteps; ++i)
    {
        VorbisMapping::Coupling &step = mapping.coupling[i];
        step.magnitude = uint8_t(mBits.read(channelBits));
        step.angle = uint8_t(mBits.read(channelBits));
        if (step.magnitude == step.angle || step.magnitude >= mChannels || step.angle >= mChannels)
            return false;
    }
    if (mBits.read(2) != 0)
        return false;
    for (int i = 0; i < mChannels && mapping.subMaps > 1; ++i)
    {
        mapping.subMapOf[i] = uint8_t(mBits.read(4));
        if (mapping.subMapOf[i] >= mapping.subMaps)
            return false;
    }
    for (int i = 0; i < mapping.subMaps; ++i)
    {
        mBits.skip(8); // an unused field
        mapping.subMap[i].floor = uint8_t(mBits.read(8));
        mapping.subMap[i].residue = uint8_t(mBits.read(8));
        if (mapping.subMap[i].floor >= mSetup->numFloors || mapping.subMap[i].residue >= mSetup->numResidues)
            return false;
    }
    // A mapping with several submaps or with coupling contains indices of channels. So the setup fits only this number
    // of channels.
    if (mapping.subMaps > 1 || mapping.couplingSteps)
        mSetup->channels = mChannels;
    return true;
}

bool SetupReader::readMode(VorbisMode &mode)
{
    mode.isLong = uint8_t(mBits.read(1));
    const bool isKnown = mBits.read(32) == 0; // the types of the window and of the transform: only 0 is known
    mode.mapping = uint8_t(mBits.read(8));
    return isKnown && mode.mapping < mSetup->numMappings;
}

template <class T>
bool SetupReader::readList(uint32_t countBits, T **list, int *count, bool (SetupReader::*readOne)(T &))
{
    *count = int(mBits.read(countBits) + 1);
    *list = mMemory.allocate<T>(uint32_t(*count));
    for (int i = 0; i < *count; ++i)
    {
        T placeholder = {};
        if (!(this->*readOne)(*list ? (*list)[i] : placeholder) || mBits.isPastEnd())
            return false;
    }
    return true;
}

bool SetupReader::read(VorbisSetup *setup)
{
    mSetup = setup;
    if (!readList(8, &setup->codebooks, &setup->numCodebooks, &SetupReader::readCodebook))
        return false;
    // The packet lists the types of time transforms. Type 0 is the only one, and does nothing.
    for (uint32_t transforms = mBits.read(6) + 1; transforms; --transforms)
        if (mBits.read(16) != 0)
            return false;
    return readList(6, &setup->floors, &setup->numFloors, &SetupReader::readFloor) &&
           readList(6, &setup->residues, &setup->numResidues, &SetupReader::readResidue) &&
           readList(6, &setup->mappings, &setup->numMappings, &SetupReader::readMapping) &&
           readList(6, &setup->modes, &setup->numModes, &SetupReader::readMode) && mBits.read(1) == 1 &&
           !mBits.isPastEnd();
}

ZIRK_RESULT vorbisSetupSize(const void *packet, uint32_t length, int channels, uint64_t *bytes)
{
    ZIRK_REQUIRE(length >= kVorbisPrefixBytes && std::memcmp(packet, "\5vorbis", kVorbisPrefixBytes) == 0,
                 ZIRK_ERR_FILE_LOAD);
    SetupMemory counter(nullptr);
    VorbisSetup setup = {};
    counter.allocate<VorbisSetup>(1);
    const ZIRK_RESULT result = SetupReader(packet, length, channels, counter).run(&setup);
    *bytes = counter.used();
    return result;
}

ZIRK_RESULT vorbisSetupUnpack(const void *packet, uint32_t length, int channels, void *block, VorbisSetup **setup)
{
    SetupMemory memory(block);
    *setup = memory.allocate<VorbisSetup>(1);
    return SetupReader(packet, length, channels, memory).run(*setup);
}
