// DLS banks: waves, and instruments, which say which wave each key plays. A bank opens as a sound whose subsounds are
// its waves. MIDI songs take their instruments from it.
//
//     "RIFF" size "DLS ", then chunks: id (4 characters), size (32 bits), data, a pad byte when the size is odd
//     "colh"   instruments
//     "LIST" "lins", in it for each instrument
//         "LIST" "ins "   "insh", names, articulation, "LIST" "lrgn" with its regions
//         "LIST" "rgn "   "rgnh", "wsmp", "wlnk", articulation
//     "ptbl"   size of this header, number of links; then for each link the offset of its wave in the pool
//     "LIST" "wvpl", in it for each wave
//         "LIST" "wave"   "fmt ", "data", "wsmp", names
//
//     articulation: "LIST" "lart" with "art1"; names: "LIST" "INFO" with "INAM"
#pragma once
#include "codec/codec.h"
#include "codec/riff_wave.h"

// A connection changes one property of a note, the destination, by `scale` times the source. Laid out as in the file.
struct DLSConnection
{
    uint16_t source;
    uint16_t control; // scales the source
    uint16_t destination;
    uint16_t transform;
    int32_t scale; // 16 bits of fraction
};
static_assert(sizeof(DLSConnection) == 12);

// Pitch, volume and loop of a wave: "wsmp", laid out as in the file.
struct DLSSampleInfo
{
    uint32_t size; // 0: the chunk is missing
    uint16_t unityNote;
    int16_t fineTune;    // cents
    int32_t attenuation; // 1/655360 dB; positive is louder
    uint32_t options;
    uint32_t numLoops;
    uint32_t loopSize; // size of the loop's record in the file
    uint32_t loopType;
    uint32_t loopStart; // samples
    uint32_t loopLength;
};
static_assert(sizeof(DLSSampleInfo) == 36);

// The keys that one wave plays: "rgnh", laid out as in the file.
struct DLSRegionHeader
{
    uint16_t keyLow;
    uint16_t keyHigh;
    uint16_t velocityLow;
    uint16_t velocityHigh;
    uint16_t options;
    uint16_t keyGroup; // a new note stops the other notes of its group; 0: no group
};
static_assert(sizeof(DLSRegionHeader) == 12);

struct DLSRegion
{
    static constexpr uint32_t kNoWave = 0xFFFFFFFF;

    DLSRegionHeader header = {};
    DLSSampleInfo sampleInfo = {}; // replaces the wave's, if the file has it
    uint32_t wave = kNoWave;
    DynamicArray<DLSConnection> articulation;
};
template <> inline constexpr bool isBitwiseMovable<DLSRegion> = true;

struct DLSInstrument
{
    static constexpr uint32_t kDrums = 0x80000000;

    const char *getName() const { return name ? name.get() : ""; }

    OwnedArray<char> name;
    uint32_t bank = 0; // kDrums, or the values of the two bank controllers: high << 8 | low
    uint32_t program = 0;
    DynamicArray<DLSRegion> regions;
    DynamicArray<DLSConnection> articulation; // replaces the regions' own articulation, unless it is empty
};
template <> inline constexpr bool isBitwiseMovable<DLSInstrument> = true;

struct DLSWave
{
    // A wave that can't be played gets the format of a single silent frame, so that the other waves of its bank can
    // still be used.
    ZIRK_CODEC_WAVEFORMAT getFormat() const;
    bool isPlayable() const;

    OwnedArray<char> name;
    uint32_t poolOffset = 0; // from the first wave's chunk to this wave's chunk, in bytes
    WaveFormat format = {};
    uint32_t dataOffset = 0; // in the file
    uint32_t dataBytes = 0;
    DLSSampleInfo sampleInfo = {};
};
template <> inline constexpr bool isBitwiseMovable<DLSWave> = true;

class CodecDLS final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The codec's callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getWaveFormatInternal(int subsound, ZIRK_CODEC_WAVEFORMAT *format);

    DynamicArray<DLSInstrument> mInstruments;
    DynamicArray<DLSWave> mWaves;

private:
    // The records to which the current chunks belong; null if there is none of that kind.
    struct Owner
    {
        DLSInstrument *instrument = nullptr;
        DLSRegion *region = nullptr;
        DLSWave *wave = nullptr;
    };

    ZIRK_RESULT parseList(const Owner &owner, uint64_t position, uint64_t end, int depth);
    ZIRK_RESULT enterList(const char *type, uint64_t position, Owner *owner);
    ZIRK_RESULT parseChunk(const Owner &owner, const ChunkHeader &chunk, uint64_t position);
    ZIRK_RESULT readName(uint32_t size, OwnedArray<char> *name);
    void resolveLinks();

    uint64_t mPool = 0;            // offset of the first wave in the file
    DynamicArray<uint32_t> mLinks; // the links of "ptbl"; resolveLinks turns them into indices of waves
};
