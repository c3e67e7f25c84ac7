// AIFF files. Files of the variant AIFF-C can only be read if their samples are not compressed. The samples may be
// big-endian or little-endian.
#pragma once
#include "codec/codec.h"

class CodecAIFF final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);

private:
    ZIRK_RESULT readChunks(uint32_t end);
    // readCommChunk() reads the sample format, readSoundChunkHeader() the position and size of the samples. The
    // parameter `size` is the size of the chunk in bytes.
    ZIRK_RESULT readCommChunk(uint32_t size);
    ZIRK_RESULT readSoundChunkHeader(uint32_t size);

    bool mIsAIFFC = false;
    bool mIsLittleEndian = false;
};
