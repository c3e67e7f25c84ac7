// Banks of instruments: waves, and for each instrument the keys that play them. A bank opens as a sound whose subsounds
// are its waves; MIDI songs take their instruments from it.
//
//     "RIFF" size "DLS ", then chunks: id (4 characters), size (32 bits), data, a pad byte when the size is odd
//     "colh"   instruments
//     "LIST" "lins", in it for each instrument
//         "LIST" "ins "   "insh", names, articulation, "LIST" "lrgn" with its regions
//         "LIST" "rgn "   "rgnh", "wsmp", "wlnk", articulation
//     "ptbl"   bytes of this header, links; then for each link where in the pool its wave starts
//     "LIST" "wvpl", in it for each wave
//         "LIST" "wave"   "fmt ", "data", "wsmp", names
//
//     articulation: "LIST" "lart" with "art1"; names: "LIST" "INFO" with "INAM"
#pragma once
#include "codec/codec.h"
#include "codec/riff_wave.h"

// Something that changes a note: `scale` of the source goes to the destination. As in the file.
struct DLSConnection
{
    uint16_t source;
    uint16_t control; // scales the source
    uint16_t destination;
    uint16_t transform;
    int32_t scale; // 16 bits of fraction
};
static_assert(sizeof(DLSConnection) == 12);

// How a wave is played, "wsmp". As in the file.
struct DLSSampleInfo
{
    uint32_t size; // 0: the chunk is missing
    uint16_t unityNote;
    int16_t fineTune;    // cents
    int32_t attenuation; // 1/655360 dB; positive is louder
    uint32_t options;
    uint32_t numLoops;
    uint32_t loopSize; // of the record
    uint32_t loopType;
    uint32_t loopStart; // samples
    uint32_t loopLength;
};
static_assert(sizeof(DLSSampleInfo) == 36);

// The keys that one wave serves, "rgnh". As in the file.
struct DLSRegionHeader
{
    uint16_t keyLow;
    uint16_t keyHigh;
    uint16_t velocityLow;
    uint16_t velocityHigh;
    uint16_t options;
    uint16_t keyGroup; // a note ends others of its group; 0 is none
};
static_assert(sizeof(DLSRegionHeader) == 12);

struct DLSRegion
{
    static constexpr uint32_t kNoWave = 0xFFFFFFFF;

    DLSRegionHeader header = {};
    DLSSampleInfo sampleInfo = {}; // in place of the wave's
    uint32_t wave = kNoWave;
    DynamicArray<DLSConnection> articulation;
};
template <> inline constexpr bool isBitwiseMovable<DLSRegion> = true;

struct DLSInstrument
{
    static constexpr uint32_t kDrums = 0x80000000;

    const char *getName() const { return name ? name.get() : ""; }

    OwnedArray<char> name;
    uint32_t bank = 0; // kDrums, or the numbers of the controllers: high << 8 | low
    uint32_t program = 0;
    DynamicArray<DLSRegion> regions;
    DynamicArray<DLSConnection> articulation; // in place of the regions'
};
template <> inline constexpr bool isBitwiseMovable<DLSInstrument> = true;

struct DLSWave
{
    // One that can't be played is a moment of silence: the others of its bank still serve.
    ZIRK_CODEC_WAVEFORMAT getFormat() const;
    bool isPlayable() const;

    OwnedArray<char> name;
    uint32_t poolOffset = 0; // of its list, from the first one on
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

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getWaveFormatInternal(int subsound, ZIRK_CODEC_WAVEFORMAT *format);

    DynamicArray<DLSInstrument> mInstruments;
    DynamicArray<DLSWave> mWaves;

private:
    // What the chunks at hand belong to.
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
    void followLinks();

    uint64_t mPool = 0;            // where the waves begin in the file
    DynamicArray<uint32_t> mLinks; // from the numbers that regions have to places in the pool
};
