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

constexpr int kVorbisNoCodebook = 255; // stands for "no codebook" where the index of a codebook is expected
constexpr uint32_t kVorbisCodebookSync = 0x564342;
constexpr uint32_t kVorbisPrefixBytes = 7; // each header packet begins with its type and "vorbis"
constexpr int kVorbisMaxPosts = 127;       // limit for the posts of a floor: see VorbisFloor1
constexpr uint32_t kVorbisLargestBlock = 2048;
constexpr uint32_t kVorbisMaxChannels = 32;
constexpr uint32_t kVorbisMaxPartitions = 4096;   // limit for the partitions of a residue, in all channels together
constexpr uint32_t kVorbisPacketEnd = 0xFFFFFFFF; // result of VorbisCodebook::decode after the end of the packet

// The number of bits that `value` needs.
constexpr uint32_t vorbisBitWidth(uint32_t value)
{
    return uint32_t(std::bit_width(value));
}

// Returns the number of values that a codebook stores, if its vectors are all combinations of these values: the largest
// n for which n ^ `dimensions` is not above `entries`.
uint32_t vorbisValuesPerDimension(uint32_t entries, uint32_t dimensions);

// A Huffman codebook. The codewords are sorted by their bits: the first bit that is read counts most. The rank of a
// codeword is its index in this order. For short codewords, the table `fast` has the rank itself; for longer ones, it
// has the rank where search() begins.
struct VorbisCodebook
{
    // An entry of the table `fast`.
    struct Slot
    {
        uint32_t rank : 26;
        uint32_t length : 6; // bits of the codeword; 0: too long for the table
    };

    // Reads a codeword. Returns the number of its entry, or in a codebook of vectors the packed values of the entry.
    // Returns kVorbisPacketEnd if the packet ends too early.
    uint32_t decode(VorbisBitReader &reader) const
    {
        const uint32_t bits = reader.peek();
        Slot slot = fast[bits & fastMask];
        if (slot.length == 0) [[unlikely]]
            slot = search(bits, slot.rank);
        reader.skip(slot.length);
        return reader.isPastEnd() ? kVorbisPacketEnd : payload[slot.rank];
    }
    // Finds a codeword that is too long for the table `fast`. The search begins at `rank`. `bits` are the next bits of
    // the packet.
    Slot search(uint32_t bits, uint32_t rank) const;

    // Unpacks one value from the result of decode().
    float value(uint32_t packed, uint32_t dimension) const
    {
        const uint32_t multiplicand = packed >> dimension * valueBits & ((1u << valueBits) - 1);
        return float(multiplicand) * delta + minimum;
    }

    uint32_t dimensions;  // number of values in a vector
    uint32_t usedEntries; // number of entries that have a codeword
    uint32_t fastMask;    // selects the bits of the packet that are an index of `fast`
    uint32_t valueBits;   // bits of each value in the payload; 0: the payload is the entry's number
    float minimum;        // a value is `minimum` plus its packed number times `delta`
    float delta;
    const Slot *fast;
    // The next three arrays are sorted by rank.
    const uint32_t *codewords; // the first bit that is read is the highest
    const uint8_t *lengths;    // bits of each codeword
    const uint16_t *payload;   // the results of decode()
};

// The structures below are unpacked from the setup header. Most fields have their names from the Vorbis I format.

// The floor is the envelope of a spectrum: a curve of straight lines between points, called posts. A partition is a
// group of posts. Its class says how a packet stores the levels of these posts.
struct VorbisFloor1
{
    struct Class
    {
        uint8_t dimensions;   // number of posts in a partition
        uint8_t subclassBits; // number of bits that select one of `books` for a post
        uint8_t masterBook;   // codebook that gives these bits for all posts of the partition
        uint8_t books[8]; // codebooks for the level of a post; kVorbisNoCodebook: the packet doesn't store the level
    };

    uint8_t partitions; // number of partitions
    uint8_t partitionClass[31];
    Class classes[16];
    uint8_t multiplier;              // 1 to 4: the levels in a packet are multiplied by this number
    uint8_t posts;                   // number of posts
    uint16_t x[kVorbisMaxPosts];     // for each post, the index of its value in the spectrum
    uint8_t sorted[kVorbisMaxPosts]; // indices of the posts, sorted by x
    // For each post from the third on: its nearest neighbours on both sides, among the posts with lower indices.
    uint8_t low[kVorbisMaxPosts];
    uint8_t high[kVorbisMaxPosts];
};

// The residue is the spectrum without its envelope. It is the sum of vectors from codebooks, which are added in several
// stages. A partition is a part of the spectrum. Its class selects the codebook for each stage.
struct VorbisResidue
{
    static constexpr int kStages = 8;

    uint8_t type;            // 0 to 2: the order in which the values are stored
    uint8_t stages;          // number of stages in use
    uint8_t classifications; // number of classes
    uint8_t classBook;       // codebook for the classes of several partitions together
    // The residue has values from index `begin` of the spectrum up to `end`; all others are 0. In type 2, the values of
    // all channels are interleaved, and the indices count all of them.
    uint32_t begin;
    uint32_t end;
    uint32_t partitionSize;     // number of values
    uint8_t books[64][kStages]; // for each class and stage; kVorbisNoCodebook: nothing is added
};

// Says which channels are coupled, and which floor and residue each channel uses.
struct VorbisMapping
{
    // Two channels that are stored together: one has the larger of both values, the other the difference.
    struct Coupling
    {
        uint8_t magnitude;
        uint8_t angle;
    };
    // A floor and a residue for a group of channels.
    struct SubMap
    {
        uint8_t floor;
        uint8_t residue;
    };

    uint8_t subMaps;        // length of subMap
    uint16_t couplingSteps; // length of coupling
    Coupling coupling[256];
    uint8_t subMapOf[kVorbisMaxChannels]; // for each channel, an index in subMap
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

// Gets the size of the unpacked setup. `packet` is the whole setup header, from its packet type on. Returns
// ZIRK_ERR_FILE_LOAD if the header is damaged or not supported.
ZIRK_RESULT vorbisSetupSize(const void *packet, uint32_t length, int channels, uint64_t *bytes);
// Unpacks the setup into `block`, which must be zeroed, aligned to 16 bytes, and have the size from vorbisSetupSize().
ZIRK_RESULT vorbisSetupUnpack(const void *packet, uint32_t length, int channels, void *block, VorbisSetup **setup);
