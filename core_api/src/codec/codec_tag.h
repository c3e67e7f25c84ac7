// Reads the ID3 tags that files of any format can have before and after the sound. The engine opens this codec before
// all others. The codec then moves the start of the file's window (the part that codecs see) to the end of the first
// tags. So the codec for the sound finds its data at position 0.
//
//     With field sizes in bytes:
//     ID3v1 tag: "TAG", title (30), artist (30), album (30), year (4), comment (30), genre (1)
//                if byte 28 of the comment is 0, byte 29 is the track number
//     ID3v2 tag: "ID3", version (2), flags (1), size (4, with 7 bits in each byte), then frames;
//                with the flag 0x10 also a footer: like the first 10 bytes, but with "3DI"
//     frame:     identifier (4), size (4), flags (2); in version 2 identifier (3), size (3); then the data;
//                the first byte of a text is its encoding
#pragma once
#include "codec/codec.h"

class CodecTag final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);

private:
    ZIRK_RESULT readTagsAtEnd();
    // Moves `soundStart` from the start of the file to the end of the first tags. Reads these tags, or with `readsTags`
    // false, only skips them.
    ZIRK_RESULT readTagsAtStart(bool readsTags, uint32_t *soundStart);
    ZIRK_RESULT readID3v1(uint32_t position);
    // Reads the frames of an ID3v2 tag, between the positions `position` and `end`.
    ZIRK_RESULT readID3v2(uint8_t version, uint8_t flags, uint32_t position, uint32_t end);
    ZIRK_RESULT skipExtendedHeader(uint8_t version, uint32_t *position, uint32_t end);
    // Where the next bytes of an ID3v2 tag are read. The frames of a tag are its fields, such as the title.
    struct FrameReader
    {
        uint32_t nextPosition, end; // positions in the file: the next byte, and the end of the last frame
        bool isUnsynchronised;      // zeros were inserted: see removeInsertedZeros()
        bool isAfterFF = false;     // the last byte was 0xFF
    };
    ZIRK_RESULT readFrameBytes(FrameReader &frames, uint8_t *buffer, uint32_t size);
    ZIRK_RESULT skipFrame(FrameReader &frames, uint32_t size);
    // Adds a frame to the tags of the sound.
    ZIRK_RESULT addFrame(const char *name, const uint8_t *data, uint32_t size);

    // Read exactly `size` bytes. Both functions fail when the file has fewer bytes left.
    ZIRK_RESULT readAt(uint32_t position, void *buffer, uint32_t size);
    ZIRK_RESULT readExactly(void *buffer, uint32_t size); // at the current position
};
