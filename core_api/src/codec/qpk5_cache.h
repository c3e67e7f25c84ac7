// The headers of a sample bank. They are read once, and shared by all sounds that are opened from this bank. The layout
// of the file:
//
//     header of the bank   QPK5Header, 60 bytes
//     sample headers       for each sound 8 bytes, then its chunks if bit 0 is set
//     names                for each sound the offset of its name in this part of the file (u32), then the names
//     data                 for each sound; each begins at a multiple of 32 bytes
//
//     A sample header, from bit 0 on: has chunks (1 bit), code of the frequency (4), code of the number of
//     channels (2), offset of the data / 32 (27), length in frames (30).
//     A chunk: another chunk follows (1 bit), length in bytes (24), type (7), then the data.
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
    // Reads all headers that follow `header`. The file's position must be directly after `header`.
    ZIRK_RESULT read(File *file, const QPK5Header &header, bool withNames);
    ~QPK5CacheEntry();

    // The format of the sound with this index in the bank. The pointer to its name is valid as long as this object.
    ZIRK_CODEC_WAVEFORMAT getWaveFormat(int index) const;
    // The position of the sound's data, in bytes from the start of the bank.
    uint64_t getDataOffset(int index) const;
    // The setup data for the sound's decoder; may be empty.
    std::span<const uint8_t> getCodecData(int index) const;
    ZIRK_RESULT addSyncPoints(int index, ZIRK_SOUND *sound, int subsound) const;

    ZIRK_GUID mGUID = {};
    uint32_t mRefCount = 0; // guarded by CRIT_SAMPLEBANK, like the system's list of cache entries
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
    // Bytes of data that the file really has: fewer than mDataChunkSize in an incomplete file.
    uint32_t mDataBytesInFile = 0;
    OwnedArray<uint32_t> mSubSoundOffsets; // position of each sample header in mSubSoundChunk
    OwnedArray<uint8_t> mSubSoundChunk;    // the sample headers; readSubSoundChunk() has checked all lengths in them
    OwnedArray<char> mNamesChunk;          // null without names
    int mNumCodecSetups = 0;               // number of sounds whose Vorbis setup was added
};
