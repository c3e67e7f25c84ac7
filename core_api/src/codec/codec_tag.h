// Reads the ID3 tags before and after the sound, whatever its format. The engine opens this codec first. The codec
// moves the start of the file's window to the end of the first tags, so that the sound's own codec finds its data at
// position 0.
//
//     ID3v1, 128 bytes: "TAG", title (30), artist (30), album (30), year (4), comment (30), genre (1). A comment whose
//         last byte but one is 0 ends in the track number.
//     ID3v2: "ID3", version (2), flags (1), size (4 x 7 bits), then frames; with flag 0x10 a footer of 10 bytes, "3DI"
//     a frame: identifier (4), size (4), flags (2); in version 2 identifier (3), size (3). Text starts with its
//     encoding.
#pragma once
#include "codec/codec.h"

class CodecTag final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);

private:
    ZIRK_RESULT readTagsAtEnd();
    ZIRK_RESULT readTagsAtStart(bool reads, uint32_t *soundStart);
    ZIRK_RESULT readID3v1(uint32_t position);
    // Reads the frames between the positions `at` and `end`.
    ZIRK_RESULT readID3v2(uint8_t version, uint8_t flags, uint32_t at, uint32_t end);
    ZIRK_RESULT skipExtendedHeader(uint8_t version, uint32_t *at, uint32_t end);
    struct Frames
    {
        uint32_t at, end; // positions in the file: the next byte, and the end of the frames
        bool isUnsynchronised;
        bool isBehindFF = false;
    };
    ZIRK_RESULT readFrames(Frames &frames, uint8_t *buffer, uint32_t size);
    ZIRK_RESULT skipFrame(Frames &frames, uint32_t size);
    ZIRK_RESULT addFrame(const char *name, const uint8_t *data, uint32_t size);

    ZIRK_RESULT readAt(uint32_t position, void *buffer, uint32_t size);
    ZIRK_RESULT readExactly(void *buffer, uint32_t size);
};
