// The setup header of a Vorbis stream, unpacked for decoding: codebooks, floors, residues, mappings and modes. All of
// it is stored in one block of memory.
//
//     uint64_t bytes;
//     ZIRK_TRY(vorbisSetupSize(packet, length, channels, &bytes));
//     VorbisSetup *setup;
//     ZIRK_TRY(vorbisSetupUnpack(packet, length, channels, block, &setup));
#pragma once
#include "codec/vorbis_bitreader.h"
#include "zirk_common.h"

#include <bit>

constexpr int kVorbisNone = 255; // no codebook
constexpr uint32_t kVorbisCodebookSync = 0x564342;
constexpr uint32_t kVorbisPrefixBytes = 7; // each header packet begins with its type and "vorbis"
constexpr int kVorbisLargestPosts = 127;
constexpr uint32_t kVorbisLargestBlock = 2048;
constexpr uint32_t kVorbisMostChannels = 32;
constexpr uint32_t kVorbisMostPartitions = 4096; // in a residue, over all channels
constexpr uint32_t kVorbisPacketEnd = 0xFFFFFFFF;

// The number of bits that `value` needs.
constexpr uint32_t vorbisLog(uint32_t value)
{
    return uint32_t(std::bit_width(value));
}

// The largest number of steps on each axis of a grid that has at most `entries` points.
uint32_t vorbisGridSteps(uint32_t entries, uint32_t dimensions);

// A Huffman codebook. Its codewords are sorted by their bits, from the first one read on; the place of a codeword in
// this order is its rank. The table `fast` gives the rank of short codewords at once; for longer ones it gives the rank
// where the search begins.
struct VorbisCodebook
{
    struct Slot
    {
        uint32_t rank : 26;
        uint32_t length : 6; // bits of the codeword; 0: too long for the table
    };

    // Reads a codeword. Gives the entry's number, or its packed values in a book of vectors; kVorbisPacketEnd when the
    // packet ends first.
    uint32_t decode(VorbisBitReader &reader) const
    {
        const uint32_t bits = reader.peek();
        Slot slot = fast[bits & fastMask];
        if (slot.length == 0) [[unlikely]]
            slot = search(bits, slot.rank);
        reader.skip(slot.length);
        return reader.isPastEnd() ? kVorbisPacketEnd : payload[slot.rank];
    }
    Slot search(uint32_t bits, uint32_t rank) const;

    // One of the values that decode() has packed.
    float value(uint32_t packed, uint32_t dimension) const
    {
        const uint32_t multiplicand = packed >> dimension * valueBits & ((1u << valueBits) - 1);
        return float(multiplicand) * delta + minimum;
    }

    uint32_t dimensions;
    uint32_t usedEntries;
    uint32_t fastMask;
    uint32_t valueBits; // bits of each value in the payload; 0: the payload is the entry's number
    float minimum;
    float delta;
    const Slot *fast;
    const uint32_t *codewords; // sorted; the first bit read is the highest
    const uint8_t *lengths;    // by rank, like the payload
    const uint16_t *payload;
};

// The envelope of a spectrum: a curve of straight lines between posts.
struct VorbisFloor1
{
    struct Class
    {
        uint8_t dimensions;
        uint8_t subclassBits;
        uint8_t masterBook;
        uint8_t books[8];
    };

    uint8_t partitions;
    uint8_t partitionClass[31];
    Class classes[16];
    uint8_t multiplier;
    uint8_t posts;
    uint16_t x[kVorbisLargestPosts];
    uint8_t sorted[kVorbisLargestPosts]; // indices of the posts, sorted by x
    uint8_t low[kVorbisLargestPosts];    // for each post from the third on: its neighbours among the earlier posts
    uint8_t high[kVorbisLargestPosts];
};

struct VorbisResidue
{
    static constexpr int kStages = 8;

    uint8_t type;
    uint8_t stages; // number of stages in use
    uint8_t classifications;
    uint8_t classBook;
    uint32_t begin;
    uint32_t end;
    uint32_t partitionSize;
    uint8_t books[64][kStages];
};

struct VorbisMapping
{
    struct Coupling
    {
        uint8_t magnitude;
        uint8_t angle;
    };
    struct SubMap
    {
        uint8_t floor;
        uint8_t residue;
    };

    uint8_t subMaps;
    uint16_t couplingSteps;
    Coupling coupling[256];
    uint8_t subMapOf[kVorbisMostChannels];
    SubMap subMap[16];
};

struct VorbisMode
{
    uint8_t longBlock;
    uint8_t mapping;
};

struct VorbisSetup
{
    int channels; // 0: the setup fits any number of channels
    int numCodebooks;
    int numFloors;
    int numResidues;
    int numMappings;
    int numModes;
    VorbisCodebook *codebooks;
    VorbisFloor1 *floors;
    VorbisResidue *residues;
    VorbisMapping *mappings;
    VorbisMode *modes;
};

// Gives the size of the unpacked setup. `packet` is the whole setup header with its 7 bytes in front.
// ZIRK_ERR_FILE_LOAD when it is damaged or not supported, ZIRK_ERR_NO_MEMORY when there was no memory to read it.
ZIRK_RESULT vorbisSetupSize(const void *packet, uint32_t length, int channels, uint64_t *bytes);
// Unpacks the setup into `block`, which has that size and is aligned to 16 bytes.
ZIRK_RESULT vorbisSetupUnpack(const void *packet, uint32_t length, int channels, void *block, VorbisSetup **setup);
