// Each chunk after a sample header states one more property of the sound, for example its loop.
#include "codec/qpk5_cache.h"
#include "codec/bytes.h"
#include "codec/codec_qpkvorbis.h"
#include "codec/syncpoint.h"
#include "core/speakers.h"
#include "file/file.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace
{
// What a chunk contains. The four types with CODEC or VORBIS in their names contain the setup data for the sound's
// decoder. getCodecData() returns the data of the first chunk with one of these types.
enum ChunkType : uint32_t
{
    CHUNK_LENGTH = 0,             // frames (u32)
    CHUNK_CHANNELS_8 = 1,         // number of channels (u8)
    CHUNK_FREQUENCY = 2,          // Hz (u32)
    CHUNK_LOOP = 3,               // start and end of the loop in frames (u32 each)
    CHUNK_NAMED_SYNC_POINTS = 4,  // records of the type NamedSyncPoint
    CHUNK_SYNC_POINTS = 5,        // positions in frames (u32 each)
    CHUNK_SWAPPED_CODEC_DATA = 6, // big-endian words of 4 bytes
    CHUNK_SPEAKER_MAP = 8,        // index in kChannelOrderOfCode (u8)
    CHUNK_CODEC_DATA = 9,         // bytes
    CHUNK_VORBIS_DATA = 11,       // described in codec_qpkvorbis.h
    CHUNK_PEAK_VOLUME = 13,       // highest sample (float)
    CHUNK_CHANNELS = 14,          // number of channels (u32)
    CHUNK_CODEC_WORDS = 15,       // little-endian words of 4 bytes
    CHUNK_IGNORED = 127           // replaces the type of a damaged or unknown chunk
};

struct NamedSyncPoint
{
    uint32_t offset; // frames
    char name[256];
};

// The header of a chunk.
struct Chunk
{
    explicit Chunk(uint32_t header) : hasNext(header & 1), length(header >> 1 & 0xFFFFFF), type(header >> 25) {}
    bool hasNext;    // another chunk of the same sound follows
    uint32_t length; // bytes
    uint32_t type;
};

// The valid lengths of each type of chunk, in bytes, and the text that is logged when a length is not valid.
constexpr uint32_t kNoLimit = std::numeric_limits<uint32_t>::max();
constexpr struct ChunkRule
{
    uint32_t type;
    uint32_t multipleOf;
    uint32_t minBytes;
    uint32_t maxBytes;
    const char *text;
} kChunkRules[] = {
    {CHUNK_LENGTH, 4, 4, 4, "metaLengthBytes == 4"},
    {CHUNK_CHANNELS_8, 1, 1, 1, "metaLengthBytes == 1"},
    {CHUNK_FREQUENCY, 4, 4, 4, "metaLengthBytes == 4"},
    {CHUNK_LOOP, 8, 8, 8, "metaLengthBytes == 8"},
    {CHUNK_NAMED_SYNC_POINTS, sizeof(NamedSyncPoint), 0, kNoLimit, "metaLengthBytes % sizeof(SYNCDATA) == 0"},
    {CHUNK_SYNC_POINTS, 4, 0, kNoLimit, "metaLengthBytes % sizeof(SYNCDATA_NONAME) == 0"},
    {CHUNK_SWAPPED_CODEC_DATA, 4, 12, kNoLimit, "metaLengthBytes % 4 == 0 && metaLengthBytes >= 12"},
    {CHUNK_SPEAKER_MAP, 1, 1, 1, "metaLengthBytes == 1"},
    {CHUNK_CODEC_DATA, 1, 0, kNoLimit, ""},
    {CHUNK_VORBIS_DATA, 1, 8, kNoLimit, "metaLengthBytes >= sizeof(QPK_VORBIS_CODEC_SETUP2)"},
    {CHUNK_PEAK_VOLUME, 4, 4, 4, "metaLengthBytes == 4"},
    {CHUNK_CHANNELS, 4, 4, 4, "metaLengthBytes == 4"},
    {CHUNK_CODEC_WORDS, 4, 4, kNoLimit, "metaLengthBytes % 4 == 0 && metaLengthBytes >= 4"},
};

// A sample header contains codes for the frequency and the number of channels. The codes are the indices of these
// tables.
constexpr int kFrequencyOfCode[] = {4000, 8000, 11000, 12000, 16000, 22050, 24000, 32000, 44100, 48000, 96000};
constexpr int kChannelsOfCode[] = {1, 2, 6, 8};
// The channel order for each value of the chunk "speaker map".
constexpr int kChannelOrderOfCode[] = {kOrderAllMono, kOrderAllStereo, kOrderCentreSecond};
constexpr uint32_t kSampleHeaderBytes = 8;
constexpr uint32_t kDataAlignment = 32;

// Returns where the encoded samples of a sound begin, in bytes from the first sound's samples.
uint64_t getOffsetInData(uint64_t sampleHeader)
{
    return (sampleHeader >> 7 & 0x7FFFFFF) * kDataAlignment;
}

// Returns whether the type of the chunk is known and its data are valid. Logs the reason if not.
bool isValidChunk(const Chunk &chunk, const uint8_t *data)
{
    const ChunkRule *const rule = std::find_if(std::begin(kChunkRules), std::end(kChunkRules),
                                               [&](const ChunkRule &each) { return each.type == chunk.type; });
    if (rule == std::end(kChunkRules))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "CodecQPK5", "readSubSoundChunk",
                 "QPK contains unknown meta-data type %d, skipping.\n", int(chunk.type));
        return false;
    }
    return ZIRK_CHECK_TEXT(chunk.length % rule->multipleOf == 0 && chunk.length >= rule->minBytes &&
                               chunk.length <= rule->maxBytes,
                           rule->text) &&
           ZIRK_CHECK_TEXT(chunk.type != CHUNK_SPEAKER_MAP || *data < std::size(kChannelOrderOfCode),
                           "speakerMap < QPK_SPEAKERMAP_MAX");
}
} // namespace

// --- Reading

ZIRK_RESULT QPK5CacheEntry::read(File *file, const QPK5Header &header, bool withNames)
{
    const uint64_t headerBytes = uint64_t(sizeof(header)) + header.headerChunkSizeBytes + header.namesChunkSizeBytes;
    uint32_t fileSize = 0;
    ZIRK_TRY(file->getSize(&fileSize));
    ZIRK_REQUIRE(headerBytes <= fileSize, ZIRK_ERR_FILE_LOAD);
    ZIRK_REQUIRE(uint64_t(header.numSubSounds) * kSampleHeaderBytes <= header.headerChunkSizeBytes, ZIRK_ERR_FILE_LOAD);

    mGUID = header.guid;
    mNumSubSounds = header.numSubSounds;
    mBigEndian = header.flags & QPK5Header::BIG_ENDIAN_DATA;
    mFormat = header.format;
    mDataOffset = uint32_t(headerBytes);
    mDataChunkSize = header.dataChunkSizeBytes;
    mDataBytesInFile = fileSize - mDataOffset;
    ZIRK_TRY(readSubSoundChunk(file, header.headerChunkSizeBytes));
    if (withNames && header.namesChunkSizeBytes)
        ZIRK_TRY(readNamesChunk(file, header.namesChunkSizeBytes));
    return mFormat == QPK5_FORMAT_VORBIS ? addCodecSetups() : ZIRK_OK;
}

ZIRK_RESULT QPK5CacheEntry::readSubSoundChunk(File *file, uint32_t size)
{
    mSubSoundChunk = makeArray<uint8_t>(size);
    mSubSoundOffsets = makeArray<uint32_t>(uint32_t(mNumSubSounds));
    ZIRK_REQUIRE(mSubSoundChunk && mSubSoundOffsets, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(file->read(mSubSoundChunk.get(), 1, size, nullptr));

    uint32_t position = 0;
    const auto hasBytesLeft = [&](uint32_t bytes) { return bytes <= size - position; };
    for (int i = 0; i < mNumSubSounds; ++i)
    {
        mSubSoundOffsets[i] = position;
        ZIRK_REQUIRE(hasBytesLeft(kSampleHeaderBytes), ZIRK_ERR_FILE_LOAD);
        bool hasNextChunk = getSampleHeader(position) & 1;
        position += kSampleHeaderBytes;
        while (hasNextChunk)
        {
            ZIRK_REQUIRE(hasBytesLeft(4), ZIRK_ERR_FILE_LOAD);
            uint8_t *const chunkStart = mSubSoundChunk.get() + position;
            const uint32_t chunkHeader = load<uint32_t>(chunkStart);
            const Chunk chunk(chunkHeader);
            position += 4;
            ZIRK_REQUIRE(hasBytesLeft(chunk.length), ZIRK_ERR_FILE_LOAD);
            // The functions that use the chunks later don't check them. So an invalid chunk gets a type that they
            // ignore.
            if (!isValidChunk(chunk, chunkStart + 4))
            {
                const uint32_t ignoredHeader = chunkHeader | uint32_t(CHUNK_IGNORED) << 25;
                std::memcpy(chunkStart, &ignoredHeader, 4);
            }
            else if (chunk.type == CHUNK_SWAPPED_CODEC_DATA)
                // Converts the words from big-endian to little-endian.
                for (uint8_t *word = chunkStart + 4; word < chunkStart + 4 + chunk.length; word += 4)
                    std::reverse(word, word + 4);
            position += chunk.length;
            hasNextChunk = chunk.hasNext;
        }
    }
    for (int i = 0; i < mNumSubSounds; ++i)
    {
        const int channels = getWaveFormat(i).channels;
        ZIRK_REQUIRE(channels > 0 && channels <= ZIRK_MAX_CHANNEL_WIDTH, ZIRK_ERR_FILE_LOAD);
    }
    return ZIRK_OK;
}

ZIRK_RESULT QPK5CacheEntry::readNamesChunk(File *file, uint32_t size)
{
    // One byte more than in the file, so that the last name always ends with 0.
    OwnedArray<char> names = makeArray<char>(uint64_t(size) + 1);
    ZIRK_REQUIRE(names, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(file->read(names.get(), 1, size, nullptr));
    ZIRK_REQUIRE(uint64_t(mNumSubSounds) * 4 <= size, ZIRK_ERR_FILE_LOAD);
    for (int i = 0; i < mNumSubSounds; ++i)
        ZIRK_REQUIRE(load<uint32_t>(names.get() + i * 4) < size, ZIRK_ERR_FILE_LOAD);
    mNamesChunk = std::move(names);
    return ZIRK_OK;
}

ZIRK_RESULT QPK5CacheEntry::addCodecSetups()
{
    for (; mNumCodecSetups < mNumSubSounds; ++mNumCodecSetups)
    {
        const std::span<const uint8_t> data = getCodecData(mNumCodecSetups);
        ZIRK_REQUIRE(data.size() >= 4, ZIRK_ERR_FILE_LOAD);
        const ZIRK_CODEC_WAVEFORMAT format = getWaveFormat(mNumCodecSetups);
        ZIRK_TRY(CodecVorbis::addCodecSetup(format.channels, format.frequency, load<uint32_t>(data.data())));
    }
    return ZIRK_OK;
}

QPK5CacheEntry::~QPK5CacheEntry()
{
    for (int i = 0; i < mNumCodecSetups; ++i)
        CodecVorbis::releaseCodecSetup(load<uint32_t>(getCodecData(i).data()));
}

// --- Queries

uint64_t QPK5CacheEntry::getSampleHeader(uint32_t offset) const
{
    return load<uint64_t>(mSubSoundChunk.get() + offset);
}

template <class Visit> uint32_t QPK5CacheEntry::forEachChunk(int index, Visit visit) const
{
    uint32_t position = mSubSoundOffsets[index];
    bool hasNext = getSampleHeader(position) & 1;
    position += kSampleHeaderBytes;
    while (hasNext)
    {
        const Chunk chunk(load<uint32_t>(mSubSoundChunk.get() + position));
        if (!visit(chunk.type, mSubSoundChunk.get() + position + 4, chunk.length))
            break;
        position += 4 + chunk.length;
        hasNext = chunk.hasNext;
    }
    return position;
}

uint64_t QPK5CacheEntry::getDataOffset(int index) const
{
    return mDataOffset + getOffsetInData(getSampleHeader(mSubSoundOffsets[index]));
}

ZIRK_CODEC_WAVEFORMAT QPK5CacheEntry::getWaveFormat(int index) const
{
    const uint64_t sampleHeader = getSampleHeader(mSubSoundOffsets[index]);
    const uint32_t frequencyCode = sampleHeader >> 1 & 15;
    ZIRK_CODEC_WAVEFORMAT format = {};
    format.format = mFormat == QPK5_FORMAT_VORBIS ? ZIRK_SOUND_FORMAT_PCMFLOAT : ZIRK_SOUND_FORMAT_PCM16;
    format.frequency = frequencyCode < std::size(kFrequencyOfCode) ? kFrequencyOfCode[frequencyCode] : 0;
    format.channels = kChannelsOfCode[sampleHeader >> 5 & 3];
    format.lengthpcm = uint32_t(sampleHeader >> 34);
    format.pcmblocksize = mFormat == QPK5_FORMAT_ADPCM    ? 64
                          : mFormat == QPK5_FORMAT_MPEG   ? 1152
                          : mFormat == QPK5_FORMAT_ZADPCM ? 256
                                                          : 0;
    const auto applyChunk = [&](uint32_t type, const uint8_t *data, uint32_t)
    {
        constexpr uint32_t kLargest = INT32_MAX;
        if (type == CHUNK_LENGTH)
            format.lengthpcm = load<uint32_t>(data);
        else if (type == CHUNK_CHANNELS_8)
            format.channels = int8_t(*data);
        else if (type == CHUNK_CHANNELS)
            format.channels = int(std::min(load<uint32_t>(data), kLargest));
        else if (type == CHUNK_FREQUENCY)
            format.frequency = int(std::min(load<uint32_t>(data), kLargest));
        else if (type == CHUNK_LOOP)
        {
            format.loopstart = load<uint32_t>(data);
            format.loopend = load<uint32_t>(data + 4);
        }
        else if (type == CHUNK_SPEAKER_MAP)
            format.channelorder = ZIRK_CHANNELORDER(kChannelOrderOfCode[*data]);
        else if (type == CHUNK_PEAK_VOLUME)
            format.peakvolume = std::max(load<float>(data), std::numeric_limits<float>::epsilon());
        return true;
    };
    const uint32_t nextSampleHeader = forEachChunk(index, applyChunk);

    // The sound's data end where the next sound's data begin.
    const uint64_t dataStart = getOffsetInData(sampleHeader);
    const uint64_t dataEnd = std::min<uint64_t>(
        index + 1 < mNumSubSounds ? getOffsetInData(getSampleHeader(nextSampleHeader)) : mDataChunkSize,
        mDataChunkSize);
    // In a damaged bank, lengthpcm can be any number. The engine would then allocate far more memory than the samples
    // need. So lengthpcm is limited to the most frames that the sound's data can contain.
    const uint64_t dataBytes = std::max(std::min<uint64_t>(dataEnd, mDataBytesInFile), dataStart) - dataStart;
    format.lengthbytes = uint32_t(dataBytes);
    const uint64_t maxSamplesPerByte = mFormat == QPK5_FORMAT_VORBIS ? 512 : mFormat == QPK5_FORMAT_MPEG ? 64 : 2;
    format.lengthpcm = uint32_t(std::min<uint64_t>(format.lengthpcm, (dataBytes + 1) * maxSamplesPerByte));
    if (mNamesChunk)
        format.name = mNamesChunk.get() + load<uint32_t>(mNamesChunk.get() + index * 4);
    return format;
}

std::span<const uint8_t> QPK5CacheEntry::getCodecData(int index) const
{
    std::span<const uint8_t> codecData;
    const auto checkForCodecData = [&](uint32_t type, const uint8_t *data, uint32_t length)
    {
        const bool isCodecData = type == CHUNK_SWAPPED_CODEC_DATA || type == CHUNK_CODEC_DATA ||
                                 type == CHUNK_VORBIS_DATA || type == CHUNK_CODEC_WORDS;
        if (isCodecData)
            codecData = {data, length};
        return !isCodecData;
    };
    forEachChunk(index, checkForCodecData);
    return codecData;
}

ZIRK_RESULT QPK5CacheEntry::addSyncPoints(int index, ZIRK_SOUND *sound, int subsound) const
{
    SyncPointOwner *const owner = SyncPointOwner::of(sound);
    ZIRK_RESULT result = ZIRK_OK;
    const auto addFromChunk = [&](uint32_t type, const uint8_t *data, uint32_t length)
    {
        const bool isNamed = type == CHUNK_NAMED_SYNC_POINTS;
        const uint32_t pointBytes = isNamed ? sizeof(NamedSyncPoint) : 4;
        for (const uint8_t *end = data + length; (isNamed || type == CHUNK_SYNC_POINTS) && data < end;
             data += pointBytes)
        {
            // One byte more than in the file, where a name of 256 bytes has no terminating 0.
            char name[sizeof(NamedSyncPoint::name) + 1] = "";
            if (isNamed)
                std::memcpy(name, data + 4, sizeof(NamedSyncPoint::name));
            result = owner->addSyncPoint(load<uint32_t>(data), ZIRK_TIMEUNIT_PCM, isNamed ? name : nullptr, nullptr,
                                         subsound, false);
            if (result != ZIRK_OK)
                return false;
        }
        return true;
    };
    forEachChunk(index, addFromChunk);
    return result;
}
