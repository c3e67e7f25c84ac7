#include "codec/riff_wave.h"
#include "codec/syncpoint.h"
#include "file/file.h"

#include <algorithm>

constexpr int kMaxListDepth = 8;    // limit for lists inside lists
constexpr uint32_t kCueBytes = 24;  // size of a cue point in the file
constexpr uint32_t kNameSize = 256; // longest name of a cue point, with its terminating 0

// Returns the format's tag: the number that says how the samples are stored. In an extensible format, the tag is the
// start of the subtype, whose other bytes are always the same. Returns 0 if these bytes differ, because the format is
// then unknown.
static uint16_t formatTag(const WaveFormat &format)
{
    constexpr ZIRK_GUID commonSubFormat = {0, 0, 0x0010, {0x80, 0, 0, 0xaa, 0, 0x38, 0x9b, 0x71}};
    if (format.tag != WaveFormat::EXTENSIBLE)
        return format.tag;
    const ZIRK_GUID &guid = format.subFormat;
    const bool isStandardSubtype =
        guid.Data1 <= UINT16_MAX && std::memcmp(&guid.Data2, &commonSubFormat.Data2, sizeof(guid) - 4) == 0;
    return isStandardSubtype ? uint16_t(guid.Data1) : 0;
}

ZIRK_SOUND_FORMAT sampleFormat(const WaveFormat &format)
{
    const uint16_t tag = formatTag(format);
    if (tag == WaveFormat::FLOAT)
        return format.bits == 32 ? ZIRK_SOUND_FORMAT_PCMFLOAT : ZIRK_SOUND_FORMAT_NONE;
    if (tag != WaveFormat::PCM)
        return ZIRK_SOUND_FORMAT_NONE;
    switch (format.bits)
    {
    case 8:
        return ZIRK_SOUND_FORMAT_PCM8;
    case 16:
        return ZIRK_SOUND_FORMAT_PCM16;
    case 24:
        return ZIRK_SOUND_FORMAT_PCM24;
    case 32:
        return ZIRK_SOUND_FORMAT_PCM32;
    default:
        return ZIRK_SOUND_FORMAT_NONE;
    }
}

ZIRK_RESULT RiffWave::read(File *file)
{
    ZIRK_TRY(file->seek(0, SEEK_FROM_START));
    ChunkHeader riff;
    char formType[4];
    uint32_t bytesRead = 0;
    file->read(&riff, 1, sizeof(riff), &bytesRead);
    ZIRK_REQUIRE(bytesRead == sizeof(riff) && riff.is("RIFF"), ZIRK_ERR_FORMAT);
    file->read(formType, 1, sizeof(formType), &bytesRead);
    ZIRK_REQUIRE(bytesRead == sizeof(formType) && hasId(formType, "WAVE"), ZIRK_ERR_FORMAT);
    const ZIRK_RESULT result =
        parseChunk(file, kChunkHeaderBytes + sizeof(formType), kChunkHeaderBytes + uint64_t(riff.size), 0);
    return result == ZIRK_ERR_FILE_EOF ? ZIRK_OK : result;
}

ZIRK_RESULT RiffWave::parseChunk(File *file, uint64_t position, uint64_t end, int depth)
{
    uint32_t fileSize = 0;
    ZIRK_TRY(file->getSize(&fileSize));
    end = std::min<uint64_t>(end, fileSize);
    while (position < end)
    {
        ChunkHeader chunk;
        uint32_t bytesRead = 0;
        ZIRK_TRY(file->goTo(position));
        const ZIRK_RESULT headerResult = file->read(&chunk, 1, sizeof(chunk), &bytesRead);
        ZIRK_REQUIRE(bytesRead == sizeof(chunk), headerResult);
        ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecWav", __func__, "chunk : id %c%c%c%c size %d\n", chunk.id[0], chunk.id[1],
                 chunk.id[2], chunk.id[3], int(chunk.size));

        const uint64_t bodyStart = position + kChunkHeaderBytes;
        // A chunk can't be longer than the list that contains it, or than the file. The size in the RIFF header doesn't
        // limit the chunks, because in some files it is too small.
        const uint64_t containerEnd = depth ? end : fileSize;
        const uint32_t size =
            uint32_t(std::min<uint64_t>(chunk.size, containerEnd - std::min(bodyStart, containerEnd)));
        position = bodyStart + chunk.size + (chunk.size & 1);
        ZIRK_RESULT result = ZIRK_OK;
        if (chunk.is("fmt ") && depth == 0)
        {
            mFormat = {};
            result = file->read(&mFormat, 1, std::min<uint32_t>(size, sizeof(mFormat)), nullptr);
            mHasFormat = true;
        }
        else if (chunk.is("data") && depth == 0 && !mHasData)
        {
            mHasData = true;
            mDataOffset = uint32_t(bodyStart);
            mDataBytes = chunk.size == kUnknownLength && fileSize == kUnknownLength ? kUnknownLength : size;
            if (!file->has(File::SEEKABLE))
                return ZIRK_OK; // an unseekable file can't go back to the samples after it has read later chunks
        }
        else if (chunk.is("LIST") && depth < kMaxListDepth)
            result = parseChunk(file, bodyStart + 4, bodyStart + size, depth + 1);
        else if (chunk.is("cue "))
            result = readCuePoints(file, size);
        else if (chunk.is("labl"))
            result = readLabel(file, size);
        else if (chunk.is("smpl"))
            result = readLoop(file, size);
        else if (chunk.is("fact") && size >= sizeof(mFactSamples))
            result = file->get<uint32_t>(&mFactSamples);
        ZIRK_REQUIRE(result == ZIRK_OK, result);
    }
    return ZIRK_OK;
}

ZIRK_RESULT RiffWave::readCuePoints(File *file, uint32_t size)
{
    uint32_t count = 0;
    if (size < 4)
        return ZIRK_OK;
    ZIRK_REQUIRE_OK(file->get<uint32_t>(&count));
    count = std::min(count, (size - 4) / kCueBytes);
    if (!count)
        return ZIRK_OK;
    ZIRK_TRY(mCuePoints.clear());
    for (uint32_t i = 0; i < count; ++i)
    {
        uint8_t entry[kCueBytes];
        uint32_t bytesRead = 0;
        file->read(entry, 1, sizeof(entry), &bytesRead);
        if (bytesRead < sizeof(entry))
            break;
        CuePoint *point = nullptr;
        ZIRK_TRY(mCuePoints.pushBack(&point));
        point->identifier = load<uint32_t>(entry);
        const uint32_t offset = load<uint32_t>(entry + 20);
        point->offset = offset > INT32_MAX ? 0 : offset;
    }
    std::sort(mCuePoints.begin(), mCuePoints.end(),
              [](const CuePoint &a, const CuePoint &b) { return a.identifier < b.identifier; });
    return ZIRK_OK;
}

ZIRK_RESULT RiffWave::readLabel(File *file, uint32_t size)
{
    if (size <= 4)
        return ZIRK_OK;
    uint32_t identifier = 0;
    ZIRK_REQUIRE_OK(file->get<uint32_t>(&identifier));
    CuePoint *const point = std::lower_bound(mCuePoints.begin(), mCuePoints.end(), identifier,
                                             [](const CuePoint &a, uint32_t id) { return a.identifier < id; });
    if (point == mCuePoints.end() || point->identifier != identifier)
        return ZIRK_OK;
    const uint32_t length = std::min(size - 4, kNameSize - 1);
    point->name = makeArray<char>(length + 1);
    ZIRK_REQUIRE(point->name, ZIRK_ERR_NO_MEMORY);
    return file->read(point->name.get(), 1, length, nullptr);
}

ZIRK_RESULT RiffWave::readLoop(File *file, uint32_t size)
{
    uint8_t chunk[60];
    if (size < sizeof(chunk))
        return ZIRK_OK;
    ZIRK_REQUIRE_OK(file->read(chunk, 1, sizeof(chunk), nullptr));
    if (load<uint32_t>(chunk + 28))
    {
        mLoopStart = load<uint32_t>(chunk + 44);
        mLoopEnd = load<uint32_t>(chunk + 48);
    }
    return ZIRK_OK;
}

// Also accepts a loop whose end equals the length of the sound. The end should be the position of the loop's last
// frame, but some programs store the position after it.
void RiffWave::applyLoop(ZIRK_CODEC_WAVEFORMAT *format) const
{
    if (mLoopEnd <= mLoopStart || mLoopEnd > format->lengthpcm)
        return;
    format->loopstart = mLoopStart;
    format->loopend = mLoopEnd;
    format->mode = ZIRK_LOOP_NORMAL;
}

ZIRK_RESULT RiffWave::moveCuePoints(ZIRK_SOUND *sound, int subsound)
{
    if (mCuePoints.isEmpty())
        return ZIRK_OK;
    SyncPointOwner *const owner = SyncPointOwner::of(sound);
    for (const CuePoint &point : mCuePoints)
        ZIRK_TRY(owner->addSyncPoint(point.offset, ZIRK_TIMEUNIT_PCM, point.name.get(), nullptr, subsound, false));
    return mCuePoints.clear();
}
