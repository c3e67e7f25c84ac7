// The headers of a sample bank, read once and shared by every sound that is opened on it.
//
//     header of the bank   60 bytes: QPK5Header
//     sample headers       for each sound 8 bytes, then its chunks if bit 0 is set
//     names                for each sound where its name begins in here (u32), then the names
//     data                 of each sound, at a multiple of 32 bytes
//
//     a sample header, from bit 0 on: has chunks (1 bit), frequency (4), channels (2), offset of its data / 32 (27),
//     length in samples (30)
//     a chunk: more follow (1 bit), length in bytes (24), type (7); then the data
#pragma once
#include "codec/codec.h"
#include "container/intrusivelist.h"

#include <span>

struct QPK5Header
{
    enum Flag : uint32_t
    {
        BIG_ENDIAN_DATA = 1,
        NOT_INTERLEAVED = 2
    };

    char magic[4];
    uint32_t subVersion;
    int32_t numSubSounds;
    uint32_t headerChunkSizeBytes;
    uint32_t namesChunkSizeBytes;
    uint32_t dataChunkSizeBytes;
    uint32_t format;
    uint32_t dataVersion;
    uint32_t flags;
    uint32_t unused[2];
    ZIRK_GUID guid;
};
static_assert(sizeof(QPK5Header) == 60);

enum QPK5Format : uint32_t
{
    QPK5_FORMAT_PCM16 = 2,
    QPK5_FORMAT_ADPCM = 7,
    QPK5_FORMAT_MPEG = 11,
    QPK5_FORMAT_VORBIS = 15,
    QPK5_FORMAT_ZADPCM = 16
};

class QPK5CacheEntry : public ListNode<QPK5CacheEntry>
{
public:
    // Reads all headers that follow `header`. The file's position must be right after `header`.
    ZIRK_RESULT read(File *file, const QPK5Header &header, bool withNames);
    ~QPK5CacheEntry();

    // The format of the sound `index` of the bank. Its name is stored in this object.
    ZIRK_CODEC_WAVEFORMAT getWaveFormat(int index) const;
    // Where the sound's data begins, in bytes from the start of the bank.
    uint64_t getDataOffset(int index) const;
    // The setup data for the sound's decoder; may be empty.
    std::span<const uint8_t> getCodecData(int index) const;
    ZIRK_RESULT addSyncPoints(int index, ZIRK_SOUND *sound, int subsound) const;

    ZIRK_GUID mGUID = {};
    uint32_t mRefCount = 0; // guarded by CRIT_SAMPLEBANK, like the entry's place in the system's list
    int mNumSubSounds = 0;
    bool mBigEndian = false;
    uint32_t mFormat = 0; // QPK5Format
    uint32_t mDataOffset = 0;

private:
    ZIRK_RESULT readSubSoundChunk(File *file, uint32_t size);
    ZIRK_RESULT readNamesChunk(File *file, uint32_t size);
    ZIRK_RESULT addCodecSetups();
    template <class Visit> uint32_t forEachChunk(int index, Visit visit) const;
    uint64_t subSoundHeader(uint32_t offset) const;

    uint32_t mDataChunkSize = 0;
    uint32_t mDataInFile = 0;              // bytes of data in the file; fewer than stated when the file is cut off
    OwnedArray<uint32_t> mSubSoundOffsets; // position of each sample header in mSubSoundChunk
    OwnedArray<uint8_t> mSubSoundChunk; // the sample headers. Their lengths are checked, so no reader leaves the chunk
    OwnedArray<char> mNamesChunk;       // null without names
    int mNumCodecSetups = 0;            // sounds whose Vorbis setup was added
};
