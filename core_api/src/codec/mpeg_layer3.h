// The side information for one channel of a granule, which says how its lines are stored. Only the decoder uses this
// file.
#pragma once
#include "codec/mpeg_decoder.h"

struct Layer3Granule
{
    enum BlockType : uint8_t
    {
        NORMAL, // a long block between long blocks
        START,  // a long block before a short one
        SHORT,  // three short windows, for sudden sounds
        STOP    // a long block after a short one
    };

    void read(BitReader &reader, const MPEGHeader &header, const MPEGTables &tables);

    bool isValid;      // if false, the side information is damaged, and the granule is silent
    uint32_t dataBits; // number of bits that the scale factors and lines have together
    // The lines that are coded in pairs form three regions. This is the index after the last line of each region.
    uint16_t regionEnd[3];
    uint8_t pairTable[3];     // for each region, the index of its Huffman table in MPEGTables::pairs
    uint8_t globalGain;       // in steps of 2 ^ (1 / 4); 210 is a gain of 1
    uint16_t scaleFactorCode; // code for the number of bits in each scale factor
    // The bands form four groups. If bit 3 - n is set, group n has the same scale factors as in the frame's first
    // granule, and they are not stored again.
    uint8_t sharedScaleFactorGroups;
    uint8_t scaleFactorStep; // 2 or 4: a scale factor of n multiplies the gain by 2 ^ (-n * scaleFactorStep / 4)
    BlockType blockType;
    bool isMixed;             // the lowest two subbands have a block of the type NORMAL, whatever blockType is
    uint8_t subblockGain[3];  // for each window of a short block: a value of n multiplies its gain by 2 ^ (-2 * n)
    bool hasHighBandEmphasis; // adds kHighBandEmphasis to the scale factors
    uint8_t quadrupleTable;   // index of the Huffman table for groups of four lines
    const ScaleFactorBands *bands;
    int activeLines; // all lines from this index on are 0
};
