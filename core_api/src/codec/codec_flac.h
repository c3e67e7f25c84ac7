// FLAC files. libFLAC decodes them a block at a time; what the caller does not take at once waits here.
#pragma once
#include "codec/codec.h"

#include <FLAC/stream_decoder.h>

class CodecFLAC final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT closeInternal();
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);

private:
    struct Callbacks; // what the library calls

    ZIRK_RESULT createDecoder();
    void setFormat(const FLAC__StreamMetadata_StreamInfo &info);
    void storeBlock(const FLAC__FrameHeader &header, const FLAC__int32 *const channels[]);

    FLAC__StreamDecoder *mStreamDecoder = nullptr;
    OwnedArray<uint8_t> mBlock;
    uint32_t mBlockCapacity = 0; // frames, as the next two
    uint32_t mBlockRead = 0;
    uint32_t mBlockValid = 0;
    ZIRK_RESULT mFileResult = ZIRK_OK; // of the last read
};
