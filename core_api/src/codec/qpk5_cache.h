// The headers of a sample bank. They are read once. All sounds that are opened from the bank share them. The layout of
// the file:
//
//     header of the bank   QPK5Header, 60 bytes
//     sample headers       for each sound 8 bytes, then its chunks if bit 0 is set
//     names                for each sound the offset of its name in this part of the file (u32), then the names
//     data                 the encoded samples of each sound, which begin at a multiple of 32 bytes
//
//     A sample header, from bit 0 on: has chunks (1 bit), code of the frequency (4), code of the number of
//     channels (2), offset of the data / 32 (27), length in frames (30).
//     A chunk: another chunk follows (1 bit), length in bytes (24), type (7), then the data.
#pragma once
#include "codec/codec.h"
#include "container/intrusivelist.h"

#include <span>

// The header of the bank, as it is in the file.
struct QPK5Header
{
    enum Flag : uint32_t
    {
        BIG_ENDIAN_DATA = 1,
        // The channels of a sound are stored one after another. Only old banks do this, and the engine can't play them.
        NOT_INTERLEAVED = 2
    };

    char magic[4]; // "QPK5"
    uint32_t subVersion;
    int32_t numSubSounds;
    uint32_t headerChunkSizeBytes; // size of all sample headers together
    uint32_t namesChunkSizeBytes;
    uint32_t dataChunkSizeBytes;
    uint32_t format;      // QPK5Format
    uint32_t dataVersion; // version of the samples' encoding; only checked for Vorbis
    uint32_t flags;
    uint32_t unused[2];
    ZIRK_GUID guid;
};
static_assert(sizeof(QPK5Header) == 60);

// How the samples of all sounds in a bank are encoded.
enum QPK5Format : uint32_t
{
    QPK5_FORMAT_PCM16 = 2,
    QPK5_FORMAT_ADPCM = 7,
    QPK5_FORMAT_MPEG = 11,
    QPK5_FORMAT_VORBIS = 15,
    QPK5_FORMAT_ZADPCM = 16
};

// The headers of one open bank. The system has a list of these entries, mQPK5CacheList.
class QPK5CacheEntry : public ListNode<QPK5CacheEntry>
{
public:
    // Reads the sample headers, and with `withNames` also the names. The file's position must be directly after the
    // bank's header, which the caller has read into `header`.
    ZIRK_RESULT read(File *file, const QPK5Header &header, bool withNames);
    ~QPK5CacheEntry();

    // In all functions, `index` is the index of a sound in the bank.

    // Returns the format of the sound. Its field `name` points into this object.
    ZIRK_CODEC_WAVEFORMAT getWaveFormat(int index) const;
    // Returns where the sound's data begin, in bytes from the start of the bank.
    uint64_t getDataOffset(int index) const;
    // Returns the setup data for the sound's decoder. Empty if the bank has none for this sound.
    std::span<const uint8_t> getCodecData(int index) const;
    // Adds the sound's sync points to `sound`. `subsound` is the index that the host uses for this sound. The two
    // indices differ if the host has opened only some sounds of the bank.
    ZIRK_RESULT addSyncPoints(int index, ZIRK_SOUND *sound, int subsound) const;

    ZIRK_GUID mGUID = {};
    uint32_t mRefCount = 0; // guarded by CRIT_SAMPLEBANK, like the system's list of cache entries
    int mNumSubSounds = 0;
    bool mBigEndian = false;  // true when the samples have big-endian byte order
    uint32_t mFormat = 0;     // QPK5Format
    uint32_t mDataOffset = 0; // where the data of the first sound begin, in bytes from the start of the bank

private:
    // Reads all sample headers, and checks the lengths of their chunks, so that other functions need no checks.
    ZIRK_RESULT readSubSoundChunk(File *file, uint32_t size);
    ZIRK_RESULT readNamesChunk(File *file, uint32_t size);
    // Adds the Vorbis setup of each sound: see CodecVorbis::addCodecSetup().
    ZIRK_RESULT addCodecSetups();
    // Calls visit(type, data, length) for each chunk of a sound, until visit() returns false. If all chunks were
    // visited, returns the position of the next sample header in mSubSoundChunk.
    template <class Visit> uint32_t forEachChunk(int index, Visit visit) const;
    // Returns the 8 bytes of the sample header at this position in mSubSoundChunk.
    uint64_t getSampleHeader(uint32_t offset) const;

    uint32_t mDataChunkSize = 0; // bytes of data that the bank should have
    // Bytes of data that the file really has: fewer than mDataChunkSize in an incomplete file.
    uint32_t mDataBytesInFile = 0;
    OwnedArray<uint32_t> mSubSoundOffsets; // for each sound, the position of its sample header in mSubSoundChunk
    OwnedArray<uint8_t> mSubSoundChunk;    // all sample headers with their chunks
    OwnedArray<char> mNamesChunk;          // the part "names" of the file; null when the names were not read
    int mNumCodecSetups = 0; // number of sounds whose Vorbis setup was added; the destructor releases these setups
};
