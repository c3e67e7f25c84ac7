// A granule is a part of a layer III frame: 576 frequency lines of one channel. Layer3Granule is the side information
// of a granule, which says how the lines are stored. Only the decoder uses this file.
#pragma once
#include "codec/mpeg_decoder.h"

struct Layer3Granule
{
    enum BlockType : uint8_t
    {
        NORMAL,
        START,
        SHORT,
        STOP
    };

    void read(BitReader &reader, const MPEGHeader &header, const MPEGTables &tables);

    bool isValid;          // if false, the side information is damaged, and the granule is silent
    uint32_t bits;         // number of bits that the scale factors and lines have together
    uint16_t regionEnd[3]; // lines are coded in pairs, in three regions; each region has its own Huffman table
    uint8_t table[3];
    uint8_t globalGain;
    uint16_t scaleFactorCode;  // code for the number of bits in each scale factor
    uint8_t scaleFactorShared; // if bit 3 - n is set, group n uses the scale factors of the first granule
    uint8_t scaleFactorStep;   // 2 or 4: a scale factor n lowers the gain to 2 ^ (-n * step / 4)
    BlockType blockType;
    bool isMixed;             // the lowest two subbands have normal blocks
    uint8_t subblockGain[3];  // for each window of a short block: n lowers its gain to 2 ^ (-2 * n)
    bool hasHighBandEmphasis; // adds kHighBandEmphasis to the scale factors
    uint8_t quadrupleTable;   // index of the Huffman table for groups of four lines
    const ScaleFactorBands *bands;
    int activeLines; // all lines from this index on are 0
};
