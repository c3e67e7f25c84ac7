#include "codec/codec_tag.h"
#include "codec/bytes.h"
#include "file/file.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cstring>

constexpr uint32_t kID3v2HeaderBytes = 10; // size of the header, and of the footer
// Flags of an ID3v2 tag.
constexpr uint8_t kHasFooter = 0x10;
constexpr uint8_t kHasExtendedHeader = 0x40; // only in versions 3 and 4
constexpr uint8_t kIsUnsynchronised = 0x80;  // zeros were inserted: see removeInsertedZeros()

constexpr uint32_t kMaxFrameBytes = 0xFFFFF; // larger frames are skipped
constexpr uint32_t kProbeBytes = 16;         // number of bytes that are read to see whether a tag begins at a position

const ZIRK_CODEC_DESCRIPTION_EX *CodecTag::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecTag>("ZIRK Tag Reader Codec", ZIRK_SOUND_TYPE_TAGS, ZIRK_TIMEUNIT_PCM);
    return &description;
}

// Reads a big-endian number that has only 7 bits in each byte.
static uint32_t readSyncSafe(const uint8_t *bytes)
{
    return (bytes[0] & 127u) << 21 | (bytes[1] & 127u) << 14 | (bytes[2] & 127u) << 7 | (bytes[3] & 127u);
}

// When a tag is damaged, the start of the file's window is not changed: the sound's codec then starts at the beginning
// of the file.
ZIRK_RESULT CodecTag::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *)
{
    mType = ZIRK_SOUND_TYPE_TAGS;
    ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecTag", __func__, "attempting to open ID3 or ASF tags..\n");
    uint32_t soundStart = 0;
    const bool readsTags = !(mode & ZIRK_NO_TAGS); // otherwise the tags are only skipped
    if ((!readsTags || readTagsAtEnd() == ZIRK_OK) && readTagsAtStart(readsTags, &soundStart) == ZIRK_OK && soundStart)
        ZIRK_TRY(mFile->setStartOffset(mFile->getStartOffset() + soundStart));
    return mFile->seek(0, SEEK_FROM_START);
}

ZIRK_RESULT CodecTag::readExactly(void *buffer, uint32_t size)
{
    uint32_t bytesRead = 0;
    const ZIRK_RESULT result = mFile->read(buffer, 1, size, &bytesRead);
    ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
    return bytesRead == size ? ZIRK_OK : ZIRK_ERR_FILE_LOAD;
}

ZIRK_RESULT CodecTag::readAt(uint32_t position, void *buffer, uint32_t size)
{
    ZIRK_REQUIRE_OK(mFile->goTo(position));
    return readExactly(buffer, size);
}

ZIRK_RESULT CodecTag::readTagsAtEnd()
{
    uint32_t unreadEnd = 0; // position where the last unread tag ends, if the file has one
    ZIRK_TRY(mFile->getSize(&unreadEnd));
    if (!mFile->has(File::SEEKABLE) || unreadEnd == kUnknownLength)
        return ZIRK_OK;
    while (unreadEnd >= kID3v1Bytes)
    {
        uint8_t bytes[kID3v2HeaderBytes];
        ZIRK_REQUIRE(readAt(unreadEnd - kID3v1Bytes, bytes, 3) == ZIRK_OK, ZIRK_ERR_FILE_LOAD);
        if (hasId(bytes, "TAG"))
        {
            unreadEnd -= kID3v1Bytes;
            ZIRK_REQUIRE(readID3v1(unreadEnd) == ZIRK_OK, ZIRK_ERR_FILE_LOAD);
            continue;
        }
        ZIRK_REQUIRE(readAt(unreadEnd - kID3v2HeaderBytes, bytes, kID3v2HeaderBytes) == ZIRK_OK, ZIRK_ERR_FILE_LOAD);
        const uint64_t tagBytes = uint64_t(readSyncSafe(bytes + 6)) + 2 * kID3v2HeaderBytes;
        if (!hasId(bytes, "3DI") || tagBytes > unreadEnd)
            break;
        const uint32_t framesEnd = unreadEnd - kID3v2HeaderBytes;
        unreadEnd -= uint32_t(tagBytes);
        ZIRK_REQUIRE(readID3v2(bytes[3], bytes[5], unreadEnd + kID3v2HeaderBytes, framesEnd) == ZIRK_OK,
                     ZIRK_ERR_FILE_LOAD);
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecTag::readTagsAtStart(bool readsTags, uint32_t *soundStart)
{
    for (;;)
    {
        uint8_t probe[kProbeBytes];
        ZIRK_REQUIRE(readAt(*soundStart, probe, sizeof(probe)) == ZIRK_OK, ZIRK_ERR_FILE_LOAD);
        if (hasId(probe, "TAG"))
        {
            if (readsTags)
                ZIRK_REQUIRE_OK(readID3v1(*soundStart));
            *soundStart += kID3v1Bytes;
            continue;
        }
        if (!hasId(probe, "ID3"))
            return ZIRK_OK;
        const uint64_t framesStart = uint64_t(*soundStart) + kID3v2HeaderBytes,
                       framesEnd = framesStart + readSyncSafe(probe + 6);
        const uint64_t end = framesEnd + (probe[5] & kHasFooter ? kID3v2HeaderBytes : 0);
        ZIRK_REQUIRE(end <= kLastPosition, ZIRK_ERR_FILE_LOAD);
        if (readsTags)
            ZIRK_REQUIRE_OK(readID3v2(probe[3], probe[5], uint32_t(framesStart), uint32_t(framesEnd)));
        *soundStart = uint32_t(end);
    }
}

ZIRK_RESULT CodecTag::readID3v1(uint32_t position)
{
    struct
    {
        const char *name;
        uint32_t offset, size;
    } constexpr kFields[] = {
        {"TITLE", 3, 30}, {"ARTIST", 33, 30}, {"ALBUM", 63, 30}, {"YEAR", 93, 4}, {"COMMENT", 97, 30}};
    uint8_t tag[kID3v1Bytes];
    ZIRK_REQUIRE_OK(readAt(position, tag, sizeof(tag)));
    const auto addText = [&](const char *name, const char *text)
    { return metaData(ZIRK_TAGTYPE_ID3V1, name, text, ZIRK_strlen(text) + 1, ZIRK_TAGDATATYPE_STRING, false); };
    for (const auto &field : kFields)
    {
        char text[31] = {};
        std::memcpy(text, tag + field.offset, field.size);
        if (text[0])
            ZIRK_TRY(addText(field.name, text));
    }
    char numberText[4];
    if (!tag[125] && tag[126])
    {
        ZIRK_snprintf(numberText, sizeof(numberText), "%d", tag[126]);
        ZIRK_TRY(addText("TRACK", numberText));
    }
    ZIRK_snprintf(numberText, sizeof(numberText), "%d", tag[127]);
    return addText("GENRE", numberText);
}

// Skips the extended header. The header begins with its size. In version 3, the size doesn't include its own 4 bytes.
// Some programs set the flag kHasExtendedHeader, but write no such header. In that case, `position` is not changed: the
// first frame begins here, with the letters of its name. The first byte of a size is always less than a letter.
ZIRK_RESULT CodecTag::skipExtendedHeader(uint8_t version, uint32_t *position, uint32_t end)
{
    uint8_t bytes[4];
    ZIRK_REQUIRE_OK(readAt(*position, bytes, sizeof(bytes)));
    const uint64_t size = version == 4 ? readSyncSafe(bytes) : bigEndian<4>(bytes) + sizeof(bytes);
    if (bytes[0] < 'A' && size <= end - *position)
        *position += uint32_t(size);
    return ZIRK_OK;
}

// Removes the zeros that were inserted into an unsynchronised tag, and returns how many bytes are left. Such a tag has
// a 0 after each 0xFF, so that no MPEG decoder finds a frame header in the tag. `isAfterFF` tells the next call whether
// the last byte was 0xFF.
static uint32_t removeInsertedZeros(uint8_t *bytes, uint32_t count, bool *isAfterFF)
{
    uint32_t newCount = 0;
    for (uint32_t i = 0; i < count; ++i)
    {
        const uint8_t byte = bytes[i];
        if (byte || !*isAfterFF)
            bytes[newCount++] = byte;
        *isAfterFF = byte == 0xFF;
    }
    return newCount;
}

// Reads the next `size` bytes of the frames, without inserted zeros. Some programs set the flag kIsUnsynchronised, but
// insert no zeros. In that case, too many bytes are removed, and the frames end too early: the rest of `buffer` is
// filled with zeros, like padding.
ZIRK_RESULT CodecTag::readFrameBytes(FrameReader &frames, uint8_t *buffer, uint32_t size)
{
    while (uint32_t count = std::min(size, frames.end - frames.nextPosition))
    {
        ZIRK_REQUIRE_OK(readAt(frames.nextPosition, buffer, count));
        frames.nextPosition += count;
        if (frames.isUnsynchronised)
            count = removeInsertedZeros(buffer, count, &frames.isAfterFF);
        buffer += count;
        size -= count;
    }
    std::fill_n(buffer, size, uint8_t(0));
    return ZIRK_OK;
}

ZIRK_RESULT CodecTag::skipFrame(FrameReader &frames, uint32_t size)
{
    uint8_t bytes[256];
    for (uint32_t count; frames.isUnsynchronised && size; size -= count)
    {
        count = std::min(size, uint32_t(sizeof(bytes)));
        ZIRK_REQUIRE_OK(readFrameBytes(frames, bytes, count));
    }
    frames.nextPosition += size;
    return ZIRK_OK;
}

// Adds the frames of the tag to the sound's tags. In version 4, the size of a frame includes the inserted zeros, so
// they are removed after the whole frame was read. In older versions, the size doesn't include the zeros, so they are
// removed while the frame is read.
ZIRK_RESULT CodecTag::readID3v2(uint8_t version, uint8_t flags, uint32_t position, uint32_t end)
{
    if (flags & kHasExtendedHeader && version > 2)
        ZIRK_REQUIRE_OK(skipExtendedHeader(version, &position, end));
    const bool isUnsynchronised = flags & kIsUnsynchronised;
    FrameReader frames = {.nextPosition = position, .end = end, .isUnsynchronised = isUnsynchronised && version < 4};
    const uint32_t nameBytes = version == 2 ? 3 : 4;
    const uint32_t headerBytes = version == 2 ? 6 : 10;
    for (int i = 0; i < Metadata::kMaxTags && headerBytes < frames.end - frames.nextPosition; ++i)
    {
        uint8_t frameHeader[10];
        ZIRK_REQUIRE_OK(readFrameBytes(frames, frameHeader, headerBytes));
        if (!frameHeader[0])
            break; // padding up to the end
        const uint8_t *const sizeBytes = frameHeader + nameBytes;
        const uint32_t size = version == 4   ? readSyncSafe(sizeBytes)
                              : version == 2 ? uint32_t(bigEndian<3>(sizeBytes))
                                             : uint32_t(bigEndian<4>(sizeBytes));
        if (size > frames.end - frames.nextPosition)
            return ZIRK_OK;
        char name[5] = {};
        std::memcpy(name, frameHeader, nameBytes);
        bool isValid = size && size <= kMaxFrameBytes;
        for (uint32_t i = 0; i < nameBytes; ++i)
            isValid &= !name[i] || name[i] >= 32;
        if (!isValid)
        {
            ZIRK_REQUIRE_OK(skipFrame(frames, size));
            continue;
        }
        OwnedArray<uint8_t> data = makeArray<uint8_t>(size);
        ZIRK_REQUIRE(data, ZIRK_ERR_NO_MEMORY);
        ZIRK_REQUIRE_OK(readFrameBytes(frames, data.get(), size));
        bool isAfterFF = false;
        ZIRK_TRY(addFrame(name, data.get(),
                          isUnsynchronised && version == 4 ? removeInsertedZeros(data.get(), size, &isAfterFF) : size));
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecTag::addFrame(const char *name, const uint8_t *data, uint32_t size)
{
    // The first byte of a text is an index of this table. The byte doesn't become a part of the tag.
    constexpr ZIRK_TAGDATATYPE kEncodings[] = {ZIRK_TAGDATATYPE_STRING, ZIRK_TAGDATATYPE_UTF16,
                                               ZIRK_TAGDATATYPE_UTF16BE, ZIRK_TAGDATATYPE_UTF8};
    const bool isText = name[0] == 'T';
    const ZIRK_TAGDATATYPE type = isText && data[0] < 4 ? kEncodings[data[0]] : ZIRK_TAGDATATYPE_BINARY;
    return metaData(ZIRK_TAGTYPE_ID3V2, name, data + isText, size - isText, type, false);
}
