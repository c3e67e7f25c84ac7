// Plays XM modules: up to 64 channels, patterns of up to 256 rows, and instruments with several samples, envelopes and
// an automatic vibrato. Numbers in the file are little-endian.
//
//     0     "Extended Module: "
//     17    title (20 bytes), 0x1A, name of the program that wrote the file (20 bytes), version (2 bytes)
//     60    size of the header, counted from here (4 bytes)
//     64    number of orders, restart order, number of channels, number of patterns, number of instruments,
//           flags, speed, tempo (2 bytes each)
//     80    256 orders (1 byte each)
//
// Then follow the patterns and the instruments with their samples. codec_xm.cpp reads the file, xm_player.cpp plays it.
#pragma once
#include "music/tracker.h"

constexpr uint8_t kKeyOff = 255; // a value of MusicCell::note: releases the note that is playing

struct XMSample : MusicSample
{
    uint8_t mPan = 128;    // 0 (left) to 255 (right)
    int mRelativeNote = 0; // added to each note, in semitones
    int mFinetune = 0;     // in 1/128 semitones; effects may change it
    int mFileFinetune = 0; // initial value of mFinetune
};
template <> inline constexpr bool isBitwiseMovable<XMSample> = true;

// An envelope of an instrument. Its value changes linearly between the points.
struct XMEnvelope
{
    static constexpr int kMaxPoints = 12;
    struct Point
    {
        uint16_t tick;
        uint16_t value; // 0 to 64; in a pan envelope, 32 is the middle
    };

    // Advances `state` by one tick. The envelope waits at the sustain point until the key is released (`keyOff`).
    void step(MusicEnvelope &state, bool keyOff) const;
    // Sets `state` to the values that the envelope has at `tick`.
    void seek(MusicEnvelope &state, int tick) const;

    bool isOn = false;
    Point points[kMaxPoints] = {};
    int pointCount = 0;
    // The indices of three special points; -1: none.
    int sustainPoint = -1; // the envelope waits here until the key is released
    int loopStartPoint = -1;
    int loopEndPoint = -1;

private:
    int delta(int point) const; // change of the value per tick from this point to the next, as 16.16 fixed point
    int value(int point) const { return std::min<int>(points[point].value, 64) << 16; }
};

struct XMInstrument
{
    static constexpr int kMaxSamples = 16;

    int firstSample = 0; // index in mXMSamples
    int numSamples = 0;
    uint8_t sampleOfKey[96] = {}; // the sample of each key: index among the samples of this instrument
    XMEnvelope volumeEnvelope;
    XMEnvelope panEnvelope;
    // The automatic vibrato of all notes of the instrument.
    uint8_t vibratoType = 0;  // 0: sine, 1: square, 2: falling ramp, 3: rising ramp
    uint8_t vibratoSweep = 0; // ticks from the start of a note until the vibrato reaches its full depth
    uint8_t vibratoDepth = 0; // largest change of the period; 0: no vibrato
    uint8_t vibratoRate = 0;  // change of the phase per tick; 256 is a whole wave
    int fadeout = 0;          // decrease of XMVoice::fadeout per tick after key-off
};

struct XMChannel : TrackerChannel
{
    int key = 0; // 0 to 95; selects the sample of the instrument
    // The last parameters of the effects with these names. If the parameter of an effect is 0, the effect uses its last
    // parameter again.
    uint8_t portamentoUp = 0;
    uint8_t finePortamentoUp = 0;
    uint8_t finePortamentoDown = 0;
    uint8_t extraFineUp = 0; // slides of the pitch, with a quarter of the step of finePortamentoUp
    uint8_t extraFineDown = 0;
    uint8_t fineVolume = 0;
    uint8_t globalVolumeSlide = 0;
    uint8_t panSlide = 0;
};

struct XMVoice : MusicVoice
{
    bool keyOff = false;         // the note was released
    uint8_t vibratoPosition = 0; // phase of the instrument's automatic vibrato, 0 to 255
    uint8_t vibratoTicks = 0;    // ticks since the start of the note, up to vibratoSweep
};

class CodecXM final : public TrackerSong
{
public:
    static constexpr int kFullFadeout = 65536; // value of XMVoice::fadeout until the key is released: full volume

    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);

private:
    // --- codec_xm.cpp
    ZIRK_RESULT load(ModuleReader &file);
    ZIRK_RESULT readPattern(ModuleReader &file, MusicPattern &pattern);
    ZIRK_RESULT readInstrument(ModuleReader &file, int index);
    // `bytesInFile` is the size of the sample that the file states. `data` is shorter if the file is truncated. `type`
    // contains the flags of the sample.
    ZIRK_RESULT readSampleData(XMSample &sample, std::span<const uint8_t> data, uint32_t bytesInFile, int type);
    ZIRK_RESULT decodeOgg(XMSample &sample, std::span<const uint8_t> data);

    // --- xm_player.cpp
    void update(bool isAudible) override;
    void skipMarkers() override;
    void restoreFinetunes(int firstRow) override;
    void startCell(TrackerChannel &channel, const MusicCell &cell, bool isAudible) override;
    void continueCell(TrackerChannel &channel, const MusicCell &cell) override;
    // A cell, with all objects that its effects may read or change.
    struct CellContext
    {
        XMChannel &channel;
        XMVoice &voice;
        const XMInstrument &instrument;
        XMSample &sample;
        const MusicCell &cell;
    };
    CellContext contextOf(XMChannel &channel, const MusicCell &cell);
    // Applies the instrument, the volume column and a key-off of the cell to the voice, and then runs the envelopes for
    // one tick. Called in the first tick of each row; if the cell delays its note, also in the tick in which the note
    // starts. The caller sets the pitch and starts the sample.
    void applyNoteColumns(const CellContext &context);
    // Sets the volume, pan, envelopes and vibrato of the voice to their values at the start of a note.
    void restartVoice(const CellContext &context);
    void stepEnvelopes(const CellContext &context);
    // The volume column of a cell can also contain a second effect. The start... functions play the first tick of a
    // row, the continue... functions each later tick.
    void startVolumeColumn(const CellContext &context);
    void continueVolumeColumn(const CellContext &context);
    void startEffect(const CellContext &context);
    void continueEffect(const CellContext &context);
    void startExtended(const CellContext &context);
    void continueExtended(const CellContext &context);
    // Starts the note again and changes its volume.
    void multiRetrigger(const CellContext &context);
    void vibrato(const CellContext &context); // the vibrato effect of the cell
    void instrumentVibrato(const CellContext &context);
    void updateVoice(const CellContext &context);

    // The period of a note. There are two kinds of periods, and mIsLinear tells which kind the module uses.
    int periodOf(int note, int finetune) const;
    // The change of the note's period when it rises by `semitones`.
    int arpeggioDelta(const CellContext &context, int semitones) const;
    // Converts a period of the module's kind to a playback rate in Hz.
    float frequency(int period) const;

    // If true, each semitone changes the period by 64. If false, the periods are those of kMusicPeriods, as in MOD
    // files.
    bool mIsLinear = false;
    DynamicArray<XMInstrument> mInstruments;
    DynamicArray<XMSample> mXMSamples;
    // Silent replacements for an instrument or a sample that the file doesn't contain.
    XMInstrument mNoInstrument;
    XMSample mNoXMSample;
};
