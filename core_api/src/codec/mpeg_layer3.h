// What a layer III frame says about 576 lines of one channel. For the files of the decoder alone.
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
    uint32_t bits;         // of scale factors and lines
    uint16_t regionEnd[3]; // lines: each region has its Huffman table; pairs up to the last end
    uint8_t table[3];
    uint8_t globalGain;
    uint16_t scaleFactorCode;  // how many bits they have
    uint8_t scaleFactorShared; // bit 3 - n: group n is that of the first granule
    uint8_t scaleFactorStep;   // 2 or 4 quarters of a power of 2
    BlockType blockType;
    bool mixed; // the lowest two subbands have normal blocks
    uint8_t subblockGain[3];
    bool emphasis; // of the high bands
    uint8_t quadrupleTable;
    const ScaleFactorBands *bands;
    int activeLines; // all others are 0
};
