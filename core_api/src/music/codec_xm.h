// Plays XM modules: up to 64 channels, patterns of up to 256 rows, and instruments with several samples, envelopes and
// an automatic vibrato. Numbers in the file are little-endian.
//
//     0     "Extended Module: ", title (20), 0x1A, tracker (20), version
//     60    size of this header from here on (32 bits); number of orders, restart order, numbers of channels, of
//           patterns and of instruments, flags, speed, tempo (16 bits each); 256 orders
//
// Then follow the patterns and the instruments with their samples. codec_xm.cpp reads the file, xm_player.cpp plays it.
#pragma once
#include "music/tracker.h"

constexpr uint8_t kKeyOff = 255; // a value of MusicCell::note: releases the note that is playing

struct XMSample : MusicSample
{
    uint8_t mPan = 128;
    int mRelativeNote = 0; // semitones
    int mFinetune = 0;     // in 1/128 semitones; effects may change it
    int mFileFinetune = 0; // initial value of mFinetune
};
template <> inline constexpr bool isBitwiseMovable<XMSample> = true;

// An envelope: its value changes linearly between the points.
struct XMEnvelope
{
    static constexpr int kMaxPoints = 12;
    struct Point
    {
        uint16_t tick;
        uint16_t value;
    };

    // Advances `state` by one tick. The envelope waits at the sustain point until the key is released (`keyOff`).
    void step(MusicEnvelope &state, bool keyOff) const;
    void seek(MusicEnvelope &state, int tick) const;

    bool isOn = false;
    Point points[kMaxPoints] = {};
    int count = 0;
    // The indices of three special points; -1: none.
    int sustain = -1;
    int loopStart = -1;
    int loopEnd = -1;

private:
    int delta(int point) const; // change of the value per tick, from this point to the next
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
    uint8_t vibratoType = 0;
    uint8_t vibratoSweep = 0; // ticks from the start of a note until the vibrato reaches its full depth
    uint8_t vibratoDepth = 0;
    uint8_t vibratoRate = 0;
    int fadeout = 0; // decrease of the volume per tick after key-off; kFullFadeout is full volume
};

struct XMChannel : TrackerChannel
{
    int key = 0; // 0 to 95; selects the sample of the instrument
    uint8_t portamentoUp = 0;
    uint8_t finePortamentoUp = 0;
    uint8_t finePortamentoDown = 0;
    uint8_t extraFineUp = 0;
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
    static constexpr int kFullFadeout = 65536;

    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);

private:
    // --- codec_xm.cpp
    ZIRK_RESULT load(ModuleReader &file);
    ZIRK_RESULT readPattern(ModuleReader &file, int index, bool isPlayed);
    ZIRK_RESULT readInstrument(ModuleReader &file, int index);
    ZIRK_RESULT readSampleData(XMSample &sample, std::span<const uint8_t> data, uint32_t length, int type);
    ZIRK_RESULT decodeOgg(XMSample &sample, std::span<const uint8_t> data);

    // --- xm_player.cpp
    void skipMarkers() override;
    void reset(bool newSeed) override;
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
    void startNote(const CellContext &context);
    void restartVoice(const CellContext &context);
    void stepEnvelopes(const CellContext &context);
    void startVolumeColumn(const CellContext &context);
    void continueVolumeColumn(const CellContext &context);
    void startEffect(const CellContext &context, bool keepsNote);
    void continueEffect(const CellContext &context);
    void startExtended(const CellContext &context);
    void continueExtended(const CellContext &context);
    void multiRetrigger(const CellContext &context);
    void vibrato(const CellContext &context);
    void instrumentVibrato(const CellContext &context);
    void updateVoice(const CellContext &context);

    // The period of a note, in the kind of periods that the module uses: see mIsLinear.
    int periodOf(int note, int finetune) const;
    // The change of the note's period when it rises by `semitones`.
    int arpeggioDelta(const CellContext &context, int semitones) const;
    // Converts such a period to a playback rate in Hz.
    float frequency(int period) const;

    bool mIsLinear = false; // true: a semitone is always 64 periods; false: periods as in MOD files
    DynamicArray<XMInstrument> mInstruments;
    DynamicArray<XMSample> mXMSamples;
    XMInstrument mNoInstrument;
    XMSample mNoXMSample;
};
