// What MOD, S3M and XM modules share beyond all songs: a channel plays one note at a time, cells have five bytes, and
// most effects are the same under other letters. Each format's codec says in its own table what a cell does.
#pragma once
#include "music/music.h"

struct MusicCell
{
    uint8_t note;
    uint8_t instrument; // 0: none
    uint8_t volume;
    uint8_t effect;
    uint8_t parameter;

    int high() const { return parameter >> 4; }
    int low() const { return parameter & 15; }
};
static_assert(sizeof(MusicCell) == 5);

// The slow wave behind vibrato and tremolo.
struct MusicOscillator
{
    enum Waveform : uint8_t
    {
        SINE,
        RAMP,
        SQUARE,
        RANDOM
    };

    // The halves of a parameter that are not 0.
    void set(const MusicCell &cell)
    {
        speed = cell.high() ? uint8_t(cell.high()) : speed;
        depth = cell.low() ? uint8_t(cell.low()) : depth;
    }
    // With a new note, unless the module wants the wave to go on.
    void restart() { position = control < 4 ? 0 : position; }
    void advance()
    {
        const int next = position + speed;
        position = int8_t(next > 31 ? next - 64 : next);
    }
    // 0 to 255; the second half of the wave, where the position is negative, goes the other way.
    int level(Waveform waveform, Random &random) const;
    Waveform waveform() const { return Waveform(control & 3); }

    int8_t position = 0; // -32 to 31
    uint8_t speed = 0;
    uint8_t depth = 0;
    uint8_t control = 0; // the waveform, plus 4 to go on at new notes
};

// Switches a note on and off.
struct MusicTremor
{
    void set(const MusicCell &cell)
    {
        if (!cell.parameter)
            return;
        on = uint8_t(cell.high() + 1);
        off = uint8_t(cell.low() + 1);
    }

    uint8_t count = 0;
    uint8_t on = 0; // ticks
    uint8_t off = 0;
};

struct TrackerChannel : MusicChannel
{
    // The value to use, which is the last one that was not 0.
    static uint8_t remember(uint8_t *memory, int value) { return *memory = value ? uint8_t(value) : *memory; }

    void setRetrigger(const MusicCell &cell)
    {
        if (!cell.parameter)
            return;
        retriggerAction = uint8_t(cell.high());
        retriggerInterval = uint8_t(cell.low());
    }

    int instrument = 0; // counted from 0
    int note = 0;
    int notePeriod = 0;
    int slideTarget = 0; // period
    uint8_t slideSpeed = 0;
    uint8_t lastEffect = 0;
    uint8_t volumeSlide = 0;
    uint8_t portamento = 0; // of slides down, and up where the two share it
    uint8_t arpeggio = 0;
    uint8_t offset = 0;
    uint8_t retriggerAction = 0;
    uint8_t retriggerInterval = 0;
    MusicOscillator vibrato;
    MusicOscillator tremolo;
    MusicTremor tremor;
};

class TrackerSong : public MusicSong
{
protected:
    static constexpr int kSlideStep = 4; // periods have two bits more than those of the first modules

    // A cell at the start of its row, and on the later ticks.
    virtual void startCell(TrackerChannel &channel, const MusicCell &cell, bool heard) = 0;
    virtual void continueCell(TrackerChannel &channel, const MusicCell &cell) = 0;

    void reset(bool newSeed) override;
    void updateRow(bool heard) override;
    void updateEffects() override;

    // One cell for each channel; null where there is no such row.
    const MusicCell *cells();
    ZIRK_RESULT createCells(MusicPattern &pattern, int rows);
    MusicCell &cellAt(MusicPattern &pattern, int row, int channel)
    {
        return reinterpret_cast<MusicCell *>(pattern.cells.get())[row * mChannels.count() + channel];
    }
    // What shows the format. ZIRK_ERR_FORMAT where there is no such place.
    ZIRK_RESULT readId(uint32_t offset, std::span<uint8_t> id);
    // Reads it and refuses all others.
    ZIRK_RESULT requireId(const char *codec, uint32_t offset, const char *id);
    ZIRK_RESULT tagSample(int index, std::span<const uint8_t> name);

    // Of its instrument, in formats where that is just a sample.
    MusicSample &sampleOf(const TrackerChannel &channel);
    // The channel's voice. A note takes one when there is none yet.
    MusicVoice &voiceForNote(TrackerChannel &channel);
    // Has it a note that another pitch could slide on?
    static bool hasNote(const TrackerChannel &channel) { return channel.voice && !channel.voice->isHushed; }
    // Brings what has changed to the ear. The volume is that of the voice with all that changes it, but the host's.
    void sendVoice(TrackerChannel &channel, MusicSample &sample, float volume, float hz);

    // Hz of a period, rounded down as the first trackers did; 0 for none.
    static float frequencyOf(int period) { return period ? float(kMusicClock / uint32_t(std::max(period, 1))) : 0.0f; }

    // --- Effects
    // The high half of an extended effect's parameter. S3M modules have other numbers for some.
    struct Extended
    {
        enum
        {
            FINE_UP = 0x1,
            FINE_DOWN = 0x2,
            VIBRATO_WAVE = 0x4,
            FINETUNE = 0x5,
            LOOP = 0x6,
            TREMOLO_WAVE = 0x7,
            COARSE_PAN = 0x8,
            RETRIGGER = 0x9,
            FINE_VOLUME_UP = 0xA,
            FINE_VOLUME_DOWN = 0xB,
            CUT = 0xC,
            DELAY = 0xD,
            DELAY_PATTERN = 0xE
        };
    };
    // What such an effect does when its row begins, where all formats agree.
    void startExtended(int kind, int value, TrackerChannel &channel, MusicVoice &voice);
    // On the later ticks: silence from that one on.
    void cutAt(int tick, MusicVoice &voice) const;
    // What waves added ends with their row, but a tremolo's last volume stays if another effect follows.
    static void leaveLastCell(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, uint8_t tremolo);
    // Below 32 ticks for each row, else beats per minute.
    void setSpeedOrTempo(int parameter);
    // Starts the note of this row within its sample, or stops it when that is shorter. Without one nothing happens.
    static void startAt(uint32_t offset, MusicVoice &voice, const MusicSample &sample);
    void jumpToOrder(int order);
    void breakToRow(const MusicCell &cell);
    static void changeVolume(MusicVoice &voice, int change);
    static void slideToNote(const TrackerChannel &channel, MusicVoice &voice);
    // What the wave adds to a period. Coarse vibrato goes in steps of the first modules' periods.
    int vibratoDelta(const MusicOscillator &wave, bool fine);
    void vibrato(TrackerChannel &channel, MusicVoice &voice, bool fine = false);
    void tremolo(TrackerChannel &channel, MusicVoice &voice, MusicOscillator::Waveform waveform);
    static void tremor(TrackerChannel &channel, MusicVoice &voice);

    DynamicArray<MusicSample> mSamples;
    MusicSample mNoSample;        // silent
    float mPanScale = 0.8f / 128; // from the voices' 0 to 255
    bool mHasJumped = false;      // in this row
};
