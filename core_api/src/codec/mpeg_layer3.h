// The side information of a layer III frame for one granule: 576 frequency lines of one channel. Used only inside the
// decoder.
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

    void read(BitReader &bits, const MPEGHeader &header, const MPEGTables &tables);

    bool valid;
    uint32_t bits;         // length of the scale factors and lines
    uint16_t regionEnd[3]; // the lines are coded in pairs, in three regions with a Huffman table each
    uint8_t table[3];
    uint8_t globalGain;
    uint16_t scaleFactorCode;  // tells how many bits the scale factors have
    uint8_t scaleFactorShared; // bit 3 - n: group n repeats the scale factors of the first granule
    uint8_t scaleFactorStep;   // gain change of one scale factor step, in quarters of a power of 2: 2 or 4
    BlockType blockType;
    bool mixed; // the lowest two subbands have normal blocks
    uint8_t subblockGain[3];
    bool emphasis; // adds kHighBandEmphasis to the scale factors
    uint8_t quadrupleTable;
    const ScaleFactorBands *bands;
    int activeLines; // the lines from here on are 0
};
