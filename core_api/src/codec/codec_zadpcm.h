// ZADPCM, the 4-bit format of sample banks. Each block has 256 samples of one channel, and can be decoded without the
// blocks before it. So playback can start at any block.
//
//     The blocks of the channels alternate. A block has 140 bytes:
//      0  u32  predictors, 4 bits for each of 8 groups
//      4  u32  shifts, 4 bits for each group
//      8  i16  the last sample before this block
//     10  i16  the second-last sample before this block
//     12       the 8 groups: 32 codes of 4 bits each, the lower half of a byte first
#pragma once
#include "codec/codec.h"

class CodecZADPCM final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION_EX. readInternal() ignores `size` and always decodes one
    // block of each channel. `samples_out` gets the number of decoded frames.
    ZIRK_RESULT readInternal(void *buffer, unsigned int size, unsigned int *samples_out);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT positionType);
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info);

    static constexpr uint32_t BLOCK_SIZE = 256; // samples of one channel
};
