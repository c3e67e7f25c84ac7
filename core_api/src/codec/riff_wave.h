// Reads the chunks of a RIFF/WAVE file. The sound data in such a file can also be MPEG or Ogg data.
//
//     "RIFF", size (4 bytes), "WAVE", then chunks: id (4), size (4), data, and a pad byte if the size is odd
//
//     "fmt "  a WaveFormat
//     "data"  the sound
//     "fact"  the number of samples (4 bytes)
//     "smpl"  number of loops at byte 28; from byte 36 on, 24 bytes for each: start at byte 8, end at byte 12
//     "cue "  number of cue points (4 bytes), then 24 bytes for each: identifier at byte 0, frame at byte 20
//     "LIST"  a type (4 bytes), then chunks; among them "labl": identifier of a cue point (4 bytes), its name
#pragma once
#include "codec/bytes.h"
#include "container/array.h"
#include "runtime/memory.h"
#include "zirk_codec.h"

class File;

struct ChunkHeader
{
    char id[4];
    uint32_t size;
    bool is(const char *name) const { return hasId(id, name); }
};
static_assert(sizeof(ChunkHeader) == kChunkHeaderBytes);

// The chunk "fmt ": how the sound data are stored.
struct WaveFormat
{
    enum Tag : uint16_t
    {
        PCM = 1,
        FLOAT = 3,
        IMA_ADPCM = 17,
        MPEG = 80,
        MPEG_LAYER3 = 85,
        IMA_ADPCM_OLD = 105, // an older tag for IMA ADPCM
        OGG_VORBIS = 0x6750,
        EXTENSIBLE = 0xFFFE // `subFormat` contains the real tag
    };

    uint16_t tag;
    uint16_t channels;
    uint32_t frequency; // Hz
    uint32_t bytesPerSecond;
    uint16_t blockAlign;      // bytes of a frame or of a compressed block
    uint16_t bits;            // bits of a sample
    uint16_t extraSize;       // number of bytes that follow this field in the chunk
    uint16_t samplesPerBlock; // frames in a compressed block
    uint32_t channelMask;     // one bit for each speaker. Only extensible formats have this field and `subFormat`
    ZIRK_GUID subFormat;      // the first two bytes are the real tag
};
static_assert(sizeof(WaveFormat) == 40);

// Returns the engine's format for these samples, or ZIRK_SOUND_FORMAT_NONE if they are compressed or not supported.
ZIRK_SOUND_FORMAT sampleFormat(const WaveFormat &format);

class RiffWave
{
public:
    // Reads all chunks. Returns ZIRK_ERR_FORMAT when the file is no RIFF/WAVE file. A file that ends too early is
    // accepted.
    ZIRK_RESULT read(File *file);
    // Copies the loop from the "smpl" chunk to `format`, if it lies inside the sound. `format->lengthpcm` must already
    // be set.
    void applyLoop(ZIRK_CODEC_WAVEFORMAT *format) const;
    // Adds the cue points to the sound as sync points, and removes them from this object.
    ZIRK_RESULT moveCuePoints(ZIRK_SOUND *sound, int subsound);

    bool mHasFormat = false;
    bool mHasData = false;
    WaveFormat mFormat = {};
    uint32_t mDataOffset = 0;  // where the sound data begin in the file, in bytes
    uint32_t mDataBytes = 0;   // bytes of sound data that the file really has; kUnknownLength for an endless stream
    uint32_t mFactSamples = 0; // length of the sound in frames, from the "fact" chunk; 0 without this chunk

private:
    struct CuePoint
    {
        uint32_t identifier = 0;
        uint32_t offset = 0; // frames
        OwnedArray<char> name;
    };

    // Reads the chunks between two positions in the file. For a list, calls itself with the chunks inside the list.
    // `depth` is the number of lists around the chunks.
    ZIRK_RESULT parseChunk(File *file, uint64_t position, uint64_t end, int depth);
    ZIRK_RESULT readCuePoints(File *file, uint32_t size);
    ZIRK_RESULT readLabel(File *file, uint32_t size);
    ZIRK_RESULT readLoop(File *file, uint32_t size);

    uint32_t mLoopStart = 0;           // the first frame of the loop
    uint32_t mLoopEnd = 0;             // the last frame of the loop
    DynamicArray<CuePoint> mCuePoints; // sorted by identifier
};
