// FLAC files. libFLAC decodes whole blocks. The codec stores the last block, so that reads can take any number of
// frames.
#pragma once
#include "codec/codec.h"

#include <FLAC/stream_decoder.h>

class CodecFLAC final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT closeInternal();
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);

private:
    struct Callbacks; // the callbacks of libFLAC

    ZIRK_RESULT createDecoder();
    // Sets the format and length of the sound from the StreamInfo record of the file.
    void setFormat(const FLAC__StreamMetadata_StreamInfo &info);
    void storeBlock(const FLAC__FrameHeader &header, const FLAC__int32 *const channels[]);

    FLAC__StreamDecoder *mStreamDecoder = nullptr;
    FLAC__uint64 mFirstBlockOffset = 0; // in the file, in bytes
    OwnedArray<uint8_t> mBlock;         // the last decoded block
    uint32_t mBlockCapacity = 0;        // in frames, like the next two
    uint32_t mBlockRead = 0;            // how much of the block was already read
    uint32_t mBlockValid = 0;           // length of the block
    ZIRK_RESULT mFileResult = ZIRK_OK;  // result of the last read from the file
};
