// The setup header of a Vorbis stream, unpacked for decoding: codebooks, floors, residues, mappings and modes. They are
// all stored in one block of memory.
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
constexpr int kVorbisMaxPosts = 127;       // points of a floor's curve
constexpr uint32_t kVorbisLargestBlock = 2048;
constexpr uint32_t kVorbisMaxChannels = 32;
constexpr uint32_t kVorbisMaxPartitions = 4096;   // limit for one residue, over all channels
constexpr uint32_t kVorbisPacketEnd = 0xFFFFFFFF; // result of VorbisCodebook::decode after the end of the packet

// The number of bits that `value` needs.
constexpr uint32_t vorbisBitWidth(uint32_t value)
{
    return uint32_t(std::bit_width(value));
}

// A codebook can contain all combinations of n values as its vectors: then it stores only these n values. Returns n:
// the largest number for which n ^ `dimensions` is not above `entries`.
uint32_t vorbisValuesPerDimension(uint32_t entries, uint32_t dimensions);

// A Huffman codebook. The codewords are sorted by their bits: the first bit that is read counts most. The rank of a
// codeword is its index in this order. For short codewords, the table `fast` has the rank itself; for longer ones, it
// has the rank where search() begins.
struct VorbisCodebook
{
    struct Slot
    {
        uint32_t rank : 26;
        uint32_t length : 6; // bits of the codeword; 0: too long for the table
    };

    // Reads a codeword. Returns the number of its entry, or in a codebook of vectors the packed values of the entry.
    // Returns kVorbisPacketEnd when the packet ends first.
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

    // Unpacks one value from the result of decode().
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

// The structures below are unpacked from the setup header. Most fields have their names from the Vorbis I format.

// The floor is the envelope of a spectrum: a curve of straight lines between points, called posts.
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
    uint16_t x[kVorbisMaxPosts];
    uint8_t sorted[kVorbisMaxPosts]; // indices of the posts, sorted by x
    // For each post from the third on: its nearest neighbours on both sides, among the posts with lower indices.
    uint8_t low[kVorbisMaxPosts];
    uint8_t high[kVorbisMaxPosts];
};

// The residue is the spectrum without its envelope. It consists of vectors from codebooks, which are added in several
// stages.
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

// Says which channels are coupled, and which floor and residue each channel uses.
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
    uint8_t subMapOf[kVorbisMaxChannels];
    SubMap subMap[16];
};

// Each packet has the number of a mode, which sets its block size and mapping.
struct VorbisMode
{
    uint8_t isLong;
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

// Gets the size of the unpacked setup. `packet` is the whole setup header, from its packet type on. ZIRK_ERR_FILE_LOAD
// when the header is damaged or not supported.
ZIRK_RESULT vorbisSetupSize(const void *packet, uint32_t length, int channels, uint64_t *bytes);
// Unpacks the setup into `block`, which must have the size from vorbisSetupSize() and be aligned to 16 bytes.
ZIRK_RESULT vorbisSetupUnpack(const void *packet, uint32_t length, int channels, void *block, VorbisSetup **setup);
