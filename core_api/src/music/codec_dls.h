// Reads DLS banks, which contain waves, and instruments that assign the waves to keys. MIDI songs play with these
// instruments. A host can also open a bank as a sound: each wave is a subsound.
//
//     "RIFF" size "DLS ", then chunks: id (4 characters), size (32 bits), data, a pad byte when the size is odd
//     "colh"   instruments
//     "LIST" "lins", in it for each instrument
//         "LIST" "ins "   "insh", names, articulation, "LIST" "lrgn" with its regions
//         "LIST" "rgn "   "rgnh", "wsmp", "wlnk", articulation
//     "ptbl"   not used: the offset of each wave in the pool
//     "LIST" "wvpl", in it for each wave
//         "LIST" "wave"   "fmt ", "data", "wsmp", names
//
//     articulation: "LIST" "lart" with "art1"; names: "LIST" "INFO" with "INAM"
#pragma once
#include "codec/codec.h"
#include "codec/riff_wave.h"

// A modulation of a note: adds `source` * `control` * `scale` to the property `destination`. Has the same layout as in
// the file.
struct DLSConnection
{
    uint16_t source;
    uint16_t control; // second source, for example a MIDI controller
    uint16_t destination;
    uint16_t transform; // the curve by which the source is converted, for example a concave one
    int32_t scale;      // 16.16 fixed point
};
static_assert(sizeof(DLSConnection) == 12);

// The chunk "wsmp": pitch, volume and loop of a wave. Has the same layout as in the file.
struct DLSSampleInfo
{
    uint32_t size;       // bytes from this field up to `numLoops`; 0: the file doesn't contain this chunk
    uint16_t unityNote;  // the key that plays the wave at its original pitch
    int16_t fineTune;    // cents
    int32_t attenuation; // 1/655360 dB; positive is louder
    uint32_t options;    // not used
    uint32_t numLoops;
    uint32_t loopSize;  // bytes of the following fields, with this one
    uint32_t loopType;  // not used: all loops play forwards
    uint32_t loopStart; // samples
    uint32_t loopLength;
};
static_assert(sizeof(DLSSampleInfo) == 36);

// The chunk "rgnh": the range of keys and velocities for which a wave is played. Has the same layout as in the file.
struct DLSRegionHeader
{
    uint16_t keyLow;
    uint16_t keyHigh;
    uint16_t velocityLow;
    uint16_t velocityHigh;
    uint16_t options;  // not used
    uint16_t keyGroup; // a new note stops the other notes of its group; 0: no group
};
static_assert(sizeof(DLSRegionHeader) == 12);

// A range of keys of an instrument, and the wave that they play.
struct DLSRegion
{
    static constexpr uint32_t kNoWave = 0xFFFFFFFF;

    DLSRegionHeader header = {};
    DLSSampleInfo sampleInfo = {}; // if `size` isn't 0, used instead of DLSWave::sampleInfo
    uint32_t wave = kNoWave;       // index in CodecDLS::mWaves, which has the waves in the order of the file
    DynamicArray<DLSConnection> articulation;
};
template <> inline constexpr bool isBitwiseMovable<DLSRegion> = true;

// An instrument of the bank. MIDI songs select it by its bank number and program number.
struct DLSInstrument
{
    // The bank number of drum kits.
    static constexpr uint32_t kDrums = 0x80000000;

    const char *getName() const { return name ? name.get() : ""; }

    OwnedArray<char> name;
    uint32_t bank = 0; // kDrums, or the values of the two MIDI bank controllers: high << 8 | low
    uint32_t program = 0;
    DynamicArray<DLSRegion> regions;
    DynamicArray<DLSConnection> articulation; // used instead of the articulation of the regions, unless it is empty
};
template <> inline constexpr bool isBitwiseMovable<DLSInstrument> = true;

// A wave of the bank: where its samples are in the file, and how they are stored.
struct DLSWave
{
    // If the wave can't be played, returns the format of a sound with one silent frame, so that the bank can still be
    // opened.
    ZIRK_CODEC_WAVEFORMAT getFormat() const;
    bool isPlayable() const;

    OwnedArray<char> name;
    WaveFormat format = {};
    uint32_t dataOffset = 0; // position of the samples in the file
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
    // The objects to which the chunks in the current list belong; null if the list is not inside such an object.
    struct ParseContext
    {
        DLSInstrument *instrument = nullptr;
        DLSRegion *region = nullptr;
        DLSWave *wave = nullptr;
    };

    ZIRK_RESULT parseList(const ParseContext &context, uint64_t position, uint64_t end, int depth);
    ZIRK_RESULT enterList(const char *type, ParseContext *context);
    ZIRK_RESULT parseChunk(const ParseContext &context, const ChunkHeader &chunk, uint64_t position);
    ZIRK_RESULT readName(uint32_t size, OwnedArray<char> *name);
};
